#include "storage/config/paramDb.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "personality/pages.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/signalling.h"
#include "settings/zones.h"
#include "sim/sim.h"

namespace {

ParamField idOf(const SchemaTable& table, size_t field = 0xFF) {
    return static_cast<ParamField>(table.id(field));
}

// All that the radio has in a field, read in every way.
void expectField(const SchemaTable& table, size_t field, uint16_t record,
                 const Elements& expected) {
    const FieldShape& shape = table.fields[field].shape;
    const uint8_t how = shape.isSigned ? PARAM_SIGNED : 0;
    const ParamField id = idOf(table, field);
    ASSERT_EQ(paramDb_ElementCount(nullptr, id, record), expected.size());
    Elements all(shape.count + 1u, 0);
    all.resize(paramDb_ReadArray(id, record, std::span(all), how));
    Elements single;
    for (uint8_t i = 0; i < expected.size(); i++) {
        single.push_back(paramDb_ReadField(id, record, i, how));
    }
    EXPECT_EQ(all, expected);
    EXPECT_EQ(single, expected);
    if (!shape.isText) return;
    char text[256];
    EXPECT_EQ(paramDb_ReadText(id, record, text), expected.size());
    EXPECT_TRUE(std::equal(expected.begin(), expected.end(), text));
}

}  // namespace

TEST(ParamDb, ReadsWhatThePagesSay) {
    const Personality radio = pages_Default();
    sim_StartDatabases(radio);
    ASSERT_TRUE(paramDb_AllLoaded());
    for (const SchemaTable& table : radio.schema->tables) {
        const auto& records = radio.of(table);
        ASSERT_EQ(paramDb_RecordCount(idOf(table)), records.size());
        for (uint16_t r = 0; r < records.size(); r++) {
            for (size_t field = 0; field < table.fields.size(); field++) {
                SCOPED_TRACE(table.name + "." + table.fields[field].name + " " + std::to_string(r));
                expectField(table, field, r, records[r].fields[field]);
            }
        }
    }
}

TEST(ParamDb, TextsAreCutAtACharacter) {
    Personality radio = pages_Default();
    radio.records[table_listItem][1].fields[0] = {'G', 'r', 0xFC, 'n'};
    sim_StartDatabases(radio);
    char text[4];
    EXPECT_EQ(paramDb_ReadText(listItem_name, 1, text), 2);
    EXPECT_STREQ(text, "Gr");
    char whole[6];
    EXPECT_EQ(paramDb_ReadText(listItem_name, 1, whole), 5);
    EXPECT_STREQ(whole, "Gr\xC3\xBCn");
}

TEST(ParamDb, SearchesLikeAWalkThroughTheTable) {
    // Groups of equal values, lists of equal beginnings.
    const uint32_t values[] = {2, 2, 2, 5, 7, 7, 90000, 90000, 90001};
    const std::string lists[] = {"", "", "1", "12", "12", "123", "13", "2", "21"};
    constexpr uint16_t COUNT = std::size(values);
    Personality radio = pages_Default();
    auto& groups = radio.records[table_receiveGroup];
    auto& names = radio.records[table_selectiveCaller];
    groups.clear();
    names.clear();
    for (uint16_t r = 0; r < COUNT; r++) {
        radio.set(receiveGroup_group, r, 0, values[r]);
        radio.set(selectiveCaller_list, r, 0, r);
        names[r].fields[selectiveCaller_address & 0xFF].assign(lists[r].begin(), lists[r].end());
    }
    sim_StartDatabases(radio);
    for (uint16_t low = 0; low <= COUNT; low++) {
        for (uint16_t high = low; high <= COUNT; high++) {
            for (uint32_t value : {0, 2, 5, 6, 7, 90000, 90001, 90002}) {
                const auto range = std::equal_range(values + low, values + high, value);
                uint16_t first = low, end = high;
                EXPECT_EQ(paramDb_FindValue(nullptr, receiveGroup_group, value, &first, &end),
                          range.first != range.second);
                EXPECT_EQ(first, range.first - values);
                EXPECT_EQ(end, range.second - values);
            }
            for (const char* key : {"", "1", "11", "12", "122", "2", "3"}) {
                const auto range = std::equal_range(lists + low, lists + high, std::string(key));
                uint16_t first = low, end = high;
                EXPECT_EQ(
                    paramDb_FindValueRange(nullptr, selectiveCaller_address,
                                           reinterpret_cast<const uint8_t*>(key),
                                           static_cast<uint8_t>(strlen(key)), 0, &first, &end),
                    range.first != range.second);
                EXPECT_EQ(first, range.first - lists);
                EXPECT_EQ(end, range.second - lists);
            }
        }
    }
}

TEST(ParamDb, WhatIsNotThereStopsTheRadioOrReadsAsNothing) {
    sim_StartDatabases(pages_Default());
    constexpr auto noTable = static_cast<ParamField>(0x010600);
    constexpr auto aboveLast = static_cast<ParamField>(0x01FD00);
    constexpr auto noField = static_cast<ParamField>(table_channel - 0xFF + 56);
    uint8_t byte;
    EXPECT_EQ(paramDb_RecordCount(noTable), 0);
    EXPECT_EQ(paramDb_RecordCount(aboveLast), 0);
    EXPECT_FALSE(paramDb_HasRecordField(nullptr, noField, 0));
    EXPECT_FALSE(paramDb_HasRecordField(nullptr, channel_power, 9999));
    EXPECT_EQ(paramDb_ReadArray(channel_power, 9999, std::span(&byte, 1)), 0);
    EXPECT_EQ(paramDb_ReadArray(channel_power, 0, std::span(&byte, 0)), 0);
    EXPECT_EQ(paramDb_ReadField(channel_power, 9999), 0);
    EXPECT_EQ(paramDb_ReadField(channel_power, 1, 1), 0);
    uint16_t low = 0, high = 11;  // the table isn't sorted by this field
    EXPECT_TRUE(paramDb_FindValue(nullptr, channelEntry_number, 5, &low, &high));
    EXPECT_EQ(paramDb_ReadField(channelEntry_number, low), 5);

    const struct {
        std::function<void()> misuse;
        uint32_t a;
        uint32_t b;
    } stops[] = {
        {[] { paramDb_ReadField(noTable); }, 764, noTable},
        {[] { paramDb_ReadField(aboveLast); }, 758, aboveLast},
        {[] { paramDb_ReadField(noField); }, 782, noField},
        {[] { paramDb_ReadField(channel_power, 1, 0, PARAM_CHECKED); }, channel_power, 0},
    };
    for (const auto& row : stops) {
        const SimStop stop = sim_StopOf(row.misuse);
        EXPECT_TRUE(stop.stopped);
        EXPECT_EQ(stop.a, row.a);
        EXPECT_EQ(stop.b, row.b);
    }
    paramDb_MarkChecked();
    EXPECT_EQ(paramDb_ReadField(channel_power, 1, 0, PARAM_CHECKED), 5);
}
