#include "ui/window/displayProfile.h"

#include <climits>
#include <cstring>

#include "platform/BaseLibrary/textCodec.h"
#include "platform/sysErr.h"
#include "settings/radio.h"
#include "storage/config/paramDb.h"
#include "ui/window/icons.h"
#include "ui/window/surface.h"

namespace {

constexpr DisplayProfile profiles[] = {
    {.width = 128,
     .height = 60,
     .titleBarHeight = 10,
     .softKeyBarHeight = 10,
     .barMargin = 0,
     .barLayout = BARS_BOTH,
     .rowGap = 0,
     .margin = 1,
     .iconMargin = 2,
     .barInset = 1,
     .visibleLines = 4,
     .bar = TYPEFACE_5X8,
     .text = TYPEFACE_6X10,
     .medium = TYPEFACE_9X15,
     .large = TYPEFACE_10X20},
    {.width = 240,
     .height = 180,
     .titleBarHeight = 22,
     .softKeyBarHeight = 22,
     .barMargin = 4,
     .barLayout = BARS_BOTH,
     .rowGap = 6,
     .margin = 5,
     .iconMargin = 4,
     .barInset = 2,
     .visibleLines = 5,
     .bar = TYPEFACE_9X15,
     .text = TYPEFACE_10X20,
     .medium = TYPEFACE_10X20,
     .large = TYPEFACE_10X20},
};

enum Ink : uint8_t {
    WHITE,
    BLACK,
    SILVER,
    GREY,
    SLATE,
    SKY,
    BLUE,
    NAVY,
    CYAN,
    GREEN,
    YELLOW,
    AMBER,
    RED,
    MAROON,
    MAGENTA,
};
constexpr PwColour palette[] = {
    {255, 255, 255}, {0, 0, 0},     {216, 220, 224}, {128, 132, 136}, {40, 44, 56},
    {208, 228, 248}, {24, 96, 200}, {8, 32, 88},     {0, 184, 208},   {24, 160, 72},
    {248, 220, 0},   {248, 168, 0}, {224, 40, 32},   {88, 8, 8},      {200, 48, 184},
};
static_assert(std::size(palette) == MAGENTA + 1);

struct Scheme {
    Ink background;
    Ink text;
    Ink barBackground;
    Ink barText;
    Ink chosenBackground;
    Ink chosenText;
};
constexpr Scheme schemes[] = {
    // by ColourScheme
    {WHITE, BLACK, WHITE, BLACK, BLACK, WHITE}, {WHITE, BLACK, WHITE, BLACK, BLACK, WHITE},
    {SKY, NAVY, NAVY, WHITE, BLUE, WHITE},      {BLACK, RED, BLACK, RED, MAROON, AMBER},
    {SLATE, WHITE, BLACK, SILVER, BLUE, WHITE}, {BLACK, AMBER, SLATE, AMBER, AMBER, BLACK},
};

constinit struct { const DisplayProfile* profile = profiles; } self{};

Ink inkOf(ColourSlot slot) {
    const ColourScheme type = disp_GetDisplayType();
    const Scheme& scheme = schemes[type < std::size(schemes) ? type : SCHEME_DEFAULT];
    const auto accent = [](Ink coloured, Ink plain) {
        return disp_DisplayModeIs2() ? coloured : plain;
    };
    switch (slot) {
        case COLOUR_BACKGROUND:
        case COLOUR_HOME_BACKGROUND:
        case COLOUR_MENU_BACKGROUND:
        case COLOUR_POPUP_BACKGROUND:
        case COLOUR_DIALOG_BACKGROUND:
        case COLOUR_ENTRY_BACKGROUND:
            return scheme.background;
        case COLOUR_TEXT:
        case COLOUR_HOME_TEXT:
        case COLOUR_MENU_TEXT:
        case COLOUR_POPUP_TEXT:
        case COLOUR_DIALOG_TEXT:
        case COLOUR_ENTRY_TEXT:
            return scheme.text;
        case COLOUR_CHOSEN_BACKGROUND:
            return scheme.chosenBackground;
        case COLOUR_CHOSEN_TEXT:
            return scheme.chosenText;
        case COLOUR_BAR_BACKGROUND:
            return scheme.barBackground;
        case COLOUR_BAR_TEXT:
        case COLOUR_LABEL:
            return scheme.barText;
        case COLOUR_LABEL_YES:
            return accent(GREEN, scheme.barText);
        case COLOUR_LABEL_NO:
            return accent(RED, scheme.barText);
        case COLOUR_ALARM_BACKGROUND:
            return accent(RED, scheme.background);
        case COLOUR_MARK_DOWN:
        case COLOUR_ICON_FAILED:
            return accent(RED, scheme.text);
        case COLOUR_MARK_UP:
        case COLOUR_PROGRESS:
        case COLOUR_ICON_DONE:
            return accent(GREEN, scheme.text);
        case COLOUR_ICON_ATTENTION:
            return accent(AMBER, scheme.text);
        case COLOUR_ICON_INFORMATION:
            return accent(BLUE, scheme.text);
        case COLOUR_ICON_WAIT:
            return accent(GREY, scheme.text);
    }
    sysErr_FatalStop(slot);
}

struct Fit {
    size_t bytes;
    int width;
};

// As many characters as fit. What can't be decoded ends the text.
Fit fit(Font font, int room, const char* text) {
    const TextSource source{text, strlen(text)};
    Fit fitted{};
    size_t position = 0;
    char32_t code;
    while (position < source.size &&
           baseLib_TextDecodeChar(&code, &position, TEXT_CODEC_UTF8, source) == TEXT_OK) {
        const int width = fitted.width + disp_GetCharWidth(font, code);
        if (width > room) break;
        fitted = {position, width};
    }
    return fitted;
}

}  // namespace

void disp_PickProfile(int width, int height) {
    self.profile = profiles;
    for (const DisplayProfile& profile : profiles) {
        if (profile.width <= width && profile.height <= height) self.profile = &profile;
    }
}

const DisplayProfile& disp_Profile() { return *self.profile; }

int disp_ProfileMetric(ProfileMetric metric) {
    switch (metric) {
        case METRIC_POPUP_FONT:
            return FONT_POPUP;
        case METRIC_POPUP_SMALL_FONT:
            return FONT_SMALL;
        case METRIC_ICON_MARGIN:
            return self.profile->iconMargin;
        case METRIC_POPUP_MARGIN:
        case METRIC_TEXT_MARGIN:
            return self.profile->margin;
    }
    sysErr_FatalStop(metric);
}

PwColour disp_GetColour(ColourSlot slot) { return palette[inkOf(slot)]; }

PwColour disp_GetTextColour(PwGc& gc, bool highlighted, PwColour colour) {
    gc.colour = highlighted ? disp_GetColour(COLOUR_CHOSEN_TEXT) : colour;
    return gc.colour;
}

void disp_SetElementColour(PwGc& gc, Font font, PwColour colour) {
    gc.font = font;
    gc.colour = colour;
}

uint8_t disp_PaletteIndex(PwColour colour) {
    for (uint8_t index = 0; index < std::size(palette); index++) {
        if (palette[index] == colour) return index;
    }
    return 0;
}

PwGlyph disp_GetGlyph(Font font, char32_t code) {
    switch (font) {
        case FONT_BAR:
            return font_Glyph(self.profile->bar, code);
        case FONT_SMALL:
        case FONT_TEXT:
        case FONT_POPUP:
            return font_Glyph(self.profile->text, code);
        case FONT_MEDIUM:
            return font_Glyph(self.profile->medium, code);
        case FONT_LARGE:
            return font_Glyph(self.profile->large, code);
        case FONT_SYMBOLS:
            return icon_Small(code);
        case FONT_ICONS:
        case FONT_POPUP_ICONS:
            return icon_Large(code);
    }
    sysErr_FatalStop(font);
}

bool disp_IsGlyphFont(Font font) {
    return font == FONT_SYMBOLS || font == FONT_ICONS || font == FONT_POPUP_ICONS;
}

int disp_GetFontHeight(Font font) { return disp_GetGlyph(font, ' ').height; }
int disp_GetCharWidth(Font font, char32_t code) { return disp_GetGlyph(font, code).advance; }
int disp_MeasureTextExtent(Font font, const char* text) { return fit(font, INT_MAX, text).width; }
int disp_MeasureText(const PwGc& gc, const char* text) {
    return disp_MeasureTextExtent(gc.font, text);
}
size_t disp_FitChars(Font font, int width, const char* text) {
    return fit(font, width, text).bytes;
}
const char* disp_FitEnd(Font font, int width, const char* text) {
    const auto isWithinLetter = [](char byte) { return (byte & 0xC0) == 0x80; };
    while (*text != 0 && (isWithinLetter(*text) || disp_MeasureTextExtent(font, text) > width))
        text++;
    return text;
}

Font disp_FitFont(int width, const char* text) {
    for (const Font font : {FONT_LARGE, FONT_MEDIUM}) {
        if (disp_MeasureTextExtent(font, text) <= width) return font;
    }
    return FONT_TEXT;
}

UnitSystem disp_UnitSystem() {
    const bool imperial = paramDb_IsLoaded(1) && paramDb_ReadField(options_imperial) != 0;
    return imperial ? UNITS_IMPERIAL : UNITS_METRIC;
}

bool disp_PopupsAllowed() { return true; }
