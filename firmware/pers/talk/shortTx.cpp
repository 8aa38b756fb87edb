#include "pers/talk/shortTx.h"

#include <utility>

#include "cp/transmit/txRequest.h"
#include "pers/calls/callSessions.h"
#include "pers/calls/signallingTx.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/cpSend.h"
#include "pers/emergency/emergency.h"
#include "pers/messages/alertSend.h"
#include "pers/talk/burstGate.h"
#include "pers/talk/keySteps.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constinit struct {
    uint16_t profile = PARAM_NO_RECORD;  // of the selected channel

    bool busy;
    const AuxOwner* owner;
    AuxStarted started;
    AuxResult result;
} self{};

bool setting(ParamField field) {
    return self.profile != PARAM_NO_RECORD && paramDb_ReadField(field, self.profile) != 0;
}

// --- What becomes of it

CallFailure failureOf(uint32_t reasons) {
    const CallFailure failure = sigTx_FailureOf(reasons);
    const bool isTold = failure == CALL_MAY_NOT_TRANSMIT || failure == CALL_NO_CHANNEL;
    return isTold ? failure : CALL_NOT_TRANSMITTED;
}

void tellResult(uint8_t user, CallOutcome outcome, CallFailure reason) {
    self.busy = false;
    if (self.result) self.result(self.owner, user, outcome, reason);
}
void onFailed(uint8_t user, uintptr_t, uint32_t reasons) {
    tellResult(user, CALL_FAILED, failureOf(reasons));
}

constexpr ChannelUserOps senderOps = {
    .accepted =
        [](uint8_t user, uintptr_t) {
            if (self.started) self.started(self.owner, user);
        },
    .refused = onFailed,
    .ended = [](uint8_t user, uintptr_t) { tellResult(user, CALL_DONE, CALL_NO_REASON); },
    .aborted = onFailed,
};

}  // namespace

void auxTx_Init() {
    self.profile = PARAM_NO_RECORD;
    self.busy = false;
    alertReq_Init();
    kind10Req_ClearFlag();
    cpSvcLink_Reset();
}

void auxTx_LoadChannel(uint16_t profile) {
    self.profile = profile;
    alertReq_LoadProfile(profile);
    kind10Req_LoadFlag(profile);
    stepRunner_LoadSettings(dbGet_IsDmrProfile(profile));
    cpSvcLink_LoadKey(profile);
}

bool auxTx_Request(TalkKey key, const AuxOwner* owner, AuxStarted started, AuxResult result,
                   uint8_t* user) {
    *user = CHANNEL_USER_NONE;
    const bool isAllowed = key == TALK_KEY_NONE || (auxTx_IdentifiesKey(key) && !auxTx_IsBlocked());
    if (self.busy || !isAllowed || sigTx_IsBusy()) return false;
    self.busy = true;
    self.owner = owner;
    self.started = started;
    self.result = result;
    SignallingItem item{.itemKind = SIGNALLING_ITEM_SINGLE_TONE};
    if (persRxOverride_IsOnFor(owner ? owner->channel : pers_CurrentServiceTarget())) {
        item.options = SIGNALLING_WITHOUT_PREAMBLE;
    }
    *user = cpReq_SendBlock24(0, senderOps, false, item, TX_KIND_AUTOMATIC, pers_AreBothFlagsSet());
    return true;
}

bool auxTx_IsBusy() { return self.busy; }
bool auxTx_IsBlocked() {
    if (!setting(profile_singleToneAllowed)) return true;
    return auxTx_GetFlag1F() && dataMode_IsOn() && callSess_IsCpReady();
}

bool auxTx_IdentifiesKey(TalkKey key) {
    constexpr bool (*settings[TALK_KEYS])() = {auxTx_GetFlag1C, auxTx_GetFlag1D, auxTx_GetFlag1E};
    return key < TALK_KEYS && settings[key]();
}
bool auxTx_GetFlag1C() { return setting(profile_identityOfMicrophone); }
bool auxTx_GetFlag1D() { return setting(profile_identityOfAccessory); }
bool auxTx_GetFlag1E() { return setting(profile_identityOfHeadset); }
bool auxTx_GetFlag1F() { return setting(profile_identityWaitsForSilence); }
