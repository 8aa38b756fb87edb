#include "platform/BaseLibrary/bufChain.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "platform/osHeap.h"

namespace {

// A chain of pieces that stand one after another in the text.
BufChainElement* chainOf(const char* text, std::initializer_list<size_t> lengths) {
    BufChainElement* chain = nullptr;
    for (size_t length : lengths) {
        BufChainElement* piece = baseLib_BufChainNewRef(text, length, BUF_BORROWED);
        chain = chain != nullptr ? baseLib_BufChainConcat(chain, piece) : piece;
        text += length;
    }
    return chain;
}

std::string textOf(const BufChainElement* chain, size_t count = 100, size_t offset = 0) {
    char text[100];
    return {text, baseLib_BufChainCopyOut(chain, text, count, offset)};
}

// Nothing may stay on the heap.
struct BufChain : testing::Test {
    const uint32_t blocks = osHeap_statistics.blocks;
    ~BufChain() override { EXPECT_EQ(osHeap_statistics.blocks, blocks); }
};

constexpr char ALPHABET[] = "abcdefghijklmnopqrstuvwxyz";

}  // namespace

TEST_F(BufChain, ReadsAcrossItsPieces) {
    BufChainElement* chain = chainOf(ALPHABET, {4, 6, 6});
    EXPECT_EQ(chain->totalLength, 16);
    EXPECT_EQ(chain->next->totalLength, 12);
    EXPECT_EQ(chain->next->next->totalLength, 6);
    for (size_t offset = 0; offset < 18; offset++) {
        for (size_t count = 0; count < 18; count++) {
            const std::string whole(ALPHABET, 16);
            EXPECT_EQ(textOf(chain, count, offset), offset < 16 ? whole.substr(offset, count) : "");
        }
    }
    baseLib_BufChainFreeAll(chain);
}

TEST_F(BufChain, LosesItsTailAndLeavesBorrowedBytesAlone) {
    for (size_t count = 0; count < 16; count++) {
        BufChainElement* chain = baseLib_BufChainConcat(baseLib_BufChainNewCopy(ALPHABET, 4),
                                                        chainOf(ALPHABET + 4, {6, 6}));
        chain = baseLib_BufChainTrimTail(chain, count);
        EXPECT_EQ(textOf(chain), std::string(ALPHABET, 16 - count));
        size_t behind = 16 - count;
        for (BufChainElement* piece = chain; piece != nullptr; piece = piece->next) {
            EXPECT_EQ(piece->totalLength, behind);
            behind -= piece->length;
        }
        EXPECT_EQ(behind, 0u);
        baseLib_BufChainFreeAll(chain);
    }
}

TEST_F(BufChain, WritesAcrossItsPiecesButNotIntoReadOnlyOnes) {
    char text[] = "..........";
    BufChainElement* chain = chainOf(text, {4, 4});
    baseLib_BufChainConcat(chain, baseLib_BufChainNewRef(ALPHABET, 4, BUF_READ_ONLY));
    EXPECT_EQ(baseLib_BufChainCopyIn(chain, "123456", 6, 2), 6u);
    EXPECT_STREQ(text, "..123456..");
    EXPECT_DEATH(baseLib_BufChainCopyIn(chain, "123456", 6, 3), "");
    baseLib_BufChainFreeAll(chain);
}

TEST_F(BufChain, StopsBeyondItsLargestLength) {
    static uint8_t bytes[40'000];
    BufChainElement* chain = baseLib_BufChainNewRef(bytes, sizeof bytes, BUF_BORROWED);
    BufChainElement* tail = baseLib_BufChainNewRef(bytes, sizeof bytes, BUF_BORROWED);
    EXPECT_DEATH(baseLib_BufChainConcat(chain, tail), "");
    baseLib_BufChainFreeAll(chain);
    baseLib_BufChainFreeAll(tail);
}
