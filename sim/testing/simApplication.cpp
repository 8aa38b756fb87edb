#include "sim/testing/simApplication.h"

namespace {

constexpr const char* states[] = {"none", "sending", "delivered", "queued", "failed", "received"};

std::string uriOf(const api_AddressInfo& address) { return address.uri_count ? address.uri[0] : "-"; }

std::string pathIn(const std::string& answer) { return answer.substr(answer.find(' ') + 1); }

template <class Message>
std::string partiesOf(const Message& message) {
    return uriOf(message.from) + " > " + uriOf(message.to);
}

std::string latestOf(SimClient& client, const std::string& family) {
    const std::string received = family + "/v0/messages/received";
    const auto list = sim_Decoded<api_MessageList>(client.get(received + "/latest"));
    return list.id_count == 0 ? "" : received + "?id=" + std::to_string(list.id[0]);
}

}  // namespace

std::string SimApplication::dial(const char* target, uint32_t priority, bool emergency) {
    api_Dial request{.has_priority = true, .priority = priority, .has_emergency = true, .emergency = emergency};
    pbw_SetText(&request.has_target, request.target, target);
    return post("voice/v0/dialler", sim_Encoded(request));
}

std::string SimApplication::sendText(const char* to, const std::string& words) {
    api_TextMessageSendRequest request{};
    pbw_SetText(&request.has_to, request.to, to);
    pbw_SetText(&request.has_text, request.text, words.c_str());
    return post("text-msg/v0/messages/send", sim_Encoded(request));
}

std::string SimApplication::sendStatus(const char* to, uint32_t number) {
    api_StatusMessageSendRequest request{.has_status = true, .status = number};
    pbw_SetText(&request.has_to, request.to, to);
    return post("status-msg/v0/messages/send", sim_Encoded(request));
}

std::string SimApplication::text(const std::string& path) {
    const auto message = sim_Decoded<api_TextMessage>(get(pathIn(path)));
    return states[message.state] + std::string(" '") + message.text + "' " + partiesOf(message);
}

std::string SimApplication::status(const std::string& path) {
    const auto message = sim_Decoded<api_StatusMessage>(get(pathIn(path)));
    return states[message.state] + (" " + std::to_string(message.status)) + " " + partiesOf(message);
}

std::string SimApplication::latestText() {
    const std::string path = latestOf(*this, "text-msg");
    return path.empty() ? "" : text(path);
}

std::string SimApplication::latestStatus() {
    const std::string path = latestOf(*this, "status-msg");
    return path.empty() ? "" : status(path);
}

std::string SimApplication::session() {
    const std::string active = get("voice/v0/sessions/active");
    if (active != "2.05") sessionPath = pathIn(active);
    if (sessionPath.empty()) return "";
    const auto info = sim_Decoded<api_SessionInfo>(get(sessionPath));
    return std::to_string(info.progress) + (info.incoming ? " in " : " out ") + uriOf(info.calling) +
           " > " + uriOf(info.called) + (info.emergency ? " emergency" : "");
}

std::string SimApplication::talker() {
    session();
    const auto talks = sim_Decoded<api_TalkerStatus>(get(sessionPath + "/talker"));
    if (talks.remote) return "remote " + uriOf(talks.talker);
    return talks.own ? "own" : "";
}

std::string SimApplication::answer() {
    session();
    return put(sessionPath + "/membership");
}

std::string SimApplication::hangUp() {
    session();
    return del(sessionPath + "/membership");
}

std::string SimApplication::talkState() {
    constexpr const char* names[] = {"", "silent", "waiting", "talking", "ended"};
    return names[sim_Decoded<api_TalkStatus>(get("voice/v0/talk")).state];
}
