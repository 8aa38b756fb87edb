#include "cp/transmit/txRequest.h"

#include <gtest/gtest.h>

#include "cp/task/cpMessages.h"
#include "cp/task/stunKill.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

VetoAnswer veto;  // what the channel's own check says
VetoAnswer checkChannel(const VetoQuestion&) { return veto; }

ChannelRecord channel(uint32_t txHz) {
    ChannelRecord record = runningCp_Channel();
    record.tx.frequency = txHz;
    record.tx.valid = txHz != 0;
    record.tx.veto = checkChannel;
    return record;
}

void request(uint8_t key) {
    TxRequest message{};
    message.key = key;
    osMsg_Send(TASK_ID_CP, message);
}
void cancel(uint8_t key) {
    TxCancel message{};
    message.key = key;
    osMsg_Send(TASK_ID_CP, message);
}

std::string answers;
void requestCarrier() {
    cp_RequestTransmit({.txKind = TX_KIND_TEST,
                        .slot = cp_AllocRequesterSlot(2, &cp_PersRequesterOps),
                        .path = PATH_SIGNALLING,
                        .reason = TRANSMIT_CARRIER},
                       [](bool accepted) { answers += accepted ? 'y' : 'n'; });
}

struct TransmitRequests : testing::Test {
    TransmitRequests() {
        radio.Start();
        radio.Told();
    }
    RunningCp radio;
};

}  // namespace

TEST_F(TransmitRequests, AreRefusedForAReason) {
    constexpr uint32_t HZ = 440'100'000;
    const struct {
        uint32_t txHz;
        VetoAnswer veto;
        StunKillState state;
        uint32_t inhibited;
        const char* told;
    } cases[] = {
        {0, VETO_NONE, RADIO_ENABLED, 0, "refused:1(no-frequency) "},
        {300'000'000, VETO_NONE, RADIO_ENABLED, 0, "refused:1(out-of-band) "},
        {HZ, VETO_BUSY, RADIO_ENABLED, 0, "refused:1(busy) "},
        {HZ, VETO_FOREIGN_SIGNAL, RADIO_ENABLED, 0, "refused:1(foreign-signal) "},
        {HZ, VETO_OWN_SIGNAL, RADIO_ENABLED, 0, "refused:1(own-signal) "},
        {HZ, VETO_OTHER, RADIO_ENABLED, 0, "refused:1(other) "},
        {HZ, VETO_NONE, RADIO_STUNNED, 0, "refused:1(disabled) "},
        {HZ, VETO_NONE, RADIO_KILLED, 0, "refused:1(disabled) "},
        {HZ, VETO_NONE, RADIO_ENABLED, PATH_SUB_AUDIBLE, "refused:1(blocked) "},
        {HZ, VETO_NONE, RADIO_ENABLED, PATH_SIGNALLING, "refused:1(inhibited) "},
    };
    request(1);
    sim_RunFor(10);
    EXPECT_EQ(radio.Told(), "refused:1(no-channel) ");  // there is no channel yet
    for (const auto& test : cases) {
        SCOPED_TRACE(test.told);
        veto = test.veto;
        radio.Enter(channel(test.txHz));
        radioSvc_SetStunKillState(RADIO_ENABLED, STUNNED_ON_CHANNEL);
        radioSvc_SetStunKillState(test.state, STUNNED_ON_CHANNEL);
        osMsg_Send(TASK_ID_CP, TxInhibit{.path = test.inhibited});
        for (int i = 0; i < 12; i++) {  // each gives its slot back
            radio.Told();
            request(1);
            sim_RunFor(10);
            ASSERT_EQ(radio.Told(), test.told);
        }
        osMsg_Send(TASK_ID_CP, TxInhibit{});
    }
}

TEST_F(TransmitRequests, WaitWhileTheChannelIsChecked) {
    const struct {
        void (*then)();
        const char* told;
        const char* answers;
    } cases[] = {
        {[] { cp_PostVetoAnswer(VETO_NONE); }, "accepted:1 tx-on accepted:2 tx-on ", "y"},
        {[] { cancel(2), cp_PostVetoAnswer(VETO_BUSY); }, "accepted:2 ended:2 refused:1(busy) ",
         "n"},
        {[] { osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL); },
         "accepted:2 aborted:2 accepted:1 aborted:1 tx-off nothing-to-abort ", "n"},
        {[] { cp_PostVetoAnswer(VETO_UNDECIDED_IN_TIME); }, "accepted:1 tx-on accepted:2 tx-on ",
         "y"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.told);
        radio.Enter(channel(440'100'000));
        radio.Told();
        answers.clear();
        veto = VETO_LATER;
        request(1);
        request(3);  // on the same path
        osMsg_PostCall(TASK_ID_CP, requestCarrier);
        sim_RunFor(20);
        EXPECT_EQ(radio.Told(), "refused:3(path-in-use) ");
        veto = VETO_NONE;
        test.then();
        sim_RunFor(50);
        EXPECT_EQ(radio.Told(), test.told);
        EXPECT_EQ(answers, test.answers);
        cancel(1), cancel(2);
        sim_RunFor(50);
    }
}

TEST_F(TransmitRequests, AnswerEveryCancel) {
    cancel(4);
    sim_RunFor(10);
    EXPECT_EQ(radio.Told(), "ended:4 ");
}
