// The form that all pages of a personality share: a line is a row of words, `#` begins a comment,
// quotes hold blanks together, two in a row inside them are one of the text, and a line that ends
// with a comma goes on in the next.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What is wrong with the pages, one sentence each, in the order of the lines.
using Complaints = std::vector<std::string>;

struct TextSpan {  // from one byte of the file to another
    size_t begin;
    size_t end;
};

struct TextLine {
    std::string place;  // "channels:27"
    bool indented;
    std::vector<std::string> words;  // with their quotes
    std::vector<TextSpan> spans;     // where they stand
    std::string comment;
};

struct TextItem {
    std::string text;
    bool quoted;
};

// Empty lines are kept: they end a table.
std::vector<TextLine> text_Read(const std::string& path, Complaints& complaints);

// The parts of a word between commas, without their quotes.
std::vector<TextItem> text_Items(std::string_view word);
// The word that has this text as its only part.
std::string text_InQuotes(std::string_view text);

// 17, -5, 0x3B28, 440.1M, 12.5k
std::optional<int64_t> text_Number(std::string_view word);

// "; did you mean Repeater?" for the candidate that is nearest to the word, else nothing.
std::string text_DidYouMean(const std::string& word, const std::vector<std::string>& candidates);
