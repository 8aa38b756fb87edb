#include "personality/schema.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <utility>

namespace {

using Words = std::vector<std::string>;

std::optional<uint8_t> hex(std::string_view word) {
    uint8_t value = 0;
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), value, 16);
    if (word.size() != 2 || error != std::errc() || end != word.data() + word.size()) return {};
    return value;
}

Words namesIn(std::string_view word) {
    Words names;
    for (const TextItem& item : text_Items(word)) names.push_back(item.text);
    return names;
}

// 32, s16, 8x4, 8c12, t31, d12
std::optional<FieldShape> shapeOf(std::string_view word) {
    FieldShape shape;
    if (word.starts_with('t') || word.starts_with('d')) {
        shape = {.width = 8, .countSize = 1, .isText = word[0] == 't', .isDigits = word[0] == 'd'};
    } else {
        if (word.starts_with('s')) shape.isSigned = true, word.remove_prefix(1);
        const size_t mark = word.find_first_of("xc");
        const auto width = text_Number(word.substr(0, mark));
        if (!width || *width < 1 || *width > 32) return {};
        shape.width = static_cast<uint8_t>(*width);
        if (mark == std::string::npos) return shape;
        shape.countSize = word[mark] == 'c';
        word.remove_prefix(mark);
    }
    const auto count = text_Number(word.substr(1));
    if (!count || *count < 1 || *count > 255) return {};
    shape.count = static_cast<uint8_t>(*count);
    return shape;
}

struct Reader {
    Schema& schema;
    Complaints& complaints;
    uint8_t database = 0;
    std::string part;

    void complain(const TextLine& line, const std::string& what) {
        complaints.push_back(line.place + ": " + what);
    }

    void readTable(const TextLine& line, uint8_t number) {
        const Words& words = line.words;
        SchemaTable table{.database = database, .number = number, .place = line.place};
        table.comment = line.comment;
        if (words.size() == 4 && words[1] == "-" && words[3] == "fields") {
            table.fields.resize(text_Number(words[2]).value_or(0));
            schema.tables.push_back(table);
            return;
        }
        table.name = words[1];
        table.part = part;
        for (size_t i = 2; i < words.size(); i++) {
            const std::string& word = words[i];
            const std::string& next = i + 1 < words.size() ? words[i + 1] : "";
            if (word[0] == 'x' && text_Number(word.substr(1))) {
                table.leastRecords = static_cast<uint32_t>(*text_Number(word.substr(1)));
                continue;
            }
            if (word == "header") {
                table.isHeader = true;
                continue;
            }
            if (word == "from") {
                table.firstRecord = static_cast<uint32_t>(text_Number(next).value_or(0));
            } else if (word == "key") {
                table.keys = namesIn(next);
            } else if (word == "ring") {
                table.ring = namesIn(next);
            } else if (word == "with") {
                table.parallelTo = next;
            } else {
                complain(line, "\"" + word + "\" says nothing about a table");
            }
            i++;
        }
        schema.tables.push_back(std::move(table));
    }

    void readField(const TextLine& line) {
        const Words& words = line.words;
        if (schema.tables.empty() || words.size() < 2) return complain(line, "a field of no table");
        std::vector<SchemaField>& fields = schema.tables.back().fields;
        const auto first = hex(words[0].substr(0, 2));
        const auto last = words[0].size() == 5 ? hex(words[0].substr(3)) : first;
        if (!first || !last || *first != fields.size() || *last < *first) {
            return complain(line, "field " + words[0] + " is out of turn");
        }
        if (words[1] == "-") return fields.resize(*last + 1u);
        SchemaField field{.name = words[1], .comment = line.comment};
        const auto shape = words.size() > 2 ? shapeOf(words[2]) : std::nullopt;
        if (!shape) return complain(line, field.name + " has no shape such as 16, s16, 8x4 or t31");
        field.shape = *shape;
        for (size_t i = 3; i < words.size(); i++) readAttribute(line, i, field);
        fields.push_back(std::move(field));
    }

    // Reads the words from i on that belong together, and leaves i on the last of them.
    void readAttribute(const TextLine& line, size_t& i, SchemaField& field) {
        const Words& words = line.words;
        const std::string& word = words[i];
        const auto next = [&] { return i + 1 < words.size() ? words[++i] : std::string(); };
        if (word[0] == '{') {
            readCodes(line, i, field);
        } else if (word[0] == '>') {
            std::string tables = word.substr(1);
            std::replace(tables.begin(), tables.end(), '/', ',');
            field.links = namesIn(tables);
        } else if (word[0] == '=') {
            field.initial = word.substr(1);
        } else if (word == "sets") {
            field.linkKind = next();
        } else if (word == "makes") {
            field.madeKind = next();
        } else if (word == "ring") {
            field.rings = namesIn(next());
        } else if (word == "members") {
            field.members = namesIn(next());
        } else if (word == "text") {
            field.holdsText = true;
        } else {
            complain(line, "\"" + word + "\" says nothing about a field");
        }
    }

    void readCodes(const TextLine& line, size_t& i, SchemaField& field) {
        uint32_t value = 0;
        for (bool more = true; more; i++) {
            if (i == line.words.size()) return complain(line, "a } is missing");
            std::string code = line.words[i];
            if (code[0] == '{') code.erase(0, 1);
            more = !code.ends_with('}');
            if (!more) code.pop_back();
            const size_t sign = code.find('=');
            if (sign != std::string::npos) {
                value = static_cast<uint32_t>(text_Number(code.substr(sign + 1)).value_or(0));
            }
            field.codes.push_back({code.substr(0, sign), value++});
        }
        i--;
    }

    // Every name that one line uses must stand on another.
    void checkNames() {
        Words names;
        for (const SchemaTable& table : schema.tables) names.push_back(table.name);
        for (const SchemaTable& table : schema.tables) {
            const auto needTable = [&](const std::string& name) {
                if (schema.find(name)) return;
                complaints.push_back(table.place + ": there is no table " + name +
                                     text_DidYouMean(name, names));
            };
            const auto needFields = [&](const Words& fields) {
                for (const std::string& name : fields) {
                    if (table.find(name)) continue;
                    complaints.push_back(table.place + ": " + table.name + " has no field " + name);
                }
            };
            if (!table.parallelTo.empty()) needTable(table.parallelTo);
            needFields(table.keys);
            needFields(table.ring);
            for (const SchemaField& field : table.fields) {
                for (const std::string& link : field.links) needTable(link);
                if (!field.linkKind.empty()) needFields({field.linkKind});
                if (field.members.size() == 3) needFields({field.members[1], field.members[2]});
            }
        }
    }
};

}  // namespace

std::optional<size_t> SchemaTable::find(std::string_view field) const {
    if (field.empty()) return {};  // of most fields, whose initial value may name another one
    const auto found = std::ranges::find(fields, field, &SchemaField::name);
    if (found == fields.end()) return {};
    return static_cast<size_t>(found - fields.begin());
}

size_t SchemaTable::recordBits() const {
    size_t bits = 0;
    for (const SchemaField& field : fields) bits += field.shape.bits();
    return bits;
}

std::vector<uint8_t> SchemaTable::runs() const {
    std::vector<uint8_t> lengths;
    lengths.reserve(fields.size());
    for (size_t i = 0; i < fields.size(); i++) {
        const FieldShape& shape = fields[i].shape;
        const FieldShape& before = fields[i > 0 ? i - 1 : 0].shape;
        if (i > 0 && shape.width == before.width && shape.count == before.count &&
            shape.countSize == before.countSize) {
            lengths.back()++;
        } else {
            lengths.push_back(1);
        }
    }
    return lengths;
}

const SchemaTable* Schema::find(std::string_view table) const {
    for (const SchemaTable& t : tables) {
        if (!table.empty() && t.name == table) return &t;
    }
    return nullptr;
}

const SchemaTable* Schema::find(uint32_t id) const {
    for (const SchemaTable& t : tables) {
        if (t.id() == (id | 0xFF)) return &t;
    }
    return nullptr;
}

std::vector<const SchemaTable*> Schema::withParallels(const SchemaTable& table) const {
    std::vector<const SchemaTable*> all{&table};
    for (const SchemaTable& other : tables) {
        if (!table.name.empty() && other.parallelTo == table.name) all.push_back(&other);
    }
    return all;
}

Schema schema_Read(const std::string& path, Complaints& complaints) {
    Schema schema;
    Reader reader{schema, complaints};
    for (const TextLine& line : text_Read(path, complaints)) {
        if (line.words.empty()) continue;
        if (line.indented) {
            reader.readField(line);
        } else if (line.words[0] == "database" && line.words.size() == 2) {
            reader.database = static_cast<uint8_t>(text_Number(line.words[1]).value_or(0));
        } else if (line.words[0] == "part" && line.words.size() == 2) {
            reader.part = line.words[1];
        } else if (const auto number = hex(line.words[0]); number && line.words.size() > 1) {
            reader.readTable(line, *number);
        } else {
            reader.complain(line, "neither a table nor a field");
        }
    }
    std::sort(schema.tables.begin(), schema.tables.end(),
              [](const SchemaTable& a, const SchemaTable& b) { return a.id() < b.id(); });
    reader.checkNames();
    return schema;
}
