// The bearer that the user has chosen, for each of the first four systems, over a power cycle.
// In PERS.
#pragma once
#include "trunking/bearers/extBearer.h"

ExtBearerSelection extSel_Load();  // of the system in use
void extSel_Remember();
