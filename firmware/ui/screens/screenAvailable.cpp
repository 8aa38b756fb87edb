// Which screens exist just now: on this channel or system, in this call, with this equipment.
#include <algorithm>

#include "pers/interface/functionMessages.h"
#include "storage/config/paramDb.h"
#include "ui/engine/uiLink.h"
#include "ui/engine/uiState.h"
#include "ui/entry/msgEntry.h"
#include "ui/home/homeNames.h"
#include "ui/pages/infoPage.h"
#include "ui/pages/msgPage.h"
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

bool isOnSystem() { return uiState_UnitWord656() == UNIT_SIGNALS_TRUNKED; }
bool mayChangeChannel() { return uiState_NoFlagsB() && !uiState_StartupFlag(); }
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
enum : uint32_t { DIALS_ADDRESS = 1, DIALS_TONES };
bool mayDial(Ask question, uint32_t service) {
    return uiSvc_AnyFlag() && (uiState_OffersDialService(service) || !question.fromMenu);
}

bool mayCallBack() { return uiState_IsTrunked() && uiState_UnitHasStoredDial(); }
bool hasStatuses() {
    return uiState_List32Allowed() || uiState_UnitWord656() == UNIT_SIGNALS_TONES;
}

struct Rule {
    std::initializer_list<Screens> screens;
    bool (*holds)(Ask question);
};
// A screen without a row always exists.
// clang-format off
constinit const Rule rules[] = {
    {{1, 38, 49, 51, 55, 56, {222, 224}, 303, 325, 335, 336, 349, 376, 425}, never},
    {{185, 188, 190, 194, 195, 210}, never},  // services of systems that this radio doesn't know
    {{2}, when<mayChangeChannel>},
    {{3}, when<mayChangeZone>},
    {{4}, [](Ask) { return !uiState_UnitBusy(); }},
    {{7, 22, 25}, [](Ask) { return !uiState_SelectionMode(); }},
    {{11, 89, 131, 345}, when<uiSvc_AnyFlag>},
    {{134}, [](Ask question) { return mayDial(question, DIALS_TONES); }},
    {{17}, mayScan},
    {{18}, [](Ask question) {
         const bool isDigital = uiState_SelectionMode() || uiState_UnitKind() == UNIT_TIER_3;
         return isDigital && (uiState_HasPrivacy() || !question.fromMenu);
     }},
    {{20}, [](Ask) { return uiState_UnitWord656() != UNIT_SIGNALS_DMR; }},
    {{30}, [](Ask) { return !uiState_SelectionMode() && !isOnSystem(); }},
    {{40}, [](Ask) { return !disp_DisplayModeIs2(); }},
    {{407}, when<disp_DisplayModeIs2>},
    {{{42, 48}, {64, 69}}, offered<scanScreens_Offers>},
    {{70}, [](Ask) { return paramDb_RecordCount(table_scanList) != 0; }},
    {{71}, when<uiState_ServiceFlag>},
    {{84}, [](Ask) { return uiState_UnitAlias()[0] != '\0' || uiState_UnitHasEntry(); }},
    {{95}, when<mayCallBack>},
    {{401}, [](Ask) { return uiState_FunctionIsOn(FUNCTION_LAUNCHERS); }},
    {{422}, [](Ask) { return uiState_IsTrunked(); }},
    {{441}, when<uiState_UnitCapFlag>},
    {{251}, permitted<CHANNEL_HAS_LINES>},

    // Texts and statuses
    {{87, 162, 357}, when<maySendText>},
    {{88, 117, 160, 161, 358, 359}, mayWriteText},
    {{91}, when<uiState_IsTrunked>},
    {{93}, [](Ask) { return uiState_IsTrunked() && menu_Screen93Available(); }},
    {{112, 115}, offered<msgEntry_ScreenOffered>},
    {{176}, [](Ask) { return !uiState_IsTrunked() && uiMode_Is0() && hasStatuses(); }},
    {{154, 232}, permitted<CHANNEL_DIALS_NO_TONES>},
    {{155, 156}, permitted<0xC00080>},

    // Zones and groups of a trunked system
    {{103}, when<names_SideAOffered>},
    {{105}, when<names_SideBOffered>},
    {{107}, when<names_FlagF>},
    {{109, 111}, when<names_Present>},
    {{114}, [](Ask) { return !names_Present(); }},
    {{119}, [](Ask) {
         return uiState_IsTrunked() || uiState_ScrollOverrideKind() == CALL_LOG_TELLS_ROOM;
     }},
    {{{297, 301}, 304}, offered<msgPage_ActionAllowed>},
    {{412}, when<status_AnyTextSet>},

    // Calls
    {{123, 175}, permittedOnDmr<CHANNEL_HAS_STATUS>},
    {{163}, permittedOnDmr<CHANNEL_HAS_CHECK>},
    {{165}, permittedOnDmr<CHANNEL_HAS_MONITOR>},
    {{167}, permittedOnDmr<CHANNEL_HAS_ALERT>},
    {{169, 171}, permittedOnDmr<CHANNEL_HAS_INHIBIT>},
    {{177}, permitted<CHANNEL_HAS_STATUS_QUERY>},
    {{179}, when<uiState_List30Allowed>},
    {{180, 182}, [](Ask) { return uiState_SelectionMode() && uiState_UnitAlertFlag(); }},
    {{132}, [](Ask question) {
         return !uiState_UnitPermits(CHANNEL_DIALS_NO_TONES) && mayDial(question, DIALS_ADDRESS);
     }},
    {{183, 207}, [](Ask) { return uiState_SelectionMode() || isOnSystem(); }},
    {{208, 209}, [](Ask) { return uiState_SelectionMode() && uiState_FreeDialAllowed(); }},
    {{225}, [](Ask) { return uiState_CallLog().mode != CALL_LOG_OFF; }},
    {{227}, permittedOnDmr<CHANNEL_DIALS_NO_TONES>},
    {{414}, permitted<0x80000>},

    // Sites and measurements
    {{211, {214, 216}, 219, 221}, when<isOnSystem>},
    {{212, 217}, [](Ask) { return uiState_UnitFeatureFlag() && isOnSystem(); }},
    {{220}, [](Ask) { return isOnSystem() && uiState_UnitPermits(CHANNEL_HAS_REGROUPING); }},
    {{239}, [](Ask) { return uiState_UnitFeatureFlag() && valuePopup_OverlayAllowed(); }},
    {{240}, [](Ask) { return uiState_UnitFeatureFlag() && uiState_UnitPermits(CHANNEL_COUNTS_BIT_ERRORS); }},
    {{241, 247}, when<uiState_UnitFeatureFlag>},
    {{152, 242}, [](Ask) { return !uiState_UnitLocked(); }},
    {{243}, [](Ask) { return !uiState_UnitLocked() && uiState_UnitPermits(CHANNEL_COUNTS_BIT_ERRORS); }},

    {{{283, 285}, 287}, when<uiState_HasClock>},
    {{288}, [](Ask) { return uiState_HasClock() && uiState_HasTimeZones(); }},
    {{293, {305, 313}}, offered<uiLink_OffersScreen>},
    {{380}, [](Ask) { return uiState_ItemPermissions().mayActivate; }},
    {{381}, [](Ask) { return uiState_ItemPermissions().mayRollBack; }},
    {{427, 436}, [](Ask question) { return menu_GetUserMenu(question.screen) != 0; }},

    // Contacts
    {{319, 320, 337}, when<uiState_UnitInfoCapA>},
    {{326, 338, 352}, when<uiState_UnitInfoCapB>},
    {{{321, 323}, {329, 334}, 339, 340, 342, 344}, offered<contactScreens_Offers>},
    {{327}, [](Ask question) { return contactScreens_Offers(question.screen) && uiState_UnitInfoCapB(); }},
    {{328, 341}, [](Ask question) { return !uiState_IsTrunked() && contactScreens_Offers(question.screen); }},
    {{343, 347, 351}, when<infoPage_IsFlagged>},
    {{346}, [](Ask) { return uiSvc_AnyFlag() && infoPage_IsFlagged(); }},
};

// All that is left while a trunked call stands.
constinit const std::initializer_list<Screens> inTrunkedCall = {
    26, {38, 40}, {49, 60}, 71, 74, 75, 92, 101, 152, 183, 184, 190, 191, {239, 243}, {247, 252},
    {283, 285}, 287, 288, 296, {305, 308}, 401, 406, 407, 412};
constinit const std::initializer_list<Screens> inTrunkedGroupCall = {{103, 105}, 107};
// clang-format on

bool survivesCall(ScreenId screen) {
    if (screens_Have(inTrunkedGroupCall, screen)) return !uiState_CallScrollOff();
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
