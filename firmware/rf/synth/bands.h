// Bands and IF: the radio's frequency range: its bands with their limits, the intermediate
// frequency, and which filters and which side of the oscillator a frequency takes. In IO_HI, read
// by everybody.
#pragma once
#include <cstdint>

#include "rf/synth/synthesizer.h"
#include "storage/config/paramDb.h"

constexpr uint16_t MOST_BANDS = 14;  // calibration tables have a record for each
constexpr uint16_t NO_SEGMENT = 0xFFFF;
constexpr uint32_t NO_BAND = 16;
constexpr uint32_t SPLIT_BAND = 12;  // 700 and 800 MHz with gaps

enum IfCode : uint32_t { IF_21_4_MHZ, IF_45_1_MHZ, IF_OTHER = 3 };

void rf_LoadCalSegments();

// A field of database 0. Where the radio has no such record, or a 0 that it can't work with, it
// takes the given value.
uint32_t rf_ReadBandField(ParamField field, uint16_t record, uint32_t missing);
uint32_t rf_ReadBandFieldNotZero(ParamField field, uint16_t record, uint32_t missing);
int32_t rf_ReadBandFieldSigned(ParamField field, uint16_t record);  // missing: 0

// A segment is one of the personality's bands: the one that a frequency's calibration belongs to,
// the first that holds it, and the first of those that the radio may use.
uint16_t rf_FindCalBandIndex(uint32_t frequency);
uint16_t rf_FindSegmentContaining(uint32_t frequency);
uint16_t rf_FindSelectedSegment(uint32_t frequency);
void rf_SetSegmentSelection(uint16_t segment, uint32_t value);

uint16_t rf_SegmentCount();
uint32_t rf_SegmentBand(uint16_t segment);  // 0 to 13, or NO_BAND
uint32_t rf_BandOfFrequency(uint32_t frequency);
uint32_t rf_SegmentLower(uint16_t segment);
uint32_t rf_SegmentUpper(uint16_t segment);
uint32_t rf_SegmentIf(uint16_t segment);
IfCode rf_SegmentIfCode(uint16_t segment);

bool rf_InRangeListA(uint32_t frequency);  // may be received
bool rf_InRangeListB(uint32_t frequency);  // may be transmitted on

constexpr uint32_t BOARD_BAND_N = 15;
uint32_t rf_BoardBand();  // 0 to 13, or BOARD_BAND_N
bool rf_IsFrequencyOnRaster(uint32_t frequency);

void rf_LookupIfFilter(uint32_t frequency, SynthRecord* record, bool tx);
void rf_BuildRxSynthRecord(uint32_t frequency, SynthRecord* record);
void rf_BuildTxSynthRecord(uint32_t frequency, SynthRecord* record);
RfRatio rf_IfNcoRatio(const SynthRecord& record);  // of the IF to the sample clock
