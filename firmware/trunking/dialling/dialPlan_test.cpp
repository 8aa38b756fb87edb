#include "trunking/dialling/dialPlan.h"

#include <gtest/gtest.h>

#include "settings/dialling.h"
#include "settings/dmrSystems.h"
#include "settings/hunting.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/trunkedRadios.h"
#include "trunking/calls/svcMode.h"
#include "trunking/dialling/dial.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

using std::to_string;

std::function<void()> persJob;

// The radio is in that system, with the real signalling's start record; the test runs in PERS.
void inPers(SimSystem system, const PagesChange& change, const std::function<void()>& test) {
    persJob = test;
    sim_TrunkedFleet(system, {[](TrunkedRadio&) {
                         osMsg_PostCall(TASK_ID_PERS, [] { persJob(); });
                         sim_RunFor(100);
                     }},
                     change);
}

PagesChange with(SimSystem system, std::vector<std::pair<ParamField, uint32_t>> values) {
    return [=](Personality& pages) {
        for (const auto& [field, value] : values) pages.set(field, system, 0, value);
    };
}

void addRecord(Personality& pages, uint32_t record,
               std::initializer_list<std::pair<ParamField, uint32_t>> values) {
    for (const auto& [field, value] : values) pages.set(field, record, 0, value);
}

std::string words(TrunkAddress address) {
    const TrunkAddressParts parts = trunkAddr_Split(address);
    return address.scheme == TRUNK_SCHEME_LONG
               ? to_string(address.value)
               : to_string(parts.prefix) + "/" + to_string(parts.ident);
}

std::string words(const TrunkAddressBlock& called) {
    if (called.form == TRUNK_FORM_ADDRESS) return " " + words(called.address);
    if (called.form == TRUNK_FORM_EXTENSION)
        return " extension " + to_string(called.exchange) + "-" + to_string(called.extension);
    if (called.form == TRUNK_FORM_NONE) return "";
    std::string digits = called.form == TRUNK_FORM_PSTN ? " pstn " : " pabx ";
    for (size_t i = 0; i < called.digitCount; i++) digits += to_string(called.digit(i));
    return digits;
}

std::string requestOf(const TrunkCallRecord& record) {
    const std::string options = to_string(record.serviceOptions & DIVERT_KINDS);
    const std::string whose =
        record.serviceOptions & DIVERT_OWN ? "" : " of " + words(record.thirdAddress);
    switch (record.kind) {
        case TRUNK_REQUEST_CALL:
            return record.optionFlags ? "data call" : "call";
        case TRUNK_REQUEST_SHORT_DATA:
            return "text '" +
                   std::string(record.dataBlock.data,
                               record.dataBlock.data + record.dataBlock.dataLength) +
                   "'";
        case TRUNK_REQUEST_STATUS:
            return "status " + to_string(record.statusNumber);
        case TRUNK_REQUEST_DIVERSION:
            return (record.noAddress ? "undivert " : "divert ") + options + whose;
        case TRUNK_REQUEST_DIVERSION_QUERY:
            return "undivert incoming " + options;
        case TRUNK_REQUEST_SETTING:
            return "hold " + to_string(record.settingValue) + (record.settingCancel ? " anew" : "");
        case TRUNK_REQUEST_STORED_ADDRESS:
            return record.useDialledAddress ? "no call back" : "call back";
        case TRUNK_REQUEST_TWO_PARTY:
            return "with" + words(record.secondAddress) + " call";
        case TRUNK_REQUEST_POSITION_REPORT:
            return "position " + to_string(record.reportBlock.snapshot.reportNumber) + " kind " +
                   to_string(record.report.reportKind);
        default:
            return "list entry " + to_string(record.listEntry);
    }
}

std::string dial(const std::string& text, bool unrestricted = false) {
    static TrunkCallRecord record;
    const DialResult result = dialPlan_ParseIntoRecord(text.c_str(), unrestricted, &record);
    if (result.status == DIAL_INVALID) return "invalid";
    if (result.status == DIAL_BARRED) return "barred";
    if (result.status == DIAL_COMMAND) return "command " + to_string(result.code);
    std::string said = requestOf(record) + words(record.calledAddress);
    constexpr std::pair<uint16_t, const char*> flags[] = {{TRUNK_FLAG_GROUP, " group"},
                                                          {TRUNK_FLAG_BROADCAST, " broadcast"},
                                                          {TRUNK_FLAG_ALL, " all"},
                                                          {TRUNK_FLAG_GUARDED, " guarded"},
                                                          {TRUNK_FLAG_EMERGENCY, " emergency"}};
    for (const auto& [flag, word] : flags) said += record.callFlags & flag ? word : "";
    if (record.callFlags & TRUNK_FLAG_PRIORITY)
        said += " priority " + to_string(record.callFlags & TRUNK_FLAG_PRIORITY);
    return said;
}

void expectDials(std::initializer_list<std::pair<const char*, const char*>> cases) {
    for (const auto& [text, expected] : cases) EXPECT_EQ(dial(text), expected) << text;
}

// Whatever has digits leads back to its address when they are dialled; gives how many have.
int countRoundTrips(uint16_t prefix, uint16_t lastIdent, uint16_t displayFlags) {
    int count = 0;
    for (uint16_t ident = 1; ident <= lastIdent; ident++) {
        const TrunkAddressParts address{tcfg_GetNumberingScheme(), prefix, ident};
        char text[32];
        if (!dialPlan_AddressDigits(address, !(displayFlags & TRUNK_CALL_GROUP), text).found)
            continue;
        dialPlan_DialStringForAddress(prefix, ident, false, displayFlags, {}, text);
        const std::string called = dial(text, true) + " ";
        EXPECT_TRUE(called.starts_with("call " + words(trunkAddr_Join(address)) + " "))
            << text << ": " << called;
        if (testing::Test::HasFailure()) break;
        count++;
    }
    return count;
}

std::string shown(uint16_t prefix, uint16_t ident, bool isIndividual, DialledFleet fleet = {}) {
    char text[20];
    dialPlan_FormatAddress(prefix, ident, false, fleet, isIndividual, text);
    return text;
}

TEST(DialPlan, FleetNumbers) {
    const auto change = [](Personality& pages) {
        addRecord(pages, 0,
                  {{fleet_system, 1}, {fleet_prefix, 5}, {fleet_fleet, 2100}, {fleet_span, 9}});
        for (uint32_t place = 1; place < 10; place++)
            addRecord(pages, place, {{fleet_system, 1}, {fleet_span, 199}});
        addRecord(pages, 10,
                  {{fleet_system, 1},
                   {fleet_prefix, 5},
                   {fleet_fleet, 5000},
                   {fleet_span, 4},
                   {fleet_isGroup, 1}});
        addRecord(pages, 0,
                  {{statusCode_system, 1}, {statusCode_code, 103}, {statusCode_value, 7}});
        pages.set(numbering_specialNumber, SIM_MPT, "911");
    };
    inPers(SIM_MPT, change, [] {
        expectDials({
            {"41", "call 1/201"},
            {"41#", "call 1/201"},
            {"209041", "call 1/201"},
            {"90", "call 1/6000 group"},
            {"200141", "call 1/23"},
            {"202209041", "call 2/201"},
            {"2022090900", "call 2/180 group"},
            {"209090", "barred"},
            {"500041", "barred"},
            {"2090270", "barred"},
            {"605089", "barred"},
            {"10020201", "call 2/201"},
            {"250", "invalid"},
            {"998", "invalid"},
            {"10000", "invalid"},
            {"20025", "call 5/205"},
            {"20030", "invalid"},
            {"21020", "invalid"},
            {"90094", "call 5/6004 group"},
            {"90095", "invalid"},
            {"*9*20025", "call 5/205 emergency"},
            {"1", "call 1/201"},
            {"001", "call 1/201"},
            {"2", "invalid"},
            {"04", "call extension 1-8000"},
            {"1234", "call extension 0-234"},
            {"58999", "call extension 2-7999"},
            {"0123456", "call pabx 0123456"},
            {"012345678", "call pstn 12345678"},
            {"01234567890123456789012345678901", "call pstn 1234567890123456789012345678901"},
            {"012345678901234567890123456789012", "invalid"},
            {"**5", "call 1/8125"},
            {"**49", "call 1/8169"},
            {"*5", "invalid"},
            {"**50", "invalid"},
            {"100", "call 1/8170"},
            {"191", "call 1/8179"},
            {"103", "list entry 7"},
            {"104", "invalid"},
            {"999", "call 1/8180 emergency"},
            {"112", "call 1/8180 emergency"},
            {"911", "call 1/8180 emergency"},
            {"4a", "invalid"},
            {"41*", "invalid"},
            {"#", "invalid"},
            {"*", "command 8"},
        });
        EXPECT_EQ(countRoundTrips(1, 8100, 0), 70 + 10);
        EXPECT_EQ(countRoundTrips(5, 8100, 0), 10 + 5);
        EXPECT_EQ(
            shown(1, 201, true) + " " + shown(1, 6001, true) + " " + shown(2, 23, true, {2, true}),
            "201-2090-41 201-5000-91 202-2001-41");
        char text[20];
        dialPlan_DialStringForAddress(2, 181, false, TRUNK_CALL_GROUP | 6, {180, false}, text);
        EXPECT_STREQ(text, "*8*1*2022090901");
    });
}

TEST(DialPlan, CodesOnMpt1327) {
    inPers(
        SIM_MPT,
        with(SIM_MPT,
             {{numbering_homeUnit, 180}, {huntingOptions_dialCode50, 1}, {dmrCalls_dialCode13, 1}}),
        [] {
            expectDials({
                {"*8*1*90", "call 1/6000 group priority 3"},
                {"*83*41", "call 1/201 priority 1"},
                {"*9*11*90", "call 1/6000 group broadcast emergency"},
                {"*1*41", "invalid"},
                {"*8*9*41", "invalid"},
                {"*1*11*90", "invalid"},
                {"*13*41", "invalid"},
                {"*12*41", "with 1/6000 call 1/201"},
                {"*1981#", "call 1/0 all priority 3"},
                {"*1982", "call 1/0 all emergency"},
                {"*1985#", "barred"},
                {"*1961#", "invalid"},
                {"*9#", "call 1/6000 group emergency"},
                {"*92201", "call 1/201"},
                {"*9212345", "invalid"},
                {"*919999", "invalid"},
                {"*05*41", "status 5 1/201"},
                {"*05*90", "status 5 1/6000 group"},
                {"*05#", "status 5 1/180"},
                {"*032*41", "invalid"},
                {"*05*1234", "invalid"},
                {"*05**1990", "invalid"},
                {"#0#", "invalid"},
                {"*0*41", "call back 1/201"},
                {"#0#", "no call back 1/201"},
                {"*0#", "call back 1/180"},
                {"#0*42", "no call back 1/202"},
                {"*0*90", "invalid"},
                {"*2*Hi #1*41", "text 'Hi #1' 1/201"},
                {"*2**41", "invalid"},
                {"*2*Hi", "invalid"},
                {"*2*Hi*4x", "invalid"},
                {"*411*41", "divert 2 1/201"},
                {"*412*0123456", "divert 4 pabx 0123456"},
                {"#411#", "undivert 2 0/0"},
                {"*441*42*90", "divert 2 of 1/202 1/6000 group"},
                {"*441*42", "invalid"},
                {"#442*42", "undivert 4 of 1/202 0/0"},
                {"#451#", "undivert incoming 2"},
                {"*413*41", "barred"},
                {"*50*64", "hold 64"},
                {"*50*65", "invalid"},
                {"*50*10005", "invalid"},
                {"#50#", "hold 0"},
                {"#50*1#", "hold 0 anew"},
                {"#50*2#", "barred"},
                {"*53*90", "command 18"},
                {"#53*90", "command 19"},
                {"*53*41", "barred"},
                {"*66*41", "command 20"},
                {"*67*90", "command 21"},
                {"*61*1", "command 24"},
                {"*61*2", "barred"},
                {"*62*2", "command 25"},
                {"*62*9", "barred"},
                {"*702#", "command 17"},
                {"*703#", "barred"},
                {"*46#", "barred"},
                {"*48#", "barred"},
                {"*482#", "invalid"},
            });
            for (const auto& [code, speech, data] : {std::tuple{"*491#", true, false},
                                                     {"*492#", false, true},
                                                     {"*49#", true, true},
                                                     {"#491#", false, true},
                                                     {"#49#", false, false}}) {
                dial(code);
                EXPECT_EQ(std::pair(svcFlag_Is2Set(), svcFlag_Is1Set()), std::pair(speech, data))
                    << code;
            }
            dial("*49#");
            svcFlag_Toggle2();  // as a key does
            EXPECT_FALSE(svcFlag_IsAnySet());
        });
}

TEST(DialPlan, WhatIsBarredStaysSoBehindAStoredNumber) {
    const auto change = [](Personality& pages) {
        for (const ParamField field :
             {permissions_shortNumbers, permissions_serviceFlags, permissions_pabx,
              permissions_pstn, permissions_otherFleets, permissions_allCalls, permissions_services,
              permissions_fullNumbers, permissions_statuses, permissions_dataCalls,
              permissions_diversion, permissions_diversionOfOthers, permissions_homeNumber,
              dataOptions_texts}) {
            pages.set(field, SIM_MPT, 0, 0);
        }
        pages.set(numbering_homeUnit, SIM_MPT, 0, 180);
        for (const auto& [code, number] : {std::pair{2, "202209041"}, {3, "2"}}) {
            addRecord(pages, code, {{storedNumber_system, SIM_MPT}, {storedNumber_code, code}});
            pages.set(storedNumber_number, code, number);
        }
    };
    inPers(SIM_MPT, change, [] {
        for (const char* text : {"**5", "*49#", "1234", "0123456", "012345678", "200141", "*1987#",
                                 "100", "10020201", "*05*41", "*41*41", "#41#", "*44*41*42"}) {
            EXPECT_EQ(dial(text), "barred") << text;
            EXPECT_NE(dial(text, true), "barred") << text;
        }
        expectDials({{"2", "call 2/201"},
                     {"*05*2", "barred"},
                     {"3", "invalid"},
                     {"999", "call 1/8180 emergency"},
                     {"20", "call back 1/180"},
                     {"*31*41", "barred"},
                     {"*2*Hi*41", "barred"},
                     {"*50*5", "barred"}});
    });
}

TEST(DialPlan, SomeStatusesGroupsAndShortNumbersAreBarred) {
    const auto change = [](Personality& pages) {
        constexpr uint32_t STATUS_2_OF_MPT = 4;
        pages.set(trunkStatus_allowed, STATUS_2_OF_MPT, 0, 0);
        pages.set(permissions_otherGroups, SIM_MPT, 0, 0);
        pages.set(permissions_highestShort, SIM_MPT, 0, 5);
    };
    inPers(SIM_MPT, change, [] {
        expectDials({{"*02*41", "barred"},
                     {"*03*41", "status 3 1/201"},
                     {"202209090", "barred"},
                     {"202209041", "call 2/201"},
                     {"**5", "call 1/8125"},
                     {"**6", "invalid"}});
    });
}

TEST(DialPlan, PlainNumbersAndCodesOnDmr) {
    inPers(SIM_DMR, with(SIM_DMR, {{huntingOptions_dialCode50, 1}, {dmrCalls_dialCode13, 1}}), [] {
        expectDials({
            {"2002", "call 2002"},
            {"1", "call 1"},
            {"32001", "invalid"},
            {"*1*101", "call 101 group"},
            {"*8*1*2002", "call 2002 priority 1"},
            {"*31*2002", "data call 2002"},
            {"*31*31*2002", "barred"},
            {"100002002", "call 2002"},
            {"*9*100002002", "call 2002 emergency"},
            {"*1*100002002", "call 2002"},
            {"*9*900000101", "call 101 group emergency"},
            {"199999999", "invalid"},
            {"0112345", "call pstn 0112345"},
            {"0212345678901", "call pabx 0212345678901"},
            {"0312345678901", "invalid"},
            {"*13*2002", "call 2002 guarded"},
            {"*13*1*101", "invalid"},
            {"*1983#", "data call 0 all priority 3"},
            {"*099*2002", "status 99 2002"},
            {"*0128*2002", "invalid"},
            {"*05**1990", "status 5 16777198"},
            {"*05#", "invalid"},
            {"*2*äääääääääääääääääääääääääääääääääääääääääääääää*2002", "invalid"},
            {"*2*ääääääääääääääääääääääääääääää*2002",
             "text 'ääääääääääääääääääääääääääääää' 2002"},
            {"*23*7*2002", "position 7 kind 16 2002"},
            {"*24*12*2002", "position 12 kind 30 2002"},
            {"*23*7", "invalid"},
            {"*50*10005", "hold 16389"},
            {"*50*30005", "invalid"},
            {"*50*5", "invalid"},
            {"*50*100055", "invalid"},
        });
        char text[20];
        dialPlan_DialStringForAddress(0, 101, false, TRUNK_CALL_GROUP | 6, {}, text);
        EXPECT_EQ(dial(text), "call 101 group priority 3");
    });
}

TEST(DialPlan, FleetsOfLongAddresses) {
    const auto change = with(SIM_DMR, {{numbering_plan, NUMBERING_PLAN_DMR_FLEETS},
                                       {numbering_ownPrefix, 100},
                                       {numbering_firstUnit, 1401},
                                       {numbering_firstGroup, 101},
                                       {ownUnit_lowestUnit, 1401},
                                       {ownUnit_highestUnit, 2099},
                                       {permissions_byDirectory, 1}});
    inPers(SIM_DMR, change, [] {
        expectDials({
            {"201", "call 3278202"},
            {"899", "invalid"},
            {"901", "call 3276902 group"},
            {"80525230", "call 16682443"},
            {"60600", "invalid"},
            {"100", "call 3309281"},
            {"*1967#", "call 16777213 group broadcast"},
            {"*12*201", "barred"},
            {"2", "call 102 group"},
            {"04", "call 2002"},
            {"9", "invalid"},
        });
        EXPECT_EQ(countRoundTrips(100, 32767, 0), 32200 + 10);
        EXPECT_EQ(countRoundTrips(509, 32767, TRUNK_CALL_GROUP), 7000);
        EXPECT_EQ(shown(100, 32481, true) + " " + shown(509, 3531, true) + " " + shown(1, 5, false),
                  "396-100 805-25-230 32773-g");
    });
}

TEST(DialPlan, Blocks) {
    const auto change = [](Personality& pages) {
        with(SIM_MPT, {{numbering_plan, NUMBERING_PLAN_BLOCKS},
                       {numbering_prefixDigits, 2},
                       {numbering_blockMode, NUMBERING_BLOCK_MODE_OWN_PREFIX}})(pages);
        addRecord(pages, 0,
                  {{numberBlock_system, 1},
                   {numberBlock_firstPrefix, 1},
                   {numberBlock_lastPrefix, 12},
                   {numberBlock_blocks, 3},
                   {numberBlock_groupBlocks, 2}});
    };
    inPers(SIM_MPT, change, [] {
        expectDials({
            {"7122345", "call 12/1747"},
            {"2345", "call 1/1747"},
            {"7122900", "call 12/2302 group"},
            {"8122345", "invalid"},
            {"7132345", "invalid"},
            {"712345", "invalid"},
            {"9128091", "call 12/6479 group"},
            {"000", "call 1/8180 emergency"},
            {"13123", "call pabx 3123"},
            {"01234", "call pstn 1234"},
        });
        for (const uint16_t prefix : {1, 12})
            EXPECT_EQ(countRoundTrips(prefix, 8100, 0), 8000 - 3 - 2 * 20);
        EXPECT_EQ(shown(1, 1747, true), "7012345");
    });
}

TEST(DialPlan, IdentBands) {
    const auto change = [](Personality& pages) {
        pages.set(numbering_plan, SIM_MPT, 0, NUMBERING_PLAN_IDENT_BANDS);
        addRecord(pages, 0,
                  {{identBand_system, 1},
                   {identBand_firstPrefix, 1},
                   {identBand_lastPrefix, 2},
                   {identBand_firstUnit, 1},
                   {identBand_lastUnit, 999},
                   {identBand_firstSecondGroup, 6000},
                   {identBand_lastSecondGroup, 6004},
                   {identBand_firstGroup, 6005},
                   {identBand_lastGroup, 6009}});
    };
    inPers(SIM_MPT, change, [] {
        expectDials({
            {"0201", "call 1/201"},
            {"0020500", "call 2/500"},
            {"0500", "barred"},
            {"6000", "call 1/6000 group"},
            {"6005", "call 1/6005 group broadcast"},
            {"*1*0201", "invalid"},
            {"0030201", "invalid"},
            {"12345", "call pabx 12345"},
        });
        for (const uint16_t prefix : {1, 2}) EXPECT_EQ(countRoundTrips(prefix, 8100, 0), 999 + 10);
        EXPECT_EQ(shown(1, 201, true), "001-0201");
    });
}

void choose(const char* text) {
    callMgr_DialFromUser(text, false, {.mode = TRUNK_DIAL_PARSE_ONLY});
}

TEST(DialPlan, ASystemThatIsOnlyChosenIsEnteredWhenNothingFollows) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_MPT);
    sim_MakeRadio(pages);
    for (const auto& [second, end] :
         {std::pair{"41", SIM_FINISHED}, {"*702#", SIM_FINISHED}, {"*701#", SIM_RESTARTED}}) {
        EXPECT_EQ(end, sim_Boot(~0u,
                                [&] {
                                    TrunkedRadio radio;
                                    osMsg_Call<choose>(TASK_ID_PERS, "*701#");
                                    radio.listen(1400);
                                    osMsg_Call<choose>(TASK_ID_PERS, second);
                                    radio.listen(1400);
                                    EXPECT_EQ(dbGet_CurrentSelection(), SIM_MPT);
                                    radio.listen(6000);
                                }))
            << second;
    }
}

}  // namespace
