#include "personality/image.h"

#include <algorithm>

namespace {

constexpr size_t BLOCK = 512;
constexpr size_t fileBytes[] = {4'096, 512'000, 112'640, 4'096};

struct BitRange {
    uint8_t first;
    uint8_t width;
};
constexpr BitRange FIELD_COUNT{0, 8}, RECORD_COUNT{8, 16}, HEADER_BYTES{24, 6};
constexpr BitRange FIELDS_AT{32, 20}, RECORD_BITS{52, 12};
constexpr uint32_t NONE = 0xFFFFFFFF;  // in the directory: no such table

struct {
    // The words of each table that radios have from a pattern. They don't depend on their place.
    std::map<std::pair<const SchemaTable*, const std::vector<PersonalityRecord>*>,
             std::vector<uint16_t>>
        ofPatterns;
} self;

constexpr BitRange WIDTH{0, 6}, COUNT{6, 8}, COUNT_SIZE{14, 2}, BIT_OFFSET{16, 16};

// Bits of a stream that begins at a word, the lowest bit of each word first.
struct Bits {
    std::vector<uint16_t>& words;
    size_t start;

    void put(size_t at, unsigned width, uint32_t value) {
        while (width > 0) {
            uint16_t& word = words[start + at / 16];
            const unsigned shift = at % 16, count = std::min(width, 16 - shift);
            const uint32_t mask = ((1u << count) - 1) << shift;
            word = static_cast<uint16_t>((word & ~mask) | (value << shift & mask));
            value >>= count;
            at += count;
            width -= count;
        }
    }
    void put(BitRange range, size_t value) {
        put(range.first, range.width, static_cast<uint32_t>(value));
    }
    // What lies behind the end reads as erased.
    uint32_t get(size_t at, unsigned width) const {
        uint32_t value = 0;
        for (unsigned i = 0; i < width; i++, at++) {
            const size_t word = start + at / 16;
            if (word >= words.size() || words[word] >> at % 16 & 1) value |= 1u << i;
        }
        return value;
    }
    uint32_t get(BitRange range) const { return get(range.first, range.width); }
};

// Where a table may begin: its descriptor doesn't go over the end of a block.
size_t tableStart(size_t byte) {
    return BLOCK - byte % BLOCK < 8 ? (byte / BLOCK + 1) * BLOCK : byte;
}

uint16_t checksum(const std::vector<uint16_t>& words) {
    uint16_t sum = 0;
    for (size_t i = 1; i < words.size(); i++) sum = static_cast<uint16_t>(sum + words[i] + 1);
    return sum;
}

void packRecord(const std::vector<FieldShape>& shapes, const PersonalityRecord& record, Bits bits,
                size_t at) {
    for (size_t i = 0; i < shapes.size(); i++) {
        const FieldShape& shape = shapes[i];
        const Elements& elements = record.fields[i];
        bits.put(at, shape.countSize * 8u, static_cast<uint32_t>(elements.size()));
        size_t place = at + shape.countSize * 8u;
        for (const uint32_t element : elements) {
            bits.put(place, shape.width, element);
            place += shape.width;
        }
        at += shape.bits();
    }
}

// Writes a table at a byte of the image and gives the byte behind it.
size_t packTable(const SchemaTable& table, const std::vector<PersonalityRecord>& records,
                 std::vector<uint16_t>& words, size_t byte, Complaints& complaints) {
    const auto kept = self.ofPatterns.find({&table, &records});
    if (kept != self.ofPatterns.end()) {
        words.resize(byte / 2, 0xFFFF);
        words.insert(words.end(), kept->second.begin(), kept->second.end());
        return words.size() * 2;
    }
    const std::vector<uint8_t> groups = table.runs();
    const size_t recordBits = table.recordBits();
    if (groups.size() > 63 || recordBits > 4095 || records.size() > 65535) {
        complaints.push_back(table.place + ": " + table.name + " is too large for one table");
        return byte;
    }
    const size_t streamBits = groups.size() * 8 + records.size() * recordBits;
    const size_t fieldsAt = (streamBits + 64 + 31) / 32 * 2;  // words from the descriptor on
    const size_t end = byte + fieldsAt * 2 + table.fields.size() * 4;
    words.resize(std::max(words.size(), end / 2), 0xFFFF);

    const Bits descriptor{words, byte / 2};
    Bits(descriptor).put({30, 2}, 0);
    Bits(descriptor).put(FIELD_COUNT, table.fields.size());
    Bits(descriptor).put(RECORD_COUNT, records.size());
    Bits(descriptor).put(HEADER_BYTES, groups.size());
    Bits(descriptor).put(FIELDS_AT, fieldsAt);
    Bits(descriptor).put(RECORD_BITS, recordBits);

    Bits stream{words, byte / 2 + 4};
    for (size_t i = 0; i < groups.size(); i++) stream.put(i * 8, 8, groups[i]);
    std::vector<FieldShape> shapes;  // side by side: each record needs them all
    shapes.reserve(table.fields.size());
    for (const SchemaField& field : table.fields) shapes.push_back(field.shape);
    size_t at = groups.size() * 8;
    for (const PersonalityRecord& record : records) {
        packRecord(shapes, record, stream, at);
        at += recordBits;
    }

    size_t offset = 0;
    for (size_t i = 0; i < shapes.size(); i++) {
        const FieldShape& shape = shapes[i];
        Bits field{words, byte / 2 + fieldsAt + i * 2};
        field.put(WIDTH, shape.width);
        field.put(COUNT, shape.count);
        field.put(COUNT_SIZE, shape.countSize);
        field.put(BIT_OFFSET, offset);
        offset += shape.bits();
    }
    return end;
}

bool unpackTable(const SchemaTable& table, std::vector<uint16_t>& words, size_t start,
                 std::vector<PersonalityRecord>& records) {
    const Bits descriptor{words, start};
    const Bits stream{words, start + 4};
    const size_t recordBits = descriptor.get(RECORD_BITS);
    const size_t count = descriptor.get(RECORD_COUNT);
    const size_t firstBit = descriptor.get(HEADER_BYTES) * 8;
    if (start + 4 + (firstBit + count * recordBits) / 16 > words.size()) return false;

    records.resize(std::min(records.size(), count));
    personality_Extend(table, records, count);
    const size_t fields = std::min<size_t>(table.fields.size(), descriptor.get(FIELD_COUNT));
    for (size_t i = 0; i < fields; i++) {
        const Bits field{words, start + descriptor.get(FIELDS_AT) + i * 2};
        const unsigned width = field.get(WIDTH), countBits = field.get(COUNT_SIZE) * 8;
        const size_t offset = field.get(BIT_OFFSET);
        if (offset == 0xFFFF) continue;  // the image doesn't hold it
        if (!width || width > 32 || offset + countBits + width * field.get(COUNT) > recordBits)
            return false;
        for (size_t r = 0; r < count; r++) {
            size_t at = firstBit + r * recordBits + offset;
            uint32_t elements = field.get(COUNT);
            if (countBits) elements = std::min(elements, stream.get(at, countBits));
            at += countBits;
            records[r].fields[i].clear();
            for (uint32_t e = 0; e < elements; e++, at += width) {
                uint32_t value = stream.get(at, width);
                const bool isNegative = table.fields[i].shape.isSigned && value >> (width - 1) & 1;
                if (isNegative && width < 32) value |= ~0u << width;
                records[r].fields[i].push_back(value);
            }
        }
    }
    return true;
}

}  // namespace

size_t image_MostRecords(const SchemaTable& table) {
    constexpr size_t AS_A_LINK = 0xFFFF;  // where that number means none
    return std::min(AS_A_LINK, fileBytes[table.database] * 8 / table.recordBits());
}

std::vector<uint8_t> image_Pack(const Personality& personality, uint8_t database,
                                Complaints& complaints) {
    uint8_t highest = 0;
    for (const SchemaTable& table : personality.schema->tables) {
        if (table.database == database) highest = std::max(highest, table.number);
    }
    std::vector<uint16_t> words;
    words.reserve(fileBytes[database] / 2);
    words.resize(2u * (highest + 4u), 0xFFFF);
    size_t end = tableStart(words.size() * 2);
    for (const SchemaTable& table : personality.schema->tables) {
        if (table.database != database) continue;
        Bits{words, 6u + table.number * 2u}.put(0, 32, static_cast<uint32_t>((end - 2) / 2));
        end = tableStart(packTable(table, personality.of(table), words, end, complaints));
    }
    if (end > fileBytes[database]) {
        complaints.push_back("database " + std::to_string(database) + " takes " +
                             std::to_string(end) + " bytes; the radio has room for " +
                             std::to_string(fileBytes[database]));
    }
    words.resize((words.size() * 2 + BLOCK - 1) / BLOCK * BLOCK / 2, 0xFFFF);
    words[1] = 4;
    words[2] = highest;
    words[3] = 0;
    words[0] = checksum(words);
    std::vector<uint8_t> image(words.size() * 2);
    uint8_t* next = image.data();
    for (const uint16_t word : words) {
        *next++ = static_cast<uint8_t>(word >> 8);
        *next++ = static_cast<uint8_t>(word);
    }
    return image;
}

void image_KeepPatterns(const Personality& radio) {
    for (const SchemaTable& table : radio.schema->tables) {
        Complaints complaints;
        std::vector<uint16_t> words;
        packTable(table, radio.of(table), words, 0, complaints);
        if (complaints.empty()) self.ofPatterns[{&table, &radio.of(table)}] = std::move(words);
    }
}

bool image_Unpack(const std::vector<uint8_t>& image, uint8_t database, Personality& personality) {
    std::vector<uint16_t> words;
    for (size_t i = 0; i + 1 < image.size(); i += 2) {
        words.push_back(static_cast<uint16_t>(image[i] << 8 | image[i + 1]));
    }
    if (words.size() < 8 || words[1] != 4 || words[0] != checksum(words)) return false;
    auto records = personality.records;
    for (const SchemaTable& table : personality.schema->tables) {
        if (table.database != database) continue;
        const size_t entry = 6u + table.number * 2u;
        const uint32_t start = table.number > words[2] ? NONE : Bits{words, entry}.get(0, 32);
        if (start == NONE) {
            records[table.id()].clear();
        } else if (!unpackTable(table, words, start + size_t{1}, records[table.id()])) {
            return false;
        }
    }
    personality.records = std::move(records);
    return true;
}
