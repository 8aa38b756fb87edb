#include "hal/controls/accessoryKeys.h"

#include <cstdio>
#include <cstring>
#include <iterator>

#include "hal/controls/ioLoHp.h"
#include "pers/interface/keyMessages.h"
#include "platform/BaseLibrary/byteFifo.h"
#include "platform/osHeap.h"
#include "settings/controls.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"

namespace {

constexpr int BAD_ACTION = 1536;
constexpr uint16_t HEADSET_KEY = 2;  // record of the headset's talk key

enum Selector : uint32_t { SELECTOR_ALL_OTHERS, SELECTOR_THIS_VENDOR };
constexpr uint16_t NO_PROFILE = 0xFFFF;

constexpr uint32_t keyOf[] = {0, 9, 10, 3, 4};  // by action; the talk key goes another way
static_assert(std::size(keyOf) == ACCESSORY_KEY_ACTION_NONE);

struct KeyString {
    bool pressed;
    char text[31];
    uint32_t action;
};

constinit struct {
    const HeadsetLinkOps* link;
    bool connectsFirst;  // its talk string asks for the link

    uint64_t device;  // 0: none
    KeyString* strings;
    uint16_t count;
    bool matched;
    uint8_t held;  // a bit for each action
} self{};

uint16_t profileOf(uint64_t device) {
    char vendor[7] = "";
    if (device != 0) {
        snprintf(vendor, sizeof vendor, "%06X", static_cast<unsigned>(device >> 24 & 0xFFFFFF));
    }
    uint16_t profile = NO_PROFILE;
    const uint16_t count = paramDb_RecordCount(table_accessory);
    for (uint16_t record = 0; record < count; record++) {
        const uint32_t selector = paramDb_ReadField(accessory_selector, record);
        if (selector == SELECTOR_ALL_OTHERS) profile = record;
        if (selector != SELECTOR_THIS_VENDOR) continue;
        char wanted[7];
        paramDb_ReadText(accessory_vendor, record, wanted);
        if (strcmp(wanted, vendor) == 0) return record;
    }
    return profile;
}

void clear() {
    if (self.strings != nullptr) osHeap_Free(self.strings);
    self.strings = nullptr;
    self.count = 0;
    self.device = 0;
}

void load(uint16_t profile) {
    uint16_t first = 0;
    uint16_t end = paramDb_RecordCount(table_accessoryKey);
    // Profiles are numbered from 1.
    if (!paramDb_FindValue(nullptr, accessoryKey_accessory, profile + 1u, &first, &end)) return;
    self.count = static_cast<uint16_t>(end - first);
    self.strings = static_cast<KeyString*>(osHeap_Calloc(self.count, sizeof(KeyString)));
    for (uint16_t i = 0; i < self.count; i++) {
        const uint16_t record = static_cast<uint16_t>(first + i);
        KeyString& string = self.strings[i];
        string.pressed = paramDb_ReadField(accessoryKey_released, record) == 0;
        paramDb_ReadText(accessoryKey_text, record, string.text);
        string.action = paramDb_ReadField(accessoryKey_action, record);
    }
}

void noteHeld(uint32_t action, bool pressed) {
    const auto bit = static_cast<uint8_t>(1 << action);
    self.held = pressed ? self.held | bit : self.held & ~bit;
}

void postKey(uint32_t action, bool pressed) {
    noteHeld(action, pressed);
    ioLoHp_PostKey(pressed, keyOf[action]);
}

void dispatch(const KeyString& string) {
    if (string.action > ACCESSORY_KEY_ACTION_NONE) sysErr_Record(BAD_ACTION, string.action);
    if (string.action >= ACCESSORY_KEY_ACTION_NONE) return;
    if (string.action != ACCESSORY_KEY_ACTION_TALK) return postKey(string.action, string.pressed);
    if (!self.connectsFirst || self.link == nullptr || self.link->isUp()) {
        accKey_PostTalkRequest(string.pressed);
    } else if (string.pressed) {
        self.link->connect();
    }
}

// How many of the bytes are done with; 0: more must come first.
uint32_t take(const uint8_t* bytes, uint32_t waiting) {
    if (waiting == 0) return 0;
    const KeyString* longest = nullptr;
    size_t length = 0;
    bool mayBecomeOne = false;
    for (uint16_t i = 0; i < self.count; i++) {
        const KeyString& string = self.strings[i];
        const size_t size = strlen(string.text);
        if (size > waiting) {
            mayBecomeOne |= memcmp(string.text, bytes, waiting) == 0;
        } else if (size > length && memcmp(string.text, bytes, size) == 0) {
            longest = &string;
            length = size;
        }
    }
    if (longest == nullptr) return mayBecomeOne ? 0 : 1;
    dispatch(*longest);
    self.matched = true;
    return static_cast<uint32_t>(length);
}

}  // namespace

void accKey_SetHeadsetLink(const HeadsetLinkOps* ops) { self.link = ops; }

void accKey_LoadTable(uint64_t deviceAddress) {
    const uint16_t profile = profileOf(deviceAddress);
    clear();
    self.device = deviceAddress;
    self.matched = false;
    if (profile != NO_PROFILE) load(profile);
}

uint32_t accKey_OnReceive(uint64_t deviceAddress, ByteFifo* fifo) {
    if (deviceAddress != self.device || deviceAddress == 0) {
        baseLib_ByteFifoReset(fifo);
        return 1;
    }
    uint32_t waiting;
    while (const uint8_t* bytes = baseLib_ByteFifoReadTryLock(fifo, &waiting)) {
        const uint32_t taken = take(bytes, waiting);
        baseLib_ByteFifoConsume(fifo, taken);
        if (taken == 0) break;
    }
    return 1;
}

void accKey_OnLinkClosed(uint64_t deviceAddress) {
    if (deviceAddress != self.device || deviceAddress == 0) return;
    if (self.held & 1 << ACCESSORY_KEY_ACTION_TALK) accKey_PostTalkRequest(false);
    for (uint32_t action = ACCESSORY_KEY_ACTION_LOUDER; action < ACCESSORY_KEY_ACTION_NONE;
         action++) {
        if (self.held >> action & 1) postKey(action, false);  // else the volume would go on rising
    }
    clear();
}

bool accKey_IsMatched() { return self.matched; }

void accKey_UpdateMode() {
    const auto path = static_cast<uint16_t>(paramDb_ReadField(transmitKey_audio, HEADSET_KEY));
    self.connectsFirst = paramDb_ReadField(audioPath_talkAudio, path) == AUDIO_OF_HEADSET;
}

void accKey_PostTalkRequest(bool pressed) {
    noteHeld(ACCESSORY_KEY_ACTION_TALK, pressed);
    TalkRequest request{};
    request.released = !pressed;
    request.source = TALK_KEY_HEADSET;
    pers_Post(request);
}
