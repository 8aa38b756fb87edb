// Clip regions (Pw_): the part of a window that nothing covers, as rectangles that don't overlap.
#pragma once
#include <cstddef>
#include <cstdint>

struct PwRect {
    int16_t x;
    int16_t y;
    int16_t width;
    int16_t height;
};

constexpr PwRect Pw_Rect(int x, int y, int width, int height) {
    return {static_cast<int16_t>(x), static_cast<int16_t>(y), static_cast<int16_t>(width),
            static_cast<int16_t>(height)};
}
constexpr bool Pw_RectIsEmpty(const PwRect& rect) { return rect.width <= 0 || rect.height <= 0; }
PwRect Pw_RectIntersection(const PwRect& a, const PwRect& b);

constexpr size_t PW_REGION_RECTS = 16;
struct PwRegion {
    uint8_t count;
    PwRect rects[PW_REGION_RECTS];
};

PwRegion Pw_RegionOf(const PwRect& rect);
// False: not all pieces had room. The region is then too small, never too large.
[[nodiscard]] bool Pw_RegionSubtract(PwRegion& region, const PwRect& hole);
bool Pw_RegionTouches(const PwRegion& region, const PwRect& rect);
