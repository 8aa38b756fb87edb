#include "ui/popups/popupContents.h"

#include <algorithm>
#include <utility>

#include "pers/interface/notificationMessages.h"
#include "pers/interface/serviceMessages.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "settings/screens.h"
#include "storage/config/paramText.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/home/homeCalls.h"
#include "ui/pages/groupPages.h"
#include "ui/pages/posPage.h"
#include "ui/popups/dialogs.h"
#include "ui/popups/outcomes.h"
#include "ui/popups/popupLayout.h"
#include "ui/screens/screenTable.h"
#include "ui/screens/widgets.h"

namespace {

constexpr uint32_t STEP_DELAY_MS = 500;
constexpr int32_t NO_SITE = -1;

constinit struct {
    bool selectionPending;
    int32_t rememberedSite = NO_SITE;
    bool searchRuns;
    NeighbourStep step;
    SoftTimer* stepTimer;
} self{};

// --- The standard popup

constexpr uint16_t doneTexts[] = {
    0,   1,   2,   3,   4,   11,  12,  39,  40,  48,  49,  51,  52,  60,  61,  80,  101, 102,
    103, 104, 118, 119, 121, 122, 145, 147, 148, 149, 151, 154, 155, 158, 162, 164, 166, 168,
    171, 172, 250, 251, 280, 281, 282, 283, 292, 293, 301, 302, 305, 306, 425, 427, 428, 444,
    471, 472, 478, 479, 549, 550, 553, 695, 699, 701, 706, 814, 818, 822, 827, 828, 829, 874};
constexpr uint16_t attentionTexts[] = {54,  55,  125, 139, 247, 268, 287, 288, 289, 290, 309,
                                       574, 583, 584, 594, 675, 756, 815, 834, 875, 876};
constexpr uint16_t failureTexts[] = {22,  47,  57,  78,  81,  82,  83,  85,  120, 131, 134,
                                     135, 140, 179, 252, 303, 334, 336, 337, 376, 480, 481,
                                     557, 570, 616, 691, 696, 697, 700, 743, 853, 1037};
constexpr uint16_t waitTexts[] = {540};
constexpr uint16_t plainTexts[] = {544, 949};
constexpr uint16_t titledTexts[] = {546};
constexpr UiText TEXT_WITH_LONG_DETAIL{1037};  // does without its symbol if it has to

constexpr struct {
    PopupStyle style;
    std::span<const uint16_t> texts;
} textStyles[] = {
    {POPUP_DONE, doneTexts}, {POPUP_ATTENTION, attentionTexts}, {POPUP_FAILED, failureTexts},
    {POPUP_WAIT, waitTexts}, {POPUP_PLAIN, plainTexts},         {POPUP_TITLED, titledTexts},
};

PopupStyle styleOf(UiText text) {
    for (const auto& row : textStyles) {
        if (std::ranges::count(row.texts, text) != 0) return row.style;
    }
    return POPUP_INFORMATION;
}

// The data live only as long as the message in hand.
template <class Data>
Data takeData(PopupRecord& record) {
    const auto* data = reinterpret_cast<const Data*>(std::exchange(record.openArg, 0));
    return data != nullptr ? *data : Data{};
}

// --- Faults

enum FaultCategory : uint32_t {
    FAULT_BLANK = 0,
    FAULT_UNKNOWN = 7,
    FAULT_UPDATE = 8,
    FAULT_PROGRAMMING = 11
};
constexpr const char* faultWords[] = {
    nullptr,   "\nCLONE\n",     "\nCAL\n",     "\nDB\n",   nullptr,         nullptr,
    "\nDSP\n", "\nUNKNOWN\n",   nullptr,       "\nFPGA\n", "\nPROTOTYPE\n", nullptr,
    "\nTPM\n", "\nENTITY ID\n", "\nMIC-PRT\n", "\nTASK\n", "\nRAP\n",       "\nSAFE\n",
};
constexpr const char* faultIdLabels[] = {"TORSO ID ", "CH ID "};

void describeFault(char (&text)[UI_TEXT_SIZE], uint32_t category) {
    const char* word = category < std::size(faultWords) ? faultWords[category] : nullptr;
    const uint32_t idKind = uiState_GetFaultIdKind();
    uiText_Format(text, sizeof text, "%s%s%s%02u",
                  {Wording(TEXT_SYSTEM_FAULT).text, word ? word : faultWords[FAULT_UNKNOWN],
                   idKind < std::size(faultIdLabels) ? faultIdLabels[idKind] : "",
                   uiState_GetFaultNumber() % 100});
}

// --- The other screens

void setMode(PwWindow* popup, PopupMode mode, PopupStyle style) {
    popup_SetMode(popup, mode);
    popup_SetStyle(popup, style);
}

void fillControlHead(PwWindow* popup) {
    const bool isBound = uiState_IsBoundUnit(popup_GetRecord(popup).unitAddress);
    uiEvt_PostEvent5();
    screen_SetLabelA(popup, LABEL_CANCEL);
    screen_SetLabelB(popup, isBound ? LABEL_NONE : LABEL_CHANGE);
    popup_SetTimeout(popup, POPUP_TITLED, POPUP_LONG_MS);
    popup_SetTitleFromMenu(popup);
    char text[UI_TEXT_SIZE];
    const Wording role(isBound ? TEXT_HEAD_IN_CONTROL : TEXT_HEAD_NOT_IN_CONTROL);
    popup_SetText(popup, uiText_Format(text, sizeof text, "%s %s",
                                       {Wording(TEXT_THIS_HEAD).text, role.text}));
}

void fillChangeMode(PwWindow* popup) {
    if (!uiState_ServiceFlag()) return;
    const UiText text =
        uiState_UiVariantNot1() ? TEXT_CHANGE_TO_TRUNKED : TEXT_CHANGE_TO_CONVENTIONAL;
    popup_SetTextById(popup, text, POPUP_ATTENTION);
    popup_GetRecord(popup).mode = POPUP_TIMED;
}

void fillWelcome(PwWindow* popup) {
    setMode(popup, POPUP_TIMED, POPUP_WELCOME);
    if (!paramDb_IsLoaded(2)) return;
    size_t count = 0;
    for (const auto field : {display_line1, display_line2, display_line3}) {
        const ParamText line(field);
        if (*line.text != 0) popup_SetLine(popup, count++, line);
    }
}

void fillPositionWait(PwWindow* popup) {
    popup_SetMode(popup, POPUP_STAYS_WHILE_TALK);
    popup_GetRecord(popup).titleBar = true;
    posPage_SetUpdates(true);
}

void fillPosition(PwWindow* popup) {
    constexpr uint32_t SENDS_POSITIONS[] = {CHANNEL_HAS_POSITIONS, 0x10000, 0x20000};
    const bool sends = std::ranges::all_of(SENDS_POSITIONS, uiState_UnitPermits);
    screen_SetLabelB(popup, sends && !uiState_CurrentUnitCheck() ? LABEL_SEND : LABEL_NONE);
    if (uiState_UnitPermits(CHANNEL_HAS_TEXTS)) screen_SetLabelB(popup, LABEL_SEND_AS_TEXT);
    fillPositionWait(popup);
}

template <uint32_t Item>
void fillFromInventory(PwWindow* popup) {
    popup_GetRecord(popup).mode = POPUP_TIMED;
    mmi_ShowEnginePage(Item);
}

void fillTitled(PwWindow* popup, const char* line) {
    setMode(popup, POPUP_TIMED, POPUP_TITLED);
    popup_SetTitleFromMenu(popup);
    popup_SetLine(popup, 0, line);
}

void fillIpAddress(PwWindow* popup) {
    char address[UI_DOTTED_QUAD_SIZE];
    uiFmt_FormatDottedQuad(uiState_UnitAddressB(), address);
    popup_SetFont(popup, FONT_POPUP);
    fillTitled(popup, address);
}

void fillUntilKey(PwWindow* popup, bool keepsStyle) {
    popup_FillStandard(popup, keepsStyle);
    popup_GetRecord(popup).mode = POPUP_UNTIL_KEY;
}

void fillNotPossible(PwWindow* popup) {
    PopupRecord& record = popup_GetRecord(popup);
    record.screenId = SCREEN_NOT_POSSIBLE;
    screen_SetLabelAByScreen(record, SCREEN_NOT_POSSIBLE);
    screen_SetLabelBByScreen(record, SCREEN_NOT_POSSIBLE);
    record.escapeScreen = SCREEN_NONE;
    record.entryFlag = record.upMark = record.downMark = false;
    popup_SetTextById(popup, TEXT_NOT_POSSIBLE, POPUP_FAILED);
}

void fillLoggedItem(PwWindow* popup) {
    popup_SetStyle(popup, POPUP_TITLED);
    popup_FillStandard(popup, true);
    screen_SetLabelA(popup, LABEL_BACK);
    screen_SetLabelB(popup, LABEL_NONE);
    if (!uiState_ScrollOverride()) return;
    screen_SetLabelB(popup, uiState_CallLog().itemKind == CALL_LOG_CALL ? LABEL_CALL : LABEL_READ);
}

void fillCallTaken(PwWindow* popup) {
    PopupRecord& record = popup_GetRecord(popup);
    const CallTakenTexts texts = takeData<CallTakenTexts>(record);
    setMode(popup, POPUP_TIMED, POPUP_CENTRED);
    record.statusBar = true;
    record.font = FONT_LARGE;
    if (texts.isEmergency) record.colourA = disp_GetColour(COLOUR_ALARM_BACKGROUND);
    for (const size_t i : {0, 1}) uiText_Copy(record.lines[i], texts.lines[i]);
}

void fillCallQuestion(PwWindow* popup) {
    PopupRecord& record = popup_GetRecord(popup);
    record.screenValue = static_cast<uint32_t>(record.openArg);
    record.statusBar = true;
    popup_SetTextById(popup, TEXT_SEND_CALL_QUESTION, POPUP_PLAIN);
}

void fillTimedText(PwWindow* popup) {
    PopupRecord& record = popup_GetRecord(popup);
    const TimedText data = takeData<TimedText>(record);
    popup_SetTimeout(popup, POPUP_INFORMATION, data.ms);
    if (data.ms == 0) {
        record.mode = POPUP_UNTIL_KEY;
        screen_SetLabelB(popup, LABEL_OK);
    }
    char text[sizeof data.text];
    uiText_Copy(text, data.text);
    popup_SetText(popup, text);
}

void fillStatusReceived(PwWindow* popup) {
    constexpr struct {
        StatusKind kind;
        UiText text;
        bool showsName;
        bool repeats;
    } rows[] = {
        {STATUS_KIND_MESSAGE, TEXT_MESSAGE_RECEIVED, true, true},
        {STATUS_KIND_MESSAGE_AGAIN, TEXT_MESSAGE_RECEIVED, true, true},
        {STATUS_KIND_STATUS, TEXT_STATUS_RECEIVED, true, true},
        {STATUS_KIND_STATUS_AGAIN, TEXT_STATUS_RECEIVED, true, true},
        {STATUS_KIND_REPLY, TEXT_STATUS_RECEIVED, true},
        {STATUS_KIND_REQUEST, TEXT_STATUS_ASKED_FOR, true},
        {STATUS_KIND_ALERT, TEXT_ALERT_RECEIVED},
        {STATUS_KIND_ALARM, TEXT_EMERGENCY_FROM},
    };
    PopupRecord& record = popup_GetRecord(popup);
    uiEvt_Post(EVENT_START, EVENT_NOTICE);
    record.mode = POPUP_TIMED;
    const auto* row =
        std::ranges::find_if(rows, [&](auto& it) { return it.kind == record.openArg; });
    const bool isKnown = row != std::end(rows);
    if (isKnown && row->repeats) {
        if (notice_CountFor(row->kind)) {
            notice_StartRepeat();
            if (notice_IsOff()) record.mode = POPUP_UNTIL_KEY;
        } else {
            notice_Clear();
        }
    }
    char name[UI_TEXT_SIZE] = "", status[UI_TEXT_SIZE];
    if (isKnown && row->showsName) uiState_CopyPeerName(name, sizeof name);
    uiState_CopyUnitStatusText(status, sizeof status);
    popup_SetTextByIdAppend(popup, isKnown ? row->text : TEXT_SOMETHING_RECEIVED, name, status,
                            POPUP_INFORMATION);
}

void fillAlertReceived(PwWindow* popup) {
    char status[UI_TEXT_SIZE];
    uiEvt_Post(EVENT_START, EVENT_NOTICE);
    uiState_CopyUnitStatusText(status, sizeof status);
    popup_SetTextByIdAppend(popup, TEXT_PLEASE_CALL_BACK, status, nullptr, POPUP_INFORMATION);
    popup_GetRecord(popup).mode = POPUP_TIMED;
}

void fillLastStatus(PwWindow* popup) {
    char number[12];
    uiText_Format(number, sizeof number, "%d", {uiState_UnitCounter()});
    popup_SetTextByIdAppend(popup, TEXT_LAST_STATUS, number, nullptr, POPUP_TITLED);
    popup_GetRecord(popup).mode = POPUP_TIMED;
}

void fillRegrouping(PwWindow* popup) {
    PopupRecord& record = popup_GetRecord(popup);
    const bool isOn = uiState_UnitModeA() == 2 || uiState_UnitModeA() == 3;
    setMode(popup, POPUP_TIMED, POPUP_TITLED);
    popup_SetLine(popup, 0, Wording(TEXT_REGROUPING));
    popup_SetLine(popup, 1, Wording(isOn ? TEXT_REGROUPED : TEXT_NOT_REGROUPED));
    uiText_Format(record.lines[2], POPUP_LINE_SIZE,
                  Wording(isOn ? TEXT_IN_GROUP_NUMBER : TEXT_IN_OWN_GROUPS),
                  {uiState_UnitValueA()});
}

void fillSiteChoice(PwWindow* popup) {
    popup_SetStyle(popup, POPUP_TITLED);
    popup_FillSelection(popup);
}

void fillSearch(PwWindow* popup, bool showsLevel) {
    if (uiState_UnitKind() != UNIT_MPT1327) {
        screen_ScheduleRefresh();
        return uiEvt_PostEvent6();
    }
    PopupRecord& record = popup_GetRecord(popup);
    setMode(popup, showsLevel ? POPUP_STAYS_WHILE_TALK : POPUP_TIMED,
            showsLevel ? POPUP_PLAIN : POPUP_INFORMATION);
    popup_RequestNeighbours(showsLevel ? NEIGHBOUR_SEARCH : NEIGHBOUR_NEXT);
    record.usesListBody = record.keepsBody = showsLevel;
    popup_SetLine(popup, 0, Wording(showsLevel ? TEXT_SIGNAL_OF_SITE : TEXT_LOOKING_FOR_SITE));
    if (std::exchange(self.selectionPending, false))
        popup_SetLine(popup, 2, Wording(TEXT_PRESENT_SITE));
    self.rememberedSite = NO_SITE;
    self.searchRuns = true;
}

void fillSiteSearch(PwWindow* popup) {
    fillSearch(popup,
               uiState_UnitEntryCheck() == 0 || uiState_UnitChannelMode() == CHANNEL_NO_SERVICE);
}

template <Measurement Test>
void fillTest(PwWindow* popup) {
    popup_SetText(popup, popup_GetRecord(popup).title);
    uiReq_MeasureControl(Test, false);
}

void fillUnitNews(PwWindow* popup, UiText text, PopupStyle style) {
    popup_GetRecord(popup).openArg = uiState_LastUnitPosition().unitId;
    setMode(popup, POPUP_TIMED, style);
    popup_SetLine(popup, 0, Wording(text));
    uiState_PositionTitleText(0, popup_GetRecord(popup).lines[1], POPUP_LINE_SIZE);
}

void fillUnitPosition(PwWindow* popup) {
    UnitPosition position;
    posPage_ResetSource3();
    uiState_CopyPositionRecord(&position);
    posPage_StoreRecord(position);
    setMode(popup, POPUP_STAYS_WHILE_TALK, POPUP_TITLED);
}

void popup_FillSystemNotice(PwWindow* popup) {
    const OtapNotice& notice = uiSvc_GetSystemNotice();
    const bool rolledBack = notice.operation != OTAP_ACTIVATE;
    popup_GetRecord(popup).mode = notice.forced ? POPUP_TIMED : POPUP_UNTIL_KEY;
    if (notice.outcome == OTAP_SUCCEEDED) {
        popup_SetTextById(popup, rolledBack ? TEXT_UPDATE_UNDONE : TEXT_UPDATE_DONE,
                          POPUP_INFORMATION);
    } else {
        popup_SetTextByIdAppend(popup, rolledBack ? TEXT_UNDO_FAILED : TEXT_UPDATE_FAILED,
                                Wording(TEXT_RADIO_AS_BEFORE), nullptr, POPUP_ATTENTION);
    }
}

void fillUpdateQuestion(PwWindow* popup, UiText question) {
    popup_SetMode(popup, POPUP_TIMED);
    popup_SetFont(popup, FONT_SMALL);
    popup_SetTextByIdAppend(popup, question, Wording(TEXT_UPDATE_RESTARTS), nullptr, POPUP_TITLED);
}
void popup_FillServiceNoticeA(PwWindow* popup) { fillUpdateQuestion(popup, TEXT_INSTALL_UPDATE); }
void popup_FillServiceNoticeB(PwWindow* popup) { fillUpdateQuestion(popup, TEXT_UNDO_UPDATE); }

void popup_FillServiceNoticeC(PwWindow* popup) {
    popup_SetMode(popup, POPUP_TIMED);
    popup_SetTextByIdAppend(popup, TEXT_UPDATE_READY, Wording(TEXT_INSTALL_QUESTION), nullptr,
                            POPUP_INFORMATION);
}

void popup_FillNotification(PwWindow* popup) {
    constexpr PopupStyle styles[] = {POPUP_FAILED, POPUP_ATTENTION, POPUP_INFORMATION,
                                     POPUP_DONE,   POPUP_WAIT,      POPUP_TITLED};
    PopupRecord& record = popup_GetRecord(popup);
    if (record.openArg == 0) return fillNotPossible(popup);
    auto* note = osHeap_New<NotificationShow>();
    *note = takeData<NotificationShow>(record);
    screen_AttachRecord(popup, note);
    record.mode = note->persistent ? POPUP_UNTIL_KEY : POPUP_TIMED;
    const PopupStyle style = styles[note->severity];
    char title[sizeof note->title] = "", text[sizeof note->text];
    uiText_Copy(text, note->text);
    if (style == POPUP_TITLED) uiText_Copy(title, note->title);
    baseLib_StrlcpyUtf8(record.heading, style == POPUP_TITLED && *title == 0 ? " " : title,
                        sizeof record.heading);
    popup_SetPendingStyle(popup, style == POPUP_TITLED ? style : POPUP_PLAIN);
    popup_SetTextAppend(popup, text, nullptr, style);
    uiText_Copy(record.labelA.text, note->labelA);
    uiText_Copy(record.labelB.text, note->labelB);
    record.labelA.colour = record.labelB.colour = disp_GetColour(COLOUR_BAR_TEXT);
}

// Most say one text; the others have a function.
struct Content {
    ScreenId screen;
    UiText text;
    PopupStyle style;
    PopupMode mode;
    bool locked;
    void (*fill)(PwWindow* popup);
};
constexpr Content contents[] = {
    {.screen = SCREEN_CONTROL_HEAD, .fill = fillControlHead},
    {.screen = SCREEN_CHANGE_MODE, .fill = fillChangeMode},
    {.screen = SCREEN_WELCOME, .fill = fillWelcome},
    {.screen = SCREEN_POSITION_WAIT,
     .fill =
         [](PwWindow* popup) {
             fillPositionWait(popup);
             popup_SetTextEx(popup, POPUP_MIDDLE, Wording(TEXT_PLEASE_WAIT));
         }},
    {.screen = SCREEN_POSITION, .fill = fillPosition},
    {.screen = SCREEN_VOLUME, .fill = widget_FillListPopup},
    {.screen = SCREEN_OUTPUT_STATE,
     .fill = [](PwWindow* popup) { popup_FillStandard(popup, true); }},
    {.screen = SCREEN_OUTPUT_ON, .fill = [](PwWindow* popup) { popup_FillStandard(popup, true); }},
    {.screen = SCREEN_SERIAL_NUMBER, .fill = fillFromInventory<INVENTORY_OF_SERIAL_NUMBER>},
    {.screen = SCREEN_IP_ADDRESS, .fill = fillIpAddress},
    {.screen = SCREEN_UNIT_ALIAS, .fill = widget_ShowUnitMenuText},
    {.screen = SCREEN_RETRY, .fill = [](PwWindow* popup) { fillUntilKey(popup, false); }},
    {SCREEN_SWITCHING_OFF, TEXT_SWITCHING_OFF, POPUP_ATTENTION, POPUP_UNTIL_KEY},
    {.screen = SCREEN_LOGGED_ITEM, .fill = fillLoggedItem},
    {.screen = SCREEN_FAULT, .fill = popup_FillFault},
    {SCREEN_RESTRICTED, TEXT_RESTRICTED, POPUP_INFORMATION, POPUP_UNTIMED, true},
    {SCREEN_TOO_HOT, TEXT_RADIO_HOT, POPUP_ATTENTION},
    {.screen = SCREEN_CALL_TAKEN, .fill = fillCallTaken},
    {.screen = SCREEN_CALL_QUESTION, .fill = fillCallQuestion},
    {.screen = SCREEN_POPUP, .fill = [](PwWindow* popup) { popup_FillStandard(popup, false); }},
    {.screen = SCREEN_WARNING,
     .style = POPUP_ATTENTION,
     .fill = [](PwWindow* popup) { fillUntilKey(popup, true); }},
    {SCREEN_POWER_DOWN_WARNING, TEXT_SWITCHES_OFF_SOON, POPUP_ATTENTION, POPUP_UNTIL_KEY},
    {.screen = SCREEN_TIMED_TEXT, .fill = fillTimedText},
    {SCREEN_TEST_CALL, TEXT_TEST_CALL_QUESTION, POPUP_PLAIN},
    {SCREEN_TEST_SIGNAL, TEXT_TEST_SIGNAL_QUESTION, POPUP_PLAIN},
    {SCREEN_TEST_CHANNEL, TEXT_TEST_CHANNEL_QUESTION, POPUP_PLAIN},
    {SCREEN_TEST_END, TEXT_END_TEST_QUESTION, POPUP_INFORMATION},
    {.screen = SCREEN_STATUS_RECEIVED, .fill = fillStatusReceived},
    {.screen = SCREEN_REQUEST_DONE,
     .fill =
         [](PwWindow* popup) {
             popup_SetTextByIdAppend(popup, TEXT_ANSWERED_BY, uiCall_GetPeerText(), nullptr,
                                     POPUP_DONE);
         }},
    {SCREEN_REQUEST_FAILED, TEXT_REQUEST_UNANSWERED, POPUP_FAILED, POPUP_TIMED},
    {.screen = SCREEN_STATUS_REQUESTED, .fill = fillAlertReceived},
    {SCREEN_REQUEST_REFUSED, TEXT_REQUEST_REFUSED, POPUP_FAILED, POPUP_TIMED},
    {.screen = SCREEN_LAST_STATUS, .fill = fillLastStatus},
    {.screen = SCREEN_REGROUPING, .fill = fillRegrouping},
    {.screen = SCREEN_SITE_CHOICE, .fill = fillSiteChoice},
    {.screen = SCREEN_NEXT_SITE, .fill = [](PwWindow* popup) { fillSearch(popup, false); }},
    {.screen = SCREEN_SITE_LOCK, .fill = fillSiteChoice},
    {.screen = SCREEN_SITE_SEARCH, .fill = fillSiteSearch},
    {.screen = SCREEN_TEST_TONE, .fill = fillTest<MEASURE_TEST_TONE>},
    {.screen = SCREEN_OWN_SPEAKER, .fill = fillTest<MEASURE_OWN_SPEAKER>},
    {.screen = SCREEN_POSITION_TEXTS,
     .style = POPUP_PLAIN,
     .fill = [](PwWindow*) { uiReq_Measure(MEASURE_POSITION_TEXTS); }},
    {.screen = SCREEN_LINE_STATES,
     .style = POPUP_TITLED,
     .mode = POPUP_TIMED,
     .fill = [](PwWindow*) { uiReq_Command(COMMAND_LINE_STATES); }},
    {SCREEN_DISABLED, TEXT_RADIO_IS_DISABLED, POPUP_INFORMATION, POPUP_UNTIMED, true},
    {.screen = SCREEN_BLANK,
     .style = POPUP_PLAIN,
     .locked = true,
     .fill = [](PwWindow* popup) { popup_SetText(popup, " "); }},
    {.screen = SCREEN_UNIT_HEARD,
     .fill = [](PwWindow* popup) { fillUnitNews(popup, TEXT_POSITION_OF, POPUP_CENTRED); }},
    {.screen = SCREEN_HEARD_POSITION, .fill = fillUnitPosition},
    {.screen = SCREEN_UNIT_LOST,
     .fill = [](PwWindow* popup) { fillUnitNews(popup, TEXT_NO_POSITION_OF, POPUP_INFORMATION); }},
    {.screen = SCREEN_UNIT_POSITION, .fill = fillUnitPosition},
    {SCREEN_SEND_TRACKED, TEXT_SEND_TRACKED_QUESTION, POPUP_PLAIN, POPUP_UNTIL_KEY},
    {SCREEN_SENDING_TRACKED, TEXT_SENDING_POSITIONS, POPUP_INFORMATION, POPUP_UNTIL_KEY},
    {SCREEN_SENDING_POSITION, TEXT_SENDING_OWN_POSITION, POPUP_INFORMATION, POPUP_UNTIL_KEY},
    {SCREEN_KEEP_TIME_ZONE, TEXT_CHOOSE_TIME_ZONE_QUESTION, POPUP_ATTENTION},
    {.screen = SCREEN_PERSONALITY, .fill = fillFromInventory<INVENTORY_OF_PERSONALITY>},
    {.screen = SCREEN_REMOVE_GROUP, .fill = msgPage_ShowText},
    {.screen = SCREEN_ITEM_DETAILS,
     .fill =
         [](PwWindow* popup) {
             popup_SetTimeout(popup, POPUP_TITLED, POPUP_LONG_MS);
             popup_SetItemsFromMessage(popup, 0, true);
         }},
    {.screen = SCREEN_DIRECTORY_VERSION, .fill = fillFromInventory<INVENTORY_OF_DIRECTORY>},
    {SCREEN_COPYING_CONTACT, TEXT_COPYING_CONTACT, POPUP_INFORMATION, POPUP_UNTIL_KEY},
    {SCREEN_REPLACE_CONTACT, TEXT_NAME_EXISTS, POPUP_ATTENTION, POPUP_UNTIL_KEY},
    {.screen = SCREEN_UPDATE_RESULT, .fill = popup_FillSystemNotice},
    {.screen = SCREEN_UPDATE_ACTIVATE, .fill = popup_FillServiceNoticeA},
    {.screen = SCREEN_UPDATE_ROLL_BACK, .fill = popup_FillServiceNoticeB},
    {.screen = SCREEN_UPDATE_READY, .fill = popup_FillServiceNoticeC},
    {SCREEN_LEAVE_QUESTION, TEXT_ENDS_PRESENT_WORK, POPUP_ATTENTION, POPUP_TIMED},
    {SCREEN_LEFT, TEXT_FINISHED, POPUP_DONE, POPUP_TIMED},
    {.screen = SCREEN_NOTIFICATION, .fill = popup_FillNotification},
};
static_assert(table_IsSortedBy(&Content::screen, contents));

}  // namespace

void popup_FillByScreen(PwWindow* popup) {
    PopupRecord& record = popup_GetRecord(popup);
    const Content* content = std::ranges::find(contents, record.screenId, &Content::screen);
    if (content == std::end(contents)) return fillNotPossible(popup);
    record.mode = content->mode;
    record.locked = content->locked;
    record.text = content->text;
    popup_SetStyle(popup, content->style);
    if (content->fill != nullptr) return content->fill(popup);
    popup_SetTextById(popup, content->text, content->style);
}

bool popup_IsStandard(ScreenId screen) {
    return screen_IsOneOf(screen, {SCREEN_OUTPUT_STATE, SCREEN_OUTPUT_ON, SCREEN_RETRY,
                                   SCREEN_LOGGED_ITEM, SCREEN_POPUP, SCREEN_WARNING});
}

void popup_FillStandard(PwWindow* popup, bool keepsStyle) {
    PopupRecord& record = popup_GetRecord(popup);
    const PopupContent& content = record.content = takeData<PopupContent>(record);
    const auto& strings = content.strings;
    record.text = content.text;
    if (!keepsStyle) popup_SetStyle(popup, styleOf(content.text));
    if (!keepsStyle && content.text == TEXT_WITH_LONG_DETAIL)
        popup_SetPendingStyle(popup, POPUP_PLAIN);
    if (!content.fromText) {
        for (size_t i = 0; i < std::size(strings); i++) popup_SetLine(popup, i, strings[i]);
    } else if (content.isFormat) {
        popup_SetTextFormat(popup, content.text, {strings[0], strings[1], strings[2]});
    } else {
        char text[POPUP_TEXT_SIZE];
        uiSvc_GetText(content.text, text, sizeof text);
        for (const char* line : strings) popup_AppendLine(text, sizeof text, line);
        popup_SetText(popup, text);
    }
    record.mode = POPUP_TIMED;
    record.timeoutMs = content.timeoutMs;
    record.returnsToDefault = content.returnsToDefault;
    record.closeHook = content.closeHook;
}

void popup_FillFault(PwWindow* popup) {
    PopupRecord& record = popup_GetRecord(popup);
    const uint32_t category = uiState_GetFaultCategory();
    const bool isAtWork = category == FAULT_PROGRAMMING || category == FAULT_UPDATE;
    record.text = isAtWork ? TEXT_BEING_PROGRAMMED : TEXT_NOT_PROGRAMMED;
    record.locked = true;
    char text[UI_TEXT_SIZE] = "";
    if (category == FAULT_BLANK || category == FAULT_PROGRAMMING) {
        uiSvc_GetText(record.text, text, sizeof text);
    } else if (category != FAULT_UPDATE) {
        describeFault(text, category);
    } else if (uiSvc_GetSystemNotice().id != 0) {
        return dlg_ShowUpdateAtWork(popup, uiSvc_GetSystemNotice());
    }
    popup_SetText(popup, text);
}

void widget_ShowUnitMenuText(PwWindow* popup) { fillTitled(popup, uiState_UnitAlias()); }

void popup_RequestNeighbours(NeighbourStep step) {
    if (!uiState_UiVariantNot1()) return call_DialText("#50", 3, false);
    pers_Post(NeighbourRequest{.value = step});
}

void popup_FillSelection(PwWindow* popup) {
    PopupRecord& record = popup_GetRecord(popup);
    const uint16_t site = uiState_UnitSelection();
    if (site != 0 && site != self.rememberedSite) popup_ForgetSelection();
    popup_SetLine(popup, 0, *record.title != 0 ? record.title : " ");
    uiSvc_FormatCode(
        record.lines[1], POPUP_LINE_SIZE,
        self.rememberedSite != NO_SITE ? static_cast<uint16_t>(self.rememberedSite) : site);
    popup_SetLine(popup, 2,
                  Wording(self.selectionPending ? TEXT_SITE_CHANGING : TEXT_PRESENT_SITE));
    screen_SetLabelB(popup, self.selectionPending ? LABEL_STOP : LABEL_HOLD);
}

void popup_StepSelection(NeighbourStep step) {
    self.selectionPending = true;
    self.step = step;
    uiEvt_PostEvent5();
    if (self.stepTimer == nullptr) {
        self.stepTimer = osTimer_CreateFunction([] {
            osMsg_PostCall(TASK_ID_UIMMI_ENGINE, [] { popup_RequestNeighbours(self.step); });
        });
    }
    if (!osTimer_IsRunning(self.stepTimer)) osTimer_Start(self.stepTimer, STEP_DELAY_MS);
}

bool popup_SelectionPending() { return self.selectionPending; }
void popup_RememberSelection() { self.rememberedSite = uiState_UnitSelection(); }

void popup_ForgetSelection() {
    self.selectionPending = false;
    self.rememberedSite = NO_SITE;
}

bool popup_ConfirmSelection() { return self.searchRuns; }
void popup_LeaveSelection() { self.searchRuns = false; }
