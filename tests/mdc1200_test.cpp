// MDC1200 between whole radios: who talks, and a dispatcher who kills a radio and revives it.
#include <gtest/gtest.h>

#include "cp/signalling/mdc1200.h"
#include "cp/task/stunKill.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "sim/air/audioPage.h"
#include "sim/dsp/dspChip.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/portScript.h"
#include "sim/testing/simBoot.h"

namespace {

const ScriptStep ALL_TO_MDC = {{{"g040001"}, {"g040001"}, {"g040001"}}, 500, {}};
const std::string A_TALKS = "r2E607D1", B_TALKS = "r2E607D2", B_REVIVED = "r60110FF07D2";

// No radio sends these by itself.
auto dispatcherSends(uint16_t header, uint16_t unit) {
    return [=] { mdc_RequestBurst({MDC_WITH_HEADER, unit, header}); };
}
constexpr uint16_t KILL = 0x2B00, REVIVE = 0x2B0C;

constexpr uint16_t IDENTIFIED = 4;  // profile of the channel

auto isKilled(bool killed) {
    return [killed] { EXPECT_EQ(radioSvc_IsKilled(), killed); };
}

void obeys(Personality& pages) {
    pages.set(mdcProfile_killAllowed, 0, 0, 1);
    pages.set(mdcProfile_reviveAllowed, 0, 0, 1);
}

}  // namespace

TEST(Mdc1200, SaysWhoTalksBeforeEachOver) {
    sim_PlayScript({
        ALL_TO_MDC,
        {{{"panel talk on"}}, 1000, {"p07", A_TALKS, A_TALKS}},
        {{{"panel talk off"}}, 1000, {"p08"}},
        {{{}, {"panel talk on"}}, 1000, {B_TALKS, "p07", B_TALKS}},
        {{{}, {"panel talk off"}}, 1000, {"", "p08"}},
        {{{"f91"}}, 1000, {"p07", A_TALKS, A_TALKS}},  // a computer's talk key
        {{{"f90"}}, 1000, {"p08"}},
        // A burst that is cut short leaves sender and receivers as they were.
        {{{"panel talk on"}}, 120, {"p07"}},
        {{{[] { osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL); }, "panel talk off"}},
         1000,
         {"p02 p08"}},
        {{{}, {"panel talk on"}}, 1000, {B_TALKS, "p07", B_TALKS}},
        {{{}, {"panel talk off"}}, 1000, {"", "p08"}},
        {{{"panel talk on"}}, 1000, {"p07", A_TALKS, A_TALKS}},
    });
}

// A second identity would cover his first words.
TEST(Mdc1200, SaysOnceWhoTalksThoughHisKeyIsLetGoForAMomentMeanwhile) {
    constexpr uint32_t LEAD_MS = 500;
    sim_PlayScript(
        {
            ALL_TO_MDC,
            {{{"panel talk on"}}, 100, {"p07"}},
            {{{"panel talk off"}}, 100, {"p08"}},
            {{{"panel talk on"}}, 2000, {"p07", A_TALKS, A_TALKS}},
        },
        [](Personality& pages) { pages.set(mdcProfile_leadMs, 0, 0, LEAD_MS); });
}

TEST(Mdc1200, SaysWhoHasTalkedBehindEachOver) {
    sim_PlayScript(
        {
            ALL_TO_MDC,
            {{{"panel talk on"}}, 1000, {"p07"}},
            {{{"panel talk off"}}, 1000, {"p08", A_TALKS, A_TALKS}},
            {{{"f91"}}, 1000, {"p07"}},  // a computer's talk key
            {{{"f90"}}, 1000, {"p08", A_TALKS, A_TALKS}},
        },
        [](Personality& pages) {
            pages.set(profile_identityBeforeSpeech, IDENTIFIED, 0, 0);
            pages.set(profile_identityAfterSpeech, IDENTIFIED, 0, 1);
        });
}

TEST(Mdc1200, WithBusyLockoutWhoeverAnswersBehindTheLastIdentityIsHeard) {
    constexpr uint16_t MDC_CHANNEL = 11;
    sim_PlayScript(
        {
            ALL_TO_MDC,
            {{{"panel talk on"}}, 1000, {"p07", A_TALKS, A_TALKS}},
            {{{"panel talk off"}}, 220, {"p08", A_TALKS, A_TALKS}},  // and his carrier still stands
            {{{}, {"panel talk on"}}, 1000, {B_TALKS, "p07", B_TALKS}},
        },
        [](Personality& pages) {
            pages.set(channel_busyLockout, MDC_CHANNEL, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
            pages.set(profile_identityAfterSpeech, IDENTIFIED, 0, 1);
        });
}

TEST(Mdc1200, OnlyWhoHasTheChannelsToneIsShownWhereCallsNeedIt) {
    constexpr uint16_t MDC = 11, TONE = 1;
    const std::string call = "r60110FF07D1";
    const auto isStranger = [] { osMsg_Send(TASK_ID_CP, TransmitCtcss{.code = 1000}); };
    sim_PlayScript(
        {
            ALL_TO_MDC,
            {{{"panel talk on"}}, 1000, {"p07", A_TALKS, A_TALKS}},
            {{{"panel talk off"}}, 1000, {"p08"}},
            {{{}, {}, {isStranger, "panel talk on"}}, 1000, {"", "", "p07"}},
            {{{}, {}, {"panel talk off"}}, 1000, {"", "", "p08"}},
            {{{"f20"}}, 1000, {"p03", call, call}},
        },
        [](Personality& pages) {
            pages.set(toneSettings_callsNeedTone, IDENTIFIED, 0, 1);
            for (const ParamField kind : {channel_receiveToneKind, channel_transmitToneKind})
                pages.set(kind, MDC, 0, CHANNEL_RECEIVE_TONE_KIND_CTCSS_TONE);
            for (const ParamField tone : {channel_receiveTone, channel_transmitTone})
                pages.set(tone, MDC, 0, TONE);
        });
}

// Also behind an alert amid the over.
TEST(Mdc1200, AnAccessoryThatPlaysTheIdentityLeavesTheMicrophoneOnTheAir) {
    const auto speaks = [] { EXPECT_TRUE(dspChip_IsRouted(DSP_SINK_OF_MICROPHONE)); };
    sim_PlayScript(
        {
            ALL_TO_MDC,
            {{{"panel accessory in"}}, 500, {}},
            {{{"panel talk on"}}, 1000, {"p07", A_TALKS, A_TALKS}},
            {{{speaks, "panel key f3 down"}}, 300, {}},
            {{{"panel key f3 up"}}, 1000, {}},
            {{{speaks}}, 0, {}},
        },
        [](Personality& pages) { pages.set(profile_hearsOwnSignalling, IDENTIFIED, 0, 1); });
}

TEST(Mdc1200, KillsNoRadioWithTheDefaultPages) {
    sim_PlayScript({
        ALL_TO_MDC,
        {{{dispatcherSends(KILL, 2002)}}, 2000, {}},
        {{{}, {isKilled(false)}}, 0, {}},
    });
}

TEST(Mdc1200, KillsAndRevivesTheNamedRadio) {
    static std::string confirmations;
    const auto listen = [] {
        sim_OverhearPers([](const TaskMessageBody& body) {
            const auto* burst = sim_As<SignallingReceived>(body);
            if (!burst || burst->event.subClass != SIGNALLING_ANSWER) return;
            confirmations += reinterpret_cast<const char*>(burst->event.callerDigits);
            confirmations += burst->event.eventKind == SIGNALLING_KILL ? " killed " : " revived ";
        });
    };
    const auto hasBoth = [] { EXPECT_EQ(confirmations, "02002 killed 02002 revived "); };
    sim_PlayScript(
        {
            ALL_TO_MDC,
            {{{listen, dispatcherSends(KILL, 2002)}}, 2000, {"", "p17"}},
            {{{dispatcherSends(REVIVE, 2002)}, {isKilled(true)}, {isKilled(false)}},
             2000,
             {"", "p18"}},
            {{{hasBoth}, {isKilled(false)}}, 0, {}},
        },
        obeys);
}

// A revived radio confirms that, and restarts.
TEST(Mdc1200, ARevivedUserMayCallForHelpAtOnce) {
    const auto callsForHelp = [] {
        EXPECT_TRUE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
        sim_Note(1);
    };
    sim_Note(0);
    sim_PlayScript({ALL_TO_MDC,
                    {{{dispatcherSends(KILL, 2002)}}, 2000, {"", "p17"}},
                    {{{dispatcherSends(REVIVE, 2002)}}, 800, {"", "p18"}},
                    {{{}, {"f20"}}, 10'000, {B_REVIVED, "p03", B_REVIVED}},
                    {{{}, {callsForHelp}}, 0, {}}},
                   obeys);
    EXPECT_EQ(sim_Noted(), 1u);
}

TEST(Mdc1200, WhoIsAlarmedHearsTheMicrophoneBehindItAlsoOnAQuietChannel) {
    constexpr uint32_t CALLS_MS = 42'000;
    const std::string calls = "r60110FF07D1 r60110FF07D1 r60110FF07D1";
    const auto hears = [] { EXPECT_TRUE(audioPage_Text().ends_with("MHz\n")) << audioPage_Text(); };
    sim_PlayScript(
        {ALL_TO_MDC, {{{"f20"}}, CALLS_MS, {"p03", calls, calls}}, {{{}, {hears}}, 0, {}}},
        [](Personality& pages) { pages.set(profile_quietUntilCalled, IDENTIFIED, 0, 1); });
}

TEST(Mdc1200, TheCallLogOffersNoCallBackToWhoCalledForHelp) {
    const auto looks = [] {
        simPanel_Press("f4 right");
        EXPECT_EQ(simPanel_Text(), "Options / [Delete] / Back  Select");
    };
    const std::string call = "r60110FF07D1";
    sim_PlayScript({ALL_TO_MDC, {{{"f20"}}, 1000, {"p03", call, call}}, {{{}, {looks}}, 0, {}}});
}
