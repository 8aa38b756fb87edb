#include "tools/program/transfer.h"

#include <zlib.h>

#include <algorithm>

#include "tools/program/tableForm.h"

namespace {

constexpr uint8_t DATABASES = 4;

// A database as the pages have it, and what the radio says of its own.
struct Database {
    uint8_t number;
    std::vector<const SchemaTable*> tables;
    std::vector<TableForm> forms;  // of each
    std::string radioTables;
    std::string radioFields;

    bool isBlank() const { return radioTables.empty(); }
    bool hasShapeOf(const TableForm& form) const {
        return tableForm_Find(radioTables, form.number) == form.table &&
               tableForm_Find(radioFields, form.number) == form.fields;
    }
};

struct Cable {
    Port& port;
    TransferProgress progress;
    size_t all = 0;  // bytes, as far as progress is concerned
    size_t done = 0;
    PortCode code = PORT_DONE;  // of the first message that failed: then all others are left out

    PortProgress counter() {
        return [this](size_t bytes) {
            done = std::min(done + bytes, all);
            if (all > 0) progress(done, all);
        };
    }
    std::string ask(PortMessage message, const std::string& parameters = {}) {
        return code == PORT_DONE ? keep(port_Ask(port, message, parameters)) : "";
    }
    // Nothing checks the number of the table that is asked for, nor whether all of it has come.
    std::string read(uint8_t table) {
        if (code != PORT_DONE) return "";
        const std::string values = keep(port_Read(port, table, counter()));
        const bool isRight = has(table, values);
        if (code == PORT_DONE && !isRight) code = PORT_DISTURBED;
        return values;
    }
    void write(uint8_t table, const std::string& values) {
        if (code == PORT_DONE) code = port_Write(port, table, values, counter());
    }
    std::string keep(const PortAnswer& answer) {
        code = answer.code;
        return answer.data;
    }
    std::string complaint() const { return code == PORT_DONE ? "" : port_Reason(code); }

    bool has(uint8_t table, const std::string& values) {
        const uLong sum = crc32(0, reinterpret_cast<const Bytef*>(values.data()),
                                static_cast<uInt>(values.size()));
        const std::string told = ask(PORT_CHECKSUM, {static_cast<char>(table)});
        uLong radios = 0;
        for (const char byte : told) radios = radios << 8 | static_cast<uint8_t>(byte);
        return sum == radios;
    }
};

Database open(Cable& cable, const Personality& personality, uint8_t number) {
    Database database{.number = number};
    std::string tables, fields;
    for (const SchemaTable& table : personality.schema->tables) {
        if (table.database != number) continue;
        database.tables.push_back(&table);
        database.forms.push_back(tableForm_Of(table, personality.of(table)));
        tables += database.forms.back().table;
        fields += database.forms.back().fields;
    }
    cable.ask(PORT_SELECT, {static_cast<char>(number)});
    const bool isSame =
        cable.has(PORT_TABLE_OF_TABLES, tables) && cable.has(PORT_TABLE_OF_FIELDS, fields);
    database.radioTables = isSame ? tables : cable.read(PORT_TABLE_OF_TABLES);
    database.radioFields = isSame ? fields : cable.read(PORT_TABLE_OF_FIELDS);
    // Nothing checks the number that selects it, and a radio that has restarted gives the prompt
    // that answers for it.
    const auto isThere = [&](const SchemaTable* table) {
        return table->isHeader && !tableForm_Find(database.radioTables, table->number).empty();
    };
    if (cable.code == PORT_DONE && !database.isBlank() &&
        std::ranges::none_of(database.tables, isThere)) {
        cable.code = PORT_DISTURBED;
    }
    return database;
}

bool isSame(Cable& cable, const Database& database, const TableForm& form) {
    return database.hasShapeOf(form) &&
           (form.values.empty() || cable.has(form.number, form.values));
}

// --- The key for updates. Where the pages name none, the radio's own stays as it is, and theirs
// too.

struct KeyField {
    const SchemaTable& table;
    size_t field;

    explicit KeyField(const Schema& schema)
        : table(*schema.find("otap")), field(*table.find("publicKey")) {}
    Elements& in(std::vector<PersonalityRecord>& records) const { return records[0].fields[field]; }
    bool isNamedIn(Personality& personality) const {
        return std::ranges::any_of(in(personality.of(table)),
                                   [](uint32_t byte) { return byte != 0; });
    }
};

// A table as the radio has it; empty when it has none.
std::vector<PersonalityRecord> radiosRecords(Cable& cable, const Personality& personality,
                                             const SchemaTable& table) {
    const Database database = open(cable, personality, table.database);
    TableForm form{table.number, tableForm_Find(database.radioTables, table.number),
                   tableForm_Find(database.radioFields, table.number)};
    if (form.table.empty()) return {};
    form.values = cable.read(table.number);
    std::vector<PersonalityRecord> records = personality.of(table);
    if (cable.code != PORT_DONE || !tableForm_Read(form, table, records)) return {};
    return records;
}

void takeRadiosKey(Cable& cable, Personality& personality) {
    const KeyField key(*personality.schema);
    if (key.isNamedIn(personality)) return;
    std::vector<PersonalityRecord> records = radiosRecords(cable, personality, key.table);
    if (!records.empty()) key.in(personality.of(key.table)) = key.in(records);
}

// --- To the radio

constexpr char DIRECTORY[] = "userEntry";

bool belongsToUser(const SchemaTable& table) {
    return table.name == DIRECTORY || table.parallelTo == DIRECTORY;
}

bool holdsContacts(const SchemaTable& table, const std::vector<PersonalityRecord>& records) {
    if (table.name != DIRECTORY) return false;
    const size_t name = *table.find("name");
    return std::ranges::any_of(
        records, [&](const PersonalityRecord& record) { return record.fields[name][0] != 0; });
}

bool belongsToRadio(uint8_t database) {
    constexpr uint8_t CALIBRATION = 0, UNIT = 3;
    return database == CALIBRATION || database == UNIT;
}

// The radio takes keys out of its settings.
std::optional<size_t> keyStateIn(const SchemaTable& table) {
    return table.find(table.name == "privacyKey" ? "state" : "keyState");
}
bool bringsKeys(const Personality& personality, const SchemaTable& table) {
    const auto state = keyStateIn(table);
    return state &&
           std::ranges::any_of(personality.of(table), [&](const PersonalityRecord& record) {
               return record.fields[*state][0] != 0;
           });
}

// Settings that were read from another radio name its keys, but don't hold them. Gives what the
// field says of each that is lacking.
std::vector<uint32_t> lackingKeys(Cable& cable, const Personality& personality, const char* name,
                                  const char* field) {
    const SchemaTable& table = *personality.schema->find(name);
    const size_t state = *keyStateIn(table), id = *table.find(field);
    const auto hasKey = [&](const PersonalityRecord& r) { return r.fields[state][0] != 0; };
    const std::vector<PersonalityRecord>& wanted = personality.of(table);
    std::vector<uint32_t> lacking;
    if (std::ranges::none_of(wanted, hasKey)) return lacking;
    const std::vector<PersonalityRecord> present = radiosRecords(cable, personality, table);
    for (size_t i = 0; i < std::min(wanted.size(), present.size()); i++) {
        if (hasKey(wanted[i]) && !hasKey(present[i])) lacking.push_back(wanted[i].fields[id][0]);
    }
    return lacking;
}

struct Change {
    Database database;
    std::vector<TableForm> forms;  // to be sent
    bool isRebuilt = false;        // some of them have another shape than the radio's
    // Numbers of tables that needn't read back as they were sent: the radio keeps its keys apart,
    // and its user's contacts at their channels.
    std::vector<uint8_t> adapted;
    bool leavesContacts = false;  // the radio has others
};

Change compare(Cable& cable, const Personality& personality, uint8_t number, bool everything) {
    Change change{open(cable, personality, number), {}};
    const Database& database = change.database;
    if (!database.isBlank() && belongsToRadio(number) && !everything) return change;
    for (size_t i = 0; i < database.forms.size() && cable.code == PORT_DONE; i++) {
        const TableForm& form = database.forms[i];
        const bool isThere = !tableForm_Find(database.radioTables, form.number).empty();
        if (isThere && belongsToUser(*database.tables[i]) && !everything) {
            const SchemaTable& table = *database.tables[i];
            change.leavesContacts |=
                holdsContacts(table, personality.of(table)) && !isSame(cable, database, form);
            continue;
        }
        if (isSame(cable, database, form)) continue;
        change.isRebuilt = change.isRebuilt || !database.hasShapeOf(form);
        change.forms.push_back(form);
        if (bringsKeys(personality, *database.tables[i]) || belongsToUser(*database.tables[i]))
            change.adapted.push_back(form.number);
    }
    return change;
}

void send(Cable& cable, const Change& change) {
    cable.ask(PORT_SELECT, {static_cast<char>(change.database.number)});
    cable.ask(PORT_BEGIN);
    if (change.isRebuilt) {
        std::string tables, fields;
        for (const TableForm& form : change.forms) tables += form.table, fields += form.fields;
        uint8_t highest = change.forms.back().number;
        for (const uint8_t table : tableForm_Numbers(change.database.radioTables)) {
            highest = std::max(highest, table);
        }
        cable.ask(PORT_EMPTY, std::string{static_cast<char>(highest)} + std::string(3, '\0'));
        cable.write(PORT_TABLE_OF_TABLES, tables);
        cable.write(PORT_TABLE_OF_FIELDS, fields);
    }
    for (const TableForm& form : change.forms) cable.write(form.number, form.values);
    const bool hasOthers = change.isRebuilt && !change.database.isBlank();
    if (hasOthers) cable.ask(PORT_COPY_OTHERS, std::string(1, '\0'));
    cable.ask(PORT_INSTALL);
    // A radio that has restarted meanwhile gives the same prompt.
    cable.ask(PORT_SELECT, {static_cast<char>(change.database.number)});
    for (const TableForm& form : change.forms) {
        if (std::ranges::count(change.adapted, form.number) != 0) continue;
        if (cable.code == PORT_DONE && !cable.has(form.number, form.values)) {
            cable.code = PORT_DISTURBED;
        }
    }
}

// --- From the radio

size_t sizeOf(const std::string& description) {  // of the values, at most
    const auto numberAt = [&](size_t i) {
        return static_cast<uint8_t>(description[i]) | static_cast<uint8_t>(description[i + 1]) << 8;
    };
    constexpr size_t RECORD_BITS = 1, RECORDS = 3;
    return static_cast<size_t>(numberAt(RECORD_BITS)) * numberAt(RECORDS) / 8;
}

struct Reading {
    uint8_t database;
    const SchemaTable* table;
    TableForm form;
};

}  // namespace

std::string transfer_ToRadio(Port& port, Personality personality, bool everything,
                             const TransferProgress& progress, Transferred& transferred,
                             const Elements& ownersKey) {
    Cable cable{port, progress};
    takeRadiosKey(cable, personality);
    const KeyField key(*personality.schema);
    if (cable.code == PORT_DONE && !ownersKey.empty() && !key.isNamedIn(personality))
        key.in(personality.of(key.table)) = ownersKey;
    std::vector<Change> changes;
    for (uint8_t number = 0; number < DATABASES; number++) {
        Change change = compare(cable, personality, number, everything);
        transferred.leavesContacts |= change.leavesContacts;
        if (!change.forms.empty()) changes.push_back(std::move(change));
    }
    for (const Change& change : changes) {
        transferred.tables += change.forms.size();
        for (const TableForm& form : change.forms) {
            cable.all += form.values.size();
            if (change.isRebuilt) cable.all += form.table.size() + form.fields.size();
        }
    }
    transferred.bytes = cable.all;
    for (const Change& change : changes) send(cable, change);
    transferred.lackingKeys = lackingKeys(cable, personality, "privacyKey", "keyId");
    transferred.systemsWithoutKey = lackingKeys(cable, personality, "dmrAccess", "system");
    return cable.complaint();
}

std::string transfer_FromRadio(Port& port, Personality& personality,
                               const TransferProgress& progress, Transferred& transferred) {
    Cable cable{port, progress};
    const KeyField key(*personality.schema);
    const bool namesKey = key.isNamedIn(personality);
    takeRadiosKey(cable, personality);
    std::vector<Reading> readings;
    bool isBlank = true;
    for (uint8_t number = 0; number < DATABASES; number++) {
        const Database database = open(cable, personality, number);
        if (database.isBlank()) continue;
        isBlank = false;
        for (size_t i = 0; i < database.forms.size() && cable.code == PORT_DONE; i++) {
            const uint8_t table = database.forms[i].number;
            if (isSame(cable, database, database.forms[i])) continue;
            readings.push_back({number,
                                database.tables[i],
                                {table, tableForm_Find(database.radioTables, table),
                                 tableForm_Find(database.radioFields, table)}});
        }
    }
    if (isBlank && cable.code == PORT_DONE) return "the radio has no configuration yet";

    for (const Reading& reading : readings) {
        if (!reading.form.table.empty()) cable.all += sizeOf(reading.form.table);
    }
    for (Reading& reading : readings) {
        std::vector<PersonalityRecord>& records = personality.of(*reading.table);
        if (reading.form.table.empty()) {  // the radio lacks the table
            records.clear();
            continue;
        }
        cable.ask(PORT_SELECT, {static_cast<char>(reading.database)});
        reading.form.values = cable.read(reading.form.number);
        if (cable.code != PORT_DONE) break;
        if (!tableForm_Read(reading.form, *reading.table, records)) cable.code = PORT_DAMAGED;
        transferred.tables++;
        transferred.bytes += reading.form.values.size();
    }
    std::vector<PersonalityRecord>& withKey = personality.of(key.table);
    if (!namesKey && !withKey.empty()) std::ranges::fill(key.in(withKey), 0);
    return cable.complaint();
}
