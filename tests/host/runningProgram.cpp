#include "tests/host/runningProgram.h"

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>

std::string runningProgram_Path(const char* name) {
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename(name);
}

RunningProgram::RunningProgram(const char* name, const std::vector<std::string>& arguments) {
    const std::string path = runningProgram_Path(name);
    std::vector<char*> words = {const_cast<char*>(name)};
    for (const std::string& word : arguments) words.push_back(const_cast<char*>(word.c_str()));
    words.push_back(nullptr);
    int ends[2];
    if (pipe(ends) != 0) abort();
    process = fork();
    if (process == 0) {
        dup2(ends[1], STDOUT_FILENO);
        dup2(ends[1], STDERR_FILENO);
        execv(path.c_str(), words.data());
        _exit(127);
    }
    close(ends[1]);
    output = fdopen(ends[0], "r");
}

RunningProgram::~RunningProgram() {
    if (process > 0) {
        kill(process, SIGKILL);
        end();
    }
    fclose(output);
}

std::string RunningProgram::next(const std::string& word) {
    char line[1024];
    while (fgets(line, sizeof line, output) != nullptr) {
        const std::string text = line;
        if (text.starts_with(word + " ") || text == word + "\n") return line + word.size();
    }
    return "the program has ended";
}

pid_t RunningProgram::child(const std::string& called) const {
    const std::string children =
        "/proc/" + std::to_string(process) + "/task/" + std::to_string(process) + "/children";
    for (;;) {
        std::ifstream list(children);
        for (pid_t found; list >> found;) {
            std::string name;
            std::ifstream("/proc/" + std::to_string(found) + "/comm") >> name;
            if (name == called) return found;
        }
    }
}

int RunningProgram::end() {
    int status;
    if (waitpid(process, &status, 0) != process) return -1;
    process = 0;
    return status;
}

StateFolder::StateFolder() {
    char name[] = "/tmp/radio.XXXXXX";
    if (mkdtemp(name) == nullptr) abort();
    path = name;
}
StateFolder::~StateFolder() { std::filesystem::remove_all(path); }
