// What the radio's first serial port is for. That is one of its settings, so the radio keeps it.
#pragma once

enum FirstPortUse {
    FIRST_PORT_AS_IT_IS,
    FIRST_PORT_COMMANDS,
    FIRST_PORT_PPP,
    FIRST_PORT_MAP27,  // these two: in trunked operation; else it takes commands
    FIRST_PORT_MAP27_LINK,
};

FirstPortUse firstPort_Use();  // as it is: something else, or the radio has no settings

// False, with a line that says why: it can't be changed.
[[nodiscard]] bool firstPort_Give(FirstPortUse use);
