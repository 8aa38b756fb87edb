// The settings of the trunked system in use as the call manager asks for them (tcfg_), and the call
// phase and service flags, which all its modules share. Any task may read; PERS writes. The radio
// stops when the personality isn't loaded or lacks the system's record. Texts are cut to their
// buffer and ended; where a length is returned it is theirs.
#pragma once
#include <cstdint>
#include <span>

#include "storage/config/dbGet.h"
#include "trunking/calls/callEvents.h"
#include "trunking/system/trunkAddress.h"

// A field of a table that has one record for each system.
uint32_t tcfg_Read(ParamField field);

// --- The system

uint16_t tcfg_GetSystemRecord();
inline uint8_t tcfg_GetSystemKey(uint16_t record) {
    return paramDb_ReadField(system_number, record);
}
uint16_t tcfg_GetSystemName(std::span<char> text);
ParamSystemType tcfg_GetOperatingKindCode();

// The signalling that runs, or is to: it is stored, for a system that has both.
TrunkSignalling tcfg_GetSignalling();
void tcfg_SetSignalling(TrunkSignalling signalling);
bool tcfg_IsTrunkModeSet();  // a signalling has started
bool tcfg_AnySpecialMode();  // that, or the groups are sent again after some kind of change
inline uint16_t tcfg_Get017323() { return tcfg_Read(numbering_trunkType); }
bool tcfg_IsInRangeTable164(uint16_t channel);  // the system has a channel of that number

// --- The call

void tcfg_ResetCallState();
CallPhase tcfg_GetCallPhase();
void tcfg_SetCallPhase(CallPhase phase);  // the data terminal is told
bool tcfg_IsOutgoingPhase();

enum CallPurpose : uint8_t {  // the service flags: on whose behalf the call is made
    CALL_FOR_REPEATED_EMERGENCY = 0x01,
    CALL_FOR_INDICATOR_KEY = 0x02,
    CALL_FOR_SINGLE_EMERGENCY = 0x04,
};
uint8_t tcfg_GetServiceFlags();
bool tcfg_TestServiceFlags(uint8_t flags);  // any of them
uint8_t tcfg_SetServiceFlags(uint8_t flags);
uint8_t tcfg_ClearServiceFlags(uint8_t flags);

// Longest calls, in seconds.
inline uint16_t tcfg_Get01730F() { return tcfg_Read(numbering_callSeconds); }
inline uint16_t tcfg_Get017310() { return tcfg_Read(numbering_emergencySeconds); }
inline uint16_t tcfg_Get017311() { return tcfg_Read(numbering_otherCallSeconds); }
inline bool tcfg_Has017312() { return tcfg_Read(numbering_fixedLimits); }
inline bool tcfg_Has01730D() { return tcfg_Read(numbering_countsUp); }
inline uint32_t tcfg_GetHoldTimeMs() { return tcfg_Read(dmrCalls_holdSeconds) * 1000; }

inline bool tcfg_HasA701() { return tcfg_Read(dmrData_individualPriority); }
inline bool tcfg_HasA702() { return tcfg_Read(dmrData_groupPriority); }
inline bool tcfg_HasA703() { return tcfg_Read(dmrData_statusPriority); }
inline bool tcfg_HasA704() { return tcfg_Read(dmrData_dataPriority); }
inline bool tcfg_HasA707() { return tcfg_Read(dmrData_emergencyPriority); }

inline bool tcfg_Has018216() { return tcfg_Read(permissions_keyedCalls); }
inline bool tcfg_Has018900() { return paramDb_ReadField(auxiliaryKey_keepsBusy); }
inline bool tcfg_Has01190C(uint16_t key) { return paramDb_ReadField(transmitKey_callOption, key); }
inline bool tcfg_Has011902(uint16_t key) { return paramDb_ReadField(transmitKey_callsFirst, key); }

// What the user interface is told at the start.
inline uint8_t tcfg_Get018211() { return tcfg_Read(permissions_serviceMode); }
inline bool tcfg_Has018218() { return tcfg_Read(permissions_reportOption); }
uint8_t tcfg_Get018219();  // the kind of report: 0 to 2
inline bool tcfg_Is012215One() { return dbGet_Field2215(); }

// --- Numbering

enum DialPlanKind : uint8_t {  // one bit each
    DIAL_PLAN_MPT1343 = 0x01,
    DIAL_PLAN_BLOCK = 0x08,
    DIAL_PLAN_PREFIX_IDENT = 0x20,
    DIAL_PLAN_FLEET24 = 0x40,
    DIAL_PLAN_DIRECT24 = 0x80,
};
DialPlanKind tcfg_GetSystemKind();
TrunkScheme tcfg_GetNumberingScheme();
TrunkAddressParts tcfg_GetOwnAddressParts();
TrunkAddressParts tcfg_GetOwnFleet();  // its dispatcher; ident 0: it has none
inline uint16_t tcfg_Get017309() { return tcfg_Read(numbering_homeUnit); }
constexpr TrunkAddressParts tcfg_GetDefaultOneZero() { return {TRUNK_SCHEME_MPT, 0, 0}; }

// The idents of the own fleet: range A has its units, range B its groups.
uint16_t tcfg_GetRangeALow();
uint16_t tcfg_GetRangeAHigh();
uint16_t tcfg_GetRangeBLow();
uint16_t tcfg_GetRangeBHigh();
bool tcfg_InRangeA(uint16_t prefix, uint16_t ident);  // these three for MPT1327 addresses only
bool tcfg_InRangeB(uint16_t prefix, uint16_t ident);
bool tcfg_AddressInRangeB(TrunkAddress address);
// The numbers of the two fleets; 0: the plan has none.
uint16_t tcfg_GetDialBaseA();
uint16_t tcfg_GetDialBaseB();
inline bool tcfg_Is017304Zero() { return !tcfg_Read(numbering_longUnits); }   // 2 digits, not 3
inline bool tcfg_Is017307Zero() { return !tcfg_Read(numbering_longGroups); }  // 2 digits, not 3

// Which of them the radio may call.
inline uint32_t tcfg_Get017803() { return tcfg_Read(ownUnit_lowestUnit); }
inline uint32_t tcfg_Get017804() { return tcfg_Read(ownUnit_highestUnit); }
inline uint32_t tcfg_Get017805() { return tcfg_Read(ownUnit_lowestGroup); }
inline uint32_t tcfg_Get017806() { return tcfg_Read(ownUnit_highestGroup); }

// DIAL_PLAN_PREFIX_IDENT: what the idents of a prefix are. All 0 for a prefix without a band.
struct IdentRange {
    uint16_t low;
    uint16_t high;

    bool holds(uint16_t ident) const { return ident >= low && ident <= high; }
};
bool tcfg_FindBand(uint16_t prefix, uint16_t* record);
IdentRange tcfg_GetBandRangeA(uint16_t prefix);  // units
IdentRange tcfg_GetBandRangeB(uint16_t prefix);  // groups
IdentRange tcfg_GetBandRangeC(uint16_t prefix);  // groups that only listen

// DIAL_PLAN_BLOCK: how the idents of a prefix are cut into blocks.
struct NumberBlocks {
    uint8_t blocks;       // of 800 numbers
    uint8_t groupBlocks;  // tens of small fleets
};
bool tcfg_MapNumber(uint16_t prefix, NumberBlocks* blocks);
inline uint8_t tcfg_Get017308() { return tcfg_Read(numbering_prefixDigits); }
inline bool tcfg_Is01731COne() {
    return tcfg_Read(numbering_blockMode) == NUMBERING_BLOCK_MODE_OWN_PREFIX;
}
inline bool tcfg_Is01731CTwo() {
    return tcfg_Read(numbering_blockMode) == NUMBERING_BLOCK_MODE_LEADING_DIGIT;
}

// DIAL_PLAN_MPT1343: the list of other fleets, whose members have numbers of five digits.
struct ListedFleet {
    bool isGroup;
    uint16_t prefix;
    uint16_t baseIdent;
    uint16_t lowestMember;
    uint16_t highestMember;
};
bool tcfg_GetChannelBlock(uint16_t position, ListedFleet* fleet);  // false: none stands there
uint32_t tcfg_ChannelNumberOf(uint16_t prefix, uint16_t ident);    // 0: it is in none

// --- What may be dialled

inline bool tcfg_Lacks018200() { return !tcfg_Read(permissions_shortNumbers); }
inline uint8_t tcfg_Get018201() { return tcfg_Read(permissions_highestShort); }
inline bool tcfg_Lacks018202() { return !tcfg_Read(permissions_serviceFlags); }
inline bool tcfg_Lacks018203() { return !tcfg_Read(permissions_pabx); }
inline bool tcfg_Lacks018204() { return !tcfg_Read(permissions_pstn); }
inline bool tcfg_Lacks018205() { return !tcfg_Read(permissions_otherFleets); }
inline bool tcfg_Lacks018206() { return !tcfg_Read(permissions_otherGroups); }
inline bool tcfg_Lacks018207() { return !tcfg_Read(permissions_allCalls); }
inline bool tcfg_Lacks018208() { return !tcfg_Read(permissions_services); }
inline bool tcfg_Lacks018209() { return !tcfg_Read(permissions_fullNumbers); }
inline bool tcfg_Lacks01820A() { return !tcfg_Read(permissions_statuses); }
inline bool tcfg_Lacks01820B() { return !tcfg_Read(permissions_dataCalls); }
inline bool tcfg_Lacks01820C() { return !tcfg_Read(permissions_diversion); }
inline bool tcfg_Lacks01820D() { return !tcfg_Read(permissions_diversionOfOthers); }
inline bool tcfg_Has01820E() { return tcfg_Read(permissions_homeNumber); }
inline bool tcfg_IsHomeNumber(uint16_t prefix, uint16_t ident) {  // and may not be called
    return prefix == tcfg_GetOwnAddressParts().prefix && ident == tcfg_Get017309() &&
           !tcfg_Has01820E();
}
inline bool tcfg_Is018217One() { return tcfg_Read(permissions_byDirectory) == 1; }
inline bool tcfg_Has016C05() { return tcfg_Read(huntingOptions_dialCode50); }
inline bool tcfg_HasA807() { return tcfg_Read(dmrCalls_dialCode13); }
bool tcfg_HasA901();  // speech privacy

// --- Stored numbers, statuses and the codes 101 to 110

uint16_t tcfg_GetEntryText(uint16_t record, std::span<char> text);  // what a stored number dials
uint16_t tcfg_GetEntryTextLength(uint16_t record);
bool tcfg_GetEntryTextAt(uint16_t position, std::span<char> text);  // among those of the system
uint16_t tcfg_FindEntryByCode(uint8_t code, uint16_t* position);    // its length; 0: there is none
uint16_t tcfg_GetNamedEntryText(uint16_t item, std::span<char> text);  // by its place in the menu

bool tcfg_FindDirectoryRecord(uint16_t status, uint16_t* record);
uint16_t tcfg_GetDirectoryText(uint16_t status, std::span<char> text);
bool tcfg_IsDirectoryEntryOpen(uint16_t status);    // it may be sent
uint16_t tcfg_GetText017322(std::span<char> text);  // dials the status that is sent at the start
uint8_t tcfg_GetStatusMode();                       // the last one sent; it is stored
void tcfg_SetStatusMode(uint8_t status);

bool tcfg_FindStatusCode(uint16_t code, uint8_t* value, bool* flag);
void tcfg_ScanStatusCodes();
uint16_t tcfg_GetStatusCodeMask();  // bit 0: 101 is listed

uint16_t tcfg_GetText017319(std::span<char> text);  // the number that a key dials
uint16_t tcfg_GetText017319Checked(std::span<char> text);
uint16_t tcfg_GetText017321(std::span<char> text);  // one more emergency number
uint16_t tcfg_GetText018109(std::span<char> text);  // for the service report

enum IndicatorText : uint32_t { INDICATOR_TEXT_KEY, INDICATOR_TEXT_EMERGENCY };  // what they dial
void tcfg_LoadIndicatorTexts();
bool tcfg_HasIndicatorText(IndicatorText which);
const char* tcfg_GetIndicatorText(IndicatorText which);

// --- The name that the radio sends while its user talks; he may replace it

struct TrunkTextInfo {
    uint16_t length;
    bool isConfigured;  // the user hasn't replaced it
    uint8_t limit;      // how long his may be; 0: he may not
};
TrunkTextInfo tcfg_GetTrunkText(std::span<char> text);
void tcfg_SetTrunkText(bool clear, const char* text);  // answered by the label report
inline uint8_t tcfg_GetTextLimitCode() { return tcfg_Read(ownUnit_nameFormat); }
inline bool tcfg_Has017812() { return tcfg_Read(ownUnit_labelOption); }

// --- Emergency

struct ConfiguredAddress {
    TrunkAddressParts parts;
    bool isGroup;
};
ConfiguredAddress tcfg_GetRangeRecordA();  // whom the procedure calls
TrunkAddressParts
tcfg_GetRangeRecordE();  // whom a dialled emergency number calls, with long addresses
inline bool tcfg_Has01732B() { return tcfg_Read(numbering_plainEmergency); }
inline bool tcfg_Has01732C() { return tcfg_Read(numbering_otherKey); }
inline bool tcfg_Has018101() { return tcfg_Read(trunkEmergency_keyClears); }
inline bool tcfg_Has018102() { return tcfg_Read(trunkEmergency_repeats); }
inline uint8_t tcfg_Get018103() { return tcfg_Read(trunkEmergency_repeatCount); }
inline uint16_t tcfg_Get018104() { return tcfg_Read(trunkEmergency_longestCall); }
inline uint16_t tcfg_Get018105() { return tcfg_Read(trunkEmergency_talkSeconds); }
inline uint16_t tcfg_Get018106() { return tcfg_Read(trunkEmergency_listenSeconds); }
inline bool tcfg_Has01810A() { return tcfg_Read(trunkEmergency_listensLater); }

// --- Texts, reports and the data terminal

inline bool tcfg_Has017D00() { return tcfg_Read(dataOptions_texts); }
inline uint8_t tcfg_Get017D18() { return tcfg_Read(dataOptions_textCoding); }
inline bool tcfg_Has017D0D() { return tcfg_Read(dataOptions_reportsOn); }
inline bool tcfg_Has017D0E() { return tcfg_Read(dataOptions_positionInDataCalls); }
inline bool tcfg_Has017D0F() { return tcfg_Read(dataOptions_terminalData); }
inline uint8_t tcfg_Get017D14() { return tcfg_Read(dataOptions_alarmMode); }
inline uint16_t tcfg_Get017D15() { return tcfg_Read(dataOptions_alarmEvery); }
inline uint16_t tcfg_Get017D16() { return tcfg_Read(dataOptions_alarmTries); }
inline uint8_t tcfg_Get017D1D() { return tcfg_Read(dataOptions_alarmOn); }
inline uint8_t tcfg_GetA706() { return tcfg_Read(dmrData_reportMode); }
inline uint8_t tcfg_GetA716() { return tcfg_Read(dmrData_otherReportMode); }
ConfiguredAddress tcfg_GetRangeRecordC();  // where reports go
ConfiguredAddress tcfg_GetRangeRecordD();  // where alarms go

inline bool tcfg_Has010923() { return paramDb_ReadField(ports_map27On); }
inline uint8_t tcfg_Get010926() { return paramDb_ReadField(ports_map27Raw); }

// --- Horn and lights

enum AlertOption : uint32_t {
    ALERT_OPTION_SPEECH = 0x0001,
    ALERT_OPTION_DATA = 0x0002,
    ALERT_OPTION_STATUS = 0x0004,
    ALERT_OPTION_TEXT = 0x0008,
    ALERT_OPTION_UNIT = 0x0010,
    ALERT_OPTION_GROUP = 0x0020,
    ALERT_OPTION_UNIT_NORMAL = 0x0040,
    ALERT_OPTION_UNIT_EMERGENCY = 0x0080,
    ALERT_OPTION_INCLUDE = 0x0100,
    ALERT_OPTION_DATA_NORMAL = 0x0200,
    ALERT_OPTION_DATA_EMERGENCY = 0x0400,
    ALERT_OPTION_GROUP_NORMAL = 0x0800,
    ALERT_OPTION_GROUP_EMERGENCY = 0x1000,
};
uint32_t tcfg_GetOptionMask();
bool tcfg_OptionsAllowed(uint32_t options);  // there are some, and all of them are on

// --- The groups that the radio follows

struct SelectionEntry;
uint8_t tcfg_CountListRecords();
SelectionEntry tcfg_ReadListRecord(uint8_t position);  // without a label
bool tcfg_IsHiddenNumber(uint16_t group);              // of the directory

inline bool tcfg_Has019403() { return paramDb_ReadField(directoryUse_allGroups); }
inline bool tcfg_Has019404() { return paramDb_ReadField(directoryUse_directory); }
inline bool tcfg_Has017316() { return tcfg_Read(numbering_groupsAfterRebuild); }
inline bool tcfg_Has017317() { return tcfg_Read(numbering_groupsAfterChange); }
inline bool tcfg_Has017318() { return tcfg_Read(numbering_groupsAfterAll); }
inline bool tcfg_Has017329() { return tcfg_Read(numbering_countsDerived); }
inline bool tcfg_Has01732A() { return tcfg_Read(numbering_learnsChannels); }
inline bool tcfg_Has017808() { return tcfg_Read(ownUnit_maySwitchGroups); }
inline bool tcfg_Has01780B() { return tcfg_Read(ownUnit_mayEditGroups); }
inline bool tcfg_Has01780E() { return tcfg_Read(ownUnit_mayPrioritise); }
inline bool tcfg_Has01780D() { return tcfg_Read(ownUnit_choosesNew); }
inline bool tcfg_Has01780F() { return tcfg_Read(ownUnit_homeStays); }
inline bool tcfg_Has017810() { return tcfg_Read(ownUnit_keepsZone); }
inline uint8_t tcfg_GetHomePolicy() { return tcfg_Read(ownUnit_homePolicy); }
inline uint8_t tcfg_GetHomeMode() { return tcfg_Read(ownUnit_homeMode); }
inline uint16_t tcfg_GetHomeNumber() { return tcfg_Read(ownUnit_homeNumber); }
inline bool tcfg_HasA80D() { return tcfg_Read(dmrCalls_givesWay); }
inline bool tcfg_HasA80E() { return tcfg_Read(dmrCalls_mayInterrupt); }
