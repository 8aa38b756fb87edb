#include "trunking/bearers/extSel.h"

#include "platform/BaseLibrary/bigEndian.h"
#include "storage/config/persStore.h"
#include "trunking/bearers/bearerSel.h"

namespace {

constexpr uint8_t SYSTEMS = 4;

struct StoredSelection {
    Be32 bearer;
    Be32 chooser;
    char name[BEARER_NAME_SIZE];
    char displayName[BEARER_NAME_SIZE];
    uint8_t unused[2];
    Be32 networkKind;
    uint8_t spare[4];
};
struct Store {
    StoredSelection systems[SYSTEMS];
};
static_assert(sizeof(Store) == 480);

Store readStore() {
    Store store;
    if (persStore_ReadItem(PERS_ITEM_BEARERS, &store, sizeof store)) return store;
    for (StoredSelection& system : store.systems) system = {.bearer = BEARER_NONE};
    return store;
}

}  // namespace

ExtBearerSelection extSel_Load() {
    const uint8_t system = dbGet_CurrentSelection();
    if (system >= SYSTEMS) return {};
    const StoredSelection stored = readStore().systems[system];
    const uint32_t chooser = stored.chooser;
    ExtBearerSelection selection = {.choice = {stored.bearer, static_cast<BearerChooser>(chooser)},
                                    .networkKind = stored.networkKind};
    memcpy(selection.name, stored.name, sizeof stored.name - 1);
    memcpy(selection.displayName, stored.displayName, sizeof stored.displayName - 1);
    return selection;
}

// Saved at once, since a radio may lose its power at any time; but only the user's choices, so that
// zones don't wear the flash out.
void extSel_Remember() {
    const uint8_t system = dbGet_CurrentSelection();
    if (system >= SYSTEMS) return;
    const ExtBearerSelection selection = bearerSel_GetLastingChoice();
    Store store = readStore();
    StoredSelection& stored = store.systems[system];
    if (selection.choice.chooser != BEARER_BY_USER) {
        if (stored.chooser != BEARER_BY_USER) return;
    } else if (stored.chooser == BEARER_BY_USER &&
               strncmp(stored.name, selection.name, sizeof stored.name) == 0) {
        return;
    }
    stored = {.bearer = selection.choice.bearer,
              .chooser = selection.choice.chooser,
              .networkKind = selection.networkKind};
    memcpy(stored.name, selection.name, sizeof stored.name);
    memcpy(stored.displayName, selection.displayName, sizeof stored.displayName);
    persStore_SaveItem(PERS_ITEM_BEARERS, &store, sizeof store);
}
