#include "gps/reports/reportTriggers.h"

#include <gtest/gtest.h>

#include "cp/task/powerDown.h"
#include "cp/task/radioEvents.h"
#include "cp/task/statusInputs.h"
#include "personality/pages.h"
#include "platform/osClock.h"
#include "platform/osMsg.h"
#include "sim/board/gnssChip.h"
#include "sim/sim.h"
#include "sim/testing/wholeRadio.h"

namespace {

struct {
    LocationProfile profile;
    LocationDelivery answer;
    std::string reports;
} self;

constexpr LocationSink sink{
    .send =
        [](const LocationReport& report, const PositionFix&) {
            constexpr const char* names[] = {"emergency", "on",     "service",  "lost",
                                             "period",    "stands", "distance", "",
                                             "heading",   "speed",  "asked",    "off"};
            for (size_t bit = 0; bit < std::size(names); bit++) {
                if (report.triggers & 1u << bit) self.reports += names[bit] + std::string(" ");
            }
            locRep_PostDeliveryResult(std::exchange(self.answer, LOCREP_DELIVERED));
        },
    .sendHistory =
        [](const LocationHistoryRecord& record, uint64_t) {
            for (const auto& entry : record.entries)
                self.reports += "code" + std::to_string(entry.code) + " ";
            locRep_PostHistoryResult(LOCREP_DELIVERED);
        },
};

void attach() { EXPECT_TRUE(locRep_ApplyProfile(&self.profile) && locRep_AttachSink(sink)); }

struct Step {
    std::function<void()> deed;
    uint32_t ms;
    const char* reports;
};

void play(const LocationProfile& profile, const std::vector<Step>& steps) {
    ASSERT_TRUE(sim_WithNewRadio(pages_Default(), [&] {
        sim_RunUntil(6000);
        self.profile = profile;
        osMsg_Call<attach>(TASK_ID_PERS);
        radioSvc_BroadcastEvent(RADIO_EVENT_IN_SERVICE);
        for (const Step& step : steps) {
            if (step.deed) step.deed();
            sim_RunFor(step.ms);
            EXPECT_EQ(std::exchange(self.reports, ""), step.reports)
                << "step " << &step - steps.data();
        }
    }));
}

auto event(RadioEvent code) {
    return [code] { radioSvc_BroadcastEvent(code); };
}
auto ask(LocationDelivery answer = LOCREP_DELIVERED) {
    return [answer] {
        self.answer = answer;
        locRep_PostExternalTrigger(LOCREP_TRIGGER_APPLICATION);
    };
}
auto drive(double northM, double knots, double course = 0) {
    return [=] { gnssChip_SetPlace({47.5 + northM / 111'195, 8.25, 400, knots, course}); };
}
void loseFix() { gnssChip_SetSky(GNSS_NO_FIX); }

TEST(ReportTriggers, KeepTheirDistanceAndAreRepeated) {
    play(
        {.emergencyEnable = true, .powerOnEnable = true, .fixChangeEnable = true, .minSpacing = 10},
        {{[] { self.answer = LOCREP_FAILED; }, 1500, ""},
         {event(RADIO_EVENT_NEW_CHANNEL), 2500, "on on "},
         {ask(), 9000, ""},
         {{}, 1000, "asked "},
         {event(RADIO_EVENT_EMERGENCY_POSITION), 11'000, "emergency "},
         {event(RADIO_EVENT_EMERGENCY_OVER), 100, ""},
         {event(RADIO_EVENT_EMERGENCY_CALLS), 11'000, ""},
         {[] {
              self.answer = LOCREP_FAILED;
              radioSvc_BroadcastEvent(RADIO_EVENT_EMERGENCY_OVER);
          },
          12'000, "emergency emergency "},
         {ask(LOCREP_RETRY_SOON), 2500, "asked asked "},
         {ask(LOCREP_RETRY_LATER), 14'000, "asked "},
         {{}, 12'000, "asked "},
         {loseFix, 12'000, "lost "},
         {ask(), 12'000, ""},
         {drive(0, 0), 2000, "asked "}});
}

// Its answer never comes, and must not keep later ones back.
TEST(ReportTriggers, GoOnAfterAStopWithOneUnderWay) {
    const auto restart = [] {
        osMsg_PostCall(TASK_ID_PERS, [] { EXPECT_TRUE(locRep_ApplyProfile(nullptr)); });
        osMsg_PostCall(TASK_ID_PERS, attach);
    };
    play({},
         {{ask(LOCREP_UNDER_WAY), 1000, "asked "}, {restart, 1000, ""}, {ask(), 1000, "asked "}});
}

TEST(ReportTriggers, FollowTheClockAndTheAlarm) {
    play({.powerOffEnable = true, .interval = 30, .altInterval = 3},
         {{{}, 61'000, "period period "},
          {event(RADIO_EVENT_ALARM_ON), 11'000, "period period period "},
          {event(RADIO_EVENT_ALARM_OFF), 29'000, ""},
          {[] { osMsg_Call<powerDown_Start>(TASK_ID_PERS, POWER_DOWN_TO_STANDBY); }, 10, "off "}});
}

TEST(ReportTriggers, FollowTheAlarmAtOnceAlsoBehindAnOutage) {
    play({.interval = 30, .altInterval = 3},
         {{event(RADIO_EVENT_OUT_OF_SERVICE), 1000, ""},
          {event(RADIO_EVENT_ALARM_ON), 1000, ""},
          {event(RADIO_EVENT_IN_SERVICE), 10'000, "period period period "}});
}

// Else all who have waited for the same speech would report at the same moment from then on.
TEST(ReportTriggers, KeepToTheirClockThoughOneHadToWait) {
    play({.interval = 10, .minSpacing = 9},
         {{[] { self.answer = LOCREP_RETRY_SOON; }, 13'000, "period period "},
          {{}, 8500, "period "},  // due at 20 s, and 9 s behind the last one
          {{}, 9000, "period "}});
}

// A site may have all its radios register at the same moment.
TEST(ReportTriggers, KeepToTheirClockBehindAReportOfServiceElsewhere) {
    play({.serviceEnable = true, .interval = 10},
         {{{}, 12'000, "period "},
          {event(RADIO_EVENT_NEW_CHANNEL), 2000, "service "},
          {{}, 6500, "period "}});
}

// Two in a row would only cover more speech.
TEST(ReportTriggers, GoOutOnceWhereOneThatHadToWaitMeetsTheNext) {
    play({.interval = 10}, {{[] { self.answer = LOCREP_RETRY_SOON; }, 10'500, "period "},
                            {[] { self.answer = LOCREP_UNDER_WAY; }, 2000, "period "},
                            {{}, 9000, ""},
                            {[] { locRep_PostDeliveryResult(LOCREP_DELIVERED); }, 1000, ""},
                            {{}, 10'000, "period "}});
}

// Else those of a whole group would meet behind each of its calls.
TEST(ReportTriggers, SpreadOverSomeSecondsBehindACall) {
    constexpr size_t CALLS = 10;
    const auto waitForCalls = [] {
        size_t atOnce = 0;
        for (size_t call = 0; call < CALLS; call++) {
            ask(LOCREP_RETRY_AFTER_CALL)();
            sim_RunFor(3000);
            atOnce += self.reports == "asked asked ";
            sim_RunFor(10'000);
            EXPECT_EQ(std::exchange(self.reports, ""), "asked asked ");
        }
        EXPECT_LT(atOnce, CALLS / 2);
    };
    play({}, {{waitForCalls, 0, ""}});
}

TEST(ReportTriggers, FollowTheMovement) {
    play({.noFixTime = 5,
          .distancePairs = {{0, 100}, {20, 500}},
          .speedStep = 15,
          .headingStep = 45},
         {{{}, 3000, ""},
          {drive(90, 0), 2000, ""},
          {drive(110, 0), 2000, "distance "},
          {drive(110, 20), 7000, "speed "},
          {drive(600, 20, 40), 2000, ""},
          {drive(620, 20, 50), 2000, "distance heading "},
          {drive(620, 0, 50), 8000, "speed stands "}});
}

TEST(ReportTriggers, CollectChannelEventsBetweenTwoSendings) {
    const auto tell = [](uint8_t eventKind, bool on) {
        return [=] { cp_NotifyListeners(eventKind, on, 0); };
    };
    play({.historyKinds = 1,
          .historySpacingMs = 5000,
          .historyOnCodes = {11, 21},
          .historyOffCodes = {10, 20}},
         {{tell(2, true), 100, ""},
          {tell(1, true), 100, "code11 "},
          {tell(1, false), 100, ""},
          {tell(2, true), 100, ""},
          {tell(2, false), 5000, "code10 code20 "}});
}

}  // namespace
