// What the page `schema` says: the tables of the four parameter databases, their fields, and how
// the pages of values are to be read.
#pragma once
#include "personality/text.h"

struct FieldShape {
    uint8_t width = 1;      // bits of an element
    uint8_t count = 1;      // elements, or the most that a counted field holds
    uint8_t countSize = 0;  // bytes of the number of elements that the record stores; 0: always all
    bool isSigned = false;
    bool isText = false;
    bool isDigits = false;

    size_t bits() const { return countSize * 8u + width * count; }  // in a record
};

struct FieldCode {
    std::string name;
    uint32_t value;
};

struct SchemaField {
    std::string name;  // empty: nothing reads the field
    FieldShape shape;
    std::vector<FieldCode> codes;
    std::vector<std::string> links;    // tables whose records it may name
    std::string linkKind;              // the field that says which of them
    std::string madeKind;              // it makes a list item of this kind
    std::vector<std::string> rings;    // that stands in these rings
    std::vector<std::string> members;  // fields: member, first place, number of places
    bool holdsText = false;            // it names a list item only for its text
    std::string initial;               // value of a new record, as written
    std::string comment;

    bool makesRecords() const { return !madeKind.empty() || holdsText || !members.empty(); }
};

struct SchemaTable {
    uint8_t database;
    uint8_t number;
    std::string name;  // empty: nothing reads the table
    std::string part;  // names the header of its fields
    std::string place;
    std::string comment;
    std::vector<SchemaField> fields;
    std::vector<std::string> keys;
    std::vector<std::string> ring;  // fields: next, previous, first record of the ring below
    std::string parallelTo;
    uint32_t firstRecord = 0;
    uint32_t leastRecords = 0;
    bool isHeader = false;

    uint32_t id(size_t field = 0xFF) const {
        return database << 16 | number << 8 | static_cast<uint32_t>(field);
    }
    std::optional<size_t> find(std::string_view field) const;
    size_t recordBits() const;
    std::vector<uint8_t> runs() const;  // how many fields of one shape follow each other
};

struct Schema {
    std::vector<SchemaTable> tables;  // by database and number

    const SchemaTable* find(std::string_view table) const;
    const SchemaTable* find(uint32_t id) const;
    // The table, then those that have a record for each of its records.
    std::vector<const SchemaTable*> withParallels(const SchemaTable& table) const;
};

Schema schema_Read(const std::string& path, Complaints& complaints);

// The headers that give the firmware its field names and codes, by part, and its acceptance rows.
std::string schema_Header(const Schema& schema, const std::string& part);
std::string schema_Shapes(const Schema& schema);
