#include "dmr/calls/dmrRejoin.h"

#include <utility>

#include "dmr/calls/dmrIdle.h"
#include "dmr/calls/dmrTraffic.h"
#include "platform/BaseLibrary/timeout.h"
#include "storage/flash/clientRegion.h"
#include "trunking/system/grantedCalls.h"

namespace {

constexpr uint32_t MAY_TALK_FIRST_MS = 150;  // whoever chooses his group by PTT calls it

// The last group's call is kept over a restart. With other fields it needs another format there.
constexpr const char* KEPT_CALL = "groupCall";
static_assert(sizeof(DmrGrant) == 40);

void returnToCall(TimeoutHolder*);

constinit struct {
    DmrGrant* joined;  // kept; not a group's: none
    GrantedCalls<DmrGrant> calls;
    uint32_t soughtGroup;  // whose call the radio may have missed, or lost; 0: none
    TimeoutHolder returning{.callback = returnToCall};
} self{};

// Some sites name the frequencies in place of a channel.
auto isOnChannelOf(const DmrGrant& grant) {
    return [&](const DmrGrant& other) {
        return other.channelHandle == grant.channelHandle &&
               other.rxFrequencyHz == grant.rxFrequencyHz;
    };
}

// A call that is over by now isn't sought any longer: its user may have left the group before the
// next one.
void returnToCall(TimeoutHolder*) {
    if (dmrCall_GetPhase() != DMR_CALL_INACTIVE) return;
    const DmrGrant* call = self.calls.find([](const DmrGrant& granted) {
        return granted.isGroupCall && !granted.isData && granted.target == self.soughtGroup;
    });
    if (!call) return dmrRejoin_SeekCall(0);
    DmrGrant grant = *call;
    grant.mayBeOver = true;
    dmrIdle_OnVoiceGrant(grant);
}

}  // namespace

void dmrRejoin_Start() {
    uint32_t size;
    bool isNew;
    self.joined = static_cast<DmrGrant*>(clientRegion_Get(KEPT_CALL, &size, &isNew));
}
void dmrRejoin_Stop() {
    self.calls = {};
    baseLib_TimeoutCancel(&self.returning);
}

void dmrRejoin_NoteCall(const DmrGrant& grant) {
    dmrRejoin_ForgetCall(grant);
    self.calls.note(grant);
}

void dmrRejoin_ForgetCall(const DmrGrant& grant) { self.calls.forget(isOnChannelOf(grant)); }

void dmrRejoin_SeekCall(uint32_t group) { self.soughtGroup = group; }
void dmrRejoin_SeekLostCall(const DmrGrant& grant) {
    dmrRejoin_NoteCall(grant);
    dmrRejoin_SeekCall(grant.target);
}
void dmrRejoin_NoteJoined(const DmrGrant& grant) {
    if (grant.isGroupCall && grant.target == self.soughtGroup) self.soughtGroup = 0;
    *self.joined = grant;
}
void dmrRejoin_ForgetJoined() { *self.joined = {}; }
void dmrRejoin_OnSite(bool isNew) {
    if (isNew) {
        self.calls = {};
        self.soughtGroup = 0;
    }
    const DmrGrant call = std::exchange(*self.joined, {});  // still there: of before a restart
    if (call.isGroupCall && !call.isData && !call.emergency) dmrRejoin_SeekLostCall(call);
    dmrRejoin_ReturnToCall();
}
void dmrRejoin_ReturnToCall() {
    if (self.soughtGroup != 0) baseLib_TimeoutArm(&self.returning, MAY_TALK_FIRST_MS);
}

void dmrRejoin_OnGroupChosen(TrunkAddress group) {
    dmrIdle_ForgetLeftCallOf(group.value);
    dmrRejoin_SeekCall(group.value);
    dmrRejoin_ReturnToCall();
    // A choice counts a moment after its last step: the call of a group that he has only passed may
    // have drawn him in meanwhile.
    const DmrGrant& call = dmrTch_Call();
    const bool listens = dmrTch_State() >= TCH_JOINING && dmrTch_State() <= TCH_RECEIVE;
    const bool isOthersCall = call.isGroupCall && !call.emergency && !dmrTch_IsOwnCall();
    const DmrAddressQuery itsGroup{call.target, DMR_ADDRESS_GROUP, true};
    if (listens && isOthersCall && dmrMsg_FilterAddress(itsGroup) == 0) {
        dmrTch_EndCall(TERM_CLEAR_BY_RADIO);
    }
}
