#include "rf/synth/bands.h"

#include <iterator>

#include "hal/board/boardId.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "settings/board.h"

namespace {

constexpr uint32_t DEFAULT_LOWER_HZ = 400'000'000;
constexpr uint32_t DEFAULT_UPPER_HZ = 470'000'000;
constexpr uint32_t DEFAULT_BAND_CODE = 5;
constexpr uint32_t NO_THRESHOLD_HZ = 1'000'000'000;
constexpr uint32_t RASTER_HZ = 128'000;
constexpr uint32_t RASTER_WIDTH_HZ = 7'999;
constexpr uint32_t IF_WIDTH_HZ = 5'000;
constexpr uint32_t SAMPLE_CLOCK_PARTS = 262'144;

struct Band {
    uint32_t code;  // in the personality
    uint32_t ifHz;
};
constexpr Band bands[] = {
    {0, 21'400'000}, {1, 21'400'000},  {2, 21'400'000},  {3, 21'400'000},  {15, 45'100'000},
    {4, 45'100'000}, {12, 45'100'000}, {17, 45'100'000}, {9, 45'100'000},  {5, 45'100'000},
    {6, 45'100'000}, {7, 45'100'000},  {8, 45'100'000},  {10, 45'100'000},
};
constexpr uint32_t BANDS = std::size(bands);
constexpr uint32_t BAND_UNCHECKED = 14;

struct Range {
    uint32_t lower;
    uint32_t upper;
};
struct RangeList {
    uint8_t count;
    Range ranges[3];
};

struct CalSegment {
    uint32_t band;
    uint32_t selection;
    Range limits;
    RangeList listA;
    RangeList listB;
    uint32_t ifHz;
    IfCode ifCode;
};

struct IfFilterEntry {
    uint32_t upToHz;
    bool highSide;
    uint8_t txFilter;
    uint8_t rxFilter;
    uint8_t commonFilter;
};

constinit struct {
    CalSegment segments[MOST_BANDS];
    uint16_t segmentCount;
    IfFilterEntry* filters;
    uint16_t filterCount;
    uint32_t boardBand = BAND_UNCHECKED;
} self{};

uint32_t bandOfCode(uint32_t code) {
    for (const Band& band : bands) {
        if (band.code == code) return static_cast<uint32_t>(&band - bands);
    }
    return NO_BAND;
}

IfCode ifCodeOf(uint32_t hz) {
    const auto isNear = [hz](uint32_t middle) {
        return hz >= middle - IF_WIDTH_HZ && hz <= middle + IF_WIDTH_HZ;
    };
    if (isNear(21'400'000)) return IF_21_4_MHZ;
    return isNear(45'100'000) ? IF_45_1_MHZ : IF_OTHER;
}

CalSegment loadSegment(uint16_t record) {
    CalSegment segment{};
    const uint32_t code = rf_ReadBandField(band_bandCode, record, DEFAULT_BAND_CODE);
    segment.band = bandOfCode(code);
    if (segment.band == NO_BAND) {
        sysErr_Record(86, code, BANDS);
        segment.band = bandOfCode(DEFAULT_BAND_CODE);
    }
    const uint32_t lower = rf_ReadBandField(band_lowestHz, record, DEFAULT_LOWER_HZ);
    const uint32_t upper = rf_ReadBandField(band_highestHz, record, DEFAULT_UPPER_HZ);
    segment.limits = {lower, upper};
    segment.ifHz = rf_ReadBandField(band_firstIfHz, record, bands[segment.band].ifHz);
    segment.ifCode = ifCodeOf(segment.ifHz);
    segment.listA = segment.listB = {1, {segment.limits}};
    if (segment.band == SPLIT_BAND) {
        segment.listA = {2, {{lower, 776'000'000}, {850'000'000, upper}}};
        segment.listB = {3,
                         {{lower, 776'000'000}, {792'000'000, 825'000'000}, {850'000'000, upper}}};
    }
    return segment;
}

IfFilterEntry loadFilter(uint16_t record) {
    return {
        .upToHz = rf_ReadBandField(filterRange_upToHz, record, NO_THRESHOLD_HZ),
        .highSide = paramDb_ReadField(filterRange_highSide, record) != 0,
        .txFilter = static_cast<uint8_t>(paramDb_ReadField(filterRange_transmitFilter, record)),
        .rxFilter = static_cast<uint8_t>(paramDb_ReadField(filterRange_receiveFilter, record)),
        .commonFilter = static_cast<uint8_t>(paramDb_ReadField(filterRange_commonFilter, record)),
    };
}

bool isInGap(const RangeList& list, uint32_t frequency) {
    for (uint8_t i = 1; i < list.count; i++) {
        if (frequency > list.ranges[i - 1].upper && frequency < list.ranges[i].lower) return true;
    }
    return false;
}

bool isInList(RangeList CalSegment::*list, uint32_t frequency) {
    const uint16_t segment = rf_FindSelectedSegment(frequency);
    return segment != NO_SEGMENT && !isInGap(self.segments[segment].*list, frequency);
}

bool holds(const CalSegment& segment, uint32_t frequency) {
    return frequency >= segment.limits.lower && frequency <= segment.limits.upper;
}

// Boards of one kind receive a spur here unless their oscillator runs above.
bool isSpur(uint32_t frequency) {
    return frequency > 851'049'999 && frequency <= 851'150'000 && hal_HardwareVariant() == 3 &&
           hal_ReferenceClockKind() == 3;
}

}  // namespace

uint32_t rf_ReadBandField(ParamField field, uint16_t record, uint32_t missing) {
    const ParamField table = static_cast<ParamField>(field | 0xFF);
    return record < paramDb_RecordCount(table) ? paramDb_ReadField(field, record) : missing;
}

uint32_t rf_ReadBandFieldNotZero(ParamField field, uint16_t record, uint32_t missing) {
    const uint32_t value = rf_ReadBandField(field, record, missing);
    return value != 0 ? value : missing;
}

int32_t rf_ReadBandFieldSigned(ParamField field, uint16_t record) {
    return static_cast<int32_t>(rf_ReadBandField(field, record, 0));
}

void rf_LoadCalSegments() {
    rf_BoardBand();
    // Without its database the radio still has one band.
    const uint16_t records = paramDb_RecordCount(table_band);
    self.segmentCount = records == 0 ? 1 : records > MOST_BANDS ? MOST_BANDS : records;
    for (uint16_t i = 0; i < self.segmentCount; i++) self.segments[i] = loadSegment(i);

    if (self.filters != nullptr) osHeap_Free(self.filters);
    self.filterCount = paramDb_RecordCount(table_filterRange);
    self.filters = nullptr;
    if (self.filterCount != 0) {
        self.filters =
            static_cast<IfFilterEntry*>(osHeap_Calloc(self.filterCount, sizeof(IfFilterEntry)));
    }
    for (uint16_t i = 0; i < self.filterCount; i++) self.filters[i] = loadFilter(i);
    rf_RefPlanInit(rf_BoardReferenceKind());
    rf_SynthInit(rf_BoardSynthKind());
}

uint16_t rf_FindCalBandIndex(uint32_t frequency) {
    if (self.segmentCount == 0) return NO_SEGMENT;
    uint16_t i = 0;
    for (; i + 1 < self.segmentCount; i++) {  // a gap belongs half to each neighbour
        const uint32_t upper = self.segments[i].limits.upper;
        const uint32_t next = self.segments[i + 1].limits.lower;
        if (frequency <= (upper < next ? upper + (next - upper) / 2 : upper)) break;
    }
    return i;
}

uint16_t rf_FindSegmentContaining(uint32_t frequency) {
    for (uint16_t i = 0; i < self.segmentCount; i++) {
        if (holds(self.segments[i], frequency)) return i;
    }
    return NO_SEGMENT;
}

uint16_t rf_FindSelectedSegment(uint32_t frequency) {
    for (uint16_t i = 0; i < self.segmentCount; i++) {
        const CalSegment& segment = self.segments[i];
        if (segment.selection != 0 && holds(segment, frequency)) return i;
    }
    return NO_SEGMENT;
}

void rf_SetSegmentSelection(uint16_t segment, uint32_t value) {
    if (segment < self.segmentCount) self.segments[segment].selection = value;
}

uint16_t rf_SegmentCount() { return self.segmentCount; }

uint32_t rf_SegmentBand(uint16_t segment) {
    return segment < self.segmentCount ? self.segments[segment].band : NO_BAND;
}

uint32_t rf_BandOfFrequency(uint32_t frequency) {
    return rf_SegmentBand(rf_FindSegmentContaining(frequency));
}

uint32_t rf_SegmentLower(uint16_t segment) {
    return segment < self.segmentCount ? self.segments[segment].limits.lower : 0;
}

uint32_t rf_SegmentUpper(uint16_t segment) {
    return segment < self.segmentCount ? self.segments[segment].limits.upper : 0;
}

uint32_t rf_SegmentIf(uint16_t segment) {
    return self.segments[segment < self.segmentCount ? segment : 0].ifHz;
}

IfCode rf_SegmentIfCode(uint16_t segment) {
    if (self.segmentCount == 0) return IF_OTHER;
    return self.segments[segment < self.segmentCount ? segment : 0].ifCode;
}

bool rf_InRangeListA(uint32_t frequency) { return isInList(&CalSegment::listA, frequency); }
bool rf_InRangeListB(uint32_t frequency) { return isInList(&CalSegment::listB, frequency); }

uint32_t rf_BoardBand() {
    if (self.boardBand != BAND_UNCHECKED) return self.boardBand;
    const uint16_t type = hal_BoardTypeChars();
    if (type == 0 || hal_IsBoardTypeN()) {
        self.boardBand = BOARD_BAND_N;
        return BOARD_BAND_N;
    }
    for (uint32_t band = 0; band < BANDS; band++) {  // "B0" to "BD"
        const char digit = "0123456789ABCD"[band];
        if (type != ('B' << 8 | digit)) continue;
        self.boardBand = band;
        return band;
    }
    sysErr_FatalStop(type, BANDS);
}

bool rf_IsFrequencyOnRaster(uint32_t frequency) {
    const uint32_t above = frequency % RASTER_HZ;
    return frequency != 0 && (above <= RASTER_WIDTH_HZ || above >= RASTER_HZ - RASTER_WIDTH_HZ);
}

void rf_LookupIfFilter(uint32_t frequency, SynthRecord* record, bool tx) {
    if (self.filterCount == 0) {
        record->filter = record->commonFilter = 0;
        record->highSide = true;
        return;
    }
    uint16_t i = 0;
    while (i < self.filterCount && self.filters[i].upToHz <= frequency) i++;
    const bool found = i < self.filterCount;
    const IfFilterEntry& entry = self.filters[found ? i : i - 1];
    record->filter = tx ? entry.txFilter : entry.rxFilter;
    record->commonFilter = entry.commonFilter;
    record->highSide = entry.highSide || (found && !tx && isSpur(frequency));
}

void rf_BuildRxSynthRecord(uint32_t frequency, SynthRecord* record) {
    const uint16_t segment = rf_FindCalBandIndex(frequency);
    const uint32_t ifHz = rf_SegmentIf(segment);
    rf_LookupIfFilter(frequency, record, false);
    record->frequency = record->highSide ? frequency + ifHz : frequency - ifHz;
    const int32_t offset = rf_SynthComputeDividers(record->frequency, record, false, segment);
    rf_RefPartRx(offset, &record->reference, segment);
    record->transmits = false;
    record->ifCode = rf_SegmentIfCode(segment);
}

void rf_BuildTxSynthRecord(uint32_t frequency, SynthRecord* record) {
    const uint16_t segment = rf_FindCalBandIndex(frequency);
    rf_LookupIfFilter(frequency, record, true);
    record->frequency = frequency;
    const int32_t offset = rf_SynthComputeDividers(frequency, record, true, segment);
    rf_RefPartTx(frequency, offset, &record->reference, segment);
    record->transmits = true;
}

RfRatio rf_IfNcoRatio(const SynthRecord& record) {
    const int64_t parts = record.ifCode != IF_21_4_MHZ ? 481'067 : 228'267;
    return {record.highSide ? -parts : parts, SAMPLE_CLOCK_PARTS};
}
