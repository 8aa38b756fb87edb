#include "sim/testing/frontPanel.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <sstream>
#include <vector>

#include "sim/board/panel.h"
#include "sim/board/screenImage.h"
#include "sim/board/screenText.h"
#include "sim/sim.h"
#include "tools/panel/picture.h"

namespace {

constexpr uint32_t TO_FOLLOW_MS = 300;

std::vector<std::string>& noted() {
    static std::vector<std::string> screens;
    return screens;
}

void moveKey(const std::string& words) {
    const PanelAnswer answer = panel_Do(("key " + words).c_str());
    if (!answer.refused) return;
    fputs(answer.text.c_str(), stderr);
    abort();
}

}  // namespace

void simPanel_Press(const std::string& keys) {
    std::istringstream names(keys);
    for (std::string name; names >> name;) {
        moveKey(name);
        sim_RunFor(TO_FOLLOW_MS);
    }
}

void simPanel_Hold(const std::string& key, uint32_t ms) {
    moveKey(key + " down");
    sim_RunFor(ms);
    moveKey(key + " up");
    sim_RunFor(TO_FOLLOW_MS);
}

std::string simPanel_Text() {
    std::istringstream lines(screenText_Read());
    std::string text;
    for (std::string line; getline(lines, line);) text += (text.empty() ? "" : " / ") + line;
    return text;
}

bool simPanel_Shows(Icon icon) {
    for (const PwGlyph& glyph : {icon_Small(icon), icon_Large(icon)}) {
        if (glyph.width != 0 && screenText_Shows(glyph)) return true;
    }
    return false;
}

bool simPanel_WaitFor(const std::string& words, uint32_t mostMs) {
    constexpr uint32_t STEP_MS = 50;
    for (uint32_t ms = 0; simPanel_Text().find(words) == std::string::npos; ms += STEP_MS) {
        if (ms >= mostMs) return false;
        sim_RunFor(STEP_MS - 10);  // which runs a tick longer
    }
    return true;
}

void simPanel_Note() { noted().push_back(screenImage_Hex()); }

void simPanel_Save([[maybe_unused]] const std::string& name) {
    if (noted().empty()) simPanel_Note();
#ifdef __x86_64__
    const std::string path =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename(name + ".png");
    if (!picture_Write(path, noted())) perror(path.c_str());
#endif
    noted().clear();
}
