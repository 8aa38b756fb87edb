// The soft keys and the talk key of the trunked home screen (home_). A content sets each label
// together with what its key does.
#pragma once
#include "ui/screens/screen.h"

enum HomeAction : uint32_t {
    HOME_NO_ACTION,
    HOME_OPENS,  // the label's target
    HOME_ENDS_CALL,
    HOME_ANSWERS,
    HOME_REJECTS,
    HOME_DISMISSES,
    HOME_CALLS,
    HOME_OPENS_OPTIONS,
    HOME_RESETS_MARKER,
    HOME_LEAVES,
};

void home_SetKeyAction(UiKey key, HomeAction action);
void home_SetSoftKeyA(LabelText label, HomeAction action);
void home_SetSoftKeyB(LabelText label, HomeAction action);
void home_ClearSoftKeyA();
void home_ClearSoftKeyB();
void home_SetSoftKeyADefault();
LabelText menu_LeftKeyDefault(ScreenDescriptor& home);  // and sets its target
bool home_SoftKeyIsFree(const ScreenDescriptor& home, UiKey key);

void home_SoftKeyAction(UiKey key);
void home_CallKey(uint32_t source, bool seesScreen);  // else he means the chosen group
void home_OnTalkKey();                                // before any screen gets the press
void home_AwaitEnd();                                 // of the call that has refused the talk key
void home_OnKeyTooLate();                             // likewise, or that is over already
void home_OnAwaitedEnd();            // whoever still holds the talk key is called now
void home_CallAction(bool fromKey);  // calls whom the screen names
bool home_Dismiss();                 // false: it shows nothing that can be dismissed

// The last call is shown for some seconds.
void home_StartHoldTimer(uint32_t leastSeconds = 0);
void home_StopHoldTimer();
bool home_LastCallShown();  // because the talk key has asked for it
void home_ClearLastCallShown();
