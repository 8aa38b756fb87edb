// The builder: names the fields of the schema for the firmware, and checks pages against it.
#include <algorithm>
#include <cstdio>
#include <fstream>
#include <map>

#include "personality/image.h"
#include "personality/pages.h"

namespace {

constexpr char usage[] =
    "builder fields SCHEMA DIRECTORY  writes the headers that name all fields for the firmware\n"
    "builder check SCHEMA PAGES       says what keeps the pages from becoming databases\n";

// An equal file stays as it is, so nothing is compiled anew for it.
bool write(const std::string& path, const std::string& content) {
    std::ifstream old(path, std::ios::binary);
    if (old && std::string(std::istreambuf_iterator<char>(old), {}) == content) return true;
    std::ofstream file(path, std::ios::binary);
    file << content;
    file.close();
    if (!file) fprintf(stderr, "%s can't be written\n", path.c_str());
    return file.good();
}

int writeFields(char** arguments) {
    Complaints complaints;
    const Schema schema = schema_Read(arguments[0], complaints);
    for (const std::string& complaint : complaints) fprintf(stderr, "%s\n", complaint.c_str());
    if (!complaints.empty()) return 1;
    std::map<std::string, std::string> headers{
        {"storage/config/paramShapes", schema_Shapes(schema)}};
    std::string parts;
    for (const SchemaTable& table : schema.tables) {
        if (table.name.empty()) continue;
        std::string& header = headers["settings/" + table.part];
        if (!header.empty()) continue;
        header = schema_Header(schema, table.part);
        parts += "#include \"settings/" + table.part + ".h\"\n";
    }
    headers["storage/config/paramFields"] =
        "// All settings by name, for tests and tools that read many.\n#pragma once\n" + parts;
    return std::all_of(headers.begin(), headers.end(),
                       [&](const auto& header) {
                           return write(std::string(arguments[1]) + "/" + header.first + ".h",
                                        header.second);
                       })
               ? 0
               : 1;
}

int checkPages(char** arguments) {
    Complaints complaints;
    const Personality personality = pages_Read(arguments[0], arguments[1], complaints);
    for (uint8_t database = 0; complaints.empty() && database < 4; database++) {
        image_Pack(personality, database, complaints);
    }
    for (const std::string& complaint : complaints) fprintf(stderr, "%s\n", complaint.c_str());
    return complaints.empty() ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
    const std::string command = argc > 1 ? argv[1] : "";
    if (command == "fields" && argc == 4) return writeFields(argv + 2);
    if (command == "check" && argc == 4) return checkPages(argv + 2);
    fputs(usage, stderr);
    return 2;
}
