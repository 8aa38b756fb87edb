// The project's programs, as somebody starts them in a terminal.
#pragma once
#include <sys/types.h>

#include <cstdio>
#include <string>
#include <vector>

// They lie beside the one that tests.
std::string runningProgram_Path(const char* name);

struct RunningProgram {
    RunningProgram(const char* name, const std::vector<std::string>& arguments);
    ~RunningProgram();

    // The rest of the next line that begins with a word.
    std::string next(const std::string& word);
    // Of the radio: the process that runs the firmware, or another one.
    pid_t child(const std::string& called = "firmware") const;
    int end();  // waits for it; its status

    pid_t process;
    FILE* output;
};

// A folder for the radio's memory, for one test.
struct StateFolder {
    StateFolder();
    ~StateFolder();
    std::string path;
};
