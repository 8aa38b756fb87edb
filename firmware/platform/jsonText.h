// JSON that grows piece by piece in a buffer of fixed size. A piece that doesn't fit leaves nothing
// of itself behind, and nothing follows it.
#pragma once
#include <cstddef>
#include <cstdint>

struct JsonText {
    char* text;
    size_t size;
    size_t length;
    bool full;
};

[[gnu::format(printf, 2, 3)]] void json_Append(JsonText* json, const char* format, ...);
void json_AppendString(JsonText* json, const char* text, size_t length);  // with its quotes
