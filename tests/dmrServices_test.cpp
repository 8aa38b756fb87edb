// Statuses and the short services of DMR between whole radios.
#include <gtest/gtest.h>

#include "cp/channel/presentChannel.h"
#include "cp/task/stunKill.h"
#include "pers/core/persEvents.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/interface/callLogMessages.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/textMessages.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/dmrChannels.h"
#include "settings/links.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/zones.h"
#include "sim/board/pins.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/otherNumbers.h"
#include "sim/testing/portScript.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simController.h"
#include "sim/testing/simSite.h"

namespace {

// What the user interface is told.
std::string told;
void note(const std::string& word) { told += (told.empty() ? "" : ", ") + word; }
void watch() {
    sim_OverhearPers([](const TaskMessageBody& body) {
        const std::map<uint32_t, const char*> outcomes = {
            {JOB_STATUS_SENT, "sent"},          {JOB_STATUS_DELIVERED, "delivered"},
            {JOB_ACKNOWLEDGED, "acknowledged"}, {JOB_NOT_ANSWERED, "no answer"},
            {JOB_NOT_ALLOWED, "not allowed"},   {JOB_NOT_SENT, "not sent"},
            {JOB_CANCELLED, "cancelled"},       {JOB_NOT_STARTED, "nothing to do"}};
        const auto* job = sim_As<JobNotice>(body);
        if (job && (job->result.jobClass == JOB_CLEARED || job->result.jobClass == JOB_FAILED) &&
            outcomes.contains(job->result.code)) {
            note(outcomes.at(job->result.code));
        }
        if (const auto* status = sim_As<StatusMessage>(body)) {
            note(std::to_string(status->status) + " from " + status->sender.text + " to " +
                 status->addressee.text);
        }
        if (const auto* text = sim_As<TextReceived>(body)) {
            note(std::string(text->text.text, text->text.length) + " from " +
                 text->sender.shortName.text);
        }
        const auto* log = sim_As<CallLogSnapshot>(body);
        if (log && log->count != 0 && log->label.length != 0) note(log->label.text);
        const auto* call = sim_As<CallNotice>(body);
        if (call && call->call.incoming)
            note(std::string("call of ") + call->call.calling.name.text);
    });
}
auto wasTold(const char* expected) {
    return [expected] { EXPECT_EQ(std::exchange(told, ""), expected); };
}

auto userAsks(RequestedCallType type, uint32_t phase = 0, uint32_t unit = 0) {
    return [=] {
        pers_PostFor(
            REQUESTER_UI,
            CallTypeEvent{
                .phase = phase, .callType = type, .value = unit, .channel = SIM_DMR_DIRECT});
    };
}
void choosesBusy() {
    pers_PostFor(REQUESTER_UI, StatusChoice{.entry = 1, .channel = SIM_DMR_DIRECT});
}

auto onDmrWith(std::vector<uint32_t> options) {
    return [options](Personality& pages) {
        pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
        for (const uint32_t option : options) pages.set(option, SIM_DMR_PROFILE, 0, 1);
    };
}
void onDmrWithAlarms(Personality& pages) {
    onDmrWith({})(pages);
    simDmr_OnlyAlarms(pages);
}

const std::string ANSWERED = "p1C1", UNANSWERED = "p1C0 p3A", REFUSED = "p3A";

}  // namespace

TEST(DmrServices, AStatusIsDeliveredOrKeptForAnotherTry) {
    const char* toGroup = "2 from 2001 to 101, Busy";
    sim_PlayScript(
        {
            {{{watch, "d98200201"}, {watch}, {watch}}, 3000, {ANSWERED}},
            {{{wasTold("delivered")}, {wasTold("1 from 2001 to 2002, On site")}}, 0, {}},
            {{{"d98200277"}}, 3000, {ANSWERED}},  // one that the list doesn't have
            {{{wasTold("delivered")}, {wasTold("77 from 2001 to 2002")}, {wasTold("")}}, 0, {}},
            {{{userAsks(REQUESTED_STATUS, 1), choosesBusy}}, 3000, {"p26032"}},
            {{{wasTold("sent")}, {wasTold(toGroup), "g010001"}, {wasTold(toGroup)}}, 500, {}},
            {{{"d98200203"}}, 6000, {UNANSWERED}},
            {{{wasTold("no answer")}, {"g020001"}}, 500, {}},
            {{{userAsks(REQUESTED_AGAIN)}}, 3000, {ANSWERED}},
            {{{wasTold("delivered")}, {wasTold("3 from 2001 to 2002, Finished")}}, 0, {}},
            {{{userAsks(REQUESTED_AGAIN)}}, 500, {REFUSED}},
            {{{wasTold("nothing to do")}}, 0, {}},
        },
        onDmrWith({profile_statusAnswer}));
}

TEST(DmrServices, AStatusThatNobodyGetsSaysWhy) {
    constexpr uint32_t MOST_IN_LOG = 28;
    const auto sendsUntil = [](const std::string& reason) {
        return [reason] {
            SimController port;
            for (uint32_t i = 10; i <= 10 + MOST_IN_LOG && simPanel_Text() != reason; i++) {
                port.send("d982002" + std::to_string(i));
                sim_RunFor(2000);
            }
            EXPECT_EQ(simPanel_Text(), reason);
        };
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, sendsUntil("No repeater found / Clear"),
                            simDmr_WantsAnswers)});
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, sendsUntil("Not delivered: / its memory is / full / Clear"),
                      simDmr_WantsAnswers),
         simDmr_Radio(
             SIM_DMR_DIRECT, [] { sim_RunUntil(MOST_IN_LOG * 2000); }, simDmr_WantsAnswers)});
}

TEST(DmrServices, ALogOfTheNewestItemAloneAlsoTakesWhatComesBehindAnUnseenCallForHelp) {
    const auto keepsOne = [](Personality& pages) {
        onDmrWithAlarms(pages);
        simDmr_WantsAnswers(pages);
        pages.set(callPort_mode, 0, 0, 0);
    };
    const auto calls = [] {
        SimController port;
        port.ask("f20", 3000);
        port.ask("f22", 65'000);
        port.ask("d98200201", 1500);
        EXPECT_EQ(simPanel_Text().find("Not delivered"), std::string::npos) << simPanel_Text();
        user_Waits(5000);
        SimApplication application;
        const std::string text = application.sendText("dmr-unit:2002", "Hello");
        sim_RunFor(3000);
        EXPECT_TRUE(application.text(text).starts_with("delivered")) << application.text(text);
    };
    const auto isCalled = [] {
        sim_RunUntil(90'000);
        EXPECT_NE(SimApplication().latestText().find("Hello"), std::string::npos);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, keepsOne),
               simDmr_Radio(SIM_DMR_DIRECT, isCalled, keepsOne)});
}

TEST(DmrServices, AStatusForTheGroupOfAChannelWithoutOneFails) {
    const auto sends = [] {
        userAsks(REQUESTED_STATUS, 1)();
        choosesBusy();
        sim_RunFor(500);
        EXPECT_EQ(simPanel_Text(), "This has not / worked / Clear");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sends, [](Personality& pages) {
        pages.set(channel_defaultGroup, SIM_DMR_DIRECT, 0, 0);
    })});
}

// Other tools than ours may number the radio channel otherwise than its entry, and let a second
// entry lead to it.
TEST(DmrServices, WorkWhateverTheNumberOfTheRadioChannel) {
    constexpr uint16_t SIMPLEX = 1;
    const auto leadSimplexThere = [](Personality& pages) {
        pages.set(channelEntry_channel, SIMPLEX, 0, SIM_DMR_DIRECT);
        pages.set(powerUp_channel, 0, 0, SIMPLEX);
    };
    const std::string speech = "r50010FF101-2003 p00 r2E52003";
    const auto writes = [] { simDmr_SendText(radioSvc_QueryProviderValue16(), 2002, "Come"); };
    for (const std::function<void(Personality&)>& number :
         {std::function<void(Personality&)>(sim_RenumberRadioChannels), {leadSimplexThere}}) {
        sim_PlayScript(
            {
                {{{watch, "d98200201"}, {watch}, {watch}}, 3000, {ANSWERED}},
                {{{wasTold("delivered")}, {wasTold("1 from 2001 to 2002, On site")}}, 0, {}},
                {{{"d922002"}}, 3000, {ANSWERED}},
                {{{wasTold("acknowledged"), writes}}, 5000, {"", "r55000FF2001"}},
                {{{}, {wasTold("Come from 2001")}, {"panel talk on"}},
                 1000,
                 {speech, speech, "p07"}},
                {{{}, {}, {"panel talk off"}}, 1000, {"", "", "p08"}},
            },
            [&](Personality& pages) {
                onDmrWith({profile_statusAnswer})(pages);
                number(pages);
            });
    }
}

TEST(DmrServices, AControllerIsToldWhoHasSentAStatusThatTheRadioObeys) {
    const auto isTold = [] {
        SimController port;
        sim_RunUntil(9000);
        EXPECT_NE(port.heard().find("r57008022002"), std::string::npos);
    };
    const auto sends = [] {
        SimController port;
        sim_RunUntil(5000);
        port.send("d98200102");
        sim_RunUntil(9000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, isTold,
                            [](Personality& pages) {
                                constexpr uint16_t BUSY = 1;
                                pages.set(status_received, BUSY, 0, STATUS_RECEIVED_BOTH);
                            }),
               simDmr_Radio(SIM_DMR_DIRECT, sends)});
}

TEST(DmrServices, StatusesSwitchAnOutputAndManDownOfTheRadioThatObeysThem) {
    enum : uint16_t { OUTPUT_ON = 1, OUTPUT_OFF = 4, ALARM_ON = 23, ALARM_OFF, IS_ALARM_ON };
    const auto obeys = [](Personality& pages) {
        constexpr uint16_t HORN_LINE = 5, REMOTE_OUTPUT = 26;
        onDmrWith({profile_statusAnswer})(pages);
        for (uint16_t status = 0;
             const uint16_t action : {OUTPUT_ON, OUTPUT_OFF, ALARM_ON, ALARM_OFF, IS_ALARM_ON}) {
            pages.set(status_action, status, 0, action);
            pages.set(status_received, status, 0, STATUS_RECEIVED_OBEYED);
            pages.set(status_list, status, 0, 1);
            pages.set(status_value, status, 0, status + 1);
            status++;
        }
        pages.set(statusRoot_specialStatusB, 0, 0, 11);
        pages.set(statusRoot_specialStatusA, 0, 0, 12);
        pages.set(ioLine_function, HORN_LINE, 0, REMOTE_OUTPUT);
        pages.set(manDown_feature, 0, 0, MAN_DOWN_FEATURE_SWITCHABLE);
    };
    const auto isOn = [](bool output, bool alarm) {
        return [=] {
            constexpr uint32_t HORN_PIN = 37;
            EXPECT_EQ(pins_Shown(HORN_PIN), output);
            EXPECT_EQ(alarmMon_IsOn(), alarm);
        };
    };
    const auto order = [](char status) { return std::string("d9820020") + status; };
    const auto obeyed = [](char status) { return std::string("r570080") + status + "2001"; };
    sim_PlayScript(
        {
            {{{order('1')}, {isOn(false, false)}}, 3000, {ANSWERED, obeyed('1')}},
            {{{order('3')}, {isOn(true, false)}}, 3000, {ANSWERED, obeyed('3')}},
            {{{watch, order('5')}, {isOn(true, true)}}, 5000, {ANSWERED, obeyed('5')}},
            {{{wasTold("delivered, 11 from 2002 to 2001"), order('2')}},
             3000,
             {ANSWERED, obeyed('2')}},
            {{{order('4')}, {isOn(false, true)}}, 3000, {ANSWERED, obeyed('4')}},
            {{{order('5')}, {isOn(false, false)}}, 5000, {ANSWERED, obeyed('5')}},
            {{{wasTold("delivered, delivered, delivered, 12 from 2002 to 2001")}}, 0, {}},
        },
        obeys);
}

// It would spoil a call that the radio itself doesn't hear.
TEST(DmrServices, AStatusIsNotSentIntoTheSpeechOfOthers) {
    sim_PlayScript(
        {
            {{{watch}, {}, {"d72009"}}, 500, {}},
            {{{}, {}, {"panel talk on"}}, 1000, {"", "", "p07"}},
            {{{"d98200201"}}, 2000, {}},
            {{{wasTold("")}, {}, {"panel talk off"}}, 9000, {ANSWERED, "", "p08 p3A"}},
        },
        onDmrWith({profile_statusAnswer}));
}

TEST(DmrServices, ChecksAndAlertsAreAnsweredAndNobodyIsInhibited) {
    sim_PlayScript(
        {
            {{{watch, "d922002"}, {watch}}, 3000, {ANSWERED}},
            {{{wasTold("acknowledged"), "d922009"}}, 16'000, {UNANSWERED + " p3A"}},
            // The screen has offered another try, and given it up.
            {{{wasTold("no answer, cancelled"), "d932002"}},
             500,
             {REFUSED}},  // by its own settings
            {{{wasTold("not allowed"), userAsks(REQUESTED_INHIBIT, 3, 2002)}}, 3000, {}},
            {{{wasTold("not allowed")}, {wasTold("")}, {"d912002"}}, 3000, {"", "", ANSWERED}},
            {{{}, {wasTold("call of Unit 2003")}}, 0, {}},
        },
        onDmrWith({}));
}

TEST(DmrServices, AskingAUnitOrGroupWithoutANameShowsItsNumber) {
    const auto tellsAGroup = [] {
        pers_PostFor(REQUESTER_UI, CallTypeRequest{.callType = REQUESTED_STATUS,
                                                   .channel = SIM_DMR_DIRECT,
                                                   .number = 777,
                                                   .group = true,
                                                   .status = 1});
    };
    const auto shows = [](const char* text) {
        return [text] { EXPECT_EQ(simPanel_Text(), text); };
    };
    sim_PlayScript(
        {
            {{{"d922009"}}, 1000, {}},
            {{{shows("Checking / 2009 / Cancel"), userAsks(REQUESTED_CANCEL)}}, 8000, {"p3A"}},
            {{{"d912009"}}, 1000, {}},
            {{{shows("Alerting / 2009 / Cancel"), userAsks(REQUESTED_CANCEL)}}, 8000, {"p3A"}},
            {{{"d98200901"}}, 1000, {}},
            {{{shows("Sending a status to / 2009 / Cancel"), userAsks(REQUESTED_CANCEL)}},
             8000,
             {"p3A"}},
            {{{tellsAGroup}}, 200, {}},
            {{{shows("Sending a status to / 777 / Cancel")}}, 0, {}},
        },
        onDmrWith({profile_statusAnswer}));
}

// The question whether to try again is answered late, or its time runs out.
TEST(DmrServices, TheEndOfAQuestionEndsNobodysCallForHelp) {
    const auto isHelpShown = [] {
        EXPECT_TRUE(simPanel_Text().starts_with("Emergency call")) << simPanel_Text();
        EXPECT_NE(panel_Do("audio").text.find("alert"), std::string::npos);
    };
    sim_PlayScript(
        {
            {{{"f20"}}, 2000, {"p03"}},
            {{{}, {isHelpShown, userAsks(REQUESTED_CANCEL)}}, 1000, {}},
            {{{}, {isHelpShown}}, 0, {}},
        },
        onDmrWithAlarms);
}

TEST(DmrServices, WhoCallsWhileAnAlarmRingsIsHeardAndMissedUnlessAnswered) {
    const auto calls = [] {
        sim_RunUntil(5000);
        SimController().ask("d72002");
        simDmr_Talk(5500, 7000);
    };
    const auto hears = [] {
        EXPECT_TRUE(simDmr_HearsAt(6500));
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / End  Answer");
        sim_RunUntil(12'000);
        simPanel_Press("left");
        EXPECT_TRUE(simPanel_WaitFor("Missed call / Unit 2003")) << simPanel_Text();
    };
    const auto answers = [] {
        simDmr_Talk(8000, 9000);
        EXPECT_FALSE(simPanel_WaitFor("Missed call", 10'000)) << simPanel_Text();
    };
    const auto needsHelp = [] {
        SimController port;
        port.ask("f20", 1000);
        port.ask("f22");
    };
    for (const std::function<void()>& user : {std::function<void()>(hears), {answers}}) {
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, needsHelp), simDmr_Radio(SIM_DMR_DIRECT, user),
                   simDmr_Radio(SIM_DMR_DIRECT, calls)});
    }
}

// Together they would cover each other's answers. The rest still ring.
TEST(DmrServices, OneOfAGroupAcknowledgesAnAlarm) {
    const SimSite repeater("repeater");
    const auto calls = [] {
        SimController().ask("f20", 3000);
        EXPECT_EQ(simPanel_Text(), "Emergency / Hold key to end");
    };
    const auto listens = [] {
        sim_RunUntil(5000);
        EXPECT_NE(audioPage_Text().find("alert"), std::string::npos);
    };
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        const FleetRadio colleague = simDmr_Radio(channel, listens);
        const std::string air = sim_Fleet(
            {simDmr_Radio(channel, calls, simDmr_OnlyAlarms), colleague, colleague, colleague});
        EXPECT_EQ(simDmr_Count(air, "burst 3 in slot 1 A010A7"), 1u) << air;
    }
}

TEST(DmrServices, AStatusRightBehindACallThatNobodyTakesLeavesItInTheCallLog) {
    const auto calls = [] {
        SimController().ask("d72002");
        simDmr_Talk(3500, 5000);
    };
    const auto isAway = [] {
        sim_RunUntil(12'000);
        EXPECT_EQ(user_Presses("f4"), "Unit 2001  2/2 / Missed call / 12:00 / Back  Options");
    };
    const auto reports = [] {
        sim_RunUntil(6000);
        SimController().ask("d98200201", 4000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, isAway),
               simDmr_Radio(SIM_DMR_DIRECT, reports)});
}

TEST(DmrServices, TheAcknowledgementOfAnAlarmIsNoMissedCallThoughItsUserHasJustEndedIt) {
    const auto calls = [] {
        SimController port;
        port.ask("f20", 100);
        EXPECT_TRUE(simPanel_WaitFor("Emergency / Sending alarm", 1000));
        EXPECT_TRUE(simPanel_WaitFor("Emergency / Hold key to end", 3000));
        port.ask("f22", 2000);
        EXPECT_EQ(simPanel_Text(), "DMR direct / Digital / Zones  Menu");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls),
               simDmr_Radio(SIM_DMR_DIRECT, [] { sim_RunUntil(6000); })});
}

TEST(DmrServices, ACallForHelpThatNobodySawIsInTheCallLog) {
    const auto isShown = [](const char* text) {
        return [text] { EXPECT_EQ(simPanel_Text(), text); };
    };
    sim_PlayScript(
        {
            {{{"f20"}}, 3000, {"p03"}},
            {{{"f22"}}, 60'000, {"p04 p3A", "p3A", "p3A"}},
            {{{}, {isShown("Emergency call / Unit 2001 / Clear  Call")}}, 200'000, {}},
            {{{}, {isShown("Emergency call / Unit 2001 / Clear  Call log")}}, 0, {}},
        },
        onDmrWithAlarms);
}

// It stands until somebody has seen it, but neither hides nor takes the place of what comes later.
TEST(DmrServices, AStatusBehindAnAlarmIsShownWhenThatIsPutAside) {
    const auto calls = [] {
        SimController port;
        port.ask("f20", 1000);
        port.ask("f22");
        sim_RunUntil(66'000);
        port.ask("d98200205");
        sim_RunUntil(75'000);
        port.ask("d98200206", 3000);
    };
    const auto returns = [] {
        sim_RunUntil(70'000);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / Clear  Call");
        simPanel_Press("left");
        EXPECT_TRUE(simPanel_WaitFor("Unit 2001 / Status 5")) << simPanel_Text();
        simPanel_Press("left");
        EXPECT_TRUE(simPanel_WaitFor("DMR direct")) << simPanel_Text();
        sim_RunUntil(78'000);
        EXPECT_EQ(simPanel_Text(), "Unit 2001 / Status 6 / Clear  Call log");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, returns)});
}

TEST(DmrServices, WhoTalksAfterAnAlarmIsNotTakenForItsCaller) {
    const auto needsHelp = [] {
        SimController port;
        port.ask("f20", 1000);
        port.ask("f22");
    };
    const auto talks = [] {
        simDmr_Talk(8000, 10'000);
        simDmr_Talk(15'000, 17'000);
    };
    const auto answers = [] {
        simDmr_Talk(12'000, 14'000);
        sim_RunUntil(16'000);
        EXPECT_EQ(simPanel_Text(), "Emergency call / Unit 2001 / Clear");
        sim_RunUntil(25'000);
        EXPECT_EQ(simPanel_Text(), "DMR direct / Digital / Zones  Menu");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, needsHelp), simDmr_Radio(SIM_DMR_DIRECT, answers),
               simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

// Whoever dials a number while it stands there talks to that unit, and not to his whole group.
TEST(DmrServices, TheQuestionWhetherToTryAgainGivesWayToCallsAndChannels) {
    const auto asker = [] {
        SimController port;
        port.send("d912009");
        sim_RunUntil(16'000);
        EXPECT_EQ(simPanel_Text(), "Not delivered / Cancel  Retry");
        port.send("d72002");
        simDmr_Talk(18'000, 19'000);
        EXPECT_EQ(simPanel_Text(), "In call / Base / End");

        sim_RunUntil(30'000);
        port.send("d912009");
        for (const uint32_t ms : {37'000, 39'500}) {  // he talks twice
            sim_RunUntil(ms);
            EXPECT_EQ(simPanel_Text(), "Call from / Base / End");
        }

        sim_RunUntil(50'000);
        port.send("d912009");
        sim_RunUntil(57'000);
        EXPECT_EQ(simPanel_Text(), "Not delivered / Cancel  Retry");
        port.send("g010001");
        sim_RunUntil(58'000);
        EXPECT_EQ(simPanel_Text(), "Simplex / Local / Zones  Menu");
    };
    const auto colleague = [] {
        SimController port;
        sim_RunUntil(35'000);
        port.send("d72001");
        simDmr_Talk(36'000, 38'000);
        simDmr_Talk(39'000, 40'000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, asker), simDmr_Radio(SIM_DMR_DIRECT, colleague)});
}

TEST(DmrServices, AMissedCallThatIsMadeUpForGivesWayOnlyToWhatNobodyHasRead) {
    const auto calls = [] {
        SimController port;
        const auto callsAt = [&](uint32_t ms) {
            sim_RunUntil(ms);
            port.send("d72001");
            simDmr_Talk(ms + 1500, ms + 2500);
        };
        simDmr_SendText(ChannelEntry{SIM_DMR_DIRECT}, 2001, "Old");
        callsAt(10'000);
        callsAt(20'000);
        sim_RunUntil(35'000);
        simDmr_SendText(ChannelEntry{SIM_DMR_DIRECT}, 2001, "New");
        callsAt(40'000);
        callsAt(50'000);
    };
    const auto answers = [](const char* keys) {
        sim_RunUntil(4000);
        user_Presses(keys);
        const auto answersAt = [](uint32_t ms) {
            sim_RunUntil(ms);
            EXPECT_EQ(simPanel_Text(), "Missed call / Base / Clear  Call log");
            simDmr_Talk(ms + 3500, ms + 4500);
            return user_Waits(5000);
        };
        EXPECT_EQ(answersAt(20'000), "DMR direct / Digital / Zones  Menu");
        EXPECT_EQ(answersAt(50'000), "Base / New / Clear  Call log");
    };
    for (const char* keys : {"left", "f4 talk"}) {  // he leaves the call log to talk
        SCOPED_TRACE(keys);
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, [=] { answers(keys); }),
                   simDmr_Radio(SIM_DMR_DIRECT, calls)});
    }
}

TEST(DmrServices, WhoeverCallsWhileAnAnswerIsAwaitedIsShownAndThenTheOutcome) {
    struct Case {
        const char* request;
        const char* outcome;
        uint32_t againMs;  // what speech has covered is sent again behind it
    };
    constexpr Case cases[] = {{"d922009", "No answer / Cancel  Retry", 0},
                              {"d912009", "Not delivered / Cancel  Retry", 0},
                              {"d98200909", "Not delivered / Cancel  Retry", 7000}};
    for (const auto& [request, outcome, againMs] : cases) {
        for (const bool isAlarm : {false, true}) {
            SCOPED_TRACE(testing::Message() << request << " " << isAlarm);
            const std::string call =
                isAlarm ? "Emergency call / Base / End  Answer" : "Base / Group 101 / End";
            const auto asks = [&] {
                SimController port;
                sim_RunUntil(2500);
                port.send(request);
                for (const uint32_t ms : {4000, 9500}) {  // the outcome comes between them
                    sim_RunUntil(ms);
                    EXPECT_EQ(simPanel_Text(), call);
                }
                sim_RunUntil(14'000);
                if (isAlarm) simPanel_Press("left");
                sim_RunUntil(15'000 + (isAlarm ? 0 : againMs));
                EXPECT_EQ(simPanel_Text(), outcome);
            };
            const auto calls = [&] {
                sim_RunUntil(3000);
                if (isAlarm) SimController().ask("f20", 50);
                if (!isAlarm) simDmr_Talk(3000, 10'000);
                sim_RunUntil(22'000);
            };
            sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, asks, simDmr_WantsAnswers),
                       simDmr_Radio(SIM_DMR_DIRECT, calls, simDmr_OnlyAlarms)});
        }
    }
}

TEST(DmrServices, WhoeverAnswersAnAlertTalksToItsSender) {
    const auto alerts = [] {
        SimController port;
        port.send("d912002");
        EXPECT_TRUE(simDmr_HearsAt(6500));
    };
    const auto answers = [] {
        sim_RunUntil(4000);
        simPanel_Press("right");
        simDmr_Talk(5000, 7000);
        EXPECT_EQ(simPanel_Text(), "In call / Unit 2001 / End");
    };
    const auto other = [] { EXPECT_FALSE(simDmr_HearsAt(6500)); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, alerts), simDmr_Radio(SIM_DMR_DIRECT, answers),
               simDmr_Radio(SIM_DMR_DIRECT, other)});
}

// Where nothing is kept, one that nobody has seen doesn't give way to the next.
TEST(DmrServices, AnAlertIsShownThoughTheOneBeforeHasRungInVain) {
    const auto alerts = [] {
        SimController port;
        for (const uint32_t ms : {2500, 20'000}) {
            sim_RunUntil(ms);
            port.send("d912002");
        }
        sim_RunUntil(26'000);
    };
    const auto sees = [] {
        const auto isShown = [] { return simPanel_Text().find("Unit 2001") != std::string::npos; };
        sim_RunUntil(5000);
        EXPECT_TRUE(isShown()) << simPanel_Text();
        sim_RunUntil(18'000);
        EXPECT_FALSE(isShown()) << simPanel_Text();
        sim_RunUntil(24'000);
        EXPECT_TRUE(isShown()) << simPanel_Text();
    };
    const auto keepsNone = [](Personality& pages) {
        pages.set(callPort_mode, 0, 0, 4);
        for (uint16_t record = 0; record < 9; record++)
            pages.set(callSettings_shownFor, record, 0, 5);
    };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, alerts), simDmr_Radio(SIM_DMR_DIRECT, sees, keepsNone)});
}

TEST(DmrServices, AnAlertWaitsForTheUsersCallsAndHoldsUpNobodyInNeed) {
    const auto calls = [] {
        SimController port;
        sim_RunUntil(3000);
        port.ask("d72004");
        sim_RunUntil(4300);
        port.ask("d72002");
        simDmr_Talk(5500, 7000);
        EXPECT_TRUE(simPanel_WaitFor("Emergency call / 2004", 2500)) << simPanel_Text();
        EXPECT_TRUE(simDmr_HearsAt(12'000)) << "a colleague, though the alarm rings";
        sim_RunUntil(13'500);
        simPanel_Press("left");
        EXPECT_EQ(simPanel_Text(), "Call alert / Unit 2003 / End  Answer");
    };
    const auto isCalled = [] {
        EXPECT_TRUE(simDmr_HearsAt(6700));
        simDmr_Talk(11'000, 13'000);
    };
    const auto alerts = [] {
        sim_RunUntil(3300);
        SimController().ask("d912001");
        EXPECT_FALSE(simDmr_HearsAt(6700));
    };
    const auto inNeed = [] {
        EXPECT_FALSE(simDmr_HearsAt(6700));
        sim_RunUntil(7200);
        simPanel_Hold("emergency", 1200);
        sim_RunFor(5000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, isCalled),
               simDmr_Radio(SIM_DMR_DIRECT, alerts),
               simDmr_Radio(SIM_DMR_DIRECT, inNeed, simDmr_OnlyAlarms)});
}

TEST(DmrServices, AnAlertWaitsUntilWhoeverHasCalledHasHisAnswer) {
    for (const uint32_t alertsMs : {3400, 7600}) {
        SCOPED_TRACE(alertsMs);
        const auto isCalled = [] {
            sim_RunUntil(3000);
            SimController().ask("d72002");
            sim_RunUntil(5600);
            EXPECT_EQ(simPanel_Text(), "Call from / 2004 / End");
            simDmr_Talk(8800, 10'500);
            EXPECT_TRUE(simPanel_WaitFor("Call alert / Unit 2003 / End  Answer", 5000))
                << simPanel_Text();
        };
        const auto hearsNobody = [] { EXPECT_FALSE(simDmr_HearsAt(10'000)); };
        const auto alerts = [=] {
            sim_RunUntil(alertsMs);
            SimController().ask("d912001");
            hearsNobody();
        };
        const auto calls = [] {
            sim_RunUntil(4500);
            SimController().ask("d72001");
            simDmr_Talk(5000, 7000);
            EXPECT_TRUE(simDmr_HearsAt(10'000));
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, isCalled),
                   simDmr_Radio(SIM_DMR_DIRECT, hearsNobody), simDmr_Radio(SIM_DMR_DIRECT, alerts),
                   simDmr_Radio(SIM_DMR_DIRECT, calls)});
    }
}

TEST(DmrServices, AnAlertThatHasWaitedForACallRingsUnlessItIsLoggedAndItsUserHearsSomebody) {
    const SimSite repeater("repeater");
    const auto alerts = [] {
        simDmr_Talk(3000, 5000);
        sim_RunUntil(6500);
        SimController().ask("d912002");
        sim_RunUntil(12'000);
    };
    const struct {
        bool isOfOtherGroup;
        bool keepsNoLog;  // where he finds it later
    } cases[] = {{}, {.isOfOtherGroup = true}, {.keepsNoLog = true}};
    for (const auto& [isOfOtherGroup, keepsNoLog] : cases) {
        SCOPED_TRACE(isOfOtherGroup + 2 * keepsNoLog);
        const bool rings = isOfOtherGroup || keepsNoLog;
        const auto isAlerted = [=] {
            sim_RunUntil(9000);
            if (!isOfOtherGroup) simPanel_Press("left");
            const char* choices = rings ? "End  Answer" : "Clear  Call";
            EXPECT_EQ(simPanel_Text(), std::string("Call alert / Unit 2001 / ") + choices);
            EXPECT_EQ(simDmr_HearsAt(11'000), !rings);
        };
        const auto talks = [=] {
            sim_RunUntil(5500);
            if (isOfOtherGroup) simPanel_Press("left");
            simDmr_Talk(7500, 12'000);
        };
        const auto change = [=](Personality& pages) {
            if (isOfOtherGroup) pages.set(channel_defaultGroup, SIM_DMR_REPEATER, 0, 3);
        };
        const auto log = [=](Personality& pages) {
            if (keepsNoLog) pages.set(callPort_mode, 0, 0, 4);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, alerts),
                   simDmr_Radio(SIM_DMR_REPEATER, isAlerted, log),
                   simDmr_Radio(SIM_DMR_REPEATER, talks, change)});
    }
}

TEST(DmrServices, AnAlertThatHasWaitedForACallRingsOnNoOtherChannel) {
    const SimSite repeater("repeater");
    const auto talks = [] {
        simDmr_Talk(3000, 5000);
        sim_RunUntil(9000);
    };
    const auto alerts = [] {
        sim_RunUntil(5500);
        simPanel_Press("left");
        sim_RunUntil(6200);
        SimController().ask("d912002", 2000);
    };
    for (const char* choice : {"g010001", "g040011"}) {  // a channel, and a scan
        const auto leaves = [choice] {
            sim_RunUntil(7000);
            SimController().ask(choice, 2000);
            EXPECT_EQ(simPanel_Text(), "Call alert / Unit 2003 / Clear") << choice;
            EXPECT_EQ(audioPage_Text(), "speaker closed\n");
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, talks), simDmr_Radio(SIM_DMR_REPEATER, leaves),
                   simDmr_Radio(SIM_DMR_REPEATER, alerts)});
    }
}

// The end of the alert isn't the end of a transmission.
TEST(DmrServices, WhoeverTalksAsAnAlertFailsIsHeardToTheEndAlsoByWhoHasComeFromAnAnalogChannel) {
    const auto alerts = [] {
        SimController port;
        port.ask("g010001", 1000);
        port.ask("g020001", 1000);
        simDmr_Talk(5000, 7000);
        sim_RunUntil(12'000);
        port.ask("d912009");
        EXPECT_TRUE(simDmr_HearsAt(20'000)) << audioPage_Text();
    };
    const auto talks = [] { simDmr_Talk(16'200, 21'000); };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, alerts), simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

TEST(DmrServices, WhoeverAsksHisGroupHearsTheAnswerThoughAnAlertRings) {
    const SimSite repeater("repeater");
    const auto asks = [] {
        simDmr_Talk(3000, 4700);
        EXPECT_TRUE(simPanel_WaitFor("Call alert / Base / End  Answer", 2500)) << simPanel_Text();
        EXPECT_TRUE(simDmr_HearsAt(9000));
        EXPECT_EQ(simPanel_Text(), "Call alert / Base / End  Answer");
    };
    const auto alerts = [] {
        sim_RunUntil(3050);
        SimController().ask("d912001");
        sim_RunUntil(10'000);
    };
    const auto answers = [] { simDmr_Talk(7100, 10'000); };
    sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, asks), simDmr_Radio(SIM_DMR_REPEATER, alerts),
               simDmr_Radio(SIM_DMR_REPEATER, answers)});
}

TEST(DmrServices, ATextThatSpeechCoversGivesWayToAnswersAndToAnotherChannel) {
    for (const bool goesAway : {false, true}) {
        SCOPED_TRACE(goesAway);
        const auto writes = [&] {
            sim_RunUntil(3000);
            simDmr_SendText(ChannelEntry{SIM_DMR_DIRECT}, 2002, "Hello");
            sim_RunUntil(5000);
            if (goesAway) panel_Do("selector 2");
            sim_RunUntil(7000);
            EXPECT_EQ(simPanel_Text(),
                      goesAway ? "DMR repeater / Digital / Zones  Menu" : "Base / Group 101 / End");
            sim_RunUntil(25'000);
        };
        const auto isWrittenTo = [&] {
            watch();
            simDmr_Talk(6500, 9000);
            sim_RunUntil(25'000);
            EXPECT_EQ(told, goesAway ? "call of Unit 2003" : "call of Unit 2003, Hello from 2001");
        };
        const auto covers = [] {
            simDmr_Talk(3200, 6000);
            EXPECT_TRUE(simDmr_HearsAt(6900));
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, writes), simDmr_Radio(SIM_DMR_DIRECT, isWrittenTo),
                   simDmr_Radio(SIM_DMR_DIRECT, covers)});
    }
}

TEST(DmrServices, AStatusThatSpeechCoversIsSentAgainBehindIt) {
    const auto sends = [] {
        sim_RunUntil(3000);
        SimController().ask("d98200201");
        EXPECT_TRUE(simPanel_WaitFor("Delivered", 12'000)) << simPanel_Text();
    };
    const auto receives = [] {
        EXPECT_TRUE(simPanel_WaitFor("On site", 14'000)) << simPanel_Text();
        sim_RunUntil(16'000);
    };
    const auto covers = [] { simDmr_Talk(3200, 6000); };
    for (const SimDmrChannel channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER}) {
        SCOPED_TRACE(channel);
        const SimSite repeater("repeater");
        sim_Fleet({simDmr_Radio(channel, sends, simDmr_WantsAnswers),
                   simDmr_Radio(channel, receives, simDmr_WantsAnswers),
                   simDmr_Radio(channel, covers)});
    }
}

TEST(DmrServices, ACallWhileAnAnswerIsAwaitedGoesOnBehindItsSpeechButForAnAlarm) {
    for (const char* request : {"d912009", "d98200909"}) {
        for (const bool inNeed : {false, true}) {
            SCOPED_TRACE(testing::Message() << request << " " << inNeed);
            const auto calls = [&] {
                SimController port;
                sim_RunUntil(2500);
                port.ask(request, 500);
                port.send("d72002");
                simDmr_Talk(4000, 5500);
                sim_RunUntil(6300);
                if (inNeed) port.send("f20");
                if (!inNeed) simDmr_Talk(6300, 8000);
                sim_RunUntil(8000);
            };
            const auto isCalled = [&] {
                sim_RunUntil(7500);
                EXPECT_EQ(simPanel_Text(), inNeed ? "Emergency call / Unit 2001 / End  Answer"
                                                  : "Call from / Unit 2001 / End");
            };
            const auto other = [&] { EXPECT_FALSE(simDmr_HearsAt(7500)); };
            sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, simDmr_WantsAnswers),
                       simDmr_Radio(SIM_DMR_DIRECT, isCalled),
                       simDmr_Radio(SIM_DMR_DIRECT, other)});
        }
    }
}

TEST(DmrServices, WhoeverCallsForHelpSeesThatAndNotWhatHeHasAskedForBefore) {
    constexpr struct {
        const char* request;
        bool waits;  // for somebody else's speech; else it is being sent
    } cases[] = {{"d922009", true}, {"d98200909", true}, {"d98200909", false}};
    for (const auto& [request, waits] : cases) {
        SCOPED_TRACE(request);
        const auto asks = [request = request, waits = waits] {
            SimController port;
            sim_RunUntil(waits ? 2500 : 3700);
            port.send(request);
            sim_RunUntil(4000);
            port.ask("f20", 1000);
            EXPECT_EQ(simPanel_Text(), "Emergency / Sending alarm");
        };
        const auto talks = [waits = waits] {
            if (waits) simDmr_Talk(3000, 8000);
        };
        const auto answered = [waits = waits](Personality& pages) {
            pages.set(profile_statusAnswer, SIM_DMR_PROFILE, 0, waits);
        };
        sim_Fleet(
            {simDmr_Radio(SIM_DMR_DIRECT, asks, answered), simDmr_Radio(SIM_DMR_DIRECT, talks)});
    }
}

TEST(DmrServices, AChannelThatIsChosenDoesNotWaitForAnAnswer) {
    enum { TEXT, TEXT_THEN_SPEECH, CHECK, STATUS };
    const auto play = [](int request, bool bySelector) {
        SCOPED_TRACE(request);
        const auto leaves = [=] {
            SimController port;
            sim_RunUntil(3000);
            if (request <= TEXT_THEN_SPEECH) simDmr_SendText(SIM_DMR_DIRECT, 2009, "Anybody?");
            if (request == TEXT_THEN_SPEECH) simDmr_Talk(3700, 4700);
            if (request == CHECK) port.send("d922009");
            if (request == STATUS) port.send("d98200909");
            sim_RunUntil(5000);
            if (bySelector) {
                panel_Do("selector 2");
                EXPECT_TRUE(simPanel_WaitFor("DMR repeater", 700));
            } else {
                EXPECT_NE(port.ask("g010001", 200).find("p210010001"), std::string::npos);
            }
            sim_RunUntil(8000);
            EXPECT_EQ(simPanel_Text(), bySelector ? "DMR repeater / Digital / Zones  Menu"
                                                  : "Simplex / Local / Zones  Menu");
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, leaves, simDmr_WantsAnswers)});
    };
    for (const int request : {TEXT, TEXT_THEN_SPEECH, CHECK, STATUS}) {
        play(request, false);
        play(request, true);
    }
}

TEST(DmrServices, WhatIsSentArrivesAlthoughAnotherChannelIsChosenBehindIt) {
    for (const bool isText : {true, false}) {
        SCOPED_TRACE(isText);
        const auto leaves = [isText] {
            SimController port;
            sim_RunUntil(3000);
            if (isText) {
                simDmr_SendText(SIM_DMR_DIRECT, 2002, std::string(100, 'x').c_str());
            } else {
                port.send("d912002");
            }
            sim_RunFor(30);
            port.send("g010001");
            sim_RunUntil(7000);
            EXPECT_EQ(simPanel_Text(), "Simplex / Local / Zones  Menu");
        };
        const auto hears = [] {
            sim_RunUntil(7000);
            EXPECT_NE(simPanel_Text(), "DMR direct / Digital / Zones  Menu");
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, leaves), simDmr_Radio(SIM_DMR_DIRECT, hears)});
    }
}

TEST(DmrServices, WhoBeginsToTalkAsTheRadioLeavesHisChannelIsNotShownOnTheNext) {
    const auto leaves = [] {
        SimController port;
        sim_RunUntil(3000);
        simDmr_SendText(SIM_DMR_DIRECT, 2002, "Hello");
        sim_RunFor(50);
        port.send("g010001");  // has to wait for the text's answer
        sim_RunUntil(6000);
        EXPECT_EQ(simPanel_Text(), "Simplex / Local / Zones  Menu");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, leaves),
               simDmr_Radio(SIM_DMR_DIRECT, [] { sim_RunUntil(6000); }),
               simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(3450, 5000); })});
}

TEST(DmrServices, WhoeverChoosesAChannelWhileHisTextWaitsSpeaksThere) {
    constexpr struct {
        uint32_t laterMs;
        bool hasChosenAnother;  // just before
    } cases[] = {{0, false}, {100, false}, {800, false}, {100, true}};
    for (const auto& [laterMs, hasChosenAnother] : cases) {
        SCOPED_TRACE(laterMs);
        const auto talks = [&] {
            SimController port;
            sim_RunUntil(3000);
            simDmr_SendText(SIM_DMR_DIRECT, 2009, "Anybody?");
            sim_RunUntil(3500);
            if (hasChosenAnother) port.send("g010004");
            port.send("g010001");
            sim_RunFor(laterMs);
            panel_Do("talk on");
            sim_RunFor(1500);
            EXPECT_TRUE(rfBlock_OnAir().keyed);
            EXPECT_EQ(rfBlock_OnAir().transmitHz, 440'100'000u);
            panel_Do("talk off");
            sim_RunFor(3000);
            EXPECT_EQ(simPanel_Text(), "Simplex / Local / Zones  Menu");
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks)});
    }
}

TEST(DmrServices, ARequestThatIsCancelledLeavesTheScreen) {
    for (const bool inNeed : {false, true}) {
        SCOPED_TRACE(inNeed);
        const auto asks = [inNeed] {
            SimController port;
            port.send("d922009");
            sim_RunUntil(3000);
            if (inNeed) {
                pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START_SILENT});
            } else {
                simPanel_Press("left");
            }
            for (const uint32_t ms : {4000, 9000}) {
                sim_RunUntil(ms);
                EXPECT_EQ(simPanel_Text(), "DMR direct / Digital / Zones  Menu");
            }
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, asks)});
    }
}

TEST(DmrServices, WhoeverCancelsARequestMakesTheNextOneAtOnce) {
    for (const char* request : {"d922009", "d912009", "d98200909"}) {
        SCOPED_TRACE(request);
        const auto asks = [request] {
            SimController port;
            port.send(request);
            sim_RunUntil(3500);
            simPanel_Press("left");
            sim_RunFor(200);
            EXPECT_EQ(port.heard().find(ANSWERED), std::string::npos);
            EXPECT_NE(port.ask("d922002", 1500).find(ANSWERED), std::string::npos);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, asks, simDmr_WantsAnswers),
                   simDmr_Radio(SIM_DMR_DIRECT, [] { sim_RunUntil(6000); })});
    }
}

TEST(DmrServices, AnAlertForTheGatewayIsLeftToIt) {
    constexpr uint32_t GATEWAY = 2009;
    sim_PlayScript(
        {
            {{{"d912009"}, {watch}, {watch}}, 16'000, {UNANSWERED + " p3A"}},
            {{{}, {wasTold("")}, {wasTold("")}}, 0, {}},
        },
        [](Personality& pages) {
            pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
            pages.set(profile_gateway, SIM_DMR_PROFILE, 0, GATEWAY);
        });
}

// The first radio may send none of them, the third obeys none.
TEST(DmrServices, AreSentAndAnsweredOnlyWhereTheProfileAllowsIt) {
    const auto without = [](std::vector<ParamField> settings) {
        return [settings](Personality& pages) {
            pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
            pages.set(profile_statusAnswer, SIM_DMR_PROFILE, 0, 1);
            for (const ParamField setting : settings) pages.set(setting, SIM_DMR_PROFILE, 0, 0);
        };
    };
    const auto sends = [](const std::vector<const char*>& outcomes) {
        return [=] {
            ScriptedRadio port;
            watch();
            for (size_t i = 0; const char* service : {"d912002", "d922002", "d98200201"}) {
                port.send(service);
                sim_RunFor(20'000);
                SCOPED_TRACE(service);
                wasTold(outcomes[i++])();
            }
            port.heard();
        };
    };
    const auto listens = [] {
        ScriptedRadio port;
        watch();
        sim_RunUntil(65'000);
        wasTold("")();
    };
    sim_Fleet({{sends({"not allowed", "not allowed", "not allowed"}),
                without({profile_alertAllowed, profile_checkAllowed, profile_statusAllowed})},
               {listens, without({})}});
    for (const ParamField status : {profile_statusReceived, profile_statusList}) {
        sim_Fleet({{sends({"not allowed", "not allowed", "no answer, cancelled"}), without({})},
                   {listens, without({profile_alertReceived, profile_checkAnswered, status})}});
    }
}

// Its microphone opens without its user.
TEST(DmrServices, OnlyARadioWhoseProfileAllowsItIsMonitored) {
    const struct {
        bool isAllowed;
        const char* told;
        std::string asker, monitored;
    } rows[] = {{true, "acknowledged, call of Base", "p1C1 r50000FF2002 p00", "p07"},
                {false, "not allowed", "", ""}};
    for (const auto& row : rows) {
        sim_PlayScript(
            {
                {{{watch, userAsks(REQUESTED_MONITOR, 3, 2002)}}, 5000, {row.asker, row.monitored}},
                {{{wasTold(row.told)}}, 0, {}},
            },
            [&](Personality& pages) {
                onDmrWith({profile_monitorAllowed})(pages);
                pages.set(profile_monitorAnswered, SIM_DMR_PROFILE, 0, row.isAllowed);
            });
    }
}

TEST(DmrServices, ARadioThatObeysIsInhibitedUntilItIsLetGo) {
    const auto isKilled = [](bool killed) {
        return [killed] { EXPECT_EQ(radioSvc_IsKilled(), killed); };
    };
    sim_PlayScript(
        {
            {{{"d932002"}, {watch}}, 3000, {ANSWERED, "p17"}},
            {{{"d98200201"}, {isKilled(true)}}, 3000, {}},
            {{{"d942002"}, {wasTold("")}}, 3000, {ANSWERED, "p18"}},
            {{{"d98200201"}, {isKilled(false)}}, 3000, {}},
            {{{}, {wasTold("1 from 2001 to 2002, On site")}}, 0, {}},
        },
        onDmrWith({profile_inhibitAllowed, profile_inhibitObeyed, profile_uninhibitObeyed}));
}

TEST(DmrServices, AreLeftForSpeechAlsoRightBehindSpeechThroughARepeater) {
    const SimSite repeater("repeater");
    const auto asksAndTalks = [] {
        SimController port;
        buttons_Talk(true);
        sim_RunFor(1000);
        port.send("d98200909");
        sim_RunFor(1000);
        buttons_Talk(false);
        simDmr_Talk(6000, 8000);
        EXPECT_EQ(simPanel_Text(), "Group call / Group 101 / End");
        sim_RunUntil(14'000);
        EXPECT_EQ(simPanel_Text(), "Not delivered / Cancel  Retry");
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, asksAndTalks, simDmr_WantsAnswers)});
}

TEST(DmrServices, ShowTheirOutcomeAlsoWhenTheyFollowSpeechThroughARepeater) {
    const SimSite repeater("repeater");
    const auto talksAndAsks = [](const char* service, const char* shown) {
        return [=] {
            SimController port;
            buttons_Talk(true);
            sim_RunFor(2000);
            buttons_Talk(false);
            port.send(service);
            std::string seen;
            for (int i = 0; i < 100; i++) {
                sim_RunFor(100);
                seen += simPanel_Text();
            }
            EXPECT_NE(seen.find(shown), std::string::npos) << seen;
            EXPECT_EQ(simPanel_Text(), "DMR repeater / Digital / Zones  Menu");
        };
    };
    const auto listens = [] { sim_RunUntil(12'000); };
    const auto inhibits = [](Personality& pages) {
        pages.set(profile_inhibitAllowed, SIM_DMR_PROFILE, 0, 1);
    };
    for (const auto& [service, shown] :
         {std::pair{"d98200201", "Status sent"}, {"d932002", "This has not / worked"}}) {
        SCOPED_TRACE(service);
        sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, talksAndAsks(service, shown), inhibits),
                   simDmr_Radio(SIM_DMR_REPEATER, listens)});
    }
}

TEST(DmrServices, AStatusThatATooHotRadioCannotSendIsntCalledSent) {
    const auto sends = [] {
        SimController port;
        for (const auto& [temperature, shown] :
             {std::pair{"temp 90", "This has not / worked"}, {"temp 25", "Status sent"}}) {
            panel_Do(temperature);
            sim_RunFor(5000);
            port.send("d98200201");
            EXPECT_TRUE(simPanel_WaitFor(shown, 5000)) << temperature;
        }
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sends)});
}
