#include "hal/board/ioLine.h"

#include "hal/board/gpio.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/kernel.h"
#include "platform/osTask.h"
#include "platform/osTimer.h"
#include "platform/sysErr.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t FIRST_SYSTEM_ID = 18;
constexpr uint32_t LAST_SYSTEM_ID_WITH_LINE = 35;
constexpr uint32_t LAST_SYSTEM_ID = 39;

enum LineKind : uint32_t {
    LINE_INPUT_ONLY,
    LINE_OUTPUT_ONLY,
    LINE_BOTH_WAYS,
    LINE_INPUT_WITH_COMPANION,  // a pin that is set when the line opens as input and when it closes
};

struct LineConfig {
    uint32_t inputPin;
    uint32_t outputPin;
    LineKind kind;
};
constexpr LineConfig lines[] = {
    {2, GPIO_NONE, LINE_INPUT_ONLY},
    {GPIO_NONE, GPIO_NONE, LINE_INPUT_ONLY},
    {GPIO_NONE, GPIO_NONE, LINE_INPUT_ONLY},
    {GPIO_NONE, GPIO_NONE, LINE_INPUT_ONLY},
    {5, GPIO_NONE, LINE_INPUT_ONLY},
    {32, GPIO_NONE, LINE_INPUT_ONLY},  // five inputs of the connector
    {33, GPIO_NONE, LINE_INPUT_ONLY},
    {34, GPIO_NONE, LINE_INPUT_ONLY},
    {35, GPIO_NONE, LINE_INPUT_ONLY},
    {36, GPIO_NONE, LINE_INPUT_ONLY},
    {GPIO_NONE, GPIO_NONE, LINE_INPUT_WITH_COMPANION},
    {GPIO_NONE, GPIO_NONE, LINE_INPUT_WITH_COMPANION},
    {GPIO_NONE, GPIO_NONE, LINE_INPUT_WITH_COMPANION},
    {GPIO_NONE, GPIO_NONE, LINE_INPUT_WITH_COMPANION},
    {GPIO_NONE, GPIO_NONE, LINE_BOTH_WAYS},
    {37, 37, LINE_BOTH_WAYS},  // and its three outputs
    {38, 38, LINE_BOTH_WAYS},
    {39, 39, LINE_BOTH_WAYS},
    {GPIO_NONE, GPIO_NONE, LINE_BOTH_WAYS},
    {GPIO_NONE, GPIO_NONE, LINE_BOTH_WAYS},
    {GPIO_NONE, GPIO_NONE, LINE_BOTH_WAYS},
};
static_assert(sizeof lines / sizeof lines[0] == IO_LINE_COUNT);

enum LineState : uint32_t { LINE_FREE, LINE_INPUT, LINE_OUTPUT };

struct Line {
    uint32_t activeLevel;
    LineState state;
    IoLineCallback callback;
    uint8_t debounceMs;
    IoLineDebounce mode;
    SoftTimer* debounce;
    bool reported;  // IO_LINE_REPORT_TWICE: the last level told
};

enum KeptOutput : uint32_t { OUTPUT_NEVER_DRIVEN, OUTPUT_INACTIVE, OUTPUT_ACTIVE };

constinit struct {
    Line lines[IO_LINE_COUNT];
    uint32_t keptMask;
    Be32 kept[IO_LINE_COUNT];  // as the store holds them
} self{};
static_assert(sizeof self.kept == 84);

IoLineResult findInput(uint32_t line) {
    if (line >= IO_LINE_COUNT) return IO_LINE_UNKNOWN;
    return lines[line].inputPin >= GPIO_NONE ? IO_LINE_NO_INPUT_PIN : IO_LINE_OK;
}

// The pins that a line leaves behind when it opens as input and when it closes.
IoLineResult restPins(const LineConfig& config) {
    if (config.kind == LINE_INPUT_WITH_COMPANION) {
        if (config.outputPin >= GPIO_NONE) return IO_LINE_NO_OUTPUT_PIN;
        gpio_PortBitSet(config.outputPin);
    }
    if (config.kind == LINE_BOTH_WAYS) gpio_PinDirection(config.inputPin, false);
    return IO_LINE_OK;
}

void onDebounced(SoftTimer* timer) {
    for (uint32_t i = 0; i < IO_LINE_COUNT; i++) {
        Line& line = self.lines[i];
        if (line.debounce != timer || line.callback == nullptr) continue;
        gpio_PinIrqEnable(lines[i].inputPin, true);
        const bool active = ioLine_IsActive(i);
        if (line.mode == IO_LINE_REPORT_TWICE) {
            if (active == line.reported) continue;
            line.reported = active;
        }
        const PseudoTask task(line.mode == IO_LINE_REPORT_TWICE ? TASK_ID_IO_LINE_DEBOUNCE_1
                                                                : TASK_ID_IO_LINE_DEBOUNCE_0);
        line.callback(i, active);
    }
}

void onEdge(uint32_t number, Line& line) {
    if (line.debounce == nullptr) {
        line.callback(number, ioLine_IsActive(number));
        return;
    }
    if (line.mode == IO_LINE_REPORT_TWICE) {
        line.reported = !line.reported;
        line.callback(number, line.reported);
    }
    gpio_PinIrqEnable(lines[number].inputPin, false);
    osTimer_Start(line.debounce, line.debounceMs);
}

}  // namespace

IoLineResult ioLine_OpenInput(uint32_t number, uint32_t activeLevel, uint32_t debounceMs,
                              IoLineDebounce mode) {
    if (const IoLineResult result = findInput(number); result != IO_LINE_OK) return result;
    Line& line = self.lines[number];
    if (line.state != LINE_FREE) return IO_LINE_BUSY;
    if (lines[number].kind == LINE_OUTPUT_ONLY) return IO_LINE_OUTPUT_ONLY;
    line = {.activeLevel = activeLevel,
            .state = LINE_INPUT,
            .debounceMs = static_cast<uint8_t>(debounceMs),
            .mode = mode,
            .reported = line.reported};
    if (line.debounceMs != 0) line.debounce = osTimer_CreateWithSelf(onDebounced);
    return restPins(lines[number]);
}

IoLineResult ioLine_SetCallback(uint32_t number, IoLineCallback callback) {
    if (const IoLineResult result = findInput(number); result != IO_LINE_OK) return result;
    if (self.lines[number].state != LINE_INPUT) return IO_LINE_NOT_INPUT;
    if (callback == nullptr) return IO_LINE_NO_CALLBACK;
    self.lines[number].callback = callback;
    gpio_PinIrqEnable(lines[number].inputPin, true);
    return IO_LINE_OK;
}

IoLineResult ioLine_MaskIrq(uint32_t number) {
    if (const IoLineResult result = findInput(number); result != IO_LINE_OK) return result;
    self.lines[number].callback = nullptr;
    gpio_PinIrqEnable(lines[number].inputPin, false);
    return IO_LINE_OK;
}

IoLineResult ioLine_Close(uint32_t number) {
    if (const IoLineResult result = ioLine_MaskIrq(number); result != IO_LINE_OK) return result;
    Line& line = self.lines[number];
    line.state = LINE_FREE;
    if (line.debounce != nullptr) osTimer_Delete(&line.debounce);
    line.debounceMs = 0;
    line.mode = IO_LINE_REPORT_LATE;
    return restPins(lines[number]);
}

bool ioLine_IsActive(uint32_t number) {
    if (number >= IO_LINE_COUNT) return false;
    return gpio_PinRead(lines[number].inputPin) == (self.lines[number].activeLevel == 1);
}

IoLineResult ioLine_OpenOutput(uint32_t number, uint32_t activeLevel) {
    if (number >= IO_LINE_COUNT) return IO_LINE_UNKNOWN;
    const LineConfig& config = lines[number];
    Line& line = self.lines[number];
    if (config.outputPin >= GPIO_NONE) return IO_LINE_NO_OUTPUT_PIN;
    if (line.state == LINE_INPUT) return IO_LINE_BUSY;
    if (line.state == LINE_OUTPUT && line.activeLevel != activeLevel) return IO_LINE_BUSY;
    if (config.kind == LINE_INPUT_ONLY) return IO_LINE_INPUT_ONLY;
    line.activeLevel = activeLevel;
    line.state = LINE_OUTPUT;
    if (config.kind == LINE_BOTH_WAYS) gpio_PinDirection(config.outputPin, true);
    return IO_LINE_OK;
}

IoLineResult ioLine_Drive(uint32_t number, bool active) {
    if (number >= IO_LINE_COUNT) return IO_LINE_UNKNOWN;
    const Line& line = self.lines[number];
    if (line.state != LINE_OUTPUT) return IO_LINE_NOT_OUTPUT;
    if (active == (line.activeLevel == 1)) {
        gpio_PortBitSet(lines[number].outputPin);
    } else {
        gpio_PortBitClear(lines[number].outputPin);
    }
    if (self.keptMask >> number & 1) {
        self.kept[number] = active ? OUTPUT_ACTIVE : OUTPUT_INACTIVE;
        persStore_SaveItem(PERS_ITEM_IO_LINE_OUTPUTS, self.kept, sizeof self.kept);
    }
    return IO_LINE_OK;
}

bool ioLine_IsOutputActive(uint32_t number) {
    if (number >= IO_LINE_COUNT) return false;
    const Line& line = self.lines[number];
    if (line.state != LINE_OUTPUT) return false;
    return gpio_OutputLatchRead(lines[number].outputPin) == (line.activeLevel == 1);
}

void ioLine_RestoreOutputs(uint32_t mask) {
    self.keptMask = 0;  // what is restored needs no new storing
    if (mask == 0) return;
    const bool known = persStore_ReadItem(PERS_ITEM_IO_LINE_OUTPUTS, self.kept, sizeof self.kept);
    for (uint32_t i = 0; i < IO_LINE_COUNT; i++) {
        if ((mask >> i & 1) == 0) continue;
        const IoLineResult result = ioLine_Drive(i, known && self.kept[i] == OUTPUT_ACTIVE);
        if (result != IO_LINE_OK) sysErr_FatalStop(i, result);
    }
    self.keptMask = mask;
}

void ioLine_ReleaseOutputs() {
    for (uint32_t i = 0; i < IO_LINE_COUNT; i++) {
        if (self.lines[i].state != LINE_OUTPUT) continue;
        self.lines[i].state = LINE_FREE;
        gpio_PinDirection(lines[i].outputPin, false);
    }
}

uint32_t ioLine_FromSystemLineId(uint32_t id) {
    if (id >= FIRST_SYSTEM_ID && id <= LAST_SYSTEM_ID_WITH_LINE) return id - FIRST_SYSTEM_ID;
    if (id != 0 && (id < FIRST_SYSTEM_ID || id > LAST_SYSTEM_ID)) sysErr_Record(53, id);
    return IO_LINE_NONE;
}

uint32_t ioLine_ToSystemLineId(uint32_t line) {
    if (line >= IO_LINE_COUNT) sysErr_Record(73, line);
    return line + FIRST_SYSTEM_ID;
}

bool ioLine_IsSystemLineId(uint32_t id) {
    if (id < FIRST_SYSTEM_ID || id > LAST_SYSTEM_ID) sysErr_Record(83, id);
    return id >= FIRST_SYSTEM_ID && id <= LAST_SYSTEM_ID_WITH_LINE;
}

void ioLine_OnPinsChanged(const uint16_t (&pending)[4]) {
    const PseudoTask task(TASK_ID_IO_LINE_CHANGE);
    for (uint32_t i = 0; i < IO_LINE_COUNT; i++) {
        Line& line = self.lines[i];
        const uint32_t pin = lines[i].inputPin;
        if (line.state != LINE_INPUT || line.callback == nullptr) continue;
        if (pending[pin / 16] >> pin % 16 & 1) onEdge(i, line);
    }
}
