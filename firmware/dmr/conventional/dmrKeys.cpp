#include "dmr/conventional/dmrKeys.h"

#include <algorithm>
#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "settings/dmrChannels.h"
#include "settings/dmrSystems.h"
#include "storage/config/jointChange.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint8_t SETTINGS = 1;
constexpr size_t PRIVACY_KEYS = 30, AUTH_KEYS = 4;

enum KeyState : uint32_t { KEY_NONE, KEY_IN_RADIO, KEY_NEW };

struct PrivacyKey {
    Be32 algorithm;  // 0: the place is empty, as with the id
    Be16 keyId;
    uint8_t key[34];

    DmrKeyName name() const { return {keyId, algorithm}; }
};
struct AuthKey {
    uint8_t present;
    uint8_t key[DMR_AUTH_KEY_SIZE];
};
struct Keys {
    PrivacyKey privacy[PRIVACY_KEYS];
    AuthKey auth[AUTH_KEYS];
};
static_assert(sizeof(Keys::privacy) == 1200 && sizeof(Keys::auth) == 68);

// The tables lie on the heap only while somebody works with them.
struct HeldKeys {
    HeldKeys() : keys(osHeap_New<Keys>()) {}
    HeldKeys(const HeldKeys&) = delete;
    ~HeldKeys() {
        explicit_bzero(keys, sizeof *keys);
        osHeap_Free(keys);
    }
    Keys* keys;
};
struct StoredKeys : HeldKeys {
    StoredKeys() {
        persStore_ReadItem(PERS_ITEM_DMR_KEYS, keys->privacy, sizeof keys->privacy);
        persStore_ReadItem(PERS_ITEM_DMR_KEYS_IN_USE, keys->auth, sizeof keys->auth);
    }
};

constinit struct {
    uint8_t place;
    DmrKeyName current;
} self{};

// An update that is taken back doesn't bring an erased key back.
bool dmrConv_SaveKeyTable(const Keys& keys) {
    if (!persStore_BeginWrite()) return false;
    persStore_InvalidateItem(PERS_ITEM_FORMER_DMR_KEYS);
    persStore_InvalidateItem(PERS_ITEM_FORMER_DMR_KEYS_IN_USE);
    persStore_WriteItem(PERS_ITEM_DMR_KEYS, keys.privacy, sizeof keys.privacy);
    persStore_WriteItem(PERS_ITEM_DMR_KEYS_IN_USE, keys.auth, sizeof keys.auth);
    persStore_EndSecretWrite();
    return true;
}

size_t lengthOf(uint32_t algorithm) {  // 0: it is none that the DSP has
    constexpr uint8_t lengths[] = {0, 5, 8, 0, 16, 32};
    return algorithm < std::size(lengths) ? lengths[algorithm] : 0;
}
bool isKey(DmrKeyName name) { return name.keyId != 0 && lengthOf(name.algorithm) != 0; }

const PrivacyKey* find(const Keys& keys, DmrKeyName name) {
    const PrivacyKey* key = std::ranges::find(keys.privacy, name, &PrivacyKey::name);
    return isKey(name) && key != std::end(keys.privacy) ? key : nullptr;
}

DmrKeyName nameOf(const LbmVersion* settings, uint16_t record) {
    return {static_cast<uint16_t>(paramDb_ReadField(settings, privacyKey_keyId, record)),
            paramDb_ReadField(settings, privacyKey_algorithm, record)};
}

struct PrivacyTable {
    ParamField table, on, keyPlace, eraseOnKill;
};
constexpr PrivacyTable privacyTables[] = {
    {table_trunkPrivacy, trunkPrivacy_on, trunkPrivacy_keyPlace, trunkPrivacy_eraseOnKill},
    {table_privacy, privacy_on, privacy_keyPlace, privacy_eraseOnKill},
};

// --- What new settings bring. False: they are wrong.

bool readKey(const LbmVersion* settings, ParamField field, uint16_t record,
             std::span<uint8_t> key) {
    if (key.empty() || paramDb_ElementCount(settings, field, record) != key.size()) return false;
    paramDb_ReadArray(settings, field, record, static_cast<uint16_t>(key.size()), PARAM_BYTES,
                      key.data());
    return std::ranges::any_of(key, [](uint8_t octet) { return octet != 0; });
}

bool readPrivacyKeys(const LbmVersion* settings, const Keys& old, Keys* keys) {
    const uint16_t count = paramDb_RecordCount(settings, table_privacyKey);
    if (count > PRIVACY_KEYS) return false;
    for (uint16_t i = 0; i < count; i++) {
        const DmrKeyName name = nameOf(settings, i);
        const uint32_t state = paramDb_ReadField(settings, privacyKey_state, i);
        PrivacyKey& key = keys->privacy[i];
        if (state > KEY_NEW) return false;
        if (state == KEY_IN_RADIO && find(old, name)) key = *find(old, name);
        if (state != KEY_NEW) continue;
        key = {name.algorithm, name.keyId};
        if (!isKey(name) ||
            !readKey(settings, privacyKey_key, i, {key.key, lengthOf(name.algorithm)})) {
            return false;
        }
    }
    return true;
}

bool readAuthKeys(const LbmVersion* settings, const Keys& old, Keys* keys) {
    const uint16_t count = paramDb_RecordCount(settings, table_dmrAccess);
    if (count > AUTH_KEYS) return false;
    for (uint16_t i = 0; i < count; i++) {
        const uint32_t system = paramDb_ReadField(settings, dmrAccess_system, i);
        const uint32_t state = paramDb_ReadField(settings, dmrAccess_keyState, i);
        if (system >= AUTH_KEYS) return false;
        AuthKey& key = keys->auth[system];
        if (state == KEY_IN_RADIO) key = old.auth[system];
        if (state != KEY_NEW) continue;
        key.present = 1;
        if (!readKey(settings, dmrAccess_key, i, key.key)) return false;
    }
    return true;
}

bool arePlacesRight(const LbmVersion* settings) {
    for (const PrivacyTable& privacy : privacyTables) {
        for (uint16_t i = 0; i < paramDb_RecordCount(settings, privacy.table); i++) {
            if (paramDb_ReadField(settings, privacy.keyPlace, i) >= PRIVACY_KEYS) return false;
        }
    }
    return true;
}

// --- What the settings keep of them. False: a write was refused.

bool setState(ParamDbEditSession* edit, ParamField field, uint16_t record, KeyState state) {
    if (paramDb_ReadField(paramDb_EditHandle(edit), field, record) == state) return true;
    paramDb_WriteField(edit, field, record, 0, state);
    return paramDb_WaitEdit(edit) == 0;
}

bool wipe(ParamDbEditSession* edit, ParamField field, uint16_t record) {
    static constexpr uint8_t zeros[DMR_LONGEST_KEY]{};
    const uint8_t count = paramDb_ElementCount(paramDb_EditHandle(edit), field, record);
    if (count == 0) return true;
    paramDb_WriteArray(edit, field, record, count, PARAM_BYTES, zeros);
    return paramDb_WaitEdit(edit) == 0;
}

bool leaveOnlyStates(ParamDbEditSession* edit, const Keys& keys) {
    const LbmVersion* settings = paramDb_EditHandle(edit);
    for (uint16_t i = 0; i < paramDb_RecordCount(settings, table_privacyKey); i++) {
        const KeyState state = isKey(keys.privacy[i].name()) ? KEY_IN_RADIO : KEY_NONE;
        if (!setState(edit, privacyKey_state, i, state) || !wipe(edit, privacyKey_key, i))
            return false;
    }
    for (uint16_t i = 0; i < paramDb_RecordCount(settings, table_dmrAccess); i++) {
        const AuthKey& key = keys.auth[paramDb_ReadField(settings, dmrAccess_system, i)];
        const KeyState state = key.present ? KEY_IN_RADIO : KEY_NONE;
        if (!setState(edit, dmrAccess_keyState, i, state) || !wipe(edit, dmrAccess_key, i))
            return false;
    }
    return true;
}

bool isStateWrong(const Keys& keys, uint16_t record) {
    const uint32_t state = paramDb_ReadField(privacyKey_state, record);
    return state == KEY_NEW || (state == KEY_IN_RADIO && !find(keys, nameOf(nullptr, record)));
}

void eraseMarkedKeys(Keys* keys) {
    for (const PrivacyTable& privacy : privacyTables) {
        for (uint16_t i = 0; i < paramDb_RecordCount(privacy.table); i++) {
            const uint32_t place = paramDb_ReadField(privacy.keyPlace, i);
            const bool isMarked =
                paramDb_ReadField(privacy.on, i) && paramDb_ReadField(privacy.eraseOnKill, i);
            if (isMarked && place < PRIVACY_KEYS) keys->privacy[place] = {};
        }
    }
}

}  // namespace

// Nothing changes unless all keys are right.
bool dmrConv_ImportKeys(ParamDbEditSession* edit) {
    const LbmVersion* settings = paramDb_EditHandle(edit);
    if (paramDb_FileNumber(settings) != SETTINGS) return true;
    const StoredKeys old;
    const HeldKeys fresh;
    if (!arePlacesRight(settings) || !readPrivacyKeys(settings, *old.keys, fresh.keys) ||
        !readAuthKeys(settings, *old.keys, fresh.keys)) {
        return false;
    }
    ParamEditCallback callback;
    uintptr_t argument;
    paramDb_TakeEditCallback(edit, &callback, &argument);
    const bool written = leaveOnlyStates(edit, *fresh.keys);
    paramDb_SetEditCallback(edit, callback, argument);
    if (written && memcmp(old.keys, fresh.keys, sizeof(Keys)) != 0) {
        jointChange_Write(edit, PERS_ITEM_DMR_KEYS, fresh.keys->privacy);
        jointChange_Write(edit, PERS_ITEM_DMR_KEYS_IN_USE, fresh.keys->auth);
    }
    return written;
}

void dmrConv_ReconcileKeyStatus() {
    const StoredKeys stored;
    ParamDbEditSession* edit = nullptr;
    for (uint16_t i = 0; i < paramDb_RecordCount(table_privacyKey); i++) {
        if (!isStateWrong(*stored.keys, i)) continue;
        if (!edit && !paramDb_BeginEdit(SETTINGS, &edit, false)) return;
        if (!setState(edit, privacyKey_state, i, KEY_NONE) || !wipe(edit, privacyKey_key, i)) {
            return paramDb_CloseEdit(&edit);
        }
    }
    if (edit && paramDb_CommitEdit(&edit) != 0) sysErr_Record(112);
}

void dmrConv_SelectKey(uint8_t place) {
    self.place = place;
    self.current = place < PRIVACY_KEYS ? StoredKeys().keys->privacy[place].name() : DmrKeyName{};
}
DmrKeyName dmrConv_CurrentKey() { return self.current; }
bool dmrConv_CurrentKeyPresent() { return isKey(self.current); }
bool dmrConv_KeyMatches(DmrKeyName name) { return isKey(name) && name == self.current; }

void dmrConv_CopyKey(DmrKeyName name, std::span<uint8_t, DMR_LONGEST_KEY> out) {
    std::ranges::fill(out, 0);
    if (!dmrConv_KeyMatches(name)) return;
    std::copy_n(StoredKeys().keys->privacy[self.place].key, lengthOf(name.algorithm), out.begin());
}

bool dmrConv_KeyTableCommand(DmrKeyErasure erasure) {
    if (!paramDb_IsLoaded(SETTINGS)) return false;
    const StoredKeys stored;
    switch (erasure) {
        case DMR_ERASE_CURRENT:
            if (self.place < PRIVACY_KEYS) stored.keys->privacy[self.place] = {};
            break;
        case DMR_ERASE_ALL:
            std::ranges::fill(stored.keys->privacy, PrivacyKey{});
            break;
        case DMR_ERASE_ON_KILL:
            eraseMarkedKeys(stored.keys);
            break;
    }
    const bool saved = dmrConv_SaveKeyTable(*stored.keys);
    dmrConv_SelectKey(self.place);
    return saved;
}

bool dmrConv_GetAuthKey(std::span<uint8_t, DMR_AUTH_KEY_SIZE> out, uint8_t system) {
    const StoredKeys stored;
    const AuthKey key = system < AUTH_KEYS ? stored.keys->auth[system] : AuthKey{};
    std::ranges::copy(key.key, out.begin());
    return key.present;
}
