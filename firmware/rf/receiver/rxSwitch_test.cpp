#include "rf/receiver/rxSwitch.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "rf/synth/rfPath.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/powerCut.h"
#include "sim/testing/runningRf.h"
#include "storage/config/paramFields.h"

namespace {

std::string answers;

// One for each user: which letter it writes.
template <char User>
void answer(const RxCompletion& completion) {
    answers += User + std::to_string(completion.kind) + "." + std::to_string(completion.result);
    answers += ' ';
}

struct Receivers : RunningRf {
    RxProfile* normal = tunedTo(440'100'000);
    RxProfile* other = tunedTo(441'200'000);
    RxProfile* priority = tunedTo(455'012'500);
    RxProfile* untuned = tunedTo(0);

    static RxProfile* tunedTo(uint32_t hz) {
        const RxProfileParams params{.frequency = hz, .filter = RX_FILTER_KEEP};
        RxProfile* profile = rx_AllocProfile(params);
        rx_UpdateProfile(profile, nullptr, params);
        return profile;
    }

    void ask(char request) {
        switch (request) {
            case 'N':
                return rx_RequestRxOn(normal, answer<'N'>);
            case 'n':
                return rx_RequestRxOff(normal, answer<'n'>);
            case 'O':
                return rx_RequestRxOn(other, answer<'O'>);
            case 'P':
                return rx_RequestPriorityRxOn(priority, answer<'P'>);
            case 'p':
                return rx_RequestPriorityRxOff(priority, answer<'p'>);
            case 'U':
                return rx_RequestRxOn(untuned, answer<'U'>);
            case '0':
                return rx_RequestRxOn(nullptr, answer<'0'>);
            case 'w':
                return rx_WaitRxOn(answer<'w'>);
            case 's':
                return rx_OnSequencerSettling();
        }
        FAIL() << request;
    }

    static uint32_t receivedHz() {
        const RfOnAir now = rfBlock_OnAir();
        return now.receives ? now.receiveHz : 0;
    }
};

}  // namespace

TEST(ReceiverSwitch, ServesTwoUsers) {
    constexpr uint32_t OFF = 0, NORMAL = 440'100'000, OTHER = 441'200'000, PRIORITY = 455'012'500;
    const struct {
        const char* requests;  // at once
        const char* answers;
        uint32_t hz;  // then
    } steps[] = {
        {"n", "n6.4 ", OFF},
        {"wN", "N3.0 w3.0 ", NORMAL},
        {"w", "w3.0 ", NORMAL},
        {"P", "P3.0 ", PRIORITY},
        {"O", "O6.5 ", PRIORITY},  // refused, yet this is what the normal user wants now
        {"p", "p3.0 ", OTHER},
        {"p", "p6.4 ", OTHER},
        {"U", "U9.7 ", OTHER},
        {"0", "09.1 ", OTHER},
        {"NON", "O7.5 N3.0 N3.0 ", NORMAL},  // the third takes the second one's place
        {"sO", "O3.0 ", OTHER},              // off first, which gives no answer of its own
        {"nP", "n0.0 P3.0 ", PRIORITY},
        {"p", "p0.0 ", OFF},
    };
    Receivers receivers;
    for (const auto& step : steps) {
        SCOPED_TRACE(step.requests);
        for (const char* request = step.requests; *request != 0; request++) receivers.ask(*request);
        sim_RunFor(30);
        EXPECT_EQ(std::exchange(answers, {}), step.answers);
        EXPECT_NEAR(receivers.receivedHz(), step.hz, 3);
    }
    receivers.ask('N');
    rf_StopLayer();
    rf_StartLayer();
    answers.clear();
    receivers.ask('O');
    sim_RunFor(30);
    EXPECT_EQ(answers, "O3.0 ");
}

TEST(ReceiverSwitch, AnswersWhoAskedWhileTheDspHadTheReceiver) {
    Receivers receivers;
    rf_PostPathRequest({.mode = TX_PATH_DSP});
    receivers.ask('N');
    sim_RunFor(30);
    EXPECT_EQ(answers, "");
    rf_PostPathRequest({.mode = TX_PATH_NORMAL});
    receivers.ask('O');
    sim_RunFor(30);
    EXPECT_EQ(answers, "N0.0 O3.0 ");
    EXPECT_NEAR(receivers.receivedHz(), 441'200'000, 3);
}

TEST(ReceiverSwitch, ReceivesWithDefaultsWhenItsDatabaseIsDamaged) {
    for (const ParamField field : {receiverBand_tuningHz, receiverBand_correctionHz}) {
        SCOPED_TRACE(field);
        const auto receive = [field] {
            Personality radio = pages_Default();
            radio.set(field, 0, 1, 1);                      // below the point before
            radio.set(receiverBand_tuningWord, 0, 2, 200);  // differs from the default
            RunningRf rf(radio);
            rx_RequestRxOn(Receivers::tunedTo(440'100'000), answer<'N'>);
            sim_RunFor(30);
            EXPECT_EQ(answers, "N3.0 ");
            EXPECT_NEAR(Receivers::receivedHz(), 440'100'000, 3);
            EXPECT_EQ(rx_GetCurrentLevelByte(), 144);
        };
        EXPECT_EQ(sim_Boot(~0u, receive), SIM_FINISHED);
    }
}
