#include "sim/testing/fleetUser.h"

#include <algorithm>

#include "cp/task/stunKill.h"
#include "pers/calls/serviceWords.h"
#include "pers/core/everyMode.h"
#include "pers/core/modes.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionKeyMessages.h"
#include "pers/interface/functionMessages.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/ports.h"
#include "settings/position.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "settings/trunkOptions.h"
#include "sim/air/inStep.h"
#include "sim/board/flashCells.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/cpu/runEnd.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simController.h"
#include "sim/testing/soak.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint16_t CHANNEL_SIMPLEX = 1, CHANNEL_SELECTIVE = 5, CHANNEL_REPEATER = 7;  // records
constexpr uint16_t PROFILE_ANALOG = 1, PROFILE_SELECTIVE = 2;
constexpr uint32_t REPEATER_HZ = 445'100'000;
constexpr unsigned UNIT_WITH_FRAMES = 5;
// An update that is activated later may still restart the radio when all should be calm.
constexpr uint32_t UPDATE_MS = 60'000;
constexpr uint32_t RINGS = 180, CONNECTED = 200;
constexpr char TALK[] = "voice/v0/talk/intent", EMERGENCY[] = "emergency/v0/intent";

// Circles north of where the radios stand, a tenth of a degree apart.
constexpr struct {
    uint32_t kind, value;
} zones[] = {
    {ZONE_ACTION_KIND_CHANNEL, CHANNEL_SELECTIVE},
    {ZONE_ACTION_KIND_CHANNEL, CHANNEL_REPEATER},
    {ZONE_ACTION_KIND_SCAN_LIST, 1},
    {ZONE_ACTION_KIND_CALL, 1},
    {ZONE_ACTION_KIND_OUTPUT_ON, 25},
    {ZONE_ACTION_KIND_TRUNKED, SIM_MPT},
    {ZONE_ACTION_KIND_BEARER, 3},
    {ZONE_ACTION_KIND_ALARM_ON, 0},
};
constexpr RadioFunction switchable[] = {
    FUNCTION_OUTSIDE_ALERT, FUNCTION_PUBLIC_ADDRESS, FUNCTION_TALK_AROUND, FUNCTION_DO_NOT_DISTURB,
    FUNCTION_MONITOR_HELD,  FUNCTION_MONITOR_TIMED,  FUNCTION_LOW_POWER,   FUNCTION_SCRAMBLER,
    FUNCTION_PRIVACY,       FUNCTION_CALL_QUEUING,
};
constexpr const char* dmrHabits[] = {"fullResponse",  "lateEntry",    "acksFirst",
                                     "clearsAll",     "frequencies",  "gatewayAcks",
                                     "silentDecline", "standardOnly", "plainGrants"};
constexpr char OUTSIDE_ALL_ZONES[] = "gnss fix 47.5 8.25";

constinit struct { uint32_t flashStepsLeft; } self{};

// --- Chance

uint32_t between(FleetUser& user, uint32_t least, uint32_t most) {
    return least + user.chance() % (most - least + 1);
}
bool oneIn(FleetUser& user, uint32_t times) { return user.chance() % times == 0; }
std::string oneOf(FleetUser& user, std::initializer_list<const char*> choices) {
    return choices.begin()[user.chance() % choices.size()];
}
std::string numberBetween(FleetUser& user, uint32_t least, uint32_t most) {
    return std::to_string(between(user, least, most));
}
std::string anyWords(FleetUser& user, uint32_t longest) {
    std::string words(between(user, 1, longest), ' ');
    for (char& letter : words) letter = static_cast<char>(between(user, 'a', 'z'));
    return words;
}
// Also the own one, and one that nobody has.
unsigned anyUnit(FleetUser& user) { return between(user, 1, FLEET_RADIOS + 1); }

std::string numberOf(unsigned unit) {
    return std::to_string(fleetUser_Place() == AT_MPT_SITE ? 39 + unit : 2000 + unit);
}
std::string anyNumber(FleetUser& user) {
    if (!oneIn(user, 3)) return numberOf(anyUnit(user));
    return fleetUser_Place() == AT_MPT_SITE ? oneOf(user, {"90", "91", "39", "012345678"})
                                            : oneOf(user, {"*1*101", "*1*102", "2000", "0112345"});
}
std::string anyAddress(FleetUser& user) {
    if (!oneIn(user, 3)) return fleetUser_AddressOf(anyUnit(user));
    return fleetUser_Place() == AT_MPT_SITE ? "mpt-1343:90" : "dmr-group:101";
}

// --- Hands

bool isTrunked() { return fleetUser_Place() <= AT_MPT_SITE; }

void doMeanwhile(FleetUser& user);

// As long as a hand needs. What doesn't need it happens meanwhile.
void wait(FleetUser& user, uint32_t ms) {
    user.waitUntil(fleetUser_NowMs() + ms);
    if (oneIn(user, 30) && fleetUser_NowMs() < user.playsUntilMs) doMeanwhile(user);
}

void panel(FleetUser& user, const std::string& command) {
    user.note("  " + command);
    const PanelAnswer answer = panel_Do(command.c_str());
    if (answer.refused) user.note("  " + answer.text);
}

// Meanwhile he does other things.
void keep(FleetUser& user, const std::string& command, uint32_t ms, const std::string& undo) {
    panel(user, command);
    user.toUndo.emplace_back(fleetUser_NowMs() + ms, undo);
}

void undoUntil(FleetUser& user, uint32_t ms) {
    for (const auto& [dueMs, command] : user.toUndo) {
        if (dueMs <= ms) panel(user, command);
    }
    std::erase_if(user.toUndo, [ms](const auto& entry) { return entry.first <= ms; });
}

void press(FleetUser& user, const std::string& key) {
    panel(user, "key " + key);
    wait(user, between(user, 130, 400));
}

void pressDigits(FleetUser& user, const std::string& digits) {
    for (const char digit : digits)
        press(user, digit == '*' ? "star" : digit == '#' ? "hash" : std::string(1, digit));
}

void goHome(FleetUser& user) {
    if (simPanel_Text().ends_with("OK")) press(user, "right");
    for (int i = 0; i < 12 && !simPanel_Text().ends_with("  Menu"); i++) {
        keep(user, "key left down", i % 4 == 3 ? 1200 : 60, "key left up");
        wait(user, i % 4 == 3 ? 1500 : 300);
    }
}

// From the home screen through the menus, as far as they offer these rows.
bool choose(FleetUser& user, std::initializer_list<std::string> rows) {
    goHome(user);
    press(user, "right");
    for (const std::string& row : rows) {
        wait(user, 200);
        for (int i = 0; simPanel_Text().find("[" + row) == std::string::npos; i++) {
            if (i == 16 || simPanel_Text().find('[') == std::string::npos) return false;
            press(user, "down");
            wait(user, 150);
        }
        press(user, "right");
    }
    return true;
}

SimApplication& applicationOf(FleetUser& user) {
    if (!user.application) user.application.emplace(between(user, 40'001, 40'020));
    return *user.application;
}

SimDataTerminal& terminalOf(FleetUser& user) {
    if (!user.terminal) user.terminal.emplace(isTrunked() && user.unit == UNIT_WITH_FRAMES);
    return *user.terminal;
}

void command(FleetUser& user, const std::string& text) {
    user.note("  serial " + text);
    if (isTrunked()) return terminalOf(user).send(text);
    terminalOf(user).type(simController_Frame(text));
}

void typeAtSite(FleetUser& user, FleetPlace site, const std::string& line) {
    user.note("  site " + std::to_string(site) + ": " + line);
    user.world.sites[site].type(line);
}

// --- What people do

void pressKeys(FleetUser& user) {
    for (uint32_t keys = between(user, 1, 12); keys > 0; keys--) {
        const std::string key =
            oneIn(user, 4) ? numberBetween(user, 0, 9)
                           : oneOf(user, {"right", "right", "right", "left", "up", "down", "down",
                                          "down", "star", "hash", "f1", "f2", "f3", "f4"});
        if (oneIn(user, 15)) {
            keep(user, "key " + key + " down", between(user, 500, 2500), "key " + key + " up");
        } else {
            press(user, key);
        }
    }
}

void turnKnobs(FleetUser& user) {
    if (oneIn(user, 4)) {  // an accessory's keys for the channel
        const std::string line = oneOf(user, {"line 34", "line 35"});
        return keep(user, line + " 1", 300, line + " 0");
    }
    panel(user, oneIn(user, 2) ? "knob " + numberBetween(user, 0, 100)
                               : "selector " + numberBetween(user, 1, 6));
}

void talk(FleetUser& user) {
    const uint32_t ms = oneIn(user, 30) ? 70'000 : between(user, 20, oneIn(user, 3) ? 400 : 6000);
    if (oneIn(user, 4)) return keep(user, "talk on", ms, "talk off");
    if (oneIn(user, 4)) return keep(user, "bt talk Headset on", ms, "bt talk Headset off");
    if (oneIn(user, 8)) return keep(user, "line 32 1", ms, "line 32 0");  // the foot switch
    keep(user, "key talk down", ms, "key talk up");
}

// For longer than a call may last.
void converse(FleetUser& user) {
    for (uint32_t over = 0, ms = fleetUser_NowMs(); over < 20; over++) {
        const uint32_t endMs = ms + between(user, 500, 8000);
        user.toUndo.emplace_back(ms, "key talk down");
        user.toUndo.emplace_back(endMs, "key talk up");
        ms = endMs + between(user, 100, 12'000);
    }
}

void dial(FleetUser& user) {
    if (!isTrunked()) {
        const unsigned unit = anyUnit(user);
        if (fleetUser_Place() == ON_ANALOG)
            return command(user, "d0" + std::to_string(12344 + unit));
        return command(user, oneOf(user, {"d7", "d91", "d92"}) + numberOf(unit));
    }
    std::string number = oneOf(user, {"", "", "", "", "", "", "", "*8*", "*9*", "*11*", "*12*",
                                      "*13*", "*31*", "*05*", "*0*", "*2*48*"});
    number += anyNumber(user);
    if (oneIn(user, 2)) {
        user.note("  terminal dials " + number);
        return terminalOf(user).dial(number);
    }
    goHome(user);
    pressDigits(user, number + "#");
}

void answer(FleetUser& user) {
    if (oneIn(user, 2)) return user.note("  " + applicationOf(user).answer());
    if (isTrunked() && oneIn(user, 2)) return command(user, "B202");
    press(user, "talk");
}

void hangUp(FleetUser& user) {
    if (oneIn(user, 3)) return user.note("  " + applicationOf(user).hangUp());
    if (oneIn(user, 2)) return command(user, isTrunked() ? "86" : "c");
    press(user, "left");
}

void write(FleetUser& user) {
    if (!choose(user, {"Texts", "New text"})) return;
    pressDigits(user, numberBetween(user, 2, 999'999));
    for (uint32_t keys = between(user, 2, 5); keys > 0; keys--) press(user, "right");
}

void askColleague(FleetUser& user) {
    if (isTrunked() || oneIn(user, 3)) {
        if (!choose(user, {"Statuses"})) return;
    } else if (!choose(user,
                       {"Calls", oneOf(user, {"Call alert", "Radio check", "Call a unit"})})) {
        return;
    }
    for (uint32_t rows = between(user, 0, 3); rows > 0; rows--) press(user, "down");
    press(user, "right");
    if (isTrunked()) pressDigits(user, anyNumber(user) + "#");
}

// His contacts and lists, his settings, where he is: one row after the other, with what he types.
void useMenu(FleetUser& user) {
    if (!choose(user, {oneOf(user, {"My groups", "Scan", "Scan", "Contacts", "My contacts",
                                    "My contacts", "Calls", "Texts", "Call log", "Position",
                                    "Settings", "Radio info"})}))
        return;
    for (uint32_t rows = between(user, 1, 7); rows > 0; rows--) {
        for (uint32_t downs = between(user, 0, 4); downs > 0; downs--) press(user, "down");
        if (oneIn(user, 3)) pressDigits(user, numberBetween(user, 2, 99));
        press(user, "right");
    }
}

void set(FleetUser& user, RadioFunction function, FunctionAction action) {
    user.note("  function " + std::to_string(function) + " " + std::to_string(action));
    pers_PostFor(REQUESTER_UI, FunctionRequest{.function = function, .action = action});
}

// As keys, lines and applications do.
void useFunction(FleetUser& user) {
    if (oneIn(user, 2)) {
        const RadioFunction function = switchable[user.chance() % std::size(switchable)];
        return set(user, function, oneIn(user, 3) ? FUNCTION_OFF : FUNCTION_ON);
    }
    const FixedFunctionRequest request{.function = between(user, 9, 57),
                                       .parameters = {static_cast<uint16_t>(user.chance() % 3)}};
    user.note("  fixed function " + std::to_string(request.function) + " " +
              std::to_string(request.parameters[0]));
    pers_PostFor(REQUESTER_UI, request);
}

void watchOver(FleetUser& user, bool isOn) {
    user.note(isOn ? "  is watched over" : "  isn't watched over");
    pers_PostFor(REQUESTER_UI, AlarmEnable{.enabled = isOn, .code = ALARM_SWITCHED_BY_USER});
}
void workAlone(FleetUser& user) { watchOver(user, !oneIn(user, 4)); }

void raiseAlarm(FleetUser& user) {
    if (oneIn(user, 3)) return user.note("  " + applicationOf(user).put(EMERGENCY));
    if (oneIn(user, 3)) return keep(user, "line 33 1", between(user, 100, 3000), "line 33 0");
    keep(user, "key emergency down", between(user, 800, 2500), "key emergency up");
}

void endAlarm(FleetUser& user) { user.note("  " + applicationOf(user).del(EMERGENCY)); }

void changeChannel(FleetUser& user) {
    if (isTrunked()) return terminalOf(user).dial("*62*" + numberBetween(user, 1, 3));
    command(user, oneOf(user, {"g010001", "g010005", "g010005", "g010011", "g020001", "g020002",
                               "g030011", "g040001", "g040002", "g040011"}));
}

void chooseAnyGroup(FleetUser& user) {
    const std::string group = numberBetween(user, 101, 103);
    if (!isTrunked()) return command(user, "d8" + group);
    choose(user, {"Groups",
                  "Group " + (fleetUser_Place() == AT_MPT_SITE ? "60" + group.substr(1) : group)});
}

// By a text to its radio, which sends one back; or he tells his own.
void askWhereSomebodyIs(FleetUser& user) {
    if (oneIn(user, 3)) return user.note("  " + applicationOf(user).post("location/v0"));
    if (!isTrunked())
        return command(user, "a052060000200" + std::to_string(anyUnit(user)) + "GPGGA");
    terminalOf(user).dial(oneOf(user, {"*23*1*", "*24*1*"}) + anyNumber(user));
}

// What a site keeps for him, or the radio: whom to lead calls to, whether he may be called.
void dialAWish(FleetUser& user) {
    if (!isTrunked()) return;
    const std::string wish =
        oneOf(user, {"*41*", "*413*", "*49#", "*48#", "*23*1#", "*53#", "*461#", "*462#"});
    terminalOf(user).dial(wish.ends_with('#') ? wish : wish + numberOf(anyUnit(user)));
}

void meetOthers(FleetUser& user) { user.goTo(user.meetsAt); }
void wander(FleetUser& user) { user.goTo(static_cast<FleetPlace>(user.chance() % FLEET_PLACES)); }

// --- What comes and goes

void applicationCalls(FleetUser& user) {
    const std::string address = anyAddress(user);
    user.note("  " + address + ": " + applicationOf(user).dial(address.c_str()));
}

void applicationWrites(FleetUser& user) {
    SimApplication& app = applicationOf(user);
    const std::string address = anyAddress(user);
    user.note("  " + address + ": " +
              (oneIn(user, 3) ? app.sendStatus(address.c_str(), between(user, 1, 30))
                              : app.sendText(address.c_str(), anyWords(user, 60))));
}

void applicationTalks(FleetUser& user) {
    applicationOf(user).put(TALK);
    wait(user, between(user, 20, 3000));
    applicationOf(user).del(TALK);
}

void applicationObserves(FleetUser& user) {
    applicationOf(user).observe(
        oneOf(user, {"voice/v0/sessions/active", "voice/v0/talk", "location/v0", "network/v0",
                     "emergency/v0", "text-msg/v0/messages/received/latest", "audio/v0/volume"}));
    user.application->received.clear();
}

void applicationErrs(FleetUser& user) {
    SimApplication& app = applicationOf(user);
    app.pester(static_cast<uint32_t>(user.chance()), 30);
}

void applicationGoes(FleetUser& user) { user.application.reset(); }

void terminalAsks(FleetUser& user) {
    if (!isTrunked()) {
        return command(user, oneOf(user, {"q",
                                          "qa",
                                          "q70",
                                          "f052",
                                          "f81",
                                          "f80",
                                          "f071",
                                          "f079",
                                          "d1123",
                                          "f51",
                                          "f50",
                                          "f054",
                                          "f20",
                                          "f21",
                                          "f22",
                                          "s0500002002Hello",
                                          "a0520400002003Hello",
                                          "d8101",
                                          "d98200201",
                                          "q01",
                                          "c"}));
    }
    const std::string party = fleetUser_Place() == AT_MPT_SITE ? "0100C900" : "0007D200";
    const std::string messages[] = {"B003",
                                    "B001",
                                    "B086",
                                    "80" + party + "05",
                                    "81" + party + "F74869",
                                    "A4" + party + "08",
                                    "A4" + party + "18",
                                    "A348656C6C6F",
                                    "A6" + party,
                                    "B200",
                                    "B60183",
                                    "010100",
                                    "01010E"};
    command(user, messages[user.chance() % std::size(messages)]);
}

void terminalGoes(FleetUser& user) { user.terminal.reset(); }

void pairHeadset(FleetUser& user) {
    panel(user, "bt near Headset");
    if (!choose(user, {"Bluetooth", "Search"})) return;
    wait(user, 4000);
    press(user, "right");
}

void moveHeadset(FleetUser& user) {
    panel(user, "bt " + oneOf(user, {"near", "near", "away", "connect", "drop", "audio-off"}) +
                    " Headset");
}

void changeBearer(FleetUser& user) {
    if (!isTrunked()) return;
    const bool isOther = oneIn(user, 3);
    std::optional<SimBearer>& bearer = isOther ? user.otherBearer : user.bearer;
    if (!bearer) {
        isOther ? bearer.emplace("other", 50'010) : bearer.emplace();
        bearer->random.seed(user.chance());
        bearer->partnerAnswers = oneIn(user, 3) ? RINGS : CONNECTED;
        bearer->lossPercent = oneIn(user, 3) ? 10 : 0;
        bearer->delayMs = oneIn(user, 3) ? between(user, 20, 800) : 0;
        user.note("  joins: " + bearer->join());
    } else if (oneIn(user, 3)) {
        user.note("  is chosen: " + bearer->choose(oneIn(user, 2)));
    } else if (oneIn(user, 5)) {
        if (bearer->withdraw().starts_with("2")) bearer.reset();
    } else if (oneIn(user, 4)) {
        bearer->partnerLiftsUp();
    } else {
        bearer->typeAnything();
    }
}

// Whom the user has chosen would be waited for, though he has gone.
void leaveBearers(FleetUser& user) {
    if (user.bearer) user.bearer->withdraw();
    if (user.otherBearer) user.otherBearer->withdraw();
    const api_BearerPreference nobody = {.has_id = true, .has_lasting = true, .lasting = true};
    if (isTrunked()) user.inspector.put("bearer/v0/preference", sim_Encoded(nobody));
}

// --- What befalls it

// Behind a hill, or into a garage.
void loseSight(FleetUser& user) {
    const uint32_t longest = oneIn(user, 5) ? 90'000 : 8000;
    keep(user, "away on", between(user, 200, longest), "away off");
}

void drive(FleetUser& user) {
    if (oneIn(user, 4)) return panel(user, "gnss " + oneOf(user, {"none", "silent"}));
    const double latitude = 47.6 + 0.1 * between(user, 0, std::size(zones) - 1);
    keep(user, "gnss fix " + std::to_string(latitude) + " 8.25", between(user, 2000, 40'000),
         OUTSIDE_ALL_ZONES);
}

void dispatch(FleetUser& user) {
    if (!isTrunked()) return;
    const bool isMpt = fleetUser_Place() == AT_MPT_SITE;
    const std::string unit = std::to_string((isMpt ? 199 : 2000) + user.unit);
    const std::string group = isMpt ? "6000" : "101";
    const std::string lines[] = {"call " + unit,
                                 "call " + group,
                                 "call " + group + " emergency",
                                 "status " + unit + " 3",
                                 "text " + unit + " " + anyWords(user, 40),
                                 "clear",
                                 "reregister",
                                 isMpt ? "serial " + unit : "ping " + unit,
                                 isMpt ? "vote 21" : "locate " + unit,
                                 isMpt ? "call 8191 broadcast" : "groups " + unit + " 102 103"};
    typeAtSite(user, fleetUser_Place(), lines[user.chance() % std::size(lines)]);
}

void fade(FleetUser& user) {
    const auto site = static_cast<FleetPlace>(user.chance() % std::size(user.world.sites));
    const bool isWeak = oneIn(user, 3), losesWords = oneIn(user, 3);
    typeAtSite(user, site, "level -" + (isWeak ? numberBetween(user, 100, 130) : "70"));
    typeAtSite(user, site, "errors " + (losesWords ? numberBetween(user, 1, 40) : "0"));
}

// Heat, a weak battery, a fall, or what is plugged in.
void changeSurroundings(FleetUser& user) {
    constexpr struct {
        const char *command, *undo;
    } changes[] = {{"temp 90", "temp 25"},
                   {"supply 6400", "supply 7400"},
                   {"accessory in", "accessory out"},
                   {"tilt 0 0 256", "tilt -256 0 0"}};
    const auto& change = changes[user.chance() % std::size(changes)];
    keep(user, change.command, between(user, 500, 40'000), change.undo);
}

// All who are at a site have to change over to its neighbour, and later to come back.
void changeSites(FleetUser& user) {
    const auto site = static_cast<FleetPlace>(user.chance() % AT_REPEATER);
    const bool isNear = oneIn(user, 2);
    user.note("  neighbour " + std::to_string(site) + (isNear ? " is near" : " is far"));
    user.world.neighbours[site].type(isNear ? "level -80" : "level -140");
    typeAtSite(user, site, isNear ? "level -" + numberBetween(user, 105, 140) : "level -70");
}

// A radio that couldn't register for long tries again only after a minute.
void changeManners(FleetUser& user) {
    const auto site = static_cast<FleetPlace>(user.chance() % AT_REPEATER);
    if (oneIn(user, 4)) return typeAtSite(user, site, "forget");
    if (oneIn(user, 4)) return typeAtSite(user, site, "move " + oneOf(user, {"5", "9", "40"}));
    if (oneIn(user, 4)) return typeAtSite(user, site, "random " + oneOf(user, {"0", "3", "20"}));
    if (site == AT_DMR_SITE && oneIn(user, 2)) {
        const std::string habit = dmrHabits[user.chance() % std::size(dmrHabits)];
        return typeAtSite(user, site, "habit " + habit + (oneIn(user, 2) ? " on" : " off"));
    }
    typeAtSite(user, site, "answer " + oneOf(user, {"refuse", "queue", "ignore"}));
    wait(user, between(user, 200, 8000));
    typeAtSite(user, site, "answer accept");
}

// On a channel by another radio's command, at a site by its dispatcher.
void setDisabled(FleetUser& user, bool isDisabled) {
    user.note(isDisabled ? "  is disabled" : "  is enabled");
    if (!isTrunked()) {
        return osMsg_Call<persona_SetStunKill>(TASK_ID_PERS,
                                               isDisabled ? RADIO_STUNNED : RADIO_ENABLED);
    }
    const uint32_t own = (fleetUser_Place() == AT_MPT_SITE ? 199 : 2000) + user.unit;
    typeAtSite(user, fleetUser_Place(), (isDisabled ? "stun " : "revive ") + std::to_string(own));
}
void changeRights(FleetUser& user) { setDisabled(user, !radioSvc_IsStunnedOrKilled()); }

void interfere(FleetUser& user) {
    const uint32_t hz = rfBlock_OnAir().receiveHz;
    if (hz == 0) return;
    keep(user, "carrier " + std::to_string(hz / 1e6) + " -" + numberBetween(user, 60, 90),
         between(user, 20, 3000), "carrier off");
}

bool mayRestart(const FleetUser& user) { return fleetUser_NowMs() + UPDATE_MS < user.playsUntilMs; }

void getUpdate(FleetUser& user) {
    if (!user.server) user.server = simUpdates_Connect({.losesOneIn = 20});
    if (user.manifest != 0 && mayRestart(user)) {
        constexpr OtapRequestType types[] = {OTAP_AT_ONCE, OTAP_AT_ONCE, OTAP_ASK_USER,
                                             OTAP_AT_NEXT_START, OTAP_WHEN_USER_WANTS};
        const OtapRequestType type = types[user.chance() % std::size(types)];
        return user.note("  activated " + std::to_string(type) + ": " +
                         server_Activate(*user.server, user.manifest, type, 3000));
    }
    user.manifest = 0x100 + fleetUser_NowMs() / 1000 * 4;
    const SimPayload& payload = user.world.updates[user.chance() % user.world.updates.size()];
    user.note("  sent: " +
              simUpdates_Send(*user.server, simUpdates_Make(user.manifest, {payload})));
}

void activateUpdate(FleetUser& user) {
    if (user.manifest != 0) getUpdate(user);
}

void undoUpdate(FleetUser& user) {
    if (!mayRestart(user)) return;
    if (!user.server) user.server = simUpdates_Connect({.losesOneIn = 20});
    UpdateStatus status;
    if (server_Status(*user.server, &status).empty() && status.active != OTAP_NO_SUFI)
        user.note("  undone: " + server_RollBack(*user.server, status.active, 3000));
}

void cutInFlashStep(const FlashStep& step) {
    if (step.kind == FLASH_STEP_NOTE || --self.flashStepsLeft > 0) return;
    flashCells_Tear(step, FLASH_TEAR_MIXED, fleetUser_NowMs());
    runEnd_Leave(RUN_END_POWER_CUT);
}

void losePower(FleetUser& user) {
    if (oneIn(user, 3)) return panel(user, "cut");
    if (oneIn(user, 2)) {
        self.flashStepsLeft = between(user, 1, 200);
        return flashCells_Watch(cutInFlashStep);
    }
    panel(user, "ignition off " + std::to_string(between(user, 50, 8000)));
}

struct Happening {
    const char* name;
    uint32_t weight;
    void (*happen)(FleetUser& user);
    bool needsHands = false;
};
constexpr Happening happenings[] = {
    {"presses keys", 100, pressKeys, true},
    {"turns knobs", 15, turnKnobs},
    {"talks", 140, talk},
    {"converses", 8, converse},
    {"dials", 70, dial, true},
    {"answers", 80, answer, true},
    {"hangs up", 60, hangUp, true},
    {"writes", 20, write, true},
    {"asks a colleague", 20, askColleague, true},
    {"uses the menu", 40, useMenu, true},
    {"asks where somebody is", 20, askWhereSomebodyIs},
    {"uses a function", 20, useFunction},
    {"works alone", 10, workAlone},
    {"raises an alarm", 20, raiseAlarm},
    {"ends an alarm", 40, endAlarm},
    {"changes the channel", 15, changeChannel, true},
    {"meets the others", 70, meetOthers, true},
    {"wanders", 4, wander, true},
    {"chooses a group", 10, chooseAnyGroup, true},
    {"dials a wish", 10, dialAWish, true},
    {"an application calls", 30, applicationCalls},
    {"an application writes", 50, applicationWrites},
    {"an application talks", 20, applicationTalks},
    {"an application observes", 20, applicationObserves},
    {"an application errs", 10, applicationErrs},
    {"the application goes", 10, applicationGoes},
    {"a terminal asks", 50, terminalAsks},
    {"the terminal goes", 15, terminalGoes},
    {"pairs the headset", 8, pairHeadset, true},
    {"the headset moves", 30, moveHeadset},
    {"another bearer acts", 20, changeBearer},
    {"drives", 15, drive},
    {"is out of reach", 25, loseSight},
    {"the dispatcher acts", 30, dispatch},
    {"the air fades", 30, fade},
    {"a neighbour comes or goes", 10, changeSites},
    {"somebody interferes", 15, interfere},
    {"its surroundings change", 15, changeSurroundings},
    {"a site changes its manners", 10, changeManners},
    {"is disabled, or enabled", 8, changeRights},
    {"gets an update", 15, getUpdate},
    {"an update is activated", 30, activateUpdate},
    {"an update is undone", 8, undoUpdate},
    {"loses power", 6, losePower},
};

const Happening& anyHappening(FleetUser& user) {
    for (;;) {
        constexpr uint32_t HEAVIEST = std::ranges::max(happenings, {}, &Happening::weight).weight;
        const Happening& happening = happenings[user.chance() % std::size(happenings)];
        if (user.chance() % HEAVIEST < happening.weight) return happening;
    }
}

void doMeanwhile(FleetUser& user) {
    const Happening& happening = anyHappening(user);
    if (happening.needsHands) return;
    user.note("  meanwhile " + std::string(happening.name));
    happening.happen(user);
}

// Vehicles whose dispatcher sees them on a map.
void reportPlaces(Personality& pages) {
    pages.set(reportTriggers_everySeconds, 0, 0, 45);
    pages.set(reportTriggers_jitter, 0, 0, 1);
    pages.set(reportTriggers_switchOff, 0, 0, 1);
    simDmr_AllowPositions(pages);
    for (const uint16_t channel : {CHANNEL_SIMPLEX, CHANNEL_SELECTIVE})
        pages.set(channel_reportTo, channel, 0, CHANNEL_REPORT_TO_THIS_CHANNEL);
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) {
        pages.set(dataOptions_reportPrefix, system, 0, system == SIM_MPT);
        pages.set(dataOptions_reportUnit, system, 0, system == SIM_MPT ? 199 : 2000);
        pages.set(dataOptions_alarmOn, system, 0, 1);
    }
}

}  // namespace

FleetWorld::FleetWorld() {
    for (const SimSite& site : neighbours) site.type("level -140");
    Personality before = pages_Default();
    fleetUser_Program(before, 1);
    Personality after = before;
    after.set(radio_infoText, 0, "Updated");
    updates = {simUpdates_Settings(before, after), simUpdates_Settings(after, before),
               simUpdates_Firmware(updateFiles_Image("1.01.00.0000"))};
}

void FleetUser::waitUntil(uint32_t ms) {
    for (uint32_t now; (now = fleetUser_NowMs()) < ms; undoUntil(*this, fleetUser_NowMs())) {
        uint32_t nextMs = ms;
        for (const auto& entry : toUndo) nextMs = std::clamp(entry.first, now, nextMs);
        if (terminal) nextMs = std::min(nextMs, now + 100);
        sim_RunFor(std::max(nextMs - now, 10u) - 10);
        if (!terminal) continue;
        if (const std::string heard = terminal->heard(); !heard.empty()) note("  heard " + heard);
        terminal->trace.clear();
    }
}

void FleetUser::playUntil(uint32_t ms, FleetPlace meetingPlace) {
    meetsAt = meetingPlace;
    playsUntilMs = ms;
    while (fleetUser_NowMs() < ms) {
        const Happening& happening = anyHappening(*this);
        note(happening.name + (": " + simPanel_Text()));
        happening.happen(*this);
        waitUntil(
            std::min(ms, fleetUser_NowMs() + between(*this, 0, oneIn(*this, 2) ? 300 : 8000)));
    }
}

void FleetUser::calmDownUntil(uint32_t ms) {
    flashCells_Watch(nullptr);
    std::erase_if(toUndo, [](const auto& entry) { return entry.second.ends_with(" down"); });
    undoUntil(*this, UINT32_MAX);
    for (const char* command : {OUTSIDE_ALL_ZONES, "knob 60", "bt away Headset"})
        panel(*this, command);
    application.reset();
    for (const RadioFunction function : switchable) set(*this, function, FUNCTION_OFF);
    // What the others did last takes a while to get here, a minute for whom his site has refused.
    // An update that a call for help has held up begins a minute behind that.
    for (const uint32_t leftMs : {75'000, 40'000, 15'000, 6000}) {
        waitUntil(ms - leftMs);
        for (const FleetPlace site : {AT_DMR_SITE, AT_MPT_SITE, AT_REPEATER}) {
            typeAtSite(*this, site, "level -70");
            typeAtSite(*this, site, "errors 0");
            if (site > AT_MPT_SITE) continue;
            typeAtSite(*this, site, "answer accept");
            typeAtSite(*this, site, "random 0");
            world.neighbours[site].type("level -140");
            if (site != AT_DMR_SITE || unit != 1) continue;
            for (const std::string habit : dmrHabits)
                typeAtSite(*this, site, "habit " + habit + " off");
        }
        if (radioSvc_IsStunnedOrKilled()) setDisabled(*this, false);
        leaveBearers(*this);
        inspector.del(EMERGENCY);
        watchOver(*this, false);
        if (!isTrunked()) command(*this, "f50");  // the speaker may sound again
        goHome(*this);
    }
    bearer.reset();
    otherBearer.reset();
    waitUntil(ms);
}

void FleetUser::goTo(FleetPlace place) {
    const uint16_t channel = place == AT_REPEATER ? CHANNEL_REPEATER : CHANNEL_SIMPLEX;
    if (place >= AT_REPEATER && !isTrunked()) {
        if (simPanel_Text().find("Scan / ") != std::string::npos) press(*this, "f2");
        return command(*this, place == AT_REPEATER ? "g020002" : "g010005");
    }
    if (place == fleetUser_Place()) return;
    if (place <= AT_MPT_SITE && isTrunked())
        return terminalOf(*this).dial(place == AT_DMR_SITE ? "*701#" : "*702#");
    // As an entry of the directory does that leads there.
    osMsg_Call<pers_PostRequest1d38>(TASK_ID_PERS,
                                     place <= AT_MPT_SITE ? START_MODE_TRUNKED : START_MODE_CHANNEL,
                                     place <= AT_MPT_SITE ? uint32_t{place} : channel, true);
}

void FleetUser::beReachable() {
    if (isTrunked()) terminalOf(*this).dial("#41#");
}

void FleetUser::chooseGroup() {
    if (!isTrunked()) return command(*this, "d8101");
    choose(*this, {"Groups", fleetUser_Place() == AT_MPT_SITE ? "Group 6000" : "Group 101"});
}

std::string FleetUser::lookAtNews() {
    goHome(*this);
    for (int i = 0; i < 8 && simPanel_Text().find("Clear") != std::string::npos; i++) {
        press(*this, "left");
        goHome(*this);
    }
    const std::string home = simPanel_Text();
    press(*this, "f4");
    waitUntil(fleetUser_NowMs() + 500);
    const std::string news = simPanel_Text();
    goHome(*this);
    return home + "; " + news;
}

void fleetUser_Program(Personality& pages, unsigned unit) {
    sim_PutIntoSystem(pages, SIM_DMR, unit == UNIT_WITH_FRAMES);
    pages.set(radio_startsTrunked, 0, 0, 0);
    pages.set(radio_fixedSystem, 0, 0, 0);
    pages.set(radio_startsIn, 0, 0, 1);
    simUpdates_PutKey(pages);
    pages.set(otap_unit, 0, 0, 257);  // each has a server of its own
    pages.set(trunkPrivacy_on, SIM_DMR, 0, 1);
    pages.set(trunkPrivacy_hearsClear, SIM_DMR, 0, 1);
    pages.set(privacy_on, SIM_DMR_SETTINGS, 0, 1);
    pages.set(privacy_hearsClear, SIM_DMR_SETTINGS, 0, 1);
    simDmr_PutKey(pages, 7);
    for (const uint16_t record : {0, 1}) {
        pages.set(manDown_feature, record, 0, MAN_DOWN_FEATURE_SWITCHABLE);
        pages.set(manDown_machines, record, 0, MAN_DOWN_MACHINES_TILT_AND_INACTIVITY);
        pages.set(manDown_inactiveSeconds, record, 0, 30);
    }
    if (unit == 2 || unit == 3) reportPlaces(pages);
    if (unit == 4) {  // he is polite
        pages.set(profile_callSetup, SIM_DMR_PROFILE, 0, 1);
        for (const uint16_t channel : {SIM_DMR_DIRECT, SIM_DMR_REPEATER})
            pages.set(channel_busyLockout, channel, 0, CHANNEL_BUSY_LOCKOUT_DIGITAL);
    }
    for (const uint16_t profile : {PROFILE_ANALOG, PROFILE_SELECTIVE}) {
        pages.set(profile_locationChannel, profile, 0, 1);
        pages.set(profile_locationParameter, profile, 0, 1);
        pages.set(profile_textAllowed, profile, 0, 1);
        pages.set(profile_textKind, profile, 0, PROFILE_TEXT_KIND_OWN_FRAMES);
    }
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) pages.set(callDtmf_on, system, 0, 1);
    simDmr_WantsAnswers(pages);  // who tells his place just then misses one
    constexpr uint32_t DEGREE = 600'000;
    for (uint32_t zone = 0; zone < std::size(zones); zone++) {
        pages.set(zonePoint_latitude, zone, 0, (476 + zone) * DEGREE / 10);
        pages.set(zonePoint_longitude, zone, 0, 825 * DEGREE / 100);
        pages.set(locationZone_shape, zone, 0, LOCATION_ZONE_SHAPE_CIRCLE);
        pages.set(locationZone_radius, zone, 0, 10);
        pages.set(locationZone_firstPoint, zone, 0, zone);
        pages.set(locationZone_points, zone, 0, 1);
        pages.set(locationZone_firstEntryAction, zone, 0, zone);
        pages.set(locationZone_entryActions, zone, 0, 1);
        pages.set(zoneAction_kind, zone, 0, zones[zone].kind);
        pages.set(zoneAction_value, zone, 0, zones[zone].value);
    }
}

void fleetUser_Vary(Personality& pages, std::mt19937 chance) {
    constexpr struct {
        ParamField field;
        uint32_t value;
    } tastes[] = {{huntingOptions_betterSite, HUNTING_OPTIONS_BETTER_SITE_BY_MARGIN},
                  {huntingOptions_background, 1},
                  {hunting_backgroundEvery, 30},
                  {hunting_backgroundSlots, 3},
                  {huntingOptions_deregisters, 1},
                  {huntingOptions_learnsNeighbours, 1},
                  {huntingOptions_afterLastTry, HUNTING_OPTIONS_AFTER_LAST_TRY_HUNTS},
                  {dmrAccess_registerHours, 1},
                  {dmrCalls_talkPermit, 1},
                  {dmrCalls_probe, 1},
                  {dmrCalls_interrupts, 1}};
    for (const auto& taste : tastes) {
        if (chance() % 2 == 0) continue;
        for (const SimSystem system : {SIM_DMR, SIM_MPT})
            pages.set(taste.field, system, 0, taste.value);
    }
}

uint32_t fleetUser_NowMs() { return static_cast<uint32_t>(osClock_RawToMs(inStep_Now())); }

void fleetUser_Note(unsigned unit, const std::string& what) {
    if (sim_Asked("DIARY", 0) == 0) return;
    printf("%9.3f  %u  %s\n", fleetUser_NowMs() / 1000.0, unit, what.c_str());
    fflush(stdout);
}

FleetPlace fleetUser_Place() {
    if (sysman_GetModeHandlerIndex() == PERS_MODE_TRUNKED)
        return dbGet_CurrentSelection() == SIM_MPT ? AT_MPT_SITE : AT_DMR_SITE;
    return rfBlock_OnAir().receiveHz == REPEATER_HZ ? AT_REPEATER : ON_ANALOG;
}

std::string fleetUser_AddressOf(unsigned unit) {
    return (fleetUser_Place() == AT_MPT_SITE ? "mpt-1343:" : "dmr-unit:") + numberOf(unit);
}
