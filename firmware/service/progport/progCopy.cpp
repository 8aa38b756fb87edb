#include "service/progport/progCopy.h"

#include <algorithm>
#include <cstring>

#include "cp/task/stunKill.h"
#include "service/progport/progWrite.h"

namespace {

struct ValuePlace {
    uint8_t table;
    Be16 record;
    uint8_t field;
};
static_assert(sizeof(ValuePlace) == 4);

constexpr size_t SKIPPED_SIZE = 256 / 8;

constinit struct {
    ValuePlace source;  // of the range's first value
    uint32_t elements[PROG_BLOCK_SIZE];

    uint8_t skipped[SKIPPED_SIZE];  // a bit a table, the lowest one first
    uint8_t table;                  // the last one that was created,
    ParamTableInfo info;            // and while its fields are defined, the next of them
    uint8_t group;
    uint8_t field;
} self{};

// Where the installed database has what belongs to the place in the range.
bool findSource(const ProgSession& session, ParamField* field, uint16_t* record) {
    const uint32_t sourceField = self.source.field + session.field - session.range.firstField;
    const uint32_t sourceRecord = self.source.record + session.record - session.range.firstRecord;
    if (sourceField >= 0xFF || sourceRecord > 0xFFFF) return false;
    *field = progSession_Field(session, self.source.table, static_cast<uint8_t>(sourceField));
    *record = static_cast<uint16_t>(sourceRecord);
    return paramDb_HasRecordField(session.installed, *field, *record);
}

// Field by field: the number of elements where the record has its own, then all of them.
ProgCode copyValues(ProgSession& session, ProgStep next) {
    ParamFieldInfo& shape = session.shape;
    while (!session.atEnd) {
        const ParamField to = progSession_Field(session, session.table, session.field);
        ParamField from;
        uint16_t record;
        if (!findSource(session, &from, &record)) return PROG_OUT_OF_RANGE;
        if (!session.isCounted) {
            session.isCounted = true;
            const uint8_t count = paramDb_ElementCount(session.installed, from, record);
            if (count > shape.count) return PROG_TOO_MANY_VALUES;
            if (shape.countSize != 0) {
                shape.count = count;
                paramDb_WriteCount(session.edit, to, session.record, count);
                return progPort_AwaitStep(next, PROG_FAILED);
            }
            if (count < shape.count) return PROG_TOO_FEW_VALUES;
        }
        if (session.element < shape.count) {
            session.element = paramDb_ReadArray(session.installed, from, record, shape.count,
                                                PARAM_LONGS, self.elements);
            paramDb_WriteArray(session.edit, to, session.record, session.element, PARAM_LONGS,
                               self.elements);
            return progPort_AwaitStep(next, PROG_FAILED);
        }
        const ProgCode result = progSession_NextField(session);
        if (result != PROG_DONE) return result;
    }
    return PROG_DONE;
}

ProgCode copyRange(ProgSession& session) { return copyValues(session, copyRange); }

// --- Whole tables: create one, define its fields group by group, copy its values

bool isWanted(ProgSession& session, uint8_t table) {
    const LbmVersion* copy = progSession_Version(session);
    ParamTableInfo info;
    return !(self.skipped[table / 8] >> table % 8 & 1) && table <= paramDb_TableCount(copy) &&
           !paramDb_TableInfo(copy, table, &info);
}

ProgCode copyTables(ProgSession& session);

ProgCode defineNextFields(ProgSession& session) {
    ParamFieldInfo shape;
    if (paramDb_FieldInfo(session.installed, self.table, self.field, &shape) != 0) {
        return PROG_NO_FIELD;
    }
    const uint8_t count = paramDb_TableHeaderByte(session.installed, self.table, self.group);
    paramDb_DefineFields(session.edit, self.table, self.group, self.field, count, shape);
    self.group++;
    self.field += count;
    return progPort_AwaitStep(copyTables, PROG_NO_FIELD);
}

ProgCode createNextTable(ProgSession& session) {
    do {
        if (!paramDb_NextId(session.installed, &self.table)) return PROG_DONE;
    } while (!isWanted(session, self.table));
    paramDb_TableInfo(session.installed, self.table, &self.info);
    self.group = self.field = 0;
    paramDb_CreateTable(session.edit, self.table, self.info);
    return progPort_AwaitStep(copyTables, PROG_OUT_OF_RANGE);
}

ProgCode copyTables(ProgSession& session) {
    if (self.group < self.info.headerBytes) return defineNextFields(session);
    if (self.info.headerBytes != 0) {
        self.info.headerBytes = self.group = 0;
        self.source = {.table = self.table, .record = 0, .field = 0};
        ProgCode result = progSession_Select(session, self.table);
        if (result == PROG_DONE) result = progSession_Reset(session);
        if (result != PROG_DONE) return result;
    }
    const ProgCode result = copyValues(session, copyTables);
    return result == PROG_DONE ? createNextTable(session) : result;
}

}  // namespace

ProgCode progPort_CopyRange(ProgSession& session, ProgParameters parameters) {
    if (radioSvc_IsStunnedOrKilled()) return PROG_DISABLED;
    if (!progSession_Installed(session)) return PROG_OUT_OF_RANGE;
    if (!session.edit) return PROG_NOT_BEGUN;
    ProgCode result = progSession_CheckRange(session);
    if (result == PROG_DONE) result = progSession_Reset(session);
    if (result != PROG_DONE) return result;
    if (session.table <= PROG_TABLE_OF_FIELDS) return PROG_OUT_OF_RANGE;
    memcpy(&self.source, parameters.data(), sizeof self.source);
    return copyRange(session);
}

ProgCode progPort_CopyTables(ProgSession& session, ProgParameters parameters) {
    if (parameters.size() != 1u + parameters[0]) return PROG_WRONG_LENGTH;
    if (radioSvc_IsStunnedOrKilled()) return PROG_DISABLED;
    if (!session.edit) return PROG_NOT_BEGUN;
    if (!progSession_Installed(session)) return PROG_OUT_OF_RANGE;
    std::fill(std::begin(self.skipped), std::end(self.skipped), 0);
    std::copy(parameters.begin() + 1, parameters.end(), self.skipped);
    self.table = 0;
    self.info = {};
    self.group = 0;
    session.atEnd = true;
    return copyTables(session);
}
