#include "cp/scan/chanSweep.h"
#include "cp/scan/convScan.h"
#include "cp/scan/freqSampler.h"
#include "cp/scan/scanList.h"
#include "cp/scan/scanRouting.h"
#include "cp/scan/scanTimers.h"
#include "cp/signalling/mdc1200.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txEngine.h"

using Body = TaskMessageBody;
template <uint16_t... Ids>
static bool isOneOf(const Body& body) {
    return ((body.id == Ids) || ...);
}

// scan/
void chanSweep_Init() {}
bool chanSweep_IsRunning() { return false; }
bool chanSweep_IsStopped() { return false; }
bool cp_SamplerBusy() { return false; }
void cp_SamplerDspEvent57() {}
void cp_SamplerDspEvent58() {}
ChannelUsageRecord convUsage_Take() { return {}; }
ChannelActivityRecord convActivity_Take() { return {}; }
SubSigForce convForce_Take() { return {}; }
bool convPass_Take() { return false; }
void convScan_RememberChecked() {}
bool convScan_IsNotIdle() { return false; }
bool convScan_SignallingNotRequired() { return false; }
void convScan_PriorityTimerPause() {}
void convScan_PriorityTimerResume() {}
void convAdapt_Init() {}
void convAdapt_PostSelect(uint16_t) {}
void convAdapt_PostGoTo(uint16_t) {}
bool convAdapt_ScanInUse() { return false; }
bool convAdapt_TakesChannels() { return false; }
bool convAdapt_OnChannel() { return false; }
bool convAdapt_Halted() { return false; }
bool convAdapt_HandleMessage(const Body& body) {
    const bool isTimer = body.id >= ChannelQualified::ID && body.id <= CP_MSG_CHANNEL_ENTERED;
    const bool isRequest =
        body.id >= CP_MSG_SCAN_CALL_BEGINS && body.id <= CP_MSG_SCAN_FREE_CHANNEL;
    return isTimer || isRequest || isOneOf<PrioritySample::ID, ScanTrace::ID>(body);
}

void convScanList_PostEdit(const ScanListEdit& edit) { edit.done(SCAN_KEEPS_NO_MEMBER); }

// signalling/
const TransmitUser mdc_transmitUser{};
void mdc_LoadChannelSettings() {}
bool mdc_OnRxEvent(bool, uint16_t) { return false; }
void mdc_RequestBurst(const MdcRequest&) {}
void mdc_OnTransmitRequest(const TransmitRequest& request, const SignallingItem&) {
    cp_BuildTransmitRequest(request, TX_REFUSED_NO_SIGNALLING);
}

// speaker/, audio/
void convScan_ExtendDwell() {}
void convAdapt_OnDigitalCallOver() {}
