#include "dmr/calls/dmrRequests.h"

#include "dmr/calls/dmrAppended.h"
#include "dmr/calls/dmrCall.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/mac/dmrMac.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntCallEvents.h"

namespace {

// --- Options

constexpr uint8_t DATA_HI_RATE = 0x08, DATA_SEVERAL_ITEMS = 0x04;
constexpr uint8_t STATUS_TO_GROUP = 0x40;

bool areValid(uint16_t callFlags, int error) {
    constexpr uint16_t NOT_IN_DMR = TRUNK_FLAG_KEYED | TRUNK_FLAG_DURING_EMERGENCY |
                                    TRUNK_FLAG_INCLUDE | TRUNK_FLAG_ALERT_LEVEL;
    if (callFlags & NOT_IN_DMR) sysErr_Record(error, callFlags);
    return !(callFlags & NOT_IN_DMR);
}

// An emergency has no priority beside it.
uint8_t urgencyOf(uint16_t callFlags, uint8_t emergencyBit) {
    return callFlags & TRUNK_FLAG_EMERGENCY ? emergencyBit : callFlags & TRUNK_FLAG_PRIORITY;
}

uint8_t broadcastOf(uint16_t callFlags, int error) {
    const bool toGroup = callFlags & TRUNK_FLAG_GROUP;
    const bool broadcast = callFlags & TRUNK_FLAG_BROADCAST;
    if (broadcast && !toGroup) sysErr_Record(error, callFlags);
    return (broadcast && toGroup) || (callFlags & TRUNK_FLAG_ALL) ? DMR_REQUEST_BROADCAST : 0;
}

uint8_t dmrReq_VoiceOptions(uint16_t callFlags) {
    if (!areValid(callFlags, 97)) return 0;
    return urgencyOf(callFlags, DMR_REQUEST_EMERGENCY) | broadcastOf(callFlags, 115);
}

uint8_t dmrReq_DataOptions(uint16_t callFlags) {
    if (!areValid(callFlags, 139)) return 0;
    uint8_t options = urgencyOf(callFlags, DMR_REQUEST_EMERGENCY);
    if (callFlags & TRUNK_FLAG_DATA_OPTION) options |= DATA_HI_RATE;
    if (dmrSys_ProtocolLevel() > 2) options |= DATA_SEVERAL_ITEMS;
    return options;
}

// The three octets of options differ in their emergency bit, and in what their bit 3 means.
uint16_t flagsOf(uint8_t options, uint8_t emergencyBit, uint16_t flagsOfBit3) {
    uint16_t callFlags = options & DMR_REQUEST_PRIORITY;
    if (options & emergencyBit) callFlags |= TRUNK_FLAG_EMERGENCY;
    if (options & DMR_REQUEST_BROADCAST) callFlags |= flagsOfBit3;
    return callFlags;
}
constexpr uint16_t BROADCAST = TRUNK_FLAG_GROUP | TRUNK_FLAG_BROADCAST;

uint8_t diversionKinds(uint8_t diversionOptions) {
    constexpr struct {
        uint8_t kind;
        uint8_t bit;
    } kinds[] = {{DIVERT_SPEECH, 8}, {DIVERT_DATA, 4}, {DIVERT_TEXTS, 2}, {DIVERT_STATUSES, 1}};
    uint8_t options = 0;
    for (const auto& row : kinds) {
        if (diversionOptions & row.kind) options |= row.bit;
    }
    return options;
}

// --- Parties

// True: the party's address takes two appended blocks.
bool dmrReq_ProxyFlag(const TrunkAddressBlock& party) {
    constexpr uint8_t DIGITS_OF_BLOCK = 20;
    switch (party.form) {
        case TRUNK_FORM_PSTN:
        case TRUNK_FORM_PABX:
            return dmrItem_SentDigits(party) > DIGITS_OF_BLOCK;
        case TRUNK_FORM_IP:
            return party.ip.isV6;
        case TRUNK_FORM_ADDRESS:
        case TRUNK_FORM_UNNAMED:
            return false;
        case TRUNK_FORM_NONE:
        case TRUNK_FORM_EXTENSION:
        case TRUNK_FORM_ANONYMOUS:
            sysErr_Record(631, party.form);
            break;
    }
    return false;
}

bool isToMany(uint16_t callFlags) { return callFlags & (TRUNK_FLAG_GROUP | TRUNK_FLAG_ALL); }
bool isToMany(const TrunkAddressBlock& party, uint16_t callFlags) {
    return party.form == TRUNK_FORM_ADDRESS ? isToMany(callFlags) : callFlags & TRUNK_FLAG_ALL;
}

DmrRandRequest request(DmrServiceKind kind, uint32_t target, uint8_t options = 0) {
    DmrRandRequest built{};
    built.serviceKind = kind;
    built.target = target;
    built.source = dmrCall_OwnUnit();
    built.serviceOptions = options;
    return built;
}

DmrRandRequest requestTo(const TrunkAddressBlock& party, uint16_t callFlags, DmrServiceKind kind,
                         uint8_t options = 0) {
    uint32_t target = party.address.value;
    if (party.form != TRUNK_FORM_ADDRESS) target = dmrReq_GatewayTarget(party.form, callFlags);
    if (callFlags & TRUNK_FLAG_ALL) target = dmrReq_AllUnits();
    DmrRandRequest built = request(kind, target, options);
    built.proxyFlag = dmrReq_ProxyFlag(party);
    return built;
}

// Its seven bits are spread over two fields.
DmrRandRequest withStatus(DmrRandRequest built, uint8_t status) {
    built.serviceOptions |= status >> 2 & 0x1F;
    built.appendedBlocks = status & 3;
    return built;
}

}  // namespace

uint32_t dmrReq_AllUnits() {
    return dmrSys_ProtocolLevel() > 1 ? DMR_ALL_UNITS : DMR_GATEWAY_OLD_GROUP;
}

uint32_t dmrReq_GatewayTarget(TrunkForm form, uint16_t callFlags) {
    switch (form) {
        case TRUNK_FORM_ADDRESS:
            if (callFlags & TRUNK_FLAG_ALL) return dmrReq_AllUnits();
            return callFlags & TRUNK_FLAG_GROUP ? DMR_GATEWAY_GROUP : DMR_GATEWAY_UNIT;
        case TRUNK_FORM_PSTN:
            return DMR_GATEWAY_PSTN;
        case TRUNK_FORM_PABX:
            return DMR_GATEWAY_PABX;
        case TRUNK_FORM_IP:
            return DMR_GATEWAY_IP;
        case TRUNK_FORM_NONE:
        case TRUNK_FORM_UNNAMED:
        case TRUNK_FORM_EXTENSION:
        case TRUNK_FORM_ANONYMOUS:
            sysErr_Record(372, form);
            break;
    }
    return DMR_GATEWAY_UNIT;
}

// The call manager's note that PTT is still down says nothing about the call.
DmrRandRequest dmrReq_BuildVoice(const CallSetupRequest& call) {
    constexpr uint8_t AMBIENT_LISTENING = 2;
    const uint16_t flags = call.callFlags & ~TRUNK_FLAG_KEYED;
    const DmrServiceKind kind = isToMany(flags) ? DMR_SERVICE_GROUP_VOICE : DMR_SERVICE_VOICE;
    DmrRandRequest built = requestTo(call.calledAddress, flags, kind, dmrReq_VoiceOptions(flags));
    if (flags & TRUNK_FLAG_GUARDED) built.appendedBlocks = AMBIENT_LISTENING;
    return built;
}

DmrRandRequest dmrReq_BuildPacketData(const CallSetupRequest& call) {
    const uint16_t flags = call.callFlags;
    const DmrServiceKind kind = isToMany(flags) ? DMR_SERVICE_GROUP_DATA : DMR_SERVICE_DATA;
    return requestTo(call.calledAddress, flags, kind, dmrReq_DataOptions(flags));
}

DmrRandRequest dmrReq_BuildDiversion(const ServiceRequest& diversion) {
    const uint8_t kinds = diversionKinds(diversion.serviceOptions);
    if (diversion.noAddress) {
        const uint32_t site = dmrSys_ProtocolLevel() > 2 ? DMR_GATEWAY_SITE : DMR_GATEWAY_DIVERSION;
        return request(DMR_SERVICE_DIVERSION, site, kinds);
    }
    const uint32_t gateway =
        dmrReq_GatewayTarget(diversion.calledAddress.form, diversion.callFlags);
    DmrRandRequest built = request(DMR_SERVICE_DIVERSION, gateway, kinds | DMR_DIVERSION_SET);
    built.proxyFlag = dmrReq_ProxyFlag(diversion.calledAddress);
    return built;
}

DmrRandRequest dmrReq_BuildDiversionCancel(uint8_t diversionOptions) {
    return request(DMR_SERVICE_DIVERSION, DMR_GATEWAY_DIVERSION, diversionKinds(diversionOptions));
}

DmrRandRequest dmrReq_BuildStatusData(const TrunkAddressBlock& party, uint16_t callFlags) {
    const bool toMany = isToMany(party, callFlags);
    return requestTo(party, callFlags,
                     toMany ? DMR_SERVICE_GROUP_SHORT_DATA : DMR_SERVICE_SHORT_DATA);
}

DmrRandRequest dmrReq_BuildShortData(const TrunkAddressBlock& party, uint16_t callFlags,
                                     uint32_t dataType) {
    DmrRandRequest built = dmrReq_BuildStatusData(party, callFlags);
    const bool isIdentity = dataType >= TRUNK_DATA_BOARD_NAME && dataType <= TRUNK_DATA_VERSION;
    if (built.target == 0 && isIdentity) built.target = DMR_GATEWAY_IDENTITY;
    return built;
}

DmrRandRequest dmrReq_BuildPolling(const AddressedDataRequest& poll) {
    constexpr struct {
        TrunkDataType dataType;
        DmrUdtFormat format;
    } formats[] = {
        {TRUNK_DATA_DIGITS, DMR_UDT_DIGITS},
        {TRUNK_DATA_TEXT_7, DMR_UDT_TEXT_7},
        {TRUNK_DATA_TEXT_8, DMR_UDT_TEXT_8},
        {TRUNK_DATA_TEXT_16, DMR_UDT_TEXT_16},
        {TRUNK_DATA_BINARY, DMR_UDT_BITS},
        {TRUNK_DATA_NMEA, DMR_UDT_POSITION},
        {TRUNK_DATA_IP_ADDRESS, DMR_UDT_IP_ADDRESS},
        {TRUNK_DATA_ADDRESSES, DMR_UDT_ADDRESSES},
        {TRUNK_DATA_POSITION_COARSE, DMR_UDT_OWN},
        {TRUNK_DATA_NAMED_ADDRESS, DMR_UDT_ADDRESS_AND_TEXT},
    };
    for (const auto& row : formats) {
        if (row.dataType != poll.dataType) continue;
        return request(DMR_SERVICE_POLL, poll.address.value, row.format);
    }
    sysErr_Record(675, poll.dataType);
    return request(DMR_SERVICE_POLL, poll.address.value, DMR_UDT_POSITION);
}

DmrRandRequest dmrReq_BuildStatusTransport(const TrunkAddressBlock& party, uint16_t callFlags,
                                           uint8_t status) {
    const uint8_t options = isToMany(party, callFlags) ? STATUS_TO_GROUP : 0;
    return withStatus(requestTo(party, callFlags, DMR_SERVICE_STATUS, options), status);
}

DmrRandRequest dmrReq_BuildConfiguredStatus(const StoredAddressRequest& callBack) {
    return withStatus(request(DMR_SERVICE_STATUS, callBack.address.value),
                      callBack.useDialledAddress ? dmrTrunkCfg_StatusB() : dmrTrunkCfg_StatusA());
}

DmrRandRequest dmrReq_BuildMakerFunction(uint32_t function, uint32_t address) {
    DmrRandRequest built = request(DMR_SERVICE_MAKER, address);
    built.fid = DMR_MAKER_FID;
    if (function <= GAS_NAMED_GROUP) {
        built.serviceOptions = static_cast<uint8_t>((DMR_MAKER_SETS_GROUPS + function) << 2);
    }
    return built;
}

DmrRandRequest dmrReq_BuildKind14(bool withList, uint32_t group) {
    constexpr uint8_t REGISTERS = 1;
    DmrRandRequest built =
        request(DMR_SERVICE_REGISTRATION, withList ? DMR_GATEWAY_ATTACHMENT : group, REGISTERS);
    built.reserved = withList ? 2 : 1;
    return built;
}

DmrRandRequest dmrReq_BuildSystemRequest(bool option) {
    return request(DMR_SERVICE_REGISTRATION, hunt_GetCurrentSystemNumber(), option ? 0x11 : 0x10);
}

DmrRandRequest dmrReq_BuildAnswer(bool declines, uint32_t caller) {
    constexpr uint8_t DECLINED = 2;
    DmrRandRequest built = request(DMR_SERVICE_ANSWER, caller);
    if (declines) built.appendedBlocks = DECLINED;
    return built;
}

DmrRandRequest dmrReq_BuildCancel(uint32_t address) { return request(DMR_SERVICE_CANCEL, address); }

uint8_t dmrReq_LcOptions(uint16_t callFlags) {
    if (!areValid(callFlags, 55)) return 0;
    return urgencyOf(callFlags, DMR_OPTION_EMERGENCY) | broadcastOf(callFlags, 73);
}

uint16_t dmrReq_OptionsFromAhoy(const DmrAhoy& ahoy) {
    return flagsOf(ahoy.serviceOptions, DMR_REQUEST_EMERGENCY, BROADCAST) |
           (ahoy.ambientListening ? TRUNK_FLAG_GUARDED : 0);
}
uint16_t dmrReq_OptionsFromLc(uint8_t serviceOptions) {
    return flagsOf(serviceOptions, DMR_OPTION_EMERGENCY, BROADCAST);
}
uint16_t dmrReq_OptionsFromDataOptions(uint8_t serviceOptions) {
    return flagsOf(serviceOptions, DMR_REQUEST_EMERGENCY, TRUNK_FLAG_DATA_OPTION);
}
uint16_t dmrReq_OptionsFromGrant(const DmrGrant& grant) {
    uint16_t callFlags = grant.emergency ? TRUNK_FLAG_EMERGENCY : 0;
    if (grant.isBroadcast) callFlags |= BROADCAST;
    if (grant.isGroupCall) callFlags |= TRUNK_FLAG_GROUP;
    if (grant.isGroupCall && grant.target == dmrReq_AllUnits()) callFlags |= TRUNK_FLAG_ALL;
    return callFlags;
}

TermRequestClass dmrReq_ServiceCode(uint8_t serviceKind) {
    constexpr struct {
        DmrServiceKind kind;
        TermRequestClass code;
    } codes[] = {
        {DMR_SERVICE_VOICE, TERM_CLASS_CALL},
        {DMR_SERVICE_GROUP_VOICE, TERM_CLASS_CALL},
        {DMR_SERVICE_DATA, TERM_CLASS_DATA_CALL},
        {DMR_SERVICE_GROUP_DATA, TERM_CLASS_DATA_CALL},
        {DMR_SERVICE_SHORT_DATA, TERM_CLASS_SHORT_DATA},
        {DMR_SERVICE_GROUP_SHORT_DATA, TERM_CLASS_SHORT_DATA},
        {DMR_SERVICE_POLL, TERM_CLASS_POLL},
        {DMR_SERVICE_STATUS, TERM_CLASS_STATUS},
        {DMR_SERVICE_DIVERSION, TERM_CLASS_DIVERSION},
        {DMR_SERVICE_ANSWER, TERM_CLASS_ANSWER},
        {DMR_SERVICE_MAKER, TERM_CLASS_MAKER},
        {DMR_SERVICE_REGISTRATION, TERM_CLASS_REGISTRATION},
        {DMR_SERVICE_CANCEL, TERM_CLASS_CANCEL},
    };
    for (const auto& row : codes) {
        if (row.kind == serviceKind) return row.code;
    }
    sysErr_Record(429, serviceKind);
    return TERM_CLASS_CALL;
}

bool dmrReq_IsChannelUsable(const DmrGrant& grant) {
    constexpr uint16_t APPENDED = DMR_CHANNEL_NUMBER;
    if (grant.channel == APPENDED) return grant.txFrequencyHz != 0 && grant.rxFrequencyHz != 0;
    return grant.channel != 0 && hunt_IsChannelInBandPlan(grant.channel);
}

void dmrCall_ReportGrantedCall(const DmrGrant& grant, bool joined) {
    const TrunkAddress source = dmrCall_Address(grant.source);
    TrunkAddressBlock caller = dmrAddr_FromTrunkAddress(source);
    if (grant.fromLc && grant.source == 0) caller.form = TRUNK_FORM_ANONYMOUS;
    hunt_SendCallMgrRecord({.isData = grant.isData,
                            .caller = caller,
                            .secondParty = dmrCall_Address(grant.target),
                            .flags = dmrReq_OptionsFromGrant(grant),
                            .progress = INCOMING_CONNECTED,
                            .joinsLate = joined});
    hunt_SendCallMgrIndicationD(source, grant.isData ? TERM_CONNECT_DATA : 0, true);
}
