// The selection list at the start of trunked service: as it was stored, or from the personality.
#include "pers/core/modes.h"
#include "pers/interface/modeMessages.h"
#include "platform/osBoot.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "storage/config/persStore.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/homeAssign.h"
#include "trunking/groups/selListItems.h"

namespace {

enum HomePolicy : uint8_t {  // when the home entry goes back to the personality's
    HOME_POLICY_NEVER,
    HOME_POLICY_AT_SWITCH_ON,
    HOME_POLICY_AT_EACH_START,  // also after a change of system or mode
};

constinit struct { bool startupFlag; } self{};

// Notes that this system is in use. True: it has been since the radio was switched on.
bool markInitialised(uint8_t system) {
    uint8_t systems = 0;
    if (sysman_GetStoredStartMode() != START_MODE_NONE || osTask_HasRestarted()) {
        persStore_ReadItem(PERS_ITEM_SYSTEMS_STARTED, &systems, sizeof systems);
    }
    if (!dbGet_IsSystem(system)) {
        sysErr_Record(3354, system);
        sysErr_Record(3345, system);
    }
    const uint8_t bit = system < SYSTEM_NONE ? 1 << system : 0;  // nothing is stored for others
    const bool wasSet = systems & bit;
    systems |= bit;
    persStore_SaveItem(PERS_ITEM_SYSTEMS_STARTED, &systems, sizeof systems);
    return wasSet;
}

void restoreAllEntriesActive() {
    uint8_t on;
    if (!persStore_ReadItem(PERS_ITEM_GROUPS_ON, &on, sizeof on))
        on = paramDb_ReadField(directoryUse_allGroups);
    selList_SetAllEntriesActive(on, 0, false);
}

uint8_t programmedCount() { return std::min(tcfg_CountListRecords(), SELECTION_MOST_STORED); }

uint8_t readProgrammed(SelectionItems& items) {
    const uint8_t count = programmedCount();
    for (uint8_t i = 0; i < SELECTION_MOST_STORED; i++) {
        items.entries[i] = i < count ? tcfg_ReadListRecord(i) : SelectionEntry{};
    }
    return count;
}

// How long a list is isn't stored.
uint8_t countStored(const SelectionItems& items) {
    if (items.entries[SELECTION_HOME].dirA == 0) return programmedCount();
    uint8_t count = SELECTION_MOST_STORED;
    auto isEmpty = [](const SelectionEntry& entry) { return !entry.dirB && !entry.address.ident; };
    while (count > SELECTION_FIRST_FREE && isEmpty(items.entries[count - 1])) count--;
    return count;
}

void setHomePair(SelectionItems& items, TrkPair pair) {
    if (pair.group == 0) return;
    items.entries[SELECTION_HOME].dirA = pair.zone;
    items.entries[SELECTION_HOME].dirB = pair.group;
}

void applyAssignment(SelectionItems& items, HomeAssignment assignment) {
    if (assignment.mode < HOME_MODE_FIXED_GROUP)
        assignment.group = items.entries[assignment.mode].dirB;
    setHomePair(items, {assignment.zone, assignment.group});
}

bool policyResetsHome(bool wasStarted) {
    const uint8_t policy = tcfg_GetHomePolicy();
    return wasStarted ? policy == HOME_POLICY_AT_EACH_START : policy != HOME_POLICY_NEVER;
}

}  // namespace

void selList_StartService() {
    const uint8_t system = dbGet_CurrentSelection();
    const bool wasStarted = markInitialised(system);
    restoreAllEntriesActive();

    SelectionItems& items = selList_ItemsToLoad();
    SelectionEntry& home = items.entries[SELECTION_HOME];
    bool loaded = selList_ReadItems(system, &items);
    const TrkPair redirected = {home.dirA, home.dirB};
    const bool onlyRedirected = home.dirA != 0 && home.isFixed();
    loaded &= !onlyRedirected;
    uint8_t count = loaded ? countStored(items) : readProgrammed(items);
    if (onlyRedirected) setHomePair(items, redirected);
    for (SelectionEntry& entry : items.entries) entry.flags &= ~SEL_CURRENT;

    bool saves = onlyRedirected;
    self.startupFlag = false;
    if (HomeAssignment assignment; homeAssign_GetPending(system, &assignment)) {
        applyAssignment(items, assignment);
    } else if (sysman_GetStoredStartMode() == START_MODE_TRUNKED_OTHER) {
        self.startupFlag = !loaded && !onlyRedirected;
    } else if (loaded || onlyRedirected) {
        self.startupFlag = !policyResetsHome(wasStarted);
        if (!self.startupFlag && programmedCount() != 0) home = tcfg_ReadListRecord(SELECTION_HOME);
        saves = true;
    }

    if (home.dirA != 0) {  // such a home entry can't be switched off
        home.flags |= SEL_CHOSEN;
        home.kind |= SEL_KIND_HOME;
        items.entries[SELECTION_OVERRIDE].kind |= SEL_KIND_HOME;
        count = std::max(count, SELECTION_FIRST_FREE);
    }
    selList_Begin(count);
    if (saves) selList_ArmSave();
    homeAssign_MarkStarted();
}

bool selList_GetStartupFlag() { return self.startupFlag; }
