#include "sim/air/airHub.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "sim/air/air.h"
#include "sim/air/airFolder.h"
#include "sim/air/airSocket.h"

namespace {

constexpr int PATIENCE_MS = 5000;  // a radio that restarts comes back

constexpr int MESSAGES_A_TURN = 64;  // one who never pauses doesn't keep the others waiting

struct Member : AirMember {
    AirCarriers known;  // of the others, as it has been told
    bool isBehind;      // it doesn't read; nothing is kept for it
};
using Members = std::vector<Member>;

bool tell(Member& member, AirMessage message) {
    message.start = simClock_HostNow();
    member.isBehind = !airSocket_Send(member.socket, message);
    if (!member.isBehind) airCarriers_Follow(member.known, message);
    return !member.isBehind;
}

void passOn(Members& members, const Member& from, const AirMessage& message) {
    for (Member& member : members) {
        if (&member != &from && member.socket >= 0 && !member.isBehind) tell(member, message);
    }
}

const Member* ownerOf(const Members& members, uint32_t sender) {
    for (const Member& member : members) {
        if (airCarriers_Find(member.carriers, sender) != nullptr) return &member;
    }
    return nullptr;
}

// For one who is new, or reads again: the carriers that have gone, and those that are on.
void bringUpToDate(const Members& members, Member& member) {
    member.isBehind = false;
    for (AirMessage carrier : AirCarriers(member.known)) {
        const Member* owner = ownerOf(members, carrier.sender);
        carrier.carrier.modulation = AIR_SILENCE;
        if ((owner == nullptr || owner == &member) && !tell(member, carrier)) return;
    }
    for (const Member& other : members) {
        if (&other == &member) continue;
        for (const AirMessage& carrier : other.carriers) {
            const AirMessage* known = airCarriers_Find(member.known, carrier.sender);
            const bool isNews = known == nullptr || known->hz != carrier.hz ||
                                known->level != carrier.level ||
                                memcmp(&known->carrier, &carrier.carrier, sizeof carrier.carrier);
            if (isNews && !tell(member, carrier)) return;
        }
    }
}

// Radios and sites have the numbers of their processes. Whoever took one of them before has to give
// it back.
bool isByRight(uint32_t sender, uint32_t process) {
    constexpr uint32_t FIRST_FREE = 0x4000'0000;  // nobody's by right
    return process != 0 && sender < FIRST_FREE && sender % AIR_SITE_CARRIER == process;
}

void takeBack(Members& members, const Member& rightful, uint32_t sender) {
    for (Member& member : members) {
        const AirMessage* carrier = airCarriers_Find(member.carriers, sender);
        if (&member == &rightful || carrier == nullptr) continue;
        AirMessage silence = *carrier;
        silence.carrier.modulation = AIR_SILENCE;
        airCarriers_Follow(member.carriers, silence);
        passOn(members, member, silence);
    }
}

// Nobody speaks under another one's number, or without a carrier.
bool maySend(const Members& members, const Member& member, const AirMessage& message) {
    if (message.type == AIR_TIME) return false;
    if (const Member* owner = ownerOf(members, message.sender)) return owner == &member;
    if (message.type != AIR_CARRIER || message.carrier.modulation == AIR_SILENCE) return false;
    size_t all = 0;
    for (const Member& each : members) all += each.carriers.size();
    return member.carriers.size() < AIR_MOST_CARRIERS_OF_MEMBER && all < AIR_MOST_CARRIERS;
}

// One who has gone is heard to his end at once: he may be back already, with the same numbers.
void serve(Members& members, Member& member, bool hasGone) {
    for (int i = 0; i < MESSAGES_A_TURN || hasGone; i++) {
        AirMessage message;
        uint32_t process;
        switch (airSocket_Receive(member.socket, &message, false, &process)) {
            case AIR_ARRIVED:
                if (isByRight(message.sender, process)) takeBack(members, member, message.sender);
                if (!maySend(members, member, message)) break;
                airCarriers_Follow(member.carriers, message);
                passOn(members, member, message);
                break;
            case AIR_MALFORMED:
                break;
            case AIR_NOTHING:
                return;
            case AIR_CONNECTION_LOST:
                for (const AirMessage& silence : airMember_Leave(member)) {
                    passOn(members, member, silence);
                }
                return;
        }
    }
}

void welcome(Members& members, int socket) {
    if (socket < 0) {
        usleep(10'000);  // no descriptor is left until somebody leaves
        return;
    }
    airSocket_AskForProcesses(socket);
    members.push_back({{.socket = socket}});
    AirMessage greeting = air_Message(AIR_TIME);
    greeting.sender = 0;
    if (tell(members.back(), greeting)) bringUpToDate(members, members.back());
}

void run(int listener) {
    Members members;
    for (;;) {
        std::vector<pollfd> looked{{listener, POLLIN, 0}};
        for (const Member& member : members) {
            const short events = member.isBehind ? POLLIN | POLLOUT : POLLIN;
            looked.push_back({member.socket, events, 0});
        }
        const int ready = poll(looked.data(), looked.size(), members.empty() ? PATIENCE_MS : -1);
        if (ready == 0) return;
        if (ready < 0) continue;
        for (size_t i = 0; i < members.size(); i++) {
            const short events = looked[i + 1].revents;
            if (events & POLLOUT) bringUpToDate(members, members[i]);
            if (events & ~POLLOUT) serve(members, members[i], events & POLLHUP);
        }
        std::erase_if(members, [](const Member& member) { return member.socket < 0; });
        if (looked[0].revents != 0) {
            welcome(members, accept4(listener, nullptr, nullptr, SOCK_CLOEXEC));
        }
    }
}

// --- Its place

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
    const int hub = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    const sockaddr_un address = place.address();
    if (connect(hub, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return hub;
    close(hub);
    return -1;
}

// Who holds the lock is the hub: there is one for each air.
int lock(const Place& place) {
    const int file =
        openat(place.folder, (place.name + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (file < 0) return -1;
    if (flock(file, LOCK_EX | LOCK_NB) == 0) return file;
    close(file);
    return -1;
}

// A process of its own, which keeps nothing of the member that started it but these files.
[[noreturn]] void becomeHub(const Place& place, int listener, int lockFile) {
    setsid();
    prctl(PR_SET_NAME, "radio-air");
    for (int number = 1; number < SIGRTMIN; number++) signal(number, SIG_DFL);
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
    // As a grandchild it is nobody's to wait for.
    const pid_t between = listens ? fork() : -1;
    if (between == 0) {
        if (fork() == 0) becomeHub(place, listener, lockFile);
        _exit(EXIT_SUCCESS);
    }
    close(listener);
    if (between < 0) return false;
    while (waitpid(between, nullptr, 0) < 0 && errno == EINTR) continue;
    return true;
}

int connectOrStart(const Place& place) {
    if (const int hub = connectTo(place); hub >= 0) return hub;
    const int lockFile = lock(place);
    if (lockFile < 0) return -1;
    const bool started = startHub(place, lockFile);
    close(lockFile);
    return started ? connectTo(place) : -1;
}

// A hub that is about to end doesn't greet any more.
bool isGreeted(int hub) {
    constexpr int GREETING_MS = 2000;
    pollfd looked{hub, POLLIN, 0};
    AirMessage greeting;
    return poll(&looked, 1, GREETING_MS) == 1 &&
           airSocket_Receive(hub, &greeting, false) == AIR_ARRIVED;
}

}  // namespace

bool airHub_IsName(const std::string& air) {  // it becomes that of a file
    return !air.empty() && air.size() <= 64 && air[0] != '.' && air.find('/') == std::string::npos;
}

int airHub_TryToJoin(const std::string& air) {
    const std::string folder = airFolder_Path();
    for (size_t end = folder.find('/', 1); end != std::string::npos;
         end = folder.find('/', end + 1)) {
        mkdir(folder.substr(0, end).c_str(), 0777);
    }
    mkdir(folder.c_str(), 0700);
    const Place place{open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC), air};
    if (place.folder < 0) return -1;
    const int hub = connectOrStart(place);
    close(place.folder);
    return hub;
}

int airHub_Join(const std::string& air) {
    constexpr int TRIES = 100;
    int reason = 0;
    for (int i = 0; i < TRIES; i++) {
        const int hub = airHub_TryToJoin(air);
        reason = hub < 0 ? errno : ETIMEDOUT;
        if (hub >= 0 && isGreeted(hub)) return hub;
        if (hub >= 0) close(hub);
        usleep(20'000);  // another member may start the hub at this moment
    }
    fprintf(stderr, "air '%s' in %s: %s\n", air.c_str(), airFolder_Path().c_str(),
            strerror(reason));
    return -1;
}
