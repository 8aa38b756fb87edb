#include "hal/controls/accessoryKeys.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "pers/interface/keyMessages.h"
#include "personality/pages.h"
#include "platform/BaseLibrary/byteFifo.h"
#include "settings/ports.h"
#include "sim/sim.h"

namespace {

constexpr uint64_t HEADSET = 0xA0B1C2'112233;
constexpr uint64_t STRANGER = 0x010203'112233;

struct KeyRow {
    uint32_t accessory;  // from 1
    uint32_t released;
    const char* text;
    uint32_t action;
};
constexpr KeyRow keys[] = {
    {1, 0, "X", ACCESSORY_KEY_ACTION_LOUDER},  // of all others
    {1, 0, "Z", 6},                            // no such action
    {2, 0, "PTT=P", 0},                        // of this vendor
    {2, 1, "PTT=R", 0},
    {2, 0, "PTT=PP", 3},
    {2, 1, "K", 4},
    {2, 0, "K", 3},
};

Personality radioWithAccessories() {
    Personality radio = pages_Default();
    radio.set(accessory_selector, 0, 0, 0);
    radio.set(accessory_selector, 1, 0, 1);
    radio.set(accessory_vendor, 1, "A0B1C2");
    for (uint32_t i = 0; i < std::size(keys); i++) {
        radio.set(accessoryKey_accessory, i, 0, keys[i].accessory);
        radio.set(accessoryKey_released, i, 0, keys[i].released);
        radio.set(accessoryKey_text, i, keys[i].text);
        radio.set(accessoryKey_action, i, 0, keys[i].action);
    }
    return radio;
}

std::string told;

bool onMessage(const TaskMessageBody& body) {
    if (body.id == TalkRequest::ID) {
        told += static_cast<const TalkRequest&>(body).released ? "talk- " : "talk+ ";
    } else {
        const auto& key = static_cast<const KeyPress&>(body);
        told += std::to_string(key.key) + (key.pressed ? "+ " : "- ");
    }
    return true;
}

struct Line {
    uint8_t bytes[120];
    ByteFifo fifo;
    Line() { baseLib_ByteFifoInit(&fifo, bytes, 0, sizeof bytes); }
    std::string toldAfter(uint64_t device, const char* text) {
        uint32_t room;
        memcpy(baseLib_ByteFifoWriteReserve(&fifo, &room), text, strlen(text));
        baseLib_ByteFifoWriteCommit(&fifo, static_cast<uint32_t>(strlen(text)));
        accKey_OnReceive(device, &fifo);
        return std::exchange(told, {});
    }
};

}  // namespace

TEST(AccessoryKeys, StringsOfTheAccessoryBecomeKeys) {
    sim_StartDatabases(radioWithAccessories());
    sim_StartTask(TASK_ID_PERS, onMessage);
    Line line;
    accKey_LoadTable(HEADSET);
    const struct {
        const char* received;
        const char* told;
    } steps[] = {
        {"PTT=R", "talk- "},
        {"?PTT=P", "talk+ "},
        {"PT", ""},  // the rest comes later
        {"T=R", "talk- "},
        {"PTKX", "4- "},               // the first of two equal ones; X is another accessory's
        {"PTT=PPPTT=P", "3+ talk+ "},  // the longer one wins
    };
    for (const auto& row : steps) {
        SCOPED_TRACE(row.received);
        EXPECT_EQ(line.toldAfter(HEADSET, row.received), row.told);
    }
    EXPECT_EQ(line.toldAfter(STRANGER, "PTT=R"), "");
    accKey_OnLinkClosed(HEADSET);
    EXPECT_EQ(std::exchange(told, {}), "talk- 3- ");  // nobody else would release them
    accKey_LoadTable(STRANGER);
    EXPECT_EQ(line.toldAfter(STRANGER, "XKZ"), "9+ ");
}
