#include "hal/controls/lcd.h"

#include <cstring>

#include "cp/task/cpMessages.h"
#include "hal/board/spi.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/mutexLock.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t ROWS = 60;
constexpr int8_t HIGHEST_CONTRAST = 53;
constexpr int8_t LOWEST_CONTRAST = 23;
constexpr uint32_t REFRESH_MS = 5000;
constexpr uint32_t RESET_US = 1000;

// The controller's commands.
constexpr uint8_t initialisation[] = {0x40, 0xB0, 0x10, 0x00, 0xA1, 0xC0, 0xA2, 0x2F, 0x24};
enum Command : uint8_t {
    LCD_COLUMN_LOW = 0x00,
    LCD_COLUMN_HIGH = 0x10,
    LCD_FIRST_LINE = 0x40,
    LCD_CONTRAST = 0x81,  // the value follows
    LCD_OFF = 0xAE,
    LCD_ON = 0xAF,
    LCD_PAGE = 0xB0,
    LCD_NOTHING = 0xE3,
};
constexpr uint8_t CONTRAST_MASK = 0x3F;

// Test patterns: two alternating bytes, or one of these.
enum Pattern : int32_t {
    PATTERN_ANIMATION = 1,
    PATTERN_DIAGONALS = 10,
    PATTERN_OF_CP = 11,
    PATTERN_COUNT,
};
constexpr uint8_t fills[PATTERN_DIAGONALS][2] = {
    {0x00, 0x00}, {},           {0x00, 0x00}, {0xFF, 0xFF}, {0xFF, 0x00},
    {0x00, 0xFF}, {0x55, 0x55}, {0xAA, 0xAA}, {0x55, 0xAA}, {0xAA, 0x55},
};
constexpr uint32_t ANIMATION_MS = 100;
constexpr uint32_t ANIMATION_STEPS = 32;

struct TestScreen {
    DisplayFrame frame;
};

constinit struct {
    bool attached;
    KernelMutex mutex;  // also the controller's lock on its bus
    int8_t contrast;
    SoftTimer* refresh;  // none: the display is off

    TestScreen* test;
    SoftTimer* animation;
    uint32_t phase;
} self{};

void sendCommand(uint8_t command) { spi_Transfer(&command, nullptr, 1, SPI_DISPLAY_COMMAND); }

void sendContrast(int8_t value) {
    sendCommand(LCD_CONTRAST);
    sendCommand(static_cast<uint8_t>(value) & CONTRAST_MASK);
}

void initialise() {
    for (uint8_t command : initialisation) sendCommand(command);
    sendContrast(self.contrast);
    sendCommand(LCD_ON);
    sendCommand(LCD_NOTHING);
}

// Repairs what interference has done to the controller's registers.
void refresh() {
    const MutexLock lock(self.mutex);
    if (self.refresh != nullptr) initialise();
}

void onRefreshDue() { osMsg_Call<refresh>(TASK_ID_UIMMI_ENGINE); }

void drawDiagonals(DisplayFrame& frame) {
    memset(frame, 0, sizeof frame);
    constexpr uint32_t lastPage = (ROWS - 1) / 8;
    for (uint32_t column = 0; column < DISPLAY_COLUMNS; column++) {
        frame[0][column] |= 1;
        frame[lastPage][column] |= 1u << (ROWS - 1) % 8;
    }
    for (auto& page : frame) page[0] = page[DISPLAY_COLUMNS - 1] = 0xFF;
    for (uint32_t column = 0; column < DISPLAY_COLUMNS; column++) {
        constexpr uint32_t slope = (1000 * ROWS - 1000) / (DISPLAY_COLUMNS - 1);
        const uint32_t row = (slope * column + 500) / 1000;
        const uint8_t bit = static_cast<uint8_t>(1u << row % 8);
        frame[row / 8][column] |= bit;
        frame[row / 8][DISPLAY_COLUMNS - 1 - column] |= bit;
    }
}

// A chequerboard of 16 x 16 dots that moves to the left.
void animate() {
    if (self.animation == nullptr) return;
    for (uint32_t page = 0; page < DISPLAY_PAGES; page++) {
        for (uint32_t column = 0; column < DISPLAY_COLUMNS; column++) {
            const bool dark = ((column + self.phase) / 16 + page / 2) % 2 == 0;
            self.test->frame[page][column] = dark ? 0xFF : 0x00;
        }
    }
    self.phase = (self.phase + 1) % ANIMATION_STEPS;
    display_Draw(self.test->frame);
}

void onAnimationDue() { osMsg_Call<animate>(TASK_ID_PERS); }

bool isOneValue(const SidataContainer& values, int32_t low, int32_t high) {
    return sidata_HasFlavour(values, sidata_FLAVOUR_INT_32S) && sidata_SignedCount(values) == 1 &&
           sidata_SignedInRange(values, 0, low, high);
}

}  // namespace

void display_Attach() {
    if (self.attached) sysErr_FatalStop();
    self.attached = true;
    cyg_mutex_init(&self.mutex);
    const MutexLock lock(self.mutex);
    spi_SetDeviceLock(SPI_DISPLAY_COMMAND, &self.mutex);
    spi_SetDeviceLock(SPI_DISPLAY_DATA, &self.mutex);
    spi_SetDeviceLock(SPI_DISPLAY_RESET, &self.mutex);
    SpiDevice* reset = spi_Begin(SPI_DISPLAY_RESET);
    osClock_BusyWaitUs(RESET_US);
    spi_End(reset);
}

void display_On() {
    const MutexLock lock(self.mutex);
    if (self.refresh == nullptr) {
        self.refresh = osTimer_CreateFunction(onRefreshDue);
        osTimer_StartPeriodic(self.refresh, REFRESH_MS);
    }
    initialise();
}

void display_Off() {
    const MutexLock lock(self.mutex);
    if (self.refresh != nullptr) osTimer_Delete(&self.refresh);
    sendCommand(LCD_OFF);
}

void display_Draw(const DisplayFrame& frame) {
    const MutexLock lock(self.mutex);
    for (uint32_t page = 0; page < DISPLAY_PAGES; page++) {
        sendCommand(LCD_COLUMN_HIGH);
        sendCommand(LCD_COLUMN_LOW);
        sendCommand(static_cast<uint8_t>(LCD_PAGE | page));
        sendCommand(LCD_FIRST_LINE);
        spi_Transfer(frame[page], nullptr, DISPLAY_COLUMNS, SPI_DISPLAY_DATA);
    }
}

void display_SetContrast(int8_t value) {
    const MutexLock lock(self.mutex);
    self.contrast = value;
    sendContrast(value);
}

int8_t display_ContrastMax() { return HIGHEST_CONTRAST; }
int8_t display_ContrastMin() { return LOWEST_CONTRAST; }

void display_Describe(DisplayDescription* description) {
    *description = {DISPLAY_COLUMNS, ROWS, 252, 252, 1};
}

void hal_TestCmd1C(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_BAD_PARAMETER;
    if (!isOneValue(command.parameters, 0, PATTERN_COUNT - 1)) return;
    result.status = TEST_STATUS_OK;
    const int32_t pattern = sidata_GetSigned(command.parameters, 0);
    if (self.test == nullptr) self.test = osHeap_New<TestScreen>();
    if (self.animation != nullptr) osTimer_Delete(&self.animation);

    DisplayFrame& frame = self.test->frame;
    switch (pattern) {
        case PATTERN_ANIMATION:
            self.animation = osTimer_CreateFunction(onAnimationDue);
            osTimer_StartPeriodic(self.animation, ANIMATION_MS);
            onAnimationDue();
            return;
        case PATTERN_DIAGONALS:
            drawDiagonals(frame);
            break;
        case PATTERN_OF_CP:
            osMsg_SendEvent(TASK_ID_CP, CP_MSG_BOARD_TEST);
            break;
        default:
            for (auto& page : frame) {
                for (uint32_t i = 0; i < DISPLAY_COLUMNS; i++) page[i] = fills[pattern][i % 2];
            }
    }
    display_Draw(frame);
}

void hal_TestCmdFC(const TestCommandBlock& command, TestCommandResult& result) {
    const bool fits = isOneValue(command.parameters, LOWEST_CONTRAST, HIGHEST_CONTRAST);
    result.status = fits ? TEST_STATUS_OK : TEST_STATUS_BAD_PARAMETER;
    if (fits) display_SetContrast(static_cast<int8_t>(sidata_GetSigned(command.parameters, 0)));
}

void hal_TestCmdF1(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& values = command.parameters;
    uint32_t byte;  // a second value is for other controllers
    if (sidata_HasFlavour(values, sidata_FLAVOUR_INT_32U) && sidata_UnsignedCount(values) == 2) {
        byte = sidata_GetUnsigned(values, 0);
    } else if (sidata_HasFlavour(values, sidata_FLAVOUR_INT_32S) &&
               sidata_SignedCount(values) == 2) {
        byte = static_cast<uint32_t>(sidata_GetSigned(values, 0));
    } else {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    result.status = TEST_STATUS_OK;
    const MutexLock lock(self.mutex);
    sendCommand(static_cast<uint8_t>(byte));
}
