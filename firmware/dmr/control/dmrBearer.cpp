#include "dmr/control/dmrBearer.h"

#include "dmr/data/dataBearer.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osMsg.h"

namespace {

constexpr uint32_t NEXT_TRY_MS = 10'000;
constexpr uint16_t BEARER_KEY = 1;

enum State : uint8_t { UNKNOWN, COMES_UP, UP, DOWN };

void applyWish();

constinit struct {
    uint8_t slot = DATA_BEARER_NO_SLOT;
    bool pending;
    bool wanted;
    State state;
    TimeoutHolder nextTry{.callback = [](TimeoutHolder*) { applyWish(); }};
} self{};

void applyWish() {
    if (self.slot == DATA_BEARER_NO_SLOT || self.pending) return;
    if (self.state == (self.wanted ? UP : DOWN)) return;
    self.state = self.wanted ? COMES_UP : DOWN;
    self.pending = true;
    if (self.wanted) return dataBearer_Up(self.slot);
    dataBearer_Down(self.slot);
}

// An answer may still come when the bearer has been released.
bool isAwaited(uint8_t slot) {
    if (self.pending && slot != self.slot) sysErr_Record(62, slot);
    return self.pending && slot == self.slot;
}

void dmrBearer_OnState(uint8_t slot, bool failed) {
    if (!isAwaited(slot)) return;
    self.pending = false;
    self.state = failed ? DOWN : UP;
    if (failed) return baseLib_TimeoutArm(&self.nextTry, NEXT_TRY_MS);
    applyWish();
}

void dmrBearer_OnRequestDone(uint8_t slot) {
    if (!isAwaited(slot)) return;
    self.pending = false;
    applyWish();
}

constexpr DataBearerClient client{
    .started = [](uint8_t slot, bool failed,
                  uint32_t) { osMsg_Call<dmrBearer_OnState>(TASK_ID_CP, slot, failed); },
    .stopped = [](uint8_t slot) { osMsg_Call<dmrBearer_OnRequestDone>(TASK_ID_CP, slot); },
};

}  // namespace

void dmrBearer_Register() {
    if (self.slot == DATA_BEARER_NO_SLOT)
        self.slot = dataBearer_Open(DATA_BEARER_DMR, &client, BEARER_KEY);
}

void dmrBearer_SetWanted(bool wanted) {
    self.wanted = wanted;
    applyWish();
}

void dmrBearer_Release() {
    if (self.slot == DATA_BEARER_NO_SLOT) return;
    baseLib_TimeoutCancel(&self.nextTry);
    if (self.state != DOWN) dataBearer_Down(self.slot);
    dataBearer_Close(self.slot);
    self.slot = DATA_BEARER_NO_SLOT;
    self.pending = self.wanted = false;
    self.state = DOWN;
}
