// Updates over the air, from the server's first datagram through the radio's restarts.
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstring>
#include <random>
#include <set>

#include "cp/scan/scanList.h"
#include "cp/task/stunKill.h"
#include "otap/transfer/otapBearers.h"
#include "otap/transfer/otapBroadcast.h"
#include "otap/transfer/otapDatagram.h"
#include "otap/transfer/otapLog.h"
#include "otap/update/otapActivation.h"
#include "pers/core/modes.h"
#include "pers/core/testEntry.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/records/inboxStore.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "service/testmode/console.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/directory.h"
#include "settings/dmrChannels.h"
#include "settings/dmrSystems.h"
#include "settings/ports.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/unit.h"
#include "settings/zones.h"
#include "sim/board/norFlash.h"
#include "sim/board/panel.h"
#include "sim/board/stateFiles.h"
#include "sim/cpu/clock.h"
#include "sim/cpu/runEnd.h"
#include "sim/sim.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/newSettings.h"
#include "sim/testing/powerCut.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simController.h"
#include "sim/testing/simUpdates.h"
#include "sim/testing/soak.h"
#include "sim/testing/technician.h"
#include "storage/config/paramEdit.h"
#include "storage/config/paramLinks.h"
#include "storage/config/persStore.h"
#include "tools/update/settingsPatch.h"
#include "ui/engine/uiState.h"

namespace {

constexpr uint32_t NEW_HZ = 441'000'000;
constexpr char OLD_VERSION[] = "1.00.00.0000", NEW_VERSION[] = "1.01.00.0000";
constexpr char OLD[] = "1.00.00.0000 440100000", NEW[] = "1.01.00.0000 441000000";
constexpr char NEW_SETTINGS[] = "1.00.00.0000 441000000";
constexpr unsigned PATIENCE_MS = 120'000;
constexpr uint32_t MANIFEST = 0x100;

SimPayload newFrequency() {
    Personality after = simUpdates_Pages();
    after.set(channel_receiveHz, 1, 0, NEW_HZ);
    return simUpdates_Settings(simUpdates_Pages(), after);
}
SimPayload refusedSettings() { return {OTAP_FILE_DATABASE_PATCH, std::string("\0\x91\x07\r", 4)}; }
std::string noise(size_t size) {
    std::minstd_rand chance(static_cast<unsigned>(size));
    std::string bytes;
    while (bytes.size() < size) bytes += static_cast<char>(chance() >> 8);
    return bytes;
}
SimPayload newFirmware(size_t size = 2000) {
    return simUpdates_Firmware(updateFiles_Image(NEW_VERSION, noise(size)));
}

SimPayload installable(OtapImageKind kind, OtapRegion region, const std::string& data) {
    return {OTAP_FILE_INSTALLABLE, updateFiles_Installable(kind, region, data)};
}

std::string whatRuns() {
    return std::string(baseLib_VersionNumberText()) + " " +
           std::to_string(paramDb_ReadField(channel_receiveHz, 1));
}

// --- The radio's starts. What outlasts them in the test is shared.

struct Shared {
    char said[200];
    unsigned cutsIn[2];  // so many flash operations; 0: no cut follows
    unsigned offInMs;    // its user switches it off, and on again; 0: he doesn't
    unsigned hands;      // seed of what else he does; 0: nothing
    unsigned operations;
    unsigned pressesInMs, holdsForMs;  // the orange key, also over a restart
};
Shared* shared;
const char* failingImage;
unsigned oneIn;
bool stopsInstead;          // in place of each power cut the radio stops by itself
bool isWorn;                // the room for a new DSP image
const char* heldAtRestart;  // a button that is down when the radio first restarts, and not later

// Every write of a status word or of the boot attempts counts, and every erase. The stores keep
// their promise wherever the power fails, so a sample of their words does.
void cutWhenDue(const FlashStep& step) {
    const uint8_t* nor = stateFiles_Map(STATE_NOR);
    const bool isOfStore = step.place >= nor && step.place < nor + 0x360000;
    if (step.kind == FLASH_STEP_NOTE || (isOfStore && ++shared->operations % oneIn != 0)) return;
    // Before the operation, and in the middle of it.
    for (const FlashTear tear : {FLASH_TEAR_UNTOUCHED, FLASH_TEAR_MIXED}) {
        if ((isOfStore && tear == FLASH_TEAR_UNTOUCHED) || shared->cutsIn[0] == 0 ||
            --shared->cutsIn[0] != 0)
            continue;
        shared->cutsIn[0] = std::exchange(shared->cutsIn[1], 0);
        if (stopsInstead) sysErr_FatalStop();
        flashCells_Tear(step, tear, shared->operations);
        runEnd_Leave(RUN_END_POWER_CUT);
    }
}

bool isOfNewDspImage(const FlashStep& step) {
    return step.place >= stateFiles_Map(STATE_NOR) + 0x3B0000;
}

void switchOffWhenDue() {
    constexpr unsigned BREAK_MS = 8000;
    static SimEvent off{.run = [](SimEvent*) { panel_Do("ignition off"); }};
    static SimEvent on{.run = [](SimEvent*) { panel_Do("ignition on"); }};
    const unsigned ms = std::exchange(shared->offInMs, 0);
    if (ms == 0) return;
    simClock_At(&off, simClock_Now() + osClock_MsToRaw(ms));
    simClock_At(&on, simClock_Now() + osClock_MsToRaw(ms + BREAK_MS));
}

void useIt() {
    constexpr unsigned DEEDS = 60, WITHIN_MS = 60'000;
    static const char* const deeds[] = {
        "key left",   "key right", "key up",       "key down",      "key 1",    "key 2",
        "key star",   "key hash",  "key right",    "talk on",       "talk off", "selector 2",
        "selector 1", "knob 30",   "accessory in", "accessory out", "key f1",   "key f2"};
    static SimEvent events[DEEDS];
    if (shared->hands == 0) return;
    static std::minstd_rand chance;
    chance.seed(shared->hands++);
    for (SimEvent& event : events) {
        event.run = [](SimEvent*) { panel_Do(deeds[chance() % std::size(deeds)]); };
        simClock_At(&event, simClock_Now() + osClock_MsToRaw(chance() % WITHIN_MS));
    }
}

void holdOrangeKey() {
    constexpr unsigned STEP_MS = 50;
    static SimEvent hand{.run = [](SimEvent*) { holdOrangeKey(); }};
    if (shared->holdsForMs == 0) return;
    simClock_At(&hand, simClock_Now() + osClock_MsToRaw(STEP_MS));
    unsigned& leftMs = shared->pressesInMs != 0 ? shared->pressesInMs : shared->holdsForMs;
    const bool isDown = &leftMs == &shared->holdsForMs;
    leftMs -= std::min(leftMs, STEP_MS);
    panel_Do(isDown && leftMs != 0 ? "key emergency down" : "key emergency up");
}

// Starts the radio until the server's work comes to its end in one of the starts.
std::string serve(const std::function<std::string(UpdateServer&)>& work,
                  const SimLinkManner& manner = {}) {
    SimEnd end = SIM_POWER_CUT;
    for (int starts = 0; starts < 16; starts++) {
        end = sim_Boot(~0u, [&] {
            if (oneIn != 0) flashCells_Watch(cutWhenDue);
            if (isWorn) norFlash_FailWhen(isOfNewDspImage);
            if (starts == 1 && heldAtRestart != nullptr) panel_Do(heldAtRestart);
            holdOrangeKey();
            if (end != SIM_POWER_CUT && failingImage == nullptr) {
                sim_RestartRadio();
            } else {
                sim_StartRadio(0, failingImage);
            }
            switchOffWhenDue();
            useIt();
            UpdateServer server = simUpdates_Connect(manner);
            snprintf(shared->said, sizeof shared->said, "%s", work(server).c_str());
        });
        if (end == SIM_FINISHED) return shared->said;
        if (end != SIM_RESTARTED && end != SIM_POWER_CUT && !(end == SIM_STOPPED && stopsInstead)) {
            ADD_FAILURE() << "the radio has stopped, or one of its checks has failed";
            return "";
        }
    }
    return "the radio restarts for ever";
}

std::string inService(UpdateServer& server) {
    UpdateStatus status;
    const std::string complaint = server_Status(server, &status);
    return complaint.empty() && sysman_IsNormalOperation() ? whatRuns() : "not in service";
}

std::string send(const SimUpdate& update, const SimLinkManner& manner = {}) {
    return serve(
        [&](UpdateServer& server) {
            const std::string complaint = simUpdates_Send(server, update);
            sim_RunFor(40'000);  // in which it is prepared
            return complaint;
        },
        manner);
}

// Gives the complaint, if any, and what runs afterwards.
std::string activate(uint32_t manifest = MANIFEST) {
    return serve([=](UpdateServer& server) {
        const std::string complaint = server_Activate(server, manifest, OTAP_AT_ONCE, PATIENCE_MS);
        return (complaint.empty() ? "" : complaint + ": ") + inService(server);
    });
}
std::string rollBack(uint32_t manifest = MANIFEST) {
    return serve([=](UpdateServer& server) {
        const std::string complaint = server_RollBack(server, manifest, PATIENCE_MS);
        return (complaint.empty() ? "" : complaint + ": ") + inService(server);
    });
}
std::string failure(OtapResult result, bool ofRollback = false) {
    return server_ResultInWords(result, ofRollback) + ": " + OLD;
}

void onConsole(const std::string& line) {
    TestCommandBlock command;
    ASSERT_EQ(cmdText_ParseCommandLine(line.c_str(), &command), LINE_IS_COMMAND);
    sysman_ExecuteTestCommand(command);
}

// Something else has nearly all the room of the store, for a while.
constexpr char LARGE[] = "ru/large";
void fillStore() {
    FsFileRecord* file;
    ASSERT_EQ(otap_CreateFile(&file, LARGE), FS_DONE);
    EXPECT_EQ(otap_WriteFileSync(file, nullptr, 1'200'000), FS_DONE);
    flashFs_FreeHandleBuffer(&file);
}

// Which of the radio's files a server or a technician could read it from; "": none.
std::string fileWith(const std::string& secret) {
    std::string found;
    otap_ForEachFile("", [&](const char* name) {
        FsFileRecord* file;
        ASSERT_EQ(flashFs_Open(&file, name), 0);
        std::string bytes(flashFs_Size(file), 0);
        flashFs_Read(file, 0, static_cast<uint32_t>(bytes.size()), bytes.data());
        flashFs_FreeHandleBuffer(&file);
        if (bytes.find(secret) != bytes.npos) found = name;
    });
    return found;
}

struct Chips {
    std::vector<uint8_t> nor = copyOf(STATE_NOR), spi = copyOf(STATE_SPI);

    static std::vector<uint8_t> copyOf(StateFile file) {
        return {stateFiles_Map(file), stateFiles_Map(file) + stateFiles_Size(file)};
    }
    void putBack() const {
        std::ranges::copy(nor, stateFiles_Map(STATE_NOR));
        std::ranges::copy(spi, stateFiles_Map(STATE_SPI));
    }
};

// CUT_ONE_IN=100 in the environment looks closer, for some minutes.
void cutPowerThroughout(std::string (*operation)(uint32_t), const std::string& expected) {
    const char* wanted = getenv("CUT_ONE_IN");
    oneIn = wanted ? static_cast<unsigned>(atoi(wanted)) : 40'009;
    const Chips before;
    for (unsigned cut = 1;; cut++) {
        before.putBack();
        *shared = {.cutsIn = {cut, cut % 4 == 0 ? cut / 4 % 7 + 1 : 0}};
        EXPECT_EQ(operation(MANIFEST), expected) << "cut " << cut;
        if (shared->cutsIn[0] != 0 && cut % 4 != 0) return;
    }
}

struct Update : testing::Test {
    Update() {
        shared = static_cast<Shared*>(mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE,
                                           MAP_SHARED | MAP_ANONYMOUS, -1, 0));
        simUpdates_MakeRadio(simUpdates_Pages());
    }
};

UpdateFile resealed(UpdateFile file, size_t changedByte) {
    OtapStoredHeader header;
    memcpy(&header, file.bytes.data(), sizeof header);
    const size_t payloadAt = sizeof header + header.itemsLength;
    file.bytes[payloadAt + changedByte] ^= 1;
    header.payloadCrc = baseLib_Crc32Update(&file.bytes[payloadAt], header.payloadLength, 0);
    header.crc = 0;
    memcpy(file.bytes.data(), &header, sizeof header);
    header.crc = baseLib_Crc16(file.bytes.data(), payloadAt);
    memcpy(file.bytes.data(), &header, sizeof header);
    return file;
}

}  // namespace

TEST_F(Update, SettingsAndSoftwareAreTakenAndTakenBack) {
    const SimUpdate update =
        simUpdates_Make(MANIFEST, {newFrequency(), newFirmware()}, OLD_VERSION);
    EXPECT_EQ(rollBack(), failure(OTAP_RESULT_OTHER_MANIFEST, true));
    EXPECT_EQ(activate(), failure(OTAP_RESULT_OTHER_MANIFEST));
    ASSERT_EQ(send(update), "");
    EXPECT_EQ(serve(inService), OLD);
    EXPECT_EQ(activate(), NEW);
    EXPECT_EQ(send(update), "the radio runs this update already");
    EXPECT_EQ(rollBack(), OLD);
    EXPECT_EQ(activate(), failure(OTAP_RESULT_ROLLED_BACK));
    ASSERT_EQ(send(update), "");
    EXPECT_EQ(activate(), NEW);
}

TEST_F(Update, ATechnicianAtTheTestConsoleTakesAndTakesBackWhatHasComeOverTheAir) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    const auto runsBehind = [](const char* line) {
        const SimEnd end = sim_Boot(~0u, [=] {
            Technician().ask(line);
            sim_RunFor(20'000);
        });
        EXPECT_EQ(end, SIM_RESTARTED) << line;
        return serve(inService);
    };
    EXPECT_EQ(runsBehind("594 activate 100"), NEW_SETTINGS);
    EXPECT_EQ(runsBehind("594 rollback 100"), OLD);
}

TEST_F(Update, RecordsComeAndEachRadioKeepsItsNumberAndItsStun) {
    Personality second = simUpdates_Pages(), after = simUpdates_Pages();
    second.set(dmrProfile_ownUnit, 0, 0, 2002);
    simUpdates_MakeRadio(second);
    after.set(ctcssTone_tone, 40, 0, 1000);
    after.set(channel_receiveHz, 1, 0, NEW_HZ);
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {simUpdates_Settings(simUpdates_Pages(), after)})),
              "");
    EXPECT_EQ(activate(), NEW_SETTINGS);
    serve([](UpdateServer&) {
        radioSvc_SetStunKillState(RADIO_STUNNED, STUNNED_ON_CHANNEL);
        sim_RunFor(5000);
        return "";
    });
    Personality last = after;
    last.set(channel_receiveHz, 1, 0, 440'100'000);
    ASSERT_EQ(send(simUpdates_Make(0x200, {simUpdates_Settings(after, last)})), "");
    EXPECT_EQ(activate(0x200), OLD);
    serve([](UpdateServer&) {
        EXPECT_EQ(paramDb_ReadField(ctcssTone_tone, 40), 1000u);
        EXPECT_EQ(paramDb_ReadField(dmrProfile_ownUnit), 2002u);
        EXPECT_TRUE(radioSvc_IsStunnedOrKilled());
        return "";
    });
}

TEST_F(Update, ChangesNoRecordOfARadioThatHasOthers) {
    Personality others = simUpdates_Pages();
    std::vector<PersonalityRecord>& channels = others.records.at(table_channel);
    channels.insert(channels.begin() + 1, channels[1]);  // all behind it have other numbers
    simUpdates_MakeRadio(others);
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    EXPECT_EQ(activate(), failure(OTAP_RESULT_FAILED));
}

TEST_F(Update, IsRefusedByARadioThatHasMissedTheOneBefore) {
    Personality january = simUpdates_Pages();
    january.set(header_personality, 0, "January");
    january.set(channel_receiveHz, 1, 0, NEW_HZ);
    Personality february = january;
    february.set(header_personality, 0, "February");
    february.set(channel_receiveHz, 2, 0, NEW_HZ);
    const SimUpdate updates[] = {
        simUpdates_Make(0x100, {simUpdates_Settings(simUpdates_Pages(), january)}),
        simUpdates_Make(0x200, {simUpdates_Settings(january, february)})};
    ASSERT_EQ(send(updates[1]), "");
    EXPECT_EQ(activate(0x200), failure(OTAP_RESULT_FAILED));
    for (const SimUpdate& update : updates) {
        ASSERT_EQ(send(update), "");
        EXPECT_EQ(activate(update.manifest()), NEW_SETTINGS);
    }
}

TEST_F(Update, APrivacyKeyComesAndIsTakenBackWithItsSettings) {
    const auto withKey = [](uint32_t number) {  // its five octets are its number
        Personality pages = simUpdates_Pages();
        pages.set(privacyKey_state, 0, 0, number == 0 ? 0 : 2);
        pages.set(privacyKey_keyId, 0, 0, number);
        pages.set(privacyKey_algorithm, 0, 0, 1);
        for (uint8_t i = 0; i < 5; i++) pages.set(privacyKey_key, 0, i, number);
        return pages;
    };
    const auto expectKey = [](uint8_t number) {
        serve([number](UpdateServer&) {
            uint8_t keys[1200];
            persStore_ReadItem(PERS_ITEM_DMR_KEYS, keys, sizeof keys);
            const std::string key(5, static_cast<char>(number == 0 ? 7 : number));
            EXPECT_EQ(paramDb_ReadField(privacyKey_state, 0), number == 0 ? 0u : 1u);
            EXPECT_EQ(paramDb_ReadField(privacyKey_keyId, 0), number);
            EXPECT_EQ(memmem(keys, sizeof keys, key.data(), key.size()) != nullptr, number != 0)
                << +number;
            for (const char any : {7, 8}) EXPECT_EQ(fileWith(std::string(5, any)), "");
            return "";
        });
    };
    const SimPayload other = simUpdates_Settings(withKey(7), withKey(8));
    simUpdates_MakeRadio(withKey(0));
    for (const uint32_t manifest : {0x80, 0x100}) {
        const SimPayload first = simUpdates_Settings(withKey(0), withKey(7));
        ASSERT_EQ(send(simUpdates_Make(manifest, {first})), "");
        EXPECT_EQ(activate(manifest), OLD);
        expectKey(7);
        if (manifest == 0x100) break;
        EXPECT_EQ(rollBack(manifest), OLD);
        expectKey(0);
    }
    ASSERT_EQ(send(simUpdates_Make(0x200, {other, refusedSettings()})), "");
    EXPECT_EQ(activate(0x200), failure(OTAP_RESULT_FAILED));
    expectKey(7);
    ASSERT_EQ(send(simUpdates_Make(0x300, {other})), "");
    EXPECT_EQ(activate(0x300), OLD);
    expectKey(8);
    EXPECT_EQ(rollBack(0x300), OLD);
    expectKey(7);
}

TEST_F(Update, ForOneRadioIsRefusedByTheOthers) {
    const Personality own = simUpdates_Pages();
    Personality others = own, renumbered = own, after = own;
    others.set(dmrProfile_ownUnit, 0, 0, 2002);
    others.set(unit_serial, 0, 0, 2002);
    renumbered.set(unit_serial, 0, 0, 2003);
    after.set(channel_receiveHz, 1, 0, NEW_HZ);
    const SimPayload settings{OTAP_FILE_DATABASE_PATCH, settingsPatch_Make(own, after, &others)};
    const SimUpdate update = simUpdates_Make(MANIFEST, {settings});
    for (const Personality& radio : {own, renumbered}) {
        simUpdates_MakeRadio(radio);
        ASSERT_EQ(send(update), "");
        EXPECT_EQ(activate(), NEW_SETTINGS);
    }
    simUpdates_MakeRadio(others);
    ASSERT_EQ(send(update), "");
    EXPECT_EQ(activate(), failure(OTAP_RESULT_FAILED));
}

TEST_F(Update, OnlyWhatTheOwnerHasSignedForThisRadioIsKept) {
    const SimUpdate good = simUpdates_Make(MANIFEST, {newFrequency()});
    const SimUpdate large =
        simUpdates_Make(0x200, {{OTAP_FILE_INSTALLABLE, std::string(1'275'000, 'x')}});
    const UpdateFile foreign =
        updateFiles_Signed(0x101, OTAP_FILE_DATABASE_PATCH, newFrequency().bytes, updateKey_Make());
    const std::string unsignedManifest(
        "\0\0\0\1\2\2\0\0\0\x08\x84\x91\x35\x38\0\0\xB0\xB9\0\0\1\0\0\1\3\0", 26);
    const char* const notSigned = "it is damaged, or isn't signed with the radio's key";
    const struct {
        const char* what;
        SimUpdate update;
        const char* complaint;
    } cases[] = {
        {"no signature", {{{0x102, unsignedManifest}}}, notSigned},
        {"a changed manifest", {{resealed(good.files[0], 3)}}, notSigned},
        {"another key", {{good.files[0], foreign}}, notSigned},
        {"a changed byte", {{good.files[0], resealed(good.files[1], 5)}}, notSigned},
        {"another number",
         {{good.files[0], {0x101, simUpdates_Make(0x300, {newFrequency()}).files[1].bytes}}},
         notSigned},
        {"not listed",
         {{good.files[0], large.files[1]}},
         "the radio ignores it: its manifest doesn't list it, or its user is still to decide"},
        {"too large", large, "the radio has no room for it"},
        {"another version", simUpdates_Make(0x400, {newFirmware()}, "0.99.00.0000"),
         "the update is for another board, or another version of the software"},
    };
    const auto tryAll = [&](UpdateServer& server) {
        for (const auto& row : cases) {
            EXPECT_EQ(simUpdates_Send(server, row.update), row.complaint) << row.what;
            EXPECT_NE(server_Activate(server, row.update.manifest(), OTAP_AT_ONCE, PATIENCE_MS), "")
                << row.what;
        }
        const auto onBlock = [](size_t, size_t) { ADD_FAILURE() << "it has no room for them"; };
        EXPECT_EQ(server_Send(server, large.files[0]), "");
        EXPECT_NE(server_Send(server, large.files[1], onBlock), "");
        return inService(server);
    };
    EXPECT_EQ(serve(tryAll), OLD);
    EXPECT_TRUE(send(good, {.serverAddress = 0xC0000202}).starts_with("the radio doesn't answer"));
    simUpdates_MakeRadio(pages_Default());
    EXPECT_EQ(send(good), notSigned);  // by a radio without a key
}

TEST_F(Update, ComesOverASlowLinkThatLosesPacketsAndGoesOnAfterACut) {
    const SimUpdate update = simUpdates_Make(MANIFEST, {newFirmware(12'000), newFrequency()});
    const SimLinkManner slow{.mostBytes = 200, .bitsPerSecond = 4800, .losesOneIn = 10};
    const auto sendHalf = [&](UpdateServer& server) {
        EXPECT_EQ(server_Send(server, update.files[0]), "");
        const bool isSecondTry = sim_Noted() != 0;
        return server_Send(server, update.files[1], [&](size_t done, size_t all) {
            EXPECT_TRUE(!isSecondTry || done >= all / 4);
            if (isSecondTry || done < all / 2) return;
            sim_Note(1);
            runEnd_Leave(RUN_END_POWER_CUT);
        });
    };
    EXPECT_EQ(serve(sendHalf, slow), "");
    ASSERT_EQ(send(update, slow), "");
    const auto fetch = [&](UpdateServer& server) {
        UpdateFile file{update.files[2].sufi}, none{7};
        std::string discovery;
        EXPECT_EQ(server_Fetch(server, &none), "the radio doesn't have it");
        EXPECT_EQ(server_Fetch(server, &file), "");
        EXPECT_EQ(file.bytes, update.files[2].bytes);
        EXPECT_EQ(server_Discovery(server, &discovery), "");
        EXPECT_NE(discovery.find("VRDB4"), std::string::npos);
        return "";
    };
    serve(fetch, {.mostBytes = 60, .bitsPerSecond = 4800, .losesOneIn = 3});
    EXPECT_EQ(activate(), NEW);
}

TEST_F(Update, GoesOnWhenItsLinkComesBack) {
    const SimUpdate update = simUpdates_Make(MANIFEST, {newFirmware(40'000)});
    const auto sendOverABreak = [&](UpdateServer& server) {
        size_t beforeBreak = 0;
        EXPECT_EQ(server_Send(server, update.files[0]), "");
        return server_Send(server, update.files[1], [&](size_t done, size_t all) {
            EXPECT_GE(done, beforeBreak);
            if (beforeBreak != 0 || done < all / 2) return;
            beforeBreak = done / 2;
            simUpdates_LoseLink(3000);
        });
    };
    EXPECT_EQ(serve(sendOverABreak), "");
}

TEST_F(Update, TheLinkOfTheLowestMetricAndThenTheFastestCarriesIt) {
    constexpr uint16_t USUAL = 1500, IP_AND_UDP = 28;  // each link is known by its longest packet
    const struct {
        const char* what;
        uint32_t id;
        OtapBearerInfo link;  // without a length: it ends
        uint16_t carries;
    } steps[] = {
        {"a slower one", 1, {.mostBytes = 300, .bitsPerSecond = 9600}, USUAL},
        {"a faster one", 2, {.mostBytes = 400, .bitsPerSecond = 460'800}, 400},
        {"a high metric", 3, {.mostBytes = 500, .bitsPerSecond = 1'000'000, .metric = 15}, 400},
        {"the one in use ends", 2, {}, USUAL},
    };
    const auto listen = [&](UpdateServer&) {
        for (const auto& step : steps) {
            sim_RunFor(100);
            if (step.link.mostBytes != 0) {
                otap_PostBearerUp(step.id, step.link);
            } else {
                otap_PostBearerDown(step.id);
            }
            sim_RunFor(100);
            EXPECT_EQ(otap_BearerMaxPayload() + IP_AND_UDP, step.carries) << step.what;
        }
        return "";
    };
    serve(listen);
}

TEST_F(Update, WaitsForItsUserItsBatteryAndHisEmergency) {
    Personality pages = simUpdates_Pages();
    pages.set(manDown_feature, 0, 0, MAN_DOWN_FEATURE_ON);
    pages.set(manDown_machines, 0, 0, MAN_DOWN_MACHINES_TILT);
    simUpdates_MakeRadio(pages);
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    const Chips sent;
    const std::string putOff = server_ResultInWords(OTAP_RESULT_PENDING, false);
    EXPECT_EQ(serve([](UpdateServer& server) {
                  return server_Activate(server, MANIFEST, OTAP_WHEN_USER_WANTS, 20'000);
              }),
              putOff);
    EXPECT_EQ(serve(inService), OLD);
    const auto agree = [](UpdateServer& server) {
        if (inService(server) == OLD) osMsg_Send(TASK_ID_FS_CLIENT, OtapOperation{});
        sim_RunFor(20'000);
        EXPECT_TRUE(simPanel_WaitFor("installed")) << simPanel_Text();
        return inService(server);
    };
    EXPECT_EQ(serve(agree), NEW_SETTINGS);

    const auto withFlatBattery = [](UpdateServer& server) {
        panel_Do("supply 6200");
        sim_RunFor(120'000);
        return server_Activate(server, MANIFEST, OTAP_AT_ONCE, 20'000);
    };
    const auto inEmergency = [](UpdateServer& server) {
        sim_RunFor(3000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        return server_Activate(server, MANIFEST, OTAP_AT_ONCE, 20'000);
    };
    const auto afterAFall = [](UpdateServer& server) {
        sim_RunFor(3000);
        panel_Do("tilt 0 0 256");
        sim_RunFor(12'000);  // it warns, and will call for help
        return server_Activate(server, MANIFEST, OTAP_AT_ONCE, 20'000);
    };
    for (const auto& hasTrouble : {+withFlatBattery, +inEmergency, +afterAFall}) {
        sent.putBack();
        EXPECT_EQ(serve(hasTrouble), putOff);
        EXPECT_EQ(serve(inService), NEW_SETTINGS);  // at its next start
    }
}

namespace {

// Its command comes while the radio is busy, and it begins once that is over.
void expectUpdateBehind(const std::function<void(UpdateServer& server)>& isBusy) {
    enum : unsigned { BEFORE, AMID, BEHIND };
    *shared = {.operations = BEFORE};
    const auto part = [&](UpdateServer& server) {
        if (shared->operations == BEFORE) {
            sim_RunFor(3000);
            shared->operations = AMID;
            isBusy(server);
            shared->operations = BEHIND;
        }
        sim_RunFor(30'000);
        return inService(server);
    };
    EXPECT_EQ(serve(part), NEW_SETTINGS);
    EXPECT_EQ(shared->operations, BEHIND);
}

}  // namespace

TEST_F(Update, BeginsBehindSpeechOrAnEmergency) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    const Chips sent;
    const struct {
        const char* name;
        void (*begin)();
        void (*end)();
    } rows[] = {
        {"talks", [] { panel_Do("talk on"); }, [] { panel_Do("talk off"); }},
        {"listens", [] { panel_Do("carrier 440.1 -70"); }, [] { panel_Do("carrier off"); }},
        {"calls for help",
         [] { pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START}); },
         [] { pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL}); }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        sent.putBack();
        expectUpdateBehind([&row](UpdateServer& server) {
            row.begin();
            sim_RunFor(1000);
            (void)server_Activate(server, MANIFEST, OTAP_AT_ONCE, 20'000);
            row.end();
        });
    }
}

TEST_F(Update, AlsoWaitsForTheEndOfSpeechBehindAnHourWithAFlatBattery) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    expectUpdateBehind([](UpdateServer& server) {
        panel_Do("supply 6200");
        sim_RunFor(120'000);
        (void)server_Activate(server, MANIFEST, OTAP_AT_ONCE, 20'000);
        sim_RunFor(3'600'000);
        panel_Do("carrier 440.1 -70");
        panel_Do("supply 7500");
        sim_RunFor(120'000);
        panel_Do("carrier off");
    });
}

// A carrier may stand for ever, so this waits no longer than 10 minutes for the end of others'
// speech.
TEST_F(Update, BeginsAmidALongConversationWhileItsUserListens) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    expectUpdateBehind([](UpdateServer& server) {
        panel_Do("talk on");
        (void)server_Activate(server, MANIFEST, OTAP_AT_ONCE, 2000);
        for (int overs = 0; overs < 90; overs++) {
            panel_Do("talk on");
            sim_RunFor(5000);
            panel_Do("talk off");
            sim_RunFor(2500);
        }
        panel_Do("carrier 440.1 -70");
    });
}

TEST_F(Update, WaitsForTheEndOfACallAlsoWhileNobodySpeaks) {
    constexpr struct {
        uint32_t channel;
        const char *command, *shown;
    } calls[] = {{5, "d012346-12345", "In call / 12346 / End"}, {1, "d1123", "In call / End"}};
    for (const auto& call : calls) {
        Personality pages = simUpdates_Pages(), after = pages;
        for (Personality* each : {&pages, &after}) each->set(powerUp_channel, 0, 0, call.channel);
        after.set(channel_receiveHz, 1, 0, NEW_HZ);
        simUpdates_MakeRadio(pages);
        ASSERT_EQ(send(simUpdates_Make(MANIFEST, {simUpdates_Settings(pages, after)})), "");
        expectUpdateBehind([&call](UpdateServer& server) {
            SimController().ask(call.command, 5000);
            (void)server_Activate(server, MANIFEST, OTAP_AT_ONCE, 15'000);
            EXPECT_EQ(simPanel_Text(), call.shown);
        });
    }
}

TEST_F(Update, WaitsUntilItIsKnownWhetherAMessageHasArrived) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    expectUpdateBehind([](UpdateServer& server) {
        SimController controller;
        controller.ask("s0500002009Hello", 2000);  // nobody has that number
        (void)server_Activate(server, MANIFEST, OTAP_AT_ONCE, 11'000);
        EXPECT_NE(controller.heard().find("p1D0"), std::string::npos);
    });
}

TEST_F(Update, BeginsBehindAnEmergencyThatOutlastsARestart) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    *shared = {};
    const auto restartsInEmergency = [](UpdateServer& server) {
        const unsigned start = ++shared->operations;
        if (start == 1) {
            sim_RunFor(3000);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
            (void)server_Activate(server, MANIFEST, OTAP_AT_ONCE, 20'000);
            panel_Do("ignition off 1000");
        }
        sim_RunFor(20'000);
        if (start == 2) {
            const std::string then = simPanel_Text() + " " + whatRuns();
            EXPECT_TRUE(then.starts_with("Emergency") && then.ends_with(OLD)) << then;
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
            sim_RunFor(20'000);
        }
        return inService(server);
    };
    EXPECT_EQ(serve(restartsInEmergency), NEW_SETTINGS);
}

TEST_F(Update, WhoCallsForHelpAmidItsRestartsIsHeardBehindThem) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    const Chips sent;
    for (const char* button : {"key emergency down", "line 33 1"}) {
        SCOPED_TRACE(button);
        sent.putBack();
        *shared = {};
        const auto callsForHelp = [button](UpdateServer& server) {
            if (shared->operations++ == 0)
                return server_Activate(server, MANIFEST, OTAP_AT_ONCE, PATIENCE_MS);
            if (!sysman_IsNormalOperation()) panel_Do(button);
            sim_RunFor(30'000);
            return simPanel_Text();
        };
        EXPECT_TRUE(serve(callsForHelp).starts_with("Emergency"));
        EXPECT_EQ(serve(inService), NEW_SETTINGS);
    }
}

TEST_F(Update, WhoPressesTheOrangeKeyAsItRestartsIsHeardBehindThat) {
    constexpr uint32_t LAST_MS = 2400, STEP_MS = 200;  // it goes down some 1.8 s after its start
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    const Chips sent;
    for (uint32_t beginMs = 300; beginMs <= LAST_MS; beginMs += STEP_MS) {
        sent.putBack();
        *shared = {.pressesInMs = beginMs, .holdsForMs = 1500};
        const auto callsForHelp = [](UpdateServer& server) {
            if (shared->operations++ == 0)
                return server_Activate(server, MANIFEST, OTAP_AT_ONCE, PATIENCE_MS);
            sim_RunFor(30'000);
            return simPanel_Text();
        };
        EXPECT_TRUE(serve(callsForHelp).starts_with("Emergency")) << beginMs;
    }
}

TEST_F(Update, WhoHoldsAnEmergencyButtonWhenItRestartsIsHeardBehindThat) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    const Chips sent;
    for (const char* button : {"key emergency down", "line 33 1"}) {
        SCOPED_TRACE(button);
        sent.putBack();
        *shared = {};
        heldAtRestart = button;
        const auto waits = [](UpdateServer& server) {
            if (shared->operations++ == 0)
                return server_Activate(server, MANIFEST, OTAP_AT_ONCE, PATIENCE_MS);
            sim_RunFor(30'000);
            return simPanel_Text();
        };
        EXPECT_TRUE(serve(waits).starts_with("Emergency"));
    }
}

TEST_F(Update, ItsUserInstallsItAndUndoesItFromTheMenu) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    const auto leaveItToHim = [](UpdateServer& server) {
        return server_Activate(server, MANIFEST, OTAP_WHEN_USER_WANTS, 20'000);
    };
    EXPECT_EQ(serve(leaveItToHim), server_ResultInWords(OTAP_RESULT_PENDING, false));
    const auto chooses = [](const char* row, const char* before, const char* result) {
        return serve([=](UpdateServer& server) {
            if (inService(server) == before) {
                EXPECT_TRUE(simPanel_WaitFor("  Menu", 20'000));
                EXPECT_TRUE(user_Chooses(std::string("Settings/Update/") + row).ends_with("Yes"));
                simPanel_Press("right");
            }
            EXPECT_TRUE(simPanel_WaitFor(result, 20'000)) << simPanel_Text();
            return inService(server);
        });
    };
    EXPECT_EQ(chooses("Install", OLD, "installed"), NEW_SETTINGS);
    EXPECT_EQ(chooses("Undo", NEW_SETTINGS, "undone"), OLD);

    ASSERT_EQ(send(simUpdates_Make(0x200, {newFrequency()})), "");
    EXPECT_EQ(activate(0x200), NEW_SETTINGS);
    const auto getsTheNext = [](UpdateServer& server) {
        sim_RunFor(5000);
        EXPECT_TRUE(uiState_ItemPermissions().mayRollBack);
        EXPECT_EQ(simUpdates_Send(server, simUpdates_Make(0x300, {newFrequency()})), "");
        sim_RunFor(5000);
        EXPECT_FALSE(uiState_ItemPermissions().mayRollBack) << "there is no room for that";
        server_Activate(server, 0x300, OTAP_ASK_USER, 500);
        EXPECT_TRUE(simPanel_WaitFor("Install it?")) << simPanel_Text();
        EXPECT_EQ(simUpdates_Send(server, simUpdates_Make(0x400, {newFrequency()})), "");
        sim_RunFor(1000);
        return simPanel_Text();
    };
    EXPECT_EQ(serve(getsTheNext), USER_HOME);
}

TEST_F(Update, ItsUserIsToldInEachSystem) {
    for (const SimSystem system : {SIM_DMR, SIM_MPT}) {
        Personality pages = simUpdates_Pages(), after = pages;
        for (Personality* each : {&pages, &after}) sim_PutIntoSystem(*each, system);
        after.set(channel_receiveHz, 1, 0, NEW_HZ);
        simUpdates_MakeRadio(pages);
        ASSERT_EQ(send(simUpdates_Make(MANIFEST, {simUpdates_Settings(pages, after)})), "");
        const auto install = [](UpdateServer& server) {
            if (whatRuns() == OLD) server_Activate(server, MANIFEST, OTAP_AT_ONCE, PATIENCE_MS);
            sim_RunFor(5000);
            return simPanel_Text();
        };
        EXPECT_EQ(serve(install), "The update is / installed / OK") << system;
    }
}

TEST_F(Update, APowerCutLeavesNothingOfWhatIsTakenBack) {
    const SimUpdate update = simUpdates_Make(MANIFEST, {newFrequency()});
    ASSERT_EQ(send(update), "");
    ASSERT_EQ(activate(), NEW_SETTINGS);
    ASSERT_EQ(rollBack(), OLD);
    const OtapPath paths[] = {otap_BackupPath(0), otap_BackupPath(1), otap_BackupPath(2),
                              otap_BackupPath(3), otap_TempDatPath(update.files[1].sufi)};
    // As if it had come before they were deleted.
    const auto cut = [&](UpdateServer& server) {
        if (sim_Noted() == 0) {
            sim_RunFor(5000);
            for (const OtapPath& path : paths) {
                FsFileRecord* file;
                EXPECT_EQ(otap_CreateFile(&file, path), FS_DONE);
                flashFs_FreeHandleBuffer(&file);
            }
            OtapActivationRecord record = otap_GetActivationRecord();
            record.endNoticeGiven = false;
            EXPECT_TRUE(otap_PutActivationRecord(record));
            sim_Note(1);
            runEnd_Leave(RUN_END_POWER_CUT);
        }
        std::string found = inService(server);
        for (const OtapPath& path : paths)
            found += flashFs_Exists(path) ? " " + std::string(path) : "";
        return found;
    };
    EXPECT_EQ(serve(cut), OLD);
    ASSERT_EQ(send(update), "");
    EXPECT_EQ(activate(), NEW_SETTINGS);
}

TEST_F(Update, APowerCutAsItIsSentOnceMoreDoesNotBarIt) {
    const SimUpdate update = simUpdates_Make(MANIFEST, {newFrequency()});
    ASSERT_EQ(send(update), "");
    ASSERT_EQ(activate(), NEW_SETTINGS);
    ASSERT_EQ(rollBack(), OLD);
    const Chips before;
    for (unsigned cut = 1; cut <= 10; cut++) {
        before.putBack();
        oneIn = 101;
        *shared = {.cutsIn = {cut}};
        EXPECT_EQ(send(update), "");
        oneIn = 0;
        EXPECT_EQ(activate(), NEW_SETTINGS) << cut;
    }
}

TEST_F(Update, WithoutRoomForAWayBackNothingChanges) {
    const SimUpdate update = simUpdates_Make(MANIFEST, {newFrequency()});
    ASSERT_EQ(send(update), "");
    const auto tryInVain = [](UpdateServer& server) {
        fillStore();
        EXPECT_EQ(server_Activate(server, MANIFEST, OTAP_AT_ONCE, PATIENCE_MS),
                  server_ResultInWords(OTAP_RESULT_FAILED, false));
        otap_DeleteFileSync(LARGE);
        return inService(server);
    };
    EXPECT_EQ(serve(tryInVain), OLD);
    EXPECT_EQ(activate(), NEW_SETTINGS);
    ASSERT_EQ(rollBack(), OLD);

    ASSERT_EQ(send(update), "");
    const auto fillMeanwhile = [](UpdateServer& server) {
        if (flashFs_Exists(LARGE)) return inService(server);
        sim_RunFor(10'000);
        onConsole("594 activate 100");
        sim_RunFor(100);
        fillStore();
        sim_RunFor(20'000);
        return std::string("it doesn't start");
    };
    EXPECT_EQ(serve(fillMeanwhile), OLD);
}

TEST_F(Update, SoftwareThatTheFlashDoesNotTakeChangesNothing) {
    isWorn = true;
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFirmware()})), "");
    EXPECT_EQ(activate(), failure(OTAP_RESULT_FAILED));
}

TEST_F(Update, ItsLogHasNoHoles) {
    serve([](UpdateServer&) {
        EXPECT_TRUE(otap_SetLogLevel(OTAP_LOG_ALL));
        otap_StartLog();
        fillStore();
        const std::string line(100, 'x');
        for (int i = 0; i < 2000; i++) otap_Log(OTAP_LOG_ALL, "%s", line.c_str());
        otap_DeleteFileSync(LARGE);
        otap_Log(OTAP_LOG_ALL, "the last line");
        FsFileRecord* file;
        EXPECT_EQ(flashFs_Open(&file, otap_LogPath("system")), 0);
        std::string text(flashFs_Size(file), '\0');
        flashFs_Read(file, 0, static_cast<uint32_t>(text.size()), text.data());
        flashFs_FreeHandleBuffer(&file);
        EXPECT_TRUE(text.ends_with("x\nthe last line\n"));
        EXPECT_EQ(text.find_first_of(std::string("\0\xFF", 2)), text.npos);
        return "";
    });
}

TEST_F(Update, SpeaksTheServersBytesAndRegistersLessAndLessOften) {
    serve([](UpdateServer& server) {
        const UpdateLink& link = server.link;
        unsigned attempts = 0;
        while (const auto datagram = link.receive(400'000)) {
            EXPECT_EQ(datagram->substr(0, 2), "\x81\x01");
            EXPECT_EQ(datagram->substr(3), std::string("\0\0\0\0\1\1\0", 7));
            attempts++;
        }
        EXPECT_EQ(attempts, 5u);

        link.send(std::string("\x8B\0\3\0\1\1", 6));  // whatever comes brings another one
        EXPECT_EQ(link.receive(1000).value_or("").substr(0, 2), "\x81\x01");
        link.send(std::string("\x82\0\0\0\1\1\1", 7));
        while (link.receive(1000)) {
        }
        link.send(std::string("\x85\x21\1\0\1\1\0\0\1\2\xC0\0\0\1\x63\xFB", 16));
        const char holes = 0x10 | OTAP_HOLE_LIST;
        EXPECT_EQ(link.receive(1000), holes + std::string("\0\0\1\2\0\0\0\0\0", 9));
        return "";
    });
}

TEST_F(Update, EachKindOfImageIsInstalledWhereverThePowerFails) {
    const std::string logic(reinterpret_cast<const char*>(stateFiles_Map(STATE_SPI)), 0x7FFFC);
    const std::string dsp(reinterpret_cast<const char*>(stateFiles_Map(STATE_NOR)) + 0x360000,
                          1024);
    const std::string firmware = updateFiles_Image(NEW_VERSION, noise(128 * 30));
    const SimUpdate update = simUpdates_Make(
        MANIFEST, {newFrequency(),
                   installable(OTAP_IMAGE_ZLIB, OTAP_REGION_FIRMWARE, updateFiles_Packed(firmware)),
                   installable(OTAP_IMAGE_PLAIN, OTAP_REGION_DSP, dsp),
                   installable(OTAP_IMAGE_ZLIB, OTAP_REGION_LOGIC, updateFiles_Packed(logic))});
    const Chips before;
    oneIn = 1009;
    for (const unsigned cut : {3u, 20u, 150u, 230u, 480u}) {
        before.putBack();
        *shared = {.cutsIn = {cut, cut}};
        EXPECT_EQ(send(update), "") << cut;
        *shared = {};
        EXPECT_EQ(activate(), NEW) << cut;
    }
    EXPECT_EQ(rollBack(), OLD);
}

TEST_F(Update, SignedPatchesThatAreWrongChangeNothingOutsideTheUpdateCopy) {
    const auto patch = [](std::initializer_list<int64_t> triple, size_t newSize,
                          uint32_t baseOffset = 0) {
        std::string control;
        for (const int64_t number : triple) control += updateFiles_PatchNumber(number);
        return updateFiles_BytesOf(
                   OtapPayloadDescriptor{0, OTAP_IMAGE_PATCH, OTAP_REGION_FIRMWARE, baseOffset}) +
               updateFiles_Patch(control, noise(300), noise(300), newSize);
    };
    std::vector<std::string> payloads = {
        patch({-1, 10, 0}, 9),
        patch({10, -1, 0}, 9),
        patch({100, 100, 0}, 150),
        patch({10, 0, -50, 10, 0, 0}, 20),
        patch({400, 0, 0}, 400),
        patch({0, 200, 0}, 200, 0x540000 - 100),
        patch({0, 200, 0}, 200, ~0u - 50),
        patch({0, 10, 0}, 0x7FFFFFFF),
        patch({0, 300, 0}, 300),
    };
    std::minstd_rand chance;
    for (int i = 0; i < 6; i++) {
        payloads.push_back(newFirmware().bytes);
        payloads.back()[sizeof(OtapPayloadDescriptor) + chance() % 100] ^=
            static_cast<char>(1 << chance() % 8);
    }
    const Chips before;
    const auto tryAll = [&](UpdateServer& server) {
        uint32_t manifest = MANIFEST;
        for (const std::string& payload : payloads) {
            manifest += 2;
            EXPECT_EQ(simUpdates_Send(
                          server, simUpdates_Make(manifest, {{OTAP_FILE_INSTALLABLE, payload}})),
                      "");
            EXPECT_EQ(server_Activate(server, manifest, OTAP_AT_ONCE, PATIENCE_MS),
                      server_ResultInWords(OTAP_RESULT_FAILED, false))
                << manifest;
        }
        return inService(server);
    };
    EXPECT_EQ(serve(tryAll), OLD);
    const Chips after;
    constexpr size_t RUNNING = 0x580000, UPDATE_COPY = 0xAC0000;
    EXPECT_TRUE(std::equal(&before.spi[RUNNING], &before.spi[UPDATE_COPY], &after.spi[RUNNING]));
    EXPECT_TRUE(std::equal(&before.spi[0], &before.spi[0x100000], &after.spi[0]));
}

TEST_F(Update, MutatedDatagramsAndManifestsStopNothing) {
    const SimUpdate good = simUpdates_Make(MANIFEST, {newFrequency()});
    const auto attack = [&](UpdateServer& server) {
        std::vector<std::string> samples;
        const auto toRadio = server.link.send;
        server.link.send = [&](const std::string& datagram) {
            samples.push_back(datagram);
            toRadio(datagram);
        };
        UpdateFile fetched{MANIFEST};
        std::string discovery;
        EXPECT_EQ(server_Send(server, good.files[0]), "");
        EXPECT_EQ(server_Fetch(server, &fetched), "");
        EXPECT_EQ(server_Discovery(server, &discovery), "");
        EXPECT_NE(server_Send(server, resealed(good.files[1], 1)), "");
        server.link.send = toRadio;
        std::minstd_rand chance;
        for (int i = 0; i < 3000; i++) {
            std::string datagram = samples[chance() % samples.size()].substr(0, 60);
            const bool hasCrc = static_cast<uint8_t>(datagram[0]) == (0x80 | OTAP_PUT_FILE_COMMAND);
            datagram[chance() % datagram.size()] ^= static_cast<char>(1 << chance() % 8);
            const Be16 crc = baseLib_Crc16(datagram.data(), datagram.size() - 2);
            if (hasCrc) datagram.replace(datagram.size() - 2, 2, updateFiles_BytesOf(crc));
            toRadio(chance() % 8 == 0 ? datagram.substr(0, chance() % datagram.size()) : datagram);
            if (i % 8 == 0) sim_RunFor(20);
        }
        sim_RunFor(100'000);
        const std::string manifest = updateFiles_Manifest({good.files[1]}, OLD_VERSION);
        for (uint32_t i = 0; i < manifest.size(); i += 2) {
            std::string payload = i % 4 == 0 ? manifest.substr(0, i) : manifest;
            if (i % 4 != 0) payload[i] = static_cast<char>(chance());
            server_Send(server, updateFiles_Signed(0x5000 + i, OTAP_FILE_MANIFEST, payload,
                                                   simUpdates_Key()));
        }
        EXPECT_EQ(simUpdates_Send(server, good), "");
        sim_RunFor(1000);
        EXPECT_EQ(otap_LivePackets(), 0u);
        return inService(server);
    };
    EXPECT_EQ(serve(attack), OLD);
    EXPECT_EQ(activate(), NEW_SETTINGS);
}

TEST_F(Update, APowerCutLeavesNewSettingsWhole) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    cutPowerThroughout(activate, NEW_SETTINGS);
}

// What has stopped it once would stop it again.
TEST_F(Update, WhoseSettingsStopTheRadioAsTheyComeIsTakenBack) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    stopsInstead = true;
    oneIn = 40'009;
    const Chips before;
    std::set<std::string> ends;
    for (unsigned stop = 1; shared->cutsIn[0] == 0; stop++) {
        before.putBack();
        *shared = {.cutsIn = {stop}};
        ends.insert(activate());
    }
    EXPECT_EQ(ends, (std::set<std::string>{NEW_SETTINGS, failure(OTAP_RESULT_FAILED)}));
}

TEST_F(Update, APowerCutLeavesNewSoftwareWhole) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency(), newFirmware()})), "");
    cutPowerThroughout(activate, NEW);
}

TEST_F(Update, APowerCutDoesNotKeepSoftwareThatFailsToStart) {
    failingImage = NEW_VERSION;
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency(), newFirmware()})), "");
    cutPowerThroughout(activate, failure(OTAP_RESULT_DID_NOT_START));
}

TEST_F(Update, APowerCutDoesNotKeepHalfOfRefusedSettings) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency(), refusedSettings(), newFirmware()})),
              "");
    cutPowerThroughout(activate, failure(OTAP_RESULT_FAILED));
}

TEST_F(Update, APowerCutLeavesARollbackWhole) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency(), newFirmware()})), "");
    ASSERT_EQ(activate(), NEW);
    cutPowerThroughout(rollBack, OLD);
}

namespace {

// One that server, user and console work at as they like, while the power fails. What it should be
// stands beside it.
struct UpdatedRadio {
    struct Offer {
        SimUpdate update;
        const char* version;  // null: it brings no software,
        uint32_t hz;          // or 0: no settings
        bool fits = true;

        uint32_t manifest() const { return update.manifest(); }
    };
    struct Contents {
        std::string version = OLD_VERSION;
        uint32_t hz = 440'100'000;
    };

    static SimPayload software(const char* version) {
        return installable(OTAP_IMAGE_ZLIB, OTAP_REGION_FIRMWARE,
                           updateFiles_Packed(updateFiles_Image(version, noise(2000))));
    }
    static SimPayload settings(uint32_t hz) {
        Personality after = simUpdates_Pages();
        after.set(channel_receiveHz, 1, 0, hz);
        return simUpdates_Settings(simUpdates_Pages(), after);
    }

    const Offer offers[4] = {
        {simUpdates_Make(0x100, {settings(441'000'000), software("1.01.00.0000")}), "1.01.00.0000",
         441'000'000},
        {simUpdates_Make(0x200, {settings(442'000'000)}), nullptr, 442'000'000},
        {simUpdates_Make(0x300, {software("1.03.00.0000")}), "1.03.00.0000", 0},
        {simUpdates_Make(0x400,
                         {settings(444'000'000), refusedSettings(), software("1.04.00.0000")}),
         nullptr, 0, false},
    };
    std::minstd_rand chance;

    Contents now, before;
    const Offer* active = nullptr;
    const Offer* previous = nullptr;
    const Offer* ready = nullptr;
    bool hasWayBack = false;
    std::string diary;

    void takes(const Offer& offer) {
        if (ready != &offer) return;
        ready = nullptr;
        hasWayBack = offer.fits;
        if (!offer.fits) return;
        before = now;
        previous = std::exchange(active, &offer);
        if (offer.version) now.version = offer.version;
        if (offer.hz != 0) now.hz = offer.hz;
    }
    void goesBack(const Offer* offer) {
        if (!hasWayBack || offer != active) return;
        now = before;
        active = std::exchange(previous, nullptr);
        hasWayBack = false;
    }

    void isSent(const Offer& offer) {
        const std::string complaint = send(offer.update);
        EXPECT_EQ(complaint, &offer == active ? "the radio runs this update already" : "");
        if (&offer == active || &offer == ready) return;
        ready = &offer;
        hasWayBack = false;
    }

    // Its manifest and half of a file, as another one comes in between, or the server goes away.
    void isHalfSent(const Offer& offer, const Offer& next) {
        if (&offer == active || &offer == ready || &next == active) return;
        const std::string complaint = serve([&](UpdateServer& server) {
            bool isCrossed = false;
            EXPECT_EQ(server_Send(server, offer.update.files[0]), "");
            if (&next == &offer) server.link.patienceMs = 3000;
            const std::string end =
                server_Send(server, offer.update.files[1], [&](size_t done, size_t all) {
                    if (done < all / 2 || std::exchange(isCrossed, true)) return;
                    if (&next == &offer) return simUpdates_LoseLink(90'000);
                    UpdateServer other = server;
                    EXPECT_EQ(server_Send(other, next.update.files[0]), "");
                });
            sim_RunFor(40'000);
            return end;
        });
        const bool isWhole = complaint.empty() && &next == &offer && offer.update.files.size() == 2;
        ready = isWhole ? &offer : nullptr;
        hasWayBack = false;
    }

    void isProgrammed(uint32_t hz) {
        Personality pages = simUpdates_Pages(), after = pages;
        pages.set(channel_receiveHz, 1, 0, now.hz);
        after.set(channel_receiveHz, 1, 0, hz);
        if (hz == now.hz) return;
        EXPECT_EQ(sim_Boot(~0u, [&] { sim_Program(pages, after); }), SIM_FINISHED);
        now.hz = hz;
        hasWayBack = false;
        active = previous = nullptr;
    }

    // A restart says it again.
    static void hears(const std::function<void(UpdateServer& server)>& word) {
        serve([&](UpdateServer& server) {
            sim_RunFor(5000);
            if (sysman_IsNormalOperation()) word(server);
            sim_RunFor(sysman_IsNormalOperation() ? 20'000 : 300'000);
            return "";
        });
    }
    static void hearsConsole(const char* keyword, uint32_t manifest) {
        char line[40];
        snprintf(line, sizeof line, "594 %s %X", keyword, manifest);
        hears([&](UpdateServer&) { onConsole(line); });
    }
    static void hearsUser(OtapOperationCode code, uint32_t manifest = 0) {
        hears([&](UpdateServer& server) {
            if (manifest != 0) server_Activate(server, manifest, OTAP_WHEN_USER_WANTS, 20'000);
            osMsg_Send(TASK_ID_FS_CLIENT, OtapOperation{.code = code});
        });
    }

    // It waits for the next start.
    static void hearsInEmergency(const std::function<void(UpdateServer& server)>& word) {
        hears([&](UpdateServer& server) {
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
            sim_RunFor(500);
            word(server);
            pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_CANCEL});
        });
    }

    void live() {
        const auto lot = [this](unsigned count) { return static_cast<unsigned>(chance() % count); };
        const unsigned event = lot(13);
        const Offer* usual = event < 2 ? nullptr : event < 5 || event == 9 ? ready : active;
        const Offer& offer = usual && lot(4) != 0 ? *usual : offers[lot(std::size(offers))];
        const unsigned cut = lot(2) == 0 ? 0 : 1 + lot(1u << lot(10));
        const unsigned off = lot(3) == 0 ? 1 + lot(1u << lot(17)) : 0;
        *shared = {.cutsIn = {cut, lot(2) == 0 ? 0 : 1 + lot(20)},
                   .offInMs = off,
                   .hands = 1 + lot(100'000)};
        char line[60];
        snprintf(line, sizeof line, "\n%u %X cut %u off %u", event, offer.manifest(), cut, off);
        diary += line;
        switch (event) {
            case 0:
                return isSent(offer);
            case 1:
                return hearsConsole(lot(2) == 0 ? "activate" : "rollback", 0x12345678);
            case 2:
                activate(offer.manifest());
                return takes(offer);
            case 3:
                hearsConsole("activate", offer.manifest());
                return takes(offer);
            case 4:
                hearsUser(OTAP_ACTIVATE, offer.manifest());
                return takes(offer);
            case 5:
                rollBack(offer.manifest());
                return goesBack(&offer);
            case 6:
                hearsConsole("rollback", offer.manifest());
                return goesBack(&offer);
            case 7:
                hearsUser(OTAP_ROLL_BACK);
                return goesBack(active);
            case 8:
                return isProgrammed(445'000'000 + 100'000 * lot(3));
            case 9:
                hearsInEmergency([&](UpdateServer& server) {
                    server_Activate(server, offer.manifest(), OTAP_AT_ONCE, 20'000);
                });
                return takes(offer);
            case 10:
                hearsInEmergency([&](UpdateServer& server) {
                    server_RollBack(server, offer.manifest(), 20'000);
                });
                return goesBack(&offer);
            case 11:
            case 12:
                return isHalfSent(offer, offers[lot(std::size(offers))]);
        }
    }

    void examine() {
        *shared = {};
        const std::string found = serve([this](UpdateServer& server) {
            const std::string runs = inService(server);
            sim_RunFor(1000);
            for (size_t i = 0; active && i < active->update.files.size(); i++) {
                EXPECT_FALSE(flashFs_Exists(otap_TempDatPath(active->update.files[i].sufi)));
            }
            return runs + (uiState_ItemPermissions().mayRollBack ? " or back" : "");
        });
        EXPECT_EQ(found,
                  now.version + " " + std::to_string(now.hz) + (hasWayBack ? " or back" : ""));
    }
};

}  // namespace

TEST_F(Update, WhateverIsAskedTheRadioIsWhollyOldOrWhollyNew) {
    oneIn = 1009;
    sim_PlaySeeds(2, [](uint32_t seed) {
        simUpdates_MakeRadio(simUpdates_Pages());
        UpdatedRadio radio{.chance = std::minstd_rand(seed)};
        for (int i = 0; i < 12 && !HasFailure(); i++) {
            radio.live();
            radio.examine();
        }
        EXPECT_FALSE(HasFailure()) << radio.diary;
    });
}

namespace {

// Users take channels out of the lists that they scan, and give channels other tones.
constexpr uint16_t LIST = 0, ADDED = 4, CHANNEL = 1, OTHER = 2;

std::string membersAndTone(UpdateServer&) {
    std::string text;
    const uint16_t first = paramDb_ReadField(scanList_firstMember, LIST);
    uint16_t member = first;
    do {
        text += std::to_string(paramDb_ReadField(scanMember_entry, member)) + " ";
        member = paramDb_ReadField(scanMember_next, member);
    } while (member != first && member != 0);
    return text + "tone " + std::to_string(paramDb_ReadField(channel_transmitTone, CHANNEL));
}

std::string changeListAndTone(UpdateServer&) {
    convScanList_PostEdit({LIST, 1, SCAN_EDIT_REMOVE, [](uint32_t) {}});
    sim_RunFor(1000);
    ParamDbEditSession* edit;
    EXPECT_TRUE(paramDb_BeginEdit(1, &edit, true));
    paramDb_WriteField(edit, channel_transmitTone, CHANNEL, 0, 7);
    EXPECT_EQ(paramDb_WaitEdit(edit), 0u);
    EXPECT_EQ(paramDb_CommitEdit(&edit), 0u);
    sim_RunFor(3000);
    return "";
}

}  // namespace

TEST_F(Update, WhatItsUserHasChangedInTheSettingsIsNotMixedWithNewOnes) {
    const Personality before = simUpdates_Pages();
    Personality after = before;
    std::vector<PersonalityRecord>& channels = after.records.at(table_channel);
    std::swap(channels[CHANNEL], channels[OTHER]);
    const uint16_t first =
        before.records.at(table_scanList)[LIST].fields[scanList_firstMember & 0xFF][0];
    const uint16_t last = first + 2, added = first + 3;
    after.set(scanMember_entry, added, 0, ADDED);
    after.set(scanMember_next, added, 0, first);
    after.set(scanMember_previous, added, 0, last);
    after.set(scanMember_next, last, 0, added);
    after.set(scanMember_previous, first, 0, added);

    EXPECT_EQ(serve(membersAndTone), "1 2 3 tone 0");
    serve(changeListAndTone);
    EXPECT_EQ(serve(membersAndTone), "2 3 tone 7");
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {simUpdates_Settings(before, after)})), "");
    EXPECT_NE(activate(), OLD);
    EXPECT_EQ(serve(membersAndTone), "1 2 3 4 tone 0");
    serve(changeListAndTone);
    EXPECT_EQ(serve(membersAndTone), "2 3 4 tone 7");
    EXPECT_EQ(rollBack(), OLD);
    EXPECT_EQ(serve(membersAndTone), "2 3 tone 7");
}

TEST_F(Update, ItsUndoLeavesTheListsThatItHadLeft) {
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    EXPECT_EQ(activate(), NEW_SETTINGS);
    serve(changeListAndTone);
    EXPECT_EQ(rollBack(), OLD);
    EXPECT_EQ(serve(membersAndTone), "2 3 tone 7");
}

// Channels name their tones by number.
TEST_F(Update, ItsUndoLeavesNoChannelWithAToneThatMeansAnother) {
    Personality after = simUpdates_Pages();
    after.set(ctcssTone_tone, 7, 0, 1000);
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {simUpdates_Settings(simUpdates_Pages(), after)})),
              "");
    EXPECT_EQ(activate(), OLD);
    serve(changeListAndTone);
    EXPECT_EQ(rollBack(), OLD);
    EXPECT_EQ(serve(membersAndTone), "1 2 3 tone 0");
}

TEST_F(Update, WhatIsProgrammedByCableIsNotTakenBackWithIt) {
    constexpr uint32_t CABLE_HZ = 442'000'000;
    const Personality before = simUpdates_Pages();
    Personality updated = before;
    updated.set(channel_receiveHz, 1, 0, NEW_HZ);
    Personality programmed = updated;
    programmed.set(channel_receiveHz, 1, 0, CABLE_HZ);
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
    EXPECT_EQ(activate(), NEW_SETTINGS);
    ASSERT_EQ(sim_Boot(~0u, [&] { sim_Program(updated, programmed); }), SIM_FINISHED);
    EXPECT_EQ(rollBack(),
              server_ResultInWords(OTAP_RESULT_OTHER_MANIFEST, true) + ": 1.00.00.0000 442000000");
}

// One that waits doesn't begin any more, wherever the power has failed, and one that was active is
// taken once more.
TEST_F(Update, WhatIsProgrammedByCableEndsAllThatItHasLeft) {
    const Personality old = simUpdates_Pages();
    Personality updated = old, programmed = old;
    updated.set(channel_receiveHz, 1, 0, NEW_HZ);
    programmed.set(channel_receiveHz, 1, 0, 442'000'000);
    programmed.set(channel_receiveHz, 2, 0, 443'000'000);
    const SimUpdate update = simUpdates_Make(MANIFEST, {newFrequency()});
    const auto inEmergency = [](UpdateServer& server) {
        sim_RunFor(3000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        return server_Activate(server, MANIFEST, OTAP_AT_ONCE, 20'000);
    };
    const auto wait = [](UpdateServer& server) {
        sim_RunFor(60'000);
        return inService(server) + " " +
               std::to_string(paramDb_ReadField(channel_receiveHz, 2) == 443'000'000);
    };
    SimEnd end = SIM_POWER_CUT;
    for (unsigned operations = 100; end == SIM_POWER_CUT; operations += 200) {
        simUpdates_MakeRadio(old);
        ASSERT_EQ(send(update), "");
        EXPECT_EQ(serve(inEmergency), server_ResultInWords(OTAP_RESULT_PENDING, false));
        end = sim_Boot(operations, [&] { sim_Program(old, programmed); });
        const std::string found = serve(wait), whole = "1.00.00.0000 442000000 1";
        EXPECT_TRUE(found == whole || (end == SIM_POWER_CUT && found.ends_with(" 0"))) << found;
    }
    ASSERT_EQ(end, SIM_FINISHED);

    EXPECT_EQ(activate(), NEW_SETTINGS);
    ASSERT_EQ(sim_Boot(~0u, [&] { sim_Program(updated, old); }), SIM_FINISHED);
    EXPECT_EQ(send(update), "");
    EXPECT_EQ(activate(), NEW_SETTINGS);
}

// The one that waits for the radio's next start finds no way back either, and leaves the software.
TEST_F(Update, ARollbackThatWaitsEndsWithWhatIsProgrammedMeanwhile) {
    Personality updated = simUpdates_Pages();
    updated.set(channel_receiveHz, 1, 0, NEW_HZ);
    Personality programmed = updated;
    programmed.set(channel_receiveHz, 1, 0, 442'000'000);
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency(), newFirmware()})), "");
    ASSERT_EQ(activate(), NEW);
    const auto inEmergency = [](UpdateServer& server) {
        sim_RunFor(3000);
        pers_PostFor(REQUESTER_UI, EmergencyRequest{.code = EMERGENCY_START});
        return server_RollBack(server, MANIFEST, 20'000);
    };
    EXPECT_EQ(serve(inEmergency), server_ResultInWords(OTAP_RESULT_PENDING, true));
    ASSERT_EQ(sim_Boot(~0u, [&] { sim_Program(updated, programmed); }), SIM_FINISHED);
    const auto wait = [](UpdateServer& server) {
        sim_RunFor(60'000);
        return inService(server);
    };
    EXPECT_EQ(serve(wait), "1.01.00.0000 442000000");
}

// Somebody who works alone relies on it, also where it is off whenever he switches the radio on.
TEST_F(Update, LeavesTheManDownAlarmOn) {
    const auto whileOn = [](UpdateServer& server) {
        if (inService(server) == OLD) {
            pers_Post(AlarmEnable{.enabled = 1, .code = ALARM_SWITCHED_BY_USER});
            return server_Activate(server, MANIFEST, OTAP_AT_ONCE, PATIENCE_MS);
        }
        uint8_t on = 0;
        persStore_ReadItem(PERS_ITEM_ALARM_ON, &on, sizeof on);
        return inService(server) + (on ? " on" : " off");
    };
    for (const auto start : {MAN_DOWN_START_STATE_LAST, MAN_DOWN_START_STATE_OFF}) {
        Personality before = simUpdates_Pages();
        before.set(manDown_feature, 0, 0, MAN_DOWN_FEATURE_SWITCHABLE);
        before.set(manDown_startState, 0, 0, start);
        Personality after = before;
        after.set(channel_receiveHz, 1, 0, NEW_HZ);
        simUpdates_MakeRadio(before);
        ASSERT_EQ(send(simUpdates_Make(MANIFEST, {simUpdates_Settings(before, after)})), "");
        EXPECT_EQ(serve(whileOn), std::string(NEW_SETTINGS) + " on");
    }
}

namespace {

// In another order behind the one for switch-on.
Personality withMovedChannels(Personality pages, std::minstd_rand& chance) {
    std::vector<PersonalityRecord>& entries = pages.records.at(table_channelEntry);
    for (size_t entry = 2; entry <= 5; entry++) {
        const size_t other = 2 + chance() % 4;
        for (const ParamField field : {channelEntry_name, channelEntry_channel})
            std::swap(entries[entry].fields[field & 0xFF], entries[other].fields[field & 0xFF]);
    }
    return pages;
}

std::string home(UpdateServer&) {
    sim_RunFor(8000);
    return simPanel_Text();
}

// Another channel or group than the first.
std::string choose(UpdateServer& server) {
    home(server);
    simPanel_Press("down");
    return home(server);
}

}  // namespace

// Who presses PTT behind it must not talk to others than before.
TEST_F(Update, LeavesItsUserOnTheChannelOrInTheGroupThatHeHasChosen) {
    Personality trunked = simUpdates_Pages();
    sim_PutIntoSystem(trunked, SIM_DMR);
    for (const Personality& pages : {simUpdates_Pages(), trunked}) {
        simUpdates_MakeRadio(pages);
        const SimPayload software = newFirmware();
        ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency(), software}, OLD_VERSION)), "");
        const std::string before = serve(home), chosen = serve(choose);
        EXPECT_NE(chosen, before);
        activate();
        EXPECT_EQ(serve(home), chosen);
        rollBack();
        EXPECT_EQ(serve(home), chosen);
        ASSERT_EQ(send(simUpdates_Make(0x200, {refusedSettings()})), "");
        activate(0x200);
        EXPECT_EQ(serve(home), chosen);
        Personality elsewhere = pages;  // begins there
        elsewhere.set(powerUp_channel, 0, 0, 4);
        elsewhere.set(selection_chosen, 4, 0, 0);
        const SimPayload change = simUpdates_Settings(pages, elsewhere);
        ASSERT_EQ(send(simUpdates_Make(0x300, {change, refusedSettings()})), "");
        activate(0x300);
        EXPECT_EQ(serve(home), chosen);
    }
}

// It restarts the radio, but nobody has switched that on.
TEST_F(Update, LeavesItsUserWhereHeIsAlsoIfTheRadioIsToBeginElsewhere) {
    constexpr uint32_t AT_SWITCH_ON = 1, LAST_OF_DMR = 4;
    Personality plain = simUpdates_Pages(), trunked = plain;
    plain.set(powerUp_last, 0, 0, 0);
    sim_PutIntoSystem(trunked, SIM_DMR);
    trunked.set(ownUnit_homePolicy, SIM_DMR, 0, AT_SWITCH_ON);
    const auto part = [](UpdateServer& server) -> std::string {
        if (shared->operations++ == 0) {
            snprintf(shared->said, sizeof shared->said, "%s", choose(server).c_str());
            return server_Activate(server, MANIFEST, OTAP_AT_ONCE, PATIENCE_MS);
        }
        sim_RunFor(30'000);  // the display says how it has ended
        EXPECT_EQ(home(server), shared->said);
        return "behind it";
    };
    Personality withOtherGroup = trunked;
    withOtherGroup.set(selection_chosen, LAST_OF_DMR, 0, 0);
    const struct {
        const Personality& pages;
        SimPayload change;
    } cases[] = {
        {plain, newFrequency()},
        {trunked, newFrequency()},
        {trunked, simUpdates_Settings(trunked, withOtherGroup)},
    };
    for (const auto& [pages, change] : cases) {
        simUpdates_MakeRadio(pages);
        ASSERT_EQ(send(simUpdates_Make(MANIFEST, {change})), "");
        const std::string first = serve(home);
        *shared = {};
        EXPECT_EQ(serve(part), "behind it");
        EXPECT_EQ(serve(home), first);
    }
}

TEST_F(Update, LeavesItsUserOnAChannelThatItMovesWhereverThePowerFails) {
    oneIn = 1009;
    sim_PlaySeeds(2, [](uint32_t seed) {
        std::minstd_rand chance(seed);
        const auto letPowerFail = [&] {
            *shared = {.cutsIn = {1 + static_cast<unsigned>(chance() % 150)}};
        };
        Personality now = simUpdates_Pages();
        simUpdates_MakeRadio(now);
        for (uint32_t manifest = 0x100; manifest <= 0x500 && !HasFailure(); manifest += 0x100) {
            const std::string chosen = serve(choose);
            const auto isLeft = [&] {
                *shared = {};
                EXPECT_EQ(serve(home), chosen) << std::hex << manifest;
            };
            const Personality after = withMovedChannels(now, chance);
            std::vector<SimPayload> files = {simUpdates_Settings(now, after)};
            const bool fits = chance() % 3 != 0;
            if (!fits) files.push_back(refusedSettings());
            ASSERT_EQ(send(simUpdates_Make(manifest, files)), "");
            letPowerFail();
            activate(manifest);
            isLeft();
            if (fits && chance() % 2 != 0) {
                now = after;
                continue;
            }
            letPowerFail();
            rollBack(manifest);
            isLeft();
        }
    });
}

TEST_F(Update, LeavesWhatHasComeForItsUser) {
    static const auto receive = [] {
        recQueue_Add({.itemKind = CALL_LOG_CALL, .stores = true, .sender = {.number = 2002}});
    };
    const auto countCalls = [](UpdateServer&) {
        sim_RunFor(3000);
        unsigned calls = 0;
        for (const PersItem item : {PERS_ITEM_RECEIVED_ITEMS, PERS_ITEM_RECEIVED_ITEMS_2}) {
            InboxBlock log{};
            persStore_ReadItem(item, &log, sizeof log);
            calls += log.count;
        }
        return whatRuns() + " " + std::to_string(calls);
    };
    Personality trunked = simUpdates_Pages();
    sim_PutIntoSystem(trunked, SIM_DMR);
    for (const Personality& pages : {simUpdates_Pages(), trunked}) {
        simUpdates_MakeRadio(pages);
        ASSERT_EQ(send(simUpdates_Make(MANIFEST, {newFrequency()})), "");
        serve([](UpdateServer&) {
            sim_RunFor(3000);
            osMsg_PostCall(TASK_ID_PERS, +receive);
            sim_RunFor(3000);
            return "";
        });
        activate();
        EXPECT_EQ(serve(countCalls), std::string(NEW_SETTINGS) + " 1");
        rollBack();
        EXPECT_EQ(serve(countCalls), std::string(OLD) + " 1");
    }
}

// An update moves them with its settings, and its undo moves them back.
TEST_F(Update, ItsUndoLeavesTheContactsThatItsUserHasSavedSince) {
    constexpr uint16_t ANN = 0, BOB = 1, CY = 2, DAN = 3, EVE = 4;
    constexpr uint32_t DMR = 0, MPT = 1;
    const auto name = [](const char* text) {
        std::array<uint8_t, 32> letters{};
        std::copy_n(text, strlen(text), letters.begin());
        return letters;
    };
    static const auto contacts = [](UpdateServer&) {
        std::string found;
        for (uint16_t contact = ANN; contact <= EVE; contact++) {
            char text[40] = "", system[40] = "nowhere";
            paramDb_ReadText(userEntry_name, contact, text);
            const uint32_t number = paramDb_ReadField(userTrunk_system, contact);
            const uint16_t record = paramDb_FindFirst({{system_number, number}});
            if (record != PARAM_NO_RECORD)
                paramDb_ReadText(listItem_name, paramDb_ReadField(system_name, record), system);
            if (text[0] != '\0') found += std::string(text) + " in " + system + ", ";
        }
        return found;
    };
    const auto save = [&](const std::vector<std::tuple<uint16_t, const char*, uint32_t>>& entries) {
        serve([&](UpdateServer&) {
            ParamDbEditSession* edit;
            EXPECT_TRUE(paramDb_BeginEdit(1, &edit, true));
            for (const auto& [contact, text, system] : entries) {
                paramDb_WriteArray(edit, userEntry_name, contact, 32, PARAM_BYTES,
                                   name(text).data());
                EXPECT_EQ(paramDb_WaitEdit(edit), 0u);
                paramDb_WriteField(edit, userTrunk_kind, contact, 0, ENTRY_TRUNK_KIND_UNIT);
                EXPECT_EQ(paramDb_WaitEdit(edit), 0u);
                paramDb_WriteField(edit, userTrunk_system, contact, 0, system);
                EXPECT_EQ(paramDb_WaitEdit(edit), 0u);
            }
            EXPECT_EQ(paramDb_CommitEdit(&edit), 0u);
            sim_RunFor(3000);
            return "";
        });
    };
    const Personality before = simUpdates_Pages();
    Personality after = before;
    const auto& links = before.records.at(table_system)[DMR].fields;
    after.set(listItem_name, links[system_name & 0xFF][0], "City");
    after.set(dmrNetwork_network, 0, 0, 77);
    after.set(userEntry_name, EVE, "Eve");
    const SimPayload settings = simUpdates_Settings(before, after);

    save({{ANN, "Ann", DMR}, {DAN, "Dan", MPT}});
    ASSERT_EQ(send(simUpdates_Make(0x80, {settings, refusedSettings()})), "");
    EXPECT_EQ(activate(0x80), failure(OTAP_RESULT_FAILED));
    EXPECT_EQ(serve(contacts), "Ann in DMR, Dan in MPT1327, ");
    ASSERT_EQ(send(simUpdates_Make(MANIFEST, {settings})), "");
    EXPECT_EQ(activate(), OLD);
    EXPECT_EQ(serve(contacts), "Ann in nowhere, Dan in MPT1327, Eve in City, ");
    save({{BOB, "Bob", DMR}, {CY, "Cy", MPT}, {DAN, "", MPT}});
    EXPECT_EQ(serve(contacts), "Ann in nowhere, Bob in City, Cy in MPT1327, Eve in City, ");
    const auto undo = [](uint32_t manifest) {
        std::string found = rollBack(manifest) + ", ";
        return found += serve(contacts);
    };
    cutPowerThroughout(undo, std::string(OLD) + ", Ann in DMR, Bob in nowhere, Cy in MPT1327, ");
}
