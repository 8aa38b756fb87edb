// A radio as somebody starts it in a terminal, with a memory of its own.
#pragma once
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

// The radio's programs lie beside the one that tests.
inline std::string program(const char* name = "radio") {
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename(name);
}

class RunningRadio : public testing::Test {
  protected:
    void SetUp() override {
        char name[] = "/tmp/radio.XXXXXX";
        ASSERT_NE(mkdtemp(name), nullptr);
        state = name;
    }
    void TearDown() override {
        if (process > 0) kill(process, SIGKILL);
        std::filesystem::remove_all(state);
    }

    void start(const char* option = nullptr, const char* value = nullptr) {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        process = fork();
        if (process == 0) {
            dup2(ends[1], STDOUT_FILENO);
            dup2(ends[1], STDERR_FILENO);
            execl(program().c_str(), "radio", "--state", state.c_str(), option, value, nullptr);
            _exit(127);
        }
        close(ends[1]);
        output = fdopen(ends[0], "r");
    }

    // The rest of the next line that begins with a word.
    std::string next(const std::string& word) {
        char line[1024];
        while (fgets(line, sizeof line, output) != nullptr) {
            if (std::string(line).starts_with(word + " ")) return line + word.size();
        }
        return "the radio has ended";
    }

    pid_t radio() {  // the process that runs the firmware
        const std::string children =
            "/proc/" + std::to_string(process) + "/task/" + std::to_string(process) + "/children";
        pid_t child = 0;
        while (child == 0) {
            FILE* list = fopen(children.c_str(), "r");
            if (fscanf(list, "%d", &child) != 1) child = 0;
            fclose(list);
        }
        return child;
    }

    // The signal alone wouldn't do: the next one could overtake it.
    void stop(pid_t child) {
        kill(child, SIGSTOP);
        std::string status;
        while (status.find(") T ") == std::string::npos) {
            std::getline(std::ifstream("/proc/" + std::to_string(child) + "/stat"), status);
        }
    }

    int end() {
        int status;
        if (waitpid(process, &status, 0) != process) return -1;
        process = 0;
        return status;
    }

    std::string state;
    pid_t process = 0;
    FILE* output = nullptr;
};
