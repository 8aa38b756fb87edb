// What user interface and API hear of a scan that runs, with the names of its list, channels and
// zone. In the task PERS, which passes the scanner's notices on.
#pragma once
#include "pers/core/persNotices.h"

void scanNotices_OnBegins(const ScanBegins& notice);
void scanNotices_OnChannelChosen(const ScanChannelChosen& notice);
void scanNotices_OnChannel(const ScanOnChannel& notice);  // it stands there
void scanNotices_OnPriorityChannel(const ScanPriorityChannel& notice);
void scanNotices_OnCurrentChannel(const ScanCurrentChannel& notice);
void scanNotices_OnReset(const ScanReset& notice);
