// A field of the settings (ProgValue), to compare those of before with the copy that is to replace
// them. Other tools may leave out records, fields and whole tables: these have no elements.
#pragma once
#include <algorithm>

#include "settings/zones.h"
#include "storage/config/paramDb.h"
#include "storage/config/paramLinks.h"

struct ProgValue {
    static constexpr uint16_t LONGEST = 62;  // as the texts of contacts

    uint32_t elements[LONGEST];
    uint16_t count = 0;

    ProgValue(const LbmVersion* version, ParamField field, uint16_t record) {
        if (!paramDb_HasRecordField(version, field, record)) return;
        count = paramDb_ReadArray(version, field, record, LONGEST, PARAM_LONGS, elements);
    }
    bool operator==(const ProgValue& other) const {
        return count == other.count && std::equal(elements, elements + count, other.elements);
    }
    uint16_t number() const { return static_cast<uint16_t>(count != 0 ? elements[0] : 0); }
};

// The name that a record's link leads to.
inline ProgValue progValue_Name(const LbmVersion* version, ParamField link, uint16_t record) {
    return {version, listItem_name, ProgValue(version, link, record).number()};
}
