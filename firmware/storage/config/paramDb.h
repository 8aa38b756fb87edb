// Reads the parameter databases by field id.
#pragma once
#include <cstdint>

struct LbmVersion;

bool paramDb_IsLoaded(uint8_t database);
uint32_t paramDb_ReadField(LbmVersion* database, uint32_t fieldId, uint16_t record, uint8_t element,
                           uint8_t width, bool sign, bool mustBeChecked);
// A text as UTF-8 without an end mark; gives its length. Database null: the loaded one.
uint16_t paramDb_ReadRecordField(LbmVersion* database, uint32_t fieldId, uint16_t record,
                                 uint16_t capacity, char* destination, bool mustBeChecked);
