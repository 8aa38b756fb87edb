#include "sim/board/stateFiles.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <utility>
#include <vector>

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
    {STATE_CLOCK, "clock.bin", 16, 0},      {STATE_VOICE, "voice.bin", 512 << 10, 0},
};

constexpr int NO_FILE = -1;

struct Mapping {
    uint8_t* bytes;
    int descriptor;
    bool isCopy;  // that this process alone changes
};

constinit struct {
    const char* directory;
    int place;  // the same, open
    Mapping mappings[STATE_FILES];
    bool isKept[STATE_FILES];  // as a copy
} self{};

std::filesystem::path pathOf(StateFile file) {
    return std::filesystem::path(self.directory) / files[file].name;
}

// Through the file, where a page takes a fraction of what the first access to it in memory does.
bool fill(const FileRow& row, int descriptor, size_t from) {
    const std::vector<uint8_t> bytes(1 << 16, row.fill);
    while (from < row.size) {
        const size_t length = std::min(bytes.size(), row.size - from);
        if (pwrite(descriptor, bytes.data(), length, static_cast<off_t>(from)) !=
            static_cast<ssize_t>(length)) {
            return false;
        }
        from += length;
    }
    return true;
}

// What the file doesn't have yet is as new memory is. Its room is taken now: a full disk would
// otherwise end the radio at its first write to a new page.
bool map(const FileRow& row, int descriptor) {
    struct stat status;
    if (fstat(descriptor, &status) != 0) return false;
    if (const int error = self.directory ? posix_fallocate(descriptor, 0, row.size) : 0) {
        errno = ftruncate(descriptor, status.st_size) == 0 ? error : errno;
        return false;
    }
    if (ftruncate(descriptor, row.size) != 0) return false;
    void* bytes = mmap(nullptr, row.size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
    if (bytes == MAP_FAILED) return false;
    self.mappings[row.file] = {static_cast<uint8_t*>(bytes), descriptor, false};
    return row.fill == 0 || fill(row, descriptor, static_cast<size_t>(status.st_size));
}

bool refuse(const char* directory, const char* reason) {
    fprintf(stderr, "%s: %s\n", directory, reason);
    return false;
}

bool openFile(const FileRow& row) {
    const std::filesystem::path path = pathOf(row.file);
    const int descriptor = open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
    if (descriptor >= 0 && map(row, descriptor)) return true;
    if (errno == ELOOP) return refuse(path.c_str(), "a link can't be a radio's memory");
    if (errno != ENOSPC && errno != EDQUOT) return refuse(self.directory, strerror(errno));
    fprintf(stderr, "%s: the disk has no room for %s (%u KiB); a radio needs 25 MiB in all\n",
            self.directory, row.name, (row.size + 1023) / 1024);
    return false;
}

bool openChip(const FileRow& row) {
    std::error_code missing;
    if (stateFiles_HaveRun() && std::filesystem::file_size(pathOf(row.file), missing) != row.size) {
        if (missing) {
            printf("damaged  %s is missing\n", row.name);
            self.isKept[row.file] = true;
        } else if (!stateFiles_KeepDamaged(row.file, "has the wrong length")) {
            return false;
        }
    }
    return openFile(row);
}

// The lock ends with the last process that inherited it. A tool that looks whether a radio runs
// holds it for a moment.
bool lock(int directory) {
    for (int tries = 0; tries < 10; tries++) {
        if (flock(directory, LOCK_EX | LOCK_NB) == 0) return true;
        usleep(10'000);
    }
    return false;
}

// It will hold keys, and others may have prepared it: a file that they can read, a link to one that
// they can't write, or the directory itself as a link to one that isn't meant for a radio. Once it
// is closed to them, nothing is added any more.
bool isOwnersAlone(const char* directory, int place) {
    struct stat status;
    std::filesystem::path name = directory;
    if (!name.has_filename())
        name = name.parent_path();  // with a slash behind it, a link is followed
    if (lstat(name.c_str(), &status) != 0) return refuse(directory, strerror(errno));
    const uid_t maker = status.st_uid;
    if (fstat(place, &status) != 0) return refuse(directory, strerror(errno));
    if (maker != geteuid() || status.st_uid != geteuid())
        return refuse(directory, "belongs to another user");
    if ((status.st_mode & S_ISVTX) != 0 && (status.st_mode & (S_IWGRP | S_IWOTH)) != 0) {
        return refuse(directory, "is everybody's; a radio needs a directory of its own");
    }
    if (fchmod(place, 0700) != 0) return refuse(directory, strerror(errno));
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(directory, error)) {
        const char* path = entry.path().c_str();
        if (lstat(path, &status) == 0 && status.st_uid != geteuid()) {
            return refuse(path, "belongs to another user");
        }
    }
    return !error || refuse(directory, error.message().c_str());
}

}  // namespace

bool stateFiles_Open(const char* directory) {
    if (mkdir(directory, 0700) != 0 && errno != EEXIST) return refuse(directory, strerror(errno));
    const int place = open(directory, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (place < 0) return refuse(directory, strerror(errno));
    if (!isOwnersAlone(directory, place)) return false;
    if (!lock(place))
        return refuse(directory, "its radio runs already; another one needs another --state");
    self.directory = directory;
    self.place = place;
    return openFile(files[STATE_RAM]) && openFile(files[STATE_CLOCK]) &&
           openFile(files[STATE_VOICE]) && openChip(files[STATE_NOR]) &&
           openChip(files[STATE_NOR_OTP]) && openChip(files[STATE_SPI]);
}

bool stateFiles_Write(const std::string& path, const std::string& text) {
    unlink(path.c_str());
    const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    const bool isWritten =
        file >= 0 && write(file, text.data(), text.size()) == static_cast<ssize_t>(text.size());
    if (!isWritten) refuse(path.c_str(), strerror(errno));
    if (file >= 0) close(file);
    return isWritten;
}

bool stateFiles_AreGone() {
    struct stat status;
    return fstat(self.place, &status) == 0 && status.st_nlink == 0;
}

// Each start leaves the boot loader's arguments in the kept RAM.
bool stateFiles_HaveRun() {
    const uint8_t* ram = stateFiles_Map(STATE_RAM);
    return std::any_of(ram, ram + stateFiles_Size(STATE_RAM), [](uint8_t b) { return b != 0; });
}

bool stateFiles_KeepDamaged(StateFile file, const char* damage) {
    if (std::exchange(self.isKept[file], true)) return true;
    std::error_code error;
    std::string copy;
    for (unsigned number = 1; copy.empty() || std::filesystem::exists(copy, error); number++) {
        copy = pathOf(file).string() + ".damaged" + std::to_string(number);
    }
    if (!std::filesystem::copy_file(pathOf(file), copy, error)) {
        return refuse(copy.c_str(), error.message().c_str());
    }
    printf("damaged  %s %s; a copy is %s\n", files[file].name, damage, copy.c_str());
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

void stateFiles_Clear(StateFile file) {
    const FileRow& row = files[file];
    const Mapping& mapping = self.mappings[file];
    const bool isNew = mapping.bytes == nullptr;
    uint8_t* const bytes = stateFiles_Map(file);
    if (isNew) return;
    bool isDone = false;
    if (self.directory == nullptr && !mapping.isCopy) {
        isDone = row.fill != 0
                     ? fill(row, mapping.descriptor, 0)
                     : fallocate(mapping.descriptor, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 0,
                                 row.size) == 0;
    }
    if (mapping.isCopy && row.fill == 0) {  // new memory, which takes none until it is used
        isDone = mmap(bytes, row.size, PROT_READ | PROT_WRITE,
                      MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED, -1, 0) != MAP_FAILED;
    }
    if (!isDone) memset(bytes, row.fill, row.size);
}

uint32_t stateFiles_Size(StateFile file) { return files[file].size; }

int stateFiles_TakeOut(StateFile file) {
    const Mapping taken = std::exchange(self.mappings[file], {});
    munmap(taken.bytes, files[file].size);
    return taken.descriptor;
}

void stateFiles_Insert(StateFile file, uint8_t* bytes) {
    const Mapping& former = self.mappings[file];
    if (former.bytes != nullptr) munmap(former.bytes, files[file].size);
    self.mappings[file] = {bytes, NO_FILE, true};
}

void stateFiles_Detach() {
    for (const FileRow& row : files) {
        Mapping& mapping = self.mappings[row.file];
        if (mapping.bytes == nullptr || mapping.descriptor == NO_FILE) continue;
        mapping.isCopy = true;
        if (mmap(mapping.bytes, row.size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_FIXED,
                 mapping.descriptor, 0) == MAP_FAILED) {
            perror(row.name);
            abort();
        }
    }
}

void stateFiles_ShareCopy() {
    for (const FileRow& row : files) {
        uint8_t* const bytes = stateFiles_Map(row.file);
        const int copy = memfd_create(row.name, MFD_CLOEXEC);
        if (copy < 0 || write(copy, bytes, row.size) != static_cast<ssize_t>(row.size) ||
            mmap(bytes, row.size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED, copy, 0) ==
                MAP_FAILED) {
            perror(row.name);
            abort();
        }
        close(std::exchange(self.mappings[row.file].descriptor, copy));
        self.mappings[row.file].isCopy = false;
    }
}

void* cpu_KeptRam(uint32_t address, size_t size) {
    const uint32_t offset = address - CPU_KEPT_RAM;
    if (offset > CPU_KEPT_RAM_SIZE || size > CPU_KEPT_RAM_SIZE - offset) return nullptr;
    return stateFiles_Map(STATE_RAM) + offset;
}
