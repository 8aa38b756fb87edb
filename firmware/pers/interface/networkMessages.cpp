#include "pers/interface/networkMessages.h"

namespace {

constinit struct { uint32_t activeBearer; } self{};

}  // namespace

void pers_PostRequest1c82(NetworkDetails message) {
    message.bearerActive = message.bearer == self.activeBearer;
    pers_Post(message);
}

void pers_PostRequest1c83(RadioStatus message) { pers_Post(message); }

void pers_PostRequest1c86(NetworkState message) {
    message.bearerActive = message.bearer == self.activeBearer;
    pers_Post(message);
}

void pers_SetActiveBearer(uint32_t bearer) { self.activeBearer = bearer; }

uint32_t pers_ActiveBearer() { return self.activeBearer; }
