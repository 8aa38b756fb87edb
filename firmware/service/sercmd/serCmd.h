// Commands of one letter on a serial port, and what the radio reports there: the link, its frames
// and the table of commands. In the task PERS.
#pragma once
#include "hal/serial/serialChannels.h"
#include "pers/core/serialReports.h"
#include "pers/interface/persMessage.h"
#include "service/sercmd/serPayload.h"

constexpr Requester REQUESTER_SERIAL = {3, 1};

enum SerStartMode : uint32_t {
    SER_START_COMMANDS,
    SER_START_DATA,
    SER_START_REFUSED,
    SER_START_BY_DATA_PATH,  // nothing is received until data want it
};

struct SerReportSwitches {  // as the settings have them, until the controller says otherwise
    bool events;
    bool channel;
    bool channelName;
    bool keys;
    bool callsToOthers;
    bool messages;     // else they wait to be asked for
    bool payloadOnly;  // of a message
};

constexpr uint8_t SER_ESCAPE_COUNT = 3;

struct SerCmdLink {
    DeviceObject* device;
    uint32_t channel;
    char line[180];
    uint16_t length;
    uint64_t lastByteMs;
    bool normalOperation;
    bool hasController;  // somebody has sent a command that was right
    bool asksForMessages;
    bool endsWithLineFeed;
    bool correctsChecksums;  // tells the right one and goes on
    bool extended;           // takes the command w
    SerReportSwitches reports;

    SerStartMode startMode;
    bool allowsDataMode;
    bool dataMode;
    char escapeCharacter = '+';
    bool escapesNever;             // all that comes in data mode is data
    bool withholdsReports = true;  // in data mode
    uint16_t lineDelayMs;          // in data mode, while the channel is busy
    bool sendsIdentity;            // before each short message
    bool takesIdentity;
};

enum SerResult : uint32_t {  // of a command; what isn't done is answered with its number
    SER_DONE = 0,
    SER_UNKNOWN = 1,
    SER_BAD_CHECKSUM = 2,
    SER_BAD_VALUE = 3,
    SER_NOT_NOW = 5,
    SER_NOT_AVAILABLE = 6,
};
enum SerErrorClass : uint8_t { SER_ERROR_OF_COMMAND = 0, SER_ERROR_OF_TEST = 2 };

extern const SerialOwnerOps serCmd_ops;
extern const SerialReports serCmd_reports;

SerCmdLink* serCmd_GetLink();  // null: nobody is there
bool serCmd_HasRadioStarted();
bool serCmd_IsDataMode();
bool serCmd_ReportsAllowed();

void serCmd_OnPersMessage(const TaskMessageBody& body);

void serCmd_ConfigurePort(const SerCmdLink& link);  // for the mode that it is in
// Reads on when so many bytes wait, or after so long (0: no limit).
void serCmd_AwaitBytes(uint16_t count = 1, uint16_t timeoutMs = 0);

// Nothing waits for the port: frames and lines go out whole or not at all. False: not at all.
bool serCmd_SendFrame(char frameType, std::string_view payload);
bool serCmd_SendLine(std::string_view text);
bool serCmd_WriteWhole(std::string_view bytes);
void serCmd_SendPrompt();
void serCmd_SendLineEnd();
void serCmd_WriteRaw(const void* bytes, size_t count);  // what is lost is recorded
// These end with the prompt.
void serCmd_SendReport(char frameType, std::string_view payload);  // if reports are allowed
void serCmd_SendError(SerErrorClass errorClass, uint32_t code);
