#include "ui/engine/uiTexts.h"

#include <algorithm>
#include <bitset>
#include <cstring>
#include <utility>

#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/textCodec.h"
#include "platform/kernel.h"
#include "platform/sysErr.h"
#include "settings/screens.h"
#include "storage/config/paramLinks.h"
#include "ui/engine/uiState.h"
#include "ui/window/displayProfile.h"

namespace {

constexpr uint8_t SCREEN_DATABASE = 2;
constexpr int ERROR_NO_WORDING = 2566;
constexpr size_t MOST_TEXTS = 1044;

// A radio without its databases has to say so.
struct BuiltIn {
    UiText id;
    const char* text;
};
constexpr BuiltIn builtIn[] = {
    {TEXT_NOT_PROGRAMMED, "Not programmed"},
    {TEXT_BEING_PROGRAMMED, "Programming"},
    {TEXT_SYSTEM_FAULT, "System fault"},
    {TEXT_UPDATING, "Updating"},
    {TEXT_PLEASE_WAIT, "Please wait"},
    {TEXT_SERVICE_MODE, "Service mode"},
    {TEXT_UNDOING, "Going back"},
};

enum TextSet : uint32_t { SET_LABELS, SET_TITLES, SET_TEXTS, SET_COUNT };

constinit struct { std::bitset<MOST_TEXTS> missed[SET_COUNT]; } self{};

char* read(ParamField field, uint32_t record, char* buffer, size_t size) {
    const auto place = static_cast<uint16_t>(std::min<uint32_t>(record, PARAM_NO_RECORD));
    paramDb_ReadTextOrNone(field, place, {buffer, size});
    return buffer;
}

char* checked(TextSet set, uint32_t id, char* text, size_t size) {
    if (id == 0 || size < 2 || text[0] != '\0' || !paramDb_IsLoaded(SCREEN_DATABASE)) return text;
    const SchedulerLock lock;
    if (id >= MOST_TEXTS || !self.missed[set][id]) sysErr_Record(ERROR_NO_WORDING, set, id);
    if (id < MOST_TEXTS) self.missed[set][id] = true;
    return text;
}

ColourSlot colourOf(LabelText id) {
    if ((id >= LABEL_REJECT && id <= LABEL_NO) || id == LABEL_DELETE || id == LABEL_LATER)
        return COLOUR_LABEL_NO;
    const bool agrees =
        id == LABEL_ANSWER || id == LABEL_YES || id == LABEL_OK || id == LABEL_ACCEPT;
    return agrees ? COLOUR_LABEL_YES : COLOUR_LABEL;
}

uint32_t setting(ParamField table, ParamField field, uint32_t otherwise) {
    return paramDb_RecordCount(table) != 0 ? paramDb_ReadField(field) : otherwise;
}
uint32_t trunked(ParamField field, uint32_t otherwise) {
    return setting(table_trunkedHome, field, otherwise);
}

// One conversion, from behind its % to its letter. Gives where the format goes on.
const char* convert(const char* format, const TextArgument* argument, char (&out)[UI_TEXT_SIZE]) {
    constexpr int MOST_WIDTH = 20;
    const bool zeros = *format == '0' || *format == '.';
    int width = 0;
    for (; *format && strchr("0123456789.-lh", *format); format++) {
        if (*format >= '0' && *format <= '9')
            width = std::min(width * 10 + *format - '0', MOST_WIDTH);
    }
    out[0] = '\0';
    const char letter = *format;
    if (letter == '\0') return format;
    if (!argument || argument->text || !strchr("diuxX", letter)) return format + 1;
    const auto value = static_cast<long long>(argument->number);
    const auto bits = static_cast<unsigned>(value);
    if (letter == 'x') {
        baseLib_Snprintf(out, sizeof out, zeros ? "%0*x" : "%*x", width, bits);
    } else if (letter == 'X') {
        baseLib_Snprintf(out, sizeof out, zeros ? "%0*X" : "%*X", width, bits);
    } else {
        baseLib_Snprintf(out, sizeof out, zeros ? "%0*lld" : "%*lld", width, value);
    }
    return format + 1;
}

}  // namespace

char* uiSvc_GetText(UiText id, char* buffer, size_t size) {
    const BuiltIn* own = std::ranges::find(builtIn, id, &BuiltIn::id);
    if (!paramDb_IsLoaded(SCREEN_DATABASE) && own != std::end(builtIn) && size != 0) {
        baseLib_StrlcpyUtf8(buffer, own->text, size);
        return buffer;
    }
    return checked(SET_TEXTS, id, read(uiText_text, id, buffer, size), size);
}

char* uiSvc_GetShortText(ShortText id, char* buffer, size_t size) {
    return checked(SET_TITLES, id, read(shortText_text, id, buffer, size), size);
}

char* uiSvc_GetMenuRowText(uint16_t menuRow, char* buffer, size_t size) {
    return read(menuRow_label, menuRow, buffer, size);
}

void uiSvc_SetLabelText(LabelText id, ScreenLabel& label) {
    label.colour = disp_GetColour(colourOf(id));
    read(labelText_text, id, label.text, sizeof label.text);
    checked(SET_LABELS, id, label.text, sizeof label.text);
}

bool uiSvc_LabelIs(LabelText id, const ScreenLabel& label) {
    ScreenLabel other;
    uiSvc_SetLabelText(id, other);
    return strcmp(other.text, label.text) == 0;
}

char* uiText_Format(char* buffer, size_t size, const char* format,
                    std::initializer_list<TextArgument> arguments) {
    if (size == 0) return buffer;
    buffer[0] = '\0';
    const TextArgument* next = arguments.begin();
    while (*format != '\0') {
        char piece[UI_TEXT_SIZE];
        if (const size_t plain = strcspn(format, "%")) {
            const size_t room = std::min(plain + 1, sizeof piece);
            format += std::max<size_t>(baseLib_StrlcpyUtf8(piece, format, room), 1);
        } else if (format[1] == '%') {
            strcpy(piece, "%");
            format += 2;
        } else {
            const TextArgument* argument = next != arguments.end() ? next++ : nullptr;
            format = convert(format + 1, argument, piece);
            if (format[-1] == 's' && argument && argument->text) {
                baseLib_StrlcatUtf8(buffer, argument->text, size);
            }
        }
        baseLib_StrlcatUtf8(buffer, piece, size);
    }
    return buffer;
}

void uiFmt_FormatDottedQuad(uint32_t address, char* buffer) {
    const auto byte = [=](int n) { return static_cast<unsigned>(address >> 8 * n & 0xFF); };
    baseLib_Snprintf(buffer, UI_DOTTED_QUAD_SIZE, "%u.%u.%u.%u", byte(3), byte(2), byte(1),
                     byte(0));
}
void uiSvc_FormatCode(char* buffer, size_t size, uint16_t code) {
    baseLib_Snprintf(buffer, size, "%04X", code);
}
void uiSvc_GetDateSeparator(char* buffer, size_t size) { baseLib_Strlcpy(buffer, ".", size); }

uint32_t uiCfg_ScreenSeconds() { return setting(table_display, display_screenSeconds, 60); }
bool uiCfg_ListsWrap() { return setting(table_display, display_pagesWrap, 0); }
bool uiState_ShowUnitNumbers() {
    return setting(table_conventionalHome, conventionalHome_showsNumbers, 0);
}
uint32_t uiCfg_ConventionalScroll() {
    return setting(table_conventionalHome, conventionalHome_scroll, 5);
}
uint32_t uiCfg_ConventionalLeftKey() {
    return setting(table_conventionalHome, conventionalHome_leftKey, 1);
}
uint32_t uiCfg_DigitKey() { return setting(table_digitKey, digitKey_screen, 0); }
bool uiCfg_KeepsPopups() {
    if (uiState_IsTrunked()) return trunked(trunkedHome_keepsPopups, 0);
    return setting(table_conventionalHome, conventionalHome_keepsPopups, 0);
}

uint32_t uiSvc_GetSettingA() { return trunked(trunkedHome_scroll, 2); }
uint32_t uiSvc_GetSettingB() { return trunked(trunkedHome_leftKey, 2); }
uint32_t uiCfg_HomeStyle() { return trunked(trunkedHome_style, 5); }
LastCallMode uiCfg_LastCallMode() { return LastCallMode{trunked(trunkedHome_lastCall, 1)}; }
bool uiCfg_LastCallMode1() { return uiCfg_LastCallMode() == LAST_CALL_AFTER_CALL; }
bool uiCfg_ShowParty() { return trunked(trunkedHome_showsParty, 1); }
bool uiCfg_ShowPartyAlt() { return trunked(trunkedHome_showsOtherParty, 1); }
bool uiCfg_CallBackLast() { return trunked(trunkedHome_callsBackLast, 1); }
bool uiCfg_CallBackParty() { return trunked(trunkedHome_callsBackParty, 1); }
uint32_t uiCfg_HoldSeconds() { return trunked(trunkedHome_holdSeconds, 5); }
uint32_t uiCfg_PartyHoldSeconds() { return trunked(trunkedHome_partySeconds, 5); }
uint32_t uiCfg_GroupsSeconds() { return trunked(trunkedHome_groupsSeconds, 0); }
bool uiCfg_GroupsOfZone() { return trunked(trunkedHome_groupsOfZone, 1); }
bool uiCfg_GroupMarksAreWords() { return trunked(trunkedHome_groupMarks, 1); }
bool uiCfg_KeyRepeat() { return trunked(trunkedHome_keyRepeat, 0); }
bool uiCfg_TextHoldOff() { return trunked(trunkedHome_textHold, 0); }
bool uiCfg_TextCountdown() { return trunked(trunkedHome_textCountdown, 0); }
