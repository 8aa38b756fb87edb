// What screens ask about equipment that this radio doesn't have: control heads, locks, a second
// radio body. A row is the question, the answer of a plain portable radio, and why.
#pragma once
#include <cstdint>

// clang-format off
constexpr bool     uiSvc_AnyFlag()              { return true; }   // it has a keypad
constexpr uint32_t uiState_UnitCallKeyMask()    { return 0b111; }  // all three talk keys start a call
constexpr bool     uiState_CallKeyLocked()      { return false; }  // no key lock
constexpr bool     uiState_UnitLocked()         { return false; }  // no lock by code
constexpr uint32_t uiState_CheckUnlockKey(int)  { return 5; }      // so no key opens one
constexpr bool     uiState_NoFlagsA()           { return true; }   // no switch holds the zone
constexpr bool     uiState_NoFlagsB()           { return true; }   // nor the channel
constexpr bool     uiState_ModeBelow2Or3()      { return false; }  // the display isn't a remote head's
constexpr uint32_t uiState_GetLinkWord()        { return 0; }      // so there is no link to wait for
constexpr bool     uiState_DrawingHeld()        { return false; }  // and nobody holds drawing back
constexpr bool     uiState_FixedOrientation()   { return true; }   // no key turns the display over
constexpr uint32_t uiSvc_GetKeyItemStateA()     { return 2; }      // 2: not programmed
constexpr uint32_t uiSvc_GetKeyItemStateB()     { return 2; }      // the same
constexpr uint32_t uiSvc_GetMenu38Base()        { return 1; }      // all three levels are offered
constexpr uint32_t uiKey_CurrentOutput()        { return 255; }    // no key switches an output
constexpr bool     uiState_UnitCapFlag()        { return false; }  // no menu stands in for the lists
constexpr bool     uiSvc_Redirect()             { return false; }  // so no screen is redirected to it
constexpr bool     uiState_ListShortcut()       { return false; }  // the same
constexpr bool     uiState_ListGate()           { return true; }   // stored texts need no permission
constexpr bool     uiState_FreeDialAllowed()    { return false; }  // no telephone calls on a channel
constexpr bool     uiState_PageAllowed()        { return false; }  // nor a list of such numbers
constexpr bool     uiState_DirectDialOverride() { return false; }  // no dial tones in a data call
constexpr bool     uiState_EntryFlagA()         { return false; }  // the talk key doesn't end tones
constexpr bool     uiState_PageFlag105()        { return false; }  // a group is chosen without a menu
constexpr bool     uiState_UnitAttention()      { return false; }  // no mark on the welcome
constexpr bool     uiState_UnitActivityFlag()   { return false; }  // a key doesn't switch groups off
constexpr bool     uiState_CurrentUnitCheck()   { return false; }  // sending a position isn't barred
constexpr bool     uiState_NoticeOverride()     { return false; }  // the start's changes aren't told
constexpr bool     uiState_NoticeFlag()         { return true; }   // applications may show notes
constexpr bool     uiState_NoticeCheck()        { return false; }  // a status for others ends nothing
constexpr uint32_t uiState_NoticeText()         { return 0; }      // notices are popups
constexpr bool     uiState_IdleTimerInhibited() { return false; }  // the own name shows at the start
constexpr uint32_t uiState_UnitEntryCheck()     { return 0; }      // the radio isn't locked to a site
constexpr uint32_t uiState_UnitModeA()          { return 0; }      // no dynamic regrouping
constexpr uint32_t uiState_UnitValueA()         { return 0; }      // the same
constexpr bool     uiSvc_GetTimeZoneOffset()    { return false; }  // dates have the day first
// clang-format on
