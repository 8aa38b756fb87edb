#include "hal/board/boardPorts.h"

#include "hal/board/boardId.h"
#include "hal/board/spi.h"
#include "hal/serial/serialInterrupt.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/hw.h"
#include "platform/mutexLock.h"
#include "platform/osMsg.h"
#include "platform/osTask.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t PORT_COUNT = 4;
constexpr uint8_t PORT_MASK = 0x0F;

enum Port : uint32_t { PORT_LIGHTS, PORT_AUDIO, PORT_ACCESSORY_AND_GNSS, PORT_BLUETOOTH };
enum LightBit : uint8_t { LIGHT_BACKLIGHT = 1, LIGHT_INDICATOR_B = 2, LIGHT_INDICATOR_A = 4 };
enum AudioBit : uint8_t { AUDIO_BIT_0 = 1, AUDIO_BIT_1 = 2, AUDIO_BIT_2 = 4, AUDIO_BIT_3 = 8 };
constexpr uint8_t AUDIO_SWITCH_BITS = AUDIO_BIT_0 | AUDIO_BIT_1 | AUDIO_BIT_3;
constexpr uint8_t GNSS_BIT = 4;
constexpr uint8_t bluetoothLinesA[] = {4, 8};
constexpr uint8_t bluetoothLinesB[] = {1, 2};

enum : uint32_t { INPUTS_LOW = 0x800001DC, INPUTS_HIGH = 0x800001E0 };
constexpr uint32_t INVALID_HALF = 0xFFFF;
constexpr uint32_t FIRST_READING_TICKS = 10;

struct InputField {
    BoardInputField field;
    uint32_t mask;
    uint32_t shift;
};
constexpr InputField fields[] = {
    {BOARD_INPUT_BUTTONS, 0x003F7FFF, 0},         {BOARD_INPUT_ACCESSORY_PRESENT, 0x10000000, 28},
    {BOARD_INPUT_ACCESSORY_TALK, 0x20000000, 29}, {BOARD_INPUT_BLUETOOTH_REQUEST, 0x40000000, 30},
    {BOARD_INPUT_SELECTOR, 0x8F008000, 0},        {BOARD_INPUT_SWITCH, 0x00C00000, 22},
};
static_assert(table_IsIndexedBy(&InputField::field, fields));

constinit struct {
    KernelMutex mutex;  // also the expander's lock on its bus
    uint8_t ports[PORT_COUNT];

    uint32_t inputs[BOARD_INPUT_FIELD_COUNT];
    void (*callbacks[BOARD_INPUT_FIELD_COUNT])(uint32_t value);
    bool awaitsFirstReading;

    bool bluetoothInitialised;
    void (*onBluetoothRequest)();
} self{};

void setBluetoothLine(const uint8_t (&lines)[2], uint32_t line, bool on) {
    if (line > 1) sysErr_FatalStop(line, 1);
    portOut_SetBits(PORT_BLUETOOTH, lines[line], on);
}

void serveBluetoothRequest(uint32_t value) {
    if (!self.bluetoothInitialised) sysErr_FatalStop();
    if (value != 0 && self.onBluetoothRequest != nullptr) self.onBluetoothRequest();
}

void onBluetoothRequest(uint32_t value) { osMsg_Call<serveBluetoothRequest>(TASK_ID_IO_HI, value); }

// The one value of a test command, from 0 to 3; negative: the command is another one.
int32_t lightsOf(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& values = command.parameters;
    const bool fits = sidata_HasFlavour(values, sidata_FLAVOUR_INT_32S) &&
                      sidata_SignedCount(values) == 1 && sidata_SignedInRange(values, 0, 0, 3);
    result.status = fits ? TEST_STATUS_OK : TEST_STATUS_BAD_PARAMETER;
    return fits ? sidata_GetSigned(values, 0) : -1;
}

}  // namespace

void portOut_Init() {
    cyg_mutex_init(&self.mutex);
    spi_SetDeviceLock(SPI_EXPANDER, &self.mutex);
}

void portOut_Write(uint32_t port, uint8_t value, uint8_t mask) {
    if (port >= PORT_COUNT) sysErr_FatalStop(port, PORT_COUNT);
    if (value > PORT_MASK || mask > PORT_MASK) sysErr_FatalStop(value, mask);
    const MutexLock lock(self.mutex);
    uint8_t& shadow = self.ports[port];
    const uint8_t wanted = static_cast<uint8_t>((value & mask) | (shadow & ~mask));
    if (wanted == shadow) return;
    shadow = wanted;
    const uint8_t frame = static_cast<uint8_t>(0x10 << port | wanted);
    spi_Transfer(&frame, nullptr, sizeof frame, SPI_EXPANDER);
}

void portOut_SetBits(uint32_t port, uint8_t bits, bool on) {
    portOut_Write(port, on ? bits : ~bits & PORT_MASK, bits);
}

bool portOut_AllSet(uint32_t port, uint8_t bits) {
    const MutexLock lock(self.mutex);
    return (self.ports[port] & bits) == bits;
}

void portOut_AllOff() {
    for (uint32_t port = 0; port < PORT_COUNT; port++) portOut_Write(port, 0, PORT_MASK);
}

void portOut_BacklightOn() { portOut_SetBits(PORT_LIGHTS, LIGHT_BACKLIGHT, true); }
void portOut_BacklightOff() { portOut_SetBits(PORT_LIGHTS, LIGHT_BACKLIGHT, false); }
void portOut_IndicatorA(bool on) { portOut_SetBits(PORT_LIGHTS, LIGHT_INDICATOR_A, on); }
void portOut_IndicatorB(bool on) { portOut_SetBits(PORT_LIGHTS, LIGHT_INDICATOR_B, on); }
bool portOut_HasBacklight() { return true; }

void portOut_AudioSwitch(AudioSwitch selection) {
    const uint8_t second = selection == AUDIO_SWITCH_A ? AUDIO_BIT_1 : AUDIO_BIT_3;
    portOut_Write(PORT_AUDIO, AUDIO_BIT_0 | second, AUDIO_SWITCH_BITS);
}

void portOut_AudioSwitchPlain() { portOut_Write(PORT_AUDIO, AUDIO_BIT_0, AUDIO_SWITCH_BITS); }

void portOut_AudioSwitchChecked(AudioSwitch selection) {
    if (hal_IsRevision1or2()) {
        portOut_AudioSwitch(selection);
    } else {
        portOut_AudioSwitchPlain();
    }
}

void portOut_AudioSwitchStart() {
    portOut_Write(PORT_AUDIO, AUDIO_BIT_2, PORT_MASK);
    portOut_AudioSwitchPlain();
}

void portOut_GnssEnable() { portOut_SetBits(PORT_ACCESSORY_AND_GNSS, GNSS_BIT, true); }
void portOut_GnssDisable() { portOut_SetBits(PORT_ACCESSORY_AND_GNSS, GNSS_BIT, false); }
bool portOut_IsGnssEnabled() { return portOut_AllSet(PORT_ACCESSORY_AND_GNSS, GNSS_BIT); }

void btPower_Init() {
    if (self.bluetoothInitialised) sysErr_FatalStop();
    self.bluetoothInitialised = true;
    boardInput_SetCallback(BOARD_INPUT_BLUETOOTH_REQUEST, onBluetoothRequest);
    btPower_LineAOff(0);
    btPower_LineAOff(1);
}

void btPower_LineAOn(uint32_t line, void (*onRequest)()) {
    if (line == 0) self.onBluetoothRequest = onRequest;
    setBluetoothLine(bluetoothLinesA, line, true);
}

void btPower_LineAOff(uint32_t line) {
    if (line == 0) self.onBluetoothRequest = nullptr;
    setBluetoothLine(bluetoothLinesA, line, false);
}

void btPower_LineBOn(uint32_t line) { setBluetoothLine(bluetoothLinesB, line, true); }
void btPower_LineBOff(uint32_t line) { setBluetoothLine(bluetoothLinesB, line, false); }

void btPower_Sequence() {
    btPower_LineAOff(0);
    btPower_LineAOff(1);
    btPower_LineBOff(1);
    osTask_SleepMs(20);
    btPower_LineAOn(0, nullptr);
    osTask_SleepMs(20);
    btPower_LineBOn(1);
    osTask_SleepMs(50);
    btPower_LineAOn(1, nullptr);
    osTask_SleepMs(100);
    btPower_LineAOff(0);
}

void boardInput_Start() {
    if (hal_BoardIdRead() != BOARD_ID_ANSWERED) return;
    {
        const InterruptLock lock;
        hw_Write32(INPUTS_HIGH, 0);
        for (uint32_t& value : self.inputs) value = 0;
        self.awaitsFirstReading = true;
    }
    serBlk_SetService(SERIAL_SOURCE_BOARD_INPUTS, boardInput_Dsr);
    serBlk_EnableSources(SERIAL_SOURCE_BOARD_INPUTS);
    spi_Transfer(nullptr, nullptr, 0, SPI_BOARD_INPUTS);
    const KernelTick latest = cyg_current_time() + FIRST_READING_TICKS;
    while (self.awaitsFirstReading && cyg_current_time() < latest) cyg_thread_delay(1);
}

uint32_t boardInput_SetCallback(BoardInputField field, void (*callback)(uint32_t value)) {
    if (field >= BOARD_INPUT_FIELD_COUNT) {
        sysErr_Record(139, field);
        return 0;
    }
    if (callback == nullptr) sysErr_Record(140, field);
    self.callbacks[field] = callback;
    return self.inputs[field];
}

void boardInput_Dsr() {
    uint32_t word;
    {
        const InterruptLock lock;
        const uint32_t low = hw_Read32(INPUTS_LOW) & 0xFFFF;
        const uint32_t high = hw_Read32(INPUTS_HIGH) & 0xFFFF;
        if (low == INVALID_HALF || high == INVALID_HALF) return;
        hw_Write32(INPUTS_HIGH, 0);
        word = high << 16 | low;
    }
    self.awaitsFirstReading = false;
    for (const InputField& row : fields) {
        const uint32_t value = (word & row.mask) >> row.shift;
        const bool changed = value != self.inputs[row.field];
        self.inputs[row.field] = value;
        if (!changed || self.callbacks[row.field] == nullptr) continue;
        const PseudoTask task(TASK_ID_BOARD_INPUT);
        self.callbacks[row.field](value);
    }
    self.inputs[BOARD_INPUT_BLUETOOTH_REQUEST] = 0;  // so that it is reported each time
}

void hal_TestCmdFB(const TestCommandBlock& command, TestCommandResult& result) {
    const int32_t level = lightsOf(command, result);
    if (level < 0) return;
    portOut_SetBits(PORT_LIGHTS, LIGHT_BACKLIGHT, level != 0);
}

void hal_TestCmd5B(const TestCommandBlock& command, TestCommandResult& result) {
    const int32_t indicators = lightsOf(command, result);
    if (indicators < 0) return;
    // What goes out goes out first.
    if ((indicators & 1) == 0) portOut_IndicatorB(false);
    if ((indicators & 2) == 0) portOut_IndicatorA(false);
    if (indicators & 1) portOut_IndicatorB(true);
    if (indicators & 2) portOut_IndicatorA(true);
}
