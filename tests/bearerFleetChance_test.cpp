// Three or four radios share one outside bearer. Their users talk to their group, call for help and
// drive through tunnels, and its programs are started anew. The bearer lets one talk at a time, and
// whoever is in the call hears him. Nobody is deaf to his colleagues for long, and afterwards each
// one is heard by all.
#include <random>

#include "platform/osClock.h"
#include "sim/board/panel.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/bearers/extCall.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

constexpr char HELP[] = "emergency/v0/intent";
constexpr uint32_t CONNECTED = 200, OVER = 487, STEP_MS = 50;
constexpr uint32_t STARTS_MS = 9000, CALM_MS = 90'000, EACH_MS = 130'000, TURN_MS = 4000;
constexpr uint32_t DEAF_MS = 6000;  // whoever has called for help needs some seconds to come back

struct GroupCall {  // id 0: there has been none
    uint32_t id, caller, talker, members, version;
    uint64_t talkedMs;
    bool isOver, isForHelp;
};

struct Habits {
    SimSystem system;
    bool endsWithCaller;
    uint32_t silenceMs, delayMs;
};

struct Member {
    GroupCall& call;
    const unsigned self;
    const Habits habits;
    SimApplication app{};
    SimBearer bearer{};
    uint32_t shown = 0, shownId = 0;
    api_SessionInfo info{};

    bool isMpt() const { return habits.system == SIM_MPT; }
    uint32_t unitOf(unsigned member) const { return (isMpt() ? 8391 : 2000) + member; }
    uint32_t unit() const { return unitOf(self); }
    bool isIn() const { return !call.isOver && (call.members & 1u << self); }
    void note(const std::string& what) const {
        const auto ms = static_cast<unsigned>(osClock_Milliseconds());  // takes time, too
        const std::string text = simPanel_Text();
        if (sim_Asked("DIARY", 0) == 0) return;
        printf("%8u  %u  %s | %s\n", ms, self, what.c_str(), text.c_str());
        fflush(stdout);
    }

    // --- The network's side

    static void put(api_AddressInfo& address, const std::string& uri) {
        address = {};
        address.uri_count = 1;
        address.has_text = true;
        snprintf(address.uri[0], sizeof address.uri[0], "%s", uri.c_str());
    }
    std::string uriOf(uint32_t unit) const {
        return (isMpt() ? "mpt-unit:" : "dmr-unit:") + std::to_string(unit);
    }
    static std::string pathOf(uint32_t id) { return "voice/sessions/" + std::to_string(id); }
    std::string path() const { return pathOf(call.id); }
    void show(const std::string& at, const std::string& payload) {
        bearer.resources[at] = {205, payload};
        bearer.changed(at);
    }
    void showTalk() {
        const bool talks = !call.isOver && call.talker == unit();
        show("voice/talk", example_Encode(api_TalkStatus{true, talks ? 3u : 1u}));
    }
    void showCall() {
        if (std::exchange(shown, call.version) == call.version) return;
        if (shownId != 0 && shownId != call.id) {  // it has ended just now
            info.progress = OVER;
            show(pathOf(shownId), example_Encode(info));
        }
        shownId = call.id;
        const uint32_t progress = call.isOver ? OVER : CONNECTED;
        const bool hearsOther = call.talker != 0 && call.talker != unit();
        info = {.has_progress = true,
                .progress = progress,
                .has_incoming = true,
                .incoming = call.caller == unit(),
                .has_calling = true,
                .has_called = true,
                .has_emergency = true,
                .emergency = call.isForHelp};
        put(info.calling, uriOf(call.caller));
        put(info.called, isMpt() ? "mpt-group:14192" : "dmr-group:101");
        api_TalkerStatus talker = {.has_talker = hearsOther, .has_remote = true};
        talker.remote = hearsOther;
        put(talker.talker, uriOf(call.talker));
        show(path(), example_Encode(info));
        show(path() + "/talker", example_Encode(talker));
        const std::string entry = example_Encode(api_SessionRef{true, call.id, true, progress});
        show("voice/sessions",
             call.isOver ? "" : "\x0A" + std::string(1, static_cast<char>(entry.size())) + entry);
        showTalk();
    }
    void setTalker(uint32_t talker) {
        call.talker = talker;
        call.talkedMs = osClock_Milliseconds();
        call.version++;
    }
    void end() {
        call.isOver = true;
        call.members = 0;
        setTalker(0);
    }
    void leave() {
        call.members &= ~(1u << self);
        if (call.talker == unit()) setTalker(0);
        if (call.members == 0 || (habits.endsWithCaller && call.caller == unit())) end();
    }
    ExampleAnswer dial(bool isForHelp) {
        if (call.id == 0 || call.isOver) {
            call = {.id = call.id + 1, .caller = unit(), .version = call.version};
            setTalker(0);
        }
        call.isForHelp |= isForHelp;
        call.members |= 1u << self;
        call.version++;
        showCall();
        return {201, "", path()};
    }
    ExampleAnswer serve(ExampleMethod method, const std::string& at, const std::string& payload) {
        if (method == EXAMPLE_GET || !at.starts_with("voice/")) return {};
        note("* " + std::to_string(method) + " " + at);
        if (at == "voice/dialler") return dial(example_Decode<api_Dial>(payload).emergency);
        if (at == "voice/talk/intent") {
            const bool wishes = method != EXAMPLE_DELETE;
            const bool isFree = call.talker == 0 || call.talker == unit();
            if (wishes && (!isIn() || !isFree)) return {403};
            if (isFree) setTalker(wishes ? unit() : 0);
            showTalk();
            return {wishes ? 204 : 202};
        }
        if (call.isOver || at != path() + "/membership") return {404};
        if (method == EXAMPLE_DELETE) {
            leave();
            return {202};
        }
        if (example_Decode<api_MembershipAnswer>(payload).code == CONNECTED)
            call.members |= 1u << self;
        call.version++;
        return {204};
    }

    // --- Its user's side

    uint32_t deafMs = 0;

    void wait(uint32_t ms) { waitUntil(static_cast<uint32_t>(osClock_Milliseconds()) + ms); }
    void waitUntil(uint32_t endMs) {
        while (osClock_Milliseconds() < endMs) {
            const bool isSilent = osClock_Milliseconds() > call.talkedMs + habits.silenceMs;
            if (call.id != 0 && !call.isOver && call.talker == 0 && isSilent) end();
            if (call.id != 0) showCall();
            listen();
            sim_RunFor(STEP_MS - 10);
        }
    }
    void listen() {
        const bool othersTalk = !call.isOver && call.talker != 0 && call.talker != unit();
        const CallControlRecord* current = extCall_GetCurrent();
        const bool hears = isIn() && current && current->sessionId == call.id;
        if (hears || emerg_IsActive() || !bearer.hasService || bearer.isSilent) deafMs = 0;
        if (othersTalk && !hears) deafMs += STEP_MS;
        EXPECT_LT(deafMs, DEAF_MS) << simPanel_Text();
    }
    void talk(uint32_t ms) {
        note("> talks");
        panel_Do("talk on");
        wait(ms);
        panel_Do("talk off");
        note("> is silent");
    }
    void driveThroughATunnel(uint32_t ms) {
        note("> into a tunnel");
        bearer.type("service off");
        wait(ms);
        bearer.type("service on");
        note("> out of it");
    }
    // Its network has missed him meanwhile.
    void startTheBearerAnew(uint32_t ms) {
        note("> the bearer is killed");
        bearer.isSilent = true;
        leave();
        wait(ms);
        bearer.join();
        note("> it is back");
    }
    void callForHelp(uint32_t ms) {
        note("> HELP");
        app.put(HELP);
        wait(ms);
        app.del(HELP);
        note("> is well");
    }
    void start() {
        bearer.servesItself = [this](auto method, auto& at, auto& payload) {
            return serve(method, at, payload);
        };
        bearer.join();
        bearer.choose();
        bearer.delayMs = habits.delayMs;
    }
};

}  // namespace

TEST(BearerFleetChance, WhoeverTalksIsHeardByHisGroup) {
    sim_PlaySeeds(2, [](uint32_t seed) {
        std::mt19937 fleet(seed);
        const Habits habits = {seed % 2 ? SIM_DMR : SIM_MPT, fleet() % 3 == 0,
                               3000 + static_cast<uint32_t>(fleet() % 4) * 4000,
                               static_cast<uint32_t>(fleet() % 2 * (fleet() % 250))};
        const unsigned count = 3 + fleet() % 2;
        FleetMemory<GroupCall> call;
        std::vector<TrunkedPart> parts;
        for (unsigned self = 1; self <= count; self++) {
            parts.push_back([&, self](TrunkedRadio&) {
                std::mt19937 random(seed * 8 + self);
                sim_RunUntil(3000 + 100 * self);
                Member he{*call.records, self, habits};
                he.start();
                he.waitUntil(STARTS_MS);
                while (osClock_Milliseconds() < CALM_MS) {
                    he.wait(random() % 12'000);
                    const uint32_t deed = random() % 9, ms = 300 + random() % 8000;
                    if (deed == 0) {
                        he.callForHelp(3000 + ms);
                    } else if (deed == 1) {
                        he.driveThroughATunnel(ms);
                    } else if (deed == 2) {
                        he.startTheBearerAnew(ms);
                    } else {
                        he.talk(ms);
                    }
                }
                for (unsigned talker = 1; talker <= count; talker++) {
                    const uint32_t startMs = EACH_MS + talker * 2 * TURN_MS;
                    he.waitUntil(startMs);
                    if (talker == self) panel_Do("talk on");
                    he.waitUntil(startMs + TURN_MS / 2);
                    EXPECT_TRUE(he.isIn() && he.call.talker == he.unitOf(talker))
                        << talker << " isn't heard by " << self << ": " << simPanel_Text();
                    he.waitUntil(startMs + TURN_MS);
                    panel_Do("talk off");
                }
                sim_NewErrors();
            });
        }
        sim_TrunkedFleet(habits.system, parts, {}, seed);
    });
}
