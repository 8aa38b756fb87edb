// Audio corrections by key, the radio's own number as somebody provides it, and the cursor in the
// list of waiting calls. In the caller's task.
#pragma once
#include "platform/osMsg.h"

struct KeyedRecord {  // the correction of a channel's audio
    uint32_t filter;
    int16_t levelOffsetA;
    int16_t levelOffsetB;
    int16_t levelOffsetC;
};
KeyedRecord keyedRec_Lookup(uint16_t key);  // no such key: all 0
KeyedRecord keyedRec_ForSystem();
KeyedRecord keyedRec_ForChannel(uint16_t channel);

constexpr uint16_t PROVIDER_VALUE_NONE = 0xFFFF;
uint16_t radioSvc_QueryProviderValue16();
void radioSvc_SetDefaultValue16(uint16_t value);
void radioSvc_SetQueryHook(bool (*query)(uint16_t* value));  // false: it has none
void radioSvc_SetGetterHook(uint16_t (*getter)());
void radioSvc_ClearGetterHook();
void radioSvc_InitProviderHooks();

void selCursor_Step(const TaskMessageBody& body);

void radioSvc_PostAudioByte(uint8_t step);  // how loud announcements are
