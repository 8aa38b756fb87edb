// From a transmit key to the carrier and back, with PERS's own modules and the CP task.
#include "pers/talk/talkKeys.h"

#include <gtest/gtest.h>

#include <string>

#include "cp/task/stunKill.h"
#include "pers/calls/callSessions.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/userChannel.h"
#include "pers/core/normalMode.h"
#include "pers/core/persNotices.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/publicAddress.h"
#include "pers/talk/transmitting.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/profiles.h"
#include "sim/air/air.h"
#include "sim/board/rfBlock.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/images.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"
#include "sim/testing/wholeRadio.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint16_t FIRST_ENTRY = 1, OTHER_ENTRY = 2;
constexpr uint32_t CHANNEL_HZ = 440'100'000, OTHER_HZ = 440'200'000;
constexpr uint32_t SYNTHESIZER_STEP_HZ = 2;

// What the user hears of his keys: "use1" and "free1", the end of a key's use with its reason,
// "end1:2", and whose audio is sent, "talk1". With the carrier: "on" and "off".
std::string told;
void tell(const char* word, uint32_t key) { told += word + std::to_string(key) + " "; }

void onKeyState(const TransmitKeyState& notice) {
    tell(notice.state == 2 ? "use" : "free", notice.source);
}
void onRoute(const TalkRouteNotice& notice) { tell("talk", notice.source); }
void onEnd(const TalkKeyNotice& notice) {
    tell("end", notice.source);
    told.back() = ':';
    told += std::to_string(notice.value) + " ";
}
constexpr MsgRow notices[] = {
    on<TransmitKeyState::ID, onKeyState>,
    on<TalkRouteNotice::ID, onRoute>,
    on<TalkKeyNotice::ID, onEnd>,
};

bool handlePers(const TaskMessageBody& body) {
    constexpr uint16_t NOTICES = 0x2C00;
    osMsg_Dispatch<notices>(body);
    if ((body.id & 0xFC00) != NOTICES) sysman_OnNormalModeMessage(body);
    return true;
}

void watchCarrier() {
    static bool carrier;
    if (std::exchange(carrier, rfBlock_OnAir().keyed) == rfBlock_OnAir().keyed) return;
    told += carrier ? "on " : "off ";
}

void startPers() {
    pers_InitChannelFunctions();
    persAct_Reset();
    chanSel_Reset();
    chanLevel_Init();
    normalMode_InitLinkModules();
    callSess_Init();
    osMsg_SendEvent(TASK_ID_PERS, PERS_STARTUP_CHANNEL);
}

struct Talking : RunningBoard, RunningDsp {
    explicit Talking(const Personality& radio = pages_Default()) : RunningBoard(radio) {
        persStore_Load(false);
        images_ArmKilledState(stateFiles_Map(STATE_NOR));
        sim_StartTask(TASK_ID_BUSY_BEE);
        sim_StartTask(TASK_ID_PERS, handlePers);
        sim_StartTask(TASK_ID_CP);
        osMsg_SendEvent(TASK_ID_CP, CP_MSG_START_NORMAL);
        sim_RunFor(400);
        osMsg_PostCall(TASK_ID_PERS, startPers);
        sim_RunFor(400);
        rfBlock_SetListener(watchCarrier);
        told.clear();
    }
};

void key(uint32_t source, bool pressed) {
    pers_Post(TransmitKey{.pressed = pressed, .source = source});
}
void request(TransmitKeyKind keyKind, bool on, uint8_t unit = 0) {
    pers_Post(TransmitKey{.keyKind = keyKind, .pressed = on, .unit = unit});
}

void run(uint32_t ms) {
    if (ms != 0) sim_RunFor(ms);
}
void talk(uint32_t source, uint32_t ms, uint32_t afterMs = 400) {
    key(source, true);
    run(ms);
    key(source, false);
    run(afterMs);
}
void talkAnd(uint32_t ms, void (*event)()) {
    key(TALK_KEY_ACCESSORY, true);
    run(ms);
    event();
    sim_RunFor(300);
    key(TALK_KEY_ACCESSORY, false);
    sim_RunFor(400);
}
void choose(ChannelEntry entry) { pers_Post(ChannelRequest{.entry = entry}); }

void expectRest() {
    EXPECT_FALSE(rfBlock_OnAir().keyed);
    EXPECT_TRUE(rfBlock_OnAir().receives);
    EXPECT_FALSE(linkSlot_AnyBusy());
    EXPECT_FALSE(pers_ChanUserAnyActive());
}

// --- What ends a transmission, or keeps it from beginning

void abortAll() { osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL); }
void stun() { radioSvc_SetStunKillState(RADIO_STUNNED, STUNNED_ON_CHANNEL); }

const std::string speech = "use1 talk1 on talk3 free1 talk3 off ";

const struct {
    const char* name;
    void (*script)();
    std::string told;
} cases[] = {
    {"speech", [] { talk(TALK_KEY_ACCESSORY, 300); }, speech},
    {"released before the carrier", [] { talk(TALK_KEY_ACCESSORY, 1); }, speech},
    {"pressed again while the carrier ends",
     [] {
         talk(TALK_KEY_ACCESSORY, 300, 1);
         talk(TALK_KEY_ACCESSORY, 300);
     },
     speech + speech},
    {"ten messages at once",
     [] {
         for (int i = 0; i < 5; i++) talk(TALK_KEY_ACCESSORY, 0, 0);
         sim_RunFor(400);
     },
     "use1 talk1 talk3 free1 talk3 use1 talk1 talk3 free1 talk3 use1 talk1 talk3 free1 talk3 "
     "use1 talk1 talk3 free1 talk3 use1 talk1 talk3 free1 talk3 on off "},
    {"the supply fails", [] { talkAnd(300, abortAll); }, "use1 talk1 on end1:1 talk3 off free1 "},
    {"it fails before the carrier", [] { talkAnd(0, abortAll); },
     "use1 talk1 end1:1 talk3 on off free1 "},
    {"somebody else talks",
     [] {
         air_PutTestCarrier(CHANNEL_HZ, -600, 0);
         sim_RunFor(300);
         talk(TALK_KEY_ACCESSORY, 300);
         air_PutTestCarrier(0, 0, 0);
         sim_RunFor(300);
     },
     "use1 talk1 end1:2 talk3 free1 "},
    {"the channel changes",
     [] {
         choose(OTHER_ENTRY);
         talk(TALK_KEY_ACCESSORY, 300);
         EXPECT_NEAR(rfBlock_OnAir().receiveHz, OTHER_HZ, SYNTHESIZER_STEP_HZ);
     },
     speech},
    {"no other channel meanwhile",
     [] {
         talkAnd(300, [] { choose(FIRST_ENTRY); });
         EXPECT_NEAR(rfBlock_OnAir().receiveHz, OTHER_HZ, SYNTHESIZER_STEP_HZ);
     },
     speech},
    {"out of lock",
     [] {
         rfBlock_BreakLock(true);
         sim_RunFor(300);
         talk(TALK_KEY_ACCESSORY, 300);
         rfBlock_BreakLock(false);
         sim_RunFor(300);
     },
     "use1 talk1 end1:1 talk3 free1 "},
    {"too long", [] { talk(TALK_KEY_ACCESSORY, 12'000); },
     "use1 talk1 on talk3 end1:1 talk3 off free1 "},
    {"locked out", [] { talk(TALK_KEY_ACCESSORY, 300); }, "use1 end1:1 free1 "},
    {"in an emergency there is no lock-out",
     [] {
         osMsg_Call<linkSlot_BlockForEmergency>(TASK_ID_PERS, false);
         talk(TALK_KEY_ACCESSORY, 300);
         osMsg_PostCall(TASK_ID_PERS, linkSlot_UnblockForEmergency);
     },
     speech},
    {"the lock-out is over", [] { sim_RunFor(10'000), talk(TALK_KEY_ACCESSORY, 300); }, speech},
    {"stunned",
     [] {
         osMsg_PostCall(TASK_ID_PERS, stun);
         talk(TALK_KEY_ACCESSORY, 300);
     },
     "use1 talk1 end1:1 talk3 free1 "},
};

}  // namespace

TEST(TalkKeys, EndInReceiveWithAnAnswer) {
    Personality settings = pages_Default();
    settings.set(channel_busyLockout, 1, 0, 1);
    settings.set(profile_timeout, 1, 0, 1);
    settings.set(profile_timeoutSeconds, 1, 0, 11);
    settings.set(profile_lockoutSeconds, 1, 0, 5);
    Talking radio(settings);
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        test.script();
        EXPECT_EQ(std::exchange(told, {}), test.told);
        expectRest();
    }
}

TEST(TalkKeys, TheMostImportantOneHasTheMicrophone) {
    const struct {
        uint32_t source;
        bool pressed;
        const char* told;
    } steps[] = {
        {TALK_KEY_ACCESSORY, true, "use1 talk1 on "},
        {TALK_KEY_MICROPHONE, true, "talk0 "},
        {TALK_KEY_HEADSET, true, ""},
        {TALK_KEY_MICROPHONE, false, "talk1 "},
        {TALK_KEY_ACCESSORY, false, "talk2 "},
        {TALK_KEY_HEADSET, false, "talk3 free2 talk3 off "},
        {TALK_KEY_NONE, true, ""},
        {TALK_KEY_NONE, false, ""},
    };
    Talking radio;
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        key(step.source, step.pressed);
        sim_RunFor(100);
        EXPECT_EQ(std::exchange(told, {}), step.told);
    }
    expectRest();
}

TEST(TalkKeys, ObeyTheRulesOfTheirSettings) {
    struct Rule {
        const char* name;
        void (*before)();
        std::string told;  // of the accessory's key, then of the microphone's
        void (*after)();
    };
    const Rule rules[] = {
        {"barred", [] { request(TRANSMIT_KEYS_BARRED, true); },
         "use1 end1:1 free1 use0 talk0 on talk3 free0 talk3 off ",
         [] { request(TRANSMIT_KEYS_BARRED, false); }},
        {"on its hook", [] { request(TRANSMIT_KEYS_ON_HOOK, true); }, speech + "use0 end0:1 free0 ",
         [] { request(TRANSMIT_KEYS_ON_HOOK, false); }},
        {"an emergency on its channel",
         [] { osMsg_Call<linkSlot_BlockForEmergency>(TASK_ID_PERS, false); },
         "use1 end1:6 free1 use0 talk0 on talk3 free0 talk3 off ",
         [] { osMsg_PostCall(TASK_ID_PERS, linkSlot_UnblockForEmergency); }},
        {"kept for later", [] { request(TRANSMIT_KEYS_DEFERRED, true); }, "use1 free1 use0 free0 ",
         [] { request(TRANSMIT_KEYS_DEFERRED, false); }},
        {"afterwards", [] {}, speech + "use0 talk0 on talk3 free0 talk3 off ", [] {}},
    };
    Personality settings = pages_Default();
    settings.set(transmitKey_maybeBarred, 0, TALK_KEY_ACCESSORY, 1);
    settings.set(transmitKey_blockedInEmergency, 0, TALK_KEY_ACCESSORY, 1);
    settings.set(transmitKey_barredOnHook, 0, TALK_KEY_MICROPHONE, 1);
    Talking radio(settings);
    for (const Rule& rule : rules) {
        SCOPED_TRACE(rule.name);
        rule.before();
        talk(TALK_KEY_ACCESSORY, 100);
        talk(TALK_KEY_MICROPHONE, 100);
        EXPECT_EQ(std::exchange(told, {}), rule.told);
        rule.after();
        expectRest();
    }
}

TEST(TalkKeys, AreBarredOnAChannelThatHasNoUseForThem) {
    constexpr ParamField bars[] = {profile_barMicrophoneKey, profile_barAccessoryKey,
                                   profile_barHeadsetKey};
    for (const uint32_t barred : {TALK_KEY_MICROPHONE, TALK_KEY_ACCESSORY, TALK_KEY_HEADSET}) {
        Personality settings = pages_Default();
        settings.set(bars[barred], 1, 0, 1);
        EXPECT_TRUE(sim_WithNewRadio(settings, [=] {
            for (uint32_t source = 0; source < TALK_KEYS; source++) {
                key(source, true);
                sim_RunFor(300);
                EXPECT_EQ(rfBlock_OnAir().keyed, source != barred) << source;
                key(source, false);
                sim_RunFor(300);
            }
        }));
    }
}

// A short transmission goes out before the speech. This channel has no signalling for it, which the
// CP task says after a moment.
TEST(TalkKeys, SpeechWaitsForWhatGoesOutBeforeIt) {
    Personality settings = pages_Default();
    settings.set(profile_singleToneAllowed, 1, 0, 1);
    settings.set(profile_identityOfAccessory, 1, 0, 1);
    Talking radio(settings);
    for (const uint32_t ms : {1, 7, 10, 300}) {
        SCOPED_TRACE(ms);
        talk(TALK_KEY_ACCESSORY, ms);
        EXPECT_EQ(std::exchange(told, {}), speech);
        expectRest();
    }
}

TEST(TalkKeys, ReachALoudspeakerOutsideDuringPublicAddress) {
    Talking radio;
    osMsg_PostCall(TASK_ID_PERS, linkSlot_ToggleExclusive);
    key(TALK_KEY_ACCESSORY, true);
    key(TALK_KEY_MICROPHONE, true);
    key(TALK_KEY_ACCESSORY, false);
    sim_RunFor(100);
    osMsg_PostCall(TASK_ID_PERS, linkSlot_EndExclusiveIfIdle);  // a call comes
    sim_RunFor(100);
    EXPECT_TRUE(linkSlot_IsExclusive());
    key(TALK_KEY_MICROPHONE, false);
    sim_RunFor(100);
    EXPECT_FALSE(linkSlot_IsExclusive());
    EXPECT_EQ(std::exchange(told, {}), "talk1 talk0 talk3 ");
    talk(TALK_KEY_ACCESSORY, 300);
    EXPECT_EQ(told, speech);
    expectRest();
}
