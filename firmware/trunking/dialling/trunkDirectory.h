// The directory of the trunked system in use (trkDir_): zones (level A, records of trunkZone), talk
// groups (level B, records of trunkGroup), and what each pair of them stands for. In the task PERS.
#pragma once
#include <span>

#include "trunking/groups/groupMessages.h"

constexpr uint16_t TRK_ZONE_HOME = 0;  // in place of a zone: that of the home entry
constexpr uint16_t TRK_ZONE_ANY = 1;   // the first preferred one that has the group

constexpr TrunkZoneKind trkDir_ZoneKind(uint16_t zone) {
    if (zone == TRK_ZONE_HOME) return TRUNK_ZONE_CURRENT;
    return zone == TRK_ZONE_ANY ? TRUNK_ZONE_ANY : TRUNK_ZONE_FIXED;
}

void trkDir_Load(uint8_t system);
bool trkDir_IsUsable();  // false: the personality has none, and there are no pairs

// --- Zones and groups. The bounds are 0 without a directory.

uint16_t trkDir_FirstA();
uint16_t trkDir_LastA();
uint16_t trkDir_FirstB();
uint16_t trkDir_LastB();
bool trkDir_InRangeA(uint16_t zone);
bool trkDir_InRangeB(uint16_t group);
uint16_t trkDir_DefaultA();
uint16_t trkDir_DefaultB();

enum TrkEntryFlags : uint8_t {
    TRK_HIDDEN = 0x01,
    TRK_NOT_CHOSEN = 0x02,   // it can't be put on the selection list
    TRK_NOT_DIALLED = 0x04,  // nor be called
    TRK_BROADCAST = 0x10,    // of a group
};
uint8_t trkDir_FlagsA(uint16_t zone);
uint8_t trkDir_FlagsB(uint16_t group);
bool trkDir_IsUsableA(uint16_t zone);
bool trkDir_IsUsableB(uint16_t group);
bool trkDir_IsSelectableB(uint16_t group);
bool trkDir_BarsCalls(uint16_t zone, uint16_t group);  // and messages
void trkDir_NameA(uint16_t zone, std::span<char> text);
void trkDir_NameB(uint16_t zone, uint16_t group, std::span<char> text);  // or the pair's label

bool trkDir_RangeAHasTwo();
bool trkDir_HasMultipleA();
bool trkDir_MultipleA();  // these two: there are several, and the user hasn't fixed one
bool trkDir_MultipleB();
void trkDir_ChooseA(bool fixed);  // false changes nothing
void trkDir_ChooseB(bool fixed);
void trkDir_ClearChoices(bool fixed);

// --- Pairs

enum TrkPairKind : uint32_t {
    TRK_PAIR_NONE,
    TRK_PAIR_UNIT,
    TRK_PAIR_TEXT,      // to be dialled
    TRK_PAIR_REDIRECT,  // to a pair of another system
    TRK_PAIR_CHANNEL,   // a conventional one
    TRK_PAIR_GROUP,
    TRK_PAIR_SCAN_LIST,
    TRK_PAIR_PLAIN,
};
struct TrkPairInfo {  // what its kind doesn't have is 0
    TrkPairKind kind;
    char label[33];
    bool hasLabel;
    bool addressOption;
    TrunkAddressParts address;
    char text[35];
    uint8_t targetSystem;
    uint16_t targetZone;
    uint16_t target;  // the group there; or the channel, or the scan list

    bool hasAddress() const { return kind == TRK_PAIR_UNIT || kind == TRK_PAIR_GROUP; }
    bool leavesSystem() const {
        return kind == TRK_PAIR_REDIRECT || kind == TRK_PAIR_CHANNEL || kind == TRK_PAIR_SCAN_LIST;
    }
};
uint16_t trkDir_FindPair(uint16_t zone, uint16_t group);  // its record, or PARAM_NO_RECORD
// False, with an info of zeros: there is no such pair. The info may be null.
bool trkDir_GetPairInfo(uint16_t zone, uint16_t group, TrkPairInfo* info);
// By its kind: it doesn't leave the system. Usable: neither its zone nor its group is hidden.
bool trkDir_IsDialable(uint16_t zone, uint16_t group, bool checkKind, bool checkUsable);
bool trkDir_IsDialablePair(uint16_t zone, uint16_t group, bool checkKind);  // and usable

struct TrkRangeInfo {
    TrunkAddressParts address;  // ident 0: the pair has none
    bool individual;
    bool addressOption;
};
TrkRangeInfo trkDir_GetRangeInfo(uint16_t zone, uint16_t group);

// The addresses of a pair whose zone may be TRK_ZONE_HOME or TRK_ZONE_ANY.
using TrkAddresses = BoundedList<TrkRangeInfo, ZONE_LIST_MOST>;
TrkAddresses trkDir_ExpandPair(uint16_t zone, uint16_t group, bool groupsOnly);
void trkDir_SetSelection(uint16_t homeZone);

struct TrunkTarget {            // where emergency calls or reports go
    TrunkAddressParts address;  // ident 0: nowhere
    bool isGroup;
    uint16_t zone;  // 0 and 0: it isn't from the directory
    uint16_t group;
};
bool trkDir_GetRangeForSelection(uint16_t zone, uint16_t group, TrunkTarget* target);
// Of emergency calls, and of reports, as the personality derives them from the current pair.
bool trkDir_ResolveByTable73(uint16_t zone, const ZoneNumbers& preferred, uint16_t group,
                             TrunkTarget* target);
bool trkDir_ResolveByTable7d(uint16_t zone, const ZoneNumbers& preferred, TrunkTarget* target);

// --- Searching

struct TrkPair {
    uint16_t zone;
    uint16_t group;
};
// The pair with that address that lies nearest to the given one; 0 and 0: there is none.
TrkPair trkDir_FindNearestRange(uint16_t prefix, uint16_t ident, bool individual, TrkPair near);
// The usable partner at a place from 1 on, or the last one. False: there is none.
bool trkDir_FindBByA(uint16_t zone, uint16_t place, uint16_t* group);
bool trkDir_FindAByB(uint16_t group, uint16_t place, uint16_t* zone);
uint16_t trkDir_NextDialableA(uint16_t start, uint16_t group, bool checkKind);
uint16_t trkDir_NearestDialableB(uint16_t zone, uint16_t start, bool checkKind);

// The zones that the radio prefers where it is.
void trkDir_SetFilterList(const ZoneNumbers& zones);
bool trkDir_FilterListPartner(uint16_t group, bool checkUsable, uint16_t* zone);
