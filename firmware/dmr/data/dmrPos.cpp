#include "dmr/data/dmrPos.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "cp/task/statusInputs.h"
#include "dmr/formats/dmrTrace.h"
#include "dmr/mac/dmrMac.h"
#include "gps/receiver/gpsRequests.h"
#include "hal/power/battery.h"
#include "pers/records/statusEntry.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "storage/config/dbGet.h"
#include "trunking/hunting/huntChannel.h"

namespace {

constexpr uint16_t NO_CHANNEL = 0xFFFF;
constexpr uint16_t NO_LEVEL = 0xFFFF;
constexpr uint16_t BEST_QUALITY = 10'000;
constexpr uint16_t UNKNOWN_QUALITY = 1001;  // in tenths of the samples' unit
constexpr uint32_t MODE_OWN_SPEECH = 1, SOURCE_OWN_SPEECH = 2;

constexpr DmrPosFormat formats[] = {DMR_POS_NMEA, DMR_POS_COARSE, DMR_POS_ALTITUDE,
                                    DMR_POS_GPS_INFO, DMR_POS_FINE};

struct Average {
    uint32_t sum;
    uint16_t count;
    uint64_t sampledMs;

    void add(uint16_t sample) {
        constexpr uint16_t MOST_SAMPLES = 33;
        if (count == MOST_SAMPLES) sum = count = 0;
        sum += sample;
        count++;
        sampledMs = osClock_Milliseconds();
    }
    std::optional<uint16_t> recent() const {
        constexpr uint64_t TOO_OLD_MS = 10'000;
        if (count == 0 || osClock_Milliseconds() - sampledMs >= TOO_OLD_MS) return {};
        return static_cast<uint16_t>(sum / count);
    }
};

// --- Records for an accessory: a link control's fields as hexadecimal digits

struct TextField {
    uint16_t first, last;  // bits
    uint8_t digits;
    uint8_t factor = 1;
};
struct TextRecord {
    DmrLcKind kind;
    uint8_t type;
    const char* begins;
    std::span<const TextField> fields;
};
constexpr TextField gpsInfoFields[] = {{21, 23, 1}, {49, 72, 6}, {24, 48, 7}};
constexpr TextField firstPartFields[] = {{18, 18, 1}, {19, 19, 1}, {20, 20, 1},   {21, 21, 1},
                                         {22, 22, 1}, {23, 29, 2}, {30, 35, 2},   {36, 46, 4, 5},
                                         {47, 54, 2}, {55, 60, 2}, {61, 71, 4, 5}};
constexpr TextField secondPartFields[] = {
    {18, 18, 1}, {19, 19, 1}, {20, 20, 1}, {21, 26, 2}, {27, 33, 2}, {34, 39, 2}, {40, 43, 1},
    {44, 47, 1}, {48, 52, 2}, {53, 53, 1}, {54, 54, 1}, {55, 56, 1}, {57, 66, 3}};
constexpr TextRecord textRecords[] = {
    {DMR_LC_GPS_INFO, 0x1A, "30", gpsInfoFields},
    {DMR_LC_POSITION_B1, 0x21, "10", firstPartFields},
    {DMR_LC_POSITION_B2, 0x1F, "11", secondPartFields},
};

constinit struct {
    bool active;  // a conventional channel: the figures are this module's own
    Average level;
    Average quality;
    uint8_t status;

    uint16_t request;  // 0: the radio doesn't talk
    DmrPosFormat format;
    DmrPosMeasurement measurement;

    void (*sink)(const char* text);
    std::optional<DmrLcVoiceUser> talker;
} self{};

// --- Sending

uint8_t levelCode() {
    const std::optional<uint16_t> average = self.level.recent();
    if (!average) return 0;
    return static_cast<uint8_t>(std::clamp((*average - NO_LEVEL) / 10 + 120, 0, 63));
}

void load(const PositionFix& fix) {
    DmrPosMeasurement measurement = dmrPos_CopyStoredMeasurement();
    if (self.active) {
        BattStatus battery{};
        measurement = self.measurement;
        measurement.valueC = self.status;
        measurement.valueD = cp_LastListenerWord();
        measurement.valueE = batt_GetStatus(&battery) ? battery.percentage : 0;
    }
    measurement.timeMs = osClock_Milliseconds();
    measurement.source = self.measurement.source;
    const auto parts = dmrLc_BuildPosition(
        dmrPos_FormatReport(self.format, fix, &measurement, false, true, fix.lastValidFixAtMs));
    dmrMac_LoadEntries(parts);
    if (self.active) return;
    for (const DmrLcOctets& part : parts)
        dmrTrace_QueuedEmbeddedData(hunt_GetCurrentChannel(), part);
}

void onFix(const LocationEvent& event) {
    if (event.requestId == self.request) load(event.fix);
}

void dmrPos_StopVoicePosition() {
    if (self.request != 0) gps_RemoveLocationRequest(std::exchange(self.request, 0));
}

void onStatus(uint16_t value) {
    self.status = static_cast<uint8_t>(std::min<uint16_t>(value, UINT8_MAX));
}

// --- Receiving

void forward(const TextRecord& record, std::span<const uint8_t> linkControl) {
    constexpr unsigned PRIORITY = 0x03, FIRST_PRIORITY_DIGIT = 5;
    char text[39];
    char* end =
        text + baseLib_Snprintf(text, sizeof text, "l%02X%X%08u2%s", record.type,
                                FIRST_PRIORITY_DIGIT + (self.talker->serviceOptions & PRIORITY),
                                static_cast<unsigned>(self.talker->source), record.begins);
    for (const auto& [first, last, digits, factor] : record.fields) {
        const BitField place{static_cast<uint16_t>(first - 1),
                             static_cast<uint16_t>(last - first + 1)};
        baseLib_U32ToHexFixed(
            static_cast<uint32_t>(baseLib_BitFieldRead(place, linkControl) * factor), digits, end);
        end += digits;
    }
    const uint8_t checksum = baseLib_Checksum8(static_cast<size_t>(end - text), text);
    baseLib_BytesToHex(&checksum, 1, end);
    self.sink(text);
}

}  // namespace

void dmrPos_SetActive(bool active, RadioChannel channel) {
    self.active = active;
    if (active)
        entrySel_PostWatch(dbGet_EntryOfChannel(channel),
                           [](uint16_t value) { osMsg_Call<onStatus>(TASK_ID_CP, value); });
}

void dmrPos_Deactivate() {
    if (std::exchange(self.active, false)) entrySel_PostWatch(NO_CHANNEL, nullptr);
    dmrPos_StopVoicePosition();
}

void dmrPos_StartVoicePosition(uint32_t mode, bool emergency, uint32_t format,
                               const PositionFix& fix, bool force) {
    if ((!force && !gps_IsEnabled()) || self.request != 0) return;
    if (format >= std::size(formats)) sysErr_Record(243, format);
    self.format = format < std::size(formats) ? formats[format] : DMR_POS_GPS_INFO;
    const std::optional<uint16_t> quality = self.quality.recent();
    self.measurement = {.valueB = emergency,
                        .levelCode = levelCode(),
                        .valueH = quality ? static_cast<uint16_t>(*quality / 10) : UNKNOWN_QUALITY,
                        .source = mode == MODE_OWN_SPEECH ? SOURCE_OWN_SPEECH : 0};
    load(fix);
    self.request = gps_AddLocationRequest(
        [](const LocationEvent& event) { osMsg_Call<onFix>(TASK_ID_CP, event); }, GPS_EVERY_FIX,
        GPS_NEEDS_RMC);
}

void dmrPos_StopAndClear() {
    dmrPos_StopVoicePosition();
    dmrMac_ClearEntries();
}

void dmrPos_AddLevelSample(uint16_t level) {
    if (self.active && level != NO_LEVEL) self.level.add(level);
}
void dmrPos_AddSampleB(uint16_t quality) {
    if (self.active && quality <= BEST_QUALITY) self.quality.add(quality);
}

void dmrPos_SetLcTextSink(void (*sink)(const char* text)) { self.sink = sink; }

void dmrPos_ForwardLcText(std::span<const uint8_t, DMR_LC_SIZE> linkControl) {
    DmrMsg* message = nullptr;
    if (!self.sink || !dmrLc_Parse(linkControl, &message)) return;
    const uint32_t kind = message->kind;
    if (kind <= DMR_LC_UNIT_VOICE || kind == DMR_LC_GROUP_VOICE_10 ||
        kind == DMR_LC_UNIT_VOICE_10) {
        self.talker = dmrMsg_Fields<DmrLcVoiceUser>(*message);
    }
    dmrMsg_Free(message);
    const TextRecord* record = std::ranges::find(textRecords, kind, &TextRecord::kind);
    if (record != std::end(textRecords) && self.talker) forward(*record, linkControl);
}

// The part that names a talker may be lost, or has gone before the radio came: his position isn't
// that of whoever was heard before.
void dmrPos_OnSpeech(const DmrSpeechSignal& signal) {
    if (signal.type == DMR_BURST_VOICE_HEADER) {
        dmrPos_ForwardLcText(signal.octets.first<DMR_LC_SIZE>());
    } else if (signal.ended || signal.type == DMR_BURST_NONE) {
        self.talker.reset();
    }
}
