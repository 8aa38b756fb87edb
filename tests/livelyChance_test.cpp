// Two or three people converse, and answer each other within a moment. Amid that up to three call
// for help, perhaps one of those who converse, and the first perhaps with PTT, too. Whoever sees or
// hears that falls silent, and one in need is soon heard.
#include <algorithm>
#include <random>
#include <span>

#include "settings/channels.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr unsigned MOST_COLLEAGUES = 3, MOST_IN_NEED = 3, MOST = MOST_COLLEAGUES + MOST_IN_NEED;
constexpr uint32_t BEGIN_MS = 8000, HELP_MS = 12'000, HELP_SPREAD_MS = 8000, STEP_MS = 20;
constexpr uint32_t HEARD_MS = 15'000, END_MS = HELP_MS + HELP_SPREAD_MS + HEARD_MS + 3000;
constexpr uint32_t SPEECH_ENDS_MS = 400, NOTICED_MS = 200, UNDERSTOOD_MS = 1000, REACTION_MS = 500;
constexpr uint32_t MESSAGE_MS = 200;
constexpr uint32_t WONDERS_MS = 1500;  // who has heard no answer

struct Place {
    const char* name;
    const char* site;
    SimSystem system;
    uint16_t channel;  // its record; 0: in the system
    const char* speech;
    uint32_t pauseMs = 250;  // at least, so that a call fits into it
    bool isSeen = false;     // his call comes before his speech
    bool talksAround = false;

    bool isRepeated() const { return site == std::string_view("analog"); }
};
constexpr Place digital[] = {{"DMR site", "dmr", SIM_DMR, 0, "DMR"},
                             {"MPT1327", "mpt", SIM_MPT, 0, " open"},
                             {"DMR direct", "repeater", SIM_DMR, SIM_DMR_DIRECT, "DMR"},
                             {"DMR repeater", "repeater", SIM_DMR, SIM_DMR_REPEATER, "DMR"}};
constexpr Place analog[] = {{"Simplex", "repeater", SIM_DMR, 1, " open", 450},
                            {"CTCSS", "repeater", SIM_DMR, 3, " open", 650},
                            {"Selective", "repeater", SIM_DMR, 5, " open", 450, true},
                            {"MDC1200", "repeater", SIM_DMR, 11, " open", 650, true}};
constexpr Place repeated[] = {{"Selective", "analog", SIM_DMR, 5, " open", 450, true},
                              {"MDC1200", "analog", SIM_DMR, 11, " open", 650, true},
                              {"Repeater", "analog", SIM_DMR, 2, " open", 450},
                              {"Talk-around", "analog", SIM_DMR, 11, " open", 650, true, true}};
// In the first one's tail the pauses show, in the others' they don't.
constexpr const char* tails[] = {"tail 300", "tail 1000", "tail 3000"};

struct Scene {
    unsigned next;    // of those who converse
    uint32_t nextMs;  // when
    uint32_t talkMs;  // until then one of them has talked
    uint32_t pressedMs[MOST];
    bool sends[MOST];
    uint32_t noticedMs, heardMs;
};

struct Person {
    Scene& scene;
    const Place& place;
    unsigned self;
    std::mt19937 chance;
    uint32_t hearsFromMs = 0;  // somebody; 0: nobody
    uint32_t hearsToMs = 0;

    uint32_t any(uint32_t n) { return static_cast<uint32_t>(chance() % n); }
    static uint32_t now() { return fleetUser_NowMs(); }
    bool isInNeed() const { return scene.pressedMs[self] != 0; }
    bool knows() const { return scene.noticedMs != 0 && now() > scene.noticedMs + REACTION_MS; }
    // An analog repeater's carrier alone is nobody.
    bool hears() const {
        if (place.isRepeated() && std::ranges::count(scene.sends, true) == 0) return false;
        const std::string heard = audioPage_Text();
        const bool isCallOnly = place.isRepeated() && heard.ends_with("silence\n");
        return isCallOnly || heard.find(place.speech) != std::string::npos;
    }
    void note(const std::string& what) const { fleetUser_Note(self + 1, what); }

    void notice(const std::string& how) {
        if (scene.noticedMs != 0) return;
        scene.noticedMs = now();
        note("  " + how);
    }
    void look() {
        scene.sends[self] = rfBlock_OnAir().keyed;
        if (isInNeed()) return;
        if (hears()) hearsToMs = now();
        const std::string shown = simPanel_Text();
        if (shown.find("mergency") != std::string::npos) notice("reads " + shown);
        // A message between two words silences the loudspeaker for a moment.
        if (now() > hearsToMs + MESSAGE_MS) {
            hearsFromMs = 0;
        } else if (hearsFromMs == 0) {
            hearsFromMs = now();
        }
        const uint32_t inNeedFromMs = std::max(hearsFromMs, scene.talkMs + SPEECH_ENDS_MS);
        if (hearsFromMs == 0 || now() < inNeedFromMs + UNDERSTOOD_MS || scene.heardMs != 0) return;
        scene.heardMs = now();
        notice("hears it");
    }
    void waitUntil(uint32_t ms) {
        while (now() < ms) {
            sim_RunFor(STEP_MS - 10);
            look();
        }
    }
    void key(const char* command) {
        note(std::string("> ") + command);
        panel_Do(command);
    }
    void callForHelp(bool talks) {
        key("key talk up");
        scene.pressedMs[self] = now();
        key("key emergency down");
        waitUntil(now() + 1500);
        key("key emergency up");
        if (scene.next == self) scene.next = 0;  // who asks him what he said
        if (!talks) return;
        waitUntil(now() + any(3000));
        key("key talk down");
        waitUntil(now() + 1000 + any(3000));
        key("key talk up");
    }
    // Whoever has talked over somebody else, as one in need, isn't answered at once.
    uint32_t nextMs() const {
        const bool wasHeard = hearsToMs + SPEECH_ENDS_MS >= scene.talkMs;
        return scene.nextMs + (wasHeard ? 0 : WONDERS_MS);
    }
    void converse(unsigned talkers, uint32_t longestMs, uint32_t pauseMs, uint32_t untilMs) {
        while (now() < untilMs && scene.heardMs == 0) {
            waitUntil(now() + STEP_MS);
            const bool letsFinish = hearsFromMs != 0 && now() > hearsFromMs + NOTICED_MS;
            if (scene.next != self || now() < nextMs() || letsFinish || knows()) continue;
            const uint32_t endMs = std::min(now() + 500 + any(longestMs), untilMs);
            key("key talk down");
            while (now() < endMs && !knows()) {
                waitUntil(now() + STEP_MS);
                scene.talkMs = now();
            }
            if (now() < untilMs) key("key talk up");
            const unsigned next = (self + 1 + any(talkers - 1)) % talkers;
            scene.next = scene.pressedMs[next] == 0 ? next : self == 0;
            scene.nextMs = now() + place.pauseMs + any(pauseMs);
        }
    }
};

void play(std::span<const Place> places) {
    sim_PlaySeeds(4, [places](uint32_t seed) {
        const FleetMemory<Scene> memory;
        Scene& scene = *memory.records;
        std::mt19937 fashion(seed);
        const Place& place = places[seed % std::size(places)];
        SCOPED_TRACE(place.name);
        const unsigned colleagues = 2 + fashion() % (MOST_COLLEAGUES - 1);
        const unsigned inNeed = fashion() % 2 ? 1 : 1 + fashion() % MOST_IN_NEED;
        const unsigned talkers = colleagues + fashion() % 2;
        const uint32_t longestMs = fashion() % 2 ? 1500 : 5000;
        const uint32_t pauseMs = fashion() % 2 ? 300 : 800;
        const bool talks = fashion() % 3 == 0;
        const uint32_t helpMs = HELP_MS + fashion() % HELP_SPREAD_MS;
        scene.nextMs = BEGIN_MS;
        const SimSite site(place.site);
        if (place.isRepeated()) site.type(tails[seed / std::size(places) % std::size(tails)]);
        std::vector<FleetRadio> radios;
        for (unsigned self = 0; self < colleagues + inNeed; self++) {
            const auto work = [&, self] {
                sim_StartRadio();
                sim_RunUntil(2000);
                sim_NewErrors();
                if (place.talksAround) {
                    user_Waits(500);
                    user_Chooses("Settings/Talk-around/On");
                }
                std::seed_seq seeds{seed, self};
                Person he{scene, place, self, std::mt19937(seeds)};
                const bool calls = self >= colleagues;
                const uint32_t untilMs = calls ? helpMs + he.any(1000) : END_MS;
                he.waitUntil(BEGIN_MS);
                he.converse(talkers, longestMs, pauseMs, untilMs);
                if (calls) he.callForHelp(talks && self == colleagues);
                while (he.now() < END_MS && scene.heardMs == 0) he.waitUntil(he.now() + STEP_MS);
                EXPECT_EQ(sim_NewErrors(), "");
            };
            radios.push_back({work, [&](Personality& pages) {
                                  if (place.channel == 0)
                                      return sim_PutIntoSystem(pages, place.system);
                                  pages.set(powerUp_channel, 0, 0, place.channel);
                                  if (!place.isRepeated()) return;
                                  pages.set(channel_receiveHz, place.channel, 0, 440'200'000);
                                  pages.set(channel_transmitHz, place.channel, 0, 430'200'000);
                                  pages.set(channel_talkAround, place.channel, 0, 1);
                              }});
        }
        sim_Fleet(radios, seed);
        uint32_t firstMs = UINT32_MAX;
        for (const uint32_t pressedMs : scene.pressedMs)
            if (pressedMs != 0) firstMs = std::min(firstMs, pressedMs);
        const uint32_t helpedMs = place.isSeen ? scene.noticedMs : scene.heardMs;
        EXPECT_NE(helpedMs, 0u);
        EXPECT_LT(helpedMs - firstMs, HEARD_MS);
    });
}

}  // namespace

TEST(LivelyChance, WhoeverCallsForHelpAmidAConversationIsSoonHeard) { play(digital); }
TEST(LivelyAnalogChance, WhoeverCallsForHelpAmidAConversationIsSoonHeard) { play(analog); }
TEST(LivelyRepeaterChance, WhoeverCallsForHelpAmidAConversationIsSoonHeard) { play(repeated); }
