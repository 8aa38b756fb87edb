#include "cp/signalling/mdc1200.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txEngine.h"

using Body = TaskMessageBody;
template <uint16_t... Ids>
static bool isOneOf(const Body& body) {
    return ((body.id == Ids) || ...);
}

// speaker/, audio/
