#include "trunking/mpt1327/mptMessaging.h"

#include <algorithm>
#include <optional>

#include "cp/task/stunKill.h"
#include "platform/BaseLibrary/bits.h"
#include "platform/BaseLibrary/textCodec.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/mpt1327/mptCall.h"
#include "trunking/mpt1327/mptPayloads.h"
#include "trunking/mpt1327/mptTimers.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntReports.h"
#include "trunking/system/statusAction.h"

namespace {

constexpr int ERROR_TEXT_NOT_CONVERTED = 609;
constexpr uint32_t LONGEST_GAP_MS = 2000;  // then the site has given up

struct Answer {
    MptAckFunction func;
    bool qual;

    bool operator==(const Answer&) const = default;
};
constexpr Answer TAKEN{MPT_ACK, false}, REFUSED{MPT_ACKX, false}, NO_ROOM{MPT_ACKX, true},
    BARRED{MPT_ACKV, true}, AGAIN{MPT_ACKB, true};

struct Delivered {
    TrunkAddress sender;
    MptBitString bits;
    Answer answer;
};

constinit struct {
    TrunkAddress sender;
    MptDataReception reception;
    std::optional<Delivered> delivered;  // the site repeats what it hasn't seen acknowledged
} self{};

// The group that a message was sent to, whose prefix each codeword has in its own place.
TrunkAddress groupOf(const MptReceived& message, uint8_t prefix) {
    if (!(message.addrMatch & MPT_MATCH_GROUP)) return {};
    return mpt_Address(prefix, message.fields.ident1);
}

// --- Statuses

struct Status {
    uint8_t value;
    TrunkAddress sender;
    TrunkAddress group;
    uint8_t addrMatch;
    bool isSpecial;  // asks for a report
    StatusAction action;

    bool isCallBack() const {
        return !hunt_ReservedAreOrdinary() &&
               (value == mpt_GetStatusFirst() || value == mpt_GetStatusLast());
    }
    bool withdrawsCallBack() const { return isCallBack() && value == mpt_GetStatusLast(); }
};

TrunkAddress mpt_StatusSender(const MptFields& ahyq) {
    return ahyq.ident2 == MPT_IDENT_OTHER_PREFIX ? mpt_Address(ahyq.headPfix2, ahyq.appAhyIdent)
                                                 : mpt_Address(ahyq.pfix, ahyq.ident2);
}

bool isSpecialStatus(uint8_t status) {
    constexpr uint32_t OPTION_POSITION_SOURCE = 0x20;
    return hunt_StatusAsksPosition() && status == mpt_SystemParams().specialStatus &&
           (hunt_IsGpsEnabled() || (hunt_GetSystemOptionMask() & OPTION_POSITION_SOURCE));
}

void mpt_DeliverStatus(const Status& status) {
    if (status.isSpecial) return hunt_SendCallMgrIndicationE(status.sender, 0, status.value);
    uint16_t flags = mpt_CallFlagsOf(status.addrMatch);
    if (status.action.actionClass == STATUS_ACTION_ALERT) {
        flags |= hunt_StatusAlertCode(status.action.actionIndex);
    }
    hunt_SendCallMgrBlock(status.withdrawsCallBack() ? INBOX_WITHDRAWS : INBOX_ADDS,
                          status.isCallBack() ? RECEIVED_CALL_BACK : RECEIVED_STATUS,
                          {.data = {status.value}, .dataLength = 1}, flags, status.sender,
                          status.group);
}

// The service bits say what the radio has no room for; a terminal has room for all.
Answer answerTo(const Status& status) {
    const bool isFull = hunt_GetServiceBit0() && (status.addrMatch & MPT_MATCH_OWN);
    if (isFull && !status.withdrawsCallBack() && !status.isSpecial) return NO_ROOM;
    if (!hunt_IsTraceEnabled() && !status.isSpecial) {
        if (isFull || hunt_GetServiceBit2()) return BARRED;
        if (hunt_IsServiceLevel2()) return REFUSED;
    }
    if (status.isCallBack()) return hunt_GetStatusBit1() ? BARRED : TAKEN;
    if (hunt_GetStatusBit0() && !status.isSpecial) return BARRED;
    return status.action.passToCallManager ? TAKEN : REFUSED;
}

Answer mpt_ProcessStatus(const Status& status) {
    const Answer answer = answerTo(status);
    if (answer == TAKEN) mpt_DeliverStatus(status);
    const StatusAction& action = status.action;
    if (!action.runAction) return answer;
    switch (action.actionClass) {
        case STATUS_ACTION_INDICATOR:
            hunt_RunIndicatorAction(status.value, action.actionIndex, status.sender);
            return TAKEN;
        case STATUS_ACTION_NOTICE:
            hunt_SendStatusNotice(action);
            return TAKEN;
        case STATUS_ACTION_ALERT:
            if (action.passToCallManager) break;
            mpt_DeliverStatus(status);
            return TAKEN;
        case STATUS_ACTION_TRUNKING_NOTICE:
            if (!(status.addrMatch & MPT_MATCH_OWN)) break;
            return hunt_SendTrunkingNotice(action, status.sender) ? TAKEN : REFUSED;
        case STATUS_ACTION_NONE:
            break;
    }
    return answer;
}

Answer takeStatus(const MptReceived& message) {
    if (message.appendedErrors != 0) return AGAIN;
    Status status{.value = message.fields.status,
                  .sender = mpt_StatusSender(message.fields),
                  .group = groupOf(message, message.fields.pfix),
                  .addrMatch = message.addrMatch,
                  .isSpecial = isSpecialStatus(message.fields.status),
                  .action = hunt_LookupStatusAction(message.fields.status)};
    const uint16_t ident = mpt_PartyOf(status.sender).ident;
    const bool isFromUser =
        (ident != 0 && ident <= MPT_LAST_USER_IDENT) || ident == MPT_IDENT_OTHER_PREFIX;
    if (!isFromUser || (radioSvc_IsStunnedOrKilled() && !status.isSpecial)) return REFUSED;
    if (status.isCallBack()) {
        if (!hunt_IsTrunkWordBZero()) return REFUSED;
        status.isSpecial = false;
    }
    return mpt_ProcessStatus(status);
}

// --- Short data

TrunkDataBlock blockOf(const MptShortData& data) {
    TrunkDataBlock block{.dataType = static_cast<TrunkDataType>(data.format),
                         .dataLength = static_cast<uint16_t>(data.bytes.size()),
                         .dataLastBits = data.lastBits};
    std::ranges::copy(data.bytes, block.data);
    return block;
}

// Its last codeword is filled up with NULs.
void deliverText(const MptShortData& text, uint16_t flags, TrunkAddress group) {
    const size_t length = std::ranges::find(text.bytes, 0) - text.bytes.begin();
    ReceivedContent content{};
    size_t written = 0;
    if (length != 0 &&
        baseLib_TextConvert({content.data, sizeof content.data}, &written, TEXT_CODEC_ASCII,
                            TEXT_CODEC_UTF8, {text.bytes.begin(), length}) != TEXT_OK) {
        sysErr_Record(ERROR_TEXT_NOT_CONVERTED);
        written = length;
        std::copy_n(text.bytes.begin(), length, content.data);
    }
    content.dataLength = static_cast<uint16_t>(written);
    hunt_SendCallMgrBlock(INBOX_ADDS, RECEIVED_TEXT, content, flags, self.sender, group);
}

bool mpt_DeliverShortData(const MptReceived& head) {
    constexpr size_t TERMINAL_HEADER = 6;
    const std::optional<MptShortData> data = mpt_UnpackShortData(self.reception.bits);
    if (!data) return false;
    const uint16_t flags = mpt_CallFlagsOf(head.addrMatch);
    const TrunkAddressBlock sender = trunkAddr_Block(self.sender);
    if (data->format == MPT_FORMAT_DIGITS &&
        data->bytes.size() + TERMINAL_HEADER > hunt_GetTraceMaxLength()) {
        return false;
    }
    if (data->format == MPT_FORMAT_TEXT_7) {
        deliverText(*data, flags, groupOf(head, head.fields.headPfix));
    } else if (data->format == MPT_FORMAT_GROUP_LIST) {
        hunt_SendCallMgrBlocksKind7(sender, blockOf(*data));
    } else {
        hunt_SendCallMgrBlocks(sender, flags, blockOf(*data), self.reception.segments > 1);
    }
    return true;
}

// The radio answers those by itself, whoever else is barred.
bool asksForReport(const MptBitString& bits) {
    if (!hunt_WantsPositions()) return false;
    if (bits.format != MPT_FORMAT_BINARY && bits.format != MPT_FORMAT_BITS) return false;
    TrunkDataBlock block{.dataType = TRUNK_DATA_BINARY};
    std::ranges::copy(bits.sdmBits, block.data);
    return mpt_ClassifyDataEvent(block) != TRUNK_CLASS_OTHER;
}

Answer answerTo(const MptBitString& bits, bool isForUnit) {
    if (asksForReport(bits)) return TAKEN;
    if (radioSvc_IsStunnedOrKilled()) return REFUSED;
    if (bits.format == MPT_FORMAT_GROUP_LIST) {
        return hunt_TakesGroupLists() == 1 || !self.reception.isComplete() ? TAKEN : REFUSED;
    }
    if (hunt_GetStatusBit0()) return BARRED;
    // Texts are the user's, all else goes to the terminal.
    if (bits.format != MPT_FORMAT_TEXT_7) return hunt_IsTraceEnabled() ? TAKEN : REFUSED;
    const bool isFull = isForUnit && hunt_GetServiceBit1();
    return isFull || hunt_GetServiceBit2() || hunt_IsServiceLevel2() ? REFUSED : TAKEN;
}

Answer takeSegment(const MptReceived& message) {
    const TrunkAddress sender = mpt_Address(message.fields.headPfix2, message.fields.ident2);
    if (sender != self.sender && self.reception.isUnderWay()) return NO_ROOM;
    if (message.appendedErrors != 0) return AGAIN;
    if (sender != self.sender) self.reception = {};
    self.sender = sender;
    const MptSegmentResult result = mpt_TakeSegment(message.segment, &self.reception);
    if (result == MPT_SEGMENT_OUT_OF_SEQUENCE) return NO_ROOM;
    if (result == MPT_SEGMENT_UNKNOWN_FORMAT) return REFUSED;

    const MptBitString& bits = self.reception.bits;
    Answer answer = answerTo(bits, message.addrMatch & MPT_MATCH_OWN);
    if (answer != TAKEN) self.reception = {};
    if (!self.reception.isComplete()) return answer;
    const bool isRepeated =
        self.delivered && self.delivered->sender == sender && self.delivered->bits == bits;
    if (isRepeated && !asksForReport(bits)) return self.delivered->answer;
    if (!mpt_DeliverShortData(message)) answer = REFUSED;
    self.delivered = {sender, bits, answer};
    return answer;
}

// A short request of the group service that the radio doesn't follow is left to time out.
bool isLeftUnanswered(const MptBitString& bits) {
    constexpr BitField COMMAND{9, 5};
    return bits.format == MPT_FORMAT_GROUP_LIST && hunt_TakesGroupLists() != 1 &&
           baseLib_BitFieldRead(COMMAND, bits.sdmBits) <= 2;
}

}  // namespace

void mpt_OnAhyqReceived(const MptReceived& message) {
    const uint8_t status = message.fields.status;
    const TrunkAddress sender = mpt_StatusSender(message.fields);
    if (mpt_PartyOf(sender) == mpt_OwnParty() || !hunt_IsOnControlChannel()) return;
    if (!(message.addrMatch & MPT_MATCH_OWN)) {
        if (message.addrMatch & MPT_MATCH_GROUP) takeStatus(message);
        return;
    }
    const Answer answer = hunt_IsStatusRepeated(status, sender) ? TAKEN : takeStatus(message);
    if (answer == TAKEN) hunt_NoteTakenStatus(status, sender);
    mpt_SendAck(answer.func, answer.qual);
}

void mpt_OnHeadComplete(const MptReceived& message) {
    if (message.addrMatch == 0) return;
    const Answer answer = takeSegment(message);
    if (!(message.addrMatch & MPT_MATCH_OWN)) {
        return mpt_StartTimerSeconds(MPT_TIMER_DATA_B, hunt_DataReceiveSeconds());
    }
    if (answer != TAKEN || !isLeftUnanswered(self.reception.bits)) {
        mpt_SendAckAsUnit(answer.func, answer.qual);
    }
    if (answer == TAKEN || answer == AGAIN) {
        mpt_StopTimer(MPT_TIMER_DATA_B);
        mpt_StartTimerSeconds(MPT_TIMER_DATA_A, hunt_DataSendSeconds());
        mpt_StartTimer(MPT_TIMER_DATA_GAP, LONGEST_GAP_MS);
    }
}

void mpt_ExpectShortData() {
    mpt_EndDataReception();
    mpt_StartTimerSeconds(MPT_TIMER_DATA_A, hunt_RingingSeconds());
    mpt_StartTimer(MPT_TIMER_DATA_GAP, LONGEST_GAP_MS);
}

void mpt_EndDataReception() {
    mpt_StopTimer(MPT_TIMER_DATA_A);
    mpt_StopTimer(MPT_TIMER_DATA_B);
    mpt_StopTimer(MPT_TIMER_DATA_GAP);
    self = {};
}

bool mpt_DataTimerRunning() { return mpt_IsTimerRunning(MPT_TIMER_DATA_A); }
bool mpt_AwaitsData() {
    return !self.reception.isComplete() && mpt_IsTimerRunning(MPT_TIMER_DATA_GAP);
}
bool mpt_IsReceivingData() { return self.reception.isUnderWay() && mpt_AwaitsData(); }
