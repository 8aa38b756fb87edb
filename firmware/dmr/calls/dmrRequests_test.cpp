#include "dmr/calls/dmrRequests.h"

#include <gtest/gtest.h>

#include "dmr/calls/dmrAppended.h"
#include "dmr/calls/dmrUdtRecords.h"
#include "dmr/control/dmrSig.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "sim/testing/huntScene.h"

namespace {

// As it goes on the air, without the checks.
template <class Fields>
std::string onAir(DmrMsgKind kind, const Fields& fields) {
    const DmrSigBlocks blocks = dmrSig_Build(kind, &fields, sizeof fields);
    std::string text;
    for (size_t i = 0; i + 2 < blocks.count * DMR_BLOCK_SIZE; i++) {
        if (i == 10) text += ' ';
        if (i == 10 || i == 11) continue;
        text += "0123456789ABCDEF"[blocks.octets[i] >> 4];
        text += "0123456789ABCDEF"[blocks.octets[i] & 0xF];
    }
    return text;
}

TrunkAddressBlock unit(uint32_t value) { return trunkAddr_Block({TRUNK_SCHEME_LONG, value}); }

void start() {
    huntScene_Start(SIM_DMR);
    dmrTrunkCfg_Load(SIM_DMR);
    dmrSys_SetProtocolLevelFromVersion(3);
}

}  // namespace

TEST(DmrRequests, EachServiceHasItsOptionsAndItsTarget) {
    start();
    constexpr uint16_t GROUP = TRUNK_FLAG_GROUP;
    const TrunkAddressBlock ipv6{.form = TRUNK_FORM_IP, .ip = {.isV6 = true}};
    const struct {
        const char* what;
        DmrRandRequest request;
        const char* behindOpcode;  // options and kind, then the target
    } cases[] = {
        {"priority 3", dmrReq_BuildVoice({unit(2002), 3}), "0006000007D2"},
        {"an emergency has none", dmrReq_BuildVoice({unit(2002), 0x2003}), "0080000007D2"},
        {"a broadcast needs a group", dmrReq_BuildVoice({unit(2002), 0x0100}), "0000000007D2"},
        {"data for a group", dmrReq_BuildPacketData({unit(101), GROUP | 0x0200}), "001803000065"},
        {"data for a host", dmrReq_BuildPacketData({ipv6}), "000902FFFEC3"},
        {"a text for all", dmrReq_BuildShortData(unit(0), TRUNK_FLAG_ALL, 4), "000005FFFFFF"},
        {"the radio's version", dmrReq_BuildShortData(unit(0), 0, 24), "000004FFFEF0"},
        {"status 127", dmrReq_BuildStatusTransport(unit(101), GROUP, 127), "00BE37000065"},
        {"all diverted to a group",
         dmrReq_BuildDiversion({false, DIVERT_KINDS, {}, unit(101), GROUP}), "003E08FFFECE"},
        {"speech no longer", dmrReq_BuildDiversion({true, DIVERT_SPEECH}), "001008FFFECA"},
        {"nobody's texts to this radio", dmrReq_BuildDiversionCancel(DIVERT_TEXTS), "000408FFFEC9"},
        {"a unit's groups", dmrReq_BuildMakerFunction(GAS_ASKS_LIST, 2002), "58280C0007D2"},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(onAir(DMR_C_RAND, one.request), "9F" + std::string(one.behindOpcode) + "0007D1")
            << one.what;
    }
}

TEST(DmrRequests, ANumberLosesItsDiallingPrefix) {
    start();
    TrunkAddressBlock number{TRUNK_FORM_PSTN, {}, 7, {0x12, 0x34, 0x56, 0x70}, 2};
    EXPECT_EQ(onAir(DMR_C_UDTHU, dmrItem_BuildAddress(number, 0)),
              "0002FFFEC00007D1789B 34567FFFFFFFFFFFFFFF");
    number.digitFormat = 3;  // half an octet can't be dropped
    EXPECT_EQ(dmrItem_SentDigits(number), 7);
}

TEST(DmrRequests, DataThatDontFitAreNotSentInPart) {
    start();
    for (const TrunkDataType type : {TRUNK_DATA_BINARY, TRUNK_DATA_DIGITS, TRUNK_DATA_TEXT_7,
                                     TRUNK_DATA_TEXT_8, TRUNK_DATA_TEXT_16}) {
        const TrunkDataBlock block{.dataType = type, .dataLength = 200, .dataLastBits = 8};
        EXPECT_EQ(onAir(DMR_C_UDTHU, dmrItem_BuildData(2002, false, block)), "") << type;
    }
}

// What a terminal hands over has a spare octet before each long field at an odd place.
TEST(DmrRequests, ATerminalsPositionArrivesAtTheOther) {
    start();
    const TrunkDataBlock sent{
        TRUNK_DATA_POSITION_COARSE,
        {1, 1, 0, 1, 20, 52, 31, 0, 0x04, 0xD2, 13, 24, 0x02, 0x37, 15, 1, 9, 3},
        26};
    const DmrUdt item = dmrItem_BuildData(2002, false, sent);
    DmrSigBlocks blocks = dmrSig_Build(DMR_C_UDTHU, &item, sizeof item);
    blocks.octets[9] = 0x1A;  // as the site passes it on
    DmrMsg* message;
    ASSERT_TRUE(dmrMsg_Parse(blocks.octets, DMR_ON_CONTROL, DMR_PDU_UDT, &message));
    const TrunkDataBlock got = dmrUdtRec_OwnFormat(dmrMsg_Fields<DmrUdt>(*message));
    dmrMsg_Free(message);
    EXPECT_EQ(std::vector(got.data, got.data + got.dataLength),
              (std::vector<uint8_t>{1, 1, 0, 1, 20, 52, 31, 0x04, 0xD2, 13, 24, 0x02, 0x37, 15, 1,
                                    9, 3, 0, 0}));
}

TEST(DmrRequests, ADiversionToAHostTakesOnlyAWholeAddress) {
    start();
    for (const uint8_t length : {0, 4, 16, 22, 46}) {
        for (const DmrUdtFormat format : {DMR_UDT_IP_ADDRESS, DMR_UDT_TEXT_8}) {
            const DmrUdt udt{.format = format, .source = DMR_GATEWAY_IP, .payloadLength = length};
            const bool isAddress = format == DMR_UDT_IP_ADDRESS && (length == 4 || length == 16);
            TrunkAddressBlock party;
            EXPECT_EQ(dmrAddr_FromGatewayUdt(udt, &party), isAddress) << length << " " << format;
        }
    }
}
