#include "api/resources/apiVolume.h"

#include "api/core/apiClaim.h"
#include "cp/speaker/accessoryAudio.h"
#include "hal/controls/volume.h"
#include "pers/interface/audioMessages.h"
#include "platform/osTimer.h"

namespace {

constexpr std::string_view VOLUME = "audio/v0/volume", OUTPUT = "audio/v0/output";
constexpr uint32_t REST_MS = 500;  // between two reports of the volume to observers
constexpr uint8_t KNOB_TAKES_OVER_PERCENT = 10;

constinit struct {
    uint32_t reported;  // percent
    bool isReported;
    bool changed;  // during the rest
    SoftTimer* rest;
    bool outputActive;
    ApiClaim output;
} self{};

// --- Volume

uint32_t percent() { return (uint32_t{vol_Level()} * 100 + 127) / 255; }

ApiResult getVolume(const ApiQuery&, api_Volume& out) {
    out = {.has_percent = true, .percent = percent()};
    return API_DONE;
}

ApiResult setVolume(const ApiQuery&, const api_Volume& in) {
    if (!in.has_percent) return api_Refuse(COAP_BAD_REQUEST, "pb_Volume decoding error");
    if (in.percent > 100) return api_Refuse(COAP_BAD_REQUEST, "pb_Volume not a valid percentage");
    vol_PostOverride(static_cast<uint8_t>((in.percent * 255 + 50) / 100), KNOB_TAKES_OVER_PERCENT);
    self.isReported = false;  // who observes hears of it, however little has changed
    return API_DONE;
}

ApiResult releaseVolume(const ApiQuery&) {
    vol_PostClearOverride();
    self.isReported = false;
    return API_DONE;
}

void report() {
    self.changed = false;
    self.reported = percent();
    self.isReported = true;
    coap_ResourceChanged(VOLUME);
    osTimer_Start(self.rest, REST_MS);
}

void onVolumeChanged() {
    const uint32_t now = percent();
    if (self.isReported && now <= self.reported + 1 && self.reported <= now + 1) return;
    if (osTimer_IsRunning(self.rest)) {
        self.changed = true;
    } else {
        report();
    }
}

void onRested() {
    if (self.changed) report();
}

// --- Loudspeaker

void onOutputNotice(AccessoryNotice notice) {
    const bool active = notice == ACCESSORY_GRANTED || notice == ACCESSORY_ACTIVE;
    if (active == self.outputActive) return;
    self.outputActive = active;
    coap_ResourceChanged(OUTPUT);
}
void postOutputNotice(AccessoryNotice notice) {  // in the CP task
    osMsg_Call<onOutputNotice>(TASK_ID_PERS, notice);
}

ApiResult getOutput(const ApiQuery&, api_AudioStatus& out) {
    out = {.has_active = true, .active = self.outputActive};
    return API_DONE;
}

void giveOutputBack() {
    apiClaim_End(&self.output);
    osMsg_Call<accClientB_Unregister>(TASK_ID_CP, postOutputNotice);
}

ApiResult takeOutput(const ApiQuery& query, ApiAnswer& answer) {
    apiClaim_Begin(&self.output, query, giveOutputBack);
    answer.code = self.outputActive ? COAP_CHANGED : COAP_CREATED;
    osMsg_Call<accClientB_Register>(TASK_ID_CP, AUDIO_OF_ACCESSORY, false, postOutputNotice);
    return API_DONE;
}

ApiResult releaseOutput(const ApiQuery&) {
    giveOutputBack();
    return API_DONE;
}

// --- The family

constexpr ApiResource resources[] = {
    {.path = OUTPUT,
     .observable = true,
     .get = answers<getOutput>,
     .put = acts<takeOutput>,
     .del = acts<releaseOutput>},
    {.path = VOLUME,
     .observable = true,
     .get = answers<getVolume>,
     .put = takes<setVolume>,
     .del = acts<releaseVolume>},
};

constexpr MsgRow notices[] = {
    on<VolumeNotice::ID, onVolumeChanged>,
};

void start() {
    self.rest = osTimer_CreateCall([] { osMsg_Call<onRested>(TASK_ID_PERS); });
}

}  // namespace

constexpr ApiFamily api_Audio = {resources, notices, start};
