#include "trunking/calls/callIndications.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "cp/task/stunKill.h"
#include "dmr/formats/dmrCodes.h"
#include "pers/core/everyMode.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/lines/alertOut.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osTimer.h"
#include "rf/transmitter/txObject.h"
#include "settings/radio.h"
#include "settings/trunkOptions.h"
#include "storage/config/paramLinks.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callInd.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/lastCall.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/svcMode.h"
#include "trunking/calls/trunkedKeys.h"
#include "trunking/calls/txHold.h"
#include "trunking/dialling/dialAddress.h"
#include "trunking/dialling/trunkNames.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupReport.h"
#include "trunking/reports/alarmReport.h"
#include "trunking/reports/bearerSignal.h"
#include "trunking/reports/map27Notices.h"
#include "trunking/reports/map27Terminal.h"
#include "trunking/reports/trunkedEmergency.h"
#include "trunking/system/huntCallEvents.h"

namespace {

constexpr uint32_t PULSE_MS = 100;  // the least that a transmission is shown for

constexpr int ERROR_TEXT_CUT = 1379;

constinit struct {
    bool holdFlag;
    bool holdOffPending;
    SoftTimer* pulse;
    uint16_t lowPowerRow;

    bool keyedCallNote;
    std::optional<CallListRecord> heldAlarm;  // it came during a call, whose place it would take
    bool isHeldCalled;                        // by speech in that call; else by a status
} self{};

// --- The transmitter

void showTransmitter(TransmitState state, uint8_t value) {
    if (callMgr_HeldPriority() == TRUNK_PRIORITY_LAST_UNSEEN) return;
    pers_PostRequest1c72(
        REQUESTER_UI,
        TransmitNotice{.profile = value, .on = state, .value = sigRec_GetActiveIndex() != 0});
}

void callMgr_HoldOutput(TransmitState state) {
    const bool isLowPower =
        sigRec_GetActiveIndex() != 0 || self.lowPowerRow >= txProfile_GetPowerRow(nullptr);
    showTransmitter(state, isLowPower);
}

void setHoldFlag(bool transmits) {
    self.holdFlag = transmits;
    if (transmits) return callMgr_TermSetBit0();
    callMgr_TermClearBit0();
    txKey_PressDeferred();
}

void startPulse() {
    self.holdOffPending = false;
    osTimer_Start(self.pulse, PULSE_MS);
}

void onPulseEnd() {
    if (osTimer_IsRunning(self.pulse)) return;
    if (std::exchange(self.holdOffPending, false)) callMgr_HoldOutput(TRANSMIT_OFF);
}

// --- What has been received

enum StatusOrigin : uint32_t {
    ORIGIN_STATUS,
    ORIGIN_CALL_BACK,
    ORIGIN_CALL_BACK_WITHDRAWN,
    ORIGIN_ALARM,
    ORIGIN_ALARM_OVER,
};

bool isEverybody(TrunkAddress group) { return group.value > DMR_LAST_UNIT; }

// As it is dialled; empty: there is no such group, or no number for it.
template <size_t Size>
void setGroup(CountedText<Size>& text, TrunkAddress group) {
    if (group.value == 0 || isEverybody(group)) return;
    dialPlan_AddressDigits(trunkAddr_Split(group), false, text.text);
    text.count();
}

void tellStatus(uint8_t status, TrunkAddress sender, TrunkAddress group, uint16_t flags,
                StatusOrigin origin) {
    StatusMessage message{
        .status = status,
        .radioId = sender.value,
        .addressType = flags & TRUNK_FLAG_GROUP ? STATUS_TO_GROUP : STATUS_TO_UNIT,
        .channel = CHANNEL_OF_SYSTEM,
        .origin = origin};
    if (flags & TRUNK_FLAG_ALL) message.addressType = STATUS_TO_ALL;
    baseLib_U32ToDecimalString(trunkAddr_Split(sender).ident, message.sender.text,
                               sizeof message.sender.text);
    message.sender.count();
    setGroup(message.addressee, group);
    pers_PostFor({baseLib_OwnUnitAddress(), REQUESTER_UI.host}, message);
}

std::span<const uint8_t> dataOf(const ReceivedContent& content) {
    return {content.data, std::min<size_t>(content.dataLength, sizeof content.data)};
}

void tellText(const ReceivedBlock& block) {
    const std::span<const uint8_t> data = dataOf(block.content);
    TextReceived message{
        .addressee = block.flags & TRUNK_FLAG_GROUP ? TEXT_CAME_TO_GROUP : TEXT_CAME_TO_UNIT,
        .sender = {.number = block.address.value},
        .channel = CHANNEL_OF_SYSTEM};
    if (isEverybody(block.group)) {
        message.addressee = TEXT_CAME_TO_ALL;
        message.receiver.number = block.group.value;
    }
    message.text.length = static_cast<uint16_t>(
        baseLib_CopyPadUtf8(message.text.text, reinterpret_cast<const char*>(data.data()),
                            data.size(), sizeof message.text.text));
    if (data.size() > sizeof message.text.text) {
        sysErr_Record(ERROR_TEXT_CUT, message.text.length, data.size());
    }
    dialPlan_AddressDigits(trunkAddr_Split(block.address), true, message.sender.shortName.text);
    message.sender.shortName.count();
    setGroup(message.receiver.shortName, block.group);
    pers_PostFor({baseLib_OwnUnitAddress(), REQUESTER_UI.host}, message);
}

struct BlockKindRow {
    TrunkReceivedType type;
    uint32_t diversion;  // that can't be in force, as this has come
};
constexpr BlockKindRow blockKinds[] = {
    {TRUNK_RECEIVED_CALL, LAST_CALL_SPEECH}, {TRUNK_RECEIVED_CALL, LAST_CALL_SPEECH},
    {TRUNK_RECEIVED_TEXT, LAST_CALL_TEXTS},  {TRUNK_RECEIVED_STATUS, LAST_CALL_STATUSES},
    {TRUNK_RECEIVED_UNKNOWN_CALLER, 0},
};

void tellInbox(const ReceivedBlock& block) {
    constexpr std::pair<uint16_t, uint32_t> flagPairs[] = {
        {TRUNK_FLAG_EMERGENCY, TRUNK_RECEIVED_EMERGENCY},
        {TRUNK_FLAG_GROUP, TRUNK_RECEIVED_FOR_GROUP},
        {TRUNK_FLAG_ALL, TRUNK_RECEIVED_FOR_ALL},
        {TRUNK_FLAG_INCLUDE, TRUNK_RECEIVED_INCLUDE},
    };
    TrunkReceivedNotice notice{
        .address = trunkAddr_Split(block.address),
        .adds = block.inbox == INBOX_ADDS,
        .isUnheard = block.blockKind == RECEIVED_CALL_BACK || svcMode_IsMode1(),
        .type = blockKinds[block.blockKind].type,
        .addressValue = block.address.value};
    for (const auto& [call, received] : flagPairs) {
        if (block.flags & call) notice.flags |= received;
    }
    if (block.blockKind == RECEIVED_STATUS) notice.data[0] = block.content.data[0];
    if (block.blockKind == RECEIVED_TEXT) {
        notice.dataLength = std::min<uint16_t>(block.content.dataLength, sizeof notice.data);
        memcpy(notice.data, block.content.data, notice.dataLength);
    }
    dialPlan_AddressDigits(notice.address, true, notice.number);
    osMsg_Send(TASK_ID_PERS, notice);
}

PartyRecord callerOf(const CallListRecord& alarm) {
    PartyRecord caller{.number = alarm.address.value};
    const TrunkAddressParts sender = trunkAddr_Split(alarm.address);
    dialPlan_AddressDigits(sender, true, caller.address.text);
    caller.address.count();
    trkName_ForAddressDefault({.address = sender, .digits = caller.address.text}, nullptr,
                              caller.name.text);
    caller.name.count();
    return caller;
}

// It is no call, so nothing would ever give the request lock back.
void showAlarm(const CallListRecord& alarm) {
    constexpr uint32_t CODE_ALARM = 15;
    const uint8_t status = alarm.begins ? DMR_STATUS_ALARM : DMR_STATUS_ALARM_OVER;
    pers_PostRequest1c13Own({.entryKind = TRUNK_CATEGORY_STATUS,
                             .callType = CALL_TYPE_ALARM,
                             .source = STATUS_KIND_ALARM,
                             .flags = callMgr_DisplayFlagsOf(alarm.flags),
                             .incoming = true,
                             .calling = callerOf(alarm),
                             .slot = {.number = status},
                             .channel = CHANNEL_OF_SYSTEM,
                             .bearer = sigRec_GetActiveIndex()});
    pers_PostResultNotice(
        {.result = {JOB_CHANNEL_STATE, alarm.begins ? CODE_ALARM : JOB_CALL_OVER}});
}

// A call keeps the display: a popup says at once whose alarm it is, and the rest waits.
void showBesideCall(const CallListRecord& alarm) {
    self.heldAlarm = alarm;
    self.isHeldCalled = false;
    pers_Post(StatusReceived{.statusKind = STATUS_KIND_ALARM,
                             .status = DMR_STATUS_ALARM,
                             .text = {.name = callerOf(alarm).name},
                             .signalling = CALL_BY_DMR});
}

// No call comes for them, or none yet. Then any key ends horn and lights.
void alertOutside(uint16_t flags) {
    flags |= TRUNK_FLAG_EMERGENCY;
    callKind_Alert(callKind_IncomingAlertBits(false, flags), flags, true);
    if (!callMgr_HasCall()) alertOut_OnCallOver(false);
}

// Where his group talks already, a system gives him that call. Those who join it for his sake mark
// their speech like his.
void noteCallForHelp(const TalkerRecord& talker) {
    if (callMgr_IsEmergencyCall()) return;
    callMgr_MakeEmergencyCall();
    alertOutside(talker.flags);
    const bool isKnown = self.heldAlarm && self.heldAlarm->address.value == talker.address.value;
    if (isKnown) return;
    showBesideCall({true, talker.address, talker.flags});
    self.isHeldCalled = true;
}

void tellDisabled(bool isDisabled) {
    const UnitChange change = isDisabled ? UNIT_BEGINS : UNIT_ENDS;
    sysman_SendUnitNotice(pers_OwnRequester(),
                          {.subject = UNIT_KILLED, .value = change, .secondValue = change});
    callMgr_TermEnable(!isDisabled);
}

}  // namespace

// --- From the signalling

void callMgr_InitIndications() {
    self.lowPowerRow = static_cast<uint16_t>(paramDb_ReadField(radio_lowPowerRow));
    self.pulse = osTimer_CreateFunction([] { osMsg_Call<onPulseEnd>(TASK_ID_PERS); });
}

void callMgr_OnBlock(const ReceivedBlock& block) {
    const ReceivedBlockKind kind = block.blockKind;
    const uint8_t status = block.content.data[0];
    if (kind >= std::size(blockKinds)) sysErr_FatalStop(kind);
    // An MPT1327 site repeats a group's text to all its members, also to the one who wrote it.
    const bool isOwn = block.address.value == trunkAddr_Join(tcfg_GetOwnAddressParts()).value;
    if (kind == RECEIVED_TEXT && (block.flags & TRUNK_FLAG_GROUP) && isOwn) return;
    if (kind == RECEIVED_TEXT) tellText(block);
    if (!svcMode_IsMode2System()) tellInbox(block);
    if (kind == RECEIVED_TEXT || kind == RECEIVED_STATUS) {
        callKind_Alert(callKind_BlockAlertBits(kind, block.flags), block.flags, false);
    }
    if (!(block.flags & TRUNK_FLAG_GROUP)) {
        lastCall_ClearIfFlagged(blockKinds[kind].diversion, trunkAddr_Split(block.address));
    }
    if (kind == RECEIVED_STATUS) {
        callMgr_TermStatusIndication(block.address, status);
        tellStatus(status, block.address, block.group, block.flags, ORIGIN_STATUS);
    }
    if (kind == RECEIVED_CALL_BACK && block.inbox != INBOX_STAYS) {
        tellStatus(status, block.address, block.group, block.flags,
                   block.inbox == INBOX_ADDS ? ORIGIN_CALL_BACK : ORIGIN_CALL_BACK_WITHDRAWN);
    }
}

void callMgr_OnReceivedData(const ShortDataRequest& received) {
    const TrunkDataBlock& block = received.dataBlock;
    if (block.dataType == TRUNK_DATA_LOCATION) {
        const size_t length = std::min<size_t>(block.dataLength, sizeof block.data);
        return dataRpt_OnReceived({block.data, length}, received.calledAddress.address.value);
    }
    if (!radioSvc_IsStunnedOrKilled()) callMgr_TermDataIndication(received);
    alarmRpt_OnDispatcherMessage(received);
}

void callMgr_OnTextRecord(const TalkerRecord& talker) {
    if (callMgr_HasDisplayFlags(TRUNK_CALL_OPTION)) return;
    TrunkTalkerNotice notice{.displayFlags = callMgr_DisplayFlagsOf(talker.flags)};
    const bool somebodyTalks = talker.address.value != 0;
    if (somebodyTalks) notice.address = trunkAddr_Split(talker.address);
    if (somebodyTalks && (talker.flags & TRUNK_FLAG_EMERGENCY)) noteCallForHelp(talker);
    if (somebodyTalks && talker.textLength != 0) {
        callMgr_TermTextData(talker);
        if (talker.textClass != TALKER_TEXT_8_BIT && talker.textClass != TALKER_TEXT_UTF8) return;
        notice.text.set(talker.text);
        notice.textGiven = true;
    } else {
        if (somebodyTalks) dialPlan_AddressDigits(notice.address, true, notice.text.text);
        notice.text.count();
        callMgr_TermTextMessage(talker);
    }
    if (callMgr_HasDisplayFlags(TRUNK_CALL_GROUP) && !dbGet_ListOption()) return;
    pers_Post(notice);
}

void callMgr_OnCallListRecord(const CallListRecord& alarm) {
    const uint8_t status = alarm.begins ? DMR_STATUS_ALARM : DMR_STATUS_ALARM_OVER;
    callMgr_TermStatusIndication(alarm.address, status);
    tellStatus(status, alarm.address, {}, alarm.flags,
               alarm.begins ? ORIGIN_ALARM : ORIGIN_ALARM_OVER);
    if (alarm.begins) alertOutside(alarm.flags);
    if (!pers_IsRequestLockTaken()) return showAlarm(alarm);
    const bool endsHeld = self.heldAlarm && self.heldAlarm->address.value == alarm.address.value;
    if (endsHeld) self.heldAlarm.reset();
    if (alarm.begins) showBesideCall(alarm);
}

void callMgr_OnCallOver() {
    if (!self.heldAlarm || pers_IsRequestLockTaken()) return;
    const CallListRecord alarm = *std::exchange(self.heldAlarm, {});
    if (!self.isHeldCalled || svcMode_IsMode2System()) return showAlarm(alarm);
    tellInbox({.inbox = INBOX_ADDS,
               .flags = alarm.flags,
               .address = alarm.address,
               .blockKind = RECEIVED_MISSED_CALL});
}

void callMgr_OnAddressRecord(const SenderStatus& record) {
    if (record.flag == 0) {
        alarmRpt_CancelPending();
        alarmRpt_SetPending(record.address, REPORT_ON_STATUS, true);
    }
    callMgr_TermStatusIndication(record.address, record.status);
}

void callMgr_OnStunKill(StunWord word) {
    switch (word) {
        case STUN_WORD_STUN:
            radioSvc_SetStunKillState(RADIO_KILLED, STUNNED_BY_TRUNKED_SYSTEM);
            emerg_Go(false);
            alertOut_StopAll();
            // Or its user could talk on until the others hang up.
            if (tcfg_GetCallPhase() != CALL_PHASE_IDLE) callMgr_OpClear();
            return tellDisabled(true);
        case STUN_WORD_REVIVE:
            radioSvc_SetStunKillState(RADIO_ENABLED, STUNNED_BY_TRUNKED_SYSTEM);
            tellDisabled(false);
            return gas_OnRevived();
        case STUN_WORD_KILL:
            return radioSvc_KillMarkAndRestart();
    }
}

void callMgr_OnServiceNotice(InterruptNotice notice) {
    constexpr TalkProgressCode codes[] = {
        TALK_NOT_NOW,         TALK_INTERRUPT_UNKNOWN,     TALK_INTERRUPTS,
        TALK_INTERRUPT_ASKED, TALK_INTERRUPT_GRANTED,     TALK_CHANNEL_FREE,
        TALK_NOT_NOW,         TALK_INTERRUPT_NOT_OFFERED, TALK_INTERRUPT_NOT_ALLOWED,
        TALK_INTERRUPT_FAILED};
    static_assert(std::size(codes) == INTERRUPT_FAILED + 1);
    if (notice == INTERRUPT_BY_OTHER) {
        emerg_OnTransmitterOff();
        return pers_PostRequest1c72(REQUESTER_UI, TransmitNotice{.on = TRANSMIT_OVER});
    }
    if (notice == INTERRUPT_CALL_OVER) return;
    pers_PostFor(REQUESTER_UI, TalkProgress{.code = codes[notice]});
    // The user has kept the key down all the time.
    if (notice == INTERRUPT_CHANNEL_FREE && callMgr_IsBroadcastCall() &&
        tcfg_Read(permissions_keyedCalls) && txKey_AnyGranted()) {
        self.keyedCallNote = true;
    }
}

void callMgr_OnIndication(CallActivity transmitting) {
    txHold_OnHoldChange(transmitting);
    switch (transmitting) {
        case CALL_ACTIVITY_ON:
            setHoldFlag(true);
            emerg_OnTransmitterOn();
            startPulse();
            return callMgr_HoldOutput(TRANSMIT_ON);
        case CALL_ACTIVITY_OFF:
            setHoldFlag(false);
            self.holdOffPending = true;
            emerg_OnTransmitterOff();
            return onPulseEnd();
        case CALL_ACTIVITY_REFUSED:
            emerg_OnTransmitterOff();
            // Or the user would talk on and think that he is heard.
            if (txKey_AnyGranted()) {
                pers_PostFor(REQUESTER_UI, TalkProgress{.code = TALK_NOT_NOW});
            }
            callMgr_TermRadioState();
            txKey_DeselectSource();
            callMgr_HoldOutput(TRANSMIT_ABORTED);
            break;
        case CALL_ACTIVITY_ENDS_SOON:
            callMgr_HoldOutput(TRANSMIT_TIME_NEARLY_OVER);
            break;
        case CALL_ACTIVITY_TOO_LATE:
            return pers_PostFor(REQUESTER_UI, TalkProgress{.code = TALK_CALL_ENDS});
    }
    osTimer_Stop(self.pulse);
    onPulseEnd();
}

void callMgr_OnCallSlotWord(CallActivity receiving) {
    emerg_SetKeepListening(receiving);
    callInd_PostCallState(receiving == CALL_ACTIVITY_ON);
    // Its tone would give away who has called for help in silence.
    if (receiving == CALL_ACTIVITY_OFF && emerg_Wanted() != EMERGENCY_START_SILENT)
        pers_PostRequest1c2a(PowerIndication{});
}

void callMgr_OnSignalHold() {
    if (self.holdFlag) return;  // it is shown already, and mustn't go out before its end
    startPulse();
    callMgr_HoldOutput(TRANSMIT_ON);
    self.holdOffPending = true;
}

void callMgr_OnTransmitter(bool isOn, uint8_t value) {
    showTransmitter(isOn ? TRANSMIT_ON : TRANSMIT_OFF, value);
    setHoldFlag(isOn);
}

void callMgr_OnStunKillRelease(const StunKillRestored& restored) {
    if (restored.state != RADIO_ENABLED) tellDisabled(true);
}

// --- State

bool callMgr_HoldFlag() { return self.holdFlag; }
bool callMgr_KeyedCallNote() { return self.keyedCallNote; }
void callMgr_ClearKeyedCallNote() { self.keyedCallNote = false; }

void callMgr_PostTimerEvent(TrunkTimer timer) {
    osMsg_Send(TASK_ID_PERS, TrunkTimerEvent{.timer = timer});
}
