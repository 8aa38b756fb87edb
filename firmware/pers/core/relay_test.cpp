#include "pers/core/relay.h"

#include <gtest/gtest.h>

#include <string>

#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "pers/core/activityReport.h"
#include "pers/core/persNotices.h"
#include "pers/interface/audioMessages.h"
#include "sim/sim.h"

namespace {

std::string seen;  // ids at the user interface, the CP task and PERS
PersMessage lastCopy;
std::string atPers;

std::string hex(uint16_t id) {
    char text[8];
    snprintf(text, sizeof text, "%04X ", id);
    return text;
}

bool handleUi(const TaskMessageBody& body) {
    seen += "ui " + hex(body.id);
    lastCopy = static_cast<const PersMessage&>(body);
    return true;
}
bool handleCp(const TaskMessageBody& body) {
    seen += "cp " + hex(body.id);
    return true;
}
bool handlePers(const TaskMessageBody& body) {
    atPers += hex(body.id);
    avail_HandleMessage(body);
    return true;
}

void start() {
    sim_StartErrorLog();
    sim_StartTask(TASK_ID_CP, handleCp);
    sim_StartTask(TASK_ID_UIMMI_ENGINE, handleUi);
    sim_StartTask(TASK_ID_PERS, handlePers);
    avail_Init();
}

}  // namespace

TEST(Relay, TheUserInterfaceGetsACopyInTheNameOfItsUnit) {
    start();
    const uint8_t own = baseLib_OwnUnitAddress();
    const struct {
        Requester from;
        Requester shown;
    } rows[] = {
        {{3, 1}, {own, 0}},    // a serial port
        {{own, 2}, {own, 2}},  // the user interface's own keys keep their mark
        {{11, 5}, {11, 5}},
        {{12, 5}, {own, 0}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        pers_PostFor(row.from, VolumeNotice{.level = 7});
        sim_RunFor(10);
        EXPECT_EQ(lastCopy.senderUnit, row.shown.unit);
        EXPECT_EQ(lastCopy.senderHost, row.shown.host);
        EXPECT_EQ(lastCopy.receiverUnit, own);
        EXPECT_EQ(lastCopy.receiverHost, 4);
    }
    seen.clear();
    osMsg_Send(TASK_ID_PERS, AudioStateNotice{});  // no request
    avail_ForwardUiRequest(AudioUnitPresent{{{sizeof(AudioUnitPresent), AudioUnitPresent::ID}}});
    sim_RunFor(10);
    EXPECT_EQ(seen, "cp 1CC9 ");
}

TEST(Relay, ActivityIsToldAtMostEvery750Ms) {
    start();
    osMsg_Send(TASK_ID_PERS, ModeHandlerReady{.modeIndex = 1});  // from now on with a guard
    sim_RunFor(10);
    atPers.clear();
    actRep_Report(1);
    sim_RunFor(100);
    actRep_Report(2);
    actRep_Report(3);
    sim_RunFor(600);
    EXPECT_EQ(atPers, "1C04 ");
    sim_RunFor(1000);
    EXPECT_EQ(atPers, "1C04 2005 1C04 2005 ");
}

TEST(Relay, AFailingSupplyEndsTransmissionsAndThenTheRadio) {
    start();
    osMsg_SendEvent(TASK_ID_PERS, CP_SUPPLY_LOW);
    sim_RunFor(1000);
    osMsg_SendEvent(TASK_ID_PERS, CP_SUPPLY_LOW);
    sim_RunFor(1900);
    EXPECT_EQ(seen, "cp 1805 ui 1C65 cp 1805 ");
    sim_RunFor(200);
    EXPECT_EQ(seen, "cp 1805 ui 1C65 cp 1805 ui 1C66 ");
}
