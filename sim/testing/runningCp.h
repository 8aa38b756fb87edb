// For tests of the CP task: it runs whole, and the test takes the part of PERS.
#pragma once
#include "cp/channel/convContext.h"
#include "sim/testing/runningRf.h"

struct RunningCp : RunningBoard, RunningDsp {
    explicit RunningCp(const Personality& radio = pages_Default());

    // Starts conventional operation, and waits for the calibration.
    void Start();

    // Selects a channel of the personality. Gives what PERS is told.
    std::string Select(uint16_t channel, bool talkAround = false);

    // Takes the radio to a channel that isn't in its personality. Gives what came of the request.
    ContextAnswer Enter(const ChannelRecord& channel);
    ContextAnswer Leave();

    // What PERS has been told since the last call, in the words of runningCp.cpp. Answers to
    // requests have their key, refusals their reasons: "accepted:1 tx-on ", "refused:2(busy) ". Of
    // the speaker `panel_Do("audio")` tells.
    std::string Told();
    const TaskMessageBody& Last();  // of these, whole
};

// Simplex, analog, without tones.
ChannelRecord runningCp_Channel(uint32_t hz = 440'100'000);
