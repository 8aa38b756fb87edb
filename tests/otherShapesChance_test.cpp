// Settings of a tool that knows other fields than the radio, and gives some another size. The radio
// works with them: it talks, and calls for help.
#include <random>

#include "pers/interface/emergencyMessages.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/soak.h"

namespace {

constexpr uint8_t SETTINGS = 1;

void resize(std::vector<PersonalityRecord>& records, size_t field, const FieldShape& shape) {
    for (PersonalityRecord& record : records) {
        Elements& elements = record.fields[field];
        if (shape.countSize == 0 || elements.size() > shape.count) elements.resize(shape.count);
    }
}

// Says what it has changed.
std::string changeShape(SchemaTable& table, std::vector<PersonalityRecord>& records,
                        std::mt19937& chance) {
    const size_t place = chance() % table.fields.size();
    FieldShape& shape = table.fields[place].shape;
    const std::string name = table.name + "_" + table.fields[place].name;
    switch (chance() % 4) {
        case 0:
            shape.width = shape.isText ? 16 : std::min(32, shape.width + 3);
            return name + " is wider, ";
        case 1:
            shape.count = static_cast<uint8_t>(std::min(200, shape.count + 2));
            resize(records, place, shape);
            return name + " is longer, ";
        case 2:
            shape.countSize = 1 - std::min<uint8_t>(shape.countSize, 1);
            resize(records, place, shape);
            return name + " counts otherwise, ";
    }
    table.fields.emplace_back();
    for (PersonalityRecord& record : records) record.fields.push_back({1});
    return table.name + " has another field, ";
}

}  // namespace

TEST(OtherShapesChance, RadioTalksAndCallsForHelp) {
    sim_PlaySeeds(10, [](uint32_t seed) {
        constexpr int CHANGES = 10;
        std::mt19937 chance(seed);
        Personality pages = pages_Default();
        const auto schema = std::make_shared<Schema>(*pages.schema);
        std::string changes;
        for (int i = 0; i < CHANGES;) {
            SchemaTable& table = schema->tables[chance() % schema->tables.size()];
            if (table.database != SETTINGS || table.isHeader || table.fields.empty()) continue;
            changes += changeShape(table, pages.of(table), chance);
            i++;
        }
        pages.schema = schema;
        SCOPED_TRACE(changes);
        EXPECT_TRUE(sim_WithNewRadio(pages, [] {
            panel_Do("talk on");
            sim_RunFor(1000);
            EXPECT_TRUE(rfBlock_OnAir().keyed);
            panel_Do("talk off");
            sim_RunFor(1000);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
            sim_RunFor(1000);
            EXPECT_TRUE(rfBlock_OnAir().keyed);
        }));
    });
}
