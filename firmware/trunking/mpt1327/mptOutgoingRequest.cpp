#include "trunking/mpt1327/mptOutgoingRequest.h"

#include "cp/task/powerDown.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/mptLink/mptAppended.h"

namespace {

using Request = std::optional<MptOutgoingRequest>;

void aimAtAddress(MptOutgoingRequest& request, uint16_t callFlags) {
    request.called = mpt_PartyOf(request.target.address);
    if (callFlags & TRUNK_FLAG_ALL) request.called.ident = MPT_IDENT_ALL;
    request.hasAppended = request.called.prefix != request.fields.txPfix;
    request.calledIdent = request.hasAppended ? MPT_IDENT_OTHER_PREFIX : request.called.ident;
    request.fields.txIdent1 = request.calledIdent;
}

void aimAtGateway(MptOutgoingRequest& request, uint16_t gateway) {
    request.called.ident = request.calledIdent = request.fields.txIdent1 = gateway;
    request.hasAppended = true;
}

// Calls and short data have room for an extension's number in the request itself.
void aimAtExtension(MptOutgoingRequest& request) {
    const TrunkAddressBlock& target = request.target;
    request.called.ident = request.fields.txIdent1 = target.extension;
    request.calledIdent = MPT_IDENT_PABX;
    request.fields.txExt = true;
    request.fields.txFlag1 = target.exchange & 2;
    request.fields.txFlag2 = target.exchange & 1;
}

Request requestTo(MptRequestClass callClass, MptMessageKind message,
                  const TrunkAddressBlock& target, uint16_t callFlags) {
    const MptParty own = mpt_OwnParty();
    MptOutgoingRequest request{.callClass = callClass,
                               .message = message,
                               .fields = {.txPfix = own.prefix, .txIdent2 = own.ident},
                               .target = target,
                               .called = {.prefix = own.prefix}};
    switch (target.form) {
        case TRUNK_FORM_ADDRESS:
            if (target.address.value >> MPT_ADDRESS_BITS != 0) break;
            aimAtAddress(request, callFlags);
            return request;
        case TRUNK_FORM_PSTN:
            if (target.digitCount == 0 || target.digitCount > MPT_MOST_DIGITS) break;
            aimAtGateway(request, MPT_IDENT_PSTN);
            request.fields.txFlag1 = target.digitCount > MPT_DIGITS_IN_SAMIS;
            return request;
        case TRUNK_FORM_PABX:
            if (target.digitCount == 0 || target.digitCount > MPT_DIGITS_IN_SAMIS) break;
            aimAtGateway(request, MPT_IDENT_PABX);
            return request;
        case TRUNK_FORM_EXTENSION:
            if (callClass == MPT_CLASS_DIVERSION || callClass == MPT_CLASS_STATUS) {
                aimAtGateway(request, MPT_IDENT_PABX);
            } else {
                aimAtExtension(request);
            }
            return request;
        case TRUNK_FORM_NONE:
        case TRUNK_FORM_UNNAMED:
        case TRUNK_FORM_IP:
        case TRUNK_FORM_ANONYMOUS:
            break;
    }
    return std::nullopt;
}

Request statusTo(const TrunkAddressBlock& target, uint16_t callFlags, uint8_t status) {
    Request request = requestTo(MPT_CLASS_STATUS, MPT_KIND_RQQ, target, callFlags);
    if (!request) return request;
    request->fields.txStatus = status;
    request->success = TRUNK_EVENT_STATUS_SENT;
    return request;
}

Request diversionTo(const TrunkAddressBlock& target, uint8_t kinds, bool ends) {
    enum : uint8_t { ALL_CALLS, SPEECH_CALLS, DATA_CALLS };
    const bool speech = kinds & DIVERT_SPEECH, data = kinds & DIVERT_DATA;
    Request request = requestTo(MPT_CLASS_DIVERSION, MPT_KIND_RQT, target, 0);
    if (!request || (!speech && !data)) return std::nullopt;
    request->fields.rqtMode = speech && data ? ALL_CALLS : speech ? SPEECH_CALLS : DATA_CALLS;
    request->fields.rqtFlag = ends;
    request->success = ends ? TRUNK_EVENT_DIVERSION_CANCELLED : TRUNK_EVENT_DIVERSION_SET;
    return request;
}

TrunkAddressBlock inOwnPrefix(uint16_t ident) {
    return trunkAddr_Block(mpt_Address(mpt_OwnParty().prefix, ident));
}

}  // namespace

Request mpt_FillRequestFields(const MptCallSetup& call) {
    const bool isSpecial = call.displayFlagsA & TRUNK_EXTENSION_ON;
    const bool isEmergency = isSpecial || (call.callFlags & TRUNK_FLAG_EMERGENCY);
    Request request =
        requestTo(isEmergency ? MPT_CLASS_EMERGENCY : MPT_CLASS_CALL,
                  isEmergency ? MPT_KIND_RQE : MPT_KIND_RQS, call.calledAddress, call.callFlags);
    if (!request) return request;
    request->callFlags = call.callFlags;
    request->callControl = call.displayFlagsA;
    request->isDataCall = call.isData;
    MptFields& fields = request->fields;
    fields.txDt = call.isData;
    fields.txLevel = (call.callFlags & TRUNK_FLAG_PRIORITY) == 0;
    if (call.calledAddress.form == TRUNK_FORM_ADDRESS) {
        request->isGroupCall = call.callFlags & TRUNK_FLAG_GROUP;
        fields.txFlag1 = call.callFlags & TRUNK_FLAG_BROADCAST;
    }
    if (isSpecial) {  // two flags tell which of four special emergencies it is
        const uint8_t digit = call.displayFlagsA & TRUNK_EXTENSION_DIGIT;
        fields.txDt = digit % 2 == 0;
        fields.txFlag1 = digit > 2;
    }
    return request;
}

Request mpt_FillRequestFields(const ShortDataRequest& message) {
    const TrunkDataBlock& block = message.dataBlock;
    MptShortData data{.format = static_cast<MptDataFormat>(block.dataType),
                      .lastBits = block.dataLastBits};
    if (block.dataLength > sizeof block.data) return std::nullopt;
    for (const uint8_t byte : std::span(block.data, block.dataLength)) data.bytes.add(byte);
    const std::optional<MptBitString> bits = mpt_PrepareShortData(data);
    Request request =
        requestTo(MPT_CLASS_DATA, MPT_KIND_RQC, message.calledAddress, message.callFlags);
    if (!request || !bits) return std::nullopt;
    request->data = *bits;
    const bool isLastOne = powerDown_IsUnderway();
    request->isReport = (message.callFlags & TRUNK_FLAG_DATA_OPTION) && !isLastOne;
    request->fields.rqcMode = mpt_SegmentSlots(*bits, 0);
    request->success = TRUNK_EVENT_DATA_SENT;
    return request;
}

Request mpt_FillRequestFields(const StatusRequest& status) {
    return statusTo(status.calledAddress, status.callFlags, status.statusNumber);
}

Request mpt_FillRequestFields(const StoredAddressRequest& callBack) {
    const bool withdraws = callBack.useDialledAddress != 0;
    return statusTo(trunkAddr_Block(callBack.address), 0,
                    withdraws ? mpt_GetStatusLast() : mpt_GetStatusFirst());
}

// To end a diversion, the request names the party whose calls come back.
Request mpt_FillRequestFields(const ServiceRequest& diversion) {
    const bool isForOther =
        !(diversion.serviceOptions & DIVERT_OWN) && diversion.thirdAddress.value != 0;
    TrunkAddressBlock target = diversion.calledAddress;
    const bool namesNobody = target.form == TRUNK_FORM_ADDRESS && target.address.value == 0;
    if (diversion.noAddress && isForOther) {
        target = trunkAddr_Block(diversion.thirdAddress);
    } else if (diversion.noAddress || namesNobody) {
        target = inOwnPrefix(mpt_OwnParty().ident);
    }
    Request request = diversionTo(target, diversion.serviceOptions, diversion.noAddress);
    if (!request || !isForOther) return request;
    request->fields.txFlag2 = true;
    if (!diversion.noAddress) {
        request->thirdParty = diversion.thirdAddress;
        request->hasAppended = true;
    }
    return request;
}

Request mpt_EndOfDiversions(uint8_t kinds) {
    return diversionTo(inOwnPrefix(MPT_IDENT_DIVERSION), kinds, true);
}
