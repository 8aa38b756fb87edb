#include "ui/window/pw_region.h"

#include <algorithm>
#include <span>

PwRect Pw_RectIntersection(const PwRect& a, const PwRect& b) {
    const int left = std::max(a.x, b.x);
    const int top = std::max(a.y, b.y);
    const int right = std::min(a.x + a.width, b.x + b.width);
    const int bottom = std::min(a.y + a.height, b.y + b.height);
    if (right <= left || bottom <= top) return {};
    return Pw_Rect(left, top, right - left, bottom - top);
}

PwRegion Pw_RegionOf(const PwRect& rect) {
    if (Pw_RectIsEmpty(rect)) return {};
    return {.count = 1, .rects = {rect}};
}

bool Pw_RegionSubtract(PwRegion& region, const PwRect& hole) {
    PwRegion rest{};
    bool whole = true;
    const auto keep = [&](const PwRect& piece) {
        if (Pw_RectIsEmpty(piece)) return;
        if (rest.count == PW_REGION_RECTS) {
            whole = false;
            return;
        }
        rest.rects[rest.count++] = piece;
    };
    for (const PwRect& rect : std::span(region.rects, region.count)) {
        const PwRect cut = Pw_RectIntersection(rect, hole);
        if (Pw_RectIsEmpty(cut)) {
            keep(rect);
            continue;
        }
        const int right = cut.x + cut.width;
        const int bottom = cut.y + cut.height;
        keep(Pw_Rect(rect.x, rect.y, rect.width, cut.y - rect.y));
        keep(Pw_Rect(rect.x, cut.y, cut.x - rect.x, cut.height));
        keep(Pw_Rect(right, cut.y, rect.x + rect.width - right, cut.height));
        keep(Pw_Rect(rect.x, bottom, rect.width, rect.y + rect.height - bottom));
    }
    region = rest;
    return whole;
}

bool Pw_RegionTouches(const PwRegion& region, const PwRect& rect) {
    return std::any_of(region.rects, region.rects + region.count, [&](const PwRect& piece) {
        return !Pw_RectIsEmpty(Pw_RectIntersection(piece, rect));
    });
}
