// A radio is stunned at any moment, whatever its user and its site have begun. From then on it
// takes part in no call and asks for nothing, whatever they go on to do.
#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "cp/channel/presentChannel.h"
#include "cp/task/stunKill.h"
#include "pers/calls/serviceWords.h"
#include "pers/messages/dmrLinks.h"
#include "platform/osClock.h"
#include "sim/board/gnssChip.h"
#include "sim/board/panel.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simController.h"
#include "sim/testing/soak.h"
#include "sim/testing/transmits.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/hunting/huntChannel.h"

namespace {

struct Network {
    SimSystem system;
    const char* site;
    std::string unit;
    std::vector<const char*> numbers;
    std::vector<std::string> lines;  // of the site; # is the radio
};
const std::vector<std::string> siteLines = {
    "call #",        "call # emergency", "call # data",   "text # Hello",  "status # 5",
    "answer accept", "answer queue",     "answer ignore", "answer refuse", "clear"};
const Network networks[] = {
    {SIM_DMR, "dmr", "2001", {"2002", "*1*101", "*0*5*2002", "*31*2002"}, {"call 101"}},
    {SIM_MPT, "mpt", "200", {"41", "*1*90", "*0*5*41", "*31*41", "39"}, {"call 6000"}},
};

struct Day {
    const Network& network;
    const SimSite& site;
    TrunkedRadio& radio;
    std::mt19937& chance;

    void doAnything() {
        constexpr const char* keys[] = {"talk on", "talk off", "talk off", "key emergency down",
                                        "key emergency up"};
        const unsigned what = chance() % 10;
        if (what < 3) return static_cast<void>(panel_Do(keys[chance() % std::size(keys)]));
        if (what < 6) return radio.dial(network.numbers[chance() % network.numbers.size()]);
        if (what == 6) return site.type(network.lines[chance() % network.lines.size()]);
        std::string line = siteLines[chance() % siteLines.size()];
        if (const size_t at = line.find('#'); at != std::string::npos)
            line.replace(at, 1, network.unit);
        site.type(line);
    }

    bool stun() {
        for (int tries = 0; tries < 20; tries++) {
            if (tries == 4) panel_Do("talk off");  // who talks is deaf
            if (tries == 8)
                site.type("answer ignore");  // who needs help calls again behind each end
            if (tries == 4 || tries == 8) site.type("clear");
            site.type("stun " + network.unit);
            if (radio.awaitSite(site, network.unit + " is stunned", 3000)) return true;
        }
        return false;
    }
};

// What the radio has sent that is no answer, and not about its registration or a call's end.
std::string requestsIn(const std::string& printed) {
    std::istringstream lines(printed);
    std::string requests;
    for (std::string line; std::getline(lines, line);) {
        if (line.find(" < ") == std::string::npos) continue;
        bool isAllowed = false;
        for (const char* word : {"ACK", "regist", "cancel", "rejects", "UDT"})
            isAllowed |= line.find(word) != std::string::npos;
        if (!isAllowed) requests += line + '\n';
    }
    return requests;
}

}  // namespace

TEST(DisabledChance, AStunnedRadioTakesPartInNothing) {
    constexpr uint32_t OWN_CALL_ENDS_MS = 8000;
    sim_PlaySeeds(4, [](uint32_t seed) {
        const Network& network = networks[seed % std::size(networks)];
        SimSite site(network.site);
        const auto part = [&](TrunkedRadio& radio) {
            std::mt19937 chance(seed);
            Day day{network, site, radio, chance};
            radio.listen(1000);
            for (unsigned deeds = chance() % 6; deeds > 0; deeds--) {
                day.doAnything();
                radio.listen(chance() % 1500);
            }
            if (chance() % 2) {  // he asks in vain, which takes longest to end
                site.type("answer ignore");
                radio.dial(network.numbers[0]);
                radio.listen(chance() % 1000);
            }
            ASSERT_TRUE(day.stun()) << site.printed();
            site.type("call " + network.unit + (chance() % 2 ? " emergency" : ""));
            for (uint32_t ms = 0; ms < 20'000; ms += 500) {
                if (ms == OWN_CALL_ENDS_MS) site.skipPrinted();
                day.doAnything();
                radio.listen(500);
                ASSERT_TRUE(ms < 1000 || hunt_IsOnControlChannel()) << ms << site.printed();
            }
            EXPECT_EQ(requestsIn(site.printed()), "");
            EXPECT_TRUE(radioSvc_IsStunnedOrKilled());
            sim_NewErrors();
        };
        sim_TrunkedFleet(network.system, {part}, {}, seed);
    });
}

// --- On channels, where somebody may listen to the radio meanwhile

namespace {

constexpr uint16_t channels[] = {1, 5, SIM_DMR_DIRECT, SIM_DMR_DIRECT, 11, 12};
constexpr const char* deeds[] = {
    "key talk down", "key talk up", "line 32 1", "line 32 0", "key emergency down",
    "key emergency up", "key right", "key down", "key left", "key f1", "key f2", "selector 1",
    "selector 2", "line 30 1", "line 30 0",
    // Serial commands begin with a colon, what an application asks for with a slash.
    ":f91", ":f90", ":f20", ":f21", ":f22", ":g060001", ":g060002", ":g050001", ":c", ":d1123",
    ":d012346-12345", ":d72002", ":d912002", ":d952002", ":d98200201", ":s0500002002Hello",
    ":a0510100002001\x02", ":w070300002002", ":w0700000020020ABCD", "/voice/v0/talk/intent",
    "/emergency/v0/intent", "/location/v0"};

struct ChannelDay {
    std::mt19937& chance;
    SimController port;
    SimApplication app;
    std::string done;

    void doAnything(std::span<const char* const> choice = deeds) {
        const std::string deed = choice[chance() % choice.size()];
        done += deed + "; ";
        if (deed[0] == ':') return port.send(deed.substr(1));
        if (deed[0] != '/') return static_cast<void>(panel_Do(deed.c_str()));
        const CoapCode methods[] = {COAP_PUT, COAP_POST, COAP_DELETE};
        app.ask({.method = methods[chance() % std::size(methods)], .path = deed.substr(1)});
    }

    // On a DMR channel a dispatcher may open the radio's microphone.
    uint32_t mayBeListenedTo() {
        constexpr uint32_t OVER_MS = 9000;
        const uint16_t channel = radioSvc_QueryProviderValue16();
        if (chance() % 10 != 0 || channel != SIM_DMR_DIRECT) return 0;
        done += "is listened to; ";
        osMsg_PostCall(TASK_ID_PERS, [] { timedTx_Start(SIM_DMR_DIRECT, 2002, 1); });
        return OVER_MS;
    }
};

}  // namespace

TEST(DisabledChance, AStunnedRadioSendsNothingOnItsChannel) {
    sim_PlaySeeds(8, [](uint32_t seed) {
        std::mt19937 chance(seed);
        Personality pages = pages_Default();
        pages.set(powerUp_channel, 0, 0, channels[chance() % std::size(channels)]);
        pages.set(profile_monitorUnitSeconds, SIM_DMR_PROFILE, 0, 5);
        EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
            ChannelDay day{chance};
            gnssChip_SetPlace({47.5, 8.25});
            for (unsigned count = chance() % 12; count > 0; count--) {
                day.doAnything();
                sim_RunFor(chance() % 1500);
            }
            day.done += "stunned; ";
            osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_STUNNED);
            sim_RunFor(4000);
            uint32_t mayTalkMs = 0;
            for (int count = 0; count < 40; count++) {
                mayTalkMs = std::max(mayTalkMs, day.mayBeListenedTo());
                day.doAnything();
                const uint32_t ms = chance() % 1500;
                ASSERT_TRUE(!sim_TransmitsWithin(ms) || mayTalkMs > 0) << day.done;
                mayTalkMs -= std::min(mayTalkMs, ms);
            }
        }));
    });
}

// --- And back again

TEST(DisabledChance, ARadioThatIsEnabledAgainOverDmrWorksAsBefore) {
    static constexpr const char* deeds[] = {"key talk down",
                                            "key talk up",
                                            "line 32 1",
                                            "line 32 0",
                                            "key emergency down",
                                            "key emergency up",
                                            ":f91",
                                            ":f90",
                                            ":c",
                                            ":d72002",
                                            ":d912002",
                                            ":d922002",
                                            ":d98200201",
                                            ":s0500002002Hello",
                                            "/voice/v0/talk/intent",
                                            "/emergency/v0/intent"};
    constexpr uint32_t DISABLES_MS = 6000, ENABLES_MS = 20'000, TALKS_MS = 50'000;
    sim_PlaySeeds(4, [](uint32_t seed) {
        std::mt19937 chance(seed);
        const SimDmrChannel channel = chance() % 2 ? SIM_DMR_DIRECT : SIM_DMR_REPEATER;
        const SimSite repeater("repeater");
        const auto dispatcher = [&] {
            sim_RunUntil(ENABLES_MS - 1000);
            simPanel_Press("left");  // an alarm's signal would hold the order up
            sim_RunUntil(ENABLES_MS);
            SimController().ask("d942002");
            simDmr_Talk(TALKS_MS, TALKS_MS + 2000);
            EXPECT_TRUE(simDmr_HearsAt(TALKS_MS + 9500));
            sim_RunFor(1000);
            sim_NewErrors();
        };
        const auto victim = [&] {
            ChannelDay day{chance};
            const auto acts = [&](uint32_t untilMs) {
                while (osClock_Milliseconds() < untilMs) {
                    day.doAnything(deeds);
                    sim_RunFor(chance() % 1500);
                }
            };
            acts(DISABLES_MS + chance() % 1000);
            osMsg_Call<persona_SetStunKill>(TASK_ID_PERS,
                                            chance() % 2 ? RADIO_STUNNED : RADIO_KILLED);
            acts(ENABLES_MS + 5000);
            EXPECT_FALSE(radioSvc_IsStunnedOrKilled()) << day.done;
            for (const char* end : {"key talk up", "line 32 0", "key emergency up"}) panel_Do(end);
            day.app.del("voice/v0/talk/intent");
            day.app.del("emergency/v0/intent");
            day.port.send("f90");
            sim_RunFor(5000);
            day.port.send("c");
            EXPECT_TRUE(simDmr_HearsAt(TALKS_MS + 1500)) << day.done;
            simDmr_Talk(TALKS_MS + 8000, TALKS_MS + 10'000);
            sim_RunFor(1000);
            sim_NewErrors();
        };
        const auto obeys = [](Personality& pages) {
            for (const ParamField field :
                 {profile_inhibitAllowed, profile_inhibitObeyed, profile_uninhibitObeyed})
                pages.set(field, SIM_DMR_PROFILE, 0, 1);
        };
        sim_Fleet({simDmr_Radio(channel, dispatcher, obeys), simDmr_Radio(channel, victim, obeys)},
                  seed);
    });
}
