// A user writes a text while two colleagues talk, call, write and ask for help, on a DMR channel
// and at both sites. Whatever comes at whichever moment, what he has typed is kept, he is told of
// each thing once, and then his radio is at home and silent.
#include <random>
#include <regex>
#include <set>

#include "platform/osClock.h"
#include "sim/air/audioPage.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "ui/engine/uiState.h"

namespace {

// An alarm is shown for a minute. A key that is pressed as that ends clears nothing.
constexpr uint32_t BEGIN_MS = 12'000, END_MS = 45'000, CALM_MS = 90'000;
enum DeedKind : uint32_t { TALKS, CALLS, WRITES, SENDS_STATUS, CALLS_FOR_HELP, DEED_KINDS };

void colleague(uint32_t seed, const char* user) {
    std::mt19937 chance(seed);
    SimApplication app;
    for (uint32_t ms = BEGIN_MS; (ms += chance() % 15'000) < END_MS;) {
        sim_RunUntil(ms);
        const auto kind = static_cast<DeedKind>(chance() % DEED_KINDS);
        const auto lastsMs = static_cast<uint32_t>(500 + chance() % 6000);
        if (kind == TALKS) simPanel_Hold("talk", lastsMs);
        if (kind == WRITES) app.sendText(user, "Hello");
        if (kind == SENDS_STATUS) app.sendStatus(user, 3);
        if (kind == CALLS) {
            app.dial(user);
            sim_RunFor(lastsMs);
            app.hangUp();
        }
        if (kind == CALLS_FOR_HELP) {
            simPanel_Hold("emergency", 1500);
            sim_RunFor(lastsMs);
            // It may have begun only now, behind his text: then the key is still that of its begin.
            do {
                simPanel_Hold("emergency", 1500);
                sim_RunFor(1000);
            } while (simPanel_Text().find("Hold key to end") != std::string::npos);
        }
    }
    sim_RunUntil(END_MS + CALM_MS);
}

// What stands in the editor, if that is on the display: "abc  3/160 / Adg / Clear  Options".
std::optional<std::string> written() {
    const std::string shown = simPanel_Text();
    if (shown.starts_with("Text  ")) return "";
    static const std::regex editor("\\w+  \\d+/\\d+ / (.*) / Clear  Options");
    std::smatch text;
    if (!std::regex_match(shown, text, editor)) return std::nullopt;
    return text[1];
}

void clearAll(const std::string& home) {
    std::set<std::string> told;
    for (int i = 0; i < 12 && simPanel_Text() != home; i++) {
        user_Waits(1000);  // no key clears what has just got onto the display
        const std::string shown = simPanel_Text();
        const bool isNew = shown.find(" / Clear") == std::string::npos || told.insert(shown).second;
        EXPECT_TRUE(isNew) << "again: " << shown;
        user_Presses("left");
    }
    EXPECT_EQ(simPanel_Text(), home);
}

void writer(uint32_t seed, bool isOnChannel) {
    std::mt19937 chance(seed);
    sim_RunUntil(BEGIN_MS - 4000);
    while (simPanel_Text().find(" / Clear") != std::string::npos) user_Presses("left");
    const std::string home = simPanel_Text();
    user_Chooses("Texts/New text");
    std::string typed;
    size_t key = 0;
    while (osClock_Milliseconds() < END_MS) {
        sim_RunFor(300 + chance() % 3000);
        const auto before = written();
        if (!before) continue;
        EXPECT_TRUE(before->starts_with(typed)) << typed << " > " << *before;
        typed = *before;  // his last key may have come just before a call
        constexpr std::string_view letters = "adgjmptw";
        key = (key + 1 + chance() % (letters.size() - 1)) %
              letters.size();  // the same would change it
        const bool talks = isOnChannel && chance() % 4 == 0;
        if (talks) {
            simPanel_Hold("talk", 700);
        } else if (typed.size() < 12) {
            user_Presses(std::to_string(key + 2));
        }
        const auto now = written();
        if (!now) continue;
        std::string more = typed + letters[key];
        more[0] = static_cast<char>(toupper(more[0]));
        EXPECT_TRUE(*now == typed || (!talks && *now == more)) << typed << " > " << *now;
        typed = *now;
    }
    sim_RunUntil(END_MS + CALM_MS);
    if (written()) {
        user_Presses("right");
        // The editor may just have closed, a minute after his last key.
        if (simPanel_Text().find("Save") != std::string::npos) user_Chooses("Save");
    }
    clearAll(home);
    if (!typed.empty()) {
        user_Chooses("Texts/Last text");
        EXPECT_TRUE(written().value_or("").starts_with(typed)) << typed << " > " << simPanel_Text();
    }
    EXPECT_TRUE(uiMode_Is0());
    EXPECT_TRUE(audioPage_Text().starts_with("speaker closed")) << audioPage_Text();
}

}  // namespace

TEST(WriterChance, KeepsHisTextAndIsToldOfEachThingOnce) {
    sim_PlaySeeds(3, [](uint32_t seed) {
        if (seed % 3 == 0) {
            const auto calls = [seed](uint32_t unit) {
                return [=] { colleague(seed * 10 + unit, "dmr-unit:2001"); };
            };
            sim_Fleet(
                {simDmr_Radio(SIM_DMR_DIRECT, [seed] { writer(seed, true); }),
                 simDmr_Radio(SIM_DMR_DIRECT, calls(2)), simDmr_Radio(SIM_DMR_DIRECT, calls(3))},
                seed);
            return;
        }
        const bool isMpt = seed % 3 == 1;
        const SimSite site(isMpt ? "mpt" : "dmr");
        const auto calls = [=](uint32_t unit) {
            return [=](TrunkedRadio&) {
                colleague(seed * 10 + unit, isMpt ? "mpt-1343:40" : "dmr-unit:2001");
            };
        };
        sim_TrunkedFleet(isMpt ? SIM_MPT : SIM_DMR,
                         {[seed](TrunkedRadio&) { writer(seed, false); }, calls(2), calls(3)}, {},
                         seed);
    });
}
