#include "hal/controls/accessory.h"

#include "hal/board/adc.h"
#include "hal/board/boardPorts.h"
#include "hal/board/ioLine.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/kernel.h"
#include "platform/mutexLock.h"
#include "platform/osClock.h"
#include "platform/osMsg.h"

namespace {

constexpr uint32_t OUTPUT_PORT = 2;
constexpr uint32_t OUTPUTS = 2;
constexpr uint32_t DEBOUNCE_MS = 25;
constexpr uint32_t BETWEEN_READINGS_US = 2000;
constexpr uint32_t MOST_STUCK_POLLS = 10;

// What the voltage of the key line says of a key.
enum KeyState : uint8_t { KEY_RELEASED, KEY_PRESSED, KEY_UNKNOWN };

struct KeyWindow {
    uint16_t lowestMv;
    uint16_t highestMv;
};
constexpr KeyWindow keyA = {630, 1307};
constexpr KeyWindow keyB = {1310, 1922};
constexpr uint16_t HIGHEST_SILENT_MV = 629;  // the key line says nothing

enum AttachState : uint8_t {
    DETACHED,
    HAS_LINE,  // key A also pulls I/O line 4
    HAS_KEYS_ONLY,
};

enum LineMemory : uint8_t { LINE_INACTIVE, LINE_ACTIVE, LINE_UNKNOWN };

constinit struct {
    KernelMutex mutex;  // for the two below
    uint8_t slots[ACCESSORY_SLOT_COUNT];
    void (*callbacks[ACCESSORY_SLOT_COUNT])(uint32_t value);

    AttachState state;
    uint32_t stuckPolls;
    LineMemory line = LINE_UNKNOWN;
} self{};

void setSlot(AccessorySlot slot, uint8_t value) {
    const MutexLock lock(self.mutex);
    self.slots[slot] = value;
}

void tell(AccessorySlot slot, uint32_t value) {
    if (self.callbacks[slot] != nullptr) self.callbacks[slot](value);
}

// --- Plugged in and out

void attach() {
    const bool opened =
        ioLine_OpenInput(IO_LINE_ACCESSORY, 0, DEBOUNCE_MS, IO_LINE_REPORT_LATE) == IO_LINE_OK;
    if (!opened) sysErr_Record(195);
    self.state = opened ? HAS_LINE : HAS_KEYS_ONLY;
    self.stuckPolls = 0;
}

void detach() {
    acc_SetKeys(false, false);
    if (ioLine_Close(IO_LINE_ACCESSORY) != IO_LINE_OK) sysErr_Record(221);
    self.state = DETACHED;
    self.line = LINE_UNKNOWN;
    self.stuckPolls = 0;
}

void followPresence() {
    const bool present = self.slots[ACCESSORY_PRESENT] != 0;
    if (present && self.state == DETACHED) attach();
    if (!present && self.state != DETACHED) detach();
}

void setTalk(uint8_t value) {  // in IO_HI
    setSlot(ACCESSORY_TALK, value);
    tell(ACCESSORY_TALK, value);
}

void setPresent(uint8_t value) {  // in IO_HI
    setSlot(ACCESSORY_PRESENT, value);
    followPresence();
    tell(ACCESSORY_PRESENT, value);
}

void onTalk(uint32_t value) { osMsg_Call<setTalk>(TASK_ID_IO_HI, static_cast<uint8_t>(value)); }
void onPresent(uint32_t value) {
    osMsg_Call<setPresent>(TASK_ID_IO_HI, static_cast<uint8_t>(value));
}

// --- Keys

struct KeyReadings {
    uint16_t first;
    uint16_t second;
};

KeyReadings readKeyLine() {
    KeyReadings readings;
    readings.first = adc_ReadChannel(ADC_ACCESSORY_KEYS, ADC_CONVERTER_MV, true);
    osClock_BusyWaitUs(BETWEEN_READINGS_US);
    readings.second = adc_ReadChannel(ADC_ACCESSORY_KEYS, ADC_CONVERTER_MV, true);
    return readings;
}

bool speaks(KeyReadings readings) {
    return readings.first > HIGHEST_SILENT_MV && readings.second > HIGHEST_SILENT_MV;
}

bool isIn(KeyWindow window, uint16_t millivolts) {
    return millivolts >= window.lowestMv && millivolts <= window.highestMv;
}

KeyState classify(KeyReadings readings, KeyWindow window) {
    const bool first = isIn(window, readings.first);
    if (!speaks(readings) || first != isIn(window, readings.second)) return KEY_UNKNOWN;
    return first ? KEY_PRESSED : KEY_RELEASED;
}

bool orBefore(KeyState state, AccessorySlot slot) {
    return state == KEY_UNKNOWN ? self.slots[slot] != 0 : state == KEY_PRESSED;
}

bool keyAWithLine(KeyState key, LineMemory line) {
    if (self.line == LINE_UNKNOWN) {
        return key == KEY_UNKNOWN ? line == LINE_ACTIVE : key == KEY_PRESSED;
    }
    if (self.line != line) return line == LINE_ACTIVE;
    return orBefore(key, ACCESSORY_KEY_A);
}

// A line that stays active while no key is down is used for something else.
void countStuckPolls(KeyState key, LineMemory line) {
    if (line != LINE_ACTIVE || key != KEY_RELEASED) {
        self.stuckPolls = 0;
    } else if (++self.stuckPolls > MOST_STUCK_POLLS) {
        self.state = HAS_KEYS_ONLY;
        self.line = LINE_UNKNOWN;
    }
}

}  // namespace

void acc_Init() {
    cyg_mutex_init(&self.mutex);
    portOut_Init();
    const uint32_t talk = boardInput_SetCallback(BOARD_INPUT_ACCESSORY_TALK, onTalk);
    const uint32_t present = boardInput_SetCallback(BOARD_INPUT_ACCESSORY_PRESENT, onPresent);
    setSlot(ACCESSORY_TALK, static_cast<uint8_t>(talk));
    setSlot(ACCESSORY_PRESENT, static_cast<uint8_t>(present));
    for (uint32_t output = 0; output < OUTPUTS; output++) acc_TestOutput(output, true);
    followPresence();
}

void acc_Poll() {
    if (self.state == DETACHED) return;
    const KeyReadings readings = readKeyLine();
    // Pulled out meanwhile, it has no key down; and from here on it stays where it is.
    const SchedulerLock lock;
    if (self.state == DETACHED) return;
    const KeyState stateA = classify(readings, keyA);
    const bool b = orBefore(classify(readings, keyB), ACCESSORY_KEY_B);
    if (speaks(readings)) self.line = LINE_UNKNOWN;
    if (self.state == HAS_KEYS_ONLY) {
        acc_SetKeys(orBefore(stateA, ACCESSORY_KEY_A), b);
        return;
    }
    const LineMemory line = ioLine_IsActive(IO_LINE_ACCESSORY) ? LINE_ACTIVE : LINE_INACTIVE;
    const bool a = keyAWithLine(stateA, line);
    self.line = line;
    countStuckPolls(stateA, line);
    acc_SetKeys(a, b);
}

uint8_t acc_SlotValue(AccessorySlot slot) {
    if (slot >= ACCESSORY_SLOT_COUNT) {
        sysErr_Record(468, slot);
        return 0;
    }
    const MutexLock lock(self.mutex);
    return self.slots[slot];
}

uint8_t acc_SetSlotCallback(AccessorySlot slot, void (*callback)(uint32_t value)) {
    if (slot >= ACCESSORY_SLOT_COUNT) {
        sysErr_Record(490, slot);
        return 0;
    }
    const MutexLock lock(self.mutex);
    self.callbacks[slot] = callback;
    return self.slots[slot];
}

void acc_SetKeys(bool a, bool b) {
    bool changedA, changedB;
    {
        const MutexLock lock(self.mutex);
        changedA = a != (self.slots[ACCESSORY_KEY_A] != 0);
        changedB = b != (self.slots[ACCESSORY_KEY_B] != 0);
        self.slots[ACCESSORY_KEY_A] = a;
        self.slots[ACCESSORY_KEY_B] = b;
    }
    // What is released is told first.
    if (changedA && !a) tell(ACCESSORY_KEY_A, 0);
    if (changedB && !b) tell(ACCESSORY_KEY_B, 0);
    if (changedA && a) tell(ACCESSORY_KEY_A, 1);
    if (changedB && b) tell(ACCESSORY_KEY_B, 1);
}

bool acc_TestOutput(uint32_t output, bool on) {
    if (output >= OUTPUTS) {
        sysErr_Record(69, output);
        return false;
    }
    const uint8_t bit = static_cast<uint8_t>(1u << output);
    const bool before = portOut_AllSet(OUTPUT_PORT, bit);
    portOut_SetBits(OUTPUT_PORT, bit, on);
    return before;
}

void acc_TestCommand(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& values = command.parameters;
    result.status = TEST_STATUS_BAD_PARAMETER;
    if (!sidata_HasFlavour(values, sidata_FLAVOUR_INT_32S)) return;
    if (sidata_SignedCount(values) == 1 &&
        sidata_SignedInRange(values, 0, 0, ACCESSORY_SLOT_COUNT - 1)) {
        const auto slot = static_cast<AccessorySlot>(sidata_GetSigned(values, 0));
        sidata_Init(result.values, sidata_FLAVOUR_INT_32S);
        sidata_AppendSigned(result.values, acc_SlotValue(slot));
        result.status = TEST_STATUS_OK;
    } else if (sidata_SignedCount(values) == 2 && sidata_SignedInRange(values, 0, 0, 1) &&
               sidata_SignedInRange(values, 1, 0, 1)) {
        const auto output = static_cast<uint32_t>(sidata_GetSigned(values, 0));
        acc_TestOutput(output, sidata_GetSigned(values, 1) == 1);
        result.status = TEST_STATUS_OK;
    }
}
