#include "ui/window/monoGc.h"

#include <algorithm>

#include "platform/sysErr.h"

namespace {

constinit struct { MonoDrawOps ops; } self{};

bool isThere(const void* object, int error) {
    if (object == nullptr) sysErr_Record(error);
    return object != nullptr;
}

bool sets(const MonoGc* gc) { return gc->colour != MONO_COLOUR_CLEAR; }

uint8_t* byteOf(const MonoBitmap* bitmap, int32_t x, int32_t y) {
    return bitmap->pixels + y * static_cast<int32_t>(bitmap->bytesPerRow) + x / 8;
}

void apply(uint8_t* byte, unsigned mask, bool set) {
    *byte = static_cast<uint8_t>(set ? *byte | mask : *byte & ~mask);
}

void fill(MonoBitmap* bitmap, int32_t x, int32_t y, int32_t width, int32_t height, bool set) {
    for (int32_t row = y; row < y + height; row++) {
        for (int32_t at = x, count; at < x + width; at += count) {
            count = std::min(8 - at % 8, x + width - at);
            apply(byteOf(bitmap, at, row), (0xFF00u >> count & 0xFF) >> at % 8, set);
        }
    }
}

}  // namespace

void monoBitmap_Pixel(MonoBitmap* bitmap, int32_t x, int32_t y, bool set) {
    if (isThere(bitmap, 195)) fill(bitmap, x, y, 1, 1, set);
}

void monoBitmap_Pattern8(MonoBitmap* bitmap, int32_t x, int32_t y, uint8_t pattern, bool set) {
    if (!isThere(bitmap, 239)) return;
    uint8_t* first = byteOf(bitmap, x, y);
    apply(first, pattern >> x % 8, set);
    const uint8_t spill = static_cast<uint8_t>(pattern << (8 - x % 8));
    if (spill == 0) return;
    if (first + 1 == bitmap->pixels + bitmap->rows * bitmap->bytesPerRow) {
        sysErr_Record(259);
        return;
    }
    apply(first + 1, spill, set);
}

void monoBitmap_HLine(MonoBitmap* bitmap, int32_t x1, int32_t y, int32_t x2, bool set) {
    if (isThere(bitmap, 314)) fill(bitmap, x1, y, x2 - x1 + 1, 1, set);
}

void monoBitmap_VLine(MonoBitmap* bitmap, int32_t x, int32_t y1, int32_t y2, bool set) {
    if (isThere(bitmap, 411)) fill(bitmap, x, y1, 1, y2 - y1 + 1, set);
}

void monoBitmap_FillRect(MonoBitmap* bitmap, int32_t x, int32_t y, int32_t width, int32_t height,
                         bool set) {
    if (isThere(bitmap, 473)) fill(bitmap, x, y, width, height, set);
}

void monoGc_Pixel(const MonoGc* gc, int32_t x, int32_t y) {
    if (isThere(gc, 75)) monoBitmap_Pixel(gc->bitmap, x, y, sets(gc));
}

void monoGc_Pattern8(const MonoGc* gc, int32_t x, int32_t y, uint8_t pattern) {
    if (isThere(gc, 99)) monoBitmap_Pattern8(gc->bitmap, x, y, pattern, sets(gc));
}

void monoGc_HLine(const MonoGc* gc, int32_t x1, int32_t y, int32_t x2) {
    if (isThere(gc, 122)) monoBitmap_HLine(gc->bitmap, x1, y, x2, sets(gc));
}

void monoGc_VLine(const MonoGc* gc, int32_t x, int32_t y1, int32_t y2) {
    if (isThere(gc, 145)) monoBitmap_VLine(gc->bitmap, x, y1, y2, sets(gc));
}

void monoGc_FillRect(const MonoGc* gc, int32_t x, int32_t y, int32_t width, int32_t height) {
    if (isThere(gc, 170)) monoBitmap_FillRect(gc->bitmap, x, y, width, height, sets(gc));
}

void monoGc_RegisterOps() {
    self.ops = {.pixel = monoGc_Pixel,
                .pattern8 = monoGc_Pattern8,
                .hLine = monoGc_HLine,
                .vLine = monoGc_VLine,
                .fillRect = monoGc_FillRect};
}

const MonoDrawOps& monoGc_Ops() { return self.ops; }
