// Where other units are.
#pragma once
#include <cstdint>
#include <span>

void gps_InitRemoteUnits();

// --- As three lists show them: the tracked units, the others that were heard, and all that were.
// Changes are told to PERS by a TrackedUnitsNotice or a HeardUnitsNotice.

struct RemoteUnitItem {
    uint8_t place;  // in the table; 255: a tracked unit that isn't there
    uint8_t attribute;
    uint32_t number;
};

uint8_t unitRec_ConfiguredCount();
uint8_t unitRec_SortViewB();  // these two sort the table, and count
uint8_t unitRec_SortViewC();
RemoteUnitItem unitRec_ItemA(uint16_t index, std::span<char> name);
RemoteUnitItem unitRec_ItemB(uint16_t index, std::span<char> name);
RemoteUnitItem unitRec_ItemC(uint16_t index, std::span<char> name);
