#include "hal/dsp/audioRoute.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <iterator>

#include "hal/dsp/dspCommands.h"
#include "platform/kernel.h"
#include "platform/mutexLock.h"
#include "platform/sysErr.h"

namespace {

constexpr uint8_t CHAIN = 44;  // as a source: what the route before leads on to
constexpr uint8_t KEEP = 44;   // as what follows: the same as before

struct AudioRoute {
    uint8_t sink;
    uint8_t source;
    uint8_t next;  // the source of the routes after this one
    bool atStart;
};
constexpr AudioRoute routes[] = {
    // Group A: to the loudspeaker and the accessory
    {52, 13, 14, false},  // 0
    {53, 13, 14, false},
    {56, 14, 16, true},
    {56, 24, 16, false},
    {54, 16, 17, true},
    {55, CHAIN, KEEP, true},
    // Group B: the second part in path mode 1
    {63, 24, 40, true},  // 6
    {51, 40, KEEP, false},
    {64, 40, 41, true},
    {65, 41, KEEP, true},
    // Group C: transmission
    {37, 24, 26, false},  // 10
    {32, CHAIN, 27, false},
    {33, CHAIN, 27, false},
    {34, CHAIN, 27, false},
    {35, CHAIN, 27, false},
    {36, CHAIN, 27, false},
    {51, 27, KEEP, false},
    {38, CHAIN, 28, true},
    {39, CHAIN, 29, false},
    {40, CHAIN, 29, true},
    {41, CHAIN, 30, true},  // 20
    {42, CHAIN, 31, true},
    {43, CHAIN, 32, true},
    {44, CHAIN, KEEP, false},
    {45, CHAIN, KEEP, false},
    {46, CHAIN, 33, false},
    {48, CHAIN, KEEP, false},
    {47, CHAIN, 34, true},
    {49, CHAIN, 35, true},
    {50, CHAIN, KEEP, true},
    // Group D: from the microphones
    {26, 19, 20, true},  // 30
    {27, 20, KEEP, false},
    {28, CHAIN, KEEP, true},
    {29, CHAIN, 23, true},
    {28, CHAIN, KEEP, false},
    {30, CHAIN, 24, false},
    {31, CHAIN, 24, true},
    {51, CHAIN, KEEP, false},
    {62, 24, KEEP, false},
    // Group E: the first part in path mode 1, in both directions
    {0, 0, 1, true},  // 39
    {2, 1, KEEP, true},
    {57, 1, 36, true},
    {58, 36, 37, true},
    {59, 37, 38, true},
    {60, 38, 39, true},
    {61, CHAIN, KEEP, true},
    // Group F: reception
    {0, 0, 1, true},  // 46
    {24, CHAIN, 11, false},
    {25, CHAIN, 1, false},
    {1, CHAIN, KEEP, true},
    {2, CHAIN, KEEP, true},  // 50
    {3, CHAIN, KEEP, false},
    {4, CHAIN, 2, true},
    {6, CHAIN, KEEP, false},
    {5, CHAIN, 3, true},
    {7, CHAIN, 4, true},
    {8, CHAIN, KEEP, false},
    {9, CHAIN, KEEP, false},
    {10, CHAIN, 5, false},
    {11, CHAIN, 6, false},
    {12, CHAIN, 6, true},  // 60
    {13, CHAIN, 7, true},
    {14, CHAIN, 8, true},
    {16, CHAIN, KEEP, false},
    {17, CHAIN, KEEP, false},
    {18, CHAIN, KEEP, false},
    {19, CHAIN, KEEP, false},
    {14, CHAIN, 8, false},
    {15, CHAIN, 9, true},
    {22, CHAIN, 10, false},
    {20, CHAIN, 12, false},  // 70
    {21, CHAIN, 12, false},
    {23, CHAIN, 14, false},
};
constexpr size_t ROUTES = std::size(routes);
static_assert(ROUTES == 73);

struct Group {
    uint8_t first;
    uint8_t last;
};
constexpr Group GROUP_A{0, 5}, GROUP_B{6, 9}, GROUP_C{10, 29}, GROUP_D{30, 38}, GROUP_E{39, 45},
    GROUP_F{46, 72};

constexpr size_t MOST_SENT = 66;
struct RouteList {
    DspRoute entries[MOST_SENT];
    uint16_t count;
};

enum Direction : uint8_t { DIRECTION_NONE, DIRECTION_RECEIVE, DIRECTION_TRANSMIT };

constexpr std::array<bool, ROUTES> atStart = [] {
    std::array<bool, ROUTES> on{};
    for (size_t i = 0; i < ROUTES; i++) on[i] = routes[i].atStart;
    return on;
}();

constinit struct {
    std::array<bool, ROUTES> on = atStart;
    RouteList list;  // under construction
    RouteList sent;
    KernelMutex mutex;  // guards both, and the path mode

    uint32_t pathMode;
    Direction direction;
    uint16_t mask1;  // who wants the microphones while the radio receives
    uint16_t mask2;  // who wants the loudspeaker while it transmits
    bool altRxAudio;
    bool rxAudioHeld;
    bool txSourceHeld;
    bool txSourceLatched;
    bool trunkActive;
    bool rxSourceRoutes = true;  // wanted, though the speech detector may have their place
    bool microphoneStage = true;
    bool altInput;
    uint32_t txSourceType = AUDIO_TX_SOURCE_NONE;
    uint32_t rxSourceType = 1;  // as the routes are at the start
} self{};

void on(std::initializer_list<uint8_t> rows) {
    for (uint8_t row : rows) self.on[row] = true;
}
void off(std::initializer_list<uint8_t> rows) {
    for (uint8_t row : rows) self.on[row] = false;
}

// --- The list

void addGroup(Group group) {
    RouteList& list = self.list;
    uint8_t chained = routes[group.first].source;
    for (size_t row = group.first; row <= group.last; row++) {
        if (!self.on[row]) continue;
        const AudioRoute& route = routes[row];
        const uint8_t source = route.source == CHAIN ? chained : route.source;
        if (source == CHAIN || list.count == MOST_SENT) sysErr_FatalStop();
        list.entries[list.count++] = {source, route.sink};
        if (route.next != KEEP) chained = route.next;
    }
}

void addDirection(Group inMode0) {
    if (self.pathMode == 0) {
        addGroup(inMode0);
    } else {
        addGroup(GROUP_E);
        addGroup(GROUP_B);
    }
}
void addReceive() { addDirection(GROUP_F); }
void addTransmit() { addDirection(GROUP_C); }

bool isSameRoute(const DspRoute& a, const DspRoute& b) {
    return a.source == b.source && a.sink == b.sink;
}

void sendIfChanged() {
    const RouteList& list = self.list;
    const DspRoute* end = list.entries + list.count;
    if (list.count == 0 || std::equal(list.entries, end, self.sent.entries,
                                      self.sent.entries + self.sent.count, isSameRoute)) {
        return;
    }
    dsp_SetRouteList(list.entries, list.count);
    self.sent = list;
}

void begin() {
    cyg_mutex_lock(&self.mutex);
    self.list.count = 0;
}

void finish() {
    sendIfChanged();
    cyg_mutex_unlock(&self.mutex);
    dsp_Cmd38(audioRoute_Mask2Value());
    dsp_Cmd39(audioRoute_Mask1Value());
}

// --- What several switches share

void latchTxSource() {
    on({11});
    off({20});
    self.txSourceLatched = true;
}
void releaseTxSource() {
    off({11});
    on({20});
    self.txSourceLatched = false;
}
void latchIfHeld() {
    if (self.txSourceHeld) latchTxSource();
}

// A data or tone source takes the place of the microphone.
void replaceMicrophone(uint8_t row) {
    releaseTxSource();
    off({36});
    on({row});
}
void restoreMicrophone(uint8_t row) {
    on({36});
    off({row});
    latchIfHeld();
}

void useAltInput() {
    on({3, 4, 30});
    off({2});
}
void applyAltInput() {
    audioRoute_Mask2Set(3);
    audioRoute_Mask1Set(1);
    audioRoute_Apply();
}

void changeMask(uint16_t& mask, uint32_t bit, uint32_t bits, bool set) {
    if (bit >= bits) return;
    const uint16_t value = static_cast<uint16_t>(1u << bit);
    mask = static_cast<uint16_t>(set ? mask | value : mask & ~value);
}
constexpr uint32_t MASK1_BITS = 3;
constexpr uint32_t MASK2_BITS = 4;

}  // namespace

void audioRoute_Init() {
    cyg_mutex_init(&self.mutex);
    self.sent.count = 0;
}

void audioRoute_RefreshReceive() {
    if (self.direction != DIRECTION_RECEIVE) return;
    begin();
    if (self.mask1 != 0) addGroup(GROUP_D);
    addReceive();
    addGroup(GROUP_A);
    finish();
}

void audioRoute_RefreshTransmit() {
    if (self.direction != DIRECTION_TRANSMIT) return;
    begin();
    addGroup(GROUP_D);
    addTransmit();
    if (self.mask2 != 0) addGroup(GROUP_A);
    finish();
}

void audioRoute_Apply() {
    begin();
    dsp_Cmd7();
    dsp_Cmd38(2);
    dsp_Cmd39(2);
    if (self.mask1 != 0 || self.direction == DIRECTION_TRANSMIT) addGroup(GROUP_D);
    switch (self.direction) {
        case DIRECTION_NONE:
            break;
        case DIRECTION_RECEIVE:
            addReceive();
            break;
        case DIRECTION_TRANSMIT:
            addTransmit();
            break;
    }
    addGroup(GROUP_A);
    finish();
}

void audioRoute_SelectReceive() {
    self.direction = DIRECTION_RECEIVE;
    audioRoute_RefreshReceive();
}

void audioRoute_SelectTransmit() {
    self.direction = DIRECTION_TRANSMIT;
    audioRoute_RefreshTransmit();
}

void audioRoute_SelectNone() { self.direction = DIRECTION_NONE; }

void audioRoute_SetPathMode(uint32_t mode) {
    if (mode > 1) sysErr_FatalStop(mode, 0);
    const MutexLock lock(self.mutex);
    self.pathMode = mode;
    dsp_Cmd36(static_cast<uint16_t>(mode));
}

void audioRoute_Mask1Set(uint32_t bit) { changeMask(self.mask1, bit, MASK1_BITS, true); }
void audioRoute_Mask1Clear(uint32_t bit) { changeMask(self.mask1, bit, MASK1_BITS, false); }
void audioRoute_Mask2Set(uint32_t bit) { changeMask(self.mask2, bit, MASK2_BITS, true); }
void audioRoute_Mask2Clear(uint32_t bit) { changeMask(self.mask2, bit, MASK2_BITS, false); }
bool audioRoute_Mask1Value() { return self.mask1 != 0; }
bool audioRoute_Mask2Value() { return self.mask2 != 0; }

// --- Tones and codes

void audioRoute_ToneEncOn() {
    on({24, 25, 18});
    off({19});
}
void audioRoute_ToneEncOff() {
    off({24, 25, 18});
    on({19});
}
void audioRoute_CodeEncOn() {
    on({23, 25, 18});
    off({19});
}
void audioRoute_CodeEncOff() {
    off({23, 25, 18});
    on({19});
}
void audioRoute_ToneDecOn() {
    off({60});
    on({58, 57});
}
void audioRoute_ToneDecOff() {
    off({58, 57});
    on({60});
}
void audioRoute_CodeDecOn() {
    off({60});
    on({58, 56, 59});
}
void audioRoute_CodeDecOff() {
    off({58, 56, 59});
    on({60});
}

// --- Single rows

void audioRoute_Row10On() { on({10}); }
void audioRoute_Row10Off() { off({10}); }
void audioRoute_Row49On() { on({49}); }
void audioRoute_Row49Off() { off({49}); }
void audioRoute_Row50On() { on({50}); }
void audioRoute_Row50Off() { off({50}); }
void audioRoute_Row60On() { on({60}); }
void audioRoute_Row60Off() { off({60}); }
void audioRoute_Row63On() { on({63}); }
void audioRoute_Row63Off() { off({63}); }
void audioRoute_Row64On() { on({64}); }
void audioRoute_Row64Off() { off({64}); }
void audioRoute_Row65On() { on({65}); }
void audioRoute_Row65Off() { off({65}); }
void audioRoute_Row70On() { on({70}); }
void audioRoute_Row70Off() { off({70}); }
void audioRoute_Row72On() { on({72}); }
void audioRoute_Row72Off() { off({72}); }
void audioRoute_Row33(bool isOn) { self.on[33] = self.microphoneStage = isOn; }

// --- Data modem

void audioRoute_ModemRxOn() { on({66}); }
void audioRoute_ModemRxOff() { off({66}); }
void audioRoute_ModemTxPathOn() { on({22}); }
void audioRoute_ModemTxPathOff() { off({22}); }
void audioRoute_ModemTxOn() { replaceMicrophone(15); }
void audioRoute_ModemTxOff() { restoreMicrophone(15); }
void audioRoute_ModemTxAltOn() { replaceMicrophone(26); }
void audioRoute_ModemTxAltOff() { restoreMicrophone(26); }

// --- What is transmitted

void audioRoute_TxSourceA() { replaceMicrophone(13); }
void audioRoute_TxSourceAOff() { restoreMicrophone(13); }
void audioRoute_TxSourceB() { replaceMicrophone(12); }
void audioRoute_TxSourceBOff() { restoreMicrophone(12); }

void audioRoute_TxSourceC() {
    if (self.pathMode == 0) {
        releaseTxSource();
        off({38});
        on({14});
    } else {
        off({14, 6});
        on({38});
    }
}
void audioRoute_TxSourceCOff() {
    off({14, 38});
    on({6});
    latchIfHeld();
}

void audioRoute_HoldTxSource() {
    self.txSourceHeld = true;
    latchTxSource();
}
void audioRoute_ReleaseTxSource() {
    self.txSourceHeld = false;
    releaseTxSource();
}

void audioRoute_TxMonitorOn() {
    if (!self.txSourceLatched) on({20});
}
void audioRoute_TxMonitorOff() { off({20}); }

void audioRoute_SelectTxSource() {
    if (self.altRxAudio) {
        audioRoute_TxMonitorOn();
    } else {
        audioRoute_TxMonitorOff();
    }
}

// Their rows lead to the same places, so the new one replaces the one before.
void audioRoute_SetTxSourceType(uint32_t type) {
    self.txSourceType = type;
    if (type == AUDIO_TX_SOURCE_NONE) return;
    off({37, 16, 1, 7});
    on({45});
    audioRoute_Mask2Set(1);
    if (type == 4) {
        on({1});
    } else if (self.pathMode == 1 && (type == 1 || type == 3)) {
        off({45});
        on({7});
    } else if (self.pathMode == 0) {
        on({static_cast<uint8_t>(type == 3 ? 37 : 16)});
    }
}

void audioRoute_ClearTxSourceType() {
    off({37, 16, 1, 7});
    on({45});
    audioRoute_Mask2Clear(1);
    self.txSourceType = AUDIO_TX_SOURCE_NONE;
    if (self.on[0]) audioRoute_Row0On();
}

void audioRoute_Row0On() {
    on({0});
    audioRoute_Mask2Set(2);
}
void audioRoute_Row0Off() {
    off({0});
    audioRoute_Mask2Clear(2);
    if (self.txSourceType != AUDIO_TX_SOURCE_NONE) audioRoute_SetTxSourceType(self.txSourceType);
}

// --- What is heard

void audioRoute_SetAltRxAudio(bool alternate) { self.altRxAudio = alternate; }

void audioRoute_SelectRxAudio() {
    const uint8_t used = self.altRxAudio ? 62 : 67;
    off({62, 67});
    self.on[used] = !self.rxAudioHeld;
}

void audioRoute_HoldRxAudio() {
    self.rxAudioHeld = true;
    on({69});
    off({62, 67});
}
void audioRoute_ReleaseRxAudio() {
    self.rxAudioHeld = false;
    off({69});
    audioRoute_SelectRxAudio();
}
void audioRoute_RxAudioOff() { off({62, 67}); }

void audioRoute_SetRxSourceType(uint32_t type) {
    self.rxSourceType = type;
    if (type <= 2) off({32, 34});
    if (!self.rxSourceRoutes) return;  // its routes come with the microphone
    if (type == 0) on({34});
    if (type == 1) on({32});
}

void audioRoute_RxSourceRoutesOff() {
    self.rxSourceRoutes = false;
    if (self.rxSourceType == 0) off({34});
    if (self.rxSourceType == 1) off({32});
}
void audioRoute_RxSourceRoutesOn() {
    self.rxSourceRoutes = true;
    if (self.trunkActive) return;
    if (self.rxSourceType == 0) on({34});
    if (self.rxSourceType == 1) on({32});
}

void audioRoute_RxSourceOff() {
    audioRoute_RxSourceRoutesOff();
    off({30, 33, 36, 31});
    on({35});
}
void audioRoute_RxSourceOn() {
    audioRoute_RxSourceRoutesOn();
    on({30, 36});
    off({35});
    self.on[33] = self.microphoneStage;
    if (self.trunkActive) on({31});
}

void audioRoute_TrunkOn() {
    dsp_Cmd117();
    on({31});
    audioRoute_Mask1Set(2);
    self.trunkActive = true;
}
void audioRoute_TrunkOff() {
    off({31});
    audioRoute_Mask1Clear(2);
    self.trunkActive = false;
    if (self.rxSourceRoutes) audioRoute_RxSourceRoutesOn();
}

// --- The accessory's input

void audioRoute_AltInputMode(uint32_t mode) {
    if (mode > 1) {
        sysErr_Record(122, mode, 1);
        mode = 0;
    }
    dsp_Cmd122(mode == 0 ? 19 : 0);
    useAltInput();
    audioRoute_RxSourceRoutesOff();
    applyAltInput();
}

void audioRoute_AltInputEnable() {
    audioRoute_AltInputMode(0);
    self.altInput = true;
}

void audioRoute_AltInputReapply() {
    useAltInput();
    audioRoute_RxSourceRoutesOn();
    applyAltInput();
}

void audioRoute_AltInputDisable() {
    audioRoute_SetDefaultRouting();
    self.altInput = false;
}

bool audioRoute_AltInputActive() { return self.altInput && self.on[3]; }

void audioRoute_SetDefaultRouting() {
    on({2, 4});
    off({3});
    audioRoute_RxSourceRoutesOn();
    audioRoute_Mask2Clear(3);
    audioRoute_Mask1Clear(1);
    audioRoute_Apply();
}
