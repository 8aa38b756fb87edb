// `./radio panel bt`: where the Bluetooth devices are, and what they do.
#pragma once
#include <optional>
#include <span>

#include "sim/board/panel.h"

constexpr unsigned BT_PAGE_SETTINGS = 4;  // the controller's kind, and where each device is

// The words behind "bt". Gives the setting that they make, if that is to outlast a restart.
std::optional<unsigned> btPage_Do(std::span<const char* const> words, PanelAnswer& answer);
