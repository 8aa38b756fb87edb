#include "bluetooth/devices/btManager.h"

#include <cstring>
#include <utility>

#include "bluetooth/devices/btLinks.h"
#include "bluetooth/devices/btMenu.h"
#include "bluetooth/devices/btReconnect.h"
#include "bluetooth/devices/btVisibility.h"
#include "bluetooth/kitport/btAccess.h"
#include "cp/task/powerDown.h"
#include "pers/core/persNotices.h"
#include "pers/interface/listMessages.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t GUARD_MS = 45'000;
constexpr uint8_t MOST_PAIRED = 4;
enum : int { ERROR_BAD_MODE = 1525, ERROR_GUARD };

struct StoredMode {
    BtMode mode;
    uint8_t noPreferences;
};

void onGuard(TimeoutHolder*);

constinit struct {
    bool started;
    bool reconnectsLost;
    bool several;
    bool codeRequired;
    bool showsStatus;
    StoredMode stored;

    BtKind kind;
    BtDeviceAddress served;
    bool firstPass;
    bool timedOut;
    uint32_t walkConnected;
    BtCodeMatch codeMatch;

    BtActivity activity = BT_IDLE;
    BtDeviceAddress remembered;
    TimeoutHolder guard{.callback = onGuard};
} self{};

template <class Item>
void store(PersItem item, const Item& value) {
    persStore_SaveItem(item, &value, sizeof value);
}

const char* nameOf(const BtDeviceRecord* device) { return device != nullptr ? device->name : ""; }

// --- Activities

bool isConnecting() { return self.activity >= BT_CONNECTING_HEADSET && self.activity < BT_IDLE; }
bool isGuarded() {
    return isConnecting() || self.activity == BT_PAIRING || self.activity == BT_UNPAIRING;
}
bool waitsForDevice() { return isGuarded() || self.activity == BT_DISCOVERING; }
bool userWaits() { return self.kind == BT_KIND_PAIR || self.kind == BT_KIND_CONNECT; }

void onGuard(TimeoutHolder*) {
    if (self.activity == BT_PAIRING) return btMgr_Event(BT_EVENT_PAIRING_GIVEN_UP);
    if (isConnecting()) return btMgr_Event(BT_EVENT_GIVEN_UP);
    sysErr_Record(ERROR_GUARD, self.activity);
}

void abandonAttempt() {
    if (!isConnecting()) return;
    btMgr_CloseLinks(self.remembered);
}

void endRequest() {
    self.kind = BT_KIND_NONE;
    self.firstPass = true;
    for (BtDeviceRecord& device : bt_Devices()) device.connecting = false;
    btMgr_SetActivity(BT_IDLE);
}

// --- The work of each kind

BtProgress pair() {
    btMgr_SetActivity(BT_PAIRING, self.served);
    bt_Pair(
        [](BtDeviceAddress address, const BtResult& result) {
            btMgr_Event(result.ok ? BT_EVENT_PAIRED : BT_EVENT_PAIRING_FAILED, address);
        },
        self.served);
    return BT_UNDER_WAY;
}

BtProgress makeRoomAndPair() {
    const BtDeviceRecord* device = bt_FindDeviceByAddress(self.served);
    if (device == nullptr) return BT_DONE;
    self.codeMatch = BT_CODE_NOT_ASKED;
    const BtDeviceRecord* inTheWay =
        self.several ? bt_FirstConnectedOfKind(self.served) : bt_FirstConnected();
    if (inTheWay != nullptr) btMgr_Drop(inTheWay->address);
    if (device->paired) return btMgr_Forget(self.served);
    if (bt_IsLowEnergy(self.served)) return btMgr_Serve(self.served);
    if (bt_CountPaired() >= (self.several ? MOST_PAIRED : 1)) {
        return btMgr_Forget(bt_PairedToDrop()->address);
    }
    return pair();
}

BtProgress pairAndConnect() {
    if (self.activity == BT_IDLE || self.activity == BT_UNPAIRED) return makeRoomAndPair();
    if (self.activity == BT_PAIRED) return btMgr_Discover(self.served);
    if (self.activity == BT_PAIRS_AGAIN) return pair();
    if (self.activity == BT_DISCOVERED) return btMgr_Serve(self.served);
    return self.activity == BT_LINK_ENDED ? BT_DONE : BT_UNDER_WAY;
}

// Of a device that only the kit has known, such as one paired at the console, nothing is known yet.
BtProgress connect() {
    const BtDeviceRecord* device = bt_FindDeviceByAddress(self.served);
    if (device == nullptr || device->connected || self.activity == BT_LINK_ENDED) return BT_DONE;
    return device->services.known ? btMgr_Serve(self.served) : btMgr_Discover(self.served);
}

BtProgress walk() {
    if (self.firstPass) {
        bt_WalkReset(self.stored.noPreferences != 0, self.several);
        self.walkConnected = 0;
    }
    const BtDeviceRecord* device = bt_WalkNext();
    if (device == nullptr) {
        // Whoever has let none of them connect knows that none is.
        const bool isRefused = self.activity == BT_WALK_DECIDED && self.walkConnected == 0;
        if (!isRefused) btMgr_Event(BT_EVENT_ALL_TRIED, 0, self.walkConnected);
        return BT_DONE;
    }
    if (device->walkMark != BT_WALK_ASK) return btMgr_Serve(device->address);
    self.served = device->address;
    btMgr_SetActivity(BT_WALK_ASKS, self.served);
    return BT_UNDER_WAY;
}

BtProgress dropAll() {
    btMgr_ForgetLost();
    for (const BtDeviceRecord& device : bt_Devices()) {
        if (device.connected) btMgr_Drop(device.address);
    }
    btMgr_TellPairedList();
    return BT_DONE;
}

BtProgress drop() {
    btMgr_Drop(self.served);
    btMgr_TellPairedList();
    return BT_DONE;
}

BtProgress forget() {
    if (btMgr_Forget(self.served) == BT_UNDER_WAY) return BT_UNDER_WAY;
    btMgr_SetActivity(BT_IDLE);
    btMgr_ReportStatus(BT_NEWS_FORGOTTEN, self.served, 1);
    return BT_DONE;
}

BtProgress forgetAll() {
    while (const BtDeviceRecord* device = bt_PairedAt(0)) {
        if (btMgr_Forget(device->address) == BT_UNDER_WAY) return BT_UNDER_WAY;
    }
    btMgr_SetActivity(BT_IDLE);
    btMgr_ReportStatus(BT_NEWS_ALL_FORGOTTEN);
    return BT_DONE;
}

BtProgress tryCandidates() { return btMgr_TryCandidates(self.kind, self.firstPass); }

constexpr uint32_t bit(BtKind kind) { return 1u << kind; }
constexpr uint32_t ONLY_END = bit(BT_KIND_NONE);
constexpr uint32_t END_OR_FORGET = ONLY_END | bit(BT_KIND_FORGET);
constexpr uint32_t BY_USER = bit(BT_KIND_PAIR) | bit(BT_KIND_WALK) | bit(BT_KIND_CONNECT) |
                             bit(BT_KIND_LAST_CONNECTED) | bit(BT_KIND_FORGET_ALL);
constexpr uint32_t LETTING_GO = bit(BT_KIND_FORGET) | bit(BT_KIND_DROP_ALL) | bit(BT_KIND_DROP);

struct KindRow {
    BtKind kind;
    BtProgress (*work)();
    uint32_t yieldsTo;  // the kinds that may take its place
    bool triesSeveral;
};
constexpr KindRow kinds[] = {
    {BT_KIND_NONE, nullptr, ~0u},
    {BT_KIND_CONTINUE},
    {BT_KIND_PAIR, pairAndConnect, END_OR_FORGET},
    {BT_KIND_FORGET, forget, ONLY_END},
    {BT_KIND_WALK, walk, LETTING_GO, true},
    {BT_KIND_CONNECT, connect, END_OR_FORGET},
    {BT_KIND_LAST_CONNECTED, tryCandidates, END_OR_FORGET, true},
    {BT_KIND_AT_START, tryCandidates, LETTING_GO, true},
    {BT_KIND_DROP_ALL, dropAll, ONLY_END},
    {BT_KIND_DROP, drop, ONLY_END},
    {BT_KIND_LOST, btMgr_TryLost, LETTING_GO | BY_USER, true},
    {BT_KIND_FORGET_ALL, forgetAll, ONLY_END},
};
static_assert(table_IsIndexedBy(&KindRow::kind, kinds));

// --- Pairing codes

void lookUpCode() {
    if (self.codeMatch == BT_CODE_NOT_ASKED) {
        char code[BT_CODE_SIZE];
        self.codeMatch = bt_FindPairingCode(nameOf(bt_FindDeviceByAddress(self.served)), code);
        if (self.codeMatch != BT_NO_CODE) return btMgr_Event(BT_EVENT_CODE_FOUND, self.served);
    }
    if (self.codeRequired) btMgr_SetActivity(BT_WANTS_CODE, self.served);
}

void useCode() {
    if (self.codeMatch == BT_NO_CODE) self.codeMatch = BT_CODE_ENTERED;
    btMgr_SetActivity(self.kind == BT_KIND_PAIR ? BT_PAIRING : BT_CONNECTING_HEADSET, self.served);
}

bool mayTryAnotherCode() {
    const bool wasStored = self.codeMatch == BT_CODE_BY_NAME || self.codeMatch == BT_CODE_FOR_ALL;
    return self.codeMatch == BT_CODE_ENTERED || (wasStored && self.codeRequired);
}

void tryAnotherCode() {
    self.codeMatch = self.codeMatch == BT_CODE_ENTERED ? BT_CODE_TRIED_AGAIN : BT_NO_CODE;
    btMgr_SetActivity(BT_PAIRS_AGAIN, self.served);
}

// --- A request goes on

void work() {
    if (std::exchange(self.timedOut, false) && kinds[self.kind].triesSeveral) {
        if (self.kind == BT_KIND_LOST) btMgr_ForgetLost();
        return btMgr_Event(BT_EVENT_TIMED_OUT);
    }
    const BtProgress progress = kinds[self.kind].work();
    self.firstPass = false;
    if (progress == BT_DONE) endRequest();
}

void proceed() {
    if (self.activity == BT_LOOKING_UP_CODE) {
        lookUpCode();
    } else if (self.activity == BT_HAS_CODE) {
        useCode();
    } else if (self.kind == BT_KIND_NONE) {
        endRequest();
    } else if (self.activity != BT_WANTS_CODE && !waitsForDevice()) {
        if (self.activity == BT_CODE_FAILED) tryAnotherCode();
        if (btMgr_NeedStack()) work();
    }
    btMgr_ReportStatus();
}

// --- Events

enum FollowUp : uint32_t { FOLLOW_WAIT, FOLLOW_CONTINUE, FOLLOW_END };
struct Outcome {
    FollowUp followUp;
    BtNews news;
};

Outcome onLinksUp() {
    btMgr_SetActivity(BT_IDLE);
    const bool isTold = self.kind == BT_KIND_LOST || !kinds[self.kind].triesSeveral;
    const BtNews news = isTold ? BT_NEWS_CONNECTED : BT_NEWS_NONE;
    if (!kinds[self.kind].triesSeveral) {
        btMgr_RefillLastConnected();
        return {FOLLOW_END, news};
    }
    if (self.kind == BT_KIND_WALK) self.walkConnected++;
    btMgr_CountConnected();
    return {FOLLOW_CONTINUE, news};
}

Outcome onFailed(BtDeviceAddress address) {
    if (mayTryAnotherCode()) {
        btMgr_SetActivity(BT_CODE_FAILED, self.served);
        return {FOLLOW_CONTINUE};
    }
    btMgr_SetActivity(BT_LINK_ENDED, self.served);
    if (bt_DeviceSetConnectedByAddress(address, false)) btReq_SaveDeviceList();
    return userWaits() ? Outcome{FOLLOW_END, BT_NEWS_FAILED} : Outcome{FOLLOW_CONTINUE};
}

// The kit has the key, or hasn't, also when nobody waits for that any more.
Outcome onPairing(BtDeviceAddress address, bool paired) {
    const bool isAwaited = btMgr_IsAt(paired ? BT_PAIRING : BT_UNPAIRING, address);
    if (BtDeviceRecord* device = bt_FindDeviceByAddress(address)) {
        device->paired = paired;
        device->connecting = paired && isAwaited;
    }
    btReq_SaveDeviceList();
    btMgr_TellPairedList();
    if (!isAwaited) return {};
    btMgr_SetActivity(paired ? BT_PAIRED : BT_UNPAIRED, address);
    return {FOLLOW_CONTINUE};
}

Outcome goOnAs(BtActivity activity) {
    btMgr_SetActivity(activity, self.served);
    return {FOLLOW_CONTINUE};
}

Outcome giveUp() {
    if (self.activity == BT_WANTS_CODE) return {FOLLOW_END};
    abandonAttempt();
    self.timedOut = true;
    btMgr_SetActivity(BT_LINK_ENDED, self.served);
    return userWaits() ? Outcome{FOLLOW_END, BT_NEWS_FAILED} : Outcome{FOLLOW_CONTINUE};
}

Outcome handle(BtEvent event, BtDeviceAddress address) {
    switch (event) {
        case BT_EVENT_HEADSET_UP:
            return btMgr_OnHeadsetUp(address) == BT_UNDER_WAY ? Outcome{} : onLinksUp();
        case BT_EVENT_DATA_UP:
            bt_DeviceSetConnectedByAddress(address, true);
            btReq_SaveDeviceList();
            return onLinksUp();
        case BT_EVENT_BUTTON_UP:
        case BT_EVENT_NO_BUTTON:
            return onLinksUp();
        case BT_EVENT_PAIRING_FAILED:
            return btMgr_IsAt(BT_PAIRING, address) ? onFailed(address) : Outcome{};
        case BT_EVENT_FAILED:
            return onFailed(address);
        case BT_EVENT_ALL_TRIED:
            return {FOLLOW_END, self.kind == BT_KIND_AT_START ? BT_NEWS_CONNECTED_AT_START
                                                              : BT_NEWS_RECONNECTED};
        case BT_EVENT_PAIRED:
        case BT_EVENT_UNPAIRED:
            return onPairing(address, event == BT_EVENT_PAIRED);
        case BT_EVENT_WALK_YES:
        case BT_EVENT_WALK_NO:
            if (self.activity != BT_WALK_ASKS) return {};
            bt_WalkMark(event == BT_EVENT_WALK_YES);
            return goOnAs(BT_WALK_DECIDED);
        case BT_EVENT_CODE_WANTED:
            return goOnAs(BT_LOOKING_UP_CODE);
        case BT_EVENT_CODE_FOUND:
            return goOnAs(BT_HAS_CODE);
        case BT_EVENT_PAIRING_GIVEN_UP:
            abandonAttempt();
            return {FOLLOW_END};
        case BT_EVENT_GIVEN_UP:
            return giveUp();
        case BT_EVENT_TIMED_OUT:
            return {FOLLOW_END};
    }
    sysErr_FatalStop(event);
}

// --- What the user interface is told

enum StatusBit : uint32_t {
    STATUS_SEVERAL_PAIRED = 0x01,
    STATUS_CAN_RECONNECT = 0x02,
    STATUS_CONNECTED = 0x04,
    STATUS_ONLY_DEVICE = 0x08,  // the radio takes no second one
    STATUS_HAS_PAIRED = 0x10,
    STATUS_ALWAYS = 0x20,
    STATUS_TAKES_SEVERAL = 0x40,
    STATUS_SHOWN = 0x180,
};

uint32_t statusWord() {
    const uint8_t paired = bt_CountPaired();
    uint32_t word = STATUS_ALWAYS;
    if (self.showsStatus) word |= STATUS_SHOWN;
    if (self.several) word |= STATUS_TAKES_SEVERAL;
    if (bt_FirstConnected() != nullptr) {
        return word | STATUS_CONNECTED | (self.several ? STATUS_HAS_PAIRED : STATUS_ONLY_DEVICE);
    }
    if (self.several && paired > 0) word |= STATUS_HAS_PAIRED;
    if (self.several && paired > 1) word |= STATUS_SEVERAL_PAIRED;
    if (paired > 0 && btMgr_HasLastConnected()) word |= STATUS_CAN_RECONNECT;
    return word;
}

BtLinkState linkState() {
    if (bt_FirstConnected() != nullptr) return BT_LINK_CONNECTED;
    return self.kind != BT_KIND_NONE ? BT_LINK_CHANGES : BT_LINK_NONE;
}

BtReport reportOf(BtActivity activity) {
    constexpr struct {
        BtActivity activity;
        BtReport report;
    } rows[] = {
        {BT_WALK_ASKS, BT_REPORT_ASKS_USER},
        {BT_PAIRING, BT_REPORT_PAIRS},
        {BT_DISCOVERING, BT_REPORT_ASKS_SERVICES},
        {BT_CONNECTING_HEADSET, BT_REPORT_CONNECTS_HEADSET},
        {BT_CONNECTING_DATA, BT_REPORT_CONNECTS_COMPUTER},
        {BT_UNPAIRING, BT_REPORT_FORGETS},
        {BT_LOOKING_UP_CODE, BT_REPORT_SEEKS_CODE},
        {BT_WANTS_CODE, BT_REPORT_WANTS_CODE},
    };
    if (self.kind == BT_KIND_LOST)
        return BT_REPORT_NOTHING;  // its user waits for none of the tries
    for (const auto& row : rows) {
        if (row.activity == activity) return row.report;
    }
    return BT_REPORT_NOTHING;
}

// --- Start and end

void loadMode() {
    const bool isStored =
        persStore_ReadItem(PERS_ITEM_BLUETOOTH_MODE, &self.stored, sizeof self.stored);
    if (!isStored) {
        self.stored = {static_cast<BtMode>(paramDb_ReadField(bluetooth_mode)),
                       self.several && paramDb_ReadField(bluetooth_noPreferences) != 0};
    }
    const BtMode found = self.stored.mode;
    if (found > BT_MODE_TAKES_CALLS) {
        sysErr_Record(ERROR_BAD_MODE, found);
        self.stored.mode = BT_MODE_BY_HAND;
    }
    if (found == BT_MODE_WALKS && !self.several) self.stored.mode = BT_MODE_RECONNECTS;
    // Until the user chooses, nothing is stored: a mode that is programmed later counts.
    if (isStored && self.stored.mode != found) store(PERS_ITEM_BLUETOOTH_MODE, self.stored);
}

bool takeConnectAtStart() {
    uint8_t marked = 0;
    if (!persStore_ReadItem(PERS_ITEM_BLUETOOTH_CONNECT_AT_START, &marked, 1) || !marked)
        return false;
    store(PERS_ITEM_BLUETOOTH_CONNECT_AT_START, uint8_t{0});
    return true;
}

// The list stays as it was saved, so whoever is connected now is connected after the next start,
// and so is whoever this start was still to connect.
void onPowerDown(void (*done)()) {
    if (bt_FirstConnected() != nullptr || self.kind == BT_KIND_AT_START)
        store(PERS_ITEM_BLUETOOTH_CONNECT_AT_START, uint8_t{1});
    self.started = false;
    baseLib_TimeoutCancel(&self.guard);
    btMgr_ForgetLost();
    for (const BtDeviceRecord& device : bt_Devices()) btMgr_CloseLinks(device.address);
    btMgr_ShutDownStack();
    done();
}

}  // namespace

void btMgr_Start(bool hasSameUser) {
    if (self.started || !paramDb_IsLoaded(1)) sysErr_FatalStop(self.started);
    if (!powerDown_RegisterClient(onPowerDown)) return;
    self.started = true;
    self.reconnectsLost = paramDb_ReadField(bluetooth_reconnectsLost) == 1;
    self.codeRequired = paramDb_ReadField(bluetooth_codeOptional) == 0;
    self.several = paramDb_ReadField(bluetooth_several) == 1;
    self.showsStatus = paramDb_ReadField(bluetooth_status) != 0;
    btMgr_InitLinks();
    const bool hasCandidates = btMgr_FillCandidates();
    loadMode();
    btMgr_ReportStatus();

    const bool isMarked = takeConnectAtStart() && hasSameUser;  // for the next start it is gone
    // With nobody to connect the stack stays off, and its serial port free.
    if (hasCandidates && (isMarked || self.stored.mode == BT_MODE_RECONNECTS)) {
        self.kind = BT_KIND_AT_START;
    } else if (self.stored.mode == BT_MODE_WALKS && !bt_Devices().empty()) {
        self.kind = BT_KIND_WALK;
    }
    self.firstPass = true;
    if (self.kind != BT_KIND_NONE) proceed();
    if (self.stored.mode == BT_MODE_TAKES_CALLS) btMgr_SetConnectable(true);
}

bool btMgr_Request(BtKind kind, BtDeviceAddress address) {
    if (!self.started) return false;
    if (kind != BT_KIND_CONTINUE) {
        if (kind == self.kind) return address == 0 || address == self.served;
        if ((kinds[self.kind].yieldsTo & bit(kind)) == 0) return false;
        if (address != 0 && bt_FindDeviceByAddress(address) == nullptr) return false;
        abandonAttempt();
        endRequest();
        self.kind = kind;
        self.served = address;
        self.timedOut = false;
    }
    proceed();
    return true;
}

void btMgr_Continue() {
    if (self.started) proceed();
}

void btMgr_Event(BtEvent event, BtDeviceAddress address, uint32_t count) {
    if (!self.started) return;
    const Outcome outcome = handle(event, address);
    if (outcome.followUp == FOLLOW_END) endRequest();
    if (outcome.followUp == FOLLOW_CONTINUE) osMsg_Call<btMgr_Continue>(TASK_ID_PERS);
    const BtDeviceRecord* first = bt_FirstConnected();
    if (event == BT_EVENT_ALL_TRIED && first != nullptr) address = first->address;
    btMgr_ReportStatus(outcome.news, address, count);
}

void btMgr_LinkLost(BtDeviceAddress address) {
    if (!self.started) return;
    if (isConnecting() && address == self.remembered) return btMgr_Event(BT_EVENT_FAILED, address);
    if (!bt_DeviceSetConnectedByAddress(address, false)) return;
    btReq_SaveDeviceList();
    btMgr_ReportStatus(BT_NEWS_LOST, address);
    btMgr_TellPairedList();
    if (self.reconnectsLost) btMgr_AddLost(address);
}

void btMgr_OnStackFailed(BtNews why) {
    endRequest();
    btMgr_ReportStatus(why);
}

void btMgr_SetMode(BtMode mode) {
    if (std::exchange(self.stored.mode, mode) != mode) store(PERS_ITEM_BLUETOOTH_MODE, self.stored);
}

void btMgr_SetNoPreferences(bool on) {
    if (std::exchange(self.stored.noPreferences, on) == on) return;
    if (!on) {
        for (BtDeviceRecord& device : bt_Devices()) device.weight = 1;
    }
    store(PERS_ITEM_BLUETOOTH_MODE, self.stored);
}

void btMgr_SetActivity(BtActivity activity, BtDeviceAddress address) {
    const bool isNew = std::exchange(self.activity, activity) != activity;
    self.remembered = address;
    baseLib_TimeoutArm(&self.guard, isGuarded() ? GUARD_MS : 0);
    if (activity == BT_IDLE && isNew) btMgr_TellPairedList();
    if (activity == BT_LINK_ENDED) self.codeMatch = BT_CODE_NOT_ASKED;
}

BtActivity btMgr_ActivityState() { return self.activity; }
bool btMgr_IsAt(BtActivity activity, BtDeviceAddress address) {
    return self.started && self.activity == activity && self.remembered == address;
}
BtKind btMgr_Kind() { return self.kind; }

BtProgress btMgr_Serve(BtDeviceAddress address) {
    self.served = address;
    if (self.activity != BT_PAIRS_AGAIN) self.codeMatch = BT_CODE_NOT_ASKED;
    return btMgr_ConnectByServices(address);
}

void btMgr_ReportStatus(BtNews news, BtDeviceAddress about, uint32_t count) {
    BluetoothStatus status{.status = statusWord(),
                           .report = reportOf(self.activity),
                           .detail = news,
                           .linkState = linkState(),
                           .value = count,
                           .mode = self.stored.mode,
                           .noPreferences = self.stored.noPreferences != 0};
    bt_CopyDeviceName(status.name,
                      nameOf(bt_FindDeviceByAddress(about != 0 ? about : self.served)));
    status.nameLength = static_cast<uint8_t>(strlen(status.name));
    pers_Post(status);
}

void btMgr_Tell(BtNews news, const char* name) {
    BluetoothEvent event{.code = news};
    bt_CopyDeviceName(event.name, name);
    event.nameLength = static_cast<uint8_t>(strlen(event.name));
    pers_Post(event);
}

void btMgr_TellPairedList() {
    osMsg_Send(TASK_ID_PERS, PairedDevicesNotice{.count = bt_CountPaired()});
    btMgr_TellFoundList();  // who is connected isn't offered there
}

void btMgr_DeviceName(uint32_t device, std::span<char> name) {
    baseLib_StrlcpyUtf8(name.data(), nameOf(bt_DeviceWithNumber(device)), name.size());
}

uint32_t btMgr_DeviceOffers(uint32_t number) {
    const BtDeviceRecord* device = bt_DeviceWithNumber(number);
    if (device == nullptr || !device->paired) return 0;
    uint32_t offers = device->connected ? BLUETOOTH_CAN_DISCONNECT : BLUETOOTH_CAN_CONNECT;
    if (!self.stored.noPreferences) {
        offers |= device->weight != 0 ? BLUETOOTH_IS_PREFERRED : BLUETOOTH_CAN_BE_PREFERRED;
    }
    if (device != bt_PairedAt(0)) offers |= BLUETOOTH_CAN_MOVE_UP;
    if (device != bt_PairedAt(bt_CountPaired() - 1u)) offers |= BLUETOOTH_CAN_MOVE_DOWN;
    return offers;
}

uint32_t btMgr_DeviceState(uint32_t number) {
    const BtDeviceRecord* device = bt_DeviceWithNumber(number);
    if (device == nullptr) return 0;
    uint32_t marks = 0;
    if (!self.stored.noPreferences && device->weight != 0) marks |= BT_ROW_PREFERRED;
    if (device->connected) marks |= BT_ROW_CONNECTED;
    if (device->connecting) marks |= BT_ROW_CONNECTING;
    return marks;
}

bool btMgr_StartPeerSearch() {
    if (self.started) btMgr_Scan();
    return self.started;
}
void btMgr_StopPeerSearch() { btMgr_EndScan(); }

void btMgr_ConnectPeer(uint32_t number) {
    const BtDeviceRecord* device = bt_DeviceWithNumber(number);
    if (device == nullptr || !btMgr_Request(BT_KIND_PAIR, device->address))
        btMgr_Tell(BT_NEWS_REFUSED);
}
