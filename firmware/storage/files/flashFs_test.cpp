#include "storage/files/flashFs.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <ostream>
#include <random>
#include <string>
#include <vector>

#include "sim/powerCut.h"
#include "sim/sim.h"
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

TEST(FlashFs, HasEachRequestWholeOrNotAtAllAfterAPowerCut) {
    static const Step steps[] = {
        {Step::CREATE, "a", "", 0, 0},
        {Step::WRITE, "a", "", 0, 474},
        {Step::WRITE, "a", "", 474, 1},  // moves into a block of its own
    };
    static const auto modelAfter = [](uint32_t count) {
        Model model{.files = {{"first", std::string(600, 'x')}}};
        for (uint32_t i = 0; i < count; i++) model.apply(steps[i]);
        return model;
    };
    const auto setup = [] {
        mount();
        EXPECT_EQ(create("first"), FS_DONE);
        EXPECT_EQ(write("first", 0, std::string(600, 'x')), FS_DONE);
    };
    const auto scenario = [] {
        mount();
        for (uint32_t i = 0; i < std::size(steps); i++) {
            EXPECT_EQ(apply(steps[i]), FS_DONE);
            sim_Note(i + 1);
        }
    };
    const auto check = [] {
        mount();
        const std::vector<File> files = filesOnFlash();
        Model model = modelAfter(sim_Noted());
        if (files != model.files) model = modelAfter(sim_Noted() + 1);
        EXPECT_EQ(files, model.files);
        EXPECT_EQ(freeBlocks(), model.freeBlocks());
        EXPECT_EQ(write("first", 600, "more"), FS_DONE);
        EXPECT_EQ(read("first"), std::string(600, 'x') + "more");
    };
    sim_CutPowerEverywhere(setup, scenario, check);
}
