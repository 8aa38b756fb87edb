// How a tool finds its radio: by the directory of its memory.
#pragma once
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

inline std::string stateDirectory_Default() {
    const char* home = getenv("HOME");
    return std::string(home != nullptr ? home : "") + "/.local/state/radio";
}

// A complaint, empty when a radio runs there: it holds the lock on the directory.
inline std::string stateDirectory_CheckRunning(const std::string& state) {
    const int directory = open(state.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const bool runs = directory >= 0 && flock(directory, LOCK_SH | LOCK_NB) != 0;
    if (directory >= 0) close(directory);
    return runs ? "" : "no radio runs in " + state + "; ./radio run starts one";
}
