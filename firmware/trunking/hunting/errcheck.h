// The error check: counts the bad frames of a control channel in windows, and says whether it can
// be used. In the CP task, where the callback runs too; the MPT task has the posts.
#pragma once
#include <cstdint>

enum ErrCheckSet : uint32_t {
    ERRCHECK_PROBE = 1,    // good after so many clean windows, bad with the first bad one
    ERRCHECK_SERVICE = 2,  // bad so many windows after the first bad one began
};
enum ErrCheckMode : uint32_t {
    ERRCHECK_ONCE = 0,
    ERRCHECK_CONTINUOUS = 1,   // begins anew after each verdict, and tells only the set's rare one
    ERRCHECK_UNSTOPPABLE = 2,  // once; only a reset ends it before its verdict
};
struct ErrCheckConfig {
    ErrCheckSet set;
    ErrCheckMode mode;
    uint32_t supervisionMs;  // 0: none
};

enum ErrCheckVerdict : uint32_t { ERRCHECK_BAD = 1, ERRCHECK_GOOD = 2, ERRCHECK_SILENT = 3 };
using ErrCheckFn = void (*)(ErrCheckVerdict verdict);

void errcheck_Arm(const ErrCheckConfig& config, bool searching, ErrCheckFn callback);
void errcheck_Start();
void errcheck_OnFrame(bool bad);
void errcheck_StopUnlessMode2();  // ERRCHECK_UNSTOPPABLE
void errcheck_Reset();

void errcheck_PostArm(const ErrCheckConfig& config, bool searching, ErrCheckFn callback);
void errcheck_PostStart();
void errcheck_PostFrame(bool bad);
void errcheck_PostReset();
