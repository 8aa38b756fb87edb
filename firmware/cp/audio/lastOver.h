// Last-over repeat: marks where the DSP's recording of what was heard last begins and ends, and
// keeps it from recording while anybody forbids that. In the CP task; requests from any task.
#pragma once
#include <cstdint>

void lastOver_Init();
void lastOver_Shutdown();

void lastOver_MarkStart();
void lastOver_MarkEnd();
void lastOver_Delete();

// The handle is the caller's, and LAST_OVER_NO_LOCK at first. There are 32 locks.
constexpr int LAST_OVER_NO_LOCK = -1;
void lastOver_Disable(int* handle);
void lastOver_Enable(int* handle);

constexpr bool lastOver_IsSupported() { return true; }
uint16_t lastOver_AvailableTime();  // 0.1 s
// The DSP tells neither how long its recording is, nor when it ended.
constexpr uint16_t lastOver_RecordingLength() { return 0; }
[[nodiscard]] bool lastOver_GetStopTime(struct tm* time);  // false: it isn't known

enum LastOverState : uint8_t {
    LoIdle_St,
    LoDeleting_St,
    LoDisabled_St,
    LoStarting_St,
    LoRecording_St,
    LoEnding_St,
    LoStartFailed_St,
    LAST_OVER_STATES,
};
LastOverState lastOver_State();

// What the DSP confirms.
void lastOver_OnStarted();
void lastOver_OnEnded();
void lastOver_OnDeleted();
