// Serial commands for calls, channels and keys. In the task PERS.
#pragma once
#include "pers/interface/channelMessages.h"
#include "service/sercmd/serCmd.h"

SerResult serCmd_CmdDial(SerCmdLink& link, std::string_view payload);
SerResult serCmd_CmdGoChannel(SerCmdLink& link, std::string_view payload);
SerResult serCmd_CmdClear(SerCmdLink& link, std::string_view payload);
SerResult serCmd_CmdKey(SerCmdLink& link, std::string_view payload);
SerResult serCmd_CmdPassValue(SerCmdLink& link, std::string_view payload);

void serCmd_OnChannelDialAnswer(const ChannelDialAnswer& answer);
void serCmd_SetPassValueConsumer(void (*consumer)(const SerialValue& value));
void serCmd_SendReportSwitch(uint32_t which, bool on);

// How a call, or a number as tones, has gone. Any task.
void serCmd_RelayRequest1c17(CallOutcome outcome, CallFailure value);
void serCmd_RelayTonesRequest1c17(CallOutcome outcome, CallFailure value);

enum SerEmergencyState : uint8_t {
    SER_NO_EMERGENCY,
    SER_EMERGENCY_CALLS,
    SER_EMERGENCY_CYCLES,  // between transmitting and listening
};
SerEmergencyState serCmd_EmergencyState();
void serCmd_NoteEmergencyCycles(bool cycles);
void serCmd_SetCallHold(bool allowsChannelChange);
