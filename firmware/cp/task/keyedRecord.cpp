#include "cp/task/keyedRecord.h"

#include "cp/audio/audioSources.h"
#include "platform/osMsg.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t HIGHEST_VARIANT = 1;

constinit struct {
    bool (*channelOfJob)(uint16_t* channel);
    uint16_t (*channelOfScan)();
    uint16_t chosenChannel = PROVIDER_VALUE_NONE;
} self{};

int16_t readOffset(ParamField field, uint16_t record) {
    return paramDb_ReadField(field, record, 0, PARAM_SIGNED);
}

}  // namespace

AudioProfileConfig keyedRec_Lookup(uint16_t key) {
    uint16_t low = 0, high = paramDb_RecordCount(table_keyedRecord);
    if (!paramDb_FindValue(nullptr, keyedRecord_key, key, &low, &high)) {
        sysErr_Record(34, key);
        return {};
    }
    if (high - low != 1) sysErr_Record(41, high - low, key);
    const uint32_t variant = paramDb_ReadField(keyedRecord_filter, low);
    if (variant > HIGHEST_VARIANT) {
        sysErr_Record(34, key, variant);
        return {};
    }
    return {.variant = variant,
            .offsetMode1 = readOffset(keyedRecord_levelOffsetA, low),
            .offsetMode2 = readOffset(keyedRecord_levelOffsetB, low)};
}
AudioProfileConfig keyedRec_ForSystem() {
    return keyedRec_Lookup(paramDb_ReadField(trunkAudio_keyedRecord));
}
AudioProfileConfig keyedRec_ForChannel(uint16_t channel) {
    return keyedRec_Lookup(paramDb_ReadField(channel_audioCorrection, channel));
}

uint16_t radioSvc_QueryProviderValue16() {
    uint16_t channel;
    if (self.channelOfJob && self.channelOfJob(&channel)) return channel;
    return self.channelOfScan ? self.channelOfScan() : self.chosenChannel;
}
void radioSvc_SetDefaultValue16(uint16_t channel) { self.chosenChannel = channel; }
void radioSvc_SetQueryHook(bool (*query)(uint16_t* channel)) { self.channelOfJob = query; }
void radioSvc_SetGetterHook(uint16_t (*getter)()) { self.channelOfScan = getter; }
void radioSvc_ClearGetterHook() { self.channelOfScan = nullptr; }
void radioSvc_InitProviderHooks() {
    self.channelOfJob = nullptr;
    self.channelOfScan = nullptr;
}

SelectionResult selCursor_Step(SelectionCursor* cursor, bool wraps, bool forward) {
    const uint8_t count = cursor->count;
    const bool atEnd = forward ? cursor->index + 1 >= count : cursor->index == 0;
    if (atEnd && !wraps) return SELECTION_AT_END;
    if (count == 0) return SELECTION_EMPTY;
    if (atEnd) {
        cursor->index = forward ? 0 : static_cast<uint8_t>(count - 1);
    } else {
        cursor->index = static_cast<uint8_t>(forward ? cursor->index + 1 : cursor->index - 1);
    }
    return SELECTION_MOVED;
}

void radioSvc_PostAudioByte(uint8_t step) { osMsg_Call<vaPlay_SetLevel>(TASK_ID_CP, step); }
