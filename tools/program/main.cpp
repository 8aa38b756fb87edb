// Programs a radio over its serial port: what stands behind `./radio program`.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "personality/pagePlaces.h"
#include "personality/pagesWrite.h"
#include "personality/unitLabel.h"
#include "sim/boot/updateKey.h"
#include "tools/program/port.h"
#include "tools/program/transfer.h"
#include "tools/stateDirectory.h"

namespace {

constexpr char USAGE[] =
    "./radio program DIRECTORY         gives the running radio the personality in DIRECTORY\n"
    "./radio program --read DIRECTORY  writes there what the radio holds\n"
    "    --state DIR    the radio that runs with DIR\n"
    "    --unit N       its number in the fleet from now on, 1 to 50: {2000+n} is 2003 in unit 3\n"
    "    --all          also its calibration, serial number and its user's directory\n"
    "    --key FILE     the key of a locked radio: 32 hex digits\n";

struct Options {
    std::string directory;
    std::string state;
    std::string keyFile;
    std::optional<unsigned> unit;  // none: the number that it has
    bool reads = false;
    bool everything = false;
};

// What is wrong with them, or nothing.
std::string parse(int count, char** arguments, Options& options) {
    options.state = stateDirectory_Default();
    for (int i = 1; i < count; i++) {
        const std::string word = arguments[i];
        const bool takesValue = word == "--state" || word == "--key" || word == "--unit";
        if (takesValue && i + 1 == count) return word + " needs a value";
        if (word == "--read") {
            options.reads = true;
        } else if (word == "--all") {
            options.everything = true;
        } else if (word == "--state") {
            options.state = arguments[++i];
        } else if (word == "--key") {
            options.keyFile = arguments[++i];
        } else if (word == "--unit") {
            options.unit = unitLabel_Parse(arguments[++i]);
            if (!options.unit) return "--unit is a number from 1 to 50";
        } else if (word.starts_with('-')) {
            return "there is no option '" + word + "'; --help lists them";
        } else if (!options.directory.empty()) {
            return "one directory of pages at a time, not also '" + word + "'";
        } else {
            options.directory = word;
        }
    }
    if (!options.unit) options.unit = unitLabel_Read(options.state);
    return options.directory.empty() ? "name a directory of pages" : "";
}

int refuse(const std::string& reason) {
    fprintf(stderr, "radio: %s\n", reason.c_str());
    return EXIT_FAILURE;
}

int refuse(const Complaints& complaints) {
    for (const std::string& complaint : complaints) fprintf(stderr, "%s\n", complaint.c_str());
    return EXIT_FAILURE;
}

std::string readKey(const std::string& path, std::string& key) {
    std::ifstream file(path);
    if (!file) return path + ": " + strerror(errno);
    std::string digits;
    file >> digits;
    const bool isHex = digits.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos;
    if (digits.size() != 32 || !isHex) return path + " doesn't begin with 32 hex digits";
    for (size_t i = 0; i < digits.size(); i += 2) {
        key += static_cast<char>(strtoul(digits.substr(i, 2).c_str(), nullptr, 16));
    }
    return {};
}

void showProgress(size_t done, size_t all) {
    if (!isatty(STDOUT_FILENO)) return;
    printf("\r%3zu %%", done * 100 / all);
    if (done == all) printf("\r\033[K");
    fflush(stdout);
}

bool hasFirstPortForCommands(const Personality& personality) {
    const SchemaTable* ports = personality.schema->find("ports");
    const auto has = [&](const char* field, uint32_t value) {
        return personality.of(*ports)[0].fields[*ports->find(field)][0] == value;
    };
    return has("commandsOn", 1) && has("commandPort", 0) &&
           !(has("map27On", 1) && has("map27Port", 0));
}

// The public half of that with which ./radio update signs for this radio; empty: there is none.
Elements ownersKey(const std::string& state) {
    const std::string path = state + UPDATE_KEY_FILE;
    std::error_code missing;
    if (!std::filesystem::exists(path, missing)) return {};
    const std::optional<UpdateKey> key = updateKey_Read(path);
    return key ? Elements(key->point.begin(), key->point.end()) : Elements();
}

int download(Port& port, const Options& options, const Personality& personality) {
    Transferred sent{};
    const std::string complaint = transfer_ToRadio(port, personality, options.everything,
                                                   showProgress, sent, ownersKey(options.state));
    port_Leave(port, hasFirstPortForCommands(personality));
    if (!complaint.empty()) return refuse(complaint);
    if (!unitLabel_Write(options.state, *options.unit)) return EXIT_FAILURE;
    if (sent.tables == 0) {
        printf("the radio has all this already\n");
    } else {
        printf("%zu bytes in %zu of its tables are new; the radio starts with them\n", sent.bytes,
               sent.tables);
    }
    for (const uint32_t key : sent.lackingKeys) {
        printf("it lacks privacy key %u, which the pages only name: no speech with privacy on\n",
               key);
    }
    for (const uint32_t system : sent.systemsWithoutKey) {
        printf("it lacks its key for system %u, which the pages only name: a site may refuse it\n",
               system);
    }
    if (sent.leavesContacts) {
        printf(
            "its user keeps his own contacts; --all gives him those of the pages, and their "
            "calibration\n");
    }
    return EXIT_SUCCESS;
}

// New pages begin as those of the default radio: names and comments are more than a radio holds.
bool makePages(const std::string& directory) {
    std::error_code error;
    std::filesystem::create_directories(directory, error);
    if (!error) std::filesystem::copy(DEFAULT_PAGES, directory, error);
    if (error) refuse(directory + ": " + error.message());
    return !error;
}

int read(Port& port, const Options& options, Personality personality, bool isNew) {
    Transferred received{};
    const std::string complaint = transfer_FromRadio(port, personality, showProgress, received);
    port_Leave(port, hasFirstPortForCommands(personality));
    if (!complaint.empty()) return refuse(complaint);
    if (isNew && !makePages(options.directory)) return EXIT_FAILURE;
    Complaints complaints;
    pages_Write(SCHEMA_PAGE, options.directory, personality, complaints, *options.unit);
    if (!complaints.empty()) return refuse(complaints);
    if (received.tables == 0) {
        printf("%s says what the radio holds\n", options.directory.c_str());
    } else {
        printf("now %s says what the radio holds; %zu of its tables differed\n",
               options.directory.c_str(), received.tables);
    }
    return EXIT_SUCCESS;
}

}  // namespace

int main(int count, char** arguments) {
    const bool wantsHelp =
        std::any_of(arguments, arguments + count, [](std::string_view a) { return a == "--help"; });
    if (count == 1 || wantsHelp) {
        fputs(USAGE, stdout);
        return EXIT_SUCCESS;
    }
    Options options;
    const std::string mistake = parse(count, arguments, options);
    if (!mistake.empty()) return refuse(mistake);
    std::error_code error;
    const bool isNew = options.reads && (!std::filesystem::exists(options.directory, error) ||
                                         std::filesystem::is_empty(options.directory, error));
    Complaints complaints;
    const Personality personality = pages_Read(
        SCHEMA_PAGE, isNew ? DEFAULT_PAGES : options.directory, complaints, *options.unit);
    if (!complaints.empty()) return refuse(complaints);
    Port port;
    std::string complaint;
    if (!options.keyFile.empty()) complaint = readKey(options.keyFile, port.key);
    if (!complaint.empty()) return refuse(complaint);
    complaint = stateDirectory_CheckRunning(options.state);
    if (complaint.empty()) complaint = port_Connect(port, options.state + "/uart0");
    if (!complaint.empty()) return refuse(complaint);
    return options.reads ? read(port, options, personality, isNew)
                         : download(port, options, personality);
}
