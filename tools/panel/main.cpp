// The radio's front panel, seen from outside. The radio's own program starts this one:
//     radio_panel send DIRECTORY WORD...     for ./radio panel
//     radio_panel serve DIRECTORY [FELLOWS]  for the page; its standard input is the bound socket
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "tools/panel/picture.h"
#include "tools/panel/radioLink.h"
#include "tools/panel/server.h"
#include "tools/stateDirectory.h"

namespace {

constexpr int PATIENCE_MS = 10'000;
constexpr int EXIT_REFUSED = 2;

int fail(const std::string& reason) {
    fprintf(stderr, "%s\n", reason.c_str());
    return EXIT_FAILURE;
}

int send(const std::string& directory, const std::vector<std::string>& words) {
    std::string command;
    for (const std::string& word : words) command += word + " ";
    const bool wantsPicture =
        words.size() == 2 && words[0] == "screen" && words[1].ends_with(".png");
    const Moment deadline = moment_After(PATIENCE_MS);
    std::optional<RadioLink> link;
    while (link.emplace(directory, wantsPicture ? "state" : command).waitUntil(deadline) ==
               LINK_NO_RADIO &&
           moment_After(0) < deadline) {
        const std::string complaint = stateDirectory_CheckRunning(directory);
        if (!complaint.empty()) return fail(complaint);
        usleep(20'000);  // it is between two starts
    }
    switch (link->outcome) {
        case LINK_NO_RADIO:
        case LINK_WAITS:
            return fail("the radio doesn't answer");
        case LINK_ENDED:
            return words[0] == "cut" ? EXIT_SUCCESS
                                     : fail("the radio has stopped without an answer");
        case LINK_REFUSED:
            fputs(link->answer.c_str(), stderr);
            return EXIT_REFUSED;
        case LINK_DONE:
            break;
    }
    const bool written = wantsPicture
                             ? picture_Write(words[1], {radioLink_Fields(link->answer)["pixels"]})
                             : fputs(link->answer.c_str(), stdout) >= 0 && fflush(stdout) == 0;
    if (written) return EXIT_SUCCESS;
    return fail((wantsPicture ? words[1] : "output") + ": " + strerror(errno));
}

}  // namespace

int main(int count, char** arguments) {
    const std::vector<std::string> words(arguments + 1, arguments + count);
    if (words.size() >= 3 && words[0] == "send") {
        return send(words[1], {words.begin() + 2, words.end()});
    }
    if (words.size() >= 2 && words[0] == "serve") {
        return server_Run(STDIN_FILENO, words[1], words.size() > 2 ? words[2] : "");
    }
    return fail("./radio panel and ./radio run start this program");
}
