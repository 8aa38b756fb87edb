#include "sim/testing/runningRf.h"

#include "hal/board/adc.h"
#include "hal/board/spi.h"
#include "hal/power/supply.h"
#include "rf/receiver/rxSwitch.h"
#include "sim/sim.h"
#include "storage/config/paramDb.h"
#include "storage/flash/flash.h"

namespace {

void startBoard(const char* boardName) {
    flash_SetBoardName(boardName);
    supply_Init();
    spi_Init();
    adc_Init();
    sim_StartTask(TASK_ID_IO_HI, nullptr);
}

void startRf() {
    sim_StartTask(TASK_ID_CP, nullptr);
    rf_StartLayer();
}

}  // namespace

RunningBoard::RunningBoard(const Personality& radio) {
    sim_StartDatabases(radio);
    startBoard("VRDB4_1B91");
}

RunningBoard::RunningBoard(const char* boardName) {
    flash_Init();
    paramDb_SetReady();
    startBoard(boardName);
}

RunningRf::RunningRf(const Personality& radio) : RunningBoard(radio) { startRf(); }
RunningRf::RunningRf(const char* boardName) : RunningBoard(boardName) { startRf(); }
