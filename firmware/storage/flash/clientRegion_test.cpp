#include "storage/flash/clientRegion.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "platform/BaseLibrary/sidata.h"
#include "platform/cpu.h"
#include "sim/testing/simBoot.h"

namespace {

constexpr uint32_t AREA = CPU_KEPT_RAM + 0x1000;
constexpr uint32_t UNITS = 400;

constexpr ClientRegionClient clients[] = {
    {.name = "first", .format = 1, .minimumSize = 100, .weight = 1},
    {.name = "second", .format = 1, .minimumSize = 64, .weight = 0},
};

struct Region {
    char* data;
    uint32_t size;
    bool zeroed;
};
Region region(const char* name) {
    Region found;
    found.data = static_cast<char*>(clientRegion_Get(name, &found.size, &found.zeroed));
    return found;
}

void setUp(const ClientRegionClient (&table)[2], bool keep) {
    clientRegion_Setup(AREA, UNITS, table, 2, keep);
}

std::string answer(const char* line) {
    TestCommandBlock command{};
    EXPECT_TRUE(sidata_SetCommandLine(line, command.parameters));
    TestCommandResult result;
    sidata_ResultInit(result, 198);
    std::string text;
    for (;;) {
        const bool again = result.continuation.function != nullptr;
        if (again) {
            const TestReplyContinuation next = result.continuation;
            sidata_ResultInit(result, 198);
            next.function(result, next.argument);
        } else {
            flash_ClientConsole(command, result);
        }
        text += sidata_GetText(result.values);
        if (result.continuation.function == nullptr) return text;
    }
}

}  // namespace

TEST(ClientRegion, KeepsContentOverARestartUnlessSomethingSpeaksAgainstIt) {
    static constexpr ClientRegionClient otherFormat[] = {
        {.name = "first", .format = 1, .minimumSize = 100, .weight = 1},
        {.name = "second", .format = 2, .minimumSize = 64, .weight = 0},
    };
    static constexpr ClientRegionClient larger[] = {
        {.name = "first", .format = 1, .minimumSize = 100, .weight = 1},
        {.name = "second", .format = 1, .minimumSize = 65, .weight = 0},
    };
    const struct {
        const char* what;
        void (*before)();  // at the end of the start before
        const ClientRegionClient (&table)[2];
        bool keep;
        bool firstKept;
        bool secondKept;
    } cases[] = {
        {"nothing", [] {}, clients, true, true, true},
        {"power-on", [] {}, clients, false, false, false},
        {"another format", [] {}, otherFormat, true, true, false},
        {"too small", [] {}, larger, true, false, false},
        {"wipe one", [] { clientRegion_MarkForWipe("first"); }, clients, true, false, true},
        {"wipe all", [] { clientRegion_MarkAllForWipe(); }, clients, true, false, false},
        {"front guard", [] { region("second").data[-1]++; }, clients, true, false, false},
        {"back guard", [] { region("second").data[64]++; }, clients, true, false, false},
        {"wild pointers", [] { memset(region("second").data + 72, 0x41, 2048); }, clients, true,
         false, false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.what);
        const auto fill = [&row] {
            setUp(clients, false);
            EXPECT_TRUE(region("first").zeroed && region("second").zeroed);
            strcpy(region("first").data, "one");
            strcpy(region("second").data, "two");
            row.before();
        };
        const auto check = [&row] {
            setUp(row.table, row.keep);
            EXPECT_EQ(region("first").zeroed, !row.firstKept);
            EXPECT_STREQ(region("first").data, row.firstKept ? "one" : "");
            EXPECT_EQ(region("second").zeroed, !row.secondKept);
            EXPECT_STREQ(region("second").data, row.secondKept ? "two" : "");
        };
        EXPECT_EQ(sim_Boot(~0u, fill), SIM_FINISHED);
        EXPECT_EQ(sim_Boot(~0u, check), SIM_FINISHED);
    }
}

TEST(ClientRegion, ConsoleShowsAndInvalidatesRegions) {
    clientRegion_InitDefault(false);
    const Region journal = region("eventJournal");
    EXPECT_EQ(journal.size, 512u);
    memset(journal.data, 'x', 400);
    memcpy(journal.data + 500, "end", 3);

    const std::string dumped = std::string(400, 'x') + "end";
    std::string hex;
    for (char character : std::string(journal.data, 512)) {
        constexpr char digits[] = "0123456789ABCDEF";
        hex += digits[character >> 4];
        hex += digits[character & 15];
        if (hex.size() % 33 == 32) hex += '\r';
    }
    const struct {
        const char* line;
        std::string answer;
    } cases[] = {
        {"asciidump eventJournal", "Client 'eventJournal' was zeroed on boot." + dumped},
        {"hexdump eventJournal", "Client 'eventJournal' was zeroed on boot." + hex},
        {"hexdump", "Please specify a client"},
        {"asciidump all", "No such client 'all'"},
        {"invalidate all", "Marked all client data for wipe at next boot"},
        {"invalidate eventJournal",
         "Client 'eventJournal' has been invalidated, will be zeroed on next boot."},
    };
    for (const auto& row : cases) EXPECT_EQ(answer(row.line), row.answer);
    const std::string help = answer("");
    EXPECT_TRUE(
        help.ends_with("\reventJournal\rgroupCall\rmptGroupCall\rwaitingMessage\rwaitingRequest\r"))
        << help;
}
