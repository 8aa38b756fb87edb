// What the device API costs, without a network.
#include <cmath>

#include "api/coap/coapExchange.h"
#include "api/core/apiHandler.h"
#include "api/core/apiStart.h"
#include "personality/pages.h"
#include "platform/osClock.h"
#include "settings/powerUp.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "tests/bench/bench.h"
#include "trunking/calls/callEvents.h"

namespace {

constexpr size_t ROUNDS = 500'000;
constexpr CoapPeer PEER = {0x0A000001, 40'000};

size_t answered;

bool takeAnswer(const CoapPeer&, CoapBytes datagram) {
    answered += datagram.back() == 50;
    return true;
}

// With as many rows as the radio has, and the one that is asked for among the first.
ApiResult getVolume(const ApiQuery&, api_Volume& out) {
    out = {.has_percent = true, .percent = 50};
    return API_DONE;
}
constexpr ApiResource volume[] = {
    {.path = "audio/v0/volume", .observable = true, .get = answers<getVolume>}};
constexpr ApiResource others[] = {
    {.path = "io/v0"}, {.path = "notifications/v0/*"}, {.path = "voice/v0/sessions/*/talker"}};

double request() {
    sim_StartTask(TASK_ID_PERS, nullptr);
    api_StartEngine(takeAnswer);
    coap_AddResources(volume);
    for (int i = 0; i < 16; i++) coap_AddResources(others);

    CoapDatagram asked = *coap_BeginMessage(COAP_CON, COAP_GET, 1, {1, {7}});
    for (const std::string_view part : {"audio", "v0", "volume"}) {
        coap_AddOption(&asked, COAP_URI_PATH,
                       {reinterpret_cast<const uint8_t*>(part.data()), part.size()});
    }
    const double ns = bench_NsEach(ROUNDS, [&asked] {
        asked.bytes[3]++;
        coap_ReceiveDatagram(PEER, asked);
    });
    return answered == ROUNDS ? ns / 1000 : NAN;
}

void startOn(uint16_t channel) {
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, channel);
    sim_MakeRadio(pages);
    sim_StartRadio();
    sim_RunFor(2000);
}

double intentToCarrierMs() {
    static uint64_t keyedUs;
    startOn(0);
    rfBlock_SetListener([] {
        if (keyedUs == 0 && rfBlock_OnAir().keyed) keyedUs = osClock_Microseconds();
    });
    const uint64_t askedUs = osClock_Microseconds();
    SimApplication().put("voice/v0/talk/intent");
    sim_RunFor(1000);
    return keyedUs == 0 ? NAN : static_cast<double>(keyedUs - askedUs) / 1000;
}

double dialToAnswerMs() {
    constexpr uint16_t DMR_DIRECT = 6;
    startOn(DMR_DIRECT);
    const uint64_t askedMs = osClock_Milliseconds();
    if (SimApplication().dial("dmr-unit:2002") != "2.01") return NAN;
    return static_cast<double>(osClock_Milliseconds() - askedMs);
}

// --- With a bearer that answers at once

void startTrunked() {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_DMR);
    sim_MakeRadio(pages);
    sim_StartRadio();
    sim_RunFor(3000);
}

double choiceToAnswerMs() {
    startTrunked();
    SimBearer bearer;
    bearer.join();
    const uint64_t askedMs = osClock_Milliseconds();
    return bearer.choose() == "2.04" ? static_cast<double>(osClock_Milliseconds() - askedMs) : NAN;
}

// From the dial until the condition holds.
double callOverBearerMs(bool isSilent, bool (*isReached)(SimBearer& bearer)) {
    startTrunked();
    SimBearer bearer;
    bearer.join();
    if (bearer.choose() != "2.04") return NAN;
    bearer.isSilent = isSilent;
    api_Dial dial{};
    pbw_SetText(&dial.has_target, dial.target, "dmr-unit:9001");
    const uint64_t askedUs = osClock_Microseconds();
    bearer.client.send(
        {.method = COAP_POST, .path = "voice/v0/dialler", .payload = sim_Encoded(dial), .id = 999});
    if (isSilent) sim_RunFor(100);
    if (isSilent && !callMgr_HasCall()) return NAN;
    for (int ticks = 0; ticks < 5000 && !isReached(bearer); ticks++) sim_RunFor(1);
    return isReached(bearer) ? static_cast<double>(osClock_Microseconds() - askedUs) / 1000 : NAN;
}

double dialToBearerMs() {
    return callOverBearerMs(false, [](SimBearer& bearer) { return bearer.sessionId != 0; });
}
double dialToGivingUpMs() {
    return callOverBearerMs(true, [](SimBearer&) { return !callMgr_HasCall(); });
}

constexpr Figure figures[] = {
    {"bearer: a choice is answered, radio's time", "ms", AT_MOST, 1100, choiceToAnswerMs},
    {"bearer: a dialled call reaches it, radio's time", "ms", AT_MOST, 50, dialToBearerMs},
    {"bearer: a call at a silent one ends, radio's time", "ms", AT_MOST, 5000, dialToGivingUpMs},
    {"application: talk intent to carrier, radio's time", "ms", AT_MOST, 10, intentToCarrierMs},
    {"application: a dial is answered, radio's time", "ms", AT_MOST, 1100, dialToAnswerMs},
    {"request in the CoAP engine", "us", AT_MOST, 2, request, nullptr, nullptr},
};

}  // namespace

constinit const std::span<const Figure> apiFigures = figures;
