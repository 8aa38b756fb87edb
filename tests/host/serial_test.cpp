// The serial ports as terminals of this machine, with a program at the other end that is slow.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <string>

#include "hal/serial/serialInterrupt.h"
#include "hal/serial/uart.h"
#include "sim/boot/serialCables.h"
#include "sim/boot/serialPorts.h"
#include "sim/sim.h"

namespace {

constexpr size_t AMOUNT = 200'000;
constexpr size_t PIECE = 500;

std::string pattern() {
    std::string text(AMOUNT, 0);
    for (size_t i = 0; i < AMOUNT; i++) text[i] = static_cast<char>(' ' + i * (i >> 6) % 95);
    return text;
}

// Sends everything and reads it back: 0 when it is the same. With flow control it reads only while
// it may not send; without, it reads in time, but with pauses.
int exchange(const std::string& terminal, bool flowControl) {
    const int fd = open(terminal.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK);
    termios settings;
    if (fd < 0 || tcgetattr(fd, &settings) != 0) return 2;
    if (flowControl) settings.c_iflag |= IXON;
    if (tcsetattr(fd, TCSANOW, &settings) != 0) return 3;
    const std::string sent = pattern();
    std::string received;
    size_t written = 0;
    for (unsigned round = 0; received.size() < AMOUNT; round++) {
        if (round % 256 == 0) usleep(50'000);
        pollfd looked{fd, static_cast<short>(written < AMOUNT ? POLLIN | POLLOUT : POLLIN), 0};
        if (poll(&looked, 1, 5000) <= 0) return 4;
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
    return received == sent ? 0 : 5;
}

class SerialPort : public testing::TestWithParam<FlowControl> {
  protected:
    void SetUp() override {
        char name[] = "/tmp/radio.XXXXXX";
        ASSERT_NE(mkdtemp(name), nullptr);
        state = name;
        ASSERT_TRUE(serialPorts_Open(name));
        serialCables_Plug();
        hal_InstallSerialInterrupts();
        hal_InitUartPorts();
        ASSERT_TRUE(uart_OpenDevice(0, &device, 0));
    }
    void TearDown() override { std::filesystem::remove_all(state); }

    std::string state;
    DeviceObject* device;
};

}  // namespace

TEST_P(SerialPort, LosesNothingToASlowTerminal) {
    dev_SetConfig(device, {.flowControl = GetParam()});
    const pid_t program = fork();
    if (program == 0) _exit(exchange(state + "/uart0", GetParam() == FLOW_CONTROL_XON_XOFF));
    for (size_t left = AMOUNT; left > 0;) {
        char bytes[500];
        const uint32_t size = static_cast<uint32_t>(std::min(left, sizeof bytes));
        ASSERT_EQ(dev_ReadBlocking(device, bytes, size), size);
        ASSERT_EQ(dev_WriteBlocking(device, bytes, size), size);
        left -= size;
    }
    int status;
    while (waitpid(program, &status, WNOHANG) == 0) sim_RunFor(10);
    EXPECT_EQ(status, 0);
}
INSTANTIATE_TEST_SUITE_P(FlowControl, SerialPort,
                         testing::Values(FLOW_CONTROL_NONE, FLOW_CONTROL_XON_XOFF));
