// Plays all radios at a trunking site from a script, which reads like the site's trace:
//
//     < 8106 4C40 1908      the test sends this; `37 < ...` on that channel
//     > AHY 1/200 to 1/201  waits for the next line of the site that holds this text
//     type answer queue
//     wait 5000
//     never GTC             no line since the one that was last waited for
//
// `#` begins a remark. Between two `>` lines the site may print others.
#pragma once
#include <functional>

#include "sim/air/siteBits.h"
#include "sim/testing/simSite.h"

struct SiteDialogueAir {
    void (*send)(const std::string& channel, const SiteOctets& octets);  // at its proper time
    bool (*hasHeard)(const std::string& line);  // all of what the site printed as sent
    void (*hear)(const AirMessage& message);
};
bool siteDialogue_Play(const SimSite& site, const SiteDialogueAir& air, const std::string& script);

// For `send`. False: it didn't come about.
bool siteDialogue_WaitUntil(const std::function<bool()>& isSo, uint32_t mostMs);
void siteDialogue_Wait(uint32_t us);
