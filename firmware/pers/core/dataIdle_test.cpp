#include <gtest/gtest.h>

#include <utility>

#include "cp/task/radioEvents.h"
#include "pers/core/persEvents.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/modeMessages.h"
#include "settings/ports.h"
#include "sim/testing/wholeRadio.h"

TEST(DataIdle, ASilentComputerIsSwitchedOffOnceAndThenReported) {
    Personality pages = pages_Default();
    pages.set(dataPort_idleSeconds, 0, 0, 20);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        std::string told;
        sim_OverhearPers([&told](const TaskMessageBody& body) {
            if (const auto* output = sim_As<OutputRequest>(body))
                told += output->active ? "on " : "off ";
            const auto* notice = sim_As<RadioStateNotice>(body);
            if (notice && notice->state == RADIO_DATA_IDLE) told += "idle ";
            if (notice && notice->state == RADIO_DATA_BUSY) told += "busy ";
            if (body.id == PERS_DATA_IDLE) told += "given up ";
        });
        const struct {
            RadioEvent event;  // 0: none
            uint32_t thenSeconds;
            const char* told;
        } steps[] = {
            {RADIO_EVENT_LINK_SET_UP, 300, "on "},
            {RADIO_EVENT_LINK_LOST, 15, ""},
            {RADIO_EVENT_LINK_LOST, 6, "idle off "},
            {RADIO_EVENT_LINK_WAITS, 68, ""},
            {{}, 2, "on "},
            {{}, 180, "given up "},
            {RADIO_EVENT_LINK_SET_UP, 1, "busy on "},
            {RADIO_EVENT_LINK_LOST, 19, ""},
            {RADIO_EVENT_LINK_SET_UP, 300, "on "},
        };
        for (const auto& step : steps) {
            if (step.event != 0) radioSvc_BroadcastEvent(step.event);
            sim_RunFor(step.thenSeconds * 1000);
            EXPECT_EQ(std::exchange(told, ""), step.told) << "step " << &step - steps;
        }
    }));
}
