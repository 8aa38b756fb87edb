#include "storage/config/paramLinks.h"

#include <algorithm>
#include <cstring>

#include "platform/BaseLibrary/textCodec.h"
#include "storage/config/paramText.h"

namespace {

uint16_t recordsOf(ParamField field) {
    return paramDb_RecordCount(static_cast<ParamField>(field | 0xFF));
}

}  // namespace

bool paramDb_HasRecord(ParamField fieldOrTable, uint16_t record) {
    return record < recordsOf(fieldOrTable);
}

uint32_t paramDb_ReadOr(ParamField field, uint16_t record, uint32_t withoutRecord) {
    return paramDb_HasRecord(field, record) ? paramDb_ReadField(field, record) : withoutRecord;
}

size_t paramDb_ReadTextOrNone(ParamField field, uint16_t record, std::span<char> text) {
    if (text.empty()) return 0;
    return baseLib_StrlcpyUtf8(text.data(), ParamText(field, record), text.size());
}

ParamRun paramDb_FindRun(std::initializer_list<ParamKey> keys) {
    ParamRun run{0, recordsOf(keys.begin()->field)};
    for (const ParamKey& key : keys) {
        if (run.first == run.end) break;
        paramDb_FindValue(nullptr, key.field, key.value, &run.first, &run.end);
    }
    return run;
}

uint16_t paramDb_FindFirst(std::initializer_list<ParamKey> keys) {
    const ParamRun run = paramDb_FindRun(keys);
    return run.first < run.end ? run.first : PARAM_NO_RECORD;
}

uint16_t paramDb_FindUnsorted(std::initializer_list<ParamKey> keys) {
    const uint16_t records = recordsOf(keys.begin()->field);
    for (uint16_t record = 0; record < records; record++) {
        const auto fits = [&](const ParamKey& key) {
            return paramDb_ReadField(key.field, record) == key.value;
        };
        if (std::all_of(keys.begin(), keys.end(), fits)) return record;
    }
    return PARAM_NO_RECORD;
}
