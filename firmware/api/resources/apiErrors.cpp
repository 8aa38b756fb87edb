#include "api/resources/apiErrors.h"

#include <cinttypes>
#include <cstdio>
#include <cstring>

#include "api/coap/coapExchange.h"
#include "data/ipInterface.h"
#include "data/sock.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/crashDump.h"
#include "platform/osTimer.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t CONNECT_MS = 3000;
constexpr uint32_t UNUSED_MS = 30'000;  // a connection for which nobody asks again

enum ReporterState : uint8_t {
    REPORTER_IDLE,
    REPORTER_CONNECTING,
    REPORTER_FAILED,     // which the next request is told
    REPORTER_CONNECTED,  // the next request starts the report
    REPORTER_WRITING,
};

enum ReportPart : uint8_t { PART_HEAD, PART_DUMP, PART_MIDDLE, PART_LOG, PART_TAIL, PART_NONE };

constinit struct {
    uint32_t clearer;  // the request that had both cleared last
    bool isClearing;

    ReporterState state;
    uint8_t client;
    uint8_t slot = SOCK_NO_SLOT;
    uint16_t port;
    SoftTimer* patience;
    ReportPart part;
    uint32_t position;     // in the part
    uint16_t onItsWay;     // bytes that the other side hasn't acknowledged
    char piece[1024 + 1];  // the report is sent in such pieces, one at a time
} self{};

ApiResult refuseBusy() { return api_Refuse(COAP_UNAVAILABLE, "Error reporting service busy"); }

// Whoever writes to the log clears it himself afterwards.
bool isClearing() { return self.isClearing || sysErr_LogAwaitsFormat(); }

// --- The report

void beginPart(ReportPart part) {
    self.part = part;
    self.position = 0;
}

// Puts the next piece in its place; an empty one is none.
void preparePiece() {
    constexpr size_t SIZE = sizeof self.piece;
    switch (self.part) {
        case PART_HEAD:
            snprintf(self.piece, SIZE,
                     "{\"devices\" : [{\"device type\": \"torso\",\"serial\": %" PRId32
                     ",\"errors\" : [",
                     static_cast<int32_t>(flash_FactoryValue()));
            return beginPart(PART_DUMP);
        case PART_DUMP: {
            const size_t length = sysErr_DumpReadText(self.piece, self.position, SIZE);
            self.position += static_cast<uint32_t>(length);
            if (length < SIZE - 1) beginPart(PART_MIDDLE);
            return;
        }
        case PART_MIDDLE:
            snprintf(self.piece, SIZE, "],\"event logs\" : [");
            return beginPart(PART_LOG);
        case PART_LOG: {
            const bool ended = sysErr_LogToJson(self.piece, SIZE, &self.position);
            const bool stuck = self.piece[0] == '\0';  // at a record that needs more room
            if (stuck && !ended) snprintf(self.piece, SIZE, "{}]");  // behind a comma
            if (ended || stuck) beginPart(PART_TAIL);
            return;
        }
        case PART_TAIL:
            snprintf(self.piece, SIZE, "]}]}");
            return beginPart(PART_NONE);
        case PART_NONE:
            return;
    }
}

void hangUp(ReporterState state) {
    self.state = state;
    self.slot = SOCK_NO_SLOT;
    osTimer_Stop(self.patience);
    sock_UnregisterClient(self.client);  // which closes the socket
}

void sendPiece() {
    self.piece[0] = '\0';
    while (self.piece[0] == '\0' && self.part != PART_NONE) preparePiece();
    if (self.piece[0] == '\0') return hangUp(REPORTER_IDLE);
    self.onItsWay = static_cast<uint16_t>(strlen(self.piece));
    sock_TcpWrite(self.slot, self.piece, self.onItsWay);
}

// --- The connection. What still comes of one that is closed is for nobody.

void onOpened(SocketOpened event) {
    if (event.result != SOCK_OK) return hangUp(REPORTER_FAILED);
    Be32 server;
    if (!paramDb_FillArray(dataPort_peerAddress, 0, server.bytes)) sysErr_FatalStop();
    self.slot = event.slot;
    osTimer_Start(self.patience, CONNECT_MS);
    sock_Connect({.slot = event.slot, .address = server, .port = self.port});
}

void onConnected(uint8_t slot) {
    if (slot != self.slot) return;
    osTimer_Start(self.patience, UNUSED_MS);
    self.state = REPORTER_CONNECTED;
}

void onLate() {
    if (osTimer_IsRunning(self.patience)) return;  // it has got further meanwhile
    if (self.state == REPORTER_CONNECTING) hangUp(REPORTER_FAILED);
    if (self.state == REPORTER_CONNECTED) hangUp(REPORTER_IDLE);
}

void onResult(SocketDone event) {
    if (event.slot == self.slot && event.result != SOCK_OK) hangUp(REPORTER_FAILED);
}

void onSent(uint8_t slot, uint16_t length) {
    if (slot != self.slot) return;
    self.onItsWay = static_cast<uint16_t>(self.onItsWay - length);
    if (self.onItsWay == 0) sendPiece();
}

// The server's answer isn't read.
void onReceived(SocketReceived event) {
    if (!event.buffer) return;
    if (event.slot == self.slot) sock_TcpRecved(event.slot, sock_BufferLength(event.buffer));
    sock_FreeBuffer(event.buffer);
}

constexpr SocketCallbacks callbacks = {
    .onOpened = [](const SocketOpened& event) { osMsg_Call<onOpened>(TASK_ID_PERS, event); },
    .onConnectResult = [](const SocketDone& event) { osMsg_Call<onResult>(TASK_ID_PERS, event); },
    .onWriteDone =
        [](uint8_t slot, uint16_t, SocketResult result) {
            osMsg_Call<onResult>(TASK_ID_PERS, SocketDone{slot, result});
        },
    .onConnected = [](uint8_t slot) { osMsg_Call<onConnected>(TASK_ID_PERS, slot); },
    .onSent = [](uint8_t slot, uint16_t length) { osMsg_Call<onSent>(TASK_ID_PERS, slot, length); },
    .onReceived = [](const SocketReceived& event) { osMsg_Call<onReceived>(TASK_ID_PERS, event); },
    .onError = [](const SocketDone& event) { osMsg_Call<onResult>(TASK_ID_PERS, event); },
};

ApiResult connect(const api_ErrorReportConfig& in) {
    if (in.port == 0 || in.port > UINT16_MAX) {
        return api_Refuse(COAP_BAD_REQUEST, "Bad error reporting config");
    }
    self.client = sock_RegisterClient(callbacks);
    if (self.client == SOCK_NO_CLIENT) {
        return api_Refuse(COAP_UNAVAILABLE, "No resource to create TCP client");
    }
    self.port = static_cast<uint16_t>(in.port);
    self.state = REPORTER_CONNECTING;
    sock_Open({.client = self.client, .kind = SOCK_KIND_TCP});
    return API_WAIT;
}

ApiResult requestReport(const ApiQuery&, const api_ErrorReportConfig& in, ApiAnswer& answer) {
    if (isClearing()) return API_WAIT;
    switch (self.state) {
        case REPORTER_CONNECTING:
        case REPORTER_WRITING:
            return refuseBusy();
        case REPORTER_FAILED:
            self.state = REPORTER_IDLE;
            return api_Refuse(COAP_UNAVAILABLE, "No resource to create TCP socket");
        case REPORTER_CONNECTED:
            self.state = REPORTER_WRITING;
            osTimer_Stop(self.patience);
            beginPart(PART_HEAD);
            sendPiece();
            answer.code = COAP_CREATED;
            return API_DONE;
        case REPORTER_IDLE:
            return connect(in);
    }
    __builtin_unreachable();
}

// --- What there is to report

bool isReporting() { return self.state != REPORTER_IDLE && self.state != REPORTER_FAILED; }

ApiResult getInfo(const ApiQuery&, api_ErrorInfo& out) {
    if (isClearing()) return API_WAIT;
    if (isReporting()) return refuseBusy();
    out = {.has_dump = true,
           .dump = sysErr_DumpFileExists(),
           .has_log = true,
           .log = sysErr_LogRecordCount() > 0};
    return API_DONE;
}

void onCleared() { self.isClearing = false; }

// The flash takes its time to erase the log.
void clearLog() {
    sysErr_LogFormat();
    osMsg_Call<onCleared>(TASK_ID_PERS);
}

// One request after the other, and each has its own.
ApiResult clearAll(const ApiQuery& query) {
    if (isClearing()) return API_WAIT;
    if (query.number == self.clearer) return API_DONE;
    if (coap_IsWaiting(self.clearer)) return API_WAIT;
    if (isReporting()) return refuseBusy();
    self.clearer = query.number;
    self.isClearing = true;
    sysErr_DumpDeleteAsync([] { osMsg_Call<clearLog>(TASK_ID_DATABASE); });
    return API_WAIT;
}

constexpr ApiResource resources[] = {
    {.path = "error-reporting/v0", .get = answers<getInfo>, .del = acts<clearAll>},
    {.path = "error-reporting/v0/report",
     .post = takes<requestReport>,
     .emptyText = "Bad error reporting config",
     .malformedText = "Bad error reporting config"},
};

void start() {
    self.patience = osTimer_CreateCall([] { osMsg_Call<onLate>(TASK_ID_PERS); });
}

}  // namespace

constexpr ApiFamily api_ErrorReports = {.resources = resources, .start = start};
