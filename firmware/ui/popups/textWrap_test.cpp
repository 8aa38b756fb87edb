#include "ui/popups/textWrap.h"

#include <gtest/gtest.h>

TEST(TextWrap, GivesUpBreaksBeforeWordsAndWordsBeforeText) {
    const struct {
        const char* text;
        int characters;  // a line
        const char* lines;
    } cases[] = {
        {"", 8, ""},
        {"Channel busy", 12, "Channel busy|"},
        {"Channel   busy", 7, "Channel|busy|"},
        {"Talk-around on", 9, "Talk-|around on|"},
        {"One\n\nTwo", 8, "One| |Two|"},
        {"a\nb\nc\nd", 3, "a b|c d|"},
        {"No Northgate", 5, "No No|rthga|te|"},
        {"Київ-Пасажирський", 12, "Київ-|Пасажирський|"},
        {"abcde", 0, "a|b|c|..."},
        {"ab\xFF"
         "cd",
         8, "ab|"},
    };
    for (const auto& row : cases) {
        char lines[3][POPUP_LINE_SIZE];
        const WrappedText wrapped =
            text_WrapLines(row.text, FONT_TEXT, FONT_TEXT, 6 * row.characters, lines);
        std::string all;
        for (size_t i = 0; i < wrapped.lines; i++) all += std::string(lines[i]) + "|";
        EXPECT_EQ(all + (wrapped.complete ? "" : "..."), row.lines);
    }
    char line[1][POPUP_LINE_SIZE];
    EXPECT_EQ(text_WrapLines("Simplex", FONT_LARGE, FONT_TEXT, 70, line).font, FONT_LARGE);
    EXPECT_EQ(text_WrapLines("Repeater", FONT_LARGE, FONT_TEXT, 70, line).font, FONT_TEXT);
    text_WrapLines(std::string(100, 'x').c_str(), FONT_TEXT, FONT_TEXT, 1000, line);
    EXPECT_EQ(strlen(line[0]), POPUP_LINE_SIZE - 1);
}

TEST(TextWrap, KeepsTheWordsOfABeginning) {
    char lines[2][POPUP_LINE_SIZE];
    const auto start = [&](const char* text) {
        const WrappedText wrapped = text_WrapStart(text, FONT_TEXT, 6 * 8, lines);
        return std::string(lines[0]) + "|" + lines[1] + (wrapped.complete ? "" : "...");
    };
    EXPECT_EQ(start("North gate"), "North|gate");
    EXPECT_EQ(start("North gate is open"), "North|gate is...");
    EXPECT_EQ(start("Northwestern gate"), "Northwes|tern...");
    EXPECT_EQ(start("At Northwestern gate"), "At|Northwes...");
}
