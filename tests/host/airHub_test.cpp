// Radios, sites and other programs that run in real time and share an air by its name.
#include "sim/air/airHub.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <random>
#include <utility>

#include "sim/air/airSocket.h"
#include "tests/host/runningProgram.h"

namespace {

constexpr uint32_t HZ = 440'100'000;  // of a new radio
constexpr int PATIENCE_MS = 30'000;

// Airs that no other test knows.
struct OwnAirs : StateFolder {
    OwnAirs() { setenv("XDG_RUNTIME_DIR", path.c_str(), 1); }
    void killHub() const {
        for (const auto& process : std::filesystem::directory_iterator("/proc")) {
            std::error_code gone;
            if (std::filesystem::read_symlink(process.path() / "fd/3", gone) ==
                path + "/radio-air") {
                kill(std::stoi(process.path().filename()), SIGKILL);
            }
        }
    }
};

AirMessage messageOf(AirMessageType type, uint32_t sender) {
    AirMessage message = air_Message(type);
    message.sender = sender;
    message.hz = HZ;
    message.level = static_cast<uint16_t>(-700);
    return message;
}

AirMessage carrier(uint32_t sender, AirModulation modulation = AIR_ANALOG) {
    AirMessage message = messageOf(AIR_CARRIER, sender);
    message.carrier.modulation = modulation;
    return message;
}

struct Member {
    explicit Member(const char* air = "test") : socket(airHub_Join(air)) {}
    ~Member() { close(socket); }

    bool waitFor(short events, int ms = PATIENCE_MS) const {
        pollfd looked{socket, events, 0};
        return poll(&looked, 1, ms) == 1;
    }
    void send(const AirMessage& message, size_t size) const {
        while (::send(socket, &message, size, MSG_NOSIGNAL) < 0) {
            ASSERT_TRUE(errno == EAGAIN && waitFor(POLLOUT));
        }
    }
    void send(const AirMessage& message) const {
        send(message, offsetof(AirMessage, carrier) + message.length);
    }
    // "7 on", "7 off", "7 word", "7 burst"
    std::string next() const {
        constexpr const char* names[] = {"", " on", " tone", " word", " burst", " time"};
        AirMessage message;
        if (!waitFor(POLLIN) || airSocket_Receive(socket, &message, false) != AIR_ARRIVED) {
            return "nothing";
        }
        const bool isOff = message.type == AIR_CARRIER && message.carrier.modulation == AIR_SILENCE;
        return std::to_string(message.sender) + (isOff ? " off" : names[message.type]);
    }
    void skipTo(const std::string& wanted) const {
        for (std::string heard; heard != wanted; heard = next()) ASSERT_NE(heard, "nothing");
    }

    int socket;
};

struct Radio {
    Radio() : program("radio", {"--air", "test", "--state", state.path}) { program.next("coap"); }

    // Asks until the answer begins so.
    bool comesToSay(const std::vector<std::string>& command, const std::string& wanted) const {
        std::vector<std::string> arguments = {"panel", "--state", state.path};
        arguments.insert(arguments.end(), command.begin(), command.end());
        for (int ms = 0; ms < PATIENCE_MS; ms += 100) {
            const RunningProgram panel("radio", arguments);
            char line[256]{};
            if (fgets(line, sizeof line, panel.output) == nullptr && wanted.empty()) return true;
            if (!wanted.empty() && std::string(line).starts_with(wanted)) return true;
            usleep(100'000);
        }
        return false;
    }

    StateFolder state;
    RunningProgram program;
};

}  // namespace

TEST(AirHub, AMemberJoinsHearsAndLeaves) {
    const OwnAirs airs;
    const Member first, second, elsewhere("another");
    first.send(carrier(7));
    EXPECT_EQ(second.next(), "7 on");
    const Member third;
    EXPECT_EQ(third.next(), "7 on");    // it was there before
    shutdown(first.socket, SHUT_RDWR);  // as when its process is killed
    EXPECT_EQ(second.next(), "7 off");
    EXPECT_EQ(third.next(), "7 off");

    elsewhere.send(carrier(8));
    third.send(carrier(9));
    EXPECT_EQ(second.next(), "9 on");
}

TEST(AirHub, DropsWhatIsMalformedOrNotTheSenders) {
    const OwnAirs airs;
    const Member sender, listener;
    listener.send(carrier(1));
    EXPECT_EQ(sender.next(), "1 on");
    sender.send(carrier(7, AIR_DMR));
    EXPECT_EQ(listener.next(), "7 on");

    const std::function<void(AirMessage&)> faults[] = {
        [](AirMessage& m) { m.magic = 0; },
        [](AirMessage& m) { m.version = 2; },
        [](AirMessage& m) { m.type = 0; },
        [](AirMessage& m) { m.type = AIR_TIME; },
        [](AirMessage& m) { m.type = 6; },
        [](AirMessage& m) { m.length = 33; },
        [](AirMessage& m) { m.burst.slot = 200; },
        [](AirMessage& m) { m.burst.type = 17; },
        [](AirMessage& m) { m.sender = 8; },  // has no carrier
        [](AirMessage& m) { m = carrier(1, AIR_SILENCE); },
    };
    for (const auto& spoil : faults) {
        AirMessage message = messageOf(AIR_BURST, 7);
        spoil(message);
        sender.send(message);
    }
    for (const size_t size : {0, 1, 65}) sender.send(messageOf(AIR_BURST, 7), size);
    sender.send(messageOf(AIR_WORD, 7));
    EXPECT_EQ(listener.next(), "7 word");
}

TEST(AirHub, NobodyMutesARadioByTakingItsNumber) {
    const OwnAirs airs;
    const Member radio, listener;
    const auto number = static_cast<uint32_t>(getpid());
    const std::string name = std::to_string(number);
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t thief = fork();
    if (thief == 0) {
        close(ends[1]);
        const Member member;
        member.send(carrier(number));
        char end;
        _exit(static_cast<int>(read(ends[0], &end, 1)));
    }
    EXPECT_EQ(listener.next(), name + " on");
    radio.send(carrier(number));
    EXPECT_EQ(listener.next(), name + " off");
    EXPECT_EQ(listener.next(), name + " on");
    radio.send(messageOf(AIR_WORD, number));
    EXPECT_EQ(listener.next(), name + " word");
    for (const int end : ends) close(end);
    waitpid(thief, nullptr, 0);
}

TEST(AirHub, HoldsNoMoreCarriersThanARadioCanKnow) {
    const OwnAirs airs;
    const Member listener, members[9];
    for (uint32_t i = 0; i < 8; i++) {
        const uint32_t first = 100 * i;
        for (uint32_t k = 0; k <= 32; k++) members[i].send(carrier(first + k));
        members[i].send(messageOf(AIR_WORD, first));
        listener.skipTo(std::to_string(first + 31) + " on");
        EXPECT_EQ(listener.next(), std::to_string(first) + " word");
    }
    members[8].send(carrier(800));
    shutdown(members[8].socket, SHUT_WR);
    while (members[8].next() != "nothing") continue;  // the hub has read it to its end
    members[0].send(messageOf(AIR_WORD, 0));
    EXPECT_EQ(listener.next(), "0 word");
}

TEST(AirHub, KeepsOneWhoDoesNotReadAndTellsHimThePresent) {
    const OwnAirs airs;
    const Member sender, sleeper, witness;
    sender.send(carrier(7));
    for (int i = 0; i < 5000; i++) sender.send(messageOf(AIR_WORD, 7));
    sender.send(carrier(7, AIR_SILENCE));
    sender.send(carrier(8));
    witness.skipTo("8 on");

    EXPECT_EQ(sleeper.next(), "7 on");
    int words = 0;
    std::string heard;
    while ((heard = sleeper.next()) == "7 word") words++;
    EXPECT_LT(words, 5000);
    EXPECT_EQ(heard, "7 off");
    EXPECT_EQ(sleeper.next(), "8 on");
    sender.send(messageOf(AIR_WORD, 8));
    EXPECT_EQ(sleeper.next(), "8 word");
}

TEST(AirHub, RadiosFindEachOtherAgainWhenItIsKilled) {
    const OwnAirs airs;
    const Radio talker, listener;
    const Member witness;
    witness.send(carrier(7));
    ASSERT_TRUE(talker.comesToSay({"audio"}, "speaker open"));  // it has its channel
    witness.send(carrier(7, AIR_SILENCE));
    ASSERT_TRUE(talker.comesToSay({"audio"}, "speaker closed"));
    ASSERT_TRUE(talker.comesToSay({"talk", "on"}, ""));
    const std::string on = std::to_string(talker.program.child()) + " on";
    witness.skipTo(on);

    airs.killHub();
    while (witness.next() != "nothing") continue;
    int hub = -1;
    for (int ms = 0; ms < PATIENCE_MS && hub < 0; ms += 100) {  // a radio starts it, not the test
        usleep(100'000);
        hub = socket(AF_UNIX, SOCK_SEQPACKET, 0);
        sockaddr_un address{.sun_family = AF_UNIX};
        (airs.path + "/radio-air/test").copy(address.sun_path, sizeof address.sun_path - 1);
        if (connect(hub, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) break;
        close(std::exchange(hub, -1));
    }
    ASSERT_GE(hub, 0);
    close(hub);
    Member().skipTo(on);
    EXPECT_TRUE(listener.comesToSay({"audio"}, "speaker open"));
}

TEST(AirHub, MutatedMessagesStopNeitherItNorARadio) {
    const OwnAirs airs;
    const Radio radio;
    const Member wild;
    wild.send(carrier(7));
    ASSERT_TRUE(radio.comesToSay({"audio"}, "speaker open"));
    const pid_t firmware = radio.program.child();
    std::mt19937 chance(1);
    for (int i = 0; i < 100'000; i++) {
        AirMessage message = messageOf(static_cast<AirMessageType>(1 + chance() % 5), 7);
        message.carrier.modulation = chance() % 3;  // also a tone's kind, a burst's timeslot
        const size_t size = offsetof(AirMessage, carrier) + message.length;
        for (size_t count = chance() % 4; count > 0; count--) {
            reinterpret_cast<uint8_t*>(&message)[chance() % size] = static_cast<uint8_t>(chance());
        }
        wild.send(message, chance() % 16 == 0 ? chance() % sizeof message : size);
    }
    shutdown(wild.socket, SHUT_RDWR);
    EXPECT_TRUE(radio.comesToSay({"air"}, "nobody sends"));
    const Member tame;
    tame.send(carrier(7));
    EXPECT_TRUE(radio.comesToSay({"audio"}, "speaker open"));
    EXPECT_EQ(radio.program.child(), firmware);
}

TEST(AirHub, ASiteSaysWhatItNeedsAndGoesOnWithoutInput) {
    const OwnAirs airs;
    RunningProgram airless("radio", {"site", "repeater"});
    EXPECT_NE(airless.next("radio:").find("--air"), std::string::npos);
    RunningProgram unknown("radio", {"site", "lighthouse", "--air", "test"});
    EXPECT_NE(unknown.next(" ").find("./radio site"), std::string::npos);
    EXPECT_NE(unknown.end(), 0);

    RunningProgram repeater("radio", {"site", "repeater", "--air", "test"});
    EXPECT_NE(repeater.next("site").find("445.1000 MHz"), std::string::npos);
    const Member radio;
    AirMessage wakeUp = messageOf(AIR_BURST, 7), on = carrier(7, AIR_DMR);
    wakeUp.burst = {.type = 3,
                    .colourCode = 1,
                    .content = {0xB8, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0x00, 0x07, 0xD1, 0x5E, 0xC6}};
    on.hz = 435'100'000;
    radio.send(on);
    do {
        radio.send(wakeUp);
    } while (!radio.waitFor(POLLIN, 200));
    EXPECT_TRUE(radio.next().ends_with(" on"));
    EXPECT_TRUE(radio.next().ends_with(" burst"));
}
