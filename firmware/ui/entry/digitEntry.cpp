#include "ui/entry/digitEntry.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/trunkNotices.h"
#include "ui/engine/uiDial.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiNotices.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/entry/partyRequests.h"
#include "ui/popups/popup.h"
#include "ui/screens/widgets.h"
#include "ui/window/draw.h"

namespace {

constexpr uint8_t USUAL_MAXIMUM = 32;
constexpr uint8_t PHONE_DIGITS = 34;
constexpr uint16_t SIGNAL_OF_NO_INTEREST = 0x8041;

constinit struct { bool digitReleased; } self{};

bool is(const DigitEntryRecord& record, std::initializer_list<uint32_t> screens) {
    return screen_IsOneOf(record.screenId, screens);
}

uint32_t classOf(ScreenId screen) {
    if (screen == SCREEN_SEND_TONES) return 2;
    if (screen == SCREEN_PHONE_NUMBER) return 3;
    return screen == SCREEN_DIAL || screen == SCREEN_TONES_IN_CALL ||
           (screen >= SCREEN_DIAL_PATTERN && screen <= SCREEN_CALL_BY_DIGIT);
}

// --- The two screens without a callback: a telephone number, and tones in a call

bool appendToPhoneNumber(DigitEntryRecord& record, uint32_t keyValue) {
    if (uiState_UiModeNot0()) {
        screen_ScheduleRefresh();
        popup_ShowText(TEXT_END_CALL_FIRST);
        return false;
    }
    const bool appended = digitEntry_AppendChar(record, digitEntry_KeyToChar(keyValue));
    if (appended) digitEntry_UpdateLabels(record, LABEL_CALL);
    widget_StartTimeout();
    return appended;
}

bool appendWithTone(DigitEntryRecord& record, uint32_t keyValue) {
    if (!digitEntry_AppendChar(record, digitEntry_KeyToChar(keyValue))) return false;
    digitEntry_SendTone(record, digitEntry_KeyToChar(keyValue));
    return true;
}

bool dialPhoneNumber(const DigitEntryRecord& record) {
    if (!is(record, {SCREEN_PHONE_NUMBER}) || record.length == 0) return false;
    digitEntry_Dial(record);
    screen_ScheduleRefresh();
    return true;
}

// --- Keys

void refuse() {
    widget_StartTimeout();
    uiEvt_PostEvent6();
}

void onDigit(PwWindow* window, uint32_t keyValue) {
    DigitEntryRecord& record = digitEntry_Record(window);
    record.lastKey = keyValue;
    if (digitEntry_CallModeCallback(window, DIGIT_KEY)) return;
    if (is(record, {SCREEN_PHONE_NUMBER}))
        return uiEvt_AnswerKey(appendToPhoneNumber(record, keyValue));
    if (!is(record, {SCREEN_TONES_IN_CALL}) || !appendWithTone(record, keyValue))
        uiEvt_PostEvent6();
}

void onLeftKey(PwWindow* window) {
    const DigitEntryRecord& record = digitEntry_Record(window);
    if (!screen_LabelAIsSet(window)) return refuse();
    if (digitEntry_CallModeCallback(window, DIGIT_LEFT_KEY)) return;
    if (is(record, {SCREEN_PHONE_NUMBER}) && !digitEntry_DeleteLast(window, LABEL_BACK))
        screen_Close(window);
    if (is(record, {SCREEN_TONES_IN_CALL})) {
        uiState_ControlOn();
        screen_ScheduleRefresh();
    }
    uiEvt_AnswerKey(is(record, {SCREEN_PHONE_NUMBER, SCREEN_TONES_IN_CALL}));
}

bool onKey(PwWindow* window, uint32_t keyValue) {
    DigitEntryRecord& record = digitEntry_Record(window);
    const UiKey key = widget_Mask25(keyValue);
    if ((key >= UI_KEY_F1 && key <= UI_KEY_ACCESSORY_B) || key == UI_KEY_HOOK) return false;
    if (key != UI_KEY_TALK) widget_StopTimeout();
    if (key_IsDigit(key)) {
        onDigit(window, keyValue);
    } else if (key == UI_KEY_LEFT) {
        onLeftKey(window);
    } else if (key == UI_KEY_RIGHT && screen_LabelBIsSet(window)) {
        if (!digitEntry_CallModeCallback(window, DIGIT_RIGHT_KEY))
            uiEvt_AnswerKey(dialPhoneNumber(record));
    } else if (key == UI_KEY_UP || key == UI_KEY_DOWN) {
        if (!digitEntry_CallModeCallback(window, key == UI_KEY_UP ? DIGIT_UP_KEY : DIGIT_DOWN_KEY))
            refuse();
    } else if (key != UI_KEY_TALK) {
        refuse();
    } else if (!digitEntry_CallModeCallback(window, DIGIT_TALK_KEY)) {
        dialPhoneNumber(record);
        digitEntry_EndTones(record, true);
    }
    screen_Redraw(window);
    return true;
}

void onRelease(PwWindow* window, uint32_t keyValue) {
    DigitEntryRecord& record = digitEntry_Record(window);
    const bool inCall = is(record, {SCREEN_TONES_IN_CALL});
    if (widget_Mask25(keyValue) == UI_KEY_TALK) {
        if (digitEntry_CallModeCallback(window, DIGIT_TALK_RELEASED)) return;
        if (inCall && uiState_EntryFlagA() && !uiState_DirectDial()) screen_Close(window);
    } else if (key_IsDigit(widget_Mask25(keyValue))) {
        self.digitReleased = true;
        record.lastKey = keyValue;
        if (digitEntry_CallModeCallback(window, DIGIT_KEY_RELEASED) ||
            record.mode != DIGITS_SOUNDED)
            return;
        digitEntry_EndTones(record, false);
        widget_StartTimeout(inCall ? TIMEOUT_5_S : TIMEOUT_CONFIGURED);
    }
}

// --- Messages

bool leave() {
    screen_ScheduleRefresh();
    return false;
}

// True: the entry stays, and the home screen doesn't learn of it.
bool onJob(const DigitEntryRecord& record, const JobResult& job) {
    const auto was = [&](JobClass jobClass, std::initializer_list<uint32_t> codes) {
        return job.jobClass == jobClass && std::ranges::count(codes, job.code) != 0;
    };
    // A call rings on the home screen alone.
    if (job.jobClass == JOB_PRESENTED && !is(record, {SCREEN_DIAL})) return leave();
    const bool hasEnded = job.code >= TRUNK_JOB_OVER && job.code <= TRUNK_JOB_OUTRANKED;
    if (job.jobClass == JOB_CHANNEL_STATE) {
        const bool isDialledHere = is(record, {SCREEN_DIAL}) && !uiState_Call().incoming;
        if (isDialledHere || is(record, {SCREEN_DIAL_UNIT})) return false;
    }
    if (was(JOB_FAILED, {JOB_NOT_SENT, JOB_NO_REPEATER, JOB_RECEIVER_FULL}) ||
        was(JOB_CLEARED, {JOB_STATUS_SENT, JOB_NOT_ALLOWED, JOB_STATUS_DELIVERED}))
        return false;
    if (job.jobClass == JOB_CLEARED && hasEnded) {
        if (record.callPending && record.submode == DIGITS_FOR_CALL &&
            record.mode == DIGITS_SOUNDED)
            return !leave();
        if (is(record, {SCREEN_UNLOCK_CODE})) return true;
        // No call has begun with these numbers yet.
        if (is(record, {SCREEN_CHANNEL_NUMBER, SCREEN_DIAL_UNIT, SCREEN_DIAL_PATTERN}))
            return false;
    }
    const bool keeps =
        job.jobClass != JOB_CONNECTED || is(record, {SCREEN_DIAL_FREE, SCREEN_SEND_TONES});
    if (is(record, {SCREEN_DIAL})) {
        if (hasEnded) return leave();
        return keeps && !was(JOB_CLEARED, {18}) && job.jobClass != JOB_PRESENTED;
    }
    if (was(JOB_FAILED, {JOB_NOT_ALLOWED, JOB_CALL_NOT_REACHED}) ||
        was(JOB_CLEARED,
            {TRUNK_JOB_OVER, TRUNK_JOB_REPLACED, TRUNK_JOB_OUTRANKED, JOB_NOT_ANSWERED}) ||
        (was(JOB_CLEARED, {JOB_CANCELLED}) && job.value != 1)) {
        return leave();
    }
    return keeps;
}

bool onCheckAnswer(PwWindow* window, const TaskMessageBody& answer) {
    DigitEntryRecord& record = digitEntry_Record(window);
    if (!screen_ConfirmMode(window, answer)) return false;
    const DialLimits& limits = uiState_DialParams();
    record.mode = DigitMode{limits.target};
    record.hasTemplate = limits.options[DIAL_HAS_TEMPLATE] != 0;
    ScreenAnswer result = ANSWER_NONE;
    digitEntry_CallModeCallback(window, DIGIT_CHECK_ANSWERED, &result);
    if (result == ANSWER_NONE && uiState_CurrentEntryClass() == 0) {
        uiEvt_RejectWithText(TEXT_NO_DIALLING_HERE);
        return true;
    }
    if (result == ANSWER_NONE) digitEntry_TakeLimits(record);
    if (record.mode != DIGITS_SOUNDED || !record.tonesSent) widget_StartTimeout();
    screen_Redraw(window);
    return true;
}

bool onCall(const DigitEntryRecord& record, const CallNotice& notice) {
    const bool isUrgent = (notice.call.flags & CALL_FLAG_PRIORITY) == CALL_FLAG_URGENT;
    if (notice.call.incoming == 1 && isUrgent) return leave();
    if (notice.call.incoming != 1) return record.mode == DIGITS_SOUNDED;
    if (uiState_MatchesNotice(notice)) return false;
    uiReq_Control1C15(CALL_CONTROL_ANSWER);
    return true;
}

bool onScanMembers(const ScanMembersChanged& change) {
    if (change.operation != 0) return false;
    if (change.result == 0) return true;
    uiEvt_RejectWithText(change.result == 15               ? TEXT_ALREADY_IN_LIST
                         : change.result == SCAN_EDIT_FULL ? TEXT_SCAN_LIST_FULL
                                                           : TEXT_CANNOT_ADD_TO_LIST);
    return true;
}

template <class Message>
const Message* as(const TaskMessageBody& body) {
    return body.id == Message::ID ? static_cast<const Message*>(&body) : nullptr;
}

bool onNotice(PwWindow* window, const TaskMessageBody& body) {
    constexpr uint32_t TEXT_ENDS_ENTRY = 4;
    DigitEntryRecord& record = digitEntry_Record(window);
    if (const auto* job = as<JobNotice>(body)) return onJob(record, job->result);
    if (const auto* call = as<CallNotice>(body)) return onCall(record, *call);
    if (const auto* change = as<ScanMembersChanged>(body)) return onScanMembers(*change);
    if (const auto* unit = as<UnitNotice>(body);
        unit && unit->subject == UNIT_MONITORS && unit->secondValue == UNIT_ENDS) {
        screen_ScheduleRefresh();
    }
    if (const auto* sent = as<SendOutcome>(body)) {
        const bool isOwn =
            record.callPending && record.mode == DIGITS_SOUNDED && sent->route == record.submode;
        if (isOwn && sent->outcome == CALL_FAILED) uiState_ShowNotice(sent->value);
        return isOwn;
    }
    if (const auto* text = as<TextNotice>(body); text && text->word == TEXT_ENDS_ENTRY)
        return !leave();
    if (const auto* transmit = as<TransmitNotice>(body)) {
        if (transmit->on != TRANSMIT_ABORTED || !is(record, {SCREEN_TONES_IN_CALL})) return false;
        if (record.length == 1 ||
            (record.length > 1 && !digitEntry_DeleteLast(window, LABEL_CLEAR)))
            screen_Close(window);
        return true;
    }
    if (body.id == TalkerName::ID) return record.mode == DIGITS_SOUNDED;
    if (const auto* caller = as<CallPresentation>(body)) return !caller->flag || leave();
    return body.id == PowerIndication::ID || body.id == SIGNAL_OF_NO_INTEREST;
}

bool onMessage(PwWindow* window, const TaskMessageBody& body) {
    const DigitEntryRecord& record = digitEntry_Record(window);
    if (body.id == ChannelStatusAnswer::ID) return onCheckAnswer(window, body);
    // What the channel offers is told anew, and how this number is dialled with it.
    const auto* services = as<DialServices>(body);
    if (services && uiState_TakeUnitStatus(*services)) uiState_ReloadParty(record.screenId);
    if (const auto* method = as<DialServiceAnswer>(body)) digit_SetParty(*method);
    if (body.id == SIGNAL_LEAVE_PAGE && record.length != 0) uiReq_Request1c44();
    if (body.id == SIGNAL_KEY_REPEAT) {
        const bool deletes = key_GetLastKey() == UI_KEY_LEFT && record.length > record.prefixLength;
        if (deletes && screen_HasFocus(window)) onLeftKey(window);
    } else if (body.id == SIGNAL_SCREEN_TIMEOUT) {
        uiState_ClearPending();
        screen_ScheduleRefresh();
    } else if (body.id == PopupRequest::ID) {
        popup_OnRequest(static_cast<const PopupRequest&>(body), window);
    } else if (body.id == SIGNAL_CLOSE_PAGE) {
        uiEvt_PostEvent6();
        screen_Close(window);
    } else {
        return onNotice(window, body);
    }
    return true;
}

void takeColours(ScreenDescriptor& descriptor) {
    descriptor.colourA = disp_GetColour(COLOUR_ENTRY_BACKGROUND);
    descriptor.colourB = disp_GetColour(COLOUR_ENTRY_TEXT);
}

bool onEvent(const PwEvent& event) {
    PwWindow* window = event.window;
    DigitEntryRecord& record = digitEntry_Record(window);
    if (record.callback != nullptr && record.callback(event)) return true;
    switch (event.kind) {
        case PW_EVENT_KEY:
            return onKey(window, event.value);
        case PW_EVENT_MESSAGE:
            return onMessage(window, *event.message);
        case PW_EVENT_KEY_RELEASE:
            onRelease(window, event.value);
            break;
        case PW_EVENT_REFRESH:
            if (screen_IsReturn(event)) Pw_WindowDestroy(window);
            break;
        case PW_EVENT_FOCUS_IN:
            (record.titleBar ? statusBanner_ShowAlternate : statusBanner_Show)();
            widget_ShowSoftKeyBar();
            widget_StartTimeout();
            break;
        case PW_EVENT_FOCUS_OUT:
            break;
        case PW_EVENT_DESTROY:
            if (!digitEntry_CallModeCallback(window, DIGIT_DESTROYED))
                digitEntry_EndTones(record, true);
            uiMode_ClearWait(window);
            uiState_ClearFlag(UI_FLAG_DIALS_UNIT);
            screen_DestroyWindow(window);
            break;
        case PW_EVENT_COLOURS:
            takeColours(record);
            break;
    }
    return true;
}

// --- Painting

void paint(PwGc& gc) {
    DigitEntryRecord& record = digitEntry_Record(gc.window);
    screen_FillBackground(gc, record.colourA);
    if (record.titleBar) widget_SetTitleBar(record.title);
    record.showsArrows = false;
    digitEntry_CallModeCallback(gc.window, DIGIT_PAINT);
    widget_SetSoftKeyBar(record.labelA, record.labelB, record.showsArrows, record.showsArrows);
}

// The end of the number is always to be seen. What stands before it is the radio's own: a text,
// say, that goes to this number.
void paintNumber(PwGc& gc) {
    const DigitEntryRecord& record = digitEntry_Record(gc.window->parent);
    const int right = gc.window->rect.width - disp_Profile().margin;
    const int room = right - disp_Profile().margin;
    const char* text = record.display + record.prefixLength;
    screen_FillBackground(gc, record.colourA);
    disp_SetElementColour(gc, FONT_LARGE, record.colourB);
    if (disp_MeasureText(gc, text) > room) gc.font = FONT_MEDIUM;
    const auto drawRight = [&](int y, const char* line) {
        draw_Text(gc, right - disp_MeasureText(gc, line), y, line);
    };
    const int height = disp_GetFontHeight(gc.font), middle = gc.window->rect.height / 2;
    const char* tail = disp_FitEnd(gc.font, room, text);
    if (tail == text) return drawRight(middle - height / 2, text);

    char head[DIGITS_SIZE]{}, cut[DIGITS_SIZE + 3];
    memcpy(head, text, static_cast<size_t>(tail - text));
    const bool fits = disp_MeasureText(gc, head) <= room;
    const char* dots = fits ? "" : "...";
    const int rest = room - disp_MeasureText(gc, dots);
    uiText_Format(cut, sizeof cut, "%s%s", {dots, disp_FitEnd(gc.font, rest, head)});
    drawRight(middle - height, cut);
    drawRight(middle, tail);
}

bool isEntry(const PwWindow* window, int error) {
    const bool is = screen_GetWindowKind(window) == SCREEN_KIND_DIGITS;
    if (!is) sysErr_Record(error, screen_GetWindowKind(window));
    return is;
}

void notAvailable(const PwWindow* window) {
    popup_ShowText(TEXT_NOT_AVAILABLE);
    if (digitEntry_FirstKey(window) != 0) uiEvt_PostEvent6();
}

void openPhoneNumber(PwWindow* window) {
    DigitEntryRecord& record = digitEntry_Record(window);
    record.titleBar = true;
    if (!uiState_FreeDialAllowed()) return notAvailable(window);
    record.mode = DIGITS_COLLECTED;
    record.maximum = PHONE_DIGITS;
    if (const uint32_t key = digitEntry_FirstKey(window))
        uiEvt_AnswerKey(appendToPhoneNumber(record, key));
}

void openTonesInCall(PwWindow* window) {
    DigitEntryRecord& record = digitEntry_Record(window);
    record.mode = DIGITS_SOUNDED;
    record.submode = DIGITS_FOR_TONES;
    record.maximum = USUAL_MAXIMUM;
    const bool asked = digitEntry_RequestCheck(window, 2, true);
    const uint32_t key = digitEntry_FirstKey(window);
    if (key != 0 && (!asked || !appendWithTone(record, key))) uiEvt_AnswerKey(!asked);
}

}  // namespace

PwWindow* digitEntry_Create(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit) {
    if (parent == nullptr) parent = screen_GetTopWindow();
    if (parent == nullptr) {
        sysErr_Record(165, screen);
        return nullptr;
    }
    ScreenDescriptor descriptor;
    screen_InitDescriptor(descriptor, argument, unit);
    screen_FillDescriptor(descriptor, screen);
    descriptor.kind = SCREEN_KIND_DIGITS;
    descriptor.callTarget = uiState_CurrentParty();
    takeColours(descriptor);
    PwWindow* window = screen_CreateWindowLike(parent, descriptor, sizeof(DigitEntryRecord));
    digitEntry_Record(window).valueSign = (argument & DIGITS_VALUE_SIGN) != 0;
    if (classOf(screen) != uiState_CurrentEntryClass()) uiState_ReloadParty(screen);
    screen_SetCallbacks(window, paint, onEvent);
    return window;
}

PwWindow* digitEntry_Open(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit) {
    PwWindow* window = digitEntry_Create(parent, screen, argument, unit);
    if (window == nullptr) return nullptr;
    digitEntry_Record(window).minimum = 1;
    if (screen == SCREEN_PHONE_NUMBER) {
        openPhoneNumber(window);
    } else if (screen == SCREEN_TONES_IN_CALL) {
        openTonesInCall(window);
    } else {
        sysErr_Record(671, screen);
        notAvailable(window);
    }
    digitEntry_Layout(window);
    return window;
}

DigitEntryRecord& digitEntry_Record(const PwWindow* entry) {
    return screen_GetPrivate<DigitEntryRecord>(entry);
}

void digitEntry_SetModeCallback(PwWindow* entry, DigitEntryModeCallback callback) {
    if (!isEntry(entry, 210)) return;
    digitEntry_Record(entry).onEvent = callback;
    digitEntry_Layout(entry);
    screen_MapAndFocus(entry);
}

void digitEntry_Layout(PwWindow* entry) {
    if (!isEntry(entry, 229)) return;
    DigitEntryRecord& record = digitEntry_Record(entry);
    int top = record.titleBar ? widget_TitleBarHeight() : widget_StatusBarHeight();
    if (record.tallLayout) top = std::max(widget_TitleBarHeight(), widget_StatusBarHeight());
    const PwRect rect =
        Pw_Rect(0, top, entry->rect.width, entry->rect.height - top - widget_SoftKeyBarHeight());
    if (record.textWindow != nullptr) Pw_WindowDestroy(record.textWindow);
    record.textWindow = screen_CreateWindow(entry, rect, nullptr, 0);
    screen_SetPaint(record.textWindow, paintNumber);
    screen_MapPair(entry, record.textWindow);
}

bool digitEntry_CallModeCallback(PwWindow* entry, DigitEvent event, ScreenAnswer* result) {
    const DigitEntryModeCallback callback = digitEntry_Record(entry).onEvent;
    if (callback == nullptr) return false;
    const PwEventScope scope;
    uint8_t levels = 0;
    const ScreenAnswer answer = callback(entry, event, &levels);
    if (result != nullptr) *result = answer;
    if (answer == ANSWER_USED || answer == ANSWER_REFUSED) uiEvt_AnswerKey(answer == ANSWER_USED);
    const bool isChoice =
        event <= DIGIT_RIGHT_KEY || event == DIGIT_UP_KEY || event == DIGIT_DOWN_KEY;
    if (levels == 0 && isChoice) widget_StartTimeout();
    if (!entry->destroyed) screen_ApplyLevels(entry, levels);
    return true;
}

bool digitEntry_AppendChar(DigitEntryRecord& record, char character) {
    if (record.length >= record.maximum || record.length + 1u >= DIGITS_SIZE) return false;
    record.digits[record.length] = record.display[record.length] = character;
    record.length++;
    return true;
}

bool digitEntry_DeleteLast(PwWindow* entry, LabelText labelWhenEmpty) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    if (record.length <= record.prefixLength || (record.keepFirst && record.length <= 1))
        return false;
    record.length--;
    record.digits[record.length] = record.display[record.length] = 0;
    if (record.length == record.prefixLength) screen_SetLabelA(entry, labelWhenEmpty);
    if (record.length < record.prefixLength + std::max<uint8_t>(record.minimum, 1))
        screen_SetLabelB(entry, LABEL_NONE);
    screen_Redraw(entry);
    widget_StartTimeout();
    return true;
}

void digitEntry_UpdateLabels(DigitEntryRecord& record, LabelText labelB) {
    if (record.length > record.prefixLength) uiSvc_SetLabelText(LABEL_CLEAR, record.labelA);
    if (record.length >= record.prefixLength + record.minimum)
        uiSvc_SetLabelText(labelB, record.labelB);
}

void digitEntry_TakeLimits(DigitEntryRecord& record) {
    const DialLimits& limits = uiState_DialParams();
    record.maximum = limits.longestText != 0 ? limits.longestText : USUAL_MAXIMUM;
    record.autoSend = limits.options[DIAL_AUTO_SEND] != 0;
}

char digitEntry_KeyToChar(uint32_t keyValue) { return key_ToDigit(widget_Mask25(keyValue)); }

char digitEntry_ToneChar(uint32_t keyValue, DigitMode mode) {
    constexpr std::string_view held = "2580";
    const char character = digitEntry_KeyToChar(keyValue);
    const size_t letter = held.find(character);
    const bool isLetter = widget_KeyPressKind(keyValue) == UI_KEY_HELD &&
                          mode == DIGITS_COLLECTED && letter != held.npos;
    return isLetter ? static_cast<char>('A' + letter) : character;
}

uint32_t digitEntry_FirstKey(const PwWindow* entry) {
    const auto keyValue = static_cast<uint32_t>(screen_GetOpenArg(entry)) & ~DIGITS_VALUE_SIGN;
    return key_IsDigit(widget_Mask25(keyValue)) ? keyValue : 0;
}

bool digitEntry_TellsHeldKeys(const PwWindow* entry) {
    const DigitEntryRecord& record = digitEntry_Record(entry);
    return record.mode == DIGITS_COLLECTED && is(record, {SCREEN_DIAL_FREE, SCREEN_SEND_TONES});
}

bool digitEntry_DigitReleased() { return self.digitReleased; }
void digitEntry_SetDigitReleased(bool released) { self.digitReleased = released; }

bool digitEntry_RequestCheck(PwWindow* entry, uint32_t argument, bool tellsWhyNot) {
    if (uiMode_Request(entry, digitEntry_Record(entry).submode, argument, argument)) return true;
    if (tellsWhyNot) uiEvt_RejectWithText(TEXT_NOT_DURING_CALL);
    return false;
}

void digitEntry_SendTone(DigitEntryRecord& record, char character) {
    record.tonesSent = true;
    uiReq_ToneDigit(record.callTarget, false, character, record.submode, false);
}

void digitEntry_EndTones(DigitEntryRecord& record, bool onlyAfterTones) {
    if (!std::exchange(record.tonesSent, false) && onlyAfterTones) return;
    if (record.mode == DIGITS_SOUNDED) uiReq_ToneDigit(record.callTarget, true, 0, 0, true);
}

void digitEntry_Dial(const DigitEntryRecord& record) {
    screen_SendDialRequest(record.callTarget, 0, record.digits, strlen(record.digits),
                           record.templateValue, DIAL_NO_METHOD);
}

void uiState_ReloadParty(ScreenId entryScreen) {
    if (classOf(entryScreen) != 0)
        screen_SendEntryClass(uiState_CurrentParty(), classOf(entryScreen), 0);
}

void digitEntry_ShowIdentityResult(const DialAnswer& answer, ScreenId screen) {
    constexpr uint32_t NOT_DIALLED = 0, TAKEN = 11, OWN_NUMBER = 13;
    constexpr ScreenId SCREEN_UNIT_TO_CALL{181};
    if (!uiState_UiVariantNot1()) return;
    if (answer.result != TAKEN) {
        return uiEvt_RejectWithText(answer.result == OWN_NUMBER    ? TEXT_NUMBER_BARRED
                                    : answer.result == NOT_DIALLED ? TEXT_NOT_DIALLED
                                                                   : TEXT_INVALID_NUMBER);
    }
    uiEvt_PostEvent5();
    screen_ScheduleRefresh();
    if (screen == SCREEN_UNIT_TO_CALL) uiState_ClearFlag(UI_FLAG_DIALS_UNIT);
}

void digitEntry_ShowClassPopup(UiText what) {
    popup_Show(SCREEN_POPUP, TEXT_CHANNEL_LACKS, Wording(what));
}

bool digitEntry_CheckGate(UiText what) {
    if (!uiSvc_AnyFlag()) popup_Show(SCREEN_POPUP, TEXT_NEEDS_KEYPAD, Wording(what));
    return uiSvc_AnyFlag();
}
