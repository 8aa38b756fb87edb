#include "ui/popups/textWrap.h"

#include <string_view>

#include "platform/BaseLibrary/textCodec.h"

namespace {

struct Pass {
    Font font;
    bool keepsBreaks;
    bool keepsWords;
    bool cutsLongWords;  // that no line has room for; else they end the text
};

bool isBreak(char32_t code) { return code == '\n' || code == '\r'; }
bool isBlank(char32_t code) { return code == ' ' || code == '\t' || isBreak(code); }

struct Cut {
    size_t length;  // of the line
    size_t next;    // where the following one begins; 0: the word doesn't fit
};

Cut cutLine(std::string_view text, const Pass& pass, int room) {
    Cut lastChance{};
    int width = 0;
    for (size_t at = 0, after = 0; at < text.size(); at = after) {
        char32_t code;
        const TextStatus status =
            baseLib_TextDecodeChar(&code, &after, TEXT_CODEC_UTF8, {text.data(), text.size()});
        if (status != TEXT_OK) {
            sysErr_Record(161, status);
            return {at, text.size()};
        }
        if (pass.keepsBreaks && isBreak(code)) return {at, after};
        width += disp_GetCharWidth(pass.font, isBlank(code) ? U' ' : code);
        if ((width > room && at != 0) || after >= POPUP_LINE_SIZE) {
            if (isBlank(code))
                return {at, std::min(text.find_first_not_of(' ', after), text.size())};
            const bool cutsIt = !pass.keepsWords || (pass.cutsLongWords && lastChance.next == 0);
            return cutsIt ? Cut{at, at} : lastChance;
        }
        if (isBlank(code)) lastChance = {at, after};
        if (code == '-' || code == '/' || code == '\\') lastChance = {after, after};
    }
    return {text.size(), text.size()};
}

WrappedText wrap(std::string_view text, const Pass& pass, int width,
                 std::span<char[POPUP_LINE_SIZE]> lines) {
    for (char* line : lines) *line = 0;
    size_t count = 0;
    while (!text.empty() && count < lines.size()) {
        const Cut cut = cutLine(text, pass, width);
        if (cut.next == 0) break;
        char* line = lines[count++];
        for (const char byte : text.substr(0, cut.length)) *line++ = isBlank(byte) ? ' ' : byte;
        if (cut.length == 0) *line++ = ' ';  // an empty line would be taken for none
        *line = 0;
        text.remove_prefix(cut.next);
    }
    return {count, pass.font, text.empty(), pass.keepsWords};
}

}  // namespace

WrappedText text_WrapLines(const char* text, Font first, Font second, int width,
                           std::span<char[POPUP_LINE_SIZE]> lines) {
    const Pass passes[] = {
        {.font = first, .keepsBreaks = true, .keepsWords = true},
        {.font = second, .keepsBreaks = true, .keepsWords = true},
        {.font = second, .keepsWords = true},
        {.font = second},
    };
    WrappedText wrapped{};
    for (const Pass& pass : passes) {
        if (!wrapped.complete) wrapped = wrap(text, pass, width, lines);
    }
    return wrapped;
}

WrappedText text_WrapStart(const char* text, Font font, int width,
                           std::span<char[POPUP_LINE_SIZE]> lines) {
    return wrap(text,
                {.font = font, .keepsBreaks = true, .keepsWords = true, .cutsLongWords = true},
                width, lines);
}
