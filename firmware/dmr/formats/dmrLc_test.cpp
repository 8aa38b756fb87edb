#include "dmr/formats/dmrLc.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

namespace {

template <class Fields>
Fields read(DmrLcKind kind, const DmrLcOctets& lc) {
    uint8_t octets[DMR_LC_SIZE];
    std::copy(lc.begin(), lc.end(), octets);
    DmrMsg* message;
    Fields fields{};
    const bool parsed = dmrLc_Parse(octets, &message);
    EXPECT_TRUE(parsed);
    if (!parsed) return fields;
    EXPECT_EQ(message->kind, kind);
    fields = dmrMsg_Fields<Fields>(*message);
    dmrMsg_Free(message);
    return fields;
}

template <class Fields>
Fields with(uint8_t flco, uint8_t fid) {
    Fields fields{};
    fields.flco = flco;
    fields.fid = fid;
    return fields;
}

}  // namespace

TEST(DmrLc, ReadsWhatItBuilds) {
    auto voice = with<DmrLcVoiceUser>(0, 0);
    voice.target = 101;
    voice.source = 2001;
    EXPECT_EQ(dmrLc_BuildVoiceUser(voice), (DmrLcOctets{0, 0, 0, 0, 0, 0x65, 0, 7, 0xD1}));
    EXPECT_EQ(read<DmrLcVoiceUser>(DMR_LC_GROUP_VOICE, dmrLc_BuildVoiceUser(voice)).source, 2001u);
    voice.fid = 0x10;
    voice.flco = 3;
    voice.serviceOptions = 255;
    voice.target = 0xFFFFFF;
    const auto unit = read<DmrLcVoiceUser>(DMR_LC_UNIT_VOICE_10, dmrLc_BuildVoiceUser(voice));
    EXPECT_EQ(unit.serviceOptions, 255);
    EXPECT_EQ(unit.target, 0xFFFFFFu);

    auto position = with<DmrLcGpsInfo>(8, 0);
    position.positionError = 7;
    position.longitude = 0x1FFFFFF;
    const auto there = read<DmrLcGpsInfo>(DMR_LC_GPS_INFO, dmrLc_BuildGpsInfo(position));
    EXPECT_EQ(there.positionError, 7);
    EXPECT_EQ(there.longitude, 0x1FFFFFFu);
    EXPECT_EQ(there.latitude, 0u);

    auto payload = with<DmrLcPayload>(8, 0x58);
    memcpy(payload.payload, "payload", 7);
    EXPECT_EQ(memcmp(read<DmrLcPayload>(DMR_LC_PAYLOAD, dmrLc_BuildPayload(payload)).payload,
                     "payload", 7),
              0);

    auto alias = with<DmrLcAlias>(4, 0);
    alias.aliasFormat = 3;
    alias.aliasLength = 31;
    alias.firstBit = true;
    memcpy(alias.octets, "Control", 7);
    const auto header = read<DmrLcAlias>(DMR_LC_ALIAS_HEADER, dmrLc_BuildAliasHeader(alias));
    EXPECT_EQ(header.aliasLength, 31);
    EXPECT_TRUE(header.firstBit);
    EXPECT_EQ(memcmp(header.octets, "Contro", 7), 0);
    alias.flco = 7;
    const auto block = read<DmrLcAlias>(DMR_LC_ALIAS_BLOCK, dmrLc_BuildAliasBlock(alias));
    EXPECT_EQ(memcmp(block.octets, "Control", 7), 0);
}

TEST(DmrLc, TellsPositionsAndGrantsApart) {
    const struct {
        DmrLcOctets octets;
        int kind;  // -1: none
    } cases[] = {
        {{0x04, 0x00}, DMR_LC_ALIAS_HEADER},
        {{0x04, 0x58, 0x00}, DMR_LC_POSITION_A1},
        {{0x04, 0x58, 0x40}, DMR_LC_POSITION_A2},
        {{0x04, 0x58, 0x80}, -1},
        {{0x05, 0x58, 0x7F}, DMR_LC_POSITION_B1},
        {{0x05, 0x58, 0x80}, DMR_LC_POSITION_B2},
        {{0x06, 0x58, 0x00}, DMR_LC_POSITION_C1},
        {{0x06, 0x58, 0x80}, DMR_LC_POSITION_C2},
        {{0x31, 0x58}, DMR_LC_GRANT_GROUP_VOICE},
        {{0x34, 0x58}, DMR_LC_GRANT_GROUP_DATA},
        {{0x31, 0x00}, -1},
        {{0x00, 0x77}, -1},
    };
    for (const auto& c : cases) {
        uint8_t octets[DMR_LC_SIZE];
        std::copy(c.octets.begin(), c.octets.end(), octets);
        DmrMsg* message;
        const bool parsed = dmrLc_Parse(octets, &message);
        EXPECT_EQ(parsed ? static_cast<int>(message->kind) : -1, c.kind) << &c - cases;
        dmrMsg_Free(message);
    }
    const DmrLcOctets all{0x31, 0x58, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    const auto grant = read<DmrLcGrant>(DMR_LC_GRANT_GROUP_VOICE, all);
    EXPECT_EQ(grant.channel, 0xFFF);
    EXPECT_TRUE(grant.logicalSlot && grant.hiRate && grant.offset && grant.emergency);
    EXPECT_EQ(grant.talkgroup, 0xFFFFFFu);
    const DmrLcOctets part2{0x06, 0x58, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    const auto position = read<DmrLcPosition>(DMR_LC_POSITION_C2, part2);
    EXPECT_EQ(position.altitude, 255);
    EXPECT_EQ(position.valueH, 1023);
}

TEST(DmrLc, APrivacyHeaderTellsTheKey) {
    dmrMsg_SetConventionalIdentity({.groupAddress = 101}, nullptr);
    dmrMsg_SetAddressFilter(dmrMsg_FilterConventional);
    const DmrPrivacyHeader header{.group = true,
                                  .algorithm = 1,
                                  .fid = 0,
                                  .keyId = 7,
                                  .initialisationValue = 0x12345678,
                                  .target = 101};
    const auto built = dmrPi_Build(header);
    uint8_t octets[] = {0x21, 0x10, 0x07, 0x12, 0x34, 0x56, 0x78, 0, 0, 0x65};
    EXPECT_TRUE(std::equal(built.begin(), built.end(), octets));
    DmrMsg* message;
    ASSERT_TRUE(dmrPi_Parse(octets, &message));
    EXPECT_EQ(message->destMatch, DMR_MATCH_GROUP);
    EXPECT_EQ(dmrMsg_Fields<DmrPrivacyHeader>(*message).initialisationValue, 0x12345678u);
    dmrMsg_Free(message);
    octets[1] = 0;
    EXPECT_FALSE(dmrPi_Parse(octets, &message));
}

TEST(DmrLc, ReadsItsShortForm) {
    DmrShortLc lc;
    ASSERT_TRUE(dmrSlc_Parse({0x02, 0x12, 0x36, 0x00}, &lc));  // a site of system 0x1237
    EXPECT_EQ(lc.slcKind, DMR_SLC_CONTROL_CHANNEL);
    EXPECT_EQ(lc.systemCode, 0x1234);
    EXPECT_TRUE(lc.registrationRequired);
    ASSERT_TRUE(dmrSlc_Parse({0x03, 0xA9, 0x6D, 0xFF}, &lc));
    EXPECT_EQ(lc.systemCode, 0xA96C);
    EXPECT_EQ(lc.slotCounter, 0x1FF);
    EXPECT_FALSE(dmrSlc_Parse({0x04, 0, 0, 0}, &lc));

    dmrMsg_SetConventionalIdentity({.ownAddress = 2001, .groupAddress = 101}, nullptr);
    const uint8_t own = dmrAddr_Hash8(2001), group = dmrAddr_Hash8(101);
    ASSERT_TRUE(dmrSlc_Parse({0x01, 0x8F, group, own}, &lc));
    EXPECT_EQ(lc.activity1, 8);
    EXPECT_EQ(lc.activity2, 15);
    EXPECT_EQ(lc.hashMatch, 2 | 8);
    EXPECT_EQ(dmrAddr_Hash8(0), 0);
    EXPECT_EQ(dmrAddr_Hash8(1), 0x07);
}
