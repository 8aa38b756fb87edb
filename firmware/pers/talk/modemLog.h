// The log of the modem: twelve kinds of what it sends and receives, each with a switch of its own
// for either way. In the CP task.
#pragma once
#include <cstdint>

enum ModemLogWay : uint16_t { MODEM_LOG_RECEIVED = 1, MODEM_LOG_SENT = 2 };
constexpr uint16_t MODEM_LOG_ALL = 15;

struct ModemLogEntry {
    uint64_t ms;
    uint16_t sequence;
    uint32_t source;
    uint16_t index;
    bool received;
    uint32_t words[2];
    uint8_t length;
    uint8_t data[27];
    const uint8_t* longData;  // null: it is in data
};

void pers_SetMonitorState(uint16_t index, ModemLogWay way, bool on);  // any task
void pers_SetMonitorHook(void (*log)(const ModemLogEntry& entry));
void pers_MonitorReport(uint32_t source, uint16_t index, bool received, uint32_t word,
                        uint32_t secondWord, uint16_t length, const uint8_t* data);
