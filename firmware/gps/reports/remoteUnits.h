// Where other units are (gps_, unitRec_): the last NMEA sentences of the twenty that were heard
// last, those that the user tracks, and distance and bearing for the screen. In the task PERS.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>

#include "pers/interface/controllerMessages.h"
#include "pers/interface/positionMessages.h"

void gps_InitRemoteUnits();

void gps_OnUnitPositionMessage(const UnitSentences& message);
// The text holds an RMC or a GGA sentence, or both.
void gps_StoreUnitText(uint32_t unit, const char* name, std::string_view text);
void gps_RemoteUnitRequest(const PositionRequest& request);
bool gps_IsSecondListMember(uint32_t unit);

// --- As three lists show them: the tracked units, the others that were heard, and all that were.
// Changes are told to PERS by a TrackedUnitsNotice or a HeardUnitsNotice.

constexpr uint8_t UNIT_HAS_ANNOUNCED = 0x10;  // its last position came unasked
constexpr uint8_t UNIT_NONE = 0x20;           // the only row, when no unit is tracked
struct RemoteUnitItem {
    uint8_t place;  // in the table; 255: a tracked unit that isn't there
    uint8_t attribute;
    uint32_t number;
};

uint8_t unitRec_ConfiguredCount();  // at least 1
uint8_t unitRec_SortViewB();        // these two sort the table, and count
uint8_t unitRec_SortViewC();
RemoteUnitItem unitRec_ItemA(uint16_t index, std::span<char> name);
RemoteUnitItem unitRec_ItemB(uint16_t index, std::span<char> name);
RemoteUnitItem unitRec_ItemC(uint16_t index, std::span<char> name);
