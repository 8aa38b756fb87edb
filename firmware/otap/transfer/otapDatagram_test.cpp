#include "otap/transfer/otapDatagram.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace {

using Octets = std::vector<uint8_t>;

OtapDatagram* parse(const Octets& octets) {
    OtapPacket* packet = otap_PacketFromBytes(octets.data(), octets.size());
    if (!packet) return nullptr;
    OtapDatagram* datagram = otap_ParseDatagram(*packet);
    otap_FreePacket(packet);
    return datagram;
}
bool isValid(const Octets& octets) {
    OtapDatagram* datagram = parse(octets);
    otap_FreeDatagram(datagram);
    return datagram;
}
Octets octetsOf(const OtapDatagram& datagram) {
    return {datagram.packet->data, datagram.packet->data + datagram.packet->length};
}

// PUT_FILE of a manifest: one block of 1,024 bytes, answer wanted, number 1, with a CRC.
const Octets putFile{0x85, 0x21, 1, 0, 1, 1, 0, 0, 1, 2, 0xC0, 0, 0, 1, 0x63, 0xFB};

}  // namespace

TEST(OtapDatagram, LooksLikeThis) {
    OtapDatagram* datagram = otap_NewDatagram(OTAP_PUT_FILE_COMMAND);
    ASSERT_TRUE(datagram);
    otap_SetBody(datagram, {.sufi = 0x102, .isManifest = true, .blockSize = 1024, .blockCount = 1});
    otap_SetDatagramAddress(datagram, 0x101);
    otap_SetDatagramSequence(datagram, 1);
    otap_SetDatagramReplyFlag(datagram, true);
    otap_SetChecksumKind(datagram, OTAP_CRC_16);
    otap_AppendCrc(datagram);
    EXPECT_EQ(octetsOf(*datagram), putFile);
    EXPECT_EQ(otap_DatagramBodyLength(*datagram), 8u);
    otap_SetChecksumKind(datagram, OTAP_NO_CHECKSUM);
    EXPECT_EQ(datagram->packet->length, 14);
    otap_FreeDatagram(datagram);

    const Octets activate{0x83, 0x21, 2, 0, 1, 1, 0, 0, 1, 2, 0, 0x32, 0x13};
    datagram = parse(activate);
    ASSERT_TRUE(datagram);
    EXPECT_EQ(otap_DatagramType(*datagram), OTAP_ACTIVATE_COMMAND);
    EXPECT_EQ(otap_Body(*datagram).sufi, 0x102u);
    otap_FreeDatagram(datagram);
    EXPECT_EQ(otap_LivePackets(), 0u);
}

TEST(OtapDatagram, IsRefusedWhenAnythingIsWrong) {
    EXPECT_TRUE(isValid(putFile));
    constexpr size_t HAS_CHECKSUM = 10;  // without it, the datagram is whole as far as it tells
    for (size_t bit = 0; bit < putFile.size() * 8; bit++) {
        Octets wrong = putFile;
        wrong[bit / 8] ^= static_cast<uint8_t>(0x80 >> bit % 8);
        EXPECT_EQ(isValid(wrong), bit == HAS_CHECKSUM) << bit;
    }
    const struct {
        Octets octets;
        bool valid;
    } cases[] = {
        {{0x8B, 0, 0, 0, 0, 0}, true},  // a question for the status, without a body
        {{0x8B, 0, 0, 0, 0}, false},
        {{0x82, 0, 0, 0, 0, 0}, false},  // without the body that it must have
        {{0x82, 0, 0, 0, 0, 0, 1}, true},
        {{0xE1, 0, 0, 0, 0, 0, 1, 1, 1, 1}, false},
        {{0x80, 0, 0, 0, 0, 0, 1, 1, 1, 1}, false},
        {{0x92, 0, 0, 0, 0, 0, 1, 1, 1, 1}, false},
        {{0x01, 0, 0, 0, 0, 0, 1, 1, 1, 1}, false},
        {{0x8B, 0x40, 0, 0, 0, 0, 0, 0}, false},  // no such checksum
        {{0x8B, 0x20, 0, 0, 0xB3, 0x8C}, false},  // a checksum where the header should be
        {Octets(1472, 0x8B), true},
        {Octets(1473, 0x80), false},
        {{}, false},
    };
    for (const auto& c : cases) EXPECT_EQ(isValid(c.octets), c.valid) << &c - cases;
    EXPECT_EQ(otap_LivePackets(), 0u);
}

TEST(OtapDatagram, HeaderAndBodyKeepTheirLimits) {
    OtapDatagram* datagram = otap_NewDatagram(OTAP_PUT_FILE_COMMAND);
    const struct {
        uint32_t seconds, read;
    } times[] = {{0, 0}, {1, 1}, {3, 3}, {4, 7}, {100, 127}, {16384, 32767}, {40000, 32767}};
    for (const auto& t : times) {
        otap_SetDatagramTimeout(datagram, t.seconds);
        EXPECT_EQ(otap_DatagramTimeout(*datagram), t.read);
    }
    otap_SetDatagramSequence(datagram, 63);
    otap_SetDatagramAddress(datagram, 0xFFFFFF);
    EXPECT_EQ(octetsOf(*datagram),
              (Octets{0x85, 0x1E, 0x3F, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0, 0, 0, 0, 0}));
    otap_SetBody(datagram, {.blockSize = 2047, .blockCount = 0});
    EXPECT_EQ(otap_Body(*datagram).blockCount, 0u);
    otap_SetBody(datagram, {.blockSize = 0, .blockCount = 0xFFFFF});
    EXPECT_EQ(otap_Body(*datagram).blockSize, 0);
    EXPECT_EQ(otap_Body(*datagram).blockCount, 0xFFFFFu);

    otap_SetDatagramTimeout(datagram, 7);
    otap_SetDatagramReplyFlag(datagram, true);
    otap_SetDatagramSequence(datagram, 5);
    otap_SetDatagramAddress(datagram, 0x12);
    char text[64];
    EXPECT_EQ(otap_DatagramTrace(*datagram, text, sizeof text), 41u);
    EXPECT_STREQ(text, "OTAP_PUT_FILE_COMMAND Ns=5 T=000012 R 7 s");
    EXPECT_EQ(otap_DatagramTrace(*datagram, text, 5), 4u);
    EXPECT_STREQ(text, "OTAP");
    otap_FreeDatagram(datagram);

    datagram = otap_NewDatagram(OTAP_DISC_FILE_DATA_RESP);
    std::fill_n(otap_ResizeDiscoveryData(datagram, 100).begin(), 100, uint8_t{7});
    EXPECT_EQ(otap_DatagramBodyLength(*datagram), 103u);
    EXPECT_EQ(datagram->packet->data[108], 7);
    otap_FreeDatagram(datagram);
    EXPECT_EQ(otap_LongestBoundedDatagram(), 16);
}

TEST(OtapDatagram, SequenceNumbersCountUp) {
    const uint8_t first = otap_NextSequence();
    EXPECT_LE(first, 64);
    for (unsigned next = first + 1; next <= 0xFF; next++) EXPECT_EQ(otap_NextSequence(), next);
    EXPECT_LE(otap_NextSequence(), 64);
}

// Whatever arrives is refused, or can be read as what its type says.
TEST(OtapDatagram, MutatedOnesDoNoHarm) {
    std::mt19937 random(1);
    for (int i = 0; i < 50'000; i++) {
        Octets octets = putFile;
        octets.resize(random() % 20);
        for (unsigned flips = random() % 4; flips > 0 && !octets.empty(); flips--) {
            octets[random() % octets.size()] = static_cast<uint8_t>(random());
        }
        if (octets.size() > 1 && random() % 2) octets[1] &= 0x9F;
        OtapDatagram* datagram = parse(octets);
        if (!datagram) continue;
        (void)otap_Body(*datagram);
        ASSERT_LE(otap_DatagramBodyLength(*datagram), octets.size() - 6);
        char text[64];
        otap_DatagramTrace(*datagram, text, sizeof text);
        otap_FreeDatagram(datagram);
    }
    EXPECT_EQ(otap_LivePackets(), 0u);
}
