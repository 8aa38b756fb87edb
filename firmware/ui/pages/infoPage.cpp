#include "ui/pages/infoPage.h"

#include <algorithm>
#include <cstring>

#include "pers/interface/trunkMessages.h"
#include "platform/sysErr.h"
#include "storage/config/dbGet.h"
#include "ui/engine/uiState.h"
#include "ui/engine/uiTexts.h"

namespace {

constexpr size_t MOST_LINES = 15;
constexpr size_t DIGITS_IN_A_LINE = 12;
constexpr size_t MOST_DIGIT_LINES = 3;

constinit struct {
    DirectoryDetails details;
    PopupItem lines[MOST_LINES];
    size_t lineCount;
} self{};

template <size_t Size>
void end(CountedText<Size>& field) {
    field.text[field.length == 0 ? 0 : Size - 1] = '\0';
}

// --- One line each

template <UiText Text>
void say(char* line, size_t size) {
    uiSvc_GetText(Text, line, size);
}
template <auto Field>
void copy(char* line, size_t size) {
    baseLib_StrlcpyUtf8(line, (self.details.*Field).text, size);
}
template <auto Field>
void count(char* line, size_t size) {
    uiText_Format(line, size, "%u", {unsigned{self.details.*Field}});
}
template <UiText Title, auto Field>
void countOf(char* line, size_t size) {
    uiText_Format(line, size, "%s: %u", {Wording(Title).text, unsigned{self.details.*Field}});
}
template <UiText Title, auto Field>
void megahertzOf(char* line, size_t size) {
    const uint32_t hz = self.details.*Field;
    uiText_Format(line, size, "%s: %u.%06u",
                  {Wording(Title).text, unsigned{hz / 1'000'000}, unsigned{hz % 1'000'000}});
}

using Contact = DirectoryDetails;
constexpr PopupItem infoLine_FirstText = copy<&Contact::name>;
constexpr PopupItem infoLine_Name = copy<&Contact::teamName>;
constexpr PopupItem infoLine_Note = copy<&Contact::referenceName>;
constexpr PopupItem infoLine_Short = copy<&Contact::code>;
constexpr PopupItem infoLine_Second = copy<&Contact::statusName>;
constexpr PopupItem infoLine_Third = copy<&Contact::functionName>;
constexpr PopupItem infoLine_Header = say<TEXT_DETAIL_UNUSABLE>;
constexpr PopupItem infoLine_Extra = say<TEXT_DETAIL_STAYS>;
constexpr PopupItem infoLine_DetailTitle = say<TEXT_DETAIL_PLACE>;
constexpr PopupItem infoLine_Kind9Extra = say<TEXT_DETAIL_CODE>;
constexpr PopupItem infoLine_Kind2Extra = say<TEXT_DETAIL_OWN_NUMBER>;
constexpr PopupItem infoLine_Number = count<&Contact::number>;
constexpr PopupItem infoLine_SecondNumber = count<&Contact::statusNumber>;
constexpr PopupItem infoLine_FirstCount = countOf<TEXT_DETAIL_PREFIX, &Contact::prefix>;
constexpr PopupItem infoLine_NumberLine = countOf<TEXT_DETAIL_IDENT, &Contact::number>;
constexpr PopupItem infoLine_FirstValue = megahertzOf<TEXT_DETAIL_RECEIVE, &Contact::receiveHz>;
constexpr PopupItem infoLine_SecondValue = megahertzOf<TEXT_DETAIL_TRANSMIT, &Contact::transmitHz>;

// So much of a long number as fits beside a symbol.
template <size_t Index>
void partOfNumber(char* line, size_t size) {
    const char* digits = self.details.addressText.text;
    const size_t skipped = std::min(Index * DIGITS_IN_A_LINE, strlen(digits));
    baseLib_StrlcpyUtf8(line, digits + skipped, std::min(size, DIGITS_IN_A_LINE + 1));
}
constexpr PopupItem infoLine_Long1 = partOfNumber<0>;
constexpr PopupItem infoLine_Long2 = partOfNumber<1>;
constexpr PopupItem infoLine_Long3 = partOfNumber<2>;

template <size_t Index>
void lineOfParty(char* line, size_t size) {
    const char* text = self.details.partyName.text;
    for (size_t i = 0; i < Index && *text != '\0'; i++) {
        text += strcspn(text, "\n");
        if (*text == '\n') text++;
    }
    baseLib_StrlcpyUtf8(line, text, size);
    line[strcspn(line, "\n")] = '\0';
}
constexpr PopupItem infoLine_Multi1 = lineOfParty<0>;
constexpr PopupItem infoLine_Multi2 = lineOfParty<1>;
constexpr PopupItem infoLine_Multi3 = lineOfParty<2>;

void infoLine_State(char* line, size_t size) {
    const bool isEmergency = self.details.callKind == TRUNK_KIND_EMERGENCY;
    uiSvc_GetText(isEmergency ? TEXT_DETAIL_EMERGENCY : TEXT_DETAIL_PRIORITY, line, size);
}

void infoLine_KindTitle(char* line, size_t size) {
    constexpr UiText ofTones[] = {TEXT_NONE, TEXT_DETAIL_SELECTIVE, TEXT_DETAIL_TONES,
                                  TEXT_DETAIL_DTMF, TEXT_NONE};
    UiText title = TEXT_NONE;
    switch (self.details.itemClass) {
        case DIR_ITEM_UNIT:
            title = TEXT_DETAIL_UNIT;
            break;
        case DIR_ITEM_GROUP:
            title = TEXT_DETAIL_GROUP;
            break;
        case DIR_ITEM_DIAL_TEXT:
            title = TEXT_DETAIL_DIALS;
            break;
        case DIR_ITEM_TONES:
        case DIR_ITEM_TONES_AND_CODE:
            title = ofTones[self.details.presetType];
            break;
        case DIR_ITEM_CODE:
            title = TEXT_DETAIL_CODE;
            break;
        case DIR_ITEM_STATUS_TO_GROUP:
        case DIR_ITEM_STATUS_TO_UNIT:
            title = TEXT_DETAIL_STATUS;
            break;
        case DIR_ITEM_FUNCTION_TO_CODE:
        case DIR_ITEM_FUNCTION_TO_GROUP:
        case DIR_ITEM_FUNCTION_TO_UNIT:
            title = TEXT_DETAIL_FUNCTION;
            break;
        case DIR_ITEM_NONE:
        case DIR_ITEM_CHANNEL:
        case DIR_ITEM_SCAN_LIST:
            break;
    }
    uiSvc_GetText(title, line, size);
}

void infoLine_BriefTitle(char* line, size_t size) {
    UiText title = self.details.flagOption ? TEXT_DETAIL_BROADCAST : TEXT_INCOMING_GROUP_CALL;
    if (self.details.itemClass == DIR_ITEM_UNIT) title = TEXT_DETAIL_UNIT;
    uiSvc_GetText(title, line, size);
}

void infoLine_GroupTitle(char* line, size_t size) {
    const DirectoryItemClass item = self.details.itemClass;
    UiText title = self.details.number == 0 ? TEXT_DETAIL_TO : TEXT_DETAIL_TO_GROUP;
    if (item == DIR_ITEM_STATUS_TO_UNIT || item == DIR_ITEM_FUNCTION_TO_UNIT)
        title = TEXT_DETAIL_TO_UNIT;
    uiSvc_GetText(title, line, size);
}

void infoLine_Detail(char* line, size_t size) {
    const Wording place(self.details.isScanList ? TEXT_DETAIL_SCAN_LIST : TEXT_DETAIL_CHANNEL);
    uiText_Format(line, size, "%s %u", {place.text, unsigned{self.details.referenceNumber}});
}

void infoLine_Rating(char* line, size_t size) {
    const Wording title(TEXT_DETAIL_LEVEL), none(TEXT_NO_CHOICE);
    const unsigned level = self.details.presetLevel;
    const bool hasLevel = level != CALL_LEVEL_NONE;
    uiText_Format(line, size, hasLevel ? "%s %u" : "%s %s",
                  {title.text, hasLevel ? TextArgument(level) : none.text});
}

void infoLine_ShortWithTitle(char* line, size_t size) {
    uiText_Format(line, size, "%s%s", {Wording(TEXT_DETAIL_TO_CODE).text, self.details.code.text});
}

// --- Which of them

void infoPage_AddLine(PopupItem line) {
    if (self.lineCount == MOST_LINES) {
        sysErr_Record(513);
        return;
    }
    self.lines[self.lineCount++] = line;
}
void add(std::initializer_list<PopupItem> lines) {
    for (const PopupItem line : lines) infoPage_AddLine(line);
}

void addNumber() {
    constexpr PopupItem parts[MOST_DIGIT_LINES] = {infoLine_Long1, infoLine_Long2, infoLine_Long3};
    const size_t length = strlen(self.details.addressText.text);
    for (size_t i = 0; i < MOST_DIGIT_LINES && i * DIGITS_IN_A_LINE < length; i++)
        infoPage_AddLine(parts[i]);
}

// Of a trunked system.
void addBinding() {
    const Contact& contact = self.details;
    addNumber();
    if (!infoPage_IsKind2or3()) return;
    if (contact.callKind == TRUNK_KIND_PRIORITY || contact.callKind == TRUNK_KIND_EMERGENCY)
        infoPage_AddLine(infoLine_State);
    infoPage_AddLine(infoLine_BriefTitle);
    if (contact.callOption || contact.addressText.text[0] == '\0')
        add({infoLine_FirstCount, infoLine_NumberLine});
}

// Whom a status or a function goes to.
void addParty(bool isGroup) {
    infoPage_AddLine(infoLine_GroupTitle);
    const bool isNamed = self.details.partyName.text[0] != '\0';  // a unit's number is in its name
    if (!isGroup && !isNamed) return infoPage_AddLine(infoLine_Long1);
    if (!isGroup) return add({infoLine_Multi1, infoLine_Multi2, infoLine_Multi3});
    const bool isEverybody = self.details.number == 0;
    infoPage_AddLine(isEverybody ? PopupItem{say<TEXT_EVERYBODY>} : infoLine_Multi1);
    if (!isEverybody) infoPage_AddLine(infoLine_Long1);
}

void addAddress() {
    const Contact& contact = self.details;
    switch (contact.itemClass) {
        case DIR_ITEM_NONE:
            sysErr_Record(712, contact.entry);
            break;
        case DIR_ITEM_UNIT:
            infoPage_AddLine(infoLine_Number);
            if (contact.isOwnNumber) infoPage_AddLine(infoLine_Kind2Extra);
            break;
        case DIR_ITEM_GROUP:
            if (contact.complete) infoPage_AddLine(infoLine_Number);
            break;
        case DIR_ITEM_DIAL_TEXT:
        case DIR_ITEM_TONES:
            addNumber();
            break;
        case DIR_ITEM_TONES_AND_CODE:
            addNumber();
            if (uiState_CheckInfoDetail()) add({infoLine_Kind9Extra, infoLine_Short});
            break;
        case DIR_ITEM_CODE:
            infoPage_AddLine(infoLine_Short);
            break;
        case DIR_ITEM_STATUS_TO_GROUP:
        case DIR_ITEM_STATUS_TO_UNIT:
            add({infoLine_Second, infoLine_SecondNumber});
            addParty(contact.itemClass == DIR_ITEM_STATUS_TO_GROUP);
            break;
        case DIR_ITEM_FUNCTION_TO_CODE:
            add({infoLine_Third, infoLine_ShortWithTitle});
            break;
        case DIR_ITEM_FUNCTION_TO_GROUP:
        case DIR_ITEM_FUNCTION_TO_UNIT:
            infoPage_AddLine(infoLine_Third);
            addParty(contact.itemClass == DIR_ITEM_FUNCTION_TO_GROUP);
            break;
        case DIR_ITEM_CHANNEL:
        case DIR_ITEM_SCAN_LIST:
            break;
    }
}

void addPlace(bool isItself) {
    const Contact& contact = self.details;
    if (!contact.hasReference && !contact.staysOnChannel) return;
    if (!isItself) infoPage_AddLine(infoLine_DetailTitle);
    if (contact.staysOnChannel) return infoPage_AddLine(infoLine_Extra);
    infoPage_AddLine(infoLine_Detail);
    if (contact.referenceName.text[0] != '\0') infoPage_AddLine(infoLine_Note);
    if (!contact.isScanList) add({infoLine_FirstValue, infoLine_SecondValue});
}

}  // namespace

void infoPage_Store(const DirectoryDetails& details) {
    DirectoryDetails& kept = self.details = details;
    for (auto* name :
         {&kept.name, &kept.teamName, &kept.statusName, &kept.functionName, &kept.referenceName}) {
        end(*name);
    }
    end(kept.addressText);
    end(kept.code);
    end(kept.partyName);
    if (kept.mode == DIR_DETAILS_PLAIN && kept.callOption && kept.addressText.text[0] == '\0')
        kept.addressText.set(Wording(TEXT_UNKNOWN_PARTY));
}

void infoPage_Clear() { self.details = {}; }
const DirectoryDetails& infoPage_Data() { return self.details; }
bool infoPage_IsFlagged() { return self.details.name.text[0] != '\0'; }
bool infoPage_IsBrief() { return self.details.addressing == DIR_BY_BINDING; }
bool infoPage_IsKind2or3() {
    return self.details.itemClass == DIR_ITEM_UNIT || self.details.itemClass == DIR_ITEM_GROUP;
}

PopupItems infoPage_BuildLines() {
    const Contact& contact = self.details;
    const bool isPlace =
        contact.itemClass == DIR_ITEM_CHANNEL || contact.itemClass == DIR_ITEM_SCAN_LIST;
    self.lineCount = 0;
    infoPage_AddLine(infoLine_FirstText);
    if (contact.teamName.text[0] != '\0') infoPage_AddLine(infoLine_Name);
    if (infoPage_IsBrief()) {
        addBinding();
    } else {
        if (!contact.complete) infoPage_AddLine(infoLine_Header);
        if (!isPlace && contact.itemClass != DIR_ITEM_NONE) infoPage_AddLine(infoLine_KindTitle);
        addAddress();
        addPlace(isPlace);
        if (contact.presetType == DIR_SENDS_SELECTIVE_CALL) infoPage_AddLine(infoLine_Rating);
    }
    return {self.lines, self.lineCount};
}
