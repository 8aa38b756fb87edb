#include "ui/screens/settingMenus.h"

#include <algorithm>

#include "pers/interface/audioMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
#include "storage/config/persStore.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/window/surface.h"

namespace {

enum Item : uint32_t { OFF = 1, ON = 2, LOW = 4, HIGH = 6, TIMED = 84, ALWAYS_ON = 85 };

struct Setting {
    ScreenId screen;
    uint32_t (*item)();
    void (*choose)(uint32_t item);
};

template <RadioFunction Function>
constexpr Setting switches(ScreenId screen) {
    return {screen, []() -> uint32_t { return uiState_FunctionIsOn(Function) ? ON : OFF; },
            [](uint32_t item) { uiReq_Function(Function, item == ON); }};
}

uint32_t scanning() {
    const bool on =
        uiState_IsTrunked() ? uiState_FunctionIsOn(FUNCTION_ALL_GROUPS) : uiState_Scan().on;
    return on ? ON : OFF;
}
void chooseScanning(uint32_t item) {
    if (item != scanning()) uiReq_Scanning(item == ON);
}

void chooseHandsFree(uint32_t item) { infoPage_Request(DETECTOR_SWITCH, item == ON); }

// Which tones the user has chosen, for the next start: what differs from a new radio's.
enum KeptTones : uint8_t { KEYS_ARE_SILENT = 1, KEYS_ARE_LOUD = 2, ALERTS_ARE_LOUD = 4 };

uint8_t keptTones() {
    uint8_t kept = 0;
    persStore_ReadItem(PERS_ITEM_ALERT_TONES, &kept, sizeof kept);
    return kept;
}

void keep(KeptTones tones, bool differ) {
    const uint8_t others = keptTones() & ~tones;
    const uint8_t kept = differ ? others | tones : others;
    persStore_SaveItem(PERS_ITEM_ALERT_TONES, &kept, sizeof kept);
}

uint32_t alertVolume() { return uiState_Alerts().alertsAreLoud ? HIGH : LOW; }
void chooseAlertVolume(uint32_t item) {
    pers_Post(AlertCommand{.command = item == HIGH ? ALERTS_HIGH : ALERTS_LOW});
    keep(ALERTS_ARE_LOUD, item == HIGH);
}

uint32_t keyTones() {
    if (!uiState_Alerts().keysSound) return OFF;
    return uiState_Alerts().keysAreLoud ? HIGH : LOW;
}
void chooseKeyTones(uint32_t item) {
    pers_Post(AlertCommand{.command = item == OFF ? KEYS_OFF : KEYS_ON});
    keep(KEYS_ARE_SILENT, item == OFF);
    if (item == OFF) return;
    pers_Post(AlertCommand{.command = item == HIGH ? KEYS_HIGH : KEYS_LOW});
    keep(KEYS_ARE_LOUD, item == HIGH);
}

constexpr uint32_t backlightItems[] = {OFF, TIMED, ALWAYS_ON};  // by BacklightMode
void chooseBacklight(uint32_t item) {
    disp_SetBacklightMode(
        static_cast<BacklightMode>(std::ranges::find(backlightItems, item) - backlightItems));
}

constexpr Setting settings[] = {
    {SCREEN_SCANNING, scanning, chooseScanning},
    {SCREEN_HANDS_FREE, [] { return uint32_t{uiState_TalksHandsFree() ? ON : OFF}; },
     chooseHandsFree},
    switches<FUNCTION_OUTSIDE_ALERT>(SCREEN_OUTSIDE_ALERT),
    switches<FUNCTION_PRIVACY>(SCREEN_PRIVACY),
    switches<FUNCTION_LOW_POWER>(SCREEN_LOW_POWER),
    switches<FUNCTION_TALK_AROUND>(SCREEN_TALK_AROUND),
    switches<FUNCTION_MONITOR_HELD>(SCREEN_MONITOR),
    {SCREEN_ALARM_WATCH, [] { return uint32_t{uiState_AlarmWatchIsOn() ? ON : OFF}; },
     [](uint32_t item) {
         pers_Post(AlarmEnable{.enabled = item == ON, .code = ALARM_SWITCHED_BY_USER});
     }},
    {SCREEN_ALERT_VOLUME, alertVolume, chooseAlertVolume},
    {SCREEN_KEY_TONES, keyTones, chooseKeyTones},
    {SCREEN_BACKLIGHT, [] { return backlightItems[disp_GetBacklightMode()]; }, chooseBacklight},
};

MenuResult onChoice(PwWindow* menu, uint32_t item) {
    std::ranges::find(settings, screen_GetWindowScreenId(menu), &Setting::screen)->choose(item);
    return MENU_CLOSES;
}

}  // namespace

void settingMenu_Prepare(MenuParams& menu) {
    const Setting* setting = std::ranges::find(settings, menu.screen, &Setting::screen);
    if (setting == std::end(settings)) return;
    menu.callback = onChoice;
    menu.marked = true;
    menu.current = setting->item();
}

void settingMenu_RestoreTones() {
    const uint8_t kept = keptTones();
    if (kept & KEYS_ARE_SILENT) pers_Post(AlertCommand{.command = KEYS_OFF});
    if (kept & KEYS_ARE_LOUD) pers_Post(AlertCommand{.command = KEYS_HIGH});
    if (kept & ALERTS_ARE_LOUD) pers_Post(AlertCommand{.command = ALERTS_HIGH});
}
