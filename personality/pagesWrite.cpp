#include "personality/pagesWrite.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <set>

#include "personality/letters.h"
#include "personality/pagesEdit.h"
#include "personality/recordNames.h"

namespace {

using Tables = std::set<uint32_t>;  // their ids

// Where the pages say {2000+n}, the word 3001 is {3000+n} in radio 1: they go on serving the fleet,
// and a second radio that gets them has a number of its own.
std::string numberedLike(const std::string& present, const std::string& word, unsigned radio) {
    const size_t begin = present.find('{'), end = present.find("+n}");
    if (begin == std::string::npos || end == std::string::npos) return word;
    const std::string before = present.substr(0, begin), behind = present.substr(end + 3);
    std::string text = word;
    if (!present.starts_with('"')) std::erase(text, '"');
    const size_t others = before.size() + behind.size();
    if (text.size() <= others || !text.starts_with(before) || !text.ends_with(behind)) return word;
    const std::string digits = text.substr(before.size(), text.size() - others);
    const auto number = text_Number(digits);
    const bool isPlain = digits.find_first_not_of("0123456789") == std::string::npos;
    if (!isPlain || !number || *number < radio) return word;
    std::string base = std::to_string(*number - radio);
    base.insert(0, digits.size() - base.size(), '0');
    return before + '{' + base + "+n}" + behind;
}

struct Row {  // where a record stands
    const PageBlock* block = nullptr;
    size_t index = 0;  // of its line or column
};

// Compares what the pages say with what they should, and notes the edits. What follows from a word
// is seen in the next round, when the pages have been read again.
struct Round {
    const Personality& before;
    const Personality& after;
    const PagesSource& source;
    const Tables& numbered;  // whose records have numbers in the place of names
    PagesEdit& pages;
    unsigned radio;
    const Schema& schema = *before.schema;

    std::map<uint32_t, std::vector<std::string>> names;  // as they should be, by table
    std::map<uint32_t, std::vector<size_t>> places;      // where the present records should be
    std::map<uint32_t, std::map<size_t, Row>> rows;
    std::map<uint32_t, std::map<size_t, std::string>> newRows;  // their words
    Tables unsayable;  // with records that follow from others and are different all the same

    void compare() {
        for (const SchemaTable& table : schema.tables) {
            if (table.parallelTo.empty()) matchRecords(table);
        }
        for (const PageBlock& block : source.blocks) {
            for (size_t i = 0; i < block.records.size(); i++) {
                if (block.records[i]) rows[block.table][*block.records[i]] = {&block, i + 1};
            }
        }
        for (const SchemaTable& table : schema.tables) {
            if (!table.parallelTo.empty()) continue;
            changeNames(table);
            removeRows(table);
            addRows(table);
        }
        for (const auto& [place, word] : source.values) changeValue(place, word);
        for (const auto& [place, word] : source.members) changeMembers(place, word);
        if (pages.edits.empty()) addMissing();
    }

    // --- records

    void matchRecords(const SchemaTable& table) {
        const std::vector<PersonalityRecord>& old = before.of(table);
        const size_t count = after.of(table).size();
        const bool hasNumbers = numbered.contains(table.id());
        std::vector<std::string> present;
        for (const PersonalityRecord& record : old) present.push_back(record.name);
        std::vector<std::string>& wanted = names[table.id()];
        wanted = present;
        wanted.resize(count);
        bool areKnown = false;
        for (size_t r = 0; r < count; r++) {
            if (hasNumbers) {
                wanted[r].clear();
            } else {
                areKnown = recordNames_Find(after, table, r, wanted[r]) || areKnown;
            }
        }
        std::vector<size_t>& to = places[table.id()];
        if (areKnown) {
            to = recordNames_Match(present, wanted);
        } else {
            for (size_t r = 0; r < old.size(); r++) to.push_back(r < count ? r : RECORD_GONE);
        }
    }

    // Of a table and those parallel to it.
    const SchemaTable& owner(const SchemaTable& table) const {
        const SchemaTable* parent = schema.find(table.parallelTo);
        return parent ? *parent : table;
    }
    size_t placeOf(const SchemaTable& table, size_t record) const {
        const std::vector<size_t>& all = places.at(owner(table).id());
        return record < all.size() ? all[record] : RECORD_GONE;
    }
    std::string nameOf(const SchemaTable& table, size_t record) const {
        const std::vector<std::string>& all = names.at(owner(table).id());
        return record < all.size() ? all[record] : "";
    }
    std::string oldNameOf(const SchemaTable& table, size_t record) const {
        const std::vector<PersonalityRecord>& all = before.of(owner(table));
        return record < all.size() ? all[record].name : "";
    }

    // --- words

    // The table that a field leads to may depend on another field.
    const SchemaTable* linkedBy(const SchemaField& field, const Personality& personality,
                                const SchemaTable& table, size_t record) const {
        if (field.linkKind.empty()) return schema.find(field.links[0]);
        const size_t kind = *table.find(field.linkKind);
        const Elements& value = personality.of(table)[record].fields[kind];
        for (const FieldCode& code : table.fields[kind].codes) {
            if (!value.empty() && code.value == value[0]) return schema.find(code.name);
        }
        return nullptr;
    }

    // By its name when only one record has it.
    std::string linkWord(const SchemaField& field, const SchemaTable* linked, size_t target) const {
        const bool isRecord = linked && target >= linked->firstRecord;
        const std::string name = isRecord ? nameOf(*linked, target) : "";
        std::ptrdiff_t found = 0;
        for (const std::string& link : field.links) {
            const auto& all = names.at(owner(*schema.find(link)).id());
            found += std::count(all.begin(), all.end(), name);
        }
        return name.empty() || found != 1 ? std::to_string(target) : personality_NameWord(name);
    }

    std::string wordOf(const SchemaTable& table, size_t record, size_t f) const {
        const SchemaField& field = table.fields[f];
        const Elements& elements = after.of(table)[record].fields[f];
        if (field.links.empty() || elements.empty()) {
            if (!field.shape.isText) return personality_Word(field, elements);
            return text_InQuotes(letters_Text(elements, letters_CodePage(after)));
        }
        const SchemaTable* linked = linkedBy(field, after, table, record);
        std::string word;
        for (const uint32_t target : elements) word += linkWord(field, linked, target) + ',';
        word.pop_back();
        return word;
    }

    // What a record has by itself.
    std::vector<Elements> usualValues(const SchemaTable& table, size_t record,
                                      const std::string& name) const {
        std::string complaint;
        std::vector<Elements> values =
            personality_NewRecord(table, static_cast<uint32_t>(record), name, complaint).fields;
        for (size_t f = 0; f < values.size(); f++) {
            const auto other = table.find(table.fields[f].initial);
            if (other) values[f] = after.of(table)[record].fields[*other];
        }
        return values;
    }

    // A name leads to the same record as long as that is still called so; a number doesn't change.
    bool isRightLink(const SchemaTable* linked, const TextItem& item, size_t old,
                     size_t wanted) const {
        if (!item.quoted && text_Number(item.text)) return old == wanted;
        if (!linked || placeOf(*linked, old) != wanted) return false;
        const std::string name = nameOf(*linked, wanted);
        return name == item.text || (!name.empty() && oldNameOf(*linked, old) != item.text);
    }

    std::string likePresent(const PageWord& present, const std::string& word) const {
        return numberedLike(pagesEdit_Text(pages, present), word, radio);
    }

    void changeValue(const PageField& place, const PageWord& word) {
        const SchemaTable& table = *schema.find(place.field);
        const size_t f = place.field & 0xFF;
        const size_t to = placeOf(table, place.record);
        if (to == RECORD_GONE) return;
        const SchemaField& field = table.fields[f];
        const Elements& old = before.of(table)[place.record].fields[f];
        const Elements& wanted = after.of(table)[to].fields[f];
        bool isRight = old == wanted;
        if (!field.links.empty()) {
            const SchemaTable* linked = linkedBy(field, before, table, place.record);
            if (linked != linkedBy(field, after, table, to)) linked = nullptr;
            const std::vector<TextItem> items = text_Items(pagesEdit_Text(pages, word));
            isRight = old.size() == wanted.size();
            for (size_t i = 0; i < old.size() && isRight; i++) {
                isRight =
                    isRightLink(linked, items[std::min(i, items.size() - 1)], old[i], wanted[i]);
            }
        }
        if (!isRight) pagesEdit_Replace(pages, word, likePresent(word, wordOf(table, to, f)));
    }

    // A new record that has the radio's own number has that of each other radio there.
    std::string newWordOf(const SchemaTable& table, size_t record, size_t f) const {
        const std::string word = wordOf(table, record, f);
        const std::vector<PersonalityRecord>& all = after.of(table);
        for (const auto& [place, present] : source.values) {
            const size_t to =
                place.field == table.id(f) ? placeOf(table, place.record) : RECORD_GONE;
            if (to == RECORD_GONE || all[to].fields[f] != all[record].fields[f]) continue;
            if (const std::string own = likePresent(present, word); own != word) return own;
        }
        return word;
    }

    // --- lists that are written as their members

    struct Members {
        const SchemaField& entry;  // of a place in the list
        const SchemaTable& table;  // that it leads to
        Elements records;
    };

    // In the order of the ring that begins at the record's first member.
    Members membersOf(const Personality& personality, const SchemaTable& table, size_t record,
                      size_t f) const {
        const SchemaField& field = table.fields[f];
        const SchemaTable& ring = *schema.find(field.links[0]);
        const size_t entry = *ring.find(field.members[0]), next = *ring.find(ring.ring[0]);
        Members members{ring.fields[entry], *schema.find(ring.fields[entry].links[0]), {}};
        const std::vector<PersonalityRecord>& all = personality.of(ring);
        const uint32_t first = personality.of(table)[record].fields[f][0];
        uint32_t at = first;
        while (at >= ring.firstRecord && at < all.size() && members.records.size() < all.size()) {
            members.records.push_back(all[at].fields[entry][0]);
            at = all[at].fields[next][0];
            if (at == first) break;
        }
        return members;
    }

    std::string memberWord(const SchemaTable& table, size_t record, size_t f) const {
        const Members members = membersOf(after, table, record, f);
        std::string word;
        for (const uint32_t member : members.records) {
            word += (word.empty() ? "" : ",") + linkWord(members.entry, &members.table, member);
        }
        return word.empty() ? "-" : word;
    }

    void changeMembers(const PageField& place, const PageWord& word) {
        const SchemaTable& table = *schema.find(place.field);
        const size_t f = place.field & 0xFF;
        const size_t to = placeOf(table, place.record);
        if (to == RECORD_GONE) return;
        const Members old = membersOf(before, table, place.record, f);
        const Members wanted = membersOf(after, table, to, f);
        const bool isRight =
            std::equal(old.records.begin(), old.records.end(), wanted.records.begin(),
                       wanted.records.end(), [&](uint32_t a, uint32_t b) {
                           return placeOf(old.table, a) == b &&
                                  oldNameOf(old.table, a) == nameOf(old.table, b);
                       });
        if (!isRight) pagesEdit_Replace(pages, word, memberWord(table, to, f));
    }

    // --- rows: those of other records go, new ones come, and some are called otherwise

    void changeNames(const SchemaTable& table) {
        for (const auto& [record, row] : rows[table.id()]) {
            const TextLine& line = row.block->lines[row.block->isRows ? row.index : 0];
            const size_t i = row.block->isRows ? 0 : row.index;
            const size_t to = placeOf(table, record);
            if (to == RECORD_GONE || i >= line.words.size()) continue;
            const std::string name = nameOf(table, to);
            if (name == oldNameOf(table, record)) continue;
            pagesEdit_Replace(pages, {row.block->page, line.spans[i]}, personality_NameWord(name));
        }
    }

    void removeRows(const SchemaTable& table) {
        for (const auto& [record, row] : rows[table.id()]) {
            if (placeOf(table, record) != RECORD_GONE) continue;
            if (row.block->isRows) {
                pagesEdit_Remove(pages, row.block->page, row.block->lines[row.index]);
            } else {
                unsayable.insert(table.id());
            }
        }
    }

    // Records that follow from those of other tables.
    std::set<size_t> madeRecords(const SchemaTable& made) const {
        std::set<size_t> records;
        const auto add = [&](const SchemaTable& table, size_t f) {
            const SchemaField& field = table.fields[f];
            const bool isList = !field.members.empty();
            const size_t first = isList ? *table.find(field.members[1]) : f;
            for (const PersonalityRecord& record : after.of(table)) {
                if (record.fields[first].empty()) continue;
                const size_t size = isList ? record.fields[*table.find(field.members[2])][0] : 1;
                for (size_t i = 0; i < std::min(size, after.of(made).size()); i++) {
                    records.insert(record.fields[first][0] + i);
                }
            }
        };
        forEachMaker(made, add);
        return records;
    }

    template <class Function>
    void forEachMaker(const SchemaTable& made, Function function) const {
        for (const SchemaTable& table : schema.tables) {
            for (size_t f = 0; f < table.fields.size(); f++) {
                const SchemaField& field = table.fields[f];
                if (field.makesRecords() && schema.find(field.links[0]) == &made)
                    function(table, f);
            }
        }
    }

    void addRows(const SchemaTable& table) {
        std::map<size_t, size_t> origins;
        for (size_t r = 0; r < before.of(table).size(); r++) origins[placeOf(table, r)] = r;
        std::set<size_t> made;
        Row last;  // where the next one belongs
        for (const auto& [record, row] : rows[table.id()]) {
            if (!last.block && row.block->isRows) last = {row.block, 0};
        }
        for (size_t r = 0; r < after.of(table).size(); r++) {
            const auto origin = origins.find(r);
            if (origin != origins.end()) {
                const auto row = rows[table.id()].find(origin->second);
                if (row != rows[table.id()].end() && row->second.block->isRows) last = row->second;
                continue;
            }
            if (made.empty()) made = madeRecords(table);
            if (made.contains(r)) continue;
            if (!last.block) {
                unsayable.insert(table.id());
                return;
            }
            const TextLine& neighbour = last.block->lines[last.index];
            pagesEdit_AddLine(pages, last.block->page, neighbour, rowText(last, r));
        }
    }

    // In the columns of the block that has the neighbour.
    std::string rowText(const Row& neighbour, size_t record) const {
        const SchemaTable& table = *schema.find(neighbour.block->table);
        const TextLine& heading = neighbour.block->lines[0];
        const TextLine& line = neighbour.block->lines[neighbour.index];
        std::string text = personality_NameWord(nameOf(table, record));
        for (size_t i = 1; i < heading.words.size(); i++) {
            const size_t column = heading.spans[i].begin - heading.spans[0].begin;
            text += std::string(std::max(column, text.size() + 1) - text.size(), ' ');
            if (heading.words[i] != "ring") {
                text += columnWord(table, record, heading.words[i]);
            } else {  // no image has its name
                text += neighbour.index > 0 && i < line.words.size() ? line.words[i] : "-";
            }
        }
        return text;
    }

    std::string columnWord(const SchemaTable& table, size_t record,
                           const std::string& column) const {
        for (const SchemaTable* holder : schema.withParallels(table)) {
            for (size_t f = 0; f < holder->fields.size(); f++) {
                const SchemaField& field = holder->fields[f];
                if (column == "members" && !field.members.empty()) {
                    return memberWord(table, record, f);
                }
                if (field.name != column) continue;
                const bool isUsual = usualValues(*holder, record, nameOf(table, record))[f] ==
                                     after.of(*holder)[record].fields[f];
                return isUsual && field.links.empty() ? "-" : newWordOf(*holder, record, f);
            }
        }
        return "-";
    }

    // --- values that differ and stand nowhere yet

    void addMissing() {
        for (const SchemaTable& table : schema.tables) {
            const std::vector<PersonalityRecord>& old = before.of(table);
            const std::vector<PersonalityRecord>& wanted = after.of(table);
            if (old.size() != wanted.size()) unsayable.insert(table.id());
            for (size_t r = 0; r < std::min(old.size(), wanted.size()); r++) {
                for (size_t f = 0; f < table.fields.size(); f++) {
                    const bool isSame = old[r].fields[f] == wanted[r].fields[f];
                    if (!isSame && !table.fields[f].name.empty()) addValue(table, r, f);
                }
            }
        }
        for (const auto& [id, records] : newRows) {
            std::string text = schema.find(id)->name + ":\n";
            for (const auto& [record, words] : records) {
                text += std::to_string(record) + words + '\n';
            }
            pagesEdit_AddBlock(pages, pageFor(id), text);
        }
    }

    void addValue(const SchemaTable& table, size_t record, size_t f) {
        const std::string& field = table.fields[f].name;
        const std::string word = wordOf(table, record, f);
        bool isMade = source.values.contains({table.id(f), record});  // and doesn't hold
        if (!isMade && addToRow(table, record, field, word)) return;
        forEachMaker(table, [&](const SchemaTable&, size_t) { isMade = true; });
        if (isMade) {
            unsayable.insert(table.id());
        } else {
            newRows[table.id()][record] += "  " + field + "=" + word;
        }
    }

    // False: the record has none.
    bool addToRow(const SchemaTable& table, size_t record, const std::string& field,
                  const std::string& word) {
        for (const SchemaTable* holder : {&table, &owner(table)}) {
            const auto found = rows[holder->id()].find(record);
            if (found == rows[holder->id()].end()) continue;
            const Row& row = found->second;
            const PageBlock& block = *row.block;
            if (!block.isRows) {
                if (holder != &table) continue;
                addToColumn(row, field, word);
                return true;
            }
            const std::vector<std::string>& columns = block.lines[0].words;
            const TextLine& line = block.lines[row.index];
            const auto i = static_cast<size_t>(std::find(columns.begin(), columns.end(), field) -
                                               columns.begin());
            if (i < std::min(columns.size(), line.words.size()) && line.words[i] == "-") {
                pagesEdit_Replace(pages, {block.page, line.spans[i]}, word);
            } else {
                pagesEdit_Append(pages, block.page, line, "  " + field + "=" + word);
            }
            return true;
        }
        return false;
    }

    void addToColumn(const Row& row, const std::string& field, const std::string& word) {
        const PageBlock& block = *row.block;
        for (const TextLine& line : block.lines) {
            if (line.words[0] != field || row.index >= line.words.size()) continue;
            return pagesEdit_Replace(pages, {block.page, line.spans[row.index]}, word);
        }
        std::string text = "   " + field;
        for (size_t i = 1; i <= block.records.size(); i++) {
            text += "  " + (i == row.index ? word : "-");
        }
        pagesEdit_AddLine(pages, block.page, block.lines.back(), text);
    }

    // The one that has the tables before it.
    size_t pageFor(uint32_t table) const {
        const PageBlock* neighbour = &source.blocks[0];
        for (const PageBlock& block : source.blocks) {
            if (block.table < table && block.table > neighbour->table) neighbour = &block;
        }
        return neighbour->page;
    }

    // --- The last resort, when records that follow from others are different: they and those that
    // make them get numbers in the place of names, so that nothing follows any more

    Tables withMakers(Tables tables) const {
        for (size_t size = 0; size != tables.size();) {
            size = tables.size();
            for (const SchemaTable& table : schema.tables) {
                Tables related{table.id(), owner(table).id()};
                for (const SchemaField& field : table.fields) {
                    if (field.makesRecords()) related.insert(schema.find(field.links[0])->id());
                }
                const bool isOneOfThem =
                    std::any_of(related.begin(), related.end(),
                                [&](uint32_t id) { return tables.contains(id); });
                if (isOneOfThem) tables.merge(related);
            }
        }
        return tables;
    }

    void sayByNumbers(const Tables& tables) {
        pages.edits.clear();
        for (const uint32_t id : tables) names[id].assign(names[id].size(), "");
        for (const PageBlock& block : source.blocks) {
            if (!tables.contains(block.table)) continue;
            for (const TextLine& line : block.lines) pagesEdit_Remove(pages, block.page, line);
        }
        for (const uint32_t id : tables) {
            const SchemaTable& table = *schema.find(id);
            std::string text;
            for (size_t r = table.firstRecord; r < after.of(table).size(); r++) {
                text += numberedRow(table, r) + '\n';
            }
            if (!text.empty()) pagesEdit_AddBlock(pages, pageFor(id), table.name + ":\n" + text);
        }
        for (const auto& [place, word] : source.values) {
            if (!tables.contains(place.field | 0xFF)) changeValue(place, word);
        }
    }

    std::string numberedRow(const SchemaTable& table, size_t record) const {
        const std::vector<Elements> usual = usualValues(table, record, "");
        std::string text = table.parallelTo.empty() ? "-" : std::to_string(record);
        for (size_t f = 0; f < table.fields.size(); f++) {
            const std::string& field = table.fields[f].name;
            if (field.empty() || after.of(table)[record].fields[f] == usual[f]) continue;
            text += "  " + field + "=" + newWordOf(table, record, f);
        }
        std::string name;
        return recordNames_Find(after, table, record, name) ? text + "  # " + name : text;
    }
};

// Whoever takes a member out of a list leaves a gap among its places. Pages name the members in
// their order alone, so these close up as if the list had been written anew.
void closeGaps(const SchemaTable& table, size_t f, PersonalityRecord& list,
               std::vector<PersonalityRecord>& places, const SchemaTable& ring) {
    const SchemaField& field = table.fields[f];
    const size_t next = *ring.find(ring.ring[0]), previous = *ring.find(ring.ring[1]);
    const uint32_t begin = list.fields[*table.find(field.members[1])][0];
    const uint32_t size = list.fields[*table.find(field.members[2])][0];
    if (begin < ring.firstRecord || begin > places.size() || size > places.size() - begin) return;

    std::vector<PersonalityRecord> members;  // in the order of their ring
    const uint32_t first = list.fields[f][0];
    uint32_t at = first;
    do {
        const bool isAmongThem = at >= begin && at - begin < size;
        if (!isAmongThem || members.size() == size) return;
        members.push_back(places[at]);
        at = places[at].fields[next][0];
    } while (at != first);

    const auto count = static_cast<uint32_t>(members.size());
    for (uint32_t i = 0; i < count; i++) {
        places[begin + i] = members[i];
        places[begin + i].fields[next][0] = begin + (i + 1) % count;
        places[begin + i].fields[previous][0] = begin + (i + count - 1) % count;
    }
    std::string complaint;
    for (uint32_t free = begin + count; free < begin + size; free++)
        places[free] = personality_NewRecord(ring, free, "", complaint);
    list.fields[f][0] = begin;
}

Personality withoutGaps(Personality personality) {
    for (const SchemaTable& table : personality.schema->tables) {
        for (size_t f = 0; f < table.fields.size(); f++) {
            if (table.fields[f].members.empty()) continue;
            const SchemaTable& ring = *personality.schema->find(table.fields[f].links[0]);
            for (PersonalityRecord& list : personality.of(table))
                closeGaps(table, f, list, personality.of(ring), ring);
        }
    }
    return personality;
}

// Changes the pages in one directory until they say the right thing. False: they can't.
bool writePages(const std::string& schema, const std::string& directory,
                const Personality& personality, unsigned radio, Complaints& complaints) {
    constexpr int MOST_ROUNDS = 8;
    Tables numbered;
    for (int i = 0; i < MOST_ROUNDS; i++) {
        PagesSource source;
        const Personality before = pages_Read(schema, directory, complaints, radio, &source);
        if (!complaints.empty()) return false;
        PagesEdit pages = pagesEdit_Load(source.paths);
        Round round{before, personality, source, numbered, pages, radio};
        round.compare();
        if (!round.unsayable.empty()) {
            numbered.merge(round.withMakers(round.unsayable));
            round.sayByNumbers(numbered);
        }
        if (pages.edits.empty()) return true;
        pagesEdit_Apply(pages);
        if (!pagesEdit_Save(pages, directory)) return false;
    }
    return false;
}

}  // namespace

void pages_Write(const std::string& schema, const std::string& directory,
                 const Personality& personality, Complaints& complaints, unsigned radio) {
    char work[] = "/tmp/pagesXXXXXX";
    if (!mkdtemp(work)) return complaints.push_back("/tmp can't be written");
    std::error_code error;
    std::filesystem::copy(directory, work, error);
    if (error) {
        complaints.push_back(directory + ": " + error.message());
    } else if (!writePages(schema, work, withoutGaps(personality), radio, complaints)) {
        complaints.insert(complaints.begin(), "these pages can't say what the radio holds");
    } else {
        PagesSource changed;
        pages_Read(schema, work, complaints, radio, &changed);
        if (!pagesEdit_Save(pagesEdit_Load(changed.paths), directory)) {
            complaints.push_back(directory + " can't be written");
        }
    }
    std::filesystem::remove_all(work, error);
}
