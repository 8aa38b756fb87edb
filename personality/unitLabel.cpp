#include "personality/unitLabel.h"

#include <cstdio>
#include <fstream>

#include "personality/text.h"

std::optional<unsigned> unitLabel_Parse(const std::string& text) {
    const auto number = text_Number(text);
    if (!number || *number < 1 || *number > FLEET_UNITS) return std::nullopt;
    return static_cast<unsigned>(*number);
}

unsigned unitLabel_Read(const std::string& state) {
    std::string text;
    std::ifstream(state + "/unit") >> text;
    return unitLabel_Parse(text).value_or(1);
}

bool unitLabel_Write(const std::string& state, unsigned unit) {
    const std::string path = state + "/unit";
    std::ofstream label(path);
    label << unit << '\n';
    label.close();
    if (!label) fprintf(stderr, "%s can't be written\n", path.c_str());
    return label.good();
}
