// Three people write to each other and to their group on an analog channel, on DMR channels and at
// both sites, amid speech, calls and statuses. No text comes twice, each one's end is told, and
// none is said to have arrived that hasn't.
#include <random>

#include "settings/links.h"
#include "sim/board/panel.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

constexpr unsigned PEOPLE = 3, MOST_TEXTS = 60, TO_GROUP = PEOPLE;
constexpr uint32_t BEGINS_MS = 10'000, ENDS_MS = 60'000, CLEARS_MS = 75'000, IS_OVER_MS = 110'000;

struct Place {
    const char* site;  // null: none
    std::optional<SimSystem> system;
    uint16_t channel;
    const char* unit;
    unsigned first;
    const char* group;
    const char* elsewhere;  // where the selector leads to another channel or group
};
constexpr Place places[] = {
    {nullptr, {}, 12, "analog-unit:", 2001, nullptr, "selector 3"},
    {nullptr, {}, SIM_DMR_DIRECT, "dmr-unit:", 2001, "dmr-group:101", "selector 2"},
    {"repeater", {}, SIM_DMR_REPEATER, "dmr-unit:", 2001, "dmr-group:101", "selector 2"},
    {"dmr", SIM_DMR, 0, "dmr-unit:", 2001, "dmr-group:101", "selector 3"},
    {"mpt", SIM_MPT, 0, "mpt-1343:", 40, "mpt-1343:90", "selector 3"},
};

struct Text {
    unsigned to;
    bool isSaidToArrive;
    unsigned come[PEOPLE];
};
struct Told {
    unsigned texts;
    Text text[MOST_TEXTS];
};

struct Person {
    const Place& at;
    Told* told;
    unsigned self;
    std::mt19937 chance;
    SimApplication app{};
    std::string underWay{};

    uint32_t any(uint32_t n) { return static_cast<uint32_t>(chance() % n); }
    void note(const std::string& what) const { fleetUser_Note(self + 1, what); }
    std::string addressOf(unsigned who) const {
        return who == TO_GROUP ? at.group : at.unit + std::to_string(at.first + who);
    }

    void receive(const TaskMessageBody& body) {
        const auto* text = sim_As<TextReceived>(body);
        if (!text) return;
        unsigned writer = 0, number = 0;
        const std::string words(text->text.text, text->text.length);
        note("  reads " + words.substr(0, 12));
        if (sscanf(words.c_str(), "T%u.%u.", &writer, &number) != 2) return;
        EXPECT_EQ(++told[writer].text[number].come[self], 1u) << "again: " << words;
    }
    void askHowItWent() {
        if (underWay.empty()) return;
        const std::string state = app.text(underWay);
        if (state.starts_with("sending")) return;
        note("  is told " + state.substr(0, 24));
        Told& own = told[self];
        own.text[own.texts - 1].isSaidToArrive = state.starts_with("delivered");
        underWay.clear();
    }
    void wait(uint32_t ms) { waitUntil(fleetUser_NowMs() + ms); }
    // At a site only his terminal gets those that his call log has no room for.
    bool isLogFull(unsigned who) const {
        constexpr unsigned LOG_HOLDS = 8;
        unsigned texts = 0;
        for (const Told& writer : std::span(told, PEOPLE)) {
            texts += std::count_if(writer.text, writer.text + writer.texts, [&](const Text& text) {
                return text.to == who || text.to == TO_GROUP;
            });
        }
        return at.system && texts >= LOG_HOLDS;
    }
    void write() {
        Told& own = told[self];
        if (!underWay.empty() || own.texts == MOST_TEXTS) return;
        const unsigned to =
            at.group && any(5) == 0 ? TO_GROUP : (self + 1 + any(PEOPLE - 1)) % PEOPLE;
        for (unsigned who = 0; who < PEOPLE; who++) {
            if ((to == who || to == TO_GROUP) && isLogFull(who)) return;
        }
        std::string words = "T" + std::to_string(self) + "." + std::to_string(own.texts) + ".";
        if (any(3) == 0) words.resize(20 + any(60), 'x');
        const std::string answer = app.sendText(addressOf(to).c_str(), words);
        note("> writes " + words.substr(0, 12) + " to " + addressOf(to) + ": " + answer);
        if (!answer.starts_with("2.01")) return;
        own.text[own.texts++].to = to;
        underWay = answer;
    }
    void waitUntil(uint32_t ms) {
        while (fleetUser_NowMs() < ms) {
            sim_RunFor(100);
            askHowItWent();
        }
    }
    void talk() {
        const bool calls = at.system && any(2) == 0;
        if (calls) note("> dials " + app.dial(addressOf((self + 1) % PEOPLE).c_str()));
        note("> talks");
        panel_Do("key talk down");
        wait(any(2) * 3000 + any(1500));
        panel_Do("key talk up");
        note("> talked");
        if (calls) app.hangUp();
    }
    void callForHelp() {
        note("> calls for help");
        simPanel_Hold("emergency", 1500);
        wait(any(5000));
        simPanel_Hold("emergency", 1500);
    }
    void lookElsewhere() {
        note("> looks at another channel");
        panel_Do(at.elsewhere);
        wait(any(3000));
        panel_Do("selector 1");
    }
    void act() {
        const uint32_t deed = any(12);
        if (deed < 6) {
            write();
        } else if (deed < 9) {
            talk();
        } else if (deed == 9) {
            note("> status " + app.sendStatus(addressOf((self + 1) % PEOPLE).c_str(), 3));
        } else if (deed == 10) {
            callForHelp();
        } else {
            lookElsewhere();
        }
    }
    static bool isTold() {
        const std::string shown = simPanel_Text();
        return shown.find("Clear") != std::string::npos || shown.find("End") != std::string::npos;
    }
    void live() {
        sim_OverhearPers([this](const TaskMessageBody& body) { receive(body); });
        waitUntil(BEGINS_MS);
        while (fleetUser_NowMs() < ENDS_MS) {
            act();
            uint32_t ms = fleetUser_NowMs() + any(6000);
            if (any(2) == 0) ms = (ms / 2000 + 1) * 2000 + any(150);
            waitUntil(ms);
        }
        waitUntil(CLEARS_MS);
        // At a site no text goes out while a colleague's call for help is still shown.
        for (int i = 0; i < 12 && at.system && isTold(); i++) simPanel_Press("left");
        waitUntil(IS_OVER_MS);
        sim_OverhearPers([](const TaskMessageBody&) {});
        EXPECT_EQ(underWay, "") << "nobody says how it went";
        for (unsigned i = 0; i < told[self].texts; i++) {
            const Text& text = told[self].text[i];
            const bool hasCome = text.to == TO_GROUP || text.come[text.to] != 0;
            EXPECT_TRUE(hasCome || !text.isSaidToArrive) << "his text " << i << " hasn't come";
        }
    }
};

}  // namespace

TEST(TextChance, NoTextComesTwiceOrIsSaidToHaveArrivedThatHasNot) {
    sim_PlaySeeds(5, [](uint32_t seed) {
        const Place& at = places[seed % std::size(places)];
        const FleetMemory<Told> memory(PEOPLE);
        std::optional<SimSite> site;
        if (at.site) site.emplace(at.site);
        std::vector<FleetRadio> radios;
        for (unsigned self = 0; self < PEOPLE; self++) {
            const auto lives = [&, self] {
                std::seed_seq seeds{seed, self};
                Person{
                    .at = at, .told = memory.records, .self = self, .chance = std::mt19937(seeds)}
                    .live();
            };
            const auto settings = [](Personality& pages) { pages.set(callPort_mode, 0, 0, 0); };
            if (at.system) {
                radios.push_back(sim_TrunkedRadio(
                    *at.system, [=](TrunkedRadio&) { lives(); }, settings));
            } else {
                radios.push_back(
                    simDmr_Radio(static_cast<SimDmrChannel>(at.channel), lives, settings));
            }
        }
        sim_Fleet(radios, seed);
    });
}
