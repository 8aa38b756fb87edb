#include "pers/channel/channelNotices.h"

#include <gtest/gtest.h>

#include <utility>

#include "pers/calls/callFlag.h"
#include "pers/channel/userChannel.h"
#include "pers/emergency/emergencyTurn.h"
#include "sim/board/buttons.h"
#include "sim/testing/wholeRadio.h"

namespace {

std::string told;

void note(const TaskMessageBody& body) {
    if (const auto* channel = sim_As<ChannelName>(body)) {
        EXPECT_EQ(channel->name.length, strlen(channel->name.text));
        told += std::to_string(channel->position) + " " + channel->name.text;
        told += channel->inScanList ? " scanned" : "";
    }
    if (const auto* zone = sim_As<ZoneName>(body))
        told += std::string(" in ") + zone->zone.name.text;
    if (const auto* answer = sim_As<ListLookupAnswer>(body)) told += std::to_string(answer->list);
    if (const auto* answer = sim_As<ChannelStatusAnswer>(body)) {
        told += std::to_string(answer->tag) + " on " + std::to_string(answer->channel);
    }
}

template <class Request>
std::string answerTo(Request request) {
    pers_Post(request);
    sim_RunFor(200);
    return std::exchange(told, "");
}

void order(ChannelActionKind action, uint16_t value, bool run = true) {
    osMsg_Send(
        TASK_ID_PERS,
        ChannelActionRequest{.enabled = 1, .action = action, .run = run, .values = {{value}, 1}});
}

uint16_t channelSoon() {
    sim_RunFor(1500);
    return pers_GetUserChannel();
}

}  // namespace

TEST(ChannelNotices, NameTheChannelAndAnswerQuestions) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        sim_OverhearPers(note);
        EXPECT_EQ(answerTo(ChannelRequest{.entry = 2}), "2 Repeater scanned in Local");
        EXPECT_EQ(answerTo(ChannelRequest{.entry = 4}), "4 DCS in Local");
        EXPECT_EQ(answerTo(ChannelChosen{.entry = 4, .overridden = true}), "4 DCS* in Local");
        EXPECT_EQ(answerTo(ChannelChosen{.entry = 0xFFFF}), "");
        EXPECT_EQ(answerTo(ChannelStatusQuery{.tag = 7}), "7 on 4");
        EXPECT_EQ(answerTo(ListLookup{.zone = 3, .position = 11}), "1");
        EXPECT_EQ(answerTo(ListLookup{.zone = 2, .position = 11}), "65535");
    }));
}

TEST(ChannelAction, WaitsUntilTheChannelIsFree) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        buttons_Talk(true);
        sim_RunFor(100);
        order(CHANNEL_ACTION_ENTRY, 4);
        EXPECT_EQ(channelSoon(), 1);
        buttons_Talk(false);
        EXPECT_EQ(channelSoon(), 4);

        buttons_Talk(true);
        sim_RunFor(100);
        order(CHANNEL_ACTION_ENTRY, 2);
        order(CHANNEL_ACTION_ENTRY, 3, false);  // calls it off
        buttons_Talk(false);
        EXPECT_EQ(channelSoon(), 4);

        // The user goes elsewhere before it has happened.
        buttons_Talk(true);
        sim_RunFor(100);
        order(CHANNEL_ACTION_ENTRY, 2);
        buttons_Talk(false);
        sim_RunFor(300);
        pers_Post(ChannelRequest{.entry = 3});
        EXPECT_EQ(channelSoon(), 3);

        order(CHANNEL_ACTION_ENTRY, 999);
        EXPECT_EQ(channelSoon(), 3);

        // A number counts in the zone where the user was.
        order(CHANNEL_ACTION_ENTRY, 9);
        EXPECT_EQ(channelSoon(), 9);
        order(CHANNEL_ACTION_NUMBER, 2);
        EXPECT_EQ(channelSoon(), 2);

        // Whoever calls for help there will talk again.
        emergencyTurn_OnOthersCall(2001);
        order(CHANNEL_ACTION_ENTRY, 4);
        EXPECT_EQ(channelSoon(), 2);
        sim_RunFor(60'000);
        EXPECT_EQ(pers_GetUserChannel(), 4);

        // The partners of a call pause. One that nobody ends is left after a while.
        callFlag_Set(false);
        order(CHANNEL_ACTION_ENTRY, 2);
        EXPECT_EQ(channelSoon(), 4);
        callFlag_EndNow(true);
        EXPECT_EQ(channelSoon(), 2);
        callFlag_Set(false);
        order(CHANNEL_ACTION_ENTRY, 4);
        EXPECT_EQ(channelSoon(), 2);
        sim_RunFor(30'000);
        EXPECT_EQ(pers_GetUserChannel(), 4);
    }));
}
