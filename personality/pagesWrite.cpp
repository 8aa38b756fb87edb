#include "personality/pagesWrite.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>

namespace {

constexpr size_t NONE = SIZE_MAX;

using Names = std::map<uint32_t, std::vector<std::string>>;  // of all records, by their table's id

// --- Words

std::string textOf(const std::vector<uint32_t>& characters) {  // as UTF-8
    std::string text;
    for (const uint32_t c : characters) {
        if (c >= 0x80) text += static_cast<char>(0xC0 | c >> 6);
        text += static_cast<char>(c < 0x80 ? c : 0x80 | (c & 0x3F));
    }
    return text;
}

std::string quote(const std::string& text) { return '"' + text + '"'; }

std::string nameWord(const std::string& name) {
    const bool isPlain = !name.empty() && !text_Number(name) && name != "-" &&
                         name.find_first_of(" ,=#:{") == std::string::npos;
    return isPlain ? name : quote(name);
}

std::string numberWord(const SchemaField& field, uint32_t value) {
    for (const FieldCode& code : field.codes) {
        if (code.value == value) return code.name;
    }
    if (field.shape.isSigned) return std::to_string(static_cast<int32_t>(value));
    constexpr uint32_t MEGA = 1'000'000, FINEST = 10;
    if (!field.name.ends_with("Hz") || value < MEGA || value % FINEST != 0) {
        return std::to_string(value);
    }
    std::string decimals = std::to_string(MEGA + value % MEGA).substr(1);
    decimals.erase(decimals.find_last_not_of('0') + 1);
    return std::to_string(value / MEGA) + (decimals.empty() ? "" : ".") + decimals + "M";
}

// Letters, then nothing but zeros: how a text stands in elements of a fixed number.
bool isFixedText(const std::vector<uint32_t>& elements) {
    const auto end = std::find(elements.begin(), elements.end(), 0);
    return end != elements.begin() && end != elements.end() &&
           std::all_of(elements.begin(), end, [](uint32_t c) { return c >= ' ' && c < 0x7F; }) &&
           std::all_of(end, elements.end(), [](uint32_t c) { return c == 0; });
}

std::string valueWord(const SchemaField& field, const std::vector<uint32_t>& elements) {
    const FieldShape& shape = field.shape;
    if (shape.isDigits) {
        std::string digits;
        for (const uint32_t digit : elements) digits += "0123456789ABCDEF"[digit & 15];
        return quote(digits);
    }
    if (shape.isText || elements.empty() || (shape.width == 8 && isFixedText(elements))) {
        const auto end = std::find(elements.begin(), elements.end(), 0);
        return quote(textOf({elements.begin(), shape.isText ? elements.end() : end}));
    }
    const bool isUniform =
        !shape.countSize &&
        std::all_of(elements.begin(), elements.end(), [&](uint32_t e) { return e == elements[0]; });
    std::string word;
    for (const uint32_t element : elements) {
        word += (word.empty() ? "" : ",") + numberWord(field, element);
        if (isUniform) break;
    }
    return word;
}

// --- Records

// The tables whose records go along with those of a table, and itself first.
std::vector<const SchemaTable*> companionsOf(const Schema& schema, const SchemaTable& table) {
    std::vector<const SchemaTable*> companions{&table};
    for (const SchemaTable& other : schema.tables) {
        if (!table.name.empty() && other.parallelTo == table.name) companions.push_back(&other);
    }
    return companions;
}

bool makesRecords(const SchemaField& field) {
    return !field.madeKind.empty() || field.holdsText || !field.members.empty();
}

// What an image tells of the name of a record: it is one of its texts, or that of its list item.
bool findName(const Personality& personality, const SchemaTable& table, size_t record,
              std::string& name) {
    for (const SchemaTable* companion : companionsOf(personality.schema, table)) {
        if (record >= personality.of(*companion).size()) continue;
        const auto& values = personality.of(*companion)[record].fields;
        for (size_t f = 0; f < companion->fields.size(); f++) {
            const SchemaField& field = companion->fields[f];
            if (field.shape.isText && field.initial == "@") return name = textOf(values[f]), true;
            if (field.madeKind.empty() && !(field.holdsText && field.initial == "@")) continue;
            const SchemaTable& list = *personality.schema.find(field.links[0]);
            const std::vector<PersonalityRecord>& items = personality.of(list);
            const size_t item = values[f].empty() ? 0 : values[f][0];
            if (item < list.firstRecord || item >= items.size()) continue;
            return name = textOf(items[item].fields[*list.find("name")]), true;
        }
    }
    return false;
}

// Which record of the other list each of a list has become: equal names keep their order, and what
// is left between them is taken for renamed.
std::vector<size_t> align(const std::vector<std::string>& from,
                          const std::vector<std::string>& to) {
    const auto [x, y] = std::mismatch(from.begin(), from.end(), to.begin(), to.end());
    const auto same = static_cast<size_t>(x - from.begin());
    const auto [u, v] = std::mismatch(from.rbegin(), std::make_reverse_iterator(x), to.rbegin(),
                                      std::make_reverse_iterator(y));
    const size_t rows = static_cast<size_t>(u.base() - x),
                 columns = static_cast<size_t>(v.base() - y);

    std::vector<uint16_t> common((rows + 1) * (columns + 1));  // names, from a pair on
    const auto at = [&](size_t i, size_t j) -> uint16_t& { return common[i * (columns + 1) + j]; };
    for (size_t i = rows; i-- > 0;) {
        for (size_t j = columns; j-- > 0;) {
            at(i, j) = x[i] == y[j] ? static_cast<uint16_t>(at(i + 1, j + 1) + 1)
                                    : std::max(at(i + 1, j), at(i, j + 1));
        }
    }
    std::vector<size_t> moved(from.size(), NONE);
    for (size_t r = 0; r < same; r++) moved[r] = r;
    for (size_t r = same + rows; r < from.size(); r++) moved[r] = r - rows + columns;
    for (size_t i = 0, j = 0, left = 0, right = 0;;) {  // the last two: where a gap has begun
        const bool atEnd = i == rows || j == columns;
        if (atEnd) i = rows, j = columns;
        if (!atEnd && x[i] != y[j]) {
            at(i + 1, j) >= at(i, j + 1) ? i++ : j++;
            continue;
        }
        while (left < i && right < j) moved[same + left++] = same + right++;
        if (atEnd) return moved;
        moved[same + i++] = same + j++;
        left = i, right = j;
    }
}

// --- One round: compares what the pages say with what they should, and notes the edits

struct Edit {
    size_t page;
    TextSpan span;
    std::string text;
};

struct Row {  // where a record stands
    const PageBlock* block = nullptr;
    size_t index;  // of the line or the column
};

struct Round {
    const Personality& before;
    const Personality& after;
    const PagesSource& source;
    std::vector<std::string>& texts;     // of the pages
    const std::set<uint32_t>& numbered;  // tables without names
    const Schema& schema = before.schema;

    Names names;                                    // of the records as they should be
    std::map<uint32_t, std::vector<size_t>> moved;  // from each record to the same one there
    std::map<uint32_t, std::map<size_t, Row>> rows;
    std::vector<Edit> edits;
    std::set<uint32_t> unsayable;  // tables with records that follow from others, and don't

    void edit(size_t page, TextSpan span, const std::string& text) {
        edits.push_back({page, span, text});
    }

    // Keeps the columns in line as far as there is room.
    void replaceWord(const PageWord& word, const std::string& text) {
        const std::string& page = texts[word.page];
        TextSpan span = word.span;
        size_t blanks = page.find_first_not_of(' ', span.end);
        blanks = blanks == std::string::npos || page[blanks] == '\n' ? 0 : blanks - span.end;
        const size_t room = span.end - span.begin + blanks;
        span.end += blanks;
        edit(word.page, span,
             blanks == 0 ? text
                         : text + std::string(std::max(room, text.size() + 1) - text.size(), ' '));
    }

    void matchRecords() {
        for (const SchemaTable& table : schema.tables) {
            const std::vector<PersonalityRecord>& old = before.of(table);
            const size_t count = after.of(table).size();
            std::vector<std::string>& wanted = names[table.id()];
            wanted.clear();
            std::vector<std::string> present;
            bool hasNames = false;
            for (size_t r = 0; r < std::max(count, old.size()); r++) {
                std::string name = r < old.size() ? old[r].name : "";
                if (r < old.size()) present.push_back(name);
                if (r >= count) continue;
                const bool isNumbered = numbered.contains(table.id());
                hasNames = (!isNumbered && findName(after, table, r, name)) || hasNames;
                wanted.push_back(isNumbered ? "" : name);
            }
            std::vector<size_t>& to = moved[table.id()];
            to.clear();
            if (hasNames && present != wanted && table.parallelTo.empty()) {
                to = align(present, wanted);
            } else {
                for (size_t r = 0; r < old.size(); r++) to.push_back(r < count ? r : NONE);
            }
        }
        for (const SchemaTable& table : schema.tables) {
            if (table.parallelTo.empty()) continue;
            const uint32_t parent = schema.find(table.parallelTo)->id();
            moved[table.id()] = moved[parent];
            names[table.id()] = names[parent];
        }
    }

    void findRows() {
        for (const PageBlock& block : source.blocks) {
            for (size_t i = 0; i < block.records.size(); i++) {
                if (block.records[i])
                    rows[block.table].insert({*block.records[i], {&block, i + 1}});
            }
        }
    }

    // --- links

    const SchemaTable* linkedTable(const Personality& personality, const SchemaTable& table,
                                   size_t record, const SchemaField& field) const {
        if (field.links.size() == 1 || field.linkKind.empty()) return schema.find(field.links[0]);
        const size_t kind = *table.find(field.linkKind);
        const std::vector<uint32_t>& value = personality.of(table)[record].fields[kind];
        for (const FieldCode& code : table.fields[kind].codes) {
            if (!value.empty() && code.value == value[0]) return schema.find(code.name);
        }
        return nullptr;
    }

    std::string linkWord(const SchemaField& field, const SchemaTable* linked,
                         uint32_t target) const {
        if (!linked || target < linked->firstRecord) return std::to_string(target);
        size_t found = 0;
        const std::vector<std::string>& candidates = names.at(linked->id());
        const std::string name = target < candidates.size() ? candidates[target] : "";
        for (const std::string& link : field.links) {
            const auto& all = names.at(schema.find(link)->id());
            found += static_cast<size_t>(std::count(all.begin(), all.end(), name));
        }
        return name.empty() || found != 1 ? std::to_string(target) : nameWord(name);
    }

    std::string wordOf(const SchemaTable& table, size_t record, const SchemaField& field) const {
        const auto f = static_cast<size_t>(&field - table.fields.data());
        const std::vector<uint32_t>& elements = after.of(table)[record].fields[f];
        if (field.links.empty() || elements.empty()) return valueWord(field, elements);
        const SchemaTable* linked = linkedTable(after, table, record, field);
        std::string word;
        for (const uint32_t target : elements) {
            word += (word.empty() ? "" : ",") + linkWord(field, linked, target);
        }
        return word;
    }

    // The word on the page still leads to the right records.
    bool isRight(const SchemaTable& table, size_t f, size_t record, size_t to,
                 const std::string& word) const {
        const SchemaField& field = table.fields[f];
        const std::vector<uint32_t>& old = before.of(table)[record].fields[f];
        const std::vector<uint32_t>& wanted = after.of(table)[to].fields[f];
        if (field.links.empty()) return old == wanted;
        const SchemaTable* linked = linkedTable(before, table, record, field);
        const bool isSameTable = linked && linked == linkedTable(after, table, to, field);
        const std::vector<TextItem> items = text_Items(word);
        if (old.size() != wanted.size()) return false;
        for (size_t i = 0; i < old.size(); i++) {
            if (i >= items.size() || (!items[i].quoted && text_Number(items[i].text))) {
                if (old[i] != wanted[i]) return false;
                continue;
            }
            if (!isSameTable || old[i] >= before.of(*linked).size()) return false;
            const size_t now = moved.at(linked->id())[old[i]];
            // A name goes with its record as long as the record is called so.
            const bool isRecordsName = before.of(*linked)[old[i]].name == items[i].text;
            if (now != wanted[i]) return false;
            if (isRecordsName && names.at(linked->id())[now] != items[i].text) return false;
        }
        return true;
    }

    // --- members of lists

    // Entries of the ring that begins at a record's first member.
    static std::vector<uint32_t> membersOf(const Personality& personality, const SchemaTable& table,
                                           size_t record, size_t f) {
        const SchemaField& field = table.fields[f];
        const SchemaTable& places = *personality.schema.find(field.links[0]);
        const std::vector<PersonalityRecord>& ring = personality.of(places);
        std::vector<uint32_t> members;
        const uint32_t first = personality.of(table)[record].fields[f][0];
        for (uint32_t at = first; at >= places.firstRecord && at < ring.size();) {
            members.push_back(ring[at].fields[*places.find(field.members[0])][0]);
            at = ring[at].fields[*places.find(places.ring[0])][0];
            if (at == first || members.size() > ring.size()) break;
        }
        return members;
    }

    std::string memberWord(const SchemaTable& table, size_t record, size_t f) const {
        const SchemaField& field = table.fields[f];
        const SchemaTable& places = *schema.find(field.links[0]);
        const SchemaField& entry = places.fields[*places.find(field.members[0])];
        std::string word;
        for (const uint32_t member : membersOf(after, table, record, f)) {
            const std::string name = linkWord(entry, schema.find(entry.links[0]), member);
            word += (word.empty() ? "" : ",") + name;
        }
        return word;
    }

    bool hasSameMembers(const SchemaTable& table, size_t f, size_t record, size_t to) const {
        const SchemaField& field = table.fields[f];
        const SchemaTable& places = *schema.find(field.links[0]);
        const SchemaField& entry = places.fields[*places.find(field.members[0])];
        const SchemaTable& entries = *schema.find(entry.links[0]);
        const std::vector<uint32_t> old = membersOf(before, table, record, f);
        const std::vector<uint32_t> wanted = membersOf(after, table, to, f);
        return std::equal(old.begin(), old.end(), wanted.begin(), wanted.end(),
                          [&](uint32_t a, uint32_t b) {
                              return moved.at(entries.id())[a] == b &&
                                     before.of(entries)[a].name == names.at(entries.id())[b];
                          });
    }

    // --- what stands on the pages

    void changeWords() {
        for (const auto& [place, word] : source.values) {
            const SchemaTable& table = *schema.find(place.field);
            const size_t to = moved[table.id()][place.record];
            const size_t f = place.field & 0xFF;
            const std::string written =
                texts[word.page].substr(word.span.begin, word.span.end - word.span.begin);
            if (to == NONE || isRight(table, f, place.record, to, written)) continue;
            replaceWord(word, wordOf(table, to, table.fields[f]));
        }
        for (const auto& [place, word] : source.members) {
            const SchemaTable& table = *schema.find(place.field);
            const size_t to = moved[table.id()][place.record];
            const size_t f = place.field & 0xFF;
            if (to == NONE || hasSameMembers(table, f, place.record, to)) continue;
            const std::string members = memberWord(table, to, f);
            replaceWord(word, members.empty() ? "-" : members);
        }
    }

    void changeNames() {
        for (const auto& [id, places] : rows) {
            const SchemaTable& table = *schema.find(id);
            if (!table.parallelTo.empty()) continue;
            for (const auto& [record, row] : places) {
                const TextLine& line = row.block->lines[row.block->isRows ? row.index : 0];
                const size_t word = row.block->isRows ? 0 : row.index;
                const size_t to = moved[id][record];
                const std::string& old = before.of(table)[record].name;
                if (to == NONE || word >= line.words.size() || old == names[id][to]) continue;
                replaceWord({row.block->page, line.spans[word]}, nameWord(names[id][to]));
            }
        }
    }

    // --- rows that come and go

    TextSpan linesOf(size_t page, const TextLine& line) const {
        const std::string& text = texts[page];
        const size_t before_ = text.rfind('\n', line.spans.front().begin);
        const size_t end = text.find('\n', line.spans.back().end);
        return {before_ == std::string::npos ? 0 : before_ + 1,
                end == std::string::npos ? text.size() : end + 1};
    }

    // Records that follow from others: list items, places in lists.
    std::set<size_t> madeRecords(const SchemaTable& list) const {
        std::set<size_t> made;
        for (const SchemaTable& table : schema.tables) {
            for (size_t f = 0; f < table.fields.size(); f++) {
                const SchemaField& field = table.fields[f];
                if (!makesRecords(field) || schema.find(field.links[0]) != &list) continue;
                for (const PersonalityRecord& record : after.of(table)) {
                    const auto valueOf = [&](size_t i) -> size_t {
                        return record.fields[i].empty() ? 0 : record.fields[i][0];
                    };
                    const bool isRegion = !field.members.empty();
                    const size_t first = valueOf(isRegion ? *table.find(field.members[1]) : f);
                    const size_t size = isRegion ? valueOf(*table.find(field.members[2])) : 1;
                    for (size_t i = 0; i < size; i++) made.insert(first + i);
                }
            }
        }
        return made;
    }

    // What a record of that name has by itself.
    bool isUsual(const SchemaTable& table, size_t record, size_t f, const std::string& name) const {
        const std::vector<std::vector<uint32_t>>& values = after.of(table)[record].fields;
        if (const auto other = table.find(table.fields[f].initial))
            return values[f] == values[*other];
        std::string complaint;
        const auto number = static_cast<uint32_t>(record);
        return values[f] == personality_NewRecord(table, number, name, complaint).fields[f];
    }

    std::string columnWord(const SchemaTable& table, size_t record,
                           const std::string& column) const {
        for (const SchemaTable* companion : companionsOf(schema, table)) {
            for (size_t f = 0; f < companion->fields.size(); f++) {
                const SchemaField& field = companion->fields[f];
                if (column == "members" && !field.members.empty())
                    return memberWord(table, record, f);
                if (field.name != column) continue;
                const std::string& name = names.at(table.id())[record];
                return field.links.empty() && isUsual(*companion, record, f, name)
                           ? "-"
                           : wordOf(*companion, record, field);
            }
        }
        return "-";
    }

    // Under the columns of the block; the ring is that of the row before.
    std::string rowText(const PageBlock& block, size_t before_, size_t record) const {
        const SchemaTable& table = *schema.find(block.table);
        const TextLine& heading = block.lines[0];
        std::string text = nameWord(names.at(block.table)[record]);
        for (size_t i = 1; i < heading.words.size(); i++) {
            const TextLine& neighbour = block.lines[before_];
            const bool isRing = heading.words[i] == "ring";
            const std::string word = !isRing ? columnWord(table, record, heading.words[i])
                                     : before_ > 0 && i < neighbour.words.size()
                                         ? neighbour.words[i]
                                         : "-";
            const size_t column = heading.spans[i].begin - heading.spans[0].begin;
            text += std::string(std::max(column, text.size() + 1) - text.size(), ' ');
            text += word.empty() ? "-" : word;
        }
        return text + '\n';
    }

    void changeRows() {
        for (const SchemaTable& table : schema.tables) {
            const uint32_t id = table.id();
            if (!table.parallelTo.empty()) continue;
            std::vector<size_t> origin(after.of(table).size(), NONE);
            for (size_t r = 0; r < moved[id].size(); r++) {
                if (moved[id][r] != NONE) origin[moved[id][r]] = r;
            }
            for (const auto& [record, row] : rows[id]) {
                if (moved[id][record] != NONE) continue;
                if (!row.block->isRows) {
                    unsayable.insert(id);
                    continue;
                }
                edit(row.block->page, linesOf(row.block->page, row.block->lines[row.index]), "");
            }
            if (std::find(origin.begin(), origin.end(), NONE) == origin.end()) continue;
            const std::set<size_t> made = madeRecords(table);
            Row last;
            for (const auto& [record, row] : rows[id]) {
                if (!last.block && row.block->isRows) last = {row.block, 0};
            }
            for (size_t r = 0; r < origin.size(); r++) {
                const auto row = origin[r] == NONE ? rows[id].end() : rows[id].find(origin[r]);
                if (row != rows[id].end() && row->second.block->isRows) last = row->second;
                if (origin[r] != NONE || made.contains(r)) continue;
                if (!last.block) {
                    unsayable.insert(id);
                    continue;
                }
                const size_t end = linesOf(last.block->page, last.block->lines[last.index]).end;
                edit(last.block->page, {end, end}, rowText(*last.block, last.index, r));
            }
        }
    }

    // --- values that stand nowhere yet

    std::map<uint32_t, std::map<size_t, std::string>> newRows;  // their words, by table and record

    bool addToRow(const SchemaTable& table, size_t record, const std::string& field,
                  const std::string& word) {
        for (const std::string& name : {table.name, table.parallelTo}) {
            const SchemaTable* owner = schema.find(name);
            if (!owner || !rows[owner->id()].contains(record)) continue;
            const Row& row = rows[owner->id()][record];
            const PageBlock& block = *row.block;
            const TextLine& heading = block.lines[0];
            if (!block.isRows) {
                if (owner != &table) continue;
                addLine(block, row.index, field, word);
                return true;
            }
            const TextLine& line = block.lines[row.index];
            const auto column = std::find(heading.words.begin(), heading.words.end(), field);
            const auto i = static_cast<size_t>(column - heading.words.begin());
            if (i < std::min(heading.words.size(), line.words.size()) && line.words[i] == "-") {
                replaceWord({block.page, line.spans[i]}, word);
            } else {
                const size_t end = line.spans.back().end;
                edit(block.page, {end, end}, "  " + field + "=" + word);
            }
            return true;
        }
        return false;
    }

    // To a block with a column for each record.
    void addLine(const PageBlock& block, size_t column, const std::string& field,
                 const std::string& word) {
        for (const TextLine& line : block.lines) {
            if (line.words[0] != field || column >= line.words.size()) continue;
            return replaceWord({block.page, line.spans[column]}, word);
        }
        std::string text = "   " + field;
        for (size_t i = 1; i <= block.records.size(); i++)
            text += i == column ? "  " + word : "  -";
        const size_t end = linesOf(block.page, block.lines.back()).end;
        edit(block.page, {end, end}, text + '\n');
    }

    bool areMade(const SchemaTable& records) const {
        for (const SchemaTable& table : schema.tables) {
            for (const SchemaField& field : table.fields) {
                if (makesRecords(field) && schema.find(field.links[0]) == &records) return true;
            }
        }
        return false;
    }

    void addValue(const SchemaTable& table, size_t record, const SchemaField& field) {
        const auto f = static_cast<size_t>(&field - table.fields.data());
        const std::string word = wordOf(table, record, field);
        if (source.values.contains({table.id(f), record})) {
            unsayable.insert(table.id());
        } else if (addToRow(table, record, field.name, word)) {
            return;
        } else if (areMade(table)) {
            unsayable.insert(table.id());
        } else {
            newRows[table.id()][record] += "  " + field.name + "=" + word;
        }
    }

    void addValues() {
        for (const SchemaTable& table : schema.tables) {
            const std::vector<PersonalityRecord>& old = before.of(table);
            const std::vector<PersonalityRecord>& wanted = after.of(table);
            if (old.size() != wanted.size()) unsayable.insert(table.id());
            for (size_t r = 0; r < std::min(old.size(), wanted.size()); r++) {
                for (size_t f = 0; f < table.fields.size(); f++) {
                    const bool isSame = old[r].fields[f] == wanted[r].fields[f];
                    if (!isSame && !table.fields[f].name.empty())
                        addValue(table, r, table.fields[f]);
                }
            }
        }
        for (const auto& [id, records] : newRows) {
            std::string text = schema.find(id)->name + ":\n";
            for (const auto& [record, words] : records)
                text += std::to_string(record) + words + '\n';
            addBlock(id, text);
        }
    }

    // Behind the page that has the tables before it.
    void addBlock(uint32_t table, const std::string& text) {
        const PageBlock* neighbour = &source.blocks[0];
        for (const PageBlock& block : source.blocks) {
            if (block.table < table && block.table > neighbour->table) neighbour = &block;
        }
        const size_t end = texts[neighbour->page].size();
        edit(neighbour->page, {end, end}, '\n' + text);
    }

    // --- The last resort: tables whose records bear numbers in the place of names, so that nothing
    // follows from them

    // With those that make their records, and those whose records they make.
    std::set<uint32_t> withRelated(std::set<uint32_t> tables) const {
        for (size_t size = 0; size != tables.size();) {
            size = tables.size();
            for (const SchemaTable& table : schema.tables) {
                std::set<uint32_t> related{table.id()};
                if (const SchemaTable* parent = schema.find(table.parallelTo))
                    related.insert(parent->id());
                for (const SchemaField& field : table.fields) {
                    if (makesRecords(field)) related.insert(schema.find(field.links[0])->id());
                }
                const bool isOne = std::any_of(related.begin(), related.end(),
                                               [&](uint32_t id) { return tables.contains(id); });
                if (isOne) tables.merge(related);
            }
        }
        return tables;
    }

    std::string numberedRow(const SchemaTable& table, size_t record) const {
        std::string text = table.parallelTo.empty() ? "-" : std::to_string(record);
        for (size_t f = 0; f < table.fields.size(); f++) {
            const SchemaField& field = table.fields[f];
            if (field.name.empty() || isUsual(table, record, f, "")) continue;
            text += "  " + field.name + "=" + wordOf(table, record, field);
        }
        std::string name;
        if (findName(after, table, record, name)) text += "  # " + name;
        return text + '\n';
    }

    void sayByNumbers(const std::set<uint32_t>& tables) {
        edits.clear();
        for (const PageBlock& block : source.blocks) {
            if (!tables.contains(block.table)) continue;
            for (const TextLine& line : block.lines)
                edit(block.page, linesOf(block.page, line), "");
        }
        for (const uint32_t id : tables) {
            const SchemaTable& table = *schema.find(id);
            std::string text = table.name + ":\n";
            for (size_t r = table.firstRecord; r < after.of(table).size(); r++)
                text += numberedRow(table, r);
            if (text.size() > table.name.size() + 2) addBlock(id, text);
        }
        for (const auto& [place, word] : source.values) {
            const SchemaTable& table = *schema.find(place.field);
            const SchemaField& field = table.fields[place.field & 0xFF];
            const bool leadsThere = std::any_of(
                field.links.begin(), field.links.end(),
                [&](const auto& link) { return tables.contains(schema.find(link)->id()); });
            const size_t to = moved[table.id()][place.record];
            if (leadsThere && !tables.contains(table.id()) && to != NONE)
                replaceWord(word, wordOf(table, to, field));
        }
    }

    // What they were read from must not have changed.
    void apply() {
        const auto place = [](const Edit& e) {
            return std::tuple(e.page, e.span.begin, e.span.end);
        };
        std::stable_sort(edits.begin(), edits.end(),
                         [&](const Edit& a, const Edit& b) { return place(a) < place(b); });
        for (auto e = edits.rbegin(); e != edits.rend(); e++) {
            texts[e->page].replace(e->span.begin, e->span.end - e->span.begin, e->text);
        }
    }
};

// --- Files

bool readFile(const std::string& path, std::string& text) {
    std::ifstream file(path, std::ios::binary);
    text.assign(std::istreambuf_iterator<char>(file), {});
    return file.good() || file.eof();
}

bool writeFile(const std::string& path, const std::string& text) {
    std::ofstream file(path, std::ios::binary);
    file << text;
    file.close();
    return file.good();
}

// A page is the old one or the new one, whatever happens.
bool saveTo(const std::string& directory, const std::string& page, const std::string& text) {
    const std::string path = directory + page.substr(page.rfind('/'));
    std::string old;
    if (readFile(path, old) && old == text) return true;
    std::error_code error;
    if (!writeFile(path + "~", text)) return false;
    std::filesystem::rename(path + "~", path, error);
    return !error;
}

}  // namespace

void pages_Write(const std::string& schema, const std::string& directory,
                 const Personality& personality, Complaints& complaints, unsigned radio) {
    // The pages are changed in another place, until they say the right thing.
    char work[] = "/tmp/pagesXXXXXX";
    if (!mkdtemp(work)) return complaints.push_back("/tmp can't be written");
    std::error_code error;
    std::filesystem::copy(directory, work, error);
    if (error) complaints.push_back(directory + ": " + error.message());

    constexpr int MOST_ROUNDS = 8;
    std::set<uint32_t> numbered;
    bool isDone = false;
    for (int i = 0; i < MOST_ROUNDS && !isDone && complaints.empty(); i++) {
        PagesSource source;
        const Personality before = pages_Read(schema, work, complaints, radio, &source);
        if (!complaints.empty()) break;
        std::vector<std::string> texts(source.paths.size());
        for (size_t page = 0; page < texts.size(); page++)
            readFile(source.paths[page], texts[page]);

        Round round{before, personality, source, texts, numbered};
        round.matchRecords();
        round.findRows();
        round.changeRows();
        round.changeNames();
        round.changeWords();
        if (round.edits.empty()) round.addValues();
        if (!round.unsayable.empty()) {
            numbered.merge(round.withRelated(round.unsayable));
            round.matchRecords();
            round.sayByNumbers(numbered);
        }
        isDone = round.edits.empty();
        round.apply();
        for (size_t page = 0; page < texts.size(); page++) {
            const bool isSafe = isDone ? saveTo(directory, source.paths[page], texts[page])
                                       : writeFile(source.paths[page], texts[page]);
            if (!isSafe) complaints.push_back(directory + " can't be written");
        }
    }
    if (!isDone && complaints.empty())
        complaints.push_back("these pages can't say what the radio holds");
    std::filesystem::remove_all(work, error);
}
