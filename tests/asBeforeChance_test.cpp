// A user, a controller, an application and a colleague call, write and ask for what they can, on
// all kinds of channels. They do so at any moment, break it off, and do other things. Afterwards
// each of these wishes has the same outcome on the air, on the display and for the colleague as in
// the new radio, whatever its settings are.
#include <cstring>
#include <set>
#include <sstream>
#include <utility>

#include "pers/records/inbox.h"
#include "settings/directory.h"
#include "settings/position.h"
#include "sim/air/air.h"
#include "sim/board/panel.h"
#include "sim/testing/asBefore.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simController.h"
#include "sim/testing/soak.h"

namespace {

constexpr uint32_t CALM_MS = 35'000, OUTCOME_MS = 2500, TALKS_MS = 1500, ENDS_MS = 15'000;

// The radio's colleague, unit 2, does what he is told, and says what his port has told him.
struct Colleague {
    unsigned orders;
    char order[40];  // a controller's command; empty: he talks
    char heard[400];
    bool isOver;
};

struct User : AsBeforeUser {
    Colleague& colleague;
    SimController port{};
    SimApplication application{};

    void order(const char* command) {
        strcpy(colleague.order, command);
        colleague.heard[0] = 0;
        colleague.orders++;
    }
    // In any order, but for what only says that the channel is busy.
    std::string told() const {
        std::istringstream all(colleague.heard);
        std::set<std::string> frames;
        for (std::string frame; all >> frame;) frames.insert(frame);
        std::string text;
        for (const std::string& frame : frames)
            if (frame != "p05" && frame != "p06") text += " " + frame;
        return text;
    }
    void endAll();
    void act();
    std::string outcomes();
};

constexpr char PLAIN[] = "g010001", TONES[] = "g010005", DMR[] = "g020001";
constexpr struct Wish {
    const char *name, *channel;
    void (*begin)(User& he);
    bool isRequest = false;  // PTT is left alone behind it, since it may have to wait
} wishes[] = {
    {"contact by tones", TONES, [](User& he) { he.choose("Contacts/Base/Call"); }},
    {"contact by telephone", PLAIN, [](User& he) { he.choose("Contacts/Workshop/Call"); }},
    {"contact on the channel of tones", PLAIN, [](User& he) { he.choose("Contacts/Base/Call"); }},
    {"telephone's contact elsewhere", TONES, [](User& he) { he.choose("Contacts/Workshop/Call"); }},
    {"contact", DMR, [](User& he) { he.choose("Contacts/Base/Call"); }},
    {"group's contact", DMR, [](User& he) { he.choose("Contacts/Workshop/Call"); }},
    {"channel's contact", TONES, [](User& he) { he.choose("Contacts/Home/Call"); }},
    {"selective call", TONES,
     [](User& he) { he.choose("Calls/Selective call", "1 2 3 4 6 right"); }},
    {"tones", PLAIN, [](User& he) { he.choose("Calls/Send tones", "1 2 3 right"); }},
    {"unit", DMR, [](User& he) { he.choose("Calls/Call a unit/Unit 2002"); }},
    {"group", DMR, [](User& he) { he.choose("Calls/Call a group/Group 102"); }},
    {"alert", DMR, [](User& he) { he.choose("Calls/Call alert/Unit 2002"); }, true},
    {"check", DMR, [](User& he) { he.choose("Calls/Radio check/Unit 2002"); }, true},
    {"status", DMR, [](User& he) { he.choose("Statuses/Busy"); }, true},
    {"own status", TONES, [](User& he) { he.choose("Statuses/Busy"); }},
    {"text", DMR, [](User& he) { he.choose("Texts/New text", "2 right right right"); }, true},
    {"controller's call", TONES, [](User& he) { he.port.send("d012346-12345"); }},
    {"controller's digits", PLAIN, [](User& he) { he.port.send("d1123"); }},
    {"controller's unit", DMR, [](User& he) { he.port.send("d72002"); }},
    {"controller's alert", DMR, [](User& he) { he.port.send("d912002"); }, true},
    {"controller's message", DMR, [](User& he) { he.port.send("s0500002009Hello"); }, true},
    {"controller's message by modem", TONES, [](User& he) { he.port.send("s0500002002Hello"); },
     true},
    {"application's text", DMR, [](User& he) { he.application.sendText("dmr-unit:2002", "Hi"); },
     true},
    {"application's status", DMR, [](User& he) { he.application.sendStatus("dmr-unit:2002", 1); },
     true},
    {"application's call", DMR, [](User& he) { he.application.dial("dmr-unit:2002"); }},
    {"contact's status", DMR, [](User& he) { he.choose("Contacts/Base/Send status/Busy"); }, true},
    {"contact's alert", DMR, [](User& he) { he.choose("Contacts/Base/Services/Call alert"); },
     true},
    {"channel", PLAIN, [](User& he) { he.choose("Channels/CTCSS"); }},
    {"channel's number", PLAIN,
     [](User& he) {
         he.goHome();
         simPanel_Press("3 right");
     }},
    {"zone", PLAIN, [](User& he) { he.choose("Zones/Region"); }},
    {"scroll key", PLAIN,
     [](User& he) {
         he.goHome();
         simPanel_Press("down");
     }},
    {"controller's group", DMR, [](User& he) { he.port.send("d8102"); }},
    {"speech", PLAIN, [](User&) {}},
    {"colleague's speech", PLAIN, [](User& he) { he.order(""); }, true},
    {"colleague's speech on DMR", DMR, [](User& he) { he.order(""); }, true},
    {"colleague's speech amid a scan", PLAIN,
     [](User& he) {
         he.goHome();
         simPanel_Press("f2");
         he.order("");
     },
     true},
    {"colleague's message by modem", TONES, [](User& he) { he.order("s0500002001Hello"); }, true},
    {"colleague's question for a place", TONES, [](User& he) { he.order("a0520600002001GPGSA"); },
     true},
    {"colleague's call by tones", TONES, [](User& he) { he.order("d012345-12346"); }},
    {"colleague's status by tones", TONES, [](User& he) { he.order("d012345-123461"); }, true},
    {"colleague's alert", DMR, [](User& he) { he.order("d912001"); }, true},
    {"colleague's check", DMR, [](User& he) { he.order("d922001"); }, true},
    {"colleague's status", DMR, [](User& he) { he.order("d98200101"); }, true},
    {"colleague's text", DMR, [](User& he) { he.order("s0500002001Hello"); }, true},
};

constexpr void (*deeds[])(User& he) = {
    [](User& he) { he.port.send(he.any(wishes).channel); },
    [](User& he) { he.port.send("c"); },
    [](User& he) { he.port.send(he.upTo(1) != 0 ? "f20" : "f22"); },
    [](User&) { simPanel_Press("left"); },
    [](User&) { simPanel_Press("left"); },
    [](User&) { simPanel_Press("right"); },
    [](User&) { simPanel_Press("right"); },
    [](User&) { simPanel_Press("f2"); },
    [](User&) { panel_Do("talk on"); },
    [](User&) { panel_Do("talk off"); },
    [](User&) { panel_Do("talk off"); },
    [](User& he) {
        if (he.upTo(1) == 0) eachStart_GoOff(he.upTo(1) != 0 ? "ignition off 800" : "cut");
    },
    [](User&) { scene_Carrier(SIMPLEX); },
    [](User&) { scene_Silence(SIMPLEX); },
    [](User&) { scene_Carrier(SELECTIVE); },
    [](User&) { scene_Silence(SELECTIVE); },
};

// What goes out: the frequencies, the tones, and whom DMR bursts are for.
std::string sent;
void add(const std::string& words) {
    if (sent.find(words) == std::string::npos) sent += words;
}
void hear(const AirMessage& message) {
    add(" " + std::to_string(message.hz / 1000));
    if (message.type == AIR_TONE && message.tone.code != TONE_SILENCE)
        sent += "." + std::to_string(message.tone.code);
    const uint8_t* content = message.burst.content;
    if (message.type != AIR_BURST) return;
    if (message.burst.type == BURST_VOICE_HEADER) {
        add((content[0] == 0 ? " group " : " unit ") +
            std::to_string(content[3] << 16 | content[4] << 8 | content[5]));
    } else if (message.burst.type == BURST_CSBK) {
        add(" request " + std::to_string(content[0] & 0x3F) + " to " +
            std::to_string(content[4] << 16 | content[5] << 8 | content[6]));
    }
}

void User::endAll() {
    panel_Do("talk off");
    port.ask("f22", 3000);
    order("c");
    for (int i = 0; i < 3; i++) port.ask("c", 300);
    application.hangUp();
    osMsg_Call<recQueue_Clear>(TASK_ID_PERS, uint8_t{0});
    goHome();
    if (simPanel_Text().find("Scan") != std::string::npos) simPanel_Press("f2");
    sim_RunFor(CALM_MS);
}

void User::act() {
    if (upTo(1) != 0) return any(deeds)(*this);
    const Wish& wish = any(wishes);
    fleetUser_Note(1, wish.name + (" at " + simPanel_Text()));
    if (upTo(1) == 0) port.ask(wish.channel, 50);
    wish.begin(*this);
}

std::string User::outcomes() {
    scene_Silence(SIMPLEX);
    scene_Silence(SELECTIVE);
    std::string all;
    for (const Wish& wish : wishes) {
        endAll();
        order(wish.channel);
        port.ask(wish.channel, 1000);
        sent.clear();
        wish.begin(*this);
        sim_RunFor(OUTCOME_MS);
        if (simPanel_Text().starts_with("Send this call?")) simPanel_Press("right");
        if (!wish.isRequest) panel_Do("talk on");
        sim_RunFor(TALKS_MS);
        all += std::string(wish.name) + ": ";
        all += simPanel_Text() + " > ";
        panel_Do("talk off");
        sim_RunFor(ENDS_MS);
        all += simPanel_Text() + sent + ";" + told() + "\n";
    }
    endAll();
    return all;
}

// On channels without DMR, Base is called by selective tones and Workshop by telephone.
Personality program() {
    enum Entry : uint16_t { BASE, WORKSHOP };
    constexpr uint32_t TO_WORKSHOP = 1;
    Personality pages = pages_Default();
    scene_AddStoredCall(pages);
    scene_CallFromContacts(pages, BASE, SELECTIVE, PRESET_SENDS_SELECTIVE_CALL, TO_WORKSHOP);
    scene_CallFromContacts(pages, WORKSHOP, SIMPLEX, PRESET_SENDS_DTMF_STATUS, SCENE_TELEPHONE);
    for (const Entry entry : {BASE, WORKSHOP})
        pages.set(preset_kind, entry, 0, PRESET_KIND_CHANNEL);
    return pages;
}

void serve(Colleague& colleague) {
    sim_StartRadio();
    SimController port;
    for (unsigned done = 0; !colleague.isOver; sim_RunFor(40)) {
        const std::string told = port.heard();
        if (strlen(colleague.heard) + told.size() + 2 < sizeof colleague.heard && !told.empty())
            strcat(strcat(colleague.heard, " "), told.c_str());
        if (std::exchange(done, colleague.orders) == colleague.orders) continue;
        osMsg_Call<recQueue_Clear>(TASK_ID_PERS, uint8_t{0});
        if (colleague.order[0] != 0) {
            port.send(colleague.order);
            continue;
        }
        panel_Do("talk on");
        sim_RunFor(OUTCOME_MS + TALKS_MS);
        panel_Do("talk off");
    }
}

constexpr const char* tables[] = {
    "profile",    "profile",      "profile",        "channel",      "channel",
    "dmrProfile", "scanList",     "callTiming",     "callSettings", "selectiveCall",
    "options",    "toneSettings", "mdcProfile",     "transmitKey",  "audioPath",
    "privacy",    "dtmf",         "dtmfTiming",     "radio",        "emergency",
    "display",    "listOptions",  "reportTriggers", "gps",          "alertTone"};
// What must fit other settings, and what would end a radio's work.
constexpr std::string_view kept =
    " receiveHz transmitHz bandwidth invertRaster hidden squelchPreset power profile signalling"
    " kind key number callsFirst listId startsTrunked startsIn fixedSystem idleMinutes"
    " accessoryKind audioCorrection busyLockout toneMs ";

}  // namespace

TEST(AsBeforeChance, WhateverIsAskedOfARadioEndsAsInANewOne) {
    sim_PlaySeeds(3, [](uint32_t seed) {
        Personality pages = program();
        SCOPED_TRACE(asBefore_ChangeSettings(pages, {tables, kept, 6}, seed));
        const FleetMemory<AsBefore> before;
        const FleetMemory<Colleague> memory;
        Colleague& colleague = *memory.records;
        const auto live = [&] {
            sim_RunFor(2000);
            air_Listen(hear);
            User he{{}, colleague};
            asBefore_Live(*before.records, seed, he);
            colleague.isOver = true;
        };
        sim_Fleet({{[&] { eachStart_Run(live); }, [&](Personality& own) { own = pages; }},
                   {[&] { serve(colleague); }}},
                  seed);
    });
}
