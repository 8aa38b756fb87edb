// Two radios, each worked by a controller at its serial port.
#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "pers/core/persEvents.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/serviceMessages.h"
#include "settings/channels.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "sim/air/audioPage.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/fleetHealth.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simController.h"
#include "sim/testing/soak.h"
#include "sim/testing/transmits.h"
#include "sim/testing/twoRadios.h"

namespace {

// How DMR speech of unit 2001 begins on the air, by whom it is for.
constexpr char TO_2002[] = "burst 1 in slot 1 0300000007D20007D1";
constexpr char TO_2003[] = "burst 1 in slot 1 0300000007D30007D1";
constexpr char TO_GROUP_102[] = "burst 1 in slot 1 0000000000660007D1";

bool isOpen() { return audioPage_Text() != "speaker closed\n"; }

void talk() {
    SimController port;
    sim_StartRadio();
    sim_RunUntil(2000);
    EXPECT_EQ(port.ask("q81"), "q08012001");
    port.ask("f071");
    sim_RunUntil(3000);
    EXPECT_EQ(port.ask("f91"), "p07");
    const auto lowest = rfBlock_OnAir().powerMw;
    sim_RunUntil(6000);
    EXPECT_EQ(port.ask("f90"), "p08");
    port.ask("f079");
    sim_RunUntil(7000);
    port.ask("f91");
    EXPECT_GT(rfBlock_OnAir().powerMw, lowest);
    port.ask("f90");
    EXPECT_EQ(port.ask("qa"), "c0");
}

// On the talker's frequency, but waiting for a tone that he doesn't send.
void listen() {
    SimController port;
    sim_StartRadio();
    sim_RunUntil(2000);
    EXPECT_EQ(port.ask("q81"), "q08012002");
    EXPECT_EQ(port.ask("g3"), "p210010003");
    sim_RunUntil(4000);
    EXPECT_EQ(port.heard(), "p05");
    EXPECT_FALSE(isOpen());
    port.ask("f81", 300);
    EXPECT_TRUE(isOpen());
    port.ask("f80", 300);
    EXPECT_FALSE(isOpen());
    sim_RunUntil(6500);
    EXPECT_EQ(port.heard(), "p06");
    EXPECT_EQ(port.ask("qa"), "c0");
}

// Of each frame "w04" kind way sequence time bytes: all but the time.
std::string loggedBursts(const std::string& frames) {
    constexpr size_t KIND = 3, TIME = 9, BYTES = 17;
    std::string result;
    std::istringstream words(frames);
    for (std::string frame; words >> frame;) {
        if (!frame.starts_with("w04")) continue;
        result += frame.substr(KIND, TIME - KIND) + ":" + frame.substr(BYTES) + " ";
    }
    return result;
}

void logBursts() {
    SimController port;
    port.ask("f061");
    EXPECT_EQ(port.ask("w0402010"), "");  // headers, both ways
    EXPECT_EQ(port.ask("w0402311"), "");  // received terminators
    sim_RunUntil(5000);
    EXPECT_EQ(loggedBursts(port.heard()),
              "010000:0000000000650007D19A8240 010001:0000000000650007D19A8240 "
              "310002:0000000000650007D1958D4F ");
    port.ask("w0402F00");
    sim_RunUntil(8000);
    EXPECT_EQ(loggedBursts(port.heard()), "");
}

}  // namespace

TEST(Controller, KeysOneRadioAndMonitorsWithTheOther) {
    const auto sameFrequency = [](Personality& pages) {
        pages.set(channel_receiveHz, 3, 0, 440'100'000);
    };
    sim_Fleet({{talk}, {listen, sameFrequency}});
}

TEST(Controller, TurnsTheSelector) {
    user_WithRadio([] {
        const struct {
            const char* command;
            const char* answer;
            const char* channel;
        } steps[] = {{"w060503", "", "DCS"},
                     {"w060601", "", "CTCSS"},
                     {"w060500", "e003", "CTCSS"},
                     {"w060401", "e006", "CTCSS"}};
        SimController port;
        port.ask("f061");
        for (const auto& step : steps) {
            EXPECT_EQ(port.ask(step.command, 20), step.answer) << step.command;
            EXPECT_TRUE(user_Waits(2000).starts_with(step.channel)) << simPanel_Text();
        }
    });
}

// On DMR the radio leaves its channel behind the speech, also where that costs a message its turn.
TEST(Controller, ChoosesAChannelAmidSpeechOverDmr) {
    for (const char* waits : {"", "d912002", "d922002"}) {  // an alert, a check
        SCOPED_TRACE(waits);
        const auto talker = [waits] {
            SimController port;
            sim_StartRadio();
            sim_RunUntil(2000);
            port.ask("g020001", 1000);
            buttons_Talk(true);
            sim_RunFor(1000);
            if (*waits) port.ask(waits, 500);
            EXPECT_EQ(port.ask("g010002", 1000).find("e005"), std::string::npos);
            EXPECT_TRUE(sim_TransmitsWithin(500));
            buttons_Talk(false);
            sim_RunFor(1000);
            EXPECT_NE(port.heard().find("p210010002"), std::string::npos);
        };
        sim_Fleet({{talker}});
    }
}

// It writes its lines at once, perhaps with PTT. Else that would speak to the channel's whole
// group.
TEST(Controller, CallsAUnitOnTheChannelThatItHasJustChosen) {
    struct {
        const char* before;  // another unit is still chosen; or another channel on its way
        uint32_t beforeTalkMs;
    } cases[] = {{"", 0}, {"", 10}, {"", 500}, {"d72003", 0}, {"g010003", 0}};
    for (const auto& [before, beforeTalkMs] : cases) {
        const auto calls = [=] {
            SimController port;
            sim_RunUntil(2500);
            if (before[0] == 'd') port.ask(before, 500);
            sim_RunUntil(3000);
            if (before[0] == 'g') port.send(before);
            for (const char* line : {"f90", "g020001", "d72002"}) port.send(line);
            if (beforeTalkMs != 0) sim_RunFor(beforeTalkMs);
            port.ask("f91", 1000);
        };
        for (uint64_t seed = 1; seed <= 3; seed++) {  // tasks take turns otherwise each time
            const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_REPEATER, calls)}, seed);
            EXPECT_EQ(simDmr_Count(air, TO_2002), 2u) << before << " " << beforeTalkMs << "\n"
                                                      << air;
        }
    }
}

// The colleague's speech is found again behind each choice, and isn't what its user wants to
// answer.
TEST(Controller, CallsWhomItChoosesAnewAmidAColleaguesSpeech) {
    const struct {
        std::vector<const char*> earlier;
        const char* choice;
        const char* called;
    } cases[] = {{{"d72009"}, "d72003", TO_2003},
                 {{"d8102"}, "d72003", TO_2003},
                 {{"d72003", "d72002"}, "d72003", TO_2003},
                 {{"g010001", "g020001"}, "d72003", TO_2003},
                 {{}, "d8102", TO_GROUP_102},
                 {{"g010001", "g020001"}, "d8102", TO_GROUP_102},
                 {{"d72003"}, "d8102", TO_GROUP_102}};
    for (const auto& [earlier, choice, called] : cases) {
        const auto calls = [&] {
            SimController port;
            sim_RunUntil(4000);
            for (const char* line : earlier) port.ask(line, earlier.size() > 1 ? 100 : 0);
            port.ask(choice, 1000);
            port.ask("f91", 1000);
        };
        const auto talks = [] { simDmr_Talk(3000, 7000); };
        const std::string air =
            sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, talks)});
        EXPECT_NE(air.find(called), air.npos) << choice << " behind " << earlier.size();
    }
}

// Where a colleague talks in the chosen group already, or calls this radio alone.
TEST(Controller, ItsUserSeesWhomHeHearsBehindItsChoiceOfAGroup) {
    for (const char* called : {"d8102", "d72001"}) {
        const auto chooses = [called] {
            SimController port;
            sim_RunUntil(4000);
            port.ask("d8102", 1000);
            EXPECT_TRUE(simDmr_HearsAt(5500)) << called;
            EXPECT_NE(simPanel_Text().find("Base"), std::string::npos) << simPanel_Text();
        };
        const auto talks = [called] {
            SimController().ask(called);
            simDmr_Talk(3000, 7000);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, chooses), simDmr_Radio(SIM_DMR_DIRECT, talks)});
    }
}

TEST(Controller, CountsInTheZoneThatItHasJustChosen) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        SimController port;
        port.send("g020001");
        EXPECT_EQ(port.ask("g2", 500), "p210020001 p210020002");
    }));
}

// Else the former party would hear what isn't for him.
TEST(Controller, TalksOnTheChannelThatItChoosesAsItStopsTalking) {
    for (const char* before : {"c", "d72002"}) {
        const auto talks = [before] {
            SimController port;
            sim_RunUntil(3000);
            port.ask(before, 500);
            port.ask("f91", 2000);
            for (const char* line : {"f90", "g010001", "f91"}) port.send(line);
            sim_RunFor(1000);
            EXPECT_TRUE(rfBlock_OnAir().keyed) << before;
            EXPECT_EQ(rfBlock_OnAir().transmitHz, 440'100'000u) << before;
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks)});
    }
}

// Its user talks, so the radio stays where it is.
TEST(Controller, ARefusedChannelIsNotShownThoughItHasChosenAGroupForIt) {
    const auto chooses = [] {
        SimController port;
        sim_StartRadio();
        sim_RunUntil(3000);
        buttons_Talk(true);
        sim_RunFor(1000);
        port.send("g020001");
        EXPECT_NE(port.ask("d8102", 1000).find("e005"), std::string::npos);
        EXPECT_TRUE(simPanel_Text().starts_with("Simplex")) << simPanel_Text();
    };
    for (uint64_t seed = 1; seed <= 4; seed++) sim_Fleet({{chooses}}, seed);  // tasks take turns
}

// Neither its own "c" nor anything else has failed then.
TEST(Controller, TakesACallBackThatWaitsForTheUser) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        SimController port;
        port.ask("d1123", 5000);
        buttons_Talk(true);
        sim_RunFor(1000);
        port.send("g010005");
        port.ask("d012349-12345", 1000);
        EXPECT_EQ(port.ask("c"), "p3A");
        buttons_Talk(false);
    }));
}

// The call waits until that is over.
TEST(Controller, WhoeverNeedsHelpTalksAtOnceThoughItHasChosenAUnit) {
    const auto needsHelp = [] {
        SimController port;
        sim_RunUntil(3000);
        port.ask("f20", 2000);
        port.ask("d72002", 15'000);
        EXPECT_FALSE(sim_TransmitsWithin(200));
        EXPECT_NE(port.ask("f91", 500).find("p07"), std::string::npos);
        EXPECT_TRUE(sim_TransmitsWithin(200));
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, needsHelp)});
}

// The call that its user has just talked in is shown anew then, and would hold up the next one
// until nobody has talked for long.
TEST(Controller, ReachesAUnitThatItChoosesAsItsUserBeginsToTalkToAnother) {
    const auto calls = [] {
        SimController port;
        port.ask("d72003");
        simDmr_Talk(2500, 3300);
        sim_RunUntil(4000);
        buttons_Talk(true);
        port.send("d72002");
        sim_RunUntil(5000);
        buttons_Talk(false);
        simDmr_Talk(5500, 6500);
    };
    const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls)});
    EXPECT_NE(air.find(TO_2002), std::string::npos) << air;
}

TEST(Controller, CallsTheGroupThatItChoosesBehindAUnitAmidItsUsersSpeech) {
    const auto calls = [] {
        SimController port;
        sim_RunUntil(3000);
        buttons_Talk(true);
        sim_RunFor(1000);
        port.ask("d72003");
        port.ask("d8102");
        buttons_Talk(false);
        simDmr_Talk(6000, 7000);
    };
    const std::string air = sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls)});
    EXPECT_NE(air.find(TO_GROUP_102), std::string::npos) << air;
    EXPECT_EQ(air.find(TO_2003), std::string::npos) << air;
}

TEST(Controller, ItsUserTalksAtOnceOnTheChannelThatItChoseAsHeBeganToTalkToAUnit) {
    const auto talks = [] {
        SimController port;
        sim_RunUntil(3000);
        port.ask("d72002", 500);
        buttons_Talk(true);
        sim_RunFor(50);
        port.ask("g010001", 2000);
        buttons_Talk(false);
        sim_RunFor(1500);
        buttons_Talk(true);
        sim_RunFor(500);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
        EXPECT_EQ(rfBlock_OnAir().transmitHz, 440'100'000u);
        buttons_Talk(false);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talks)});
}

TEST(Controller, ACallThatItTakesBackAtOnceIsNoLongerShown) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        SimController port;
        port.ask("g010005", 1000);
        port.send("d012346-12345");
        port.ask("c", 3000);
        EXPECT_TRUE(simPanel_Text().starts_with("Selective")) << simPanel_Text();
    }));
}

// Else whoever only hears calls would miss what it says.
TEST(Controller, TalksBehindTheTonesOfItsCallOnTheChannelThatItHasJustChosen) {
    sim_Fleet({{[] {
                   sim_StartRadio();
                   SimController port;
                   sim_RunUntil(3000);
                   for (const char* line : {"g010005", "d012346-12345", "f91"}) port.send(line);
                   sim_RunFor(4000);
               }},
               {[] {
                   sim_StartRadio();
                   SimController port;
                   sim_RunUntil(2000);
                   port.send("g010005");
                   sim_RunUntil(6000);
                   EXPECT_NE(port.heard().find("r00000FF12345"), std::string::npos);
               }}});
}

// Else its PTT would answer the one who rings.
TEST(Controller, TalksToWhomItCallsThoughAnotherCallRings) {
    const auto radio = [](uint32_t ms, std::vector<const char*> lines, const char* isTold) {
        return FleetRadio{[=] {
            sim_StartRadio();
            SimController port;
            sim_RunUntil(2000);
            port.send("g010005");
            sim_RunUntil(ms);
            for (const char* line : lines) port.send(line);
            sim_RunUntil(10'000);
            EXPECT_NE(port.heard().find(isTold), std::string::npos) << isTold;
        }};
    };
    sim_Fleet({radio(6000, {"d012347-12345", "f91"}, "r00000FF12346"),
               radio(3000, {"d012345-12346"}, ""), radio(3000, {}, "r00000FF12345")});
}

// What ends its speech leaves it free to talk again, and its late f90 ends nobody else's.
TEST(Controller, TalksNoLongerThanAnyOther) {
    Personality pages = pages_Default();
    pages.set(profile_timeoutSeconds, 1, 0, 12);
    pages.set(profile_lockoutSeconds, 1, 0, 10);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        SimController port;
        const auto asks = [&port](const char* command, uint32_t ms = 500) {
            port.ask(command, ms);
            return rfBlock_OnAir().keyed;
        };
        const auto ends = [&port] {
            port.heard();
            sim_RunFor(12'000);
            EXPECT_FALSE(rfBlock_OnAir().keyed) << "nothing ends its speech";
            EXPECT_EQ(port.heard(), "p08");
        };
        EXPECT_TRUE(asks("f91"));
        ends();
        EXPECT_FALSE(asks("f90")) << "it talks in the lock-out";
        EXPECT_EQ(port.ask("f91", 500), "p02");
        EXPECT_FALSE(rfBlock_OnAir().keyed) << "it talks in the lock-out";
        sim_RunFor(10'000);
        EXPECT_TRUE(asks("f91"));
        asks("f20", 1000);
        asks("f22", 3000);
        EXPECT_TRUE(asks("f91")) << "it can't talk after an emergency";
        ends();
        sim_RunFor(10'000);
        for (int overs = 0; overs < 5; overs++) {  // as many as have a place in turn
            buttons_Talk(true);
            EXPECT_EQ(port.ask("f90").find("p08"), std::string::npos);
            EXPECT_TRUE(rfBlock_OnAir().keyed) << "its late f90 ends the user's speech";
            buttons_Talk(false);
            sim_RunFor(500);
        }
    }));
}

// To another system the radio would have to restart, and nobody would hear the rest of the alarm.
TEST(Controller, BreaksNoAlarmOff) {
    constexpr uint32_t KEY_OTHER_MODE = 35;
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        SimController port;
        port.ask("f20", 1000);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
        EXPECT_EQ(port.ask("f20", 1000), "e005");
        EXPECT_EQ(port.ask("f08"), "e005");
        pers_Post(SystemChoice{.trunked = true});
        pers_Post(FunctionKeyRequest{.keyFunction = KEY_OTHER_MODE});
        sim_RunFor(2000);
        EXPECT_TRUE(rfBlock_OnAir().keyed);

        // Nor does a test transmission keep it from its end.
        port.ask("f061");
        EXPECT_EQ(port.ask("w00001"), "e005");
        pers_Post(MeasureControl{.value = MEASURE_TEST_CALL});
        sim_RunFor(2000);
        port.ask("f22", 5000);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
    }));
}

// Its PTT takes over from the microphone that the call for help has opened for ten seconds.
TEST(Controller, TalksOnInACallForHelp) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        SimController port;
        port.ask("f20", 8000);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
        port.ask("f91", 4000);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
        port.ask("f90", 1000);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
    }));
}

TEST(Controller, IsToldTheBurstsThatItWantsLogged) {
    const auto talkTwice = [] {
        simDmr_Talk(2800, 4000);
        simDmr_Talk(6000, 7000);
        sim_RunUntil(8000);
    };
    sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, talkTwice), simDmr_Radio(SIM_DMR_DIRECT, logBursts)});
}

// Most of its frames are commands, of any length and content.
TEST(Controller, NothingThatItSendsStopsARadio) {
    sim_PlaySeeds(2, [](uint32_t seed) {
        constexpr uint16_t channels[] = {1, 5, 6, 7, 11, 12};
        Personality pages = pages_Default();
        pages.set(powerUp_channel, 0, 0, channels[seed % std::size(channels)]);
        EXPECT_TRUE(sim_WithNewRadio(pages, [seed] {
            std::mt19937 chance(seed);
            SimController port;
            sim_RunFor(2000);
            fleetHealth_NoteHeap();
            for (int i = 0; i < 1000; i++) {
                constexpr std::string_view letters = "dgcfiqtvswazebypu";
                std::string command(1, letters[chance() % letters.size()]);
                for (auto size = chance() % (chance() % 4 ? 12 : 250); size > 0; size--) {
                    command += chance() % 16 ? "000112345678AF"[chance() % 14]
                                             : static_cast<char>(chance());
                }
                port.ask(command, chance() % 4 ? 40 : 400);
            }
            port.ask("f90");
            port.ask("c", 60'000);
            EXPECT_EQ(fleetHealth_Heap(), "");
            sim_NewErrors();
        }));
    });
}
