// What a dialled number stands for (dialAct_): the arithmetic of the five numbering plans. Each
// action gets the number whose pattern has chosen it, and writes the called party into the call
// manager's template record. Only for the modules of the dialling plan.
#pragma once
#include <string_view>

#include "trunking/calls/callRecord.h"
#include "trunking/dialling/dialPlan.h"

using DialNumber = std::string_view;  // digits; a short code has its star before them
using DialAction = DialResult (*)(DialNumber number);

constexpr DialResult DIAL_IS_INVALID{DIAL_INVALID, DIAL_CODE_NONE};
constexpr DialResult DIAL_IS_BARRED{DIAL_BARRED, DIAL_CODE_NONE};
constexpr DialResult dialPlan_Call(DialCode code) { return {DIAL_CALL, code}; }

uint32_t callMgr_DigitsToU32(DialNumber digits);  // without digits the radio stops
inline uint16_t callMgr_DigitsToU16(DialNumber digits) { return callMgr_DigitsToU32(digits); }

// --- In all plans, or several

DialResult dialAct_StoredNumber(DialNumber number);
DialResult dialAct_Extension(DialNumber number);
DialResult dialAct_ServiceIdent(DialNumber number);
DialResult dialAct_Emergency(DialNumber number);
DialResult dialAct_ShortCode(DialNumber number);
DialResult dialAct_Pabx(DialNumber number);
DialResult dialAct_Pstn(DialNumber number);
DialResult dialAct_ListEntry(DialNumber number);
DialResult dialAct_FleetIndividual(DialNumber number);
DialResult dialAct_FleetGroup(DialNumber number);
DialResult dialAct_FullPrefixIdent(DialNumber number);

// --- In one of those with MPT1327 addresses

DialResult dialAct_InterFleet(DialNumber number);
DialResult dialAct_OtherFleet(DialNumber number);
DialResult dialAct_BlockNumber(DialNumber number);
DialResult dialAct_PrefixIdent(DialNumber number);

// --- With addresses of 24 bits

DialResult dialAct_SpecialIdent24(DialNumber number);
DialResult dialAct_Fleet24(DialNumber number);
DialResult dialAct_Pstn24(DialNumber number);
DialResult dialAct_Pabx24(DialNumber number);
DialResult dialAct_PrefixedDigits24(DialNumber number);
DialResult dialAct_Full24(DialNumber number);
DialResult dialAct_Direct24(DialNumber number);

// --- What the grammar does for them

bool dialPlan_ChecksEnabled();  // the running parse isn't unrestricted
inline bool dialPlan_Bars(bool lacksPermission) {
    return lacksPermission && dialPlan_ChecksEnabled();
}
DialResult dialPlan_Parse(std::string_view text,
                          bool unrestricted);  // within a parse: a stored number
DialResult dialPlan_CallBackHome();
void dialPlan_SetCalled(TrunkAddress address);
