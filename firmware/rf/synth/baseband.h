// The registers of the RF section, their interrupt, and who needs the section powered. The drivers
// of the RF section run in IO_HI; requests and levels may come from any task.
#pragma once
#include <cstdint>

struct RegisterField {
    uint8_t reg;
    uint8_t width;
    uint8_t shift;
};
uint32_t rf_ExtractField(uint32_t word, RegisterField field);
uint32_t rf_InsertField(uint32_t word, RegisterField field, uint32_t value);

// The only way to these registers: a field is written without disturbing its neighbours.
void rf_WriteBasebandRegMasked(RegisterField field, uint32_t value);
uint32_t rf_ReadBasebandField(RegisterField field);

// The block.
constexpr RegisterField BB_ENABLE{0, 1, 0};
constexpr RegisterField BB_INTERRUPTS{0, 1, 1};
constexpr RegisterField BB_SPECIAL_PATH{0, 1, 4};
constexpr RegisterField BB_SPECIAL_PATH_2{0, 1, 5};
constexpr RegisterField BB_RESTARTED{0, 1, 7};
constexpr RegisterField BB_HIGHER_IF{0, 1, 8};  // 45.1 MHz, else 21.4
constexpr RegisterField BB_RX_SETTING{0, 4, 12};
constexpr RegisterField BB_TEST_30{0, 1, 30};
constexpr RegisterField BB_TEST_31{0, 1, 31};
constexpr RegisterField BB_TX_SOURCES{8, 32, 0};
constexpr RegisterField BB_RX_SOURCES{9, 32, 0};

// The transmitter.
constexpr RegisterField BB_TX_RELEASE{1, 1, 0};
constexpr RegisterField BB_TX_OFF{1, 1, 1};
constexpr RegisterField BB_TX_MODE{1, 1, 2};
constexpr RegisterField BB_TX_RUN{1, 1, 3};
constexpr RegisterField BB_TX_SLOT{1, 3, 4};
constexpr RegisterField BB_TX_START{1, 1, 8};
constexpr RegisterField BB_TX_POWER_UPDATE{1, 1, 9};
constexpr RegisterField BB_TX_RAMP_UPDATE{1, 1, 10};
constexpr RegisterField BB_TX_ENABLE_LINE{1, 2, 28};
constexpr RegisterField BB_TX_INHIBIT_LINE{1, 2, 30};
constexpr RegisterField BB_TX_STATE{2, 3, 0};
constexpr RegisterField BB_TX_LOCKED{2, 1, 4};
constexpr RegisterField BB_TX_STATUS_5{2, 1, 5};
constexpr RegisterField BB_TX_STATUS_6{2, 1, 6};
constexpr RegisterField BB_TX_EVENT{3, 32, 0};

// The receiver.
constexpr RegisterField BB_RX_BIT_1{4, 1, 1};
constexpr RegisterField BB_RX_RUN{4, 1, 3};
constexpr RegisterField BB_RX_SLOT{4, 3, 4};
constexpr RegisterField BB_RX_START{4, 1, 8};
constexpr RegisterField BB_RX_UPDATE{4, 1, 9};  // takes over what changed in the active bank
constexpr RegisterField BB_RX_GAIN_BY_HAND{4, 1, 12};
constexpr RegisterField BB_RX_ATTENUATOR{4, 1, 13};
constexpr RegisterField BB_RX_SWITCH_15{4, 1, 15};
constexpr RegisterField BB_RX_GAIN_LEVEL{4, 8, 16};
constexpr RegisterField BB_RX_CONVERTER_OFF{4, 1, 24};
constexpr RegisterField BB_RX_GAIN_MODE_ON{4, 1, 25};
constexpr RegisterField BB_RX_GAIN_MODE{4, 2, 26};
constexpr RegisterField BB_RX_ENABLE_LINE{4, 2, 28};
constexpr RegisterField BB_RX_STATE{5, 3, 0};
constexpr RegisterField BB_RX_LOCKED{5, 1, 4};
constexpr RegisterField BB_RX_STATUS_5{5, 1, 5};
constexpr RegisterField BB_RX_STATUS_6{5, 1, 6};
constexpr RegisterField BB_RX_STATUS_7{5, 1, 7};
constexpr RegisterField BB_RX_EVENT{6, 32, 0};

// Oscillator, clocks, modulation.
constexpr RegisterField BB_REFERENCE_VALUE{11, 8, 0};
constexpr RegisterField BB_REFERENCE_BY_HAND{11, 1, 8};
constexpr RegisterField BB_REFERENCE_CLOCK{11, 2, 12};
constexpr RegisterField BB_CLOCK_CORRECTION{11, 8, 16};
constexpr RegisterField BB_REFERENCE_WORD{12, 32, 0};
constexpr RegisterField BB_MODULATION_A{13, 16, 0};
constexpr RegisterField BB_MODULATION_B{13, 16, 16};
constexpr RegisterField BB_SAMPLE_CLOCK_A{14, 32, 0};
constexpr RegisterField BB_SAMPLE_CLOCK_B{15, 32, 0};

// A line that the sequencer drives, forced on or off for a test.
void rf_ForceLine(RegisterField line, bool on);
bool rf_LineIsForcedOn(RegisterField line);

// What the sequencer reports as the state of transmitter or receiver.
enum RfState : uint32_t {
    RF_STATE_OFF = 1,
    RF_STATE_ON = 2,
    RF_STATE_READY = 3,    // transmitter prepared, receiver settling
    RF_STATE_REFUSED = 4,  // the start has ended without a result
    RF_STATE_RELEASED = 5,
    RF_STATE_READY_AGAIN = 6,
};

struct RfStatus {
    bool ready;
    bool locked;
    bool flag5;
    bool flag6;
    bool flag7;
};
RfStatus rf_SnapshotTxStatus();
RfStatus rf_SnapshotRxStatus();

// Reasons to keep the section powered: the first one powers it up, the last release down.
enum RfHwRequest : uint32_t {
    RF_REQUEST_SWITCHING = 1,
    RF_REQUEST_OUT_OF_LOCK = 2,
    RF_REQUEST_NO_CHANNEL = 4,
};
void rf_SetHwRequestBits(uint32_t bits);
void rf_ClearHwRequestBits(uint32_t bits);
bool rf_IsHwRequestIdle();

// What the DSP serves when the last request is released.
enum RfLinkMode : uint32_t { RF_LINK_NONE, RF_LINK_RECEIVE, RF_LINK_TRANSMIT };
void rf_SetPeripheralLinkMode(RfLinkMode mode);

// Who has the transmitter: the keying machine, or the DSP.
enum TxPathMode : uint32_t { TX_PATH_NORMAL, TX_PATH_DSP, TX_PATH_DSP_2 };
[[nodiscard]] bool rf_SetTxPathMode(TxPathMode mode);  // waits until the transmitter is off
TxPathMode rf_GetTxPathMode();

// False: the receiver isn't ours, the DSP has it or the section is off.
[[nodiscard]] bool rf_StartReceiver();
[[nodiscard]] bool rf_StopReceiver();

// Analog levels. 3000 mV are full scale.
enum RfLevel : uint32_t {
    RF_LEVEL_SIGNAL,     // no output on this board
    RF_LEVEL_FRONT_END,  // likewise
    RF_LEVEL_GAIN,
    RF_LEVEL_DAC_A,  // the two DACs: on boards that have them
    RF_LEVEL_DAC_B,
};
enum RfLevelResult : uint32_t { RF_LEVEL_IS_SET, RF_LEVEL_HAS_NO_OUTPUT, RF_LEVEL_IS_TOO_HIGH };
RfLevelResult rf_SetLevelRaw(RfLevel level, uint32_t raw);
uint32_t rf_GetLevelRaw(RfLevel level);
RfLevelResult rf_SetLevelMillivolts(RfLevel level, uint32_t millivolts);
uint32_t rf_GetLevelMillivolts(RfLevel level);
uint32_t rf_LevelRawToMillivolts(RfLevel level, uint32_t raw);  // 0: no such level
uint32_t rf_LevelMillivoltsToRaw(RfLevel level, uint32_t millivolts);
bool rf_BoardHasDac();

void rf_WriteSynthPort(uint8_t address, uint16_t data);

// For somebody who has waited too long for a report of the sequencer: acts on the state that it is
// in.
void rf_PostStateCheck();

void rf_BasebandPowerUp();
void rf_BasebandPowerDown();
