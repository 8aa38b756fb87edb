#include "rf/receiver/rxSwitch.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <string>
#include <utility>

#include "rf/synth/rfPath.h"
#include "settings/board.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"
#include "sim/testing/simBoot.h"

namespace {

constexpr struct {
    RxCompletionKind kind;
    RxCompletionResult result;
    const char* word;
} words[] = {
    {RX_IS_OFF, RX_RESULT_DONE, "off"},
    {RX_IS_ON, RX_RESULT_DONE, "on"},
    {RX_REFUSED, RX_RESULT_NOTHING_TO_DO, "nothing-to-do"},
    {RX_REFUSED, RX_RESULT_HELD_BY_PRIORITY, "held"},
    {RX_REPLACED, RX_RESULT_HELD_BY_PRIORITY, "replaced"},
    {RX_REJECTED, RX_RESULT_INVALID_PROFILE, "no-profile"},
    {RX_REJECTED, RX_RESULT_NO_FREQUENCY, "no-frequency"},
};

std::string answers;  // "N:on p:off "

// One for each user: which letter it writes.
template <char User>
void answer(const RxCompletion& completion) {
    const auto* row = std::find_if(std::begin(words), std::end(words), [&](const auto& entry) {
        return entry.kind == completion.kind && entry.result == completion.result;
    });
    ASSERT_NE(row, std::end(words)) << completion.kind << " " << completion.result;
    answers += User;
    answers += std::string(":") + row->word + " ";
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
        {"n", "n:nothing-to-do ", OFF},
        {"wN", "N:on w:on ", NORMAL},
        {"w", "w:on ", NORMAL},
        {"P", "P:on ", PRIORITY},
        {"O", "O:held ", PRIORITY},  // refused, yet this is what the normal user wants now
        {"p", "p:on ", OTHER},
        {"p", "p:nothing-to-do ", OTHER},
        {"U", "U:no-frequency ", OTHER},
        {"0", "0:no-profile ", OTHER},
        {"NON", "O:replaced N:on N:on ", NORMAL},  // the third takes the second one's place
        {"sO", "O:on ", OTHER},                    // off first, which gives no answer of its own
        {"nNn", "N:replaced n:off n:off ", OFF},   // the second one finds it off
        {"N", "N:on ", NORMAL},
        {"nP", "n:off P:on ", PRIORITY},
        {"p", "p:off ", OFF},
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
    EXPECT_EQ(answers, "O:on ");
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
    EXPECT_EQ(answers, "N:off O:on ");
    EXPECT_NEAR(receivers.receivedHz(), 441'200'000, 3);
}

TEST(ReceiverSwitch, ReceivesWithDefaultsWhenItsDatabaseIsDamaged) {
    for (const ParamField field : {receiverBand_tuningHz, receiverBand_correctionHz}) {
        SCOPED_TRACE(field);
        const auto receive = [field] {
            Personality radio = pages_Default();
            radio.set(field, 0, 1, 1);                          // below the point before
            radio.set(receiverBand_frontEndTuning, 0, 2, 200);  // differs from the default
            RunningRf rf(radio);
            rx_RequestRxOn(Receivers::tunedTo(440'100'000), answer<'N'>);
            sim_RunFor(30);
            EXPECT_EQ(answers, "N:on ");
            EXPECT_NEAR(Receivers::receivedHz(), 440'100'000, 3);
            EXPECT_EQ(rx_GetCurrentLevelByte(), 144);
        };
        EXPECT_EQ(sim_Boot(~0u, receive), SIM_FINISHED);
    }
}
