#include "ui/window/surface.h"

#include <algorithm>
#include <cstring>

#include "hal/controls/backlight.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/kernel.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "storage/config/persStore.h"
#include "ui/engine/plainRadio.h"
#include "ui/engine/uiSignals.h"
#include "ui/window/displayProfile.h"

namespace {

constexpr uint32_t FRAME_MS = 200;
constexpr uint32_t LIGHT_MS = 10'000;
constexpr uint32_t NO_SWITCH = 2;

struct KeptLook {
    Be32 upsideDown;
    Be32 scheme;
};
static_assert(sizeof(KeptLook) == 8);

struct Canvas {
    size_t (*bytes)();
    void (*pixel)(PwColour colour, int x, int y);
    uint8_t cleared;
    uint8_t filled;
};

constinit struct {
    DisplayRecord display{.type = SCHEME_PLAIN};
    const Canvas* canvas;
    bool active;
    bool mirrored;
    bool upsideDown;
    ColourScheme keptScheme;
    SoftTimer* frameTimer;
    SoftTimer* lightTimer;
} self{};

// --- The three pixel formats

size_t pixelCount() { return size_t{self.display.width} * self.display.height; }

size_t pixelIndex(int x, int y, bool backwards) {
    const size_t index = static_cast<size_t>(y * self.display.width + x);
    return backwards ? pixelCount() - 1 - index : index;
}

void pixel16(PwColour colour, int x, int y) {
    reinterpret_cast<uint16_t*>(self.display.frame)[pixelIndex(x, y, self.mirrored)] =
        static_cast<uint16_t>(colour.red >> 3 << 11 | colour.green >> 2 << 5 | colour.blue >> 3);
}

void pixel4(PwColour colour, int x, int y) {
    const size_t index = pixelIndex(x, y, !self.mirrored);  // this panel is mounted the other way
    const unsigned shift = index % 2 == 0 ? 4 : 0;
    uint8_t& pair = self.display.frame[index / 2];
    pair = static_cast<uint8_t>((pair & ~(0x0F << shift)) | disp_PaletteIndex(colour) << shift);
}

// Rows y to y + rows - 1 of a column; they lie in one page.
void column1(PwColour colour, int x, int y, int rows) {
    uint8_t& byte = self.display.frame[y / 8 * self.display.width + x];
    const unsigned mask = ((1u << rows) - 1) << y % 8;
    byte = static_cast<uint8_t>(colour.red == 0 ? byte | mask : byte & ~mask);
}

void fill1(PwColour colour, int x, int y, int width, int height) {
    if (self.mirrored) {
        x = self.display.width - x - width;
        y = self.display.height - y - height;
    }
    for (int top = y, rows; top < y + height; top += rows) {
        rows = std::min(8 - top % 8, y + height - top);
        for (int at = x; at < x + width; at++) column1(colour, at, top, rows);
    }
}

constexpr Canvas canvas16 = {
    .bytes = [] { return pixelCount() * 2; }, .pixel = pixel16, .cleared = 0xFF, .filled = 0x00};
constexpr Canvas canvas4 = {.bytes = [] { return (pixelCount() + 1) / 2; },
                            .pixel = pixel4,
                            .cleared = 0x00,
                            .filled = 0x11};
constexpr Canvas canvas1 = {
    .bytes = [] { return size_t{self.display.width} * self.display.byteRows; },
    .pixel = [](PwColour colour, int x, int y) { fill1(colour, x, y, 1, 1); },
    .cleared = 0x00,
    .filled = 0xFF};

void fillRect(const PwGc& gc, int x, int y, int width, int height) {
    if (self.canvas == nullptr) return;
    if (self.canvas == &canvas1) return fill1(gc.colour, x, y, width, height);
    for (int row = y; row < y + height; row++) {
        for (int at = x; at < x + width; at++) self.canvas->pixel(gc.colour, at, row);
    }
}

void pixel(const PwGc& gc, int x, int y) {
    if (self.canvas != nullptr) self.canvas->pixel(gc.colour, x, y);
}

void pattern8(const PwGc& gc, int x, int y, uint8_t bits) {
    for (int i = 0; i < 8; i++) {
        if (bits & 0x80 >> i) pixel(gc, x + i, y);
    }
}

void hLine(const PwGc& gc, int x0, int y, int x1) { fillRect(gc, x0, y, x1 - x0 + 1, 1); }
void vLine(const PwGc& gc, int x, int y0, int y1) { fillRect(gc, x, y0, 1, y1 - y0 + 1); }

// --- The driver

DisplayRecord describeDisplay() {
    DisplayHalDescription description;
    dispHal_Describe(&description);
    return {.mode = static_cast<DisplayMode>(description.kind),
            .width = description.columns,
            .byteRows = static_cast<uint16_t>((description.rows + 7) / 8),
            .height = description.rows,
            .bitsPerPixel = description.word5};
}

// The board has a controller for the monochrome format alone.
void disp_UseFrameBuffer() {
    if (self.canvas != &canvas1 || canvas1.bytes() != sizeof(DisplayFrame)) return;
    dispHal_SetFrame(reinterpret_cast<const DisplayFrame*>(self.display.frame));
    dispHal_Resume(DISPLAY_CONTRAST_DEFAULT);
    disp_LightUp();
}

void onFrameDue() { osMsg_SendEvent(TASK_ID_UIMMI_ENGINE, SIGNAL_REPAINT); }

void dim() {
    const bool litAgain = self.lightTimer != nullptr && osTimer_IsRunning(self.lightTimer);
    if (!litAgain && disp_GetBacklightMode() == BACKLIGHT_TIMED) dispHal_SetBacklight(false);
}

void onLightDue() { osMsg_Call<dim>(TASK_ID_UIMMI_ENGINE); }

// --- What is kept

template <class T>
void keep(PersItem item, const T& value) {
    persStore_SaveItem(item, &value, sizeof value);
}

void keepLook() { keep(PERS_ITEM_SCREEN_LOOK, KeptLook{self.upsideDown, self.keptScheme}); }

}  // namespace

void disp_SetUpSurface() {
    if (self.display.frame != nullptr) return;
    DisplayRecord display = describeDisplay();
    if (display.mode == DISPLAY_MODE_NONE) display = describeDisplay();
    if (display.mode == DISPLAY_MODE_NONE) sysErr_Record(168);
    disp_SetUpSurfaceFor(display);
}

void disp_SetUpSurfaceFor(const DisplayRecord& display) {
    if (self.display.frame != nullptr) sysErr_FatalStop();
    if (self.frameTimer == nullptr) self.frameTimer = osTimer_CreateFunction(onFrameDue);
    self.mirrored = false;
    self.active = true;
    const ColourScheme type = self.display.type;
    self.display = display;
    self.display.type = type;
    if (display.width == 0) sysErr_Record(173);
    if (display.byteRows == 0) sysErr_Record(174);
    if (display.height == 0) sysErr_Record(175);

    const Canvas* canvas = &canvas1;
    if (disp_DisplayModeIs2()) canvas = display.bitsPerPixel == 16 ? &canvas16 : &canvas4;
    if (canvas->bytes() == 0) return;  // a radio works without its display, too
    self.canvas = canvas;
    self.display.frame = static_cast<uint8_t*>(osHeap_Alloc(canvas->bytes()));
    disp_ClearSurface(false);
    disp_UseFrameBuffer();
}

void disp_TearDownSurface() {
    if (!self.active) return;
    self.active = false;
    dispHal_SetBacklight(false);
    disp_ClearSurface(false);
    dispHal_Flush();
    dispHal_ClearFrame();
    osTimer_Delete(&self.frameTimer);
    if (self.lightTimer != nullptr) osTimer_Delete(&self.lightTimer);
    if (self.display.frame != nullptr) osHeap_Free(self.display.frame);
    self.display.frame = nullptr;
    self.canvas = nullptr;
}

const DisplayRecord& disp_Record() { return self.display; }

void disp_ClearSurface(bool fill) {
    if (self.canvas == nullptr) return;
    const uint8_t byte = fill ? self.canvas->filled : self.canvas->cleared;
    memset(self.display.frame, byte, self.canvas->bytes());
}

void disp_FillDrawingOps(PwDrawOps* ops) {
    *ops = {
        .pixel = pixel, .pattern8 = pattern8, .hLine = hLine, .vLine = vLine, .fillRect = fillRect};
}

void disp_FlushFrame() { dispHal_Flush(); }

bool disp_HasDisplay() { return self.display.mode != DISPLAY_MODE_NONE; }
bool disp_DisplayModeIs2() { return self.display.mode == DISPLAY_MODE_COLOUR; }

ColourScheme disp_GetDisplayType() {
    return disp_DisplayModeIs2() ? self.display.type : SCHEME_PLAIN;
}

void disp_SetColourScheme(ColourScheme scheme) {
    if (!disp_DisplayModeIs2()) return;
    self.display.type = self.keptScheme = scheme == SCHEME_DEFAULT ? SCHEME_DARK : scheme;
    keepLook();
}

void disp_SetOrientation(bool upsideDown) {
    if (upsideDown == self.upsideDown) return;
    self.upsideDown = self.mirrored = upsideDown;
    keepLook();
}

void screen_OnSignal805C() { disp_SetOrientation(!self.upsideDown); }

void disp_LoadSettings() {
    KeptLook kept;
    if (!persStore_ReadItem(PERS_ITEM_SCREEN_LOOK, &kept, sizeof kept)) kept = {};
    self.upsideDown = kept.upsideDown != 0;
    uint32_t switchState = uiSvc_GetKeyItemStateA();  // of a switch that turns the display over
    if (switchState == NO_SWITCH) switchState = uiSvc_GetKeyItemStateB();
    if (switchState != NO_SWITCH && !uiState_FixedOrientation()) self.upsideDown = switchState == 0;
    self.mirrored = self.upsideDown;
    self.keptScheme = static_cast<ColourScheme>(uint32_t{kept.scheme});
    disp_SetColourScheme(self.keptScheme);
}

void disp_RestartFrameTimer() {
    if (self.frameTimer != nullptr) osTimer_Start(self.frameTimer, FRAME_MS);
}

void disp_BacklightAdjust(ContrastOperation operation) {
    switch (operation) {
        case DISP_CONTRAST_UP:
            return dispHal_StepContrast(CONTRAST_UP);
        case DISP_CONTRAST_DOWN:
            return dispHal_StepContrast(CONTRAST_DOWN);
        case DISP_CONTRAST_RESTORE:
            return dispHal_StepContrast(CONTRAST_RELOAD);
        case DISP_CONTRAST_KEEP:
            return keep(PERS_ITEM_DISPLAY_CONTRAST, dispHal_Contrast());
    }
}

void disp_SetBacklightMode(BacklightMode mode) {
    keep(PERS_ITEM_BACKLIGHT_MODE, mode);
    disp_LightUp();
}

BacklightMode disp_GetBacklightMode() {
    uint8_t kept;
    const bool isKept = persStore_ReadItem(PERS_ITEM_BACKLIGHT_MODE, &kept, sizeof kept);
    return isKept && kept <= BACKLIGHT_ON ? static_cast<BacklightMode>(kept) : BACKLIGHT_TIMED;
}

void disp_LightUp() {
    if (!self.active) return;
    dispHal_SetBacklight(disp_GetBacklightMode() != BACKLIGHT_OFF);
    if (self.lightTimer == nullptr) self.lightTimer = osTimer_CreateFunction(onLightDue);
    osTimer_Start(self.lightTimer, LIGHT_MS);
}
