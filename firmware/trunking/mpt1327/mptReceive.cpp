#include "trunking/mpt1327/mptReceive.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "trunking/codewords/mptParams.h"
#include "trunking/hunting/errcheck.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/mpt1327/mptBroadcasts.h"
#include "trunking/mpt1327/mptCall.h"
#include "trunking/mpt1327/mptOutgoing.h"
#include "trunking/mpt1327/mptTraffic.h"
#include "trunking/mptLink/mptMonitor.h"
#include "trunking/mptLink/mptPai.h"
#include "trunking/mptLink/mptTransmit.h"

namespace {

constexpr uint8_t slotsOfGtc[] = {0, 1, 3, 6};                                              // by N
constexpr uint8_t slotsOfAloha[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 15, 19, 25, 32};  // by N
constexpr uint8_t waitOfAloha[] = {0, 1, 2, 3, 4, 5, 10, 15};                               // by WT
// The classes of requests that ALH, ALHS, ALHD, ALHE, ALHR, ALHX and ALHF invite.
constexpr uint8_t invitedByAloha[] = {0xFF, 0xFD, 0xFE, 0x10, 0x30, 0xDF, 0x00, 0x00};
constexpr uint8_t ALHX = 5;

constexpr uint8_t TOTAL_UNKNOWN = 170;  // the first data codeword tells it
constexpr uint8_t CALLED = MPT_MATCH_OWN | MPT_MATCH_GROUP | MPT_MATCH_ALL;
constexpr MptCodeword emptyGtc{.info = {0x80}};

constinit struct {
    bool rxEnabled;
    bool synchronised;
    uint8_t halfSlotCount;  // even: the latest codeword has ended a slot
    MptAlohaFrame frame;

    MptReceived message;
    MptAppendedTemplate curTemplate;  // of the next codeword
    bool addressed;                   // the radio is to have its data codewords

    bool substituteOn;
    uint8_t substituteIn;  // codewords
} self{};

bool isFollowed() { return self.message.appendedTotal != 0; }

void endChain() {
    self.message.appendedTotal = self.message.appendedIndex = self.message.appendedErrors = 0;
}

// --- Address codewords

void match(uint8_t wanted) {
    const MptFields& fields = self.message.fields;
    self.message.addrMatch = mpt_MatchAddresses(fields.pfix, fields.ident1, fields.ident2) & wanted;
}

void expect(uint8_t codewords, MptAppendedTemplate appended) {
    self.message.appendedTotal = codewords;
    self.curTemplate = appended;
}

// What is addressed to others leaves the next slot free for requests.
void address(uint8_t by) {
    self.addressed = self.message.addrMatch & by;
    if (!self.addressed) self.frame.ackPending = false;
}

bool beginFrame(uint8_t slots) {
    MptAlohaFrame& frame = self.frame;
    if (frame.frameSlot <= frame.frameLength || slots == 0) return false;
    frame.frameLength = slots;
    frame.frameSlot = 1;
    self.halfSlotCount = 0;
    return true;
}

void mpt_OnGtc(const MptFields& fields) {
    beginFrame(slotsOfGtc[fields.n]);
    self.frame.ackPending = false;
    match(CALLED | MPT_MATCH_CALLER);
    if (mpt_TakeAwaitedGroup({fields.pfix, fields.ident1})) {
        self.message.addrMatch |= MPT_MATCH_GROUP;
    }
}

void mpt_OnAloha(const MptFields& fields) {
    MptAlohaFrame& frame = self.frame;
    uint8_t& addrMatch = self.message.addrMatch;
    addrMatch = mpt_MatchAddresses(fields.pfix, fields.ident1, MPT_NO_IDENT, fields.m);
    frame.ackPending = false;
    frame.waitSlots = waitOfAloha[fields.wt];
    if (beginFrame(slotsOfAloha[fields.n])) {
        frame.inviteMask = invitedByAloha[fields.func];
        frame.addressesRadio = addrMatch & (MPT_MATCH_OWN | MPT_MATCH_ALL);
    }
    if (fields.m == MPT_ADDRESS_BITS) {
        if (addrMatch & (MPT_MATCH_OWN | MPT_MATCH_GROUP)) {
            addrMatch |= MPT_MATCH_DEMAND;
            frame.addressesRadio = true;
        } else {
            frame.ackPending = true;
        }
    }
    mpt_CheckChan4(fields.chan4);
}

void mpt_OnAck(const MptFields& fields) {
    beginFrame(slotsOfAloha[fields.n]);
    match(CALLED | MPT_MATCH_CALLER);
    address(MPT_MATCH_CALLER);
    if (fields.func != MPT_ACKT || fields.qual) return;
    if (fields.ident1 == MPT_IDENT_PABX) expect(1, MPT_APP_PABX);
    if (fields.ident1 == MPT_IDENT_OTHER_PREFIX) expect(1, MPT_APP_ADDR);
    if (fields.ident1 == MPT_IDENT_PSTN) expect(TOTAL_UNKNOWN, MPT_APP_DIGITS);
}

void mpt_OnAhy(const MptFields& fields) {
    match(MPT_MATCH_OWN | MPT_MATCH_CALLER);
    if (!fields.ahyAd) return;
    expect(1, MPT_APP_AHY);
    address(MPT_MATCH_OWN);
}

void mpt_OnAhyq(const MptFields& fields) {
    match(MPT_MATCH_OWN | MPT_MATCH_GROUP | MPT_MATCH_CALLER);
    if (fields.ident2 != MPT_IDENT_OTHER_PREFIX) return;
    expect(1, MPT_APP_AHYQ);
    address(MPT_MATCH_OWN);
}

void mpt_OnHead(const MptFields& fields) {
    if (!mpt_IsSendingGroupList()) {
        self.message.addrMatch = mpt_MatchAddresses(fields.headPfix, fields.ident1);
        address(CALLED);
    }
    expect(fields.headLen + 1, MPT_APP_CONTROL_DATA);
}

// A MOVE for the radio ends its requests on this channel.
void onMove(const MptFields& fields) {
    const bool meant = fields.m == MPT_ADDRESS_BITS
                           ? mpt_IsOwnOrGroupAddress(fields.pfix, fields.ident1, fields.m)
                           : mpt_IsOwnAddress(fields.pfix, fields.ident1, fields.m);
    self.message.addrMatch = meant ? MPT_MATCH_OWN : 0;
    address(MPT_MATCH_OWN);
}

void mpt_OnSithn(const MptFields& fields) { expect(fields.sithnCount, MPT_APP_TRAFFIC_DATA); }

template <uint8_t Wanted>
void matching(const MptFields&) {
    match(Wanted);
}
template <void (*Handler)(const MptFields&)>
void broadcast(const MptFields& fields) {
    self.frame.ackPending = false;
    Handler(fields);
}

struct Handler {
    MptMessageKind kind;
    void (*handle)(const MptFields& fields);
};
constexpr Handler handlers[] = {
    {MPT_KIND_CCSC, mpt_OnCcsc},
    {MPT_KIND_GTC, mpt_OnGtc},
    {MPT_KIND_ALH, mpt_OnAloha},
    {MPT_KIND_ACK, mpt_OnAck},
    {MPT_KIND_AHY, mpt_OnAhy},
    {MPT_KIND_AHYI, matching<MPT_MATCH_OWN | MPT_MATCH_GROUP>},
    {MPT_KIND_AHYK, matching<MPT_MATCH_OWN>},
    {MPT_KIND_AHYL, matching<MPT_MATCH_OWN>},
    {MPT_KIND_AHYX, matching<MPT_MATCH_OWN | MPT_MATCH_CALLER>},
    {MPT_KIND_AHYQ, mpt_OnAhyq},
    {MPT_KIND_AHYC, matching<UINT8_MAX>},
    {MPT_KIND_MARK, broadcast<mpt_OnMark>},
    {MPT_KIND_MAINT, matching<MPT_MATCH_OWN>},
    {MPT_KIND_MOVE, onMove},
    {MPT_KIND_BCAST_ANN, broadcast<mpt_OnBcastAnnounce>},
    {MPT_KIND_BCAST_WITHD, broadcast<mpt_OnBcastWithdraw>},
    {MPT_KIND_BCAST_CALL_PARS, broadcast<mpt_OnBcastCallPars>},
    {MPT_KIND_BCAST_REG_PARS, broadcast<mpt_OnBcastRegPars>},
    {MPT_KIND_BCAST_ADJ_SITE, broadcast<mpt_OnBcastAdjSite>},
    {MPT_KIND_BCAST_VOTE_NOW, broadcast<mpt_OnBcastVoteNow>},
    {MPT_KIND_HEAD, mpt_OnHead},
    {MPT_KIND_BCAST_SYS16, broadcast<mpt_OnBcastSys16>},
    {MPT_KIND_BCAST_SYS24, broadcast<mpt_OnBcastSys24>},
    {MPT_KIND_SITHN, mpt_OnSithn},
    {MPT_KIND_AHYP, matching<CALLED>},
};

// A site that may be another system's names nobody whom the radio knows.
void ignore() {
    self.message.addrMatch = 0;
    self.addressed = false;
}

const MptMessageRow* classify(const MptCodeword& codeword) {
    return mpt_ClassifyCodeword(codeword.info, {.onTrafficChannel = !hunt_IsOnControlChannel(),
                                                .filtered = mpt_IsDataMode(),
                                                .hunting = hunt_GetHuntingFlag()});
}

void receiveMessage(MptCodeword codeword) {
    const MptMessageRow* row = classify(codeword);
    if (self.substituteOn && self.substituteIn == 0 && !(row && row->kind == MPT_KIND_GTC)) {
        codeword = emptyGtc;
        row = classify(codeword);
    }
    self.curTemplate = MPT_APP_NONE;
    self.addressed = false;
    self.message = {};
    if (!row) return;
    self.message.rxKind = row->kind;
    self.message.fields = mpt_ReadMessage(row->kind, codeword);
    const auto handler = std::ranges::find(handlers, row->kind, &Handler::kind);
    if (handler != std::end(handlers)) handler->handle(self.message.fields);
    if (hunt_IsOnControlChannel() && mpt_IsSiteInDoubt()) ignore();
}

// --- Data codewords

// False: the number has ended.
bool takeDigits(uint64_t digits, unsigned count) {
    while (count-- > 0) {
        const uint8_t digit = digits >> 4 * count & 0xF;
        if (digit == 0xF || !self.message.digits.add(digit)) return false;
    }
    return true;
}

void mpt_OnAppDigits(const MptFields& fields) {
    MptReceived& message = self.message;
    if (message.appendedTotal == TOTAL_UNKNOWN) message.appendedTotal = fields.appMore + 1;
    if (!takeDigits(fields.appData, 11) || fields.appMore == 0) {
        message.appendedTotal = message.appendedIndex;
    }
}

void receiveAppended(const MptCodeword& codeword) {
    MptReceived& message = self.message;
    if (mpt_IsAddressCodeword(codeword) && self.curTemplate != MPT_APP_EXTRA) {
        message.appendedErrors++;
        message.appendedTotal = message.appendedIndex;
        message.failed = true;
        return;
    }
    mpt_ReadAppended(self.curTemplate, codeword, &message.fields);
    const MptFields& fields = message.fields;
    if (self.curTemplate == MPT_APP_CONTROL_DATA) message.segment.add(codeword);
    if (self.curTemplate == MPT_APP_DIGITS) mpt_OnAppDigits(fields);
    if (self.curTemplate == MPT_APP_PABX && !fields.appNoDigits) takeDigits(fields.appData, 9);
}

// On a control channel a message fills its last slot.
void mpt_AfterReceive() {
    MptReceived& message = self.message;
    if (!message.isComplete()) return;
    if (!mpt_IsSlotEnd()) {
        message.appendedTotal++;
        self.curTemplate = MPT_APP_EXTRA;
    } else if (!self.addressed && !(mpt_Call().serviceStatus & MPT_WAITS_OUTGOING)) {
        self.frame.ackPending = false;
    }
}

// --- Slots

// The sync word is the end of a CCSC, in the middle of its slot.
void onSync() {
    if (std::exchange(self.synchronised, true)) return;
    endChain();
    if (!hunt_IsOnControlChannel()) return;
    self.halfSlotCount = 1;
    self.frame.frameSlot = 1;
    self.frame.frameLength = 0;
    self.frame.inviteMask = invitedByAloha[ALHX];
}

void countCodeword() {
    MptAlohaFrame& frame = self.frame;
    self.halfSlotCount++;
    if (self.substituteIn != 0) self.substituteIn--;
    frame.ackPending = true;
    if (!mpt_IsSlotEnd()) return;
    if (frame.frameLength != 0 && ++frame.frameSlot > frame.frameLength) frame.frameLength = 0;
    mpt_CountForeignSlot();
}

void mpt_ReceiveCodeword(const MptCodeword& codeword, bool failed, bool isPoor) {
    MptReceived& message = self.message;
    message.failed = failed;
    if (failed) self.substituteOn = false;
    if (!isFollowed()) {
        if (!failed) receiveMessage(codeword);
        return;
    }
    message.appendedIndex++;
    if (failed || isPoor) message.appendedErrors++;
    if (!failed) return receiveAppended(codeword);
    if (message.appendedTotal == TOTAL_UNKNOWN) message.appendedTotal = message.appendedIndex;
}

// A slot is a CCSC and an address codeword.
bool isInPlace(const MptCodeword& codeword) {
    const bool isCcsc = self.message.rxKind == MPT_KIND_CCSC;
    return mpt_IsSlotEnd() ? !isCcsc : isCcsc && codeword.check == mpt_GetSyncWord();
}

bool onControlCodeword(const MptCodeword& codeword, bool failed) {
    const bool isPoor = !hunt_IsAboveThreshold(hunt_GetSignalLevel(), HUNT_THRESHOLD_L0);
    mpt_ReceiveCodeword(codeword, failed, isPoor);
    if (isFollowed()) mpt_AfterReceive();
    if (!mpt_IsSupervisingForeign()) {
        const bool isForeign = self.message.rxKind == MPT_KIND_CCSC && mpt_IsForeignSystem();
        errcheck_PostFrame(failed || isPoor || isForeign);
    }
    if (isFollowed() || (!failed && isInPlace(codeword))) return true;
    mpt_ResumeReceive();
    return false;
}

// Each message has a sync word of its own.
bool onTrafficCodeword(const MptCodeword& codeword, bool failed) {
    mpt_ReceiveCodeword(codeword, failed, false);
    if (isFollowed()) return true;
    mpt_ResumeReceive();
    return !failed;
}

void answer(MptFields fields, MptAckFunction func, bool qual) {
    fields.func = func;
    fields.qual = qual;
    fields.n = 0;
    mpt_SendMessage(mpt_AnswerFlags(), MPT_KIND_ACK, fields);
    mpt_AfterAnswer();
}

}  // namespace

const MptReceived& mpt_Received() { return self.message; }
const MptAlohaFrame& mpt_AlohaFrame() { return self.frame; }

void mpt_InitReceive() { self = {}; }
void mpt_StartReceive() {
    self.frame.waitSlots = mpt_SystemParams().alohaWait;
    self.substituteOn = false;
}

void mpt_ResumeReceive() {
    self.synchronised = false;
    if (hunt_IsOnControlChannel()) return mpt_SetReceiveMode(MPT_RECEIVE_CONTROL);
    mpt_SetReceiveMode(mpt_IsDataMode() ? MPT_RECEIVE_TRAFFIC_DATA : MPT_RECEIVE_TRAFFIC);
}

// What comes with the next carrier doesn't continue a message that has lost its own.
void mpt_SetReceptionEnabled(bool carrier) {
    self.rxEnabled = carrier;
    if (carrier || !self.synchronised) return;
    endChain();
    mpt_ResumeReceive();
}
bool mpt_IsReceptionEnabled() {
    return mptPai_IsActive() ? mptPai_CarrierPresent() : self.rxEnabled;
}

bool mpt_OnRxEvent(const MptRxEvent& event) {
    if (!mpt_IsReceptionEnabled()) {
        mpt_ResumeReceive();
        return false;
    }
    if (event.flags & (MPT_RX_SYNC | MPT_RX_SYNT)) onSync();
    if (!self.synchronised || !(event.flags & MPT_RX_CODEWORD)) return false;
    hunt_AddSignalSamples(event.levels);
    countCodeword();
    const auto codeword = std::bit_cast<MptCodeword>(event.codeword);
    const bool failed = event.flags & MPT_RX_FAILED;
    return hunt_IsOnControlChannel() ? onControlCodeword(codeword, failed)
                                     : onTrafficCodeword(codeword, failed);
}

void mpt_AfterMessage() {
    if (!isFollowed() || !self.message.isComplete()) return;
    endChain();
    if (!hunt_IsOnControlChannel()) mpt_ResumeReceive();
}

bool mpt_IsWordArriving() { return self.synchronised && !hunt_IsOnControlChannel(); }
bool mpt_IsSlotEnd() { return self.halfSlotCount % 2 == 0; }

void mpt_SendAck(MptAckFunction func, bool qual) { answer(self.message.fields, func, qual); }
void mpt_SendAckAsUnit(MptAckFunction func, bool qual) {
    const MptParty own = mpt_OwnParty();
    answer({.pfix = own.prefix, .ident1 = own.ident, .ident2 = self.message.fields.ident2}, func,
           qual);
}

uint8_t mpt_AnswerFlags() {
    if (hunt_IsOnControlChannel()) return MPT_TX_CONTROL;
    return mpt_IsKeyed() ? MPT_TX_STAY_KEYED : 0;
}
void mpt_AfterAnswer() {
    self.message.answered = true;
    self.frame.ackPending = true;  // this slot is used
    if (!mpt_IsKeyed()) mpt_ResumeReceive();
}

void mpt_ArmSubstitute(uint8_t codewords) {
    self.substituteOn = true;
    self.substituteIn = codewords;
    self.frame.ackPending = true;
}
bool mpt_TakeSubstitute() { return std::exchange(self.substituteOn, false); }
