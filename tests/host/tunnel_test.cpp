// Programs of this machine and the radio, with the computer's side of a PPP link between them.
#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "data/dataLink.h"
#include "data/ipInterface.h"
#include "data/sockDev.h"
#include "hal/serial/dataPort.h"
#include "hal/serial/serialInterrupt.h"
#include "hal/serial/uart.h"
#include "personality/pages.h"
#include "platform/osHeap.h"
#include "sim/boot/serialCables.h"
#include "sim/boot/serialPorts.h"
#include "sim/sim.h"
#include "sim/testing/simNetwork.h"
#include "tests/host/runningProgram.h"

namespace {

constexpr size_t AMOUNT = 50'000;
constexpr uint16_t RADIO_PORT = 4005;

std::string pattern() {
    std::string text(AMOUNT, 0);
    for (size_t i = 0; i < AMOUNT; i++) text[i] = static_cast<char>(i * (i >> 7));
    return text;
}

// A socket that listens at a free port of this machine.
int listenSomewhere(int type, uint16_t* port) {
    const int fd = socket(AF_INET, type, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    EXPECT_EQ(bind(fd, reinterpret_cast<sockaddr*>(&address), size), 0);
    EXPECT_TRUE(type == SOCK_DGRAM || listen(fd, 1) == 0);
    getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size);
    *port = ntohs(address.sin_port);
    return fd;
}

bool readAll(int fd, std::string* text, size_t size) {
    char piece[4096];
    while (text->size() < size) {
        const ssize_t got = read(fd, piece, std::min(sizeof piece, size - text->size()));
        if (got <= 0) return false;
        text->append(piece, static_cast<size_t>(got));
    }
    return true;
}

// --- Programs of this machine; each gives 0 when all went well.

// Sends everything while it reads back what the radio returns.
int exchange(uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    for (int attempt = 0; attempt < 300; attempt++) {  // until the link is up
        const int fd = socket(AF_INET, SOCK_STREAM, 0);
        std::string received;
        if (connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
            send(fd, "?", 1, MSG_NOSIGNAL) == 1 && readAll(fd, &received, 1)) {
            const std::string sent = pattern();
            if (fork() == 0) {
                for (size_t at = 0; at < AMOUNT;) {
                    const ssize_t size = write(fd, sent.data() + at, AMOUNT - at);
                    if (size <= 0) break;
                    at += static_cast<size_t>(size);
                }
                _exit(0);
            }
            received.clear();
            return readAll(fd, &received, AMOUNT) && received == sent ? 0 : 1;
        }
        close(fd);
        usleep(100'000);
    }
    return 2;
}

// The radio begins.
int takeReport(int listening) {
    const int fd = accept(listening, nullptr, nullptr);
    std::string report;
    return readAll(fd, &report, 6) && report == "report" && write(fd, "thanks", 6) == 6 ? 0 : 1;
}
int takeDatagram(int fd) {
    char report[20];
    sockaddr_in radio{};
    socklen_t size = sizeof radio;
    const ssize_t length =
        recvfrom(fd, report, sizeof report, 0, reinterpret_cast<sockaddr*>(&radio), &size);
    const bool right = std::string(report, static_cast<size_t>(length)) == "hello";
    return right && sendto(fd, "you too", 7, 0, reinterpret_cast<sockaddr*>(&radio), size) == 7 ? 0
                                                                                                : 1;
}

template <class Program>
pid_t start(Program program) {
    const pid_t process = fork();
    if (process == 0) _exit(program());
    return process;
}

bool isOver(pid_t process) {
    int status;
    if (waitpid(process, &status, WNOHANG) == 0) return false;
    EXPECT_EQ(status, 0);
    return true;
}

// --- The radio's part

std::string answer;
uint8_t opened;
constexpr SocketCallbacks reporter = {
    .onOpened = [](const SocketOpened& event) { opened = event.slot; },
    .onConnectResult = [](const SocketDone&) {},
    .onSendDone = [](const SocketDone&) {},
    .onWriteDone = [](uint8_t, uint16_t, SocketResult) {},
    .onConnected = [](uint8_t slot) { sock_TcpWrite(slot, "report", 6); },
    .onSent = [](uint8_t, uint16_t) {},
    .onReceived =
        [](const SocketReceived& event) {
            if (!event.buffer) return;
            answer.resize(sock_BufferLength(event.buffer));
            sock_ReadBuffer(event.buffer, answer.data(), static_cast<uint16_t>(answer.size()));
            sock_FreeBuffer(event.buffer);
        },
    .onError = [](const SocketDone&) {},
};

void startRadio(const std::string& state) {
    ASSERT_EQ(flock(open(state.c_str(), O_RDONLY | O_CLOEXEC), LOCK_EX), 0);  // a radio runs here
    ASSERT_TRUE(serialPorts_Open(state.c_str()));
    sim_StartDatabases(pages_Default());
    serialCables_Plug();
    hal_InstallSerialInterrupts();
    hal_InitUartPorts();
    sim_StartTask(TASK_ID_BUSY_BEE);
    sim_StartTask(TASK_ID_PERS, [](const TaskMessageBody&) { return true; });
    sim_StartNetwork();
    sockDev_Register();
    dataLink_Init();
    periph_InitChannels();
    periph_PostToLowLatency(0, SERIAL_OWNER_DATA_PORT, &dataPort_ChannelOps);
}

}  // namespace

TEST(Tunnel, JoinsProgramsAndTheRadioWhoeverBegins) {
    const StateFolder state;
    uint16_t herePort;
    close(listenSomewhere(SOCK_STREAM, &herePort));
    uint16_t reportPort;
    const int reports = listenSomewhere(SOCK_STREAM, &reportPort);
    uint16_t datagramPort;
    const int datagrams = listenSomewhere(SOCK_DGRAM, &datagramPort);
    startRadio(state.path);
    const RunningProgram computer("radio_ppp",
                                  {"--state", state.path, "--tcp",
                                   std::to_string(herePort) + ":" + std::to_string(RADIO_PORT)});
    DeviceObject* device = sockDev_Open(5, SOCK_KIND_TCP, 0, RADIO_PORT);
    const pid_t client = start([=] { return exchange(herePort); });
    while (!isOver(client)) {
        char bytes[500];
        while (dev_TxFree(device) >= sizeof bytes && dev_RxAvailable(device) > 0) {
            const uint16_t size = dev_Read(device, bytes, sizeof bytes);
            ASSERT_EQ(dev_Write(device, bytes, size), size);
        }
        sim_RunFor(0);
    }

    const pid_t server = start([=] { return takeReport(reports); });
    const uint8_t own = sock_RegisterClient(reporter);
    sock_Open({own, 0, SOCK_KIND_TCP});
    sock_Connect({opened, 0x0A000001, reportPort});
    while (!isOver(server)) sim_RunFor(10);
    sim_RunFor(500);
    EXPECT_EQ(answer, "thanks");

    const pid_t friendly = start([=] { return takeDatagram(datagrams); });
    sock_Open({own, 0, SOCK_KIND_UDP});
    pbuf* hello = sock_AllocBuffer(5);
    sock_CopyToBuffer(hello, "hello", 5);
    sock_SendTo({opened, hello, 0x0A000001, datagramPort});
    while (!isOver(friendly)) sim_RunFor(10);
    sim_RunFor(500);
    EXPECT_EQ(answer, "you too");
}
