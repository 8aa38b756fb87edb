#include "tools/panel/picture.h"

#include <png.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "sim/board/headChip.h"

namespace {

constexpr uint8_t DARK = 0, BETWEEN = 128, LIGHT = 255;
constexpr size_t IN_A_ROW = 4;

bool isDark(const std::string& screen, size_t column, size_t row) {
    const size_t at = (row * SCREEN_COLUMNS + column) / 4;
    if (at >= screen.size()) return false;
    const int digit = screen[at] <= '9' ? screen[at] - '0' : screen[at] - 'a' + 10;
    return digit & 8 >> column % 4;
}

bool writeFile(const std::string& path, const void* data, size_t size) {
    FILE* file = fopen(path.c_str(), "wb");
    if (file == nullptr) return false;
    const bool written = fwrite(data, 1, size, file) == size;
    return fclose(file) == 0 && written;
}

}  // namespace

bool picture_Write(const std::string& path, const std::vector<std::string>& screens) {
    const size_t scale = screens.size() == 1 ? 4 : 2;
    const size_t gap = screens.size() == 1 ? 0 : 8;
    const size_t width = SCREEN_COLUMNS * scale, height = SCREEN_ROWS * scale;
    const size_t across = std::min(screens.size(), IN_A_ROW);
    const size_t down = (screens.size() + IN_A_ROW - 1) / IN_A_ROW;
    png_image image{.version = PNG_IMAGE_VERSION,
                    .width = static_cast<uint32_t>(across * (width + gap) + gap),
                    .height = static_cast<uint32_t>(down * (height + gap) + gap),
                    .format = PNG_FORMAT_GRAY};
    std::vector<uint8_t> dots(PNG_IMAGE_SIZE(image), BETWEEN);
    for (size_t n = 0; n < screens.size(); n++) {
        const size_t left = gap + n % IN_A_ROW * (width + gap);
        const size_t top = gap + n / IN_A_ROW * (height + gap);
        for (size_t y = 0; y < height; y++) {
            for (size_t x = 0; x < width; x++) {
                dots[(top + y) * image.width + left + x] =
                    isDark(screens[n], x / scale, y / scale) ? DARK : LIGHT;
            }
        }
    }
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
    std::vector<uint8_t> packed(size);
    if (!png_image_write_to_memory(&image, packed.data(), &size, 0, dots.data(), 0, nullptr)) {
        errno = ENOMEM;
        return false;
    }
    return writeFile(path, packed.data(), size);
}
