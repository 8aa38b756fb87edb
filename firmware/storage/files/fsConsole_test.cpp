#include "storage/files/fsConsole.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "platform/BaseLibrary/sidata.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osHeap.h"
#include "sim/sim.h"
#include "sim/testing/simBoot.h"
#include "storage/files/fsVolume.h"
#include "storage/flash/flash.h"

namespace {

std::string answers;  // each one ends with '|', the last one of a command with '#'

void continueAnswer(TestReplyContinuation next, uint32_t commandId) {
    TestCommandReply* reply = sidata_ReplyNew(commandId);
    next.function(reply->result, next.argument);
    cmdText_SendReplyToConsole(reply);
}

bool console(const TaskMessageBody& body) {
    const auto& result = static_cast<const TestCommandReply&>(body).result;
    if (result.status != TEST_STATUS_OK) answers += "{" + std::to_string(result.status) + "}";
    if (sidata_HasFlavour(result.values, sidata_FLAVOUR_STRING)) {
        answers += sidata_GetText(result.values);
    }
    answers += result.final ? '#' : '|';
    if (result.continuation.function) {
        osMsg_Call<continueAnswer>(static_cast<TaskId>(result.continuation.task),
                                   result.continuation, result.commandId);
    }
    return true;
}

using Handler = void (*)(const TestCommandBlock& command, TestCommandResult& result);

void runCommand(const TestCommandBlock* command, Handler handler) {
    TestCommandReply* reply = sidata_ReplyNew(0);
    handler(*command, reply->result);
    cmdText_SendReplyToConsole(reply);
}

std::string answerTo(const std::string& line, Handler handler = flashFs_ConsoleCommand) {
    TestCommandBlock command{};
    EXPECT_TRUE(sidata_SetCommandLine(line.c_str(), command.parameters));
    osMsg_Call<runCommand>(TASK_ID_PERS, &command, handler);
    return std::exchange(answers, {});
}

void start() {
    flash_Init();
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    lbm_Start([] {});
    sim_StartTask(TASK_ID_FILESYSTEM, nullptr);
    sim_StartTask(TASK_ID_PERS, console);
    flashFs_Mount(false);
    flashFs_FormatIfNeeded();
}

void writeFile(const char* name, const std::string& bytes) {
    FsFileRecord* file;
    ASSERT_EQ(answerTo("alloc " + std::string(name) + " 0"), "|File allocated#");
    ASSERT_EQ(flashFs_Open(&file, name), 0);
    FsRequest request{.done = [](FsStatus, FsFileRecord*, FsRequest*) {},
                      .file = file,
                      .length = static_cast<uint32_t>(bytes.size()),
                      .data = bytes.data()};
    flashFs_RequestCode1(&request);
    flashFs_FreeHandleBuffer(&file);
}

}  // namespace

TEST(FsConsole, ShowsAndChangesFiles) {
    start();
    writeFile("text", std::string(80, 'x') + std::string(20, 'y'));
    const uint32_t blocks = osHeap_statistics.blocks;
    std::string dump = "|";
    for (int i = 0; i < 40; i++) dump += "78";
    dump += "|" + dump.substr(1) + "|";
    for (int i = 0; i < 20; i++) dump += "79";

    const struct {
        const char* line;
        std::string answer;
    } rows[] = {
        {"ls", "|     100 text\r\n#"},
        {"cat text", "|" + std::string(80, 'x') + "|" + std::string(20, 'y') + "#"},
        {"cat text b", dump + "#"},
        {"cat none", "Error: file not found#"},
        {"alloc ru/new 2000", "|File allocated#"},
        {"alloc err/1 5000", "|Allocation failed#"},
        {"alloc ru/new two", "error parsing command#"},
        {"alloc ru/new", "{3}#"},
        {"ls ru/", "|    2000 ru/new\r\n#"},
        {"rm ru/new", "|File deleted#"},
        {"rm ru/new", "|Delete failed#"},
        {"rm", "{3}#"},
        {"mv a b", "{3}#"},
        {"error x", "error parsing command#"},
        {"ls ru/", "|#"},
    };
    for (const auto& row : rows) EXPECT_EQ(answerTo(row.line), row.answer) << row.line;
    EXPECT_EQ(osHeap_statistics.blocks, blocks);

    // A reply has room for 340 characters.
    std::string files = "|";
    for (int i = 10; i < 40; i++) {
        const std::string name = "many/" + std::to_string(i);
        EXPECT_EQ(answerTo("alloc " + name + " 0"), "|File allocated#");
        files += "       0 " + name + "\r\n" + (i == 27 ? "|" : "");
    }
    EXPECT_EQ(answerTo("ls many/"), files + "#");
}

TEST(FsConsole, TellsHowMuchRoomThereIs) {
    start();
    EXPECT_EQ(answerTo("alloc ru/a 640000"), "|File allocated#");
    EXPECT_EQ(answerTo("alloc b 0"), "|File allocated#");
    EXPECT_EQ(answerTo("", flashFs_SpaceCommand),
              "[NewFS V4]  1919/ 3177 blks free (blk= 512 bytes)    2 files\r\n"
              "Quota information:\r\n"
              "  (prefix)     (used)    (limit) (  % use)\r\n"
              "       ru/ :     1256 /     2500 ( 50.24%)\r\n"
              "      err/ :        0 /        8 (  0.00%)\r\n"
              "         * :        1 /      668 (  0.15%)\r\n"
              "     TOTAL :     1257 /     3176 ( 39.58%)\r\n#");
    EXPECT_EQ(answerTo("something", flashFs_SpaceCommand), "{3}#");
}

TEST(FsConsole, ADamagedVolumeIsFoundAtTheNextStartAndMadeAnew) {
    constexpr char DAMAGED[] = "Creating error in filesystem|#";
    const struct {
        const char* line;
        const char* answer;
        Handler handler;
        uint32_t stop[2];  // 0: the next start finds nothing to stop for
        bool keepsFiles;
    } rows[] = {
        {"error 0", DAMAGED, flashFs_ConsoleCommand, {}, true},  // finds the lost block again
        {"error 1", DAMAGED, flashFs_ConsoleCommand, {0x46780000, 0x00EE0001}, false},
        {"error 2", DAMAGED, flashFs_ConsoleCommand, {0xC6660000, 0x0000FFFF}, false},
        {"error 3", DAMAGED, flashFs_ConsoleCommand, {0xC6730000, 0x00EEFFFF}, false},
        {"eraseOnMount", "|will erase on reboot#", flashFs_SpaceCommand, {}, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.line);
        const auto damage = [&] {
            start();
            writeFile("file", std::string(1000, 'x'));
            EXPECT_EQ(answerTo(row.line, row.handler), row.answer);
        };
        const auto check = [&] {
            start();
            EXPECT_EQ(flashFs_Exists("file"), row.keepsFiles);
            FsStatistics space;
            flashFs_Statistics(&space);
            EXPECT_EQ(space.freeBlocks, row.keepsFiles ? 3173u : 3176u);
        };
        ASSERT_EQ(sim_Boot(~0u, damage), SIM_FINISHED);
        if (row.stop[0]) {
            ASSERT_EQ(sim_Boot(~0u, start), SIM_STOPPED);
            const auto& record = *reinterpret_cast<PersistRecord*>(osTask_PersistentArea());
            EXPECT_EQ(record.info1, row.stop[0]);
            EXPECT_EQ(record.info2, row.stop[1]);
        }
        ASSERT_EQ(sim_Boot(~0u, check), SIM_FINISHED);
    }
}
