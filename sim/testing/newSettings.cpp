#include "sim/testing/newSettings.h"

#include <gtest/gtest.h>

#include "sim/testing/technician.h"
#include "tools/update/settingsPatch.h"

void sim_Program(const Personality& before, const Personality& after) {
    constexpr char END = '\r', ESCAPE = '\x10';
    constexpr uint32_t ALL_SAVED_MS = 3000;
    VoiceTool tool;
    EXPECT_EQ(tool.greeting, tool.prompt);
    const std::string lines = settingsPatch_Make(before, after);
    std::string line;
    for (size_t i = 1; i < lines.size(); i++) {  // the first byte is the form's version
        if (lines[i] == END) {
            const std::string answer = tool.ask(line);
            EXPECT_TRUE(answer.ends_with(tool.prompt) && !answer.starts_with('{')) << answer;
            line.clear();
            continue;
        }
        line += lines[i];
        if (lines[i] == ESCAPE) line += lines[++i];
    }
    sim_RunFor(ALL_SAVED_MS);
}
