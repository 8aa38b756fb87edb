#include "personality/text.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <fstream>
#include <numeric>
#include <utility>

namespace {

constexpr char BYTE_ORDER_MARK[] = "\xEF\xBB\xBF";  // some editors put it before UTF-8

// Adds the words of one line of the file, which begins at the given byte, to those before it; false
// when a quote is left open.
bool split(const std::string& text, size_t begin, TextLine& line) {
    std::string word;
    bool quoted = false;
    const auto end = [&](size_t i) {
        if (word.empty()) return;
        line.spans.push_back({begin + i - word.size(), begin + i});
        line.words.push_back(std::exchange(word, {}));
    };
    for (size_t i = 0; i < text.size(); i++) {
        const char c = text[i];
        if (c == '"') quoted = !quoted;
        if (!quoted && word.empty() && c == '#') {
            const size_t start = text.find_first_not_of(' ', i + 1);
            if (start != std::string::npos) line.comment = text.substr(start);
            break;
        }
        if (quoted || !isspace(static_cast<unsigned char>(c))) {
            word += c;
        } else {
            end(i);
        }
    }
    end(text.size());
    return !quoted;
}

size_t distance(std::string_view a, std::string_view b) {
    std::vector<size_t> row(b.size() + 1);
    std::iota(row.begin(), row.end(), 0);
    for (size_t i = 0; i < a.size(); i++) {
        size_t diagonal = std::exchange(row[0], i + 1);
        for (size_t j = 0; j < b.size(); j++) {
            const size_t change = diagonal + (tolower(a[i]) != tolower(b[j]));
            diagonal = row[j + 1];
            row[j + 1] = std::min({change, diagonal + 1, row[j] + 1});
        }
    }
    return row.back();
}

}  // namespace

std::vector<TextLine> text_Read(const std::string& path, Complaints& complaints) {
    std::vector<TextLine> lines;
    std::ifstream file(path);
    if (!file) complaints.push_back(path + ": cannot be read");
    const std::string page = path.substr(path.rfind('/') + 1);
    std::string text;
    bool goesOn = false;
    size_t begin = 0;
    for (unsigned number = 1; std::getline(file, text); number++) {
        if (number == 1 && text.starts_with(BYTE_ORDER_MARK)) {
            begin = strlen(BYTE_ORDER_MARK);
            text.erase(0, begin);
        }
        const std::string place = page + ":" + std::to_string(number);
        if (!goesOn) lines.push_back({place, text.starts_with(' '), {}, {}, {}});
        TextLine& line = lines.back();
        const size_t before = line.words.size();
        if (!split(text, begin, line)) complaints.push_back(place + ": a quote is missing");
        if (goesOn && line.words.size() > before) {  // the comma joins the two words around it
            line.words[before - 1] += line.words[before];
            line.words.erase(line.words.begin() + before);
            line.spans[before - 1].end = line.spans[before].end;
            line.spans.erase(line.spans.begin() + before);
        }
        begin += text.size() + 1;
        goesOn = !line.words.empty() && line.words.back().ends_with(',');
    }
    return lines;
}

std::vector<TextItem> text_Items(std::string_view word) {
    std::vector<TextItem> items(1);
    bool quoted = false;
    for (size_t i = 0; i < word.size(); i++) {
        const bool isDoubled = quoted && word.substr(i).starts_with("\"\"");
        if (word[i] == '"' && !isDoubled) {
            quoted = !quoted;
            items.back().quoted = true;
        } else if (word[i] == ',' && !quoted) {
            items.emplace_back();
        } else {
            items.back().text += word[i];
        }
        if (isDoubled) i++;
    }
    return items;
}

std::string text_InQuotes(std::string_view text) {
    std::string word = "\"";
    for (const char c : text) word += c == '"' ? "\"\"" : std::string(1, c);
    return word + '"';
}

std::optional<int64_t> text_Number(std::string_view word) {
    const bool negative = word.starts_with('-');
    if (negative) word.remove_prefix(1);
    const int base = word.starts_with("0x") ? 16 : 10;
    if (base == 16) word.remove_prefix(2);
    int64_t unit = 1;
    if (base == 10 && word.ends_with('M')) unit = 1'000'000;
    if (base == 10 && word.ends_with('k')) unit = 1'000;
    if (unit > 1) word.remove_suffix(1);

    uint32_t whole = 0;
    auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), whole, base);
    if (error != std::errc()) return {};
    int64_t value = whole * unit;
    word.remove_prefix(end - word.data());
    if (unit > 1 && word.starts_with('.') && word.size() > 1) {
        word.remove_prefix(1);
        while (!word.empty() && isdigit(static_cast<unsigned char>(word[0]))) {
            if (unit % 10) return {};  // finer than 1
            unit /= 10;
            value += (word[0] - '0') * unit;
            word.remove_prefix(1);
        }
    }
    if (!word.empty()) return {};
    return negative ? -value : value;
}

std::string text_DidYouMean(const std::string& word, const std::vector<std::string>& candidates) {
    const std::string* nearest = nullptr;
    size_t least = std::max<size_t>(2, word.size() / 3) + 1;
    for (const std::string& candidate : candidates) {
        const size_t d = distance(word, candidate);
        if (d < least && d < candidate.size()) least = d, nearest = &candidate;
    }
    return nearest ? "; did you mean " + *nearest + "?" : "";
}
