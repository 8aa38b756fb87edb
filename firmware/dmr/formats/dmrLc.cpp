#include "dmr/formats/dmrLc.h"

#include <algorithm>

#include "dmr/formats/dmrCodes.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/sysErr.h"

namespace {

constexpr BitMember<DmrLcHeader> headerBits[] = {
    {1, &DmrLcHeader::protectFlag}, {3, 8, &DmrLcHeader::flco}, {9, 16, &DmrLcHeader::fid}};
constexpr BitMember<DmrLcVoiceUser> voiceBits[] = {{17, 24, &DmrLcVoiceUser::serviceOptions},
                                                   {25, 48, &DmrLcVoiceUser::target},
                                                   {49, 72, &DmrLcVoiceUser::source}};
constexpr BitMember<DmrLcGpsInfo> gpsInfoBits[] = {{21, 23, &DmrLcGpsInfo::positionError},
                                                   {24, 48, &DmrLcGpsInfo::longitude},
                                                   {49, 72, &DmrLcGpsInfo::latitude}};
constexpr BitMember<DmrLcGrant> grantBits[] = {
    {17, 28, &DmrLcGrant::channel},  {29, &DmrLcGrant::logicalSlot}, {30, &DmrLcGrant::lateEntry},
    {30, &DmrLcGrant::hiRate},       {31, &DmrLcGrant::offset},      {32, &DmrLcGrant::emergency},
    {33, 56, &DmrLcGrant::talkgroup}};
constexpr BitMember<DmrLcAlias> aliasBits[] = {{17, 18, &DmrLcAlias::aliasFormat},
                                               {19, 23, &DmrLcAlias::aliasLength},
                                               {24, &DmrLcAlias::firstBit}};

constexpr BitMember<DmrLcPosition> positionA1Bits[] = {
    {17, 18, &DmrLcPosition::part},       {19, &DmrLcPosition::valid},
    {20, &DmrLcPosition::north},          {21, 27, &DmrLcPosition::latDegrees},
    {28, 33, &DmrLcPosition::latMinutes}, {34, 43, &DmrLcPosition::latFraction},
    {44, &DmrLcPosition::east},           {45, 52, &DmrLcPosition::lonDegrees},
    {53, 58, &DmrLcPosition::lonMinutes}, {59, 68, &DmrLcPosition::lonFraction}};
constexpr BitMember<DmrLcPosition> positionA2Bits[] = {{17, 18, &DmrLcPosition::part},
                                                       {19, &DmrLcPosition::valid},
                                                       {20, 28, &DmrLcPosition::course},
                                                       {29, 36, &DmrLcPosition::speed}};
constexpr BitMember<DmrLcPosition> position1Bits[] = {
    {17, 17, &DmrLcPosition::part},        {18, &DmrLcPosition::valueA},
    {19, &DmrLcPosition::valid},           {20, &DmrLcPosition::valueB},
    {21, &DmrLcPosition::north},           {22, &DmrLcPosition::east},
    {23, 29, &DmrLcPosition::latDegrees},  {30, 35, &DmrLcPosition::latMinutes},
    {36, 46, &DmrLcPosition::latFraction}, {47, 54, &DmrLcPosition::lonDegrees},
    {55, 60, &DmrLcPosition::lonMinutes},  {61, 71, &DmrLcPosition::lonFraction}};
constexpr BitMember<DmrLcPosition> position2Bits[] = {{17, 17, &DmrLcPosition::part},
                                                      {18, &DmrLcPosition::valueA},
                                                      {19, &DmrLcPosition::valid},
                                                      {20, &DmrLcPosition::valueB},
                                                      {21, 26, &DmrLcPosition::directionCode},
                                                      {27, 33, &DmrLcPosition::speed},
                                                      {34, 39, &DmrLcPosition::levelCode}};
constexpr BitMember<DmrLcPosition> positionB2Bits[] = {
    {40, 43, &DmrLcPosition::valueC}, {44, 47, &DmrLcPosition::valueD},
    {48, 52, &DmrLcPosition::valueE}, {53, &DmrLcPosition::hasExtras},
    {54, &DmrLcPosition::notOwn},     {55, 56, &DmrLcPosition::ageClass},
    {57, 66, &DmrLcPosition::valueH}};
constexpr BitMember<DmrLcPosition> positionC2Bits[] = {{40, &DmrLcPosition::notOwn},
                                                       {41, 48, &DmrLcPosition::altitude},
                                                       {49, 50, &DmrLcPosition::ageClass},
                                                       {53, 62, &DmrLcPosition::valueG},
                                                       {63, 72, &DmrLcPosition::valueH}};
constexpr BitMember<DmrLcPosition> positionD2Bits[] = {  // only sent
    {17, 17, &DmrLcPosition::part},      {18, &DmrLcPosition::valueA},
    {19, &DmrLcPosition::valid},         {20, &DmrLcPosition::valueB},
    {21, 29, &DmrLcPosition::course},    {30, 36, &DmrLcPosition::speed},
    {37, 42, &DmrLcPosition::levelCode}, {43, &DmrLcPosition::notOwn},
    {44, 51, &DmrLcPosition::altitude},  {52, 53, &DmrLcPosition::ageClass},
    {54, 63, &DmrLcPosition::valueG},    {64, 72, &DmrLcPosition::valueH}};

constexpr BitMember<DmrPrivacyHeader> privacyBits[] = {
    {3, &DmrPrivacyHeader::group},
    {6, 8, &DmrPrivacyHeader::algorithm},
    {9, 16, &DmrPrivacyHeader::fid},
    {17, 24, &DmrPrivacyHeader::keyId},
    {25, 56, &DmrPrivacyHeader::initialisationValue},
    {57, 80, &DmrPrivacyHeader::target}};

constexpr uint8_t PRIVACY_FID = 0x10;

// --- What a message is, and whom it means

using Octets = std::span<const uint8_t>;

DmrAddressKind unitOrGroup(bool isGroup) { return isGroup ? DMR_ADDRESS_GROUP : DMR_ADDRESS_UNIT; }

template <bool IsGroup>
bool matchVoice(Octets, DmrLcVoiceUser* lc, DmrMsg* message) {
    message->destMatch = dmrMsg_FilterAddress(
        {.address = lc->target, .kind = unitOrGroup(IsGroup), .isDestination = true});
    message->srcMatch = dmrMsg_FilterAddress({.address = lc->source, .kind = DMR_ADDRESS_UNIT});
    return true;
}
bool matchGrant(Octets, DmrLcGrant* lc, DmrMsg* message) {
    message->destMatch = dmrMsg_FilterAddress(
        {.address = lc->talkgroup, .kind = DMR_ADDRESS_ANY, .isDestination = true});
    return true;
}
bool matchNobody(Octets, const DmrLcHeader*, const DmrMsg*) { return true; }

constexpr size_t PAYLOAD = 2;
constexpr size_t ALIAS_IN_HEADER = 3;
bool readPayload(Octets octets, DmrLcPayload* lc, DmrMsg*) {
    std::copy(octets.begin() + PAYLOAD, octets.end(), lc->payload);
    return true;
}
bool readAliasHeader(Octets octets, DmrLcAlias* lc, DmrMsg*) {
    std::copy(octets.begin() + ALIAS_IN_HEADER, octets.end(), lc->octets);
    return true;
}
bool readAliasBlock(Octets octets, DmrLcAlias* lc, DmrMsg*) {
    std::copy(octets.begin() + PAYLOAD, octets.end(), lc->octets);
    return true;
}

struct LcRow {
    uint8_t features;  // DmrFeatures
    uint8_t flco;
    DmrBitCheck check;
    DmrLcKind kind;
    size_t fieldsSize;
    bool (*decode)(Octets octets, DmrMsg* message);
};
template <class Fields, auto Finish, const auto&... Layouts>
constexpr LcRow row(uint8_t features, uint8_t flco, DmrLcKind kind, DmrBitCheck check = {}) {
    return {features, flco,           check,
            kind,     sizeof(Fields), dmrMsg_Decode<Fields, Finish, headerBits, Layouts...>};
}

constexpr uint8_t STANDARD = DMR_FID_00 | DMR_FID_58;
constexpr DmrBitCheck A1{17, 2, 0}, A2{17, 2, 1}, PART_1{17, 1, 0}, PART_2{17, 1, 1};

constexpr auto groupVoice = row<DmrLcVoiceUser, matchVoice<true>, voiceBits>;
constexpr auto unitVoice = row<DmrLcVoiceUser, matchVoice<false>, voiceBits>;
constexpr auto position1 = row<DmrLcPosition, matchNobody, position1Bits>;
constexpr auto grant = row<DmrLcGrant, matchGrant, grantBits>;
constexpr auto aliasBlock = row<DmrLcAlias, readAliasBlock>;

constexpr LcRow rows[] = {
    groupVoice(STANDARD, 0x00, DMR_LC_GROUP_VOICE, {}),
    unitVoice(STANDARD, 0x03, DMR_LC_UNIT_VOICE, {}),
    groupVoice(DMR_FID_10, 0x00, DMR_LC_GROUP_VOICE_10, {}),
    unitVoice(DMR_FID_10, 0x03, DMR_LC_UNIT_VOICE_10, {}),
    row<DmrLcPosition, matchNobody, positionA1Bits>(DMR_FID_58, 0x04, DMR_LC_POSITION_A1, A1),
    row<DmrLcPosition, matchNobody, positionA2Bits>(DMR_FID_58, 0x04, DMR_LC_POSITION_A2, A2),
    position1(DMR_FID_58, 0x05, DMR_LC_POSITION_B1, PART_1),
    row<DmrLcPosition, matchNobody, position2Bits, positionB2Bits>(DMR_FID_58, 0x05,
                                                                   DMR_LC_POSITION_B2, PART_2),
    position1(DMR_FID_58, 0x06, DMR_LC_POSITION_C1, PART_1),
    row<DmrLcPosition, matchNobody, position2Bits, positionC2Bits>(DMR_FID_58, 0x06,
                                                                   DMR_LC_POSITION_C2, PART_2),
    row<DmrLcPayload, readPayload>(DMR_FID_58, 0x08, DMR_LC_PAYLOAD),
    row<DmrLcGpsInfo, matchNobody, gpsInfoBits>(DMR_FID_00, 0x08, DMR_LC_GPS_INFO),
    grant(DMR_FID_58, 0x31, DMR_LC_GRANT_GROUP_VOICE, {}),
    grant(DMR_FID_58, 0x32, DMR_LC_GRANT_BROADCAST, {}),
    grant(DMR_FID_58, 0x34, DMR_LC_GRANT_GROUP_DATA, {}),
    row<DmrLcAlias, readAliasHeader, aliasBits>(DMR_FID_00, 0x04, DMR_LC_ALIAS_HEADER),
    aliasBlock(DMR_FID_00, 0x05, DMR_LC_ALIAS_BLOCK, {}),
    aliasBlock(DMR_FID_00, 0x06, DMR_LC_ALIAS_BLOCK, {}),
    aliasBlock(DMR_FID_00, 0x07, DMR_LC_ALIAS_BLOCK, {}),
};

template <const auto&... Layouts, class Fields>
DmrLcOctets build(const Fields& lc) {
    DmrLcOctets octets{};
    baseLib_BitRecordWrite(headerBits, lc, octets);
    (baseLib_BitRecordWrite(Layouts, lc, octets), ...);
    return octets;
}

// --- Short link control: the 28 bits stand at the end of four octets

constexpr BitField slco{4, 4};
constexpr BitMember<DmrShortLc> nullBits[] = {{9, 32, &DmrShortLc::nullData}};
constexpr BitMember<DmrShortLc> activityBits[] = {{9, 12, &DmrShortLc::activity1},
                                                  {13, 16, &DmrShortLc::activity2},
                                                  {17, 24, &DmrShortLc::hash1},
                                                  {25, 32, &DmrShortLc::hash2}};
constexpr BitMember<DmrShortLc> systemBits[] = {{9, 22, &DmrShortLc::systemCode},
                                                {23, &DmrShortLc::registrationRequired},
                                                {24, 32, &DmrShortLc::slotCounter}};
constexpr BitMember<DmrShortLc> slc12Bits[] = {{20, &DmrShortLc::flag},
                                               {21, 32, &DmrShortLc::value12}};

}  // namespace

bool dmrLc_Parse(std::span<const uint8_t, DMR_LC_SIZE> octets, DmrMsg** out) {
    *out = nullptr;
    DmrLcHeader header;
    baseLib_BitRecordRead(headerBits, octets, &header);
    const DmrFeatures features = dmrMsg_FeaturesOf(header.fid);
    for (const LcRow& r : rows) {
        if (!(r.features & features) || r.flco != header.flco) continue;
        if (!dmrMsg_CheckField(octets, r.check)) continue;
        *out = dmrMsg_New(r.kind, r.fieldsSize);
        return r.decode(octets, *out);
    }
    return false;
}

DmrLcVoiceUser dmrLc_VoiceUser(bool toGroup, bool encrypted, uint8_t serviceOptions,
                               uint32_t target, uint32_t source) {
    constexpr uint8_t FLCO_GROUP = 0, FLCO_UNIT = 3;
    DmrLcVoiceUser lc{{.flco = toGroup ? FLCO_GROUP : FLCO_UNIT}, serviceOptions, target, source};
    if (encrypted) {
        lc.fid = PRIVACY_FID;
        lc.serviceOptions |= DMR_OPTION_PRIVACY;
    }
    return lc;
}

DmrLcOctets dmrLc_BuildVoiceUser(const DmrLcVoiceUser& lc) { return build<voiceBits>(lc); }
DmrLcOctets dmrLc_BuildGpsInfo(const DmrLcGpsInfo& lc) { return build<gpsInfoBits>(lc); }

BoundedList<DmrLcOctets, 2> dmrLc_BuildPosition(const DmrPosReport& report) {
    DmrLcPosition first{{.fid = DMR_MAKER_FID}, report, 0};
    DmrLcPosition second{{.fid = DMR_MAKER_FID}, report, 1};
    switch (report.format) {
        case DMR_POS_NMEA:
            first.flco = second.flco = 0x04;
            first.latFraction /= 10;
            first.lonFraction /= 10;
            second.speed = static_cast<uint8_t>(report.speed * 1852 / 1000);  // km/h
            return {{build<positionA1Bits>(first), build<positionA2Bits>(second)}, 2};
        case DMR_POS_COARSE:
            first.flco = second.flco = 0x05;
            return {{build<position1Bits>(first), build<position2Bits, positionB2Bits>(second)}, 2};
        case DMR_POS_ALTITUDE:
            first.flco = second.flco = 0x06;
            return {{build<position1Bits>(first), build<position2Bits, positionC2Bits>(second)}, 2};
        case DMR_POS_FINE:  // a link control has no room for all of it
            first.flco = second.flco = 0x07;
            first.latFraction /= 5;
            first.lonFraction /= 5;
            second.valueH = std::min<uint16_t>(report.valueH, 511);
            return {{build<position1Bits>(first), build<positionD2Bits>(second)}, 2};
        case DMR_POS_GPS_INFO:
            return {{dmrLc_BuildGpsInfo({{.flco = 0x08},
                                         report.positionErrorCode,
                                         report.longitude25,
                                         report.latitude24})},
                    1};
    }
    sysErr_Record(310, report.format);
    return {};
}

DmrLcOctets dmrLc_BuildPayload(const DmrLcPayload& lc) {
    DmrLcOctets octets = build(lc);
    std::copy(std::begin(lc.payload), std::end(lc.payload), octets.begin() + PAYLOAD);
    return octets;
}
DmrLcOctets dmrLc_BuildAliasHeader(const DmrLcAlias& lc) {
    DmrLcOctets octets = build<aliasBits>(lc);
    std::copy_n(lc.octets, DMR_LC_SIZE - ALIAS_IN_HEADER, octets.begin() + ALIAS_IN_HEADER);
    return octets;
}
DmrLcOctets dmrLc_BuildAliasBlock(const DmrLcAlias& lc) {
    DmrLcOctets octets = build(lc);
    std::copy(std::begin(lc.octets), std::end(lc.octets), octets.begin() + PAYLOAD);
    return octets;
}

std::array<uint8_t, DMR_PI_SIZE> dmrPi_Build(const DmrPrivacyHeader& header) {
    std::array<uint8_t, DMR_PI_SIZE> octets{};
    DmrPrivacyHeader sent = header;
    sent.fid = PRIVACY_FID;
    baseLib_BitRecordWrite(privacyBits, sent, octets);
    return octets;
}
bool dmrPi_Parse(const uint8_t (&octets)[DMR_PI_SIZE], DmrMsg** out) {
    *out = nullptr;
    DmrPrivacyHeader header;
    baseLib_BitRecordRead(privacyBits, octets, &header);
    if (header.fid != PRIVACY_FID) return false;
    *out = dmrMsg_New(0, sizeof header);
    *static_cast<DmrPrivacyHeader*>((*out)->fields) = header;
    (*out)->destMatch = dmrMsg_FilterAddress(
        {.address = header.target, .kind = unitOrGroup(header.group), .isDestination = true});
    return true;
}

bool dmrSlc_Parse(const uint8_t (&octets)[DMR_SLC_SIZE], DmrShortLc* out) {
    *out = {};
    switch (baseLib_BitFieldRead(slco, octets)) {
        case 0:
            out->slcKind = DMR_SLC_NULL;
            baseLib_BitRecordRead(nullBits, octets, out);
            return true;
        case 1:
            out->slcKind = DMR_SLC_ACTIVITY;
            baseLib_BitRecordRead(activityBits, octets, out);
            out->hashMatch = dmrAddr_HashMatch(out->hash1, out->hash2);
            return true;
        case 2:
        case 3:
            out->slcKind = baseLib_BitFieldRead(slco, octets) == 2 ? DMR_SLC_CONTROL_CHANNEL
                                                                   : DMR_SLC_PAYLOAD_CHANNEL;
            baseLib_BitRecordRead(systemBits, octets, out);
            out->systemCode = static_cast<uint16_t>(out->systemCode << 2);
            return true;
        case 12:
            out->slcKind = DMR_SLC_12;
            baseLib_BitRecordRead(slc12Bits, octets, out);
            return true;
    }
    return false;
}

uint8_t dmrAddr_Hash8(uint32_t address) {
    constexpr uint8_t POLYNOMIAL = 0x07;
    if (address > 0xFFFFFF) sysErr_Record(61, address);
    const Be32 octets = address;
    return baseLib_Crc8(octets.bytes + 1, 3, POLYNOMIAL, 0, 0);
}

uint8_t dmrAddr_HashMatch(uint8_t hash1, uint8_t hash2) {
    const DmrIdentity& identity = dmrMsg_ConventionalIdentity();
    const uint8_t own = dmrAddr_Hash8(identity.ownAddress);
    const uint8_t group = dmrAddr_Hash8(identity.groupAddress);
    uint8_t match = 0;
    if (hash1 == own) match |= 1;
    if (hash1 == group) match |= 2;
    if (hash2 == own) match |= 8;
    if (hash2 == group) match |= 16;
    return match;
}
