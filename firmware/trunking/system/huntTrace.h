// The running log of trunking (hunt_): short lines for the data terminal, each with "05", the time
// and a carriage return. Any task may write.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "platform/BaseLibrary/sidata.h"

constexpr size_t HUNT_TRACE_LONGEST = 81;  // a whole line
constexpr size_t HUNT_TRACE_CONTENT = 67;  // between the time and the line's end

// For those who build their own lines. Both give the place behind what they have written.
char* hunt_WriteTraceTimestamp(char* line);
char* hunt_AppendTraceLineEnd(char* position);
void hunt_SendTraceText(const char* line, size_t length);
void hunt_SendStateTrace(const char* line, size_t length);  // if the terminal takes it

// A machine's line. Empty texts and numbers that are 0 are left out.
void hunt_TraceLine(const char* event, const char* state, const char* extra = "", uint16_t a = 0,
                    uint16_t b = 0);

struct HuntChannelText {
    char text[9];
};
HuntChannelText hunt_FormatChannelText(uint16_t key);  // "CH=0005"; "CH=10005" in timeslot 1

enum HuntTraceFields : uint8_t {  // what a and b are
    HUNT_FIELDS_NONE,
    HUNT_FIELDS_CHANNEL,
    HUNT_FIELDS_AREA,
    HUNT_FIELDS_SYSTEM_RSSI,
    HUNT_FIELDS_CHANNEL_RSSI,
    HUNT_FIELDS_CHANNEL_SYSTEM,
    HUNT_FIELDS_THRESHOLD,
    HUNT_FIELDS_NUMBERS,
    HUNT_FIELDS_PRIORITY_RSSI,
    HUNT_FIELDS_PRIORITIES,
};
void hunt_TraceEvent(std::string_view text, HuntTraceFields fields = HUNT_FIELDS_NONE,
                     uint16_t a = 0, uint16_t b = 0);

enum HuntTraceCode : uint8_t {
    HUNT_TRACE_SINGLE_HUNT,
    HUNT_TRACE_RESUMING_HUNT,
    HUNT_TRACE_IN_CALL_HUNT,
    HUNT_TRACE_ADJACENT_HUNT,
    HUNT_TRACE_PREFERRED_HUNT,
    HUNT_TRACE_COMPREHENSIVE_HUNT,
    HUNT_TRACE_BACKGROUND_BEGINS,
    HUNT_TRACE_VOTE_LEVEL,
    HUNT_TRACE_MOVE_HUNT,
    HUNT_TRACE_SITE_HUNT,
    HUNT_TRACE_SITE_HUNT_END,
    HUNT_TRACE_REG_ATTEMPT,
    HUNT_TRACE_GTC,
    HUNT_TRACE_VOTE_BROADCAST,
    HUNT_TRACE_ADJACENT_BROADCAST,
    HUNT_TRACE_OUT_OF_LOCK,
    HUNT_TRACE_IN_LOCK,
    HUNT_TRACE_SIGNAL,
    HUNT_TRACE_VOTE_BEGINS,
    HUNT_TRACE_DEBUG,
    HUNT_TRACE_BACKGROUND_SAMPLE,
    HUNT_TRACE_OFFSET_TIMING,
    HUNT_TRACE_SELECTION,
    HUNT_TRACE_VOTE_THRESHOLD,
    HUNT_TRACE_VOTE_MARGIN,
    HUNT_TRACE_VOTE_PRIORITIES,
};
void hunt_TraceHuntEvent(HuntTraceCode code, uint16_t a = 0, uint16_t b = 0);
// A level in 0.1 dBm, as the lines have it behind "RSSI=-".
constexpr uint16_t hunt_TraceRssi(int level) { return static_cast<uint16_t>(level / -10); }

void hunt_TraceServiceMode(bool inService, uint32_t modeIndex);  // 0 MPT1327, 1 DMR
enum TracedCallPhase : uint32_t {  // MPT1327 and DMR number their phases alike
    TRACED_INACTIVE,
    TRACED_OUTGOING,
    TRACED_INCOMING,
    TRACED_PAYLOAD,
    TRACED_TX_INTERRUPT,
    TRACED_STOPPED,
};
void hunt_TraceCallPhase(uint32_t phase, uint32_t former);
void hunt_TraceCurrentChannel(uint16_t key, uint16_t system, uint16_t rssi);

struct HuntGasTrace {  // a line of the group service
    char text[31];
    uint8_t length;
};
void hunt_PostGasTrace(const HuntGasTrace& line);

// The console's command that shows and sets the trace flags.
void hunt_OnTraceFlagsCommand(const TestCommandBlock& command, TestCommandResult& result);
