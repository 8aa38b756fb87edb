#include "trunking/system/huntCallEvents.h"

#include <cstring>

#include "cp/transmit/txEngine.h"
#include "platform/BaseLibrary/textCodec.h"
#include "trunking/system/dtmf.h"
#include "trunking/system/huntRecord.h"

namespace {

constinit struct { const CallMgrPosts* posts; } self{};

template <class Post, class... Arguments>
void post(Post CallMgrPosts::*slot, const Arguments&... arguments) {
    if (self.posts && self.posts->*slot) (self.posts->*slot)(arguments...);
}

// Notes on or off in a mode flag. False: it was so already.
bool isNews(HuntModeFlag flag, bool wasOn, CallActivity activity) {
    if ((activity == CALL_ACTIVITY_ON) == wasOn) return false;
    if (wasOn) {
        hunt_ClearModeFlags(flag);
    } else {
        hunt_SetModeFlags(flag);
    }
    return true;
}

void hunt_OnSystemChangeRequest(uint8_t system) {
    hunt_LoadSystemRecord(system);
    hunt_LoadPersistRecord();
    hunt_PresetTraceFlags(hunt_GetSystemOptionMask());
    dtmf_SetupForSystem();
    hunt_EndSendsGroupsOverride();
}

void onTraceEnable(bool off, uint16_t longest) {
    if (off) {
        hunt_ClearModeFlags(HUNT_MODE_TERMINAL_READY);
    } else {
        hunt_SetModeFlags(HUNT_MODE_TERMINAL_READY);
        hunt_SetTraceMaxLength(longest);
    }
}

}  // namespace

void hunt_SetCallMgrPosts(const CallMgrPosts* posts) { self.posts = posts; }

// --- Upwards

void hunt_SendCallMgrEvent(TrunkEvent event) { post(&CallMgrPosts::event, event); }

void hunt_SendCallMgrRecord(const IncomingCallRecord& call) {
    post(&CallMgrPosts::incomingCall, call);
}

void hunt_SendCallMgrBlock(InboxChange inbox, ReceivedBlockKind kind,
                           const ReceivedContent& content, uint16_t flags, TrunkAddress address,
                           TrunkAddress group) {
    post(&CallMgrPosts::block, ReceivedBlock{inbox, flags, address, kind, content, group});
}

void hunt_SendCallMgrText(std::string_view text, TrunkAddress talker, uint16_t flags,
                          TalkerTextClass textClass) {
    TalkerRecord record{.address = talker, .flags = flags, .textClass = textClass};
    if (!text.empty()) {
        record.textLength =
            baseLib_CopyPadUtf8(record.text, text.data(), text.size(), sizeof record.text - 1);
    }
    if (record.textLength < text.size()) sysErr_Record(130, record.textLength, text.size());
    post(&CallMgrPosts::text, record);
}

void hunt_SendCallMgrIndicationA(TrunkAddress address, TermClearReason reason) {
    callMgr_TermPostProgressA({address, reason});
}
void hunt_SendCallMgrIndicationB(TermReceiveProgress kind, TrunkAddress address) {
    callMgr_TermPostProgressB({address, kind});
}
void hunt_SendCallMgrIndicationC(TermRequestClass cause, TermResult kind, TrunkAddress source,
                                 TrunkAddress address) {
    callMgr_TermPostCallEvent({cause, kind, source, address});
}
void hunt_SendCallMgrIndicationD(TrunkAddress address, uint8_t flags, bool hold) {
    callMgr_TermPostAddressNote(address, flags, hold);
}
void hunt_SendCallMgrIndicationE(TrunkAddress address, uint32_t flag, uint8_t status) {
    post(&CallMgrPosts::addressRecord, SenderStatus{address, flag, status});
}
void hunt_SendCallMgrIndicationF(bool alarmBegins, TrunkAddress address, uint16_t flags) {
    post(&CallMgrPosts::callListRecord, CallListRecord{alarmBegins, address, flags});
}

void hunt_SendCallMgrBlocks(const TrunkAddressBlock& sender, uint16_t flags,
                            const TrunkDataBlock& data, uint32_t word) {
    post(&CallMgrPosts::receivedData,
         ShortDataRequest{
             .calledAddress = sender, .callFlags = flags, .dataBlock = data, .senderValue = word});
}
void hunt_SendCallMgrBlocksKind7(const TrunkAddressBlock& sender, const TrunkDataBlock& data) {
    post(&CallMgrPosts::networkReply, sender, data);
}
void hunt_SendCallMgrListEntry(uint16_t cause, const TrunkAddressBlock& target, bool isGroup) {
    post(&CallMgrPosts::redirect, RedirectRecord{cause, target, isGroup});
}
void hunt_SendCallMgrTiming(uint8_t pressSteps, uint8_t releaseSteps, bool longPress) {
    post(&CallMgrPosts::keyTiming, KeyTiming{pressSteps, releaseSteps, longPress});
}
void hunt_SendRegistrationResult(uint8_t value, bool ok) {
    if (ok) post(&CallMgrPosts::gasRegistration, value);
}

void hunt_SendCallMgrWordA(StunWord word) { post(&CallMgrPosts::stunKill, word); }
void hunt_SendCallMgrWordB(InterruptNotice notice) { post(&CallMgrPosts::serviceNotice, notice); }
void hunt_SendCallMgrQuery(const CallTimeLimits& limits) {
    post(&CallMgrPosts::timeLimits, limits);
}
void hunt_SendCallMgrRecord28(const SiteNotice& notice) { post(&CallMgrPosts::siteNotice, notice); }
void hunt_SendGroupServiceRecord(const GasResultRecord& result) {
    post(&CallMgrPosts::gasResult, result);
}
void hunt_SendGroupServiceBlock(const GasTableRecord& table) {
    post(&CallMgrPosts::gasTable, table);
}
void hunt_SendCallServiceRecord(const GasChannelRecord& channel) {
    post(&CallMgrPosts::gasChannel, channel);
}
void hunt_SendGroupServiceReset() { post(&CallMgrPosts::gasReset); }
void hunt_SendChannelStatus(const ChannelStatusRecord& status) {
    post(&CallMgrPosts::channelStatus, status);
}
void hunt_SendStatusIndication(const StatusIndication& indication) {
    post(&CallMgrPosts::statusIndication, indication);
}
void hunt_SendPosition(TrunkAddress sender, const PositionBlock& position) {
    post(&CallMgrPosts::position, sender, position);
}
void hunt_SendOwnDataCall(uint16_t callFlags) { post(&CallMgrPosts::ownDataCall, callFlags); }
void hunt_SendSignalHold() { post(&CallMgrPosts::signalHold); }
void hunt_SendSignalledAddress(TrunkAddress address) {
    post(&CallMgrPosts::signalledAddress, address);
}
void hunt_SendKeyNotice() { post(&CallMgrPosts::keyNotice); }
void hunt_PostTerminalRefusal() { post(&CallMgrPosts::terminalBusy); }

void hunt_SendCallActivity(CallActivity transmitting) {
    if (transmitting <= CALL_ACTIVITY_OFF) {
        if (!isNews(HUNT_MODE_KEY_PRESSED, hunt_IsCallActive(), transmitting)) return;
        cp_PostPath2AuxByte(transmitting == CALL_ACTIVITY_ON);
    }
    post(&CallMgrPosts::transmitState, transmitting);
}

void hunt_SendCallActivityB(CallActivity receiving) {
    if (receiving <= CALL_ACTIVITY_OFF &&
        isNews(HUNT_MODE_RECEIVING, hunt_IsCallActiveB(), receiving)) {
        post(&CallMgrPosts::receiveState, receiving);
    }
}

void hunt_SendChannelIsFree(bool isFree) { post(&CallMgrPosts::channelIsFree, isFree); }
void hunt_SendOthersCall() { post(&CallMgrPosts::othersCall); }

// --- Downwards

void hunt_RequestSystemChange(uint8_t system) {
    osMsg_Call<hunt_OnSystemChangeRequest>(TASK_ID_CP, system);
}
void hunt_RequestTraceFlags(uint16_t flags) { osMsg_Call<hunt_SetTraceFlags>(TASK_ID_CP, flags); }
void hunt_RequestTraceEnable(bool off, uint16_t longest) {
    osMsg_Call<onTraceEnable>(TASK_ID_CP, off, longest);
}
void hunt_RequestAddressList(HuntAddressList list) {
    osMsg_Call<hunt_SetAddressList>(TASK_ID_CP, list);
}
void hunt_RequestSelectionFreeCount(uint8_t count) {
    osMsg_Call<hunt_SetSelectionFreeCount>(TASK_ID_CP, count);
}
void hunt_RequestStatusSubState(uint8_t state) {
    osMsg_Call<hunt_SetStatusSubState>(TASK_ID_CP, state);
}
