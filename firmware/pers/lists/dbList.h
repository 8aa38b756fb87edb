// The base of the lists that walk a ring of table listItem, with up to two extra items before its
// first record. A ring that is broken ends where it breaks. In the task PERS.
#pragma once
#include "pers/lists/listProv.h"
#include "storage/config/channelNumbers.h"
#include "storage/config/dbGet.h"

// The position is a record of listItem, or one of the extra items. A first one of 0: no records.
struct DbListBase : ListRangeState {
    uint8_t extraItems;
    uint32_t extraValues[2];
};

[[nodiscard]] DbListBase* dbList_Alloc();
// A start that isn't on the ring gives the nearer end.
void dbList_Init(DbListBase& list, uint16_t first, uint16_t start);
bool dbList_AddExtraItem(DbListBase& list, uint32_t value);  // false, and recorded: it has two

bool dbList_IsExtraItem(const ListProviderState& state);
uint16_t list_GetItemDbValue(const ListProviderState& state);  // 0xFFFF: an extra item, or none
uint8_t dbList_GetAttribute(const ListProviderState& state);   // the item's kind
uint16_t dbList_IndexFromFirst(const ListProviderState& state);

uint16_t dbList_RootRecord(uint16_t root);  // where a ring of table listRoot begins; 0: nowhere
uint16_t dbList_PrevRecord(uint16_t item);
uint16_t dbList_ValueOf(uint16_t item);  // of a heading: the first item under it; 0: none
void dbList_NameOf(uint16_t item, std::span<char> text);

bool dbList_IsEmpty(const ListProviderState& state);
void dbList_GotoFirst(ListProviderState& state);
void dbList_GotoLast(ListProviderState& state);
bool dbList_StepBack(ListProviderState& state);
bool dbList_StepForward(ListProviderState& state);
bool dbList_GetItem(const ListProviderState& state, std::span<char> text, ListItemInfo* info);
void list_FreeObject(ListProviderState& state);

// What a list may do in its own way: constexpr auto ops = dbList_Ops({.isMarked = isSelected});
struct DbListOps {
    decltype(ListProviderOps::onNotice) onNotice;
    decltype(ListProviderOps::gotoFirst) gotoFirst = dbList_GotoFirst;
    decltype(ListProviderOps::stepBack) stepBack = dbList_StepBack;
    decltype(ListProviderOps::stepForward) stepForward = dbList_StepForward;
    decltype(ListProviderOps::getItem) getItem = dbList_GetItem;
    decltype(ListProviderOps::isMarked) isMarked = listRange_NotMarked;
    decltype(ListProviderOps::getItemExtra) getItemExtra;
};
constexpr ListProviderOps dbList_Ops(const DbListOps& own) {
    return {.onNotice = own.onNotice,
            .isEmpty = dbList_IsEmpty,
            .gotoFirst = own.gotoFirst,
            .gotoLast = dbList_GotoLast,
            .stepBack = own.stepBack,
            .stepForward = own.stepForward,
            .getItem = own.getItem,
            .isMarked = own.isMarked,
            .getItemExtra = own.getItemExtra,
            .destroy = list_FreeObject};
}

bool dbGet_ListsWrap();  // lists wrap

// --- Status digits of selective calls ("codes", 0 to 99), as lists and calls show them

struct CodeSource {
    bool named;     // by table codeText
    uint16_t call;  // of table selectiveCall; PARAM_NO_RECORD: none
};
// Of a scan list, or else of a channel; either may be PARAM_NO_RECORD.
CodeSource dbList_FindTable1dRecord(ChannelEntry channel, uint16_t scanList);

constexpr uint8_t CODE_SERVICE_NONE = 13;
constexpr uint8_t CODE_SERVICE_NO_CODE = 14;
struct CodeItem {
    uint8_t code;
    uint16_t name;  // of table codeTemplate; PARAM_NO_RECORD: it has none
    CallLevelEntry level;
    uint8_t digits;  // that the call has for it; 0: none
};
CodeItem dbList_FillCodeItem(CodeSource source, uint8_t code, bool received);
void dbList_CodeItemText(const CodeItem& item, std::span<char> text);

struct CodeChoice {  // which codes a list shows
    bool onlyNoCode;
    bool twoDigits;
    bool servicesWithOption;
    bool servicesWithoutOption;
    bool noCode;
    bool unnamed;
};
bool dbList_CodeItemAccept(const CodeItem& item, const CodeChoice& choice);

// The code that a stored call sends, by its record of callDefinition or storedCall; 100: none.
uint8_t dbList_MapCode4c03(uint16_t callDefinition);
uint8_t dbList_MapCode310a(uint16_t storedCall);
