// Whatever the radio can switch on is begun and broken off in any order. Afterwards nothing is on
// that nobody asks for, and the next use of each works.
#include <random>

#include "cp/audio/alertTones.h"
#include "cp/task/stunKill.h"
#include "pers/calls/serviceWords.h"
#include "pers/core/persEvents.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/scanMessages.h"
#include "platform/osClock.h"
#include "sim/board/adcChip.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/cpu/clock.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simController.h"
#include "sim/testing/soak.h"
#include "sim/testing/technician.h"
#include "sim/testing/wholeRadio.h"

namespace {

struct Chance {
    std::mt19937 random;

    uint32_t upTo(uint32_t most) { return static_cast<uint32_t>(random() % (most + 1)); }
    template <class Row, size_t Count>
    const Row& of(const Row (&rows)[Count]) {
        return rows[random() % Count];
    }
    // Most faults need two things within a few ms of each other.
    void waitAWhile() {
        constexpr uint32_t most[] = {0, 5, 50, 300, 2000};
        sim_RunFor(upTo(of(most)));
    }
};

void note(const std::string& what) {
    if (sim_Asked("DIARY", 0) != 0)
        printf("%u %s\n", static_cast<uint32_t>(osClock_Milliseconds()), what.c_str());
}

void does(const std::string& command) {
    note(command);
    panel_Do(command.c_str());
}

// What befalls the board, and what makes it good again.
struct Trouble {
    const char* happens;
    const char* ends;
};
constexpr Trouble troubles[] = {
    {"carrier 440.1 -70", "carrier off"},
    {"temp 90", "temp 25"},
    {"temp 78", "temp 25"},
};

void setAntenna(bool isGood) {
    note(isGood ? "good antenna" : "bad antenna");
    adcChip_Set(ADC_INPUT_TRANSMIT_SENSE, isGood ? 1000 : 100);
}

void setLock(bool isGood) {
    note(isGood ? "the synthesizers lock" : "the synthesizers don't lock");
    rfBlock_BreakLock(!isGood);
}

void befall(Chance& chance) {
    const uint32_t kind = chance.upTo(5);
    if (kind == 0) return setAntenna(chance.upTo(1));
    if (kind == 1) return setLock(chance.upTo(1));
    const Trouble& trouble = chance.of(troubles);
    does(chance.upTo(1) ? trouble.happens : trouble.ends);
}

void endTroubles() {
    setAntenna(true);
    setLock(true);
    for (const Trouble& trouble : troubles) does(trouble.ends);
}

// --- The test console

struct Command {
    const char* begins;
    const char* ends;  // null: it ends by itself
};
constexpr Command commands[] = {
    {"10 0 1234", "10"},  // refuses all others meanwhile
    {"10 4", "10"},
    {"10 6", "10"},
    {"33", "32"},
    {"33 1", "32"},
    {"30", "31"},
    {"20", "24"},
    {"21", "24"},
    {"24", "26"},
    {"22", "23"},
    {"18", "19"},
    {"346", "347"},
    {"348", "349"},
    {"366 1 885 0 130 8765", "366 0"},
    {"368 1 885 0 0", "368 0"},
    {"710 5", "710 0"},
    {"716 1", "716 0"},
    {"704 5", "704 0"},
    {"711 1", "711 0"},
    {"901 START", "901 STOP"},
    {"901 START_TX", "901 STOP"},
    {"297 440100000", nullptr},
    {"300 0", nullptr},
    {"302 0 35", nullptr},
    {"298 0", nullptr},
    {"117 440100000 2 2", nullptr},
    {"360", nullptr},
    {"502 40 40 123", nullptr},
    {"513 1", nullptr},
    {"516 0", nullptr},
    {"101 440.1", nullptr},
    {"400 1", nullptr},
    {"400 2", nullptr},
    {"400 5", nullptr},
    {"404 2", "404 1"},  // the zone of the DMR channels
};

void ask(Technician& technician, const std::string& line) {
    note(line);
    const std::string answer = technician.ask(line);
    note("  " + answer);
    EXPECT_TRUE(answer.ends_with(technician.prompt)) << "no answer to " << line;
}

void work(Technician& technician, Chance& chance) {
    const Command& command = chance.of(commands);
    const bool ends = command.ends && chance.upTo(1);
    ask(technician, ends ? command.ends : command.begins);
}

// On the first channel again, he ends what he has begun.
void endWork(Technician& technician) {
    const auto finishes = [&technician](const char* line) {
        sim_RunFor(500);  // some commands answer in several parts
        technician.written.clear();
        ask(technician, line);
    };
    for (const char* line : {"10", "32", "404 1", "400 1"}) finishes(line);
    for (const Command& command : commands) {
        if (command.ends) finishes(command.ends);
    }
}

struct Sight {  // of the radio, on a channel with a carrier, and while it transmits
    std::string heard;
    std::string sent;

    bool operator==(const Sight&) const = default;
};

Sight look(Technician& technician) {
    Sight sight;
    sim_RunFor(1000);
    EXPECT_FALSE(rfBlock_OnAir().keyed) << "nobody transmits";
    EXPECT_FALSE(rfBlock_OnAir().dspSwitches) << "the DSP still has the receiver";
    does("carrier 440.1 -70");
    sim_RunFor(1500);
    sight.heard = panel_Do("audio").text;
    does("carrier off");
    sim_RunFor(1500);
    EXPECT_NE(panel_Do("audio").text, sight.heard);
    ask(technician, "33");
    sim_RunFor(200);
    const RfOnAir now = rfBlock_OnAir();
    sight.sent = now.keyed
                     ? std::to_string(now.transmitHz) + " Hz, " + std::to_string(now.deviationHz) +
                           " Hz deviation, " + std::to_string(now.powerMw) + " mW"
                     : "nothing";
    ask(technician, "32");
    sim_RunFor(200);
    EXPECT_FALSE(rfBlock_OnAir().keyed) << "the carrier stays";
    return sight;
}

// --- A user, who switches the radio off whatever it is doing

constexpr uint16_t SELECTIVE = 5, DMR = 6;

void playAlert(uint32_t alert) { alertQ_Play(alert); }

constexpr void (*deeds[])(Chance& chance, SimController& port) = {
    [](Chance&, SimController&) { does("talk on"); },
    [](Chance&, SimController&) { does("talk off"); },
    [](Chance&, SimController&) { does("key talk down"); },
    [](Chance&, SimController&) { does("key talk up"); },
    [](Chance& chance, SimController&) { befall(chance); },
    [](Chance& chance, SimController& port) {  // speech, monitoring, calls, emergencies
        constexpr const char* asked[] = {"f91",     "f90", "f81", "f80", "d72002",
                                         "d912002", "c",   "f20", "f21", "f22"};
        const char* command = chance.of(asked);
        note(command);
        port.send(command);
    },
    [](Chance& chance, SimController&) {
        constexpr ChannelEntry channels[] = {0, 1, SELECTIVE, DMR, 11};
        const ChannelEntry entry = chance.of(channels);
        note("channel " + std::to_string(entry));
        pers_PostFor(REQUESTER_UI, ChannelRequest{.entry = entry});
    },
    [](Chance& chance, SimController&) {
        const bool on = chance.upTo(1);
        note(on ? "scans" : "doesn't scan");
        pers_PostFor(
            REQUESTER_UI,
            ScanRequest{.list = 0, .operation = on ? SCAN_REQUEST_START : SCAN_REQUEST_END});
    },
    [](Chance& chance, SimController&) {
        const bool on = chance.upTo(1);
        note(on ? "stunned" : "revived");
        osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, on ? RADIO_STUNNED : RADIO_ENABLED);
    },
    [](Chance& chance, SimController&) {
        const uint32_t alert = 1 + chance.upTo(76);
        note("alert " + std::to_string(alert));
        osMsg_Call<playAlert>(TASK_ID_PERS, alert);
    },
};

// No thread of a test is left while the radio is off.
constexpr uint32_t LOOKED = 1, CARRIER_STAYS_ON = 2, RECEIVER_STAYS_ON = 4;
void lookAtStandby(SimEvent*) {
    const RfOnAir now = rfBlock_OnAir();
    const bool transmits = now.keyed || now.dspSwitches;
    sim_Note(LOOKED | (transmits ? CARRIER_STAYS_ON : 0) | (now.receives ? RECEIVER_STAYS_ON : 0));
}
void switchOn(SimEvent*) { panel_Do("ignition on"); }
SimEvent looking{.run = lookAtStandby};
SimEvent switching{.run = switchOn};

void switchOff() {
    does("ignition off");
    simClock_At(&looking, simClock_Now() + osClock_MsToRaw(20'000));
    simClock_At(&switching, simClock_Now() + osClock_MsToRaw(21'000));
    sim_RunFor(100'000);
}

void talkAgain() {
    endTroubles();
    osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_ENABLED);
    // A call for help outlasts a moment without ignition.
    sim_RunFor(3000);
    pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
    sim_RunFor(2000);
    pers_PostFor(REQUESTER_UI, ChannelRequest{.entry = 1});
    sim_RunFor(5000);
    EXPECT_FALSE(rfBlock_OnAir().keyed);
    does("talk on");
    sim_RunFor(500);
    EXPECT_TRUE(rfBlock_OnAir().keyed) << panel_Do("screen").text;
    does("talk off");
    sim_RunFor(500);
    EXPECT_FALSE(rfBlock_OnAir().keyed);
}

}  // namespace

TEST(BoardChance, ARadioThatIsOffHasNothingOn) {
    sim_PlaySeeds(5, [](uint32_t seed) {
        sim_MakeRadio();
        const SimEnd end = sim_Boot(~0u, [seed] {
            Chance chance{std::mt19937(seed)};
            sim_StartRadio();
            sim_RunFor(2000);
            SimController port;
            for (int i = 0; i < 20; i++) {
                chance.of(deeds)(chance, port);
                chance.waitAWhile();
            }
            switchOff();
        });
        EXPECT_EQ(end, SIM_RESTARTED);
        EXPECT_EQ(sim_Noted(), LOOKED);
        EXPECT_TRUE(sim_WithSameRadio(talkAgain));
    });
}

TEST(BoardChance, ATechnicianFindsHisRadioAsItWas) {
    sim_PlaySeeds(5, [](uint32_t seed) {
        const SimEnd end = sim_Boot(~0u, [seed] {
            sim_MakeRadio();
            Chance chance{std::mt19937(seed)};
            Technician technician;
            ask(technician, "400 1");
            const Sight before = look(technician);
            for (int i = 0; i < 30 && !testing::Test::HasFailure(); i++) {
                chance.upTo(3) == 0 ? befall(chance) : work(technician, chance);
                chance.waitAWhile();
            }
            endTroubles();
            endWork(technician);
            sim_RunFor(60'000);
            const Sight after = look(technician);
            EXPECT_EQ(after.heard, before.heard);
            EXPECT_EQ(after.sent, before.sent);
        });
        EXPECT_EQ(end, SIM_FINISHED);
    });
}
