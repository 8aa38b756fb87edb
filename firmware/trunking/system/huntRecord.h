// The settings of the trunked system that the radio works on (hunt_), gathered from a dozen tables
// when the system is chosen. The CP task loads them; any task may read. Before the first load a
// getter records an error and gives a neutral value. Levels are in 0.1 dBm, margins in 0.1 dB.
#pragma once
#include "cp/speaker/audioProf.h"
#include "storage/config/paramDb.h"
#include "trunking/system/trunkAddress.h"

// --- The selected system. An index that no system has stops the radio.

uint8_t hunt_GetSystemIndex();
void hunt_SelectSystemIndex(uint8_t index);
uint8_t hunt_LoadSystemRecord(uint8_t index);  // also its band plan and learned channels

// The system's n-th record of the table that has this key. 0xFFFF: there is none.
uint16_t hunt_FindSystemTableRecord(ParamField key, uint16_t n);
uint16_t hunt_CountSystemTableRecords(ParamField key);

// --- The radio in that system

TrunkAddress hunt_GetOwnTrunkAddress();
TrunkScheme hunt_GetNumberingScheme();
// On systems that allow it, the radio takes another address of its own block; gives the argument.
uint32_t hunt_SetOwnAddressValue(uint32_t value);
void hunt_RestoreOwnAddress();

struct HuntSerialNumber {  // the electronic one, as MPT1327 sends it
    uint8_t numberHigh;    // 2 bits
    uint8_t numberMiddle;
    uint8_t numberLow;
    uint8_t a;
    uint8_t b;
    uint8_t c;
};
HuntSerialNumber hunt_SerialNumber();
uint32_t hunt_GetDb3Value();  // the factory's serial number
AudioProfileConfig hunt_GetChannelProfile();
bool hunt_IsGpsEnabled();

// --- Finding and keeping a control channel

struct HuntChannelSetting {
    uint16_t channel;
    uint8_t attribute;
};
uint8_t hunt_ListedChannelCount();  // channels to try first
HuntChannelSetting hunt_ListedChannel(uint16_t n);

int16_t hunt_LowestLevel();            // L0: the lowest usable level
int16_t hunt_GoodLevel();              // L2: above it the radio stays where it is
int16_t hunt_BestLevel();              // from here on a channel is taken without a probe
uint16_t hunt_OrdinaryMargin();        // margin between sites without priority
uint16_t hunt_SamePriorityMargin();    // between sites of the same priority
uint16_t hunt_PreferredMargin();       // over L0, to go to a site with priority
uint16_t hunt_HigherPriorityMargin();  // over L0, to go to one with a higher priority
uint8_t hunt_SupervisionSeconds();     // seconds without the system's identity that lose a channel
uint8_t hunt_LongestSearchSeconds();   // seconds of a search after which calls are refused
bool hunt_TriesListOnly();             // no comprehensive hunt
bool hunt_RegistersAtStart();
bool hunt_Deregisters();                        // deregisters at each stop
uint8_t hunt_AfterLastTry();                    // how requests are repeated
uint32_t hunt_ControlTimeslot();                // timeslot of DMR control channels; 0: either
bool hunt_LearnsNeighbours();                   // announced neighbours are stored
bool hunt_TakesPriorities();                    // announced priorities count
uint8_t hunt_IdentitiesNeeded(bool searching);  // identities that confirm a channel

struct HuntErrorWindows {
    uint8_t frames;    // of a window
    uint8_t badLimit;  // more bad frames make a bad window
    uint8_t windows;
};
HuntErrorWindows hunt_ProbeWindows(bool searching);
HuntErrorWindows hunt_ServiceWindows(bool searching);

// --- Looking for a better site while in service

bool hunt_MovesInService();   // the radio may move at all
bool hunt_VotesByPriority();  // votes go by priority, not by margin
uint16_t hunt_VoteMargin();
uint8_t hunt_VoteSamples();         // measurements that a vote needs
bool hunt_SearchesInBackground();   // the background hunt is on
uint16_t hunt_BackgroundSeconds();  // seconds between its windows
uint16_t hunt_BackgroundSlots();    // slots of a window
uint8_t hunt_BackgroundPasses();    // passes over the list before it judges

// A site may announce its own margin and L2; they hold until the radio leaves it.
void hunt_SetVoteMargin(uint16_t margin);
void hunt_SetGoodLevel(int16_t level);
void hunt_ReloadVoteMargin();
void hunt_ReloadGoodLevel();

// On a site that is cut off from its network the background hunt needs `betterSite` only.
void hunt_SetParamOverride();
void hunt_ClearParamOverride();

// --- Calls

uint8_t hunt_InactivitySeconds();  // seconds of silence that end a call
uint8_t hunt_RingingSeconds();
uint8_t hunt_BlockedSeconds();    // seconds for which calls stay blocked
uint8_t hunt_LeftGroupSeconds();  // seconds for which a group call that was left is not joined
bool hunt_RingsFirst();
uint32_t hunt_TakesGroupLists();  // group lists from the system are taken
bool hunt_EmergencyInterrupts();  // an emergency interrupts whoever talks
bool hunt_BarsDataCalls();
bool hunt_ReservedAreOrdinary();    // the reserved statuses are ordinary ones
uint8_t hunt_LowestRangeStatus();   // lowest status of the range
uint8_t hunt_HighestRangeStatus();  // and its highest
bool hunt_EmergenciesAreQuiet();
bool hunt_EmergenciesRepeat();  // until somebody ends them; else each is a single call
bool hunt_SessionOption();
bool hunt_AStatusAsksWhoSent();  // a status asks for the notice that names its sender
uint8_t hunt_DataSendSeconds();
uint8_t hunt_DataReceiveSeconds();
bool hunt_WantsPositions();       // the system wants positions
bool hunt_PositionInDataCalls();  // positions that data calls ask for are answered, also stunned
bool hunt_StatusAsksPosition();   // the special status is known
bool hunt_TransferOption();

// --- Groups that are told to the system

enum GroupsTold : uint32_t { GROUPS_NOT_TOLD, GROUPS_TOLD_ONCE, GROUPS_TOLD_AT_EACH_REGISTRATION };
uint32_t hunt_SendsGroups();
void hunt_OverrideSendsGroups(bool once);  // the site may overrule the settings
void hunt_EndSendsGroupsOverride();
bool hunt_IsSendsGroupsOverridden();
bool hunt_IsSendsGroupsForcedOn();
uint32_t hunt_GroupsForm();  // their form
bool hunt_IsGroupsFormOne();
bool hunt_CountsDerivedGroups();  // groups from the site must fit the list

// --- DTMF during calls

bool hunt_DtmfOn();               // on
bool hunt_DtmfWhileDialling();    // on while dialling
uint16_t hunt_DtmfToneMs();       // ms: a digit or letter
uint16_t hunt_DtmfOtherToneMs();  // another key
uint16_t hunt_DtmfGapMs();        // the gap
uint16_t hunt_DtmfLeadMs();       // before the first tone
uint16_t hunt_DtmfHangMs();       // behind the last one

// --- Options

uint32_t hunt_GetSystemOptionMask();  // bit n - 1: option n of airOptions
enum QuietCall : uint32_t {           // whose beginning no tone announces
    QUIET_UNIT_CALL = 0x0040,
    QUIET_UNIT_EMERGENCY = 0x0080,
    QUIET_GROUP_CALL = 0x0800,
    QUIET_GROUP_EMERGENCY = 0x1000,
};
uint32_t hunt_QuietCalls();  // a bit once seen stays
