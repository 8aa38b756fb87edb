#include "pers/talk/volumeLevel.h"

#include <gtest/gtest.h>

#include <string>

#include "sim/sim.h"

namespace {

std::string told;  // "5/255/0": the level, whose it is and how it counts; "code3": an answer

bool handleCp(const TaskMessageBody& body) {
    if (body.id != SpeakerLevel::ID) return true;
    const auto& level = static_cast<const SpeakerLevel&>(body);
    for (const uint32_t value : {uint32_t{level.level}, uint32_t{level.unitMark}}) {
        told += std::to_string(value) + "/";
    }
    told += std::to_string(level.levelKind) + " ";
    return true;
}
bool handlePers(const TaskMessageBody& body) {
    if (body.id == VolumeState::ID) {
        told += "code" + std::to_string(static_cast<const VolumeState&>(body).code) + " ";
    }
    return true;
}

void turn(uint8_t level, uint8_t host = 0, uint8_t unit = baseLib_OwnUnitAddress()) {
    VolumeRequest request{.unit = unit, .level = level};
    request.senderHost = host;
    pers_OnUnitSelect(request);
}
void takeOver() {
    RemoteVolume notice{};
    notice.senderHost = 1;
    pers_OnUnitNotice(notice);
}

}  // namespace

TEST(VolumeLevel, IsTheUsersUntilARemoteControlTakesIt) {
    const struct {
        void (*event)();
        const char* told;
    } steps[] = {
        {[] { turn(5); }, "5/255/0 code0 "},
        {[] { turn(6, 0, 9); }, "6/223/0 code0 "},
        {takeOver, "code1 "},
        {[] { turn(7); }, "code3 "},
        {[] { turn(8, 1); }, "8/255/0 code0 "},
        {pers_ClearPendingUnit, "7/255/0 "},
        {[] { turn(9); }, "9/255/0 code0 "},
        {[] { pers_StartProbe([] { told += "done "; }); }, "255/255/1 9/255/2 done "},
        {pers_BeLoudestUntilTurned, "255/255/1 "},
        {[] { turn(4); }, "9/255/2 4/255/0 code0 "},
        {[] { pers_SetProbeMode(true); }, "255/255/1 "},
        {[] { turn(5); }, "5/255/0 code0 "},  // once it is switched off
    };
    sim_StartTask(TASK_ID_CP, handleCp);
    sim_StartTask(TASK_ID_PERS, handlePers);
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        step.event();
        sim_RunFor(200);
        EXPECT_EQ(std::exchange(told, {}), step.told);
    }
}
