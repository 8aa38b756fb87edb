// The radio in one's hand: its buttons, knob, supply and display as text commands, which keep their
// settings in the state directory. From outside they come over a socket there.
#pragma once
#include <string>

// Takes the kept settings over, keeps new ones and listens. False: the directory can't be used.
[[nodiscard]] bool panel_Open(const char* stateDirectory);

// Each start of a radio is a process. After this, the ones to come share what is set and held.
void panel_ShareSettings();
// In such a start, without a directory: all is as it was.
void panel_RepeatSettings();

struct PanelAnswer {
    std::string text;
    bool refused;
};
PanelAnswer panel_Do(const char* command);  // an empty one lists them all
