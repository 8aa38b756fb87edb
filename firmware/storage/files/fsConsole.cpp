#include "storage/files/fsConsole.h"

#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <cstring>

#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/osHeap.h"
#include "storage/files/flashFs.h"
#include "storage/files/fsVolume.h"

namespace {

constexpr char HELP[] =
    "File related commands: ls <prefix>, cat <filename> <mode - b for binary>, rm <filename>, "
    "alloc <filename> <size in bytes>, error <error type #>";
constexpr char BAD_NUMBER[] = "error parsing command";

enum FileCommand : int { NO_COMMAND = -1, LIST, PRINT, DELETE, ALLOCATE, DAMAGE };
constexpr const char* commandNames[] = {"ls", "cat", "rm", "alloc", "error", nullptr};

// The rest of the answer comes from the FILESYSTEM task.
void continueInFileSystem(TestCommandResult& result,
                          void (*function)(TestCommandResult& result, uintptr_t argument),
                          const void* argument) {
    result.final = false;
    result.continuation = {TASK_ID_FILESYSTEM, function, reinterpret_cast<uintptr_t>(argument)};
}

// --- Space

void appendQuota(SidataContainer& text, const char* name, uint32_t used, uint32_t limit) {
    sidata_AppendPrintf(text, "%10s : %8u / %8u (%6.2f%%)\r\n", name, used, limit,
                        used * 100.0 / limit);
}

void flashFs_PrintSpace(SidataContainer& text) {
    FsStatistics space;
    flashFs_Statistics(&space);
    sidata_PrintfText(text, "[NewFS V4] %5u/%5u blks free (blk=%4u bytes) %4u files",
                      space.freeBlocks, space.totalBlocks, LBM_BLOCK_SIZE, space.files);
    sidata_AppendPrintf(text, "\r\nQuota information:\r\n%10s   %8s   %8s (%7s)\r\n", "(prefix)",
                        "(used)", "(limit)", "% use");
    uint32_t used = 0;
    uint32_t limit = 0;
    const uint32_t count = flashFs_QuotaRowCount();
    for (uint32_t i = 0; i < count; i++) {
        const FsQuotaRow& row = *flashFs_QuotaRow(i);
        appendQuota(text, i + 1 < count ? row.prefix : "*", row.used, row.limit);
        used += row.used;
        limit += row.limit;
    }
    appendQuota(text, "TOTAL", used, limit);
}

// --- ls. Between two replies it holds no version of the volume, for the console may never ask on.

struct Listing {
    uint32_t shown;
    char prefix[FS_LONGEST_NAME + 1];
};

void listFiles(TestCommandResult& result, uintptr_t argument) {
    auto* listing = reinterpret_cast<Listing*>(argument);
    result.status = TEST_STATUS_OK;
    sidata_SetText(result.values, "");
    FsListing files;
    FsListedFile file;
    flashFs_ListBegin(&files, listing->prefix);
    bool more;
    for (uint32_t i = 0; (more = flashFs_ListNext(&files, &file)); i++) {
        if (i < listing->shown) continue;
        if (!sidata_AppendPrintf(result.values, "%8u %s\r\n", file.size, file.name)) break;
        listing->shown++;
    }
    flashFs_ReleaseHandle(&files);
    if (more) {
        sidata_SetContinuation(result, listFiles, argument);
    } else {
        osHeap_Free(listing);
    }
}

void startListing(const char* prefix, TestCommandResult& result) {
    auto* listing = osHeap_New<Listing>();
    if (prefix) baseLib_Strlcpy(listing->prefix, prefix, sizeof listing->prefix);
    continueInFileSystem(result, listFiles, listing);
}

// --- cat

constexpr uint32_t TEXT_CHUNK = 80;
constexpr uint32_t BINARY_CHUNK = 40;

template <bool Binary>
void printFile(TestCommandResult& result, uintptr_t argument) {
    auto* file = reinterpret_cast<FsFileRecord*>(argument);
    const uint32_t size = flashFs_Size(file);
    const uint32_t left = size - std::min(size, flashFs_HandleValue(file));
    const uint32_t length = std::min(left, Binary ? BINARY_CHUNK : TEXT_CHUNK);
    uint8_t bytes[TEXT_CHUNK];
    if (length > 0) flashFs_Read(file, FS_AT_POSITION, length, bytes);
    result.status = TEST_STATUS_OK;
    sidata_SetText(result.values, "");
    for (uint32_t i = 0; i < length; i++) {
        if (Binary) {
            sidata_AppendPrintf(result.values, "%02X", bytes[i]);
        } else if (bytes[i] != 0) {  // which would end the reply's text
            sidata_AppendChar(result.values, static_cast<char>(bytes[i]));
        }
    }
    if (length < left) {
        sidata_SetContinuation(result, printFile<Binary>, argument);
    } else {
        flashFs_FreeHandleBuffer(&file);
    }
}

void startPrinting(const char* name, const char* mode, TestCommandResult& result) {
    FsFileRecord* file;
    if (flashFs_Open(&file, name) != 0) {
        return sidata_SetText(result.values, "Error: file not found");
    }
    const bool binary = mode && mode[0] == 'b';
    continueInFileSystem(result, binary ? printFile<true> : printFile<false>, file);
}

// --- Requests to the file system, answered when they are done

struct ConsoleRequest : FsRequest {
    uint32_t commandId;
    const char* success;
    const char* failure;
    char file[SIDATA_LONGEST_TEXT + 1];
};

void answer(FsStatus status, FsFileRecord* created, FsRequest* done) {
    auto* request = static_cast<ConsoleRequest*>(done);
    flashFs_FreeHandleBuffer(&created);
    sidata_ReplyTextFinal(request->commandId,
                          status == FS_DONE ? request->success : request->failure);
    osHeap_Free(request);
}

ConsoleRequest* newRequest(const char* success, const char* failure, TestCommandResult& result) {
    auto* request = osHeap_New<ConsoleRequest>();
    request->done = answer;
    request->name = request->file;
    request->commandId = result.commandId;
    request->success = success;
    request->failure = failure;
    result.final = false;
    return request;
}

void deleteFile(const char* name, TestCommandResult& result) {
    ConsoleRequest* request = newRequest("File deleted", "Delete failed", result);
    baseLib_Strlcpy(request->file, name, sizeof request->file);
    flashFs_RequestDelete(request);
}

void allocateFile(const char* name, uint32_t size, TestCommandResult& result) {
    ConsoleRequest* request = newRequest("File allocated", "Allocation failed", result);
    baseLib_Strlcpy(request->file, name, sizeof request->file);
    request->length = size;
    flashFs_RequestAllocate(request);
}

// --- Faults for tests of the check that each start makes

enum Fault : uint32_t {
    FAULT_LOST_BLOCK,
    FAULT_SHARED_BLOCK,
    FAULT_NO_INDEX_BLOCK,
    FAULT_NO_FREE_BLOCK,
};
constexpr uint16_t NO_BLOCK = 0xFFFF;
constexpr uint32_t STORAGE = offsetof(FsEntryBlock, storage);
constexpr uint32_t LEAST_INDEXED = 238;  // free blocks, from where on index blocks list them
constexpr uint32_t NUMBERS_IN_INDEX = LBM_BLOCK_SIZE / sizeof(Be16);

struct DamageRequest : LbmRequest {
    uint32_t fault;
    uint32_t commandId;
};

uint16_t readNumber(const LbmVersion* volume, uint16_t block, uint32_t offset) {
    Be16 number;
    lbm_Read(volume, block, offset, sizeof number, &number);
    return number;
}

void writeNumber(uint16_t block, uint32_t offset, uint16_t number) {
    const Be16 bytes = number;
    flashFs_WriteBytes(block, offset, sizeof bytes, &bytes);
}

// The reason for doing nothing; "": done.
const char* damageVolume(const LbmVersion* volume, uint32_t fault) {
    Be32 size;
    lbm_Read(volume, 0, offsetof(FsEntryBlock, size), sizeof size, &size);
    const uint32_t freeBlocks = size / LBM_BLOCK_SIZE;
    if (!flashFs_IsFormatted() || freeBlocks < LEAST_INDEXED) {
        return "Tests assume free list is in indirect mode - unable to procede";
    }
    const uint16_t firstFile = readNumber(volume, 0, offsetof(FsEntryBlock, next));
    const uint16_t firstIndex = readNumber(volume, 0, STORAGE);
    if (fault == FAULT_LOST_BLOCK) {
        const uint32_t last = freeBlocks - 1;
        const uint16_t index =
            readNumber(volume, 0, STORAGE + last / NUMBERS_IN_INDEX * sizeof(Be16));
        writeNumber(index, last % NUMBERS_IN_INDEX * sizeof(Be16), NO_BLOCK);
        const Be32 smaller = size - LBM_BLOCK_SIZE;
        flashFs_WriteBytes(0, offsetof(FsEntryBlock, size), sizeof smaller, &smaller);
    } else if (fault == FAULT_SHARED_BLOCK) {
        if (firstFile == 0) return "Unable to perform test - requires file to exist on FS";
        writeNumber(firstFile, STORAGE, readNumber(volume, firstIndex, 0));
    } else if (fault == FAULT_NO_INDEX_BLOCK) {
        writeNumber(0, STORAGE, NO_BLOCK);
    } else if (fault == FAULT_NO_FREE_BLOCK) {
        writeNumber(firstIndex, 0, NO_BLOCK);
    }
    return "";
}

void executeDamage(DamageRequest* request, LbmVersion* volume) {
    flashFs_BeginChange(volume);
    const char* refusal = damageVolume(volume, request->fault);
    const FsStatus status = flashFs_EndChange(refusal[0] ? FS_NOT_FOUND : FS_DONE, nullptr);
    if (status == FS_NO_ROOM) refusal = "Unable to perform test - no room";
    sidata_ReplyTextFinal(request->commandId, refusal);
    osHeap_Free(request);
}

void startDamage(uint32_t fault, TestCommandResult& result) {
    auto* request = osHeap_New<DamageRequest>();
    request->file = LBM_FILE_VOLUME;
    request->callback = [](LbmRequest* granted, LbmStatus status, LbmVersion* volume) {
        if (status != LBM_DONE) sysErr_FatalStop(status);
        osMsg_Call<executeDamage>(TASK_ID_FILESYSTEM, static_cast<DamageRequest*>(granted), volume);
    };
    request->fault = fault;
    request->commandId = result.commandId;
    lbm_QueueRequest(request);
    result.final = false;
    sidata_SetText(result.values, "Creating error in filesystem");
}

// Null: there is none. A command without any has no command line.
const char* wordOf(const TestCommandBlock& command, size_t index) {
    const SidataContainer& words = command.parameters;
    return sidata_HasFlavour(words, sidata_FLAVOUR_NONE) ? nullptr : sidata_GetArg(words, index);
}

}  // namespace

void flashFs_SpaceCommand(const TestCommandBlock& command, TestCommandResult& result) {
    const char* argument = wordOf(command, 0);
    result.status = TEST_STATUS_OK;
    if (!flashFs_IsMounted()) {
        sidata_SetText(result.values, "No file system mounted");
    } else if (!argument) {
        flashFs_PrintSpace(result.values);
    } else if (strcmp(argument, "eraseOnMount") == 0) {
        constexpr const char* text = "will erase on reboot";
        flashFs_RequestCode6(newRequest(text, text, result));
    } else {
        result.status = TEST_STATUS_BAD_PARAMETER;
    }
}

void flashFs_ConsoleCommand(const TestCommandBlock& command, TestCommandResult& result) {
    flashFs_RunFileCommand(wordOf(command, 0), wordOf(command, 1), wordOf(command, 2), result);
}

void flashFs_RunFileCommand(const char* command, const char* argument1, const char* argument2,
                            TestCommandResult& result) {
    result.status = TEST_STATUS_OK;
    if (!command) return sidata_SetText(result.values, HELP);
    const auto wanted = static_cast<FileCommand>(baseLib_StrIndexInList(command, commandNames));
    if (wanted == LIST) return startListing(argument1, result);
    if (wanted == NO_COMMAND || !argument1 || (wanted == ALLOCATE && !argument2)) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    if (wanted == PRINT) return startPrinting(argument1, argument2, result);
    if (wanted == DELETE) return deleteFile(argument1, result);
    uint32_t number;
    if (sscanf(wanted == ALLOCATE ? argument2 : argument1, "%u", &number) != 1) {
        return sidata_SetText(result.values, BAD_NUMBER);
    }
    if (wanted == ALLOCATE) return allocateFile(argument1, number, result);
    startDamage(number, result);
}
