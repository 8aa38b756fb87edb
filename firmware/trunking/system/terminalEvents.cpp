#include "trunking/system/terminalEvents.h"

#include "platform/osHeap.h"
#include "platform/osMsg.h"

namespace {

constinit struct { const TerminalEventReceiver* receiver; } self{};

template <auto Slot, class... Event>
void deliver(Event... event) {
    (self.receiver->*Slot)(event...);
}

template <auto Slot, class... Event>
void post(Event... event) {
    if (self.receiver) osMsg_Call<deliver<Slot, Event...>>(TASK_ID_PERS, event...);
}

}  // namespace

void callMgr_TermSetReceiver(const TerminalEventReceiver* receiver) { self.receiver = receiver; }

void callMgr_TermPostProgressA(const TermProgressA& cleared) {
    post<&TerminalEventReceiver::onProgressA>(cleared);
}

void callMgr_TermPostProgressB(const TermProgressB& progress) {
    post<&TerminalEventReceiver::onProgressB>(progress);
}

void callMgr_TermPostAddressNote(TrunkAddress address, uint8_t flags, bool hold) {
    post<&TerminalEventReceiver::onAddressNote>(TermAddressNote{address, flags, hold});
}

void callMgr_TermPostSendSaved() { post<&TerminalEventReceiver::onSendSaved>(); }

void callMgr_TermPostCallEvent(const TermCallEvent& event) {
    post<&TerminalEventReceiver::onCallEvent>(event);
}

void callMgr_TermPostRefusal(TrunkAddress address) {
    post<&TerminalEventReceiver::onRefusal>(address);
}

void callMgr_PostTerminalDataResult(TerminalDataResult result) {
    post<&TerminalEventReceiver::onDataResult>(result);
}

void callMgr_PostTerminalDataReceived(const TerminalDataReceived& received) {
    if (!self.receiver) osHeap_Free(received.data);
    post<&TerminalEventReceiver::onDataReceived>(received);
}
