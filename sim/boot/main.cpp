#include "sim/board/board.h"
#include "sim/kernel/scheduler.h"

void cyg_user_start();

int main() {
    board_PowerOn();
    cyg_user_start();
    scheduler_Start();
}
