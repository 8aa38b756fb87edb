// An analog repeater: it sends again what it hears, and its carrier stays for a moment behind that.
#pragma once
#include "sim/air/site.h"

extern const SiteKind analogRepeater;
