// Which screens exist just now: on this channel or system, in this call, with this equipment.
#include <algorithm>

#include "pers/interface/functionMessages.h"
#include "settings/channels.h"
#include "settings/scanning.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramDb.h"
#include "ui/engine/uiLink.h"
#include "ui/engine/uiState.h"
#include "ui/entry/msgEntry.h"
#include "ui/home/homeNames.h"
#include "ui/pages/groupPages.h"
#include "ui/pages/infoPage.h"
#include "ui/popups/outcomes.h"
#include "ui/popups/valuePopups.h"
#include "ui/screens/menu.h"
#include "ui/screens/screenBuilders.h"
#include "ui/screens/screenSets.h"
#include "ui/window/surface.h"

namespace {

struct Question {
    ScreenId screen;
    bool fromMenu;
};
using Ask = const Question&;

bool never(Ask) { return false; }
template <bool (*Test)()>
bool when(Ask) {
    return Test();
}
template <bool (*Test)(ScreenId)>
bool offered(Ask question) {
    return Test(question.screen);
}
template <uint32_t Features>
bool permitted(Ask) {
    return uiState_UnitPermits(Features);
}
template <uint32_t Features>
bool permittedOnDmr(Ask) {
    return uiState_SelectionMode() && uiState_UnitPermits(Features);
}

bool isOnSystem() { return uiState_UnitWord656() == CHANNEL_SIGNALS_TRUNKED; }
bool mayChangeChannel() { return uiState_NoFlagsB() && !uiState_StartupFlag(); }
bool mayTalkAround() {
    const ChannelEntry entry = uiState_UnitListParam();
    return !uiState_SelectionMode() && !uiState_Scan().on &&
           entry < paramDb_RecordCount(table_channelEntry) &&
           paramDb_ReadField(channel_talkAround, dbGet_ChannelOfEntry(entry)) != 0;
}
bool mayChangeZone() { return uiState_NoFlagsA() && !uiState_StartupFlag(); }
bool maySendText() { return menu_PagesAvailable() && uiState_List16Allowed() && uiMode_Is0(); }

bool mayWriteText(Ask question) {
    const bool isLastText = question.screen == SCREEN_TRUNK_LAST_TEXT ||
                            question.screen == SCREEN_LAST_TEXT || question.screen == 358;
    if (isLastText && question.fromMenu && !msgEntry_ListSetup()) return false;
    return uiSvc_AnyFlag() && maySendText();
}

bool mayScan(Ask) {
    if (uiState_IsTrunked()) return true;
    const bool isDigital = uiState_SelectionMode() || isOnSystem();
    return uiState_Scan().on || (!uiState_UnitInCall() && !isDigital);
}

// Who comes by a key is told what the channel lacks; a menu leaves the row out.
bool mayDial(Ask question, uint32_t service) {
    return uiSvc_AnyFlag() && (uiState_OffersDialService(service) || !question.fromMenu);
}

bool mayCallBack() { return uiState_IsTrunked() && uiState_UnitHasStoredDial(); }
bool hasStatuses() {
    return uiState_List32Allowed() || uiState_UnitWord656() == CHANNEL_SIGNALS_SELCALL;
}

struct Rule {
    std::initializer_list<Screens> screens;
    bool (*holds)(Ask question);
};
// A screen without a row always exists. A pair in braces is a range.
constinit const Rule rules[] = {
    {{1, 38, 49, 51, 55, 56, {222, 224}, 303, 325, 335, 336, 349, 376}, never},
    {{185, 188, 190, 194, 195, 210}, never},  // services of systems that this radio doesn't know
    {{SCREEN_CHANNELS}, when<mayChangeChannel>},
    {{SCREEN_ZONES}, when<mayChangeZone>},
    {{SCREEN_CHANNEL_CALLS}, [](Ask) { return !uiState_UnitBusy(); }},
    {{SCREEN_CALL_LEVELS, 25}, [](Ask) { return !uiState_SelectionMode(); }},
    {{SCREEN_TALK_AROUND}, when<mayTalkAround>},
    {{11, SCREEN_DIAL, SCREEN_DIAL_UNIT, 345}, when<uiSvc_AnyFlag>},
    {{SCREEN_SEND_TONES}, [](Ask question) { return mayDial(question, DIAL_TONES); }},
    {{SCREEN_SCANNING}, mayScan},
    {{SCREEN_PRIVACY},
     [](Ask question) {
         const bool isDigital = uiState_SelectionMode() || uiState_MeetsDmrSites();
         return isDigital && (uiState_HasPrivacy() || !question.fromMenu);
     }},
    {{20}, [](Ask) { return uiState_UnitWord656() != CHANNEL_SIGNALS_DMR; }},
    {{SCREEN_TONE_PRESETS_HERE}, [](Ask) { return uiState_Channel().listOption != 0; }},
    {{SCREEN_MONITOR}, [](Ask) { return !uiState_SelectionMode() && !isOnSystem(); }},
    {{SCREEN_ALARM_WATCH}, when<uiState_MaySwitchAlarmWatch>},
    {{SCREEN_CONTRAST}, [](Ask) { return !disp_DisplayModeIs2(); }},
    {{SCREEN_COLOUR_SCHEME}, when<disp_DisplayModeIs2>},
    {{{SCREEN_SCAN_VIEW, SCREEN_SCAN_PRIORITY_2},
      {SCREEN_SCAN_ZONE_PAGE, SCREEN_SCAN_PRIORITY_2_PAGE}},
     offered<scanScreens_Offers>},
    {{SCREEN_SCAN_LIST_TO_START}, [](Ask) { return paramDb_RecordCount(table_scanList) != 0; }},
    {{SCREEN_CHANGE_MODE}, when<uiState_ServiceFlag>},
    {{SCREEN_UNIT_ALIAS},
     [](Ask) { return uiState_UnitAlias()[0] != '\0' || uiState_UnitHasEntry(); }},
    {{SCREEN_CALL_BACK}, when<mayCallBack>},
    {{SCREEN_APPLICATIONS}, [](Ask) { return uiState_FunctionIsOn(FUNCTION_LAUNCHERS); }},
    {{SCREEN_PLAIN_LIST}, [](Ask) { return uiState_IsTrunked(); }},
    {{SCREEN_CONTACTS_MENU}, when<uiState_UnitCapFlag>},
    {{SCREEN_IO_LINES}, permitted<CHANNEL_HAS_LINES>},

    // Texts and statuses
    {{SCREEN_TRUNK_STORED_TEXTS, SCREEN_STORED_TEXTS, SCREEN_STORED_TEXT_TO_CONTACT},
     when<maySendText>},
    {{SCREEN_TRUNK_NEW_TEXT, SCREEN_TRUNK_LAST_TEXT, SCREEN_NEW_TEXT, SCREEN_LAST_TEXT,
      SCREEN_LAST_TEXT_TO_CONTACT, SCREEN_TEXT_TO_CONTACT},
     mayWriteText},
    {{SCREEN_STORED_CALLS}, when<uiState_IsTrunked>},
    {{SCREEN_TRUNK_STATUSES}, [](Ask) { return uiState_IsTrunked() && menu_Screen93Available(); }},
    {{SCREEN_TEXT_CLEAR, SCREEN_TEXT_SEND}, offered<msgEntry_ScreenOffered>},
    {{SCREEN_STATUSES}, [](Ask) { return !uiState_IsTrunked() && uiMode_Is0() && hasStatuses(); }},
    {{154, 232}, permitted<CHANNEL_DIALS_NO_TONES>},
    {{SCREEN_MESSAGE, 156}, permitted<0xC00080>},

    // Zones and groups of a trunked system
    {{SCREEN_TRUNK_ZONES}, when<names_SideAOffered>},
    {{SCREEN_TRUNK_GROUPS}, when<names_SideBOffered>},
    {{SCREEN_HOME_GROUP}, when<names_FlagF>},
    {{SCREEN_CHANGE_HOME_GROUP, SCREEN_SEND_TO_GROUP}, when<names_Present>},
    {{SCREEN_SEND_TO_TARGET}, [](Ask) { return !names_Present(); }},
    {{119},
     [](Ask) {
         return uiState_IsTrunked() || uiState_ScrollOverrideKind() == CALL_LOG_TELLS_ROOM;
     }},
    {{{SCREEN_GROUP_ON, SCREEN_CHANGE_GROUP}, SCREEN_GROUP_PRIORITY},
     offered<msgPage_ActionAllowed>},
    {{SCREEN_NETWORK}, when<status_AnyTextSet>},

    // Calls
    {{123, SCREEN_DMR_STATUSES}, permittedOnDmr<CHANNEL_HAS_STATUS>},
    {{SCREEN_RADIO_CHECK}, permittedOnDmr<CHANNEL_HAS_CHECK>},
    {{SCREEN_RADIO_MONITOR}, permittedOnDmr<CHANNEL_HAS_MONITOR>},
    {{SCREEN_CALL_ALERT}, permittedOnDmr<CHANNEL_HAS_ALERT>},
    {{SCREEN_INHIBIT, SCREEN_UNINHIBIT}, permittedOnDmr<CHANNEL_HAS_INHIBIT>},
    {{SCREEN_STATUS_REQUEST}, permitted<CHANNEL_HAS_STATUS_QUERY>},
    {{SCREEN_CALL_GROUP}, when<uiState_List30Allowed>},
    {{SCREEN_CALL_UNIT, SCREEN_RECENT_CALLS},
     [](Ask) { return uiState_SelectionMode() && uiState_UnitAlertFlag(); }},
    {{SCREEN_SELECTIVE_CALL},
     [](Ask question) {
         return !uiState_UnitPermits(CHANNEL_DIALS_NO_TONES) && mayDial(question, DIAL_ADDRESS);
     }},
    {{183, SCREEN_LAST_STATUS}, [](Ask) { return uiState_SelectionMode() || isOnSystem(); }},
    {{SCREEN_PHONE_NUMBER, SCREEN_PHONE_CALL},
     [](Ask) { return uiState_SelectionMode() && uiState_FreeDialAllowed(); }},
    {{SCREEN_CALL_LOG}, [](Ask) { return uiState_CallLog().mode != CALL_LOG_OFF; }},
    {{227}, permittedOnDmr<CHANNEL_DIALS_NO_TONES>},
    {{414}, permitted<0x80000>},

    // Sites and measurements
    {{SCREEN_REGROUPING,
      {SCREEN_SITE_CHOICE, SCREEN_SITE_SEARCH_ALIAS},
      SCREEN_SITE_LOCK,
      SCREEN_SITE_SEARCH},
     when<isOnSystem>},
    {{SCREEN_SITE, SCREEN_NEIGHBOURS},
     [](Ask) { return uiState_UnitFeatureFlag() && isOnSystem(); }},
    {{SCREEN_REQUEST_SENT},
     [](Ask) { return isOnSystem() && uiState_UnitPermits(CHANNEL_HAS_REGROUPING); }},
    {{SCREEN_LOOPBACK},
     [](Ask) { return uiState_UnitFeatureFlag() && valuePopup_OverlayAllowed(); }},
    {{SCREEN_BIT_ERRORS},
     [](Ask) {
         return uiState_UnitFeatureFlag() && uiState_UnitPermits(CHANNEL_COUNTS_BIT_ERRORS);
     }},
    {{SCREEN_FREQUENCIES, SCREEN_ANTENNA}, when<uiState_UnitFeatureFlag>},
    {{152, SCREEN_SIGNAL}, [](Ask) { return !uiState_UnitLocked(); }},
    {{SCREEN_QUALITY},
     [](Ask) { return !uiState_UnitLocked() && uiState_UnitPermits(CHANNEL_COUNTS_BIT_ERRORS); }},

    {{{SCREEN_CLOCK, SCREEN_TIME_FORMAT}, SCREEN_SET_DATE}, when<uiState_HasClock>},
    {{SCREEN_TIME_ZONES}, [](Ask) { return uiState_HasClock() && uiState_HasTimeZones(); }},
    {{SCREEN_BLUETOOTH_DEVICES, {SCREEN_LINK_ACTION_4, 313}}, offered<uiLink_OffersScreen>},
    {{SCREEN_UPDATE_ACTIVATE}, [](Ask) { return uiState_ItemPermissions().mayActivate; }},
    {{SCREEN_UPDATE_ROLL_BACK}, [](Ask) { return uiState_ItemPermissions().mayRollBack; }},
    {{SCREEN_MAIN_MENU, SCREEN_THIRD_MAIN_MENU},
     [](Ask question) { return menu_GetUserMenu(question.screen) != 0; }},

    // Contacts
    {{SCREEN_CONTACTS, SCREEN_TEAMS, SCREEN_TEAMS_TOO}, when<uiState_UnitInfoCapA>},
    {{SCREEN_MY_CONTACTS, SCREEN_MY_CONTACTS_TOO, 352}, when<uiState_UnitInfoCapB>},
    {{{321, 323}, {329, 334}, 339, 340, 342, 344}, offered<contactScreens_Offers>},
    {{SCREEN_COPYING_CONTACT},
     [](Ask question) { return contactScreens_Offers(question.screen) && uiState_UnitInfoCapB(); }},
    {{328, 341},
     [](Ask question) { return !uiState_IsTrunked() && contactScreens_Offers(question.screen); }},
    {{343, 347, 351}, when<infoPage_IsFlagged>},
    {{346},
     [](Ask question) {
         return uiSvc_AnyFlag() && infoPage_IsFlagged() && contactScreens_Offers(question.screen);
     }},
};

// All that is left while a trunked call stands.
constinit const std::initializer_list<Screens> inTrunkedCall = {
    26,
    {SCREEN_LEVEL_MENU, SCREEN_CONTRAST},
    {SCREEN_CONTROL_HEAD, 60},
    SCREEN_CHANGE_MODE,
    SCREEN_POSITION_WAIT,
    SCREEN_POSITION,
    SCREEN_SYSTEMS,
    101,
    152,
    183,
    184,
    SCREEN_TEST_SIGNAL,
    SCREEN_TEST_CHANNEL,
    {SCREEN_LOOPBACK, SCREEN_QUALITY},
    {SCREEN_ANTENNA, SCREEN_LINE_STATES},
    {SCREEN_CLOCK, SCREEN_TIME_FORMAT},
    SCREEN_SET_DATE,
    SCREEN_TIME_ZONES,
    SCREEN_PERSONALITY,
    {SCREEN_LINK_ACTION_4, SCREEN_LINK_CONFIRM},
    SCREEN_APPLICATIONS,
    406,
    SCREEN_COLOUR_SCHEME,
    SCREEN_NETWORK};
constinit const std::initializer_list<Screens> inTrunkedGroupCall = {
    {SCREEN_TRUNK_ZONES, SCREEN_TRUNK_GROUPS}, SCREEN_HOME_GROUP};

bool survivesCall(ScreenId screen) {
    if (screens_Have(inTrunkedGroupCall, screen)) return uiState_Call().flags & CALL_FLAG_GROUP;
    // A menu is as available as its rows.
    return screens_Have(inTrunkedCall, screen) || menu_IsUserMenuId(screen);
}

}  // namespace

bool menu_IsScreenAvailable(ScreenId screen, uint16_t, bool fromMenu) {
    if (screen > SCREEN_LAST) return false;
    if (uiState_IsTrunked() && uiMode_Is4() && !survivesCall(screen)) return false;
    for (const Rule& rule : rules) {
        if (screens_Have(rule.screens, screen)) return rule.holds({screen, fromMenu});
    }
    return true;
}

bool menu_Screen93Available() { return uiState_ListGate() || !uiState_IsTrunked(); }
bool menu_PagesAvailable() { return menu_Screen93Available(); }
