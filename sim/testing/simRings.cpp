#include "sim/testing/simRings.h"

#include <algorithm>

#include "settings/channels.h"
#include "settings/zones.h"

uint16_t sim_AddRing(Personality& radio, uint8_t kind, const std::vector<std::string>& names,
                     uint16_t firstValue) {
    const auto first = static_cast<uint16_t>(radio.records.at(table_listItem).size());
    const auto count = static_cast<uint16_t>(names.size());
    for (uint16_t i = 0; i < count; i++) {
        radio.set(listItem_name, first + i, names[i]);
        radio.set(listItem_kind, first + i, 0, kind);
        radio.set(listItem_next, first + i, 0, first + (i + 1) % count);
        radio.set(listItem_previous, first + i, 0, first + (i + count - 1) % count);
        radio.set(listItem_value, first + i, 0, firstValue + i);
    }
    return first;
}

Personality sim_RadioWithChannels(uint16_t count) {
    Personality radio = pages_Default();
    std::vector<std::string> names;
    for (uint16_t i = 1; i <= count; i++) names.push_back("Channel " + std::to_string(i));
    const uint16_t first = sim_AddRing(radio, LIST_ITEM_KIND_CHANNEL, names, 1);
    for (const ParamField table : {table_channel, table_channelEntry}) {
        auto& records = radio.records.at(table);
        records.resize(std::max<size_t>(records.size(), count + 1), PersonalityRecord(records[1]));
    }
    const uint16_t zone = radio.records.at(table_listRoot)[1].fields[0][0];
    for (uint16_t i = 1; i < radio.records.at(table_channelEntry).size(); i++) {
        radio.set(channelEntry_zone, i, 0, zone);
        radio.set(channelEntry_channel, i, 0, i);
        radio.set(channelEntry_number, i, 0, i);
        if (i <= count) radio.set(channelEntry_name, i, 0, first + i - 1);
    }
    radio.set(listItem_value, zone, 0, count > 0 ? first : 0);
    return radio;
}
