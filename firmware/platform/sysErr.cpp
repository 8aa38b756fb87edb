#include "platform/sysErr.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <iterator>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/cpu.h"
#include "platform/crashDump.h"
#include "platform/jsonText.h"
#include "platform/osClock.h"
#include "platform/osMsg.h"
#include "platform/osVersion.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t ERROR_LOG_MAGIC = 0x835013A3;
constexpr size_t MOST_PLACES = 9;
constexpr size_t LONGEST_VERSION = 31;

enum RecordType : uint8_t {
    RECORD_LOG = 1,
    RECORD_VERSION = 2,
    RECORD_TEXT = 4,
    RECORD_OLD_EVENT = 6,  // by earlier firmware
    RECORD_TIME = 7,
    RECORD_EVENT = 8,
    RECORD_LAST_TYPE = 63,  // above: not finished, 4 bytes are stepped over
    RECORD_NONE = 255,      // erased flash
};

// Records as they stand on flash, in the ring, and in the buffer of a reader.
struct RecordHead {
    uint8_t type;
    uint8_t length;  // of the whole record
    Be16 unused;
};
struct LogRecord : RecordHead {
    Be32 magic;
};
struct VersionRecord : RecordHead {
    Be16 startBits;  // one more is cleared at each start, from the lowest on
    char text[LONGEST_VERSION];
};
struct TextRecord : RecordHead {
    char text[255 - sizeof(RecordHead)];
};
struct OldEventRecord : RecordHead {
    Be32 code;
    Be64 timeUs;
    Be32 places[(255 - 16) / sizeof(Be32)];
};
struct TimeRecord : RecordHead {
    uint8_t unused1[4];
    Be64 timeUs;
    Be32 seconds;
    uint8_t unused2[4];
};
struct EventRecord : RecordHead {
    Be32 code;
    Be64 timeUs;
    Be32 a;
    Be32 b;
    Be32 places[1 + MOST_PLACES];  // the caller first
};
static_assert(sizeof(LogRecord) == 8 && sizeof(TimeRecord) == 24 && sizeof(EventRecord) == 64);

// Where the part begins that makes a record's length.
constexpr size_t VERSION_TEXT_AT = sizeof(VersionRecord) - sizeof VersionRecord::text;
constexpr size_t VERSION_BITS_AT = VERSION_TEXT_AT - sizeof VersionRecord::startBits;
constexpr size_t OLD_EVENT_PLACES_AT = sizeof(OldEventRecord) - sizeof OldEventRecord::places;
constexpr size_t EVENT_PLACES_AT = sizeof(EventRecord) - sizeof EventRecord::places;

union AnyRecord {
    RecordHead head;
    LogRecord log;
    VersionRecord version;
    TextRecord text;
    OldEventRecord oldEvent;
    TimeRecord time;
    EventRecord event;
};

// The least length of each type; 0: no such type.
constexpr uint8_t leastLengths[] = {0, 8, 6, 0, 4, 0, 16, 24, 24};

// In RAM that a restart keeps, so what was not yet on flash gets there after it. Positions count on
// and on; taken modulo the ring's size they are places in it.
struct ErrorLogRegion {
    Be32 flashEnd;  // where the next record goes
    Be32 read;
    Be32 write;
    uint8_t busy;  // the record at the read position is being written to flash
    uint8_t ready;
    uint8_t unused[2];
    Be32 ringSize;
    uint8_t ring[];  // a type of 0: not complete yet
};
static_assert(sizeof(ErrorLogRegion) == 20);

constinit struct {
    ErrorLogRegion* region;
    bool clockSet;
    bool eventWritten;
    bool formatWanted;
    uint64_t clockUs;
    uint32_t clockSeconds;
    uint32_t written;  // of the record that is being written
    FlashProgramRequest request;
    EventRecord early[4];  // before the log is there
    uint8_t earlyCount;
} self{};

uint32_t blockSize() { return 1u << flash_PartitionBlockShift(FLASH_ERROR_LOG); }
uint32_t partitionSize() { return flash_PartitionBlockCount(FLASH_ERROR_LOG) * blockSize(); }

// A record never starts in the last byte of a block or of the ring.
uint32_t nextStart(uint32_t position, uint32_t size) {
    return position % size == size - 1 ? position + 1 : position;
}

void onWritten(FlashProgramRequest* request);
void onWorn(FlashProgramRequest* request);

// Type and length come first, with markers: a type above 63 tells that they are not complete.
void writePiece() {
    ErrorLogRegion& log = *self.region;
    const uint32_t source = (log.read + self.written) % log.ringSize;
    const uint32_t target = log.flashEnd + self.written;
    const uint32_t offset = target % blockSize();
    const uint32_t rest = log.ring[log.read % log.ringSize + 1] - self.written;
    const bool first = self.written == 0;
    self.request = {
        .partition = FLASH_ERROR_LOG,
        .block = target / blockSize(),
        .offset = offset,
        .length = first ? 2 : std::min({rest, log.ringSize - source, blockSize() - offset}),
        .firstMarker = first ? 7u : 0u,
        .lastMarker = first ? 6u : 0u,
        .source = log.ring + source,
        .done = onWritten,
        .failed = onWorn,
    };
    flash_QueueProgram(&self.request);
}

// Starts to write the oldest record, unless one is being written.
void flush() {
    ErrorLogRegion& log = *self.region;
    {
        const SchedulerLock lock;
        if (log.busy || log.read == log.write) return;
        log.read = nextStart(log.read, log.ringSize);
        if (log.ring[log.read % log.ringSize] == 0) return;  // who completes it comes here again
        log.flashEnd = nextStart(log.flashEnd, blockSize());
        const uint32_t length = log.ring[log.read % log.ringSize + 1];
        if (length > partitionSize() - log.flashEnd) return;  // the flash is full
        log.busy = 1;
        self.written = 0;
    }
    writePiece();
}

void format();

void onWritten(FlashProgramRequest* request) {
    ErrorLogRegion& log = *self.region;
    const uint32_t length = log.ring[log.read % log.ringSize + 1];
    self.written += request->length;
    if (self.written < length) return writePiece();
    for (uint32_t i = 0; i < length; i++) log.ring[(log.read + i) % log.ringSize] = 0;
    log.flashEnd = log.flashEnd + length;
    log.read = log.read + length;
    if (self.formatWanted) return osMsg_PostCall(TASK_ID_DATABASE, format);
    log.busy = 0;
    flush();
}

// The log ends before a block that takes no writes, as if the flash were full.
void onWorn(FlashProgramRequest*) {
    ErrorLogRegion& log = *self.region;
    log.flashEnd = partitionSize();
    if (self.formatWanted) return osMsg_PostCall(TASK_ID_DATABASE, format);
    log.busy = 0;
}

void append(const RecordHead& record) {
    ErrorLogRegion& log = *self.region;
    if (record.length < sizeof record || record.length > log.ringSize) {
        sysErr_FatalStop(record.length, log.ringSize);
    }
    uint32_t start;
    {
        const SchedulerLock lock;
        start = nextStart(log.write, log.ringSize);
        // Without room the flash has fallen behind, and the record is lost.
        if (!log.ready || start + record.length - log.read > log.ringSize) return;
        log.write = start + record.length;
    }
    const auto* bytes = reinterpret_cast<const uint8_t*>(&record);
    for (unsigned i = 1; i < record.length; i++) log.ring[(start + i) % log.ringSize] = bytes[i];
    log.ring[start % log.ringSize] = record.type;
    flush();
}

void appendTime() {
    append(
        TimeRecord{{RECORD_TIME, sizeof(TimeRecord), 0}, {}, self.clockUs, self.clockSeconds, {}});
}

void appendEvent(const EventRecord& record) {
    if (!self.eventWritten) {
        self.eventWritten = true;
        if (self.clockSet) appendTime();
    }
    append(record);
}

struct VersionText {
    char text[LONGEST_VERSION + 1];
};
VersionText currentVersion() {
    VersionText version{"QPD4F_E00_"};
    const size_t length = strlen(version.text);
    strncpy(version.text + length, baseLib_VersionNumberText(), LONGEST_VERSION - length);
    return version;
}

void appendVersion() {
    const VersionText version = currentVersion();
    VersionRecord record{{RECORD_VERSION, 0, 0}, 0xFFFF, {}};
    const size_t length = strlen(version.text);
    memcpy(record.text, version.text, length);
    record.length = static_cast<uint8_t>(VERSION_TEXT_AT + length);
    append(record);
}

// What lies beyond the partition reads as erased.
void read(uint32_t position, uint32_t length, void* destination) {
    auto* out = static_cast<uint8_t*>(destination);
    memset(out, RECORD_NONE, length);
    while (length > 0 && position < partitionSize()) {
        const uint32_t offset = position % blockSize();
        const uint32_t piece = std::min(length, blockSize() - offset);
        flash_ReadOrDie(FLASH_ERROR_LOG, position / blockSize(), offset, piece, out);
        position += piece;
        length -= piece;
        out += piece;
    }
}

void program(uint32_t position, const uint8_t* bytes, uint32_t length) {
    for (uint32_t i = 0; i < length; i++) {
        const uint32_t target = position + i;
        const uint32_t block = target / blockSize();
        if (!flash_Program(FLASH_ERROR_LOG, block, target % blockSize(), 1, bytes + i)) return;
    }
}

enum LogStep { LOG_RECORD, LOG_END, LOG_DAMAGED };

// Reads the record at a position, which moves on to the record's start; next is where to go on.
LogStep readRecord(uint32_t* position, AnyRecord* record, uint32_t* next) {
    *position = nextStart(*position, blockSize());
    if (*position + sizeof(RecordHead) > partitionSize()) return LOG_END;
    read(*position, sizeof(RecordHead), record);
    if (record->head.type == RECORD_NONE) return LOG_END;
    if (record->head.type > RECORD_LAST_TYPE) record->head.length = sizeof(RecordHead);
    const bool known = record->head.type < std::size(leastLengths);
    const unsigned least = known ? leastLengths[record->head.type] : 0;
    if (record->head.length < std::max<unsigned>(least, 2)) return LOG_DAMAGED;
    *next = *position + record->head.length;
    if (*next > partitionSize()) return LOG_DAMAGED;
    read(*position + 2, record->head.length - 2u, reinterpret_cast<uint8_t*>(record) + 2);
    return LOG_RECORD;
}

bool isFormatted() {
    LogRecord record;
    read(0, sizeof record, &record);
    return record.type == RECORD_LOG && record.magic == ERROR_LOG_MAGIC;
}

void clearRing(uint32_t ringSize) {
    ErrorLogRegion& log = *self.region;
    memset(&log, 0, sizeof log + ringSize);
    log.ringSize = ringSize;
}

// With busy set, so nobody writes meanwhile.
void format() {
    ErrorLogRegion& log = *self.region;
    self.formatWanted = true;
    log.ready = 0;
    bool erased = true;
    for (uint32_t block = 0; block < flash_PartitionBlockCount(FLASH_ERROR_LOG); block++) {
        erased = flashRam_EraseBlock(FLASH_ERROR_LOG, block) && erased;
    }
    const SchedulerLock lock;  // nobody's record may come before the first one
    clearRing(log.ringSize);
    if (!erased) log.flashEnd = partitionSize();
    log.ready = 1;
    self.formatWanted = false;
    self.eventWritten = false;  // the next one brings the time of day again
    append(LogRecord{{RECORD_LOG, sizeof(LogRecord), 0}, ERROR_LOG_MAGIC});
    appendVersion();
}

// Of the records that the last run left in the ring, those behind an incomplete one are lost.
void keepCompleteRecords() {
    ErrorLogRegion& log = *self.region;
    uint32_t end = log.read;
    while (end < log.write) {
        const uint32_t start = nextStart(end, log.ringSize);
        const uint8_t* record = log.ring + start % log.ringSize;
        if (record[0] == 0 || record[1] < sizeof(RecordHead) || start + record[1] > log.write)
            break;
        end = start + record[1];
    }
    log.write = end;
    for (uint32_t i = end; i < log.read + log.ringSize; i++) log.ring[i % log.ringSize] = 0;
}

struct LogScan {
    bool intact;
    uint32_t end;
    uint32_t versionAt;  // of the last version record; 0: none
    VersionRecord version;
};

// A record that the last run was writing counts as not there: it is written again, over itself.
LogScan scanLog(uint32_t unfinishedAt) {
    LogScan scan{true, 0, 0, {}};
    while (scan.end != unfinishedAt) {
        AnyRecord record;
        uint32_t next;
        const LogStep step = readRecord(&scan.end, &record, &next);
        if (step == LOG_DAMAGED) scan.intact = false;
        if (step != LOG_RECORD) break;
        if (record.head.type == RECORD_VERSION) {
            scan.versionAt = scan.end;
            scan.version = record.version;
        }
        scan.end = nextStart(next, blockSize());
    }
    return scan;
}

void appendTrace(JsonText* json, const Be32* places, size_t bytes) {
    const size_t count = bytes / sizeof(Be32);
    if (count == 0) return;
    json_Append(json, ",\"backTrace\":[");
    for (size_t i = 0; i < count; i++) {
        json_Append(json, "%s\"0x%x\"", i ? "," : "", static_cast<uint32_t>(places[i]));
    }
    json_Append(json, "]");
}

void appendRecord(JsonText* json, const AnyRecord& record) {
    const size_t length = record.head.length;
    json_Append(json, "{\"tag\":%u", record.head.type);
    switch (record.head.type) {
        case RECORD_VERSION: {
            const unsigned bits = record.version.startBits;
            json_Append(json, ",\"boots\":%u,\"FWVERSION\":",
                        bits ? static_cast<unsigned>(__builtin_ctz(bits)) + 1 : 9999);
            json_AppendString(json, record.version.text,
                              std::min(length - VERSION_TEXT_AT, LONGEST_VERSION));
            break;
        }
        case RECORD_TEXT:
            json_Append(json, ",\"msg\":");
            json_AppendString(json, record.text.text, length - sizeof(RecordHead));
            break;
        case RECORD_OLD_EVENT:
            json_Append(json, ",\"line\":%d,\"time_us\":%llu",
                        static_cast<int32_t>(record.oldEvent.code),
                        static_cast<unsigned long long>(record.oldEvent.timeUs));
            appendTrace(json, record.oldEvent.places, length - OLD_EVENT_PLACES_AT);
            break;
        case RECORD_TIME: {
            json_Append(json, ",\"time_us\":%llu",
                        static_cast<unsigned long long>(record.time.timeUs));
            const time_t seconds = static_cast<uint32_t>(record.time.seconds);
            tm date;
            if (!gmtime_r(&seconds, &date)) break;
            json_Append(json, ",\"date_time\":\"%04d-%02d-%02d %02d:%02d:%02d\"",
                        date.tm_year + 1900, date.tm_mon + 1, date.tm_mday, date.tm_hour,
                        date.tm_min, date.tm_sec);
            break;
        }
        case RECORD_EVENT:
            json_Append(json, ",\"line\":%d,\"time_us\":%llu,\"aux1\":\"0x%x\",\"aux2\":\"0x%x\"",
                        static_cast<int32_t>(record.event.code),
                        static_cast<unsigned long long>(record.event.timeUs),
                        static_cast<uint32_t>(record.event.a),
                        static_cast<uint32_t>(record.event.b));
            appendTrace(json, record.event.places, length - EVENT_PLACES_AT);
            break;
    }
    json_Append(json, "},\n");
}

}  // namespace

int sysErr_Record(int code, uintptr_t a, uintptr_t b) {
    return sysErr_RecordAt(__builtin_return_address(0), code, a, b);
}

int sysErr_RecordAt(const void* caller, int code, uintptr_t a, uintptr_t b) {
    const auto place = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(caller));
    EventRecord record{{RECORD_EVENT, 0, 0},     static_cast<uint32_t>(code),
                       osClock_Microseconds(),   static_cast<uint32_t>(a),
                       static_cast<uint32_t>(b), {place}};
    const size_t outside =
        sysErr_WalkFrames(reinterpret_cast<uintptr_t>(__builtin_frame_address(0)), place,
                          record.places + 1, MOST_PLACES);
    record.length = static_cast<uint8_t>(EVENT_PLACES_AT + (1 + outside) * sizeof(Be32));
    if (self.region) {
        appendEvent(record);
    } else if (self.earlyCount < std::size(self.early)) {
        self.early[self.earlyCount++] = record;
    }
    return code;
}

size_t sysErr_WalkFrames(uintptr_t frame, uint32_t place, Be32* out, size_t most) {
    uint32_t places[20];
    const size_t count = cpu_WalkFrames(frame, places, std::min(most + 3, std::size(places)));
    const uint32_t* end = places + count;
    const uint32_t* found = std::find<const uint32_t*>(places, end, place);
    const uint32_t* first = found == end ? places : found + 1;
    return static_cast<size_t>(std::copy_n(first, std::min<size_t>(end - first, most), out) - out);
}

void sysErr_LogInit(void* region, uint32_t regionSize, bool regionNew) {
    constexpr uint32_t nothing = ~0u;
    self.region = static_cast<ErrorLogRegion*>(region);
    ErrorLogRegion& log = *self.region;
    const uint32_t ringSize = regionSize - sizeof log;
    uint32_t unfinishedAt = nothing;
    if (!regionNew && log.ready && log.ringSize == ringSize && log.read <= log.write &&
        log.write - log.read <= ringSize && log.flashEnd <= partitionSize() - sizeof(RecordHead)) {
        if (log.busy) unfinishedAt = log.flashEnd;
        keepCompleteRecords();
    } else {
        clearRing(ringSize);
    }
    const LogScan scan = isFormatted() ? scanLog(unfinishedAt) : LogScan{};
    const VersionText version = currentVersion();
    const size_t versionLength = scan.version.length - VERSION_TEXT_AT;
    if (!scan.intact || !scan.versionAt || versionLength > LONGEST_VERSION) {
        log.busy = 1;
        format();
    } else {
        log.flashEnd = scan.end;
        log.ready = 1;
        log.busy = 0;
        if (versionLength == strlen(version.text) &&
            !memcmp(scan.version.text, version.text, versionLength)) {
            const Be16 startBits = static_cast<uint16_t>(scan.version.startBits << 1);
            program(scan.versionAt + VERSION_BITS_AT, startBits.bytes, sizeof startBits);
        } else {
            appendVersion();
        }
        flush();
    }
    for (unsigned i = 0; i < self.earlyCount; i++) appendEvent(self.early[i]);
}

void sysErr_LogText(const char* text) {
    if (!self.region) return;
    TextRecord record{{RECORD_TEXT, 0, 0}, {}};
    const size_t length = strnlen(text, sizeof record.text);
    memcpy(record.text, text, length);
    record.length = static_cast<uint8_t>(sizeof(RecordHead) + length);
    append(record);
}

void sysErr_LogSetClock(uint64_t us, uint32_t seconds) {
    if (self.clockSet) return;
    self.clockSet = true;
    self.clockUs = us;
    self.clockSeconds = seconds;
    if (self.eventWritten) appendTime();
}

void sysErr_LogFormat() {
    if (!self.region) sysErr_FatalStop();
    {
        const SchedulerLock lock;
        if (self.region->busy) {  // whoever writes formats afterwards
            self.formatWanted = true;
            return;
        }
        self.region->busy = 1;
    }
    format();
}

bool sysErr_LogAwaitsFormat() { return self.formatWanted; }

bool sysErr_LogToJson(char* buffer, size_t size, uint32_t* position) {
    JsonText json{buffer, size, 0, false};
    if (*position == 0) {
        if (!isFormatted()) {
            json_Append(&json, "\"NOT FORMATTED\"\n");
            return true;
        }
        json_Append(&json, "[");
        *position = sizeof(LogRecord);
    }
    AnyRecord record;
    uint32_t next;
    while (readRecord(position, &record, &next) == LOG_RECORD) {
        const size_t start = json.length;
        appendRecord(&json, record);
        if (json.full) {
            buffer[start] = 0;
            return false;
        }
        *position = next;
    }
    if (json.length > 1) {
        buffer[json.length - 2] = ']';  // the last record's comma
    } else {
        json_Append(&json, "]");
    }
    return true;
}

int32_t sysErr_LogRecordCount() {
    if (!isFormatted()) return -1;
    int32_t count = 0;
    AnyRecord record;
    uint32_t position = sizeof(LogRecord);
    uint32_t next;
    LogStep step;
    while ((step = readRecord(&position, &record, &next)) == LOG_RECORD) {
        switch (record.head.type) {
            case RECORD_VERSION:
            case RECORD_TIME:
                break;
            case RECORD_TEXT:
            case RECORD_OLD_EVENT:
            case RECORD_EVENT:
                count++;
                break;
            case 3:
            case 5:
                return -3;
            default:
                return -2;
        }
        position = next;
    }
    return step == LOG_END ? count : -2;
}
