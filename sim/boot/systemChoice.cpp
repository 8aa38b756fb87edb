#include "sim/boot/systemChoice.h"

#include <cstdio>

#include "settings/radio.h"
#include "settings/systems.h"
#include "sim/boot/settingsApart.h"
#include "sim/sim.h"
#include "storage/config/dbGet.h"
#include "storage/config/persStore.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

constexpr const char* NAMES[] = {"conventional", "dmr", "mpt"};
constexpr int NO_SUCH_SYSTEM = 99;

constinit struct { SystemWish choice; } self{};

bool speaks(uint16_t record, SystemWish choice) {
    const uint32_t type = paramDb_ReadField(system_type, record);
    return type == SYSTEM_TYPE_BOTH ||
           type == (choice == WISH_DMR ? SYSTEM_TYPE_DMR_TIER3 : SYSTEM_TYPE_MPT1327);
}

// The system in use if it is of that kind, else the first one that is.
uint16_t findSystem(SystemWish choice) {
    const uint16_t current = dbGet_CurrentSelectionIndex();
    if (current != PARAM_NO_RECORD && speaks(current, choice)) return current;
    for (uint16_t record = 0; record < paramDb_RecordCount(table_system); record++) {
        if (speaks(record, choice)) return record;
    }
    return PARAM_NO_RECORD;
}

int refuse() {
    std::string names = std::string("'") + NAMES[WISH_CONVENTIONAL] + "'";
    for (const SystemWish other : {WISH_DMR, WISH_MPT}) {
        if (findSystem(other) != PARAM_NO_RECORD)
            names += std::string(" and '") + NAMES[other] + "'";
    }
    fprintf(stderr, "system: this radio has no '%s', only %s\n", NAMES[self.choice], names.c_str());
    return NO_SUCH_SYSTEM;
}

// What the radio remembers of its last start would hold against its settings.
bool remember(uint16_t system) {
    if (!persStore_BeginWrite()) return false;
    persStore_InvalidateItem(PERS_ITEM_START_MODE);
    persStore_InvalidateItem(PERS_ITEM_OPERATING_KIND);
    if (system != PARAM_NO_RECORD) {
        dbGet_SetCurrentSelection(tcfg_GetSystemKey(system));
        tcfg_SetSignalling(self.choice == WISH_DMR ? TRUNK_SIGNALLING_DMR : TRUNK_SIGNALLING_MPT);
    }
    static bool isSaved;
    PersCompletion completion{.saved = [](PersCompletion*, uintptr_t) { isSaved = true; }};
    persStore_EndWrite(&completion);
    while (!isSaved) sim_RunFor(10);
    return true;
}

int choose() {
    persStore_Load(false);
    const bool isTrunked = self.choice != WISH_CONVENTIONAL;
    const uint16_t system = isTrunked ? findSystem(self.choice) : PARAM_NO_RECORD;
    if (isTrunked && system == PARAM_NO_RECORD) return refuse();
    uint32_t fixed = paramDb_ReadField(radio_fixedSystem);
    if (isTrunked && fixed != 0) fixed = tcfg_GetSystemKey(system) + 1;
    const bool isMade = remember(system) && settingsApart_Write({{radio_startsTrunked, isTrunked},
                                                                 {radio_fixedSystem, fixed}});
    return isMade ? 0 : SETTINGS_FAILED;
}

}  // namespace

std::optional<SystemWish> systemChoice_Named(const std::string& name) {
    for (const SystemWish choice : {WISH_CONVENTIONAL, WISH_DMR, WISH_MPT}) {
        if (name == NAMES[choice]) return choice;
    }
    return {};
}

bool systemChoice_Make(SystemWish choice) {
    self.choice = choice;
    const int answer = settingsApart_Run(choose, true);
    return answer != NO_SUCH_SYSTEM && settingsApart_Succeeded("system", answer);
}
