#include "otap/transfer/otapRegistration.h"

#include <algorithm>

#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapQueue.h"
#include "otap/transfer/otapSteps.h"
#include "otap/update/otapCommands.h"
#include "platform/BaseLibrary/numbers.h"

namespace {

constexpr uint32_t INITIAL_INTERVAL_MS = 10'000;
constexpr uint32_t MAX_INTERVAL_MS = 12 * 3'600'000;
constexpr uint32_t LEAST_WAIT_MS = 2000;
constexpr uint32_t ATTEMPTS_PER_ROUND = 5;

constinit struct {
    bool registered;
    uint32_t entityAddress;
    OtapEndpoint server;
    SoftTimer* retry;  // null: the radio doesn't register

    uint32_t nextIntervalMs;
    uint32_t intervalMs;
    uint32_t attemptsLeft;
} self{};

uint32_t randomBelow(uint32_t ms) { return ms > 1 ? baseLib_Random(ms - 1) : 0; }

void setRegistered(bool registered) {
    self.registered = registered;
    otap_ReportOperationResult();
}

void resetBackoff() {
    self.nextIntervalMs = 0;
    self.intervalMs = INITIAL_INTERVAL_MS;
    self.attemptsLeft = ATTEMPTS_PER_ROUND;
}

bool sendRequest() {
    OtapDatagram* request = otap_NewDatagram(OTAP_REGISTER_COMMAND);
    if (!request) return false;
    otap_SetDatagramReplyFlag(request, true);
    otap_SetDatagramSequence(request, otap_NextSequence());
    otap_SetBody(request, {.entity = self.entityAddress});
    const bool queued = otap_SendPacket(self.server, *request->packet);
    otap_FreeDatagram(request);
    return queued;
}

void attempt() {
    if (!self.retry) return;
    setRegistered(false);
    otap_Log(OTAP_LOG_ALL, "Re-attempting registration");
    if (!sendRequest()) return osTimer_Start(self.retry, LEAST_WAIT_MS);
    self.intervalMs = std::min(2 * self.intervalMs, MAX_INTERVAL_MS);
    if (--self.attemptsLeft != 0) {
        return osTimer_Start(self.retry, LEAST_WAIT_MS + randomBelow(self.intervalMs));
    }
    resetBackoff();
    osTimer_Start(self.retry, MAX_INTERVAL_MS + LEAST_WAIT_MS + randomBelow(INITIAL_INTERVAL_MS));
}

}  // namespace

void otap_StartRegistration(uint32_t entityAddress, bool required) {
    const bool registers = required && entityAddress != 0;
    setRegistered(!registers);
    if (!registers) return;
    self.entityAddress = entityAddress;
    self.server = *otap_PeerPrimary(OTAP_SERVER);
    if (!self.retry) self.retry = otap_NewTimer<attempt>();
    otap_Log(OTAP_LOG_NORMAL, "Starting registration of entity %08X with server at %s",
             entityAddress, otap_FormatEndpoint(self.server).text);
    self.intervalMs = self.nextIntervalMs != 0 ? self.nextIntervalMs : INITIAL_INTERVAL_MS;
    self.attemptsLeft = ATTEMPTS_PER_ROUND;
    osTimer_Start(self.retry, 1 + randomBelow(self.intervalMs));
}

void otap_StopRegistration() {
    setRegistered(false);
    if (!self.retry) return;
    osTimer_Delete(&self.retry);
    otap_Log(OTAP_LOG_CRITICAL, "Registration stopped for server at %s",
             otap_FormatEndpoint(self.server).text);
}

bool otap_IsRegistered() { return self.registered; }
void otap_SetNextInterval(uint32_t ms) { self.nextIntervalMs = ms; }

void otap_RegistrationResponse(const OtapEndpoint& source, const OtapDatagram& datagram) {
    if (!self.retry || source.address != self.server.address) return;
    const bool isAnswer = otap_DatagramType(datagram) == OTAP_REGISTER_RESPONSE;
    if (!isAnswer && self.registered) return;
    resetBackoff();
    if (!isAnswer) return attempt();
    otap_Log(OTAP_LOG_NORMAL, "Registration response from server at %s",
             otap_FormatEndpoint(source).text);
    osTimer_Start(self.retry, MAX_INTERVAL_MS);
    setRegistered(otap_Body(datagram).registered);
}
