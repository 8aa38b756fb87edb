#include "pers/records/discoFile.h"

#include <gtest/gtest.h>

#include "cp/audio/voiceSlots.h"
#include "personality/pages.h"
#include "sim/sim.h"
#include "storage/config/paramEdit.h"
#include "storage/files/flashFs.h"
#include "storage/flash/flash.h"

namespace {

constexpr char PATH[] = "ru/disco";

// As a server reads it.
struct Reader {
    std::vector<uint8_t> bytes;
    size_t at;
    unsigned bitsLeft;

    uint32_t number(size_t size) {
        uint32_t value = 0;
        for (bitsLeft = 0; size > 0; size--) value = value << 8 | bytes.at(at++);
        return value;
    }
    uint32_t value(uint32_t width) {
        if (width > 1) return number(width <= 8 ? 1 : width <= 16 ? 2 : 4);
        if (bitsLeft == 0) {
            at++;
            bitsLeft = 8;
        }
        return bytes.at(at - 1) >> (8 - bitsLeft--) & 1;
    }
    std::string text() {
        std::string text;
        while (const uint32_t character = number(1)) text += static_cast<char>(character);
        return text;
    }
};

void writeFile() {
    bool isDone = false;
    discoFile_Write(
        PATH, [](uintptr_t done) { *reinterpret_cast<bool*>(done) = true; },
        reinterpret_cast<uintptr_t>(&isDone));
    for (int i = 0; i < 100 && !isDone; i++) sim_RunFor(100);
    ASSERT_TRUE(isDone);
}

void expectTable(Reader& file, const Personality& pages, const SchemaTable& table) {
    SCOPED_TRACE(table.name);
    ASSERT_EQ(file.number(1), table.number);
    const auto& records = pages.of(table);
    ASSERT_EQ(file.number(2), records.size());
    size_t field = 0;
    for (uint32_t groups = file.number(1); groups > 0; groups--) {
        const uint32_t width = file.number(1), countSize = file.number(1), count = file.number(2);
        for (uint32_t fields = file.number(1); fields > 0; fields--, field++) {
            for (const PersonalityRecord& record : records) {
                Elements elements(countSize != 0 ? file.number(countSize) : count, 0);
                for (uint32_t& element : elements) element = file.value(width);
                Elements wanted = record.fields.at(field);
                for (uint32_t& element : wanted) element &= ~0u >> (32 - width);
                ASSERT_EQ(elements, wanted) << "field " << field;
            }
        }
    }
    EXPECT_EQ(field, table.fields.size());
}

}  // namespace

TEST(DiscoFile, HoldsEveryValueOfBothDatabases) {
    const Personality pages = pages_Default();
    sim_MakeRadio(pages);
    sim_StartRadio();
    sim_RunFor(3000);
    writeFile();
    writeFile();  // over the one before
    FsFileRecord* handle;
    ASSERT_EQ(flashFs_Open(&handle, PATH), 0);
    Reader file{std::vector<uint8_t>(flashFs_Size(handle))};
    flashFs_Read(handle, 0, flashFs_Size(handle), file.bytes.data());

    EXPECT_EQ(file.number(1), 1u);
    EXPECT_EQ(file.number(2), va_GetSlotCount());
    for (const uint8_t database : {0, 3}) {
        const size_t length = file.number(2), end = file.at + length;
        EXPECT_EQ(file.number(2), 0x100u + database);
        EXPECT_EQ(file.text(), flash_BoardName());
        file.number(4);
        EXPECT_EQ(file.text(), "NULLDATE");
        EXPECT_EQ(file.number(2), 1u);
        for (const uint8_t header : {database, uint8_t{1}}) {
            char identity[64];
            paramDb_ExpectedIdentity(header, sizeof identity, identity);
            EXPECT_EQ(file.text(), identity);
            EXPECT_EQ(file.number(2), paramDb_SchemaId(header));
            file.number(file.number(1));
        }
        for (const SchemaTable& table : pages.schema->tables) {
            if (table.database != database || table.number < 3) continue;
            ASSERT_NO_FATAL_FAILURE(expectTable(file, pages, table));
        }
        ASSERT_EQ(file.at, end);
    }
    EXPECT_EQ(file.at, file.bytes.size());
}

TEST(DiscoFile, WithoutRoomThereIsNone) {
    sim_MakeRadio();
    sim_StartRadio();
    sim_RunFor(3000);
    static FsStatus status;
    static FsFileRecord* ballast;
    FsRequest request{.done =
                          [](FsStatus result, FsFileRecord* created, FsRequest*) {
                              status = result;
                              if (created != nullptr) ballast = created;
                          },
                      .name = "ru/ballast"};
    flashFs_RequestAllocate(&request);
    sim_RunFor(100);
    request.file = ballast;
    for (request.length = 1 << 20; request.length >= 512;) {
        request.offset = flashFs_Size(ballast);
        flashFs_RequestCode1(&request);
        sim_RunFor(20'000);
        if (status != FS_DONE) request.length /= 2;
    }
    writeFile();
    EXPECT_FALSE(flashFs_Exists(PATH));
}
