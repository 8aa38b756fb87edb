#include "storage/config/paramDb.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

#include "platform/BaseLibrary/textCodec.h"
#include "platform/kernel.h"
#include "platform/sysErr.h"
#include "storage/config/paramFormat.h"
#include "storage/files/lbm.h"

namespace {

constexpr uint16_t NONE = 0x100;  // in the place of a number of 8 bits

// The table and the field that were looked up last in a version.
struct Lookup {
    uint32_t content;  // number of the version's content; 0: none
    uint8_t highestTable;
    uint16_t table;
    uint16_t field;
    ParamPlace place;
};

struct Slot {
    LbmVersion* loaded;
    uint32_t content;
    Lookup lookup;
    const LbmVersion* copy;
    Lookup copyLookup;  // the editor's alone
};

// A block that was read lately: the flash takes ten times as long.
struct RecentBlock {
    uint32_t content;
    uint32_t block;
    uint8_t bytes[LBM_BLOCK_SIZE];
};

constinit struct {
    bool ready;
    bool checked;
    Slot slots[PARAM_DATABASES];
    RecentBlock recent[32];  // those of a version follow each other
} self{};

uint8_t databaseOf(ParamField field) { return static_cast<uint8_t>(field >> 16); }

ParamField fieldOf(const LbmVersion* version, uint8_t table, uint8_t field = 0xFF) {
    return static_cast<ParamField>(lbm_LogicalFileNumber(version) << 16 | table << 8 | field);
}

// --- Reading a version

constexpr uint32_t WORD_BITS = 16;

// A version while somebody reads it. The scheduler is locked, so that what is in RAM can be used
// where it is; only the flash is read without the lock.
struct Reader {
    SchedulerLock lock;
    const LbmVersion* version;     // null: not loaded
    uint32_t content;              // 0: it changes, nothing of it is kept
    LbmVersion* unheld = nullptr;  // the loaded version while the lock alone protects it,
    LbmVersion* held = nullptr;    // and from the first read of the flash on

    // The given version when it is of the database, else the loaded one.
    Reader(const LbmVersion* given, uint8_t database) {
        const Slot& slot = self.slots[database];
        if (given && lbm_LogicalFileNumber(given) == database) {
            version = given;
            content = given == slot.copy ? 0 : lbm_HandleVersion(given);
        } else {
            version = unheld = slot.loaded;
            content = slot.content;
        }
    }
    explicit Reader(const LbmVersion* given) : Reader(given, lbm_LogicalFileNumber(given)) {}
    ~Reader() {
        if (held) blockCache_Release(&held);
    }
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    void readFlash(uint32_t block, uint32_t offset, uint32_t length, void* destination) {
        if (unheld) lbm_AddRef(held = std::exchange(unheld, nullptr));
        cyg_scheduler_unlock();
        lbm_Read(version, block, offset, length, destination);
        cyg_scheduler_lock();
    }

    const uint8_t* recentBlock(uint32_t block) {
        RecentBlock& recent = self.recent[(block + content) % std::size(self.recent)];
        if (recent.content != content || recent.block != block) {
            uint8_t bytes[LBM_BLOCK_SIZE];  // another thread may use the place meanwhile
            readFlash(block, 0, sizeof bytes, bytes);
            recent.content = content;
            recent.block = block;
            memcpy(recent.bytes, bytes, sizeof bytes);
        }
        return recent.bytes;
    }

    void read(uint32_t byte, uint32_t length, void* destination) {
        auto* out = static_cast<uint8_t*>(destination);
        while (length > 0) {
            const uint32_t block = byte / LBM_BLOCK_SIZE;
            const uint32_t offset = byte % LBM_BLOCK_SIZE;
            const uint32_t part = std::min(length, LBM_BLOCK_SIZE - offset);
            if (content) {
                memcpy(out, recentBlock(block) + offset, part);
            } else {
                readFlash(block, offset, part, out);
            }
            byte += part;
            out += part;
            length -= part;
        }
    }

    uint32_t readBits(uint32_t bit, uint32_t width) {
        if (width > PARAM_MOST_WIDTH) sysErr_FatalStop(width);
        const uint32_t before = bit % WORD_BITS;
        const uint32_t count = (before + width + WORD_BITS - 1) / WORD_BITS;
        Be16 words[3];
        read(bit / WORD_BITS * sizeof(Be16), count * sizeof(Be16), words);
        uint64_t bits = 0;
        for (uint32_t i = count; i-- > 0;) bits = bits << WORD_BITS | words[i];
        return static_cast<uint32_t>(bits >> before & ((uint64_t{1} << width) - 1));
    }

    uint64_t readDescriptor(uint32_t byte, uint32_t size) {
        Be32LowFirst halves[2]{};
        read(byte, size, halves);
        return halves[0] | uint64_t{halves[1]} << 32;
    }
};

// --- Finding a field

ParamLookup findTable(Reader& reader, uint8_t table, Lookup& lookup) {
    if (table > lookup.highestTable) return PARAM_ABOVE_HIGHEST_TABLE;
    if (table == lookup.table) return PARAM_FOUND;
    lookup.table = lookup.field = NONE;
    const auto place = static_cast<uint32_t>(
        reader.readDescriptor(ParamFileHead::placeOf(table), sizeof(Be32LowFirst)));
    if (place == PARAM_NO_TABLE) return PARAM_NO_SUCH_TABLE;

    ParamPlace& found = lookup.place;
    found.table = 2 * place + 2;
    const uint64_t bits = reader.readDescriptor(found.table, PARAM_DESCRIPTOR_SIZE);
    found.fields = found.table + 2 * PARAM_FIELDS_AT.of(bits);
    found.tableInfo = {
        .recordBits = static_cast<uint16_t>(PARAM_RECORD_BITS.of(bits)),
        .recordCount = static_cast<uint16_t>(PARAM_RECORD_COUNT.of(bits)),
        .headerBytes = static_cast<uint8_t>(PARAM_HEADER_BYTES.of(bits)),
        .fieldCount = static_cast<uint8_t>(PARAM_FIELD_COUNT.of(bits)),
    };
    lookup.table = table;
    return PARAM_FOUND;
}

ParamLookup findField(Reader& reader, uint8_t field, Lookup& lookup) {
    if (field == lookup.field) return PARAM_FOUND;
    ParamPlace& found = lookup.place;
    if (field >= found.tableInfo.fieldCount) return PARAM_NO_SUCH_FIELD;
    const uint64_t bits =
        reader.readDescriptor(found.fields + field * sizeof(Be32LowFirst), sizeof(Be32LowFirst));
    found.fieldInfo = {
        .width = static_cast<uint8_t>(PARAM_WIDTH.of(bits)),
        .countSize = static_cast<uint8_t>(PARAM_COUNT_SIZE.of(bits)),
        .count = static_cast<uint16_t>(PARAM_COUNT.of(bits)),
    };
    found.bitOffset = static_cast<uint16_t>(PARAM_BIT_OFFSET.of(bits));
    lookup.field = field;
    return PARAM_FOUND;
}

enum Wanted : uint8_t { ONLY_TABLE, TABLE_AND_FIELD };

ParamLookup lookUp(Reader& reader, ParamField id, Wanted wanted, ParamPlace* place) {
    Slot& slot = self.slots[databaseOf(id)];
    const auto table = static_cast<uint8_t>(id >> 8);
    const auto field = static_cast<uint8_t>(id);
    Lookup& kept = reader.content ? slot.lookup : slot.copyLookup;
    if (kept.content == reader.content && kept.table == table &&
        (kept.field == field || wanted == ONLY_TABLE)) {
        *place = kept.place;
        return PARAM_FOUND;
    }
    Lookup lookup = kept;  // other readers use it while this one waits for the flash
    if (lookup.content != reader.content) {
        lookup = {.content = reader.content, .table = NONE, .field = NONE};
        reader.read(offsetof(ParamFileHead, highestTable) + 1, 1, &lookup.highestTable);
    }
    ParamLookup result = findTable(reader, table, lookup);
    if (result == PARAM_FOUND && wanted == TABLE_AND_FIELD) {
        result = findField(reader, field, lookup);
    }
    *place = lookup.place;
    kept = lookup;
    return result;
}

// --- Reading a field

struct FieldReader : Reader {
    const void* caller;  // is held responsible
    ParamField field;
    ParamPlace place;

    FieldReader(const LbmVersion* given, ParamField read, const void* returnAddress)
        : Reader(given, needDatabase(read, returnAddress)), caller(returnAddress), field(read) {}

    static uint8_t needDatabase(ParamField field, const void* caller) {
        const uint8_t database = databaseOf(field);
        if (!self.ready || database >= PARAM_DATABASES) sysErr_FatalStopAt(caller, field, 0);
        return database;
    }

    [[noreturn]] void stop(uintptr_t a, uintptr_t b = 0) const { sysErr_FatalStopAt(caller, a, b); }

    // Settings of any tool may name what they don't hold, or have lost their order.
    void noteBadSettings(uintptr_t value) const {
        constexpr int BAD_SETTINGS = 1373;
        sysErr_RecordAt(caller, BAD_SETTINGS, field, value);
    }

    ParamLookup seek(Wanted wanted) { return lookUp(*this, field, wanted, &place); }

    void needField() {
        if (!version) stop(field);
        if (const ParamLookup result = seek(TABLE_AND_FIELD)) stop(result, field);
    }
    void needField(uint8_t how) {
        if ((how & PARAM_CHECKED) && unheld && !self.checked) stop(field);
        needField();
    }
    bool hasRecord(uint16_t record) const { return record < place.tableInfo.recordCount; }

    // Where the elements of a record begin, and how many it has.
    uint32_t elementsOf(uint16_t record, uint32_t* count) {
        if (place.bitOffset == PARAM_NOT_HELD) stop(field);
        const uint32_t bit = place.bitOf(record);
        const uint32_t countBits = place.fieldInfo.countSize * 8u;
        *count = place.fieldInfo.count;
        if (countBits > 0) *count = std::min(*count, readBits(bit, countBits));
        return bit + countBits;
    }
};

uint32_t extendSign(uint32_t value, uint32_t width) {
    const uint32_t sign = 1u << (width - 1);
    return (value ^ sign) - sign;
}

// Elements as they follow each other in a record, read in one go.
struct Elements {
    Be16 words[PARAM_MOST_ELEMENTS * PARAM_MOST_WIDTH / WORD_BITS + 1];
    const Be16* next = words;
    uint64_t bits = 0;
    uint32_t held = 0;
    uint32_t width;

    Elements(FieldReader& reader, uint32_t bit, uint32_t count)
        : width(reader.place.fieldInfo.width) {
        if (width == 0 || width > PARAM_MOST_WIDTH) reader.stop(reader.field, width);
        if (count == 0) return;
        const uint32_t before = bit % WORD_BITS;
        const uint32_t size = (before + count * width + WORD_BITS - 1) / WORD_BITS * sizeof(Be16);
        reader.read(bit / WORD_BITS * sizeof(Be16), size, words);
        bits = *next++ >> before;
        held = WORD_BITS - before;
    }

    uint32_t take() {
        for (; held < width; held += WORD_BITS) bits |= uint64_t{*next++} << held;
        const auto element = static_cast<uint32_t>(bits & ((uint64_t{1} << width) - 1));
        bits >>= width;
        held -= width;
        return element;
    }
};

// Characters as they are stored.
struct StoredText {
    TextCodec codec;
    uint32_t size;
    Be16 bytes[PARAM_MOST_ELEMENTS];

    StoredText(FieldReader& reader, uint32_t bit, uint32_t count) {
        Elements elements(reader, bit, count);
        if (elements.width == 16) {
            codec = TEXT_CODEC_UTF16BE;
            size = count * sizeof(Be16);
            for (uint32_t i = 0; i < count; i++) bytes[i] = static_cast<uint16_t>(elements.take());
            return;
        }
        if (elements.width != 7 && elements.width != 8) reader.stop(reader.field, elements.width);
        codec = elements.width == 7 ? TEXT_CODEC_ASCII : TEXT_CODEC_CODEPAGE;
        size = count;
        auto* letters = reinterpret_cast<uint8_t*>(bytes);
        for (uint32_t i = 0; i < count; i++) letters[i] = static_cast<uint8_t>(elements.take());
    }
};

// --- Searching

// The records [low, high) whose order, the sign of compare(record), is 0.
template <class Compare>
bool search(const FieldReader& reader, uint16_t* low, uint16_t* high, Compare compare) {
    const uint32_t records = reader.place.tableInfo.recordCount;
    if (*low > records || *high > records) reader.stop(reader.field, records);
    uint32_t first = *low;
    uint32_t end = *high;
    uint32_t found = end;
    while (first < end) {
        found = (first + end) / 2;
        const int64_t order = compare(found);
        if (order == 0) break;
        if (order < 0) {
            first = found + 1;
        } else {
            end = found;
        }
    }
    if (first >= end) {
        *low = *high = static_cast<uint16_t>(first);
        return false;
    }
    for (uint32_t last = found; first < last;) {
        const uint32_t middle = (first + last) / 2;
        const int64_t order = compare(middle);
        if (order > 0) reader.noteBadSettings(middle);  // the table isn't sorted
        if (order == 0) {
            last = middle;
        } else {
            first = middle + 1;
        }
    }
    for (uint32_t next = found + 1; next < end;) {
        const uint32_t middle = (next + end) / 2;
        const int64_t order = compare(middle);
        if (order < 0) reader.noteBadSettings(middle);
        if (order == 0) {
            next = middle + 1;
        } else {
            end = middle;
        }
    }
    *low = static_cast<uint16_t>(first);
    *high = static_cast<uint16_t>(end);
    return true;
}

}  // namespace

uint32_t paramDb_ReadField(const LbmVersion* version, ParamField field, uint16_t record,
                           uint8_t element, uint8_t how) {
    FieldReader reader(version, field, __builtin_return_address(0));
    reader.needField(how);
    if (!reader.hasRecord(record)) {
        reader.noteBadSettings(record);
        return 0;
    }
    uint32_t count;
    const uint32_t bit = reader.elementsOf(record, &count);
    if (element >= count) {
        reader.noteBadSettings(element);
        return 0;
    }
    const uint32_t width = reader.place.fieldInfo.width;
    const uint32_t value = reader.readBits(bit + element * width, width);
    return how & PARAM_SIGNED ? extendSign(value, width) : value;
}

uint16_t paramDb_ReadArray(const LbmVersion* version, ParamField field, uint16_t record,
                           uint16_t most, ParamElementKind kind, void* destination, uint8_t how) {
    FieldReader reader(version, field, __builtin_return_address(0));
    reader.needField(how);
    if (!reader.hasRecord(record)) return 0;
    uint32_t count;
    const uint32_t bit = reader.elementsOf(record, &count);
    count = std::min<uint32_t>(count, most);
    Elements elements(reader, bit, count);
    auto copyTo = [&]<class Element>(Element* out) {
        for (uint32_t i = 0; i < count; i++) {
            const uint32_t value = elements.take();
            out[i] = static_cast<Element>(how & PARAM_SIGNED ? extendSign(value, elements.width)
                                                             : value);
        }
        return static_cast<uint16_t>(count);
    };
    switch (kind) {
        case PARAM_BYTES:
            return copyTo(static_cast<uint8_t*>(destination));
        case PARAM_WORDS:
            return copyTo(static_cast<uint16_t*>(destination));
        case PARAM_LONGS:
            return copyTo(static_cast<uint32_t*>(destination));
    }
    reader.stop(field, kind);
}

uint16_t paramDb_ReadRecordField(const LbmVersion* version, ParamField field, uint16_t record,
                                 uint16_t capacity, char* destination, uint8_t how) {
    FieldReader reader(version, field, __builtin_return_address(0));
    reader.needField(how);
    if (!reader.hasRecord(record)) return 0;
    uint32_t count;
    const uint32_t bit = reader.elementsOf(record, &count);
    if (count == 0 || capacity == 0) return 0;
    const StoredText text(reader, bit, count);
    size_t length;
    const TextStatus status = baseLib_TextConvert({destination, capacity}, &length, text.codec,
                                                  TEXT_CODEC_UTF8, {text.bytes, text.size});
    // A long name in a field of a message is cut behind a letter; that is no error.
    if (status != TEXT_OK && status != TEXT_NO_ROOM) {
        reader.stop(status, reader.place.fieldInfo.width);
    }
    return static_cast<uint16_t>(length);
}

uint16_t paramDb_RecordCount(const LbmVersion* version, ParamField table) {
    FieldReader reader(version, table, __builtin_return_address(0));
    if (!reader.version || reader.seek(ONLY_TABLE) != PARAM_FOUND) return 0;
    return reader.place.tableInfo.recordCount;
}

uint8_t paramDb_ElementCount(const LbmVersion* version, ParamField field, uint16_t record) {
    FieldReader reader(version, field, __builtin_return_address(0));
    if (!reader.version) return 0;
    reader.needField();
    if (!reader.hasRecord(record)) return 0;
    uint32_t count;
    reader.elementsOf(record, &count);
    return static_cast<uint8_t>(count);
}

uint8_t paramDb_RequireField(const LbmVersion* version, ParamField field) {
    FieldReader reader(version, field, __builtin_return_address(0));
    if (!reader.version) return 0;
    reader.needField();
    return static_cast<uint8_t>(reader.place.fieldInfo.count);
}

bool paramDb_HasRecordField(const LbmVersion* version, ParamField field, uint16_t record) {
    FieldReader reader(version, field, __builtin_return_address(0));
    return reader.version && reader.seek(TABLE_AND_FIELD) == PARAM_FOUND &&
           reader.hasRecord(record) && reader.place.bitOffset != PARAM_NOT_HELD;
}

bool paramDb_FindValue(const LbmVersion* version, ParamField field, uint32_t value, uint16_t* low,
                       uint16_t* high) {
    FieldReader reader(version, field, __builtin_return_address(0));
    reader.needField();
    return search(reader, low, high, [&](uint16_t record) {
        uint32_t count;
        const uint32_t bit = reader.elementsOf(record, &count);
        const uint32_t found = count > 0 ? reader.readBits(bit, reader.place.fieldInfo.width) : 0;
        return int64_t{found} - value;
    });
}

bool paramDb_FindValueRange(const LbmVersion* version, ParamField field, const uint8_t* key,
                            uint8_t keyLength, uint8_t mode, uint16_t* low, uint16_t* high) {
    FieldReader reader(version, field, __builtin_return_address(0));
    reader.needField();
    return search(reader, low, high, [&](uint16_t record) -> int64_t {
        uint32_t count;
        const uint32_t bit = reader.elementsOf(record, &count);
        const int64_t longer = int64_t{count} - keyLength;
        if (mode == 1 && longer != 0) return longer;
        const uint32_t both = std::min<uint32_t>(count, keyLength);
        Elements elements(reader, bit, both);
        for (uint32_t i = 0; i < both; i++) {
            const int64_t order = int64_t{elements.take()} - key[i];
            if (order != 0) return order;
        }
        return longer;
    });
}

uint32_t paramDb_FieldInfo(const LbmVersion* version, uint8_t table, uint8_t field,
                           ParamFieldInfo* out) {
    constexpr uint32_t NOT_FOUND = 10'000;
    constexpr uint32_t NOT_HELD = 1435;
    FieldReader reader(version, fieldOf(version, table, field), __builtin_return_address(0));
    if (const ParamLookup result = reader.seek(TABLE_AND_FIELD)) return NOT_FOUND + result;
    if (reader.place.bitOffset == PARAM_NOT_HELD) return NOT_HELD;
    *out = reader.place.fieldInfo;
    return 0;
}

bool paramDb_TableInfo(const LbmVersion* version, uint8_t table, ParamTableInfo* out) {
    FieldReader reader(version, fieldOf(version, table), __builtin_return_address(0));
    if (reader.seek(ONLY_TABLE) != PARAM_FOUND) return false;
    *out = reader.place.tableInfo;
    return true;
}

uint8_t paramDb_TableHeaderByte(const LbmVersion* version, uint8_t table, uint8_t index) {
    FieldReader reader(version, fieldOf(version, table), __builtin_return_address(0));
    if (const ParamLookup result = reader.seek(ONLY_TABLE)) reader.stop(result, reader.field);
    if (index >= reader.place.tableInfo.headerBytes) reader.stop(reader.field, index);
    const uint32_t byte = reader.place.table + PARAM_DESCRIPTOR_SIZE + index;
    return static_cast<uint8_t>(reader.readBits(byte * 8, 8));
}

uint8_t paramDb_TableCount(const LbmVersion* version) {
    Reader reader(version);
    if (!reader.content) return self.slots[lbm_LogicalFileNumber(version)].copyLookup.highestTable;
    uint8_t highest;
    reader.read(offsetof(ParamFileHead, highestTable) + 1, 1, &highest);
    return highest;
}

bool paramDb_NextId(const LbmVersion* version, uint8_t* table) {
    constexpr uint8_t LAST_RESERVED = 2;
    const uint8_t highest = paramDb_TableCount(version);
    ParamTableInfo info;
    for (uint32_t next = std::max(*table, LAST_RESERVED) + 1u; next <= highest; next++) {
        *table = static_cast<uint8_t>(next);
        if (paramDb_TableInfo(version, *table, &info)) return true;
    }
    *table = static_cast<uint8_t>(std::min(highest + 1, 0xFF));
    return false;
}

bool paramDb_IsLoaded(uint8_t database) {
    if (!self.ready || database >= PARAM_DATABASES) {
        sysErr_FatalStopAt(__builtin_return_address(0), database, 0);
    }
    return self.slots[database].loaded != nullptr;
}

bool paramDb_AllLoaded() {
    return std::all_of(std::begin(self.slots), std::end(self.slots),
                       [](const auto& slot) { return slot.loaded != nullptr; });
}

void paramDb_MarkChecked() {
    if (!self.ready) sysErr_FatalStop();
    self.checked = true;
}

uint8_t paramDb_FileNumber(const LbmVersion* version) { return lbm_LogicalFileNumber(version); }

void paramDb_Release(LbmVersion** version) { blockCache_Release(version); }

// --- For those who write databases

uint32_t ParamPlace::bitOf(uint16_t record) const {
    return (table + PARAM_DESCRIPTOR_SIZE + tableInfo.headerBytes) * 8u +
           record * tableInfo.recordBits + bitOffset;
}

ParamLookup paramDb_Lookup(const LbmVersion* version, ParamField field, ParamPlace* place) {
    Reader reader(version);
    if (lbm_LogicalFileNumber(version) != databaseOf(field)) sysErr_FatalStop(field);
    return lookUp(reader, field, (field & 0xFF) == 0xFF ? ONLY_TABLE : TABLE_AND_FIELD, place);
}

void paramDb_ReadBytes(const LbmVersion* version, uint32_t byte, uint32_t length,
                       void* destination) {
    Reader(version).read(byte, length, destination);
}

uint32_t paramDb_ReadBits(const LbmVersion* version, uint32_t bit, uint32_t width) {
    return Reader(version).readBits(bit, width);
}

void paramDb_SetReady() { self.ready = true; }
bool paramDb_IsReady() { return self.ready; }

const LbmVersion* paramDb_Loaded(uint8_t database) { return self.slots[database].loaded; }

void paramDb_Install(uint8_t database, LbmVersion* version) {
    LbmVersion* replaced;
    {
        const SchedulerLock lock;
        Slot& slot = self.slots[database];
        replaced = std::exchange(slot.loaded, version);
        slot.content = version ? lbm_HandleVersion(version) : 0;
    }
    if (replaced) blockCache_Release(&replaced);
}

void paramDb_SetCopy(uint8_t database, const LbmVersion* copy, uint8_t highestTable) {
    Slot& slot = self.slots[database];
    slot.copy = copy;
    slot.copyLookup = {.highestTable = highestTable, .table = NONE, .field = NONE};
}
