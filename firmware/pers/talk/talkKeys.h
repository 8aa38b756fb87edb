// The transmit keys: microphone, accessory and headset. Whether and when each may transmit. In the
// task PERS.
#pragma once
#include "pers/core/persMessages.h"

enum TransmitKeyIndex : uint32_t { KEY_MICROPHONE, KEY_ACCESSORY, KEY_HEADSET, KEY_NONE };

// What blocks keys, added up. Each key obeys the first two only where its settings say so.
enum KeyClass : uint8_t {
    KEY_CLASS_BARRED = 1,
    KEY_CLASS_EMERGENCY_CHANNEL = 2,
    KEY_CLASS_EMERGENCY = 4,
    KEY_CLASS_LOCKOUT = 8,  // after a transmission that took too long
    KEY_CLASS_TIMEOUT = 16,
};

void linkSlot_LoadConfiguration();
void linkSlot_OnRequest(const TransmitKey& request);

void linkSlot_BlockClasses(uint8_t classes);
void linkSlot_UnblockClasses(uint8_t classes);
void linkSlot_BlockForEmergency(bool all);
void linkSlot_UnblockForEmergency();
void linkSlot_SetModeBits(uint8_t bits);
void linkSlot_ClearModeBits(uint8_t bits);
void linkSlot_SetHold(bool held);
void linkSlot_RefuseDmr(bool refused);  // while an emergency call is repeated

bool linkSlot_IsModeFlagSet();  // the radio only listens
bool linkSlot_AnyBusy();
uint32_t linkSlot_FirstBusy();         // KEY_NONE: none
uint32_t linkSlot_Mode(uint32_t key);  // where its audio comes from

void linkSlot_RetryAll();
void linkSlot_EndOpenSlots(uint32_t value);
void linkSlot_ApplyChannelRestrictions(uint16_t profile);

// A time in which only accessories may transmit, one after the other.
bool linkSlot_StartExclusive();  // false: not now
void linkSlot_EndExclusive(bool notify);
void linkSlot_ToggleExclusive();
void linkSlot_EndExclusiveIfIdle();
bool linkSlot_IsExclusive();
void linkSlot_OnExclusiveTimer();
