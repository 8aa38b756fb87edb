#include "pers/talk/burstGate.h"

#include "cp/transmit/txRequest.h"
#include "pers/calls/signallingTx.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/cpSend.h"
#include "pers/core/persNotices.h"
#include "pers/emergency/emergencyCycle.h"
#include "pers/talk/keySteps.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t NO_CHANNEL = 0xFFFF;

enum CpSvcLinkState : uint32_t {
    CPSVC_SUSPENDED,  // something else than the user's channel is in use
    CPSVC_IDLE,
    CPSVC_ACTIVE,  // a burst has opened the receiver
    CPSVC_HELD,    // it is open, and its signal is gone
};

constinit struct {
    CpSvcLinkState state;
    uint32_t openChannel = NO_CHANNEL;
    bool channelHasGate;
    uint32_t burstKey;
} self{};

void notify(PersNotice notice) { osMsg_SendEvent(TASK_ID_PERS, notice); }

void close() {
    cpSvcLink_Switch(false);
    self.openChannel = NO_CHANNEL;
    self.state = CPSVC_IDLE;
}

void onOpens(uint32_t channel) {
    self.openChannel = channel;
    cpSvcLink_Switch(true);
    if (self.state == CPSVC_SUSPENDED) return;
    notify(NOTICE_TONE_BURST);
    if (self.state != CPSVC_IDLE) return;
    self.state = CPSVC_ACTIVE;
    notify(NOTICE_TONE_BURST_OPENS);
}

void onCloses() {
    if (self.state != CPSVC_ACTIVE) return;
    notify(NOTICE_TONE_BURST_CLOSES);
    self.state = CPSVC_HELD;
}

void onDecoderReset() {
    switch (self.state) {
        case CPSVC_SUSPENDED:
            self.openChannel = NO_CHANNEL;
            return cpSvcLink_Switch(false);
        case CPSVC_IDLE:
            return;
        case CPSVC_ACTIVE:
            notify(NOTICE_TONE_BURST_CLOSES);
            return close();
        case CPSVC_HELD:
            return close();
    }
}

void suspend() {
    if (self.state == CPSVC_ACTIVE) notify(NOTICE_TONE_BURST_CLOSES);
    self.state = CPSVC_SUSPENDED;
}

// Back on the channel that a burst has opened it is open still.
void resume(ChannelEntry entry) {
    if (self.state == CPSVC_ACTIVE || self.state == CPSVC_HELD) return cpSvcLink_Stop();
    if (self.state == CPSVC_IDLE || entry == ACT_NO_TARGET) return;
    if (dbGet_ChannelOfEntry(entry) != self.openChannel) {
        self.openChannel = NO_CHANNEL;
        self.state = CPSVC_IDLE;
        return;
    }
    cpSvcLink_Switch(true);
    self.state = CPSVC_HELD;
    notify(NOTICE_TONE_BURST);
}

bool currentChannelHasGate() {
    CurrentActivityInfo current;
    return pers_FillCurrentEntry(&current) && current.channelState == CHANNEL_STATE_KNOWN &&
           cpSvcLink_ReadFlag(current.channel);
}

void onSent(uint8_t user) {
    if (!stepRunner_OnStepDone(user)) emergencyCycle_OnStepDoneA(user);
}
constexpr ChannelUserOps senderOps = {
    .refused = [](uint8_t user, uintptr_t, uint32_t) { onSent(user); },
    .ended = [](uint8_t user, uintptr_t) { onSent(user); },
    .aborted = [](uint8_t user, uintptr_t, uint32_t) { onSent(user); },
};

// All but the first go out on a carrier that is there.
uint16_t optionsOf(SibtEncoderMode burst) {
    const uint16_t lead = burst == SIBT_BEFORE_SPEECH ? 0 : SIGNALLING_WITHOUT_LEAD;
    return lead | sibt_OptionOf(burst);
}

}  // namespace

void cpSvcLink_Reset() {
    self.state = CPSVC_SUSPENDED;
    self.openChannel = NO_CHANNEL;
}

void cpSvcLink_LoadKey(uint16_t profile) {
    self.burstKey = paramDb_ReadField(
        toneBurst_key, static_cast<uint16_t>(paramDb_ReadField(profile_toneBurst, profile)));
}

void cpSvcLink_OnEvent(const ToneBurstReport& report) {
    switch (report.change) {
        case TONE_BURST_OPENS:
            return onOpens(report.tag);
        case TONE_BURST_CLOSES:
            return onCloses();
        case TONE_BURST_RESET:
            return onDecoderReset();
    }
}

void cpSvcLink_OnActivityChange(ChannelEntry entry, bool background) {
    if (background) {
        suspend();
    } else {
        resume(entry);
    }
    self.channelHasGate = currentChannelHasGate();
}

void cpSvcLink_Stop() {
    notify(NOTICE_TONE_BURST_CLOSES);
    close();
}

void cpSvcLink_Switch(bool on) { osMsg_SendEvent(TASK_ID_CP, CP_MSG_TONE_BURST_GATE, on); }

bool cpSvcLink_Transmit(bool emergency, SibtEncoderMode burst, uint8_t* user) {
    *user = CHANNEL_USER_NONE;
    if (sigTx_IsBusy()) return false;
    SignallingItem item{.itemKind = SIGNALLING_ITEM_SPEECH, .options = optionsOf(burst)};
    if (persRxOverride_IsOnFor(pers_CurrentServiceTarget())) {
        item.options |= SIGNALLING_WITHOUT_PREAMBLE;
    }
    *user = cpReq_SendBlock24(0, senderOps, false, item, TX_KIND_AUTOMATIC, emergency);
    return true;
}

bool cpSvcLink_IsKeyRecord(uint32_t key) { return self.channelHasGate && key == self.burstKey; }
bool cpSvcLink_ReadFlag(ChannelEntry channel) {
    return paramDb_ReadField(channel_toneBurstGate, dbGet_ChannelOfEntry(channel)) != 0;
}
bool cpSvcLink_ReadFlagOfIndex(ChannelEntry channel) {
    ChannelEntry valid;
    return dbGet_IsChannel(channel, &valid) && cpSvcLink_ReadFlag(valid);
}
