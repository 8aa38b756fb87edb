#include "pers/talk/modemLog.h"

#include <algorithm>
#include <iterator>

#include "platform/osClock.h"
#include "platform/osMsg.h"

namespace {

constinit struct {
    uint8_t ways[12];  // ModemLogWay, added up
    uint16_t sequence;
    void (*log)(const ModemLogEntry& entry);
} self{};

void choose(uint16_t index, ModemLogWay way, bool on) {
    for (uint16_t i = 0; i < std::size(self.ways); i++) {
        if (i != index && index != MODEM_LOG_ALL) continue;
        self.ways[i] = on ? self.ways[i] | way : self.ways[i] & ~way;
    }
}

}  // namespace

void pers_SetMonitorState(uint16_t index, ModemLogWay way, bool on) {
    osMsg_Call<choose>(TASK_ID_CP, index, way, on);
}
void pers_SetMonitorHook(void (*log)(const ModemLogEntry& entry)) { self.log = log; }

void pers_MonitorReport(uint32_t source, uint16_t index, bool received, uint32_t word,
                        uint32_t secondWord, uint16_t length, const uint8_t* data) {
    if (!self.log || index >= std::size(self.ways)) return;
    if (!(self.ways[index] & (received ? MODEM_LOG_RECEIVED : MODEM_LOG_SENT))) return;
    ModemLogEntry entry{.ms = osClock_Milliseconds(),
                        .sequence = self.sequence++,
                        .source = source,
                        .index = index,
                        .received = received,
                        .words = {word, secondWord}};
    if (length <= sizeof entry.data) {
        entry.length = static_cast<uint8_t>(length);
        std::copy_n(data, length, entry.data);
    } else {
        entry.longData = data;
    }
    self.log(entry);
}
