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

// The error log's codes since the last call, each with its two values: "626(0x4,0x6) ".
std::string sim_NewErrors();
