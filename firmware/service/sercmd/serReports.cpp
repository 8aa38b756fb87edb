#include "service/sercmd/serReports.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

#include "cp/audio/alertTones.h"
#include "cp/speaker/audioArb.h"
#include "hal/serial/fifoDev.h"
#include "pers/interface/serviceMessages.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/messages/serialLink.h"
#include "platform/BaseLibrary/numbers.h"
#include "service/sercmd/serCalls.h"

namespace {

constexpr size_t AROUND_PAYLOAD = 11;  // at most: escape, frame, line end, prompt
constexpr size_t LONGEST_PIECE = 180;
constexpr char GOES_ON = '~';
constexpr std::string_view LINE_ENDS = "\r\n";

struct WaitingText {
    char text[380];
    size_t size;

    std::string_view rest() const { return {text, size}; }
    void set(std::string_view from) {  // may be a part of its own
        size = std::min(from.size(), sizeof text);
        memmove(text, from.data(), size);
    }
};

constinit struct {
    uint8_t mask;  // ReportMaskBit
    bool reportsAudio;

    WaitingText longText;
    WaitingText sentences;
    char sentenceHead[10];
    bool isOneSentence;
} self{};

// --- Events

struct EventFields {
    SerProgress code;
    bool firstIsDecimal;
    uint8_t firstDigits;
    uint8_t secondDigits;
};
constexpr EventFields usualFields = {{}, false, 1, 3};
constexpr EventFields eventFields[] = {
    {PROGRESS_CONNECTION, true, 2, 2},
    {PROGRESS_KEY, false, 2, 1},
    {PROGRESS_ENTRY_SELECTED, false, 2, 1},
    {PROGRESS_POSITION_TRIGGERS, false, 4, 0},
};

void tellUpdate(OtapTransferNews news, uint32_t file) {
    const SerCmdLink* link = serCmd_GetLink();
    if (link && link->extended) serCmd_SendProgressEvent(PROGRESS_UPDATE, news, file);
}

void serCmd_ServiceListener(bool isHeard, uint16_t sources) {
    constexpr size_t MOST_LETTERS = 5;
    constexpr struct {
        AudioSource source;
        char letter;
    } letters[] = {{AUDIO_ALERTS, 'c'},         {AUDIO_SIDETONE, 's'},
                   {AUDIO_MICROPHONE, 'm'},     {AUDIO_RESERVED_REQUEST, 'i'},
                   {AUDIO_SERIAL_REQUEST, 'e'}, {AUDIO_HELD_REQUEST, 't'},
                   {AUDIO_APPLICATION, 's'},    {AUDIO_RECEPTION, 'r'}};
    if (!self.reportsAudio) return;
    SerPayload fields;
    for (const auto& row : letters) {
        const bool wants = isHeard && (sources >> row.source & 1) != 0;
        if (wants && fields.size < MOST_LETTERS) fields.character(row.letter);
    }
    serCmd_SendEvent(PROGRESS_AUDIO_SOURCES, fields);
}
void postAudioSources(bool isHeard, uint16_t sources, uint16_t) {
    osMsg_Call<serCmd_ServiceListener>(TASK_ID_PERS, isHeard, sources);
}

// --- Alerts

void serCmd_RadioServiceReport(const AlertStarted& alert) {
    if (alert.alertKind == ALERT_TONE) {
        serCmd_SendMasked(REPORT_TONES, SerPayload().hex(alert.tone, 2));
    } else {
        serCmd_SendMasked(REPORT_ANNOUNCEMENTS,
                          SerPayload().hex(alert.value, 4).hex(alert.recordType, 2));
    }
}

// --- Lines

void writeLine(const char* line) {
    if (serCmd_ReportsAllowed()) serCmd_WriteWhole(line);
}

void writeFrequencies(unsigned receiveHz, unsigned transmitHz) {
    constexpr unsigned MHZ = 1'000'000;
    char line[40];
    baseLib_Snprintf(line, sizeof line, "TxRx:%3u.%06u:%3u.%06u\r", transmitHz / MHZ,
                     transmitHz % MHZ, receiveHz / MHZ, receiveHz % MHZ);
    writeLine(line);
}

void writeDiagnostic(uint16_t rssi, uint16_t bitErrors, uint16_t quality) {
    char errors[8] = "----", percent[4] = "--", line[32];
    if (bitErrors != BIT_ERRORS_NONE) {
        baseLib_Snprintf(errors, sizeof errors, "%d.%02d", bitErrors / 100, bitErrors % 100);
    }
    if (quality != QUALITY_NONE) baseLib_Snprintf(percent, sizeof percent, "%02u", quality / 100u);
    const unsigned level = rssi == UINT16_MAX ? rssi : UINT16_MAX - rssi;
    baseLib_Snprintf(line, sizeof line, "D:%03u:%s:%s\r", level, errors, percent);
    writeLine(line);
}

// Each run of line ends becomes one NUL.
void forwardWritten(DeviceObject*, uintptr_t, uint32_t length, const uint8_t* data) {
    constexpr size_t LONGEST = 255;
    const SerCmdLink* link = serCmd_GetLink();
    if (!link || !link->extended) return;
    SerPayload payload;
    payload.text("09");
    bool lineEnded = false;
    for (const uint8_t byte : std::span(data, length)) {
        const bool endsLine = byte == '\0' || byte == '\n' || byte == '\r';
        if (std::exchange(lineEnded, endsLine) && !endsLine) payload.character('\0');
        if (!endsLine) payload.character(static_cast<char>(byte));
    }
    serCmd_SendReport('w', std::string_view(payload).substr(0, LONGEST));
}

// --- Reports in several frames

void sendWaiting();
void postSendWaiting(uintptr_t) { osMsg_Call<sendWaiting>(TASK_ID_PERS); }

// False: when there is room.
bool sendIfRoom(char frameType, std::string_view payload) {
    DeviceObject* device = serCmd_GetLink()->device;
    const auto needed = static_cast<uint16_t>(payload.size() + AROUND_PAYLOAD);
    if (dev_TxFree(device) < needed) {
        dev_SetTxCallback(device, needed, postSendWaiting);
        return false;
    }
    serCmd_SendReport(frameType, payload);
    return true;
}

bool sendPiece() {
    const std::string_view rest = self.longText.rest();
    const bool isLast = rest.size() < LONGEST_PIECE;
    SerPayload piece;
    piece.text(rest.substr(0, LONGEST_PIECE - 1));
    if (!isLast) piece.character(GOES_ON);
    if (!sendIfRoom('r', piece)) return false;
    self.longText.set(isLast ? "" : rest.substr(LONGEST_PIECE - 2));
    self.longText.text[0] = GOES_ON;
    return true;
}

bool sendSentence() {
    const std::string_view rest = self.sentences.rest();
    const size_t end = self.isOneSentence ? rest.size() : rest.find_first_of(LINE_ENDS);
    SerPayload payload;
    payload.text({self.sentenceHead, sizeof self.sentenceHead}).text(rest.substr(0, end));
    if (!sendIfRoom('l', payload)) return false;
    self.sentences.set(rest.substr(std::min(rest.find('$', end), rest.size())));
    return true;
}

void sendWaiting() {
    while (self.longText.size != 0) {
        if (!sendPiece()) return;
    }
    while (self.sentences.size != 0) {
        if (!sendSentence()) return;
    }
}

}  // namespace

bool serCmd_EventsWanted() { return serCmd_ReportsAllowed() && serCmd_GetLink()->reports.events; }

void serCmd_SendEvent(SerProgress code, std::string_view fields) {
    if (serCmd_EventsWanted()) serCmd_SendReport('p', SerPayload().hex(code, 2).text(fields));
}

void serCmd_SendProgressEvent(SerProgress code, uint32_t a, uint32_t b) {
    const auto* row = std::ranges::find(eventFields, code, &EventFields::code);
    const EventFields& format = row == std::end(eventFields) ? usualFields : *row;
    SerPayload fields;
    if (a != PROGRESS_NO_VALUE && format.firstIsDecimal) fields.decimal(a, format.firstDigits);
    if (a != PROGRESS_NO_VALUE && !format.firstIsDecimal) fields.hex(a, format.firstDigits);
    if (b != PROGRESS_NO_VALUE) fields.hex(b, format.secondDigits);
    serCmd_SendEvent(code, fields);
}
void serCmd_PostProgressEvent(SerProgress code, uint32_t a, uint32_t b) {
    osMsg_Call<serCmd_SendProgressEvent>(TASK_ID_PERS, code, a, b);
}
void serCmd_PostServiceEvent(OtapTransferNews news, uint32_t file) {
    osMsg_Call<tellUpdate>(TASK_ID_PERS, news, file);
}

void serCmd_ReportAudio(bool on) {
    if (std::exchange(self.reportsAudio, on) == on) return;
    if (on) {
        audioArb_AddListener(postAudioSources);
    } else {
        audioArb_RemoveListener(postAudioSources);
    }
}
bool serCmd_ReportsAudio() { return self.reportsAudio; }

SerResult serCmd_CmdReportMask(SerCmdLink&, std::string_view payload) {
    const auto mask = serPayload_Hex(payload);
    if (!mask) return SER_BAD_VALUE;
    const uint32_t changed = std::exchange(self.mask, static_cast<uint8_t>(*mask)) ^ *mask;
    if (changed & REPORT_RECEIVER) serCmd_SendReportSwitch(0, *mask & REPORT_RECEIVER);
    if (changed & REPORT_SWITCH_1) serCmd_SendReportSwitch(1, *mask & REPORT_SWITCH_1);
    const bool hearsOfAlerts = *mask & (REPORT_TONES | REPORT_ANNOUNCEMENTS);
    alertQ_SetStartHook(hearsOfAlerts ? serCmd_RadioServiceReport : nullptr);
    return SER_DONE;
}

void serCmd_SendMasked(ReportMaskBit bit, std::string_view fields) {
    if (self.mask & bit) serCmd_SendReport('i', SerPayload().hex(bit, 2).text(fields));
}

void serCmd_PostTxRxTimes(uint32_t receiveHz, uint32_t transmitHz) {
    osMsg_Call<writeFrequencies>(TASK_ID_PERS, receiveHz, transmitHz);
}
void serCmd_PostDiagnostic(uint16_t rssi, uint16_t bitErrors, uint16_t quality) {
    osMsg_Call<writeDiagnostic>(TASK_ID_PERS, rssi, bitErrors, quality);
}

void serCmd_SendStoredStatus(const SerCmdLink& link, bool asked) {
    const std::string_view position = dataLinkFe_StoredPosition();
    const std::string_view stored = position.empty() ? dataLinkFe_StoredMessage() : position;
    if (!asked && link.reports.payloadOnly && !stored.empty()) {
        serCmd_SendLine(stored);
    } else {
        serCmd_SendFrame('s', stored);
    }
    if (position.empty()) {
        pers_CancelDataHold();
    } else {
        pers_ClearStatusPending();
    }
}

void serCmd_ReportStoredStatus() {
    const SerCmdLink* link = serCmd_GetLink();
    if (!link || link->dataMode || !sdl_IsEnabled() || !link->reports.messages) return;
    serCmd_SendStoredStatus(*link, false);
    if (!link->reports.payloadOnly) serCmd_SendPrompt();
}

void serCmd_SendBlock(const uint8_t* bytes, size_t count) {
    constexpr size_t MOST_BYTES = 63;
    serCmd_SendReport('z', SerPayload().hexBytes(bytes, std::min(count, MOST_BYTES)));
}

void serCmd_ForwardChannel15(bool on) {
    constexpr uint32_t CHANNEL = 15;
    msgDev_Attach(periph_ChannelDevice(CHANNEL), 0, on ? forwardWritten : nullptr);
}

void serCmd_SendSerialLineNotice(bool channelIsBusy) {
    const SerCmdLink* link = serCmd_GetLink();
    if (!link || !link->dataMode || link->lineDelayMs == 0) return;
    periph_PostSetTxDelay(link->channel, SERIAL_OWNER_SERIAL_COMMANDS,
                          channelIsBusy ? link->lineDelayMs : 0);
}

void serCmd_StartPositionOutput(const PositionOutput& output) {
    constexpr uint32_t ALL_SENTENCES = 2;
    constexpr char kinds[] = {'1', '0', '0', '2', '3', '4'};
    if (!serCmd_GetLink() || output.answerKind >= std::size(kinds)) return;
    self.isOneSentence = output.answerKind != ALL_SENTENCES;
    const char status = !self.isOneSentence ? '1' : output.failed ? '3' : '0';
    SerPayload head, text;
    head.character(kinds[output.answerKind]).decimal(output.number, 8).character(status);
    std::copy_n(head.bytes, sizeof self.sentenceHead, self.sentenceHead);
    for (const char character : output.sentences) {
        const bool endsLine = LINE_ENDS.find(character) != std::string_view::npos;
        if (!endsLine || !self.isOneSentence) text.character(character);
    }
    self.sentences.set(text);
    if (text.size == 0) serCmd_SendReport('l', head.character('\0'));
    sendWaiting();
}

void serCmd_SendLongText(std::string_view payload) {
    if (payload.size() < LONGEST_PIECE) return serCmd_SendReport('r', payload);
    if (!serCmd_GetLink()) return;
    self.longText.set(payload);
    sendWaiting();
}

void serCmd_EndLongReports() { self.longText.size = self.sentences.size = 0; }
