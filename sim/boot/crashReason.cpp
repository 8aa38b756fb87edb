#include "sim/boot/crashReason.h"

#include <cstdio>
#include <iterator>
#include <vector>

#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "sim/cpu/codePlace.h"
#include "sim/cpu/traps.h"

namespace {

std::string describe(const CodePlace& place) {
    return place.function + (place.line[0] == '?' ? "" : ", " + place.line);
}

// The innermost place of the crash that lies in the program and not in a library.
std::string crashPlace(const PersistRecord& crash) {
    std::vector<uint32_t> addresses{crash.pc - (crash.kind == CRASH_STOP)};
    for (uint32_t i = 0; i < crash.backtraceCount && i < std::size(crash.backtrace); i++) {
        addresses.push_back(crash.backtrace[i] - 1);
    }
    for (const CodePlace& place : codePlace_Find(addresses)) {
        if (!place.function.empty()) return " in " + describe(place);
    }
    return "";
}

const PersistRecord& record() {
    return *static_cast<const PersistRecord*>(
        cpu_KeptRam(BOOT_PERSISTENT_AREA, BOOT_PERSISTENT_AREA_SIZE));
}

}  // namespace

std::string crashReason_Kind() {
    const PersistRecord& crash = record();
    if (crash.kind == CRASH_TRAP) return traps_Name(crash.info1);
    char text[64];
    snprintf(text, sizeof text, "fatal stop (0x%x, 0x%x)", unsigned{crash.info1},
             unsigned{crash.info2});
    return text;
}

std::string crashReason_Text() { return crashReason_Kind() + crashPlace(record()); }
