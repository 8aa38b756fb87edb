#include "pers/interface/dialMessages.h"

#include <algorithm>

namespace {

const DialService* findService(const DialService* services, size_t count,
                               uint32_t DialService::*key, uint32_t value) {
    const DialService* end = services + count;
    const DialService* found = std::find_if(
        services, end, [&](const DialService& service) { return service.*key == value; });
    return found == end ? nullptr : found;
}

}  // namespace

void pers_PostRequest1c40(const DialService* services, size_t count) {
    DialServices message{.count = static_cast<uint8_t>(std::min(count, DIAL_MOST_SERVICES))};
    for (size_t i = 0; i < message.count; i++) {
        message.services[i] = {services[i].method, services[i].service};
    }
    pers_Post(message);
}

void pers_DispatchRecord(const DialService* services, size_t count, uint32_t service,
                         uint8_t target, bool always) {
    if (service == 0 && !always) return;
    const DialService* found = findService(services, count, &DialService::service, service);
    if (!found && !always) return;
    DialServiceAnswer answer{.target = target, .method = DIAL_NO_METHOD};
    if (found) {
        answer.method = static_cast<uint8_t>(found->method);
        answer.limits = found->limits;
    }
    pers_PostRequest1c3f(answer);
}

void pers_AnswerHandler(const DialRequest& request, const DialService* services, size_t count) {
    const DialService* found = findService(services, count, &DialService::method, request.method);
    DialAnswer answer{.tag = request.tag};
    if (found && found->dial) answer.result = found->dial(request);
    pers_PostRequest1c3d(pers_RequesterOf(request), answer);
}

void pers_PostAnswer(Requester requester, uint32_t result) {
    pers_PostRequest1c3d(requester, DialAnswer{.tag = DialAnswer::HOW_IT_ENDED, .result = result});
}
