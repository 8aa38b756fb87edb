#include "otap/update/otapStore.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "otap/transfer/otapSteps.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/kernel.h"
#include "platform/osHeap.h"
#include "storage/config/persStore.h"
#include "storage/files/fsVolume.h"

namespace {

constexpr char COMMIT_DIRECTORY[] = "ru/c/";
constexpr char BACKUP_DIRECTORY[] = "ru/b/";
constexpr const char* updateDirectories[] = {OTAP_TEMP_DIRECTORY, COMMIT_DIRECTORY,
                                             BACKUP_DIRECTORY};

// For the manifest, the map of a file that arrives, and what is noted meanwhile.
constexpr uint32_t SPARE_BLOCKS = 24;

constinit struct {
    uint32_t committing = OTAP_NO_SUFI;
    OtapJobDone committed;
} self{};

template <class Value>
OtapPath pathOf(const char* format, Value value) {
    OtapPath path;
    snprintf(path.text, sizeof path.text, format, value);
    return path;
}

const FsQuotaRow& quota() { return *flashFs_QuotaRow(0); }  // of this directory

// --- Requests that are waited for

struct Awaited : FsRequest {
    KernelSemaphore answered;
    FsStatus status;
    FsFileRecord* created;
};

FsStatus await(void (*post)(FsRequest*), const FsRequest& request,
               FsFileRecord** created = nullptr) {
    Awaited awaited{request};
    cyg_semaphore_init(&awaited.answered, 0);
    awaited.done = [](FsStatus status, FsFileRecord* file, FsRequest* done) {
        auto* waiting = static_cast<Awaited*>(done);
        waiting->status = status;
        waiting->created = file;
        cyg_semaphore_post(&waiting->answered);
    };
    post(&awaited);
    cyg_semaphore_wait(&awaited.answered);
    if (created) *created = awaited.created;
    return awaited.status;
}

// --- And those that aren't. Their data follow them in the same block.

struct Background : FsRequest {
    OtapPath names[2];
    OtapFileDone finished;
    uint32_t argument;
};

void tell(OtapFileDone finished, bool failed, uint32_t argument) { finished(failed, argument); }

void finish(FsStatus status, FsFileRecord*, FsRequest* done) {
    auto* request = static_cast<Background*>(done);
    if (request->finished) otap_Post<tell>(request->finished, status != FS_DONE, request->argument);
    if (request->file) flashFs_FreeHandleBuffer(&request->file);
    osHeap_Free(request);
}

Background* newRequest(const char* name, OtapFileDone done, uint32_t argument, size_t room = 0) {
    auto* request = static_cast<Background*>(osHeap_Calloc(1, sizeof(Background) + room));
    baseLib_Strlcpy(request->names[0].text, name, sizeof(OtapPath));
    request->name = request->names[0];
    request->done = finish;
    request->finished = done;
    request->argument = argument;
    return request;
}

void deleteAll(const char* directory) {
    otap_ForEachFile(directory, [](const char* name) { otap_DeleteFileAsync(name); });
}

// --- What is kept of an installed file

void endCommit(bool failed, uint32_t) {
    self.committing = OTAP_NO_SUFI;
    self.committed(!failed);
}

void onCommitWritten(bool failed, uint32_t sufi) {
    if (failed) return endCommit(true, sufi);
    otap_DeleteFileAsync(otap_TempDatPath(sufi), endCommit);
}

bool startCommit(uint32_t sufi, uint32_t length) {
    OtapOpenFile received(otap_TempDatPath(sufi));
    FsFileRecord* record;
    if (!received.header || received.left() < length ||
        otap_OpenOrCreateFile(&record, otap_CommitPath(sufi)) != FS_DONE) {
        return false;
    }
    flashFs_FreeHandleBuffer(&record);
    received.header->payloadLength = length;
    received.header->payloadCrc = 0;
    const auto headerSize = static_cast<uint32_t>(otap_FileHeaderSize(*received.header));
    auto* bytes = static_cast<uint8_t*>(osHeap_Alloc(headerSize + length));
    otap_WriteFileHeader(*received.header, {bytes, headerSize});
    flashFs_Read(received.file, FS_AT_POSITION, length, bytes + headerSize);
    otap_WriteFileAsync(otap_CommitPath(sufi), 0, bytes, headerSize + length, onCommitWritten,
                        sufi);
    osHeap_Free(bytes);
    return true;
}

}  // namespace

OtapPath otap_TempPartPath(uint32_t sufi) { return pathOf("ru/t/%08X.prt", sufi); }
OtapPath otap_TempMapPath(uint32_t sufi) { return pathOf("ru/t/%08X.map", sufi); }
OtapPath otap_TempDatPath(uint32_t sufi) { return pathOf("ru/t/%08X.dat", sufi); }
OtapPath otap_CommitPath(uint32_t sufi) { return pathOf("ru/c/%08X.dat", sufi); }
OtapPath otap_BackupPath(uint8_t database) { return pathOf("ru/b/%02X", database); }
OtapPath otap_UpdateStatePath(const char* name) { return pathOf("ru/u/%s", name); }
OtapPath otap_LogPath(const char* name) { return pathOf("ru/l/%s", name); }

uint32_t otap_SufiFromTempPath(const char* name) {
    constexpr size_t DIRECTORY = sizeof OTAP_TEMP_DIRECTORY - 1;
    if (strncmp(name, OTAP_TEMP_DIRECTORY, DIRECTORY) != 0) return OTAP_NO_SUFI;
    char* end;
    const unsigned long sufi = strtoul(name + DIRECTORY, &end, 16);
    return end != name + DIRECTORY && *end == '.' ? static_cast<uint32_t>(sufi) : OTAP_NO_SUFI;
}

OtapOpenFile::OtapOpenFile(const char* name) {
    if (flashFs_Open(&file, name) != 0) return;
    header = otap_ParseFileHeader(file);
    end = flashFs_HandleValue(file) + (header ? header->payloadLength : 0);
}

OtapOpenFile::~OtapOpenFile() {
    if (header) otap_FreeFileHeader(header);
    if (file) flashFs_FreeHandleBuffer(&file);
}

bool OtapOpenFile::read(void* out, uint32_t length) {
    return header && length <= left() && (length == 0 || otap_ReadFile(file, out, length));
}

FsStatus otap_CreateFile(FsFileRecord** file, const char* name) {
    return await(flashFs_RequestAllocate, {.name = name}, file);
}

FsStatus otap_OpenOrCreateFile(FsFileRecord** file, const char* name) {
    return flashFs_Open(file, name) == 0 ? FS_DONE : otap_CreateFile(file, name);
}

FsStatus otap_WriteFileSync(FsFileRecord* file, const void* data, uint32_t length) {
    return await(flashFs_RequestCode1,
                 {.file = file, .offset = FS_AT_POSITION, .length = length, .data = data});
}

FsStatus otap_DeleteFileSync(const char* name) {
    return await(flashFs_RequestDelete, {.name = name});
}

bool otap_ReadRecordFile(const char* name, void* record, uint32_t size) {
    FsFileRecord* file;
    if (!flashFs_Exists(name) || flashFs_Open(&file, name) != 0) return false;
    const bool isWhole = flashFs_Size(file) == size;
    if (isWhole) flashFs_Read(file, 0, size, record);
    flashFs_FreeHandleBuffer(&file);
    return isWhole;
}

bool otap_WriteRecordFile(const char* name, const void* record, uint32_t size) {
    FsFileRecord* file;
    if (otap_OpenOrCreateFile(&file, name) != FS_DONE) return false;
    if (flashFs_Size(file) > size) {  // with its tail it would never be read
        flashFs_FreeHandleBuffer(&file);
        if (otap_CreateFile(&file, name) != FS_DONE) return false;
    }
    const FsStatus status = otap_WriteFileSync(file, record, size);
    flashFs_FreeHandleBuffer(&file);
    return status == FS_DONE;
}

bool otap_HasRoomFor(uint32_t blocks) {
    FsStatistics volume;
    flashFs_Statistics(&volume);
    return quota().used + blocks + SPARE_BLOCKS <= quota().limit &&
           blocks + SPARE_BLOCKS <= volume.freeBlocks;
}

bool otap_CouldHold(uint32_t size) {
    uint32_t blocks = flashFs_BlocksForSize(size) + SPARE_BLOCKS;
    FsListing listing;
    flashFs_ListBegin(&listing, OTAP_DIRECTORY);
    for (FsListedFile file; flashFs_ListNext(&listing, &file);) {
        const bool stays = std::ranges::none_of(updateDirectories, [&file](const char* directory) {
            return strncmp(file.name, directory, strlen(directory)) == 0;
        });
        if (stays) blocks += flashFs_BlocksForSize(file.size);
    }
    flashFs_ReleaseHandle(&listing);
    return blocks <= quota().limit;
}

void otap_DeleteBackups() {
    if (persStore_HasItem(PERS_ITEM_FORMER_DMR_KEYS) && persStore_BeginWrite()) {
        persStore_InvalidateItem(PERS_ITEM_FORMER_DMR_KEYS);
        persStore_InvalidateItem(PERS_ITEM_FORMER_DMR_KEYS_IN_USE);
        persStore_EndSecretWrite();
    }
    const OtapPath mark = otap_UpdateStatePath("backup");
    if (flashFs_Exists(mark)) otap_DeleteFileSync(mark);
    // A listing holds on to the volume as it was, so none stays open while flash is waited for.
    for (bool deleted = true; deleted;) {
        OtapPath last{};
        otap_ForEachFile(BACKUP_DIRECTORY,
                         [&last](const char* name) { last = pathOf("%s", name); });
        deleted = last.text[0] != '\0' && otap_DeleteFileSync(last) == FS_DONE;
    }
}

void otap_ClearStore() {
    otap_DeleteBackups();
    deleteAll(COMMIT_DIRECTORY);
}
void otap_DeleteReceived() { deleteAll(OTAP_TEMP_DIRECTORY); }

void otap_WriteFileAsync(const char* name, uint32_t offset, const void* data, uint32_t length,
                         OtapFileDone done, uint32_t argument) {
    Background* request = newRequest(name, done, argument, length);
    if (flashFs_Open(&request->file, name) != 0) return finish(FS_NOT_FOUND, nullptr, request);
    request->offset = offset;
    request->length = length;
    request->data = memcpy(request + 1, data, length);
    flashFs_RequestCode1(request);
}

void otap_RenameFileAsync(const char* name, const char* newName, OtapFileDone done,
                          uint32_t argument) {
    Background* request = newRequest(name, done, argument);
    request->names[1] = pathOf("%s", newName);
    request->newName = request->names[1];
    flashFs_RequestCode3(request);
}

void otap_DeleteFileAsync(const char* name, OtapFileDone done) {
    flashFs_RequestDelete(newRequest(name, done, 0));
}

bool otap_WriteCommitRecord(uint32_t sufi, uint32_t length, OtapJobDone done) {
    if (self.committing != OTAP_NO_SUFI) return false;
    if (flashFs_Exists(otap_TempDatPath(sufi))) {
        if (!startCommit(sufi, length)) return false;
    } else if (flashFs_Exists(otap_CommitPath(sufi))) {  // before a restart
        otap_Post<endCommit>(false, sufi);
    } else {
        return false;
    }
    self = {sufi, done};
    return true;
}
