// A user of a DMR channel asks for something and talks at any moment of it, as does a colleague,
// whose speech costs no text.
#include <random>

#include "pers/interface/callMessages.h"
#include "settings/profiles.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simController.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"

namespace {

constexpr uint32_t ASKS_MS = 3000, HEARD_WITHIN_MS = 1300, TOLD_MS = 25'000;

// Each request has one outcome, apart from the end of the question whether to try again.
size_t outcomesIn(const TaskMessageBody& body) {
    if (const auto* text = sim_As<TextResult>(body)) return text->outcome >= TEXT_SENT;
    const auto* job = sim_As<JobNotice>(body);
    if (!job) return 0;
    const JobResult& result = job->result;
    if (result.jobClass == JOB_FAILED) return 1;
    return result.jobClass == JOB_CLEARED &&
           (result.code == JOB_ACKNOWLEDGED || result.code == JOB_STATUS_DELIVERED);
}

}  // namespace

TEST(DmrChance, WhoeverTalksAmidHisRequestIsHeardAndHearsOnceHowItWent) {
    sim_PlaySeeds(12, [](uint32_t seed) {
        std::minstd_rand chance(seed + 1);
        const auto upTo = [&](uint32_t most) {
            return static_cast<uint32_t>(chance() % (most + 1));
        };
        const std::string unit = upTo(1) ? "2002" : "2009";  // who is there, or nobody
        const uint32_t request = upTo(3);
        const SimDmrChannel channel = upTo(1) ? SIM_DMR_DIRECT : SIM_DMR_REPEATER;
        const bool isColleague = upTo(2) == 0;  // who talks
        const uint32_t aheadMs = isColleague ? 300 : 0;
        const uint32_t talksMs = ASKS_MS - aheadMs + upTo(3500 + aheadMs);
        const SimSite repeater("repeater");

        const auto talkOrHear = [&](bool talks) {
            if (talks) return simDmr_Talk(talksMs, talksMs + 2500);
            EXPECT_TRUE(simDmr_HearsAt(talksMs + HEARD_WITHIN_MS));
        };
        const auto asks = [&] {
            SimController port;
            size_t outcomes = 0;
            sim_OverhearPers([&](const TaskMessageBody& body) { outcomes += outcomesIn(body); });
            sim_RunUntil(ASKS_MS);
            if (request == 0) simDmr_SendText(ChannelEntry{channel}, std::stoul(unit), "Hello");
            if (request == 1) port.send("d91" + unit);
            if (request == 2) port.send("d92" + unit);
            if (request == 3) port.send("d98" + unit + "01");
            talkOrHear(!isColleague);
            sim_RunUntil(TOLD_MS);
            sim_OverhearPers([](const TaskMessageBody&) {});
            EXPECT_EQ(outcomes, 1u);
        };
        const auto answers = [&] {
            size_t texts = 0;
            sim_OverhearPers([&](const TaskMessageBody& body) {
                texts += sim_As<TextReceived>(body) != nullptr;
            });
            talkOrHear(isColleague);
            sim_RunUntil(TOLD_MS);
            sim_OverhearPers([](const TaskMessageBody&) {});
            const bool isWrittenTo = request == 0 && unit == "2002";
            EXPECT_LE(texts, isWrittenTo ? 1u : 0u);
            EXPECT_GE(texts, isWrittenTo && isColleague ? 1u : 0u);
        };
        const auto answered = [](Personality& pages) {
            pages.set(profile_statusAnswer, SIM_DMR_PROFILE, 0, 1);
        };
        sim_Fleet(
            {simDmr_Radio(channel, asks, answered), simDmr_Radio(channel, answers, answered)});
    });
}
