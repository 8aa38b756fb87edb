// The radio as a program: what stands behind `./radio run`.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "personality/unitLabel.h"
#include "sim/air/airHub.h"
#include "sim/air/siteProgram.h"
#include "sim/board/panel.h"
#include "sim/boot/panelProgram.h"
#include "sim/boot/supervisor.h"

namespace {

constexpr char PORT_USES[] = "'commands', 'ppp', 'map27' or 'map27-link'";
constexpr char SYSTEMS[] = "'mpt', 'dmr' or 'conventional'";

int refuse(const std::string& reason) {
    fprintf(stderr, "radio: %s\n", reason.c_str());
    return 2;
}

std::string homeState() {
    const char* home = getenv("HOME");
    return std::string(home != nullptr ? home : "") + "/.local/state/radio";
}

// 0: the text is none.
uint16_t portNumber(const char* text) {
    char* end;
    const unsigned long number = strtoul(text, &end, 10);
    return isdigit(*text) && *end == 0 && number <= UINT16_MAX ? static_cast<uint16_t>(number) : 0;
}

bool isVersion(const std::string& text) {
    return std::ranges::equal(text, std::string("1.01.00.0000"), [](char letter, char model) {
        return model == '.' ? letter == '.' : isdigit(letter) != 0;
    });
}

// The last folder is the radio's own to make. An answer that isn't empty is why it can't be.
std::string makeFoldersAbove(const std::string& path) {
    for (size_t end = path.find('/', 1); end != std::string::npos; end = path.find('/', end + 1)) {
        const std::string folder = path.substr(0, end);
        if (mkdir(folder.c_str(), 0777) == 0) continue;
        const std::string reason = strerror(errno);
        if (access(folder.c_str(), F_OK) == 0) continue;
        return folder + " can't be made: " + reason + "; --state names another place";
    }
    return {};
}

// Reads what stands behind an option; an answer that isn't empty is why it can't be.
std::string readValue(const std::string& option, const char* value, SupervisorOptions* options) {
    const std::string text = value;
    if (option == "--air") {
        options->air = value;
        if (!airHub_IsName(text))
            return "an air is called by up to 64 letters or digits, not '" + text + "'";
    } else if (option == "--coap" || option == "--panel") {
        uint16_t& port = option == "--coap" ? options->apiPort : options->panelPort;
        port = portNumber(value);
        if (port == 0) return option + " is a number from 1 to 65535, not '" + text + "'";
    } else if (option == "--image-fails") {
        options->failingImage = value;
        if (!isVersion(text)) return "a version looks like 1.01.00.0000, not like " + text;
    } else if (option == "--start") {
        const std::map<std::string, char> commands = {
            {"normal", 0}, {"console", '%'}, {"program", '#'}};
        if (!commands.contains(text)) return "--start is 'normal', 'console' or 'program'";
        options->start = commands.at(text);
    } else if (option == "--unit") {
        options->unit = unitLabel_Parse(text);
        if (!options->unit) return "--unit is a number from 1 to " + std::to_string(FLEET_UNITS);
    } else if (option == "--uart0") {
        const std::map<std::string, FirstPortUse> uses = {{"commands", FIRST_PORT_COMMANDS},
                                                          {"ppp", FIRST_PORT_PPP},
                                                          {"map27", FIRST_PORT_MAP27},
                                                          {"map27-link", FIRST_PORT_MAP27_LINK}};
        if (!uses.contains(text)) return std::string("uart0 is for ") + PORT_USES;
        options->firstPort = uses.at(text);
    } else if (option == "--system") {
        options->system = systemChoice_Named(text);
        if (!options->system) return std::string("--system is ") + SYSTEMS;
    }
    return {};
}

int workPanel(const std::vector<std::string>& arguments) {
    std::string state = homeState();
    std::vector<std::string> words;
    bool wantsHelp = false;
    for (auto word = arguments.begin(); word != arguments.end(); ++word) {
        if (*word == "--state") {
            if (++word == arguments.end() || word->empty())
                return refuse("--state needs a directory");
            state = *word;
        } else if (*word == "--help" || *word == "-h") {
            wantsHelp = true;
        } else if (word->starts_with("--")) {
            return refuse("there is no option '" + *word + "'; --help lists them");
        } else {
            words.push_back(*word);
        }
    }
    if (!wantsHelp && !words.empty()) return panelProgram_Send(state, words);
    printf("./radio panel [--state DIR] COMMAND, for the radio that runs there:\n\n%s",
           panel_Do("").text.c_str());
    return EXIT_SUCCESS;
}

}  // namespace

int main(int count, char** arguments) {
    if (count > 1 && strcmp(arguments[1], "site") == 0) {
        return siteProgram_Run({arguments + 2, arguments + count});
    }
    if (count > 1 && strcmp(arguments[1], "panel") == 0) {
        return workPanel({arguments + 2, arguments + count});
    }
    const std::map<std::string, const char*> values = {
        {"--state", "a directory"},     {"--air", "a name"},
        {"--coap", "a port"},           {"--panel", "a port"},
        {"--image-fails", "a version"}, {"--start", "a mode"},
        {"--unit", "a number"},         {"--uart0", PORT_USES},
        {"--system", SYSTEMS}};
    std::string state = homeState();
    SupervisorOptions options;
    for (int i = 1; i < count; i++) {
        const std::string option = arguments[i];
        if (option == "--blank") {
            options.blank = true;
            continue;
        }
        const auto value = values.find(option);
        if (value == values.end())
            return refuse("there is no option '" + option + "'; --help lists them");
        if (++i == count || *arguments[i] == 0) return refuse(option + " needs " + value->second);
        if (option == "--state") state = arguments[i];
        const std::string reason = readValue(option, arguments[i], &options);
        if (!reason.empty()) return refuse(reason);
    }
    const std::string missing = makeFoldersAbove(state);
    if (!missing.empty()) return refuse(missing);
    options.state = state.c_str();
    return supervisor_Run(options);
}
