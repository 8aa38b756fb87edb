#include "tools/update/settingsPatch.h"

#include <zlib.h>

#include <algorithm>

#include "tools/program/port.h"
#include "tools/program/tableForm.h"
#include "tools/update/updateFiles.h"

namespace {

constexpr uint8_t DATABASES = 4;
constexpr char FORMAT_VERSION = 0;

struct Range {
    uint8_t table;
    Be16 firstRecord;
    Be16 lastRecord;
    uint8_t firstField;
    uint8_t lastField;
};

std::string byte(unsigned value) { return std::string(1, static_cast<char>(value)); }

std::string writing(PortMessage message, const std::string& prefix, const std::string& values) {
    std::string lines;
    for (const std::string& frame : port_Frames(prefix, values)) lines += port_Line(message, frame);
    return lines;
}

// Pages that name no key leave the radio's own alone.
bool isLeftOut(const SchemaField& field, const Elements& elements) {
    return field.name == "publicKey" && elements == Elements(elements.size(), 0);
}

// The radio takes a key out of its settings, where the pages still say "new". So another one brings
// its state, too.
bool isKeyState(const SchemaTable& table, const SchemaField& field) {
    return field.name == (table.name == "privacyKey" ? "state" : "keyState");
}
bool isOfKey(const SchemaTable& table, const SchemaField& field) {
    return table.name == "privacyKey" || field.name == "key" || isKeyState(table, field);
}
bool bringsKey(const SchemaTable& table, const PersonalityRecord& before,
               const PersonalityRecord& after) {
    constexpr uint32_t NEW = 2;
    bool isNew = false, isOther = false;
    for (size_t i = 0; i < table.fields.size(); i++) {
        const SchemaField& field = table.fields[i];
        isNew |= isKeyState(table, field) && after.fields[i][0] == NEW;
        isOther |= isOfKey(table, field) && after.fields[i] != before.fields[i];
    }
    return isNew && isOther;
}

std::string changedFields(const SchemaTable& table, const std::vector<PersonalityRecord>& before,
                          const std::vector<PersonalityRecord>& after) {
    std::string lines;
    for (uint16_t record = 0; record < after.size(); record++) {
        const bool hasKey = bringsKey(table, before[record], after[record]);
        for (uint8_t field = 0; field < table.fields.size(); field++) {
            const Elements& elements = after[record].fields[field];
            const bool isChanged = elements != before[record].fields[field] ||
                                   (hasKey && isOfKey(table, table.fields[field]));
            if (!isChanged || isLeftOut(table.fields[field], elements)) continue;
            const SchemaTable single{.fields = {table.fields[field]}};
            lines +=
                port_Line(PORT_SET_RANGE,
                          updateFiles_BytesOf(Range{table.number, record, record, field, field}));
            lines += writing(PORT_WRITE_RANGE, "",
                             tableForm_Of(single, {{.fields = {elements}}}).values);
        }
    }
    return lines;
}

// --- What the radio's user has changed in its settings: members of scan lists, and tones of
// channels

bool isEqual(const PersonalityRecord& one, const PersonalityRecord& other) {
    return one.name == other.name && one.fields == other.fields;
}
bool differ(const Personality& before, const Personality& after, std::string_view table) {
    const SchemaTable& shape = *after.schema->find(std::string(table));
    return !std::ranges::equal(before.of(shape), after.of(shape), isEqual);
}
bool haveOtherNames(const Personality& before, const Personality& after, std::string_view table) {
    const SchemaTable& shape = *after.schema->find(std::string(table));
    return !std::ranges::equal(before.of(shape), after.of(shape), {}, &PersonalityRecord::name,
                               &PersonalityRecord::name);
}

// The members of a list are a ring, so they go to the radio with all that it hangs together with,
// and so do tones that another channel would get.
std::string changedByUsers(const SchemaTable& table, const Personality& before,
                           const Personality& after) {
    const bool hasMoved = haveOtherNames(before, after, "channel");
    if (table.name == "scanList" || table.name == "scanMember") {
        const bool isSame =
            !hasMoved && !differ(before, after, "scanList") && !differ(before, after, "scanMember");
        return isSame ? ""
                      : writing(PORT_WRITE, byte(table.number),
                                tableForm_Of(table, after.of(table)).values);
    }
    std::string lines;
    if (table.name != "channel" || !hasMoved) return lines;
    for (const char* name :
         {"transmitToneKind", "receiveToneKind", "transmitTone", "receiveTone"}) {
        const size_t field = *table.find(name);
        const SchemaTable column{.fields = {table.fields[field]}};
        std::vector<PersonalityRecord> records;
        for (const PersonalityRecord& record : after.of(table))
            records.push_back({.fields = {record.fields[field]}});
        const auto last = static_cast<uint16_t>(records.size() - 1);
        const auto number = static_cast<uint8_t>(field);
        lines += port_Line(PORT_SET_RANGE,
                           updateFiles_BytesOf(Range{table.number, 0, last, number, number})) +
                 writing(PORT_WRITE_RANGE, "", tableForm_Of(column, records).values);
    }
    return lines;
}

// A database is made anew around them; all other tables are copied from the one that the radio has.
std::string rebuilding(const std::vector<TableForm>& forms, uint8_t highestTable) {
    std::string tables, fields, values;
    for (const TableForm& form : forms) {
        tables += form.table;
        fields += form.fields;
        values += writing(PORT_WRITE, byte(form.number), form.values);
    }
    return port_Line(PORT_EMPTY, byte(highestTable) + std::string(3, '\0')) +
           writing(PORT_WRITE, byte(PORT_TABLE_OF_TABLES), tables) +
           writing(PORT_WRITE, byte(PORT_TABLE_OF_FIELDS), fields) + values +
           port_Line(PORT_COPY_OTHERS, byte(0));
}

// A radio in which the table holds something else refuses the patch.
std::string checking(uint8_t table, const std::string& content) {
    const Be32 sum = static_cast<uint32_t>(crc32(0, reinterpret_cast<const Bytef*>(content.data()),
                                                 static_cast<uInt>(content.size())));
    return port_Line(PORT_CHECKSUM, byte(table) + updateFiles_BytesOf(sum));
}

// The pages have a name there. Where the radio has others, as when it has missed an update, it
// would become something that nobody has ever made.
std::string checkingName(const Personality& before) {
    const SchemaTable& header = *before.schema->find("header");
    return port_Line(PORT_SELECT, byte(header.database)) +
           checking(header.number, tableForm_Of(header, before.of(header)).values);
}

// Where the pages of another radio of the fleet say something else, these are about one radio
// alone. Its serial number doesn't tell: whoever gives a radio another number leaves it that.
std::string checkingUnit(const Personality& before, const Personality& other) {
    const uint8_t settings = before.schema->find("header")->database;  // which is selected
    std::string lines;
    for (const SchemaTable& table : before.schema->tables) {
        if (table.database != settings) continue;
        const bool hasKeys = std::ranges::any_of(table.fields, [&](const SchemaField& field) {
            return field.name == "publicKey" || isOfKey(table, field);
        });
        if (hasKeys || std::ranges::equal(before.of(table), other.of(table), isEqual)) continue;
        lines += checking(table.number, tableForm_Of(table, before.of(table)).values);
    }
    return lines;
}

std::string patchOf(uint8_t database, const Personality& before, const Personality& after) {
    std::vector<TableForm> rebuilt;
    std::string changes, tables;
    uint8_t highest = 0;
    for (const SchemaTable& table : after.schema->tables) {
        if (table.database != database) continue;
        highest = std::max(highest, table.number);
        tables += tableForm_Of(table, before.of(table)).table;
        if (before.of(table).size() == after.of(table).size()) {
            changes += changedFields(table, before.of(table), after.of(table)) +
                       changedByUsers(table, before, after);
        } else {
            rebuilt.push_back(tableForm_Of(table, after.of(table)));
        }
    }
    if (rebuilt.empty() && changes.empty()) return {};
    // A patch names records by their numbers, which are others where a table is longer or shorter.
    return port_Line(PORT_SELECT, byte(database)) + checking(PORT_TABLE_OF_TABLES, tables) +
           port_Line(PORT_BEGIN) + (rebuilt.empty() ? "" : rebuilding(rebuilt, highest)) + changes +
           port_Line(PORT_INSTALL);
}

}  // namespace

std::string settingsPatch_Make(const Personality& before, const Personality& after,
                               const Personality* other) {
    std::string lines;
    for (uint8_t database = 0; database < DATABASES; database++)
        lines += patchOf(database, before, after);
    if (lines.empty()) return lines;
    return FORMAT_VERSION + checkingName(before) + (other ? checkingUnit(before, *other) : "") +
           lines;
}
