// A new image from the running one and a patch "BZDIFF40": three zlib streams, of which the first
// says how many bytes to add to old ones from the second, how many to take from the third as they
// are, and where to go on in the old image. In FS_CLIENT.
#pragma once
#include "otap/update/otapRegions.h"

constexpr uint32_t OTAP_INSTALL_STEP = 128;  // bytes
constexpr char OTAP_INSTALL_PROGRESS[] = "ru/t/patch_state";

enum OtapInstallResult : uint32_t {
    OTAP_INSTALLED,
    OTAP_PATCH_DAMAGED,
    OTAP_EXTRA_NOT_WRITTEN = 3,
    OTAP_STREAM_DAMAGED,
    OTAP_NOT_WRITTEN = 6,
    OTAP_PROGRESS_NOT_STORED = 8,
    OTAP_NO_STREAM,
};

struct OtapInstallRequest {
    uint32_t start;  // of the data in the file
    uint32_t end;
    FsFileRecord* file;
    OtapRegion region;
    uint32_t baseOffset;
    void (*finished)(OtapInstallResult result);
};
// False: that isn't inside the region, or the chip has failed.
[[nodiscard]] bool otap_WriteImage(const OtapInstallRequest& request, uint32_t offset,
                                   std::span<const uint8_t> bytes);

void otap_StartPatch(OtapInstallRequest request);

// What lies packed between two places of a file. Null: three streams are open.
struct OtapZStream;
OtapZStream* otap_OpenZStream(FsFileRecord* file, uint32_t start, uint32_t end);
// Fills the bytes unless the stream ends before. False: it is damaged, or cut short.
[[nodiscard]] bool otap_ReadZStream(OtapZStream* stream, std::span<uint8_t> bytes,
                                    uint32_t* length);
void otap_CloseZStream(OtapZStream** stream);
