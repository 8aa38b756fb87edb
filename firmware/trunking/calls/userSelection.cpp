#include "trunking/calls/userSelection.h"

#include <optional>

#include "pers/core/persEvents.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/trunkNotices.h"
#include "settings/systems.h"
#include "storage/config/dbGet.h"
#include "trunking/calls/userRequests.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupLists.h"
#include "trunking/reports/dispatcherReport.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

struct DialList {  // the zones that the radio has been assigned
    bool active;
    HomeMode mode;
    uint16_t group;
    ZoneNumbers zones;
};

constinit struct {
    DialList assigned;
    ZoneNumbers preferred;
    bool preferredOption;
} self{};

ZoneNumbers recordsOfPlaces(ZoneNumbers places) {
    for (uint16_t& zone : places) zone += trkDir_FirstA() - 1;
    return places;
}

TrkPair pairOfEntry(uint8_t entry, bool useDefault) {
    return {trkScan_FirstLevel(entry, useDefault), trkScan_SecondLevel(entry, useDefault)};
}

// The user may have fixed the zone or the group; then no entry takes him elsewhere.
bool isOpenToChoice(TrkPair pair) {
    const TrkPair current = pairOfEntry(0, true);
    return (trkDir_MultipleA() || pair.zone == current.zone) &&
           (trkDir_MultipleB() || pair.group == current.group);
}

void trkUi_PostNotice1cd3(TrunkSelectKind kind, TrunkSelectCode code, bool on) {
    pers_PostFor(REQUESTER_LISTS, TrunkSelectResult{.resultKind = kind, .code = code, .on = on});
}

// --- Switching entries on and off

void trkUi_PostCallRequest(const TrunkSelectRequest& request) {
    const Requester requester = pers_RequesterOf(request);
    const uint8_t flags = request.entryFlags;
    const bool on = request.exclusive == SEL_EXCLUSIVE || request.operation == TRUNK_ENTRY_ON ||
                    (request.operation == TRUNK_ENTRY_TOGGLE && !(flags & TRK_ROW_ON));
    if (flags & TRK_ROW_CATEGORY) {
        return pers_PostFor(
            requester, SelectionChooseCategory{
                           .category = request.entry, .set = on, .exclusive = request.exclusive});
    }

    TrunkSelectCode code = TRUNK_SELECT_REFUSED;
    if (flags & TRK_ROW_HOME) code = on ? TRUNK_SELECT_DONE : TRUNK_SELECT_IS_HOME;
    if (flags & TRK_ROW_FROM_SYSTEM) code = TRUNK_SELECT_IS_FROM_SYSTEM;
    if (flags & TRK_ROW_FIXED) code = on ? TRUNK_SELECT_DONE : TRUNK_SELECT_IS_FIXED;
    if (flags & (TRK_ROW_SWITCHABLE | TRK_ROW_OVERRIDE)) code = TRUNK_SELECT_DONE;
    if (code != TRUNK_SELECT_DONE)
        return pers_PostFor(requester, TrunkSelectResult{.code = code, .on = on});
    pers_PostFor(requester, SelectionChoose{.index = request.entry,
                                            .set = on,
                                            .exclusive = request.exclusive,
                                            .commitFlags = request.commit});
}

// --- Selecting

// A choice outside the assignment is the user's own: the radio no longer chooses for him.
void trkUi_CheckDialList(const SelectionEdit& edit) {
    const DialList& list = self.assigned;
    const bool ofOverride =
        edit.index == SELECTION_OVERRIDE && list.mode == HOME_MODE_OVERRIDE_GROUP;
    const bool selects = edit.op == SEL_OP_SELECT && (edit.index == SELECTION_HOME || ofOverride);
    if (!list.active ||
        !(selects || edit.op == SEL_OP_TOGGLE_OVERRIDE || edit.op == SEL_OP_GO_TO_POSITION))
        return;

    TrkPair pair = {edit.dirA, edit.dirB};
    if (edit.op == SEL_OP_GO_TO_POSITION) {
        pair = {trkScan_FirstLevel(edit.index, edit.index != 0),
                trkScan_SecondLevel(edit.index, false)};
    }
    uint16_t group = pair.group;
    if (list.mode == HOME_MODE_OVERRIDE_GROUP)
        group = trkScan_SecondLevel(SELECTION_OVERRIDE, false);
    if (list.mode == HOME_MODE_FIXED_GROUP) group = list.group;
    if (pair.group == group && std::ranges::count(list.zones, pair.zone) != 0) return;
    pers_Post(FunctionRequest{.function = FUNCTION_AUTO_ZONE, .action = FUNCTION_OFF});
}

void trkUi_Dial(const SelectionEdit& edit) {
    trkUi_CheckDialList(edit);
    pers_PostFor(REQUESTER_LISTS, edit);
}

void callPair(TrkPair pair, bool asBroadcast) {
    TrkPairInfo info;
    if (!trkDir_GetPairInfo(pair.zone, pair.group, &info))
        return pers_PostRequest1c4a(DialRefusal{.code = TRUNK_GROUP_NOT_IN_ZONE});
    if (!info.hasAddress() && info.kind != TRK_PAIR_TEXT)
        return pers_PostRequest1c4a(DialRefusal{.code = TRUNK_GROUP_NOT_CALLED});
    if (trkDir_BarsCalls(pair.zone, pair.group))
        return pers_PostRequest1c4a(DialRefusal{.code = TRUNK_GROUP_BARRED});

    if (info.kind == TRK_PAIR_TEXT) {
        TrunkDialText dial{.choice = {pair.zone, pair.group}};
        std::ranges::copy(info.text, dial.text);
        return pers_PostFor(REQUESTER_LISTS, dial);
    }
    if (info.kind == TRK_PAIR_UNIT && asBroadcast)
        return pers_PostRequest1c4a(DialRefusal{.code = TRUNK_GROUP_NOT_CALLED});
    TrunkCallRequest call{.address = info.address, .choice = {pair.zone, pair.group}};
    if (info.kind == TRK_PAIR_GROUP) {
        call.flags =
            TRUNK_CALL_GROUP |
            (asBroadcast || trkDir_FlagsB(pair.group) & TRK_BROADCAST ? TRUNK_CALL_BROADCAST : 0);
    }
    pers_PostFor(REQUESTER_LISTS, call);
}

struct Selection {
    SelectionOp op;
    uint8_t entry;
    TrkPair pair;
};
using MaybeSelection = std::optional<Selection>;

MaybeSelection selectEntry(uint8_t entry) {
    const TrkPair pair = pairOfEntry(entry, true);
    if (isOpenToChoice(pair)) return Selection{SEL_OP_SELECT, SELECTION_HOME, pair};
    trkUi_PostNotice1cd3(TRUNK_SELECTS_ENTRY, TRUNK_SELECT_IS_HOME, false);
    return {};
}

Selection homeAsOverride() {
    TrkPair pair = {trkScan_FirstLevel(SELECTION_OVERRIDE, false), trkScan_SecondLevel(0, true)};
    if (pair.zone > TRK_ZONE_ANY) pair.zone = trkScan_FirstLevel(SELECTION_HOME, false);
    return {SEL_OP_SELECT, SELECTION_OVERRIDE, pair};
}

uint16_t zoneWithGroup(TrkPair pair) {
    uint16_t zone;
    return trkDir_FilterListPartner(pair.group, true, &zone)
               ? zone
               : trkDir_NextDialableA(pair.zone, pair.group, false);
}

MaybeSelection repairHome(uint8_t entry, bool byZone) {
    TrkPair pair = pairOfEntry(SELECTION_HOME, false);
    if (trkDir_GetPairInfo(pair.zone, pair.group, nullptr)) return {};
    if (byZone) {
        pair.zone = zoneWithGroup(pair);
    } else {
        pair.group = trkDir_NearestDialableB(pair.zone, pair.group, false);
    }
    return Selection{SEL_OP_SELECT, entry, pair};
}

Selection zoneByPlace(const TrunkSelectRequest& request) {
    TrkPair pair = {trkScan_FirstLevel(request.entry, false),
                    trkScan_SecondLevel(request.entry, true)};
    trkDir_FindAByB(pair.group, request.zone, &pair.zone);
    if (request.entry == 0) trkScan_SetPreferredFirst(request.zone);
    trkDir_ChooseA(request.entry == 0 && request.byChoice);
    return {SEL_OP_SELECT, request.entry, pair};
}

Selection groupByPlace(const TrunkSelectRequest& request) {
    TrkPair pair = {trkScan_FirstLevel(request.entry, false),
                    trkScan_SecondLevel(request.entry, true)};
    trkDir_FindBByA(pair.zone, request.group, &pair.group);
    if (request.entry == 0) trkScan_SetPreferredSecond(request.group);
    trkDir_ChooseB(request.entry == 0 && request.byChoice);
    return {SEL_OP_SELECT, request.entry, pair};
}

Selection groupInAnyZone(uint16_t group) {
    TrkPair pair = {trkScan_FirstLevelOrPreferred(0, group), group};
    if (!trkDir_IsDialablePair(pair.zone, group, false)) {
        pair.zone = zoneWithGroup(pair);
    } else if (group == trkScan_SecondLevel(0, true)) {
        trkDir_FilterListPartner(group, true, &pair.zone);
    }
    return {SEL_OP_SELECT, SELECTION_HOME, pair};
}

MaybeSelection selectionFor(const TrunkSelectRequest& request) {
    const uint8_t entry = request.entry;
    const TrkPair pair = {request.zone, request.group};
    const bool fixes = entry == 0 && request.byChoice;
    switch (request.operation) {
        case TRUNK_SELECT_ZONE:
            trkDir_ChooseA(fixes);
            return Selection{SEL_OP_SELECT,
                             entry,
                             {pair.zone, trkScan_SecondLevelOrPreferred(entry, pair.zone)}};
        case TRUNK_SELECT_GROUP:
            trkDir_ChooseB(fixes);
            return Selection{SEL_OP_SELECT,
                             entry,
                             {trkScan_FirstLevelOrPreferred(entry, pair.group), pair.group}};
        case TRUNK_SELECT_PAIR:
            trkDir_ChooseA(fixes);
            trkDir_ChooseB(fixes);
            return Selection{SEL_OP_SELECT, entry, pair};
        case TRUNK_SELECT_HOME:
            return selectEntry(SELECTION_OVERRIDE);
        case TRUNK_SELECT_ENTRY:
            return selectEntry(entry);
        case TRUNK_TOGGLE_HOME: {
            const uint8_t other =
                trkScan_Table().overrideActive ? SELECTION_HOME : SELECTION_OVERRIDE;
            return Selection{SEL_OP_TOGGLE_OVERRIDE, other, pairOfEntry(other, true)};
        }
        case TRUNK_MAKE_HOME:
            return homeAsOverride();
        case TRUNK_ENTRY_ADD:
            return Selection{SEL_OP_ADD, entry, pair};
        case TRUNK_ENTRY_REMOVE:
            return Selection{SEL_OP_REMOVE, entry, pair};
        case TRUNK_CATEGORY_REMOVE:
            return Selection{SEL_OP_REMOVE_CATEGORY, entry, pair};
        case TRUNK_CALL_PAIR:
        case TRUNK_BROADCAST_TO_PAIR:
            return Selection{SEL_OP_CALL, entry,
                             trkDir_InRangeB(pair.group) ? pair : pairOfEntry(entry, true)};
        case TRUNK_CLEAR_CHOICES:
            trkDir_ClearChoices(entry != 0 && request.byChoice);
            return Selection{SEL_OP_GO_TO_POSITION, entry};
        case TRUNK_ENTRY_PRIORITY:
            return Selection{
                SEL_OP_PRIORITY,
                entry,
                {trkScan_FirstLevel(entry, entry != 0), trkScan_SecondLevel(entry, false)}};
        case TRUNK_PAIR_SELECT:
            return Selection{SEL_OP_SELECT_PAIR, entry, pair};
        case TRUNK_PAIR_ADD:
            return Selection{SEL_OP_ADD_PAIR, entry, pair};
        case TRUNK_PAIR_REMOVE:
            return Selection{SEL_OP_REMOVE_PAIR, entry, pair};
        case TRUNK_PAIR_AS_HOME:
            return Selection{SEL_OP_SET_OVERRIDE, entry, pair};
        case TRUNK_REPAIR_ZONE:
        case TRUNK_REPAIR_GROUP:
            return repairHome(entry, request.operation == TRUNK_REPAIR_ZONE);
        case TRUNK_SELECT_ZONE_BY_PLACE:
            return zoneByPlace(request);
        case TRUNK_SELECT_GROUP_BY_PLACE:
            return groupByPlace(request);
        case TRUNK_SELECT_GROUP_IN_ANY_ZONE:
            return groupInAnyZone(pair.group);
        case TRUNK_ALL_OFF:
        case TRUNK_ALL_ON:
        case TRUNK_ENTRY_TOGGLE:
        case TRUNK_ENTRY_ON:
        case TRUNK_ENTRY_OFF:
        case TRUNK_TEXT_TO_PAIR:
        case TRUNK_STATUS_TO_PAIR:
        case TRUNK_LIST_EDIT_BEGINS:
        case TRUNK_LIST_EDIT_ENDS:
            break;
    }
    sysErr_Record(983, request.operation);
    return {};
}

void trkUi_DialRequest(const TrunkSelectRequest& request) {
    const MaybeSelection selection = trkDir_IsUsable() ? selectionFor(request) : MaybeSelection{};
    if (!selection) return;
    const TrkPair pair =
        trkUi_CompletePair(selection->pair, selection->entry == SELECTION_OVERRIDE);
    if (selection->op == SEL_OP_CALL)
        return callPair(pair, request.operation == TRUNK_BROADCAST_TO_PAIR);

    // Only the home entry needs a real zone; the others may follow it.
    const bool ofHome = selection->op == SEL_OP_SELECT && selection->entry == SELECTION_HOME;
    trkUi_Dial({.op = selection->op,
                .index = selection->entry,
                .dirValue = pair.zone,
                .dirA = ofHome ? pair.zone : selection->pair.zone,
                .dirB = pair.group,
                .delayKind = request.delay,
                .commitFlags = request.commit});
}

void selectAsHome(TrkPair pair, SelectionDelay delay) {
    trkUi_DialRequest({.operation = TRUNK_SELECT_PAIR,
                       .zone = pair.zone,
                       .group = pair.group,
                       .delay = delay,
                       .commit = SEL_COMMIT_ANNOUNCES});
}

void selectDialled(const SelectionDialled& dialled, uint8_t entry, SelectionDelay delay,
                   uint32_t commit) {
    const TrkPair pair = trkScan_PairForAddress(dialled.prefix, dialled.ident, dialled.individual);
    if (!trkDir_IsUsableB(pair.group) || (entry == SELECTION_HOME && !isOpenToChoice(pair))) {
        return pers_PostFor(pers_RequesterOf(dialled), DialRefusal{.code = TRUNK_REFUSED});
    }
    trkUi_Dial({.op = SEL_OP_SELECT,
                .index = entry,
                .dirValue = pair.zone,
                .dirA = pair.zone,
                .dirB = pair.group,
                .delayKind = delay,
                .commitFlags = commit});
}

bool areOfThisSystem(const ZoneNumbers& zones) {
    uint8_t system;
    uint16_t place;
    return !zones.empty() && dbGet_FindGroupZone(zones[0], &system, &place) &&
           system == dbGet_CurrentSelection();
}

}  // namespace

void trkUi_ResetFlags() { self = {}; }

void trkUi_OnSelectRequest(const TrunkSelectRequest& request) {
    const TrunkOperation operation = request.operation;
    if (operation <= TRUNK_ALL_ON) {
        pers_PostFor(pers_RequesterOf(request),
                     SelectionChooseAll{.set = operation == TRUNK_ALL_ON});
    } else if (operation <= TRUNK_ENTRY_OFF) {
        trkUi_PostCallRequest(request);
    } else if (operation == TRUNK_LIST_EDIT_BEGINS || operation == TRUNK_LIST_EDIT_ENDS) {
        osMsg_SendEvent(TASK_ID_PERS, SELECTION_EVENT_NOTICE, operation == TRUNK_LIST_EDIT_ENDS);
    } else {
        trkUi_DialRequest(request);
    }
}

void trkUi_OnCallState(const SelectionReply& reply) {
    constexpr struct Answer {
        SelectionOp op;
        TrunkSelectKind kind;
        bool on;
    } answers[] = {
        {SEL_OP_SELECT, TRUNK_SWITCHES_ENTRY, false},
        {SEL_OP_ADD, TRUNK_SWITCHES_ENTRY, true},
        {SEL_OP_PRIORITY, TRUNK_SWITCHES_ENTRY, true},
        {SEL_OP_ENTRY_ON, TRUNK_SWITCHES_ENTRY, true},
        {SEL_OP_ENTRY_OFF, TRUNK_SWITCHES_ENTRY, false},
        {SEL_OP_CATEGORY_ON, TRUNK_SWITCHES_ENTRY, false},
        {SEL_OP_CATEGORY_OFF, TRUNK_SWITCHES_ENTRY, false},
        {SEL_OP_ALL_ON, TRUNK_SWITCHES_ALL, true},
        {SEL_OP_ALL_OFF, TRUNK_SWITCHES_ALL, false},
        {SEL_OP_ADD_PAIR, TRUNK_SWITCHES_ENTRY, true},
    };
    TrunkSelectCode code = TRUNK_SELECT_REFUSED;
    if (reply.result == SEL_DONE || reply.result == SEL_CHANGE_PENDING) code = TRUNK_SELECT_DONE;
    if (reply.result == SEL_FULL || (reply.result == SEL_REFUSED && reply.op == SEL_OP_ADD_PAIR))
        code = TRUNK_SELECT_LIST_FULL;
    const Answer* answer = std::ranges::find(answers, reply.op, &Answer::op);
    if (answer == std::end(answers) || (reply.op == SEL_OP_SELECT && code == TRUNK_SELECT_DONE))
        return;
    trkUi_PostNotice1cd3(answer->kind, code, answer->on);
}

void trkUi_OnPairSelected(const OverrideDialled& dialled) {
    selectDialled(dialled, SELECTION_OVERRIDE, SEL_DELAY_NONE,
                  SEL_COMMIT_ANNOUNCES | SEL_COMMIT_MUST_FIT);
}
void trkUi_OnPairOffered(const HomeDialled& dialled) {
    selectDialled(dialled, SELECTION_HOME, SEL_DELAY_2_S, SEL_COMMIT_ANNOUNCES);
}

void trkUi_OnPreferredList(const CandidateZonesNotice& notice) {
    self.preferredOption = notice.status != 0;
    if (notice.listKind <= CHANNEL_ACTION_DEFAULT) self.preferred = {};
    if (notice.listKind == CHANNEL_ACTION_TRUNK_NUMBER)
        self.preferred = recordsOfPlaces(notice.zones);
    if (notice.listKind == CHANNEL_ACTION_TRUNK_ZONE && areOfThisSystem(notice.zones))
        self.preferred = notice.zones;
    trkDir_SetFilterList(self.preferred);
    trkUi_ResolvePreferred();
    if (self.preferredOption && trkDir_IsUsable())
        pers_PostFor(REQUESTER_LISTS, SelectionEdit{.op = SEL_OP_REFRESH});
}

void trkUi_OnDialList(const HomeAssignmentNotice& notice) {
    self.assigned = {true, notice.mode, notice.group,
                     notice.arePlaces ? recordsOfPlaces(notice.zones) : notice.zones};
    if (notice.mode > HOME_MODE_FIXED_GROUP) return;
    const uint16_t wanted = notice.mode == HOME_MODE_FIXED_GROUP
                                ? notice.group
                                : trkScan_SecondLevel(notice.mode, true);
    if (!trkDir_InRangeB(wanted)) return;
    for (const uint16_t zone : self.assigned.zones) {
        const uint16_t group = notice.mode == HOME_MODE_CURRENT_GROUP
                                   ? trkDir_NearestDialableB(zone, wanted, true)
                                   : wanted;
        if (trkDir_IsDialablePair(zone, group, true))
            return selectAsHome({zone, group}, SEL_DELAY_NOT_BY_USER);
    }
}

void trkUi_SelectAsHome(TrkPair pair) { selectAsHome(pair, SEL_DELAY_NONE_TOO); }

void trkUi_DialCorrected(TrkPair pair) {
    const bool hasZone = trkDir_InRangeA(pair.zone);
    if (!hasZone) pair.zone = trkDir_DefaultA();
    if (trkDir_InRangeB(pair.group)) {
        pair.zone = trkDir_NextDialableA(pair.zone, pair.group, false);
    } else {
        pair.group = hasZone ? trkDir_NearestDialableB(pair.zone, trkDir_DefaultB(), false)
                             : trkDir_DefaultB();
    }
    trkUi_SelectAsHome(pair);
}

TrkPair trkUi_CompletePair(TrkPair pair, bool usableOnly) {
    if (!trkDir_InRangeB(pair.group)) pair.group = trkDir_DefaultB();
    if (pair.zone == TRK_ZONE_ANY && !trkDir_FilterListPartner(pair.group, usableOnly, &pair.zone))
        pair.zone = TRK_ZONE_HOME;
    if (pair.zone != TRK_ZONE_HOME) return pair;
    const uint16_t home = trkScan_FirstLevel(SELECTION_HOME, false);
    return {trkDir_InRangeA(home) ? home : trkDir_DefaultA(), pair.group};
}

void trkUi_ResolvePreferred() {
    if (!trkDir_IsUsable()) return;
    const TrkPair current = pairOfEntry(0, true);
    TrunkTarget target;
    if (trkDir_ResolveByTable73(current.zone, self.preferred, current.group, &target))
        emerg_PostRequest(target);
    if (trkDir_ResolveByTable7d(trkScan_FirstLevel(SELECTION_HOME, false), self.preferred, &target))
        posRpt_PostAddress(target);
}

// Each follows the group that he has chosen there, perhaps alone, and hears no other one's calls.
void trkUi_ChooseWhoHelps(const TrunkStatus& shown) {
    if (!tcfg_Read(numbering_emergencyToCurrent)) return;
    const ConfiguredAddress configured = tcfg_GetEmergencyTarget();
    const bool hasGroup = shown.type == TRUNK_SHOWS_GROUP;
    emerg_PostRequest(hasGroup ? TrunkTarget{shown.address, true}
                               : TrunkTarget{configured.parts, configured.isGroup});
}

bool trkUi_PreferredOption() { return self.preferredOption; }
