// What a setting forbids is refused by every way, and done where the setting allows it.
#include <gtest/gtest.h>

#include "pers/calls/callRequests.h"
#include "pers/core/persEvents.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/trunkMessages.h"
#include "settings/channels.h"
#include "settings/ports.h"
#include "settings/position.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "settings/signalling.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "sim/board/panel.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBearer.h"
#include "sim/testing/simController.h"
#include "sim/testing/simGroups.h"
#include "sim/testing/simNetwork.h"
#include "sim/testing/simSignalling.h"
#include "sim/testing/simUpdates.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/groups/groupMessages.h"
#include "trunking/reports/alarmReport.h"

namespace {

struct Way {
    std::string name;
    std::function<void()> open;
    std::function<void()> close = [] {};
};

std::string namesOf(const std::vector<Way>& ways) {
    std::string names;
    for (const Way& way : ways) names += way.name + ", ";
    return names;
}

template <class Message>
std::function<void()> menu(const Message& message) {
    return [message] { pers_PostFor(REQUESTER_UI, message); };
}

}  // namespace

TEST(Barred, NobodyCallsAGroupThatIsNotToBeCalled) {
    constexpr TrunkAddressParts ADDRESS{TRUNK_SCHEME_LONG, 0, 101};
    TextSendRequest text{.addressKind = TEXT_TO_TRUNK_ADDRESS, .subject = TEXT_BY_TRUNKED_SYSTEM};
    text.trunkAddress = ADDRESS;
    text.trunkFlags = TRUNK_CALL_GROUP;
    text.choice = {SIM_ZONE_CITY, SIM_GROUP_101};
    text.text.length = 1;
    text.text.text[0] = 'a';
    const std::vector<Way> ways = {
        {"talk key", [] { panel_Do("key talk down"); }, [] { panel_Do("key talk up"); }},
        {"list of groups",
         menu(TrunkSelectRequest{
             .operation = TRUNK_CALL_PAIR, .zone = SIM_ZONE_CITY, .group = SIM_GROUP_101})},
        {"own groups", menu(SelectionCall{.flags = TRUNK_CALL_GROUP,
                                          .address = ADDRESS,
                                          .zone = SIM_ZONE_CITY,
                                          .group = SIM_GROUP_101})},
        {"number", [] { simSignalling_Dial("1"); }},
        {"text", menu(text)},
        {"status", menu(TrunkStatusSend{.flags = TRUNK_CALL_GROUP,
                                        .address = ADDRESS,
                                        .choice = {SIM_ZONE_CITY, SIM_GROUP_101},
                                        .status = 5})},
    };
    const std::optional<std::pair<ParamField, uint16_t>> settings[] = {
        {},
        {{trunkGroup_notDialled, SIM_GROUP_101}},
        {{trunkZone_notDialled, SIM_ZONE_CITY}},
    };
    for (const auto& setting : settings) {
        SCOPED_TRACE(&setting - settings);
        simSignalling_Run(
            SIM_DMR,
            [&] {
                sim_RunFor(5000);
                std::string open;
                for (const Way& way : ways) {
                    simSignalling_Asked();
                    way.open();
                    sim_RunFor(1000);
                    const std::string asked = simSignalling_Asked();
                    if (!asked.empty()) open += way.name + ", ";
                    way.close();
                    sim_RunFor(500);
                    simSignalling_Say({TRUNK_EVENT_FAILED});
                    simSignalling_Say({TRUNK_EVENT_CLEARED});
                    sim_RunFor(5000);
                }
                EXPECT_EQ(open, setting ? "" : namesOf(ways));
            },
            [&](Personality& pages) {
                pages.set(permissions_byDirectory, SIM_DMR, 0, 1);
                pages.set(numbering_plan, SIM_DMR, 0, NUMBERING_PLAN_DMR_FLEETS);
                if (setting) pages.set(setting->first, setting->second, 0, 1);
            });
    }
}

namespace {

// Each deed says what has come of it.
struct Setting {
    const char* name;
    ParamField field;
    uint16_t record;
    std::function<std::string()> deed;
    std::string allowed, refused;
    std::function<void(Personality&)> change = [](Personality&) {};
};

std::string heardAt(const char* ask) {
    SimInterface computer("10.0.0.2");
    computer.receive(ask);
    sim_RunFor(200);
    return computer.heard();
}

std::string sendsUpdate() {
    Personality after = simUpdates_Pages();
    after.set(radio_infoText, 0, "Updated");
    UpdateServer server = simUpdates_Connect();
    const std::string complaint = simUpdates_Send(
        server, simUpdates_Make(0x100, {simUpdates_Settings(simUpdates_Pages(), after)}));
    return complaint.starts_with("the radio doesn't answer") ? "" : "answered";
}

template <uint16_t Entry>
std::string tonesAfterPreset() {
    pers_PostFor(REQUESTER_UI, PresetRequest{.preset = 1, .entry = Entry});
    sim_RunFor(1000);
    const std::string shown = simPanel_Text();
    return shown.substr(0, shown.find(' '));
}

// Of a defined call whose status means something special: the first digits of "11345".
std::string tonesOfCall() {
    static std::string tones;
    static const Mouth air = mouth_Connected();
    Mouth mouth = air;
    mouth.tone = [](ToneKind kind, uint16_t ms, uint32_t code) {
        if (code != TONE_SILENCE) tones += "0123456789ABCDEF"[code];
        air.tone(kind, ms, code);
    };
    mouth_Connect(mouth);
    pers_PostFor(REQUESTER_UI, ChannelRequest{.entry = 5});
    sim_RunFor(1000);
    osMsg_PostCall(TASK_ID_PERS,
                   [] { callReq_Kind29({}, 5, 1, CALL_LEVEL_NONE, CALL_AS_MESSAGE); });
    sim_RunFor(3000);
    return tones;
}

const auto inDmr = [](Personality& pages) { sim_PutIntoSystem(pages, SIM_DMR); };

}  // namespace

TEST(Barred, ASettingHoldsForWhoeverAsks) {
    const Setting settings[] = {
        {"ping", dataPort_answersPing, 0, [] { return heardAt("ping 10.0.0.1 > 10.0.0.2 7.1"); },
         "pong 10.0.0.2 > 10.0.0.1 7.1\n", ""},
        {"position", gps_answersQueries, 0,
         [] { return SimController().ask("q6", 500).substr(0, 1); }, "s", "e"},
        {"updates", otap_on, 0, sendsUpdate, "answered", "", simUpdates_PutKey},
        {"bearers", permissions_bearers, SIM_DMR, [] { return SimBearer().join(); },
         "2.01 bearer/v0/example", "5.03 Not supported on the current network", inDmr},
        {"wish for a bearer", permissions_choosesBearer, SIM_DMR,
         [] {
             SimBearer bearer;
             bearer.join();
             return bearer.choose(false);
         },
         "2.04", "5.03 Preference update failed (example)", inDmr},
        {"level", callLevel_sentWithCalls, 3, tonesOfCall, "1E345123451E", "1E34512345",
         [](Personality& pages) {
             pages.set(callLevel_level, 3, 0, 11);
             pages.set(callDefinition_status, 1, 0, 1);
         }},
        {"question in a data call", dataOptions_positionInDataCalls, SIM_MPT,
         [] {
             constexpr uint8_t WHERE[] = {0x10, 1};
             return alarmRpt_OnTerminalData(WHERE, sizeof WHERE) ? "answered" : "";
         },
         "answered", "", [](Personality& pages) { sim_PutIntoSystem(pages, SIM_MPT); }},
        {"preset", channel_takesTonePreset, 1, tonesAfterPreset<1>, "Simplex*", "Simplex",
         [](Personality& pages) {
             pages.set(profile_toneChoice, 1, 0, 1);
             pages.set(tonePreset_transmitKind, 1, 0, 1);
             pages.set(tonePreset_transmitTone, 1, 0, 1);
         }},
    };
    for (const Setting& setting : settings) {
        for (const bool allows : {true, false}) {
            SCOPED_TRACE(std::string(setting.name) + (allows ? " allowed" : " refused"));
            Personality pages = pages_Default();
            setting.change(pages);
            pages.set(setting.field, setting.record, 0, allows);
            EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
                sim_RunFor(3000);
                EXPECT_EQ(setting.deed(), allows ? setting.allowed : setting.refused);
            }));
        }
    }
}

TEST(Barred, ARadioUsesNoSiteThatIsLabelledForOthers) {
    for (const uint32_t category : {0, 1}) {
        SCOPED_TRACE(category);
        const SimSite site("mpt");  // its label is for the first category
        const auto part = [category](TrunkedRadio& radio) {
            EXPECT_EQ(radio.awaitService(), category == 0);
        };
        sim_TrunkedFleet(SIM_MPT, {part}, [category](Personality& pages) {
            pages.set(ownUnit_labelClass, SIM_MPT, 0, category);
        });
    }
}
