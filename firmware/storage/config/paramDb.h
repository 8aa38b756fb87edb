// Reads the personality: four databases of tables, records and fields. Any task may read. Without a
// version the loaded database is read; an edit session's copy or an opened one is named first.
// A field that the schema doesn't have stops the radio. A record beyond its table and an element
// beyond the count read as 0, and are recorded: other tools than ours write settings, too.
#pragma once
#include <cstdint>
#include <span>

#include "storage/config/paramField.h"

struct LbmVersion;

constexpr uint8_t PARAM_DATABASES = 4;

// How to read, added up.
enum : uint8_t {
    PARAM_SIGNED = 1,   // extends the sign from the field's width
    PARAM_CHECKED = 2,  // only valid once the radio has checked its databases at the start
};

uint32_t paramDb_ReadField(const LbmVersion* version, ParamField field, uint16_t record = 0,
                           uint8_t element = 0, uint8_t how = 0);
inline uint32_t paramDb_ReadField(ParamField field, uint16_t record = 0, uint8_t element = 0,
                                  uint8_t how = 0) {
    return paramDb_ReadField(nullptr, field, record, element, how);
}

// Copies the elements from the first on, as many as fit; gives their number.
enum ParamElementKind : uint8_t { PARAM_BYTES = 0, PARAM_WORDS = 1, PARAM_LONGS = 3 };
uint16_t paramDb_ReadArray(const LbmVersion* version, ParamField field, uint16_t record,
                           uint16_t most, ParamElementKind kind, void* destination,
                           uint8_t how = 0);
template <class Element>
uint16_t paramDb_ReadArray(ParamField field, uint16_t record, std::span<Element> destination,
                           uint8_t how = 0) {
    static_assert(sizeof(Element) == 1 || sizeof(Element) == 2 || sizeof(Element) == 4);
    return paramDb_ReadArray(nullptr, field, record, static_cast<uint16_t>(destination.size()),
                             static_cast<ParamElementKind>(sizeof(Element) - 1), destination.data(),
                             how);
}
// The whole array; false: the record has fewer elements.
template <class Element, size_t Size>
[[nodiscard]] bool paramDb_FillArray(ParamField field, uint16_t record,
                                     Element (&destination)[Size]) {
    return paramDb_ReadArray(field, record, std::span<Element>(destination)) == Size;
}

// A text as UTF-8 without an end mark; gives its length.
uint16_t paramDb_ReadRecordField(const LbmVersion* version, ParamField field, uint16_t record,
                                 uint16_t capacity, char* destination, uint8_t how = 0);
// The same with an end mark, for the loaded database.
template <size_t Size>
uint16_t paramDb_ReadText(ParamField field, uint16_t record, char (&text)[Size]) {
    const uint16_t length = paramDb_ReadRecordField(nullptr, field, record, Size - 1, text);
    text[length] = '\0';
    return length;
}

// 0 when the database isn't loaded or has no such table.
uint16_t paramDb_RecordCount(const LbmVersion* version, ParamField table);
inline uint16_t paramDb_RecordCount(ParamField table) {
    return paramDb_RecordCount(nullptr, table);
}
uint8_t paramDb_ElementCount(const LbmVersion* version, ParamField field, uint16_t record);
uint8_t paramDb_RequireField(const LbmVersion* version, ParamField field);  // its fixed count
bool paramDb_HasRecordField(const LbmVersion* version, ParamField field, uint16_t record);

// Searches the records [*low, *high) of a table sorted by the field: true with the range that has
// the value, false with both at the place where it would stand.
bool paramDb_FindValue(const LbmVersion* version, ParamField field, uint32_t value, uint16_t* low,
                       uint16_t* high);
// The same for an array compared with bytes. Mode 1: shorter arrays stand before all longer ones;
// 0: only before those that begin alike.
bool paramDb_FindValueRange(const LbmVersion* version, ParamField field, const uint8_t* key,
                            uint8_t keyLength, uint8_t mode, uint16_t* low, uint16_t* high);

struct ParamTableInfo {
    uint16_t recordBits;
    uint16_t recordCount;
    uint8_t headerBytes;
    uint8_t fieldCount;
};
struct ParamFieldInfo {
    uint8_t width;      // bits of an element
    uint8_t countSize;  // bytes of the stored element count; 0: a fixed one
    uint16_t count;
};
// Of a version's own database.
uint32_t paramDb_FieldInfo(const LbmVersion* version, uint8_t table, uint8_t field,
                           ParamFieldInfo* out);  // 0, or why there is none
bool paramDb_TableInfo(const LbmVersion* version, uint8_t table, ParamTableInfo* out);
uint8_t paramDb_TableHeaderByte(const LbmVersion* version, uint8_t table, uint8_t index);
uint8_t paramDb_TableCount(const LbmVersion* version);  // the highest table's number
// Goes on to the next table that exists, from 3 on; false: there is none.
bool paramDb_NextId(const LbmVersion* version, uint8_t* table);

bool paramDb_IsLoaded(uint8_t database);
bool paramDb_AllLoaded();
void paramDb_MarkChecked();
uint8_t paramDb_FileNumber(const LbmVersion* version);
void paramDb_Release(LbmVersion** version);

// --- For those who write databases

enum ParamLookup : uint32_t {
    PARAM_FOUND = 0,
    PARAM_ABOVE_HIGHEST_TABLE = 758,
    PARAM_NO_SUCH_TABLE = 764,
    PARAM_NO_SUCH_FIELD = 782,
};
struct ParamPlace {
    uint32_t table;   // first byte
    uint32_t fields;  // first byte of their descriptors
    ParamTableInfo tableInfo;
    ParamFieldInfo fieldInfo;  // from here on only when a field was asked for
    uint16_t bitOffset;        // in a record

    uint32_t bitOf(uint16_t record) const;  // of the field, from the start of the file
};
ParamLookup paramDb_Lookup(const LbmVersion* version, ParamField field, ParamPlace* place);
void paramDb_ReadBytes(const LbmVersion* version, uint32_t byte, uint32_t length,
                       void* destination);
uint32_t paramDb_ReadBits(const LbmVersion* version, uint32_t bit, uint32_t width);

void paramDb_SetReady();
bool paramDb_IsReady();
const LbmVersion* paramDb_Loaded(uint8_t database);           // null: not loaded
void paramDb_Install(uint8_t database, LbmVersion* version);  // takes the reference over
// The version that is being written, with its highest table, which isn't in the file yet; null:
// none. Again after each change of a descriptor.
void paramDb_SetCopy(uint8_t database, const LbmVersion* copy, uint8_t highestTable = 0);
