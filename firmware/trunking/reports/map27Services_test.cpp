// A terminal's requests as the signalling gets them, and what the terminal is told of their fate.
#include <gtest/gtest.h>

#include "platform/osHeap.h"
#include "settings/hunting.h"
#include "sim/sim.h"
#include "sim/testing/simSignalling.h"
#include "sim/testing/wholeRadio.h"
#include "trunking/reports/map27Notices.h"

namespace {

constexpr TrunkAddress UNIT_201{TRUNK_SCHEME_MPT, 1 << 13 | 201};
constexpr TrunkAddress UNIT_2002{TRUNK_SCHEME_LONG, 2002};

struct {
    std::string noted;  // by the operations that these tests bind
} spy;

std::string hexOf(const uint8_t* bytes, size_t size) {
    return terminalLink_ToHex({bytes, bytes + size});
}

void note(const std::string& words) {
    spy.noted += words;
    hunt_SendCallMgrEvent(TRUNK_EVENT_SETUP);
}

struct Desk : SimDataTerminal {
    // All but the radio's state.
    std::string told() {
        listen(20);
        std::erase_if(messages,
                      [](const std::string& message) { return message.starts_with("b2"); });
        return heard();
    }

    // What the signalling is asked, or else what the terminal is told. Then the request is over.
    void expect(std::initializer_list<std::pair<std::string, const char*>> cases) {
        for (const auto& [message, expected] : cases) {
            send(message);
            listen(200);
            EXPECT_EQ(simSignalling_Asked() + std::exchange(spy.noted, {}) + told(), expected)
                << message;
            simSignalling_Say({TRUNK_EVENT_CANCELLED});
            listen(200);
            simSignalling_Asked();
        }
    }
};

TEST(Map27Services, CallsStatusesAndDiversions) {
    simSignalling_Run(
        SIM_MPT,
        [] {
            Desk desk;
            desk.expect({
                {"A4 0100C9 00 08", "call 1/201 "},
                {"A4 011770 00 00", "call 1/6000 flags 43 "},
                {"A4 021770 20 02", "call 2/6000 flags 41 "},
                {"A4 0100C9 00 A3", "call 1/201 flags 342 "},
                {"A5 0100C9 00 00", "call 1/201 flags 2000 "},
                {"A4 0100C9 00 19", "data call 1/201 flags 40 "},
                {"A4 011FA5 12 123F 08", "call 123 "},
                {"A4 0100EA 31 10 08", "call extension 234 "},
                {"A4 0100C9 00 48", "b402"},
                {"A4 0100C9 00 0F", "b402"},
                {"A4 0120C9 00 08", "b402"},  // no ident: it would reach into the prefix
                {"A4 0100C9 10 08", "b402"},
                {"A4 0100C9 40 08", "b402"},
                {"A4 0100C9 12 08", "b404"},
                {"80 0100C9 00 1F", "status 31 to 1/201 "},
                {"80 0100C9 00 20", "b402"},
                {"87 0100C9 00 08", "divert 1/201 "},
                {"87 0100C9 00 18", "b402"},
                {"87 0100C9 00 01 0100", "b404"},
                {"A7 000000 00 00", "undivert "},
                {"A7 000000 00 02", "undivert others "},
                {"84 0100C9 00 00", "b403"},
                {"85 0100C9 00 01", "a60100c806"},
                {"B7 B9B41F", "call 1/201 flags 2000 "},
                {"B7 B05B41", "status 5 to 1/201 "},
                {"B7 B12B41", "b403"},
                {"B7" + std::string(136, '1'), "b402"},
                {"B5 0005", "channel 5 "},
                {"B5 0041", "b402"},
            });
        },
        [](Personality& pages) { pages.set(huntingOptions_dialCode50, SIM_MPT, 0, 1); });
}

TEST(Map27Services, ShortDataAndGroupLists) {
    simSignalling_Run(SIM_DMR, [] {
        simSignalling().ops.shortData = [](const ShortDataRequest& request) {
            const TrunkDataBlock& block = request.dataBlock;
            note("type " + std::to_string(block.dataType) + " " +
                 hexOf(block.data, block.dataLength) + "/" + std::to_string(block.dataLastBits) +
                 (request.callFlags ? " to a group" : ""));
        };
        simSignalling().ops.addressedData = [](const AddressedDataRequest& request) {
            note("poll " + std::to_string(request.dataType));
        };
        Desk().expect({
            {"81 0007D2 00 F7 4869", "type 4 4869/8"},
            {"82 0007D2 00 72 08 A0", "type 16 a0/3"},
            {"83 000065 00 40 B6 48", "type 3 48/7 to a group"},
            {"81 0007D2 00 87" + std::string(2 * 47, '1'), "a60007d105"},
            {"81 0007D2 00 77 08", "a60007d105"},
            {"83 0007D2 00 00 77", "b404"},
            {"81 0007D2 00 F8 48", "a60007d106"},
            {"81 0007D2 00 C7 48", "a60007d106"},
            {"81 0007D2 00 E7 48", "a60007d106"},
            {"84 0007D2 00 05", "poll 7"},
            {"84 0007D2 00 08", "a60007d106"},
            {"85 0007D2 00 00 0100 000065", "groups "},
            {"85 0007D2 00 00 0100 0000", "a60007d106"},
            {"85 0007D2 00 03 0100 000065", "b404"},
            {"85 0007D2 00 03 0100 000065 01 41", "a60007d106"},
        });
    });
}

void receiveInCall(TerminalDataReceived received, const std::string& data) {
    received.data = static_cast<uint8_t*>(osHeap_Alloc(data.size()));
    received.length = data.size();
    std::ranges::copy(data, received.data);
    callMgr_PostTerminalDataReceived(received);
}

TEST(Map27Services, ACallThatEndsBeforeTheRadioHasJoinedItIsNeverToldAsConnected) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_DMR);
    simSignalling_Install(SIM_DMR);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        Desk desk;
        desk.listen(200);
        desk.told();
        callMgr_TermPostAddressNote(UNIT_2002, 0, true);
        callMgr_TermPostProgressA({UNIT_2002, TERM_CLEAR_BY_OTHER});
        callMgr_TermPostSendSaved();
        EXPECT_EQ(desk.told(), "a60007d20e");
    }));
}

TEST(Map27Services, DataInACallGoOneAtATimeAndEndWithIt) {
    Personality pages = pages_Default();
    sim_PutIntoSystem(pages, SIM_DMR);
    simSignalling_Install(SIM_DMR);
    simSignalling().record.flags = SIGNALLING_HAS_CALL_DATA;
    simSignalling().ops.terminalData = [](const TerminalDataRequest& request) {
        spy.noted += std::to_string(request.address.value) + " class " +
                     std::to_string(request.sizeClass) + " " +
                     hexOf(request.data, request.dataLength) + " ";
        osHeap_Free(request.data);
    };
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        Desk desk;
        const auto ask = [&](const std::string& message) {
            desk.send(message);
            desk.listen(200);
            return std::exchange(spy.noted, {}) + desk.told();
        };
        for (const bool isToldOfTheEnd : {true, false, true}) {
            EXPECT_EQ(ask("A4 0007D2 00 18"), "");
            simSignalling_Say({TRUNK_EVENT_CONNECTED});
            callMgr_TermPostAddressNote(UNIT_2002, TERM_CONNECT_OWN_CALL | TERM_CONNECT_DATA, true);
            EXPECT_EQ(desk.told(), "");
            callMgr_TermPostSendSaved();
            callMgr_TermPostSendSaved();
            EXPECT_EQ(desk.told(), "c40007d20000");

            EXPECT_EQ(ask("A2 0007D3 00 05 0000 4869"), "2003 class 5 4869 d102");
            EXPECT_EQ(ask("A3 486921"), "e120");
            callMgr_PostTerminalDataResult(TERMINAL_DATA_SENT);
            EXPECT_EQ(ask("A2 0007D3 00 05 0000"), "c100 e108");
            for (const std::string wrong :
                 {"A2 0007D3 00 05 00", "A2 0007D3 00 03 0000 48", "A3 48"})
                EXPECT_EQ(ask(wrong), "b404");
            EXPECT_EQ(ask("A3" + std::string(2 * 753, '0')), "b404");
            receiveInCall({.address = UNIT_2002,
                           .form = TERMINAL_FORM_DEFINED,
                           .mode = 5,
                           .value6 = 9,
                           .count = 8},
                          "Hi");
            EXPECT_EQ(desk.told(), "a20007d2010509074869");

            EXPECT_EQ(ask("A3 486921"), "2002 class 0 486921 d102");
            if (isToldOfTheEnd) callMgr_TermPostProgressA({UNIT_2002, TERM_CLEAR_NORMAL});
            simSignalling_Say({TRUNK_EVENT_CLEARED});
            EXPECT_EQ(desk.told(), isToldOfTheEnd ? "e110 860007d20b" : "e110");
            EXPECT_EQ(ask("A3 486921"), "b403");
        }
    }));
}

TEST(Map27Services, WhatComesInIsTold) {
    simSignalling_Run(SIM_MPT, [] {
        Desk desk;
        const auto event = [](TermRequestClass request, TermResult result) {
            callMgr_TermPostCallEvent({request, result, {}, UNIT_201});
        };
        event(TERM_CLASS_DIVERSION, TERM_RESULT_SYSTEM_BUSY);
        event(TERM_CLASS_CANCEL, TERM_RESULT_DONE);
        event(TERM_CLASS_STATUS, TERM_RESULT_INVALID);
        EXPECT_EQ(desk.told(), "d70100c90002 e00100c90003");

        const RedirectRecord toTelephone{
            TERM_CLASS_CALL, {.form = TRUNK_FORM_PSTN, .digitCount = 3, .digits = {0x12, 0x30}}};
        osMsg_Call<callMgr_TermIncomingCall>(TASK_ID_PERS, toTelephone);
        event(TERM_CLASS_CALL, TERM_RESULT_DONE);
        EXPECT_EQ(desk.told(), "d400000065011fa5123f26 c400000065011fa5123f00");

        for (const TrunkDataType type : {TRUNK_DATA_DIGITS, TRUNK_DATA_POSITION_ALTITUDE,
                                         TRUNK_DATA_RF_STATUS, TRUNK_DATA_UNKNOWN}) {
            const ShortDataRequest data{.calledAddress = trunkAddr_Block(UNIT_201),
                                        .dataBlock = {type, {0x42}, 1, 4}};
            osMsg_Call<callMgr_TermDataIndication>(TASK_ID_PERS, data);
        }
        EXPECT_EQ(desk.told(), "810100c9009342 810100c900730842");

        const GasRequest named{.gasKind = GAS_NAMED_GROUP,
                               .items = {{UNIT_2002}},
                               .wideName = true,
                               .name = {1, 0, 0, 'A'}};
        osMsg_Call<callMgr_TermGasIndication>(TASK_ID_PERS, trunkAddr_Block(UNIT_201), named);
        const GasRequest list{.gasKind = GAS_GROUP_LIST, .count = 255, .items = {{}, {UNIT_2002}}};
        osMsg_Call<callMgr_TermGasIndication2>(TASK_ID_PERS, trunkAddr_Block(UNIT_201), list);
        EXPECT_EQ(desk.told(), "850100c9000300000007d20101000041 880100c900020007d2");

        simSignalling_Ring(UNIT_201, TRUNK_FLAG_EMERGENCY);
        EXPECT_EQ(desk.heard(), "a50100c90008 b206afb4");
        desk.ask("B202");
        EXPECT_EQ(simSignalling_Asked(), "answer ");
    });
}

}  // namespace
