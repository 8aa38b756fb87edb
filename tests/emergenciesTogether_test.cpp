// Several call for help at one site, begin and end at any moment, and are left in peace afterwards.
#include <algorithm>
#include <random>

#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/calls/callEvents.h"

namespace {

constexpr char INTENT[] = "emergency/v0/intent";
// Two who end at the same moment cover each other. Then the site ends the call after 20 s.
constexpr uint32_t FIRST_MS = 8000, OVER_MS = 25'000;

struct Need {
    uint32_t beginMs, endMs;
};

std::string diaryOf(const std::vector<Need>& needs) {
    std::string diary;
    for (const Need& need : needs) {
        diary += std::to_string(need.beginMs) + " to " + std::to_string(need.endMs) + ", ";
    }
    return diary;
}

}  // namespace

TEST(EmergenciesTogether, LeaveNobodyInACallThatIsOver) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        std::mt19937 random(seed);
        const SimSystem system = random() % 2 ? SIM_DMR : SIM_MPT;
        const SimSite site(system == SIM_DMR ? "dmr" : "mpt");
        std::vector<Need> needs(2 + random() % 3);
        uint32_t lastMs = 0;
        for (Need& need : needs) {
            need.beginMs = FIRST_MS + random() % (random() % 2 ? 15'000 : 600);
            need.endMs = need.beginMs + 1000 + random() % 30'000;
            lastMs = std::max(lastMs, need.endMs);
        }
        std::vector<TrunkedPart> parts;
        for (const Need& need : needs) {
            parts.push_back([&, need](TrunkedRadio& radio) {
                SimApplication app;
                ASSERT_TRUE(radio.awaitService());
                sim_RunUntil(need.beginMs);
                app.put(INTENT);
                sim_RunUntil(need.endMs);
                app.del(INTENT);
                sim_RunUntil(lastMs + OVER_MS);
                EXPECT_FALSE(callMgr_HasCall()) << diaryOf(needs) << simPanel_Text() << "\n"
                                                << site.printed();
            });
        }
        sim_TrunkedFleet(system, parts, {}, seed);
    });
}
