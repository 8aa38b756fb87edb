#include "pers/records/statusEntry.h"

#include <iterator>
#include <utility>

#include "pers/core/serialReports.h"
#include "pers/lists/chainLists.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "settings/zones.h"
#include "storage/config/paramLinks.h"
#include "storage/config/persStore.h"

namespace {

struct Selection {
    Be16 value = 0;
    Be16 entry = PARAM_NO_RECORD;
    Be16 list = 0;  // 0: none
};
static_assert(sizeof(Selection) == 6);

constinit struct {
    bool isStarted;
    Selection selection;
    uint16_t root = PARAM_NO_RECORD;
    void (*listener)(uint16_t value);
} self{};

uint16_t read(ParamField field, uint16_t record, uint16_t withoutRecord = 0) {
    return static_cast<uint16_t>(paramDb_ReadOr(field, record, withoutRecord));
}

Selection selectionOf(uint16_t entry) {
    return {read(status_value, entry), entry, read(status_list, entry)};
}

uint16_t firstEntryOf(uint16_t root) {
    const uint16_t head = read(statusRoot_head, root, PARAM_NO_RECORD);
    const uint16_t item = read(listItem_value, head, PARAM_NO_RECORD);
    return read(listItem_value, item, PARAM_NO_RECORD);
}

void entrySel_OnWatch(ChannelEntry channel, void (*listener)(uint16_t value)) {
    self.listener = listener;
    if (listener == nullptr) return;
    entrySel_Refresh(channel);
    listener(self.selection.value);
}

}  // namespace

void entrySel_Init() {
    if (std::exchange(self.isStarted, true)) return;
    listProv_SetHooksB(entrySel_CurrentIndex, entrySel_GroupKey);
    Selection stored;
    if (!persStore_ReadItem(PERS_ITEM_SELECTED_STATUS, &stored, sizeof stored)) return;
    // The radio may have been given other statuses since.
    const Selection now = selectionOf(stored.entry);
    if (now.value == stored.value && now.list == stored.list) self.selection = stored;
}

void entrySel_Refresh(ChannelEntry channel) {
    uint16_t profile;
    const uint16_t list =
        dbGet_FindProfile(channel, &profile) ? read(profile_statusList, profile) : 0;
    self.root = list != 0 ? read(profile_statusRoot, profile) : PARAM_NO_RECORD;
    if (list == 0) {
        self.selection = {};
    } else if (list != self.selection.list) {
        const uint16_t first = firstEntryOf(self.root);
        self.selection = {read(status_value, first), first, list};
    }
}

uint16_t entrySel_Select(uint16_t entry) {
    constexpr uint32_t SUBJECT_STATUS = 3;
    const Selection selection = selectionOf(entry);
    if (!paramDb_HasRecord(table_status, entry) || entrySel_IsFixed(entry)) return selection.value;
    self.selection = selection;
    if (persStore_BeginWrite()) {
        persStore_WriteItem(PERS_ITEM_SELECTED_STATUS, &selection, sizeof selection);
        persStore_EndWrite();
        sysman_SerialReports().progress(PROGRESS_ENTRY_SELECTED, SUBJECT_STATUS, selection.value);
    }
    if (self.listener != nullptr) self.listener(selection.value);
    return selection.value;
}

bool entrySel_IsFixed(uint16_t entry) { return read(status_action, entry) != 0; }

uint32_t entrySel_Kind(uint16_t entry) {
    constexpr uint32_t kinds[] = {0, 7, 1, 3, 6, 2};
    const uint16_t symbol = read(status_symbol, entry);
    return symbol < std::size(kinds) ? kinds[symbol] : 0;
}

size_t entrySel_Name(uint16_t entry, char* text, size_t size) {
    return paramDb_ReadTextOrNone(listItem_name, read(status_item, entry, PARAM_NO_RECORD),
                                  {text, size});
}

uint16_t entrySel_CurrentIndex(ChannelEntry channel) {
    entrySel_Refresh(channel);
    return self.selection.entry;
}

uint16_t entrySel_GroupKey(ChannelEntry channel) {
    entrySel_Refresh(channel);
    return self.root;
}

size_t entrySel_CurrentName(ChannelEntry channel, char* text, size_t size) {
    return entrySel_Name(entrySel_CurrentIndex(channel), text, size);
}

void entrySel_PostWatch(ChannelEntry channel, void (*listener)(uint16_t value)) {
    osMsg_Call<entrySel_OnWatch>(TASK_ID_PERS, channel, listener);
}
