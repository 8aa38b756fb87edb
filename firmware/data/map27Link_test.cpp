#include "data/map27Link.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <utility>

#include "data/map27Frame.h"
#include "personality/pages.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "sim/sim.h"
#include "tools/terminal/terminalLink.h"

namespace {

using Messages = std::vector<std::string>;

struct {
    std::string told;  // to PERS and MPT_PAI, in words
    Messages received;
    unsigned downs;
} heard;

template <class Message>
void take(const TaskMessageBody& body, const char* word) {
    const auto& message = static_cast<const Message&>(body);
    heard.received.emplace_back(message.bytes, message.bytes + message.size);
    heard.told += word + terminalLink_ToHex(heard.received.back()) + " ";
    osHeap_Free(message.bytes);
}

bool overhear(const TaskMessageBody& body) {
    if (body.id == Map27Received::ID) take<Map27Received>(body, "got:");
    if (body.id == Map27PaiReceived::ID) take<Map27PaiReceived>(body, "air:");
    if (body.id == Map27LinkError::ID)
        heard.told +=
            "error" + std::to_string(static_cast<const Map27LinkError&>(body).error) + " ";
    if (body.id == Map27LinkState::ID) {
        const auto& link = static_cast<const Map27LinkState&>(body);
        heard.told += link.isUp ? "up:" + std::to_string(link.longestPayload) + " " : "down ";
        heard.downs += !link.isUp;
    }
    return true;
}

void send(const std::string& message) {
    auto* const bytes = static_cast<uint8_t*>(osHeap_Alloc(message.size()));
    std::ranges::copy(message, bytes);
    osMsg_Send(TASK_ID_MAP27,
               Map27Send{.bytes = bytes, .size = static_cast<uint32_t>(message.size())});
}

std::string bytesOf(const std::string& digits) { return terminalLink_FromHex(digits).value(); }

struct Map27Link : testing::Test {
    void start(Map27Mode mode = MAP27_MODE_LINK) {
        sim_StartDatabases(pages_Default());
        sim_StartTask(TASK_ID_PERS, overhear);
        sim_StartTask(TASK_ID_MPT_PAI, overhear);
        sim_StartTask(TASK_ID_MAP27);
        map27_portOps.open(&line, SERIAL_OWNER_MAP27_A);
        osMsg_Send(TASK_ID_MAP27, Map27Start{.mode = mode});
        sim_RunFor(60);
    }

    // What the tasks were told, then header and payload of the radio's frames.
    std::string answerWithin(uint32_t ms) {
        sim_RunFor(ms);
        std::string answer = std::exchange(heard.told, {});
        static Map27Parser parser;
        for (const char byte : std::exchange(line.written, {})) {
            if (map27_Parse(&parser, byte))
                answer += terminalLink_ToHex({parser.checked, parser.checked + parser.size}) + " ";
        }
        return answer;
    }

    struct Step {
        const char* frame;  // of the terminal; behind ">", a message of PERS
        const char* answer;
        uint32_t ms = 150;
    };
    void play(std::initializer_list<Step> steps) {
        for (const Step& step : steps) {
            if (step.frame[0] == '>') {
                send(bytesOf(step.frame + 1));
            } else if (step.frame[0] != '\0') {
                line.send(terminalLink_Frame(bytesOf(step.frame)));
            }
            EXPECT_EQ(answerWithin(step.ms), step.answer) << "step " << &step - steps.begin();
        }
    }

    void establish() {
        line.written.clear();
        play({{"017f0101", "017f0101 "}, {"02010100", "up:2048 02010100 "}});
    }

    SimLine line;
};

TEST_F(Map27Link, AsksEverySecondAndAgreesOnTheSmallerSize) {
    start();
    EXPECT_EQ(terminalLink_ToHex(std::exchange(line.written, {})), "161002017f01011003f602");
    play({
        {"", "017f0101 ", 1100},
        {"02010100", "017f0101 "},  // a terminal that believes the link to stand
        {"02010100", "017f0101 "},
        {"02010100", "01ffffff "},
        {"04010100 b083", "017f0101 "},
        {"013c0501", "013c0101 "},
        {"013c0501", "013c0101 "},  // such a window isn't acceptable
        {"013c0101", "up:976 02010100 "},
        {"017f0101", "down 013c0101 "},
        {"02010100", "up:976 02010100 "},
    });
}

TEST_F(Map27Link, DeliversOnceAndRepeatsWhatIsNotAcknowledged) {
    start();
    establish();
    play({
        {"04010100 b01010", "got:b01010 02020100 "},
        {"04010100 b01010", "02020100 "},
        {"04020100", "02030100 "},
        {">b410", "04010100b410 "},
        {">b402", "", 40},
        {"04030100 0301", "air:0301 02040100 ", 60},
        {"02010500",
         "04010100b410 "},  // its own frame again, not the acknowledge; nor the next one
        {"02020100", "04020100b402 "},
        {"02030000", ""},
        {">b403", ""},  // without credit
        {"02030100", "04030100b403 "},
        {"02090100", "down 017f0101 "},
    });
    establish();
    play({{"04050100 00", "down 017f0101 "}});
}

TEST_F(Map27Link, GoesDownWhenTheTerminalIsSilent) {
    start();
    establish();
    send("\xB4");
    std::string tenTimes;
    for (int i = 0; i < 10; i++) tenTimes += "04010100b4 ";
    EXPECT_EQ(answerWithin(5500), "down " + tenTimes + "017f0101 ");
    establish();
    play({{"", "02010100 02010100 ", 44'000}, {"", "down 017f0101 ", 1500}});

    for (int i = 0; i < 40; i++) send("\xB4");
    EXPECT_EQ(heard.told, "");
    send("\xB4");
    EXPECT_EQ(heard.told, "error0 ");
}

// As over a network: until then the port takes nothing.
TEST_F(Map27Link, ComesUpOnceWithATerminalThatIsConnectedLate) {
    line.setRoom(0);
    start();
    sim_RunFor(120'000);
    line.setRoom(UINT16_MAX);
    TerminalLink terminal;
    terminal.send("\xB0");
    for (int i = 0; i < 1000; i++) {
        terminal.receive(std::exchange(line.written, {}));
        terminal.runUntil(static_cast<uint32_t>(osClock_Milliseconds()));
        for (const std::string& frame : std::exchange(terminal.framesOut, {})) line.send(frame);
        sim_RunFor(10);
    }
    EXPECT_EQ(heard.told, "up:2048 got:b0 ");
}

// Both ends send numbered messages of all byte values, over a line that loses, repeats and spoils
// every eighth frame.
TEST_F(Map27Link, OverABadLineMessagesArriveOnceAndInOrderOrTheLinkGoesDown) {
    start();
    std::mt19937 random(27);
    const auto spoil = [&](std::string frame) {
        if (frame.empty()) return frame;
        switch (random() % 24) {
            case 0:
                return std::string();
            case 1:
                return frame + frame;
            case 2:
                frame[random() % frame.size()] ^= static_cast<char>(1 << random() % 8);
        }
        return frame;
    };
    constexpr size_t COUNT = 600;  // the numbers of the frames go round
    Messages messages;
    while (messages.size() < COUNT) {
        messages.push_back("#" + std::to_string(1000 + messages.size()));
        for (auto left = random() % 300; left > 0; left--)
            messages.back() += static_cast<char>(random() % 4 ? random() : 0x10);
    }
    TerminalLink terminal;
    for (const std::string& message : messages) terminal.send(message);
    size_t sent = 0;
    while (osClock_Milliseconds() < 400'000) {
        if (sent < COUNT && sent < terminal.messagesIn.size() + 30) send(messages[sent++]);
        terminal.receive(spoil(std::exchange(line.written, {})));
        terminal.runUntil(static_cast<uint32_t>(osClock_Milliseconds()));
        for (const std::string& frame : std::exchange(terminal.framesOut, {}))
            line.send(spoil(frame));
        sim_RunFor(10);
    }
    for (const Messages& arrived :
         {heard.received, Messages(terminal.messagesIn.begin(), terminal.messagesIn.end())}) {
        EXPECT_TRUE(std::ranges::includes(messages, arrived));
        EXPECT_EQ(std::ranges::adjacent_find(arrived, std::greater_equal()), arrived.end());
        EXPECT_GE(arrived.size() + heard.downs + terminal.losses, COUNT);
    }
}

TEST(Map27Frame, OfAMillionFramesOnlyTheSoundOnesAreTaken) {
    std::minstd_rand random(1);
    static Map27Parser parser;
    const auto feed = [](const std::string& bytes) {
        return std::ranges::count_if(bytes, [](char byte) { return map27_Parse(&parser, byte); });
    };
    for (int i = 0; i < 1'000'000; i++) {
        for (const uint8_t byte : {0x16, 0x10, 0x02}) map27_Parse(&parser, byte);
        constexpr uint8_t likely[] = {1, 2, 3, 4, 0x10, 0x10, 0x16};
        for (auto left = random() % 12; left > 0; left--)
            ASSERT_FALSE(map27_Parse(&parser, likely[random() % std::size(likely)]));
    }
    parser = {};
    const std::string header = bytesOf("04100100");
    EXPECT_EQ(feed(terminalLink_Frame(header + std::string(2049, 'x'))), 0);
    EXPECT_EQ(feed(terminalLink_Frame(bytesOf("02010100 00"))), 0);
    EXPECT_EQ(feed(terminalLink_Frame(bytesOf("03010100"))), 0);
    EXPECT_EQ(feed("\x16" + terminalLink_Frame(header + std::string(2048, '\x10'))), 1);
    EXPECT_EQ(parser.payload().size(), 2048u);
}

}  // namespace
