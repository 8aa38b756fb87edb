// Two outputs that follow a condition, and how the DSP plays, by who is talking to the radio
// (radioSvc_). In the CP task, unless said.
#pragma once
#include <optional>

#include "pers/interface/keyMessages.h"

void radioSvc_InitOutputs(bool trunked);
void radioSvc_SelectProfile(uint32_t profile);  // 0 to 3
uint32_t radioSvc_ProfileIndex();
uint32_t radioSvc_ProfileOfMode(TalkAudio mode);  // 3: none has it
void radioSvc_Reevaluate();
void radioSvc_SetModeOption(bool on);
void radioSvc_OnHeadsetGone();  // whoever talks goes on without it
void radioSvc_ApplyOutputMode(TalkAudio mode);
void radioSvc_SetClientMode(std::optional<TalkAudio> mode);  // none: again the one chosen last
void radioSvc_PostApplyMode(TalkAudio mode);                 // any task
void radioSvc_OverrideModeOn();
void radioSvc_OverrideModeOff();

enum OutputMaskBit : uint32_t {
    OUTPUT_2_FORCED_OFF,
    OUTPUT_2_FORCED_ON,
    OUTPUT_1_FORCED_OFF,
    OUTPUT_1_FORCED_ON,
    OUTPUT_ROUTES_ACTIVE,
};
void radioSvc_PostMaskBit(OutputMaskBit bit, bool on);  // any task
void radioSvc_SetStickyBits();
void radioSvc_ResetMask();

// Who keeps the microphone off the air.
enum RouteOperation : uint32_t { ROUTE_ADD, ROUTE_REMOVE };
enum RouteActivity : uint32_t {
    ROUTE_BY_MASK = 0x01,
    ROUTE_BY_TRANSMISSION = 0x02,
    ROUTE_BY_TEST = 0x04,
    ROUTE_BY_AUDIO_PATH = 0x08,
    ROUTE_HELD_BACK = 0x10,
    ROUTE_BY_PERS = 0x20,
};
void radioSvc_RouteActivityIf(RouteOperation operation, uint32_t activities);

bool outputProfile_HandleMessage(const TaskMessageBody& body);
