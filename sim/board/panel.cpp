#include "sim/board/panel.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "sim/air/air.h"
#include "sim/air/audioPage.h"
#include "sim/air/rfPage.h"
#include "sim/board/accelChip.h"
#include "sim/board/adcChip.h"
#include "sim/board/board.h"
#include "sim/board/buttons.h"
#include "sim/board/headChip.h"
#include "sim/board/pins.h"
#include "sim/board/rtcChip.h"
#include "sim/board/screenImage.h"
#include "sim/board/trace.h"
#include "sim/cpu/clock.h"
#include "sim/cpu/runEnd.h"

namespace {

constexpr size_t MOST_WORDS = 5;
constexpr unsigned IGNITION_PIN = 2;
constexpr unsigned ACCESSORY_KEY_A = 30;  // keys on the accessory: voltages, not buttons
constexpr unsigned ACCESSORY_KEY_B = 31;

struct Words {
    char text[128];
    const char* word[MOST_WORDS];
    size_t count;
};

// One numbered place for each setting that outlasts the radio's process.
enum Setting : unsigned {
    SETTING_NONE,
    SETTING_SELECTOR,
    SETTING_SWITCH,
    SETTING_SUPPLY,
    SETTING_KNOB,
    SETTING_TEMPERATURE,
    SETTING_ACCESSORY,
    SETTING_TILT,
    SETTING_BUTTONS,                       // one for each button
    SETTING_LINES = SETTING_BUTTONS + 32,  // one for each pin
    SETTING_COUNT = SETTING_LINES + 64,
};

constinit struct {
    int directory = -1;
    char kept[SETTING_COUNT][64];
    HostPort listener;
    HostPort client;
} self{};

bool number(const char* word, long low, long high, long* value) {
    char* end;
    errno = 0;
    *value = strtol(word, &end, 10);
    return end != word && *end == 0 && errno == 0 && *value >= low && *value <= high;
}

bool decimal(const char* word, double low, double high, double* value) {
    char* end;
    *value = strtod(word, &end);
    return end != word && *end == 0 && *value >= low && *value <= high;
}

bool oneOf(const char* word, const char* off, const char* on, bool* value) {
    *value = strcmp(word, on) == 0;
    return *value || strcmp(word, off) == 0;
}

// Each command gives the setting that it makes, or SETTING_NONE.

Setting settingAt(unsigned first, long place) {
    return static_cast<Setting>(first + static_cast<unsigned>(place));
}

Setting refuse(PanelAnswer& answer) {
    answer.refused = true;
    return SETTING_NONE;
}

Setting pressOrRelease(const char* word, bool pressed, PanelAnswer& answer) {
    long button;
    if (!number(word, 0, ACCESSORY_KEY_B, &button)) return refuse(answer);
    if (button == ACCESSORY_KEY_A || button == ACCESSORY_KEY_B) {
        const uint32_t pressedMv = button == ACCESSORY_KEY_A ? 970 : 1600;
        adcChip_Set(ADC_INPUT_ACCESSORY_KEYS, pressed ? pressedMv : 3000);
    } else if (BUTTONS >> button & 1) {
        buttons_Press(static_cast<unsigned>(button), pressed);
    } else {
        return refuse(answer);
    }
    return settingAt(SETTING_BUTTONS, button);
}

Setting press(const Words& words, PanelAnswer& answer) {
    return pressOrRelease(words.word[1], true, answer);
}
Setting release(const Words& words, PanelAnswer& answer) {
    return pressOrRelease(words.word[1], false, answer);
}

Setting selector(const Words& words, PanelAnswer& answer) {
    long position;
    if (!number(words.word[1], 1, SELECTOR_POSITIONS, &position)) return refuse(answer);
    buttons_TurnSelector(static_cast<unsigned>(position));
    return SETTING_SELECTOR;
}

Setting setSwitch(const Words& words, PanelAnswer& answer) {
    long position;
    if (!number(words.word[1], 1, SWITCH_POSITIONS, &position)) return refuse(answer);
    buttons_SetSwitch(static_cast<unsigned>(position));
    return SETTING_SWITCH;
}

Setting line(const Words& words, PanelAnswer& answer) {
    long pin, level;
    if (!number(words.word[1], 0, 63, &pin) || !number(words.word[2], 0, 1, &level)) {
        return refuse(answer);
    }
    pins_SetLevel(static_cast<uint32_t>(pin), level != 0);
    return settingAt(SETTING_LINES, pin);
}

Setting talk(const Words& words, PanelAnswer& answer) {
    bool on;
    if (!oneOf(words.word[1], "off", "on", &on)) return refuse(answer);
    buttons_Talk(on);
    return SETTING_NONE;  // whoever starts a radio again has let go of it
}

Setting ignition(const Words& words, PanelAnswer& answer) {
    bool on;
    if (!oneOf(words.word[1], "off", "on", &on)) return refuse(answer);
    pins_SetLevel(IGNITION_PIN, on);
    return settingAt(SETTING_LINES, IGNITION_PIN);
}

Setting supply(const Words& words, PanelAnswer& answer) {
    long millivolts;
    if (!number(words.word[1], 0, 30'000, &millivolts)) return refuse(answer);
    adcChip_SetSupply(static_cast<uint32_t>(millivolts));
    return SETTING_SUPPLY;
}

Setting knob(const Words& words, PanelAnswer& answer) {
    long percent;
    if (!number(words.word[1], 0, 100, &percent)) return refuse(answer);
    adcChip_SetKnob(static_cast<uint32_t>(percent));
    return SETTING_KNOB;
}

Setting temperature(const Words& words, PanelAnswer& answer) {
    long degrees;
    if (!number(words.word[1], -40, 120, &degrees)) return refuse(answer);
    adcChip_SetTemperature(static_cast<int>(degrees));
    return SETTING_TEMPERATURE;
}

Setting accessory(const Words& words, PanelAnswer& answer) {
    bool in;
    if (!oneOf(words.word[1], "out", "in", &in)) return refuse(answer);
    buttons_PlugAccessory(in);
    return SETTING_ACCESSORY;
}

Setting tilt(const Words& words, PanelAnswer& answer) {
    long axes[3];
    for (size_t i = 0; i < 3; i++) {
        if (!number(words.word[i + 1], -512, 511, &axes[i])) return refuse(answer);
    }
    accelChip_Set(static_cast<int16_t>(axes[0]), static_cast<int16_t>(axes[1]),
                  static_cast<int16_t>(axes[2]));
    return SETTING_TILT;
}

Setting leds(const Words&, PanelAnswer& answer) {
    const uint8_t lights = headChip_Port(0);
    char text[128];
    snprintf(text, sizeof text, "LED A %s, LED B %s, backlight %s, lamps %u and %u\n",
             lights & 4 ? "on" : "off", lights & 2 ? "on" : "off", lights & 1 ? "on" : "off",
             static_cast<unsigned>(board_Lamp(0)), static_cast<unsigned>(board_Lamp(1)));
    answer.text = text;
    return SETTING_NONE;
}

Setting screen(const Words& words, PanelAnswer& answer) {
    if (words.count == 1) {
        answer.text = headChip_ScreenOn() ? screenImage_Text() : "the display is off\n";
    } else if (strcmp(words.word[1], "png") == 0) {  // the client's form of "screen FILE.png"
        answer.text = screenImage_Png();
    } else {
        return refuse(answer);
    }
    return SETTING_NONE;
}

Setting rf(const Words&, PanelAnswer& answer) {
    answer.text = rfPage_Text();
    return SETTING_NONE;
}

Setting audio(const Words&, PanelAnswer& answer) {
    answer.text = audioPage_Text();
    return SETTING_NONE;
}

Setting air(const Words&, PanelAnswer& answer) {
    answer.text = air_Text();
    return SETTING_NONE;
}

Setting carrier(const Words& words, PanelAnswer& answer) {
    double mhz = 0, dbm = 0, tone = 0;
    const bool ends = words.count == 2 && strcmp(words.word[1], "off") == 0;
    const bool hasTone = words.count == 5 && strcmp(words.word[3], "tone") == 0 &&
                         decimal(words.word[4], 60, 300, &tone);
    const bool begins = (words.count == 3 || hasTone) && decimal(words.word[1], 1, 3000, &mhz) &&
                        decimal(words.word[2], -128, 30, &dbm);
    if (!ends && !begins) return refuse(answer);
    air_PutTestCarrier(static_cast<uint32_t>(lround(mhz * 1e6)),
                       static_cast<int16_t>(lround(dbm * 10)),
                       static_cast<uint16_t>(lround(tone * 10)));
    return SETTING_NONE;
}

Setting trace(const Words& words, PanelAnswer& answer) {
    bool on;
    if (!oneOf(words.word[1], "off", "on", &on)) return refuse(answer);
    if (!on) {
        trace_Stop();
        return SETTING_NONE;
    }
    char path[64] = "trace.txt";
    if (self.directory >= 0) {
        snprintf(path, sizeof path, "/proc/self/fd/%d/trace.txt", self.directory);
    }
    trace_Start(path);
    answer.text = trace_IsOn() ? "writing trace.txt in the state directory\n"
                               : "trace.txt can't be written in the state directory\n";
    return SETTING_NONE;
}

Setting cut(const Words&, PanelAnswer&) { runEnd_Leave(RUN_END_POWER_CUT); }

struct Command {
    const char* name;
    const char* arguments;
    size_t fewest;
    size_t most;
    Setting (*run)(const Words& words, PanelAnswer& answer);
    const char* what;
};
constexpr Command commands[] = {
    {"press", "N", 1, 1, press, "a button, 0 to 14 or 16 to 21; 30 and 31: the accessory's keys"},
    {"release", "N", 1, 1, release, "lets it go"},
    {"selector", "N", 1, 1, selector, "the rotary selector, 1 to 16"},
    {"switch", "N", 1, 1, setSwitch, "the switch, 1 to 3"},
    {"line", "PIN 0|1", 2, 2, line, "the level at a pin, 0 to 63"},
    {"talk", "on|off", 1, 1, talk, "the accessory's talk key"},
    {"ignition", "on|off", 1, 1, ignition, "the radio goes off and on with it"},
    {"supply", "mV", 1, 1, supply, "0 to 30000; outside 5750 to 9000 the radio goes off"},
    {"knob", "N", 1, 1, knob, "turns the volume knob, 0 to 100"},
    {"temp", "C", 1, 1, temperature, "-40 to 120"},
    {"accessory", "in|out", 1, 1, accessory, "plugs one in"},
    {"tilt", "X Y Z", 3, 3, tilt, "-512 to 511, 256 is one g; upright: -256 0 0"},
    {"leds", "", 0, 0, leds, "shows the lights"},
    {"screen", "[FILE.png]", 0, 1, screen, "shows the display, or writes it to a file"},
    {"audio", "", 0, 0, audio, "says whether the speaker is open, how loud and what is heard"},
    {"rf", "", 0, 0, rf, "shows receiver and transmitter, as their hardware is set"},
    {"air", "", 0, 0, air, "shows who sends where, and how strong"},
    {"carrier", "MHz dBm", 1, 4, carrier,
     "puts one on the air, with a tone: MHz dBm tone HZ; or: off"},
    {"trace", "on|off", 1, 1, trace, "writes what passes between processor, chips and DSP"},
    {"cut", "", 0, 0, cut, "takes the supply away at once, and gives it back"},
};

std::string describe(const Command& command) {
    char row[160];
    snprintf(row, sizeof row, "%-9s %-10s  %s\n", command.name, command.arguments, command.what);
    return row;
}

std::string list() {
    std::string text;
    for (const Command& command : commands) text += describe(command);
    return text;
}

void split(const char* command, Words& words) {
    words = {};
    snprintf(words.text, sizeof words.text, "%s", command);
    char* rest = words.text;
    while (char* word = strtok_r(rest, " \t\r\n", &rest)) {
        if (words.count < MOST_WORDS) words.word[words.count] = word;
        words.count++;
    }
}

void keep(Setting setting, const Words& words) {
    if (setting == SETTING_NONE) return;
    std::string text;
    for (size_t i = 0; i < words.count; i++) text += std::string(i ? " " : "") + words.word[i];
    snprintf(self.kept[setting], sizeof self.kept[setting], "%s", text.c_str());
    if (self.directory < 0) return;

    const int fd = openat(self.directory, "board.new", O_WRONLY | O_CREAT | O_TRUNC, 0644);
    FILE* file = fd < 0 ? nullptr : fdopen(fd, "w");
    bool written = file != nullptr;
    for (const char* line : self.kept) {
        if (written && *line != 0) written = fprintf(file, "%s\n", line) > 0;
    }
    if (file != nullptr && fclose(file) != 0) written = false;
    if (!written || renameat(self.directory, "board.new", self.directory, "board") != 0) {
        fprintf(stderr, "the board's settings can't be kept: %s\n", strerror(errno));
    }
}

void takeKeptSettings(int directory) {
    const int fd = openat(directory, "board", O_RDONLY);
    FILE* file = fd < 0 ? nullptr : fdopen(fd, "r");
    if (file == nullptr) return;
    char command[64];
    while (fgets(command, sizeof command, file) != nullptr) panel_Do(command);
    fclose(file);
}

// --- The socket. An answer begins with one of these.

constexpr char DONE[] = "+";
constexpr char REFUSED[] = "-";

sockaddr_un addressIn(int directory) {  // short, however long the directory's own path is
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    snprintf(address.sun_path, sizeof address.sun_path, "/proc/self/fd/%d/panel", directory);
    return address;
}

void closeClient() {
    if (!self.client.attached) return;
    simClock_Detach(&self.client);
    close(self.client.fd);
}

void onCommand(HostPort* port, short) {
    char command[256];
    const ssize_t length = recv(port->fd, command, sizeof command - 1, 0);
    if (length > 0) {
        command[length] = 0;
        const PanelAnswer answer = panel_Do(command);
        const std::string message = (answer.refused ? REFUSED : DONE) + answer.text;
        if (send(port->fd, message.data(), message.size(), MSG_NOSIGNAL) < 0) {
            fprintf(stderr, "panel: %s\n", strerror(errno));
        }
    }
    closeClient();
}

// One at a time: a new one ends one that says nothing.
void onClient(HostPort* port, short) {
    const int fd = accept4(port->fd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (fd < 0) return;
    closeClient();
    self.client = {.fd = fd, .events = POLLIN, .ready = onCommand};
    simClock_Attach(&self.client);
}

}  // namespace

bool panel_Open(const char* stateDirectory) {
    const int directory = open(stateDirectory, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (directory < 0) return false;
    takeKeptSettings(directory);
    self.directory = directory;
    const int fd = socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    const sockaddr_un address = addressIn(directory);
    unlinkat(directory, "panel", 0);  // of the run before
    if (fd < 0 || bind(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(fd, 8) != 0) {
        return false;
    }
    self.listener = {.fd = fd, .events = POLLIN, .ready = onClient};
    simClock_Attach(&self.listener);
    return true;
}

PanelAnswer panel_Do(const char* text) {
    Words words;
    split(text, words);
    if (words.count == 0) return {list(), false};
    for (const Command& command : commands) {
        if (strcmp(command.name, words.word[0]) != 0) continue;
        PanelAnswer answer{};
        if (words.count <= command.fewest || words.count > command.most + 1) {
            answer.refused = true;
        } else {
            keep(command.run(words, answer), words);
        }
        if (answer.refused) answer.text = describe(command);
        return answer;
    }
    return {std::string("there is no command '") + words.word[0] + "'\n" + list(), true};
}

int panel_Client(const char* stateDirectory, int count, const char* const* words) {
    std::string command;
    for (int i = 0; i < count; i++) command += std::string(words[i]) + " ";
    const char* image = count == 2 && strcmp(words[0], "screen") == 0 ? words[1] : nullptr;
    if (image != nullptr) command = "screen png";

    const int directory = open(stateDirectory, O_RDONLY | O_DIRECTORY);
    const int fd = socket(AF_UNIX, SOCK_STREAM, 0);
    const sockaddr_un address = addressIn(directory);
    if (directory < 0 ||
        connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        fprintf(stderr, "no radio runs on %s\n", stateDirectory);
        return 1;
    }
    const timeval patience{.tv_sec = 10, .tv_usec = 0};
    setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    std::string answer;
    char part[4096];
    ssize_t length = send(fd, command.data(), command.size() + 1, MSG_NOSIGNAL);
    while (length > 0 && (length = recv(fd, part, sizeof part, 0)) > 0) {
        answer.append(part, static_cast<size_t>(length));
    }
    if (answer.empty()) {  // also after "cut"
        if (length == 0) return 0;
        fprintf(stderr, "the radio doesn't answer\n");
        return 1;
    }
    const bool refused = answer[0] == REFUSED[0];
    FILE* file = refused ? stderr : stdout;
    if (image != nullptr && !refused) file = fopen(image, "wb");
    const size_t size = answer.size() - 1;
    const bool written = file != nullptr && fwrite(answer.data() + 1, 1, size, file) == size;
    if (!written || fflush(file) != 0) {
        fprintf(stderr, "%s: %s\n", image != nullptr ? image : "output", strerror(errno));
        return 1;
    }
    return refused ? 2 : 0;
}
