// A manifest says which radios an update is for, by their boards and software, and lists its files.
// In FS_CLIENT.
#pragma once
#include "otap/update/otapStore.h"

enum OtapCheckKind : uint8_t { OTAP_CHECK_HARDWARE, OTAP_CHECK_VERSION };

// Each follows its kind and its name in the manifest. A unit is named by its variant.
struct OtapHardwareCheck {  // the board is called name, '_' and a number within these
    Be32 minimum;
    Be32 maximum;
    uint8_t unit;
};
static_assert(sizeof(OtapHardwareCheck) == 9);
struct OtapVersionCheck {  // where the unit has a software of that name, it is this version
    uint8_t major;
    uint8_t minor;
    uint8_t patch;
    Be16 build;
    uint8_t unit;
};
static_assert(sizeof(OtapVersionCheck) == 6);

struct OtapManifestItem {
    uint32_t sufi;
    bool isForThisRadio;
    bool namesOthers;
};
struct OtapManifest {
    bool fitsThisRadio;
    uint8_t count;
    OtapManifestItem* items;  // from osHeap_

    std::span<const OtapManifestItem> files() const { return {items, count}; }
};
// Of a received one. False, with an empty one: it is missing, or can't be read.
bool otap_ReadManifest(uint32_t sufi, OtapManifest* manifest);
void otap_FreeManifest(OtapManifest* manifest);

enum OtapVerdict : uint32_t { OTAP_MANIFEST_PASSES, OTAP_FILE_PROBLEMS, OTAP_SYSTEM_CHECK_FAILED };
OtapVerdict otap_VerifyManifest(uint32_t sufi, bool checkFiles);
bool otap_ManifestIsValid(uint32_t sufi);

// As it was received, or else what is kept of it after its installation.
OtapPath otap_PathOfListedFile(uint32_t sufi);

// The manifest cut down to this radio's files of one format. False: one of its files is no good.
[[nodiscard]] bool otap_BuildPatchList(uint32_t manifest, OtapFileFormat format,
                                       OtapManifest* list);
