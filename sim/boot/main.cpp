// The radio as a program: what stands behind `./radio run`.
#include <sys/stat.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "sim/board/panel.h"
#include "sim/boot/supervisor.h"

namespace {

int refuse(const std::string& reason) {
    fprintf(stderr, "radio: %s\n", reason.c_str());
    return 2;
}

std::string homeState() {
    const char* home = getenv("HOME");
    return std::string(home != nullptr ? home : "") + "/.local/state/radio";
}

bool isNameOfAir(const std::string& name) {  // it becomes that of a file
    return !name.empty() && name.size() <= 64 && name[0] != '.' &&
           name.find('/') == std::string::npos;
}

// The last folder is the radio's own to make.
void makeFoldersAbove(const std::string& path) {
    for (size_t end = path.find('/', 1); end != std::string::npos; end = path.find('/', end + 1)) {
        mkdir(path.substr(0, end).c_str(), 0777);
    }
}

}  // namespace

int main(int count, char** arguments) {
    std::string state = homeState();
    const char* air = nullptr;
    bool blank = false;
    const bool panel = count > 1 && strcmp(arguments[1], "panel") == 0;
    for (int i = panel ? 2 : 1; i < count; i++) {
        const std::string option = arguments[i];
        if (panel && option != "--state") {
            return panel_Client(state.c_str(), count - i, arguments + i);
        }
        if (option == "--blank") {
            blank = true;
            continue;
        }
        const bool isAir = option == "--air";
        if (option != "--state" && !isAir) return refuse("there is no option '" + option + "'");
        if (++i == count) return refuse(option + (isAir ? " needs a name" : " needs a directory"));
        if (isAir) {
            air = arguments[i];
            if (!isNameOfAir(air))
                return refuse("an air can't be called '" + std::string(air) + "'");
        } else {
            state = arguments[i];
        }
    }
    if (panel) return panel_Client(state.c_str(), 0, nullptr);
    makeFoldersAbove(state);
    return supervisor_Run({.state = state.c_str(), .blank = blank, .air = air});
}
