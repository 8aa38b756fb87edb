// The settings of call control over an outside bearer (extCfg_), and addresses between the call
// manager's form and the device API's (extAddr_). In PERS.
#pragma once
#include "api/bearer/voiceBearer.h"
#include "trunking/system/signallingOps.h"

void extCfg_Load();  // of the system in use; only the first time

bool extCfg_IsMpt();            // its numbering
uint16_t extCfg_TxTimeLimit();  // seconds; 0: none, as for the next
uint32_t extCfg_SetupTimeMs();
uint8_t extCfg_ReservedStatusA();     // "call me back"
uint8_t extCfg_ReservedStatusB();     // and its cancellation
bool extCfg_ReservedStatusAllowed();  // they are ordinary ones
bool extCfg_GoAheadTone();
bool extCfg_AutoAnswerAllowed();
bool extCfg_TalkOverAllowed(const CallControlRecord& call);  // while another party talks
void extCfg_SetAlias(const char* alias);
const char* extCfg_Alias();

TrunkEvent extCfg_MapResult(BearerResult result);

ApiAddress extAddr_FromTrunk(const TrunkAddressBlock& block, uint16_t callFlags);
TrunkAddressBlock extAddr_ToTrunk(const ApiAddress& address);
TrunkAddress extAddr_Number(const ApiAddress& address);  // 0: it is no number
// A telephone has none in the system: that of the gateway to it stands for all.
TrunkAddress extAddr_NumberOrGateway(const ApiAddress& address);
ApiAddress extAddr_Own();
uint16_t extAddr_CallFlags(const ApiAddress& address);
TrunkAddress extAddr_Group(const ApiAddress& address);  // or everybody; value 0: it is a unit
bool extAddr_IsGroupLike(AddressScheme scheme);
bool extAddr_IsUnitLike(AddressScheme scheme);
constexpr bool extAddr_IsTrunkUnit(AddressScheme scheme) {
    return scheme == SCHEME_DMR_UNIT || scheme == SCHEME_MPT_UNIT;
}

enum PartyClass : uint32_t {
    PARTY_OTHER,
    PARTY_UNIT,  // or a telephone
    PARTY_FOREIGN_GROUP,
    PARTY_GROUP,  // one that the radio follows, or everybody
    PARTY_MARKED_GROUP,
};
PartyClass extAddr_PartyClass(const ApiAddress& address);
