// Announcements into the DSP of a whole radio, out of it again, and through its speaker.
#include <gtest/gtest.h>

#include <sstream>
#include <utility>

#include "cp/audio/alertTones.h"
#include "cp/audio/voiceSlotData.h"
#include "settings/calls.h"
#include "settings/channels.h"
#include "settings/scanning.h"
#include "sim/air/audioPage.h"
#include "sim/board/panel.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/voiceStore.h"
#include "sim/testing/simController.h"
#include "sim/testing/wholeRadio.h"

namespace {

using Bytes = std::vector<uint8_t>;

VaNote latest;
void note(VaNote news) { latest = news; }

// 0: none within 5 s, or the request was refused.
uint32_t noteAfter(VaResult result) {
    for (int i = 0; i < 500 && result == VA_OK && latest == 0; i++) sim_RunFor(0);
    return std::exchange(latest, {});
}

void write(uint16_t slot, const Bytes& bytes, size_t chunk) {
    ASSERT_EQ(noteAfter(va_BeginSlotProgramming(slot, note)), VA_NOTE_PROGRAMMING_READY);
    size_t done = std::min(chunk, bytes.size());
    ASSERT_EQ(va_BeginSlotWrite(slot, bytes.data(), static_cast<uint16_t>(done), note), VA_OK);
    while (done < bytes.size()) {
        const auto next = static_cast<uint16_t>(std::min(chunk, bytes.size() - done));
        ASSERT_EQ(noteAfter(va_WriteSlotData(slot, next)), VA_NOTE_WRITE_SPACE);
        done += va_WriteSlotChunk(slot, &bytes[done], next);
    }
    ASSERT_EQ(noteAfter(va_EndSlotWrite(slot)), VA_NOTE_WRITE_COMPLETE);
}

Bytes read(uint16_t slot, uint16_t chunk) {
    Bytes bytes, piece(chunk);
    const auto take = [&] {
        const uint16_t count = va_ReadSlotChunk(slot, piece.data(), chunk);
        bytes.insert(bytes.end(), piece.begin(), piece.begin() + count);
        return count != 0;
    };
    EXPECT_EQ(va_BeginSlotRead(slot, note), VA_OK);
    while (noteAfter(va_ReadSlotData(slot, chunk)) == VA_NOTE_READ_DATA) take();
    while (take()) continue;
    return bytes;
}

}  // namespace

TEST(VoiceSlots, GiveBackWhatWasWrittenInChunksOfAnySize) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        const struct {
            size_t length, written;
            uint16_t read;
        } rows[] = {{31, 50, 10},       {286, 50, 300},    {256, 256, 256}, {1024, 1024, 1024},
                    {5001, 1000, 2000}, {6000, 900, 1500}, {4096, 7, 2048}};
        ASSERT_EQ(noteAfter(va_EnterProgrammingState(note)), VA_NOTE_GLOBAL_STATE_SET);
        for (const auto& row : rows) {
            SCOPED_TRACE(row.length);
            Bytes bytes(row.length);
            for (size_t i = 0; i < bytes.size(); i++) bytes[i] = static_cast<uint8_t>(i % 251);
            ASSERT_NO_FATAL_FAILURE(write(3, bytes, row.written));
            EXPECT_EQ(noteAfter(va_VerifySlot(3, note)), VA_NOTE_VERIFY_PASSED);
            if (bytes.size() % 2 != 0) bytes.push_back(0xFF);
            EXPECT_EQ(read(3, row.read), bytes);
        }
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}

TEST(VoiceSlots, ARefusalLeavesThemFree) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        EXPECT_EQ(va_BeginSlotProgramming(va_GetSlotCount(), note),
                  IOAPAS_VA_ERROR_INVALID_SLOT_NUM);
        EXPECT_EQ(va_BeginSlotProgramming(0, note),
                  IOAPAS_VA_ERROR_PROGRAMMING_TRANSATION_NOT_ACTIVE);
        EXPECT_EQ(va_BeginSlotRead(0, note), VA_OK);
        EXPECT_EQ(va_VerifySlot(0, note), IOAPAS_VA_ERROR_BUSY);
        EXPECT_EQ(va_ReadSlotData(0, 2049), IOAPAS_VA_ERROR_DATA_OVER_RUN);
        EXPECT_EQ(noteAfter(va_ReadSlotData(0, 10)), VA_NOTE_SLOT_EMPTY);
        EXPECT_EQ(va_ReadSlotData(0, 10), IOAPAS_VA_ERROR_NOT_READING);

        ASSERT_EQ(va_VerifySlot(0, note), VA_OK);
        dspChip_ReportWords(81, VA_REPLY_STATE, 0);  // no answer to that
        EXPECT_EQ(noteAfter(VA_OK), VA_NOTE_DSP_ERROR);
        sim_RunFor(4000);
        EXPECT_EQ(latest, 0u);

        voiceStore_Stall();
        EXPECT_EQ(noteAfter(va_VerifySlot(0, note)), VA_NOTE_DSP_TIMEOUT);
        EXPECT_EQ(noteAfter(va_BeginSlotRead(0, note)), VA_NOTE_DSP_TIMEOUT);
        EXPECT_EQ(noteAfter(va_BeginSlotRead(0, note)), VA_NOTE_DSP_TIMEOUT);
    }));
}

TEST(VoiceSlots, AnAnnouncementPlaysBetweenAlertTones) {
    constexpr uint16_t SLOT = 2, BEEP = 46;
    Personality pages = pages_Default();
    pages.set(spokenAlert_slot, 0, 0, SLOT);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        ASSERT_EQ(noteAfter(va_EnterProgrammingState(note)), VA_NOTE_GLOBAL_STATE_SET);
        write(SLOT, Bytes(1500), 1000);  // 1.5 s
        ASSERT_EQ(noteAfter(va_LeaveProgrammingState(note)), VA_NOTE_GLOBAL_STATE_SET);

        std::string traffic, played;
        dspChip_Watch(&traffic);
        alertQ_SetEventTones([](uint16_t event) -> uint32_t { return event; });
        const AlertRequest beep{.requestKind = ALERT_TONE, .event = BEEP, .action = ALERT_START};
        pers_Post(beep);
        sim_RunFor(500);
        pers_Post(AlertRequest{
            .requestKind = ALERT_SPOKEN, .recordType = SPOKEN_ALERT, .action = ALERT_START});
        sim_RunFor(2500);
        pers_Post(beep);
        sim_RunFor(500);
        dspChip_Watch(nullptr);
        std::istringstream lines(traffic);
        for (std::string line; std::getline(lines, line);) {
            if (line.starts_with("11: 0001")) played += "slot " + line.substr(34, 4) + " ";
            if (line.starts_with("event 14")) played += "ended ";
            if (line.starts_with("event 13") && !played.ends_with("tone ")) played += "tone ";
        }
        EXPECT_EQ(played, "tone slot 0002 ended tone ");
    }));
}

TEST(VoiceSlots, NameWhatTheUserHasChosen) {
    enum Slot : uint16_t { SAYS_REPEATER = 1, SAYS_CTCSS, SAYS_SCAN };
    enum Record : uint16_t { SCAN = 0, REPEATER = 2, CTCSS = 3 };
    Personality pages = pages_Default();
    pages.set(channel_spokenName, REPEATER, 0, SAYS_REPEATER);
    pages.set(channel_spokenName, CTCSS, 0, SAYS_CTCSS);
    pages.set(scanList_spokenName, SCAN, 0, SAYS_SCAN);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        ASSERT_EQ(noteAfter(va_EnterProgrammingState(note)), VA_NOTE_GLOBAL_STATE_SET);
        for (const uint16_t slot : {SAYS_REPEATER, SAYS_CTCSS, SAYS_SCAN})
            write(slot, Bytes(3000), 1000);  // 3 s
        ASSERT_EQ(noteAfter(va_LeaveProgrammingState(note)), VA_NOTE_GLOBAL_STATE_SET);

        const struct {
            const char* command;
            uint16_t heard;
        } steps[] = {{"key down", SAYS_REPEATER}, {"key down", SAYS_CTCSS}, {"key f2", SAYS_SCAN},
                     {"key f2", SAYS_CTCSS},      {"talk on", 0},           {"talk off", 0}};
        for (const auto& step : steps) {
            constexpr size_t SLOT_OF_SOURCE = 6;
            panel_Do(step.command);
            sim_RunFor(1000);  // an announcement isn't over yet, and makes way for the next one
            const bool isHeard = audioPage_Text().ends_with("an alert\n");
            EXPECT_EQ(isHeard ? dspChip_Word(dspChip_Last(11), 0, SLOT_OF_SOURCE) : 0, step.heard)
                << step.command;
        }
        SimController().send("g010002");
        sim_RunFor(1000);
        EXPECT_EQ(audioPage_Text(), "speaker closed\n");
    }));
}

// Nobody would be heard any more; an empty slot would even begin again and again at the same
// moment.
TEST(VoiceSlots, ANameIsSaidOnceWhateverTheSettingsRepeat) {
    enum Slot : uint16_t { EMPTY = 1, SAYS_CTCSS };
    enum Record : uint16_t { REPEATER = 2, CTCSS };
    Personality pages = pages_Default();
    pages.set(channel_spokenName, REPEATER, 0, EMPTY);
    pages.set(channel_spokenName, CTCSS, 0, SAYS_CTCSS);
    for (size_t i = 0; i < 16; i++) pages.set(spokenClass_repeats, i, 0, 1);
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        ASSERT_EQ(noteAfter(va_EnterProgrammingState(note)), VA_NOTE_GLOBAL_STATE_SET);
        write(SAYS_CTCSS, Bytes(1000), 1000);  // 1 s
        ASSERT_EQ(noteAfter(va_LeaveProgrammingState(note)), VA_NOTE_GLOBAL_STATE_SET);
        for (const bool isHeard : {false, true}) {
            panel_Do("key down");
            sim_RunFor(800);
            EXPECT_EQ(audioPage_Text().ends_with("an alert\n"), isHeard);
        }
        sim_RunFor(1000);
        EXPECT_EQ(audioPage_Text(), "speaker closed\n");
    }));
}
