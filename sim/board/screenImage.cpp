#include "sim/board/screenImage.h"

#include <zlib.h>

#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"
#include "sim/board/headChip.h"

namespace {

constexpr unsigned SCALE = 4;
constexpr unsigned WIDTH = SCREEN_COLUMNS * SCALE;
constexpr unsigned HEIGHT = SCREEN_ROWS * SCALE;

struct Header {
    Be32 width = WIDTH;
    Be32 height = HEIGHT;
    uint8_t bitsPerPixel = 1;
    uint8_t greyscale = 0;
    uint8_t deflate = 0;
    uint8_t filters = 0;
    uint8_t interlace = 0;
};
static_assert(sizeof(Header) == 13);

void append(std::string& picture, const char* type, const void* data, size_t size) {
    const Be32 length(static_cast<uint32_t>(size));
    picture.append(reinterpret_cast<const char*>(length.bytes), sizeof length);
    const size_t start = picture.size();
    picture.append(type, 4);
    if (size != 0) picture.append(static_cast<const char*>(data), size);
    const auto* checked = reinterpret_cast<const Bytef*>(picture.data() + start);
    const Be32 sum(static_cast<uint32_t>(crc32(0, checked, static_cast<uInt>(size + 4))));
    picture.append(reinterpret_cast<const char*>(sum.bytes), sizeof sum);
}

}  // namespace

std::string screenImage_Text() {
    constexpr const char* halves[] = {" ", "\u2580", "\u2584", "\u2588"};
    std::string text;
    for (unsigned row = 0; row < SCREEN_ROWS; row += 2) {
        for (unsigned column = 0; column < SCREEN_COLUMNS; column++) {
            text += halves[headChip_Pixel(column, row) + 2 * headChip_Pixel(column, row + 1)];
        }
        text += '\n';
    }
    return text;
}

std::string screenImage_Png() {
    uint8_t rows[HEIGHT][1 + WIDTH / 8]{};  // each begins with its filter: none
    for (unsigned y = 0; y < HEIGHT; y++) {
        for (unsigned x = 0; x < WIDTH; x++) {
            const bool dark = headChip_ScreenOn() && headChip_Pixel(x / SCALE, y / SCALE);
            if (!dark) rows[y][1 + x / 8] |= static_cast<uint8_t>(0x80 >> x % 8);
        }
    }
    uint8_t packed[sizeof rows + 1024];
    uLongf size = sizeof packed;
    compress2(packed, &size, &rows[0][0], sizeof rows, Z_BEST_COMPRESSION);

    std::string picture = "\x89PNG\r\n\x1A\n";
    const Header header;
    append(picture, "IHDR", &header, sizeof header);
    append(picture, "IDAT", packed, size);
    append(picture, "IEND", nullptr, 0);
    return picture;
}
