#include "sim/board/gnssChip.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <utility>

#include "hal/board/rtc.h"
#include "hal/serial/device.h"
#include "sim/board/switchOnDate.h"
#include "sim/board/uartChannels.h"
#include "sim/cpu/clock.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr RawTime SECOND = 100 * SIM_TICK, FIRST_WORDS = 80 * SIM_TICK;
constexpr RawTime WARM_START = SECOND, COLD_START = 26 * SECOND;
constexpr size_t HEAD = 6, CHECK = 2, LONGEST_PAYLOAD = 300, MOST_FRAMES = 1000;
constexpr size_t NAVIGATION_SIZE = 36;

enum Message : uint16_t {
    RXM_PMREQ = 0x0241,
    ACK_NAK = 0x0500,
    ACK_ACK = 0x0501,
    CFG_RST = 0x0604,
    CFG_NAV5 = 0x0624,
    CFG_VALSET = 0x068A,
    MON_VER = 0x0A04,
    MON_HW = 0x0A09,
    MON_RF = 0x0A38,
    AID_HUI = 0x0B02,
    AID_ALM = 0x0B30,
    AID_EPH = 0x0B31,
};
constexpr uint8_t CLASS_CFG = 0x06;

constinit struct {
    UartPeer peer;
    SimEvent second;
    unsigned generation = 1;
    GnssPlace place{47.5, 8.25};
    GnssSky sky;
    bool enabled;
    bool sleeps;
    bool isConfigured;
    bool isSetUp;  // configured, and then asked for its state
    RawTime fixFrom;
    int64_t utcAtPowerOn;
    RawTime poweredOn;
    uint8_t navigation[NAVIGATION_SIZE];
    Bytes arriving;
    std::vector<Bytes> frames;
} self{};

bool isUnderstood() {
    return uartChannels_Speed(GNSS_PORT) ==
           (self.generation == 1 ? SERIAL_SPEED_9600 : SERIAL_SPEED_38400);
}

bool isAlive() { return self.enabled && !self.sleeps && self.sky != GNSS_SILENT; }

void say(const void* bytes, size_t size) {
    constexpr uint8_t noise[] = {0xF8, 0x80, 0x00, 0xFE, 0x78};
    if (uartChannels_Peer(GNSS_PORT) != &self.peer) return;
    if (isUnderstood()) return uartChannels_Send(GNSS_PORT, bytes, size);
    uartChannels_Send(GNSS_PORT, noise, sizeof noise);
}

void start(RawTime withoutFix) {
    self.fixFrom = std::max(self.fixFrom, simClock_Now() + withoutFix);
}

// --- Sentences

template <class... Values>
std::string text(const char* format, Values... values) {
    char line[128];
    snprintf(line, sizeof line, format, values...);
    return line;
}

std::string angle(double degrees, int digits, const char (&sides)[3]) {
    const long parts = lround(std::fabs(degrees) * 600'000);
    return text("%0*ld%02ld.%04ld,%c", digits, parts / 600'000, parts / 10'000 % 60, parts % 10'000,
                sides[degrees < 0]);
}

std::string sentences() {
    const auto seconds = static_cast<int64_t>((simClock_Now() - self.poweredOn) / SECOND);
    const tm utc = rtc_CalendarOf(self.utcAtPowerOn + seconds);
    const std::string talker = self.generation == 1 ? "GP" : "GN";
    const std::string time = text("%02d%02d%02d.00,", utc.tm_hour, utc.tm_min, utc.tm_sec);
    const std::string date = text("%02d%02d%02d", utc.tm_mday, utc.tm_mon + 1, utc.tm_year % 100);
    if (self.sky != GNSS_HAS_FIX || simClock_Now() < self.fixFrom) {
        return gnssChip_Sentence(talker + "RMC," + time + "V,,,,,,," + date + ",,,N") +
               gnssChip_Sentence(talker + "GGA," + time + ",,,,0,00,99.99,,,,,,") +
               gnssChip_Sentence(talker + "GSA,A,1,,,,,,,,,,,,,99.99,99.99,99.99");
    }
    const GnssPlace& at = self.place;
    const std::string place = angle(at.latitude, 2, "NS") + "," + angle(at.longitude, 3, "EW");
    return gnssChip_Sentence(talker + "RMC," + time + "A," + place +
                             text(",%.1f,%.1f,", at.knots, at.course) + date + ",,,A") +
           gnssChip_Sentence(talker + "GGA," + time + place +
                             text(",1,08,1.0,%.1f,M,47.0,M,,", at.metres)) +
           gnssChip_Sentence(talker + "GSA,A,3,02,05,07,13,15,20,24,30,,,,,1.8,1.0,1.5");
}

void onSecond(SimEvent* event) {
    simClock_At(event, simClock_Now() + SECOND);
    if (!isAlive()) return;
    const std::string all = sentences();
    say(all.data(), all.size());
}

// --- Frames

Bytes framed(uint16_t message, const Bytes& payload) {
    Bytes frame = {0xB5,
                   0x62,
                   static_cast<uint8_t>(message >> 8),
                   static_cast<uint8_t>(message),
                   static_cast<uint8_t>(payload.size()),
                   static_cast<uint8_t>(payload.size() >> 8)};
    std::ranges::copy(payload, std::back_inserter(frame));
    uint8_t a = 0, b = 0;
    for (size_t i = 2; i < frame.size(); i++) {
        a += frame[i];
        b += a;
    }
    frame.push_back(a);
    frame.push_back(b);
    return frame;
}

void answer(uint16_t message, const Bytes& payload) {
    const Bytes frame = framed(message, payload);
    say(frame.data(), frame.size());
}

void answerVersion() {
    Bytes version(40);
    std::copy_n(self.generation == 1 ? "00080000" : "000A0000", 8, &version[30]);
    answer(MON_VER, version);
}

void answerState(uint16_t message) {
    constexpr uint8_t ANTENNA_GOOD = 2, NOISE = 87;
    if (message != (self.generation == 1 ? MON_HW : MON_RF)) return;
    Bytes state(message == MON_HW ? 60 : 28);
    state[message == MON_HW ? 20 : 6] = ANTENNA_GOOD;
    state[16] = NOISE;
    self.isSetUp = self.isConfigured;
    answer(message, state);
}

void answerOrbit(uint16_t message, uint8_t satellite, size_t size) {
    Bytes orbit(size);
    orbit[0] = satellite;
    for (size_t i = 4; i < size; i += 4) orbit[i] = static_cast<uint8_t>(satellite + i);
    answer(message, orbit);
}

void configure(uint16_t message, const Bytes& payload) {
    if (message == CFG_RST) {
        const bool isCold = payload.size() >= 2 && payload[0] == 0xFF && payload[1] == 0xFF;
        return start(isCold ? COLD_START : WARM_START);
    }
    const bool isKnown = self.generation == 2 || message != CFG_VALSET;
    if (message == CFG_NAV5 && payload.empty()) {
        answer(CFG_NAV5, Bytes(std::begin(self.navigation), std::end(self.navigation)));
    } else if (message == CFG_NAV5 && payload.size() == NAVIGATION_SIZE) {
        std::ranges::copy(payload, self.navigation);
    }
    self.isConfigured |= isKnown;
    answer(isKnown ? ACK_ACK : ACK_NAK, {CLASS_CFG, static_cast<uint8_t>(message)});
}

void obey(uint16_t message, const Bytes& payload) {
    if (message >> 8 == CLASS_CFG) return configure(message, payload);
    const bool isAidingPoll = self.generation == 1 && payload.size() == (message != AID_HUI);
    switch (message) {
        case RXM_PMREQ:
            self.sleeps = payload.size() == 8 && (payload[4] & 2);
            return;
        case MON_VER:
            return answerVersion();
        case MON_HW:
        case MON_RF:
            return answerState(message);
        case AID_EPH:
        case AID_ALM:
            if (isAidingPoll) answerOrbit(message, payload[0], message == AID_EPH ? 104 : 40);
            return;
        case AID_HUI:
            if (isAidingPoll) answer(AID_HUI, Bytes(72, 0x11));
            return;
    }
}

void hear(uint8_t byte) {
    Bytes& bytes = self.arriving;
    if (bytes.empty() && byte != 0xB5) return;
    bytes.push_back(byte);
    if (bytes.size() < HEAD) return;
    const size_t length = bytes[4] | bytes[5] << 8;
    if (length > LONGEST_PAYLOAD) return bytes.clear();
    if (bytes.size() < HEAD + length + CHECK) return;
    const Bytes frame = std::exchange(bytes, {});
    const auto message = static_cast<uint16_t>(frame[2] << 8 | frame[3]);
    const Bytes payload(frame.begin() + HEAD, frame.end() - CHECK);
    if (frame != framed(message, payload)) return;
    if (self.frames.size() < MOST_FRAMES)
        self.frames.emplace_back(frame.begin() + 2, frame.end() - CHECK);
    obey(message, payload);
}

size_t take(UartPeer*, const uint8_t* data, size_t size) {
    if (std::exchange(self.sleeps, false)) start(WARM_START);
    if (isAlive() && isUnderstood()) std::for_each(data, data + size, hear);
    return size;
}

void forgetSettings() {
    self.sleeps = self.isConfigured = self.isSetUp = false;
    self.arriving.clear();
    start(WARM_START);
}

}  // namespace

void gnssChip_PowerOn() {
    self.peer.take = take;
    self.second.run = onSecond;
    self.utcAtPowerOn = switchOnDate();
    self.poweredOn = simClock_Now();
    gnssChip_Plug();
}

void gnssChip_SetTime(int64_t seconds) {
    self.utcAtPowerOn = seconds;
    self.poweredOn = simClock_Now();
}

void gnssChip_Plug() { uartChannels_Connect(GNSS_PORT, &self.peer); }

void gnssChip_SetEnabled(bool enabled) {
    if (std::exchange(self.enabled, enabled) == enabled) return;
    forgetSettings();
    if (!enabled) return simClock_Cancel(&self.second);
    simClock_At(&self.second, simClock_Now() + FIRST_WORDS);
}

void gnssChip_SetPlace(const GnssPlace& place) {
    self.place = place;
    self.sky = GNSS_HAS_FIX;
}
void gnssChip_SetPlaceOfUnit(unsigned unit) { gnssChip_SetPlace({47.5, 8.25 + (unit - 1) * 0.01}); }
void gnssChip_SetSky(GnssSky sky) { self.sky = sky; }

void gnssChip_SetGeneration(unsigned generation) {
    if (std::exchange(self.generation, generation) != generation) forgetSettings();
}

std::string gnssChip_Text() {
    if (uartChannels_Peer(GNSS_PORT) != &self.peer) return "a program on uart2 is the receiver\n";
    const char* state = self.isSetUp ? "set up" : "not set up";
    if (self.sleeps) state = "asleep";
    if (!self.enabled) state = "off";
    const std::string head = text("generation %u, %s, ", self.generation, state);
    if (self.sky != GNSS_HAS_FIX) return head + (self.sky == GNSS_SILENT ? "silent\n" : "no fix\n");
    const bool searches = isAlive() && simClock_Now() < self.fixFrom;
    return head + text("%s %.5f %.5f %.0f m\n", searches ? "searching at" : "fix",
                       self.place.latitude, self.place.longitude, self.place.metres);
}

std::vector<std::vector<uint8_t>> gnssChip_TakeFrames() { return std::exchange(self.frames, {}); }

std::string gnssChip_Sentence(const std::string& fields) {
    unsigned sum = 0;
    for (const char character : fields) sum ^= static_cast<uint8_t>(character);
    return "$" + fields + text("*%02X\r\n", sum);
}
