#include "sim/board/keypad.h"

#include <algorithm>
#include <bit>
#include <string_view>

#include "sim/board/buttons.h"
#include "sim/cpu/clock.h"

namespace {

constexpr RawTime BETWEEN_CHANGES = 2 * SIM_TICK;  // 20 ms
constexpr RawTime TAP = 6 * SIM_TICK;
constexpr unsigned QUEUE_SIZE = 64;
constexpr uint8_t TALK_LINE = 31;  // no button

struct Key {
    std::string_view name;
    uint8_t button;
};
constexpr Key keys[] = {
    {"0", 6},     {"1", 7},  {"2", 8},     {"3", 9},      {"4", 10},        {"5", 11},
    {"6", 12},    {"7", 13}, {"8", 14},    {"9", 20},     {"star", 5},      {"*", 5},
    {"hash", 21}, {"#", 21}, {"left", 16}, {"right", 17}, {"up", 18},       {"down", 19},
    {"f1", 3},    {"f2", 4}, {"f3", 1},    {"f4", 2},     {"emergency", 0}, {"talk", TALK_LINE},
};

struct Change {
    uint8_t button;
    bool down;
    RawTime lasts;  // until the next one may come
};

constinit struct {
    Change queue[QUEUE_SIZE];
    unsigned waiting;
    uint32_t down;  // a bit for each button, once the queue has run out
    bool pauses;
    SimEvent next;
} self{};

void makeNextChange(SimEvent*) {
    self.pauses = self.waiting != 0;
    if (!self.pauses) return;
    const Change change = self.queue[0];
    std::shift_left(self.queue, self.queue + self.waiting--, 1);
    self.next.run = makeNextChange;
    simClock_At(&self.next, simClock_Now() + change.lasts);
    if (change.button == TALK_LINE) {
        buttons_Talk(change.down);
    } else {
        buttons_Press(change.button, change.down);
    }
}

void queue(const Change& change) {
    const uint32_t bit = 1u << change.button;
    if (((self.down & bit) != 0) == change.down) return;
    self.down ^= bit;
    self.queue[self.waiting++] = change;
    if (!self.pauses) makeNextChange(nullptr);
}

}  // namespace

KeypadResult keypad_Move(const char* name, KeypadMove move) {
    const Key* key = std::ranges::find(keys, name, &Key::name);
    if (key == std::end(keys)) return KEYPAD_NO_SUCH_KEY;
    if (move != KEYPAD_UP) {
        const unsigned releasesToCome = static_cast<unsigned>(std::popcount(self.down));
        if (self.waiting + releasesToCome + 2 > QUEUE_SIZE) return KEYPAD_TOO_MANY;
        queue({key->button, true, move == KEYPAD_TAP ? TAP : BETWEEN_CHANGES});
    }
    if (move != KEYPAD_DOWN) queue({key->button, false, BETWEEN_CHANGES});
    return KEYPAD_TAKEN;
}

unsigned keypad_Button(const char* name) {
    return std::ranges::find(keys, name, &Key::name)->button;
}

std::string keypad_Names() {
    std::string names;
    for (const Key& key : keys) names += (names.empty() ? "" : " ") + std::string(key.name);
    return names;
}
