// Statuses and the levels of selective calls, to choose from (infoPage_). A call without a level
// asks for one.
#pragma once
#include "pers/interface/callMessages.h"

void infoPage_OpenList64(const ListItemDetail& call);  // of a stored call
void infoPage_OpenList65();                            // of one that has been dialled
