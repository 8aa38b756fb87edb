#include "pers/channel/channelUsers.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "pers/channel/cpSend.h"
#include "pers/core/normalMode.h"
#include "sim/sim.h"

namespace {

std::string log;  // what owner and CP task hear
void note(const std::string& text) { log += text + " "; }

ChannelAnswer channel = CHANNEL_IS_THERE;

constexpr ChannelHooks hooks = {
    .request = [] { return channel; },
    .cancel = [] { note("cancel"); },
    .cancelAndConfirm = [] { note("free"); },
    .isInUse = [] { return false; },
};

constexpr ChannelUserOps owner = {
    .accepted = [](uint8_t, uintptr_t) { note("accepted"); },
    .refused = [](uint8_t, uintptr_t,
                  uint32_t reasons) { note("refused." + std::to_string(reasons)); },
    .ended = [](uint8_t, uintptr_t) { note("ended"); },
    .aborted = [](uint8_t, uintptr_t, uint32_t) { note("aborted"); },
    .released = [](uint8_t, uintptr_t) { note("released"); },
};

bool handleCp(const TaskMessageBody& body) {
    const auto& head = static_cast<const TxRequestHead&>(body);
    if (body.id == TxRequest::ID) note("talk." + std::to_string(head.flags));
    if (body.id == TxCancel::ID) note("stop." + std::to_string(head.txKind));
    return true;
}
bool handlePers(const TaskMessageBody& body) {
    if (body.id == QueuedTxRefused::ID) {
        pers_OnQueuedTxRefused(static_cast<const QueuedTxRefused&>(body));
    } else if (body.id >> 10 == CP_TX_OFF >> 10) {
        sysman_OnNormalModeMessage(body);
    }
    return true;
}

uint8_t user;
void press() { user = cpReq_SendPlain(0, owner, true, false, TX_KIND_AUTOMATIC); }
void release() { pers_ChanUserSendRequest(user); }
void refuse(uint32_t reasons) {
    osMsg_Send(TASK_ID_PERS, TxRefused{.key = user, .report = 1, .reasons = reasons});
}

void start() {
    sim_StartErrorLog();
    sim_StartTask(TASK_ID_CP, handleCp);
    sim_StartTask(TASK_ID_PERS, handlePers);
    pers_ChanUserInit(hooks);
}

}  // namespace

TEST(ChannelUsers, HearWhatBecomesOfTheirRequests) {
    const struct {
        const char* name;
        void (*act)();
        std::string heard;
    } cases[] = {
        {"a transmission",
         [] {
             press();
             osMsg_Send(TASK_ID_PERS, TxAccepted{.key = user});
             release();
             osMsg_Send(TASK_ID_PERS, TxEnded{.key = user});
         },
         "talk.144 accepted stop.7 ended cancel "},
        {"the channel is busy", [] { press(), refuse(TX_REFUSED_BUSY); },
         "talk.144 refused.32 cancel "},
        {"somebody of ours transmits, and stops",
         [] {
             press(), refuse(TX_REFUSED_PATH_IN_USE);
             sim_RunFor(1000);
             osMsg_SendEvent(TASK_ID_PERS, CP_TX_OFF);
         },
         "talk.144 refused.128 released cancel free "},
        {"he has been refused himself",
         [] {
             press(), refuse(TX_REFUSED_PATH_IN_USE);
             sim_RunFor(2000);
         },
         "talk.144 refused.128 released cancel "},
        {"the owner doesn't wait for him",
         [] { press(), refuse(TX_REFUSED_PATH_IN_USE), release(); },
         "talk.144 refused.128 ended cancel "},
        {"the channel comes later",
         [] {
             channel = CHANNEL_COMES;
             press();
             note("then");
             pers_ChanGateFlush();
             refuse(TX_REFUSED_BUSY);
         },
         "then talk.144 refused.32 cancel "},
        {"the channel doesn't come", [] { press(), note("then"), pers_ChanGateRelease(); },
         "then refused.256 cancel "},
        {"the key is released before it comes", [] { press(), release(), pers_ChanGateFlush(); },
         "ended cancel "},
        {"there is no channel", [] { channel = CHANNEL_DENIED, press(); }, "refused.256 cancel "},
    };
    start();
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        row.act();
        EXPECT_EQ(std::exchange(log, {}), row.heard);
        EXPECT_FALSE(pers_ChanUserAnyActive());
    }
}

TEST(ChannelUsers, WhoComesOnTopOfFiveIsRefused) {
    start();
    osMsg_PostCall(TASK_ID_PERS, [] {
        for (int i = 0; i < 7; i++) press();
        cpReq_SendPlain(0, owner, false, true, TX_KIND_EMERGENCY);
    });
    EXPECT_EQ(log, "talk.144 talk.144 talk.144 talk.144 talk.144 talk.80 refused.256 refused.256 ");
}

TEST(ChannelUsers, ATransmissionThatDoesNotEndStopsTheRadio) {
    start();
    EXPECT_FALSE(sim_StopOf([] { press(), sim_RunFor(100'000); }).stopped);
    EXPECT_FALSE(sim_StopOf([] { press(), release(), sim_RunFor(65'535); }).stopped);  // its tail
    EXPECT_TRUE(sim_StopOf([] { press(), release(), sim_RunFor(71'000); }).stopped);
}
