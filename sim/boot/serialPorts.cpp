#include "sim/boot/serialPorts.h"

#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <string>

namespace {

constexpr unsigned TERMINALS = SERIAL_PORT_OF_LAPTOP + 1;

constinit struct {
    int descriptors[TERMINALS] = {-1, -1, -1, -1};
} self{};

// Bytes pass as they are, also before a program outside has said how it wants them.
bool makeRaw(const char* terminal) {
    const int fd = open(terminal, O_RDWR | O_NOCTTY | O_CLOEXEC);
    if (fd < 0) return false;
    termios settings;
    bool done = tcgetattr(fd, &settings) == 0;
    cfmakeraw(&settings);
    done = done && tcsetattr(fd, TCSANOW, &settings) == 0;
    close(fd);
    return done;
}

bool openPort(unsigned port, const std::string& link) {
    const int fd = posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK | O_CLOEXEC);
    char terminal[64];
    if (fd < 0 || grantpt(fd) != 0 || unlockpt(fd) != 0 ||
        ptsname_r(fd, terminal, sizeof terminal) != 0 || !makeRaw(terminal)) {
        return false;
    }
    self.descriptors[port] = fd;
    // A terminal's own name goes to the next one who opens one. The link leads there by way of this
    // process, so it leads nowhere once that has been killed.
    const int way = open(terminal, O_PATH | O_CLOEXEC);
    const std::string target = "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(way);
    return way >= 0 && (unlink(link.c_str()) == 0 || errno == ENOENT) &&
           symlink(target.c_str(), link.c_str()) == 0;
}

std::string linkOf(const char* directory, unsigned port) {
    if (port == SERIAL_PORT_OF_LAPTOP) return std::string(directory) + "/bt0";
    return std::string(directory) + "/uart" + std::to_string(port);
}

unsigned long nowMs() {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    return static_cast<unsigned long>(time.tv_sec) * 1000 +
           static_cast<unsigned long>(time.tv_nsec) / 1'000'000;
}

}  // namespace

bool serialPorts_Open(const char* directory) {
    for (unsigned port = 0; port < TERMINALS; port++) {
        const std::string link = linkOf(directory, port);
        if (openPort(port, link)) continue;
        fprintf(stderr, "%s: %s\n", link.c_str(), strerror(errno));
        return false;
    }
    return true;
}

// Where the directory was removed, another radio may have links of that name by now.
void serialPorts_Close(const char* directory) {
    const std::string own = "/proc/" + std::to_string(getpid()) + "/";
    for (unsigned port = 0; port < TERMINALS; port++) {
        const std::string link = linkOf(directory, port);
        std::error_code missing;
        const std::string target = std::filesystem::read_symlink(link, missing);
        if (target.starts_with(own)) unlink(link.c_str());
    }
}

int serialPorts_Descriptor(unsigned port) { return self.descriptors[port]; }

bool serialPorts_Connected(unsigned port) {
    pollfd looked{self.descriptors[port], 0, 0};
    return looked.fd >= 0 && poll(&looked, 1, 0) >= 0 && (looked.revents & POLLHUP) == 0;
}

char serialPorts_Listen(unsigned ms) {
    const unsigned long end = nowMs() + ms;
    for (unsigned long now; serialPorts_Connected(0) && (now = nowMs()) < end;) {
        pollfd looked{self.descriptors[0], POLLIN, 0};
        if (poll(&looked, 1, static_cast<int>(end - now)) <= 0) continue;
        char byte;
        if (read(looked.fd, &byte, 1) == 1 && byte != 0) return byte;
    }
    return 0;
}
