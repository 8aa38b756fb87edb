// The three bars of widgets.h, and the two LEDs, which tell the same as the status bar.
#include <algorithm>
#include <cstring>
#include <utility>

#include "hal/controls/leds.h"
#include "pers/interface/functionMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osTimer.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiLink.h"
#include "ui/engine/uiState.h"
#include "ui/popups/valuePopups.h"
#include "ui/screens/widgets.h"
#include "ui/window/draw.h"
#include "ui/window/icons.h"

namespace {

constexpr uint32_t LED_RADIO_ON = 7;
constexpr uint32_t LED_TRANSMITS = 8;
constexpr uint32_t BLINK_LIT_MS = 250;
constexpr uint32_t BLINK_DARK_MS = 250;
constexpr uint32_t HIGHLIGHT_MS = 2000;
constexpr int SYMBOL_GAP = 2;
constexpr int LINE_AND_GAP = 2;  // of a bar's height

struct StatusSymbols {
    char32_t left[10];  // 0: no more
    char32_t right[5];  // from the edge inwards
    uint8_t counter;

    bool operator==(const StatusSymbols&) const = default;
};

enum LedState : uint8_t { LED_DARK, LED_LIT, LED_BLINKS };

constinit struct {
    PwWindow* statusBar;
    StatusSymbols symbols;
    char highlight[UI_TITLE_SIZE];
    bool bannerActive;
    SoftTimer* bannerTimer;

    PwWindow* titleBar;
    char title[UI_TITLE_SIZE];
    char titleMark[UI_TITLE_SIZE];
    bool titleBusy;

    PwWindow* softKeyBar;
    ScreenLabel left;
    ScreenLabel middle;
    ScreenLabel right;
    bool up;
    bool down;

    LedState leds[2];
} self{};

// --- What the three have in common

bool onBarEvent(const PwEvent& event) {
    for (PwWindow** bar : {&self.statusBar, &self.titleBar, &self.softKeyBar}) {
        if (event.kind == PW_EVENT_DESTROY && *bar == event.window) *bar = nullptr;
    }
    return true;
}

PwWindow* createBar(PwWindow* parent, ScreenId screen, int y, int height, PwPaint paint) {
    ScreenDescriptor descriptor;
    screen_InitDescriptor(descriptor, 0, SCREEN_OWN_UNIT);
    screen_FillDescriptor(descriptor, screen);
    const PwRect rect = Pw_Rect(0, y, parent->rect.width, height);
    PwWindow* bar = screen_CreateWindow(parent, rect, &descriptor, sizeof descriptor);
    bar->focusable = false;
    bar->floats = true;
    screen_SetCallbacks(bar, paint, onBarEvent);
    return bar;
}

void show(PwWindow* bar, bool shown) {
    if (bar && shown) Pw_WindowMap(bar);
    if (bar && !shown) Pw_WindowUnmap(bar);
}

// Clears it and draws its line. Gives where its text begins.
int beginBar(PwGc& gc, bool atTop) {
    const PwRect& rect = gc.window->rect;
    screen_FillBackground(gc, disp_GetColour(COLOUR_BAR_BACKGROUND));
    disp_SetElementColour(gc, FONT_BAR, disp_GetColour(COLOUR_BAR_TEXT));
    const int line = atTop ? rect.height - LINE_AND_GAP : LINE_AND_GAP - 1;
    draw_Line(gc, 0, line, rect.width - 1, line);
    return (atTop ? 0 : LINE_AND_GAP) +
           (rect.height - LINE_AND_GAP - disp_GetFontHeight(FONT_BAR)) / 2;
}

int symbolWidth(char32_t symbol) { return disp_GetCharWidth(FONT_SYMBOLS, symbol); }
void drawSymbol(PwGc gc, int x, int y, char32_t symbol) {
    y += (disp_GetFontHeight(FONT_BAR) - disp_GetFontHeight(FONT_SYMBOLS)) / 2;
    gc.font = FONT_SYMBOLS;
    draw_Glyph(gc, x, y, symbol);
}

template <size_t Size>
bool change(char (&text)[Size], const char* to) {
    char former[Size];
    strcpy(former, text);
    baseLib_StrlcpyUtf8(text, to, Size);
    return strcmp(former, text) != 0;
}

// --- The status bar

char32_t signalSymbol() {
    constexpr int stepsDbm[] = {-116, -106, -96, -86};
    const SignalView& signal = uiState_Signal();
    const bool hears =
        uiState_IsTrunked() ? uiState_UnitChannelMode() != CHANNEL_NO_SERVICE : signal.busy;
    if (!signal.valid || !hears) return ICON_SIGNAL_0;
    const auto steps = std::ranges::count_if(stepsDbm, [&](int dbm) { return signal.dbm >= dbm; });
    return ICON_SIGNAL_0 + std::max<char32_t>(steps, 1);
}

bool showsTransmitting() {
    return uiState_IsTransmitting() && uiState_Emergency() != UI_EMERGENCY_SILENT;
}

StatusSymbols presentSymbols() {
    StatusSymbols symbols{.counter = valuePopup_CounterValue()};
    char32_t* next = symbols.left;
    const auto add = [&](bool shown, char32_t symbol) {
        if (shown) *next++ = symbol;
    };
    const auto isOn = uiState_FunctionIsOn;
    add(true, signalSymbol());
    add(showsTransmitting(), ICON_TRANSMITTING);
    add(!uiState_IsTransmitting() && uiState_IsSpeakerOpen(), ICON_SPEAKER);
    add(uiState_Scan().on || isOn(FUNCTION_ALL_GROUPS), ICON_SCANNING);
    add(isOn(FUNCTION_MONITOR_HELD) || isOn(FUNCTION_MONITOR_TIMED), ICON_MONITOR);
    add(isOn(FUNCTION_LOW_POWER), ICON_LOW_POWER);
    add(isOn(FUNCTION_TALK_AROUND) || isOn(FUNCTION_TALK_AROUND_KEPT), ICON_TALK_AROUND);
    add(uiState_IsEncrypted() || isOn(FUNCTION_SCRAMBLER), ICON_PRIVACY);

    next = symbols.right;
    const uint8_t bars = uiState_BatteryBars();
    add(bars != UI_BATTERY_UNKNOWN, ICON_BATTERY_0 + (bars * 4 + 3) / 5);
    add(uiLink_StateIs2(), ICON_BLUETOOTH);
    add(uiKey_IsIndicated(INDICATOR_POSITION), ICON_POSITION);
    add(uiState_HasUnread(), ICON_UNREAD);
    add(uiState_NoticeB(), ICON_EMERGENCY);
    return symbols;
}

void paintStatusBar(PwGc& gc) {
    const int y = beginBar(gc, true);
    if (self.bannerActive) return widget_DrawCentred(gc, y, self.highlight);
    if (self.symbols.counter != 0) {
        char number[4];
        baseLib_U32ToDecimalString(self.symbols.counter, number, sizeof number);
        widget_DrawCentred(gc, y, number);
    }
    draw_BeginGlyphBatch(gc);
    int x = disp_Profile().margin;
    for (const char32_t symbol : self.symbols.left) {
        if (symbol == 0) break;
        drawSymbol(gc, x, y, symbol);
        x += symbolWidth(symbol) + SYMBOL_GAP;
    }
    x = gc.window->rect.width;
    for (const char32_t symbol : self.symbols.right) {
        if (symbol == 0) break;
        x -= symbolWidth(symbol);
        drawSymbol(gc, x, y, symbol);
        x -= SYMBOL_GAP;
    }
    draw_EndGlyphBatch();
}

void setLed(size_t index, uint32_t led, LedState state) {
    if (std::exchange(self.leds[index], state) == state) return;
    if (state == LED_DARK) return led_Off(led);
    led_Blink(led, true, BLINK_LIT_MS, state == LED_BLINKS ? BLINK_DARK_MS : 0, 0);
    if (state == LED_LIT) led_On(led);
}

void refreshLeds() {
    const bool isOn = mmi_GetState() != MMI_OFF && mmi_GetState() != MMI_SWITCHING_OFF;
    const bool wantsUser =
        mmi_GetState() == MMI_OPERATING && (uiState_HoldIs5() || uiState_HasUnread());
    setLed(0, LED_RADIO_ON, wantsUser ? LED_BLINKS : isOn ? LED_LIT : LED_DARK);
    setLed(1, LED_TRANSMITS, isOn && showsTransmitting() ? LED_LIT : LED_DARK);
}

void onHighlightOver() {
    if (!self.bannerTimer || osTimer_IsRunning(self.bannerTimer)) return;
    if (screen_GetFocusKind() != SCREEN_KIND_HOME) return;  // it begins anew when that is back
    statusBanner_StopTimer();
    ui_Signal(SIGNAL_REFRESH_HOME);
}

// --- The title bar

void paintTitleBar(PwGc& gc) {
    const int y = beginBar(gc, true);
    const int margin = disp_Profile().margin;
    int right = gc.window->rect.width;
    if (self.titleBusy) {
        right -= symbolWidth(ICON_BLUETOOTH);
        drawSymbol(gc, right, y, ICON_BLUETOOTH);
        right -= SYMBOL_GAP;
    }
    if (self.titleMark[0] != '\0') {
        right -= disp_MeasureText(gc, self.titleMark);
        draw_Text(gc, right, y, self.titleMark);
        right -= 2 * disp_GetCharWidth(FONT_BAR, ' ');
    }
    widget_DrawFitted(gc, margin, y, right - margin, self.title);
}

// --- The soft keys

void drawScrollMarks(const PwGc& gc, int y) {
    const int middle = gc.window->rect.width / 2;
    if (self.up) drawSymbol(gc, middle - symbolWidth(ICON_UP), y, ICON_UP);
    if (self.down) drawSymbol(gc, middle + 1, y, ICON_DOWN);
}

void paintSoftKeyBar(PwGc& gc) {
    const int y = beginBar(gc, false);
    const int width = gc.window->rect.width;
    const int margin = disp_Profile().margin;
    int room = width / 2 - margin;
    if (self.up || self.down) room -= symbolWidth(ICON_UP) + SYMBOL_GAP;
    drawScrollMarks(gc, y);
    if (self.middle.text[0] != '\0') {
        gc.colour = self.middle.colour;
        widget_DrawCentred(gc, y, self.middle.text);
        room -= disp_MeasureText(gc, self.middle.text) / 2 + SYMBOL_GAP;
    }
    gc.colour = self.left.colour;
    widget_DrawFitted(gc, margin, y, room, self.left.text);
    gc.colour = self.right.colour;
    const int rightWidth = std::min(disp_MeasureText(gc, self.right.text), room);
    widget_DrawFitted(gc, width - rightWidth, y, room, self.right.text);
}

void setSoftKeys(const ScreenLabel& left, const ScreenLabel& middle, const ScreenLabel& right,
                 bool up, bool down) {
    self.left = left;
    self.middle = middle;
    self.right = right;
    self.up = up;
    self.down = down;
    screen_Redraw(self.softKeyBar);
}

}  // namespace

PwWindow* dispElem_Create(PwWindow* parent, ScreenId screen) {
    if (self.statusBar) Pw_WindowDestroy(self.statusBar);
    self.statusBar = createBar(parent, screen, 0, disp_Profile().titleBarHeight, paintStatusBar);
    self.statusBar->batchesGlyphs = true;
    return self.statusBar;
}

PwWindow* widget_CreateTitleBar(PwWindow* parent, ScreenId screen) {
    if (self.titleBar) return self.titleBar;
    return self.titleBar =
               createBar(parent, screen, 0, disp_Profile().titleBarHeight, paintTitleBar);
}

PwWindow* widget_CreateSoftKeyBar(PwWindow* parent, ScreenId screen) {
    if (self.softKeyBar) return self.softKeyBar;
    const int height = disp_Profile().softKeyBarHeight;
    return self.softKeyBar =
               createBar(parent, screen, parent->rect.height - height, height, paintSoftKeyBar);
}

int widget_StatusBarHeight() { return self.statusBar ? self.statusBar->rect.height : 0; }
int widget_TitleBarHeight() { return self.titleBar ? self.titleBar->rect.height : 0; }
int widget_SoftKeyBarHeight() { return self.softKeyBar ? self.softKeyBar->rect.height : 0; }

void statusBanner_Show() {
    show(self.titleBar, false);
    show(self.statusBar, true);
}
void statusBanner_ShowAlternate() {
    show(self.statusBar, false);
    show(self.titleBar, true);
}
void statusBanner_Hide() {
    show(self.statusBar, false);
    show(self.titleBar, false);
}

void statusBanner_RestartTimer() {
    if (!self.bannerTimer) {
        self.bannerTimer =
            osTimer_CreateFunction([] { osMsg_Call<onHighlightOver>(TASK_ID_UIMMI_ENGINE); });
    }
    osTimer_Start(self.bannerTimer, HIGHLIGHT_MS);
    self.bannerActive = true;
    screen_Redraw(self.statusBar);
}

bool statusBanner_StopTimer() {
    if (std::exchange(self.bannerActive, false)) screen_Redraw(self.statusBar);
    return self.bannerTimer && osTimer_Stop(self.bannerTimer);
}

void statusBanner_DeleteTimer() {
    statusBanner_StopTimer();
    ui_DeleteTimer(&self.bannerTimer);
}
bool statusBanner_TimerPending() { return self.bannerActive; }

void widget_SetHighlightText(const char* text) {
    change(self.highlight, text);
    statusBanner_RestartTimer();
}

void element_RefreshAll() {
    refreshLeds();
    const StatusSymbols symbols = presentSymbols();
    if (std::exchange(self.symbols, symbols) != symbols) screen_Redraw(self.statusBar);
}

void widget_SetTitleBar(const char* title, bool busy) {
    change(self.title, title);
    self.titleMark[0] = '\0';
    self.titleBusy = busy;
    screen_Redraw(self.titleBar);
}
void widget_SetTitleMarkText(const char* text) {
    if (change(self.titleMark, text)) screen_Redraw(self.titleBar);
}
void widget_DrawStatus(const char* text) { widget_SetTitleMarkText(text); }

void widget_ShowSoftKeyBar() { show(self.softKeyBar, true); }
void widget_HideSoftKeyBar() { show(self.softKeyBar, false); }

void widget_SetSoftKeyBar(const ScreenLabel& left, const ScreenLabel& right, bool up, bool down) {
    setSoftKeys(left, {}, right, up, down);
}

bool widget_SetThreeLabelBar(const ScreenLabel& left, const ScreenLabel& right,
                             const ScreenLabel& middle) {
    setSoftKeys(left, middle, right, false, false);
    return middle.text[0] != '\0';
}
