// A short list with its room inside. What no longer fits is dropped.
#pragma once
#include <algorithm>
#include <cstddef>

template <class Item, size_t Most>
struct BoundedList {
    Item items[Most];
    size_t count;

    bool add(const Item& item) {  // false: it is full
        if (count == Most) return false;
        items[count++] = item;
        return true;
    }
    void dropFirst(size_t dropped = 1) {
        std::shift_left(begin(), end(), static_cast<ptrdiff_t>(dropped));
        count -= std::min(dropped, count);
    }

    bool empty() const { return count == 0; }
    bool full() const { return count == Most; }
    size_t size() const { return count; }
    Item& operator[](size_t place) { return items[place]; }
    const Item& operator[](size_t place) const { return items[place]; }
    Item& back() { return items[count - 1]; }
    Item* begin() { return items; }
    Item* end() { return items + count; }
    const Item* begin() const { return items; }
    const Item* end() const { return items + count; }
};
