#include "service/sercmd/serCmd.h"

#include <gtest/gtest.h>

#include "pers/channel/userChannel.h"
#include "personality/pages.h"
#include "platform/osVersion.h"
#include "sim/sim.h"
#include "sim/simLine.h"
#include "sim/testing/powerCut.h"

namespace {

constexpr const char* CHANNEL_3 = "g01305\r";

void makeRadio() { sim_StartDatabases(pages_Default()); }

std::string answerTo(SimTerminal& controller, const std::string& typed) {
    controller.written.clear();
    controller.type(typed);
    sim_RunFor(200);
    return controller.written;
}

SimEnd withRadio(void (*test)(SimTerminal& controller)) {
    if (sim_Boot(~0u, makeRadio) != SIM_FINISHED) return SIM_FAILED;
    return sim_Boot(~0u, [test] {
        sim_StartRadio();
        sim_RunFor(2000);
        SimTerminal controller(0);
        test(controller);
    });
}

}  // namespace

TEST(SerCmd, AnswersEachFrame) {
    EXPECT_EQ(withRadio([](SimTerminal& controller) {
                  const struct {
                      std::string typed;
                      std::string answer;
                      uint16_t channel;
                  } steps[] = {
                      {CHANNEL_3, ".", 3},
                      {"g01702\r", ".e03002A6\r.", 3},      // wrong checksum
                      {"k0035\r", ".e03001A7\r.", 3},       // no such command
                      {"g051234535\r", ".e03003A5\r.", 3},  // five digits
                      {"g019FF\r", ".e03003A5\r.", 3},      // no such channel
                      {"g060300020E\r", ".", 9},            // the second one of the third zone
                      {"g0603000907\r", ".e03003A5\r.", 9},
                      {"g01107\r", ".", 8},  // within the zone
                      {"\n 7e01109\r", ".", 8},
                      {"f*\r", ".", 8},
                      {"g01299\r", ".06\r", 9},  // helped with the checksum
                      {"f!\r", ".", 9},
                  };
                  for (const auto& step : steps) {
                      SCOPED_TRACE(step.typed);
                      EXPECT_EQ(answerTo(controller, step.typed), step.answer);
                      EXPECT_EQ(pers_GetUserChannel(), step.channel);
                  }
                  EXPECT_NE(answerTo(controller, "fv\r").find(baseLib_VersionString()),
                            std::string::npos);
              }),
              SIM_FINISHED);
}

// Whatever a line does to a frame, the next good one is understood.
TEST(SerCmd, GetsOverDamagedFrames) {
    EXPECT_EQ(withRadio([](SimTerminal& controller) {
                  for (const std::string frame : {"g01206\r", "s0A001234567818\r", "a7F\r"}) {
                      for (size_t i = 0; i < frame.size(); i++) {
                          std::string dropped = frame, doubled = frame, damaged = frame;
                          dropped.erase(i, 1);
                          doubled.insert(i, 1, frame[i]);
                          damaged[i] = 'F';
                          for (const std::string& line : {dropped, doubled, damaged}) {
                              SCOPED_TRACE(line);
                              answerTo(controller, line + std::string(200, '\r'));
                              EXPECT_EQ(answerTo(controller, CHANNEL_3), ".");
                              EXPECT_EQ(pers_GetUserChannel(), 3);
                          }
                      }
                  }
              }),
              SIM_FINISHED);
}

TEST(SerCmd, ACaretRestartsTheRadio) {
    EXPECT_EQ(withRadio([](SimTerminal& controller) {
                  controller.type("^");
                  sim_RunFor(20'000);
              }),
              SIM_RESTARTED);
}
