// Plays scenes on several radios, and says what each one shows, hears and sends. One can be written
// for a doubt and played at once:
//
//     PLAY=scene build/fast/radio_tests --gtest_filter='Play.*'
//
//     system dmr                       # or mpt; without it they are on conventional channels
//     site repeater                    # that of the system is there anyway; a second one: dmr 2
//     look 10                          # ms from one look at a radio to the next, usually 100
//     set powerUp.channel 7            # in all records, or in the one whose number follows
//     set2 powerUp.channel 6           # of the second radio alone
//     pages DIRECTORY                  # settings other than those of a new radio
//     2.0 1 panel talk on              # second, radio, a command of "./radio panel"
//     3.5 2 press right down right     # keys
//     3.7 2 choose Texts/New text      # rows of menus, from the home screen on
//     4   2 port B083                  # a serial command, or a terminal's message in a system
//     4   1 type ^                     # these characters alone
//     5   1 dial dmr-unit:2002         # as an application; also: help, text, status, put, get, del
//     5   1 post notifications/v0 1A0548656C6C6F
//     6   site level -140              # all sites; site2: the second one
//
// "Is silent" comes half a second late, since DMR has gaps. "panel cut" takes the supply for a
// moment, "panel ignition off 1000" the ignition for a second. "crash" stops the radio as misuse
// does, and "watchdog" leaves no record of why. SEED=5 in front has each radio draw chances of its
// own.
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <memory>
#include <sstream>

#include "personality/pagePlaces.h"
#include "personality/pages.h"
#include "platform/osClock.h"
#include "sim/air/audioPage.h"
#include "sim/air/inStep.h"
#include "sim/board/panel.h"
#include "sim/cpu/runEnd.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simController.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/transmits.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"

namespace {

constexpr uint32_t AFTERWARDS_MS = 5000, DMR_GAP_MS = 500;

struct Deed {
    uint32_t ms;
    unsigned unit;  // 0: the sites
    size_t site;    // the one that is meant, from 1 on; 0: all
    std::string verb, rest;
};

struct Scene {
    std::optional<SimSystem> system;
    std::vector<std::pair<std::string, unsigned>> sites;  // with their numbers
    uint32_t lookMs = 100;
    std::string pages;
    std::vector<std::pair<unsigned, std::string>> settings;  // of which radio; 0: of all
    std::vector<Deed> deeds;
    unsigned radios = 0;
    uint32_t endMs = 0;
};

std::string restOf(std::istream& line) {
    std::string rest;
    std::getline(line >> std::ws, rest);
    return rest.substr(0, rest.find(" #"));
}

void readLine(Scene& scene, const std::string& text) {
    std::istringstream line(text);
    std::string first, who;
    if (!(line >> first) || first.starts_with('#')) return;
    if (first.starts_with("set")) {
        const int unit = atoi(first.c_str() + strlen("set"));
        return scene.settings.push_back({static_cast<unsigned>(unit), restOf(line)});
    }
    if (first == "look") return void(line >> scene.lookMs);
    if (first == "pages") return void(line >> scene.pages);
    if (first == "site" || first == "system") {
        unsigned number = 1;
        line >> who;
        if (!(line >> number)) number = 1;
        scene.sites.push_back({who, number});
        if (first == "system") scene.system = who == "dmr" ? SIM_DMR : SIM_MPT;
        return;
    }
    Deed deed{.ms = static_cast<uint32_t>(atof(first.c_str()) * 1000)};
    line >> who;
    if (who.starts_with("site")) {
        deed.site = static_cast<size_t>(atoi(who.c_str() + strlen("site")));
    } else {
        deed.unit = static_cast<unsigned>(atoi(who.c_str()));
        line >> deed.verb;
    }
    deed.rest = restOf(line);
    scene.radios = std::max(scene.radios, deed.unit);
    scene.endMs = std::max(scene.endMs, deed.ms + AFTERWARDS_MS);
    scene.deeds.push_back(deed);
}

Scene sceneOf(const std::string& text) {
    Scene scene;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) readLine(scene, line);
    std::ranges::stable_sort(scene.deeds, {}, &Deed::ms);
    return scene;
}

void read(Personality& pages, const std::string& directory, unsigned unit) {
    Complaints complaints;
    pages = pages_Read(SCHEMA_PAGE, directory, complaints, unit);
    for (const std::string& complaint : complaints) ADD_FAILURE() << complaint;
}

// "powerUp.channel 7", "selectiveCall.digits@2 5 1"
void change(Personality& pages, const std::string& setting) {
    std::istringstream words(setting);
    std::string name, value, element, complaint;
    std::getline(words, name, ' ');
    words >> value;
    const size_t dot = name.find('.'), at = std::min(name.find('@'), name.size());
    if (at < name.size()) element = name.substr(at + 1);
    const SchemaTable* table = pages.schema->find(name.substr(0, dot));
    if (table == nullptr) FAIL() << "no such table: " << setting;
    const auto field =
        std::ranges::find(table->fields, name.substr(dot + 1, at - dot - 1), &SchemaField::name);
    if (field == table->fields.end()) FAIL() << "no such field: " << setting;
    const Elements elements = personality_Elements(*field, value, complaint);
    if (!complaint.empty()) FAIL() << setting << ": " << complaint;

    size_t record = table->firstRecord, end = std::max<size_t>(pages.of(*table).size(), record + 1);
    if (words >> record) end = record + 1;
    for (; record < end; record++) {
        for (uint32_t i = 0; i < elements.size(); i++) {
            pages.set(table->id(static_cast<size_t>(field - table->fields.begin())), record,
                      i + static_cast<uint32_t>(atoi(element.c_str())), elements[i]);
        }
    }
}

using Sites = std::vector<std::unique_ptr<SimSite>>;

struct Done {  // by a radio's player, in all of its starts
    size_t byHand;
    uint32_t linesRead[8];  // of each site
};

struct Player;
struct HandDeed : SimEvent {  // hands also work a radio that is off, when no thread runs there
    Player* player;
    const Deed* deed;
};

struct Player {
    const Scene& scene;
    const Sites& sites;  // the first radio writes to them, and reads what they print
    unsigned unit;
    int diary;
    Done& done;
    std::unique_ptr<SimDataTerminal> terminal{};
    std::unique_ptr<SimController> controller{};
    std::unique_ptr<SimApplication> application{};
    uint32_t silentLooks = 0;
    std::string shown{}, heard = "speaker closed", sent = "is silent";
    std::vector<HandDeed> hands{};

    void note(const std::string& text) const {
        char head[40];
        const uint32_t ms = fleetUser_NowMs();
        snprintf(head, sizeof head, "%4u.%03u  %u  ", ms / 1000, ms % 1000, unit);
        const std::string line = head + text + "\n";
        if (write(diary, line.data(), line.size()) < 0) abort();
    }
    void noteNew(std::string& last, const std::string& now, const char* does) const {
        if (now != last) note(does + now);
        last = now;
    }

    static std::string bytesOf(const std::string& hex) {
        std::string bytes;
        for (size_t i = 0; i + 1 < hex.size(); i += 2)
            bytes += static_cast<char>(std::stoi(hex.substr(i, 2), nullptr, 16));
        return bytes;
    }
    std::string doAsApplication(const Deed& deed) {
        std::istringstream words(deed.rest);
        std::string to;
        words >> to;
        SimApplication& app = *application;
        if (deed.verb == "dial") return app.dial(to.c_str());
        if (deed.verb == "help") return app.put("emergency/v0/intent");
        if (deed.verb == "text") return app.sendText(to.c_str(), restOf(words));
        if (deed.verb == "status")
            return app.sendStatus(to.c_str(), static_cast<uint32_t>(atoi(restOf(words).c_str())));
        if (deed.verb == "post") return app.post(to, bytesOf(restOf(words)));
        if (deed.verb == "get") return app.get(to);
        if (deed.verb == "put") return app.put(to, restOf(words));
        if (deed.verb == "del") return app.del(to);
        ADD_FAILURE() << "no such deed: " << deed.verb;
        return "";
    }
    void perform(const Deed& deed) {
        note("> " + deed.verb + (deed.verb.empty() ? "site " : " ") + deed.rest);
        if (deed.unit == 0) {
            for (size_t i = 0; i < sites.size(); i++) {
                if (deed.site == 0 || deed.site == i + 1) sites[i]->type(deed.rest);
            }
        } else if (deed.verb == "panel") {
            const PanelAnswer answer = panel_Do(deed.rest.c_str());
            if (!answer.text.empty()) note(answer.text);
        } else if (deed.verb == "crash") {
            // Whoever waits for the radio takes such an end for a fault of the test.
            runEnd_Watch([](RunEnd) { runEnd_Leave(RUN_END_WATCHDOG); });
            sysErr_FatalStop();
        } else if (deed.verb == "watchdog") {
            runEnd_Leave(RUN_END_WATCHDOG);
        } else if (deed.verb == "press") {
            simPanel_Press(deed.rest);
        } else if (deed.verb == "choose") {
            user_Chooses(deed.rest);
        } else if (deed.verb == "type") {
            terminal ? terminal->type(deed.rest) : controller->type(deed.rest);
        } else if (deed.verb == "port") {
            terminal ? terminal->send(deed.rest) : controller->send(deed.rest);
        } else {
            note("is answered " + doAsApplication(deed));
        }
    }

    static void doByHand(SimEvent* event) {
        const auto* hand = static_cast<HandDeed*>(event);
        hand->player->done.byHand++;
        hand->player->perform(*hand->deed);
    }
    static void endSwitchedOff(SimEvent* event) {
        static_cast<HandDeed*>(event)->player->note("is off");
        _exit(EXIT_SUCCESS);
    }

    void look() {
        silentLooks = sim_TransmitsWithin(scene.lookMs) ? 0 : silentLooks + 1;
        const bool isBetweenBursts = silentLooks > 0 && silentLooks * scene.lookMs <= DMR_GAP_MS;
        if (!isBetweenBursts) noteNew(sent, silentLooks == 0 ? "sends" : "is silent", "");
        noteNew(shown, simPanel_Text(), "shows ");
        std::string audio = audioPage_Text();
        std::ranges::replace(audio, '\n', ' ');
        audio.resize(audio.find_last_not_of(' ') + 1);
        noteNew(heard, audio, "hears ");
        if (terminal) terminal->listen(0);
        const std::string port = terminal ? terminal->heard() : controller->heard();
        if (!port.empty()) note("port: " + port);
        if (unit != 1) return;
        for (size_t i = 0; i < sites.size(); i++) {
            sites[i]->skipped = done.linesRead[i];
            std::istringstream lines(sites[i]->printed());
            for (std::string line; std::getline(lines, line);) {
                if (line.find(" Voice ") == line.npos) note("site " + line);
            }
            sites[i]->skipPrinted();
            done.linesRead[i] = sites[i]->skipped;
        }
    }

    void play() {
        note("starts");
        terminal.reset(scene.system ? new SimDataTerminal : nullptr);
        controller.reset(scene.system ? nullptr : new SimController);
        application.reset(new SimApplication);
        const uint32_t beginMs = fleetUser_NowMs();
        const auto after = [&](uint32_t ms) {
            return simClock_Now() + osClock_MsToRaw(std::max(ms, beginMs) - beginMs);
        };
        hands.reserve(scene.deeds.size());  // they stay where they are
        size_t place = 0;
        for (const Deed& deed : scene.deeds) {
            if (deed.unit != unit || deed.verb != "panel" || place++ < done.byHand) continue;
            hands.push_back({{.run = doByHand}, this, &deed});
            simClock_At(&hands.back(), after(deed.ms));
        }
        HandDeed end{{.run = endSwitchedOff}, this};
        simClock_At(&end, after(scene.endMs + scene.lookMs * 2));
        for (const Deed& deed : scene.deeds) {
            if (std::max(deed.unit, 1u) != unit || deed.ms < beginMs || deed.verb == "panel")
                continue;
            while (fleetUser_NowMs() < deed.ms) look();
            perform(deed);
        }
        while (fleetUser_NowMs() < scene.endMs) look();
        if (const std::string errors = sim_NewErrors(); !errors.empty()) note("errors " + errors);
    }
};

void play(const Scene& scene, int diary) {
    Sites sites;
    for (const auto& [kind, number] : scene.sites)
        sites.push_back(std::make_unique<SimSite>(kind.c_str(), number));
    ASSERT_LE(sites.size(), std::size(Done{}.linesRead));
    const FleetMemory<Done> memory(scene.radios + 1);
    Done* done = memory.records;
    std::vector<FleetRadio> radios;
    for (unsigned unit = 1; unit <= scene.radios; unit++) {
        radios.push_back(
            {[&, unit] {
                 eachStart_Run([&] { Player{scene, sites, unit, diary, done[unit]}.play(); });
             },
             [&, unit](Personality& pages) {
                 if (!scene.pages.empty()) read(pages, scene.pages, unit);
                 if (scene.system) sim_PutIntoSystem(pages, *scene.system);
                 for (const auto& [whose, setting] : scene.settings) {
                     if (whose == 0 || whose == unit) change(pages, setting);
                 }
             }});
    }
    sim_Fleet(radios, sim_Asked("SEED", 0));
}

}  // namespace

TEST(Play, SaysWhatEachRadioShowsHearsAndSends) {
    if (const char* name = getenv("PLAY")) {
        std::ifstream file(name);
        std::stringstream text;
        text << file.rdbuf();
        return play(sceneOf(text.str()), STDOUT_FILENO);
    }
    FILE* diary = tmpfile();
    play(sceneOf("3 1 panel talk on\n"
                 "4 2 panel ignition off 1000\n"
                 "8 1 panel talk off\n"),
         fileno(diary));
    rewind(diary);
    std::string told;
    for (char line[200]; fgets(line, sizeof line, diary) != nullptr;) {
        constexpr size_t TIME = 10;
        if (strstr(line, " 2  starts") || strstr(line, " hears ") || strstr(line, " sends"))
            told += &line[TIME];
    }
    fclose(diary);
    EXPECT_EQ(told,
              "2  starts\n"
              "1  sends\n"
              "2  hears speaker open, level 207, no tone, 440.1000 MHz\n"
              "2  hears speaker closed\n"
              "2  starts\n"
              "2  hears speaker open, level 207, no tone, 440.1000 MHz\n"
              "2  hears speaker closed\n");
}
