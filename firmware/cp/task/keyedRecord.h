// Audio corrections by key (keyedRec_), the user's channel as PERS provides it (radioSvc_), and the
// cursor in a list of calls (selCursor_). In the caller's task.
#pragma once
#include "cp/speaker/audioProf.h"

AudioProfileConfig keyedRec_Lookup(uint16_t key);  // no such key: all 0
AudioProfileConfig keyedRec_ForSystem();
AudioProfileConfig keyedRec_ForChannel(uint16_t channel);

// The user's channel: that of a job which has one, else that of a scan, else what he has chosen.
constexpr uint16_t PROVIDER_VALUE_NONE = 0xFFFF;
uint16_t radioSvc_QueryProviderValue16();
void radioSvc_SetDefaultValue16(uint16_t channel);             // his choice
void radioSvc_SetQueryHook(bool (*query)(uint16_t* channel));  // of jobs; false: none has one
void radioSvc_SetGetterHook(uint16_t (*getter)());             // of a scan
void radioSvc_ClearGetterHook();
void radioSvc_InitProviderHooks();

enum SelectionResult : uint8_t {
    SELECTION_EMPTY = 2,
    SELECTION_MOVED = 4,
    SELECTION_AT_END = 5,
};
struct SelectionCursor {
    uint8_t index;
    uint8_t count;
};
SelectionResult selCursor_Step(SelectionCursor* cursor, bool wraps, bool forward);

void radioSvc_PostAudioByte(uint8_t step);  // how loud announcements are: 0 to 5
