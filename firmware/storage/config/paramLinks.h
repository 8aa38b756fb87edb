// Reads the personality for those who follow its links on a user's word: a database that isn't
// loaded, or a record beyond its table, gives a neutral answer in place of a stop. Any task may
// read.
#pragma once
#include <initializer_list>
#include <span>

#include "storage/config/dbGet.h"

bool paramDb_HasRecord(ParamField fieldOrTable, uint16_t record);
uint32_t paramDb_ReadOr(ParamField field, uint16_t record, uint32_t withoutRecord = 0);
// As much as fits, up to its first zero; empty without the record. Gives its length.
size_t paramDb_ReadTextOrNone(ParamField field, uint16_t record, std::span<char> text);

struct ParamKey {
    ParamField field;
    uint32_t value;
};
struct ParamRun {  // the records from first to before end
    uint16_t first;
    uint16_t end;
};

// The records of one table that have all these values. It must be sorted by the fields, in this
// order. PARAM_NO_RECORD: there is none.
ParamRun paramDb_FindRun(std::initializer_list<ParamKey> keys);
uint16_t paramDb_FindFirst(std::initializer_list<ParamKey> keys);
uint16_t paramDb_FindUnsorted(std::initializer_list<ParamKey> keys);  // looks at each record
