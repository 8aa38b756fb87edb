#include "cp/audio/btAudio.h"

#include "hal/dsp/dspCommands.h"
#include "platform/kernel.h"

namespace {

constinit struct {
    void (*connect)(void (*opened)(bool success));
    bool connected;
    bool voiceWanted;
    bool modeWanted;
    bool wanted;
    bool requested;  // and not yet answered
} self{};

void btAudio_LinkResult(bool success) {
    const SchedulerLock lock;
    self.requested = false;
    if (!success && self.connected) self.wanted = false;  // asks again when somebody else wants it
}

void btAudio_RequestLink() {
    {
        const SchedulerLock lock;
        if (self.requested || !self.connected || !self.wanted || !self.connect) return;
        self.requested = true;
    }
    self.connect(btAudio_LinkResult);
}

void setWanted(bool& input, bool on) {
    {
        const SchedulerLock lock;
        input = on;
        const bool wanted = self.voiceWanted || self.modeWanted;
        if (wanted == self.wanted) return;
        self.wanted = wanted;
    }
    btAudio_RequestLink();
}

void setMode(uint16_t mode, bool withHeadset) {
    setWanted(self.modeWanted, withHeadset);
    dsp_Cmd120(mode);
}

}  // namespace

void btAudio_Init() {
    self.connected = self.wanted = false;
    self.voiceWanted = self.modeWanted = false;
}
void btAudio_SetConnector(void (*connect)(void (*opened)(bool success))) { self.connect = connect; }

void btAudio_SetConnected(uint8_t linkKind) {
    if (linkKind == 0) return;
    self.connected = true;
    btAudio_RequestLink();
}
void btAudio_SetDisconnected() { self.connected = false; }
bool btAudio_IsConnected() { return self.connected; }
void btAudio_SetVoiceWanted(bool on) { setWanted(self.voiceWanted, on); }

void audioMode_Set0() { setMode(0, false); }
void audioMode_Set1() { setMode(1, false); }
void audioMode_Set2() { setMode(2, true); }
void audioMode_Set3() { setMode(3, false); }
