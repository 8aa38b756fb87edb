// How screens look on the display that the radio has (disp_): fonts, colours, measures.
#pragma once
#include <cstddef>
#include <cstdint>

#include "ui/window/pw_draw.h"

enum ColourSlot : uint32_t {
    COLOUR_BACKGROUND = 0,
    COLOUR_TEXT = 1,
    COLOUR_HOME_BACKGROUND = 2,
    COLOUR_HOME_TEXT = 3,
    COLOUR_MENU_BACKGROUND = 4,
    COLOUR_MENU_TEXT = 5,
    COLOUR_CHOSEN_BACKGROUND = 6,
    COLOUR_CHOSEN_TEXT = 7,
    COLOUR_MARK_DOWN = 8,
    COLOUR_MARK_UP = 9,
    COLOUR_BAR_BACKGROUND = 10,  // title, status and soft keys
    COLOUR_BAR_TEXT = 11,
    COLOUR_LABEL = 13,  // of a soft key; of one that agrees; of one that declines
    COLOUR_LABEL_YES = 14,
    COLOUR_LABEL_NO = 15,
    COLOUR_POPUP_BACKGROUND = 17,
    COLOUR_POPUP_TEXT = 18,
    COLOUR_DIALOG_BACKGROUND = 19,
    COLOUR_DIALOG_TEXT = 20,
    COLOUR_ENTRY_BACKGROUND = 21,
    COLOUR_ENTRY_TEXT = 22,
    COLOUR_ALARM_BACKGROUND = 23,
    COLOUR_PROGRESS = 30,
    COLOUR_ICON_ATTENTION = 33,
    COLOUR_ICON_INFORMATION = 34,
    COLOUR_ICON_DONE = 35,
    COLOUR_ICON_FAILED = 36,
    COLOUR_ICON_WAIT = 37,
};

// Which of the two bars a window's rows have to keep clear of.
enum BarLayout : uint32_t {
    BARS_BOTH = 0,
    BARS_SHARED = 1,
    BARS_TITLE = 2,
    BARS_SOFT_KEYS = 3,
    BARS_NONE = 4,
};

struct DisplayProfile {  // in pixels
    int16_t width;
    int16_t height;
    int16_t titleBarHeight;    // also of the status bar: text, the line under it, a gap
    int16_t softKeyBarHeight;  // a gap, the line, the labels
    int16_t barMargin;         // between a bar and the rows
    BarLayout barLayout;
    int16_t rowGap;
    int16_t margin;      // left and right of a row's text
    int16_t iconMargin;  // around a popup's icon
    int16_t barInset;    // between the frame of a level or progress bar and its filling
    uint8_t visibleLines;
    Typeface bar;
    Typeface text;
    Typeface medium;
    Typeface large;
};

enum ProfileMetric : uint32_t {
    METRIC_POPUP_FONT = 80,
    METRIC_POPUP_SMALL_FONT = 84,
    METRIC_ICON_MARGIN = 92,
    METRIC_POPUP_MARGIN = 138,
    METRIC_TEXT_MARGIN = 140,
};

void disp_PickProfile(int width, int height);  // the largest that fits; at first 128 x 60
const DisplayProfile& disp_Profile();
int disp_ProfileMetric(ProfileMetric metric);

PwColour disp_GetColour(ColourSlot slot);  // in the present colour scheme
// Makes it the context's colour; highlighted: the colour of a chosen line's text in its place.
PwColour disp_GetTextColour(PwGc& gc, bool highlighted, PwColour colour);
void disp_SetElementColour(PwGc& gc, Font font, PwColour colour);
// A colour's place among the 15 of a display with a palette; 0 when it isn't one of them.
uint8_t disp_PaletteIndex(PwColour colour);

// Texts are UTF-8. All windows are on one display, so a measure needs none.
PwGlyph disp_GetGlyph(Font font, char32_t code);
bool disp_IsGlyphFont(Font font);  // its characters are symbols
int disp_GetFontHeight(Font font);
int disp_GetCharWidth(Font font, char32_t code);
int disp_MeasureTextExtent(Font font, const char* text);
int disp_MeasureText(const PwGc& gc, const char* text);           // in the context's font
size_t disp_FitChars(Font font, int width, const char* text);     // so many of its bytes fit
const char* disp_FitEnd(Font font, int width, const char* text);  // the end of it that does
// The largest of FONT_LARGE, FONT_MEDIUM and FONT_TEXT in which it fits; else FONT_TEXT.
Font disp_FitFont(int width, const char* text);

enum UnitSystem : uint32_t { UNITS_METRIC, UNITS_IMPERIAL };
UnitSystem disp_UnitSystem();

bool disp_PopupsAllowed();  // there is room for them on any display so far
