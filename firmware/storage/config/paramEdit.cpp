#include "storage/config/paramEdit.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/kernel.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "settings/unit.h"
#include "storage/config/paramFormat.h"
#include "storage/config/paramShapes.h"
#include "storage/files/lbm.h"
#include "storage/flash/flash.h"

namespace {

enum EditStatus : uint32_t { DONE, REFUSED };

constexpr uint32_t WORD_BITS = 16;

struct Source {
    ParamElementKind kind;
    const void* elements;
};

}  // namespace

struct ParamDbEditSession {
    LbmVersion* copy;  // null: no session
    uint8_t highestTable;
    uint32_t end;  // of the last table
    uint32_t edition;
    ParamEditCallback callback;
    uintptr_t argument;
    LbmBlockBuffer* block;  // of the copy, lent to the session

    // The step under way: elements that go one behind the other, from a bit of the file on.
    bool busy;
    uint32_t bit;
    uint32_t width;
    uint32_t written;  // bits of the next element
    uint32_t count;
    ParamElementKind kind;
    const uint8_t* source;
    void (*next)(ParamDbEditSession& session, EditStatus status);
    struct {
        uint32_t bit;
        uint32_t width;
        uint32_t value;
    } last;  // written when all else is
    uint32_t own[PARAM_MOST_ELEMENTS];

    // The editor who waits for a step.
    bool waiting;
    KernelSemaphore finished;
    uint32_t status;

    struct {
        ParamEditCallback callback;
        uintptr_t argument;
        bool untilStored;
    } commit;
};

namespace {

constinit struct { ParamDbEditSession sessions[PARAM_DATABASES]; } self{};

uint8_t databaseOf(const ParamDbEditSession& session) {
    return static_cast<uint8_t>(&session - self.sessions);
}

ParamField fieldOf(uint8_t database, uint8_t table, uint8_t field = 0xFF) {
    return static_cast<ParamField>(database << 16 | table << 8 | field);
}

void needIdle(const ParamDbEditSession& session, const void* caller) {
    if (!session.copy || session.busy || session.waiting ||
        cyg_semaphore_peek(&session.finished) != 0) {
        sysErr_FatalStopAt(caller, databaseOf(session), 0);
    }
}

// --- Writing bits

void endStep(ParamDbEditSession& session, EditStatus status) {
    session.busy = false;
    session.callback(&session, status, session.argument);
}

uint32_t elementAt(const uint8_t* source, ParamElementKind kind) {
    uint16_t word;
    uint32_t element;
    switch (kind) {
        case PARAM_BYTES:
            return *source;
        case PARAM_WORDS:
            memcpy(&word, source, sizeof word);
            return word;
        case PARAM_LONGS:
            memcpy(&element, source, sizeof element);
            return element;
    }
    sysErr_FatalStop(kind);
}

// Writes what a word takes of the next element; its other bits stay.
void writeInWord(ParamDbEditSession& session, uint32_t offset) {
    const uint32_t before = session.bit % WORD_BITS;
    const uint32_t bits = std::min(WORD_BITS - before, session.width - session.written);
    const uint32_t mask = ((1u << bits) - 1) << before;
    const uint32_t element = elementAt(session.source, session.kind) >> session.written;
    Be16 word;
    lbm_Read(session.copy, lbm_WriterBlock(session.block), offset, sizeof word, &word);
    word = static_cast<uint16_t>((word & ~mask) | (element << before & mask));
    lbm_WriteBytes(session.block, offset, sizeof word, &word);

    session.bit += bits;
    session.written += bits;
    if (session.written < session.width) return;
    session.written = 0;
    session.source += session.kind + 1;
    session.count--;
}

void onBlock(LbmStatus status, LbmBlockBuffer* block, uintptr_t context);

void writeOn(ParamDbEditSession& session) {
    while (session.count > 0) {
        const uint32_t byte = session.bit / WORD_BITS * sizeof(Be16);
        const uint32_t block = byte / LBM_BLOCK_SIZE;
        if (!session.block || lbm_WriterBlock(session.block) != block) {
            if (session.block) lbm_ReleaseWriter(&session.block);
            return lbm_WriteBlocks(session.copy, block, onBlock,
                                   reinterpret_cast<uintptr_t>(&session));
        }
        writeInWord(session, byte % LBM_BLOCK_SIZE);
    }
    session.next(session, DONE);
}

void onBlock(LbmStatus status, LbmBlockBuffer* block, uintptr_t context) {
    auto& session = *reinterpret_cast<ParamDbEditSession*>(context);
    session.block = block;
    if (status == LBM_DONE) return writeOn(session);
    session.next(session, REFUSED);
}

void write(ParamDbEditSession& session, uint32_t bit, uint32_t width, uint32_t count, Source source,
           void (*next)(ParamDbEditSession& session, EditStatus status) = endStep) {
    session.busy = true;
    session.bit = bit;
    session.width = width;
    session.written = 0;
    session.count = count;
    session.kind = source.kind;
    session.source = static_cast<const uint8_t*>(source.elements);
    session.next = next;
    writeOn(session);
}

void writeLast(ParamDbEditSession& session, EditStatus status) {
    if (status != DONE) return endStep(session, status);
    write(session, session.last.bit, session.last.width, 1, {PARAM_LONGS, &session.last.value});
}

// --- Values. What the copy has no place for is refused: it may come from outside.

struct Target {
    bool exists;
    ParamFieldInfo shape;
    uint32_t countAt;   // bit of the stored number of elements
    uint32_t elements;  // bit of the first one
    uint32_t count;
};

Target seek(const ParamDbEditSession& session, ParamField field, uint16_t record) {
    ParamPlace place;
    if (paramDb_Lookup(session.copy, field, &place) != PARAM_FOUND ||
        record >= place.tableInfo.recordCount || place.bitOffset == PARAM_NOT_HELD) {
        return {};
    }
    const ParamFieldInfo& shape = place.fieldInfo;
    const uint32_t bit = place.bitOf(record);
    const uint32_t countBits = shape.countSize * 8u;
    const uint32_t stored =
        countBits > 0 ? paramDb_ReadBits(session.copy, bit, countBits) : shape.count;
    return {true, shape, bit, bit + countBits, std::min<uint32_t>(stored, shape.count)};
}

// --- New tables

// A descriptor doesn't reach over the end of a block.
uint32_t tableStart(uint32_t byte) {
    const uint32_t left = LBM_BLOCK_SIZE - byte % LBM_BLOCK_SIZE;
    return left < PARAM_DESCRIPTOR_SIZE ? byte + left : byte;
}

uint32_t bitsOf(const ParamFieldInfo& shape) {
    return shape.countSize * 8u + shape.width * shape.count;
}

bool isPossible(const ParamFieldInfo& shape) {
    return shape.width >= 1 && shape.width <= PARAM_MOST_WIDTH &&
           shape.countSize <= PARAM_COUNT_SIZE.highest() && shape.count <= PARAM_MOST_ELEMENTS;
}

uint32_t descriptorOf(const ParamFieldInfo& shape, uint32_t bitOffset) {
    return static_cast<uint32_t>(PARAM_WIDTH.put(shape.width) | PARAM_COUNT.put(shape.count) |
                                 PARAM_COUNT_SIZE.put(shape.countSize) |
                                 PARAM_BIT_OFFSET.put(bitOffset));
}

// --- Acceptance

enum HeaderField : uint8_t { SCHEMA_NUMBER, IDENTITY, DIGEST, PERSONALITY };

const ParamDbValidationRow& rowOf(const LbmVersion* version) {
    return paramDb_validationRows[lbm_LogicalFileNumber(version)];
}

ParamField headerField(const LbmVersion* version, HeaderField field) {
    return fieldOf(lbm_LogicalFileNumber(version), rowOf(version).headerTable, field);
}

size_t readHeader(const LbmVersion* version, HeaderField which, size_t size, void* bytes) {
    const ParamField field = headerField(version, which);
    if (!paramDb_HasRecordField(version, field, 0)) return 0;
    const auto most = static_cast<uint16_t>(std::min<size_t>(size, PARAM_MOST_ELEMENTS));
    return paramDb_ReadArray(version, field, 0, most, PARAM_BYTES, bytes);
}

// The radio reads them without asking whether they are there.
bool hasAllFields(const LbmVersion* version) {
    const ParamDbValidationRow& row = rowOf(version);
    for (const ParamTableShape& table : row.tables) {
        if (table.table == row.headerTable) continue;
        for (uint8_t field = 0; field < table.fieldCount; field++) {
            ParamFieldInfo shape;
            if (paramDb_FieldInfo(version, table.table, field, &shape) != 0) return false;
            if (!isPossible(shape)) return false;
        }
    }
    return true;
}

bool isAccepted(const LbmVersion* version) {
    return paramDb_CheckIdentity(version) && paramDb_CheckSchema(version) &&
           paramDb_CheckDigest(version);
}

uint32_t editionOf(const LbmVersion* version) {
    Be32LowFirst edition;
    lbm_Read(version, 0, offsetof(ParamFileHead, edition), sizeof edition, &edition);
    return edition;
}

// The newest version of a database, whatever it holds; null when it is damaged.
struct Current {
    LbmVersion* version;

    explicit Current(uint8_t database) : version(paramDb_OpenDatabase(database, false)) {}
    ~Current() {
        if (version) paramDb_Release(&version);
    }
    Current(const Current&) = delete;
    Current& operator=(const Current&) = delete;
};

// --- Commit

struct Stored {  // whom to tell
    ParamEditCallback callback;
    uintptr_t argument;
};

void onStored(uintptr_t context) {
    auto* stored = reinterpret_cast<Stored*>(context);
    stored->callback(nullptr, DONE, stored->argument);
    osHeap_Free(stored);
}

void install(ParamDbEditSession& session, EditStatus status) {
    if (session.block) lbm_ReleaseWriter(&session.block);
    if (status == DONE && !isAccepted(session.copy)) status = REFUSED;
    const uint8_t database = databaseOf(session);
    const auto commit = session.commit;
    paramDb_SetCopy(database, nullptr);
    LbmVersion* copy = std::exchange(session.copy, nullptr);
    session.busy = false;

    const bool untilStored = commit.callback && commit.untilStored && status == DONE;
    if (status != DONE) {
        lbm_AbandonWrite(&copy);
    } else {
        Stored* stored = nullptr;
        if (untilStored) {
            stored = osHeap_New<Stored>();
            *stored = {commit.callback, commit.argument};
        }
        const SchedulerLock lock;  // or the next editor's copy could be replaced by this one
        lbm_Commit(copy, stored ? onStored : nullptr, reinterpret_cast<uintptr_t>(stored));
        paramDb_Install(database, copy);
    }
    if (commit.callback && !untilStored) commit.callback(nullptr, status, commit.argument);
}

void writeChecksum(ParamDbEditSession& session, EditStatus status) {
    if (status != DONE) return install(session, status);
    session.own[0] = paramDb_ComputeChecksum(session.copy);
    write(session, 0, WORD_BITS, 1, {PARAM_LONGS, session.own}, install);
}

void seal(ParamDbEditSession** ended, ParamEditCallback callback, uintptr_t argument,
          bool untilStored, const void* caller) {
    ParamDbEditSession& session = *std::exchange(*ended, nullptr);
    needIdle(session, caller);
    session.commit = {callback, argument, untilStored};
    constexpr uint32_t format = offsetof(ParamFileHead, format);
    session.own[0] = PARAM_FORMAT;
    session.own[1] = session.highestTable;
    session.own[2] = 0;
    session.own[3] = session.edition;
    session.own[4] = session.edition >> WORD_BITS;
    write(session, format * 8, WORD_BITS, 5, {PARAM_LONGS, session.own}, writeChecksum);
}

// --- An editor who waits

void onWaitedStep(ParamDbEditSession* session, uint32_t status, uintptr_t) {
    session->status = status;
    cyg_semaphore_post(&session->finished);
}

struct Waiter {
    KernelSemaphore answered;
    uint32_t status;
    LbmVersion* copy;

    Waiter() : status(REFUSED), copy(nullptr) { cyg_semaphore_init(&answered, 0); }
};

}  // namespace

void paramDb_Init(bool holdBack) {
    paramDb_SetReady();
    if (holdBack) return;
    for (uint8_t database = 0; database < PARAM_DATABASES; database++) {
        paramDb_Install(database, paramDb_OpenDatabase(database, true));
    }
}

LbmVersion* paramDb_OpenDatabase(uint8_t database, bool check) {
    if (!paramDb_IsReady() || database >= PARAM_DATABASES) sysErr_FatalStop(database);
    LbmVersion* version = lbm_OpenLogicalFile(database);
    if (!version || version == paramDb_Loaded(database)) return version;
    if (!paramDb_VerifyHeader(version) || (check && !isAccepted(version))) {
        paramDb_Release(&version);
    }
    return version;
}

uint8_t paramDb_VerifyHeader(const LbmVersion* version) {
    ParamFileHead head;
    paramDb_ReadBytes(version, 0, offsetof(ParamFileHead, edition), &head);
    if (head.format != PARAM_FORMAT || head.checksum != paramDb_ComputeChecksum(version)) return 0;
    return static_cast<uint8_t>(head.highestTable);
}

uint16_t paramDb_ComputeChecksum(const LbmVersion* version) {
    Be16 words[LBM_BLOCK_SIZE / sizeof(Be16)];
    const uint32_t blocks = lbm_BlockCount(lbm_LogicalFileNumber(version));
    uint32_t sum = 0;
    for (uint32_t block = 0; block < blocks; block++) {
        lbm_Read(version, block, 0, sizeof words, words);
        if (block == 0) words[0] = 0xFFFF;  // the checksum itself
        for (const Be16 word : words) sum += word + 1u;
    }
    return static_cast<uint16_t>(sum);
}

bool paramDb_CheckIdentity(const LbmVersion* version) {
    const char* expected = rowOf(version).identity;
    const size_t length = strlen(expected);
    char text[PARAM_MOST_ELEMENTS];
    return length == 0 || (readHeader(version, IDENTITY, length + 1, text) == length &&
                           memcmp(text, expected, length) == 0);
}

bool paramDb_CheckSchema(const LbmVersion* version) {
    const ParamField number = headerField(version, SCHEMA_NUMBER);
    ParamFieldInfo shape;
    return paramDb_HasRecordField(version, number, 0) &&
           paramDb_FieldInfo(version, rowOf(version).headerTable, SCHEMA_NUMBER, &shape) == 0 &&
           shape.countSize == 0 && shape.count == 1 && isPossible(shape) &&
           paramDb_ReadField(version, number) == rowOf(version).schemaNumber &&
           hasAllFields(version);
}

bool paramDb_CheckDigest(const LbmVersion* version) {
    const auto& expected = rowOf(version).digest;
    uint8_t digest[sizeof expected];
    if (!paramDb_HasRecordField(version, headerField(version, DIGEST), 0)) return true;
    return readHeader(version, DIGEST, sizeof digest, digest) == sizeof digest &&
           memcmp(digest, expected, sizeof digest) == 0;
}

uint16_t paramDb_HeaderValue(uint8_t database) {
    const Current current(database);
    if (!current.version) return 0;
    const ParamField number = headerField(current.version, SCHEMA_NUMBER);
    if (!paramDb_HasRecordField(current.version, number, 0)) return 0;
    return static_cast<uint16_t>(paramDb_ReadField(current.version, number));
}

size_t paramDb_HeaderText(uint8_t database, size_t size, char* buffer) {
    if (size == 0) sysErr_FatalStop(database);
    const Current current(database);
    const size_t length =
        current.version ? readHeader(current.version, IDENTITY, size - 1, buffer) : 0;
    buffer[length] = '\0';
    return length;
}

size_t paramDb_HeaderBlob(uint8_t database, size_t size, uint8_t* buffer) {
    if (size < sizeof(ParamDbValidationRow::digest)) sysErr_FatalStop(database, size);
    const Current current(database);
    return current.version ? readHeader(current.version, DIGEST, size, buffer) : 0;
}

size_t paramDb_HeaderField3(const LbmVersion* version, uint8_t* buffer, size_t size) {
    return readHeader(version, PERSONALITY, size, buffer);
}

uint16_t paramDb_SchemaId(uint8_t database) {
    return paramDb_validationRows[database].schemaNumber;
}

size_t paramDb_ExpectedIdentity(uint8_t database, size_t size, char* buffer) {
    if (size == 0) sysErr_FatalStop(database);
    const char* expected = paramDb_validationRows[database].identity;
    const size_t length = std::min(strlen(expected), size - 1);
    memcpy(buffer, expected, length);
    buffer[length] = '\0';
    return length;
}

size_t paramDb_ExpectedDigest(uint8_t database, size_t size, uint8_t* buffer) {
    const auto& expected = paramDb_validationRows[database].digest;
    const size_t length = std::min(size, sizeof expected);
    memcpy(buffer, expected, length);
    return length;
}

uint8_t paramDb_SchemaFieldCount(uint8_t database, uint8_t table) {
    for (const ParamTableShape& shape : paramDb_validationRows[database].tables) {
        if (shape.table == table) return shape.fieldCount;
    }
    return 0;
}

uint32_t paramDb_FileCapacity(uint8_t database) {
    return lbm_BlockCount(database) * LBM_BLOCK_SIZE - sizeof(Be16);
}

uint32_t paramDb_Db3Value() {
    const Current current(unit_serial >> 16);
    if (current.version && paramDb_HasRecordField(current.version, unit_serial, 0)) {
        if (const uint32_t serial = paramDb_ReadField(current.version, unit_serial)) return serial;
    }
    return flash_FactoryValue();
}

bool paramDb_BeginEdit(uint8_t database, ParamDbEditSession** session, bool check) {
    *session = nullptr;
    if (!paramDb_IsReady()) return false;
    Waiter waiter;
    LbmRequest request{.owner = reinterpret_cast<uintptr_t>(&waiter),
                       .file = database,
                       .callback = [](LbmRequest* answered, LbmStatus, LbmVersion* version) {
                           auto* asking = reinterpret_cast<Waiter*>(answered->owner);
                           asking->copy = version;
                           cyg_semaphore_post(&asking->answered);
                       }};
    {
        const SchedulerLock lock;
        if (lbm_IsWriting(database)) return false;  // it may take the other one minutes
        lbm_QueueRequest(&request);
    }
    cyg_semaphore_wait(&waiter.answered);
    if (waiter.copy) *session = paramDb_OpenEditSession(&waiter.copy, onWaitedStep, 0, check);
    return *session != nullptr;
}

ParamDbEditSession* paramDb_OpenEditSession(LbmVersion** granted, ParamEditCallback callback,
                                            uintptr_t argument, bool check) {
    LbmVersion* copy = std::exchange(*granted, nullptr);
    const uint8_t database = lbm_LogicalFileNumber(copy);
    if (!paramDb_IsReady() || database >= PARAM_DATABASES || self.sessions[database].copy) {
        sysErr_FatalStop(database);
    }
    const LbmVersion* loaded = paramDb_Loaded(database);
    uint8_t highestTable;
    if (loaded && lbm_HandleVersion(loaded) == lbm_HandleVersion(copy)) {
        highestTable = paramDb_TableCount(loaded);
    } else {
        highestTable = paramDb_VerifyHeader(copy);
        if (check && (highestTable == 0 || !isAccepted(copy))) {
            lbm_AbandonWrite(&copy);
            return nullptr;
        }
    }
    ParamDbEditSession& session = self.sessions[database];
    session.copy = copy;
    session.highestTable = highestTable;
    session.end = lbm_BlockCount(database) * LBM_BLOCK_SIZE;
    session.edition = editionOf(copy);
    session.callback = callback;
    session.argument = argument;
    cyg_semaphore_init(&session.finished, 0);
    paramDb_SetCopy(database, copy, highestTable);
    return &session;
}

LbmVersion* paramDb_EditHandle(ParamDbEditSession* session) {
    if (!session->copy) sysErr_FatalStop(databaseOf(*session));
    return session->copy;
}

void paramDb_WriteField(ParamDbEditSession* session, ParamField field, uint16_t record,
                        uint8_t element, uint32_t value) {
    if (session->busy) sysErr_FatalStop(field, record);
    const Target target = seek(*session, field, record);
    if (!target.exists || element >= target.count) return endStep(*session, REFUSED);
    session->own[0] = value;
    write(*session, target.elements + element * target.shape.width, target.shape.width, 1,
          {PARAM_LONGS, session->own});
}

void paramDb_WriteArray(ParamDbEditSession* session, ParamField field, uint16_t record,
                        uint16_t count, ParamElementKind kind, const void* source) {
    if (session->busy) sysErr_FatalStop(field, record);
    const Target target = seek(*session, field, record);
    if (!target.exists || count > target.count) return endStep(*session, REFUSED);
    write(*session, target.elements, target.shape.width, count, {kind, source});
}

void paramDb_WriteCount(ParamDbEditSession* session, ParamField field, uint16_t record,
                        uint32_t count) {
    if (session->busy) sysErr_FatalStop(field, record);
    const Target target = seek(*session, field, record);
    const ParamFieldInfo& shape = target.shape;
    if (!target.exists || count > shape.count) return endStep(*session, REFUSED);
    if (shape.countSize == 0) return endStep(*session, count == shape.count ? DONE : REFUSED);
    session->own[0] = count;
    write(*session, target.countAt, shape.countSize * 8u, 1, {PARAM_LONGS, session->own});
}

uint32_t paramDb_WaitEdit(ParamDbEditSession* session) {
    if (std::exchange(session->waiting, true)) sysErr_FatalStop(databaseOf(*session));
    cyg_semaphore_wait(&session->finished);
    session->waiting = false;
    return session->status;
}

void paramDb_BeginSchema(ParamDbEditSession* session, uint8_t highestTable) {
    if (session->busy) sysErr_FatalStop(highestTable);
    if (session->block) lbm_ReleaseWriter(&session->block);
    lbm_ClearAllBlocks(session->copy);
    session->highestTable = highestTable;
    session->end = tableStart(ParamFileHead::placeOf(highestTable + 1u));
    paramDb_SetCopy(databaseOf(*session), session->copy, highestTable);
}

void paramDb_CreateTable(ParamDbEditSession* session, uint8_t table, const ParamTableInfo& info) {
    if (session->busy) sysErr_FatalStop(table);
    ParamPlace place;
    const ParamField id = fieldOf(databaseOf(*session), table);
    if (paramDb_Lookup(session->copy, id, &place) != PARAM_NO_SUCH_TABLE ||
        info.headerBytes > PARAM_HEADER_BYTES.highest() ||
        info.recordBits > PARAM_RECORD_BITS.highest()) {
        return endStep(*session, REFUSED);
    }
    // The descriptors of the fields begin at a whole number of 32 bits.
    const uint32_t bits = info.headerBytes * 8u + info.recordCount * info.recordBits;
    const uint32_t fieldsAt = PARAM_DESCRIPTOR_SIZE + (bits + 31) / 32 * 4;
    const uint32_t start = session->end;
    const uint32_t end = tableStart(start + fieldsAt + info.fieldCount * 4u);
    if (end > lbm_BlockCount(databaseOf(*session)) * LBM_BLOCK_SIZE) {
        return endStep(*session, REFUSED);
    }
    session->end = end;
    const uint64_t descriptor =
        PARAM_FIELD_COUNT.put(info.fieldCount) | PARAM_RECORD_COUNT.put(info.recordCount) |
        PARAM_HEADER_BYTES.put(info.headerBytes) | PARAM_FIELDS_AT.put(fieldsAt / sizeof(Be16)) |
        PARAM_RECORD_BITS.put(info.recordBits);
    session->own[0] = static_cast<uint32_t>(descriptor);
    session->own[1] = static_cast<uint32_t>(descriptor >> 32);
    session->last = {ParamFileHead::placeOf(table) * 8, 32, (start - 2) / 2};
    write(*session, start * 8, 32, 2, {PARAM_LONGS, session->own}, writeLast);
}

void paramDb_DefineFields(ParamDbEditSession* session, uint8_t table, uint8_t headerByte,
                          uint8_t firstField, uint8_t count, const ParamFieldInfo& shape) {
    if (session->busy) sysErr_FatalStop(table, firstField);
    const uint8_t database = databaseOf(*session);
    ParamPlace place;
    // Where the field before ends; the table itself when there is none.
    const uint8_t before = firstField - 1;
    if (paramDb_Lookup(session->copy, fieldOf(database, table, before), &place) != PARAM_FOUND ||
        !isPossible(shape) || headerByte >= place.tableInfo.headerBytes ||
        firstField + count > place.tableInfo.fieldCount) {
        return endStep(*session, REFUSED);
    }
    uint32_t bitOffset = firstField == 0 ? 0 : place.bitOffset + bitsOf(place.fieldInfo);
    if (bitOffset + count * bitsOf(shape) > place.tableInfo.recordBits) {
        return endStep(*session, REFUSED);
    }
    for (uint32_t i = 0; i < count; i++, bitOffset += bitsOf(shape)) {
        session->own[i] = descriptorOf(shape, bitOffset);
    }
    paramDb_SetCopy(database, session->copy, session->highestTable);
    session->last = {(place.table + PARAM_DESCRIPTOR_SIZE + headerByte) * 8, 8, count};
    write(*session, (place.fields + firstField * 4u) * 8, 32, count, {PARAM_LONGS, session->own},
          writeLast);
}

void paramDb_StartCommit(ParamDbEditSession** session, ParamEditCallback callback,
                         uintptr_t argument) {
    seal(session, callback, argument, true, __builtin_return_address(0));
}

uint32_t paramDb_CommitEdit(ParamDbEditSession** session) {
    Waiter waiter;
    seal(
        session,
        [](ParamDbEditSession*, uint32_t status, uintptr_t waiting) {
            auto* asking = reinterpret_cast<Waiter*>(waiting);
            asking->status = status;
            cyg_semaphore_post(&asking->answered);
        },
        reinterpret_cast<uintptr_t>(&waiter), false, __builtin_return_address(0));
    cyg_semaphore_wait(&waiter.answered);
    return waiter.status;
}

void paramDb_CloseEdit(ParamDbEditSession** closed) {
    ParamDbEditSession& session = *std::exchange(*closed, nullptr);
    needIdle(session, __builtin_return_address(0));
    if (session.block) lbm_ReleaseWriter(&session.block);
    paramDb_SetCopy(databaseOf(session), nullptr);
    lbm_AbandonWrite(&session.copy);
}

uint32_t paramDb_StartEdition(ParamDbEditSession* session) {
    return session->edition = paramDb_Edition(databaseOf(*session)) + 1;
}

uint32_t paramDb_Edition(uint8_t database) {
    LbmVersion* version = lbm_OpenLogicalFile(database);
    const uint32_t edition = editionOf(version);
    blockCache_Release(&version);
    return edition;
}

void paramDb_TakeEditCallback(ParamDbEditSession* session, ParamEditCallback* callback,
                              uintptr_t* argument) {
    needIdle(*session, __builtin_return_address(0));
    *callback = std::exchange(session->callback, onWaitedStep);
    *argument = session->argument;
}

void paramDb_SetEditCallback(ParamDbEditSession* session, ParamEditCallback callback,
                             uintptr_t argument) {
    needIdle(*session, __builtin_return_address(0));
    session->callback = callback;
    session->argument = argument;
}
