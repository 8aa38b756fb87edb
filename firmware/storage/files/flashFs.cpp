#include "storage/files/flashFs.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "platform/BaseLibrary/numbers.h"
#include "platform/kernel.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"
#include "storage/files/fsVolume.h"

namespace {

constinit struct {
    bool started;
    FsRequest preparation;  // formats the volume or checks it, before all other requests
    FsRequest* requests;    // the first one is being carried out
    LbmRequest access;
    uint16_t created;
} self{};

// The volume as it is now, until the end of the scope.
struct Snapshot {
    LbmVersion* version;

    Snapshot() {
        if (!flashFs_IsMounted()) sysErr_FatalStop();
        version = lbm_OpenLogicalFile(LBM_FILE_VOLUME);
    }
    ~Snapshot() { blockCache_Release(&version); }
    Snapshot(const Snapshot&) = delete;
    Snapshot& operator=(const Snapshot&) = delete;
};

bool find(const char* name, FsEntry* entry) {
    const Snapshot volume;
    return flashFs_IsFormatted() && flashFs_FindEntry(volume.version, name, entry);
}

// --- What the requests do to a new version of the volume

FsStatus createFile(const FsRequest& request, const LbmVersion* version) {
    FsEntry file;
    if (flashFs_FindEntry(version, request.name, &file)) {
        flashFs_EmptyFile(&file);
    } else if (!flashFs_AddEntry(request.name, &file)) {
        return FS_NO_ROOM;
    }
    self.created = file.block;
    if (request.length > 0 && !flashFs_GrowFile(&file, request.length)) return FS_NO_ROOM;
    return FS_DONE;
}

FsStatus writeFile(const FsRequest& request, const LbmVersion* version) {
    static constexpr auto erased = [] {
        std::array<uint8_t, LBM_BLOCK_SIZE> bytes;
        bytes.fill(0xFF);
        return bytes;
    }();
    FsEntry file;
    if (!flashFs_Refresh(version, *request.file, &file)) return FS_NOT_FOUND;
    const uint64_t end = uint64_t{request.offset} + request.length;
    if (end > UINT32_MAX) return FS_NO_ROOM;
    if (end > file.size && !flashFs_GrowFile(&file, static_cast<uint32_t>(end))) return FS_NO_ROOM;
    auto* data = static_cast<const uint8_t*>(request.data);
    for (uint32_t done = 0, length; done < request.length; done += length) {
        const FsPlace place = flashFs_PlaceOf(version, file, request.offset + done);
        length = std::min(place.room, request.length - done);
        flashFs_WriteBytes(place.block, place.offset, length, data ? data + done : erased.data());
    }
    return FS_DONE;
}

FsStatus deleteFile(const FsRequest& request, const LbmVersion* version) {
    FsEntry file;
    if (!flashFs_FindEntry(version, request.name, &file)) return FS_NOT_FOUND;
    flashFs_DeleteEntry(file);
    return FS_DONE;
}

FsStatus renameFile(const FsRequest& request, const LbmVersion* version) {
    FsEntry file;
    FsEntry replaced;
    if (!flashFs_FindEntry(version, request.name, &file)) return FS_NOT_FOUND;
    if (flashFs_FindEntry(version, request.newName, &replaced)) {
        if (replaced.block == file.block) return FS_DONE;
        flashFs_DeleteEntry(replaced);
    }
    return flashFs_RenameEntry(file, request.newName) ? FS_DONE : FS_NO_ROOM;
}

FsStatus apply(const FsRequest& request, const LbmVersion* version) {
    switch (request.code) {
        case FS_CREATE:
            return createFile(request, version);
        case FS_WRITE:
            return writeFile(request, version);
        case FS_DELETE:
            return deleteFile(request, version);
        case FS_RENAME:
            return renameFile(request, version);
        case FS_CHECK:
            flashFs_Check();
            return FS_DONE;
        case FS_SYNC:
            return FS_DONE;
        case FS_INVALIDATE:
            flashFs_Invalidate();
            return FS_DONE;
        case FS_FORMAT:
            flashFs_Format();
            return FS_DONE;
    }
    __builtin_unreachable();
}

// --- The queue, in the FILESYSTEM task

void flashFs_ProcessNextRequest();

void finish(FsStatus status) {
    FsRequest* request = self.requests;
    {
        const SchedulerLock lock;
        self.requests = request->next;
    }
    flashFs_ProcessNextRequest();
    const bool created = request->code == FS_CREATE && status == FS_DONE;
    request->done(status, created ? flashFs_NewRecord(self.created) : nullptr, request);
}

void execute(LbmVersion* version) {
    flashFs_BeginChange(version);
    const FsStatus status = flashFs_EndChange(apply(*self.requests, version), [](uintptr_t) {
        osMsg_Call<finish>(TASK_ID_FILESYSTEM, FS_DONE);
    });
    if (status != FS_DONE) finish(status);
}

void flashFs_ProcessNextRequest() {
    if (!self.requests) return;
    self.access = {
        .file = LBM_FILE_VOLUME,
        .callback =
            [](LbmRequest*, LbmStatus status, LbmVersion* version) {
                if (status != LBM_DONE) sysErr_FatalStop(status);
                osMsg_Call<execute>(TASK_ID_FILESYSTEM, version);
            },
    };
    lbm_QueueRequest(&self.access);
}

void flashFs_QueueRequest(FsRequest* request) {
    const SchedulerLock lock;
    FsRequest** end = &self.requests;
    while (*end) end = &(*end)->next;
    *end = request;
    if (self.started && self.requests == request) flashFs_ProcessNextRequest();
}

void post(FsRequest* request, FsRequestCode code,
          const void* caller = __builtin_return_address(0)) {
    if (!flashFs_IsMounted()) sysErr_FatalStopAt(caller, code, 0);
    request->code = code;
    request->next = nullptr;
    osMsg_Call<flashFs_QueueRequest>(TASK_ID_FILESYSTEM, request);
}

void endPreparation(FsStatus status, FsFileRecord*, FsRequest*) {
    if (status != FS_DONE) sysErr_FatalStop(status);
    flashFs_StopIfDamaged();
}

}  // namespace

void flashFs_FormatIfNeeded() {
    const SchedulerLock lock;
    if (!flashFs_IsMounted()) sysErr_FatalStop();
    if (self.started) return;
    self.started = true;
    self.preparation = {
        .done = endPreparation,
        .code = flashFs_IsFormatted() ? FS_CHECK : FS_FORMAT,
        .next = self.requests,
    };
    self.requests = &self.preparation;
    flashFs_ProcessNextRequest();
}

int flashFs_Open(FsFileRecord** file, const char* name) {
    FsEntry entry;
    *file = find(name, &entry) ? flashFs_NewRecord(entry.block) : nullptr;
    return *file ? 0 : 1;
}

bool flashFs_Exists(const char* name) {
    FsEntry entry;
    return flashFs_IsMounted() && find(name, &entry);
}

uint32_t flashFs_Size(FsFileRecord* file) {
    const Snapshot volume;
    FsEntry entry;
    flashFs_Refresh(volume.version, *file, &entry);
    return entry.size;
}

uint32_t flashFs_HandleValue(const FsFileRecord* file) { return file ? file->position : 0; }
void flashFs_SetHandleValue(FsFileRecord* file, uint32_t position) { file->position = position; }

void flashFs_Read(FsFileRecord* file, uint32_t offset, uint32_t length, void* destination) {
    if (!flashFs_TryRead(file, offset, length, destination)) sysErr_FatalStop(offset, length);
}

bool flashFs_TryRead(FsFileRecord* file, uint32_t offset, uint32_t length, void* destination) {
    const Snapshot volume;
    FsEntry entry;
    flashFs_Refresh(volume.version, *file, &entry);
    const bool movesOn = offset == FS_AT_POSITION;
    if (movesOn) offset = file->position;
    if (offset > entry.size || length > entry.size - offset) return false;
    if (movesOn) file->position += length;
    auto* out = static_cast<uint8_t*>(destination);
    for (uint32_t done = 0, piece; done < length; done += piece) {
        const FsPlace place = flashFs_PlaceOf(volume.version, entry, offset + done);
        piece = std::min(place.room, length - done);
        lbm_Read(volume.version, place.block, place.offset, piece, out + done);
    }
    return true;
}

void flashFs_ListBegin(FsListing* listing, const char* prefix) {
    if (!flashFs_IsMounted()) sysErr_FatalStop();
    *listing = {};
    if (prefix) baseLib_Strlcpy(listing->prefix, prefix, sizeof listing->prefix);
    if (flashFs_IsFormatted()) listing->version = lbm_OpenLogicalFile(LBM_FILE_VOLUME);
}

bool flashFs_ListNext(FsListing* listing, FsListedFile* file) {
    FsEntry entry{.block = listing->entry};
    while (listing->version && flashFs_NextEntry(listing->version, &entry)) {
        listing->entry = entry.block;
        if (strncmp(entry.name, listing->prefix, strlen(listing->prefix)) != 0) continue;
        file->size = entry.size;
        baseLib_Strlcpy(file->name, entry.name, sizeof file->name);
        return true;
    }
    return false;
}

void flashFs_ReleaseHandle(FsListing* listing) {
    if (listing->version) blockCache_Release(&listing->version);
}

void flashFs_RequestAllocate(FsRequest* request) { post(request, FS_CREATE); }

void flashFs_RequestCode1(FsRequest* request) {
    if (request->offset == FS_AT_POSITION) {
        request->offset = request->file->position;
        request->file->position += request->length;
    }
    post(request, FS_WRITE);
}

void flashFs_RequestDelete(FsRequest* request) { post(request, FS_DELETE); }
void flashFs_RequestCode3(FsRequest* request) { post(request, FS_RENAME); }
void flashFs_RequestSync(FsRequest* request) { post(request, FS_SYNC); }
void flashFs_RequestCode6(FsRequest* request) { post(request, FS_INVALIDATE); }
