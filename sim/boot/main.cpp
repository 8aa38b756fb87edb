#include "sim/kernel/scheduler.h"

void cyg_user_start();

int main() {
    cyg_user_start();
    scheduler_Start();
}
