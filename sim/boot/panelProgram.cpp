#include "sim/boot/panelProgram.h"

#include <arpa/inet.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "personality/unitLabel.h"
#include "sim/air/airFolder.h"

namespace {

namespace fs = std::filesystem;

constexpr uint16_t USUAL_PORT = 8700;
constexpr uint16_t PORTS_TRIED = 200;

constinit struct {
    const char* air;
    std::string directory;
    int listener;
    pid_t server;
} self{};

int execute(std::vector<std::string> words) {
    std::error_code ignored;
    words.insert(words.begin(),
                 fs::read_symlink("/proc/self/exe", ignored).replace_filename("radio_panel"));
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    execv(arguments[0], arguments.data());
    perror(arguments[0]);
    return EXIT_FAILURE;
}

int listenAt(uint16_t port) {
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    const int yes = 1;  // a radio that is started anew finds its page still open at the same port
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    if (bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
        listen(listener, 64) == 0) {
        return listener;
    }
    close(listener);
    return -1;
}

fs::path fellows() { return airFolder_OfRadios(self.air); }
fs::path ownLink() { return fellows() / std::to_string(getpid()); }

void joinFellows(const fs::path& state) {
    std::error_code error;
    fs::create_directories(fellows(), error);
    fs::permissions(fellows().parent_path(), fs::perms::owner_all, error);
    for (const fs::path& link : fs::directory_iterator(fellows(), error)) {
        const std::string other = airFolder_StateOf(link);
        if (other.empty() || other == state) fs::remove(link, error);
    }
    fs::remove(ownLink(), error);
    fs::create_directory_symlink(state, ownLink(), error);
    if (error) fprintf(stderr, "%s: %s\n", ownLink().c_str(), error.message().c_str());
}

[[noreturn]] void becomeServer(pid_t supervisor, unsigned pauseSeconds) {
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    if (getppid() != supervisor) _exit(EXIT_SUCCESS);
    signal(SIGINT, SIG_IGN);  // the page shows how the radio goes off
    signal(SIGHUP, SIG_IGN);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    dup2(self.listener, STDIN_FILENO);
    close_range(STDERR_FILENO + 1, ~0u, 0);
    sleep(pauseSeconds);
    _exit(execute({"serve", self.directory, self.air != nullptr ? fellows() : ""}));
}

bool startServer(unsigned pauseSeconds) {
    const pid_t supervisor = getpid();
    self.server = fork();
    if (self.server == 0) becomeServer(supervisor, pauseSeconds);
    if (self.server < 0) perror("panel");
    return self.server > 0;
}

}  // namespace

uint16_t panelProgram_Serve(const char* state, const char* air, uint16_t port) {
    const uint16_t last = port != 0 ? port : USUAL_PORT + PORTS_TRIED - 1;
    if (port == 0) port = USUAL_PORT;
    while ((self.listener = listenAt(port)) < 0 && port < last) port++;
    if (self.listener < 0) {
        fprintf(stderr, "the panel can't have port %u: %s; without --panel it takes a free one\n",
                port, strerror(errno));
        return 0;
    }
    std::error_code ignored;
    self.directory = fs::canonical(state, ignored);
    self.air = air;
    joinFellows(self.directory);
    return startServer(0) ? port : 0;
}

std::string panelProgram_FindTwin(unsigned unit) {
    std::error_code ignored;
    for (const fs::path& radio : fs::directory_iterator(fellows(), ignored)) {
        const std::string state = radio != ownLink() ? airFolder_StateOf(radio) : "";
        if (!state.empty() && unitLabel_Read(state) == unit) return fs::proximate(state, ignored);
    }
    return {};
}

// One that crashes at each start keeps no machine busy.
void panelProgram_Revive() {
    int status;
    if (self.server <= 0 || waitpid(self.server, &status, WNOHANG) != self.server) return;
    self.server = 0;
    if (WIFSIGNALED(status)) startServer(1);
}

void panelProgram_Leave() {
    if (!self.directory.empty()) unlink(ownLink().c_str());
}

int panelProgram_Send(const std::string& state, const std::vector<std::string>& words) {
    std::vector<std::string> all = {"send", state};
    all.insert(all.end(), words.begin(), words.end());
    return execute(all);
}
