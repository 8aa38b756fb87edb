#include "cp/speaker/audioCorrection.h"

#include "platform/sysErr.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "settings/trunkOptions.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t HIGHEST_VARIANT = 1;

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
AudioProfileConfig keyedRec_ForChannel(RadioChannel channel) {
    return keyedRec_Lookup(paramDb_ReadField(channel_audioCorrection, channel));
}
