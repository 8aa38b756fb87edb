// The memory that screens are drawn into (disp_), in the display's own pixel format; which way up
// and in which colours; the frame timer; contrast and backlight. The UIMMI_ENGINE task owns it.
#pragma once
#include <cstdint>

#include "ui/window/pw_draw.h"

enum DisplayMode : uint32_t { DISPLAY_MODE_NONE, DISPLAY_MODE_MONOCHROME, DISPLAY_MODE_COLOUR };

enum ColourScheme : uint32_t {  // the display's "type"
    SCHEME_DEFAULT = 0,
    SCHEME_PLAIN = 1,  // black on white
    SCHEME_BLUE = 2,
    SCHEME_NIGHT = 3,
    SCHEME_DARK = 4,
    SCHEME_AMBER = 5,
};

struct DisplayRecord {
    DisplayMode mode;
    ColourScheme type;
    uint16_t width;
    uint16_t byteRows;
    uint16_t height;
    uint8_t* frame;
    uint8_t bitsPerPixel;
};

// For the display that the board reports; switches it on. Nothing while a surface stands.
void disp_SetUpSurface();
void disp_SetUpSurfaceFor(const DisplayRecord& display);
void disp_TearDownSurface();  // the display and its light go off
const DisplayRecord& disp_Record();
void disp_ClearSurface(bool fill);
void disp_FillDrawingOps(PwDrawOps* ops);
void disp_FlushFrame();  // to the display

bool disp_HasDisplay();
bool disp_DisplayModeIs2();  // it has colours
ColourScheme disp_GetDisplayType();
void disp_SetColourScheme(ColourScheme scheme);  // and keeps it

void disp_SetOrientation(bool upsideDown);  // and keeps it
void screen_OnSignal805C();                 // turns it over
void disp_LoadSettings();

void disp_RestartFrameTimer();  // 200 ms later the signal to repaint comes

enum ContrastOperation : uint32_t {
    DISP_CONTRAST_UP = 0,
    DISP_CONTRAST_DOWN = 1,
    DISP_CONTRAST_RESTORE = 2,
    DISP_CONTRAST_KEEP = 3,
};
void disp_BacklightAdjust(ContrastOperation operation);

enum BacklightMode : uint8_t { BACKLIGHT_OFF, BACKLIGHT_TIMED, BACKLIGHT_ON };
void disp_SetBacklightMode(BacklightMode mode);  // and keeps it; at first timed
BacklightMode disp_GetBacklightMode();
void disp_LightUp();  // for every key and popup: a timed light is on for 10 s
