#include "pers/lists/listSel.h"

#include "pers/channel/posDial.h"
#include "pers/channel/userChannel.h"
#include "pers/directory/dirLookup.h"
#include "pers/lists/dbList.h"
#include "settings/scanning.h"
#include "settings/zones.h"
#include "storage/config/paramLinks.h"

namespace {

constexpr uint16_t NONE = PARAM_NO_RECORD;
constexpr uint16_t ROOT_OF_ZONES = 1;

constinit struct ListSelectionState {
    uint16_t selectedEntry = NONE;  // the zone
    ChannelEntry currentChannel = NONE;
    ChannelEntry pendingChannel = NONE;

    bool groupActive;
    bool groupChosen;
    bool steppedOntoGroup;
    uint16_t groupRecord = NONE;
    uint16_t groupKind;
    uint16_t groupMode;
    uint16_t pendingGroupRecord = NONE;
    uint16_t pendingGroup = NONE;

    uint32_t networkMode = EMERGENCY_NOTICE_OVER;
    uint16_t unitWordA = CALL_LEVEL_NONE;
    ChannelEntry unitWordB = ENTRY_NONE;
    uint16_t unitSelector;
} self{};

void setChannel(ChannelEntry entry) {
    self.currentChannel = entry;
    self.selectedEntry = paramDb_ReadOr(channelEntry_zone, entry, NONE);
}

// While the scan follows the selected channel's list, a zone is entered by its first channel.
void selectGroupIn(uint16_t zone, uint16_t list, Requester requester) {
    ChannelEntry entry;
    if (listSel_GroupMode(SCAN_LIST_MODE_WITH_CHANNEL_LIST) &&
        dbGet_FirstEntryBehind(zone, &entry)) {
        return pers_PostMessage2800(entry, requester);
    }
    pers_PostMessage1ca9(list, requester);
}

}  // namespace

void listSel_Init() { self = {}; }

void listSel_OnChannelNotice(const ChannelChosen& notice) {
    if (notice.entry == NONE) return;
    setChannel(notice.entry);
    // Or the list would open on the last choice from it, whatever is chosen in other ways.
    self.pendingChannel = NONE;
    self.steppedOntoGroup = false;
}

void listSel_OnGroupNotice(const ScanBegins& notice) {
    self.groupActive = true;
    self.steppedOntoGroup = self.groupChosen;
    self.groupChosen = false;
    self.groupRecord = notice.list;
    self.pendingGroup = self.pendingChannel = NONE;
    self.groupKind = paramDb_ReadOr(scanList_kind, notice.list);
    self.groupMode = paramDb_ReadOr(scanList_mode, notice.list);
    if (!listSel_ScansOverChannel()) {
        self.selectedEntry = paramDb_ReadOr(scanList_zone, notice.list, NONE);
    } else if (notice.scanEntry != NONE) {
        setChannel(notice.scanEntry);
    }
}

void listSel_ClearGroup() { self.groupActive = false; }
void listSel_SetPendingGroupRecord(const ScanReset& notice) {
    self.pendingGroupRecord = notice.entry;
}

void listSel_SetNetworkMode(const EmergencyNotice& notice) {
    const bool failed =
        notice.code == EMERGENCY_NOTICE_REFUSED || notice.code == EMERGENCY_NOTICE_NOT_ALLOWED;
    if (notice.code <= EMERGENCY_NOTICE_OVER) self.networkMode = notice.code;
    if (failed) self.networkMode = EMERGENCY_NOTICE_OVER;
}

void listSel_SetUnitWords(const CallLevelNotice& notice) {
    self.unitWordA = notice.level;
    self.unitWordB = notice.channel;
}

void listSel_SetUnitSelector(uint16_t system) {
    self.unitSelector = system;
    dirLookup_BuildIndex();
}

void listSel_SetSelectedEntry(uint16_t zone) { self.selectedEntry = zone; }
void listSel_SetPendingChannel(ChannelEntry entry) { self.pendingChannel = entry; }
void listSel_SetPendingGroup(uint16_t list) { self.pendingGroup = list; }
void listSel_SetGroupChosen(bool chosen) { self.groupChosen = chosen; }

uint16_t listSel_SelectedEntry() {
    if (self.selectedEntry != NONE) return self.selectedEntry;
    return paramDb_ReadOr(channelEntry_zone, pers_GetUserChannel(), 1);
}

uint16_t listSel_RootEntry() { return dbList_RootRecord(ROOT_OF_ZONES); }
uint16_t listSel_LastEntry() { return dbList_PrevRecord(listSel_RootEntry()); }
ChannelEntry listSel_CurrentChannel() { return self.currentChannel; }
ChannelEntry listSel_PendingChannel() { return self.pendingChannel; }
uint16_t listSel_UnitSelector() { return self.unitSelector; }
uint16_t listSel_UnitWordA() { return self.unitWordA; }
ChannelEntry listSel_UnitWordB() { return self.unitWordB; }
bool listSel_IsOtherNetworkMode() { return self.networkMode != EMERGENCY_NOTICE_OVER; }

bool listSel_GroupActive() { return self.groupActive; }
bool listSel_GroupChosen() { return self.groupChosen; }
bool listSel_SteppedOntoGroup() { return self.groupActive && self.steppedOntoGroup; }
uint16_t listSel_CurrentGroup() { return self.groupRecord; }
uint16_t listSel_ActiveGroupRecord() { return self.groupActive ? self.groupRecord : NONE; }
uint16_t listSel_PendingGroup() { return self.pendingGroup; }
uint16_t listSel_PendingGroupRecord() { return self.pendingGroupRecord; }

bool listSel_GroupMode(uint16_t mode) {
    return self.groupActive && self.groupKind == SCAN_LIST_KIND_SCAN && self.groupMode == mode;
}
bool listSel_ScansOverChannel() {
    return listSel_GroupMode(SCAN_LIST_MODE_SCAN) ||
           listSel_GroupMode(SCAN_LIST_MODE_WITH_CHANNEL_LIST) ||
           listSel_GroupMode(SCAN_LIST_MODE_HELD);
}

void listSel_SelectEntry(uint16_t zone, uint16_t item, Requester requester) {
    uint16_t record;
    bool isScanList;
    if (!posMemory_Get(zone - 1, &record, &isScanList)) {
        const uint32_t kind = paramDb_ReadOr(listItem_kind, item);
        if (kind != LIST_ITEM_KIND_CHANNEL && kind != LIST_ITEM_KIND_SCAN_LIST) {
            sysErr_Record(275, zone, kind);
            return;
        }
        record = dbList_ValueOf(item);
        isScanList = kind == LIST_ITEM_KIND_SCAN_LIST;
    }
    if (isScanList) return selectGroupIn(zone, record, requester);
    pers_PostMessage2800(ChannelEntry{record}, requester);
}

void listSel_SelectItem(uint16_t zone, Requester requester) {
    self.selectedEntry = zone;
    if (!posDial_Redial(requester, zone))
        listSel_SelectEntry(zone, dbList_ValueOf(zone), requester);
}

bool listSel_StepEntry(Requester requester, bool forward) {
    const uint16_t first = listSel_RootEntry();
    const uint16_t last = listSel_LastEntry();
    const uint16_t zone = listSel_SelectedEntry();
    if (first == last) return false;
    if (zone != (forward ? last : first)) {
        listSel_SelectItem(forward ? zone + 1 : zone - 1, requester);
        return true;
    }
    if (!dbGet_ListsWrap() && !dbGet_IsVariantOne()) return false;
    listSel_SelectItem(forward ? first : last, requester);
    return true;
}

void listSel_SelectByKind(uint16_t record, uint8_t kind, Requester requester) {
    if (kind == LIST_ITEM_KIND_CHANNEL) {
        pers_PostMessage2800(ChannelEntry{record}, requester);
        self.pendingChannel = ChannelEntry{record};
        self.pendingGroup = NONE;
        self.groupChosen = self.steppedOntoGroup = false;
    } else if (kind == LIST_ITEM_KIND_SCAN_LIST) {
        pers_PostMessage1ca9(record, requester);
        // Nothing confirms the choice of a list that runs already.
        const bool runs = record == listSel_ActiveGroupRecord();
        self.pendingGroup = runs ? NONE : record;
        self.groupChosen = !runs;
        self.steppedOntoGroup = runs;
    }
}
