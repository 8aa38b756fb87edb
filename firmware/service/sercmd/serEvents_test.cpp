#include "service/sercmd/serEvents.h"

#include <gtest/gtest.h>

#include <functional>

#include "cp/audio/alertTones.h"
#include "hal/serial/serialChannels.h"
#include "pers/core/persNotices.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/controllerMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/networkMessages.h"
#include "personality/pages.h"
#include "service/sercmd/serReports.h"
#include "settings/calls.h"
#include "sim/sim.h"
#include "sim/testing/simController.h"

namespace {

using namespace std::string_literals;

// The translator alone gets it, so that nobody else acts on it.
template <class M>
std::function<void()> tell(M message) {
    static_cast<TaskMessageBody&>(message) = {sizeof message, M::ID, MSG_KIND_INLINE};
    return [message] { serCmd_TranslateRadioEvent(message); };
}

class SerEvents : public testing::Test {
  protected:
    void SetUp() override {
        Personality pages = pages_Default();
        pages.set(spokenAlert_slot, 0, 0, 1);
        sim_MakeRadio(pages);
        sim_StartRadio();
        sim_RunFor(2000);
    }
    std::string after(const std::function<void()>& happens) {
        controller.written.clear();
        happens();
        sim_RunFor(400);
        return controller.heard();
    }

    SimController controller;
};

}  // namespace

TEST_F(SerEvents, TellTheStartAndThatTheChannelIsFree) {
    EXPECT_EQ(controller.heard(), "p29PI p210010001 p1F0 p06");
}

TEST_F(SerEvents, BecomeFrames) {
    constexpr CountedText<13> codes = {5, {1, 2, 3, 10, 10}}, caller = {5, {1, 2, 3, 4, 6}};
    const NameRecord unit = {.number = 2002, .shortName = {4, "2002"}},
                     group = {.shortName = {3, "101"}};
    const struct {
        std::function<void()> happens;
        std::string frames;
    } cases[] = {
        {tell(CallReport{.source = CALL_REPORT_OF_SELCALL, .caller = caller, .called = codes}),
         "r00000FF12346"},
        {tell(CallReport{.source = CALL_REPORT_OF_SELCALL,
                         .reportType = CALL_REPORT_STATUS,
                         .emergency = 1,
                         .addressee = CALL_REPORT_TO_OTHERS,
                         .statusDigits = 1,
                         .status = {9},
                         .caller = caller,
                         .called = codes}),
         "r0213009123AA-12346"},
        {tell(CallReport{
             .source = CALL_REPORT_OF_DMR,
             .addressee = CALL_REPORT_TO_GROUP,
             .caller = {200, {'1', '2', '3', '4', '5', '6', '7', '8', '9', 'a', 'b', 'c', 'd'}},
             .called = {3, "101"}}),
         "r50010FF101-123456789abcd"},  // no more than the field holds
        {tell(CallPresentation{.caller = {.shortName = {4, "07D1"}}, .callClass = CALL_BY_MDC1200}),
         "r2E607D1"},
        {tell(CallPresentation{
             .caller = {.shortName = {4, "07D1"}}, .flag = 1, .callClass = CALL_BY_MDC1200}),
         "r60110FF07D1"},
        {tell(CallPresentation{.caller = unit, .callClass = CALL_BY_P25}), "r2E42002"},
        {tell(CallPresentation{.caller = unit, .callClass = CALL_BY_P25}),
         ""},  // again within a second
        {tell(StatusReceived{.statusKind = STATUS_KIND_STATUS,
                             .status = 31,
                             .sender = unit,
                             .receiver = group,
                             .flag = 1,
                             .signalling = CALL_BY_DMR}),
         "r570181F101-2002"},
        {tell(EmergencyNotice{.code = 1}), "p03"},
        {tell(EmergencyNotice{.code = 3}), ""},
        {tell(EmergencyNotice{.code = 4}), "p04"},
        {tell(JobNotice{.result = {JOB_CLEARED, 27}}), "p3A"},
        {tell(KeyPressRecord{.pressKind = 1, .key = 25}), "p23221"},
        {tell(KeyPressRecord{.pressKind = 1, .key = 2}), ""},
        {tell(DataLinkNotice{.up = 1, .kind = 1, .peerAddress = 0x0A000001}), "p29PA10.0.0.1"},
        {tell(NetworkDetails{.status = 3, .mode = 1, .bearerActive = 1}), "p3B1"},
        {tell(NetworkDetails{.status = 3, .mode = 1, .bearerActive = 1}), ""},
        {tell(ScreenText{.x = 1, .y = 18, .font = 2, .text = {2, "Hi"}}), "d1001012002Hi"},
        {tell(ScreenFunction{.function = 291, .position = 7, .text = {1, "A"}}), "d511C08000000A"},
        {tell(PositionSentences{.sentences = {14, "$A,1\r\n$B,2\r\n\r\n"}}),
         "l0000000001$A,1 l0000000001$B,2"},
        {tell(UnitSentences{.number = 2002, .answerKind = 3, .failed = 1}), "l2000020023\0"s},
        {[] { serCmd_PostDiagnostic(0x0077, 0xB0FF, 0x0514); }, "?D:65416:----:13"},
    };
    for (const auto& test : cases) EXPECT_EQ(after(test.happens), test.frames) << &test - cases;
}

TEST_F(SerEvents, TellOfAlertsOnlyWhomTheyInterest) {
    const auto alerts = [] {
        osMsg_Call<alertQ_Play>(TASK_ID_PERS, uint32_t{ALERT_TONE_GO_AHEAD}, nullptr, uint16_t{0});
        sim_RunFor(1000);
        pers_Post(AlertRequest{
            .requestKind = ALERT_SPOKEN, .recordType = SPOKEN_ALERT, .action = ALERT_START});
    };
    EXPECT_EQ(after(alerts), "");
    EXPECT_EQ(controller.ask("i02"), "");
    EXPECT_EQ(after(alerts), "i0251");
    EXPECT_EQ(controller.ask("i22"), "");
    EXPECT_EQ(after(alerts), "i0251 i2000000C");
    EXPECT_EQ(controller.ask("i00"), "");
    EXPECT_EQ(after(alerts), "");
}

TEST_F(SerEvents, ALongTextWaitsForRoomPieceByPiece) {
    CallReport report{.source = CALL_REPORT_OF_DMR, .reportType = CALL_REPORT_WITH_TEXT};
    std::fill_n(report.text, 200, 'x');
    controller.setRoom(0);
    while (serCmd_SendFrame('m', "fills the port")) sim_RunFor(0);
    tell(report)();
    const std::string heard = after([&] {
        controller.setRoom(SIZE_MAX);
        sim_RunFor(1000);
    });
    EXPECT_TRUE(
        heard.ends_with(" r57000FF-" + std::string(171, 'x') + "~ r~" + std::string(29, 'x')))
        << heard;
}

TEST_F(SerEvents, WhatIsWrittenToChannel15IsForwarded) {
    controller.ask("f061");
    const auto write = [] { dev_WriteBlocking(periph_ChannelDevice(15), "xy\r\nz\r\n", 7); };
    EXPECT_EQ(after(write), "w09xy\0z"s);
}
