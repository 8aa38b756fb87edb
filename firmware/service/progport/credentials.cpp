#include "service/progport/credentials.h"

#include <cstring>

#include "platform/sysErr.h"

namespace {

struct CredentialSlot {
    uint8_t data[CREDENTIAL_LONGEST];
    uint8_t length;  // 0: free
    CredentialKind kind;
    uint32_t id;
};

constinit struct { CredentialSlot slots[4]; } self{};

// The last free one when none has the id.
CredentialSlot* slotFor(uint32_t id) {
    CredentialSlot* found = nullptr;
    for (CredentialSlot& slot : self.slots) {
        if (slot.length == 0) {
            found = &slot;
        } else if (slot.id == id) {
            return &slot;
        }
    }
    return found;
}

}  // namespace

void cred_Init() { self = {}; }

bool cred_Store(CredentialKind kind, uint32_t id, const void* data, size_t length) {
    if (length == 0 || length > CREDENTIAL_LONGEST) sysErr_FatalStop(length, CREDENTIAL_LONGEST);
    CredentialSlot* slot = slotFor(id);
    if (slot == nullptr) return false;
    *slot = {.length = static_cast<uint8_t>(length), .kind = kind, .id = id};
    memcpy(slot->data, data, length);
    return true;
}

bool cred_AnyAuthKind() {
    for (const CredentialSlot& slot : self.slots) {
        if (slot.length != 0 && (slot.kind == CREDENTIAL_KEY || slot.kind == CREDENTIAL_LOCK)) {
            return true;
        }
    }
    return false;
}

bool cred_FirstKey16(uint32_t* id) {
    *id = 0;
    for (const CredentialSlot& slot : self.slots) {
        if (slot.kind != CREDENTIAL_KEY || slot.length != CREDENTIAL_KEY_SIZE) continue;
        *id = slot.id;
        return true;
    }
    return false;
}

size_t cred_Read(uint32_t id, void* data) {
    const CredentialSlot* slot = slotFor(id);
    if (slot == nullptr || slot->length == 0) sysErr_FatalStop(id);
    memcpy(data, slot->data, slot->length);
    return slot->length;
}
