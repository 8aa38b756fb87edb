#include "dmr/data/dataBearer.h"

#include <algorithm>

#include "dmr/data/dmrIp.h"
#include "platform/sysErr.h"

namespace {

constexpr const DataBearerOps* kinds[] = {&dmrData_BearerOps};

constinit struct {
    const DataBearerOps* slots[2];  // null: free
} self{};

const DataBearerOps& opsOf(uint8_t slot) {
    if (slot >= std::size(self.slots) || !self.slots[slot]) sysErr_FatalStop(slot);
    return *self.slots[slot];
}

}  // namespace

uint8_t dataBearer_Open(DataBearerKind kind, const DataBearerClient* client, uint16_t key) {
    const auto slot = static_cast<uint8_t>(std::ranges::find(self.slots, nullptr) - self.slots);
    if (slot == std::size(self.slots) || kind >= std::size(kinds)) sysErr_FatalStop(slot, kind);
    self.slots[slot] = kinds[kind];
    if (!opsOf(slot).open(slot, client, key)) sysErr_FatalStop(slot, key);
    return slot;
}

void dataBearer_Close(uint8_t slot) {
    opsOf(slot).close();
    self.slots[slot] = nullptr;
}

void dataBearer_Up(uint8_t slot) { opsOf(slot).up(); }
void dataBearer_Down(uint8_t slot) { opsOf(slot).down(); }
