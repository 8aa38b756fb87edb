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
HuntSerialNumber hunt_GetSysParams0163();
uint32_t hunt_GetDb3Value();  // the factory's serial number
AudioProfileConfig hunt_GetChannelProfile();
bool hunt_IsGpsEnabled();

// --- Finding and keeping a control channel

struct HuntChannelSetting {
    uint16_t channel;
    uint8_t attribute;
};
uint8_t hunt_GetTable6DCount();  // channels to try first
HuntChannelSetting hunt_GetSysTable6DEntry(uint16_t n);

int16_t hunt_GetSysParam016923();    // L0: the lowest usable level
int16_t hunt_GetSysParam016924();    // L2: above it the radio stays where it is
int16_t hunt_GetSysParam016927();    // from here on a channel is taken without a probe
uint16_t hunt_GetSysParam01691E();   // margin between sites without priority
uint16_t hunt_GetSysParam01691F();   // between sites of the same priority
uint16_t hunt_GetSysParam016920();   // over L0, to go to a site with priority
uint16_t hunt_GetSysParam016921();   // over L0, to go to one with a higher priority
uint8_t hunt_GetSysParam016902();    // seconds without the system's identity that lose a channel
uint8_t hunt_GetSysParam016925();    // seconds of a search after which calls are refused
bool hunt_GetSysParam016C01Clear();  // no comprehensive hunt
bool hunt_GetSysParam016C07();       // registers at each start
bool hunt_GetSysParam016C0A();       // deregisters at each stop
uint8_t hunt_GetSysParam016C08();    // how requests are repeated
uint32_t hunt_GetSysParam016C0C();   // timeslot of DMR control channels; 0: either
bool hunt_GetSysParam016C0D();       // announced neighbours are stored
bool hunt_GetSysParam016C0E();       // announced priorities count
uint8_t hunt_GetSysParam016907Or08(bool searching);  // identities that confirm a channel

struct HuntErrorWindows {
    uint8_t frames;    // of a window
    uint8_t badLimit;  // more bad frames make a bad window
    uint8_t windows;
};
HuntErrorWindows hunt_GetSysParamTriple69A(bool searching);  // for a probe
HuntErrorWindows hunt_GetSysParamTriple69B(bool searching);  // in service

// --- Looking for a better site while in service

bool hunt_GetSysParam016C03Set();   // the radio may move at all
bool hunt_GetSysParam016C03Is2();   // votes go by priority, not by margin
uint16_t hunt_GetSysParam016C04();  // margin of a vote
uint8_t hunt_GetSysParam016C06();   // measurements that a vote needs
bool hunt_GetSysParam016C00();      // the background hunt is on
uint16_t hunt_GetSysParam01691B();  // seconds between its windows
uint16_t hunt_GetSysParam01691C();  // slots of a window
uint8_t hunt_GetSysParam01691D();   // passes over the list before it judges

// A site may announce its own margin and L2; they hold until the radio leaves it.
void hunt_SetSysParam016C04(uint16_t margin);
void hunt_SetSysParam016924(int16_t level);
void hunt_ReloadSysParam016C04();
void hunt_ReloadSysParam016924();

// On a site that is cut off from its network the background hunt runs, whatever the settings say.
void hunt_SetParamOverride();
void hunt_ClearParamOverride();

// --- Calls

uint8_t hunt_GetSysParam016915();   // seconds of silence that end a call
uint8_t hunt_GetSysParam016917();   // seconds of ringing
uint8_t hunt_GetSysParam016918();   // seconds for which calls stay blocked
uint8_t hunt_GetSysParam018212();   // seconds for which a group call that was left is not joined
bool hunt_GetSysParam01730C();      // individual calls ring first
uint32_t hunt_GetSysParam01730E();  // group lists from the system are taken
bool hunt_GetSysParam01731A();      // an emergency interrupts whoever talks
bool hunt_IsSysParam01820BClear();  // data calls are barred
bool hunt_GetSysParam01820F();      // the reserved statuses are ordinary ones
uint8_t hunt_GetSysParam01821D();   // lowest status of the range
uint8_t hunt_GetSysParam01821E();   // and its highest
bool hunt_GetSysParam018107();      // emergency calls are quiet
bool hunt_GetSysParam017811();      // the session option of the own unit
bool hunt_SysHasTable7EKind25();    // a status asks for the notice that names its sender
uint8_t hunt_GetSysParam017D01();   // seconds to send data
uint8_t hunt_GetSysParam017D02();   // and to receive them
bool hunt_GetSysParam017D0D();      // the system wants positions
bool hunt_GetSysParam017D0E();      // positions that data calls ask for are answered, also stunned
bool hunt_GetSysParam017D10();      // the special status is known
bool hunt_GetSysParam017D17();      // the option of data transfers

// --- Groups that are told to the system

enum GroupsTold : uint32_t { GROUPS_NOT_TOLD, GROUPS_TOLD_ONCE, GROUPS_TOLD_AT_EACH_REGISTRATION };
uint32_t hunt_GetSysParam017315();
void hunt_SetSysParam017315Override(bool once);  // the site may overrule the settings
void hunt_ClearSysParam017315Override();
bool hunt_IsSysParam017315Overridden();
bool hunt_IsSysParam017315OverrideTwo();
uint32_t hunt_GetSysParam017328();  // their form
bool hunt_IsSysParam017328One();
bool hunt_GetSysParam017329();  // groups from the site must fit the list

// --- DTMF during calls

bool hunt_GetSysParam016F00();      // on
bool hunt_GetSysParam016F07();      // on while dialling
uint16_t hunt_GetSysParam016F01();  // ms: a digit or letter
uint16_t hunt_GetSysParam016F02();  // another key
uint16_t hunt_GetSysParam016F03();  // the gap
uint16_t hunt_GetSysParam016F04();  // before the first tone
uint16_t hunt_GetSysParam016F05();  // behind the last one

// --- Options

uint32_t hunt_GetSystemOptionMask();  // bit n - 1: option n of airOptions
enum QuietCall : uint32_t {           // whose beginning no tone announces
    QUIET_UNIT_CALL = 0x0040,
    QUIET_UNIT_EMERGENCY = 0x0080,
    QUIET_GROUP_CALL = 0x0800,
    QUIET_GROUP_EMERGENCY = 0x1000,
};
uint32_t hunt_GetTable71OptionMask();  // a bit once seen stays
