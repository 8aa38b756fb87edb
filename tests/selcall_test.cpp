// Calls by tones between whole radios: selective calls, dial tones, tone bursts and paging.
#include <gtest/gtest.h>

#include <random>

#include "cp/signalling/selcall.h"
#include "cp/task/cpMessages.h"
#include "cp/task/stunKill.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callRequests.h"
#include "pers/calls/callSessions.h"
#include "pers/calls/receivedCall.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelUsers.h"
#include "pers/interface/callLogMessages.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/publicAddress.h"
#include "platform/crashDump.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "settings/screens.h"
#include "settings/signalling.h"
#include "settings/zones.h"
#include "sim/air/audioPage.h"
#include "sim/board/buttons.h"
#include "sim/board/pins.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/portScript.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simController.h"
#include "sim/testing/simRings.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"

namespace {

constexpr uint16_t PLAIN_PROFILE = 1, CALLS_PROFILE = 2;

const ScriptStep ALL_TO_SELECTIVE = {{{"g010005"}, {"g010005"}, {"g010005"}}, 500, {}};
const std::string CALL_B = "d012346-12345", CALLED = "r00000FF12345";
const std::string OVERHEARD = "r00030FF12346-12345", IN_GROUP = "r00010FF12345 p00";
const std::string OVER = "p3A ";  // the call before

// The tones that leave the radio, each as its digit; a silence is a dot.
std::string tones;
void recordTones() {
    static const Mouth air = mouth_Connected();
    Mouth mouth = air;
    mouth.tone = [](ToneKind kind, uint16_t ms, uint32_t code) {
        if (code != TONE_SILENCE) tones += kind == TONE_BURST ? 'b' : "0123456789ABCDEF"[code];
        if (code == TONE_SILENCE && !tones.empty() && !tones.ends_with('.')) tones += '.';
        air.tone(kind, ms, code);
    };
    mouth_Connect(mouth);
}
auto hasSent(const char* expected) {
    return [expected] { EXPECT_EQ(std::exchange(tones, ""), expected); };
}
auto shows(const char* expected) {
    return [expected] { EXPECT_EQ(simPanel_Text(), expected); };
}
auto speakerIs(bool open) {
    return [open] { EXPECT_EQ(audioPage_Text() != "speaker closed\n", open); };
}

auto transmits(bool keyed) {
    return [keyed] { EXPECT_EQ(rfBlock_OnAir().keyed, keyed); };
}

constexpr uint16_t REPLY = 5;  // record of storedCall
void setReply(Personality& pages, std::vector<uint32_t> caller = {1, 2, 3, 4, 6}) {
    for (uint32_t place = 0; const uint32_t digit : {1, 2, 3, 4, 6}) {
        pages.set(storedCall_digitsB, REPLY, place++, digit);
    }
    for (uint32_t place = 0; const uint32_t digit : caller) {
        pages.set(storedCall_digitsC, REPLY, place++, digit);
    }
    pages.set(storedCall_gapB, REPLY, 0, 1);
    pages.set(channel_replyCall, SELECTIVE, 0, REPLY);
}

// Each call is answered by the radio that it reaches, and its sender waits for that.
void answerCalls(Personality& pages, std::vector<uint32_t> caller = {1, 2, 3, 4, 6}) {
    pages.set(profile_waitForAnswer, CALLS_PROFILE, 0, 1);
    pages.set(profile_repliesOn, CALLS_PROFILE, 0, PROFILE_REPLIES_ON_WITH_CALL);
    pages.set(profile_repliesToIndividual, CALLS_PROFILE, 0, 1);
    setReply(pages, std::move(caller));
}

void answerOrRepeatCalls(Personality& pages, uint32_t times) {
    answerCalls(pages);
    pages.set(profile_retries, CALLS_PROFILE, 0, times);
}

void isAtRest() {
    EXPECT_FALSE(rfBlock_OnAir().keyed);
    EXPECT_FALSE(pers_ChanUserAnyActive());
    EXPECT_EQ(callSess_Current(SESSION_LOCAL), nullptr);
}

}  // namespace

TEST(Selcall, ReachesAUnitOrAGroupAndTellsWhoCalls) {
    sim_PlayScript({
        ALL_TO_SELECTIVE,
        {{{recordTones, CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
        {{{hasSent("12346.12345."), "d01234A-12345"}}, 2000, {"", OVER + IN_GROUP, IN_GROUP}},
        {{{CALL_B + "1"}}, 2000, {"", "r020000112345", "r000300112346-12345"}},
        {{{}, {}, {"d012345-12347"}}, 2000, {"r00000FF12347", "r00030FF12345-12347", ""}},
        // A digit that is repeated goes out as the repeat tone.
        {{{[] { tones = ""; }, "d012346-11155"}},
         2000,
         {"p3A", OVER + "r00000FF11155", "r00030FF12346-11155"}},
        {{{hasSent("12346.1E15E."), "d01234-12345"}}, 2000, {}},
        {{{"d012346-1234x"}}, 500, {"e003"}},
        {{{"g010001"}}, 500, {"p3A"}},
        {{{CALL_B}}, 500, {}},  // the channel has no such signalling
        {{{isAtRest, "g010005"}}, 500, {}},
        {{{CALL_B}}, 2000, {"", OVER + CALLED, OVERHEARD}},
    });
}

TEST(Selcall, MayEndBehindTheCalledNumberWhereShorterCallsAreTaken) {
    for (const bool takesShorter : {false, true}) {
        const auto change = [takesShorter](Personality& pages) {
            pages.set(selectiveCall_shorterCalls, 1, 0, takesShorter);
            pages.set(selectiveCall_takesResets, 1, 0, 1);
        };
        const std::string called = takesShorter ? "r00000FF" : "";
        const std::string reset = takesShorter ? "r06000FF" : "";
        const std::string overheard = takesShorter ? "r00030FF12346" : "";
        sim_PlayScript({ALL_TO_SELECTIVE,
                        {{{"d012346"}}, 2000, {"", called, overheard}},
                        {{{"d012346C"}}, 2000, {"", reset, overheard}}},
                       change);
    }
}

TEST(Selcall, TheToneThatOpensARepeaterGoesBeforeEachOver) {
    const auto opens = [](Personality& pages) {
        constexpr uint16_t TONE = 1;
        pages.set(toneString_codes, TONE, 0, 7);
        pages.set(channel_singleTone, SELECTIVE, 0, TONE);
        pages.set(callTiming_singleToneMs, 1, 0, 300);
        pages.set(profile_singleToneAllowed, CALLS_PROFILE, 0, 1);
        pages.set(profile_identityOfAccessory, CALLS_PROFILE, 0, 1);
    };
    const ScriptStep talks = {{{"panel talk on"}}, 1500, {"p07"}};
    const ScriptStep ends = {{{hasSent("7."), transmits(true), "panel talk off"}}, 1000, {"p08"}};
    sim_PlayScript({ALL_TO_SELECTIVE,
                    {{{recordTones}}, 0, {}},
                    talks,
                    ends,
                    talks,
                    ends,
                    {{{isAtRest}}, 0, {}}},
                   opens);
}

TEST(Selcall, RingsForTheSecondNumberOfAUnitAndEndsForTheThird) {
    const auto numbers = [](Personality& pages) {
        for (uint32_t place = 0; const uint32_t digit : {3, 5, 7, 9, 2}) {
            pages.set(selectiveCall_ownAddress2, 1, place, digit);
            pages.set(selectiveCall_ownAddress3, 1, place++, 9 - digit);
        }
        pages.set(profile_resetEndsCall, CALLS_PROFILE, 0, 1);
    };
    const auto rings = [](bool expected) {
        return [expected] { EXPECT_EQ(rxCall_IsInCall(), expected); };
    };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{"d035792-12345"}}, 2000, {"", CALLED, CALLED}},
            {{{}, {rings(true)}, {rings(true)}}, 0, {}},
            {{{"d064207-12345"}}, 2000, {"", OVER + "r06000FF12345", OVER + "r06000FF12345"}},
            {{{}, {rings(false)}, {rings(false)}}, 0, {}},
        },
        numbers);
}

TEST(Selcall, ThatResetsClosesTheMonitorWhereTheProfileSaysSo) {
    for (const bool closes : {false, true}) {
        const auto quiet = [closes](Personality& pages) {
            pages.set(selectiveCall_takesResets, 1, 0, 1);
            pages.set(profile_quietUntilCalled, CALLS_PROFILE, 0, 1);
            pages.set(profile_resetClosesMonitor, CALLS_PROFILE, 0, closes);
        };
        const auto monitors = [] {
            pers_PostFor(REQUESTER_UI, FunctionRequest{.function = FUNCTION_MONITOR_TIMED,
                                                       .action = FUNCTION_ON});
        };
        sim_PlayScript(
            {
                ALL_TO_SELECTIVE,
                {{{}, {monitors}}, 200, {}},
                {{{"d012346C-12345"}}, 3000, {"", "r06000FF12345", OVERHEARD}},
                {{{}, {}, {"panel talk on"}}, 500, {"", "", "p07"}},
                {{{}, {speakerIs(!closes)}}, 0, {}},
            },
            quiet);
    }
}

TEST(Selcall, ThatBreaksOffLeavesNoSpeakerClosedWhereTonesAreMuted) {
    const auto mutesTones = [](Personality& pages) {
        pages.set(profile_mutesSignalling, CALLS_PROFILE, 0, 1);
        pages.set(profile_mutesFromTone, CALLS_PROFILE, 0, 3);
    };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{"d0123456789012345"}}, 1500, {}},  // no call has a block of so many tones
            {{{}, {speakerIs(false)}}, 1500, {}},
            {{{}, {}, {"panel talk on"}}, 500, {"", "", "p07"}},
            {{{}, {speakerIs(true)}}, 0, {}},
        },
        mutesTones);
}

TEST(Selcall, OfTheTalkKeyIsFollowedByWhatItsUserSays) {
    for (const uint32_t opensCall : {0, 1}) {
        SCOPED_TRACE(opensCall);
        const auto callsFirst = [opensCall](Personality& pages) {
            constexpr uint16_t WORKSHOP = 1;  // record of callDefinition
            pages.set(channel_callRing, SELECTIVE, 0, sim_AddRing(pages, 0, {"Shop"}, WORKSHOP));
            pages.set(selectiveCall_opensCall, 1, 0, opensCall);
            constexpr uint16_t ACCESSORY = 1;
            pages.set(transmitKey_callsFirst, ACCESSORY, 0, 1);
            pages.set(transmitKey_afterCall, ACCESSORY, 0, TRANSMIT_KEY_AFTER_CALL_TALK);
        };
        const auto caller = [] {
            ScriptedRadio port;
            port.ask("g010005", 500);
            buttons_Talk(true);
            sim_RunFor(500);
            EXPECT_EQ(simPanel_Text(), "Calling / 11345 / End");
            sim_RunFor(3000);
            EXPECT_TRUE(rfBlock_OnAir().keyed) << simPanel_Text();
            buttons_Talk(false);
            sim_RunFor(500);
            EXPECT_FALSE(rfBlock_OnAir().keyed);
            port.ask("c", 500);
            EXPECT_EQ(pers_CurrentServiceKind(), SERVICE_NONE);
        };
        sim_Fleet({{caller, callsFirst}});
    }
}

TEST(Selcall, OfTheTalkKeyLetsItsUserTalkWhoHasLetGoForAMoment) {
    constexpr struct {
        uint32_t opensCall, afterCall;
    } settings[] = {{1, TRANSMIT_KEY_AFTER_CALL_CALL_ONLY},
                    {1, TRANSMIT_KEY_AFTER_CALL_TALK},
                    {0, TRANSMIT_KEY_AFTER_CALL_TALK}};
    for (const auto& [opensCall, afterCall] : settings) {
        SCOPED_TRACE(opensCall * 10 + afterCall);
        const auto callsFirst = [opensCall, afterCall](Personality& pages) {
            constexpr uint16_t WORKSHOP = 1, ACCESSORY = 1;
            pages.set(channel_callRing, SELECTIVE, 0, sim_AddRing(pages, 0, {"Shop"}, WORKSHOP));
            pages.set(selectiveCall_opensCall, 1, 0, opensCall);
            pages.set(transmitKey_callsFirst, ACCESSORY, 0, 1);
            pages.set(transmitKey_afterCall, ACCESSORY, 0, afterCall);
        };
        sim_PlayScript(
            {
                {{{"g010005"}}, 500, {}},
                {{{recordTones, "panel talk on"}}, 200, {"p07"}},
                {{{"panel talk off"}}, 200, {"p08"}},
                {{{"panel talk on"}}, 4000, {opensCall != 0 ? "p07" : "p07 p3A"}},
                {{{transmits(true), hasSent("1E345.12345."), "panel talk off"}}, 0, {}},
            },
            callsFirst);
    }
}

// The key would call somebody else first, for whom there is no room.
TEST(Selcall, ToATypedNumberIsFollowedBySpeechAlsoOfATalkKeyThatCalls) {
    for (const bool isAnswered : {false, true}) {
        SCOPED_TRACE(isAnswered);
        const std::string told = isAnswered ? "p07 p1C1" : "p07";
        const std::string overheard = isAnswered ? OVERHEARD + " r00030FF12346-12346" : OVERHEARD;
        sim_PlayScript(
            {
                ALL_TO_SELECTIVE,
                {{{CALL_B}}, 500, {}},
                {{{"panel talk on"}}, 4000, {told, CALLED, overheard}},
                {{{transmits(true), "panel talk off"}}, 500, {"p08"}},
            },
            [isAnswered](Personality& pages) {
                constexpr uint16_t WORKSHOP = 1, ACCESSORY = 1;
                pages.set(channel_callRing, SELECTIVE, 0,
                          sim_AddRing(pages, 0, {"Shop"}, WORKSHOP));
                pages.set(transmitKey_callsFirst, ACCESSORY, 0, 1);
                if (isAnswered) answerCalls(pages);
            });
    }
}

// The answer's carrier stays on the air for a moment.
TEST(Selcall, OfTheTalkKeyIsFollowedBySpeechOnceItIsAnsweredWhereNobodyMayTalkOverOthers) {
    const auto callsFirst = [](Personality& pages) {
        constexpr uint16_t COLLEAGUE = 1, ACCESSORY = 1;
        answerCalls(pages);
        pages.set(channel_callRing, SELECTIVE, 0, sim_AddRing(pages, 0, {"Colleague"}, COLLEAGUE));
        for (uint32_t place = 0; const uint32_t digit : {1, 2, 3, 4, 6})
            pages.set(toneString_codes, COLLEAGUE, place++, digit);
        pages.set(transmitKey_callsFirst, ACCESSORY, 0, 1);
        pages.set(transmitKey_afterCall, ACCESSORY, 0, TRANSMIT_KEY_AFTER_CALL_TALK);
        pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
    };
    sim_PlayScript({{{{"g010005"}, {"g010005"}}, 500, {}},
                    {{{"panel talk on"}}, 5000, {"p07 p3A p1C1", CALLED}},
                    {{{transmits(true)}}, 1000, {}},
                    {{{"panel talk off"}}, 500, {"p08"}}},
                   callsFirst);
    const auto opensCall = [callsFirst](Personality& pages) {
        callsFirst(pages);
        pages.set(selectiveCall_opensCall, 1, 0, 1);
    };
    sim_PlayScript({{{{"g010005"}, {"g010005"}}, 500, {}},
                    {{{"panel talk on"}}, 200, {"p07"}},
                    {{{"panel talk off"}}, 200, {"p08"}},  // for a moment
                    {{{"panel talk on"}}, 4600, {"p07 p1C1", CALLED}},
                    {{{transmits(true)}}, 1000, {}},
                    {{{"panel talk off"}}, 500, {"p08"}}},
                   opensCall);
    const auto opensWhenAnswered = [opensCall](Personality& pages) {
        opensCall(pages);
        pages.set(profile_opensWhenAnswered, CALLS_PROFILE, 0, 1);
    };
    sim_PlayScript({{{{"g010005"}, {"g010005"}}, 500, {}},
                    {{{"panel talk on"}}, 200, {"p07"}},
                    {{{"panel talk off"}}, 2000, {"p08", CALLED}},
                    {{{"panel talk on"}}, 2800, {"p07 p1C1"}},  // amid the answer
                    {{{transmits(true)}}, 1000, {}},
                    {{{"panel talk off"}}, 500, {"p08"}}},
                   opensWhenAnswered);
}

// Nobody heard him until the time for the answer's tones was over.
TEST(Selcall, OfTheTalkKeyThatIsAnsweredByVoiceLetsItsUserReply) {
    const auto awaitsTones = [](Personality& pages) {
        constexpr uint16_t COLLEAGUE = 1, ACCESSORY = 1;
        pages.set(channel_callRing, SELECTIVE, 0, sim_AddRing(pages, 0, {"Colleague"}, COLLEAGUE));
        for (uint32_t place = 0; const uint32_t digit : {1, 2, 3, 4, 6})
            pages.set(toneString_codes, COLLEAGUE, place++, digit);
        pages.set(selectiveCall_opensCall, 1, 0, 1);
        pages.set(profile_waitForAnswer, CALLS_PROFILE, 0, 1);
        pages.set(profile_opensWhenAnswered, CALLS_PROFILE, 0, 1);
        pages.set(transmitKey_callsFirst, ACCESSORY, 0, 1);
    };
    sim_PlayScript({{{{"g010005"}, {"g010005"}}, 500, {}},
                    {{{"panel talk on"}}, 2000, {"p07", CALLED}},
                    {{{"panel talk off"}}, 500, {"p08"}},
                    {{{}, {"panel talk on"}}, 1500, {"", "p07 p00"}},
                    {{{}, {"panel talk off"}}, 700, {"", "p08"}},
                    {{{"panel talk on"}}, 500, {"p07"}},
                    {{{transmits(true)}, {speakerIs(true)}}, 500, {}},
                    {{{"panel talk off"}}, 500, {"p08"}}},
                   awaitsTones);
    sim_PlayScript({{{{"g010005"}, {"g010005"}}, 500, {}},
                    {{{"panel talk on"}}, 2000, {"p07", CALLED}},
                    {{{"panel talk off"}}, 500, {"p08"}},
                    {{{}, {"panel talk on"}}, 1500, {"", "p07 p00"}},
                    {{{"panel talk on"}}, 200, {"p07"}},  // a moment too soon
                    {{{}, {"panel talk off"}}, 1200, {"", "p08"}},
                    {{{transmits(true)}, {speakerIs(true)}}, 500, {}},
                    {{{"panel talk off"}}, 500, {"p08"}}},
                   awaitsTones);
}

TEST(Selcall, WhoTalksRightBehindItsTonesReadsThatHeIsInTheCall) {
    sim_PlayScript({
        ALL_TO_SELECTIVE,
        {{{CALL_B}}, 500, {}},
        {{{"panel talk on"}}, 3000, {"p07", CALLED, OVERHEARD}},
        {{{[] { EXPECT_EQ(simPanel_Text(), "In call / 12346 / End"); }}}, 500, {}},
        {{{"panel talk off"}}, 1000, {"p08"}},
    });
}

TEST(Selcall, OfTheTalkKeyThatMayNotGoOutIsRefusedAloud) {
    Personality pages = pages_Default();
    constexpr uint16_t ACCESSORY = 1;
    pages.set(transmitKey_callsFirst, ACCESSORY, 0, 1);
    pages.set(channel_callRing, SELECTIVE, 0, sim_AddRing(pages, 0, {"Shop"}, 1));
    pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        SimController().ask("g010005", 500);
        panel_Do("carrier 441.5 -70");
        sim_RunFor(500);
        buttons_Talk(true);
        sim_RunFor(500);
        EXPECT_EQ(simPanel_Text(), "Cannot transmit / Clear");
    }));
}

TEST(Selcall, ComposesAStoredCallForTheDsp) {
    constexpr uint16_t WORKSHOP = 1;
    Personality pages = pages_Default();
    for (uint32_t entry = 5; entry < 12; entry++) {
        pages.set(selectiveCall_sendFormat, 1, entry, SELCALL_ENTRY_PREFIX);  // the call has none
    }
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        SimController().ask("g010005", 500);
        osMsg_PostCall(TASK_ID_PERS, [] {
            callReq_Kind29({REQUESTER_UI}, SELECTIVE, WORKSHOP, CALL_LEVEL_NONE, 0);
        });
        sim_RunFor(700);
        const auto words = [](size_t first, size_t count) {
            std::vector<uint16_t> found;
            while (found.size() < count)
                found.push_back(dspChip_Word(dspChip_Last(64), 0, first++));
            return found;
        };
        EXPECT_EQ(words(0, 4), (std::vector<uint16_t>{0x1010, 0x4E21, 0x4443, 0x0045}));
        EXPECT_EQ(words(33, 3), (std::vector<uint16_t>{40, 280, 70}));  // ms
        EXPECT_EQ(words(41, 1)[0], 7);
    }));
}

TEST(Selcall, CarriesTheStatusThatItsUserIsAskedFor) {
    const std::string withStatus = "r000300111345-12345";
    const auto chooses = [] {
        EXPECT_EQ(user_Presses("left"), "Stored calls / [Works] / Back  Send");
        EXPECT_EQ(user_Presses("right"),
                  "Choose status / [No status] / On site / Busy / Back  Send");
        user_Presses("down right");
    };
    sim_PlayScript({ALL_TO_SELECTIVE, {{{chooses}}, 4000, {"p3A", withStatus, withStatus}}},
                   [](Personality& pages) {
                       constexpr uint32_t ASKS_USER = 19, STORED_CALLS = 4;
                       const auto status =
                           static_cast<uint16_t>(pages.records.at(table_toneString).size());
                       pages.set(toneString_codes, status, 0, ASKS_USER);
                       pages.set(callDefinition_status, 1, 0, status);
                       pages.set(channel_callRing, SELECTIVE, 0,
                                 sim_AddRing(pages, LIST_ITEM_KIND_CHANNEL_CALL, {"Works"}, 1));
                       pages.set(conventionalHome_leftKey, 0, 0, STORED_CALLS);
                   });
}

TEST(Selcall, IsRepeatedUntilItIsAnswered) {
    const auto answers = [](Personality& pages) {
        answerOrRepeatCalls(pages, 1);
        pages.set(profile_answerSeconds, CALLS_PROFILE, 0, 3);
        pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
    };
    const std::string reply = "r00030FF12346-12346", toNobody = "r00030FF12349-12345";
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{recordTones, CALL_B}, {recordTones}},
             9000,
             {"p1C1", CALLED, OVERHEARD + " " + reply}},
            {{{hasSent("12346.12345."), isAtRest}, {hasSent("12346.12346.")}}, 0, {}},
            {{{"d012349-12345"}},
             12000,
             {"p16 p1C0 p3A", toNobody + " " + toNobody, toNobody + " " + toNobody}},
            {{{hasSent("12349.12345.12349.12345."), isAtRest}, {hasSent("")}}, 0, {}},
            {{{"d01234A-12345"}},
             2500,
             {"", OVER + IN_GROUP, IN_GROUP}},  // of a group nobody answers
            {{{hasSent("1234A.12345."), isAtRest}, {hasSent("")}}, 0, {}},
            {{{"d012349-12345"}}, 2000, {"", toNobody, toNobody}},
            {{{}, {}, {"d012349-12347"}}, 3000, {"r00030FF12349-12347 p16", "r00030FF12349-12347"}},
            {{{"c"}, {}, {"c"}}, 3000, {"p3A", "", "p3A"}},
        },
        answers);
}

TEST(Selcall, IsNotAnsweredByWhoeverAnswersSomebodyElse) {
    const std::string others = "r00030FF12346-12347 r00030FF12346-12346";
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{"d012349-12345"}}, 2500, {"", "r00030FF12349-12345", "r00030FF12349-12345"}},
            {{{}, {}, {"d012346-12347"}}, 8000, {others + " p1C0 p3A", "r00000FF12347", "p1C1"}},
            // He doesn't hear a call that goes out with his own.
            {{{}, {}, {"c"}}, 500, {"", "", "p3A"}},
            {{{}, {}, {"d012346-12347"}}, 50, {}},
            {{{"d012349-12345"}},
             9000,
             {"r00030FF12346-12346 p1C0 p3A", OVER + "r00000FF12347", "p1C1"}},
        },
        [](Personality& pages) { answerCalls(pages); });
}

TEST(Selcall, IsRepeatedIfWhomItHasMissedAnswersALaterOne) {
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{}, {"panel away on"}}, 100, {}},
            {{{CALL_B}}, 1800, {"", "", OVERHEARD}},
            {{{CALL_B + "2"}, {"panel away off"}}, 200, {"e005"}},  // one at a time
            {{{}, {}, {"d012346-12347"}},
             4000,
             {"r00030FF12346-12347 r00030FF12346-12346", "r00000FF12347", "p1C1"}},
            {{{}}, 12'000, {"p16 p1C1", OVER + CALLED, OVERHEARD + " r00030FF12346-12346"}},
        },
        [](Personality& pages) { answerOrRepeatCalls(pages, 1); });
}

// Of two that overlap the called radio hears the first, and both callers hear the answer.
TEST(Selcall, IsRepeatedIfItsAnswerMayBeForACallThatItHasMet) {
    const std::string answer = "r00030FF12346-12346", byC = "d012346-12347";
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{}, {}, {byC}}, 5000, {"r00030FF12346-12347 " + answer, "r00000FF12347", "p1C1"}},
            {{{CALL_B}}, 300, {}},
            {{{}, {}, {byC}}, 3700, {"p1C1", OVER + CALLED}},
            {{{}}, 9000, {"r00030FF12346-12347 " + answer, OVER + "r00000FF12347", "p16 p1C1"}},
            {{{}, {}, {byC}}, 1000, {}},
            {{{}, {}, {"f91"}}, 600, {"r00030FF12346-12347", OVER + "r00000FF12347", "p07"}},
            {{{}, {}, {"f90"}}, 9000, {answer, "", "p08 p1C1"}},
        },
        [](Personality& pages) {
            answerOrRepeatCalls(pages, 1);
            pages.set(profile_waitsForFreeChannel, CALLS_PROFILE, 0, 1);  // nothing locks it out
        });
}

// The repeater still sends behind his words, which is no call of others.
TEST(Selcall, GoesOutOnceBehindItsCallersWordsOverARepeater) {
    const SimSite repeater("analog");
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{"f91"}}, 1000, {"p07"}},
            {{{"f90"}}, 300, {"p08"}},
            {{{CALL_B}}, 12'000, {"p1C1", CALLED, OVERHEARD + " r00030FF12346-12346"}},
        },
        [](Personality& pages) {
            pages.set(channel_receiveHz, SELECTIVE, 0, 440'200'000);
            pages.set(channel_transmitHz, SELECTIVE, 0, 430'200'000);
            answerOrRepeatCalls(pages, 2);
        });
}

// It meets none, though one has hardly ended.
TEST(Selcall, ThatWaitsForTheEndOfOthersGoesOutOnce) {
    const std::string answer = "r00030FF12346-12346", byC = "d012346-12347";
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{}, {}, {byC}}, 3080, {"r00030FF12346-12347", "r00000FF12347"}},
            {{{CALL_B}},
             12'000,
             {answer + " p1C1", OVER + CALLED, "p1C1 " + OVERHEARD + " " + answer}},
        },
        [](Personality& pages) {
            answerOrRepeatCalls(pages, 2);
            pages.set(profile_waitsForFreeChannel, CALLS_PROFILE, 0, 1);
            pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
        });
}

TEST(Selcall, IsAnsweredByWhoeverTalksSoonerThanBefore) {
    const std::string identity = "r00030FF12346-12346";
    std::vector<ScriptStep> steps{ALL_TO_SELECTIVE};
    for (const uint32_t ms : {5000, 4500, 3000}) {
        steps.push_back({{{CALL_B}}, ms, {"", CALLED, OVERHEARD}});
        steps.push_back({{{}, {"panel talk on"}}, 3000, {"p1C1", "p07 p00", identity}});
        steps.push_back({{{}, {"panel talk off"}}, 1000, {"", "p08"}});
        steps.push_back({{{"c"}, {"c"}}, 1000, {"p3A", "p3A"}});
    }
    sim_PlayScript(steps, [](Personality& pages) {
        pages.set(profile_waitForAnswer, CALLS_PROFILE, 0, 1);
        pages.set(profile_retries, CALLS_PROFILE, 0, 1);
        pages.set(profile_identityBeforeSpeech, CALLS_PROFILE, 0, 1);
        pages.set(profile_identityOfAccessory, CALLS_PROFILE, 0, 1);
        setReply(pages);
        pages.set(channel_identityCall, SELECTIVE, 0, REPLY);
    });
}

TEST(Selcall, IsAnsweredAlsoByTheSecondNumberOfAUnit) {
    const auto numbers = [](Personality& pages) {
        answerCalls(pages);
        pages.set(profile_repliesToSecondAddress, CALLS_PROFILE, 0, 1);
        for (uint32_t place = 0; const uint32_t digit : {3, 5, 7, 9, 2}) {
            pages.set(selectiveCall_ownAddress2, 1, place++, digit);
        }
    };
    sim_PlayScript(
        {{{{"g010005"}, {"g010005"}}, 500, {}}, {{{"d035792-12345"}}, 4000, {"p1C1", CALLED}}},
        numbers);
    // Also if others have called him in vain amid an earlier call.
    sim_PlayScript(
        {{{{"g010005"}, {"g010001"}, {"g010005"}}, 500, {}},
         {{{"d012349-12345"}}, 1800, {"", "", "r00030FF12349-12345"}},
         {{{}, {}, {"d012346-12347"}}, 20'000, {"r00030FF12346-12347 p1C0 p3A", "", "p1C0 p3A"}},
         {{{}, {"g010005"}, {"g010001"}}, 500, {}},
         {{{"d035792-12345"}}, 4000, {"p1C1", CALLED}}},
        numbers);
}

// The radio's own answer is lost where its caller talks at once.
TEST(Selcall, IsNeitherRepeatedNorOverWhileItsAnswerIsSpoken) {
    const auto talk = [] { buttons_Talk(true); };
    const auto letGo = [] { buttons_Talk(false); };
    const auto answers = [](Personality& pages) {
        answerOrRepeatCalls(pages, 1);
        pages.set(profile_answerSeconds, CALLS_PROFILE, 0, 3);
        pages.set(profile_quietUntilCalled, CALLS_PROFILE, 0, 1);
    };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CALL_B}}, 1800, {"", CALLED, OVERHEARD}},
            {{{talk}}, 2000, {"p07", "", "r00030FF12346-12346"}},
            {{{letGo}, {talk}}, 6000, {"p08", "p07 p00"}},
            {{{speakerIs(true)}, {letGo}}, 500, {"", "p08"}},
            {{{talk}}, 500, {"p07"}},
            {{{letGo}}, 5000, {"p08"}},
        },
        answers);
}

namespace {

// Nobody's radio answers.
void callOnceMore(Personality& pages) {
    answerCalls(pages);
    pages.set(profile_repliesToIndividual, CALLS_PROFILE, 0, 0);
    pages.set(profile_answerSeconds, CALLS_PROFILE, 0, 3);
    pages.set(profile_retries, CALLS_PROFILE, 0, 1);
}

}  // namespace

TEST(Selcall, IsNotRepeatedOverWhatItsCallerSaysBehindABriefSpokenAnswer) {
    const auto talk = [] { buttons_Talk(true); };
    const auto letGo = [] { buttons_Talk(false); };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CALL_B}}, 2500, {"", CALLED, OVERHEARD}},
            {{{}, {talk}}, 1000, {"", "p07 p00"}},
            {{{}, {letGo}}, 2000, {"", "p08"}},
            {{{talk}}, 1000, {"p07"}},
            {{{letGo}}, 6000, {"p08"}},
        },
        callOnceMore);
}

TEST(Selcall, IsSoonRepeatedAmidOthersWhoTalkBriefly) {
    const ScriptStep talks = {{{}, {}, {[] { buttons_Talk(true); }}}, 1000, {"", "", "p07"}};
    const ScriptDeed letGo = [] { buttons_Talk(false); };
    const ScriptStep pauses = {{{}, {}, {letGo}}, 1000, {"", "", "p08"}};
    sim_PlayScript({ALL_TO_SELECTIVE,
                    {{{CALL_B}}, 2500, {"", CALLED, OVERHEARD}},
                    talks,
                    pauses,
                    talks,
                    pauses,
                    talks,
                    pauses,
                    talks,
                    {{{}, {}, {letGo}}, 4000, {"p16", OVER + CALLED, "p08 " + OVERHEARD}}},
                   callOnceMore);
}

TEST(Selcall, IsAnsweredAlsoByAReplyThatItsCallerTalksOver) {
    const auto talksBy = [](auto press, auto letGo) {
        sim_PlayScript(
            {
                ALL_TO_SELECTIVE,
                {{{CALL_B}}, 1800, {"", CALLED, OVERHEARD}},
                {{{press}}, 2000, {"p07", "", "r00030FF12346-12346"}},
                {{{letGo}}, 10'000, {"p08"}},
            },
            [](Personality& pages) { answerCalls(pages); });
    };
    talksBy([] { buttons_Talk(true); }, [] { buttons_Talk(false); });
    talksBy("f91", "f90");  // at his computer
}

TEST(Selcall, FailsThoughOthersAreHeardAllDay) {
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{"d012349-12345"}}, 1800, {"", "r00030FF12349-12345", "r00030FF12349-12345"}},
            {{{}, {}, {"panel carrier 441.5 -70"}}, 25'000, {"p1C0 p3A"}},
        },
        [](Personality& pages) { answerCalls(pages); });
}

namespace {

void answerCallsBehindRepeater(Personality& pages) {
    answerCalls(pages);
    pages.set(channel_receiveHz, SELECTIVE, 0, 440'200'000);
    pages.set(channel_transmitHz, SELECTIVE, 0, 430'200'000);
}

}  // namespace

TEST(Selcall, FailsThoughItsCallerTalksWhileHeHearsTheRepeater) {
    const SimSite repeater("analog");
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{"d012349-12345"}}, 1800, {"", "r00030FF12349-12345", "r00030FF12349-12345"}},
            {{{[] { buttons_Talk(true); }}}, 1000, {"p07"}},
            {{{[] { buttons_Talk(false); }}}, 10'000, {"p08 p1C0 p3A"}},
        },
        answerCallsBehindRepeater);
}

TEST(Selcall, IsAnsweredOnceTheRepeaterIsFreeWhereNobodyMayTalkOverOthers) {
    const SimSite repeater("analog");
    const auto polite = [](Personality& pages) {
        answerCallsBehindRepeater(pages);
        pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
    };
    sim_PlayScript({ALL_TO_SELECTIVE,
                    {{{CALL_B}}, 6000, {"p1C1", CALLED, OVERHEARD + " r00030FF12346-12346"}}},
                   polite);
}

TEST(Selcall, IsAnsweredAlsoWhereOnlyTheCallersLastDigitsAreSent) {
    const auto answers = [](Personality& pages) {
        answerCalls(pages, {3, 4, 6});
        for (const ParamField format : {selectiveCall_sendFormat, selectiveCall_receivePattern}) {
            for (const uint32_t place : {9, 10}) pages.set(format, 1, place, SELCALL_ENTRY_GAP);
        }
    };
    sim_PlayScript(
        {ALL_TO_SELECTIVE,
         {{{"d012346-345"}}, 9000, {"p1C1", "r00000FF345", "r00030FF12346-345 r00030FF12346-346"}}},
        answers);
}

// Else the radio keeps showing it, and stays on its channel.
TEST(Selcall, ThatBeginsWithItsAnswerIsOverWithoutOne) {
    const auto beginsWithAnswer = [](Personality& pages) {
        pages.set(profile_opensWhenAnswered, CALLS_PROFILE, 0, 1);
        pages.set(profile_waitForAnswer, CALLS_PROFILE, 0, 1);
        pages.set(profile_answerSeconds, CALLS_PROFILE, 0, 3);
    };
    const auto isShown = [](bool shown) {
        return [shown] { EXPECT_EQ(pers_IsRequestLockTaken(), shown); };
    };
    const std::string call = "d012349-12345", toNobody = "r00030FF12349-12345";
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{call}}, 2000, {"", toNobody, toNobody}},
            {{{isShown(true)}}, 4000, {"p1C0 p3A"}},
            {{{isShown(false), call}}, 2000, {"", toNobody, toNobody}},
            {{{isShown(true), "g010001"}}, 500, {"p3A"}},
            {{{isShown(false)}}, 0, {}},
        },
        beginsWithAnswer);
}

TEST(Selcall, ThatItsUserEndsBeforeItIsAnsweredLeavesTheDisplay) {
    const auto waits = [](Personality& pages) {
        pages.set(profile_waitForAnswer, CALLS_PROFILE, 0, 1);
    };
    const auto shows = [](const char* text) {
        return [text] { EXPECT_TRUE(simPanel_WaitFor(text, 1000)) << simPanel_Text(); };
    };
    const std::string call = "d012349-12345", toNobody = "r00030FF12349-12345";
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{call}}, 2500, {"", toNobody, toNobody}},
            {{{shows("Calling / 12349"), "c"}}, 500, {"p3A"}},
            {{{shows("Selective / Local"), call}}, 2500, {"", toNobody, toNobody}},
            {{{"g010001"}}, 500, {"p3A"}},
            {{{shows("Simplex / Local")}}, 0, {}},
        },
        waits);
}

TEST(Selcall, ThatItsUserLeavesForAnotherChannelIsOverAndHeTalksThere) {
    constexpr const char* channels[][2] = {{"g010001", "440.1000 MHz"},
                                           {"g020001", "446.5000 MHz"}};
    for (const auto& [channel, frequency] : channels) {
        for (const uint32_t laterMs : {20, 50, 100}) {
            SCOPED_TRACE(channel + (" and PTT after " + std::to_string(laterMs)) + " ms");
            const auto caller = [&] {
                ScriptedRadio port;
                port.ask("g010005", 500);
                port.ask(CALL_B, 800);
                port.send(channel);
                sim_RunFor(laterMs);
                panel_Do("talk on");
                sim_RunFor(1500);
                panel_Do("talk off");
                sim_RunFor(5000);
                EXPECT_EQ(pers_CurrentServiceKind(), SERVICE_NONE);
            };
            EXPECT_NE(sim_Fleet({{caller}}).find(frequency), std::string::npos);
        }
    }
}

TEST(Selcall, GoesOnWhereAScanIsRefusedAmidSpeech) {
    const auto quiet = [](Personality& pages) {
        pages.set(profile_quietUntilCalled, CALLS_PROFILE, 0, 1);
    };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CALL_B}}, 2500, {"", CALLED, OVERHEARD}},
            {{{"panel talk on"}}, 1000, {"p07"}},
            {{{"g040011"}}, 500, {"e005"}},
            {{{"panel talk off"}}, 1000, {"p08"}},
            {{{}, {"panel talk on"}}, 500, {"", "p07 p00"}},
            {{{speakerIs(true)}, {"panel talk off"}}, 500, {"", "p08"}},
        },
        quiet);
}

TEST(Selcall, ThatASilentEmergencyEndsLeavesTheDisplayAfterIt) {
    const auto shows = [](const char* text) {
        return [text] { EXPECT_TRUE(simPanel_WaitFor(text, 1000)) << simPanel_Text(); };
    };
    sim_PlayScript({
        ALL_TO_SELECTIVE,
        {{{CALL_B}}, 2500, {"", CALLED, OVERHEARD}},
        {{{"f21"}}, 5000, {"p03", OVER + "r021100912345 p00", "r021100912345 p00"}},
        {{{shows("In call / 12346"), "f22"}}, 2000, {"p04 p3A"}},
        {{{shows("Selective / Local")}}, 0, {}},
    });
}

TEST(Selcall, EndsByItselfOnABusyChannel) {
    const auto polite = [](Personality& pages) { pages.set(channel_busyLockout, SELECTIVE, 0, 1); };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{}, {}, {"panel talk on"}}, 500, {"", "", "p07"}},
            {{{recordTones, CALL_B}}, 20000, {"p3A"}},
            {{{hasSent(""), isAtRest}, {}, {"panel talk off"}}, 3000, {"", "", "p08"}},
            {{{hasSent(""), CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
        },
        polite);
}

TEST(Selcall, OneThatCannotBeMadeIsToldSoOnceAndTheNextOneGoesOut) {
    constexpr uint16_t OUT_OF_BAND = SIMPLEX, WITHOUT_CALLS = 3;
    Personality pages = pages_Default();
    pages.set(powerUp_channel, 0, 0, SELECTIVE);
    pages.set(channel_receiveHz, OUT_OF_BAND, 0, 300'000'000);
    pages.set(channel_profile, OUT_OF_BAND, 0, CALLS_PROFILE);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        static std::string told;
        recordTones();
        sim_OverhearPers([](const TaskMessageBody& body) {
            if (const auto* end = sim_As<SendOutcome>(body)) told += std::to_string(end->outcome);
        });
        for (const uint16_t channel : {OUT_OF_BAND, WITHOUT_CALLS, uint16_t{SELECTIVE}}) {
            SCOPED_TRACE(channel);
            pers_PostFor(REQUESTER_UI, SendRequest{.channel = ChannelEntry(channel),
                                                   .text = "12346",
                                                   .sendKind = DIAL_ADDRESS});
            sim_RunFor(4000);
            const bool isMade = channel == SELECTIVE;
            EXPECT_EQ(std::exchange(told, ""), std::to_string(isMade ? CALL_DONE : CALL_FAILED));
            EXPECT_EQ(std::exchange(tones, "") != "", isMade);
            if (!isMade) isAtRest();
        }
    }));
}

// Its turn comes half a second behind the others' end at the soonest.
TEST(Selcall, GoesOutThoughTheChannelBecomesFreeOnlyAtTheEndOfItsWait) {
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{}, {}, {"panel talk on"}}, 500, {"", "", "p07"}},
            {{{CALL_B}}, 2800, {}},
            {{{}, {}, {"panel talk off"}}, 7000, {"", CALLED, "p08 " + OVERHEARD}},
        },
        [](Personality& pages) {
            pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
            pages.set(profile_waitsForFreeChannel, CALLS_PROFILE, 0, 1);
            pages.set(profile_longestWaitSeconds, CALLS_PROFILE, 0, 3);
        });
}

TEST(Selcall, WaitsForAFreeChannelAndGoesOutWhole) {
    const auto isCutOff = [] {
        while (!rfBlock_OnAir().keyed) sim_RunFor(10);
        sim_RunFor(300);
        osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL);
        std::string shown;
        for (int i = 0; i < 5; i++) sim_RunFor(100), shown += simPanel_Text();
        EXPECT_EQ(shown.find("In call"), std::string::npos) << shown;
    };
    const auto isWithdrawn = [] {
        tones.clear();
        EXPECT_EQ(simPanel_Text(), "Calling / 12346 / End");
        simPanel_Press("left");
    };
    for (const uint32_t lockout : {CHANNEL_BUSY_LOCKOUT_BUSY, CHANNEL_BUSY_LOCKOUT_OWN_SIGNAL}) {
        SCOPED_TRACE(lockout);
        const auto waits = [lockout](Personality& pages) {
            for (const ParamField tone : {channel_receiveTone, channel_transmitTone,
                                          channel_receiveToneKind, channel_transmitToneKind}) {
                pages.set(tone, SELECTIVE, 0, 1);
            }
            pages.set(channel_busyLockout, SELECTIVE, 0, lockout);
            pages.set(profile_waitsForFreeChannel, CALLS_PROFILE, 0, 1);
            pages.set(profile_longestWaitSeconds, CALLS_PROFILE, 0, 8);
        };
        sim_PlayScript(
            {
                ALL_TO_SELECTIVE,
                {{{}, {}, {"panel talk on"}}, 500, {"", "", "p07"}},
                {{{recordTones, CALL_B}}, 5000, {}},
                {{{hasSent("")}, {}, {"panel talk off"}}, 8000, {"", CALLED, "p08 " + OVERHEARD}},
                {{{hasSent("12346.12345.")}}, 500, {}},
                {{{"c"}, {"panel talk on"}}, 500, {"p3A", "p07 p00"}},
                {{{}, {"panel talk off"}}, 500, {"", "p08"}},
                {{{CALL_B, isCutOff}}, 2000, {"p3A"}},
                {{{}, {}, {"panel talk on"}}, 500, {"", "", "p07"}},
                {{{CALL_B}}, 6000, {}},
                {{{isWithdrawn}, {}, {"panel talk off"}}, 8000, {"p3A", "", "p08"}},
                {{{hasSent("")}}, 100, {}},
            },
            waits);
    }
}

TEST(Selcall, WaitsForTheEndOfAConversationNotForItsNextPause) {
    const auto waits = [](Personality& pages) {
        pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
        pages.set(profile_waitsForFreeChannel, CALLS_PROFILE, 0, 1);
    };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{}, {}, {"panel talk on"}}, 500, {"", "", "p07"}},
            {{{recordTones, CALL_B}}, 1000, {}},
            {{{}, {}, {"panel talk off"}}, 2000, {"", "", "p08"}},
            {{{}, {"panel talk on"}}, 1000, {"", "p07"}},
            {{{}, {"panel talk off"}}, 2000, {"", "p08"}},
            {{{hasSent("")}}, 5000, {"", CALLED, OVERHEARD}},
        },
        waits);
}

TEST(Selcall, ForHelpWaitsForNoConversationToEnd) {
    static constexpr uint32_t POLITE_MS = 40'000;
    static constexpr uint16_t WORKSHOP = 1;
    const auto waits = [](Personality& pages) {
        constexpr uint16_t HELP = 3, LEVEL_9 = 3;
        pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
        pages.set(profile_waitsForFreeChannel, CALLS_PROFILE, 0, 1);
        pages.set(callLevel_sentWithCalls, LEVEL_9, 0, 1);
        pages.set(toneString_codes, HELP, 0, 9);
        pages.set(callDefinition_status, WORKSHOP, 0, HELP);
    };
    const auto caller = [] {
        ScriptedRadio().ask("g010005", 3000);
        osMsg_PostCall(TASK_ID_PERS, [] {
            callReq_Kind29({REQUESTER_UI}, SELECTIVE, WORKSHOP, CALL_LEVEL_NONE, 0);
        });
        while (!rfBlock_OnAir().keyed && fleetUser_NowMs() < POLITE_MS) sim_RunFor(100);
        EXPECT_LT(fleetUser_NowMs(), POLITE_MS) << simPanel_Text();
    };
    const auto talker = [] {
        ScriptedRadio().ask("g010005", 2500);
        while (fleetUser_NowMs() < POLITE_MS) {
            buttons_Talk(true);
            sim_RunFor(2500);
            buttons_Talk(false);
            sim_RunFor(2500);
        }
    };
    sim_Fleet({{caller, waits}, {talker, waits}});
}

// Its speaker closes after some seconds without speech, and a stranger's carrier is none.
TEST(Selcall, WaitsForAFreeChannelThoughTheConversationBeforeItEndsMeanwhile) {
    const auto waits = [](Personality& pages) {
        for (const ParamField kind : {channel_receiveToneKind, channel_transmitToneKind})
            pages.set(kind, SELECTIVE, 0, CHANNEL_RECEIVE_TONE_KIND_CTCSS_TONE);
        pages.set(profile_heldOpensFully, CALLS_PROFILE, 0, 0);
        pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
        pages.set(profile_waitsForFreeChannel, CALLS_PROFILE, 0, 1);
        pages.set(profile_monitorSeconds, CALLS_PROFILE, 0, 6);
    };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
            {{{}, {"panel talk on"}}, 1000, {"", "p07 p00"}},
            {{{}, {"panel talk off"}}, 4000, {"", "p08"}},
            {{{"panel carrier 441.5 -80"}}, 1000, {}},
            {{{"d012347-12345"}}, 8000, {"", "p3A"}},
            {{{"panel carrier off"}}, 7000, {"", "r00030FF12347-12345", CALLED}},
        },
        waits);
}

// As the controller calls the vehicle whose crew sends its status.
TEST(Selcall, ThatMakesWayForACallBeforeItHasGoneOutHasFailed) {
    const auto waits = [](Personality& pages) {
        pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
        pages.set(profile_waitsForFreeChannel, CALLS_PROFILE, 0, 1);
    };
    const auto isTold = [] { EXPECT_TRUE(simPanel_WaitFor("Call failed")) << simPanel_Text(); };
    sim_PlayScript({ALL_TO_SELECTIVE,
                    {{{CALL_B}}, 300, {}},
                    {{{}, {"d012345-123461", isTold}}, 3000, {"", OVER + CALLED, OVERHEARD}}},
                   waits);
}

namespace {

std::string newestInLog;
void watchLog() {
    sim_OverhearPers([](const TaskMessageBody& body) {
        if (const auto* log = sim_As<CallLogSnapshot>(body)) {
            newestInLog = log->count != 0 ? log->sender.name.text : "";
        }
    });
}
auto logShows(const char* caller) {
    return [caller] { EXPECT_EQ(newestInLog, caller); };
}

}  // namespace

TEST(Selcall, RingsUntilItIsTakenAndIsLoggedWhenMissed) {
    const auto quiet = [](Personality& pages) {
        pages.set(profile_quietUntilCalled, CALLS_PROFILE, 0, 1);
        pages.set(selectiveCall_opensCall, 1, 0, 1);
    };
    const auto onlyRings = [] {
        EXPECT_TRUE(audioPage_Text().ends_with("an alert\n")) << audioPage_Text();
    };
    const auto onlySilence = [] { EXPECT_EQ(audioPage_Text(), "speaker closed\n"); };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{"d012346-12340"}, {watchLog}}, 2000, {"", "r00000FF12340", "r00030FF12346-12340"}},
            {{{CALL_B}, {logShows("")}}, 2000, {"", OVER + CALLED, OVERHEARD}},
            {{{"panel talk on"}, {logShows("12340")}}, 500, {"p07"}},
            {{{"panel talk off"}, {onlyRings}}, 500, {"p08"}},
            {{{}, {"panel talk on"}}, 500, {"", "p07 p00"}},
            {{{speakerIs(true)}, {"panel talk off"}, {speakerIs(false)}}, 500, {"", "p08"}},
            {{{"panel talk on"}}, 500, {"p07"}},
            {{{"panel talk off"}, {speakerIs(true)}, {speakerIs(false)}},
             60'000,
             {"p08 p3A", "p3A"}},
            {{{"panel talk on"}}, 500, {"p07"}},
            {{{}, {speakerIs(false), logShows("12340")}}, 500, {}},
            {{{"panel talk off"}}, 500, {"p08"}},
            {{{CALL_B}}, 20'000, {"", CALLED, OVERHEARD}},
            {{{"panel talk on"}}, 500, {"p07"}},  // behind his words he listens for longer
            {{{"panel talk off"}}, 29'000, {"p08"}},
            {{}, 5000, {"p3A", "p3A"}},  // nobody takes it while he would be heard
            {{{}, {onlySilence, logShows("12345")}}, 0, {}},
            // He calls twice more, and is answered.
            {{{CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
            {{{CALL_B}}, 2000, {"", OVER + CALLED, OVERHEARD}},
            {{{}, {logShows("12345"), "panel talk on"}}, 500, {"", "p07 p00"}},
            {{{}, {logShows("12340"), "panel talk off"}}, 500, {"", "p08"}},
        },
        quiet);
}

TEST(Selcall, RingsForAMinuteAlsoBehindAnotherOneWhileOthersTalk) {
    constexpr uint32_t FIRST_MS = 4000, CALL_MS = 10'000, END_MS = CALL_MS + 65'000;
    uint32_t answered = 0;
    const auto radio = [&](uint32_t callMs, const char* call, void (*then)()) {
        return FleetRadio{[=] {
                              SimController port;
                              sim_StartRadio();
                              sim_RunUntil(callMs);
                              if (call != nullptr) port.ask(call);
                              then();
                          },
                          [answered](Personality& pages) {
                              pages.set(powerUp_channel, 0, 0, SELECTIVE);
                              pages.set(callSettings_answered, 0, 0, answered);
                          }};
    };
    const auto isCalled = [] {
        sim_RunUntil(CALL_MS + 5000);
        EXPECT_TRUE(simPanel_Text().ends_with("End  Answer")) << simPanel_Text();
        sim_RunUntil(END_MS);
        EXPECT_FALSE(simPanel_Text().ends_with("End  Answer")) << simPanel_Text();
    };
    const auto talk = [] {
        while (fleetUser_NowMs() < END_MS) {
            panel_Do("talk on");
            sim_RunFor(5000);
            panel_Do("talk off");
            sim_RunFor(10'000);
        }
    };
    for (const char* call : {"d012345-12346", "d01234A-12346"}) {  // a group's waits for an answer
        SCOPED_TRACE(call);
        sim_Fleet({radio(FIRST_MS, "d012347-12345", isCalled),
                   radio(CALL_MS, call, [] { sim_RunUntil(END_MS); }),
                   radio(CALL_MS + 5000, nullptr, talk)});
        answered = 1;
    }
}

TEST(Selcall, ThatRingsAsItsRadioIsSwitchedOffIsInTheCallLog) {
    constexpr uint32_t CALL_MS = 4000, OFF_MS = 8000;
    const auto called = [] {
        if (fleetUser_NowMs() < OFF_MS) {
            while (fleetUser_NowMs() < OFF_MS) sim_RunFor(100);
            ASSERT_TRUE(simPanel_Text().ends_with("Answer")) << simPanel_Text();
            eachStart_GoOff("ignition off 1000");
        }
        sim_RunFor(3000);
        simPanel_Press("f4");
        EXPECT_TRUE(simPanel_WaitFor("12346  1/1 / Missed call")) << simPanel_Text();
    };
    const auto calls = [] {
        SimController port;
        sim_StartRadio();
        sim_RunUntil(CALL_MS);
        port.ask("d012345-12346");
        sim_RunUntil(OFF_MS);
    };
    const auto onSelective = [](Personality& pages) {
        pages.set(powerUp_channel, 0, 0, SELECTIVE);
    };
    sim_Fleet({{[&] { eachStart_Run(called); }, onSelective}, {calls, onSelective}});
}

TEST(Selcall, WhoStartsHisEngineAmidACallOnAQuietChannelStillHearsHisPartner) {
    constexpr uint32_t STARTS_MS = 10'000, TALKS_MS = 15'000, ENDS_MS = 18'000;
    const auto waitUntil = [](uint32_t ms) {  // his radio's clock begins anew
        while (fleetUser_NowMs() < ms) sim_RunFor(100);
    };
    const auto called = [=](bool rings, bool scans) {
        if (fleetUser_NowMs() < STARTS_MS) {
            if (scans) simPanel_Press("f2");
            if (!rings) simDmr_Talk(7000, 9000);
            waitUntil(STARTS_MS);
            eachStart_GoOff("ignition off 700");
        }
        waitUntil(TALKS_MS + 500);
        EXPECT_NE(audioPage_Text(), "speaker closed\n");
        waitUntil(ENDS_MS + 9000);
        EXPECT_EQ(chanLevel_GetLevel(), 0u);
    };
    const auto calls = [=] {
        ScriptedRadio port;
        sim_RunUntil(5000);
        port.send(CALL_B);
        simDmr_Talk(TALKS_MS, ENDS_MS);
    };
    const auto quiet = [](Personality& pages) {
        pages.set(powerUp_channel, 0, 0, SELECTIVE);
        pages.set(profile_quietUntilCalled, CALLS_PROFILE, 0, 1);
        pages.set(profile_monitorSeconds, CALLS_PROFILE, 0, 8);
        pages.set(scanList_withSelected, 0, 0, 1);
    };
    for (const bool rings : {false, true}) {
        for (const bool scans : {false, true}) {
            SCOPED_TRACE(std::string(rings ? "rings" : "answered") + (scans ? ", scans" : ""));
            const auto driver = [=] { eachStart_Run([=] { called(rings, scans); }); };
            sim_Fleet({{calls, quiet}, {driver, quiet}});
        }
    }
}

// The digits behind that would choose a channel.
TEST(Selcall, TheNextNumberIsTypedWhileTheLastCallEndsByItself) {
    const auto endsSoon = [](Personality& pages) {
        pages.set(powerUp_channel, 0, 0, SELECTIVE);
        pages.set(profile_monitorSeconds, CALLS_PROFILE, 0, 6);
    };
    const auto calls = [] {
        ScriptedRadio port;
        port.send(CALL_B);
        sim_RunUntil(20'000);
    };
    const auto answers = [] {
        const ScriptedRadio port;
        simDmr_Talk(6000, 8000);
        user_Presses("left");  // who has called
        user_Chooses("Calls/Selective call");
        simPanel_Press("1 2");
        EXPECT_TRUE(callFlag_IsActive());
        sim_RunUntil(16'000);
        EXPECT_FALSE(callFlag_IsActive());
        simPanel_Press("3 4 7");
        EXPECT_EQ(simPanel_Text(), "Number / 12347 / Clear  Send");
    };
    sim_Fleet({{calls, endsSoon}, {answers, endsSoon}});
}

TEST(Selcall, IsReturnedFromTheCallLog) {
    const auto presses = [](const char* keys) { return [keys] { simPanel_Press(keys); }; };
    sim_PlayScript({
        ALL_TO_SELECTIVE,
        {{{CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
        {{{"c"}, {presses("left")}}, 1000, {"p3A", "p3A"}},
        {{{}, {presses("right right right")}}, 3000, {"r00000FF12346", "", "r00030FF12345-12346"}},
    });
}

TEST(Selcall, IsReturnedOnItsChannelWhereverItsUserIs) {
    const auto presses = [](const char* keys) { return [keys] { simPanel_Press(keys); }; };
    for (const char* scans : {"", "f2"}) {  // a list without the caller's channel
        SCOPED_TRACE(scans);
        sim_PlayScript({
            ALL_TO_SELECTIVE,
            {{{CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
            {{{}, {"g010001"}}, 500, {"", "p3A"}},
            {{{"c"}, {presses(scans)}}, 3000, {"p3A"}},
            {{{}, {presses("right right right")}},
             3000,
             {"r00000FF12346", "", "r00030FF12345-12346"}},
        });
    }
}

TEST(Selcall, WhoeverAnswersItReadsForAWhileWithWhomHeSpeaks) {
    const auto looks = [] { EXPECT_EQ(simPanel_Text(), "Call from / 12345 / Clear"); };
    for (const auto& [answer, heard] :
         {std::pair{"panel key right", "p00"}, {"panel talk on", "p07 p00"}}) {
        SCOPED_TRACE(answer);
        sim_PlayScript({
            ALL_TO_SELECTIVE,
            {{{CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
            {{{}, {answer}}, 500, {"", heard}},
            {{{}, {looks}}, 0, {}},
        });
    }
}

// There the caller has no unit. The call log returns it on its own channel.
TEST(Selcall, IsNotReturnedOnADmrChannel) {
    const auto looks = [] { EXPECT_EQ(simPanel_Text(), "Missed call / 12345 / Clear  Call log"); };
    sim_PlayScript({
        ALL_TO_SELECTIVE,
        {{{CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
        {{{}, {"g020001"}}, 500, {"", "p3A"}},
        {{{}, {looks}}, 0, {}},
    });
}

TEST(Selcall, ThatIsMissedNamesItsCallerAsItsRingHasDone) {
    constexpr uint16_t NAMES = 1, WORKSHOP = 200;  // a list, and a record of listItem
    const auto knowsCaller = [](Personality& pages) {
        pages.set(profile_nameList, CALLS_PROFILE, 0, NAMES);
        pages.set(selectiveCaller_list, 0, 0, NAMES);
        for (uint32_t place = 0; const uint32_t digit : {1, 2, 3, 4, 5}) {
            pages.set(selectiveCaller_address, 0, place++, digit);
        }
        pages.set(listItem_name, WORKSHOP, "Workshop");
        pages.set(selectiveCaller_name, 0, 0, WORKSHOP);
    };
    const auto shows = [](const char* text) { return [=] { EXPECT_EQ(simPanel_Text(), text); }; };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
            {{{}, {shows("Call from / Workshop / End  Answer")}}, 0, {}},
            {{{}, {"panel key left"}}, 1000, {"", "p3A"}},
            {{{}, {shows("Missed call / Workshop / Clear  Call log")}}, 0, {}},
        },
        knowsCaller);
}

TEST(Selcall, ThatOpensByItselfIsMissedWhereNobodyHasTalked) {
    const auto opens = [](Personality& pages) {
        pages.set(profile_opensAtOnce, CALLS_PROFILE, 0, 1);
    };
    const std::string taken = CALLED + " p00";
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CALL_B}, {watchLog}}, 2000, {"", taken, OVERHEARD}},
            {{{}, {"panel talk on"}}, 500, {"", "p07"}},
            {{{}, {"panel talk off"}}, 500, {"", "p08"}},
            {{{"c"}, {"c"}}, 500, {"p3A", "p3A"}},
            {{{}, {logShows("")}}, 0, {}},
            {{{CALL_B}}, 2000, {"", taken, OVERHEARD}},
            {{{}, {"f91"}}, 500, {"", "p07"}},
            {{{}, {"f90"}}, 500, {"", "p08"}},
            {{{"c"}, {"c"}}, 500, {"p3A", "p3A"}},
            {{{}, {logShows("")}}, 0, {}},
            {{{CALL_B}}, 40'000, {"p3A", taken + " p3A", OVERHEARD}},
            {{{}, {logShows("12345")}}, 0, {}},
        },
        opens);
}

TEST(Selcall, OfAContactThatLeavesTheStatusToItsUserHasNoneWhereHeHasNone) {
    const std::string called = "r00030FF11345-12345";
    sim_PlayScript({ALL_TO_SELECTIVE,
                    {{{recordTones, [] { user_Chooses("Contacts/Base/Call"); }}},
                     8000,
                     {"p3A", called, called}},
                    {{{hasSent("1E345.12345.")}}, 0, {}}},
                   [](Personality& pages) {
                       constexpr uint16_t BASE = 0, WORKSHOP = 1, OPEN = 3;
                       pages.set(toneString_codes, OPEN, 0, SELCALL_NUMBER);
                       pages.set(callDefinition_status, WORKSHOP, 0, OPEN);
                       scene_CallFromContacts(pages, BASE, SELECTIVE, PRESET_SENDS_SELECTIVE_CALL,
                                              WORKSHOP);
                   });
}

TEST(Selcall, ShowsWhomItCallsWithoutTheStatus) {
    const auto shows = [] { EXPECT_TRUE(simPanel_WaitFor("In call / 12346 /", 1000)); };
    sim_PlayScript({
        ALL_TO_SELECTIVE,
        {{{CALL_B}}, 1500, {"", CALLED, OVERHEARD}},
        {{{shows, "c"}}, 500, {"p3A"}},
        {{{CALL_B + "1"}}, 1500, {"", OVER + "r020000112345", "r000300112346-12345"}},
        {{{shows}}, 0, {}},
    });
}

TEST(Selcall, ShowsTheCallerUntilHeEndsTheCallWithTheMark) {
    const auto resets = [](Personality& pages) {
        pages.set(selectiveCall_takesResets, 1, 0, 1);
        pages.set(profile_resetEndsCall, CALLS_PROFILE, 0, 1);
    };
    const auto showsCaller = [] {
        EXPECT_TRUE(simPanel_WaitFor("12345", 1500)) << simPanel_Text();
    };
    const auto isOver = [] { EXPECT_EQ(callSess_Current(SESSION_RECEIVED), nullptr); };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
            {{{}, {showsCaller}}, 2000, {}},
            {{{"d012346C-12345"}}, 2000, {"", OVER + "r06000FF12345", OVERHEARD}},
            {{{}, {isOver}}, 0, {}},
        },
        resets);
}

TEST(Selcall, IsTakenOnlyWhereItsChannelTakesSuchCalls) {
    const std::pair<ParamField, std::string> calls[] = {
        {channel_takesCalls, CALL_B},
        {channel_takesGroupCalls, "d01234A-12345"},
        {channel_takesSecondCalls, "d023456-12345"}};
    for (const auto& [barred, barredCall] : calls) {
        SCOPED_TRACE(barredCall);
        const auto change = [field = barred](Personality& pages) {
            pages.set(selectiveCall_ownAddress2, 1, "23456");
            pages.set(field, SELECTIVE, 0, 0);
        };
        const auto starts = [](ScriptedRadio& port) {
            port.send("g010005");
            port.heardUntil(2500);
        };
        const auto caller = [&] {
            ScriptedRadio port;
            starts(port);
            for (const auto& call : calls) {
                port.send(call.second);
                sim_RunFor(5000);
            }
        };
        const auto called = [&, field = barred] {
            ScriptedRadio port;
            starts(port);
            for (const auto& call : calls) {
                sim_RunFor(2500);
                const bool isInGroup = port.heard().find("p00") != std::string::npos;
                const bool isTaken = isInGroup || callSess_Current(SESSION_RECEIVED);
                EXPECT_EQ(isTaken, call.first != field) << call.second;
                callSess_PostEndAll();
                sim_RunFor(2500);
            }
        };
        sim_Fleet({{caller, change}, {called, change}});
    }
}

TEST(Selcall, ACallForHelpIsTakenAlsoWhereItsChannelTakesNoGroupCalls) {
    const auto takesNone = [](Personality& pages) {
        pages.set(channel_takesGroupCalls, SELECTIVE, 0, 0);
    };
    const auto isShown = [] { EXPECT_TRUE(simPanel_WaitFor("12345", 500)) << simPanel_Text(); };
    const auto starts = [](ScriptedRadio& port) {
        port.send("g010005");
        sim_RunUntil(2500);
    };
    const auto calls = [=] {
        ScriptedRadio port;
        starts(port);
        port.send("f20");
        sim_RunUntil(6000);
    };
    const auto colleague = [=] {
        ScriptedRadio port;
        starts(port);
        sim_RunUntil(6000);
        isShown();
    };
    sim_Fleet({{calls, takesNone}, {colleague, takesNone}});
}

TEST(Selcall, ForSomebodyElseIsShownWhereTheProfileWantsIt) {
    constexpr uint16_t NAMES = 1, WORKSHOP = 200;  // a list, and a record of listItem
    const auto shows = [](Personality& pages) {
        pages.set(profile_overheardCalls, CALLS_PROFILE, 0, 2);
        pages.set(profile_nameList, CALLS_PROFILE, 0, NAMES);
        pages.set(eventCaller_list, 0, 0, NAMES);
        for (uint32_t place = 0; const uint32_t digit : {1, 2, 3, 4, 6}) {
            pages.set(eventCaller_address, 0, place++, digit);
        }
        pages.set(listItem_name, WORKSHOP, "Workshop");
        pages.set(eventCaller_name, 0, 0, WORKSHOP);
    };
    static std::string address;  // as the user interface gets it
    const auto watches = [] {
        sim_OverhearPers([](const TaskMessageBody& body) {
            if (const auto* call = sim_As<CallPresentation>(body)) {
                address = call->caller.shortName.text;
            }
        });
    };
    const auto isShown = [] {
        EXPECT_EQ(address, "12346");
        EXPECT_TRUE(simPanel_WaitFor("Workshop", 500)) << simPanel_Text();
    };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CALL_B}, {}, {watches}}, 2000, {"", CALLED, OVERHEARD + " r2E012346"}},
            {{{}, {}, {isShown}}, 500, {}},
        },
        shows);
}

TEST(Selcall, GoesWithAnOverAsItsIdentity) {
    const auto identifies = [](Personality& pages) {
        setReply(pages);
        pages.set(channel_identityCall, SELECTIVE, 0, REPLY);
        pages.set(profile_endToneHz, CALLS_PROFILE, 0, 10'000);
        for (const uint32_t field :
             {profile_identityBeforeSpeech, profile_endTone, profile_identityOfMicrophone,
              profile_identityOfAccessory, profile_identityOfHeadset}) {
            pages.set(field, CALLS_PROFILE, 0, 1);
        }
    };
    sim_PlayScript(
        {
            {{{"g010005"}}, 500, {}},
            {{{recordTones, "panel talk on"}}, 3000, {"p07"}},
            {{{hasSent("12346.12346."), transmits(true), "panel talk off"}}, 2000, {"p08"}},
            {{{hasSent("b."), isAtRest}}, 0, {}},
        },
        identifies);
}

// --- Stun, kill and revival

namespace {

const std::string STUN = CALL_B + "7", KILL = CALL_B + "8", REVIVE = CALL_B + "6";

auto isIn(StunKillState state) {
    return [state] {
        EXPECT_EQ(radioSvc_IsStunnedOrKilled(), state != RADIO_ENABLED);
        EXPECT_EQ(radioSvc_IsKilled(), state == RADIO_KILLED);
    };
}

void obeyAllLevels(Personality& pages) {
    for (uint32_t level = 0; level < 4; level++) pages.set(callLevel_enabled, level, 0, 1);
}

}  // namespace

TEST(Selcall, OfTwoWhoAnswerAmidAnOversIdentityTheFirstIsHeardBehindIt) {
    for (const uint32_t toneMs : {70, 100}) {
        SCOPED_TRACE(toneMs);
        const auto identifies = [toneMs](Personality& pages) {
            setReply(pages);
            pages.set(callTiming_toneMs, 1, 0, toneMs);
            pages.set(channel_identityCall, SELECTIVE, 0, REPLY);
            pages.set(profile_identityAfterSpeech, CALLS_PROFILE, 0, 1);
            pages.set(profile_identityOfAccessory, CALLS_PROFILE, 0, 1);
            pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
        };
        sim_PlayScript(
            {
                ALL_TO_SELECTIVE,
                {{{"panel talk on"}}, 2000, {"p07"}},
                {{{"panel talk off"}}, 200, {"p08"}},
                {{{transmits(true)}, {}, {"panel talk on"}}, 200, {"", "", "p07"}},
                {{{}, {"panel talk on"}},
                 1800,
                 {"", "p07 r00000FF12346 p00 p02", "r00030FF12346-12346"}},
                {{{}, {transmits(false)}, {transmits(true), "panel talk off"}}, 0, {}},
            },
            identifies);
    }
}

TEST(Selcall, WhoAnswersWhileTheCarrierStandsBehindAnOversIdentityIsHeard) {
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{"panel talk on"}}, 2000, {"p07"}},
            {{{"panel talk off"}}, 1140, {"p08", "r00000FF12346", "r00030FF12346-12346"}},
            {{{transmits(true)}, {}, {"panel talk on"}}, 500, {"", "", "p07"}},
            {{{}, {}, {transmits(true), "panel talk off"}}, 0, {}},
        },
        [](Personality& pages) {
            setReply(pages);
            pages.set(channel_identityCall, SELECTIVE, 0, REPLY);
            pages.set(profile_identityAfterSpeech, CALLS_PROFILE, 0, 1);
            pages.set(profile_identityOfAccessory, CALLS_PROFILE, 0, 1);
            pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
        });
}

TEST(Selcall, WithPriorityIsShownWhileAnotherOneRingsAndRingsOnThoughOthersCall) {
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CALL_B}}, 3000, {"", CALLED, OVERHEARD}},
            {{{}, {}, {"d012346-123476"}}, 3000, {"r000300612346-12347", "p3A r021000612347", ""}},
            {{{CALL_B}}, 3000, {"", CALLED, OVERHEARD}},
            {{{}, {shows("12347 / 6 / End  Answer")}}, 0, {}},
        },
        [](Personality& pages) {
            obeyAllLevels(pages);
            pages.set(callLevel_service, 0, 0, SERVICE_WORD_PRIORITY);  // of the digit 6
        });
}

TEST(Selcall, DisablesNoRadioWithTheDefaultPages) {
    sim_PlayScript({
        ALL_TO_SELECTIVE,
        {{{STUN}}, 2000, {"", "r020000712345", "r000300712346-12345"}},
        {{{KILL}}, 2000, {"", "r020000812345", "r000300812346-12345"}},
        {{{}, {isIn(RADIO_ENABLED)}}, 0, {}},
    });
}

TEST(Selcall, StunsKillsAndRevivesTheCalledRadio) {
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{"d01234A-123458"}},
             2000,
             {"", "r020100812345 p00", "r020100812345 p00"}},  // no group
            {{{STUN}, {isIn(RADIO_ENABLED)}, {"g010001"}}, 2000, {"", "p17 r020000712345", "p3A"}},
            {{{}, {isIn(RADIO_STUNNED), "panel talk on"}}, 500, {"", "p07 p02"}},
            {{{KILL}, {transmits(false), "panel talk off"}}, 2000, {"", "p08 p17"}},
            {{{CALL_B}, {isIn(RADIO_KILLED), "q81"}}, 2000, {}},
            {{{STUN}}, 2000, {}},
            {{{REVIVE}, {isIn(RADIO_KILLED)}}, 2000, {"", "p18 r020000612345"}},
            {{{}, {isIn(RADIO_ENABLED), "panel talk on"}}, 500, {"", "p07"}},
            {{{}, {transmits(true)}}, 0, {}},
        },
        obeyAllLevels);
}

namespace {

// To calls, and to the order or check that the digit 6 asks for.
void replyLate(Personality& pages, uint32_t service, uint32_t delayMs) {
    obeyAllLevels(pages);
    pages.set(callLevel_service, 0, 0, service);
    pages.set(profile_repliesOn, CALLS_PROFILE, 0, PROFILE_REPLIES_ON_WITH_CALL);
    pages.set(profile_repliesToIndividual, CALLS_PROFILE, 0, 1);
    pages.set(profile_replyDelay, CALLS_PROFILE, 0, delayMs);
    setReply(pages);
}

}  // namespace

// The sender of the order takes any reply as its confirmation.
TEST(Selcall, StunsARadioThatStillHasToReplyToACheckAndRepliesToFurtherOnes) {
    const auto repliesLate = [](Personality& pages) { replyLate(pages, SERVICE_WORD_CHECK, 3000); };
    const std::string CHECK = CALL_B + "6", reply = "r00030FF12346-12346";
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CHECK}}, 2500, {"", "r030000612345", "r000300612346-12345"}},
            {{{}, {isIn(RADIO_ENABLED)}, {STUN}},
             2000,
             {"r000300712346-12345", "r020000712345 p17", ""}},
            {{{}, {isIn(RADIO_STUNNED)}}, 8000, {reply, "", reply}},
            {{{CHECK}}, 8000, {reply, "r030000612345", "r000300612346-12345 " + reply}},
            {{{KILL}}, 8000, {"", "p17", "r000300812346-12345"}},
            {{{CHECK}, {isIn(RADIO_KILLED)}}, 8000, {reply, "", "r000300612346-12345 " + reply}},
        },
        repliesLate);
}

TEST(Selcall, IsRepliedToWithoutTheStatusOfAnOrderWhoseReplyWasGivenUp) {
    const auto obeysOrders = [](Personality& pages) {
        replyLate(pages, SERVICE_WORD_OUTPUT_ON, 1000);
        pages.set(storedCall_number, REPLY, 0, SELCALL_NUMBER);
    };
    const std::string ORDER = CALL_B + "6", toNobody = "r00030FF12349-12346";
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{ORDER}},
             5000,
             {"r000300612346-12346", "r020000612345", "r000300612346-12345 r000300612346-12346"}},
            {{{ORDER}}, 1800, {"", "r020000612345", "r000300612346-12345"}},
            {{{}, {"d012349-12346"}}, 5000, {toNobody, "", toNobody}},
            {{{CALL_B}}, 6000, {"r00030FF12346-12346", CALLED, OVERHEARD + " r00030FF12346-12346"}},
        },
        obeysOrders);
}

TEST(Selcall, SwitchesAnOutputBehindItsDelay) {
    const auto isOn = [](bool on) {
        return [on] {
            constexpr uint32_t HORN_PIN = 37;
            EXPECT_EQ(pins_Shown(HORN_PIN), on);
        };
    };
    const auto obeys = [](Personality& pages) {
        constexpr uint16_t HORN_LINE = 5, REMOTE_OUTPUT = 26;
        obeyAllLevels(pages);
        pages.set(callLevel_service, 0, 0, SERVICE_WORD_OUTPUT_ON);  // of the digits 6 and 7
        pages.set(callLevel_service, 1, 0, SERVICE_WORD_OUTPUT_OFF);
        pages.set(selectiveCall_outputDelaySeconds, 1, 0, 3);
        pages.set(ioLine_function, HORN_LINE, 0, REMOTE_OUTPUT);
    };
    const auto order = [](const std::string& digit) {
        return ScriptStep{{{CALL_B + digit}},
                          3000,
                          {"", "r020000" + digit + "12345", "r000300" + digit + "12346-12345"}};
    };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            order("6"),
            {{{}, {isOn(false)}}, 2000, {}},
            {{{}, {isOn(true)}}, 0, {}},
            order("7"),
            {{{}, {isOn(true)}}, 2000, {}},
            {{{}, {isOn(false)}}, 0, {}},
        },
        obeys);
}

TEST(Selcall, IsAnsweredByPttAmidItsLastToneToo) {
    sim_PlayScript({
        ALL_TO_SELECTIVE,
        {{{CALL_B}}, 1350, {}},
        {{{}, {"panel talk on"}}, 1000, {"", "p07 " + CALLED + " p00", OVERHEARD}},
        {{{speakerIs(true)}, {"panel talk off"}}, 1000, {"", "p08"}},
        {{{}, {}, {"panel talk on"}}, 1000, {"", "", "p07"}},  // while it rang he would hear nobody
        {{{}, {speakerIs(true)}, {"panel talk off"}}, 1000, {"", "", "p08"}},
    });
}

// A reply calls the called radio itself.
TEST(Selcall, IsntOverByItsReplyWhereCallsToOthersEndIt) {
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CALL_B}}, 4000, {"r00030FF12346-12346", CALLED, OVERHEARD + " r00030FF12346-12346"}},
            {{{}, {"panel talk on"}}, 1000, {"", "p07 p00"}},
            {{{speakerIs(true)}, {"panel talk off"}}, 1000, {"", "p08"}},
            {{{}, {}, {"d012347-12349"}},
             2000,
             {"p3A r00030FF12347-12349", "p3A r00030FF12347-12349"}},
        },
        [](Personality& pages) {
            answerCalls(pages);
            pages.set(profile_waitForAnswer, CALLS_PROFILE, 0, 0);
            pages.set(profile_quietUntilCalled, CALLS_PROFILE, 0, 1);
            pages.set(selectiveCall_othersReset, 1, 0, 1);
        });
}

TEST(Selcall, IsOverByItselfAlsoWhereTheChannelsSettingsOpenTheSquelch) {
    sim_PlayScript({ALL_TO_SELECTIVE,
                    {{{CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
                    {{{}, {"panel talk on"}}, 500, {"", "p07 p00"}},
                    {{{}, {"panel talk off"}}, 8000, {"p3A", "p08 p3A"}}},
                   [](Personality& pages) {
                       pages.set(profile_opensSquelch, CALLS_PROFILE, 0, 1);
                       pages.set(profile_monitorSeconds, CALLS_PROFILE, 0, 6);
                   });
}

TEST(Selcall, HasNoReplyBehindThatOfItsUser) {
    const auto repliesLate = [](Personality& pages) {
        pages.set(profile_repliesOn, CALLS_PROFILE, 0, PROFILE_REPLIES_ON_WITH_BEEP);
        pages.set(profile_repliesToIndividual, CALLS_PROFILE, 0, 1);
        pages.set(profile_replyDelay, CALLS_PROFILE, 0, 1000);
        pages.set(channel_busyLockout, SELECTIVE, 0, 1);
    };
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
            {{{}, {"panel talk on"}}, 2000, {"", "p07 p00"}},
            {{{}, {"panel talk off"}}, 400, {"", "p08"}},
            {{{"panel talk on"}}, 1000, {"p07"}},
            {{{"panel talk off"}, {speakerIs(true)}}, 1000, {"p08"}},
        },
        repliesLate);
}

TEST(Selcall, HasItsReplyBehindSomebodyWhoTalksThoughItsUserIsRefusedMeanwhile) {
    const auto repliesLate = [](Personality& pages) {
        pages.set(profile_repliesOn, CALLS_PROFILE, 0, PROFILE_REPLIES_ON_WITH_CALL);
        pages.set(profile_repliesToIndividual, CALLS_PROFILE, 0, 1);
        pages.set(profile_replyDelay, CALLS_PROFILE, 0, 1000);
        pages.set(channel_busyLockout, SELECTIVE, 0, 1);
        setReply(pages);
    };
    const std::string reply = "r00030FF12346-12346";
    sim_PlayScript(
        {
            ALL_TO_SELECTIVE,
            {{{CALL_B}}, 2000, {"", CALLED, OVERHEARD}},
            {{{}, {}, {"panel talk on"}}, 700, {"", "", "p07"}},
            {{{}, {"panel talk on"}}, 300, {"", "p07 p00 p02"}},  // the reply waits by now
            {{{}, {"panel talk off"}}, 300, {"", "p08"}},
            {{{}, {}, {"panel talk off"}}, 3000, {reply, "", "p08 " + reply}},
        },
        repliesLate);
}

// --- Other tones

namespace {

auto toneKey(char key) {
    return [key] {
        pers_PostFor(REQUESTER_UI, ToneKey{.released = key == '\0',
                                           .character = static_cast<uint8_t>(key),
                                           .mode = SEND_ROUTE_TONES,
                                           .channel = SIMPLEX});
    };
}

}  // namespace

TEST(DialTones, GoOutAsATextOrKeyByKey) {
    sim_PlayScript({
        {{{recordTones, "d1123"}}, 3000, {}},
        {{{hasSent("1.2.3."), isAtRest, toneKey('4'), toneKey(0), toneKey('5')}}, 1500, {}},
        {{{hasSent("4.5"), toneKey(0)}}, 300, {}},
        {{{transmits(true)}}, 2000, {}},  // for a next key
        {{{isAtRest, "g010005"}}, 500, {"p3A"}},
        {{{"d1123"}}, 500, {"e006"}},
    });
}

TEST(DialTones, AreFollowedByWhatTheirUserSays) {
    sim_PlayScript({
        {{{recordTones, "d1123"}}, 600, {}},
        {{{"panel talk on"}}, 2500, {"p07"}},
        {{{hasSent("1.2.3."), transmits(true), "panel talk off"}}, 2000, {"p08"}},
        {{{isAtRest}}, 0, {}},
    });
}

TEST(DialTones, KeepNoWordsOfAPublicAddressForTheAir) {
    const auto begins = [] { osMsg_PostCall(TASK_ID_PERS, linkSlot_ToggleExclusive); };
    sim_PlayScript({
        {{{recordTones, "d1123"}}, 400, {}},
        {{{begins}}, 200, {}},
        {{{"panel talk on"}}, 2500, {}},
        {{{hasSent("1.2.3."), isAtRest, "panel talk off"}}, 0, {}},
    });
}

TEST(DialTones, GoOutWithinTheSpeechOfWhoeverTypesThem) {
    sim_PlayScript({
        {{{recordTones, "panel talk on"}}, 1000, {"p07"}},
        {{{toneKey('4')}}, 300, {}},
        {{{toneKey(0), toneKey('5')}}, 300, {}},
        {{{toneKey(0)}}, 3000, {}},
        {{{hasSent("4.5."), transmits(true), "panel talk off"}}, 2000, {"p08"}},
        {{{isAtRest}}, 0, {}},
    });
}

TEST(DialTones, LeaveATalkKeyDownThatIsHeldByVoiceToo) {
    const auto voice = [](bool speaks) {
        return [speaks] {
            pers_Post(
                TransmitKey{.pressed = speaks, .source = TALK_KEY_ACCESSORY, .secondSwitch = 1});
        };
    };
    sim_PlayScript({
        {{{"panel talk on"}}, 1000, {"p07"}},
        {{{toneKey('4')}}, 300, {}},
        {{{voice(true)}}, 200, {}},
        {{{voice(false), "panel talk off", toneKey(0)}}, 3000, {"p08"}},
        {{{isAtRest}}, 0, {}},
    });
}

TEST(ToneBurst, OpensTheReceiversThatWaitForIt) {
    const auto withBurst = [](Personality& pages) { scene_OpenByToneBurst(pages, SIMPLEX); };
    sim_PlayScript(
        {
            {{{}, {}, {"panel carrier 440.1 -70"}}, 1000, {}},
            {{{}, {speakerIs(false)}, {"panel carrier off"}}, 1000, {}},
            {{{recordTones, "panel talk on"}}, 1500, {"p07", "p20", "p20"}},
            {{{hasSent("b."), "panel talk off"}, {speakerIs(true)}}, 1000, {"p08"}},
            {{{"f91"}}, 1500, {"p07", "p20", "p20"}},
            {{{}, {"panel talk on"}}, 1000, {"", "p07"}},
            {{{}, {"panel talk off"}}, 2000, {"", "p08"}},
            {{{"f90"}, {speakerIs(true)}}, 1000, {"p08"}},
            {{{"f20"}}, 3000, {"p03", "p20", "p20"}},  // his open microphone is heard, too
            {{{"f22"}, {speakerIs(true)}}, 3000, {"p04 p3A"}},
        },
        withBurst);
}

TEST(ToneBurst, ThatComesAmidAnOwnMessageOpensForItsOverAlone) {
    const std::string toNobody = "s0F00002009Hello";
    sim_PlayScript(
        {
            {{{toNobody}}, 9000, {}},
            {{{}, {"panel talk on"}}, 2000, {"p1D0 p20", "p07", "p20"}},
            {{{speakerIs(true)}, {"panel talk off"}}, 1000, {"", "p08"}},
            {{{}, {}, {"panel carrier 440.1 -70"}}, 1000, {}},
            {{{speakerIs(false)}}, 0, {}},
        },
        [](Personality& pages) { scene_OpenByToneBurst(pages, SIMPLEX); });
}

namespace {

void pager(Personality& pages) {
    pages.set(profile_kind, PLAIN_PROFILE, 0, PROFILE_KIND_TONE_SEQUENCE);
    pages.set(profile_signalling, PLAIN_PROFILE, 0, 0);
    pages.set(profile_talksAfterCall, PLAIN_PROFILE, 0, 1);
    pages.set(channel_pagesToUnit, SIMPLEX, 0, 1);
    pages.set(channel_pagesToAll, SIMPLEX, 0, 1);
    for (uint32_t tone = 0; tone < 4; tone++) {
        pages.set(toneSequence_followed, 0, tone, 0);
        pages.set(toneSequence_toneA, 0, tone, 6000 + 1000 * tone);
        pages.set(toneSequence_toneB, 0, tone, 6100 + 1000 * tone);
        pages.set(toneSequence_symbols, 0, tone, tone + 1);
    }
    const std::pair<uint32_t, uint32_t> settings[] = {
        {toneSequence_centreHz, 1500},      {toneSequence_firstToneLeast, 16},
        {toneSequence_firstToneMost, 24},   {toneSequence_gapMost, 6},
        {toneSequence_secondToneLeast, 50}, {toneSequence_secondToneMost, 70},
        {toneSequence_longToneLeast, 120},  {toneSequence_longToneMost, 200}};
    for (const auto& [field, value] : settings) pages.set(field, 0, 0, value);
}

}  // namespace

TEST(Paging, TakesItsTwoTonesInTheirTimes) {
    const std::pair<const char*, std::string> pages[] = {
        {"1:1000 2:3000", "r20000FF"},
        {"1:1000 0:200 2:3000", OVER + "r20000FF"},
        {"1:1000 2:1500 4:60 2:1500", OVER + "r20000FF"},  // a glitch
        {"2:8000", OVER + "r20020FF p00"},                 // to all
        {"1:500 2:3000", ""},
        {"1:1000 0:600 2:3000", ""},
        {"3:1000 2:3000", ""},  // the channel doesn't take it
    };
    const auto listen = [&] {
        ScriptedRadio port;
        panel_Do("carrier 440.1 -70");
        sim_RunFor(500);
        for (const auto& [page, heard] : pages) {
            panel_Do((std::string("page ") + page).c_str());
            EXPECT_EQ(port.heardUntil(osClock_Milliseconds() + 9000), heard) << page;
        }
    };
    sim_Fleet({{listen, pager}});
}

TEST(Paging, ReachesARadioThatScans) {
    const auto quiet = [](Personality& pages) {
        pager(pages);
        pages.set(profile_quietUntilCalled, PLAIN_PROFILE, 0, 1);
    };
    const auto scans = [] {
        ScriptedRadio port;
        port.ask("g040011");
        for (const char* page : {"page 1:1000 2:3000", "page 2:8000"}) {
            sim_RunFor(5000);
            panel_Do("carrier 440.1 -70");
            sim_RunFor(1000);
            panel_Do(page);
            sim_RunFor(9000);
            panel_Do("carrier off");
            EXPECT_NE(port.heardUntil(osClock_Milliseconds() + 100).find("r200"), std::string::npos)
                << page;
            port.ask("c");
        }
    };
    sim_Fleet({{scans, quiet}});
}

// --- Chance

namespace {

void fumble(unsigned seed) {
    // clang-format off
    const ScriptDeed deeds[] = {
        "g010005", "g010005", "g010005", "g010001", "g040001", "g040011", "g030011",
        CALL_B, "d012345-12346", "d01234A-12347", "d012345-123469", "d1123", "s0500002002Hi",
        toneKey('1'), toneKey(0), "c", "f81", "f80",
        "panel talk on", "panel talk off", "panel talk off",
        "panel carrier 441.5 -90", "panel carrier 440.1 -90", "panel carrier off", "panel carrier off"};
    // clang-format on
    constexpr uint32_t pausesMs[] = {3, 30, 300, 2000, 4000};
    std::mt19937 chance(seed);
    SimController port;
    sim_StartRadio();
    sim_RunUntil(SCRIPT_READY_MS);
    while (osClock_Milliseconds() < 45'000) {
        deeds[chance() % std::size(deeds)](port);
        const uint32_t longestMs = pausesMs[chance() % std::size(pausesMs)];
        sim_RunFor(1 + chance() % longestMs);
    }
    for (const ScriptDeed& deed :
         {ScriptDeed("panel talk off"), {"panel carrier off"}, {toneKey(0)}}) {
        deed(port);
    }
    sim_RunUntil(90'000);
    isAtRest();
    port.ask("c");
    port.ask("g010005", 1000);
    recordTones();
    port.ask("d012349-12340", 1900);
    EXPECT_TRUE(tones.starts_with("12349.12340.")) << tones;
    EXPECT_EQ(sysErr_FatalCounter(), 0);
}

}  // namespace

class SelcallByChance : public testing::TestWithParam<unsigned> {};
TEST_P(SelcallByChance, AlwaysEndsInReceive) {
    const unsigned seed = sim_Asked("SEED", GetParam());
    const auto change = [seed](Personality& pages) {
        for (const uint32_t field : {profile_waitForAnswer, profile_retries, profile_repliesOn,
                                     profile_repliesToIndividual}) {
            pages.set(field, CALLS_PROFILE, 0, seed % 2);
        }
        setReply(pages);
        pages.set(profile_waitsForFreeChannel, CALLS_PROFILE, 0, seed / 2 % 2);
        pages.set(channel_busyLockout, SELECTIVE, 0, seed / 4 % 2);
    };
    sim_Fleet({{[seed] { fumble(2 * seed); }, change}, {[seed] { fumble(2 * seed + 1); }, change}},
              seed);
}
INSTANTIATE_TEST_SUITE_P(Seeds, SelcallByChance, testing::Values(1u, 4u, 7u));
