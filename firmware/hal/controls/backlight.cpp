#include "hal/controls/backlight.h"

#include <algorithm>
#include <cstring>

#include "hal/board/boardId.h"
#include "hal/board/boardPorts.h"
#include "platform/kernel.h"
#include "platform/sysErr.h"
#include "settings/screens.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint8_t MIDDLE_PERCENT = 50;
constexpr uint32_t MIDDLE_CONTRAST = 31;

constinit struct {
    const DisplayFrame* frame;
    uint8_t contrast;  // the controller's value
    uint8_t configuredPercent;
} self{};

uint32_t contrastOf(uint32_t percent) {
    const uint32_t lowest = static_cast<uint32_t>(display_ContrastMin());
    const uint32_t highest = static_cast<uint32_t>(display_ContrastMax());
    if (percent <= MIDDLE_PERCENT) {
        return lowest + percent * (MIDDLE_CONTRAST - lowest) / MIDDLE_PERCENT;
    }
    return MIDDLE_CONTRAST + (percent - MIDDLE_PERCENT) * (highest - MIDDLE_CONTRAST) / 50;
}

// The user interface learns whether the step had an effect.
void stepTo(int contrast) {
    const int lowest = display_ContrastMin();
    const int highest = display_ContrastMax();
    const bool fits = contrast >= lowest && contrast <= highest;
    self.contrast = static_cast<uint8_t>(std::clamp(contrast, lowest, highest));
    if (fits) dispHal_ApplyContrast();
    osMsg_Send(TASK_ID_UIMMI_ENGINE, DisplayContrastNotice{.changed = fits});
}

}  // namespace

void dispHal_Start() { display_Attach(); }

void dispHal_SetFrame(const DisplayFrame* frame) {
    if (frame == nullptr) sysErr_FatalStop();
    self.frame = frame;
}

void dispHal_ClearFrame() {
    self.frame = nullptr;
    display_Off();
}

void dispHal_Flush() {
    if (self.frame != nullptr) display_Draw(*self.frame);
}

void dispHal_Resume(uint8_t contrastPercent) {
    dispHal_InitContrast(contrastPercent);
    display_On();
}

void dispHal_InitContrast(uint8_t percent) {
    dispHal_LoadContrast(percent);
    dispHal_ApplyContrast();
}

void dispHal_LoadContrast(uint8_t percent) {
    uint8_t kept;
    if (persStore_ReadItem(PERS_ITEM_DISPLAY_CONTRAST, &kept, sizeof kept)) {
        self.contrast = kept;
        return;
    }
    if (percent == DISPLAY_CONTRAST_DEFAULT) {
        percent = MIDDLE_PERCENT;
        if (paramDb_IsLoaded(2)) {
            percent = static_cast<uint8_t>(paramDb_ReadField(display_contrast));
        }
    }
    self.configuredPercent = percent;
    self.contrast = static_cast<uint8_t>(contrastOf(percent > 100 ? 100 : percent));
}

void dispHal_ApplyContrast() {
    const int8_t wanted = static_cast<int8_t>(self.contrast);
    display_SetContrast(std::clamp(wanted, display_ContrastMin(), display_ContrastMax()));
}

uint8_t dispHal_Contrast() { return self.contrast; }

void dispHal_StepContrast(ContrastStep step) {
    switch (step) {
        case CONTRAST_UP:
            stepTo(self.contrast + 1);
            break;
        case CONTRAST_DOWN:
            stepTo(self.contrast - 1);
            break;
        case CONTRAST_RELOAD:
            dispHal_InitContrast(self.configuredPercent);
            break;
    }
}

void dispHal_Describe(DisplayHalDescription* description) {
    *description = {.hasBacklight = portOut_HasBacklight()};
    if (!hal_HasDisplay()) return;
    DisplayDescription display;
    display_Describe(&display);
    description->columns = static_cast<uint16_t>(display.columns);
    description->rows = static_cast<uint16_t>(display.rows);
    description->word3 = static_cast<uint16_t>(display.word3);
    description->word4 = static_cast<uint16_t>(display.word4);
    description->kind = display.word5 > 1 ? 2 : 1;
    description->contrastRange =
        static_cast<uint8_t>(display_ContrastMax() - display_ContrastMin());
    description->word5 = static_cast<uint8_t>(display.word5);
}

void dispHal_SetBacklight(bool on) {
    if (on) {
        portOut_BacklightOn();
    } else {
        portOut_BacklightOff();
    }
}
