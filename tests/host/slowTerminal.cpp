#include "tests/host/slowTerminal.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <string>

#include "hal/serial/serialInterrupt.h"
#include "hal/serial/uart.h"
#include "platform/osTimer.h"
#include "sim/boot/serialCables.h"
#include "sim/boot/serialPorts.h"
#include "sim/sim.h"
#include "tests/host/runningProgram.h"

namespace {

constexpr size_t AMOUNT = 200'000;
constexpr size_t PIECE = 500;
constexpr int SILENCE_MS = 5000;

std::string pattern() {
    std::string text(AMOUNT, 0);
    for (size_t i = 0; i < AMOUNT; i++) text[i] = static_cast<char>(' ' + i * (i >> 6) % 95);
    return text;
}

int openTerminal(const std::string& terminal, bool flowControl) {
    const int fd = open(terminal.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK);
    termios settings;
    if (fd < 0 || tcgetattr(fd, &settings) != 0) return -1;
    if (flowControl) settings.c_iflag |= IXON;
    return tcsetattr(fd, TCSANOW, &settings) == 0 ? fd : -1;
}

// Sends everything and reads it back. With flow control it reads only while it may not send;
// without, it reads in time, but with pauses.
int exchange(const std::string& terminal, bool flowControl) {
    const int fd = openTerminal(terminal, flowControl);
    const std::string sent = pattern();
    std::string received;
    size_t written = 0;
    for (unsigned round = 0; fd >= 0 && received.size() < AMOUNT; round++) {
        if (round % 256 == 0) usleep(50'000);
        pollfd looked{fd, static_cast<short>(written < AMOUNT ? POLLIN | POLLOUT : POLLIN), 0};
        if (poll(&looked, 1, SILENCE_MS) <= 0) break;
        if (looked.revents & POLLOUT) {
            const ssize_t size =
                write(fd, sent.data() + written, std::min(AMOUNT - written, PIECE));
            if (size > 0) written += static_cast<size_t>(size);
            if (flowControl) continue;
        }
        char bytes[PIECE];
        const ssize_t size = read(fd, bytes, sizeof bytes);
        if (size > 0) received.append(bytes, static_cast<size_t>(size));
    }
    const auto wrong = std::mismatch(received.begin(), received.end(), sent.begin(), sent.end());
    return static_cast<int>((wrong.first - received.begin()) * 100 / AMOUNT);
}

constinit struct {
    DeviceObject* device;
    pid_t program;
    int status;
    bool ended;
} self{};

// A program that gets nothing any more gives up.
void lookForProgram() {
    if (self.ended || waitpid(self.program, &self.status, WNOHANG) == 0) return;
    self.ended = true;
    dev_CancelWaits(self.device);
}

void echo() {
    for (size_t left = AMOUNT; left > 0;) {
        char bytes[PIECE];
        const auto size = static_cast<uint32_t>(std::min(left, sizeof bytes));
        if (dev_ReadBlocking(self.device, bytes, size) != size) return;
        if (dev_WriteBlocking(self.device, bytes, size) != size) return;
        left -= size;
    }
}

}  // namespace

int slowTerminal_Echo(FlowControl flowControl) {
    const StateFolder state;
    if (!serialPorts_Open(state.path.c_str())) return 0;
    serialCables_Plug();
    hal_InstallSerialInterrupts();
    hal_InitUartPorts();
    if (!uart_OpenDevice(0, &self.device, 0)) return 0;
    dev_SetConfig(self.device, {.flowControl = flowControl});

    self.program = fork();
    if (self.program == 0) {
        _exit(exchange(state.path + "/uart0", flowControl == FLOW_CONTROL_XON_XOFF));
    }
    osTimer_StartPeriodic(osTimer_CreateFunction(lookForProgram), 100);
    echo();
    while (!self.ended) sim_RunFor(10);
    return WIFEXITED(self.status) ? WEXITSTATUS(self.status) : 0;
}
