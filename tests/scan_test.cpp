// The whole radio scans and votes: carriers and keys in, speaker and transmitter out.
#include <gtest/gtest.h>

#include <random>
#include <set>
#include <tuple>
#include <utility>

#include "cp/scan/freqSampler.h"
#include "cp/scan/scanRouting.h"
#include "cp/scan/scanTrace.h"
#include "cp/scan/scanVote.h"
#include "gps/reports/posReport.h"
#include "pers/calls/receivedCall.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/userChannel.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/talk/talkKeys.h"
#include "platform/osClock.h"
#include "rf/receiver/rxLevel.h"
#include "settings/channels.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "settings/signalling.h"
#include "sim/air/audioPage.h"
#include "sim/board/buttons.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/cpu/clock.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simController.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"
#include "storage/config/dbGet.h"

namespace {

using Change = std::function<void(Personality& pages)>;

void onRadio(const Change& change, const std::function<void()>& test) {
    Personality pages = pages_Default();
    if (change) change(pages);
    EXPECT_TRUE(sim_WithNewRadio(pages, test));
}

void request(ScanRequestKind operation, uint16_t list) {
    pers_PostFor(REQUESTER_UI, ScanRequest{.list = list, .operation = operation});
}
void start(SceneList list) {
    request(SCAN_REQUEST_START, list);
    sim_RunFor(300);
    sim_NewErrors();
}
void choose(SceneChannel channel) {
    pers_PostFor(REQUESTER_UI, ChannelRequest{.entry = ChannelEntry{channel}, .viaScan = true});
}
void hang(bool onHook) {
    pers_Post(TransmitKey{.keyKind = TRANSMIT_KEYS_ON_HOOK, .pressed = onHook});
}

std::string heardAfter(uint32_t ms) {
    sim_RunFor(ms);
    return scene_Heard();
}

std::string talk() {
    buttons_Talk(true);
    sim_RunFor(300);
    const std::string channel = scene_Transmits();
    buttons_Talk(false);
    sim_RunFor(400);
    return channel;
}

// How many frequencies the receiver visits in that time.
size_t visitedIn(uint32_t ms) {
    std::set<uint32_t> frequencies;
    for (uint32_t passed = 0; passed < ms; passed += 10) {
        if (rfBlock_OnAir().receives) frequencies.insert(rfBlock_OnAir().receiveHz);
        sim_RunFor(0);
    }
    return frequencies.size();
}
bool isSearching() { return visitedIn(300) > 1; }

std::string deleteAnswer;
std::string nuisanceDelete() {
    sim_OverhearPers([](const TaskMessageBody& body) {
        const auto* state = sim_As<ScanState>(body);
        if (state && state->stateKind == SCAN_STATE_DELETED) deleteAnswer = "deleted";
        if (state && state->stateKind == SCAN_STATE_DELETE_REFUSED) {
            deleteAnswer = "kept " + std::to_string(state->value);
        }
    });
    osMsg_Call<persScan_Command>(TASK_ID_PERS, REQUESTER_UI);
    sim_RunFor(200);
    return std::exchange(deleteAnswer, "");
}

// A radio of a fleet that scans from its start on.
void startWith(SceneList list) {
    sim_StartRadio();
    sim_RunUntil(2000);
    start(list);
}

void callForHelpOnMdc1200(uint32_t ms) {
    SimController port;
    sim_StartRadio();
    sim_RunUntil(2000);
    port.ask("g040001", 2000);
    port.ask("f20", ms);
    port.ask("f22");
}

void givePriority(Personality& pages, SceneList list) {
    pages.set(scanList_priority1, list, 0, SCAN_LIST_PRIORITY1_FIXED);
    pages.set(scanList_priorityChannel1, list, 0, WITH_CTCSS);
    pages.set(scanList_priority2, list, 0, SCAN_LIST_PRIORITY2_FIXED);
    pages.set(scanList_priorityChannel2, list, 0, REGION_A);
}
void givePriorityOnOneFrequency(Personality& pages) {  // to one of two channels
    givePriority(pages, LIST_WATCH);
    pages.set(channel_receiveHz, SIMPLEX, 0, 449'400'000);
}

}  // namespace

TEST(Scan, StandsWhereSomebodyTalksAndAnswersThere) {
    onRadio(nullptr, [] {
        start(LIST_WATCH);
        EXPECT_EQ(visitedIn(300), 3u);
        scene_Carrier(WITH_CTCSS, -80, 1000);
        EXPECT_EQ(heardAfter(1000), "nothing");
        EXPECT_GT(visitedIn(600), 1u);

        scene_Carrier(WITH_CTCSS, -80, SCENE_TONE);
        EXPECT_EQ(heardAfter(600), "CTCSS");
        scene_Carrier(SIMPLEX, -60);
        EXPECT_EQ(heardAfter(10'000), "CTCSS");
        scene_Silence(SIMPLEX);
        scene_Silence(WITH_CTCSS);
        EXPECT_EQ(visitedIn(2900), 1u);
        sim_RunFor(200);
        EXPECT_TRUE(isSearching());

        // PTT goes where somebody was heard last, and the scan waits longer for the answer.
        EXPECT_EQ(talk(), "CTCSS");
        EXPECT_EQ(visitedIn(4400), 1u);
        sim_RunFor(600);
        EXPECT_TRUE(isSearching());
        scene_Carrier(REPEATER);
        EXPECT_EQ(heardAfter(500), "Repeater");
        EXPECT_EQ(talk(), "Repeater");
        EXPECT_EQ(scene_Heard(), "Repeater");
        EXPECT_EQ(sim_NewErrors(), "");
    });
}

TEST(Scan, TalksWhereItsListSays) {
    const struct {
        ParamScanListTalkOn talkOn;
        bool leavesLanding;
        uint16_t talkChannel;  // 0: the list names none
        const char* whileSearching;
        const char* whileStanding;
    } cases[] = {
        {SCAN_LIST_TALK_ON_TALK_CHANNEL, false, REGION_B, "Region B", "Repeater"},
        {SCAN_LIST_TALK_ON_TALK_CHANNEL, true, REGION_B, "Region B", "Region B"},
        {SCAN_LIST_TALK_ON_SELECTED, true, REGION_B, "DCS", "DCS"},
        {SCAN_LIST_TALK_ON_LAST_ACTIVE, true, REGION_B, "Simplex", "Repeater"},
        {SCAN_LIST_TALK_ON_PRIORITY1, true, 0, "CTCSS", "CTCSS"},
        {SCAN_LIST_TALK_ON_PRIORITY2, true, 0, "Simplex", "Repeater"},
        {SCAN_LIST_TALK_ON_TALK_CHANNEL, true, 0, "Simplex", "Repeater"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        const auto change = [&](Personality& pages) {
            pages.set(scanList_talkOn, LIST_WATCH, 0, row.talkOn);
            pages.set(scanList_leavesLanding, LIST_WATCH, 0, row.leavesLanding);
            pages.set(scanList_talkChannel, LIST_WATCH, 0, row.talkChannel);
            if (row.talkOn == SCAN_LIST_TALK_ON_PRIORITY1) {
                pages.set(scanList_priority1, LIST_WATCH, 0, SCAN_LIST_PRIORITY1_FIXED);
                pages.set(scanList_priorityChannel1, LIST_WATCH, 0, WITH_CTCSS);
            }
        };
        onRadio(change, [&] {
            choose(WITH_DCS);
            start(LIST_WATCH);
            EXPECT_EQ(talk(), row.whileSearching);
            scene_Carrier(REPEATER);
            EXPECT_EQ(heardAfter(6000), "Repeater");
            EXPECT_EQ(talk(), row.whileStanding);
        });
    }
}

TEST(Scan, IsAnsweredAlsoWhileItsUserLooksAtTheListOfChannels) {
    onRadio(nullptr, [] {
        start(LIST_SCAN);
        simPanel_Press("right right");
        ASSERT_TRUE(simPanel_Text().starts_with("Channels / [Simplex]")) << simPanel_Text();
        scene_Carrier(REPEATER);
        EXPECT_EQ(heardAfter(2000), "Repeater");
        scene_Silence(REPEATER);
        sim_RunFor(500);
        EXPECT_EQ(talk(), "Repeater");
    });
}

// He speaks to his own channel, and would else talk to strangers amid their words.
TEST(Scan, PttJustAsSomebodyBeginsElsewhereGoesWhereItWentUntilThen) {
    const auto change = [](Personality& pages) {
        pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_SELECTED);
        givePriority(pages, LIST_WATCH);
    };
    onRadio(change, [] {
        choose(SIMPLEX);
        start(LIST_WATCH);
        for (uint32_t ms = 50; ms <= 400; ms += 50) {
            SCOPED_TRACE(ms);
            scene_Carrier(REPEATER);
            sim_RunFor(ms);
            EXPECT_EQ(talk(), "Simplex");
            scene_Silence(REPEATER);
            sim_RunFor(8000);
        }
        // Also from one where somebody was heard, to the priority channel
        scene_Carrier(REPEATER);
        EXPECT_EQ(heardAfter(3000), "Repeater");
        scene_Carrier(WITH_CTCSS, -70, SCENE_TONE);
        for (int i = 0; i < 400 && scene_Heard() != "CTCSS"; i++) sim_RunFor(0);
        EXPECT_EQ(talk(), "Repeater");
    });
}

// Others talk where it is quiet until called, and the display alone tells of them.
TEST(Scan, PttAnswersNobodyWhomItsUserCannotHear) {
    for (const uint32_t talkOn : {SCAN_LIST_TALK_ON_LAST_ACTIVE, SCAN_LIST_TALK_ON_SELECTED}) {
        SCOPED_TRACE(talkOn);
        const auto change = [talkOn](Personality& pages) {
            constexpr uint16_t CALLS = 2;
            pages.set(profile_quietUntilCalled, CALLS, 0, 1);
            pages.set(scanList_talkOn, LIST_WATCH, 0, talkOn);
            scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SELECTIVE});
        };
        onRadio(change, [] {
            scene_HearInScan(LIST_WATCH, SIMPLEX);
            sim_RunFor(6000);
            for (const bool isStillThere : {true, false}) {
                scene_Carrier(SELECTIVE);
                sim_RunFor(1500);
                EXPECT_EQ(persScan_CurrentChannel(), SELECTIVE);
                if (!isStillThere) {
                    scene_Silence(SELECTIVE);
                    sim_RunFor(6000);
                }
                EXPECT_EQ(persScan_AnswerChannel(), SIMPLEX);
                EXPECT_EQ(talk(), "Simplex");
                sim_RunFor(8000);
            }
        });
    }
}

// He listens in where it is quiet until called, before the radio's own position or right behind it.
TEST(Scan, PttAnswersWhomItsUserHasHeardLastAlsoBehindPositions) {
    const auto change = [](Personality& pages) {
        constexpr uint16_t ANALOG = 1, CALLS = 2;
        pages.set(profile_quietUntilCalled, CALLS, 0, 1);
        for (const uint16_t profile : {ANALOG, CALLS}) {
            pages.set(profile_locationChannel, profile, 0, 1);
            pages.set(profile_locationParameter, profile, 0, 1);
        }
        pages.set(reportTriggers_everySeconds, 0, 0, 20);
        for (const SceneChannel channel : {SIMPLEX, SELECTIVE}) {
            pages.set(channel_reportTo, channel, 0, CHANNEL_REPORT_TO_REPORT_CHANNEL);
            pages.set(channel_reportChannel, channel, 0, SELECTIVE);
        }
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SELECTIVE});
    };
    constexpr struct {
        bool listensBefore, listensBehind;
        const char* talksOn;
    } cases[] = {{true, false, "Selective"}, {false, true, "Selective"}, {false, false, "Simplex"}};
    for (const auto& [listensBefore, listensBehind, talksOn] : cases) {
        SCOPED_TRACE(std::to_string(listensBefore) + std::to_string(listensBehind));
        onRadio(change, [=] {
            SimController port;
            const auto othersTalk = [&](bool listens) {
                scene_Carrier(SELECTIVE);
                sim_RunFor(700);
                if (listens) port.send("f81");
                EXPECT_EQ(heardAfter(1500), listens ? "Selective" : "nothing");
                port.send("f80");
                scene_Silence(SELECTIVE);
                sim_RunFor(6000);
            };
            start(LIST_WATCH);
            othersTalk(listensBefore);
            sim_RunUntil(20'000);
            while (scene_Transmits() == "nothing") sim_RunFor(10);
            while (scene_Transmits() != "nothing") sim_RunFor(10);
            othersTalk(listensBehind);
            EXPECT_EQ(talk(), talksOn);
        });
    }
}

TEST(Scan, ShowsTheZoneThatItsListNames) {
    constexpr uint32_t OF_LIST = 0, OF_TALK_CHANNEL = 2, OF_SELECTED = 4;
    for (const auto& [screenKind, zone] :
         {std::pair{OF_LIST, "Field"}, {OF_TALK_CHANNEL, "Region"}, {OF_SELECTED, "Local"}}) {
        const auto change = [screenKind](Personality& pages) {
            pages.set(scanList_screenKind, LIST_WATCH, 0, screenKind);
            pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_TALK_CHANNEL);
            pages.set(scanList_talkChannel, LIST_WATCH, 0, REGION_B);
        };
        onRadio(change, [zone] {
            static std::string shown;
            sim_OverhearPers([](const TaskMessageBody& body) {
                if (const auto* scan = sim_As<ScanDetails>(body)) shown = scan->zone.name.text;
            });
            start(LIST_WATCH);
            EXPECT_EQ(shown, zone);
        });
    }
}

TEST(Scan, APriorityChannelTakesTheRadioFromALesserOne) {
    onRadio([](Personality& pages) { givePriority(pages, LIST_WATCH); },
            [] {
                start(LIST_WATCH);
                scene_Carrier(SIMPLEX, -60);
                EXPECT_EQ(heardAfter(500), "Simplex");
                scene_Carrier(WITH_CTCSS, -90, 1000);  // somebody else's
                int heard = 0;
                for (int i = 0; i < 100; i++) heard += heardAfter(90) == "Simplex";
                EXPECT_GE(heard, 80);

                scene_Carrier(REGION_A, -90);
                scene_Silence(WITH_CTCSS);
                EXPECT_EQ(heardAfter(2800), "Region A");
                scene_Carrier(WITH_CTCSS, -100, SCENE_TONE);
                EXPECT_EQ(heardAfter(2800), "CTCSS");
                EXPECT_EQ(visitedIn(6000), 1u);
                EXPECT_EQ(nuisanceDelete(), "kept 5");
                scene_Silence(WITH_CTCSS);
                EXPECT_EQ(heardAfter(4000), "Region A");
                EXPECT_EQ(sim_NewErrors(), "");
            });
}

TEST(Scan, GoesToItsPriorityChannelAlsoFromAnotherOneOfThatFrequency) {
    const auto change = [](Personality& pages) {
        constexpr uint16_t OTHER_TONE = 2;
        givePriorityOnOneFrequency(pages);
        pages.set(channel_receiveToneKind, SIMPLEX, 0, CHANNEL_RECEIVE_TONE_KIND_CTCSS_TONE);
        pages.set(channel_receiveTone, SIMPLEX, 0, OTHER_TONE);
        pages.set(ctcssTone_tone, OTHER_TONE, 0, 1000);
    };
    onRadio(change, [] {
        start(LIST_WATCH);
        scene_Carrier(SIMPLEX, -80, 1000);
        EXPECT_EQ(heardAfter(1000), "Simplex");
        scene_Silence(SIMPLEX);
        EXPECT_EQ(talk(), "Simplex");
        scene_Carrier(WITH_CTCSS, -80, SCENE_TONE);
        EXPECT_NE(heardAfter(2800), "nothing");
    });
}

// Who is heard there may have called on either.
TEST(Scan, GoesToItsPriorityChannelAlsoFromOneWithoutToneOnThatFrequency) {
    onRadio(givePriorityOnOneFrequency, [] {
        start(LIST_WATCH);
        scene_Carrier(SIMPLEX);
        heardAfter(1000);
        EXPECT_EQ(talk(), "Simplex");
        scene_Silence(SIMPLEX);
        scene_Carrier(WITH_CTCSS, -80, SCENE_TONE);
        heardAfter(2800);
        EXPECT_EQ(talk(), "CTCSS");
    });
}

// Each look there takes a quarter of a second.
TEST(Scan, LooksOnceForEachOverWhetherItIsForAPriorityChannelOfThatFrequency) {
    onRadio(givePriorityOnOneFrequency, [] {
        start(LIST_WATCH);
        scene_Carrier(SIMPLEX);
        heardAfter(1000);
        uint32_t unheardMs = 0;
        for (uint32_t ms = 0; ms < 15'000; ms += 50) {
            if (heardAfter(50) == "nothing") unheardMs += 50;
        }
        EXPECT_LT(unheardMs, 500u);
    });
}

TEST(Scan, GoesOnThoughAStrangerTalksOnItsPriorityChannel) {
    onRadio([](Personality& pages) { givePriority(pages, LIST_WATCH); },
            [] {
                start(LIST_WATCH);
                scene_Carrier(WITH_CTCSS, -90, 1000);
                scene_Carrier(SIMPLEX);
                EXPECT_EQ(heardAfter(1000), "Simplex");
                scene_Silence(SIMPLEX);
                scene_Carrier(REPEATER);
                EXPECT_EQ(heardAfter(5000), "Repeater");
            });
}

TEST(Scan, FollowsTheUsersChannelAndLeavesNuisancesOut) {
    onRadio([](Personality& pages) { pages.set(scanList_withSelected, LIST_SCAN, 0, 1); },
            [] {
                EXPECT_EQ(nuisanceDelete(), "kept 1");
                request(SCAN_REQUEST_TOGGLE, LIST_SCAN);
                choose(SELECTIVE);
                EXPECT_EQ(heardAfter(100), "nothing");
                EXPECT_EQ(pers_GetUserChannel(), SELECTIVE);
                EXPECT_EQ(nuisanceDelete(), "kept 6");
                sim_RunFor(3500);
                EXPECT_EQ(visitedIn(400), 4u);

                scene_Carrier(REPEATER);
                EXPECT_EQ(heardAfter(500), "Repeater");
                EXPECT_EQ(nuisanceDelete(), "deleted");
                EXPECT_EQ(visitedIn(400), 3u);

                // On no channel, the same key puts the user's one on the stored list.
                nuisanceDelete();
                EXPECT_TRUE(dbGet_IsMember(LIST_SCAN, SELECTIVE));
                EXPECT_EQ(heardAfter(1000), "Repeater");

                request(SCAN_REQUEST_TOGGLE, LIST_SCAN);
                sim_RunFor(100);
                EXPECT_FALSE(persScan_IsActive());
                EXPECT_EQ(talk(), "Selective");
            });
}

// With scanSticky in its profile.
TEST(Scan, WaitsOnAUsersChannelThatKeepsItUntilHeChoosesAnother) {
    constexpr uint16_t CALLS_PROFILE = 2;
    onRadio([](Personality& pages) { pages.set(profile_scanSticky, CALLS_PROFILE, 0, 1); },
            [] {
                choose(SELECTIVE);
                sim_RunFor(1000);
                request(SCAN_REQUEST_TOGGLE, LIST_SCAN);
                sim_RunFor(2000);
                scene_Carrier(SIMPLEX);
                EXPECT_EQ(heardAfter(1000), "nothing");
                scene_Carrier(SELECTIVE);
                EXPECT_EQ(heardAfter(500), "Selective");
                EXPECT_EQ(talk(), "Selective");
                scene_Silence(SELECTIVE);
                choose(WITH_CTCSS);
                EXPECT_EQ(heardAfter(6000), "Simplex");
            });
}

TEST(Scan, TalksOnTheChannelThatItsUserHasChosenAlsoOnceItHasGoneOn) {
    onRadio([](Personality& pages) { pages.set(scanList_withSelected, LIST_SCAN, 0, 1); },
            [] {
                request(SCAN_REQUEST_TOGGLE, LIST_SCAN);
                sim_RunFor(1000);
                choose(SELECTIVE);
                sim_RunFor(5000);
                EXPECT_FALSE(persScan_IsStopped());
                EXPECT_EQ(talk(), "Selective");
            });
}

// On DMR this also decides where PTT goes.
TEST(Scan, TextsAndDmrSpeechGoToTheChosenChannelWhereverItsListSaysSo) {
    for (const ParamScanListTalkOn talkOn :
         {SCAN_LIST_TALK_ON_SELECTED, SCAN_LIST_TALK_ON_PRIORITY1, SCAN_LIST_TALK_ON_PRIORITY2}) {
        const auto change = [talkOn](Personality& pages) {
            pages.set(scanList_talkOn, LIST_SCAN, 0, talkOn);
            pages.set(scanList_priority1, LIST_SCAN, 0, SCAN_LIST_PRIORITY1_SELECTED);
            pages.set(scanList_priority2, LIST_SCAN, 0, SCAN_LIST_PRIORITY2_SELECTED);
        };
        onRadio(change, [] {
            request(SCAN_REQUEST_TOGGLE, LIST_SCAN);
            sim_RunFor(1000);
            choose(REPEATER);
            sim_RunFor(1000);
            EXPECT_EQ(persScan_TalkChannel(), REPEATER);
        });
    }
}

TEST(Scan, MakesWayForAChannelWhoseZoneHasNothingToScan) {
    constexpr SceneChannel OF_WATCH{11};
    const auto change = [](Personality& pages) {
        pages.set(scanList_mode, LIST_SCAN, 0, SCAN_LIST_MODE_WITH_CHANNEL_LIST);
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX});
    };
    onRadio(change, [&] {
        start(LIST_SCAN);
        EXPECT_TRUE(isSearching());
        choose(OF_WATCH);
        sim_RunFor(300);
        EXPECT_FALSE(isSearching());
        EXPECT_EQ(pers_GetUserChannel(), OF_WATCH);
    });
}

TEST(Scan, GoesOnWithTheListOfTheZoneWhereItsUserChoosesAChannel) {
    const auto change = [](Personality& pages) {
        for (const SceneList list : {LIST_SCAN, LIST_WATCH})
            pages.set(scanList_mode, list, 0, SCAN_LIST_MODE_WITH_CHANNEL_LIST);
        scene_SetMembers(pages, LIST_WATCH, {MDC1200, REGION_A});
    };
    onRadio(change, [] {
        start(LIST_SCAN);
        scene_Carrier(REGION_A);
        EXPECT_EQ(heardAfter(2000), "nothing");
        choose(MDC1200);
        EXPECT_EQ(heardAfter(2000), "Region A");
        choose(REPEATER);  // also while somebody is heard
        EXPECT_EQ(heardAfter(2000), "nothing");
        scene_Carrier(SIMPLEX);
        EXPECT_EQ(heardAfter(2000), "Simplex");
    });
}

TEST(Scan, KeepsItsLastMemberAndPriorityChannelsThatMayNotBeDeleted) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, REPEATER, REGION_A});
        givePriority(pages, LIST_WATCH);
        pages.set(scanList_priority1, LIST_WATCH, 0, SCAN_LIST_PRIORITY1_NONE);
        pages.set(scanList_deletesPriority1, LIST_WATCH, 0, 1);  // there is but the second
    };
    onRadio(change, [] {
        start(LIST_WATCH);
        const struct {
            SceneChannel channel;
            const char* answer;
        } rows[] = {{REGION_A, "kept 5"}, {REPEATER, "deleted"}, {SIMPLEX, "deleted"}};
        for (const auto& row : rows) {
            scene_Carrier(row.channel);
            sim_RunFor(1000);
            EXPECT_EQ(nuisanceDelete(), row.answer) << row.channel;
            scene_Silence(row.channel);
            sim_RunFor(5000);
        }
    });
    const auto changeTwo = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, REPEATER});
    };
    onRadio(changeTwo, [] {
        start(LIST_WATCH);
        scene_Carrier(REPEATER);
        sim_RunFor(1000);
        EXPECT_EQ(nuisanceDelete(), "deleted");
        scene_Carrier(SIMPLEX);
        sim_RunFor(1000);
        EXPECT_EQ(nuisanceDelete(), "kept 4");
        EXPECT_EQ(scene_Heard(), "Simplex");
    });
}

TEST(Scan, IsHeldByTheMicrophone) {
    const auto change = [](Personality& pages) {
        pages.set(scanList_startsAtOnce, LIST_WATCH, 0, 0);
        pages.set(scanList_startsAtOnce, LIST_VOTING, 0, 0);
        pages.set(scanList_holdsAfterTalk, LIST_SCAN, 0, 1);
    };
    onRadio(change, [] {
        for (const SceneList list : {LIST_WATCH, LIST_VOTING}) {
            start(list);
            EXPECT_EQ(visitedIn(4000), 1u);
            hang(true);
            sim_RunFor(3500);
            EXPECT_TRUE(isSearching());
            hang(false);
            sim_RunFor(100);
            EXPECT_EQ(visitedIn(4000), 1u);
        }
        start(LIST_SCAN);
        EXPECT_EQ(talk(), "Simplex");
        EXPECT_EQ(visitedIn(8000), 1u);
        request(SCAN_REQUEST_TOGGLE, LIST_SCAN);
        EXPECT_TRUE(isSearching());
    });
}

TEST(Scan, GoesOnWhereTheTalkKeyIsBarred) {
    constexpr uint16_t OF_SELECTIVE = 2;
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SELECTIVE});
        pages.set(profile_barMicrophoneKey, OF_SELECTIVE, 0, 1);
        pages.set(profile_barAccessoryKey, OF_SELECTIVE, 0, 1);
    };
    onRadio(change, [] {
        choose(SELECTIVE);
        start(LIST_WATCH);
        EXPECT_EQ(talk(), "Simplex");
        sim_RunFor(6000);
        scene_Carrier(SELECTIVE);
        EXPECT_EQ(heardAfter(1000), "Selective");
        scene_Silence(SELECTIVE);
        EXPECT_EQ(talk(), "nothing");
        sim_RunFor(5000);
        scene_Carrier(SIMPLEX);
        EXPECT_EQ(heardAfter(1000), "Simplex");
    });
}

TEST(Scan, GoesOnAfterARestart) {
    onRadio(nullptr, [] {
        start(LIST_VOTING);
        sim_RunFor(5000);
    });
    EXPECT_TRUE(sim_WithSameRadio([] {
        scene_Carrier(REGION_C);
        EXPECT_EQ(heardAfter(500), "Region C");
        choose(WITH_DCS);
        sim_RunFor(5000);
    }));
    EXPECT_TRUE(sim_WithSameRadio([] {
        EXPECT_FALSE(isSearching());
        EXPECT_EQ(talk(), "DCS");
    }));
}

TEST(Scan, AnswersWhomItHasHeardLastAlsoBehindAnEngineStartAndWithOtherMembers) {
    // An engine start, and one that takes too long to be any.
    constexpr const char* BREAKS[] = {"ignition off 800", "ignition off 20000"};
    const struct {
        SceneList list;
        SceneChannel heard, added;
        const char *name, *nextMorning;
    } rows[] = {{LIST_SCAN, REPEATER, REGION_A, "Repeater", "Simplex"},
                {LIST_VOTING, REGION_C, SIMPLEX, "Region C", "Region C"}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const FleetMemory<unsigned> starts;
        const auto driver = [&] {
            const unsigned start = starts.records[0]++;
            sim_RunFor(3000);
            if (start == 0) {
                request(SCAN_REQUEST_START, row.list);
                scene_Carrier(row.heard);
                EXPECT_EQ(heardAfter(2000), row.name);
                scene_Silence(row.heard);
                sim_RunFor(6000);
                pers_PostFor(REQUESTER_UI, ScanMembersRequest{.list = row.list,
                                                              .channel = ChannelEntry{row.added},
                                                              .operation = SCAN_EDIT_ADD});
                sim_RunFor(1000);
            }
            EXPECT_EQ(talk(), start < 2 ? row.name : row.nextMorning) << start;
            if (start == std::size(BREAKS)) return;
            eachStart_GoOff(BREAKS[start]);
        };
        sim_Fleet({{[&] { eachStart_Run(driver); }}});
    }
}

TEST(Scan, TalksBehindACallForHelpWhereItHasCalled) {
    const std::tuple<SceneList, SceneChannel, const char*> cases[] = {
        {LIST_WATCH, REPEATER, "Repeater"}, {LIST_VOTING, REGION_C, "Region C"}};
    for (const auto& [list, channel, name] : cases) {
        SCOPED_TRACE(name);
        onRadio(nullptr, [&] {
            start(list);
            scene_Carrier(channel);
            EXPECT_EQ(heardAfter(2000), name);
            scene_Silence(channel);
            sim_RunFor(6000);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
            sim_RunFor(1000);
            EXPECT_EQ(scene_Transmits(), name);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
            sim_RunFor(3000);
            EXPECT_EQ(talk(), name);
        });
    }
}

TEST(Scan, RefusesADamagedListAndStaysOnItsChannel) {
    using Damage = void (*)(Personality&, SceneList);
    const struct {
        const char* name;
        Damage damage;
        size_t scanned;  // 1: refused
    } cases[] = {
        {"one member", [](auto& pages, auto list) { scene_SetMembers(pages, list, {REGION_A}); },
         1},
        {"too many",
         [](auto& pages, auto list) {
             scene_SetMembers(pages, list, std::vector<uint16_t>(list == LIST_WATCH ? 101 : 51, 3));
         },
         1},
        {"the ring doesn't close",
         [](auto& pages, auto list) {
             const uint16_t first = scene_SetMembers(pages, list, {1, 2, 3});
             pages.set(scanMember_next, first + 2, 0, first + 1);
         },
         1},
        {"it leads nowhere",
         [](auto& pages, auto list) {
             pages.set(scanMember_next, scene_SetMembers(pages, list, {1, 2, 3}) + 1, 0, 9999);
         },
         1},
        {"damaged members",
         [](auto& pages, auto list) {
             scene_SetMembers(pages, list, {1, 999, 3, 0, 4});
             pages.set(channel_bandwidth, 3, 0, 7);
         },
         2},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const auto change = [&](Personality& pages) {
            row.damage(pages, LIST_WATCH);
            row.damage(pages, LIST_VOTING);
        };
        onRadio(change, [&] {
            SimController port;
            for (const auto& [channel, list] : {std::pair{"g2", "g040011"}, {"g1", "g030011"}}) {
                port.ask(channel);
                const uint16_t before = pers_GetUserChannel();
                const std::string answer = port.ask(list, 300);
                EXPECT_EQ(answer.find("e005") != std::string::npos, row.scanned == 1) << answer;
                EXPECT_EQ(visitedIn(300), row.scanned);
                EXPECT_EQ(pers_GetUserChannel(), before);
            }
        });
    }
}

TEST(Vote, FollowsTheStrongestRepeater) {
    onRadio(nullptr, [] {
        SimLine terminal;
        for (const uint32_t option : {SCAN_TRACE_VOTE_LINES, SCAN_TRACE_RANKING}) {
            osMsg_Send(TASK_ID_CP, ScanTrace{.option = option, .enabled = 1, .output = &terminal});
        }
        start(LIST_VOTING);
        EXPECT_EQ(talk(), "Region A");
        sim_RunFor(5000);
        terminal.written.clear();
        scene_Carrier(REGION_A, -80);
        scene_Carrier(REGION_B, -60);
        scene_Carrier(REGION_C, -80);
        EXPECT_EQ(heardAfter(400), "Region B");
        EXPECT_TRUE(terminal.written.ends_with("CR:102       \r")) << terminal.written;
        EXPECT_NE(terminal.written.find("VC:01:V:060:A:N:01\r"), std::string::npos);

        // The radio moves while somebody talks.
        scene_Carrier(REGION_B, -110);
        scene_Carrier(REGION_C, -70);
        EXPECT_EQ(heardAfter(9000), "Region B");
        EXPECT_EQ(heardAfter(1500), "Region C");
        EXPECT_EQ(talk(), "Region C");

        EXPECT_EQ(nuisanceDelete(), "deleted");
        EXPECT_EQ(heardAfter(300), "Region A");
        EXPECT_EQ(nuisanceDelete(), "deleted");
        sim_RunFor(300);
        EXPECT_EQ(nuisanceDelete(), "kept 4");
        EXPECT_EQ(sim_NewErrors(), "");
    });
}

// As a location zone does at each start.
TEST(Vote, BeginsWithItsLastRepeaterAlsoWhenItIsChosenAnew) {
    onRadio(nullptr, [] {
        start(LIST_VOTING);
        scene_Carrier(REGION_C);
        EXPECT_EQ(heardAfter(500), "Region C");
        scene_Silence(REGION_C);
        sim_RunFor(6000);
        start(LIST_VOTING);
        EXPECT_EQ(talk(), "Region C");
    });
}

// Nobody answers that, and somebody may begin behind another repeater.
TEST(Vote, GoesOnRightBehindItsOwnPosition) {
    const auto reports = [](Personality& pages) {
        constexpr uint16_t ANALOG = 1, TRACKING = 12;
        pages.set(profile_locationChannel, ANALOG, 0, 1);
        pages.set(profile_locationParameter, ANALOG, 0, 1);
        pages.set(reportTriggers_everySeconds, 0, 0, 20);
        pages.set(channel_reportTo, REGION_A, 0, CHANNEL_REPORT_TO_REPORT_CHANNEL);
        pages.set(channel_reportChannel, REGION_A, 0, TRACKING);
    };
    onRadio(reports, [] {
        start(LIST_VOTING);
        sim_RunUntil(21'000);
        EXPECT_NE(scene_Transmits(), "nothing");
        sim_RunFor(1500);
        scene_Carrier(REGION_C);
        EXPECT_EQ(heardAfter(1000), "Region C");
    });
}

TEST(Vote, PassesOverAStrongerStrangerAndStopsAtEnough) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_VOTING, {WITH_CTCSS, REGION_A, REGION_B});
        pages.set(scanList_voteChecksTone, LIST_VOTING, 0, 1);
        pages.set(scanList_voteByLevel, LIST_VOTING, 0, 1);
    };
    for (const int strangerDbm : {-95, -70}) {  // the other one is itself enough
        SCOPED_TRACE(strangerDbm);
        onRadio(change, [strangerDbm] {
            scene_Carrier(WITH_CTCSS, strangerDbm, 1000);
            scene_Carrier(REGION_B, -105);
            start(LIST_VOTING);
            EXPECT_EQ(heardAfter(500), "Region B");
            scene_Carrier(REGION_B, -85);
            scene_Carrier(REGION_A, -60);
            EXPECT_EQ(visitedIn(25'000), 1u);
        });
    }
}

TEST(Vote, WalksItsListWhenItStartsDuringAChangeOfChannel) {
    onRadio(nullptr, [] {
        scene_Carrier(REGION_B, -90);
        scene_Carrier(REGION_C, -70);
        {
            const SchedulerLock lock;
            osMsg_Send(TASK_ID_CP, ChannelSelect{.channel = WITH_DCS});
            osMsg_Send(TASK_ID_CP, ScanStart{.list = LIST_VOTING});
        }
        EXPECT_EQ(heardAfter(600), "Region C");
    });
}

TEST(Vote, RunsWithinAScanAsLongAsSomebodyIsThere) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SCENE_INNER_LIST | LIST_VOTING});
    };
    onRadio(change, [] {
        start(LIST_WATCH);
        EXPECT_EQ(visitedIn(400), 4u);
        scene_Carrier(REGION_A, -100);
        scene_Carrier(REGION_C, -70);
        EXPECT_EQ(heardAfter(600), "Region C");
        scene_Silence(REGION_A);
        scene_Silence(REGION_C);
        scene_Carrier(SIMPLEX);
        EXPECT_EQ(heardAfter(4000), "Simplex");
        EXPECT_TRUE(persScan_IsActive());
        EXPECT_EQ(sim_NewErrors(), "");
    });
}

// Where the scan has noticed him another repeater may have been the best one.
TEST(Vote, WithinAScanIsAnsweredWhereHeWasHeardLastAlsoOnceTheScanHasGoneOn) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SCENE_INNER_LIST | LIST_VOTING});
        pages.set(scanList_holdSeconds, LIST_VOTING, 0, 1);
    };
    onRadio(change, [] {
        start(LIST_WATCH);
        scene_Carrier(REGION_A, -80);
        EXPECT_EQ(heardAfter(600), "Region A");
        scene_Carrier(REGION_C, -70);
        EXPECT_EQ(heardAfter(2000), "Region C");
        scene_Silence(REGION_A);
        scene_Silence(REGION_C);
        sim_RunFor(4000);
        EXPECT_TRUE(isSearching());
        EXPECT_EQ(talk(), "Region C");
    });
}

TEST(Vote, WithinAScanLeavesSpeechAndCallsForHelpOnTheUsersChannelWhereItsListSaysSo) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SCENE_INNER_LIST | LIST_VOTING});
        pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_SELECTED);
    };
    onRadio(change, [] {
        start(LIST_WATCH);
        scene_Carrier(REGION_C, -70);
        EXPECT_EQ(heardAfter(1000), "Region C");
        scene_Silence(REGION_C);
        sim_RunFor(6000);
        EXPECT_EQ(talk(), "Simplex");
        sim_RunFor(6000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        sim_RunFor(1000);
        EXPECT_EQ(scene_Transmits(), "Simplex");
    });
}

TEST(Vote, WithinAScanWaitsForTheReply) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SCENE_INNER_LIST | LIST_VOTING});
        pages.set(scanList_votesAfterTalk, LIST_VOTING, 0, 1);
    };
    onRadio(change, [] {
        start(LIST_WATCH);
        scene_Carrier(REGION_C, -70);
        EXPECT_EQ(heardAfter(600), "Region C");
        scene_Carrier(SIMPLEX);
        scene_Silence(REGION_C);
        sim_RunFor(500);
        EXPECT_EQ(talk(), "Region C");
        sim_RunFor(2000);
        scene_Carrier(REGION_C, -70);
        EXPECT_EQ(heardAfter(600), "Region C");

        scene_Silence(REGION_C);  // the scan has gone on as the user talks
        scene_Silence(SIMPLEX);
        sim_RunFor(6000);
        EXPECT_EQ(talk(), "Region C");
        scene_Carrier(SIMPLEX);
        sim_RunFor(2000);
        scene_Carrier(REGION_C, -70);
        EXPECT_EQ(heardAfter(600), "Region C");
        EXPECT_EQ(sim_NewErrors(), "");
    });
}

TEST(Vote, WithinAScanFindsTheBestRepeaterAlsoBehindACallOnTheUsersChannel) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SCENE_INNER_LIST | LIST_VOTING});
        scene_SetMembers(pages, LIST_VOTING, {SELECTIVE, REGION_C});
        pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_SELECTED);
    };
    onRadio(change, [] {
        choose(SELECTIVE);
        sim_RunFor(500);
        start(LIST_WATCH);
        SimController().ask("d012346-12345", 500);
        EXPECT_EQ(scene_Transmits(), "Selective");
        sim_RunFor(2500);
        scene_Carrier(SELECTIVE, -100);
        scene_Carrier(REGION_C, -70);
        EXPECT_EQ(heardAfter(600), "Region C");
    });
}

TEST(Vote, WithinAScanAStrangerKeepsNobodyFromBeingHeard) {
    for (const uint32_t byLevel : {0u, 1u}) {
        SCOPED_TRACE(byLevel);
        const auto change = [byLevel](Personality& pages) {
            scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SCENE_INNER_LIST | LIST_VOTING});
            scene_SetMembers(pages, LIST_VOTING, {WITH_CTCSS, REGION_A});
            pages.set(scanList_voteChecksTone, LIST_VOTING, 0, 1);
            pages.set(scanList_voteByLevel, LIST_VOTING, 0, byLevel);
        };
        onRadio(change, [] {
            start(LIST_WATCH);
            scene_Carrier(WITH_CTCSS, -70, 1000);
            sim_RunFor(5000);
            scene_Carrier(SIMPLEX);
            EXPECT_EQ(heardAfter(3000), "Simplex");
            scene_Silence(SIMPLEX);
            scene_Carrier(REGION_A, -100);
            EXPECT_EQ(heardAfter(5000), "Region A");

            scene_Silence(REGION_A);
            scene_Carrier(SIMPLEX);
            EXPECT_EQ(heardAfter(5000), "Simplex");
            scene_Silence(SIMPLEX);
            sim_RunFor(6000);
            scene_Silence(WITH_CTCSS);
            sim_RunFor(1000);
            EXPECT_EQ(talk(), "Simplex");  // where somebody was heard last
            EXPECT_EQ(sim_NewErrors(), "");
        });
    }
}

namespace {

bool hasRadio;

// As a call does that needs a channel of its own.
void borrowRadio(bool on) {
    static uint8_t slot;
    static constexpr ActivityOps ops = {.active = [](uint8_t, Requester) { hasRadio = true; }};
    if (on) {
        pers_SubmitChannelActivity({.priority = 5, .requester = REQUESTER_UI, .ops = &ops},
                                   WITH_DCS, &slot);
    } else {
        pers_EndChannelActivity(slot, REQUESTER_UI);
    }
}

uint8_t followerSlot = ACT_NO_SLOT;

// As a call does that takes whatever channel the scan is on.
void follow(bool on) {
    static constexpr ActivityOps ops = {
        .aborted = [](uint8_t, uint32_t, Requester) { followerSlot = ACT_NO_SLOT; }};
    if (!on) {
        pers_EndChannelActivity(std::exchange(followerSlot, ACT_NO_SLOT), REQUESTER_UI);
    } else if (followerSlot == ACT_NO_SLOT) {
        pers_SubmitFollowActivity({.priority = 5, .requester = REQUESTER_UI, .ops = &ops},
                                  &followerSlot);
    }
}

}  // namespace

TEST(Vote, MakesWayAlsoWhenItHasJustEndedWithinAScan) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SCENE_INNER_LIST | LIST_VOTING});
    };
    onRadio(change, [] {
        start(LIST_WATCH);
        for (uint32_t us = 0; us < 10'000 && !testing::Test::HasFailure(); us += 500) {
            scene_Carrier(REGION_B);
            EXPECT_EQ(heardAfter(2000), "Region B");
            scene_Silence(REGION_B);
            while (scanVote_IsEngaged()) osClock_BusyWaitUs(100);
            osClock_BusyWaitUs(us);
            osMsg_Call<borrowRadio>(TASK_ID_PERS, true);
            sim_RunFor(1000);
            EXPECT_TRUE(std::exchange(hasRadio, false)) << us << " us after the vote";
            osMsg_Call<borrowRadio>(TASK_ID_PERS, false);
            sim_RunFor(500);
        }
    });
}

TEST(Scan, LeavesTheRadioAloneWhileACallHasAChannelOfItsOwn) {
    const auto change = [](Personality& pages) {
        pages.set(scanList_startsAtOnce, LIST_WATCH, 0, 0);
    };
    onRadio(change, [] {
        start(LIST_WATCH);
        osMsg_Call<follow>(TASK_ID_PERS, true);
        sim_RunFor(200);
        osMsg_Call<borrowRadio>(TASK_ID_PERS, true);
        sim_RunFor(200);
        const uint32_t receiveHz = rfBlock_OnAir().receiveHz;
        hang(false);  // which holds the scan
        sim_RunFor(200);
        EXPECT_EQ(rfBlock_OnAir().receiveHz, receiveHz);
        osMsg_Call<borrowRadio>(TASK_ID_PERS, false);
        sim_RunFor(200);
        EXPECT_TRUE(pers_IsHeadActiveOnTarget());
    });
}

TEST(Scan, ThatIsRefusedLeavesACallRinging) {
    const auto tooShort = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX});
    };
    const auto rings = [] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController port;
        port.ask("g010005");
        sim_RunUntil(6000);
        EXPECT_TRUE(rxCall_IsInCall());
        EXPECT_EQ(port.ask("g040011", 500), "e005");
        EXPECT_TRUE(rxCall_IsInCall());
    };
    const auto calls = [] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController port;
        port.ask("g010005");
        port.ask("d012345-12346");
        sim_RunUntil(7000);
    };
    sim_Fleet({{rings, tooShort}, {calls}});
}

TEST(Scan, StandsStillForASelectiveCallAndGoesOnAfterIt) {
    for (const SceneList list : {LIST_WATCH, LIST_VOTING}) {
        SCOPED_TRACE(list);
        const auto change = [list](Personality& pages) {
            scene_SetMembers(pages, list, {REGION_A, SELECTIVE});
        };
        const auto scans = [list] {
            startWith(list);
            sim_RunUntil(8000);
            EXPECT_TRUE(rxCall_IsInCall());
            scene_Carrier(REGION_A);
            EXPECT_EQ(heardAfter(8000), "nothing");
            SimController port;
            port.ask("c");  // takes the call
            port.ask("c");
            EXPECT_FALSE(rxCall_IsInCall());
            EXPECT_EQ(heardAfter(4000), "Region A");
        };
        const auto calls = [] {
            sim_StartRadio();
            sim_RunUntil(2000);
            SimController port;
            port.ask("g010005");
            sim_RunUntil(3000);
            buttons_Talk(true);
            sim_RunUntil(4000);
            buttons_Talk(false);
            sim_RunFor(100);
            port.ask("d012345-12346");
            sim_RunUntil(22'000);
        };
        sim_Fleet({{scans, change}, {calls}});
    }
}

namespace {

// With a channel that is quiet until its user is called.
auto quietOn(SceneList list) {
    return [list](Personality& pages) {
        constexpr uint16_t CALLS_PROFILE = 2;
        pages.set(profile_quietUntilCalled, CALLS_PROFILE, 0, 1);
        scene_SetMembers(pages, list, {REGION_A, SELECTIVE});
    };
}

// A colleague on the selective channel, who first talks to nobody in particular.
auto talksAndCalls(uint32_t callMs) {
    return [callMs] {
        SimController port;
        sim_StartRadio();
        sim_RunUntil(2000);
        port.ask("g010005");
        sim_RunUntil(3000);
        buttons_Talk(true);
        sim_RunUntil(4500);
        buttons_Talk(false);
        sim_RunUntil(callMs);
        port.ask("d012345-12346");
        sim_RunUntil(callMs + 4000);
    };
}

}  // namespace

// He may need a while to reach his microphone.
TEST(Scan, StandsStillUntilWhomItsUserHasCalledAnswers) {
    const auto calls = [] {
        startWith(LIST_WATCH);
        SimController().ask("d012346-12345");
        scene_Carrier(REGION_A);
        sim_RunUntil(13'000);
        EXPECT_EQ(scene_Heard(), "Selective");
    };
    const auto answers = [] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController port;
        port.ask("g010005");
        sim_RunUntil(12'000);
        buttons_Talk(true);
        sim_RunUntil(14'000);
    };
    const auto change = [](Personality& pages) {
        quietOn(LIST_WATCH)(pages);
        scene_SetMembers(pages, LIST_WATCH, {SELECTIVE, REGION_A});
        scene_SetPriority(pages, LIST_WATCH, REGION_A);
        pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_TALK_CHANNEL);
        pages.set(scanList_talkChannel, LIST_WATCH, 0, SELECTIVE);
    };
    sim_Fleet({{calls, change}, {answers}});

    // The called radio first answers by itself.
    const auto opensWhenAnswered = [change](Personality& pages) {
        constexpr uint16_t CALLS_PROFILE = 2, REPLY = 5;
        change(pages);
        pages.set(profile_waitForAnswer, CALLS_PROFILE, 0, 1);
        pages.set(profile_opensWhenAnswered, CALLS_PROFILE, 0, 1);
        pages.set(profile_repliesOn, CALLS_PROFILE, 0, PROFILE_REPLIES_ON_WITH_CALL);
        pages.set(profile_repliesToIndividual, CALLS_PROFILE, 0, 1);
        for (uint32_t place = 0; const uint32_t digit : {1, 2, 3, 4, 6}) {
            pages.set(storedCall_digitsB, REPLY, place, digit);
            pages.set(storedCall_digitsC, REPLY, place++, digit);
        }
        pages.set(storedCall_gapB, REPLY, 0, 1);
        pages.set(channel_replyCall, SELECTIVE, 0, REPLY);
    };
    sim_Fleet({{calls, opensWhenAnswered}, {answers, opensWhenAnswered}});
}

TEST(Scan, LooksAtItsPriorityChannelAgainOnceItsUserHasEndedACallThatNobodyHasAnswered) {
    const auto calls = [] {
        startWith(LIST_WATCH);
        SimController port;
        port.ask("d012349-12345");
        sim_RunUntil(9000);
        port.ask("c");
        scene_Carrier(REGION_A);
        EXPECT_EQ(heardAfter(3000), "Region A");
    };
    const auto talks = [] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController().ask("g010005");
        sim_RunUntil(7000);
        buttons_Talk(true);
        sim_RunUntil(15'000);
    };
    const auto change = [](Personality& pages) {
        constexpr uint16_t CALLS_PROFILE = 2;
        pages.set(profile_waitForAnswer, CALLS_PROFILE, 0, 1);
        pages.set(profile_opensWhenAnswered, CALLS_PROFILE, 0, 1);
        scene_SetMembers(pages, LIST_WATCH, {SELECTIVE, REGION_A});
        scene_SetPriority(pages, LIST_WATCH, REGION_A);
        pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_TALK_CHANNEL);
        pages.set(scanList_talkChannel, LIST_WATCH, 0, SELECTIVE);
    };
    sim_Fleet({{calls, change}, {talks}});
}

// Speech that isn't for its user holds it for three seconds, and amid the call they are over.
TEST(Scan, StaysForACallThatFollowsOnOthersSpeech) {
    const auto scans = [](SceneList list) {
        return [list] {
            startWith(list);
            sim_RunUntil(9000);
            EXPECT_TRUE(rxCall_IsInCall());
        };
    };
    for (const SceneList list : {LIST_WATCH, LIST_VOTING}) {
        SCOPED_TRACE(list);
        sim_Fleet({{scans(list), quietOn(list)}, {talksAndCalls(5000)}});
    }
}

// PTT would else answer whoever talks elsewhere meanwhile.
TEST(Scan, StaysWithWhoeverCallsForHelpOnAnMdc1200Channel) {
    const auto scans = [] {
        startWith(LIST_WATCH);
        sim_RunUntil(9000);
        EXPECT_EQ(visitedIn(3000), 1);
        sim_RunUntil(130'000);
        EXPECT_GT(visitedIn(3000), 1) << "it is over";
    };
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {REGION_A, MDC1200});
    };
    sim_Fleet({{scans, change}, {[] { callForHelpOnMdc1200(15'000); }}});
}

TEST(Scan, StaysWithACallThatRingsBehindAnAlarmElsewhere) {
    const auto scans = [] {
        startWith(LIST_WATCH);
        sim_RunUntil(75'000);  // the alarm's minute is over, the call's isn't
        EXPECT_EQ(visitedIn(3000), 1);
    };
    const auto calls = [] {
        SimController port;
        sim_StartRadio();
        sim_RunUntil(2000);
        port.ask("g010005");
        sim_RunUntil(45'000);
        buttons_Talk(true);  // which brings the scan there
        sim_RunFor(3000);
        buttons_Talk(false);
        sim_RunFor(500);
        port.ask("d012345-12347");
        sim_RunUntil(78'000);
    };
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SELECTIVE, MDC1200});
        scene_SetPriority(pages, LIST_WATCH, SELECTIVE);
    };
    sim_Fleet({{scans, change}, {[] { callForHelpOnMdc1200(1000); }}, {calls}});
}

TEST(Scan, StaysWithWhomItsUserHasCalledBehindAnAlarmElsewhere) {
    const auto calls = [] {
        startWith(LIST_WATCH);
        sim_RunUntil(55'000);
        SimController().ask("d012346-12345");
        sim_RunUntil(75'000);  // the alarm's minute is over, his call isn't
        EXPECT_EQ(visitedIn(3000), 1);
    };
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SELECTIVE, MDC1200});
        pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_TALK_CHANNEL);
        pages.set(scanList_talkChannel, LIST_WATCH, 0, SELECTIVE);
        pages.set(scanList_leavesLanding, LIST_WATCH, 0, 1);
    };
    sim_Fleet({{calls, change}, {[] { callForHelpOnMdc1200(1000); }}});
}

TEST(Scan, StaysWithACallThatRingsAsTheConversationBeforeItEnds) {
    const auto scans = [] {
        startWith(LIST_WATCH);
        sim_RunUntil(7000);
        EXPECT_EQ(talk(), "Selective");
        sim_RunUntil(55'000);
        EXPECT_TRUE(rxCall_IsInCall());
        EXPECT_EQ(visitedIn(3000), 1);
    };
    const auto calls = [] {
        SimController port;
        sim_StartRadio();
        sim_RunUntil(2000);
        port.ask("g010005");
        for (const uint32_t ms : {4000, 13'000}) {
            sim_RunUntil(ms);
            port.ask("d012345-12346");
        }
        sim_RunUntil(58'000);
    };
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SELECTIVE, REGION_A});
    };
    sim_Fleet({{scans, change}, {calls}});
}

TEST(Scan, StaysWithASelectiveCallUntilItsUserHasAnsweredWhoeverTalksOnThePriorityChannel) {
    bool answers = true;
    const auto scans = [&] {
        startWith(LIST_WATCH);
        sim_RunUntil(7000);
        EXPECT_TRUE(rxCall_IsInCall());
        scene_Carrier(REGION_A);
        sim_RunFor(3000);
        EXPECT_TRUE(!answers || talk() == "Selective");
        EXPECT_EQ(heardAfter(answers ? 3000 : 18'000), "Region A");
        EXPECT_FALSE(rxCall_IsInCall());
    };
    const auto calls = [] {
        SimController port;
        sim_StartRadio();
        sim_RunUntil(2000);
        port.ask("g010005");
        sim_RunUntil(4000);
        port.ask("d012345-12346");
        sim_RunUntil(30'000);
    };
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SELECTIVE, REGION_A});
        scene_SetPriority(pages, LIST_WATCH, REGION_A);
    };
    sim_Fleet({{scans, change}, {calls}});
    answers = false;  // it is missed then
    sim_Fleet({{scans, change}, {calls}});
}

// Whoever needs help opens his microphone later, where the scan then has to come by.
TEST(Scan, GoesOnBehindItsPriorityChannelAlsoWhereItHasStayedWithACallForHelp) {
    const auto scans = [] {
        startWith(LIST_WATCH);
        sim_RunUntil(9000);
        EXPECT_EQ(visitedIn(1000), 1);
        scene_Carrier(REGION_A);
        EXPECT_EQ(heardAfter(5000), "Region A");
        scene_Silence(REGION_A);
        sim_RunFor(4000);
        EXPECT_GT(visitedIn(1000), 1);
    };
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, REGION_A, MDC1200});
        scene_SetPriority(pages, LIST_WATCH, REGION_A);
    };
    sim_Fleet({{scans, change}, {[] { callForHelpOnMdc1200(1000); }}});
}

TEST(Scan, GoesOnBehindACallForHelpAlsoWhereItsUserTalksOnAnotherChannel) {
    const auto scans = [] {
        startWith(LIST_WATCH);
        sim_RunUntil(10'000);
        EXPECT_EQ(talk(), "Simplex");
        sim_RunUntil(70'000);
        EXPECT_TRUE(isSearching());
    };
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, REGION_A, MDC1200});
        pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_SELECTED);
        pages.set(scanList_leavesLanding, LIST_WATCH, 0, 1);
    };
    sim_Fleet({{scans, change}, {[] { callForHelpOnMdc1200(1000); }}});
}

// A whistle may sound like the first tone of a call, but no call follows.
TEST(Scan, GoesOnThoughAToneNeverEnds) {
    for (const SceneList list : {LIST_WATCH, LIST_VOTING}) {
        SCOPED_TRACE(list);
        const auto scans = [list] {
            startWith(list);
            sim_RunUntil(10'000);
            EXPECT_GT(visitedIn(20'000), 1);
        };
        const auto whistles = [] {
            SimController port;
            sim_StartRadio();
            sim_RunUntil(2000);
            port.ask("g010005");
            sim_RunUntil(4000);
            buttons_Talk(true);
            sim_RunFor(500);
            mouth_Connected().tone(TONE_SELCALL, 0, 3);
            sim_RunUntil(30'000);
        };
        sim_Fleet({{scans, quietOn(list)}, {whistles}});
    }
}

// The carrier is there half a second before the first tone.
TEST(Scan, DoesntLookElsewhereAsTheTonesOfACallBegin) {
    const auto looksOften = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {REGION_A, SELECTIVE});
        givePriority(pages, LIST_WATCH);
        for (const ParamField time : {scanList_priorityStandingMs, scanList_priorityBusyMs})
            pages.set(time, LIST_WATCH, 0, 500);
    };
    for (const uint32_t callMs : {5100, 5150, 5175, 5200}) {
        SCOPED_TRACE(callMs);
        const auto scans = [] {
            startWith(LIST_WATCH);
            sim_RunUntil(8000);
            EXPECT_TRUE(rxCall_IsInCall());
        };
        sim_Fleet({{scans, looksOften}, {talksAndCalls(callMs)}});
    }
}

TEST(Scan, LetsItsUserAnswerThoughAStrangerTalksOnAPriorityChannel) {
    const auto change = [](Personality& pages) {
        givePriority(pages, LIST_WATCH);
        for (const ParamField time : {scanList_priorityStandingMs, scanList_priorityBusyMs})
            pages.set(time, LIST_WATCH, 0, 500);
        pages.set(channel_busyLockout, SIMPLEX, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
    };
    onRadio(change, [] {
        scene_Carrier(WITH_CTCSS);  // without its tone
        start(LIST_WATCH);
        for (uint32_t ms = 200; ms < 1200; ms += 4) {
            scene_Carrier(SIMPLEX);
            sim_RunFor(1000);
            scene_Silence(SIMPLEX);
            sim_RunFor(ms);
            EXPECT_EQ(talk(), "Simplex") << ms << " ms behind somebody's last word";
        }
    });
}

TEST(Scan, HearsAgainWhenALookAtAPriorityChannelGetsNoAnswer) {
    onRadio([](Personality& pages) { givePriority(pages, LIST_WATCH); },
            [] {
                start(LIST_WATCH);
                scene_Carrier(SIMPLEX);
                EXPECT_EQ(heardAfter(500), "Simplex");
                while (rfBlock_OnAir().receiveHz < 441'000'000) sim_RunFor(0);
                rx_LoadBandLevels();  // forgets who waits for a level
                EXPECT_EQ(heardAfter(600), "Simplex");
                EXPECT_FALSE(cp_SamplerBusy());
            });
}

TEST(Scan, LosesNoMessageToALookAtItsPriorityChannel) {
    const std::string text(120, 'x');
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT, WITH_CTCSS});
        givePriority(pages, LIST_WATCH);
        pages.set(scanList_priorityStandingMs, LIST_WATCH, 0, 1000);
    };
    const auto sender = [&] {
        sim_StartRadio();
        sim_RunUntil(3000);
        SimController port;
        port.send("a3220400002002" + text);
        sim_RunUntil(10'000);
        EXPECT_NE(port.heard().find("p1D1"), std::string::npos);
        port.ask("g020001");
        buttons_Talk(true);
        sim_RunUntil(12'000);
        buttons_Talk(false);
        sim_RunUntil(12'200);
        simDmr_SendText(SIM_DMR_DIRECT, 2002, text);
        sim_RunUntil(25'000);
    };
    const auto scanner = [&] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController port;
        start(LIST_WATCH);
        sim_RunUntil(10'000);
        EXPECT_NE(port.heard().find("r14000FF s" + text), std::string::npos) << "on Simplex";
        sim_RunUntil(25'000);
        EXPECT_NE(port.heard().find("r55000FF2001"), std::string::npos) << "on DMR direct";
    };
    sim_Fleet({{sender, change}, {scanner, change}});
}

// Nobody answers what somebody else is sent, or where a vehicle is.
TEST(Scan, StaysOnlyForMessagesToItsUser) {
    constexpr struct {
        const char* address;
        bool stays;
        uint32_t talksOnHz;  // afterwards
    } cases[] = {{"2002", true, 449'400'000}, {"2009", false, 440'100'000}};
    for (const auto& [address, stays, talksOnHz] : cases) {
        const auto sender = [address = address] {
            sim_StartRadio();
            sim_RunUntil(3000);
            SimController port;
            port.send(std::string("a192040000") + address + "Hello");
            sim_RunUntil(6000);
        };
        const auto scanner = [stays = stays, talksOnHz = talksOnHz] {
            startWith(LIST_WATCH);
            sim_RunUntil(3600);
            EXPECT_TRUE(persScan_IsStopped());
            sim_RunUntil(5000);
            EXPECT_EQ(persScan_IsStopped(), stays);
            EXPECT_EQ(simPanel_Text().find("Scanning") == std::string::npos, stays);
            const ChannelEntry answersOn = persScan_AnswerChannel();  // also for texts and calls
            buttons_Talk(true);
            sim_RunUntil(6000);
            EXPECT_NEAR(rfBlock_OnAir().transmitHz, talksOnHz, 10);
            EXPECT_EQ(answersOn, persScan_AnswerChannel());
        };
        sim_Fleet(
            {{sender, [](Personality& pages) { pages.set(powerUp_channel, 0, 0, WITH_CTCSS); }},
             {scanner, nullptr}});
    }
}

// Its user learns nothing of it. PTT answers whom he has heard, or who has written to him since.
TEST(Scan, TellsADeskWhereItIsAndGoesOnAsBefore) {
    const auto change = [](uint16_t channel) {
        return [channel](Personality& pages) {
            pages.set(powerUp_channel, 0, 0, channel);
            simDmr_AllowPositions(pages);
            scene_SetMembers(pages, LIST_WATCH, {SIM_DMR_DIRECT, WITH_CTCSS});
        };
    };
    constexpr struct {
        const char* writes;  // a moment before
        const char* asks;
        const char* answer;
        uint32_t talksOnHz;
    } cases[] = {{"", "w070300002001", "w0700002001", 449'400'000},
                 {"", "d922001", "p1C1", 449'400'000},
                 {"s0500002001Hello", "d922001", "p1C1", 446'500'000}};
    for (const auto& [writes, asks, answer, talksOnHz] : cases) {
        SCOPED_TRACE(std::string(writes) + " " + asks);
        const auto scanner = [talksOnHz] {
            startWith(LIST_WATCH);
            sim_RunUntil(4500);
            EXPECT_EQ(scene_Heard(), "CTCSS");
            sim_RunUntil(14'000);
            EXPECT_FALSE(persScan_IsStopped());
            buttons_Talk(true);
            sim_RunUntil(15'000);
            EXPECT_NEAR(rfBlock_OnAir().transmitHz, talksOnHz, 10);
        };
        const auto desk = [writes, asks, answer] {
            SimController port;
            port.ask("f061");
            port.ask("w07011");
            sim_RunUntil(9000);
            if (*writes != '\0') port.send(writes);
            sim_RunUntil(10'000);
            EXPECT_NE(port.ask(asks, 3000).find(answer), std::string::npos);
            sim_RunUntil(14'000);
        };
        const auto talker = [] {
            sim_StartRadio();
            simDmr_Talk(4000, 5000);
        };
        sim_Fleet({{scanner, change(SIMPLEX)},
                   simDmr_Radio(SIM_DMR_DIRECT, desk, change(SIM_DMR_DIRECT)),
                   {talker, change(WITH_CTCSS)}});
    }
}

// No speaker closes behind those of others, and they keep its own from the air.
TEST(Scan, StandsOnlyForAsLongAsPositionsTakeWhereItIsQuietUntilCalled) {
    const auto reports = [](Personality& pages) {
        constexpr uint16_t CALLS = 2;
        pages.set(powerUp_channel, 0, 0, SELECTIVE);
        pages.set(profile_quietUntilCalled, CALLS, 0, 1);
        pages.set(profile_locationChannel, CALLS, 0, 1);
        pages.set(profile_locationParameter, CALLS, 0, 1);
        pages.set(reportTriggers_everySeconds, 0, 0, 10);
        pages.set(channel_reportTo, SELECTIVE, 0, CHANNEL_REPORT_TO_THIS_CHANNEL);
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SELECTIVE});
        pages.set(scanList_talkChannel, LIST_WATCH, 0, SELECTIVE);
    };
    const auto scanner = [] {
        startWith(LIST_WATCH);
        sim_RunUntil(10'000);
        uint32_t stoodMs = 0;
        for (uint32_t passed = 0; passed < 100'000; passed += 10) {
            sim_RunFor(0);
            if (persScan_IsStopped()) stoodMs += 10;
        }
        EXPECT_LT(stoodMs, 15'000u);
    };
    const auto colleague = [] {
        sim_StartRadio();
        sim_RunUntil(112'000);
    };
    sim_Fleet({{scanner, reports}, {colleague, reports}});
}

TEST(Scan, StaysForTheAnswerToWordsRightBehindADesksQuestion) {
    const auto change = [](Personality& pages) {
        pages.set(profile_locationChannel, SIM_DMR_PROFILE, 0, 6);
        pages.set(profile_locationParameter, SIM_DMR_PROFILE, 0, 1);
        scene_SetMembers(pages, LIST_WATCH, {SIM_DMR_DIRECT, WITH_CTCSS});
    };
    const auto scanner = [] {
        startWith(LIST_WATCH);
        simDmr_Talk(15'000, 16'000);
        sim_RunUntil(21'000);
        EXPECT_TRUE(persScan_IsStopped());
    };
    const auto desk = [] {
        SimController port;
        port.ask("f061");
        port.ask("w07011");
        simDmr_Talk(4000, 5000);
        sim_RunUntil(14'000);
        port.send("w070300002001");
        sim_RunUntil(21'000);
    };
    sim_Fleet({{scanner, change}, simDmr_Radio(SIM_DMR_DIRECT, desk, change)});
}

TEST(Scan, TakesTheFirstMessageThatItHearsOnADmrChannel) {
    const auto on = [](SceneChannel channel) {
        return [channel](Personality& pages) {
            scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT, REPEATER, WITH_CTCSS});
            pages.set(powerUp_channel, 0, 0, channel);
        };
    };
    for (const uint32_t moment : {0, 50, 100, 150, 200}) {  // of its way through the list
        SCOPED_TRACE(moment);
        const auto sender = [moment] {
            sim_StartRadio();
            sim_RunUntil(4000 + moment);
            simDmr_SendText(SIM_DMR_DIRECT, 2001, "Hello");
            sim_RunUntil(7000);
        };
        const auto scanner = [] {
            startWith(LIST_WATCH);
            sim_RunUntil(7000);
            EXPECT_EQ(simPanel_Text(), "Base / Hello / Clear  Call log");
            EXPECT_EQ(persScan_CurrentChannel(), SIM_DMR_DIRECT);  // PTT answers there
        };
        sim_Fleet({{scanner, on(SIMPLEX)}, {sender, on(SIMPLEX)}});
    }
}

// It tells of the call for as long as it awaits a reply.
TEST(Scan, DoesntStopAtARepeaterWhereACallHasJustEnded) {
    SimSite site("repeater");
    const auto on = [](SceneChannel channel) {
        return [channel](Personality& pages) {
            scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_REPEATER, WITH_CTCSS});
            pages.set(powerUp_channel, 0, 0, channel);
        };
    };
    const auto talker = [] {
        sim_StartRadio();
        sim_RunUntil(4000);
        buttons_Talk(true);
        sim_RunUntil(6000);
        buttons_Talk(false);
        sim_RunUntil(9000);
    };
    const auto scanner = [] {
        sim_StartRadio();
        sim_RunUntil(7000);
        start(LIST_WATCH);
        sim_RunUntil(8000);
        scene_Carrier(SIMPLEX);
        EXPECT_EQ(heardAfter(500), "Simplex");
    };
    sim_Fleet({{scanner, on(SIMPLEX)}, {talker, on(SceneChannel(SIM_DMR_REPEATER))}});
}

TEST(Scan, StandsWhereADmrCallAlertHasComeUntilItIsAnswered) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT, REPEATER});
    };
    for (const uint32_t moment : {0, 50, 100, 150}) {  // of its way through the list
        SCOPED_TRACE(moment);
        const auto sender = [moment] {
            sim_StartRadio();
            sim_RunUntil(2000);
            SimController port;
            port.ask("g020001");
            sim_RunUntil(4000 + moment);
            port.ask("d912002");
            sim_RunUntil(12'000);
        };
        const auto scanner = [] {
            startWith(LIST_WATCH);
            sim_RunUntil(12'000);
            EXPECT_TRUE(rxCall_IsInCall());
            EXPECT_EQ(persScan_CurrentChannel(), SIM_DMR_DIRECT);  // PTT answers there
        };
        sim_Fleet({{sender}, {scanner, change}});
    }
}

TEST(Scan, ACallAlertDoesNotRingOverWhoeverTalksOnItsPriorityChannel) {
    const auto sender = [] {
        SimController port;
        sim_RunUntil(4000);
        port.ask("d912002");
        sim_RunUntil(12'000);
    };
    const auto scanner = [] {
        startWith(LIST_WATCH);
        sim_RunUntil(6000);
        EXPECT_TRUE(rxCall_IsInCall());
        scene_Carrier(SIMPLEX);
        sim_RunFor(3000);
        EXPECT_TRUE(audioPage_Text().starts_with("speaker open")) << audioPage_Text();
        EXPECT_TRUE(simPanel_Text().starts_with("Call alert")) << simPanel_Text();
    };
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT});
        scene_SetPriority(pages, LIST_WATCH, SIMPLEX);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, sender), {scanner, change}});
}

// His answer would go to the user's own channel then.
TEST(Scan, TakesACallForHelpThatItHasHeardElsewhereOffTheDisplayAsItEnds) {
    const auto victim = [] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController port;
        port.ask("g020001", 4000);
        port.ask("f20", 14'000);
    };
    const auto scanner = [] {
        startWith(LIST_WATCH);
        sim_RunUntil(12'000);
        EXPECT_TRUE(simPanel_Text().starts_with("Emergency call / Unit 2001 / "))
            << simPanel_Text();
        request(SCAN_REQUEST_END, LIST_WATCH);
        sim_RunUntil(14'000);
        EXPECT_EQ(simPanel_Text(), "Simplex / Local / Zones  Menu");
    };
    sim_Fleet({{victim}, {scanner, [](Personality& pages) {
                              scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT});
                          }}});
}

// Its receiver may just be at a priority channel, or on its way back.
TEST(Scan, LetsItsUserAnswerAtAnyMoment) {
    sim_PlaySeeds(12, [](uint32_t seed) {
        static constexpr uint16_t members[] = {SIMPLEX, SIM_DMR_DIRECT, SELECTIVE, SIM_DMR_DIRECT};
        std::mt19937 chance(seed);
        const uint16_t channel = members[chance() % std::size(members)];
        const uint32_t answersMs = 5000 + chance() % 2900;
        const auto looksOften = [seed](Personality& pages) {
            scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT, SELECTIVE});
            givePriority(pages, LIST_WATCH);
            pages.set(scanList_talkChannel, LIST_WATCH, 0, members[seed / 2 % 2]);
            if (seed % 2) pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_TALK_CHANNEL);
            pages.set(scanList_priorityStandingMs, LIST_WATCH, 0, 300);
        };
        const auto stays = [channel](Personality& pages) {
            pages.set(powerUp_channel, 0, 0, channel);
        };
        const auto answers = [answersMs] {
            startWith(LIST_WATCH);
            sim_RunUntil(answersMs);
            buttons_Talk(true);
            sim_RunUntil(9000);
        };
        const auto talks = [answersMs] {
            sim_StartRadio();
            sim_RunUntil(3000);
            buttons_Talk(true);
            sim_RunUntil(4900);
            buttons_Talk(false);
            sim_RunUntil(answersMs + 800);
            EXPECT_NE(audioPage_Text(), "speaker closed\n");
            sim_RunUntil(9000);
        };
        sim_Fleet({{answers, looksOften}, {talks, stays}}, seed);
    });
}

// The radio goes to one of its channels for the message, and whoever talks needs it there, too.
TEST(Scan, LetsAControllerTalkAlsoAsItsMessageBegins) {
    const auto dmr = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIM_DMR_DIRECT, SIMPLEX});
        pages.set(powerUp_channel, 0, 0, SIM_DMR_DIRECT);
    };
    onRadio(dmr, [] {
        SimController port;
        for (uint32_t ms = 0; ms < 40; ms += 4) {
            start(LIST_WATCH);
            port.send("d98200901");  // a status
            sim_RunFor(ms);
            port.send("f91");
            sim_RunFor(3000);
            EXPECT_TRUE(pers_IsSerialTalkOn()) << ms << " ms behind the message";
            port.send("f90");
            sim_RunFor(20'000);
        }
    });
}

// The channel that it has checked last needs a call of its own before speech.
TEST(Vote, WithinAScanIsAnsweredWhereItStands) {
    const auto change = [](Personality& pages) {
        constexpr uint16_t inner = SCENE_INNER_LIST | LIST_VOTING;
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT, inner});
        pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_LAST_CHECKED);
        pages.set(channel_busyLockout, REGION_A, 0, CHANNEL_BUSY_LOCKOUT_OWN_SIGNAL);
    };
    onRadio(change, [] {
        start(LIST_WATCH);
        sim_RunFor(2000);
        scene_Carrier(REGION_A, -70);
        EXPECT_EQ(heardAfter(5000), "Region A");
        scene_Silence(REGION_A);
        sim_RunFor(700);
        EXPECT_EQ(talk(), "Region A");
    });
}

TEST(Scan, TellsWhoAnswersWhereItStands) {
    constexpr uint16_t MDC = 11;
    const auto talksElsewhere = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, MDC});
        pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_TALK_CHANNEL);
        pages.set(scanList_talkChannel, LIST_WATCH, 0, SIMPLEX);
    };
    const auto answers = [] {
        startWith(LIST_WATCH);
        sim_RunUntil(6000);
        buttons_Talk(true);
        sim_RunUntil(8000);
    };
    const auto talks = [] {
        sim_StartRadio();
        sim_RunUntil(3000);
        buttons_Talk(true);
        sim_RunUntil(5000);
        buttons_Talk(false);
        sim_RunUntil(8000);
        EXPECT_EQ(simPanel_Text(), "07D1 / Clear  Menu");
    };
    sim_Fleet({{answers, talksElsewhere},
               {talks, [](Personality& pages) { pages.set(powerUp_channel, 0, 0, MDC); }}});
}

TEST(Scan, GoesToADmrCallOnItsPriorityChannelFromAnAnalogOne) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, REPEATER, SIM_DMR_DIRECT});
        pages.set(scanList_priority1, LIST_WATCH, 0, SCAN_LIST_PRIORITY1_FIXED);
        pages.set(scanList_priorityChannel1, LIST_WATCH, 0, SIM_DMR_DIRECT);
    };
    const auto scanner = [] {
        startWith(LIST_WATCH);
        scene_Carrier(SIMPLEX);
        sim_RunUntil(5000);
        EXPECT_EQ(scene_Heard(), "Simplex");
        EXPECT_TRUE(simDmr_HearsAt(7800));
        EXPECT_EQ(simPanel_Text(), "Base / Group 101 / End");
    };
    const auto talker = [] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController().ask("g020001");
        simDmr_Talk(5000, 8000);
    };
    sim_Fleet({{scanner, change}, {talker}});
}

TEST(Scan, GoesToADmrCallOnItsPriorityChannelFromAnAnalogOneOfThatFrequency) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, REPEATER, SIM_DMR_DIRECT});
        scene_SetPriority(pages, LIST_WATCH, SIM_DMR_DIRECT);
        pages.set(channel_receiveHz, SIMPLEX, 0, 446'500'000);
    };
    const auto scanner = [] {
        startWith(LIST_WATCH);
        scene_Carrier(SIMPLEX);
        sim_RunUntil(4000);
        scene_Silence(SIMPLEX);
        EXPECT_EQ(talk(), "Simplex");
        EXPECT_TRUE(simDmr_HearsAt(7800));
    };
    sim_Fleet({{scanner, change}, simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(5000, 8000); })});
}

// He may end soon behind the look that has found him.
TEST(Scan, LetsItsUserAnswerWhoeverCallsHimAloneOnThePriorityChannel) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIM_DMR_REPEATER, SIM_DMR_DIRECT});
        pages.set(scanList_priority1, LIST_WATCH, 0, SCAN_LIST_PRIORITY1_FIXED);
        pages.set(scanList_priorityChannel1, LIST_WATCH, 0, SIM_DMR_DIRECT);
        pages.set(scanList_priorityBusyMs, LIST_WATCH, 0, 1000);
    };
    const SimSite repeater("repeater");
    for (const uint32_t endMs : {6700, 6900, 7100, 7300}) {
        SCOPED_TRACE(endMs);
        const auto scanner = [endMs] {
            startWith(LIST_WATCH);
            EXPECT_TRUE(simDmr_HearsAt(5500));
            simDmr_Talk(endMs + 1000, endMs + 2000);
            EXPECT_EQ(simPanel_Text(), "Call from / Base / End");
        };
        const auto caller = [endMs] {
            SimController port;
            sim_RunUntil(5000);
            port.send("d72001");
            simDmr_Talk(6000, endMs);
            sim_RunUntil(endMs + 2000);
        };
        const auto talker = [endMs] {
            simDmr_Talk(4000, 9000);
            sim_RunUntil(endMs + 2000);
        };
        sim_Fleet({{scanner, change},
                   simDmr_Radio(SIM_DMR_DIRECT, caller),
                   simDmr_Radio(SIM_DMR_REPEATER, talker)});
    }
}

TEST(Scan, HearsAGroupWithoutGapsWhereItsPriorityChannelIsForAnotherOneOfThatFrequency) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIM_DMR_REPEATER, SIM_DMR_DIRECT});
        pages.set(scanList_priority1, LIST_WATCH, 0, SCAN_LIST_PRIORITY1_FIXED);
        pages.set(scanList_priorityChannel1, LIST_WATCH, 0, SIM_DMR_REPEATER);
        for (const ParamField field : {channel_receiveHz, channel_transmitHz})
            pages.set(field, SIM_DMR_REPEATER, 0, 446'500'000);
        pages.set(channel_defaultGroup, SIM_DMR_REPEATER, 0, 3);
        pages.set(channel_receiveGroups, SIM_DMR_REPEATER, 0, 0);
    };
    const auto scanner = [] {
        startWith(LIST_WATCH);
        for (uint32_t ms = 5500; ms < 10'000; ms += 100) EXPECT_TRUE(simDmr_HearsAt(ms)) << ms;
    };
    sim_Fleet({{scanner, change}, simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(4000, 10'000); })});
}

namespace {

constexpr uint32_t SELECTIVE_PROFILE = 2;
void takeSelectiveCalls(Personality& pages) {  // on the repeaters
    for (const uint32_t region : {REGION_A, REGION_B})
        pages.set(channel_profile, region, 0, SELECTIVE_PROFILE);
}

// From one of the repeaters, perhaps behind a selective call.
std::function<void()> talkFrom(const char* channel, const char* call, uint32_t fromMs,
                               uint32_t untilMs) {
    return [=] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController port;
        port.ask(channel, 3000);
        if (*call) port.ask(call);
        simDmr_Talk(fromMs, untilMs);
    };
}

}  // namespace

TEST(Vote, GoesOnBehindACallAmidWhichItHasVotedAgain) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SCENE_INNER_LIST | LIST_VOTING});
        pages.set(profile_monitorSeconds, SELECTIVE_PROFILE, 0, 5);
        takeSelectiveCalls(pages);
    };
    for (const SceneList list : {LIST_VOTING, LIST_WATCH}) {  // alone, and within a scan
        SCOPED_TRACE(list);
        const auto answers = [list] {
            startWith(list);
            simDmr_Talk(9000, 10'000);
            EXPECT_EQ(heardAfter(12'000), "Region A");
            sim_RunUntil(42'000);
            EXPECT_EQ(scene_Heard(), "Region B");
        };
        sim_Fleet({{answers, change},
                   {talkFrom("g030001", "d012345-12346", 11'000, 24'000), change},
                   {talkFrom("g030002", "", 35'000, 48'000), change}});
    }
}

// It votes again behind its user's words, when often nobody is heard. He may also drive on.
TEST(Vote, KeepsACallOnAllRepeaters) {
    const auto change = [](Personality& pages) {
        pages.set(profile_quietUntilCalled, SELECTIVE_PROFILE, 0, 1);
        takeSelectiveCalls(pages);
    };
    const auto answers = [] {
        startWith(LIST_VOTING);
        simDmr_Talk(9000, 10'000);
        simDmr_Talk(19'000, 20'000);
        EXPECT_EQ(heardAfter(4000), "Region A");
        sim_RunUntil(40'000);
        EXPECT_EQ(scene_Heard(), "Region B");
    };
    sim_Fleet({{answers, change},
               {talkFrom("g030001", "d012345-12346", 22'000, 26'000), change},
               {talkFrom("g030002", "", 38'000, 42'000), change}});
}

// It votes again every 10 s while he talks.
TEST(Vote, WithinAScanHearsWhomItsUserHasAnsweredToTheEnd) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SCENE_INNER_LIST | LIST_VOTING});
        pages.set(profile_quietUntilCalled, SELECTIVE_PROFILE, 0, 1);
        takeSelectiveCalls(pages);
    };
    const auto answers = [] {
        startWith(LIST_WATCH);
        simDmr_Talk(9000, 10'000);
        sim_RunUntil(35'000);
        EXPECT_EQ(scene_Heard(), "Region A");
    };
    sim_Fleet({{answers, change}, {talkFrom("g030001", "d012345-12346", 12'000, 36'000), change}});
}

// He is told of both, whenever the second one calls.
TEST(Vote, StaysWithWhoeverCallsUntilHeIsAnswered) {
    const auto change = [](Personality& pages) {
        takeSelectiveCalls(pages);
        pages.set(callTiming_leadMs, 0, 0, 1500);
    };
    const auto voter = [] {
        startWith(LIST_VOTING);
        sim_RunUntil(90'000);
        EXPECT_TRUE(simPanel_Text().starts_with("Called by / ")) << simPanel_Text();
    };
    const auto callAt = [](const char* call, uint32_t ms) {
        return [=] {
            sim_StartRadio();
            sim_RunUntil(2000);
            SimController port;
            port.ask("g030001", ms - 2000);
            port.ask(call);
            sim_RunUntil(ms + 3000);
        };
    };
    for (uint32_t ms = 20'000; ms < 22'000; ms += 100) {
        SCOPED_TRACE(ms);
        sim_Fleet({{voter, change},
                   {callAt("d012345-12346", 8000), change},
                   {callAt("d012345-12347", ms), change}},
                  ms);
    }
}

// Its user has opened the speaker amid the ring, and answers while the radio is on no channel.
TEST(Vote, EndsAConversationAmidWhichNobodyTalks) {
    const auto change = [](Personality& pages) {
        pages.set(profile_quietUntilCalled, SELECTIVE_PROFILE, 0, 1);
        pages.set(channel_profile, REGION_A, 0, SELECTIVE_PROFILE);
    };
    const auto answers = [] {
        startWith(LIST_VOTING);
        sim_RunUntil(18'000);
        simPanel_Press("f1");
        sim_RunUntil(21'000);
        simPanel_Press("right");
        sim_RunUntil(72'000);
        EXPECT_EQ(scene_Heard(), "nothing");
    };
    sim_Fleet({{answers, change}, {talkFrom("g030001", "d012345-12346", 70'000, 74'000), change}});
}

TEST(Vote, HearsDmrAndGoesOnAfterwards) {
    const auto voter = [] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController port;
        start(LIST_VOTING);
        for (const uint32_t endsMs : {8000, 18'000}) {  // a status, then a call
            sim_RunUntil(endsMs - 3000);
            EXPECT_NE(port.heard().find("p212020001"), std::string::npos);
            sim_RunUntil(endsMs);
            EXPECT_NE(port.heard().find("p211030011"), std::string::npos);
        }
        EXPECT_TRUE(isSearching());
    };
    const auto sender = [] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController port;
        port.ask("g020001");
        sim_RunUntil(3500);
        port.send("d98200101");
        simDmr_Talk(9000, 10'000);
        sim_RunUntil(19'000);
    };
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_VOTING, {SIM_DMR_REPEATER, SIM_DMR_DIRECT});
    };
    sim_Fleet({{voter, change}, {sender}});
}

namespace {

// The first radio votes over two DMR channels, each with one of the others.
void voteOverDmr(const std::function<void()>& votes, const std::function<void()>& onDirect,
                 const std::function<void()>& onRepeater) {
    const SimSite repeater("repeater");
    const auto voter = [&] {
        startWith(LIST_VOTING);
        votes();
    };
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_VOTING, {SIM_DMR_REPEATER, SIM_DMR_DIRECT});
    };
    sim_Fleet({{voter, change},
               simDmr_Radio(SIM_DMR_DIRECT, onDirect),
               simDmr_Radio(SIM_DMR_REPEATER, onRepeater)});
}

}  // namespace

// He may have driven out of the reach of whoever has called him.
TEST(Vote, WhileACallRingsHearsOthersBehindTheNextRepeater) {
    const auto hears = [] {
        EXPECT_TRUE(simPanel_WaitFor("Call alert / Base", 4000));
        EXPECT_TRUE(simDmr_HearsAt(14'000));
    };
    const auto calls = [] {
        sim_RunUntil(4000);
        SimController().ask("d912001", 8000);
    };
    voteOverDmr(hears, calls, [] { simDmr_Talk(12'000, 15'000); });
}

TEST(Vote, TakesTheChosenGroupToTheNextRepeater) {
    const auto chooses = [] {
        sim_RunUntil(6000);
        SimController().ask("d8102");
        EXPECT_TRUE(simPanel_WaitFor("DMR repeater / Group 102", 14'000));
        simDmr_Talk(20'000, 23'000);
    };
    const auto hears = [] {
        simDmr_Talk(12'000, 14'000);
        sim_RunUntil(22'000);
        EXPECT_EQ(simPanel_Text(), "Unit 2001 / Group 102 / End");
    };
    voteOverDmr(
        chooses, [] { simDmr_Talk(4000, 5000); }, hears);
}

TEST(Scan, KeepsTheGroupThatIsChosenWhileItStandsOnAChannel) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIM_DMR_DIRECT, SIM_DMR_REPEATER});
        pages.set(scanList_mode, LIST_WATCH, 0, SCAN_LIST_MODE_SCAN);
    };
    const auto scans = [] {
        startWith(LIST_WATCH);
        sim_RunUntil(6000);
        SimController().ask("d8102");
        sim_RunUntil(16'000);
        EXPECT_EQ(simPanel_Text(), "Watch / Group 102 / Zones  Menu");
        simDmr_Talk(16'000, 18'000);
    };
    const auto hears = [] {
        simDmr_Talk(4000, 5000);
        sim_RunUntil(17'500);
        EXPECT_EQ(simPanel_Text(), "Unit 2001 / Group 102 / End");
    };
    sim_Fleet({{scans, change}, simDmr_Radio(SIM_DMR_DIRECT, hears)});
}

TEST(Scan, NamesNoGroupWherePttGoesToAnAnalogChannel) {
    const auto change = [](Personality& pages) {
        scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, SIM_DMR_DIRECT});
        pages.set(scanList_talkOn, LIST_WATCH, 0, SCAN_LIST_TALK_ON_SELECTED);
    };
    const auto scans = [] {
        startWith(LIST_WATCH);
        sim_RunUntil(7000);
        SimController().ask("d8102");
        sim_RunUntil(16'000);
        EXPECT_EQ(simPanel_Text(), "Watch / Scanning / Zones  Menu");
    };
    sim_Fleet({{scans, change}, simDmr_Radio(SIM_DMR_DIRECT, [] { simDmr_Talk(4000, 5000); })});
}

TEST(Scan, IsToldAtTheSerialPort) {
    const auto scanner = [] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController port;
        EXPECT_EQ(port.ask("g040011"), "p211040011");
        sim_RunUntil(3900);
        EXPECT_NE(port.heard().find("p212010003"), std::string::npos);
        EXPECT_EQ(scene_Heard(), "CTCSS");
        sim_RunUntil(6900);
        EXPECT_EQ(port.heard().find("p211"), std::string::npos);
        sim_RunUntil(7500);
        EXPECT_NE(port.heard().find("p211040011"), std::string::npos);
    };
    const auto talker = [] {
        sim_StartRadio();
        sim_RunUntil(2000);
        SimController().ask("g3");
        sim_RunUntil(3000);
        buttons_Talk(true);
        sim_RunUntil(4000);
        buttons_Talk(false);
        sim_RunUntil(7500);
    };
    sim_Fleet({{scanner}, {talker}});
}

// --- Chance

namespace {

std::mt19937 generator;
uint32_t chance(uint32_t n) { return generator() % n; }

SceneChannel anyChannel() {
    constexpr SceneChannel channels[] = {SIMPLEX,   REPEATER, WITH_CTCSS, WITH_DCS,
                                         SELECTIVE, REGION_A, REGION_B,   REGION_C};
    return channels[chance(std::size(channels))];
}
SceneList anyList() { return static_cast<SceneList>(chance(3)); }

void shuffleSettings(Personality& pages) {
    constexpr ParamField switches[] = {
        scanList_startsAtOnce,     scanList_withSelected,   scanList_holdsAfterTalk,
        scanList_leavesLanding,    scanList_resumeByUser,   scanList_checksTone,
        scanList_voteByLevel,      scanList_votesAfterTalk, scanList_voteChecksTone,
        scanList_deletesPriority1, scanList_dwell};
    for (const SceneList list : {LIST_SCAN, LIST_VOTING, LIST_WATCH}) {
        for (const ParamField field : switches) pages.set(field, list, 0, chance(2));
        if (chance(2) == 0) givePriority(pages, list);
        pages.set(scanList_talkOn, list, 0, chance(6));
        pages.set(scanList_talkChannel, list, 0, anyChannel());
        pages.set(scanList_holdSeconds, list, 0, 1);
        for (const ParamField time : {scanList_priorityStandingMs, scanList_priorityBusyMs,
                                      scanList_resumeMs, scanList_resumeAfterTalkMs}) {
            pages.set(time, list, 0, 50 + chance(500));
        }
    }
    if (chance(3) == 0) scene_SetMembers(pages, LIST_WATCH, {1, SCENE_INNER_LIST | LIST_VOTING, 3});
    pages.set(channel_busyLockout, SIMPLEX, 0, chance(2));
    for (uint16_t channel = SIMPLEX; channel <= REGION_C; channel++) {
        pages.set(channel_reportTo, channel, 0, chance(3));
        uint32_t forReports = anyChannel();
        if (chance(3) == 0) forReports = SIM_DMR_DIRECT;
        pages.set(channel_reportChannel, channel, 0, forReports);
    }
}

void report() { posReport_Request(nullptr, REPORT_PERIODIC, false); }

void doAnything(SimController& port) {
    constexpr const char* commands[] = {"d012346-12345", "d1123", "f91", "f90", "f90"};
    switch (chance(16)) {
        case 0:
            return request(static_cast<ScanRequestKind>(chance(3)), anyList());
        case 1:
        case 2:
            return request(SCAN_REQUEST_START, anyList());
        case 3:
            return choose(anyChannel());
        case 4:
            return hang(chance(3) != 0);
        case 5:
            return osMsg_Call<persScan_Command>(TASK_ID_PERS, REQUESTER_UI);
        case 6:
            return osMsg_Call<persMmiHold_OnRequest>(TASK_ID_PERS, chance(4) == 0, REQUESTER_UI);
        case 7:
            return osMsg_Call<follow>(TASK_ID_PERS, chance(3) == 0);
        case 8:
            return port.send(commands[chance(std::size(commands))]);
        case 9:
        case 10:
            return scene_Carrier(anyChannel(), -60 - static_cast<int>(chance(50)),
                                 chance(2) * SCENE_TONE);
        case 11:
        case 12:
            return scene_Silence(anyChannel());
        case 13:
            return osMsg_Call<report>(TASK_ID_PERS);
    }
    buttons_Talk(chance(3) == 0);
}

void leaveAlone(SimController& port) {
    port.send("f90");
    buttons_Talk(false);
    osMsg_Call<persMmiHold_OnRequest>(TASK_ID_PERS, false, REQUESTER_UI);
    osMsg_Call<follow>(TASK_ID_PERS, false);
    for (uint16_t channel = SIMPLEX; channel <= REGION_C; channel++) {
        scene_Silence(static_cast<SceneChannel>(channel));
    }
    sim_RunFor(100);
    hang(true);
    sim_RunFor(8000);
    // A call that has connected waits 30 s for its number, and others wait for its end.
    for (int i = 0; i < 60 && pers_CurrentServiceKind() != SERVICE_NONE; i++) sim_RunFor(1000);
    sim_RunFor(3000);  // the scan has come back only now
}

void expectAtRest() {
    EXPECT_FALSE(rfBlock_OnAir().keyed);
    EXPECT_FALSE(linkSlot_AnyBusy() || pers_ChanUserAnyActive());
    EXPECT_EQ(pers_CurrentServiceKind(), SERVICE_NONE);
    EXPECT_TRUE(actList_IsAlone() && pers_IsHeadActiveOnTarget());
    EXPECT_EQ(persScan_IsActive(), convAdapt_ScanInUse());
    if (persScan_IsActive() && !paramDb_ReadField(scanList_holdsAfterTalk, persScan_ActiveList())) {
        EXPECT_FALSE(persScan_IsStopped());
        EXPECT_FALSE(convAdapt_OnChannel());
    }
    hang(false);
    EXPECT_NE(talk(), "nothing");
}

void fumble(unsigned seed) {
    constexpr uint32_t pausesMs[] = {1, 1, 10, 30, 100, 500};
    simClock_Seed(seed);
    SimController port;
    sim_NewErrors();
    for (int round = 0; round < 4 && !testing::Test::HasFailure(); round++) {
        for (int i = 0; i < 100; i++) {
            doAnything(port);
            if (chance(4) != 0) sim_RunFor(chance(pausesMs[chance(std::size(pausesMs))]));
        }
        leaveAlone(port);
        expectAtRest();
    }
    const std::string errors = " " + sim_NewErrors();
    for (const char* eventOutOfPlace : {" 256(", " 352(", " 626("}) {
        EXPECT_EQ(errors.find(eventOutOfPlace), std::string::npos) << errors;
    }
}

}  // namespace

class ScanByChance : public testing::TestWithParam<unsigned> {};
TEST_P(ScanByChance, AlwaysEndsInReceiveWithNoPlaceTaken) {
    static unsigned seed;
    seed = sim_Asked("SEED", GetParam());
    generator.seed(seed);
    onRadio(shuffleSettings, [] { fumble(seed); });
}
// In the last one the microphone is hung up amid a call that has interrupted the start of a scan.
INSTANTIATE_TEST_SUITE_P(Seeds, ScanByChance, testing::Values(1u, 2u, 3u, 4u, 5u, 6u, 2220301u));
