// What it costs to read the radio's settings.
#include <cmath>

#include "personality/pages.h"
#include "sim/sim.h"
#include "storage/config/paramDb.h"
#include "tests/bench/bench.h"

namespace {

constexpr size_t ROUNDS = 1'000'000;

double readField() {
    sim_StartDatabases(pages_Default());
    uint32_t sum = 0;
    const double each = bench_NsEach(ROUNDS, [&] { sum += paramDb_ReadField(channel_power, 1); });
    return sum == 5 * ROUNDS ? each : NAN;
}

double readText() {
    Personality radio = pages_Default();
    radio.set(listItem_name, 1, "Sixteen letters!");
    sim_StartDatabases(radio);
    char text[33];
    size_t length = 0;
    const double each =
        bench_NsEach(ROUNDS, [&] { length += paramDb_ReadText(listItem_name, 1, text); });
    return length == 16 * ROUNDS ? each : NAN;
}

double search() {
    constexpr uint16_t RECORDS = 1000;
    Personality radio = pages_Default();
    for (uint16_t r = 0; r < RECORDS; r++) radio.set(receiveGroup_group, r, 0, 3 * r);
    sim_StartDatabases(radio);
    size_t found = 0;
    uint32_t wanted = 0;
    const double each = bench_NsEach(ROUNDS, [&] {
        uint16_t first = 0, end = RECORDS;
        wanted = (wanted + 7 * 3) % (RECORDS * 3);
        found += paramDb_FindValue(nullptr, receiveGroup_group, wanted, &first, &end);
    });
    return found == ROUNDS ? each : NAN;
}

constexpr Figure figures[] = {
    {"setting read from a table that was read last", "ns", AT_MOST, 40, readField, nullptr,
     nullptr},
    {"text of 16 letters read from the settings", "ns", AT_MOST, 200, readText, nullptr, nullptr},
    {"search in 1,000 sorted records", "ns", AT_MOST, 1000, search, nullptr, nullptr},
};

}  // namespace

constinit const std::span<const Figure> storageFigures = figures;
