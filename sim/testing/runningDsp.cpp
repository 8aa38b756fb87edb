#include "sim/testing/runningDsp.h"

#include <utility>

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dsp.h"
#include "hal/dsp/dspBoot.h"
#include "platform/sysErr.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/images.h"
#include "sim/dsp/dspChip.h"

RunningDsp::RunningDsp() {
    images_WriteDsp(stateFiles_Map(STATE_NOR));
    if (!dsp_BootLoad()) sysErr_FatalStop();
    dsp_LinkInit();
    audioRoute_Init();
    dspChip_Watch(&lines);
}

std::string RunningDsp::Traffic() { return std::exchange(lines, {}); }
