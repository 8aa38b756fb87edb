#include "cp/channel/signallingMode.h"

#include <gtest/gtest.h>

#include "cp/task/cpMessages.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

constexpr uint16_t PLAIN = 1;

std::string collected;

void collect(const CollectedDigits& digits) {
    for (uint32_t i = 0; i < digits.count; i++) collected += "0123456789ABCDEF-"[digits.digits[i]];
    collected += ' ';
}

struct ConvSig : testing::Test {
    ConvSig() {
        radio.Start();
        radio.Select(PLAIN);
    }
    RunningCp radio;
};

}  // namespace

TEST_F(ConvSig, SendsOnlyWhatTheChannelHas) {
    TxSignallingRequest request{};
    request.key = 4;
    request.item.itemKind = SIGNALLING_ITEM_TEXT;
    osMsg_Send(TASK_ID_CP, request);
    sim_RunFor(50);
    EXPECT_EQ(radio.Told(), "refused:4(no-signalling) ");
    request.item.itemKind = SIGNALLING_ITEM_SPEECH;
    osMsg_Send(TASK_ID_CP, request);
    sim_RunFor(50);
    EXPECT_EQ(radio.Told(), "accepted:4 tx-on tx-on ended:4 tx-off ");  // a tone burst of no length
}

TEST_F(ConvSig, CollectsDigits) {
    convSig_PostDigitSink(collect);
    const struct {
        uint32_t wanted;
        const char* digits;  // - ends them, a space lets time pass
        const char* collected;
    } rows[] = {
        {0, "123-", ""},
        {4, "12345", "12345 "},
        {4, "12-3-", "12- 3- "},
        {4, "12 3 ", "12 3 "},
        {99, "0123456789AB3", "0123456789AB3 "},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        collected.clear();
        osMsg_Send(TASK_ID_CP, DigitCollection{.digits = row.wanted});
        for (const char* digit = row.digits; *digit; digit++) {
            if (*digit == ' ') {
                sim_RunFor(20);
            } else if (*digit == '-') {
                osMsg_PostCall(TASK_ID_CP, convSig_DigitEndMarker);
            } else {
                const char text[] = {*digit, '\0'};
                osMsg_Call<convSig_AddDigit>(TASK_ID_CP,
                                             static_cast<uint8_t>(strtoul(text, nullptr, 16)));
            }
        }
        EXPECT_EQ(collected, row.collected);
    }
}

TEST_F(ConvSig, CallsAreReportedOnlyWhereTheyExist) {
    for (const CallFlagChange change : {CALL_FLAG_ON, CALL_FLAG_OFF, CALL_FLAG_TOGGLE}) {
        convSig_PostCallFlag(change);
        EXPECT_EQ(radio.Told(), "call-flag-refused ");
    }
}
