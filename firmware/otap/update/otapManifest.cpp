#include "otap/update/otapManifest.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "hal/board/boardId.h"
#include "otap/transfer/otapLog.h"
#include "platform/osHeap.h"
#include "platform/osVersion.h"

namespace {

struct Name {
    char text[UINT8_MAX + 1];
};

template <class... Values>
bool fail(const char* format, Values... values) {
    otap_Log(OTAP_LOG_ALL, format, values...);
    return false;
}
bool fail(const char* text) { return fail("%s", text); }

bool fits(const char* name, const OtapHardwareCheck& check) {
    const char* board = baseLib_UnitTableReady() ? baseLib_UnitBoardName(check.unit) : nullptr;
    if (!board || board[0] == '\0') return fail("Verify: HWID Check Failed");
    const auto length = static_cast<unsigned>(strlen(name));
    const auto boardLength = static_cast<unsigned>(strlen(board));
    if (length >= boardLength)
        return fail("Verify: strlen was too big %u (%u)", length, boardLength);
    if (strncmp(board, name, length) != 0) {
        return fail("Verify: HWID Comparison Failed %s (%s)", name, board);
    }
    if (board[length] != '_') return fail("Verify: Couldn't find '_' in %s", board + length);
    const unsigned long revision = strtoul(board + length + 1, nullptr, 10);
    return (revision >= check.minimum && revision <= check.maximum) ||
           fail("Verify: Version check failed");
}

bool fits(const char* name, const OtapVersionCheck& check) {
    const char* version = baseLib_UnitTableReady() ? baseLib_UnitVersion(check.unit) : nullptr;
    const size_t length = strlen(name);
    if (!version || strncmp(version, name, length) != 0) return true;
    char number[32];
    snprintf(number, sizeof number, "_%u.%02u.%02u.%04u", check.major, check.minor, check.patch,
             unsigned{check.build});
    return strcmp(version + length, number) == 0 || fail("Verify: File Version Check Failed");
}

// --- Reading. False: the payload ends too soon, or holds what no manifest does.

template <class Check>
bool readCheck(OtapOpenFile& file, const Name& name, OtapManifest* manifest) {
    Check check;
    if (!file.read(&check, sizeof check)) return false;
    manifest->fitsThisRadio = manifest->fitsThisRadio && fits(name.text, check);
    return true;
}

bool readEntry(OtapOpenFile& file, OtapManifest* manifest) {
    struct {
        uint8_t checkKind;
        uint8_t nameLength;
    } head;
    Name name{};
    if (!file.read(&head, sizeof head) || !file.read(name.text, head.nameLength)) return false;
    if (head.checkKind == OTAP_CHECK_HARDWARE)
        return readCheck<OtapHardwareCheck>(file, name, manifest);
    return head.checkKind == OTAP_CHECK_VERSION &&
           readCheck<OtapVersionCheck>(file, name, manifest);
}

bool readItem(OtapOpenFile& file, OtapManifestItem* item) {
    struct {
        Be32 sufi;
        uint8_t count;  // of the units that it is for; 0: for all
    } head;
    uint8_t units[UINT8_MAX];
    if (!file.read(&head, sizeof head) || !file.read(units, head.count)) return false;
    const auto own = std::count(units, units + head.count, hal_UnitVariant());
    *item = {head.sufi, head.count == 0 || own != 0, own != head.count};
    return true;
}

bool read(OtapOpenFile& file, OtapManifest* manifest) {
    struct {
        uint8_t version;
        uint8_t entries;
    } head;
    if (!file.header || file.header->format != OTAP_FILE_MANIFEST) return false;
    if (!file.read(&head, sizeof head) || head.version != 0) return false;
    for (unsigned i = 0; i < head.entries; i++) {
        if (!readEntry(file, manifest)) return false;
    }
    if (!file.read(&manifest->count, sizeof manifest->count)) return false;
    if (manifest->count == 0) return true;
    manifest->items =
        static_cast<OtapManifestItem*>(osHeap_Calloc(manifest->count, sizeof(OtapManifestItem)));
    return std::all_of(manifest->items, manifest->items + manifest->count,
                       [&file](OtapManifestItem& item) { return readItem(file, &item); });
}

OtapVerdict verdictOnFiles(const OtapManifest& manifest) {
    for (const OtapManifestItem& item : manifest.files()) {
        if (!flashFs_Exists(otap_PathOfListedFile(item.sufi))) return OTAP_FILE_PROBLEMS;
        if (item.namesOthers) return OTAP_SYSTEM_CHECK_FAILED;
    }
    return OTAP_MANIFEST_PASSES;
}

}  // namespace

bool otap_ReadManifest(uint32_t sufi, OtapManifest* manifest) {
    *manifest = {.fitsThisRadio = true};
    OtapOpenFile file(otap_TempDatPath(sufi));
    if (read(file, manifest)) return true;
    otap_FreeManifest(manifest);
    return false;
}

void otap_FreeManifest(OtapManifest* manifest) {
    if (manifest->items) osHeap_Free(manifest->items);
    *manifest = {};
}

OtapVerdict otap_VerifyManifest(uint32_t sufi, bool checkFiles) {
    OtapManifest manifest;
    if (!otap_ReadManifest(sufi, &manifest)) return OTAP_FILE_PROBLEMS;
    OtapVerdict verdict = OTAP_MANIFEST_PASSES;
    if (!manifest.fitsThisRadio) {
        otap_Log(OTAP_LOG_ALL, "Verify: Manifest Checks Failed!");
        verdict = OTAP_SYSTEM_CHECK_FAILED;
    } else if (checkFiles) {
        verdict = verdictOnFiles(manifest);
    }
    otap_FreeManifest(&manifest);
    return verdict;
}

bool otap_ManifestIsValid(uint32_t sufi) {
    return otap_VerifyManifest(sufi, false) == OTAP_MANIFEST_PASSES;
}

OtapPath otap_PathOfListedFile(uint32_t sufi) {
    const OtapPath received = otap_TempDatPath(sufi);
    return flashFs_Exists(received) ? received : otap_CommitPath(sufi);
}

bool otap_BuildPatchList(uint32_t manifest, OtapFileFormat format, OtapManifest* list) {
    otap_Log(OTAP_LOG_ALL, "PatchList: Reading %s for sufis", otap_TempDatPath(manifest).text);
    if (!otap_ReadManifest(manifest, list)) return false;
    uint8_t kept = 0;
    for (const OtapManifestItem item : list->files()) {
        otap_Log(OTAP_LOG_ALL, "PatchList: checking SUFI %08X for network ID %u", item.sufi,
                 hal_UnitVariant());
        if (!item.isForThisRadio) continue;
        const OtapPath path = otap_PathOfListedFile(item.sufi);
        otap_Log(OTAP_LOG_ALL, "PatchList: Adding %s to patch list", path.text);
        const OtapOpenFile file(path);
        if (!file.header || file.header->format == OTAP_FILE_MANIFEST) {
            otap_Log(OTAP_LOG_ALL, "PatchList: Couldn't add %s to patch list", path.text);
            otap_FreeManifest(list);
            return false;
        }
        if (file.header->format == format) list->items[kept++] = item;
    }
    list->count = kept;
    return true;
}
