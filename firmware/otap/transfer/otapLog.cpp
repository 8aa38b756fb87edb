#include "otap/transfer/otapLog.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <utility>

#include "otap/transfer/otapBroadcast.h"
#include "otap/update/otapStore.h"
#include "platform/kernel.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

struct OtapLog {
    FsFileRecord* file;
    OtapLogLevel level;
    KernelMutex writers;
};

namespace {

constexpr size_t LINE_SIZE = 128;  // with its end
constexpr uint32_t LONGEST_LOG = 64 * 1024;
constexpr int ERROR_FORMAT = 1;

constinit struct { OtapLog* log; } self{};

bool takes(const OtapLog* log, OtapLogLevel level) { return log && level >= log->level; }

[[gnu::format(printf, 2, 0)]] void write(OtapLog* log, const char* format, va_list values) {
    char line[LINE_SIZE];
    const int wanted = vsnprintf(line, sizeof line, format, values);
    if (wanted < 0) {
        sysErr_Record(ERROR_FORMAT);
        return;
    }
    const uint32_t length = std::min<uint32_t>(static_cast<uint32_t>(wanted), LINE_SIZE - 1);
    line[length] = '\n';
    cyg_mutex_lock(&log->writers);
    // A full store costs the line, and never the work that it tells of. The next one stands where
    // this would have.
    flashFs_SetHandleValue(log->file, flashFs_Size(log->file));
    static_cast<void>(otap_WriteFileSync(log->file, line, length + 1));
    cyg_mutex_unlock(&log->writers);
}

const char* whatIsLogged(OtapLogLevel level) {
    if (level == OTAP_LOG_ALL) return "all events";
    return level == OTAP_LOG_CRITICAL ? "critical events only" : "normal and critical events";
}

}  // namespace

void otap_Log(OtapLogLevel level, const char* format, ...) {
    if (!takes(self.log, level)) return;
    va_list values;
    va_start(values, format);
    write(self.log, format, values);
    va_end(values);
}

void otap_LogPrintf(OtapLog* log, OtapLogLevel level, const char* format, ...) {
    if (!takes(log, level)) return;
    va_list values;
    va_start(values, format);
    write(log, format, values);
    va_end(values);
}

void otap_LogPacket(OtapLogLevel level, const char* prefix, const OtapPacket& packet) {
    if (!takes(self.log, level)) return;
    char summary[LINE_SIZE - sizeof "Tx: "] = "";
    OtapBroadcastPacket block;
    if (OtapDatagram* datagram =
            otap_IsDatagramPacket(packet) ? otap_ParseDatagram(packet) : nullptr) {
        otap_DatagramTrace(*datagram, summary, sizeof summary);
        otap_FreeDatagram(datagram);
    } else if (otap_ParseBroadcastPacket(packet, &block)) {
        otap_BroadcastTrace(block, summary, sizeof summary);
    }
    otap_Log(level, "%s %s", prefix, summary);
}

OtapLog* otap_LogOpen(const char* name, OtapLogLevel level) {
    FsFileRecord* file;
    if (otap_OpenOrCreateFile(&file, otap_LogPath(name)) != FS_DONE) return nullptr;
    if (flashFs_Size(file) > LONGEST_LOG) {
        flashFs_FreeHandleBuffer(&file);
        if (otap_CreateFile(&file, otap_LogPath(name)) != FS_DONE) return nullptr;
    }
    auto* log = osHeap_New<OtapLog>();
    log->file = file;
    log->level = level;
    cyg_mutex_init(&log->writers);
    otap_LogPrintf(log, OTAP_LOG_CRITICAL, "Start logging [%s]", whatIsLogged(level));
    return log;
}

void otap_LogClose(OtapLog** closed) {
    OtapLog* log = std::exchange(*closed, nullptr);
    if (!log) return;
    otap_LogPrintf(log, OTAP_LOG_CRITICAL, "Stop logging");
    cyg_mutex_lock(&log->writers);  // somebody's line may still be on its way
    cyg_mutex_unlock(&log->writers);
    flashFs_FreeHandleBuffer(&log->file);
    osHeap_Free(log);
}

void otap_StartLog() {
    if (!self.log) self.log = otap_LogOpen("system", otap_GetLogLevel());
}
void otap_StopLog() { otap_LogClose(&self.log); }

OtapLogLevel otap_GetLogLevel() {
    if (self.log) return self.log->level;
    Be32 stored;
    if (!otap_ReadRecordFile(otap_LogPath("level"), &stored, sizeof stored)) return OTAP_LOG_NONE;
    return static_cast<OtapLogLevel>(std::min<uint32_t>(stored, OTAP_LOG_NONE));
}

bool otap_SetLogLevel(OtapLogLevel level) {
    if (self.log) self.log->level = level;
    const Be32 stored = level;
    return otap_WriteRecordFile(otap_LogPath("level"), &stored, sizeof stored);
}
