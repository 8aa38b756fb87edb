// The program at the other end of the cable, and the radio that it programs.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <numeric>
#include <random>
#include <thread>

#include "personality/pagePlaces.h"
#include "personality/pages.h"
#include "settings/channels.h"
#include "sim/board/stateFiles.h"
#include "sim/testing/simUpdates.h"
#include "sim/testing/soak.h"
#include "tests/host/runningProgram.h"
#include "tools/program/port.h"
#include "tools/program/tableForm.h"
#include "tools/program/transfer.h"

namespace {

using namespace std::string_literals;

std::string contentOf(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

class Programming : public testing::Test {
  protected:
    ~Programming() override { std::filesystem::remove_all(pages); }

    // What the program says.
    std::string run(const std::string& arguments) {
        const std::string command = "'" + runningProgram_Path("radio_program") + "' --state " +
                                    state + " " + arguments + " 2>&1";
        FILE* said = popen(command.c_str(), "r");
        std::string text;
        for (int c; (c = fgetc(said)) != EOF;) text += static_cast<char>(c);
        pclose(said);
        return text;
    }

    // It is asked once for the version of its commands.
    bool takesACommand() {
        const int port = open((state + "/uart0").c_str(), O_RDWR | O_NOCTTY | O_CLOEXEC);
        pollfd answers{port, POLLIN, 0};
        std::string said;
        const bool isAsked = write(port, "q002F\r", 6) == 6;
        while (said.find("m08") == std::string::npos && poll(&answers, 1, 5000) > 0) {
            char byte;
            if (read(port, &byte, 1) == 1) said += byte;
        }
        close(port);
        return isAsked && said.ends_with("m08");
    }

    void edit(const std::string& from, const std::string& to) {
        std::string text = contentOf(pages + "/channels");
        for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size()) {
            text.replace(at, from.size(), to);
        }
        std::ofstream(pages + "/channels") << text;
    }

    const StateFolder folder;
    const std::string state = folder.path;
    const std::string pages = state + "-pages";
    const std::string newPages = "'"s + DEFAULT_PAGES + "'";  // for the shell
};

// What a radio says whose table holds these.
std::string checksum(const std::string& values) {
    uLong sum =
        crc32(0, reinterpret_cast<const Bytef*>(values.data()), static_cast<uInt>(values.size()));
    std::string answer;
    for (int i = 0; i < 4; i++, sum >>= 8) answer = "\x10"s + static_cast<char>(sum) + answer;
    return "\xA0" + answer + "\r>";
}

// What the program says of a radio that answers so.
std::string complaintAbout(const std::string& answers) {
    int cable[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, cable), 0);
    Port port{.terminal = cable[0], .received = answers};
    Transferred sent{};
    const std::string complaint = transfer_ToRadio(
        port, pages_Default(), false, [](size_t, size_t) {}, sent);
    for (const int end : cable) close(end);
    return complaint;
}

}  // namespace

TEST_F(Programming, ABlankRadioGetsItsSettingsAndGivesThemBack) {
    RunningProgram radio("radio", {"--state", state, "--blank"});
    EXPECT_NE(radio.next("blank").find("no configuration"), std::string::npos);
    EXPECT_EQ(run("--read " + pages), "radio: the radio has no configuration yet\n");
    EXPECT_NE(run(newPages).find("are new"), std::string::npos);
    run("--read " + pages);
    EXPECT_EQ(contentOf(pages + "/channels"), contentOf(DEFAULT_PAGES + "/channels"s));

    edit("Simplex", "Yard");
    EXPECT_NE(run(pages).find("in 1 of its tables"), std::string::npos);
    EXPECT_TRUE(takesACommand());
    EXPECT_EQ(run(pages), "the radio has all this already\n");
    const std::string written = contentOf(pages + "/channels");
    edit("Yard", "Gate");
    run("--read " + pages);
    EXPECT_EQ(contentOf(pages + "/channels"), written);
}

// As after an update of the software alone.
TEST_F(Programming, SettingsOfAnOlderVersionKeepWhatTheySay) {
    Personality older = pages_Default();
    Schema schema = *older.schema;
    SchemaTable& table =
        *std::ranges::find(schema.tables, std::string("radio"), &SchemaTable::name);
    table.fields.pop_back();
    older.of(table)[0].fields.pop_back();
    older.schema = std::make_shared<Schema>(schema);
    older.set(channel_receiveHz, 1, 0, 441'000'000);
    simUpdates_MakeRadio(older);
    std::filesystem::create_directory(state);
    for (const auto& [file, name] :
         {std::pair(STATE_NOR, "/nor.bin"), std::pair(STATE_SPI, "/spi.bin")}) {
        std::ofstream(state + name, std::ios::binary)
            .write(reinterpret_cast<const char*>(stateFiles_Map(file)), stateFiles_Size(file));
    }
    RunningProgram radio("radio", {"--state", state});
    EXPECT_NE(radio.next("settings").find("another version"), std::string::npos);
    run("--read " + pages);
    EXPECT_NE(contentOf(pages + "/channels").find("441M"), std::string::npos);
    EXPECT_NE(run(pages).find("in 1 of its tables"), std::string::npos);
}

TEST_F(Programming, AKeyGoesInAndNeverComesOut) {
    RunningProgram radio("radio", {"--state", state, "--start", "program"});
    radio.next("ready");
    run("--read " + pages);
    edit("# privacyKey:", "privacyKey:");
    edit("# -            new", "-            new");
    std::ofstream(pages + "/channels", std::ios::app)
        << "\ndmrAccess  DMR\n   keyState  new\n   key  1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16\n";
    EXPECT_NE(run(pages).find("are new"), std::string::npos);
    run("--read " + pages);
    EXPECT_NE(contentOf(pages + "/channels").find(" 0,0,0,0,0\n"), std::string::npos);
    EXPECT_EQ(run(pages), "the radio has all this already\n");

    kill(radio.process, SIGINT);
    EXPECT_EQ(radio.end(), 0);
    std::filesystem::remove_all(state);  // its replacement
    RunningProgram other("radio", {"--state", state, "--start", "program"});
    other.next("ready");
    for (int i = 0; i < 2; i++) {
        const std::string answer = run(pages);
        EXPECT_NE(answer.find("lacks privacy key 7"), std::string::npos);
        EXPECT_NE(answer.find("lacks its key for system 0"), std::string::npos);
    }
}

TEST_F(Programming, ARadioKeepsItsNumberUntilItIsGivenAnother) {
    RunningProgram radio("radio", {"--state", state, "--unit", "7", "--start", "program"});
    radio.next("ready");
    EXPECT_EQ(run(newPages), "the radio has all this already\n");
    EXPECT_NE(run("--unit 8 "s + newPages).find("are new"), std::string::npos);
    kill(radio.process, SIGINT);
    EXPECT_EQ(radio.end(), 0);

    RunningProgram refused("radio", {"--state", state, "--unit", "7"});
    EXPECT_NE(refused.end(), 0);
    RunningProgram again("radio", {"--state", state});
    EXPECT_EQ(again.next("unit"), "     8\n");
}

TEST_F(Programming, TheContactsOfABackupComeWhenTheyAreAskedFor) {
    RunningProgram radio("radio", {"--state", state, "--start", "program"});
    radio.next("ready");
    run("--read " + pages);
    std::ofstream(pages + "/directory", std::ios::app) << "\nuserEntry:\n0  name=\"Ann\"\n";
    EXPECT_NE(run(pages).find("keeps his own contacts"), std::string::npos);
    EXPECT_NE(run("--all " + pages).find("are new"), std::string::npos);
    EXPECT_EQ(run(pages), "the radio has all this already\n");
}

TEST_F(Programming, ASecondRunCompletesWhatTheFirstHasBegun) {
    RunningProgram radio("radio", {"--state", state, "--blank"});
    radio.next("blank");
    // The radio is killed as soon as something of the new settings is on its flash. What it writes
    // there at its own start is less.
    constexpr int OF_SETTINGS = 4096;
    const std::string flash = state + "/nor.bin";
    std::string before;
    while (before != contentOf(flash)) {
        before = contentOf(flash);
        usleep(300'000);
    }
    std::thread killer([&] {
        const auto changed = [&] {
            return std::inner_product(before.begin(), before.end(), contentOf(flash).begin(), 0,
                                      std::plus(), std::not_equal_to());
        };
        while (changed() < OF_SETTINGS) usleep(1000);
        kill(radio.child(), SIGKILL);
    });
    const std::string said = run(newPages);
    killer.join();
    EXPECT_NE(said.find("the same command completes the work"), std::string::npos) << said;
    EXPECT_NE(run(newPages).find("are new"), std::string::npos);
    EXPECT_EQ(run(newPages), "the radio has all this already\n");
}

TEST_F(Programming, OnlyOneProgramWithTheRightKeyGetsIn) {
    RunningProgram radio("radio", {"--state", state, "--start", "program"});
    radio.next("ready");
    const int other = open((state + "/uart0").c_str(), O_RDWR | O_NOCTTY | O_CLOEXEC);
    ASSERT_EQ(flock(other, LOCK_EX), 0);
    EXPECT_NE(run(newPages).find("another program uses it"), std::string::npos);
    close(other);
    kill(radio.process, SIGINT);
    EXPECT_EQ(radio.end(), 0);
    EXPECT_NE(run(newPages).find("no radio runs"), std::string::npos);

    // What the factory writes into a radio that is to be locked: title, end, product, no entries.
    constexpr char header[] =
        "*/iBbbEl/*SC"
        "T\0\0\0"
        "\0\0\x20\x50"
        "\0\0\0\0"
        "\0\0\0\0"
        "\x10\0\0\0"
        "sixteen letters."
        "\0\0\0\7"
        "\1\0\0\0";
    std::fstream flash(state + "/nor.bin", std::ios::binary | std::ios::in | std::ios::out);
    flash.seekp(0x2000).write(header, sizeof header - 1);
    flash.close();
    std::filesystem::create_directory(pages);
    std::ofstream(pages + "/right") << "7369787465656E206C6574746572732E\n";
    std::ofstream(pages + "/wrong") << "7369787465656E206C6574746572732F\n";
    RunningProgram locked("radio", {"--state", state, "--start", "program"});
    locked.next("ready");
    EXPECT_NE(run(newPages).find("--key"), std::string::npos);
    EXPECT_EQ(run("--key "s + pages + "/wrong " + newPages), "radio: the key is wrong\n");
    EXPECT_EQ(run("--key "s + pages + "/right " + newPages), "the radio has all this already\n");
}

TEST(ProgrammingPort, AnAnswerWithAWrongChecksumIsNoSuccess) {
    int cable[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, cable), 0);
    Port port{.terminal = cable[0]};
    port.received = "\xA2\0\x5E\r>"s;  // status 0
    EXPECT_EQ(port_Ask(port, PORT_INSTALL).code, PORT_DONE);
    port.received = "\xA2\0\x5F\r>"s;
    EXPECT_EQ(port_Ask(port, PORT_INSTALL).code, PORT_DAMAGED);
    for (const int end : cable) close(end);
}

// It would lose its key for updates, and its user's contacts.
TEST(ProgrammingPort, AnAnswerThatIsntAboutTheSelectedDatabaseIsNoBlankRadios) {
    const std::string selected = ">", others = checksum("others"),
                      oneTable = "\xA1\1\0\7\2\0\0\0\0\0\0\x55\r>"s, noFields = ">";
    const std::string complaint = complaintAbout(
        selected + others + oneTable + checksum("\2\0\0\0\0\0\0"s) + noFields + checksum(""));
    EXPECT_NE(complaint.find("disturbed"), complaint.npos) << complaint;
}

// It would lose its key likewise.
TEST(ProgrammingPort, AnAnswerThatIsntAboutTheWantedTableIsNoRadioWithoutAKey) {
    const Personality pages = pages_Default();
    const SchemaTable& otap = *pages.schema->find("otap");
    std::string tables, fields;
    for (const SchemaTable& table : pages.schema->tables) {
        if (table.database != otap.database) continue;
        const TableForm form = tableForm_Of(table, pages.of(table));
        tables += form.table;
        fields += form.fields;
    }
    const std::string others(tableForm_Of(otap, pages.of(otap)).values.size(), 0);
    const std::string complaint =
        complaintAbout(">" + checksum(tables) + checksum(fields) + "\xA1\0\0\0"s + others +
                       "\x5F\r>" + checksum("its own"));
    EXPECT_NE(complaint.find("disturbed"), complaint.npos) << complaint;
}

TEST(ProgrammingPort, WhateverARadioSaysOfItsTablesIsReadOrRefused) {
    const Personality pages = pages_Default();
    const SchemaTable& table = *pages.schema->find("profile");
    const TableForm good = tableForm_Of(table, pages.of(table));
    std::vector<PersonalityRecord> records;
    EXPECT_TRUE(tableForm_Read(good, table, records));
    EXPECT_EQ(records.size(), pages.of(table).size());
    sim_PlaySeeds(300, [&](uint32_t seed) {
        std::mt19937 chance(seed);
        TableForm spoiled = good;
        for (std::string* part : {&spoiled.table, &spoiled.fields}) {
            (*part)[chance() % part->size()] = static_cast<char>(chance());
            if (chance() % 4 == 0) part->resize(chance() % part->size());
        }
        std::vector<PersonalityRecord> read;
        const bool isRead = tableForm_Read(spoiled, table, read);
        EXPECT_LE(read.size(), isRead ? good.values.size() * 8 : 0);
    });
}
