#include "api/resources/apiComms.h"

#include <algorithm>
#include <cinttypes>
#include <cstring>

#include "api/coap/coapExchange.h"
#include "cp/channel/presentChannel.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelUsers.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/listMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/interface/trunkMessages.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "storage/config/dbGet.h"
#include "storage/config/persStore.h"
#include "trunking/calls/callEvents.h"
#include "trunking/dialling/trunkDirectory.h"

namespace {

constexpr std::string_view COMMS = "comms/v0";
constexpr std::string_view SELECTOR = "comms/v0/*";
constexpr uint32_t GROUPS_OF_CURRENT_ZONE = 0x100;  // the option word of LIST_TRUNK_GROUPS
constexpr uint64_t SELECT_PAUSE_MS = 1000;
constexpr uint32_t NOT_TOLD = ~0u;
constexpr uint32_t IS_SCAN_LIST = 1u << 16;  // beside the record, in what is selected

enum ItemKind : uint32_t { ITEM_UNKNOWN, ITEM_UNIT, ITEM_GROUP };

// After opening, the cursor goes to both ends of the list: the moves tell where it stood, and how
// many items there are.
enum CursorState : uint8_t {
    CURSOR_IDLE,
    CURSOR_OPENING,
    CURSOR_FINDS_CURRENT,
    CURSOR_COUNTS,
    CURSOR_READY,
    CURSOR_READING,
};

constinit struct {
    ListType listType = LIST_NONE;
    uint32_t zone = NOT_TOLD;
    uint32_t selected = NOT_TOLD;
    char zoneName[sizeof api_CommsSelectorInfo::name];

    char selectorId[17];     // empty: there is no selector
    int32_t itemCount = -1;  // these two: -1 while they aren't known
    int32_t currentIndex = -1;
    uint64_t nextSelectMs;
    uint32_t chooser;  // the last request to select an item

    CursorState state;
    bool restartPending;
    bool awaitsNews;  // opened anew, perhaps on a channel that the radio was about to leave
    uint8_t slot = LIST_NO_SLOT;
    int32_t cursor;
    ListRow block[LIST_MOST_ROWS];  // the items from the cursor on
    uint16_t blockCount;
    uint32_t reader;  // the request that they were read for
} self{};

template <class M>
void askLists(M request) {
    pers_PostListRequest(api_Requester(API_HOST_MESSAGES), request);
}

// --- The selector's name: the same for a zone at every start, and another one in each radio

void readKey(uint32_t (&key)[4]) {
    Be32 stored[4];
    if (!persStore_ReadItem(PERS_ITEM_API_KEY, stored, sizeof stored)) {
        const uint64_t nowMs = osClock_Milliseconds();
        stored[0] = baseLib_Random(0x7FFFFFFF);
        stored[1] = static_cast<uint32_t>(nowMs >> 32);
        stored[2] = static_cast<uint32_t>(nowMs);
        stored[3] = 0;
        persStore_SaveItem(PERS_ITEM_API_KEY, stored, sizeof stored);
    }
    std::copy_n(stored, std::size(key), key);
}

void makeSelector() {
    uint32_t key[4];
    readKey(key);
    uint32_t block[2] = {self.listType, self.zone & 0xFFFF};
    baseLib_TeaEncrypt(block, key);
    baseLib_Snprintf(self.selectorId, sizeof self.selectorId, "%" PRIx32 "%08" PRIx32, block[0],
                     block[1]);
    coap_ResourceChanged(COMMS);
}

void comms_DropSelector() {
    if (self.selectorId[0] == '\0') return;
    self.selectorId[0] = '\0';
    self.itemCount = self.currentIndex = -1;
    coap_ResourceChanged(SELECTOR);
    coap_ResourceChanged(COMMS);
}

bool isSelector(std::string_view member) { return !member.empty() && member == self.selectorId; }

// --- The list

uintptr_t sendOpen(uintptr_t) {
    askLists(
        ListOpenRequest{.type = self.listType,
                        .hasKeypad = true,
                        .option = self.listType == LIST_TRUNK_GROUPS ? GROUPS_OF_CURRENT_ZONE : 0});
    return 0;
}

void comms_OpenList() {
    if (self.listType == LIST_NONE || self.state != CURSOR_IDLE) return;
    self.state = CURSOR_OPENING;
    osTask_PostWhenIdle(sendOpen, 0);
}

void reopen() {
    if (self.slot != LIST_NO_SLOT) askLists(ListCloseRequest{.slot = self.slot});
    self.slot = LIST_NO_SLOT;
    self.state = CURSOR_IDLE;
    self.restartPending = false;
    self.blockCount = 0;
    comms_OpenList();
}

// A list holds the items of the zone that it was opened in, and stands on what was selected then.
void comms_RestartList() {
    if (self.state == CURSOR_IDLE || self.state == CURSOR_READY) return reopen();
    self.restartPending = true;
}

void comms_ReadBlock(CursorState purpose, ListOrigin origin, int32_t move, uint16_t rows) {
    self.state = purpose;
    self.blockCount = 0;
    askLists(ListReadRequest{.slot = self.slot,
                             .origin = origin,
                             .move = static_cast<int16_t>(move),
                             .rows = rows,
                             .restart = true});
}

void onOpened(const ListOpenAnswer& answer) {
    if (answer.senderHost != API_HOST_MESSAGES || self.state != CURSOR_OPENING) return;
    self.slot = answer.slot;
    if (self.restartPending) return reopen();
    if (!answer.opened) {
        self.state = CURSOR_IDLE;
        return comms_DropSelector();
    }
    if (self.selectorId[0] == '\0') makeSelector();
    comms_ReadBlock(CURSOR_FINDS_CURRENT, LIST_FROM_CURSOR, INT16_MIN, 1);
}

void onRead(const ListReadAnswer& answer) {
    if (answer.senderHost != API_HOST_MESSAGES || answer.slot != self.slot) return;
    if (self.restartPending) return reopen();
    switch (self.state) {
        case CURSOR_IDLE:
        case CURSOR_OPENING:
        case CURSOR_READY:
            sysErr_Record(117, self.state, answer.slot);
            return;
        case CURSOR_FINDS_CURRENT:
            self.currentIndex = answer.rowCount > 0 ? -answer.moved : -1;
            return comms_ReadBlock(CURSOR_COUNTS, LIST_FROM_FIRST, INT16_MAX, 1);
        case CURSOR_COUNTS:
            self.cursor = answer.moved;
            self.itemCount = answer.rowCount > 0 ? answer.moved + 1 : 0;
            coap_ResourceChanged(SELECTOR);
            break;
        case CURSOR_READING:
            if (answer.moved != answer.move || answer.rowCount == 0) {
                self.awaitsNews = true;
                return reopen();  // it has changed
            }
            self.cursor += answer.moved;
            break;
    }
    self.state = CURSOR_READY;
    self.blockCount = std::min(answer.rowCount, LIST_MOST_ROWS);
    std::copy_n(answer.rows, self.blockCount, self.block);
}

void onListChanged(const ListChangedNotice& notice) {
    if (notice.slot != self.slot) return;
    self.awaitsNews = true;
    comms_RestartList();
}

// --- What the radio has selected

void onMode(const ModeNotice& notice) {
    if (notice.receiverUnit != baseLib_OwnUnitAddress()) return;
    ListType type = LIST_NONE;
    if (notice.mode == MODE_STATUS_TRUNKED) type = LIST_TRUNK_GROUPS;
    if (notice.mode == MODE_STATUS_CONVENTIONAL || notice.mode == MODE_STATUS_TRUNKED_OTHER) {
        type = LIST_CHANNELS;
    }
    if (type != self.listType) comms_DropSelector();
    self.listType = type;
    comms_RestartList();
}

void setZone(uint32_t zone, const char* name) {
    if (zone == self.zone) return;
    comms_DropSelector();
    self.zone = zone;
    baseLib_StrlcpyUtf8(self.zoneName, name, sizeof self.zoneName);
    comms_RestartList();
}

void setSelected(uint32_t selected) {
    if (selected == self.selected && !self.awaitsNews) return;
    self.awaitsNews = false;
    self.selected = selected;
    comms_RestartList();
}

void onChannel(const ChannelName& notice) { setSelected(notice.entry); }
void onZone(const ZoneName& notice) { setZone(notice.zone.number, notice.zone.name.text); }

void onScan(const ScanDetails& notice) {
    const bool isOnTop = notice.voting == 0 && notice.priorities != 0;  // of the selected channel
    if (!isOnTop) setZone(notice.zone.number, notice.zone.name.text);
    setSelected(IS_SCAN_LIST | notice.list);
}

void onTrunkStatus(const TrunkStatus& status) {
    setZone(status.zone, status.zoneName.text);
    setSelected(status.group);
}

// --- Requests

ApiResult outOfBound() { return api_Refuse(COAP_BAD_REQUEST, "Selector index out of bound"); }

ApiResult findIndex(const ApiQuery& query, uint32_t* index) {
    if (self.state != CURSOR_READY) return API_WAIT;
    const bool exists =
        api_QueryNumber(query, "index=", index) && *index < static_cast<uint32_t>(self.itemCount);
    return exists ? API_DONE : outOfBound();
}

// Done once the block holds these items. It is kept until its request has been asked again, or two
// clients would take it from each other for ever.
ApiResult fetchBlock(const ApiQuery& query, uint32_t index, uint16_t count) {
    const int32_t move = static_cast<int32_t>(index) - self.cursor;
    if (move == 0 && self.blockCount >= count) return API_DONE;
    if (self.reader == query.number || !coap_IsWaiting(self.reader)) {
        self.reader = query.number;
        comms_ReadBlock(CURSOR_READING, LIST_FROM_CURSOR, move, count);
    }
    return API_WAIT;
}

uint16_t zoneOf(const ListRow& row) { return static_cast<uint16_t>(row.extra >> 16); }
uint16_t groupOf(const ListRow& row) { return static_cast<uint16_t>(row.extra); }

void describe(const ListRow& row, api_CommsInfo& out) {
    api_AddressInfo& address = out.address;
    out.has_address = address.has_kind = true;
    address.kind = ITEM_GROUP;
    pbw_SetText(&address.has_text, address.text, row.text.text);
    if (self.listType != LIST_TRUNK_GROUPS) return;
    TrkPairInfo pair{};
    if (!trkDir_GetPairInfo(zoneOf(row), groupOf(row), &pair)) sysErr_Record(118, row.extra);
    if (pair.kind != TRK_PAIR_GROUP)
        address.kind = pair.kind == TRK_PAIR_UNIT ? ITEM_UNIT : ITEM_UNKNOWN;
    baseLib_Snprintf(address.uri[address.uri_count++], sizeof address.uri[0],
                     "zone-workgroup:%u/%u", zoneOf(row), groupOf(row));
}

ApiResult locateSelector(const ApiQuery&, ApiAnswer& answer) {
    if (self.selectorId[0] == '\0') return self.state == CURSOR_IDLE ? API_DONE : API_WAIT;
    baseLib_Snprintf(answer.location, sizeof answer.location, "comms/v0/%s", self.selectorId);
    return API_DONE;
}

ApiResult getSelector(const ApiQuery& query, api_CommsSelectorInfo& out) {
    if (api_QueryCount(query) > 0) return outOfBound();
    pbw_SetText(&out.has_name, out.name, self.zoneName);
    out.has_items = self.itemCount >= 0;
    out.items = self.itemCount;
    out.has_current = self.currentIndex >= 0;
    out.current = self.currentIndex;
    return API_DONE;
}

ApiResult getItem(const ApiQuery& query, api_CommsInfo& out) {
    uint32_t index;
    ApiResult result = findIndex(query, &index);
    if (result.outcome == OUTCOME_DONE) result = fetchBlock(query, index, 1);
    if (result.outcome == OUTCOME_DONE) describe(self.block[0], out);
    return result;
}

ApiResult getBlock(const ApiQuery& query, api_CommsInfoBlock& out) {
    uint32_t index;
    uint32_t wanted;
    if (const ApiResult found = findIndex(query, &index); found.outcome != OUTCOME_DONE)
        return found;
    if (!api_QueryNumber(query, "blocks=", &wanted) || wanted < 1 || wanted > LIST_MOST_ROWS) {
        return api_Refuse(COAP_BAD_REQUEST, "Request block size invalid");
    }
    const auto count = static_cast<uint16_t>(std::min<uint32_t>(wanted, self.itemCount - index));
    const ApiResult result = fetchBlock(query, index, count);
    if (result.outcome != OUTCOME_DONE) return result;
    for (const ListRow& row : std::span(self.block, count))
        describe(row, out.item[out.item_count++]);
    return API_DONE;
}

ApiResult getItems(const ApiQuery& query, ApiAnswer& answer) {
    return (api_QueryCount(query) == 1 ? answers<getItem> : answers<getBlock>)(query, answer);
}

bool mustWait() {
    if (self.listType == LIST_TRUNK_GROUPS) return callMgr_LeavesGroupCall();
    // On a DMR channel his speech gives way to the choice. A controller's does so nowhere.
    const bool isControllers = pers_IsSerialTalkOn() || pers_IsSerialTalkEnding();
    const bool givesWay = !isControllers && dbGet_IsDmrChannel(radioSvc_QueryProviderValue16());
    return pers_RefusesChannelChoice() && !givesWay;
}

// The selector's current item follows once the radio has the channel.
ApiResult selectItem(const ApiQuery& query) {
    // Of those that wait the last one counts.
    if (osClock_Milliseconds() < self.nextSelectMs || query.number < self.chooser) {
        return api_Refuse(COAP_UNAVAILABLE, "Req. too soon since last action");
    }
    uint32_t index;
    ApiResult result = findIndex(query, &index);
    if (result.outcome != OUTCOME_DONE) return result;
    self.chooser = query.number;
    result = fetchBlock(query, index, 1);
    if (result.outcome != OUTCOME_DONE) return result;
    if (static_cast<int32_t>(index) != self.currentIndex && mustWait()) return API_WAIT;
    self.nextSelectMs = osClock_Milliseconds() + SELECT_PAUSE_MS;
    if (self.listType == LIST_CHANNELS) {
        askLists(ListSelectRequest{.slot = self.slot});
    } else {
        askLists(TrunkSelectRequest{.operation = TRUNK_SELECT_PAIR,
                                    .exclusive = 2,
                                    .zone = zoneOf(self.block[0]),
                                    .group = groupOf(self.block[0]),
                                    .delay = 1,
                                    .commit = 1});
    }
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = COMMS, .observable = true, .get = acts<locateSelector>},
    {.path = SELECTOR,
     .observable = true,
     .get = answers<getSelector>,
     .put = acts<selectItem>,
     .has = isSelector},
    {.path = SELECTOR,
     .query = "index=",
     .get = getItems,
     .put = acts<selectItem>,
     .has = isSelector},
};

// A list that was refused, while the radio transmitted, is tried again with the two that come
// often.
constexpr MsgRow notices[] = {
    on<ListOpenAnswer::ID, onOpened>,
    on<ListReadAnswer::ID, onRead>,
    on<ListChangedNotice::ID, onListChanged>,
    on<ModeNotice::ID, onMode>,
    on<ChannelName::ID, onChannel>,
    on<CallProgress::ID, comms_OpenList>,
    on<ZoneName::ID, onZone>,
    on<RadioStatus::ID, comms_OpenList>,
    on<ScanDetails::ID, onScan>,
    on<TrunkStatus::ID, onTrunkStatus>,
};

}  // namespace

constexpr ApiFamily api_Comms = {.resources = resources, .notices = notices};
