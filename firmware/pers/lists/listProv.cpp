#include "pers/lists/listProv.h"

#include <algorithm>
#include <string_view>

#include "platform/osHeap.h"

namespace {

constexpr std::string_view ASCII_DIGITS =
    "11111111111111111111111111111111"
    "01111111111111110123456789111111"
    "12223334445556667777888999911111"
    "12223334445556667777888999911111";

// From character 128 on.
constexpr struct PageDigits {
    CodePage page;
    std::string_view digits;
} upperHalves[] = {
    {CODE_PAGE_1252,
     "17781111117161911111111118716199"
     "01111111112111111123111111614231"
     "22222222333344443666666168888987"
     "22222222333344446666666168888989"},
    {CODE_PAGE_1251,
     "33131111114156673111111111415667"
     "06641211313111141144211131314334"
     "22223333444455556666777788889999"
     "22223333444455556666777788889999"},
    {CODE_PAGE_1250,
     "11111111117178991111111111717899"
     "01151211117111191115111112715159"
     "72222522233334433666666178888987"
     "72222522233334433666666178888981"},
};
static_assert(table_IsIndexedBy(&PageDigits::page, upperHalves));

ListRangeState& rangeOf(ListProviderState& state) { return static_cast<ListRangeState&>(state); }
const ListRangeState& rangeOf(const ListProviderState& state) {
    return static_cast<const ListRangeState&>(state);
}

}  // namespace

void listRange_Set(ListRangeState& range, uint16_t first, uint16_t count) {
    if (count == 0) {
        range = {.first = 1};
        return;
    }
    range.first = first;
    range.last = first + count - 1;
    range.position = std::clamp(range.position, range.first, range.last);
}

bool listRange_IsEmpty(const ListProviderState& state) {
    return rangeOf(state).last < rangeOf(state).first;
}

ListPosition listRange_GetPosition(const ListProviderState& state) {
    return rangeOf(state).position;
}
void listRange_SetPosition(ListProviderState& state, ListPosition position) {
    rangeOf(state).position = static_cast<uint16_t>(position);
}

void listRange_GotoFirst(ListProviderState& state) {
    if (!listRange_IsEmpty(state)) rangeOf(state).position = rangeOf(state).first;
}
void listRange_GotoLast(ListProviderState& state) { rangeOf(state).position = rangeOf(state).last; }

bool listRange_StepBack(ListProviderState& state) {
    ListRangeState& range = rangeOf(state);
    if (range.position <= range.first) return false;
    range.position--;
    return true;
}

bool listRange_StepForward(ListProviderState& state) {
    ListRangeState& range = rangeOf(state);
    if (range.position >= range.last) return false;
    range.position++;
    return true;
}

bool listRange_NotMarked(const ListProviderState&) { return false; }
void listRange_Destroy(ListProviderState& state) { osHeap_Free(&state); }

char list_KeypadDigit(uint8_t character) {
    if (character < ASCII_DIGITS.size()) return ASCII_DIGITS[character];
    return upperHalves[baseLib_CurrentCodePage()].digits[character - ASCII_DIGITS.size()];
}
