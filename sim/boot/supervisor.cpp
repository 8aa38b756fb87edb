#include "sim/boot/supervisor.h"

#include <poll.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/signalfd.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "api/core/apiStart.h"
#include "hal/board/gpio.h"
#include "hal/power/boardStart.h"
#include "personality/pages.h"
#include "personality/unitLabel.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osTask.h"
#include "settings/ports.h"
#include "sim/air/air.h"
#include "sim/air/airHub.h"
#include "sim/air/airLink.h"
#include "sim/bluetooth/btChip.h"
#include "sim/bluetooth/btPeers.h"
#include "sim/board/board.h"
#include "sim/board/gnssChip.h"
#include "sim/board/panel.h"
#include "sim/board/pins.h"
#include "sim/board/stateFiles.h"
#include "sim/board/watchdogTimer.h"
#include "sim/boot/bootLoader.h"
#include "sim/boot/crashReason.h"
#include "sim/boot/factory.h"
#include "sim/boot/firstPort.h"
#include "sim/boot/panelProgram.h"
#include "sim/boot/serialCables.h"
#include "sim/boot/serialPorts.h"
#include "sim/boot/updateKey.h"
#include "sim/cpu/clock.h"
#include "sim/cpu/codePlace.h"
#include "sim/cpu/runEnd.h"
#include "sim/cpu/traps.h"
#include "sim/kernel/scheduler.h"
#include "sim/net/loopbackBridge.h"

namespace {

constexpr char CONSOLE_START = '%';  // for the test console, which has the first port
constexpr char PROGRAM_START = '#';
constexpr auto TIME_TO_SWITCH_OFF = std::chrono::seconds(6);
constexpr timespec LOOK_AFTER_FOLDER{0, 200'000'000};
constexpr unsigned START_TICKS = 70;
constexpr unsigned SECONDS_WITHOUT_KERNEL = 10;  // of processor time
// A radio that can't start floods no terminal.
constexpr auto LEAST_BETWEEN_STARTS = std::chrono::milliseconds(500);

struct Shared {  // between the supervisor and each start of the radio
    HangReport hang;
    bool saidReady;
    bool saidApiPort;
};

constinit struct {
    const char* state;
    const char* air;
    char start;
    const char* failingImage;
    uint16_t apiPort;
    uint16_t updatePort;
    Shared* shared;
    sigset_t signals;
    HostPort switchOff;
    bool switchedOff;  // from outside
    bool isGone;       // its folder
} self{};

void sayApiPort() {
    printf("coap     127.0.0.1:%u\n", self.apiPort);
    printf("update   127.0.0.1:%u\n", self.updatePort);
    self.shared->saidApiPort = true;
}

// --- In the radio's process

// A while after each start: what keeps the radio off, or that its device API has come up after all.
void sayHowItStarted(SimEvent* event) {
    if (pins_Driven(GPIO_RELEASE_HOLD)) {
        printf("waits    the radio is off until %s\n",
               pins_Level(GPIO_RF_SWITCH) ? "its supply is right: ./radio panel supply 7500"
                                          : "its ignition is on: ./radio panel ignition on");
    } else if (!api_IsEnabled()) {
        simClock_At(event, simClock_Now() + START_TICKS * SIM_TICK);
    } else if (!self.shared->saidApiPort) {
        sayApiPort();
    }
    fflush(stdout);
}

// The ignition goes off; once the radio no longer holds its supply, that is gone too.
void cutOnceReleased(SimEvent* event) {
    if (pins_Driven(GPIO_RELEASE_HOLD)) runEnd_Leave(RUN_END_OFF);
    simClock_At(event, simClock_Now() + SIM_TICK);
}

void onSwitchOff(HostPort* port, short) {
    static constinit SimEvent check{.run = cutOnceReleased};
    simClock_Detach(port);
    pins_SetLevel(GPIO_RF_SWITCH, false);
    simClock_At(&check, simClock_Now());
}

// From now on a request to end is an event in the radio's time.
void listenForSwitchOff() {
    sigset_t terminate;
    sigemptyset(&terminate);
    sigaddset(&terminate, SIGTERM);
    sigprocmask(SIG_BLOCK, &terminate, nullptr);
    self.switchOff = {.fd = signalfd(-1, &terminate, SFD_NONBLOCK | SFD_CLOEXEC),
                      .events = POLLIN,
                      .ready = onSwitchOff};
    simClock_Attach(&self.switchOff);
}

constexpr int NO_HUB = -1;

[[noreturn]] void startRadio(BootCause cause, int airHub) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    prctl(PR_SET_NAME, "firmware");
    signal(SIGINT, SIG_IGN);  // the terminal sends it to both; the supervisor asks in its own way
    sigprocmask(SIG_UNBLOCK, &self.signals, nullptr);
    board_PowerOn();
    if (!bootLoader_Prepare({.cause = cause,
                             .command = self.start,
                             .failingImage = self.failingImage,
                             .listen = serialPorts_Listen})) {
        runEnd_Leave(RUN_END_WATCHDOG);
    }
    listenForSwitchOff();
    serialCables_Plug();
    btPeers_Find("Laptop")->terminal = serialPorts_Descriptor(SERIAL_PORT_OF_LAPTOP);
    loopbackBridge_Plug();
    gnssChip_SetPlaceOfUnit(unitLabel_Read(self.state));
    if (!panel_Open(self.state)) perror("panel");
    if (airHub != NO_HUB) {
        air_SetSender(static_cast<uint32_t>(getpid()));
        airLink_Follow(airHub, self.air);
    }
    if (!std::exchange(self.shared->saidReady, true)) printf("ready\n");
    fflush(stdout);
    static constinit SimEvent started{.run = sayHowItStarted};
    simClock_At(&started, simClock_Now() + START_TICKS * SIM_TICK);
    traps_WatchForHangs(&self.shared->hang, SECONDS_WITHOUT_KERNEL);
    watchdogTimer_Start();
    hal_BoardEarlyInit();
    cyg_user_start();
    scheduler_Start();
}

// --- In the supervisor

// The first request switches the radio off; one that comes after it, or 6 s, end the process. So
// does the end of its folder: nobody could reach it, and the next run would start another one.
int waitForEnd(pid_t radio) {
    auto end = std::chrono::steady_clock::time_point::max();
    for (;;) {
        const int signal = sigtimedwait(&self.signals, nullptr, &LOOK_AFTER_FOLDER);
        panelProgram_Revive();
        int status;
        if (waitpid(radio, &status, WNOHANG) == radio) return status;
        const auto now = std::chrono::steady_clock::now();
        const bool isAsked = signal > 0 && signal != SIGCHLD;
        self.isGone = stateFiles_AreGone();
        if (self.isGone || now > end || (isAsked && self.switchedOff)) {
            kill(radio, SIGKILL);
        } else if (isAsked) {
            kill(radio, SIGTERM);
            self.switchedOff = true;
            end = now + TIME_TO_SWITCH_OFF;
        }
    }
}

const PersistRecord& crashRecord() {
    return *static_cast<const PersistRecord*>(
        cpu_KeptRam(BOOT_PERSISTENT_AREA, BOOT_PERSISTENT_AREA_SIZE));
}

// A call lies before its return address.
std::vector<uint32_t> callsBefore(const uint32_t* returns, size_t count) {
    std::vector<uint32_t> calls(returns, returns + count);
    for (uint32_t& address : calls) address--;
    return calls;
}

void printHungThreads() {
    for (uint32_t i = 0; i < self.shared->hang.count; i++) {
        const ThreadPlaces& thread = self.shared->hang.threads[i];
        printf("         %-24s", thread.name);
        for (const CodePlace& place : codePlace_Find(callsBefore(thread.places, thread.count))) {
            printf(" %s", place.function.c_str());
        }
        printf("\n");
    }
}

struct NextStart {
    BootCause cause;
    std::string reason;  // empty: none follows
};

NextStart nextStart(int status) {
    if (WIFSIGNALED(status)) {
        return {BOOT_CRASH, std::string("the process was ended: ") + strsignal(WTERMSIG(status))};
    }
    switch (WEXITSTATUS(status)) {
        case RUN_END_OFF:
            return {};
        case RUN_END_RESTART:
            return {BOOT_RESTART, "as the radio asked"};
        case RUN_END_FATAL_STOP:
            return {BOOT_CRASH, crashReason_Text()};
        case RUN_END_WATCHDOG:
            return {BOOT_CRASH, "watchdog"};
        case RUN_END_POWER_CUT:
            return {BOOT_POWER_ON, "the supply was cut"};
        default:
            return {BOOT_CRASH, "the process ended with " + std::to_string(WEXITSTATUS(status))};
    }
}

bool prepare(const SupervisorOptions& options) {
    if (!stateFiles_Open(options.state)) return false;
    self.state = options.state;
    const std::string trace = std::string(options.state) + "/bt.snoop";
    unlink(trace.c_str());
    btChip_Trace(trace);
    if (!serialPorts_Open(options.state)) return false;
    void* shared =
        mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED) {
        perror("radio");
        return false;
    }
    self.shared = static_cast<Shared*>(shared);
    panel_ShareSettings();
    self.air = options.air;
    self.start = options.start;
    self.failingImage = options.failingImage;
    sigemptyset(&self.signals);
    for (const int signal : {SIGCHLD, SIGINT, SIGTERM, SIGHUP}) sigaddset(&self.signals, signal);
    return sigprocmask(SIG_BLOCK, &self.signals, nullptr) == 0;
}

// A radio that is made anew keeps the one that its directory has.
std::optional<UpdateKey> ownersKey(const std::string& path) {
    std::error_code missing;
    if (std::filesystem::file_size(path, missing) != 0 && !missing) return updateKey_Read(path);
    const UpdateKey key = updateKey_Make();
    return updateKey_Write(path, key) ? std::optional(key) : std::nullopt;
}

bool makeRadio(const SupervisorOptions& options) {
    constexpr uint32_t SERIALS = 100'000'000;
    uint32_t serial;
    const unsigned unit = options.unit.value_or(1);
    if (getentropy(&serial, sizeof serial) != 0) return false;
    if (!unitLabel_Write(options.state, unit)) return false;
    DatabaseImages databases;
    const std::optional<UpdateKey> key = ownersKey(options.state + std::string(UPDATE_KEY_FILE));
    if (!key) return false;
    if (!options.blank) {
        Personality pages = pages_Default(unit);
        for (uint32_t i = 0; i < key->point.size(); i++)
            pages.set(otap_publicKey, 0, i, key->point[i]);
        databases = factory_MakeDatabases(pages);
    }
    if (factory_Fill(serial % SERIALS, databases)) return true;
    fprintf(stderr, "the storage of the new radio can't be prepared\n");
    return false;
}

bool isTheUnitAskedFor(const SupervisorOptions& options) {
    const unsigned unit = unitLabel_Read(options.state);
    if (options.unit.value_or(unit) == unit) return true;
    fprintf(stderr,
            "%s: this radio is unit %u; start it without --unit, then\n"
            "./radio program --state %s --unit %u personality/default (or your pages) gives "
            "it that number\n",
            options.state, unit, options.state, *options.unit);
    return false;
}

// Chips without the factory's mark are new, or their making was cut short, or they are damaged.
bool makeRadioIfNeeded(const SupervisorOptions& options) {
    if (!factory_IsNewChip()) return true;
    if (stateFiles_HaveRun()) {
        if (!stateFiles_KeepDamaged(STATE_NOR, "is no radio's flash any more") ||
            !stateFiles_KeepDamaged(STATE_SPI, "is of no use without it")) {
            return false;
        }
        printf("damaged  the radio is made anew, without its settings and files\n");
    }
    return makeRadio(options);
}

const char* useOfFirstPort(char start, bool isBlank) {
    if (start == PROGRAM_START || isBlank) return "  (programming)";
    if (start == CONSOLE_START) return "";
    switch (firstPort_Use()) {
        case FIRST_PORT_COMMANDS:
            return "";
        case FIRST_PORT_PPP:
            return "  (PPP)";
        case FIRST_PORT_MAP27:
            return "  (when trunked: a data terminal's, in lines of hex)";
        case FIRST_PORT_MAP27_LINK:
            return "  (when trunked: a data terminal's, for ./radio terminal)";
        case FIRST_PORT_AS_IT_IS:
            break;
    }
    return "  (takes no commands; --uart0 commands gives it back to them)";
}

void sayHowToReachIt(const SupervisorOptions& options, uint16_t panelPort) {
    const FactoryDatabases databases = factory_FindDatabases();
    const bool isBlank = databases != FACTORY_DATABASES_FIT;
    printf("state    %s\n", options.state);
    const unsigned unit = unitLabel_Read(options.state);
    printf("unit     %u\n", unit);
    printf("%-8s %s/uart0%s\n", options.start == CONSOLE_START ? "console" : "uart0", options.state,
           useOfFirstPort(options.start, isBlank));
    for (unsigned port = 1; port < SERIAL_PORTS; port++) {
        printf("uart%u    %s/uart%u\n", port, options.state, port);
    }
    printf("panel    http://127.0.0.1:%u/\n", panelPort);
    if (!isBlank && options.start == 0) sayApiPort();
    const std::string twin = options.air != nullptr ? panelProgram_FindTwin(unit) : "";
    if (!twin.empty()) {
        printf("twin     %s is unit %u too, so they can't call each other;\n", twin.c_str(), unit);
        printf(
            "         ./radio program --state %s --unit N personality/default (or your pages)\n"
            "         gives this one another number\n",
            options.state);
    }
    if (databases == FACTORY_DATABASES_OF_OTHER_VERSION) {
        printf(
            "settings are of another version than the radio's software. In another terminal,\n"
            "         this makes them new and keeps what they say:\n");
        printf("         ./radio program --state %s --read pages\n", options.state);
        printf("         ./radio program --state %s pages\n", options.state);
    } else if (isBlank) {
        printf("blank    the radio has no configuration%s; in another terminal, type\n",
               stateFiles_HaveRun() ? ", or a damaged one" : " yet");
        printf("         ./radio program --state %s personality/default\n", options.state);
    } else if (options.blank) {
        printf("blank    no: the radio in this directory has its configuration\n");
    }
}

int run(const SupervisorOptions& options) {
    if (!prepare(options) || !makeRadioIfNeeded(options)) return EXIT_FAILURE;
    if (!isTheUnitAskedFor(options)) return EXIT_FAILURE;
    if (options.system && !systemChoice_Make(*options.system)) return EXIT_FAILURE;
    if (options.firstPort != FIRST_PORT_AS_IT_IS && !firstPort_Give(options.firstPort)) {
        return EXIT_FAILURE;
    }
    self.apiPort = loopbackBridge_Open(options.apiPort);
    if (self.apiPort == 0) return EXIT_FAILURE;
    self.updatePort = loopbackBridge_OpenForUpdates(options.state);
    if (self.updatePort == 0) return EXIT_FAILURE;
    const uint16_t panelPort = panelProgram_Serve(options.state, options.air, options.panelPort);
    if (panelPort == 0) return EXIT_FAILURE;
    sayHowToReachIt(options, panelPort);

    for (NextStart next{BOOT_POWER_ON, ""};;) {
        const auto started = std::chrono::steady_clock::now();
        const int airHub = options.air != nullptr ? airHub_Join(options.air) : NO_HUB;
        if (options.air != nullptr && airHub < 0) return EXIT_FAILURE;
        fflush(stdout);
        const pid_t radio = fork();
        if (radio == 0) startRadio(next.cause, airHub);
        if (airHub != NO_HUB) close(airHub);
        if (radio < 0) {
            perror("radio");
            return EXIT_FAILURE;
        }
        const int status = waitForEnd(radio);
        if (self.isGone) {
            printf("gone     somebody has removed %s, and the radio with it\n", options.state);
            return EXIT_FAILURE;
        }
        if (self.switchedOff) return EXIT_SUCCESS;
        next = nextStart(status);
        if (next.reason.empty()) {
            printf("off\n");
            return EXIT_SUCCESS;
        }
        printf("restart  %s\n", next.reason.c_str());
        if (next.cause == BOOT_CRASH && crashRecord().restartFlagA != 0) {
            printf("careful  start without settings, until it is switched off: %u stops in a row\n",
                   unsigned{crashRecord().stops});
        }
        printHungThreads();
        self.shared->hang = {};
        std::this_thread::sleep_until(started + LEAST_BETWEEN_STARTS);
    }
}

}  // namespace

int supervisor_Run(const SupervisorOptions& options) {
    const int result = run(options);
    if (self.state != nullptr) serialPorts_Close(self.state);
    panelProgram_Leave();
    return result;
}
