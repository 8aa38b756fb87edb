#include "ui/engine/uiRequests.h"

#include "pers/interface/bluetoothMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/serviceMessages.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramDb.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiNotices.h"
#include "ui/engine/uiState.h"
#include "ui/entry/partyRequests.h"
#include "ui/screens/screen.h"

namespace {

void askPositions(PositionSubject subject, uint32_t value = 0) {
    pers_Post(PositionRequest{.subject = subject, .value = value});
}

}  // namespace

void uiReq_Control1C15(CallControlOperation operation) {
    pers_Post(CallControl{.operation = operation, .option = uiState_Call().holdsRequestLock});
    uiEvt_StopCurrent();
    if (operation != CALL_CONTROL_END) return;
    uiCall_EndRinging();
    // At a site a call for help goes on, and the end of any other one is told.
    if (uiState_IsTrunked() && uiState_NoticeB()) return;
    uiState_SetUiMode(UI_MODE_IDLE);
    ui_Signal(SIGNAL_REFRESH_HOME);
}
void uiState_ControlOn() { uiReq_Control1C15(CALL_CONTROL_END); }
void uiState_ControlOff() { uiReq_Control1C15(CALL_CONTROL_ANSWER); }

void uiReq_CallAddress(const TrunkAddressParts& address, const TrunkChoice& choice,
                       uint16_t flags) {
    pers_Post(TrunkCallRequest{.flags = flags, .address = address, .choice = choice});
}
void uiReq_StoreCallRecord(const CallRecord& call) { pers_Post(CallRecordStore{.call = call}); }
void uiReq_StoreLastCall(const LastCallRecord& call) { pers_Post(LastCallStore{.call = call}); }

void widget_PostPersCommand(bool cancels) {
    screen_SendIdentityShort(SCREEN_NO_TARGET, 0, cancels ? REQUESTED_CANCEL_TOO : REQUESTED_CANCEL,
                             CALL_REQUEST_ENDS);
}

void uiReq_Reply1C29(ChannelEntry channel, bool isCall, uint8_t place, StoredCallSource source,
                     uint8_t level) {
    pers_Post(StoredSendRequest{.channel = channel,
                                .subject = isCall ? SEND_STORED_CALL : SEND_PRESET,
                                .source = source,
                                .place = place,
                                .level = level});
    screen_ScheduleRefresh();
}
void uiReq_FirstEntry(uint32_t first, uint32_t second, ChannelEntry channel) {
    pers_Post(StatusAnswer{.words = {first, second}, .channel = channel});
}
void uiReq_List13Choice(ChannelEntry channel, uint8_t level) {
    pers_Post(CallLevelRequest{.channel = channel, .level = level});
}
void uiReq_ToneDigit(ChannelEntry channel, bool released, char character, uint32_t mode,
                     bool last) {
    pers_Post(ToneKey{.released = released,
                      .character = static_cast<uint8_t>(character),
                      .mode = mode,
                      .option = last,
                      .channel = channel});
}
void uiReq_Request1c44() {
    PersMessage over{};
    static_cast<TaskMessageBody&>(over) = {sizeof over, PERS_REQUEST_TONES_OVER, MSG_KIND_INLINE};
    over.senderUnit = over.receiverUnit = baseLib_OwnUnitAddress();
    osMsg_Send(TASK_ID_PERS, &over);
}

void uiReq_Request1c7e(uint32_t subject, uint16_t value, uint16_t secondValue) {
    pers_Post(SelectionRequest{.subject = subject, .value = value, .secondValue = secondValue});
}
void uiReq_Send(TrunkSelectRequest request) { pers_Post(request); }
void uiReq_Service(bool trunked, bool otherSystem) {
    pers_Post(SystemChoice{.trunked = trunked, .otherSystem = otherSystem});
}

void uiReq_Function(uint32_t function, bool on, uint8_t parameter) {
    uiNotice_ExpectFunction(function);
    pers_Post(FunctionRequest{
        .function = function, .action = on ? FUNCTION_ON : FUNCTION_OFF, .parameter = parameter});
}

void uiReq_Scanning(bool on) {
    if (uiState_IsTrunked()) return uiReq_Function(FUNCTION_ALL_GROUPS, on);
    uint16_t list = uiState_Scan().list;
    if (on &&
        !(uiState_HasChannel() && dbGet_FindScanListOfEntry(uiState_Channel().entry, &list))) {
        return uiEvt_RejectWithText(TEXT_CANNOT_SCAN);
    }
    uiNotice_ExpectScan();
    pers_Post(ScanRequest{.list = list, .operation = on ? SCAN_REQUEST_START : SCAN_REQUEST_END});
}

void infoPage_Request(DetectorOperation operation, uint16_t value) {
    pers_Post(DetectorRequest{.operation = operation, .value = value});
}
void uiReq_Request1d21(uint32_t function) {
    pers_Post(FunctionKeyRequest{.keyFunction = function});
}
void uiReq_ProgressAnswer(uint32_t timer, bool stops) {
    pers_Post(PausableTimerRequest{.timer = timer, .operation = stops ? PTMR_STOP : PTMR_START});
}
void uiReq_DeviceAction(uint32_t action, uint32_t device, const char* text) {
    BluetoothRequest request{.operation = BtMenuOperation{action}, .device = device};
    if (text) request.text.set(text);
    pers_Post(request);
}

void uiReq_Measure(uint32_t measurement) {
    pers_Post(StatusQuery{.value = Measurement{measurement}});
}
void uiReq_MeasureControl(uint32_t measurement, bool off) {
    pers_Post(MeasureControl{.value = Measurement{measurement}, .off = off});
}
void mmi_ShowEnginePage(uint32_t inventoryItem) {
    pers_Post(InventoryQuery{.item = inventoryItem});
}

void uiReq_PositionUpdates(bool on) { pers_Post(PositionUpdates{.on = on}); }
void uiReq_Code8() { askPositions(POSITION_SELECT_NONE); }
void uiReq_Code14(uint32_t unitId) { askPositions(POSITION_SELECT_HEARD, unitId); }
void uiState_PositionSelect(uint32_t unitId) { askPositions(POSITION_TRACK_NEW, unitId); }
void uiState_PositionRemove(uint32_t unitId) { askPositions(POSITION_UNTRACK, unitId); }
void uiState_PositionReset() { askPositions(POSITION_ENABLE); }
void uiState_PositionEntry() { askPositions(POSITION_SEND_TRACKED); }

void uiReq_Command(uint32_t) { uiEvt_PostEvent6(); }
void uiReq_MeasureMode(uint32_t) { uiEvt_PostEvent6(); }
void mmi_PageEnter() { uiEvt_PostEvent6(); }
