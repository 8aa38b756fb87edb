#include "tests/host/browser.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

namespace {

constexpr char CHROMIUM[] = "/usr/bin/chromium";
constexpr int COMMANDS_FD = 3, ANSWERS_FD = 4;

[[noreturn]] void becomeBrowser(int commands, int answers, const std::string& profile) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const int ends[] = {fcntl(commands, F_DUPFD, 10), fcntl(answers, F_DUPFD, 10)};
    const int nowhere = open("/dev/null", O_WRONLY);
    dup2(nowhere, STDOUT_FILENO);
    dup2(nowhere, STDERR_FILENO);
    dup2(ends[0], COMMANDS_FD);
    dup2(ends[1], ANSWERS_FD);
    close_range(ANSWERS_FD + 1, ~0u, 0);
    execl(CHROMIUM, CHROMIUM, "--headless", "--no-sandbox", "--remote-debugging-pipe",
          "--disable-gpu", "--disable-dev-shm-usage", "--disable-background-networking",
          "--hide-scrollbars", "--window-size=1280,900", ("--user-data-dir=" + profile).c_str(),
          nullptr);
    _exit(127);
}

}  // namespace

bool browser_IsInstalled() { return access(CHROMIUM, X_OK) == 0; }

Browser::Browser(const std::string& address) {
    int to[2], from[2];
    if (pipe2(to, O_CLOEXEC) != 0 || pipe2(from, O_CLOEXEC) != 0) abort();
    process = fork();
    if (process == 0) becomeBrowser(to[0], from[1], profile.path);
    close(to[0]);
    close(from[1]);
    commands = to[1];
    answers = fdopen(from[0], "r");
    const nlohmann::json target = call("Target.createTarget", {{"url", address}})["targetId"];
    session = call("Target.attachToTarget", {{"targetId", target}, {"flatten", true}})["sessionId"];
    call("Emulation.setFocusEmulationEnabled", {{"enabled", true}});
}

Browser::~Browser() {
    close(commands);  // which ends it
    while (fgetc(answers) != EOF) continue;
    fclose(answers);
    waitpid(process, nullptr, 0);
}

nlohmann::json Browser::call(const std::string& method, const nlohmann::json& parameters) {
    nlohmann::json command = {{"id", ++lastId}, {"method", method}, {"params", parameters}};
    if (!session.empty()) command["sessionId"] = session;
    const std::string text = command.dump();
    if (write(commands, text.c_str(), text.size() + 1) < 0) abort();
    for (;;) {
        std::string message;
        for (int byte; (byte = fgetc(answers)) > 0;) message += static_cast<char>(byte);
        nlohmann::json answer = nlohmann::json::parse(message);  // stops the test at its end
        if (answer["id"] == lastId) return answer["result"];
    }
}

nlohmann::json Browser::evaluate(const std::string& expression) {
    return call("Runtime.evaluate",
                {{"expression", expression}, {"returnByValue", true}})["result"]["value"];
}

void Browser::key(const std::string& name, const std::string& code, bool down) {
    call("Input.dispatchKeyEvent",
         {{"type", down ? "keyDown" : "keyUp"}, {"key", name}, {"code", code}});
}

void Browser::mouse(const std::string& selector, bool down) {
    const nlohmann::json middle =
        evaluate("(r => [r.x + r.width / 2, r.y + r.height / 2])(document.querySelector(`" +
                 selector + "`).getBoundingClientRect())");
    call("Input.dispatchMouseEvent", {{"type", down ? "mousePressed" : "mouseReleased"},
                                      {"x", middle[0]},
                                      {"y", middle[1]},
                                      {"button", "left"},
                                      {"clickCount", 1}});
}

void Browser::click(const std::string& selector) {
    mouse(selector, true);
    mouse(selector, false);
}

void Browser::savePicture(const std::string& name, int width, int height, int scale) {
    call("Emulation.setDeviceMetricsOverride",
         {{"width", width}, {"height", height}, {"deviceScaleFactor", scale}, {"mobile", false}});
    const std::string data = call("Page.captureScreenshot", {{"format", "png"}})["data"];
    setenv("PICTURE", runningProgram_Path((name + ".png").c_str()).c_str(), 1);
    FILE* decoder = popen("base64 -d >\"$PICTURE\"", "w");
    fputs(data.c_str(), decoder);
    pclose(decoder);
}
