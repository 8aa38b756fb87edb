// Between the user interface and the LCD (dispHal_): frame, contrast in percent, backlight. The
// UIMMI_ENGINE task owns it.
#pragma once
#include <cstdint>

#include "hal/controls/lcd.h"
#include "platform/osMsg.h"

// To UIMMI_ENGINE after a step of the contrast.
struct DisplayContrastNotice : TaskMessageBody {
    static constexpr uint16_t ID = 0x8405;
    uint8_t changed;  // 0: it was at its limit
    uint8_t unused[3];
};
static_assert(sizeof(DisplayContrastNotice) == 12);

struct DisplayHalDescription {
    uint16_t columns;
    uint16_t rows;
    uint16_t word3;
    uint16_t word4;
    uint32_t kind;
    uint8_t zero;
    uint8_t hasBacklight;
    uint8_t contrastRange;
    uint8_t word5;
};

void dispHal_Start();
void dispHal_SetFrame(const DisplayFrame* frame);
void dispHal_ClearFrame();  // switches the display off
void dispHal_Flush();
void dispHal_Resume(uint8_t contrastPercent);

constexpr uint8_t DISPLAY_CONTRAST_DEFAULT = 255;  // the personality's
void dispHal_InitContrast(uint8_t percent);
void dispHal_LoadContrast(uint8_t percent);
void dispHal_ApplyContrast();
uint8_t dispHal_Contrast();  // the controller's value, as it is kept
enum ContrastStep : uint32_t { CONTRAST_UP = 0, CONTRAST_DOWN = 1, CONTRAST_RELOAD = 3 };
void dispHal_StepContrast(ContrastStep step);

void dispHal_Describe(DisplayHalDescription* description);
void dispHal_SetBacklight(bool on);
