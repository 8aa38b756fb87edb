#include "sim/board/panel.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <sstream>
#include <vector>

#include "platform/osClock.h"
#include "sim/air/air.h"
#include "sim/air/audioPage.h"
#include "sim/air/rfPage.h"
#include "sim/bluetooth/btPage.h"
#include "sim/board/accelChip.h"
#include "sim/board/adcChip.h"
#include "sim/board/buttons.h"
#include "sim/board/gnssChip.h"
#include "sim/board/headChip.h"
#include "sim/board/keypad.h"
#include "sim/board/panelProtocol.h"
#include "sim/board/pins.h"
#include "sim/board/screenImage.h"
#include "sim/board/screenText.h"
#include "sim/board/trace.h"
#include "sim/cpu/clock.h"
#include "sim/cpu/runEnd.h"
#include "sim/dsp/speechDetector.h"

namespace {

constexpr size_t MOST_WORDS = 5;
constexpr size_t MOST_CLIENTS = 64;
constexpr unsigned IGNITION_PIN = 2;
constexpr long LEAST_SUPPLY_MV = 3000;  // with less no processor runs
constexpr long LONGEST_OFF_MS = 86'400'000;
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
    SETTING_GNSS_SKY,
    SETTING_GNSS_GENERATION,
    SETTING_BLUETOOTH,
    SETTING_BUTTONS = SETTING_BLUETOOTH + BT_PAGE_SETTINGS,  // one for each button
    SETTING_LINES = SETTING_BUTTONS + 32,                    // one for each pin
    SETTING_KEYS = SETTING_LINES + 64,  // one for each key; from here on not in the directory
    SETTING_COUNT = SETTING_KEYS + 32,
};
using Kept = char[SETTING_COUNT][64];
constinit Kept ownSettings{};

constinit struct {
    int directory = -1;
    Kept* kept = &ownSettings;  // or memory that all starts share
    HostPort listener;
    HostPort clients[MOST_CLIENTS];
    size_t nextClient;
    RawTime workedAt;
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

Setting key(const Words& words, PanelAnswer& answer) {
    KeypadMove move = KEYPAD_TAP;
    if (words.count == 3) {
        bool down;
        if (!oneOf(words.word[2], "up", "down", &down)) return refuse(answer);
        move = down ? KEYPAD_DOWN : KEYPAD_UP;
    }
    switch (keypad_Move(words.word[1], move)) {
        case KEYPAD_TAKEN:
            return move == KEYPAD_TAP ? SETTING_NONE
                                      : settingAt(SETTING_KEYS, keypad_Button(words.word[1]));
        case KEYPAD_NO_SUCH_KEY:
            answer.text = std::string("there is no key '") + words.word[1] +
                          "'; these are there:\n" + keypad_Names() + "\n";
            break;
        case KEYPAD_TOO_MANY:
            answer.text = "too many keys wait already\n";
            break;
    }
    return refuse(answer);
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
    if (!number(words.word[1], 0, 63, &pin)) return refuse(answer);
    if (words.count == 2) {
        const bool isHigh = pins_Shown(static_cast<uint32_t>(pin));
        answer.text = "pin " + std::to_string(pin) + (isHigh ? ": 1\n" : ": 0\n");
        return SETTING_NONE;
    }
    if (!number(words.word[2], 0, 1, &level)) return refuse(answer);
    pins_SetLevel(static_cast<uint32_t>(pin), level != 0);
    return settingAt(SETTING_LINES, pin);
}

Setting talk(const Words& words, PanelAnswer& answer) {
    bool on;
    if (!oneOf(words.word[1], "off", "on", &on)) return refuse(answer);
    buttons_Talk(on);
    return settingAt(SETTING_KEYS, keypad_Button("talk"));
}

Setting speak(const Words& words, PanelAnswer& answer) {
    bool on;
    if (!oneOf(words.word[1], "off", "on", &on)) return refuse(answer);
    speechDetector_Speak(on);
    return SETTING_NONE;
}

Setting ignition(const Words& words, PanelAnswer& answer) {
    static constinit SimEvent back{.run = [](SimEvent*) { panel_Do("ignition on"); }};
    bool on;
    long offMs = 0;
    if (!oneOf(words.word[1], "off", "on", &on)) return refuse(answer);
    if (words.count == 3 && (on || !number(words.word[2], 1, LONGEST_OFF_MS, &offMs)))
        return refuse(answer);
    pins_SetLevel(IGNITION_PIN, on);
    simClock_Cancel(&back);
    if (offMs != 0)
        simClock_At(&back, simClock_Now() + osClock_MsToRaw(static_cast<uint64_t>(offMs)));
    return settingAt(SETTING_LINES, IGNITION_PIN);
}

// Once the command is answered. A radio that starts without a supply waits for it.
void loseSupply() {
    static constinit SimEvent loss{.run = [](SimEvent*) { runEnd_Leave(RUN_END_POWER_CUT); }};
    simClock_At(&loss, simClock_Now() + SIM_TICK);
}

Setting supply(const Words& words, PanelAnswer& answer) {
    long millivolts;
    if (!number(words.word[1], 0, 30'000, &millivolts)) return refuse(answer);
    adcChip_SetSupply(static_cast<uint32_t>(millivolts));
    if (millivolts < LEAST_SUPPLY_MV && self.directory >= 0) loseSupply();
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

Setting gnssFix(const Words& words, PanelAnswer& answer) {
    constexpr double NEAR_POLE = 89.99999, NEAR_DATE_LINE = 179.99999;
    GnssPlace place{};
    if (!decimal(words.word[2], -NEAR_POLE, NEAR_POLE, &place.latitude)) {
        answer.text = "a latitude lies between -90 and 90 degrees\n";
    } else if (!decimal(words.word[3], -NEAR_DATE_LINE, NEAR_DATE_LINE, &place.longitude)) {
        answer.text = "a longitude lies between -180 and 180 degrees\n";
    } else if (words.count == 5 && !decimal(words.word[4], -1000, 30'000, &place.metres)) {
        answer.text = "a height is -1000 to 30000 metres\n";
    } else {
        gnssChip_SetPlace(place);
        return SETTING_GNSS_SKY;
    }
    return refuse(answer);
}

Setting gnss(const Words& words, PanelAnswer& answer) {
    if (words.count == 1) {
        answer.text = gnssChip_Text();
        return SETTING_NONE;
    }
    if (words.count >= 4 && strcmp(words.word[1], "fix") == 0) return gnssFix(words, answer);
    bool isSilent;
    if (words.count == 2 && oneOf(words.word[1], "none", "silent", &isSilent)) {
        gnssChip_SetSky(isSilent ? GNSS_SILENT : GNSS_NO_FIX);
        return SETTING_GNSS_SKY;
    }
    long generation;
    if (words.count != 3 || strcmp(words.word[1], "type") != 0 ||
        !number(words.word[2], 1, 2, &generation)) {
        return refuse(answer);
    }
    gnssChip_SetGeneration(static_cast<unsigned>(generation));
    return SETTING_GNSS_GENERATION;
}

enum Light : uint8_t { LIGHT_BACKLIGHT = 1, LIGHT_LED_B = 2, LIGHT_LED_A = 4 };
const char* onOrOff(bool on) { return on ? "on" : "off"; }
const char* lit(Light light) { return onOrOff(headChip_Port(0) & light); }

Setting leds(const Words&, PanelAnswer& answer) {
    char text[128];
    snprintf(text, sizeof text, "LED A %s, LED B %s, backlight %s\n", lit(LIGHT_LED_A),
             lit(LIGHT_LED_B), lit(LIGHT_BACKLIGHT));
    answer.text = text;
    return SETTING_NONE;
}

Setting screen(const Words& words, PanelAnswer& answer) {  // tools/panel writes the pictures
    const bool dots = words.count == 2;
    if (dots && strcmp(words.word[1], "dots") != 0) return refuse(answer);
    answer.text = dots ? screenImage_Dots() : screenText_Read();
    if (!headChip_ScreenOn()) answer.text = "the display is off\n";
    return SETTING_NONE;
}

Setting state(const Words&, PanelAnswer& answer) {
    const RawTime still = simClock_Now() - std::max(self.workedAt, headChip_DrawnAt());
    std::ostringstream text;
    text << "pixels " << screenImage_Hex() << "\n";
    std::istringstream lines(screenText_Read());
    for (std::string row; getline(lines, row);) text << "text " << row << "\n";
    text << "backlight " << lit(LIGHT_BACKLIGHT) << "\n"
         << "contrast " << unsigned{headChip_Contrast()} << "\n"
         << "ledA " << lit(LIGHT_LED_A) << "\n"
         << "ledB " << lit(LIGHT_LED_B) << "\n"
         << "speaker " << audioPage_Text()  //
         << "knob " << adcChip_Knob() << "\n"
         << "selector " << buttons_Selector() << "\n"
         << "ignition " << onOrOff(pins_Level(IGNITION_PIN)) << "\n"
         << "still " << still * 10 / SIM_TICK << "\n";  // ms since it was worked or drew
    answer.text = text.str();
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

Setting away(const Words& words, PanelAnswer& answer) {
    bool isAway;
    if (!oneOf(words.word[1], "off", "on", &isAway)) return refuse(answer);
    air_SetAway(isAway);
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

Setting page(const Words& words, PanelAnswer& answer) {
    std::vector<AirTestTone> tones;
    for (size_t i = 1; i < words.count; i++) {
        AirTestTone tone;
        char rest;
        if (sscanf(words.word[i], "%4hu:%4hu%c", &tone.bits, &tone.ms, &rest) != 2) {
            return refuse(answer);
        }
        tones.push_back(tone);
    }
    if (!air_SendTestTones(tones)) answer.text = "Nothing was sent: put a carrier on first.\n";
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

Setting bluetooth(const Words& words, PanelAnswer& answer) {
    const auto setting = btPage_Do({words.word + 1, words.count - 1}, answer);
    return setting ? settingAt(SETTING_BLUETOOTH, *setting) : SETTING_NONE;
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
    {"key", "NAME [down|up]", 1, 2, key,
     "0 to 9, star, hash, left, right, up, down, f1 to f4, emergency, talk"},
    {"press", "N", 1, 1, press, "a button, 0 to 14 or 16 to 21; 30 and 31: the accessory's keys"},
    {"release", "N", 1, 1, release, "lets it go"},
    {"selector", "N", 1, 1, selector, "the rotary selector, 1 to 16"},
    {"switch", "N", 1, 1, setSwitch, "the switch, 1 to 3"},
    {"line", "PIN [0|1]", 1, 2, line, "sets or shows a pin, 0 to 63; the connector has 32 to 39"},
    {"speak", "on|off", 1, 1, speak, "somebody talks into the microphone, for hands-free keying"},
    {"talk", "on|off", 1, 1, talk, "the accessory's talk key"},
    {"ignition", "on|off [ms]", 1, 2, ignition,
     "the radio goes off and on with it; with a time it comes back"},
    {"supply", "mV", 1, 1, supply,
     "0 to 30000; outside 6000 to 9000 it is off until the ignition turns or a line wakes it"},
    {"knob", "N", 1, 1, knob, "turns the volume knob, 0 to 100"},
    {"temp", "C", 1, 1, temperature, "-40 to 120"},
    {"accessory", "in|out", 1, 1, accessory, "plugs one in"},
    {"tilt", "X Y Z", 3, 3, tilt, "-512 to 511, 256 is one g; upright: -256 0 0"},
    {"gnss", "[WHAT]", 0, 4, gnss,
     "shows the satellite receiver, or sets it: fix LAT LON [METRES], none, silent, type 1|2"},
    {"leds", "", 0, 0, leds, "shows the lights"},
    {"screen", "[dots|FILE.png]", 0, 1, screen, "the display's text, its dots, or a picture of it"},
    {"state", "", 0, 0, state, "all that the radio's page shows"},
    {"audio", "", 0, 0, audio, "says whether the speaker is open, how loud and what is heard"},
    {"rf", "", 0, 0, rf, "shows receiver and transmitter, as their hardware is set"},
    {"air", "", 0, 0, air, "shows who sends where, and how strong"},
    {"away", "on|off", 1, 1, away, "takes the radio out of everybody's reach"},
    {"carrier", "MHz dBm", 1, 4, carrier,
     "puts one on the air, with a tone: MHz dBm tone HZ; or: off"},
    {"page", "TONE:MS ...", 1, 4, page, "sends paging tones 1 to 4 on that carrier; 0 is a gap"},
    {"bt", "[WHAT NAME]", 0, 3, bluetooth,
     "Bluetooth devices: near, away, connect, drop, audio-off; talk NAME on|off"},
    {"trace", "on|off", 1, 1, trace, "writes what passes between processor, chips and DSP"},
    {"cut", "", 0, 0, cut, "takes the supply away at once, and gives it back"},
};

std::string describe(const Command& command) {
    char row[160];
    snprintf(row, sizeof row, "%-9s %-15s  %s\n", command.name, command.arguments, command.what);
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
    char(&kept)[64] = (*self.kept)[setting];
    snprintf(kept, sizeof kept, "%s", text.c_str());
    if (self.directory < 0 || setting >= SETTING_KEYS) return;

    const int fd = openat(self.directory, "board.new", O_WRONLY | O_CREAT | O_TRUNC, 0644);
    FILE* file = fd < 0 ? nullptr : fdopen(fd, "w");
    bool written = file != nullptr;
    for (unsigned i = 0; i < SETTING_KEYS; i++) {
        const char* line = (*self.kept)[i];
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

void repeat(unsigned setting) {
    const std::string command = (*self.kept)[setting];
    if (!command.empty()) panel_Do(command.c_str());
}

// --- The socket

void closeClient(HostPort* client) {
    if (!client->attached) return;
    simClock_Detach(client);
    close(client->fd);
}

void onCommand(HostPort* port, short) {
    char command[256];
    const ssize_t length = recv(port->fd, command, sizeof command - 1, 0);
    if (length < 0 && errno == EAGAIN) return;
    if (length > 0) {
        command[length] = 0;
        const PanelAnswer answer = panel_Do(command);
        const std::string message = (answer.refused ? PANEL_REFUSED : PANEL_DONE) + answer.text;
        if (send(port->fd, message.data(), message.size(), MSG_NOSIGNAL) < 0 && errno != EPIPE) {
            fprintf(stderr, "panel: %s\n", strerror(errno));
        }
    }
    closeClient(port);
}

// When all places are taken by clients that say nothing, they go in turn.
HostPort* placeForClient() {
    for (HostPort& client : self.clients) {
        if (!client.attached) return &client;
    }
    HostPort* silent = &self.clients[self.nextClient++ % MOST_CLIENTS];
    closeClient(silent);
    return silent;
}

void onClient(HostPort* port, short) {
    const int fd = accept4(port->fd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (fd < 0) return;
    HostPort* client = placeForClient();
    *client = {.fd = fd, .events = POLLIN, .ready = onCommand};
    simClock_Attach(client);
    onCommand(client, POLLIN);  // most have spoken already
}

}  // namespace

bool panel_Open(const char* stateDirectory) {
    const int directory = open(stateDirectory, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (directory < 0) return false;
    takeKeptSettings(directory);
    for (unsigned i = SETTING_KEYS; i < SETTING_COUNT; i++) repeat(i);
    self.directory = directory;
    const int fd = socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    const sockaddr_un address = panel_AddressIn(directory);
    unlinkat(directory, "panel", 0);  // of the run before
    if (fd < 0 || bind(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(fd, SOMAXCONN) != 0) {
        return false;
    }
    self.listener = {.fd = fd, .events = POLLIN, .ready = onClient};
    simClock_Attach(&self.listener);
    return true;
}

void panel_ShareSettings() {
    void* memory =
        mmap(nullptr, sizeof(Kept), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) abort();
    self.kept = static_cast<Kept*>(memory);
}

void panel_RepeatSettings() {
    for (unsigned i = 0; i < SETTING_COUNT; i++) repeat(i);
}

PanelAnswer panel_Do(const char* text) {
    Words words;
    split(text, words);
    if (words.count == 0) return {list(), false};
    for (const Command& command : commands) {
        if (strcmp(command.name, words.word[0]) != 0) continue;
        PanelAnswer answer{};
        if (words.count > 1) self.workedAt = simClock_Now();  // a word alone asks
        if (words.count <= command.fewest || words.count > command.most + 1) {
            answer.refused = true;
        } else {
            keep(command.run(words, answer), words);
        }
        if (answer.refused && answer.text.empty()) answer.text = describe(command);
        return answer;
    }
    return {std::string("there is no command '") + words.word[0] + "'\n" + list(), true};
}
