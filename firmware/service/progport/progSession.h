// What the programming port works on, whether it reads, writes or copies: a database, a range of
// one of its tables, the place in that range, and the bits on their way. All in FS_CLIENT.
#pragma once
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"
#include "storage/config/paramEdit.h"

enum ProgCode : uint8_t {  // what the tool outside is told
    PROG_DONE = 0,
    PROG_UNKNOWN_MESSAGE = 1,
    PROG_WRONG_CHECK = 2,
    PROG_WRONG_SEQUENCE = 3,
    PROG_NO_TABLE = 4,  // or no database
    PROG_WRONG_LENGTH = 5,
    PROG_TOO_MANY_VALUES = 6,
    PROG_NOT_BEGUN = 7,
    PROG_TOO_LONG = 8,
    PROG_FAILED = 10,
    PROG_OUT_OF_RANGE = 12,
    PROG_NO_FIELD = 13,
    PROG_NO_DATABASE = 14,
    PROG_TOO_FEW_VALUES = 15,
    PROG_LATER = 16,  // never told: the message is still being worked on
    PROG_WRONG_SCHEMA = 21,
    PROG_WRONG_VARIANT = 22,
    PROG_DIFFERENT = 24,
    PROG_REFUSED = 25,
    PROG_NO_SLOT = 26,
    PROG_SLOT_REJECTED = 27,
    PROG_SLOT_EMPTY = 28,
    PROG_SLOT_OVERRUN = 29,
    PROG_SLOT_FAILED = 30,
    PROG_WRONG_IDENTITY = 33,
    PROG_DISABLED = 34,  // the radio is stunned or killed
};

// Tables that no database has: what the port tells of the radio, and how the others are built.
enum : uint8_t { PROG_TABLE_OF_ITEMS, PROG_TABLE_OF_TABLES, PROG_TABLE_OF_FIELDS };

// How they describe a table, and some of its fields that follow each other and have one shape.
struct ProgTableEntry {
    uint8_t table;
    Le16 recordBits;
    Le16 recordCount;
    uint8_t groups;  // of fields; when only fieldCount is 0, the table has those of the schema
    uint8_t fieldCount;
};
struct ProgFieldEntry {
    uint8_t table;
    uint8_t group;
    uint8_t width;
    uint8_t countSize;
    Le16 count;
    uint8_t fields;
};
static_assert(sizeof(ProgTableEntry) == 7 && sizeof(ProgFieldEntry) == 7);

// Values one behind the other, the lowest bit of each first.
struct ProgBits {
    uint64_t bits;
    uint32_t count;

    void put(uint64_t value, uint32_t width) {
        bits |= value << count;
        count += width;
    }
    uint64_t take(uint32_t width) {
        const uint64_t value = bits & ((uint64_t{1} << width) - 1);
        bits >>= width;
        count -= width;
        return value;
    }
};

struct ProgRange {
    uint16_t firstRecord;
    uint16_t lastRecord;
    uint8_t firstField;
    uint8_t lastField;
};

struct ProgSession {
    bool isInternal;  // another part of the radio is at the far end
    uint8_t database = 1;
    ParamDbEditSession* edit;  // of the new copy; null: there is none
    LbmVersion* installed;     // null: not opened yet
    bool hasInstalled;         // what the radio starts with next time

    uint8_t table;
    bool isEmpty;  // the table has no values
    ProgRange range;

    bool isWriting;     // a stream of values goes to the range
    uint8_t nextWrite;  // the number that its next part should have
    bool atEnd;         // of the range
    uint16_t record;
    uint8_t field;
    uint16_t element;
    ParamFieldInfo shape;  // of the field,
    bool isCounted;        // and its count is that of the record
    ProgBits bits;

    struct {  // the place in the tables of tables and fields
        uint8_t table;
        uint8_t group;
        uint8_t field;
    } walk;
};

// The new copy while there is one, else the installed database; null: there is neither.
const LbmVersion* progSession_Version(ProgSession& session);
LbmVersion* progSession_Installed(ProgSession& session);
ParamField progSession_Field(const ProgSession& session, uint8_t table, uint8_t field);

// Chooses a whole table.
ProgCode progSession_Select(ProgSession& session, uint8_t table);
// The range may have been chosen in another database.
ProgCode progSession_CheckRange(ProgSession& session);

// To the first value of the range, and from one field to the next, record by record.
ProgCode progSession_Reset(ProgSession& session);
ProgCode progSession_NextField(ProgSession& session);
