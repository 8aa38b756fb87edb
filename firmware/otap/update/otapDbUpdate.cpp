#include "otap/update/otapDbUpdate.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapSteps.h"
#include "otap/update/otapBackup.h"
#include "otap/update/otapManifest.h"
#include "platform/osTask.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t OWN_CHANNEL = 3, PORT_CHANNEL = 4;
constexpr uint8_t END = '\r', ESCAPE = 0x10, PROMPT = '>', BINARY = 0x80;
constexpr uint32_t LONGEST_LINE = 600;
constexpr uint32_t LOGGED_BYTES = 4;  // what follows may be a key

enum Reply : uint8_t {
    REPLY_CHECKSUM = 0xA0,
    REPLY_DATA,
    REPLY_STATUS,
    REPLY_LONG_STATUS,
    REPLY_CHALLENGE
};
constexpr uint8_t MESSAGE_WITH_STATUS = 0x92;

enum Phase : uint8_t {
    IDLE,
    CONNECTING,
    GREETED,  // next: a line without content, whose answer is whatever the port still had to say
    SYNCHRONISING,
    SENDING,
};

constinit struct {
    const SerialOwnerOps* port;

    void (*advances)();
    void (*done)(uint32_t result);  // null: no update runs
    OtapManifest list;
    size_t next;

    FsFileRecord* file;
    uint32_t position;
    uint32_t end;
    OtapLog* log;

    Phase phase;
    DeviceObject* device;
    uint8_t line[LONGEST_LINE];
    uint32_t lineLength;
    uint32_t sent;
    uint8_t reply[2];  // its first bytes tell all
    uint32_t replyLength;
    bool isEscaped;
} self{};

void otap_StartDbPatchFile();

void endFile(uint32_t result) {
    if (self.file) flashFs_FreeHandleBuffer(&self.file);
    if (result == OTAP_DB_UPDATED && self.next < self.list.count)
        return otap_Post<otap_StartDbPatchFile>();
    otap_FreeManifest(&self.list);
    std::exchange(self.done, nullptr)(result);
}

void endFeeding(uint32_t result) {
    otap_LogPrintf(self.log, OTAP_LOG_CRITICAL, "END(%u)", result);
    otap_LogClose(&self.log);
    self.phase = IDLE;
    dev_CancelRxCallback(std::exchange(self.device, nullptr));
    periph_PostRelease(PORT_CHANNEL);
    periph_PostRelease(OWN_CHANNEL);
    endFile(result);
}

// --- Lines

// With its end; 0: there is none left.
uint32_t otap_DbPatchReadLine() {
    const uint32_t most = std::min(self.end - self.position, LONGEST_LINE);
    if (most != 0) flashFs_Read(self.file, self.position, most, self.line);
    uint32_t length = 0;
    for (bool escaped = false; length < most;) {
        const uint8_t byte = self.line[length++];
        if (byte == END && !escaped) {
            self.position += length;
            return length;
        }
        escaped = byte == ESCAPE && !escaped;
    }
    return 0;
}

void logLine() {
    char text[2 * LOGGED_BYTES + 1] = "";
    for (uint32_t i = 0; i < std::min(self.lineLength, LOGGED_BYTES); i++) {
        snprintf(text + 2 * i, 3, "%02X", self.line[i]);
    }
    otap_LogPrintf(self.log, OTAP_LOG_ALL, ">%s%s", text,
                   self.lineLength > LOGGED_BYTES ? "..." : "");
}

void writeWhenIdle();

void write() {
    if (self.phase == IDLE) return;
    self.sent += dev_Write(self.device, self.line + self.sent, self.lineLength - self.sent);
    if (self.sent < self.lineLength) writeWhenIdle();
}

void writeWhenIdle() {
    const auto post = [](uintptr_t) -> uintptr_t {
        otap_Post<write>();
        return 0;
    };
    osTask_PostWhenIdle(post, 0);
}

void send(uint32_t length) {
    self.lineLength = length;
    self.sent = 0;
    writeWhenIdle();
}

void sendNextLine() {
    uint32_t length;
    do {
        length = otap_DbPatchReadLine();
    } while (length == 1);
    if (length == 0)
        return endFeeding(self.position == self.end ? OTAP_DB_UPDATED : OTAP_DB_BAD_FORMAT);
    if (!(self.line[0] & BINARY)) return endFeeding(OTAP_DB_BAD_FORMAT);
    send(length);
    logLine();
    self.advances();
}

// --- Replies

uint32_t otap_DbPatchReplyResult() {
    if (self.replyLength == 1) return OTAP_DB_UPDATED;  // the prompt alone
    const uint8_t status = self.reply[1];
    switch (self.reply[0]) {
        case REPLY_CHECKSUM:
        case REPLY_DATA: {
            if (self.line[0] != MESSAGE_WITH_STATUS) return OTAP_DB_UPDATED;
            const bool isGood = (self.line[1] == 0 && (status == 0 || status == 5)) ||
                                (self.line[1] == 1 && (status == 0 || status == 2));
            return isGood ? OTAP_DB_UPDATED : OTAP_DB_BAD_STATUS;
        }
        case REPLY_STATUS:
        case REPLY_LONG_STATUS:
            return status;
        case REPLY_CHALLENGE:
            return OTAP_DB_LOCKED;
    }
    return OTAP_DB_BAD_REPLY;
}

void onPrompt() {
    const uint32_t result = otap_DbPatchReplyResult();
    self.replyLength = 0;
    switch (self.phase) {
        case IDLE:
        case CONNECTING:
            return;
        case GREETED:
            self.phase = SYNCHRONISING;
            self.line[0] = END;
            return send(1);
        case SYNCHRONISING:
            self.phase = SENDING;
            return sendNextLine();
        case SENDING:
            return result == OTAP_DB_UPDATED ? sendNextLine() : endFeeding(result);
    }
}

void receive() {
    uint8_t byte;
    while (self.device && dev_Read(self.device, &byte, 1) == 1) {
        const bool wasEscaped = std::exchange(self.isEscaped, false);
        if (byte == ESCAPE && !wasEscaped) {
            self.isEscaped = true;
            continue;
        }
        if (self.replyLength < sizeof self.reply) self.reply[self.replyLength] = byte;
        self.replyLength++;
        if (byte == PROMPT && !wasEscaped) onPrompt();
    }
    if (self.device) dev_SetRxCallback(self.device, 1, 0, [](uintptr_t) { otap_Post<receive>(); });
}

// --- The cable. The port greets once it has been opened, so its end comes second.

void onOwnEndOpen(DeviceObject* device) {
    self.device = device;
    self.replyLength = 0;
    self.isEscaped = false;
    self.phase = GREETED;
    receive();
}

int openOwnEnd(DeviceObject* device, SerialOwner) {
    otap_Post<onOwnEndOpen>(device);
    return 0;
}

int openPortsEnd(DeviceObject* device, SerialOwner owner) {
    DeviceObject* const ends[] = {periph_ChannelDevice(OWN_CHANNEL), device};
    dev_SetGroup(ends, std::size(ends));
    return self.port->open(device, owner);
}

constexpr SerialOwnerOps ownEnd = {.open = openOwnEnd, .close = [](DeviceObject*) {}};
constexpr SerialOwnerOps portsEnd = {
    .open = openPortsEnd, .close = [](DeviceObject* device) { self.port->close(device); }};

void otap_FeedDbPatch(OtapOpenFile& patch) {
    self.position = flashFs_HandleValue(patch.file);
    self.end = patch.end;
    self.file = std::exchange(patch.file, nullptr);
    self.log = otap_LogOpen("dbpatch", otap_GetLogLevel());
    otap_LogPrintf(self.log, OTAP_LOG_CRITICAL, "PATCHING");
    self.phase = CONNECTING;
    periph_PostToLowLatency(OWN_CHANNEL, SERIAL_OWNER_DATABASE_UPDATER, &ownEnd);
    periph_PostToLowLatency(PORT_CHANNEL, SERIAL_OWNER_PROGRAMMING, &portsEnd);
}

void otap_StartDbPatchFile() {
    const OtapPath path = otap_PathOfListedFile(self.list.items[self.next++].sufi);
    OtapOpenFile patch(path);
    if (!patch.header || !self.port) {
        otap_Log(OTAP_LOG_ALL, "DbUpdate: Unable to open file %s", path.text);
        return endFile(OTAP_DB_NOT_OPENED);
    }
    uint8_t version = UINT8_MAX;
    if (!patch.read(&version, sizeof version) || version != 0) {
        otap_Log(OTAP_LOG_ALL, "DbUpdate: Format was incorrect %u", version);
        return endFile(OTAP_DB_BAD_FORMAT);
    }
    otap_Log(OTAP_LOG_ALL, "%s", path.text);
    if (patch.left() == 0) return endFile(OTAP_DB_UPDATED);
    otap_FeedDbPatch(patch);
    otap_Log(OTAP_LOG_ALL, "DbUpdate: Update Started");
}

}  // namespace

void otap_SetProgrammingPort(const SerialOwnerOps* port) { self.port = port; }

void otap_StartDbUpdate(uint32_t manifest, void (*advances)(), void (*done)(uint32_t result)) {
    if (self.done) sysErr_FatalStop();
    if (!otap_BuildPatchList(manifest, OTAP_FILE_DATABASE_PATCH, &self.list)) {
        otap_Log(OTAP_LOG_ALL, "DbUpdate: Couldn't build the patch list");
        return done(OTAP_DB_NO_LIST);
    }
    self.advances = advances;
    self.done = done;
    self.next = 0;
    if (self.list.count == 0) {
        otap_Log(OTAP_LOG_ALL, "DbUpdate: No patches in the patch list (for me)");
        return endFile(OTAP_DB_NO_PATCHES);
    }
    osMsg_PostCall(TASK_ID_FS_CLIENT, otap_StartDbPatchFile);
}
