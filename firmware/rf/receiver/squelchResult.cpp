#include "rf/receiver/squelchResult.h"

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dsp.h"
#include "hal/dsp/dspCommands.h"
#include "rf/receiver/noiseSquelch.h"
#include "rf/receiver/rxTiming.h"

namespace {

constexpr uint8_t EVENT_SQUELCH = 5;

constinit struct {
    bool valid;
    bool open;
    uint32_t question;  // counts what the DSP has been asked
} self{};

void onResult(uint16_t result, uint32_t question) {
    if (question != self.question) return;  // it was on its way when the radio left the channel
    rxTiming_Mark(RX_MILESTONE_SQUELCH);
    self.valid = true;
    self.open = result == 1;
    rx_NotifySquelchListeners(self.open);
}

void onEvent(const uint8_t* payload) {
    Be16 result;
    memcpy(&result, payload, sizeof result);
    osMsg_Call<onResult>(TASK_ID_CP, uint16_t{result}, self.question);
}

constexpr DspEventRow events[] = {{EVENT_SQUELCH, onEvent}};

}  // namespace

void rf_StartSquelchResult() { dsp_AddEvents(events); }

bool rf_ReadSquelchResult(bool* open) {
    if (self.valid) *open = self.open;
    return self.valid;
}

void rf_ClearSquelchResult() {
    self.question++;
    self.valid = false;
    self.open = false;
}

void rf_RestartSquelch() {
    rf_ClearSquelchResult();
    dsp_Cmd75();
}

void rf_RestartSquelch(const NoiseThresholds& thresholds) {
    rf_ClearSquelchResult();
    dsp_Cmd74(thresholds);
    dsp_Cmd75();
}

void rf_ClearSquelchAndRoute() {
    rf_ClearSquelchResult();
    audioRoute_Row49On();
    audioRoute_RefreshReceive();
}

void rf_ClearSquelchAndUnroute() {
    rf_ClearSquelchResult();
    audioRoute_Row49Off();
    audioRoute_RefreshReceive();
}
