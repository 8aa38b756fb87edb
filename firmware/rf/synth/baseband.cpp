#include "rf/synth/baseband.h"

#include "hal/board/boardId.h"
#include "hal/board/gpio.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "hal/power/supply.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/tables.h"
#include "platform/hw.h"
#include "platform/mutexLock.h"
#include "platform/osClock.h"
#include "platform/osMsg.h"
#include "rf/receiver/rxCurves.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/synth/bands.h"
#include "rf/synth/sequencer.h"
#include "rf/transmitter/txHardware.h"
#include "rf/transmitter/txKeying.h"
#include "settings/board.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t BLOCK = 0x80000C00;
constexpr uint32_t ALL_SOURCES = 0x1F;
constexpr uint32_t FULL_SCALE_MV = 3000;
constexpr uint32_t DAC_BOARD = 2;
constexpr uint32_t POLL_US = 1000;
constexpr uint32_t MOST_POLLS = 50;

constexpr RegisterField DAC_READY{7, 1, 31};
constexpr RegisterField DAC_WORD{7, 32, 0};
constexpr uint32_t DAC_WORD_BASE = 15u << 20 | 1u << 17 | 1u << 12;
constexpr RegisterField SYNTH_BUSY{10, 1, 30};
constexpr RegisterField SYNTH_WORD{10, 32, 0};

struct LevelRow {
    RfLevel level;
    uint32_t highest;
    uint32_t dacSelect;
};
constexpr LevelRow levels[] = {
    {RF_LEVEL_SIGNAL, 1023, 0}, {RF_LEVEL_FRONT_END, 255, 0}, {RF_LEVEL_GAIN, 255, 0},
    {RF_LEVEL_DAC_A, 1023, 2},  {RF_LEVEL_DAC_B, 1023, 3},
};
static_assert(table_IsIndexedBy(&LevelRow::level, levels));
constexpr uint32_t LEVELS = std::size(levels);

constinit struct {
    uint32_t requests;
    RfLinkMode linkMode;
    bool receiverIsOurs;
    uint32_t levels[LEVELS];
    KernelMutex dac;
    bool dacCreated;
    KernelInterrupt interrupt;
    bool interruptInstalled;
} self{};

uint32_t maskOf(RegisterField field) {
    return static_cast<uint32_t>((uint64_t{1} << field.width) - 1);
}

uint32_t addressOf(RegisterField field) { return BLOCK + sizeof(uint32_t) * field.reg; }

void writeDac(const LevelRow& row, uint32_t value) {
    {
        const InterruptLock lock;
        if (!self.dacCreated) cyg_mutex_init(&self.dac);
        self.dacCreated = true;
    }
    const MutexLock lock(self.dac);
    while (rf_ReadBasebandField(DAC_READY) == 0) {
    }
    rf_WriteBasebandRegMasked(DAC_WORD, DAC_WORD_BASE | row.dacSelect << 14 | value << 2);
}

using Handler = void (*)();

Handler receiverHandler() {
    switch (rf_ReadBasebandField(BB_RX_STATE)) {
        case RF_STATE_OFF:
            return rx_OnSequencerOff;
        case RF_STATE_ON:
        case RF_STATE_RELEASED:
            return rx_OnSequencerOn;
        case RF_STATE_READY:
            return rx_OnSequencerSettling;
    }
    return nullptr;
}

Handler transmitterHandler() {
    switch (rf_TxHardwareState()) {
        case RF_STATE_OFF:
            return rf_OnTxOff;
        case RF_STATE_ON:
            return rf_OnTxKeyed;
        case RF_STATE_READY:
        case RF_STATE_READY_AGAIN:
            return rf_OnTxPrepared;
        case RF_STATE_REFUSED:
            return rf_OnTxRefused;
        case RF_STATE_RELEASED: {
            const bool keyed =
                rf_ReadBasebandField(BB_TX_RELEASE) && rf_ReadBasebandField(BB_TX_MODE);
            return keyed ? rf_OnTxKeyed : rf_OnTxPrepared;
        }
    }
    return nullptr;
}

uint32_t onInterrupt(uint32_t vector, uintptr_t) {
    cyg_interrupt_mask(vector);
    cyg_interrupt_acknowledge(vector);
    return CYG_ISR_HANDLED | CYG_ISR_CALL_DSR;
}

void post(Handler handler) {
    if (handler != nullptr) osMsg_PostCall(TASK_ID_IO_HI, handler);
}

// Reading an event clears it, so the state is read after it: a change in between raises the next.
void serve(uint32_t vector, uint32_t, uintptr_t) {
    const PseudoTask identity(TASK_ID_RF);
    if (rf_ReadBasebandField(BB_RX_EVENT) != 0) post(receiverHandler());
    if (rf_ReadBasebandField(BB_TX_EVENT) != 0) post(transmitterHandler());
    cyg_interrupt_unmask(vector);
}

void checkStates() {
    if (Handler handler = receiverHandler()) handler();
    Handler handler = transmitterHandler();
    if (handler == rf_OnTxOff) handler = rf_OnTxFoundOff;
    if (handler != nullptr) handler();
}

void installInterrupt() {
    cyg_interrupt_create(VECTOR_BASEBAND, 0, onInterrupt, serve, &self.interrupt);
    cyg_interrupt_attach(&self.interrupt);
    self.interruptInstalled = true;
    rf_ReadBasebandField(BB_RX_EVENT);
    rf_ReadBasebandField(BB_TX_EVENT);
    rf_WriteBasebandRegMasked(BB_RX_SOURCES, ALL_SOURCES);
    rf_WriteBasebandRegMasked(BB_TX_SOURCES, ALL_SOURCES);
    cyg_interrupt_unmask(VECTOR_BASEBAND);
}

void removeInterrupt() {
    if (self.interruptInstalled) {
        rf_WriteBasebandRegMasked(BB_INTERRUPTS, 0);
        cyg_interrupt_mask(VECTOR_BASEBAND);
        cyg_interrupt_detach(&self.interrupt);
    }
    self.interruptInstalled = false;
}

uint32_t referenceClock() {
    if (!paramDb_IsLoaded(0) || paramDb_RecordCount(table_band) == 0) return 0;
    switch (paramDb_ReadField(band_crystalHz)) {
        case 50'000'000:
            return 1;
        case 52'000'000:
            return 2;
    }
    return 0;
}

void startReceiverBlock() {
    if (!rf_RxBlockInit()) sysErr_FatalStop();
    rf_WriteBasebandRegMasked(BB_RX_GAIN_BY_HAND, 0);
    rf_WriteBasebandRegMasked(BB_RX_SWITCH_15, 0);
    rf_WriteBasebandRegMasked(BB_RX_RUN, 0);
    rf_WriteBasebandRegMasked(BB_RX_BIT_1, 0);
}

// Both blocks belong to the radio's own machines again.
void enterNormalPath() {
    rf_WriteBasebandRegMasked(BB_SPECIAL_PATH, 0);
    rf_TxSetNormalPath();
    self.receiverIsOurs = true;
}

void enterSpecialPath(TxPathMode mode) {
    rf_TxSetSpecialPath();
    self.receiverIsOurs = false;
    rf_WriteBasebandRegMasked(BB_SPECIAL_PATH, 1);
    rf_WriteBasebandRegMasked(BB_SPECIAL_PATH_2, mode == TX_PATH_DSP_2);
}

bool isTxOffInTime() {
    uint8_t handle = TX_INHIBIT_NONE;
    if (rf_ClaimTxInhibit(&handle) == TX_INHIBIT_NONE) return false;
    bool off = rf_TxHardwareState() == RF_STATE_OFF;
    for (uint32_t poll = 0; !off && poll < MOST_POLLS; poll++) {
        osClock_BusyWaitUs(POLL_US);
        off = rf_TxHardwareState() == RF_STATE_OFF;
    }
    rf_ReleaseTxInhibit(&handle, false);
    return off;
}

RfStatus snapshot(uint8_t reg) {
    const auto bit = [reg](uint8_t place) { return rf_ReadBasebandField({reg, 1, place}) != 0; };
    return {.ready = bit(12), .locked = bit(4), .flag5 = bit(5), .flag6 = bit(6), .flag7 = bit(7)};
}

}  // namespace

uint32_t rf_ExtractField(uint32_t word, RegisterField field) {
    return word >> field.shift & maskOf(field);
}

uint32_t rf_InsertField(uint32_t word, RegisterField field, uint32_t value) {
    const uint32_t mask = maskOf(field);
    return (word & ~(mask << field.shift)) | (value & mask) << field.shift;
}

void rf_WriteBasebandRegMasked(RegisterField field, uint32_t value) {
    const InterruptLock lock;
    const uint32_t address = addressOf(field);
    hw_Write32(address, rf_InsertField(hw_Read32(address), field, value));
}

uint32_t rf_ReadBasebandField(RegisterField field) {
    return rf_ExtractField(hw_Read32(addressOf(field)), field);
}

void rf_ForceLine(RegisterField line, bool on) { rf_WriteBasebandRegMasked(line, on ? 1 : 2); }
bool rf_LineIsForcedOn(RegisterField line) { return rf_ReadBasebandField(line) == 1; }

RfStatus rf_SnapshotTxStatus() { return snapshot(BB_TX_STATE.reg); }
RfStatus rf_SnapshotRxStatus() { return snapshot(BB_RX_STATE.reg); }

void rf_SetHwRequestBits(uint32_t bits) {
    if (self.requests == 0) {
        dsp_Cmd35Value0();
        audioRoute_SelectNone();
    }
    const InterruptLock lock;
    self.requests |= bits;
}

void rf_ClearHwRequestBits(uint32_t bits) {
    bool last;
    {
        const InterruptLock lock;
        last = self.requests != 0 && (self.requests & ~bits) == 0;
        self.requests &= ~bits;
    }
    if (!last) return;
    switch (self.linkMode) {
        case RF_LINK_NONE:
            break;
        case RF_LINK_RECEIVE:
            audioRoute_SelectReceive();
            dsp_Cmd35Value1();
            break;
        case RF_LINK_TRANSMIT:
            audioRoute_SelectTransmit();
            dsp_Cmd35Value2();
            break;
    }
}

bool rf_IsHwRequestIdle() { return self.requests == 0; }
void rf_SetPeripheralLinkMode(RfLinkMode mode) { self.linkMode = mode; }

bool rf_SetTxPathMode(TxPathMode mode) {
    if (mode > TX_PATH_DSP_2 || !isTxOffInTime()) return false;
    if (mode == TX_PATH_NORMAL) {
        enterNormalPath();
    } else {
        enterSpecialPath(mode);
    }
    return true;
}

TxPathMode rf_GetTxPathMode() {
    if (rf_ReadBasebandField(BB_SPECIAL_PATH) == 0) return TX_PATH_NORMAL;
    return rf_ReadBasebandField(BB_SPECIAL_PATH_2) == 0 ? TX_PATH_DSP : TX_PATH_DSP_2;
}

bool rf_StartReceiver() {
    if (!self.receiverIsOurs) return false;
    rf_WriteBasebandRegMasked(BB_RX_START, 1);
    rf_WriteBasebandRegMasked(BB_RX_RUN, 1);
    return true;
}

bool rf_StopReceiver() {
    if (!self.receiverIsOurs) return false;
    rf_WriteBasebandRegMasked(BB_RX_RUN, 0);
    return true;
}

bool rf_BoardHasDac() { return hal_FamilyCode() == DAC_BOARD; }

RfLevelResult rf_SetLevelRaw(RfLevel level, uint32_t raw) {
    if (level >= LEVELS) return RF_LEVEL_HAS_NO_OUTPUT;
    const LevelRow& row = levels[level];
    if (raw > row.highest) return RF_LEVEL_IS_TOO_HIGH;
    if (level == RF_LEVEL_GAIN) {
        rf_WriteBasebandRegMasked(BB_RX_GAIN_LEVEL, raw);
    } else if (row.dacSelect != 0 && rf_BoardHasDac()) {
        writeDac(row, raw);
    } else {
        return RF_LEVEL_HAS_NO_OUTPUT;
    }
    self.levels[level] = raw;
    return RF_LEVEL_IS_SET;
}

uint32_t rf_GetLevelRaw(RfLevel level) {
    if (level == RF_LEVEL_GAIN) return rf_ReadBasebandField(BB_RX_GAIN_LEVEL);
    return level < LEVELS ? self.levels[level] : 0;
}

uint32_t rf_LevelRawToMillivolts(RfLevel level, uint32_t raw) {
    return level < LEVELS ? baseLib_UDivRound(raw * FULL_SCALE_MV, levels[level].highest) : 0;
}

uint32_t rf_LevelMillivoltsToRaw(RfLevel level, uint32_t millivolts) {
    return level < LEVELS ? baseLib_UDivRound(millivolts * levels[level].highest, FULL_SCALE_MV)
                          : 0;
}

RfLevelResult rf_SetLevelMillivolts(RfLevel level, uint32_t millivolts) {
    return rf_SetLevelRaw(level, rf_LevelMillivoltsToRaw(level, millivolts));
}

uint32_t rf_GetLevelMillivolts(RfLevel level) {
    return rf_LevelRawToMillivolts(level, rf_GetLevelRaw(level));
}

void rf_WriteSynthPort(uint8_t address, uint16_t data) {
    while (rf_ReadBasebandField(SYNTH_BUSY) != 0) {
    }
    rf_WriteBasebandRegMasked(SYNTH_WORD, static_cast<uint32_t>(address & 0x7F) << 16 | data);
}

void rf_PostStateCheck() { osMsg_Call<checkStates>(TASK_ID_IO_HI); }

void rf_BasebandPowerUp() {
    rf_WriteBasebandRegMasked(BB_ENABLE, 0);
    rf_SeqReset();
    if (auto result = rf_LoadDefaultHardwareTimers()) sysErr_FatalStop(result);
    rf_SynthStart();
    rf_SetupSampleClocks(rf_OscillatorCorrection(false, rf_SegmentLower(0)));
    rf_WriteBasebandRegMasked(BB_REFERENCE_CLOCK, referenceClock());
    startReceiverBlock();
    rf_WriteBasebandRegMasked(BB_RESTARTED, 0);
    rf_TxBlockInit();
    enterNormalPath();
    installInterrupt();
    rf_WriteBasebandRegMasked(BB_INTERRUPTS, 1);
    rf_WriteBasebandRegMasked(BB_ENABLE, 1);
}

void rf_BasebandPowerDown() {
    rf_WriteBasebandRegMasked(BB_ENABLE, 0);
    removeInterrupt();
    self.receiverIsOurs = false;
    rf_RxSlotFree(0);
    rf_RxSlotFree(1);
    rf_TxBlockOff();
    supply_ReleaseRf();
    gpio_PortBitClear(GPIO_RF_SWITCH);
    rf_SeqClearAllocation();
}
