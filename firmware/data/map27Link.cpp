#include "data/map27Link.h"

#include <algorithm>
#include <utility>

#include "data/map27Frame.h"
#include "hal/serial/streamPort.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "settings/links.h"
#include "settings/trunkOptions.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t POLL_MS = 40;
constexpr uint32_t REQUEST_MS = 1000;
constexpr uint32_t SUPERVISION_MS = 15'000;
constexpr uint32_t RETRANSMISSION_MS_AT_1_BPS = 51'800'000;
constexpr uint8_t MOST_TRANSMISSIONS = 10;
constexpr uint8_t MOST_SILENT_PERIODS = 3;
constexpr uint8_t CREDIT = 1;

constexpr size_t QUEUE_SIZE = 40;
constexpr size_t KEPT_FROM_TRACES = 8;  // places of the queue, so that messages still get through
constexpr size_t MOST_FRAMES = 4;       // one that is being written, and the latest of each type
constexpr size_t MOST_LINES_AT_PORT = 8;

enum LinkState : uint8_t { LINK_IDLE, LINK_REQUESTED, LINK_ESTABLISHED };

struct LinkParameters {
    uint8_t sizeCode;
    uint8_t window;
    uint8_t version;

    uint16_t longestPayload() const { return (sizeCode + 1) * 16; }
};
constexpr LinkParameters OWN_PARAMETERS{127, 1, 1};
static_assert((OWN_PARAMETERS.sizeCode + 1) * 16 == MAP27_LONGEST_PAYLOAD);

struct Payload {
    std::span<uint8_t> bytes;  // from osHeap_
    bool isTrace;
};

struct OutgoingFrame {
    Map27FrameType type;
    std::span<uint8_t> bytes;  // from osHeap_
    size_t written;
};

// It only sets its flag, which the next poll looks at.
struct LinkTimer {
    SoftTimer* timer;
    bool isDue;

    void start(uint32_t ms) {
        osTimer_Start(timer, ms);
        isDue = false;
    }
    void stop() {
        osTimer_Stop(timer);
        isDue = false;
    }
    bool takeExpiry() { return std::exchange(isDue, false); }
};

constinit struct {
    DeviceObject* device;
    bool isStarted;
    Map27Mode mode;
    BoundedList<Payload, QUEUE_SIZE> payloads;

    void (*onRawData)(const Map27Received& message);
    uintptr_t stream;  // counts its openings
    size_t linesAtPort;

    LinkState state;
    LinkParameters parameters;
    uint8_t peerWindow;
    uint8_t nextToSend;      // V(S)
    uint8_t unacknowledged;  // V(A)
    uint8_t nextExpected;    // V(R)
    uint8_t transmitCredit;
    uint8_t transmissionsLeft;
    uint8_t silentPeriodsLeft;
    uint8_t idleAcknowledges;
    std::span<uint8_t> outstanding;  // the payload of frame V(A), from osHeap_
    uint32_t retransmissionMs;
    BoundedList<OutgoingFrame, MOST_FRAMES> frames;
    Map27Parser parser;

    SoftTimer* poll;
    LinkTimer request;
    LinkTimer retransmission;
    LinkTimer supervision;
} self{};

bool isRaw() { return self.isStarted && self.mode == MAP27_MODE_RAW; }
bool isFramed() {
    return self.isStarted && (self.mode == MAP27_MODE_LINK || self.mode == MAP27_MODE_LINK_RESET);
}

void map27_ReportError(Map27Error error) {
    osMsg_Send(TASK_ID_PERS, Map27LinkError{.error = error});
}

void reportLink(bool isUp, uint16_t longestPayload) {
    osMsg_Send(TASK_ID_PERS, Map27LinkState{.isUp = isUp, .longestPayload = longestPayload});
}

SerialSpeed lineSpeed() {
    return paramDb_IsLoaded(1) ? static_cast<SerialSpeed>(paramDb_ReadField(ports_map27Speed))
                               : SERIAL_SPEED_9600;
}

uint32_t bitsPerSecond() {
    constexpr std::pair<SerialSpeed, uint32_t> speeds[] = {{SERIAL_SPEED_1200, 1200},
                                                           {SERIAL_SPEED_9600, 9600},
                                                           {SERIAL_SPEED_19200, 19'200},
                                                           {SERIAL_SPEED_115200, 115'200}};
    for (const auto& [code, bits] : speeds) {
        if (code == lineSpeed()) return bits;
    }
    sysErr_Record(577, lineSpeed());
    return 9600;
}

// --- Raw lines. The port's stream lives in PERS; it gets only a few at a time, the rest waits
// here.

void passLinesOn();

void onLineGone(uintptr_t stream) {
    if (stream != self.stream) return;
    self.linesAtPort--;
    passLinesOn();
}

void passLinesOn() {
    while (isRaw() && self.device && self.linesAtPort < MOST_LINES_AT_PORT &&
           !self.payloads.empty()) {
        const Payload line = self.payloads[0];
        self.payloads.dropFirst();
        self.linesAtPort++;
        dev_StreamQueueLong(
            {.device = self.device,
             .data = line.bytes.data(),
             .length = static_cast<uint32_t>(line.bytes.size()),
             .raw = line.isTrace,
             .gone = [](uintptr_t stream) { osMsg_Call<onLineGone>(TASK_ID_MAP27, stream); },
             .context = self.stream});
    }
}

void callMgr_OnMap27RawData(const StreamLine& line) {
    self.onRawData({.bytes = line.data, .size = line.length});
}

void openStream() {
    self.stream++;
    self.linesAtPort = 0;
    reportLink(true, MAP27_LONGEST_PAYLOAD);
    dev_StreamQueueShort({self.device, callMgr_OnMap27RawData, nullptr});
    passLinesOn();
}

// --- Frames to the terminal

// A terminal that is connected late must hear how things stand now, not each request that was made
// in vain: it would answer them all, and the link would never come to rest.
void dropStale(Map27FrameType type) {
    const auto isStale = [type](const OutgoingFrame& frame) {
        return frame.type == type && frame.written == 0;
    };
    OutgoingFrame* const stale = std::ranges::find_if(self.frames, isStale);
    if (stale == self.frames.end()) return;
    osHeap_Free(stale->bytes.data());
    std::rotate(stale, stale + 1, self.frames.end());
    self.frames.count--;
}

void map27_QueueFrame(Map27Header header, std::span<const uint8_t> payload = {}) {
    dropStale(header.type);
    self.frames.add({header.type, map27_BuildFrame(header, payload), 0});
}

void map27_FlushFrames() {
    if (!self.device || self.frames.empty()) return;
    OutgoingFrame& frame = self.frames[0];
    const size_t count =
        std::min<size_t>(dev_TxFree(self.device), frame.bytes.size() - frame.written);
    if (count == 0) return;
    const size_t taken = dev_Write(self.device, &frame.bytes[frame.written], count);
    if (taken > count) sysErr_Record(2417, taken, count);
    frame.written += std::min(taken, count);
    if (frame.written < frame.bytes.size()) return;
    osHeap_Free(frame.bytes.data());
    self.frames.dropFirst();
}

void sendLinkRequest(LinkParameters parameters) {
    map27_QueueFrame(
        {MAP27_LINK_REQUEST, {parameters.sizeCode, parameters.window, parameters.version}});
    self.request.start(REQUEST_MS);
}

void map27_SendAck() {
    map27_QueueFrame({MAP27_ACKNOWLEDGE, {self.nextExpected, CREDIT}});
    self.supervision.start(SUPERVISION_MS);
}

void sendOutstanding() {
    map27_QueueFrame({MAP27_TRANSFER, {self.unacknowledged, true}}, self.outstanding);
    self.retransmission.start(self.retransmissionMs);
}

void dropOutstanding() {
    self.retransmission.stop();
    osHeap_Free(std::exchange(self.outstanding, {}).data());
}

// A frame takes a poll, and a trace can keep the queue full: messages go before its lines.
std::span<uint8_t> takeNextPayload() {
    Payload* const message = std::ranges::find(self.payloads, false, &Payload::isTrace);
    if (message != self.payloads.end()) std::rotate(self.payloads.begin(), message, message + 1);
    const std::span<uint8_t> bytes = self.payloads[0].bytes;
    self.payloads.dropFirst();
    return bytes;
}

// The window is one frame, whatever credit the terminal gives: only that one can be repeated.
void sendNextPayload() {
    const bool maySend = self.state == LINK_ESTABLISHED && self.transmitCredit != 0 &&
                         self.nextToSend == self.unacknowledged;
    if (!maySend || self.payloads.empty()) return;
    self.outstanding = takeNextPayload();
    self.nextToSend++;
    self.transmitCredit--;
    self.transmissionsLeft = MOST_TRANSMISSIONS;
    sendOutstanding();
}

// --- The link's state

void map27_SetLinkState(LinkState state) {
    const bool wasUp = std::exchange(self.state, state) == LINK_ESTABLISHED;
    if (state != LINK_IDLE) self.idleAcknowledges = 0;
    if (wasUp || state == LINK_ESTABLISHED)
        reportLink(state == LINK_ESTABLISHED, self.parameters.longestPayload());
}

void map27_NegotiateLinkParameters(LinkParameters peer) {
    self.parameters = {std::min(self.parameters.sizeCode, peer.sizeCode),
                       std::min(self.parameters.window, peer.window),
                       std::min(self.parameters.version, peer.version)};
    self.peerWindow = peer.window;
}

void map27_InitLinkParameters() {
    self.nextToSend = self.unacknowledged = self.nextExpected = 1;
    self.silentPeriodsLeft = MOST_SILENT_PERIODS;
}

void establish(uint8_t credit) {
    map27_InitLinkParameters();
    self.transmitCredit = credit;
    self.request.stop();
    map27_SendAck();
    map27_SetLinkState(LINK_ESTABLISHED);
}

void requestLink(LinkState state) {
    dropOutstanding();
    self.supervision.stop();
    sendLinkRequest(self.parameters);
    map27_SetLinkState(state);
}

void resetLink() {
    self.parameters = OWN_PARAMETERS;
    requestLink(LINK_IDLE);
}

void repeatOutstanding() {
    if (--self.transmissionsLeft == 0) return resetLink();
    sendOutstanding();
}

// --- Frames from the terminal

void onLinkRequest(LinkParameters peer) {
    const bool isAcceptable = peer.sizeCode <= OWN_PARAMETERS.sizeCode &&
                              peer.window <= OWN_PARAMETERS.window &&
                              peer.version <= OWN_PARAMETERS.version;
    map27_NegotiateLinkParameters(peer);
    if (self.state == LINK_REQUESTED && isAcceptable) {
        establish(0);
    } else {
        const bool beginsAnew =
            self.state == LINK_ESTABLISHED && self.mode == MAP27_MODE_LINK_RESET;
        requestLink(beginsAnew ? LINK_IDLE : LINK_REQUESTED);
    }
    dev_FlushRx(self.device);
}

// A terminal that goes on as if the link stood gets, every third time, a request that it can't
// accept.
void onIdleAcknowledge() {
    if (++self.idleAcknowledges < 3) return sendLinkRequest(self.parameters);
    self.idleAcknowledges = 0;
    self.parameters = OWN_PARAMETERS;
    sendLinkRequest({0xFF, 0xFF, 0xFF});
}

void onAcknowledge(uint8_t expected, uint8_t credit) {
    if (self.state == LINK_IDLE) return onIdleAcknowledge();
    if (self.state == LINK_REQUESTED) return establish(credit);
    if (expected != self.nextToSend && expected != self.unacknowledged) return resetLink();
    self.silentPeriodsLeft = MOST_SILENT_PERIODS;
    self.transmitCredit = credit;
    if (expected != self.nextToSend) return repeatOutstanding();
    self.unacknowledged = expected;
    dropOutstanding();
}

void map27_DeliverReceived(std::span<const uint8_t> payload) {
    if (payload.empty()) return;
    auto* const bytes = static_cast<uint8_t*>(osHeap_Alloc(payload.size()));
    std::ranges::copy(payload, bytes);
    const auto size = static_cast<uint32_t>(payload.size());
    if (payload[0] == 2 || payload[0] == 3) {
        osMsg_Send(TASK_ID_MPT_PAI, Map27PaiReceived{.bytes = bytes, .size = size});
    } else {
        osMsg_Send(TASK_ID_PERS, Map27Received{.bytes = bytes, .size = size});
    }
}

void onTransfer(uint8_t number, std::span<const uint8_t> payload) {
    if (self.state != LINK_ESTABLISHED) return sendLinkRequest(self.parameters);
    self.silentPeriodsLeft = MOST_SILENT_PERIODS;
    const uint8_t age = self.nextExpected - number;
    if (age > self.peerWindow) return resetLink();
    if (age == 0) self.nextExpected++;
    map27_SendAck();
    if (age == 0) map27_DeliverReceived(payload);
}

void receiveOneFrame() {
    uint8_t byte;
    do {
        if (!self.device || dev_Read(self.device, &byte, 1) == 0) return;
    } while (!map27_Parse(&self.parser, byte));
    const auto [type, parameters] = self.parser.header();
    switch (type) {
        case MAP27_LINK_REQUEST:
            return onLinkRequest({parameters[0], parameters[1], parameters[2]});
        case MAP27_ACKNOWLEDGE:
            return onAcknowledge(parameters[0], parameters[1]);
        case MAP27_TRANSFER:
            return onTransfer(parameters[0], self.parser.payload());
    }
}

// --- Messages

void onSilence() {
    if (self.state != LINK_ESTABLISHED || --self.silentPeriodsLeft == 0) return resetLink();
    map27_SendAck();
}

void onPoll() {
    if (!isFramed()) {
        sysErr_Record(342, self.mode);
        return;
    }
    osTimer_Start(self.poll, POLL_MS);
    receiveOneFrame();
    if (self.request.takeExpiry() && self.state != LINK_ESTABLISHED)
        sendLinkRequest(self.parameters);
    if (self.retransmission.takeExpiry()) repeatOutstanding();
    if (self.supervision.takeExpiry()) onSilence();
    sendNextPayload();
    map27_FlushFrames();
}

void map27_ResetQueues() {
    for (const Payload& payload : self.payloads) osHeap_Free(payload.bytes.data());
    for (const OutgoingFrame& frame : self.frames) osHeap_Free(frame.bytes.data());
    self.payloads = {};
    self.frames = {};
}

void startLink() {
    if (!self.poll) {
        self.poll = osTimer_CreateEvent(MAP27_POLL);
        self.request.timer = osTimer_CreateFunction([] { self.request.isDue = true; });
        self.retransmission.timer =
            osTimer_CreateFunction([] { self.retransmission.isDue = true; });
        self.supervision.timer = osTimer_CreateFunction([] { self.supervision.isDue = true; });
    }
    map27_ResetQueues();
    self.parser.state = MAP27_WANTS_SYN;
    self.retransmissionMs = RETRANSMISSION_MS_AT_1_BPS / bitsPerSecond();
    resetLink();
    osTimer_Start(self.poll, POLL_MS);
}

void onStart(const Map27Start& start) {
    self.isStarted = true;
    self.mode = start.mode;
    self.onRawData = start.onRawData;
    if (isFramed()) startLink();
    if (isRaw() && self.device) openStream();
}

// A trace line that finds no room is lost without a word: there would be one for each.
void queuePayload(std::span<uint8_t> bytes, bool isTrace) {
    const size_t room = isTrace ? QUEUE_SIZE - KEPT_FROM_TRACES : QUEUE_SIZE;
    const bool fits =
        self.payloads.size() < room && !bytes.empty() && bytes.size() <= MAP27_LONGEST_PAYLOAD;
    if (!fits || !(isRaw() || isFramed())) {
        osHeap_Free(bytes.data());
        if (!isTrace) map27_ReportError(MAP27_ERROR_REFUSED);
        return;
    }
    self.payloads.add({bytes, isTrace});
    passLinesOn();
}

template <class Message>
void onPayload(const Message& message) {
    queuePayload({message.bytes, message.size}, Message::ID == Map27Trace::ID);
}

constexpr MsgRow messages[] = {
    on<Map27Send::ID, onPayload<Map27Send>>,       on<Map27Start::ID, onStart>,
    on<Map27Trace::ID, onPayload<Map27Trace>>,     on<MAP27_POLL, onPoll>,
    on<Map27PaiSend::ID, onPayload<Map27PaiSend>>,
};

// --- The port. This task outranks the one that hands it out: it has let go before the device is
// gone.

void usePort(DeviceObject* device) {
    self.device = device;
    if (!isRaw()) return;
    if (device) return openStream();
    reportLink(false, MAP27_LONGEST_PAYLOAD);
}

int map27_AttachSerial(DeviceObject* device, SerialOwner) {
    UartConfig config;
    dev_GetConfig(device, &config);
    config.speed = lineSpeed();
    dev_SetConfig(device, config);
    osMsg_Call<usePort>(TASK_ID_MAP27, device);
    return 0;
}

void map27_DetachSerial(DeviceObject*) { osMsg_Call<usePort>(TASK_ID_MAP27, nullptr); }

// The next one gets nothing that was meant for this one.
void onTerminalLeft() {
    if (self.state == LINK_ESTABLISHED) resetLink();
    if (!isRaw() || !self.device) return;
    reportLink(false, MAP27_LONGEST_PAYLOAD);
    openStream();
}

}  // namespace

constexpr SerialOwnerOps map27_portOps = {
    .open = map27_AttachSerial,
    .close = map27_DetachSerial,
    .left = [](DeviceObject*, bool) { osMsg_Call<onTerminalLeft>(TASK_ID_MAP27); },
};

void map27_TaskHandleMessage(const TaskMessageBody& body) {
    if (!osMsg_Dispatch<messages>(body)) sysErr_Record(377, body.id);
}

bool map27_ConfigFlagEnabled() { return paramDb_ReadField(airOptions_externalModem); }
