// Settings as their users ask for them: a field, a value that several fields decide, a place in a
// ring, a text. Any task may ask. Arguments are records of the table that they are named for:
// list (scanList), item (listItem), profile, call (selectiveCall), dmr (dmrProfile). Where nothing
// else stands here, the radio stops when the personality isn't loaded, and a record that the table
// lacks reads as 0.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

#include "storage/config/channelNumbers.h"
#include "storage/config/paramDb.h"
#include "storage/config/paramField.h"

enum ParamProfileTextKind : uint32_t;

constexpr uint16_t PARAM_NO_RECORD = 0xFFFF;

constexpr uint16_t PROFILE_KIND_P25 = 5;  // known, though no profile can say it

// --- Channels

RadioChannel dbGet_ChannelOfEntry(ChannelEntry entry);
ChannelEntry dbGet_EntryOfChannel(RadioChannel channel);  // of its number, else the first, or none
uint16_t dbGet_Profile(RadioChannel channel);
uint16_t dbGet_ProfileOfEntry(ChannelEntry entry);

// False with ENTRY_NONE or PARAM_NO_RECORD: there is no such channel.
bool dbGet_IsChannel(ChannelEntry channel, ChannelEntry* valid);
bool dbGet_FindProfile(ChannelEntry channel, uint16_t* profile);

bool dbGet_IsSimplex(ChannelEntry channel);

// What the item steps after the first one of the channel's call ring holds; false with 0: none.
bool dbGet_CallRingItem(ChannelEntry channel, uint16_t steps, uint16_t* value);

// --- Channels by their profile. A channel that doesn't exist gives 0 or what stands in the line.

uint32_t dbGet_ProfileOf(ChannelEntry channel, ParamField field, uint32_t withoutChannel = 0);

uint16_t dbGet_SignallingOfChannel(ChannelEntry channel);
bool dbGet_FindEmergency(ChannelEntry channel, uint16_t* emergency);  // as dbGet_FindProfile
uint16_t dbGet_KindOfChannel(ChannelEntry channel);
bool dbGet_IsDmrChannel(ChannelEntry channel);
uint16_t dbGet_StatusList(ChannelEntry channel);
uint16_t dbGet_ContactList(ChannelEntry channel);
bool dbGet_AllowsTexts(ChannelEntry channel);
uint16_t dbGet_RemoteList(ChannelEntry channel);
uint16_t dbGet_ShortNameList(ChannelEntry channel);
bool dbGet_SignallingRingItemOfChannel(ChannelEntry channel, uint16_t steps, uint16_t* value);

// The number of a channel's name list, or of a system: 255 none. CHANNEL_OF_SYSTEM is known.
uint8_t dbGet_NameListNumber(ChannelEntry channel);
void dbGet_LocalName(ChannelEntry channel, char* text, size_t size);  // "local-" and that number

// --- What a channel can do. All but dbGet_TextMode and dbGet_TextKind know
// CHANNEL_OF_SYSTEM; dbGet_OwnNumber gives 0 for PARAM_NO_RECORD.

enum ChannelClass : uint8_t {  // which addresses a channel has
    CHANNEL_CLASS_TONE_SIGNALLING = 1,
    CHANNEL_CLASS_SELECTIVE_CALL = 2,
    CHANNEL_CLASS_P25 = 3,
    CHANNEL_CLASS_DMR = 4,
    CHANNEL_CLASS_IDENT_BANDS = 5,
    CHANNEL_CLASS_FLEETS = 6,
    CHANNEL_CLASS_BLOCKS = 7,
    CHANNEL_CLASS_DMR_FLEETS = 8,
    CHANNEL_CLASS_PLAIN = 10,
    CHANNEL_CLASS_OTHER = 11,
};
ChannelClass dbGet_ClassOfChannel(ChannelEntry channel);
uint32_t dbGet_OwnNumber(ChannelEntry channel);  // the radio's own number there

// Status messages: whether there are any, and their numbers from the first to the last; both 255
// without them.
bool dbGet_HasStatuses(ChannelEntry channel);
uint8_t dbGet_FirstStatus(ChannelEntry channel);
uint8_t dbGet_LastStatus(ChannelEntry channel);

// Text messages: how they are sent, and what they can hold; all 0 without them.
ParamProfileTextKind dbGet_TextKind(ChannelEntry channel);
struct TextMode {
    uint16_t longest;  // bytes
    uint32_t method;
    uint32_t coding;
};
TextMode dbGet_TextMode(ChannelEntry channel);

// --- Channel entries

uint16_t dbGet_ZoneOfEntry(ChannelEntry entry);
bool dbGet_IsEntryHidden(ChannelEntry entry);
bool dbGet_TakesTonePreset(ChannelEntry entry);
// The entry of a zone and a number in it, or ENTRY_NONE; a hidden one can be refused.
ChannelEntry dbGet_FindEntry(uint16_t zone, uint16_t number, bool refuseHidden);

// Texts: their length. The zone's number counts from the first zone on.
size_t dbGet_EntryName(ChannelEntry entry, char* text, size_t size);
size_t dbGet_ZoneNameOfEntry(ChannelEntry entry, char* text, size_t size, uint32_t* zoneNumber);

// --- Profiles

uint16_t dbGet_StoredKind(uint16_t profile);
uint16_t dbGet_Kind(uint16_t profile);  // 0 while flag A is set
inline uint16_t dbGet_KindOfEntry(ChannelEntry entry) {
    return dbGet_Kind(dbGet_ProfileOfEntry(entry));
}
bool dbGet_IsDmrProfile(uint16_t profile);

uint16_t dbGet_Signalling(uint16_t profile);
uint16_t dbGet_ContactListOfProfile(uint16_t profile);
uint8_t dbGet_LocationParameter(uint16_t profile);  // the location parameter, 0 without the channel
uint16_t dbGet_FindReportTriggers(uint8_t key);     // the record; PARAM_NO_RECORD: there is none
uint16_t dbGet_ReportTriggers(uint16_t profile);  // PARAM_NO_RECORD: no reports, or no such channel
uint16_t dbGet_CallSettings(uint16_t profile, uint32_t callType);  // a record of callSettings

bool dbGet_MaySendStatuses(uint16_t profile);  // the user may send statuses
uint8_t dbGet_AltDigits(uint16_t profile);
char dbGet_GroupCodeChar(uint16_t profile);  // of the group code; 0: no selective calls
bool dbGet_HasIp(uint16_t profile);          // DMR with IP
// As dbGet_CallRingItem, in the call ring of the profile's signalling.
bool dbGet_SignallingRingItem(uint16_t profile, uint16_t steps, uint16_t* value);

// --- Scan lists and their rings of members

uint16_t dbGet_ZoneOfScanList(uint16_t list);
size_t dbGet_ZoneNameOfScanList(uint16_t list, char* text, size_t size, uint32_t* zoneNumber);
uint16_t dbGet_FindScanList(uint16_t zone, uint16_t number);  // PARAM_NO_RECORD: none
// False with SCAN_LIST_KIND_VOTE: there is no such list.
bool dbGet_FindScanListKind(uint16_t list, uint16_t* kind);

uint16_t dbGet_MemberCount(uint16_t list);  // how many members
uint16_t dbGet_MemberCountWithInner(
    uint16_t list);  // the same, a list in the list with its own members
ChannelEntry dbGet_FirstMember(uint16_t list);
bool dbGet_IsMember(uint16_t list, ChannelEntry entry,
                    uint16_t* member = nullptr);  // is it a member?
bool dbGet_FindTalkEntry(uint16_t list,
                         ChannelEntry* entry);  // where to talk; false: not settled yet
bool dbGet_FindScanListOfEntry(ChannelEntry entry,
                               uint16_t* list);     // the scan list of the entry's zone
bool dbGet_IsOnScanListOfZone(ChannelEntry entry);  // is the entry on that list?

// What the first channel in the ring behind an item is; false with 0: the ring has none.
bool dbGet_FirstEntryBehind(uint16_t item, ChannelEntry* entry);

// --- Selective calls. Their codes: 0 to 9, A to F, then - G V Q X; CALL_CODE_END ends them.

constexpr uint8_t CALL_CODE_END = 21;
char dbGet_CodeChar(uint8_t code);  // 0: it has none

// A code in the timing of the call, as a character.
char dbGet_TimingCodeChar(ParamField field, uint16_t call, char withoutTiming);

// What a level of the call asks for; without a call or such a level service 13, nothing.
struct CallLevelEntry {
    uint8_t service;
    bool enabled;
    bool option;
};
CallLevelEntry dbGet_CallLevel(uint16_t call, uint8_t level);

// The level that one code (digits 1) or two decimal ones name.
enum : uint8_t { CALL_LEVEL_NONE = 100, CALL_LEVEL_STORED, CALL_LEVEL_OF_CALLER };
bool dbGet_DecodeCode(const uint8_t* codes, uint8_t digits, uint8_t* level);
bool dbGet_MapCode(uint8_t* level, const uint8_t* codes, uint8_t digits);  // knows V and Q too

// The codes that a field names, with CALL_CODE_END: room for one more than the most. Their number.
uint8_t dbGet_LinkedCodes(uint16_t record, ParamField field, uint8_t* codes, uint8_t most);
uint8_t dbGet_LevelOfDefinition(uint16_t callDefinition);  // the level

// Each appends at a position of a text of the given size, ends the text and gives its new length.
size_t dbGet_CodesToText(std::span<const uint8_t> codes, char* text, size_t position, size_t size);
size_t dbGet_AppendDashes(size_t count, char* text, size_t position, size_t size);
size_t dbGet_FieldCodesText(ParamField field, uint16_t record, char* text, size_t position,
                            size_t size);
size_t dbGet_StoredCallText(uint16_t storedCall, char* text, size_t size);
size_t dbGet_CallDefinitionText(uint16_t callDefinition, char* text, size_t size);

// --- DTMF, for the channels that share a profile's name list

bool dbGet_FindDtmf(uint16_t profile, uint16_t* dtmf);  // false: the profile has no DTMF
bool dbGet_DtmfCallsListed(uint16_t profile);           // numbers of a list may be called
bool dbGet_DtmfCallsOthers(uint16_t profile);           // and any others
uint8_t dbGet_DtmfClass(uint16_t profile);              // 1 or 2
uint8_t dbGet_DtmfDialling(uint16_t profile);           // how numbers are dialled

// The digits of a status in three parts: after which step of the call they are sent.
ParamField dbGet_StatusDigitsField(uint32_t part);
bool dbGet_FindDtmfStatus(uint16_t target, uint16_t profile, uint16_t* status);
uint8_t dbGet_StatusDigitCount(ChannelEntry channel, uint16_t target, uint32_t part);
bool dbGet_HasStatusDigits(ChannelEntry channel, uint16_t target);

// --- DMR profiles

uint8_t dbGet_UnitNet(uint16_t dmr);
uint8_t dbGet_GroupNet(uint16_t dmr);
uint16_t dbGet_LargestPacket(uint16_t dmr);
bool dbGet_HasShortHeader(uint16_t dmr);
uint16_t dbGet_PortA(uint16_t dmr);
uint8_t dbGet_PortIdA(uint16_t dmr);
uint16_t dbGet_PortB(uint16_t dmr);
uint8_t dbGet_PortIdB(uint16_t dmr);

// The highest number of a unit or a group on a DMR channel; 0: the channel has none.
uint32_t dbGet_HighestDmrNumber(ChannelEntry channel);
enum NumberCheck : uint8_t { NUMBER_VALID, NUMBER_OUT_OF_RANGE, NUMBER_OWN };
NumberCheck dbGet_CheckNumber(ChannelEntry channel, const char* text, uint32_t* number,
                              bool allowOwn);

// --- MDC1200: the own unit, and the name of its group. 0 and an empty text on other channels.

uint16_t dbGet_Mdc1200Unit(ChannelEntry channel);
size_t dbGet_Mdc1200GroupName(ChannelEntry channel, char* text, size_t size);

// --- Trunked systems, by their number. Without a personality there are none.

constexpr uint8_t SYSTEM_NONE = 4;
bool dbGet_IsSystem(uint8_t system);  // is there such a system?
uint8_t dbGet_CurrentSelection();     // SYSTEM_NONE: the personality has no system
void dbGet_SetCurrentSelection(uint8_t system);

constexpr uint8_t SYSTEM_TYPE_NONE = 3;
uint8_t dbGet_SystemType();  // the type of the system in use, or SYSTEM_TYPE_NONE

// Records of the system in use, or PARAM_NO_RECORD: its own, which the tables "with system" share,
// and the one (so many places after the first) whose field holds the system's number.
uint16_t dbGet_CurrentSelectionIndex();
uint16_t dbGet_FindOffset(ParamField field, uint16_t offset, uint32_t value);
uint16_t dbGet_FindCurrentIn(ParamField field, uint16_t offset);
uint16_t dbGet_NumberingRecord();
uint16_t dbGet_PermissionsRecord();

bool dbGet_ListOption();  // an option of lists
// Only while the radio works on a trunked system, which the CP task tells.
bool dbGet_AllowsOutsideBearers();  // outside bearers
bool dbGet_ChoosesBearerItself();   // chooses them by itself
void dbGet_SetTrunkedTest(bool (*isTrunked)());

uint32_t dbGet_OwnSystemAddress();  // the own address: prefix and unit

ChannelClass dbGet_KindOfSelection(uint8_t system);
inline ChannelClass dbGet_CurrentKindClass() {
    return dbGet_KindOfSelection(dbGet_CurrentSelection());
}
uint8_t dbGet_NumberStyle();  // 2 for numbers as DMR has them, 1 for others

// The system of a talk-group zone, and the zone's place in it from 1 on; 0 when it has none.
bool dbGet_FindGroupZone(uint16_t zone, uint8_t* system, uint16_t* place);

// The zones that the talk-group directory loaded, as places from 1 on. Without a directory, and
// outside it, PARAM_NO_RECORD and 0.
void dbGet_SetBase(uint16_t firstZone, uint16_t lastZone);
uint16_t dbGet_OffsetFromBase(uint16_t place);
uint16_t dbGet_IndexFromBase(uint16_t zone);

// --- The radio

void dbGet_PortIdentityText(ChannelEntry channel,
                            char (&text)[9]);  // own identity on ports; or empty
bool dbGet_RemembersAlert();
bool dbGet_IsVariantOne();
bool dbGet_HasEmergencyKey();
uint32_t dbGet_CountdownMs();
inline bool dbGet_HasCountdown() { return dbGet_CountdownMs() != 0; }
bool dbGet_StartsWhereItWas();

// Whether the alert outputs are on, if the radio remembers that.
uint8_t dbGet_AlertIsOn();
uint8_t dbGet_StoreAlertIsOn(uint8_t on);  // what it was given

// Flag A: the next channel is entered as a conventional one, whatever it is; for tests.
bool dbGet_FlagA();
void dbGet_SetFlagA(bool on);

// Flag B: the radio is muted by its user; nothing is sent but emergency calls.
bool dbGet_FlagB();
void dbGet_SetFlagB(bool on);

// --- Answers that no setting of this radio changes

inline bool dbGet_StubOut0(uint16_t /*list*/, uint16_t* value) {
    if (value) *value = 0;
    return false;
}
