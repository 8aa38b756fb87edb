// What the radio tells a serial port unasked: events, messages, positions and measurements. In the
// task PERS, unless said.
#pragma once
#include "otap/transfer/otapDispatch.h"
#include "service/sercmd/serCmd.h"

// --- Events: frames of type p

bool serCmd_EventsWanted();
void serCmd_SendEvent(SerProgress code, std::string_view fields);
void serCmd_SendProgressEvent(SerProgress code, uint32_t a = PROGRESS_NO_VALUE,
                              uint32_t b = PROGRESS_NO_VALUE);
// Any task.
void serCmd_PostProgressEvent(SerProgress code, uint32_t a, uint32_t b);
void serCmd_PostServiceEvent(OtapTransferNews news, uint32_t file);

// Who wants the speaker, and where speech is taken from.
void serCmd_ReportAudio(bool on);
bool serCmd_ReportsAudio();

// --- Frames of type i, each with a bit of a mask

enum ReportMaskBit : uint8_t {
    REPORT_RECEIVER = 0x01,
    REPORT_TONES = 0x02,  // that the radio sounds
    REPORT_SWITCH_1 = 0x08,
    REPORT_HEARING = 0x10,  // the speaker, and the monitor's level
    REPORT_ANNOUNCEMENTS = 0x20,
};
SerResult serCmd_CmdReportMask(SerCmdLink& link, std::string_view payload);
void serCmd_SendMasked(ReportMaskBit bit, std::string_view fields);

// --- Lines without a frame. Any task.

void serCmd_PostTxRxTimes(uint32_t receiveHz, uint32_t transmitHz);
void serCmd_PostDiagnostic(uint16_t rssi, uint16_t bitErrors, uint16_t quality);

// --- What has been received

void serCmd_SendStoredStatus(const SerCmdLink& link, bool asked);
void serCmd_ReportStoredStatus();
void serCmd_SendBlock(const uint8_t* bytes, size_t count);
void serCmd_ForwardChannel15(bool on);  // what is written to that serial channel
void serCmd_SendSerialLineNotice(bool channelIsBusy);

// --- Reports in several frames, each of which waits for room

struct PositionOutput {
    uint32_t number;
    uint32_t answerKind;  // 0 to 5
    bool failed;
    std::string_view sentences;
};
void serCmd_StartPositionOutput(const PositionOutput& output);
void serCmd_SendLongText(std::string_view payload);  // of type r
void serCmd_EndLongReports();
