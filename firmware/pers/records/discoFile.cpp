#include "pers/records/discoFile.h"

#include <algorithm>
#include <cstring>

#include "cp/audio/voiceSlots.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"
#include "storage/files/flashFs.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint8_t FORMAT = 1;
constexpr uint8_t DATABASES[] = {0, 3};
constexpr uint8_t CHANNEL_DATABASE = 1;  // only its header is told
constexpr uint32_t BLOCK = 512;

// The next value of a database. Tables consist of groups of fields that have one shape.
struct Walk {
    uint8_t table;
    ParamTableInfo tableInfo;
    uint8_t group;
    ParamFieldInfo shape;
    uint16_t field;
    uint16_t groupEnd;
    uint16_t record;
    uint16_t element;
    uint16_t elements;
    bool hasEnded;
};

struct Writer : FsRequest {
    void (*finished)(uintptr_t argument);
    uint8_t section;
    LbmVersion* database;
    uint32_t sectionStart;
    Be16 sectionLength;
    Walk walk;

    uint32_t position;  // of the buffer in the file
    uint8_t buffer[BLOCK + 16];
    uint32_t fill;
    uint8_t bits;  // gathered from bit 0 up
    uint8_t bitCount;
};

Writer& writerOf(FsRequest* request) { return *static_cast<Writer*>(request); }

// --- Into the buffer

void append(Writer& writer, const void* bytes, size_t size) {
    if (writer.fill + size > sizeof writer.buffer) sysErr_FatalStop(writer.fill, size);
    memcpy(writer.buffer + writer.fill, bytes, size);
    writer.fill += static_cast<uint32_t>(size);
}

void endBits(Writer& writer) {
    if (writer.bitCount != 0) append(writer, &writer.bits, 1);
    writer.bits = writer.bitCount = 0;
}

template <class Value>
void put(Writer& writer, Value value) {
    endBits(writer);
    append(writer, &value, sizeof value);
}

void putText(Writer& writer, const char* text) { append(writer, text, strlen(text) + 1); }

void putValue(Writer& writer, uint32_t width, uint32_t value) {
    if (width == 1) {
        writer.bits |= static_cast<uint8_t>(value << writer.bitCount);
        if (++writer.bitCount == 8) endBits(writer);
    } else if (width <= 8) {
        put(writer, static_cast<uint8_t>(value));
    } else if (width <= 16) {
        put<Be16>(writer, static_cast<uint16_t>(value));
    } else {
        put<Be32>(writer, value);
    }
}

void putHeaderOf(Writer& writer, uint8_t database) {
    char text[128];
    paramDb_HeaderText(database, sizeof text, text);
    putText(writer, text);
    put<Be16>(writer, paramDb_HeaderValue(database));
    uint8_t digest[UINT8_MAX];
    const size_t size = paramDb_HeaderBlob(database, sizeof digest, digest);
    put(writer, static_cast<uint8_t>(size));
    append(writer, digest, size);
}

void putSectionHead(Writer& writer, uint8_t database) {
    put<Be16>(writer, 0);  // its length, once that is known
    put(writer, FORMAT);
    put(writer, database);
    putText(writer, flash_BoardName());
    put<Be32>(writer, paramDb_Db3Value());
    char identity[9];
    putText(writer, flash_CopyFactoryId8(identity) ? identity : "NULLDATE");
    uint8_t option;
    put<Be16>(writer, persStore_ReadItem(PERS_ITEM_POSITION_OPTION, &option, 1) ? option : 1);
    putHeaderOf(writer, database);
    putHeaderOf(writer, CHANNEL_DATABASE);
}

// --- Through a database

void putTableHead(Writer& writer) {
    Walk& walk = writer.walk;
    if (!paramDb_NextId(writer.database, &walk.table)) {
        endBits(writer);
        walk.hasEnded = true;
        return;
    }
    walk = {.table = walk.table};
    if (!paramDb_TableInfo(writer.database, walk.table, &walk.tableInfo))
        sysErr_FatalStop(walk.table);
    put(writer, walk.table);
    put<Be16>(writer, walk.tableInfo.recordCount);
    put(writer, walk.tableInfo.headerBytes);
}

void putGroupHead(Writer& writer) {
    Walk& walk = writer.walk;
    ParamFieldInfo& shape = walk.shape;
    if (paramDb_FieldInfo(writer.database, walk.table, static_cast<uint8_t>(walk.field), &shape) !=
            0 ||
        shape.width > 32 || shape.countSize > 2) {
        sysErr_FatalStop(walk.table, walk.field);
    }
    const uint8_t fields = paramDb_TableHeaderByte(writer.database, walk.table, walk.group++);
    walk.groupEnd = walk.field + fields;
    put(writer, shape.width);
    put(writer, shape.countSize);
    put<Be16>(writer, shape.count);
    put(writer, fields);
}

// One element; before the first of a record, how many there are.
void putElement(Writer& writer) {
    Walk& walk = writer.walk;
    const auto field =
        static_cast<ParamField>(DATABASES[writer.section] << 16 | walk.table << 8 | walk.field);
    if (walk.element == 0) {
        walk.elements = paramDb_ElementCount(writer.database, field, walk.record);
        if (walk.shape.countSize != 0) putValue(writer, 8u * walk.shape.countSize, walk.elements);
    }
    if (walk.element < walk.elements) {
        const auto element = static_cast<uint8_t>(walk.element++);
        putValue(writer, walk.shape.width,
                 paramDb_ReadField(writer.database, field, walk.record, element));
    }
    if (walk.element < walk.elements) return;
    walk.element = 0;
    walk.record++;
}

void putNext(Writer& writer) {
    Walk& walk = writer.walk;
    if (walk.field == walk.groupEnd) {
        if (walk.group == walk.tableInfo.headerBytes) return putTableHead(writer);
        return putGroupHead(writer);
    }
    if (walk.record < walk.tableInfo.recordCount) return putElement(writer);
    walk.record = 0;
    walk.field++;
}

// --- Into the file, a block at a time

void finish(FsStatus, FsFileRecord*, FsRequest* request) {
    const auto finished = writerOf(request).finished;
    const uintptr_t argument = request->context;
    osHeap_Free(request);
    finished(argument);
}

void giveUp(Writer& writer) {
    if (writer.database != nullptr) paramDb_Release(&writer.database);
    if (writer.file != nullptr) flashFs_FreeHandleBuffer(&writer.file);
    writer.done = finish;
    flashFs_RequestDelete(&writer);
}

void write(Writer& writer, uint32_t offset, const void* data, uint32_t length,
           decltype(FsRequest::done) then) {
    writer.offset = offset;
    writer.data = data;
    writer.length = length;
    writer.done = then;
    flashFs_RequestCode1(&writer);
}

void goOn(Writer& writer);

void startSection(Writer& writer) {
    const uint8_t database = DATABASES[writer.section];
    writer.database = paramDb_OpenDatabase(database, true);
    if (writer.database == nullptr) return giveUp(writer);
    writer.sectionStart = writer.position + writer.fill;
    writer.walk = {};
    putSectionHead(writer, database);
    goOn(writer);
}

void onLengthWritten(FsStatus status, FsFileRecord*, FsRequest* request) {
    Writer& writer = writerOf(request);
    if (status != FS_DONE) return giveUp(writer);
    paramDb_Release(&writer.database);
    if (++writer.section < std::size(DATABASES)) return startSection(writer);
    flashFs_FreeHandleBuffer(&writer.file);
    finish(status, nullptr, request);
}

void onBlockWritten(FsStatus status, FsFileRecord*, FsRequest* request) {
    Writer& writer = writerOf(request);
    if (status != FS_DONE) return giveUp(writer);
    writer.position += writer.length;
    writer.fill -= writer.length;
    memmove(writer.buffer, writer.buffer + writer.length, writer.fill);
    goOn(writer);
}

void goOn(Writer& writer) {
    const uint32_t restOfBlock = BLOCK - writer.position % BLOCK;
    while (writer.fill < restOfBlock && !writer.walk.hasEnded) putNext(writer);
    if (writer.fill != 0) {
        return write(writer, writer.position, writer.buffer, std::min(writer.fill, restOfBlock),
                     onBlockWritten);
    }
    const uint32_t length = writer.position - writer.sectionStart - sizeof writer.sectionLength;
    if (length > UINT16_MAX) return giveUp(writer);
    writer.sectionLength = static_cast<uint16_t>(length);
    write(writer, writer.sectionStart, &writer.sectionLength, sizeof writer.sectionLength,
          onLengthWritten);
}

void onCreated(FsStatus status, FsFileRecord* created, FsRequest* request) {
    Writer& writer = writerOf(request);
    writer.file = created;
    if (status != FS_DONE) return giveUp(writer);
    startSection(writer);
}

}  // namespace

void discoFile_Write(const char* path, void (*done)(uintptr_t argument), uintptr_t argument) {
    Writer& writer = *osHeap_New<Writer>();
    writer.finished = done;
    writer.context = argument;
    writer.name = path;
    writer.done = onCreated;
    put(writer, FORMAT);
    put<Be16>(writer, va_GetSlotCount());
    flashFs_RequestAllocate(&writer);
}
