#include "cp/signalling/linkPort.h"

#include <algorithm>
#include <utility>

#include "cp/channel/channelBusy.h"
#include "cp/signalling/modemClient.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txRequest.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/modem.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/osClock.h"
#include "platform/osHiRes.h"

namespace {

constexpr uint32_t AT_ONCE_US = 100;
constexpr uint32_t LEAST_LEAD_IN_US = 1000;
constexpr uint32_t LONGEST_WAIT_US = 1'000'000;  // of one timer

enum PortState : uint8_t {
    CLOSED,
    OPEN,
    KEYING,
    GRANTED,
    LEAD_IN,
    SENDING,
    CLOSING,
    ASTRAY,
    STATES
};
enum PortEvent : uint8_t {
    PORT_CLOSE,
    PORT_OPEN,
    PORT_RELEASE,  // by the user, or the transmission is over
    PORT_SEARCH,
    PORT_DATA,
    PORT_KEY,
    PORT_GRANTED,
    PORT_REFUSED,
    PORT_KEYED,
    PORT_LEAD_IN_OVER,
    PORT_QUEUED,
    PORT_FRAME_OVER,
    PORT_GONE,  // the transmission is over, and the port closes
    PORT_EVENTS,
};

struct DueEvent {
    uint64_t atUs;
    PortEvent event;
};

constinit struct {
    Machine machine;
    DataLinkPort* port;
    bool lines[LINK_LINES];
    bool closes;
    bool sendsAgain;
    bool sentWhole;
    uint8_t slot = REQUESTER_NONE;
    uint16_t word;
    MptWordBuffer wordBuffer;

    DueEvent queue[PORT_EVENTS];  // the next one first
    size_t queued;
    uint64_t timerAtUs;  // 0: none runs
} self{};

void step(PortEvent event) { machine_Step(self.machine, event); }

// One that is due already gets the new time: a base station may call twice before the answer goes
// out. So the queue has room for all.
void linkPort_PostEvent(PortEvent event, uint64_t delayUs) {
    if (delayUs <= AT_ONCE_US) return step(event);
    const DueEvent due{osClock_Microseconds() + delayUs, event};
    DueEvent* end = std::remove_if(self.queue, self.queue + self.queued,
                                   [event](const DueEvent& one) { return one.event == event; });
    self.queued = static_cast<size_t>(end - self.queue) + 1;
    DueEvent* place = std::ranges::upper_bound(self.queue, end, due.atUs, {}, &DueEvent::atUs);
    std::copy_backward(place, end, end + 1);
    *place = due;
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_LINK_PORT_EVENTS);
}

void setLine(LinkLine line, bool on) {
    if (std::exchange(self.lines[line], on) != on) self.port->line(line, on);
}
void dropLines() {
    for (LinkLine line : {LINK_LINE_SENDS, LINK_LINE_GRANTED, LINK_LINE_SENT, LINK_LINE_SPARE,
                          LINK_LINE_RECEIVES}) {
        setLine(line, false);
    }
}

// --- The modem and the transmitter

void dataConn_OnData(const MptWordBuffer&) { step(PORT_DATA); }

void dataConn_OnAllSent() {
    self.sentWhole = true;
    linkPort_PostEvent(PORT_FRAME_OVER, self.port->tailUs);
}

void dataConn_Open() {
    constexpr uint16_t WORD_BITS = 16;
    cp_ReleaseLinkClient();
    self.wordBuffer = {.length = 0, .capacity = 1, .words = &self.word};
    cp_RegisterLinkClient({.allSent = dataConn_OnAllSent,
                           .received = dataConn_OnData,
                           .buffer = &self.wordBuffer,
                           .sendFirst = [] { step(PORT_GRANTED); },
                           .stopListening = linkPort_SearchSync},
                          MPT_CLIENT_LINK_PORT);
    modem_SetLineState(self.port->sync);
    modem_SetTxHeader(cp_ReadModemLevel());
    modem_SetTxFormat(self.port->format, WORD_BITS);
    modem_SetRxFormat(self.port->format, self.port->sync, 0);
    if (chanStat_IsBusy()) modem_StartReceive();  // else with the next carrier
}

void dataConn_OnEnd() {
    self.slot = REQUESTER_NONE;
    if (self.machine.state <= OPEN) return;
    if (self.machine.state != CLOSING) step(PORT_RELEASE);  // somebody else has ended it
    step(self.closes ? PORT_GONE : PORT_RELEASE);
}

constexpr TransmitRequesterOps requesterOps{
    .refused =
        [](const TransmitRequest&, uint8_t, uint32_t) {
            self.slot = REQUESTER_NONE;
            step(PORT_REFUSED);
        },
    .ended = [](const TransmitRequest&, uint8_t) { dataConn_OnEnd(); },
    .aborted = [](uint8_t) { dataConn_OnEnd(); },
};

void dataConn_StartTransmit() {
    if (self.slot != REQUESTER_NONE) return;
    self.slot = cp_AllocGenericRequesterSlot(&requesterOps);
    cp_RequestPath2Transmit(0, 0, TX_KIND_LINK_PORT, self.slot, nullptr, false);
}

void dataConn_EndTransmit() {
    self.queued = 0;
    if (self.slot != REQUESTER_NONE) cp_CancelTransmitBySlot(self.slot);
}

// --- The states

void linkPort_Reset() {
    dataConn_EndTransmit();
    self.port->size = 0;
    dropLines();
    self.lines[LINK_LINE_OPEN] = false;
    std::exchange(self.port, nullptr)->line(LINK_LINE_OPEN, false);
}

void linkPort_Unexpected() {
    sysErr_Record(661, self.machine.formerState, self.machine.event);
    step(PORT_CLOSE);
}

void receiveWord() {
    setLine(LINK_LINE_RECEIVES, true);
    const uint64_t nowUs = osClock_Microseconds();
    const uint16_t word = self.word;
    for (const int shift : {8, 0}) {
        const bool goesOn = self.machine.state == OPEN && self.lines[LINK_LINE_RECEIVES];
        if (goesOn) self.port->received(static_cast<uint8_t>(word >> shift), nowUs);
    }
}

void linkPort_ToOpen() {
    const uint8_t event = self.machine.event;
    if (event == PORT_DATA) return receiveWord();
    if (event == PORT_OPEN) {
        self.closes = self.sendsAgain = false;
        setLine(LINK_LINE_OPEN, true);
        dataConn_Open();
    }
    dropLines();
    if (event == PORT_SEARCH) mpt_InvokeClientHookB(0);
    if (std::exchange(self.sendsAgain, false) && self.port->size != 0) {
        linkPort_PostEvent(PORT_KEY, AT_ONCE_US + 1);
    }
}

// An accessory at the second audio output hears what goes out.
void tapTransmitter() {
    constexpr uint32_t TAP_T13 = 35;  // T13 and stream D are names of the test console
    constexpr uint16_t STREAM_D = 2;
    dsp_SetSelectorB(TAP_T13, STREAM_D);
}

void linkPort_ToKeying() {
    dropLines();
    tapTransmitter();
    self.sentWhole = false;
    dataConn_StartTransmit();
}

void linkPort_ToGranted() {
    setLine(LINK_LINE_GRANTED, true);
    linkPort_PostEvent(PORT_KEYED, self.port->keyedUs);
}

void linkPort_ToLeadIn() {
    linkPort_PostEvent(PORT_LEAD_IN_OVER, std::max(self.port->leadInUs, LEAST_LEAD_IN_US));
}

void linkPort_ToSending() {
    if (self.machine.event != PORT_LEAD_IN_OVER) return;
    setLine(LINK_LINE_SENDS, true);
    if (self.port->size == 0) return step(PORT_FRAME_OVER);
    cp_PrepareLinkFrame({self.port->frame, std::exchange(self.port->size, 0)});
    cp_StartLinkFrame();
}

void linkPort_ToClosing() {
    self.closes = self.machine.event == PORT_CLOSE;
    setLine(LINK_LINE_SENT, true);
    dataConn_EndTransmit();
}

constexpr uint8_t _ = MACHINE_IGNORE, E = ASTRAY;
// clang-format off
constexpr uint8_t next[STATES][PORT_EVENTS] = {
//   close    open  release  search data  key     granted  refused keyed    lead-in  queued   over     gone
    {_,       OPEN, _,       _,     _,    _,      _,       _,      _,       _,       _,       _,       _},       // CLOSED
    {CLOSED,  _,    _,       OPEN,  OPEN, KEYING, E,       E,      E,       E,       _,       _,       E},       // OPEN
    {CLOSING, _,    CLOSING, _,     _,    _,      GRANTED, OPEN,   E,       E,       _,       _,       E},       // KEYING
    {CLOSING, _,    CLOSING, _,     _,    _,      GRANTED, E,      LEAD_IN, E,       _,       CLOSING, E},       // GRANTED
    {CLOSING, _,    CLOSING, _,     _,    _,      GRANTED, E,      E,       SENDING, _,       _,       E},       // LEAD_IN
    {CLOSING, _,    CLOSING, _,     _,    _,      GRANTED, E,      E,       E,       SENDING, CLOSING, E},       // SENDING
    {_,       _,    OPEN,    _,     _,    _,      E,       E,      E,       E,       _,       _,       CLOSED},  // CLOSING
    {CLOSED,  _,    _,       _,     _,    _,      _,       _,      _,       _,       _,       _,       _},       // ASTRAY
};
// clang-format on
constexpr MachineAction entered[STATES] = {
    linkPort_Reset,    linkPort_ToOpen,    linkPort_ToKeying,  linkPort_ToGranted,
    linkPort_ToLeadIn, linkPort_ToSending, linkPort_ToClosing, linkPort_Unexpected,
};
constexpr MachineTable table = machine_Table(next, entered, 661);

}  // namespace

void linkPort_Open(DataLinkPort* port) {
    if (self.port) return;
    self.port = port;
    self.machine = {.table = &table, .state = CLOSED};
    step(PORT_OPEN);
}
void linkPort_Close() { step(PORT_CLOSE); }
void linkPort_SearchSync() { step(PORT_SEARCH); }

void linkPort_TxPut(DataLinkPort* port, std::span<const uint8_t> frame) {
    port->size = std::min(frame.size(), sizeof port->frame);
    std::copy_n(frame.begin(), port->size, port->frame);
    if (port == self.port) step(PORT_QUEUED);
}

void linkPort_Request(bool transmits, uint64_t dueUs) {
    const uint64_t nowUs = osClock_Microseconds();
    if (dueUs != 0 && dueUs < nowUs + AT_ONCE_US) {
        sysErr_Record(187, static_cast<uint32_t>(nowUs - dueUs));
        return;
    }
    self.sendsAgain = transmits && self.machine.state > OPEN;
    linkPort_PostEvent(transmits ? PORT_KEY : PORT_RELEASE, dueUs != 0 ? dueUs - nowUs : 0);
}

bool linkPort_IsSending() { return self.port && self.machine.state > OPEN; }
bool linkPort_HasSentWhole() { return self.sentWhole; }

void linkPort_RunDueEvents() {
    while (self.queued != 0) {
        const DueEvent due = self.queue[0];
        const uint64_t nowUs = osClock_Microseconds();
        if (due.atUs <= nowUs + AT_ONCE_US) {
            std::copy(self.queue + 1, self.queue + self.queued--, self.queue);
            step(due.event);
            continue;
        }
        if (self.timerAtUs > nowUs + AT_ONCE_US && self.timerAtUs <= due.atUs) return;
        self.timerAtUs = std::min(due.atUs, nowUs + LONGEST_WAIT_US);
        const auto kick = [] { osMsg_SendEvent(TASK_ID_CP, CP_MSG_LINK_PORT_EVENTS); };
        if (osTimer_HiResStart(static_cast<uint32_t>(self.timerAtUs - nowUs), kick) != 0) {
            sysErr_FatalStop();
        }
        return;
    }
}
