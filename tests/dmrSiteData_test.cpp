// Data on a DMR tier III site: the radio as a host behind the gateway, and packets between
// terminals.
#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "data/ipInterface.h"
#include "dmr/data/dmrData.h"
#include "lwip/stats.h"
#include "otap/transfer/otapBearers.h"
#include "otap/transfer/otapEntity.h"
#include "platform/osClock.h"
#include "settings/dmrSystems.h"
#include "settings/ports.h"
#include "sim/boot/factory.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/simNetwork.h"
#include "sim/testing/simSite.h"
#include "sim/testing/simUpdates.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/calls/callEvents.h"
#include "trunking/hunting/huntChannel.h"

namespace {

constexpr char REPLY[] = "reply from 10.1.0.1";
constexpr char PING[] = "ping 10.0.0.1 > 10.1.0.254 7.1",
               PONG[] = "pong 10.1.0.254 > 10.0.0.1 7.1\n";
constexpr char FROM_RADIO[] = "10.1.0.1 to 10.1.0.254";

// Where one on a PPP link would be: the radio takes all of 10.0.0.0 for its network.
struct Computer : SimInterface {
    Computer() : SimInterface("10.0.0.2") {
        sim_InNetworkTask([this] { sock_IfSetNetmask(index, 0xFF000000); });
    }
};

// The radio has told the site its address.
void withComputer(const std::function<void(TrunkedRadio& radio, SimInterface& computer)>& part,
                  const PagesChange& change = {}) {
    const auto run = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.listen(1500);
        Computer computer;
        part(radio, computer);
    };
    sim_TrunkedFleet(SIM_DMR, {run}, change);
}

std::string nextPacket(TrunkedRadio& radio, SimInterface& computer, uint32_t mostMs = 10'000) {
    radio.awaitUntil([&] { return !computer.sent.empty(); }, mostMs);
    return computer.heard();
}

bool isBack(TrunkedRadio& radio) {
    const bool back =
        radio.awaitUntil([] { return hunt_IsOnControlChannel() && hunt_IsInService(); }, 5000);
    radio.listen(1000);
    return back;
}

TEST(DmrSiteData, TheGatewayPingsTheRadio) {
    const SimSite site("dmr");
    withComputer([&](TrunkedRadio& radio, SimInterface&) {
        site.type("ping 2001");
        EXPECT_TRUE(radio.awaitSite(site, "reply from 10.1.0.1, 64 octets", 3000));
        EXPECT_TRUE(isBack(radio));
        site.type("ping 2009");
        EXPECT_TRUE(radio.awaitSite(site, "no reply from 2009"));

        site.type("errors 10");
        for (size_t echoes = 2; echoes <= sim_Times(7); echoes++) {
            site.type("ping 2001");
            ASSERT_TRUE(radio.awaitSite(site, REPLY, 60'000, echoes));
        }
    });
}

TEST(DmrSiteData, IsThereAgainWhenAnOutsideBearerHasHadTheCalls) {
    const SimSite site("dmr");
    withComputer([](TrunkedRadio& radio, SimInterface& computer) {
        {
            SimBearer bearer;
            bearer.join();
            EXPECT_EQ(bearer.choose(), "2.04");
            radio.listen(5000);
            EXPECT_EQ(bearer.withdraw(), "2.02");
        }
        radio.listen(10'000);
        EXPECT_TRUE(radio.awaitService());
        computer.receive(PING);
        const auto isAnswered = [&] { return computer.heard().find(PONG) != std::string::npos; };
        EXPECT_TRUE(radio.awaitUntil(isAnswered, 10'000));
        sim_NewErrors();
    });
}

TEST(DmrSiteData, IsThereOnceTheSiteHasTakenTheRadiosAddress) {
    const SimSite site("dmr");
    site.type("answer ignore");
    const auto part = [&](TrunkedRadio& radio) {
        site.type("answer accept");
        ASSERT_TRUE(radio.awaitSite(site, "2001 is registered", 20'000));
        site.type("answer refuse");  // the notice that follows
        radio.listen(3000);
        site.type("answer accept");
        radio.listen(12'000);
        site.type("ping 2001");
        EXPECT_TRUE(radio.awaitSite(site, REPLY, 5000)) << site.printed();
    };
    sim_TrunkedFleet(SIM_DMR, {part});
}

// The radio's answer to the first request is still under way when the second one is made.
TEST(DmrSiteData, WhoeverAsksForTheGatewayTwiceHasItOnce) {
    static uint8_t place;
    static uint32_t connected;
    static constexpr DmrConnClient client{.slotAssigned = [](uint8_t slot) { place = slot; },
                                          .result = [](bool is) { connected += is; },
                                          .closed = [] {},
                                          .preempted = [] {},
                                          .event = [](DmrConnEvent) {}};
    const SimSite site("dmr");
    const auto part = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        dmrData_RegisterConnClient(&client);
        radio.listen(3000);
        {
            const SchedulerLock lock;
            dmrData_OpenConn(place);
            dmrData_CloseConn();
            dmrData_OpenConn(place);
        }
        radio.listen(3000);
        EXPECT_EQ(connected, 1u);
        dmrData_ReleaseConn(place);
        radio.listen(3000);
    };
    sim_TrunkedFleet(SIM_DMR, {part});
}

TEST(DmrSiteData, AComputersPacketOpensACallAtEachRate) {
    for (const auto& [rate, confirmed] : {std::pair{0u, 1u}, {1, 1}, {2, 1}, {0, 0}, {2, 0}}) {
        SCOPED_TRACE(std::to_string(rate) + (confirmed ? " confirmed" : ""));
        const SimSite site("dmr");
        const auto part = [&](TrunkedRadio& radio, SimInterface& computer) {
            computer.receive(PING);
            EXPECT_EQ(nextPacket(radio, computer), PONG);
            EXPECT_TRUE(isBack(radio));
        };
        withComputer(part, [=](Personality& pages) {
            pages.set(dmrData_rate, SIM_DMR, 0, rate);
            pages.set(dmrData_confirmed, SIM_DMR, 0, confirmed);
        });
        EXPECT_TRUE(site.hasPrinted("2001 to gateway, data call"));
    }
}

TEST(DmrSiteData, PacketsThatHaveGoneTakeNoMemory) {
    const SimSite site("dmr");
    withComputer([&](TrunkedRadio& radio, SimInterface& computer) {
        const size_t bytes = lwip_stats.mem.used;
        for (int i = 0; i < 3; i++) {
            computer.receive(PING);
            EXPECT_EQ(nextPacket(radio, computer), PONG);
        }
        EXPECT_TRUE(isBack(radio));
        EXPECT_EQ(lwip_stats.mem.used, bytes);
    });
}

TEST(DmrSiteData, APacketAboveTheMtuGoesInPiecesUnlessItMustStayWhole) {
    const SimSite site("dmr");
    withComputer([&](TrunkedRadio& radio, SimInterface& computer) {
        const std::string datagram = "udp 10.0.0.1:5000 > 10.1.0.254:9 " + std::string(400, 'x');
        computer.receive(datagram, {.mustStayWhole = true});
        EXPECT_TRUE(nextPacket(radio, computer).starts_with("error 3.4"));
        computer.receive(datagram);
        EXPECT_TRUE(radio.awaitSite(site, FROM_RADIO, 10'000, 3));
    });
    EXPECT_EQ(site.timesPrinted("2001 to gateway, data call"), 1u);
}

TEST(DmrSiteData, SpeechTakesTheRadioAndThePacketsThatWaitedGoAfterwards) {
    const SimSite site("dmr");
    withComputer([&](TrunkedRadio& radio, SimInterface& computer) {
        for (char letter : {'a', 'b', 'c', 'd'}) {
            computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 " + std::string(150, letter));
        }
        ASSERT_TRUE(radio.awaitSite(site, FROM_RADIO));
        radio.dial("*1*101");
        ASSERT_TRUE(radio.awaitSite(site, "TV_GRANT 2001", 3000));
        radio.listen(3000);
        EXPECT_LT(site.timesPrinted(FROM_RADIO), 4u);
        radio.send("86");
        EXPECT_TRUE(radio.awaitSite(site, "64 64 64 64", 10'000));
        EXPECT_EQ(site.timesPrinted(FROM_RADIO), 4u);
        EXPECT_EQ(computer.heard(), "");
    });
}

TEST(DmrSiteData, WhatAPersonSendsIsNotKeptWaitingByPackets) {
    SimSite site("dmr");
    withComputer([&](TrunkedRadio& radio, SimInterface& computer) {
        for (const char* line : {"text 2001 hello", "status 2001 5"}) {
            site.skipPrinted();
            for (char letter : {'a', 'b', 'c', 'd'})
                computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 " + std::string(150, letter));
            ASSERT_TRUE(radio.awaitSite(site, FROM_RADIO));
            site.type(line);
            EXPECT_TRUE(radio.awaitSite(site, "to 2001: delivered", 3000)) << site.printed();
            radio.listen(10'000);
        }
    });
}

// For each text the site ends his call to the gateway.
TEST(DmrSiteData, WhoeverIsWrittenToIsThereThoughHisComputerSendsOn) {
    const SimSite site("dmr");
    withComputer([&](TrunkedRadio& radio, SimInterface& computer) {
        for (size_t texts = 1; texts <= 20; texts++) {
            const uint64_t asksMs = osClock_Milliseconds() + 1000 + texts * 37 % 500;
            uint64_t nextMs = 0;
            const auto sendsUntil = [&](uint64_t ms) {
                while (osClock_Milliseconds() < ms) {
                    if (osClock_Milliseconds() >= nextMs) {
                        computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 x");
                        nextMs = osClock_Milliseconds() + 250 + texts * 61 % 700;
                    }
                    radio.listen(10);
                }
            };
            sendsUntil(asksMs);
            site.type("text 2001 hello");
            sendsUntil(asksMs + 3000);
            EXPECT_EQ(site.timesPrinted("to 2001: delivered"), texts);
        }
    });
}

// Whoever sends a packet as his group is called misses the grant. It is repeated, but not for those
// in a call with the gateway.
TEST(DmrSiteData, WhoseComputerSendsWithoutEndHearsHisGroupWithinSeconds) {
    SimSite site("dmr");
    site.type("habit lateEntry on");
    withComputer([&](TrunkedRadio& radio, SimInterface& computer) {
        uint64_t nextMs = 0;
        const auto isInGroupsCall = [&] {
            if (osClock_Milliseconds() >= nextMs) {
                computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 " + std::string(170, 'x'));
                nextMs = osClock_Milliseconds() + 300;
            }
            return simPanel_Text().find("/ End") != std::string::npos;
        };
        EXPECT_FALSE(radio.awaitUntil(isInGroupsCall, 5000));
        site.type("call 101");
        EXPECT_TRUE(radio.awaitUntil(isInGroupsCall, 7000)) << simPanel_Text();
    });
}

TEST(DmrSiteData, APacketThatSpeechInterruptedDoesNotWaitForServiceForEver) {
    const SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio, SimInterface& computer) {
        computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 " + std::string(170, 'x'));
        ASSERT_TRUE(radio.awaitSite(site, "Data_Header 2001"));
        radio.dial("*1*101");
        ASSERT_TRUE(radio.awaitSite(site, "TV_GRANT 2001", 3000));
        radio.listen(500);
        site.type("level -140");
        radio.send("86");
        EXPECT_TRUE(nextPacket(radio, computer, 8000).starts_with("error 3.1"));
    };
    withComputer(part, [](Personality& pages) { pages.set(dmrData_heldSeconds, SIM_DMR, 0, 5); });
}

TEST(DmrSiteData, ACallThatEndsInTheMiddleOfAPacketFailsThatPacketAlone) {
    for (const std::string line : {"clear", "level -140"}) {
        SCOPED_TRACE(line);
        const SimSite site("dmr");
        withComputer([&](TrunkedRadio& radio, SimInterface& computer) {
            computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 " + std::string(170, 'x'));
            ASSERT_TRUE(radio.awaitSite(site, "PD_GRANT"));
            radio.listen(line == "clear" ? 0 : 300);
            site.type(line);
            EXPECT_TRUE(nextPacket(radio, computer, 30'000).starts_with("error 3.1"));
            if (line != "clear") radio.awaitUntil([] { return !hunt_IsInService(); }, 20'000);
            site.type("level -70");
            computer.receive(PING);
            EXPECT_EQ(nextPacket(radio, computer, 20'000), PONG);
        });
        EXPECT_LE(site.timesPrinted(FROM_RADIO + std::string("  45 00 00 C6")), 1u);
    }
}

TEST(DmrSiteData, WhoeverCallsForHelpAsHisGroupsCallInterruptsAPacketIsHeard) {
    const SimSite site("dmr");
    withComputer([&](TrunkedRadio& radio, SimInterface& computer) {
        for (size_t calls = 1; calls <= 15; calls++) {
            SCOPED_TRACE(calls);
            computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 " + std::string(600, 'x'));
            ASSERT_TRUE(radio.awaitUntil([] { return !hunt_IsOnControlChannel(); }, 10'000));
            site.type("call 101");
            sim_RunFor(calls * 10);
            radio.dial("*9*1*101");
            ASSERT_TRUE(radio.awaitSite(site, "2001 to 101, group call, emergency", 4000, calls));
            site.type("clear");
            radio.send("86");
            radio.listen(6000);
        }
    });
}

TEST(DmrSiteData, WithoutServiceAPacketWaitsItsTimeAndAFloodTakesNoMemory) {
    const SimSite site("dmr");
    withComputer([&](TrunkedRadio& radio, SimInterface& computer) {
        site.type("level -140");
        radio.listen(10'000);
        computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 lost");
        EXPECT_EQ(nextPacket(radio, computer, 14'000), "");
        EXPECT_TRUE(nextPacket(radio, computer, 2000).starts_with("error 3.1"));

        const auto flood = [&] {
            for (int i = 0; i < 1000; i++)
                computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 flood");
            return lwip_stats.mem.used;
        };
        const size_t bytes = flood();
        EXPECT_LT(flood(), bytes + 1000);
        radio.listen(40'000);
        computer.heard();

        computer.receive(PING);
        radio.listen(5000);
        site.type("level -70");
        EXPECT_EQ(nextPacket(radio, computer), PONG);
    });
}

TEST(DmrSiteData, TheUpdateClientKnowsTheBearerOnlyWhereThePagesSaySo) {
    for (const bool on : {false, true}) {
        const SimSite site("dmr");
        withComputer(
            [=](TrunkedRadio&, SimInterface&) { EXPECT_EQ(otap_HasBearer(0x0A010001), on); },
            [=](Personality& pages) { pages.set(dmrData_otapOn, SIM_DMR, 0, on); });
    }
}

// The server of updates stands where the gateway is.
UpdateServer serverBehindGateway(const SimSite& site, TrunkedRadio& radio) {
    const auto toRadio = [&site](const std::string& datagram) {
        const SimPacket packet =
            simNetwork_Packet("udp 10.1.0.254:5690 > 10.1.0.1:5690 " + datagram);
        site.type("ip 2001 " + terminalLink_ToHex({packet.begin(), packet.end()}));
    };
    const auto fromRadio = [&site, &radio, seen = size_t{0}](unsigned ms) mutable {
        constexpr size_t IP_AND_UDP = 28;
        std::optional<std::string> datagram;
        radio.awaitUntil(
            [&] {
                const std::string printed = site.printed();
                const size_t at = printed.find(FROM_RADIO, seen);
                if (at == std::string::npos) return false;
                seen = printed.find('\n', at);
                std::istringstream words(printed.substr(at, seen - at));
                words.ignore(sizeof FROM_RADIO);
                datagram.emplace();
                for (unsigned octet; words >> std::hex >> octet;)
                    *datagram += static_cast<char>(octet);
                datagram->erase(0, IP_AND_UDP);
                return true;
            },
            ms);
        return datagram;
    };
    return {{.send = toRadio,
             .receive = fromRadio,
             .nowMs = osClock_Milliseconds,
             .blockSize = 160,
             .answerMs = 10'000,
             .patienceMs = 120'000},
            257};
}

TEST(DmrSiteData, AnUpdateComesAndIsFetchedBack) {
    const SimSite site("dmr");
    const SimUpdate update =
        simUpdates_Make(0x100, {{OTAP_FILE_DATABASE_PATCH, std::string(700, 'x')}});
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        const Computer computer;
        UpdateServer server = serverBehindGateway(site, radio);
        EXPECT_EQ(simUpdates_Send(server, update), "");
        UpdateFile back{update.files[1].sufi};
        EXPECT_EQ(server_Fetch(server, &back), "");
        EXPECT_EQ(back.bytes, update.files[1].bytes);
    };
    const FleetRadio radio = sim_TrunkedRadio(SIM_DMR, part, [](Personality& pages) {
        simUpdates_PutKey(pages);
        pages.set(dmrData_otapOn, SIM_DMR, 0, 1);
        constexpr uint32_t GATEWAY[] = {10, 1, 0, 254};
        for (uint32_t i = 0; i < std::size(GATEWAY); i++) {
            pages.set(otapServer_server, 0, i, GATEWAY[i]);
            pages.set(otapServer_server2, 0, i, GATEWAY[i]);
        }
    });
    const auto run = [&radio] {
        factory_Finish(1);  // the manifest asks for its board
        radio.run();
    };
    sim_Fleet({{run, radio.change}});
    EXPECT_LE(site.timesPrinted("gateway to 2001, data call"), 3u) << site.printed();
}

// Its server asks how things stand until it has begun.
TEST(DmrSiteData, NoUpdateWaitsForTheEndOfItsCalls) {
    const SimSite site("dmr");
    withComputer([&](TrunkedRadio& radio, SimInterface& computer) {
        const auto expectCall = [&] {
            EXPECT_TRUE(radio.awaitUntil(callMgr_HasCall, 5000));
            for (; callMgr_HasCall(); radio.listen(20)) EXPECT_FALSE(otap_IsInCall());
        };
        site.type("ping 2001 120");
        expectCall();
        computer.receive(PING);
        expectCall();
    });
}

TEST(DmrSiteData, APacketWaitsWhileAnotherArrives) {
    const SimSite site("dmr");
    withComputer([&](TrunkedRadio& radio, SimInterface& computer) {
        for (uint32_t i = 0; i < sim_Times(15); i++) {
            site.type("ping 2001 120");
            radio.listen(1500 + i * 53 % 700);
            computer.receive("udp 10.0.0.1:5000 > 10.1.0.254:9 " + std::string(60, 'x'));
            radio.listen(1200);
        }
        radio.listen(10'000);
        EXPECT_EQ(computer.heard(), "");  // each has gone, and none was refused
    });
}

TEST(DmrSiteData, SpoiledPacketsFromTheAirStopNothing) {
    SimSite site("dmr");
    withComputer([&](TrunkedRadio& radio, SimInterface&) {
        const char* const texts[] = {
            "ping 10.1.0.254 > 10.1.0.1 7.1", "tcp 10.1.0.254:5000 > 10.1.0.1:4005",
            "udp 10.1.0.254:5000 > 10.1.0.1:5683 some text", "udp 10.1.0.254:53 > 10.0.0.1:53 x"};
        std::mt19937 chance(sim_Asked("SEED", 31));
        for (uint32_t left = sim_Times(60); left > 0; left--) {
            SimPacket packet = simNetwork_Packet(texts[chance() % std::size(texts)]);
            for (uint32_t i = chance() % 4; i < 4; i++)
                packet[chance() % packet.size()] ^= 1 << chance() % 8;
            if (chance() % 4 != 0) simNetwork_Seal(packet);
            if (chance() % 4 == 0) packet.resize(1 + chance() % packet.size());
            site.skipPrinted();
            site.type("ip 2001 " + terminalLink_ToHex({packet.begin(), packet.end()}));
            ASSERT_TRUE(radio.awaitSite(site, "> IP", 30'000));
        }
        site.type("ping 2001");
        EXPECT_TRUE(radio.awaitSite(site, REPLY, 60'000));
    });
}

TEST(DmrSiteData, TwoTerminalsExchangePacketsAtEachRate) {
    const SimSite site("dmr");
    const std::string data(200, '5');
    const char* const classes[] = {"00", "01", "02", "04", "05", "06"};  // from 04 on confirmed
    const auto caller = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.listen(3000);
        radio.send("A40007D20018");
        ASSERT_NE(radio.await("c4"), "");
        radio.listen(500);
        for (const std::string sizeClass : classes) {
            radio.send("A20007D200" + sizeClass + "0000" + data);
            EXPECT_EQ(radio.await("c1"), "c100") << sizeClass;
            radio.listen(500);
        }
        EXPECT_EQ(radio.await("a2"), "a20007d20000000048692121");
        radio.listen(500);
        radio.send("A20007D300040000" + data);  // nobody there to confirm it
        EXPECT_EQ(radio.await("e1", 20'000), "e110");
        radio.send("86");
        radio.listen(100);
        radio.send("A20007D300040000" + data);  // while the call is being ended
        EXPECT_EQ(radio.await("e1"), "e104");
        radio.listen(6000);
    };
    const auto called = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        ASSERT_NE(radio.await("a4", 10'000), "");
        for (const std::string sizeClass : classes) {
            EXPECT_EQ(radio.await("a2"), "a20007d100" + sizeClass + "0000" + data);
            EXPECT_TRUE(otap_IsInCall()) << "an update would end it";
        }
        radio.listen(1000);
        radio.send("A348692121");
        EXPECT_EQ(radio.await("c1"), "c100");
        EXPECT_NE(radio.await("86", 30'000), "");
    };
    sim_TrunkedFleet(SIM_DMR, {caller, called});
}

TEST(DmrSiteData, AGroupGetsWhatATerminalSendsInItsCall) {
    const SimSite site("dmr");
    const auto caller = [](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.listen(3000);
        radio.send("A40000652019");
        ASSERT_NE(radio.await("c4"), "");
        radio.listen(500);
        for (const char* message : {"A348692121", "A200006500010000414243"}) {
            radio.send(message);
            EXPECT_EQ(radio.await("c1"), "c100");
            radio.listen(500);
        }
        radio.send("86");
        radio.listen(1000);
    };
    const auto member = [](TrunkedRadio& radio) {
        EXPECT_EQ(radio.await("a4", 20'000), "a40007d10030");
        EXPECT_EQ(radio.await("a2"), "a20007d10000000048692121");
        EXPECT_EQ(radio.await("a2"), "a20007d100010000414243");
        EXPECT_NE(radio.await("86"), "");
    };
    sim_TrunkedFleet(SIM_DMR, {caller, member, member});
}

}  // namespace
