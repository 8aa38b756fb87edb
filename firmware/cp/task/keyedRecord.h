// Audio corrections by key, the radio's own number as somebody provides it, and the cursor in a
// list of calls. In the caller's task.
#pragma once
#include "cp/speaker/audioProf.h"

AudioProfileConfig keyedRec_Lookup(uint16_t key);  // no such key: all 0
AudioProfileConfig keyedRec_ForSystem();
AudioProfileConfig keyedRec_ForChannel(uint16_t channel);

constexpr uint16_t PROVIDER_VALUE_NONE = 0xFFFF;
uint16_t radioSvc_QueryProviderValue16();
void radioSvc_SetDefaultValue16(uint16_t value);
void radioSvc_SetQueryHook(bool (*query)(uint16_t* value));  // false: it has none
void radioSvc_SetGetterHook(uint16_t (*getter)());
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
