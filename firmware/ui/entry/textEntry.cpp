#include "ui/entry/textEntry.h"

#include <algorithm>
#include <utility>

#include "platform/osTimer.h"
#include "settings/screens.h"
#include "storage/config/paramDb.h"
#include "ui/engine/uiDial.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/entry/textArea.h"
#include "ui/popups/popup.h"
#include "ui/screens/widgets.h"

namespace {

constexpr uint32_t BLINK_MS = 1000;
constexpr uint32_t USUAL_TAP_MS = 1000;
constexpr size_t MOST_SIGNS = 30;

// Characters, not bytes: the cursor moves over them.
struct Codes {
    char32_t codes[TEXT_ENTRY_BYTES + 1];
    size_t count;
    std::u32string_view view() const { return {codes, count}; }
};

// What a key writes, press after press.
struct KeyRow {
    char32_t codes[MOST_SIGNS + 1];
    size_t count;
};

struct Editor : ScreenDescriptor {
    Font font;
    size_t minLength;
    TextLimit limit;
    Codes written;
    char text[TEXT_ENTRY_BYTES + 1];  // the same
    size_t cursor;
    size_t firstLine;
    bool changed;
    bool overwrite;
    bool cursorShown;
    SoftTimer* blinkTimer;

    SoftTimer* tapTimer;
    UiKey pressedKey;  // that may repeat
    UiKey tapKey;      // none: the last character stands
    KeyRow tapRow;
    size_t tapIndex;
    CaseMode caseMode;
    InputClass inputClass;
    char32_t lastChar;

    bool endsDial;
    bool previewAllowed;
    bool preview;
    bool previewKeys;
    bool counterShown;
    uint16_t uiFlag;
    uint32_t tag;
    LabelText previewLabels[3];  // left, right, middle
    LabelText leftLabel;
    LabelText rightLabel;
    TextEntryCallback onOp;
};

Editor& editorOf(const PwWindow* window) { return screen_GetPrivate<Editor>(window); }

Editor* editorOrError(const PwWindow* window, int error) {
    if (window != nullptr && screen_GetWindowKind(window) == SCREEN_KIND_LIST)
        return &editorOf(window);
    sysErr_Record(error);
    return nullptr;
}

TextEntryAnswer ask(PwWindow* window, TextEntryOp op, uint8_t* levels = nullptr) {
    const Editor& editor = editorOf(window);
    if (editor.onOp == nullptr) return TEXT_ENTRY_GO_ON;
    uint8_t unread = 0;
    return editor.onOp(window, {editor.text, editor.previewAllowed, editor.preview, editor.changed},
                       op, levels != nullptr ? levels : &unread);
}

bool allows(PwWindow* window, TextEntryOp op) {
    const TextEntryAnswer answer = ask(window, op);
    return answer != TEXT_ENTRY_REFUSED && answer != TEXT_ENTRY_QUIET;
}

// --- Measures

size_t bytesOf(char32_t code) {
    return code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
}

size_t costOf(const TextLimit& limit, char32_t code) {
    if (limit.unit == TEXT_UNIT_CHARACTERS) return 1;
    if (limit.unit != TEXT_UNIT_ENCODED || limit.encoding == UNITS_OF_UTF8) return bytesOf(code);
    return limit.encoding == UNITS_OF_UTF16 && code >= 0x10000 ? 2 : 1;
}

size_t unitsOf(const TextLimit& limit, std::u32string_view text) {
    size_t units = 0;
    for (const char32_t code : text) units += costOf(limit, code);
    return units;
}

bool fits(const TextLimit& limit, std::u32string_view text) {
    return unitsOf(limit, text) <= limit.most && unitsOf({}, text) <= TEXT_ENTRY_BYTES;
}

void textEntry_UpdateCase(Editor& editor) {
    if (editor.caseMode != CASE_LOWER && editor.caseMode != CASE_FIRST_UPPER) return;
    const std::u32string_view before = editor.written.view().substr(0, editor.cursor);
    const size_t last = before.find_last_not_of(U' ');
    editor.caseMode = last == before.npos || before[last] == '.' ? CASE_FIRST_UPPER : CASE_LOWER;
}

void take(Editor& editor, const Codes& codes) {
    editor.written = codes;
    baseLib_UcsEncode({editor.text, sizeof editor.text}, nullptr, TEXT_CODEC_UTF8, codes.view());
    if (codes.count == 0) *editor.text = 0;
    editor.cursor = std::min(editor.cursor, codes.count);
}

void takeWhatFits(Editor& editor, const char* text) {
    Codes codes{};
    const TextSource source{text, strlen(text)};
    for (size_t at = 0; at < source.size && codes.count < TEXT_ENTRY_BYTES; codes.count++) {
        if (baseLib_TextDecodeChar(&codes.codes[codes.count], &at, TEXT_CODEC_UTF8, source) !=
            TEXT_OK) {
            sysErr_Record(653, at);
            break;
        }
    }
    while (!fits(editor.limit, codes.view())) codes.count--;
    take(editor, codes);
}

// So many characters from there on give way to the new ones. False: that doesn't fit.
bool replace(Editor& editor, size_t at, size_t count, std::u32string_view with) {
    const std::u32string_view old = editor.written.view();
    Codes codes{};
    for (const std::u32string_view part : {old.substr(0, at), with, old.substr(at + count)}) {
        codes.count += part.copy(codes.codes + codes.count, part.size());
    }
    if (!fits(editor.limit, codes.view())) return false;
    take(editor, codes);
    editor.changed = true;
    return true;
}

// --- Writing

bool moveCursor(PwWindow* window, TextEntryOp op) {
    Editor& editor = editorOf(window);
    const size_t before = editor.cursor;
    if (before == (op == TEXT_ENTRY_CURSOR_LEFT ? 0 : editor.written.count)) return false;
    editor.cursor = op == TEXT_ENTRY_CURSOR_LEFT ? before - 1 : before + 1;
    const bool allowed = allows(window, op);
    if (!allowed) editor.cursor = std::min(before, editor.written.count);
    textEntry_UpdateCase(editor);
    return allowed;
}

bool textEntry_InsertChar(PwWindow* window, char32_t code) {
    Editor& editor = editorOf(window);
    editor.lastChar = code;
    if (!allows(window, TEXT_ENTRY_INSERTS)) return false;
    if (editor.overwrite && editor.cursor == editor.written.count) return false;
    return replace(editor, editor.cursor, editor.overwrite, {&code, 1}) &&
           moveCursor(window, TEXT_ENTRY_INSERTED);
}

// The callback may refuse a character, however it is reached.
bool textEntry_ReplaceLast(PwWindow* window, char32_t code) {
    Editor& editor = editorOf(window);
    if (editor.cursor == 0) {
        sysErr_Record(1157);
        return false;
    }
    editor.lastChar = code;
    return allows(window, TEXT_ENTRY_INSERTS) && replace(editor, editor.cursor - 1, 1, {&code, 1});
}

bool deleteLast(PwWindow* window) {
    Editor& editor = editorOf(window);
    const size_t at = editor.cursor - 1;
    if (!moveCursor(window, TEXT_ENTRY_CURSOR_LEFT)) return false;
    return replace(editor, at, 1, {});
}

bool textEntry_CharAllowed(InputClass inputClass, char32_t code) {
    const bool isDigit = code >= '0' && code <= '9';
    switch (inputClass) {
        case INPUT_DIGITS:
            return isDigit;
        case INPUT_DIGITS_STAR:
            return isDigit || code == '*';
        case INPUT_DIAL:
            return isDigit || code == '*' || code == '#';
        case INPUT_ASCII:
            return code >= ' ' && code <= '~';
        case INPUT_ANY:
            return code >= ' ' && code <= 0x25A1;
    }
    return false;
}

template <class Add>
void textEntry_LoadPunctuation(bool ofNumbers, Add add) {
    if (!paramDb_IsLoaded(2)) return;
    const size_t count = paramDb_RecordCount(ofNumbers ? table_numberSigns : table_punctuation);
    for (uint16_t record = 0; record < std::min(count, MOST_SIGNS); record++) {
        char text[5];
        char32_t code;
        paramDb_ReadText(ofNumbers ? numberSigns_character : punctuation_character, record, text);
        if (baseLib_TextDecodeChar(&code, nullptr, TEXT_CODEC_UTF8, {text, strlen(text)}) !=
            TEXT_OK) {
            sysErr_Record(145, record);
            return;
        }
        add(code);
    }
}

KeyRow textEntry_KeyRow(const Editor& editor, UiKey key) {
    constexpr std::string_view letters[] = {" ",   "",    "ABC",  "DEF", "GHI",
                                            "JKL", "MNO", "PQRS", "TUV", "WXYZ"};
    const char digit = key_ToDigit(key);
    KeyRow row{};
    const auto add = [&](char32_t code) {
        if (textEntry_CharAllowed(editor.inputClass, code)) row.codes[row.count++] = code;
    };
    const bool ofNumbers = editor.caseMode == CASE_DIGITS;
    if (ofNumbers) add(digit);
    if (digit == '1') textEntry_LoadPunctuation(ofNumbers, add);
    if (ofNumbers) return row;
    for (const char letter : letters[digit - '0'])
        add(editor.caseMode == CASE_LOWER ? baseLib_ToLower(letter) : letter);
    add(digit);
    return row;
}

uint32_t tapMs() {
    const uint32_t ms = paramDb_IsLoaded(2) ? paramDb_ReadField(display_multiTapMs) : 0;
    return ms != 0 ? ms : USUAL_TAP_MS;
}

char32_t textEntry_NextTapChar(Editor& editor) {
    editor.tapIndex = (editor.tapIndex + 1) % editor.tapRow.count;
    return editor.tapRow.codes[editor.tapIndex];
}

// True: a character has been written. The key may go on changing it while it is tapKey.
bool tap(PwWindow* window, UiKey key, bool goesOn) {
    Editor& editor = editorOf(window);
    if (goesOn) {
        const bool replaced = textEntry_ReplaceLast(window, textEntry_NextTapChar(editor));
        textEntry_UpdateCase(editor);
        editor.tapKey = key;
        return replaced;
    }
    editor.tapRow = textEntry_KeyRow(editor, key);
    editor.tapIndex = 0;
    if (editor.tapRow.count == 0 || !textEntry_InsertChar(window, editor.tapRow.codes[0]))
        return false;
    if (editor.tapRow.count > 1) editor.tapKey = key;
    return true;
}

bool stepCase(PwWindow* window, bool tapPends) {
    Editor& editor = editorOf(window);
    for (uint32_t steps = 0; steps < CASE_DIGITS; steps++) {
        editor.caseMode = CaseMode{editor.caseMode % CASE_DIGITS + 1};
        if (ask(window, TEXT_ENTRY_CASE_CHANGED) != TEXT_ENTRY_QUIET) break;
    }
    if (!tapPends || editor.caseMode == CASE_DIGITS) return true;
    const char32_t last = editor.written.codes[editor.cursor - 1];
    textEntry_ReplaceLast(
        window, editor.caseMode == CASE_LOWER ? baseLib_ToLower(last) : baseLib_ToUpper(last));
    if (editor.caseMode == CASE_FIRST_UPPER) editor.caseMode = CASE_LOWER;
    return true;
}

bool textEntry_LeavePreview(PwWindow* window, bool toEnd) {
    Editor& editor = editorOf(window);
    if (!uiSvc_AnyFlag() || editor.previewLabels[2] == LABEL_NONE ||
        !allows(window, TEXT_ENTRY_OPENED))
        return false;
    editor.preview = false;
    editor.cursor = toEnd ? editor.written.count : 0;
    textEntry_UpdateCase(editor);
    return true;
}

// --- Keys

void restartBlink(PwWindow* window) {
    Editor& editor = editorOf(window);
    if (window != screen_GetTopWindow()) return;
    editor.cursorShown = true;
    osTimer_StartPeriodic(editor.blinkTimer, BLINK_MS);
}

bool deletes(const Editor& editor) {
    return !editor.overwrite && !editor.preview && editor.cursor != 0;
}

LabelText rightLabelOf(const Editor& editor) {
    if (editor.preview) return editor.previewLabels[1];
    return strlen(editor.text) >= editor.minLength ? editor.rightLabel : LABEL_NONE;
}

TextEntryAnswer usedIf(bool used) { return used ? TEXT_ENTRY_USED : TEXT_ENTRY_REFUSED; }

TextEntryAnswer onSoftKey(PwWindow* window, UiKey key, uint8_t* levels) {
    const Editor& editor = editorOf(window);
    if (key == UI_KEY_LEFT) {
        if (deletes(editor)) return usedIf(deleteLast(window));
        if (editor.onOp != nullptr) return ask(window, TEXT_ENTRY_LEFT_KEY, levels);
        *levels = editor.leftLabel != LABEL_NONE;
        return usedIf(*levels != 0);
    }
    if (key == UI_KEY_TALK && uiState_UiVariantNot1() && editor.uiFlag == 0)
        return TEXT_ENTRY_QUIET;
    if (rightLabelOf(editor) == LABEL_NONE || screen_IsWaitingForMode(window))
        return TEXT_ENTRY_REFUSED;
    if (key == UI_KEY_RIGHT) return ask(window, TEXT_ENTRY_RIGHT_KEY, levels);
    // On a site nobody hears him whose key has no use here, and he must know it.
    const TextEntryAnswer answer = ask(window, TEXT_ENTRY_TALK_KEY, levels);
    return answer == TEXT_ENTRY_GO_ON ? TEXT_ENTRY_REFUSED : answer;
}

TextEntryAnswer react(PwWindow* window, UiKey key, UiKey tapped, uint8_t* levels) {
    Editor& editor = editorOf(window);
    if (key == UI_KEY_LEFT || key == UI_KEY_RIGHT || key == UI_KEY_TALK)
        return onSoftKey(window, key, levels);
    if (key == UI_KEY_HASH && editor.inputClass == INPUT_DIAL)
        return usedIf(textEntry_InsertChar(window, '#'));
    if (editor.preview) {
        const bool edits = key == UI_KEY_UP || key == UI_KEY_DOWN ||
                           (editor.previewKeys && (key == UI_KEY_F3 || key == UI_KEY_F4));
        return usedIf(edits &&
                      textEntry_LeavePreview(window, key == UI_KEY_DOWN || key == UI_KEY_F4));
    }
    if (key >= UI_KEY_0 && key <= UI_KEY_9) return usedIf(tap(window, key, key == tapped));
    if (key == UI_KEY_STAR)
        return usedIf(editor.inputClass != INPUT_DIGITS && textEntry_InsertChar(window, '*'));
    if (key == UI_KEY_HASH)
        return usedIf(editor.inputClass == INPUT_ASCII && stepCase(window, tapped != UI_KEY_NONE));
    if (key == UI_KEY_UP) return usedIf(moveCursor(window, TEXT_ENTRY_CURSOR_LEFT));
    if (key == UI_KEY_DOWN)
        return usedIf(tapped != UI_KEY_NONE || moveCursor(window, TEXT_ENTRY_CURSOR_RIGHT));
    return TEXT_ENTRY_QUIET;
}

void onKey(PwWindow* window, UiKey key) {
    Editor& editor = editorOf(window);
    widget_StopTimeout();
    osTimer_Stop(editor.tapTimer);
    editor.pressedKey = key;
    uint8_t levels = 0;
    const TextEntryAnswer answer =
        react(window, key, std::exchange(editor.tapKey, UI_KEY_NONE), &levels);
    if (answer == TEXT_ENTRY_USED || answer == TEXT_ENTRY_REFUSED)
        uiEvt_AnswerKey(answer == TEXT_ENTRY_USED);
    if (window->destroyed) return;
    if (editor.tapKey != UI_KEY_NONE) osTimer_Start(editor.tapTimer, tapMs());
    restartBlink(window);
    screen_Redraw(window);
    screen_ApplyLevels(window, levels);
}

// A held key writes, moves or deletes on; it doesn't go on to close the editor or to send.
void onRepeat(PwWindow* window) {
    const Editor& editor = editorOf(window);
    const UiKey key = key_GetLastKey();
    const bool acts =
        key == UI_KEY_RIGHT || key == UI_KEY_TALK || (key == UI_KEY_LEFT && !deletes(editor));
    if (key == editor.pressedKey && key != UI_KEY_NONE && !acts && screen_HasFocus(window))
        onKey(window, key);
}

void clear(PwWindow* window) {
    Editor& editor = editorOf(window);
    replace(editor, 0, editor.written.count, {});
    editor.tapKey = UI_KEY_NONE;
    if (editor.inputClass == INPUT_ASCII) editor.caseMode = CASE_FIRST_UPPER;
}

bool onMessage(PwWindow* window, const TaskMessageBody& message) {
    Editor& editor = editorOf(window);
    if (message.id == SIGNAL_KEY_REPEAT) {
        onRepeat(window);
    } else if (message.id == SIGNAL_SCREEN_TIMEOUT) {
        uiState_ClearPending();
        screen_ScheduleRefresh();
    } else if (message.id == SIGNAL_TAP_OVER) {
        if (!osTimer_IsRunning(editor.tapTimer)) editor.tapKey = UI_KEY_NONE;
        restartBlink(window);
    } else if (message.id == SIGNAL_TEXT_BLINK) {
        if (osTimer_IsRunning(editor.blinkTimer)) editor.cursorShown = !editor.cursorShown;
    } else if (message.id == PopupRequest::ID) {
        popup_OnRequest(static_cast<const PopupRequest&>(message), window);
    } else if (message.id == SIGNAL_CLOSE_PAGE) {
        uiEvt_PostEvent6();
        Pw_WindowDestroy(window);
    } else if (message.id == SIGNAL_TEXT_OPTION && osMsg_EventValue(message) != 0) {
        screen_ScheduleRefresh();
    } else if (message.id == SIGNAL_TEXT_OPTION) {
        clear(window);
    } else if (message.id == ChannelStatusAnswer::ID && screen_ConfirmMode(window, message)) {
        if (ask(window, TEXT_ENTRY_MODE_CONFIRMED) == TEXT_ENTRY_QUIET) uiEvt_PostEvent195();
    } else {
        return false;
    }
    screen_Redraw(window);
    return true;
}

void onClosing(PwWindow* window) {
    Editor& editor = editorOf(window);
    widget_StopWaitTimer();
    osTimer_Delete(&editor.tapTimer);
    osTimer_Delete(&editor.blinkTimer);
    if (editor.endsDial && uiDial_Busy(editor.screenId)) uiDial_End();
    uiMode_ClearWait(window);
    uiState_ClearFlag(editor.uiFlag);
    ask(window, TEXT_ENTRY_CLOSING);
    screen_DestroyWindow(window);
}

void takeColours(ScreenDescriptor& descriptor) {
    descriptor.colourA = disp_GetColour(COLOUR_DIALOG_BACKGROUND);
    descriptor.colourB = disp_GetColour(COLOUR_DIALOG_TEXT);
}

bool textEntry_OnEvent(const PwEvent& event) {
    PwWindow* window = event.window;
    Editor& editor = editorOf(window);
    if (editor.callback != nullptr && editor.callback(event)) return true;
    switch (event.kind) {
        case PW_EVENT_KEY:
            onKey(window, widget_Mask25(event.value));
            break;
        case PW_EVENT_KEY_RELEASE:
            widget_StartTimeout();
            break;
        case PW_EVENT_REFRESH:
            if (screen_IsReturn(event)) Pw_WindowDestroy(window);
            break;
        case PW_EVENT_FOCUS_IN:
            statusBanner_ShowAlternate();
            widget_ShowSoftKeyBar();
            restartBlink(window);
            break;
        case PW_EVENT_FOCUS_OUT:
            osTimer_Stop(editor.tapTimer);
            osTimer_Stop(editor.blinkTimer);
            editor.tapKey = editor.pressedKey = UI_KEY_NONE;
            editor.cursorShown = false;
            break;
        case PW_EVENT_DESTROY:
            onClosing(window);
            break;
        case PW_EVENT_MESSAGE:
            return onMessage(window, *event.message);
        case PW_EVENT_COLOURS:
            takeColours(editor);
            break;
    }
    return true;
}

// --- Painting

ScreenLabel labelOf(LabelText id) {
    ScreenLabel label;
    uiSvc_SetLabelText(id, label);
    return label;
}

void paintCounterLine(const Editor& editor) {
    constexpr UiText caseTexts[] = {TEXT_CASE_LOWER, TEXT_CASE_FIRST_UPPER, TEXT_CASE_UPPER,
                                    TEXT_CASE_DIGITS};
    const Wording caseText(caseTexts[editor.caseMode - CASE_LOWER]);
    const bool counts = editor.counterShown && !editor.preview;
    if (!counts || (editor.written.count == 0 && *editor.title != 0)) {
        widget_SetTitleBar(editor.title);
        if (counts) widget_DrawStatus(caseText);
        return;
    }
    char counter[16];
    const auto used = static_cast<unsigned>(unitsOf(editor.limit, editor.written.view()));
    widget_SetTitleBar(caseText);
    widget_DrawStatus(uiText_Format(counter, sizeof counter, "%u/%u", {used, editor.limit.most}));
}

void textEntry_Paint(PwGc& gc) {
    Editor& editor = editorOf(gc.window);
    screen_FillBackground(gc, editor.colourA);
    paintCounterLine(editor);
    editor.labelB = labelOf(rightLabelOf(editor));
    if (editor.preview) {
        editor.labelA = labelOf(editor.previewLabels[0]);
        editor.previewKeys =
            widget_SetThreeLabelBar(editor.labelA, editor.labelB, labelOf(editor.previewLabels[2]));
        return;
    }
    editor.labelA = labelOf(deletes(editor) ? LABEL_CLEAR : editor.leftLabel);
    widget_SetSoftKeyBar(editor.labelA, editor.labelB, editor.cursor != 0,
                         editor.cursor != editor.written.count);
}

void paintText(PwGc& gc) {
    Editor& editor = editorOf(gc.window->parent);
    disp_SetElementColour(gc, editor.font, editor.colourB);
    textArea_Paint(gc,
                   {.text = editor.written.view(),
                    .cursor = editor.cursor,
                    .hasCursor = !editor.preview,
                    .cursorShown = editor.cursorShown,
                    .overwrites = editor.overwrite,
                    .background = editor.colourA},
                   &editor.firstLine);
}

void takeLimit(Editor& editor, const TextLimit& limit) {
    editor.limit = limit;
    const bool isKnown = limit.encoding >= UNITS_OF_ASCII && limit.encoding <= UNITS_OF_UTF16;
    if (limit.unit != TEXT_UNIT_ENCODED || isKnown) return;
    sysErr_Record(2411, limit.encoding);
    editor.limit.encoding = UNITS_OF_UTF8;
}

}  // namespace

PwWindow* textEntry_Create(PwWindow* parent, bool endsDial) {
    if (parent == nullptr) parent = screen_GetTopWindow();
    if (parent == nullptr) {
        sysErr_Record(255);
        return nullptr;
    }
    ScreenDescriptor descriptor;
    screen_InitDescriptor(descriptor, 0, SCREEN_OWN_UNIT);
    descriptor.screenId = SCREEN_EDITOR;
    descriptor.kind = SCREEN_KIND_LIST;
    descriptor.titleBar = descriptor.softKeyBar = descriptor.takesFunctionKeys = true;
    takeColours(descriptor);
    PwWindow* window = screen_CreateWindowLike(parent, descriptor, sizeof(Editor));
    Editor& editor = editorOf(window);
    editor.font = FONT_TEXT;
    editor.limit = {TEXT_ENTRY_BYTES, TEXT_UNIT_ENCODED, UNITS_OF_UTF8};
    editor.tapTimer = osTimer_CreateEventForTask(SIGNAL_TAP_OVER, TASK_ID_UIMMI_ENGINE);
    editor.blinkTimer = osTimer_CreateEventForTask(SIGNAL_TEXT_BLINK, TASK_ID_UIMMI_ENGINE);
    editor.tapKey = editor.pressedKey = UI_KEY_NONE;
    editor.caseMode = CASE_FIRST_UPPER;
    editor.inputClass = INPUT_ASCII;
    editor.cursorShown = editor.counterShown = true;
    editor.endsDial = endsDial;
    screen_SetCallbacks(window, textEntry_Paint, textEntry_OnEvent);
    return window;
}

void textEntry_Open(PwWindow* window, ShortText titleId, const char* title, const char* text,
                    const TextLimit& limit, LabelText labelA, LabelText labelB,
                    TextEntryCallback callback) {
    if (window == nullptr) window = textEntry_Create(nullptr, false);
    Editor* editor = editorOrError(window, 322);
    if (editor == nullptr) return;
    const PwEventScope scope;
    takeLimit(*editor, limit);
    takeWhatFits(*editor, text != nullptr ? text : "");
    editor->cursor = editor->overwrite || editor->preview ? 0 : editor->written.count;
    editor->changed = false;
    baseLib_StrlcpyUtf8(editor->title, title != nullptr ? title : "", sizeof editor->title);
    if (*editor->title == 0) screen_SetTitleShort(window, titleId);
    editor->onOp = callback;
    editor->leftLabel = labelA;
    editor->rightLabel = labelB;
    ask(window, editor->preview ? TEXT_ENTRY_PREVIEWED : TEXT_ENTRY_OPENED);
    if (window->destroyed) return;
    PwWindow* area = screen_CreateWindow(window, widget_RowArea(window), nullptr, 0);
    screen_SetPaint(area, paintText);
    textEntry_UpdateCase(*editor);
    screen_MapPair(window, area);
    screen_Focus(window);
}

void textEntry_OpenWith(PwWindow* window, ShortText titleId, const char* title, const char* text,
                        uint16_t most, TextUnit unit, LabelText labelA, LabelText labelB,
                        TextEntryCallback callback) {
    textEntry_Open(window, titleId, title, text, {most, unit, UNITS_OF_UTF8}, labelA, labelB,
                   callback);
}

void textEntry_SetInputClass(PwWindow* window, InputClass inputClass) {
    Editor* editor = editorOrError(window, 551);
    if (editor == nullptr) return;
    editor->inputClass = inputClass;
    editor->caseMode = inputClass == INPUT_ASCII ? CASE_FIRST_UPPER : CASE_DIGITS;
}

void textEntry_SetCaseMode(PwWindow* window, CaseMode mode) {
    Editor* editor = editorOrError(window, 569);
    if (editor != nullptr && editor->inputClass == INPUT_ASCII) editor->caseMode = mode;
}

CaseMode textEntry_GetCaseMode(PwWindow* window) {
    const Editor* editor = editorOrError(window, 583);
    return editor != nullptr ? editor->caseMode : CaseMode{};
}

void textEntry_SetCounterShown(PwWindow* window, bool shown) {
    editorOf(window).counterShown = shown;
}

void textEntry_SetMinLength(PwWindow* window, uint8_t length) {
    if (length <= TEXT_ENTRY_BYTES) editorOf(window).minLength = length;
}

void textEntry_SetScreenId(PwWindow* window, ScreenId screen) {
    constexpr ScreenId LAST_OF_TABLE{424};
    if (screen == SCREEN_NONE || screen > LAST_OF_TABLE) {
        sysErr_Record(screen == SCREEN_NONE ? 517 : 518, screen);
    } else if (Editor* editor = editorOrError(window, window == nullptr ? 519 : 520)) {
        editor->screenId = screen;
    }
}

void textEntry_SetPreview(PwWindow* window, LabelText labelA, LabelText labelB, LabelText middle) {
    Editor* editor = editorOrError(window, 603);
    if (editor == nullptr) return;
    editor->preview = editor->previewAllowed = true;
    editor->cursor = 0;
    std::ranges::copy(std::initializer_list{labelA, labelB, middle}, editor->previewLabels);
}

void textEntry_SetText(PwWindow* window, const char* text) {
    Editor& editor = editorOf(window);
    takeWhatFits(editor, text);
    editor.tapKey = UI_KEY_NONE;
    textEntry_UpdateCase(editor);
    screen_Redraw(window);
}

void textEntry_SetLimit(PwWindow* window, const TextLimit& limit) {
    takeLimit(editorOf(window), limit);
    textEntry_SetText(window, editorOf(window).text);
}

void textEntry_SetTag(PwWindow* window, uint32_t tag) {
    if (Editor* editor = editorOrError(window, 894)) editor->tag = tag;
}

uint32_t textEntry_GetTag(PwWindow* window) {
    const Editor* editor = editorOrError(window, 894);
    return editor != nullptr ? editor->tag : 0;
}

char32_t textEntry_LastChar(PwWindow* window) {
    const Editor* editor = editorOrError(window, 928);
    return editor != nullptr ? editor->lastChar : 0;
}

void textEntry_SetUiFlag(PwWindow* window, uint16_t flag) {
    editorOf(window).uiFlag = flag;
    uiState_SetFlag(flag);
}

bool textEntry_RequestMode(PwWindow* window, uint32_t subMode, uint32_t argument, uint32_t option) {
    Editor& editor = editorOf(window);
    editor.callPending = editor.callValue = false;
    return uiMode_Request(window, subMode, argument, option);
}
