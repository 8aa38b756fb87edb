#include "ui/screens/screen.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "pers/interface/channelMessages.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/entry/digitEntry.h"
#include "ui/home/home.h"
#include "ui/pages/page.h"
#include "ui/popups/popup.h"
#include "ui/screens/menu.h"
#include "ui/screens/screenBuilders.h"
#include "ui/screens/screenTable.h"
#include "ui/screens/settingMenus.h"
#include "ui/screens/widgets.h"
#include "ui/window/draw.h"
#include "ui/window/drawLink.h"
#include "ui/window/surface.h"

namespace {

constexpr uint32_t STARTUP_HOLD_MS = 1500;
constexpr uint32_t MODE_ANSWER_MS = 3000;

// A key that comes sooner was pressed before, or meant for what a call or a question has taken off
// the display. Whoever walks through a menu presses one key after the other.
constexpr uint32_t READING_MS = 100, READING_LABEL_MS = 400, READING_OF_CALL_MS = 900;

constinit struct {
    PwRoot* root;
    PwWindow* base;
    PwWindow* defaultWindow;
    PwDrawOps drawOps;
    PwRootOps ops;
    ScreenId firstScreen;
    bool running;
    bool refreshPending;
    bool startupHold = true;
    SoftTimer* startupTimer;

    bool drawingOn;
    bool repaintPosted;  // a pass is asked for, or the frame timer runs
    uint32_t repaintCount;
    const PwWindow* shown;  // the top screen that the user knows, with its soft keys
    ScreenLabel shownA;
    ScreenLabel shownB;
    uint64_t newsShownMs;
    bool newsTookMenu;   // from whoever was walking through it
    uint64_t renamedMs;  // the left key of the default screen, by something that has come

    bool modeAsked;
    SoftTimer* modeGuard;
    void (*modeDone)(bool succeeded);
} self{};

ScreenDescriptor* descriptorOf(const PwWindow* window) {
    return window ? static_cast<ScreenDescriptor*>(window->record) : nullptr;
}

bool isBlank(const ScreenLabel& label) { return label.text[strspn(label.text, " ")] == '\0'; }
bool holds(const ScreenLabel& label, const ScreenLabel& shown) {
    return isBlank(shown) || strcmp(label.text, shown.text) == 0;
}

// --- The start

void paintServiceMode(PwGc& gc) {
    screen_FillBackground(gc, disp_GetColour(COLOUR_BACKGROUND));
    disp_SetElementColour(gc, FONT_TEXT, disp_GetColour(COLOUR_TEXT));
    const int y = (gc.window->rect.height - disp_GetFontHeight(gc.font)) / 2;
    widget_DrawCentred(gc, y, Wording(TEXT_SERVICE_MODE));
}

// Nothing changes it, so what the console draws over it stays.
void showServiceMode() {
    PwWindow* notice = screen_CreateWindow(self.base, self.base->rect, nullptr, 0);
    screen_SetPaint(notice, paintServiceMode);
    Pw_WindowMap(notice);
}

void screen_SetRoot(PwRoot* root) {
    self.root = root;
    self.base = &root->window;
    self.defaultWindow = nullptr;
}

void screen_StartWithScreen(PwRoot* root) {
    screen_SetRoot(root);
    if (self.firstScreen == SCREEN_NONE) return showServiceMode();
    for (const ScreenId bar : {SCREEN_TITLE_BAR, SCREEN_STATUS_BAR, SCREEN_SOFT_KEY_BAR}) {
        screen_OpenNow(self.base, bar);
    }
    self.defaultWindow = screen_OpenNow(self.base, self.firstScreen);
}

void screen_FailHook() { sysErr_Record(1031); }

struct StartRow {
    MmiState state;
    ScreenId screen;
    UiStartMode mode;
};
constexpr StartRow starts[] = {
    {MMI_OPERATING, SCREEN_HOME, UI_START_CONVENTIONAL},
    {MMI_RESTRICTED, SCREEN_RESTRICTED, UI_START_RESTRICTED},
    {MMI_FAULT, SCREEN_FAULT, UI_START_FAULT},
    {MMI_DISABLED, SCREEN_DISABLED, UI_START_DISABLED},
    {MMI_SERVICE, SCREEN_NONE, UI_START_BARE},
};

StartRow startOf(MmiState state) {
    if (state == MMI_OPERATING && uiState_IsTrunked())
        return {state, SCREEN_HOME, UI_START_TRUNKED};
    const StartRow* row = std::ranges::find(starts, state, &StartRow::state);
    return row != std::end(starts) ? *row : StartRow{state, SCREEN_HOME, UI_START_BARE};
}

void holdAnnouncements() {
    self.startupHold = true;
    self.startupTimer = osTimer_CreateFunction([] { self.startupHold = false; });
    osTimer_Start(self.startupTimer, STARTUP_HOLD_MS);
}

// --- Opening

PwWindow* construct(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit) {
    switch (menu_GetEntryKind(screen)) {
        case SCREEN_KIND_HOME:
            return home_Create(parent, screen, argument, unit);
        case SCREEN_KIND_MENU:
            return menu_Create(parent, screen, argument, unit);
        case SCREEN_KIND_PAGE: {
            PwWindow* page = page_Create(parent, screen, argument, unit);
            if (page) page_OpenDefaultList(page);
            return page;
        }
        case SCREEN_KIND_DIGITS:
            return digitEntry_Open(parent, screen, argument, unit);
        case SCREEN_KIND_POPUP:
            return popup_Open(parent, screen, argument, unit);
        case SCREEN_KIND_STATUS_BAR:
            return dispElem_Create(parent, screen);
        case SCREEN_KIND_SOFT_KEY_BAR:
            return widget_CreateSoftKeyBar(parent, screen);
        case SCREEN_KIND_TITLE_BAR:
            return widget_CreateTitleBar(parent, screen);
        case SCREEN_KIND_CLOCK:
            return clockScreen_Create(parent, screen, argument, unit);
        case SCREEN_KIND_NONE:
            sysErr_Record(543, screen);
            uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
            break;
        case SCREEN_KIND_RESERVED:
            sysErr_Record(499, screen);
            break;
        case SCREEN_KIND_LIST:
            sysErr_Record(539, screen);
            break;
        case SCREEN_KIND_DIALOG:
            sysErr_Record(515, screen);
            break;
    }
    return nullptr;
}

void flushPendingRefresh() {
    const PwEventScope scope;
    if (self.refreshPending) screen_FlushRefresh();
}

bool showsEither(const PwWindow* window, ScreenId first, ScreenId second) {
    const ScreenId screen = screen_GetWindowScreenId(window);
    return screen == first || screen == second;
}

// --- Painting

void markTree(PwWindow* window) {
    if (ScreenDescriptor* descriptor = descriptorOf(window)) descriptor->dirty = true;
    for (PwWindow* part = window->firstChild; part; part = part->nextSibling) {
        if (!part->focusable) markTree(part);
    }
}

void paint(PwWindow* window, ScreenDescriptor& descriptor) {
    if (!descriptor.paint) {
        sysErr_Record(1625, descriptor.screenId);
        return;
    }
    window->paint = descriptor.paint;
    Pw_WindowPaint(window, false);
    window->paint = screen_MarkDirty;
}

uintptr_t screen_PostPaint(uintptr_t) {
    if (self.drawingOn && !drawLink_IsOn()) disp_FlushFrame();
    disp_RestartFrameTimer();
    return 0;
}

CaptureResult capture() {
    if (!self.drawingOn) return CAPTURE_DRAWING_OFF;
    draw_CaptureStart();
    if (!self.defaultWindow) return CAPTURE_NO_SCREEN;
    PwWindow* top = screen_GetTopWindow();
    if (!descriptorOf(top)) return CAPTURE_NO_DESCRIPTOR;
    if (!descriptorOf(top)->paint) sysErr_Record(1866, screen_GetTopScreenId());
    screen_PaintTree(top, true);
    for (PwWindow* bar = self.base->firstChild; bar; bar = bar->nextSibling) {
        if (bar->floats) screen_PaintTree(bar, true);
    }
    osTask_RunWhenIdle(screen_PostPaint, 0);
    return CAPTURE_PAINTED;
}

// --- The question to PERS

void endModeRequest(bool succeeded) {
    self.modeAsked = false;
    ui_DeleteTimer(&self.modeGuard);
    if (const auto done = std::exchange(self.modeDone, nullptr)) done(succeeded);
}

// Without an answer the screen would stay empty and take no keys.
void onNoModeAnswer() {
    const PwEventScope scope;
    if (!self.modeAsked || osTimer_IsRunning(self.modeGuard)) return;
    self.modeDone = nullptr;
    endModeRequest(false);
    popup_ShowTextToDefault(TEXT_NOT_DURING_CALL);
}

}  // namespace

// --- Start and stop

bool screen_StartUi(MmiState state) {
    const StartRow start = startOf(state);
    disp_SetUpSurface();
    const bool waitsForLink = uiState_ModeBelow2Or3() && uiState_GetLinkWord() == 1;
    if (!waitsForLink && !uiState_DrawingHeld()) screen_EnableDrawing();
    menu_InitTable(start.mode);

    const DisplayRecord& display = disp_Record();
    if (display.width == 0 || display.height == 0)
        sysErr_Record(1161, display.width, display.height);
    widget_StopWaitTimer();
    selPage_LoadMainListTimeout();
    disp_LoadSettings();
    disp_PickProfile(display.width, display.height);
    disp_FillDrawingOps(&self.drawOps);
    if (state == MMI_OPERATING) {
        holdAnnouncements();
        settingMenu_RestoreTones();
    }
    self.firstScreen = start.screen;
    self.ops = {.draw = &self.drawOps,
                .requestRepaint = screen_RequestRepaint,
                .regionFailed = screen_FailHook,
                .start = screen_StartWithScreen};
    self.running = IPw_RootWindowCreate(display.width, display.height, &self.ops) != nullptr;
    if (!self.running) sysErr_Record(1184);
    return self.running;
}

void screen_StopUi() {
    if (!std::exchange(self.running, false)) return;
    if (self.defaultWindow) Pw_WindowDestroy(std::exchange(self.defaultWindow, nullptr));
    IPw_RootWindowDestroy(self.root);
    self.root = nullptr;
    self.base = nullptr;
    self.refreshPending = false;
    widget_StopTimeout();
    widget_StopWaitTimer();
    ui_DeleteTimer(&self.startupTimer);
    statusBanner_DeleteTimer();
    uiMode_ClearWait(nullptr);
}

bool screen_IsUiRunning() { return self.running; }
bool screen_GetStartupHold() { return self.startupHold; }

// --- Making and closing

void screen_InitDescriptor(ScreenDescriptor& descriptor, uintptr_t openArg, uint32_t unit) {
    if (!menu_IsTableReady()) sysErr_FatalStop();
    descriptor = {.unitAddress = unit != SCREEN_OWN_UNIT ? unit : uiState_GetCurrentUnit(),
                  .colourA = disp_GetColour(COLOUR_BACKGROUND),
                  .colourB = disp_GetColour(COLOUR_TEXT),
                  .openArg = openArg,
                  .callTarget = SCREEN_NO_TARGET};
}

PwWindow* screen_CreateWindow(PwWindow* parent, const PwRect& rect,
                              const ScreenDescriptor* descriptor, size_t recordSize) {
    PwWindow* window = Pw_WindowCreate(parent, rect, std::max(recordSize, sizeof *descriptor));
    if (descriptor) *descriptorOf(window) = *descriptor;
    window->focusable = descriptor != nullptr;
    return window;
}

PwWindow* screen_CreateWindowLike(PwWindow* parent, const ScreenDescriptor& descriptor,
                                  size_t recordSize) {
    return screen_CreateWindow(parent, parent->rect, &descriptor, recordSize);
}

void screen_SetPaint(PwWindow* window, PwPaint paint) {
    if (!paint) sysErr_Record(1519);
    ScreenDescriptor* descriptor = descriptorOf(window);
    window->paint = descriptor ? screen_MarkDirty : paint;
    if (descriptor) {
        descriptor->paint = paint;
    } else {
        sysErr_Record(1526);
    }
}

void screen_SetCallbacks(PwWindow* window, PwPaint paint, PwHandler handler) {
    const ScreenDescriptor* descriptor = descriptorOf(window);
    screen_SetPaint(window, descriptor && descriptor->paint ? descriptor->paint : paint);
    window->handler = handler;
}

void screen_DestroyWindow(PwWindow* window) {
    if (ScreenDescriptor* descriptor = descriptorOf(window)) {
        osHeap_Free(std::exchange(descriptor->attached, nullptr));
    }
    if (window == self.defaultWindow) self.defaultWindow = nullptr;
    if (window == self.shown) self.shown = nullptr;
}

PwWindow* screen_Open(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit,
                      uint16_t menuRow) {
    const PwEventScope scope;
    if (!parent || parent->destroyed) parent = screen_GetTopWindow();
    if (!parent) return nullptr;
    if (screen > SCREEN_LAST) screen = SCREEN_NONE;
    if (unit == SCREEN_OWN_UNIT) unit = uiState_GetCurrentUnit();
    if (screen == SCREEN_SITE_SEARCH_ALIAS) screen = SCREEN_SITE_SEARCH;

    PwWindow* window = nullptr;
    if (menu_IsUserMenuId(screen)) {
        window = menu_CreateUserMenu(parent, screen, argument, unit, menuRow);
    } else if (!menu_CallEntryHandler(parent, screen, argument, unit, &window)) {
        window = construct(parent, screen, argument, unit);
    }
    if (!window || window->destroyed) return nullptr;
    if (!window->floats) screen_MapAndFocus(window);  // a bar waits until a screen shows it
    return window;
}

PwWindow* screen_OpenNow(PwWindow* parent, ScreenId screen, uintptr_t argument) {
    return screen_Open(parent, screen, argument);
}

PwWindow* screen_OpenForKey(PwWindow* parent, ScreenId screen, uintptr_t argument) {
    const bool isKnown = screen_Shows(UI_KEY_UP);  // whatever the labels of the others are
    PwWindow* window = screen_OpenNow(parent, screen, argument);
    if (isKnown) screen_NoteShown();
    return window;
}
PwWindow* screen_OpenWith(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit) {
    return screen_Open(parent, screen, argument, unit);
}

void screen_RequestOpen(ScreenId screen, uintptr_t argument) {
    screen_RequestOpenWithRecord(screen, argument, nullptr);
}
void screen_RequestOpenWithRecord(ScreenId screen, uintptr_t argument, void* record) {
    osMsg_Send(TASK_ID_UIMMI_ENGINE,
               ScreenOpenRequest{.screen = screen, .argument = argument, .record = record});
}

void menu_OnSignal8021(const ScreenOpenRequest& request) {
    PwWindow* window = screen_OpenNow(nullptr, request.screen, request.argument);
    if (!window) return osHeap_Free(request.record);
    if (request.record) screen_AttachRecord(window, request.record);
}

void screen_PostResult(ScreenId screen, uint8_t result) {
    osMsg_Send(TASK_ID_UIMMI_ENGINE, ScreenResult{.screen = screen, .result = result});
}

void screen_Close(PwWindow* window) {
    if (window->parent && window != self.defaultWindow) return Pw_WindowDestroy(window);
    sysErr_Record(window->parent ? 297 : 286, screen_GetWindowScreenId(window));
}

bool screen_CloseLevels(PwWindow* window, uint8_t levels) {
    const auto mayClose = [](const PwWindow* w) { return w->parent && w->parent != self.base; };
    if (levels == 0 || !mayClose(window)) return false;
    while (--levels != 0 && mayClose(window->parent)) window = window->parent;
    screen_Close(window);
    return true;
}

bool screen_ApplyLevels(PwWindow* window, uint8_t levels) {
    if (levels != CLOSE_TO_DEFAULT) return screen_CloseLevels(window, levels);
    screen_ScheduleRefresh();
    return true;
}

void screen_EscapeToScreen(PwWindow* window, uint32_t keyValue) {
    const ScreenId screen = screen_Descriptor(window).escapeScreen;
    const bool isDigit = widget_Mask25(keyValue) <= UI_KEY_9;
    if (screen == SCREEN_NONE || (screen == SCREEN_CHANNEL_NUMBER && !isDigit)) return;
    PwWindow* parent = window->parent;
    screen_Close(window);
    screen_OpenWith(parent, screen, keyValue, key_GetLastKeyUnit());
}

void screen_CloseOverlays() {
    if (!self.defaultWindow) return;
    const PwEventScope scope;
    for (PwWindow* child = self.defaultWindow->firstChild; child;) {
        PwWindow* next = child->nextSibling;
        if (child->focusable) Pw_WindowDestroy(child);
        child = next;
    }
}

// --- The stack and the focus

PwWindow* screen_GetFocusWindow() { return self.root ? self.root->focus : nullptr; }
PwWindow* screen_GetTopWindow() {
    PwWindow* focus = screen_GetFocusWindow();
    return focus ? focus : self.base;
}
PwWindow* screen_GetDefaultWindow() { return self.defaultWindow; }
ScreenId screen_GetTopScreenId() { return screen_GetWindowScreenId(screen_GetTopWindow()); }
ScreenKind screen_GetFocusKind() { return screen_GetWindowKind(screen_GetTopWindow()); }

void screen_MapPair(PwWindow* window, PwWindow* part) {
    window->focusable = true;
    Pw_WindowMap(window);
    if (part) Pw_WindowMap(part);
}

void screen_Focus(PwWindow* window) {
    if (screen_HasFocus(window)) return;
    // Also a screen that no key has opened gives way after a while.
    if (window->parent != self.base) widget_StartTimeout();
    Pw_WindowSetFocus(window);
}

void screen_MapAndFocus(PwWindow* window) {
    Pw_WindowMap(window);
    if (window->focusable) screen_Focus(window);
}

bool screen_HasFocus(const PwWindow* window) { return window && window == screen_GetFocusWindow(); }

PwWindow* screen_FindInStack(ScreenId screen, uint8_t* depth) {
    uint8_t passed = 0;
    PwWindow* window = screen_GetTopWindow();
    for (; window && screen_GetWindowScreenId(window) != screen; window = window->parent) passed++;
    if (depth) *depth = passed;
    return window;
}
PwWindow* screen_FindWindow(ScreenId screen) { return screen_FindInStack(screen, nullptr); }

bool screen_StackHasEither(ScreenId first, ScreenId second) {
    for (PwWindow* window = screen_GetTopWindow(); descriptorOf(window); window = window->parent) {
        if (showsEither(window, first, second)) return true;
        const uint16_t row = descriptorOf(window)->params.menuRow;
        if (row != 0 && (row == menu_GetScreenRow(first) || row == menu_GetScreenRow(second))) {
            return true;
        }
    }
    return false;
}

bool screen_StackHasKind(ScreenKind kind) {
    const PwWindow* window = screen_GetTopWindow();
    while (descriptorOf(window) && screen_GetWindowKind(window) != kind) window = window->parent;
    return descriptorOf(window);
}

void screen_ForEachInStack(void* data, bool (*step)(void* data, PwWindow* window, bool isTop)) {
    const PwEventScope scope;
    PwWindow* top = screen_GetTopWindow();
    for (PwWindow* window = top; descriptorOf(window); window = window->parent) {
        if (step(data, window, window == top)) return;
    }
}

// --- The descriptor

ScreenDescriptor& screen_Descriptor(const PwWindow* window) {
    if (!descriptorOf(window)) sysErr_FatalStop();
    return *descriptorOf(window);
}
ScreenId screen_GetWindowScreenId(const PwWindow* window) {
    return descriptorOf(window) ? descriptorOf(window)->screenId : SCREEN_NONE;
}
ScreenKind screen_GetWindowKind(const PwWindow* window) {
    return descriptorOf(window) ? descriptorOf(window)->kind : SCREEN_KIND_NONE;
}
uintptr_t screen_GetOpenArg(const PwWindow* window) {
    return descriptorOf(window) ? descriptorOf(window)->openArg : 0;
}
void* screen_GetAttached(const PwWindow* window) {
    return descriptorOf(window) ? descriptorOf(window)->attached : nullptr;
}
void screen_AttachRecord(PwWindow* window, void* record) {
    void* former = std::exchange(screen_Descriptor(window).attached, record);
    if (former != record) osHeap_Free(former);
}
void screen_SetDescriptorCallback(PwWindow* window, PwHandler callback) {
    screen_Descriptor(window).callback = callback;
}
void screen_SetEscapeScreen(PwWindow* window, ScreenId screen) {
    screen_Descriptor(window).escapeScreen = screen;
}
void screen_MarkVariant(PwWindow* window) {
    screen_Descriptor(window).variantFlag = uiState_IsTrunked();
}
void screen_SetLabelA(PwWindow* window, LabelText label) {
    uiSvc_SetLabelText(label, screen_Descriptor(window).labelA);
}
void screen_SetLabelB(PwWindow* window, LabelText label) {
    uiSvc_SetLabelText(label, screen_Descriptor(window).labelB);
}
bool screen_LabelAIsSet(const PwWindow* window) {
    return !isBlank(screen_Descriptor(window).labelA);
}
bool screen_LabelBIsSet(const PwWindow* window) {
    return !isBlank(screen_Descriptor(window).labelB);
}
void screen_SetTitleShort(PwWindow* window, ShortText title) {
    uiSvc_GetShortText(title, screen_Descriptor(window).title, UI_TITLE_SIZE);
}
void screen_SetTitleText(PwWindow* window, UiText text) {
    uiSvc_GetText(text, screen_Descriptor(window).title, UI_TITLE_SIZE);
}
void screen_SetTitleMenuLabel(PwWindow* window, ScreenId screen) {
    screen_GetMenuLabel(screen, screen_Descriptor(window).title, UI_TITLE_SIZE);
}
void screen_SetCallTarget(PwWindow* window, ChannelEntry channel) {
    screen_Descriptor(window).callTarget = channel;
}
ChannelEntry screen_GetCallTarget(const PwWindow* window) {
    return screen_Descriptor(window).callTarget;
}

// --- The question to PERS

bool uiMode_Request(PwWindow* window, uint32_t subMode, uint32_t argument, uint32_t option,
                    void (*done)(bool succeeded)) {
    constexpr uint32_t ABOUT_CHANNEL = 2;
    if (std::exchange(self.modeAsked, true)) return false;
    self.modeDone = done;
    self.modeGuard =
        osTimer_CreateFunction([] { osMsg_Call<onNoModeAnswer>(TASK_ID_UIMMI_ENGINE); });
    osTimer_Start(self.modeGuard, MODE_ANSWER_MS);
    pers_Post(ChannelStatusQuery{.firstWord = ABOUT_CHANNEL,
                                 .subject = subMode,
                                 .subMode = argument,
                                 .argument = option,
                                 .option = option});
    if (descriptorOf(window)) screen_MarkModeWait(window);
    return true;
}

bool uiMode_RequestPending() { return self.modeAsked || uiState_UnitBusy(); }

void uiMode_OnAnswer(const TaskMessageBody& body) {
    const auto& answer = static_cast<const ChannelStatusAnswer&>(body);
    if (self.modeAsked && uiState_MatchesNotice(answer)) endModeRequest(answer.result == 0);
}

void uiMode_ClearWait(PwWindow* window) {
    ScreenDescriptor* descriptor = descriptorOf(window);
    if (descriptor && !descriptor->callPending) return;
    if (descriptor) descriptor->callPending = descriptor->callValue = false;
    self.modeDone = nullptr;
    endModeRequest(false);
}

void screen_MarkModeWait(PwWindow* window) {
    for (PwWindow* below = window->parent; descriptorOf(below); below = below->parent) {
        descriptorOf(below)->callPending = false;
    }
    ScreenDescriptor& descriptor = screen_Descriptor(window);
    descriptor.callPending = true;
    descriptor.callValue = !self.modeAsked;  // with no question open, the last answer holds
    if (descriptor.callValue) descriptor.callTarget = uiState_CurrentParty();
}

bool screen_AncestorWaits(const PwWindow* window) {
    for (PwWindow* below = window->parent; descriptorOf(below); below = below->parent) {
        if (descriptorOf(below)->callPending) return true;
    }
    return false;
}

bool screen_IsWaitingForMode(const PwWindow* window) {
    return screen_Descriptor(window).callPending && !screen_Descriptor(window).callValue;
}

bool screen_ConfirmMode(PwWindow* window, const TaskMessageBody& body) {
    if (!screen_IsWaitingForMode(window)) return false;
    const ChannelEntry channel = static_cast<const ChannelStatusAnswer&>(body).channel;
    screen_Descriptor(window).callValue = true;
    screen_SetCallTarget(window, channel != SCREEN_NO_TARGET ? channel : uiState_CurrentParty());
    return true;
}

// --- Back to the default screen

void screen_ScheduleRefresh() {
    if (std::exchange(self.refreshPending, true)) return;
    osMsg_Call<flushPendingRefresh>(TASK_ID_UIMMI_ENGINE);
}

void screen_RefreshUnlessTyping() {
    if (screen_StackHasKind(SCREEN_KIND_LIST) || screen_StackHasKind(SCREEN_KIND_DIGITS)) return;
    screen_ScheduleRefresh();
}

void screen_FlushRefresh() {
    if (self.defaultWindow) Pw_SendRefresh(self.defaultWindow, 1, 1);
    self.refreshPending = false;  // also what the closing screens have asked for
}
void screen_FlushPendingRefresh() { flushPendingRefresh(); }
void screen_PostSignal805A() { ui_Signal(SIGNAL_RETURN_HOME); }
void screen_OnSignal805A() { screen_FlushRefresh(); }

bool screen_ForwardSignal(const TaskMessageBody& message) {
    if (!self.running) {
        const bool expected = mmi_GetState() == MMI_BETWEEN || message.id == SIGNAL_POPUP_TIMER;
        if (!expected) sysErr_Record(601, mmi_GetState(), message.id);
        return false;
    }
    flushPendingRefresh();
    return self.root->focus && Pw_SendMessage(self.root, message);
}

void screen_OnUnitMessage(bool restarts) {
    if (!self.running) return;
    if (screen_GetWindowKind(self.defaultWindow) == SCREEN_KIND_HOME) {
        home_ShowRestart(self.defaultWindow, restarts);
        screen_FlushRefresh();
    }
    screen_Repaint(false);
}

// --- Painting

void screen_MarkDirty(PwGc& gc) {
    if (ScreenDescriptor* descriptor = descriptorOf(gc.window)) {
        descriptor->dirty = true;
    } else {
        sysErr_Record(1570);
    }
}

void screen_Redraw(PwWindow* window) {
    if (!window || window->destroyed || !Pw_WindowIsVisible(window)) return;
    markTree(window);
    screen_RequestRepaint();
}

void screen_RequestRepaint() {
    if (!std::exchange(self.repaintPosted, true)) ui_Signal(SIGNAL_REPAINT);
    self.repaintCount++;
}

// A window's parts are painted over it, so they follow whenever it is painted.
void screen_PaintTree(PwWindow* window, bool force) {
    ScreenDescriptor* descriptor = descriptorOf(window);
    const bool paints = descriptor && (force || descriptor->dirty);
    if (paints) {
        if (!force) descriptor->dirty = false;
        paint(window, *descriptor);
    }
    for (PwWindow* child = window->firstChild; child; child = child->nextSibling) {
        if (paints && !force && !child->focusable) markTree(child);
        screen_PaintTree(child, force);
    }
}

void screen_Repaint(bool full) {
    const PwEventScope scope;
    if (full) return ui_Signal(SIGNAL_CAPTURE_DONE, self.running ? capture() : CAPTURE_NO_SCREEN);
    draw_CaptureStop();
    if (self.repaintCount == 0 || !self.drawingOn || !self.base) {
        self.repaintPosted = false;
        return;
    }
    if (drawLink_IsOn()) drawLink_OpenBatch();
    screen_PaintTree(self.base, false);
    screen_PaintTree(self.base, false);  // what that has changed: a screen sets and hides the bars
    if (drawLink_IsOn()) drawLink_CloseBatch();
    self.repaintCount = 0;
    ScreenDescriptor* top = descriptorOf(screen_GetTopWindow());
    const PwWindow* former = self.shown;
    const bool stays = former == self.defaultWindow && former == screen_GetTopWindow();
    if (stays && !holds(top->labelA, self.shownA)) self.renamedMs = osClock_Milliseconds();
    screen_NoteShown();
    if (top && std::exchange(top->hasNews, false)) {
        self.newsShownMs = osClock_Milliseconds();
        self.newsTookMenu = top->kind == SCREEN_KIND_POPUP && former != self.defaultWindow;
    }
    osTask_RunWhenIdle(screen_PostPaint, 0);
}

void screen_EnableDrawing() {
    if (!std::exchange(self.drawingOn, true)) screen_Repaint(false);
}
void screen_DisableDrawing() {
    screen_Repaint(false);
    self.drawingOn = false;
}

void screen_FillBackground(PwGc& gc, PwColour colour) {
    const PwColour former = std::exchange(gc.colour, colour);
    draw_FillRect(gc, 0, 0, gc.window->rect.width, gc.window->rect.height);
    gc.colour = former;
}

void screen_MarkNews(PwWindow* window) { screen_Descriptor(window).hasNews = true; }
void screen_MarkCall() {
    // On the default screen it covers whatever else was new there.
    screen_Descriptor(self.defaultWindow).hasNews = self.shown != self.defaultWindow;
}

bool screen_Shows(UiKey key) {
    const ScreenDescriptor* top = descriptorOf(screen_GetTopWindow());
    if (self.shown == screen_GetTopWindow()) {
        const uint64_t nowMs = osClock_Milliseconds(), shownForMs = nowMs - self.newsShownMs;
        const bool hasCall = self.shown == self.defaultWindow;
        if ((hasCall || self.newsTookMenu) && shownForMs < READING_OF_CALL_MS) return false;
        if (key == UI_KEY_RIGHT && shownForMs < READING_MS) return false;
        if (key == UI_KEY_LEFT && nowMs - self.renamedMs < READING_LABEL_MS) return false;
    }
    if (self.repaintCount == 0 || !self.drawingOn || !top) return true;
    if (self.shown != screen_GetTopWindow()) return false;
    if (key == UI_KEY_LEFT) return holds(top->labelA, self.shownA);
    return key != UI_KEY_RIGHT || (!top->hasNews && holds(top->labelB, self.shownB));
}

void screen_NoteShown() {
    if (std::exchange(self.shown, screen_GetTopWindow()) != screen_GetTopWindow()) {
        self.newsShownMs = self.renamedMs = 0;
    }
    const ScreenDescriptor* top = descriptorOf(self.shown);
    self.shownA = top ? top->labelA : ScreenLabel{};
    self.shownB = top ? top->labelB : ScreenLabel{};
}

PwRect screen_GetClientArea() { return self.base ? self.base->rect : PwRect{}; }

int list_RowsThatFit(const PwWindow* window, Font font, int top, int extra) {
    if (!disp_HasDisplay()) return 1;
    const DisplayProfile& profile = disp_Profile();
    const int margin = profile.barLayout == BARS_NONE ? 0 : profile.barMargin;
    const int step = disp_GetFontHeight(font) + extra + profile.rowGap;
    const int room = window->rect.height - top - margin + profile.rowGap;
    return step > 0 ? std::clamp(room / step, 0, SCREEN_MOST_ROWS) : 0;
}

bool list_RowPositions(const PwWindow* window, int count, int extra, int top, int rowHeight,
                       int* positions) {
    if (count == 0) sysErr_Record(2042);
    if (count == 0 || !disp_HasDisplay()) return false;
    const DisplayProfile& profile = disp_Profile();
    const int step = rowHeight + extra + profile.rowGap;
    const int total = step * count - profile.rowGap;
    int first = top + (window->rect.height - top - profile.barMargin - total) / 2;
    if (profile.barLayout == BARS_TITLE) first += profile.barMargin;
    if (profile.barLayout == BARS_SHARED) first += profile.barMargin / 2;
    for (int i = 0; i < count; i++) positions[i] = first + i * step;
    return true;
}
