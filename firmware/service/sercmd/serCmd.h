// Commands of one letter on a serial port, and what the radio reports there: the link, its frames
// and the table of commands. In the task PERS.
#pragma once
#include <string_view>

#include "hal/serial/serialChannels.h"
#include "pers/core/serialReports.h"
#include "platform/osMsg.h"

enum SerStartMode : uint32_t {
    SER_START_COMMANDS,
    SER_START_DATA,
    SER_START_REFUSED,
    SER_START_BY_DATA_PATH,  // nothing is received until data want it
};

struct SerCmdLink {
    DeviceObject* device;
    uint32_t channel;
    char line[180];
    uint16_t length;
    SerStartMode startMode;
    char escapeCharacter = '+';
    uint8_t escapeCount = 3;
    bool dataMode;
    bool escapesNever;             // all that comes in data mode is data
    bool correctsChecksums;        // tells the right one and goes on
    bool withholdsReports = true;  // in data mode
    bool holdsEscape;
    bool writesWithoutRoom;
    bool normalOperation;
};

extern const SerialOwnerOps serCmd_ops;
extern const SerialReports serCmd_reports;
SerCmdLink* serCmd_GetLink();  // null: nobody is there
bool serCmd_IsDataMode();
bool serCmd_ReportsAllowed();

void serCmd_OnPersMessage(const TaskMessageBody& body);
void serCmd_DeferCallEnd(void (*ended)());  // of a call that the port shows

// Frames go out whole or not at all.
void serCmd_SendFrame(char frameType, std::string_view payload);
void serCmd_WriteRaw(const void* bytes, size_t count);
void serCmd_SendPrompt();
void serCmd_SendLineEnd();

enum SerResult : uint32_t {  // of a command; what isn't done is answered with its number
    SER_DONE = 0,
    SER_UNKNOWN = 1,
    SER_BAD_CHECKSUM = 2,
    SER_BAD_VALUE = 3,
    SER_NOT_NOW = 5,
    SER_NOT_AVAILABLE = 6,
};
