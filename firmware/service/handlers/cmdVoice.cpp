#include "service/handlers/cmdVoice.h"

#include <algorithm>
#include <array>
#include <ctime>

#include "cp/audio/audioSources.h"
#include "cp/audio/lastOver.h"
#include "cp/audio/voiceSlotData.h"
#include "service/testmode/commandTable.h"
#include "service/testmode/testCommands.h"

namespace {

constexpr const char* UNSUPPORTED = "Not Supported on this build";

constexpr uint16_t TEST_SLOT = 63;
constexpr uint16_t CHUNK = 50;
constexpr auto pattern = [] {
    std::array<uint8_t, 286> bytes{};
    for (size_t i = 0; i < bytes.size(); i++) bytes[i] = static_cast<uint8_t>(i * 37 + i / 256);
    return bytes;
}();

enum TestStep : uint8_t { TEST_IDLE, TEST_WRITES, TEST_READS, TEST_VERIFIES };

constinit struct {
    TestStep step;
    size_t offset;
    bool differs;

    int recordingLock = LAST_OVER_NO_LOCK;
} self{};

// --- Playing

const char* playbackText(uint32_t outcome) {
    constexpr const char* texts[] = {"Playback Done", "Playback Error! Queue Full",
                                     "Playback Error! Closed", "Playback Error! Rejected",
                                     "Playback Error! Aborted"};
    if (outcome < std::size(texts)) return texts[outcome];
    return outcome == AP_STATUS_KILLED ? "Playback Seqeunce Killed"
                                       : "Playback response not recognised";
}

void reportPlayback(AudioStatus outcome) {
    sidata_ReplyTextFinal(SICCTM_CMD_ID_VA_PLAYBACK, playbackText(outcome));
}

void stopPlayback() { audioPath_AbortAll(nullptr); }

// --- The test of a slot: write a pattern, read it back, have the DSP verify it

void onNote(VaNote note);
void postNote(VaNote note) { osMsg_Call<onNote>(TASK_ID_PERS, note); }

void say(const char* text) { sidata_ReplyTextInterim(SICCTM_CMD_ID_VA_SLOT_PROGRAMMING, text); }

// However it ends, the slots are to play again.
void endTest(const char* text) {
    self.step = TEST_IDLE;
    const VaResult left = va_IsProgrammingActive() ? va_LeaveProgrammingState(nullptr) : VA_OK;
    if (left != VA_OK) say(va_ErrorName(left));
    sidata_ReplyTextFinal(SICCTM_CMD_ID_VA_SLOT_PROGRAMMING, text);
}

void expect(VaResult result) {
    if (result != VA_OK) endTest(va_ErrorName(result));
}

void startTest() {
    self.step = TEST_WRITES;
    const VaResult result = va_BeginSlotProgramming(TEST_SLOT, postNote);
    const bool isEarly = result == IOAPAS_VA_ERROR_PROGRAMMING_TRANSATION_NOT_ACTIVE;
    expect(isEarly ? va_EnterProgrammingState(postNote) : result);
}

void startWriting() {
    self.offset = CHUNK;
    const VaResult result = va_BeginSlotWrite(TEST_SLOT, pattern.data(), CHUNK, postNote);
    expect(result == VA_OK ? va_WriteSlotData(TEST_SLOT, CHUNK) : result);
}

void writeOn() {
    const auto count = static_cast<uint16_t>(std::min<size_t>(CHUNK, pattern.size() - self.offset));
    if (va_WriteSlotChunk(TEST_SLOT, &pattern[self.offset], count) != count) {
        return endTest("Slot program error1 ");
    }
    self.offset += count;
    const bool isAll = self.offset == pattern.size();
    expect(isAll ? va_EndSlotWrite(TEST_SLOT) : va_WriteSlotData(TEST_SLOT, CHUNK));
}

void compareWhatHasCome() {
    uint8_t chunk[CHUNK];
    while (const uint16_t count = va_ReadSlotChunk(TEST_SLOT, chunk, sizeof chunk)) {
        const bool fits = self.offset + count <= pattern.size();
        if (fits && !std::equal(chunk, chunk + count, &pattern[self.offset])) self.differs = true;
        self.offset += count;
    }
}

void endReading() {
    compareWhatHasCome();
    if (self.differs) return endTest("Read slot failed - Compare Error");
    if (self.offset != pattern.size()) return endTest("Read slot failed - Wrong data length");
    self.step = TEST_VERIFIES;
    expect(va_VerifySlot(TEST_SLOT, postNote));
}

void readOn() {
    uint16_t ready;
    if (va_GetReadAvailable(TEST_SLOT, &ready) == VA_OK) compareWhatHasCome();
    const VaResult result = va_ReadSlotData(TEST_SLOT, CHUNK);
    if (result == VA_OK) return;
    // The transfer closes by itself when its last byte has been taken.
    if (result == IOAPAS_VA_ERROR_READ_COMPLETE || self.offset == pattern.size()) {
        return endReading();
    }
    say(va_ErrorName(result));
    endTest("Read slot notify: UNKNOWN error");
}

void startReading() {
    self.step = TEST_READS;
    self.offset = 0;
    self.differs = false;
    const VaResult result = va_BeginSlotRead(TEST_SLOT, postNote);
    if (result != VA_OK) return expect(result);
    readOn();
}

void onNote(VaNote note) {
    if (self.step == TEST_IDLE) return;
    switch (note) {
        case VA_NOTE_GLOBAL_STATE_SET:
            return startTest();
        case VA_NOTE_PROGRAMMING_READY:
            return startWriting();
        case VA_NOTE_WRITE_SPACE:
            return writeOn();
        case VA_NOTE_WRITE_COMPLETE:
            return startReading();
        case VA_NOTE_READ_DATA:
            if (self.step == TEST_READS) readOn();
            return;
        case VA_NOTE_READ_COMPLETE:
            if (self.step == TEST_READS) endReading();
            return;
        case VA_NOTE_VERIFY_PASSED:
            say(va_NoteText(note));
            return endTest("Test Command Successful");
        case VA_NOTE_READ_OVERRUN:
            return endTest(va_ErrorName(IOAPAS_VA_ERROR_DATA_OVER_RUN));
        case VA_NOTE_GLOBAL_STATE_FAILED:
        case VA_NOTE_VERIFY_FAILED:
        case VA_NOTE_DSP_TIMEOUT:
        case VA_NOTE_SLOT_EMPTY:
        case VA_NOTE_DSP_REJECT:
        case VA_NOTE_DSP_ERROR:
            return endTest(va_NoteText(note));
    }
}

constexpr const char* slotHelp[] = {
    "VOICE_ANNUNCIATION_SLOT_PROGRAMMING",
    " 517 t                         -- Test Serial Flash",
    "  ",
};

// --- The last over

enum LastOverAction : int32_t {  // in the order of their keywords
    OVER_PLAY,
    OVER_STOP,
    OVER_IS_SUPPORTED,
    OVER_TIME_AVAILABLE,
    OVER_MARK_START,
    OVER_MARK_END,
    OVER_DISABLE,
    OVER_RELEASE,
    OVER_DELETE,
    OVER_LENGTH,
    OVER_STOP_TIME,
};

constexpr const char* lastOverHelp[] = {
    "LAST_OVER_REPEAT_CONTROL",  "   p - Play",       "   s - Stop",     "   c - Check Capability",
    "   a - Check Availability", "   m - Mark Start", "   n - Mark End", "   d - Disable recording",
    "   r - Release lock",       "   x - Delete",     "   l - Length",   "   t - Stop Time",
};

void showStopTime(TestCommandResult& result) {
    tm time;
    if (!lastOver_GetStopTime(&time)) {
        return cctm_AnswerText(result, "Recording time stamp unavailable.");
    }
    sidata_PrintfText(result.values, "Date: %02d/%02d/%02d  Time: %02d:%02d:%02d", time.tm_mday,
                      time.tm_mon + 1, time.tm_year % 100, time.tm_hour, time.tm_min, time.tm_sec);
}

}  // namespace

void cmdVoice_Unsupported(const TestCommandBlock&, TestCommandResult& result) {
    cctm_AnswerText(result, UNSUPPORTED);
}

void cmdVoice_Play(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr uint32_t HOLD_MS = 50;
    result.status = TEST_STATUS_OK;
    if (cctm_Count(command) == 0) return osMsg_Call<stopPlayback>(TASK_ID_CP);
    if (!sidata_SignedInRange(command.parameters, 0, 0, UINT16_MAX)) {
        result.status = TEST_STATUS_BAD_PARAMETER;
        return;
    }
    const AudioItem item{
        .source = AUDIO_SRC_VA_SLOT,
        .done = [](AudioStatus status) { osMsg_Call<reportPlayback>(TASK_ID_PERS, status); },
        .params = {.argument = static_cast<uintptr_t>(cctm_Value(command)), .holdMs = HOLD_MS}};
    const AudioPathAnswer answer = audioPath_Enqueue(1, &item);
    if (answer != AUDIO_PATH_PLAYS) sidata_SetText(result.values, playbackText(answer));
}

void cmdVoice_SlotTest(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr int32_t TEST = 7;
    if (cctm_Count(command) == 0) return cctm_AnswerLines<slotHelp>(result);
    if (cctm_Value(command) != TEST) return cctm_AnswerText(result, UNSUPPORTED);
    if (self.step != TEST_IDLE) return cctm_AnswerText(result, va_ErrorName(IOAPAS_VA_ERROR_BUSY));
    startTest();
    cctm_AnswerLater(result);
}

void cmdVoice_LastOver(const TestCommandBlock& command, TestCommandResult& result) {
    if (cctm_Count(command) == 0) return cctm_AnswerLines<lastOverHelp>(result);
    const AudioSourceOps& player = audioSources[AUDIO_SRC_LAST_OVER];
    result.status = TEST_STATUS_OK;
    switch (static_cast<LastOverAction>(cctm_Value(command))) {
        case OVER_PLAY:
            if (!player.start({})) result.status = TEST_STATUS_REFUSED;
            return;
        case OVER_STOP:
            return player.stop();
        case OVER_IS_SUPPORTED:
            return cctm_AnswerText(result, lastOver_IsSupported()
                                               ? "Yes, recording is supported."
                                               : "No, recording is not supported.");
        case OVER_TIME_AVAILABLE:
            sidata_PrintfText(result.values, "Recording time available (x0.1Sec): %d",
                              lastOver_AvailableTime());
            return;
        case OVER_MARK_START:
            return lastOver_MarkStart();
        case OVER_MARK_END:
            return lastOver_MarkEnd();
        case OVER_DISABLE:
            return lastOver_Disable(&self.recordingLock);
        case OVER_RELEASE:
            return lastOver_Enable(&self.recordingLock);
        case OVER_DELETE:
            return lastOver_Delete();
        case OVER_LENGTH:
            sidata_PrintfText(result.values, "Current Recording length (x0.1Sec): %d",
                              lastOver_RecordingLength());
            return;
        case OVER_STOP_TIME:
            return showStopTime(result);
    }
}
