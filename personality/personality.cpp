#include "personality/personality.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "personality/letters.h"

namespace {

// The codes of a number that is sent as tones: 16 a gap, then the group's tone (G), a digit that
// stands for any (V), and what a dialled call leaves open (Q, X).
constexpr std::string_view TONE_CODES = "0123456789ABCDEF-GVQX";

std::optional<Elements> digitsOf(const std::string& text) {
    Elements digits;
    for (const char c : text) {
        const size_t digit = TONE_CODES.find(c);
        if (digit == std::string::npos) return {};
        digits.push_back(static_cast<uint32_t>(digit));
    }
    return digits;
}

// Letters, then nothing but zeros: how a text stands in elements of a fixed number.
bool isPaddedText(const Elements& elements) {
    const auto end = std::find(elements.begin(), elements.end(), 0);
    return end != elements.begin() && end != elements.end() &&
           std::all_of(elements.begin(), end, [](uint32_t c) { return c >= ' ' && c < 0x7F; }) &&
           std::all_of(end, elements.end(), [](uint32_t c) { return c == 0; });
}

bool fits(int64_t value, const FieldShape& shape) {
    const int64_t end = int64_t{1} << shape.width;
    return shape.isSigned ? value >= -end / 2 && value < end / 2 : value >= 0 && value < end;
}

std::string codesOf(const SchemaField& field) {
    std::string names;
    for (const FieldCode& code : field.codes) names += (names.empty() ? "" : ", ") + code.name;
    return names;
}

std::optional<uint32_t> elementOf(const SchemaField& field, const TextItem& item,
                                  std::string& complaint) {
    for (const FieldCode& code : field.codes) {
        if (code.name == item.text) return code.value;
    }
    const std::optional<int64_t> number = text_Number(item.text);
    if (!number && !field.codes.empty()) {
        std::vector<std::string> names;
        for (const FieldCode& code : field.codes) names.push_back(code.name);
        complaint = field.name + " is one of " + codesOf(field) + ", not " + item.text +
                    text_DidYouMean(item.text, names);
    } else if (!number) {
        complaint = field.name + " is a number, " +
                    (item.text.ends_with("Hz") ? "such as 440.1M or 12.5k, " : "") + "not " +
                    item.text;
    } else if (!fits(*number, field.shape)) {
        complaint = field.name + " has " + std::to_string(field.shape.width) +
                    " bits, too few for " + item.text;
    } else {
        return static_cast<uint32_t>(*number);
    }
    return {};
}

std::string wordOf(const SchemaField& field, uint32_t value) {
    for (const FieldCode& code : field.codes) {
        if (code.value == value) return code.name;
    }
    if (field.shape.isSigned) return std::to_string(static_cast<int32_t>(value));
    constexpr uint32_t MEGA = 1'000'000, FINEST = 10;  // 440.1M
    if (!field.name.ends_with("Hz") || value < MEGA || value % FINEST != 0) {
        return std::to_string(value);
    }
    std::string decimals = '.' + std::to_string(MEGA + value % MEGA).substr(1);
    decimals.erase(decimals.find_last_not_of(".0") + 1);
    return std::to_string(value / MEGA) + decimals + 'M';
}

[[noreturn]] void stop(uint32_t field, const char* why) {
    fprintf(stderr, "personality: field 0x%06X %s\n", field, why);
    abort();
}

// The elements of one field in one record, which is made when it is missing.
Elements& elementsAt(Personality& personality, uint32_t field, uint32_t number) {
    const SchemaTable* table = personality.schema->find(field);
    if (!table || (field & 0xFF) >= table->fields.size()) stop(field, "doesn't exist");
    std::vector<PersonalityRecord>& records = personality.of(*table);
    personality_Extend(*table, records, number + size_t{1});
    return records[number].fields[field & 0xFF];
}

// A list stands before a longer one: so the radio compares addresses.
bool ascend(const SchemaTable& table, const PersonalityRecord& a, const PersonalityRecord& b) {
    for (const std::string& key : table.keys) {
        const Elements& x = a.fields[*table.find(key)];
        const Elements& y = b.fields[*table.find(key)];
        if (x.size() != y.size()) return x.size() < y.size();
        const auto [i, j] = std::mismatch(x.begin(), x.end(), y.begin());
        if (i != x.end()) return *i < *j;
    }
    return true;
}

void checkKeys(const Personality& personality, Complaints& complaints) {
    for (const SchemaTable& table : personality.schema->tables) {
        const std::vector<PersonalityRecord>& records = personality.of(table);
        for (size_t r = 1; r < records.size(); r++) {
            if (ascend(table, records[r - 1], records[r])) continue;
            std::string keys;
            for (const std::string& key : table.keys) keys += (keys.empty() ? "" : ", ") + key;
            complaints.push_back(records[r].place + ": " + records[r].name +
                                 " must stand further up: the radio searches " + table.name +
                                 " by " + keys);
        }
    }
}

// The radio would pass over a channel that none of its bands holds.
void checkFrequencies(const Personality& personality, Complaints& complaints) {
    const SchemaTable* channel = personality.schema->find("channel");
    const SchemaTable* band = personality.schema->find("band");
    if (channel == nullptr || band == nullptr) return;
    const auto valueOf = [](const SchemaTable& table, const PersonalityRecord& record,
                            const char* field) { return record.fields[*table.find(field)][0]; };
    const auto isInBand = [&](uint32_t hz) {
        return std::ranges::any_of(personality.of(*band), [&](const PersonalityRecord& limits) {
            return hz >= valueOf(*band, limits, "lowestHz") &&
                   hz <= valueOf(*band, limits, "highestHz");
        });
    };
    for (const PersonalityRecord& record : personality.of(*channel)) {
        for (const char* field : {"receiveHz", "transmitHz"}) {
            const uint32_t hz = valueOf(*channel, record, field);
            if (hz == 0 || isInBand(hz)) continue;
            complaints.push_back(record.place + ": " + field + " " + std::to_string(hz) +
                                 " lies outside lowestHz to highestHz of the table band");
            break;
        }
    }
}

// Empty: nothing is wrong with what the line is for.
std::string faultOfLine(uint32_t line, bool isOutput, uint32_t code) {
    constexpr uint32_t IGNITION = 18, ACCESSORY = 22, INPUT_FUNCTIONS = 64, OUTPUT_FUNCTIONS = 66;
    const bool goesBothWays = line >= 33 && line <= 35;
    const bool isListed = (line == IGNITION || line == ACCESSORY) && code == 0;
    if (isOutput && !goesBothWays) return "has no pin for an output: those are the lines 33 to 35";
    if (!goesBothWays && !isListed && (line < 23 || line > 27)) {
        return "has no free pin: inputs are the lines 23 to 27 and 33 to 35";
    }
    if (code < (isOutput ? OUTPUT_FUNCTIONS : INPUT_FUNCTIONS)) return {};
    return std::string("has no function: there is no ") + (isOutput ? "output" : "input") +
           " function " + std::to_string(code);
}

// The radio would leave such a line out.
void checkLines(const Personality& personality, Complaints& complaints) {
    constexpr uint32_t INPUT = 1, OUTPUT = 2;
    const SchemaTable* table = personality.schema->find("ioLine");
    if (table == nullptr) return;
    const std::vector<PersonalityRecord>& records = personality.of(*table);
    const auto valueOf = [table](const PersonalityRecord& record, const char* field) {
        return record.fields[*table->find(field)][0];
    };
    const auto isOutput = [&](const PersonalityRecord& record) {
        return valueOf(record, "direction") == OUTPUT;
    };
    for (const PersonalityRecord& record : records) {
        const uint32_t line = valueOf(record, "line"), code = valueOf(record, "function");
        const uint32_t mirror = valueOf(record, "mirror");
        if (line == 0 || (!isOutput(record) && valueOf(record, "direction") != INPUT)) continue;
        std::string fault = faultOfLine(line, isOutput(record), code);
        bool hasMirror = mirror == 0;
        for (const PersonalityRecord& other : records) {
            hasMirror = hasMirror || (isOutput(other) && valueOf(other, "line") == mirror);
            if (&other >= &record) continue;
            if (valueOf(other, "line") == line) {
                fault = "is named twice, first as " + other.name;
            } else if (isOutput(record) && isOutput(other) && code != 0 &&
                       valueOf(other, "function") == code) {
                fault = "has the function of " + other.name + ": make it that one's mirror";
            }
        }
        if (fault.empty() && !hasMirror) fault = "has a mirror that is no output line";
        if (!fault.empty())
            complaints.push_back(record.place + ": line " + std::to_string(line) + " " + fault);
    }
}

void checkRanges(const Personality& personality, Complaints& complaints) {
    constexpr struct {
        const char* table;
        const char* field;
        uint32_t highest;
    } ranges[] = {
        {"channel", "colourCode", 15},  // four bits on the air
        {"trunkBandSignalling", "colourCode", 15},
        {"system", "number", 3},  // the radio keeps the groups of four systems
    };
    for (const auto& range : ranges) {
        const SchemaTable* table = personality.schema->find(range.table);
        const std::optional<size_t> field = table ? table->find(range.field) : std::nullopt;
        if (!field) continue;
        for (const PersonalityRecord& record : personality.of(*table)) {
            const uint32_t value = record.fields[*field][0];
            if (value <= range.highest) continue;
            complaints.push_back(record.place + ": " + range.field + " " + std::to_string(value) +
                                 " isn't one of 0 to " + std::to_string(range.highest));
        }
    }
}

// The radio would take such an entry as fixed, and such a band as one without tones.
void checkTrunking(const Personality& personality, Complaints& complaints) {
    const SchemaTable* selection = personality.schema->find("selection");
    const SchemaTable* band = personality.schema->find("trunkBand");
    const SchemaTable* signalling = personality.schema->find("trunkBandSignalling");
    if (selection == nullptr || band == nullptr || signalling == nullptr) return;
    const auto valueOf = [](const SchemaTable* table, const PersonalityRecord& record,
                            const char* field) { return record.fields[*table->find(field)][0]; };
    for (const PersonalityRecord& entry : personality.of(*selection)) {
        constexpr uint32_t CATEGORY_A = 2, CATEGORY_B = 3, CATEGORIES = 8;
        const uint32_t kind = valueOf(selection, entry, "kind");
        const uint32_t category = valueOf(selection, entry, "category");
        if (kind != CATEGORY_A && kind != CATEGORY_B) continue;
        if (category >= 1 && category <= CATEGORIES) continue;
        complaints.push_back(entry.place + ": category " + std::to_string(category) +
                             " isn't one of 1 to 8");
    }
    for (const PersonalityRecord& record : personality.of(*band)) {
        const uint32_t system = valueOf(band, record, "system");
        const uint32_t number = valueOf(band, record, "signalling");
        const auto isOfBand = [&](const PersonalityRecord& row) {
            return valueOf(signalling, row, "system") == system &&
                   valueOf(signalling, row, "number") == number;
        };
        if (std::ranges::any_of(personality.of(*signalling), isOfBand)) continue;
        complaints.push_back(record.place + ": signalling " + std::to_string(number) +
                             " stands in no row of trunkBandSignalling for this system");
    }
}

void checkLinks(const Personality& personality, Complaints& complaints) {
    for (const SchemaTable& table : personality.schema->tables) {
        const SchemaTable* parent = personality.schema->find(table.parallelTo);
        const std::vector<PersonalityRecord>& records = personality.of(table);
        for (size_t f = 0; f < table.fields.size(); f++) {
            const SchemaField& field = table.fields[f];
            if (field.links.size() != 1) continue;
            const size_t count = personality.of(*personality.schema->find(field.links[0])).size();
            for (size_t r = (parent ? parent : &table)->firstRecord; r < records.size(); r++) {
                for (const uint32_t number : records[r].fields[f]) {
                    if (number < count || number == 0 || number == 0xFFFF) continue;
                    complaints.push_back(records[r].place + ": " + field.name + " names record " +
                                         std::to_string(number) + " of " + field.links[0] +
                                         ", which has only " + std::to_string(count));
                }
            }
        }
    }
}

std::vector<PersonalityRecord>& ownOf(PersonalityTables::Table& table) {
    if (const auto* pattern = std::exchange(table.pattern, nullptr)) table.own = *pattern;
    return table.own;
}

}  // namespace

const std::vector<PersonalityRecord>& PersonalityTables::at(uint32_t id) const {
    const Table& table = byId.at(id);
    return table.pattern != nullptr ? *table.pattern : table.own;
}

std::vector<PersonalityRecord>& PersonalityTables::at(uint32_t id) { return ownOf(byId.at(id)); }
std::vector<PersonalityRecord>& PersonalityTables::operator[](uint32_t id) {
    return ownOf(byId[id]);
}

void Personality::set(uint32_t field, uint32_t record, uint32_t element, uint32_t value) {
    Elements& elements = elementsAt(*this, field, record);
    const FieldShape& shape = schema->find(field)->fields[field & 0xFF].shape;
    if (element >= shape.count) stop(field, "has fewer elements");
    const int64_t number = shape.isSigned ? static_cast<int32_t>(value) : int64_t{value};
    if (!fits(number, shape)) stop(field, "is too narrow for this value");
    if (element >= elements.size()) elements.resize(element + 1);
    elements[element] = value;
}

void Personality::set(uint32_t field, uint32_t record, std::string_view text) {
    Elements& elements = elementsAt(*this, field, record);
    std::string complaint;
    elements = personality_Elements(schema->find(field)->fields[field & 0xFF], text_InQuotes(text),
                                    complaint);
    if (!complaint.empty()) stop(field, complaint.c_str());
    if (!letters_Encode(elements, letters_CodePage(*this))) stop(field, "has other letters");
}

PersonalityRecord personality_NewRecord(const SchemaTable& table, uint32_t number,
                                        const std::string& name, std::string& complaint) {
    PersonalityRecord record{.name = name};
    for (const SchemaField& field : table.fields) {
        std::string word = field.initial;
        if (word == "@") word = field.shape.isText ? text_InQuotes(name) : std::to_string(number);
        if (word.empty() || table.find(word) || field.holdsText) {
            word = field.shape.countSize ? "\"\"" : "0";
        }
        record.fields.push_back(personality_Elements(field, word, complaint));
    }
    for (size_t i = 0; i < table.fields.size(); i++) {
        const auto other = table.find(table.fields[i].initial);
        if (other) record.fields[i] = record.fields[*other];
    }
    return record;
}

void personality_Extend(const SchemaTable& table, std::vector<PersonalityRecord>& records,
                        size_t count) {
    std::string complaint;  // about the schema; the pages have been read with it
    while (records.size() < count) {
        const auto number = static_cast<uint32_t>(records.size());
        records.push_back(personality_NewRecord(table, number, "", complaint));
    }
}

Elements personality_Elements(const SchemaField& field, std::string_view word,
                              std::string& complaint) {
    const FieldShape& shape = field.shape;
    const std::vector<TextItem> items = text_Items(word);
    Elements elements;
    const bool isList = shape.count > 1 || shape.countSize;
    if (shape.isText || shape.isDigits || (isList && items.size() == 1 && items[0].quoted)) {
        const std::string& text = items[0].text;
        const auto codes = shape.isDigits ? digitsOf(text) : letters_Of(text);
        const bool isTooWide = codes && !shape.isText &&
                               std::ranges::any_of(*codes, [](uint32_t c) { return c > 0xFF; });
        if (!codes || isTooWide || items.size() > 1) {
            complaint = field.name + " can't hold " + std::string(word);
            return {};
        }
        elements = *codes;
    } else {
        for (const TextItem& item : items) {
            const auto element = elementOf(field, item, complaint);
            if (!element) return {};
            elements.push_back(*element);
        }
        if (!shape.countSize && elements.size() == 1) elements.resize(shape.count, elements[0]);
    }
    const bool isShort = elements.size() < shape.count && !shape.countSize;
    if (isShort && items[0].quoted) elements.resize(shape.count);
    if (elements.size() > shape.count || elements.size() < (shape.countSize ? 0 : shape.count)) {
        complaint = field.name + " takes " + (shape.countSize ? "up to " : "") +
                    std::to_string(shape.count) +
                    (shape.isText     ? " letters, "
                     : shape.isDigits ? " digits, "
                                      : " values, ") +
                    std::string(word) + " has " + std::to_string(elements.size());
        return {};
    }
    return elements;
}

std::string personality_Word(const SchemaField& field, const Elements& elements) {
    const FieldShape& shape = field.shape;
    if (shape.isDigits) {
        std::string digits;
        for (const uint32_t digit : elements)
            digits += TONE_CODES[std::min<size_t>(digit, TONE_CODES.size() - 1)];
        return '"' + digits + '"';
    }
    if (shape.isText || elements.empty()) return text_InQuotes(personality_Text(elements));
    if (shape.width == 8 && isPaddedText(elements)) {
        const auto end = std::find(elements.begin(), elements.end(), 0);
        return text_InQuotes(personality_Text({elements.begin(), end}));
    }
    const bool isUniform = !shape.countSize && std::count(elements.begin(), elements.end(),
                                                          elements[0]) == std::ssize(elements);
    std::string word = wordOf(field, elements[0]);
    for (size_t i = 1; i < elements.size() && !isUniform; i++) {
        word += ',' + wordOf(field, elements[i]);
    }
    return word;
}

std::string personality_Text(const Elements& characters) { return letters_Text(characters, 0); }

std::string personality_NameWord(const std::string& name) {
    const bool isPlain = !name.empty() && !text_Number(name) && name != "-" &&
                         name.find_first_of(" ,=#:{\"") == std::string::npos;
    return isPlain ? name : text_InQuotes(name);
}

void personality_Check(const Personality& personality, Complaints& complaints) {
    checkKeys(personality, complaints);
    checkLinks(personality, complaints);
    checkFrequencies(personality, complaints);
    checkLines(personality, complaints);
    checkTrunking(personality, complaints);
    checkRanges(personality, complaints);
}
