// DTMF as the user presses keys (cpDtmf_): a tone lasts as long as its key is down, but no less
// than its time, and keeps a gap to the next one. The owner makes the tones. In the CP task.
#pragma once
#include <optional>

#include "platform/osMsg.h"

constexpr uint8_t DTMF_HASH = 14, DTMF_STAR = 15, DTMF_PAUSE = 16;
std::optional<uint8_t> cpDtmf_CharToCode(char character);  // 0 to 9, A to D, # * -

struct DigitTimingRecord {
    TaskId owner = TASK_ID_CP;  // gets the timers' events, and hands them to the steps below
    uint16_t leadMs;
    uint16_t toneMs;
    uint16_t otherToneMs;  // of # and *
    uint16_t gapMs;
    uint16_t hangMs;  // from the last tone to the end; longer than the gap
};
struct DigitToneOps {
    void (*toneOn)(uint8_t code);  // answered with cpDtmf_OnToneStarted
    void (*toneOff)();             // and cpDtmf_OnToneEnded
    void (*hangOver)();
};

void cpDtmf_Init();
// Unless direct, the digits wait for the transmitter.
void cpDtmf_Start(const DigitTimingRecord& timing, const DigitToneOps& ops, bool direct);
void cpDtmf_Stop();

void cpDtmf_QueueDigit(char character);  // a key goes down
void cpDtmf_QueueEnd();                  // and up
void cpDtmf_OnToneStarted(uint8_t code);
void cpDtmf_OnToneEnded();
bool cpDtmf_IsSounding();

void cpDtmf_Pause(void (*paused)());  // once the present tone has had its time
void cpDtmf_Resume();

void cpDtmf_Kick();     // CP_MSG_DIAL_TONE_NEXT, CP_MSG_DIAL_TONE_GAP_OVER
void cpDtmf_Cancel();   // CP_MSG_DIAL_TONE_CANCEL: the tone has had its time
void cpDtmf_ThirdOp();  // CP_MSG_DIAL_TONE_HANG_OVER

bool dialTones_HandleMessage(const TaskMessageBody& body);
