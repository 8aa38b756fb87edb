// How a tool finds its radio: by the directory of its memory.
#pragma once
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <set>
#include <string>

#include "sim/air/airFolder.h"

inline std::string stateDirectory_Default() {
    const char* home = getenv("HOME");
    return std::string(home != nullptr ? home : "") + "/.local/state/radio";
}

// Those of this user whose radios run, as he would type them here.
inline std::set<std::string> stateDirectory_InUse() {
    namespace fs = std::filesystem;
    std::set<std::string> names;
    std::error_code ignored;
    for (const fs::path& air : fs::directory_iterator(airFolder_Path(), ignored)) {
        for (const fs::path& radio : fs::directory_iterator(air, ignored)) {
            const fs::path state = airFolder_StateOf(radio);
            if (state.empty()) continue;
            const std::string fromHere = fs::proximate(state, ignored);
            names.insert(fromHere.starts_with("..") ? state.string() : fromHere);
        }
    }
    return names;
}

// A complaint, empty when a radio runs there.
inline std::string stateDirectory_CheckRunning(const std::string& state) {
    if (airFolder_IsInUse(state)) return "";
    if (access(state.c_str(), R_OK) != 0 && errno == EACCES)
        return state + " is another user's, and only he can reach a radio there";
    std::string others;
    for (const std::string& name : stateDirectory_InUse()) others += " --state " + name;
    return "no radio runs in " + state +
           (others.empty() ? "; ./radio run starts one" : "; these run:" + others);
}
