// Stunned and killed radios on every signalling: whoever works one, and by whatever way, it sends
// nothing for him.
#include <gtest/gtest.h>

#include "cp/task/stunKill.h"
#include "pers/calls/callRequests.h"
#include "pers/calls/serviceWords.h"
#include "pers/core/persEvents.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/interface/trunkMessages.h"
#include "settings/calls.h"
#include "settings/links.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "settings/signalling.h"
#include "settings/systems.h"
#include "sim/board/gnssChip.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/portScript.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/simNetwork.h"
#include "sim/testing/simSignalling.h"
#include "sim/testing/transmits.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/groups/groupMessages.h"
#include "trunking/hunting/huntChannel.h"

namespace {

constexpr char TALK[] = "voice/v0/talk/intent", EMERGENCY[] = "emergency/v0/intent";
constexpr char HELLO[] = "s0500002002Hello";
constexpr StunKillState states[] = {RADIO_ENABLED, RADIO_STUNNED, RADIO_KILLED};

// --- Who works a radio

struct Hands {
    SimDataTerminal terminal;
    SimApplication app;
};
using Deed = std::function<void(Hands&)>;
struct Door {
    std::string name;
    Deed open;
    Deed close = [](Hands&) {};
};

Deed panel(const char* command) {
    return [command](Hands&) { panel_Do(command); };
}
Deed command(const char* text) {
    return [text](Hands& hands) { hands.terminal.type(simController_Frame(text)); };
}
Deed terminal(const std::string& message) {
    return [message](Hands& hands) { hands.terminal.send(message); };
}
template <class Use>
Deed app(Use use) {
    return [use](Hands& hands) { use(hands.app); };
}
template <class Message>
Deed menu(const Message& message) {
    return [message](Hands&) { pers_PostFor(REQUESTER_UI, message); };
}

std::vector<Door> operator+(std::vector<Door> some, const std::vector<Door>& others) {
    some.insert(some.end(), others.begin(), others.end());
    return some;
}

const std::vector<Door> talking = {
    {"talk key", panel("key talk down"), panel("key talk up")},
    {"foot switch", panel("line 32 1"), panel("line 32 0")},
    {"application talks", app([](auto& app) { app.put(TALK); }),
     app([](auto& app) { app.del(TALK); })},
};
const Deed endAlarm = [](Hands& hands) {
    panel_Do("key emergency up");
    hands.app.del(EMERGENCY);
    pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
};
const std::vector<Door> alarms = {
    {"emergency key", panel("key emergency down"), endAlarm},
    {"application's alarm", app([](auto& app) { app.put(EMERGENCY); }), endAlarm},
};

std::vector<Door> writingTo(const std::string& address) {
    return {{"application writes", app([=](auto& app) { app.sendText(address.c_str(), "Hi"); })},
            {"application's status", app([=](auto& app) { app.sendStatus(address.c_str(), 5); })}};
}

std::string namesOf(const std::vector<Door>& doors) {
    std::string names;
    for (const Door& door : doors) names += door.name + ", ";
    return names;
}

}  // namespace

// --- Conventional channels

namespace {

enum Channel : uint16_t { SIMPLEX = 1, SELECTIVE = 5, DMR = 6, MDC = 11, TRACKING = 12 };

std::string doorsToTheAir(const std::vector<Door>& doors) {
    Hands hands;
    std::string open;
    for (const Door& door : doors) {
        door.open(hands);
        if (sim_TransmitsWithin(2500)) open += door.name + ", ";
        door.close(hands);
        for (int i = 0; i < 20 && sim_TransmitsWithin(2500); i++) continue;
    }
    return open;
}

void withAllServices(Personality& pages) {
    pages.set(ports_asksAnswer, 0, 0, 0);
    pages.set(profile_textAllowed, 1, 0, 1);
    pages.set(profile_textKind, 1, 0, PROFILE_TEXT_KIND_OWN_FRAMES);
    simDmr_AllowPositions(pages);
    pages.set(dataLink_driver, 1, 0, DATA_LINK_DRIVER_FRAMED);
    pages.set(dataLink_syncWord, 1, 0, 0xB433);
    pages.set(dataLink_slot, 1, 0, 20);
    pages.set(dataLink_frameLength, 1, 0, 5);
    pages.set(dataLink_scramble, 1, 0, 1);
    pages.set(dataLink_leadInMs, 1, 0, 100);
    pages.set(dataLink_idleSeconds, 1, 0, 5);
}

Deed writes(ChannelEntry channel) {
    TextRequest text{
        .channel = channel, .target = TEXT_TARGET_UNIT, .number = 2002, .textLength = 2};
    text.text[0] = text.text[1] = 'a';
    return menu(text);
}

}  // namespace

TEST(Disabled, SendsNothingOnAChannel) {
    const struct {
        Channel channel;
        std::vector<Door> doors;
    } rows[] = {
        {SIMPLEX,
         {{"text", writes(SIMPLEX)},
          {"command's text", command(HELLO)},
          {"connection",
           [](Hands& hands) {
               command("z001")(hands);
               sim_RunFor(500);
               command("z1010123456789")(hands);
           },
           command("z201")},
          {"tones", command("d1123")}}},
        {SELECTIVE,
         {{"command's text", command(HELLO)},
          {"call", command("d012346-12345")},
          {"stored call",
           [](Hands&) {
               osMsg_PostCall(TASK_ID_PERS, [] {
                   callReq_Kind29({REQUESTER_UI}, SELECTIVE, 1, CALL_LEVEL_NONE, 0);
               });
           }}}},
        {MDC, {}},
        {TRACKING,
         {{"application tells its place",
           [](Hands& hands) {
               gnssChip_SetPlace({47.5, 8.25});
               sim_RunFor(10'000);
               hands.app.post("location/v0");
           }}}},
        {DMR, std::vector<Door>{{"text", writes(DMR)},
                                {"command's text", command(HELLO)},
                                {"status", command("d98200201")},
                                {"alert", command("d912002")},
                                {"check", command("d922002")},
                                {"question for a place", command("w070300002002")}} +
                  writingTo("dmr-unit:2002")},
    };
    for (const auto& row : rows) {
        for (const StunKillState state : states) {
            SCOPED_TRACE(std::to_string(row.channel) + ", state " + std::to_string(state));
            const std::vector<Door> doors = row.doors + talking + alarms;
            Personality pages = pages_Default();
            pages.set(powerUp_channel, 0, 0, row.channel);
            withAllServices(pages);
            EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
                SimController().ask("f061");
                osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, state);
                sim_RunFor(2000);
                EXPECT_EQ(doorsToTheAir(doors), state == RADIO_ENABLED ? namesOf(doors) : "");
            }));
        }
    }
}

TEST(Disabled, CutsOffWhoeverTalks) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        panel_Do("talk on");
        sim_RunFor(500);
        EXPECT_TRUE(rfBlock_OnAir().keyed);
        osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_STUNNED);
        sim_RunFor(500);
        EXPECT_FALSE(rfBlock_OnAir().keyed);
    }));
}

// Whoever listens to it opens its microphone for a while; its user gains nothing by it.
TEST(Disabled, TalksNoLongerThanSomebodyListensToIt) {
    for (const Door& door :
         talking + std::vector<Door>{{"command", command("f91"), command("f90")}}) {
        SCOPED_TRACE(door.name);
        const auto change = [](Personality& pages) {
            pages.set(profile_monitorAllowed, SIM_DMR_PROFILE, 0, 1);
            pages.set(profile_monitorAnswered, SIM_DMR_PROFILE, 0, 1);
        };
        const auto monitor = [] {
            sim_RunUntil(4000);
            SimController().ask("d9520021");
            EXPECT_TRUE(simDmr_HearsAt(7000));
            EXPECT_TRUE(simDmr_HearsAt(12'000));
            EXPECT_FALSE(simDmr_HearsAt(18'000));
            EXPECT_FALSE(simDmr_HearsAt(25'000));
        };
        const auto talks = [&] {
            Hands hands;
            osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_STUNNED);
            sim_RunUntil(8000);
            door.open(hands);
            sim_RunUntil(28'000);
            door.close(hands);
        };
        sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, monitor, change),
                   simDmr_Radio(SIM_DMR_DIRECT, talks, change)});
    }
}

// --- Trunked systems

namespace {

std::vector<Door> trunkedDoors(SimSystem system) {
    const bool isMpt = system == SIM_MPT;
    const TrunkAddressParts unit = isMpt ? TrunkAddressParts{TRUNK_SCHEME_MPT, 1, 201}
                                         : TrunkAddressParts{TRUNK_SCHEME_LONG, 0, 2002};
    const std::string party = isMpt ? "0100C900" : "0007D200";
    TextSendRequest text{.addressKind = TEXT_TO_TRUNK_ADDRESS,
                         .subject = TEXT_BY_TRUNKED_SYSTEM,
                         .trunkAddress = unit};
    text.text.length = 2;
    text.text.text[0] = text.text.text[1] = 'a';
    const std::vector<Door> others = {
        {"terminal's status", terminal("80" + party + "05")},
        {"terminal's data", terminal("81" + party + "F74869")},
        {"terminal calls", terminal("A4" + party + "08")},
        {"terminal's data call", terminal("A4" + party + "18")},
        {"terminal's emergency", terminal("A5" + party + "08")},
        {"terminal diverts", terminal("87" + party + "00")},
        {"terminal dials", terminal(isMpt ? "B741CF" : "B72002CF")},
        {"call", menu(TrunkCallRequest{.address = unit})},
        {"text", menu(text)},
        {"status", menu(TrunkStatusSend{.address = unit, .status = 5})},
        {"group", menu(SelectionCall{.address = unit})},
        {"alarm call", [](Hands&) { osMsg_SendEvent(TASK_ID_PERS, PERS_ALARM_CALL, 1); }},
        {"emergency", menu(EmergencyRequest{.code = EMERGENCY_START}),
         menu(EmergencyRequest{.code = EMERGENCY_CANCEL})},
    };
    const std::string address = isMpt ? "mpt-1343:41" : "dmr-unit:2002";
    return talking + writingTo(address) + others +
           std::vector<Door>{
               {"application calls", app([=](auto& app) { app.dial(address.c_str()); })}};
}

void disableTrunked(StunKillState state) {
    if (state == RADIO_KILLED) hunt_SendCallMgrWordA(STUN_WORD_STUN);
    if (state == RADIO_STUNNED) radioSvc_SetStunKillState(state, STUNNED_BY_TRUNKED_SYSTEM);
    sim_RunFor(500);
}

// Each call is over before the next door is tried.
std::string doorsTo(const std::function<bool()>& isAsked, const std::function<void()>& end,
                    const std::vector<Door>& doors) {
    Hands hands;
    hands.terminal.listen(5000);
    std::string open;
    for (const Door& door : doors) {
        isAsked();
        door.open(hands);
        hands.terminal.listen(2500);
        if (isAsked()) open += door.name + ", ";
        door.close(hands);
        hands.terminal.dial("*#");
        end();
        hands.terminal.listen(5000);
    }
    return open;
}

}  // namespace

TEST(Disabled, AsksNothingOfATrunkedSystem) {
    for (const SimSystem system : {SIM_MPT, SIM_DMR}) {
        for (const StunKillState state : states) {
            SCOPED_TRACE(std::to_string(system) + ", state " + std::to_string(state));
            const std::vector<Door> doors = trunkedDoors(system);
            simSignalling_Run(
                system,
                [&] {
                    disableTrunked(state);
                    const auto isAsked = [] { return !simSignalling_Asked().empty(); };
                    const auto end = [] {
                        simSignalling_Say({TRUNK_EVENT_FAILED});
                        simSignalling_Say({TRUNK_EVENT_CLEARED});
                    };
                    EXPECT_EQ(doorsTo(isAsked, end, doors),
                              state == RADIO_ENABLED ? namesOf(doors) : "");
                },
                [=](Personality& pages) { pages.set(numbering_storedNumber, system, "999"); });
        }
    }
}

TEST(Disabled, AsksNothingOfAnOutsideBearer) {
    for (const StunKillState state : states) {
        SCOPED_TRACE(state);
        Personality pages = pages_Default();
        sim_PutIntoSystem(pages, SIM_DMR);
        pages.set(numbering_storedNumber, SIM_DMR, "999");
        EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
            sim_RunFor(3000);
            SimBearer bearer;
            bearer.join();
            bearer.choose();
            ASSERT_TRUE(bearer.await("taken"));
            disableTrunked(state);
            std::vector<Door> doors = trunkedDoors(SIM_DMR);
            std::erase_if(doors, [](const Door& door) {
                return door.name == "terminal's data call";  // no bearer takes one
            });
            doors.push_back({"group call", [&](Hands&) { bearer.type("call 101"); }});
            const auto isAsked = [&] {
                const std::string printed = bearer.printed(0);
                return printed.find(" to ") != printed.npos || printed.ends_with("answered");
            };
            const auto end = [&] { bearer.type("hangup"); };
            EXPECT_EQ(doorsTo(isAsked, end, doors), state == RADIO_ENABLED ? namesOf(doors) : "");
        }));
    }
}

TEST(Disabled, JoinsNoCallOfItsGroupsAndCarriesNoDataForAComputer) {
    const SimSite site("dmr");
    const auto part = [&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        radio.listen(1500);
        SimInterface computer("10.0.0.2");
        const auto joins = [&] {
            site.type("call 101");
            radio.listen(2000);
            const bool joined = !hunt_IsOnControlChannel();
            site.type("clear");
            radio.listen(3000);
            return joined;
        };
        site.type("stun 2001");
        EXPECT_TRUE(radio.awaitSite(site, "2001 is stunned"));
        EXPECT_FALSE(joins());
        computer.receive("ping 10.0.0.1 > 10.1.0.254 7.1");
        radio.listen(20'000);
        EXPECT_FALSE(site.hasPrinted("data call"));
        EXPECT_TRUE(computer.heard().starts_with("error 3.1"));
        site.type("revive 2001");
        EXPECT_TRUE(radio.awaitSite(site, "2001 is revived"));
        EXPECT_TRUE(joins());
        computer.receive("ping 10.0.0.1 > 10.1.0.254 7.1");
        EXPECT_TRUE(radio.awaitSite(site, "data call", 10'000));
        radio.listen(5000);
    };
    sim_TrunkedFleet(SIM_DMR, {part});
}

TEST(Disabled, TellsApplicationsSo) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        constexpr char DISABLED[] = "5.03 Radio is disabled";
        SimApplication app;
        for (const StunKillState state : {RADIO_STUNNED, RADIO_KILLED, RADIO_ENABLED}) {
            SCOPED_TRACE(state);
            osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, state);
            sim_RunFor(500);
            const bool isKilled = state == RADIO_KILLED, isEnabled = state == RADIO_ENABLED;
            EXPECT_EQ(app.get("location/v0") == DISABLED, isKilled);
            EXPECT_EQ(app.get("voice/v0/talk") == DISABLED, isKilled);
            EXPECT_EQ(app.put(EMERGENCY), isEnabled ? "2.01" : DISABLED);
            EXPECT_EQ(app.put(TALK), isEnabled ? "2.01" : DISABLED);
        }
    }));
}

// Who writes to a killed radio isn't told that its user has read it.
TEST(Disabled, AcknowledgesTextsOnlyWhileItShowsThem) {
    const struct {
        StunKillState state;
        const char *told, *sender, *received;
    } rows[] = {{RADIO_ENABLED, "p18", "p1D1", "r14000FF sHello"},
                {RADIO_STUNNED, "p17", "p1D1", "r14000FF sHello"},
                {RADIO_KILLED, "p17", "p1D0", ""}};
    for (const auto& row : rows) {
        sim_PlayScript({
            {{{}, {[&] { osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, row.state); }}},
             1000,
             {"", row.told}},
            {{{HELLO}}, 12'000, {row.sender, row.received}},
        });
    }
}

// The caller would believe that somebody knows.
TEST(Disabled, AcknowledgesNoCallForHelp) {
    for (const StunKillState state : states) {
        SCOPED_TRACE(state);
        const auto calls = [] {
            SimController().ask("f20", 50);
            sim_RunUntil(6000);
        };
        const auto hears = [state] {
            osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, state);
            sim_RunUntil(6000);
        };
        const std::string air =
            sim_Fleet({simDmr_Radio(SIM_DMR_DIRECT, calls), simDmr_Radio(SIM_DMR_DIRECT, hears)});
        EXPECT_EQ(air.find("radio 2") != air.npos, state == RADIO_ENABLED) << air;
    }
}

// Its display can't say what the tone is for, and its keys can't end it.
TEST(Disabled, RingsNoLonger) {
    const auto expectQuietWhenStunned = [] {
        const auto sounds = [] {
            return panel_Do("audio").text.find("alert") != std::string::npos;
        };
        for (int tries = 0; tries < 200 && !sounds(); tries++) sim_RunFor(100);
        EXPECT_TRUE(sounds());
        osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_STUNNED);
        sim_RunFor(1000);
        EXPECT_FALSE(sounds()) << "while it is stunned";
        panel_Do("tilt -256 0 0");
        sim_RunFor(2000);
        osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_ENABLED);
        sim_RunFor(5000);
        EXPECT_FALSE(sounds()) << "once it is revived";
    };
    const auto watchesOver = [&] {
        sim_StartRadio();
        sim_RunUntil(3000);
        panel_Do("tilt 0 0 256");
        expectQuietWhenStunned();
    };
    const auto victim = [] {
        sim_StartRadio();
        sim_RunUntil(3000);
        panel_Do("line 33 1");
        sim_RunFor(30'000);
    };
    const auto colleague = [&] {
        sim_StartRadio();
        sim_RunUntil(3000);
        expectQuietWhenStunned();
    };
    const auto onMdc = [](Personality& pages) { pages.set(powerUp_channel, 0, 0, MDC); };
    sim_Fleet({{victim, onMdc}, {colleague, onMdc}});
    sim_Fleet({{watchesOver, [](Personality& pages) {
                    pages.set(manDown_feature, 0, 0, MAN_DOWN_FEATURE_ON);
                }}});
}

// It has started without a home screen, which learns what can be dialled.
TEST(Disabled, DialsAgainWhenItIsRevivedAfterARestart) {
    struct {
        SimSystem system;
        const char *site, *unit, *keys, *called;
    } const rows[] = {{SIM_DMR, "dmr", "2001", "2 0 0 2 hash", "2001 to 2002, call"},
                      {SIM_MPT, "mpt", "200", "4 1 hash", "1/200 to 1/201"}};
    for (const auto& row : rows) {
        SimSite site(row.site);
        const auto stun = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            site.type("stun " + std::string(row.unit));
            EXPECT_TRUE(radio.awaitSite(site, "is stunned"));
            radio.listen(1000);
        };
        const auto revive = [&](TrunkedRadio& radio) {
            ASSERT_TRUE(radio.awaitService());
            site.type("revive " + std::string(row.unit));
            EXPECT_TRUE(radio.awaitSite(site, "is revived"));
            radio.listen(3000);
            simPanel_Press(row.keys);
            EXPECT_TRUE(radio.awaitSite(site, row.called)) << simPanel_Text();
        };
        sim_TrunkedRadioTwice(
            row.system, stun, [] {}, revive);
    }
}

// Where a call carries the radio's own status, others would obey it.
TEST(Disabled, SendsNoCommandOnceATechnicianHasRevivedIt) {
    constexpr uint8_t OWN_STATUS = 18;
    Personality pages = pages_Default();
    pages.set(storedCall_number, 1, 0, OWN_STATUS);
    pages.set(powerUp_channel, 0, 0, SELECTIVE);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        const auto statusSent = [] {
            SignallingItem item{.itemKind = SIGNALLING_ITEM_STORED_CALL, .record = 1};
            (void)persona_ResolveLevel(ChannelEntry{SELECTIVE}, CALL_LEVEL_NONE, &item);
            return item.number;
        };
        const auto before = statusSent();
        osMsg_Call<persona_OnServiceWord>(TASK_ID_PERS, ChannelEntry{SELECTIVE}, SERVICE_WORD_STUN);
        sim_RunFor(500);
        EXPECT_TRUE(radioSvc_IsStunnedOrKilled());
        radioSvc_SetStunKillState(RADIO_ENABLED, STUNNED_ON_CHANNEL);  // as the console does
        EXPECT_EQ(statusSent(), before);
    }));
}
