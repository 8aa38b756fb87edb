#include "sim/testing/otherNumbers.h"

#include <algorithm>

#include "settings/channels.h"

void sim_RenumberRadioChannels(Personality& radio) {
    std::vector<PersonalityRecord>& channels = radio.records.at(table_channel);
    const auto last = static_cast<uint32_t>(channels.size() - 1);
    std::rotate(channels.begin() + 1, channels.end() - 1, channels.end());
    const auto follow = [&](uint32_t& number) {
        if (number != 0 && number <= last) number = number % last + 1;
    };
    for (const SchemaTable& table : radio.schema->tables) {
        for (size_t field = 0; field < table.fields.size(); field++) {
            if (std::ranges::count(table.fields[field].links, "channel") == 0) continue;
            for (PersonalityRecord& record : radio.of(table)) {
                std::ranges::for_each(record.fields[field], follow);
            }
        }
    }
}
