#include "cp/audio/btAudio.h"

#include <utility>

#include "hal/dsp/dspCommands.h"
#include "platform/kernel.h"
#include "platform/osMsg.h"

namespace {

enum AudioLink : uint8_t {
    LINK_UNTRIED,
    LINK_UP,
    LINK_MISSING,  // refused, or ended by the headset
};

constinit struct {
    void (*changed)();
    void (*connect)(void (*opened)(bool success));
    bool connected;
    bool voiceWanted;
    bool modeWanted;
    AudioLink link;
    bool requested;  // and not yet answered
} self{};

void setLink(AudioLink link) {
    {
        const SchedulerLock lock;
        if (!self.connected) link = LINK_UNTRIED;
        const bool couldPlay = self.link != LINK_MISSING;
        self.link = link;
        if (couldPlay == (link != LINK_MISSING)) return;
    }
    self.changed();
}

void btAudio_LinkResult(bool success) {
    self.requested = false;
    setLink(success ? LINK_UP : LINK_MISSING);
}

void setWanted(bool& input, bool on) {
    if (std::exchange(input, on) != on) btAudio_RequestLink();
}

void setMode(uint16_t mode, bool withHeadset) {
    setWanted(self.modeWanted, withHeadset);
    dsp_Cmd120(mode);
}

}  // namespace

void btAudio_Init(void (*changed)()) {
    self.changed = changed;
    self.connected = self.voiceWanted = self.modeWanted = false;
    self.link = LINK_UNTRIED;
}
void btAudio_SetConnector(void (*connect)(void (*opened)(bool success))) { self.connect = connect; }

void btAudio_SetConnected(uint8_t linkKind) {
    if (linkKind == 0) return;
    self.connected = true;
    btAudio_RequestLink();
}
void btAudio_SetDisconnected() {
    self.connected = false;
    self.link = LINK_UNTRIED;
}
void btAudio_OnLinkEnded() {
    osMsg_Call<setLink>(TASK_ID_CP, LINK_MISSING);  // behind the answer that it is up
}
void btAudio_RequestLink() {
    {
        const SchedulerLock lock;
        const bool wanted = self.voiceWanted || self.modeWanted;
        if (self.requested || self.link == LINK_UP || !self.connected || !wanted || !self.connect)
            return;
        self.requested = true;
    }
    self.connect(btAudio_LinkResult);
}
bool btAudio_CanPlay() { return self.connected && self.link != LINK_MISSING; }
void btAudio_SetVoiceWanted(bool on) { setWanted(self.voiceWanted, on); }

void audioMode_Set0() { setMode(0, false); }
void audioMode_Set1() { setMode(1, false); }
void audioMode_Set2() { setMode(2, true); }
void audioMode_Set3() { setMode(3, false); }
