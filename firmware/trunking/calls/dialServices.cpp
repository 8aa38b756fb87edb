#include "trunking/calls/dialServices.h"

#include <algorithm>
#include <cstring>

#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/dial.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

uint32_t dial(const DialRequest& request) {
    char text[sizeof request.text + 1]{};
    memcpy(text, request.text, std::min<size_t>(request.textLength, sizeof request.text));
    return callMgr_DialFromUser(
        text, request.option != 0,
        {.choice = {request.options[0], request.options[1], request.options[2]},
         .requester = pers_RequesterOf(request)});
}

uint32_t methodOf(DialPlanKind plan) {
    switch (plan) {
        case DIAL_PLAN_PREFIX_IDENT:
            return 5;
        case DIAL_PLAN_MPT1343:
            return 6;
        case DIAL_PLAN_BLOCK:
            return 7;
        case DIAL_PLAN_FLEET24:
            return 8;
        case DIAL_PLAN_DIRECT24:
            return 10;
    }
    sysErr_FatalStop(plan);
}

DialService callMgr_DialServiceA() {
    return {.service = 1,
            .method = methodOf(tcfg_GetSystemKind()),
            .dial = dial,
            .limits = {.longestText = TRUNK_TEXT_SIZE - 1, .target = 1, .listKind = 1}};
}

DialService callMgr_DialServiceB() {
    return {.service = 2,
            .dial = [](const DialRequest&) -> uint32_t { return TRUNK_ACCEPTED; },
            .limits = {.longestText = 34, .target = 2, .listKind = 1}};
}

struct TrunkDialServices {
    DialService services[2];
    size_t count;
};
TrunkDialServices callMgr_BuildStateReply() {
    const CallMgrStartRecord& signalling = callMgr_GetStartRecord();
    const bool hasTones = signalling.dialServiceB1 != 0 || signalling.dialServiceB2 != 0;
    return {{callMgr_DialServiceA(), callMgr_DialServiceB()}, hasTones ? 2u : 1u};
}

}  // namespace

void callMgr_AnnounceDialServices() {
    const auto [services, count] = callMgr_BuildStateReply();
    pers_PostRequest1c40(services, count);
}

void callMgr_OnDial(const DialRequest& request) {
    const auto [services, count] = callMgr_BuildStateReply();
    pers_AnswerHandler(request, services, count);
}

void callMgr_OnDialServiceQuery(const DialServiceQuery& query) {
    const auto [services, count] = callMgr_BuildStateReply();
    pers_DispatchRecord(services, count, query.service, static_cast<uint8_t>(query.target), true);
}
