// What the modules of an emergency share: its record, and the events that move it on.
#pragma once
#include "pers/emergency/emergency.h"
#include "storage/config/channelNumbers.h"
#include "storage/config/paramDb.h"

struct EmergencyRecord {
    Requester requester;
    EmergencyKind emergencyKind = EMERGENCY_KIND_NONE;
    bool notifies;
    bool isRestarted;
    ChannelEntry channel = PARAM_NO_RECORD;  // once it has one
    uint16_t settings = PARAM_NO_RECORD;     // that channel's record of table emergency
    uint16_t scanList = PARAM_NO_RECORD;     // which it has interrupted
    bool wantsAnswer;
    bool isAnswered;  // or needs no answer
    bool isUnseen;    // others may have talked over all of his calls
    EmergencyEnd end = EMERGENCY_END_OPEN;
};
EmergencyRecord& emergency_Record();

// Its user has called silently: nobody else may notice, and he knows how to end it.
bool emergency_IsSecret();

// Zero while it has no channel. Some settings exist for each kind.
uint32_t emergency_Setting(ParamField field);
uint32_t emergency_Setting(ParamField ofShown, ParamField ofSilent);
uint16_t emergency_SidetoneOption();  // a SignallingOption of its calls, or 0
bool emergency_SendsPositionOn(ChannelEntry channel);
bool emergency_SendsPosition(bool onDmr);  // and its channel is of this kind

void emergency_SendNotice(EmergencyNotice notice);

enum EmergencyEvent : uint8_t {
    EMERGENCY_EV_START,
    EMERGENCY_EV_READY,  // the position has gone out
    EMERGENCY_EV_CLEARED,
    EMERGENCY_EV_ON_CHANNEL,
    EMERGENCY_EV_NO_CHANNEL,
    EMERGENCY_EV_OVER,
    EMERGENCY_EV_CYCLE,
    EMERGENCY_EV_RESET_BY_MARK,
    EMERGENCY_EV_CALLS_DONE,
    EMERGENCY_EV_RESET_BY_ADDRESS,
    EMERGENCY_EV_CYCLES_DONE,
    EMERGENCY_EV_STAY,
    EMERGENCY_EV_END,
    EMERGENCY_EV_COUNTDOWN,
    EMERGENCY_EVENTS,
};
void emergency_Step(EmergencyEvent event);
void emergency_OnNoChannel(EmergencyNoticeCode why);
