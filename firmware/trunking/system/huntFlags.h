// What the layers of trunking share (hunt_): which protocol runs, the call manager's settings as it
// handed them down, and what hunting remembers over a restart. Any task.
#pragma once
#include <cstdint>
#include <span>

#include "platform/osMsg.h"
#include "trunking/system/trunkAddress.h"

// Hunting belongs to the CP task. There the function runs at once, from other tasks it is posted.
template <auto Function, class... Arguments>
void hunt_RunInCp(Arguments... arguments) {
    if (osTask_CurrentId() == TASK_ID_CP) {
        Function(arguments...);
    } else {
        osMsg_Call<Function>(TASK_ID_CP, arguments...);
    }
}

// A hunt key is a channel number and its variant: plain for MPT1327, a timeslot for DMR.
constexpr uint16_t HUNT_KEY_CHANNEL = 0x0FFF;
constexpr uint16_t HUNT_KEY_SLOT_1 = 0x4000;
constexpr uint16_t HUNT_KEY_SLOT_2 = 0x8000;
constexpr uint16_t HUNT_KEY_SLOTS = HUNT_KEY_SLOT_1 | HUNT_KEY_SLOT_2;
constexpr uint16_t hunt_ChannelOf(uint16_t key) { return key & HUNT_KEY_CHANNEL; }

// --- Who runs

enum TrunkMode : uint8_t { TRUNK_MODE_NONE, TRUNK_MODE_MPT, TRUNK_MODE_DMR };
TrunkMode hunt_GetTrunkMode();  // none is recorded as an error
void hunt_SetTrunkMode(TrunkMode mode);

enum SignallingOwner : uint32_t {
    SIGNALLING_OWNER_NONE,
    SIGNALLING_OWNER_DMR,
    SIGNALLING_OWNER_MPT,
    SIGNALLING_OWNER_CALL_CONTROL,
};
SignallingOwner hunt_GetSignallingOwner();
void hunt_SetSignallingOwner(SignallingOwner owner);
void hunt_PostSignallingOwner(SignallingOwner owner);

bool hunt_IsHuntingActive();  // the machine isn't stopped

// While it is set the radio looks at channels, and MPT1327 lets nothing pass but their identity.
bool hunt_GetHuntingFlag();
void hunt_SetHuntingFlag(bool on);

// --- The call

enum HuntCallPhase : uint8_t { HUNT_CALL_NONE, HUNT_CALL_SET_UP, HUNT_CALL_PAYLOAD };
HuntCallPhase hunt_GetCallPhase();
void hunt_SetCallPhase(HuntCallPhase phase);
bool hunt_IsInCall();
bool hunt_IsPayloadPhase();

enum HuntModeFlag : uint8_t {
    HUNT_MODE_KEY_PRESSED = 0x01,
    HUNT_MODE_USER_TAKES_PART = 0x02,
    HUNT_MODE_TERMINAL_READY = 0x04,  // a data terminal takes lines and data
    HUNT_MODE_RECEIVING = 0x08,
};
void hunt_SetModeFlags(uint8_t mask);
uint8_t hunt_ClearModeFlags(uint8_t mask);  // those that remain
bool hunt_IsCallActive();                   // the key is pressed
bool hunt_GetModeFlag1();                   // the user takes part
bool hunt_IsTraceEnabled();                 // the terminal is ready
bool hunt_IsCallActiveB();                  // receiving
uint16_t hunt_GetTraceMaxLength();          // of what the terminal takes
void hunt_SetTraceMaxLength(uint16_t length);

// The end of this call is followed by a probe of the control channel, not a plain return.
bool hunt_GetReturnToControl();
void hunt_SetReturnToControl(bool on);

// --- From the call manager

struct HuntBitsChange {
    bool set;
    uint8_t mask;
};
uint8_t hunt_GetStatusBits();  // its service flags
void hunt_SetStatusBits(uint8_t bits);
void hunt_UpdateStatusBits(HuntBitsChange change);
bool hunt_GetStatusBit0();  // messages are barred
bool hunt_GetStatusBit1();  // calls are barred

uint8_t hunt_GetServiceBits();  // its indication flags
void hunt_SetServiceBits(uint8_t bits);
bool hunt_GetServiceBit0();  // there is no room for a caller
bool hunt_GetServiceBit1();  // none for a text
bool hunt_GetServiceBit2();  // messages aren't wanted

uint8_t hunt_GetServiceLevel();  // its service mode
void hunt_SetServiceLevel(uint8_t level);
bool hunt_IsServiceLevel0();  // calls ring
bool hunt_IsServiceLevel1();  // callers are noted, to be called back
bool hunt_IsServiceLevel2();  // nothing that is received is kept

uint32_t hunt_GetTrunkWordA();  // its mode flag, twice; both 1 at first
void hunt_SetTrunkWordA(uint32_t word);
bool hunt_IsTrunkWordBZero();
void hunt_SetTrunkWordB(uint32_t word);

uint8_t hunt_GetStatusSubState();
void hunt_SetStatusSubState(uint8_t state);
uint8_t hunt_GetSelectionFreeCount();  // room in the list of groups
void hunt_SetSelectionFreeCount(uint8_t count);

// The level that a terminal claims when it stands in for the air, in 0.1 dBm.
int16_t hunt_GetReferenceLevel();
void hunt_SetReferenceLevel(int16_t level);

// --- The groups that the radio follows

enum GroupOrigin : uint32_t { GROUP_FIXED, GROUP_OF_USER, GROUP_OF_SYSTEM };
struct HuntListedAddress {
    TrunkScheme scheme;
    uint32_t address;  // 24 bits
    GroupOrigin kind;
    bool option;  // the call manager's own, as is linkMode
    uint8_t linkMode;
    bool flag;  // it counts: the system is told of it
};
struct HuntAddressList {
    HuntListedAddress* entries;  // from osHeap_; whoever gets the list frees it
    uint32_t count;
};
void hunt_SetAddressList(HuntAddressList list);
void hunt_FreeHeldBuffer();
uint8_t hunt_GetAddressList(const HuntListedAddress** list);  // their number
uint8_t hunt_CountAddressKind(GroupOrigin origin);
bool hunt_HasKind1Address(uint32_t address);        // the user has chosen this group
bool hunt_GetSingleFlagged(TrunkAddress* address);  // false: none counts, or several

// --- Remembered over a restart. A setter saves only what has changed.

void hunt_LoadPersistRecord();  // the first call reads it

struct HuntControlChannel {
    uint16_t key;
    TrunkMode mode;
};
HuntControlChannel hunt_GetLastControlPair();
uint16_t hunt_GetLastControlChannel();
uint16_t hunt_GetLastControlChannel12();
void hunt_SetLastControlChannel(uint16_t key, TrunkMode mode);
bool hunt_GetActiveConnection();  // that channel's site reaches its network
void hunt_SetActiveConnection(bool active);

constexpr uint16_t HUNT_AREA_PROVISIONAL = 0x8000;  // asked for, and not granted yet
constexpr uint16_t HUNT_NO_NETWORK = 0xFFFF;
struct HuntRegistration {
    uint16_t area;  // DMR: the system code
    uint16_t spare;
    uint32_t result;  // MptRegistrationType, or that of DMR
};
HuntRegistration hunt_GetPersistRecord8();
void hunt_SetPersistRecord8(HuntRegistration registration);
uint16_t hunt_GetPersistWord16();  // the network of that registration
void hunt_SetPersistWord16(uint16_t network);
uint16_t hunt_GetPersistWord18();  // how many registrations MPT1327 may hold at a time
void hunt_SetPersistWord18(uint16_t limit);

enum HuntTraceFlag : uint16_t {
    HUNT_TRACE_OUTPUT = 0x0002,
    HUNT_TRACE_SIGNALLING = 0x0004,    // codewords and signalling blocks
    HUNT_TRACE_WITHOUT_IDLE = 0x0008,  // but not what an idle site repeats
    HUNT_TRACE_OPTION_8 = 0x0100,      // for DMR
};
uint16_t hunt_GetTraceFlags();
void hunt_SetTraceFlags(uint16_t flags);     // from then on they no longer follow the settings
void hunt_PresetTraceFlags(uint16_t flags);  // holds while nobody has set them
bool hunt_TraceFlagsUnset();
bool hunt_IsTraceOutputOn();
bool hunt_IsTraceOption2On();
bool hunt_IsTraceOption3On();
bool hunt_IsTraceOption8On();

// Control channels on which the radio has registered, for each of the first four systems.
constexpr uint8_t HUNT_STORED_CHANNELS = 20;
constexpr uint16_t HUNT_NO_STORED_CHANNEL = 0xFFFF;
struct HuntStoredChannel {
    uint16_t channel;
    bool attributeFlag;
};
HuntStoredChannel hunt_GetStoredChannel(uint8_t place);
void hunt_SetStoredChannels(std::span<const HuntStoredChannel> channels);
