#include "sim/boot/images.h"

#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"
#include "sim/board/flashCells.h"

namespace {

constexpr char MARKER[] = "*/iBbbEl/*";
constexpr uint32_t DSP_ADDRESS = 0x360000;
constexpr uint32_t DSP_ROOM = 0x50000;
constexpr uint32_t DSP_LENGTH_AT = 256;
constexpr uint32_t DSP_WORDS = 64;

struct Segment {
    Be32 words;
    Be32 start;
    Be32 seed;  // makes the sum of all words 0xFFFFFFFF
};
struct SegmentTable {
    Be32 address;  // of what follows
    Segment segment;
    Be32 end;
};

}  // namespace

void images_Seal(uint8_t* image, const ImageLayout& layout, const char* version) {
    const uint32_t words = layout.size / sizeof(Be32);
    uint32_t sum = 0;
    for (uint32_t i = 0; i < words; i++) {
        Be32 word;
        memcpy(&word, image + layout.first + i * sizeof word, sizeof word);
        sum += word;
    }
    uint8_t* header = image + layout.header;
    const size_t textLength = strlen(MARKER) + strlen(version);
    const uint32_t tableAt = static_cast<uint32_t>(textLength / 4 * 4 + 4);
    const SegmentTable table{layout.address + layout.header + tableAt + 4,
                             {words, layout.address + layout.first, ~sum},
                             0};
    memset(header, 0, tableAt);
    memcpy(header, MARKER, strlen(MARKER));
    memcpy(header + strlen(MARKER), version, strlen(version));
    memcpy(header + tableAt, &table, sizeof table);
}

void images_WriteDsp(uint8_t* nor) {
    uint8_t* partition = nor + DSP_ADDRESS;
    flashCells_Erase(partition, DSP_ROOM);
    for (uint32_t i = 0; i <= DSP_WORDS; i++) {
        const Be32 word = i == 0 ? DSP_WORDS * sizeof(Be32) : i;
        memcpy(partition + DSP_LENGTH_AT + i * sizeof word, &word, sizeof word);
    }
    images_Seal(
        partition,
        {DSP_ADDRESS, 0, DSP_LENGTH_AT, static_cast<uint32_t>((1 + DSP_WORDS) * sizeof(Be32))},
        "QDSPIMAGE_1.00.00.0000");
}

void images_ArmKilledState(uint8_t* nor) {
    constexpr Be16 ARMED = 0xFE2A;
    memcpy(nor + KILLED_STATE_CONTROL, &ARMED, sizeof ARMED);
}
