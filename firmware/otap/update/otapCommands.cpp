#include "otap/update/otapCommands.h"

#include "cp/speaker/audioArb.h"
#include "cp/transmit/txEngine.h"
#include "hal/board/boardId.h"
#include "otap/transfer/otapDispatch.h"
#include "otap/transfer/otapEntity.h"
#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapQueue.h"
#include "otap/transfer/otapReceive.h"
#include "otap/transfer/otapRegistration.h"
#include "otap/transfer/otapSend.h"
#include "otap/transfer/otapSteps.h"
#include "otap/update/otapActivation.h"
#include "otap/update/otapBackup.h"
#include "otap/update/otapManifest.h"
#include "otap/update/otapSchedule.h"
#include "pers/interface/modeMessages.h"
#include "platform/sysErr.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"

namespace {

constexpr int ERROR_NOT_STORED = 1;
constexpr uint32_t LOOK_MS = 1000;
constexpr uint32_t FREE_LOOKS = 5;  // in a row: so long who has talked awaits an answer
constexpr uint32_t MOST_LOOKS = 600;

struct StoredActivation {
    Be32 peerId;
    Be32 sufi;  // OTAP_NO_SUFI: none waits
    Be32 type;
};

constinit struct {
    bool answerBusy;
    PersCompletion answerSaved;
    bool requestBusy;
    PersCompletion requestSaved;
    SoftTimer* lookTimer;  // null: nothing waits until the radio is free
    uint32_t looks, freeLooks;
} self{};

// --- Stored items

template <class Item>
Item read(PersItem item) {
    Item value;
    persStore_ReadItem(item, &value, sizeof value);
    return value;
}

// Then runs Saved in FS_CLIENT, with the completion's argument. False: the store isn't there.
template <auto Saved, class Item>
bool store(PersItem item, const Item& value, PersCompletion* completion, uintptr_t argument = 0) {
    if (!persStore_BeginWrite()) return false;
    persStore_WriteItem(item, &value, sizeof value);
    completion->argument = argument;
    completion->saved = [](PersCompletion*, uintptr_t passed) { otap_Post<Saved>(passed); };
    persStore_EndWrite(completion);
    return true;
}

template <class Item>
void drop(PersItem item) {
    if (read<Item>(item).sufi == OTAP_NO_SUFI || !persStore_BeginWrite()) return;
    persStore_InvalidateItem(item);
    persStore_EndWrite();
}

// --- Answers

void sendStoredAnswer(uintptr_t type) {
    self.answerBusy = false;
    const OtapAnswer answer = otap_ReadLastAnswer();
    if (answer.sufi == OTAP_NO_SUFI) return;
    otap_SendAnswer(OTAP_SERVER, static_cast<OtapDatagramType>(type),
                    {.sufi = answer.sufi, .code = static_cast<uint8_t>(answer.code)});
}

// One that comes while another is being stored is dropped: the server repeats its command.
void otap_QueueOperationAnswer(OtapResult code, uint32_t sufi, OtapDatagramType type) {
    if (self.answerBusy) return;
    self.answerBusy = store<sendStoredAnswer>(PERS_ITEM_OTAP_ANSWER, OtapAnswer{sufi, code},
                                              &self.answerSaved, type);
}

OtapResult logged(OtapResult result, const char* format, uint32_t sufi, uint32_t other = 0) {
    otap_Log(OTAP_LOG_CRITICAL, format, sufi, other);
    return result;
}

// --- Activation

// OTAP_RESULT_PENDING: nothing speaks against it.
OtapResult otap_CheckActivation(const OtapActivationRecord& record, uint32_t sufi) {
    if (record.sufi == sufi && record.hasEnded()) {
        const bool isBack = record.state == OTAP_ROLLBACK_ENDED;
        return logged(isBack ? OTAP_RESULT_ROLLED_BACK : record.result, "Already activated %08X",
                      sufi);
    }
    const uint32_t manifest = otap_CurrentManifest();
    if (sufi == manifest) {
        switch (otap_VerifyManifest(sufi, true)) {
            case OTAP_FILE_PROBLEMS:
                return logged(OTAP_RESULT_FILES, "Cannot activate %08X (file content problems)",
                              sufi);
            case OTAP_SYSTEM_CHECK_FAILED:
                return logged(OTAP_RESULT_SYSTEM_CHECK,
                              "Cannot activate %08X (system check failed)", sufi);
            case OTAP_MANIFEST_PASSES:
                break;
        }
    }
    switch (sufi == manifest ? otap_SchedulerStatus(sufi) : OTAP_NOT_SCHEDULED) {
        case OTAP_NOT_SCHEDULED:
            return logged(OTAP_RESULT_OTHER_MANIFEST, "Cannot activate %08X (manifest is %08X)",
                          sufi, manifest);
        case OTAP_NOT_PREPARED:
            return logged(OTAP_RESULT_FAILED, "Cannot activate %08X (pre-patching failed)", sufi);
        case OTAP_BEING_PREPARED:
            break;
        case OTAP_PREPARED:
            if (otap_HasRoomForBackups()) break;
            return logged(OTAP_RESULT_FAILED, "Cannot activate %08X (no room for a backup)", sufi);
    }
    return OTAP_RESULT_PENDING;
}

void onRequestSaved(uintptr_t) {
    self.requestBusy = false;
    const uint32_t sufi = read<StoredActivation>(PERS_ITEM_OTAP_REQUEST).sufi;
    if (sufi != OTAP_NO_SUFI)
        otap_QueueOperationAnswer(OTAP_RESULT_PENDING, sufi, OTAP_ACTIVATE_RESPONSE);
}

void awaitPreparation(const StoredActivation& request) {
    if (self.requestBusy) return;
    otap_Log(OTAP_LOG_CRITICAL, "Cannot activate %08X (not ready)", uint32_t{request.sufi});
    self.requestBusy = store<onRequestSaved>(PERS_ITEM_OTAP_REQUEST, request, &self.requestSaved);
}

// Both: the operation is for later, and the user interface hears of it.
bool putOff(OtapState state, uint32_t sufi, bool asksUser) {
    OtapActivationRecord record = otap_GetActivationRecord();
    record.begin(state, sufi, state != OTAP_ACTIVATION_AWAITS_USER);
    if (!otap_PutActivationRecord(record)) return false;
    otap_ReportOperationStatus(asksUser);
    return true;
}

// --- A restart would take its user from whom he talks or listens to, and from help

// In a call also while nobody speaks.
bool isInUse() { return cp_IsTransmitBusy() || !audioArb_IsIdle() || otap_IsInCall(); }

void startWhenFree() {
    if (!self.lookTimer) return;
    const bool isAllowed = otap_OperationAllowed();
    // A carrier may stand for ever.
    const bool isFree = isAllowed && !(self.looks < MOST_LOOKS ? isInUse() : otap_IsTalking());
    self.looks = isAllowed ? self.looks + 1 : 0;
    self.freeLooks = isFree ? self.freeLooks + 1 : 0;
    if (self.freeLooks < FREE_LOOKS) return osTimer_Start(self.lookTimer, LOOK_MS);
    const OtapActivationRecord record = otap_GetActivationRecord();
    const bool rollsBack = record.state == OTAP_ROLLBACK_DEFERRED;
    if (!rollsBack && record.state != OTAP_ACTIVATION_DEFERRED) return;
    if (!otap_StartOperation(rollsBack, record.forced, record.sufi))
        sysErr_Record(ERROR_NOT_STORED, record.sufi);
}

// False: it is to be put off.
bool mayStart(uint32_t type) {
    if (self.lookTimer) osTimer_Delete(&self.lookTimer);
    if (type != OTAP_AT_ONCE) return false;
    if (otap_OperationAllowed() && !isInUse()) return true;
    otap_StartWhenFree();
    return false;
}

void activate(uint32_t sufi, uint32_t type) {
    const bool atOnce = mayStart(type);
    const bool isUsers = type == OTAP_ASK_USER || type == OTAP_WHEN_USER_WANTS;
    const bool taken =
        atOnce ? otap_StartOperation(false, true, sufi)
               : putOff(isUsers ? OTAP_ACTIVATION_AWAITS_USER : OTAP_ACTIVATION_DEFERRED, sufi,
                        type == OTAP_ASK_USER);
    const OtapResult result =
        taken ? logged(OTAP_RESULT_PENDING, "Pending activation %08X", sufi)
              : logged(OTAP_RESULT_NONE, "Could not store activation %08X", sufi);
    if (!atOnce || !taken) otap_QueueOperationAnswer(result, sufi, OTAP_ACTIVATE_RESPONSE);
}

void otap_RetryStoredActivation() {
    const auto request = read<StoredActivation>(PERS_ITEM_OTAP_REQUEST);
    if (!otap_HasEntity() || request.sufi == OTAP_NO_SUFI) return;
    if (otap_RequestActivation(request.sufi, request.peerId, request.type))
        otap_DropStoredActivation();
}

// --- Rollback

OtapResult otap_CheckRollback(const OtapActivationRecord& record, uint32_t sufi) {
    if (record.sufi == sufi && record.state == OTAP_ROLLBACK_ENDED) {
        return logged(record.result, "Already rolled back %08X", sufi);
    }
    if (record.activeSufi != sufi || sufi == OTAP_NO_SUFI) {
        return logged(OTAP_RESULT_OTHER_MANIFEST, "Cannot rollback %08X (not active)", sufi);
    }
    return otap_AllBackupsExist() ? OTAP_RESULT_PENDING
                                  : logged(OTAP_RESULT_FAILED, "No backup for %08X", sufi);
}

// A radio without a display asks nobody.
uint32_t typeOnThisBoard(uint32_t type) { return hal_HasDisplay() ? type : uint32_t{OTAP_AT_ONCE}; }

bool startForUser(uint32_t operation) {
    const OtapActivationRecord record = otap_GetActivationRecord();
    if (operation == OTAP_ROLL_BACK) {
        return otap_MayRollBack(record) && otap_StartOperation(true, false, record.activeSufi);
    }
    const bool waits = record.state == OTAP_ACTIVATION_TO_RUN ||
                       record.state == OTAP_ACTIVATION_AWAITS_USER ||
                       record.state == OTAP_ACTIVATION_DEFERRED;
    return operation == OTAP_ACTIVATE && waits && otap_StartOperation(false, false, record.sufi);
}

}  // namespace

bool otap_RequestActivation(uint32_t sufi, uint32_t peerId, uint32_t type) {
    otap_Log(OTAP_LOG_NORMAL, "Activation type %u for %08X", type, sufi);
    const OtapResult result = otap_CheckActivation(otap_GetActivationRecord(), sufi);
    if (result != OTAP_RESULT_PENDING) {
        otap_QueueOperationAnswer(result, sufi, OTAP_ACTIVATE_RESPONSE);
    } else if (otap_SchedulerStatus(sufi) == OTAP_BEING_PREPARED) {
        awaitPreparation({peerId, sufi, type});
        return false;
    } else {
        activate(sufi, typeOnThisBoard(type));
    }
    return true;
}

void otap_RequestRollback(uint32_t sufi, uint32_t type) {
    otap_Log(OTAP_LOG_NORMAL, "Rollback type %u for %08X", type, sufi);
    OtapResult result = otap_CheckRollback(otap_GetActivationRecord(), sufi);
    if (result == OTAP_RESULT_PENDING) {
        const bool atOnce = mayStart(typeOnThisBoard(type));
        const bool taken = atOnce ? otap_StartOperation(true, true, sufi)
                                  : putOff(OTAP_ROLLBACK_DEFERRED, sufi, false);
        if (atOnce && taken) return otap_Log(OTAP_LOG_CRITICAL, "Pending rollback %08X", sufi);
        result = taken ? logged(OTAP_RESULT_PENDING, "Pending rollback for %08X", sufi)
                       : logged(OTAP_RESULT_NONE, "Could not store rollback for %08X", sufi);
    }
    otap_QueueOperationAnswer(result, sufi, OTAP_ROLLBACK_RESPONSE);
}

void otap_RunOperation(uint32_t operation) {
    OtapNotice notice{.operation = static_cast<OtapOperationCode>(operation),
                      .outcome = OTAP_FAILED,
                      .failure = OTAP_FAILURE_NOT_POSSIBLE};
    if (!otap_OperationAllowed()) {
        notice.failure = OTAP_FAILURE_NOT_ALLOWED;
    } else if (startForUser(operation)) {
        notice.outcome = OTAP_RUNS;
        notice.failure = OTAP_FAILURE_NONE;
    }
    pers_Post(notice);
}

bool otap_RunForced(bool rollback, uint32_t sufi) {
    // A radio that has started with its test console serves nobody else, and knows of no update
    // yet.
    if (!rollback && !otap_HasEntity() && paramDb_ReadField(otap_on) != 0)
        otap_CreateEntity(paramDb_ReadField(otap_unit));
    const OtapActivationRecord record = otap_GetActivationRecord();
    const bool isReady = rollback ? otap_CheckRollback(record, sufi) == OTAP_RESULT_PENDING
                                  : otap_CheckActivation(record, sufi) == OTAP_RESULT_PENDING &&
                                        otap_SchedulerStatus(sufi) == OTAP_PREPARED;
    return isReady && otap_StartOperation(rollback, true, sufi);
}

void otap_ReportOperationResult() {
    if (!otap_HasEntity()) return;
    if (!otap_IsRegistered()) {
        otap_ResetReceptions();
        return otap_FreeAllOutgoing();
    }
    OtapActivationRecord record = otap_GetActivationRecord();
    if (!record.hasEnded() || record.reported) return;
    const bool isBack = record.state == OTAP_ROLLBACK_ENDED;
    otap_QueueOperationAnswer(record.result, record.sufi,
                              isBack ? OTAP_ROLLBACK_RESPONSE : OTAP_ACTIVATE_RESPONSE);
    record.reported = true;
    if (!otap_PutActivationRecord(record)) sysErr_Record(ERROR_NOT_STORED, record.sufi);
}

void otap_StartWhenFree() {
    self.looks = self.freeLooks = 0;
    if (!self.lookTimer) self.lookTimer = otap_NewTimer<startWhenFree>();
    osTimer_Start(self.lookTimer, LOOK_MS);
}

void otap_OnSchedulerIdle() { otap_Post<otap_RetryStoredActivation>(); }

OtapAnswer otap_ReadLastAnswer() { return read<OtapAnswer>(PERS_ITEM_OTAP_ANSWER); }
void otap_DropLastAnswer() { drop<OtapAnswer>(PERS_ITEM_OTAP_ANSWER); }
void otap_DropStoredActivation() { drop<StoredActivation>(PERS_ITEM_OTAP_REQUEST); }
