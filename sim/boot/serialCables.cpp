#include "sim/boot/serialCables.h"

#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "sim/board/gnssChip.h"
#include "sim/board/uartChannels.h"
#include "sim/boot/serialPorts.h"
#include "sim/cpu/clock.h"

namespace {

// A radio that stops the other side expects little after that.
constexpr size_t MOST_AT_ONCE = 32;
constexpr RawTime BETWEEN_LOOKS = 5 * SIM_TICK;  // for terminals that open or close

struct Cable : UartPeer, HostPort {
    SimEvent lineFree;  // what was sent to the radio has arrived
    bool held;          // the radio has sent XOFF
};

constinit struct {
    Cable cables[SERIAL_PORTS];
    SimEvent look;
} self{};

unsigned portOf(const Cable& cable) { return static_cast<unsigned>(&cable - self.cables); }

void listen(Cable& cable) {
    const bool open = !cable.held && !cable.lineFree.waits;
    cable.events = static_cast<short>((cable.events & POLLOUT) | (open ? POLLIN : 0));
}

void unplug(Cable& cable) {
    simClock_Detach(&cable);
    cable.held = false;
    cable.events = 0;
    if (portOf(cable) == GNSS_PORT) gnssChip_Plug();
    uartChannels_TakeMore(portOf(cable));  // it is lost
}

// --- To the terminal

struct FlowCharacters {
    bool used;
    uint8_t xon;
    uint8_t xoff;
};

FlowCharacters flowCharactersOf(int terminal) {
    termios settings;
    if (tcgetattr(terminal, &settings) != 0) return {};
    return {(settings.c_iflag & IXON) != 0, settings.c_cc[VSTART], settings.c_cc[VSTOP]};
}

// Gives what the terminal has taken; negative: nobody has it open.
ssize_t print(int terminal, const uint8_t* data, size_t size) {
    const ssize_t written = write(terminal, data, size);
    if (written >= 0) return written;
    return errno == EAGAIN || errno == EINTR ? 0 : -1;
}

size_t take(UartPeer* peer, const uint8_t* data, size_t size) {
    Cable& cable = static_cast<Cable&>(*peer);
    if (!cable.attached) return size;
    const FlowCharacters flow = flowCharactersOf(cable.fd);
    const auto isFlow = [&flow](uint8_t byte) {
        return flow.used && (byte == flow.xon || byte == flow.xoff);
    };
    // They count at once, however much the terminal has yet to read.
    if (!flow.used) cable.held = false;
    for (size_t i = 0; i < size; i++) {
        if (isFlow(data[i])) cable.held = data[i] == flow.xoff;
    }
    listen(cable);
    size_t taken = 0;
    while (taken < size) {
        if (isFlow(data[taken])) {
            taken++;
            continue;
        }
        const auto run = std::find_if(data + taken, data + size, isFlow) - (data + taken);
        const ssize_t printed = print(cable.fd, data + taken, static_cast<size_t>(run));
        if (printed < 0) return size;
        taken += static_cast<size_t>(printed);
        if (printed == run) continue;
        cable.events |= POLLOUT;
        break;
    }
    return taken;
}

// --- To the radio

void onLineFree(SimEvent*) {
    for (Cable& cable : self.cables) {
        if (cable.attached) listen(cable);
    }
}

void send(Cable& cable) {
    uint8_t bytes[MOST_AT_ONCE];
    const size_t room = std::min(MOST_AT_ONCE, uartChannels_Room(portOf(cable)));
    const ssize_t size = room > 0 ? read(cable.fd, bytes, room) : 0;
    if (size < 0) {
        if (errno != EAGAIN && errno != EINTR) unplug(cable);
        return;
    }
    simClock_At(&cable.lineFree, simClock_Now() + MOST_AT_ONCE * UART_BYTE_TIME);
    listen(cable);
    if (size > 0) uartChannels_Send(portOf(cable), bytes, static_cast<size_t>(size));
}

void onReady(HostPort* port, short events) {
    Cable& cable = static_cast<Cable&>(*port);
    if (events & POLLOUT) {
        cable.events &= static_cast<short>(~POLLOUT);
        uartChannels_TakeMore(portOf(cable));
    }
    if (events & POLLIN) {  // also what somebody sent who is gone
        send(cable);
    } else if (events & POLLHUP) {
        unplug(cable);
    }
}

void look(SimEvent* event) {
    for (Cable& cable : self.cables) {
        pollfd looked{cable.fd, POLLIN, 0};
        poll(&looked, 1, 0);
        const bool inUse = !(looked.revents & POLLHUP) || (looked.revents & POLLIN);
        if (inUse && !cable.attached) {
            uartChannels_Connect(portOf(cable), &cable);
            simClock_Attach(&cable);
            listen(cable);
        } else if (!inUse && cable.attached) {
            unplug(cable);
        }
    }
    simClock_At(event, simClock_Now() + BETWEEN_LOOKS);
}

}  // namespace

void serialCables_Plug() {
    for (Cable& cable : self.cables) {
        cable.take = take;
        cable.ready = onReady;
        cable.fd = serialPorts_Descriptor(portOf(cable));
        cable.lineFree.run = onLineFree;
    }
    self.look.run = look;
    look(&self.look);
}
