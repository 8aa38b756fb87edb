#include "service/testmode/grammar.h"

#include <gtest/gtest.h>

#include "pers/core/testEntry.h"

namespace {

// The parameters as the console lists them for a command that isn't there; "no": they don't fit.
std::string parse(const char* grammar, const std::string& line) {
    constexpr size_t INTRODUCTION = sizeof "Command Not Implemented; Parameters: " - 1;
    TestCommandBlock command{};
    TestCommandResult result;
    if (!cmdText_ParseParameters(grammar, line.c_str(), &command.parameters)) return "no";
    sysman_ListParameters(command, result);
    return sidata_GetText(result.values) + INTRODUCTION;
}

}  // namespace

TEST(Grammar, TakesTheFirstFormThatFitsTheWholeLine) {
    const struct {
        const char* grammar;
        const char* line;
        const char* parameters;
    } rows[] = {
        {"-", "", "<none>"},
        {"-", " \t ", "<none>"},
        {"-", " 5", "no"},
        {"- | n | 2xn", " 5 -6", "5 -6 "},
        {"- | n | 2xn", " 5 6 7", "no"},
        {"- | n", " ", "<none>"},
        {"[0..2]", " 0x2", "2 "},
        {"[0..2]", " 0x", "no"},
        {"[0..2]", " 3", "no"},
        {"[0..2]", "  ", "no"},
        {"[0..2]", " 1x", "no"},
        {"n", " 0xFFFFFFFF", "-1 "},
        {"n", " -2147483648", "-2147483648 "},
        {"n", " 2147483648", "no"},
        {"2x[50..60] [0..1] | [50..99]", " 50 60 1", "50 60 1 "},
        {"2x[50..60] [0..1] | [50..99]", " 99", "99 "},
        {"f", " 2", "no"},
        {"{TAP} {STREAM} | {TAP}", " r9 H", "10 7 "},
        {"{TAP} {STREAM} | {TAP}", " DR2", "37 "},
        {"{TAP}", " R", "no"},
        {"bytes 2..3", " 0aFF", "10 255 "},
        {"bytes 2..3", " 0aF", "no"},
        {"bytes 2..3", " 0a", "no"},
        {"bytes 2..3", " 0a0b0c0d", "no"},
        {"text c0 0..3", "", ""},
        {"text c0 0..3", " aB3 ", "aB3"},
        {"text c0 0..3", " aB34", "no"},
        {"text c2 1..9", " 1G", "no"},
        {"text c3 1..9", " rS-C", "rS-C"},
        {"text c4 1..9", " a b  c", "a b  c"},
        {"text c5 1..9", " a_.~", "a_.~"},
        {"num 0..1 + words 0..2", " 1 00fF0001", "sidata_FLAVOUR_INT_16S_WITH_PREFIX"},
        {"num 0..1 + words 0..2", " 1 00f", "no"},
        {"num 0..1 + words 1..2", " 1", "no"},
        {"num 0..1 + words 0..2", " 2 0001", "no"},
        {"num 1..9, num 2..9, text 0..2", " 1 2", "sidata_FLAVOUR_STRING_WITH_TWO_INT_16S"},
        {"num 1..9, num 2..9, text 0..2", " 1 2 abc", "no"},
        {"num 1..9, num 2..9, text 0..2", " 1 1 ab", "no"},
        {"line", " a\tb", "sidata_FLAVOUR_COMMAND_LINE"},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(parse(row.grammar, row.line), row.parameters) << row.grammar << row.line;
    }
    std::string words;
    for (int i = 0; i < 64; i++) words += " x";
    EXPECT_NE(parse("line", words), "no");
    EXPECT_EQ(parse("line", words + " x"), "no");
}

TEST(Grammar, KeepsWhatWasTyped) {
    SidataContainer parameters;
    ASSERT_TRUE(cmdText_ParseParameters("num 0..9 + words 0..32", " 7 00ff1234", &parameters));
    EXPECT_EQ(sidata_Int16Prefix(parameters), 7);
    ASSERT_EQ(sidata_Int16Count(parameters), 2u);
    EXPECT_EQ(sidata_GetInt16(parameters, 1), 0x1234);
    ASSERT_TRUE(
        cmdText_ParseParameters("num 0..99, num 0..99, text 0..120", " 20 30 1A-", &parameters));
    EXPECT_EQ(sidata_FirstInt16(parameters), 20);
    EXPECT_EQ(sidata_SecondInt16(parameters), 30);
    EXPECT_STREQ(sidata_ShortString(parameters), "1A-");
}
