#include "pers/lines/alertOut.h"

#include "pers/records/inbox.h"
#include "platform/osClock.h"
#include "settings/radio.h"
#include "settings/trunkOptions.h"
#include "sim/board/pins.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simGroups.h"
#include "trunking/calls/callIndications.h"

namespace {

// The horn, a character for every 100 ms.
std::string hornAfter(bool urgent, uint32_t level) {
    constexpr uint32_t HORN_PIN = 37;
    osMsg_Call<alertOut_Trigger>(TASK_ID_PERS, urgent, level);
    std::string horn;
    const auto beginMs = static_cast<uint32_t>(osClock_Milliseconds());
    for (uint32_t ms = 70; ms < 2500; ms += 100) {
        sim_RunUntil(beginMs + ms);
        horn += pins_Shown(HORN_PIN) ? '#' : '.';
    }
    return horn;
}

TEST(TrunkedAlert, WaitsSoundsInItsCadenceAndStops) {
    Personality pages = sim_TrunkedPages(SIM_DMR);
    pages.set(alertOptions_delay, 0, 0, 1);
    pages.set(alertOptions_seconds, 0, 0, 1);
    pages.set(alertOptions_cadence, 0, 0, 2);
    pages.set(radio_remembersAlert, 0, 0, 1);
    pages.set(radio_quietWhenPresent, 0, 0, 1);
    const std::string silent(25, '.');
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        EXPECT_EQ(hornAfter(false, 0), silent) << "it isn't armed";
        osMsg_Call<alertOut_Toggle>(TASK_ID_PERS);
        EXPECT_EQ(hornAfter(false, 0), "..........####..####.....");
        EXPECT_EQ(hornAfter(true, 1), "..........###...###......");
        EXPECT_EQ(hornAfter(false, 2), silent) << "only the lights";
        osMsg_Call<alertOut_Trigger>(TASK_ID_PERS, false, 0u);
        sim_RunFor(1000);
        EXPECT_TRUE(alertOut_AnyRunning());
        osMsg_Call<alertOut_SetHold>(TASK_ID_PERS, true);
        EXPECT_FALSE(alertOut_AnyRunning()) << "the driver is back";
        osMsg_Call<alertOut_SetHold>(TASK_ID_PERS, false);
        osMsg_Call<alertOut_Trigger>(TASK_ID_PERS, false, 0u);
        osMsg_Call<callMgr_OnStunKill>(TASK_ID_PERS, STUN_WORD_STUN);
        sim_RunFor(1000);
        EXPECT_FALSE(alertOut_AnyRunning());
    }));
    EXPECT_TRUE(sim_WithSameRadio([] { EXPECT_TRUE(alertOut_IsEnabled()); }));
}

void receiveText() {
    (void)recQueue_Add({.itemKind = CALL_LOG_TEXT,
                        .stores = true,
                        .address = {.scheme = TRUNK_SCHEME_LONG, .ident = 2002},
                        .text = "Hi",
                        .textLength = 2});
    alertOut_Trigger(false, 0);
}

TEST(TrunkedAlert, EndsOnceItsUserHasReadWhatHasCome) {
    EXPECT_TRUE(sim_WithNewRadio(sim_TrunkedPages(SIM_DMR), [] {
        osMsg_Call<alertOut_Toggle>(TASK_ID_PERS);
        sim_RunFor(10'000);  // the display has told of it
        osMsg_Call<receiveText>(TASK_ID_PERS);
        sim_RunFor(2000);
        EXPECT_TRUE(alertOut_AnyRunning());
        simPanel_Press("left");
        EXPECT_FALSE(alertOut_AnyRunning());

        osMsg_Call<receiveText>(TASK_ID_PERS);
        osMsg_Call<alertOut_Trigger>(TASK_ID_PERS, true, 0u);  // a colleague calls for help
        osMsg_Call<receiveText>(TASK_ID_PERS);
        sim_RunFor(2000);
        simPanel_Press("left");
        sim_RunFor(1000);
        EXPECT_TRUE(alertOut_AnyRunning());
        osMsg_Call<receiveText>(TASK_ID_PERS);
        osMsg_SendEvent(TASK_ID_PERS, NOTICE_TRUNK_ALERT_STATE, 0);  // the call is over
        sim_RunFor(2000);
        EXPECT_TRUE(alertOut_AnyRunning()) << "nobody has come yet";
        simPanel_Press("up");
        EXPECT_FALSE(alertOut_AnyRunning());
    }));
}

}  // namespace
