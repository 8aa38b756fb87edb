#include <gtest/gtest.h>

#include "personality/pages.h"
#include "sim/board/gnssChip.h"
#include "sim/sim.h"
#include "sim/simLine.h"

namespace {

struct Technician : SimTerminal {
    Technician() : SimTerminal(0) {
        sim_MakeRadio();
        sim_StartRadio('%');
    }
    std::string ask(const std::string& line, uint32_t ms = 100) {
        written.clear();
        type(line + '\r');
        sim_RunFor(ms);
        return written;
    }
};

size_t countOf(const std::string& text, const std::string& part) {
    size_t count = 0;
    for (size_t at = 0; (at = text.find(part, at)) != std::string::npos; at++) count++;
    return count;
}

TEST(GpsConsole, LendsTheReceiverToTheTechnician) {
    Technician console;
    sim_RunFor(4000);
    EXPECT_EQ(console.ask("345 0"),
              "GPS data valid (new)\rlatitude: degrees, minutes, decimal\r 47\r 30\r 0\r\r-");
    EXPECT_EQ(console.ask("344 17"), "Use '343 <1 | 2>' to switch GPS to CCTM console.\r-");
    EXPECT_GE(countOf(console.ask("343 1", 2500), ",A,4730.0000,N,00815.0000,E,"), 2u);
    EXPECT_TRUE(console.ask("343 2").ends_with("FWD GPS ALRDY ENA\r-"));
    EXPECT_EQ(console.ask("345 0", 2000), "no GPS data available\r\r-");
    EXPECT_EQ(console.ask("344 26"), "{C02}\r-");
    EXPECT_EQ(console.ask("342 0 1"), "{C02}\r-");

    console.ask("342 6 -5", 300);
    EXPECT_EQ(countOf(console.ask("342 0", 500), "\r6 minElev: -5 "), 1u);
    EXPECT_EQ(countOf(console.ask("344 17"), "\rNoisePerMS:          87    0x0057\r"), 1u);

    gnssChip_TakeFrames();
    for (int number = 0; number < 26; number++) console.ask("344 " + std::to_string(number), 700);
    EXPECT_EQ(gnssChip_TakeFrames().size(), 26u + 4 + 3);  // four pairs, three restarts

    EXPECT_EQ(console.ask("343 0", 3000), "FWD GPS DIS\r\r-");
    EXPECT_TRUE(gnssChip_Text().starts_with("generation 1, set up, searching"));
    sim_RunFor(12'000);
    EXPECT_TRUE(console.ask("345 0").starts_with("GPS data valid (new)"));
}

TEST(GpsConsole, ShowsAndErasesWhatAidsTheReceiver) {
    Technician console;
    sim_RunFor(4000);
    EXPECT_EQ(console.ask("409 0"), "Lat 475000000, Long 82500000, Alt 40000, accuracy 670\r-");
    EXPECT_EQ(console.ask("409 1"), "No data stored\r-");
    sim_RunFor(25'000);
    const struct {
        const char* line;
        size_t lines;
        const char* part;
    } rows[] = {
        {"409", 13, "10  Write fake position #2 (CHC) to store"},
        {"409 1", 32 * 7, "31: SV32: HOW=00000024\r- sf[00]: 00000028 - sf[01]: 0000002c - "},
        {"409 2", 32 * 3, "00: SV01: week=5\r- w[0]: 00000009 - "},
        {"409 3", 9, "hui[64]: 11 11 11 11 11 11 11 11\r"},
        {"409 7", 1, ""},
        {"409 1", 32, "31: SV32: HOW=00000000\r"},
        {"409 10", 1, ""},
        {"409 0", 1, "Lat -434894444, Long 1725322222, Alt 3700, accuracy 100"},
        {"409 8", 1, ""},
        {"409 0", 1, "No position data stored"},
        {"409 2", 1, "No data stored"},
        {"409 11", 1, "{C02}"},
    };
    for (const auto& row : rows) {
        const std::string answer = console.ask(row.line, 3000);
        EXPECT_EQ(countOf(answer, "\r"), row.lines) << row.line;
        EXPECT_NE(answer.find(row.part), std::string::npos) << answer;
    }
}

}  // namespace
