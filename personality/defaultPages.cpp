#include "personality/defaultPages.h"

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <utility>

#include "personality/packed.h"
#include "personality/pagePlaces.h"
#include "personality/pages.h"

namespace {

constinit struct {
    std::vector<std::unique_ptr<const Personality>> kept;  // of radio 1 and the following ones
} self{};

// In a process of its own: all that reading leaves in the heap would be in that of each radio.
Personality readApart(unsigned radio) {
    const int file = memfd_create("pages", MFD_CLOEXEC);
    const pid_t reader = _Fork();
    if (reader == 0) {
        const std::string bytes = packed_Write(pages_Default(radio));
        const bool isWritten =
            write(file, bytes.data(), bytes.size()) == static_cast<ssize_t>(bytes.size());
        _exit(isWritten ? EXIT_SUCCESS : EXIT_FAILURE);
    }
    int status;
    if (reader < 0 || waitpid(reader, &status, 0) != reader || status != 0) abort();
    const auto size = static_cast<size_t>(lseek(file, 0, SEEK_END));
    void* bytes = mmap(nullptr, size, PROT_READ, MAP_SHARED, file, 0);
    if (bytes == MAP_FAILED) abort();
    close(file);
    const auto schema = self.kept.empty() ? nullptr : self.kept[0]->schema;
    Personality personality = packed_Read(static_cast<const char*>(bytes), schema);
    munmap(bytes, size);
    return personality;
}

}  // namespace

void defaultPages_Keep(unsigned radios) {
    while (self.kept.size() < radios) {
        const auto radio = static_cast<unsigned>(self.kept.size()) + 1;
        self.kept.push_back(std::make_unique<const Personality>(readApart(radio)));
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
