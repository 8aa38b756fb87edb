#include "storage/files/smlog.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/bits.h"
#include "platform/kernel.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"
#include "settings/links.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"
#include "storage/files/flashFs.h"

namespace {

// --- A record as it lies in its file

constexpr uint8_t ERASED = 0xFF;       // its first byte where the newest records end
constexpr uint8_t FLAG_ERASED = 0x80;  // these two are cleared in every record
constexpr uint8_t FLAG_UNFINISHED = 0x40;
constexpr uint8_t FLAG_ODD_PASS = 0x20;  // of the circle
constexpr uint8_t FLAG_EVENT = 0x10;     // cleared where it tells how many were lost
constexpr uint8_t FLAGS_UNUSED = 0x0F;

struct RecordHead {
    uint8_t flags;
    uint8_t stamp[6];
};
static_assert(sizeof(RecordHead) == 7);

struct LossPayload {
    uint8_t zero;
    Be16 count;
};

// The stamp with a calendar time; without one 0xFF and the radio's own milliseconds.
constexpr BitField STAMP_SOURCE{0, 2};
constexpr BitField STAMP_YEAR{2, 10};
constexpr BitField STAMP_MONTH{12, 4};
constexpr BitField STAMP_DAY{16, 5};
constexpr BitField STAMP_HOUR{21, 5};
constexpr BitField STAMP_MINUTE{26, 6};
constexpr BitField STAMP_SECOND{32, 6};
constexpr BitField STAMP_NO_CALENDAR{0, 8};
constexpr BitField STAMP_MS{8, 40};

constexpr uint16_t LARGEST_PAYLOAD = 60;
constexpr size_t BUFFERS = 5;

struct SmlogWriter;

}  // namespace

struct SmlogRecord {
    SmlogRecord* next;
    uint64_t acquiredMs;
    SmlogWriter* writer;
    bool tellsLoss;
    uint8_t bytes[sizeof(RecordHead) + LARGEST_PAYLOAD + 1];  // and the mark of the end
};

namespace {

constexpr int32_t LOSS_TOLD = -1;

struct SmlogWriter {
    const SmlogClientDescriptor* row;
    FsRequest request;  // one at a time
    FsFileRecord* file;
    SmlogRecord records[BUFFERS];
    SmlogRecord* free;
    SmlogRecord* pending;
    int32_t lost;  // LOSS_TOLD: a record about it is on its way
    uint32_t offset;
    bool oddPass;
    bool ready;
    bool busy;  // one record is being written, others may wait

    uint32_t recordSize() const { return sizeof(RecordHead) + row->payloadSize; }
    uint32_t nextOffset() const {  // 0: the circle begins anew
        return offset + 2 * recordSize() < row->fileSize ? offset + recordSize() : 0;
    }
};

constinit struct {
    bool started;
    bool enabled;
    bool toPort;
    void (*send)(const SmlogFrame& frame);
    void (*listener)(bool ready);
    bool (*readClock)(tm* calendar, bool* automatic);
    SmlogWriter writers[std::size(smlog_clients)];
} self{};

SmlogWriter& writerOf(SmlogClient client) {
    for (SmlogWriter& writer : self.writers) {
        if (writer.row && writer.row->client == client) return writer;
    }
    sysErr_FatalStop(client);
}

// --- What starts by itself

uint32_t autoStartMask() {
    Be32 mask;
    persStore_ReadItem(PERS_ITEM_EVENT_RECORD_KINDS, &mask, sizeof mask);
    return mask;
}

template <class Value>
void store(PersItem item, Value value) {
    persStore_SaveItem(item, &value, sizeof value);
}

// The settings of the personality count until somebody changes them in the radio.
void smlog_ApplyConfiguration() {
    constexpr struct {
        ParamField on;
        uint16_t bit;
    } rows[] = {
        {ports_recordsQuality, 0},
        {ports_recordsQuality, SMLOG_QUALITY},
        {ports_recordsDiagnostics, SMLOG_DIAGNOSTICS},
        {ports_recordsLocation, SMLOG_LOCATION},
        {ports_recordsKeys, SMLOG_KEYS},
    };
    uint8_t applied;
    if (persStore_ReadItem(PERS_ITEM_EVENT_RECORDS_SET, &applied, sizeof applied)) return;
    store(PERS_ITEM_EVENT_RECORDS_SET, uint8_t{1});
    for (const auto& row : rows) smlog_SetClientAutoStart(row.bit, paramDb_ReadField(row.on) == 1);
    smlog_SetAutoStart(paramDb_ReadField(ports_recordsAtStart) == 1);
}

void smlog_CheckReadyListener() {
    if (!self.listener || !self.started) return;
    const bool isOff = !self.enabled && !smlog_GetAutoStart();
    const bool isReady = smlog_IsAnyClientReady() && (!self.toPort || self.send);
    if (isOff || isReady) std::exchange(self.listener, nullptr)(!isOff);
}

// --- Writing

void smlog_FinishHeader(SmlogRecord& record) {
    uint8_t flags = FLAGS_UNUSED;
    if (record.writer->oddPass) flags |= FLAG_ODD_PASS;
    if (!record.tellsLoss) flags |= FLAG_EVENT;
    RecordHead head{.flags = flags};
    tm now;
    bool automatic;
    if (self.readClock && self.readClock(&now, &automatic)) {
        baseLib_BitFieldWrite(STAMP_SOURCE, automatic ? 1 : 2, head.stamp);
        baseLib_BitFieldWrite(STAMP_YEAR, now.tm_year - 100, head.stamp);
        baseLib_BitFieldWrite(STAMP_MONTH, now.tm_mon + 1, head.stamp);
        baseLib_BitFieldWrite(STAMP_DAY, now.tm_mday, head.stamp);
        baseLib_BitFieldWrite(STAMP_HOUR, now.tm_hour, head.stamp);
        baseLib_BitFieldWrite(STAMP_MINUTE, now.tm_min, head.stamp);
        baseLib_BitFieldWrite(STAMP_SECOND, now.tm_sec, head.stamp);
    } else {
        baseLib_BitFieldWrite(STAMP_NO_CALENDAR, 0xFF, head.stamp);
        baseLib_BitFieldWrite(STAMP_MS, record.acquiredMs, head.stamp);
    }
    memcpy(record.bytes, &head, sizeof head);
}

void smlog_ReleaseRecord(SmlogRecord& record);
void createFile(SmlogWriter& writer);

void smlog_OnWriteDone(FsStatus status, FsFileRecord*, FsRequest* request) {
    auto& record = *reinterpret_cast<SmlogRecord*>(request->context);
    SmlogWriter& writer = *record.writer;
    if (status == FS_DONE) {
        writer.offset = writer.nextOffset();
        if (writer.offset == 0) writer.oddPass = !writer.oddPass;
    } else {
        const SchedulerLock lock;
        if (writer.lost != LOSS_TOLD) writer.lost++;
    }
    if (status == FS_NOT_FOUND) {  // somebody has removed it
        writer.ready = false;
        flashFs_FreeHandleBuffer(&writer.file);
        createFile(writer);
    }
    smlog_ReleaseRecord(record);
}

void smlog_WriteToFile(SmlogRecord& record) {
    SmlogWriter& writer = *record.writer;
    const uint32_t size = writer.recordSize();
    record.bytes[size] = ERASED;
    writer.request = {
        .context = reinterpret_cast<uintptr_t>(&record),
        .done = smlog_OnWriteDone,
        .file = writer.file,
        .offset = writer.offset,
        .length = writer.nextOffset() == 0 ? size : size + 1,
        .data = record.bytes,
    };
    flashFs_RequestCode1(&writer.request);
}

// A record keeps its buffer until the port has sent it: so a slow port holds five of each kind.
void smlog_WriteToStream(SmlogRecord& record) {
    const SmlogWriter& writer = *record.writer;
    if (!self.send) return smlog_ReleaseRecord(record);
    const size_t pathLength = strlen(writer.row->path);
    const auto length = static_cast<uint16_t>(pathLength + 1 + writer.recordSize());
    const Be16 head = length;
    const uint32_t size = sizeof head + length;
    auto* data = static_cast<uint8_t*>(osHeap_Alloc(size));
    uint8_t* end = std::copy_n(head.bytes, sizeof head, data);
    end = std::copy_n(writer.row->path, pathLength, end);
    *end++ = '/';
    std::copy_n(record.bytes, writer.recordSize(), end);
    const auto gone = [](uintptr_t sent) {
        smlog_ReleaseRecord(*reinterpret_cast<SmlogRecord*>(sent));
    };
    self.send({data, size, gone, reinterpret_cast<uintptr_t>(&record)});
}

void smlog_WriteNext(SmlogWriter& writer) {
    SmlogRecord* record;
    {
        const SchedulerLock lock;
        record = writer.pending;
        writer.busy = record != nullptr;
        if (record) writer.pending = std::exchange(record->next, nullptr);
    }
    if (!record) return;
    smlog_FinishHeader(*record);
    if (self.toPort) return smlog_WriteToStream(*record);
    smlog_WriteToFile(*record);
}

void smlog_ReleaseRecord(SmlogRecord& record) {
    SmlogWriter& writer = *record.writer;
    int32_t lost;
    {
        const SchedulerLock lock;
        lost = std::exchange(writer.lost, writer.lost > 0 ? LOSS_TOLD : 0);
        if (lost <= 0) record.next = std::exchange(writer.free, &record);
    }
    if (lost > 0) {
        record.tellsLoss = true;
        record.acquiredMs = osClock_Milliseconds();
        const LossPayload payload{.count = static_cast<uint16_t>(std::min(lost, 0xFFFF))};
        memset(smlog_Payload(&record), 0, writer.row->payloadSize);
        memcpy(smlog_Payload(&record), &payload, sizeof payload);
        smlog_SubmitRecord(&record);
    }
    if (self.started && writer.ready) smlog_WriteNext(writer);
}

// --- Opening the files

void smlog_OnFileCreated(FsStatus status, FsFileRecord* created, FsRequest* request) {
    auto& writer = *reinterpret_cast<SmlogWriter*>(request->context);
    if (status != FS_DONE) return;  // no room: nothing of this kind is recorded
    writer.file = created;
    writer.offset = 0;
    writer.oddPass = false;
    writer.ready = self.started;
    if (writer.ready && writer.busy) smlog_WriteNext(writer);
    osMsg_Call<smlog_CheckReadyListener>(TASK_ID_PERS);
}

void createFile(SmlogWriter& writer) {
    writer.request = {
        .context = reinterpret_cast<uintptr_t>(&writer),
        .done = smlog_OnFileCreated,
        .name = writer.row->path,
    };
    flashFs_RequestAllocate(&writer.request);
}

// Where the newest records end, by halving. False: the file isn't one of ours.
bool findEnd(SmlogWriter& writer) {
    constexpr uint32_t BLOCK = 512;
    const uint32_t size = writer.recordSize();
    const uint32_t records = flashFs_Size(writer.file) / size;
    if (records == 0) return flashFs_Size(writer.file) == 0;
    if (records * size > writer.row->fileSize) return false;

    const auto flagsOf = [&](uint32_t record) {
        uint8_t flags;
        flashFs_Read(writer.file, record * size, sizeof flags, &flags);
        return flags;
    };
    const auto isUnfinished = [](uint8_t flags) {
        return (flags & (FLAG_ERASED | FLAG_UNFINISHED)) == FLAG_UNFINISHED;
    };
    uint32_t first = 0;
    while (isUnfinished(flagsOf(first))) {
        if (++first == records) return false;
    }
    if (flagsOf(first) & FLAG_ERASED) {  // the circle has just begun anew
        const uint32_t inNextBlock = BLOCK / size + 1;
        if (records <= inNextBlock) return false;
        writer.oddPass = !(flagsOf(inNextBlock) & FLAG_ODD_PASS);
        return true;
    }

    const uint8_t pass = flagsOf(first) & FLAG_ODD_PASS;
    uint32_t newest = first;
    uint32_t end = records;
    while (end - newest > 1) {
        const uint32_t middle = (newest + end) / 2;
        uint32_t probe = middle;
        while (probe > newest && isUnfinished(flagsOf(probe))) probe--;
        const uint8_t flags = flagsOf(probe);
        const bool isOfPass = !(flags & FLAG_ERASED) && (flags & FLAG_ODD_PASS) == pass;
        if (probe == newest || isOfPass) {
            newest = middle;
        } else {
            end = probe;
        }
    }
    const bool hasRoom = (end + 1) * size < writer.row->fileSize;
    writer.offset = hasRoom ? end * size : 0;
    writer.oddPass = (pass != 0) == hasRoom;
    return true;
}

void startWriter(SmlogWriter& writer) {
    if (self.toPort) {
        writer.ready = true;
        return;
    }
    if (flashFs_Open(&writer.file, writer.row->path) != 0) return createFile(writer);
    writer.ready = findEnd(writer);
    if (writer.ready) return;
    flashFs_FreeHandleBuffer(&writer.file);
    createFile(writer);
}

}  // namespace

void smlog_Start() {
    if (self.started) return;
    smlog_ApplyConfiguration();
    for (size_t i = 0; i < std::size(smlog_clients); i++) {
        SmlogWriter& writer = self.writers[i];
        writer = {.row = &smlog_clients[i]};
        for (SmlogRecord& record : writer.records) {
            record.writer = &writer;
            record.next = std::exchange(writer.free, &record);
        }
    }
    self.toPort = smlog_GetOutputMode() == PORTS_RECORDS_TO_PORT;
    self.enabled = smlog_GetAutoStart();
    self.started = true;
    for (SmlogWriter& writer : self.writers) {
        if (smlog_IsClientAutoStart(writer.row->client)) startWriter(writer);
    }
    smlog_CheckReadyListener();
}

void smlog_Stop() {
    self.started = self.enabled = false;
    for (SmlogWriter& writer : self.writers) writer.ready = false;
}

SmlogRecord* smlog_AcquireRecord(SmlogClient client) {
    if (!self.started || !self.enabled) return nullptr;
    SmlogWriter& writer = writerOf(client);
    if (!writer.ready) return nullptr;
    SmlogRecord* record;
    {
        const SchedulerLock lock;
        record = writer.free;
        if (record) {
            writer.free = std::exchange(record->next, nullptr);
        } else if (writer.lost != LOSS_TOLD) {
            writer.lost++;
        }
    }
    if (!record) return nullptr;
    record->acquiredMs = osClock_Milliseconds();
    record->tellsLoss = false;
    return record;
}

uint8_t* smlog_Payload(SmlogRecord* record) { return record->bytes + sizeof(RecordHead); }

void smlog_SubmitRecord(SmlogRecord* record) {
    if (!self.started) sysErr_Record(249);
    SmlogWriter& writer = *record->writer;
    bool wasBusy;
    {
        const SchedulerLock lock;
        SmlogRecord** end = &writer.pending;
        while (*end) end = &(*end)->next;
        *end = record;
        wasBusy = std::exchange(writer.busy, true);
    }
    if (!wasBusy && self.started) smlog_WriteNext(writer);
}

bool smlog_EnableLogging() {
    if (!self.started) return false;
    if (!std::exchange(self.enabled, true)) smlog_SetAutoStart(true);
    return true;
}
void smlog_DisableLogging() {
    if (std::exchange(self.enabled, false)) smlog_SetAutoStart(false);
}
bool smlog_IsLoggingEnabled() { return self.started && self.enabled; }
bool smlog_IsAnyClientReady() {
    return self.enabled && std::any_of(std::begin(self.writers), std::end(self.writers),
                                       [](const SmlogWriter& writer) { return writer.ready; });
}

bool smlog_GetAutoStart() {
    uint8_t on;
    return persStore_ReadItem(PERS_ITEM_EVENT_RECORDS_ON, &on, sizeof on) && on == 1;
}
void smlog_SetAutoStart(bool on) { store(PERS_ITEM_EVENT_RECORDS_ON, uint8_t{on}); }

bool smlog_IsClientAutoStart(uint16_t client) {
    if (client < 32) return autoStartMask() >> client & 1;
    sysErr_Record(153, client);
    return false;
}
void smlog_SetClientAutoStart(uint16_t client, bool on) {
    if (client >= 32) {
        sysErr_Record(171, client);
        return;
    }
    const uint32_t bit = 1u << client;
    store(PERS_ITEM_EVENT_RECORD_KINDS, Be32(on ? autoStartMask() | bit : autoStartMask() & ~bit));
}

void smlog_SetReadyListener(void (*listener)(bool ready)) {
    if (self.listener) return;
    self.listener = listener;
    smlog_CheckReadyListener();
}

void smlog_SetClock(bool (*read)(tm* calendar, bool* automatic)) { self.readClock = read; }

ParamPortsRecordsTo smlog_GetOutputMode() {
    if (!paramDb_IsLoaded(1)) return PORTS_RECORDS_TO_FILES;  // keys are pressed there, too
    return static_cast<ParamPortsRecordsTo>(paramDb_ReadField(ports_recordsTo));
}
uint32_t smlogPort_GetPortSelector() { return paramDb_ReadField(ports_recordPort); }
uint8_t smlogPort_GetSpeedCode() {
    constexpr uint8_t DEFAULT = 5;
    return paramDb_IsLoaded(1) ? paramDb_ReadField(ports_recordSpeed) : DEFAULT;
}
void smlogPort_SetSender(void (*send)(const SmlogFrame& frame)) {
    self.send = send;
    smlog_CheckReadyListener();
}
