#include "cp/channel/channelParams.h"

#include <algorithm>

#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/transmit/txSwitch.h"
#include "rf/synth/bands.h"
#include "rf/synth/rfPath.h"
#include "rf/transmitter/txKeying.h"
#include "settings/radio.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t POWER_OF_CHANNEL = 7;  // among the user's choices
constexpr uint32_t FILTER_ANALOG = 0, FILTER_OF_TESTS = 5;

constinit struct {
    ContextKind contextKind = CONTEXT_NONE;
    RxProfileParams rx{.filter = RX_FILTER_KEEP};
    TxKey tx;
    uint32_t powerRow;
    uint32_t busyLockout;
    VetoHook veto;
    void (*cancelVeto)();

    RxProfile* rxProfile;
    TxConfigObject* txObject;
    void (*configured)();

    uint32_t limit = 2;
    bool limited;
    bool held;
    uint32_t heldRow;
    bool raised;  // for an emergency, until the next transmission
    void (*limitChanged)();
} self{};

void postPowerRow(uint32_t row) { rf_PostTxObjectPowerRow(self.txObject, nullptr, row); }
void txPower_Apply() {
    self.raised = false;
    self.tx.powerRow = txPower_Limited(self.powerRow);
    postPowerRow(self.tx.powerRow);
    if (self.limitChanged) self.limitChanged();
}
void tellLimited(bool limited) { osMsg_SendEvent(TASK_ID_PERS, CP_TX_POWER_LIMITED, limited); }

void limitPower() {
    self.limit = paramDb_ReadField(radio_lowPowerRow);
    self.limited = true;
    txPower_Apply();
}
void endLimit() {
    self.limited = false;
    txPower_Apply();
}

void onPowerChoice(const TxPowerChoice& choice) {
    if (choice.chosen) {
        txPower_Hold(choice.level);
    } else {
        self.held = false;
    }
    if (choice.level == POWER_OF_CHANNEL) {
        self.limited = false;
        tellLimited(true);
    }
    txPower_Apply();
}

void tellConfigured() { self.configured(); }

constexpr MsgRow messages[] = {
    on<TxPowerChoice::ID, onPowerChoice>,
};

void receiveAgain() {
    rx_SetCurrentFilter(FILTER_ANALOG);
    cp_RequestReceiveMode();
}

}  // namespace

void ctxParam_Init() {
    ctxParam_Clear();
    if (!self.rxProfile) self.rxProfile = rx_AllocProfile(self.rx);
    if (!self.txObject) self.txObject = rf_AllocTxObject(self.tx);
    if (!self.rxProfile || !self.txObject) sysErr_Record(294);
}

void ctxParam_Take(const ContextRecord& record) {
    self.contextKind = record.contextKind;
    self.rx = {.frequency = record.rxFrequency,
               .channelType = record.channelType,
               .filter = RX_FILTER_KEEP,
               .onRaster = record.onRaster,
               .switchOne = record.switchOne};
    const ContextTx tx = record.tx.valid ? record.tx : ContextTx{};
    if (tx.valid) txTimeout_Configure(tx.timeLimit);
    self.powerRow = tx.powerRow;
    self.busyLockout = tx.busyLockout;
    self.veto = tx.veto;
    self.cancelVeto = tx.cancelVeto;
    self.tx = {.frequency = tx.frequency,
               .bandwidthClass = record.channelType,
               .powerRow = txPower_Limited(tx.powerRow)};
    self.raised = false;
}

void ctxParam_Clear() { ctxParam_Take({.contextKind = CONTEXT_NONE}); }

void ctxParam_Configure(TxPathMode path, void (*configured)()) {
    self.configured = configured;
    rf_PostPathConfig({.profile = self.rxProfile,
                       .params = self.rx,
                       .object = self.txObject,
                       .key = self.tx,
                       .mode = path,
                       .done = [](RfPathResult) { osMsg_Call<tellConfigured>(TASK_ID_CP); }});
}

uint32_t ctxParam_RxFrequency() { return self.rx.frequency; }
uint32_t ctxParam_TxFrequency() { return self.tx.frequency; }
bool ctxParam_HasTxFrequency() { return self.tx.frequency != 0; }
bool ctxParam_TxPossible() {
    return self.txObject && rf_FindSegmentContaining(self.tx.frequency) != NO_SEGMENT;
}
uint32_t ctxParam_ChannelType() { return self.rx.channelType; }
ContextKind ctxParam_ContextKind() { return self.contextKind; }
uint32_t ctxParam_PowerLevel() { return self.powerRow; }
uint32_t ctxParam_ChannelValue() { return self.busyLockout; }
VetoHook ctxParam_VetoHook() { return self.veto; }
void (*ctxParam_VetoCancel())() { return self.cancelVeto; }
RxProfile* ctxParam_RxObject() { return self.rxProfile; }
TxConfigObject* ctxParam_TxObject() { return self.txObject; }

void ctxParam_SetRxFrequency(uint32_t frequency) {
    self.rx.frequency = frequency;
    rx_UpdateProfile(self.rxProfile, nullptr, self.rx);
}
void ctxParam_SetTxFrequency(uint32_t frequency) {
    self.tx.frequency = frequency;
    rf_PostTxObjectConfigure(self.txObject, nullptr, self.tx);
}
void ctxParam_SetChannelType(uint32_t channelType, uint32_t frequency) {
    self.rx.channelType = channelType;
    self.tx.bandwidthClass = channelType;
    rx_SetCurrentProfileType(channelType, frequency);
    rf_SetTxBandwidthClass(channelType);
    rx_SendTxDeviation(channelType);
}
bool ctxParam_SetFlagA(bool on) {
    const bool accepted = on ? rx_SetCurrentFlagA() : rx_ClearCurrentFlagA();
    if (accepted) self.rx.onRaster = on;
    return accepted;
}
bool ctxParam_SetFlagB(bool on) {
    const bool accepted = on ? rx_SetCurrentFlagB() : rx_ClearCurrentFlagB();
    if (accepted) self.rx.switchOne = on;
    return accepted;
}
bool ctxParam_SetPowerLevel(uint32_t row) {
    if (row >= POWER_ROWS) return false;
    self.powerRow = row;
    txPower_Apply();
    return true;
}

void ctxParam_DirectConfigOn() {
    if (self.contextKind == CONTEXT_DMR) return;
    rf_PostPathRequest({.mode = TX_PATH_DSP, .object = self.txObject, .profile = self.rxProfile});
    rx_SetCurrentFilter(FILTER_OF_TESTS);
}
void ctxParam_DirectConfigOff() {
    if (self.contextKind == CONTEXT_DMR || rf_GetTxPathMode() == TX_PATH_NORMAL) return;
    rf_PostPathRequest({.mode = TX_PATH_NORMAL,
                        .done = [](RfPathResult) { osMsg_Call<receiveAgain>(TASK_ID_CP); }});
}

void txPower_LimitOn() { osMsg_Call<limitPower>(TASK_ID_CP); }
void txPower_LimitOff() { osMsg_Call<endLimit>(TASK_ID_CP); }

void txPower_Hold(uint32_t row) {
    self.limited = false;
    tellLimited(true);
    self.held = true;
    self.heldRow = row;
}
void txPower_ClearHold() { self.held = false; }

uint32_t txPower_Limited(uint32_t row) {
    if (self.limited) row = std::min(self.limit, row);
    return self.held ? std::min(self.heldRow, row) : row;
}
void txPower_Watch(void (*limitChanged)()) { self.limitChanged = limitChanged; }

void txPower_OnKeyUp(uint32_t leastRow) {
    if (leastRow == 0) {
        if (self.raised) txPower_Apply();
        return;
    }
    self.raised = true;
    if (self.limited) {
        self.limited = false;
        tellLimited(false);
    }
    postPowerRow(std::max(self.powerRow, leastRow));
}

bool channelParams_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}
