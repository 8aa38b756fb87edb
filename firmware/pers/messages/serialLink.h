// The link of short data messages (sdl_): hands one at a time to the CP task, joins the frames of
// those that come, and acknowledges them. In the task PERS.
#pragma once
#include "pers/messages/shortMessage.h"
#include "platform/osMsg.h"

void sdl_LoadSettings();
void sdl_SetLink(bool up);
void sdl_OnLinkClosed();  // somebody else has the modem
void sdl_OnLinkOpened();
bool sdl_IsEnabled();
bool sdl_IsUp();
const DataAddress& sdl_GetOwnIdentity();

struct SdlAckRequest {
    bool ordinary;
    bool onDmr;
};
SdlAckRequest sdl_GetAckRequest();

// --- Sending, for dataRequest. False: the message is not on its way.

enum SdlMode : uint32_t {  // who sends
    SDL_BY_PORT,
    SDL_BY_POSITION,
    SDL_BY_POSITION_AT_ONCE,  // it doesn't wait elsewhere for an analog channel
    SDL_BY_POSITION_WITH_SPEECH,
    SDL_BY_RADIO,
    SDL_BY_USER,
};
struct SdlSendRecord {
    uint8_t leadIn;  // in 20 ms
    std::string_view payload;
    DataAddress address;
    SdlMode mode;
    SdmCode code;
    bool toGroup;  // on DMR channels
    SdlAckRequest asks;
};
[[nodiscard]] bool sdl_SendRecord(const SdlSendRecord& record, bool mayBeLong);
// The address, then the payload; a text has one digit of format and two of type before them.
[[nodiscard]] bool sdl_SendBlock(uint8_t leadIn, std::string_view block, SdlMode mode);
[[nodiscard]] bool sdl_SendText(uint8_t leadIn, std::string_view text, SdlMode mode);
bool sdl_IsSending();    // a message, or an acknowledgement
bool sdl_UsesModem();    // for that; a DMR channel has its own
void sdl_StopWaiting();  // for the end of others' speech: the message has failed

// --- Receiving

struct SdmAssembly {
    ShortMessage message;
    size_t filled;  // 0: none has begun
};
// True: the message is complete.
[[nodiscard]] bool sdl_AssembleFrame(std::span<const uint8_t> frame, bool isWhole,
                                     SdmAssembly* assembly);
void sdl_OnFrameComplete(const ShortMessage& message, MessageOrigin origin);
void sdl_OnPositionReport(uint8_t size);  // to this radio alone

void sdl_OnAckTimer();
// Whether an acknowledgement first takes the channel on which its message came.
void sdl_OnModeActivity();
void sdl_OnModeDirect();
