// Plays tones, pauses and announcements, one after the other. It takes the speaker when somebody
// asks for the first of them, and gives it back a moment after the last. In the CP task, unless
// said.
#pragma once
#include <cstdint>

void audioPath_Init();
void audioPath_Shutdown();

enum AudioSourceKind : uint32_t {
    AUDIO_SRC_PAUSE,          // argument: ms
    AUDIO_SRC_TONE_SEQUENCE,  // the address of its first ToneSequenceRecord
    AUDIO_SRC_DSP_TONE,       // plays until all is aborted; a value of the DSP
    AUDIO_SRC_VA_SLOT,        // a voice slot's number
    AUDIO_SRC_LAST_OVER,      // not supported
    AUDIO_SRC_KINDS,
};
enum AudioStatus : uint32_t {
    AP_STATUS_DONE,
    AP_STATUS_REJECTED = 3,  // it can't be played
    AP_STATUS_ABORTED,       // the DSP gave up
    AP_STATUS_KILLED = 7,    // by audioPath_AbortAll, or the speaker was taken away
};
struct AudioItemParams {
    uintptr_t argument;
    bool quickRelease;  // the speaker goes back at once
    uint32_t holdMs;    // else after so long
};
struct AudioItem {
    AudioSourceKind source;
    void (*done)(AudioStatus status);  // in the CP task; null: nobody wants to know
    AudioItemParams params;
};

enum AudioPathAnswer : uint32_t {
    AUDIO_PATH_PLAYS,
    AUDIO_PATH_NOT_STARTED = 2,
    AUDIO_PATH_BAD_REQUEST = 5,
};
// Any task. All of them or none.
[[nodiscard]] AudioPathAnswer audioPath_Enqueue(uint16_t count, const AudioItem* items);
void audioPath_AbortAll(void (*aborted)(AudioStatus status));  // null: nobody waits for it
void audioPath_SetActivityHook(void (*changed)(bool active));
void audioPath_SetToneLevel(uint8_t step);  // 0 to 5

// From the sources: the present one has ended.
void audioPath_SourceDone();
void audioPath_SourceAborted();
