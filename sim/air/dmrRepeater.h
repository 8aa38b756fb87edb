// A conventional DMR repeater (tier II): it sleeps until a radio wakes it, then sends again in each
// timeslot what it hears there.
#pragma once
#include "sim/air/site.h"

extern const SiteKind dmrRepeater;
