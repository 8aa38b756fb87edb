// Debian's Chromium without a window, worked over its debugging pipe as a person would.
#pragma once
#include <sys/types.h>

#include <cstdio>
#include <nlohmann/json.hpp>
#include <string>

#include "tests/host/runningProgram.h"

bool browser_IsInstalled();

struct Browser {
    explicit Browser(const std::string& address);
    ~Browser();

    nlohmann::json call(const std::string& method, const nlohmann::json& parameters);
    nlohmann::json evaluate(const std::string& expression);
    void key(const std::string& name, const std::string& code, bool down);
    void mouse(const std::string& selector, bool down);  // in the middle of that element
    void click(const std::string& selector);
    // For a person to look at: NAME.png beside the test program.
    void savePicture(const std::string& name, int width, int height, int scale = 1);

    StateFolder profile;
    pid_t process;
    int commands;
    FILE* answers;
    std::string session;
    int lastId = 0;
};
