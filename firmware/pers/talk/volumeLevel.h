// The volume on its way to the CP task, the signal as the radio core reports it, and the log of the
// modem. In the task PERS, unless said.
#pragma once
#include "pers/core/persEvents.h"

void sysman_InstallSignalHook();
void sysman_ClearSignalFlags();

// --- Volume

void pers_SelectUnitAll(uint8_t level, uint32_t levelKind);
void pers_RestoreSelectedUnit();
uint8_t pers_GetSelectedUnit();
void pers_SendUnitRequest(uint8_t level, uint8_t unitMark, uint32_t levelKind);
void pers_OnUnitNotice(const RemoteVolume& notice);
void pers_ClearPendingUnit();
void pers_OnUnitSelect(const VolumeRequest& request);

void pers_StartProbe(void (*done)(uint32_t result));  // any task: everything is heard, briefly
bool pers_IsProbing();
void pers_SetProbeMode(bool on);

// --- The switch for audio from outside; stored: it outlives restarts

void pers_SetSwitchOn(bool stored, uint8_t first, uint8_t second);
void pers_SetSwitchOff(bool stored, uint8_t first, uint8_t second);
void pers_ToggleSwitch();
void pers_ApplySwitchAtStart();
bool pers_GetSwitch();

// --- The signal

struct SignalReport {
    uint32_t linkKind;
    uint32_t linkClass;
    uint16_t value;
    uint8_t secondValue;
    uint8_t level;
    uint8_t values[2];
};
void pers_UpdateSignalRecord(const SignalReport& report);
void pers_SendSignalRecord();
void pers_EnableSignalReport();
void pers_PostSignalByteCall(void (*function)(uint8_t value));
uint8_t pers_GetSignalByte();

struct HardwareEvent {
    uint32_t on;
    uint32_t event;  // 26 to 28
};
void pers_NoteHardwareEvent(const HardwareEvent& event);
uint8_t pers_GetHardwareFlags();

// --- The log of the modem, in the CP task

enum : uint16_t { MODEM_LOG_ALL = 15 };
struct ModemLogChoice {
    uint16_t index;    // of 12, or MODEM_LOG_ALL
    uint16_t logKind;  // 1, 2
    uint8_t add;
};
struct ModemLogReport {
    uint64_t ms;
    uint16_t sequence;
    uint32_t word;
    uint16_t index;
    bool first;
    uint32_t words[2];
    uint8_t length;
    uint8_t data[27];
    const uint8_t* longData;  // null: it is in data
};
void pers_SetMonitorState(const ModemLogChoice& choice);
void pers_SetMonitorHook(void (*hook)(const ModemLogReport& report));
void pers_MonitorReport(uint32_t word, uint16_t index, bool first, uint32_t word4, uint32_t word5,
                        const uint8_t* data, uint16_t length);

// --- Others

void pers_ClearHexText();
bool pers_AppendHexText(const char* text);  // false: no hexadecimal text, or too long
void pers_WriteTestRecord(uint8_t first, uint8_t second, uint8_t third);
bool pers_IsTrunkedMonitorBit();  // the channel has positions
uint32_t pers_TypeClass(uint32_t reason);
uint16_t pers_LookupField13B01(uint16_t transmitKey);  // where its audio comes from
