// Short messages, texts and streams of bytes between radios, by the modem of analog channels.
#include <gtest/gtest.h>

#include "cp/transmit/txRequest.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/userChannel.h"
#include "pers/interface/textMessages.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/directory.h"
#include "settings/dmrChannels.h"
#include "settings/links.h"
#include "settings/profiles.h"

#include "pers/interface/dialMessages.h"
#include "sim/board/buttons.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/wordModem.h"
#include "sim/sim.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/portScript.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simController.h"
#include "trunking/codewords/mptCodeword.h"

using namespace std::string_literals;

namespace {

const std::string HELLO = "s0F00002002Hello", HAS_HELLO = "r14000FF sHello", ARRIVED = "p1D1";

}  // namespace

TEST(ShortData, ReachesItsAddressAndIsAcknowledged) {
    const std::string usual(32, 'u'), longest(128, 'l');
    sim_PlayScript({
        {{{HELLO}}, 1500, {ARRIVED, HAS_HELLO, ""}},
        {{{}, {"s0500002001Hello"}}, 1500, {HAS_HELLO, ARRIVED, ""}},
        {{{"s050000200*All"}}, 1500, {"", "r14010FF sAll", "r14010FF sAll"}},
        {{{"s0500002002K"}}, 1500, {ARRIVED, "r14000FF sK", ""}},
        {{{"s0500002002On my way"}}, 1500, {ARRIVED, "r14000FF sOn my way", ""}},
        {{{"s0500002002912345678"}}, 1500, {ARRIVED, "r14000FF s912345678", ""}},
        {{{"s0F00002009Hello"}}, 10000, {"", "", ""}},
        {{{HELLO}}, 400, {"e005 p1D0", "", ""}},  // while another is under way
        {{{"s0500002003" + usual}}, 1500, {ARRIVED, "", "r14000FF s" + usual}},
        {{{"s0500002003" + usual + "x"}}, 500, {"e003", "", ""}},
        {{{"a0520400002003" + longest}}, 3000, {ARRIVED, "", "r14000FF s" + longest}},
        {{{"a0530400002003Hello"}}, 500, {"p02", "", ""}},  // no such format
        {{{HELLO}}, 1500, {ARRIVED, HAS_HELLO, ""}},
    });
}

TEST(ShortData, IsNotAcknowledgedByTheAnswerToSomebodyElse) {
    sim_PlayScript({
        {{{"s0F00002009Hello"}}, 2000, {}},  // nobody has that number
        {{{}, {}, {HELLO}}, 2000, {"", HAS_HELLO, ARRIVED}},
        {{{}, {}, {"s0500002002Hi"}}, 2000, {"", "r14000FF sHi", ARRIVED}},
        {{}, 7000, {"p1D0"}},
        {{{HELLO}}, 1500, {ARRIVED, HAS_HELLO, ""}},
    });
}

// Nobody has that number, and the radio would wait for 10 s.
TEST(ShortData, AnAnswerThatDoesNotComeHoldsUpNeitherChoicesNorCalls) {
    const std::string toNobody = "s0F00002009Hello", alarm = "r021100912346 p00";
    const ScriptDeed anotherChannel = [] { EXPECT_EQ(pers_GetUserChannel(), ChannelEntry{3}); };
    sim_PlayScript({
        {{{toNobody}}, 1500, {}},
        {{{"g3"}}, 1000, {"p1D0"}},
        {{{anotherChannel, "g5"}, {"g5"}}, 1000, {}},
        {{{toNobody}}, 1500, {}},
        {{{}, {"f20"}}, 3000, {alarm, "p03"}},
    });
    sim_PlayScript({
        {{{"g5"}, {"g5"}, {"g5"}}, 500, {}},
        {{{toNobody}}, 1500, {}},
        {{{}, {"d012345-12346"}}, 10'000, {"r00000FF12346 p1D0", "", "r00030FF12345-12346"}},
        {{{"s0500002003Hi"}}, 1500, {ARRIVED, "", "r14000FF sHi"}},
    });
    sim_PlayScript({
        {{{"g5"}, {"g5"}, {"g5"}}, 500, {}},
        {{{toNobody}}, 1500, {}},
        {{{"d012347-12345"}}, 3500, {"p1D0", "r00030FF12347-12345", "r00000FF12345"}},
    });
}

TEST(ShortData, WaitsWhileSomebodyTalksUnlessItsSenderCallsOrLeavesTheChannel) {
    sim_PlayScript({
        {{{}, {}, {"f91"}}, 1000, {"", "", "p07"}},
        {{{HELLO}}, 1000, {}},
        {{{"c"}}, 2000, {}},  // there is no call to end
        {{{}, {}, {"f90"}}, 4000, {ARRIVED, HAS_HELLO, "p08"}},
        {{{"f91"}}, 1000, {"p07"}},
        {{{HELLO}}, 8000, {}},
        {{{"f90"}}, 4000, {"p08 " + ARRIVED, HAS_HELLO, ""}},
        {{{}, {}, {"f91"}}, 1000, {"", "", "p07"}},
        {{{HELLO}}, 1000, {}},
        {{{"g3"}}, 500, {"p02"}},
        {{{"f91"}}, 500, {"p07"}},
        {{{"f90"}, {}, {"f90"}}, 4000, {"p08", "", "p08"}},
        {{{"g5"}, {"g5"}, {"g5"}}, 500, {}},
        {{{}, {}, {"f91"}}, 1000, {"", "", "p07"}},
        {{{HELLO}}, 1000, {}},
        {{{"d012346"}}, 500, {"p02"}},
        {{{}, {}, {"f90"}}, 500, {"", "", "p08"}},
    });
}

TEST(ShortData, CoversNothingThatComesAsItIsAskedFor) {
    const std::string hasHowdy = " r14000FF sHowdy";
    sim_PlayScript({
        {{{HELLO}}, 400, {}},
        {{{}, {"s0F00002001Howdy"}}, 5000, {ARRIVED + hasHowdy, HAS_HELLO + " " + ARRIVED}},
        {{{"g5"}, {"g5"}}, 500, {}},
        {{{}, {"f20"}}, 1100, {"", "p03"}},
        {{{HELLO}}, 1500, {"r021100912346 p00"}},
    });
}

TEST(ShortData, WaitsForTheColleagueAtWhomTheScanHasStopped) {
    sim_PlayScript({
        {{{"g040011"}, {"g1"}, {"g1"}}, 500, {}},
        {{{}, {}, {"f91"}}, 1000, {"", "", "p07"}},
        {{{HELLO}}, 2000, {}},
        {{{}, {}, {"f90"}}, 4000, {ARRIVED, HAS_HELLO, "p08"}},
    });
}

TEST(ShortData, GoesOutBesideACallForHelpButNeverOverItsSpeech) {
    const std::string alarm = "r021100912347 p00";
    sim_PlayScript({
        {{{"g5"}, {"g5"}, {"g5"}}, 500, {}},
        {{{}, {}, {"f20"}}, 5000, {alarm, alarm, "p03"}},
        {{{HELLO}}, 2000, {ARRIVED, HAS_HELLO, ""}},
        {{}, 34'000, {alarm + " " + alarm, alarm + " " + alarm, ""}},  // his microphone is open
        {{{HELLO}}, 8000, {}},
        {{}, 4000, {ARRIVED, HAS_HELLO, ""}},
    });
}

// Nobody has that number, and its answer is awaited as the first one calls for help.
TEST(ShortData, DoesNotHideThatAnotherColleagueNeedsHelpToo) {
    const std::string first = "r021100912346 p00", second = "r021100912347 p00";
    const auto otherIsShown = [] { EXPECT_EQ(simPanel_Text(), "12347 / Emergency / Clear"); };
    sim_PlayScript({
        {{{"g5"}, {"g5"}, {"g5"}}, 500, {}},
        {{{"s0F00002009Hello"}}, 500, {}},
        {{{}, {"f20"}}, 4000, {first, "p03", first}},
        {{{}, {"f22"}}, 8000, {"p1D0", "p04 p3A", ""}},
        {{{}, {}, {"f20"}}, 3500, {second, second, "p03"}},
        {{{otherIsShown}}, 100, {}},
    });
}

TEST(ShortData, HardlyWaitsForNoiseOrForACarrierThatStays) {
    const std::string on = "panel carrier 440.1 -100", off = "panel carrier off";
    const ScriptDeed noise = [] {
        for (int i = 0; i < 24; i++) {
            panel_Do("carrier 440.1 -100");
            sim_RunFor(300);
            panel_Do("carrier off");
            sim_RunFor(200);
        }
    };
    const ScriptDeed amidIt = [] { sim_RunFor(1000); };
    sim_PlayScript({
        {{{}, {}, {on}}, 1000, {}},
        {{{HELLO}}, 7500, {ARRIVED, HAS_HELLO, ""}},
        {{{HELLO}}, 7500, {ARRIVED, HAS_HELLO, ""}},
        {{{}, {}, {off}}, 2000, {}},
        {{{amidIt, HELLO}, {}, {noise}}, 13'000, {ARRIVED, HAS_HELLO, ""}},
    });
}

TEST(ShortData, MayBeAnsweredByAnotherWhileItsAcknowledgementIsDue) {
    for (const uint32_t answersMs : {500, 540, 570}) {
        SCOPED_TRACE(answersMs);
        sim_PlayScript({
            {{{HELLO}}, answersMs, {"", HAS_HELLO, ""}},
            {{{}, {"s0F00002001Hi"}}, 4000, {ARRIVED + " r14000FF sHi", ARRIVED, ""}},
        });
    }
}

TEST(ShortData, StillArrivesAfterTalksAndOnOtherChannels) {
    const auto leadIn = [](Personality& pages) {
        pages.set(ports_leadIn, 0, 0, 60);
        for (const uint16_t channel : {1, 3, 5})
            pages.set(channel_busyLockout, channel, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
    };
    sim_PlayScript(
        {
            {{{}, {"f91"}}, 1000, {"", "p07", ""}},
            {{{}, {"f90"}}, 1000, {"", "p08", ""}},
            {{{HELLO}}, 2000, {ARRIVED, HAS_HELLO, ""}},
            {{{"g3"}, {"g3"}}, 500, {}},  // with a tone
            {{{HELLO}}, 2000, {ARRIVED, HAS_HELLO, ""}},
            {{{"g5"}, {"g5"}, {"g5"}}, 500, {}},
            {{{"d012346"}}, 3000, {}},
            {{{}, {}, {HELLO}}, 2000, {"", HAS_HELLO, ARRIVED}},
            {{{HELLO}}, 2000, {ARRIVED, HAS_HELLO, ""}},  // amid its own call
        },
        leadIn);
}

// A call of the radio's is over when nobody has talked for 30 s, whatever computers send meanwhile.
TEST(ShortData, GoesOutBehindASelectiveCallThoughOthersWriteOn) {
    const ScriptDeed writes = "s0F00002003Hello";
    sim_PlayScript({
        {{{"g5"}, {"g5"}, {"g5"}}, 500, {}},
        {{{}, {}, {"d012345-12347"}}, 3000, {"r00000FF12347", "r00030FF12345-12347", ""}},
        {{{"c"}}, 500, {"p00"}},
        {{{"f91"}}, 1000, {"p07"}},
        {{{"f90"}, {writes}}, 15'000, {"p08", ARRIVED, HAS_HELLO}},
        {{{}, {writes}}, 17'000, {"p3A", ARRIVED, HAS_HELLO + " p3A"}},
        {{{HELLO}}, 3000, {ARRIVED, HAS_HELLO, ""}},
    });
}

// Where people talk on, that call isn't over for long.
TEST(ShortData, GoesOutAmidASelectiveCallInAPauseOfSpeech) {
    const std::string both = HAS_HELLO + " " + HAS_HELLO;
    sim_PlayScript({
        {{{"g5"}, {"g5"}, {"g5"}}, 500, {}},
        {{{}, {}, {"d012345-12347"}}, 3000, {"r00000FF12347", "r00030FF12345-12347", ""}},
        {{{"c"}}, 500, {"p00"}},
        {{{}, {"f91"}}, 1000, {"", "p07", ""}},
        {{{HELLO}, {}, {HELLO}}, 1000, {}},
        {{{}, {"f90"}}, 8000, {ARRIVED, "p08 " + both, ARRIVED}},
    });
}

// Behind it the scan finds whoever talks on its priority channel, as before.
TEST(ShortData, GoesOutAmidASelectiveCallOnAScan) {
    const auto scansSelective = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SELECTIVE, SIMPLEX});
        scene_SetPriority(pages, LIST_WATCH, SIMPLEX);
    };
    const ScriptDeed scans = [] { scene_StartScan(LIST_WATCH); };
    sim_PlayScript(
        {
            {{{scans}, {"g5"}, {"g1"}}, 1000, {}},
            {{{}, {"d012345-12346"}}, 3000, {"r00000FF12346", "", ""}},
            {{{"c"}}, 500, {"p00"}},
            {{{HELLO}}, 2000, {ARRIVED, HAS_HELLO}},
            {{{}, {"f91"}}, 1000, {"", "p07"}},
            {{{HELLO}}, 1000, {}},
            {{{}, {}, {"f91"}}, 3000, {"", "", "p07"}},
            {{{}, {"f90"}}, 4000, {ARRIVED + " p3A", "p08 " + HAS_HELLO}},
        },
        scansSelective);
}

TEST(ShortData, AmidTheUsersOwnSelectiveCallKeepsHimFromNoOtherChannel) {
    const ScriptDeed turnsKnob = [] { panel_Do("selector 2"); };
    sim_PlayScript({
        {{{"g5"}, {"g5"}}, 500, {}},
        {{{"d012346-12345"}}, 3000, {"", "r00000FF12345"}},
        {{{HELLO}}, 250, {}},
        {{{turnsKnob}}, 3000, {"p1D1 p3A", HAS_HELLO}},  // the call is over
    });
}

// It stands for 30 s behind the last word.
TEST(ShortData, GoesOutAmidACallByDtmf) {
    const ScriptDeed turnsKnob = [] { panel_Do("selector 2"); };
    sim_PlayScript({
        {{{"d1123", HELLO}}, 4000, {ARRIVED, HAS_HELLO}},
        {{{}, {"f91"}}, 1000, {"", "p07"}},
        {{{HELLO}}, 1000, {}},
        {{{}, {"f90"}}, 4000, {ARRIVED, "p08 " + HAS_HELLO}},
        {{{HELLO}}, 250, {}},
        {{{turnsKnob}}, 3000, {"p1D1 p3A", HAS_HELLO}},
    });
}

TEST(ShortData, IsAcknowledgedOnceItsSenderHasLeftTheChannel) {
    sim_PlayScript({{{{HELLO}}, 3000, {ARRIVED, HAS_HELLO, ""}}},
                   [](Personality& pages) { pages.set(ports_tailOut, 0, 0, 300); });
}

TEST(ShortData, ATextThatTheFullCallLogTurnsAwayIsAcknowledgedOnlyIfAControllerGetsIt) {
    const auto text = [](char letter) { return "a0520400002002" + std::string(128, letter); };
    const auto hasText = [](char letter) { return "r14000FF s" + std::string(128, letter); };
    sim_PlayScript({
        {{{text('a')}}, 3000, {ARRIVED, hasText('a'), ""}},
        {{{text('b')}}, 3000, {ARRIVED, hasText('b'), ""}},
        {{{text('c')}}, 12'000, {"p1D0", hasText('c'), ""}},
        {{{text('b')}}, 3000, {ARRIVED, hasText('b'), ""}},  // takes its own place
        {{{}, {"i00"}}, 500, {}},
        {{{text('c')}}, 3000, {ARRIVED, hasText('c'), ""}},
    });
    const std::string came = "r14000FF";
    sim_PlayScript(
        {
            {{{text('a')}}, 3000, {ARRIVED, came, ""}},
            {{{text('b')}}, 3000, {ARRIVED, came, ""}},
            {{{}, {"i00"}}, 500, {}},
            {{{text('c')}}, 12'000, {"p1D0", came, ""}},  // he may never ask for it
            {{{}, {"q1"}}, 500, {"", "s" + std::string(128, 'c'), ""}},
            {{{text('d')}}, 3000, {ARRIVED, came, ""}},
        },
        [](Personality& pages) { pages.set(ports_reportsMessages, 0, 0, 0); });
}

TEST(ShortData, IsNotLostBeforeItsLeadInIsOver) {
    const auto answersSoon = [](Personality& pages) { pages.set(ports_answerSeconds, 0, 0, 2); };
    sim_PlayScript(
        {
            {{{HELLO}}, 1500, {ARRIVED, HAS_HELLO, ""}},
            {{{"s7F00002002Hello"}}, 5000, {ARRIVED, HAS_HELLO, ""}},  // 2.5 s of it
        },
        answersSoon);
}

namespace {

std::string frameOf(const std::string& bytes, int claimed = -1, uint16_t damage = 0) {
    std::vector<uint16_t> words{static_cast<uint16_t>(claimed < 0 ? bytes.size() : claimed)};
    for (size_t at = 0; at < bytes.size(); at += 2) {
        words.push_back(static_cast<uint16_t>(uint8_t(bytes[at]) << 8 | uint8_t(bytes[at + 1])));
    }
    words.push_back(mpt_ComputeCodewordChecksum(words.data(), words.size()));
    words[words.size() / 2] ^= damage;
    std::string frame = "\x3B\x28";
    for (uint16_t word : words) frame += {static_cast<char>(word >> 8), static_cast<char>(word)};
    return frame;
}

std::string messageOf(char code, size_t size, const std::string& payload) {
    return "s"s + code + static_cast<char>(size) + "\0\1"s + "0000200*" + payload;
}

// Inside a frame that is too long for any receiver.
void transmit(const std::string* words) {
    static constexpr ChannelUserOps nobody{};
    cpReq_SendBlock40(0, nobody, false,
                      {.bytes = reinterpret_cast<const uint8_t*>(words->data()),
                       .size = static_cast<uint16_t>(words->size()),
                       .leadMs = 100},
                      TX_KIND_DATA, false);
}

}  // namespace

TEST(ShortData, TrustsNothingThatComesOverTheAir) {
    const std::string part(33, 'a'), rest(44, 'b');
    const std::string first = frameOf(messageOf(0x44, 13 + 33 + 44 + 1, part));
    const std::string middle = frameOf("sE" + rest), last = frameOf("sEc");
    struct Case {
        const char* what;
        std::string words;
        std::string payload;
    };
    std::vector<Case> cases = {
        {"whole", first + middle + last, part + rest + "c"},
        {"a damaged word", first + frameOf("sE" + rest, -1, 0x100) + middle + last, ""},
        {"no beginning", middle + last, ""},
        {"no end", first + middle, ""},
        {"the end, in another transmission", last, ""},
        {"more than it has said", first + middle + middle, ""},
        {"less than a head", frameOf(messageOf(0x42, 7, "abc")), ""},
        {"a cut head", frameOf("sB\x0E\0"s), ""},
        {"too long for its type", frameOf(messageOf(0x42, 46, part)), ""},
        {"too long for any", frameOf(messageOf(0x44, 255, part)) + middle + middle + middle, ""},
        {"an empty frame, a length of 47", frameOf("") + frameOf(rest + "abc"), ""},
        {"another letter", frameOf("r" + messageOf(0, 16, "abc").substr(1)), ""},
        {"after all that", frameOf(messageOf(0, 16, "abc")), "abc"},
    };
    constexpr uint32_t CASE_MS = 2500;
    const auto send = [&] {
        ScriptedRadio port;
        uint32_t now = SCRIPT_READY_MS;
        for (Case& next : cases) {
            next.words.insert(0, 48, '\xAA');
            osMsg_Call<transmit>(TASK_ID_PERS, &next.words);
            sim_RunUntil(now += CASE_MS);
        }
    };
    const auto receive = [&] {
        ScriptedRadio port;
        uint32_t now = SCRIPT_READY_MS;
        for (const Case& next : cases) {
            EXPECT_EQ(port.heardUntil(now += CASE_MS),
                      next.payload.empty() ? "" : "r14010FF s" + next.payload)
                << next.what;
        }
    };
    sim_Fleet({{send}, {receive}});
}

TEST(Texts, AreNotAcknowledgedWhereTheSettingsForbidIt) {
    sim_PlayScript({{{{HELLO}}, 12'000, {"p1D0", HAS_HELLO, ""}}},
                   [](Personality& pages) { pages.set(ports_answers, 0, 0, 0); });
}

TEST(Texts, GoAsShortMessagesAndTheirSenderHearsHowItWent) {
    constexpr uint16_t SIMPLEX = 1, SELECTIVE = 5, ANALOG = 1;  // two channels and a profile
    const auto withTexts = [](Personality& pages) {
        pages.set(profile_textAllowed, ANALOG, 0, 1);
        pages.set(profile_textKind, ANALOG, 0, PROFILE_TEXT_KIND_OWN_FRAMES);
        pages.set(ports_sendsIdentity, 0, 0, 1);
        pages.set(ports_takesIdentity, 0, 0, 1);
        pages.set(ports_leadIn, 0, 0, 20);
        pages.set(ports_answerSeconds, 0, 0, 3);
    };
    const std::string greeting = "Grüße " + std::string(100, 'x');
    const struct {
        ChannelEntry channel;
        TextAddressKind to;
        uint32_t number;
        std::string text;
        TextOutcome outcome;
        uint32_t reason;
        std::string received;
    } cases[] = {
        {SIMPLEX, TEXT_TO_NUMBER, 2002, greeting, TEXT_DELIVERED, 0,
         "1 00002001>00002002 " + greeting},
        {SIMPLEX, TEXT_TO_NUMBER, 2009, "lost", TEXT_REFUSED, TEXT_NO_ANSWER, ""},
        {SELECTIVE, TEXT_TO_NUMBER, 2002, "not here", TEXT_REFUSED, TEXT_NOT_OFFERED, ""},
        {SIMPLEX, TEXT_TO_NUMBER, 2002, std::string(129, 'x'), TEXT_REFUSED, TEXT_FAILED, ""},
        {SIMPLEX, TEXT_TO_ALL, 0, "all", TEXT_SENT, 0, "3 00002001>******** all"},
        {SIMPLEX, TEXT_TO_NUMBER, 2002, "no \xFF text", TEXT_REFUSED, TEXT_NO_ADDRESS, ""},
    };
    constexpr uint32_t CASE_MS = 4000;
    const auto send = [&] {
        ScriptedRadio port;
        std::vector<std::pair<uint32_t, uint32_t>> results;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (const auto* is = sim_As<TextResult>(body))
                results.emplace_back(is->outcome, is->reason);
        });
        uint32_t now = SCRIPT_READY_MS;
        for (const auto& next : cases) {
            TextSendRequest request{.channel = next.channel,
                                    .addressKind = next.to,
                                    .subject = TEXT_BY_CHANNEL,
                                    .number = next.number};
            request.text.length = static_cast<uint16_t>(next.text.copy(request.text.text, 160));
            pers_PostFor(REQUESTER_UI, request);
            sim_RunUntil(now += CASE_MS);
            EXPECT_EQ(std::exchange(results, {}), (decltype(results){{next.outcome, next.reason}}))
                << next.text;
        }
        EXPECT_EQ(sim_NewErrors(), "353(0x3,0x0) ");  // of the damaged one
    };
    const auto receive = [&] {
        ScriptedRadio port;
        std::string received;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (const auto* text = sim_As<TextReceived>(body)) {
                received += std::to_string(text->addressee) + " " + text->sender.shortName.text +
                            ">" + text->receiver.shortName.text + " " + text->text.text;
            }
        });
        uint32_t now = SCRIPT_READY_MS;
        for (const auto& next : cases) {
            sim_RunUntil(now += CASE_MS);
            EXPECT_EQ(std::exchange(received, ""), next.received);
        }
    };
    sim_Fleet({{send, withTexts}, {receive, withTexts}});
}

TEST(Texts, GoAsDatagramsOnDmrChannels) {
    constexpr uint16_t DMR_DIRECT = 6, DMR = 3;  // a channel and its profile
    const auto send = [] {
        std::string told;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (const auto* is = sim_As<TextResult>(body)) {
                told += std::to_string(is->outcome) + "." + std::to_string(is->reason);
            }
        });
        const struct {
            uint32_t group;
            std::string text;
            const char* told;
        } cases[] = {{101, "", "5.10"}, {0xFFFCE0, "a", "5.10"}, {101, "Grüße", "3.0"}};
        for (const auto& next : cases) {
            TextSendRequest request{
                .channel = DMR_DIRECT, .addressKind = TEXT_TO_GROUP, .number = next.group};
            request.text.length = static_cast<uint16_t>(next.text.copy(request.text.text, 160));
            pers_PostFor(REQUESTER_UI, request);
            sim_RunFor(3000);
            EXPECT_EQ(std::exchange(told, ""), next.told) << next.group << " " << next.text;
        }
    };
    Personality pages = pages_Default();
    pages.set(profile_textAllowed, DMR, 0, 1);
    pages.set(profile_textKind, DMR, 0, PROFILE_TEXT_KIND_IP);
    EXPECT_TRUE(sim_WithNewRadio(pages, send));
}

TEST(Texts, WaitForTheirTurnAlsoWhenTheUserTalksMeanwhile) {
    constexpr uint16_t SIMPLEX = 1, ANALOG = 1;
    const auto withTexts = [](Personality& pages) {
        pages.set(profile_textAllowed, ANALOG, 0, 1);
        pages.set(profile_textKind, ANALOG, 0, PROFILE_TEXT_KIND_OWN_FRAMES);
    };
    const auto send = [] {
        ScriptedRadio port;
        sim_RunUntil(SCRIPT_READY_MS);
        simDmr_SendText(SIMPLEX, 2009, "lost");  // its answer never comes
        simDmr_SendText(SIMPLEX, 2002, "next");
        sim_RunFor(1500);
        buttons_Talk(true);
        sim_RunFor(1000);
        buttons_Talk(false);
        sim_RunFor(12'000);
    };
    const auto receive = [] {
        ScriptedRadio port;
        std::string received;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (const auto* text = sim_As<TextReceived>(body)) received += text->text.text;
        });
        sim_RunUntil(SCRIPT_READY_MS + 14'000);
        EXPECT_EQ(received, "next");
    };
    sim_Fleet({{send, withTexts}, {receive, withTexts}});
}

// It opens a gate, say.
TEST(Texts, OfTheSettingsTellTheirSenderWhetherTheyHaveArrived) {
    constexpr uint16_t ANALOG = 1;
    const auto opensGate = [](Personality& pages) {
        pages.set(profile_textAllowed, ANALOG, 0, 1);
        pages.set(profile_textKind, ANALOG, 0, PROFILE_TEXT_KIND_OWN_FRAMES);
        pages.set(profile_textMode, ANALOG, 0, 2);  // to codes
        pages.set(profile_remoteList, ANALOG, 0, 1);
        pages.set(remoteFunction_key, 0, 0, 1);
        pages.set(remoteFunction_text, 0, "Open the gate");
        pages.set(preset_sends, 0, 0, PRESET_SENDS_FUNCTION);
        pages.set(entry_preset, 0, 0, 0);
        pages.set(entry_code, 0, 0, 0);
        pages.set(entryCode_code, 0, "00002002");
    };
    const auto sends = [](const char* shown) {
        return [=] {
            sim_StartRadio();
            sim_RunUntil(3000);
            user_Chooses("Contacts/Base/Call");
            EXPECT_TRUE(simPanel_WaitFor(shown, 15'000)) << simPanel_Text();
        };
    };
    const auto gate = [] {
        sim_StartRadio();
        sim_RunUntil(10'000);
        EXPECT_NE(simPanel_Text().find("Open the gate"), std::string::npos);
    };
    sim_Fleet({{sends("Delivered"), opensGate}, {gate, opensGate}});
    sim_Fleet({{sends("Could not send"), opensGate}});
}

// Its channel is refused as long as the carrier of the speech still stands.
TEST(Texts, AskedForWhileTheUserTalksFollowHisSpeech) {
    constexpr uint16_t DMR_DIRECT = 6, DMR = 3;  // a channel and its profile
    const auto withTexts = [](Personality& pages) {
        pages.set(powerUp_channel, 0, 0, DMR_DIRECT);
        pages.set(profile_textAllowed, DMR, 0, 1);
        pages.set(profile_textKind, DMR, 0, PROFILE_TEXT_KIND_IP);
    };
    const auto talk = [] {
        ScriptedRadio port;
        sim_RunUntil(SCRIPT_READY_MS);
        buttons_Talk(true);
        sim_RunFor(500);
        simDmr_SendText(DMR_DIRECT, 2002, "during");
        sim_RunFor(500);
        buttons_Talk(false);
        sim_RunFor(4000);
        buttons_Talk(true);
        sim_RunFor(1000);
        buttons_Talk(false);
        sim_RunFor(1000);
        buttons_Talk(true);  // the same call goes on
        sim_RunFor(500);
        simDmr_SendText(DMR_DIRECT, 2002, "again");
        sim_RunFor(500);
        buttons_Talk(false);
        sim_RunFor(5000);
        buttons_Talk(true);
        sim_RunFor(1000);
        buttons_Talk(false);
        simDmr_SendText(DMR_DIRECT, 2002, "behind");
        sim_RunFor(4000);
    };
    const auto listen = [] {
        ScriptedRadio port;
        std::string received;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (const auto* text = sim_As<TextReceived>(body)) received += text->text.text + " "s;
        });
        sim_RunUntil(SCRIPT_READY_MS + 18'000);
        EXPECT_EQ(received, "during again behind ");
    };
    sim_Fleet({{talk, withTexts}, {listen, withTexts}});
}

TEST(TransparentData, CarriesAnyBytesBothWaysUntilTheEscape) {
    std::string stream;
    for (size_t i = 0; i < 512; i++) stream += static_cast<char>(i * 7);
    const auto enter = [](ScriptedRadio& port) {
        port.ask("t+");
        sim_RunUntil(3000);
        port.written.clear();
    };
    const auto first = [&] {
        ScriptedRadio port;
        enter(port);
        port.type(stream);
        sim_RunUntil(12'500);
        EXPECT_EQ(std::exchange(port.written, ""), "a+++b");
        port.type("+++");
        sim_RunUntil(15'500);
        EXPECT_EQ(port.written, "\r.");
        EXPECT_EQ(port.ask("q81"), "q08012001");
    };
    const auto second = [&] {
        ScriptedRadio port;
        enter(port);
        sim_RunUntil(8000);
        EXPECT_EQ(std::exchange(port.written, ""), stream);
        port.type("a");
        sim_RunFor(500);
        port.type("+++");  // no escape: the pause before it is too short
        sim_RunFor(2500);
        port.type("b");
        sim_RunUntil(15'500);
    };
    sim_Fleet({{first}, {second}});
}

TEST(TransparentData, GoOnAfterSomeThatWereRefused) {
    const auto polite = [](Personality& pages) { pages.set(channel_busyLockout, 1, 0, 1); };
    const auto writer = [] {
        ScriptedRadio port;
        port.ask("t+");
        sim_RunUntil(4000);
        port.type("while another one talks");
        sim_RunUntil(7000);
        port.type("behind him");
        sim_RunUntil(10'000);
        port.written.clear();
        port.type("+++");
        sim_RunUntil(13'000);
        EXPECT_EQ(port.written, "\r.");
    };
    const auto reader = [] {
        ScriptedRadio port;
        port.ask("t+");
        sim_RunUntil(3500);
        port.written.clear();
        buttons_Talk(true);
        sim_RunUntil(6000);
        buttons_Talk(false);
        sim_RunUntil(9000);
        EXPECT_EQ(port.written, "behind him");
        sim_RunUntil(13'000);
    };
    sim_Fleet({{writer, polite}, {reader}});
}

namespace {

void addLinks(Personality& pages) {
    for (uint32_t record : {1, 2}) {
        pages.set(dataLink_driver, record, 0,
                  record == 1 ? DATA_LINK_DRIVER_FRAMED : DATA_LINK_DRIVER_SLOTTED);
        pages.set(dataLink_syncWord, record, 0, 0xB433);
        pages.set(dataLink_slot, record, 0, 20);
    }
    pages.set(dataLink_frameLength, 1, 0, 5);
    pages.set(dataLink_scramble, 1, 0, 1);
    pages.set(dataLink_leadInMs, 1, 0, 100);
    pages.set(dataLink_idleSeconds, 1, 0, 5);
}

}  // namespace

TEST(DataConnection, CarriesBlocksAndGivesTheModemBack) {
    const std::string open = "p220100 p22010B", sent = "p220107 p220108", left = "p22010C";
    sim_PlayScript(
        {
            {{{"z019"}}, 500, {"p221902", "", ""}},  // no such record
            {{{"z001"}, {"z001"}}, 500, {open, open, ""}},
            {{{"z1010123456789"}}, 1000, {sent, "z0123456789", ""}},
            {{{"z10101234567"}}, 500, {"p220107 p220109", "", ""}},  // too short
            {{{HELLO}}, 500, {"e005", "", ""}},
            {{{}, {"z101FFFFFFFFFF"}}, 1000, {"zFFFFFFFFFF", sent, ""}},
            {{}, 2000, {left, left, ""}},
            {{{"z1010123456789"}}, 1000, {"p220107 p22010B p220108", "", ""}},
            {{{"z201"}, {"z201"}}, 500, {left + " p220105", "p220105", ""}},
            {{{HELLO}}, 1500, {ARRIVED, HAS_HELLO, ""}},
        },
        addLinks);
}

TEST(DataConnection, SendsABlockThatComesAsItsIdleTimeEnds) {
    Personality pages = pages_Default();
    addLinks(pages);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        SimController port;
        for (uint32_t idleMs = 4700; idleMs < 5000; idleMs += 20) {
            port.ask("z001", idleMs);
            const std::string told = port.ask("z1010123456789", 1000);
            EXPECT_NE(told.find("p220108"), told.npos) << idleMs << ": " << told;
            EXPECT_NE(told.find("p22010C"), told.npos) << idleMs << ": " << told;
            port.ask("z201", 500);
        }
    }));
}

TEST(DataConnection, IsHeardAtTheSecondOutputUntilItEnds) {
    constexpr uint32_t LINE = 5;
    constexpr uint16_t TAP_OF_LINE = 6, TAP_OF_TRANSMITTER = 35;
    Personality pages = pages_Default();
    addLinks(pages);
    pages.set(audioPath_secondLine, 0, 0, LINE);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        const struct {
            const char* command;
            uint16_t tap;
        } steps[] = {
            {"z001", TAP_OF_LINE}, {"z1010123456789", TAP_OF_TRANSMITTER}, {"z201", TAP_OF_LINE}};
        SimController port;
        for (const auto& step : steps) {
            port.ask(step.command, 1000);
            EXPECT_EQ(dspChip_Word(dspChip_Last(28), 0), step.tap) << step.command;
        }
    }));
}

// The base station's modem is quicker than the radios' own, so the test puts its words in.
TEST(DataConnection, AnswersInItsSlotAndRestsBetween) {
    const auto call = [](uint16_t slot, uint16_t damage = 0) {
        Be16 words[7] = {static_cast<uint16_t>(slot << 4), 1, 2, 3, 4, 5};
        words[6] = mpt_Crc16Swapped(words, 12) ^ damage;
        wordModem_Hear(0xB433);
        for (const Be16& word : words) wordModem_Hear(word);
    };
    const auto mobile = [&] {
        ScriptedRadio port;
        port.send("z002");
        EXPECT_EQ(port.heardUntil(2500), "p220200 p22020B");
        call(10);  // ten slots to go
        EXPECT_EQ(port.heardUntil(2900), "p22020C");
        EXPECT_EQ(port.heardUntil(3150), "p22020B");
        port.send("z10200112233445566778899");
        call(19);
        call(20, 1);
        EXPECT_EQ(port.heardUntil(3500), "p220207");
        for (int i = 0; i < 20; i++) call(20);  // it answers once
        EXPECT_TRUE(port.heardUntil(4000).starts_with("z014000010002000300040005"));
    };
    const auto base = [] {
        ScriptedRadio port;
        port.send("f91");
        sim_RunUntil(4000);
    };
    const std::string air = sim_Fleet({{mobile, addLinks}, {base}});
    for (const char* word : {"B433", "0011", "8899"}) {
        EXPECT_NE(air.find("radio 1  440.1000 MHz  word "s + word), std::string::npos) << air;
    }
}

TEST(SendOptions, FollowTheChannelAndRefuseWhatIsNoUnit) {
    const auto dial = [] {
        std::string told;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (const auto* is = sim_As<DialAnswer>(body)) told += std::to_string(is->result);
            if (const auto* is = sim_As<SendRequest>(body)) told += is->text + " "s;
        });
        constexpr uint16_t SIMPLEX = 1, DMR_DIRECT = 6;
        const struct {
            ChannelEntry channel;
            const char* number;
            const char* told;
        } cases[] = {
            {DMR_DIRECT, "0", "12"},
            {DMR_DIRECT, "16776416", "12"},
            {DMR_DIRECT, "12a", "12"},
            {SIMPLEX, "2002", "0"},
            {DMR_DIRECT, "16776415", "16776415 11"},
        };
        for (const auto& next : cases) {
            DialRequest request{.channel = next.channel, .method = 4};
            strcpy(request.text, next.number);
            pers_PostFor(REQUESTER_UI, request);
            sim_RunFor(10);
            EXPECT_EQ(std::exchange(told, ""), next.told) << next.number;
        }
    };
    Personality pages = pages_Default();
    pages.set(profile_userEntries, 3, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, dial));
}
