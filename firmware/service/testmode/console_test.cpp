#include "service/testmode/console.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>

#include "pers/core/testEntry.h"
#include "pers/interface/serviceMessages.h"
#include "personality/pages.h"
#include "platform/crashDump.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/keywords.h"
#include "sim/air/air.h"
#include "sim/board/headChip.h"
#include "sim/sim.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/technician.h"

namespace {

void atConsole(const std::function<void(Technician& technician)>& work) {
    ASSERT_EQ(sim_Boot(~0u, [] { sim_StartDatabases(pages_Default()); }), SIM_FINISHED);
    const SimEnd end = sim_Boot(~0u, [&] {
        Technician technician;
        EXPECT_EQ(technician.greeting, "\r-");
        work(technician);
        EXPECT_EQ(sysErr_FatalCounter(), 0);
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

constexpr long SAME = -1;

long carrierOnAir() {  // in 0.1 MHz; 0: none
    double mhz = 0;
    sscanf(air_Text().c_str(), "%*f s radio %*u %lf MHz", &mhz);
    return lround(mhz * 10);
}

// --- Lines that a grammar allows

// Without chance the lowest values; with it any, also those just outside.
std::string exampleOf(std::string_view item, std::minstd_rand* chance) {
    const auto oneOf = [chance](std::initializer_list<int> values) {
        return ' ' + std::to_string(values.begin()[chance ? (*chance)() % values.size() : 0]);
    };
    int low, high;
    if (item == "n") return oneOf({1, 0, 2, 3, 4, 5, 6, 8, 9, 11, 99, 300, -1, INT32_MAX});
    if (item == "f") return oneOf({0, 1, 1, 2});
    if (item[0] == '{') {
        const auto keywords = cmdText_Keywords(item.substr(1, item.size() - 2));
        return ' ' + std::string(keywords[chance ? (*chance)() % keywords.size() : 0].text);
    }
    if (sscanf(item.data(), "[%d..%d", &low, &high) == 2) {
        return oneOf({low, low + 1, low + (high - low) / 2, high, high, low - 1, high + 1});
    }
    ADD_FAILURE() << item;
    return "";
}

std::string exampleOfForm(const char* form, std::minstd_rand* chance = nullptr) {
    unsigned a, b, c, d;
    if (*form == '-') return "";
    if (strncmp(form, "line", 4) == 0) return " word";
    if (sscanf(form, "bytes %u", &a) == 1) return ' ' + std::string(2 * a, '0');
    if (sscanf(form, "text c%u %u", &c, &a) == 2) return ' ' + std::string(a, c == 3 ? 'S' : 'A');
    if (sscanf(form, "num %u..%u, num %u", &a, &b, &c) == 3) {
        return ' ' + std::to_string(a) + ' ' + std::to_string(c);
    }
    if (sscanf(form, "num %u..%u + words %u", &a, &b, &d) == 3) {
        return ' ' + std::to_string(a) + ' ' + std::string(4 * d, '0');
    }
    std::string line;
    while (*(form += strspn(form, " ")) && *form != '|') {
        unsigned count = 1;
        int prefix = 0;
        if (sscanf(form, "%ux%n", &count, &prefix) < 1) count = 1;
        form += prefix;
        const std::string_view item(form, strcspn(form, " "));
        while (count-- > 0) line += exampleOf(item, chance);
        form += item.size();
    }
    return line;
}

}  // namespace

TEST(Console, AnswersWhatIsTyped) {
    const struct {
        std::string line;
        std::string answer;
    } rows[] = {
        {"", "\r-"},
        {"130", "DMR\r-"},
        {"0130", "DMR\r-"},
        {"131", " 0\r-"},
        {"132", "{C03}\r-"},
        {"297 0", " 0\r-"},
        {"297 1", "{C03}\r-"},
        {"297 0", "{C03}\r-"},  // no receiver is locked
        {"93 5", "{C02}\r-"},
        {"12", "{C01}\r-"},
        {"hello", "{C01}\r-"},
        {"1\b131\b0", "DMR\r-"},
        {std::string(350, ' ') + "130", "DMR\r-"},
        {std::string(357, ' ') + "130", "DMR\r-"},
        {std::string(358, ' ') + "130", "{C03}\r-"},
        {"70 3", "{C02}\r-"},
        {"550 1", "Command Not Implemented; Parameters: 1 \r-"},
        {"902 AF", "{C01}\r-"},
        {"600", "Device Mac Type  Present\r     0   1 Torso Y\r\r-"},
        {"133", "VRDB4\r-"},
        {"95", "No valid radio build date.\r-"},
        {"49 0",
         "Current : Baseband peak 100 out of 500\r"
         "Current : Rx Vocoder peak  100 out of 20000\r"
         "Current : Tx Vocoder peak  100 out of 20000\r"
         "Unused Stack size    = 2560 out of 2560\r"
         "Unused SysStack size = 1536 out of 1536\r\r-"},
        {"396 3 0 1", "Digital I/O Line ID does NOT have a PHYSICAL OUTPUT line mapped\r\r-"},
        {"396 2 0 1", "{C02}\r-"},
        {"500 17", "{C02}\r-"},
        {"501 12 0x1234", "FPGA_REG[12:4294967295] -> 0x0C30 : 0x00001234\r\r-"},
        {"500 12", "FPGA_REG[12:4294967295] -> 0x0C30 : 0x00001234\r\r-"},
        {"500 12 16", "FPGA_REG[12:16] -> 0x0C30 : 0x00001234\r\r-"},
        {"393 5 77", "\r-"},
        {"394 5", "\r-"},
        {"395", " 77\r-"},
        {"519", "Stun/Kill Status\rSupported: y\rStunned:   n\rCycles:    0\r\r-"},
        {"520 stun", "Operation succeeded\r\r-"},
        {"519", "Stun/Kill Status\rSupported: y\rStunned:   y\rCycles:    1\r\r-"},
        {"520 full_stun", "Operation succeeded\r\r-"},
        {"520 tx_stun", "Operation failed\r\r-"},
        {"520 no_stun", "Operation succeeded\r\r-"},
        {"205", "Erasing\rErase done\r-"},
        {"591 alloc err/1 800", "File allocated\r-"},
        {"204", std::string(800, '\xFF') + "\r-"},
        {"203", "\"No error dump found\"\r-"},
        {"204 17", "\r-"},
        {"595 rm err/1", "{C02}\r-"},
        {"595 setclientautostart 3 e", "Invalid param e\r-"},
        {"595 setclientautostart 3 E", "Enabled TEST Client\r-"},
        {"11 4", "{C02}\r-"},
        {"11 0", "\r-"},
    };
    atConsole([&](Technician& technician) {
        for (const auto& row : rows) EXPECT_EQ(technician.ask(row.line), row.answer) << row.line;
    });
}

TEST(Console, TracesTheBurstsOfTheDmrTest) {
    atConsole([](Technician& technician) {
        for (const char* line :
             {"404 2", "400 1", "702 1", "901 START", "901 START_TX", "901 STOP"}) {
            technician.type(std::string(line) + '\r');
            sim_RunFor(500);
        }
        const std::string text = technician.answer();
        for (const char* part :
             {"MAC opened.", ">LC: 01 23 45 67 89 AB CD EF 01", "End of test."}) {
            EXPECT_NE(text.find(part), std::string::npos) << text;
        }
    });
}

TEST(Console, KeysTheTransmitterAndChoosesChannels) {
    const struct {
        const char* line;
        const char* answer;
        long carrier = SAME;  // in 0.1 MHz; 0: none
    } rows[] = {
        {"404", "1\r\r-", 0},
        {"32", "\r-"},
        {"101 440", "\r-"},
        {"33 2", "{C02}\r-"},
        {"33", "\r-", 4400},
        {"33", "Already in Tx Mode\r-"},
        {"101 441", "{C03}\r-"},
        {"400 1", "{C03}\r-"},
        {"32", "\r-", 0},
        {"33 0 441500000", "\r-", 4415},
        {"32", "\r-", 0},
        {"400 1", "\r-"},
        {"400 999", "{C03}\r-"},
        {"405", "ID(1) SCAN\rID(2) VOTE\rID(3) SCAN\r\r-"},
        {"405 1", "\r-"},
        {"405 2", "\r-"},
        {"405 9", "{C03}\r-"},
        {"400 1", "\r-"},
        {"*2", "\r-"},
        {"326 7", "{C02}\r-"},
        {"326 6", "\r-"},
        {"326", " 6\r-"},
        {"371 601", "{C02}\r-"},
        {"371 -600", "\r-"},
        {"371", " -600\r -600\r-"},
        {"333 R 6", "{C02}\r-"},
        {"333 R 5 3", "{C02}\r-"},  // dividers would make 0 of it
        {"333 R 4 1", "{C02}\r-"},
        {"407 -107000000", "INVALID INPUT\r\r-"},
        {"33 0 441500000", "\r-", 4415},
        {"32", "\r-", 0},
        {"407 r", "Override Released\r\r-"},
        {"407 x", "{C02}\r-"},
        {"301 0 5", "Cal failed: not supported\r{C03}\r-"},
        {"298 1", " 145640000\r\r-"},
    };
    atConsole([&](Technician& technician) {
        long carrier = 0;
        for (const auto& row : rows) {
            EXPECT_EQ(technician.ask(row.line), row.answer) << row.line;
            if (row.carrier != SAME) carrier = row.carrier;
            EXPECT_EQ(carrierOnAir(), carrier) << row.line;
        }
        const std::string gains = technician.ask("302 1");
        EXPECT_EQ(std::count(gains.begin(), gains.end(), ' '), 8);
        EXPECT_NE(technician.ask("302 0 35").find("\rpassed sanity check"), std::string::npos);
    });
}

TEST(Console, ShowsTheImagesAndSetsTheLogOfUpdates) {
    atConsole([](Technician& technician) {
        const auto says = [&](const char* line, const char* text) {
            EXPECT_NE(technician.ask(line).find(text), std::string::npos) << line;
        };
        says("594", "activate <sufi>");
        says("594 log 1", "Log level: 1");
        EXPECT_EQ(technician.ask("594 log 4").find("Log level"), std::string::npos);
        says("594 log", "Log level: 1");
        says("594 overlay", "P-Flash: blp");
    });
}

TEST(Console, HasAnAnswerToEveryCommand) {
    // Numbers that have a grammar and no work, and those whose work is still to be built.
    static const std::set<uint32_t> idle = {208, 209, 550, 707, 708, 709, 714, 715, 720, 721,
                                            722, 731, 732, 733, 734, 735, 740, 741, 750, 751,
                                            752, 753, 755, 760, 761, 762, 763, 764, 820};
    static const std::set<uint32_t> unbuilt = {514};
    atConsole([](Technician& technician) {
        for (uint32_t number = 1; number < 1000; number++) {
            const TestCommand* command = cmdText_FindNumber(number);
            if (!command) continue;
            for (const char* form = command->grammar; form; form = strchr(form, '|')) {
                form += strspn(form, "| ");
                const std::string line = std::to_string(number) + exampleOfForm(form);
                const std::string answer = technician.ask(line);
                EXPECT_TRUE(answer.ends_with("\r-")) << line;
                if (number == 10) technician.ask("10");  // its session refuses all others
                EXPECT_FALSE(answer.starts_with("{C02}") && !command->run) << line;
                if (answer.starts_with("Command Not Implemented")) {
                    EXPECT_TRUE(idle.contains(number) || unbuilt.contains(number)) << line;
                }
            }
        }
    });
}

TEST(Console, NoMeasurementStopsTheRadioWhateverItIsDoing) {
    static constexpr uint32_t numbers[] = {
        10,  15,  16,  17,  18,  19,  20,  21,  22,  23,  24,  25,  26,  39,  40,  44,
        45,  46,  63,  70,  74,  87,  88,  110, 111, 117, 118, 119, 137, 138, 305, 308,
        309, 313, 321, 322, 323, 324, 330, 336, 338, 340, 341, 346, 347, 348, 349, 357,
        360, 361, 362, 366, 367, 368, 369, 370, 373, 374, 375, 376, 377, 378, 379, 380,
        382, 386, 387, 388, 390, 391, 392, 402, 410, 411, 502, 503, 504, 507, 510, 513,
        515, 517, 518, 700, 701, 704, 705, 706, 710, 711, 712, 716, 903};
    static const std::vector<std::string> scenes[] = {
        {},        {"101 440"},     {"101 440", "33"},  {"400 3"}, {"400 4", "33"},
        {"400 5"}, {"400 5", "33"}, {"404 2", "400 1"}, {"405 1"}};
    for (const auto& scene : scenes) {
        atConsole([&scene](Technician& technician) {
            std::minstd_rand chance(&scene - scenes + 1);
            air_PutTestCarrier(449'400'000, -800, 885);
            for (const std::string& line : scene) EXPECT_EQ(technician.ask(line), "\r-");
            for (int i = 0; i < 300; i++) {
                const uint32_t number = numbers[chance() % std::size(numbers)];
                const char* form = cmdText_FindNumber(number)->grammar;
                for (auto skip = chance() % (1 + std::count(form, form + strlen(form), '|'));
                     skip--;) {
                    form = strchr(form, '|') + 2;
                }
                const std::string line = std::to_string(number) + exampleOfForm(form, &chance);
                std::string answer = technician.ask(line);
                for (int waits = 0; waits < 7 && answer.empty(); waits++)
                    answer = technician.answer();
                ASSERT_NE(answer.find("\r-"), answer.npos) << line << ": " << answer;
                sim_RunFor(20);
                EXPECT_FALSE(technician.written.ends_with("\r-")) << line << " was answered twice";
                if (number == 10) technician.ask("10");
                if (number == 370) technician.ask("370 0");  // its reports come at any time
                technician.written.clear();
            }
        });
    }
}

TEST(Console, TakesALineInAnyPieces) {
    atConsole([](Technician& technician) {
        const std::string line = "396 3 0 1\r";
        const std::string whole = technician.ask("396 3 0 1");
        for (size_t cut = 1; cut < line.size(); cut++) {
            technician.type(line.substr(0, cut));
            sim_RunFor(100);
            EXPECT_EQ(technician.written, "");
            technician.type(line.substr(cut));
            EXPECT_EQ(technician.answer(), whole);
        }
    });
}

TEST(Console, ALongAnswerWaitsForTheTerminalAndOthersComeBetween) {
    atConsole([](Technician& technician) {
        const std::string help = technician.ask("204 1");
        EXPECT_GT(help.size(), 700u);
        // Something that reports on its own lets the technician go on typing.
        technician.setRoom(0);
        technician.type("204 1\r");
        sim_RunFor(500);
        sidata_ReplyTextFinal(0, "report");
        sim_RunFor(500);
        technician.setRoom(SIZE_MAX);
        technician.type("204 1\r");
        sim_RunFor(5000);
        std::string both = std::exchange(technician.written, {});
        EXPECT_EQ(both.size(), 2 * help.size() + strlen("report\r-"));
        EXPECT_EQ(technician.ask("130"), "DMR\r-");
    });
}

TEST(Console, AFilterRefusesCommands) {
    atConsole([](Technician& technician) {
        sysman_SetTestCommandFilter([](uint32_t id) { return id != SICCTM_CMD_ID_RADIO_STANDARD; });
        EXPECT_EQ(technician.ask("130"), "{C03}\r-");
        EXPECT_EQ(technician.ask("131"), " 0\r-");
    });
}

TEST(Console, ACaretRestartsTheRadioWhateverItIsAt) {
    ASSERT_EQ(sim_Boot(~0u, [] { sim_StartDatabases(pages_Default()); }), SIM_FINISHED);
    const SimEnd end = sim_Boot(~0u, [] {
        Technician technician;
        technician.type("33 0 440000000\r");  // its answer may never come
        sim_RunFor(100);
        technician.type("^");
        sim_RunFor(10'000);
    });
    EXPECT_EQ(end, SIM_RESTARTED);
}

TEST(Console, DrawsTestPatterns) {
    atConsole([](Technician& technician) {
        EXPECT_EQ(technician.ask("52 1"), "\r-");  // it moves until the next one
        sim_RunFor(10'000);
        EXPECT_EQ(technician.ask("52 5"), "\r-");  // every second column
        sim_RunFor(10'000);
        EXPECT_TRUE(headChip_ScreenOn());
        for (unsigned column = 0; column < SCREEN_COLUMNS; column++) {
            EXPECT_EQ(headChip_Pixel(column, 30), column % 2) << column;
        }
    });
}

TEST(Console, ShowsWhatTheRadioReceives) {
    atConsole([](Technician& technician) {
        pers_PostConsoleText({.count = 4, .digits = {1, 10, 16, 20}});
        EXPECT_EQ(technician.answer(), "1A-?\r-");
        ConsoleTextPart part{.text = "two "};
        pers_Post(part);
        part = {.isFinal = 1, .text = "parts"};
        pers_Post(part);
        EXPECT_EQ(technician.answer(), "two parts\r-");
    });
}
