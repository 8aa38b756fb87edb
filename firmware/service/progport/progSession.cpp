#include "service/progport/progSession.h"

namespace {

ProgCode describeField(ProgSession& session) {
    session.element = 0;
    session.isCounted = false;
    const LbmVersion* version = progSession_Version(session);
    return paramDb_FieldInfo(version, session.table, session.field, &session.shape) == 0
               ? PROG_DONE
               : PROG_NO_FIELD;
}

}  // namespace

LbmVersion* progSession_Installed(ProgSession& session) {
    if (!session.installed) session.installed = paramDb_OpenDatabase(session.database, false);
    return session.installed;
}

const LbmVersion* progSession_Version(ProgSession& session) {
    return session.edit ? paramDb_EditHandle(session.edit) : progSession_Installed(session);
}

ParamField progSession_Field(const ProgSession& session, uint8_t table, uint8_t field) {
    return static_cast<ParamField>(session.database << 16 | table << 8 | field);
}

ProgCode progSession_Select(ProgSession& session, uint8_t table) {
    session.isWriting = false;
    session.table = table;
    session.isEmpty = false;
    session.range = {};
    if (table == PROG_TABLE_OF_TABLES) session.range.lastField = 4;  // an entry has five items
    if (table <= PROG_TABLE_OF_FIELDS) return PROG_DONE;

    const LbmVersion* version = progSession_Version(session);
    ParamTableInfo info;
    if (!version || !paramDb_TableInfo(version, table, &info)) return PROG_NO_TABLE;
    session.isEmpty = info.recordCount == 0 || info.fieldCount == 0;
    if (session.isEmpty) return PROG_DONE;
    session.range.lastRecord = info.recordCount - 1;
    session.range.lastField = info.fieldCount - 1;
    return PROG_DONE;
}

ProgCode progSession_CheckRange(ProgSession& session) {
    if (session.table <= PROG_TABLE_OF_FIELDS) return PROG_DONE;
    const LbmVersion* version = progSession_Version(session);
    ParamTableInfo info;
    if (!version || !paramDb_TableInfo(version, session.table, &info)) return PROG_NO_TABLE;
    const bool isInside =
        session.range.lastRecord < info.recordCount && session.range.lastField < info.fieldCount;
    return isInside || session.isEmpty ? PROG_DONE : PROG_OUT_OF_RANGE;
}

ProgCode progSession_Reset(ProgSession& session) {
    session.isWriting = false;
    session.bits = {};
    session.walk = {};
    session.atEnd = session.isEmpty;
    session.record = session.range.firstRecord;
    session.field = session.range.firstField;
    session.element = 0;
    if (session.atEnd || session.table <= PROG_TABLE_OF_FIELDS) return PROG_DONE;
    return describeField(session);
}

ProgCode progSession_NextField(ProgSession& session) {
    if (session.field < session.range.lastField) {
        session.field++;
    } else if (session.record < session.range.lastRecord) {
        session.field = session.range.firstField;
        session.record++;
    } else {
        session.atEnd = true;
        return PROG_DONE;
    }
    return describeField(session);
}
