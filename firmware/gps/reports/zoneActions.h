// What location zones do (geoZone_). Outputs and notices go at once; calls, bearers and the choice
// of a channel wait their turn in a queue. In the task PERS.
#pragma once
#include "gps/reports/zoneMap.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/osMsg.h"

struct GeoSelection {  // what the zones want the radio to work on
    GeoPlace place;    // where they chose it
    GeoActionKind kind;
    BoundedList<uint16_t, 20> values;  // several only of workgroups
    uint16_t zone = GEO_NO_ZONE;
    // It counted before: until the engine was started, or until the radio didn't know where it is.
    // The user may have overruled it.
    bool isBack;

    uint16_t firstValue() const { return values.empty() ? 0 : values[0]; }
};
const GeoSelection& geoZone_GetActiveSelection();

// Also hears of the active selection as soon as the zones are loaded.
void geoZone_RegisterSelectionListener(void (*listener)(const GeoSelection& selection));
void geoZone_RegisterOutputHandler(void (*handler)(uint32_t function, bool on));

// Sees each message of PERS first. True: it is about a zone's own call, and for nobody else.
bool geoZone_OnPersMessage(const TaskMessageBody& body);

// --- For geoZone

using GeoZoneList = BoundedList<uint16_t, 40>;
using GeoActionList = BoundedList<GeoAction, 50>;

void geoZone_ResetActions();
void geoZone_StartActions(bool mayCall);

// The selection that these zones make together. A zone that loses with its own leaves the list.
GeoActionList geoZone_BuildSelection(GeoZoneList* zones);
GeoActionList geoZone_ChangedBearers(const GeoZoneList& zones);  // empty: they stay as they are

void geoZone_ExecuteActions(const GeoActionList& actions);
void geoZone_QueueMessageActions(const GeoActionList& actions, const GeoPlace& place);
void geoZone_QueueSelection(const GeoActionList& chosen, const GeoPlace& place);
void geoZone_QueueBearers(const GeoActionList& bearers, const GeoPlace& place);
void geoZone_QueueEvent(GeoActionKind event, uint16_t zone, const GeoPlace& place);
void geoZone_RunQueue();

void geoZone_OnLocationKnown(bool isKnown);  // the selection is withdrawn, and comes back
void geoZone_ReportFixState(bool hasFix);
