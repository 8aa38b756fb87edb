// Whether a text is JSON, for tests of what the radio renders.
#pragma once
#include <cstring>
#include <string>

struct JsonCheck {
    const char* at;

    bool take(char wanted) {
        at += strspn(at, " \n");
        if (*at != wanted) return false;
        at++;
        return true;
    }
    bool string() {
        if (!take('"')) return false;
        for (; *at != '"'; at++) {
            if (static_cast<unsigned char>(*at) < ' ' || *at & 0x80) return false;
            if (*at == '\\' && !strchr("\"\\u", *++at)) return false;
        }
        return take('"');
    }
    template <class Item>
    bool list(char end, Item item) {
        if (take(end)) return true;
        do {
            if (!item()) return false;
        } while (take(','));
        return take(end);
    }
    bool value() {
        if (take('[')) return list(']', [this] { return value(); });
        if (take('{')) return list('}', [this] { return string() && take(':') && value(); });
        if (*at == '"') return string();
        const size_t digits = strspn(at + (*at == '-'), "0123456789");
        at += digits + (*at == '-');
        return digits > 0;
    }
};

inline bool sim_IsJson(const std::string& text) {
    JsonCheck check{text.c_str()};
    return check.value() && check.take('\0');
}
