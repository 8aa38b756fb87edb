// Location zones (geofences): follows which of them the radio is in, also over switching off, and
// hands the actions of those that it enters and leaves to zoneActions. In the task PERS.
#pragma once
#include <optional>

#include "gps/reports/zoneActions.h"

// Anew; nothing more without zones. goesOn: the engine has been started.
void geoZone_Start(bool trunked, uint8_t system, bool goesOn);

void geoZone_ChooseAnew();  // at the next start: the radio goes down before it could go there

enum LocationMode : uint8_t {
    LOCATION_MODE_OFF,
    LOCATION_MODE_OWN_FIX,
    LOCATION_MODE_OUTSIDE,  // a trunked system says whether the position holds
};
LocationMode gps_GetMode();
uint16_t geoZone_GetZoneCount();
bool geoZone_IsLocationKnown();
bool geoZone_PreferCurrentSelection();

// --- For trunked operation

void geoZone_SetSiteValue(uint16_t site);  // 0: none
void geoZone_SetExternalPositionValid(bool isValid);

// Whether a workgroup, by its place in the directory, is of use within so many km. Any task. A no
// goes to the fallback, if there is one, which answers later.
void geoZone_PostCandidateQuery(uint16_t number, uint8_t marginKm, void (*answer)(bool isOfUse));
void geoZone_RegisterCandidateFallback(void (*ask)(uint16_t number, uint8_t marginKm));
void geoZone_AnswerCandidate(bool isOfUse);

// --- For zoneActions

bool geoZone_HasFix();
bool geoZone_HasBeenPlaced();  // a position has been matched since the start
void geoZone_OnZoneConfirmed(uint16_t zone, bool isInside);  // its actions have had their turn
std::optional<GeoSelection> geoZone_SelectionBeforeStart();  // only behind an engine start
// It held when the engine was started; since then the user may have chosen another channel.
bool geoZone_IsFromBeforeStart(const GeoSelection& selection);
void geoZone_OnSelectionApplied(const GeoSelection& selection);
void geoZone_OnQueueDrained();
