#include "cp/signalling/linkDrivers.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "cp/channel/ctxKind.h"
#include "cp/signalling/convData.h"
#include "cp/signalling/linkPort.h"
#include "cp/signalling/modemClient.h"
#include "cp/speaker/audioArb.h"
#include "cp/speaker/outputProfile.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "platform/BaseLibrary/bitRecord.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osTimer.h"
#include "settings/links.h"
#include "storage/config/paramDb.h"
#include "trunking/codewords/mptCodeword.h"

namespace {

struct SlotHead {
    uint8_t slotClass;
    uint16_t slot;
    uint32_t identity;
};
constexpr BitMember<SlotHead> slotHeadBits[] = {
    {1, 2, &SlotHead::slotClass}, {3, 12, &SlotHead::slot}, {13, 32, &SlotHead::identity}};

struct SlotAnswer {
    uint8_t head[4];  // counts in the check, and isn't sent
    uint8_t data[10];
    Be16 check;
};
struct SlotCall {
    uint8_t bytes[12];  // they begin like an answer's head
    Be16 check;
};

struct Driver;
struct Port : DataLinkPort {
    const Driver* driver;  // null: free
    uint16_t frameLength;
    bool scrambles;
    uint32_t idleMs;
    SlotHead own;
    TimeoutHolder slotTimer;
};

struct Driver {
    void (*create)(Port& port, uint16_t record);
    void (*write)(Port& port, std::span<const uint8_t> data);
    void (*frame)(Port& port);                // has been received
    void (*key)(Port& port, bool transmits);  // null: it finds its own time
};

constinit struct {
    Port ports[10];
    Port* active;
    SoftTimer* idleTimer;
    LinkPortListener listener;

    size_t syncBytes;  // that have come
    uint64_t syncAtUs;
    uint8_t received[LINK_PORT_BYTES];
    size_t count;
    size_t expected;
} self{};

// Ports are known by numbers, from 1 on.
uint32_t numberOf(const Port& port) { return static_cast<uint32_t>(&port - self.ports + 1); }
Port* portOf(uint32_t number) {
    const bool exists = number - 1 < std::size(self.ports) && self.ports[number - 1].driver;
    return exists ? &self.ports[number - 1] : nullptr;
}

void report(LinkPortStatus status, const Port& port) {
    osMsg_Send(TASK_ID_PERS, LinkPortReport{.status = status, .port = numberOf(port)});
}

void linkPort_ReportReady(const Port& port) {
    if (self.active) {
        sysErr_Record(481, numberOf(port));
    } else {
        report(LINK_PORT_READY, port);
    }
}

void deliver(size_t size) {
    LinkPortData data{.size = static_cast<uint16_t>(size)};
    std::copy_n(self.received, size, data.bytes);
    osMsg_Send(TASK_ID_PERS, data);
}

void scramble(std::span<uint8_t> bytes, void (*reset)(), uint16_t (*sequence)(uint16_t)) {
    reset();
    for (size_t at = 0; at < bytes.size(); at += 2) {
        const uint16_t key = sequence(0);
        bytes[at] ^= static_cast<uint8_t>(key >> 8);
        if (at + 1 < bytes.size()) bytes[at + 1] ^= static_cast<uint8_t>(key);
    }
}

void put(Port& port, std::span<const uint8_t> frame) {
    linkPort_TxPut(&port, frame);
    if (port.scrambles) scramble({port.frame, port.size}, mpt_ResetXorSequenceA, mpt_XorSequenceA);
}

// --- Framed

void framedLink_Create(Port& port, uint16_t record) {
    const uint32_t length = paramDb_ReadField(dataLink_frameLength, record);
    port.frameLength = static_cast<uint16_t>(std::clamp<uint32_t>(length, 1, LINK_PORT_BYTES));
}

void framedLink_Write(Port& port, std::span<const uint8_t> data) {
    if (data.size() == port.frameLength) put(port, data);
}

void framedLink_OpenLines(Port& port, bool transmits) {
    if (&port == self.active && (port.size != 0 || !transmits)) linkPort_Request(transmits);
}

constexpr Driver framed = {
    .create = framedLink_Create,
    .write = framedLink_Write,
    .frame = [](Port& port) { deliver(port.frameLength); },
    .key = framedLink_OpenLines,
};

// --- Slotted

constexpr uint32_t SLOT_US = 66'700;
constexpr uint32_t SLOT_MARGIN_MS = 150;

uint32_t msOfSlots(uint32_t slots) { return slots * SLOT_US / 1000; }

void slotLink_SlotTimerExpired(TimeoutHolder* timer) {
    constexpr uint32_t RETRY_MS = 90'000;
    baseLib_TimeoutArm(timer, RETRY_MS);
    for (const Port& port : self.ports) {
        if (&port.slotTimer == timer) linkPort_ReportReady(port);
    }
}

void slotLink_Create(Port& port, uint16_t record) {
    constexpr uint32_t FIRST_LOOK_MS = 100;
    port.frameLength = sizeof SlotAnswer::data;
    port.own = {.slotClass = static_cast<uint8_t>(paramDb_ReadField(dataLink_slotClass, record)),
                .slot = static_cast<uint16_t>(paramDb_ReadField(dataLink_slot, record)),
                .identity = paramDb_ReadField(dataLink_identity, record)};
    baseLib_TimeoutArm(&port.slotTimer, FIRST_LOOK_MS);
}

void slotLink_Write(Port& port, std::span<const uint8_t> data) {
    SlotAnswer answer{};
    baseLib_BitRecordWrite(slotHeadBits, port.own, answer.head);
    std::ranges::copy(data, answer.data);
    answer.check = mpt_Crc16Swapped(&answer, offsetof(SlotAnswer, check));
    const std::span bytes(reinterpret_cast<const uint8_t*>(&answer), sizeof answer);
    put(port, bytes.subspan(sizeof answer.head));
}

// Between its slots the port gives the channel back.
void slotLink_OnFrame(Port& port) {
    constexpr uint32_t slotsOfClass[] = {150, 300, 450, 900};
    constexpr uint32_t ANSWER_AFTER_US = 63'000, WORTH_A_PAUSE_MS = 300;
    SlotCall call;
    memcpy(&call, self.received, sizeof call);
    if (call.check != mpt_Crc16Swapped(call.bytes, sizeof call.bytes)) return;
    SlotHead called;
    baseLib_BitRecordRead(slotHeadBits, call.bytes, &called);
    const uint32_t cycle = slotsOfClass[called.slotClass];
    if (called.slot == port.own.slot) {
        baseLib_TimeoutArm(&port.slotTimer, msOfSlots(cycle) + SLOT_MARGIN_MS);
        deliver(sizeof call.bytes);
        if (port.size == 0) return linkPort_Close();
        return linkPort_Request(true, self.syncAtUs + ANSWER_AFTER_US);
    }
    const uint32_t waitMs = msOfSlots((port.own.slot + cycle - called.slot % cycle) % cycle);
    if (waitMs <= WORTH_A_PAUSE_MS) return;
    baseLib_TimeoutArm(&port.slotTimer, waitMs - SLOT_MARGIN_MS);
    linkPort_Close();
}

constexpr Driver slotted = {
    .create = slotLink_Create, .write = slotLink_Write, .frame = slotLink_OnFrame, .key = nullptr};

// --- The active port

void onByte(uint8_t byte, uint64_t nowUs) {
    Port& port = *self.active;
    if (self.syncBytes < sizeof port.sync) {
        const bool isFirst = self.syncBytes == 0;
        if (byte != static_cast<uint8_t>(isFirst ? port.sync >> 8 : port.sync)) {
            return linkPort_SearchSync();
        }
        if (isFirst) self.syncAtUs = nowUs;
        self.syncBytes++;
        return;
    }
    self.received[self.count++] = byte;
    if (self.count < self.expected) return;
    if (port.scrambles) {
        scramble({self.received, self.count}, mpt_ResetXorSequenceB, mpt_XorSequenceB);
    }
    linkPort_SearchSync();
    port.driver->frame(port);
}

void linkPort_Detach() {
    report(LINK_PORT_DETACHED, *self.active);
    audioArb_SetInhibit(AUDIO_LINK_PORT_SILENCE, false);
    self.active = nullptr;
    osTimer_Stop(self.idleTimer);
    radioSvc_SelectProfile(radioSvc_ProfileIndex());  // the second output plays its own again
    cp_NotifyLinkOwner();
    mpt_ReleaseCallbackSet(MPT_CLIENT_LINK_PORT);
    convData_OnReset();
}

void onLine(LinkLine line, bool on) {
    if (line == LINK_LINE_OPEN && !on) return linkPort_Detach();
    if (line == LINK_LINE_RECEIVES && !on) self.syncBytes = self.count = 0;
    if (self.active->driver != &framed) return;
    if (line == LINK_LINE_SENT && on && linkPort_HasSentWhole()) {
        report(LINK_PORT_SENT, *self.active);
    }
    if (!self.listener) return;
    if (line == LINK_LINE_SENDS) self.listener(LINK_PORT_SENDS, on);
    if (line == LINK_LINE_RECEIVES) self.listener(LINK_PORT_RECEIVES, on);
}

// --- Messages

Port* create(uint16_t record) {
    if (record >= paramDb_RecordCount(table_dataLink)) return nullptr;
    const auto read = [record](ParamField field) { return paramDb_ReadField(field, record); };
    constexpr const Driver* drivers[] = {&framed, &slotted};
    if (read(dataLink_driver) >= std::size(drivers)) {
        sysErr_Record(144, read(dataLink_driver));
        return nullptr;
    }
    Port* port = std::ranges::find(self.ports, nullptr, &Port::driver);
    if (port == std::end(self.ports)) return nullptr;
    *port = {};
    port->driver = drivers[read(dataLink_driver)];
    port->keyedUs = read(dataLink_keyedMs) * 1000;
    port->leadInUs = read(dataLink_leadInMs) * 1000;
    port->tailUs = read(dataLink_tailMs) * 1000;
    port->idleMs = read(dataLink_idleSeconds) * 1000;
    if (read(dataLink_routing) > 1) sysErr_Record(193, read(dataLink_routing));
    port->format = read(dataLink_routing) == 1;
    port->sync = static_cast<uint16_t>(read(dataLink_syncWord));
    port->scrambles = read(dataLink_scramble) != 0;
    port->line = onLine;
    port->received = onByte;
    baseLib_TimeoutInit(&port->slotTimer, slotLink_SlotTimerExpired);
    port->driver->create(*port, record);
    return port;
}

void linkPort_OnOpenMsg(const LinkPortOpen& request) {
    const Port* port = create(request.record);
    osMsg_Send(TASK_ID_PERS,
               LinkPortReport{.status = port ? LINK_PORT_OPENED : LINK_PORT_NOT_OPENED,
                              .port = port ? numberOf(*port) : 0,
                              .tag = request.tag});
}

void linkPort_OnWriteMsg(const LinkPortWrite& request) {
    Port* port = portOf(request.port);
    if (!port) return;
    if (request.size != port->frameLength) report(LINK_PORT_WRONG_LENGTH, *port);
    const size_t size = std::min(request.size, port->frameLength);
    if (size != 0) port->driver->write(*port, {request.data, size});
}

void linkPort_OnAttachMsg(const LinkPortAttach& request) {
    Port* port = portOf(request.port);
    if (!port || port == self.active) return;
    if (self.active || ctxKind_IsBusy() || convSig_Mode() == SIGNALLING_MODE_DMR) {
        return report(LINK_PORT_DETACHED, *port);
    }
    self.active = port;
    self.syncBytes = self.count = 0;
    self.expected = port->driver == &slotted ? sizeof(SlotCall) : port->frameLength;
    if (!self.idleTimer) self.idleTimer = osTimer_CreateEvent(CP_MSG_LINK_PORT_IDLE);
    if (port->idleMs != 0) osTimer_Start(self.idleTimer, port->idleMs);
    audioArb_SetInhibit(AUDIO_LINK_PORT_SILENCE, true);
    linkPort_Open(port);
}

void linkPort_OnIdleTimer() {
    constexpr uint32_t BLOCK_MS = 500;  // until the one that is on its way has gone out
    if (!self.active || osTimer_IsRunning(self.idleTimer)) return;
    if (linkPort_IsSending()) return osTimer_Start(self.idleTimer, BLOCK_MS);
    linkPort_Close();
}

void linkPort_OnCloseMsg(const LinkPortClose& request) {
    Port* port = portOf(request.port);
    if (!port) return;
    if (self.active && port != self.active) sysErr_Record(390, request.port);
    if (port == self.active) linkPort_Close();
    report(LINK_PORT_CLOSED, *port);
    baseLib_TimeoutCancel(&port->slotTimer);
    port->driver = nullptr;
}

void linkPort_OnEscapeMsg(const LinkPortEscape& request) {
    Port* port = portOf(request.port);
    if (!port) return;
    if (request.control == LINK_CONTROL_KEY) {
        if (port->driver->key) port->driver->key(*port, request.on);
    } else if (request.on) {
        if (!self.active) linkPort_ReportReady(*port);
    } else if (self.active) {
        if (port != self.active) sysErr_Record(534, request.port);
        linkPort_Close();
    }
}

constexpr MsgRow messages[] = {
    on<CP_MSG_LINK_PORT_EVENTS, linkPort_RunDueEvents>,
    on<CP_MSG_LINK_PORT_IDLE, linkPort_OnIdleTimer>,
    on<LinkPortOpen::ID, linkPort_OnOpenMsg>,
    on<LinkPortWrite::ID, linkPort_OnWriteMsg>,
    on<LinkPortAttach::ID, linkPort_OnAttachMsg>,
    on<LinkPortClose::ID, linkPort_OnCloseMsg>,
    on<LinkPortEscape::ID, linkPort_OnEscapeMsg>,
};

void setListener(LinkPortListener listener) { self.listener = listener; }

}  // namespace

void linkPort_PostSetListener(LinkPortListener listener) {
    osMsg_Call<setListener>(TASK_ID_CP, listener);
}

bool linkPort_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
