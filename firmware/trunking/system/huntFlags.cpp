#include "trunking/system/huntFlags.h"

#include <algorithm>
#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osHeap.h"
#include "storage/config/persStore.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint8_t STORED_SYSTEMS = 4;

struct StoredChannel {
    Be16 channel;
    uint8_t attributeFlag;
    uint8_t unused;
};
struct PersistRecord {
    Be16 controlChannel;
    uint8_t controlMode;
    uint8_t unusedA;
    uint8_t activeConnection;
    uint8_t unusedB[3];
    Be16 area;
    Be16 spare;
    Be32 registrationResult;
    Be16 network;
    Be16 memoryLimit;
    Be16 traceFlags;
    uint8_t traceFlagsSet;
    uint8_t unusedC;
    StoredChannel channels[STORED_SYSTEMS][HUNT_STORED_CHANNELS];
};
static_assert(sizeof(PersistRecord) == 344);

constinit struct {
    TrunkMode mode;
    SignallingOwner owner;
    bool hunting;

    HuntCallPhase callPhase;
    uint8_t modeFlags;
    uint16_t traceMaxLength;
    bool returnToControl;

    uint8_t statusBits;
    uint8_t serviceBits;
    uint8_t serviceLevel;
    uint32_t wordA = 1;
    uint32_t wordB = 1;
    uint8_t statusSubState;
    uint8_t selectionFreeCount;
    int16_t referenceLevel = -1200;
    std::span<HuntListedAddress> addresses;

    bool loaded;
    PersistRecord stored;
    uint16_t presetTraceFlags;
} self{};

const PersistRecord& stored() {
    hunt_LoadPersistRecord();
    return self.stored;
}

void hunt_SavePersistRecord() {
    if (!persStore_BeginWrite()) return;
    {
        const SchedulerLock lock;
        persStore_WriteItem(PERS_ITEM_HUNT_RECORD, &self.stored, sizeof self.stored);
    }
    persStore_EndWrite();
}

template <class Edit>
void change(Edit edit) {
    hunt_LoadPersistRecord();
    {
        const SchedulerLock lock;
        const PersistRecord before = self.stored;
        edit(self.stored);
        if (memcmp(&before, &self.stored, sizeof before) == 0) return;
    }
    osMsg_Call<hunt_SavePersistRecord>(TASK_ID_PERS);
}

}  // namespace

// --- Who runs

TrunkMode hunt_GetTrunkMode() {
    if (self.mode == TRUNK_MODE_MPT || self.mode == TRUNK_MODE_DMR) return self.mode;
    sysErr_Record(299, self.mode);
    return TRUNK_MODE_NONE;
}
void hunt_SetTrunkMode(TrunkMode mode) { self.mode = mode; }

SignallingOwner hunt_GetSignallingOwner() { return self.owner; }
void hunt_SetSignallingOwner(SignallingOwner owner) { self.owner = owner; }
void hunt_PostSignallingOwner(SignallingOwner owner) {
    osMsg_Call<hunt_SetSignallingOwner>(TASK_ID_CP, owner);
}

bool hunt_IsHuntingActive() { return hunt_GetState() != HUNT_STOPPED; }
bool hunt_GetHuntingFlag() { return self.hunting; }
void hunt_SetHuntingFlag(bool on) { self.hunting = on; }

// --- The call

HuntCallPhase hunt_GetCallPhase() { return self.callPhase; }
void hunt_SetCallPhase(HuntCallPhase phase) { self.callPhase = phase; }
bool hunt_IsInCall() { return self.callPhase != HUNT_CALL_NONE; }
bool hunt_IsPayloadPhase() { return self.callPhase == HUNT_CALL_PAYLOAD; }

void hunt_SetModeFlags(uint8_t mask) { self.modeFlags |= mask; }
uint8_t hunt_ClearModeFlags(uint8_t mask) { return self.modeFlags &= ~mask; }
bool hunt_IsCallActive() { return self.modeFlags & HUNT_MODE_KEY_PRESSED; }
bool hunt_GetModeFlag1() { return self.modeFlags & HUNT_MODE_USER_TAKES_PART; }
bool hunt_IsTraceEnabled() { return self.modeFlags & HUNT_MODE_TERMINAL_READY; }
bool hunt_IsCallActiveB() { return self.modeFlags & HUNT_MODE_RECEIVING; }
uint16_t hunt_GetTraceMaxLength() { return self.traceMaxLength; }
void hunt_SetTraceMaxLength(uint16_t length) { self.traceMaxLength = length; }

bool hunt_GetReturnToControl() { return self.returnToControl; }
void hunt_SetReturnToControl(bool on) { self.returnToControl = on; }

// --- From the call manager

uint8_t hunt_GetStatusBits() { return self.statusBits; }
void hunt_SetStatusBits(uint8_t bits) { self.statusBits = bits; }
void hunt_UpdateStatusBits(HuntBitsChange change) {
    const uint8_t bits = change.mask & 0x03;
    self.statusBits = change.set ? self.statusBits | bits : self.statusBits & ~bits;
}
bool hunt_GetStatusBit0() { return self.statusBits & 0x01; }
bool hunt_GetStatusBit1() { return self.statusBits & 0x02; }

uint8_t hunt_GetServiceBits() { return self.serviceBits; }
void hunt_SetServiceBits(uint8_t bits) { self.serviceBits = bits; }
bool hunt_GetServiceBit0() { return self.serviceBits & 0x01; }
bool hunt_GetServiceBit1() { return self.serviceBits & 0x02; }
bool hunt_GetServiceBit2() { return self.serviceBits & 0x04; }

uint8_t hunt_GetServiceLevel() { return self.serviceLevel; }
void hunt_SetServiceLevel(uint8_t level) { self.serviceLevel = level; }
bool hunt_IsServiceLevel0() { return self.serviceLevel == 0; }
bool hunt_IsServiceLevel1() { return self.serviceLevel == 1; }
bool hunt_IsServiceLevel2() { return self.serviceLevel == 2; }

uint32_t hunt_GetTrunkWordA() { return self.wordA; }
void hunt_SetTrunkWordA(uint32_t word) { self.wordA = word; }
bool hunt_IsTrunkWordBZero() { return self.wordB == 0; }
void hunt_SetTrunkWordB(uint32_t word) { self.wordB = word; }

uint8_t hunt_GetStatusSubState() { return self.statusSubState; }
void hunt_SetStatusSubState(uint8_t state) { self.statusSubState = state; }
uint8_t hunt_GetSelectionFreeCount() { return self.selectionFreeCount; }
void hunt_SetSelectionFreeCount(uint8_t count) { self.selectionFreeCount = count; }
int16_t hunt_GetReferenceLevel() { return self.referenceLevel; }
void hunt_SetReferenceLevel(int16_t level) { self.referenceLevel = level; }

// --- The groups that the radio follows

void hunt_SetAddressList(HuntAddressList list) {
    HuntListedAddress* former = self.addresses.data();
    self.addresses = {list.entries, list.entries ? std::min<size_t>(list.count, UINT8_MAX) : 0};
    if (former) osHeap_Free(former);
}
void hunt_FreeHeldBuffer() { hunt_SetAddressList({}); }

uint8_t hunt_GetAddressList(const HuntListedAddress** list) {
    *list = self.addresses.data();
    return self.addresses.size();
}

uint8_t hunt_CountAddressKind(GroupOrigin origin) {
    if (origin > GROUP_OF_SYSTEM) sysErr_Record(278, origin);
    return std::ranges::count(self.addresses, origin, &HuntListedAddress::kind);
}

bool hunt_HasKind1Address(uint32_t address) {
    if (address > 0xFFFFFF) {
        sysErr_Record(370, address);
        return false;
    }
    return std::ranges::any_of(self.addresses, [address](const HuntListedAddress& group) {
        return group.kind == GROUP_OF_USER && group.address == address;
    });
}

// The current group may have an entry of its own as well.
bool hunt_GetSingleFlagged(TrunkAddress* address) {
    const auto group = std::ranges::find_if(self.addresses, &HuntListedAddress::flag);
    if (group == std::end(self.addresses)) return false;
    *address = {group->scheme, group->address};
    return std::ranges::none_of(self.addresses, [&](const HuntListedAddress& other) {
        return other.flag && other.address != group->address;
    });
}

// --- Remembered over a restart

void hunt_LoadPersistRecord() {
    if (self.loaded) return;
    persStore_ReadItem(PERS_ITEM_HUNT_RECORD, &self.stored, sizeof self.stored);
    self.loaded = true;
}

HuntControlChannel hunt_GetLastControlPair() {
    return {stored().controlChannel, static_cast<TrunkMode>(stored().controlMode)};
}
uint16_t hunt_GetLastControlChannel() { return stored().controlChannel; }
uint16_t hunt_GetLastControlChannel12() { return hunt_ChannelOf(stored().controlChannel); }
void hunt_SetLastControlChannel(uint16_t key, TrunkMode mode) {
    change([=](PersistRecord& record) {
        record.controlChannel = key;
        record.controlMode = mode;
    });
}

bool hunt_GetActiveConnection() { return stored().activeConnection; }
void hunt_SetActiveConnection(bool active) {
    change([=](PersistRecord& record) { record.activeConnection = active; });
}

HuntRegistration hunt_GetPersistRecord8() {
    return {stored().area, stored().spare, stored().registrationResult};
}
void hunt_SetPersistRecord8(HuntRegistration registration) {
    change([=](PersistRecord& record) {
        record.area = registration.area;
        record.spare = registration.spare;
        record.registrationResult = registration.result;
    });
}

uint16_t hunt_GetPersistWord16() { return stored().network; }
void hunt_SetPersistWord16(uint16_t network) {
    change([=](PersistRecord& record) { record.network = network; });
}
uint16_t hunt_GetPersistWord18() { return stored().memoryLimit; }
void hunt_SetPersistWord18(uint16_t limit) {
    change([=](PersistRecord& record) { record.memoryLimit = limit; });
}

uint16_t hunt_GetTraceFlags() {
    return hunt_TraceFlagsUnset() ? self.presetTraceFlags : uint16_t{stored().traceFlags};
}
void hunt_SetTraceFlags(uint16_t flags) {
    change([=](PersistRecord& record) {
        record.traceFlags = flags;
        record.traceFlagsSet = true;
    });
}
void hunt_PresetTraceFlags(uint16_t flags) { self.presetTraceFlags = flags; }
bool hunt_TraceFlagsUnset() { return !stored().traceFlagsSet; }
bool hunt_IsTraceOutputOn() { return hunt_GetTraceFlags() & HUNT_TRACE_OUTPUT; }
bool hunt_IsTraceOption2On() { return hunt_GetTraceFlags() & HUNT_TRACE_SIGNALLING; }
bool hunt_IsTraceOption3On() { return hunt_GetTraceFlags() & HUNT_TRACE_WITHOUT_IDLE; }
bool hunt_IsTraceOption8On() { return hunt_GetTraceFlags() & HUNT_TRACE_OPTION_8; }

HuntStoredChannel hunt_GetStoredChannel(uint8_t place) {
    if (place >= HUNT_STORED_CHANNELS) sysErr_FatalStop(place, HUNT_STORED_CHANNELS);
    const uint8_t system = hunt_GetSystemIndex();
    if (system >= STORED_SYSTEMS) return {.channel = HUNT_NO_STORED_CHANNEL};
    const StoredChannel& slot = stored().channels[system][place];
    return {slot.channel, slot.attributeFlag != 0};
}

void hunt_SetStoredChannels(std::span<const HuntStoredChannel> channels) {
    if (channels.size() > HUNT_STORED_CHANNELS) sysErr_FatalStop(channels.size());
    const uint8_t system = hunt_GetSystemIndex();
    if (system >= STORED_SYSTEMS) return;
    change([=](PersistRecord& record) {
        std::ranges::transform(channels, record.channels[system], [](HuntStoredChannel channel) {
            return StoredChannel{.channel = channel.channel,
                                 .attributeFlag = channel.attributeFlag};
        });
    });
}
