// What hunting needs of a trunking protocol (hunt_, trunk_): one table for MPT1327, one for DMR.
// Hunting calls them in the CP task.
#pragma once
#include <cstdint>

#include "trunking/system/huntFlags.h"

constexpr TrunkMode hunt_ModeOfKey(uint16_t key) {
    if (key == 0) return TRUNK_MODE_NONE;
    return key & HUNT_KEY_SLOTS ? TRUNK_MODE_DMR : TRUNK_MODE_MPT;
}

struct HuntTry {  // answered by one hunt_PostResult
    uint16_t key;
    bool attributeFlag;
};

enum ChannelInfoCode : uint32_t {
    CHANNEL_INFO_NONE,
    CHANNEL_INFO_VALID,
    CHANNEL_INFO_REFUSED,  // from the system check: nothing acceptable came in time
    CHANNEL_INFO_MISMATCH,
    CHANNEL_INFO_CHANNEL_CHANGED,
};
struct ChannelInfo {  // what the protocol thinks of a site's identity
    ChannelInfoCode code;
    uint8_t status;  // the site's priority, 1 the highest; 0: it has none
    uint16_t systemNumber;
    bool accepted;
    bool registered;  // the radio need not register there
};

enum IdentityMatch : uint8_t { IDENTITY_DIFFERENT, IDENTITY_UNDECIDED, IDENTITY_EQUAL };
enum FrameTimeKind : uint32_t { FRAME_TIME_ONE, FRAME_TIME_IDENTITIES };

enum ChannelResultCode : uint32_t {
    CHANNEL_RESULT_NONE = 0,
    CHANNEL_RESULT_CLOSED = 1,  // the protocol is free for another channel
    CHANNEL_RESULT_BUSY = 2,
    CHANNEL_RESULT_NOT_BUSY = 3,
    CHANNEL_RESULT_UNLOCKED = 4,
    CHANNEL_RESULT_SYNC = 5,
    CHANNEL_RESULT_NO_SYNC = 6,
    CHANNEL_RESULT_FAILED = 10,
};
struct ChannelResult {
    ChannelResultCode code;
    uint32_t value;
};
using ChannelResultFn = void (*)(ChannelResult result);  // from any task

enum RegistrationKind : uint32_t {
    REGISTRATION_RANDOM_ACCESS = 1,
    REGISTRATION_ON_DEMAND = 2,
    REGISTRATION_LEAVE = 3,
};
enum RegistrationResult : uint32_t {
    REGISTRATION_NO_ANSWER,
    REGISTRATION_ACCEPTED,
    REGISTRATION_REFUSED,
    REGISTRATION_NOT_NEEDED,
};
using RegistrationFn = void (*)(RegistrationResult result, uint32_t value);  // from any task

struct TrunkProtocolOps {
    TrunkMode mode;
    void (*tryChannel)(HuntTry channel);      // is there a signal?
    void (*measureChannel)(HuntTry channel);  // and whose?
    void (*probeChannel)(HuntTry channel);    // and is it clean?
    ChannelInfo (*getChannelInfo)(uint16_t identity);
    bool (*isValidIdentity)(uint16_t identity);
    uint32_t (*frameTime)(FrameTimeKind which, bool searching);  // ms
    IdentityMatch (*compareIdentity)(uint16_t identity, uint16_t expected);
    uint32_t (*getConstant)();
    void (*onChannelChange)();
    void (*onLeaveControl)();
    void (*abortRegistration)();
    void (*forgetRefusals)();  // of sites that have denied the radio
    void (*onResumeService)();
    void (*onChannelConfirmed)();
    void (*onLeaveChannel)();
    // The link's type and kind are for DMR.
    void (*tuneChannel)(uint16_t key, uint32_t linkType, uint32_t linkKind, ChannelResultFn result);
    // True: it has to close the channel first, and will report CHANNEL_RESULT_CLOSED.
    bool (*isTuned)();
    void (*requestRegistration)(RegistrationKind kind, uint16_t system, RegistrationFn result);
    bool (*isChannelBusy)(bool flag);  // true: a carrier is not enough, a sync will follow
    void (*onServiceStart)();
};

// Each protocol offers its table when the radio starts: a mixed system hunts with both.
void trunk_OfferOps(const TrunkProtocolOps* ops);
const TrunkProtocolOps* trunk_FindOps(TrunkMode mode);  // null: none

// Of the protocol that runs. Without its table each records an error and does nothing.
void hunt_OpsChannelChange();
void hunt_OpsLeaveControl();
void hunt_OpsResumeService();
void hunt_OpsServiceStart();
void hunt_OpsAbortRegistration();
void hunt_OpsForgetRefusals();
void hunt_OpsChannelConfirmed();
void hunt_OpsLeaveChannel();
void hunt_OpsTuneChannel(uint16_t key, uint32_t linkType, uint32_t linkKind,
                         ChannelResultFn result);
bool hunt_OpsIsTuned();
void hunt_OpsRegister(RegistrationKind kind, uint16_t system, RegistrationFn result);
bool hunt_OpsIsChannelBusy(bool flag);

// Of a channel's protocol.
IdentityMatch hunt_OpsCompareIdentity(uint16_t identity, uint16_t expected, TrunkMode mode);
bool hunt_OpsIsValidIdentity(uint16_t identity, TrunkMode mode);
uint32_t hunt_OpsFrameTime(bool searching, TrunkMode mode);
uint32_t hunt_OpsBaseFrameTime(TrunkMode mode);
ChannelInfo hunt_OpsGetChannelInfo(TrunkMode mode, uint16_t identity);
void hunt_TryChannelA(TrunkMode mode, HuntTry channel);  // tries
void hunt_TryChannelB(TrunkMode mode, HuntTry channel);  // measures
void hunt_TryChannelC(TrunkMode mode, HuntTry channel);  // probes
