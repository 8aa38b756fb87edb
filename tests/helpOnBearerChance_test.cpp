// A user, two applications and a terminal work a radio within moments of each other, and of its
// call for help over an outside bearer, which may hang, be slow or come and go meanwhile. Help is
// heard soon in any case, and afterwards calls work as before.
#include <random>

#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/board/gnssChip.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/calls/callEvents.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

constexpr char HELP[] = "emergency/v0/intent", INTENT[] = "voice/v0/talk/intent";
constexpr uint32_t ROUNDS = 8, OVER_MS = 8000;
constexpr uint32_t FOUND_MS = 12'000;
constexpr uint32_t LIES_MS = 17'000;   // before the radio calls by itself, unless he presses a key
constexpr uint32_t HEARD_MS = 25'000;  // whoever's datagrams are lost may lose a whole turn

struct Scene {
    std::mt19937 chance;
    SimSystem system;
    uint32_t lossPercent;
    bool falls;         // or he asks for help himself
    bool callsHimself;  // the alarm is a status alone
    SimDataTerminal terminal{};
    SimApplication app{}, second{41'000};
    SimBearer bearer{}, other{"other", 50'010};
    uint16_t lastId = 0x8000;
    bool isCutOff = false, isFound = false, isTold = false, isRefused = false;
    bool mayCallOthers = false;  // for help, since the alarm has reached nobody so far

    void readLines() {
        for (SimBearer* each : {&bearer, &other}) {
            for (const std::string& line : std::exchange(each->lines, {})) {
                isFound |= line.starts_with("position to ");
                isTold |= line.ends_with("-group:" + group() + ": 126");
                if (sim_Asked("DIARY", 0) != 0)
                    printf("%11s: %s\n", each->name.c_str(), line.c_str());
            }
        }
    }
    void note(const std::string& what) {
        readLines();
        if (sim_Asked("DIARY", 0) == 0) return;
        printf("%8u %s | %s\n", static_cast<unsigned>(osClock_Milliseconds()), what.c_str(),
               simPanel_Text().c_str());
        fflush(stdout);
    }

    void readDisplay() { isRefused |= simPanel_Text().starts_with("No emergency call"); }

    // Its answer isn't waited for.
    void ask(CoapCode method, const char* path, const std::string& payload = "") {
        app.send({.method = method, .path = path, .payload = payload, .id = ++lastId});
    }
    void dial(const std::string& target, bool forHelp = false) {
        mayCallOthers |= forHelp && emerg_IsActive() && !emerg_Bars({});
        api_Dial request = {.has_emergency = true, .emergency = forHelp};
        pbw_SetText(&request.has_target, request.target, target.c_str());
        ask(COAP_POST, "voice/v0/dialler", sim_Encoded(request));
    }
    void write(const std::string& to) {
        api_TextMessageSendRequest request{};
        pbw_SetText(&request.has_to, request.to, to.c_str());
        pbw_SetText(&request.has_text, request.text, "Hi");
        ask(COAP_POST, "text-msg/v0/messages/send", sim_Encoded(request));
    }
    const char* partner() const { return system == SIM_DMR ? "dmr-unit:9001" : "mpt-1343:41"; }
    void choose(const std::string& id) {
        api_BearerPreference choice = {.has_lasting = true, .lasting = true};
        pbw_SetText(&choice.has_id, choice.id, id.c_str());
        ask(COAP_PUT, "bearer/v0/preference", sim_Encoded(choice));
    }

    void act() {
        SimBearer& one = chance() % 4 != 0 ? bearer : other;
        const struct {
            const char* name;
            std::function<void()> act;
        } deeds[] = {
            {"key down", [] { panel_Do("talk on"); }},
            {"key up", [] { panel_Do("talk off"); }},
            {"left key", [] { simPanel_Press("left"); }},
            {"right key", [] { simPanel_Press("right"); }},
            {"dials", [&] { dial(partner()); }},
            {"dials a group", [&] { dial(system == SIM_DMR ? "dmr-group:101" : "mpt-1343:90"); }},
            {"answers", [&] { second.answer(); }},
            {"hangs up", [&] { app.hangUp(); }},
            {"talks", [&] { ask(COAP_PUT, INTENT); }},
            {"is silent", [&] { ask(COAP_DELETE, INTENT); }},
            {"terminal dials", [&] { terminal.dial("9001"); }},
            {"terminal hangs up", [&] { terminal.send("86"); }},
            {"dials for help elsewhere", [&] { dial(partner(), true); }},
            {"bearer talks", [&] { one.type("talk on"); }},
            {"bearer is quiet", [&] { one.type("talk off"); }},
            {"bearer calls", [&] { disturb(one, "call"); }},
            {"bearer calls the group", [&] { disturb(one, "call " + group()); }},
            {"bearer hangs up", [&] { disturb(one, "hangup"); }},
            {"bearer writes", [&] { one.type("text Hi"); }},
            {"bearer passes on an alarm", [&] { one.type("alarm"); }},
            {"writes", [&] { write(partner()); }},
            {"bearer is slow", [&] { one.delayMs = 300 + chance() % 1500; }},
            {"bearer hangs", [&] { one.isSilent = true; }},
            {"bearer refuses calls", [&] { one.codes["voice/dialler"] = 503; }},
            {"bearer refuses", [&] { refuse(one); }},
            {"bearer goes on", [&] { one.isSilent = false; }},
            {"no service", [&] { one.type("service off"); }},
            {"service", [&] { one.type("service on"); }},
            {"withdraws", [&] { ask(COAP_DELETE, ("bearer/v0/" + one.name).c_str()); }},
            {"joins", [&] { one.join(); }},
            {"is killed, and joins anew", [&] { restart(one); }},
            {"is chosen", [&] { choose(one.name); }},
        };
        constexpr uint32_t pauses[] = {0, 20, 50, 150, 400, 1500};
        const auto& deed = deeds[chance() % std::size(deeds)];
        note(one.name + ": " + deed.name);
        deed.act();
        sim_RunFor(pauses[chance() % std::size(pauses)]);
        readDisplay();
    }

    void refuse(SimBearer& one) {
        constexpr int codes[] = {400, 403, 404, 500, 503};
        const std::string paths[] = {"presence",
                                     "network",
                                     "radio",
                                     "voice/sessions",
                                     "voice/talk",
                                     "voice/talk/intent",
                                     "texts",
                                     "location",
                                     "affiliation",
                                     "statuses/messages/send",
                                     "statuses/messages/received",
                                     "voice/sessions/" + std::to_string(one.lastId + 1)};
        const std::string& path = paths[chance() % std::size(paths)];
        one.codes[path] = codes[chance() % std::size(codes)];
        note(path + ": " + std::to_string(one.codes[path]));
    }

    std::string group() const { return system == SIM_DMR ? "101" : "14192"; }
    // Its network ends no call for help, but for one that begins at the same moment.
    void disturb(SimBearer& one, const std::string& line) {
        if (one.sessionId != 0 && one.session.emergency) return;
        const size_t said = one.lines.size();
        one.type(line);
        for (size_t i = said; i < one.lines.size(); i++)
            isCutOff |= one.lines[i].starts_with("emergency call");
    }
    // It has forgotten its call.
    static void restart(SimBearer& one) {
        one.sessionId = 0;
        one.resources.clear();
        one.start();
        one.join();
    }
    bool isHeard() {
        readLines();
        return carriesHelp(bearer) || carriesHelp(other) || (callsHimself && isTold);
    }
    bool carriesHelp(SimBearer& one) const {
        const bool isGroups = std::string(one.session.called.uri[0]).ends_with("-group:" + group());
        return one.sessionId != 0 && one.session.emergency && one.hearsRadio() &&
               (isGroups || mayCallOthers);
    }

    // The chosen bearer may have gone, or have refused all attempts before it was well.
    void tryElse() {
        if (bearerSel_GetActive() == BEARER_OWN &&
            simPanel_Text().find("No service") != std::string::npos) {
            note("chooses");
            bearer.choose();
        }
        if (!std::exchange(isRefused, false)) return;
        note("HELP again");
        panel_Do("talk off");
        ask(COAP_PUT, HELP);
        sim_RunFor(500);
    }

    void callForHelp() {
        for (auto count = chance() % 4; count > 0; count--) act();
        isCutOff = isRefused = mayCallOthers = false;
        note(falls ? "falls" : "HELP");
        isFound = isTold = false;
        if (falls) {
            panel_Do("tilt 0 0 256");
            sim_RunFor(13'000 + chance() % 3000);
        } else {
            ask(COAP_PUT, HELP);
        }
        sim_RunFor(chance() % 2 ? chance() % 300 : 0);
        for (auto count = chance() % 4; count > 0; count--) act();
        sim_RunFor(chance() % 5000);
        note("all is well");
        for (SimBearer* each : {&bearer, &other}) {
            each->isSilent = false;
            each->delayMs = 0;
            each->codes.clear();
            each->type("service on");
            each->type("talk off");
        }
        if (app.get("bearer/v0/example").starts_with("4")) bearer.join();
        if (chance() % 2 != 0) panel_Do("talk off");  // or he lies on it
        ask(COAP_DELETE, INTENT);
        uint32_t ms = 0;
        const uint32_t mostMs = falls ? HEARD_MS + LIES_MS : HEARD_MS;
        for (; ms < mostMs && !isHeard(); ms += 100) {
            sim_RunFor(100);
            readDisplay();
            tryElse();
        }
        note("heard after " + std::to_string(ms));
        EXPECT_TRUE(ms < mostMs || isCutOff) << "nobody hears it";
        sim_RunFor(FOUND_MS);
        note("found: " + std::to_string(isFound));
        EXPECT_TRUE(isFound || isCutOff) << "nobody knows where he is";
        if (falls) panel_Do("tilt -256 0 0");
        panel_Do("talk off");
        for (SimBearer* each : {&bearer, &other}) disturb(*each, "hangup");
        app.del(HELP);
        sim_RunFor(OVER_MS);
        note("over");
        const bool goesOn = bearer.sessionId != 0 || other.sessionId != 0;  // that of his group
        EXPECT_TRUE(!callMgr_HasCall() || goesOn || isCutOff);
    }

    void expectCalls() {
        note("calls");
        for (SimBearer* each : {&bearer, &other}) {
            each->lossPercent = 0;
            each->type("hangup");
        }
        bearer.choose();
        sim_RunFor(3000);
        bearer.printed(1000);
        bearer.type("call " + group());
        EXPECT_TRUE(bearer.await("answered"));
        panel_Do("talk on");
        EXPECT_TRUE(bearer.await("talk"));
        panel_Do("talk off");
        EXPECT_TRUE(bearer.await("talk over"));
        bearer.type("hangup");
        sim_RunFor(3000);
    }

    void play() {
        gnssChip_SetPlace({48.1372, 11.5755});
        sim_RunFor(10'000);
        other.join();
        bearer.join();
        bearer.choose();
        for (uint32_t round = 0; round < ROUNDS && !testing::Test::HasFailure(); round++) {
            for (SimBearer* each : {&bearer, &other}) {
                each->groupsTalkOn = round % 2 != 0;
                each->random.seed(chance());
                each->lossPercent = lossPercent;
            }
            callForHelp();
            expectCalls();
        }
        sim_NewErrors();  // of requests that the bearer didn't answer
    }
};

}  // namespace

TEST(HelpOnBearerChance, IsHeardWhateverElseIsDoneAtThatMoment) {
    sim_PlaySeeds(4, [](uint32_t seed) {
        const SimSystem system = seed % 4 == 3 ? SIM_MPT : SIM_DMR;
        Personality pages = pages_Default();
        sim_PutIntoSystem(pages, system);
        const uint32_t lossPercent = seed % 2 != 0 ? 0 : 10;
        const uint32_t status = seed / 4 % 3;
        pages.set(numbering_emergencyStatus, system, 0, status);
        pages.set(dataOptions_alarmOn, system, 0, 1);
        pages.set(dataOptions_reportUnit, system, 0, 2000);
        const bool isStatusAlone = status == NUMBERING_EMERGENCY_STATUS_IN_PLACE_OF_CALL;
        const bool falls = seed / 8 % 4 == 0;
        if (falls) pages.set(manDown_feature, 1, 0, MAN_DOWN_FEATURE_ON);
        EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
            Scene{std::mt19937(seed), system, lossPercent, falls, isStatusAlone}.play();
        }));
    });
}
