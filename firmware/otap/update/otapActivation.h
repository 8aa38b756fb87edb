// Activation and rollback of an update, over the restarts that they need: back the databases up,
// switch the images, patch the databases. Each step is noted in a record on flash before it begins,
// so the radio ends wholly old or wholly new wherever its power fails. The run is in FS_CLIENT; all
// here may also be called by PERS.
#pragma once
#include "otap/update/otapFile.h"

enum OtapState : uint32_t {
    OTAP_IDLE,
    OTAP_ACTIVATION_TO_RUN,
    OTAP_ACTIVATION_AWAITS_USER,
    OTAP_ROLLBACK_TO_RUN,
    OTAP_ACTIVATION_ENDED,
    OTAP_ROLLBACK_ENDED,
    OTAP_ACTIVATION_DEFERRED,  // until the radio is free, or to its next start
    OTAP_ROLLBACK_DEFERRED,
};

enum OtapResult : uint32_t {  // as the server hears it
    OTAP_RESULT_SUCCESS,
    OTAP_RESULT_NONE,  // yet; or the request couldn't be stored
    OTAP_RESULT_FILES,
    OTAP_RESULT_FAILED,  // a step; or there is no backup
    OTAP_RESULT_SYSTEM_CHECK,
    OTAP_RESULT_OTHER_MANIFEST,
    OTAP_RESULT_DID_NOT_START,
    OTAP_RESULT_ROLLED_BACK,
    OTAP_RESULT_PENDING,
};

enum OtapPhase : uint32_t {
    OTAP_PHASE_BACKUP = 1,
    OTAP_PHASE_DATABASE_UPDATE,
    OTAP_PHASE_DATABASE_ROLLBACK,
    OTAP_PHASE_NONE,
    OTAP_PHASE_OVERLAY_UPDATE,
    OTAP_PHASE_OVERLAY_ROLLBACK,
};

struct OtapActivationRecord {
    OtapState state = OTAP_IDLE;
    uint32_t sufi = OTAP_NO_SUFI;  // of the manifest that the state is about
    OtapResult result = OTAP_RESULT_NONE;
    uint32_t activeSufi = OTAP_NO_SUFI;
    uint32_t previousSufi = OTAP_NO_SUFI;
    bool endNoticeGiven = true;  // to the user,
    bool reported = true;        // and to the server
    bool forced = false;
    OtapPhase phase = OTAP_PHASE_NONE;

    bool hasEnded() const { return state == OTAP_ACTIVATION_ENDED || state == OTAP_ROLLBACK_ENDED; }
    bool awaitsEndNotice() const { return hasEnded() && !endNoticeGiven; }
    bool isToRun() const {
        return state == OTAP_ACTIVATION_TO_RUN || state == OTAP_ROLLBACK_TO_RUN;
    }
    bool isPending() const {
        return isToRun() || state == OTAP_ACTIVATION_DEFERRED || state == OTAP_ROLLBACK_DEFERRED;
    }
    // Nothing of an update is of use any more, unless this is so: neither the way back nor its
    // files.
    bool isActivated() const {
        return state == OTAP_ACTIVATION_ENDED && result == OTAP_RESULT_SUCCESS;
    }
    void begin(OtapState newState, uint32_t manifest, bool isForced) {
        *this = {newState, manifest, OTAP_RESULT_NONE, activeSufi, previousSufi,
                 false,    false,    isForced};
    }
};
OtapActivationRecord otap_GetActivationRecord();
bool otap_MayRollBack(const OtapActivationRecord& record);
// False: an operation is between its steps, or the store is full.
[[nodiscard]] bool otap_PutActivationRecord(const OtapActivationRecord& record);
// Whoever has programmed the radio otherwise ends all that updates have left: the way back, and
// what waits. The last one may come again.
void otap_ForgetUpdates();

// The radio restarts for it. False: as above.
[[nodiscard]] bool otap_StartOperation(bool rollback, bool forced, uint32_t sufi);

// --- At the radio's start

bool otap_OperationRunning();       // this start is for it, and not for service
void otap_CheckOperationAtStart();  // in the minimal mode
const char* otap_OperationText();   // what the display says meanwhile, also without databases

// Tells the user interface how the last one has ended, and what it can offer.
void otap_ReportOperationStatus(bool asksUser);
