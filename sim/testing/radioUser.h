// For tests of screens in a whole radio. Each step gives what the display says afterwards.
#pragma once
#include <gtest/gtest.h>

#include "platform/osVersion.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/wholeRadio.h"

constexpr uint32_t USER_FRAME_MS = 250;
inline const std::string USER_HOME = "Simplex / Local / Zones  Menu";

// A new radio that has started. The test fails if it records an error.
inline void user_WithRadio(const std::function<void()>& test,
                           const Personality& pages = pages_Default()) {
    EXPECT_TRUE(sim_WithNewRadio(pages, [&] {
        sim_NewErrors();
        test();
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}

inline std::string user_Waits(uint32_t ms) {
    sim_RunFor(ms);
    simPanel_Note();
    return simPanel_Text();
}

inline std::string user_Presses(const std::string& keys) {
    simPanel_Press(keys);
    return user_Waits(0);
}

inline std::string user_Does(const char* panelCommand) {
    panel_Do(panelCommand);
    return user_Waits(2 * USER_FRAME_MS);
}

// To the user interface alone, as if from PERS.
template <class Message>
std::string user_IsTold(Message message) {
    message.senderUnit = message.receiverUnit = baseLib_OwnUnitAddress();
    osMsg_Send(TASK_ID_UIMMI_ENGINE, message);
    return user_Waits(USER_FRAME_MS);
}

// Rows of menus, one in the other: "Settings/Backlight". On the home screen it opens the menu.
inline std::string user_Chooses(const std::string& rows) {
    if (simPanel_Text().ends_with("  Menu")) simPanel_Press("right");
    const size_t end = rows.find('/');
    const std::string row = "[" + rows.substr(0, end) + "]";
    for (int i = 0; i < 20 && simPanel_Text().find(row) == std::string::npos; i++)
        simPanel_Press("down");
    EXPECT_NE(simPanel_Text().find(row), std::string::npos) << row;
    simPanel_Press("right");
    return end == std::string::npos ? user_Waits(USER_FRAME_MS)
                                    : user_Chooses(rows.substr(end + 1));
}
