// In place of the patches that the controllers' makers supply: their shape and length, no content.
#include "sim/bluetooth/btPacket.h"

namespace {

template <size_t Size>
struct Image {
    uint8_t bytes[Size]{};
    size_t used = 0;

    constexpr void add(bool typed, Le16 opcode, size_t length, uint8_t fill) {
        if (typed) bytes[used++] = H4_COMMAND;
        for (const uint8_t byte : opcode.bytes) bytes[used++] = byte;
        bytes[used++] = static_cast<uint8_t>(length);
        while (length-- > 0) bytes[used++] = fill;
    }
    // So many commands that end where the last `spared` bytes begin.
    constexpr void spread(bool typed, uint16_t opcode, size_t commands, size_t spared) {
        for (; commands > 0; commands--) {
            add(typed, opcode, (Size - spared - used) / commands - (typed ? 4 : 3), 0);
        }
    }
};

constexpr auto patch = [] {
    constexpr uint16_t WRITE_RAM = 0xFC4C, LAUNCH_RAM = 0xFC4E;
    Image<17'514> image;
    image.spread(false, WRITE_RAM, 99, 7);
    image.add(false, LAUNCH_RAM, 4, 0xFF);
    return image;
}();

constexpr auto script = [] {
    constexpr uint16_t WRITE_MEMORY = 0xFF05;
    Image<8931> image;
    image.spread(true, WRITE_MEMORY, 48, 0);
    return image;
}();

static_assert(patch.used == sizeof patch.bytes && script.used == sizeof script.bytes);

}  // namespace

constinit const std::span<const uint8_t> bt_Bcm4329Patch = patch.bytes;
constinit const std::span<const uint8_t> bt_Cc2564InitScript = script.bytes;
