#include "service/progport/progRead.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "cp/task/stunKill.h"
#include "hal/power/boardStart.h"
#include "hal/serial/serialChannels.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/osVersion.h"
#include "service/progport/progWrite.h"
#include "settings/radio.h"
#include "settings/trunkOptions.h"
#include "storage/config/paramShapes.h"
#include "storage/config/persStore.h"
#include "storage/flash/flash.h"

namespace {

// --- What the port tells of the radio: texts without an end mark, and some bytes

using Room = char (&)[PROG_BLOCK_SIZE + 1];

size_t copyText(const char* text, Room room) {
    const size_t length = std::min(strlen(text), PROG_BLOCK_SIZE);
    memcpy(room, text, length);
    return length;
}

size_t versionText(const ProgSession&, Room room) {
    snprintf(room, sizeof room, "D        _%s", baseLib_VersionNumberText());
    return strlen(room);
}

size_t schemaNumbers(const ProgSession& session, Room room) {
    snprintf(room, sizeof room, "%04u,%04u", paramDb_SchemaId(session.database),
             paramDb_SchemaId(0));
    return strlen(room);
}

size_t capacity(const ProgSession& session, Room room) {
    const Be32 bytes = paramDb_FileCapacity(session.database);
    memcpy(room, &bytes, sizeof bytes);
    return sizeof bytes;
}

size_t serialNumber(const ProgSession&, Room room) {
    snprintf(room, sizeof room, "%d", static_cast<int32_t>(paramDb_Db3Value()));
    return strlen(room);
}

size_t portAbilities(const ProgSession&, Room room) {
    constexpr unsigned ANY_PORT = 0xEF, PORT_1 = 0x6F;
    const bool isPort1 = periph_FindOwnerChannels(SERIAL_OWNER_PROGRAMMING).first == 1;
    snprintf(room, sizeof room, "%04u%04X", 202, isPort1 ? PORT_1 : ANY_PORT);
    return strlen(room);
}

size_t factoryDate(const ProgSession&, Room room) {
    char text[9];
    return copyText(flash_CopyFactoryId8(text) ? text : "NULLDATE", room);
}

size_t positionOption(const ProgSession&, Room room) {
    uint8_t option;
    if (!persStore_ReadItem(PERS_ITEM_POSITION_OPTION, &option, sizeof option)) option = 1;
    room[0] = 0;
    room[1] = static_cast<char>(option);
    return 2;
}

constexpr size_t (*items[])(const ProgSession& session, Room room) = {
    [](const ProgSession&, Room room) { return copyText(flash_BoardName(), room); },
    versionText,
    schemaNumbers,
    capacity,
    [](const ProgSession&, Room room) -> size_t {
        return hal_PlatformCodeLength(sizeof room, room);
    },
    serialNumber,
    portAbilities,
    [](const ProgSession& session, Room room) {
        return paramDb_HeaderText(session.database, sizeof room, room);
    },
    [](const ProgSession& session, Room room) {
        return paramDb_ExpectedIdentity(session.database, sizeof room, room);
    },
    factoryDate,
    [](const ProgSession& session, Room room) {
        return paramDb_HeaderBlob(session.database, PROG_BLOCK_SIZE,
                                  reinterpret_cast<uint8_t*>(room));
    },
    [](const ProgSession& session, Room room) {
        return paramDb_ExpectedDigest(session.database, PROG_BLOCK_SIZE,
                                      reinterpret_cast<uint8_t*>(room));
    },
    positionOption,
};

bool readItem(ProgSession& session, ProgBlock& block) {
    if (session.element == std::size(items)) return false;
    char room[PROG_BLOCK_SIZE + 1];
    block.length = items[session.element++](session, room);
    memcpy(block.data, room, block.length);
    return true;
}

// --- How the database is built

template <class Entry>
void putEntry(ProgSession& session, const Entry& entry) {
    uint8_t bytes[sizeof entry];
    memcpy(bytes, &entry, sizeof entry);
    for (const uint8_t byte : bytes) session.bits.put(byte, 8);
}

void putNextTable(ProgSession& session, const LbmVersion* version) {
    ParamTableInfo info;
    session.atEnd = !paramDb_NextId(version, &session.walk.table);
    if (session.atEnd || !paramDb_TableInfo(version, session.walk.table, &info)) return;
    if (session.range.lastField == 0) return session.bits.put(session.walk.table, 8);
    putEntry(session, ProgTableEntry{session.walk.table, info.recordBits, info.recordCount,
                                     info.headerBytes, info.fieldCount});
}

ProgCode putNextGroup(ProgSession& session, const LbmVersion* version) {
    auto& [table, group, field] = session.walk;
    ParamTableInfo info{};
    if (table != 0) paramDb_TableInfo(version, table, &info);
    while (group == info.headerBytes) {
        session.atEnd = !paramDb_NextId(version, &table);
        if (session.atEnd || !paramDb_TableInfo(version, table, &info)) return PROG_DONE;
        group = field = 0;
    }
    ParamFieldInfo shape;
    if (paramDb_FieldInfo(version, table, field, &shape) != 0) return PROG_NO_FIELD;
    const uint8_t fields = paramDb_TableHeaderByte(version, table, group);
    putEntry(session,
             ProgFieldEntry{table, group, shape.width, shape.countSize, shape.count, fields});
    group++;
    field += fields;
    return PROG_DONE;
}

// --- Values

ProgCode putNextValue(ProgSession& session, const LbmVersion* version) {
    const ParamField field = progSession_Field(session, session.table, session.field);
    ParamFieldInfo& shape = session.shape;
    if (shape.countSize != 0 && !session.isCounted) {
        session.isCounted = true;
        shape.count = paramDb_ElementCount(version, field, session.record);
        session.bits.put(shape.count, shape.countSize * 8u);
    } else if (session.element < shape.count) {
        const auto element = static_cast<uint8_t>(session.element++);
        session.bits.put(paramDb_ReadField(version, field, session.record, element), shape.width);
    } else {
        return progSession_NextField(session);
    }
    return PROG_DONE;
}

ProgCode putNext(ProgSession& session) {
    const LbmVersion* version = progSession_Version(session);
    if (!version) {
        session.atEnd = true;
        return PROG_DONE;
    }
    switch (session.table) {
        case PROG_TABLE_OF_TABLES:
            putNextTable(session, version);
            return PROG_DONE;
        case PROG_TABLE_OF_FIELDS:
            return putNextGroup(session, version);
    }
    return putNextValue(session, version);
}

bool readStream(ProgSession& session, ProgBlock& block) {
    for (block.length = 0; block.length < PROG_BLOCK_SIZE; block.length++) {
        while (session.bits.count < 8 && !session.atEnd) {
            block.error = putNext(session);
            if (block.error != PROG_DONE) return false;
        }
        if (session.bits.count == 0) break;
        const uint32_t width = std::min(session.bits.count, 8u);
        block.data[block.length] = static_cast<uint8_t>(session.bits.take(width));
    }
    return block.length > 0;
}

ProgBlockSource sourceOf(uint8_t table) {
    return table == PROG_TABLE_OF_ITEMS ? readItem : readStream;
}

// --- A disabled radio

constexpr uint8_t TABLE_RADIO = table_radio >> 8 & 0xFF;
constexpr ParamField openTables[] = {table_serialNumber, static_cast<ParamField>(0x01D4FF)};

bool isOpen(const ProgSession& session) {
    const uint8_t table = session.table;
    return table == PROG_TABLE_OF_ITEMS || table == PROG_TABLE_OF_TABLES || table == TABLE_RADIO ||
           table == paramDb_validationRows[session.database].headerTable ||
           std::find(std::begin(openTables), std::end(openTables),
                     progSession_Field(session, table, 0xFF)) != std::end(openTables);
}

ProgCode prepare(ProgSession& session) {
    const ProgCode result = progSession_Reset(session);
    if (result != PROG_DONE) return result;
    return radioSvc_IsStunnedOrKilled() && !isOpen(session) ? PROG_DISABLED : PROG_DONE;
}

ProgCode reply(ProgSession& session) {
    const ProgCode result = prepare(session);
    if (result != PROG_DONE) return result;
    return progPort_StartDataReply(sourceOf(session.table), {&session.table, 1});
}

}  // namespace

ProgCode progPort_SelectDatabase(ProgSession& session, ProgParameters parameters) {
    progPort_Abandon(session);
    if (parameters[0] >= PARAM_DATABASES) return PROG_NO_DATABASE;
    session.database = parameters[0];
    return PROG_DONE;
}

ProgCode progPort_ReadTableList(ProgSession& session, ProgParameters) {
    progSession_Select(session, PROG_TABLE_OF_TABLES);
    session.range.lastField = 0;  // a table's number alone, also for whoever reads the range again
    progSession_Reset(session);
    return radioSvc_IsStunnedOrKilled() ? PROG_DISABLED : progPort_StartDataReply(readStream, {});
}

ProgCode progPort_Read(ProgSession& session, ProgParameters parameters) {
    const ProgCode result = progSession_Select(session, parameters[0]);
    return result == PROG_DONE ? reply(session) : result;
}

ProgCode progPort_ReadAgain(ProgSession& session, ProgParameters) {
    const ProgCode result = progSession_CheckRange(session);
    return result == PROG_DONE ? reply(session) : result;
}

ProgCode progPort_SetRange(ProgSession& session, ProgParameters parameters) {
    struct Message {
        uint8_t table;
        Be16 firstRecord;
        Be16 lastRecord;
        uint8_t firstField;
        uint8_t lastField;
    };
    Message message;
    static_assert(sizeof message == 7);
    memcpy(&message, parameters.data(), sizeof message);
    if (message.table <= PROG_TABLE_OF_FIELDS) return PROG_OUT_OF_RANGE;
    const ProgCode result = progSession_Select(session, message.table);
    if (result != PROG_DONE) return result;
    const ProgRange range{message.firstRecord, message.lastRecord, message.firstField,
                          message.lastField};
    if (range.firstRecord > range.lastRecord || range.lastRecord > session.range.lastRecord ||
        range.firstField > range.lastField || range.lastField > session.range.lastField) {
        return PROG_OUT_OF_RANGE;
    }
    session.range = range;
    return PROG_DONE;
}

ProgCode progPort_Checksum(ProgSession& session, ProgParameters parameters) {
    Be32 expected;
    const bool compares = parameters.size() == 1 + sizeof expected;
    if (!compares && parameters.size() != 1) return PROG_WRONG_LENGTH;
    ProgCode result = progSession_Select(session, parameters[0]);
    if (result == PROG_DONE) result = prepare(session);
    if (result != PROG_DONE) return result;

    uint32_t sum = 0;
    ProgBlock block{};
    while (sourceOf(session.table)(session, block)) {
        sum = baseLib_Crc32Update(block.data, block.length, sum);
    }
    if (block.error != PROG_DONE) return block.error;
    if (compares) {
        memcpy(&expected, &parameters[1], sizeof expected);
        if (expected != sum) return PROG_DIFFERENT;
    }
    const Be32 told = sum;
    progPort_SendReply(PROG_REPLY_CHECKSUM, told.bytes);
    return PROG_DONE;
}
