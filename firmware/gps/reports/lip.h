// LIP (ETSI TS 100 392-18-1): the packed reports and requests of the location protocol. In the
// caller's task.
#pragma once
#include <cstdint>

#include "gps/receiver/gpsFix.h"

uint32_t lip_EncodeLongitude(const GeoPosPart& longitude);  // 25 bits for the whole globe
uint32_t lip_EncodeLatitude(const GeoPosPart& latitude);    // 24 bits

constexpr unsigned LIP_REPORT_SIZE = 10;
// Writes into zeroed bytes.
void lip_EncodeReport(const PositionFix& fix, uint8_t value, uint8_t (&report)[LIP_REPORT_SIZE]);
