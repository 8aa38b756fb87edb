#include "ui/screens/widgets.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "hal/controls/volume.h"
#include "pers/interface/audioMessages.h"
#include "platform/osTimer.h"
#include "ui/popups/popup.h"
#include "ui/window/draw.h"

namespace {

constexpr char DOTS[] = "..";
constexpr int MARK_GAP = 3;
constexpr int LEVEL_STEP = 16;
constexpr uint32_t LEVEL_MOST = 255;
constexpr uint8_t KNOB_TAKES_OVER_PERCENT = 5;  // of its way

struct LevelBody : ScreenDescriptor {
    char caption[POPUP_LINE_SIZE];
    char low[8];
    char high[8];
    uint32_t value;
    uint32_t most;
};

constinit struct {
    SoftTimer* timeout;
    uint8_t level;
} self{};

void paintLevel(PwGc& gc) {
    const auto& body = screen_GetPrivate<LevelBody>(gc.window);
    const DisplayProfile& profile = disp_Profile();
    const PwRect& rect = gc.window->rect;
    screen_FillBackground(gc, disp_GetColour(COLOUR_POPUP_BACKGROUND));

    disp_SetElementColour(gc, disp_FitFont(rect.width, body.caption),
                          disp_GetColour(COLOUR_POPUP_TEXT));
    if (gc.font == FONT_LARGE) gc.font = FONT_MEDIUM;
    const int barHeight = disp_GetFontHeight(FONT_TEXT) + 1;
    const int gap = barHeight / 2;
    const int top = (rect.height - disp_GetFontHeight(gc.font) - gap - barHeight) / 2;
    widget_DrawCentred(gc, top, body.caption);

    const int y = top + disp_GetFontHeight(gc.font) + gap;
    const int side = rect.width / 8;
    const int width = rect.width - 2 * side;
    gc.font = FONT_TEXT;
    draw_Text(gc, side - MARK_GAP - disp_MeasureText(gc, body.low), y + 1, body.low);
    draw_Text(gc, side + width + MARK_GAP + 1, y + 1, body.high);
    draw_Rect(gc, side, y, width, barHeight);

    const int inset = 1 + profile.barInset;
    const uint32_t filled = body.most == 0 ? 0 : (width - 2 * inset) * body.value / body.most;
    gc.colour = disp_GetColour(COLOUR_PROGRESS);
    draw_FillRect(gc, side + inset, y + inset, static_cast<int>(filled), barHeight - 2 * inset);
}

void stepLevel(int step) {
    self.level = static_cast<uint8_t>(std::clamp<int>(vol_Level() + step, 0, LEVEL_MOST));
    vol_PostOverride(self.level, KNOB_TAKES_OVER_PERCENT);
}

}  // namespace

PwRect widget_RowArea(const PwWindow* window) {
    const int top = widget_TitleBarHeight();
    return Pw_Rect(0, top, window->rect.width,
                   window->rect.height - top - widget_SoftKeyBarHeight());
}

// Names of one fleet often differ only at their end, so it is their middle that goes.
void widget_DrawFitted(const PwGc& gc, int x, int y, int width, const char* text) {
    if (disp_MeasureText(gc, text) <= width) return draw_Text(gc, x, y, text);
    const int room = std::max(width - disp_MeasureText(gc, DOTS), 0);
    const char* end = disp_FitEnd(gc.font, room / 2, text);
    char cut[UI_TEXT_SIZE + sizeof DOTS];
    const size_t bytes = disp_FitChars(gc.font, room - disp_MeasureText(gc, end), text);
    baseLib_StrlcpyUtf8(cut, text, std::min(bytes + 1, UI_TEXT_SIZE));
    baseLib_StrlcatUtf8(cut, DOTS, sizeof cut);
    baseLib_StrlcatUtf8(cut, end, sizeof cut);
    draw_Text(gc, x, y, cut);
}

void widget_DrawCentred(const PwGc& gc, int y, const char* text) {
    const int width = gc.window->rect.width;
    const int x = std::max(width - disp_MeasureText(gc, text) + 1, 0) / 2;  // a cell ends in a gap
    widget_DrawFitted(gc, x, y, width, text);
}

void widget_DrawListLine(PwGc& gc, int y, const char* text, bool chosen, char32_t mark) {
    const DisplayProfile& profile = disp_Profile();
    const int height = disp_GetFontHeight(FONT_TEXT);
    int right = gc.window->rect.width - profile.margin;
    gc.colour = disp_GetColour(chosen ? COLOUR_CHOSEN_BACKGROUND : COLOUR_MENU_BACKGROUND);
    draw_FillRect(gc, 0, y, gc.window->rect.width, height);
    disp_GetTextColour(gc, chosen, disp_GetColour(COLOUR_MENU_TEXT));

    if (mark != 0) {
        gc.font = FONT_SYMBOLS;
        right -= disp_GetCharWidth(FONT_SYMBOLS, mark);
        draw_Glyph(gc, right, y + (height - disp_GetFontHeight(FONT_SYMBOLS)) / 2, mark);
        right -= MARK_GAP;
    }
    gc.font = FONT_TEXT;
    char left[UI_TEXT_SIZE];
    baseLib_StrlcpyUtf8(left, text, sizeof left);
    if (char* split = strchr(left, WIDGET_RIGHT_PART)) {
        *split++ = '\0';
        if (*split == WIDGET_SYMBOL_PART) {
            gc.font = FONT_SYMBOLS;
            split++;
        }
        right -= disp_MeasureText(gc, split);
        draw_Text(gc, right, y + (height - disp_GetFontHeight(gc.font)) / 2, split);
        gc.font = FONT_TEXT;
        right -= disp_GetCharWidth(FONT_TEXT, ' ');
    }
    widget_DrawFitted(gc, 2 * profile.margin, y, right - 2 * profile.margin, left);
}

// --- The level bar

PwWindow* widget_CreateListBody(PwWindow* popup, const PwRect& rect) {
    PwWindow* body = screen_CreateWindow(popup, rect, nullptr, sizeof(LevelBody));
    screen_SetPaint(body, paintLevel);
    return body;
}

void widget_DrawLevelBar(PwWindow* window, const char* caption, const char* low, const char* high,
                         uint32_t value, uint32_t most) {
    auto& body = screen_GetPrivate<LevelBody>(window);
    baseLib_StrlcpyUtf8(body.caption, caption, sizeof body.caption);
    baseLib_StrlcpyUtf8(body.low, low, sizeof body.low);
    baseLib_StrlcpyUtf8(body.high, high, sizeof body.high);
    body.value = std::min(value, most);
    body.most = most;
    body.dirty = true;
}

void widget_FillListPopup(PwWindow* window) {
    popup_SetMode(window, POPUP_TIMED);
    PopupRecord& popup = popup_GetRecord(window);
    popup.usesListBody = popup.keepsBody = popup.statusBar = true;
}

void widget_DrawLevelPopup(PwWindow* body) {
    widget_DrawLevelBar(body, Wording(TEXT_VOLUME), Wording(TEXT_LEVEL_LOWEST),
                        Wording(TEXT_LEVEL_HIGHEST), self.level, LEVEL_MOST);
}

void widget_OnLevelNotice(PwWindow* popup, const TaskMessageBody& notice) {
    if (screen_GetWindowScreenId(popup) != SCREEN_VOLUME) return;
    widget_SetLevel(static_cast<uint8_t>(static_cast<const VolumeNotice&>(notice).level));
    popup_StartTimer(popup);
    screen_Redraw(popup);
}

void widget_SetLevel(uint8_t level) { self.level = level; }
void widget_LevelUp() { stepLevel(LEVEL_STEP); }
void widget_LevelDown() { stepLevel(-LEVEL_STEP); }

// --- The screen's timeout

uint32_t widget_GetConfiguredTimeout() {
    constexpr uint32_t LONGEST_SECONDS = 24 * 3600;
    return std::min(uiCfg_ScreenSeconds(), LONGEST_SECONDS) * 1000;
}

void widget_StartTimeout(TimeoutChoice choice) {
    uint32_t ms = 60'000;
    if (choice == TIMEOUT_CONFIGURED) ms = widget_GetConfiguredTimeout();
    if (choice == TIMEOUT_5_S) ms = 5'000;
    if (choice == TIMEOUT_10_S) ms = 10'000;
    if (ms == 0) return widget_StopTimeout();
    if (!self.timeout) {
        self.timeout = osTimer_CreateEventForTask(SIGNAL_SCREEN_TIMEOUT, TASK_ID_UIMMI_ENGINE);
    }
    osTimer_Start(self.timeout, ms);
}

void widget_StopTimeout() {
    if (self.timeout) osTimer_Stop(self.timeout);
}

bool widget_ListWrapSetting() { return uiCfg_ListsWrap(); }
void widget_WelcomeDone() { ui_Signal(SIGNAL_REFRESH_HOME); }
