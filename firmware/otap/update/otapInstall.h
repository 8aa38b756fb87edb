// Writes a received image into the update copy of its region: as it is, unpacked, or patched from
// the running copy. In FS_CLIENT.
#pragma once
#include "otap/update/otapRegions.h"

enum OtapImageKind : uint8_t { OTAP_IMAGE_PLAIN, OTAP_IMAGE_ZLIB, OTAP_IMAGE_PATCH };

struct OtapPayloadDescriptor {  // with which the payload begins
    uint8_t version;            // 0
    uint8_t imageKind;          // OtapImageKind
    uint8_t region;             // OtapRegion
    Be32 baseOffset;            // of the image in the region
};
static_assert(sizeof(OtapPayloadDescriptor) == 7);

// False: the file has none, or one for a region that doesn't exist.
[[nodiscard]] bool otap_ReadDescriptor(OtapOpenFile& file, OtapPayloadDescriptor* descriptor);

// False: it hasn't begun, and done isn't called.
[[nodiscard]] bool otap_StartInstall(const char* name, OtapJobDone done);
