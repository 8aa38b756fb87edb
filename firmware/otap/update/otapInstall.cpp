#include "otap/update/otapInstall.h"

#include <algorithm>
#include <utility>

#include "otap/transfer/otapSteps.h"
#include "otap/update/otapPatch.h"
#include "otap/update/otapProgress.h"
#include "platform/sysErr.h"

namespace {

enum Error : int { ERROR_REFUSED = 1, ERROR_FAILED };

constinit struct {
    OtapJobDone done;  // null: nothing is being installed
    OtapInstallRequest request;
    OtapZStream* packed;  // null: the image is plain
    uint32_t produced;    // bytes of the image since this start
    Be32 written;         // also before it
} self{};

void otap_InstallFinished(OtapInstallResult result) {
    if (result != OTAP_INSTALLED) sysErr_Record(ERROR_FAILED, result);
    if (self.packed) otap_CloseZStream(&self.packed);
    otap_StateFileClose();
    flashFs_FreeHandleBuffer(&self.request.file);
    std::exchange(self.done, nullptr)(result == OTAP_INSTALLED);
}

// Gives how many bytes there are; fewer than fit only at the end.
bool produce(std::span<uint8_t> bytes, uint32_t* length) {
    if (self.packed) return otap_ReadZStream(self.packed, bytes, length);
    const OtapInstallRequest& request = self.request;
    const uint32_t offset = request.start + self.produced;
    *length = std::min(static_cast<uint32_t>(bytes.size()), request.end - offset);
    if (*length != 0) flashFs_Read(request.file, offset, *length, bytes.data());
    return true;
}

void copyStep(bool stored) {
    if (!stored) return otap_InstallFinished(OTAP_PROGRESS_NOT_STORED);
    uint8_t bytes[OTAP_INSTALL_STEP];
    uint32_t length;
    if (!produce(bytes, &length)) return otap_InstallFinished(OTAP_STREAM_DAMAGED);
    const uint32_t offset = std::exchange(self.produced, self.produced + length);
    if (self.produced > self.written) {
        if (!otap_WriteImage(self.request, offset, {bytes, length})) {
            return otap_InstallFinished(OTAP_NOT_WRITTEN);
        }
        self.written = self.produced;
    }
    if (length < sizeof bytes) return otap_InstallFinished(OTAP_INSTALLED);
    otap_StateFileStore(&self.written, sizeof self.written, copyStep);
}

void startCopy(bool isPacked) {
    const OtapInstallRequest& request = self.request;
    self.produced = 0;
    self.written = 0;
    if (isPacked) {
        self.packed = otap_OpenZStream(request.file, request.start, request.end);
        if (!self.packed) return otap_InstallFinished(OTAP_STREAM_DAMAGED);
    }
    const bool keepsProgress =
        otap_StateFileOpen(OTAP_INSTALL_PROGRESS, &self.written, sizeof self.written);
    if (!isPacked && self.written > request.end - request.start) self.written = 0;
    if (!isPacked) self.produced = self.written;
    copyStep(keepsProgress);
}

}  // namespace

bool otap_ReadDescriptor(OtapOpenFile& file, OtapPayloadDescriptor* descriptor) {
    return file.header && file.header->format == OTAP_FILE_INSTALLABLE &&
           file.read(descriptor, sizeof *descriptor) && descriptor->version == 0 &&
           descriptor->region < OTAP_REGIONS;
}

bool otap_StartInstall(const char* name, OtapJobDone done) {
    OtapOpenFile file(name);
    OtapPayloadDescriptor descriptor;
    if (self.done || !otap_ReadDescriptor(file, &descriptor) ||
        descriptor.imageKind > OTAP_IMAGE_PATCH) {
        sysErr_Record(ERROR_REFUSED);
        return false;
    }
    self.done = done;
    self.request = {.start = flashFs_HandleValue(file.file),
                    .end = file.end,
                    .file = std::exchange(file.file, nullptr),
                    .region = static_cast<OtapRegion>(descriptor.region),
                    .baseOffset = descriptor.baseOffset,
                    .finished = otap_InstallFinished};
    if (descriptor.imageKind == OTAP_IMAGE_PATCH) {
        otap_Post<otap_StartPatch>(self.request);
    } else {
        otap_Post<startCopy>(descriptor.imageKind == OTAP_IMAGE_ZLIB);
    }
    return true;
}
