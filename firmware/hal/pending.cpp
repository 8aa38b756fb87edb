#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dsp.h"
#include "hal/dsp/dspBoot.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspHealth.h"
#include "hal/serial/serialChannels.h"
#include "hal/serial/serialInterrupt.h"
#include "hal/serial/uart.h"

bool dsp_BootLoad() { return true; }
void dsp_LinkInit() {}
void dsp_LinkDown() {}
uint16_t dsp_Cmd0() { return 1; }
void dsp_Cmd36(uint16_t) {}
void dsp_Cmd89() {}
void dsp_PostLoadCheck() {}
void dsp_PostStackCheck() {}
void audioRoute_Init() {}
void hal_InitUartPorts() {}
void hal_InstallSerialInterrupts() {}
void serBlk_EnableSources(uint16_t) {}
void serBlk_DisableSources(uint16_t) {}
void serBlk_SetService(SerialBlockSource, void (*)()) {}
void periph_InitChannels() {}
