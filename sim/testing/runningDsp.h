// For tests of what drives the DSP: its program is loaded, the link is up.
#pragma once
#include <string>

struct RunningDsp {
    RunningDsp();
    std::string Traffic();  // since the last call, as dspChip_Watch tells it
    std::string lines;
};
