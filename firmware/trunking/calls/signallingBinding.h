// Which signalling the call manager (callMgr_) works through: its start, stop and hand-over, and
// a forwarder for each of its operations. In PERS.
#pragma once
#include "pers/interface/persMessage.h"
#include "trunking/system/signallingOps.h"

enum CallMgrRunState : uint32_t {
    CALL_MGR_IDLE,
    CALL_MGR_STARTING,  // waits for the start record
    CALL_MGR_RUNNING,
    CALL_MGR_STOPPED,       // waits for the signalling to confirm, as the last two do
    CALL_MGR_STOP_PENDING,  // first leaves its groups
    CALL_MGR_HANDOVER,
    CALL_MGR_LEAVING,  // to or from an outside bearer
};

using SignallingStart = void (*)(const SignallingStartParams& params);

void callMgr_StartSignalling(const SignallingStartParams& params, bool send);
// As the radio goes off. To the signalling its user declines the call, and misses nothing.
void callMgr_NoteWhoRings();
void callMgr_LeaveCalls();
void callMgr_RequestStop();
void callMgr_StopService();  // the rest of a stop that was pending
// From the air to the outside bearers, or back; `completion` runs when the other has started.
[[nodiscard]] bool callMgr_HandoverToCallControl(void (*completion)());
// Who starts in place of both signallings of the air; null: those.
void callMgr_SetSignallingStart(SignallingStart start);

// What the outside bearers offer to the call manager.
struct BearerLayer {
    void (*open)(const char* systemName);  // when trunked operation begins
    SignallingStart start;
    uint32_t (*activeBearer)();  // 0: the air; up to 3
    void (*setUsable)(uint32_t bearer, bool usable);
    void (*next)(Requester requester);  // the key that steps through them
    bool (*leaveForHelp)();             // for a site; false: none is in reach
};
void callMgr_SetBearerLayer(const BearerLayer* layer);
const BearerLayer& callMgr_BearerLayer();  // without one, its operations do nothing
uint32_t callCtl_GetActiveBearer();

bool callMgr_IsRunning();
bool callMgr_IsStopPending();
const CallMgrStartRecord& callMgr_GetStartRecord();
bool callMgr_IsOverBearer();  // an outside one, in place of a site
bool callMgr_AnyOption();
bool callMgr_GuardedCallsAvailable();
bool callMgr_ServiceAvailable1();               // speech privacy
bool callMgr_ServiceAvailable2();               // the scrambler
bool callMgr_ServiceAvailable3();               // hands-free keying
bool callMgr_IsReservedStatus(uint8_t number);  // "call me back", or its cancellation
bool callMgr_InOwnRange(uint8_t status);

// --- Table A. False: the signalling has no such operation, or doesn't run.

bool callMgr_OpCall(const CallSetupRequest& request);
bool callMgr_OpCallWithOption(const CallSetupRequest& request);
bool callMgr_OpIncomingBusy(bool isFree);
bool callMgr_OpClear();
bool callMgr_OpTerminalData(const TerminalDataRequest& request);
bool callMgr_OpShortData(const ShortDataRequest& request);
bool callMgr_OpTwoPartyCall(const TwoPartyRequest& request);
bool callMgr_OpAddressedData(const AddressedDataRequest& request);
bool callMgr_OpStatus(const StatusRequest& request);
bool callMgr_OpStoredAddress(const StoredAddressRequest& request);
bool callMgr_OpDataWithValue(const ValueDataRequest& request);
bool callMgr_OpServiceRequest(const ServiceRequest& request);
bool callMgr_OpServiceOptions(uint8_t options);
bool callMgr_OpSetting(const SettingRequest& request);
bool callMgr_OpServiceFlag(bool on, uint8_t bits);
bool callMgr_OpServiceMode(uint8_t mode);
bool callMgr_OpIndicationFlags(uint8_t bits);
bool callMgr_OpModeFlag(uint32_t flag);
bool callMgr_OpKey(TrunkKey key);
bool callMgr_OpClearOther();
bool callMgr_OpDtmfKeyDown(uint8_t character);
bool callMgr_OpDtmfKeyUp();
bool callMgr_OpReportValue(const char* alias);
bool callMgr_OpGasRequest(const GasCallRequest& request);
bool callMgr_OpBlockRequest(const BlockRequest& request);
bool callMgr_OpQuery();
bool callMgr_OpPair(bool first, bool second);
bool callMgr_OpCheckAddress(uint8_t status);  // true: the system keeps this status for itself
bool callMgr_OpNotice(const GroupSetAddresses& groups);
bool callMgr_OpGroupChosen(TrunkAddress group);

bool callMgr_HasOpCallWithOption();
bool callMgr_HasOpShortData();
bool callMgr_HasOpTwoPartyCall();
bool callMgr_HasOpAddressedData();
bool callMgr_HasOpStatus();
bool callMgr_HasOpStoredAddress();
bool callMgr_HasOpDataWithValue();
bool callMgr_HasOpServiceRequest();
bool callMgr_HasOpServiceOptions();
bool callMgr_HasOpSetting();
bool callMgr_HasOpReportValue();
bool callMgr_HasOpGasRequest();
bool callMgr_HasOpCheckAddress();

// --- Table B. Without the operation: TRUNK_CLASS_OTHER, or all zero.

TrunkDataClass callMgr_OpClassifyPayload(std::span<const uint8_t> payload, uint32_t size,
                                         bool withAddress);
TrunkDataClass callMgr_OpClassifyBlock(const TrunkDataBlock& block);
ReportTarget callMgr_OpBlockSender(const TrunkDataBlock& block);
ReportTarget callMgr_OpPayloadSender(std::span<const uint8_t> payload);
TrunkDataBlock callMgr_OpBuildReport(const ReportBlock* report, uint32_t type);
size_t callMgr_OpBuildMessage(const ReportBlock* report, bool alarm, bool withAddress,
                              uint8_t (&message)[TRUNK_POSITION_MESSAGE_SIZE]);
void callMgr_OpPublishStatus(const RadioSnapshot& snapshot);

// --- Table C

[[nodiscard]] bool callMgr_OpGasDecode(const TrunkDataBlock& block, GasRequest* out);
[[nodiscard]] bool callMgr_OpGasEncode(const GasRequest& request, TrunkDataBlock* out);
void callMgr_OpGasList(const TrunkDataBlock& encoded);
uint8_t callMgr_OpGasCapacity();
bool callMgr_GasAllowed();
