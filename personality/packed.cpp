#include "personality/packed.h"

#include <cstring>
#include <type_traits>
#include <utility>

namespace {

struct Writer {
    std::string bytes;
    void pass(const void* data, size_t size) { bytes.append(static_cast<const char*>(data), size); }
};

struct Reader {
    const char* next;
    void pass(void* data, size_t size) {
        if (size > 0) memcpy(data, next, size);
        next += size;
    }
};

// The same calls write a record and read it back.
template <typename Way, typename... Parts>
void pass(Way& way, Parts&... parts);

template <typename Way>
void passMembers(Way& way, FieldCode& code) {
    pass(way, code.name, code.value);
}

template <typename Way>
void passMembers(Way& way, SchemaField& field) {
    auto& [name, shape, codes, links, linkKind, madeKind, rings, members, holdsText, initial,
           comment] = field;
    pass(way, name, shape, codes, links, linkKind, madeKind, rings, members, holdsText, initial,
         comment);
}

template <typename Way>
void passMembers(Way& way, SchemaTable& table) {
    auto& [database, number, name, part, place, comment, fields, keys, ring, parallelTo,
           firstRecord, leastRecords, isHeader] = table;
    pass(way, database, number, name, part, place, comment, fields, keys, ring, parallelTo,
         firstRecord, leastRecords, isHeader);
}

template <typename Way>
void passMembers(Way& way, PersonalityRecord& record) {
    auto& [name, ring, place, fields] = record;
    pass(way, name, ring, place, fields);
}

template <typename Way>
void passMembers(Way& way, std::pair<uint32_t, std::vector<PersonalityRecord>>& table) {
    pass(way, table.first, table.second);
}

template <typename Way, typename Part>
void passOne(Way& way, Part& part) {
    if constexpr (std::is_trivially_copyable_v<Part>) {
        way.pass(&part, sizeof part);
    } else if constexpr (requires { part.resize(0); }) {
        using Element = typename Part::value_type;
        size_t size = part.size();
        way.pass(&size, sizeof size);
        part.resize(size);
        if constexpr (std::is_trivially_copyable_v<Element>) {
            way.pass(part.data(), size * sizeof(Element));
        } else {
            for (Element& element : part) passOne(way, element);
        }
    } else {
        passMembers(way, part);
    }
}

template <typename Way, typename... Parts>
void pass(Way& way, Parts&... parts) {
    (passOne(way, parts), ...);
}

using Tables = std::vector<std::pair<uint32_t, std::vector<PersonalityRecord>>>;

}  // namespace

std::string packed_Write(const Personality& personality) {
    Tables tables;
    for (const auto& [id, table] : personality.records.byId) {
        tables.emplace_back(id, personality.records.at(id));
    }
    Schema schema = *personality.schema;
    Writer writer;
    pass(writer, tables, schema.tables);
    return std::move(writer.bytes);
}

Personality packed_Read(const char* bytes, std::shared_ptr<const Schema> schema) {
    Reader reader{bytes};
    Tables tables;
    pass(reader, tables);
    if (schema == nullptr) {
        auto read = std::make_shared<Schema>();
        pass(reader, read->tables);
        schema = std::move(read);
    }
    Personality personality{.schema = std::move(schema)};
    for (auto& [id, records] : tables) personality.records[id] = std::move(records);
    return personality;
}
