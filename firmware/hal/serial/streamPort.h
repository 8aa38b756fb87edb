// Buffered byte streams over devices, for those who send and receive whole blocks, also as lines
// of hex digits. The ports live in the PERS task.
#pragma once
#include <cstdint>

#include "hal/serial/device.h"

struct StreamLine {
    uint8_t* data;  // from osHeap_, the handler's to free
    uint32_t length;
};

struct StreamOpenRequest {
    DeviceObject* device;
    void (*onLine)(const StreamLine& line);
    void (*onQueueState)(bool accepted);  // may be null
};

struct StreamWriteRequest {
    DeviceObject* device;
    uint8_t* data;  // from osHeap_, the port's from now on
    uint32_t length;
    bool raw;                         // false: as a line of hex digits
    void (*gone)(uintptr_t context);  // in PERS, once it is sent or dropped; may be null
    uintptr_t context;
};

void dev_StreamQueueShort(const StreamOpenRequest& request);  // any task
void dev_StreamQueueLong(const StreamWriteRequest& request);  // any task
