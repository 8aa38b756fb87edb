#include "tools/program/tableForm.h"

#include <algorithm>

namespace {

constexpr size_t DESCRIPTION = 7;

// Each value begins with its lowest bit, each number with its lowest byte.
struct BitWriter {
    std::string bytes;
    uint64_t bits = 0;
    unsigned count = 0;

    void put(uint64_t value, unsigned width) {
        bits |= (value & ((uint64_t{1} << width) - 1)) << count;
        for (count += width; count >= 8; count -= 8, bits >>= 8) bytes += static_cast<char>(bits);
    }
    std::string finish() {
        if (count > 0) put(0, 8 - count);
        return bytes;
    }
};

struct BitReader {
    const std::string& bytes;
    size_t at = 0;
    bool isBeyond = false;

    uint32_t take(unsigned width) {
        uint32_t value = 0;
        for (unsigned i = 0; i < width; i++, at++) {
            isBeyond = isBeyond || at / 8 >= bytes.size();
            if (!isBeyond && bytes[at / 8] >> at % 8 & 1) value |= 1u << i;
        }
        return value;
    }
};

std::string describe(std::initializer_list<size_t> values, std::initializer_list<unsigned> widths) {
    BitWriter writer;
    auto width = widths.begin();
    for (const size_t value : values) writer.put(value, *width++);
    return writer.finish();
}

struct Shapes {
    uint32_t records;
    std::vector<FieldShape> fields;

    bool areValid(size_t bitsOfValues) const {
        size_t leastBits = 0;  // of a record
        for (const FieldShape& shape : fields) {
            if (shape.width == 0 || shape.width > 32 || shape.countSize > 4) return false;
            leastBits += shape.countSize ? shape.countSize * 8u : shape.bits();
        }
        return records == 0 || (leastBits > 0 && records * leastBits <= bitsOfValues);
    }
};

// A radio may say anything of its tables.
Shapes shapesOf(const TableForm& form) {
    BitReader table{form.table}, field{form.fields};
    table.take(8 + 16);
    Shapes shapes{table.take(16), {}};
    while (field.at < form.fields.size() * 8) {
        field.take(8 + 8);
        FieldShape shape;
        shape.width = static_cast<uint8_t>(field.take(8));
        shape.countSize = static_cast<uint8_t>(field.take(8));
        shape.count = static_cast<uint8_t>(field.take(16));
        shapes.fields.insert(shapes.fields.end(), field.take(8), shape);
    }
    return shapes;
}

}  // namespace

TableForm tableForm_Of(const SchemaTable& table, const std::vector<PersonalityRecord>& records) {
    const std::vector<uint8_t> runs = table.runs();
    TableForm form{.number = table.number};
    form.table = describe(
        {table.number, table.recordBits(), records.size(), runs.size(), table.fields.size()},
        {8, 16, 16, 8, 8});
    size_t field = 0;
    for (size_t run = 0; run < runs.size(); field += runs[run++]) {
        const FieldShape& shape = table.fields[field].shape;
        form.fields +=
            describe({table.number, run, shape.width, shape.countSize, shape.count, runs[run]},
                     {8, 8, 8, 8, 16, 8});
    }
    BitWriter values;
    for (const PersonalityRecord& record : records) {
        for (size_t i = 0; i < table.fields.size(); i++) {
            const FieldShape& shape = table.fields[i].shape;
            values.put(record.fields[i].size(), shape.countSize * 8u);
            for (const uint32_t element : record.fields[i]) values.put(element, shape.width);
        }
    }
    form.values = values.finish();
    return form;
}

bool tableForm_Read(const TableForm& form, const SchemaTable& table,
                    std::vector<PersonalityRecord>& records) {
    const Shapes shapes = shapesOf(form);
    if (!shapes.areValid(form.values.size() * 8)) return false;
    std::vector<PersonalityRecord> read = records;
    read.resize(std::min<size_t>(read.size(), shapes.records));
    personality_Extend(table, read, shapes.records);
    BitReader values{form.values};
    for (PersonalityRecord& record : read) {
        for (size_t i = 0; i < shapes.fields.size(); i++) {
            const FieldShape& shape = shapes.fields[i];
            const uint32_t count =
                shape.countSize ? values.take(shape.countSize * 8u) : shape.count;
            if (count > shape.count) return false;
            Elements elements;
            for (uint32_t e = 0; e < count; e++) {
                uint32_t value = values.take(shape.width);
                const bool isNegative = i < table.fields.size() && table.fields[i].shape.isSigned &&
                                        value >> (shape.width - 1) & 1;
                if (isNegative && shape.width < 32) value |= ~0u << shape.width;
                elements.push_back(value);
            }
            if (i >= table.fields.size()) continue;
            const FieldShape& wanted = table.fields[i].shape;
            if (elements.size() > wanted.count) return false;
            if (wanted.countSize == 0) elements.resize(wanted.count);
            record.fields[i] = std::move(elements);
        }
    }
    if (values.isBeyond) return false;
    records = std::move(read);
    return true;
}

std::string tableForm_Find(const std::string& descriptions, uint8_t table) {
    std::string found;
    for (size_t at = 0; at + DESCRIPTION <= descriptions.size(); at += DESCRIPTION) {
        if (static_cast<uint8_t>(descriptions[at]) != table) continue;
        found += descriptions.substr(at, DESCRIPTION);
    }
    return found;
}

std::vector<uint8_t> tableForm_Numbers(const std::string& descriptions) {
    std::vector<uint8_t> numbers;
    for (size_t at = 0; at < descriptions.size(); at += DESCRIPTION) {
        numbers.push_back(static_cast<uint8_t>(descriptions[at]));
    }
    return numbers;
}
