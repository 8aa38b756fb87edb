// Which radio of the fleet this is: the n of the pages. It stands on a label beside the radio's
// memory, for the factory and for whoever programs it.
#pragma once
#include <optional>
#include <string>

constexpr unsigned FLEET_UNITS = 50;

std::optional<unsigned> unitLabel_Parse(const std::string& text);  // nothing: not 1 to FLEET_UNITS

unsigned unitLabel_Read(const std::string& state);  // a radio without a label is the first one
// False, with a line that says why: it can't be written.
[[nodiscard]] bool unitLabel_Write(const std::string& state, unsigned unit);
