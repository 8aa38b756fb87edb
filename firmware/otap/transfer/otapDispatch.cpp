#include "otap/transfer/otapDispatch.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "otap/transfer/otapBroadcast.h"
#include "otap/transfer/otapDiscovery.h"
#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapQueue.h"
#include "otap/transfer/otapReceive.h"
#include "otap/transfer/otapRegistration.h"
#include "otap/transfer/otapSend.h"
#include "otap/update/otapActivation.h"
#include "otap/update/otapCommands.h"
#include "otap/update/otapManifest.h"
#include "otap/update/otapSchedule.h"
#include "otap/update/otapStore.h"
#include "platform/sysErr.h"

namespace {

constexpr int ERROR_NOT_SAVED = 1;

struct OtapEntity {  // as it stands in its file
    uint8_t lastNs;
    uint8_t reserved[3];
    Be32 manifestSufi = OTAP_NO_SUFI;
    Be32 windowSeconds;  // within which the server wants to hear how its last command has ended
};
static_assert(sizeof(OtapEntity) == 12);

constinit struct {
    bool exists;
    uint32_t address;  // 0: the radio has none, and takes any signed manifest, but no update
    OtapEntity entity;
    void (*listener)(OtapTransferNews news, uint32_t sufi);
} self{};

struct EventRow {
    OtapTransferEvent event;
    const char* words;
    OtapTransferNews news;
};
constexpr EventRow toldEvents[] = {
    {OTAP_SENDING_STARTED, "Sending", OTAP_NEWS_SENDING},
    {OTAP_SENDING_FINISHED, "Sent", OTAP_NEWS_SENT},
    {OTAP_SENDING_FAILED, "Failed to send", OTAP_NEWS_NOT_SENT},
    {OTAP_RECEPTION_STARTED, "Receiving", OTAP_NEWS_RECEIVING},
    {OTAP_FILE_RECEIVED, "Received", OTAP_NEWS_RECEIVED},
    {OTAP_RECEPTION_FAILED, "Failed to receive", OTAP_NEWS_NOT_RECEIVED},
};

OtapPath entityPath() { return otap_UpdateStatePath("entity"); }

void otap_SaveEntity() {
    const auto saved = [](bool failed, uint32_t) {
        if (failed) sysErr_Record(ERROR_NOT_SAVED);
    };
    otap_WriteFileAsync(entityPath(), 0, &self.entity, sizeof self.entity, saved);
}

void saveAndWait() {
    if (!otap_WriteRecordFile(entityPath(), &self.entity, sizeof self.entity)) {
        sysErr_Record(ERROR_NOT_SAVED);
    }
}

void forgetRequestAndAnswer() {
    otap_DropStoredActivation();
    otap_DropLastAnswer();
}

// --- Files

// The record first: the power may fail in between, and a manifest that is known already changes it
// no more.
void takeManifest(uint32_t sufi, OtapActivationRecord record) {
    const OtapActivationRecord idle{.activeSufi = record.activeSufi,
                                    .previousSufi = record.previousSufi,
                                    .forced = record.forced};
    if (record.state != OTAP_IDLE && !otap_PutActivationRecord(idle))
        sysErr_Record(ERROR_NOT_SAVED, sufi);
    self.entity.manifestSufi = sufi;
    otap_DropStoredActivation();
    otap_SaveEntity();
    otap_Log(OTAP_LOG_CRITICAL, "New manifest %08X", sufi);
}

bool wantsManifest(uint32_t sufi) {
    if (sufi == otap_CurrentManifest()) return true;
    const OtapActivationRecord record = otap_GetActivationRecord();
    if (record.activeSufi == sufi) return false;  // it runs already
    takeManifest(sufi, record);
    return true;
}

bool wantsFile(uint32_t sufi) {
    const uint32_t manifest = otap_CurrentManifest();
    if (manifest == OTAP_NO_SUFI) {
        otap_Log(OTAP_LOG_CRITICAL, "Ignoring %08X (no valid manifest)", sufi);
        return false;
    }
    const bool isListed = otap_SchedulerHasFile(sufi);
    otap_Log(
        OTAP_LOG_CRITICAL,
        isListed ? "Accepting %08X (in manifest %08X)" : "Ignoring %08X (not in manifest %08X)",
        sufi, manifest);
    return isListed;
}

void onPutFile(uint32_t peerId, const OtapDatagram& datagram) {
    const OtapBody file = otap_Body(datagram);
    if (file.sufi == OTAP_NO_SUFI) return;
    if (self.address != 0 && !(file.isManifest ? wantsManifest(file.sufi) : wantsFile(file.sufi))) {
        return;
    }
    otap_ReceivePutFile(peerId, datagram,
                        file.isManifest || otap_ManifestIsValid(otap_CurrentManifest()));
}

void onFileReceived(uint32_t sufi) {
    if (self.address == 0) return;
    const bool isManifest = sufi == otap_CurrentManifest();
    if (isManifest || otap_SchedulerHasFile(sufi))
        return otap_SchedulerFileReceived(isManifest, sufi);
    otap_DeleteFileAsync(otap_TempDatPath(sufi));
    otap_Log(OTAP_LOG_CRITICAL, "Discarding %08X (not in manifest)", sufi);
}

// --- Commands

void keepWindow(const OtapDatagram& command) {
    const uint32_t seconds = otap_DatagramTimeout(command);
    if (seconds == self.entity.windowSeconds) return;
    self.entity.windowSeconds = seconds;
    otap_SaveEntity();
}

void onActivate(uint32_t peerId, const OtapDatagram& command) {
    keepWindow(command);
    const OtapBody body = otap_Body(command);
    otap_RequestActivation(body.sufi, peerId, body.code);
}

void onRollback(uint32_t, const OtapDatagram& command) {
    otap_DropStoredActivation();
    keepWindow(command);
    const OtapBody body = otap_Body(command);
    otap_RequestRollback(body.sufi, body.code);
}

void otap_AnswerStatusQuery(uint32_t peerId, const OtapDatagram&) {
    const OtapAnswer last = otap_ReadLastAnswer();
    otap_SendAnswer(peerId, OTAP_QUERY_STATUS_RESPONSE,
                    {.sufi = otap_GetActivationRecord().activeSufi,
                     .code = static_cast<uint8_t>(last.code),
                     .lastSufi = last.sufi});
}

struct CommandRow {
    OtapDatagramType type;
    bool needsCrc;
    void (*run)(uint32_t peerId, const OtapDatagram& datagram);
};
constexpr CommandRow commands[] = {
    {OTAP_ACTIVATE_COMMAND, true, onActivate},
    {OTAP_GET_FILE_COMMAND, false, otap_HandleGetFile},
    {OTAP_PUT_FILE_COMMAND, true, onPutFile},
    {OTAP_ROLLBACK_COMMAND, true, onRollback},
    {OTAP_QUERY_STATUS_COMMAND, false, otap_AnswerStatusQuery},
    {OTAP_GET_DISC_FILE_DATA, false, otap_OnDiscoveryRequest},
};

void dispatch(const OtapEndpoint& source, const OtapDatagram& datagram) {
    const OtapDatagramType type = otap_DatagramType(datagram);
    if (type != OTAP_REGISTER_RESPONSE && !otap_IsRegistered()) {
        return otap_RegistrationResponse(source, datagram);
    }
    if (otap_DatagramAddress(datagram) != self.address) return;
    self.entity.lastNs = otap_DatagramSequence(datagram);
    if (type == OTAP_REGISTER_RESPONSE) return otap_RegistrationResponse(source, datagram);
    const auto* row = std::ranges::find(commands, type, &CommandRow::type);
    if (row == std::end(commands)) return;
    if (row->needsCrc && otap_ChecksumKind(datagram) != OTAP_CRC_16) return;
    row->run(otap_PeerIdOfEndpoint(source), datagram);
}

}  // namespace

void otap_CreateEntity(uint32_t address) {
    self.exists = true;
    self.address = address;
    if (!otap_ReadRecordFile(entityPath(), &self.entity, sizeof self.entity)) {
        self.entity = {};
        forgetRequestAndAnswer();
        saveAndWait();
    }
    const OtapActivationRecord record = otap_GetActivationRecord();
    const bool hasNews = record.hasEnded() && !record.reported;
    otap_SetNextInterval(hasNews ? self.entity.windowSeconds * 1000 : 0);
    if (hasNews && otap_CurrentManifest() != OTAP_NO_SUFI) {
        self.entity.manifestSufi = OTAP_NO_SUFI;
        forgetRequestAndAnswer();
        otap_SaveEntity();
    }
    otap_StartScheduler(otap_OnSchedulerIdle);
    const uint32_t manifest = otap_CurrentManifest();
    if (manifest != OTAP_NO_SUFI && flashFs_Exists(otap_TempDatPath(manifest))) {
        otap_SchedulerFileReceived(true, manifest);
    }
}

void otap_DestroyEntity() {
    if (!std::exchange(self.exists, false)) return;
    OtapEntity saved;
    const bool isSaved = otap_ReadRecordFile(entityPath(), &saved, sizeof saved) &&
                         memcmp(&saved, &self.entity, sizeof saved) == 0;
    if (!isSaved) saveAndWait();
    otap_ResetReceptions();
    otap_FreeAllOutgoing();
    otap_StopScheduler();
}

bool otap_HasEntity() { return self.exists; }
uint32_t otap_CurrentManifest() { return self.entity.manifestSufi; }

void otap_HandleDatagram(const OtapEndpoint& source, const OtapPacket& packet) {
    if (!self.exists) return;
    if (otap_IsDatagramPacket(packet)) {
        OtapDatagram* datagram = otap_ParseDatagram(packet);
        if (datagram) dispatch(source, *datagram);
        otap_FreeDatagram(datagram);
        return;
    }
    OtapBroadcastPacket content;
    if (!otap_IsRegistered() || !otap_ParseBroadcastPacket(packet, &content)) return;
    const uint32_t peerId = otap_PeerIdOfEndpoint(source);
    otap_ReceiveTransferPacket(peerId, content);
    otap_HandleSenderControl(peerId, content);
}

void otap_TransferEvent(const OtapTransfer& transfer, OtapTransferEvent event) {
    if (!self.exists) return;
    if (event == OTAP_FILE_RECEIVED) onFileReceived(transfer.sufi);
    const auto* row = std::ranges::find(toldEvents, event, &EventRow::event);
    if (row == std::end(toldEvents)) {
        return otap_Log(OTAP_LOG_ALL, "Transfer %08X event=%u holes=%u/%u", transfer.sufi, event,
                        transfer.map.outstanding, transfer.map.count);
    }
    otap_Log(OTAP_LOG_NORMAL, "%s %08X", row->words, transfer.sufi);
    if (self.listener) self.listener(row->news, transfer.sufi);
    if (event == OTAP_RECEPTION_STARTED && transfer.sufi == otap_CurrentManifest()) {
        otap_ReportOperationStatus(false);  // what waited for the user is void
    }
}

void otap_SetTransferListener(void (*listener)(OtapTransferNews news, uint32_t sufi)) {
    self.listener = listener;
}
