#include "ui/engine/uiEvents.h"
#include "ui/entry/digitEntry.h"
#include "ui/entry/msgEntry.h"
#include "ui/entry/textEntry.h"
#include "ui/pages/page.h"
#include "ui/pages/posPage.h"
#include "ui/popups/valuePopups.h"
#include "ui/screens/screenBuilders.h"

namespace {

PwWindow* notAvailable() {
    uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
    return nullptr;
}

}  // namespace

PwWindow* digitEntry_Create(PwWindow*, ScreenId, uintptr_t, uint32_t) { return notAvailable(); }
void digitEntry_SetDigitReleased(bool) {}
bool digitEntry_TellsHeldKeys(const PwWindow*) { return false; }
void uiState_ReloadParty(ScreenId) {}
void uiState_OnSignal801B(bool, PwWindow*) {}

void msgEntry_ComposeFromList(ScreenId, const char*, size_t, uint32_t, const char*) {}
void msgEntry_SendCurrent(uint16_t, uint32_t, uint32_t) {}
bool msgEntry_ListSetup() { return false; }
bool msgEntry_ScreenOffered(ScreenId) { return false; }
size_t listScreen_CurrentText(char* buffer, size_t) {
    *buffer = '\0';
    return 0;
}
void msgEntry_ComposeFromPosition() {}

PwWindow* textEntry_Create(PwWindow*, bool) { return notAvailable(); }
void textEntry_SetMinLength(PwWindow*, uint8_t) {}
void textEntry_OpenWith(PwWindow*, ShortText, const char*, const char*, uint16_t, TextUnit,
                        LabelText, LabelText, TextEntryCallback) {}

void uiMenu_Options383(uint8_t, uint8_t) {}
void position_Refresh() {}
void position_Update(const OwnPosition&) {}
bool position_FormatA(const UnitPosition&, char* buffer, size_t) {
    *buffer = '\0';
    return false;
}
bool position_FormatB(const UnitPosition&, char* buffer, size_t) {
    *buffer = '\0';
    return false;
}
void posPage_SetUpdates(bool) {}
void posPage_Paint(PwGc&) {}
void posPage_Previous(PwWindow*) {}
void posPage_Next(PwWindow*) {}
bool posPage_HasPrevious() { return false; }
bool posPage_HasNext() { return false; }
void posPage_OnTimer() {}
void posPage_ResetSource3() {}
void posPage_StoreRecord(const UnitPosition&) {}
void posPage_StoreConverted(const TaskMessageBody&) {}
void posPage_ClearPending() {}
void uiState_FormatPosition(int, char* buffer, size_t) { *buffer = '\0'; }

bool valuePopup_OverlayAllowed() { return false; }
uint8_t valuePopup_CounterValue() { return 0; }
PopupItems screen_GetLineCallbacks(PwWindow*) { return {}; }

void valuePopup_InstallHandlers() {}
void digitEntry_InstallHandlers() {}
void msgEntry_InstallHandlers() {}
PwWindow* clockScreen_Create(PwWindow*, ScreenId, uintptr_t, uint32_t) { return notAvailable(); }
