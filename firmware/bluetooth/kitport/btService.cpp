#include "bluetooth/kitport/btService.h"

#include <utility>

#include "bluetooth/kitport/btAccess.h"
#include "bluetooth/kitport/btController.h"
#include "bluetooth/kitport/btHeadset.h"
#include "bluetooth/kitport/kitKernel.h"
#include "hal/board/boardPorts.h"
#include "hal/power/battery.h"
#include "hal/power/supply.h"
#include "platform/BaseLibrary/boundedList.h"

namespace {

constexpr uint32_t POWER_LINE = 1;

enum ControllerState : uint32_t { BT_CTRL_DOWN, BT_CTRL_STARTING, BT_CTRL_UP, BT_CTRL_STOPPING };
enum StartStep : uint32_t { STEP_CLAIM, STEP_POWER, STEP_LOAD, STEP_HOOKS };

constinit struct {
    ControllerState controller;
    size_t users;
    BoundedList<BtRequest*, 2> starts;
    BtRequest* stop;
    IdleCell step;
    bool stackInUse;
    BtRequest* deactivation;
} self{};

// --- The controller

// Each step lets the rest of the radio finish its work first.
void stepper_Continue(StartStep step) {
    idleCell_Set(&self.step, step);
    idleCell_Post(&self.step);
}

void endStart(bool up, bool portInUse = false) {
    self.controller = up ? BT_CTRL_UP : BT_CTRL_DOWN;
    self.users = up ? self.starts.size() : 0;
    for (BtRequest* request : self.starts)
        bt_CompleteRequest(request, {.ok = up, .portInUse = portInUse});
    self.starts = {};
}

void onPortAnswer(bool granted) {
    if (!granted) return endStart(false, true);
    stepper_Continue(STEP_POWER);
}

void onStartGivenUp() {
    btPower_LineAOff(POWER_LINE);
    endStart(false);
}

void runStep(IdleCell* cell) {
    switch (static_cast<StartStep>(cell->value)) {
        case STEP_CLAIM:
            supply_RequestBluetooth();
            return bt_UartClaim(onPortAnswer);
        case STEP_POWER:
            btPower_Sequence();
            return stepper_Continue(STEP_LOAD);
        case STEP_LOAD:
            if (!bt_DetectControllerModel() || !bt_ControllerLoadFirmware()) {
                return bt_UartRelease(onStartGivenUp);
            }
            return stepper_Continue(STEP_HOOKS);
        case STEP_HOOKS:
            bt_PortInstallTransportHooks();
            bt_PersistInit();
            return endStart(true);
    }
    sysErr_FatalStop(cell->value);
}

void beginStart() {
    self.controller = BT_CTRL_STARTING;
    idleCell_Init(&self.step, runStep);
    stepper_Continue(STEP_CLAIM);
}

void startController(BtRequest* request) {
    if (self.controller == BT_CTRL_UP) {
        self.users++;
        return bt_CompleteRequest(request, {.ok = true});
    }
    if (!self.starts.add(request)) sysErr_FatalStop(self.starts.size());
    if (self.controller == BT_CTRL_DOWN) beginStart();
}

void onStopped() {
    btPower_LineAOff(POWER_LINE);
    self.controller = BT_CTRL_DOWN;
    bt_CompleteRequest(self.stop, {.ok = true});
    if (!self.starts.empty()) beginStart();
}

void stopController(BtRequest* request) {
    if (self.controller != BT_CTRL_UP) sysErr_FatalStop(self.controller, self.users);
    if (--self.users != 0) return bt_CompleteRequest(request, {.ok = true});
    self.controller = BT_CTRL_STOPPING;
    self.stop = request;
    bt_UartRelease(onStopped);
}

// --- The stack

int asi_Initialize(const BtOperation& operation) {
    bt_PortInstallRegionHooks();
    KitParameters parameters{3, "", 2, 2, 512, 16000, {1, 1}};
    bt_CopyDeviceName(parameters.localName, operation.request->name);
    const int result = bt_PortStartStack(parameters, bt_AppCallback, bt_ExceptionCallback,
                                         bt_ControllerVendorInit, &operation.record->handle);
    if (result != KIT_BEGUN) sysErr_FatalStop(static_cast<uintptr_t>(result));
    return result;
}

void bt_OnStackReady(const BtOperation& operation, KitStatus, uint32_t) {
    bt_HspAgOpen();
    bt_CompleteRequest(operation.request, {.ok = true});
}

void activateStack(BtRequest* request) {
    if (self.controller != BT_CTRL_UP) sysErr_FatalStop(self.controller);
    if (std::exchange(self.stackInUse, true)) return bt_CompleteRequest(request, {});
    bt_GapRecord()->onNews = bt_GapEventHandler;
    bt_RunOperation(bt_GapRecord(), {KIT_READY, asi_Initialize, bt_OnStackReady, request});
}

void bt_FinishDeactivate(const BtOperation& operation, KitStatus, uint32_t) {
    if (bt_AnyAccessServiceOpen()) sysErr_FatalStop();
    if (kitCloseApplication(operation.record->handle) != KIT_DONE) sysErr_FatalStop();
    bt_UartEndRead();
    self.stackInUse = false;
    bt_CompleteRequest(std::exchange(self.deactivation, nullptr), {.ok = true});
}

void endKit() {
    const auto call = [](const BtOperation&) { return kitEndScheduler(); };
    bt_RunOperation(bt_GapRecord(), {KIT_ENDED, call, bt_FinishDeactivate});
}

// Links that are still being taken down need the kit.
void deactivateStack(BtRequest* request) {
    if (!self.stackInUse || self.deactivation != nullptr) sysErr_FatalStop(self.stackInUse);
    self.deactivation = request;
    asiHspAg_Finalize();
    bt_WhenServiceQueueEmpty(endKit);
}

}  // namespace

void bt_TaskStart() { bt_ServiceQueueReset(); }

void bt_StartController(BtCallback callback) { bt_PostRequest(startController, {callback}); }
void bt_StopController(BtCallback callback) { bt_PostRequest(stopController, {callback}); }
void bt_ActivateStack(BtCallback callback, const char* localName) {
    bt_PostRequest(activateStack, {.callback = callback, .name = localName});
}
void bt_DeactivateStack(BtCallback callback) { bt_PostRequest(deactivateStack, {callback}); }
bool bt_StackIsInUse() { return self.stackInUse; }
