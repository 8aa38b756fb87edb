// What a setting forbids is refused by every way, and done where the setting allows it.
#include <gtest/gtest.h>

#include "pers/interface/dialMessages.h"
#include "pers/core/persEvents.h"
#include "pers/interface/trunkMessages.h"
#include "sim/board/panel.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simGroups.h"
#include "sim/testing/simSignalling.h"
#include "trunking/groups/groupMessages.h"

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
         menu(TrunkSelectRequest{.operation = TRUNK_CALL_PAIR,
                                 .zone = SIM_ZONE_CITY,
                                 .group = SIM_GROUP_101})},
        {"own groups", menu(SelectionCall{.flags = TRUNK_CALL_GROUP,
                                          .address = ADDRESS,
                                          .zone = SIM_ZONE_CITY,
                                          .group = SIM_GROUP_101})},
        {"number", [] { simSignalling_Dial("1"); }},
        {"text", menu(text)},
        {"status", menu(TrunkStatusSend{.flags = TRUNK_CALL_GROUP, .address = ADDRESS, .choice = {SIM_ZONE_CITY, SIM_GROUP_101}, .status = 5})},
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
