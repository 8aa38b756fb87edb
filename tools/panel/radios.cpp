#include "tools/panel/radios.h"

#include <microhttpd.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <list>
#include <nlohmann/json.hpp>
#include <optional>
#include <sstream>

#include "sim/air/airFolder.h"
#include "tools/panel/radioLink.h"

namespace {

namespace fs = std::filesystem;

constexpr int PATIENCE_MS = 200;
constexpr int KEY_HELD_MS = 1500;
constexpr const char* COMMANDS[] = {"key", "knob", "selector", "ignition", "cut"};

struct Radio {
    std::string id;
    fs::path directory;
    bool late;                          // it is not waited for until it has answered again
    std::optional<RadioLink> question;  // for its state
    std::map<std::string, Moment> heldKeys;
};

struct {
    fs::path fellows;
    std::string air;          // empty: none
    std::list<Radio> radios;  // the own one first
} self;

Radio* find(const std::string& id) {
    const auto radio = std::ranges::find(self.radios, id, &Radio::id);
    return radio != self.radios.end() ? &*radio : nullptr;
}

int numberOf(const std::string& text) {
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

void add(const std::string& id, const fs::path& directory) {
    Radio& radio = self.radios.emplace_back();
    radio.id = id;
    radio.directory = directory;
}

void lookForFellows() {
    std::error_code ignored;
    self.radios.remove_if([&](const Radio& radio) {
        return &radio != &self.radios.front() && airFolder_StateOf(self.fellows / radio.id).empty();
    });
    for (const fs::path& link : fs::directory_iterator(self.fellows, ignored)) {
        const std::string state = airFolder_StateOf(link);
        if (!state.empty() && find(link.filename()) == nullptr) add(link.filename(), state);
    }
}

nlohmann::json describe(Radio& radio, Moment deadline) {
    const LinkOutcome outcome = radio.question->waitUntil(radio.late ? moment_After(0) : deadline);
    radio.late = outcome == LINK_WAITS;
    std::map<std::string, std::string> state;
    if (outcome == LINK_DONE) state = radioLink_Fields(radio.question->answer);
    if (!radio.late) radio.question.reset();
    return {{"id", radio.id},
            {"name", radio.directory.filename().string()},
            {"air", self.air},
            {"running", outcome == LINK_DONE},
            {"pixels", state["pixels"]},
            {"text", state["text"]},
            {"backlight", state["backlight"] == "on"},
            {"contrast", numberOf(state["contrast"])},
            {"leds", {state["ledA"] == "on", state["ledB"] == "on"}},
            {"speaker", state["speaker"]},
            {"knob", numberOf(state["knob"])},
            {"selector", numberOf(state["selector"])},
            {"ignition", state["ignition"] == "on"}};
}

}  // namespace

void radios_Open(const std::string& ownDirectory, const std::string& fellows) {
    self.fellows = fellows;
    if (!fellows.empty()) self.air = self.fellows.filename().string().substr(1);  // behind a dot
    add(std::to_string(getppid()), ownDirectory);
}

std::string radios_Json() {
    lookForFellows();
    for (Radio& radio : self.radios) {
        if (!radio.question) radio.question.emplace(radio.directory, "state");
    }
    const Moment deadline = moment_After(PATIENCE_MS);
    nlohmann::json all;
    for (Radio& radio : self.radios) all.push_back(describe(radio, deadline));
    return all.dump(-1, ' ', false, nlohmann::json::error_handler_t::replace);  // names are bytes
}

HttpAnswer radios_Do(const std::string& id, const std::string& command) {
    lookForFellows();
    Radio* radio = find(id);
    if (radio == nullptr) return {MHD_HTTP_NOT_FOUND, "there is no such radio\n"};
    // The radio gets the words as they are understood here, whatever stood between them.
    std::string spaced = command;
    std::ranges::replace(spaced, '\0', ' ');
    std::istringstream stream(spaced);
    const std::vector<std::string> words(std::istream_iterator<std::string>(stream), {});
    if (words.empty() || std::ranges::count(COMMANDS, words[0]) == 0) {
        return {MHD_HTTP_FORBIDDEN, "a page may send key, knob, selector, ignition and cut\n"};
    }
    std::string line;
    for (const std::string& word : words) line += word + " ";

    RadioLink link(radio->directory, line);
    const LinkOutcome outcome = link.waitUntil(moment_After(radio->late ? 0 : PATIENCE_MS));
    if (outcome == LINK_REFUSED) return {MHD_HTTP_BAD_REQUEST, link.answer};
    if (outcome == LINK_NO_RADIO) return {MHD_HTTP_SERVICE_UNAVAILABLE, "the radio doesn't run\n"};
    if (words.size() == 3 && words[0] == "key") {
        if (words[2] == "down") radio->heldKeys[words[1]] = moment_After(KEY_HELD_MS);
        if (words[2] == "up") radio->heldKeys.erase(words[1]);
    }
    return {outcome == LINK_WAITS ? unsigned{MHD_HTTP_ACCEPTED} : unsigned{MHD_HTTP_OK}, ""};
}

void radios_LetGo(bool all) {
    for (Radio& radio : self.radios) {
        std::erase_if(radio.heldKeys, [&](const auto& held) {
            if (!all && moment_After(0) < held.second) return false;
            // One that can't be reached now is asked again.
            return RadioLink(radio.directory, "key " + held.first + " up").outcome == LINK_WAITS;
        });
    }
}
