#include "personality/letters.h"

#include <algorithm>

#include "firmware/platform/BaseLibrary/codePages.h"

namespace {

constexpr uint32_t BYTE = 0xFF;

}  // namespace

unsigned letters_CodePage(const Personality& personality) {
    const SchemaTable* radio = personality.schema->find("radio");
    const std::optional<size_t> language = radio ? radio->find("language") : std::nullopt;
    if (!language || personality.of(*radio).empty()) return 0;
    return codePage_OfLanguage(personality_Text(personality.of(*radio)[0].fields[*language]));
}

void letters_EncodeAll(Personality& personality, Complaints& complaints) {
    const unsigned codePage = letters_CodePage(personality);
    for (const SchemaTable& table : personality.schema->tables) {
        for (size_t f = 0; f < table.fields.size(); f++) {
            if (!table.fields[f].shape.isText) continue;
            for (PersonalityRecord& record : personality.of(table)) {
                if (letters_Encode(record.fields[f], codePage)) continue;
                complaints.push_back(record.place + ": " + table.fields[f].name +
                                     " has letters that the radio's language lacks: "
                                     "Cyrillic ones need ru or bg, Polish ones pl");
            }
        }
    }
}

std::optional<Elements> letters_Of(const std::string& text) {
    Elements characters;
    for (size_t i = 0; i < text.size();) {
        const auto first = static_cast<uint8_t>(text[i++]);
        const int more = first < 0x80 ? 0 : first >> 5 == 6 ? 1 : first >> 4 == 14 ? 2 : -1;
        if (more < 0 || i + more > text.size()) return {};
        uint32_t character = more == 0 ? first : first & (0x3Fu >> more);
        for (int k = 0; k < more; k++) {
            character = character << 6 | (static_cast<uint8_t>(text[i++]) & 0x3Fu);
        }
        characters.push_back(character);
    }
    return characters;
}

// What is a byte already may have been meant as one.
bool letters_Encode(Elements& characters, unsigned codePage) {
    for (uint32_t& character : characters) {
        if (character <= BYTE) continue;
        const char16_t* const page = codePages[codePage];
        const char16_t* const end = page + BYTE - CODE_PAGE_START + 1;
        const char16_t* const found = std::find(page, end, character);
        if (found == end) return false;
        character = static_cast<uint32_t>(found - page) + CODE_PAGE_START;
    }
    return true;
}

std::string letters_Text(const Elements& bytes, unsigned codePage) {
    std::string text;
    for (uint32_t c : bytes) {
        const bool isByte = c > CODE_PAGE_START && c <= BYTE;
        const char16_t letter = isByte ? codePages[codePage][c - CODE_PAGE_START] : u'\0';
        if (letter != 0) c = letter;
        if (c >= 0x800) text += static_cast<char>(0xE0 | c >> 12);
        if (c >= 0x800) text += static_cast<char>(0x80 | (c >> 6 & 0x3F));
        if (c >= 0x80 && c < 0x800) text += static_cast<char>(0xC0 | c >> 6);
        text += static_cast<char>(c < 0x80 ? c : 0x80 | (c & 0x3F));
    }
    return text;
}
