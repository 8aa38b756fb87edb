#include "hal/dsp/ctcssDcs.h"

#include <gtest/gtest.h>

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dsp.h"
#include "hal/dsp/dspFunctions.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/dsp/hearing.h"
#include "sim/sim.h"
#include "sim/testing/runningDsp.h"

namespace {

Heard heard;
std::string said;     // on the air
std::string results;  // one letter each

void onDecoder(const Be16& present) { subSig_OnDetection(present == 1); }
void onEncoder(const Be16& value) { subSig_OnEncoderEvent(value); }
constexpr DspEventRow events[] = {
    dsp_EventFor<6, TASK_ID_CP, onDecoder>,
    dsp_EventFor<7, TASK_ID_CP, onDecoder>,
    dsp_EventFor<8, TASK_ID_CP, onEncoder>,
    dsp_EventFor<9, TASK_ID_CP, onEncoder>,
};

void onResult(SubSigResult result) { results += "-pa"[result]; }

struct SubSig : testing::Test {
    SubSig() {
        sim_StartTask(TASK_ID_CP, nullptr);
        dsp_AddEvents(events);
        ear_Connect({.listen = [] { return heard; }});
        Mouth mouth = mouth_Connected();
        mouth.subAudible = [](SubAudible kind, uint32_t value) {
            said += std::to_string(kind) + ":" + std::to_string(value) + " ";
        };
        mouth_Connect(mouth);
        subSig_Init();
        subSig_SetResultCallback(onResult);
    }
    void Hear(SubAudible kind, uint32_t value) {
        heard = {.receiverOn = true, .subAudible = kind, .subAudibleValue = value};
        hearing_Changed();
        sim_RunFor(200);
    }
    RunningDsp dsp;
};

constexpr SubSigConfig tone{.type = SUB_SIG_TONE, .tone = 885, .parameter = 130, .level = 8765};
constexpr SubSigConfig code{.type = SUB_SIG_CODE, .code = 023, .parameter = 180, .level = 8765};

}  // namespace

TEST_F(SubSig, OpensTheSquelchForItsOwnSignalOnly) {
    const struct {
        SubSigConfig config;
        const char* sent;
        SubAudible kind;
        uint32_t own;
        uint32_t other;
    } cases[] = {
        {tone, "47: 0375 0000 0082\n51\n", SUB_AUDIBLE_TONE, 885, 1000},
        {code, "49: 0076 3813 0000 00B4 0000 0000\n53\n", SUB_AUDIBLE_CODE, 0x763813, 0x763814},
    };
    audioRoute_SelectReceive();
    for (const auto& test : cases) {
        SCOPED_TRACE(test.sent);
        dsp.Traffic();
        results.clear();
        subSig_DecoderConfigure(test.config);
        EXPECT_EQ(dsp.Traffic(), test.sent);
        subSig_DecoderStart();
        EXPECT_FALSE(subSig_SquelchOpen());
        Hear(test.kind, test.other);
        EXPECT_FALSE(subSig_SquelchOpen());
        Hear(test.kind, test.own);
        EXPECT_TRUE(subSig_SquelchOpen());
        Hear(SUB_AUDIBLE_NONE, 0);
        EXPECT_FALSE(subSig_SquelchOpen());
        subSig_DecoderStop();
        EXPECT_EQ(results, "apaa-");
        subSig_SuspendAll();
        EXPECT_TRUE(subSig_SquelchOpen());
        subSig_Resume(SUB_SIG_RESUME_ENCODER);
    }
}

TEST_F(SubSig, TheToneOfTheChannelBeforeOpensNothing) {
    audioRoute_SelectReceive();
    for (const SubSigConfig& config : {tone, code}) {  // the first one still runs
        subSig_DecoderConfigureFromChannel({.receive = config});
        subSig_DecoderStart();
    }
    Hear(SUB_AUDIBLE_NONE, 0);
    Hear(SUB_AUDIBLE_TONE, tone.tone);
    EXPECT_FALSE(subSig_SquelchOpen());
}

TEST_F(SubSig, ForcedResultsStandBeforeRealOnes) {
    const struct {
        SubSigForce force;
        const char* results;
        SubSigResult last;
    } cases[] = {
        {{}, "ap", SUB_SIG_PRESENT},
        {{.once = true, .onceValue = 1}, "pap", SUB_SIG_PRESENT},
        {{.always = true, .alwaysValue = 0}, "a", SUB_SIG_ABSENT},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.results);
        results.clear();
        subSig_DecoderConfigureFromChannel({.receive = tone, .force = test.force});
        subSig_DecoderStart();
        subSig_OnDetection(false);
        subSig_OnDetection(true);
        EXPECT_EQ(results, test.results);
        EXPECT_EQ(subSig_DecoderResult(), test.last);
    }
}

TEST_F(SubSig, SendsItsSignalUntilTheTurnOffIsThrough) {
    const struct {
        SubSigConfig config;
        const char* sent;
        const char* said;
    } cases[] = {
        {tone, "48: 0375 0000 0082 223D\n54: 4000\n52\n", "1:885 0:0 "},
        {code, "50: 0076 3813 0000 00B4 223D 0000\n54: 4000\n", "2:7747603 0:0 "},
    };
    static uint32_t ended;
    for (const auto& test : cases) {
        SCOPED_TRACE(test.sent);
        said.clear();
        ended = 0;
        subSig_EncoderConfigure(test.config);
        dsp.Traffic();
        dspCap_ActivateTransmit();
        EXPECT_EQ(dsp.Traffic(), test.sent);
        subSig_EncoderStart([](SubSigType, uint32_t value) { ended += value; });
        subSig_EncoderStop();
        subSig_EncoderStart([](SubSigType, uint32_t value) { ended += value; });
        sim_RunFor(200);
        EXPECT_EQ(ended, 0u);  // the new start has cancelled the end
        subSig_EncoderStop();
        sim_RunFor(200);
        EXPECT_EQ(ended, 1u);
        EXPECT_EQ(said, std::string(test.said) + test.said);
    }
    dspCap_ActivateReceive();
    EXPECT_TRUE(sim_StopOf(subSig_EncoderStop).stopped);
}
