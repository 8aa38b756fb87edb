// What the user interface knows of the radio (uiState_). The engine fills one record from the
// notices of PERS before a window sees them; screens read it, and keep in it what outlives them.
// There is one unit, the radio itself. The UIMMI_ENGINE task owns it.
#pragma once
#include <cstddef>
#include <cstdint>
#include <ctime>

#include "pers/interface/callLogMessages.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/listMessages.h"
#include "pers/interface/positionMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/interface/textMessages.h"
#include "ui/engine/plainRadio.h"
#include "ui/engine/uiTexts.h"

using UiCallRecord = CallRecord;
using UiLastCallRecord = LastCallRecord;

void uiState_Take(const TaskMessageBody& body);  // every message of PERS
void uiCall_Take(const TaskMessageBody& body);   // its part for calls
// Whoever looks at a radio that calls for help silently sees an idle one: nobody here learns of the
// call.
bool uiCall_IsSecret(const TaskMessageBody& body);

void uiState_Keep(NameRecord& kept, const NameRecord& record);  // with both texts ended
const char* uiState_NameOf(const NameRecord& record);           // the longer one that it has
const char* uiCall_PartyName(const PartyRecord& party);         // or its number

// --- The radio

uint8_t uiState_GetCurrentUnit();  // its address
bool uiState_LookupUnit(uint8_t address);
bool uiState_IsBoundUnit(uint32_t address);
bool uiState_MatchesNotice(const PersMessage& notice);  // it answers the user interface

enum UnitKind : uint32_t { UNIT_CONVENTIONAL, UNIT_TIER_3, UNIT_MPT1327 };
UnitKind uiState_UnitKind();
bool uiState_MeetsDmrSites();  // perhaps those of MPT1327, too
bool uiState_IsTrunked();
bool uiState_UiVariantNot1();  // conventional operation
bool uiState_ServiceFlag();    // the other kind of operation is programmed too

uint32_t uiState_GetFaultCategory();
uint32_t uiState_GetFaultIdKind();
uint8_t uiState_GetFaultNumber();

bool uiState_UnitName(char* buffer, size_t size);   // false: it has none
void uiState_UnitText2(char* buffer, size_t size);  // its own number
bool uiState_IsOwnNumber(uint32_t number);
void uiState_UnitText3(char* buffer, size_t size);  // the stored number that the talk key dials
size_t uiState_UnitDialString2(char* buffer, size_t size);  // the same, to be dialled
void uiSvc_ApplySideKey(uint16_t storedNumber);
const char* uiState_UnitAlias();  // what the radio's user is called
uint8_t uiState_AliasLimit();     // how long that may be; 0: he may not change it
bool uiState_UnitHasEntry();      // he may
uint32_t uiState_UnitAddressA();  // IP: of the computer at the cable, and the radio's own
uint32_t uiState_UnitAddressB();
uint32_t uiState_UnitAddressKind();   // 0: that link is down
uint32_t uiState_UnitAddressValue();  // the TrunkScheme of its system

bool uiState_FunctionIsOn(uint32_t function);  // RadioFunction
bool uiState_TalksHandsFree();                 // VOX
struct UiAlerts {                              // also a terminal changes them
    bool keysSound = true;
    bool keysAreLoud;
    bool alertsAreLoud;
};
const UiAlerts& uiState_Alerts();
bool uiState_IsTransmitting();
bool uiState_TalkTimeWasUp();  // the last transmission has been warned of its time-out (TOT)
bool uiState_UnitInCall();     // the user is talking
enum UiEmergency : uint32_t { UI_EMERGENCY_NONE, UI_EMERGENCY_SHOWN, UI_EMERGENCY_SILENT };
UiEmergency uiState_Emergency();
enum EmergencyStep : uint32_t {
    EMERGENCY_STEP_BEGINS,
    EMERGENCY_STEP_BEGINS_SILENTLY,
    EMERGENCY_STEP_GOES_ON,
    EMERGENCY_STEP_ENDS,
    EMERGENCY_STEP_FAILS,
};
EmergencyStep uiState_EmergencyStep(uint32_t noticeCode);  // in the present kind of operation
bool uiState_NoticeA();                                    // the radio is disabled
bool uiState_NoticeB();                                    // an emergency is to be shown
bool uiState_StartupFlag();                                // an emergency holds the channel
constexpr uint8_t UI_BATTERY_UNKNOWN = 255;
uint8_t uiState_BatteryBars();  // 0 to 5
bool uiState_IsSpeakerOpen();
void uiState_SetSpeakerOpen(bool open);

bool uiSvc_IsClockSet();
bool uiState_MaySwitchAlarmWatch();
bool uiState_AlarmWatchIsOn();
bool uiState_HasClock();
bool uiState_HasTimeZones();
int uiState_ZoneMinutes();                    // ahead of UTC
tm uiSvc_ApplyTimeZoneOffset(const tm& utc);  // local time
tm uiState_LocalTime(const ClockDate& date, const ClockTime& time);

// A timer of PERS that the user sees running out: lone worker, man down, delayed emergency.
uint32_t uiState_ProgressKind();   // 3, 4 or 5; 0: none
uint32_t uiState_ProgressValue();  // what is left of it, 0 to 1000

// --- The channel, or the system

const ChannelName& uiState_Channel();  // of an empty name until the first one has come
const NameRecord& uiState_Zone();
bool uiState_HasChannel();
ChannelEntry uiState_UnitListParam();
ChannelEntry uiState_CurrentParty();  // the same, unless PERS has named another one for a call

ChannelSignalling uiState_UnitWord656();           // how it calls
bool uiState_SelectionMode();                      // DMR
bool uiState_OffersDialService(uint32_t service);  // DialServiceKind
bool uiState_HasPrivacy();
bool uiState_IsEncrypted();  // speech on it; the user's switch alone doesn't say so
bool uiState_LacksPrivacyKey();

bool uiState_UnitPermits(uint32_t features);  // ChannelFeature, added up: one of them
bool uiState_UnitStatusBit(uint32_t features);
bool uiState_UnitEntryAllowed();      // positions of tracked units can be sent
bool uiState_UnitAlertFlag();         // a unit can be called
bool uiState_List16Allowed();         // texts
bool uiState_List30Allowed();         // groups
bool uiState_List32Allowed();         // statuses
uint32_t uiState_SelectionAllowed();  // the TextTarget of the channel's texts; 0: none
uint32_t uiState_CurrentRowType();    // the same of its statuses
bool uiState_EntryFlagC();            // short numbers are completed with the own one's digits
bool uiState_CheckInfoDetail();       // its texts can go to one unit
bool uiState_UnitInfoCapA();          // there is a programmed directory
bool uiState_UnitInfoCapB();          // and one of the user's own
struct MessageLimit {
    uint16_t most;
    uint32_t unit;      // TextUnit
    uint32_t encoding;  // TextUnitEncoding
};
MessageLimit uiState_MessageLimit();

// The ways to dial on it; see partyRequests.h for who fills them.
struct PartySlots {
    DialLimits limits;  // of the current one
    uint32_t current;   // DIAL_NO_METHOD: none
    uint32_t currentValue;
    struct {
        uint32_t index;
        uint32_t value;
    } slots[DIAL_MOST_SERVICES];
};
PartySlots& uiState_PartySlots();
const DialLimits& uiState_DialParams();
uint32_t uiState_CurrentPartySlot();  // the way to dial that is chosen
uint32_t uiState_CurrentEntryClass();
bool uiState_DirectDial();  // tones can be sent
bool uiState_CallDigitsEnabled();

struct ScanView {
    bool on;
    bool voting;
    bool stands;  // on the channel
    uint16_t list;
    NameRecord listName;
    NameRecord channel;
};
const ScanView& uiState_Scan();
uint16_t uiState_TalkgroupArg();             // the list that is scanned; 0: none
const ScanListInfo& uiState_ScanListInfo();  // of the list that the user edits

enum TrunkedService : uint32_t { CHANNEL_IN_SERVICE, CHANNEL_NO_SERVICE, CHANNEL_LIMITED_SERVICE };
TrunkedService uiState_UnitChannelMode();  // of a trunked system
bool uiState_EngineWordIs2();              // it hasn't been heard of yet
bool uiState_UnitHoldFlag();               // the radio isn't on its own system
bool uiState_HasBearer();

struct SignalView {
    bool valid;
    int16_t dbm;
    bool busy;  // somebody transmits
    char label[11];
    uint16_t quality;
    bool qualityValid;
};
const SignalView& uiState_Signal();
uint8_t uiState_UnitLevel();            // the signal, 0 to 100
bool uiState_UnitFeatureFlag();         // the radio's own transceiver carries the calls
const char* uiState_UnitChannelText();  // what the signal is of
uint16_t uiState_UnitSelection();       // the site
void uiState_SetSelection(uint16_t site);

// Bearers: 0 is the radio itself, 1 to 4 are networks outside it.
constexpr uint32_t UI_BEARERS = 5;
const char* uiState_BearerName(uint32_t bearer);  // empty: there is none
uint32_t uiState_SlotClass(uint32_t bearer);      // its kind of network
bool uiState_BearerAvailable(uint32_t bearer);
bool uiState_BearerIsAutomatic();    // the radio may choose one by itself
bool uiState_UserHasChosenBearer();  // the one in use
uint32_t uiState_UnitStatusIndex();  // the one in use

// --- The call

enum UiMode : uint32_t { UI_MODE_IDLE = 0, UI_MODE_SETUP = 1, UI_MODE_IN_CALL = 4 };
UiMode uiState_GetUiMode();
void uiState_SetUiMode(UiMode mode);
bool uiMode_Is0();         // no call
bool uiMode_Is4();         // in a call
bool uiState_UiModeIs1();  // one is being set up
bool uiState_UiModeNot0();
bool uiState_UnitBusy();       // a call is being set up
bool uiState_HoldIs5();        // it rings, and waits for the user's answer
void uiCall_EndRinging();      // the user rejects it
bool uiCall_IsUnseen();        // at a site: it has just begun to ring
bool uiCall_HasJustRung();     // for him alone, and its caller has given up
bool uiState_LeaveTalkMode();  // true: there was a call, and PERS has been asked to end it
void uiState_ResetCall();

const UiCallRecord& uiState_Call();  // the present one, or the last
uint32_t uiState_CurrentCallId();
bool uiCall_IsOnHome();  // a trunked system's home screen has the rows of the call as it stands now
void uiCall_SetOnHome(bool isThere);
const char* uiCall_GetPeerText();
bool uiCall_IsSignalling();      // a status, an alert or a check that goes out on a DMR channel
bool uiState_CallIsGroupKind();  // an emergency call
bool uiState_CallKeyState();     // the user may end it
bool uiState_CallScrollOff();
bool uiState_TalkPathOpen();                        // it carries speech
bool uiState_HomeFlag();                            // a conventional one can be ended
const CallPresentation* uiState_LastTextMessage();  // null: none in this call

// What the home screen tells of the last calls.
const UiCallRecord& uiState_StoredCall();
const UiLastCallRecord& uiState_LastCall();
bool uiState_UnitLastCallEmpty();
// A record that was restored at the start is dropped if it would be shown only for a while.
void uiState_SetUnitCallRecord(const UiCallRecord& call, bool restored = false);
void uiState_SetUnitLastCall(const UiLastCallRecord& call, bool restored = false);
bool uiState_LastCallIsForSeconds();
bool uiState_UnitHasStoredDial();  // somebody was asked to call back
bool uiState_UnitStoredDial(char* buffer, size_t size);

bool uiState_AnswerLatch();  // the call is being diverted
void uiState_SetAnswerLatch(bool on);
bool uiState_TakeTickSkip();  // false: the caller's name stands a moment longer than the timer
void uiState_MarkActivity();
bool uiState_ActivityMarked();  // by a key, in this call
bool uiState_Key23Blocked();    // by the loop-back test
void uiState_ClearCallOverlay(bool overlay);

// A status that has come, for its popups.
void uiState_NoteMessage(const StatusReceived& status);
void uiState_StoreNoticeName(const char* name);
void uiState_StoreNoticeText(const char* text);
void uiState_CopyPeerName(char* buffer, size_t size);
void uiState_CopyUnitStatusText(char* buffer, size_t size);
uint32_t uiState_UnitCounter();  // the status as a number

// --- The call log

const CallLogSnapshot& uiState_CallLog();  // the last that has come
bool uiState_HasUnread();                  // the user hasn't dismissed or opened it yet
void uiState_SetUnread(bool unread);
void uiState_HideUnread();      // it leaves the home screen; symbol and LED stay
void uiState_ShowUnread();      // again, unless it has been read
bool uiState_UnreadIsNew();     // nobody can have seen it yet
bool uiState_ScrollOverride();  // the home screen shows that item, and the scroll keys move in the
                                // log
CallLogMode uiState_ScrollOverrideKind();

// --- Positions of other radios

bool uiState_ShareActive();  // the home screen shows one
uint32_t uiState_ShareId();
bool uiState_GetShare(UnitPosition* position);
bool uiState_ShareName(char* buffer, size_t size);
void uiState_StoreShare(const UnitPosition& position);
void uiState_ShowShare(bool shown, uint32_t unitId, const char* name);
const UnitPositionNotice& uiState_LastUnitPosition();
void uiState_CopyUnitName(char* buffer, size_t size);
void uiState_CopyPositionRecord(UnitPosition* position);
bool uiState_CheckA();       // that one has a fix
bool uiState_UnitModeBit();  // its unit can be tracked
void uiState_PositionTitleText(uint32_t index, char* buffer, size_t size);  // 0: its name

// --- Updates over the air

struct ItemPermissions {
    bool mayActivate;
    bool mayRollBack;
    bool asksToActivate;
};
const ItemPermissions& uiState_ItemPermissions();

// --- What screens keep

enum UiFlag : uint16_t {  // what the user is at
    UI_FLAG_DIRECTORY = 0x0004,
    UI_FLAG_CALLS_UNIT = 0x0008,
    UI_FLAG_KEY_TEST = 0x0010,
    UI_FLAG_DIALS_UNIT = 0x0020,
    UI_FLAG_DETAILS = 0x0800,
};
void uiState_SetFlag(uint16_t flags);
void uiState_ClearFlag(uint16_t flags);
bool uiState_HasFlag(UiFlag flag);
void uiState_SetKeyTest(bool runs);
uint32_t uiState_DefaultInfoArg();  // the option word of a directory

struct BrowsedItem {
    ListType list = LIST_NONE;
    char text[41];
    uint32_t value;
};
const BrowsedItem& uiState_BrowsedItem();
void uiState_SetBrowsedItem(const char* text, uint32_t value, ListType list);
void uiState_ClearBrowsedListType();
bool uiState_BrowseAllowed();  // an item is shown in the channel's place

// The text that the user has written and not sent; it outlives a restart.
constexpr size_t UI_MESSAGE_BYTES = 160;
bool uiMsg_StoredExists();
size_t uiMsg_ReadStored(char* buffer, size_t size);  // its length; terminated
void uiMsg_WriteStored(const char* text, size_t length);
void uiMsg_ClearStored();
