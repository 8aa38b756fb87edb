// What is told of statuses that have come and of bearers (status_, notice_), and how a text is cut
// into lines (text_).
#pragma once
#include <span>

#include "pers/interface/networkMessages.h"
#include "pers/interface/textMessages.h"
#include "ui/popups/popup.h"

void status_OnTextMessage(const StatusReceived& status);
void notice_Fire();
void notice_OnRepeat();

void status_OnOutcome(const BearerNotice& notice);
void status_SetOutcomeCallback(void (*closed)());  // of the popup about a change of bearer
void status_ClearOutcomeCallback();
bool status_AnyTextSet();
void status_ShowText(UiText text);  // which takes the bearer's name
bool menu_ItemAllowed(uint16_t menuRow);

struct WrappedText {
    size_t lines;
    Font font;
    bool complete;
    bool wordsKept;
};
// In the first font if it fits so, else in the second.
WrappedText text_WrapLines(const char* text, Font first, Font second, int width,
                           std::span<char[POPUP_LINE_SIZE]> lines);
