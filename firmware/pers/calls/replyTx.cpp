#include "pers/calls/replyTx.h"

#include "pers/calls/callRequests.h"
#include "pers/calls/serviceWords.h"
#include "pers/calls/txSequence.h"
#include "pers/channel/activityRequests.h"
#include "pers/talk/monitorLevel.h"
#include "settings/channels.h"
#include "settings/profiles.h"

namespace {

constexpr TxSequenceEvents events{PERS_REPLY_ACTIVE, PERS_REPLY_REFUSED, PERS_REPLY_FINISHED,
                                  PERS_REPLY_RELEASED};

constinit struct { SignallingItem item; } self{};

void transmit() {
    txSeq_Transmit(self.item, true, nullptr, [] { txSeq_Succeed(); });
}

void onDelayOver() {
    txSeq_ReleaseChannel([] { txSeq_TakeChannel(ACT_NO_TARGET, transmit); });
}

uint32_t delayMs() {
    uint16_t profile;
    if (pers_GetSelectedItem(&profile)) return paramDb_ReadField(profile_replyDelay, profile);
    sysErr_Record(2485);
    return 0;
}

void prepare() {
    CurrentActivityInfo info;
    if (!pers_FillCurrentEntry(&info) || info.channelState != CHANNEL_STATE_KNOWN) {
        sysErr_Record(2492);
        return txSeq_Succeed();
    }
    self.item = replyTx_ItemOf(info.channel);
    txSeq_Wait(delayMs(), onDelayOver);
}

}  // namespace

void replyTx_Start(SessionKind sessionKind) {
    txSeq_Begin(sessionKind, events);
    txSeq_TakeChannel(ACT_NO_TARGET, prepare);
}

SignallingItem replyTx_ItemOf(ChannelEntry channel) {
    const uint16_t call = paramDb_ReadField(channel_replyCall, dbGet_ChannelOfEntry(channel));
    SignallingItem item = callReq_Item(SIGNALLING_ITEM_REPLY, channel, call);
    item.options |= SIGNALLING_WITHOUT_AUDIO_PATH;
    persona_ResolveLevel(channel, CALL_LEVEL_NONE, &item);
    return item;
}
