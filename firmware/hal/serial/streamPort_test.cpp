#include "hal/serial/streamPort.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "hal/serial/serialChannels.h"
#include "hal/serial/serialInterrupt.h"
#include "hal/serial/uart.h"
#include "platform/osHeap.h"
#include "sim/sim.h"

namespace {

std::vector<std::string> lines;
void onLine(const StreamLine& line) {
    lines.emplace_back(line.data, line.data + line.length);
    osHeap_Free(line.data);
}

unsigned accepted, refused;
void onQueueState(bool ok) { (ok ? accepted : refused)++; }

class StreamPort : public testing::Test {
  protected:
    StreamPort() : terminal(1) {
        hal_InstallSerialInterrupts();
        hal_InitUartPorts();
        sim_StartTask(TASK_ID_SISCM_LOW_LATENCY, nullptr);
        sim_StartTask(TASK_ID_PERS, nullptr);
        periph_InitChannels();
        device = periph_ChannelDevice(1);
        dev_StreamQueueShort({device, onLine, onQueueState});
    }
    void write(const std::string& text, bool raw) {
        auto* data = static_cast<uint8_t*>(osHeap_Alloc(text.size()));
        memcpy(data, text.data(), text.size());
        dev_StreamQueueLong({device, data, static_cast<uint32_t>(text.size()), raw});
    }
    SimTerminal terminal;
    DeviceObject* device;
};

}  // namespace

TEST_F(StreamPort, LinesOfHexDigitsBecomeBytes) {
    const std::string longest(4096, '4');
    const struct {
        std::string typed;
        std::vector<std::string> heard;
    } cases[] = {
        {"0aFF\r", {"\x0A\xFF"}},
        {"123\r", {}},
        {"\r#\r", {}},
        {"zz1 2#", {"\x12"}},
        {"4142\r\n43#", {"AB", "C"}},
        {longest + "5" + "41\r", {std::string(2048, 'D'), "A"}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.typed.substr(0, 20));
        terminal.type(row.typed);
        sim_RunFor(200);
        EXPECT_EQ(std::exchange(lines, {}), row.heard);
    }
}

TEST_F(StreamPort, BlocksLeaveInOrderAndTooManyAreRefused) {
    terminal.setRoom(0);
    const std::string large(1500, 'x');
    write(large, true);
    write("\x01\xAB\xFF", false);
    for (unsigned i = 2; i < 20; i++) write("+", true);
    EXPECT_EQ(refused, 0u);
    write("too much", true);
    EXPECT_EQ(refused, 1u);
    terminal.setRoom(SIZE_MAX);
    sim_RunFor(500);
    EXPECT_EQ(std::exchange(terminal.written, {}), large + "01abff\r" + std::string(18, '+'));
    write("more", true);
    sim_RunFor(50);
    EXPECT_EQ(terminal.written, "more");
    EXPECT_EQ(accepted, 21u);
}

TEST_F(StreamPort, LeavesAChannelAloneThatSomebodyElseHas) {
    constexpr static SerialOwnerOps other = {.open = [](DeviceObject*, SerialOwner) { return 0; }};
    periph_PostToLowLatency(1, SERIAL_OWNER_GNSS, &other);
    write("not for it", true);
    terminal.type("41\r");
    sim_RunFor(50);
    EXPECT_EQ(terminal.written, "");
    EXPECT_EQ(dev_RxAvailable(device), 3);

    dev_StreamQueueShort({device, onLine, nullptr});  // now it is the new owner's
    write("hello", true);
    sim_RunFor(50);
    EXPECT_EQ(terminal.written, "hello");
    EXPECT_EQ(lines, std::vector<std::string>{"A"});
}
