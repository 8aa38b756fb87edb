// The front panel from outside: ./radio panel, the page's server, and the page in a browser.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <list>
#include <optional>

#include "tests/host/browser.h"
#include "tools/panel/radioLink.h"

namespace {

constexpr int PATIENCE_MS = 30'000;

template <class Condition>
bool comesTrue(Condition condition) {
    for (const Moment end = moment_After(PATIENCE_MS); moment_After(0) < end; usleep(20'000)) {
        if (condition()) return true;
    }
    return false;
}

bool has(const std::string& text, const std::string& part) { return text.find(part) != text.npos; }

struct Radio {
    Radio(const StateFolder& folder, const std::string& name, const char* unit)
        : directory(folder.path + "/" + name) {
        setenv("XDG_RUNTIME_DIR", folder.path.c_str(), 1);  // an air of its own
        program.emplace("radio", std::vector<std::string>{"--air", "page", "--state", directory,
                                                          "--unit", unit});
        EXPECT_EQ(sscanf(program->next("panel").c_str(), " http://127.0.0.1:%hu/", &port), 1);
        host = "127.0.0.1:" + std::to_string(port);
        id = std::to_string(program->process);
    }

    std::string ask(const std::string& command) const {
        RadioLink link(directory, command);
        link.waitUntil(moment_After(PATIENCE_MS));
        return link.answer;
    }
    bool comesToSay(const std::string& command, const std::string& part) const {
        return comesTrue([&] { return has(ask(command), part); });
    }
    bool comesUp() const { return comesToSay("rf", "440.1000"); }

    int connect() const {
        const int connection = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
        EXPECT_EQ(
            ::connect(connection, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        return connection;
    }
    std::string http(const std::string& line, const std::string& headers,
                     const std::string& body = "") const {
        const std::string request = line + " HTTP/1.0\r\n" + headers +
                                    "\r\nContent-Length: " + std::to_string(body.size()) +
                                    "\r\n\r\n" + body;
        const int connection = connect();
        send(connection, request.data(), request.size(), MSG_NOSIGNAL);
        std::string answer;
        char part[4096];
        for (ssize_t size; (size = read(connection, part, sizeof part)) > 0;)
            answer.append(part, size);
        close(connection);
        return answer;
    }
    nlohmann::json radios() const {
        const std::string answer = http("GET /radios", "Host: " + host);
        return nlohmann::json::parse(answer.substr(answer.find("\r\n\r\n")));
    }

    std::string directory;
    std::optional<RunningProgram> program;
    uint16_t port;
    std::string host;
    std::string id;
};

struct Page : testing::Test {
    StateFolder folder;
    Radio a{folder, "a", "1"};
};

struct Said {
    std::string text;
    int exitCode;
};
Said saidBy(RunningProgram& program) {
    std::string text;
    for (int byte; (byte = fgetc(program.output)) != EOF;) text += static_cast<char>(byte);
    const int status = program.end();
    return {text, WEXITSTATUS(status)};
}

}  // namespace

TEST_F(Page, CommandsAreAnsweredAlsoManyAtOnce) {
    ASSERT_TRUE(a.comesToSay("screen", "Simplex"));
    const std::string picture = folder.path + "/a.png";
    const struct {
        std::vector<std::string> words;
        std::string says;
        int exitCode;
    } cases[] = {
        {{"panel", "--state", "/nowhere"}, "NAME [down|up]", 0},
        {{"panel", "key", "--help"}, "NAME [down|up]", 0},
        {{"panel", "leds", "--state", "/nowhere"}, "these run: --state " + a.directory, 1},
        {{"panel", "--state", a.directory, "key", "down"}, "", 0},
        {{"panel", "--state", a.directory, "screen"}, "Repeater", 0},
        {{"panel", "--state", a.directory, "carrier", "440.2", "-70"}, "", 0},
        {{"panel", "--state", a.directory, "audio"}, "speaker open", 0},
        {{"panel", "key", "menu", "--state", a.directory}, "left right up down", 2},
        {{"panel", "--state", a.directory, "screen", "/nowhere/a.png"}, "No such file", 1},
        {{"panel", "--state", a.directory, "screen", picture}, "", 0},
        {{"--panel", std::to_string(a.port), "--state", folder.path + "/b"}, "in use", 1},
    };
    for (const auto& row : cases) {
        RunningProgram program("radio", row.words);
        const Said said = saidBy(program);
        EXPECT_TRUE(has(said.text, row.says)) << said.text;
        EXPECT_EQ(said.exitCode, row.exitCode) << said.text;
    }
    std::string signature;
    std::ifstream(picture) >> signature;
    EXPECT_EQ(signature, "\x89PNG");

    std::list<RadioLink> links;
    for (int i = 0; i < 100; i++) links.emplace_back(a.directory, "leds");
    for (RadioLink& link : links) EXPECT_EQ(link.waitUntil(moment_After(PATIENCE_MS)), LINK_DONE);
}

TEST_F(Page, OtherPagesAndOtherCommandsGetNothing) {
    ASSERT_TRUE(a.comesUp());
    const std::string own = "Host: " + a.host, post = "POST /radios/" + a.id;
    const std::string local = "localhost:" + std::to_string(a.port);
    const struct {
        std::string line, headers, body, status;
    } cases[] = {
        {post, own + "\r\nOrigin: http://" + a.host, "knob 10", "20"},
        {"GET /", "Host: " + local + "\r\nOrigin: http://" + local, "", "200"},
        {post, own + "\r\nOrigin: http://elsewhere.example", "knob 90", "403"},
        {post, own + "\r\nOrigin: null", "knob 90", "403"},
        {post, own + "\r\nOrigin: http://" + a.host + ".example", "knob 90", "403"},
        {post, "Host: elsewhere.example:" + std::to_string(a.port), "knob 90", "403"},
        {"GET /favicon.ico", own, "", "200"},
        {"GET /radios", "Accept: */*", "", "403"},
        {"OPTIONS /radios", own, "", "403"},
        {post, own, "trace on", "403"},
        {post, own, "talk on", "403"},
        {post, own, "", "403"},
        {post, own, "knob 90" + std::string(250, ' '), "413"},
        {"POST /radios/1", own, "knob 90", "404"},
        {"GET /../board", own, "", "404"},
    };
    const int stalled = a.connect();
    for (const auto& row : cases) {
        const std::string answer = a.http(row.line, row.headers, row.body);
        EXPECT_TRUE(has(answer.substr(0, 12), " " + row.status)) << row.headers << "\n" << answer;
        EXPECT_TRUE(has(answer, "frame-ancestors 'none'") && has(answer, "nosniff")) << answer;
        EXPECT_FALSE(has(answer, "Access-Control")) << answer;
    }
    close(stalled);
    EXPECT_TRUE(a.comesToSay("state", "knob 10\n"));
    EXPECT_TRUE(comesTrue([&] { return has(a.http(post, own, "key menu"), " 400 "); }));
}

TEST_F(Page, ComesBackWhenItsServerIsKilled) {
    const pid_t server = a.program->child("radio_panel");
    kill(server, SIGKILL);
    EXPECT_TRUE(has(a.http("GET /radios", "Host: " + a.host), " 200 "));
    EXPECT_NE(a.program->child("radio_panel"), server);
}

TEST_F(Page, AKeyIsLetGoWithoutItsPageAndAStalledRadioHoldsUpNoOther) {
    Radio b(folder, "b", "2");
    ASSERT_TRUE(a.comesUp() && b.comesUp());
    EXPECT_TRUE(comesTrue([&] {
        a.http("POST /radios/" + b.id, "Host: " + a.host, "key talk down");
        return has(b.ask("air"), "440.1000");
    }));
    EXPECT_TRUE(b.comesToSay("air", "nobody sends"));

    const pid_t firmware = b.program->child();
    const auto run = [&](bool second) {
        const nlohmann::json radios = a.radios();
        return radios.size() == 2 && radios[0]["running"] && radios[1]["running"] == second;
    };
    kill(firmware, SIGSTOP);
    EXPECT_TRUE(comesTrue([&] { return run(false); }));
    kill(firmware, SIGKILL);
    EXPECT_TRUE(comesTrue([&] { return run(true); }));
    b.program.reset();
    EXPECT_EQ(a.radios().size(), 1u);
}

TEST_F(Page, InABrowserOneRadioTalksToTheOther) {
    if (!browser_IsInstalled()) GTEST_SKIP() << "it needs Debian's chromium";
    const Radio b(folder, "b", "2");
    ASSERT_TRUE(a.comesUp() && b.comesUp());
    Browser browser("http://" + a.host + "/");
    const auto of = [](const Radio& radio) { return "[data-radio='" + radio.id + "']"; };
    const auto comesToShow = [&](const std::string& selector) {
        return comesTrue([&] {
            return browser.evaluate("document.querySelector(`" + selector + "`) != null") == true;
        });
    };
    const auto canvasIsTheDisplay = [&](const Radio& radio) {
        return browser.evaluate(
                   "(dots => Array.from({length: 1920}, (_, i) => [3, 7, 11, 15]"
                   ".reduce((n, k) => 2 * n + !!dots[16 * i + k], 0).toString(16))"
                   ".join(''))(document.querySelector(`" +
                   of(radio) +
                   " canvas`)"
                   ".getContext('2d').getImageData(0, 0, 128, 60).data)") ==
               radioLink_Fields(radio.ask("state"))["pixels"];
    };
    ASSERT_TRUE(comesToShow(of(b) + ".led-a"));

    ASSERT_TRUE(a.comesToSay("screen", "Simplex") && b.comesToSay("screen", "Simplex"));
    browser.key("Enter", "Enter", true);
    browser.key("Enter", "Enter", false);
    EXPECT_TRUE(a.comesToSay("screen", "[Channels]"));
    EXPECT_TRUE(comesTrue([&] { return canvasIsTheDisplay(a); }));
    browser.click(of(a) + " [data-key=left]");
    EXPECT_TRUE(a.comesToSay("screen", "Simplex"));
    browser.click(of(b) + " [data-key=right]");
    EXPECT_TRUE(b.comesToSay("screen", "[Channels]"));
    browser.click(of(a) + " canvas");

    browser.key(" ", "Space", true);
    EXPECT_TRUE(b.comesToSay("audio", "440.1000"));
    EXPECT_TRUE(comesToShow(of(b) + ".sounds"));
    browser.savePicture("page-wide", 1200, 740, 2);
    browser.savePicture("page-narrow", 360, 1900);
    EXPECT_EQ(browser.evaluate("document.documentElement.scrollWidth"), 360);
    browser.savePicture("page-large", 1920, 1150);
    browser.key(" ", "Space", false);
    EXPECT_TRUE(b.comesToSay("audio", "speaker closed"));
    EXPECT_TRUE(comesTrue([&] { return canvasIsTheDisplay(b); }));

    browser.click(of(b) + " .power");
    EXPECT_TRUE(b.comesToSay("state", "ignition off"));
    EXPECT_TRUE(comesToShow(of(b) + ".dark"));
    browser.savePicture("page-off", 1366, 700);
    a.program.reset();  // the page is its
    EXPECT_TRUE(comesToShow("#lost:not([hidden])"));
}
