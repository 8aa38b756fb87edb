// The builder: turns the pages of a personality into what the firmware and the radio take.
#include <cstdio>
#include <fstream>

#include "personality/schema.h"

namespace {

// An equal file stays as it is, so nothing is compiled anew for it.
bool write(const std::string& path, const std::string& content) {
    std::ifstream old(path, std::ios::binary);
    if (old && std::string(std::istreambuf_iterator<char>(old), {}) == content) return true;
    std::ofstream file(path, std::ios::binary);
    file << content;
    return file.good();
}

}  // namespace

int main(int argc, char** argv) {
    Complaints complaints;
    const Schema schema = schema_Read(argv[1], complaints);
    for (const std::string& complaint : complaints) fprintf(stderr, "%s\n", complaint.c_str());
    return complaints.empty() && argc == 3 && write(argv[2], schema_Header(schema)) ? 0 : 1;
}
