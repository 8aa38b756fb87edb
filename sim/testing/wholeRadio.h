// For tests of one whole radio: its starts, what its modules tell each other, what it has recorded.
#pragma once
#include <functional>
#include <string>

#include "personality/pages.h"
#include "sim/sim.h"

// Programs a new radio with these pages, switches it on, and runs the test once it has its channel.
// False: the test has failed, or the radio has stopped.
[[nodiscard]] bool sim_WithNewRadio(const Personality& pages, const std::function<void()>& test);
// The same radio, switched on once more.
[[nodiscard]] bool sim_WithSameRadio(const std::function<void()>& test);

// The listener gets each message of PERS before PERS does.
void sim_OverhearPers(std::function<void(const TaskMessageBody& body)> listener);

template <class Message>
const Message* sim_As(const TaskMessageBody& body) {
    return body.id == Message::ID ? static_cast<const Message*>(&body) : nullptr;
}

struct SimError {
    std::string code, a, b;
    std::vector<uint32_t> returns;  // the calls that led to it, the innermost first
};
std::vector<SimError> sim_ReadNewErrors();  // of the error log, since the last call
// The same in words: the codes, each with its two values: "626(0x4,0x6) ".
std::string sim_NewErrors();
