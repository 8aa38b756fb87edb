// A trunked radio as its data terminal knows it, with the real signallings.
#include <random>
#include <regex>

#include "pers/talk/volumeLevel.h"
#include "platform/osHeap.h"
#include "settings/links.h"
#include "settings/trunkOptions.h"
#include "sim/testing/fleetHealth.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simSite.h"
#include "sim/testing/soak.h"
#include "sim/testing/trunkedRadios.h"

namespace {

using Exchanges = std::initializer_list<std::pair<const char*, const char*>>;

void expectAnswers(TrunkedRadio& radio, Exchanges exchanges) {
    for (const auto& [typed, answer] : exchanges) {
        const std::string heard = radio.ask(typed, radio.framed ? 600 : 100);
        EXPECT_TRUE(std::regex_match(heard, std::regex(answer)))
            << typed << " was answered " << heard;
    }
}

struct Cable {
    SimSystem system;
    bool framed;
};
void PrintTo(const Cable& cable, std::ostream* out) {
    *out << (cable.system == SIM_MPT ? "Mpt" : "Dmr") << (cable.framed ? "Frames" : "Lines");
}
struct Terminal : testing::TestWithParam<Cable> {
    void run(const TrunkedPart& part) {
        sim_Fleet({sim_TrunkedRadio(GetParam().system, part, {}, GetParam().framed)});
    }
    bool isMpt() const { return GetParam().system == SIM_MPT; }
};

TEST_P(Terminal, TheRadioSaysWhoItIs) {
    run([&](TrunkedRadio& radio) {
        const std::string version = "0603" + terminalLink_ToHex(baseLib_VersionString());
        expectAnswers(radio,
                      {
                          {"B083", version.c_str()},
                          {"B000", isMpt() ? "b00100c8.{8}00fe00ef" : "b00007d1.{8}00fe01ef"},
                          {"B001", isMpt() ? "b10100c80100b40100f9011770011779011770011771011772"
                                           : "b10007d1000001007d00000001007d00000065000066000067"},
                          {"B003", "b20000b4"},
                          {"B080", "0600(3\\d)+"},
                          {"B081", "0601(\\d\\d)+"},
                          {"B005", "b402"},
                          {"7F", "b401"},
                          {"B0", "b404"},
                          {"B08300", "b404"},
                      });
        EXPECT_TRUE(radio.awaitTrace(" DTE->Radio B083 \n")) << radio.trace;
    });
}

// Every type at every length, then bytes of any kind. Only a restart is left out.
TEST_P(Terminal, NothingThatIsTypedUpsetsIt) {
    const SimSite site(isMpt() ? "mpt" : "dmr");
    run([&](TrunkedRadio& radio) {
        ASSERT_TRUE(radio.awaitService());
        fleetHealth_NoteHeap();
        constexpr uint8_t types[] = {0x01, 0x08, 0x09, 0x0A, 0x19, 0x29, 0x80, 0x81,
                                     0x82, 0x83, 0x84, 0x85, 0x86, 0x87, 0x88, 0x90,
                                     0x91, 0xA2, 0xA3, 0xA4, 0xA5, 0xA6, 0xA7, 0xB0,
                                     0xB2, 0xB3, 0xB4, 0xB5, 0xB6, 0xB7, 0x00};
        const std::regex documented(
            "b40[1-4]|(b0.{22}|b1(.{6})+|b[23].{6}|b5.{8}|0[67].+|90.{6}|(a6|86).{8}|[cde][0457].{"
            "10,}|[cde]1..|(0b|0c|8[0125]|a[2-5]).+)");
        std::mt19937 random(sim_Asked("SEED", 21));
        const std::string party = terminalLink_FromHex(isMpt() ? "0100c900" : "0007d200").value();
        const uint32_t count = sim_Times(radio.framed ? 100 : 600);
        for (uint32_t i = 0; i < count; i++) {
            std::string message(
                1, static_cast<char>(i % 7 == 6 ? random() : types[random() % std::size(types)]));
            if (random() % 3 != 0) message += party;
            while (message.size() < 250)
                message += static_cast<char>(random() % 2 ? random() : random() % 4);
            message.resize(1 + (i % 14 < 12 ? i % 14 : random() % 249));
            if (message.starts_with(std::string("\0^", 2)) || message.starts_with("\xB7\xB7") ||
                message[0] == 2 || message[0] == 3)
                continue;
            radio.send(terminalLink_ToHex(message));
            radio.listen(radio.framed ? 250 : 40);
            for (const std::string& answer : std::exchange(radio.messages, {})) {
                ASSERT_TRUE(std::regex_match(answer, documented))
                    << answer << " after " << terminalLink_ToHex(message);
            }
            radio.trace.clear();
        }
        for (const char* question : {"B000", "B001", "B002", "B003", "B004", "B080", "B081", "B082",
                                     "B083", "B084", "B085", "B086", "B087"}) {
            for (int i = 0; i < 10; i++) radio.ask(question, radio.framed ? 250 : 40);
        }
        for (const char* calm : {"B200", "86", "B3C0000000"}) radio.ask(calm, 15'000);
        EXPECT_TRUE(radio.awaitService());
        EXPECT_EQ(fleetHealth_Heap(), "");
        const std::regex dataThatDmrCannotSend(R"([24]62\(\S+ )");
        EXPECT_EQ(std::regex_replace(sim_NewErrors(), dataThatDmrCannotSend, ""), "");
    });
}

INSTANTIATE_TEST_SUITE_P(Cables, Terminal,
                         testing::Values(Cable{SIM_MPT, false}, Cable{SIM_DMR, false},
                                         Cable{SIM_MPT, true}, Cable{SIM_DMR, true}),
                         testing::PrintToStringParamName());

TEST(TerminalLines, WorkTheRadio) {
    const auto change = [](Personality& pages) {
        pages.set(permissions_serviceMode, SIM_MPT, 0, 2);
        pages.set(dataLink_frameLength, 0, 0, 2);
    };
    sim_TrunkedFleet(SIM_MPT, {[](TrunkedRadio& radio) {
                         expectAnswers(radio, {
                                                  {"B340000000", "b37c00ef"},
                                                  {"B380000000", "b38400ef"},
                                                  {"B300000000", "b30400ef"},
                                                  {"B3C2000000", "b3fe00ef"},
                                                  {"B342000000", "b402"},
                                                  {"B3C0000000", "b3fc00ef"},
                                                  {"B601 83", ""},
                                                  {"B603 02", ""},
                                                  {"B601 00", "b402"},
                                                  {"B7B480CF", ""},
                                                  {"B7A1", "b402"},
                                                  {"B7 250F", "b402"},
                                                  {"A3 4869", "b403"},
                                                  {"90 0001", "90000102"},
                                                  {"29 0000 4869", "9000000a"},
                                                  {"90 0000", "90000000.*"},
                                                  {"010001 0000", "90000004"},
                                                  {"91 0000 48", "90000007 90000009"},
                                                  {"90 8001", "90000106"},
                                                  {"90 8000", ".*90000005.*"},
                                              });
                         EXPECT_EQ(pers_GetSelectedUnit(), 7 * 17);
                     }},
                     change);
}

TEST(TerminalLines, ADialledSystemIsEnteredByARestart) {
    Personality pages = pages_Default(1);
    sim_PutIntoSystem(pages, SIM_MPT);
    sim_MakeRadio(pages);
    for (const auto& [identity, typed] : {std::pair{"b00100c8", "B7B701CF"},
                                          {"b00007d1", "005E"},
                                          {"b00007d1", "B7B702CF"},
                                          {"b00100c8", "005E"}}) {
        EXPECT_EQ(SIM_RESTARTED, sim_Boot(~0u,
                                          [&] {
                                              TrunkedRadio radio;
                                              EXPECT_EQ(radio.ask("B000").substr(0, 8), identity);
                                              radio.ask(typed, 3000);
                                          }))
            << typed;
    }
}

// The site's answer is that nobody is there, but for the poll.
TEST(TerminalLines, AMessageThatWaitsForServiceGoesOutThoughTheUserCallsMeanwhile) {
    const struct {
        SimSystem system;
        const char *site, *dialled;
        std::vector<std::pair<const char*, const char*>> messages;
    } rows[] = {
        {SIM_DMR,
         "dmr",
         "dmr-group:101",
         {{"810007D200F74869", "e00007d20004"},
          {"800007D20005", "e00007d20004"},
          {"870007D20000", "c70007d20000"},
          {"850007D20001", "e00007d20004"}}},
        {SIM_MPT, "mpt", "mpt-1343:90", {{"810100C900F74869", "e00100c90004"}}},
    };
    for (const auto& row : rows) {
        const SimSite site(row.site);
        const auto writesAndCalls = [&](TrunkedRadio& radio) {
            SimApplication app;
            ASSERT_TRUE(radio.awaitService());
            for (const auto& [message, told] : row.messages) {
                site.type("level -140");
                radio.listen(15'000);
                radio.send(message);
                radio.listen(1000);
                EXPECT_EQ(app.dial(row.dialled), "2.01");
                radio.listen(1000);
                app.hangUp();
                radio.heard();
                site.type("level -60");
                radio.listen(15'000);
                EXPECT_NE(radio.heard().find(told), std::string::npos) << message;
            }
        };
        sim_TrunkedFleet(row.system, {writesAndCalls});
    }
}

TEST(TerminalLines, ATerminalThatStopsReadingLosesOnlyTraceLines) {
    sim_TrunkedFleet(SIM_MPT, {[](TrunkedRadio& radio) {
                         radio.heard();
                         radio.setRoom(0);
                         radio.listen(60'000);
                         const uint32_t blocks = osHeap_statistics.blocks;
                         radio.listen(60'000);
                         EXPECT_LE(osHeap_statistics.blocks, blocks + 5);
                         radio.ask("7F");
                         radio.setRoom(SIZE_MAX);
                         EXPECT_EQ(radio.await("b4", 1000), "b401");
                     }});
}

// As fast as the port takes them, without waiting for answers.
TEST(TerminalLines, AFloodOfLinesIsOutlived) {
    sim_TrunkedFleet(SIM_DMR, {[](TrunkedRadio& radio) {
                         std::mt19937 random(sim_Asked("SEED", 1));
                         for (uint32_t left = sim_Times(10'000); left > 0; left--) {
                             std::string line;
                             for (auto size = random() % 12; size > 0; size--)
                                 line += random() % 8 ? "123456789AF"[random() % 11]
                                                      : static_cast<char>(random());
                             radio.type(line + '\r');
                             while (radio.typed.size() > 1000) radio.listen(50);
                             radio.messages.clear();
                         }
                         radio.listen(5000);
                         EXPECT_EQ(radio.ask("7F"), "b401");
                     }});
}

}  // namespace
