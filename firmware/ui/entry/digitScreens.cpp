#include "ui/entry/digitScreens.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "pers/interface/bluetoothMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/interface/serviceMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "ui/engine/uiDial.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/entry/partyRequests.h"
#include "ui/pages/statusPages.h"
#include "ui/popups/popup.h"
#include "ui/screens/screenBuilders.h"
#include "ui/screens/widgets.h"

namespace {

constexpr uint32_t METHOD_DMR = 4;
constexpr uint8_t UNIT_DIGITS = 8, CODE_DIGITS = 4, MOST_DIALLED = 34;
constexpr uint32_t HIGHEST_UNIT = 16'777'214;

ScreenAnswer usedIf(bool used) { return used ? ANSWER_USED : ANSWER_REFUSED; }

ScreenAnswer deleteOrClose(PwWindow* entry, LabelText labelWhenEmpty, uint8_t* levels,
                           uint8_t closing = 1) {
    if (!digitEntry_DeleteLast(entry, labelWhenEmpty)) *levels = closing;
    return ANSWER_USED;
}

ScreenAnswer appendDigit(DigitEntryRecord& record, LabelText labelB) {
    const char digit = digitEntry_KeyToChar(record.lastKey);
    if (digit == '*' || digit == '#' || !digitEntry_AppendChar(record, digit))
        return ANSWER_REFUSED;
    digitEntry_UpdateLabels(record, labelB);
    return ANSWER_USED;
}

uint32_t valueOf(const DigitEntryRecord& record) {
    uint32_t value;
    return baseLib_ParseDecimal(&value, record.length, record.digits) ? value : 0;
}

// The key that has opened the screen is its first digit.
ScreenAnswer replayFirstKey(PwWindow* entry) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    record.lastKey = digitEntry_FirstKey(entry);
    uint8_t unread = 0;
    return record.lastKey != 0 ? record.onEvent(entry, DIGIT_KEY, &unread) : ANSWER_NONE;
}

PwWindow* show(PwWindow* entry, DigitEntryModeCallback callback) {
    digitEntry_SetModeCallback(entry, callback);
    const ScreenAnswer answer = replayFirstKey(entry);
    if (answer == ANSWER_USED || answer == ANSWER_REFUSED) uiEvt_AnswerKey(answer == ANSWER_USED);
    return entry;
}

PwWindow* createFor(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit,
                    uint8_t maximum, LabelText labelA) {
    PwWindow* entry = digitEntry_Create(parent, screen, argument, unit);
    digitEntry_Record(entry).mode = DIGITS_COLLECTED;
    digitEntry_Record(entry).maximum = maximum;
    screen_SetLabelA(entry, labelA);
    return entry;
}

template <class Message>
const Message* messageOf(const PwEvent& event) {
    const bool isIt = event.kind == PW_EVENT_MESSAGE && event.message->id == Message::ID;
    return isIt ? static_cast<const Message*>(event.message) : nullptr;
}

// --- Any digits, collected or as tones

ScreenAnswer dialFreely(PwWindow* entry) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    const bool isToneEntry = record.screenId == SCREEN_SEND_TONES;
    if (screen_IsWaitingForMode(entry) && (isToneEntry || !uiState_UiModeNot0()))
        return ANSWER_REFUSED;
    const char character = digitEntry_ToneChar(record.lastKey, record.mode);
    if (!digitEntry_AppendChar(record, character)) return ANSWER_REFUSED;
    if (record.mode != DIGITS_SOUNDED) {
        digitEntry_UpdateLabels(record, LABEL_SEND);
        widget_StartTimeout();
        return ANSWER_USED;
    }
    digitEntry_SendTone(record, character);
    if (!isToneEntry) return ANSWER_QUIET;
    if (!record.labelKept) screen_SetLabelA(entry, LABEL_END);
    widget_StopTimeout();
    if (std::exchange(record.titleBar, false) && screen_HasFocus(entry)) statusBanner_Show();
    return ANSWER_QUIET;
}

ScreenAnswer digitEntry_FreeDialEvents(PwWindow* entry, DigitEvent event, uint8_t* levels) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    if (event == DIGIT_KEY) return dialFreely(entry);
    if (event == DIGIT_LEFT_KEY) {
        if (record.mode == DIGITS_SOUNDED) return popup_Answer(ANSWER_USED, levels, 1);
        return deleteOrClose(entry, LABEL_EXIT, levels);
    }
    if (event == DIGIT_RIGHT_KEY) {
        if (screen_IsWaitingForMode(entry) || record.mode != DIGITS_COLLECTED || record.length == 0)
            return ANSWER_REFUSED;
        digitEntry_Dial(record);
        return popup_Answer(ANSWER_QUIET, levels, CLOSE_TO_DEFAULT);
    }
    if (event == DIGIT_TALK_KEY || event == DIGIT_DESTROYED) digitEntry_EndTones(record, true);
    if (event == DIGIT_KEY_RELEASED && record.mode == DIGITS_SOUNDED) {
        digitEntry_EndTones(record, false);
        widget_StartTimeout();
    }
    return ANSWER_NONE;
}

// The key may have been let go while PERS was asked.
void replayFirstTone(PwWindow* entry) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    if (replayFirstKey(entry) != ANSWER_NONE && digitEntry_DigitReleased())
        digitEntry_EndTones(record, false);
}

ScreenAnswer digitEntry_ToneEvents(PwWindow* entry, DigitEvent event, uint8_t* levels) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    if (event == DIGIT_LEFT_KEY && record.mode != DIGITS_COLLECTED) {
        if (record.length != 0) uiReq_Request1c44();
        return popup_Answer(ANSWER_USED, levels, 1);
    }
    if (event == DIGIT_TALK_RELEASED && uiState_EntryFlagA() && !uiState_DirectDial())
        uiReq_Request1c44();
    if (event != DIGIT_CHECK_ANSWERED) return digitEntry_FreeDialEvents(entry, event, levels);
    if (uiState_CurrentEntryClass() == 0) {
        digitEntry_ShowClassPopup(TEXT_OF_TONES);
        return popup_Answer(ANSWER_REFUSED, levels, 1);
    }
    digitEntry_TakeLimits(record);
    record.labelKept = uiState_DirectDialOverride();
    if (record.labelKept) screen_SetLabelA(entry, LABEL_NONE);
    replayFirstTone(entry);
    return record.mode == DIGITS_SOUNDED && record.autoSend ? ANSWER_QUIET : ANSWER_USED;
}

PwWindow* digitEntry_OpenToneEntry(PwWindow* parent, ScreenId screen, uintptr_t argument,
                                   uint32_t unit) {
    if (!digitEntry_CheckGate(TEXT_OF_TONES)) {
        uiEvt_Post(EVENT_START, EVENT_NOT_NOW);
        return nullptr;
    }
    PwWindow* entry = createFor(parent, screen, argument, unit, 0, LABEL_EXIT);
    DigitEntryRecord& record = digitEntry_Record(entry);
    record.mode = DIGITS_UNKNOWN;
    record.submode = DIGITS_FOR_TONES;
    record.tallLayout = record.titleBar = true;
    screen_SetTitleShort(entry, TITLE_SEND_TONES);
    digitEntry_SetDigitReleased(false);
    if (digitEntry_RequestCheck(entry, 2, false)) {
        digitEntry_SetModeCallback(entry, digitEntry_ToneEvents);
    } else {
        Pw_WindowDestroy(entry);
        uiEvt_PostEvent6();
    }
    return nullptr;
}

// --- A selective call by its template

bool isPlace(char sign) { return sign == 'X' || sign == 'Q'; }

// Writes the display, and gives how many places the template has.
uint8_t formatTemplate(DigitEntryRecord& record, bool isFinal) {
    char* out = record.display;
    uint8_t places = 0;
    uint32_t status = 0, statusDigits = 0;
    for (const char sign : std::string_view(record.pattern)) {
        if (!isPlace(sign)) {
            const bool separates = sign == '-' && out != record.display && out[-1] != '-';
            if (isFinal || separates) *out++ = sign;
            continue;
        }
        const bool isFilled = places < record.length;
        char shown = isFilled ? record.digits[places] : sign;
        if (!isFinal && !isFilled && sign == 'Q') shown = 'S';
        places++;
        if (sign == 'Q' && isFilled && shown >= '0' && shown <= '9' && statusDigits++ < 3)
            status = status * 10 + (shown - '0');
        if (!isFinal && isFilled && shown == record.wildcardDigit) shown = 'G';
        if (!isFinal && isFilled && shown == record.repeatDigit) shown = 'R';
        *out++ = shown;
    }
    while (!isFinal && out != record.display && out[-1] == '-') out--;
    *out = 0;
    if (statusDigits != 0) record.templateValue = static_cast<uint8_t>(status);
    return places;
}

// What is left of the template behind the places that are filled.
std::string_view unfilledOf(const DigitEntryRecord& record) {
    const char* sign = record.pattern;
    for (size_t filled = 0; *sign != 0 && (filled < record.length || !isPlace(*sign)); sign++)
        filled += isPlace(*sign);
    return sign;
}

// All that is missing is the status, which can be chosen from a list.
bool isReadyForStatus(PwWindow* entry) {
    const DigitEntryRecord& record = digitEntry_Record(entry);
    const std::string_view rest = unfilledOf(record), all = record.pattern;
    return !screen_IsWaitingForMode(entry) && !rest.empty() && rest.find('X') == rest.npos &&
           all.find('Q') >= all.size() - rest.size();
}

ScreenAnswer fillTemplate(PwWindow* entry) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    char character = digitEntry_KeyToChar(record.lastKey);
    const bool isSign = character == '*' || character == '#';
    if (screen_IsWaitingForMode(entry) || record.length >= record.maximum) return ANSWER_REFUSED;
    if (isSign && !record.wildcardAllowed) return ANSWER_REFUSED;
    const std::string_view rest = unfilledOf(record);
    auto count =
        character == '#' ? std::ranges::count_if(rest.substr(0, rest.find('-')), isPlace) : 1;
    if (isSign || (record.wildcardAllowed && character == record.wildcardDigit)) character = 'G';
    while (count > 0 && digitEntry_AppendChar(record, character)) count--;
    formatTemplate(record, false);
    screen_SetLabelA(entry, LABEL_CLEAR);
    if (record.length == record.maximum) screen_SetLabelB(entry, LABEL_SEND);
    return ANSWER_USED;
}

void sendTemplate(DigitEntryRecord& record) {
    formatTemplate(record, true);
    strcpy(record.digits, record.display);
    digitEntry_Dial(record);
    screen_ScheduleRefresh();
}

ScreenAnswer digitEntry_TemplateEvents(PwWindow* entry, DigitEvent event, uint8_t* levels) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    if (event == DIGIT_KEY) return fillTemplate(entry);
    if (event == DIGIT_LEFT_KEY) {
        deleteOrClose(entry, LABEL_EXIT, levels);
        formatTemplate(record, false);
        screen_SetLabelB(entry, LABEL_NONE);
        return ANSWER_USED;
    }
    if (event == DIGIT_RIGHT_KEY) {
        if (screen_IsWaitingForMode(entry) || record.length != record.maximum)
            return ANSWER_REFUSED;
        sendTemplate(record);
        return ANSWER_QUIET;
    }
    if (event == DIGIT_UP_KEY || event == DIGIT_DOWN_KEY) {
        if (!isReadyForStatus(entry)) return ANSWER_REFUSED;
        infoPage_OpenList65();
        return ANSWER_USED;
    }
    if (event == DIGIT_PAINT) record.showsArrows = isReadyForStatus(entry);
    return ANSWER_QUIET;
}

bool takeChosenStatus(const PwEvent& event) {
    const auto* answer = messageOf<ListValueAnswer>(event);
    if (answer == nullptr || !isReadyForStatus(event.window)) return false;
    digitEntry_Record(event.window).templateValue = answer->value;
    sendTemplate(digitEntry_Record(event.window));
    return true;
}

// --- A unit on a DMR channel

constexpr struct Identity {
    ScreenId screen;
    RequestedCallType callType;
} identities[] = {{SCREEN_DIAL_UNIT, REQUESTED_SPEECH}, {ScreenId{164}, REQUESTED_CHECK},
                  {ScreenId{166}, REQUESTED_MONITOR},   {ScreenId{168}, REQUESTED_ALERT},
                  {ScreenId{170}, REQUESTED_INHIBIT},   {ScreenId{172}, REQUESTED_UNINHIBIT},
                  {ScreenId{174}, REQUESTED_STATUS}};

ScreenAnswer sendIdentity(const DigitEntryRecord& record) {
    if (record.length < record.minimum) return ANSWER_REFUSED;
    const uint32_t value = valueOf(record);
    const bool isNumber = uiState_EntryFlagC() || (value != 0 && value <= HIGHEST_UNIT);
    if (uiState_IsOwnNumber(value)) {
        popup_ShowText(TEXT_NUMBER_BARRED);
        return ANSWER_REFUSED;
    }
    // A group's call isn't the user's to end, and with the talk key all of it would hear him. What
    // else he sends would wait for its end, unseen.
    const bool calls = record.screenId == SCREEN_DIAL_UNIT;
    const bool isInCall =
        uiState_UiModeNot0() && !(calls && (uiState_Call().flags & CALL_FLAG_GROUP));
    if (isInCall || !isNumber) {
        popup_ShowText(isInCall ? TEXT_END_CALL_FIRST : TEXT_INVALID_NUMBER);
        return ANSWER_REFUSED;
    }
    const Identity* identity = std::ranges::find(identities, record.screenId, &Identity::screen);
    screen_SendIdentityRequest(record.callTarget, record.digits, value, identity->callType,
                               CALL_REQUEST_STARTS, 0, 0);
    return ANSWER_QUIET;
}

ScreenAnswer digitEntry_IdentityEvents(PwWindow* entry, DigitEvent event, uint8_t* levels) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    const bool calls = record.screenId == SCREEN_DIAL_UNIT;
    if (event == DIGIT_KEY) return appendDigit(record, calls ? LABEL_CALL : LABEL_SEND_REQUEST);
    if (event == DIGIT_LEFT_KEY)
        return deleteOrClose(entry, calls ? LABEL_EXIT : LABEL_BACK, levels);
    if (event == DIGIT_RIGHT_KEY || event == DIGIT_TALK_KEY) return sendIdentity(record);
    return ANSWER_NONE;
}

void beIdentity(PwWindow* entry) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    record.mode = DIGITS_COLLECTED;
    record.submode = DIGITS_FOR_OTHERS;
    record.maximum = UNIT_DIGITS;
    record.minimum = uiState_EntryFlagC() ? 3 : 1;
    record.titleBar = *record.title != 0;
    uiState_SetFlag(UI_FLAG_DIALS_UNIT);
}

PwWindow* digitEntry_OpenIdentity(PwWindow* parent, ScreenId screen, uintptr_t argument,
                                  uint32_t unit) {
    PwWindow* entry = createFor(parent, screen, argument, unit, 0,
                                screen == SCREEN_DIAL_UNIT ? LABEL_EXIT : LABEL_BACK);
    beIdentity(entry);
    return show(entry, digitEntry_IdentityEvents);
}

bool leaveWhenCallStands(const PwEvent& event) {
    const auto* job = messageOf<JobNotice>(event);
    if (job != nullptr && job->result.jobClass == JOB_CHANNEL_STATE) screen_ScheduleRefresh();
    return false;
}

// --- Whatever the channel dials: it becomes one of the three when PERS has said which

void become(PwWindow* entry, ScreenId screen, ShortText title, DigitEntryModeCallback callback,
            PwHandler filter) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    record.screenId = screen;
    record.onEvent = callback;
    record.callback = filter;
    screen_SetLabelA(entry, LABEL_EXIT);
    screen_SetTitleShort(entry, title);
}

void digitEntry_SwitchToIdentity(PwWindow* entry) {
    become(entry, SCREEN_DIAL_UNIT, TITLE_UNIT_NUMBER, digitEntry_IdentityEvents,
           leaveWhenCallStands);
    beIdentity(entry);
}

ScreenAnswer digitEntry_SwitchAccessEntry(PwWindow* entry, bool replays, uint8_t* levels) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    const DialLimits& limits = uiState_DialParams();
    const UiText what = uiState_SelectionMode() ? TEXT_OF_UNIT_CALLS : TEXT_OF_SELECTIVE_CALLS;
    if (uiState_CurrentEntryClass() == 0) digitEntry_ShowClassPopup(what);
    if (uiState_CurrentEntryClass() == 0 || !digitEntry_CheckGate(what))
        return popup_Answer(ANSWER_REFUSED, levels, 1);
    if (record.hasTemplate) {
        record.wildcardAllowed = limits.options[DIAL_WILDCARD_ALLOWED] != 0;
        record.wildcardDigit = static_cast<char>(limits.options[DIAL_WILDCARD_DIGIT]);
        record.repeatDigit = static_cast<char>(limits.options[DIAL_REPEAT_DIGIT]);
        uiText_Copy(record.pattern, limits.text);
        record.maximum = formatTemplate(record, false);
        become(entry, SCREEN_DIAL_PATTERN, TITLE_DIAL_PATTERN, digitEntry_TemplateEvents,
               takeChosenStatus);
    } else if (uiState_CurrentPartySlot() != METHOD_DMR) {
        digitEntry_TakeLimits(record);
        become(entry, SCREEN_DIAL_FREE, TITLE_DIAL, digitEntry_FreeDialEvents, nullptr);
    } else {
        digitEntry_SwitchToIdentity(entry);
    }
    if (replays) replayFirstTone(entry);
    return replays && record.mode == DIGITS_SOUNDED && record.autoSend ? ANSWER_QUIET : ANSWER_USED;
}

template <ScreenId Screen>
ScreenAnswer onAccessEvent(PwWindow* entry, DigitEvent event, uint8_t* levels) {
    constexpr bool BY_DIGIT = Screen == SCREEN_CALL_BY_DIGIT;
    if (event == DIGIT_LEFT_KEY)
        return popup_Answer(ANSWER_USED, levels, BY_DIGIT ? CLOSE_TO_DEFAULT : 1);
    return event == DIGIT_CHECK_ANSWERED ? digitEntry_SwitchAccessEntry(entry, BY_DIGIT, levels)
                                         : ANSWER_NONE;
}
constexpr DigitEntryModeCallback digitEntry_AccessEvents132 = onAccessEvent<SCREEN_SELECTIVE_CALL>;
constexpr DigitEntryModeCallback digitEntry_AccessEvents133 = onAccessEvent<SCREEN_CALL_BY_DIGIT>;

PwWindow* openAccess(PwWindow* entry, DigitEntryModeCallback callback) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    record.mode = DIGITS_UNKNOWN;
    record.submode = DIGITS_FOR_CALL;
    record.titleBar = true;
    digitEntry_SetDigitReleased(false);
    if (!digitEntry_RequestCheck(entry, 1, true)) {
        Pw_WindowDestroy(entry);
        return nullptr;
    }
    digitEntry_SetModeCallback(entry, callback);
    return entry;
}

PwWindow* digitEntry_OpenAccess132(PwWindow* parent, ScreenId screen, uintptr_t argument,
                                   uint32_t unit) {
    if (uiState_UiModeNot0()) {
        uiEvt_RejectWithText(TEXT_END_CALL_FIRST);
        return nullptr;
    }
    return openAccess(createFor(parent, screen, argument, unit, 0, LABEL_BACK),
                      digitEntry_AccessEvents132);
}

PwWindow* digitEntry_OpenAccess133(PwWindow* parent, ScreenId screen, uintptr_t argument,
                                   uint32_t unit) {
    return openAccess(createFor(parent, screen, argument, unit, 0, LABEL_EXIT),
                      digitEntry_AccessEvents133);
}

// --- A channel's number

ScreenAnswer digitEntry_ShortCodeEvents(PwWindow* entry, DigitEvent event, uint8_t* levels) {
    constexpr uint32_t FUNCTION_OF_STORED_NUMBER = 21;
    DigitEntryRecord& record = digitEntry_Record(entry);
    if (event == DIGIT_KEY) return appendDigit(record, LABEL_SELECT);
    if (event == DIGIT_LEFT_KEY) return deleteOrClose(entry, LABEL_BACK, levels, CLOSE_TO_DEFAULT);
    if (event == DIGIT_TALK_KEY) return popup_Answer(ANSWER_QUIET, levels, CLOSE_TO_DEFAULT);
    if (event != DIGIT_RIGHT_KEY) return ANSWER_NONE;
    if (record.length == 0) return ANSWER_REFUSED;
    char stored[UI_TEXT_SIZE];
    uiState_UnitText3(stored, sizeof stored);
    if (record.valueSign && strcmp(stored, record.digits) == 0) {
        uiReq_Request1d21(FUNCTION_OF_STORED_NUMBER);
        return ANSWER_USED;
    }
    uiReq_Request1c7e(SELECT_BY_NUMBER, static_cast<uint16_t>(valueOf(record)), 0);
    record.answered = true;
    return ANSWER_QUIET;
}

// The number stays when there is no such channel.
bool onSelectionAnswer(const DigitEntryRecord& record, const CallProgress& answer) {
    if (!record.answered || !uiState_MatchesNotice(answer)) return false;
    const bool isUnknown = answer.progress == CHANNEL_REQUEST_REFUSED &&
                           answer.progressClass == REFUSAL_LASTS &&
                           answer.slot == CHANNEL_REQUEST_NO_SLOT;
    if (isUnknown) {
        uiEvt_RejectWithText(TEXT_NO_SUCH_CHANNEL);
    } else {
        screen_ScheduleRefresh();
    }
    return isUnknown;
}

bool filterChannelNumber(const PwEvent& event) {
    if (const auto* answer = messageOf<CallProgress>(event))
        return onSelectionAnswer(digitEntry_Record(event.window), *answer);
    const auto* scan = messageOf<ScanResult>(event);  // a list was chosen
    if (scan != nullptr && digitEntry_Record(event.window).answered && uiState_MatchesNotice(*scan))
        screen_ScheduleRefresh();
    const auto* notice = messageOf<UnitNotice>(event);
    if (notice != nullptr && notice->subject == UNIT_CHOOSES_BY_LINE &&
        notice->secondValue == UNIT_BEGINS) {
        screen_ScheduleRefresh();
        uiEvt_RejectWithText(TEXT_IS_BUSY);
    }
    return false;
}

PwWindow* digitEntry_OpenShortCode(PwWindow* parent, ScreenId screen, uintptr_t argument,
                                   uint32_t unit) {
    PwWindow* entry = createFor(parent, screen, argument, unit, CODE_DIGITS, LABEL_END);
    digitEntry_Record(entry).titleBar = true;
    screen_SetTitleShort(entry, TITLE_CHANNEL_NUMBER);
    screen_SetDescriptorCallback(entry, filterChannelNumber);
    return show(entry, digitEntry_ShortCodeEvents);
}

// --- The code that unlocks the radio

enum UnlockStep : uint32_t {
    UNLOCK_GOES_ON,
    UNLOCK_RIGHT = 2,
    UNLOCK_WRONG,
    UNLOCK_ENDS_WELL,
    UNLOCK_ENDS,
    UNLOCK_ANEW
};
constexpr uint16_t SIGNAL_CODE_GIVEN_UP = 0x801D;

void uiState_EndLock(bool unlocked, PwWindow* entry) {
    if (unlocked) popup_ShowText(TEXT_UNLOCKED);
    if (!entry->destroyed) screen_Close(entry);
}

void checkUnlockKey(PwWindow* entry, UiKey key) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    const uint32_t step = uiState_CheckUnlockKey(key);
    if ((step == UNLOCK_GOES_ON || step == UNLOCK_RIGHT) && !digitEntry_AppendChar(record, '*'))
        uiEvt_PostEvent6();
    if (step == UNLOCK_WRONG) uiEvt_Post(EVENT_START, EVENT_ENTRY_WRONG);
    if (step == UNLOCK_WRONG || step == UNLOCK_ANEW) {
        memset(record.display, 0, sizeof record.display);
        record.length = 0;
    }
    screen_Redraw(entry);
    if (step == UNLOCK_RIGHT || step == UNLOCK_ENDS_WELL || step == UNLOCK_ENDS)
        uiState_EndLock(step != UNLOCK_ENDS, entry);
}

bool filterMaskedEntry(const PwEvent& event) {
    if (event.kind == PW_EVENT_KEY) checkUnlockKey(event.window, widget_Mask25(event.value));
    if (event.kind == PW_EVENT_FOCUS_IN) {
        statusBanner_ShowAlternate();
        widget_HideSoftKeyBar();
    }
    if (event.kind != PW_EVENT_MESSAGE) {
        return event.kind == PW_EVENT_KEY || event.kind == PW_EVENT_KEY_RELEASE ||
               event.kind == PW_EVENT_FOCUS_IN;
    }
    if (const auto* call = messageOf<CallNotice>(event)) return call->call.incoming == 0;
    if (const auto* text = messageOf<TextNotice>(event)) return text->word == 4;
    if (event.message->id == SIGNAL_CODE_GIVEN_UP && uiState_UnitLocked())
        uiState_EndLock(false, event.window);
    return event.message->id == StatusValues::ID || event.message->id == SIGNAL_SCREEN_TIMEOUT;
}

ScreenAnswer digitEntry_MaskedEvents(PwWindow*, DigitEvent event, uint8_t*) {
    return event == DIGIT_TALK_KEY ? ANSWER_REFUSED : ANSWER_NONE;
}

// --- A number on a trunked system

bool screen_EntryKeyHook(bool released, uint32_t keyValue, DigitMode mode) {
    if (released) return true;
    osMsg_Send(TASK_ID_UIMMI_ENGINE, DigitTyped{.character = digitEntry_ToneChar(keyValue, mode),
                                                .accepted = true,
                                                .appends = true});
    return true;
}

bool sendDialled(DigitEntryRecord& record) {
    const size_t typed = record.length - record.prefixLength;
    if (typed == 0) return false;
    // In a call the screen has been opened for tones, without a level.
    if (!uiDial_Busy(SCREEN_DIAL) && (record.prefixLength != 0 || !uiDial_Begin(DIAL_NUMBER)))
        return false;
    if (!uiDial_SetDigits(record.digits + record.prefixLength, typed)) return false;
    uiDial_Send();
    return true;
}

bool takeTypedDigit(const PwEvent& event) {
    const auto* typed = messageOf<DigitTyped>(event);
    if (typed == nullptr) return false;
    DigitEntryRecord& record = digitEntry_Record(event.window);
    widget_StartTimeout();
    bool used = typed->accepted;
    if (used && typed->appends) {
        const bool sends = key_IsHashEnd(typed->character, record.length == 0);
        used = sends ? sendDialled(record) : digitEntry_AppendChar(record, typed->character);
        if (used) digitEntry_UpdateLabels(record, LABEL_SEND);
    }
    if (!used) uiEvt_PostEvent6();
    screen_Redraw(event.window);
    return true;
}

ScreenAnswer digitEntry_DialEvents(PwWindow* entry, DigitEvent event, uint8_t* levels) {
    DigitEntryRecord& record = digitEntry_Record(entry);
    if (event == DIGIT_LEFT_KEY) return deleteOrClose(entry, LABEL_BACK, levels);
    if (event == DIGIT_RIGHT_KEY || event == DIGIT_TALK_KEY) return usedIf(sendDialled(record));
    if (event == DIGIT_KEY) return usedIf(screen_EntryKeyHook(false, record.lastKey, record.mode));
    if (event == DIGIT_KEY_RELEASED) screen_EntryKeyHook(true, record.lastKey, record.mode);
    if (event == DIGIT_DESTROYED && record.dialOpen && uiDial_Busy(SCREEN_DIAL)) uiDial_End();
    if (event == DIGIT_CHECK_ANSWERED) record.maximum = 32;
    return ANSWER_QUIET;
}

void openDialBuffer(DigitEntryRecord& record) {
    record.submode = DIGITS_FOR_CALL;
    record.dialOpen = uiDial_Begin(DIAL_NUMBER);
    if (!record.dialOpen) return ui_Signal(SIGNAL_CLOSE_PAGE);
    uiDial_Prefix(record.digits, sizeof record.digits);
    strcpy(record.display, record.digits);
    record.length = record.prefixLength = static_cast<uint8_t>(strlen(record.digits));
    if (record.length != 0)
        uiSvc_GetShortText(TITLE_RECEIVER_NUMBER, record.title, sizeof record.title);
    record.maximum =
        static_cast<uint8_t>(record.length + std::min<size_t>(uiDial_Limit(), MOST_DIALLED));
}

PwWindow* digitEntry_OpenDial(PwWindow* parent, ScreenId screen, uintptr_t argument,
                              uint32_t unit) {
    PwWindow* entry = createFor(parent, screen, argument, unit, 0, LABEL_BACK);
    DigitEntryRecord& record = digitEntry_Record(entry);
    uiEvt_PostEvent5();
    record.keepFirst = record.titleBar = true;
    screen_SetTitleShort(entry, TITLE_DIAL);
    record.callback = takeTypedDigit;
    if (const uint32_t key = digitEntry_FirstKey(entry);
        key != 0 && screen_EntryKeyHook(false, key, record.mode)) {
        digitEntry_SetDigitReleased(false);
    }
    if (uiState_CurrentEntryClass() == DIGITS_FOR_CALL) {
        openDialBuffer(record);
    } else if (uiState_CurrentEntryClass() == DIGITS_FOR_TONES) {
        record.submode = DIGITS_FOR_TONES;
        record.mode = DigitMode{uiState_DialParams().target};
        record.maximum = uiState_DialParams().longestText;
        digitEntry_RequestCheck(entry, 2, true);
    } else {
        sysErr_Record(196, uiState_CurrentEntryClass());
        popup_ShowText(TEXT_NOT_AVAILABLE);
    }
    digitEntry_SetModeCallback(entry, digitEntry_DialEvents);
    return entry;
}

}  // namespace

void digitEntry_InstallHandlers() {
    constexpr ScreenHandlerRow rows[] = {
        {SCREEN_DIAL, digitEntry_OpenDial},
        {SCREEN_SELECTIVE_CALL, digitEntry_OpenAccess132},
        {SCREEN_CALL_BY_DIGIT, digitEntry_OpenAccess133},
        {SCREEN_SEND_TONES, digitEntry_OpenToneEntry},
        {SCREEN_CHANNEL_NUMBER, digitEntry_OpenShortCode},
    };
    menu_InstallHandlers(rows);
    for (const Identity& identity : identities) {
        const ScreenHandlerRow row[] = {{identity.screen, digitEntry_OpenIdentity}};
        menu_InstallHandlers(row);
    }
}

void uiState_OnSignal801B(bool flush, PwWindow* window) {
    if (flush) screen_FlushPendingRefresh();
    PwWindow* entry =
        createFor(window, SCREEN_UNLOCK_CODE, 0, SCREEN_OWN_UNIT, CODE_DIGITS, LABEL_NONE);
    digitEntry_Record(entry).titleBar = true;
    screen_SetTitleText(entry, TEXT_ENTER_CODE);
    screen_SetDescriptorCallback(entry, filterMaskedEntry);
    digitEntry_SetModeCallback(entry, digitEntry_MaskedEvents);
}
