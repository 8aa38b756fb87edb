// An outside bearer has up to three groups' calls at once, some of them for help, which begin and
// end at any moment. The radio is in one for as long as there is one, and stays with whoever needs
// help. Its user's own call for help comes before them all.
#include <algorithm>
#include <random>

#include "platform/osClock.h"
#include "settings/systems.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/bearers/extCall.h"

namespace {

constexpr uint32_t EVENTS = 60, SETTLED_MS = 6000, CONNECTED = 200, OVER = 487;
constexpr char HELP[] = "emergency/v0/intent";
constexpr uint32_t HEARD_MS = 1500;
constexpr size_t MOST_CALLS = 3;

struct GroupCall {
    uint32_t id, group;
    bool isForHelp;
};

struct Scene {
    std::mt19937 chance;
    bool helpInterrupts;
    SimApplication app{};
    SimBearer bearer{};
    std::vector<GroupCall> calls{};
    uint32_t lastId = 100;
    uint32_t helped = 0;  // whose call for help the radio was in

    uint32_t any(size_t n) { return static_cast<uint32_t>(chance() % n); }
    void note(const std::string& what) {
        if (sim_Asked("DIARY", 0) == 0) return;
        printf("%8u %s | %s\n", static_cast<unsigned>(osClock_Milliseconds()), what.c_str(),
               simPanel_Text().c_str());
    }

    void list() {
        std::string all;
        for (const GroupCall& each : calls) {
            const std::string entry =
                example_Encode(api_SessionRef{true, each.id, true, CONNECTED});
            all += "\x0A" + std::string(1, static_cast<char>(entry.size())) + entry;
        }
        bearer.resources["voice/sessions"] = {205, all};
        bearer.changed("voice/sessions");
    }
    void show(const GroupCall& call, uint32_t progress) {
        api_SessionInfo info = {.has_progress = true,
                                .progress = progress,
                                .has_calling = true,
                                .has_called = true,
                                .has_emergency = true,
                                .emergency = call.isForHelp};
        info.calling.uri_count = info.called.uri_count = 1;
        info.calling.has_text = info.called.has_text = true;
        snprintf(info.calling.uri[0], sizeof info.calling.uri[0], "dmr-unit:9001");
        snprintf(info.called.uri[0], sizeof info.called.uri[0], "dmr-group:%u",
                 static_cast<unsigned>(call.group));
        const std::string path = "voice/sessions/" + std::to_string(call.id);
        bearer.resources[path] = {205, example_Encode(info)};
        bearer.codes[path + "/membership"] = 204;
        bearer.changed(path);

        list();
        note(std::to_string(call.group) + (call.isForHelp ? ", help: " : ": ") +
             std::to_string(progress));
    }
    void begin() {
        constexpr uint32_t groups[] = {101, 102, 301, 302};
        const GroupCall call = {++lastId, groups[any(std::size(groups))], any(4) == 0};
        if (std::ranges::count(calls, call.group, &GroupCall::group) != 0) return;
        calls.push_back(call);
        show(call, CONNECTED);
    }
    void end() {
        const auto which = calls.begin() + any(calls.size());
        const GroupCall call = *which;
        calls.erase(which);
        show(call, OVER);
    }

    void look() {
        const CallControlRecord* current = extCall_GetCurrent();
        const uint32_t id = current ? current->sessionId : 0;
        note("is in " + std::to_string(id));
        const auto call = std::ranges::find(calls, id, &GroupCall::id);
        EXPECT_EQ(call == calls.end(), calls.empty()) << "deaf, or in a call that is over";
        const bool isHelping = call != calls.end() && call->isForHelp;
        const bool isNeeded = std::ranges::count(calls, true, &GroupCall::isForHelp) != 0;
        EXPECT_TRUE(isHelping || !isNeeded || !helpInterrupts);
        if (std::ranges::count(calls, helped, &GroupCall::id) != 0) {
            EXPECT_EQ(id, helped);
        }
        helped = isHelping ? id : 0;
    }

    // None of these calls comes first.
    void callForHelp() {
        note("HELP");
        bearer.lines.clear();
        app.put(HELP);
        EXPECT_NE(bearer.await("talk", HEARD_MS), 0u);
        app.del(HELP);
        EXPECT_NE(bearer.await("call over"), 0u);
        helped = 0;
        list();
        sim_RunFor(SETTLED_MS);
    }

    void play() {
        sim_RunFor(3000);
        bearer.join();
        bearer.choose();
        bearer.type("groups 301 302");
        sim_RunFor(3000);
        bearer.delayMs = any(3) * 100;
        for (uint32_t event = 0; event < EVENTS && !testing::Test::HasFailure(); event++) {
            if (calls.empty() || (calls.size() < MOST_CALLS && any(2) != 0)) {
                begin();
            } else {
                end();
            }
            sim_RunFor(any(2) != 0 ? any(600) : SETTLED_MS);
            if (any(3) != 0) continue;
            sim_RunFor(SETTLED_MS);
            look();
            if (any(4) == 0) callForHelp();
        }
        sim_NewErrors();
    }
};

}  // namespace

TEST(ManyCallsChance, TheRadioIsInOneAndStaysWithWhoeverNeedsHelp) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        Personality pages = pages_Default();
        sim_PutIntoSystem(pages, SIM_DMR);
        pages.set(numbering_groupLists, SIM_DMR, 0, NUMBERING_GROUP_LISTS_TAKEN);
        const bool helpInterrupts = seed % 2 != 0;
        pages.set(numbering_interruptsForEmergency, SIM_DMR, 0, helpInterrupts);
        EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
            Scene{std::mt19937(seed), helpInterrupts}.play();
        }));
    });
}
