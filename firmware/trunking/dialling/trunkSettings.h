// The settings of the trunked system in use as the call manager asks for them (tcfg_), and the call
// phase and service flags, which all its modules share. Any task may read; PERS writes. The radio
// stops when the personality isn't loaded or lacks the system's record. Texts are cut to their
// buffer and ended; where a length is returned it is theirs.
#pragma once
#include <cstdint>
#include <span>

#include "storage/config/dbGet.h"
#include "storage/config/paramField.h"
#include "trunking/calls/callEvents.h"
#include "trunking/system/trunkAddress.h"

enum ParamSystemType : uint32_t;

// A field of a table that has one record for each system.
uint32_t tcfg_Read(ParamField field);

// --- The system

uint16_t tcfg_GetSystemRecord();
uint8_t tcfg_GetSystemKey(uint16_t record);
uint16_t tcfg_GetSystemName(std::span<char> text);
ParamSystemType tcfg_GetOperatingKindCode();

// The signalling that runs, or is to: it is stored, for a system that has both.
TrunkSignalling tcfg_GetSignalling();
void tcfg_SetSignalling(TrunkSignalling signalling);
bool tcfg_IsTrunkModeSet();  // a signalling has started
bool tcfg_AnySpecialMode();  // that, or the groups are sent again after some kind of change
bool tcfg_HasChannelNumbered(uint16_t channel);  // the system has a channel of that number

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

uint32_t tcfg_GetHoldTimeMs();

uint8_t tcfg_ReportKind();  // the kind of report: 0 to 2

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
constexpr TrunkAddressParts tcfg_GetDefaultOneZero() { return {TRUNK_SCHEME_MPT, 0, 0}; }

// The idents of the own fleet.
uint16_t tcfg_GetFirstUnit();
uint16_t tcfg_GetLastUnit();
uint16_t tcfg_GetFirstGroup();
uint16_t tcfg_GetLastGroup();
bool tcfg_IsFleetUnit(uint16_t prefix, uint16_t ident);  // these three for MPT1327 addresses only
bool tcfg_IsFleetGroup(uint16_t prefix, uint16_t ident);
bool tcfg_IsFleetGroupAddress(TrunkAddress address);
// The numbers of the two fleets; 0: the plan has none.
uint16_t tcfg_GetDialBaseA();
uint16_t tcfg_GetDialBaseB();

// DIAL_PLAN_PREFIX_IDENT: what the idents of a prefix are. All 0 for a prefix without a band.
struct IdentRange {
    uint16_t low;
    uint16_t high;

    bool holds(uint16_t ident) const { return ident >= low && ident <= high; }
};
bool tcfg_FindBand(uint16_t prefix, uint16_t* record);
IdentRange tcfg_GetBandUnits(uint16_t prefix);
IdentRange tcfg_GetBandGroups(uint16_t prefix);
IdentRange tcfg_GetBandListenGroups(uint16_t prefix);  // groups that only listen

// DIAL_PLAN_BLOCK: how the idents of a prefix are cut into blocks.
struct NumberBlocks {
    uint8_t blocks;       // of 800 numbers
    uint8_t groupBlocks;  // tens of small fleets
};
bool tcfg_MapNumber(uint16_t prefix, NumberBlocks* blocks);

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

bool tcfg_IsHomeNumber(uint16_t prefix, uint16_t ident);  // and may not be called
bool tcfg_HasSpeechPrivacy();

// --- Stored numbers, statuses and the codes 101 to 110

uint16_t tcfg_GetEntryText(uint16_t record, std::span<char> text);  // what a stored number dials
uint16_t tcfg_GetEntryTextLength(uint16_t record);
bool tcfg_GetEntryTextAt(uint16_t position, std::span<char> text);  // among those of the system
uint16_t tcfg_FindEntryByCode(uint8_t code, uint16_t* position);    // its length; 0: there is none
uint16_t tcfg_GetNamedEntryText(uint16_t item, std::span<char> text);  // by its place in the menu

bool tcfg_FindDirectoryRecord(uint16_t status, uint16_t* record);
uint16_t tcfg_GetDirectoryText(uint16_t status, std::span<char> text);
bool tcfg_IsDirectoryEntryOpen(uint16_t status);  // it may be sent
// Dials the status that is sent at the start.
uint16_t tcfg_GetStartStatusNumber(std::span<char> text);
uint8_t tcfg_GetStatusMode();  // the last one sent; it is stored
void tcfg_SetStatusMode(uint8_t status);

bool tcfg_FindStatusCode(uint16_t code, uint8_t* value, bool* flag);
void tcfg_ScanStatusCodes();
uint16_t tcfg_GetStatusCodeMask();  // bit 0: 101 is listed

uint16_t tcfg_GetKeyNumber(std::span<char> text);  // the number that a key dials
uint16_t tcfg_GetKeyNumberChecked(std::span<char> text);
uint16_t tcfg_GetOtherEmergencyNumber(std::span<char> text);
uint16_t tcfg_GetServiceReportText(std::span<char> text);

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
uint8_t tcfg_GetTextLimitCode();

// --- Emergency

struct ConfiguredAddress {
    TrunkAddressParts parts;
    bool isGroup;
};
ConfiguredAddress tcfg_GetEmergencyTarget();  // whom the procedure calls
// Whom a dialled emergency number calls, with long addresses.
TrunkAddressParts tcfg_GetDialledEmergencyTarget();

// --- Texts, reports and the data terminal

ConfiguredAddress tcfg_GetReportTarget();  // where reports go
ConfiguredAddress tcfg_GetAlarmTarget();   // where alarms go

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

uint8_t tcfg_GetHomePolicy();
uint8_t tcfg_GetHomeMode();
uint16_t tcfg_GetHomeNumber();
