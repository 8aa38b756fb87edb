// What an image tells of the names of its records, and which record is the same one in another
// personality.
#pragma once
#include "personality/personality.h"

constexpr size_t RECORD_GONE = SIZE_MAX;

// It is one of the record's texts, or that of its list item. False: the image doesn't tell.
bool recordNames_Find(const Personality& personality, const SchemaTable& table, size_t record,
                      std::string& name);

// Where the record of each name is in the other list. Equal names keep their order, and what is
// left between them is taken for renamed.
std::vector<size_t> recordNames_Match(const std::vector<std::string>& from,
                                      const std::vector<std::string>& to);
