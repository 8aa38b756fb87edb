// Three radios on one air, worked step by step as a guide's table does it: what is typed at each
// serial port, and what each port has written so much later.
#pragma once
#include <sstream>

#include "sim/board/panel.h"
#include "sim/sim.h"
#include "sim/testing/simController.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"

constexpr uint32_t SCRIPT_READY_MS = 2000;

// Starts the radio, which may record no error from then on.
struct ScriptedRadio : SimController {
    ScriptedRadio() {
        sim_StartRadio();
        sim_RunUntil(SCRIPT_READY_MS);
        heard();
        sim_NewErrors();
    }
    ~ScriptedRadio() { EXPECT_EQ(sim_NewErrors(), ""); }

    // But for the news of carriers, frames, channels and keys.
    std::string heardUntil(uint32_t ms) {
        sim_RunUntil(ms);
        std::istringstream frames(heard());
        std::string kept;
        for (std::string frame; frames >> frame;) {
            const std::string code = frame.substr(0, 3);
            if (code == "p05" || code == "p06" || code == "p19" || code == "p21" || code == "p23") {
                continue;
            }
            kept += (kept.empty() ? "" : " ") + frame;
        }
        return kept;
    }
};

struct ScriptDeed {  // a serial command, "panel" and its command, or a function
    ScriptDeed(const char* text) : command(text) {}
    ScriptDeed(std::string text) : command(std::move(text)) {}
    template <std::invocable Function>
    ScriptDeed(Function deed) : function(std::move(deed)) {}

    void operator()(SimController& port) const {
        const std::string panel = "panel ";
        if (function) return function();
        if (!command.starts_with(panel)) return port.send(command);
        EXPECT_FALSE(panel_Do(command.c_str() + panel.size()).refused) << command;
    }

    std::string command;
    std::function<void()> function;
};

struct ScriptStep {
    std::vector<ScriptDeed> done[3];
    uint32_t ms;
    std::string heard[3];
};

inline void sim_PlayScript(const std::vector<ScriptStep>& steps,
                           const std::function<void(Personality&)>& change = {}) {
    const auto part = [&](size_t radio) {
        return [&steps, radio] {
            ScriptedRadio port;
            uint32_t now = SCRIPT_READY_MS;
            for (const ScriptStep& step : steps) {
                SCOPED_TRACE("radio " + std::to_string(radio + 1) + ", step " +
                             std::to_string(&step - steps.data()));
                for (const ScriptDeed& deed : step.done[radio]) deed(port);
                EXPECT_EQ(port.heardUntil(now += step.ms), step.heard[radio]);
            }
        };
    };
    sim_Fleet({{part(0), change}, {part(1), change}, {part(2), change}});
}
