#include "dmr/formats/dmrMsg.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "dmr/formats/dmrCsbk.h"
#include "dmr/formats/dmrLc.h"
#include "dmr/formats/dmrUdt.h"
#include "platform/osHeap.h"
#include "rf/synth/bands.h"
#include "sim/testing/runningRf.h"

namespace {

using Octets = std::vector<uint8_t>;

// The record of a received message, which must be of the given kind.
template <class Fields>
Fields read(DmrMsgKind kind, DmrPduKind pdu, uint8_t classes, const Octets& blocks) {
    DmrMsg* message;
    Fields fields{};
    const bool parsed = dmrMsg_Parse(blocks, classes, pdu, &message);
    EXPECT_TRUE(parsed);
    if (!parsed) return fields;
    EXPECT_EQ(message->kind, kind);
    fields = dmrMsg_Fields<Fields>(*message);
    dmrMsg_Free(message);
    return fields;
}

template <class Fields>
Octets build(DmrMsgKind kind, const Fields& fields) {
    uint8_t* blocks;
    const size_t count = dmrMsg_Build(kind, fields, &blocks);
    if (count == 0) return {};
    Octets octets(blocks, blocks + count * DMR_BLOCK_SIZE - 2);
    osHeap_Free(blocks);
    return octets;
}

template <class Fields>
Fields addressed(uint32_t target, uint32_t source) {
    Fields fields{};
    fields.target = target;
    fields.source = source;
    return fields;
}

uint32_t kindOf(DmrPduKind pdu, uint8_t classes, const Octets& blocks) {
    DmrMsg* message;
    if (!dmrMsg_Parse(blocks, classes, pdu, &message)) return 0;
    const uint32_t kind = message->kind;
    dmrMsg_Free(message);
    return kind;
}

}  // namespace

TEST(DmrMsg, ReadsWhatASiteSends) {
    dmrSys_SetDefaultProtocolLevel(1);
    const auto aloha = read<DmrAloha>(DMR_C_ALOHA, DMR_PDU_CSBK, DMR_ON_CONTROL,
                                      {0x99, 0, 1, 0, 0x71, 0x12, 0x37, 0, 0, 0});
    EXPECT_TRUE(aloha.activeConnection);
    EXPECT_TRUE(aloha.registrationRequired);
    EXPECT_EQ(aloha.nRandWait, 3);
    EXPECT_EQ(aloha.backoff, 1);
    EXPECT_EQ(aloha.systemCode, 0x1237);
    EXPECT_EQ(aloha.mask, 0);

    const auto ack = read<DmrAck>(DMR_C_ACKD, DMR_PDU_CSBK, DMR_ON_CONTROL,
                                  {0xA0, 0, 0, 0xC4, 0, 7, 0xD1, 0xFF, 0xFE, 0xC6});
    EXPECT_EQ(ack.reasonCode, 0x62);
    EXPECT_EQ(ack.target, 2001u);
    EXPECT_EQ(ack.source, 0xFFFEC6u);

    const auto grant = read<DmrGrant>(DMR_GRANT_GROUP_VOICE, DMR_PDU_CSBK, DMR_ON_CONTROL,
                                      {0xB1, 0, 2, 0x58, 0, 0, 0x65, 0, 7, 0xD1});
    EXPECT_EQ(grant.channel, 37);
    EXPECT_EQ(grant.channelHandle, 37 | DMR_HANDLE_SLOT_2);
    EXPECT_TRUE(grant.isGroupCall);
    EXPECT_FALSE(grant.isData || grant.isBroadcast || grant.emergency);
    EXPECT_EQ(grant.target, 101u);

    const auto ahoy = read<DmrAhoy>(DMR_C_AHOY, DMR_PDU_CSBK, DMR_ON_CONTROL,
                                    {0x9C, 0, 0, 0, 0, 7, 0xD2, 0, 7, 0xD1});
    EXPECT_EQ(ahoy.target, 2002u);
    EXPECT_EQ(ahoy.source, 2001u);

    const auto clear = read<DmrClear>(DMR_P_CLEAR, DMR_PDU_CSBK, DMR_ON_PAYLOAD,
                                      {0xAE, 0, 0, 0x51, 0, 0, 0x65, 0xFF, 0xFE, 0xCA});
    EXPECT_EQ(clear.channel, 5);
    EXPECT_TRUE(clear.isGroup);
}

TEST(DmrMsg, ReadsTheChannelOfASecondBlock) {
    RunningBoard board(pages_Default());
    rf_LoadCalSegments();
    rf_SetSegmentSelection(0, 1);
    const Octets blocks{0x31, 0,    0xFF, 0xF8, 0, 0,    0x65, 0,    7,    0xD1, 0,
                        0,    0xB1, 1,    0,    9, 0x5C, 0xC0, 0x32, 0x38, 0x40, 0x64};
    const auto grant =
        read<DmrGrant>(DMR_GRANT_GROUP_VOICE_MBC, DMR_PDU_MBC, DMR_ON_CONTROL, blocks);
    EXPECT_EQ(grant.colourCode, 1);
    EXPECT_EQ(grant.txFrequencyHz, 460'012'500u);
    EXPECT_EQ(grant.rxFrequencyHz, 450'012'500u);
    EXPECT_EQ(grant.channelHandle, grant.channelNumber | DMR_HANDLE_SLOT_2);

    Octets described = blocks;
    described[14] |= 0x40;  // another kind of description
    const auto other =
        read<DmrGrant>(DMR_GRANT_GROUP_VOICE_MBC, DMR_PDU_MBC, DMR_ON_CONTROL, described);
    EXPECT_EQ(other.channelHandle, 0xFFF | DMR_HANDLE_SLOT_2);
    EXPECT_EQ(other.rxFrequencyHz, 0u);

    Octets outside = blocks;
    outside[19] |= 0x40;  // 962 MHz
    EXPECT_EQ(kindOf(DMR_PDU_MBC, DMR_ON_CONTROL, outside), 0u);
}

TEST(DmrMsg, SendsWhatOthersUnderstand) {
    auto registration = addressed<DmrRandRequest>(0x1237, 2001);
    registration.serviceOptions = 1;
    registration.serviceKind = 14;
    auto groupCall = addressed<DmrRandRequest>(101, 2001);
    groupCall.serviceKind = 1;
    auto ack = addressed<DmrAck>(2001, 2002);
    ack.responseInfo = 13;
    ack.reasonCode = 68;
    DmrWakeUp wakeUp{.bsAddress = 0xFFFFFF, .source = 2001};
    auto maint = addressed<DmrMaint>(0xFFFECA, 2001);
    maint.maintKind = 5;
    auto ackvit = addressed<DmrAckvit>(2002, 2001);
    ackvit.serviceKindFlag = true;

    EXPECT_EQ(build(DMR_C_RAND, registration),
              (Octets{0x9F, 0, 2, 0x0E, 0, 0x12, 0x37, 0, 7, 0xD1}));
    EXPECT_EQ(build(DMR_C_RAND, groupCall), (Octets{0x9F, 0, 0, 1, 0, 0, 0x65, 0, 7, 0xD1}));
    EXPECT_EQ(build(DMR_C_ACKU, ack), (Octets{0xA1, 0, 0x1A, 0x88, 0, 7, 0xD1, 0, 7, 0xD2}));
    EXPECT_EQ(build(DMR_UU_V_REQ, addressed<DmrVoiceRequest>(2002, 2001)),
              (Octets{0x84, 0, 0, 0, 0, 7, 0xD2, 0, 7, 0xD1}));
    EXPECT_EQ(build(DMR_BS_DWN_ACT, wakeUp), (Octets{0xB8, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0, 7, 0xD1}));
    EXPECT_EQ(build(DMR_P_MAINT, maint), (Octets{0xAA, 0, 10, 0, 0xFF, 0xFE, 0xCA, 0, 7, 0xD1}));
    EXPECT_EQ(build(DMR_C_ACKVIT, ackvit), (Octets{0x9E, 0, 1, 13, 0, 7, 0xD2, 0, 7, 0xD1}));

    // A Radio Check has its addresses exchanged on air, and not for those who send and receive it.
    const auto check = addressed<DmrExtFunction>(2002, 2001);
    const Octets onAir{0xA4, 0x10, 0, 0, 0, 7, 0xD1, 0, 7, 0xD2};
    EXPECT_EQ(build(DMR_EXT_FNCT, check), onAir);
    EXPECT_EQ(check.target, 2002u);
    const auto received =
        read<DmrExtFunction>(DMR_EXT_FNCT, DMR_PDU_CSBK, DMR_ON_CONVENTIONAL, onAir);
    EXPECT_EQ(received.target, 2002u);
    EXPECT_EQ(received.source, 2001u);
}

// Every message that goes both ways, with random members: what is read is what was sent.
TEST(DmrMsg, ReadsWhatItSends) {
    std::mt19937 random(1);
    size_t kinds = 0;
    for (const DmrMsgRow& row : dmrCsbk_rows) {
        if (!row.codec.decode || !row.codec.encode) continue;
        kinds++;
        for (int i = 0; i < 100; i++) {
            Octets air(DMR_BLOCK_SIZE);
            for (uint8_t& octet : air) octet = static_cast<uint8_t>(i == 0 ? 0xFF : random());
            air[0] = 0x80 | row.opcode;
            air[1] = row.features == DMR_FID_10 ? 0x10 : 0;
            if (row.kind == DMR_NACK_RSP) air[2] |= 0x80;
            DmrMsg* first;
            ASSERT_TRUE(dmrMsg_Parse(air, row.channelClasses, row.pduKind, &first));
            uint8_t* blocks;
            ASSERT_EQ(dmrMsg_BuildFrom(row.kind, first->fields, row.codec.fieldsSize, &blocks), 1u);
            DmrMsg* second;
            ASSERT_TRUE(
                dmrMsg_Parse({blocks, DMR_BLOCK_SIZE}, row.channelClasses, row.pduKind, &second));
            ASSERT_EQ(second->kind, row.kind);
            ASSERT_EQ(memcmp(first->fields, second->fields, row.codec.fieldsSize), 0) << row.kind;
            dmrMsg_Free(first);
            dmrMsg_Free(second);
            osHeap_Free(blocks);
        }
    }
    EXPECT_EQ(kinds, 10u);
}

TEST(DmrMsg, MeansWhatItsChannelAndSystemMakeOfIt) {
    const Octets grant38{0xB8, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    const Octets alert{0x9F, 0x10, 0, 0, 0, 0, 0, 0, 0, 0};
    const Octets request{0x9F, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    const Octets unknownFid{0x99, 0x77, 0, 0, 0, 0, 0, 0, 0, 0};
    const Octets answerOfUnit{0xA0, 0, 0, 1, 0, 0, 0, 0, 0, 0};
    EXPECT_EQ(kindOf(DMR_PDU_CSBK, DMR_ON_CONTROL, grant38), DMR_C_MOVE);
    dmrSys_SetDefaultProtocolLevel(1);
    EXPECT_EQ(kindOf(DMR_PDU_CSBK, DMR_ON_CONTROL, grant38), DMR_GRANT_GROUP_DATA_ITEMS);
    EXPECT_EQ(kindOf(DMR_PDU_CSBK, DMR_ON_CONVENTIONAL, alert), DMR_CALL_ALERT);
    EXPECT_EQ(kindOf(DMR_PDU_CSBK, DMR_ON_CONTROL, alert), 0u);
    EXPECT_EQ(kindOf(DMR_PDU_CSBK, DMR_ON_CONTROL, request), 0u);
    EXPECT_EQ(kindOf(DMR_PDU_CSBK, DMR_ON_CONTROL, unknownFid), 0u);
    EXPECT_EQ(kindOf(DMR_PDU_CSBK, DMR_ON_CONTROL, answerOfUnit), 0u);
    EXPECT_EQ(kindOf(DMR_PDU_IDLE, 0xFF, request), 0u);
    EXPECT_EQ(kindOf(DMR_PDU_CSBK, 0xFF, {}), 0u);

    const struct {
        uint8_t version;
        uint32_t level;
    } levels[] = {{0, 1}, {1, 2}, {4, 5}, {5, 5}, {7, 5}};
    for (const auto& l : levels) {
        dmrSys_SetProtocolLevelFromVersion(l.version);
        EXPECT_EQ(dmrSys_ProtocolLevel(), l.level);
    }
}

TEST(DmrMsg, AnnouncementsTellWhatTheirKindHas) {
    dmrSys_SetDefaultProtocolLevel(1);
    const auto broadcast = [](uint8_t announcement) {
        const uint8_t first = static_cast<uint8_t>(announcement << 3 | 7);
        return read<DmrBroadcast>(DMR_C_BCAST, DMR_PDU_CSBK, DMR_ON_CONTROL,
                                  {0xA8, 0, first, 0xFF, 0xFF, 0x12, 0x37, 0xFF, 0xFF, 0xFF});
    };
    const auto timers = broadcast(DMR_ANNOUNCES_TIMERS);
    EXPECT_EQ(timers.timerA, 0x1FF);
    EXPECT_EQ(timers.timerB, 31);
    EXPECT_EQ(timers.timerD, 0xFFF);
    EXPECT_EQ(timers.channel, 0);
    EXPECT_EQ(timers.systemCode, 0x1237);
    const auto vote = broadcast(DMR_ANNOUNCES_VOTE);
    EXPECT_EQ(vote.siteCode, 0xFFFC);
    EXPECT_EQ(vote.channel, 0xFFF);
    EXPECT_FALSE(vote.flagA || vote.flagB || vote.valueA || vote.valueB);
    const auto neighbour = broadcast(DMR_ANNOUNCES_NEIGHBOUR);
    EXPECT_TRUE(neighbour.flagB);
    EXPECT_EQ(neighbour.channel, 0);
    const auto time = broadcast(DMR_ANNOUNCES_TIME);
    EXPECT_EQ(time.day, 31);
    EXPECT_EQ(time.seconds, 63);
    dmrSys_SetDefaultProtocolLevel(2);
    EXPECT_EQ(broadcast(DMR_ANNOUNCES_VOTE).valueB, 7);
    EXPECT_EQ(broadcast(DMR_ANNOUNCES_NEIGHBOUR).channel, 0xFFF);
    EXPECT_FALSE(broadcast(DMR_ANNOUNCES_7).flagA);
    dmrSys_SetDefaultProtocolLevel(4);
    EXPECT_TRUE(broadcast(DMR_ANNOUNCES_7).flagA);
}

TEST(DmrMsg, KnowsWhomAnAddressMeans) {
    const DmrIdentity identity{.ownAddress = 2001,
                               .groupAddress = 101,
                               .groups = {{7, 8}, 2},
                               .listensToAll = false,
                               .secondAddress = 3001};
    const auto isListed = [](uint32_t address, const DmrReceiveGroups& groups) {
        return std::find(groups.addresses, groups.addresses + groups.count, address) !=
               groups.addresses + groups.count;
    };
    const struct {
        DmrAddressFilter filter;
        DmrAddressQuery query;
        uint8_t match;
        uint32_t matched;
    } cases[] = {
        {dmrMsg_FilterConventional, {2001, DMR_ADDRESS_ANY}, DMR_MATCH_UNIT, 2001},
        {dmrMsg_FilterConventional, {2001, DMR_ADDRESS_GROUP}, 0, 0},
        {dmrMsg_FilterConventional, {3001, DMR_ADDRESS_UNIT}, DMR_MATCH_SECOND_UNIT, 3001},
        {dmrMsg_FilterConventional, {101, DMR_ADDRESS_GROUP}, DMR_MATCH_GROUP, 101},
        {dmrMsg_FilterConventional, {8, DMR_ADDRESS_ANY}, DMR_MATCH_GROUP, 8},
        {dmrMsg_FilterConventional, {8, DMR_ADDRESS_UNIT}, 0, 0},
        {dmrMsg_FilterConventional, {0xFFFFF0, DMR_ADDRESS_UNIT}, DMR_MATCH_SPECIAL, 0xFFFFF0},
        {dmrMsg_FilterTrunked, {2001, DMR_ADDRESS_UNIT, true, 0}, DMR_MATCH_EVERY_RADIO, 0},
        {dmrMsg_FilterTrunked, {0xFFFFFF, DMR_ADDRESS_GROUP}, DMR_MATCH_SPECIAL, 0xFFFFFF},
        {dmrMsg_FilterTrunked, {0xFFFEC8, DMR_ADDRESS_GROUP}, DMR_MATCH_SPECIAL, 0xFFFEC8},
        {dmrMsg_FilterTrunked, {2001, DMR_ADDRESS_UNIT, true, 25}, 0, 0},
        {dmrMsg_FilterTrunked, {0x1000000, DMR_ADDRESS_UNIT}, 0, 0},
    };
    dmrMsg_SetConventionalIdentity(identity, isListed);
    EXPECT_EQ(dmrMsg_FilterAddress({2001, DMR_ADDRESS_ANY}), 0);
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        dmrMsg_SetAddressFilter(c.filter);
        uint32_t matched = 1;
        EXPECT_EQ(dmrMsg_FilterAddress(c.query, &matched), c.match);
        EXPECT_EQ(matched, c.matched);
    }
}

// Whatever arrives: a record or nothing, and no octet read beyond the blocks.
TEST(DmrMsg, RandomBlocksDoNoHarm) {
    std::mt19937 random(1);
    dmrMsg_SetAddressFilter(dmrMsg_FilterTrunked);
    constexpr DmrPduKind kinds[] = {DMR_PDU_CSBK, DMR_PDU_MBC, DMR_PDU_UDT, DMR_PDU_USBD};
    size_t parsed = 0;
    for (int i = 0; i < 50'000; i++) {
        dmrSys_SetDefaultProtocolLevel(random() % 6);
        const DmrPduKind kind = kinds[random() % 4];
        Octets blocks(random() % 61);
        for (uint8_t& octet : blocks) octet = static_cast<uint8_t>(random());
        if (blocks.size() > 9) {
            if (kind == DMR_PDU_UDT) {
                blocks[0] &= 0xF0;
                blocks[9] = static_cast<uint8_t>((blocks[9] & 0xC0) | 0x1A);
            } else {
                blocks[1] = 0;
            }
        }
        DmrMsg* message;
        if (dmrMsg_Parse(blocks, 0xFF, kind, &message)) parsed++;
        dmrMsg_Free(message);

        uint8_t lc[DMR_LC_SIZE]{static_cast<uint8_t>(random() % 9),
                                random() % 2 ? uint8_t{0x58} : uint8_t{0}};
        std::copy_n(blocks.begin(), std::min<size_t>(blocks.size(), 7), lc + 2);
        (void)dmrLc_Parse(lc, &message);
        dmrMsg_Free(message);
    }
    EXPECT_GT(parsed, 10'000u);
}
