#include "storage/config/paramEdit.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "personality/image.h"
#include "personality/pages.h"
#include "settings/board.h"
#include "settings/channels.h"
#include "settings/ports.h"
#include "settings/unit.h"
#include "settings/zones.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/factory.h"
#include "sim/sim.h"
#include "sim/testing/powerCut.h"
#include "storage/files/lbm.h"
#include "storage/flash/flash.h"

namespace {

ParamField idOf(uint8_t database, uint8_t table, size_t field) {
    return static_cast<ParamField>(database << 16 | table << 8 | static_cast<uint32_t>(field));
}

ParamDbEditSession* beginEdit(uint8_t database, bool check = true) {
    ParamDbEditSession* session;
    EXPECT_TRUE(paramDb_BeginEdit(database, &session, check));
    return session;
}

uint32_t setField(ParamDbEditSession* session, ParamField field, uint16_t record, uint32_t value) {
    paramDb_WriteField(session, field, record, 0, value);
    return paramDb_WaitEdit(session);
}

// Rebuilds a database as those do who program the radio from outside: every table that the given
// one has, group by group, then every value of its first records.
void rebuild(const LbmVersion* source, ParamDbEditSession* session, uint16_t records = 0xFFFF) {
    const uint8_t database = paramDb_FileNumber(source);
    uint32_t failed = 0;
    paramDb_BeginSchema(session, paramDb_TableCount(source));
    uint8_t table = 0;
    while (paramDb_NextId(source, &table)) {
        ParamTableInfo info;
        ASSERT_TRUE(paramDb_TableInfo(source, table, &info));
        info.recordCount = std::min(info.recordCount, records);
        paramDb_CreateTable(session, table, info);
        failed |= paramDb_WaitEdit(session);
        uint8_t field = 0;
        for (uint8_t group = 0; group < info.headerBytes; group++) {
            ParamFieldInfo shape;
            ASSERT_EQ(paramDb_FieldInfo(source, table, field, &shape), 0);
            const uint8_t count = paramDb_TableHeaderByte(source, table, group);
            paramDb_DefineFields(session, table, group, field, count, shape);
            failed |= paramDb_WaitEdit(session);
            field += count;
        }
        for (uint16_t r = 0; r < info.recordCount; r++) {
            for (field = 0; field < info.fieldCount; field++) {
                const ParamField id = idOf(database, table, field);
                uint32_t elements[255];
                const uint16_t count = paramDb_ReadArray(source, id, r, 255, PARAM_LONGS, elements);
                paramDb_WriteCount(session, id, r, count);
                failed |= paramDb_WaitEdit(session);
                paramDb_WriteArray(session, id, r, count, PARAM_LONGS, elements);
                failed |= paramDb_WaitEdit(session);
            }
        }
    }
    EXPECT_EQ(failed, 0);
}

std::vector<uint8_t> contentOf(uint8_t database) {
    LbmVersion* version = paramDb_OpenDatabase(database, false);
    std::vector<uint8_t> bytes(lbm_BlockCount(database) * LBM_BLOCK_SIZE);
    paramDb_ReadBytes(version, 0, static_cast<uint32_t>(bytes.size()), bytes.data());
    paramDb_Release(&version);
    return bytes;
}

}  // namespace

TEST(ParamEdit, ARebuiltDatabaseEqualsTheOneOfTheBuilder) {
    const Personality radio = pages_Default();
    sim_StartDatabases(radio);
    for (uint8_t database = 0; database < PARAM_DATABASES; database++) {
        ParamDbEditSession* session = beginEdit(database);
        LbmVersion* source = paramDb_OpenDatabase(database, true);
        rebuild(source, session);
        paramDb_Release(&source);
        EXPECT_EQ(paramDb_CommitEdit(&session), 0);

        Complaints complaints;
        std::vector<uint8_t> expected = image_Pack(radio, database, complaints);
        expected.resize(lbm_BlockCount(database) * LBM_BLOCK_SIZE, 0xFF);
        EXPECT_TRUE(contentOf(database) == expected) << unsigned{database};
    }
}

TEST(ParamEdit, ReadersKeepTheirVersionAndOneEditorWorksAtATime) {
    sim_StartDatabases(pages_Default());
    LbmVersion* before = paramDb_OpenDatabase(1, false);
    ParamDbEditSession* session = beginEdit(1);
    ParamDbEditSession* other;
    EXPECT_FALSE(paramDb_BeginEdit(1, &other, true));
    EXPECT_EQ(setField(session, channel_power, 1, 2), 0);
    EXPECT_EQ(paramDb_ReadField(paramDb_EditHandle(session), channel_power, 1), 2);
    EXPECT_EQ(paramDb_ReadField(channel_power, 1), 5);
    paramDb_CloseEdit(&session);
    EXPECT_EQ(paramDb_ReadField(channel_power, 1), 5);

    session = beginEdit(1);
    EXPECT_EQ(setField(session, channel_power, 1, 3), 0);
    EXPECT_EQ(paramDb_CommitEdit(&session), 0);
    EXPECT_EQ(paramDb_ReadField(channel_power, 1), 3);
    EXPECT_EQ(paramDb_ReadField(before, channel_power, 1), 5);
    paramDb_Release(&before);
}

TEST(ParamEdit, AnEditorWithACompletionMayWaitForSomeSteps) {
    static std::string answers;
    static ParamDbEditSession* session;
    static LbmRequest request{.file = 1, .callback = [](LbmRequest*, LbmStatus, LbmVersion* copy) {
                                  auto answer = [](ParamDbEditSession*, uint32_t status,
                                                   uintptr_t argument) {
                                      answers += static_cast<char>(argument + status);
                                  };
                                  session = paramDb_OpenEditSession(&copy, answer, 'a', false);
                              }};
    sim_StartDatabases(pages_Default());
    lbm_QueueRequest(&request);
    paramDb_WriteField(session, channel_power, 1, 0, 1);
    paramDb_WriteField(session, channel_power, 1, 1, 1);
    EXPECT_EQ(answers, "ab");

    ParamEditCallback callback;
    uintptr_t argument;
    paramDb_TakeEditCallback(session, &callback, &argument);
    EXPECT_EQ(setField(session, channel_power, 2, 1), 0);
    paramDb_SetEditCallback(session, callback, argument);
    paramDb_WriteField(session, channel_power, 3, 0, 1);
    EXPECT_EQ(answers, "aba");
    EXPECT_TRUE(sim_StopOf([] {
                    ParamDbEditSession* waiting = session;
                    ParamEditCallback taken;
                    uintptr_t its;
                    paramDb_TakeEditCallback(session, &taken, &its);
                    paramDb_WriteField(session, channel_power, 3, 0, 1);
                    paramDb_CloseEdit(&waiting);  // nobody has asked how the step ended
                }).stopped);
    paramDb_CloseEdit(&session);
}

// Else a power cut would leave open which of the two is there.
TEST(ParamEdit, AFormerDatabaseComesBackAsAnotherEditionThanThePresentOne) {
    static LbmVersion* copy;
    static LbmRequest request{
        .file = 1, .callback = [](LbmRequest*, LbmStatus, LbmVersion* lent) { copy = lent; }};
    sim_StartDatabases(pages_Default());
    static const std::vector<uint8_t> former = contentOf(1);
    ParamDbEditSession* session = beginEdit(1);
    paramDb_StartEdition(session);
    EXPECT_EQ(paramDb_CommitEdit(&session), 0);

    lbm_QueueRequest(&request);
    const auto putBack = [](LbmStatus, LbmBlockBuffer* block, uintptr_t) {
        lbm_WriteBytes(block, 0, LBM_BLOCK_SIZE, former.data());
        lbm_ReleaseWriter(&block);
    };
    lbm_WriteBlocks(copy, 0, putBack, 0);
    session = paramDb_OpenEditSession(&copy, nullptr, 0, false);
    EXPECT_NE(paramDb_StartEdition(session), paramDb_Edition(1));
    paramDb_CloseEdit(&session);
}

TEST(ParamEdit, TellsWhatADatabaseIsAndWhatItShouldBe) {
    Personality radio = pages_Default();
    radio.set(unit_serial, 0, 0, 4711);
    sim_StartDatabases(radio);
    char found[32], expected[32], cut[7];
    EXPECT_EQ(paramDb_HeaderText(1, sizeof found, found), 19);
    EXPECT_EQ(paramDb_ExpectedIdentity(1, sizeof expected, expected), 19);
    EXPECT_STREQ(found, expected);
    EXPECT_EQ(paramDb_HeaderText(2, sizeof cut, cut), 6);
    EXPECT_STREQ(cut, "VR4700");
    uint8_t digest[20], wanted[20];
    EXPECT_EQ(paramDb_HeaderBlob(0, sizeof digest, digest), 16);
    EXPECT_EQ(paramDb_ExpectedDigest(0, sizeof wanted, wanted), 16);
    EXPECT_EQ(memcmp(digest, wanted, 16), 0);
    EXPECT_EQ(paramDb_HeaderValue(0), paramDb_SchemaId(0));
    EXPECT_EQ(paramDb_SchemaFieldCount(1, 0x05), 56);
    EXPECT_EQ(paramDb_SchemaFieldCount(1, 0x06), 0);
    EXPECT_EQ(paramDb_FileCapacity(3), 4094);

    flash_SetFactoryValue(12);
    EXPECT_EQ(paramDb_Db3Value(), 4711);
    ParamDbEditSession* session = beginEdit(3);
    EXPECT_EQ(setField(session, unit_serial, 0, 0), 0);
    EXPECT_EQ(paramDb_CommitEdit(&session), 0);
    EXPECT_EQ(paramDb_Db3Value(), 12);
}

TEST(ParamEdit, WhatHasNoPlaceIsRefusedAndChangesNothing) {
    sim_StartDatabases(pages_Default());
    ParamDbEditSession* session = beginEdit(1, false);
    const std::vector<uint8_t> before = contentOf(1);
    constexpr auto noField = static_cast<ParamField>(0x010538);
    const ParamTableInfo small{
        .recordBits = 8, .recordCount = 1, .headerBytes = 1, .fieldCount = 1};
    uint8_t many[33]{};
    const std::function<void()> refused[] = {
        [&] { paramDb_WriteField(session, noField, 0, 0, 1); },
        [&] { paramDb_WriteField(session, channel_power, 9999, 0, 1); },
        [&] { paramDb_WriteField(session, channel_power, 1, 1, 1); },
        [&] { paramDb_WriteArray(session, listItem_name, 1, 33, PARAM_BYTES, many); },
        [&] { paramDb_WriteCount(session, listItem_name, 1, 33); },
        [&] { paramDb_WriteCount(session, channel_power, 1, 0); },
        [&] { paramDb_CreateTable(session, 0x05, small); },  // it exists
        [&] { paramDb_CreateTable(session, 0x06, small); },  // no room before a new schema
        [&] { paramDb_CreateTable(session, 0xFD, small); },  // above the highest
    };
    for (const auto& step : refused) {
        step();
        EXPECT_EQ(paramDb_WaitEdit(session), 1) << &step - refused;
    }
    std::vector<uint8_t> copy(before.size());
    paramDb_ReadBytes(paramDb_EditHandle(session), 0, static_cast<uint32_t>(copy.size()),
                      copy.data());
    EXPECT_TRUE(copy == before);

    paramDb_BeginSchema(session, 5);
    const ParamFieldInfo byte{.width = 8, .count = 1};
    const struct {
        ParamTableInfo table;
        ParamFieldInfo shape;
        uint8_t headerByte;
        uint8_t fields;
    } shapes[] = {
        {{.recordBits = 4096, .headerBytes = 1, .fieldCount = 1}, byte, 0, 1},
        {{.recordBits = 8, .headerBytes = 64, .fieldCount = 1}, byte, 0, 1},
        {{.recordBits = 4095, .recordCount = 1001, .headerBytes = 1, .fieldCount = 1}, byte, 0, 1},
        {small, byte, 1, 1},
        {small, byte, 0, 2},
        {small, {.width = 9, .count = 1}, 0, 1},
        {small, {.width = 0, .count = 1}, 0, 1},
        {small, {.width = 33, .count = 0}, 0, 1},
        {small, {.width = 1, .countSize = 4, .count = 0}, 0, 1},
    };
    for (const auto& row : shapes) {
        SCOPED_TRACE(&row - shapes);
        paramDb_BeginSchema(session, 5);
        paramDb_CreateTable(session, 3, row.table);
        if (paramDb_WaitEdit(session) != 0) continue;
        paramDb_DefineFields(session, 3, row.headerByte, 0, row.fields, row.shape);
        EXPECT_EQ(paramDb_WaitEdit(session), 1);
    }
    paramDb_CloseEdit(&session);
}

TEST(ParamEdit, OnlyADatabaseForThisRadioIsLoaded) {
    auto changeTable = [](Personality& radio, ParamField id, auto change) {
        auto schema = std::make_shared<Schema>(*radio.schema);
        change(schema->tables, std::ranges::find(schema->tables, id, [](const SchemaTable& table) {
                   return table.id();
               }));
        radio.schema = schema;
    };
    using Image = std::vector<uint8_t>;
    const struct {
        const char* change;
        std::function<void(Personality&)> radio;
        std::function<void(Image&)> image;
        bool accepted;
    } rows[] = {
        {"nothing", {}, {}, true},
        {"schema", [](auto& r) { r.set(header_schema, 0, 0, 442); }, {}, false},
        {"longer identity",
         [](auto& r) { r.set(header_identity, 0, "VR4700 DMR portable2"); },
         {},
         false},
        {"shorter identity", [](auto& r) { r.set(header_identity, 0, "VR4700"); }, {}, false},
        {"digest", [](auto& r) { r.set(header_digest, 0, 15, 99); }, {}, false},
        {"digest of 15 bytes",
         [&](auto& r) {
             changeTable(r, table_header,
                         [](auto&, auto table) { table->fields[2].shape.count = 15; });
             r.records[table_header][0].fields[2].resize(15);
         },
         {},
         false},
        {"no digest",
         [&](auto& r) {
             changeTable(r, table_header, [](auto&, auto table) { table->fields.resize(2); });
         },
         {},
         true},
        {"a table less",
         [&](auto& r) {
             changeTable(r, table_channel, [](auto& tables, auto table) { tables.erase(table); });
         },
         {},
         false},
        {"a field less",
         [&](auto& r) {
             changeTable(r, table_channel, [](auto&, auto table) { table->fields.pop_back(); });
         },
         {},
         false},
        {"format", {}, [](Image& i) { i[3]++, i[1]++; }, false},
        {"checksum", {}, [](Image& i) { i[1]++; }, false},
        {"a value", {}, [](Image& i) { i[5000] ^= 1; }, false},
        {"no tables", {}, [](Image& i) { i[0]--, i[1] += 4, i[5] = 0; }, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.change);
        auto start = [&row] {
            Personality radio = pages_Default();
            if (row.radio) row.radio(radio);
            DatabaseImages images;
            Complaints complaints;
            images[1] = image_Pack(radio, 1, complaints);
            if (row.image) row.image(images[1]);
            factory_Store(images);
            paramDb_Init(false);
            EXPECT_EQ(paramDb_IsLoaded(1), row.accepted);
            EXPECT_FALSE(paramDb_IsLoaded(2));
        };
        EXPECT_EQ(sim_Boot(~0u, start), SIM_FINISHED);
    }
}

TEST(ParamEdit, ARefusedCopyLeavesTheDatabaseOnFlashAsItWas) {
    sim_StartDatabases(pages_Default());
    const std::vector<uint8_t> before = contentOf(1);
    ParamDbEditSession* session = beginEdit(1);
    EXPECT_EQ(setField(session, header_schema, 0, 442), 0);
    EXPECT_EQ(paramDb_CommitEdit(&session), 1);

    static uint32_t answer;
    session = beginEdit(1);
    EXPECT_EQ(setField(session, header_schema, 0, 442), 0);
    paramDb_StartCommit(
        &session, [](ParamDbEditSession*, uint32_t status, uintptr_t) { answer = 10 + status; }, 0);
    EXPECT_EQ(answer, 11);
    EXPECT_TRUE(contentOf(1) == before);

    session = beginEdit(1);
    EXPECT_EQ(setField(session, channel_power, 1, 2), 0);
    paramDb_StartCommit(
        &session, [](ParamDbEditSession*, uint32_t status, uintptr_t) { answer = 20 + status; }, 0);
    EXPECT_EQ(answer, 20);
    EXPECT_EQ(paramDb_ReadField(channel_power, 1), 2);
}

// Each start finds a whole database. What it consists of is cut here and there; the tests of the
// store itself leave nothing out.
TEST(ParamEdit, APowerCutLeavesTheOldDatabaseOrTheNewOne) {
    auto start = [] {
        flash_Init();
        sim_StartTask(TASK_ID_DATABASE, nullptr);
        lbm_Start([] {});
        paramDb_Init(false);
    };
    auto isHeaderOrOneOfMany = [](const FlashStep& step) {
        const auto offset = (step.place - stateFiles_Map(STATE_NOR)) % 0x10000;
        return offset % 516 < 8 || offset % 970 == 0;
    };
    sim_CutPowerEverywhere(
        [] {
            Personality larger = pages_Default();
            for (uint16_t r = 5; r < 45; r++) larger.set(powerCurve_target, r, 0, r);
            sim_StartDatabases(larger);
        },
        [&] {
            start();
            ParamDbEditSession* session = beginEdit(0);
            LbmVersion* source = paramDb_OpenDatabase(0, true);
            rebuild(source, session, 3);
            paramDb_Release(&source);
            EXPECT_EQ(paramDb_CommitEdit(&session), 0);
        },
        [&] {
            start();
            ASSERT_TRUE(paramDb_IsLoaded(0));
            const uint16_t records = paramDb_RecordCount(table_powerCurve);
            EXPECT_TRUE(records == 45 || records == 3) << records;
        },
        {.chosen = isHeaderOrOneOfMany});
}
