// The selection list: the talk groups that the radio follows on the trunked system in use, one of
// them the current one. The user's entries are stored for each system; behind them stand the groups
// that the system has given. In the task PERS; the Post operations in any.
#pragma once
#include "trunking/dialling/trunkDirectory.h"
#include "trunking/system/huntFlags.h"

struct GasResultRecord;
struct GasTableRecord;

// --- The start

void selList_StartService();  // loads the system's list, and publishes it
void selList_Refresh();       // only publishes it
void selList_SaveNow();       // a change that still waits for its timer
bool selList_GetStartupFlag();

// Hears of the groups that are followed; the list isn't his to keep.
void selList_SetOwnListListener(void (*listener)(const HuntAddressList& groups));

// --- Requests

void selList_OnEditRequest(const SelectionEdit& request);
void selList_OnChooseRequest(const SelectionChoose& request);
void selList_OnChooseCategory(const SelectionChooseCategory& request);
void selList_OnChooseAll(const SelectionChooseAll& request);
void selList_OnCallRequest(const SelectionCall& request);
void selList_OnEventNotice(uint8_t argument);

// --- For dialled codes

SelResult selList_ChooseAll(bool set, bool reply);
SelResult selList_ChooseAddress(TrunkAddressParts address, bool set, bool reply);
SelResult selList_NoticeChosen(TrunkAddressParts address, bool individual);    // as the override
SelResult selList_NoticeUnchosen(TrunkAddressParts address, bool individual);  // as the home entry
void selList_SelectAddress(TrunkAddressParts address, SelectionFlags bit);  // the only one with it
void selList_ClearBitAll(SelectionFlags bit);
void selList_OnDialledEvent(const char* text);

// Whether all chosen entries are followed, or only the current one.
bool selList_GetAllEntriesActive();
void selList_SetAllEntriesActive(bool on, uint8_t isToBeShown, bool republish);

// --- Asking

TrunkAddressParts selList_GetEffectiveAddress();  // of the current entry; ident 0: it has none
bool selList_EffectiveEntryOpen();                // it is a group
bool selList_FindStoredOptions(TrunkAddressParts address, bool* optionA, bool* optionB);
uint16_t selList_GetHomeDirRelative();  // the home zone's place, from 1 on; 0: none

struct SelectionList {  // for one operation: built from what is stored, and freed again
    uint8_t capacity;
    uint8_t count;
    uint8_t storedCount;  // the first ones, which are the user's
    bool changed;
    bool overrideActive;
    uint8_t requestedPosition;  // 0: home; to 31: among the user's entries; then the system's
    uint8_t currentIndex;
    SelectionEntry* entries;
};
[[nodiscard]] SelectionList selList_Build(bool withSpare);
void selList_Free(SelectionList& list);

using SelectionAddressRecord = HuntListedAddress;
// Of all chosen entries; usable only: of those that are followed now. The caller frees them.
[[nodiscard]] HuntAddressList selList_ExpandAll(const SelectionList& list, bool usableOnly);
SelectionAddressRecord selList_GetCurrentRecord(const SelectionList& list);  // zeros: none
SelectionAddressRecord selList_GetOverrideRecord(const SelectionList& list);

// --- Groups that the system gives

enum GasSource : uint32_t { GAS_SOURCE_NONE, GAS_SOURCE_LIST, GAS_SOURCE_DMR, GAS_SOURCE_BEARER };
constexpr uint8_t GAS_NO_GROUP = 255;
using GasGroups = std::span<GasGroup, GAS_GROUPS>;
void selList_SetGasSet(std::span<const GasGroup> groups, GasSource source, uint8_t selected);
void selList_LeaveBearersGroups();  // those that a site has given count again
void selList_GetGasGroups(GasGroups groups);
GasSource selList_GetGasSource();

void selList_PostSignalledAddress(TrunkAddress address);  // value 0: it is taken back
void selList_PostGasResult(const GasResultRecord& record);
void selList_PostGasTable(const GasTableRecord& table);
