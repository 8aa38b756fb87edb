#include "service/progport/progWrite.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "cp/task/stunKill.h"
#include "dmr/conventional/dmrKeys.h"
#include "hal/board/killFlag.h"
#include "otap/update/otapActivation.h"
#include "otap/update/otapRegions.h"
#include "platform/crashDump.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"
#include "service/progport/progContacts.h"
#include "service/progport/progMemory.h"
#include "service/progport/progVoice.h"
#include "storage/config/jointChange.h"
#include "storage/config/persStore.h"
#include "storage/files/lbm.h"

namespace {

constexpr int KILL_FLAG_STAYS = 1912;

constinit struct {
    bool atWork;
    bool isLeft;  // the copy goes when the work under way ends
    ProgStep next;
    ProgCode refusal;

    LbmRequest request;
    bool isRebuilt;       // the copy was emptied
    ProgParameters data;  // of the write message, not taken yet

    PersCompletion noted;
} self{};

// --- Work that ends in another task

// The next one at the port finds nothing of it.
void endSession(ProgSession& session) {
    progPort_Abandon(session);
    session = {.isInternal = session.isInternal};
}

// False: nobody waits for it any more.
bool endWork(ProgSession& session) {
    self.atWork = false;
    if (!self.isLeft) return true;
    self.isLeft = false;
    endSession(session);
    dmrConv_ReconcileKeyStatus();  // a port that was opened again has waited
    progPort_Finish(PROG_DONE);
    return false;
}

void onStep(ProgSession* session, uint32_t status) {
    if (!endWork(*session)) return;
    const ProgCode result = status == 0 ? self.next(*session) : self.refusal;
    if (status != 0) session->atEnd = true;
    if (result != PROG_LATER) progPort_Finish(result);
}

void postStep(ParamDbEditSession*, uint32_t status, uintptr_t session) {
    osMsg_Call<onStep>(TASK_ID_FS_CLIENT, reinterpret_cast<ProgSession*>(session), status);
}

void onCopyGranted(ProgSession* session, LbmVersion* copy) {
    if (!endWork(*session)) {
        if (copy) lbm_AbandonWrite(&copy);
        return;
    }
    if (!copy) return progPort_Finish(PROG_FAILED);
    const auto context = reinterpret_cast<uintptr_t>(session);
    session->edit = paramDb_OpenEditSession(&copy, postStep, context, false);
    const ProgCode result = session->edit ? progPort_VaBeginProgramming() : PROG_FAILED;
    if (result != PROG_LATER) progPort_Finish(result);
}

// --- Values from outside

template <class Entry>
Entry takeEntry(ProgSession& session) {
    uint8_t bytes[sizeof(Entry)];
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(session.bits.take(8));
    Entry entry;
    memcpy(&entry, bytes, sizeof entry);
    return entry;
}

ProgCode writeOn(ProgSession& session);

ProgCode createTable(ProgSession& session) {
    const auto entry = takeEntry<ProgTableEntry>(session);
    if (entry.table <= PROG_TABLE_OF_FIELDS) return PROG_OUT_OF_RANGE;
    const bool asInSchema = entry.fieldCount == 0 && entry.groups != 0;
    paramDb_CreateTable(
        session.edit, entry.table,
        {.recordBits = entry.recordBits,
         .recordCount = entry.recordCount,
         .headerBytes = entry.groups,
         .fieldCount = asInSchema ? paramDb_SchemaFieldCount(session.database, entry.table)
                                  : entry.fieldCount});
    return progPort_AwaitStep(writeOn, PROG_OUT_OF_RANGE);
}

ProgCode defineFields(ProgSession& session) {
    const auto entry = takeEntry<ProgFieldEntry>(session);
    if (entry.group == 0) session.walk.field = 0;
    paramDb_DefineFields(
        session.edit, entry.table, entry.group, session.walk.field, entry.fields,
        {.width = entry.width, .countSize = entry.countSize, .count = entry.count});
    session.walk.field += entry.fields;
    return progPort_AwaitStep(writeOn, PROG_NO_FIELD);
}

// PROG_DONE: it takes more bits than there are.
ProgCode writeNextValue(ProgSession& session) {
    ParamFieldInfo& shape = session.shape;
    const ParamField field = progSession_Field(session, session.table, session.field);
    if (shape.countSize != 0 && !session.isCounted) {
        const uint32_t width = shape.countSize * 8u;
        if (session.bits.count < width) return PROG_DONE;
        const auto count = static_cast<uint32_t>(session.bits.take(width));
        if (count > shape.count) return PROG_NO_FIELD;
        session.isCounted = true;
        shape.count = static_cast<uint16_t>(count);
        paramDb_WriteCount(session.edit, field, session.record, count);
    } else {
        if (session.bits.count < shape.width) return PROG_DONE;
        const auto value = static_cast<uint32_t>(session.bits.take(shape.width));
        const auto element = static_cast<uint8_t>(session.element++);
        paramDb_WriteField(session.edit, field, session.record, element, value);
    }
    return progPort_AwaitStep(writeOn, PROG_FAILED);
}

ProgCode writeValues(ProgSession& session) {
    const ParamFieldInfo& shape = session.shape;
    while (!session.atEnd && session.element == shape.count &&
           (session.isCounted || shape.countSize == 0)) {
        const ProgCode result = progSession_NextField(session);
        if (result != PROG_DONE) return result;
    }
    if (!session.atEnd) return writeNextValue(session);
    const bool isPadding = session.bits.count < 8 && self.data.empty();
    return isPadding ? PROG_DONE : PROG_TOO_MANY_VALUES;
}

ProgCode writeOn(ProgSession& session) {
    while (session.bits.count <= 56 && !self.data.empty()) {
        session.bits.put(self.data[0], 8);
        self.data = self.data.subspan(1);
    }
    switch (session.table) {
        case PROG_TABLE_OF_TABLES:
            return session.bits.count < sizeof(ProgTableEntry) * 8 ? PROG_DONE
                                                                   : createTable(session);
        case PROG_TABLE_OF_FIELDS:
            return session.bits.count < sizeof(ProgFieldEntry) * 8 ? PROG_DONE
                                                                   : defineFields(session);
    }
    return writeValues(session);
}

// --- Write messages: what is before the sequence number, {sequence, length}, data, check byte

constexpr uint8_t NOT_CHECKED = 0x80;
constexpr uint8_t LAST_NUMBER = 127;

uint8_t numberOf(uint8_t sequence) { return sequence & ~NOT_CHECKED; }

ProgCode takeData(ProgSession& session, ProgParameters message, size_t sequenceAt) {
    const ProgCode result = progPort_CheckPart(session, message, sequenceAt);
    if (result != PROG_DONE) return result;
    const ProgParameters frame = message.subspan(sequenceAt);
    self.data = frame.subspan(2, frame[1]);
    return session.edit ? PROG_DONE : PROG_NOT_BEGUN;
}

ProgCode startStream(ProgSession& session) {
    if (session.table == PROG_TABLE_OF_ITEMS) return PROG_OUT_OF_RANGE;
    const ProgCode result = progSession_Reset(session);
    session.isWriting = result == PROG_DONE;
    return result;
}

ProgCode writeStream(ProgSession& session) {
    // Somebody may have chosen another range since the last part.
    return session.isWriting ? writeOn(session) : PROG_WRONG_SEQUENCE;
}

// --- Installation

constexpr uint8_t SETTINGS = 1, SCREENS = 2;

void noteResets(ProgSession& session) {
    if (session.database == SETTINGS) {
        progPort_EndChoices(progSession_Installed(session), session.edit);
    }
    if (session.database == SCREENS && !session.isInternal &&
        (self.isRebuilt || radioSvc_IsStunnedOrKilled())) {
        for (const PersItemDescriptor& row : persItems_table) {
            if (row.flags & PERS_ITEM_RESET) jointChange_Reset(session.edit, row.item);
        }
        if (hal_FlashToggleRead() && !hal_FlashToggleSet(false)) sysErr_Record(KILL_FLAG_STAYS);
    }
}

void onInstalled(ProgSession* session, uint32_t status) {
    jointChange_Settle();
    if (status == 0) sysErr_ForgetStops();
    session->hasInstalled |= status == 0;
    if (endWork(*session)) progPort_Finish(status == 0 ? PROG_DONE : PROG_FAILED);
}

void install(ProgSession* session) {
    paramDb_StartCommit(
        &session->edit,
        [](ParamDbEditSession*, uint32_t status, uintptr_t context) {
            osMsg_Call<onInstalled>(TASK_ID_FS_CLIENT, reinterpret_cast<ProgSession*>(context),
                                    status);
        },
        reinterpret_cast<uintptr_t>(session));
}

}  // namespace

ProgCode progPort_CheckPart(ProgSession& session, ProgParameters message, size_t sequenceAt) {
    const ProgParameters frame = message.subspan(sequenceAt);
    if (frame.size() < 3 || frame.size() < 3u + frame[1]) return PROG_WRONG_LENGTH;
    if (!(frame[0] & NOT_CHECKED) && !progPort_IsChecked(message)) return PROG_WRONG_CHECK;
    const uint8_t number = numberOf(frame[0]);
    if (number != 0 && number != session.nextWrite) return PROG_WRONG_SEQUENCE;
    session.nextWrite = number == LAST_NUMBER ? 1 : number + 1;
    return PROG_DONE;
}

ProgCode progPort_AwaitStep(ProgStep next, ProgCode refusal) {
    self.next = next;
    self.refusal = refusal;
    self.atWork = true;
    return PROG_LATER;
}

bool progPort_IsAtWork() { return self.atWork; }

void progPort_Abandon(ProgSession& session) {
    session.isWriting = false;
    if (session.edit) paramDb_CloseEdit(&session.edit);
    if (session.installed) paramDb_Release(&session.installed);
}

void progPort_Leave(ProgSession& session) {
    self.isLeft = self.atWork;
    if (!self.isLeft) endSession(session);
}

ProgCode progPort_Begin(ProgSession& session, ProgParameters) {
    progPort_Abandon(session);
    self.isRebuilt = false;
    self.request = {.owner = reinterpret_cast<uintptr_t>(&session),
                    .file = session.database,
                    .callback = [](LbmRequest* request, LbmStatus, LbmVersion* copy) {
                        osMsg_Call<onCopyGranted>(TASK_ID_FS_CLIENT,
                                                  reinterpret_cast<ProgSession*>(request->owner),
                                                  copy);
                    }};
    lbm_QueueRequest(&self.request);
    self.atWork = true;
    return PROG_LATER;
}

ProgCode progPort_InitCopy(ProgSession& session, ProgParameters parameters) {
    if (!session.edit) return PROG_NOT_BEGUN;
    session.isWriting = false;
    self.isRebuilt = true;
    paramDb_BeginSchema(session.edit, parameters[0]);
    return PROG_DONE;
}

ProgCode progPort_Write(ProgSession& session, ProgParameters parameters) {
    ProgCode result = takeData(session, parameters, 1);
    if (result == PROG_DONE && numberOf(parameters[1]) == 0) {
        result = progSession_Select(session, parameters[0]);
        if (result == PROG_DONE) result = startStream(session);
    }
    return result == PROG_DONE ? writeStream(session) : result;
}

ProgCode progPort_WriteStream(ProgSession& session, ProgParameters parameters) {
    ProgCode result = takeData(session, parameters, 0);
    if (result == PROG_DONE && numberOf(parameters[0]) == 0) {
        result = progSession_CheckRange(session);
        if (result == PROG_DONE) result = startStream(session);
    }
    return result == PROG_DONE ? writeStream(session) : result;
}

ProgCode progPort_End(ProgSession& session, ProgParameters) {
    if (!session.edit) return PROG_FAILED;
    const LbmVersion* copy = paramDb_EditHandle(session.edit);
    if (!paramDb_CheckSchema(copy) || !paramDb_CheckDigest(copy)) return PROG_WRONG_SCHEMA;
    if (!paramDb_CheckIdentity(copy)) return PROG_WRONG_IDENTITY;

    if (!persStore_BeginWrite()) return PROG_FAILED;
    // Keys come last: they leave the copy for the store, where a refused session may leave none.
    const bool isRight = (session.database != SETTINGS ||
                          progPort_KeepContacts(progSession_Installed(session), session.edit)) &&
                         dmrConv_ImportKeys(session.edit);
    if (isRight) noteResets(session);
    // Before the new settings are there, else a power cut could leave an update that changes them.
    // Only one that hasn't proved itself yet still needs the way back.
    if (isRight && !session.isInternal && !otap_TrialRunning()) otap_ForgetUpdates();
    // The flash can't do without the room that an old version of the settings takes.
    if (session.installed) paramDb_Release(&session.installed);
    self.noted = {.argument = reinterpret_cast<uintptr_t>(&session),
                  .saved = [](PersCompletion*, uintptr_t context) {
                      osMsg_Call<install>(TASK_ID_FS_CLIENT,
                                          reinterpret_cast<ProgSession*>(context));
                  }};
    persStore_EndWrite(isRight ? &self.noted : nullptr);
    if (!isRight) return PROG_FAILED;
    session.isWriting = false;
    self.atWork = true;
    return PROG_LATER;
}
