#include "pers/lists/dbList.h"

#include "cp/signalling/selcallSend.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "settings/scanning.h"
#include "settings/signalling.h"
#include "settings/zones.h"
#include "storage/config/paramLinks.h"

namespace {

// In a position; its other bits are the first record then.
constexpr uint16_t AT_EXTRA_ITEM[] = {0x8000, 0x4000};

const DbListBase& listOf(const ListProviderState& state) {
    return static_cast<const DbListBase&>(state);
}
DbListBase& listOf(ListProviderState& state) { return static_cast<DbListBase&>(state); }

uint16_t extraPosition(const DbListBase& list, unsigned index) {
    return list.first | AT_EXTRA_ITEM[index];
}
unsigned extraIndex(const DbListBase& list) { return list.position & AT_EXTRA_ITEM[0] ? 0 : 1; }

uint16_t nextRecord(uint16_t item) { return paramDb_ReadOr(listItem_next, item); }

bool goTo(DbListBase& list, uint16_t position) {
    if (position != 0) list.position = position;
    return position != 0;
}

}  // namespace

DbListBase* dbList_Alloc() { return osHeap_New<DbListBase>(); }

// Each link is followed once here, and only if the link back agrees: so no later walk can circle.
void dbList_Init(DbListBase& list, uint16_t first, uint16_t start) {
    list = {};
    if (first == 0 || !paramDb_HasRecord(table_listItem, first)) return;
    const uint16_t last = dbList_PrevRecord(first);
    list.first = list.last = first;
    bool hasStart = start == first;
    while (list.last != last) {
        const uint16_t next = paramDb_ReadField(listItem_next, list.last);
        if (next == 0 || next == first || dbList_PrevRecord(next) != list.last) {
            sysErr_Record(131, first, list.last);
            break;
        }
        list.last = next;
        hasStart |= next == start;
    }
    if (hasStart) {
        list.position = start;
    } else {
        list.position = start > list.last ? list.last : first;
    }
}

bool dbList_AddExtraItem(DbListBase& list, uint32_t value) {
    if (list.extraItems == std::size(list.extraValues)) {
        sysErr_Record(120, value);
        return false;
    }
    if (list.extraItems == 0 && list.position == list.first) list.position = extraPosition(list, 0);
    list.extraValues[list.extraItems++] = value;
    return true;
}

bool dbList_IsExtraItem(const ListProviderState& state) {
    return listOf(state).position & (AT_EXTRA_ITEM[0] | AT_EXTRA_ITEM[1]);
}

uint16_t list_GetItemDbValue(const ListProviderState& state) {
    if (dbList_IsExtraItem(state) || dbList_IsEmpty(state)) return PARAM_NO_RECORD;
    return paramDb_ReadOr(listItem_value, listOf(state).position, PARAM_NO_RECORD);
}

uint8_t dbList_GetAttribute(const ListProviderState& state) {
    return dbList_IsExtraItem(state) ? 0 : paramDb_ReadOr(listItem_kind, listOf(state).position);
}

uint16_t dbList_IndexFromFirst(const ListProviderState& state) {
    DbListBase walker = listOf(state);
    uint16_t index = 0;
    while (!dbList_IsExtraItem(walker) && walker.position != walker.first &&
           dbList_StepBack(walker)) {
        index++;
    }
    return index;
}

uint16_t dbList_RootRecord(uint16_t root) { return paramDb_ReadOr(listRoot_first, root); }
uint16_t dbList_PrevRecord(uint16_t item) { return paramDb_ReadOr(listItem_previous, item); }
uint16_t dbList_ValueOf(uint16_t item) { return paramDb_ReadOr(listItem_value, item); }
void dbList_NameOf(uint16_t item, std::span<char> text) {
    paramDb_ReadTextOrNone(listItem_name, item, text);
}

bool dbList_IsEmpty(const ListProviderState& state) { return listOf(state).position == 0; }

void dbList_GotoFirst(ListProviderState& state) {
    DbListBase& list = listOf(state);
    list.position = list.extraItems > 0 ? extraPosition(list, 0) : list.first;
}

void dbList_GotoLast(ListProviderState& state) {
    DbListBase& list = listOf(state);
    const bool endsWithExtra = list.last == 0 && list.extraItems > 0;
    list.position = endsWithExtra ? extraPosition(list, list.extraItems - 1) : list.last;
}

bool dbList_StepBack(ListProviderState& state) {
    DbListBase& list = listOf(state);
    if (!dbList_IsExtraItem(list) && list.position != list.first) {
        return goTo(list, dbList_PrevRecord(list.position));
    }
    const unsigned extrasBefore = dbList_IsExtraItem(list) ? extraIndex(list) : list.extraItems;
    return extrasBefore > 0 && goTo(list, extraPosition(list, extrasBefore - 1));
}

bool dbList_StepForward(ListProviderState& state) {
    DbListBase& list = listOf(state);
    if (!dbList_IsExtraItem(list)) {
        return list.position != list.last && goTo(list, nextRecord(list.position));
    }
    const unsigned next = extraIndex(list) + 1;
    return goTo(list, next < list.extraItems ? extraPosition(list, next) : list.first);
}

bool dbList_GetItem(const ListProviderState& state, std::span<char> text, ListItemInfo* info) {
    const DbListBase& list = listOf(state);
    if (dbList_IsEmpty(list)) return false;
    if (dbList_IsExtraItem(list)) {
        info->value = list.extraValues[extraIndex(list)];
    } else {
        dbList_NameOf(list.position, text);
        info->attribute = dbList_GetAttribute(list);
    }
    return true;
}

void list_FreeObject(ListProviderState& state) { osHeap_Free(&state); }

bool dbGet_ListsWrap() { return paramDb_ReadOr(options_listsWrap, 0); }

// --- Status digits

CodeSource dbList_FindTable1dRecord(ChannelEntry channel, uint16_t scanList) {
    uint16_t call = PARAM_NO_RECORD;
    uint16_t profile;
    if (scanList != PARAM_NO_RECORD) {
        if (channel != PARAM_NO_RECORD) sysErr_Record(145, channel, scanList);
        call = paramDb_ReadOr(scanList_selectiveCall, scanList, PARAM_NO_RECORD);
    } else if (dbGet_FindProfile(channel, &profile) &&
               dbGet_Kind(profile) == PROFILE_KIND_SELECTIVE_CALL) {
        call = dbGet_Signalling(profile);
    }
    if (!paramDb_HasRecord(table_selectiveCall, call)) return {false, PARAM_NO_RECORD};
    return {paramDb_ReadField(selectiveCall_showNames, call) == 1, call};
}

CodeItem dbList_FillCodeItem(CodeSource source, uint8_t code, bool received) {
    if (code > CALL_LEVEL_NONE) sysErr_Record(226, code);
    CodeItem item{code, PARAM_NO_RECORD, dbGet_CallLevel(source.call, code)};
    if (code >= CALL_LEVEL_NONE) item.level.service = CODE_SERVICE_NO_CODE;
    if (source.named) {
        const uint16_t named = paramDb_FindUnsorted({{codeText_code, code}});
        item.name = paramDb_ReadOr(codeText_name, named, PARAM_NO_RECORD);
    }
    if (source.call != PARAM_NO_RECORD) {
        item.digits = received ? selcall_StatusDigitCount(source.call)
                               : selcall_NumberDigitCount(source.call);
    }
    return item;
}

void dbList_CodeItemText(const CodeItem& item, std::span<char> text) {
    char digits[4] = "";
    if (item.code < CALL_LEVEL_NONE) baseLib_U32ToDecimalString(item.code, digits, sizeof digits);
    char name[97] = "%0";
    if (paramDb_HasRecord(table_codeTemplate, item.name)) {
        paramDb_ReadTextOrNone(codeTemplate_text, item.name, name);
    } else if (item.name != PARAM_NO_RECORD) {
        sysErr_Record(314, item.name);
    }
    char whole[sizeof name];
    const char* const arguments[] = {digits};
    baseLib_FormatPositional(name, std::size(arguments), arguments, sizeof whole, whole);
    baseLib_StrlcpyUtf8(text.data(), whole, text.size());
}

bool dbList_CodeItemAccept(const CodeItem& item, const CodeChoice& choice) {
    constexpr uint8_t HIGHEST_OF_ONE_DIGIT = 15;
    if (item.level.service == CODE_SERVICE_NO_CODE) return choice.onlyNoCode || choice.noCode;
    if (choice.onlyNoCode || (item.code > HIGHEST_OF_ONE_DIGIT && !choice.twoDigits)) return false;
    if (item.level.service == CODE_SERVICE_NONE) {
        return choice.unnamed || item.name != PARAM_NO_RECORD;
    }
    return item.level.option ? choice.servicesWithOption : choice.servicesWithoutOption;
}

uint8_t dbList_MapCode4c03(uint16_t callDefinition) {
    if (!paramDb_HasRecord(table_callDefinition, callDefinition)) return CALL_LEVEL_NONE;
    return dbGet_LevelOfDefinition(callDefinition);
}

uint8_t dbList_MapCode310a(uint16_t storedCall) {
    if (storedCall == 0 || !paramDb_HasRecord(table_storedCall, storedCall)) return CALL_LEVEL_NONE;
    uint8_t codes[2];
    const uint16_t count =
        paramDb_ReadArray(storedCall_number, storedCall, std::span<uint8_t>(codes));
    uint8_t level;
    dbGet_MapCode(&level, codes, static_cast<uint8_t>(count));
    return level;
}
