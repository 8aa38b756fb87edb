#include "sim/board/stateFiles.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "platform/cpu.h"

namespace {

struct FileRow {
    StateFile file;
    const char* name;
    uint32_t size;
    uint8_t fill;
};
constexpr FileRow files[] = {
    {STATE_NOR, "nor.bin", 4 << 20, 0xFF},  {STATE_NOR_OTP, "nor-otp.bin", 26, 0xFF},
    {STATE_SPI, "spi.bin", 16 << 20, 0xFF}, {STATE_RAM, "ram.bin", CPU_KEPT_RAM_SIZE, 0},
    {STATE_CLOCK, "clock.bin", 16, 0},
};

struct Mapping {
    uint8_t* bytes;
    int descriptor;
};

constinit struct { Mapping mappings[STATE_FILES]; } self{};

// What the file doesn't have yet is as new memory is.
bool map(const FileRow& row, int descriptor) {
    struct stat status;
    if (fstat(descriptor, &status) != 0 || ftruncate(descriptor, row.size) != 0) return false;
    void* bytes = mmap(nullptr, row.size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
    if (bytes == MAP_FAILED) return false;
    self.mappings[row.file] = {static_cast<uint8_t*>(bytes), descriptor};
    const auto held = static_cast<size_t>(status.st_size);
    if (held < row.size && row.fill != 0) {
        memset(static_cast<uint8_t*>(bytes) + held, row.fill, row.size - held);
    }
    return true;
}

bool refuse(const char* directory, const char* reason) {
    fprintf(stderr, "%s: %s\n", directory, reason);
    return false;
}

}  // namespace

bool stateFiles_Open(const char* directory) {
    if (mkdir(directory, 0777) != 0 && errno != EEXIST) return refuse(directory, strerror(errno));
    const int place = open(directory, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (place < 0) return refuse(directory, strerror(errno));
    // Kept open, as the lock ends with the last process that inherited it.
    if (flock(place, LOCK_EX | LOCK_NB) != 0) return refuse(directory, "another radio uses it");
    for (const FileRow& row : files) {
        const int descriptor = openat(place, row.name, O_RDWR | O_CREAT | O_CLOEXEC, 0666);
        if (descriptor < 0 || !map(row, descriptor)) return refuse(directory, strerror(errno));
    }
    return true;
}

uint8_t* stateFiles_Map(StateFile file) {
    Mapping& mapping = self.mappings[file];
    if (mapping.bytes == nullptr) {
        const int descriptor = memfd_create(files[file].name, MFD_CLOEXEC);
        if (descriptor < 0 || !map(files[file], descriptor)) {
            perror(files[file].name);
            abort();
        }
    }
    return mapping.bytes;
}

uint32_t stateFiles_Size(StateFile file) { return files[file].size; }

void stateFiles_Detach() {
    for (const FileRow& row : files) {
        const Mapping& mapping = self.mappings[row.file];
        if (mapping.bytes == nullptr) continue;
        if (mmap(mapping.bytes, row.size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_FIXED,
                 mapping.descriptor, 0) == MAP_FAILED) {
            perror(row.name);
            abort();
        }
    }
}

void* cpu_KeptRam(uint32_t address, size_t size) {
    const uint32_t offset = address - CPU_KEPT_RAM;
    if (offset > CPU_KEPT_RAM_SIZE || size > CPU_KEPT_RAM_SIZE - offset) return nullptr;
    return stateFiles_Map(STATE_RAM) + offset;
}
