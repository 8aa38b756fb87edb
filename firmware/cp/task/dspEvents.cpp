#include "cp/task/dspEvents.h"

#include <cstdio>
#include <utility>

#include "cp/audio/audioSources.h"
#include "cp/audio/lastOver.h"
#include "cp/audio/voiceSlotData.h"
#include "cp/channel/signallingMode.h"
#include "cp/scan/freqSampler.h"
#include "cp/signalling/selcallReceive.h"
#include "cp/signalling/selcallSend.h"
#include "cp/signalling/toneBurst.h"
#include "cp/task/powerDown.h"
#include "cp/transmit/voiceKey.h"
#include "hal/board/boardId.h"
#include "hal/dsp/ctcssDcs.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspHealth.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/osBoot.h"
#include "platform/osTimer.h"
#include "rf/receiver/rxTiming.h"
#include "trunking/codewords/mptModemClients.h"

namespace {

constexpr uint32_t STATUS_MS = 10'000;
constexpr uint32_t BOOT_FOR_OTHER_HARDWARE = 5;

constinit struct {
    uint16_t status;
    SoftTimer* statusTimer;
    DspDataCallback dataCallback;
} self{};

// --- The DSP's state

void stopForStatus() { sysErr_FatalStop(self.status); }

// 1 to 3: the hardware that the DSP's program was made for. Everything else is a fault, unless the
// radio restarts by itself.
void cp_OnDspStatus(const Be16& status) {
    constexpr uint32_t hardwareOf[] = {0, 0, 2, 1};
    if (status >= 1 && status <= 3) {
        if (hardwareOf[status] == hal_HardwareVariant()) return;
        osTask_SetBootArgument(BOOT_FOR_OTHER_HARDWARE);
        return powerDown_RequestOnce();
    }
    self.status = status;
    if (!self.statusTimer) {
        self.statusTimer = osTimer_CreateFunction([] { osMsg_Call<stopForStatus>(TASK_ID_CP); });
    }
    osTimer_Start(self.statusTimer, STATUS_MS);
}

struct DspRequestReply {
    Be16 error;
    uint8_t valid;
    uint8_t unused;
    uint8_t data[64];
};
void cp_OnDspRequestReply(const DspRequestReply& reply) {
    if (reply.error != 0) sysErr_FatalStop(reply.valid, reply.error);
    if (!reply.valid) return;
    if (!self.dataCallback) sysErr_FatalStop();
    std::exchange(self.dataCallback, nullptr)(reply.data);
}

// --- Signals

void onSubAudibleDetection(const Be16& present) { subSig_OnDetection(present == 1); }
void markSubAudible(const Be16&) { rxTiming_Mark(RX_MILESTONE_SUB_SIG); }
void onSubAudible(const Be16& present) {
    markSubAudible(present);
    if (cp_PassesDspEvent(DSP_EVENT_IN_SERVICE)) onSubAudibleDetection(present);
}
void onEncoder(const Be16& value) { subSig_OnEncoderEvent(value == 1); }

void onTone(const Be16& tone) {
    selcall_OnToneEvent(tone);
    convSig_AddDigit(static_cast<uint8_t>(tone));
}
void onToneEnd(const Be16&) { convSig_DigitEndMarker(); }
void onSelcallSent(const Be16&) { selcall_EndTransmitReason(); }
void onDialTonesSent(const Be16&) { toneSig_OnSequenceDone(); }
struct ToneChange {
    Be16 bits;
    Be16 afterMs;
};
void onPagingTone(const ToneChange& change) { toneSeq_ToneEvent(change.bits, change.afterMs); }
void onPagingGap(const Be16& afterMs) { toneSeq_GapEvent(afterMs); }
void onTonePlayed(const Be16&) { toneSeq_OnSegmentDone(); }
void onSlotPlayed(const Be16&) { vaPlay_OnPlaybackEvent(); }
struct SlotReply {
    Be16 code;
    Be16 value;
};
void onSlotReply(const SlotReply& reply) { va_OnReply(reply.code, reply.value); }
void onOverStarted(const Be16&) { lastOver_OnStarted(); }
void onOverEnded(const Be16&) { lastOver_OnEnded(); }
void onOverDeleted(const Be16&) { lastOver_OnDeleted(); }
void onSpeech(const Be16&) { dspDet_OnDetectStart(); }
void onSpeechEnd(const Be16&) { dspDet_OnDetectEnd(); }
void onToneBurst(const Be16&) { sibt_OnToneDetected(); }
void onToneBurstEnd(const Be16&) { sibt_OnToneLost(); }

void onModemReady(const Be16&) { mpt_InvokeClientSlot0(); }
void onModemDone(const Be16&) { mpt_InvokeClientSlot1(); }

void onReceiverFree(const Be16&) { cp_SamplerDspEvent57(); }
void onReceiverBack(const Be16&) { cp_SamplerDspEvent58(); }

void showValue(const Be16& value) {
    char text[20];
    snprintf(text, sizeof text, "DSP: 0x%04X", unsigned{value});
    sidata_ReplyTextFinal(0, text);
}

constexpr DspEventRow events[] = {
    cp_OnDspEvent<6, DSP_EVENT_ALWAYS, onSubAudible>,
    cp_OnDspEvent<7, DSP_EVENT_ALWAYS, onSubAudible>,
    cp_OnDspEvent<8, DSP_EVENT_IN_SERVICE, onEncoder>,
    cp_OnDspEvent<9, DSP_EVENT_IN_SERVICE, onEncoder>,
    cp_OnDspEvent<10, DSP_EVENT_CONVENTIONAL, onTone>,
    cp_OnDspEvent<11, DSP_EVENT_CONVENTIONAL, onToneEnd>,
    cp_OnDspEvent<12, DSP_EVENT_CONVENTIONAL, onSelcallSent>,
    cp_OnDspEvent<13, DSP_EVENT_ALWAYS, onTonePlayed>,
    cp_OnDspEvent<14, DSP_EVENT_ALWAYS, onSlotPlayed>,
    cp_OnDspEvent<15, DSP_EVENT_IN_SERVICE, onModemReady>,
    cp_OnDspEvent<16, DSP_EVENT_IN_SERVICE, onModemDone>,
    cp_OnDspEvent<18, DSP_EVENT_IN_SERVICE, onSpeech>,
    cp_OnDspEvent<19, DSP_EVENT_IN_SERVICE, onSpeechEnd>,
    cp_OnDspEvent<20, DSP_EVENT_CONVENTIONAL, onDialTonesSent>,
    cp_OnDspEvent<21, DSP_EVENT_CONVENTIONAL, onPagingTone>,
    cp_OnDspEvent<51, DSP_EVENT_CONVENTIONAL, onPagingGap>,
    cp_OnDspEvent<52, DSP_EVENT_CONVENTIONAL, onToneBurst>,
    cp_OnDspEvent<53, DSP_EVENT_CONVENTIONAL, onToneBurstEnd>,
    cp_OnDspEvent<56, DSP_EVENT_ALWAYS, showValue>,
    cp_OnDspEvent<57, DSP_EVENT_IN_SERVICE, onReceiverFree>,
    cp_OnDspEvent<58, DSP_EVENT_IN_SERVICE, onReceiverBack>,
    cp_OnDspEvent<74, DSP_EVENT_ALWAYS, mpt_OnRxWords>,
    cp_OnDspEvent<75, DSP_EVENT_ALWAYS, mpt_OnRxBytes>,
    cp_OnDspEvent<81, DSP_EVENT_ALWAYS, onSlotReply>,
    cp_OnDspEvent<82, DSP_EVENT_ALWAYS, va_OnSlotData>,
    cp_OnDspEvent<83, DSP_EVENT_ALWAYS, onOverStarted>,
    cp_OnDspEvent<84, DSP_EVENT_ALWAYS, onOverEnded>,
    cp_OnDspEvent<85, DSP_EVENT_ALWAYS, onOverDeleted>,
    cp_OnDspEvent<91, DSP_EVENT_IN_SERVICE, cp_OnDspStatus>,
    cp_OnDspEvent<93, DSP_EVENT_IN_SERVICE, cp_OnDspRequestReply>,
    cp_OnDspEvent<96, DSP_EVENT_IN_SERVICE, dsp_InstrCapture>,
};

}  // namespace

bool cp_PassesDspEvent(DspEventGate gate) {
    const CpTaskState state = cp_GetTaskState();
    switch (gate) {
        case DSP_EVENT_ALWAYS:
            return true;
        case DSP_EVENT_IN_SERVICE:
            return state == CP_TASK_CONVENTIONAL || state == CP_TASK_TRUNKED;
        case DSP_EVENT_CONVENTIONAL:
            break;
    }
    return state == CP_TASK_CONVENTIONAL;
}

void cp_AddDspEvents() { dsp_AddEvents(events); }

void cp_RequestDspData(const DspRequest& request, DspDataCallback callback) {
    if (!callback) sysErr_FatalStop();
    if (request.count == 0) return;
    if (self.dataCallback) sysErr_FatalStop(request.what);
    self.dataCallback = callback;
    dsp_Cmd97(request);
}

void cp_ReadDspVersion(char (&text)[DSP_VERSION_LENGTH + 1]) {
    struct {
        char text[DSP_VERSION_LENGTH];
    } version;
    dsp_Cmd96(version);
    memcpy(text, version.text, sizeof version.text);
    text[DSP_VERSION_LENGTH] = '\0';
}
