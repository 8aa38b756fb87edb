#include "dmr/formats/dmrUdt.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

#include "platform/osHeap.h"

namespace {

// What the other side reads of a header and its data; the number of blocks.
size_t sendAndReceive(const DmrUdt& sent, DmrUdt* received) {
    uint8_t* blocks;
    const size_t count = dmrMsg_Build(DMR_C_UDTHU, sent, &blocks);
    if (count == 0) return 0;
    blocks[9]--;  // a site sends them with another opcode
    DmrMsg* message;
    EXPECT_TRUE(
        dmrMsg_Parse({blocks, count * DMR_BLOCK_SIZE}, DMR_ON_CONTROL, DMR_PDU_UDT, &message));
    *received = dmrMsg_Fields<DmrUdt>(*message);
    dmrMsg_Free(message);
    osHeap_Free(blocks);
    return count - 1;
}

DmrUdt data(DmrUdtFormat format, size_t length) {
    DmrUdt udt{};
    udt.format = format;
    udt.destination = 2002;
    udt.source = 2001;
    udt.payloadLength = static_cast<uint8_t>(length);
    udt.lastOctetBits = 8;
    std::iota(udt.octets, udt.octets + length, uint8_t{0x21});
    return udt;
}

}  // namespace

TEST(DmrUdt, ReadsAText) {
    const uint8_t blocks[] = {0x40, 4,    0,    7,    0xD2, 0,    7,    0xD1,
                              0x80, 0x1A, 0x40, 0x1C, 0x48, 0x69, 0xFF, 0xFF,
                              0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x5B, 0xB6};
    DmrMsg* message;
    ASSERT_TRUE(dmrMsg_Parse(blocks, DMR_ON_CONTROL, DMR_PDU_UDT, &message));
    const DmrUdt& udt = dmrMsg_Fields<DmrUdt>(*message);
    EXPECT_TRUE(udt.ackRequested);
    EXPECT_EQ(udt.destination, 2002u);
    EXPECT_EQ(udt.source, 2001u);
    EXPECT_EQ(udt.payloadLength, 2);
    EXPECT_EQ(memcmp(udt.octets, "Hi", 3), 0);
    dmrMsg_Free(message);
}

TEST(DmrUdt, EveryLengthArrivesWhole) {
    const struct {
        DmrUdtFormat format;
        size_t most;
        size_t step;
        uint32_t dataKind;
    } formats[] = {
        {DMR_UDT_BITS, 45, 1, 6},        {DMR_UDT_DIGITS, 46, 1, 1},
        {DMR_UDT_TEXT_7, 52, 1, 3},      {DMR_UDT_TEXT_8, 46, 1, 4},
        {DMR_UDT_TEXT_16, 46, 2, 5},     {DMR_UDT_SUPPLEMENTARY, 46, 1, 8},
        {DMR_UDT_IP_ADDRESS, 16, 12, 9},
    };
    for (const auto& f : formats) {
        for (size_t length = f.step == 12 ? 4 : f.step; length <= f.most; length += f.step) {
            SCOPED_TRACE(testing::Message() << f.format << " " << length);
            const DmrUdt sent = data(f.format, length);
            DmrUdt received;
            const size_t blocks = sendAndReceive(sent, &received);
            ASSERT_EQ(blocks, dmrUdt_BlockCount(f.dataKind, static_cast<int>(length), 8));
            ASSERT_EQ(received.payloadLength, length);
            ASSERT_EQ(received.lastOctetBits, 8);
            ASSERT_EQ(memcmp(received.octets, sent.octets, length), 0);
        }
        DmrUdt ignored;
        EXPECT_EQ(sendAndReceive(data(f.format, f.most + 1), &ignored), 0u) << f.format;
    }
}

TEST(DmrUdt, BitsEndAtTheirMarker) {
    for (size_t length : {1, 9, 10, 11, 46}) {
        for (uint8_t bits = 1; bits <= 7; bits++) {
            DmrUdt sent = data(DMR_UDT_BITS, length);
            sent.lastOctetBits = bits;
            uint8_t& last = sent.octets[length - 1];
            last = static_cast<uint8_t>(0xFF00 >> bits);
            DmrUdt received;
            ASSERT_NE(sendAndReceive(sent, &received), 0u);
            ASSERT_EQ(received.payloadLength, length);
            ASSERT_EQ(received.lastOctetBits, bits);
            ASSERT_EQ(memcmp(received.octets, sent.octets, length), 0);
        }
    }
}

TEST(DmrUdt, RecordsArriveWithEveryMemberAtItsLimit) {
    dmrSys_SetDefaultProtocolLevel(1);
    const auto roundTrip = [](const DmrUdt& sent) {
        DmrUdt received{};
        EXPECT_NE(sendAndReceive(sent, &received), 0u);
        return received;
    };
    DmrUdt udt{};
    udt.format = DMR_UDT_POSITION;
    udt.payloadLength = 11;
    udt.position = {.format = DMR_POS_NMEA,
                    .extra = true,
                    .valid = true,
                    .north = true,
                    .east = true,
                    .latDegrees = 127,
                    .latMinutes = 63,
                    .lonDegrees = 255,
                    .lonMinutes = 63,
                    .latFraction = 0x3FFF,
                    .lonFraction = 0x3FFF,
                    .speed = 127,
                    .course = 511,
                    .hour = 31,
                    .minute = 63,
                    .second = 63};
    DmrUdt received = roundTrip(udt);
    EXPECT_EQ(received.padNibbles, 0);
    EXPECT_TRUE(received.position == udt.position);
    udt.payloadLength = 9;
    udt.position.tensOfSeconds = 5;
    EXPECT_EQ(roundTrip(udt).position.tensOfSeconds, 5);

    udt.format = DMR_UDT_OWN;
    udt.subFormat = DMR_OWN_POSITION_FINE;
    udt.position = {.format = DMR_POS_FINE,
                    .valid = true,
                    .north = true,
                    .latDegrees = 127,
                    .latMinutes = 63,
                    .lonDegrees = 255,
                    .lonMinutes = 63,
                    .latFraction = 0x3FFF,
                    .lonFraction = 0x3FFF,
                    .speed = 127,
                    .course = 511,
                    .altitude = 255,
                    .valueA = true,
                    .valueB = true,
                    .valueC = 15,
                    .valueD = 15,
                    .valueE = 31,
                    .valueG = 1023,
                    .valueH = 1023,
                    .levelCode = 63,
                    .notOwn = true,
                    .ageClass = 3,
                    .source = 0xFFFF};
    received = roundTrip(udt);
    EXPECT_TRUE(received.position == udt.position);
    udt.subFormat = DMR_OWN_POSITION_ALTITUDE;
    udt.position = {.format = DMR_POS_ALTITUDE,
                    .east = true,
                    .latDegrees = 127,
                    .latFraction = 2047,
                    .directionCode = 63,
                    .altitude = 255,
                    .valueG = 1023,
                    .levelCode = 63,
                    .source = 0xFFFF};
    received = roundTrip(udt);
    EXPECT_TRUE(received.position == udt.position);

    udt.subFormat = DMR_OWN_STATUS;
    udt.status = {7, 0xFFFFFF, 255};
    received = roundTrip(udt);
    EXPECT_TRUE(received.status == udt.status);
    udt.subFormat = DMR_OWN_RF_STATUS;
    udt.rfStatus = {1023, 63, 1023, 4095, true, 63, 8191, 0xFFFF};
    received = roundTrip(udt);
    EXPECT_TRUE(received.rfStatus == udt.rfStatus);
    udt.subFormat = DMR_OWN_VERSION;
    udt.version = {7, 255, 255, 255, 7, true, true, 7, 15, 7, true};
    received = roundTrip(udt);
    EXPECT_TRUE(received.version == udt.version);
    udt.subFormat = DMR_OWN_LOCATION_REQUEST;
    EXPECT_EQ(sendAndReceive(udt, &received), 0u);

    udt.subFormat = DMR_OWN_LAST_TEXT;
    udt.payloadLength = 46;
    memcpy(udt.octets, "Forty-four letters is the most that fits here", 44);
    received = roundTrip(udt);
    EXPECT_EQ(received.payloadLength, 46);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(received.octets)).size(), 44u);

    udt = {};
    udt.format = DMR_UDT_ADDRESSES;
    udt.payloadLength = 46;
    udt.addresses.count6 = 63;
    for (uint32_t& address : udt.addresses.list) address = 0xFFFFFF;
    received = roundTrip(udt);
    EXPECT_TRUE(received.addresses == udt.addresses);
    udt = {};
    udt.format = DMR_UDT_ADDRESS_AND_TEXT;
    udt.payloadLength = 4 + 42;
    udt.named = {true, 2002, "41 characters are the longest name here.."};
    received = roundTrip(udt);
    EXPECT_TRUE(received.named == udt.named);
}

TEST(DmrUdt, CountsBlocksByTheKindOfData) {
    const struct {
        uint32_t kind;
        int count, extra;
        uint8_t blocks;
    } cases[] = {{0, 10, 7, 1}, {0, 10, 8, 2},  {0, 46, 7, 4}, {0, 46, 8, 1},
                 {1, 10, 8, 1}, {1, 11, 4, 2},  {3, 12, 8, 2}, {4, 11, 8, 2},
                 {8, 46, 8, 4}, {8, 47, 8, 1},  {9, 4, 8, 1},  {9, 16, 8, 2},
                 {16, 1, 8, 2}, {19, 99, 8, 1}, {26, 7, 8, 2}, {99, 1, 8, 1}};
    for (const auto& c : cases) {
        EXPECT_EQ(dmrUdt_BlockCount(c.kind, c.count, c.extra), c.blocks) << &c - cases;
    }
}

TEST(DmrUdt, ASingleBlockGoesOutWithServiceZeroOnly) {
    DmrUsbd usbd{.field2 = 3, .longitude25 = 0x1FFFFFF, .latitude24 = 0, .positionError = 7};
    uint8_t* blocks;
    ASSERT_EQ(dmrMsg_Build(DMR_USBD, usbd, &blocks), 1u);
    const uint8_t expected[] = {0x0F, 0xFF, 0xFF, 0xFE, 0, 0, 1, 0xC0, 0, 0};
    EXPECT_EQ(memcmp(blocks, expected, sizeof expected), 0);
    osHeap_Free(blocks);
    usbd.service = 1;
    EXPECT_EQ(dmrMsg_Build(DMR_USBD, usbd, &blocks), 0u);

    const uint8_t received[] = {0x12, 1, 2, 3, 4, 5, 6, 0, 7, 0xD1};
    DmrMsg* message;
    ASSERT_TRUE(dmrMsg_Parse(received, DMR_ON_CONTROL, DMR_PDU_USBD, &message));
    EXPECT_EQ(dmrMsg_Fields<DmrUsbd>(*message).service, 1);
    EXPECT_EQ(dmrMsg_Fields<DmrUsbd>(*message).address, 2001u);
    EXPECT_EQ(dmrMsg_Fields<DmrUsbd>(*message).octets[5], 6);
    dmrMsg_Free(message);
}
