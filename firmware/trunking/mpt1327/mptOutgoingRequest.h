// From what the call manager asks for to the fields of a request, and to what may have to follow
// it. In the MPT task.
#pragma once
#include <optional>

#include "trunking/codewords/mptShortData.h"
#include "trunking/mpt1327/mptCall.h"
#include "trunking/mpt1327/mptOps.h"
#include "trunking/mpt1327/mptRequest.h"

struct MptOutgoingRequest {
    MptRequestClass callClass;
    MptMessageKind message;
    MptFields fields;
    TrunkEvent success;  // what a plain ACK means

    TrunkAddressBlock target;
    MptParty called;
    uint16_t calledIdent;     // the IDENT1 of the site's answers
    bool hasAppended;         // the site will ask for an address or digits
    TrunkAddress thirdParty;  // whose calls are diverted, if not the radio's own
    MptBitString data;

    uint16_t callFlags;
    uint8_t callControl;
    bool isDataCall;
    bool isGroupCall;
    bool isReport;  // by the clock, and the like: made again if it fails
};

// Nothing: MPT1327 has no way to say it.
std::optional<MptOutgoingRequest> mpt_FillRequestFields(const MptCallSetup& call);
std::optional<MptOutgoingRequest> mpt_FillRequestFields(const ShortDataRequest& data);
std::optional<MptOutgoingRequest> mpt_FillRequestFields(const StatusRequest& status);
std::optional<MptOutgoingRequest> mpt_FillRequestFields(const StoredAddressRequest& callBack);
std::optional<MptOutgoingRequest> mpt_FillRequestFields(const ServiceRequest& diversion);
std::optional<MptOutgoingRequest> mpt_EndOfDiversions(uint8_t kinds);  // to this radio
