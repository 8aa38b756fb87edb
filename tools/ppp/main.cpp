// The computer's side of a PPP link with the radio: what stands behind `./radio ppp`.
#include <fcntl.h>
#include <sys/signalfd.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "lwip/init.h"
#include "lwip/timeouts.h"
#include "netif/ppp/pppos.h"
#include "tools/ppp/loop.h"
#include "tools/ppp/tunnels.h"
#include "tools/stateDirectory.h"

namespace {

constexpr char USAGE[] =
    "./radio ppp           the computer's side of a PPP link on the radio's first serial port\n"
    "    --state DIR       the radio that runs with DIR\n"
    "    --port NAME       another terminal there: bt0 is the laptop's, over Bluetooth\n"
    "    --udp PORT:PORT   a port of this machine that leads to one of the radio\n"
    "    --tcp PORT:PORT   the same for TCP\n";

constexpr int PPP_FLAG = 0x7E;  // around each frame
constexpr u32_t PATIENCE_MS = 3000;
constexpr u16_t SECONDS_BETWEEN_CALLS = 1;

struct {
    Watch line;
    Watch signals;
    netif interface;
    ppp_pcb* ppp;
    bool overBluetooth;
    bool heardFrame;
    bool ending;
    bool ended;
} self;

int refuse(const std::string& reason) {
    fprintf(stderr, "radio: %s\n", reason.c_str());
    return 2;
}

// --- The line

bool openLine(const std::string& path) {
    self.line.fd = open(path.c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    termios settings;
    if (self.line.fd < 0 || tcgetattr(self.line.fd, &settings) != 0) {
        fprintf(stderr, "%s: %s\n", path.c_str(), strerror(errno));
        return false;
    }
    cfmakeraw(&settings);
    tcsetattr(self.line.fd, TCSANOW, &settings);
    return true;
}

// The radio reads more slowly than this program writes.
u32_t send(ppp_pcb*, u8_t* data, u32_t length, void*) {
    for (u32_t sent = 0; sent < length;) {
        const ssize_t size = write(self.line.fd, data + sent, length - sent);
        if (size > 0) {
            sent += static_cast<u32_t>(size);
            continue;
        }
        pollfd waits{self.line.fd, POLLOUT, 0};
        if (errno != EAGAIN || poll(&waits, 1, 2000) <= 0) return sent;
    }
    return length;
}

void receive(short events) {
    uint8_t data[600];
    const ssize_t size = read(self.line.fd, data, sizeof data);
    if (size > 0) {
        if (memchr(data, PPP_FLAG, static_cast<size_t>(size)) != nullptr) self.heardFrame = true;
        pppos_input(self.ppp, data, static_cast<int>(size));
    } else if (events & POLLHUP) {
        printf("off\n");
        self.ended = true;
    }
}

// --- The link

void onStatus(ppp_pcb* ppp, int error, void*) {
    if (error == PPPERR_NONE) {
        printf("up       this machine is %s, ", ip4addr_ntoa(netif_ip4_addr(&self.interface)));
        printf("the radio %s\n", ip4addr_ntoa(netif_ip4_gw(&self.interface)));
        tunnels_SetRadio(*netif_ip4_gw(&self.interface));
    } else if (self.ending) {
        self.ended = true;
    } else {
        printf("down     calling again\n");
        ppp_connect(ppp, SECONDS_BETWEEN_CALLS);
    }
    fflush(stdout);
}

void sayIfNobodyAnswers(void*) {
    if (self.heardFrame) return;
    if (self.overBluetooth) {
        printf("silent   is Laptop connected? ./radio panel bt says\n");
    } else {
        printf("silent   the port doesn't speak PPP; ./radio run --uart0 ppp makes it\n");
    }
    fflush(stdout);
}

// The first signal ends the link in order.
void onSignal(short) {
    signalfd_siginfo signal;
    if (read(self.signals.fd, &signal, sizeof signal) != sizeof signal) return;
    if (self.ending) self.ended = true;
    self.ending = true;
    ppp_close(self.ppp, 0);
}

void listenForSignals() {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&signals, signal);
    sigprocmask(SIG_BLOCK, &signals, nullptr);
    self.signals.fd = signalfd(-1, &signals, SFD_CLOEXEC);
    self.signals.ready = onSignal;
    loop_Add(&self.signals);
}

bool readPorts(const std::string& text, PortPair* ports) {
    char rest;
    return sscanf(text.c_str(), "%hu:%hu%c", &ports->here, &ports->radio, &rest) == 2 &&
           ports->here != 0 && ports->radio != 0;
}

}  // namespace

int main(int count, char** arguments) {
    std::string state = stateDirectory_Default();
    std::string port = "uart0";
    lwip_init();
    for (int i = 1; i < count; i++) {
        const std::string option = arguments[i];
        if (option == "--help") {
            fputs(USAGE, stdout);
            return EXIT_SUCCESS;
        }
        const bool isUdp = option == "--udp";
        if (option != "--state" && option != "--port" && option != "--tcp" && !isUdp) {
            return refuse("there is no option '" + option + "'; --help lists them");
        }
        if (++i == count) return refuse(option + " needs a value");
        PortPair ports;
        if (option == "--state") {
            state = arguments[i];
        } else if (option == "--port") {
            port = arguments[i];
        } else if (!readPorts(arguments[i], &ports)) {
            return refuse(option + " needs a port here and one of the radio, as 5700:5683");
        } else if (isUdp ? !tunnels_OpenUdp(ports) : !tunnels_OpenTcp(ports)) {
            return EXIT_FAILURE;
        }
    }
    const std::string complaint = stateDirectory_CheckRunning(state);
    if (!complaint.empty()) return refuse(complaint);
    if (!openLine(state + "/" + port)) return EXIT_FAILURE;
    self.overBluetooth = port == "bt0";
    self.line.ready = receive;
    loop_Add(&self.line);
    listenForSignals();
    self.ppp = pppos_create(&self.interface, send, onStatus, nullptr);
    self.ppp->settings.fsm_timeout_time = 1;   // the line loses nothing, but the radio may be busy
    self.ppp->settings.lcp_echo_interval = 1;  // or start again, which it doesn't tell
    self.ppp->settings.lcp_echo_fails = 4;
    ppp_connect(self.ppp, 0);
    sys_timeout(PATIENCE_MS, sayIfNobodyAnswers, nullptr);
    loop_Run(self.ended);
}
