// Radios that run in real time and share an air by its name.
#include "sim/air/airHub.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "sim/air/airSocket.h"

namespace {

AirMessage carrier(uint32_t sender, AirModulation modulation) {
    AirMessage message = air_Message(AIR_CARRIER);
    message.sender = sender;
    message.carrier.modulation = modulation;
    return message;
}

// "7 on", "7 off"
std::string next(int radio) {
    AirMessage message;
    if (airSocket_Receive(radio, &message, true) != AIR_ARRIVED) return "nothing";
    return std::to_string(message.sender) +
           (message.carrier.modulation == AIR_SILENCE ? " off" : " on");
}

}  // namespace

TEST(AirHub, ARadioJoinsHearsAndLeaves) {
    char folder[] = "/tmp/airXXXXXX";
    ASSERT_NE(mkdtemp(folder), nullptr);
    setenv("XDG_RUNTIME_DIR", folder, 1);
    const int first = airHub_Join("test");
    const int second = airHub_Join("test");
    const int elsewhere = airHub_Join("another");
    ASSERT_TRUE(first >= 0 && second >= 0 && elsewhere >= 0);

    EXPECT_TRUE(airSocket_Send(first, carrier(7, AIR_ANALOG)));
    EXPECT_EQ(next(second), "7 on");
    const int third = airHub_Join("test");
    EXPECT_EQ(next(third), "7 on");  // it was there before
    close(first);                    // as when its process is killed
    EXPECT_EQ(next(second), "7 off");
    EXPECT_EQ(next(third), "7 off");

    EXPECT_TRUE(airSocket_Send(elsewhere, carrier(8, AIR_ANALOG)));
    EXPECT_TRUE(airSocket_Send(third, carrier(9, AIR_ANALOG)));
    EXPECT_EQ(next(second), "9 on");
    for (const int radio : {second, third, elsewhere}) close(radio);
    std::filesystem::remove_all(folder);
}
