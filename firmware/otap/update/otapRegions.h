// The places on flash where software is installed, each twice: the running copy, and the one that
// an update is written to. The boot loader exchanges them when their status words say so. In
// FS_CLIENT; status words and boot attempts in any task.
#pragma once
#include <cstdint>

#include "otap/update/otapStore.h"

enum OtapRegion : uint8_t {
    OTAP_REGION_LOGIC,
    OTAP_REGION_FIRMWARE,
    OTAP_REGION_DSP,
    OTAP_REGIONS
};
enum OtapCopy : bool { OTAP_RUNNING_COPY, OTAP_UPDATE_COPY };

uint32_t otap_RegionSize(OtapRegion region);
// False: that isn't inside the region, or the chip has failed.
[[nodiscard]] bool otap_RegionRead(OtapCopy copy, OtapRegion region, uint32_t offset, void* out,
                                   uint32_t length);
[[nodiscard]] bool otap_RegionWrite(OtapRegion region, uint32_t offset, const void* data,
                                    uint32_t length);  // to the update copy

// --- Status words. Firmware and DSP go together and have one pair.

enum OtapStatusPair : uint8_t { OTAP_PAIR_PROGRAMS, OTAP_PAIR_LOGIC };
constexpr OtapStatusPair OTAP_STATUS_PAIRS[] = {OTAP_PAIR_LOGIC, OTAP_PAIR_PROGRAMS};
constexpr OtapStatusPair otap_PairOf(OtapRegion region) {
    return region == OTAP_REGION_LOGIC ? OTAP_PAIR_LOGIC : OTAP_PAIR_PROGRAMS;
}

enum OtapLevel : uint32_t {  // a word advances by losing bits
    OTAP_LEVEL_ERASED,
    OTAP_LEVEL_READY,  // for a new image
    OTAP_LEVEL_TO_START,
    OTAP_LEVEL_UNUSED,
    OTAP_LEVEL_FIRST_START,
    OTAP_LEVEL_SECOND_START,
    OTAP_LEVEL_LAST_START,
    OTAP_LEVEL_CONFIRMED,
    OTAP_LEVEL_PREVIOUS,
    OTAP_LEVEL_WORTHLESS,
    OTAP_LEVEL_ERASE_ASKED,
};
OtapLevel otap_RegionStatusLevel(OtapStatusPair pair, OtapCopy copy);
bool otap_IsUpdateReady(OtapStatusPair pair);
bool otap_IsOnTrial(OtapStatusPair pair);         // the running copy has its first three starts
bool otap_HasPreviousImage(OtapStatusPair pair);  // in the update copy

enum OtapStatusOperation : uint32_t {
    OTAP_SWITCH_TO_UPDATE,
    OTAP_CONFIRM_RUNNING,
    OTAP_SWITCH_BACK,
    OTAP_DISCARD_UPDATE,
    OTAP_CARRY_OUT_ERASE,
};
// False, and nothing has changed: the pair isn't at a level for it.
bool otap_SetRegionStatus(OtapStatusPair pair, OtapStatusOperation operation);

// --- Long jobs on the update copies. False: it hasn't begun, and done isn't called.

[[nodiscard]] bool otap_StartRegionErase(OtapStatusPair pair, OtapJobDone done);
[[nodiscard]] bool otap_StartRegionCopy(OtapRegion region, OtapJobDone done);  // of the running one
[[nodiscard]] bool otap_StartRegionVerify(OtapRegion region, OtapJobDone done);

// --- The boot-attempt word keeps the databases closed while they change, and gives what an update
// has made three starts to come into service.

// Counts a start of a new software. False: the databases stay closed.
bool otap_DatabaseStartHook();
bool otap_TrialRunning();  // a new software runs and isn't confirmed yet
bool otap_BootAttemptsExhausted();
bool otap_AreDatabasesClosed();  // from the next start on
void otap_ResetBootAttempts();   // closes them
void otap_ArmBootAttempts();     // after that
void otap_ConfirmBootAttempts();
void otap_EraseBootAttempts();
