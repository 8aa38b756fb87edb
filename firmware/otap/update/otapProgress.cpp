#include "otap/update/otapProgress.h"

#include <utility>

#include "otap/transfer/otapSteps.h"
#include "platform/osClock.h"
#include "platform/sysErr.h"

namespace {

constexpr uint64_t BETWEEN_STORES_MS = 10'000;
constexpr int ERROR_NOT_STORED = 1;

constinit struct {
    const char* path;  // null: no job runs
    uint64_t storedMs;
    OtapJobDone stored;
} self{};

void goOn(bool failed, uint32_t) {
    if (failed) sysErr_Record(ERROR_NOT_STORED);
    self.stored(!failed);
}

}  // namespace

bool otap_StateFileOpen(const char* path, void* record, uint32_t size) {
    if (self.path) sysErr_FatalStop();
    if (!otap_ReadRecordFile(path, record, size) && !otap_WriteRecordFile(path, record, size)) {
        return false;
    }
    self = {.path = path, .storedMs = osClock_Milliseconds()};
    return true;
}

void otap_StateFileStore(const void* record, uint32_t size, OtapJobDone stored) {
    if (!self.path) sysErr_FatalStop();
    self.stored = stored;
    const uint64_t now = osClock_Milliseconds();
    if (now - self.storedMs < BETWEEN_STORES_MS) return otap_Post<goOn>(false, 0u);
    self.storedMs = now;
    otap_WriteFileAsync(self.path, 0, record, size, goOn);
}

void otap_StateFileClose() {
    if (self.path) otap_DeleteFileSync(std::exchange(self.path, nullptr));
}
