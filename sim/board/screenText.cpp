#include "sim/board/screenText.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <cctype>
#include <map>
#include <vector>

#include "platform/BaseLibrary/textCodec.h"
#include "sim/board/headChip.h"

namespace {

constexpr int COLUMNS = SCREEN_COLUMNS, ROWS = SCREEN_ROWS;
constexpr char32_t NO_GLYPH = 0;
constexpr char32_t EMPTY_SQUARE = 0x25A1;

using Screen = std::array<uint64_t, COLUMNS>;  // a column's top pixel is its lowest bit
using Cell = std::array<uint32_t, 16>;         // the same

Screen look() {
    Screen screen{};
    for (int x = 0; x < COLUMNS && headChip_ScreenOn(); x++) screen[x] = headChip_Column(x);
    return screen;
}

Cell cellOf(const PwGlyph& glyph) {
    Cell cell{};
    for (int x = 0; x < glyph.width; x++) {
        for (int y = 0; y < glyph.height; y++) {
            if (glyph.rows[y] & GLYPH_LEFTMOST >> x) cell[x] |= 1u << y;
        }
    }
    return cell;
}

struct Place {
    int x;
    int y;
    int width;
    int height;
    bool inverted;
};

uint32_t columnAt(const Screen& screen, const Place& place, int x) {
    const uint64_t column = place.inverted ? ~screen[place.x + x] : screen[place.x + x];
    return static_cast<uint32_t>(column >> place.y) & ((1u << place.height) - 1);
}

Cell cellAt(const Screen& screen, const Place& place) {
    Cell cell{};
    for (int x = 0; x < place.width; x++) cell[x] = columnAt(screen, place, x);
    return cell;
}

// Of the first columns, by which most cells show at once that they hold no glyph.
uint16_t beginning(uint32_t a, uint32_t b, uint32_t c) {
    return static_cast<uint16_t>(((a * 31 + b) * 31 + c) * 0x9E3779B1u >> 16);
}

struct Alphabet {
    std::map<Cell, char32_t> codes;
    std::bitset<1 << 16> beginnings;

    void add(Typeface typeface, char32_t code) {
        const Cell cell = cellOf(font_Glyph(typeface, code));
        codes.emplace(cell, code);
        beginnings.set(beginning(cell[0], cell[1], cell[2]));
    }
};

// Of equal glyphs the lowest code, but for those that a typeface lacks.
const Alphabet& alphabetOf(Typeface typeface) {
    static Alphabet alphabets[std::size(TYPEFACES)];
    Alphabet& alphabet = alphabets[typeface];
    if (alphabet.codes.empty()) {
        alphabet.add(typeface, EMPTY_SQUARE);
        for (const char32_t code : font_Codes()) alphabet.add(typeface, code);
    }
    return alphabet;
}

char32_t characterAt(const Screen& screen, const Place& place, const Alphabet& alphabet) {
    const uint16_t begins = beginning(columnAt(screen, place, 0), columnAt(screen, place, 1),
                                      columnAt(screen, place, 2));
    if (!alphabet.beginnings[begins]) return NO_GLYPH;
    const Cell cell = cellAt(screen, place);
    if (cell == Cell{}) return ' ';
    const auto found = alphabet.codes.find(cell);
    return found != alphabet.codes.end() ? found->second : NO_GLYPH;
}

struct Run : Place {  // characters side by side, with single blanks between them
    std::u32string codes;
};

bool isLetterOrDigit(char32_t code) {
    if (code < 0x80) return isalnum(static_cast<int>(code));
    return code >= 0xC0 && code < 0x2000 &&
           std::u32string_view(U"×÷ˆˇ˘˙˛˜˝").find(code) == std::u32string_view::npos;
}

// Follows the cells from one place to the right edge.
void addRuns(const Screen& screen, Place place, const Alphabet& alphabet, std::vector<Run>& runs) {
    const int left = place.x;
    char32_t cells[COLUMNS];  // no string: a picture has thousands of such rows
    size_t count = 0;
    for (; place.x + place.width <= COLUMNS; place.x += place.width) {
        cells[count++] = characterAt(screen, place, alphabet);
    }
    const auto isInk = [&](size_t i) { return i < count && cells[i] > ' '; };
    for (size_t begin = 0, end; begin < count; begin = end + 1) {
        end = begin;
        if (!isInk(begin)) continue;
        while (isInk(end) || (end < count && cells[end] == ' ' && isInk(end + 1))) end++;
        Run run{place, {cells + begin, end - begin}};
        run.x = left + static_cast<int>(begin) * place.width;
        run.width *= static_cast<int>(run.codes.size());
        if (std::ranges::any_of(run.codes, isLetterOrDigit)) runs.push_back(run);
    }
}

std::vector<Run> allRuns(const Screen& screen) {
    std::vector<Run> runs;
    for (const Typeface typeface : TYPEFACES) {
        const PwGlyph size = font_Glyph(typeface, ' ');
        for (const bool inverted : {false, true}) {
            for (int y = 0; y + size.height <= ROWS; y++) {
                for (int x = 0; x < size.width; x++) {
                    addRuns(screen, {x, y, size.width, size.height, inverted}, alphabetOf(typeface),
                            runs);
                }
            }
        }
    }
    return runs;
}

int sharedRows(const Place& a, const Place& b) {
    return std::min(a.y + a.height, b.y + b.height) - std::max(a.y, b.y);
}

bool overlap(const Place& a, const Place& b) {
    return sharedRows(a, b) > 0 && a.x < b.x + b.width && b.x < a.x + a.width;
}

// Of those that overlap, the one that covers most.
std::vector<Run> winners(std::vector<Run> runs) {
    std::ranges::stable_sort(runs, std::greater{},
                             [](const Run& run) { return run.width * run.height; });
    std::vector<Run> kept;
    for (const Run& run : runs) {
        if (std::ranges::none_of(kept, [&](const Run& other) { return overlap(run, other); })) {
            kept.push_back(run);
        }
    }
    return kept;
}

std::string textOf(const Run& run) {
    char text[3 * COLUMNS / 5 + 1];
    baseLib_UcsEncode({text, sizeof text}, nullptr, TEXT_CODEC_UTF8, run.codes);
    return run.inverted ? std::string("[") + text + "]" : text;
}

std::string read(const Screen& screen) {
    std::vector<Run> runs = winners(allRuns(screen));
    std::ranges::stable_sort(runs, {}, [](const Run& run) { return 2 * run.y + run.height; });
    std::string text;
    for (auto first = runs.begin(); first != runs.end();) {
        const auto end = std::find_if(first, runs.end(), [&](const Run& run) {
            return 2 * sharedRows(*first, run) <= std::min(first->height, run.height);
        });
        std::ranges::sort(first, end, {}, &Run::x);
        for (; first != end; ++first) text += textOf(*first) + (first + 1 != end ? "  " : "\n");
    }
    return text;
}

}  // namespace

std::string screenText_Read() {
    static Screen lastSeen;  // most who ask find the same picture as before
    static std::string lastRead;
    const Screen screen = look();
    if (screen != lastSeen) lastRead = read(screen);
    lastSeen = screen;
    return lastRead;
}

bool screenText_Shows(const PwGlyph& symbol) {
    const Screen screen = look();
    const Cell wanted = cellOf(symbol);
    for (int y = 0; y + symbol.height <= ROWS; y++) {
        for (int x = 0; x + symbol.width <= COLUMNS; x++) {
            for (const bool inverted : {false, true}) {
                if (cellAt(screen, {x, y, symbol.width, symbol.height, inverted}) == wanted)
                    return true;
            }
        }
    }
    return false;
}
