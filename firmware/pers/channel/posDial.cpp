#include "pers/channel/posDial.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "pers/channel/activityRequests.h"
#include "pers/channel/channelJobs.h"
#include "pers/core/persEvents.h"
#include "pers/interface/scanMessages.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "settings/channels.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "settings/scanning.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramLinks.h"
#include "storage/config/persStore.h"

namespace {

constexpr int ERROR_ASKED_ZONE = 236, ERROR_NOTED_ZONE = 268;
constexpr uint16_t IS_SCAN_LIST = 0x8000;
constexpr uint32_t REFUSED_BUSY = 13, REFUSED_UNKNOWN = 14;

struct Memory {
    Be16 positions;   // records of channelPosition when it was written; 0: never
    Be16 zones[100];  // a channel entry, or a scan list with its mark
};
static_assert(sizeof(Memory) == 202);

constinit struct {
    bool isStarted;
    bool remembers;
    uint16_t earlyNote = PARAM_NO_RECORD;
    Memory memory;
    uint16_t knob = PARAM_NO_RECORD;  // where the channel selector stands
} self{};

struct Place {
    ChannelEntry entry;
    uint16_t list;
};
Place find(uint32_t zone, uint32_t number) {
    if (zone > UINT16_MAX || number > UINT16_MAX) return {PARAM_NO_RECORD, PARAM_NO_RECORD};
    const auto z = static_cast<uint16_t>(zone), n = static_cast<uint16_t>(number);
    return {dbGet_FindEntry(z, n, true), dbGet_FindScanList(z, n)};
}

bool startsByRequest(uint16_t list) {
    return paramDb_ReadField(scanList_kind, list) != SCAN_LIST_KIND_SCAN ||
           paramDb_ReadField(scanList_mode, list) == SCAN_LIST_MODE_BY_NOBODY;
}

// --- Memory

void posMemory_Save() {
    persStore_SaveItem(PERS_ITEM_POSITION_MEMORY, &self.memory, sizeof self.memory);
}

// 0: it has none, or is gone.
uint32_t zoneOf(uint16_t note) {
    if (note & IS_SCAN_LIST) return paramDb_ReadOr(scanList_zone, note & ~IS_SCAN_LIST);
    return paramDb_ReadOr(channelEntry_zone, note);
}

void posMemory_Set(uint16_t note) {
    if (!self.isStarted) self.earlyNote = note;
    if (!self.remembers || zoneOf(note) == 0) return;
    const uint32_t index = zoneOf(note) - 1;
    if (index >= std::size(self.memory.zones)) {
        sysErr_Record(ERROR_NOTED_ZONE, index);
        return;
    }
    if (self.memory.zones[index] == note) return;
    self.memory.zones[index] = note;
    posMemory_Save();
}

// --- The selector

bool dialRemembered(uint16_t zone, Requester requester) {
    uint16_t record;
    bool isScanList;
    if (!posMemory_Get(zone - 1, &record, &isScanList)) return false;
    if (isScanList) {
        pers_PostMessage1ca9(record, requester);
    } else {
        pers_PostMessage2800(ChannelEntry{record}, requester);
    }
    return true;
}

void refuse(Requester requester, uint32_t reason) {
    pers_NoticeCallProgress(requester, reason, CHANNEL_REQUEST_NO_SLOT);
}

void posDial_DialByAddress(Requester requester, uint16_t zone, bool usesMemory) {
    if (pers_RefusesChannelChoice()) return refuse(requester, REFUSED_BUSY);
    const uint16_t record = paramDb_FindFirst(
        {{positionDial_kind, 0}, {positionDial_address, zone}, {positionDial_number, self.knob}});
    const uint32_t number = paramDb_ReadOr(positionDial_list, record, PARAM_NO_RECORD);
    if (number == PARAM_NO_RECORD) return refuse(requester, REFUSED_UNKNOWN);
    if (usesMemory && dialRemembered(zone, requester)) return;
    if (!posDial_Dial(zone, number, requester)) refuse(requester, REFUSED_UNKNOWN);
}

}  // namespace

bool posDial_Dial(uint32_t zone, uint32_t number, Requester requester) {
    const Place place = find(zone, number);
    if (place.entry != PARAM_NO_RECORD) {
        if (place.list != PARAM_NO_RECORD) sysErr_Record(104, place.entry, place.list);
        pers_PostMessage2800(place.entry, requester);
        return true;
    }
    if (place.list == PARAM_NO_RECORD || !startsByRequest(place.list)) return false;
    pers_PostMessage1ca9(place.list, requester);
    return true;
}

void posDial_OnTrunkRequest(const SelectionRequest& request, uint16_t zone) {
    const Requester requester = pers_RequesterOf(request);
    if (!posDial_Dial(zone, request.value, requester)) refuse(requester, REFUSED_UNKNOWN);
}

void posDial_OnAddressRequest(const SelectionRequest& request, uint16_t zone) {
    self.knob = request.value;
    const bool namesZone = request.secondValue != 0 && request.secondValue != PARAM_NO_RECORD;
    posDial_DialByAddress(pers_RequesterOf(request), namesZone ? request.secondValue : zone, false);
}

bool posDial_Redial(Requester requester, uint16_t zone) {
    if (self.knob == PARAM_NO_RECORD) return false;
    posDial_DialByAddress(requester, zone, true);
    return true;
}

void pers_PostMessage2800(ChannelEntry entry, Requester requester) {
    pers_PostFor(requester, ChannelRequest{.entry = entry, .viaScan = 1});
}

void pers_PostMessage1ca9(uint16_t list, Requester requester) {
    pers_PostFor(requester, ScanRequest{.list = list, .operation = SCAN_REQUEST_START});
}

void posMemory_Start(bool trunked, bool always) {
    if (std::exchange(self.isStarted, true)) return;
    const uint16_t positions = paramDb_RecordCount(table_channelPosition);
    self.remembers = always && !trunked && paramDb_ReadOr(options_remembersPosition, 0);
    if (!self.remembers) return;
    Memory& memory = self.memory;
    if (!persStore_ReadItem(PERS_ITEM_POSITION_MEMORY, &memory, sizeof memory) ||
        memory.positions != positions) {
        memory.positions = positions;
        std::ranges::fill(memory.zones, Be16{PARAM_NO_RECORD});
        posMemory_Save();
    }
    posMemory_Set(self.earlyNote);
}

void posMemory_NoteTable07(ChannelEntry entry) {
    if (entry != PARAM_NO_RECORD) posMemory_Set(entry);
}

void posMemory_NoteTable10(uint16_t list) {
    if (paramDb_HasRecord(table_scanList, list) && startsByRequest(list))
        posMemory_Set(list | IS_SCAN_LIST);
}

bool posMemory_Get(uint16_t zoneIndex, uint16_t* record, bool* isScanList) {
    if (!self.remembers) return false;
    if (zoneIndex >= std::size(self.memory.zones)) {
        sysErr_Record(ERROR_ASKED_ZONE, zoneIndex);
        return false;
    }
    const uint16_t note = self.memory.zones[zoneIndex];
    if (zoneOf(note) != zoneIndex + 1u) return false;  // also after other channels were programmed
    *record = note & ~IS_SCAN_LIST;
    *isScanList = note & IS_SCAN_LIST;
    return true;
}
