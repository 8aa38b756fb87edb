// Requests of the user or of an application to change the members of a scan list, or to know what
// may be changed (recQuery_). The CP task keeps the lists. In the task PERS.
#pragma once
#include "pers/interface/scanMessages.h"

void recQuery_Start(const ScanMembersRequest& request);
void recQuery_AnswerRecordInfo(const ScanListQuery& query);
