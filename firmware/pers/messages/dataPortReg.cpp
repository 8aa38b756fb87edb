#include "pers/messages/dataPortReg.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "pers/interface/controllerMessages.h"

namespace {

struct DataPortSlot {
    DataPortCallback callback;  // null: free
    DataPortReader reader;
    uint16_t record;
    uint32_t port;  // 0: not open yet
};

constinit struct {
    DataPortSlot slots[10];
    DataPortSlot* current;
    uint32_t attached;
    DataPortListener listener;
} self{};

template <class Value>
DataPortSlot* findSlot(Value DataPortSlot::*member, Value value) {
    const auto found = std::ranges::find_if(self.slots, [&](const DataPortSlot& slot) {
        return slot.callback && slot.*member == value;
    });
    return found == std::end(self.slots) ? nullptr : found;
}

void tell(const DataPortSlot* slot, LinkPortStatus status) {
    if (slot) slot->callback(slot->record, status);
}
void tellAndFree(DataPortSlot* slot, LinkPortStatus status) {
    if (!slot) return;
    const DataPortSlot freed = std::exchange(*slot, {});
    tell(&freed, status);
}

void detach(uint32_t port, const DataPortSlot* slot) {
    if (port != self.attached) return;
    self.attached = 0;
    if (self.listener.leavesChannel) self.listener.leavesChannel();
    tell(slot, LINK_PORT_DETACHED);
}

}  // namespace

bool dataPortReg_Open(uint16_t record, DataPortCallback callback, DataPortReader reader) {
    DataPortSlot* slot = std::ranges::find(self.slots, nullptr, &DataPortSlot::callback);
    if (slot == std::end(self.slots)) return false;
    *slot = {.callback = callback, .reader = reader, .record = record};
    osMsg_Send(TASK_ID_CP,
               LinkPortOpen{.record = record, .tag = static_cast<uint32_t>(slot - self.slots)});
    return true;
}

void dataPortReg_Write(uint16_t record, std::span<const uint8_t> data) {
    const DataPortSlot* slot = findSlot(&DataPortSlot::record, record);
    if (!slot || slot->port == 0) return tell(slot, LINK_PORT_NOT_WRITTEN);
    LinkPortWrite request{.port = slot->port};
    request.size = static_cast<uint16_t>(std::min(data.size(), sizeof request.data));
    std::copy_n(data.begin(), request.size, request.data);
    osMsg_Send(TASK_ID_CP, request);
    tell(slot, LINK_PORT_WRITTEN);
}

void dataPortReg_Close(uint16_t record) {
    if (const DataPortSlot* slot = findSlot(&DataPortSlot::record, record)) {
        osMsg_Send(TASK_ID_CP, LinkPortClose{.port = slot->port});
    } else {
        sysErr_Record(264, record);
    }
}

void dataPortReg_Escape(LinkControl control, bool on) {
    if (!self.current) return;
    osMsg_Send(TASK_ID_CP,
               LinkPortEscape{.control = control, .on = on, .port = self.current->port});
}

void dataPortReg_SetListener(const DataPortListener& listener) { self.listener = listener; }

void dataPortReg_Attach(bool hasChannel) {
    if (!hasChannel) {
        self.attached = 0;
    } else if (self.current) {
        osMsg_Send(TASK_ID_CP, LinkPortAttach{.port = self.current->port});
    } else {
        sysErr_Record(248);
    }
}

void dataPortReg_OnReply(const LinkPortReport& reply) {
    DataPortSlot* slot = findSlot(&DataPortSlot::port, reply.port);
    DataPortSlot* tagged = reply.tag < std::size(self.slots) ? &self.slots[reply.tag] : nullptr;
    switch (reply.status) {
        case LINK_PORT_OPENED:
            if (!tagged) return;
            tagged->port = reply.port;
            self.current = tagged;
            return tell(tagged, reply.status);
        case LINK_PORT_NOT_OPENED:
            return tellAndFree(tagged, reply.status);
        case LINK_PORT_READY:
            if (self.attached != 0) return;
            self.attached = reply.port;
            if (self.listener.wantsChannel) self.listener.wantsChannel();
            return tell(slot, reply.status);
        case LINK_PORT_DETACHED:
            return detach(reply.port, slot);
        case LINK_PORT_CLOSED:
            detach(reply.port, slot);  // it may still have been waiting for the channel
            self.current = nullptr;
            return tellAndFree(slot, reply.status);
        case LINK_PORT_WRONG_LENGTH:
        case LINK_PORT_SENT:
            return tell(slot, reply.status);
        case LINK_PORT_WRITTEN:
        case LINK_PORT_NOT_WRITTEN:
            break;
    }
    sysErr_Record(237, reply.status);
}

void dataPortReg_ForwardData(const LinkPortData& data) {
    if (self.current && self.current->reader) return self.current->reader({data.bytes, data.size});
    BlockReceived block{.size = data.size};
    std::ranges::copy(data.bytes, block.bytes);
    osMsg_Send(TASK_ID_PERS, block);
}
