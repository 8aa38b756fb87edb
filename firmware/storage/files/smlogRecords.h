// What the event records hold: when and where something happened, then what. Any task; without room
// or place for a record nothing is written.
#pragma once
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"

enum DiagnosticsEvent : uint8_t {
    DIAGNOSTICS_TEMPERATURE,  // class 0 of the transmitter's; those of classes 1 to 3 follow
    DIAGNOSTICS_BAD_ANTENNA = 4,
    DIAGNOSTICS_GOOD_ANTENNA,
    DIAGNOSTICS_OUT_OF_LOCK,
    DIAGNOSTICS_LOCKED,
    DIAGNOSTICS_STARTED,  // as the settings have it; the others as the user has chosen
    DIAGNOSTICS_STARTED_CONVENTIONAL,
    DIAGNOSTICS_STARTED_TRUNKED,  // after conventional operation
    DIAGNOSTICS_RESTARTED_TRUNKED,
};
void smlog_WriteDiagnostics(DiagnosticsEvent event);
void smlog_WriteKeyPress(uint32_t key, uint32_t pressKind);  // only while the records go to a port
void smlog_WriteLocation(bool isCurrent, bool isValid);
void smlog_WriteTest(uint8_t first, uint8_t second, uint8_t third);

struct SmlogQuality {  // of a trunked channel
    uint8_t event;
    uint8_t zero;
    Be32 ownAddress;
    Be16 system;
    Be16 level;  // signed, in tenths
    Be32 receiveHz;
    Be16 channel;
    uint8_t band;
    Be16 quality;  // 0xF0FF: none for a second
    Be16 secondQuality;
    uint8_t status;
    uint8_t path;
    uint8_t isDmr;
    struct {
        Be16 channel;
        Be16 level;
    } neighbours[6];
};
void smlog_WriteQuality(const SmlogQuality& quality);

// Where the radio is; false: it doesn't know.
struct SmlogFix {
    struct Angle {
        uint32_t degrees;
        uint32_t minutes;
        uint32_t tenThousandths;  // of a minute
        bool isNegative;          // south, west
    };
    Angle latitude;
    Angle longitude;
    uint64_t ms;  // when it was there
};
void smlog_SetFixReader(bool (*read)(SmlogFix* fix));
