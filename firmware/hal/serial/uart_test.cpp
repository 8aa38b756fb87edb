#include "hal/serial/uart.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "hal/board/gpio.h"
#include "hal/board/ioLine.h"
#include "hal/serial/serialInterrupt.h"
#include "sim/board/pins.h"
#include "sim/sim.h"

namespace {

constexpr char XON = 0x11;
constexpr char XOFF = 0x13;
constexpr unsigned CTS_PIN = 5;

std::string pattern(size_t size) {
    std::string text(size, 0);
    for (size_t i = 0; i < size; i++) text[i] = static_cast<char>('A' + i * i % 41);
    return text;
}

unsigned calls;
void called(uintptr_t context) { calls += static_cast<unsigned>(context); }

class Uart : public testing::Test {
  protected:
    Uart() : terminal(0) {
        hal_InstallSerialInterrupts();
        hal_InitUartPorts();
        EXPECT_TRUE(uart_OpenDevice(0, &device, 1));
    }
    std::string read(uint32_t most = 600) {
        std::string text(most, 0);
        text.resize(dev_Read(device, text.data(), most));
        return text;
    }
    uint16_t write(const std::string& text) {
        return dev_Write(device, text.data(), static_cast<uint32_t>(text.size()));
    }

    SimTerminal terminal;
    DeviceObject* device;
};

// What another thread does to the port while one waits.
DeviceObject* waitedFor;
uint16_t waitResult;
std::string blockedText;
void readFive(uintptr_t) {
    char text[5];
    waitResult = dev_ReadBlocking(waitedFor, text, sizeof text);
    blockedText.assign(text, waitResult);
}
void writeMuch(uintptr_t) {
    const std::string text = pattern(3000);
    waitResult = dev_WriteBlocking(waitedFor, text.data(), 3000);
}
KernelThread waiter;
void startWaiting(DeviceObject* device, void (*body)(uintptr_t)) {
    waitedFor = device;
    waitResult = 0xFFFF;
    cyg_thread_create(10, body, 0, "waiter", nullptr, 0, &waiter);
    cyg_thread_resume(&waiter);
    sim_RunFor(50);
}

}  // namespace

TEST_F(Uart, TakesAWholeWriteOrNothing) {
    terminal.setRoom(0);
    const std::string all = pattern(1200);
    EXPECT_EQ(write(all.substr(0, 700)), 700);
    sim_RunFor(10);  // 254 of them are in the transmitter
    EXPECT_EQ(dev_TxFree(device), 1200 - 700 + 254);
    EXPECT_EQ(write(all), 0);
    EXPECT_EQ(write(all.substr(700)), 500);
    dev_SetTxCallback(device, DEVICE_WHEN_ALL_SENT, called);
    terminal.setRoom(1199);
    sim_RunFor(50);
    EXPECT_EQ(calls, 0u);
    terminal.setRoom(SIZE_MAX);
    sim_RunFor(50);
    EXPECT_EQ(calls, 1u);
    EXPECT_EQ(terminal.written, all);
    EXPECT_TRUE(sim_StopOf([&] { write(pattern(1201)); }).stopped);
}

TEST_F(Uart, CallsBackForEnoughBytesOrAfterATime) {
    terminal.type("123456789");
    dev_SetRxCallback(device, 10, 0, called);
    sim_RunFor(1000);
    EXPECT_EQ(calls, 0u);
    terminal.type("0");
    sim_RunFor(10);
    EXPECT_EQ(calls, 1u);
    dev_SetRxCallback(device, 10, 500, called);  // they still wait
    EXPECT_EQ(calls, 2u);
    EXPECT_EQ(read(), "1234567890");
    dev_SetRxCallback(device, 1, 500, called);
    sim_RunFor(400);
    EXPECT_EQ(calls, 2u);
    sim_RunFor(200);
    EXPECT_EQ(calls, 3u);
    dev_SetRxCallback(device, 1, 500, called);
    dev_CancelRxCallback(device);
    terminal.type("x");
    sim_RunFor(1000);
    EXPECT_EQ(calls, 3u);
}

TEST_F(Uart, BlockedCallsEndWithTheirBytesOrWhenCancelled) {
    startWaiting(device, readFive);
    terminal.type("rad");
    sim_RunFor(50);
    EXPECT_EQ(waitResult, 0xFFFF);
    terminal.type("io!");
    sim_RunFor(50);
    EXPECT_EQ(blockedText, "radio");
    EXPECT_EQ(read(), "!");

    startWaiting(device, readFive);
    dev_CancelWaits(device);
    sim_RunFor(10);
    EXPECT_EQ(waitResult, 0);

    terminal.setRoom(100);
    startWaiting(device, writeMuch);
    EXPECT_EQ(waitResult, 0xFFFF);
    terminal.setRoom(SIZE_MAX);
    sim_RunFor(100);
    EXPECT_EQ(waitResult, 3000);
    EXPECT_EQ(terminal.written, pattern(3000));

    terminal.setRoom(0);
    startWaiting(device, writeMuch);
    dev_CancelWaits(device);
    sim_RunFor(10);
    EXPECT_EQ(waitResult, 1200);
}

TEST_F(Uart, XonAndXoffHoldBothSidesAndAreNoData) {
    const std::string all = pattern(1000);
    dev_SetConfig(device, {.flowControl = FLOW_CONTROL_XON_XOFF});
    sim_RunFor(10);
    EXPECT_EQ(std::exchange(terminal.written, {}), std::string{XON});

    terminal.type(all.substr(0, 300) + XOFF);
    sim_RunFor(20);
    write(all);
    dev_SetTxDelay(device, 20);
    dev_SetConfig(device, {.flowControl = FLOW_CONTROL_XON_XOFF, .txDelayMs = 20});
    sim_RunFor(1000);
    EXPECT_EQ(terminal.written, "");
    terminal.type(XON + all.substr(300, 43));
    sim_RunFor(100);
    EXPECT_EQ(std::exchange(terminal.written, {}), all);

    terminal.type(all.substr(343, 1));
    sim_RunFor(10);
    EXPECT_EQ(std::exchange(terminal.written, {}), std::string{XOFF});
    dev_SetRxCallback(device, 600, 0, called);  // so many can't come any more
    EXPECT_EQ(calls, 1u);
    EXPECT_EQ(read(), all.substr(0, 344));
    sim_RunFor(10);
    EXPECT_EQ(terminal.written, std::string{XON});
}

TEST_F(Uart, LosesNothingWheneverAnInterruptComes) {
    const std::string all = pattern(5000);
    terminal.obeysXoff = true;
    dev_SetConfig(device, {.flowControl = FLOW_CONTROL_XON_XOFF});
    for (uint64_t seed = 1; seed <= 30; seed++) {
        SCOPED_TRACE(seed);
        simClock_Seed(seed);
        terminal.type(all);
        for (size_t done = 0; done < all.size();) {
            if (done % 7 == 0) sim_RunFor(20);  // a slow reader
            const std::string part = read(static_cast<uint32_t>(1 + done % 400));
            if (part.empty()) cyg_thread_delay(1);
            done += dev_WriteBlocking(device, part.data(), static_cast<uint32_t>(part.size()));
        }
        sim_RunFor(500);
        ASSERT_EQ(std::exchange(terminal.written, {}), all);
    }
}

TEST_F(Uart, ClearToSendHoldsTheRadio) {
    dev_SetConfig(device, {.flowControl = FLOW_CONTROL_RTS_CTS});  // no lines: none is used
    UartConfig config;
    dev_GetConfig(device, &config);
    EXPECT_EQ(config.flowControl, FLOW_CONTROL_NONE);

    gpio_Init();
    pins_SetLevel(CTS_PIN, false);
    ASSERT_EQ(ioLine_OpenInput(IO_LINE_ACCESSORY, 1, 0, IO_LINE_REPORT_LATE), IO_LINE_OK);
    uart_SetFlowLines(IO_LINE_ACCESSORY, 14);
    dev_SetConfig(device, {.flowControl = FLOW_CONTROL_RTS_CTS});
    const std::string all = pattern(1200);
    write(all);
    // The terminal asks for a little at a time.
    while (terminal.written.size() < all.size()) {
        const size_t before = terminal.written.size();
        pins_SetLevel(CTS_PIN, true);
        cyg_thread_yield();  // the radio sees it
        pins_SetLevel(CTS_PIN, false);
        sim_RunFor(20);
        ASSERT_GT(terminal.written.size(), before);
        ASSERT_LE(terminal.written.size(), before + 14);
    }
    EXPECT_EQ(terminal.written, all);
}

TEST_F(Uart, SmallWritesLeaveTogetherAfterADelay) {
    dev_SetConfig(device, {.txDelayMs = 50});
    for (const char* part : {"a", "b", "c"}) {
        write(part);
        sim_RunFor(5);
        EXPECT_EQ(terminal.written, "");
    }
    sim_RunFor(50);
    EXPECT_EQ(std::exchange(terminal.written, {}), "abc");
    write("d");  // it was for one burst
    sim_RunFor(5);
    EXPECT_EQ(std::exchange(terminal.written, {}), "d");

    dev_SetConfig(device, {.txDelayMs = 50});
    write(pattern(1181));  // more would soon find no room
    sim_RunFor(10);
    EXPECT_NE(terminal.written, "");
}
