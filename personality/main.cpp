// The builder: turns the pages of a personality into what the firmware and the radio take.
#include <cstdio>
#include <fstream>

#include "personality/image.h"
#include "personality/pages.h"

namespace {

constexpr char usage[] =
    "builder fields SCHEMA HEADER     writes the names of all fields for the firmware\n"
    "builder images SCHEMA PAGES DIR [NUMBER]\n"
    "                                 writes the databases of that radio: DIR/database0 to 3\n";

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
    return complaints.empty() && write(arguments[1], schema_Header(schema)) ? 0 : 1;
}

int writeImages(char** arguments, unsigned radio) {
    Complaints complaints;
    const Personality personality = pages_Read(arguments[0], arguments[1], complaints, radio);
    std::string images[4];
    for (uint8_t database = 0; complaints.empty() && database < 4; database++) {
        const std::vector<uint8_t> image = image_Pack(personality, database, complaints);
        images[database].assign(image.begin(), image.end());
    }
    for (const std::string& complaint : complaints) fprintf(stderr, "%s\n", complaint.c_str());
    bool good = complaints.empty();
    for (int database = 0; good && database < 4; database++) {
        good = write(arguments[2] + ("/database" + std::to_string(database)), images[database]);
    }
    return good ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
    const std::string command = argc > 1 ? argv[1] : "";
    if (command == "fields" && argc == 4) return writeFields(argv + 2);
    if (command == "images" && (argc == 5 || argc == 6)) {
        const auto radio = text_Number(argc == 6 ? argv[5] : "1").value_or(0);
        if (radio > 0) return writeImages(argv + 2, static_cast<unsigned>(radio));
    }
    fputs(usage, stderr);
    return 2;
}
