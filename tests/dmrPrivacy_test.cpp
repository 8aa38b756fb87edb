// Encrypted DMR speech, and the way of its keys into the radio.
#include <algorithm>

#include "cp/task/stunKill.h"
#include "dmr/conventional/dmrMessages.h"
#include "dmr/conventional/dmrPrivacy.h"
#include "pers/interface/networkMessages.h"
#include "pers/interface/scanMessages.h"
#include "platform/osClock.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/dmrSystems.h"
#include "sim/board/panel.h"
#include "sim/board/stateFiles.h"
#include "sim/dsp/dspChip.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simController.h"
#include "sim/testing/simSite.h"
#include "storage/config/dbGet.h"

namespace {

auto withKey(uint8_t keyId, size_t octets = sizeof SIM_DMR_KEY) {
    return [=](Personality& pages) {
        pages.set(privacy_on, SIM_DMR_SETTINGS, 0, 1);
        pages.set(privacy_hearsClear, SIM_DMR_SETTINGS, 0, 1);
        simDmr_PutKey(pages, keyId, octets);
    };
}

bool takeKeys() {
    const bool taken = simDmr_ImportKeys();
    dmrConv_PostPrivacyChannel(dbGet_ChannelOfEntry(SIM_DMR_DIRECT));
    dmrData_PostModeByte(true);
    return taken;
}

void expectHeard(bool encrypted, bool clear) {
    bool heard = false;
    for (uint32_t ms = 3000; ms < 4600; ms += 10) heard |= simDmr_HearsAt(ms);
    EXPECT_EQ(heard, encrypted);
    EXPECT_EQ(simDmr_HearsAt(5600), clear);
}

bool isKeyOnFlash() {
    const uint8_t* chip = stateFiles_Map(STATE_NOR);
    const uint8_t* end = chip + stateFiles_Size(STATE_NOR);
    return std::search(chip, end, std::begin(SIM_DMR_KEY), std::end(SIM_DMR_KEY)) != end;
}

}  // namespace

TEST(DmrPrivacy, OnlyWhoHasTheKeyHears) {
    const auto talkBothWays = [] {
        ASSERT_TRUE(takeKeys());
        EXPECT_EQ(paramDb_ReadField(privacyKey_key, 0, 0), 0u);  // nobody can read it back
        simDmr_Talk(3000, 4000);
        EXPECT_EQ(memcmp(dspChip_Bytes(dspChip_Last(110), 0) + 6, SIM_DMR_KEY, sizeof SIM_DMR_KEY),
                  0);
        sim_RunUntil(4800);
        dmrData_PostModeByte(false);
        simDmr_Talk(5000, 6000);
    };
    const auto listen = [](bool hasKey) {
        return [hasKey] {
            takeKeys();
            expectHeard(hasKey, true);
        };
    };
    const std::string air = sim_Fleet({
        simDmr_Radio(SIM_DMR_DIRECT, talkBothWays, withKey(7)),
        simDmr_Radio(SIM_DMR_DIRECT, listen(true), withKey(7)),
        simDmr_Radio(SIM_DMR_DIRECT, listen(false), withKey(8)),
        simDmr_Radio(SIM_DMR_DIRECT, [] { expectHeard(false, true); }),
    });
    EXPECT_EQ(simDmr_Count(air, "burst 0 in slot 1 211007"), 1u) << air;
}

TEST(DmrPrivacy, OnlyWhoeverIsCalledIsToldThatHisKeyIsMissing) {
    const auto calls = [] {
        ASSERT_TRUE(takeKeys());
        SimController().ask("d72002", 50);
        simDmr_Talk(3000, 5000);
    };
    const auto sees = [](const char* text) {
        return [text] {
            takeKeys();
            sim_RunUntil(4000);
            EXPECT_EQ(simPanel_Text(), text);
        };
    };
    sim_Fleet(
        {simDmr_Radio(SIM_DMR_DIRECT, calls, withKey(7)),
         simDmr_Radio(SIM_DMR_DIRECT, sees("No key for this / call / Clear"), withKey(8)),
         simDmr_Radio(SIM_DMR_DIRECT, sees("DMR direct / Digital / Zones  Menu"), withKey(8))});
}

// As while a fleet changes its keys.
TEST(DmrPrivacy, AScanHearsItsOwnKeyRightBehindAnotherOne) {
    const auto change = [](Personality& pages) {
        withKey(8)(pages);
        scene_SetMembers(pages, LIST_WATCH, {SIM_DMR_DIRECT, WITH_CTCSS});
    };
    const auto scanner = [] {
        takeKeys();
        pers_PostFor(REQUESTER_UI,
                     ScanRequest{.list = LIST_WATCH, .operation = SCAN_REQUEST_START});
        EXPECT_TRUE(simDmr_HearsAt(12'000));
    };
    const auto talks = [](uint32_t fromMs, uint32_t toMs) {
        return [=] {
            ASSERT_TRUE(takeKeys());
            simDmr_Talk(fromMs, toMs);
        };
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, scanner, change),
               simDmr_Radio(SIM_DMR_DIRECT, talks(3000, 6000), withKey(7)),
               simDmr_Radio(SIM_DMR_DIRECT, talks(10'000, 14'000), withKey(8))});
}

// What he hears first is the talker's position, which doesn't say whose call it is.
TEST(DmrPrivacy, WhoComesLateHearsToo) {
    const auto withPosition = [](Personality& pages) {
        withKey(7)(pages);
        pages.set(dmrProfile_locationOn, SIM_DMR_SETTINGS, 0, 1);
    };
    const auto talk = [] {
        ASSERT_TRUE(takeKeys());
        simDmr_Lose([](const AirBurst& burst) {
            constexpr uint8_t CALL = 0x00;
            static bool isLate;
            isLate |= burst.type == BURST_SPEECH && burst.content[0] != CALL;
            return !isLate;
        });
        simDmr_Talk(3000, 6000);
    };
    const auto listen = [] {
        takeKeys();
        EXPECT_TRUE(simDmr_HearsAt(5500));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talk, withPosition),
               simDmr_Radio(SIM_DMR_DIRECT, listen, withKey(7))});
}

// The end of the first speech is lost among the bursts of the second.
TEST(DmrPrivacy, WhoBeginsAsAnotherEndsIsHeard) {
    const auto talks = [](uint32_t fromMs, uint32_t untilMs) {
        return [=] {
            ASSERT_TRUE(takeKeys());
            simDmr_Talk(fromMs, untilMs);
            sim_RunUntil(6500);
        };
    };
    const auto listens = [] {
        takeKeys();
        EXPECT_TRUE(simDmr_HearsAt(6000));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks(3000, 3500), withKey(7)),
               simDmr_Radio(SIM_DMR_DIRECT, talks(3300, 6500), withKey(7)),
               simDmr_Radio(SIM_DMR_DIRECT, listens, withKey(7))});
}

// Only the privacy header and the speech itself tell that another conversation has begun.
TEST(DmrPrivacy, ACallThatMakesWayForOthersLeavesTheDisplayAlsoWhereTheirVoiceHeadersAreLost) {
    const auto calls = [] {
        SimController().ask("d72002", 50);
        simDmr_Talk(3000, 4000);
    };
    const auto isCalled = [] {
        sim_RunUntil(4800);
        EXPECT_EQ(simPanel_Text(), "Call from / Unit 2001 / End");
        sim_RunUntil(6000);
        EXPECT_EQ(simPanel_Text(), "Missed call / Unit 2001 / Clear  Call log");
    };
    const auto talksToOthers = [] {
        ASSERT_TRUE(takeKeys());
        simDmr_Lose([](const AirBurst& burst) { return burst.type == BURST_VOICE_HEADER; });
        simDmr_Talk(5000, 7000);
    };
    const auto ofOthers = [](Personality& pages) {
        withKey(7)(pages);
        pages.set(channel_defaultGroup, SIM_DMR_DIRECT, 0, 3);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, isCalled),
               simDmr_Radio(SIM_DMR_DIRECT, talksToOthers, ofOthers)});
}

TEST(DmrPrivacy, WhoeverTalksOrChoosesSomebodyAmidSpeechHearsTheRestOfIt) {
    const auto talks = [] {
        ASSERT_TRUE(takeKeys());
        simDmr_Talk(3000, 10'000);
    };
    for (const char* choice : {"", "d8102", "d72003"}) {
        SCOPED_TRACE(choice);
        const auto listens = [choice] {
            takeKeys();
            sim_RunUntil(5000);
            if (*choice != '\0') {
                SimController().ask(choice);
            } else {
                simDmr_Talk(5000, 5300);
            }
            EXPECT_TRUE(simDmr_HearsAt(9500)) << audioPage_Text();
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks, withKey(7)),
                   simDmr_Radio(SIM_DMR_DIRECT, listens, withKey(7))});
    }
}

TEST(DmrPrivacy, WhoeverHasTalkedOverSomebodyBehindARepeaterHearsTheRestOfHisSpeech) {
    constexpr uint32_t ENDS_MS = 12'000;
    const SimSite repeater("repeater");
    const auto talks = [](uint32_t fromMs, uint32_t untilMs) {
        return [=] {
            ASSERT_TRUE(takeKeys());
            simDmr_Talk(fromMs, untilMs);
            EXPECT_TRUE(untilMs == ENDS_MS || simDmr_HearsAt(ENDS_MS - 500)) << audioPage_Text();
        };
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, talks(3000, ENDS_MS), withKey(7)),
               simDmr_Radio(SIM_DMR_REPEATER, talks(5300, 7650), withKey(7))});
}

TEST(DmrPrivacy, WhoeverCallsForHelpIsHeardAlsoByThoseWhoHearNoClearSpeech) {
    const auto hearsNoClearSpeech = [](Personality& pages) {
        withKey(7)(pages);
        pages.set(privacy_hearsClear, SIM_DMR_SETTINGS, 0, 0);
    };
    const auto calls = [](const char* key) {
        return [key] {
            ASSERT_TRUE(takeKeys());
            dmrData_PostModeByte(false);
            sim_RunUntil(3000);
            panel_Do((std::string("key ") + key + " down").c_str());
            sim_RunUntil(9000);
        };
    };
    const auto hears = [](bool expected) {
        return [expected] {
            takeKeys();
            EXPECT_EQ(simDmr_HearsAt(8500), expected);
        };
    };
    for (const char* key : {"talk", "emergency"}) {
        SCOPED_TRACE(key);
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls(key), hearsNoClearSpeech),
                   simDmr_Radio(SIM_DMR_DIRECT, hears(*key == 'e'), hearsNoClearSpeech)});
    }
}

TEST(DmrPrivacy, WhoeverSwitchesItOffAmidAClearOverHearsTheRestOfIt) {
    const auto hearsNoClearSpeech = [](Personality& pages) {
        withKey(7)(pages);
        pages.set(privacy_hearsClear, SIM_DMR_SETTINGS, 0, 0);
    };
    const auto talksClear = [] {
        takeKeys();
        dmrData_PostModeByte(false);
        simDmr_Talk(3000, 7000);
    };
    const auto listens = [] {
        takeKeys();
        EXPECT_FALSE(simDmr_HearsAt(4500));
        dmrData_PostModeByte(false);
        EXPECT_TRUE(simDmr_HearsAt(5500));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talksClear, hearsNoClearSpeech),
               simDmr_Radio(SIM_DMR_DIRECT, listens, hearsNoClearSpeech)});
}

TEST(DmrPrivacy, WhoeverCallsForHelpWithoutHisKeyIsHeard) {
    const auto calls = [] {
        EXPECT_FALSE(takeKeys());
        sim_RunUntil(3000);
        panel_Do("key emergency down");
        sim_RunUntil(9000);
    };
    const auto hears = [] {
        takeKeys();
        EXPECT_TRUE(simDmr_HearsAt(8500));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, withKey(7, 4)),
               simDmr_Radio(SIM_DMR_DIRECT, hears, withKey(7))});
}

TEST(DmrPrivacy, WhoeverCallsForHelpHearsAlsoAnAnswerWithoutEncryption) {
    constexpr uint32_t CALLS_MS = 3000, ANSWERS_MS = 16'000, ENDS_MS = 19'000;
    const auto hearsNoClearSpeech = [](Personality& pages) {
        withKey(7)(pages);
        pages.set(privacy_hearsClear, SIM_DMR_SETTINGS, 0, 0);
    };
    const auto calls = [] {
        ASSERT_TRUE(takeKeys());
        sim_RunUntil(CALLS_MS);
        panel_Do("key emergency down");
        EXPECT_TRUE(simDmr_HearsAt(ENDS_MS - 500));
    };
    const auto answers = [] {
        takeKeys();
        dmrData_PostModeByte(false);
        simDmr_Talk(ANSWERS_MS, ENDS_MS);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls, hearsNoClearSpeech),
               simDmr_Radio(SIM_DMR_DIRECT, answers, hearsNoClearSpeech)});
}

TEST(DmrPrivacy, WithoutItsKeyTheRadioSaysNothing) {
    const auto keyTooShort = [] {
        EXPECT_FALSE(takeKeys());
        simDmr_Talk(3000, 4000);
    };
    const auto keyErased = [] {
        EXPECT_TRUE(takeKeys());
        sim_RunFor(100);
        pers_Post(DmrRequest{.operation = DMR_REQUEST_ERASE_KEY});
        simDmr_Talk(3000, 4000);
    };
    const auto keyRefused = [] {
        EXPECT_TRUE(takeKeys());
        static SimEvent refusal{.run = [](SimEvent* event) {
            if (dspChip_Last(110).count == 0)
                return simClock_At(event, simClock_Now() + osClock_MsToRaw(1));
            dspChip_ReportWords(DSP_EVENT_PRIVACY_KEY_TAKEN, 0, 0);
        }};
        refusal.run(&refusal);
        simDmr_Talk(3000, 4000);
    };
    const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, keyTooShort, withKey(7, 4)),
                                       simDmr_Radio(SIM_DMR_DIRECT, keyErased, withKey(7)),
                                       simDmr_Radio(SIM_DMR_DIRECT, keyRefused, withKey(7))});
    EXPECT_EQ(air, "");
}

TEST(DmrPrivacy, WhoeverTalksWithoutAKeyReadsWhyNobodyHearsHim) {
    const auto talks = [] {
        sim_RunUntil(3000);
        buttons_Talk(true);
        sim_RunFor(500);
        EXPECT_EQ(simPanel_Text(), "No key for this / call / Clear");
        buttons_Talk(false);
    };
    const auto withoutKey = [](Personality& pages) {
        pages.set(privacy_on, SIM_DMR_SETTINGS, 0, 1);
    };
    EXPECT_EQ(sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks, withoutKey)}), "");
}

// The key stands in the radio's store, which the thief has.
// As a call is cleared while its key loads, and PTT pressed at once.
TEST(DmrPrivacy, AKeyIsLoadedAlsoWhereItsFormerLoadHasJustBeenGivenUp) {
    static std::string loaded;
    const auto ask = [] {
        const auto request = [](void (*done)(bool loaded, uint32_t)) {
            uint8_t keyId, algorithm;
            EXPECT_TRUE(dmrConv_RequestTxKey(&keyId, &algorithm, done));
        };
        request([](bool isLoaded, uint32_t) { loaded += isLoaded ? "first " : "no first "; });
        dmrConv_PrivacyEnd(DMR_PRIVACY_TRANSMIT);
        request([](bool isLoaded, uint32_t) { loaded += isLoaded ? "second " : "no second "; });
    };
    sim_Fleet({simDmr_Radio(
        SIM_DMR_DIRECT,
        [&] {
            ASSERT_TRUE(takeKeys());
            osMsg_PostCall(TASK_ID_CP, ask);
            sim_RunFor(100);
            EXPECT_EQ(loaded, "second ");
        },
        withKey(7))});
}

TEST(DmrPrivacy, AKilledRadioLosesItsMarkedKeyForGood) {
    const std::optional<ParamField> marks[] = {
        {}, {privacy_eraseOnKill}, {trunkPrivacy_eraseOnKill}};
    for (const auto& mark : marks) {
        SCOPED_TRACE(&mark - marks);
        const bool isMarked = mark.has_value();
        const auto killAndRevive = [isMarked] {
            ASSERT_TRUE(takeKeys());
            sim_RunFor(500);
            EXPECT_TRUE(isKeyOnFlash());
            radioSvc_SetStunKillState(RADIO_KILLED, STUNNED_ON_CHANNEL);
            sim_RunFor(500);
            EXPECT_EQ(isKeyOnFlash(), !isMarked);
            radioSvc_SetStunKillState(RADIO_ENABLED, STUNNED_ON_CHANNEL);
            sim_RunUntil(3000);
            simDmr_Talk(3000, 4000);
        };
        const auto marked = [mark](Personality& pages) {
            withKey(7)(pages);
            pages.set(trunkPrivacy_on, SIM_DMR, 0, 1);
            const bool isTrunked = mark == trunkPrivacy_eraseOnKill;
            if (mark) pages.set(*mark, isTrunked ? uint32_t{SIM_DMR} : SIM_DMR_SETTINGS, 0, 1);
        };
        const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, killAndRevive, marked)});
        EXPECT_EQ(simDmr_Count(air, "burst 0"), isMarked ? 0u : 1u) << air;
    }
}
