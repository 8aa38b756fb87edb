#include "platform/jsonText.h"

#include <cstdarg>
#include <cstdio>

void json_Append(JsonText* json, const char* format, ...) {
    if (json->full) return;
    const size_t room = json->size - json->length;
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf(json->text + json->length, room, format, arguments);
    va_end(arguments);
    if (length >= 0 && static_cast<size_t>(length) < room) {
        json->length += static_cast<size_t>(length);
    } else {
        json->full = true;
        if (room) json->text[json->length] = 0;
    }
}

void json_AppendString(JsonText* json, const char* text, size_t length) {
    const size_t start = json->length;
    json_Append(json, "\"");
    for (size_t i = 0; i < length; i++) {
        const auto byte = static_cast<uint8_t>(text[i]);
        if (byte == '"' || byte == '\\') {
            json_Append(json, "\\%c", byte);
        } else if (byte < ' ' || byte > '~') {
            json_Append(json, "\\u%04x", byte);
        } else {
            json_Append(json, "%c", byte);
        }
    }
    json_Append(json, "\"");
    if (json->full && start < json->size) json->text[json->length = start] = 0;
}
