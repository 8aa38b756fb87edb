// A site of an MPT1327 network: a control channel, two traffic channels and a dispatcher.
#pragma once
#include "sim/air/site.h"

extern const SiteKind mptSite;
