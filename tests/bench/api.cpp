// What the device API costs, without a network.
#include <cmath>

#include "api/coap/coapExchange.h"
#include "api/core/apiHandler.h"
#include "api/core/apiStart.h"
#include "sim/sim.h"
#include "tests/bench/bench.h"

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

constexpr Figure figures[] = {
    {"request in the CoAP engine", "us", AT_MOST, 2, request, nullptr, nullptr},
};

}  // namespace

constinit const std::span<const Figure> apiFigures = figures;
