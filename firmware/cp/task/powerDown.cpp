#include "cp/task/powerDown.h"

#include <iterator>

#include "cp/audio/alertTones.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "data/dataLink.h"
#include "hal/power/boardStart.h"
#include "otap/transfer/otapEntity.h"
#include "pers/calls/callHistory.h"
#include "pers/calls/receivedCall.h"
#include "pers/core/modes.h"
#include "pers/core/supplyLoss.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/lines/inputFunctions.h"
#include "pers/messages/openLines.h"
#include "pers/talk/monitorLevel.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osTimer.h"
#include "storage/config/persStore.h"
#include "storage/files/flashFs.h"
#include "storage/files/lbm.h"
#include "storage/files/smlog.h"

namespace {

constexpr uint32_t LONGEST_MS = 5000;

constinit struct {
    bool underway;
    PowerDownKind kind = POWER_DOWN_TO_RESTART;
    SoftTimer* guard;

    PowerDownClient clients[6];
    uint32_t clientCount;
    uint32_t clientsAwaited;
    bool awaitsClients;

    bool storing;
    PersCompletion storeSaved;
    FsRequest filesSynced;
    bool flushed;    // all that was to be kept is on flash
    bool confirmed;  // by the radio's own user interface

    bool requested;
    bool inhibited;
} self{};

// --- The last step

void finish() {
    // A moment later the same button would have woken it.
    if (self.kind != POWER_DOWN_AT_ONCE && inFn_IsCalledLate()) {
        osTask_SetWokenByLine(true);
        osTask_RestartToBootLoader();
    }
    switch (self.kind) {
        case POWER_DOWN_TO_STANDBY:
        case POWER_DOWN_UNATTENDED:
        case POWER_DOWN_AT_ONCE:
            osTask_PowerDown(false);
        case POWER_DOWN_BY_IGNITION:
            // It was off for a moment, as when an engine starts. Who has called for help goes on.
            if (hal_IsPowerGood()) osTask_RestartToBootLoader();
            osTask_PowerDown(true);
        case POWER_DOWN_TO_RESTART:
        case POWER_DOWN_HELD:
            osTask_RestartToBootLoader();
    }
}
void postFinish() { osMsg_Call<finish>(TASK_ID_PERS); }

void finishWhenComplete() {
    if (self.flushed && self.confirmed && osTimer_Stop(self.guard)) finish();
}

// --- Settings and files, once the channel has stopped

void onFlushed() {
    self.flushed = true;
    finishWhenComplete();
}
void postFlushed() { osMsg_Call<onFlushed>(TASK_ID_PERS); }

void syncFiles(PersCompletion*, uintptr_t) {
    self.filesSynced.done = [](FsStatus, FsFileRecord*, FsRequest*) { lbm_Sync(postFlushed); };
    flashFs_RequestSync(&self.filesSynced);
}

void onChannelStopped() {
    if (self.storing) return;
    self.storing = true;
    if (persStore_BeginWrite()) {
        self.storeSaved.saved = syncFiles;
        persStore_EndWrite(&self.storeSaved);
    } else {
        syncFiles(nullptr, 0);
    }
}

void onUnitReady(const PowerDownReady& message) {
    if (!baseLib_IsOwnUnitAddress(message.receiverUnit)) return;
    (message.confirmed ? self.confirmed : self.flushed) = true;
    finishWhenComplete();
}

constexpr MsgRow messages[] = {
    on<CP_STOPPED, onChannelStopped>,
    on<PERS_REQUEST_BOOT_LOADER, osTask_RestartToBootLoader>,
    on<PowerDownReady::ID, onUnitReady>,
};

// --- Modules and the channel

void storeByte(PersItem item, uint8_t value) { persStore_SaveItem(item, &value, sizeof value); }

void stopChannel() {
    pers_PostRequest1c9c(OutputRequest{.function = OUTPUT_FN_RADIO_ON, .active = false});
    dataLink_CloseAll();
    if (rxCall_IsInCall()) chanLevel_StaysOpen();  // he may answer behind an engine start
    // The call log takes nothing more in the mode that follows.
    rxCall_RequestEnd(RX_END_MISSED);
    callSess_FlushMissedCandidate();
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_STOP, self.kind == POWER_DOWN_TO_STANDBY);
    sysman_EnterShutdownMode();
    if (self.kind != POWER_DOWN_TO_RESTART) supplyLoss_OnSwitchOff();
    if (self.kind == POWER_DOWN_TO_STANDBY) storeByte(PERS_ITEM_POWERED_DOWN, 0);
    if (self.kind == POWER_DOWN_AT_ONCE) storeByte(PERS_ITEM_REPORT_PENDING, 1);
}
void postStopChannel() { osMsg_Call<stopChannel>(TASK_ID_PERS); }

void endAlerts() {
    self.awaitsClients = false;
    alertQ_Pause(self.kind == POWER_DOWN_AT_ONCE, postStopChannel);
}

void onClientDone() {
    if (self.clientsAwaited-- == 0 && self.awaitsClients) endAlerts();
}
void postClientDone() { osMsg_Call<onClientDone>(TASK_ID_PERS); }

void askClients() {
    otap_PostEntityShutdown();
    smlog_Stop();
    // Whoever has switched the radio off thinks that it is.
    osMsg_Send(TASK_ID_CP, AudioInhibit{.source = AUDIO_SERIAL_SILENCE, .on = true});
    self.clientsAwaited = self.clientCount;
    self.awaitsClients = true;
    for (uint32_t i = 0; i < self.clientCount; i++) self.clients[i](postClientDone);
    postClientDone();
}

}  // namespace

void powerDown_Start(PowerDownKind kind) {
    osTask_AssertCurrent(TASK_ID_PERS);
    // A supply that fails doesn't wait for modules that take their time.
    if (self.awaitsClients && kind == POWER_DOWN_AT_ONCE) {
        if (self.kind != POWER_DOWN_BY_IGNITION) self.kind = kind;  // that may have come back
        return endAlerts();
    }
    if (self.underway && self.kind != POWER_DOWN_HELD) return;
    self.underway = true;
    self.kind = kind;
    if (kind == POWER_DOWN_HELD) return;
    self.guard = osTimer_CreateFunction(postFinish);
    osTimer_Start(self.guard, LONGEST_MS);
    if (kind == POWER_DOWN_AT_ONCE) {
        endAlerts();
    } else {
        askClients();
    }
}

// Nothing else is worth the wait: somebody pays for a telephone line that stays open.
void powerDown_OnIgnition() {
    const bool maySkip = self.awaitsClients && self.kind == POWER_DOWN_BY_IGNITION;
    if (maySkip && !openLine_IsHangingUpAll()) endAlerts();
}

bool powerDown_IsUnderway() { return self.underway; }
bool powerDown_IsByIgnition() { return self.underway && self.kind == POWER_DOWN_BY_IGNITION; }

bool powerDown_RegisterClient(PowerDownClient client) {
    if (self.underway) return false;
    osTask_AssertCurrent(TASK_ID_PERS);
    if (self.clientCount >= std::size(self.clients)) {
        sysErr_FatalStop(self.clientCount, std::size(self.clients));
    }
    self.clients[self.clientCount++] = client;
    sysErr_KeepWords(CRASH_WORDS_RADIO_SERVICE_STARTS, &self.clientCount);
    return true;
}

void powerDown_SendRequest(RestartReason reason) { pers_Post(RestartRequest{.reason = reason}); }

void powerDown_RequestOnce() {
    if (self.requested || self.inhibited) return;
    self.requested = true;
    powerDown_SendRequest(RESTART_ASKED_FOR);
}
void powerDown_SetInhibit(bool on) { self.inhibited = on; }

void powerDown_OnShutdownMessage(const TaskMessageBody& body) { osMsg_Dispatch<messages>(body); }
