// The modem log: the DMR bursts that are sent and received. Each kind has a switch of its own for
// either way, which the controller on a serial port sets; its reports go there. In the CP task.
#pragma once
#include <cstdint>
#include <span>

enum ModemLogWay : uint16_t { MODEM_LOG_RECEIVED = 1, MODEM_LOG_SENT = 2 };

enum ModemLogKind : uint16_t {
    MODEM_LOG_VOICE_HEADER = 0,
    MODEM_LOG_TERMINATOR = 3,
    MODEM_LOG_DATA_HEADER,
    MODEM_LOG_CONFIRMED_DATA,
    MODEM_LOG_DATA,
    MODEM_LOG_CONTROL,  // CSBK, MBC
    MODEM_LOG_EMBEDDED,
    MODEM_LOG_SHORT_LC,
    MODEM_LOG_IDLE,
    MODEM_LOG_OTHER,
    MODEM_LOG_KINDS,
    MODEM_LOG_ALL = 15,
};

struct ModemLogEntry {
    uint32_t ms;
    uint16_t sequence;  // without a gap, unless the port had no room
    ModemLogKind burstKind;
    ModemLogWay way;
    uint8_t length;
    uint8_t data[27];
};

void pers_SetMonitorState(ModemLogKind burstKind, ModemLogWay way, bool on);  // any task
void pers_MonitorReport(ModemLogKind burstKind, ModemLogWay way, std::span<const uint8_t> data);
