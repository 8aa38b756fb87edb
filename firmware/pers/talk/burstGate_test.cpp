#include "pers/talk/burstGate.h"

#include <gtest/gtest.h>

#include <string>

#include "cp/task/cpMessages.h"
#include "pers/core/persNotices.h"
#include "personality/pages.h"
#include "sim/sim.h"
#include "storage/config/paramDb.h"

namespace {

std::string told;  // "on" and "off": the gate; "burst", "opens", "closes": what others hear

bool handleCp(const TaskMessageBody& body) {
    if (body.id == CP_MSG_TONE_BURST_GATE) told += osMsg_EventValue(body) ? "on " : "off ";
    return true;
}
bool handlePers(const TaskMessageBody& body) {
    if (body.id == NOTICE_TONE_BURST) told += "burst ";
    if (body.id == NOTICE_TONE_BURST_OPENS) told += "opens ";
    if (body.id == NOTICE_TONE_BURST_CLOSES) told += "closes ";
    return true;
}

constexpr uint16_t CHANNEL = 2, OTHER = 3;

void hear(ToneBurstChange change) { cpSvcLink_OnEvent({.change = change, .tag = CHANNEL}); }
void use(ChannelEntry entry) { cpSvcLink_OnActivityChange(entry, false); }
void interrupt() { cpSvcLink_OnActivityChange(OTHER, true); }

}  // namespace

TEST(BurstGate, StaysOpenOnItsChannel) {
    const struct {
        void (*event)();
        const char* told;
    } steps[] = {
        {[] { hear(TONE_BURST_OPENS); }, "on "},  // not yet on a channel
        {[] { hear(TONE_BURST_RESET); }, "off "},
        {[] { use(CHANNEL); }, ""},
        {[] { hear(TONE_BURST_CLOSES); }, ""},
        {[] { hear(TONE_BURST_OPENS); }, "on burst opens "},
        {[] { hear(TONE_BURST_OPENS); }, "on burst "},
        {[] { hear(TONE_BURST_CLOSES); }, "closes "},
        {[] { interrupt(); }, ""},
        {[] { use(CHANNEL); }, "on burst "},
        {[] { interrupt(); }, ""},
        {[] { hear(TONE_BURST_RESET); }, "off "},
        {[] { use(CHANNEL); }, ""},
        {[] { interrupt(); }, ""},
        {[] { hear(TONE_BURST_OPENS); }, "on "},
        {[] { use(CHANNEL); }, "on burst "},
        {[] { hear(TONE_BURST_RESET); }, "off "},
        {[] { interrupt(); }, ""},
        {[] { use(OTHER); }, ""},
        {[] { hear(TONE_BURST_OPENS); }, "on burst opens "},
        {[] { use(CHANNEL); }, "closes off "},
        {[] { hear(TONE_BURST_OPENS); }, "on burst opens "},
        {[] { hear(TONE_BURST_RESET); }, "closes off "},
    };
    sim_StartDatabases(pages_Default());
    paramDb_MarkChecked();
    sim_StartTask(TASK_ID_CP, handleCp);
    sim_StartTask(TASK_ID_PERS, handlePers);
    cpSvcLink_Reset();
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        step.event();
        sim_RunFor(10);
        EXPECT_EQ(std::exchange(told, {}), step.told);
    }
}
