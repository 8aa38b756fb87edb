#include "pers/directory/dirEdit.h"

#include <strings.h>

#include <cstring>

#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/core/persTask.h"
#include "pers/directory/dirLookup.h"
#include "pers/directory/dirReq.h"
#include "pers/lists/listSel.h"
#include "pers/lists/listSvc.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "settings/directory.h"
#include "settings/scanning.h"
#include "settings/zones.h"
#include "storage/config/paramEdit.h"

namespace {

constexpr uint16_t NONE = PARAM_NO_RECORD;
constexpr uint8_t DATABASE = 1;

DirEntry userEntry(uint16_t record) { return {LIST_USER_DIRECTORY, record}; }

// Also one that is hidden on this channel is taken. NONE: the directory is full.
uint16_t firstFreeEntry() {
    for (uint16_t record = 0; record < dirRec_UserCount(); record++) {
        if (!dirRec_Exists(userEntry(record))) return record;
    }
    return NONE;
}

// --- An entry's address, as it is to be stored. It has one of the three, or none.

struct NewAddress {
    ParamEntryAddressKind kind;
    uint16_t list;    // of groups, contacts or short names; of a place: its zone
    uint32_t number;  // of the group, the unit or the place

    ParamEntryTrunkKind bindingKind;
    TrkDialRecord dialled;

    char code[DIR_CODE_LENGTH + 1];

    char text[DIR_TEXT_SIZE];  // of a short name, or of a binding

    bool exists() const {
        return kind != ENTRY_ADDRESS_KIND_NONE || bindingKind != ENTRY_TRUNK_KIND_NONE || code[0];
    }
};

void setPlace(NewAddress* address, bool isScanList, uint16_t record) {
    if (!paramDb_HasRecord(isScanList ? table_scanList : table_channelEntry, record)) return;
    address->kind = isScanList ? ENTRY_ADDRESS_KIND_SCAN_LIST : ENTRY_ADDRESS_KIND_CHANNEL;
    address->list = dirRec_ZoneOf(isScanList, record);
    address->number = paramDb_ReadField(isScanList ? scanList_number : channelEntry_number, record);
}

void setDialled(NewAddress* address, const TrkDialRecord& dialled) {
    address->bindingKind = dialled.isGroup ? ENTRY_TRUNK_KIND_GROUP : ENTRY_TRUNK_KIND_UNIT;
    address->dialled = dialled;
}

// --- Writing. After a write that failed, the others do nothing.

struct Edit {
    ParamDbEditSession* session;
    bool failed;

    void set(ParamField field, uint16_t record, uint32_t value) {
        if (failed) return;
        paramDb_WriteField(session, field, record, 0, value);
        failed = paramDb_WaitEdit(session) != 0;
    }

    // The database holds texts in the radio's code page.
    void setText(ParamField field, uint16_t record, const char* text) {
        uint8_t letters[63];
        const uint8_t capacity = paramDb_RequireField(nullptr, field);
        if (capacity >= sizeof letters) sysErr_Record(395, field, capacity);
        failed = failed || capacity >= sizeof letters ||
                 baseLib_TextConvertFill({letters, capacity + 1u}, TEXT_CODEC_UTF8,
                                         TEXT_CODEC_CODEPAGE, text) != TEXT_OK;
        if (failed) return;
        paramDb_WriteArray(session, field, record, capacity, PARAM_BYTES, letters);
        failed = paramDb_WaitEdit(session) != 0;
    }
};

Edit beginEdit() {
    Edit edit{};
    edit.failed = !paramDb_IsLoaded(DATABASE) || !paramDb_BeginEdit(DATABASE, &edit.session, true);
    return edit;
}

// An entry has the binding, the address and the code of its own number.
void dirEdit_LinkRecords(Edit& edit, uint16_t entry) {
    for (const ParamField link : {userEntry_trunkLink, userTrunk_entry, userEntry_address,
                                  userAddress_entry, userEntry_code, userCode_entry}) {
        edit.set(link, entry, entry);
    }
}

void dirEdit_WriteBindingNumber(Edit& edit, uint16_t entry, const TrkDialRecord& dialled) {
    edit.set(userTrunk_ownFleetForm, entry, dialled.origin);
    edit.set(userTrunk_prefix, entry, dialled.prefix);
    edit.set(userTrunk_unit, entry, dialled.ident);
    edit.set(userTrunk_broadcast, entry, dialled.isBroadcast);
    edit.set(userTrunk_callKind, entry, dialled.callKind);
    edit.set(userTrunk_fleetBase, entry, dialled.extra);
    edit.set(userTrunk_threeDigitFleet, entry, dialled.extraByte == 0);
}

// Nothing is left of the one before, which may have been that of a deleted entry.
void writeAddress(Edit& edit, uint16_t entry, const NewAddress& address) {
    edit.set(userAddress_kind, entry, address.kind);
    if (address.kind == ENTRY_ADDRESS_KIND_CHANNEL ||
        address.kind == ENTRY_ADDRESS_KIND_SCAN_LIST) {
        edit.set(userAddress_zone, entry, address.list);
        edit.set(userAddress_number, entry, address.number);
    } else if (address.kind == ENTRY_ADDRESS_KIND_GROUP) {
        edit.set(userAddress_groupList, entry, address.list);
        edit.set(userAddress_groupNumber, entry, address.number);
    } else if (address.kind == ENTRY_ADDRESS_KIND_UNIT) {
        edit.set(userAddress_contactList, entry, address.list);
        edit.set(userAddress_unit, entry, address.number);
    } else if (address.kind == ENTRY_ADDRESS_KIND_SHORT_NAME) {
        edit.set(userAddress_shortNameList, entry, address.list);
        edit.setText(userAddress_text, entry, address.text);
    }

    edit.set(userTrunk_kind, entry, address.bindingKind);
    if (address.bindingKind != ENTRY_TRUNK_KIND_NONE) {
        edit.set(userTrunk_system, entry, listSel_UnitSelector());
        edit.setText(userTrunk_text, entry, address.text);
        dirEdit_WriteBindingNumber(edit, entry, address.dialled);
    }

    edit.setText(userCode_code, entry, address.code);
}

// --- The end of an edit

struct Change {
    ListKey key;  // of the list that it was asked for through
    uint32_t operation;
    bool isStore;  // else an operation of the list
    bool locates;
    DirectoryChanged notice;
    uint16_t entry;
};

void answerStore(Requester requester, uint32_t operation, DirectoryStoreResult result) {
    pers_PostFor(requester,
                 DirectoryStoreAnswer{.operation = static_cast<DirectoryStoreOperation>(operation),
                                      .result = result});
}

void dirEdit_NotifyLists(bool locate, uint16_t entry) {
    osMsg_Send(TASK_ID_PERS, UserDirectoryNotice{{.locate = locate, .item = entry}});
}

void dirEdit_NotifyChanged(const Change& change) {
    DirectoryChanged notice = change.notice;
    if (!notice.all) notice.positionWord = dirList_PositionWord(LIST_USER_DIRECTORY, change.entry);
    pers_PostFor({3, 0}, notice);
}

void finish(const Change& change, bool isStored) {
    if (isStored) {
        dirLookup_BuildIndex();
        dirEdit_NotifyLists(change.locates, change.entry);
        dirEdit_NotifyChanged(change);
    }
    if (change.isStore) {
        answerStore(change.key.client, change.operation, isStored ? DIR_STORED : DIR_STORE_FAILED);
    } else {
        listSvc_SendOperationResult(change.key, change.operation,
                                    isStored ? LIST_DONE : LIST_NOT_STORED);
    }
}

void onCommitted(Change* change, bool isStored) {
    finish(*change, isStored);
    osHeap_Free(change);
}

void postCommitted(ParamDbEditSession*, uint32_t status, uintptr_t change) {
    osMsg_Call<onCommitted>(TASK_ID_PERS, reinterpret_cast<Change*>(change), status == 0);
}

void endEdit(Edit& edit, const Change& change) {
    if (edit.failed) {
        if (edit.session) paramDb_CloseEdit(&edit.session);
        return finish(change, false);
    }
    auto* kept = osHeap_New<Change>();
    *kept = change;
    paramDb_StartCommit(&edit.session, postCommitted, reinterpret_cast<uintptr_t>(kept));
}

// --- Namesakes

// One that is of no use on this kind of channel is none; nor is any on a trunked system.
uint16_t dirEdit_FindDuplicate(const DirContext& context, const char* name, uint8_t team,
                               uint16_t except) {
    if (!sysman_IsNormalOperation()) return NONE;
    for (uint16_t record = 0; record < dirRec_UserCount(); record++) {
        const DirEntry entry = userEntry(record);
        if (record == except || !dirRec_Exists(entry) || dirRec_GroupId(entry) != team) continue;
        char other[DIR_TEXT_SIZE];
        dirRec_Name(entry, other);
        if (strcasecmp(name, other) != 0) continue;
        const DirAddress address = dirRec_AddressOf(entry);
        const bool counts = context.isDmr ? address.kind != ENTRY_ADDRESS_KIND_NONE
                                          : address.isPlace() || dirRec_CodeText(entry);
        if (counts) return record;
    }
    return NONE;
}

// --- Storing what the user has typed

bool hasAddress(const DirectoryStoreRequest& request) {
    return request.address[0] != '\0' || request.ident != 0;
}

DirectoryStoreResult parseOnChannel(const DirectoryStoreRequest& request, const DirContext& context,
                                    NewAddress* address) {
    const char* text = request.address;
    const DirectoryItemClass form = request.addressForm;
    if (form == DIR_ITEM_UNIT) {
        if (dbGet_NumberFromText(context.channel, text, &address->number)) {
            address->kind = ENTRY_ADDRESS_KIND_UNIT;
            address->list = context.contactList;
        }
    } else if (form == DIR_ITEM_DIAL_TEXT) {
        if (text[0] == '\0') {
            sysErr_Record(230);
            return DIR_STORE_FAILED;
        }
        address->kind = ENTRY_ADDRESS_KIND_SHORT_NAME;
        address->list = context.shortNameList;
        strcpy(address->text, text);
    } else if (form == DIR_ITEM_CHANNEL || form == DIR_ITEM_SCAN_LIST) {
        uint32_t number;
        if (!request.keepsReference && baseLib_ParseDecimal(&number, strlen(text), text)) {
            const uint16_t zone = listSel_SelectedEntry();
            setPlace(address, true,
                     paramDb_FindFirst({{scanList_zone, zone}, {scanList_number, number}}));
            setPlace(address, false,
                     paramDb_FindFirst({{channelEntry_zone, zone}, {channelEntry_number, number}}));
        }
    } else if (form == DIR_ITEM_CODE) {
        if (strlen(text) != DIR_CODE_LENGTH) {
            sysErr_Record(261, strlen(text));
            return DIR_STORE_FAILED;
        }
        if (dirRec_IsCode(text)) strcpy(address->code, text);
    } else if (form > DIR_ITEM_GROUP) {
        return DIR_STORE_FAILED;
    } else {
        sysErr_Record(413, form);
    }
    return address->exists() ? DIR_STORED : DIR_ADDRESS_UNUSABLE;
}

DirectoryStoreResult parseOnSystem(const DirectoryStoreRequest& request, NewAddress* address) {
    TrkDialRecord dialled{};
    TrkDialOutcome outcome = TRK_DIAL_INVALID;
    if (request.address[0] != '\0') outcome = sysman_ParseTrunkNumber(request.address, &dialled);
    const bool takesParts = request.address[0] == '\0' || request.operation == DIR_LOOK_UP_ADDRESS;
    if (outcome == TRK_DIAL_INVALID && takesParts && request.ident != 0) {
        dialled = {.origin = 1, .prefix = request.prefix, .ident = request.ident, .valid = true};
        trkCall_DecodeExtras(&dialled, request.callFlags);
        outcome = TRK_DIAL_NUMBER;
    }
    switch (outcome) {
        case TRK_DIAL_NUMBER:
            setDialled(address, dialled);
            return DIR_STORED;
        case TRK_DIAL_TEXT:
            address->bindingKind = ENTRY_TRUNK_KIND_TEXT;
            strcpy(address->text, request.address);
            return DIR_STORED;
        case TRK_DIAL_INVALID:
            break;
    }
    return DIR_ADDRESS_UNUSABLE;
}

DirectoryStoreResult parseAddress(const DirectoryStoreRequest& request, const DirContext& context,
                                  NewAddress* address) {
    return sysman_IsNormalOperation() ? parseOnChannel(request, context, address)
                                      : parseOnSystem(request, address);
}

void dirEdit_Store(const ListKey& key, const DirContext& context,
                   const DirectoryStoreRequest& request) {
    const auto refuse = [&](DirectoryStoreResult result) {
        answerStore(key.client, request.operation, result);
    };
    const uint16_t entry = request.entry;
    const bool isNew = request.operation == DIR_STORE_NEW;
    const bool newName = request.name[0] != '\0' && request.operation != DIR_STORE_ADDRESS;
    const bool newAddress = hasAddress(request) && request.operation != DIR_STORE_NAME;
    if (!newName && !newAddress) return refuse(DIR_STORED);
    const bool isFree = !dirRec_Exists(userEntry(entry));
    const bool hasName = newName ? dirRec_IsShownName(request.name) : !isNew;
    if (entry >= dirRec_UserCount() || isFree != isNew || !hasName) return refuse(DIR_STORE_FAILED);
    NewAddress address{};
    if (newAddress) {
        const DirectoryStoreResult result = parseAddress(request, context, &address);
        if (result != DIR_STORED) return refuse(result);
    }

    Edit edit = beginEdit();
    dirEdit_LinkRecords(edit, entry);
    if (newName) edit.setText(userEntry_name, entry, request.name);
    if (newAddress || isNew) writeAddress(edit, entry, address);
    if (isNew) edit.set(userEntry_team, entry, request.team);
    endEdit(edit, {.key = key,
                   .operation = request.operation,
                   .isStore = true,
                   .locates = true,
                   .notice = {.addressChanged = newAddress, .nameChanged = newName},
                   .entry = entry});
}

// --- Is an address in the directory already?

uint16_t findDialText(const char* text) {
    for (uint16_t record = 0; record < dirRec_UserCount(); record++) {
        const DirBinding binding = dirRec_BindingOf(userEntry(record));
        char stored[DIR_TEXT_SIZE];
        if (dirRec_Exists(userEntry(record)) && binding.kind == ENTRY_TRUNK_KIND_TEXT &&
            dirRec_BindingText(binding, stored) && strcmp(stored, text) == 0) {
            return record;
        }
    }
    return NONE;
}

uint16_t findDialled(const TrkDialRecord& dialled) {
    constexpr uint16_t flagsOfKinds[] = {0, TRUNK_CALL_PRIORITY, TRUNK_CALL_EMERGENCY};
    uint16_t flags = flagsOfKinds[dialled.callKind];
    if (dialled.isGroup) flags |= TRUNK_CALL_GROUP;
    if (dialled.isBroadcast) flags |= TRUNK_CALL_BROADCAST;
    DirectoryMatch match;
    dirLookup_FindBinding({dialled.prefix, dialled.ident, !dialled.isGroup, flags}, &match);
    return match.priority == DIR_EXACT_MATCH ? match.record : NONE;
}

// The entry that has the address; the details say what a new one would have.
uint16_t findAddress(const NewAddress& address, const DirContext& context,
                     DirectoryDetails* details) {
    uint16_t known = NONE;
    if (address.code[0] != '\0') {
        details->itemClass = DIR_ITEM_CODE;
        details->code.set(address.code);
        dirLookup_FindCode(address.code, &known);
    } else if (address.kind == ENTRY_ADDRESS_KIND_UNIT) {
        details->itemClass = DIR_ITEM_UNIT;
        details->number = address.number;
        dirLookup_FindNumber(address.number, context.profile, &known);
    } else if (address.bindingKind == ENTRY_TRUNK_KIND_TEXT) {
        details->itemClass = DIR_ITEM_DIAL_TEXT;
        known = findDialText(address.text);
    } else {
        details->itemClass = address.dialled.isGroup ? DIR_ITEM_GROUP : DIR_ITEM_UNIT;
        details->prefix = address.dialled.prefix;
        details->number = address.dialled.ident;
        known = findDialled(address.dialled);
    }
    return known;
}

void dirEdit_LookupAddress(const ListKey& key, const DirContext& context,
                           const DirectoryStoreRequest& request) {
    const auto answer = [&](DirectoryStoreResult result) {
        answerStore(key.client, request.operation, result);
    };
    if (sysman_IsNormalOperation() && request.addressForm != DIR_ITEM_CODE &&
        request.addressForm != DIR_ITEM_UNIT) {
        sysErr_Record(769, request.addressForm);
        return answer(DIR_STORE_FAILED);
    }
    NewAddress address{};
    if (parseAddress(request, context, &address) != DIR_STORED) return answer(DIR_ADDRESS_UNUSABLE);

    const uint16_t free = firstFreeEntry();
    DirectoryDetails details = dirReq_Details(context, userEntry(free), DIR_DETAILS_UNKNOWN);
    if (const uint16_t known = findAddress(address, context, &details); known != NONE) {
        dirEdit_NotifyLists(true, known);
        return answer(DIR_ADDRESS_KNOWN);
    }
    if (free == NONE) return answer(DIR_STORE_FAILED);
    char text[sizeof details.addressText.text] = "";
    if (request.address[0] == '\0') sysman_FormatTrunkNumber(address.dialled, text);
    details.addressText.set(text[0] != '\0' ? text : request.address);
    details.name.set(request.name);
    pers_PostFor(key.client, details);
}

// --- Copying a programmed entry

// What the user's tables can't hold (statuses, functions, tones) leaves it without an address.
void copyAddress(DirEntry from, NewAddress* to) {
    const DirAddress address = dirRec_AddressOf(from);
    const ResolvedAddress resolved = dirReq_ResolveAddress(address);
    if (!resolved.complete) return;
    if (address.isPlace()) {
        setPlace(to, address.kind == ENTRY_ADDRESS_KIND_SCAN_LIST, resolved.reference);
    } else if (address.kind == ENTRY_ADDRESS_KIND_GROUP && resolved.number <= UINT16_MAX) {
        *to = {address.kind, dirRec_Kind3Value(address), resolved.number};
    } else if (address.kind == ENTRY_ADDRESS_KIND_UNIT) {
        *to = {address.kind, dirRec_Kind4Value(address), resolved.number};
    } else if (address.kind == ENTRY_ADDRESS_KIND_SHORT_NAME) {
        *to = {address.kind, dirRec_Kind5Value(address)};
        dirReq_KindText(address, to->text);
    }
}

// Of all that the entry has, what serves here.
void addressToCopy(const DirContext& context, DirEntry from, NewAddress* to) {
    if (!sysman_IsNormalOperation()) {
        const DirBinding binding = dirRec_BindingOf(from);
        to->bindingKind = binding.kind;
        to->dialled = dirRec_BindingSummary(binding);
        dirRec_BindingText(binding, to->text);
        return;
    }
    if (!context.isDmr && dirRec_CodeText(from, to->code)) return;
    const DirTarget target = dirRec_TargetOf(from);
    const bool leadsToPlace =
        target.kind == DIR_TARGET_CHANNEL || target.kind == DIR_TARGET_SCAN_LIST;
    const bool byTarget =
        context.isDmr ? dirRec_AddressOf(from).kind == ENTRY_ADDRESS_KIND_NONE : leadsToPlace;
    if (!byTarget) return copyAddress(from, to);
    if (leadsToPlace) return setPlace(to, target.kind == DIR_TARGET_SCAN_LIST, target.place);
    sysErr_Record(482, target.kind);
}

void dirEdit_CopyProgrammedEntry(const ListKey& key, const DirContext& context, DirEntry from,
                                 bool replaces) {
    const auto refuse = [&](ListResult result) {
        listSvc_SendOperationResult(key, DIR_COPY, result);
    };
    char name[DIR_TEXT_SIZE];
    NewAddress address{};
    addressToCopy(context, from, &address);
    if (!dirRec_Name(from, name) || !dirRec_IsShownName(name) || !address.exists()) {
        return refuse(LIST_NOT_STORED);
    }
    const uint8_t team = dirRec_GroupId(from);
    const uint16_t namesake = dirEdit_FindDuplicate(context, name, team, NONE);
    if (namesake != NONE && !replaces) return refuse(LIST_NAME_IN_USE);
    const uint16_t entry = namesake != NONE ? namesake : firstFreeEntry();
    if (entry == NONE) return refuse(LIST_FULL);

    Edit edit = beginEdit();
    dirEdit_LinkRecords(edit, entry);
    writeAddress(edit, entry, address);
    edit.set(userEntry_team, entry, team);
    edit.setText(userEntry_name, entry, name);
    endEdit(edit, {.key = key,
                   .operation = DIR_COPY,
                   .notice = {.addressChanged = true, .nameChanged = true},
                   .entry = entry});
}

// --- Deleting: an entry without a name is free

void deleteEntries(const ListKey& key, DirectoryOperation operation, ParamRun entries) {
    Edit edit = beginEdit();
    for (uint16_t record = entries.first; record < entries.end; record++) {
        if (dirRec_Exists(userEntry(record))) edit.setText(userEntry_name, record, "");
    }
    endEdit(edit, {.key = key,
                   .operation = operation,
                   .notice = {.all = operation == DIR_DELETE_ALL, .addressChanged = true},
                   .entry = entries.first});
}

constexpr struct OperationRow {
    uint32_t operation;
    ListType list;
    bool onEntry;
    int error;  // on the other list
} operations[] = {
    {0, LIST_NONE, false, 384},
    {DIR_COPY, LIST_DIRECTORY, true, 317},
    {DIR_DELETE, LIST_USER_DIRECTORY, true, 367},
    {DIR_NEW, LIST_USER_DIRECTORY, false, 342},
    {DIR_EDIT, LIST_USER_DIRECTORY, false, 356},
    {DIR_COPY_REPLACING, LIST_DIRECTORY, true, 317},
    {DIR_DELETE_ALL, LIST_USER_DIRECTORY, false, 378},
};
static_assert(table_IsIndexedBy(&OperationRow::operation, operations));

bool isDirectory(ListType type) {
    return type == LIST_DIRECTORY || type == LIST_DIRECTORY_TEAMS || type == LIST_USER_DIRECTORY;
}

}  // namespace

void dirEdit_OnListOperation(const ListAction& action) {
    if (action.command >= std::size(operations)) return;
    const OperationRow& row = operations[action.command];
    const ListKey& key = action.key;
    if (row.list != key.type) {
        sysErr_Record(row.error, key.type);
        return;
    }
    const DirContext& context = static_cast<const DbListCursor&>(action.state).context;
    const DirEntry entry = dirList_RecordIndex(action.state);
    const auto operation = static_cast<DirectoryOperation>(action.command);
    if (row.onEntry && (!action.arrived || dirList_Classify(context, entry) == DIR_HIDDEN)) {
        return listSvc_SendOperationResult(key, operation, LIST_NOT_STORED);
    }
    switch (operation) {
        case DIR_COPY:
        case DIR_COPY_REPLACING:
            return dirEdit_CopyProgrammedEntry(key, context, entry,
                                               operation == DIR_COPY_REPLACING);
        case DIR_DELETE:
            return deleteEntries(key, operation,
                                 {entry.record, static_cast<uint16_t>(entry.record + 1)});
        case DIR_DELETE_ALL:
            return deleteEntries(key, operation, {0, dirRec_UserCount()});
        case DIR_EDIT:
            return dirReq_SendDetails(key, entry, DIR_DETAILS_EDIT);
        case DIR_NEW:
            if (firstFreeEntry() == NONE)
                return listSvc_SendOperationResult(key, operation, LIST_FULL);
            return dirReq_SendDetails(key, userEntry(firstFreeEntry()), DIR_DETAILS_NEW);
    }
}

void dirEdit_OnStore(const DirectoryStoreRequest& asked) {
    DirectoryStoreRequest request = asked;
    request.name[sizeof request.name - 1] = request.address[sizeof request.address - 1] = '\0';
    const Requester requester = pers_RequesterOf(request);
    ListKey key;
    if (request.slot == LIST_NO_SLOT || !list_CheckSlotOwner(request.slot, requester, &key) ||
        !isDirectory(key.type)) {
        return answerStore(requester, request.operation, DIR_STORE_FAILED);
    }
    const DirContext& context =
        static_cast<const DbListCursor*>(list_RegistrationSlot(key))->context;
    const auto isNameInUse = [&] {
        return dirEdit_FindDuplicate(context, request.name, request.team, request.entry) != NONE;
    };
    switch (request.operation) {
        case DIR_CHECK_NAME:
            return answerStore(requester, request.operation,
                               isNameInUse() ? DIR_NAME_IN_USE : DIR_STORED);
        case DIR_STORE_NAME:
            if (isNameInUse()) return answerStore(requester, request.operation, DIR_NAME_IN_USE);
            return dirEdit_Store(key, context, request);
        case DIR_STORE_NEW:
        case DIR_STORE_ADDRESS:
            return dirEdit_Store(key, context, request);
        case DIR_LOOK_UP_ADDRESS:
            return dirEdit_LookupAddress(key, context, request);
    }
}

bool dbGet_NumberFromText(ChannelEntry channel, const char* text, uint32_t* number) {
    constexpr size_t DIGITS = 8;
    constexpr size_t LEAST_TO_COMPLETE = 3;
    const size_t length = strlen(text);
    if (length > DIGITS || !dbGet_IsDmrChannel(channel)) return false;
    char digits[DIGITS + 1] = "";
    baseLib_U32ToDecimalFixed(length >= LEAST_TO_COMPLETE ? dbGet_OwnNumber(channel) : 0, DIGITS,
                              digits);
    memcpy(digits + DIGITS - length, text, length);
    return dbGet_CheckNumber(channel, digits, number, true) == NUMBER_VALID;
}
