#include "rf/transmitter/powerRows.h"

#include <algorithm>
#include <iterator>

#include "platform/BaseLibrary/lerpTable.h"
#include "platform/BaseLibrary/tables.h"
#include "platform/sysErr.h"
#include "rf/synth/bands.h"
#include "rf/transmitter/txHardware.h"
#include "rf/transmitter/txKeying.h"
#include "settings/board.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t CALIBRATED_ROWS = 5;  // 1 to 5
constexpr uint16_t MOST_POINTS = 20;
constexpr uint16_t MOST_SHAPES = 7;
constexpr uint16_t HIGHEST_TARGET = 1023;
constexpr uint8_t HIGHEST_DRIVE = 255;
constexpr uint8_t DEFAULT_VALUE = 128;

using Curve = LerpRow[MOST_POINTS];
struct BandPower {
    uint8_t valueA[POWER_ROWS];
    uint8_t valueB[POWER_ROWS];
    Curve target[CALIBRATED_ROWS];
    Curve drive[CALIBRATED_ROWS];
    Curve level;
    uint16_t points;
};

constexpr SeqBytes fastRamp = {
    0,   13,  25,  37,  50,  62,  74,  86,  98,  109, 120, 131, 142, 152, 162, 171,
    180, 189, 197, 205, 212, 219, 225, 231, 236, 240, 244, 247, 250, 252, 254, 255,
    255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255,
    255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255,
};
constexpr SeqBytes softRamp = {
    0,   6,   13,  19,  25,  31,  37,  44,  50,  56,  62,  68,  74,  80,  86,  92,
    98,  103, 109, 115, 120, 126, 131, 136, 142, 147, 152, 157, 162, 167, 171, 176,
    180, 185, 189, 193, 197, 201, 205, 208, 212, 215, 219, 222, 225, 228, 231, 233,
    236, 238, 240, 242, 244, 246, 247, 249, 250, 251, 252, 253, 254, 254, 255, 255,
};

constexpr RegisterField powerFields[] = {
    IMAGE_TX_VALUE_A, IMAGE_TX_VALUE_B, IMAGE_TX_TARGET, IMAGE_TX_RAMP,
    IMAGE_TX_LEVEL,   IMAGE_TX_FIXED,   IMAGE_TX_DRIVE,
};

constinit struct {
    BandPower bands[MOST_BANDS];
    uint16_t bandCount;
    uint8_t shapes[MOST_SHAPES];  // their handles; 0: none
    uint8_t shapeOfRow[POWER_ROWS];
    uint32_t limit = FULL_POWER_ROW;
} self{};

BandPower& bandOf(uint32_t frequency) {
    const uint16_t segment = rf_FindCalBandIndex(frequency);
    return self.bands[segment < self.bandCount ? segment : 0];
}

// The rows without calibration: none has no power, full scale is like row 5.
void completeRows(uint8_t (&values)[POWER_ROWS]) {
    values[0] = 0;
    values[FULL_POWER_ROW] = values[FULL_POWER_ROW - 1];
}

bool readRows(ParamField field, uint16_t record, uint8_t (&values)[POWER_ROWS]) {
    const std::span<uint8_t> calibrated(values + 1, CALIBRATED_ROWS);
    const bool read = paramDb_ReadArray(field, record, calibrated) == CALIBRATED_ROWS;
    completeRows(values);
    return read;
}

bool readCurve(ParamField field, uint32_t record, const uint32_t (&frequencies)[MOST_POINTS],
               uint16_t points, Curve& curve) {
    const ParamField table = static_cast<ParamField>(field | 0xFF);
    if (record >= paramDb_RecordCount(table)) return false;
    uint32_t values[MOST_POINTS];
    return paramDb_ReadArray(field, static_cast<uint16_t>(record), std::span<uint32_t>(values)) ==
               points &&
           baseLib_LerpTableInit(points, frequencies, values, curve);
}

bool loadBand(uint16_t record, BandPower& band) {
    bool good = readRows(powerBand_wordA, record, band.valueA);
    good &= readRows(powerBand_wordB, record, band.valueB);
    uint32_t frequencies[MOST_POINTS];
    band.points =
        paramDb_ReadArray(powerBand_frequencyHz, record, std::span<uint32_t>(frequencies));
    if (band.points < 2) return false;
    for (uint32_t row = 0; row < CALIBRATED_ROWS; row++) {
        const uint32_t curve = CALIBRATED_ROWS * record + row;
        good &= readCurve(powerCurve_target, curve, frequencies, band.points, band.target[row]);
        good &= readCurve(powerCurve_drive, curve, frequencies, band.points, band.drive[row]);
    }
    return good & readCurve(powerBand_levelCurve, record, frequencies, band.points, band.level);
}

bool loadShapes() {
    if (paramDb_RecordCount(table_rampOfRow) == 0) return false;
    bool good = readRows(rampOfRow_shape, 0, self.shapeOfRow);
    const uint16_t count = std::min(paramDb_RecordCount(table_rampShape), MOST_SHAPES);
    for (uint16_t i = 0; i < count; i++) {
        SeqBytes bytes;
        good &= paramDb_ReadArray(rampShape_bytes, i, std::span<uint8_t>(bytes)) == sizeof bytes;
        self.shapes[i] = rf_SeqHandleCreate(bytes);
    }
    for (uint8_t shape : self.shapeOfRow) {  // without one the power would never rise
        good &= shape < count && self.shapes[shape] != 0;
    }
    return good;
}

bool loadFromDatabase() {
    const uint16_t records = paramDb_RecordCount(table_powerBand);
    self.bandCount = std::min(records, MOST_BANDS);
    bool good = records != 0;
    for (uint16_t i = 0; i < self.bandCount; i++) good &= loadBand(i, self.bands[i]);
    return good && loadShapes();
}

void setFlatCurve(Curve& curve, uint32_t value) {
    const uint32_t frequencies[] = {0, 1'000'000'000};
    const uint32_t values[] = {value, value};
    if (!baseLib_LerpTableInit(2, frequencies, values, curve)) sysErr_FatalStop(value);
}

void loadDefaults() {
    rf_ReleaseTxRampTables();
    self.bandCount = 1;
    BandPower& band = self.bands[0];
    band.points = 2;
    std::fill(std::begin(band.valueA), std::end(band.valueA), DEFAULT_VALUE);
    std::fill(std::begin(band.valueB), std::end(band.valueB), DEFAULT_VALUE);
    for (Curve& curve : band.target) setFlatCurve(curve, 200);
    for (Curve& curve : band.drive) setFlatCurve(curve, HIGHEST_DRIVE);
    self.shapes[0] = rf_SeqHandleCreate(fastRamp);
    self.shapes[1] = rf_SeqHandleCreate(softRamp);
    for (uint32_t row = 0; row < POWER_ROWS; row++) self.shapeOfRow[row] = row > 1;
}

uint8_t rampHandleOf(uint32_t row) { return self.shapes[self.shapeOfRow[row]]; }

// A scan goes on changing channels while the radio goes off, when the ramps have been released.
uint8_t rampBankOf(uint32_t row) {
    const uint8_t handle = rampHandleOf(row);
    return handle != 0 ? rf_SeqHandleBank(handle) : NO_BANK;
}

bool renderLive(TxConfigObject* object) {
    if (!object->record.transmits) return false;  // a test without power
    ParamImage image{};
    rf_FillTxPowerPart(object->key.frequency, object->powerRow, object->power, &image);
    bool written = true;
    for (RegisterField field : powerFields) {
        const uint32_t value = rf_ExtractField(image.words[field.reg], field);
        written &= rf_TxImageWriteLive(&object->image, field, value);
    }
    return written;
}

}  // namespace

void rf_LoadTxPowerTables() {
    rf_ReleaseTxRampTables();
    if (!loadFromDatabase()) loadDefaults();
}

void rf_ReleaseTxRampTables() {
    for (uint8_t& handle : self.shapes) {
        if (handle != 0) rf_SeqHandleRelease(handle);
        handle = 0;
    }
}

void rf_ComputeTxPowerFields(uint32_t frequency, TxPowerFields* fields) {
    const BandPower& band = bandOf(frequency);
    const auto valueOf = [&](const Curve& curve, uint32_t highest) {
        return std::min(baseLib_LerpTableEval(frequency, band.points, curve), highest);
    };
    *fields = {.level = static_cast<uint8_t>(valueOf(band.level, UINT8_MAX)), .fixed = 255};
    for (uint32_t i = 0; i < CALIBRATED_ROWS; i++) {
        fields->target[i + 1] = static_cast<uint16_t>(valueOf(band.target[i], HIGHEST_TARGET));
        fields->drive[i + 1] = static_cast<uint8_t>(valueOf(band.drive[i], HIGHEST_DRIVE));
    }
    fields->target[FULL_POWER_ROW] = HIGHEST_TARGET;
    fields->drive[FULL_POWER_ROW] = HIGHEST_DRIVE;
}

void rf_FillTxPowerPart(uint32_t frequency, uint32_t row, const TxPowerFields& fields,
                        ParamImage* image) {
    const BandPower& band = bandOf(frequency);
    rf_ImageWriteField(image, IMAGE_TX_VALUE_A, band.valueA[row]);
    rf_ImageWriteField(image, IMAGE_TX_VALUE_B, band.valueB[row]);
    rf_ImageWriteField(image, IMAGE_TX_TARGET, fields.target[row]);
    rf_ImageWriteField(image, IMAGE_TX_RAMP, rampBankOf(row));
    rf_ImageWriteField(image, IMAGE_TX_LEVEL, fields.level);
    rf_ImageWriteField(image, IMAGE_TX_FIXED, fields.fixed);
    rf_ImageWriteField(image, IMAGE_TX_DRIVE, fields.drive[row]);
}

bool rf_SetTxPowerRow(uint32_t row, TxConfigObject* object) {
    if (row > FULL_POWER_ROW) return false;
    self.limit = row;
    if (object == nullptr) return false;
    const uint32_t used = std::min(row, object->key.powerRow);
    if (used == object->powerRow) return false;
    object->powerRow = used;
    return renderLive(object);
}

uint32_t rf_TxPowerRowLimit() { return self.limit; }

void rf_SetTxPowerValue(TxPowerValue which, uint16_t value, TxConfigObject* object) {
    if (object == nullptr) return;
    const uint32_t row = object->powerRow;
    BandPower& band = bandOf(object->key.frequency);
    switch (which) {
        case TX_POWER_VALUE_A:
            band.valueA[row] = static_cast<uint8_t>(value);
            break;
        case TX_POWER_VALUE_B:
            band.valueB[row] = static_cast<uint8_t>(value);
            break;
        case TX_POWER_LEVEL:
            object->power.level = static_cast<uint8_t>(value);
            break;
        case TX_POWER_FIXED:
            object->power.fixed = static_cast<uint8_t>(value);
            break;
        case TX_POWER_TARGET:
            object->power.target[row] = std::min(value, HIGHEST_TARGET);
            break;
        case TX_POWER_DRIVE:
            object->power.drive[row] = static_cast<uint8_t>(value);
            break;
    }
    if (!renderLive(object)) return;
    if (which == TX_POWER_TARGET) {
        rf_TxStrobePowerUpdate();
    } else {
        rf_TxStrobeRampUpdate();
    }
}

uint16_t rf_GetTxPowerValue(TxPowerValue which, const TxConfigObject* object) {
    if (object == nullptr) return 0;
    const uint32_t row = object->powerRow;
    const BandPower& band = bandOf(object->key.frequency);
    switch (which) {
        case TX_POWER_VALUE_A:
            return band.valueA[row];
        case TX_POWER_VALUE_B:
            return band.valueB[row];
        case TX_POWER_LEVEL:
            return object->power.level;
        case TX_POWER_FIXED:
            return object->power.fixed;
        case TX_POWER_TARGET:
            return object->power.target[row];
        case TX_POWER_DRIVE:
            return object->power.drive[row];
    }
    return 0;
}

bool rf_WriteTxRampCoefficients(const SeqBytes& bytes, const TxConfigObject* object) {
    const uint8_t handle = object != nullptr ? rampHandleOf(object->powerRow) : uint8_t{0};
    return handle != 0 && rf_SeqHandleUpdate(handle, bytes);
}
