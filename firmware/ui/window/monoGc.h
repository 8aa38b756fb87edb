// Drawing into a bitmap of one bit a pixel (monoBitmap_), also through a context that has the
// bitmap and the colour (monoGc_). Nothing clips: the caller keeps inside the bitmap.
#pragma once
#include <cstdint>

struct MonoBitmap {  // row by row; a byte's highest bit is its leftmost pixel
    uint32_t width;
    uint32_t rows;
    uint32_t bytesPerRow;
    uint8_t* pixels;
};

constexpr uint32_t MONO_COLOUR_CLEAR = 0;  // every other colour sets
struct MonoGc {
    MonoBitmap* bitmap;
    uint32_t colour;
};

struct MonoDrawOps {
    void (*pixel)(const MonoGc* gc, int32_t x, int32_t y);
    void (*pattern8)(const MonoGc* gc, int32_t x, int32_t y, uint8_t pattern);
    void (*hLine)(const MonoGc* gc, int32_t x1, int32_t y, int32_t x2);
    void (*vLine)(const MonoGc* gc, int32_t x, int32_t y1, int32_t y2);
    void (*fillRect)(const MonoGc* gc, int32_t x, int32_t y, int32_t width, int32_t height);
};

void monoBitmap_Pixel(MonoBitmap* bitmap, int32_t x, int32_t y, bool set);
void monoBitmap_Pattern8(MonoBitmap* bitmap, int32_t x, int32_t y, uint8_t pattern, bool set);
void monoBitmap_HLine(MonoBitmap* bitmap, int32_t x1, int32_t y, int32_t x2, bool set);
void monoBitmap_VLine(MonoBitmap* bitmap, int32_t x, int32_t y1, int32_t y2, bool set);
void monoBitmap_FillRect(MonoBitmap* bitmap, int32_t x, int32_t y, int32_t width, int32_t height,
                         bool set);

void monoGc_Pixel(const MonoGc* gc, int32_t x, int32_t y);
void monoGc_Pattern8(const MonoGc* gc, int32_t x, int32_t y, uint8_t pattern);
void monoGc_HLine(const MonoGc* gc, int32_t x1, int32_t y, int32_t x2);
void monoGc_VLine(const MonoGc* gc, int32_t x, int32_t y1, int32_t y2);
void monoGc_FillRect(const MonoGc* gc, int32_t x, int32_t y, int32_t width, int32_t height);

void monoGc_RegisterOps();
const MonoDrawOps& monoGc_Ops();
