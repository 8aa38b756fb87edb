#include "trunking/codewords/mptModemClients.h"

#include <algorithm>
#include <iterator>

#include "hal/serial/device.h"
#include "hal/serial/serialChannels.h"
#include "platform/sysErr.h"

namespace {

constexpr int ERROR_TOO_MANY_WORDS = 1;
constexpr int ERROR_TOO_MANY_BYTES = 2;

constinit struct {
    MptClient owner;
    MptClientCallbacks callbacks;
    bool traceWords;
    bool traceBytes;
} self{};

void invoke(void (*function)()) {
    if (function) function();
}

void trace(const void* bytes, uint32_t count) {
    if (DeviceObject* console = periph_ConsoleDevice()) dev_Write(console, bytes, count);
}

void deliver(const Be16* words, uint16_t count) {
    MptWordBuffer* buffer = self.callbacks.buffer;
    if (!self.callbacks.received || !buffer) return;
    if (count > buffer->capacity) {
        sysErr_Record(ERROR_TOO_MANY_WORDS, count, buffer->capacity);
        return;
    }
    std::copy_n(words, count, buffer->words);
    buffer->length = count;
    self.callbacks.received(*buffer);
}

}  // namespace

MptClient mpt_GetCallbackOwner() { return self.owner; }

bool mpt_RegisterCallbackSet(MptClient owner, const MptClientCallbacks& callbacks) {
    if (owner == MPT_CLIENT_NONE) return false;
    if (self.owner != MPT_CLIENT_NONE && self.owner != owner) return false;
    self.owner = owner;
    self.callbacks = callbacks;
    return true;
}
void mpt_ReleaseCallbackSet(MptClient owner) {
    if (owner != self.owner) return;
    self.owner = MPT_CLIENT_NONE;
    self.callbacks = {};
}

void mpt_InvokeClientSlot0() { invoke(self.callbacks.sendNext); }
void mpt_InvokeClientSlot1() { invoke(self.callbacks.allSent); }
void mpt_InvokeClientSlot4() { invoke(self.callbacks.sendFirst); }
void mpt_InvokeClientHookA() { invoke(self.callbacks.stopSending); }
void mpt_InvokeClientSlot7() { invoke(self.callbacks.startListening); }
void mpt_InvokeClientSlot8() { invoke(self.callbacks.stopListening); }
void mpt_InvokeClientHookB(uint16_t word) {
    if (self.callbacks.otherWord) self.callbacks.otherWord(word);
}

void mpt_OnRxWords(const MptRxWords& event) {
    const uint16_t count = event.byteCount / sizeof(Be16);
    if (count > std::size(event.words)) {
        sysErr_Record(ERROR_TOO_MANY_WORDS, count, std::size(event.words));
        return;
    }
    deliver(event.words, count);
    if (self.traceWords) trace(event.words, count * sizeof(Be16));
}

void mpt_OnRxBytes(const MptRxBytes& event) {
    if (event.count > sizeof event.bytes) sysErr_Record(ERROR_TOO_MANY_BYTES, event.count);
    if (!self.traceBytes) return;
    trace(event.bytes, std::min<uint32_t>(event.count, sizeof event.bytes));
}

void mpt_RxWordTraceOn() { self.traceWords = true; }
void mpt_RxWordTraceOff() { self.traceWords = false; }
void mpt_RxByteTraceOn() { self.traceBytes = true; }
void mpt_RxByteTraceOff() { self.traceBytes = false; }
