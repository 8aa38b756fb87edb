#include "service/progport/progPort.h"

#include <gtest/gtest.h>

#include <random>

#include "cp/task/stunKill.h"
#include "hal/serial/serialInterrupt.h"
#include "hal/serial/uart.h"
#include "personality/pages.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "service/progport/keyBlock.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/links.h"
#include "settings/ports.h"
#include "settings/powerUp.h"
#include "settings/radio.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/trunkOptions.h"
#include "settings/unit.h"
#include "settings/zones.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/factory.h"
#include "sim/boot/images.h"
#include "sim/sim.h"
#include "sim/testing/soak.h"
#include "storage/config/persStore.h"
#include "storage/files/lbm.h"
#include "storage/flash/flash.h"

namespace {

using namespace std::string_literals;

constexpr uint32_t CHANNEL = 1;

bool isRestarting;
bool takeMessage(const TaskMessageBody&) { return isRestarting = true; }

// A tool at the port of a radio that does nothing else.
struct Tool : SimTerminal {
    Tool() : SimTerminal(CHANNEL) {
        images_ArmKilledState(stateFiles_Map(STATE_NOR));
        persStore_Load(false);
        hal_InstallSerialInterrupts();
        hal_InitUartPorts();
        sim_StartTask(TASK_ID_BUSY_BEE);
        sim_StartTask(TASK_ID_SISCM_LOW_LATENCY, nullptr);
        sim_StartTask(TASK_ID_FS_CLIENT, nullptr);
        sim_StartTask(TASK_ID_PERS, takeMessage);
        periph_InitChannels();
        open();
    }

    void open() {
        periph_PostToLowLatency(CHANNEL, SERIAL_OWNER_PROGRAMMING, &progPort_ops);
        EXPECT_EQ(answer(), ">");
    }

    std::string answer() {
        for (int i = 0; i < 500 && written != ">" && !written.ends_with("\r>"); i++) sim_RunFor(10);
        return std::exchange(written, {});
    }
    std::string ask(const std::string& line) {
        type(line + '\r');
        return answer();
    }
};

// --- Binary form

enum : char { CHECKSUM = '\x94', READ = '\x85', WRITE = '\x89' };
constexpr size_t ENTRY_SIZE = sizeof(ProgTableEntry);

bool isSpecial(char c) { return c == '\r' || c == '\x10' || c == '^' || c == '>'; }

std::string binary(char id, const std::string& parameters) {
    std::string line{id};
    for (const char c : parameters) line += isSpecial(c) ? "\x10"s + c : std::string{c};
    return line;
}

// The data of all blocks; each is {id, table, number, length}, data, check byte, end.
std::string readTable(Tool& tool, unsigned table) {
    std::string plain, data;
    const std::string answer = tool.ask(binary(READ, {static_cast<char>(table)}));
    if (answer[0] != '\xA1') return "";
    for (size_t i = 0; i < answer.size(); i++)
        plain += answer[i] == '\x10' ? answer[++i] : answer[i];
    for (size_t at = 0; at + 1 < plain.size(); at += 6u + static_cast<uint8_t>(plain[at + 3])) {
        data += plain.substr(at + 4, static_cast<uint8_t>(plain[at + 3]));
    }
    return data;
}

void writeTable(Tool& tool, unsigned table, const std::string& data) {
    constexpr size_t PART = 200;
    for (size_t at = 0, number = 0; at < data.size(); at += PART, number++) {
        const std::string part = data.substr(at, PART);
        std::string frame = {static_cast<char>(table), static_cast<char>(number % 128),
                             static_cast<char>(part.size())};
        if (number >= 128) frame[1] = static_cast<char>((number - 1) % 127 + 1);
        frame += part;
        frame += static_cast<char>(baseLib_Checksum8(frame.size(), frame.data()));
        EXPECT_EQ(tool.ask(binary(WRITE, frame)), ">");
    }
}

struct Step {
    const char* line;
    const char* answer;
};
void expectAnswers(Tool& tool, std::span<const Step> steps) {
    for (const Step& step : steps) EXPECT_EQ(tool.ask(step.line), step.answer) << step.line;
}

// --- The lock

// A key block as the factory writes it: title, end, product, one entry, key.
struct KeyHeader {
    char signature[12] = {'*', '/', 'i', 'B', 'b', 'b', 'E', 'l', '/', '*', 'S', 'C'};
    char title[4] = "Ti";
    Be32 end = 0x002000 + 80;
    char product[8] = "123pro";
    uint8_t entries[4] = {1};
    char entry[28] = "123twenty letters and some";
    uint8_t tag[4] = {16};
    uint8_t key[16] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    Be32 keyId = 1;
    uint8_t kind[4] = {1};
};

std::string rightAnswer(const std::string& challenge) {
    uint32_t id, serial, clock;
    EXPECT_EQ(sscanf(challenge.c_str(), "ac%8x01%8x%8x\r>", &id, &serial, &clock), 3);
    EXPECT_EQ(id, 1);
    uint32_t block[] = {clock, serial};
    baseLib_TeaEncrypt(block, {0x00010203, 0x04050607, 0x08090A0B, 0x0C0D0E0F});
    char answer[19];
    snprintf(answer, sizeof answer, "ar%08X%08X", block[0], block[1]);
    return answer;
}

// While all of the store's buffers are lent, a write waits.
struct LentBuffers {
    std::vector<LbmBlockBuffer*> buffers;
    LbmVersion* version;
    LbmRequest request{.owner = reinterpret_cast<uintptr_t>(this),
                       .file = LBM_FILE_VOLUME,
                       .callback = [](LbmRequest* asked, LbmStatus, LbmVersion* granted) {
                           reinterpret_cast<LentBuffers*>(asked->owner)->version = granted;
                       }};

    LentBuffers() {
        constexpr uint32_t BUFFERS = 16;
        lbm_QueueRequest(&request);
        const auto keep = [](LbmStatus, LbmBlockBuffer* buffer, uintptr_t self) {
            reinterpret_cast<LentBuffers*>(self)->buffers.push_back(buffer);
        };
        for (uint32_t block = 0; block < BUFFERS; block++) {
            lbm_WriteBlocks(version, block, keep, reinterpret_cast<uintptr_t>(this));
        }
    }
    ~LentBuffers() {
        // The last one may come only now, when somebody else has returned his.
        for (size_t i = 0; i < buffers.size(); i++) lbm_ReleaseWriter(&buffers[i]);
        lbm_AbandonWrite(&version);
    }
};

}  // namespace

TEST(ProgPort, ABlankRadioTakesADatabaseByHand) {
    const Step steps[] = {
        {"lp", "000400010203F6\r>"},
        {"zz", "{C01}\r>"},
        {"p04", "{C14}\r>"},
        {"p03", ">"},
        {"r03", "{C04}\r>"},
        {"e", "{C10}\r>"},
        {"i04000000", "{C07}\r>"},
        {"cs03000000", "{C12}\r>"},
        {"cre00", "{C07}\r>"},
        {"b", ">"},
        {"e", "{C21}\r>"},
        {"i04000000", ">"},
        {"w01000E0340000100020504B80001000303E3", ">"},
        {"r03", "{C13}\r>"},
        {"w02002303002000010001030108000100040400100001000104010801040001040208001000015D", ">"},
        {"w03000878563412A1A2A3A457", ">"},
        {"w040013030000000102030405060708090A0B0C0D0E0F6E", ">"},
        {"e", ">"},
        {"r01", "01000E0340000100020504B80001000303E3\r>"},
        {"r02",
         "02002303002000010001030108000100040400100001000104010801040001040208001000015D\r>"},
        {"r03", "03000878563412A1A2A3A457\r>"},
        {"c03", "A4E3772D\r>"},
        {"c03A4E3772D", "A4E3772D\r>"},
        {"c03A4E3772E", "{C24}\r>"},
        {"l", "00020304F7\r>"},
        {"rs", "0100020304F6\r>"},
        // One value of it is changed.
        {"x03000000000202", ">"},
        {"rs", "030001A25A\r>"},
        {"b", ">"},
        {"ws000107F8", ">"},
        {"rs", "03000107F5\r>"},
        {"x03000000000105", "{C12}\r>"},
        {"e", ">"},
        {"r03", "03000878563412A107A3A4F2\r>"},
        // Two take the values that their neighbours had.
        {"b", ">"},
        {"x03000000000203", ">"},
        {"cs03000001", ">"},
        {"e", ">"},
        {"r03", "03000878563412A1A107A4F4\r>"},
        {"te", ">"},
        {"zz", "{E01-}\r>"},
    };
    factory_Store({});
    Tool tool;
    expectAnswers(tool, steps);
}

TEST(ProgPort, WhatIsWrongIsAnsweredWithItsCodeAndChangesNothing) {
    const Step steps[] = {
        {"r0", "{C05}\r>"},
        {"r0000", "{C08}\r>"},
        {"r0g", "{C05}\r>"},
        {"cre0100FF", "{C05}\r>"},
        {"g0001C200", "{C02}\r>"},
        {"g80000001", "{C12}\r>"},
        {"x02000000000000", "{C12}\r>"},
        {"p01", ">"},
        {"b", ">"},
        // A write gets its prompt first; what was wrong with it is the answer to the next line.
        {"w0505010000F5", ">"},
        {"p03", "{C03}\r>"},
        {"w05000100FF", ">"},
        {"", "{C02}\r>"},
        {"w000001FF00", ">"},
        {"", "{C12}\r>"},
        {"w060004FFFFFFFFFA", ">"},
        {"", "{C04}\r>"},
        {"w2700030000D6", ">"},  // three bytes announced, two there
        {"", "{C05}\r>"},
        {"w01000705010001000101EF", ">"},  // a table that exists
        {"", "{C12}\r>"},
        {"x05000100010000", ">"},  // a field of one bit
        {"ws00020100FD", ">"},
        {"", "{C06}\r>"},
        {"x05000100010000", ">"},
        {"ws010100FE", ">"},  // the stream before has another range
        {"", "{C03}\r>"},
        // Settings for another kind of radio.
        {"x27000000000101", ">"},
        {"ws80040341424300", ">"},
        {"ws82000000", ">"},  // the part before it has been lost
        {"", "{C03}\r>"},
        {"e", "{C33}\r>"},
        {"b", ">"},
        {"x05000100010000", ">"},
        // The range was chosen in another database.
        {"x05000100010000", ">"},
        {"p03", ">"},
        {"rs", "{C04}\r>"},
        {"a", ">"},
    };
    sim_StartDatabases(pages_Default());
    Tool tool;
    const std::string before = tool.ask("c05");
    expectAnswers(tool, steps);
    tool.ask("p01");
    EXPECT_EQ(tool.ask("c05"), before);
    EXPECT_EQ(tool.ask(std::string(521, 'w')), "{C08}\r>");
}

// Half of the tables are sent, in binary form; the radio copies the others.
TEST(ProgPort, ADatabaseIsBuiltAnewFromWhatItTells) {
    sim_StartDatabases(pages_Default());
    Tool tool;
    for (const char* database : {"p00", "p01", "p02", "p03"}) {
        SCOPED_TRACE(database);
        tool.ask(database);
        std::vector<std::string> checksums;
        std::string sent[256];
        for (unsigned table = 1; table < 256; table++) {
            checksums.push_back(tool.ask(binary(CHECKSUM, {static_cast<char>(table)})));
            if (table > 2 && table % 2 == 0) sent[table] = readTable(tool, table);
        }
        for (unsigned table : {1, 2}) {
            const std::string entries = readTable(tool, table);
            for (size_t at = 0; at < entries.size(); at += ENTRY_SIZE) {
                if (static_cast<uint8_t>(entries[at]) % 2 == 0)
                    sent[table] += entries.substr(at, ENTRY_SIZE);
            }
        }
        EXPECT_EQ(tool.ask("b"), ">");
        EXPECT_EQ(tool.ask("iFE000000"), ">");
        for (unsigned table = 1; table < 256; table++) writeTable(tool, table, sent[table]);
        EXPECT_EQ(tool.ask("cre00"), ">");
        osTask_SetRestartFlags();  // as five stops in a row do
        EXPECT_EQ(tool.ask("e"), ">");
        EXPECT_FALSE(osTask_RestartFlagA());
        for (unsigned table = 1; table < 256; table++) {
            EXPECT_EQ(tool.ask(binary(CHECKSUM, {static_cast<char>(table)})), checksums[table - 1])
                << table;
        }
    }
}

TEST(ProgPort, AKeyLocksAllButSixMessages) {
    Personality radio = pages_Default();
    radio.set(unit_serial, 0, 0, 12345678);
    sim_StartDatabases(radio);
    const KeyHeader header;
    ASSERT_TRUE(flash_Program(FLASH_KILLED_STATE, 0, 0, sizeof header, &header));
    flashId_LoadKeyBlock();
    Tool tool;
    for (const char* open : {"d01", "p03", "ld", "lp", "r00"}) {
        EXPECT_TRUE(tool.ask(open).find("ac") == std::string::npos) << open;
    }
    for (const char* line : {"b", "e", "a", "r03", "l", "c00", "w0300010000", "te"}) {
        EXPECT_TRUE(tool.ask(line).starts_with("ac000000010100BC614E")) << line;
    }
    const std::string answer = rightAnswer(tool.ask("b"));
    EXPECT_EQ(tool.ask(answer), ">");
    EXPECT_EQ(tool.ask("b"), ">");
    EXPECT_EQ(tool.ask(answer), "{C25}\r>");  // it counts once
    sim_RunFor(300);
    EXPECT_FALSE(isRestarting);

    const std::string tooShort = rightAnswer(tool.ask("b"));
    EXPECT_EQ(tool.ask(tooShort.substr(0, tooShort.size() - 2)), "{C25}\r>");
    EXPECT_EQ(tool.ask("ar0000000000000000"), "{C25}\r>");
    EXPECT_FALSE(isRestarting);
    sim_RunFor(250);
    EXPECT_TRUE(isRestarting);
}

// The radio remembers channels and talk groups by their record numbers.
TEST(ProgPort, WhatTheRadioRemembersEndsWithTheSettingsThatItIsAbout) {
    const struct {
        PersItem item;
        const char* name;
    } memory[] = {
        {PERS_ITEM_USER_CHANNEL, "channel"},       {PERS_ITEM_SELECTION_LIST_0, "groups"},
        {PERS_ITEM_SELECTED_SYSTEM, "system"},     {PERS_ITEM_HUNT_RECORD, "registration"},
        {PERS_ITEM_SENT_NAME_0, "name"},           {PERS_ITEM_OPERATING_KIND, "mode"},
        {PERS_ITEM_POSITION_REPORTS, "location"},  {PERS_ITEM_IO_LINE_OUTPUTS, "outputs"},
        {PERS_ITEM_SIGNALLING_OVERRIDES, "tones"}, {PERS_ITEM_TIME_ZONE, "clock"},
        {PERS_ITEM_EVENT_RECORDS_SET, "records"},  {PERS_ITEM_GROUPS_ON, "following"},
        {PERS_ITEM_SELECTION_LINES, "selector"},
    };
    constexpr char OTHER_NAME[] = "03414243";
    sim_StartDatabases(pages_Default());
    Tool tool;
    const struct {
        ParamField field;
        uint32_t record;
        const char* value;
        const char* ends;
    } rows[] = {
        {channel_power, 2, "03", ""},
        {listItem_name, paramDb_ReadField(channelEntry_name, 2), OTHER_NAME, "tones selector "},
        {channel_receiveTone, 2, "0100", "tones "},
        {powerUp_channel, 0, "0500", "channel "},
        {listItem_name, paramDb_ReadField(trunkGroup_name, 2), OTHER_NAME, "groups "},
        {selection_group, 0, "0200", "groups "},
        {listItem_name, paramDb_ReadField(system_name, 0), OTHER_NAME,
         "groups system registration name "},
        {ownUnit_unit, 0, "D507", "registration "},
        {ownUnit_sentName, 0, OTHER_NAME, "name "},
        {radio_startsTrunked, 0, "01", "system mode "},
        {ioLine_function, 0, "07", "outputs selector "},
        {selectorCode_value, 2, "05", "selector "},
        {ports_recordsAtStart, 0, "00", "records "},
        {directoryUse_allGroups, 0, "00", "following "},
    };
    for (const auto& row : rows) {
        ASSERT_TRUE(persStore_BeginWrite());
        for (const auto& each : memory) {
            const std::vector<uint8_t> some(persItems_table[each.item].size, 1);
            persStore_WriteItem(each.item, some.data(), persItems_table[each.item].size);
        }
        persStore_EndWrite();
        osTask_PersistRecord().scanTalksOn = 3;
        char range[20];
        snprintf(range, sizeof range, "x%02X%04X%04X%02X%02X", row.field >> 8 & 0xFF, row.record,
                 row.record, row.field & 0xFF, row.field & 0xFF);
        const std::string values =
            "ws800" + std::to_string(strlen(row.value) / 2) + row.value + "00";
        for (const std::string& line : {"b"s, std::string(range), values, "e"s})
            EXPECT_EQ(tool.ask(line), ">") << line;
        std::string ended;
        for (const auto& each : memory) {
            if (!persStore_HasItem(each.item)) ended += each.name + " "s;
        }
        EXPECT_EQ(ended, row.ends) << range;
        EXPECT_EQ(osTask_PersistRecord().scanTalksOn, 0) << range;
    }
}

TEST(ProgPort, AKilledRadioTellsLittleAndIsRevivedByNewScreens) {
    const Step steps[] = {
        {"l", "{C34}\r>"}, {"r05", "{C34}\r>"},   {"c02", "{C34}\r>"}, {"p02", ">"},
        {"b", ">"},        {"cre00", "{C34}\r>"}, {"e", ">"},
    };
    sim_StartDatabases(pages_Default());
    Tool tool;
    const std::string header = tool.ask("r27");
    radioSvc_SetStunKillState(RADIO_KILLED, STUNNED_ON_CHANNEL);
    EXPECT_EQ(tool.ask("r27"), header);
    expectAnswers(tool, steps);
    EXPECT_FALSE(radioSvc_IsKilled());
    EXPECT_NE(tool.ask("c05"), "{C34}\r>");
}

TEST(ProgPort, APortThatIsTakenAwayLeavesNoWorkBehind) {
    const struct {
        std::vector<const char*> before;
        const char* line;
        const char* prompt;
        bool changes;
    } rows[] = {
        {{"b", "x05000100010F0F"}, "ws000400000000FC", ">", false},
        {{"b", "iFF000000"}, "cre00", "", false},
        {{"b", "x05000100010F0F", "ws000400000000FC"}, "e", "", true},
    };
    sim_StartDatabases(pages_Default());
    Tool tool;
    const std::string before = tool.ask("c05");
    for (const auto& row : rows) {
        SCOPED_TRACE(row.line);
        for (const char* line : row.before) EXPECT_EQ(tool.ask(line), ">") << line;
        {
            const LentBuffers lent;
            tool.type(row.line + "\r"s);
            sim_RunFor(100);
            periph_PostRelease(CHANNEL);
            periph_PostToLowLatency(CHANNEL, SERIAL_OWNER_PROGRAMMING, &progPort_ops);
            sim_RunFor(100);
            EXPECT_EQ(std::exchange(tool.written, {}), row.prompt);
        }
        EXPECT_EQ(tool.answer(), ">");
        EXPECT_EQ(tool.ask("c05") != before, row.changes);
    }

    // Another editor has the database.
    ParamDbEditSession* other;
    ASSERT_TRUE(paramDb_BeginEdit(1, &other, true));
    tool.type("b\r");
    sim_RunFor(100);
    periph_PostRelease(CHANNEL);
    paramDb_CloseEdit(&other);
    EXPECT_TRUE(paramDb_BeginEdit(1, &other, true));
    paramDb_CloseEdit(&other);
    tool.open();
    EXPECT_EQ(tool.ask("b"), ">");
}

TEST(ProgPort, AToolThatHasGoneLeavesTheRadioToItsUser) {
    constexpr uint32_t NEARLY_A_MINUTE_MS = 59'000;
    sim_StartDatabases(pages_Default());
    Tool tool;
    // Nobody has come yet.
    sim_RunFor(2 * NEARLY_A_MINUTE_MS);
    EXPECT_FALSE(isRestarting);
    for (const char* line : {"lp", "b"}) {
        tool.ask(line);
        sim_RunFor(NEARLY_A_MINUTE_MS);
        EXPECT_FALSE(isRestarting) << line;
    }
    sim_RunFor(2000);
    EXPECT_TRUE(isRestarting);
}

// What a broken tool or a curious person may send.
TEST(ProgPort, RandomAndDamagedLinesStopNothing) {
    constexpr unsigned LINES = 5'000;
    const std::string lines[] = {
        "p00",
        "p01",
        "p02",
        "p03",
        "b",
        "b",
        "i04000000",
        "iFF000000",
        "e",
        "a",
        "l",
        "r00",
        "r01",
        "r02",
        "r05",
        "r49",
        "rs",
        "x05000100010000",
        "x49000100050003",
        "c01",
        "c05",
        "cs05000100",
        "cre00",
        "cre0400000020",
        "d01",
        "w01000E0340000100020504B80001000303E3",
        "ws000107F8",
        "w02002303002000010001030108000100040400100001000104010801040001040208001000015D",
        "w03000878563412A1A2A3A457",
        "w4900040203040506",
        "g8001C200",
        "van",
        "ar00",
        "te",
        binary(READ, "\5"),
        binary(CHECKSUM, "\5"),
        binary(WRITE, "\5\x80\4abcde"),
        "\x83\4abc",
    };
    std::minstd_rand random(sim_Asked("SEED", 1));
    const auto below = [&random](size_t end) { return random() % end; };
    sim_StartDatabases(pages_Default());
    Tool tool;
    for (unsigned i = 0; i < sim_Times(LINES); i++) {
        std::string line = lines[below(std::size(lines))];
        for (size_t changes = below(4); changes > 0; changes--) {
            const size_t at = below(line.size() + 1);
            const auto letter =
                static_cast<char>(below(3) ? "0123456789ABCDEF"[below(16)] : random());
            switch (below(4)) {
                case 0:
                    line.insert(at, 1, letter);
                    break;
                case 1:
                    line.resize(at);
                    break;
                case 2:
                    line.insert(at, line.substr(at, below(300)));
                    break;
                default:
                    if (at < line.size()) line[at] = letter;
            }
        }
        tool.type(line + "\r\r");  // the first end may have become a letter
        EXPECT_NE(tool.answer(), "") << line;
    }
    sim_RunFor(1000);
    tool.ask("");
    EXPECT_EQ(tool.ask("lp"), "000400010203F6\r>");
}
