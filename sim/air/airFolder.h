// Where the radios of a user find each other: the hub of each air, and beside it a folder in which
// each radio has a link to its state directory, named by its process.
#pragma once
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <string>

inline std::string airFolder_Path() {
    if (const char* runtime = getenv("XDG_RUNTIME_DIR")) {
        return std::string(runtime) + "/radio-air";
    }
    const char* home = getenv("HOME");
    return std::string(home != nullptr ? home : "") + "/.local/state/radio-air";
}

// No air begins with a dot. Null: of the radios without one.
inline std::string airFolder_OfRadios(const char* air) {
    return airFolder_Path() + "/." + (air != nullptr ? air : ".alone");
}

inline bool airFolder_IsInUse(const std::string& state) {  // a radio holds the lock on it
    const int directory = open(state.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const bool runs = directory >= 0 && flock(directory, LOCK_SH | LOCK_NB) != 0;
    if (directory >= 0) close(directory);
    return runs;
}

// The state directory behind a link; empty when its radio has gone. A radio that was killed leaves
// its link, and something else may have its process's number by now.
inline std::string airFolder_StateOf(const std::filesystem::path& link) {
    std::error_code error;
    const int process = atoi(link.filename().c_str());
    const std::string state = std::filesystem::read_symlink(link, error);
    return process > 0 && kill(process, 0) == 0 && airFolder_IsInUse(state) ? state : "";
}
