// launchers/v0: entries that applications put into a list on the radio, for the user to choose.
#pragma once
#include "api/core/apiHandler.h"
#include "pers/lists/list.h"

extern const ApiFamily api_Launchers;

ListProvider launcherList_Open();
void api_LauncherChoice(const ListAction& action);  // answers it when the application has
