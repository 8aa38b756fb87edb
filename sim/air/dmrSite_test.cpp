// The radios here are the test itself: bursts as they are written down, straight onto the air.
// Where a check stands in a script, another hand has computed it.
#include <gtest/gtest.h>

#include "sim/air/air.h"
#include "sim/air/dmrSiteAuth.h"
#include "sim/air/dmrSitePacket.h"
#include "sim/air/inStep.h"
#include "sim/testing/siteDialogue.h"

namespace {

using Dmr = SiteDmr;

struct {
    std::string all;                 // in hex
    std::vector<SiteBurst> payload;  // of 5/2
} heard;

void hear(const AirMessage& message) {
    if (message.type != AIR_BURST || message.hz >= Dmr::hzOf(0) + Dmr::DUPLEX_HZ) return;
    heard.all += " " + siteBurst_Hex(message.burst);
    if (message.hz == Dmr::hzOf(5) && message.burst.slot == 1)
        heard.payload.push_back(message.burst);
}

bool hasHeard(const std::string& line) {
    if (line.find(" > IP ") != std::string::npos) return true;
    return heard.all.find(line.substr(line.rfind(' ', line.size() - 5)),
                          heard.all.size() - std::min<size_t>(heard.all.size(), 400)) !=
           std::string::npos;
}

void transmit(uint32_t channel, uint8_t slot, SiteBurst burst) {
    AirMessage message = air_Message(AIR_CARRIER);
    message.hz = Dmr::hzOf(channel) + Dmr::DUPLEX_HZ;
    message.carrier.modulation = AIR_DMR;
    air_Send(message);
    siteDialogue_Wait(60'000);
    message = air_Message(AIR_BURST);
    message.burst = burst;
    message.burst.slot = slot;
    message.burst.colourCode = 1;
    air_Send(message);
}

// On the control channel a CSBK, or a UDT's header and data; elsewhere a burst's type comes first.
void send(const std::string& timeslot, const SiteOctets& octets) {
    if (!timeslot.empty()) {
        transmit(
            static_cast<uint32_t>(std::stoi(timeslot)), timeslot.back() == '2',
            siteBurst_Make(static_cast<SiteBurstType>(octets[0]), std::span(octets).subspan(1)));
        return;
    }
    SiteDmrMessage message{SITE_CSBK, SiteOctets(Dmr::BLOCK)};
    if (octets.size() > Dmr::BLOCK)
        message = dmrSiteBlocks_Udt({}, {octets.begin() + 10, octets.end()});
    std::copy_n(octets.begin(), 10, message.octets.begin());
    for (const SiteBurst& burst : dmrSiteBlocks_Bursts(message)) transmit(5, 0, burst);
}

void play(const std::string& script) {
    const SimSite site("dmr");
    EXPECT_TRUE(siteDialogue_Play(site, {send, hasHeard, hear}, script));
}

std::string hexOf(const std::vector<SiteBurst>& bursts) {
    std::string text;
    for (const SiteBurst& burst : bursts) text += siteBurst_Hex(burst) + ", ";
    return text;
}

std::string linesOf(const std::vector<SiteBurst>& bursts) {
    std::string text;
    for (const SiteBurst& burst : bursts) {
        text += "5/2 < " + siteBits_Hex({&burst.type, 1}) + " " + siteBurst_Hex(burst) + "\n";
    }
    return text;
}

}  // namespace

TEST(DmrSite, RegistersGrantsRepeatsAndClears) {
    play(R"(
        > DMR, code 1237, control channel 5/1 (450.0625 MHz), payload 5/2 37/1 37/2
        < 9F 00 02 0E 00 12 37 00 07 D1
        > 5/1 < C_RAND 2001 registers 9F 00 02 0E 00 12 37 00 07 D1 BE B1
        > 5/1 > C_ACKD 2001 is registered A0 00 00 C4 00 07 D1 FF FE C6 CF F4
        < 9F 00 00 0E 00 12 37 00 07 D1
        > > C_ACKD 2001 is deregistered A0 00 00 C4
        < 9F 00 02 0E 00 12 37 00 07 D1
        > > C_ACKD 2001 is registered A0 00 00 C4
        type call 102
        > > TV_GRANT 2000 to 102 on 5/2
        < 9F 00 00 00 00 07 D2 00 07 D3
        > > C_AHOY 2003 to 2002, call, ring
        < A1 00 1A 8C 00 07 D3 00 07 D2
        > > C_ACKD 2002 to 2003, rings
        < 9F 00 00 09 00 07 D3 00 07 D2
        > > PV_GRANT 2003 to 2002 on 37/1
        < 9F 00 00 01 00 00 65 00 07 D1
        > < C_RAND 2001 to 101, group call 9F 00 00 01 00 00 65 00 07 D1 63 74
        > > TV_GRANT 2001 to 101 on 37/2 B1 00 02 58 00 00 65 00 07 D1 2D 70
        < 9F 00 00 01 00 00 67 00 07 D4
        > > C_ACKD 103 to 2004, queued
        37/2 < 01 00 00 00 00 00 65 00 07 D1
        37/2 < 10 08 00 03 F0 00 00 40 00 00
        > 2001 talks, position 45.00000 N 11.25000 W
        < 9F 00 BE 17 00 00 65 00 07 D5  # 2005 interrupts
        > 37/2 > RC cease transmission 48 20
        37/2 < 03 AA 00 00 00 FF FE CA 00 07 D5  # and isn't the caller
        wait 300
        never P_CLEAR
        37/2 < 03 AA 00 00 00 FF FE CA 00 07 D1
        > 37/2 > P_CLEAR 101 AE 00 00 51 00 00 65 FF FE CA 8E 5D
        > > TV_GRANT 2004 to 103 on 37/2
    )");
}

TEST(DmrSite, WhoCallsAUnitThatSwitchesOffIsToldAtOnce) {
    play(R"(
        < 9F 00 00 00 00 07 D2 00 07 D3
        > > C_AHOY 2003 to 2002, call, ring
        < A1 00 1A 8C 00 07 D3 00 07 D2
        > > C_ACKD 2002 to 2003, rings
        < 9F 00 00 0E 00 12 37 00 07 D2
        > > C_ACKD 2002 is deregistered
        > > C_ACKD 2002 to 2003, not registered
    )");
}

TEST(DmrSite, ACallForHelpEndsABroadcastToItsGroup) {
    play(R"(
        type call 101 broadcast
        > > BTV_GRANT 2000 to 101 on 5/2
        < 9F 00 80 01 00 00 65 00 07 D1
        > 5/2 > P_CLEAR 101
        > > TV_GRANT 2001 to 101 on 37/1, emergency
    )");
}

TEST(DmrSite, ACallForHelpTakesThePlaceOfOneThatOnlyRings) {
    play(R"(
        < 9F 00 00 00 00 07 D2 00 07 D3
        > > C_AHOY 2003 to 2002, call, ring
        < A1 00 1A 8C 00 07 D3 00 07 D2
        > > C_ACKD 2002 to 2003, rings
        < 9F 00 00 00 00 07 D2 00 07 D1
        > > C_ACKD 2002 to 2001, engaged
        < 9F 00 80 00 00 07 D2 00 07 D4
        > > C_ACKD 2002 to 2003, engaged
        > > C_AHOY 2004 to 2002, call, emergency
    )");
}

TEST(DmrSite, FetchesAndPassesOnWhatIsAppended) {
    play(R"(
        < 9F 00 00 04 00 07 D2 00 07 D1
        > > C_AHOY site to 2001, message 9C 00 00 04 00 07 D1 FF FE C5
        < 40 04 00 07 D2 00 07 D1 80 1B 48 69 FF
        > > C_AHOY 2001 to 2002, message
        < A1 00 1A 88 00 07 D1 00 07 D2
        > < C_ACKU 2002 to 2001, accepted A1 00 1A 88 00 07 D1 00 07 D2 B7 71
        > text "Hi" 40 04 00 07 D2 00 07 D1 80 1A 40 1C 48 69 FF FF FF FF FF FF FF FF 5B B6
        < A1 00 1A 88 00 07 D1 00 07 D2
        > > C_ACKD 2002 to 2001, done
        < 9F 00 30 08 FF FE C0 00 07 D2  # speech to a telephone
        > > C_AHOY telephone to 2002, diversion
        < 00 02 FF FE C0 00 07 D2 78 9B 12 34 5F
        > > C_ACKD telephone to 2002, done
        < 9F 00 00 00 00 07 D2 00 07 D1
        > > C_UDTHD telephone to 2001, digits 12345 00 02 00 07 D1 FF FE C0 78 9A
        < 9F 00 02 17 00 07 D0 00 07 D1
        > dispatcher: status 5 from 2001
        type status 2009 5
        > > C_AHOY 2000 to 2009, status 5 9C 00 02 17
        > dispatcher: status 5 to 2009: not registered
        type status 2001 127  # asks for his own
        > > C_AHOY 2000 to 2001, status 127
        < A1 00 0A 8E 00 07 D0 00 07 D1
        > dispatcher: 2001 has status 5
        type groups 2001 7 8 9 10
        > > C_DGNAHD site to 2001, addresses 7 8 9 10
        < A1 00 1A 88 FF FE D6 00 07 D1
        > 2001 takes the groups
        type locate 2001
        > > C_AHOY 2000 to 2001, poll 9C 00 0A 06
        < 00 05 00 07 D0 00 07 D1 00 1B 30 0C 0F 00 00 2D E0 00 00 00
        > 2001: position 48.25000 S 11.50000 E
    )");
}

TEST(DmrSite, KeepsTheHabitsOfOtherControllers) {
    play(R"(
        type habit fullResponse on
        type habit acksFirst on
        type habit clearsAll on
        < 9F 00 02 0E 00 12 37 00 07 D1
        > > C_ACKD 2001 is registered A0 00 FE C4
        < 9F 00 00 00 00 07 D0 00 07 D1
        > > C_ACKD 2000 to 2001, queued
        > > C_ACKD 2000 to 2001, accepted
        > > PV_GRANT 2001 to 2000 on 5/2
        type habit secondSlot on
        > 5/2 > P_CLEAR all AE 00 00 00 FF FE D4
        type call 102
        type habit frequencies on
        type habit lateEntry on
        < 9F 00 00 01 00 00 65 00 07 D1
        > on 37/2 31 00 FF F8 00 00 65 00 07 D1 18 AD B1 01 00 09 5C C7 3A 38 4E 74
        > 5/1 > TV_GRANT 2001 to 101 on 37/2, late entry
        type burst 37/1 2 00 00 00 00 00 65 00 07 D1
        > 37/1 > Terminator_with_LC 2001 to group 101 00 00 00 00 00 65 00 07 D1 95 8D 4F
        type habit secondSlot off
        type habit clearsAll off
        wait 500
        type call 103
        > > TV_GRANT 2000 to 103 on 5/2
        type move 40
        > 5/1 > C_MOVE to 40
        > 5/2 > TV_GRANT 2000 to 103 on 40/2
    )");
}

TEST(DmrSite, SendsAlohasAndNeverAnIdleBurstIntoACall) {
    const SimSite site("dmr");
    for (const char* line : {"habit version 0", "habit wait 3", "call 101"}) site.type(line);
    const auto radio = [] {
        air_Listen(hear);
        siteDialogue_Wait(500'000);
        heard.payload.clear();
        send("", *siteBits_FromHex(SiteWords{"9F00020E0012370007D1"}));
        siteDialogue_Wait(1'000'000);
        EXPECT_TRUE(heard.all.find("99 00 01 00 71 12 37 00 00 00 75 04") != std::string::npos);
        EXPECT_TRUE(heard.all.find("99 00 01 00 75 12 37") != std::string::npos);  // more backoff
        EXPECT_GE(heard.payload.size(), 17u);
        for (const SiteBurst& burst : heard.payload) EXPECT_EQ(burst.type, SITE_TERMINATOR);
        return !testing::Test::HasFailure();
    };
    EXPECT_TRUE(inStep_Run({radio, radio}).passed);
    EXPECT_FALSE(site.hasPrinted("C_ACKD"));  // their requests overlap
}

TEST(DmrSite, AuthenticatesBothWays) {
    EXPECT_EQ(siteBits_Hex(dmrSiteAuth_DeriveKey(2001, "Default derivation text"), 16),
              "3F83A460DE1AC05B8C4DEE64FD0144C1");
    play(R"(
        type key 2001 000102030405060708090A0B0C0D0E0F
        type stun 2001
        > > C_AHOY site to 2001, stun or revive 9C 00 00 0D 00 07 D1 FF FE CC
        < 9E 00 00 0D 12 34 56 00 07 D1
        > > C_ACKD response for 2001 A0 00 00 C8 00 07 D1 0E 6E 43
        < A1 00 1A 88 FF FE CC 00 07 D1
        > 2001 is stunned
        type challenge on
        < 9F 00 02 0E 00 12 37 00 07 D2
        > > C_AHOY 2002 is challenged
        < A1 00 1A 90 0E 6E 43 00 07 D2
        > 2002 gives a wrong response
        > > C_ACKD site to 2002, denied
    )");
}

TEST(DmrSite, BuildsPacketsAsAnotherHandHasComputedThem) {
    const SitePacket packet{.source = 2001, .target = 2002, .data = {1, 2, 3, 4, 5, 6}};
    EXPECT_EQ(hexOf(dmrSitePacket_Bursts(packet, SITE_RATE_1_2)),
              "43 40 00 07 D2 00 07 D1 81 08 33 A7, 00 50 01 02 03 04 05 06 3C 10 D2 F3, "
              "30 00 00 07 D2 00 07 D1 60 E4 BB 3A, ");
    EXPECT_EQ(hexOf(dmrSitePacket_Response(packet, SITE_PACKET_TAKEN, {})),
              "01 40 00 07 D1 00 07 D2 00 08 20 2E, ");
}

TEST(DmrSite, GatewayRepeatsWhatIsLackingAndTakesAReplyOnce) {
    const SitePacket echo{.source = Dmr::IPI, .target = 2001};
    const SitePacket reply{
        2001, Dmr::IPI, 0,
        *siteBits_FromHex(
            SiteWords{"4500002000010000400165DC0A0100010A0100FE0000FDFA0000000100010203"})};
    const std::vector<SiteBurst> whole = dmrSitePacket_Bursts(reply, SITE_RATE_1_2);
    std::vector<SiteBurst> lacking = whole;
    lacking.erase(lacking.begin() + 2);
    play(R"(
        type ping 2001 12
        > > C_AHOY gateway to 2001, data call
        < A1 00 1A 88 FF FE C3 00 07 D1
        > > PD_GRANT gateway to 2001 on 5/2
        > > IP 10.1.0.254 to 10.1.0.1 45 00 00 20 00 01 00 00 40 01 65 DC
        > > Terminator_with_LC TD_LC
        )" +
         linesOf(dmrSitePacket_Response(echo, SITE_PACKET_LACKS, {0xFD})) + R"(
        > > Data_Header 16776899 to 2001, confirmed 43 40 00 07 D1 FF FE C3 01 08
        > > Terminator_with_LC TD_LC
        )" +
         linesOf(dmrSitePacket_Response(echo, SITE_PACKET_TAKEN, {})) + linesOf(lacking) + R"(
        > > Rate_1/2_Data FD FF
        )" +
         linesOf(dmrSitePacket_Bursts(reply, SITE_RATE_1_2, {0xFD})) + R"(
        > reply from 10.1.0.1, 12 octets
        > response 01 40 00 07 D1 FF FE C3 00 08
        )" +
         linesOf(whole) + R"(
        wait 200
        never < IP
        > response 01 40 00 07 D1 FF FE C3 00 08
        > > P_CLEAR 2001
        type ping 2002
        > no reply from 2002: not registered
    )");
}
