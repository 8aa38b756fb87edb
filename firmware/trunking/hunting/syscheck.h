// The system check: waits for a control channel to say whose it is, and in service that it goes on
// saying so. In the CP task, where the callback runs too; the MPT task has the posts.
#pragma once
#include "trunking/hunting/huntOps.h"

enum SysCheckKind : uint32_t {
    SYSCHECK_NEW_CHANNEL = 1,  // the same identity, as often as the settings ask
    SYSCHECK_IN_SERVICE = 2,   // tells of the first one, and of its loss
    SYSCHECK_SINGLE = 3,       // one identity
};

struct SysCheck {
    SysCheckKind kind;
    uint16_t expected;  // 0: any that the protocol accepts
    uint16_t channel;
    bool searching;
    TrunkMode mode;
    void (*callback)(const ChannelInfo& result);
};

void syscheck_Arm(const SysCheck& check);
void syscheck_Start();
void syscheck_Stop();  // it stays armed
void syscheck_StopUnlessSingle();
void syscheck_Reset();
void syscheck_OnIdentity(uint16_t identity);
bool syscheck_HearsAnother();  // in service: the site was another system's when it last said whose

void syscheck_PostArm(const SysCheck& check);  // and starts it
void syscheck_PostIdentity(uint16_t identity);
void syscheck_PostReset();
