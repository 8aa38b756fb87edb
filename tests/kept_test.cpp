// The whole radio, whose supply fails at any moment: what it was told to keep is there.
#include <gtest/gtest.h>

#include <iterator>
#include <random>
#include <string>

#include "settings/screens.h"
#include "sim/sim.h"
#include "sim/testing/simBoot.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"
#include "storage/files/flashFs.h"
#include "storage/files/lbm.h"

namespace {

constexpr uint32_t MIXED = ~0u;

bool answered;
void answer() { answered = true; }
void awaitAnswer() {
    while (!answered) sim_RunFor(10);
    answered = false;
}

// A number as bytes that are all its own.
std::string textOf(uint32_t number, size_t size) {
    std::string text = std::to_string(number) + ' ';
    while (text.size() < size) text += static_cast<char>('a' + (number + text.size()) % 26);
    return text.substr(0, size);
}
uint32_t numberIn(const std::string& text) {
    const auto number = static_cast<uint32_t>(strtoul(text.c_str(), nullptr, 10));
    return text == textOf(number, text.size()) ? number : MIXED;
}

// --- The same number in several items, in several records of a database, in a file

constexpr PersItem items[] = {PERS_ITEM_GIVEN_GROUPS_0, PERS_ITEM_SELECTION_LIST_0,
                              PERS_ITEM_UNUSED_1};

void writeItems(uint32_t number) {
    ASSERT_TRUE(persStore_BeginWrite());
    for (const PersItem item : items) {
        const std::string text = textOf(number, persItems_table[item].size);
        persStore_WriteItem(item, text.data(), persItems_table[item].size);
    }
    static PersCompletion completion;
    completion.saved = [](PersCompletion*, uintptr_t) { answer(); };
    persStore_EndWrite(&completion);
    awaitAnswer();
}

uint32_t readItems() {
    uint32_t found[std::size(items)];
    for (size_t i = 0; i < std::size(items); i++) {
        std::string text(persItems_table[items[i]].size, 0);
        const auto size = static_cast<uint16_t>(text.size());
        found[i] = persStore_ReadItem(items[i], text.data(), size) ? numberIn(text) : 0;
    }
    return found[0] == found[1] && found[0] == found[2] ? found[0] : MIXED;
}

constexpr uint16_t records[] = {5, 500, 1000};  // texts that have no wording

void writeDatabase(uint32_t number) {
    ParamDbEditSession* session;
    ASSERT_TRUE(paramDb_BeginEdit(2, &session, true));
    const std::string text = textOf(number, 20);
    for (const uint16_t record : records) {
        paramDb_WriteCount(session, uiText_text, record, 20);
        EXPECT_EQ(paramDb_WaitEdit(session), 0);
        paramDb_WriteArray(session, uiText_text, record, 20, PARAM_BYTES, text.data());
        EXPECT_EQ(paramDb_WaitEdit(session), 0);
    }
    EXPECT_EQ(paramDb_CommitEdit(&session), 0);
    lbm_Sync(answer);
    awaitAnswer();
}

uint32_t readDatabase() {
    uint32_t found[std::size(records)];
    for (size_t i = 0; i < std::size(records); i++) {
        char text[33];
        found[i] = paramDb_ReadText(uiText_text, records[i], text) ? numberIn(text) : 0;
    }
    return found[0] == found[1] && found[0] == found[2] ? found[0] : MIXED;
}

void ask(void (*post)(FsRequest*), FsRequest request) {
    static FsFileRecord* created;
    request.done = [](FsStatus status, FsFileRecord* file, FsRequest*) {
        EXPECT_EQ(status, FS_DONE);
        created = file;
        answer();
    };
    post(&request);
    awaitAnswer();
    flashFs_FreeHandleBuffer(&created);
}

void writeFile(uint32_t number) {
    const std::string text = textOf(number, number * 977 % 5000 + 20);
    ask(flashFs_RequestAllocate, {.name = "new"});
    FsFileRecord* file;
    ASSERT_EQ(flashFs_Open(&file, "new"), 0);
    const auto size = static_cast<uint32_t>(text.size());
    ask(flashFs_RequestCode1, {.file = file, .length = size, .data = text.data()});
    flashFs_FreeHandleBuffer(&file);
    ask(flashFs_RequestCode3, {.name = "new", .newName = "kept"});
}

uint32_t readFile() {
    FsFileRecord* file;
    if (flashFs_Open(&file, "kept") != 0) return 0;
    std::string text(flashFs_Size(file), 0);
    flashFs_Read(file, 0, static_cast<uint32_t>(text.size()), text.data());
    flashFs_FreeHandleBuffer(&file);
    return text.empty() ? MIXED : numberIn(text);
}

constexpr struct {
    void (*write)(uint32_t number);
    uint32_t (*read)();
} memories[] = {{writeItems, readItems}, {writeDatabase, readDatabase}, {writeFile, readFile}};

// All have the number that was noted last, and the one behind it as far as the power lasted.
void compareAndGoOn() {
    sim_StartRadio();
    const uint32_t noted = sim_Noted();
    uint32_t next = noted + 1;
    for (const auto& memory : memories) {
        const uint32_t found = memory.read();
        EXPECT_TRUE(found == noted || found == next) << found << " where " << noted << " was saved";
        next = found;  // those behind it came later
    }
    while (!testing::Test::HasFailure()) {
        const uint32_t number = sim_Noted() + 1;
        for (const auto& memory : memories) memory.write(number);
        sim_Note(number);
    }
}

}  // namespace

class Kept : public testing::TestWithParam<unsigned> {};
TEST_P(Kept, WhateverTheMomentOfAPowerCut) {
    std::mt19937 random(GetParam());
    sim_MakeRadio();
    for (unsigned start = 0; start < 10; start++) {
        ASSERT_EQ(sim_Boot(1 + random() % 20'000, compareAndGoOn), SIM_POWER_CUT) << start;
    }
    EXPECT_GT(sim_Noted(), 5u);
}
INSTANTIATE_TEST_SUITE_P(Seeds, Kept, testing::Range(1u, 5u));
