#include "platform/BaseLibrary/slotPool.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/osHeap.h"

namespace {
std::string trace;
}

TEST(SlotPool, TellsOfItsFirstAndLastUse) {
    SlotPool pool;
    baseLib_SlotPoolInit(
        &pool, 2, [] { trace += 'u'; }, [] { trace += 'f'; });
    EXPECT_EQ(baseLib_SlotPoolAcquire(&pool), 0);
    EXPECT_EQ(baseLib_SlotPoolAcquire(&pool), 1);
    EXPECT_EQ(baseLib_SlotPoolAcquire(&pool), -1);
    baseLib_SlotPoolRelease(&pool, 0);
    baseLib_SlotPoolRelease(&pool, 0);
    baseLib_SlotPoolRelease(&pool, 40);
    EXPECT_EQ(trace, "fu");
    EXPECT_EQ(baseLib_SlotPoolAcquire(&pool), 0);
    baseLib_SlotPoolRelease(&pool, 0);
    baseLib_SlotPoolRelease(&pool, 1);
    EXPECT_EQ(trace, "fuf");

    EXPECT_EQ(baseLib_SlotPoolInit(&pool, 33, nullptr, nullptr), 32u);
    for (int slot = 0; slot < 32; slot++) EXPECT_EQ(baseLib_SlotPoolAcquire(&pool), slot);
    EXPECT_EQ(baseLib_SlotPoolAcquire(&pool), -1);
}

namespace {

std::string textOf(const PointerVector* vector) {
    std::string text;
    baseLib_VecForEach(
        vector,
        [](void* element, uintptr_t out) {
            *reinterpret_cast<std::string*>(out) += *static_cast<const char*>(element);
        },
        reinterpret_cast<uintptr_t>(&text));
    return text;
}

bool isBelow(const void* element, uintptr_t limit) {
    return static_cast<uintptr_t>(*static_cast<const char*>(element)) < limit;
}

}  // namespace

TEST(PointerVector, GrowsAndKeepsItsOrder) {
    const uint32_t blocks = osHeap_statistics.blocks;
    char letters[] = "kgbacdhfeji";
    PointerVector* vector = baseLib_VecNewDefault();
    for (char* letter = letters; *letter != 0; letter++) baseLib_VecAppend(vector, letter);
    EXPECT_EQ(vector->capacity, 20u);
    EXPECT_EQ(textOf(vector), letters);

    EXPECT_EQ(baseLib_VecFindIf(vector, isBelow, 'c'), &letters[2]);
    EXPECT_TRUE(baseLib_VecAnyFails(vector, 'k', isBelow));
    EXPECT_FALSE(baseLib_VecAnyFails(vector, 'l', isBelow));
    EXPECT_EQ(baseLib_VecRemove(vector, &letters[4]), &letters[4]);
    EXPECT_EQ(baseLib_VecRemove(vector, &letters[4]), nullptr);
    EXPECT_EQ(baseLib_VecPopFirst(vector), &letters[0]);
    baseLib_VecSetFreeFunction(vector, [](void* element) { *static_cast<char*>(element) = '-'; });
    baseLib_VecRemoveIf(vector, isBelow, 'e', true);
    EXPECT_EQ(textOf(vector), "ghfeji");
    EXPECT_STREQ(letters, "kg--c-hfeji");
    baseLib_VecSort(vector, [](const void* a, const void* b) {
        return **static_cast<const char* const*>(a) - **static_cast<const char* const*>(b);
    });
    EXPECT_EQ(textOf(vector), "efghij");
    EXPECT_EQ(baseLib_VecLast(vector), &letters[9]);
    EXPECT_EQ(baseLib_VecAt(vector, 6), nullptr);
    baseLib_VecClear(vector, true);
    EXPECT_STREQ(letters, "k---c------");
    EXPECT_EQ(baseLib_VecFirst(vector), nullptr);
    baseLib_VecFree(vector);
    EXPECT_EQ(osHeap_statistics.blocks, blocks);
}
