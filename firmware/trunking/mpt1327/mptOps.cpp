#include "trunking/mpt1327/mptOps.h"

#include "trunking/codewords/mptParams.h"
#include "trunking/codewords/mptShortData.h"
#include "trunking/hunting/huntBackground.h"
#include "trunking/mpt1327/mptBroadcasts.h"
#include "trunking/mpt1327/mptControl.h"
#include "trunking/mpt1327/mptIdentity.h"
#include "trunking/mpt1327/mptIdle.h"
#include "trunking/mpt1327/mptIncoming.h"
#include "trunking/mpt1327/mptMessaging.h"
#include "trunking/mpt1327/mptOutgoing.h"
#include "trunking/mpt1327/mptPayloads.h"
#include "trunking/mpt1327/mptRegistration.h"
#include "trunking/mpt1327/mptTask.h"
#include "trunking/mpt1327/mptTraffic.h"
#include "trunking/system/dtmf.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

// --- For the call manager

template <class Message>
void send(const decltype(Message::request)& request) {
    osMsg_Send(TASK_ID_MPT, Message{.request = request});
}
template <MptMessage Id>
void sendByte(uint8_t value) {
    osMsg_SendEvent(TASK_ID_MPT, Id, value);
}

void requestDataCall(const CallSetupRequest& call) {
    send<MptCallRequest>(
        {{.calledAddress = call.calledAddress, .callFlags = call.callFlags}, true});
}

void requestShortData(const ShortDataRequest& request) {
    if (mpt_IsDataFormat(request.dataBlock.dataType)) return send<MptDataRequest>(request);
    hunt_SendCallMgrIndicationA(hunt_GetOwnTrunkAddress(), TERM_CLEAR_CODING);
}

void refusePoll(const AddressedDataRequest&) {
    hunt_SendCallMgrEvent(TRUNK_EVENT_FAILED);
    hunt_SendCallMgrIndicationA(hunt_GetOwnTrunkAddress(), TERM_CLEAR_BY_RADIO);
}

void requestStatus(const StatusRequest& request) {
    if (request.statusNumber <= mpt_GetStatusLast()) send<MptStatusRequest>(request);
}

void requestGroupList(const ValueDataRequest& list) {
    requestShortData({.calledAddress = list.calledAddress, .dataBlock = list.dataBlock});
}

void pressDtmfKey(uint8_t character) {
    osMsg_Send(TASK_ID_MPT, DtmfKeyDown{.key = static_cast<char>(character),
                                        .mayBegin = mpt_DtmfCheck,
                                        .burstEnded = mpt_DtmfDone});
}

// --- For hunting

// What is still on its way when MPT1327 stops is dropped.
template <auto Function, class... Arguments>
void runUnlessStopped(Arguments... arguments) {
    if (!mpt_IsStopped()) Function(arguments...);
}
template <auto Function, class... Arguments>
void post(Arguments... arguments) {
    osMsg_Call<runUnlessStopped<Function, Arguments...>>(TASK_ID_MPT, arguments...);
}

// By way of the CP task, which keeps the list of groups: the new one is there before.
void postGroupChosen(TrunkAddress group) {
    osMsg_Call<post<mpt_OnGroupChosen, TrunkAddress>>(TASK_ID_CP, group);
}

template <MptCheckDepth Depth>
void postCheck(HuntTry channel) {
    post<mpt_StartChannelCheck>(channel, Depth);
}

ChannelInfo getChannelInfo(uint16_t identity) {
    const SchedulerLock lock;
    return mpt_IsStopped() ? ChannelInfo{.code = CHANNEL_INFO_REFUSED}
                           : mpt_EvaluateSystem(identity);
}

void leaveControl() {
    post<mpt_SetBackgroundPending>(false);
    hunt_SuspendBackgroundHunt();  // at once: the next hunt walks with the same cursor
}

void mpt_OnChannelLeft() {
    mpt_SetChannelConfirmed(false);
    mpt_AskAnew();
}

void mpt_OnChannelReached() {
    mpt_SetChannelConfirmed(true);
    mpt_EndIncomingElsewhere();
}

void resumeService() {
    if (!hunt_SearchesInBackground()) return;
    post<mpt_SetBackgroundPending>(true);
    hunt_ResumeBackgroundHunt();
}

void tuneChannel(uint16_t key, uint32_t, uint32_t, ChannelResultFn result) {
    if (!result) sysErr_Record(124);
    post<mpt_TuneForHunting>(key, result);
}

void requestRegistration(RegistrationKind registrationKind, uint16_t system,
                         RegistrationFn result) {
    if (registrationKind == REGISTRATION_LEAVE) {  // MPT1327 has no such thing
        if (!result) sysErr_Record(194);
        return;
    }
    if (registrationKind != REGISTRATION_RANDOM_ACCESS &&
        registrationKind != REGISTRATION_ON_DEMAND) {
        sysErr_Record(205, registrationKind);
    }
    if (!result) sysErr_Record(206);
    post<mpt_RegistrationRequest>(registrationKind, system, result);
}

bool isChannelBusy(bool flag) {
    if (flag) sysErr_Record(237);
    return false;
}

}  // namespace

constexpr SignallingOps mptServiceOps{
    .call =
        [](const CallSetupRequest& call) {
            send<MptCallRequest>({call, false});
        },
    .callWithOption = requestDataCall,
    .incomingBusy = [](bool isFree) { sendByte<MPT_MSG_SET_OPTION1>(!isFree); },
    .clear = [] { sendByte<MPT_MSG_SET_OPTION1>(0); },
    .terminalData = send<MptPayloadData>,
    .shortData = requestShortData,
    .addressedData = refusePoll,
    .status = requestStatus,
    .storedAddress = send<MptCallBackRequest>,
    .dataWithValue = requestGroupList,
    .serviceRequest = send<MptDiversionRequest>,
    .serviceOptions = sendByte<MPT_MSG_REQUEST_D>,
    .setting = send<MptChannelRequest>,
    .serviceFlag =
        [](bool on, uint8_t bits) {
            send<MptHuntBits>({on, bits});
        },
    .serviceMode = sendByte<MPT_MSG_SET_HUNT_MODE>,
    .indicationFlags = sendByte<MPT_MSG_SET_HUNT_FLAGS>,
    .modeFlag = [](uint32_t flag) { send<MptHuntWords>(flag); },
    .key = [](TrunkKey key) { sendByte<MPT_MSG_SET_OPTION0>(static_cast<uint8_t>(key)); },
    .clearOther = [] { osMsg_SendEvent(TASK_ID_MPT, MPT_MSG_CLEAR_DOWN); },
    .dtmfKeyDown = pressDtmfKey,
    .dtmfKeyUp = [] { osMsg_SendEvent(TASK_ID_MPT, CP_MSG_DTMF_KEY_UP); },
    .groupChosen = postGroupChosen,
};

constexpr TrunkProtocolOps mptProtocolOps{
    .mode = TRUNK_MODE_MPT,
    .tryChannel = postCheck<MPT_CHECK_LOCK>,
    .measureChannel = postCheck<MPT_CHECK_SYSTEM>,
    .probeChannel = postCheck<MPT_CHECK_ERRORS>,
    .getChannelInfo = getChannelInfo,
    .isValidIdentity = [](uint16_t) { return true; },
    .frameTime = mpt_FrameTime,
    .compareIdentity = [](uint16_t a,
                          uint16_t b) { return a == b ? IDENTITY_EQUAL : IDENTITY_DIFFERENT; },
    .getConstant = [] { return uint32_t{1}; },
    .onChannelChange = [] {},
    .onLeaveControl = leaveControl,
    .abortRegistration = post<mpt_StopRegistration>,
    .forgetRefusals = post<mpt_ForgetRefusals>,
    .onResumeService = resumeService,
    .onChannelConfirmed = post<mpt_OnChannelReached>,
    .onLeaveChannel = post<mpt_OnChannelLeft>,
    .tuneChannel = tuneChannel,
    .isTuned = [] { return false; },
    .requestRegistration = requestRegistration,
    .isChannelBusy = isChannelBusy,
    .onServiceStart = [] {},
};

CallMgrStartRecord mpt_StartRecord() {
    constexpr uint16_t SERVICES = 0x07EB;
    CallMgrStartRecord record{
        .flags = static_cast<uint16_t>(
            SERVICES | (mpt_SystemParams().dataCalls ? SIGNALLING_HAS_CALL_DATA : 0)),
        .statusCallBack = hunt_ReservedAreOrdinary(),
        .dialServiceB1 = hunt_DtmfOn(),
        .dialServiceB2 = hunt_DtmfWhileDialling(),
        .optionCalls = true,
        .rawDataLimit = MPT_SHORT_DATA_BITS,
        .dataLimit = MPT_SHORT_DATA_BITS,
        .maxStatus = mpt_GetStatusLast(),
        .reservedStatusA = mpt_GetStatusFirst(),
        .reservedStatusB = mpt_GetStatusLast(),
        .diversionOptions = DIVERT_DIAL_CODES | DIVERT_SPEECH | DIVERT_DATA,
        .rangeFlag = hunt_AStatusAsksWhoSent(),
        .rangeLow = hunt_LowestRangeStatus(),
        .rangeHigh = hunt_HighestRangeStatus(),
        .opsA = &mptServiceOps,
        .opsB = &mptQueryOps,
        .opsC = &mptGasOps,
        .notifier = mpt_PostShutdownRequest,
    };
    callMgr_SetOptionWord(&record, hunt_GetTraceFlags());
    return record;
}
