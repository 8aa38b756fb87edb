// What it costs to read the radio's settings, and to keep what changes.
#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>
#include <random>
#include <utility>
#include <vector>

#include "personality/pages.h"
#include "settings/channels.h"
#include "settings/dmrChannels.h"
#include "settings/zones.h"
#include "sim/board/flashCells.h"
#include "sim/board/stateFiles.h"
#include "sim/sim.h"
#include "storage/config/paramDb.h"
#include "storage/config/paramEdit.h"
#include "storage/files/lbm.h"
#include "storage/flash/flash.h"
#include "tests/bench/bench.h"

namespace {

constexpr size_t ROUNDS = 1'000'000;

double readField() {
    sim_StartDatabases(pages_Default());
    uint32_t sum = 0;
    const double each = bench_NsEach(ROUNDS, [&] { sum += paramDb_ReadField(channel_power, 1); });
    return sum == 5 * ROUNDS ? each : NAN;
}

double readText() {
    Personality radio = pages_Default();
    radio.set(listItem_name, 1, "Sixteen letters!");
    sim_StartDatabases(radio);
    char text[33];
    size_t length = 0;
    const double each =
        bench_NsEach(ROUNDS, [&] { length += paramDb_ReadText(listItem_name, 1, text); });
    return length == 16 * ROUNDS ? each : NAN;
}

double search() {
    constexpr uint16_t RECORDS = 1000;
    Personality radio = pages_Default();
    for (uint16_t r = 0; r < RECORDS; r++) radio.set(receiveGroup_group, r, 0, 3 * r);
    sim_StartDatabases(radio);
    size_t found = 0;
    uint32_t wanted = 0;
    const double each = bench_NsEach(ROUNDS, [&] {
        uint16_t first = 0, end = RECORDS;
        wanted = (wanted + 7 * 3) % (RECORDS * 3);
        found += paramDb_FindValue(nullptr, receiveGroup_group, wanted, &first, &end);
    });
    return found == ROUNDS ? each : NAN;
}

// --- What changes cost the flash chip

constexpr uint32_t ERASE_BLOCK_SIZE = 0x10000;
constexpr uint32_t FIRST_ERASE_BLOCK = 6;  // of the store
constexpr uint32_t ERASE_BLOCKS = 48;

constinit struct {
    uint64_t programmed;  // bytes
    uint32_t erases[ERASE_BLOCKS];
} wear{};

void countWear(const FlashStep& step) {
    if (step.kind == FLASH_STEP_PROGRAM) wear.programmed += step.length;
    if (step.kind != FLASH_STEP_ERASE) return;
    const auto block =
        static_cast<size_t>(step.place - stateFiles_Map(STATE_NOR)) / ERASE_BLOCK_SIZE;
    wear.erases[block - FIRST_ERASE_BLOCK]++;
}

void startStore() {
    flash_Init();
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    lbm_Start([] {});
    lbm_EnableErase();
}

// The store's task is more urgent: each call returns when all is done.
void changeBlock(uint8_t file, uint32_t block, uint32_t content) {
    static LbmVersion* version;
    static LbmRequest request;
    request = {.file = file,
               .callback = [](LbmRequest*, LbmStatus, LbmVersion* granted) { version = granted; }};
    lbm_QueueRequest(&request);
    const auto fill = [](LbmStatus, LbmBlockBuffer* buffer, uintptr_t word) {
        std::fill_n(lbm_BufferData(buffer), LBM_BLOCK_SIZE, static_cast<uint8_t>(word));
        lbm_ReleaseWriter(&buffer);
    };
    lbm_WriteBlocks(version, block, fill, content);
    lbm_Commit(version, nullptr, 0);
    blockCache_Release(&version);
}

uint32_t fillStore() {
    startStore();
    uint32_t blocks = 0;
    for (uint8_t file = 0; file < LBM_FILE_COUNT; file++) {
        for (uint32_t i = 0; i < lbm_BlockCount(file); i++) changeBlock(file, i, 1);
        blocks += lbm_BlockCount(file);
    }
    return blocks;
}

double bytesOfOneBlock() {
    startStore();
    changeBlock(LBM_FILE_5, 3, 1);
    flashCells_Watch(countWear);
    changeBlock(LBM_FILE_5, 3, 2);
    return static_cast<double>(wear.programmed);
}

double bytesOfOneValue() {
    sim_StartDatabases(pages_Default());
    flashCells_Watch(countWear);
    ParamDbEditSession* session;
    if (!paramDb_BeginEdit(1, &session, true)) return NAN;
    paramDb_WriteField(session, channel_power, 1, 0, 3);
    if (paramDb_WaitEdit(session) != 0 || paramDb_CommitEdit(&session) != 0) return NAN;
    return static_cast<double>(wear.programmed);
}

constexpr uint32_t COMMITS = 100'000;

void commitAtRandom() {
    const uint32_t blocks = fillStore();
    std::mt19937 random(1);
    flashCells_Watch(countWear);
    for (uint32_t i = 0; i < COMMITS; i++) {
        uint32_t block = random() % blocks;
        uint8_t file = 0;
        for (; block >= lbm_BlockCount(file); file++) block -= lbm_BlockCount(file);
        changeBlock(file, block, i);
    }
}

double blocksEachCommit() {
    commitAtRandom();
    return static_cast<double>(wear.programmed) / LBM_BLOCK_SIZE / COMMITS;
}

double spreadOfErases() {
    commitAtRandom();
    const auto [least, most] = std::minmax_element(wear.erases, std::end(wear.erases));
    return *least > 0 ? *most - *least : NAN;
}

// One block each, in a store that has been used for long. Those that have content lie all over it.
template <uint32_t PERCENT>
void commitInPartlyFullStore() {
    startStore();
    std::mt19937 random(1);
    std::vector<std::pair<uint8_t, uint32_t>> blocks;
    for (uint8_t file = 0; file < LBM_FILE_COUNT; file++) {
        for (uint32_t i = 0; i < lbm_BlockCount(file); i++) blocks.emplace_back(file, i);
    }
    std::shuffle(blocks.begin(), blocks.end(), random);
    blocks.resize(blocks.size() * PERCENT / 100);
    for (const auto& [file, block] : blocks) changeBlock(file, block, 1);
    const auto change = [&](uint32_t times) {
        for (uint32_t i = 0; i < times; i++) {
            const auto& [file, block] = blocks[random() % blocks.size()];
            changeBlock(file, block, i);
        }
    };
    change(COMMITS / 5);
    flashCells_Watch(countWear);
    change(COMMITS);
}

template <uint32_t PERCENT>
double bytesEachCommit() {
    commitInPartlyFullStore<PERCENT>();
    return static_cast<double>(wear.programmed) / COMMITS;
}

template <uint32_t PERCENT>
double commitsEachErase() {
    commitInPartlyFullStore<PERCENT>();
    const uint32_t erases = std::accumulate(wear.erases, std::end(wear.erases), 0u);
    return erases > 0 ? static_cast<double>(COMMITS) / erases : NAN;
}

double mount() {
    const uint8_t* chip = stateFiles_Map(STATE_NOR);
    if (sim_StopOf([] { fillStore(); }).stopped) return NAN;  // in a process of its own
    // Read once, so that the pages that this machine fetches for the file don't count.
    if (std::count(chip, chip + stateFiles_Size(STATE_NOR), 1) < 4500 * LBM_BLOCK_SIZE) return NAN;
    flash_Init();
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    return bench_NsEach(1, [] { lbm_Start([] {}); }) / 1e6;
}

constexpr Figure figures[] = {
    {"setting read from a table that was read last", "ns", AT_MOST, 40, readField, nullptr,
     nullptr},
    {"text of 16 letters read from the settings", "ns", AT_MOST, 200, readText, nullptr, nullptr},
    {"search in 1,000 sorted records", "ns", AT_MOST, 1000, search, nullptr, nullptr},
    {"flash written for a block of 512 bytes", "B", AT_MOST, 550, bytesOfOneBlock},
    {"flash written for one value of a database", "B", AT_MOST, 1100, bytesOfOneValue},
    {"blocks written a commit, 100,000 in a full store", "", AT_MOST, 2.5, blocksEachCommit},
    {"their erases: the most worn block above the least", "", AT_MOST, 20, spreadOfErases},
    {"flash written a commit of one block, store 25 % full", "B", AT_MOST, 535,
     bytesEachCommit<25>},
    {"the same, 50 % full", "B", AT_MOST, 590, bytesEachCommit<50>},
    {"the same, 75 % full", "B", AT_MOST, 755, bytesEachCommit<75>},
    {"the same, 100 % full", "B", AT_MOST, 1225, bytesEachCommit<100>},
    {"such commits for each erase, store 25 % full", "", AT_LEAST, 125, commitsEachErase<25>},
    {"the same, 50 % full", "", AT_LEAST, 110, commitsEachErase<50>},
    {"the same, 75 % full", "", AT_LEAST, 88, commitsEachErase<75>},
    {"the same, 100 % full", "", AT_LEAST, 54, commitsEachErase<100>},
    {"mount of a full store", "ms", AT_MOST, 1, mount},
};

}  // namespace

constinit const std::span<const Figure> storageFigures = figures;
