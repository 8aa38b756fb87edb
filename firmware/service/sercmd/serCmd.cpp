#include "service/sercmd/serCmd.h"

#include <algorithm>
#include <iterator>

#include "cp/task/powerDown.h"
#include "cp/task/stunKill.h"
#include "pers/channel/channelUsers.h"
#include "pers/core/modes.h"
#include "pers/core/persNotices.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/messages/dmrInbox.h"
#include "pers/talk/modemLog.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "service/sercmd/serCalls.h"
#include "service/sercmd/serEvents.h"
#include "service/sercmd/serExtended.h"
#include "service/sercmd/serMessages.h"
#include "service/sercmd/serParameters.h"
#include "service/sercmd/serQueries.h"
#include "service/sercmd/serReports.h"
#include "service/sercmd/serTestBridge.h"
#include "service/sercmd/serTransparent.h"
#include "settings/links.h"
#include "storage/config/paramDb.h"

namespace {

constexpr char END = '\r';
constexpr char RESTART = '^';
constexpr size_t DIGITS = 2;                   // of a length and of a checksum
constexpr size_t FRAME = 1 + DIGITS + DIGITS;  // beside the payload
constexpr size_t LONGEST_PAYLOAD = 255;
constexpr uint16_t PAYLOAD_GOES_ON_MS = 1000;
constexpr uint16_t MOST_PENDING = 30;  // messages, of all tasks

constinit struct {
    SerCmdLink* link;
    bool ready;              // the radio has started
    bool wasOnFirstChannel;  // when it was there last
} self{};

// --- Commands

SerResult serCmd_CmdIgnore(SerCmdLink&, std::string_view) { return SER_DONE; }
SerResult serCmd_CmdUnsupported(SerCmdLink&, std::string_view) {
    sysErr_Record(254);
    return SER_NOT_AVAILABLE;
}
// Nothing in this radio takes what these two pass on.
SerResult serCmd_CmdForward(SerCmdLink&, std::string_view) { return SER_UNKNOWN; }
SerResult serCmd_CmdRequest(SerCmdLink&, std::string_view) { return SER_UNKNOWN; }

struct SerialCommandRow {
    char letter;
    uint16_t shortest;  // payload
    uint16_t longest;
    SerResult (*run)(SerCmdLink& link, std::string_view payload);
    bool promptsAgain = false;
};
constexpr SerialCommandRow commands[] = {
    {'d', 2, 180, serCmd_CmdDial},        {'g', 1, 7, serCmd_CmdGoChannel},
    {'c', 0, 2, serCmd_CmdClear},         {'f', 1, 9, serCmd_CmdParameter},
    {'i', 2, 2, serCmd_CmdReportMask},    {'q', 0, 5, serCmd_CmdQuery, true},
    {'t', 1, 2, serCmd_CmdDataMode},      {'v', 2, 32, serCmd_CmdKey},
    {'s', 10, 42, serCmd_CmdStatus},      {'w', 4, 2056, serCmd_CmdExtended},
    {'a', 13, 144, serCmd_CmdData},       {'z', 3, 131, serCmd_CmdBlock},
    {'e', 1, 20, serCmd_CmdIgnore},       {'b', 5, 255, serCmd_CmdForward},
    {'y', 0, 140, serCmd_CmdUnsupported}, {'p', 2, 5, serCmd_CmdPassValue},
    {'u', 2, 8, serCmd_CmdRequest},
};

// Two letters, without a checksum. False: none of them.
bool runLocal(SerCmdLink& link, std::string_view line) {
    if (line == "f!" || line == "f*") {
        link.correctsChecksums = line[1] == '*';
    } else if (line == "fv") {
        serCmd_SendFrame(' ', baseLib_VersionString());
    } else {
        return line == "f[" || line == "f]";
    }
    return true;
}

SerResult serCmd_Dispatch(SerCmdLink& link, std::string_view line) {
    if (radioSvc_IsKilled()) return SER_DONE;
    serCmd_SendPrompt();
    if (runLocal(link, line)) return SER_DONE;

    if (line.size() < DIGITS) return SER_BAD_CHECKSUM;
    const auto checksum = serPayload_Hex(line, line.size() - DIGITS);
    const uint8_t right = baseLib_Checksum8(line.size() - DIGITS, line.data());
    if (checksum != right) {
        if (!checksum || !link.correctsChecksums) return SER_BAD_CHECKSUM;
        serCmd_WriteWhole(SerPayload().hex(right, DIGITS).character(END));
    }

    const auto* row = std::ranges::find(commands, line[0], &SerialCommandRow::letter);
    if (row == std::end(commands)) return SER_UNKNOWN;
    const auto length = serPayload_Hex(line, 1, DIGITS);
    if (!length || *length + FRAME != line.size() || length < row->shortest ||
        length > row->longest) {
        return SER_BAD_VALUE;
    }
    link.hasController = true;
    const SerResult result = row->run(link, line.substr(1 + DIGITS, *length));
    if (result == SER_DONE && row->promptsAgain) serCmd_SendPrompt();
    return result;
}

void dispatch(SerCmdLink& link) {
    const SerResult result = serCmd_Dispatch(link, {link.line, link.length});
    link.length = 0;
    const bool getsMessages = link.reports.messages || link.asksForMessages;
    dmrRx_SetController(link.hasController && getsMessages && !link.dataMode);
    if (result != SER_DONE) serCmd_SendError(SER_ERROR_OF_COMMAND, result);
}

// --- Received bytes

// The boot loader listens on this port then.
void requestRestart(const SerCmdLink& link) {
    const uint32_t channel = link.channel;
    periph_PostRelease(channel);
    osTask_SetBootArgument(0);
    osTask_SetBootLoaderLetter(channel == 0 ? 'A' : '\0');
    powerDown_RequestOnce();
}

// A status or a message may hold ends of lines, as far as its length says. A length beyond what
// the command takes is a disturbed one.
bool isInsidePayload(const SerCmdLink& link) {
    if ((link.line[0] != 'a' && link.line[0] != 's') || link.length <= DIGITS) return false;
    const auto length = serPayload_Hex({link.line, link.length}, 1, DIGITS);
    if (!length) sysErr_Record(548);
    const auto* row = std::ranges::find(commands, link.line[0], &SerialCommandRow::letter);
    return length && *length <= row->longest && *length + FRAME <= sizeof link.line &&
           link.length < *length + FRAME;
}

void takeByte(SerCmdLink& link, char byte) {
    const bool isLetter = (byte >= 'A' && byte <= 'Z') || (byte >= 'a' && byte <= 'z');
    if (link.length == 0) {
        if (byte == RESTART) return requestRestart(link);
        if (isLetter) link.line[link.length++] = byte;
    } else if (byte == END && !isInsidePayload(link)) {
        dispatch(link);
    } else if (link.length < sizeof link.line) {
        link.line[link.length++] = byte;
    }
}

// Where a payload seems to go on behind the end of a line, the length may be a disturbed one. Then
// nothing follows, and the next line must not be taken for the rest.
bool awaitsPayload(const SerCmdLink& link) {
    return link.length != 0 && link.line[link.length - 1] == END;
}
void endStoppedPayload(SerCmdLink& link) {
    if (!awaitsPayload(link)) return;
    if (osClock_Milliseconds() - link.lastByteMs < PAYLOAD_GOES_ON_MS) return;
    link.length--;
    dispatch(link);
}

void discard(const SerCmdLink& link) {
    constexpr uint16_t QUIET_MS = 400;
    char bytes[600];
    const uint16_t count = dev_Read(link.device, bytes, sizeof bytes);
    if (std::count(bytes, bytes + count, RESTART) > 0) powerDown_RequestOnce();
    serCmd_AwaitBytes(1, QUIET_MS);
}

uintptr_t awaitMore(uintptr_t) {
    if (!self.link) return 0;
    serCmd_AwaitBytes(1, awaitsPayload(*self.link) ? PAYLOAD_GOES_ON_MS : 0);
    return 0;
}

// What follows the end of PTT is for the time behind it. While the radio still transmits, a call or
// a channel would be refused, and the next PTT reach the former party.
bool awaitEndOfSpeech() {
    constexpr uint16_t MORE_THAN_COME = 600, LOOK_AGAIN_MS = 10;
    if (!pers_IsSerialTalkEnding()) return false;
    serCmd_AwaitBytes(MORE_THAN_COME, LOOK_AGAIN_MS);
    return true;
}

// A line at a time: what it has asked for is under way before the next one is read. A network may
// bring lines faster than the display can follow, which then has its turn.
void serCmd_Receive() {
    if (!self.link || !periph_ChannelOwner(SERIAL_OWNER_SERIAL_COMMANDS, self.link->channel))
        return;
    SerCmdLink& link = *self.link;
    if (!self.ready) return discard(link);
    if (link.dataMode) return serCmd_ReceiveData(link);
    if (link.length == 0 && awaitEndOfSpeech()) return;
    endStoppedPayload(link);
    for (char byte; dev_Read(link.device, &byte, 1) == 1;) {
        link.lastByteMs = osClock_Milliseconds();
        takeByte(link, byte);
        if (link.length == 0 && (byte == END || byte == RESTART)) break;
    }
    if (osTask_PendingTotal() > MOST_PENDING) {
        osTask_RunWhenIdle(awaitMore, 0);
    } else {
        awaitMore(0);
    }
}
void serCmd_RxNotify(uintptr_t) { osMsg_Call<serCmd_Receive>(TASK_ID_PERS); }

// --- The port comes and goes, as the network task says

SerStartMode startModeOfSettings() {
    const uint32_t mode = paramDb_ReadField(ports_startMode);
    if (mode <= SER_START_BY_DATA_PATH && mode != SER_START_REFUSED) {
        return static_cast<SerStartMode>(mode);
    }
    sysErr_Record(855, mode);
    return mode == SER_START_REFUSED ? SER_START_REFUSED : SER_START_COMMANDS;
}

void readSettings(SerCmdLink& link) {
    if (!paramDb_IsLoaded(1)) {
        sysErr_Record(855);
        return;
    }
    const auto isOn = [](ParamField field) { return paramDb_ReadField(field) != 0; };
    link.endsWithLineFeed = isOn(ports_crLf);
    link.reports = {.events = isOn(ports_events),
                    .channel = isOn(ports_reportsChannel),
                    .keys = isOn(ports_reportsKeys),
                    .callsToOthers = isOn(ports_reportsOthers),
                    .messages = isOn(ports_reportsMessages),
                    .payloadOnly = isOn(ports_payloadOnly)};
    if (link.normalOperation) link.startMode = startModeOfSettings();
    link.allowsDataMode = isOn(ports_dataMode);
    link.escapesNever = isOn(ports_noEscape);
    link.lineDelayMs = static_cast<uint16_t>(paramDb_ReadField(ports_lineDelayMs));
    link.sendsIdentity = isOn(ports_sendsIdentity);
    link.takesIdentity = isOn(ports_takesIdentity);
}

void start(SerCmdLink& link) {
    switch (link.startMode) {
        case SER_START_COMMANDS:
            serCmd_ConfigurePort(link);
            return serCmd_AwaitBytes();
        case SER_START_DATA:
            return serCmd_EnterDataMode(link);
        case SER_START_REFUSED:
        case SER_START_BY_DATA_PATH:
            return;
    }
}

void attach(DeviceObject* device) {
    if (self.link) return;
    self.link = new (osHeap_Alloc(sizeof(SerCmdLink))) SerCmdLink{
        .device = device,
        .channel = periph_ChannelOfDevice(device),
        .normalOperation = sysman_IsNormalOperation(),
    };
    SerCmdLink& link = *self.link;
    self.wasOnFirstChannel = link.channel == 0;
    readSettings(link);
    pers_SetMonitorState(MODEM_LOG_ALL, MODEM_LOG_RECEIVED, false);
    pers_SetMonitorState(MODEM_LOG_ALL, MODEM_LOG_SENT, false);
    serCmd_TestDone();
    serCmd_ResetDataPath();
    if (link.normalOperation) pers_CancelDataHold();
    start(link);
    if (link.normalOperation) serCmd_UpdateDataPath();
    serCmd_SendLineEnd();
    if (self.ready) serCmd_SendPrompt();
    if (self.ready && link.dataMode) serCmd_SendLineEnd();
    if (link.normalOperation) dataLinkFe_Notify1816(link.dataMode);
}

void detach(DeviceObject* device) {
    if (!self.link || self.link->device != device) return;
    osHeap_Free(self.link);
    self.link = nullptr;
    dmrRx_SetController(false);
    serCmd_EndLongReports();
    serCmd_EndDataReports();
    serCmd_ResetDataPath();
    serCmd_UpdateDataPath();  // nobody reads the port's next bytes as data to send
}

// The next one begins with a line of his own, which is no data.
void onControllerLeft(DeviceObject* device, bool isReplaced) {
    if (!self.link || self.link->device != device) return;
    SerCmdLink& link = *self.link;
    link.length = 0;
    link.hasController = link.asksForMessages = false;
    dmrRx_SetController(false);
    serCmd_LetGo(link);
    serCmd_AbandonTransmitTest();
    serCmd_BlockAbandon();
    if (link.dataMode && paramDb_ReadField(ports_startMode) != SER_START_DATA) {
        serCmd_EndDataMode(link, isReplaced);
    }
}

// --- What happens in the radio, with or without a link

void onStarted() {
    if (self.ready) return;
    self.ready = true;
    if (!self.link) return;
    serCmd_SendProgressEvent(PROGRESS_STARTED, self.link->startMode);
    if (self.link->startMode == SER_START_DATA) serCmd_EnterDataMode(*self.link);
}

// Somebody has given the first port back, and begins again.
void onUserInterfaceStarted(const UserInterfaceStarted& notice) {
    const bool isBack = notice.result == 1 && self.wasOnFirstChannel;
    if (self.link || !isBack || periph_ChannelBusy(0)) return;
    periph_PostToLowLatency(0, SERIAL_OWNER_SERIAL_COMMANDS, &serCmd_ops);
    self.ready = false;
    osMsg_SendEvent(TASK_ID_PERS, NOTICE_STARTED);
}

constexpr MsgRow messages[] = {
    on<UserInterfaceStarted::ID, onUserInterfaceStarted>,
    on<SelectionNotice::ID, serCmd_OnChannelSelected>,
    on<ChannelDialAnswer::ID, serCmd_OnChannelDialAnswer>,
    on<NOTICE_STARTED, onStarted>,
};

}  // namespace

const SerialOwnerOps serCmd_ops = {
    .open =
        [](DeviceObject* device, SerialOwner) {
            osMsg_Call<attach>(TASK_ID_PERS, device);
            return 0;
        },
    .close = [](DeviceObject* device) { osMsg_Call<detach>(TASK_ID_PERS, device); },
    .left = onControllerLeft,
};

const SerialReports serCmd_reports = {
    .progress = serCmd_SendProgressEvent,
    .postProgress = serCmd_PostProgressEvent,
    .postFrequencies = serCmd_PostTxRxTimes,
    .postDiagnostic = serCmd_PostDiagnostic,
    .postModemLog = serCmd_PostModemLog,
    .callDone = serCmd_RelayRequest1c17,
    .tonesDone = serCmd_RelayTonesRequest1c17,
    .deferCallEnd = serCmd_DeferCallEnd,
    .setCallHold = serCmd_SetCallHold,
    .setPassValueConsumer = serCmd_SetPassValueConsumer,
    .isDataMode = serCmd_IsDataMode,
    .writeData = serCmd_WriteRaw,
    .pauseData = serCmd_SetDataPending,
    .updateDataPath = serCmd_UpdateDataPath,
    .rearmReceive = serCmd_RearmReceive,
    .resumeAfterData = serCmd_ResumeAfterData,
    .postDataProvider = serCmd_RegisterDataProvider,
    .postProviderReport = serCmd_DataProviderReport,
};

SerCmdLink* serCmd_GetLink() { return self.link; }
bool serCmd_HasRadioStarted() { return self.ready; }
bool serCmd_IsDataMode() { return self.link && self.link->dataMode; }
bool serCmd_ReportsAllowed() {
    return self.link && !(self.link->dataMode && self.link->withholdsReports);
}

void serCmd_OnPersMessage(const TaskMessageBody& body) {
    osMsg_Dispatch<messages>(body);
    if (self.link) serCmd_TranslateRadioEvent(body);
}

void serCmd_ConfigurePort(const SerCmdLink& link) {
    if (!paramDb_IsLoaded(1)) return;
    UartConfig config;
    dev_GetConfig(link.device, &config);
    const uint32_t speed = paramDb_ReadField(link.dataMode ? ports_dataSpeed : ports_commandSpeed);
    if (speed <= SERIAL_SPEED_460800) config.speed = static_cast<SerialSpeed>(speed);
    const uint32_t flow = paramDb_ReadField(link.dataMode ? ports_dataFlow : ports_commandFlow);
    if (flow <= FLOW_CONTROL_RTS_CTS) config.flowControl = FlowControl{flow};
    config.xon = static_cast<uint8_t>(paramDb_ReadField(ports_xon));
    config.xoff = static_cast<uint8_t>(paramDb_ReadField(ports_xoff));
    dev_SetConfig(link.device, config);
}

void serCmd_AwaitBytes(uint16_t count, uint16_t timeoutMs) {
    if (self.link) dev_SetRxCallback(self.link->device, count, timeoutMs, serCmd_RxNotify);
}

bool serCmd_SendFrame(char frameType, std::string_view payload) {
    if (!self.link) return false;
    if (payload.size() > LONGEST_PAYLOAD) {
        sysErr_Record(140, static_cast<uint8_t>(frameType), payload.size());
        return false;
    }
    SerPayload line;
    while (self.link->dataMode && line.size < SER_ESCAPE_COUNT) {
        line.character(self.link->escapeCharacter);
    }
    const size_t start = line.size;
    line.character(frameType).hex(static_cast<uint32_t>(payload.size()), DIGITS).text(payload);
    line.hex(baseLib_Checksum8(line.size - start, line.bytes + start), DIGITS);
    return serCmd_SendLine(line);
}

bool serCmd_SendLine(std::string_view text) {
    if (!self.link) return false;
    return serCmd_WriteWhole(
        SerPayload().text(text).text(self.link->endsWithLineFeed ? "\r\n" : "\r"));
}
void serCmd_SendLineEnd() { serCmd_SendLine(""); }
void serCmd_SendPrompt() {
    if (!serCmd_IsDataMode()) serCmd_WriteWhole(".");
}

bool serCmd_WriteWhole(std::string_view bytes) {
    if (!self.link || dev_TxFree(self.link->device) < bytes.size()) return false;
    serCmd_WriteRaw(bytes.data(), bytes.size());
    return true;
}

void serCmd_WriteRaw(const void* bytes, size_t count) {
    if (!self.link) return;
    const uint16_t written = dev_Write(self.link->device, bytes, static_cast<uint32_t>(count));
    if (written < count) sysErr_Record(68, count - written);
}

void serCmd_SendReport(char frameType, std::string_view payload) {
    if (serCmd_ReportsAllowed() && serCmd_SendFrame(frameType, payload)) serCmd_SendPrompt();
}
void serCmd_SendError(SerErrorClass errorClass, uint32_t code) {
    serCmd_SendReport('e', SerPayload().decimal(errorClass, 1).decimal(code, 2));
}
