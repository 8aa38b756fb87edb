#include "service/sercmd/serCmd.h"

#include <algorithm>
#include <iterator>

#include "cp/task/powerDown.h"
#include "cp/task/stunKill.h"
#include "pers/core/modes.h"
#include "pers/core/persNotices.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/talk/modemLog.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osBoot.h"
#include "platform/osHeap.h"
#include "platform/osVersion.h"
#include "service/sercmd/serCalls.h"
#include "service/sercmd/serEvents.h"
#include "service/sercmd/serReports.h"
#include "service/sercmd/serTransparent.h"
#include "storage/config/paramDb.h"

namespace {

constexpr char END = '\r';
constexpr char RESTART = '^';
constexpr size_t DIGITS = 2;                   // of a length and of a checksum
constexpr size_t FRAME = 1 + DIGITS + DIGITS;  // beside the payload
constexpr size_t LONGEST_PAYLOAD = 255;

constinit struct {
    SerCmdLink* link;
    bool ready;              // the radio has started
    bool wasOnFirstChannel;  // when it was there last
} self{};

// --- Commands

struct SerialCommandRow {
    char letter;
    uint16_t shortest;  // payload
    uint16_t longest;
    SerResult (*run)(SerCmdLink& link, std::string_view payload);  // null: not available
    bool promptsAgain = false;
};
constexpr SerialCommandRow commands[] = {
    {'d', 2, 180, nullptr},
    {'g', 1, 7, serCmd_CmdGoChannel},
    {'c', 0, 2, nullptr},
    {'f', 1, 9, nullptr},
    {'i', 2, 2, nullptr},
    {'q', 0, 5, nullptr, true},
    {'t', 1, 2, nullptr},
    {'v', 2, 32, nullptr},
    {'s', 10, 42, nullptr},
    {'w', 4, 2056, nullptr},
    {'a', 13, 144, nullptr},
    {'z', 3, 131, nullptr},
    {'e', 1, 20, [](SerCmdLink&, std::string_view) { return SER_DONE; }},
    {'b', 5, 255, nullptr},
    {'y', 0, 140, nullptr},
    {'p', 2, 5, nullptr},
    {'u', 2, 8, nullptr},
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

bool parseHex(std::string_view text, size_t place, uint32_t* value) {
    return text.size() >= place + DIGITS && baseLib_ParseHex(DIGITS, text.data() + place, value);
}

SerResult serCmd_Dispatch(SerCmdLink& link, std::string_view line) {
    if (radioSvc_IsKilled()) return SER_DONE;
    serCmd_SendPrompt();
    if (line.size() == 2 && runLocal(link, line)) return SER_DONE;

    uint32_t checksum;
    if (line.size() < DIGITS || !parseHex(line, line.size() - DIGITS, &checksum)) {
        return SER_BAD_CHECKSUM;
    }
    const uint8_t right = baseLib_Checksum8(line.size() - DIGITS, line.data());
    if (checksum != right) {
        if (!link.correctsChecksums) return SER_BAD_CHECKSUM;
        char answer[DIGITS + 1] = {'\0', '\0', END};
        baseLib_ByteToHex(right, answer);
        serCmd_WriteRaw(answer, sizeof answer);
    }

    const auto* row = std::ranges::find(commands, line[0], &SerialCommandRow::letter);
    if (row == std::end(commands)) return SER_UNKNOWN;
    uint32_t length;
    if (line.size() < FRAME || !parseHex(line, 1, &length) || length != line.size() - FRAME ||
        length < row->shortest || length > row->longest) {
        return SER_BAD_VALUE;
    }
    if (!row->run) return SER_NOT_AVAILABLE;
    const SerResult result = row->run(link, line.substr(1 + DIGITS, length));
    if (result == SER_DONE && row->promptsAgain) serCmd_SendPrompt();
    return result;
}

void dispatch(SerCmdLink& link) {
    const SerResult result = serCmd_Dispatch(link, {link.line, link.length});
    link.length = 0;
    if (result == SER_DONE) return;
    char code[] = "000";  // its class, and two digits
    baseLib_TwoDigits(result, code + 1);
    serCmd_SendFrame('e', {code, 3});
    serCmd_SendPrompt();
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

// A status or a message may hold ends of lines, as far as its length says. A length beyond the
// line is a disturbed one.
bool isInsidePayload(const SerCmdLink& link) {
    uint32_t length;
    if (link.line[0] != 'a' && link.line[0] != 's') return false;
    if (!parseHex({link.line, link.length}, 1, &length)) return false;
    return length + FRAME <= sizeof link.line && link.length < length + FRAME;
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

void serCmd_Receive();
void serCmd_RxNotify(uintptr_t) { osMsg_Call<serCmd_Receive>(TASK_ID_PERS); }

void discard(const SerCmdLink& link) {
    constexpr uint16_t QUIET_MS = 400;
    char bytes[600];
    const uint16_t count = dev_Read(link.device, bytes, sizeof bytes);
    if (std::count(bytes, bytes + count, RESTART) > 0) powerDown_RequestOnce();
    dev_SetRxCallback(link.device, 1, QUIET_MS, serCmd_RxNotify);
}

void serCmd_Receive() {
    if (!self.link) return;
    SerCmdLink& link = *self.link;
    if (!self.ready) return discard(link);
    if (link.dataMode) return serCmd_ReceiveData(link);
    char byte;
    while (self.link == &link && dev_Read(link.device, &byte, 1) == 1) takeByte(link, byte);
    if (self.link == &link) dev_SetRxCallback(link.device, 1, 0, serCmd_RxNotify);
}

// --- The port comes and goes, as the network task says

void configurePort(DeviceObject* device, ParamField speed, ParamField flow) {
    UartConfig config;
    dev_GetConfig(device, &config);
    const uint32_t wanted = paramDb_ReadField(speed);
    if (wanted <= SERIAL_SPEED_460800) config.speed = static_cast<SerialSpeed>(wanted);
    const uint32_t wantedFlow = paramDb_ReadField(flow);
    if (wantedFlow <= FLOW_CONTROL_RTS_CTS) config.flowControl = FlowControl{wantedFlow};
    config.xon = static_cast<uint8_t>(paramDb_ReadField(ports_xon));
    config.xoff = static_cast<uint8_t>(paramDb_ReadField(ports_xoff));
    dev_SetConfig(device, config);
}

SerStartMode startModeOfSettings() {
    const uint32_t mode = paramDb_ReadField(ports_startMode);
    if (mode <= SER_START_BY_DATA_PATH && mode != SER_START_REFUSED) {
        return static_cast<SerStartMode>(mode);
    }
    sysErr_Record(855, mode);
    return mode == SER_START_REFUSED ? SER_START_REFUSED : SER_START_COMMANDS;
}

void start(SerCmdLink& link) {
    switch (link.startMode) {
        case SER_START_COMMANDS:
            configurePort(link.device, ports_commandSpeed, ports_commandFlow);
            dev_SetRxCallback(link.device, 1, 0, serCmd_RxNotify);
            return;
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
        .escapesNever = paramDb_IsLoaded(1) && paramDb_ReadField(ports_noEscape) != 0,
        .normalOperation = sysman_IsNormalOperation(),
    };
    SerCmdLink& link = *self.link;
    self.wasOnFirstChannel = link.channel == 0;
    pers_SetMonitorState(MODEM_LOG_ALL, MODEM_LOG_RECEIVED, false);
    pers_SetMonitorState(MODEM_LOG_ALL, MODEM_LOG_SENT, false);
    if (link.normalOperation) link.startMode = startModeOfSettings();
    start(link);
    if (link.normalOperation) serCmd_UpdateDataPath();
    serCmd_SendLineEnd();
    if (!self.ready) return;
    serCmd_SendPrompt();
    if (link.dataMode) serCmd_SendLineEnd();
}

void detach(DeviceObject* device) {
    if (!self.link || self.link->device != device) return;
    osHeap_Free(self.link);
    self.link = nullptr;
    serCmd_UpdateDataPath();  // nobody reads the port's next bytes as data to send
}

// --- What happens in the radio

void onStarted() {
    if (self.ready) return;
    self.ready = true;
    if (!self.link) return;
    serCmd_PostProgressEvent(PROGRESS_STARTED, self.link->startMode);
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
};

SerCmdLink* serCmd_GetLink() { return self.link; }
bool serCmd_IsDataMode() { return self.link && self.link->dataMode; }
bool serCmd_ReportsAllowed() {
    return self.link && !(self.link->dataMode && self.link->withholdsReports);
}

void serCmd_OnPersMessage(const TaskMessageBody& body) {
    osMsg_Dispatch<messages>(body);
    if (self.link) serCmd_TranslateRadioEvent(body);
}

void serCmd_SendFrame(char frameType, std::string_view payload) {
    if (!self.link) return;
    const SerCmdLink& link = *self.link;
    if (payload.size() > LONGEST_PAYLOAD) {
        sysErr_Record(140, static_cast<uint8_t>(frameType), payload.size());
        return;
    }
    char bytes[UINT8_MAX + FRAME + LONGEST_PAYLOAD + 2];
    char* const frame =
        link.dataMode ? std::fill_n(bytes, link.escapeCount, link.escapeCharacter) : bytes;
    char* next = frame;
    *next++ = frameType;
    baseLib_ByteToHex(static_cast<uint8_t>(payload.size()), next);
    next = std::ranges::copy(payload, next + DIGITS).out;
    baseLib_ByteToHex(baseLib_Checksum8(next - frame, frame), next);
    next += DIGITS;
    *next++ = END;
    if (paramDb_ReadField(ports_crLf) != 0) *next++ = '\n';
    const size_t length = next - bytes;
    if (link.writesWithoutRoom || dev_TxFree(link.device) >= length) {
        serCmd_WriteRaw(bytes, length);
    }
}

void serCmd_WriteRaw(const void* bytes, size_t count) {
    if (!self.link) return;
    const uint16_t written = dev_Write(self.link->device, bytes, static_cast<uint32_t>(count));
    if (written < count) sysErr_Record(68, count - written);
}
void serCmd_SendPrompt() {
    if (!serCmd_IsDataMode()) serCmd_WriteRaw(".", 1);
}
void serCmd_SendLineEnd() {
    serCmd_WriteRaw("\r\n", paramDb_IsLoaded(1) && paramDb_ReadField(ports_crLf) != 0 ? 2 : 1);
}
