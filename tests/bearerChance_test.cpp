// A radio at a trunking site, and an outside bearer that comes, goes, refuses and is slow while
// calls, texts, emergencies and registrations are under way on either. In the end each text has
// come once and only once, whoever has sent one knows what became of it, and calls work on both.
#include <algorithm>
#include <optional>
#include <random>

#include "pers/core/callArbiter.h"
#include "pers/records/inbox.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/trunkOptions.h"
#include "sim/board/gnssChip.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/huntScene.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/bearers/extCall.h"
#include "trunking/calls/callEvents.h"

namespace {

constexpr uint32_t STEPS = 60, SETTLED_MS = 100'000, REPORT_SECONDS = 20;
constexpr char RECEIVED[] = "text-msg/v0/messages/received";

struct Network {
    SimSystem system;
    const char* site;
    std::string unit, group;               // as the site takes them
    const char *application, *dispatcher;  // whom the radio calls: by an application, by its keys
};
const Network networks[] = {{SIM_DMR, "dmr", "2001", "101", "dmr-unit:2000", "2000"},
                            {SIM_MPT, "mpt", "200", "6000", "mpt-1343:39", "39"}};

struct Sent {
    std::string words, place;
};

struct Scene {
    const Network& network;
    SimSite& site;
    const SimSite* digital;  // beside it, in a system with both protocols
    TrunkedRadio& radio;
    std::mt19937 chance;
    SimApplication app{};
    SimBearer bearer{}, other{"other", 50'010};
    uint32_t texts = 0;
    std::vector<Sent> sent{};                           // by the application
    std::vector<std::string> fromSite{}, fromBearer{};  // for the radio
    std::map<std::string, std::vector<uint32_t>> received{};
    std::string bearerSaid{};
    size_t refused = 0;
    bool reportsPosition = false;
    bool isLossy = false;     // whoever hears no answer from the site repeats his message
    size_t offeredAgain = 0;  // so many of the bearer's, if it hasn't heard that they were taken

    void note(const std::string& what) {
        if (sim_Asked("DIARY", 0) == 0) return;
        printf("%s%6u %s\n", radio.trace.c_str(), static_cast<unsigned>(osClock_Milliseconds()),
               what.c_str());
        fflush(stdout);
        radio.trace.clear();
    }

    std::string newText(const char* from) { return from + std::to_string(++texts); }

    // Before ten others push them out.
    void readTexts() {
        const auto list = sim_Decoded<api_MessageList>(app.get(RECEIVED));
        for (const uint32_t id : std::span(list.id, list.id_count)) {
            const std::string text = app.text(std::string(RECEIVED) + "?id=" + std::to_string(id));
            std::vector<uint32_t>& ids = received[text.substr(0, text.rfind('\'') + 1)];
            if (std::ranges::count(ids, id) == 0) {
                ids.push_back(id);
                note("    received " + text);
            }
        }
        // Else the terminal alone gets what comes when eight are there.
        osMsg_Call<recQueue_Clear>(TASK_ID_PERS, uint8_t{0});
    }

    void listen(uint32_t ms) {
        for (uint32_t waited = 0; waited <= ms; waited += 1000) {
            radio.listen(std::min(ms - waited, 1000u));
            readTexts();
            for (SimBearer* each : {&bearer, &other}) {
                for (const std::string& line : std::exchange(each->lines, {})) {
                    note("    " + each->name + ": " + line);
                    bearerSaid += line + "\n";
                    refused += line.starts_with("not taken");
                }
            }
        }
    }

    void join() {
        if (!bearer.received["texts"].empty()) offeredAgain = fromBearer.size();
        note("joins " + bearer.join());
    }

    void act() {
        const auto number = static_cast<uint32_t>(chance() % 36);
        const auto types = [&](const std::string& line) {
            note("site: " + line);
            site.type(line);
        };
        const auto bearerTypes = [&](const std::string& line) {
            note("bearer: " + line);
            bearer.type(line);
        };
        const auto sends = [&](const char* message) {
            note(message);
            radio.send(message);
        };
        switch (number) {
            case 0:
            case 1:
            case 2:
            case 3: {
                const std::string words = newText("Out");
                sent.push_back({words, app.sendText(network.application, words)});
                return note("text " + words + " " + sent.back().place);
            }
            case 4:
            case 5:
                fromSite.push_back(newText("Site"));
                return types("text " + network.unit + " " + fromSite.back());
            case 6:
            case 7:
                fromBearer.push_back(newText("Bearer"));
                bearer.partner = texts % 4 == 0 ? "pstn:+441234" : "";
                return bearerTypes("text " + fromBearer.back());
            case 8:
                return note("status " + app.sendStatus(network.application, 1 + chance() % 9));
            case 9:
                return types("call " + network.unit);
            case 10:
                return types("call " + network.group);
            case 11:
                return types(chance() % 2 ? "clear" : "reregister");
            case 12:
                return bearerTypes(chance() % 2 ? "call" : "call " + network.group);
            case 13:
                return bearerTypes(chance() % 2 ? "hangup" : "talk on");
            case 14:
                return bearerTypes(chance() % 3 ? "service on" : "service off");
            case 15:
            case 16:
                return join();
            case 17:
                return note("withdraws " + bearer.withdraw());
            case 18:
            case 19:
            case 20:
                return note("chooses " + bearer.choose(chance() % 2));
            case 21:
                note("next bearer");
                return osMsg_Call<bearerSel_Next>(TASK_ID_PERS, REQUESTER_UI);
            case 22:
                bearer.isSilent = chance() % 2;
                return note(bearer.isSilent ? "bearer is silent" : "bearer speaks");
            case 23:
                bearer.delayMs = chance() % 2 ? static_cast<uint32_t>(chance() % 6000) : 0;
                return note("bearer delays " + std::to_string(bearer.delayMs));
            case 24: {
                constexpr uint32_t answers[] = {200, 200, 100, 180, 182, 486, 404};
                bearer.partnerAnswers = answers[chance() % std::size(answers)];
                note("dials, and is answered " + std::to_string(bearer.partnerAnswers));
                return radio.dial(network.dispatcher);
            }
            case 25:
                return sends(chance() % 2 ? "B202" : "B200");
            case 26:
                return sends("86");
            case 27:
            case 28: {
                const char* const key = chance() % 2 ? "talk on" : "talk off";
                note(key);
                panel_Do(key);
                return;
            }
            case 29:
                site.type(chance() % 2 ? "level -140" : "level -70");
                if (digital) digital->type(chance() % 2 ? "level -140" : "level -70");
                isLossy = true;
                return note("the site comes or goes");
            case 30: {
                const std::string next = std::to_string(bearer.lastId + 1);
                const std::string paths[] = {"voice/dialler",
                                             "presence",
                                             "texts/messages/send",
                                             "texts/messages/send/" + next,
                                             "texts/messages/received",
                                             "texts/messages/received/" + next,
                                             "texts/messages/received/" + next + "/content",
                                             "texts/messages/received/" + next + "/response",
                                             "voice/sessions",
                                             "network",
                                             "statuses/messages/send"};
                const std::string& path = paths[chance() % std::size(paths)];
                if (chance() % 2) {
                    bearer.codes[path] = chance() % 2 ? 500 : 503;
                } else {
                    bearer.codes.clear();
                }
                return note("bearer refuses " + path);
            }
            case 31:
                return note("the other joins " + other.join());
            case 32:
                return note("chooses the other " + other.choose(chance() % 2));
            case 33:
                note("asks for a call back");
                return radio.dial(std::string("*0*") + network.dispatcher);
            case 34:
                bearer.delivers = chance() % 2;
                bearer.partnerLiftsUp();
                return note(bearer.delivers ? "bearer delivers" : "bearer delivers no texts");
            default:
                note("emergency");
                if (chance() % 2) {
                    app.put("emergency/v0/intent");
                } else {
                    app.del("emergency/v0/intent");
                }
        }
    }

    void settle() {
        note("settles");
        panel_Do("talk off");
        app.del("emergency/v0/intent");
        bearer.delayMs = bearer.lossPercent = 0;
        bearer.delivers = true;
        bearer.partner.clear();
        bearer.partnerAnswers = 200;
        bearer.codes.clear();
        other.withdraw();
        join();
        bearer.type("service on");
        bearer.type("hangup");
        for (const char* line : {"level -70", "clear"}) site.type(line);
        if (digital) digital->type("level -140");
        radio.send("B200");
        radio.send("86");
        listen(SETTLED_MS);
        radio.send("86");
        listen(3000);
        bearerSaid += "settled\n";
    }

    // So often has a text come that somebody has sent to the radio.
    size_t timesCome(const std::string& words) {
        return received["received '" + words + "'"].size();
    }

    void examineReceived() {
        for (const std::string& words : fromSite) {
            const bool isTaken =
                site.hasPrinted("text \"" + words + "\" to " + own() + ": delivered");
            EXPECT_LE(timesCome(words), 1u) << words;
            EXPECT_GE(timesCome(words), size_t{isTaken}) << words;
        }
        size_t missing = 0;
        for (size_t i = 0; i < fromBearer.size(); i++) {
            missing += timesCome(fromBearer[i]) == 0;
            const bool mayRepeat = i < offeredAgain;
            EXPECT_LE(timesCome(fromBearer[i]), mayRepeat ? 9u : 1u) << fromBearer[i];
        }
        EXPECT_LE(missing, refused);
    }
    std::string own() const {
        return network.system == SIM_MPT ? "1/" + network.unit : network.unit;
    }

    void examine() {
        EXPECT_EQ(pers_BestPendingPriority(), 0u);
        EXPECT_FALSE(callMgr_HasCall());
        EXPECT_FALSE(simPanel_Text().ends_with("Cancel")) << simPanel_Text();
        const std::string status = app.sendStatus(network.application, 1);
        EXPECT_TRUE(status.starts_with("2.01")) << status;  // no earlier one is under way for ever
        for (const auto& [words, place] : sent) {
            const std::string line = ": " + words + "\n";
            const size_t times = (bearerSaid.find(line) != std::string::npos) +
                                 site.timesPrinted("dispatcher: text \"" + words + "\"");
            if (!place.starts_with("2.01 ")) {
                EXPECT_EQ(times, 0u) << words << " was refused: " << place;
                continue;
            }
            const std::string state = app.text(place);
            EXPECT_FALSE(state.starts_with("sending") || state.starts_with("queued"))
                << words << " " << state;
            EXPECT_LE(times, isLossy ? 4u : 1u) << words << " " << state;
            EXPECT_GE(times, size_t{state.starts_with("delivered '" + words)}) << words;
        }
        examineReceived();
    }

    void expectCalls(const char* where, const std::function<void()>& calledBy) {
        SCOPED_TRACE(where);
        note(std::string("calls on the ") + where);
        radio.heard();
        radio.dial(network.dispatcher);
        EXPECT_NE(radio.await("c4"), "") << "it reaches nobody";
        radio.send("86");
        listen(4000);
        radio.heard();
        calledBy();
        EXPECT_NE(radio.await("a4"), "") << "nobody reaches it";
        radio.send("B202");
        EXPECT_NE(radio.await("c5"), "");
        radio.send("86");
        listen(4000);
    }

    void play() {
        for (uint32_t step = 0; step < STEPS; step++) {
            act();
            listen(static_cast<uint32_t>(chance() % (chance() % 3 ? 3000 : 100)));
        }
        settle();
        bearer.choose();
        listen(5000);
        examine();
        if (reportsPosition) {
            bearer.lines.clear();
            listen(REPORT_SECONDS * 1500);
            EXPECT_NE(bearerSaid.find("position to ", bearerSaid.rfind("settled")),
                      std::string::npos);
        }
        expectCalls("bearer", [&] { bearer.type("call"); });
        bearer.withdraw();
        listen(3000);
        EXPECT_TRUE(radio.awaitService());
        expectCalls("site", [&] { site.type("call " + network.unit); });
    }
};

void playOn(const Network& network, uint32_t seed) {
    SimSite site(network.site);
    std::optional<SimSite> digital;
    if (network.system == SIM_MPT && seed / 4 % 2 != 0) digital.emplace("dmr");
    const bool reportsPosition = seed / 8 % 2 != 0;
    const auto mixProtocols = [&](Personality& pages) {
        if (reportsPosition) {
            pages.set(dataOptions_alarmOn, network.system, 0, 1);
            pages.set(dataOptions_reportPrefix, network.system, 0, network.system == SIM_MPT);
            pages.set(dataOptions_reportUnit, network.system, 0,
                      network.system == SIM_MPT ? 199 : 2000);
            pages.set(reportTriggers_everySeconds, 0, 0, REPORT_SECONDS);
        }
        if (!digital) return;
        huntScene_JoinProtocols(pages);
        huntScene_SetList(pages, SIM_MPT, {5, 105});
    };
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        Scene scene{.network = network,
                    .site = site,
                    .digital = digital ? &*digital : nullptr,
                    .radio = radio,
                    .chance = std::mt19937(seed)};
        scene.reportsPosition = reportsPosition;
        gnssChip_SetPlace({48.1372, 11.5755});
        scene.bearer.join();
        if (seed / 32 % 2 != 0) scene.bearer.choose();
        if (seed / 2 % 2 != 0) scene.bearer.lossPercent = scene.other.lossPercent = 10;
        scene.bearer.groupsTalkOn = seed / 16 % 2 != 0;
        scene.play();
        sim_NewErrors();  // of bearers that didn't answer
    };
    sim_TrunkedFleet(network.system, {part}, mixProtocols, seed);
}

}  // namespace

TEST(BearerChance, EachTextComesOnceAndCallsWorkOnBearerAndSite) {
    sim_PlaySeeds(2, [](uint32_t seed) { playOn(networks[seed % 2], seed); });
}
