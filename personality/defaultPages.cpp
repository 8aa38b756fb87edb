#include "personality/defaultPages.h"

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "personality/packed.h"
#include "personality/pagePlaces.h"
#include "personality/pages.h"

namespace {

constinit struct {
    std::vector<const char*> kept;  // of radio 1 and the following ones, packed
    std::shared_ptr<const Schema> schema;
} self{};

// In a process of its own: all that reading leaves in the heap would be in that of each radio.
const char* readApart(unsigned radio) {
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
    return static_cast<const char*>(bytes);
}

}  // namespace

void defaultPages_Keep(unsigned radios) {
    while (self.kept.size() < radios) {
        self.kept.push_back(readApart(static_cast<unsigned>(self.kept.size()) + 1));
    }
}

Personality pages_Default(unsigned radio) {
    if (radio - 1 < self.kept.size()) {
        Personality personality = packed_Read(self.kept[radio - 1], self.schema);
        self.schema = personality.schema;
        return personality;
    }
    Complaints complaints;
    Personality personality = pages_Read(SCHEMA_PAGE, DEFAULT_PAGES, complaints, radio);
    if (complaints.empty()) return personality;
    fprintf(stderr, "%s\n", complaints[0].c_str());
    abort();
}
