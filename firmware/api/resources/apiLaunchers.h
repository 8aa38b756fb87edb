// Entries that applications put into a list on the radio, for the user to choose. In the task PERS.
#pragma once
#include "pers/lists/list.h"

ListProvider launcherList_Open();
void api_LauncherChoice(const ListAction& action);  // answers it when the application has
