#include "sim/cpu/codePlace.h"

#include <unistd.h>

#include <cstdio>

namespace {

bool readLine(FILE* from, std::string& line) {
    line.clear();
    for (int c; (c = getc(from)) != EOF;) {
        if (c == '\n') return true;
        line += static_cast<char>(c);
    }
    return !line.empty();
}

// "(anonymous namespace)::onTimer(unsigned int)" is onTimer.
std::string plainName(std::string name) {
    constexpr char anonymous[] = "(anonymous namespace)::";
    for (size_t at; (at = name.find(anonymous)) != std::string::npos;) {
        name.erase(at, sizeof anonymous - 1);
    }
    return name.substr(0, name.find('('));
}

std::string plainLine(const std::string& line) {
    const size_t start = line.compare(0, 2, "./") == 0 ? 2 : 0;
    return line.substr(start, line.find(" (discriminator") - start);
}

}  // namespace

std::vector<CodePlace> codePlace_Find(const std::vector<uint32_t>& addresses) {
    std::vector<CodePlace> places(addresses.size());
    std::string command = "addr2line -f -C -e /proc/" + std::to_string(getpid()) + "/exe";
    for (const uint32_t address : addresses) {
        char text[16];
        snprintf(text, sizeof text, " %x", address);
        command += text;
    }
    FILE* answer = popen((command + " 2>/dev/null").c_str(), "r");
    if (answer == nullptr) return places;
    std::string function, line;
    for (CodePlace& place : places) {
        if (!readLine(answer, function) || !readLine(answer, line)) break;
        if (function != "??") place = {plainName(function), plainLine(line)};
    }
    pclose(answer);
    return places;
}
