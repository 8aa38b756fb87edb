#include "hal/dsp/dspBoot.h"

#include <algorithm>
#include <cstdint>

#include "hal/board/gpio.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/hw.h"
#include "platform/osClock.h"
#include "platform/sysErr.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t LENGTH_AT = 256;  // in the partition; the image follows
constexpr uint32_t CHUNK_WORDS = 64;

// While the program is loaded, the mailbox is a queue of words.
enum : uint32_t { QUEUE = 0x800000E0, QUEUE_CONTROL = 0x800000E4 };
enum : uint32_t { STATUS_WORDS_WAIT = 2, STATUS_READY = 4, STATUS_FILL_SHIFT = 24 };
enum : uint32_t { CONTROL_LOAD = 1, CONTROL_ASK = 4, CONTROL_ASKED = 2, CONTROL_RUN = 8 };
constexpr uint32_t QUEUE_WORDS = 255;

// The program sends back what it is asked with.
constexpr uint32_t HANDSHAKE[] = {0x5A5A0F0F, 0x5A5A0F0F, 0x5A5A0F0F, 0x5A5A0F0F,
                                  0x5A5A0F0F, 0x5A5A0F0F, 0x5A5A0F0F, 0xA5A5F0F0};

constexpr uint32_t LOAD_US = 2'000'000;
constexpr uint32_t ANSWER_US = 100'000;
constexpr uint32_t SETTLE_US = 10;

bool hasRoom(uint32_t words) {
    return QUEUE_WORDS - (hw_Read32(QUEUE_CONTROL) >> STATUS_FILL_SHIFT) >= words;
}

void waitUntil(bool (*met)(uint32_t), uint32_t argument, uint64_t startUs, uint32_t limitUs) {
    while (!met(argument)) {
        const uint64_t elapsedUs = osClock_Microseconds() - startUs;
        if (elapsedUs > limitUs) sysErr_FatalStop(elapsedUs, limitUs);
    }
}

bool hasStatus(uint32_t status) { return hw_Read32(QUEUE_CONTROL) & status; }

// The image may run on from one block of the flash to the next.
bool readImage(uint32_t place, Be32* words, uint32_t count) {
    const uint32_t shift = flash_PartitionBlockShift(FLASH_DSP_IMAGE);
    return flash_Read(FLASH_DSP_IMAGE, place >> shift, place & ((1u << shift) - 1),
                      count * sizeof *words, words);
}

uint32_t wordsLeftInBlock(uint32_t place) {
    const uint32_t blockSize = 1u << flash_PartitionBlockShift(FLASH_DSP_IMAGE);
    return (blockSize - place % blockSize) / sizeof(Be32);
}

bool readWordCount(uint32_t* count) {
    const uint32_t partitionSize = flash_PartitionBlockCount(FLASH_DSP_IMAGE)
                                   << flash_PartitionBlockShift(FLASH_DSP_IMAGE);
    Be32 length;
    if (!readImage(LENGTH_AT, &length, 1)) return false;
    *count = length / sizeof(Be32);
    return length != 0 && length % sizeof(Be32) == 0 &&
           length <= partitionSize - LENGTH_AT - sizeof length;
}

// The DSP begins to take words from the queue when it is let go: once the queue is full.
bool sendImage(uint32_t count) {
    const uint64_t startUs = osClock_Microseconds();
    hw_Write32(QUEUE_CONTROL, CONTROL_LOAD);
    uint32_t place = LENGTH_AT + sizeof(Be32);
    bool running = false;
    while (count != 0) {
        Be32 words[CHUNK_WORDS];
        const uint32_t chunk = std::min({count, CHUNK_WORDS, wordsLeftInBlock(place)});
        if (!readImage(place, words, chunk)) return false;
        if (!running && !hasRoom(chunk)) {
            ctrlPort_SetBits(CONTROL_PORT_DSP_RUN);
            running = true;
        }
        waitUntil(hasRoom, chunk, startUs, LOAD_US);
        for (uint32_t i = 0; i < chunk; i++) hw_Write32(QUEUE, words[i]);
        place += chunk * sizeof(Be32);
        count -= chunk;
    }
    if (!running) ctrlPort_SetBits(CONTROL_PORT_DSP_RUN);
    return true;
}

bool answers() {
    const uint64_t startUs = osClock_Microseconds();
    hw_Write32(QUEUE_CONTROL, CONTROL_ASK);
    for (uint32_t word : HANDSHAKE) hw_Write32(QUEUE, word);
    hw_Write32(QUEUE_CONTROL, CONTROL_ASKED);
    waitUntil(hasStatus, STATUS_WORDS_WAIT, startUs, ANSWER_US);
    for (uint32_t word : HANDSHAKE) {
        if (hw_Read32(QUEUE) != word) return false;
    }
    hw_Write32(QUEUE_CONTROL, CONTROL_RUN);
    osClock_BusyWaitUs(SETTLE_US);
    return true;
}

}  // namespace

bool dsp_BootLoad() {
    ctrlPort_ClearBits(CONTROL_PORT_DSP_RUN);
    const uint64_t startUs = osClock_Microseconds();
    uint32_t words;
    if (!readWordCount(&words) || !sendImage(words)) return false;
    waitUntil(hasStatus, STATUS_READY, startUs, LOAD_US);
    return answers();
}
