#include "cp/transmit/txCheck.h"

#include <gtest/gtest.h>

#include "cp/channel/signallingMode.h"
#include "cp/task/cpMessages.h"
#include "cp/task/cpTask.h"
#include "settings/channels.h"
#include "sim/air/air.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint16_t PLAIN = 1, WITH_TONE = 3;
constexpr uint32_t PLAIN_HZ = 440'100'000, WITH_TONE_HZ = 449'400'000;
constexpr uint16_t OWN = 885, FOREIGN = 1000;
constexpr uint32_t ANY = 0xFFFF;  // carrier

void hear(uint16_t channel, uint32_t tone) {
    const uint32_t hz = channel == PLAIN ? PLAIN_HZ : WITH_TONE_HZ;
    air_PutTestCarrier(tone ? hz : 0, -600, static_cast<uint16_t>(tone == ANY ? 0 : tone));
}

void press() {
    TxRequest request{};
    request.key = 2;
    osMsg_Send(TASK_ID_CP, request);
}
void release() {
    TxCancel cancel{};
    cancel.key = 2;
    osMsg_Send(TASK_ID_CP, cancel);
}

// The CP task without a scanner: the test gets the verdicts.
std::string verdicts;

bool onCpMessage(const TaskMessageBody& body) {
    if (body.id == ChannelQualified::ID) {
        verdicts += "yes ";
    } else if (body.id == ChannelNotQualified::ID) {
        verdicts += "no ";
    } else {
        cp_TaskMessageHandler(body);
    }
    return true;
}

struct RunningMonitor : RunningBoard, RunningDsp {
    explicit RunningMonitor(const Personality& radio) : RunningBoard(radio) {
        persStore_Load(false);
        sim_StartTask(TASK_ID_PERS, [](const TaskMessageBody&) { return true; });
        sim_StartTask(TASK_ID_BUSY_BEE);
        sim_StartTask(TASK_ID_CP, onCpMessage);
        osMsg_PostCall(TASK_ID_CP, cp_TaskStart);
        osMsg_SendEvent(TASK_ID_CP, CP_MSG_START_NORMAL);
        sim_RunFor(400);
        osMsg_Send(TASK_ID_CP, ChannelSelect{.channel = WITH_TONE});
        sim_RunFor(100);
    }
};

}  // namespace

TEST(BusyChk, LocksOutByCarrierAndTone) {
    const struct {
        uint16_t channel;
        uint32_t lockout;
        uint32_t heard;
        const char* answer;
    } rows[] = {
        {PLAIN, 0, ANY, "accepted:2 "},
        {PLAIN, 1, 0, "accepted:2 "},
        {PLAIN, 1, ANY, "refused:2(busy) "},
        {PLAIN, 2, ANY, "accepted:2 "},
        {PLAIN, 3, ANY, "refused:2(own-signal) "},

        {WITH_TONE, 1, OWN, "refused:2(busy) "},
        {WITH_TONE, 2, 0, "accepted:2 "},
        {WITH_TONE, 2, OWN, "accepted:2 "},
        {WITH_TONE, 2, FOREIGN, "refused:2(foreign-signal) "},
        {WITH_TONE, 2, ANY, "refused:2(foreign-signal) "},
        {WITH_TONE, 3, OWN, "refused:2(own-signal) "},
        {WITH_TONE, 3, FOREIGN, "accepted:2 "},
    };
    // Pressed long after the carrier has begun, or while the tone is still awaited.
    constexpr uint32_t HEARD_MS[] = {600, 21};
    constexpr uint16_t FIRST = 20;
    Personality radio = pages_Default();
    uint16_t number = FIRST;
    for (const auto& row : rows) {
        radio.set(channel_receiveHz, number, 0, row.channel == PLAIN ? PLAIN_HZ : WITH_TONE_HZ);
        radio.set(channel_transmitHz, number, 0, PLAIN_HZ);
        radio.set(channel_profile, number, 0, 1);
        radio.set(channel_busyLockout, number, 0, row.lockout);
        radio.set(channel_receiveToneKind, number, 0, row.channel == WITH_TONE);
        radio.set(channel_receiveTone, number++, 0, 1);
    }
    RunningCp cp(radio);
    cp.Start();
    for (const uint32_t heardMs : HEARD_MS) {
        number = FIRST;
        for (const auto& row : rows) {
            SCOPED_TRACE(testing::Message() << &row - rows << ", heard for " << heardMs);
            cp.Select(number++);
            hear(row.channel, row.heard);  // an earlier transmission says nothing about this one
            sim_RunFor(400);
            hear(row.channel, 0);
            sim_RunFor(200);
            hear(row.channel, row.heard);
            sim_RunFor(heardMs);
            cp.Told();
            press();
            sim_RunFor(500);
            const std::string told = cp.Told();
            EXPECT_NE(told.find(row.answer), std::string::npos) << told;
            release();
            hear(row.channel, 0);
            sim_RunFor(300);
        }
    }
}

TEST(BusyChk, WaitsUntilTheChannelIsKnownAfterATransmission) {
    Personality radio = pages_Default();
    radio.set(channel_busyLockout, PLAIN, 0, 1);
    RunningCp cp(radio);
    cp.Start();
    cp.Select(PLAIN);
    for (uint32_t pauseMs = 8; pauseMs < 40; pauseMs++) {
        SCOPED_TRACE(pauseMs);
        hear(PLAIN, 0);
        sim_RunFor(100);
        press();
        sim_RunFor(100);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
        hear(PLAIN, ANY);
        release();
        sim_RunFor(pauseMs);
        cp.Told();
        press();
        sim_RunFor(500);
        EXPECT_NE(cp.Told().find("refused:2(busy) "), std::string::npos);
    }
}

TEST(Gate, DecodersRunWhileThereIsACarrier) {
    constexpr uint8_t TONE_DECODER = 9;
    RunningCp cp;
    cp.Start();
    cp.Select(WITH_TONE);
    const struct {
        uint32_t heard;
        uint32_t ms;
        bool routed;
        SubSigResult result;
    } steps[] = {
        {0, 100, false, SUB_SIG_RESULT_NONE}, {FOREIGN, 600, true, SUB_SIG_ABSENT},
        {0, 40, true, SUB_SIG_ABSENT},        {0, 100, false, SUB_SIG_RESULT_NONE},
        {OWN, 600, true, SUB_SIG_PRESENT},    {0, 200, false, SUB_SIG_RESULT_NONE},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        hear(WITH_TONE, step.heard);
        sim_RunFor(step.ms);
        EXPECT_EQ(dspChip_IsRouted(TONE_DECODER), step.routed);
        EXPECT_EQ(subSig_DecoderResult(), step.result);
    }
}

TEST(QualMon, GivesOneVerdictForEachVisit) {
    constexpr ChannelUsageRecord SELECTED{.usage = CHANNEL_IS_SELECTED};
    constexpr ChannelUsageRecord SAMPLED{.usage = CHANNEL_IS_SAMPLED, .needsSignal = true};
    constexpr ChannelUsageRecord LANDED{.usage = CHANNEL_IS_LANDED_ON};
    const struct {
        ChannelUsageRecord usage;
        uint32_t heard;
        uint32_t userLevel;
        const char* verdicts;
    } rows[] = {
        {{}, OWN, 0, ""},
        {SELECTED, FOREIGN, 0, "yes "},
        {SELECTED, 0, 0, "no "},
        {SAMPLED, OWN, 0, "yes "},
        {SAMPLED, FOREIGN, 0, "no "},
        {SAMPLED, FOREIGN, CHANNEL_LEVEL_MONITOR, "yes "},
        {LANDED, OWN, 0, "yes "},  // here the radio may transmit
        {LANDED, FOREIGN, 0, "no "},
    };
    Personality radio = pages_Default();
    radio.set(channel_busyLockout, WITH_TONE, 0, 2);
    RunningMonitor monitor(radio);
    static ChannelUsageRecord usage;
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        usage = row.usage;
        convSig_SetPersValue(row.userLevel);
        hear(WITH_TONE, row.heard);
        osMsg_PostCall(TASK_ID_CP, [] {
            qualMon_Stop();
            gate_StopNow();
            chanStat_Stop(true);
            qualMon_Reset(usage);
            chanStat_Activate();
            qualMon_Start();
        });
        sim_RunFor(500);
        EXPECT_EQ(std::exchange(verdicts, {}), row.verdicts);
        osMsg_SendEvent(TASK_ID_CP, CP_MSG_SCAN_DWELL_TIMER);
        EXPECT_EQ(std::exchange(verdicts, {}), *row.verdicts ? row.verdicts : "no ");
        hear(WITH_TONE, 0);
        sim_RunFor(300);
        verdicts.clear();
    }
}
