#include "sim/boot/crashReason.h"

#include <algorithm>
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

const PersistRecord& record() {
    return *static_cast<const PersistRecord*>(
        cpu_KeptRam(BOOT_PERSISTENT_AREA, BOOT_PERSISTENT_AREA_SIZE));
}

}  // namespace

CrashPlaces crashReason_Places() {
    const PersistRecord& crash = record();
    CrashPlaces places{crash.pc - (crash.kind == CRASH_STOP)};
    for (uint32_t i = 0; i < crash.backtraceCount && i < std::size(crash.backtrace); i++) {
        places[i + 1] = crash.backtrace[i] - 1;
    }
    return places;
}

std::string crashReason_Where(const CrashPlaces& places) {
    const std::vector<uint32_t> addresses(places.begin(), std::ranges::find(places, 0u));
    for (const CodePlace& place : codePlace_Find(addresses)) {
        if (!place.function.empty()) return " in " + describe(place);
    }
    return "";
}

std::string crashReason_Kind() {
    const PersistRecord& crash = record();
    if (crash.kind == CRASH_TRAP) return traps_Name(crash.info1);
    char text[64];
    snprintf(text, sizeof text, "fatal stop (0x%x, 0x%x)", unsigned{crash.info1},
             unsigned{crash.info2});
    return text;
}

std::string crashReason_Text() {
    return crashReason_Kind() + crashReason_Where(crashReason_Places());
}
