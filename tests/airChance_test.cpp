// Whatever a radio hears on its channel, it doesn't stop, and its user can talk afterwards.
#include <gtest/gtest.h>

#include <random>

#include "settings/powerUp.h"
#include "sim/air/siteBurst.h"
#include "sim/board/buttons.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/burstModem.h"
#include "sim/dsp/wordModem.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/soak.h"

namespace {

using Chance = std::mt19937;
using Octets = std::vector<uint8_t>;

void add(Octets& octets, size_t count, Chance& chance) {
    while (count-- > 0) octets.push_back(static_cast<uint8_t>(chance()));
}

// Of the radio, of another one, or of its group; seldom anybody's.
void addAddress(Octets& octets, Chance& chance) {
    constexpr uint16_t known[] = {2001, 2002, 101};
    if (chance() % 8 == 0) return add(octets, 3, chance);
    const uint16_t address = known[chance() % std::size(known)];
    octets.insert(octets.end(),
                  {0, static_cast<uint8_t>(address >> 8), static_cast<uint8_t>(address)});
}

struct Form {
    SiteBurstType type;
    size_t before, behind;  // octets around its two addresses
    uint8_t kinds;          // its first octet is mostly one of so many
};
constexpr Form heads[] = {
    {SITE_VOICE_HEADER, 3, 0, 9}, {SITE_TERMINATOR, 3, 0, 9},      {SITE_SPEECH, 3, 0, 9},
    {SITE_CSBK, 4, 0, 64},        {SITE_MBC_HEADER, 4, 0, 64},     {SITE_DATA_HEADER, 2, 2, 0},
    {SITE_DATA_HEADER, 2, 2, 0},  {SITE_REVERSE_CHANNEL, 3, 0, 0},
};
constexpr struct {
    SiteBurstType type;
    size_t octets;
} blocks[] = {{SITE_MBC_BLOCK, 10}, {SITE_RATE_1_2, 12}, {SITE_RATE_3_4, 18},
              {SITE_RATE_1, 24},    {SITE_USBD, 10},     {SITE_PI_HEADER, 10}};

// Its check is right.
AirBurst anyBurst(Chance& chance) {
    Octets octets;
    SiteBurstType type;
    if (chance() % 2) {
        const auto& block = blocks[chance() % std::size(blocks)];
        type = block.type;
        add(octets, block.octets, chance);
    } else {
        const Form& form = heads[chance() % std::size(heads)];
        type = form.type;
        add(octets, form.before, chance);
        if (form.kinds != 0 && chance() % 4 != 0) {
            octets[0] = chance() % form.kinds;
            octets[1] = 0;
        }
        addAddress(octets, chance);
        addAddress(octets, chance);
        add(octets, form.behind, chance);
    }
    const SiteBurst made = siteBurst_Make(type, octets);
    AirBurst burst{.slot = static_cast<uint8_t>(chance() % 2),
                   .type = static_cast<uint8_t>(type),
                   .sync = chance() % 8 ? SYNC_DATA : static_cast<BurstSync>(chance() % 5),
                   .syncParameter = static_cast<uint8_t>(1 + chance() % 2),
                   .colourCode = 1,
                   .bad = chance() % 16 == 0};
    std::ranges::copy(made.content, burst.content);
    return burst;
}

void hearBurst(Chance& chance) {
    burstModem_Hear(anyBurst(chance));
    sim_RunFor(chance() % 4 ? 20 : 0);
}

}  // namespace

TEST(AirChance, NoBurstStopsARadio) {
    sim_PlaySeeds(2, [](uint32_t seed) {
        Personality pages = pages_Default();
        pages.set(powerUp_channel, 0, 0, seed % 2 ? SIM_DMR_DIRECT : SIM_DMR_REPEATER);
        EXPECT_TRUE(sim_WithNewRadio(pages, [seed] {
            Chance chance(seed);
            sim_RunFor(2000);
            for (int i = 0; i < 3000; i++) {
                hearBurst(chance);
                if (chance() % 100 == 0) buttons_Talk(chance() % 2);
            }
            buttons_Talk(false);
            sim_RunFor(30'000);
            sim_NewErrors();
        }));
    });
}
