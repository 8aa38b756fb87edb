// PTT keys (linkSlot_): microphone, accessory and headset. Whether and when each may transmit. In
// the task PERS.
#pragma once
#include "cp/speaker/outputProfile.h"
#include "pers/calls/callRecords.h"
#include "pers/interface/keyMessages.h"
#include "storage/config/channelNumbers.h"

// What blocks keys, added up. Each key obeys the first two only where its settings say so.
enum KeyClass : uint8_t {
    KEY_CLASS_BARRED = 1,
    KEY_CLASS_EMERGENCY_CHANNEL = 2,
    KEY_CLASS_EMERGENCY = 4,
    KEY_CLASS_LOCKOUT = 8,  // after a transmission that took too long
    KEY_CLASS_TIMEOUT = 16,
};
// In which some keys may not transmit: by their own settings, and by those of the channel.
enum KeyMode : uint8_t { KEY_MODE_ON_HOOK = 1, KEY_MODE_WITHOUT_CALL = 2 };

void linkSlot_LoadConfiguration();
void linkSlot_OnRequest(const TransmitKey& request);
void linkSlot_Replay();                          // the keys that had to wait
void linkSlot_LogPress(const TransmitKey& key);  // of those that the keypad doesn't log

void linkSlot_BlockClasses(uint8_t classes);
void linkSlot_UnblockClasses(uint8_t classes);
void linkSlot_CutOff();  // who talks now must press his key anew
void linkSlot_BlockForEmergency(bool all);
void linkSlot_UnblockForEmergency();
void linkSlot_SetModeBits(uint8_t bits);
void linkSlot_ClearModeBits(uint8_t bits);
void linkSlot_SetHold(bool held);
// While the alarm of an emergency is on its way: who holds PTT talks right behind it.
void linkSlot_DeferForAlarm(bool deferred);

ChannelEntry linkSlot_TalkChannel();  // where PTT goes now

bool linkSlot_IsModeFlagSet();  // the microphone is on its hook: the radio only listens
bool linkSlot_AreAllBlocked();  // whatever their settings: by the time limit or an emergency
bool linkSlot_AnyBusy();
bool linkSlot_TakesCall();        // somebody talks, and with that answers a call that comes
bool linkSlot_TalksBehindCall();  // a key that is held goes on behind the call that it has sent
void linkSlot_OnQuiet();          // whoever waits for a call that was answered aloud talks
// Whoever waits for a call that no key has sent talks.
void linkSlot_OnCallOver(const CallClient& client, CallOutcome outcome, CallFailure result);
uint32_t linkSlot_FirstBusy();          // TALK_KEY_NONE: none
TalkAudio linkSlot_Mode(uint32_t key);  // whose microphone it uses; never AUDIO_AUTOMATIC
TalkAudio pers_StoredTalkAudio(uint16_t transmitKey);  // the same as the settings have it

void linkSlot_EndOpenSlots(KeyEnd reason);
void linkSlot_ApplyChannelRestrictions(uint16_t profile);
void linkSlot_PlayTalkPermit();  // now: the radio transmits
void linkSlot_PlayGoAhead();     // unless hands-free speech keys it
