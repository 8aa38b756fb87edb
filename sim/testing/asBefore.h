// For tests of chance that hold what a radio does for its user against what it did as a new one: it
// shows that, he and others do anything for three minutes, and it shows that again.
#pragma once
#include <gtest/gtest.h>

#include <random>
#include <sstream>
#include <string>

#include "sim/testing/anySettings.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/wholeRadio.h"

struct AsBeforeUser {  // a test's own user begins with it
    std::mt19937 chance{};

    uint32_t upTo(uint32_t most) { return static_cast<uint32_t>(chance() % (most + 1)); }
    template <class Row, size_t COUNT>
    const Row& any(const Row (&rows)[COUNT]) {
        return rows[upTo(COUNT - 1)];
    }

    static bool isHome() {
        const std::string shown = simPanel_Text();
        return shown.ends_with("Zones  Menu") || shown.ends_with("Groups  Menu");
    }
    static void goHome() {
        for (int i = 0; i < 8 && !isHome(); i++) simPanel_Press("left");
    }
    // Rows of menus, one in the other, as far as they are offered: "Contacts/Base". More keys
    // behind them.
    static void choose(const std::string& rows, const char* keys = "") {
        goHome();
        simPanel_Press("right");
        std::istringstream all(rows);
        for (std::string row; std::getline(all, row, '/');) {
            for (int i = 0; simPanel_Text().find("[" + row) == std::string::npos; i++) {
                if (i == 12 || simPanel_Text().find('[') == std::string::npos) return;
                simPanel_Press("down");
            }
            simPanel_Press("right");
        }
        simPanel_Press(keys);
    }
};

// Of two radios in three. Says what it has changed.
inline std::string asBefore_ChangeSettings(Personality& pages, const AnySettings& any,
                                           uint32_t seed) {
    return seed % 3 == 0 ? "" : sim_ChangeSettings(pages, any, std::mt19937(seed));
}

struct AsBefore {  // over the radio's starts
    unsigned starts;
    char outcomes[10'000];  // in the new radio
    uint32_t playsUntilMs;
};

// From one start of the radio to the next, or to the end. Its user does something by act(), and
// outcomes() tells in words what the radio does for him.
template <class User>
void asBefore_Live(AsBefore& before, uint32_t seed, User& he) {
    constexpr uint32_t PLAYS_MS = 180'000;
    sim_NewErrors();
    std::seed_seq seeds{seed, before.starts++};
    he.chance.seed(seeds);
    fleetUser_Note(1, "starts");
    if (before.outcomes[0] == 0) {
        he.outcomes().copy(before.outcomes, sizeof before.outcomes - 1);
        fleetUser_Note(1, before.outcomes);
        before.playsUntilMs = fleetUser_NowMs() + PLAYS_MS;
    }
    while (fleetUser_NowMs() < before.playsUntilMs) {
        he.act();
        sim_RunFor(10 * he.upTo(he.upTo(2) == 0 ? 500 : 30));
    }
    EXPECT_EQ(he.outcomes(), before.outcomes);
    EXPECT_EQ(sim_NewErrors(), "");
}
