#include "trunking/mpt1327/mptBroadcasts.h"

#include <utility>

#include "cp/task/radioEvents.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/hunting/huntList.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/syscheck.h"
#include "trunking/hunting/vnCheck.h"
#include "trunking/mpt1327/mptIdentity.h"
#include "trunking/mpt1327/mptRegistration.h"
#include "trunking/mpt1327/mptTraffic.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"

namespace {

constexpr uint8_t SLOTS_PER_SECOND = 9;

constinit struct {
    bool confirmed;
    uint16_t expectedIdentity;

    bool foreign;
    bool labelRefused;
    bool chan4Differs;

    bool supervised;  // this foreign system has had its time
    uint16_t foreignSlots;
} self{};

void mpt_StartForeignSupervision() {
    self.foreignSlots = hunt_SupervisionSeconds() * SLOTS_PER_SECOND;
}

void mpt_CheckSystemCode(uint16_t identity) {
    const uint16_t expected =
        hunt_GetHuntingFlag() ? self.expectedIdentity : hunt_GetCurrentSystemNumber();
    self.foreign = !mpt_IsSameSite(identity, expected);
    if (!self.foreign) {
        self.supervised = false;
        self.foreignSlots = 0;
    } else if (mpt_ReactsToForeignSystem() && !std::exchange(self.supervised, true)) {
        mpt_StartForeignSupervision();
    }
}

// Once may be an error. True: it was the second time, and the radio leaves.
bool leavesOver(bool& doubt, bool isWrong) {
    if (!std::exchange(doubt, isWrong) || !isWrong) return false;
    mpt_ReportHuntResult(HUNT_KIND_PREFERRED);
    radioSvc_BroadcastEvent(RADIO_EVENT_WRONG_SITE);
    return true;
}

bool obeysSite() { return self.confirmed && !mpt_IsSiteInDoubt(); }
bool isOfOwnSite(const MptFields& fields) {
    return obeysSite() && fields.sys == hunt_GetCurrentSystemNumber();
}

void noteNeighbour(uint16_t channel, bool attributeFlag) {
    hunt_PostAdjacentChannel({.channel = channel, .attributeFlag = attributeFlag});
}

uint32_t callSecondsOf(uint8_t code) {
    constexpr uint8_t NO_LIMIT = 255, FIRST_IN_SECONDS = 10;
    if (code == NO_LIMIT) return 0;
    return code < FIRST_IN_SECONDS ? 60 * code + 240 : code;
}

}  // namespace

void mpt_InitBroadcasts() { self = {}; }

void mpt_SetChannelConfirmed(bool confirmed) { self.confirmed = confirmed; }
bool mpt_IsChannelConfirmed() { return self.confirmed; }

void mpt_SetExpectedIdentity(uint16_t identity) { self.expectedIdentity = identity; }
bool mpt_IsForeignSystem() { return self.foreign; }
bool mpt_IsSiteInDoubt() { return self.foreign || self.labelRefused || self.chan4Differs; }
void mpt_ClearSiteStatus() { self.foreign = self.labelRefused = self.chan4Differs = false; }

bool mpt_IsSupervisingForeign() { return self.foreignSlots != 0; }
void mpt_CountForeignSlot() {
    if (self.foreignSlots != 0) self.foreignSlots--;
}

void mpt_ReportHuntResult(HuntKind hunt, uint16_t channel, uint16_t identity) {
    hunt_SetHuntingFlag(true);
    hunt_PostHuntRequest(hunt, channel, identity);
}

void mpt_CheckChan4(uint8_t chan4) {
    if (!self.confirmed || hunt_GetHuntingFlag()) return;
    leavesOver(self.chan4Differs, chan4 != hunt_GetLastControlChannel12() % 16);
}

void mpt_OnCcsc(const MptFields& fields) {
    mpt_CheckSystemCode(fields.sys);
    const uint8_t label = mpt_SplitIdentity(fields.sys).sysTail;
    if (self.confirmed && leavesOver(self.labelRefused, !mpt_SystemTypeAllows(label))) return;
    syscheck_PostIdentity(fields.sys);
}

void mpt_OnMark(const MptFields& fields) {
    if (self.confirmed) mpt_CheckSystemCode(fields.sys);
    mpt_CheckChan4(fields.chan4);
}

void mpt_OnBcastAnnounce(const MptFields& fields) {
    if (obeysSite()) osMsg_Call<hunt_AddStoredChannel>(TASK_ID_CP, fields.chan, fields.revert);
}

void mpt_OnBcastWithdraw(const MptFields& fields) {
    if (obeysSite()) hunt_RemoveStoredChannel(fields.chan);
}

void mpt_OnBcastCallPars(const MptFields& fields) {
    if (!isOfOwnSite(fields)) return;
    mpt_SetCallParams({.maintInterval = fields.callParA ? uint8_t{0} : fields.callParB,
                       .keyMaintOn = !fields.callParC,
                       .maintOwnAddr = fields.callParD});
    if (fields.callParE == 0) return;
    constexpr uint32_t AS_SET = 0xFFFF;
    const uint32_t seconds = callSecondsOf(fields.callParE);
    hunt_SendCallMgrQuery({.limitEmergency = AS_SET,
                           .limitOption = AS_SET,
                           .limitAddress = seconds,
                           .limitDigits = seconds});
}

void mpt_OnBcastRegPars(const MptFields& fields) {
    if (!isOfOwnSite(fields)) return;
    if (fields.regParA != 0) mpt_SetMemoryLimit(fields.regParA);
    const MptDigitGroups groups = mpt_DigitGroups(fields.sys);
    mpt_OnHuntRegistrationResult(groups.area, groups.zone,
                                 fields.regParB ? MPT_REGISTERED_TEMPORARILY : MPT_REGISTERED);
}

void mpt_OnBcastAdjSite(const MptFields& fields) {
    if (!obeysSite()) return;
    hunt_TraceHuntEvent(HUNT_TRACE_ADJACENT_BROADCAST, fields.chan);
    noteNeighbour(fields.chan, fields.revert);
}

void mpt_OnBcastVoteNow(const MptFields& fields) {
    if (!obeysSite()) return;
    hunt_TraceHuntEvent(HUNT_TRACE_VOTE_BROADCAST, fields.chan);
    noteNeighbour(fields.chan, fields.revert);
    if (vn_IsCandidateAcceptable(fields.chan, fields.sys)) {
        mpt_ReportHuntResult(HUNT_KIND_VOTE, fields.chan, fields.sys);
    }
}

void mpt_OnBcastSys16(const MptFields& fields) {
    if (!self.confirmed) return;
    mpt_CheckSystemCode(fields.sys);
    noteNeighbour(hunt_GetHuntingFlag() ? hunt_GetLastTriedChannel() : hunt_GetCurrentChannel(),
                  fields.revert);
    if (fields.revert) mpt_StartForeignSupervision();
}

void mpt_OnBcastSys24(const MptFields& fields) {
    constexpr uint8_t GOOD_LEVEL = 2, VOTE_MARGIN = 11;
    mpt_CheckSystemCode(fields.sys);
    if (self.foreign || !mpt_AcceptsThresholdBroadcasts()) return;
    const uint8_t value = fields.sys24Value;
    if (fields.sys24Code == GOOD_LEVEL && value >= 80 && value <= 110) {
        hunt_SetGoodLevel(static_cast<int16_t>(-10 * value));
    }
    if (fields.sys24Code == VOTE_MARGIN && value >= 1 && value <= 15) {
        hunt_SetVoteMargin(10 * value);
    }
}
