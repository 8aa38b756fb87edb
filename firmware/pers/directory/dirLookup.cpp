#include "pers/directory/dirLookup.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "pers/core/modes.h"
#include "pers/core/persTask.h"
#include "pers/directory/dirList.h"
#include "pers/lists/listSel.h"
#include "platform/BaseLibrary/checksum.h"
#include "settings/directory.h"
#include "settings/profiles.h"

namespace {

constexpr uint16_t NONE = PARAM_NO_RECORD;

// The index only finds candidates: each is compared with its record, which may have changed since.
enum RowKind : uint8_t { ROW_BINDING, ROW_NUMBER, ROW_DIAL_TEXT, ROW_CODE };
struct IndexRow {
    RowKind kind;
    uint32_t key;  // a number, or the CRC of a text
    uint16_t record;

    auto operator<=>(const IndexRow&) const = default;
};

constinit struct {
    IndexRow rows[DIR_MOST_USER_ENTRIES];
    uint8_t count;
    uint16_t next;  // the entry to look at
    bool ready;
    bool stepPosted;
} self{};

DirEntry userEntry(uint16_t record) { return {LIST_USER_DIRECTORY, record}; }

uint32_t keyOf(const char* text) { return baseLib_Crc16(text, strlen(text)); }
uint32_t keyOf(uint32_t prefix, uint32_t ident) { return ident << 16 | prefix; }

// --- Building the index

void addRow(RowKind kind, uint32_t key, uint16_t record) {
    self.rows[self.count++] = {kind, key, record};
}

void indexEntry(DirEntry entry) {
    char text[DIR_TEXT_SIZE];
    if (!dirRec_Exists(entry) || !dirRec_Name(entry, text) || !dirRec_IsShownName(text)) return;
    if (!sysman_IsNormalOperation()) {
        const TrkDialRecord number = dirRec_BindingSummary(dirRec_BindingOf(entry));
        if (number.valid) addRow(ROW_BINDING, keyOf(number.prefix, number.ident), entry.record);
        return;
    }
    const DirAddress address = dirRec_AddressOf(entry);
    if (dirRec_CodeText(entry, text)) {
        addRow(ROW_CODE, keyOf(text), entry.record);
    } else if (address.kind == ENTRY_ADDRESS_KIND_UNIT) {
        addRow(ROW_NUMBER, address.read(DIR_ADDRESS_UNIT), entry.record);
    } else if (address.kind == ENTRY_ADDRESS_KIND_SHORT_NAME) {
        paramDb_ReadTextOrNone(userAddress_text, address.record, text);
        addRow(ROW_DIAL_TEXT, keyOf(text), entry.record);
    }
}

uintptr_t buildOn(uintptr_t) {
    self.stepPosted = false;
    while (self.next < dirRec_UserCount()) {
        const uint8_t before = self.count;
        indexEntry(userEntry(self.next++));
        if (self.count > before && osTask_DeferUntilIdle(buildOn, 0)) {
            self.stepPosted = true;
            return 0;
        }
    }
    std::sort(self.rows, self.rows + self.count);
    self.ready = true;
    return 0;
}

// --- Looking up

std::span<const IndexRow> rowsFor(RowKind kind, uint32_t key) {
    const std::span<const IndexRow> rows(self.rows, self.ready ? self.count : 0);
    const auto run =
        std::ranges::equal_range(rows, std::pair(kind, key), {},
                                 [](const IndexRow& row) { return std::pair(row.kind, row.key); });
    return {run.begin(), run.end()};
}

template <class Fits>
bool findUserEntry(RowKind kind, uint32_t key, uint16_t* record, Fits fits) {
    for (const IndexRow& row : rowsFor(kind, key)) {
        if (!dirRec_Exists(userEntry(row.record)) || !fits(userEntry(row.record))) continue;
        *record = row.record;
        return true;
    }
    return false;
}

DirEntry ownerOf(ParamField entry, uint16_t record) {
    return {LIST_DIRECTORY, static_cast<uint16_t>(paramDb_ReadOr(entry, record, NONE))};
}

bool nameOf(DirEntry entry, bool withGroup, std::span<char> text, bool* groupAppended = nullptr) {
    const DirTextResult result = dirList_EntryText(entry, withGroup, text);
    if (groupAppended) *groupAppended = result == DIR_NAME_AND_GROUP;
    return result != DIR_NO_NAME;
}

// How well an entry's kind of call (row) fits that of a call (column): ordinary, with priority,
// emergency; then the same as a broadcast.
constexpr uint8_t priorities[6][6] = {
    {5, 4, 4, 4, 3, 2}, {3, 5, 1, 1, 2, 0}, {1, 1, 5, 0, 0, 4},
    {4, 2, 2, 5, 4, 3}, {2, 3, 0, 3, 5, 1}, {0, 0, 3, 2, 1, 5},
};

unsigned classOf(const TrkDialRecord& call) {
    return (call.callKind <= TRUNK_KIND_EMERGENCY ? call.callKind : 0u) +
           (call.isBroadcast ? 3 : 0);
}

// Takes the binding's entry if it has the party's address and fits better; the first one in any
// case.
void dirLookup_BestBinding(const TrunkParty& party, const DirBinding& binding, uint16_t entry,
                           DirectoryMatch* best) {
    const TrkDialRecord stored = dirRec_BindingSummary(binding);
    if (!stored.valid || stored.prefix != party.prefix || stored.ident != party.ident ||
        stored.isGroup == party.isUnit) {
        return;
    }
    TrkDialRecord call{};
    trkCall_DecodeExtras(&call, party.flags);
    const uint8_t priority = priorities[classOf(stored)][classOf(call)];
    if (best->record == NONE || priority > best->priority) *best = {entry, priority};
}

bool findProgrammedBinding(const TrunkParty& party, DirectoryMatch* match) {
    *match = {NONE, 0};
    const ParamRun run = paramDb_FindRun({{entryTrunk_system, listSel_UnitSelector()},
                                          {entryTrunk_unit, party.ident},
                                          {entryTrunk_prefix, party.prefix}});
    for (uint16_t record = run.first; record < run.end; record++) {
        const DirBinding binding = dirRec_Binding(LIST_DIRECTORY, record);
        dirLookup_BestBinding(party, binding, binding.read(DIR_BINDING_ENTRY), match);
    }
    return match->record != NONE;
}

// The user's entry, unless a programmed one fits better.
uint16_t positionOf(const TrunkParty& party) {
    if (party.ident == 0) return 0;
    DirectoryMatch own;
    DirectoryMatch programmed;
    const bool hasOwn = dirLookup_FindBinding(party, &own);
    if (findProgrammedBinding(party, &programmed) &&
        (!hasOwn || own.priority < programmed.priority)) {
        return dirList_PositionWord(LIST_DIRECTORY, programmed.record);
    }
    return hasOwn ? dirList_PositionWord(LIST_USER_DIRECTORY, own.record) : 0;
}

}  // namespace

void dirLookup_BuildIndex() {
    self.ready = false;
    self.count = 0;
    self.next = 0;
    if (!self.stepPosted) buildOn(0);
}

bool dirLookup_FindNumber(uint32_t number, uint16_t profile, uint16_t* record) {
    const uint32_t contactList = paramDb_ReadOr(profile_contactList, profile, NONE);
    return findUserEntry(ROW_NUMBER, number, record, [&](DirEntry entry) {
        const DirAddress address = dirRec_AddressOf(entry);
        return address.read(DIR_ADDRESS_UNIT) == number &&
               dirRec_Kind4Value(address) == contactList;
    });
}

bool dirLookup_NameForNumber(uint32_t number, uint16_t profile, bool withGroup, char* text,
                             size_t size, bool* groupAppended, uint16_t* record) {
    DirEntry entry = userEntry(NONE);
    if (!dirLookup_FindNumber(number, profile, &entry.record)) {
        ParamRun run = paramDb_FindRun(
            {{entryAddress_contactList, paramDb_ReadOr(profile_contactList, profile, NONE)},
             {entryAddress_unit, number}});
        while (run.first < run.end &&
               paramDb_ReadField(entryAddress_kind, run.first) != ENTRY_ADDRESS_KIND_UNIT) {
            run.first++;
        }
        entry = ownerOf(entryAddress_entry, run.first < run.end ? run.first : NONE);
    }
    if (record) *record = entry.record;
    return nameOf(entry, withGroup, {text, size}, groupAppended);
}

bool dirLookup_FindCode(const char* code, uint16_t* record) {
    return findUserEntry(ROW_CODE, keyOf(code), record, [&](DirEntry entry) {
        char stored[DIR_CODE_LENGTH + 1];
        return dirRec_CodeText(entry, stored) && strcmp(stored, code) == 0;
    });
}

bool dirLookup_NameForCode(const char* code, bool withGroup, std::span<char> text) {
    DirEntry entry = userEntry(NONE);
    if (code[0] == '\0' || dirLookup_FindCode(code, &entry.record)) {
        return nameOf(entry, withGroup, text);
    }
    uint16_t record = 0;
    for (; paramDb_HasRecord(table_entryCode, record); record++) {
        char stored[DIR_CODE_LENGTH + 1];
        paramDb_ReadTextOrNone(entryCode_code, record, stored);
        if (strcmp(stored, code) == 0) break;
    }
    return nameOf(ownerOf(entryCode_entry, record), withGroup, text);
}

bool dirLookup_NameForDialText(const char* dialText, uint16_t profile, std::span<char> text,
                               uint16_t* record) {
    const uint32_t shortNameList = paramDb_ReadOr(profile_shortNameList, profile, NONE);
    uint16_t found = NONE;
    findUserEntry(ROW_DIAL_TEXT, keyOf(dialText), &found, [&](DirEntry entry) {
        const DirAddress address = dirRec_AddressOf(entry);
        char stored[DIR_TEXT_SIZE];
        paramDb_ReadTextOrNone(userAddress_text, address.record, stored);
        return dirRec_Kind5Value(address) == shortNameList && strcmp(stored, dialText) == 0;
    });
    if (record) *record = found;
    return nameOf(userEntry(found), false, text);
}

bool dirLookup_FindBinding(const TrunkParty& party, DirectoryMatch* match) {
    *match = {NONE, 0};
    for (const IndexRow& row : rowsFor(ROW_BINDING, keyOf(party.prefix, party.ident))) {
        const DirEntry entry = userEntry(row.record);
        if (dirRec_Exists(entry)) {
            dirLookup_BestBinding(party, dirRec_BindingOf(entry), row.record, match);
        }
    }
    return match->record != NONE;
}

bool dirLookup_NameForAddress(const TrunkParty& party, const DirectoryNameForm& form,
                              uint16_t* positionWord, std::span<char> text, bool* groupAppended) {
    if (*positionWord == 0) *positionWord = positionOf(party);
    const DirEntry entry{
        *positionWord & DIR_POSITION_OF_USER ? LIST_USER_DIRECTORY : LIST_DIRECTORY,
        static_cast<uint16_t>((*positionWord & ~DIR_POSITION_OF_USER) - 1)};
    if (!nameOf(entry, form.withGroup, text, groupAppended)) return false;
    if (!form.withAddress) return true;

    char own[sizeof DirectoryDetails::addressText.text];
    const char* address = form.address;
    if (!address || address[0] == '\0') {
        sysman_FormatTrunkNumber(dirRec_BindingSummary(dirRec_BindingOf(entry)), own);
        address = own;
    }
    if (address[0] != '\0') {
        baseLib_StrlcatUtf8(text.data(), "\n", text.size());
        baseLib_StrlcatUtf8(text.data(), address, text.size());
    }
    return true;
}
