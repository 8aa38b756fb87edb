// An outside bearer has up to three calls at once, some of them for help, which begin and end at
// any moment, and hears only those in a call whom it has let into it. The radio is in one for as
// long as there is one, stays with whoever needs help, and its user is heard in the call that he
// sees. His own call for help comes before them all.
#include <algorithm>
#include <functional>
#include <random>
#include <utility>

#include "platform/osClock.h"
#include "settings/systems.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/bearers/extCall.h"

namespace {

constexpr uint32_t CONNECTED = 200, RINGING = 180, NOT_NOW = 182, OVER = 487;
constexpr size_t MOST_CALLS = 3;
constexpr uint32_t EVENTS = 80;
constexpr char HELP[] = "emergency/v0/intent";

struct Call {
    uint32_t id;
    std::string called;
    bool isForHelp, isOwn;
    bool isMember, isTalking;
    bool hasLeft;  // by its user
    uint32_t progress;
};

bool isOfGroup(const Call& call) { return call.called.starts_with("dmr-group"); }

struct Scene {
    std::mt19937 chance;
    bool helpInterrupts;
    bool hasGaps;
    uint32_t loss;
    SimApplication app{};
    SimBearer bearer{};
    std::vector<Call> calls{};
    uint32_t lastId = 100;
    uint32_t joined = 0;  // the last one that the radio has been let into
    uint32_t talkIn = 0;  // where it talks
    bool keyDown = false;
    uint32_t helped = 0;      // whose call for help it was in
    bool joinsCalls = false;  // a dialled call leads into that of the same group
    bool needsHelp = false;

    uint32_t any(size_t n) { return static_cast<uint32_t>(chance() % n); }
    void note(const std::string& what) {
        if (sim_Asked("DIARY", 0) == 0) return;
        printf("%8u %s | %s\n", static_cast<unsigned>(osClock_Milliseconds()), what.c_str(),
               simPanel_Text().c_str());
        fflush(stdout);
    }
    Call* find(uint32_t id) {
        const auto found = std::ranges::find(calls, id, &Call::id);
        return found == calls.end() ? nullptr : &*found;
    }

    void show(const std::string& path, const std::string& payload) {
        bearer.resources[path] = {205, payload};
        bearer.changed(path);
    }
    void list() {
        std::string all;
        for (const Call& each : calls) {
            const std::string entry =
                example_Encode(api_SessionRef{true, each.id, true, each.progress});
            all += "\x0A" + std::string(1, static_cast<char>(entry.size())) + entry;
        }
        show("voice/sessions", all);
    }
    void show(const Call& call) {
        api_SessionInfo info = {.has_progress = true,
                                .progress = call.progress,
                                .has_incoming = true,
                                .incoming = call.isOwn,
                                .has_calling = true,
                                .has_called = true,
                                .has_emergency = true,
                                .emergency = call.isForHelp};
        info.calling.uri_count = info.called.uri_count = 1;
        info.calling.has_text = info.called.has_text = true;
        snprintf(info.calling.uri[0], sizeof info.calling.uri[0], "%s",
                 call.isOwn ? bearer.radio.c_str() : "dmr-unit:9001");
        snprintf(info.called.uri[0], sizeof info.called.uri[0], "%s", call.called.c_str());
        show("voice/sessions/" + std::to_string(call.id), example_Encode(info));
        list();
    }
    void showTalker(Call& call, bool talks) {
        call.isTalking = talks;
        api_TalkerStatus status = {.has_talker = talks, .has_remote = true, .remote = talks};
        status.talker.uri_count = 1;
        status.talker.has_text = true;
        snprintf(status.talker.uri[0], sizeof status.talker.uri[0], "dmr-unit:9002");
        show("voice/sessions/" + std::to_string(call.id) + "/talker", example_Encode(status));
    }
    void showTalk(uint32_t in) {
        talkIn = in;
        api_RadioStatus status = {.has_transmitting = true,
                                  .transmitting = in != 0,
                                  .has_rssi = true,
                                  .rssi = -60,
                                  .has_percent = true,
                                  .percent = 80};
        status.has_name = true;
        snprintf(status.name, sizeof status.name, "RSSI");
        show("voice/talk", example_Encode(api_TalkStatus{true, in != 0 ? 3u : 1u}));
        show("radio", example_Encode(status));
    }

    // --- What the radio asks for

    ExampleAnswer serve(ExampleMethod method, const std::string& path, const std::string& payload) {
        if (method == EXAMPLE_GET || !path.starts_with("voice/")) return {};
        if (path == "voice/dialler") {
            const auto dial = example_Decode<api_Dial>(payload);
            const auto same = std::ranges::find(calls, dial.target, &Call::called);
            if (joinsCalls && same != calls.end()) {
                note("* dials into " + std::to_string(same->id));
                joined = same->id;
                same->isMember = true;
                same->hasLeft &= hasGaps;  // the radio may not hear of it
                show(*same);
                return {201, "", "voice/sessions/" + std::to_string(joined)};
            }
            calls.push_back(
                {++lastId, dial.target, dial.emergency, true, true, false, false, CONNECTED});
            const Call call = calls.back();
            note("* dials " + call.called + (call.isForHelp ? " for help " : " ") +
                 std::to_string(call.id));
            joined = call.id;
            show(call);
            showTalker(calls.back(), false);
            return {201, "", "voice/sessions/" + std::to_string(call.id)};
        }
        if (path == "voice/talk/intent") {
            if (method == EXAMPLE_DELETE) {
                if (talkIn != 0) note("* talk over");
                showTalk(0);
                return {202};
            }
            Call* call = find(joined);
            if (!call || !call->isMember || call->isTalking) {
                note("* may not talk");
                return {403};
            }
            note("* talks in " + std::to_string(joined));
            showTalk(joined);
            return {204};
        }
        const auto id = static_cast<uint32_t>(atoi(path.c_str() + strlen("voice/sessions/")));
        Call* call = find(id);
        if (!call) return {404};
        if (method == EXAMPLE_DELETE) {
            note("* leaves " + std::to_string(id));
            const bool isOwnHelp = call->isOwn && (call->isForHelp || joinsCalls);
            call->hasLeft |= !needsHelp || !isOfGroup(*call) || isOwnHelp;
            leave(*call);
            if (call->isOwn && (!isOfGroup(*call) || calls.size() > MOST_CALLS)) end(id);
            return {202};
        }
        const uint32_t code = example_Decode<api_MembershipAnswer>(payload).code;
        note("* " + std::to_string(id) + ": " + std::to_string(code));
        if (code == CONNECTED) {
            for (Call& each : calls) each.isMember = false;
            call->isMember = true;
            call->hasLeft = false;
            joined = id;
            if (call->progress != CONNECTED) {
                call->progress = CONNECTED;
                show(*call);
            }
        } else if (code != RINGING) {
            leave(*call);
            if (code != NOT_NOW && !isOfGroup(*call)) end(id);
        }
        return {204};
    }
    void leave(Call& call) {
        call.isMember = false;
        if (talkIn == call.id) showTalk(0);
        if (joined != call.id) return;
        for (const Call& each : calls) {
            if (each.isMember) joined = each.id;
        }
    }
    void end(uint32_t id) {
        Call call = *find(id);
        std::erase_if(calls, [id](const Call& each) { return each.id == id; });
        if (talkIn == id) showTalk(0);
        call.progress = OVER;
        show(call);
    }

    void begin(const std::string& called, bool isForHelp) {
        calls.push_back({++lastId, called, isForHelp, false, false, false, false,
                         called == bearer.radio ? RINGING : CONNECTED});
        note("> " + called + (isForHelp ? ", help: " : ": ") + std::to_string(lastId));
        show(calls.back());
    }
    void beginAny() {
        if (calls.size() >= MOST_CALLS) return;
        const std::string parties[] = {"dmr-group:101", "dmr-group:102", "dmr-group:301",
                                       "dmr-group:302", bearer.radio};
        const std::string& called = parties[any(std::size(parties))];
        if (std::ranges::count(calls, called, &Call::called) != 0) return;
        begin(called, any(4) == 0);
        showTalker(calls.back(), any(2));
    }

    void pressOrRelease() {
        keyDown = !keyDown;
        panel_Do(keyDown ? "talk on" : "talk off");
    }
    void endAny() {
        if (!calls.empty()) end(calls[any(calls.size())].id);
    }
    void talkAnywhere() {
        if (calls.empty()) return;
        Call& call = calls[any(calls.size())];
        if (talkIn != call.id || call.isTalking) showTalker(call, !call.isTalking);
    }
    void loseService() {
        bearer.type("service off");
        sim_RunFor(500 + any(6000));
        bearer.type("service on");
    }
    void hang() {
        bearer.isSilent = true;
        sim_RunFor(500 + any(6000));
        bearer.isSilent = false;
    }

    void act() {
        const struct {
            const char* name;
            uint32_t weight;
            std::function<void()> act;
        } deeds[] = {
            {"PTT", 4, [this] { pressOrRelease(); }},
            {"a call", 6, [this] { beginAny(); }},
            {"a call's end", 3, [this] { endAny(); }},
            {"somebody talks, or no longer", 4, [this] { talkAnywhere(); }},
            {"answers", 1, [this] { app.answer(); }},
            {"ends", 1, [this] { app.hangUp(); }},
            {"dials", 1, [this] { app.dial(any(2) != 0 ? "dmr-unit:9001" : "dmr-group:102"); }},
            {"right key", 1, [] { simPanel_Press("right"); }},
            {"a text", 1, [this] { bearer.type("text Hi"); }},
            {"HELP", 1, [this] { callForHelp(); }},
            {"no service", hasGaps, [this] { loseService(); }},
            {"hangs", hasGaps, [this] { hang(); }},
        };
        uint32_t all = 0;
        for (const auto& deed : deeds) all += deed.weight;
        uint32_t drawn = any(all);
        const auto* deed = deeds;
        for (; drawn >= deed->weight; deed++) drawn -= deed->weight;
        note(deed->name);
        deed->act();
    }

    void callForHelp() {
        needsHelp = true;
        for (Call& each : calls) {
            if (joinsCalls && each.isTalking) showTalker(each, false);
        }
        app.put(HELP);
        const auto isHeard = [this] {
            const Call* call = find(talkIn);
            return call && (joinsCalls || (call->isOwn && call->isForHelp));
        };
        uint32_t ms = 0;
        uint32_t mostMs = joinsCalls ? 8000 : 2500;  // he gives way to whoever has begun the call
        if (hasGaps || loss != 0) mostMs += 12'000;
        for (; ms < mostMs && !isHeard(); ms += 50) sim_RunFor(50);
        note("is heard after " + std::to_string(ms));
        EXPECT_LT(ms, mostMs) << "nobody hears his call for help";
        sim_RunFor(any(4000));
        app.del(HELP);
        note("HELP over");
        sim_RunFor(any(2) * 3000);
        needsHelp = false;
    }

    void expectRightCall(const Call* call) {
        const auto any = [this](auto counts) {
            return std::ranges::any_of(
                calls, [&](const Call& each) { return !each.hasLeft && counts(each); });
        };
        EXPECT_TRUE(call || !any(isOfGroup)) << "deaf";
        const bool isIn = call && call->progress == CONNECTED;
        const bool helps = isIn && call->isForHelp;
        const bool helpsAnother = helps && !call->isOwn;
        const Call* before = find(std::exchange(helped, helpsAnother ? call->id : 0));
        if (!isIn) return;
        EXPECT_TRUE(call->isMember) << "the bearer knows nothing of it";
        if (helpInterrupts) {
            EXPECT_TRUE(helps || !any([](const Call& each) { return each.isForHelp; }));
        }
        const bool mayLeave = hasGaps || loss != 0 || !isOfGroup(*call);
        if (before && !before->hasLeft && !mayLeave) {
            EXPECT_EQ(before, call) << "leaves somebody in need";
        }
    }

    void expectTalk() {
        constexpr uint32_t PRESS_MS = 4000;  // the bearer may not have heard of the first one
        uint32_t ms = 0;
        for (int press = loss != 0 ? 3 : 1; press > 0 && talkIn == 0; press--) {
            panel_Do("talk off");
            sim_RunFor(500);  // PTT right behind a ring is meant for its caller
            panel_Do("talk on");
            for (ms = 0; ms < PRESS_MS && talkIn == 0; ms += 50) sim_RunFor(50);
        }
        note("is heard after " + std::to_string(ms));
        EXPECT_NE(talkIn, 0u) << "nobody hears him";
        panel_Do("talk off");
        sim_RunFor(loss != 0 ? 15'000 : 2000);
        EXPECT_EQ(talkIn, 0u) << "he talks on";
    }

    void look() {
        if (keyDown) pressOrRelease();
        for (Call& each : calls) {
            if (each.isTalking) showTalker(each, false);
        }
        sim_RunFor(hasGaps || loss != 0 ? 20'000 : 8000);
        const CallControlRecord* current = extCall_GetCurrent();
        const uint32_t id = current ? current->sessionId : 0;
        note("is in " + std::to_string(id));
        const Call* call = find(id);
        const bool isBetween = id != 0 && (!call || (!call->isMember && id != joined));
        if (isBetween) return;
        expectRightCall(call);
        if (!call || isOfGroup(*call)) expectTalk();
    }

    void start() {
        bearer.servesItself = [this](auto method, auto& path, auto& payload) {
            return serve(method, path, payload);
        };
        sim_RunFor(3000);
        bearer.join();
        bearer.choose();
        bearer.type("groups 301 302");
        sim_RunFor(3000);
    }

    void play() {
        start();
        bearer.delayMs = any(3) * 100;
        bearer.random.seed(chance());
        bearer.lossPercent = loss;
        for (uint32_t event = 0; event < EVENTS && !testing::Test::HasFailure(); event++) {
            act();
            sim_RunFor(any(3) == 0 ? 3000 : any(600));
            if (any(10) == 0) look();
        }
        sim_NewErrors();
    }
};

// In which nothing happens by chance. A call for help may take its user out of another one.
void withScene(const std::function<void(Scene&)>& test) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_DMR);
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        Scene scene{std::mt19937(1), true, false, 0};
        scene.start();
        test(scene);
    }));
}

}  // namespace

TEST(ManyCallsChance, TheRadioIsInOneAndHeardThereAndStaysWithWhoeverNeedsHelp) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        Personality pages = pages_Default();
        sim_PutIntoSystem(pages, SIM_DMR);
        pages.set(numbering_groupLists, SIM_DMR, 0, NUMBERING_GROUP_LISTS_TAKEN);
        const bool helpInterrupts = seed % 2 != 0;
        pages.set(numbering_interruptsForEmergency, SIM_DMR, 0, helpInterrupts);
        const bool hasGaps = seed / 2 % 2 != 0;
        const uint32_t loss = seed / 4 % 2 * 10;
        EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
            Scene scene{std::mt19937(seed), helpInterrupts, hasGaps, loss};
            scene.joinsCalls = seed / 8 % 2 != 0;
            scene.play();
        }));
    });
}

// Its network has carried the two answers in the wrong order.
TEST(ManyCallsChance, OneThatPutsTheRadioOffOnceItHasLetItInLearnsBetter) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_DMR);
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        Scene scene{std::mt19937(1), false, false, 0};
        scene.start();
        scene.begin("dmr-group:101", false);
        sim_RunFor(2000);
        scene.bearer.delayMs = 300;
        scene.begin("dmr-group:102", false);
        sim_RunFor(700);
        scene.bearer.delayMs = 0;
        scene.end(scene.calls[0].id);
        sim_RunFor(100);
        EXPECT_TRUE(scene.calls[0].isMember);
        scene.calls[0].isMember = false;
        sim_RunFor(1000);
        EXPECT_TRUE(scene.calls[0].isMember);
    }));
}

// The call for help comes between the end of the call that he is in and his own group's call.
TEST(ManyCallsChance, WhoeverCallsForHelpAsHisGroupCallsIsInItsCallAfterwards) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_DMR);
    pages.set(numbering_groupLists, SIM_DMR, 0, NUMBERING_GROUP_LISTS_TAKEN);
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        Scene scene{std::mt19937(1), true, false, 0};
        scene.start();
        scene.bearer.delayMs = 200;
        scene.begin("dmr-group:301", false);
        scene.begin("dmr-group:101", false);
        for (int i = 0; i < 40 && scene.joined == 0; i++) sim_RunFor(50);
        scene.callForHelp();
        sim_RunFor(8000);
        EXPECT_TRUE(scene.calls[1].isMember);
    }));
}

// Whether or not the bearer leads his call for help into that of his group.
TEST(ManyCallsChance, WhoeverHasCalledForHelpIsBackInHisGroupsCall) {
    for (const bool joinsCalls : {false, true}) {
        SCOPED_TRACE(joinsCalls);
        withScene([=](Scene& scene) {
            scene.joinsCalls = joinsCalls;
            scene.begin("dmr-group:101", false);
            sim_RunFor(2000);
            scene.app.put(HELP);
            sim_RunFor(5000);
            EXPECT_EQ(scene.talkIn, joinsCalls ? 101u : 102u);
            scene.app.del(HELP);
            sim_RunFor(5000);
            EXPECT_TRUE(scene.calls[0].isMember) << simPanel_Text();
            scene.app.hangUp();
            sim_RunFor(5000);
            EXPECT_FALSE(scene.calls[0].isMember) << "but he can leave it";
        });
    }
}

// Another group's call for help, and then his own one, have taken him out of it.
TEST(ManyCallsChance, WhoeverHasBegunAGroupsCallIsBackInItBehindTwoCallsForHelp) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_DMR);
    pages.set(numbering_groupLists, SIM_DMR, 0, NUMBERING_GROUP_LISTS_TAKEN);
    pages.set(numbering_interruptsForEmergency, SIM_DMR, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        Scene scene{std::mt19937(1), true, false, 0};
        scene.start();
        scene.app.dial("dmr-group:102");
        sim_RunFor(3000);
        scene.begin("dmr-group:302", true);
        const uint32_t others = scene.lastId;
        sim_RunFor(3000);
        EXPECT_TRUE(scene.find(others)->isMember);
        scene.callForHelp();
        sim_RunFor(5000);
        EXPECT_TRUE(scene.find(others)->isMember);
        scene.end(others);
        sim_RunFor(5000);
        EXPECT_TRUE(scene.calls[0].isMember) << simPanel_Text();
    }));
}

// His call for help has begun the one in which his colleagues go on talking.
TEST(ManyCallsChance, WhoeverHasCalledHisGroupForHelpHearsWhatItSaysAfterwards) {
    withScene([](Scene& scene) {
        scene.app.put(HELP);
        sim_RunFor(5000);
        EXPECT_EQ(scene.talkIn, 101u);
        scene.app.del(HELP);
        sim_RunFor(5000);
        EXPECT_TRUE(scene.calls[0].isMember);
        EXPECT_FALSE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
        scene.app.hangUp();
        sim_RunFor(5000);
        EXPECT_FALSE(scene.calls[0].isMember) << "but he can leave it";
        scene.end(scene.calls[0].id);
        sim_RunFor(1000);
        scene.lastId = 100;  // as after a restart of the bearer
        scene.begin("dmr-group:101", true);
        sim_RunFor(2000);
        EXPECT_TRUE(simPanel_Text().starts_with("Emergency")) << simPanel_Text();
    });
}

TEST(ManyCallsChance, WhoeverCallsForHelpAgainHearsWhatHisGroupSaysAfterwardsThoughHeHadLeftIt) {
    for (const bool joinsCalls : {false, true}) {
        SCOPED_TRACE(joinsCalls);
        withScene([=](Scene& scene) {
            scene.joinsCalls = joinsCalls;
            for (int i = 0; i < 2; i++) {
                scene.app.put(HELP);
                sim_RunFor(5000);
                scene.app.del(HELP);
                sim_RunFor(5000);
                EXPECT_TRUE(scene.calls.back().isMember) << i << simPanel_Text();
                scene.app.hangUp();
                sim_RunFor(5000);
                for (const Call& each : scene.calls) EXPECT_FALSE(each.isMember);
            }
        });
    }
}

// The bearer has called it one for help no longer.
TEST(ManyCallsChance, WhoeverHasCalledForHelpAndLeftThatCallHearsAColleagueWhoDoesSoInIt) {
    withScene([](Scene& scene) {
        scene.app.put(HELP);
        sim_RunFor(5000);
        scene.app.del(HELP);
        Call& call = scene.calls[0];
        for (const bool isForHelp : {false, true}) {
            call.isForHelp = isForHelp;
            scene.show(call);
            sim_RunFor(5000);
            EXPECT_TRUE(call.isMember) << isForHelp << simPanel_Text();
            scene.app.hangUp();
            sim_RunFor(5000);
            EXPECT_FALSE(call.isMember);
        }
    });
}

// The bearer still calls it one for help.
TEST(ManyCallsChance, WhoeverTalksAgainWhereHeHasCalledForHelpStaysOutOfItOnceHeHasLeftIt) {
    withScene([](Scene& scene) {
        scene.joinsCalls = true;
        scene.app.put(HELP);
        sim_RunFor(5000);
        scene.app.del(HELP);
        sim_RunFor(5000);
        scene.app.hangUp();
        sim_RunFor(5000);
        scene.pressOrRelease();
        sim_RunFor(3000);
        EXPECT_EQ(scene.talkIn, 101u);
        scene.pressOrRelease();
        sim_RunFor(2000);
        scene.app.hangUp();
        sim_RunFor(5000);
        EXPECT_FALSE(scene.calls[0].isMember) << simPanel_Text();
    });
}
