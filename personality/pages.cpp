#include "personality/pages.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>

#include "personality/image.h"
#include "personality/letters.h"

namespace {

constexpr size_t NOWHERE = SIZE_MAX;

struct Cell {
    std::string word;
    std::string place;
    PageWord source{NOWHERE, {}};  // nowhere: it follows from others
};

struct CellKey {
    const SchemaTable* table;
    size_t record;
    size_t field;
    auto operator<=>(const CellKey&) const = default;
};

struct Block {
    const SchemaTable* table;
    size_t page;
    std::vector<TextLine> lines;
};

struct Item {  // a list item to be made
    const SchemaTable* table;
    size_t record;
    size_t field;
    std::string ring;
};

// {2000+n} becomes 2001 in radio 1, {0007+n} 0008.
std::string numbered(std::string word, unsigned radio) {
    for (size_t at; (at = word.find('{')) != std::string::npos;) {
        const size_t end = word.find("+n}", at);
        const auto base = text_Number(word.substr(at + 1, end - at - 1));
        if (end == std::string::npos || !base) break;
        std::string number = std::to_string(*base + radio);
        const size_t digits = end - at - 1;
        if (number.size() < digits) number.insert(0, digits - number.size(), '0');
        word.replace(at, digits + 4, number);
    }
    return word;
}

// Works in three steps: the rows give records and words; what follows from them (list items,
// members of scan lists, rings) becomes records and words too; then each word becomes a number.
struct Reader {
    Personality& personality;
    Complaints& complaints;
    unsigned radio;
    PagesSource& source;
    const std::vector<SchemaTable>& tables = personality.schema->tables;
    std::map<CellKey, Cell> cells;
    std::map<CellKey, Cell> memberLists;
    std::map<uint32_t, size_t> written;  // records of each table before the made ones, by its id

    void complain(const std::string& place, const std::string& what) {
        complaints.push_back(place + ": " + what);
    }

    size_t add(const SchemaTable& table, const std::string& name, const std::string& place) {
        std::vector<PersonalityRecord>& records = personality.of(table);
        const size_t number = records.size();
        std::string complaint;
        records.push_back(
            personality_NewRecord(table, static_cast<uint32_t>(number), name, complaint));
        records.back().place = place;
        if (!complaint.empty()) complain(place, complaint);
        return number;
    }

    void setNumber(const SchemaTable& table, size_t record, const std::string& field,
                   size_t value) {
        cells[{&table, record, *table.find(field)}].word = std::to_string(value);
    }

    const Cell* cellOf(const SchemaTable& table, size_t record, size_t field) const {
        const auto cell = cells.find({&table, record, field});
        return cell == cells.end() ? nullptr : &cell->second;
    }

    // --- what the rows say ---

    std::vector<Block> blocksOf(const std::vector<TextLine>& lines, size_t page) {
        std::vector<std::string> names;
        for (const SchemaTable& table : tables) names.push_back(table.name);
        std::vector<Block> blocks;
        bool inBlock = false;
        for (const TextLine& line : lines) {
            if (line.words.empty()) {
                if (line.comment.empty()) inBlock = false;
                continue;
            }
            std::string name = line.words[0];
            const bool mustBegin = name.ends_with(':') || line.words.size() == 1;
            if (name.ends_with(':')) name.pop_back();
            const SchemaTable* table = personality.schema->find(name);
            if (inBlock && mustBegin && table) {
                complain(line.place, name + " begins a table: leave the line above it empty");
                inBlock = false;
            }
            if (!inBlock) {
                if (!table) complain(line.place, "no table " + name + text_DidYouMean(name, names));
                blocks.push_back({table, page, {}});
                inBlock = true;
            }
            blocks.back().lines.push_back(line);
            for (std::string& word : blocks.back().lines.back().words) word = numbered(word, radio);
        }
        std::erase_if(blocks, [](const Block& block) { return !block.table; });
        return blocks;
    }

    // The record that a row or a column is about: the next one, unless a number says which.
    std::optional<size_t> recordOf(const SchemaTable& table, const std::string& word,
                                   const std::string& place) {
        const TextItem item = text_Items(word)[0];
        const auto number = item.quoted ? std::nullopt : text_Number(item.text);
        if (!table.parallelTo.empty()) {
            if (number) return static_cast<size_t>(*number);
            return find({table.parallelTo}, item.text, place);
        }
        if (!number) return add(table, item.text == "-" ? "" : item.text, place);
        if (*number < 0 || static_cast<uint64_t>(*number) >= image_MostRecords(table)) {
            complain(place, "there is no record " + word);
            return {};
        }
        const auto wanted = static_cast<size_t>(*number);
        while (personality.of(table).size() <= wanted) add(table, "", place);
        return wanted;
    }

    // With those of the tables that have a record for each of its records.
    std::vector<std::string> fieldNamesOf(const SchemaTable& table) const {
        std::vector<std::string> names;
        for (const SchemaTable* owner : personality.schema->withParallels(table)) {
            for (const SchemaField& field : owner->fields) names.push_back(field.name);
        }
        return names;
    }

    void readCell(const SchemaTable& table, size_t record, const std::string& column,
                  const Cell& cell) {
        const auto& [word, place, where] = cell;
        if (word == "-") return;
        if (column == "ring" && table.parallelTo.empty()) {
            personality.of(table)[record].ring = text_Items(word)[0].text;
            return;
        }
        std::vector<CellKey> found;
        std::map<CellKey, Cell>* into = &cells;
        for (const SchemaTable& owner : tables) {
            const bool isOwn = &owner == &table;
            if (!isOwn && owner.parallelTo != table.name) continue;
            for (size_t i = 0; i < owner.fields.size(); i++) {
                const SchemaField& field = owner.fields[i];
                const bool isList = column == "members" && !field.members.empty();
                if (field.name != column && !isList) continue;
                if (isList) into = &memberLists;
                if (isOwn) found.clear();
                found.push_back({&owner, record, i});
                if (isOwn) break;
            }
            if (isOwn && !found.empty()) break;
        }
        if (found.empty()) {
            complain(place, table.name + " has no field " + column +
                                text_DidYouMean(column, fieldNamesOf(table)));
        } else if (found.size() > 1) {
            complain(place, column + " stands in " + found[0].table->name + " and " +
                                found[1].table->name + ": write it in the table that you mean");
        } else if (!into->insert({found[0], cell}).second) {
            complain(place, column + " is given twice");
        }
    }

    // channel: zone number ...
    void readRows(const Block& block, std::vector<std::optional<size_t>>& records) {
        const std::vector<std::string>& columns = block.lines[0].words;
        for (size_t l = 1; l < block.lines.size(); l++) {
            const TextLine& line = block.lines[l];
            const auto record = recordOf(*block.table, line.words[0], line.place);
            records.push_back(record);
            for (size_t i = 1; record && i < line.words.size(); i++) {
                const std::string& word = line.words[i];
                Cell cell{word, line.place, {block.page, line.spans[i]}};
                const size_t sign = word.find_first_of("=\"");
                if (sign != std::string::npos && word[sign] == '=') {
                    cell.word.erase(0, sign + 1);
                    cell.source.span.begin += sign + 1;
                    readCell(*block.table, *record, word.substr(0, sign), cell);
                } else if (i < columns.size()) {
                    readCell(*block.table, *record, columns[i], cell);
                } else {
                    complain(line.place, word + " stands in no column");
                }
            }
        }
    }

    // powerUp, or: profile Analog Selective ...
    void readFields(const Block& block, std::vector<std::optional<size_t>>& records) {
        const TextLine& heading = block.lines[0];
        for (size_t i = 1; i < heading.words.size(); i++) {
            records.push_back(recordOf(*block.table, heading.words[i], heading.place));
        }
        if (records.empty()) {
            records.push_back(recordOf(*block.table, "0", heading.place));
        }
        for (size_t l = 1; l < block.lines.size(); l++) {
            const TextLine& line = block.lines[l];
            if (line.words.size() != records.size() + 1) {
                complain(line.place, line.words[0] + " needs " + std::to_string(records.size()) +
                                         (records.size() > 1 ? " values" : " value"));
                continue;
            }
            for (size_t i = 0; i < records.size(); i++) {
                if (!records[i]) continue;
                readCell(*block.table, *records[i], line.words[0],
                         {line.words[i + 1], line.place, {block.page, line.spans[i + 1]}});
            }
        }
    }

    // A file of another kind gets one complaint, however many of its lines are no table's.
    std::vector<Block> readPage(const std::string& path) {
        const size_t complaintsBefore = complaints.size();
        std::ifstream file(path, std::ios::binary);
        const bool isText =
            std::find(std::istreambuf_iterator(file), {}, '\0') == std::istreambuf_iterator<char>();
        std::vector<Block> blocks;
        if (isText) blocks = blocksOf(text_Read(path, complaints), source.paths.size());
        const size_t found = complaints.size() - complaintsBefore;
        const bool isMisspelt = found == 1 && complaints.back().ends_with('?');
        if (!isText || (blocks.empty() && found != 0 && !isMisspelt)) {
            complaints.resize(complaintsBefore);
            complain(path, "this is no page of settings, and can't lie among them");
        }
        return blocks;
    }

    void readPages(const std::string& directory) {
        std::vector<std::string> paths;
        std::error_code error;
        for (const auto& entry : std::filesystem::directory_iterator(directory, error)) {
            const std::string name = entry.path().filename();
            const bool isLeftover = name.starts_with('.') || name.ends_with('~');  // of an editor
            if (entry.is_regular_file(error) && !isLeftover) paths.push_back(entry.path());
        }
        if (paths.empty()) complain(directory, "there are no pages");
        std::sort(paths.begin(), paths.end());
        std::vector<Block> blocks;
        for (const std::string& path : paths) {
            for (Block& block : readPage(path)) blocks.push_back(std::move(block));
            source.paths.push_back(path);
        }
        std::stable_partition(blocks.begin(), blocks.end(), [](const Block& block) {
            return block.table->parallelTo.empty();  // the others take their names from these
        });
        for (const SchemaTable& table : tables) {
            while (personality.of(table).size() < table.firstRecord) add(table, "", table.place);
        }
        for (const Block& block : blocks) {
            const bool isRows = block.lines[0].words[0].ends_with(':');
            source.blocks.push_back({block.page, block.table->id(), isRows, block.lines, {}});
            auto& records = source.blocks.back().records;
            isRows ? readRows(block, records) : readFields(block, records);
        }
        for (const SchemaTable& table : tables) {
            while (personality.of(table).size() < table.leastRecords) add(table, "", table.place);
        }
        for (const SchemaTable& table : tables) {
            if (table.parallelTo.empty()) continue;
            for (const auto& record : personality.of(*personality.schema->find(table.parallelTo))) {
                add(table, record.name, record.place);
            }
        }
        for (const SchemaTable& table : tables) written[table.id()] = personality.of(table).size();
    }

    PagesSource takeSource() {
        const auto keep = [](const std::map<CellKey, Cell>& from, auto& into) {
            for (const auto& [key, cell] : from) {
                if (cell.source.page == NOWHERE) continue;
                into[{key.table->id(key.field), key.record}] = cell.source;
            }
        };
        keep(cells, source.values);
        keep(memberLists, source.members);
        return std::move(source);
    }

    // --- what follows from them ---

    std::vector<Item> itemsToMake() {
        std::vector<Item> items;
        std::map<std::string, size_t> order;  // of the rings
        for (const SchemaTable& table : tables) {
            for (size_t f = 0; f < table.fields.size(); f++) {
                const SchemaField& field = table.fields[f];
                if (field.madeKind.empty()) continue;
                std::vector<PersonalityRecord>& records = personality.of(table);
                for (size_t r = 0; r < records.size(); r++) {
                    if (records[r].name.empty() || cellOf(table, r, f)) continue;
                    if (field.rings.empty()) items.push_back({&table, r, f, records[r].ring});
                    for (const std::string& word : field.rings) {
                        const auto from = table.find(word);
                        const Cell* cell = from ? cellOf(table, r, *from) : nullptr;
                        const std::string ring = cell   ? text_Items(cell->word)[0].text
                                                 : from ? ""
                                                        : word;
                        // Now, while a mistyped name can't be taken for that of its own ring.
                        if (cell && !table.fields[*from].links.empty() && !text_Number(ring)) {
                            find(table.fields[*from].links, ring, cell->place);
                        }
                        if (records[r].ring.empty()) records[r].ring = ring;
                        items.push_back({&table, r, f, ring});
                    }
                }
            }
        }
        // The lists count on the items of a ring following each other.
        for (const Item& item : items) order.insert({item.ring, order.size()});
        std::stable_sort(items.begin(), items.end(), [&](const Item& a, const Item& b) {
            return order[a.ring] < order[b.ring];
        });
        return items;
    }

    void makeItems() {
        for (const Item& item : itemsToMake()) {
            const SchemaField& field = item.table->fields[item.field];
            const SchemaTable& list = *personality.schema->find(field.links[0]);
            const PersonalityRecord& maker = personality.of(*item.table)[item.record];
            const size_t number = add(list, maker.name, maker.place);
            personality.of(list)[number].ring = item.ring;
            cells[{&list, number, *list.find("kind")}] = {field.madeKind, maker.place};
            setNumber(list, number, list.ring[2], item.record);
            if (!cellOf(*item.table, item.record, item.field)) {
                setNumber(*item.table, item.record, field.name, number);
            }
        }
    }

    void makeMembers() {
        for (const SchemaTable& table : tables) {
            for (size_t f = 0; f < table.fields.size(); f++) {
                const SchemaField& field = table.fields[f];
                if (field.members.empty()) continue;
                for (size_t r = 0; r < personality.of(table).size(); r++) {
                    makeMembersOf(table, r, f);
                }
            }
        }
    }

    void makeMembersOf(const SchemaTable& table, size_t record, size_t f) {
        const SchemaField& field = table.fields[f];
        if (cellOf(table, record, *table.find(field.members[1]))) return;  // it has its places
        const SchemaTable& places = *personality.schema->find(field.links[0]);
        std::vector<TextItem> members;
        const auto list = memberLists.find({&table, record, f});
        if (list != memberLists.end()) members = text_Items(list->second.word);
        const size_t first = personality.of(places).size();
        const Cell* room = cellOf(table, record, *table.find(field.members[2]));
        const int64_t wanted = room ? text_Number(room->word).value_or(0) : 0;
        if (wanted < 0 || first + static_cast<uint64_t>(wanted) > image_MostRecords(places)) {
            return complain(room->place,
                            "there is no room for " + room->word + " of " + places.name);
        }
        const auto size = static_cast<size_t>(wanted);
        for (size_t i = 0; i < std::max(size, members.size()); i++) {
            const size_t number = add(places, "", "");
            if (i >= members.size()) continue;  // a free place
            personality.of(places)[number].ring = table.name + std::to_string(record);
            cells[{&places, number, *places.find(field.members[0])}] = {
                text_InQuotes(members[i].text), list->second.place};
        }
        if (personality.of(places).size() == first) return;
        if (!members.empty()) setNumber(table, record, field.name, first);
        setNumber(table, record, field.members[1], first);
        setNumber(table, record, field.members[2], personality.of(places).size() - first);
    }

    void closeRings() {
        for (const SchemaTable& table : tables) {
            if (table.ring.empty()) continue;
            const std::vector<PersonalityRecord>& records = personality.of(table);
            std::map<std::string, std::vector<size_t>> rings;
            for (size_t r = 0; r < records.size(); r++) {
                if (!records[r].ring.empty()) {
                    rings[records[r].ring].push_back(r);
                } else if (!records[r].name.empty()) {
                    rings["/" + std::to_string(r)] = {r};  // a ring of its own
                }
            }
            for (const auto& [name, ring] : rings) {
                for (size_t i = 0; i < ring.size(); i++) {
                    const size_t next = ring[(i + 1) % ring.size()];
                    setNumber(table, ring[i], table.ring[0], next);
                    setNumber(table, next, table.ring[1], ring[i]);
                }
            }
            for (size_t r = 0; table.ring.size() > 2 && r < records.size(); r++) {
                const auto below = rings.find(records[r].name);
                if (below == rings.end() || cellOf(table, r, *table.find(table.ring[2]))) continue;
                setNumber(table, r, table.ring[2], below->second[0]);
            }
        }
    }

    void makeTexts() {
        for (const SchemaTable& table : tables) {
            for (size_t f = 0; f < table.fields.size(); f++) {
                const SchemaField& field = table.fields[f];
                if (!field.holdsText) continue;
                for (size_t r = 0; r < personality.of(table).size(); r++) {
                    const PersonalityRecord& record = personality.of(table)[r];
                    const Cell* cell = cellOf(table, r, f);
                    if (!cell && field.initial != "@") continue;
                    const TextItem item = cell ? text_Items(cell->word)[0] : TextItem{record.name};
                    if (item.text.empty() || (cell && !item.quoted && text_Number(item.text))) {
                        continue;
                    }
                    const SchemaTable& list = *personality.schema->find(field.links[0]);
                    const std::vector<PersonalityRecord>& texts = personality.of(list);
                    const auto same = std::find_if(texts.begin(), texts.end(), [&](const auto& t) {
                        return t.name == item.text;
                    });
                    const auto number = static_cast<size_t>(same - texts.begin());
                    if (same == texts.end()) add(list, item.text, record.place);
                    setNumber(table, r, field.name, number);
                }
            }
        }
    }

    // --- numbers ---

    // The record of one of the tables that a name means: a written one, else the first of a ring,
    // else a made one.
    std::optional<size_t> find(const std::vector<std::string>& links, const std::string& name,
                               const std::string& place, const SchemaTable** in = nullptr) {
        struct Found {
            const SchemaTable* table;
            size_t record;
        };
        // Local/Scan, without making a text of each record to compare with.
        const auto isPath = [&](const std::string& first, const std::string& second) {
            return name.size() == first.size() + 1 + second.size() && name.starts_with(first) &&
                   name[first.size()] == '/' && name.ends_with(second);
        };
        std::vector<Found> byHand, rings, made;
        for (const std::string& link : links) {
            const SchemaTable& table = *personality.schema->find(link);
            const std::vector<PersonalityRecord>& records = personality.of(table);
            const size_t end = written.empty() ? records.size() : written[table.id()];
            for (size_t r = 0; r < records.size(); r++) {
                const PersonalityRecord& record = records[r];
                const bool isIt = record.name == name || isPath(record.ring, record.name) ||
                                  isPath(table.name, record.name);
                if (isIt) (r < end ? byHand : made).push_back({&table, r});
                if (record.ring == name && !table.ring.empty()) rings.push_back({&table, r});
            }
        }
        if (byHand.size() > 1) {
            const auto fullName = [&](const Found& found) {
                const PersonalityRecord& record = personality.of(*found.table)[found.record];
                return (record.ring.empty() ? found.table->name : record.ring) + "/" + name;
            };
            complain(place, name + " can mean " + fullName(byHand[0]) + " or " +
                                fullName(byHand[1]) + ": write which");
            return {};
        }
        for (const auto& found : {byHand, rings, made}) {
            if (found.empty()) continue;
            if (in) *in = found[0].table;
            return found[0].record;
        }
        std::vector<std::string> names;
        for (const std::string& link : links) {
            for (const PersonalityRecord& record :
                 personality.of(*personality.schema->find(link))) {
                if (!record.name.empty()) names.push_back(record.name);
            }
        }
        complain(place, "no " + links[0] + " is called " + name + text_DidYouMean(name, names));
        return {};
    }

    void resolve(const CellKey& key, const Cell& cell) {
        const SchemaField& field = key.table->fields[key.field];
        PersonalityRecord& record = personality.of(*key.table)[key.record];
        std::string word = cell.word;
        if (!field.links.empty()) {
            word.clear();
            for (const TextItem& item : text_Items(cell.word)) {
                std::optional<size_t> number;
                if (!item.quoted && text_Number(item.text)) {
                    number = static_cast<size_t>(*text_Number(item.text));
                } else {
                    const SchemaTable* table = nullptr;
                    number = find(field.links, item.text, cell.place, &table);
                    if (number && !field.linkKind.empty())
                        setKind(*key.table, record, field, *table);
                }
                if (!number) return;
                word += (word.empty() ? "" : ",") + std::to_string(*number);
            }
        }
        std::string complaint;
        Elements elements = personality_Elements(field, word, complaint);
        if (!complaint.empty()) return complain(cell.place, complaint);
        record.fields[key.field] = std::move(elements);
    }

    void setKind(const SchemaTable& table, PersonalityRecord& record, const SchemaField& link,
                 const SchemaTable& linked) {
        const size_t kind = *table.find(link.linkKind);
        for (const FieldCode& code : table.fields[kind].codes) {
            if (code.name == linked.name) record.fields[kind] = {code.value};
        }
    }

    void resolveAll() {
        for (const auto& [key, cell] : cells) {
            if (key.record < personality.of(*key.table).size()) {
                resolve(key, cell);
            } else {
                complain(cell.place, key.table->name + " has no such record");
            }
        }
        for (const SchemaTable& table : tables) {
            for (size_t f = 0; f < table.fields.size(); f++) {
                const auto other = table.find(table.fields[f].initial);
                for (size_t r = 0; other && r < personality.of(table).size(); r++) {
                    PersonalityRecord& record = personality.of(table)[r];
                    if (!cellOf(table, r, f)) record.fields[f] = record.fields[*other];
                }
            }
        }
    }
};

}  // namespace

Personality pages_Read(const std::string& schema, const std::string& directory,
                       Complaints& complaints, unsigned radio, PagesSource* wanted) {
    Personality personality{std::make_shared<Schema>(schema_Read(schema, complaints)), {}};
    if (!complaints.empty()) return personality;
    for (const SchemaTable& table : personality.schema->tables) personality.of(table);
    PagesSource source;
    Reader reader{personality, complaints, radio, source};
    reader.readPages(directory);
    reader.makeItems();
    reader.makeMembers();
    reader.closeRings();
    reader.makeTexts();
    reader.resolveAll();
    letters_EncodeAll(personality, complaints);
    if (complaints.empty()) personality_Check(personality, complaints);
    if (wanted) *wanted = reader.takeSource();
    return personality;
}
