// What a hunt has measured (hunt_), the best channel first: by status, then by level. In the CP
// task.
#pragma once
#include <cstdint>
#include <optional>

#include "trunking/hunting/huntList.h"
#include "trunking/system/huntTrace.h"

// The lower, the better. 1 to 10 are the priorities of preferred sites.
enum HuntStatus : uint8_t {
    HUNT_STATUS_LOWEST_PRIORITY = 10,
    HUNT_STATUS_REGISTERED = 11,
    HUNT_STATUS_ORDINARY = 12,
    HUNT_STATUS_LACKS_GROUPS = 13,  // the site has refused some of the radio's groups
    HUNT_STATUS_EXCLUDED = 14,
};

struct HuntResult {
    uint16_t key;
    int16_t level;
    uint8_t status;
    uint16_t protocolValue;  // the site's identity
    bool attributeFlag;
    uint8_t measurements;
    TrunkMode protocol;

    HuntTarget target() const { return {{key, attributeFlag}, protocol}; }
};

struct HuntMeasurement {
    HuntTarget target;
    int16_t level;
    uint8_t status;  // 0: none
    uint16_t protocolValue;
    HuntLevelClass removeScope;  // which other variants go when this one is too weak
    bool force;                  // kept even then
};
void hunt_RecordResult(const HuntMeasurement& measurement);
// Before the radio looks at others; without a status, with the one that the protocol gives it.
void hunt_RecordServiceChannel(HuntTraceCode trace, std::optional<uint8_t> status);

uint8_t hunt_GetResultCount();
HuntResult hunt_GetResult(uint8_t place);  // key 0: there is none
uint8_t hunt_FindResult(uint16_t key);     // or HUNT_NOT_FOUND
HuntResult hunt_FindResultByChannel(uint16_t channel);
bool hunt_IsBetterResult(const HuntResult& current, const HuntResult& candidate);

void hunt_FreeResults();
void hunt_SaveResults();
void hunt_RestoreResults();
void hunt_FreeSavedResults();
