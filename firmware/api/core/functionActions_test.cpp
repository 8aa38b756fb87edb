#include "api/core/functionActions.h"

#include "pers/interface/callMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/modeMessages.h"
#include "settings/controls.h"
#include "settings/dmrChannels.h"
#include "settings/powerUp.h"
#include "settings/radio.h"
#include "sim/testing/radioUser.h"

namespace {

Personality withFunctions() {
    const struct {
        uint32_t mode, action, parameter1, parameter2;
        const char* name;
    } functions[] = {{1, 9, 1, 0, "Call base"},
                     {1, 48, 7, 8, ""},
                     {2, 9, 1, 0, "Trunked"},
                     {1, 9, 99, 0, "No such call"}};
    Personality pages = pages_Default();
    uint32_t record = 0;
    for (const auto& function : functions) {
        pages.set(functionKey_function, record, 0, record + 1);
        pages.set(functionKey_mode, record, 0, function.mode);
        pages.set(functionKey_action, record, 0, function.action);
        pages.set(functionKey_parameter1, record, 0, function.parameter1);
        pages.set(functionKey_parameter2, record, 0, function.parameter2);
        pages.set(functionKey_name, record++, function.name);
    }
    return pages;
}

std::string told;

void note(const TaskMessageBody& body) {
    const auto add = [](const std::string& words) { told += (told.empty() ? "" : ", ") + words; };
    constexpr const char* results[] = {"done", "not available", "failed"};
    if (const auto* outcome = sim_As<FunctionOutcome>(body)) add(results[outcome->result]);
    if (const auto* outcome = sim_As<FixedFunctionOutcome>(body)) add(results[outcome->result]);
    if (const auto* name = sim_As<FunctionName>(body)) add(name->name);
    if (const auto* action = sim_As<HeadAction>(body))
        add("head " + std::to_string(action->parameters[1]));
    if (sim_As<ListItemDetail>(body)) add("call");
    if (const auto* notice = sim_As<EmergencyNotice>(body)) {
        add(notice->code == EMERGENCY_NOTICE_COUNTDOWN ? "countdown" : "emergency");
    }
    if (const auto* list = sim_As<FunctionList>(body)) {
        for (size_t i = 0; i < list->count; i++) add(std::to_string(list->functions[i].action));
    }
}

template <class Request>
std::string ask(Request request) {
    told.clear();
    osMsg_Send(TASK_ID_PERS, request);
    sim_RunFor(3000);
    return told;
}

}  // namespace

TEST(FunctionActions, ListNameAndRunTheFunctionsOfTheMode) {
    Personality pages = withFunctions();
    constexpr uint16_t DMR_DIRECT = 6;
    pages.set(powerUp_channel, 0, 0, DMR_DIRECT);
    pages.set(channelCall_channel, 0, 0, DMR_DIRECT);
    pages.set(channelCall_entry, 0, 0, 1);
    user_WithRadio(
        [] {
            sim_OverhearPers(note);
            EXPECT_EQ(ask(FunctionListRequest{.count = 3, .functions = {{2}, {3}, {1}}}),
                      "48, 0, 9");
            EXPECT_EQ(ask(FunctionUseRequest{.function = 1, .use = FUNCTION_USE_NAME}),
                      "Call base");
            EXPECT_EQ(ask(FunctionUseRequest{.function = 2, .use = FUNCTION_USE_NAME}), "");
            EXPECT_EQ(ask(FunctionUseRequest{.function = 2}), "head 8, done");
            EXPECT_EQ(ask(FunctionUseRequest{.function = 3}), "failed");
            EXPECT_EQ(ask(FunctionUseRequest{.function = 4}), "failed");
            EXPECT_EQ(ask(FixedFunctionRequest{.function = 38}), "not available");
            EXPECT_EQ(ask(FunctionUseRequest{.function = 1}), "call, done");
            EXPECT_EQ(ask(FixedFunctionRequest{.function = 18, .parameters = {1}}), "call, done");
            EXPECT_EQ(ask(InputFunctionRequest{.function = INPUT_FN_STORED_CALL, .active = true}),
                      "call");
        },
        pages);
}

// The keys that would be too dangerous to press by accident, or that belong to another mode.
TEST(FunctionActions, CallForHelpAfterACountdownAndGoToTrunkedOperation) {
    constexpr uint32_t KEY_EMERGENCY = 21, KEY_OTHER_MODE = 35;
    Personality pages = pages_Default();
    pages.set(options_countdownSeconds, 0, 0, 10);
    user_WithRadio(
        [] {
            sim_OverhearPers(note);
            EXPECT_EQ(ask(FixedFunctionRequest{.function = KEY_EMERGENCY}), "countdown, done");
            EXPECT_EQ(ask(FixedFunctionRequest{.function = KEY_EMERGENCY}), "emergency, done");
            uint32_t systemsAsked = 0;
            sim_OverhearPers([&systemsAsked](const TaskMessageBody& body) {
                if (const auto* choice = sim_As<SystemChoice>(body))
                    systemsAsked += choice->trunked;
            });
            osMsg_Send(TASK_ID_PERS, FunctionKeyRequest{.keyFunction = KEY_OTHER_MODE});
            sim_RunFor(10);
            EXPECT_EQ(systemsAsked, 1u);
        },
        pages);
}
