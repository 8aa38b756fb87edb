// For tests of chance: whoever holds a radio of a fleet, and the controller at its serial port.
#pragma once
#include <random>

#include "pers/interface/scanMessages.h"
#include "platform/osClock.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simController.h"
#include "sim/testing/soak.h"

struct ControllerUser {
    unsigned unit;
    std::mt19937 chance;
    SimController port;

    ControllerUser(uint32_t seed, unsigned number) : unit(number) {
        std::seed_seq seeds{seed, number};
        chance.seed(seeds);
    }

    uint32_t upTo(uint32_t most) { return static_cast<uint32_t>(chance() % (most + 1)); }
    // One of the first units' numbers, perhaps its own.
    std::string oneOf(unsigned units) { return std::to_string(2001 + upTo(units - 1)); }

    // With DIARY=1, who does what.
    void note(const std::string& what) const {
        if (sim_Asked("DIARY", 0) == 0) return;
        printf("%u unit %u: %s; %s\n", static_cast<uint32_t>(osClock_Milliseconds()), unit,
               what.c_str(), simPanel_Text().c_str());
    }
    void asks(const std::string& command) {
        note(command);
        port.send(command);
    }
    void does(const std::string& command) {
        note(command);
        panel_Do(command.c_str());
    }
    void scans(bool on) {
        note(on ? "scans" : "scans no longer");
        const ScanRequest request{.list = LIST_WATCH,
                                  .operation = on ? SCAN_REQUEST_START : SCAN_REQUEST_END};
        pers_PostFor(REQUESTER_UI, request);
    }
};
