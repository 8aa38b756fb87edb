#include "platform/osMsg.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <string>
#include <vector>

#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "sim/sim.h"

namespace {

constexpr size_t UNIT = 8;
constexpr TaskId RECEIVER = TASK_ID_CP;

// Opens the mailbox of a task that never runs: the test receives in its place.
Mailbox* openMailbox() {
    osTask_RegisterTask(*osTask_Entry(RECEIVER));
    return osTask_Mailbox(RECEIVER);
}

size_t unitsOf(size_t bodyLength) { return 5 + (bodyLength + UNIT - 1) / UNIT; }

std::string fill(uint16_t length, uint8_t seed) {
    std::string bytes(length - sizeof(TaskMessageBody), '\0');
    for (size_t i = 0; i < bytes.size(); i++) bytes[i] = static_cast<char>(seed + i * 7);
    return bytes;
}

void send(uint16_t id, const std::string& bytes) {
    std::vector<uint64_t> memory(bytes.size() / UNIT + 2);
    auto* body = reinterpret_cast<TaskMessageBody*>(memory.data());
    *body = {static_cast<uint16_t>(sizeof *body + bytes.size()), id, MSG_KIND_INLINE};
    memcpy(static_cast<void*>(body + 1), bytes.data(), bytes.size());
    osMsg_Send(RECEIVER, body);
}

std::string trace;

std::vector<uint16_t> numbers;

void noteNumber(TaskId task) { numbers.push_back(osTask_Mailbox(task)->inHand->sequence); }
void second() { noteNumber(TASK_ID_PERS); }
void first() {
    noteNumber(TASK_ID_CP);
    osMsg_Call<second>(TASK_ID_PERS);
}

}  // namespace

TEST(OsMsg, ARingKeepsOrderAndContentAndTakesWhateverFits) {
    Mailbox* mailbox = openMailbox();
    struct Sent {
        uint16_t id;
        std::string bytes;
    };
    std::deque<Sent> model;
    std::mt19937 random(3);
    constexpr size_t longest = 500;
    size_t pendingUnits = 0;
    for (int step = 0; step < 50'000; step++) {
        size_t length = 8 + random() % (longest - 8);
        // At most the largest slot is lost at the ring's end, before and after.
        const bool fits = pendingUnits + 3 * unitsOf(longest) <= mailbox->capacity;
        if (model.empty() && random() % 8 == 0) length = (mailbox->capacity - 5) * UNIT;
        if (fits && random() % 2) {
            model.push_back({static_cast<uint16_t>(1 + random() % 0x8000), fill(length, step)});
            send(model.back().id, model.back().bytes);
            pendingUnits += unitsOf(length);
        } else if (!model.empty()) {
            TaskMessageBody* body = osMsg_ReceiveBody(mailbox);
            const Sent& sent = model.front();
            ASSERT_EQ(osMsg_CurrentId(mailbox), sent.id);
            ASSERT_EQ(body->length, sizeof *body + sent.bytes.size());
            ASSERT_EQ(memcmp(body + 1, sent.bytes.data(), sent.bytes.size()), 0);
            osMsg_Release(mailbox, body);
            pendingUnits -= unitsOf(sizeof *body + sent.bytes.size());
            model.pop_front();
        }
        ASSERT_EQ(osMsg_PendingTotal(), model.size());
    }
    EXPECT_EQ(mailbox->mostUnits, mailbox->capacity);
}

TEST(OsMsg, AFullRingStopsTheRadio) {
    Mailbox* mailbox = openMailbox();
    const size_t events = mailbox->capacity / unitsOf(sizeof(TaskEvent));
    for (size_t i = 0; i < events; i++) osMsg_SendEvent(RECEIVER, 0x800, 1);
    const SimStop stop = sim_StopOf([] { osMsg_SendEvent(RECEIVER, 0x800, 1); });
    EXPECT_TRUE(stop.stopped);
    EXPECT_EQ(stop.a, mailbox->capacity);
    EXPECT_EQ(stop.b, sizeof(TaskEvent));
    osMsg_Release(mailbox, osMsg_ReceiveBody(mailbox));
    osMsg_SendEvent(RECEIVER, 0x800, 1);
}

TEST(OsMsg, MisuseStopsTheRadio) {
    static Mailbox* mailbox;
    mailbox = openMailbox();
    const struct {
        const char* what;
        void (*misuse)();
        bool stops;
    } cases[] = {
        {"id 0", [] { send(0, ""); }, true},
        {"the last id", [] { send(0x9FFF, ""), osMsg_ReceiveBody(mailbox); }, false},
        {"an id without an interface", [] { send(0xA000, ""), osMsg_ReceiveBody(mailbox); }, true},
        {"the longest payload",
         [] {
             osMsg_ReserveCall(
                 RECEIVER, [](void*) {}, 2'999);
             osMsg_PostReserved(RECEIVER);
         },
         false},
        {"a longer payload",
         [] {
             osMsg_ReserveCall(
                 RECEIVER, [](void*) {}, 3'000);
         },
         true},
        {"no function", [] { osMsg_PostCall(RECEIVER, nullptr); }, true},
        {"a second message in hand",
         [] {
             for (int i = 0; i < 2; i++) send(1, ""), osMsg_ReceiveBody(mailbox);
         },
         true},
        {"written past a body's end",
         [] {
             send(1, "12345678");
             TaskMessageBody* body = osMsg_ReceiveBody(mailbox);
             memset(static_cast<void*>(body + 2), 0, 1);
             osMsg_Release(mailbox, body);
         },
         true},
        {"a closed mailbox", [] { osMsg_MailboxClose(mailbox), send(1, ""); }, true},
    };
    for (const auto& misuseCase : cases) {
        EXPECT_EQ(sim_StopOf(misuseCase.misuse).stopped, misuseCase.stops) << misuseCase.what;
    }
}

TEST(OsMsg, CallsCarryTheirArgumentsInTheRingOrOnTheHeap) {
    struct Large {
        char text[40];
    };
    sim_StartTask(RECEIVER, nullptr);
    const uint32_t blocks = osHeap_statistics.blocks;
    osMsg_Call<[] { trace += "none "; }>(RECEIVER);
    osMsg_Call<[](uint8_t a, uint64_t b) { trace += std::to_string(a + b) + ' '; }>(
        RECEIVER, 3, 1'000'000'000'000);
    osMsg_Call<[](Large large) { trace += large.text; }>(RECEIVER, Large{"large"});
    EXPECT_EQ(trace, "none 1000000000003 large");
    EXPECT_EQ(osHeap_statistics.blocks, blocks);
}

TEST(OsMsg, MessagesOfOneOriginShareTheirSequenceNumber) {
    sim_StartTask(TASK_ID_CP, nullptr);
    sim_StartTask(TASK_ID_PERS, nullptr);
    SoftTimer* timer = osTimer_CreateFunction([] { osMsg_Call<first>(TASK_ID_CP); });
    osTimer_StartPeriodic(timer, 10);
    sim_RunFor(20);
    ASSERT_EQ(numbers.size(), 4u);
    EXPECT_EQ(numbers[0], numbers[1]);
    EXPECT_EQ(numbers[2], numbers[3]);
    EXPECT_EQ(numbers[2], numbers[0] + 1);
}
