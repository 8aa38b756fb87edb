#include "personality/defaultPages.h"

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <utility>

#include "personality/image.h"
#include "personality/packed.h"
#include "personality/pagePlaces.h"
#include "personality/pages.h"

namespace {

constinit struct {
    std::vector<std::unique_ptr<const Personality>> kept;  // of radio 1 and the following ones
} self{};

struct Reader {
    pid_t process;
    int file;
};

// All that reading leaves in the heap would be in that of each radio.
Reader readApart(unsigned radio) {
    const int file = memfd_create("pages", MFD_CLOEXEC);
    const pid_t process = _Fork();
    if (process == 0) {
        const std::string bytes = packed_Write(pages_Default(radio));
        const bool isWritten =
            write(file, bytes.data(), bytes.size()) == static_cast<ssize_t>(bytes.size());
        _exit(isWritten ? EXIT_SUCCESS : EXIT_FAILURE);
    }
    return {process, file};
}

std::span<char> fetch(const Reader& reader) {
    int status;
    if (waitpid(reader.process, &status, 0) != reader.process || status != 0) abort();
    const auto size = static_cast<size_t>(lseek(reader.file, 0, SEEK_END));
    void* bytes = mmap(nullptr, size, PROT_READ, MAP_SHARED, reader.file, 0);
    if (bytes == MAP_FAILED) abort();
    close(reader.file);
    return {static_cast<char*>(bytes), size};
}

}  // namespace

std::vector<std::span<char>> defaultPages_Read(unsigned radios) {
    std::vector<Reader> readers;
    for (unsigned radio = 1; radio <= radios; radio++) readers.push_back(readApart(radio));
    std::vector<std::span<char>> read;
    for (const Reader& reader : readers) read.push_back(fetch(reader));
    return read;
}

void defaultPages_Keep(const std::vector<std::span<char>>& read) {
    for (const std::span<char> bytes : read) {
        const auto schema = self.kept.empty() ? nullptr : self.kept[0]->schema;
        self.kept.push_back(std::make_unique<const Personality>(packed_Read(bytes.data(), schema)));
        munmap(bytes.data(), bytes.size());
        image_KeepPatterns(*self.kept.back());
    }
}

Personality pages_Default(unsigned radio) {
    if (radio - 1 < self.kept.size()) {
        const Personality& kept = *self.kept[radio - 1];
        Personality personality{.schema = kept.schema};
        for (const auto& [id, table] : kept.records.byId) {
            personality.records.byId[id].pattern = &table.own;
        }
        return personality;
    }
    Complaints complaints;
    Personality personality = pages_Read(SCHEMA_PAGE, DEFAULT_PAGES, complaints, radio);
    if (complaints.empty()) return personality;
    fprintf(stderr, "%s\n", complaints[0].c_str());
    abort();
}
