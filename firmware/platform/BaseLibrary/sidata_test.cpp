#include "platform/BaseLibrary/sidata.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "platform/osHeap.h"
#include "sim/sim.h"

TEST(Sidata, HoldsSoManyValuesAndNoMore) {
    SidataContainer container;
    sidata_Init(container, sidata_FLAVOUR_INT_32S);
    for (int32_t i = 0; i < 32; i++) sidata_AppendSigned(container, -i);
    EXPECT_EQ(sidata_SignedCount(container), 32u);
    EXPECT_EQ(sidata_SignedRoom(container), 0u);
    EXPECT_TRUE(sidata_SignedInRange(container, 31, -31, -31));
    EXPECT_DEATH(sidata_AppendSigned(container, 0), "");
    EXPECT_DEATH(sidata_GetSigned(container, 32), "");

    sidata_Init(container, sidata_FLAVOUR_INT_8U);
    for (int i = 0; i < 128; i++)
        EXPECT_TRUE(sidata_AppendByte(container, static_cast<uint8_t>(i)));
    EXPECT_FALSE(sidata_AppendByte(container, 0));
    EXPECT_EQ(sidata_GetByte(container, 127), 127);

    sidata_Init(container, sidata_FLAVOUR_INT_16S_WITH_PREFIX);
    EXPECT_EQ(sidata_Int16Prefix(container), SIDATA_NO_INT_16);
    sidata_AppendInt16(container, 0xFFFE);
    EXPECT_EQ(sidata_GetInt16(container, 0), 0xFFFE);
    EXPECT_EQ(sidata_Int16Room(container), 31u);
}

TEST(Sidata, TextsEndWhereTheirRoomEnds) {
    SidataContainer container;
    size_t stored;
    EXPECT_FALSE(sidata_SetTextPart(container, std::string(341, 'x').c_str(), &stored));
    EXPECT_EQ(stored, 340u);
    EXPECT_DEATH(sidata_SetText(container, std::string(341, 'x').c_str()), "");

    sidata_SetText(container, std::string(330, 'x').c_str());
    EXPECT_FALSE(sidata_AppendPrintf(container, "%020d", 1));
    EXPECT_EQ(strlen(sidata_GetText(container)), 330u);
    EXPECT_TRUE(sidata_AppendPrintf(container, "%09d", 1));
    EXPECT_FALSE(sidata_AppendChar(container, 'y'));
    EXPECT_TRUE(sidata_AppendChar(container, 'z'));
    EXPECT_EQ(sidata_GetText(container), std::string(330, 'x') + "000000001y");

    sidata_Init(container, sidata_FLAVOUR_STRING_WITH_TWO_INT_16S);
    sidata_SetShortString(container, std::string(200, 's').c_str(), 200);
    EXPECT_EQ(sidata_ShortString(container), std::string(120, 's'));
    sidata_SetShortString(container, "short", 3);
    EXPECT_STREQ(sidata_ShortString(container), "sho");
}

TEST(Sidata, ACommandLineIsSplitAndMayBeCopied) {
    const char* const keywords[] = {"cat", "rm", "ls", nullptr};
    SidataContainer original;
    ASSERT_TRUE(sidata_SetCommandLine("  ls \t file  -1 ", original));
    const SidataContainer copy = original;
    memset(&original, 'x', sizeof original);
    EXPECT_EQ(sidata_ArgCount(copy), 3u);
    EXPECT_STREQ(sidata_GetArg(copy, 1), "file");
    EXPECT_STREQ(sidata_GetArg(copy, 2), "-1");
    EXPECT_EQ(sidata_GetArg(copy, 3), nullptr);
    EXPECT_EQ(sidata_MatchFirstArg(copy, keywords), 2);

    std::string words;
    for (int i = 0; i < 65; i++) words += "w ";
    EXPECT_FALSE(sidata_SplitCommandLine(original, words.c_str()));
    EXPECT_EQ(sidata_ArgCount(original), 64u);
    EXPECT_FALSE(sidata_SetCommandLine(std::string(341, 'x').c_str(), original));
    EXPECT_EQ(sidata_Flavour(original), sidata_FLAVOUR_NOT_SET);
    ASSERT_TRUE(sidata_SetCommandLine(" ", original));
    EXPECT_EQ(sidata_MatchFirstArg(original, keywords), -1);
}

namespace {

struct Reply {
    std::string text;
    bool final;
    uint32_t commandId;
    bool operator==(const Reply&) const = default;
};
std::vector<Reply> replies;

// As the console does it: asks for the next reply of a long answer.
bool console(const TaskMessageBody& body) {
    const auto& result = static_cast<const TestCommandReply&>(body).result;
    replies.push_back({sidata_GetText(result.values), result.final, result.commandId});
    if (result.continuation.function != nullptr) {
        EXPECT_EQ(result.continuation.task, TASK_ID_PERS);
        TestCommandReply* next = sidata_ReplyNew(result.commandId);
        result.continuation.function(next->result, result.continuation.argument);
        cmdText_SendReplyToConsole(next);
    }
    return true;
}

constexpr const char* lines[] = {"one", "two", "three"};
void replyLines() { sidata_ReplyLines(7, lines, 3); }

TextBlockState block;
void replyBlock() {
    TestCommandReply* reply = sidata_ReplyNew(8);
    sidata_ContinueTextBlock(reply->result, &block);
    cmdText_SendReplyToConsole(reply);
}

}  // namespace

TEST(Sidata, LongAnswersArriveReplyByReply) {
    sim_StartTask(TASK_ID_PERS, console);
    const uint32_t blocks = osHeap_statistics.blocks;
    osMsg_Call<replyLines>(TASK_ID_PERS);
    EXPECT_EQ(std::exchange(replies, {}),
              (std::vector<Reply>{{"one\r", false, 7}, {"two\r", false, 7}, {"three\r", true, 7}}));

    char* text = static_cast<char*>(osHeap_Calloc(1001, 1));
    memset(text, 'x', 1000);
    block = {.text = text, .totalLength = 1000, .freeWhenDone = true};
    osMsg_Call<replyBlock>(TASK_ID_PERS);
    EXPECT_EQ(replies, (std::vector<Reply>{{std::string(340, 'x'), false, 8},
                                           {std::string(340, 'x'), false, 8},
                                           {std::string(320, 'x'), true, 8}}));
    EXPECT_EQ(block.text, nullptr);
    EXPECT_EQ(osHeap_statistics.blocks, blocks);
}
