#include "personality/recordNames.h"

#include <algorithm>

#include "personality/letters.h"

bool recordNames_Find(const Personality& personality, const SchemaTable& table, size_t record,
                      std::string& name) {
    const unsigned codePage = letters_CodePage(personality);
    for (const SchemaTable* owner : personality.schema->withParallels(table)) {
        if (record >= personality.of(*owner).size()) continue;
        const std::vector<Elements>& values = personality.of(*owner)[record].fields;
        for (size_t f = 0; f < owner->fields.size(); f++) {
            const SchemaField& field = owner->fields[f];
            const bool isOwnText = field.shape.isText && field.initial == "@";
            const bool isItem =
                !field.madeKind.empty() || (field.holdsText && field.initial == "@");
            if (isOwnText) {
                name = letters_Text(values[f], codePage);
                return true;
            }
            if (!isItem || values[f].empty()) continue;
            const SchemaTable& list = *personality.schema->find(field.links[0]);
            const std::vector<PersonalityRecord>& items = personality.of(list);
            const size_t item = values[f][0];
            if (item < list.firstRecord || item >= items.size()) continue;
            name = letters_Text(items[item].fields[*list.find("name")], codePage);
            return true;
        }
    }
    return false;
}

std::vector<size_t> recordNames_Match(const std::vector<std::string>& from,
                                      const std::vector<std::string>& to) {
    // What is equal at both ends needs no search.
    size_t first = 0, behind = 0;
    const size_t least = std::min(from.size(), to.size());
    while (first < least && from[first] == to[first]) first++;
    while (behind < least - first && from.end()[-1 - behind] == to.end()[-1 - behind]) behind++;
    const size_t endFrom = from.size() - behind, endTo = to.size() - behind;

    // How many names the lists have in common from a pair of places on.
    const size_t columns = endTo - first + 1;
    std::vector<uint16_t> table((endFrom - first + 1) * columns);
    const auto common = [&](size_t i, size_t j) -> uint16_t& {
        return table[(i - first) * columns + j - first];
    };
    for (size_t i = endFrom; i-- > first;) {
        for (size_t j = endTo; j-- > first;) {
            common(i, j) = from[i] == to[j] ? static_cast<uint16_t>(common(i + 1, j + 1) + 1)
                                            : std::max(common(i + 1, j), common(i, j + 1));
        }
    }

    std::vector<size_t> places(from.size(), RECORD_GONE);
    for (size_t i = 0; i < first; i++) places[i] = i;
    for (size_t i = endFrom; i < from.size(); i++) places[i] = i - endFrom + endTo;
    size_t i = first, j = first;
    while (i < endFrom || j < endTo) {
        const size_t gapFrom = i, gapTo = j;
        while (i < endFrom && j < endTo && from[i] != to[j]) {
            common(i + 1, j) >= common(i, j + 1) ? i++ : j++;
        }
        const bool isLast = i == endFrom || j == endTo;
        if (isLast) i = endFrom, j = endTo;
        for (size_t k = 0; gapFrom + k < i && gapTo + k < j; k++) places[gapFrom + k] = gapTo + k;
        if (!isLast) places[i++] = j++;
    }
    return places;
}
