#include "sim/boot/factory.h"

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "personality/image.h"
#include "platform/BaseLibrary/checksum.h"
#include "sim/board/norFlash.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/images.h"
#include "sim/sim.h"
#include "storage/config/paramEdit.h"
#include "storage/files/flashFs.h"
#include "storage/files/fsVolume.h"
#include "storage/files/lbm.h"
#include "storage/flash/factoryBlock.h"
#include "storage/flash/flash.h"

namespace {

constexpr char BOARD_NAME[] = "VRDB4_1B91";  // a radio body for 400 to 470 MHz
constexpr uint32_t IDENTITY_AT = 256;

constexpr char BOOT_LOADER_VERSION[] = "QBOOT0001_1.00.00.0000";
constexpr uint32_t BOOT_LOADER_VERSION_AT = 0x1100A;
constexpr char FIRMWARE_VERSION[] = "QRADIO001_1.00.00.0000";
constexpr ImageLayout firmware = {0x580000, 0, 256, 1024};
constexpr char LOGIC_VERSION[] = "QLOGIC001_1.00.00.0000";
constexpr ImageLayout logic = {0, 0x7FF00, 0, 0x7FF00};
constexpr uint32_t LOGIC_BANKS[] = {0, 0x80000};

constinit struct {
    const DatabaseImages* databases;
    uint8_t* chip;  // shared with the process that fills it
} self{};

// --- What machines of the factory write

void writeIdentity(uint8_t* nor, uint32_t serial) {
    norFlash_SetUniqueId(serial);  // radios draw their random numbers from it
    FactoryBlockHead head{};
    memcpy(head.marker, FACTORY_BLOCK_MARKER, sizeof head.marker);
    memcpy(head.boardName, BOARD_NAME, sizeof BOARD_NAME);
    memcpy(nor + IDENTITY_AT, &head, sizeof head);

    uint32_t key[4];
    uint32_t id[2] = {serial, serial};
    persStore_FactoryKey(serial, key);
    baseLib_TeaEncrypt(id, key);
    const Be32 low = serial;
    FactoryRecord record{.length = sizeof record / 2,
                         .substituteId = serial,
                         .value = serial,
                         .enciphered = {id[0], id[1]},
                         .id6 = {2, 0, low.bytes[0], low.bytes[1], low.bytes[2], low.bytes[3]}};
    char text[sizeof record.idText + 1];
    snprintf(text, sizeof text, "%08u", serial % 100'000'000);
    memcpy(record.idText, text, sizeof record.idText);
    memcpy(nor + persStore_FactoryRecordOffset(IDENTITY_AT, BOARD_NAME), &record, sizeof record);
}

void writePrograms(uint8_t* nor, uint8_t* spi) {
    memcpy(nor + BOOT_LOADER_VERSION_AT, BOOT_LOADER_VERSION, sizeof BOOT_LOADER_VERSION);
    images_WriteDsp(nor);
    images_ArmKilledState(nor);
    images_Seal(spi + firmware.address, firmware, FIRMWARE_VERSION);
    for (const uint32_t bank : LOGIC_BANKS) images_Seal(spi + bank, logic, LOGIC_VERSION);
}

// --- What the radio's own storage writes. Its task is more urgent than this thread: whatever it is
// asked for is done when the call returns.

void storeDatabase(uint8_t file, const std::vector<uint8_t>& image) {
    static LbmVersion* version;
    static LbmRequest request;
    request = {.file = file,
               .callback = [](LbmRequest*, LbmStatus, LbmVersion* granted) { version = granted; }};
    lbm_QueueRequest(&request);
    lbm_ClearAllBlocks(version);
    for (size_t at = 0; at < image.size(); at += LBM_BLOCK_SIZE) {
        auto write = [](LbmStatus, LbmBlockBuffer* buffer, uintptr_t bytes) {
            memcpy(lbm_BufferData(buffer), reinterpret_cast<const void*>(bytes), LBM_BLOCK_SIZE);
            lbm_ReleaseWriter(&buffer);
        };
        lbm_WriteBlocks(version, static_cast<uint32_t>(at / LBM_BLOCK_SIZE), write,
                        reinterpret_cast<uintptr_t>(&image[at]));
    }
    lbm_Commit(version, nullptr, 0);
    blockCache_Release(&version);
}

void waitForFlash() {
    static bool written;
    written = false;
    lbm_Sync([] { written = true; });
    while (!written) sim_RunFor(10);
}

void fillChip() {
    factory_Store(*self.databases);
    sim_StartTask(TASK_ID_FILESYSTEM, nullptr);
    flashFs_Mount(false);
    flashFs_FormatIfNeeded();
    waitForFlash();
    memcpy(self.chip, stateFiles_Map(STATE_NOR), stateFiles_Size(STATE_NOR));
    _exit(0);
}

void lookForDatabases() {
    flash_Init();
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    lbm_Start([] {});
    paramDb_Init(false);
    if (paramDb_AllLoaded()) _exit(FACTORY_DATABASES_FIT);
    for (uint8_t database = 0; database < PARAM_DATABASES; database++) {
        if (!paramDb_OpenDatabase(database, false)) _exit(FACTORY_DATABASES_MISSING);
    }
    _exit(FACTORY_DATABASES_OF_OTHER_VERSION);
}

// In a process of its own, whose changes are lost. Gives its status; not 0: it failed.
int runApart(void (*body)()) {
    fflush(nullptr);
    const pid_t radio = fork();
    if (radio == 0) {
        stateFiles_Detach();
        sim_Begin(body);
    }
    int status;
    const bool ended = radio > 0 && waitpid(radio, &status, 0) == radio && WIFEXITED(status);
    return ended ? WEXITSTATUS(status) : FACTORY_DATABASES_MISSING;
}

}  // namespace

DatabaseImages factory_MakeDatabases(const Personality& radio) {
    DatabaseImages images;
    Complaints complaints;
    for (uint8_t i = 0; i < images.size(); i++) images[i] = image_Pack(radio, i, complaints);
    if (complaints.empty()) return images;
    fprintf(stderr, "%s\n", complaints[0].c_str());
    abort();
}

// The factory's own mark is its last step, so a chip that was filled in part counts as new.
bool factory_IsNewChip() {
    const uint8_t* mark = stateFiles_Map(STATE_NOR) + IDENTITY_AT;
    return memcmp(mark, FACTORY_BLOCK_MARKER, sizeof FactoryBlockHead::marker) != 0;
}

bool factory_Fill(uint32_t serial, const DatabaseImages& databases) {
    for (const StateFile chip : {STATE_NOR, STATE_NOR_OTP, STATE_SPI}) {
        memset(stateFiles_Map(chip), 0xFF, stateFiles_Size(chip));
    }
    const uint32_t size = stateFiles_Size(STATE_NOR);
    void* shared = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED) return false;
    self = {&databases, static_cast<uint8_t*>(shared)};
    const bool done = runApart(fillChip) == 0;
    if (done) {
        writePrograms(self.chip, stateFiles_Map(STATE_SPI));
        writeIdentity(self.chip, serial);
        uint8_t* nor = stateFiles_Map(STATE_NOR);
        constexpr uint32_t markEnd = IDENTITY_AT + sizeof FactoryBlockHead::marker;
        memcpy(nor, self.chip, IDENTITY_AT);
        memcpy(nor + markEnd, self.chip + markEnd, size - markEnd);
        std::atomic_signal_fence(std::memory_order_seq_cst);
        memcpy(nor + IDENTITY_AT, FACTORY_BLOCK_MARKER, sizeof FactoryBlockHead::marker);
    }
    munmap(shared, size);
    return done;
}

void factory_Finish(uint32_t serial) {
    writePrograms(stateFiles_Map(STATE_NOR), stateFiles_Map(STATE_SPI));
    writeIdentity(stateFiles_Map(STATE_NOR), serial);
}

FactoryDatabases factory_FindDatabases() {
    return static_cast<FactoryDatabases>(runApart(lookForDatabases));
}

void factory_Store(const DatabaseImages& databases) {
    flash_Init();
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    lbm_Start([] {});
    for (uint8_t i = 0; i < databases.size(); i++) {
        if (!databases[i].empty()) storeDatabase(i, databases[i]);
    }
    waitForFlash();
}
