#include "sim/air/airHub.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "sim/air/air.h"
#include "sim/air/airSocket.h"

namespace {

constexpr int PATIENCE_MS = 5000;  // a radio that restarts comes back

using Radios = std::vector<AirRadio>;

void passOn(const Radios& radios, const AirRadio& from, const AirMessage& message) {
    for (const AirRadio& radio : radios) {
        // Who hasn't listened for so long that this fails is out.
        if (&radio != &from && !airSocket_Send(radio.socket, message)) {
            shutdown(radio.socket, SHUT_RDWR);
        }
    }
}

void serve(Radios& radios, AirRadio& radio) {
    AirMessage message;
    AirArrival arrival;
    while ((arrival = airSocket_Receive(radio.socket, &message, false)) == AIR_ARRIVED) {
        airRadio_Remember(radio, message);
        passOn(radios, radio, message);
    }
    if (arrival == AIR_NOTHING) return;
    for (const AirMessage& silence : airRadio_Leave(radio)) passOn(radios, radio, silence);
}

void welcome(Radios& radios, int socket) {
    if (socket < 0) return;
    bool reached = airSocket_Send(socket, air_Message(AIR_TIME));
    for (const AirRadio& radio : radios) {
        for (const AirMessage& carrier : radio.carriers) {
            reached = reached && airSocket_Send(socket, carrier);
        }
    }
    if (reached) {
        radios.push_back({.socket = socket});
    } else {
        close(socket);
    }
}

void run(int listener) {
    Radios radios;
    for (;;) {
        std::vector<pollfd> looked{{listener, POLLIN, 0}};
        for (const AirRadio& radio : radios) looked.push_back({radio.socket, POLLIN, 0});
        const int ready = poll(looked.data(), looked.size(), radios.empty() ? PATIENCE_MS : -1);
        if (ready == 0) return;
        if (ready < 0) continue;
        for (size_t i = 0; i < radios.size(); i++) {
            if (looked[i + 1].revents != 0) serve(radios, radios[i]);
        }
        std::erase_if(radios, [](const AirRadio& radio) { return radio.socket < 0; });
        if (looked[0].revents != 0) {
            welcome(radios, accept4(listener, nullptr, nullptr, SOCK_CLOEXEC));
        }
    }
}

// --- Its place

std::string folderOfAirs() {
    if (const char* runtime = getenv("XDG_RUNTIME_DIR")) {
        return std::string(runtime) + "/radio-air";
    }
    const char* home = getenv("HOME");
    return std::string(home != nullptr ? home : "") + "/.local/state/radio-air";
}

struct Place {
    int folder;
    std::string name;

    sockaddr_un address() const {  // short, however long the folder's own path is
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        snprintf(address.sun_path, sizeof address.sun_path, "/proc/self/fd/%d/%s", folder,
                 name.c_str());
        return address;
    }
};

int connectTo(const Place& place) {
    const int hub = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
    const timeval patience{.tv_sec = 2, .tv_usec = 0};
    setsockopt(hub, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    const sockaddr_un address = place.address();
    AirMessage greeting;
    // A hub that is about to end doesn't greet any more.
    if (connect(hub, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
        airSocket_Receive(hub, &greeting, true) == AIR_ARRIVED) {
        return hub;
    }
    close(hub);
    return -1;
}

// Who holds the lock is the hub: there is one for each air.
int lock(const Place& place) {
    const int file =
        openat(place.folder, (place.name + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (file >= 0 && flock(file, LOCK_EX | LOCK_NB) == 0) return file;
    close(file);
    return -1;
}

// A process of its own, which keeps nothing of the radio that started it but these files.
[[noreturn]] void becomeHub(const Place& place, int listener, int lockFile) {
    setsid();
    prctl(PR_SET_NAME, "radio-air");
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);

    enum File { NOWHERE_0, NOWHERE_1, NOWHERE_2, FOLDER, LISTENER, LOCK, FILES };
    const int nowhere = open("/dev/null", O_RDWR);
    const int files[FILES] = {nowhere, nowhere, nowhere, place.folder, listener, lockFile};
    int copies[FILES];
    for (int i = 0; i < FILES; i++) copies[i] = fcntl(files[i], F_DUPFD, FILES);
    for (int i = 0; i < FILES; i++) dup2(copies[i], i);
    close_range(FILES, ~0u, 0);

    run(LISTENER);
    unlinkat(FOLDER, place.name.c_str(), 0);
    _exit(EXIT_SUCCESS);
}

bool startHub(const Place& place, int lockFile) {
    const int listener = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
    const sockaddr_un address = place.address();
    unlinkat(place.folder, place.name.c_str(), 0);  // of a hub that was killed
    const bool listens =
        bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
        listen(listener, 64) == 0;
    const pid_t hub = listens ? fork() : -1;
    if (hub == 0) becomeHub(place, listener, lockFile);
    close(listener);
    return hub > 0;
}

int join(const Place& place) {
    constexpr int TRIES = 100;
    for (int i = 0; i < TRIES; i++) {
        const int hub = connectTo(place);
        if (hub >= 0) return hub;
        const int lockFile = lock(place);
        if (lockFile < 0) {
            usleep(20'000);  // another radio starts the hub at this moment
            continue;
        }
        const bool started = startHub(place, lockFile);
        close(lockFile);
        if (!started) return -1;
    }
    errno = ETIMEDOUT;
    return -1;
}

}  // namespace

int airHub_Join(const std::string& air) {
    const std::string folder = folderOfAirs();
    mkdir(folder.c_str(), 0700);
    const Place place{open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC), air};
    const int hub = place.folder < 0 ? -1 : join(place);
    if (hub < 0) {
        fprintf(stderr, "air '%s' in %s: %s\n", air.c_str(), folder.c_str(), strerror(errno));
    }
    close(place.folder);
    return hub;
}
