#include "storage/config/paramDb.h"

#include <algorithm>
#include <cstddef>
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

constinit struct {
    bool ready;
    bool checked;
    struct {
        LbmVersion* loaded;
        Lookup lookup;
        const LbmVersion* copy;
        Lookup copyLookup;  // the editor's alone
    } slots[PARAM_DATABASES];
} self{};

uint8_t databaseOf(ParamField field) { return static_cast<uint8_t>(field >> 16); }

ParamField fieldOf(const LbmVersion* version, uint8_t table, uint8_t field = 0xFF) {
    return static_cast<ParamField>(lbm_LogicalFileNumber(version) << 16 | table << 8 | field);
}

// --- Finding a field

uint64_t readDescriptor(const LbmVersion* version, uint32_t byte, uint32_t size) {
    Be32LowFirst halves[2]{};
    paramDb_ReadBytes(version, byte, size, halves);
    return halves[0] | uint64_t{halves[1]} << 32;
}

ParamLookup findTable(const LbmVersion* version, uint8_t table, Lookup& lookup) {
    if (table > lookup.highestTable) return PARAM_ABOVE_HIGHEST_TABLE;
    if (table == lookup.table) return PARAM_FOUND;
    lookup.table = lookup.field = NONE;
    const uint32_t entry = offsetof(ParamFileHead, tables) + table * sizeof(Be32LowFirst);
    const auto place = static_cast<uint32_t>(readDescriptor(version, entry, sizeof(Be32LowFirst)));
    if (place == PARAM_NO_TABLE) return PARAM_NO_SUCH_TABLE;

    ParamPlace& found = lookup.place;
    found.table = 2 * place + 2;
    const uint64_t bits = readDescriptor(version, found.table, PARAM_DESCRIPTOR_SIZE);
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

ParamLookup findField(const LbmVersion* version, uint8_t field, Lookup& lookup) {
    if (field == lookup.field) return PARAM_FOUND;
    ParamPlace& found = lookup.place;
    if (field >= found.tableInfo.fieldCount) return PARAM_NO_SUCH_FIELD;
    const uint64_t bits =
        readDescriptor(version, found.fields + field * sizeof(Be32LowFirst), sizeof(Be32LowFirst));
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

ParamLookup find(const LbmVersion* version, ParamField field, Wanted wanted, Lookup& lookup) {
    const ParamLookup result = findTable(version, static_cast<uint8_t>(field >> 8), lookup);
    if (result != PARAM_FOUND || wanted == ONLY_TABLE) return result;
    return findField(version, static_cast<uint8_t>(field), lookup);
}

// The place is valid up to the next lookup in the same copy, or as long as `own` is.
ParamLookup lookUp(const LbmVersion* version, ParamField field, Wanted wanted, Lookup& own,
                   const ParamPlace** place) {
    auto& slot = self.slots[databaseOf(field)];
    if (version == slot.copy) {
        *place = &slot.copyLookup.place;
        return find(version, field, wanted, slot.copyLookup);
    }
    *place = &own.place;
    const uint32_t content = lbm_HandleVersion(version);
    {
        const SchedulerLock lock;
        own = slot.lookup;
    }
    if (own.content != content) {
        own = {.content = content, .table = NONE, .field = NONE};
        paramDb_ReadBytes(version, offsetof(ParamFileHead, highestTable) + 1, 1, &own.highestTable);
    } else if (own.table == (field >> 8 & 0xFF) &&
               (own.field == (field & 0xFF) || wanted == ONLY_TABLE)) {
        return PARAM_FOUND;
    }
    const ParamLookup result = find(version, field, wanted, own);
    const SchedulerLock lock;
    slot.lookup = own;
    return result;
}

// --- Reading it

// The version that an operation reads: the given one when it is of the field's database, else the
// loaded one, which stays as it is while somebody reads it.
struct Reader {
    const void* caller;  // is held responsible
    ParamField field;
    const LbmVersion* version;
    LbmVersion* held = nullptr;
    Lookup own;
    const ParamPlace* place = nullptr;

    Reader(const LbmVersion* given, ParamField read, const void* returnAddress)
        : caller(returnAddress), field(read), version(given) {
        const uint8_t database = databaseOf(field);
        if (!self.ready || database >= PARAM_DATABASES) stop(field);
        if (given && lbm_LogicalFileNumber(given) == database) return;
        const SchedulerLock lock;
        version = held = self.slots[database].loaded;
        if (held) lbm_AddRef(held);
    }
    ~Reader() {
        if (held) blockCache_Release(&held);
    }
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    [[noreturn]] void stop(uintptr_t a, uintptr_t b = 0) const { sysErr_FatalStopAt(caller, a, b); }

    ParamLookup seek(Wanted wanted) { return lookUp(version, field, wanted, own, &place); }

    void need() {
        if (!version) stop(field);
        if (const ParamLookup result = seek(TABLE_AND_FIELD)) stop(result, field);
    }
    void need(uint8_t how) {
        if ((how & PARAM_CHECKED) && version == held && !self.checked) stop(field);
        need();
    }

    const ParamTableInfo& table() const { return place->tableInfo; }
    const ParamFieldInfo& shape() const { return place->fieldInfo; }

    // The elements that the record has; *bit moves from their number to the first of them.
    uint32_t countAt(uint32_t* bit) const {
        const uint32_t countBits = shape().countSize * 8u;
        if (countBits == 0) return shape().count;
        const uint32_t count = paramDb_ReadBits(version, *bit, countBits);
        *bit += countBits;
        return std::min<uint32_t>(count, shape().count);
    }
};

uint32_t extendSign(uint32_t value, uint32_t width) {
    const uint32_t sign = 1u << (width - 1);
    return (value ^ sign) - sign;
}

constexpr uint32_t WORD_BITS = 16;

// Elements as a record has them, read in one go.
struct Elements {
    Be16 words[PARAM_MOST_ELEMENTS * PARAM_MOST_WIDTH / WORD_BITS + 1];
    const Be16* next = words;
    uint64_t bits = 0;
    uint32_t held = 0;
    uint32_t width;

    Elements(const Reader& reader, uint32_t bit, uint32_t count) : width(reader.shape().width) {
        if (width == 0 || width > PARAM_MOST_WIDTH) reader.stop(reader.field, width);
        const uint32_t before = bit % WORD_BITS;
        const uint32_t size = (before + count * width + WORD_BITS - 1) / WORD_BITS * sizeof(Be16);
        paramDb_ReadBytes(reader.version, bit / WORD_BITS * sizeof(Be16), size, words);
        if (before == 0 || count == 0) return;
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

// --- Searching

// The records [low, high) whose order, the sign of compare(record), is 0.
template <class Compare>
bool search(const Reader& reader, uint16_t* low, uint16_t* high, Compare compare) {
    const uint32_t records = reader.table().recordCount;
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
        if (order > 0) reader.stop(reader.field, middle);  // the table isn't sorted
        if (order < 0) {
            first = middle + 1;
        } else {
            last = middle;
        }
    }
    for (found++; found < end;) {
        const uint32_t middle = (found + end) / 2;
        const int64_t order = compare(middle);
        if (order < 0) reader.stop(reader.field, middle);
        if (order > 0) {
            end = middle;
        } else {
            found = middle + 1;
        }
    }
    *low = static_cast<uint16_t>(first);
    *high = static_cast<uint16_t>(end);
    return true;
}

}  // namespace

uint32_t paramDb_ReadField(const LbmVersion* version, ParamField field, uint16_t record,
                           uint8_t element, uint8_t how) {
    Reader reader(version, field, __builtin_return_address(0));
    reader.need(how);
    if (record >= reader.table().recordCount) reader.stop(field, record);
    if (reader.place->bitOffset == PARAM_NOT_HELD) reader.stop(field);
    uint32_t bit = reader.place->bitOf(record);
    const uint32_t count = reader.countAt(&bit);
    if (element >= count) reader.stop(field, element);
    const uint32_t width = reader.shape().width;
    const uint32_t value = paramDb_ReadBits(reader.version, bit + element * width, width);
    return how & PARAM_SIGNED ? extendSign(value, width) : value;
}

uint16_t paramDb_ReadArray(const LbmVersion* version, ParamField field, uint16_t record,
                           uint16_t most, ParamElementKind kind, void* destination, uint8_t how) {
    Reader reader(version, field, __builtin_return_address(0));
    reader.need(how);
    if (record >= reader.table().recordCount) return 0;
    if (reader.place->bitOffset == PARAM_NOT_HELD) reader.stop(field);
    uint32_t bit = reader.place->bitOf(record);
    const uint32_t count = std::min<uint32_t>(reader.countAt(&bit), most);
    Elements elements(reader, bit, count);
    auto copy = [&](auto* out) {
        for (uint32_t i = 0; i < count; i++) {
            uint32_t value = elements.take();
            if (how & PARAM_SIGNED) value = extendSign(value, elements.width);
            out[i] = static_cast<std::remove_reference_t<decltype(*out)>>(value);
        }
    };
    switch (kind) {
        case PARAM_BYTES:
            copy(static_cast<uint8_t*>(destination));
            break;
        case PARAM_WORDS:
            copy(static_cast<uint16_t*>(destination));
            break;
        case PARAM_LONGS:
            copy(static_cast<uint32_t*>(destination));
            break;
    }
    return static_cast<uint16_t>(count);
}

uint16_t paramDb_ReadRecordField(const LbmVersion* version, ParamField field, uint16_t record,
                                 uint16_t capacity, char* destination, uint8_t how) {
    Reader reader(version, field, __builtin_return_address(0));
    reader.need(how);
    if (record >= reader.table().recordCount) return 0;
    if (reader.place->bitOffset == PARAM_NOT_HELD) reader.stop(field);
    uint32_t bit = reader.place->bitOf(record);
    const uint32_t count = reader.countAt(&bit);
    if (count == 0 || capacity == 0) return 0;

    Elements elements(reader, bit, count);
    Be16 text[PARAM_MOST_ELEMENTS];
    auto* bytes = reinterpret_cast<uint8_t*>(text);
    TextCodec codec;
    if (elements.width == 16) {
        codec = TEXT_CODEC_UTF16BE;
        for (uint32_t i = 0; i < count; i++) text[i] = static_cast<uint16_t>(elements.take());
    } else {
        if (elements.width != 7 && elements.width != 8) reader.stop(field, elements.width);
        codec = elements.width == 7 ? TEXT_CODEC_ASCII : TEXT_CODEC_CODEPAGE;
        for (uint32_t i = 0; i < count; i++) bytes[i] = static_cast<uint8_t>(elements.take());
    }
    size_t length = 0;
    const TextStatus status =
        baseLib_TextConvert({destination, capacity}, &length, codec, TEXT_CODEC_UTF8,
                            {text, codec == TEXT_CODEC_UTF16BE ? count * sizeof(Be16) : count});
    constexpr int TEXT_CUT = 1371;
    if (status == TEXT_NO_ROOM) {
        sysErr_RecordAt(reader.caller, TEXT_CUT, field, record);
    } else if (status != TEXT_OK) {
        reader.stop(status, elements.width);
    }
    return static_cast<uint16_t>(length);
}

uint16_t paramDb_RecordCount(const LbmVersion* version, ParamField table) {
    Reader reader(version, table, __builtin_return_address(0));
    if (!reader.version || reader.seek(ONLY_TABLE) != PARAM_FOUND) return 0;
    return reader.table().recordCount;
}

uint8_t paramDb_ElementCount(const LbmVersion* version, ParamField field, uint16_t record) {
    Reader reader(version, field, __builtin_return_address(0));
    if (!reader.version) return 0;
    reader.need();
    if (record >= reader.table().recordCount) return 0;
    if (reader.place->bitOffset == PARAM_NOT_HELD) reader.stop(field);
    uint32_t bit = reader.place->bitOf(record);
    return static_cast<uint8_t>(reader.countAt(&bit));
}

uint8_t paramDb_RequireField(const LbmVersion* version, ParamField field) {
    Reader reader(version, field, __builtin_return_address(0));
    if (!reader.version) return 0;
    reader.need();
    return static_cast<uint8_t>(reader.shape().count);
}

bool paramDb_HasRecordField(const LbmVersion* version, ParamField field, uint16_t record) {
    Reader reader(version, field, __builtin_return_address(0));
    return reader.version && reader.seek(TABLE_AND_FIELD) == PARAM_FOUND &&
           record < reader.table().recordCount && reader.place->bitOffset != PARAM_NOT_HELD;
}

bool paramDb_FindValue(const LbmVersion* version, ParamField field, uint32_t value, uint16_t* low,
                       uint16_t* high) {
    Reader reader(version, field, __builtin_return_address(0));
    reader.need();
    const ParamFieldInfo& shape = reader.shape();
    if (shape.countSize != 0 || shape.count != 1 || reader.place->bitOffset == PARAM_NOT_HELD) {
        reader.stop(field);
    }
    const uint32_t bit = reader.place->bitOf(0);
    return search(reader, low, high, [&](uint32_t record) {
        return int64_t{paramDb_ReadBits(reader.version, bit + record * reader.table().recordBits,
                                        shape.width)} -
               value;
    });
}

bool paramDb_FindValueRange(const LbmVersion* version, ParamField field, const uint8_t* key,
                            uint8_t keyLength, uint8_t mode, uint16_t* low, uint16_t* high) {
    Reader reader(version, field, __builtin_return_address(0));
    reader.need();
    if (reader.place->bitOffset == PARAM_NOT_HELD) reader.stop(field);
    return search(reader, low, high, [&](uint32_t record) -> int64_t {
        uint32_t bit = reader.place->bitOf(static_cast<uint16_t>(record));
        const uint32_t count = reader.countAt(&bit);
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
    Reader reader(version, fieldOf(version, table, field), __builtin_return_address(0));
    if (const ParamLookup result = reader.seek(TABLE_AND_FIELD)) return NOT_FOUND + result;
    if (reader.place->bitOffset == PARAM_NOT_HELD) return NOT_HELD;
    *out = reader.shape();
    return 0;
}

bool paramDb_TableInfo(const LbmVersion* version, uint8_t table, ParamTableInfo* out) {
    Reader reader(version, fieldOf(version, table), __builtin_return_address(0));
    if (reader.seek(ONLY_TABLE) != PARAM_FOUND) return false;
    *out = reader.table();
    return true;
}

uint8_t paramDb_TableHeaderByte(const LbmVersion* version, uint8_t table, uint8_t index) {
    Reader reader(version, fieldOf(version, table), __builtin_return_address(0));
    if (const ParamLookup result = reader.seek(ONLY_TABLE)) reader.stop(result, reader.field);
    if (index >= reader.table().headerBytes) reader.stop(reader.field, index);
    return static_cast<uint8_t>(
        paramDb_ReadBits(version, (reader.place->table + PARAM_DESCRIPTOR_SIZE + index) * 8u, 8));
}

uint8_t paramDb_TableCount(const LbmVersion* version) {
    const auto& slot = self.slots[lbm_LogicalFileNumber(version)];
    if (version == slot.copy) return slot.copyLookup.highestTable;
    uint8_t highest;
    paramDb_ReadBytes(version, offsetof(ParamFileHead, highestTable) + 1, 1, &highest);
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
    if (!self.ready || database >= PARAM_DATABASES) sysErr_FatalStop(database);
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
    if (lbm_LogicalFileNumber(version) != databaseOf(field)) sysErr_FatalStop(field);
    Lookup own;
    const ParamPlace* found;
    const Wanted wanted = (field & 0xFF) == 0xFF ? ONLY_TABLE : TABLE_AND_FIELD;
    const ParamLookup result = lookUp(version, field, wanted, own, &found);
    *place = *found;
    return result;
}

void paramDb_ReadBytes(const LbmVersion* version, uint32_t byte, uint32_t length,
                       void* destination) {
    auto* out = static_cast<uint8_t*>(destination);
    while (length > 0) {
        const uint32_t offset = byte % LBM_BLOCK_SIZE;
        const uint32_t part = std::min(length, LBM_BLOCK_SIZE - offset);
        lbm_Read(version, byte / LBM_BLOCK_SIZE, offset, part, out);
        byte += part;
        out += part;
        length -= part;
    }
}

uint32_t paramDb_ReadBits(const LbmVersion* version, uint32_t bit, uint32_t width) {
    if (width > PARAM_MOST_WIDTH) sysErr_FatalStop(width);
    const uint32_t before = bit % WORD_BITS;
    const uint32_t count = (before + width + WORD_BITS - 1) / WORD_BITS;
    Be16 words[3];
    paramDb_ReadBytes(version, bit / WORD_BITS * sizeof(Be16), count * sizeof(Be16), words);
    uint64_t bits = 0;
    for (uint32_t i = count; i-- > 0;) bits = bits << WORD_BITS | words[i];
    return static_cast<uint32_t>(bits >> before & ((uint64_t{1} << width) - 1));
}

void paramDb_SetReady() { self.ready = true; }
bool paramDb_IsReady() { return self.ready; }

const LbmVersion* paramDb_Loaded(uint8_t database) { return self.slots[database].loaded; }

void paramDb_Install(uint8_t database, LbmVersion* version) {
    LbmVersion* replaced;
    {
        const SchedulerLock lock;
        replaced = std::exchange(self.slots[database].loaded, version);
    }
    if (replaced) blockCache_Release(&replaced);
}

void paramDb_SetCopy(uint8_t database, const LbmVersion* copy, uint8_t highestTable) {
    auto& slot = self.slots[database];
    slot.copy = copy;
    slot.copyLookup = {.highestTable = highestTable, .table = NONE, .field = NONE};
}
