#include "api/core/functionActions.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "cp/channel/presentChannel.h"
#include "cp/speaker/outputProfile.h"
#include "cp/task/cpMessages.h"
#include "gps/reports/posReport.h"
#include "hal/board/boardId.h"
#include "pers/core/everyMode.h"
#include "pers/core/modes.h"
#include "pers/core/persNotices.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/lists/rangeLists.h"
#include "settings/controls.h"
#include "settings/systems.h"
#include "storage/config/dbGet.h"
#include "trunking/calls/trunkedActions.h"

namespace {

constexpr uint16_t storedCallActions[] = {ACTION_CALL_OF_CHANNEL, ACTION_CALL_OF_NETWORK, 20, 21,
                                          ACTION_STORED_CALL};

constexpr struct {
    uint8_t first;
    uint8_t last;
    uint8_t action;  // of the first; the others follow
} fixedFunctions[] = {{9, 9, 30},   {10, 23, 1},  {24, 25, 36}, {26, 28, 15}, {29, 34, 19},
                      {35, 35, 29}, {36, 37, 25}, {39, 40, 27}, {43, 43, 38}, {50, 52, 31},
                      {57, 57, 35}, {94, 94, 48}, {96, 96, 50}, {97, 97, 52}};

enum ActiveFunction : uint16_t { ACTIVE_SECOND_SPEAKER = 1, ACTIVE_TALK_KEY = 2 };

constinit struct {
    bool accepted;
    uint16_t active;  // ActiveFunction
    bool isHeldConventional;
} self{};

void setActive(ActiveFunction function, bool on) {
    const bool wasAny = self.active != 0;
    self.active = on ? self.active | function : self.active & ~function;
    if (wasAny != (self.active != 0)) radioSvc_PostMaskBit(OUTPUT_2_FORCED_ON, !wasAny);
}

// --- Actions

ActionResult makeStoredCall(uint16_t number, Requester requester) {
    ChannelEntry channel;
    if (!dbGet_IsChannel(radioSvc_QueryProviderValue16(), &channel)) return ACTION_NOT_AVAILABLE;
    return listComp_SendStoredCall(channel, number, requester) ? ACTION_DONE : ACTION_FAILED;
}

ActionResult callForHelp(uint32_t option, Requester requester) {
    const EmergencySource source = option == EMERGENCY_WITHOUT_COUNTDOWN
                                       ? EMERGENCY_SOURCE_DIRECT
                                       : EMERGENCY_SOURCE_COUNTDOWN;
    const bool taken = emergency_Request(EMERGENCY_KIND_SHOWN, requester, source, true);
    return taken ? ACTION_DONE : ACTION_NOT_AVAILABLE;
}

ActionResult enterTrunking() {
    if (paramDb_RecordCount(table_system) == 0 || sysman_IsInEmergency()) {
        return ACTION_NOT_AVAILABLE;
    }
    pers_Post(SystemChoice{.trunked = true});
    return ACTION_DONE;
}

ActionResult execute(uint16_t action, uint16_t parameter, uint32_t secondParameter,
                     Requester requester) {
    ActionResult result;
    if (sysman_GetModeHandlerIndex() == PERS_MODE_TRUNKED &&
        callMgr_ApiRequest(requester, action, parameter, secondParameter, &result)) {
        return result;
    }
    if (std::ranges::count(storedCallActions, action)) return makeStoredCall(parameter, requester);
    if (action == ACTION_EMERGENCY) return callForHelp(secondParameter, requester);
    if (action == ACTION_OTHER_MODE) return enterTrunking();
    return ACTION_NOT_AVAILABLE;
}

uint16_t fixedActionOf(uint32_t function) {
    for (const auto& [first, last, action] : fixedFunctions) {
        if (first <= function && function <= last) return action + function - first;
    }
    return ACTION_NONE;
}

// --- The functions of the personality

struct Function {
    uint16_t record;
    uint16_t action;
    uint16_t parameters[2];
};

std::optional<Function> findFunction(uint16_t number) {
    enum { FOR_CONVENTIONAL = 1, FOR_TRUNKED };
    const uint32_t handler = sysman_GetModeHandlerIndex();
    if (handler > PERS_MODE_TRUNKED) sysErr_Record(FunctionUseRequest::ID, handler);
    const uint32_t mode = handler == PERS_MODE_TRUNKED ? FOR_TRUNKED : FOR_CONVENTIONAL;
    for (uint16_t record = 0; record < paramDb_RecordCount(table_functionKey); record++) {
        const auto read = [=](ParamField field) {
            return static_cast<uint16_t>(paramDb_ReadField(field, record));
        };
        if (read(functionKey_function) != number || read(functionKey_mode) != mode) continue;
        return Function{record,
                        read(functionKey_action),
                        {read(functionKey_parameter1), read(functionKey_parameter2)}};
    }
    return {};
}

ActionResult run(uint16_t number, Requester requester) {
    const std::optional<Function> function = findFunction(number);
    if (!function) return ACTION_FAILED;
    if (function->action == ACTION_NOT_ON_BOARD_N && hal_IsBoardTypeN()) return ACTION_FAILED;
    const auto [first, second] = function->parameters;
    if (function->action != ACTION_OF_HEAD)
        return execute(function->action, first, second, requester);
    pers_PostFor(requester, HeadAction{.parameters = {first, second}});
    return ACTION_DONE;
}

void tellName(const FunctionUseRequest& request) {
    const std::optional<Function> function = findFunction(request.function);
    if (!function) return;
    FunctionName answer{.function = request.function, .tag = request.tag};
    answer.nameLength =
        static_cast<uint8_t>(paramDb_ReadText(functionKey_name, function->record, answer.name));
    if (answer.nameLength != 0) pers_PostFor(pers_RequesterOf(request), answer);
}

// --- Input lines

// The line has taken the radio out of trunked operation; when it lets go, the radio returns.
void holdConventional(bool active) {
    if (std::exchange(self.isHeldConventional, active) && !active) enterTrunking();
}

}  // namespace

void api_HandleRequest1C08(const FunctionState& request) {
    self.accepted = true;
    radioSvc_PostMaskBit(OUTPUT_2_FORCED_OFF, request.state != 0);
}

void api_HandleRequest1CCB(const TalkRouteNotice& notice) {
    if (self.accepted) setActive(ACTIVE_TALK_KEY, notice.source != TALK_KEY_NONE);
}

void api_HandleRequest1C76(const FunctionListRequest& request) {
    FunctionList list{.count = std::min<uint8_t>(request.count, FUNCTIONS_MOST_LISTED)};
    for (size_t i = 0; i < list.count; i++) {
        const auto [number, tag] = request.functions[i];
        const Function function = findFunction(number).value_or(Function{});
        list.functions[i] = {number, tag, static_cast<uint8_t>(function.action),
                             function.parameters[0], static_cast<uint8_t>(function.parameters[1])};
        if (function.action == ACTION_OUTSIDE_SPEAKER) {
            osMsg_SendEvent(TASK_ID_PERS, NOTICE_FUNCTIONS_LISTED);
        }
    }
    pers_PostFor(pers_RequesterOf(request), list);
}

void api_HandleRequest1C78(const FunctionUseRequest& request) {
    const Requester requester = pers_RequesterOf(request);
    if (request.use == FUNCTION_USE_NAME) {
        tellName(request);
    } else if (request.use != FUNCTION_USE_RUN) {
        sysErr_Record(FunctionUseRequest::ID, request.use);
    } else if (const ActionResult result = run(request.function, requester);
               result != ACTION_PENDING && request.function != 0) {
        pers_PostFor(requester, FunctionOutcome{.function = request.function, .result = result});
    }
}

void api_HandleRequest1D21(const FunctionKeyRequest& request) {
    execute(fixedActionOf(request.keyFunction), 0, 0, pers_RequesterOf(request));
}

void api_HandleRequest1D52(const FixedFunctionRequest& request) {
    const Requester requester = pers_RequesterOf(request);
    const ActionResult result = execute(fixedActionOf(request.function), request.parameters[0],
                                        request.parameters[1], requester);
    pers_PostFor(requester, FixedFunctionOutcome{.function = request.function, .result = result});
}

void api_HandleRequest1D88(const FunctionTextRequest& request) {
    for (uint16_t record = 0; record < paramDb_RecordCount(table_functionText); record++) {
        if (paramDb_ReadField(functionText_index, record) != request.index ||
            paramDb_ReadField(functionText_key, record) != request.key) {
            continue;
        }
        const uint32_t value = paramDb_ReadField(functionText_value, record);
        FunctionText answer{.index = request.index, .values = {value, value}};
        paramDb_ReadText(functionText_text, record, answer.text);
        pers_PostFor(pers_RequesterOf(request), answer);
        return;
    }
}

void api_HandleNotice280F(const InputFunctionRequest& request) {
    const bool active = request.active != 0;
    switch (request.function) {
        case INPUT_FN_STORED_CALL:
        case INPUT_FN_CALL_KEY:
            if (active && makeStoredCall(request.parameters[0], REQUESTER_UI) != ACTION_DONE) {
                pers_PostRequest1c29(REQUESTER_UI, ListItemDetail{});  // there is no such call here
            }
            return;
        case INPUT_FN_OUTPUT_OFF:
            radioSvc_PostMaskBit(OUTPUT_1_FORCED_OFF, active);
            radioSvc_PostMaskBit(OUTPUT_ROUTES_ACTIVE, active);
            return;
        case INPUT_FN_SILENCE:
            osMsg_Send(TASK_ID_CP, AudioInhibit{.source = AUDIO_SERIAL_SILENCE, .on = active});
            return;
        case INPUT_FN_LISTEN:
            osMsg_Send(TASK_ID_CP, AudioRequest{.source = AUDIO_SERIAL_REQUEST, .on = active});
            return;
        case INPUT_FN_CONVENTIONAL:
            holdConventional(active);
            return;
        case INPUT_FN_POSITION_UPDATES:
            posReport_ShowOnScreen(active);
            return;
        case INPUT_FN_SECOND_SPEAKER:
            pers_Post(OutputPairNotice{.subject = 1, .isOn = active});
            osMsg_SendEvent(TASK_ID_CP, CP_MSG_SECOND_SPEAKER, active);
            setActive(ACTIVE_SECOND_SPEAKER, active);
            return;
    }
    sysErr_Record(InputFunctionRequest::ID, request.function);
}
