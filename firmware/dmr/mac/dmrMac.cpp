#include "dmr/mac/dmrMac.h"

#include "data/map27Link.h"
#include "dmr/mac/dmrMacCh.h"
#include "dmr/mac/dmrOwnMac.h"
#include "dmr/mac/dmrTerminalMac.h"
#include "platform/sysErr.h"

namespace {

constinit struct {
    const DmrMacOps* ops;
    uint32_t owner;
} self{};

const DmrMacOps& installed() {
    if (!self.ops) sysErr_FatalStop();
    return *self.ops;
}

}  // namespace

void dmrMac_Install(uint32_t ownAddress, DmrMacUse use, const DmrMacConfig& config) {
    self.ops = map27_ConfigFlagEnabled() ? &dmrMacB_ops : &dmrMacA_ops;
    self.owner = ownAddress;
    self.ops->open(use, config);
}
void dmrMac_Close(void (*closed)()) { installed().close(closed); }
uint32_t dmrMac_Owner() { return self.owner; }

void dmrMac_StartChannel(const DmrChannelParams& params) { installed().startChannel(params); }
void dmrMac_StopChannel() { installed().stopChannel(); }
void dmrMac_AddTimeslot(uint16_t slots) { installed().addTimeslot(slots); }
void dmrMac_RemoveTimeslot(uint16_t slots) { installed().removeTimeslot(slots); }
DmrLinkMode dmrMac_LinkMode() { return dmrMacCh_LinkMode(); }
void dmrMac_SetPreamble(const DmrBlock* wakeUp, uint16_t count, uint16_t intervalMs) {
    installed().setPreamble(wakeUp, count, intervalMs);
}

uint16_t dmrMac_SendData(const DmrSendRequest& request) { return installed().sendData(request); }
bool dmrMac_CancelData(uint16_t id, DmrCancelReason reason) {
    return installed().cancelData(id, reason);
}

void dmrMac_StartVoiceTransmit(const DmrSpeechRequest& request) {
    installed().startVoiceTransmit(request);
}
void dmrMac_EndVoiceTransmit(DmrJobDone ended) { installed().endVoiceTransmit(ended); }
void dmrMac_LoadEntries(std::span<const DmrLcOctets> entries) { installed().loadEntries(entries); }
void dmrMac_ClearEntries() { installed().clearEntries(); }
void dmrMac_SetEntryList(std::span<const DmrLcOctets> entries) {
    installed().setEntryList(entries);
}
