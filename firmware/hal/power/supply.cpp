#include "hal/power/supply.h"

#include <cstdint>

#include "hal/board/gpio.h"
#include "platform/kernel.h"
#include "platform/sysErr.h"

namespace {

enum MainUser : uint32_t { USER_RF = 1, USER_ADC = 4, USER_SUB_GROUP = 8 };
enum SubUser : uint32_t { USER_GNSS = 1, USER_BLUETOOTH = 4 };

constinit struct {
    uint32_t users;
    uint32_t subUsers;
    bool initialised;
} self{};

void request(uint32_t users) {
    const InterruptLock lock;
    if (self.users == 0) gpio_PortBitSet(GPIO_SWITCHED_SUPPLY);
    self.users |= users;
}

void release(uint32_t users) {
    const InterruptLock lock;
    self.users &= ~users;
    if (self.users == 0) gpio_PortBitClear(GPIO_SWITCHED_SUPPLY);
}

void requestSub(uint32_t users) {
    const InterruptLock lock;
    if (self.subUsers == 0) request(USER_SUB_GROUP);
    self.subUsers |= users;
}

void releaseSub(uint32_t users) {
    const InterruptLock lock;
    self.subUsers &= ~users;
    if (self.subUsers == 0) release(USER_SUB_GROUP);
}

void releaseAll() {
    releaseSub(~0u);
    release(~0u);
}

// A user that comes too early is noted and served.
void expectInitialised(int code) {
    if (!self.initialised) sysErr_Record(code);
}

}  // namespace

void supply_Init() {
    self.initialised = true;
    releaseAll();
}

void supply_Shutdown() {
    if (!self.initialised) return;
    releaseAll();
    self.initialised = false;
}

bool supply_IsOn() {
    expectInitialised(165);
    return self.users != 0;
}

void supply_RequestAdc() {
    expectInitialised(152);
    request(USER_ADC);
}

void supply_RequestRf() {
    expectInitialised(176);
    request(USER_RF);
}

void supply_ReleaseRf() {
    expectInitialised(181);
    release(USER_RF);
}

void supply_RequestBluetooth() {
    expectInitialised(200);
    requestSub(USER_BLUETOOTH);
}

void supply_RequestGnss() {
    expectInitialised(222);
    requestSub(USER_GNSS);
}

void supply_ReleaseGnss() {
    expectInitialised(227);
    releaseSub(USER_GNSS);
}
