#include "sim/testing/simBearer.h"

#include <algorithm>
#include <list>
#include <utility>

#include "api/coap/coapExchange.h"
#include "api/coap/coapOptions.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "sim/sim.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/soak.h"

namespace {

struct LateDatagram : TimeoutHolder {
    std::function<void()> arrive;
};

struct {
    std::list<LateDatagram> late;
} self;

void onDue(TimeoutHolder* holder) {
    const auto arrive = static_cast<LateDatagram*>(holder)->arrive;
    baseLib_TimeoutCancel(holder);
    self.late.remove_if([holder](const LateDatagram& each) { return &each == holder; });
    arrive();
}

void hold(LateDatagram* datagram, uint32_t ms) { baseLib_TimeoutArm(datagram, ms); }

void arriveAfter(uint32_t ms, const std::function<void()>& arrive) {
    if (ms == 0) return arrive();
    self.late.push_back({{.callback = onDue}, arrive});
    osMsg_Call<hold>(TASK_ID_PERS, &self.late.back(), ms);
}

// Each datagram takes this way, whichever end has sent it.
void cross(SimBearer& bearer, uint32_t ms, const std::function<void()>& arrive) {
    enum { LOST, OVERTAKEN, TWICE, FAULTS };
    constexpr uint32_t LATEST_MS = 300;
    std::mt19937& random = bearer.random;
    if (bearer.lossPercent == 0 || random() % 100 >= bearer.lossPercent)
        return arriveAfter(ms, arrive);
    const auto fault = static_cast<uint32_t>(random() % FAULTS);
    if (fault != LOST) arriveAfter(ms + 1 + random() % LATEST_MS, arrive);
    if (fault == TWICE) arriveAfter(ms, arrive);
}

void receive(CoapPeer peer, Datagram* datagram) {
    coap_ReceiveDatagram(peer, *datagram);
    delete datagram;
}

void sendAfter(SimBearer& bearer, const Datagram& datagram, uint32_t ms) {
    if (ms == 0 && bearer.lossPercent == 0) return bearer.server.send(datagram);
    cross(bearer, ms, [peer = bearer.server.peer, datagram] {
        osMsg_Call<receive>(TASK_ID_PERS, peer, new Datagram(datagram));
    });
}

void send(SimBearer& bearer, Datagram datagram) {
    enum { LOST, LATE, TWICE, OTHER_CODE, SPOILED, FAULTS };
    std::mt19937& random = bearer.random;
    if (bearer.isSilent) return;
    if (random() % 100 >= bearer.faultPercent) return sendAfter(bearer, datagram, bearer.delayMs);
    const auto fault = static_cast<uint32_t>(random() % FAULTS);
    constexpr uint8_t codes[] = {0x41, 0x42, 0x44, 0x45, 0x80, 0x83, 0x84, 0xA0, 0xA3};
    if (fault == LATE || fault == TWICE) sendAfter(bearer, datagram, 1 + random() % 6000);
    if (fault == LOST || fault == LATE) return;
    if (fault == OTHER_CODE) datagram[1] = codes[random() % std::size(codes)];
    if (fault == SPOILED) datagram[random() % datagram.size()] ^= 1 << random() % 8;
    sendAfter(bearer, datagram, 0);
}

Datagram write(CoapType type, uint16_t id, const CoapToken& token, const ExampleAnswer& answer) {
    const SchedulerLock lock;  // the radio writes its messages in the same place
    const auto code = static_cast<CoapCode>(answer.code / 100 << 5 | answer.code % 100);
    CoapDatagram* datagram = coap_BeginMessage(type, code, id, token);
    if (!answer.location.empty()) coap_AddPath(datagram, COAP_LOCATION_PATH, answer.location);
    coap_AddPayload(
        datagram, {reinterpret_cast<const uint8_t*>(answer.payload.data()), answer.payload.size()});
    return {datagram->bytes, datagram->bytes + datagram->size};
}

void notify(SimBearer& bearer, const std::string& path) {
    const auto observer = bearer.observers.find(path);
    if (observer == bearer.observers.end()) return;
    const ExampleAnswer answer = bearer.serve(EXAMPLE_GET, path, "");

    const Datagram datagram = write(COAP_NON, ++bearer.lastMessageId, observer->second, answer);
    if (answer.code != 205) bearer.observers.erase(observer);
    send(bearer, datagram);
}

void onDatagram(SimBearer* bearer, Datagram* kept) {
    const Datagram datagram = std::move(*kept);
    delete kept;
    CoapMessage request;
    if (coap_ParseMessage(datagram, &request) != COAP_PARSE_SUCCESS) return;
    if (!coap_IsRequest(request)) return;
    if (bearer->answers.contains(request.id)) return send(*bearer, bearer->answers[request.id]);

    std::string path;
    for (const CoapOption& option : coap_Options(request)) {
        if (option.number == COAP_URI_PATH) (path += path.empty() ? "" : "/") += option.text();
    }
    const auto method = static_cast<ExampleMethod>(request.code);
    const std::string payload(request.payload.begin(), request.payload.end());
    ExampleAnswer answer{bearer->codes.contains(path) ? bearer->codes[path] : 0};
    if (answer.code == 0) answer = bearer->servesItself(method, path, payload);
    if (answer.code == 0) answer = bearer->serve(method, path, payload);
    if (coap_GetObserve(request) == OBSERVE_START && answer.code == 205) {
        bearer->observers[path] = request.token;
    }
    if (bearer->answers.size() > 1000) bearer->answers.clear();
    bearer->answers[request.id] = write(COAP_ACK, request.id, request.token, answer);
    send(*bearer, bearer->answers[request.id]);
}

std::string contentOf(const std::string& answer) {
    const std::vector<uint8_t> bytes = sim_ContentOf(answer);
    return {bytes.begin(), bytes.end()};
}

}  // namespace

SimBearer::SimBearer(const std::string& id, uint16_t port) : client(port + 1), server(port) {
    name = id;
    print = [this](const std::string& line) { lines.push_back(line); };
    changed = [this](const std::string& path) { notify(*this, path); };
    server.serves = [this](CoapBytes datagram) {
        if (isSilent) return;
        cross(*this, 0, [this, request = Datagram(datagram.begin(), datagram.end())] {
            osMsg_Call<onDatagram>(TASK_ID_PERS, this, new Datagram(request));
        });
    };
    start();
}

SimBearer::~SimBearer() {
    isSilent = true;
    do {
        sim_RunFor(20);  // for what is on its way to it
    } while (!self.late.empty());
}

std::string SimBearer::join() {
    observers.clear();
    isSilent = isTaken = false;
    onIdentity(contentOf(client.get("identity/v0")));
    onSubscriptions(contentOf(client.get("subscriptions/v0")));
    const std::string base = "coap://10.0.0.1:" + std::to_string(server.peer.port);
    const std::string answer = client.post("bearer/v0", registration(base));
    sim_RunFor(100);
    return answer;
}

std::string SimBearer::choose(bool lasting) {
    api_BearerPreference preference = {.has_lasting = true, .lasting = lasting};
    pbw_SetText(&preference.has_id, preference.id, name.c_str());
    return client.put("bearer/v0/preference", sim_Encoded(preference));
}

std::string SimBearer::withdraw() { return client.del("bearer/v0/" + name); }

void SimBearer::typeAnything() {
    constexpr const char* all[] = {"call",       "call 101",  "talk on",  "talk off",
                                   "hangup",     "text Hi",   "status 3", "service off",
                                   "service on", "service on"};
    type(all[random() % std::size(all)]);
}

void SimBearer::partnerLiftsUp() {
    constexpr uint32_t RINGS = 180, CONNECTED = 200;
    if (sessionId == 0 || session.progress != RINGS || !session.incoming) return;
    session.progress = CONNECTED;
    const std::string path = "voice/sessions/" + std::to_string(sessionId);
    resources[path].payload = example_Encode(session);
    changed(path);
}

void SimBearer::leadIntoOthersCall(const std::string& dialled) {
    print = [this, dialled](const std::string& line) {
        lines.push_back(line);
        if (!line.starts_with(dialled)) return;
        session.incoming = false;
        resources["voice/sessions/" + std::to_string(sessionId)].payload = example_Encode(session);
    };
}

bool SimBearer::hearsRadio() {
    constexpr uint32_t TALKING = 3;
    return example_Decode<api_TalkStatus>(resources["voice/talk"].payload).state == TALKING;
}

void SimBearer::writeDiary(const std::string& what) {
    if (sim_Asked("DIARY", 0) == 0) return;
    for (const std::string& line : std::exchange(lines, {})) printf("%11s %s\n", "", line.c_str());
    printf("%8u %s | %s\n", static_cast<unsigned>(osClock_Milliseconds()), what.c_str(),
           simPanel_Text().c_str());
    fflush(stdout);
}

std::string SimBearer::printed(uint32_t afterMs) {
    sim_RunFor(afterMs);
    std::string all;
    for (const std::string& line : std::exchange(lines, {}))
        all += (all.empty() ? "" : ", ") + line;
    return all;
}

uint32_t SimBearer::await(const std::string& line, uint32_t mostMs) {
    const uint64_t startMs = osClock_Milliseconds();
    for (uint32_t waitedMs = 0; waitedMs <= mostMs; sim_RunFor(1)) {
        waitedMs = static_cast<uint32_t>(osClock_Milliseconds() - startMs);
        const auto found = std::ranges::find(lines, line);
        if (found == lines.end()) continue;
        lines.erase(lines.begin(), found + 1);
        return std::max<uint32_t>(waitedMs, 1);
    }
    return 0;
}
