// Computers at several ports of one radio, each with another protocol, come, say anything and go,
// while its satellite receiver errs. Chance gives the ports away. Afterwards the radio works as
// before, on a channel and at both sites.
#include <optional>

#include "hal/serial/serialChannels.h"
#include "pers/core/persEvents.h"
#include "settings/links.h"
#include "settings/ports.h"
#include "settings/position.h"
#include "sim/board/gnssChip.h"
#include "sim/board/switchOnDate.h"
#include "sim/testing/controllerUser.h"
#include "sim/testing/fleetHealth.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simCaller.h"
#include "sim/testing/simNetwork.h"
#include "sim/testing/transmits.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr uint32_t BEGIN_MS = 8000, END_MS = 60'000, RESTS_MS = 75'000;
constexpr uint32_t FIRST_SOCKET = 5;  // among the ports
constexpr uint16_t TCP_PORTS[] = {4005, 4006};

struct Computers {
    std::mt19937 chance;
    std::string colleague;  // at a site, as terminals write him
    SimTerminal cables[2] = {SimTerminal(0), SimTerminal(1)};
    std::optional<SimCaller> callers[std::size(TCP_PORTS)]{};
    std::optional<SimApplication> application{};

    uint32_t upTo(uint32_t most) { return static_cast<uint32_t>(chance() % (most + 1)); }
    std::string oneOf(std::initializer_list<const char*> choices) {
        return choices.begin()[chance() % choices.size()];
    }
    void does(const std::string& command) {
        if (sim_Asked("DIARY", 0) != 0) {
            printf("%u %s; %s\n", static_cast<uint32_t>(osClock_Milliseconds()), command.c_str(),
                   simPanel_Text().c_str());
        }
        panel_Do(command.c_str());
    }

    std::string noise() {
        std::string bytes(upTo(200), ' ');
        for (char& byte : bytes) byte = static_cast<char>(chance());
        std::erase(bytes, '^');  // it restarts the radio
        return bytes + "\r";
    }
    std::string anything() {
        if (!colleague.empty() && upTo(2) != 0) {
            const std::string line =
                oneOf({"80*05", "81*F74869", "A4*08", "A4*18", "A5*08", "A6*", "A3414141", "86",
                       "86", "B202", "B003", "B200", "B60183", "900000", "B086", "B0"});
            const size_t place = line.find('*');
            if (place == line.npos) return line + "\r";
            return line.substr(0, place) + colleague + line.substr(place + 1) + "\r";
        }
        if (upTo(4) == 0) return noise();
        if (upTo(4) == 0) return "AT\rATD1\r";
        return simController_Frame(
            oneOf({"f91",   "f90",   "f90",    "g1",      "g3",    "g5",    "t+",
                   "f051",  "f011",  "f0212",  "z001",    "z201",  "f061",  "w00001",
                   "f51",   "f50",   "w00000", "d1123",   "c",     "q01",   "q70",
                   "q72",   "w0601", "f81",    "f80",     "v0020", "v0120", "s05********Hello",
                   "f0410", "q547",  "f041",   "w0402F10"}));
    }

    void call() {
        const uint32_t which = upTo(std::size(TCP_PORTS) - 1);
        if (!callers[which]) {
            callers[which].emplace(TCP_PORTS[which]);
        } else if (upTo(3) == 0) {
            callers[which].reset();
        } else {
            callers[which]->say(anything());
        }
    }
    void joinPort() {
        if (!application) application.emplace();
        api_SerialPortSettings settings{true, 1200u << upTo(4), true, 1 + upTo(2)};
        settings.has_xon = settings.has_xoff = true;
        settings.xon = 17;
        settings.xoff = 19;
        application->put("serial/v0?port=" + oneOf({"ACC", "AUX", "IOP"}), sim_Encoded(settings));
    }
    void seeSatellites() {
        constexpr GnssPlace places[] = {{47.5, 8.25}, {-89.99, 179.99}, {0, 0}, {90, -180}};
        constexpr int64_t dates[] = {0, 946'684'800, TEST_DATE, TEST_DATE + 3600, 4'102'444'799};
        gnssChip_SetPlace(places[upTo(std::size(places) - 1)]);
        gnssChip_SetTime(dates[upTo(std::size(dates) - 1)]);
    }
    void doAnything() {
        const uint32_t kind = upTo(12);
        if (kind < 4) return cables[kind % 2].type(anything());
        if (kind < 7) return call();
        if (kind == 7) return joinPort();
        if (kind == 8) return application.reset();
        if (kind == 9) return seeSatellites();
        does(oneOf({"gnss silent", "gnss none", "talk on", "talk off", "talk off",
                    "carrier 440.1 -70", "carrier off", "carrier off"}));
    }

    // Over a cable the radio doesn't notice that: the next one there ends what was begun.
    void go() {
        does("talk off");
        does("carrier off");
        application.reset();
        for (auto& caller : callers) caller.reset();
        const SerialOwner owner =
            colleague.empty() ? SERIAL_OWNER_SERIAL_COMMANDS : SERIAL_OWNER_MAP27_A;
        const uint32_t port = periph_FindOwnerChannels(owner).first;
        if (port >= FIRST_SOCKET) return;
        const auto say = [&](const std::string& text, uint32_t ms) {
            cables[port].type(text);
            sim_RunFor(ms);
        };
        if (!colleague.empty()) return say("\r86\r86\r", 500);
        sim_RunFor(1500);
        say("+++", 2500);
        for (const char* command : {"f90", "f50", "z201", "w00000", "c"}) {
            say("\r" + simController_Frame(command), 500);
        }
    }
};

void giveAway(Personality& pages, std::mt19937 chance, bool isAtSite) {
    const auto sometimes = [&](ParamField port, std::initializer_list<uint32_t> ports) {
        if (chance() % 2 == 0) return false;
        pages.set(port, 0, 0, ports.begin()[chance() % ports.size()]);
        return true;
    };
    constexpr uint32_t NONE = 12;
    sometimes(ports_commandPort, {0, 1, 5, 6, NONE});
    sometimes(dataPort_port, {0, 1, 5, 6, NONE});
    sometimes(gps_receiver, {0, 1, 2, 2, 5});
    if (isAtSite) sometimes(ports_map27Port, {1, 6});
    if (sometimes(ports_recordPort, {0, 1, 5, 6}))
        pages.set(ports_recordsTo, 0, 0, PORTS_RECORDS_TO_PORT);
    pages.set(dataLink_driver, 1, 0, DATA_LINK_DRIVER_FRAMED);
    pages.set(dataLink_frameLength, 1, 0, 5);
}

void play(uint32_t seed, const char* colleague) {
    sim_StartRadio();
    sim_RunUntil(BEGIN_MS);
    SimInterface mirror("10.0.0.2");
    mirror.comesBack = true;
    fleetHealth_NoteHeap();
    {
        Computers computers{.chance = std::mt19937(seed), .colleague = colleague};
        while (osClock_Milliseconds() < END_MS) {
            computers.doAnything();
            sim_RunFor(computers.upTo(computers.upTo(3) ? 200 : 2000));
        }
        computers.go();
    }
    sim_RunFor(RESTS_MS);
    if (*colleague == '\0') pers_PostFor(REQUESTER_UI, ChannelRequest{.entry = ChannelEntry{1}});
    simPanel_Press("left left");
    sim_NewErrors();  // what is said in vain, and ports that two want
    EXPECT_EQ(fleetHealth_Examine(), "");
    panel_Do("talk on");
    sim_RunFor(3000);
    EXPECT_TRUE(sim_TransmitsWithin(500)) << "it doesn't talk: " << simPanel_Text();
    panel_Do("talk off");
    sim_RunFor(1000);
}

}  // namespace

TEST(PortsChance, TheRadioWorksAsBefore) {
    sim_PlaySeeds(3, [](uint32_t seed) {
        constexpr struct {
            const char *site, *colleague;
        } places[] = {{nullptr, ""}, {"dmr", "0007D200"}, {"mpt", "0100C900"}};
        const auto& place = places[seed % std::size(places)];
        std::optional<SimSite> site;
        if (place.site) site.emplace(place.site);
        const auto program = [&](Personality& pages) {
            if (place.site) sim_PutIntoSystem(pages, seed % 3 == 1 ? SIM_DMR : SIM_MPT);
        };
        const auto programWithPorts = [&](Personality& pages) {
            program(pages);
            giveAway(pages, std::mt19937(seed), place.site != nullptr);
        };
        const auto listen = [] {
            sim_StartRadio();
            sim_RunUntil(END_MS + RESTS_MS);
        };
        sim_Fleet({{[&] { play(seed, place.colleague); }, programWithPorts}, {listen, program}},
                  seed);
    });
}
