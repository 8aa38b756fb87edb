// A site of a DMR tier III network: a control channel, three payload channels, a dispatcher and an
// IP gateway.
#pragma once
#include "sim/air/site.h"

extern const SiteKind dmrSite;
