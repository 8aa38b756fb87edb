#include "trunking/hunting/huntOps.h"

#include <type_traits>

namespace {

constinit struct { const TrunkProtocolOps* ops[TRUNK_MODE_DMR + 1]; } self{};

using Ops = TrunkProtocolOps;

template <class Result, class... Parameters>
Result call(TrunkMode mode, int error, Result (*Ops::*slot)(Parameters...),
            std::type_identity_t<Parameters>... arguments) {
    if (const Ops* ops = trunk_FindOps(mode)) return (ops->*slot)(arguments...);
    sysErr_Record(error, mode);
    return Result();
}

}  // namespace

void trunk_OfferOps(const TrunkProtocolOps* ops) {
    if (ops->mode >= std::size(self.ops)) sysErr_FatalStop(ops->mode);
    self.ops[ops->mode] = ops;
}

const TrunkProtocolOps* trunk_FindOps(TrunkMode mode) {
    return mode < std::size(self.ops) ? self.ops[mode] : nullptr;
}

void hunt_OpsChannelChange() { call(hunt_GetTrunkMode(), 49, &Ops::onChannelChange); }
void hunt_OpsLeaveControl() { call(hunt_GetTrunkMode(), 59, &Ops::onLeaveControl); }
void hunt_OpsResumeService() { call(hunt_GetTrunkMode(), 69, &Ops::onResumeService); }
void hunt_OpsServiceStart() { call(hunt_GetTrunkMode(), 79, &Ops::onServiceStart); }
void hunt_OpsAbortRegistration() { call(hunt_GetTrunkMode(), 90, &Ops::abortRegistration); }
// Without service the next site may be of any protocol.
void hunt_OpsForgetRefusals() {
    for (const Ops* ops : self.ops) {
        if (ops) ops->forgetRefusals();
    }
}
void hunt_OpsChannelConfirmed() { call(hunt_GetTrunkMode(), 101, &Ops::onChannelConfirmed); }
void hunt_OpsLeaveChannel() { call(hunt_GetTrunkMode(), 111, &Ops::onLeaveChannel); }

void hunt_OpsTuneChannel(uint16_t key, uint32_t linkType, uint32_t linkKind,
                         ChannelResultFn result) {
    call(hunt_GetTrunkMode(), 123, &Ops::tuneChannel, key, linkType, linkKind, result);
}
bool hunt_OpsIsTuned() { return call(hunt_GetTrunkMode(), 134, &Ops::isTuned); }
void hunt_OpsRegister(RegistrationKind kind, uint16_t system, RegistrationFn result) {
    call(hunt_GetTrunkMode(), 148, &Ops::requestRegistration, kind, system, result);
}
bool hunt_OpsIsChannelBusy(bool flag) {
    return call(hunt_GetTrunkMode(), 159, &Ops::isChannelBusy, flag);
}

IdentityMatch hunt_OpsCompareIdentity(uint16_t identity, uint16_t expected, TrunkMode mode) {
    return call(mode, 351, &Ops::compareIdentity, identity, expected);
}
bool hunt_OpsIsValidIdentity(uint16_t identity, TrunkMode mode) {
    return call(mode, 464, &Ops::isValidIdentity, identity);
}
uint32_t hunt_OpsFrameTime(bool searching, TrunkMode mode) {
    return call(mode, 477, &Ops::frameTime, FRAME_TIME_IDENTITIES, searching);
}
uint32_t hunt_OpsBaseFrameTime(TrunkMode mode) {
    return call(mode, 490, &Ops::frameTime, FRAME_TIME_ONE, false);
}
ChannelInfo hunt_OpsGetChannelInfo(TrunkMode mode, uint16_t identity) {
    return call(mode, 577, &Ops::getChannelInfo, identity);
}

void hunt_TryChannelA(TrunkMode mode, HuntTry channel) {
    call(mode, 48, &Ops::tryChannel, channel);
}
void hunt_TryChannelB(TrunkMode mode, HuntTry channel) {
    call(mode, 60, &Ops::measureChannel, channel);
}
void hunt_TryChannelC(TrunkMode mode, HuntTry channel) {
    call(mode, 72, &Ops::probeChannel, channel);
}
