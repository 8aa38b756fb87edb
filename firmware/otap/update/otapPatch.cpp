#include "otap/update/otapPatch.h"

#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "otap/update/otapProgress.h"
#include "platform/osHeap.h"

struct OtapZStream {
    z_stream zlib;
    FsFileRecord* file;
    uint32_t offset;
    uint32_t end;
    bool hasEnded;
    uint8_t input[OTAP_INSTALL_STEP];
};

namespace {

constexpr char MAGIC[8] = {'B', 'Z', 'D', 'I', 'F', 'F', '4', '0'};

struct PatchNumber {  // sign and magnitude
    Le32 low;
    Le32 high;

    // Of no image: every check refuses it.
    static constexpr int64_t TOO_LARGE = int64_t{1} << 40;
    operator int64_t() const {
        constexpr uint32_t SIGN = 1u << 31;
        const int64_t magnitude = (high & ~SIGN) != 0 ? TOO_LARGE : int64_t{low};
        return high & SIGN ? -magnitude : magnitude;
    }
};

struct PatchHeader {
    char magic[sizeof MAGIC];
    PatchNumber controlLength;
    PatchNumber diffLength;
    PatchNumber newSize;
};
static_assert(sizeof(PatchHeader) == 32);

struct Triple {
    PatchNumber diff;
    PatchNumber extra;
    PatchNumber seek;
};

enum Stream { CONTROL, DIFF, EXTRA, STREAMS };

constinit struct {
    OtapInstallRequest request;
    OtapZStream* streams[STREAMS];
    int64_t newSize;
    int64_t newPosition;
    int64_t oldPosition;
    int64_t diffLeft;  // of the triple
    int64_t extraLeft;
    int64_t seek;

    uint32_t steps;  // since this start; those that were done before it only read
    Be32 stepsDone;
} self{};

void otap_PatchFinished(OtapInstallResult result) {
    for (OtapZStream*& stream : self.streams) {
        if (stream) otap_CloseZStream(&stream);
    }
    self.request.finished(result);
}

bool readAll(Stream stream, std::span<uint8_t> bytes) {
    uint32_t length;
    return otap_ReadZStream(self.streams[stream], bytes, &length) && length == bytes.size();
}

bool nextTriple() {
    Triple triple;
    if (!readAll(CONTROL, {reinterpret_cast<uint8_t*>(&triple), sizeof triple})) return false;
    self.oldPosition += std::exchange(self.seek, triple.seek);
    self.diffLeft = triple.diff;
    self.extraLeft = triple.extra;
    return self.diffLeft >= 0 && self.extraLeft >= 0 &&
           self.diffLeft + self.extraLeft <= self.newSize - self.newPosition &&
           std::abs(self.oldPosition) < PatchNumber::TOO_LARGE;
}

bool isReplayed() { return self.steps < self.stepsDone; }

bool write(std::span<const uint8_t> bytes) {
    const auto offset = static_cast<uint32_t>(self.newPosition);
    self.newPosition += static_cast<int64_t>(bytes.size());
    return isReplayed() || otap_WriteImage(self.request, offset, bytes);
}

bool addOldBytes(std::span<uint8_t> bytes) {
    const int64_t offset = self.request.baseOffset + self.oldPosition;
    uint8_t old[OTAP_INSTALL_STEP];
    if (offset < 0 || offset > UINT32_MAX ||
        !otap_RegionRead(OTAP_RUNNING_COPY, self.request.region, static_cast<uint32_t>(offset), old,
                         static_cast<uint32_t>(bytes.size()))) {
        return false;
    }
    for (size_t i = 0; i < bytes.size(); i++) bytes[i] += old[i];
    return true;
}

OtapInstallResult patchSome() {
    if (self.diffLeft == 0 && self.extraLeft == 0 && !nextTriple()) return OTAP_PATCH_DAMAGED;
    const bool isDiff = self.diffLeft != 0;
    int64_t& left = isDiff ? self.diffLeft : self.extraLeft;
    uint8_t room[OTAP_INSTALL_STEP];
    const std::span<uint8_t> bytes(room, static_cast<size_t>(std::min<int64_t>(left, sizeof room)));
    if (bytes.empty()) return OTAP_INSTALLED;
    if (!readAll(isDiff ? DIFF : EXTRA, bytes)) return OTAP_PATCH_DAMAGED;
    left -= static_cast<int64_t>(bytes.size());
    if (!isDiff) return write(bytes) ? OTAP_INSTALLED : OTAP_EXTRA_NOT_WRITTEN;
    if (!isReplayed() && !addOldBytes(bytes)) return OTAP_PATCH_DAMAGED;
    self.oldPosition += static_cast<int64_t>(bytes.size());
    return write(bytes) ? OTAP_INSTALLED : OTAP_PATCH_DAMAGED;
}

void otap_PatchStep(bool stored) {
    if (!stored) return otap_PatchFinished(OTAP_PROGRESS_NOT_STORED);
    if (self.newPosition == self.newSize) return otap_PatchFinished(OTAP_INSTALLED);
    if (const OtapInstallResult failure = patchSome()) return otap_PatchFinished(failure);
    self.steps++;
    if (self.steps > self.stepsDone) self.stepsDone = self.steps;
    otap_StateFileStore(&self.stepsDone, sizeof self.stepsDone, otap_PatchStep);
}

OtapInstallResult openStreams() {
    const OtapInstallRequest& request = self.request;
    PatchHeader header;
    if (request.end - request.start < sizeof header) return OTAP_PATCH_DAMAGED;
    flashFs_Read(request.file, request.start, sizeof header, &header);
    const int64_t control = int64_t{request.start} + int64_t{sizeof header};
    const int64_t diff = control + header.controlLength;
    const int64_t bounds[STREAMS + 1] = {control, diff, diff + header.diffLength, request.end};
    self.newSize = header.newSize;
    if (memcmp(header.magic, MAGIC, sizeof MAGIC) != 0 || !std::ranges::is_sorted(bounds) ||
        self.newSize < 0 || self.newSize > otap_RegionSize(request.region)) {
        return OTAP_PATCH_DAMAGED;
    }
    for (int i = 0; i < STREAMS; i++) {
        self.streams[i] = otap_OpenZStream(request.file, static_cast<uint32_t>(bounds[i]),
                                           static_cast<uint32_t>(bounds[i + 1]));
        if (!self.streams[i]) return OTAP_NO_STREAM;
    }
    return OTAP_INSTALLED;
}

}  // namespace

bool otap_WriteImage(const OtapInstallRequest& request, uint32_t offset,
                     std::span<const uint8_t> bytes) {
    return offset <= UINT32_MAX - request.baseOffset &&
           otap_RegionWrite(request.region, request.baseOffset + offset, bytes.data(),
                            static_cast<uint32_t>(bytes.size()));
}

void otap_StartPatch(OtapInstallRequest request) {
    self = {.request = request};
    if (const OtapInstallResult failure = openStreams()) return otap_PatchFinished(failure);
    otap_PatchStep(
        otap_StateFileOpen(OTAP_INSTALL_PROGRESS, &self.stepsDone, sizeof self.stepsDone));
}

OtapZStream* otap_OpenZStream(FsFileRecord* file, uint32_t start, uint32_t end) {
    auto* stream = osHeap_New<OtapZStream>();
    stream->zlib.zalloc = osHeap_ZlibAlloc;
    stream->zlib.zfree = osHeap_ZlibFree;
    stream->file = file;
    stream->offset = start;
    stream->end = end;
    if (inflateInit(&stream->zlib) == Z_OK) return stream;
    osHeap_Free(stream);
    return nullptr;
}

bool otap_ReadZStream(OtapZStream* stream, std::span<uint8_t> bytes, uint32_t* length) {
    z_stream& zlib = stream->zlib;
    zlib.next_out = bytes.data();
    zlib.avail_out = static_cast<uInt>(bytes.size());
    int status = Z_OK;
    while (status == Z_OK && zlib.avail_out != 0 && !stream->hasEnded) {
        if (zlib.avail_in == 0 && stream->offset != stream->end) {
            zlib.next_in = stream->input;
            zlib.avail_in = std::min<uint32_t>(sizeof stream->input, stream->end - stream->offset);
            flashFs_Read(stream->file, stream->offset, zlib.avail_in, stream->input);
            stream->offset += zlib.avail_in;
        }
        status = inflate(&zlib, Z_NO_FLUSH);
        stream->hasEnded = status == Z_STREAM_END;
    }
    *length = static_cast<uint32_t>(bytes.size()) - zlib.avail_out;
    return status == Z_OK || status == Z_STREAM_END;
}

void otap_CloseZStream(OtapZStream** stream) {
    inflateEnd(&(*stream)->zlib);
    osHeap_Free(std::exchange(*stream, nullptr));
}
