#include "pers/talk/modemLog.h"

#include <algorithm>

#include "pers/core/serialReports.h"
#include "platform/osClock.h"
#include "platform/osMsg.h"

namespace {

constinit struct {
    uint8_t ways[MODEM_LOG_KINDS];  // ModemLogWay, added up
    uint16_t sequence;
} self{};

void choose(ModemLogKind burstKind, ModemLogWay way, bool on) {
    for (uint16_t i = 0; i < MODEM_LOG_KINDS; i++) {
        if (i != burstKind && burstKind != MODEM_LOG_ALL) continue;
        self.ways[i] = on ? self.ways[i] | way : self.ways[i] & ~way;
    }
}

}  // namespace

void pers_SetMonitorState(ModemLogKind burstKind, ModemLogWay way, bool on) {
    osMsg_Call<choose>(TASK_ID_CP, burstKind, way, on);
}

void pers_MonitorReport(ModemLogKind burstKind, ModemLogWay way, std::span<const uint8_t> data) {
    if (!(self.ways[burstKind] & way)) return;
    ModemLogEntry entry{.ms = static_cast<uint32_t>(osClock_Milliseconds()),
                        .sequence = self.sequence++,
                        .burstKind = burstKind,
                        .way = way};
    entry.length = static_cast<uint8_t>(std::min(data.size(), sizeof entry.data));
    std::copy_n(data.begin(), entry.length, entry.data);
    sysman_SerialReports().postModemLog(entry);
}
