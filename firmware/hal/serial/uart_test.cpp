#include "hal/serial/uart.h"

#include <gtest/gtest.h>

#include "hal/board/gpio.h"
#include "hal/board/ioLine.h"
#include "hal/serial/serialInterrupt.h"
#include "sim/board/pins.h"
#include "sim/sim.h"

namespace {

constexpr uintptr_t CONTEXT = 7;
class Uart : public testing::Test {
  protected:
    Uart() : terminal(0) {
        hal_InstallSerialInterrupts();
        hal_InitUartPorts();
        EXPECT_TRUE(uart_OpenDevice(0, &device, CONTEXT));
    }
    std::string readAll() {
        std::string text(dev_RxAvailable(device), 0);
        text.resize(dev_Read(device, text.data(), static_cast<uint32_t>(text.size())));
        return text;
    }

    SimTerminal terminal;
    DeviceObject* device;
};

}  // namespace

TEST_F(Uart, BytesPassBothWays) {
    terminal.type("hello");
    sim_RunFor(10);
    EXPECT_EQ(readAll(), "hello");
    EXPECT_EQ(dev_Write(device, "radio", 5), 5);
    sim_RunFor(10);
    EXPECT_EQ(terminal.written, "radio");
    DeviceObject* second;
    EXPECT_FALSE(uart_OpenDevice(0, &second, CONTEXT));
}
