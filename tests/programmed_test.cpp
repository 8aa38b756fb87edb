// A tool programs a radio that was used for years, and the supply fails at any moment.
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "personality/pages.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "settings/dmrSystems.h"
#include "settings/screens.h"
#include "settings/zones.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/images.h"
#include "sim/testing/powerCut.h"
#include "sim/testing/soak.h"
#include "sim/testing/technician.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"
#include "storage/files/lbm.h"
#include "storage/flash/clientRegion.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint16_t CONTACTS = 4000;
constexpr uint16_t CHOSEN_CHANNEL = 2;

// What the tool changes, besides a mark that tells old from new.
struct Session {
    bool isOfScreens;
    bool isRebuilt;  // the database is made anew
    bool isLarge;
    bool movesChannel;  // the one that the user has chosen
    bool bringsKey;

    explicit Session(uint32_t seed)
        : isOfScreens(seed % 4 == 0),
          isRebuilt(seed % 3 == 0),
          isLarge(seed & 2),
          movesChannel(seed % 5 == 3),
          bringsKey(seed & 8 || !movesChannel) {}
};

// --- A long life

void save(LbmFile file, uint32_t block) {
    static LbmVersion* version;
    static LbmRequest request;
    request = {.file = file,
               .callback = [](LbmRequest*, LbmStatus, LbmVersion* it) { version = it; }};
    version = nullptr;
    lbm_QueueRequest(&request);
    while (!version) sim_RunFor(1);
    const auto change = [](LbmStatus, LbmBlockBuffer* buffer, uintptr_t isOfFile) {
        uint8_t* data = lbm_BufferData(buffer);
        if (isOfFile) memset(data, 1, LBM_BLOCK_SIZE);
        lbm_ReleaseWriter(&buffer);
    };
    for (const uint32_t changed : {0u, block}) {
        lbm_WriteBlocks(version, changed, change, file == LBM_FILE_VOLUME);
    }
    lbm_Commit(version, nullptr, 0);
    blockCache_Release(&version);
}

void useForYears(uint32_t seed) {
    constexpr uint32_t MOST_SAVES = 20'000;
    constexpr uint32_t FILE_BLOCKS = 3000, STORE_BLOCKS = 110, SETTINGS_BLOCKS = 300;
    Personality radio = pages_Default();
    radio.set(listItem_name, CONTACTS, 0, 'O');
    radio.set(privacyKey_state, 0, 0, 1);
    sim_StartDatabases(radio);
    images_WriteDsp(stateFiles_Map(STATE_NOR));
    images_ArmKilledState(stateFiles_Map(STATE_NOR));
    persStore_Load(false);
    const std::vector<uint8_t> content(PERS_ITEM_BYTES, 1);
    for (const PersItemDescriptor& row : persItems_table) {
        if (row.size > 300 && (row.flags & PERS_ITEM_RESET)) {
            persStore_SaveItem(row.item, content.data(), row.size);
        }
    }
    sim_RunFor(5000);
    lbm_EnableErase();
    for (uint32_t block = 0; block < FILE_BLOCKS; block++) save(LBM_FILE_VOLUME, block);
    std::mt19937 chance(seed);
    for (uint32_t saves = chance() % MOST_SAVES; saves > 0; saves--) {
        const uint32_t kind = chance() % 100;
        if (kind < 70) {
            save(LBM_FILE_PERS_STORE, chance() % STORE_BLOCKS);
        } else if (kind < 95) {
            save(LBM_FILE_VOLUME, chance() % FILE_BLOCKS);
        } else {
            save(LBM_FILE_DATABASE_1, chance() % SETTINGS_BLOCKS);
        }
    }
}

// --- The session

struct Programmer : VoiceTool {
    void expect(const std::string& line) { EXPECT_EQ(ask(line), ">") << line; }

    void rename(uint16_t item, char letter) {
        EXPECT_EQ(write(listItem_name, listItem_name, item, {1, letter}), ">");
    }
    void giveKey(char number) {  // its five octets are its number
        EXPECT_EQ(write(privacyKey_state, privacyKey_key, 0,
                        std::string{2, number, 1, 5} + std::string(5, number)),
                  ">");
    }
};

// The radio has saved it.
void setContrast(uint8_t contrast) {
    static bool isSaved;
    isSaved = false;
    static PersCompletion completion;
    completion = {.saved = [](PersCompletion*, uintptr_t) { isSaved = true; }};
    ASSERT_TRUE(persStore_BeginWrite());
    persStore_WriteItem(PERS_ITEM_DISPLAY_CONTRAST, &contrast, sizeof contrast);
    persStore_EndWrite(&completion);
    for (int i = 0; i < 6000 && !isSaved; i++) sim_RunFor(10);
    EXPECT_TRUE(isSaved) << "what the user has changed";
}

enum Noted : uint32_t { STARTED = 1, PROGRAMMED, CHANGED };
enum : char { OLD_KEY = 7, NEW_KEY = 8 };

void program(const Session& session) {
    Programmer tool;
    tool.expect("b");
    tool.giveKey(OLD_KEY);
    tool.expect("e");
    const Be16 channel = CHOSEN_CHANNEL;
    persStore_SaveItem(PERS_ITEM_USER_CHANNEL, &channel, sizeof channel);
    setContrast(1);
    sim_Note(STARTED);

    tool.expect(session.isOfScreens ? "p02" : "p01");
    tool.expect("b");
    if (session.isRebuilt || session.isOfScreens) {
        tool.expect("iFF000000");
        tool.expect("cre00");
    }
    if (session.isOfScreens) {
        EXPECT_EQ(tool.write(uiText_text, uiText_text, 5, {1, 'N'}), ">");
    } else {
        tool.rename(CONTACTS, 'N');
        for (uint16_t item = CONTACTS - 5; session.isLarge && item > 100; item -= 5) {
            tool.rename(item, 'A');
        }
        if (session.movesChannel) {
            const uint32_t name = paramDb_ReadField(channelEntry_name, CHOSEN_CHANNEL);
            tool.rename(static_cast<uint16_t>(name), 'B');
        }
        if (session.bringsKey) tool.giveKey(NEW_KEY);
    }
    tool.expect("e");
    sim_Note(PROGRAMMED);
    setContrast(9);
    sim_Note(CHANGED);
    sim_RunFor(10'000);
}

// --- The next start

void examine(const Session& session) {
    flash_Init();
    clientRegion_InitDefault(false);
    sim_StartTask(TASK_ID_DATABASE);
    persStore_EndWrite();
    sim_RunFor(1000);

    const bool isNew = session.isOfScreens ? paramDb_ElementCount(nullptr, uiText_text, 5) != 0
                                           : paramDb_ReadField(listItem_name, CONTACTS) == 'N';
    EXPECT_TRUE(isNew || sim_Noted() < PROGRAMMED);

    Be16 channel;
    persStore_ReadItem(PERS_ITEM_USER_CHANNEL, &channel, sizeof channel);
    EXPECT_EQ(channel == CHOSEN_CHANNEL, !isNew || !(session.isOfScreens || session.movesChannel));

    const char key = isNew && !session.isOfScreens && session.bringsKey ? NEW_KEY : OLD_KEY;
    uint8_t keys[1200];
    persStore_ReadItem(PERS_ITEM_DMR_KEYS, keys, sizeof keys);
    EXPECT_EQ(paramDb_ReadField(privacyKey_state, 0), 1u);
    EXPECT_EQ(paramDb_ReadField(privacyKey_keyId, 0), static_cast<uint32_t>(key));
    EXPECT_TRUE(memmem(keys, sizeof keys, std::string(5, key).data(), 5)) << "key " << int{key};

    uint8_t contrast = 0;
    persStore_ReadItem(PERS_ITEM_DISPLAY_CONTRAST, &contrast, sizeof contrast);
    EXPECT_TRUE(contrast == 9 || sim_Noted() < CHANGED) << int{contrast};
    setContrast(5);
}

// The heads of the store's slots decide what counts.
bool isInSession(const FlashStep&) { return sim_Noted() >= STARTED; }
bool isInHead(const FlashStep& step) {
    constexpr uint32_t ERASE_BLOCK_SIZE = 0x10000, SLOT_SIZE = 4 + LBM_BLOCK_SIZE;
    const uint32_t offset = (step.place - stateFiles_Map(STATE_NOR)) % ERASE_BLOCK_SIZE;
    return isInSession(step) && (offset < 4 || (offset - 4) % SLOT_SIZE < 4);
}

}  // namespace

TEST(ProgrammedRadio, APowerCutLeavesAllAsItWasOrAllNew) {
    sim_PlaySeeds(3, [](uint32_t seed) {
        const Session session(seed);
        sim_CutPowerEverywhere(
            [seed] { useForYears(seed); }, [&session] { program(session); },
            [&session] { examine(session); },
            {.chosen = seed & 1 ? isInHead : isInSession, .most = 30, .seed = seed});
    });
}

TEST(ProgrammedRadio, APrivacyKeyThatAnotherOneHasReplacedIsNowhereInItsFlash) {
    const auto make = [] {
        Personality radio = pages_Default();
        radio.set(privacyKey_state, 0, 0, 1);
        sim_StartDatabases(radio);
        images_WriteDsp(stateFiles_Map(STATE_NOR));
        images_ArmKilledState(stateFiles_Map(STATE_NOR));
    };
    const auto programTwice = [] {
        constexpr char FORMER = 0x5B, PRESENT = 0x6D;
        const auto isOnFlash = [](char number) {
            return memmem(stateFiles_Map(STATE_NOR), stateFiles_Size(STATE_NOR),
                          std::string(5, number).data(), 5) != nullptr;
        };
        Programmer tool;
        for (const char key : {FORMER, PRESENT}) {
            tool.expect("b");
            tool.giveKey(key);
            tool.expect("e");
            sim_RunFor(10'000);
            EXPECT_TRUE(isOnFlash(key));
        }
        EXPECT_FALSE(isOnFlash(FORMER));
    };
    ASSERT_EQ(sim_Boot(~0u, make), SIM_FINISHED);
    EXPECT_EQ(sim_Boot(~0u, programTwice), SIM_FINISHED);
}
