// The records of both directories. The programmed one and the user's own keep their entries in
// tables of the same shape, so one set of readers serves both. An entry has an address for DMR
// channels, bindings to trunked systems, a code for the radio's own data link and, if programmed, a
// preset (its "target"). What doesn't exist reads as none. In the task PERS.
#pragma once
#include <span>

#include "pers/interface/directoryMessages.h"
#include "pers/interface/trunkMessages.h"
#include "settings/directory.h"
#include "storage/config/channelNumbers.h"
#include "storage/config/paramLinks.h"

constexpr uint16_t DIR_MOST_USER_ENTRIES = 100;
constexpr uint8_t DIR_MOST_TEAMS = 50;
constexpr size_t DIR_CODE_LENGTH = 8;
constexpr size_t DIR_TEXT_SIZE = 3 * 62 + 1;  // holds any name or address text, as UTF-8

enum DirField : uint8_t {
    DIR_FIELD_NAME,  // programmed: a listItem; else the text itself
    DIR_FIELD_BINDINGS,
    DIR_FIELD_ADDRESS,
    DIR_FIELD_CODE,
    DIR_FIELD_TEAM,

    DIR_BINDING_SYSTEM,
    DIR_BINDING_ENTRY,
    DIR_BINDING_KIND,
    DIR_BINDING_TEXT,
    DIR_BINDING_PREFIX,
    DIR_BINDING_IDENT,
    DIR_BINDING_ORIGIN,
    DIR_BINDING_CALL_KIND,
    DIR_BINDING_BROADCAST,
    DIR_BINDING_EXTRA,
    DIR_BINDING_NO_EXTRA_BYTE,

    DIR_ADDRESS_ENTRY,
    DIR_ADDRESS_KIND,
    DIR_ADDRESS_CONTACT_LIST,
    DIR_ADDRESS_UNIT,
    DIR_ADDRESS_GROUP_LIST,
    DIR_ADDRESS_SHORT_NAME_LIST,
    DIR_CODE_TEXT,
};
ParamField dirRec_FieldId(ListType list, DirField field);

struct DirRecord {
    ListType list;
    uint16_t record;

    bool isUsers() const { return list == LIST_USER_DIRECTORY; }
    uint32_t read(DirField field, uint32_t withoutRecord = 0) const {
        return paramDb_ReadOr(dirRec_FieldId(list, field), record, withoutRecord);
    }
};

// --- Entries

struct DirEntry : DirRecord {};

uint16_t dirRec_ProgrammedCount();
uint16_t dirRec_UserCount();  // free ones included
// Of one of the two directories, and not free.
bool dirRec_Exists(DirEntry entry);
bool dirRec_IsHidden(DirEntry entry);
uint8_t dirRec_GroupId(DirEntry entry);  // its team; 0: none
bool dirRec_Name(DirEntry entry, std::span<char> name);
bool dirRec_IsShownName(const char* name);  // it begins with something that can be seen

// Eight digits, capitals or asterisks; else false, and empty.
bool dirRec_CodeText(DirEntry entry, std::span<char> code = {});
bool dirRec_IsCode(const char* text);
bool dirRec_NetworkOption(uint16_t profile);  // its channels can send to a code

// --- Addresses

struct DirAddress : DirRecord {
    ParamEntryAddressKind kind;

    bool isPlace() const {
        return kind == ENTRY_ADDRESS_KIND_CHANNEL || kind == ENTRY_ADDRESS_KIND_SCAN_LIST;
    }
};
DirAddress dirRec_AddressOf(DirEntry entry);

// Of a place: its record of channelEntry or scanList; PARAM_NO_RECORD: it doesn't exist any more.
uint16_t dirRec_AddressRef(const DirAddress& address);
uint16_t dirRec_ZoneOf(bool isScanList, uint16_t record);

// The lists of a profile that an address belongs to: groups, contacts, short names, statuses,
// functions.
inline uint16_t dirRec_Kind3Value(const DirAddress& a) { return a.read(DIR_ADDRESS_GROUP_LIST); }
inline uint16_t dirRec_Kind4Value(const DirAddress& a) { return a.read(DIR_ADDRESS_CONTACT_LIST); }
inline uint16_t dirRec_Kind5Value(const DirAddress& a) {
    return a.read(DIR_ADDRESS_SHORT_NAME_LIST);
}
uint16_t dirRec_Kind6Key(const DirAddress& address);
uint16_t dirRec_Kind7Key(const DirAddress& address);

enum DirParty : uint8_t { DIR_PARTY_ALL, DIR_PARTY_GROUP, DIR_PARTY_UNIT };
DirParty dirRec_Kind6Selector(const DirAddress& address);  // whom the status goes to
DirParty dirRec_Kind7Selector(const DirAddress& address);  // and the function

// --- Bindings

struct DirBinding : DirRecord {
    ParamEntryTrunkKind kind;  // none: there is no such binding

    bool isNumber() const {
        return kind == ENTRY_TRUNK_KIND_GROUP || kind == ENTRY_TRUNK_KIND_UNIT;
    }
};
DirBinding dirRec_Binding(ListType list, uint16_t record);
DirBinding dirRec_FirstBinding(DirEntry entry);
DirBinding dirRec_BindingOf(DirEntry entry);  // to the system in use
TrkDialRecord dirRec_BindingSummary(const DirBinding& binding);
bool dirRec_BindingText(const DirBinding& binding, std::span<char> text);

// --- Presets

enum DirTargetKind : uint8_t {
    DIR_TARGET_OWN_CHANNEL,
    DIR_TARGET_CHANNEL,
    DIR_TARGET_SCAN_LIST,
    DIR_TARGET_NONE,
};
struct DirTarget {
    uint16_t preset;
    DirTargetKind kind;
    DirTargetType type;
    uint16_t place;  // a channel, or a scan list
};
DirTarget dirRec_TargetOf(DirEntry entry);
uint16_t dirRec_TargetNetwork(const DirTarget& target, ChannelEntry channel);  // the profile there
uint16_t dirRec_TargetFunction(const DirTarget& target);  // of table remoteFunction
// The entry has a code, and one can be sent to where it leads.
bool dirRec_SendsToCode(DirEntry entry, ChannelEntry channel);
