// One radio in whose emergencies anything happens, on any channel and at both sites. Whether there
// is one, the display, applications, the emergency button and "do not disturb" soon say the same.
// Afterwards man-down watches over its user as before.
#include <optional>
#include <random>

#include "api.pb.h"
#include "cp/task/stunKill.h"
#include "pers/calls/serviceWords.h"
#include "pers/core/everyMode.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/lines/inputFunctions.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/powerUp.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/calls/svcMode.h"
#include "trunking/reports/bearerSignal.h"
#include "ui/engine/uiState.h"

namespace {

constexpr uint32_t BEGIN_MS = 5000, END_MS = 180'000, LOOK_MS = 250, AGREE_MS = 12'000;

struct Place {
    const char* name;
    const char* site;  // null: none
    SimSystem system;
    uint16_t channel;  // its record; 0: in the system
    const char* self;  // as the site calls it
};
constexpr Place places[] = {
    {"simplex", nullptr, SIM_DMR, 1, ""},  {"selective calls", nullptr, SIM_DMR, 5, ""},
    {"MDC1200", nullptr, SIM_DMR, 11, ""}, {"DMR direct", nullptr, SIM_DMR, 6, ""},
    {"MPT1327", "mpt", SIM_MPT, 0, "200"}, {"tier III", "dmr", SIM_DMR, 0, "2001"},
};
constexpr uint16_t channels[] = {1, 5, 11, 6};

struct User {
    const Place& place;
    const SimSite* site;
    std::mt19937 random;
    SimApplication app{};
    std::string diary{};
    bool talks = false;
    uint64_t agreedMs = 0;

    uint32_t chance(size_t n) { return static_cast<uint32_t>(random() % n); }
    template <class Items>
    auto oneOf(const Items& items) {
        return items[random() % std::size(items)];
    }
    bool isTrunked() const { return place.channel == 0; }
    void note(const std::string& what) {
        diary += std::to_string(osClock_Milliseconds()) + " " + what + "\n";
        fleetUser_Note(1, what);
    }
    void panel(const char* command) {
        note(command);
        panel_Do(command);
    }
    void type(const std::string& line) {
        if (!site) return;
        note("site: " + line);
        site->type(line);
    }
    void order(const char* what, const char* how = "") {
        type(what + (" " + std::string(place.self)) + how);
    }
    void help(EmergencyRequestCode code) {
        note("asks for help, " + std::to_string(code));
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = code});
    }

    // In words, what contradicts whether there is an emergency.
    std::string contradictions() {
        const bool runs = sysman_IsInEmergency();
        const EmergencyRequestCode wanted = sysman_EmergencyWanted();
        const bool isSilent = wanted == EMERGENCY_SILENT || wanted == EMERGENCY_START_SILENT;
        std::string found;
        if (runs != (uiState_Emergency() != UI_EMERGENCY_NONE)) found += "display ";
        if (runs && isSilent != (uiState_Emergency() == UI_EMERGENCY_SILENT)) found += "silence ";
        if (runs != sim_Decoded<api_EmergencyStatus>(app.get("emergency/v0")).active)
            found += "application ";
        if (runs != inFn_HoldIsActive()) found += "button ";
        if (!runs && isTrunked() && svcFlag_IsAnySet()) found += "undisturbed ";
        if (!runs && !talks && rfBlock_OnAir().keyed) found += "transmitter ";
        return found;
    }
    void wait(uint32_t ms) {
        for (const uint64_t end = osClock_Milliseconds() + ms; osClock_Milliseconds() < end;) {
            sim_RunFor(LOOK_MS);
            // Without a site nobody can be told that it is over.
            const bool isCutOff = isTrunked() && sigRec_HasNoService();
            const std::string found = isCutOff ? "" : contradictions();
            if (found.empty()) agreedMs = osClock_Milliseconds();
            if (osClock_Milliseconds() - agreedMs < AGREE_MS) continue;
            ADD_FAILURE() << found << "since " << agreedMs << ": " << simPanel_Text();
            return;
        }
    }
};

constexpr void (*happenings[])(User& user) = {
    [](User& user) { user.help(static_cast<EmergencyRequestCode>(user.chance(5))); },
    [](User& user) { user.help(static_cast<EmergencyRequestCode>(user.chance(5))); },
    [](User& user) { user.help(EMERGENCY_CANCEL); },
    [](User& user) {
        user.panel("key emergency down");
        user.wait(1300);
        user.panel("key emergency up");
    },
    [](User& user) { user.panel("line 33 1"); },
    [](User& user) { user.panel("line 33 0"); },
    [](User& user) { user.panel("tilt 0 0 256"); },
    [](User& user) { user.panel("tilt -256 0 0"); },
    [](User& user) { user.note("application: " + user.app.put("emergency/v0/intent")); },
    [](User& user) { user.note("no more: " + user.app.del("emergency/v0/intent")); },
    [](User& user) {
        user.talks = true;
        user.panel("key talk down");
        user.wait(user.chance(4000));
        user.panel("key talk up");
        user.talks = false;
    },
    [](User& user) {
        constexpr const char* keys[] = {"f2", "left", "right", "down", "up", "f1", "f4"};
        const char* const key = user.oneOf(keys);
        user.note(std::string("presses ") + key);
        simPanel_Press(key);
    },
    [](User& user) {
        if (user.isTrunked()) return;
        user.note("chooses a channel");
        pers_PostFor(REQUESTER_UI,
                     ChannelRequest{.entry = ChannelEntry{user.oneOf(channels)}, .viaScan = true});
    },
    [](User& user) {
        if (user.isTrunked()) return;
        const bool begins = user.chance(2) != 0;
        user.note(begins ? "scans" : "scans no longer");
        pers_PostFor(
            REQUESTER_UI,
            ScanRequest{.list = 0, .operation = begins ? SCAN_REQUEST_START : SCAN_REQUEST_END});
    },
    [](User& user) {
        if (user.isTrunked()) return user.order("stun");
        user.note("is stunned for a moment");
        osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_STUNNED);
        user.wait(user.chance(3000));
        osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_ENABLED);
    },
    [](User& user) { user.order("revive"); },
    [](User& user) { user.order("call", user.chance(2) ? " emergency" : ""); },
    [](User& user) {
        constexpr const char* lines[] = {"level -140",    "level -70",     "level -70",
                                         "answer refuse", "answer ignore", "answer accept",
                                         "answer accept", "clear",         "clear"};
        user.type(user.oneOf(lines));
    },
    [](User& user) { user.panel(user.chance(2) ? "carrier 441.5 -70" : "carrier off"); },
};

void program(Personality& pages, const Place& place, std::mt19937 random) {
    const auto set = [&](ParamField field, uint32_t choices, uint32_t record = 0) {
        pages.set(field, record, 0, static_cast<uint32_t>(random() % choices));
    };
    for (const ParamField field :
         {emergency_sendsIdentity, emergency_restarts, emergency_silentRestarts,
          emergency_endsAfterTalk, emergency_mayChangeChannel, emergency_ownChannel})
        set(field, 2);
    pages.set(emergency_channel, 0, 0, channels[random() % std::size(channels)]);
    set(emergency_calls, 3);
    set(emergency_callPauseMs, 4000);
    set(emergency_listenSeconds, 5);
    for (const uint16_t record : {0, 1}) {
        pages.set(manDown_feature, record, 0, MAN_DOWN_FEATURE_ON);
        pages.set(manDown_action, record, 0, random() % 2);
        pages.set(manDown_lyingSeconds, record, 0, 3);
        pages.set(manDown_lyingWarnSeconds, record, 0, 2);
    }
    if (place.channel != 0) return pages.set(powerUp_channel, 0, 0, place.channel);
    sim_PutIntoSystem(pages, place.system);
    for (const ParamField field :
         {trunkEmergency_repeats, trunkEmergency_listensLater, numbering_otherKey})
        set(field, 2, place.system);
    pages.set(numbering_emergencyToCurrent, place.system, 0, 0);  // he may have chosen a unit
    set(trunkEmergency_repeatCount, 4, place.system);
    set(trunkEmergency_talkSeconds, 4, place.system);
    set(trunkEmergency_listenSeconds, 4, place.system);
    set(numbering_emergencyStatus, 3, place.system);
}

void calmDown(User& user) {
    for (const char* line : {"level -70", "answer accept", "clear"}) user.type(line);
    for (const char* command : {"line 33 0", "tilt -256 0 0", "carrier off"}) user.panel(command);
    for (int i = 0; i < 2; i++) {
        user.wait(5000);
        user.order("revive");
        user.help(EMERGENCY_CANCEL);
    }
    user.wait(20'000);
}

void play(User& user) {
    constexpr uint32_t pausesMs[] = {1, 30, 300, 1000, 3000, 8000, 20'000};
    sim_RunFor(BEGIN_MS);
    user.agreedMs = osClock_Milliseconds();
    while (osClock_Milliseconds() < END_MS && !testing::Test::HasFailure()) {
        user.oneOf(happenings)(user);
        user.wait(user.chance(user.oneOf(pausesMs)));
    }
    calmDown(user);
    EXPECT_FALSE(sysman_IsInEmergency());
    user.panel("tilt 0 0 256");
    user.wait(12'000);
    EXPECT_TRUE(sysman_IsInEmergency()) << "man-down: " << simPanel_Text();
}

}  // namespace

TEST(HelpToldChance, AllKnowWhetherThereIsAnEmergency) {
    sim_PlaySeeds(std::size(places), [](uint32_t seed) {
        const Place& place = places[seed % std::size(places)];
        std::optional<SimSite> site;
        if (place.site) site.emplace(place.site);
        const auto run = [&] {
            sim_StartRadio();
            User user{place, site ? &*site : nullptr, std::mt19937(seed)};
            play(user);
            if (testing::Test::HasFailure()) ADD_FAILURE() << place.name << "\n" << user.diary;
        };
        const auto change = [&](Personality& pages) { program(pages, place, std::mt19937(seed)); };
        sim_Fleet({{run, change}}, seed);
    });
}
