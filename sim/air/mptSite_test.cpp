// The radios here are the test itself: codewords as they are written down, straight onto the air.
// Where a check word stands in a script, another hand has computed it.
#include <gtest/gtest.h>

#include "sim/air/air.h"
#include "sim/air/inStep.h"
#include "sim/air/mptSiteWords.h"
#include "sim/testing/siteDialogue.h"

namespace {

using Mpt = SiteMpt;

struct {
    std::string all[65];  // by channel, in hex
    SiteOctets control;
    uint32_t frameLeft;
} heard;

void hear(const AirMessage& message) {
    if (message.type != AIR_WORD || message.hz < Mpt::hzOf(0)) return;
    const uint32_t channel = (message.hz - Mpt::hzOf(0)) / 12'500;
    const uint8_t word[] = {static_cast<uint8_t>(message.word >> 8),
                            static_cast<uint8_t>(message.word)};
    heard.all[channel] += " " + siteBits_Hex(word, 2);
    if (channel != 5) return;
    heard.control.insert(heard.control.end(), word, word + 2);
    if (heard.control.size() % 16 != 0) return;
    const auto codeword = std::span(heard.control).last(8);
    if (heard.frameLeft != 0) heard.frameLeft--;
    if (mptSiteWords_TypeOf(codeword) == Mpt::ALH)
        heard.frameLeft += siteBits_Get(codeword, Mpt::N);
}

bool hasHeard(const std::string& line) {
    const std::string& words = heard.all[std::stoi(line.substr(line.find(' ')))];
    return words.rfind(line.substr(line.size() - 20)) + 40 >= words.size() && words.size() > 40;
}

void transmit(uint32_t channel, uint16_t sync, const SiteOctets& codewords) {
    AirMessage carrier = air_Message(AIR_CARRIER);
    carrier.hz = Mpt::hzOf(channel) - Mpt::DUPLEX_HZ;
    carrier.carrier.modulation = AIR_ANALOG;
    air_Send(carrier);
    std::vector<uint16_t> words = mptSiteWords_OnAir(codewords);
    words.insert(words.begin(), {Mpt::PREAMBLE, sync});
    for (const uint16_t word : words) {
        siteDialogue_Wait(13'333);
        AirMessage message = air_Message(AIR_WORD);
        message.word = word;
        air_Send(message);
    }
    carrier.carrier.modulation = AIR_SILENCE;
    air_Send(carrier);
}

void awaitSlot(bool isInvited) {
    const auto hasEnded = [&] {
        return !heard.control.empty() && heard.control.size() % 16 == 0 &&
               (!isInvited || heard.frameLeft != 0);
    };
    if (isInvited) siteDialogue_WaitUntil([] { return heard.control.size() % 16 != 0; }, 200);
    EXPECT_TRUE(siteDialogue_WaitUntil(hasEnded, 4000));
    siteDialogue_Wait(10'000);
}

void send(const std::string& channel, const SiteOctets& codewords) {
    const Mpt::Type type = mptSiteWords_TypeOf(codewords);
    if (channel.empty()) awaitSlot(type >= Mpt::RQS && type <= Mpt::RQC);
    const auto number = static_cast<uint32_t>(channel.empty() ? 5 : std::stoi(channel));
    transmit(number, number == 5 ? Mpt::SYNC : Mpt::SYNT, codewords);
}

void play(const char* script) {
    const SimSite site("mpt");
    EXPECT_TRUE(siteDialogue_Play(site, {send, hasHeard, hear}, script));
}

}  // namespace

TEST(MptSite, RegistersRingsGrantsAndClears) {
    play(R"(
        > MPT1327, identity 1234, control channel 5 (420.0625 MHz), traffic 37 38
        < 8106 4454 0000
        > < RQR 1/200 registers 8106 4454 0000 D517
        > > ACK 1/200 is registered 81FF CC20 1901 0795
        < 8106 4C40 1908
        > < RQS 1/200 to 1/201 8106 4C40 1908 BA54
        > > AHY 1/200 to 1/201, ring
        < 8106 4C24 1900
        > > ACKI 1/200 to 1/201, rings
        < 81FF F458 1920  # 201 answers
        > > GTC 1/200 to 1/201 on 37 8106 4812 8321 693D
        37 < 8106 4464 2500
        > < MAINT 1/200 talks 8106 4464 2500 B68F
        37 < 8106 5464 2560  # a stranger
        wait 500
        never CLEAR
        37 < 8106 4464 2560
        > 37 > CLEAR back to 5 84A0 2C68 0AAA 4FC1
        type call 201
        > > AHY 1/199 to 1/201, ring
        < 8106 4C24 18E0
        < 81FF F458 193F  # he rejects
        > dispatcher: call to 1/201: rejected
        < 8106 4C40 1908
        > > AHY
        < 8106 4C24 1900
        < 8106 4C48 1900
        > < RQX 1/200 to 1/201 8106 4C48 1900 B2E4
        > > ACK 1/200 to 1/201, cancelled
        > > AHYX 1/200 to 1/201
        < 8106 4C20 1910
        < 8106 5440 1908  # nobody is 202
        > > ACKV 1/200 to 1/202, not in contact
    )");
}

TEST(MptSite, QueuesByUrgencyAndFreesAnIdleChannel) {
    play(R"(
        < 81BB 8440 190A
        > > GTC 1/200 to 1/6000 on 37
        > 37 > MAINT 1/6000 may not talk
        < 81BB 8440 1928  # 201 joins
        > > GTC 1/201 to 1/6000 on 37
        < 8106 3C40 1948
        > dispatcher: call from 1/202
        < 81BB 8C40 1968
        > > ACKQ 1/203 to 1/6001, queued
        < 81BB 9450 1980
        > > ACKE
        > > ACKQ 1/204 to 1/6002, queued
        38 < 8106 5464 2660
        > > GTC 1/204 to 1/6002 on 38
        wait 16000
        never GTC 1/203
        > 37 > CLEAR
        > > GTC 1/203 to 1/6001 on 37
        wait 1500
        37 < 8106 5C64 2500
        > 37 > MAINT 1/6001 alone may stay  # not who has missed the former call's end
    )");
}

TEST(MptSite, FetchesAndPassesOnWhatIsAppended) {
    play(R"(
        < 81FF EC40 1908
        > > AHYC 1/200 for other prefix 81FF EC5C 1908
        < 8206 4C80 0000
        > > AHY other prefix to 2/201, ring 8206 4C43 FFA5
        < 8206 4C23 FFA0
        > > GTC other prefix to 2/201 on 37
        > > GTC 1/200 to other prefix on 37
        < 81FD 2C40 194A
        > > AHYC 1/202 for telephone 81FD 2C5C 1951
        < 891A 2C85 6789 0012 FFFF FFFF
        > dispatcher: call from 1/202 for telephone 123456789012
        type clear
        < 8106 4C5C 1910
        > > AHYC 1/200 for message 81FF E45C 1914
        < 8106 4CC0 20C8 7D21 A400 0000
        > > AHY message to 1/201
        < 8106 4C23 FF80
        > > HEAD 1/200 to 1/201
        < 8106 4C3C 1910  # not whole
        > > HEAD 1/200 to 1/201
        < 8106 4C20 1900
        > > ACK 1/200 to 1/201, done
        > > AHYX message to 1/201
        < 8106 4C23 FF90
        < 8106 4C5C 1910
        > > AHYC 1/200 for message
        < 8106 4CC0 20C8 7D21 A400 0000
        > > AHY message to 1/201
        < 8106 4C48 1900  # the sender gives up, and 201 would wait for him
        > > ACK 1/200 to 1/201, cancelled
        < 8106 4C23 FF80
        > > AHYX message to 1/201
        < 8106 4C23 FF90
        < 8106 3C5C 1910
        > > AHYC
        < 8106 3CC0 20C8 7D21 A400 0000
        > dispatcher: text "Hi" from 1/200
        type text 6000 More than twenty-five letters
        > > HEAD 1/199 to 1/6000 81BB 84F0 20C7 6FBB 5D37 7F2C A83A
        > > HEAD 1/199 to 1/6000 81BB 84C0 20C7 38F7 59D3 2F2E 6000
        < 8106 3C5C 1918
        > > AHYC 1/200 for message 81FF E45C 191C
        < 8106 3CF0 20C8 5D37 7F2C A83A 1A30 EE41 D3BE 5177 74F2 B736 27B6 541B 32F4
        > > AHYC 1/200 for message 81FF E45C 191D
        < 8106 3CC0 20C8 59D3 2F2E 6000
        > dispatcher: text "More than twenty-five letters" from 1/200
    )");
}

TEST(MptSite, DivertsUntilThatIsEnded) {
    play(R"(
        < 8106 544C 1928  # 201 diverts speech to 202
        > > ACK 1/201 to 1/202, done
        < 8106 4C40 1908
        > > ACKT 1/200 to 1/202, diverted
        < 8106 4C58 1905
        > < RQQ 1/200 to 1/201, status 5 8106 4C58 1905 B0F6
        > > AHYQ 1/200 to 1/201, status 5
        < 8106 4C30 1910
        > > ACKV 1/200 to 1/201, engaged
        < 8106 4C4C 1924
        > > ACK
        < 8106 4C40 1908
        > > AHY 1/200 to 1/201
    )");
}

TEST(MptSite, ObeysTypedLines) {
    play(R"(
        type answer refuse
        < 8106 4454 0000
        > > ACKX 1/200, refused 81FF CC2C 1901 FA52
        type answer ignore
        < 8106 4454 0000
        wait 1000
        never >
        type answer queue
        < 8106 4454 0000
        > > ACKI 1/200, wait
        type answer accept
        > > ACK 1/200 is registered
        type reregister
        > > ALHR 1/200 8106 4411 6140
        type stun 200
        > > AHYK site to 1/200
        < 8106 4423 FFC0
        > 1/200 is stunned
        type reply 8106 4440 1920
        < 8106 4C40 1908
        > > AHY 1/201 to 1/200 8106 4440 1920 6C92
        type send 9091 A470 0601
        > > BCAST neighbour on 6 9091 A470 0601 8FB6
        type send on 38 8106 446C 15A0
        > 38 > MOVE to 21 8106 446C 15A0 E08B
        type move 40
        > > MOVE to 40
    )");
}

TEST(MptSite, ACallThatRingsOutlastsARegistrationThatTheSiteHasAskedFor) {
    play(R"(
        < 8106 4C40 1908
        > > AHY 1/200 to 1/201, ring
        < 8106 4C24 1900
        > > ACKI 1/200 to 1/201, rings
        type reregister
        > > ALHR 1/200
        < 8106 4454 0000
        > > ACK 1/200 is registered
        < 81FF F458 1920
        > > GTC 1/200 to 1/201 on 37
    )");
}

TEST(MptSite, SendsItsIdentityAndLengthensTheFrameAfterACollision) {
    const SimSite site("mpt", 1), other("mpt", 2);
    const auto radio = [] {
        air_Listen(hear);
        awaitSlot(true);
        transmit(5, Mpt::SYNC, *siteBits_FromHex(SiteWords{"810644540000"}));
        EXPECT_TRUE(siteDialogue_WaitUntil([] { return heard.frameLeft == 8; }, 1500));
        EXPECT_TRUE(heard.all[5].starts_with(" 1234 4221 AAAA C4D7 8000 0401 6001"));
        EXPECT_TRUE(heard.all[21].starts_with(" 123C BBE6 AAAA C4D7"));
        return !testing::Test::HasFailure();
    };
    EXPECT_TRUE(inStep_Run({radio, radio}).passed);
    EXPECT_TRUE(site.hasPrinted("< ?     collision"));
    EXPECT_FALSE(site.hasPrinted("ACK"));
}
