#include "hal/dsp/dspCommands.h"

#include <iterator>

#include "hal/dsp/dsp.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t TAPS = 42;  // signal points of the DSP
constexpr uint32_t NO_TAP = 43;
constexpr uint32_t SINKS = 66;
constexpr uint16_t MOST_ROUTES = 66;
constexpr uint16_t MOST_DETECTORS = 5;

struct Selector {
    uint32_t tap = NO_TAP;
    uint16_t value;
    uint16_t c2;
    uint16_t c3;
};

constinit struct {
    Selector a;
    Selector b;
    Selector c;
} self{};

// What selectors A and B multiply the signal of a tap with; 4096 is unity.
struct ScaleRow {
    uint8_t first;
    uint8_t last;
    uint16_t a;
    uint16_t b;
};
constexpr ScaleRow scales[] = {
    {0, 1, 4096, 4096},   {2, 6, 2814, 4863},   {7, 10, 2289, 5961},  {11, 11, 4096, 4096},
    {12, 15, 2289, 5961}, {16, 17, 6450, 2191}, {18, 19, 4096, 4096}, {20, 27, 2000, 6864},
    {28, 30, 500, 30228}, {31, 34, 4096, 3819}, {35, 41, 4096, 4096},
};

const ScaleRow& scaleOf(uint32_t tap) {
    const ScaleRow* row = scales;
    while (tap > row->last) row++;
    return *row;
}

// Without a link the radio is about to restart, and what the DSP does no longer matters.
void call(uint16_t command, std::initializer_list<DspParameter> parameters,
          uint16_t* reply = nullptr) {
    (void)dsp_Command(command, parameters, reply);
}

DspParameter in(uint16_t value) { return dsp_In16(value); }
template <size_t Size>
DspParameter in(DspBytes<Size> record) {
    return dsp_InBytes(record.data, Size);
}

template <class... Inputs>
void send(uint16_t command, Inputs... inputs) {
    call(command, {in(inputs)...});
}

template <class... Inputs>
uint16_t ask(uint16_t command, Inputs... inputs) {
    uint16_t reply = 0;
    call(command, {in(inputs)...}, &reply);
    return reply;
}

}  // namespace

uint16_t dsp_Cmd0() { return ask(0); }
uint16_t dsp_Cmd1Read() { return ask(1); }
uint16_t dsp_Cmd2() { return ask(2); }
uint16_t dsp_Cmd3() { return ask(3); }
void dsp_Cmd4() { send(4); }
void dsp_Cmd5() { send(5); }
void dsp_Cmd6() { send(6); }
void dsp_Cmd7() { send(7); }
void dsp_Cmd8(uint16_t deviation) { send(8, deviation); }
void dsp_Cmd9(uint16_t deviation) { send(9, deviation); }
void dsp_Cmd33(uint16_t silent) { send(33, silent); }
void dsp_Cmd34(uint16_t silent) { send(34, silent); }
void dsp_Cmd35(uint16_t need) { send(35, need); }
void dsp_Cmd36(uint16_t pathMode) { send(36, pathMode); }
void dsp_Cmd38(uint16_t wanted) { send(38, wanted); }
void dsp_Cmd39(uint16_t wanted) { send(39, wanted); }
void dsp_Cmd79(DspBytes<12> levels) { send(79, levels); }
void dsp_Cmd11(DspBytes<16> segment) { send(11, segment); }
void dsp_Cmd12() { send(12); }
void dsp_Cmd13() { send(13); }
void dsp_Cmd14(DspBytes<20> setUp) { send(14, setUp); }
void dsp_Cmd15(DspBytes<18> setUp) { send(15, setUp); }
void dsp_Cmd16() { send(16); }
void dsp_Cmd17() { send(17); }
void dsp_Cmd18() { send(18); }
void dsp_Cmd19(const Be16* words, uint16_t count) {
    call(19, {dsp_InBytes(words, static_cast<uint16_t>(count * sizeof *words)), dsp_In16(count)});
}
void dsp_Cmd80(uint16_t on) { send(80, on); }
void dsp_Cmd20(uint16_t level) { send(20, level); }
void dsp_Cmd21() { send(21); }
void dsp_Cmd22() { send(22); }
void dsp_Cmd23(DspBytes<84> sequence) { send(23, sequence); }
void dsp_Cmd24(uint16_t code) { send(24, code); }
void dsp_Cmd25() { send(25); }
uint16_t dsp_Cmd40Read(uint16_t* level) {
    *level = 0;
    uint16_t reply = 0;
    call(40, {dsp_Out16(level)}, &reply);
    return reply;
}
void dsp_Cmd42() { send(42); }
uint32_t dsp_Cmd43() {
    uint16_t levels[2]{};
    call(43, {dsp_Out16(&levels[0]), dsp_Out16(&levels[1])});
    return uint32_t{levels[1]} << 16 | levels[0];
}
void dsp_Cmd44(DspBytes<10> gains, DspBytes<10> levels) { send(44, gains, levels); }
void dsp_Cmd45(uint16_t fullScaleA, uint16_t fullScaleB) { send(45, fullScaleA, fullScaleB); }
void dsp_Cmd46(uint16_t a, DspBytes<20> thresholds, DspBytes<10> times, uint16_t count) {
    if (count > MOST_DETECTORS) sysErr_Record(802, count, MOST_DETECTORS);
    send(46, a, thresholds, times, count);
}
void dsp_Cmd73(uint16_t frequency) { send(73, frequency); }
void dsp_Cmd74(DspBytes<10> thresholds) { send(74, thresholds); }
void dsp_Cmd75() { send(75); }
uint16_t dsp_Cmd76() { return ask(76); }
uint16_t dsp_Cmd77() { return ask(77); }
uint16_t dsp_Cmd127(uint16_t mode, uint16_t filter) { return ask(127, mode, filter); }
uint16_t dsp_Cmd129() { return ask(129); }
void dsp_Cmd47(DspBytes<6> setUp) { send(47, setUp); }
void dsp_Cmd48(DspBytes<8> setUp) { send(48, setUp); }
void dsp_Cmd49(DspBytes<12> setUp) { send(49, setUp); }
void dsp_Cmd50(DspBytes<12> setUp) { send(50, setUp); }
void dsp_Cmd51() { send(51); }
void dsp_Cmd52() { send(52); }
void dsp_Cmd53() { send(53); }
void dsp_Cmd54(int16_t level) { send(54, level); }
void dsp_Cmd55() { send(55); }
void dsp_Cmd56() { send(56); }
void dsp_Cmd57() { send(57); }
void dsp_Cmd58() { send(58); }
void dsp_Cmd59(DspBytes<106> setUp) { send(59, setUp); }
void dsp_Cmd60(DspBytes<34> setUp) { send(60, setUp); }
void dsp_Cmd61() { send(61); }
void dsp_Cmd62() { send(62); }
void dsp_Cmd63() { send(63); }
void dsp_Cmd64(DspBytes<86> sequence) { send(64, sequence); }
void dsp_Cmd65(uint16_t word) { send(65, word); }
void dsp_Cmd66() { send(66); }
void dsp_Cmd67(uint16_t toneMs, uint16_t gapMs) { send(67, toneMs, gapMs); }
void dsp_Cmd68(DspBytes<4> tone) { send(68, tone); }
void dsp_Cmd69(DspBytes<16> setUp) { send(69, setUp); }
void dsp_Cmd70() { send(70); }
void dsp_Cmd71(DspBytes<104> setUp) { send(71, setUp); }
void dsp_Cmd72(DspBytes<6> filter) { send(72, filter); }
void dsp_Cmd81(uint16_t kind) { send(81, kind); }
void dsp_Cmd82(uint16_t kind) { send(82, kind); }
void dsp_Cmd84() { send(84); }
void dsp_Cmd85() { send(85); }
void dsp_Cmd87(uint16_t boost) { send(87, boost); }
void dsp_Cmd88(uint16_t filterOn) { send(88, filterOn); }
void dsp_Cmd89() { send(89); }
void dsp_Cmd90(uint16_t which, uint16_t on) { send(90, which, on); }
void dsp_Cmd91(uint16_t what, uint16_t value) { send(91, what, value); }
void dsp_Cmd92(uint16_t running, DspBytes<16> taps) { send(92, running, taps); }
void dsp_Cmd93(DspBytes<18> values) { send(93, values); }
void dsp_Cmd94(uint16_t (&loads)[4]) {
    call(94,
         {dsp_Out16(&loads[0]), dsp_Out16(&loads[1]), dsp_Out16(&loads[2]), dsp_Out16(&loads[3])});
}
void dsp_Cmd95(uint16_t (&freeWords)[2]) {
    call(95, {dsp_Out16(&freeWords[0]), dsp_Out16(&freeWords[1])});
}
void dsp_Cmd96(DspOutBytes<26> version) { call(96, {dsp_OutBytes(version.data, 26)}); }
void dsp_Cmd97(DspBytes<4> request) { send(97, request); }
void dsp_Cmd107(uint16_t kind) { send(107, kind); }
void dsp_Cmd113(uint16_t on) { send(113, on); }
void dsp_Cmd114(uint16_t filterOn) { send(114, filterOn); }
uint16_t dsp_Cmd115() { return ask(115); }
void dsp_Cmd116(uint16_t level) { call(116, {dsp_Out16(&level)}); }
void dsp_Cmd117() { send(117); }
void dsp_Cmd118(DspOutBytes<4> levels) { call(118, {dsp_OutBytes(levels.data, 4)}); }
void dsp_Cmd119(uint16_t volume) { send(119, volume); }
void dsp_Cmd120(uint16_t mode) { send(120, mode); }
void dsp_Cmd121(uint16_t output) { send(121, output); }
void dsp_Cmd122(uint16_t gain) { send(122, gain); }
uint16_t dsp_Cmd123() { return ask(123); }
void dsp_Cmd124() { send(124); }
void dsp_Cmd141(uint16_t on) { send(141, on); }
void dsp_Cmd142(DspBytes<22> microphoneGains) { send(142, microphoneGains); }
void dsp_Cmd143(DspBytes<8> values) { send(143, values); }
void dsp_Cmd144(uint16_t value) { send(144, value); }
void dsp_Cmd145(uint16_t value) { send(145, value); }
uint16_t dsp_Cmd37() { return ask(37); }
void dsp_Cmd133(uint16_t subCommand, uint16_t slot) { send(133, subCommand, slot); }
void dsp_Cmd134(uint16_t length, const void* data) {
    call(134, {dsp_In16(length), dsp_InBytes(data, length)});
}
uint16_t dsp_Cmd136() { return ask(136); }
void dsp_Cmd98(uint16_t on, uint16_t digital) { send(98, on, digital); }
void dsp_Cmd99(const uint16_t (&values)[8]) {
    send(99, values[0], values[1], values[2], values[3], values[4], values[5], values[6],
         values[7]);
}
void dsp_Cmd100() { send(100); }
void dsp_Cmd101(const uint16_t (&values)[6]) {
    send(101, values[0], values[1], values[2], values[3], values[4], values[5]);
}
void dsp_Cmd102(uint16_t slot) { send(102, slot); }
void dsp_Cmd103(const uint16_t (&values)[3]) { send(103, values[0], values[1], values[2]); }
void dsp_Cmd104(uint16_t slot) { send(104, slot); }
void dsp_Cmd105(const uint16_t (&values)[6], DspBytes<28> burst, uint16_t type) {
    send(105, values[0], values[1], values[2], values[3], values[4], values[5], burst, type);
}
void dsp_Cmd106(uint16_t slot, DspBytes<10> linkControl, DspBytes<2> tail) {
    send(106, slot, linkControl, tail);
}
void dsp_Cmd109() { send(109); }
void dsp_Cmd110(DspBytes<38> key) { send(110, key); }
void dsp_Cmd111(DspBytes<6> initialisation) { send(111, initialisation); }
void dsp_Cmd112(uint16_t side) { send(112, side); }
void dsp_Cmd35Value0() { dsp_Cmd35(0); }
void dsp_Cmd35Value1() { dsp_Cmd35(1); }
void dsp_Cmd35Value2() { dsp_Cmd35(2); }
void dsp_Cmd81Select(bool on) { dsp_Cmd81(on ? 2 : 0); }
void dsp_Cmd113Flag(bool on) { dsp_Cmd113(on); }

void dsp_SetSelectorA(uint32_t tap, uint16_t value) {
    if (tap >= TAPS) {
        sysErr_Record(177, tap, TAPS);
        return;
    }
    self.a = {.tap = tap, .value = value};
    dsp_ResendSelectors();
}

void dsp_SetSelectorB(uint32_t tap, uint16_t value) {
    if (tap >= TAPS) {
        sysErr_Record(147, tap, TAPS);
        return;
    }
    self.b = {.tap = tap, .value = value};
    dsp_ResendSelectors();
}

void dsp_SetSelectorC(uint32_t tap, uint16_t value, uint16_t c2, uint16_t c3) {
    if (tap >= TAPS) {
        sysErr_Record(162, tap, TAPS);
        return;
    }
    self.c = {tap, value, c2, c3};
    dsp_ResendSelectors();
}

void dsp_Cmd30() {
    self.a.tap = NO_TAP;
    send(30);
}

void dsp_Cmd31() {
    self.b.tap = NO_TAP;
    send(31);
}

void dsp_Cmd32() {
    self.c.tap = NO_TAP;
    send(32);
}

void dsp_ResendSelectors() {
    const auto& [a, b, c] = self;
    if (a.tap != NO_TAP) send(27, a.tap, a.value, scaleOf(a.tap).a);
    if (b.tap != NO_TAP) send(28, b.tap, b.value, scaleOf(b.tap).b);
    if (c.tap != NO_TAP) send(29, c.tap, c.value, c.c2, c.c3);
}

void dsp_SetRouteList(const DspRoute* routes, uint16_t count) {
    if (count > MOST_ROUTES) sysErr_FatalStop();
    Be16 entries[MOST_ROUTES];
    bool used[SINKS]{};
    for (uint16_t i = 0; i < count; i++) {
        const auto [source, sink] = routes[i];
        if (sink >= SINKS || source > TAPS) sysErr_FatalStop();
        if (used[sink]) sysErr_FatalStop(sink, 0);
        used[sink] = true;
        entries[i] = static_cast<uint16_t>(source << 8 | sink);
    }
    call(26,
         {dsp_In16(count), dsp_InBytes(entries, static_cast<uint16_t>(count * sizeof *entries))});
    dsp_ResendSelectors();
}
