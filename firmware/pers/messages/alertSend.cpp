#include "pers/messages/alertSend.h"

#include <utility>

#include "cp/signalling/mdc1200.h"
#include "cp/signalling/toneBurst.h"
#include "cp/task/powerDown.h"
#include "pers/calls/callRequests.h"
#include "pers/calls/callSessions.h"
#include "pers/calls/serviceWords.h"
#include "pers/channel/cpSend.h"
#include "pers/core/everyMode.h"
#include "pers/emergency/emergency.h"
#include "pers/emergency/emergencyCycle.h"
#include "pers/emergency/emergencyRecord.h"
#include "pers/talk/keySteps.h"
#include "pers/talk/shortTx.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "settings/signalling.h"

namespace {

constexpr uint32_t REVIVE_STEP_MS = 1000;

void onReviveTimer(TimeoutHolder* timer);

constinit struct {
    bool beforeSpeech;
    bool behindSpeech;
    uint32_t holdMs;
    uint64_t heldUntilMs;

    bool sendsEndTone;

    uint16_t ownUnit;
    bool confirmsRevival;
    TimeoutHolder revive{nullptr, onReviveTimer};
} self{};

// --- The identity

// An answer to somebody who is still being heard needs none before it.
bool alertReq_IsBlocked(bool behindSpeech) {
    if (osClock_Milliseconds() < self.heldUntilMs) return true;
    if (behindSpeech) return !self.behindSpeech;
    return !self.beforeSpeech || (auxTx_GetFlag1F() && dataMode_IsOn() && callSess_IsCpReady());
}

void alertReq_OnEvent(uint8_t user, uintptr_t, uint32_t) {
    if (!stepRunner_OnStepDone(user)) emergencyCycle_OnStepDoneB(user);
}
void alertReq_OnCompleted(uint8_t user, uintptr_t owner) {
    self.heldUntilMs = osClock_Milliseconds() + self.holdMs;
    alertReq_OnEvent(user, owner, 0);
}
constexpr ChannelUserOps alertOps = {
    .refused = alertReq_OnEvent, .ended = alertReq_OnCompleted, .aborted = alertReq_OnEvent};

// --- The tone at the end

void kind10Req_OnEvent(uint8_t user, uintptr_t, uint32_t) { stepRunner_OnStepDone(user); }
constexpr ChannelUserOps endToneOps = {
    .refused = kind10Req_OnEvent,
    .ended = [](uint8_t user, uintptr_t owner) { kind10Req_OnEvent(user, owner, 0); },
    .aborted = kind10Req_OnEvent,
};

// --- Kill and revive

// The radio confirms, and starts anew, unless its user calls for help already.
void onReviveTimer(TimeoutHolder* timer) {
    const bool confirms = std::exchange(self.confirmsRevival, false);
    if (confirms) mdc_RequestBurst({MDC_CONFIRMS_REVIVAL, self.ownUnit});
    if (!confirms && !sysman_IsInEmergency()) return powerDown_RequestOnce();
    baseLib_TimeoutArm(timer, REVIVE_STEP_MS);
}

}  // namespace

void alertReq_Init() {
    self.beforeSpeech = self.behindSpeech = false;
    alertReq_StopHold();
}

void alertReq_LoadProfile(uint16_t profile) {
    const bool isAnalog = !dbGet_IsDmrProfile(profile);
    self.beforeSpeech = isAnalog && paramDb_ReadField(profile_identityBeforeSpeech, profile);
    self.behindSpeech = isAnalog && paramDb_ReadField(profile_identityAfterSpeech, profile);
    self.holdMs = paramDb_ReadField(profile_identityHoldSeconds, profile) * 1000;
}

void alertReq_StopHold() { self.heldUntilMs = 0; }

bool alertReq_Send(TalkKey key, bool behindSpeech, uint8_t* user, ChannelEntry channel) {
    *user = CHANNEL_USER_NONE;
    const bool isEmergency = key == TALK_KEY_NONE;
    // His colleagues' radios sound his alarm until they know that he talks.
    const bool isInNeed = pers_AreBothFlagsSet() && !behindSpeech &&
                          dbGet_KindOfChannel(channel) == PROFILE_KIND_MDC_PROFILE;
    const bool isWanted =
        isInNeed || (auxTx_IdentifiesKey(key) && !alertReq_IsBlocked(behindSpeech));
    if (!isEmergency && !isWanted) return false;
    uint16_t profile;
    if (sigTx_IsBusy() || !dbGet_FindProfile(channel, &profile)) return false;

    SignallingItem item = callReq_Item(SIGNALLING_ITEM_IDENTITY, channel);
    if (dbGet_Kind(profile) != PROFILE_KIND_MDC_PROFILE) {
        item.record = paramDb_ReadField(channel_identityCall, dbGet_ChannelOfEntry(channel));
        if (item.record == 0) return false;
    }
    persona_ResolveLevel(channel, CALL_LEVEL_NONE, &item);
    if (behindSpeech) item.options |= SIGNALLING_WITHOUT_LEAD;
    *user = cpReq_SendBlock24(0, alertOps, false, item, TX_KIND_AUTOMATIC, isEmergency);
    return true;
}

bool alertReq_SendCallForHelp(uint8_t* user, ChannelEntry channel) {
    *user = CHANNEL_USER_NONE;
    if (sigTx_IsBusy()) return false;
    SignallingItem item = callReq_Item(SIGNALLING_ITEM_EMERGENCY, channel);
    item.record = paramDb_ReadField(channel_emergencyCall, dbGet_ChannelOfEntry(channel));
    persona_ResolveLevel(channel, CALL_LEVEL_NONE, &item);
    item.options |= emergency_SidetoneOption();
    *user = cpReq_SendBlock24(0, alertOps, false, item, TX_KIND_AUTOMATIC, true);
    return true;
}

void kind10Req_ClearFlag() { self.sendsEndTone = false; }
void kind10Req_LoadFlag(uint16_t profile) {
    self.sendsEndTone = paramDb_ReadField(profile_endTone, profile);
}

bool kind10Req_Send(TalkKey key, uint8_t* user) {
    *user = CHANNEL_USER_NONE;
    if (!self.sendsEndTone || !auxTx_IdentifiesKey(key) || sigTx_IsBusy()) return false;
    SignallingItem item = callReq_Item(SIGNALLING_ITEM_SPEECH, pers_CurrentServiceTarget());
    item.options |= SIGNALLING_WITHOUT_LEAD | sibt_OptionOf(SIBT_END_OF_OVER);
    *user =
        cpReq_SendBlock24(0, endToneOps, false, item, TX_KIND_AUTOMATIC, pers_AreBothFlagsSet());
    return true;
}

// The command carries the number of the unit that it is for.
void remoteKill_OnCommand(const ReceivedCallRecord& command) {
    const uint16_t settings = dbGet_Signalling(command.profile);
    const uint16_t ownUnit = paramDb_ReadField(mdcProfile_ownUnit, settings);
    if (static_cast<uint16_t>(command.caller.number) != ownUnit) return;
    const bool isDisabled = radioSvc_IsStunnedOrKilled();
    if (command.subKind == COMMAND_TO_KILL) {
        if (isDisabled || !paramDb_ReadField(mdcProfile_killAllowed, settings)) return;
        persona_SetStunKill(RADIO_KILLED);
        mdc_RequestBurst({MDC_CONFIRMS_KILL, ownUnit});
    } else if (command.subKind == COMMAND_TO_REVIVE) {
        if (!isDisabled || !paramDb_ReadField(mdcProfile_reviveAllowed, settings)) return;
        persona_SetStunKill(RADIO_ENABLED);
        self.ownUnit = ownUnit;
        self.confirmsRevival = true;
        baseLib_TimeoutArm(&self.revive, REVIVE_STEP_MS);
    }
}
