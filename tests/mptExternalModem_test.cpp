// A terminal in place of the air of MPT1327: the lines of docs/terminal.md.
#include "settings/trunkOptions.h"
#include "sim/testing/mptRadios.h"

namespace {

std::string withoutBlanks(std::string line) {
    std::erase(line, ' ');
    return line;
}

TEST(MptExternalModem, TheRadioRegistersAndCallsWithoutTheAir) {
    const auto part = [](TrunkedRadio& radio) {
        const auto type = [&](const std::string& line) { radio.send(withoutBlanks(line)); };
        type("02000503 12344221AAAAC4D7 8000040150013669 81FFCC2019010795");
        type("03A8053200");
        EXPECT_TRUE(radio.await("03", 20'000).ends_with("810644540000d517")) << radio.trace;
        ASSERT_TRUE(radio.awaitService(2000)) << radio.trace;

        radio.dial("41");
        EXPECT_TRUE(radio.await("03").ends_with("81064c401908ba54"));
        radio.listen(150);  // until it hears again
        type("03A8053201 00000000000000 810648128321693D");
        EXPECT_EQ(radio.await("c4"), "c40100c90000");
        radio.listen(200);
        panel_Do("talk on");
        EXPECT_TRUE(radio.await("03").ends_with("810644642500b68f"));
        panel_Do("talk off");
        EXPECT_TRUE(radio.await("03").ends_with("810644642520f1c6"));
        radio.listen(200);
        type("0388253201 0000000000 3B28 84A02C680AAA4FC1");
        EXPECT_EQ(radio.await("86"), "860100c80b");
        radio.listen(3000);
        EXPECT_TRUE(radio.awaitService(100));

        for (const char* wrong :
             {"0200", "0200050112", "03A8053211000000000000008000040150013669"}) {
            radio.send(wrong);
            radio.listen(100);
            EXPECT_NE(sim_NewErrors(), "") << wrong;
        }
        EXPECT_TRUE(radio.awaitService(100));
    };
    const auto change = [](Personality& pages) { pages.set(airOptions_externalModem, 0, 0, 1); };
    EXPECT_EQ(sim_Fleet({sim_TrunkedRadio(SIM_MPT, part, change, true)}), "");
}

}  // namespace
