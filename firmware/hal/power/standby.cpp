#include "hal/power/standby.h"

#include "hal/board/adc.h"
#include "hal/board/spi.h"
#include "hal/controls/boardInputs.h"
#include "hal/dsp/dsp.h"
#include "hal/power/boardStart.h"
#include "hal/power/supply.h"
#include "hal/power/watchdog.h"
#include "platform/hw.h"
#include "platform/kernel.h"
#include "platform/osBoot.h"
#include "platform/osHiRes.h"
#include "platform/osTask.h"
#include "platform/osTimer.h"

namespace {

constexpr uint32_t CACHE_CONTROL = 0x80000014;
constexpr uint32_t DATA_CACHE = 0xC;
constexpr uint16_t STEADY_PASSES = 10;
constexpr uint16_t QUIET_PASSES = 500;
constexpr uint16_t LEVEL_PASSES = 10;

constexpr uint32_t INPUT_POWER_KEY = 25;     // not on this board
constexpr uint32_t INPUT_IGNITION_OFF = 26;  // reads 0 while the ignition is on
enum LineFunction : uint32_t { LINE_WAKES_A = 1, LINE_WAKES_B = 2, LINE_WAKES_ALWAYS = 4 };

enum StandbyState : uint32_t { AWAITS_LINES = 1, AWAITS_IGNITION = 2, WAKES = 4 };

enum Steady : uint32_t { HOLDS, FAILS, ABSENT };

struct Condition {  // that must be steady before it counts
    Steady state;
    uint16_t passes;  // for which it has been the other way
    bool last;
    bool changed;
};

enum SupplyState : uint32_t { SUPPLY_UNDECIDED, SUPPLY_GOOD, SUPPLY_BAD };

constinit struct {
    const StandbyLineOps* lines;
    StandbyState state;
    bool holdReleased;

    Condition powerKey;
    Condition ignition;
    Condition always;
    Condition wakesB;
    Condition wakesA;
    Condition anyLine;  // of the last two
    bool active;        // the power key has been up lately
    uint16_t quietPasses;

    bool checksSupply;
    SupplyState supply;
    uint16_t supplyPasses;
} self{};

// --- Conditions

bool isPowerKeyDown() { return inp_TestFresh(INPUT_POWER_KEY) == INPUT_INACTIVE; }
bool isIgnitionOn() { return inp_TestFresh(INPUT_IGNITION_OFF) == INPUT_INACTIVE; }
template <LineFunction Function>
bool isLineActive() {
    return self.lines->isActive(Function);
}
bool isAnyLineActive() { return self.wakesB.state == HOLDS || self.wakesA.state == HOLDS; }

Condition conditionOf(bool holds) { return {.state = holds ? HOLDS : FAILS}; }

Condition lineCondition(LineFunction function) {
    const bool assigned = self.lines != nullptr && self.lines->isAssigned(function);
    return {.state = assigned ? FAILS : ABSENT};
}

void startConditions() {
    self.ignition = inp_TestFresh(INPUT_IGNITION_OFF) == INPUT_UNWIRED
                        ? Condition{.state = ABSENT}
                        : conditionOf(isIgnitionOn());
    self.powerKey = conditionOf(isPowerKeyDown());
    self.active = false;
    self.quietPasses = 0;
    self.always = lineCondition(LINE_WAKES_ALWAYS);
    self.wakesB = lineCondition(LINE_WAKES_B);
    self.wakesA = lineCondition(LINE_WAKES_A);
    const bool anyAssigned = self.wakesB.state != ABSENT || self.wakesA.state != ABSENT;
    self.anyLine = {.state = anyAssigned ? FAILS : ABSENT};
}

void follow(Condition& condition, bool (*sample)(), uint16_t passes) {
    condition.changed = false;
    if (condition.state == ABSENT) return;
    const bool holds = sample();
    const bool agrees = holds == (condition.state == HOLDS);
    if (agrees || holds != condition.last) {
        condition.passes = 0;
    } else if (++condition.passes >= passes) {
        condition = {.state = holds ? HOLDS : FAILS, .changed = true};
    }
    condition.last = holds;
}

void followActivity() {
    if (self.powerKey.state != HOLDS) {
        self.active = true;
        self.quietPasses = 0;
    } else if (++self.quietPasses >= QUIET_PASSES) {
        self.active = false;
    }
}

void followInputs() {
    follow(self.ignition, isIgnitionOn, STEADY_PASSES);
    follow(self.powerKey, isPowerKeyDown, STEADY_PASSES);
    followActivity();
    follow(self.always, isLineActive<LINE_WAKES_ALWAYS>, STEADY_PASSES);
    follow(self.wakesB, isLineActive<LINE_WAKES_B>, STEADY_PASSES);
    follow(self.wakesA, isLineActive<LINE_WAKES_A>, STEADY_PASSES);
    follow(self.anyLine, isAnyLineActive, 0);
}

// --- Supply

void setSupply(SupplyState supply) {
    self.supply = supply;
    self.supplyPasses = 0;
}

void followSupply() {
    if (!self.checksSupply) return;
    switch (self.supply) {
        case SUPPLY_UNDECIDED:
            if (hal_SupplyNormalStrict()) {
                setSupply(SUPPLY_GOOD);
            } else if (!hal_SupplyNormal()) {
                setSupply(SUPPLY_BAD);
            }
            break;
        case SUPPLY_GOOD:
            if (hal_SupplyNormal()) {
                self.supplyPasses = 0;
            } else if (++self.supplyPasses >= LEVEL_PASSES) {
                setSupply(SUPPLY_BAD);
            }
            break;
        case SUPPLY_BAD:
            if (!hal_SupplyNormalStrict()) {
                self.supplyPasses = 0;
            } else if (++self.supplyPasses >= LEVEL_PASSES) {
                setSupply(SUPPLY_GOOD);
            }
            break;
    }
}

// --- States

void waitFor(StandbyState state) {
    if (state == AWAITS_IGNITION) osTask_ClearRestartFlags();
    self.state = state;
    self.checksSupply = false;
    setSupply(SUPPLY_UNDECIDED);
    if (!self.holdReleased) hal_PowerHoldOff();
    self.holdReleased = true;
}

void wake() {
    self.state = WAKES;
    self.checksSupply = true;
    hal_PowerHoldOn();
    self.holdReleased = false;
}

void decide() {
    if (!self.active) return waitFor(AWAITS_IGNITION);
    if (self.always.state == HOLDS) return wake();
    const bool keyWentDown = self.powerKey.changed && self.powerKey.state == HOLDS;
    const bool keyWentUp = self.powerKey.changed && self.powerKey.state == FAILS;
    const bool ignitionWentOn = self.ignition.changed && self.ignition.state == HOLDS;
    switch (self.state) {
        case AWAITS_LINES:  // and the ignition's next turn: a board may have neither line nor key
            if (self.anyLine.state == HOLDS || keyWentDown || ignitionWentOn) wake();
            break;
        case AWAITS_IGNITION:
            if (keyWentDown || self.ignition.state == HOLDS) wake();
            break;
        case WAKES:
            if (keyWentUp || self.ignition.state == FAILS) waitFor(AWAITS_IGNITION);
            break;
    }
}

[[noreturn]] void run(StandbyState state) {
    osTask_SetWokenByLine(false);
    standby_Prepare();
    supply_Init();
    spi_Init();
    adc_Init();
    startConditions();
    self.holdReleased = false;
    waitFor(state);
    for (uint32_t pass = 0;; pass++) {
        if (pass == STANDBY_LONGEST_DIP_PASSES) osTask_NoteSwitchedOff();
        osTask_SleepMs(STANDBY_PASS_MS);
        wdog_ReloadHardwareWatchdog();
        adc_ScanCached(false);
        followInputs();
        followSupply();
        decide();
        if (self.state == WAKES && self.supply == SUPPLY_GOOD) {
            osTask_SetWokenByLine(self.ignition.state == FAILS);
            osTask_SetBootArgument(0);
            osTask_RestartToBootLoader();
        }
    }
}

void standBy(bool forIgnition) {
    if (forIgnition) standby_EnterMode2();
    standby_EnterMode1();
}

constexpr BootPowerOps powerOps = {.stopAll = standby_Prepare, .standBy = standBy};

}  // namespace

void standby_Init() { osTask_SetPowerOps(&powerOps); }
void standby_SetLineOps(const StandbyLineOps* ops) { self.lines = ops; }
bool standby_IsEmergencyLineActive() {
    return self.lines != nullptr && isLineActive<LINE_WAKES_ALWAYS>();
}

void standby_Prepare() {
    osTask_KillOthers();  // first: one of them may wait for the DSP's answer
    cyg_interrupt_disable();
    dsp_LinkDown();
    osHiRes_Shutdown();
    osTimer_Housekeeping();
    hal_BoardPowerDown();
    hw_Write32(CACHE_CONTROL, hw_Read32(CACHE_CONTROL) & ~DATA_CACHE);
}

void standby_EnterMode1() { run(AWAITS_LINES); }
void standby_EnterMode2() { run(AWAITS_IGNITION); }
