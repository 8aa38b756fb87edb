#include "dmr/control/dmrTrunk.h"

#include "dmr/calls/dmrCall.h"
#include "dmr/calls/dmrCallOps.h"
#include "dmr/calls/dmrIdleData.h"
#include "dmr/control/dmrAuth.h"
#include "dmr/control/dmrBcast.h"
#include "dmr/control/dmrBearer.h"
#include "dmr/control/dmrHunt.h"
#include "dmr/control/dmrProcedures.h"
#include "dmr/control/dmrRandomAccess.h"
#include "dmr/control/dmrReg.h"
#include "dmr/control/dmrStun.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/conventional/dmrPrivacy.h"
#include "dmr/data/dmrData.h"
#include "dmr/data/dmrIp.h"
#include "dmr/data/dmrPktRx.h"
#include "dmr/data/dmrPos.h"
#include "dmr/formats/dmrCallMsg.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint16_t OF_THE_SYSTEM = 0xFFFF;  // in place of a conventional channel

constexpr uint32_t OPTION_FIXED_POSITION = 1 << 5;
constexpr uint32_t OPTION_PROTOCOL_LEVEL_1 = 1 << 15;  // of a site that names version 0

// --- What the call manager gets

// The reports of MPT1327 in short data have no counterpart here.
TrunkDataClass dmrProto_OptA(std::span<const uint8_t>, uint32_t, bool) { return TRUNK_CLASS_OTHER; }
TrunkDataClass dmrProto_OptB(const TrunkDataBlock&) { return TRUNK_CLASS_OTHER; }
template <class Result, class... Arguments>
Result neverAsked(Arguments...) {
    sysErr_FatalStop();
}

void dmrProto_PositionHook(const RadioSnapshot& snapshot) {
    dmrPos_PostMeasurement(dmrPos_MeasurementOf(snapshot));
}

constexpr SignallingQueryOps queryOps{
    .classifyPayload = dmrProto_OptA,
    .classifyBlock = dmrProto_OptB,
    .blockSender = neverAsked,
    .payloadSender = neverAsked,
    .buildReport = neverAsked,
    .buildMessage = neverAsked,
    .publishStatus = dmrProto_PositionHook,
};

// The standard's list is shorter than the maker's.
uint8_t dmrTrunk_GetServiceMask() { return hunt_GroupsForm() != 0 ? 7 : 15; }

constexpr SignallingGasOps gasOps{
    .decode = dmrCallMsg_Decode,
    .encode = dmrCallMsg_Encode,
    .list = dmrPos_PostBlock208,
    .capacity = dmrTrunk_GetServiceMask,
    .gasAllowed = true,
};

void dmrTrunk_StopEntry(SignallingStop reason);

CallMgrStartRecord startRecord() {
    CallMgrStartRecord record{
        .flags = 0x05FF | SIGNALLING_HAS_CALL_DATA,
        .statusCallBack = hunt_ReservedAreOrdinary(),
        .dialServiceB1 = hunt_DtmfOn(),
        .dialServiceB2 = hunt_DtmfWhileDialling(),
        .optionCalls = !hunt_BarsDataCalls(),
        .rawDataLimit = 368,
        .dataLimit = 368,
        .dataCoding = LIMIT_IN_BITS,
        .maxStatus = 127,
        .reservedStatusA = dmrTrunkCfg_StatusA(),
        .reservedStatusB = dmrTrunkCfg_StatusB(),
        .diversionOptions = DIVERT_KINDS,
        .missingServices = MISSING_SERVICE_2,
        .rangeFlag = hunt_AStatusAsksWhoSent(),
        .rangeLow = hunt_LowestRangeStatus(),
        .rangeHigh = hunt_HighestRangeStatus(),
        .opsA = &dmrCall_ops,
        .opsB = &queryOps,
        .opsC = &gasOps,
        .notifier = dmrTrunk_StopEntry,
    };
    callMgr_SetOptionWord(&record, hunt_GetSystemOptionMask());
    return record;
}

// --- Start

void resetControlChannel() {
    dmrHunt_Reset();
    dmrCtl_Reset();
    dmrRa_ResetAll();
    dmrSig_Reset();
    dmrStun_Reset();
    dmrBcast_CancelMassRegistration();
}

void dmrTrunk_Start(const SignallingStartParams& params) {
    const bool isFirst = params.startKind == SIGNALLING_FIRST_START;
    const uint32_t options = hunt_GetSystemOptionMask();
    dmrPos_TrunkStartReset((options & OPTION_FIXED_POSITION) != 0,
                           (options & OPTION_PROTOCOL_LEVEL_1) != 0);
    dmrProc_Start();
    dmrMsg_SetAddressFilter(dmrMsg_FilterTrunked);
    resetControlChannel();
    dmrPkt_ForgetLastHeader();
    dmrReg_Open();
    if (isFirst || hunt_RegistersAtStart()) hunt_ResetPersistProtocol();
    hunt_ResetController(isFirst);
    dmrCtl_StartStatusTimer();
    if (!dmrAuth_SelfTest()) sysErr_FatalStop();
    dmrPos_SetActive(false, OF_THE_SYSTEM);
    hunt_Start();
}

void dmrTrunk_StartHandler(const SignallingStartParams& params) {
    if (params.signalling == TRUNK_SIGNALLING_MPT) {
        dmrTrunkCfg_Unload();  // nothing stops this side while MPT1327 runs
        dmrTrunkCfg_Load(params.systemIndex);
        dmrProc_Start();
        return dmrData_PostPair(true, OF_THE_SYSTEM);
    }
    hunt_SetSignallingOwner(SIGNALLING_OWNER_DMR);
    hunt_SetTrunkMode(TRUNK_MODE_DMR);
    if (hunt_IsHuntingActive()) {  // an outside bearer has had the calls
        hunt_OnRegRequired();
    } else {
        dmrTrunkCfg_Unload();
        dmrTrunkCfg_Load(params.systemIndex);
        dmrTrunk_Start(params);
    }
    dmrCall_Start(params);
    dmrIdle_SetUdtFilter(dmrHunt_OnLocationRequest);
    dmrData_ResetConnSlot();
    dmrData_InitConnManager(
        {dmrCall_ops.terminalData, dmrCall_ops.callWithOption, dmrCall_ops.clear});
    dmrBearer_Register();
    if (dmrHunt_HasToldAddress()) dmrBearer_SetWanted(true);  // nobody tells it a second time
    dmrData_PostPair(false, OF_THE_SYSTEM);
    callMgr_PostStartRecord(startRecord());
}

// --- Stop: the calls, then hunting, which may deregister, then the MAC

constinit struct { SignallingStop reason; } self{};

void dmrTrunk_FinishStop() {
    hunt_SetSignallingOwner(SIGNALLING_OWNER_NONE);
    callMgr_PostStopConfirm();
}

void onMacClosed() {
    dmrTrunkCfg_Unload();
    dmrTrunk_FinishStop();
}

void dmrTrunk_Stop() {
    dmrPos_Deactivate();
    dmrReg_Close();
    resetControlChannel();
    dmrProc_Stop();
    if (dmrHunt_MacIsOpen()) return dmrHunt_CloseMac(onMacClosed);
    onMacClosed();
}

void onCallsStopped() {
    if (self.reason == SIGNALLING_STOP_FOR_BEARER) {
        hunt_RequestStop();
        return dmrTrunk_FinishStop();
    }
    // Hunting may call back from inside a procedure, whose modules are about to be reset.
    hunt_Stop([] { osMsg_Call<dmrTrunk_Stop>(TASK_ID_CP); },
              self.reason == SIGNALLING_STOP_FOR_AIR);
}

void dmrTrunk_Shutdown(SignallingStop reason) {
    self.reason = reason;
    dmrBearer_Release();
    dmrCall_Stop(reason, onCallsStopped);
}

void dmrTrunk_StopEntry(SignallingStop reason) {
    dmrProc_Submit<dmrTrunk_Shutdown>(DMR_PROC_SHUTDOWN, 0, reason);
}

}  // namespace

void dmrTrunk_Init() { trunk_OfferOps(&dmrProtocolOps); }

void dmrTrunk_PostStart(const SignallingStartParams& params) {
    osMsg_Call<dmrTrunk_StartHandler>(TASK_ID_CP, params);
}
