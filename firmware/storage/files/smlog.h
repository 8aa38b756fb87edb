// Event records: what happens to the radio and its calls, for those who look after a fleet. Each
// kind has a file that it fills in a circle, or all leave by a serial port. Any task writes records
// and never waits; what finds no buffer is counted. Start, stop and the port belong to PERS.
#pragma once
#include <cstddef>
#include <cstdint>
#include <ctime>

enum ParamPortsRecordsTo : uint32_t;

enum SmlogClient : uint8_t {  // who writes; its bit in the mask of those that start by themselves
    SMLOG_QUALITY = 1,
    SMLOG_TEST = 3,
    SMLOG_KEYS = 5,
    SMLOG_LOCATION = 6,
    SMLOG_DIAGNOSTICS = 7,
};

struct SmlogClientDescriptor {
    SmlogClient client;
    const char* name;
    const char* path;
    uint32_t fileSize;
    uint16_t payloadSize;
};
inline constexpr SmlogClientDescriptor smlog_clients[] = {
    {SMLOG_DIAGNOSTICS, "DIAGNOSTICS", "SMLOG/1/DIAGNOSTICS-2", 40448, 13},
    {SMLOG_QUALITY, "DMR_MPT_TRUNK_QOS", "SMLOG/1/DMR_MPT_TRUNK_QOS-3", 134144, 60},
    {SMLOG_KEYS, "KEY_PRESS", "SMLOG/1/KEY_PRESS-1", 42496, 14},
    {SMLOG_LOCATION, "LOCATION", "SMLOG/1/LOCATION-1", 42496, 14},
    {SMLOG_TEST, "TEST", "SMLOG/1/TEST-2", 46080, 16},
};

void smlog_Start();
void smlog_Stop();  // until the radio starts again

// Records as their writers fill them: null when there is none to be had.
struct SmlogRecord;
SmlogRecord* smlog_AcquireRecord(SmlogClient client);
uint8_t* smlog_Payload(SmlogRecord* record);
void smlog_SubmitRecord(SmlogRecord* record);

// What is on, now and after the next start.
[[nodiscard]] bool smlog_EnableLogging();  // false: not started
void smlog_DisableLogging();
bool smlog_IsLoggingEnabled();
bool smlog_IsAnyClientReady();
bool smlog_GetAutoStart();
void smlog_SetAutoStart(bool on);
bool smlog_IsClientAutoStart(uint16_t client);
void smlog_SetClientAutoStart(uint16_t client, bool on);

// Runs once, in PERS or its caller: true as soon as records can be written, false when logging is
// off and stays so. While one waits no other is taken.
void smlog_SetReadyListener(void (*listener)(bool ready));

// The time of day; false: nobody has set it.
void smlog_SetClock(bool (*read)(tm* calendar, bool* automatic));

// The port that takes the records in place of the files.
ParamPortsRecordsTo smlog_GetOutputMode();
uint32_t smlogPort_GetPortSelector();
uint8_t smlogPort_GetSpeedCode();
struct SmlogFrame {
    uint8_t* data;  // from osHeap_, the port's from now on
    uint32_t length;
    void (*gone)(uintptr_t context);  // in PERS: sent, or dropped
    uintptr_t context;
};
void smlogPort_SetSender(void (*send)(const SmlogFrame& frame));  // null: the port is closed
