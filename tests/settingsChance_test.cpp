// Radios with settings that nobody has thought of, on any two kinds of channel. Their users and
// controllers begin and break off whatever they can. Afterwards all is quiet, everybody knows what
// became of his texts, and they hear, call and write as they did before.
#include <iterator>
#include <set>
#include <sstream>
#include <utility>

#include "cp/task/cpMessages.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/receivedCall.h"
#include "pers/calls/signallingTx.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/scanControl.h"
#include "pers/interface/functionMessages.h"
#include "pers/talk/transmitting.h"
#include "settings/dmrChannels.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/anySettings.h"
#include "sim/testing/controllerUser.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/simSite.h"

namespace {

constexpr unsigned UNITS = 3;
constexpr uint32_t READY_MS = 6000, PLAYS_MS = 60'000, CALM_MS = 180'000, TURN_MS = 8000;

// --- The settings

constexpr const char* tables[] = {
    "profile",       "profile",      "profile",    "profile",     "profile",    "channel",
    "scanList",      "scanList",     "dmrProfile", "dmrProfile",  "callTiming", "callSettings",
    "selectiveCall", "toneSettings", "mdcProfile", "transmitKey", "privacy",    "dtmf",
};
// What the test itself needs, what must fit other settings, and what would end a radio's work.
constexpr std::string_view kept =
    " receiveHz transmitHz bandwidth invertRaster hidden squelchPreset power profile"
    " signalling kind busyDetection transmitToneKind receiveToneKind key ownUnit nameList"
    " emergency editable number regionSize listId timeout timeoutSeconds lockoutSeconds"
    " blockedInEmergency barredOnHook maybeBarred barMicrophoneKey barAccessoryKey on"
    " keyPlace voiceHeaders wakeCount wakeEvery portA portB portIdA portIdB answerWait"
    " shownFor ";

// --- The radios

struct Place {
    uint16_t channel;    // its record
    const char* choice;  // these are commands of a controller
    const char* call;    // `?` stands for the last digit of who is called, `!` of who calls
};
constexpr uint16_t MDC1200 = 11;
constexpr Place places[] = {
    {SIMPLEX, "g010001", "d1123"},           {REPEATER, "g010002", "d1123"},
    {WITH_CTCSS, "g010003", "d1123"},        {SELECTIVE, "g010005", "d01234?-1234!"},
    {SELECTIVE, "g010005", "d01234?-1234!"}, {MDC1200, "g040001", "d1123"},
    {SIM_DMR_DIRECT, "g020001", "d7200?"},   {SIM_DMR_DIRECT, "g020001", "d7200?"},
    {SIM_DMR_REPEATER, "g020002", "d7200?"}, {SIM_DMR_REPEATER, "g020002", "d7200?"},
};

// What has become of the texts; all radios write into it.
struct Texts {
    uint32_t count;
    struct {
        uint8_t to, delivered, received;
    } each[500];
};

struct User : ControllerUser {
    User(uint32_t seed, unsigned number, const Place& place, Texts& all)
        : ControllerUser(seed, number), home(place), encrypts(seed % 2 != 0), texts(all) {}

    const Place& home;
    bool encrypts;  // its speech, though it may try the other way meanwhile
    Texts& texts;
    int32_t awaited = -1;  // the text whose fate it hasn't heard yet
    uint32_t outcome = 0;  // of the latest one

    unsigned anybody() { return 1 + upTo(UNITS - 1); }
    void calls(const Place& place, unsigned to) {
        std::string command = place.call;
        const unsigned shift = place.channel == SELECTIVE ? 4 : 0;
        for (char& letter : command) {
            if (letter == '?') letter = static_cast<char>('0' + shift + to);
            if (letter == '!') letter = static_cast<char>('0' + shift + unit);
        }
        asks(command);
    }
    void presses(const std::string& key) {
        does("key " + key + " down");
        sim_RunFor(60 + upTo(200));
        does("key " + key + " up");
    }
    void switches(RadioFunction function, bool on) {
        note("function " + std::to_string(function) + (on ? " on" : " off"));
        const FunctionRequest request{.function = function,
                                      .action = on ? FUNCTION_ON : FUNCTION_OFF};
        pers_PostFor(REQUESTER_UI, request);
    }
    void hangs(bool on) {
        note(on ? "hangs the microphone up" : "takes the microphone");
        pers_Post(TransmitKey{.keyKind = TRANSMIT_KEYS_ON_HOOK, .pressed = on});
    }

    void writes(uint16_t channel, unsigned to) {
        if (awaited >= 0 || texts.count == std::size(texts.each)) return;
        awaited = static_cast<int32_t>(__atomic_fetch_add(&texts.count, 1, __ATOMIC_RELAXED));
        texts.each[awaited].to = static_cast<uint8_t>(to);
        note("writes text " + std::to_string(awaited) + " to " + std::to_string(to) + " on " +
             std::to_string(channel));
        simDmr_SendText(ChannelEntry{channel}, 2000 + to, "T" + std::to_string(awaited));
    }
    void watchesTexts() {
        sim_OverhearPers([this](const TaskMessageBody& body) {
            if (const auto* arrived = sim_As<TextReceived>(body)) {
                const std::string text(arrived->text.text, arrived->text.length);
                if (text[0] != 'T') return;
                auto& known = texts.each[std::stoul(text.substr(1))];
                EXPECT_EQ(known.to, unit) << text << " has gone astray";
                known.received++;
            }
            const auto* result = sim_As<TextResult>(body);
            if (!result || result->noticeKind != TEXT_WAS_TO_BE_SENT) return;
            outcome = result->outcome;
            if (outcome == TEXT_ACCEPTED || awaited < 0) return;
            note("text " + std::to_string(awaited) + " has outcome " + std::to_string(outcome));
            texts.each[awaited].delivered = outcome == TEXT_DELIVERED;
            awaited = -1;
        });
    }
};

uint32_t nowMs() { return static_cast<uint32_t>(osClock_Milliseconds()); }
// The DSP keys for the bursts of DMR.
bool transmits() { return rfBlock_OnAir().keyed || pers_IsChannelActivityOn(); }

// --- What they can do

constexpr struct {
    const char* name;
    void (*act)(User& user, unsigned to);
    bool othersScan = false;
} turns[] = {
    {"talks", [](User& user, unsigned) { user.does("talk on"); }},
    {"calls",
     [](User& user, unsigned to) {
         user.calls(user.home, to);
         sim_RunFor(2000);
         user.does("talk on");
     }},
    {"writes",
     [](User& user, unsigned to) { user.asks("s0F0000200" + std::to_string(to) + "Hey"); }},
    {"alerts", [](User& user, unsigned to) { user.asks("d91200" + std::to_string(to)); }},
    {"reports", [](User& user, unsigned to) { user.asks("d98200" + std::to_string(to) + "01"); }},
    {"writes a text",
     [](User& user, unsigned to) {
         simDmr_SendText(ChannelEntry{user.home.channel}, 2000 + to, "Hello");
     }},
    {"talks to those who scan",
     [](User& user, unsigned) {
         sim_RunFor(1500);
         user.does("talk on");
     },
     true},
};
constexpr uint32_t CALMS_DOWN_AT_MS = READY_MS + std::size(turns) * UNITS * TURN_MS + PLAYS_MS;

// In any order, and without those of a busy channel: that may be anybody's.
std::string reports(const std::string& heard) {
    std::istringstream frames(heard);
    std::set<std::string> each{std::istream_iterator<std::string>(frames), {}};
    std::string all;
    for (const std::string& frame : each) {
        if (frame != "p05" && frame != "p06") all += frame + " ";
    }
    return all;
}

// A scan that looks at another channel leaves a gap, and an alert may begin or end at any moment:
// the display has what it is about. Beside it the loudspeaker is open for a moment.
std::string heardUntil(uint32_t ms) {
    const std::string silence = "speaker closed\n";
    std::string heard = silence, last = silence;
    while (heard == silence && nowMs() < ms) {
        const std::string audio = audioPage_Text();
        const bool lasts = audio == std::exchange(last, audio);
        if (lasts && audio.find("an alert") == std::string::npos) heard = audio;
        sim_RunFor(40);
    }
    sim_RunUntil(ms);
    return heard;
}

// The last try to deliver a status or an alert ends at a moment of its own.
std::string shownAfterTries() {
    constexpr int LONGEST_WAIT = 20;
    const auto isTrying = [] {
        const std::string shown = simPanel_Text();
        return shown.starts_with("Sending a status") || shown.starts_with("Alerting");
    };
    for (int i = 0; i < LONGEST_WAIT && isTrying(); i++) sim_RunFor(100);
    return simPanel_Text();
}

// What the user and his controller notice of it.
std::string examine(User& user, uint32_t startMs) {
    EXPECT_LT(nowMs(), startMs);
    user.outcome = 0;
    std::string noticed;
    for (const auto& turn : turns) {
        for (unsigned caller = 1; caller <= UNITS; caller++) {
            sim_RunUntil(startMs);
            user.port.heard();
            const bool isCaller = caller == user.unit;
            if (isCaller) turn.act(user, caller % UNITS + 1);
            if (!isCaller && turn.othersScan) user.scans(true);
            sim_RunUntil(startMs + 4000);
            noticed += std::to_string(caller) + " " + turn.name + ": " + heardUntil(startMs + 4500);
            if (!turn.othersScan)
                noticed += shownAfterTries() + "; ";  // else who calls may be lost
            user.does("talk off");
            sim_RunUntil(startMs + TURN_MS - 1500);
            const std::string heard = reports(user.port.heard());
            if (!turn.othersScan) noticed += heard + std::to_string(user.outcome) + "\n";
            user.outcome = 0;
            if (persScan_IsActive()) user.scans(false);
            user.port.ask("c", 500);
            if (!simPanel_Text().ends_with("Zones  Menu")) user.presses("left");
            startMs += TURN_MS;
        }
    }
    sim_RunUntil(startMs);
    return noticed;
}

// --- What happens

const Place& anyPlace(User& user) { return places[user.upTo(std::size(places) - 1)]; }

constexpr void (*happenings[])(User& user) = {
    [](User& user) { user.does("talk on"); },
    [](User& user) { user.does("talk on"); },
    [](User& user) { user.does("talk off"); },
    [](User& user) { user.does("talk off"); },
    [](User& user) { user.does("talk off"); },
    [](User& user) { user.asks("f91"); },
    [](User& user) { user.asks("f90"); },
    [](User& user) { user.asks("f90"); },
    [](User& user) { user.calls(user.home, user.anybody()); },
    [](User& user) { user.calls(user.home, user.anybody()); },
    [](User& user) { user.calls(anyPlace(user), user.anybody()); },
    [](User& user) { user.asks("d8102"); },
    [](User& user) { user.asks("d91" + user.oneOf(UNITS)); },
    [](User& user) { user.asks("d92" + user.oneOf(UNITS)); },
    [](User& user) { user.asks("d95" + user.oneOf(UNITS) + "1"); },
    [](User& user) { user.asks("d98" + user.oneOf(UNITS) + "01"); },
    [](User& user) { user.asks("s0F0000" + user.oneOf(UNITS) + "Hey"); },
    [](User& user) { user.writes(user.home.channel, user.anybody()); },
    [](User& user) { user.writes(user.home.channel, user.anybody()); },
    [](User& user) { user.writes(anyPlace(user).channel, user.anybody()); },
    [](User& user) { user.asks("c"); },
    [](User& user) { user.asks("c"); },
    [](User& user) { user.asks(user.upTo(2) == 0 ? "f20" : "f22"); },
    [](User& user) { user.asks(user.upTo(1) ? "f81" : "f80"); },
    [](User& user) { user.presses("left"); },
    [](User& user) { user.presses("right"); },
    [](User& user) { user.does(user.upTo(1) ? "carrier 441.5 -70" : "carrier off"); },
    [](User& user) { user.does(user.upTo(1) ? "carrier 440.1 -70" : "carrier off"); },
    [](User& user) { user.scans(user.upTo(1)); },
    [](User& user) { user.scans(true); },
    [](User&) { osMsg_Call<persScan_Command>(TASK_ID_PERS, REQUESTER_UI); },
    [](User& user) { user.switches(FUNCTION_TALK_AROUND, user.upTo(1)); },
    [](User& user) { user.switches(FUNCTION_MONITOR_HELD, user.upTo(1)); },
    [](User& user) { user.switches(FUNCTION_PRIVACY, user.upTo(1)); },
    [](User& user) { user.hangs(user.upTo(1)); },
    [](User& user) { user.asks(user.home.choice); },
    [](User& user) { user.asks(anyPlace(user).choice); },
};

void play(User& user) {
    while (nowMs() < CALMS_DOWN_AT_MS) {
        happenings[user.chance() % std::size(happenings)](user);
        sim_RunFor(10 * user.upTo(user.upTo(2) == 0 ? 500 : 30));
        user.port.heard();
    }
}

// From another channel, so that it keeps nothing that was chosen there.
void goHome(User& user) {
    user.port.ask("g030001", 1000);
    user.port.ask(user.home.choice, 1000);
}

void calmDown(User& user) {
    user.does("talk off");
    user.does("carrier off");
    for (const char* command : {"f90", "f22", "f80", "c"}) user.port.ask(command, 500);
    user.switches(FUNCTION_TALK_AROUND, false);
    user.switches(FUNCTION_MONITOR_HELD, false);
    user.switches(FUNCTION_PRIVACY, user.encrypts);
    user.hangs(false);
    sim_RunFor(70'000);  // a minute after a call has rung, what has waited for its end goes out
    user.port.ask("c", 500);
    user.port.ask("c", 500);
    user.scans(false);
    sim_RunFor(1000);
    goHome(user);
    sim_RunFor(61'000);  // a call for help comes back a minute after its channel was left
    for (int i = 0; i < 12 && !simPanel_Text().ends_with("Zones  Menu"); i++) user.presses("left");
}

void expectRest(User& user) {
    const std::string shown = simPanel_Text();
    EXPECT_FALSE(transmits()) << "it transmits; " << shown;
    EXPECT_FALSE(pers_ChanUserAnyActive()) << "somebody still wants to transmit; " << shown;
    EXPECT_FALSE(rxCall_IsInCall()) << "a call rings; " << shown;
    EXPECT_FALSE(callFlag_IsActive()) << "a call goes on; " << shown;
    EXPECT_FALSE(sigTx_IsBusy()) << "a selective call is being sent; " << shown;
    EXPECT_EQ(int{pers_CurrentServiceKind()}, SERVICE_NONE) << "a service goes on; " << shown;
    EXPECT_EQ(user.awaited, -1) << "it was never told what became of its text; " << shown;
    EXPECT_FALSE(persScan_IsActive()) << "it scans; " << shown;
}

}  // namespace

TEST(SettingsChance, AllWorkAsBefore) {
    sim_PlaySeeds(2, [](uint32_t seed) {
        std::mt19937 chance(seed);
        const Place& first = places[chance() % std::size(places)];
        const Place& second = places[chance() % std::size(places)];
        const auto program = [&](Personality& pages) {
            scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, first.channel, second.channel, REGION_A});
            for (uint32_t profile = 0; profile < pages.records.at(table_profile).size();
                 profile++) {
                pages.set(profile_timeoutSeconds, profile, 0, 20);
                pages.set(profile_lockoutSeconds, profile, 0, 2);
            }
            pages.set(scanList_editable, LIST_WATCH, 0, 0);
            simDmr_PutKey(pages, 7);
            pages.set(privacy_on, SIM_DMR_SETTINGS, 0, 1);
            pages.set(privacy_hearsClear, SIM_DMR_SETTINGS, 0, 1);
            return sim_ChangeSettings(pages, {tables, kept, 12}, chance);
        };
        Personality described = pages_Default();
        SCOPED_TRACE(program(described));

        const FleetMemory<Texts> memory;
        Texts& texts = *memory.records;
        const SimSite repeater("repeater");
        std::vector<FleetRadio> radios;
        for (unsigned unit = 1; unit <= UNITS; unit++) {
            const Place& home = unit == UNITS ? second : first;
            const auto run = [&, unit] {
                sim_StartRadio();
                User user(seed, unit, home, texts);
                user.watchesTexts();
                EXPECT_TRUE(simDmr_ImportKeys());
                user.switches(FUNCTION_PRIVACY, user.encrypts);
                goHome(user);
                const std::string before = examine(user, READY_MS);
                play(user);
                calmDown(user);
                sim_RunUntil(CALMS_DOWN_AT_MS + CALM_MS);
                expectRest(user);
                EXPECT_EQ(examine(user, CALMS_DOWN_AT_MS + CALM_MS + 1000), before)
                    << "unit " << unit;
            };
            radios.push_back({run, [&program, &home](Personality& pages) {
                                  program(pages);
                                  pages.set(powerUp_channel, 0, 0, home.channel);
                              }});
        }
        const std::string air = sim_Fleet(radios, seed);
        for (uint32_t i = 0; i < texts.count; i++) {
            if (!texts.each[i].delivered) continue;
            EXPECT_NE(texts.each[i].received, 0) << "text " << i << " counts as delivered" << air;
        }
    });
}
