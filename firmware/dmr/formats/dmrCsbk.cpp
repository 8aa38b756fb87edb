#include "dmr/formats/dmrCsbk.h"

#include <type_traits>
#include <utility>

#include "dmr/data/dmrLoc.h"
#include "dmr/formats/dmrCodes.h"
#include "platform/sysErr.h"
#include "rf/synth/bands.h"
#include "trunking/system/huntRecord.h"

namespace {

// --- Where the members stand

constexpr BitMember<DmrHeader> headerBits[] = {{1, &DmrHeader::lastBlock},
                                               {2, &DmrHeader::protectFlag},
                                               {3, 8, &DmrHeader::opcode},
                                               {9, 16, &DmrHeader::fid}};
constexpr BitMember<DmrAddressed> addressBits[] = {{33, 56, &DmrAddressed::target},
                                                   {57, 80, &DmrAddressed::source}};

constexpr BitMember<DmrAloha> alohaBits[] = {{18, &DmrAloha::bit18},
                                             {19, &DmrAloha::siteTimeslotSync},
                                             {20, 22, &DmrAloha::version},
                                             {23, &DmrAloha::offset},
                                             {24, &DmrAloha::activeConnection},
                                             {25, 29, &DmrAloha::mask},
                                             {30, 31, &DmrAloha::serviceFunction},
                                             {32, 35, &DmrAloha::nRandWait},
                                             {36, &DmrAloha::registrationRequired},
                                             {37, 40, &DmrAloha::backoff},
                                             {41, 56, &DmrAloha::systemCode},
                                             {57, 80, &DmrAloha::msAddress}};
constexpr BitMember<DmrAhoy> ahoyBits[] = {
    {17, 23, &DmrAhoy::serviceOptions}, {24, &DmrAhoy::serviceKindFlag},
    {25, &DmrAhoy::ambientListening},   {26, &DmrAhoy::isGroup},
    {27, 28, &DmrAhoy::appendedBlocks}, {29, 32, &DmrAhoy::serviceKind}};

constexpr BitMember<DmrBroadcast> broadcastBits[] = {{17, 21, &DmrBroadcast::announcement},
                                                     {36, &DmrBroadcast::registrationRequired},
                                                     {37, 40, &DmrBroadcast::backoff},
                                                     {41, 56, &DmrBroadcast::systemCode}};
constexpr BitMember<DmrBroadcast> channelsBits[] = {
    {26, 29, &DmrBroadcast::colourCode1}, {30, 33, &DmrBroadcast::colourCode2},
    {34, &DmrBroadcast::awFlag1},         {35, &DmrBroadcast::awFlag2},
    {57, 68, &DmrBroadcast::channel1},    {69, 80, &DmrBroadcast::channel2}};
constexpr BitMember<DmrBroadcast> timersBits[] = {{22, 30, &DmrBroadcast::timerA},
                                                  {31, 35, &DmrBroadcast::timerB},
                                                  {57, 68, &DmrBroadcast::timerC},
                                                  {69, 80, &DmrBroadcast::timerD}};
constexpr BitMember<DmrBroadcast> siteBits[] = {{22, 35, &DmrBroadcast::siteCode}};
constexpr BitMember<DmrBroadcast> siteChannelBits[] = {{69, 80, &DmrBroadcast::channel}};
constexpr BitMember<DmrBroadcast> siteFlagBits[] = {{57, &DmrBroadcast::flagA},
                                                    {58, &DmrBroadcast::flagB},
                                                    {59, 61, &DmrBroadcast::valueA},
                                                    {62, 64, &DmrBroadcast::valueB}};
constexpr BitMember<DmrBroadcast> oldNeighbourBits[] = {{57, &DmrBroadcast::flagB}};
constexpr BitMember<DmrBroadcast> announcement7Bits[] = {{58, &DmrBroadcast::flagA},
                                                         {73, &DmrBroadcast::flagB}};
constexpr BitMember<DmrBroadcast> timeBits[] = {
    {22, 26, &DmrBroadcast::day},       {27, 30, &DmrBroadcast::month},
    {31, 35, &DmrBroadcast::offsetA},   {57, 61, &DmrBroadcast::hours},
    {62, 67, &DmrBroadcast::minutes},   {68, 73, &DmrBroadcast::seconds},
    {74, 76, &DmrBroadcast::dayOfWeek}, {77, 78, &DmrBroadcast::offsetB}};
constexpr BitMember<DmrBroadcast> registrationBits[] = {{27, 30, &DmrBroadcast::registrationWindow},
                                                        {31, 35, &DmrBroadcast::alohaMask},
                                                        {57, 80, &DmrBroadcast::msAddress}};

constexpr BitMember<DmrMove> moveBits[] = {{26, 30, &DmrMove::mask},
                                           {36, &DmrMove::registrationRequired},
                                           {37, 40, &DmrMove::backoff},
                                           {45, 56, &DmrMove::channel},
                                           {57, 80, &DmrMove::msAddress}};
constexpr BitMember<DmrGrant> grantBits[] = {{17, 28, &DmrGrant::channel},
                                             {29, &DmrGrant::logicalSlot},
                                             {31, &DmrGrant::emergency},
                                             {32, &DmrGrant::offset}};

struct ChannelBits {  // in the second block
    uint8_t colourCode, definitionType;
    uint16_t number, txMHz, txFraction, rxMHz, rxFraction;
};
constexpr BitMember<ChannelBits> channelBits[] = {
    {109, 112, &ChannelBits::colourCode}, {113, 114, &ChannelBits::definitionType},
    {119, 130, &ChannelBits::number},     {131, 140, &ChannelBits::txMHz},
    {141, 153, &ChannelBits::txFraction}, {154, 163, &ChannelBits::rxMHz},
    {164, 176, &ChannelBits::rxFraction}};

constexpr BitMember<DmrAck> ackBits[] = {{17, 23, &DmrAck::responseInfo},
                                         {24, 31, &DmrAck::reasonCode}};
constexpr BitMember<DmrClear> clearBits[] = {{17, 28, &DmrClear::channel},
                                             {32, &DmrClear::isGroup}};
constexpr BitMember<DmrProtect> protectBits[] = {{29, 31, &DmrProtect::protectKind},
                                                 {32, &DmrProtect::isGroup}};
constexpr BitMember<DmrMaint> maintBits[] = {{21, 23, &DmrMaint::maintKind}};
constexpr BitMember<DmrRandRequest> randBits[] = {{17, 23, &DmrRandRequest::serviceOptions},
                                                  {24, &DmrRandRequest::proxyFlag},
                                                  {25, 26, &DmrRandRequest::reserved},
                                                  {27, 28, &DmrRandRequest::appendedBlocks},
                                                  {29, 32, &DmrRandRequest::serviceKind}};
constexpr BitMember<DmrVoiceRequest> voiceRequestBits[] = {
    {17, 24, &DmrVoiceRequest::serviceOptions}};
constexpr BitMember<DmrVoiceAnswer> voiceAnswerBits[] = {{17, 24, &DmrVoiceAnswer::serviceOptions},
                                                         {25, 32, &DmrVoiceAnswer::answerResponse}};
constexpr BitMember<DmrPreamble> preambleBits[] = {{17, &DmrPreamble::isData},
                                                   {18, &DmrPreamble::isGroup},
                                                   {25, 32, &DmrPreamble::blocksToFollow}};
constexpr BitMember<DmrNack> nackBits[] = {{17, &DmrNack::additionalInfo},
                                           {18, &DmrNack::sourceType},
                                           {19, 24, &DmrNack::serviceType},
                                           {25, 32, &DmrNack::reasonCode}};
constexpr BitMember<DmrWakeUp> wakeUpBits[] = {{33, 56, &DmrWakeUp::bsAddress},
                                               {57, 80, &DmrWakeUp::source}};
constexpr BitMember<DmrChannelTiming> timingBits[] = {
    {17, 27, &DmrChannelTiming::syncAge},         {28, 32, &DmrChannelTiming::generation},
    {33, 52, &DmrChannelTiming::leaderId},        {53, &DmrChannelTiming::newLeader},
    {54, 55, &DmrChannelTiming::leaderDynamicId}, {57, 76, &DmrChannelTiming::sourceId},
    {78, 79, &DmrChannelTiming::sourceDynamicId}};
constexpr BitField timingOpcodeHigh{55, 1};
constexpr BitField timingOpcodeLow{79, 1};
constexpr BitMember<DmrAckRsp> ackRspBits[] = {{17, &DmrAckRsp::responseInfo},
                                               {19, 24, &DmrAckRsp::ackedOpcode}};
constexpr BitMember<DmrEmergencyAlarm> alertBits[] = {{21, 24, &DmrEmergencyAlarm::alertValue}};
constexpr BitMember<DmrRemoteMonitor> monitorBits[] = {{31, 32, &DmrRemoteMonitor::value}};
constexpr BitMember<DmrExtFunction> functionBits[] = {{17, 32, &DmrExtFunction::function}};

// --- Whom a message means

using Blocks = std::span<const uint8_t>;

void match(DmrMsg* message, uint32_t target, DmrAddressKind targetKind, uint32_t source,
           DmrAddressKind sourceKind) {
    message->destMatch =
        dmrMsg_FilterAddress({.address = target, .kind = targetKind, .isDestination = true});
    message->srcMatch = dmrMsg_FilterAddress({.address = source, .kind = sourceKind});
}
DmrAddressKind unitOrGroup(bool isGroup) { return isGroup ? DMR_ADDRESS_GROUP : DMR_ADDRESS_UNIT; }

bool matchAny(Blocks, DmrAddressed* fields, DmrMsg* message) {
    match(message, fields->target, DMR_ADDRESS_ANY, fields->source, DMR_ADDRESS_UNIT);
    return true;
}
// Of answers that come back with the addresses of what they answer.
bool matchReturned(Blocks, DmrNack* fields, DmrMsg* message) {
    match(message, fields->source, DMR_ADDRESS_ANY, fields->target, DMR_ADDRESS_UNIT);
    return true;
}
bool matchReturnedUnit(Blocks, DmrRemoteMonitor* fields, DmrMsg* message) {
    match(message, fields->source, DMR_ADDRESS_UNIT, fields->target, DMR_ADDRESS_UNIT);
    return true;
}
template <class Fields, DmrAddressKind SourceKind>
bool matchByFlag(Blocks, Fields* fields, DmrMsg* message) {
    match(message, fields->target, unitOrGroup(fields->isGroup), fields->source, SourceKind);
    return true;
}

bool matchAck(Blocks, DmrAck* fields, DmrMsg* message) {
    constexpr uint8_t FROM_GROUP = 0x40;
    const uint8_t reason = fields->reasonCode;
    const bool fromUnit = reason == DMR_REASON_REGISTERED ||
                          reason == DMR_REASON_SITE_POLLED_STATUS ||
                          reason == DMR_REASON_GROUPS_ATTACHED;
    const bool fromGroup = !fromUnit && (fields->responseInfo & FROM_GROUP);
    match(message, fields->target, DMR_ADDRESS_UNIT, fields->source, unitOrGroup(fromGroup));
    return true;
}

uint8_t matchMasked(uint32_t address, uint8_t mask, uint32_t* matched = nullptr) {
    return dmrMsg_FilterAddress({.address = address,
                                 .kind = DMR_ADDRESS_UNIT,
                                 .isDestination = true,
                                 .significantBits = mask},
                                matched);
}
bool finishAloha(Blocks, DmrAloha* fields, DmrMsg* message) {
    message->destMatch = matchMasked(fields->msAddress, fields->mask, &fields->matchedAddress);
    return true;
}

// --- What else a message tells

bool finishBroadcast(Blocks blocks, DmrBroadcast* fields, DmrMsg* message) {
    const uint32_t level = dmrSys_ProtocolLevel();
    switch (fields->announcement) {
        case DMR_ANNOUNCES_CHANNELS:
            baseLib_BitRecordRead(channelsBits, blocks, fields);
            break;
        case DMR_ANNOUNCES_TIMERS:
            baseLib_BitRecordRead(timersBits, blocks, fields);
            break;
        case DMR_ANNOUNCES_VOTE:
            baseLib_BitRecordRead(siteBits, blocks, fields);
            baseLib_BitRecordRead(siteChannelBits, blocks, fields);
            if (level > 1) baseLib_BitRecordRead(siteFlagBits, blocks, fields);
            break;
        case DMR_ANNOUNCES_TIME:
            baseLib_BitRecordRead(timeBits, blocks, fields);
            break;
        case DMR_ANNOUNCES_REGISTRATION:
            baseLib_BitRecordRead(registrationBits, blocks, fields);
            break;
        case DMR_ANNOUNCES_NEIGHBOUR:
            baseLib_BitRecordRead(siteBits, blocks, fields);
            if (level > 1) {
                baseLib_BitRecordRead(siteFlagBits, blocks, fields);
                baseLib_BitRecordRead(siteChannelBits, blocks, fields);
            } else {
                baseLib_BitRecordRead(oldNeighbourBits, blocks, fields);
            }
            break;
        case DMR_ANNOUNCES_7:
            if (level > 3) baseLib_BitRecordRead(announcement7Bits, blocks, fields);
            break;
    }
    fields->siteCode = static_cast<uint16_t>(fields->siteCode << 2);  // a system code without site
    message->destMatch = message->srcMatch = DMR_MATCH_EVERY_RADIO;
    return true;
}

// True: the second block tells the channel's number and frequencies.
bool readAppendedChannel(Blocks blocks, DmrAppendedChannel* channel) {
    ChannelBits bits;
    baseLib_BitRecordRead(channelBits, blocks, &bits);
    channel->colourCode = bits.colourCode;
    channel->channelDefinitionType = bits.definitionType;
    if (bits.definitionType != 0) return false;
    channel->channelNumber = bits.number;
    channel->txFrequencyHz = bits.txMHz * 1'000'000u + bits.txFraction * 125u;
    channel->rxFrequencyHz = bits.rxMHz * 1'000'000u + bits.rxFraction * 125u;
    return true;
}

bool finishMove(Blocks blocks, DmrMove* fields, DmrMsg* message) {
    fields->channelNumber = fields->channel;
    if (message->kind == DMR_C_MOVE_MBC) readAppendedChannel(blocks, fields);
    message->destMatch = matchMasked(fields->msAddress, fields->mask);
    return true;
}

struct GrantKind {
    DmrMsgKind kind;
    bool isGroup;
    bool isData;
};
constexpr GrantKind grantKinds[] = {
    {DMR_GRANT_VOICE, false, false},          {DMR_GRANT_GROUP_VOICE, true, false},
    {DMR_GRANT_BROADCAST, true, false},       {DMR_GRANT_DATA, false, true},
    {DMR_GRANT_GROUP_DATA, true, true},       {DMR_GRANT_DATA_ITEMS, false, true},
    {DMR_GRANT_GROUP_DATA_ITEMS, true, true},
};
constexpr BitField lateEntryOrHiRate{29, 1};

// An emergency call can be the one that the radio's own position report makes the site set up.
void matchPositionReport(const DmrGrant& grant, DmrMsg* message) {
    const TrunkAddress source{hunt_GetNumberingScheme(), grant.source};
    if (dmrLoc_IsPendingTarget(source)) {
        message->destMatch = DMR_MATCH_GROUP;
    } else if (dmrLoc_IsRequester(source)) {
        dmrLoc_KeepGrant(grant);
    }
}

bool finishGrant(Blocks blocks, DmrGrant* fields, DmrMsg* message) {
    const bool appended = message->kind >= DMR_GRANT_VOICE_MBC;
    const uint32_t first = appended ? DMR_GRANT_VOICE_MBC : DMR_GRANT_VOICE;
    const GrantKind& kind = grantKinds[message->kind - first];
    const bool bit = baseLib_BitFieldRead(lateEntryOrHiRate, blocks);
    fields->lateEntry = bit && kind.isGroup && !kind.isData;
    fields->hiRate = bit && kind.isData;
    fields->isGroupCall = kind.isGroup;
    fields->isData = kind.isData;
    fields->isBroadcast = kind.kind == DMR_GRANT_BROADCAST ||
                          (kind.kind == DMR_GRANT_GROUP_VOICE && fields->target == DMR_ALL_UNITS);

    uint16_t number = fields->channel;
    if (appended && readAppendedChannel(blocks, fields)) {
        if (!rf_InRangeListA(fields->rxFrequencyHz) || !rf_InRangeListB(fields->txFrequencyHz)) {
            sysErr_Record(449, fields->rxFrequencyHz);
            return false;
        }
        number = fields->channelNumber;
    }
    uint16_t slots = fields->logicalSlot ? DMR_HANDLE_SLOT_2 : DMR_HANDLE_SLOT_1;
    if (fields->hiRate) slots = DMR_HANDLE_SLOT_1 | DMR_HANDLE_SLOT_2;
    fields->channelHandle = number | slots;

    match(message, fields->target, unitOrGroup(kind.isGroup), fields->source, DMR_ADDRESS_UNIT);
    if (fields->emergency && kind.isGroup) matchPositionReport(*fields, message);
    return true;
}

bool finishTiming(Blocks blocks, DmrChannelTiming* fields, DmrMsg*) {
    fields->timingOpcode = static_cast<uint8_t>(baseLib_BitFieldRead(timingOpcodeHigh, blocks) * 2 +
                                                baseLib_BitFieldRead(timingOpcodeLow, blocks));
    return true;
}

// These go out with their addresses exchanged.
void exchangeOfRequest(DmrExtFunction* fields) {
    constexpr uint16_t RADIO_CHECK = 0x00, ENABLE = 0x7E, INHIBIT = 0x7F;
    const uint16_t function = fields->function;
    if (function != RADIO_CHECK && function != ENABLE && function != INHIBIT) return;
    std::swap(fields->target, fields->source);
}
bool finishFunction(Blocks blocks, DmrExtFunction* fields, DmrMsg* message) {
    exchangeOfRequest(fields);
    return matchAny(blocks, fields, message);
}

// --- Sending

constexpr uint8_t FID_OF_FEATURES_10 = 0x10;

template <class Fields, const auto&... Layouts>
size_t encode(const DmrMsgRow& row, const void* record, std::span<uint8_t> blocks) {
    constexpr bool keepsFid =
        std::is_same_v<Fields, DmrRandRequest> || std::is_same_v<Fields, DmrMaint>;
    Fields fields = *static_cast<const Fields*>(record);
    fields.lastBlock = true;
    fields.protectFlag = false;
    fields.opcode = row.opcode;
    if (!keepsFid) fields.fid = row.features == DMR_FID_10 ? FID_OF_FEATURES_10 : 0;
    if constexpr (std::is_same_v<Fields, DmrNack>) fields.additionalInfo = true;
    if constexpr (std::is_same_v<Fields, DmrExtFunction>) exchangeOfRequest(&fields);
    baseLib_BitRecordWrite(headerBits, fields, blocks);
    (baseLib_BitRecordWrite(Layouts, fields, blocks), ...);
    return 1;
}

size_t encodeTiming(const DmrMsgRow& row, const void* record, std::span<uint8_t> blocks) {
    const uint8_t opcode = static_cast<const DmrChannelTiming*>(record)->timingOpcode;
    baseLib_BitFieldWrite(timingOpcodeHigh, opcode >> 1, blocks);
    baseLib_BitFieldWrite(timingOpcodeLow, opcode, blocks);
    return encode<DmrChannelTiming, timingBits>(row, record, blocks);
}

size_t encodeAckvit(const DmrMsgRow& row, const void* record, std::span<uint8_t> blocks) {
    const DmrAckvit& ackvit = *static_cast<const DmrAckvit*>(record);
    DmrRandRequest fields{};
    fields.target = ackvit.target;
    fields.source = ackvit.source;
    fields.proxyFlag = ackvit.serviceKindFlag;
    fields.serviceKind = DMR_SERVICE_SUPPLEMENTARY;
    return encode<DmrRandRequest, addressBits, randBits>(row, &fields, blocks);
}

template <class Fields, auto Finish, const auto&... Layouts>
constexpr DmrCodec received{sizeof(Fields), dmrMsg_Decode<Fields, Finish, headerBits, Layouts...>,
                            nullptr};
template <class Fields, const auto&... Layouts>
constexpr DmrCodec sent{sizeof(Fields), nullptr, encode<Fields, Layouts...>};
template <class Fields, auto Finish, const auto&... Layouts>
constexpr DmrCodec bothWays{sizeof(Fields), dmrMsg_Decode<Fields, Finish, headerBits, Layouts...>,
                            encode<Fields, Layouts...>};

constexpr DmrCodec grant = received<DmrGrant, finishGrant, addressBits, grantBits>;
constexpr DmrCodec move = received<DmrMove, finishMove, moveBits>;
constexpr DmrCodec ackReceived = received<DmrAck, matchAck, addressBits, ackBits>;
constexpr DmrCodec ackSent = sent<DmrAck, addressBits, ackBits>;

constexpr uint8_t STANDARD = DMR_FID_00 | DMR_FID_58;
constexpr uint8_t IN_CALL = DMR_ON_CONTROL | DMR_ON_PAYLOAD;
constexpr uint8_t RADIO_TO_RADIO = DMR_ON_PAYLOAD | DMR_ON_CONVENTIONAL;
constexpr DmrBitCheck FROM_SITE{32, 1, 0};
constexpr DmrBitCheck GRANT_APPENDED{17, 12, 0xFFF};
constexpr DmrBitCheck MOVE_APPENDED{45, 12, 0xFFF};

constexpr DmrMsgRow rows[] = {
    {DMR_UU_ANS_RSP, DMR_PDU_CSBK, 0x05, STANDARD, RADIO_TO_RADIO,
     bothWays<DmrVoiceAnswer, matchAny, addressBits, voiceAnswerBits>},
    {DMR_C_ALOHA, DMR_PDU_CSBK, 0x19, STANDARD, DMR_ON_CONTROL,
     received<DmrAloha, finishAloha, alohaBits>},
    {DMR_C_AHOY, DMR_PDU_CSBK, 0x1C, STANDARD, IN_CALL,
     received<DmrAhoy, matchByFlag<DmrAhoy, DMR_ADDRESS_UNIT>, addressBits, ahoyBits>},
    {DMR_NACK_RSP, DMR_PDU_CSBK, 0x26, STANDARD, DMR_ON_CONVENTIONAL,
     bothWays<DmrNack, matchReturned, addressBits, nackBits>},
    {DMR_C_BCAST, DMR_PDU_CSBK, 0x28, STANDARD, DMR_ON_CONTROL | DMR_ON_SECOND_SLOT,
     received<DmrBroadcast, finishBroadcast, broadcastBits>},
    {DMR_P_MAINT, DMR_PDU_CSBK, 0x2A, STANDARD, DMR_ON_PAYLOAD,
     sent<DmrMaint, addressBits, maintBits>},
    {DMR_P_CLEAR, DMR_PDU_CSBK, 0x2E, STANDARD, DMR_ON_PAYLOAD,
     received<DmrClear, matchByFlag<DmrClear, DMR_ADDRESS_ANY>, addressBits, clearBits>},
    {DMR_P_PROTECT, DMR_PDU_CSBK, 0x2F, STANDARD, DMR_ON_PAYLOAD,
     received<DmrProtect, matchByFlag<DmrProtect, DMR_ADDRESS_UNIT>, addressBits, protectBits>},

    {DMR_GRANT_VOICE, DMR_PDU_CSBK, 0x30, STANDARD, IN_CALL, grant},
    {DMR_GRANT_GROUP_VOICE, DMR_PDU_CSBK, 0x31, STANDARD, IN_CALL, grant},
    {DMR_GRANT_BROADCAST, DMR_PDU_CSBK, 0x32, STANDARD, IN_CALL, grant},
    {DMR_GRANT_DATA, DMR_PDU_CSBK, 0x33, STANDARD, IN_CALL, grant},
    {DMR_GRANT_GROUP_DATA, DMR_PDU_CSBK, 0x34, STANDARD, IN_CALL, grant},
    {DMR_GRANT_DATA_ITEMS, DMR_PDU_CSBK, 0x37, STANDARD, IN_CALL, grant},
    {DMR_GRANT_GROUP_DATA_ITEMS, DMR_PDU_CSBK, 0x38, STANDARD, IN_CALL, grant},

    {DMR_C_MOVE, DMR_PDU_CSBK, 0x39, STANDARD, DMR_ON_CONTROL, move},
    {DMR_C_MOVE_MBC, DMR_PDU_MBC, 0x39, STANDARD, DMR_ON_CONTROL, move, MOVE_APPENDED},
    {DMR_PREAMBLE, DMR_PDU_CSBK, 0x3D, STANDARD, RADIO_TO_RADIO,
     bothWays<DmrPreamble, matchByFlag<DmrPreamble, DMR_ADDRESS_UNIT>, addressBits, preambleBits>},
    {DMR_UU_V_REQ, DMR_PDU_CSBK, 0x04, STANDARD, RADIO_TO_RADIO,
     bothWays<DmrVoiceRequest, matchAny, addressBits, voiceRequestBits>},
    {DMR_C_ACKVIT,
     DMR_PDU_CSBK,
     0x1E,
     STANDARD,
     DMR_ON_CONTROL,
     {sizeof(DmrAckvit), nullptr, encodeAckvit}},
    {DMR_C_RAND, DMR_PDU_CSBK, 0x1F, STANDARD, IN_CALL,
     sent<DmrRandRequest, addressBits, randBits>},
    {DMR_C_ACKD, DMR_PDU_CSBK, 0x20, STANDARD, DMR_ON_CONTROL, ackReceived, FROM_SITE},
    {DMR_P_ACKD, DMR_PDU_CSBK, 0x22, STANDARD, DMR_ON_PAYLOAD, ackReceived, FROM_SITE},
    {DMR_C_ACKU, DMR_PDU_CSBK, 0x21, STANDARD, DMR_ON_CONTROL, ackSent},
    {DMR_P_ACKU, DMR_PDU_CSBK, 0x23, STANDARD, DMR_ON_PAYLOAD, ackSent},
    {DMR_BS_DWN_ACT, DMR_PDU_CSBK, 0x38, STANDARD, RADIO_TO_RADIO, sent<DmrWakeUp, wakeUpBits>},

    {DMR_GRANT_VOICE_MBC, DMR_PDU_MBC, 0x30, STANDARD, IN_CALL, grant, GRANT_APPENDED},
    {DMR_GRANT_GROUP_VOICE_MBC, DMR_PDU_MBC, 0x31, STANDARD, IN_CALL, grant, GRANT_APPENDED},
    {DMR_GRANT_BROADCAST_MBC, DMR_PDU_MBC, 0x32, STANDARD, IN_CALL, grant, GRANT_APPENDED},
    {DMR_GRANT_DATA_MBC, DMR_PDU_MBC, 0x33, STANDARD, IN_CALL, grant, GRANT_APPENDED},
    {DMR_GRANT_GROUP_DATA_MBC, DMR_PDU_MBC, 0x34, STANDARD, IN_CALL, grant, GRANT_APPENDED},
    {DMR_GRANT_DATA_ITEMS_MBC, DMR_PDU_MBC, 0x37, STANDARD, IN_CALL, grant, GRANT_APPENDED},
    {DMR_GRANT_GROUP_DATA_ITEMS_MBC, DMR_PDU_MBC, 0x38, STANDARD, IN_CALL, grant, GRANT_APPENDED},

    {DMR_CALL_ALERT, DMR_PDU_CSBK, 0x1F, DMR_FID_10, DMR_ON_CONVENTIONAL,
     bothWays<DmrAddressed, matchAny, addressBits>},
    {DMR_ACK_RSP, DMR_PDU_CSBK, 0x20, DMR_FID_10, DMR_ON_CONVENTIONAL,
     bothWays<DmrAckRsp, matchAny, addressBits, ackRspBits>},
    {DMR_EMERGENCY_ALARM, DMR_PDU_CSBK, 0x27, DMR_FID_10, DMR_ON_CONVENTIONAL,
     bothWays<DmrEmergencyAlarm, matchAny, addressBits, alertBits>},
    {DMR_REMOTE_MONITOR, DMR_PDU_CSBK, 0x1D, DMR_FID_10, DMR_ON_CONVENTIONAL,
     bothWays<DmrRemoteMonitor, matchReturnedUnit, addressBits, monitorBits>},
    {DMR_EXT_FNCT, DMR_PDU_CSBK, 0x24, DMR_FID_10, DMR_ON_CONVENTIONAL,
     bothWays<DmrExtFunction, finishFunction, addressBits, functionBits>},
    {DMR_CT_CSBK,
     DMR_PDU_CSBK,
     0x07,
     DMR_FID_00,
     DMR_ON_CONVENTIONAL,
     {sizeof(DmrChannelTiming),
      dmrMsg_Decode<DmrChannelTiming, finishTiming, headerBits, timingBits>, encodeTiming}},
};

}  // namespace

constinit const std::span<const DmrMsgRow> dmrCsbk_rows = rows;
