// Two radios in reach of each other, on each kind of channel and with any settings of an emergency.
// Both call for help at any moment of anything else. Afterwards they hear each other, call and
// write as they did before.
#include <optional>
#include <random>

#include "bluetooth/devices/btManager.h"
#include "cp/task/stunKill.h"
#include "pers/calls/serviceWords.h"
#include "pers/channel/channelUsers.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/scanMessages.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/links.h"
#include "settings/ports.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simController.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

constexpr uint32_t READY_MS = 12'000, TURN_MS = 20'000, PLAYS_MS = 60'000, CALM_MS = 110'000;
constexpr char INTENT[] = "emergency/v0/intent", TALK[] = "voice/v0/talk/intent";

struct Place {
    const char* name;
    const char* site;     // null: none
    SimSystem system;     // or ON_CHANNEL
    uint16_t channel;     // its record
    const char* address;  // of unit 1, for applications; null: an analog channel
    uint32_t firstUnit;   // as the site calls it
    const char* calls;    // as a controller types it
};
constexpr uint16_t SELECTIVE = 5;
constexpr SimSystem ON_CHANNEL = SimSystem{9};
constexpr Place places[] = {
    {"simplex", nullptr, ON_CHANNEL, 1, nullptr, 0, "d1123"},
    {"CTCSS", nullptr, ON_CHANNEL, 3, nullptr, 0, "d1123"},
    {"selective calls", nullptr, ON_CHANNEL, 5, nullptr, 0, "d012346-12345"},
    {"MDC1200", nullptr, ON_CHANNEL, 11, nullptr, 0, "d1123"},
    {"DMR direct", nullptr, ON_CHANNEL, 6, "dmr-unit:2001", 2001, "d72002"},
    {"DMR repeater", "repeater", ON_CHANNEL, 7, "dmr-unit:2001", 2001, "d912002"},
    {"MPT1327", "mpt", SIM_MPT, 0, "mpt-1343:40", 200, nullptr},
    {"tier III", "dmr", SIM_DMR, 0, "dmr-unit:2001", 2001, nullptr},
};

struct User {
    const Place& place;
    const SimSite* site;
    unsigned unit;  // 0, 1
    std::mt19937 random;
    SimApplication app{};
    std::optional<SimController> port{};

    uint32_t chance(uint32_t n) { return static_cast<uint32_t>(random() % n); }
    template <class Items>
    auto oneOf(const Items& items) {
        return items[random() % std::size(items)];
    }
    bool isTrunked() const { return place.system != ON_CHANNEL; }
    std::string addressOf(unsigned which) const {
        std::string address = place.address;
        address.back() = static_cast<char>(address.back() + which);
        return address;
    }

    void note(const std::string& what) {
        if (sim_Asked("DIARY", 0) == 0) return;
        std::string audio = panel_Do("audio").text;
        audio.pop_back();
        printf("%6u unit %u: %s   [%s] %s\n", static_cast<unsigned>(osClock_Milliseconds()),
               unit + 1, what.c_str(), simPanel_Text().c_str(), audio.c_str());
        fflush(stdout);
    }
    void panel(const std::string& command) {
        note(command);
        panel_Do(command.c_str());
    }
    void type(const std::string& line) {
        if (!site) return;
        note("site: " + line);
        site->type(line);
    }
    void asks(const std::string& command) {
        if (!port) return;
        note("port: " + command);
        port->send(command);
    }
    void disable(bool isDisabled) {
        if (isTrunked()) {
            return type((isDisabled ? "stun " : "revive ") +
                        std::to_string(place.firstUnit + unit));
        }
        if (isDisabled && chance(2)) {  // by tones, which don't reach a radio in an emergency
            const ServiceWord word = chance(2) ? SERVICE_WORD_KILL : SERVICE_WORD_STUN;
            note("word " + std::to_string(word));
            return osMsg_Call<persona_OnServiceWord>(TASK_ID_PERS, ChannelEntry{SELECTIVE}, word);
        }
        const StunKillState state = chance(3) == 0 ? RADIO_KILLED : RADIO_STUNNED;
        note(isDisabled ? "disabled" : "revived");
        osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, isDisabled ? state : RADIO_ENABLED);
    }
    void help(EmergencyRequestCode code) {
        note("asks for help, " + std::to_string(code));
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = code});
    }
    void scan(bool on) {
        if (isTrunked()) return;
        note(on ? "scans" : "scans no longer");
        pers_PostFor(
            REQUESTER_UI,
            ScanRequest{.list = 0, .operation = on ? SCAN_REQUEST_START : SCAN_REQUEST_END});
    }
    void choose(uint16_t channel) {
        if (isTrunked()) return;
        pers_PostFor(REQUESTER_UI, ChannelRequest{.entry = ChannelEntry{channel}});
    }
};

// --- What happens

constexpr void (*happenings[])(User& user) = {
    [](User& user) { user.help(static_cast<EmergencyRequestCode>(user.chance(5))); },
    [](User& user) { user.help(EMERGENCY_START); },
    [](User& user) { user.panel("key emergency down"); },
    [](User& user) { user.panel("key emergency up"); },
    [](User& user) { user.panel("line 33 1"); },
    [](User& user) { user.panel("line 33 0"); },
    [](User& user) { user.panel("tilt 0 0 256"); },
    [](User& user) { user.panel("tilt -256 0 0"); },
    [](User& user) { user.note("application: " + user.app.put(INTENT)); },
    [](User& user) { user.note("no more: " + user.app.del(INTENT)); },
    [](User& user) { user.help(EMERGENCY_CANCEL); },
    [](User& user) { user.panel("key talk down"); },
    [](User& user) { user.panel("key talk up"); },
    [](User& user) { user.panel("talk on"); },
    [](User& user) { user.panel("talk off"); },
    [](User& user) { user.panel("talk off"); },
    [](User& user) { user.app.put(TALK); },
    [](User& user) { user.app.del(TALK); },
    [](User& user) { user.scan(true); },
    [](User& user) { user.scan(false); },
    [](User& user) {
        constexpr const char* keys[] = {"left", "right", "down", "up", "f1", "f2", "f4", "3"};
        user.panel(std::string("key ") + user.oneOf(keys));
    },
    [](User& user) {
        constexpr const char* keys[] = {"left", "right", "right", "down", "talk"};
        user.panel(std::string("key ") + user.oneOf(keys));
    },
    [](User& user) {
        constexpr const char* commands[] = {"f20", "f22", "f91", "f90", "f90", "c", "c"};
        user.asks(user.oneOf(commands));
    },
    [](User& user) { user.asks(user.place.calls ? user.place.calls : ""); },
    [](User& user) { user.asks("s0F00002002Hello"); },
    [](User& user) { user.choose(user.oneOf(places).channel); },
    [](User& user) { user.choose(user.place.channel); },
    [](User& user) {
        if (!user.place.address) return;
        const std::string to = user.addressOf(1 - user.unit);
        user.note("dials " + user.app.dial(to.c_str(), 0, user.chance(3) == 0));
    },
    [](User& user) {
        if (!user.place.address) return;
        user.note("writes " + user.app.sendText(user.addressOf(1 - user.unit).c_str(), "Hello"));
    },
    [](User& user) { user.note("answers " + user.app.answer()); },
    [](User& user) { user.note("hangs up " + user.app.hangUp()); },
    [](User& user) { user.disable(user.chance(3) == 0); },
    [](User& user) { user.disable(false); },
    [](User& user) {
        constexpr const char* lines[] = {"level -140", "level -70", "level -70"};
        user.type(user.oneOf(lines));
    },
    [](User& user) {
        constexpr const char* lines[] = {"answer refuse", "answer queue",  "answer ignore",
                                         "answer accept", "answer accept", "clear"};
        if (user.isTrunked()) user.type(user.oneOf(lines));
    },
    [](User& user) {
        const char* const what = user.chance(2) ? " emergency" : "";
        if (user.isTrunked())
            user.type("call " + std::to_string(user.place.firstUnit + user.chance(2)) + what);
    },
    [](User& user) { user.panel(user.chance(2) ? "carrier 441.5 -70" : "carrier off"); },
    [](User& user) { user.panel(user.chance(3) ? "supply 7400" : "supply 6400"); },
    [](User& user) { user.panel(user.chance(3) ? "accessory out" : "accessory in"); },
    [](User& user) {
        constexpr const char* headset[] = {"near",      "away", "connect", "drop",
                                           "audio-off", "talk", "talk"};
        const std::string what = user.oneOf(headset);
        const std::string state = what != "talk" ? "" : user.chance(2) ? " on" : " off";
        user.panel("bt " + what + " Headset" + state);
    },
    [](User& user) { user.panel(user.chance(2) ? "gnss fix 47.5 8.25" : "gnss nofix"); },
};

void play(User& user) {
    constexpr uint32_t pausesMs[] = {1, 30, 300, 1000, 3000, 8000};
    for (const uint64_t end = osClock_Milliseconds() + PLAYS_MS; osClock_Milliseconds() < end;) {
        user.oneOf(happenings)(user);
        if (user.port) user.port->heard();
        if (const uint32_t ms = user.chance(user.oneOf(pausesMs))) sim_RunFor(ms);
    }
}

void connectHeadset(User& user) {
    user.panel("bt near Headset");
    osMsg_PostCall(TASK_ID_PERS, [] { (void)btMgr_StartPeerSearch(); });
    sim_RunFor(3000);
    if (const BtDeviceRecord* headset = bt_FreeAt(0))
        osMsg_Call<btMgr_ConnectPeer>(TASK_ID_PERS, headset->number);
    sim_RunFor(3000);
}

void calmDown(User& user) {
    for (int round = 0; round < 3; round++) {
        for (const char* line : {"level -70", "answer accept", "clear"}) {
            if (user.isTrunked() || line[0] == 'l') user.type(line);
        }
        for (const char* command : {"supply 7400", "accessory out", "carrier off", "key talk up",
                                    "talk off", "key emergency up", "line 33 0", "tilt -256 0 0",
                                    "bt talk Headset off", "bt away Headset"})
            user.panel(command);
        user.disable(false);
        user.app.del(TALK);
        sim_RunFor(3000);
        user.help(EMERGENCY_CANCEL);
        user.app.del(INTENT);
        user.app.hangUp();
        for (const char* command : {"f90", "c", "f80"}) user.asks(command);
        user.scan(false);
        sim_RunFor(2000);
        user.choose(user.place.channel);
        for (int i = 0; i < 12 && !simPanel_Text().ends_with("  Menu"); i++) {
            simPanel_Hold("left", i % 4 == 3 ? 1200 : 60);
            sim_RunFor(300);
        }
        sim_RunFor(10'000);
    }
}

// --- What they can do

std::string transmitter() {
    const std::string text = panel_Do("rf").text;
    const size_t at = text.find("transmitter");
    return text.substr(at, text.find(':', at) - at);
}

// What the user notices of it, in words.
std::string callAndWrite(User& user, uint64_t startMs) {
    const std::string next = user.place.address ? user.addressOf(1 - user.unit) : "";
    std::string noticed;
    if (!next.empty()) noticed += user.app.dial(next.c_str()).substr(0, 4);
    if (user.place.channel == 5) user.asks(user.unit == 0 ? "d012346-12345" : "d012345-12346");
    sim_RunUntil(startMs + 6000);
    user.panel("talk on");
    sim_RunUntil(startMs + 8000);
    if (!next.empty()) noticed += "; " + user.app.session();
    noticed += "; " + transmitter();
    user.panel("talk off");
    sim_RunUntil(startMs + 9000);
    user.app.hangUp();
    user.asks("c");
    sim_RunUntil(startMs + 13'000);
    if (user.port) user.port->heard();
    if (next.empty()) {
        user.asks(user.unit == 0 ? "s0F00002002Hello" : "s0F00002001Hello");
        sim_RunUntil(startMs + TURN_MS - 1000);
        const std::string heard = user.port->heard();
        return noticed + (heard.find("p1D1") != std::string::npos ? "; delivered" : "; " + heard);
    }
    const std::string place = user.app.sendText(next.c_str(), "Hello");
    sim_RunUntil(startMs + TURN_MS - 1000);
    return noticed + "; " + user.app.text(place);
}

std::string beCalled(User& user, uint64_t startMs) {
    sim_RunUntil(startMs + 3500);
    if (user.isTrunked()) user.app.answer();
    sim_RunUntil(startMs + 7500);
    std::string noticed = panel_Do("audio").text;
    if (user.place.address) noticed += "; " + user.app.session() + "; " + user.app.talker();
    sim_RunUntil(startMs + TURN_MS - 1000);
    return noticed;
}

std::string examine(User& user, uint64_t startMs) {
    EXPECT_LT(osClock_Milliseconds(), startMs);
    sim_RunUntil(startMs);
    std::string noticed;
    for (unsigned caller = 0; caller < 2; caller++) {
        const uint64_t turnMs = startMs + caller * TURN_MS;
        noticed += caller == user.unit ? callAndWrite(user, turnMs) : beCalled(user, turnMs);
        noticed += "\n";
        sim_RunUntil(turnMs + TURN_MS);
    }
    return noticed;
}

void expectCalm(User& user) {
    EXPECT_FALSE(pers_AreBothFlagsSet() || emerg_IsActive());
    EXPECT_FALSE(rfBlock_OnAir().keyed);
    if (!user.isTrunked()) {
        EXPECT_FALSE(pers_ChanUserAnyActive());
    }
}

// --- The settings

void program(Personality& pages, const Place& place, std::mt19937 random) {
    const auto set = [&](ParamField field, uint32_t choices, uint32_t record = 0) {
        pages.set(field, record, 0, static_cast<uint32_t>(random() % choices));
    };
    for (const ParamField field :
         {emergency_highPower, emergency_sendsIdentity, emergency_sendsTones, emergency_sidetone,
          emergency_quiet, emergency_silentSidetone, emergency_silentQuiet, emergency_restarts,
          emergency_silentRestarts, emergency_sendsBurst, emergency_endsAfterTalk,
          emergency_mayChangeChannel, emergency_loudBeforeListening, emergency_ownChannel}) {
        set(field, 2);
    }
    pages.set(emergency_channel, 0, 0, places[random() % 6].channel);
    set(emergency_calls, 3);
    set(emergency_cycles, 3);
    set(emergency_callPauseMs, 4000);
    set(emergency_openMicrophoneSeconds, 5);
    set(emergency_listenSeconds, 5);
    pages.set(emergency_startToneHz, 0, 0, 10'000);
    pages.set(emergency_startToneMs, 0, 0, 200);
    for (const uint16_t record : {0, 1}) {
        pages.set(manDown_feature, record, 0, MAN_DOWN_FEATURE_ON);
        pages.set(manDown_action, record, 0, record == 0 ? random() % 2 : 0);
        pages.set(manDown_lyingSeconds, record, 0, 2);
        pages.set(manDown_lyingWarnSeconds, record, 0, 2);
    }
    pages.set(ports_leadIn, 0, 0, 60);  // for CTCSS, too
    const bool tellsWhere = random() % 3 == 0;
    for (uint32_t profile = 0; tellsWhere && profile < 6; profile++) {
        const bool isDmr = profile == SIM_DMR_PROFILE;
        pages.set(profile_locationChannel, profile, 0, isDmr ? 6 : 1);
        pages.set(profile_locationParameter, profile, 0, 1);
        pages.set(profile_reportTriggers, profile, 0, 0);
    }
    pages.set(reportTriggers_emergency, 0, 0, 1);
    if (place.system == ON_CHANNEL) {
        pages.set(powerUp_channel, 0, 0, place.channel);
        return;
    }
    const uint32_t system = place.system;
    set(trunkEmergency_repeats, 2, system);
    set(trunkEmergency_repeatCount, 4, system);
    set(trunkEmergency_talkSeconds, 4, system);
    set(trunkEmergency_listenSeconds, 4, system);
    set(trunkEmergency_quiet, 2, system);
    set(trunkEmergency_listensLater, 2, system);
    set(numbering_emergencyStatus, 3, system);
    set(numbering_emergencyToCurrent, 2, system);
    set(numbering_interruptsForEmergency, 2, system);
    set(numbering_otherKey, 2, system);
}

void playAt(const Place& place, uint32_t seed) {
    std::optional<SimSite> site;
    if (place.site) site.emplace(place.site);
    std::vector<FleetRadio> radios;
    for (unsigned unit = 0; unit < 2; unit++) {
        const auto run = [&, unit] {
            sim_StartRadio();
            std::seed_seq seeds{seed, unit};
            User user{place, site ? &*site : nullptr, unit, std::mt19937(seeds)};
            if (!user.isTrunked()) user.port.emplace();
            const std::string before = examine(user, READY_MS);
            user.note(before);
            if (user.chance(2)) connectHeadset(user);
            play(user);
            const uint64_t calmMs = READY_MS + 2 * TURN_MS + PLAYS_MS + 20'000;
            sim_RunUntil(calmMs);
            calmDown(user);
            sim_RunUntil(calmMs + CALM_MS);
            expectCalm(user);
            EXPECT_EQ(examine(user, calmMs + CALM_MS + 1000), before)
                << place.name << ", unit " << unit + 1;
        };
        const auto change = [&](Personality& pages) {
            if (place.system != ON_CHANNEL) sim_PutIntoSystem(pages, place.system);
            program(pages, place, std::mt19937(seed));
        };
        radios.push_back({run, change});
    }
    sim_Fleet(radios, seed);
}

}  // namespace

TEST(HelpAfterwards, BothRadiosWorkAsBefore) {
    sim_PlaySeeds(std::size(places),
                  [](uint32_t seed) { playAt(places[seed % std::size(places)], seed); });
}
