// What the air interfaces' codes cost.
#include <cmath>
#include <cstring>

#include "dmr/formats/dmrCsbk.h"
#include "gps/receiver/geoConv.h"
#include "gps/receiver/gpsConvert.h"
#include "platform/osHeap.h"
#include "tests/bench/bench.h"
#include "trunking/codewords/mptCodeword.h"

namespace {

constexpr size_t ROUNDS = 1'000'000;

double check(uint8_t wrongBits) {
    constexpr MptCodeword sent{{0x81, 0x06, 0x44, 0x40, 0x19, 0x20}, 0x6C92};
    size_t results = 0;
    const double each = bench_NsEach(ROUNDS, [&] {
        MptCodeword received = sent;
        received.info[results % MPT_INFO_SIZE] ^= wrongBits;
        results += mpt_CheckCodeword(&received);
    });
    return results == ROUNDS * (wrongBits ? MPT_CW_CORRECTED : MPT_CW_OK) ? each : NAN;
}
double checkWhole() { return check(0); }
double correct() { return check(0x18); }

double parse() {
    constexpr uint8_t grant[] = {0xB1, 0, 2, 0x58, 0, 0, 0x65, 0, 7, 0xD1, 0x2D, 0x70};
    dmrMsg_SetAddressFilter(dmrMsg_FilterTrunked);
    dmrSys_SetDefaultProtocolLevel(1);
    size_t parsed = 0;
    const double each = bench_NsEach(ROUNDS, [&] {
        DmrMsg* message;
        if (!dmrMsg_Parse(grant, DMR_ON_CONTROL, DMR_PDU_CSBK, &message)) return;
        parsed += dmrMsg_Fields<DmrGrant>(*message).target;
        dmrMsg_Free(message);
    });
    return parsed == 101 * ROUNDS ? each : NAN;
}

double build() {
    DmrRandRequest request{};
    request.target = 101;
    request.source = 2001;
    request.serviceKind = 1;
    size_t built = 0;
    const double each = bench_NsEach(ROUNDS, [&] {
        uint8_t* blocks;
        built += dmrMsg_Build(DMR_C_RAND, request, &blocks);
        osHeap_Free(blocks);
    });
    return built == ROUNDS ? each : NAN;
}

double toGrid() {
    GeoPosPart latitude{51, 30, 0, HEMISPHERE_NORTH};
    const GeoPosPart longitude{0, 7, 0, HEMISPHERE_WEST};
    size_t zones = 0;
    const double each = bench_NsEach(ROUNDS, [&] {
        latitude.fraction = static_cast<uint16_t>((latitude.fraction + 1) % 10'000);
        zones += static_cast<size_t>(geoConv_LatLonToUtm(latitude, longitude).zone);
    });
    return zones == 30 * ROUNDS ? each : NAN;
}

double toDistance() {
    PositionFix here{};
    here.position.latitude = {51, 30, 0, HEMISPHERE_NORTH};
    PositionFix there = here;
    there.position.latitude.degrees = 52;
    size_t metres = 0;
    const double each = bench_NsEach(ROUNDS, [&] { metres += gps_Distance(here, there); });
    return metres > 111'000 * ROUNDS ? each : NAN;
}

constexpr Figure figures[] = {
    {"codeword checked", "ns", AT_MOST, 100, checkWhole, nullptr, nullptr},
    {"codeword corrected", "ns", AT_MOST, 1000, correct, nullptr, nullptr},
    {"DMR control block parsed", "ns", AT_MOST, 200, parse, nullptr, nullptr},
    {"DMR control block built", "ns", AT_MOST, 200, build, nullptr, nullptr},
    {"position converted to the grid", "ns", AT_MOST, 1000, toGrid, nullptr, nullptr},
    {"distance between two positions", "ns", AT_MOST, 1000, toDistance, nullptr, nullptr},
};

}  // namespace

constinit const std::span<const Figure> codesFigures = figures;
