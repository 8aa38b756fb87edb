// What the radio's first serial port is for. That is one of its settings, so the radio is
// programmed as somebody with the programming software would do it, and keeps it.
#pragma once

enum FirstPortUse { FIRST_PORT_AS_IT_IS, FIRST_PORT_COMMANDS, FIRST_PORT_PPP };

FirstPortUse firstPort_Use();  // as it is: something else, or the radio has no settings

// False, with a line that says why: it can't be changed.
[[nodiscard]] bool firstPort_Give(FirstPortUse use);
