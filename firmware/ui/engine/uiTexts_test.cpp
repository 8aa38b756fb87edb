#include "ui/engine/uiTexts.h"

#include <gtest/gtest.h>

TEST(UiTexts, AWordingCannotMakeTheFormatterReadOrWriteTooMuch) {
    const struct {
        const char* format;
        const char* text;
    } rows[] = {
        {"%s: %d", "Depot: 7"},        {"%s %03u%%", "Depot 007%"},
        {"%s %d %s%n", "Depot 7 "},    {"%s is much too long", "Depot is much t"},
        {"ends with %", "ends with "},
    };
    for (const auto& row : rows) {
        char text[16];
        EXPECT_STREQ(uiText_Format(text, sizeof text, row.format, {"Depot", 7u}), row.text);
    }
}
