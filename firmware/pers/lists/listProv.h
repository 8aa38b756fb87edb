// Item providers: the source of one open list's items, which the list knows only by a table of
// operations. Also the counted range (listRange_) that most of them are. In the task PERS.
//
// A new list is a state, its ListProviderOps, a function that makes both, and a row in the
// catalogue of listSvc.cpp.
#pragma once
#include <cstdint>
#include <span>

#include "pers/interface/listMessages.h"

// What a provider's own record derives from. It comes from osHeap_ and belongs to the list.
struct ListProviderState {};

using ListPosition = uint32_t;  // means something to its provider alone

struct ListItemInfo {  // zero, unless the provider has something to say
    uint8_t attribute;
    uint32_t value;
};

enum ListNoticeResult : uint8_t { LIST_CHANGED, LIST_NOT_CONCERNED };

// The items first to last. An empty range has a last one before its first one.
struct ListRangeState : ListProviderState {
    uint16_t position;
    uint16_t first;
    uint16_t last;
};

void listRange_Set(ListRangeState& range, uint16_t first,
                   uint16_t count);  // the position is clipped
bool listRange_IsEmpty(const ListProviderState& state);
ListPosition listRange_GetPosition(const ListProviderState& state);
void listRange_SetPosition(ListProviderState& state, ListPosition position);
void listRange_GotoFirst(ListProviderState& state);
void listRange_GotoLast(ListProviderState& state);
bool listRange_StepBack(ListProviderState& state);
bool listRange_StepForward(ListProviderState& state);
bool listRange_NotMarked(const ListProviderState& state);
void listRange_Destroy(ListProviderState& state);

// What isn't named is done as for a counted range. Nothing moves in an empty list.
struct ListProviderOps {
    // Null: no notice concerns it. It may free its state, and leave a new one.
    ListNoticeResult (*onNotice)(const TaskMessageBody& notice, ListProviderState** state);
    bool (*isEmpty)(const ListProviderState&) = listRange_IsEmpty;
    ListPosition (*getPosition)(const ListProviderState&) = listRange_GetPosition;
    void (*setPosition)(ListProviderState&, ListPosition) = listRange_SetPosition;
    void (*gotoFirst)(ListProviderState&) = listRange_GotoFirst;
    void (*gotoLast)(ListProviderState&) = listRange_GotoLast;
    bool (*stepBack)(ListProviderState&) = listRange_StepBack;  // false: it stays, at its end
    bool (*stepForward)(ListProviderState&) = listRange_StepForward;
    // The text is empty when it comes, and ends within its size. False: there is no such item.
    bool (*getItem)(const ListProviderState&, std::span<char> text, ListItemInfo* info);
    bool (*isMarked)(const ListProviderState&) = listRange_NotMarked;  // the radio has it selected
    uint32_t (*getItemExtra)(const ListProviderState&);                // null: 0
    void (*destroy)(ListProviderState&) = listRange_Destroy;
};

struct ListProvider {
    ListProviderState* state;
    const ListProviderOps* ops;
};

// Whether the client sees the provider's current item.
using ListItemFilter = bool (*)(const ListProviderState& state);

// The digit whose key carries a character of the current code page.
char list_KeypadDigit(uint8_t character);
