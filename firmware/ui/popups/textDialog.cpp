#include "ui/popups/textDialog.h"

#include <algorithm>

#include "platform/osTimer.h"
#include "ui/engine/uiEvents.h"
#include "ui/popups/textWrap.h"
#include "ui/screens/widgets.h"

namespace {

constexpr size_t MOST_ROWS = 15;
constexpr uint16_t SIGNAL_TEXT_DIALOG_OVER = 0x802B;

struct Dialog : ScreenDescriptor {
    bool centred;
    char rows[MOST_ROWS][POPUP_LINE_SIZE];
    int firstRow;
    int rowCount;
    SoftTimer* timer;
    PwWindow* rowsWindow;
    DialogCallback onEvent;
    bool paintedByCallback;
};

Dialog* dialogOf(PwWindow* window) {
    if (screen_GetWindowKind(window) == SCREEN_KIND_DIALOG)
        return &screen_GetPrivate<Dialog>(window);
    sysErr_Record(100, screen_GetWindowKind(window));
    return nullptr;
}

int visibleRows(const Dialog& dialog) {
    return std::min(dialog.rowCount, list_RowsThatFit(dialog.rowsWindow, FONT_TEXT, 0));
}
bool hasMoreBelow(const Dialog& dialog) {
    return dialog.firstRow + visibleRows(dialog) < dialog.rowCount;
}

ScreenAnswer ask(PwWindow* window, DialogEvent event) {
    const DialogCallback callback = screen_GetPrivate<Dialog>(window).onEvent;
    if (callback == nullptr) return ANSWER_NONE;
    const PwEventScope scope;
    uint8_t levels = 0;
    const ScreenAnswer answer = callback(window, event, &levels);
    if (answer == ANSWER_USED || answer == ANSWER_REFUSED) uiEvt_AnswerKey(answer == ANSWER_USED);
    if (levels == 0 && event <= DIALOG_DOWN_KEY) widget_StartTimeout();
    if (!window->destroyed || levels == CLOSE_TO_DEFAULT) screen_ApplyLevels(window, levels);
    return answer;
}

void paintRows(PwGc& gc) {
    const Dialog& dialog = screen_GetPrivate<Dialog>(gc.window->parent);
    const int count = visibleRows(dialog), margin = disp_Profile().margin;
    if (dialog.paintedByCallback) return;
    screen_FillBackground(gc, dialog.colourA);
    disp_SetElementColour(gc, FONT_TEXT, dialog.colourB);
    int tops[SCREEN_MOST_ROWS];
    if (count == 0 ||
        !list_RowPositions(gc.window, count, 0, 0, disp_GetFontHeight(FONT_TEXT), tops))
        return;
    for (int i = 0; i < count; i++) {
        const char* row = dialog.rows[dialog.firstRow + i];
        if (dialog.centred) {
            widget_DrawCentred(gc, tops[i], row);
        } else {
            widget_DrawFitted(gc, margin, tops[i], gc.window->rect.width - margin, row);
        }
    }
}

void dialog_Paint(PwGc& gc) {
    Dialog& dialog = screen_GetPrivate<Dialog>(gc.window);
    dialog.paintedByCallback = dialog_Notify(gc.window, DIALOG_PAINT);
    if (dialog.paintedByCallback) return;
    screen_FillBackground(gc, dialog.colourA);
    widget_SetSoftKeyBar(dialog.labelA, dialog.labelB, dialog.firstRow > 0, hasMoreBelow(dialog));
}

void scroll(PwWindow* window, bool up) {
    Dialog& dialog = screen_GetPrivate<Dialog>(window);
    if (dialog_Notify(window, up ? DIALOG_UP_KEY : DIALOG_DOWN_KEY)) return;
    if (up ? dialog.firstRow == 0 : !hasMoreBelow(dialog)) return uiEvt_PostEvent6();
    dialog.firstRow += up ? -1 : 1;
    screen_Redraw(window);
}

bool onKey(PwWindow* window, UiKey key) {
    if ((key >= UI_KEY_F1 && key <= UI_KEY_ACCESSORY_B) || key == UI_KEY_HOOK) return false;
    if (key == UI_KEY_TALK) return ask(window, DIALOG_TALK_KEY) != DIALOG_PASSES_TALK_KEY;
    if (key == UI_KEY_UP || key == UI_KEY_DOWN) {
        scroll(window, key == UI_KEY_UP);
        return true;
    }
    const bool isSoftKey = key == UI_KEY_LEFT || key == UI_KEY_RIGHT;
    if (!isSoftKey ||
        !dialog_Notify(window, key == UI_KEY_LEFT ? DIALOG_LEFT_KEY : DIALOG_RIGHT_KEY)) {
        uiEvt_PostEvent6();
    }
    return true;
}

bool onMessage(PwWindow* window, const TaskMessageBody& message) {
    if (message.id == PopupRequest::ID) {
        popup_HandleRequest(static_cast<const PopupRequest&>(message), window, false);
    } else if (message.id == SIGNAL_TEXT_DIALOG_OVER) {
        dialog_Notify(window, DIALOG_TIMER);
    } else {
        return message.id == SIGNAL_KEY_REPEAT;
    }
    return true;
}

void takeColours(ScreenDescriptor& descriptor) {
    descriptor.colourA = disp_GetColour(COLOUR_DIALOG_BACKGROUND);
    descriptor.colourB = disp_GetColour(COLOUR_DIALOG_TEXT);
}

bool dialog_OnEvent(const PwEvent& event) {
    PwWindow* window = event.window;
    Dialog& dialog = screen_GetPrivate<Dialog>(window);
    if (dialog.callback != nullptr && dialog.callback(event)) return true;
    switch (event.kind) {
        case PW_EVENT_KEY:
            return onKey(window, widget_Mask25(event.value));
        case PW_EVENT_MESSAGE:
            return onMessage(window, *event.message);
        case PW_EVENT_KEY_RELEASE:
        case PW_EVENT_FOCUS_OUT:
            return false;
        case PW_EVENT_REFRESH:
            if (screen_IsReturn(event)) Pw_WindowDestroy(window);
            break;
        case PW_EVENT_FOCUS_IN:
            statusBanner_Hide();
            widget_ShowSoftKeyBar();
            break;
        case PW_EVENT_DESTROY:
            dialog_Notify(window, DIALOG_DESTROYED);
            if (dialog.timer != nullptr) osTimer_Delete(&dialog.timer);
            screen_DestroyWindow(window);
            break;
        case PW_EVENT_COLOURS:
            takeColours(dialog);
            break;
    }
    return true;
}

ScreenAnswer returnHome(PwWindow*, DialogEvent event, uint8_t* levels) {
    if (event != DIALOG_LEFT_KEY && event != DIALOG_TIMER) return ANSWER_NONE;
    return popup_Answer(event == DIALOG_TIMER ? ANSWER_QUIET : ANSWER_USED, levels,
                        CLOSE_TO_DEFAULT);
}

}  // namespace

PwWindow* dialog_Create(PwWindow* parent, ScreenId screen, bool centred) {
    ScreenDescriptor descriptor;
    screen_InitDescriptor(descriptor, 0, SCREEN_OWN_UNIT);
    screen_FillDescriptor(descriptor, screen);
    descriptor.kind = SCREEN_KIND_DIALOG;
    takeColours(descriptor);
    if (parent == nullptr) parent = screen_GetTopWindow();
    PwWindow* window = screen_CreateWindowLike(parent, descriptor, sizeof(Dialog));
    screen_SetCallbacks(window, dialog_Paint, dialog_OnEvent);

    PwRect rows = window->rect;
    rows.height -= static_cast<int16_t>(widget_SoftKeyBarHeight());
    Dialog& dialog = screen_GetPrivate<Dialog>(window);
    dialog.centred = centred;
    dialog.rowsWindow = screen_CreateWindow(window, rows, nullptr, 0);
    screen_SetPaint(dialog.rowsWindow, paintRows);
    return window;
}

void dialog_SetText(PwWindow* window, const char* text, uint32_t ms, DialogCallback callback) {
    Dialog* dialog = dialogOf(window);
    if (dialog == nullptr) return;
    const int width = window->rect.width - 2 * disp_Profile().margin;
    dialog->onEvent = callback;
    dialog->firstRow = 0;
    dialog->rowCount =
        static_cast<int>(text_WrapLines(text, FONT_TEXT, FONT_TEXT, width, dialog->rows).lines);
    screen_MapPair(window, dialog->rowsWindow);
    screen_Focus(window);
    screen_Redraw(window);
    if (ms == 0) return;
    if (dialog->timer == nullptr) {
        dialog->timer = osTimer_CreateEventForTask(SIGNAL_TEXT_DIALOG_OVER, TASK_ID_UIMMI_ENGINE);
    }
    osTimer_Start(dialog->timer, ms);
}

bool dialog_Notify(PwWindow* window, DialogEvent event) {
    return dialogOf(window) != nullptr && ask(window, event) != ANSWER_NONE;
}

void dialog_ShowForAWhile(ScreenId screen, const char* text, uint32_t ms) {
    PwWindow* dialog = dialog_Create(nullptr, screen, true);
    screen_SetLabelA(dialog, LABEL_BACK);
    dialog_SetText(dialog, text, ms, returnHome);
}
