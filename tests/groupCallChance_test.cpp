// At an MPT1327 site two members of a group write, are written to, call somebody or press PTT at
// about the moment when a third one calls the group, perhaps for help. They soon hear him all the
// same. If he says nothing, whoever holds PTT is heard. Whoever is called alone at such a moment is
// engaged, or rings until the caller gives up; if he dials for help, that goes out.
#include <random>

#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/air/audioPage.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/calls/callEvents.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

constexpr char EMERGENCY[] = "emergency/v0/intent";
constexpr uint32_t CALLS_MS = 12'000, TALKS_MS = 13'500, HANGS_UP_MS = 28'000, FREE_MS = 33'000;
constexpr uint32_t LOOK_MS = 100, SPEECH_MS = 2000;

struct Member {
    const SimSite& site;
    unsigned self;
    SimApplication app{};

    std::string other() const { return "mpt-1343:" + std::to_string(41 - self); }
    void tellSite(const std::string& text) const {
        site.type("text " + std::to_string(200 + self) + " " + text);
    }
    void talk() const {
        panel_Do("talk on");
        sim_RunFor(1500);
        panel_Do("talk off");
    }
};

constexpr struct {
    const char* name;
    void (*perform)(Member& he);
} deeds[] = {
    {"writes", [](Member& he) { he.app.sendText(he.other().c_str(), "Hello"); }},
    {"writes much", [](Member& he) { he.app.sendText(he.other().c_str(), std::string(90, 'x')); }},
    {"sends a status", [](Member& he) { he.app.sendStatus(he.other().c_str(), 5); }},
    {"calls nobody", [](Member& he) { he.app.dial("mpt-1343:55"); }},
    {"presses PTT", [](Member& he) { he.talk(); }},
    {"gets a text", [](Member& he) { he.tellSite("Hello"); }},
    {"gets a long text", [](Member& he) { he.tellSite(std::string(95, 'x')); }},
    {"is told of a text that never comes",
     [](Member& he) { he.site.type(he.self == 0 ? "send 81064443FF80" : "send 81064C43FF80"); }},
    {"gets a long text and presses PTT",
     [](Member& he) {
         he.tellSite(std::string(95, 'x'));
         sim_RunFor(600);
         he.talk();
     }},
    {"writes twice",
     [](Member& he) {
         const std::string first = he.app.sendText(he.other().c_str(), std::string(80, 'x'));
         for (uint32_t ms = 0; ms < 8000 && he.app.text(first).starts_with("sending"); ms += 20)
             sim_RunFor(20);
         sim_RunFor(100);
         he.app.sendText(he.other().c_str(), "Hello");
     }},
};

uint32_t heardMs(uint32_t untilMs) {
    uint32_t ms = 0;
    while (osClock_Milliseconds() < untilMs) {
        sim_RunFor(LOOK_MS);
        if (audioPage_Text().starts_with("speaker open")) ms += LOOK_MS;
    }
    return ms;
}

void reports(Personality& pages) {
    pages.set(dataOptions_reportPrefix, SIM_MPT, 0, 1);
    pages.set(dataOptions_reportUnit, SIM_MPT, 0, 199);
    pages.set(dataOptions_alarmOn, SIM_MPT, 0, 1);
    pages.set(reportTriggers_everySeconds, 0, 0, 30);
}

// One begins a call of the group again and again, another one presses PTT within 0.3 s of some
// moment of it, and a third one listens.
void expectTalkerHeard(uint32_t seed,
                       void (*call)(TrunkedRadio& radio, const SimSite& site, uint32_t chance),
                       uint32_t pressMs, bool pressesAgain) {
    constexpr uint32_t PERIOD_MS = 12'000, TALKS_FOR_MS = 8000, ROUNDS = 8;
    const SimSite site("mpt");
    const auto eachRound = [](const auto& act) {
        for (uint32_t round = 0; round < ROUNDS; round++) act(CALLS_MS + round * PERIOD_MS);
    };
    const auto caller = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        std::mt19937 random(seed);
        eachRound([&](uint32_t ms) {
            sim_RunUntil(ms);
            call(radio, site, random());
            sim_RunUntil(ms + PERIOD_MS - 2000);
            site.type("clear");
        });
        sim_RunFor(PERIOD_MS);
    };
    const auto talker = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        std::mt19937 random(seed + 1);
        eachRound([&](uint32_t ms) {
            sim_RunUntil(ms + pressMs + random() % 300);
            panel_Do("talk on");
            sim_RunFor(1500);
            if (pressesAgain && !rfBlock_OnAir().keyed) {  // he has pressed just as the grant came
                panel_Do("talk off");
                sim_RunFor(200);
                panel_Do("talk on");
            }
            sim_RunUntil(ms + TALKS_FOR_MS);
            panel_Do("talk off");
        });
        sim_RunFor(PERIOD_MS);
    };
    const auto listener = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        eachRound([&](uint32_t ms) {
            sim_RunUntil(ms + pressMs);
            EXPECT_GE(heardMs(ms + TALKS_FOR_MS), SPEECH_MS) << ms << ": " << simPanel_Text();
        });
        sim_RunFor(PERIOD_MS);
    };
    sim_TrunkedFleet(SIM_MPT, {caller, talker, listener}, {}, seed);
}

}  // namespace

TEST(GroupCallChance, WhoeverIsBusyAsItBeginsHearsItSoon) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        const SimSite site("mpt");
        std::mt19937 random(seed);
        std::string scene;
        const auto member = [&](unsigned self) {
            const auto& deed = deeds[random() % std::size(deeds)];
            const uint32_t ms = CALLS_MS - 2500 + random() % 3000;
            scene += std::string(deed.name) + " at " + std::to_string(ms) + ", ";
            return [&, ms, self](TrunkedRadio& radio) {
                SCOPED_TRACE(scene + "and this is number " + std::to_string(self + 1));
                ASSERT_TRUE(radio.awaitService());
                Member he{site, self};
                sim_RunUntil(ms);
                deed.perform(he);
                sim_RunUntil(TALKS_MS);
                EXPECT_GE(heardMs(HANGS_UP_MS), SPEECH_MS) << simPanel_Text();
                if (callMgr_HasCall()) radio.send("86");
                sim_RunUntil(FREE_MS);
                EXPECT_FALSE(callMgr_HasCall()) << simPanel_Text();
            };
        };
        const auto caller = [needsHelp = random() % 2 != 0](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(CALLS_MS);
            needsHelp ? app.put(EMERGENCY) : app.dial("mpt-1343:90");
            sim_RunUntil(TALKS_MS);
            const auto mayTalk = [] {
                return callPhase_IsConnected(tcfg_GetCallPhase()) && !emerg_OthersTalk();
            };
            for (uint32_t ms = 0; ms < 3000 && !mayTalk(); ms += LOOK_MS) sim_RunFor(LOOK_MS);
            if (!needsHelp) panel_Do("talk on");
            sim_RunUntil(HANGS_UP_MS);
            panel_Do("talk off");
            if (needsHelp) app.del(EMERGENCY);
            radio.send("86");
            sim_RunUntil(FREE_MS);
        };
        const auto talksOn = [](Personality& pages) {  // or they would miss him as he listens
            pages.set(trunkEmergency_talkSeconds, SIM_MPT, 0, 20);
        };
        sim_TrunkedFleet(SIM_MPT, {member(0), member(1), caller}, talksOn, seed);
    });
}

// The site grants the call only once, at about the moment when its radios register anew.
TEST(GroupCallChance, WhoeverRegistersAnewAsItBeginsHearsIt) {
    constexpr uint32_t PERIOD_MS = 14'000, ROUNDS = 6, TALKS_FOR_MS = 10'000;
    sim_PlaySeeds(4, [](uint32_t seed) {
        const SimSystem system = seed % 2 == 0 ? SIM_DMR : SIM_MPT;
        const SimSite site(system == SIM_DMR ? "dmr" : "mpt");
        const auto listener = [](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            for (uint32_t ms = CALLS_MS; ms < CALLS_MS + ROUNDS * PERIOD_MS; ms += PERIOD_MS) {
                sim_RunUntil(ms);
                EXPECT_GE(heardMs(ms + TALKS_FOR_MS), SPEECH_MS) << simPanel_Text();
            }
        };
        const auto caller = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            std::mt19937 random(seed);
            for (uint32_t ms = CALLS_MS; ms < CALLS_MS + ROUNDS * PERIOD_MS; ms += PERIOD_MS) {
                sim_RunUntil(ms);
                if (random() % 2 != 0) {
                    panel_Do("talk on");
                    sim_RunFor(random() % 200);
                    site.type("reregister");
                } else {
                    site.type("reregister");
                    sim_RunFor(random() % 800);
                    panel_Do("talk on");
                }
                sim_RunUntil(ms + TALKS_FOR_MS);
                panel_Do("talk off");
                sim_RunFor(1000);
                site.type("clear");
            }
        };
        sim_TrunkedFleet(system, {caller, listener, listener}, {}, seed);
    });
}

// As an application does that has many for its colleagues.
TEST(GroupCallChance, WhoeverWritesOneTextRightAfterTheOtherHearsIt) {
    sim_PlaySeeds(2, [](uint32_t seed) {
        const SimSite site("mpt");
        const auto writer = [seed](TrunkedRadio& radio) {
            std::mt19937 random(seed);
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(CALLS_MS - random() % 3000);
            uint32_t heard = 0;
            for (std::string text; osClock_Milliseconds() < HANGS_UP_MS;) {
                if (text.empty() || !app.text(text).starts_with("sending")) {
                    sim_RunFor(random() % 100);
                    text = app.sendText("mpt-1343:41", std::string(5 + random() % 60, 'x'));
                }
                heard += heardMs(osClock_Milliseconds() + LOOK_MS);
            }
            EXPECT_GE(heard, SPEECH_MS) << simPanel_Text();
        };
        const auto reader = [](TrunkedRadio&) { sim_RunUntil(HANGS_UP_MS); };
        const auto caller = [](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(CALLS_MS);
            panel_Do("talk on");
            sim_RunUntil(HANGS_UP_MS);
        };
        sim_TrunkedFleet(SIM_MPT, {writer, reader, caller}, {}, seed);
    });
}

// Nobody has spoken in the call, and it is over.
TEST(GroupCallChance, WhoeverWritesOneTextRightAfterTheOtherSoonForgetsACallThatHeHasMissed) {
    constexpr uint32_t OVER_MS = CALLS_MS + 25'000;
    sim_PlaySeeds(3, [](uint32_t seed) {
        const SimSite site("mpt");
        const auto writer = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(CALLS_MS - 2600 - seed * 10 % 100);  // the grant meets a text
            uint32_t texts = 0;
            const auto writeUntil = [&](uint32_t ms) {
                for (std::string text; osClock_Milliseconds() < ms; sim_RunFor(10)) {
                    if (!text.empty() && app.text(text).starts_with("sending")) continue;
                    sim_RunFor(100);
                    text = app.sendText("mpt-1343:39", "Hello");
                    texts++;
                }
            };
            writeUntil(CALLS_MS);
            site.type("call 6000");
            writeUntil(CALLS_MS + 3000);
            site.type("clear");
            writeUntil(OVER_MS);
            texts = 0;
            writeUntil(OVER_MS + 10'000);
            EXPECT_GE(texts, 13u);
        };
        sim_TrunkedFleet(SIM_MPT, {writer}, {}, seed);
    });
}

TEST(GroupCallChance, WhoeverTalksBehindACallThatHeWasTooBusyForIsHeard) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        const SimSite site("mpt");
        std::mt19937 random(seed);
        const auto& deed = deeds[random() % 3];  // PTT waits for their end
        const uint32_t busyMs = CALLS_MS - 1500 + random() % 2000;
        const uint32_t overMs = TALKS_MS + random() % 1000,
                       talksMs = overMs + 500 + random() % 4000;
        SCOPED_TRACE(std::string(deed.name) + " at " + std::to_string(busyMs) + ", talks at " +
                     std::to_string(talksMs));
        const auto member = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            Member he{site, 0};
            sim_RunUntil(busyMs);
            deed.perform(he);
            sim_RunUntil(talksMs);
            panel_Do("talk on");
            sim_RunUntil(HANGS_UP_MS);
            panel_Do("talk off");
        };
        const auto listener = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(talksMs);
            EXPECT_GE(heardMs(HANGS_UP_MS), SPEECH_MS) << simPanel_Text();
        };
        const auto caller = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(CALLS_MS);
            app.dial("mpt-1343:90");
            sim_RunUntil(overMs);
            radio.send("86");
            sim_RunUntil(HANGS_UP_MS);
        };
        sim_TrunkedFleet(SIM_MPT, {member, listener, caller}, {}, seed);
    });
}

TEST(GroupCallChance, WhoeverHoldsPttAsItBeginsWithoutSpeechIsHeard) {
    static constexpr auto call = [](TrunkedRadio& radio, const SimSite& site, uint32_t chance) {
        if (chance % 3 == 0) site.type("call 6000");
        if (chance % 3 == 1) radio.dial("90");
        if (chance % 3 == 2) panel_Do("talk on");
        sim_RunFor(50 + chance / 3 % 250);
        panel_Do("talk off");
    };
    sim_PlaySeeds(2, [](uint32_t seed) { expectTalkerHeard(seed, call, 0, true); });
}

TEST(GroupCallChance, WhoeverPressesPttAsItEndsIsHeard) {
    constexpr uint32_t ENDS_MS = 3000;
    static constexpr auto call = [](TrunkedRadio& radio, const SimSite&, uint32_t) {
        panel_Do("talk on");
        sim_RunFor(1500);
        panel_Do("talk off");
        sim_RunFor(ENDS_MS - 1500);
        radio.send("86");
    };
    sim_PlaySeeds(4, [](uint32_t seed) { expectTalkerHeard(seed, call, ENDS_MS, false); });
}

TEST(GroupCallChance, WhoeverIsBusyAsHeIsCalledAloneDeclinesNothing) {
    constexpr uint32_t PERIOD_MS = 12'000, RINGS_MS = 4000, ROUNDS = 8;
    sim_PlaySeeds(2, [](uint32_t seed) {
        SimSite site("mpt");
        const auto called = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            std::mt19937 random(seed);
            Member he{site, 0};
            for (uint32_t callMs = CALLS_MS; callMs < CALLS_MS + ROUNDS * PERIOD_MS;
                 callMs += PERIOD_MS) {
                const auto& deed = deeds[random() % std::size(deeds)];
                const uint32_t afterMs = random() % 500;
                SCOPED_TRACE(std::string(deed.name) + " " + std::to_string(afterMs) + " ms later");
                sim_RunUntil(callMs + afterMs);
                deed.perform(he);
                sim_RunUntil(callMs + RINGS_MS);
                EXPECT_EQ(site.timesPrinted("1/200 to site, status 31"), 0u) << simPanel_Text();
                sim_RunUntil(callMs + 2 * RINGS_MS);
                if (callMgr_HasCall()) radio.send("86");  // collisions have let it ring late
                sim_RunFor(1000);
                site.skipPrinted();
            }
        };
        const auto caller = [](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            for (uint32_t round = 0; round < ROUNDS; round++) {
                sim_RunUntil(CALLS_MS + round * PERIOD_MS);
                radio.dial("40");
                sim_RunUntil(CALLS_MS + round * PERIOD_MS + RINGS_MS + 1000);
                radio.send("86");
            }
            sim_RunFor(PERIOD_MS);
        };
        sim_TrunkedFleet(SIM_MPT, {called, caller}, {}, seed);
    });
}

TEST(GroupCallChance, WhoeverDialsForHelpAsHeIsCalledAloneGetsThrough) {
    constexpr uint32_t PERIOD_MS = 12'000, ROUNDS = 8, FIRST_MS = 280, STEP_MS = 25;
    const SimSite site("mpt");
    const auto called = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        for (uint32_t round = 0; round < ROUNDS; round++) {
            const uint32_t callMs = CALLS_MS + round * PERIOD_MS;
            const uint32_t afterMs = FIRST_MS + round * STEP_MS;
            SCOPED_TRACE(std::to_string(afterMs) + " ms later");
            sim_RunUntil(callMs + afterMs);
            radio.send("A50100CA0008");
            sim_RunUntil(callMs + 4000);
            EXPECT_GT(site.timesPrinted("< RQE"), round) << simPanel_Text();
            radio.send("86");
            sim_RunUntil(callMs + 6000);
            radio.heard();
            radio.dial("39");
            EXPECT_NE(radio.await("c4"), "") << simPanel_Text();
            radio.send("86");
        }
    };
    const auto caller = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        for (uint32_t round = 0; round < ROUNDS; round++) {
            sim_RunUntil(CALLS_MS + round * PERIOD_MS);
            radio.dial("40");
            sim_RunUntil(CALLS_MS + round * PERIOD_MS + 10'000);
            radio.send("86");
        }
        sim_RunFor(PERIOD_MS);
    };
    sim_TrunkedFleet(SIM_MPT, {called, caller});
}

TEST(GroupCallChance, WhoeverNeedsHelpAsACallConnectsAtOnceGetsThrough) {
    constexpr uint32_t PERIOD_MS = 20'000, ROUNDS = 8, FIRST_MS = 240, STEP_MS = 25;
    const SimSite site("mpt");
    const auto called = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        SimApplication app;
        for (uint32_t round = 0; round < ROUNDS; round++) {
            const uint32_t afterMs = FIRST_MS + round * STEP_MS;
            SCOPED_TRACE(std::to_string(afterMs) + " ms later");
            sim_RunUntil(CALLS_MS + round * PERIOD_MS + afterMs);
            app.put(EMERGENCY);
            sim_RunFor(3000);
            EXPECT_GT(site.timesPrinted("< RQE"), round) << simPanel_Text();
            EXPECT_TRUE(callMgr_IsEmergencyCall());
            app.del(EMERGENCY);
        }
    };
    const auto caller = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        for (uint32_t round = 0; round < ROUNDS; round++) {
            sim_RunUntil(CALLS_MS + round * PERIOD_MS);
            radio.dial("40");
            sim_RunFor(PERIOD_MS / 2);
            radio.send("86");
        }
        sim_RunFor(PERIOD_MS);
    };
    sim_TrunkedFleet(SIM_MPT, {called, caller},
                     [](Personality& pages) { pages.set(numbering_ringsFirst, SIM_MPT, 0, 0); });
}

// The site needs half a second for one. It is made again behind the call.
TEST(GroupCallChance, AVehiclesReportKeepsNobodyFromACall) {
    constexpr uint32_t PERIOD_MS = 30'000, ROUNDS = 8, FIRST_MS = 30'500, STEP_MS = 100;
    const SimSite site("mpt");
    const auto caller = [&](TrunkedRadio& radio) {
        for (uint32_t round = 0; round < ROUNDS; round++) {
            sim_RunUntil(FIRST_MS + round * (PERIOD_MS + STEP_MS));
            radio.dial("41");
            sim_RunFor(3000);
            EXPECT_EQ(site.timesPrinted("1/200 to 1/201, engaged"), 0u) << round;
            radio.send("86");
        }
    };
    const auto vehicle = [&](TrunkedRadio&) { sim_RunUntil(FIRST_MS + ROUNDS * PERIOD_MS); };
    sim_Fleet({sim_TrunkedRadio(SIM_MPT, caller), sim_TrunkedRadio(SIM_MPT, vehicle, reports)});
}

// Their reports cover each other, and would take seconds. They are made again behind the call.
TEST(GroupCallChance, VehiclesThatReportAtTheSameTimeHearTheirGroupAtOnce) {
    constexpr uint32_t PERIOD_MS = 30'000, ROUNDS = 4, VEHICLES = 5;
    sim_PlaySeeds(3, [](uint32_t seed) {
        const SimSite site("mpt");
        std::mt19937 random(seed);
        const uint32_t beginMs = 32'000 + random() % 1500;
        const auto eachCall = [&](TrunkedRadio& radio, const auto& takePart) {
            for (uint32_t round = 0; round < ROUNDS; round++) {
                sim_RunUntil(beginMs + round * PERIOD_MS);
                takePart();
                radio.send("86");
            }
            sim_RunFor(1000);
        };
        const auto dispatcher = [&](TrunkedRadio& radio) {
            eachCall(radio, [&] {
                site.type("call 6000");
                sim_RunFor(700);
                panel_Do("talk on");
                sim_RunFor(3000);
                panel_Do("talk off");
            });
        };
        const auto vehicle = [&](TrunkedRadio& radio) {
            eachCall(radio, [] {
                EXPECT_GE(heardMs(osClock_Milliseconds() + 3700), 1400u) << simPanel_Text();
            });
        };
        std::vector<FleetRadio> radios(VEHICLES, sim_TrunkedRadio(SIM_MPT, vehicle, reports));
        radios.push_back(sim_TrunkedRadio(SIM_MPT, dispatcher));
        sim_Fleet(radios, seed);
    });
}
