#include "trunking/calls/svcMode.h"

#include <utility>

#include "pers/interface/dialMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/lines/functionSwitch.h"
#include "settings/trunkOptions.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

enum InboxSetting : uint8_t { SETTING_QUEUES = 2, SETTING_QUEUES_AND_TELLS, SETTING_NO_INBOX };

constinit struct {
    ServiceMode mode;
    uint8_t flags;
    uint8_t indications;
    bool reenterMode1;      // do not disturb has ended it
    uint32_t modeFlag = 1;  // 0: callers may ask to be called back
} self{};

bool canQueue() {
    const uint8_t setting = tcfg_Read(permissions_serviceMode);
    return setting == SETTING_QUEUES || setting == SETTING_QUEUES_AND_TELLS;
}

bool refuse(bool quiet) {
    if (!quiet) pers_PostAnswer(pers_OwnRequester(), TRUNK_REFUSED);
    return false;
}

void setMode(ServiceMode mode, bool quiet) {
    const bool queues = mode == SERVICE_MODE_QUEUING;
    self.mode = mode;
    callMgr_OpServiceMode(mode);
    osMsg_SendEvent(TASK_ID_PERS, queues ? PERS_SERVICE_MODE_1 : PERS_SERVICE_MODE_OTHER);
    pers_PostIndicationEvent(FUNCTION_CALL_QUEUING, queues ? FUNCTION_IS_ON : FUNCTION_IS_OFF, 0,
                             !quiet);
}

// The user interface counts speech first, and shows the function while any of them is refused.
void changeFlags(bool on, uint8_t bits, bool quiet) {
    callMgr_OpServiceFlag(on, bits);
    self.flags = on ? self.flags | bits : self.flags & ~bits;
    const uint8_t shown = (bits & SERVICE_FLAG_SPEECH ? 1 : 0) | (bits & SERVICE_FLAG_DATA ? 2 : 0);
    pers_PostIndicationEvent(FUNCTION_DO_NOT_DISTURB,
                             self.flags != 0 ? FUNCTION_IS_ON : FUNCTION_IS_OFF, shown, quiet);
}

}  // namespace

void svcMode_Init() {
    self.mode = canQueue() ? SERVICE_MODE_QUEUING : SERVICE_MODE_DIRECT;
    if (svcMode_IsMode2System()) self.mode = SERVICE_MODE_NO_INBOX;
}

bool svcMode_Enter1(bool quiet) {
    if (!canQueue() || (self.indications & SERVICE_CALLS_FULL)) return refuse(quiet);
    setMode(SERVICE_MODE_QUEUING, quiet);
    return true;
}

bool svcMode_Leave1(bool quiet) {
    if (!canQueue()) return refuse(quiet);
    setMode(SERVICE_MODE_DIRECT, quiet);
    self.reenterMode1 = false;
    return true;
}

bool svcMode_TryEnter1(bool quiet) {
    if (!svcMode_Enter1(quiet)) return false;
    if (self.flags != 0) svcFlag_Clear(false, self.flags);
    return true;
}

bool svcMode_Toggle1() {
    return svcMode_IsMode1() ? svcMode_Leave1(false) : svcMode_TryEnter1(false);
}

void svcMode_Request(const InboxRoom& request) {
    if (request.hasRoom) {
        svcMode_TryEnter1(request.atStart);
    } else {
        svcMode_Leave1(request.atStart);
    }
}

void svcMode_ClearReenter() { self.reenterMode1 = false; }
bool svcMode_IsMode1() { return self.mode == SERVICE_MODE_QUEUING; }
bool svcMode_IsMode2System() { return tcfg_Read(permissions_serviceMode) == SETTING_NO_INBOX; }

void svcFlag_Set(bool quiet, uint8_t bits) {
    changeFlags(true, bits, quiet);
    if (!(bits & SERVICE_FLAG_SPEECH) || !svcMode_IsMode1()) return;
    svcMode_Leave1(true);
    self.reenterMode1 = true;
}

void svcFlag_Clear(bool quiet, uint8_t bits) {
    changeFlags(false, bits, quiet);
    if ((bits & SERVICE_FLAG_SPEECH) && std::exchange(self.reenterMode1, false))
        svcMode_Enter1(true);
}

void svcMode_OnInboxStarted(const InboxStarted& inbox) {
    self.modeFlag = !inbox.tellsMode;
    callMgr_OpModeFlag(self.modeFlag);
}

void svcMode_PutInto(SignallingStartParams* params) {
    params->huntBits = self.flags;
    params->huntMode = self.mode;
    params->huntFlags = self.indications;
}

void svcMode_Repeat() {
    callMgr_OpServiceFlag(false, SERVICE_FLAG_BOTH);
    if (self.flags != 0) callMgr_OpServiceFlag(true, self.flags);
    callMgr_OpServiceMode(self.mode);
    callMgr_OpIndicationFlags(self.indications);
    callMgr_OpModeFlag(self.modeFlag);
}

void svcFlag_Toggle2() { svcFlag_Set2(!svcFlag_IsAnySet(), true); }

void svcFlag_Set2(bool on, bool quietly) {
    if (on) return svcFlag_Set(quietly, SERVICE_FLAG_SPEECH);
    svcFlag_Clear(quietly, self.flags | SERVICE_FLAG_SPEECH);  // others may have barred data, too
}

void svcFlag_SetIndications(const InboxState& state) {
    self.indications = (state.callsFull ? SERVICE_CALLS_FULL : 0) |
                       (state.textsFull ? SERVICE_TEXTS_FULL : 0) |
                       (state.takesNoMessages ? SERVICE_NO_MESSAGES : 0);
    callMgr_OpIndicationFlags(self.indications);
}

bool svcFlag_Is1Set() { return self.flags & SERVICE_FLAG_DATA; }
bool svcFlag_Is2Set() { return self.flags & SERVICE_FLAG_SPEECH; }
bool svcFlag_IsAnySet() { return self.flags != 0; }
