#include "ui/engine/uiDial.h"

#include <algorithm>
#include <cstring>

#include "platform/BaseLibrary/numbers.h"
#include "ui/entry/partyRequests.h"
#include "ui/screens/screen.h"

namespace {

constexpr size_t MOST_CHARACTERS = sizeof DialRequest::text - 1;

// A level is one of the dial codes of MPT1343: "*05*" before a number sends it status 5.
struct LevelForm {
    DialMode mode;
    const char* before;
    bool leadsOn;  // whom it goes to may follow
    ScreenId screens[3];
};
constexpr LevelForm forms[] = {
    {DIAL_NUMBER, "", false, {SCREEN_DIAL}},
    {DIAL_STORED_NUMBER, "", false, {SCREEN_STORED_CALLS}},
    {DIAL_STATUS, "*0", true, {SCREEN_TRUNK_STATUSES}},
    {DIAL_STORED_TEXT, "*2*", true, {SCREEN_TRUNK_STORED_TEXTS}},
    {DIAL_NEW_TEXT, "*2*", true, {SCREEN_TRUNK_NEW_TEXT, SCREEN_TRUNK_LAST_TEXT}},
    {DIAL_CALL_BACK_OF, "*0*", false, {}},
    {DIAL_CANCEL_CALL_BACK, "#0*", false, {}},
    {DIAL_CALL_BACK, "*0", false, {}},
    {DIAL_TARGET, "", false, {SCREEN_TRUNK_TARGETS, SCREEN_SEND_TO_TARGET}},
};

struct Level {
    const LevelForm* form;
    char text[MOST_CHARACTERS + 1];
};

constinit struct {
    Level levels[2];  // what, and to whom
    size_t count;
    char sent[MOST_CHARACTERS + 1];  // and not answered yet
} self{};

void compose(char* buffer, size_t size, size_t levels) {
    buffer[0] = '\0';
    for (size_t i = 0; i < levels; i++) {
        const Level& level = self.levels[i];
        baseLib_StrlcatUtf8(buffer, level.form->before, size);
        baseLib_StrlcatUtf8(buffer, level.text, size);
        if (i + 1 < self.count) baseLib_StrlcatUtf8(buffer, "*", size);
    }
}

}  // namespace

bool uiDial_Begin(DialMode mode) {
    const LevelForm* form = std::ranges::find(forms, mode, &LevelForm::mode);
    if (form == std::end(forms) || self.count == std::size(self.levels)) return false;
    if (self.count != 0) {
        const LevelForm& first = *self.levels[0].form;
        // A stored text can be changed before it is sent.
        if (first.mode == DIAL_STORED_TEXT && mode == DIAL_NEW_TEXT) return true;
        if (!first.leadsOn || form->before[0] != '\0') return false;
    }
    self.levels[self.count++] = {.form = form};
    return true;
}

bool uiDial_SetDigits(const char* text, size_t length) {
    if (self.count == 0) return true;
    Level& level = self.levels[self.count - 1];
    if (length > uiDial_Limit()) return false;
    // In a text, a star would end it, and the rest would be dialled.
    if (level.form->leadsOn && length != 0 && memchr(text, '*', length)) return false;
    if (length != 0) memcpy(level.text, text, length);
    level.text[length] = '\0';
    return true;
}

void uiDial_Send() {
    char text[MOST_CHARACTERS + 1];
    compose(text, sizeof text, self.count);
    if (text[0] == '\0' || strcmp(text, self.sent) == 0) return;
    strcpy(self.sent, text);
    screen_DialString(SCREEN_NO_TARGET, text, strlen(text));
}
void uiDial_Answered() { self.sent[0] = '\0'; }

void uiDial_End() {
    uiDial_Answered();
    if (self.count != 0) self.count--;
}
void uiState_ClearPending() {
    uiDial_Answered();
    self.count = 0;
}

bool uiDial_Busy(ScreenId screen) {
    if (self.count == 0 || screen == SCREEN_NONE) return false;
    return std::ranges::count(self.levels[self.count - 1].form->screens, screen) != 0;
}

DialMode uiDial_Mode() { return self.count == 0 ? DIAL_NONE : self.levels[0].form->mode; }

uint16_t uiDial_Value(size_t level) {
    if (level >= self.count) return 0;
    const char* text = self.levels[level].text;
    uint32_t value;
    return baseLib_ParseDecimal(&value, strlen(text), text) ? static_cast<uint16_t>(value) : 0;
}

size_t uiDial_Limit() {
    if (self.count == 0) return MOST_CHARACTERS;
    char prefix[MOST_CHARACTERS + 1];
    uiDial_Prefix(prefix, sizeof prefix);
    const size_t used = strlen(prefix) + strlen(self.levels[self.count - 1].form->before);
    return MOST_CHARACTERS - std::min(used, MOST_CHARACTERS);
}

void uiDial_Prefix(char* buffer, size_t size) {
    if (size != 0) compose(buffer, size, self.count == 0 ? 0 : self.count - 1);
}
