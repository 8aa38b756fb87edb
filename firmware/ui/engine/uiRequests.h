// What the user interface asks of PERS (uiReq_). None waits; answers come as messages.
#pragma once
#include <cstdint>

#include "pers/interface/callMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/trunkMessages.h"
#include "storage/config/channelNumbers.h"

// --- Calls

void uiReq_Control1C15(CallControlOperation operation);  // of the present call
void uiState_ControlOn();                                // ends the call
void uiState_ControlOff();                               // answers it
void uiReq_CallAddress(const TrunkAddressParts& address, const TrunkChoice& choice, uint16_t flags);
void uiReq_StoreCallRecord(const CallRecord& call);
void uiReq_StoreLastCall(const LastCallRecord& call);
void widget_PostPersCommand(bool cancels);  // what is being sent on a DMR channel; or is over

// The stored call of a conventional channel, with the level or party that the user has chosen.
void uiReq_Reply1C29(ChannelEntry channel, bool isCall, uint8_t place, StoredCallSource source,
                     uint8_t level);
void uiReq_FirstEntry(uint32_t first, uint32_t second, ChannelEntry channel);  // a status goes out
void uiReq_List13Choice(ChannelEntry channel, uint8_t level);  // how urgent the next call is
void uiReq_ToneDigit(ChannelEntry channel, bool released, char character, uint32_t mode, bool last);
void uiReq_Request1c44();  // the tones are over

// --- Channels, groups and functions

// Takes a channel, a zone or whatever the subject is.
void uiReq_Request1c7e(uint32_t subject, uint16_t value, uint16_t secondValue);
void uiReq_Send(TrunkSelectRequest request);
void uiReq_Service(bool trunked, bool otherSystem);  // the radio restarts in that mode
void uiReq_Function(uint32_t function, bool on, uint8_t parameter = 0);
void uiReq_Scanning(bool on);
void infoPage_Request(DetectorOperation operation, uint16_t value = 0);  // of VOX
void uiReq_Request1d21(uint32_t function);  // of those that applications offer
void uiReq_ProgressAnswer(uint32_t timer, bool stops);
void uiReq_DeviceAction(uint32_t action, uint32_t device = 0, const char* text = nullptr);

// --- Values and positions

void uiReq_Measure(uint32_t measurement);
void uiReq_MeasureControl(uint32_t measurement, bool off);
void mmi_ShowEnginePage(uint32_t inventoryItem);
void uiReq_PositionUpdates(bool on);
void uiReq_Code8();                  // no unit is selected any more
void uiReq_Code14(uint32_t unitId);  // selects a unit: PERS tells where it is, every second
void uiState_PositionSelect(uint32_t unitId);  // tracks it
void uiState_PositionRemove(uint32_t unitId);  // no longer
void uiState_PositionReset();
void uiState_PositionEntry();  // sends the positions of the tracked units

// Nothing in this radio serves these: the key is refused.
void uiReq_Command(uint32_t code);
void uiReq_MeasureMode(uint32_t mode);
void mmi_PageEnter();
