#include "storage/files/smlogRecords.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "platform/BaseLibrary/bits.h"
#include "platform/osClock.h"
#include "settings/links.h"
#include "storage/files/smlog.h"

namespace {

constinit struct { bool (*readFix)(SmlogFix* fix); } self{};

// --- The position: angles in 2^23 parts of 90 degrees north and 180 degrees east

constexpr BitField POSITION_LATITUDE{0, 24};
constexpr BitField POSITION_LONGITUDE{24, 24};
constexpr BitField POSITION_AGE{48, 16};  // seconds
struct SmlogPosition {
    uint8_t bytes[8];
};
constexpr SmlogPosition POSITION_UNKNOWN{{0x80, 0, 0, 0xFF, 0xFF, 0xFF}};

struct AngleScale {
    uint64_t minute;
    uint32_t minuteShift;
    uint64_t degree;
};
constexpr AngleScale LATITUDE_SCALE{50903310, 6, 47721853};
constexpr AngleScale LONGITUDE_SCALE{50903316, 7, 23860929};

constexpr uint64_t shiftRounded(uint64_t value, uint32_t shift) {
    return (value + (uint64_t{1} << (shift - 1))) >> shift;
}

uint64_t partsOf(const SmlogFix::Angle& angle, const AngleScale& scale) {
    const uint64_t fraction = shiftRounded(325781 * uint64_t{angle.tenThousandths}, 6);
    const uint64_t minutes =
        shiftRounded(fraction + scale.minute * angle.minutes, scale.minuteShift);
    const uint64_t parts = shiftRounded(minutes + scale.degree * angle.degrees, 9);
    return angle.isNegative ? -parts : parts;
}

SmlogPosition smlog_PutPositionBlock() {
    SmlogFix fix;
    if (!self.readFix || !self.readFix(&fix)) return POSITION_UNKNOWN;
    const uint64_t seconds = (osClock_Milliseconds() - fix.ms) / 1000;
    SmlogPosition position;
    const auto put = [&](BitField field, uint64_t value) {
        baseLib_BitFieldWrite(field, value & ((uint64_t{1} << field.width) - 1), position.bytes);
    };
    put(POSITION_LATITUDE, partsOf(fix.latitude, LATITUDE_SCALE));
    put(POSITION_LONGITUDE, partsOf(fix.longitude, LONGITUDE_SCALE));
    put(POSITION_AGE, std::min<uint64_t>(seconds, 0xFFFF));
    return position;
}

// --- The records

struct SmlogWhenAndWhere {
    Be32 ms;
    SmlogPosition position;
};

constexpr uint16_t payloadSizeOf(SmlogClient client) {
    for (const SmlogClientDescriptor& row : smlog_clients) {
        if (row.client == client) return row.payloadSize;
    }
    return 0;
}

template <SmlogClient Client, class Event>
void write(const Event& event) {
    static_assert(sizeof(SmlogWhenAndWhere) + sizeof(Event) == payloadSizeOf(Client));
    SmlogRecord* record = smlog_AcquireRecord(Client);
    if (!record) return;
    const SmlogWhenAndWhere head{.ms = static_cast<uint32_t>(osClock_Milliseconds()),
                                 .position = smlog_PutPositionBlock()};
    memcpy(smlog_Payload(record), &head, sizeof head);
    memcpy(smlog_Payload(record) + sizeof head, &event, sizeof event);
    smlog_SubmitRecord(record);
}

struct KeyPress {
    uint8_t key;
    uint8_t action;
};
struct Location {
    uint8_t isCurrent;
    uint8_t isValid;
};
struct Test {
    uint8_t zero;
    uint8_t values[3];
};

}  // namespace

void smlog_WriteDiagnostics(DiagnosticsEvent event) { write<SMLOG_DIAGNOSTICS>(event); }

void smlog_WriteKeyPress(uint32_t key, uint32_t pressKind) {
    constexpr uint8_t OTHER_KEY = 99;
    if (smlog_GetOutputMode() == PORTS_RECORDS_TO_FILES) return;
    KeyPress press{.key = OTHER_KEY};
    if (key <= 22) press.key = static_cast<uint8_t>(key);
    if (key >= 30 && key <= 33) press.key = static_cast<uint8_t>(key - 30 + 23);
    if (pressKind <= 3) press.action = static_cast<uint8_t>(pressKind + 1);
    write<SMLOG_KEYS>(press);
}

void smlog_WriteLocation(bool isCurrent, bool isValid) {
    write<SMLOG_LOCATION>(Location{isCurrent, isValid});
}

void smlog_WriteTest(uint8_t first, uint8_t second, uint8_t third) {
    write<SMLOG_TEST>(Test{.values = {first, second, third}});
}

void smlog_WriteQuality(const SmlogQuality& quality) { write<SMLOG_QUALITY>(quality); }

void smlog_SetFixReader(bool (*read)(SmlogFix* fix)) { self.readFix = read; }
