#include "storage/files/flashFs.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <ostream>
#include <random>
#include <string>
#include <vector>

#include "sim/board/stateFiles.h"
#include "sim/sim.h"
#include "sim/testing/powerCut.h"
#include "storage/files/fsVolume.h"
#include "storage/flash/flash.h"

namespace {

void mount(bool format = false) {
    flash_Init();
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    lbm_Start([] {});
    sim_StartTask(TASK_ID_FILESYSTEM, nullptr);
    flashFs_Mount(format);
    flashFs_FormatIfNeeded();
}

struct Answer {
    bool given;
    FsStatus status;
    FsFileRecord* created;
};

// The file system's tasks are more urgent than a test, so the answer is there at once.
Answer ask(void (*post)(FsRequest*), FsRequest request) {
    Answer answer{};
    request.context = reinterpret_cast<uintptr_t>(&answer);
    request.done = [](FsStatus status, FsFileRecord* created, FsRequest* done) {
        *reinterpret_cast<Answer*>(done->context) = {true, status, created};
    };
    post(&request);
    EXPECT_TRUE(answer.given);
    return answer;
}

FsStatus create(const std::string& name, uint32_t size = 0) {
    Answer answer = ask(flashFs_RequestAllocate, {.name = name.c_str(), .length = size});
    EXPECT_EQ(answer.created != nullptr, answer.status == FS_DONE);
    flashFs_FreeHandleBuffer(&answer.created);
    return answer.status;
}

FsStatus write(const std::string& name, uint32_t offset, const std::string& data) {
    FsFileRecord* file;
    if (flashFs_Open(&file, name.c_str()) != 0) return FS_NOT_FOUND;
    const FsRequest request{.file = file,
                            .offset = offset,
                            .length = static_cast<uint32_t>(data.size()),
                            .data = data.data()};
    const FsStatus status = ask(flashFs_RequestCode1, request).status;
    flashFs_FreeHandleBuffer(&file);
    return status;
}

std::string read(const std::string& name) {
    FsFileRecord* file;
    if (flashFs_Open(&file, name.c_str()) != 0) return "no such file";
    std::string bytes(flashFs_Size(file), 0);
    flashFs_Read(file, 0, static_cast<uint32_t>(bytes.size()), bytes.data());
    flashFs_FreeHandleBuffer(&file);
    return bytes;
}

// Two large files take all but some 250 free blocks, where the list of those changes its form.
constexpr uint32_t FILLER_SIZE = 500 * 512;
constexpr uint32_t FILLER_SIZE_RU = 2400 * 512;

// --- What a file system does, without flash

struct Step {
    enum { CREATE, WRITE, DELETE, RENAME } what;
    std::string name;
    std::string newName;
    uint32_t offset;
    uint32_t length;
};

char byteAt(const Step& step, uint32_t i) {
    return static_cast<char>(step.length * 7 + i % 251 + i / 512);
}

struct File {
    std::string name;
    std::string bytes;
    bool operator==(const File&) const = default;
};
void PrintTo(const File& file, std::ostream* out) { *out << file.name << ' ' << file.bytes.size(); }

struct Model {
    std::vector<File> files;  // without the fillers
    uint32_t fillers[3]{};    // blocks

    static uint32_t blocksOf(uint32_t size) {
        const uint32_t data = size <= 474 ? 0 : (size + 511) / 512;
        return 1 + data + (data > 237 ? (data + 255) / 256 : 0);
    }
    static int quotaOf(const std::string& name) {
        return name.starts_with("ru/") ? 0 : name.starts_with("err/") ? 1 : 2;
    }
    auto find(const std::string& name) {
        return std::find_if(files.begin(), files.end(), [&](auto& f) { return f.name == name; });
    }
    bool fits() const {
        uint32_t used[3]{fillers[0], 0, fillers[2]};
        for (const File& file : files) {
            used[quotaOf(file.name)] += blocksOf(static_cast<uint32_t>(file.bytes.size()));
        }
        return used[0] <= 2500 && used[1] <= 8 && used[2] <= 668;
    }
    uint32_t freeBlocks() const {
        uint32_t free = 3176 - fillers[0] - fillers[2];
        for (const File& file : files) free -= blocksOf(static_cast<uint32_t>(file.bytes.size()));
        return free;
    }
    FsStatus apply(const Step& step) {
        const std::vector<File> before = files;
        auto file = find(step.name);
        if (step.what == Step::CREATE) {
            if (file == files.end()) file = files.insert(files.end(), {step.name, ""});
            file->bytes.assign(step.length, '\xFF');
        } else if (file == files.end()) {
            return FS_NOT_FOUND;
        } else if (step.what == Step::DELETE) {
            files.erase(file);
        } else if (step.what == Step::RENAME && step.newName != step.name) {
            file->name.clear();
            if (auto other = find(step.newName); other != files.end()) files.erase(other);
            find("")->name = step.newName;
        } else if (step.what == Step::WRITE) {
            std::string& bytes = file->bytes;
            bytes.resize(std::max<size_t>(bytes.size(), step.offset + step.length), '\xFF');
            for (uint32_t i = 0; i < step.length; i++) bytes[step.offset + i] = byteAt(step, i);
        }
        if (fits()) return FS_DONE;
        files = before;
        return FS_NO_ROOM;
    }
};

FsStatus apply(const Step& step) {
    switch (step.what) {
        case Step::CREATE:
            return create(step.name, step.length);
        case Step::WRITE: {
            std::string data(step.length, 0);
            for (uint32_t i = 0; i < step.length; i++) data[i] = byteAt(step, i);
            return write(step.name, step.offset, data);
        }
        case Step::DELETE:
            return ask(flashFs_RequestDelete, {.name = step.name.c_str()}).status;
        case Step::RENAME:
            return ask(flashFs_RequestCode3,
                       {.name = step.name.c_str(), .newName = step.newName.c_str()})
                .status;
    }
    __builtin_unreachable();
}

std::vector<File> filesOnFlash() {
    std::vector<File> files;
    FsListing listing;
    FsListedFile file;
    flashFs_ListBegin(&listing, nullptr);
    while (flashFs_ListNext(&listing, &file)) {
        if (strstr(file.name, "filler")) continue;
        files.push_back({file.name, read(file.name)});
        EXPECT_EQ(files.back().bytes.size(), file.size);
    }
    flashFs_ReleaseHandle(&listing);
    return files;
}

uint32_t freeBlocks() {
    FsStatistics statistics;
    flashFs_Statistics(&statistics);
    return statistics.freeBlocks;
}

Step randomStep(uint32_t number) {
    std::mt19937 random(number);
    auto oneOf = [&](const auto& values) { return values[random() % std::size(values)]; };
    const char* names[] = {"a", "b", "c", "err/1", "err/2", "ru/a", "ru/b"};
    const uint32_t sizes[] = {0, 1, 474, 475, 512, 513, 3000, 8000, 20'000, 121'344, 121'345};
    const auto what = static_cast<decltype(Step::what)>(random() % 16 < 4   ? Step::CREATE
                                                        : random() % 12 < 7 ? Step::WRITE
                                                        : random() % 5 < 3  ? Step::DELETE
                                                                            : Step::RENAME);
    const bool atEdge = random() % 2;
    return {what, oneOf(names), oneOf(names), what == Step::WRITE ? oneOf(sizes) : 0,
            atEdge ? oneOf(sizes) : static_cast<uint32_t>(random() % 2000)};
}

}  // namespace

TEST(FlashFs, DoesWhatASimpleModelDoesOverManyStarts) {
    constexpr uint32_t STARTS = 8;
    constexpr uint32_t STEPS = 150;
    for (uint32_t start = 0; start < STARTS; start++) {
        const auto program = [start] {
            mount();
            if (start == 0) {
                EXPECT_EQ(create("ru/filler", FILLER_SIZE_RU), FS_DONE);
                EXPECT_EQ(create("filler", FILLER_SIZE), FS_DONE);
            }
            Model model{
                .fillers = {Model::blocksOf(FILLER_SIZE_RU), 0, Model::blocksOf(FILLER_SIZE)}};
            for (uint32_t i = 0; i < start * STEPS; i++) model.apply(randomStep(i));
            for (uint32_t i = start * STEPS;; i++) {
                SCOPED_TRACE(i);
                ASSERT_EQ(freeBlocks(), model.freeBlocks());
                if (i % 10 == 0) {
                    ASSERT_EQ(filesOnFlash(), model.files);
                }
                if (i == (start + 1) * STEPS) break;
                const Step step = randomStep(i);
                ASSERT_EQ(apply(step), model.apply(step));
            }
        };
        ASSERT_EQ(sim_Boot(~0u, program), SIM_FINISHED) << start;
    }
}

namespace {

// Slots of logical files: a header of two words and a block. What lies between the first and the
// last write of a slot is as good as not written.
bool isInHead(const FlashStep& step) {
    const size_t offset = (step.place - stateFiles_Map(STATE_NOR)) % 0x10000;
    return offset < 4 || (offset - 4) % 516 < 4;
}

void cutPowerIn(const std::vector<Step>& steps, bool nearlyFull) {
    const auto modelAfter = [&](uint32_t count) {
        Model model{.files = {{"first", std::string(600, 'x')}}};
        if (nearlyFull) model.fillers[0] = Model::blocksOf(FILLER_SIZE_RU);
        if (nearlyFull) model.fillers[2] = Model::blocksOf(FILLER_SIZE);
        for (uint32_t i = 0; i < std::min<size_t>(count, steps.size()); i++) model.apply(steps[i]);
        return model;
    };
    const auto setup = [&] {
        mount();
        EXPECT_EQ(create("first"), FS_DONE);
        EXPECT_EQ(write("first", 0, std::string(600, 'x')), FS_DONE);
        if (nearlyFull) {
            EXPECT_EQ(create("ru/filler", FILLER_SIZE_RU), FS_DONE);
            EXPECT_EQ(create("filler", FILLER_SIZE), FS_DONE);
        }
    };
    const auto scenario = [&] {
        mount();
        for (uint32_t i = 0; i < steps.size(); i++) {
            EXPECT_EQ(apply(steps[i]), FS_DONE) << i;
            sim_Note(i + 1);
        }
    };
    const auto check = [&] {
        mount();
        const std::vector<File> files = filesOnFlash();
        Model model = modelAfter(sim_Noted());
        if (files != model.files) model = modelAfter(sim_Noted() + 1);
        EXPECT_EQ(files, model.files);
        EXPECT_EQ(freeBlocks(), model.freeBlocks());
        EXPECT_EQ(create("next", 3000), FS_DONE);
        EXPECT_EQ(read("next"), std::string(3000, '\xFF'));
    };
    sim_CutPowerEverywhere(setup, scenario, check, {.chosen = isInHead});
}

}  // namespace

TEST(FlashFs, APowerCutLeavesEachRequestWholeOrNotBegun) {
    cutPowerIn(
        {
            {Step::CREATE, "a", "", 0, 0},
            {Step::WRITE, "a", "", 0, 474},
            {Step::WRITE, "a", "", 474, 1},    // moves into a block of its own
            {Step::CREATE, "a", "", 0, 1000},  // the old bytes must not come back
            {Step::WRITE, "a", "", 100, 600},
            {Step::RENAME, "first", "b", 0, 0},
            {Step::RENAME, "a", "b", 0, 0},
            {Step::WRITE, "b", "", 121'344, 1},  // gets index blocks
            {Step::DELETE, "b", "", 0, 0},
        },
        false);
}

TEST(FlashFs, APowerCutLeavesTheFreeBlocksWholeWhereTheirListChangesItsForm) {
    cutPowerIn(
        {
            // 259 blocks are free; two of them list the others, the second one a single one.
            {Step::CREATE, "a", "", 0, 475},  // takes that one and its list block
            {Step::CREATE, "b", "", 0, 0},
            {Step::CREATE, "c", "", 0, 17 * 512},  // leaves as many as the volume's entry can list
            {Step::CREATE, "d", "", 0, 0},         // takes the other list block
            {Step::DELETE, "d", "", 0, 0},
            {Step::DELETE, "c", "", 0, 0},
            {Step::DELETE, "b", "", 0, 0},
            {Step::DELETE, "a", "", 0, 0},
        },
        true);
}

TEST(FlashFs, AHandleKeepsItsPlaceAndItsFile) {
    mount();
    Answer answer = ask(flashFs_RequestAllocate, {.name = "old"});
    FsFileRecord* file = answer.created;
    static unsigned done;
    FsRequest requests[3]{};
    {
        const SchedulerLock lock;  // all are posted before the first one is served
        for (FsRequest& request : requests) {
            request = {.done = [](FsStatus, FsFileRecord*, FsRequest*) { done++; },
                       .file = file,
                       .offset = FS_AT_POSITION,
                       .length = 5,
                       .data = &request == &requests[1] ? nullptr : "12345"};
            flashFs_RequestCode1(&request);
        }
        EXPECT_EQ(done, 0u);
    }
    EXPECT_EQ(done, 3u);
    EXPECT_EQ(read("old"),
              "12345\xFF\xFF\xFF\xFF\xFF"
              "12345");
    EXPECT_EQ(flashFs_HandleValue(file), 15u);

    flashFs_SetHandleValue(file, 10);
    char bytes[5];
    flashFs_Read(file, FS_AT_POSITION, 5, bytes);
    EXPECT_EQ(std::string(bytes, 5), "12345");
    EXPECT_TRUE(sim_StopOf([&] { flashFs_Read(file, 11, 5, bytes); }).stopped);
    EXPECT_TRUE(sim_StopOf([&] { flashFs_Read(file, FS_AT_POSITION, 1, bytes); }).stopped);

    // A new name is no new file, a new file in the place of a deleted one is.
    ask(flashFs_RequestCode3, {.name = "old", .newName = "new"});
    const FsRequest more{.file = file, .offset = 15, .length = 1, .data = "!"};
    EXPECT_EQ(ask(flashFs_RequestCode1, more).status, FS_DONE);
    EXPECT_EQ(flashFs_Size(file), 16u);
    ask(flashFs_RequestDelete, {.name = "new"});
    EXPECT_EQ(create("other", 20), FS_DONE);
    EXPECT_EQ(flashFs_Size(file), 0u);
    EXPECT_EQ(ask(flashFs_RequestCode1, more).status, FS_NOT_FOUND);
    EXPECT_EQ(read("other"), std::string(20, '\xFF'));
    flashFs_FreeHandleBuffer(&file);
}

TEST(FlashFs, AListingShowsTheFilesThatWereThereWhenItBegan) {
    mount();
    const std::string longest(32, 'n');
    for (const std::string& name : {std::string("a/1"), std::string("b/1"), std::string("a/2")}) {
        EXPECT_EQ(create(name), FS_DONE);
    }
    EXPECT_EQ(create(longest + "cut off"), FS_DONE);
    EXPECT_TRUE(flashFs_Exists(longest.c_str()));
    EXPECT_FALSE(flashFs_Exists((longest + "cut off").c_str()));

    const auto namesFrom = [](FsListing* listing) {
        std::string names;
        FsListedFile file;
        while (flashFs_ListNext(listing, &file)) names += std::string(file.name) + " ";
        flashFs_ReleaseHandle(listing);
        return names;
    };
    FsListing some;
    FsListing all;
    flashFs_ListBegin(&some, "a/");
    flashFs_ListBegin(&all, nullptr);
    ask(flashFs_RequestDelete, {.name = "a/1"});
    EXPECT_EQ(namesFrom(&some), "a/1 a/2 ");
    EXPECT_EQ(namesFrom(&all), "a/1 b/1 a/2 " + longest + " ");
    EXPECT_FALSE(flashFs_Exists("a/1"));
}

TEST(FlashFs, MayLoseItsPowerAgainWhileItIsMended) {
    sim_CutPowerEverywhere(
        [] {
            mount();
            EXPECT_EQ(create("file"), FS_DONE);
            EXPECT_EQ(write("file", 0, std::string(1500, 'x')), FS_DONE);
        },
        [] {
            mount();
            EXPECT_EQ(ask(flashFs_RequestDelete, {.name = "file"}).status, FS_DONE);
        },
        [] {
            mount();
            const bool exists = flashFs_Exists("file");
            EXPECT_EQ(freeBlocks(), exists ? 3172u : 3176u);
            EXPECT_EQ(read("file"), exists ? std::string(1500, 'x') : "no such file");
        },
        {.chosen = isInHead, .again = true});
}

TEST(FlashFs, IsFormattedAgainWhenThePowerFailedMeanwhile) {
    const auto check = [] {
        mount();
        LbmVersion* volume = lbm_OpenLogicalFile(LBM_FILE_VOLUME);
        const struct {
            uint32_t block;
            uint32_t offset;
            std::string bytes;
        } rows[] = {
            {0, 0, "DSFS_V4_VOL"},
            {0, 16, std::string("\0\0\x0C\x69", 4)},  // blocks
            {0, 32,
             std::string("\0\0"
                         "\0\x18\xB6\0",
                         6)},  // no file, 3163 free data blocks
            {0, 38,
             std::string("\0\xEE"
                         "\1\2"
                         "\2\3",
                         6)},                     // listed in 238, 258, 515 ...
            {0, 62, std::string("\x0C\x0D", 2)},  // ... and 3085
            {238, 0,
             std::string("\0\1"
                         "\0\2",
                         4)},
            {3085, 180,
             std::string("\x0C\x68"
                         "\xFF\xFF",
                         4)},
        };
        for (const auto& row : rows) {
            std::string bytes(row.bytes.size(), 0);
            lbm_Read(volume, row.block, row.offset, static_cast<uint32_t>(bytes.size()),
                     bytes.data());
            EXPECT_EQ(bytes, row.bytes) << row.block << ' ' << row.offset;
        }
        blockCache_Release(&volume);
        EXPECT_EQ(freeBlocks(), 3176u);
        EXPECT_EQ(create("file", 3000), FS_DONE);
    };
    sim_CutPowerEverywhere([] {}, [] { mount(); }, check, {.chosen = isInHead});
}

TEST(FlashFs, AChangeThatFindsNoRoomInTheStoreLeavesAllAsItWas) {
    mount();
    constexpr uint32_t SIZE = 1'200'000;
    EXPECT_EQ(create("ru/large"), FS_DONE);
    EXPECT_EQ(write("ru/large", 0, std::string(SIZE, 'a')), FS_DONE);
    FsListing old[3];  // who reads an old version keeps its content in the store
    char next = 'b';
    FsStatus status = FS_DONE;
    for (FsListing& listing : old) {
        flashFs_ListBegin(&listing, nullptr);
        if (status == FS_DONE) status = write("ru/large", 0, std::string(SIZE + 1000, next++));
    }
    EXPECT_EQ(status, FS_NO_ROOM);
    EXPECT_EQ(flashFs_QuotaRow(0)->used, Model::blocksOf(SIZE + 1000));
    for (FsListing& listing : old) flashFs_ReleaseHandle(&listing);
    EXPECT_EQ(read("ru/large"), std::string(SIZE + 1000, static_cast<char>(next - 2)));
    EXPECT_EQ(write("ru/large", 0, std::string(SIZE + 2000, 'z')), FS_DONE);
    EXPECT_EQ(freeBlocks(), 3176 - Model::blocksOf(SIZE + 2000));
}

TEST(FlashFs, AStartDeletesWhatLiesBeyondAQuota) {
    const auto fillQuota = [] {
        mount();
        EXPECT_EQ(create("abc/1", 3000), FS_DONE);  // 7 blocks of 8
        EXPECT_EQ(create("abc/2", 3000), FS_DONE);
        EXPECT_EQ(create("abc/3", 0), FS_DONE);
        static LbmVersion* volume;
        LbmRequest request{
            .file = LBM_FILE_VOLUME,
            .callback = [](LbmRequest*, LbmStatus, LbmVersion* version) { volume = version; }};
        lbm_QueueRequest(&request);
        for (FsEntry entry{}; flashFs_NextEntry(volume, &entry);) {
            const auto renameIt = [](LbmStatus, LbmBlockBuffer* buffer, uintptr_t) {
                lbm_WriteBytes(buffer, 0, 4, "err/");
                lbm_ReleaseWriter(&buffer);
            };
            lbm_WriteBlocks(volume, entry.block, renameIt, 0);
        }
        lbm_Commit(volume, nullptr, 0);
        blockCache_Release(&volume);
    };
    ASSERT_EQ(sim_Boot(~0u, fillQuota), SIM_FINISHED);
    mount();
    EXPECT_EQ(filesOnFlash(), (std::vector<File>{{"err/1", std::string(3000, '\xFF')}, {"err/3"}}));
    EXPECT_EQ(flashFs_QuotaRow(1)->used, 8u);
    EXPECT_EQ(freeBlocks(), 3168u);
}
