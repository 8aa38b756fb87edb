#include "storage/files/smlog.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "hal/serial/serialInterrupt.h"
#include "hal/serial/smlogPort.h"
#include "hal/serial/uart.h"
#include "personality/pages.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osClock.h"
#include "settings/links.h"
#include "sim/sim.h"
#include "sim/testing/powerCut.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"
#include "storage/files/flashFs.h"
#include "storage/files/smlogRecords.h"
#include "storage/flash/clientRegion.h"
#include "storage/flash/flash.h"

namespace {

constexpr const char* FILE_NAME = "SMLOG/1/DIAGNOSTICS-2";
constexpr uint32_t RECORD_SIZE = 20;
constexpr uint32_t RECORDS_IN_FILE = 2022;

// With the settings that are on flash.
void start() {
    flash_Init();
    clientRegion_InitDefault(false);
    sim_StartTask(TASK_ID_DATABASE);
    persStore_EndWrite();
    paramDb_Init(false);
    sim_StartTask(TASK_ID_PERS, nullptr);
    sim_StartTask(TASK_ID_FILESYSTEM);
    flashFs_FormatIfNeeded();
    smlog_Start();
}

void startNew(const Personality& radio = pages_Default()) {
    sim_StartDatabases(radio);
    sim_StartTask(TASK_ID_FILESYSTEM);
    sim_StartTask(TASK_ID_PERS, nullptr);
    flashFs_FormatIfNeeded();
    persStore_Load(false);
    smlog_Start();
}

void write(uint32_t number) {
    SmlogRecord* record = smlog_AcquireRecord(SMLOG_DIAGNOSTICS);
    ASSERT_TRUE(record);
    const Be32 stored = number;
    memcpy(smlog_Payload(record), &stored, sizeof stored);
    smlog_SubmitRecord(record);
}

std::string readFile() {
    FsFileRecord* file;
    if (flashFs_Open(&file, FILE_NAME) != 0) return {};
    std::string bytes(flashFs_Size(file), 0);
    flashFs_Read(file, 0, static_cast<uint32_t>(bytes.size()), bytes.data());
    flashFs_FreeHandleBuffer(&file);
    return bytes;
}

// What a reader of the file finds, the oldest first: a circle begins behind its end, where a record
// is erased or of another pass than the first one.
std::vector<uint32_t> numbers() {
    const std::string bytes = readFile();
    const uint32_t records = static_cast<uint32_t>(bytes.size()) / RECORD_SIZE;
    std::vector<uint32_t> found[2];
    bool behindTheEnd = false;
    for (uint32_t i = 0; i < records; i++) {
        const uint8_t flags = bytes[i * RECORD_SIZE];
        if (flags & 0x80 || (flags ^ bytes[0]) & 0x20) behindTheEnd = true;
        if (flags & 0x80) continue;
        Be32 number;
        memcpy(&number, &bytes[i * RECORD_SIZE + 7], sizeof number);
        found[!behindTheEnd].push_back(number);
    }
    found[0].insert(found[0].end(), found[1].begin(), found[1].end());
    return found[0];
}

void expectAllUpTo(uint32_t last) {
    const std::vector<uint32_t> found = numbers();
    ASSERT_GE(found.size(), std::min(last, RECORDS_IN_FILE - 1));
    for (size_t i = 0; i < found.size(); i++) {
        ASSERT_EQ(found[i], last - (found.size() - 1 - i)) << "record " << i;
    }
}

// One word of each flash block that is written, another one in each.
bool isOneOfMany(const FlashStep& step) {
    return reinterpret_cast<uintptr_t>(step.place) / 2 % 31 == 0;
}

}  // namespace

TEST(Smlog, GoesOnWhereItStoppedInEveryPartOfTheCircle) {
    startNew();
    uint32_t last = 0;
    for (uint32_t pass = 0; pass < 3; pass++) {
        for (const uint32_t inPass : {0u, 1u, 2u, 700u, RECORDS_IN_FILE - 2, RECORDS_IN_FILE - 1}) {
            SCOPED_TRACE(pass * 10000 + inPass);
            while (last < pass * RECORDS_IN_FILE + inPass) write(++last);
            smlog_Stop();
            smlog_Start();
            write(++last);
            expectAllUpTo(last);
        }
    }
}

TEST(Smlog, APowerCutCostsAtMostTheLastRecord) {
    constexpr uint32_t BEFORE = 2 * RECORDS_IN_FILE - 2;
    sim_CutPowerEverywhere(
        [] {
            startNew();
            for (uint32_t i = 1; i <= BEFORE; i++) write(i);
            sim_RunFor(5000);
            sim_Note(BEFORE);
        },
        [] {
            start();
            for (uint32_t i = BEFORE + 1; i <= BEFORE + 4; i++) {
                write(i);
                sim_Note(i);
            }
        },
        [] {
            start();
            const uint32_t last = numbers().back();
            EXPECT_GE(last, sim_Noted());
            write(last + 1);
            expectAllUpTo(last + 1);
        },
        {.chosen = isOneOfMany});
}

TEST(Smlog, CountsWhatFindsNoBuffer) {
    startNew();
    SmlogRecord* records[5];
    for (SmlogRecord*& record : records)
        ASSERT_TRUE(record = smlog_AcquireRecord(SMLOG_DIAGNOSTICS));
    EXPECT_FALSE(smlog_AcquireRecord(SMLOG_DIAGNOSTICS));
    EXPECT_FALSE(smlog_AcquireRecord(SMLOG_DIAGNOSTICS));
    EXPECT_FALSE(smlog_AcquireRecord(SMLOG_TEST));  // nobody has switched it on
    for (SmlogRecord* record : records) smlog_SubmitRecord(record);
    const std::string bytes = readFile();
    ASSERT_EQ(bytes.size(), 6 * RECORD_SIZE + 1);
    const std::string loss = bytes.substr(RECORD_SIZE);
    EXPECT_EQ(loss[0], 0x0F);
    EXPECT_EQ(loss.substr(7, 13), std::string("\0\0\2\0\0\0\0\0\0\0\0\0\0", 13));
}

TEST(Smlog, TellsANewRadioOnceThatItCanWrite) {
    static std::string heard;
    const auto listener = [](bool ready) { heard += ready ? "ready " : "off "; };
    smlog_SetReadyListener(listener);  // there are no files yet, and no settings
    startNew();
    EXPECT_EQ(heard, "ready ");
    smlog_DisableLogging();
    smlog_SetReadyListener(listener);
    EXPECT_EQ(heard, "ready off ");
}

TEST(Smlog, BeginsAgainWhenSomebodyRemovesTheFile) {
    startNew();
    write(1);
    static FsRequest removal{.done = [](FsStatus, FsFileRecord*, FsRequest*) {}, .name = FILE_NAME};
    flashFs_RequestDelete(&removal);
    write(2);  // finds no file
    write(3);
    const std::string bytes = readFile();
    ASSERT_EQ(bytes.size(), 2 * RECORD_SIZE + 1);
}

TEST(Smlog, TellsWhereSomethingHappened) {
    static SmlogFix fix;
    static bool isKnown;
    const struct {
        bool isKnown;
        SmlogFix::Angle latitude, longitude;
        uint32_t age;
        uint8_t position[8];
    } cases[] = {
        {false, {}, {}, 0, {0x80, 0, 0, 0xFF, 0xFF, 0xFF, 0, 0}},
        {true, {90}, {180}, 65'534, {0x7F, 0xFF, 0xFF, 0x80, 0, 0, 0xFF, 0xFE}},
        {true, {90, 0, 0, true}, {180, 0, 0, true}, 70'000, {0x80, 0, 1, 0x80, 0, 0, 0xFF, 0xFF}},
        {true, {52, 30, 5000}, {90}, 1, {0x4A, 0xAD, 0xB3, 0x40, 0, 0, 0, 1}},
    };
    startNew();
    smlog_SetFixReader([](SmlogFix* out) { return *out = fix, isKnown; });
    for (uint32_t i = 0; const auto& expected : cases) {
        SCOPED_TRACE(i);
        isKnown = expected.isKnown;
        fix = {expected.latitude, expected.longitude,
               osClock_Milliseconds() - expected.age * 1000ull};
        smlog_WriteDiagnostics(DIAGNOSTICS_LOCKED);
        const std::string record = readFile().substr(RECORD_SIZE * i++, RECORD_SIZE);
        EXPECT_EQ(memcmp(&record[11], expected.position, sizeof expected.position), 0);
        EXPECT_EQ(record[19], DIAGNOSTICS_LOCKED);
    }
}

TEST(Smlog, LeavesByAPortWhenTheSettingsSaySo) {
    Personality radio = pages_Default();
    radio.set(ports_recordsTo, 0, 0, PORTS_RECORDS_TO_PORT);
    SimTerminal terminal(1);
    hal_InstallSerialInterrupts();
    hal_InitUartPorts();
    sim_StartTask(TASK_ID_SISCM_LOW_LATENCY, nullptr);
    periph_InitChannels();
    startNew(radio);
    smlog_SetClock([](tm* calendar, bool* automatic) {
        *automatic = true;
        *calendar = {
            .tm_sec = 58, .tm_min = 59, .tm_hour = 23, .tm_mday = 31, .tm_mon = 11, .tm_year = 126};
        return true;
    });
    periph_PostToLowLatency(1, SERIAL_OWNER_EVENT_RECORDS, &smlogPort_ChannelOps);
    sim_RunFor(100);
    smlog_WriteKeyPress(31, 5);
    sim_RunFor(100);
    const std::string frame = terminal.written;
    ASSERT_EQ(frame.size(), 2 + 20 + 21);
    EXPECT_EQ(frame.substr(0, 22), std::string("\0\x29", 2) + "SMLOG/1/KEY_PRESS-1/");
    EXPECT_EQ(frame.substr(22, 7), "\x1F\x41\xAC\xFD\xFB\xE8" + std::string(1, 0));
    EXPECT_EQ(frame.substr(41), std::string("\x18\0", 2));
    EXPECT_FALSE(flashFs_Exists("SMLOG/1/KEY_PRESS-1"));
}
