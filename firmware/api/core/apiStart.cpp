#include "api/core/apiStart.h"

#include <cstring>

#include "api/coap/coapExchange.h"
#include "api/core/apiHandler.h"
#include "api/resources/apiVolume.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"

namespace {

// A family's resources and messages are all in its own file.
constexpr const ApiFamily* families[] = {
    &api_Audio,
};

constinit struct {
    bool started;
    uint32_t address;
    SoftTimer* timer;
    bool runPosted;
    const ApiFamily* families[24];
    size_t familyCount;
} self{};

// --- The engine's runs

uintptr_t runEngine(uintptr_t) {
    self.runPosted = coap_RunDue();
    if (self.runPosted) osTask_PostWhenIdle(runEngine, 0);  // others first
    return 0;
}

void runPosted() { runEngine(0); }

void postRun() {
    if (self.runPosted) return;
    self.runPosted = true;
    osMsg_Call<runPosted>(TASK_ID_PERS);
}

void wakeEngine(uint64_t ms) {
    const uint64_t nowMs = osClock_Milliseconds();
    if (ms <= nowMs) {
        postRun();
    } else {
        osTimer_Start(self.timer, static_cast<uint32_t>(ms - nowMs));
    }
}

// --- Messages that PERS receives

struct Notice {
    const MsgRow* row;
    TaskMessageBody body;  // and the rest of the message
};

void handleNotice(void* payload) {
    const Notice* notice = static_cast<Notice*>(payload);
    notice->row->run(notice->body);
}

}  // namespace

void api_StartEngine(bool (*send)(const CoapPeer& peer, CoapBytes datagram)) {
    if (self.timer) sysErr_FatalStop();
    self.timer = osTimer_CreateCall(postRun);
    coap_SetTransport({.send = send, .wake = wakeEngine});
}

void api_AddFamily(const ApiFamily& family) {
    if (self.familyCount == std::size(self.families)) sysErr_FatalStop(self.familyCount);
    self.families[self.familyCount++] = &family;
    coap_AddResources(family.resources);
    if (family.start) family.start();
}

void api_OnPersMessage(const TaskMessageBody& body) {
    for (size_t i = 0; i < self.familyCount; i++) {
        for (const MsgRow& row : self.families[i]->notices) {
            if (row.id != body.id) continue;
            if (body.length < row.size) sysErr_FatalStop(body.id, body.length);
            void* place =
                osMsg_ReserveCall(TASK_ID_PERS, handleNotice,
                                  static_cast<uint16_t>(offsetof(Notice, body) + body.length));
            static_cast<Notice*>(place)->row = &row;
            memcpy(&static_cast<Notice*>(place)->body, &body, body.length);
            osMsg_PostReserved(TASK_ID_PERS);
        }
    }
}

bool api_IsEnabled() { return self.started; }
uint32_t api_LocalAddress() { return self.address; }

void api_Start() {
    if (self.started) sysErr_FatalStop();
    self.started = true;
    api_StartEngine([](const CoapPeer&, CoapBytes) { return false; });
    for (const ApiFamily* family : families) api_AddFamily(*family);
}
