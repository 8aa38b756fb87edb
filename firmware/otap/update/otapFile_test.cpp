#include "otap/update/otapFile.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "personality/pages.h"
#include "platform/BaseLibrary/checksum.h"
#include "sim/sim.h"
#include "storage/files/flashFs.h"

namespace {

using Octets = std::vector<uint8_t>;

// A manifest that lists file 0x103 for every unit.
const Octets manifest{0,    0, 0, 1,    2,    2, 0, 0, 0, 8, 0x84, 0x91, 0x35,
                      0x38, 0, 0, 0xB0, 0xB9, 0, 0, 1, 0, 0, 1,    3,    0};

class OtapFile : public testing::Test {
  protected:
    FsFileRecord* file = nullptr;

    void SetUp() override {
        sim_StartDatabases(pages_Default());
        sim_StartTask(TASK_ID_FILESYSTEM);
        flashFs_FormatIfNeeded();
    }

    // Opens a new file with these bytes.
    FsFileRecord* open(const Octets& octets) {
        flashFs_FreeHandleBuffer(&file);
        FsRequest create{.done = keep, .name = "ru/test"};
        create.context = reinterpret_cast<uintptr_t>(&file);
        flashFs_RequestAllocate(&create);
        FsRequest write{.done = [](FsStatus, FsFileRecord*, FsRequest*) {},
                        .file = file,
                        .length = static_cast<uint32_t>(octets.size()),
                        .data = octets.data()};
        if (!octets.empty()) flashFs_RequestCode1(&write);
        flashFs_SetHandleValue(file, 0);
        return file;
    }
    static void keep(FsStatus, FsFileRecord* created, FsRequest* request) {
        *reinterpret_cast<FsFileRecord**>(request->context) = created;
    }

    bool accepts(const Octets& octets) {
        OtapFileHeader* header = otap_ParseFileHeader(open(octets));
        if (header) otap_FreeFileHeader(header);
        return header;
    }
};

// The header's fixed part with its CRC, and the items.
Octets headerOf(Octets fixed, const Octets& items, uint16_t declared) {
    fixed.resize(18);
    fixed[14] = static_cast<uint8_t>(declared >> 8);
    fixed[15] = static_cast<uint8_t>(declared);
    fixed[16] = fixed[17] = 0;
    fixed.insert(fixed.end(), items.begin(), items.end());
    const uint16_t crc = baseLib_Crc16(fixed.data(), fixed.size());
    fixed[16] = static_cast<uint8_t>(crc >> 8);
    fixed[17] = static_cast<uint8_t>(crc);
    return fixed;
}

}  // namespace

TEST_F(OtapFile, IsReadAndWrittenAsItIs) {
    OtapFileHeader* header = otap_ParseFileHeader(open(manifest));
    ASSERT_TRUE(header);
    EXPECT_EQ(header->sufi, 0x102u);
    EXPECT_EQ(header->format, OTAP_FILE_MANIFEST);
    EXPECT_EQ(header->payloadLength, 8u);
    EXPECT_EQ(flashFs_HandleValue(file), 18u);
    Octets written(otap_FileHeaderSize(*header));
    otap_WriteFileHeader(*header, written);
    EXPECT_EQ(written, Octets(manifest.begin(), manifest.begin() + 18));
    otap_FreeFileHeader(header);

    const Octets items{0x10, 0, 0x53, 3, 'a', 'b', 'c', 0xFF};
    const Octets withItems = headerOf({0, 0, 0, 0, 7, 0}, items, 8);
    header = otap_ParseFileHeader(open(withItems));
    ASSERT_TRUE(header);
    const auto item = otap_HeaderItem(*header, 0x53);
    EXPECT_EQ(Octets(item.begin(), item.end()), (Octets{'a', 'b', 'c'}));
    EXPECT_TRUE(otap_HeaderItem(*header, 0x54).empty());
    written.resize(otap_FileHeaderSize(*header));
    otap_WriteFileHeader(*header, written);
    EXPECT_EQ(written, withItems);
    otap_FreeFileHeader(header);
}

TEST_F(OtapFile, BadHeadersAreRefused) {
    const Octets fixed{0, 0, 0, 0, 7, 0};
    const auto with = [&](size_t place, uint8_t value) {
        Octets changed(18);
        changed[4] = 7;
        changed[place] = value;
        return headerOf(changed, {}, 0);
    };
    Octets wrongCrc = manifest;
    wrongCrc[16] ^= 1;
    const struct {
        const char* what;
        Octets octets;
        bool accepted;
    } cases[] = {
        {"no payload", headerOf(fixed, {}, 0), true},
        {"empty", {}, false},
        {"17 bytes", Octets(17), false},
        {"format id", with(0, 1), false},
        {"no file", headerOf({0, 0xFF, 0xFF, 0xFF, 0xFF}, {}, 0), false},
        {"format 3", with(5, 3), true},
        {"format 4", with(5, 4), false},
        {"payload missing", with(9, 1), false},
        {"endless payload", with(6, 0xFF), false},
        {"crc", wrongCrc, false},
        {"payload missing behind items", headerOf({0, 0, 0, 0, 7, 0, 0, 0, 0, 3}, {1, 0, 0xFF}, 3),
         false},
        {"items missing", headerOf(fixed, {}, 3), false},
        {"items without end", headerOf(fixed, {1, 1, 7}, 3), false},
        {"item longer than the list", headerOf(fixed, {1, 200, 7}, 3), false},
        {"items end early", headerOf(fixed, {1, 0, 0xFF}, 3), true},
    };
    for (const auto& c : cases) EXPECT_EQ(accepts(c.octets), c.accepted) << c.what;

    // A list that ends before its declared length counts as far as it goes.
    Octets early = headerOf(fixed, {1, 0, 0xFF}, 5);
    early.insert(early.end(), {'p', 'q'});
    EXPECT_TRUE(accepts(early));
    EXPECT_EQ(flashFs_HandleValue(file), 21u);
}

TEST_F(OtapFile, ThePayloadIsCheckedInSteps) {
    Octets octets(300, 0x5A);
    const Octets header = headerOf({0, 0, 0, 0, 7, 0, 0, 0, 1, 26, 1, 2, 3, 4}, {}, 0);
    std::copy(header.begin(), header.end(), octets.begin());
    open(octets);
    OtapPayloadCrcState state{};
    unsigned steps = 1;
    while (otap_PayloadCrcStep(file, &state)) steps++;
    EXPECT_EQ(steps, 4u);
    EXPECT_EQ(state.phase, OTAP_CRC_COMPLETE);
    EXPECT_EQ(state.expected, 0x01020304u);
    EXPECT_EQ(state.crc, baseLib_Crc32Update(&octets[18], 282, 0));
    EXPECT_FALSE(otap_PayloadCrcStep(file, &state));

    state = {};
    open(manifest);
    while (otap_PayloadCrcStep(file, &state)) continue;
    EXPECT_EQ(state.crc, state.expected);
    state = {};
    open({1, 2, 3});
    EXPECT_FALSE(otap_PayloadCrcStep(file, &state));
    EXPECT_EQ(state.phase, OTAP_CRC_NOT_STARTED);
}

TEST_F(OtapFile, MutatedHeadersDoNoHarm) {
    std::mt19937 random(1);
    for (int i = 0; i < 300; i++) {
        Octets items(random() % 30);
        for (uint8_t& octet : items) octet = random() % 4 ? random() % 6 : 0xFF;
        Octets octets = headerOf(manifest, items, random() % 4 ? items.size() : random());
        octets.resize(octets.size() + random() % 10);
        octets[6 + random() % 4] ^= random() % 8 ? 0 : 1;
        if (OtapFileHeader* header = otap_ParseFileHeader(open(octets))) {
            Octets written(otap_FileHeaderSize(*header));
            otap_WriteFileHeader(*header, written);
            otap_FreeFileHeader(header);
        }
    }
}
