#include "ui/entry/msgEntry.h"

#include <cstring>
#include <utility>

#include "pers/interface/directoryMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "ui/engine/uiDial.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/entry/textEntry.h"
#include "ui/pages/posPage.h"
#include "ui/popups/popup.h"
#include "ui/screens/menu.h"
#include "ui/screens/screenBuilders.h"

namespace {

constexpr uint16_t UI_FLAG_DIALS_RECEIVER = 0x40;
constexpr uint16_t ADDRESS_DIGITS = 8;
constexpr uint32_t HIGHEST_UNIT = 0xFFFCDF;
constexpr uint32_t SEND_TO_MENU_OF_TEXT = 3;
constexpr uint32_t RETRY_IN_CALL_MS = 1200;
constexpr uint64_t LONGEST_WAY_MS = 60'000;               // of a text whose end nobody might tell
enum TextOption : uint8_t { OPTION_CLEAR, OPTION_KEEP };  // of SIGNAL_TEXT_OPTION

enum JobKind : uint32_t { JOB_NONE, JOB_TEXT, JOB_TO_CONTACT };
struct SendJob {
    JobKind kind;
    char receiver[99];
    TextRequest text;
    DirectoryTextRequest toContact;
};

constinit struct {
    char saved[TEXT_ENTRY_BYTES + 1];
    bool savedIsNew;
    bool storePending;  // it becomes the stored text when the editor closes
    bool continued;
    char lastNumber[ADDRESS_DIGITS + 1];
    char lastAddress[ADDRESS_DIGITS + 1];
    uint16_t contactEntry;
    ListType contactList;
    SendJob job;
    bool isOnItsWay;  // the job's text, and the user hasn't been told of its end
    uint64_t sentMs;
    bool hidesFailure;  // until the user's call for help is over
} self{};

bool isTrunked() { return uiState_UnitKind() != UNIT_CONVENTIONAL; }

TextLimit messageLimit() {
    const MessageLimit limit = uiState_MessageLimit();
    return {limit.most, TextUnit{limit.unit}, TextUnitEncoding{limit.encoding}};
}

void uiSvc_OpenNumberScreen() {
    screen_OpenNow(nullptr, SCREEN_CONTACTS, dirList_Options(DIR_SHOW_ALL, DIR_CALL_TEXT));
}

void uiMsg_OpenSend() {
    msgEntry_SendStatus(uiState_CurrentParty(), self.contactEntry, self.contactList);
}

// --- On its way

void sendJob() {
    self.isOnItsWay = true;
    self.sentMs = osClock_Milliseconds();
    self.hidesFailure = false;
    switch (self.job.kind) {
        case JOB_TEXT:
            return pers_Post(self.job.text);
        case JOB_TO_CONTACT:
            return pers_Post(self.job.toContact);
        case JOB_NONE:
            sysErr_Record(1099);
    }
}

ScreenAnswer onSentPopup(PwWindow*, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_LEFT_KEY) return popup_Answer(ANSWER_REFUSED, levels, 0);
    if (event == POPUP_RIGHT_KEY) return popup_Answer(ANSWER_USED, levels, CLOSE_TO_DEFAULT);
    if (event == POPUP_SCREEN_TIMEOUT) return popup_Answer(ANSWER_QUIET, levels, 0);
    if (event == POPUP_TIMER) return popup_Answer(ANSWER_QUIET, levels, CLOSE_TO_DEFAULT);
    return ANSWER_NONE;
}

void msgEntry_ShowSentPopup(bool delivered) {
    PwWindow* popup = popup_CreateWindow(nullptr, SCREEN_CALL_DONE, 0, SCREEN_OWN_UNIT);
    popup_SetTimeout(popup, POPUP_DONE, POPUP_STANDARD_MS);
    popup_SetTextById(popup, delivered ? TEXT_WAS_DELIVERED : TEXT_MESSAGE_SENT, POPUP_DONE);
    popup_GetRecord(popup).returnsToDefault = true;  // also when another popup takes its place
    screen_SetLabelB(popup, LABEL_OK);
    popup_SetCallback(popup, onSentPopup);
}

ScreenAnswer msgEntry_ProgressCallback(PwWindow* popup, PopupEvent event, uint8_t* levels);

bool msgEntry_RetrySignals(const PwEvent& event) {
    if (event.kind != PW_EVENT_MESSAGE) return false;
    if (event.message->id == SIGNAL_RETURN_HOME) {
        popup_GetRecord(event.window).returnsToDefault = true;
        return true;
    }
    if (event.message->id != CallNotice::ID) return false;
    screen_SetLabelB(event.window, LABEL_NONE);
    popup_SetTimeoutValue(event.window, RETRY_IN_CALL_MS);
    screen_Redraw(event.window);
    return false;
}

ScreenAnswer msgEntry_RetryCallback(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_LEFT_KEY) return popup_Answer(ANSWER_USED, levels, CLOSE_TO_DEFAULT);
    if (event == POPUP_TIMER) return popup_Answer(ANSWER_QUIET, levels, CLOSE_TO_DEFAULT);
    if (event == POPUP_STACKED) return popup_Answer(ANSWER_QUIET, levels, 0);
    if (event == POPUP_RIGHT_KEY) {
        if (!screen_LabelBIsSet(popup)) return ANSWER_REFUSED;
        popup_RequestWithBuilder(TEXT_SENDING_TEXT, msgEntry_ProgressCallback);
        return popup_Answer(ANSWER_USED, levels, 1);
    }
    if (event != POPUP_BUILT) return ANSWER_NONE;
    PopupRecord& record = popup_GetRecord(popup);
    const bool inCall = uiState_UiModeNot0();
    record.screenId = SCREEN_TEXT_RETRY;
    popup_SetTimeout(popup, POPUP_FAILED, inCall ? RETRY_IN_CALL_MS : POPUP_LONG_MS);
    popup_SetTextByIdAppend(popup, record.content.text, self.job.receiver, nullptr, POPUP_FAILED);
    screen_SetLabelA(popup, LABEL_CANCEL);
    screen_SetLabelB(popup, inCall ? LABEL_NONE : LABEL_TRY_AGAIN);
    screen_SetDescriptorCallback(popup, msgEntry_RetrySignals);
    return ANSWER_QUIET;
}

// The text is kept, and the default screen comes back after the popup: the one below it, which says
// that the text is being sent, has no key to close it.
void tellFailure(uint32_t reason) {
    constexpr struct {
        MmiEvent tone;
        UiText text;
        bool retries;
    } failures[] = {
        {},
        {EVENT_KEY_USED, TEXT_SENDING_CANCELLED},
        {EVENT_FAILED, TEXT_TEXT_NOT_SENT, true},
        {EVENT_NOT_NOW, TEXT_TEXT_NOT_SENT, true},
        {EVENT_NOT_NOW, TEXT_TEXT_NOT_SENT, true},
        {EVENT_REFUSED, TEXT_TOO_BUSY_TO_SEND, true},
        {EVENT_REFUSED, TEXT_TOO_BUSY_TO_SEND, true},
        {EVENT_NOT_NOW, TEXT_TEXT_NOT_SENT, true},
        {EVENT_NOT_NOW, TEXT_TEXT_NOT_SENT, true},
        {EVENT_NOT_NOW, TEXT_RECEIVER_IS_FULL},
        {EVENT_NOT_NOW, TEXT_TEXT_NOT_SENT, true},
        {EVENT_NOT_NOW, TEXT_NO_REPEATER},
    };
    if (reason == 0 || reason >= std::size(failures)) {
        sysErr_Record(722, reason);
        reason = TEXT_FAILED;
    }
    const auto& failure = failures[reason];
    uiEvt_Post(EVENT_START, failure.tone);
    if (failure.retries) return popup_RequestWithBuilder(failure.text, msgEntry_RetryCallback);
    popup_ShowTextToDefault(failure.text);
}

void showProgress(PwWindow* popup) {
    popup_SetTextByIdAppend(popup, TEXT_SENDING_TEXT, self.job.receiver, nullptr, POPUP_WAIT);
    screen_Redraw(popup);
}

// Another text that the user has saved meanwhile or before stays, and one that he is writing.
void forgetSent(bool isLate) {
    const char* sent =
        self.job.kind == JOB_TEXT ? self.job.text.text : self.job.toContact.text.text;
    if (*sent == 0) return;  // the settings hold it
    char stored[TEXT_ENTRY_BYTES + 1] = "";
    uiMsg_ReadStored(stored, sizeof stored);
    const bool isStored = strncmp(stored, sent, TEXT_ENTRY_BYTES) == 0;
    if (isStored || (self.continued && !isLate)) uiMsg_ClearStored();
    self.storePending &= isLate;
}

void onTextResult(PwWindow* popup, const TextResult& result) {
    if (result.outcome == 0) sysErr_Record(675);
    self.isOnItsWay = result.outcome == TEXT_ACCEPTED;
    // By now the user may be writing another text, which has to stay.
    const bool isElsewhere = !popup && screen_GetFocusKind() != SCREEN_KIND_HOME;
    if (result.outcome == TEXT_REFUSED) {
        if (isElsewhere) return uiEvt_PopupWithEvent56(TEXT_TEXT_NOT_SENT);
        return tellFailure(result.reason);
    }
    if (result.outcome == TEXT_ACCEPTED) {
        NameRecord receiver;
        uiState_Keep(receiver, result.receiver);
        const char* name = uiState_NameOf(receiver);
        if (*name != 0) baseLib_StrlcpyUtf8(self.job.receiver, name, sizeof self.job.receiver);
        return showProgress(popup);
    }
    if (result.outcome != TEXT_SENT && result.outcome != TEXT_DELIVERED) return;
    const bool delivered = result.outcome == TEXT_DELIVERED;
    uiEvt_Post(EVENT_START, delivered ? EVENT_NOTICE : EVENT_KEY_USED);
    if (isElsewhere) {
        popup_ShowText(delivered ? TEXT_WAS_DELIVERED : TEXT_MESSAGE_SENT);
    } else {
        msgEntry_ShowSentPopup(delivered);
    }
    forgetSent(popup == nullptr);
}

bool msgEntry_OnSendResult(const PwEvent& event) {
    if (event.kind != PW_EVENT_MESSAGE) return false;
    if (event.message->id == CallNotice::ID) screen_PostSignal805A();
    if (event.message->id != TextResult::ID) return false;
    const auto& result = static_cast<const TextResult&>(*event.message);
    if (result.noticeKind != TEXT_WAS_TO_BE_SENT || !uiState_MatchesNotice(result)) return false;
    onTextResult(event.window, result);
    return true;
}

ScreenAnswer msgEntry_ProgressCallback(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_LEFT_KEY || event == POPUP_RIGHT_KEY)
        return popup_Answer(ANSWER_REFUSED, levels, 0);
    if (event != POPUP_BUILT) return ANSWER_NONE;
    popup_GetRecord(popup).screenId = SCREEN_TEXT_ON_ITS_WAY;
    popup_SetMode(popup, POPUP_UNTIL_KEY);
    showProgress(popup);
    screen_SetDescriptorCallback(popup, msgEntry_OnSendResult);
    uiState_ClearFlag(UI_FLAG_DIALS_RECEIVER);
    sendJob();  // only now is somebody there for the answer
    return ANSWER_QUIET;
}

void msgEntry_Send(JobKind kind, const char* receiver) {
    self.job.kind = kind;
    baseLib_StrlcpyUtf8(self.job.receiver, receiver, sizeof self.job.receiver);
    if (isTrunked()) {
        sendJob();
        return screen_ScheduleRefresh();  // the home screen tells how it goes
    }
    popup_RequestWithBuilder(TEXT_SENDING_TEXT, msgEntry_ProgressCallback);
}

TextRequest& beginRequest(ChannelEntry channel, TextTarget target, const char* text,
                          size_t length) {
    TextRequest& request = self.job.text = {.channel = channel, .target = target};
    request.textLength =
        static_cast<uint16_t>(baseLib_CopyPadUtf8(request.text, text, length, sizeof request.text));
    return request;
}

// Nothing says which of two texts a result is about.
bool refusesAnother() {
    const bool isOnItsWay =
        self.isOnItsWay && osClock_Milliseconds() - self.sentMs < LONGEST_WAY_MS && !isTrunked();
    if (isOnItsWay) uiEvt_RejectWithText(TEXT_TOO_BUSY_TO_SEND);
    return isOnItsWay;
}

void sendToContact(ChannelEntry channel, uint16_t entry, ListType list, const char* text) {
    if (refusesAnother()) return;
    DirectoryTextRequest& request =
        self.job.toContact = {.entry = entry, .list = list, .channel = channel};
    request.text.length = static_cast<uint16_t>(
        baseLib_CopyPadUtf8(request.text.text, text, strlen(text), sizeof request.text.text));
    msgEntry_Send(JOB_TO_CONTACT, "");
}

// --- Whom it goes to

bool sends(TextEntryOp op) { return op == TEXT_ENTRY_RIGHT_KEY || op == TEXT_ENTRY_TALK_KEY; }

TextEntryAnswer closeAtLeftKey(TextEntryOp op, uint8_t* levels) {
    if (op != TEXT_ENTRY_LEFT_KEY) return TEXT_ENTRY_GO_ON;
    *levels = 1;
    return TEXT_ENTRY_USED;
}

TextEntryAnswer msgEntry_NumberCallback(PwWindow*, const TextEntryState& entry, TextEntryOp op,
                                        uint8_t* levels) {
    if (!sends(op)) return closeAtLeftKey(op, levels);
    uint32_t number;
    if (!baseLib_ParseDecimal(&number, strlen(entry.text), entry.text) ||
        uiState_IsOwnNumber(number) || number > HIGHEST_UNIT) {
        popup_ShowText(TEXT_REQUEST_REFUSED);
        return TEXT_ENTRY_REFUSED;
    }
    baseLib_StrlcpyUtf8(self.lastNumber, entry.text, sizeof self.lastNumber);
    msgEntry_SendCurrent(uiState_CurrentParty(), TEXT_TARGET_UNIT, number);
    return TEXT_ENTRY_USED;
}

TextEntryAnswer msgEntry_PartyNumberCallback(PwWindow* window, const TextEntryState& entry,
                                             TextEntryOp op, uint8_t* levels) {
    if (op == TEXT_ENTRY_CASE_CHANGED && textEntry_GetCaseMode(window) < CASE_UPPER)
        return TEXT_ENTRY_QUIET;
    if (!sends(op)) return closeAtLeftKey(op, levels);
    baseLib_StrlcpyUtf8(self.lastAddress, entry.text, sizeof self.lastAddress);
    msgEntry_SendToNumber(uiState_CurrentParty(), entry.text);
    return TEXT_ENTRY_USED;
}

// False: it can't be sent here.
bool goOnToReceiver(uint32_t tag, ChannelEntry channel) {
    if (tag == COMPOSE_FOR_DIRECTORY) {
        uiSvc_OpenNumberScreen();
    } else if (tag == COMPOSE_FOR_CONTACT) {
        uiMsg_OpenSend();
    } else if (isTrunked()) {
        screen_OpenNow(nullptr, SCREEN_SEND_TO_MENU, SEND_TO_MENU_OF_TEXT);
    } else {
        return msgEntry_ChooseDestination(channel);
    }
    return true;
}

// --- Writing

enum MenuItemId : uint32_t {
    ITEM_STORED_TEXTS = 50,
    ITEM_LAST_TEXT,
    ITEM_NEW_TEXT,
    ITEM_SEND = 75,
    ITEM_SAVE,
    ITEM_CLEAR,
};

MenuResult msgEntry_SendMenuCallback(PwWindow* menu, uint32_t item) {
    if (item == ITEM_CLEAR) {
        ui_Signal(SIGNAL_TEXT_OPTION, OPTION_CLEAR);
        return MENU_CLOSES;
    }
    bool used = item == ITEM_SAVE;
    if (item == ITEM_SAVE) {
        screen_ScheduleRefresh();
    } else if (item == ITEM_SEND) {
        used =
            goOnToReceiver(static_cast<uint32_t>(screen_GetOpenArg(menu)), uiState_CurrentParty());
    } else {
        sysErr_Record(1358, item);
    }
    uiEvt_AnswerKey(used);
    return MENU_STAYS;
}

void openSendMenu(uint32_t tag) {
    MenuParams menu;
    menu_InitMenuDescriptor(menu, SCREEN_TEXT_OPTIONS, TITLE_TEXT_OPTIONS,
                            msgEntry_SendMenuCallback);
    if (*self.saved != 0) menu_AddEntry(menu, ITEM_SEND, TEXT_OPTION_SEND);
    menu_AddEntry(menu, ITEM_SAVE, TEXT_OPTION_SAVE);
    if (*self.saved != 0) menu_AddEntry(menu, ITEM_CLEAR, TEXT_OPTION_CLEAR);
    menu_SetMenuEntry(menu, tag);
}

bool onSendKey(PwWindow* window, const TextEntryState& entry) {
    const uint32_t tag = textEntry_GetTag(window);
    if (!uiDial_SetDigits(entry.text, strlen(entry.text))) return false;
    if (entry.preview) return goOnToReceiver(tag, screen_GetCallTarget(window));
    if (isTrunked()) {
        screen_OpenNow(window, SCREEN_TEXT_MENU, tag);
    } else {
        openSendMenu(tag);
    }
    return true;
}

TextEntryAnswer msgEntry_ComposeCallback(PwWindow* window, const TextEntryState& entry,
                                         TextEntryOp op, uint8_t* levels) {
    const bool isEmpty = *entry.text == 0;
    if (op == TEXT_ENTRY_LEFT_KEY || sends(op) || op == TEXT_ENTRY_CLOSING) {
        baseLib_StrlcpyUtf8(self.saved, entry.text, sizeof self.saved);
    }
    if (sends(op)) return onSendKey(window, entry) ? TEXT_ENTRY_USED : TEXT_ENTRY_REFUSED;
    if (op == TEXT_ENTRY_LEFT_KEY) self.storePending = !isEmpty;
    // An editor that was only opened and forgotten doesn't wipe the stored text.
    if (op == TEXT_ENTRY_CLOSING && std::exchange(self.storePending, false) &&
        (!isEmpty || self.continued)) {
        uiMsg_WriteStored(entry.text, strlen(entry.text));
    }
    if (op == TEXT_ENTRY_INSERTS &&
        textEntry_LastChar(window) == '*') {  // it would end a dialled text
        widget_StopWaitTimer();
        return TEXT_ENTRY_REFUSED;
    }
    if (op == TEXT_ENTRY_MODE_CONFIRMED) {
        if (!uiState_List16Allowed()) {
            self.storePending = false;
            popup_ShowTextToDefault(TEXT_NOT_ON_THIS_CHANNEL);
            return TEXT_ENTRY_QUIET;
        }
        textEntry_SetLimit(window, messageLimit());
    }
    return closeAtLeftKey(op, levels);
}

MenuResult msgEntry_OptionsCallback(PwWindow* menu, uint32_t item) {
    const auto tag = static_cast<uint32_t>(screen_GetOpenArg(menu));
    if (item == ITEM_STORED_TEXTS) {
        screen_OpenNow(
            menu,
            uiState_UnitKind() == UNIT_TIER_3 ? SCREEN_TRUNK_STORED_TEXTS : SCREEN_STORED_TEXTS,
            tag);
    } else if (item == ITEM_LAST_TEXT || item == ITEM_NEW_TEXT) {
        msgEntry_Compose(item == ITEM_LAST_TEXT ? COMPOSE_STORED : COMPOSE_NEW, tag,
                         SCREEN_TRUNK_NEW_TEXT, "");
    } else {
        sysErr_Record(1290, item);
        uiEvt_PostEvent6();
        return MENU_CLOSES_QUIETLY;
    }
    uiEvt_PostEvent5();
    return MENU_STAYS;
}

// --- Screens of the table

PwWindow* msgEntry_OpenCompose(PwWindow*, ScreenId screen, uintptr_t, uint32_t) {
    if (!uiDial_Begin(DIAL_NEW_TEXT)) {
        ui_Signal(SIGNAL_CLOSE_PAGE);
        return nullptr;
    }
    msgEntry_Compose(screen == SCREEN_TRUNK_NEW_TEXT ? COMPOSE_NEW : COMPOSE_STORED,
                     COMPOSE_FOR_CHANNEL, SCREEN_TRUNK_NEW_TEXT, "");
    uiEvt_PostEvent5();
    return nullptr;
}

PwWindow* msgEntry_OpenComposeFor(PwWindow*, ScreenId screen, uintptr_t, uint32_t) {
    const bool isLast = screen == SCREEN_LAST_TEXT || screen == SCREEN_LAST_TEXT_TO_CONTACT;
    const bool forDirectory =
        screen == SCREEN_LAST_TEXT_TO_CONTACT || screen == SCREEN_TEXT_TO_CONTACT;
    msgEntry_Compose(isLast ? COMPOSE_STORED : COMPOSE_SAVED,
                     forDirectory ? COMPOSE_FOR_DIRECTORY : COMPOSE_FOR_CHANNEL, screen, "");
    return nullptr;
}

PwWindow* msgEntry_ClearText(PwWindow* menu, ScreenId, uintptr_t, uint32_t) {
    ui_Signal(SIGNAL_TEXT_OPTION, OPTION_CLEAR);
    if (screen_GetWindowKind(menu) == SCREEN_KIND_MENU) screen_Close(menu);
    uiEvt_PostEvent5();
    return nullptr;
}

PwWindow* msgEntry_KeepText(PwWindow*, ScreenId, uintptr_t, uint32_t) {
    ui_Signal(SIGNAL_TEXT_OPTION, OPTION_KEEP);
    uiEvt_PostEvent5();
    return nullptr;
}

PwWindow* msgEntry_Resume(PwWindow* menu, ScreenId, uintptr_t, uint32_t) {
    const uintptr_t tag = screen_GetOpenArg(menu);
    if (tag == COMPOSE_FOR_DIRECTORY) {
        uiSvc_OpenNumberScreen();
    } else if (tag == COMPOSE_FOR_CONTACT) {
        uiMsg_OpenSend();
    } else {
        screen_OpenNow(menu, SCREEN_SEND_TO_MENU, SEND_TO_MENU_OF_TEXT);
    }
    uiEvt_PostEvent5();
    return nullptr;
}

}  // namespace

void msgEntry_InstallHandlers() {
    constexpr ScreenHandlerRow rows[] = {
        {SCREEN_TRUNK_NEW_TEXT, msgEntry_OpenCompose},
        {SCREEN_TEXT_CLEAR, msgEntry_ClearText},
        {SCREEN_TEXT_SAVE, msgEntry_KeepText},
        {SCREEN_TEXT_SEND, msgEntry_Resume},
        {SCREEN_TRUNK_LAST_TEXT, msgEntry_OpenCompose},
        {SCREEN_NEW_TEXT, msgEntry_OpenComposeFor},
        {SCREEN_LAST_TEXT, msgEntry_OpenComposeFor},
        {SCREEN_LAST_TEXT_TO_CONTACT, msgEntry_OpenComposeFor},
        {SCREEN_TEXT_TO_CONTACT, msgEntry_OpenComposeFor},
    };
    menu_InstallHandlers(rows);
}

void msgEntry_Compose(ComposeFrom from, uint32_t tag, ScreenId screen, const char* title) {
    const PwEventScope scope;
    char text[TEXT_ENTRY_BYTES + 1] = "";
    const bool previews = from >= COMPOSE_SAVED && std::exchange(self.savedIsNew, false);
    if (previews) strcpy(text, self.saved);
    if (from == COMPOSE_STORED) uiMsg_ReadStored(text, sizeof text);
    // The text is part of a number to dial (uiDial_Begin). Whoever has begun that part ends it when
    // he closes, or nothing else could be dialled: the page of stored texts, or else this editor.
    PwWindow* entry = textEntry_Create(nullptr, from != COMPOSE_SAVED);
    if (entry == nullptr) return;
    self.storePending = true;
    self.continued = from == COMPOSE_STORED;
    textEntry_SetScreenId(entry, screen);
    if (previews) textEntry_SetPreview(entry, LABEL_BACK, LABEL_SEND, LABEL_EDIT);
    textEntry_SetTag(entry, tag);
    textEntry_Open(entry, TITLE_TEXT, title, text, messageLimit(), LABEL_BACK, LABEL_OPTIONS,
                   msgEntry_ComposeCallback);
    // A trunked system has no channel to ask about, and would leave the question open.
    if (uiState_IsTrunked() || uiMode_RequestPending() || uiState_UiModeNot0())
        return screen_SetCallTarget(entry, uiState_CurrentParty());
    textEntry_RequestMode(entry, 1, 2, 1);
}

void msgEntry_ComposeFromList(ScreenId screen, const char* text, size_t length, uint32_t tag,
                              const char* title) {
    msgEntry_SaveText(text, length);
    msgEntry_Compose(COMPOSE_SAVED, tag, screen, title);
}

void msgEntry_ComposeFromPosition() {
    char text[TEXT_ENTRY_BYTES + 1];
    posPage_Text(text, sizeof text);
    if (uiState_UiVariantNot1())
        return msgEntry_ComposeFromList(SCREEN_NEW_TEXT, text, strlen(text), COMPOSE_FOR_CHANNEL,
                                        "");
    if (!uiDial_Begin(DIAL_NEW_TEXT)) return uiEvt_PostEvent6();
    size_t length = 0;
    for (const char* byte = text; *byte != 0; byte++) {
        const auto value = static_cast<uint8_t>(*byte);
        if (value < 0x80 || messageLimit().encoding != UNITS_OF_ASCII) {
            text[length++] = *byte;
        } else if (value >= 0xC0) {
            text[length++] = ' ';  // for the degree sign, which ASCII lacks
        }
    }
    msgEntry_SaveText(text, length);
    msgEntry_Compose(COMPOSE_CONVERTED, COMPOSE_FOR_CHANNEL, SCREEN_TRUNK_NEW_TEXT, "");
}

void msgEntry_ComposeToContact(uint16_t entry, ListType list, const char* name) {
    self.contactEntry = entry;
    self.contactList = list;
    if (uiMsg_StoredExists()) return msgEntry_OpenOptionsMenu(COMPOSE_FOR_CONTACT, false);
    msgEntry_Compose(COMPOSE_NEW, COMPOSE_FOR_CONTACT, SCREEN_NEW_TEXT, name);
}

void msgEntry_OpenOptionsMenu(uint32_t tag, bool offersStoredTexts) {
    MenuParams menu;
    menu_InitMenuDescriptor(menu, SCREEN_TEXT_SOURCES, TITLE_TEXT, msgEntry_OptionsCallback);
    if (offersStoredTexts) menu_AddEntry(menu, ITEM_STORED_TEXTS, TEXT_ITEM_STORED_TEXTS);
    if (uiSvc_AnyFlag() && uiMsg_StoredExists())
        menu_AddEntry(menu, ITEM_LAST_TEXT, TEXT_ITEM_LAST_TEXT);
    if (uiSvc_AnyFlag()) menu_AddEntry(menu, ITEM_NEW_TEXT, TEXT_ITEM_NEW_TEXT);
    menu_Preselect(menu, ITEM_NEW_TEXT);
    menu_SetMenuEntry(menu, tag);
}

void msgEntry_SaveText(const char* text, size_t length) {
    const size_t copied = baseLib_CopyPadUtf8(self.saved, text, length, TEXT_ENTRY_BYTES);
    if (copied < length) sysErr_Record(442, copied, length);
    self.savedIsNew = true;
}

size_t listScreen_CurrentText(char* buffer, size_t size) {
    memset(buffer, 0, size);
    baseLib_StrlcpyUtf8(buffer, self.saved, size);
    if (strlen(buffer) < strlen(self.saved)) sysErr_Record(648, size, strlen(self.saved));
    return strlen(buffer);
}

void msgEntry_OnLateResult(const TextResult& result) {
    const bool isOver = self.isOnItsWay && result.outcome != TEXT_ACCEPTED &&
                        result.noticeKind == TEXT_WAS_TO_BE_SENT && uiState_MatchesNotice(result);
    if (!isOver) return;
    self.isOnItsWay = false;
    if (uiState_Emergency() == UI_EMERGENCY_NONE) return onTextResult(nullptr, result);
    self.hidesFailure = result.outcome == TEXT_REFUSED;
}

void msgEntry_OnEmergencyOver() {
    if (std::exchange(self.hidesFailure, false)) uiEvt_PopupWithEvent56(TEXT_TEXT_NOT_SENT);
}

bool msgEntry_ListSetup() { return uiMsg_StoredExists(); }

bool msgEntry_ScreenOffered(ScreenId screen) {
    return *self.saved != 0 || (screen != SCREEN_TEXT_CLEAR && screen != SCREEN_TEXT_SEND);
}

bool msgEntry_ChooseDestination(ChannelEntry channel) {
    const TextTarget target{uiState_SelectionAllowed()};
    if (target == TEXT_TARGET_ALL || target == TEXT_TARGET_OF_PROFILE) {
        msgEntry_SendCurrent(channel, target, 0);
    } else if (target != TEXT_TARGET_UNIT && target != TEXT_TARGET_NUMBER_OR_ALL) {
        return false;
    } else if (uiState_SelectionMode()) {
        screen_OpenNow(nullptr, SCREEN_TEXT_TO,
                       target == TEXT_TARGET_UNIT ? 0 : LIST_CONTACTS_BEHIND_ALL);
    } else {
        msgEntry_OpenNumberEntry();
    }
    return true;
}

void msgEntry_OpenNumberEntry() {
    PwWindow* entry = textEntry_Create(nullptr, false);
    if (entry == nullptr) return;
    const bool isUnit = uiState_SelectionMode();
    textEntry_SetUiFlag(entry, UI_FLAG_DIALS_RECEIVER);
    textEntry_SetCounterShown(entry, false);
    textEntry_SetInputClass(entry, isUnit ? INPUT_DIGITS : INPUT_ASCII);
    textEntry_SetCaseMode(entry, CASE_DIGITS);
    textEntry_SetMinLength(entry, isUnit ? 1 : ADDRESS_DIGITS);
    textEntry_OpenWith(entry, TITLE_RECEIVER_NUMBER, "",
                       isUnit ? self.lastNumber : self.lastAddress, ADDRESS_DIGITS,
                       TEXT_UNIT_CHARACTERS, LABEL_BACK, LABEL_SEND,
                       isUnit ? msgEntry_NumberCallback : msgEntry_PartyNumberCallback);
}

void msgEntry_SendTo(ChannelEntry channel, TextTarget target, uint32_t number, const char* text,
                     size_t length) {
    if (refusesAnother()) return;
    char receiver[12] = "";
    beginRequest(channel, target, text, length).number = number;
    if (number != 0) uiText_Format(receiver, sizeof receiver, "%u", {number});
    msgEntry_Send(JOB_TEXT, receiver);
}

void msgEntry_SendCurrent(ChannelEntry channel, TextTarget target, uint32_t number) {
    msgEntry_SendTo(channel, target, number, self.saved, strlen(self.saved));
}

void msgEntry_SendToNumber(ChannelEntry channel, const char* address) {
    if (refusesAnother()) return;
    TextRequest& request = beginRequest(channel, TEXT_TARGET_UNIT, self.saved, strlen(self.saved));
    request.addressLength = static_cast<uint16_t>(
        baseLib_StrlcpyUtf8(request.address, address, sizeof request.address));
    msgEntry_Send(JOB_TEXT, request.address);
}

void msgEntry_SendStatus(ChannelEntry channel, uint16_t entry, ListType list) {
    sendToContact(channel, entry, list, self.saved);
}
void msgEntry_SendFunction(ChannelEntry channel, uint16_t entry, ListType list) {
    sendToContact(channel, entry, list, "");
}
