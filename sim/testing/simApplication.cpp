#include "sim/testing/simApplication.h"

#include <random>

#include "sim/testing/simBearer.h"

namespace {

constexpr const char* states[] = {"none", "sending", "delivered", "queued", "failed", "received"};

std::string uriOf(const api_AddressInfo& address) {
    return address.uri_count ? address.uri[0] : "-";
}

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

struct Sample {
    const char* path;
    std::string payload;
};
std::vector<Sample> samples() {
    const auto text = [](int field, const std::string& words) {
        return std::string{static_cast<char>(field << 3 | 2), static_cast<char>(words.size())} +
               words;
    };
    const std::string to = text(1, "dmr-unit:2002");
    return {{"audio/v0/volume", "\x08\x32"},
            {"audio/v0/output"},
            {"io/v0?pin=IOP_GPIO5"},
            {"time/v0", "\x08\xEA\x0F\x10\x01\x18\x02\x20\x03\x28\x04\x30\x05"},
            {"serial/v0?port=AUX", "\x08\x80\x4B\x10\x01"},
            {"location/v0"},
            {"system/v0/versions"},
            {"radio/v0"},
            {"network/v0"},
            {"identity/v0"},
            {"comms/v0"},
            {"emergency/v0"},
            {"emergency/v0/intent"},
            {"notifications/v0", text(2, "Job") + text(3, "Take it?") + text(4, "No")},
            {"notifications/v0/1"},
            {"launchers/v0?uid=map", text(1, "Map")},
            {"launchers/v0/map", text(1, "Chart")},
            {"launchers/v0/selection?uid=map"},
            {"text-msg/v0?scheme=dmr-unit"},
            {"text-msg/v0/messages/send?id=1", to + text(2, "Hello")},
            {"text-msg/v0/messages/send", text(1, "mpt-1343:41") + text(2, "Hello")},
            {"text-msg/v0/messages/received?id=1"},
            {"text-msg/v0/messages/received/latest"},
            {"status-msg/v0?scheme=dmr-unit"},
            {"status-msg/v0/messages/send?id=1", to + "\x10\x05"},
            {"status-msg/v0/messages/received?id=0"},
            {"voice/v0/dialler", to + "\x10\x01"},
            {"voice/v0/dialler", text(1, "mpt-1343:41")},
            {"voice/v0/sessions/active"},
            {"voice/v0/sessions/00"},
            {"voice/v0/sessions/01/talker"},
            {"voice/v0/sessions/01/membership"},
            {"voice/v0/talk"},
            {"voice/v0/talk/intent"},
            {"bearer/v0", text(1, "gateway")},
            {"bearer/v0/preference", text(1, "gateway")},
            {"subscriptions/v0"}};
}

}  // namespace

std::string SimApplication::dial(const char* target, uint32_t priority, bool emergency) {
    api_Dial request{
        .has_priority = true, .priority = priority, .has_emergency = true, .emergency = emergency};
    pbw_SetText(&request.has_target, request.target, target);
    return post("voice/v0/dialler", sim_Encoded(request));
}

std::string SimApplication::sendText(const char* to, const std::string& words,
                                     const char* encoding) {
    api_TextMessageSendRequest request{};
    pbw_SetText(&request.has_to, request.to, to);
    pbw_SetText(&request.has_text, request.text, words.c_str());
    if (encoding[0] != '\0') pbw_SetText(&request.has_encoding, request.encoding, encoding);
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
    return states[message.state] + (" " + std::to_string(message.status)) + " " +
           partiesOf(message);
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
    return std::to_string(info.progress) + (info.incoming ? " in " : " out ") +
           uriOf(info.calling) + " > " + uriOf(info.called) + (info.emergency ? " emergency" : "");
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

void SimApplication::pester(uint32_t seed, uint32_t requests, SimBearer* bearer) {
    std::mt19937 random(seed);
    if (bearer) bearer->faultPercent = 50;
    const std::vector<Sample> all = samples();
    for (uint32_t i = 0; i < requests; i++) {
        const Sample& sample = all[random() % all.size()];
        Datagram datagram =
            sim_CoapDatagram({.method = static_cast<CoapCode>(COAP_GET + random() % 4),
                              .path = sample.path,
                              .payload = sample.payload,
                              .observe = random() % 16 == 0 ? 0 : -1,
                              .id = static_cast<uint16_t>(0x8000 | i)});
        for (uint32_t wrong = random() % 3; wrong > 0; wrong--) {
            datagram[random() % datagram.size()] ^= 1 << random() % 8;
        }
        if (random() % 16 == 0) datagram.resize(1 + random() % datagram.size());
        send(datagram);
        received.clear();
        if (i % 10 == 0) sim_RunFor(19);
        if (i % 50 == 0 && bearer) bearer->typeAnything();
    }
    if (bearer) bearer->faultPercent = 0;
    del("voice/v0/talk/intent");
    del("emergency/v0/intent");
}
