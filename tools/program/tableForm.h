// A table of a database in the form in which the programming port carries it: two descriptions, and
// all values as one stream of bits.
#pragma once
#include "personality/personality.h"

struct TableForm {
    uint8_t number;
    std::string table;   // number, bits and count of the records, runs, fields
    std::string fields;  // for each run of fields of one shape: what they are, and how many
    std::string values;
};

TableForm tableForm_Of(const SchemaTable& table, const std::vector<PersonalityRecord>& records);
// Takes over the values, whatever shape they have; records keep their names. False: they are
// damaged.
[[nodiscard]] bool tableForm_Read(const TableForm& form, const SchemaTable& table,
                                  std::vector<PersonalityRecord>& records);

// All descriptions of one kind follow each other; this is that of a table among them, or nothing.
std::string tableForm_Find(const std::string& descriptions, uint8_t table);
std::vector<uint8_t> tableForm_Numbers(const std::string& descriptions);
