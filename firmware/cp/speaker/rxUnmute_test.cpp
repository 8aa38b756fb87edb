// From a carrier on the air to the open speaker.
#include "cp/speaker/rxUnmute.h"

#include <gtest/gtest.h>

#include "cp/task/cpMessages.h"
#include "sim/board/panel.h"
#include "sim/board/runningCp.h"
#include "sim/sim.h"

TEST(Try, One) {
    RunningCp radio;
    radio.Start();
    printf("%s\n", radio.Told().c_str());
    radio.Enter(runningCp_Channel(440'100'000));
    printf("%s\n", radio.Told().c_str());
    osMsg_Send(TASK_ID_CP, SpeakerLevel{.level = 128});
    sim_RunFor(10);
    radio.Traffic();
    panel_Do("carrier 440.1 -80");
    for (int i = 0; i < 15; i++) {
        sim_RunFor(10);
        printf("%d %s: %s | %s\n", i, radio.Told().c_str(), radio.Traffic().c_str(), panel_Do("audio").text.c_str());
    }
    panel_Do("carrier off");
    for (int i = 0; i < 10; i++) {
        sim_RunFor(10);
        printf("%d %s: %s | %s\n", i, radio.Told().c_str(), radio.Traffic().c_str(), panel_Do("audio").text.c_str());
    }
}
