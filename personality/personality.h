// All settings of one radio as numbers: what the pages say, what an image holds, and what a test
// changes before it starts the radio.
#pragma once
#include <map>
#include <memory>
#include <string>

#include "personality/schema.h"

// Up to three, as most fields have, take no memory of their own.
using Elements = std::basic_string<uint32_t>;

struct PersonalityRecord {
    std::string name;  // names, rings and places belong to the pages; no image holds them
    std::string ring;
    std::string place;
    std::vector<Elements> fields;  // the elements of each
};

// The records of all tables, by the table's id. What a radio has from a pattern takes no memory of
// its own until somebody changes the table.
struct PersonalityTables {
    struct Table {
        const std::vector<PersonalityRecord>* pattern = nullptr;  // instead of the own ones
        std::vector<PersonalityRecord> own;
    };
    std::map<uint32_t, Table> byId;

    const std::vector<PersonalityRecord>& at(uint32_t id) const;
    std::vector<PersonalityRecord>& at(uint32_t id);
    std::vector<PersonalityRecord>& operator[](uint32_t id);  // makes a missing table
};

struct Personality {
    std::shared_ptr<const Schema> schema;
    PersonalityTables records;

    // Both add the records that are missing, with the values of new ones, and extend a counted
    // field. What the field can't hold ends the program.
    void set(uint32_t field, uint32_t record, uint32_t element, uint32_t value);
    void set(uint32_t field, uint32_t record, std::string_view text);

    std::vector<PersonalityRecord>& of(const SchemaTable& table) { return records[table.id()]; }
    const std::vector<PersonalityRecord>& of(const SchemaTable& table) const {
        return records.at(table.id());
    }
};

// A complaint comes from a name that its field can't hold, or from the schema.
PersonalityRecord personality_NewRecord(const SchemaTable& table, uint32_t number,
                                        const std::string& name, std::string& complaint);

// Adds records without a name until there are so many.
void personality_Extend(const SchemaTable& table, std::vector<PersonalityRecord>& records,
                        size_t count);

// What a word of the pages means in a field: numbers, names of codes, a text. When the field can't
// hold it, there is a complaint instead.
Elements personality_Elements(const SchemaField& field, std::string_view word,
                              std::string& complaint);

// The other way: a word that means these elements, and one that means a record of that name. For
// links it is a number.
std::string personality_Word(const SchemaField& field, const Elements& elements);
std::string personality_NameWord(const std::string& name);
std::string personality_Text(const Elements& characters);  // as UTF-8

// Looks for what would stop the radio: tables that don't ascend by their keys, links to records
// that don't exist, channels outside its band.
void personality_Check(const Personality& personality, Complaints& complaints);
