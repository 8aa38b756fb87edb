#include "trunking/calls/trunkedActions.h"

#include <algorithm>

#include "cp/transmit/voiceKey.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/core/everyMode.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/lines/alertOut.h"
#include "pers/lists/listSel.h"
#include "pers/talk/scrambler.h"
#include "pers/talk/volumeLevel.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callIndications.h"
#include "trunking/calls/callRequests.h"
#include "trunking/calls/requestModules.h"
#include "trunking/calls/signallingBinding.h"
#include "trunking/calls/svcMode.h"
#include "trunking/dialling/dial.h"
#include "trunking/dialling/dialPlan.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/reports/alarmReport.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

struct Press {
    Requester requester;
    uint16_t parameter;
    uint32_t secondParameter;
};

ActionResult toggleScrambler(const Press&) {
    if (!callMgr_ServiceAvailable2() || callMgr_HoldFlag()) return ACTION_NOT_AVAILABLE;
    pers_ToggleSwitch();
    return ACTION_DONE;
}

ActionResult callForHelp(const Press& press) {
    if (emerg_Trigger(press.secondParameter != EMERGENCY_WITHOUT_COUNTDOWN)) return ACTION_DONE;
    const bool keyEndsIt = listSel_IsOtherNetworkMode() && dbGet_HasEmergencyKey();
    emerg_Go((!keyEndsIt && !emerg_AlarmSent()) || alarmMon_HasCalledSilently());
    return ACTION_DONE;
}

ActionResult endCall(const Press&) {
    callMgr_WithdrawWaitingCall();
    if (!callMgr_HasDisplayFlags(TRUNK_CALL_STEALTH)) callMgr_EndAndReset();
    return ACTION_DONE;
}

ActionResult toggleHandsFree(const Press&) {
    if (dspDet_IsEnabled()) {
        dspDet_Choose(false);
        return ACTION_DONE;
    }
    if (!callMgr_ServiceAvailable3() || callMgr_HoldFlag()) return ACTION_NOT_AVAILABLE;
    dspDet_Choose(true);
    return ACTION_DONE;
}

ActionResult offerStoredCall(const Press& press) {
    pers_PostRequest1c29(press.requester, ListItemDetail{.channel = PARAM_NO_RECORD,
                                                         .slot = 255,
                                                         .detailKind = CALL_OF_NOTHING,
                                                         .flags = {0, 1},
                                                         .number = press.parameter,
                                                         .options = {1, 0},
                                                         .result = 1});
    return ACTION_DONE;
}

ActionResult callMgr_AnnounceStoredNumber(const Press& press) {
    char text[161];
    TrunkCallRecord record;
    tcfg_GetNamedEntryText(press.parameter, text);
    if (dialPlan_ParseIntoRecord(text, true, &record).status == DIAL_INVALID) {
        return ACTION_NOT_AVAILABLE;
    }
    callMgr_AnnounceNumber(NUMBER_OF_KEY, text, "", press.parameter);
    return ACTION_DONE;
}

ActionResult leaveTrunking(const Press& press) {
    constexpr uint8_t HOST_OF_PORTS = 1;
    if (callMgr_IsCallControlBlocked()) return ACTION_DONE;
    if (emerg_IsActive()) return ACTION_NOT_AVAILABLE;
    pers_PostRequest1d38(START_MODE_CONVENTIONAL, 0, press.requester.host != HOST_OF_PORTS);
    return ACTION_DONE;
}

ActionResult togglePrivacy(const Press&) {
    if (callMgr_HoldFlag()) return ACTION_NOT_AVAILABLE;
    if (callMgr_ServiceAvailable1()) {
        dmrData_PostModeToggle();
    } else {
        pers_PostAnswer(pers_OwnRequester(), TRUNK_LACKS_DATA_MODE);
    }
    return ACTION_DONE;
}

ActionResult showGroups(const Press& press) {
    pers_PostFor(press.requester, TrunkListShown{.value = press.parameter});
    return ACTION_DONE;
}

ActionResult holdSilence(const Press& press) {
    const bool on = press.parameter != 0;
    if (on) {
        callMgr_EndAndReset();
        svcFlag_Set(false, SERVICE_FLAG_BOTH);
    } else {
        svcFlag_Clear(false, SERVICE_FLAG_BOTH);
    }
    pers_SetProbeMode(on);
    return ACTION_DONE;
}

ActionResult interruptTalker(const Press&) {
    if (!callMgr_OpQuery()) callMgr_OnServiceNotice(INTERRUPT_NOT_KNOWN);
    return ACTION_DONE;
}

ActionResult nextBearer(const Press& press) {
    if (!dbGet_AllowsOutsideBearers()) return ACTION_NOT_AVAILABLE;
    callMgr_BearerLayer().next(press.requester);
    return ACTION_DONE;
}

template <void (*Operation)()>
ActionResult always(const Press&) {
    Operation();
    return ACTION_DONE;
}

struct ActionRow {
    uint16_t action;
    ActionResult (*run)(const Press& press);
};
constexpr ActionRow actions[] = {
    {ACTION_SCRAMBLER, toggleScrambler},
    {5, [](const Press&) { return ACTION_DONE; }},
    {ACTION_EMERGENCY, callForHelp},
    {14, [](const Press&) { return ACTION_DONE; }},
    {ACTION_OUTSIDE_ALERT, always<alertOut_Toggle>},
    {ACTION_END_CALL, endCall},
    {ACTION_HANDS_FREE, toggleHandsFree},
    {ACTION_STORED_CALL, offerStoredCall},
    {ACTION_CALL_MODE,
     [](const Press&) { return svcMode_Toggle1() ? ACTION_DONE : ACTION_FAILED; }},
    {ACTION_BAR_CALLS, always<svcFlag_Toggle2>},
    {ACTION_STORED_NUMBER, callMgr_AnnounceStoredNumber},
    {ACTION_REPORT,
     [](const Press&) {
         return alarmRpt_Request(REPORT_BY_USER) ? ACTION_DONE : ACTION_NOT_AVAILABLE;
     }},
    {ACTION_OTHER_MODE, leaveTrunking},
    {ACTION_PRIVACY, togglePrivacy},
    {ACTION_GROUPS, showGroups},
    {ACTION_SILENCE, holdSilence},
    {ACTION_INTERRUPT_TALKER, interruptTalker},
    {ACTION_NEXT_BEARER, nextBearer},
};
// Those that mean something on conventional channels only.
constexpr uint16_t conventionalActions[] = {2, 3, 4, 6, 7, 8, 9, 10, 11, 13, 16, 19, 22};

}  // namespace

bool callMgr_ApiRequest(Requester requester, uint16_t action, uint16_t parameter,
                        uint32_t secondParameter, ActionResult* result) {
    *result = ACTION_DONE;
    if (std::ranges::count(conventionalActions, action) != 0) {
        *result = ACTION_NOT_AVAILABLE;
        return true;
    }
    const ActionRow* row = std::ranges::find(actions, action, &ActionRow::action);
    if (row == std::end(actions)) return false;
    *result = row->run({requester, parameter, secondParameter});
    return true;
}
