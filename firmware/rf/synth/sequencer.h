// The sequencer's banks. Bank 0 holds settings for all, the others a whole image of how to receive
// or transmit, or a ramp. An image is written into an idle bank, then the sequencer is sent there:
// a running receiver or transmitter never sees half of one. In IO_HI.
#pragma once
#include <cstdint>

#include "rf/synth/baseband.h"
#include "rf/synth/synthesizer.h"

struct ParamImage {
    uint32_t words[16];
};

// Fields of an image that change while it is in use.
constexpr RegisterField IMAGE_TX_VALUE_A{12, 8, 0};
constexpr RegisterField IMAGE_TX_VALUE_B{12, 8, 8};
constexpr RegisterField IMAGE_TX_TARGET{12, 10, 16};
constexpr RegisterField IMAGE_TX_RAMP{12, 4, 28};
constexpr RegisterField IMAGE_TX_LEVEL{13, 8, 0};
constexpr RegisterField IMAGE_TX_FIXED{14, 8, 0};
constexpr RegisterField IMAGE_TX_DRIVE{14, 8, 8};
constexpr RegisterField IMAGE_RX_COMMON{13, 8, 0};
constexpr RegisterField IMAGE_RX_LEVEL{14, 8, 0};
constexpr RegisterField IMAGE_RX_SWITCH_1{14, 1, 16};
constexpr RegisterField IMAGE_HIGH_SIDE{14, 1, 17};
constexpr RegisterField IMAGE_RX_SWITCH_2{14, 1, 18};
constexpr RegisterField IMAGE_RX_SWITCH_3{14, 1, 19};
constexpr RegisterField IMAGE_TRANSMITS{15, 1, 21};
constexpr RegisterField IMAGE_KIND{15, 2, 22};
constexpr RegisterField IMAGE_STATE{15, 8, 24};

enum ImageKind : uint32_t { IMAGE_RECEIVE = 1, IMAGE_TRANSMIT = 2 };
enum ImageState : uint32_t { IMAGE_COMPLETE = 0x2A, IMAGE_IN_WORK = 0xF0 };

void rf_ImageWriteField(ParamImage* image, RegisterField field, uint32_t value);
void rf_BuildSynthImage(const SynthRecord& record, ParamImage* image);

// Banks 1 to 15, for those who ask.
constexpr uint8_t NO_BANK = 255;
void rf_SeqReset();
void rf_SeqClearAllocation();
uint8_t rf_SeqAllocBank();
void rf_SeqFreeBank(uint8_t bank);
[[nodiscard]] bool rf_SeqWriteBankReg(uint8_t bank, uint8_t reg, uint32_t value);
[[nodiscard]] bool rf_SeqWriteBank0Reg(uint8_t reg, uint32_t value);
[[nodiscard]] bool rf_SeqReadBankField(uint8_t bank, RegisterField field, uint32_t* value);
[[nodiscard]] bool rf_SeqWriteBankField(uint8_t bank, RegisterField field, uint32_t value);

// Banks of 64 bytes, by a handle from 1 to 7; 0: no bank is free.
using SeqBytes = uint8_t[64];
void rf_SeqHandlesInit();
uint8_t rf_SeqHandleCreate(const SeqBytes& bytes);
[[nodiscard]] bool rf_SeqHandleUpdate(uint8_t handle, const SeqBytes& bytes);
uint8_t rf_SeqHandleBank(uint8_t handle);
void rf_SeqHandleRelease(uint8_t handle);
void rf_SeqHandlesReleaseAll();

// Two slots for each direction, of which one is in use. False: a bank is missing.
[[nodiscard]] bool rf_RxSlotsInit();
[[nodiscard]] bool rf_TxSlotsInit();
[[nodiscard]] bool rf_RxSlotAlloc(uint8_t slot);  // 0 to 7
[[nodiscard]] bool rf_TxSlotAlloc(uint8_t slot);
void rf_RxSlotFree(uint8_t slot);
void rf_TxSlotFree(uint8_t slot);
[[nodiscard]] bool rf_RxImageApply(const ParamImage& image);
[[nodiscard]] bool rf_TxImageApply(const ParamImage& image);
// In the bank that is in use and in the image behind it.
[[nodiscard]] bool rf_RxImageWriteLive(ParamImage* image, RegisterField field, uint32_t value);
[[nodiscard]] bool rf_TxImageWriteLive(ParamImage* image, RegisterField field, uint32_t value);
