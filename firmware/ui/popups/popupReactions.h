// What a popup without a callback does with keys and its timer, and every popup with messages.
// Those with a result give false when the event goes on to the screen below.
#pragma once
#include "ui/popups/popup.h"

void popup_OnLeftKey(PwWindow* popup);
void popup_OnRightKey(PwWindow* popup);
void popup_OnScrollKey(PwWindow* popup, bool up);
bool popup_PassNavigationKey(PwWindow* popup);  // the scroll keys stay with the home screen
void popup_OnHeldKey(PwWindow* popup, UiKey key);
bool popup_OnTalkKey(PwWindow* popup);
bool popup_LeavesTalkKey();                // one that closes at the talk key, to the screen below
bool popup_CoversText(PwWindow* popup);    // that the user is writing
bool popup_CoversNumber(PwWindow* popup);  // likewise, unless it refuses that
bool popup_CoversHome(PwWindow* popup);    // with what it tells for a moment
// The text stays when he answers a colleague meanwhile.
bool popup_UncoversText(PwWindow* popup);

uint8_t popup_OnTimer(PwWindow* popup);  // the levels that close
bool popup_IsReturnOnTimeout(ScreenId screen);
bool popup_OutlastsScreenTimeout(ScreenId screen);
void popup_OnFocus(PwWindow* popup);
void popup_OnDestroy(PwWindow* popup);
void popup_WithdrawCallQuestion();  // there is no connection any more to dial in
bool popup_TakeSuppression();       // "No service" has timed out: so does its tone

bool popup_OnMessage(PwWindow* popup, const TaskMessageBody& message);
