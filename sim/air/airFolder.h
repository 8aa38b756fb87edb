// Where the radios of a user find each other: the hub of each air, and beside it a folder in which
// each radio has a link to its state directory, named by its process.
#pragma once
#include <cstdlib>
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
