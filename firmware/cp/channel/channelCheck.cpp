#include "cp/channel/channelCheck.h"

#include <algorithm>
#include <iterator>

#include "cp/channel/ctxKind.h"
#include "cp/channel/signallingMode.h"
#include "cp/channel/subAudible.h"
#include "rf/synth/bands.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "storage/config/paramDb.h"

namespace {

uint16_t read(ParamField field, uint16_t record) { return paramDb_ReadField(field, record); }
bool exists(ParamField table, uint16_t record) { return record < paramDb_RecordCount(table); }

struct Link {
    ParamField field;
    ParamField table;
};
constexpr Link ofChannel[] = {
    {channel_profile, table_profile},
    {channel_profile, table_toneSettings},
    {channel_singleTone, table_toneString},
    {channel_groupTone, table_toneString},
};
constexpr Link ofProfile[] = {
    {profile_toneBurst, table_toneBurst},
    {profile_emergency, table_emergency},
};
template <size_t Count>
bool leadSomewhere(const Link (&links)[Count], uint16_t record) {
    return std::all_of(std::begin(links), std::end(links), [record](const Link& link) {
        return exists(link.table, read(link.field, record));
    });
}

bool hasFrequency(RadioChannel channel) {
    const uint32_t receiveHz = paramDb_ReadField(channel_receiveHz, channel);
    if (receiveHz != 0) return rf_FindSegmentContaining(receiveHz) != NO_SEGMENT;
    return paramDb_ReadField(channel_transmitHz, channel) != 0;  // it only transmits
}

// The first record of a sorted table with the key; false: there is none.
bool find(ParamField table, ParamField key, uint32_t value, uint16_t* record) {
    uint16_t end = paramDb_RecordCount(table);
    *record = 0;
    return paramDb_FindValue(nullptr, key, value, record, &end);
}

bool hasSelectiveCalls(uint16_t calls) {
    uint16_t timing;
    return exists(table_selectiveCall, calls) &&
           find(table_callTiming, callTiming_key, read(selectiveCall_key, calls), &timing) &&
           exists(table_tonePlan, read(callTiming_tonePlan, timing));
}

bool hasSignalling(uint16_t profile) {
    const uint16_t record = read(profile_signalling, profile);
    switch (convSig_ReadMode(profile)) {
        case SIGNALLING_MODE_NONE:
        case SIGNALLING_MODE_OTHER:
            return true;
        case SIGNALLING_MODE_SELCALL:
            return hasSelectiveCalls(record);
        case SIGNALLING_MODE_TONES:
            return exists(table_toneSignalling, record) &&
                   exists(table_toneTiming, read(toneSignalling_timing, record));
        case SIGNALLING_MODE_TONE_SEQUENCE:
            return exists(table_toneSequence, record);
        case SIGNALLING_MODE_MDC1200:
            return exists(table_mdcProfile, record);
        case SIGNALLING_MODE_DMR:
            return exists(table_dmrProfile, record) && ctxKind_IsRegistered(CONTEXT_DMR);
        case SIGNALLING_MODES:
            break;
    }
    return false;
}

bool hasDtmf(uint16_t profile) {  // or needs none
    uint16_t dtmf;
    return !find(table_dtmf, dtmf_key, read(profile_nameList, profile), &dtmf) ||
           exists(table_dtmfTiming, read(dtmf_timing, dtmf));
}

}  // namespace

bool convChan_IsUsable(RadioChannel channel) {
    if (!exists(table_channel, channel) || !hasFrequency(channel)) return false;
    if (read(channel_bandwidth, channel) > CHANNEL_BANDWIDTH_WIDE) return false;
    constexpr uint16_t HIGHEST_PRESET = 2;
    if (read(channel_squelchPreset, channel) > HIGHEST_PRESET) return false;
    if (!leadSomewhere(ofChannel, channel) || !subAud_IsUsable(channel)) return false;
    const uint16_t profile = read(channel_profile, channel);
    return leadSomewhere(ofProfile, profile) && hasSignalling(profile) && hasDtmf(profile);
}
