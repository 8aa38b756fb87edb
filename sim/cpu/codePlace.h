// Function and source line of addresses in this program, for people.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

struct CodePlace {
    std::string function;  // empty: not in this program
    std::string line;      // "folder/file.cpp:12"
};
std::vector<CodePlace> codePlace_Find(const std::vector<uint32_t>& addresses);
