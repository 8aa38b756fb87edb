#include "service/testmode/grammar.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "platform/BaseLibrary/numbers.h"
#include "service/testmode/keywords.h"

namespace {

enum TextClass : unsigned {
    TEXT_ALPHANUMERIC,
    TEXT_LETTERS,
    TEXT_HEXADECIMAL,
    TEXT_SIGNALS,  // R, S, C and -
    TEXT_ANY,      // to the end of the line
    TEXT_NAME,     // letters, digits and _ . ~
};

// Each of the readers takes what it wants from the start of the line, and moves on behind it.

bool isEnd(char c) { return c == 0 || c == ' '; }
void skipBlanks(const char*& line) { line += strspn(line, " "); }

std::string_view takeWord(const char*& line) {
    skipBlanks(line);
    const std::string_view word(line, strcspn(line, " "));
    line += word.size();
    return word;
}

bool takeNumber(const char*& line, int base, int64_t lowest, int64_t highest, int64_t* value) {
    char* end;
    errno = 0;
    *value = strtoll(line, &end, base);
    if (end == line || !isEnd(*end) || errno == ERANGE) return false;
    line = end;
    return lowest <= *value && *value <= highest;
}

bool takeDecimal(const char*& line, unsigned lowest, unsigned highest, uint16_t* value) {
    int64_t number;
    if (!takeNumber(line, 10, lowest, highest, &number)) return false;
    *value = static_cast<uint16_t>(number);
    return true;
}

// Hexadecimal ones fill the 32 bits.
bool takeAnyNumber(const char*& line, int32_t* value) {
    int64_t number;
    const char* start = line;
    if (!takeNumber(line, 10, INT32_MIN, INT32_MAX, &number)) {
        line = start;
        skipBlanks(line);
        const bool isHex = line[0] == '0' && tolower(line[1]) == 'x' && baseLib_IsHexChar(line[2]);
        if (!isHex || !takeNumber(line, 16, 0, UINT32_MAX, &number)) return false;
    }
    *value = static_cast<int32_t>(number);
    return true;
}

bool takeKeyword(const char*& line, std::string_view list, int32_t* value) {
    const std::span<const Keyword> keywords = cmdText_Keywords(list);
    if (keywords.empty()) sysErr_FatalStop();
    const std::string_view word = takeWord(line);
    for (const Keyword& keyword : keywords) {
        const bool isSame =
            std::equal(word.begin(), word.end(), keyword.text.begin(), keyword.text.end(),
                       [](char a, char b) { return toupper(uint8_t(a)) == toupper(uint8_t(b)); });
        if (!isSame) continue;
        *value = keyword.value;
        return true;
    }
    return false;
}

// --- The forms. What they leave of the line has to be blank.

bool takeBytes(const char*& line, unsigned fewest, unsigned most, SidataContainer* out) {
    sidata_Init(*out, sidata_FLAVOUR_INT_8U);
    skipBlanks(line);
    for (uint32_t byte; sidata_ByteCount(*out) < most && baseLib_IsHexChar(*line); line += 2) {
        if (!baseLib_ParseHex(2, line, &byte)) return false;
        sidata_AppendByteOrStop(*out, static_cast<uint8_t>(byte));
    }
    return sidata_ByteCount(*out) >= fewest;
}

bool belongsTo(TextClass textClass, char character) {
    const uint8_t c = static_cast<uint8_t>(character);
    switch (textClass) {
        case TEXT_ALPHANUMERIC:
            return isalnum(c);
        case TEXT_LETTERS:
            return isalpha(c);
        case TEXT_HEXADECIMAL:
            return isxdigit(c);
        case TEXT_SIGNALS:
            return strchr("RSCrsc-", c);
        case TEXT_ANY:
            return true;
        case TEXT_NAME:
            return isalnum(c) || strchr("_.~", c);
    }
    sysErr_FatalStop(textClass);
}

bool takeText(const char*& line, TextClass textClass, unsigned shortest, unsigned longest,
              SidataContainer* out) {
    sidata_Init(*out, sidata_FLAVOUR_STRING);
    skipBlanks(line);
    const size_t length = textClass == TEXT_ANY ? strlen(line) : strcspn(line, " ");
    if (length < shortest || length > longest) return false;
    for (const char* end = line + length; line < end; line++) {
        if (!belongsTo(textClass, *line)) return false;
        sidata_AppendChar(*out, *line);
    }
    return true;
}

bool takeWords(const char*& line, const unsigned (&limits)[6], SidataContainer* out) {
    sidata_Init(*out, sidata_FLAVOUR_INT_16S_WITH_PREFIX);
    uint16_t prefix;
    if (!takeDecimal(line, limits[0], limits[1], &prefix)) return false;
    sidata_SetInt16Prefix(*out, prefix);
    skipBlanks(line);
    for (uint32_t word; sidata_Int16Count(*out) < limits[3] && baseLib_IsHexChar(*line);
         line += 4) {
        if (!baseLib_ParseHex(4, line, &word)) return false;
        sidata_AppendInt16(*out, static_cast<uint16_t>(word));
    }
    return sidata_Int16Count(*out) >= limits[2];
}

bool takeNumbersAndWord(const char*& line, const unsigned (&limits)[6], SidataContainer* out) {
    sidata_Init(*out, sidata_FLAVOUR_STRING_WITH_TWO_INT_16S);
    uint16_t first, second;
    if (!takeDecimal(line, limits[0], limits[1], &first)) return false;
    if (!takeDecimal(line, limits[2], limits[3], &second)) return false;
    const std::string_view word = takeWord(line);
    if (word.size() < limits[4] || word.size() > limits[5]) return false;
    sidata_SetFirstInt16(*out, first);
    sidata_SetSecondInt16(*out, second);
    sidata_SetShortString(*out, word.data(), word.size());
    return true;
}

// One number as an item of the grammar wants it.
bool takeItem(const char*& line, std::string_view item, int32_t* value) {
    int32_t lowest = INT32_MIN;
    int32_t highest = INT32_MAX;
    if (item.starts_with('{')) return takeKeyword(line, item.substr(1, item.size() - 2), value);
    if (item == "f") {
        lowest = 0;
        highest = 1;
    } else if (item != "n" && sscanf(item.data(), "[%d..%d]", &lowest, &highest) != 2) {
        sysErr_FatalStop(static_cast<uint8_t>(item[0]));
    }
    return takeAnyNumber(line, value) && lowest <= *value && *value <= highest;
}

bool takeItems(const char*& line, const char* form, SidataContainer* out) {
    sidata_Init(*out, sidata_FLAVOUR_INT_32S);
    while (true) {
        form += strspn(form, " ");
        if (*form == 0 || *form == '|') return true;
        unsigned count = 1;
        int prefix = 0;
        if (sscanf(form, "%ux%n", &count, &prefix) < 1 || prefix == 0) count = 1;
        form += prefix;
        const std::string_view item(form, strcspn(form, " "));
        for (; count > 0; count--) {
            int32_t value;
            if (!takeItem(line, item, &value)) return false;
            sidata_AppendSigned(*out, value);
        }
        form += item.size();
    }
}

bool takeForm(const char*& line, const char* form, SidataContainer* out) {
    unsigned limits[6];
    auto& [a, b, c, d, e, f] = limits;
    unsigned textClass;
    if (*form == '-') {
        sidata_Init(*out, sidata_FLAVOUR_NONE);
        return true;
    }
    if (strncmp(form, "line", 4) == 0) {
        const char* words = line;
        line += strlen(line);
        return sidata_SetCommandLine(words, *out);
    }
    if (sscanf(form, "bytes %u..%u", &a, &b) == 2) return takeBytes(line, a, b, out);
    if (sscanf(form, "text c%u %u..%u", &textClass, &a, &b) == 3) {
        return takeText(line, static_cast<TextClass>(textClass), a, b, out);
    }
    if (sscanf(form, "num %u..%u + words %u..%u", &a, &b, &c, &d) == 4) {
        return takeWords(line, limits, out);
    }
    if (sscanf(form, "num %u..%u, num %u..%u, text %u..%u", &a, &b, &c, &d, &e, &f) == 6) {
        return takeNumbersAndWord(line, limits, out);
    }
    return takeItems(line, form, out);
}

bool isBlank(const char* line) {
    return std::all_of(line, line + strlen(line), [](char c) { return uint8_t(c) <= ' '; });
}

}  // namespace

bool cmdText_ParseParameters(const char* grammar, const char* line, SidataContainer* parameters) {
    for (const char* form = grammar; form; form = strchr(form, '|')) {
        form += strspn(form, "| ");
        const char* rest = line;
        if (takeForm(rest, form, parameters) && isBlank(rest)) return true;
    }
    sidata_Init(*parameters, sidata_FLAVOUR_NOT_SET);
    return false;
}
