// The files of over-the-air programming, all under "ru/": their names, and how they are read,
// written and deleted. A file is known by its number, the SUFI. In FS_CLIENT, unless said; what
// waits may also be called by PERS.
#pragma once
#include <span>

#include "otap/update/otapFile.h"
#include "storage/files/flashFs.h"

struct OtapPath {
    char text[FS_LONGEST_NAME + 1];
    operator const char*() const { return text; }
};
constexpr char OTAP_DIRECTORY[] = "ru/";
constexpr char OTAP_TEMP_DIRECTORY[] = "ru/t/";
constexpr char OTAP_DISCOVERY_FILE[] = "ru/disco";

OtapPath otap_TempPartPath(uint32_t sufi);  // while its blocks arrive,
OtapPath otap_TempMapPath(uint32_t sufi);   // which of them have,
OtapPath otap_TempDatPath(uint32_t sufi);   // once it is whole and checked,
OtapPath otap_CommitPath(uint32_t sufi);    // and what is kept of it after its installation
OtapPath otap_BackupPath(uint8_t database);
OtapPath otap_UpdateStatePath(const char* name);
OtapPath otap_LogPath(const char* name);
uint32_t otap_SufiFromTempPath(const char* name);  // OTAP_NO_SUFI: it is no such name

// A file with a header, open for as long as this lives, at the first byte of its payload.
struct OtapOpenFile {
    explicit OtapOpenFile(const char* name);
    ~OtapOpenFile();
    OtapOpenFile(const OtapOpenFile&) = delete;
    OtapOpenFile& operator=(const OtapOpenFile&) = delete;

    // Nothing behind the payload is signed, so nothing there is read.
    [[nodiscard]] bool read(void* out, uint32_t length);
    uint32_t left() const { return end - flashFs_HandleValue(file); }

    FsFileRecord* file = nullptr;      // null: there is none
    OtapFileHeader* header = nullptr;  // null: it is no good
    uint32_t end = 0;                  // of the payload
};

// --- These wait for the file system.

[[nodiscard]] FsStatus otap_CreateFile(FsFileRecord** file, const char* name);  // or empties it
[[nodiscard]] FsStatus otap_OpenOrCreateFile(FsFileRecord** file, const char* name);
[[nodiscard]] FsStatus otap_WriteFileSync(FsFileRecord* file, const void* data, uint32_t length);
FsStatus otap_DeleteFileSync(const char* name);

// A file that holds one record. False, and nothing is read: it has another size, or is missing.
[[nodiscard]] bool otap_ReadRecordFile(const char* name, void* record, uint32_t size);
[[nodiscard]] bool otap_WriteRecordFile(const char* name, const void* record, uint32_t size);

bool otap_HasRoomFor(uint32_t blocks);
bool otap_CouldHold(uint32_t size);  // a file of an update, once those of the last one have gone

void otap_DeleteBackups();
void otap_ClearStore();  // backups and what is kept of installed files
void otap_DeleteReceived();

// --- These don't. They keep their own copies of names and data; done runs in FS_CLIENT.

using OtapFileDone = void (*)(bool failed, uint32_t argument);
void otap_WriteFileAsync(const char* name, uint32_t offset, const void* data, uint32_t length,
                         OtapFileDone done, uint32_t argument = 0);
void otap_RenameFileAsync(const char* name, const char* newName, OtapFileDone done,
                          uint32_t argument);
void otap_DeleteFileAsync(const char* name, OtapFileDone done = nullptr);

// Long jobs end with this, in FS_CLIENT.
using OtapJobDone = void (*)(bool ok);

// Replaces an installed file by its header and so much of its payload. False: it hasn't begun.
[[nodiscard]] bool otap_WriteCommitRecord(uint32_t sufi, uint32_t length, OtapJobDone done);

// Calls visit with the name of each file that begins with the prefix.
template <class Visit>
void otap_ForEachFile(const char* prefix, Visit visit) {
    FsListing listing;
    flashFs_ListBegin(&listing, prefix);
    for (FsListedFile file; flashFs_ListNext(&listing, &file);) visit(file.name);
    flashFs_ReleaseHandle(&listing);
}
