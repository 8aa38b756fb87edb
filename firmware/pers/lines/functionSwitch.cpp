#include "pers/lines/functionSwitch.h"

#include <algorithm>
#include <iterator>

#include "cp/channel/presentChannel.h"
#include "cp/channel/signallingMode.h"
#include "cp/speaker/accessoryAudio.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/channel/autoZone.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/lowPower.h"
#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/lines/alertOut.h"
#include "pers/lines/alertPattern.h"
#include "pers/records/inbox.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/publicAddress.h"
#include "pers/talk/scrambler.h"
#include "pers/talk/talkKeys.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/calls/svcMode.h"
#include "trunking/groups/selList.h"

namespace {

constinit struct { bool callFlag; } self{};

using Request = const FunctionRequest&;

void fnReq_SendStateReply(RadioFunction function, bool on) {
    pers_Post(FunctionAnswer{.function = function, .state = on ? FUNCTION_IS_ON : FUNCTION_IS_OFF});
}
template <RadioFunction Function, auto IsOn>
void answer() {
    fnReq_SendStateReply(Function, IsOn());
}

void nothing(Request) {}
void noAnswer() {}

// --- Those that take more than a line

bool isTrunked() { return sysman_GetModeHandlerIndex() == PERS_MODE_TRUNKED; }

void armOutsideAlert(Request) {
    if (isTrunked()) return alertOut_Enable();
    alert_Activate(true);
}
void disarmOutsideAlert(Request request) {
    if (!isTrunked()) return alert_Deactivate();
    if (request.parameter != 0) return alertOut_SetUnavailable();
    alertOut_Disable();
}
bool isOutsideAlertArmed() { return isTrunked() ? alertOut_IsEnabled() : !alert_IsInactive(); }

template <uint32_t RequestKind>
void startTalkAround(Request) {
    persRxOverride_Start(RequestKind, radioSvc_QueryProviderValue16());
}
void stopTalkAround(Request) { persRxOverride_Stop(radioSvc_QueryProviderValue16()); }

// The CP task knows.
void answerPrivacy(bool on) { fnReq_SendStateReply(FUNCTION_PRIVACY, on); }

template <bool On>
void routeAccessoryAudio(Request) {
    accClientA_PostSetRoute(!On);
    pers_PostIndicationEvent(FUNCTION_ACCESSORY_AUDIO, On ? FUNCTION_IS_ON : FUNCTION_IS_OFF, 1, 1);
}

struct FunctionRow {  // null: whoever asks for it has made a mistake
    uint32_t function;
    void (*on)(Request request);
    void (*off)(Request request);
    void (*query)();
};
constexpr FunctionRow functions[] = {
    {FUNCTION_OUTSIDE_ALERT, armOutsideAlert, disarmOutsideAlert,
     answer<FUNCTION_OUTSIDE_ALERT, isOutsideAlertArmed>},
    {FUNCTION_PUBLIC_ADDRESS, [](Request) { linkSlot_StartExclusive(); },
     [](Request) { linkSlot_EndExclusive(true); },
     answer<FUNCTION_PUBLIC_ADDRESS, linkSlot_IsExclusive>},
    {FUNCTION_TALK_AROUND, startTalkAround<0>, stopTalkAround, noAnswer},
    {FUNCTION_TALK_AROUND_KEPT, startTalkAround<1>, stopTalkAround, noAnswer},
    // Here alone the answer is 1 for "on".
    {FUNCTION_CALL_FLAG, [](Request) { convSig_PostCallFlag(CALL_FLAG_ON); },
     [](Request) { convSig_PostCallFlag(CALL_FLAG_OFF); },
     [] { pers_Post(FunctionAnswer{.function = FUNCTION_CALL_FLAG, .state = self.callFlag}); }},
    {FUNCTION_DO_NOT_DISTURB, [](Request) { svcFlag_Set2(true, true); },
     [](Request) { svcFlag_Set2(false, true); }, answer<FUNCTION_DO_NOT_DISTURB, svcFlag_IsAnySet>},
    {6, nothing, nothing, noAnswer},
    {7, nothing, nothing, noAnswer},
    {FUNCTION_8,
     [](Request request) { osMsg_SendEvent(TASK_ID_PERS, PERS_FUNCTION_8_ON, request.parameter); },
     [](Request request) {
         osMsg_SendEvent(TASK_ID_PERS, PERS_FUNCTION_8_OFF, request.parameter);
     }},
    {FUNCTION_MONITOR_HELD, [](Request) { chanLevel_Step(MONITOR_HELD, true); },
     [](Request) { chanLevel_Step(MONITOR_END_HELD, true); },
     answer<FUNCTION_MONITOR_HELD, chanLevel_IsHeld>},
    {FUNCTION_MONITOR_TIMED, [](Request) { chanLevel_Step(MONITOR_TIMED, true); },
     [](Request) { chanLevel_Step(MONITOR_END_TIMED, true); },
     answer<FUNCTION_MONITOR_TIMED, chanLevel_IsTimed>},
    {FUNCTION_LOW_POWER, [](Request) { limitMode_Set(true); },
     [](Request) { limitMode_Set(false); }, answer<FUNCTION_LOW_POWER, limitMode_IsOn>},
    {FUNCTION_SCRAMBLER, [](Request) { pers_SetSwitchOn(true); },
     [](Request) { pers_SetSwitchOff(true); }, answer<FUNCTION_SCRAMBLER, pers_GetSwitch>},
    {FUNCTION_PRIVACY, [](Request) { dmrData_PostModeByte(true); },
     [](Request) { dmrData_PostModeByte(false); }, [] { dmrConv_PostPrivacyQuery(answerPrivacy); }},
    {14, nothing, nothing, noAnswer},
    {FUNCTION_CALL_QUEUING, [](Request) { osMsg_SendEvent(TASK_ID_PERS, PERS_CALL_QUEUING_ON); },
     [](Request) { osMsg_SendEvent(TASK_ID_PERS, PERS_CALL_QUEUING_OFF); },
     answer<FUNCTION_CALL_QUEUING, recQueue_IsAlarmArmed>},
    {16, nothing, nothing, noAnswer},
    {FUNCTION_ACCESSORY_ROUTE, [](Request) { accClientA_PostRouteConfig(true); },
     [](Request) { accClientA_PostRouteConfig(false); }},
    {FUNCTION_ALL_GROUPS, [](Request) { selList_SetAllEntriesActive(true, 1, true); },
     [](Request) { selList_SetAllEntriesActive(false, 1, true); },
     answer<FUNCTION_ALL_GROUPS, selList_GetAllEntriesActive>},
    {FUNCTION_AUTO_ZONE, nullptr, [](Request) { fn20_RequestOff(AUTO_ZONE_OFF_BY_CHOICE); }},
    {FUNCTION_BEARER_PREFERRED,
     [](Request request) { bearerSel_Apply(request.parameter, pers_RequesterOf(request)); }},
    {FUNCTION_BEARER_CHOSEN,
     [](Request request) { bearerSel_Select(request.parameter, pers_RequesterOf(request)); }},
    {26, nullptr, nothing},
    {FUNCTION_ACCESSORY_AUDIO, routeAccessoryAudio<true>, routeAccessoryAudio<false>},
};
static_assert(table_IsSortedBy(&FunctionRow::function, functions));

FunctionRow rowOf(uint32_t function) {
    const auto* row = std::ranges::find(functions, function, &FunctionRow::function);
    return row == std::end(functions) ? FunctionRow{} : *row;
}

void fnReq_On(Request request) {
    if (const auto on = rowOf(request.function).on) return on(request);
    sysErr_Record(248, request.function);
}
void fnReq_Off(Request request) {
    if (const auto off = rowOf(request.function).off) return off(request);
    sysErr_Record(396, request.function);
}
void fnReq_Toggle(Request request) {
    if (request.function != FUNCTION_ALL_GROUPS) {
        sysErr_Record(415, request.function);
        return;
    }
    selList_SetAllEntriesActive(!selList_GetAllEntriesActive(), 1, true);
}

}  // namespace

void pers_PostIndicationEvent(uint32_t function, uint32_t state, uint8_t value, uint8_t flag) {
    pers_Post(
        FunctionIndication{.function = function, .state = state, .value = value, .flag = flag});
}

void fnReq_OnRequest(const FunctionRequest& request) {
    switch (request.action) {
        case FUNCTION_ON:
        case FUNCTION_ON_AGAIN:
            return fnReq_On(request);
        case FUNCTION_OFF:
            return fnReq_Off(request);
        case FUNCTION_TOGGLE:
            return fnReq_Toggle(request);
    }
    sysErr_Record(899, request.function, request.action);
}

void fnReq_Query(const FunctionQuery& query) {
    if (const auto tell = rowOf(query.function).query) return tell();
    sysErr_Record(582, query.function);
}

// These two outlast a restart, and were switched on before anybody could show it.
void fnReq_Refresh() {
    if (pers_GetSwitch()) pers_PostIndicationEvent(FUNCTION_SCRAMBLER, FUNCTION_IS_ON, 0, 0);
    if (isOutsideAlertArmed())
        pers_PostIndicationEvent(FUNCTION_OUTSIDE_ALERT, FUNCTION_IS_ON, 0, 0);
}

void fnReq_OnFunction4Set() {
    pers_PostIndicationEvent(FUNCTION_CALL_FLAG, 1, 0, 1);
    self.callFlag = true;
    linkSlot_SetModeBits(KEY_MODE_WITHOUT_CALL);
}
void fnReq_OnFunction4Cleared() {
    pers_PostIndicationEvent(FUNCTION_CALL_FLAG, 0, 0, 1);
    self.callFlag = false;
    linkSlot_ClearModeBits(KEY_MODE_WITHOUT_CALL);
}
void fnReq_OnFunction4Event() {
    pers_PostIndicationEvent(FUNCTION_CALL_FLAG, FUNCTION_IS_REFUSED, 0, 1);
}
bool fnReq_GetFunction4State() { return self.callFlag; }
