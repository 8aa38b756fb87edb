#include "pers/lists/tableLists.h"

#include <algorithm>
#include <cstring>

#include "bluetooth/devices/btManager.h"
#include "gps/reports/remoteUnits.h"
#include "pers/core/persNotices.h"
#include "pers/lists/dbList.h"
#include "pers/records/clockRequests.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "settings/controls.h"
#include "settings/position.h"
#include "settings/zones.h"
#include "storage/config/paramLinks.h"

namespace {

uint16_t positionOf(const ListProviderState& state) {
    return static_cast<const ListRangeState&>(state).position;
}

template <class State = ListRangeState>
State* newRange(uint16_t count, uint16_t start = 0) {
    auto* list = osHeap_New<State>();
    list->position = start;
    listRange_Set(*list, 0, count);
    return list;
}

// --- Bluetooth devices. They come and go while somebody looks at them: the list stays on his.

struct DeviceList : ListRangeState {
    uint8_t devices[BT_MOST_DEVICES];  // their numbers
    bool searching;                    // a last row says so
};

// 0: the row that says that the search goes on, or there is none.
uint8_t deviceOf(const ListProviderState& state) {
    const auto& list = static_cast<const DeviceList&>(state);
    const bool isDevice = !listRange_IsEmpty(list) && list.position + list.searching <= list.last;
    return isDevice ? list.devices[list.position] : 0;
}

ListNoticeResult showDevices(DeviceList& list, BtDeviceRecord* (*at)(size_t place),
                             bool searching = false) {
    const uint8_t chosen = deviceOf(list);
    list.searching = searching;
    uint16_t count = 0;
    for (; const BtDeviceRecord* device = at(count); count++) {
        list.devices[count] = device->number;
        if (device->number == chosen) list.position = count;
    }
    listRange_Set(list, 0, count + searching);
    return LIST_CHANGED;
}

ListNoticeResult listProv_OnDevicesNotice(const TaskMessageBody& body, ListProviderState** state) {
    if (body.id != PairedDevicesNotice::ID) return LIST_NOT_CONCERNED;
    return showDevices(static_cast<DeviceList&>(**state), bt_PairedAt);
}

bool listProv_DevicesGetItem(const ListProviderState& state, std::span<char> text,
                             ListItemInfo* info) {
    btMgr_DeviceName(deviceOf(state), text);
    info->value = btMgr_DeviceState(deviceOf(state));
    return true;
}

constexpr ListProviderOps deviceOps = {.onNotice = listProv_OnDevicesNotice,
                                       .getItem = listProv_DevicesGetItem};

// --- Devices that a search has found

ListNoticeResult listProv_OnPeersNotice(const TaskMessageBody& body, ListProviderState** state) {
    if (body.id != PeerSearchNotice::ID) return LIST_NOT_CONCERNED;
    return showDevices(static_cast<DeviceList&>(**state), bt_FreeAt,
                       static_cast<const PeerSearchNotice&>(body).searching);
}

bool listProv_PeersGetItem(const ListProviderState& state, std::span<char> text,
                           ListItemInfo* info) {
    if (deviceOf(state) != 0) {
        btMgr_DeviceName(deviceOf(state), text);
    } else {
        baseLib_Strlcpy(text.data(), "s", text.size());
        info->value = 1;
    }
    return true;
}

void listProv_DestroyPeers(ListProviderState& state) {
    btMgr_StopPeerSearch();
    osHeap_Free(&state);
}

constexpr ListProviderOps peerOps = {.onNotice = listProv_OnPeersNotice,
                                     .getItem = listProv_PeersGetItem,
                                     .destroy = listProv_DestroyPeers};

// --- Other units: three views of one table

struct UnitView {
    uint16_t noticeId;
    uint8_t (*count)();
    RemoteUnitItem (*item)(uint16_t index, std::span<char> text);
    bool valueIsPlace;  // in the table; else it is the unit's number
};
constexpr UnitView TRACKED = {TrackedUnitsNotice::ID, unitRec_ConfiguredCount, unitRec_ItemA, true};
constexpr UnitView UNTRACKED = {HeardUnitsNotice::ID, unitRec_SortViewB, unitRec_ItemB};
constexpr UnitView HEARD = {HeardUnitsNotice::ID, unitRec_SortViewC, unitRec_ItemC};

constexpr uint16_t MOST_UNITS = 20;
struct UnitList : ListRangeState {
    const UnitView* view;
    uint32_t units[MOST_UNITS];  // their numbers
};

const UnitView& viewOf(const ListProviderState& state) {
    return *static_cast<const UnitList&>(state).view;
}

uint32_t unitAt(const UnitView& view, uint16_t position) {
    char unwanted[1];
    return view.item(position, std::span(unwanted)).number;
}

// Whoever is heard goes to the top. The list stays on the unit that the user looks at, or at the
// place that it had.
void showUnits(UnitList& list) {
    const uint32_t seen = list.units[list.position];
    const auto count = std::min<uint16_t>(list.view->count(), MOST_UNITS);
    for (uint16_t place = 0; place < count; place++) {
        list.units[place] = unitAt(*list.view, place);
        if (list.units[place] == seen) list.position = place;
    }
    listRange_Set(list, 0, count);
}

ListNoticeResult listProv_OnUnitsNotice(const TaskMessageBody& body, ListProviderState** state) {
    if (body.id != viewOf(**state).noticeId) return LIST_NOT_CONCERNED;
    showUnits(static_cast<UnitList&>(**state));
    return LIST_CHANGED;
}

bool listProv_UnitsGetItem(const ListProviderState& state, std::span<char> text,
                           ListItemInfo* info) {
    const RemoteUnitItem unit = viewOf(state).item(positionOf(state), text);
    *info = {unit.attribute, viewOf(state).valueIsPlace ? unit.place : unit.number};
    return true;
}

uint32_t listProv_UnitsExtra(const ListProviderState& state) {
    return unitAt(viewOf(state), positionOf(state));
}

constexpr ListProviderOps unitOps = {.onNotice = listProv_OnUnitsNotice,
                                     .getItem = listProv_UnitsGetItem,
                                     .getItemExtra = listProv_UnitsExtra};

ListProvider newUnitList(const UnitView& view) {
    auto* list = newRange<UnitList>(0);
    list->view = &view;
    showUnits(*list);
    return {list, &unitOps};
}

// --- Inputs

constexpr uint32_t FIRST_SHOWN_CODE = 55;
constexpr uint16_t SHOWN_CODES = 8;

struct LineList : ListRangeState {
    uint16_t lines[SHOWN_CODES];  // of table ioLine
};

bool listProv_NamedGetItem(const ListProviderState& state, std::span<char> text,
                           ListItemInfo* info) {
    const uint16_t line = static_cast<const LineList&>(state).lines[positionOf(state)];
    paramDb_ReadTextOrNone(ioLine_name, line, text);
    info->value = paramDb_ReadOr(ioLine_function, line, FIRST_SHOWN_CODE) - FIRST_SHOWN_CODE;
    return true;
}
constexpr ListProviderOps lineOps = {.getItem = listProv_NamedGetItem};

// --- Time zones

bool listProv_Table5dText(const ListProviderState& state, std::span<char> text, ListItemInfo*) {
    dbList_NameOf(paramDb_ReadOr(timeZone_name, positionOf(state)), text);
    return !listRange_IsEmpty(state);
}
constexpr ListProviderOps timeZoneOps = {.getItem = listProv_Table5dText};

}  // namespace

void listProv_RegisterDevices(const ListKey& key, bool wraps) {
    auto* list = newRange<DeviceList>(0);
    showDevices(*list, bt_PairedAt);
    list_SetSlotProvider(key, wraps, {list, &deviceOps});
}

void listProv_SendDeviceDetails(const ListAction& action) {
    const uint8_t device = deviceOf(action.state);
    BluetoothDeviceDetails details{.device = device, .offers = btMgr_DeviceOffers(device)};
    btMgr_DeviceName(device, details.name.text);
    details.name.length = static_cast<uint8_t>(strlen(details.name.text));
    pers_PostFor(action.key.client, details);
}

bool listProv_RegisterPeers(const ListKey& key, bool wraps) {
    if (!btMgr_StartPeerSearch()) return false;
    auto* list = newRange<DeviceList>(1);
    list->searching = true;
    list_SetSlotProvider(key, wraps, {list, &peerOps});
    return true;
}

// Nothing may be left of what the user still sees.
void listProv_SelectPeer(const ListAction& action) {
    if (const uint8_t device = deviceOf(action.state)) btMgr_ConnectPeer(device);
}

ListProvider listProv_CreateUnitsA() { return newUnitList(TRACKED); }
ListProvider listProv_CreateUnitsB() { return newUnitList(UNTRACKED); }
ListProvider listProv_CreateUnitsC() { return newUnitList(HEARD); }

ListProvider listProv_CreateNamedTable() {
    auto* list = osHeap_New<LineList>();
    uint16_t count = 0;
    for (uint16_t line = 0; paramDb_HasRecord(table_ioLine, line) && count < SHOWN_CODES; line++) {
        const bool isShown =
            paramDb_ReadField(ioLine_function, line) - FIRST_SHOWN_CODE < SHOWN_CODES;
        if (isShown && paramDb_ReadField(ioLine_direction, line) == IO_LINE_DIRECTION_INPUT) {
            list->lines[count++] = line;
        }
    }
    listRange_Set(*list, 0, count);
    return {list, &lineOps};
}

ListProvider listProv_CreateTable5dTexts() {
    const uint16_t zones = paramDb_RecordCount(table_timeZone);
    const uint16_t current = zones > 0 ? pers_GetTimeZone() : 0;
    return {newRange(zones, current < zones ? current : 0), &timeZoneOps};
}

void listProv_Table5dIndex(const ListAction& action) { pers_SetTimeZone(positionOf(action.state)); }

ListProvider listProv_CreateNoTexts() { return {newRange(0), &timeZoneOps}; }

void listProv_PrefixText(const char* name, uint16_t zone, std::span<char> text) {
    constexpr uint16_t LETTERS = 26;
    text[0] = '\0';
    if (paramDb_RecordCount(table_channelPosition) > 1) {
        char letters[3] = "?";
        if (zone > LETTERS) {
            baseLib_U32ToBase26(zone - LETTERS - 1, 2, letters, sizeof letters - 1);
        } else if (zone > 0) {
            baseLib_U32ToBase26(zone - 1, 1, letters, sizeof letters - 1);
        }
        baseLib_Snprintf(text.data(), text.size(), "%s: ", letters);
    }
    baseLib_StrlcatUtf8(text.data(), name, text.size());
}
