#include "ui/screens/settingMenus.h"

#include <algorithm>

#include "pers/interface/audioMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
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

uint32_t alertVolume() { return uiState_Alerts().alertsAreLoud ? HIGH : LOW; }
void chooseAlertVolume(uint32_t item) {
    pers_Post(AlertCommand{.command = item == HIGH ? ALERTS_HIGH : ALERTS_LOW});
}

uint32_t keyTones() {
    if (!uiState_Alerts().keysSound) return OFF;
    return uiState_Alerts().keysAreLoud ? HIGH : LOW;
}
void chooseKeyTones(uint32_t item) {
    pers_Post(AlertCommand{.command = item == OFF ? KEYS_OFF : KEYS_ON});
    if (item != OFF) pers_Post(AlertCommand{.command = item == HIGH ? KEYS_HIGH : KEYS_LOW});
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
