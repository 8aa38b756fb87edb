#include "ui/home/homeNames.h"

#include <cstring>

#include "platform/osTimer.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/entry/msgEntry.h"
#include "ui/home/home.h"
#include "ui/home/homeCalls.h"
#include "ui/home/homeContent.h"
#include "ui/home/homeRows.h"
#include "ui/pages/page.h"
#include "ui/popups/popup.h"
#include "ui/screens/widgets.h"

namespace {

constexpr uint32_t REMINDER_MS = 1000;
constexpr uint32_t REMINDER_AFTER_POPUP_MS = 2000;
constexpr uint32_t SHARES_LIST = 2;  // the entry is switched on beside the others
constexpr uint32_t DELAY_BY_SCROLLING = 3;

constinit struct {
    TrunkStatus status{.zoneIsFirst = true,
                       .zoneIsLast = true,
                       .groupIsFirst = true,
                       .groupIsLast = true,
                       .homeZoneKind = TRUNK_ZONE_CURRENT,
                       .preferredOption = true,
                       .callManagerFlag = true};
    struct {
        uint16_t zone;  // 0: none
        uint16_t group;
        bool atFirst;
        bool atLast;
        char zoneName[33];
        char groupName[33];
    } reached;
    SoftTimer* reminder;
} self{};

template <size_t Size>
bool differs(CountedText<Size>& kept, const CountedText<Size>& former) {
    kept.text[Size - 1] = '\0';
    return strcmp(kept.text, former.text) != 0;
}

void remind() {
    uiEvt_PostEvent195();
    popup_ShowText(TEXT_NO_SUCH_GROUP);
}

void tellHomeGroup() {
    const char* zone = self.status.homeZoneName.text;
    const char* group = self.status.homeGroupName.text;
    const bool groupFirst = zone[0] == '\0' || uiCfg_HomeStyle() == HOME_STYLE_GROUP_AND_ZONE;
    popup_Show(SCREEN_POPUP, TEXT_OVERRIDE_GROUP, groupFirst ? group : zone,
               groupFirst ? zone : group);
}

// Without a directory there is no zone, and the group may be several or none.
void names_ShowState() {
    const TrunkStatusType type = self.status.type;
    if (type == TRUNK_SHOWS_NOTHING) return;
    widget_SetSingleTextRow(TEXT_GROUP, ROW_CAPTION);
    if (type == TRUNK_SHOWS_NO_GROUP) return widget_SetRowBText(TEXT_NO_GROUP);
    if (type == TRUNK_SHOWS_ALL_GROUPS) return widget_SetRowBText(TEXT_ALL_GROUPS);
    if (type == TRUNK_SHOWS_SOME_GROUPS) return widget_SetRowBText(TEXT_SOME_GROUPS);
    if (type <= TRUNK_SHOWS_OWN_ADDRESS) return widget_SetRowB(names_ActiveTextB());
    sysErr_Record(374, type);
}

void show(const char* rowA, const char* rowB) {
    if (self.status.zoneName.length == 0) return names_ShowState();
    widget_SetRowA(rowA, rowB[0] != '\0' ? ROW_FOOTNOTE : ROW_MAIN);
    widget_SetRowB(rowB);
}

void callAddress(uint16_t flags) {
    uiReq_CallAddress(self.status.address, {self.status.zone, self.status.group}, flags);
}

}  // namespace

void names_OnRecord(const TrunkStatus& status, PwWindow* home) {
    const TrunkStatus former = self.status;
    TrunkStatus& now = self.status;
    now = status;
    const bool newGroup = differs(now.text, former.text) && now.text.length != 0;
    const bool newZone = differs(now.zoneName, former.zoneName) && now.zoneName.length != 0;
    const bool newHomeZone = differs(now.homeZoneName, former.homeZoneName);
    const bool newHome = differs(now.homeGroupName, former.homeGroupName) || newHomeZone;
    if (now.onHome != former.onHome) {
        uiEvt_PostLatched(EVENT_START, now.onHome ? EVENT_SWITCHED_ON : EVENT_SWITCHED_OFF, !home);
        if (now.onHome) {
            uiKey_IndicateOn(INDICATOR_HOME_GROUP);
        } else {
            uiKey_IndicateOffForUnit(INDICATOR_HOME_GROUP);
        }
    }
    // PTT calls the group that its user has chosen, also behind the call amid which he did so.
    if (now.announces && newGroup && !uiMode_Is0()) call_EndParty(false);
    if (!home || !uiMode_Is0()) return;
    if (!now.announces) return home_Refresh();

    const bool announced = names_Announce(newZone && now.hasSeveralZones, newGroup);
    if (newHome && !announced) tellHomeGroup();
    ui_DeleteTimer(&self.reminder);
    if (!now.pairMissing || home_RequestWaits()) return;
    self.reminder = osTimer_CreateFunction(home_PostStep<remind>);
    osTimer_Start(self.reminder, announced || newHome ? REMINDER_AFTER_POPUP_MS : REMINDER_MS);
}

bool names_Announce(bool zone, bool group) {
    home_Refresh();
    HomeContentCode shown = home_GetContentCode();
    if ((zone || group) && (shown == HOME_LAST_CALL || shown == HOME_LAST_CALLER)) {
        call_ForgetLast();
        home_Refresh();
        shown = home_GetContentCode();
    }
    // What the rows say needs no popup.
    const bool isQuiet = shown == HOME_SEARCHING || shown == HOME_OWN_NAME ||
                         shown == HOME_ZONE_AND_GROUP || shown == HOME_GROUP_AND_ZONE;
    zone &= !isQuiet && shown != HOME_ZONE;
    group &= !isQuiet && shown != HOME_GROUP;
    if (!zone && !group) return false;
    if (uiCfg_HomeStyle() == HOME_STYLE_STORED_NUMBER) {
        widget_SetHighlightText(zone ? names_ActiveTextA() : names_ActiveTextB());
        return false;
    }
    if (zone && group) {
        popup_Show(SCREEN_POPUP, TEXT_NOW_IN_ZONE_AND_GROUP, names_ActiveTextA(),
                   names_ActiveTextB());
    } else if (zone) {
        popup_Show(SCREEN_POPUP, TEXT_NOW_IN_ZONE, names_ActiveTextA());
    } else {
        const bool hasZone = self.status.zoneName.length != 0;
        popup_Show(SCREEN_POPUP, hasZone ? TEXT_NOW_IN_GROUP : TEXT_GROUP, names_ActiveTextB());
    }
    return true;
}

void names_SetOverride(ListType list, const TrunkPairChosen& pair) {
    self.reached = {pair.zone, pair.group, pair.atFirst, pair.atLast};
    uiText_Copy(self.reached.zoneName, pair.zoneName.text);
    uiText_Copy(self.reached.groupName, pair.groupName.text);
    names_Announce(list == LIST_TRUNK_ZONES, list == LIST_TRUNK_GROUPS);
}

void names_EndOverride() {
    auto& reached = self.reached;
    if (reached.zone == 0 && reached.group == 0) return;
    const TrunkOperation one = reached.zone != 0 ? TRUNK_SELECT_ZONE : TRUNK_SELECT_GROUP;
    home_SendRequest(reached.zone != 0 && reached.group != 0 ? TRUNK_SELECT_PAIR : one,
                     {.zone = reached.zone, .group = reached.group, .delay = DELAY_BY_SCROLLING});
    reached.zone = reached.group = 0;
}

bool names_Present() { return self.status.hasDirectory; }
bool names_SideAOffered() { return names_Present() && self.status.zoneChoosable; }
bool names_SideBOffered() { return names_Present() && self.status.groupChoosable; }
const char* names_ActiveTextA() {
    return self.reached.zone != 0 ? self.reached.zoneName : self.status.zoneName.text;
}
const char* names_ActiveTextB() {
    return self.reached.group != 0 ? self.reached.groupName : self.status.text.text;
}
bool names_PairIsMissing() { return self.status.pairMissing; }
bool names_AnnounceMask() { return self.status.hasSeveralZones; }

TrunkZoneKind names_Word() { return self.status.homeZoneKind; }
bool names_FlagF() { return self.status.homeDialable && self.status.homeAgrees; }
bool names_HasAltText2() { return self.status.homeGroupName.text[0] != '\0'; }
void names_ClearAltTexts() { self.status.homeZoneName = self.status.homeGroupName = {}; }
bool names_FlagG() { return self.status.callManagerFlag; }
bool names_FlagH() { return self.status.preferredOption; }

bool names_CallSideA() {
    const TrunkStatusType type = self.status.type;
    const bool isBroadcast = type == TRUNK_SHOWS_BROADCAST_GROUP;
    if (type != TRUNK_SHOWS_GROUP && type != TRUNK_SHOWS_OWN_ADDRESS && !isBroadcast) return false;
    callAddress(TRUNK_CALL_GROUP | (isBroadcast ? TRUNK_CALL_BROADCAST : 0));
    return true;
}

bool names_CallActive() {
    if (self.status.type == TRUNK_SHOWS_NO_GROUP) return false;
    if (self.status.type == TRUNK_SHOWS_OWN_ADDRESS || !names_Present()) return names_CallSideA();
    home_SendRequest(TRUNK_CALL_PAIR,
                     {.entry = self.status.onHome ? uint8_t{1} : self.status.currentEntry});
    return true;
}

void names_ShowSideA() { show(names_ActiveTextA(), ""); }
void names_ShowSideB() { show(names_ActiveTextB(), ""); }
void names_ShowBoth() { show(names_ActiveTextA(), names_ActiveTextB()); }
void names_ShowBothSwapped() { show(names_ActiveTextB(), names_ActiveTextA()); }

const char* names_WithoutZone(const char* name) {
    const char* end = strchr(name, '\n');
    return end ? end + 1 : name;
}
void names_ShowCaption(const char* name) {
    char row[UI_TEXT_SIZE];
    baseLib_StrlcpyUtf8(row, name, sizeof row);
    char* const end = strchr(row, '\n');
    if (end) *end = ' ';
    const bool fits = disp_MeasureTextExtent(FONT_TEXT, row) <= home_Window()->rect.width;
    // On a channel the second line is his team, or his number.
    widget_SetRowA(fits || !uiState_IsTrunked() ? row : names_WithoutZone(name), ROW_CAPTION);
}

void names_ScrollA() {
    const bool scrolls = self.reached.zone != 0;
    const bool atFirst = scrolls ? self.reached.atFirst : self.status.zoneIsFirst;
    const bool atLast = scrolls ? self.reached.atLast : self.status.zoneIsLast;
    uiState_SetScroll(names_SideAOffered() && !atFirst, names_SideAOffered() && !atLast);
}

void names_ScrollB() {
    const bool scrolls = self.reached.group != 0;
    const bool atFirst = scrolls ? self.reached.atFirst : self.status.groupIsFirst;
    const bool atLast = scrolls ? self.reached.atLast : self.status.groupIsLast;
    uiState_SetScroll(names_SideBOffered() && !atFirst, names_SideBOffered() && !atLast);
}

void home_SendRequest(TrunkOperation operation, const HomeRequest& request) {
    const TrunkDestination to{.entry = request.entry, .zone = request.zone, .group = request.group};
    if (operation == TRUNK_TEXT_TO_PAIR) {
        TrunkTextRequest text{.to = to};
        char written[sizeof text.text.text + 1];
        text.text.length = static_cast<uint16_t>(listScreen_CurrentText(written, sizeof written));
        memcpy(text.text.text, written, text.text.length);
        return pers_Post(text);
    }
    if (operation == TRUNK_STATUS_TO_PAIR) {
        return pers_Post(TrunkStatusRequest{.to = to, .status = selPage_LastNumber()});
    }
    if (operation == TRUNK_MAKE_HOME) names_ClearAltTexts();  // so that it is told in any case
    uiReq_Send({.operation = operation,
                .exclusive = SHARES_LIST,
                .entry = request.entry,
                .zone = request.zone,
                .group = request.group,
                .delay = request.delay,
                .byChoice = request.byChoice,
                .commit = request.commit});
}

void home_RequestPage8() { home_SendRequest(TRUNK_SELECT_HOME, {.delay = 1}); }

PwWindow* home_OnScreen107(PwWindow*, ScreenId, uintptr_t, uint32_t) {
    if (uiState_LeaveTalkMode()) {
        home_SetOneShotCallback(home_RequestPage8);
    } else {
        home_RequestPage8();
    }
    screen_ScheduleRefresh();
    uiEvt_PostEvent5();
    return nullptr;
}
