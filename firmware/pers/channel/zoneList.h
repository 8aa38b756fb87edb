// The zones or the channel that suit where the radio is (zoneList_), as location zones, a data
// terminal or an outside controller say. Kept over a restart, dropped when nobody confirms them. In
// the task PERS.
#pragma once
#include "gps/reports/zoneActions.h"
#include "pers/core/persEvents.h"

void zoneList_Start(bool enabled);
void zoneList_Run();
bool zoneList_GetState();  // false: it has expired

enum ZoneListReason : uint32_t { ZONE_LIST_AT_START, ZONE_LIST_RUNS, ZONE_LIST_CHANGED };
void zoneList_Announce(ZoneListReason reason);

ChannelActionKind zoneList_ActionOf(GeoActionKind selection);
void zoneList_OnLocationReport(const GeoSelection& selection);

// One channel by its number, or one zone by its place. False: the personality doesn't take such
// reports. Any task.
enum ZoneReportKind : uint32_t { ZONE_REPORT_CHANNEL, ZONE_REPORT_ZONE, ZONE_REPORT_NOTHING };
bool zoneList_OnCallManagerReport(ZoneReportKind kind, uint16_t value);

// Hears of the zones by their places; it may register at any time.
void zoneList_SetDmrListener(void (*listener)(const ZoneNumbers& places));
