// Two radios at a trunking site whose habits, refusals, delays and losses come from a seed. Users,
// terminals, applications, computers and the dispatcher want anything at any moment. Whatever was
// asked for has an answer in the end, both radios are in service, and a call works each way.
#include <random>

#include "platform/osClock.h"
#include "settings/dmrSystems.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/board/panel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simNetwork.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr uint32_t BEGINS_MS = 8000, PLAYS_MS = 68'000, ANSWERED_MS = 90'000;
constexpr uint32_t CALLS_MS = 178'000, TURN_MS = 25'000;

// How the terminal is told the end of what it has asked for. Any request may also be refused, or
// end by the radio or its system.
constexpr char MESSAGE[] = "c0 e0", CALL[] = "c4 e4", DIVERSION[] = "c7 e7";
struct Wish {
    const char* message;
    const char* ends;
};

struct Network {
    SimSystem system;
    const char* site;
    const char* dispatcher;  // as it is dialled
    std::vector<Wish> wishes;
    std::vector<const char*> numbers, lines, habits;
    std::string addresses[2];  // for applications
    const char* units[2];      // at the site
};

const Network networks[] = {
    {.system = SIM_DMR,
     .site = "dmr",
     .dispatcher = "2000",
     .wishes = {{"800007D20005", MESSAGE},
                {"800007D00006", MESSAGE},
                {"800007D90006", MESSAGE},
                {"810007D200F74869", MESSAGE},
                {"810007D000F7486948694869486948694869", MESSAGE},
                {"830000650040F74869", MESSAGE},
                {"840007D20007", MESSAGE},
                {"870007D20000", DIVERSION},
                {"A70000000000", DIVERSION},
                {"A40007D20008", CALL},
                {"A40000652008", CALL},
                {"A40007D90008", CALL},
                {"A50007D00008", CALL}},
     .numbers = {"2002", "*1*101", "*1*102", "2000", "*9*1*101", "*13*2002", "*31*2002",
                 "*05*2002"},
     .lines = {"call 2001",
               "call 2002",
               "call 101",
               "call 101 emergency",
               "call all broadcast",
               "call 2001 data",
               "text 2001 Hi",
               "text 101 Hi",
               "text all Hi",
               "status 2001 5",
               "status 101 6",
               "clear",
               "reregister",
               "answer refuse",
               "answer queue",
               "answer ignore",
               "answer accept",
               "answer accept",
               "ping 2001",
               "ping 2002 1000",
               "locate 2001",
               "errors 20",
               "errors 0",
               "level -140",
               "level -70",
               "level -70",
               "vote 21",
               "send A800 3800 1112 3700 0080",   // wants to be told of groups once
               "send A800 3800 1112 3700 0000",   // at each registration
               "send A800 0800 1112 3700 A00A"},  // how long calls last
     .habits = {"fullResponse on", "lateEntry on", "acksFirst on", "clearsAll on", "frequencies on",
                "secondSlot on", "gatewayAcks on", "silentDecline on", "standardOnly on",
                "plainGrants on", "version 0", "version 1", "wait 2", "backoff 5"},
     .addresses = {"dmr-unit:2001", "dmr-unit:2002"},
     .units = {"2001", "2002"}},
    {.system = SIM_MPT,
     .site = "mpt",
     .dispatcher = "39",
     .wishes = {{"800100C90005", MESSAGE},
                {"800100C70006", MESSAGE},
                {"800100D90006", MESSAGE},
                {"810100C900F74869", MESSAGE},
                {"810100C700F74869486948694869486948694869486948694869", MESSAGE},
                {"8101177000F74869", MESSAGE},
                {"870100C90000", DIVERSION},
                {"A70000000000", DIVERSION},
                {"A40100C90008", CALL},
                {"A40117700008", CALL},
                {"A40100D90008", CALL},
                {"A50100C70008", CALL}},
     .numbers = {"41", "90", "91", "39", "*9*90", "*31*41", "*05*41"},
     .lines = {"call 200",
               "call 201",
               "call 6000",
               "call 6000 emergency",
               "call 8191 broadcast",
               "call 200 data",
               "text 200 Hi",
               "text 6000 Hi",
               "status 200 5",
               "clear",
               "reregister",
               "answer refuse",
               "answer queue",
               "answer ignore",
               "answer accept",
               "answer accept",
               "errors 20",
               "errors 0",
               "level -140",
               "level -70",
               "level -70",
               "vote 21",
               "send 8C91 A470 3000",        // remembers three registrations
               "send 8891 A472 0814",        // calls of 20 s, and talkers don't say so
               "send 8891 A470 2000",        // they do, every 2 s
               "send B091 A460 0000",        // is on another channel
               "send 8109 6002 84B4",        // gives its own to somebody else
               "send 8106 446C 0000",        // sends one away
               "send 81BB 8440 1908",        // whether he still wants his call
               "send on 37 8106 4C43 FFC0",  // whether he is in it
               "send on 37 81BB 8457 FFC0",
               "send 8106 44C0 20C7 4408 4004 0000"},  // where he is
     .addresses = {"mpt-1343:40", "mpt-1343:41"},
     .units = {"200", "201"}},
};

struct Asker {
    const Network& network;
    const SimSite& site;
    TrunkedRadio& radio;
    unsigned unit;
    std::mt19937 chance;
    SimApplication application{};
    SimInterface computer{"10.0.0.2"};
    std::optional<Wish> asked{};    // by the terminal, and not answered yet
    std::vector<std::string> sent;  // where the application's messages are

    void note(const std::string& what) {
        if (sim_Asked("DIARY", 0) == 0) return;
        printf("%s%6u unit %u: %s\n", radio.trace.c_str(),
               static_cast<unsigned>(osClock_Milliseconds()), unit + 1, what.c_str());
        fflush(stdout);
        radio.trace.clear();
    }
    template <class Items>
    auto oneOf(const Items& items) {
        return items[chance() % std::size(items)];
    }

    void listen(uint32_t ms) {
        for (const uint64_t end = osClock_Milliseconds() + ms;; sim_RunFor(20)) {
            radio.listen(0);
            for (const std::string& message : radio.messages) {
                const std::string type = message.substr(0, 2);
                if (type == "b2" || type == "b5") continue;
                note("    " + message);
                const bool isEnd = type == "b4" || type == "a6" || type == "86";
                if (asked && (isEnd || std::string(asked->ends).find(type) != std::string::npos))
                    asked.reset();
            }
            radio.messages.clear();
            if (osClock_Milliseconds() >= end) return;
        }
    }

    void terminalAsks() {
        if (asked) return;
        asked = oneOf(network.wishes);
        note(asked->message);
        radio.send(asked->message);
    }

    void applicationAsks() {
        const std::string to = network.addresses[chance() % 2];
        std::string answer;
        switch (chance() % 4) {
            case 0:
                answer = application.sendText(to.c_str(), "Hello");
                break;
            case 1:
                answer = application.sendStatus(to.c_str(), 1 + chance() % 9);
                break;
            case 2:
                note("dials " + application.dial(to.c_str()));
                return;
            default:
                note("hangs up " + application.hangUp());
                return;
        }
        note("sends " + answer);
        if (answer.starts_with("2.01 ")) sent.push_back(answer);
    }

    void userActs() {
        const char* const messages[] = {"B202", "B202", "B203", "B200", "86", "86"};
        if (chance() % 3 == 0) {
            const char* const number = oneOf(network.numbers);
            note(std::string("dials ") + number);
            return radio.dial(number);
        }
        if (chance() % 3 == 0) {
            const char* const key = chance() % 2 ? "talk on" : "talk off";
            note(key);
            panel_Do(key);
            return;
        }
        const char* const message = oneOf(messages);
        note(message);
        radio.send(message);
    }

    void play() {
        while (osClock_Milliseconds() < PLAYS_MS) {
            switch (chance() % 6) {
                case 0:
                case 1:
                    terminalAsks();
                    break;
                case 2:
                    applicationAsks();
                    break;
                case 3:
                    userActs();
                    break;
                case 4:
                    computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 " +
                                     std::string(chance() % 700, 'x'));
                    break;
                default: {
                    const char* const line = oneOf(network.lines);
                    note(std::string("site: ") + line);
                    site.type(line);
                }
            }
            listen(chance() % (chance() % 3 ? 2000 : 60));
        }
        panel_Do("talk off");
    }

    void examine() {
        for (const char* line : {"errors 0", "level -70", "answer accept", "clear"})
            site.type(line);
        listen(ANSWERED_MS);
        EXPECT_FALSE(asked) << asked->message << " has no answer";
        radio.send("86");
        listen(5000);
        for (const std::string& path : sent) {
            const std::string state = path.find("status") == std::string::npos
                                          ? application.text(path)
                                          : application.status(path);
            EXPECT_FALSE(state.starts_with("sending") || state.starts_with("queued"))
                << path << " " << state;
        }
        radio.dial("#41#");  // the dispatcher's call would go elsewhere
        listen(5000);
        sim_RunUntil(CALLS_MS + unit * TURN_MS);
        EXPECT_TRUE(radio.awaitService(1000));
        site.type(std::string("call ") + network.units[unit]);
        EXPECT_NE(radio.await("a4"), "") << "the dispatcher doesn't reach it";
        radio.send("B202");
        EXPECT_NE(radio.await("c5"), "");
        radio.send("86");
        listen(3000);
        radio.dial(network.dispatcher);
        EXPECT_NE(radio.await("c4"), "") << "it doesn't reach the dispatcher";
        radio.send("86");
        listen(3000);
        sim_RunUntil(CALLS_MS + 2 * TURN_MS);
    }
};

void playOn(const Network& network, uint32_t seed) {
    const SimSite site(network.site);
    std::mt19937 chance(seed);
    for (const char* habit : network.habits) {
        if (chance() % 4 == 0) site.type(std::string("habit ") + habit);
    }
    const auto part = [&](unsigned unit) {
        return [&, unit](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            sim_RunUntil(BEGINS_MS);  // the other one must be in service, too
            Asker asker{.network = network,
                        .site = site,
                        .radio = radio,
                        .unit = unit,
                        .chance = std::mt19937(2 * seed + unit)};
            asker.play();
            asker.examine();
        };
    };
    const auto options = [&](Personality& pages) {
        pages.set(numbering_sendsGroups, network.system, 0, chance() % 3);
        pages.set(dmrCalls_probe, SIM_DMR, 0, chance() % 2);
        pages.set(dmrCalls_interrupts, SIM_DMR, 0, chance() % 2);
        pages.set(dataOptions_dataCalls, SIM_MPT, 0, chance() % 2);
        pages.set(dataOptions_reportsOn, SIM_MPT, 0, chance() % 2);
    };
    sim_TrunkedFleet(network.system, {part(0), part(1)}, options, seed);
}

}  // namespace

TEST(SiteChance, WhoeverAsksHasAnAnswerAndBothRadiosWorkInTheEnd) {
    sim_PlaySeeds(2, [](uint32_t seed) { playOn(networks[seed % 2], seed); });
}
