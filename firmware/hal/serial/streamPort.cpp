#include "hal/serial/streamPort.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include "hal/serial/serialChannels.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "platform/osTask.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t MOST_PORTS = 16;
constexpr uint32_t LONGEST_LINE = 4096;
constexpr uint32_t MOST_QUEUED = 20;
constexpr uint8_t LINE_END = '\r';

struct StreamTxEntry {
    uint8_t* data;
    uint32_t length;
    uint32_t written;
    void (*gone)(uintptr_t context);
    uintptr_t context;
};

struct StreamPort {
    DeviceObject* device;
    SerialOwner owner;  // who had the channel when the port was opened
    void (*onLine)(const StreamLine& line);
    void (*onQueueState)(bool accepted);
    StreamTxEntry queue[MOST_QUEUED];  // the first one is being written
    uint32_t queued;
    uint32_t lineLength;
    uint8_t line[LONGEST_LINE];  // hex digits as they came
};

constinit struct {
    StreamPort* ports[MOST_PORTS];
    uint32_t count;
} self{};

StreamPort* dev_StreamFind(const DeviceObject* device) {
    for (uint32_t i = 0; i < self.count; i++) {
        if (self.ports[i]->device == device) return self.ports[i];
    }
    return nullptr;
}

StreamPort& dev_StreamPortOfChannel(uint32_t channel) {
    StreamPort* port = dev_StreamFind(periph_ChannelDevice(channel));
    if (port == nullptr) sysErr_FatalStop(channel);
    return *port;
}

// Ports stay for ever, channels come and go: somebody else's bytes are not for us.
bool hasChannel(const StreamPort& port) {
    return periph_ChannelOwner(port.owner, static_cast<uint32_t>(dev_Context(port.device)));
}

// --- Receiving

void handOver(StreamPort& port) {
    const uint32_t digits = port.lineLength;
    port.lineLength = 0;
    if (digits % 2 != 0) return;
    const StreamLine line{static_cast<uint8_t*>(osHeap_Alloc(digits / 2)), digits / 2};
    for (uint32_t i = 0; i < line.length; i++) {
        line.data[i] = static_cast<uint8_t>(baseLib_HexValue(port.line[2 * i]) << 4 |
                                            baseLib_HexValue(port.line[2 * i + 1]));
    }
    port.onLine(line);
}

void assemble(StreamPort& port, uint8_t byte) {
    const bool isEnd = byte == LINE_END || byte == '#';
    if (!isEnd && !isxdigit(byte)) return;
    if (port.lineLength > 0 && (isEnd || port.lineLength == LONGEST_LINE)) {
        handOver(port);
    } else if (!isEnd) {
        port.line[port.lineLength++] = byte;
    }
}

void dev_StreamRxCallback(uintptr_t channel);

uintptr_t awaitBytes(uintptr_t channel) {
    const StreamPort& port = dev_StreamPortOfChannel(static_cast<uint32_t>(channel));
    if (hasChannel(port)) dev_SetRxCallback(port.device, 1, 0, dev_StreamRxCallback);
    return 0;
}

// A line at a time: a network may bring them faster than others can follow what they ask for.
void dev_StreamReceive(uint32_t channel) {
    StreamPort& port = dev_StreamPortOfChannel(channel);
    if (!hasChannel(port)) return;
    for (uint8_t byte; dev_Read(port.device, &byte, 1) == 1;) {
        assemble(port, byte);
        if (port.lineLength == 0) break;
    }
    osTask_RunWhenIdle(awaitBytes, channel);
}

void dev_StreamRxCallback(uintptr_t channel) {
    osMsg_Call<dev_StreamReceive>(TASK_ID_PERS, static_cast<uint32_t>(channel));
}

// --- Sending

void letGo(const StreamTxEntry& entry) {
    osHeap_Free(entry.data);
    if (entry.gone != nullptr) entry.gone(entry.context);
}

void removeFirst(StreamPort& port) {
    const StreamTxEntry first = port.queue[0];
    port.queued--;
    std::copy_n(port.queue + 1, port.queued, port.queue);
    letGo(first);
}

void dev_StreamDrain(uint32_t channel);

void dev_StreamTxCallback(uintptr_t channel) {
    osMsg_Call<dev_StreamDrain>(TASK_ID_PERS, static_cast<uint32_t>(channel));
}

void dev_StreamDrain(uint32_t channel) {
    StreamPort& port = dev_StreamPortOfChannel(channel);
    if (!hasChannel(port)) return;
    while (port.queued > 0) {
        StreamTxEntry& entry = port.queue[0];
        const uint32_t room = dev_TxFree(port.device);
        if (room == 0) {
            dev_SetTxCallback(port.device, 1, dev_StreamTxCallback);
            return;
        }
        const uint32_t count = std::min(room, entry.length - entry.written);
        const uint16_t taken = dev_Write(port.device, entry.data + entry.written, count);
        if (taken != count) sysErr_FatalStop(taken, count);
        entry.written += count;
        if (entry.written == entry.length) removeFirst(port);
    }
}

void dev_StreamQueue(StreamPort& port, const StreamTxEntry& entry) {
    const bool accepted = hasChannel(port) && port.queued < MOST_QUEUED;
    if (accepted) {
        port.queue[port.queued++] = entry;
    } else {
        letGo(entry);
    }
    if (port.onQueueState != nullptr) port.onQueueState(accepted);
    if (accepted && port.queued == 1) dev_SetTxCallback(port.device, 1, dev_StreamTxCallback);
}

StreamTxEntry lineOf(const StreamTxEntry& bytes) {
    StreamTxEntry line = bytes;
    line.length = 2 * bytes.length + 1;
    line.data = static_cast<uint8_t*>(osHeap_Alloc(line.length));
    for (uint32_t i = 0; i < bytes.length; i++) {
        line.data[2 * i] = static_cast<uint8_t>(baseLib_HexDigit(bytes.data[i] >> 4));
        line.data[2 * i + 1] = static_cast<uint8_t>(baseLib_HexDigit(bytes.data[i] & 0xF));
    }
    line.data[2 * bytes.length] = LINE_END;
    osHeap_Free(bytes.data);
    return line;
}

void dev_StreamWriteRequest(StreamWriteRequest request) {
    StreamPort* port = dev_StreamFind(request.device);
    if (port == nullptr || request.data == nullptr || request.length == 0) {
        sysErr_FatalStop(port != nullptr, request.length);
    }
    const StreamTxEntry entry{.data = request.data,
                              .length = request.length,
                              .gone = request.gone,
                              .context = request.context};
    dev_StreamQueue(*port, request.raw ? entry : lineOf(entry));
}

// Opened again, the port forgets what its former user has left.
void dev_StreamRegister(StreamOpenRequest request) {
    if (request.device == nullptr) sysErr_FatalStop();
    StreamPort* port = dev_StreamFind(request.device);
    if (port == nullptr) {
        if (self.count == MOST_PORTS) sysErr_FatalStop(self.count, MOST_PORTS);
        port = self.ports[self.count++] = osHeap_New<StreamPort>();
    }
    while (port->queued > 0) removeFirst(*port);
    port->lineLength = 0;
    port->device = request.device;
    port->owner = periph_ChannelOwnerId(static_cast<uint32_t>(dev_Context(request.device)));
    port->onLine = request.onLine;
    port->onQueueState = request.onQueueState;
    dev_SetRxCallback(port->device, 1, 0, dev_StreamRxCallback);
}

}  // namespace

void dev_StreamQueueShort(const StreamOpenRequest& request) {
    osMsg_Call<dev_StreamRegister>(TASK_ID_PERS, request);
}

void dev_StreamQueueLong(const StreamWriteRequest& request) {
    osMsg_Call<dev_StreamWriteRequest>(TASK_ID_PERS, request);
}
