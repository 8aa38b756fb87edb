// The radio's front panel, seen from outside. The radio's own program starts this one:
//     radio_panel send DIRECTORY WORD...     for ./radio panel
//     radio_panel serve DIRECTORY [FELLOWS]  for the page; its standard input is the bound socket
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

#include "tools/panel/picture.h"
#include "tools/panel/radioLink.h"
#include "tools/panel/server.h"
#include "tools/stateDirectory.h"

namespace {

constexpr int PATIENCE_MS = 10'000;
constexpr int SCREEN_REST_MS = 250, SCREEN_PATIENCE_MS = 1'500;  // something on it may blink
constexpr int SPEAKER_PATIENCE_MS = 500;
constexpr int EXIT_REFUSED = 2;

int fail(const std::string& reason) {
    fprintf(stderr, "%s\n", reason.c_str());
    return EXIT_FAILURE;
}

struct Answer {
    LinkOutcome outcome;
    std::string text;
};

Answer ask(const std::string& directory, const std::string& command) {
    const Moment deadline = moment_After(PATIENCE_MS);
    for (;;) {
        RadioLink link(directory, command);
        if (link.waitUntil(deadline) != LINK_NO_RADIO) return {link.outcome, link.answer};
        const std::string complaint = stateDirectory_CheckRunning(directory);
        if (!complaint.empty()) return {LINK_NO_RADIO, complaint};
        if (moment_After(0) >= deadline) return {LINK_WAITS, {}};
        usleep(20'000);  // it is between two starts
    }
}

// The display follows a key within a quarter of a second, and is drawn bit by bit. So a script that
// presses a key and then asks gets the new screen, whole.
void waitUntilItStandsStill(const std::string& directory) {
    for (const Moment end = moment_After(SCREEN_PATIENCE_MS); moment_After(0) < end;) {
        const Answer state = ask(directory, "state");
        if (state.outcome != LINK_DONE) return;
        const int rest = SCREEN_REST_MS - atoi(radioLink_Fields(state.text)["still"].c_str());
        if (rest <= 0) return;
        usleep(static_cast<useconds_t>(rest) * 1000);
    }
}

// Another radio's talk key, which a script has just pressed, opens the speaker within a moment.
Answer askWhatIsHeard(const std::string& directory, const std::string& command) {
    const Moment end = moment_After(SPEAKER_PATIENCE_MS);
    for (;;) {
        const Answer answer = ask(directory, command);
        if (!answer.text.starts_with("speaker closed") || moment_After(0) >= end) return answer;
        usleep(20'000);
    }
}

int send(const std::string& directory, const std::vector<std::string>& words) {
    std::string command;
    for (const std::string& word : words) command += word + " ";
    const bool wantsScreen = words[0] == "screen";
    const bool wantsPicture = wantsScreen && words.size() == 2 && words[1].ends_with(".png");
    if (wantsPicture) command = "state";
    if (wantsScreen) waitUntilItStandsStill(directory);
    const bool wantsAudio = words[0] == "audio";
    const Answer answer = wantsAudio ? askWhatIsHeard(directory, command) : ask(directory, command);
    switch (answer.outcome) {
        case LINK_NO_RADIO:
            return fail(answer.text);
        case LINK_WAITS:
            return fail("the radio doesn't answer");
        case LINK_ENDED:
            return words[0] == "cut" ? EXIT_SUCCESS
                                     : fail("the radio has stopped without an answer");
        case LINK_REFUSED:
            fputs(answer.text.c_str(), stderr);
            return EXIT_REFUSED;
        case LINK_DONE:
            break;
    }
    const bool written = wantsPicture
                             ? picture_Write(words[1], {radioLink_Fields(answer.text)["pixels"]})
                             : fputs(answer.text.c_str(), stdout) >= 0 && fflush(stdout) == 0;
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
