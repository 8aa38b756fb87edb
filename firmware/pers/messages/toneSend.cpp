#include "pers/messages/toneSend.h"

#include <utility>

#include "cp/signalling/toneSignalling.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/cpSend.h"
#include "pers/emergency/emergency.h"
#include "pers/talk/talkKeys.h"

namespace {

constinit struct {
    const ToneSendOps* ops;  // null: idle
    SendJob* owner;
} self{};

void finish(ToneSendResult result) {
    toneSig_SetOnAir(false);
    std::exchange(self.ops, nullptr)->result(self.owner, result);
    osMsg_Call<linkSlot_Replay>(TASK_ID_PERS);
}

void toneSend_OnRequestStarted(uint8_t, uintptr_t) {
    toneSig_SetOnAir(true);
    self.ops->started(self.owner);
}
void toneSend_OnRequestRefused(uint8_t, uintptr_t, uint32_t reasons) {
    const bool isEmpty = reasons & (TX_REFUSED_BAD_NUMBER | TX_REFUSED_EMPTY);
    finish(isEmpty ? TONES_NOTHING_TO_SEND : TONES_NOT_SENT);
}

constexpr ChannelUserOps userOps = {
    .accepted = toneSend_OnRequestStarted,
    .refused = toneSend_OnRequestRefused,
    .ended = [](uint8_t, uintptr_t) { finish(TONES_SENT); },
    .aborted = [](uint8_t, uintptr_t, uint32_t) { finish(TONES_NOT_SENT); },
};

}  // namespace

void toneSend_Start(ToneSendBlock block, ChannelEntry channel, const ToneSendOps& ops,
                    SendJob* owner) {
    if (toneSend_IsBusy()) sysErr_FatalStop(block.mode);
    self = {&ops, owner};
    if (persRxOverride_IsOnFor(channel)) block.options = SIGNALLING_WITHOUT_PREAMBLE;
    cpReq_SendBlock20(0, userOps, false, block, TX_KIND_AUTOMATIC, pers_AreBothFlagsSet());
}
bool toneSend_IsBusy() { return self.ops != nullptr; }
