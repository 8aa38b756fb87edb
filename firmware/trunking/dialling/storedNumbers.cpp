#include "trunking/dialling/storedNumbers.h"

#include <cstring>

#include "hal/board/boardId.h"
#include "pers/lists/dbList.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/numbers.h"
#include "settings/dialling.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "storage/config/paramLinks.h"
#include "storage/config/persStore.h"

namespace {

constinit struct { uint16_t currentList; } self{};

template <class Value>
void save(PersItem item, Value value) {
    persStore_SaveItem(item, &value, sizeof value);
}

}  // namespace

// --- Stored numbers

void callMgr_SetCurrentList(uint16_t system) { self.currentList = system; }

bool callMgr_FindAbbreviated(const char* text, uint16_t* record) {
    const ParamRun run = paramDb_FindRun({{storedNumber_system, self.currentList}});
    for (uint16_t each = run.first; each < run.end; each++) {
        char number[32];
        paramDb_ReadTextOrNone(storedNumber_number, each, number);
        if (strcmp(number, text) != 0) continue;
        *record = each;
        return true;
    }
    return false;
}

bool callMgr_FindShortCode(uint16_t code, uint16_t* record) {
    *record =
        paramDb_FindUnsorted({{storedNumber_system, self.currentList}, {storedNumber_code, code}});
    return *record != PARAM_NO_RECORD;
}

bool callMgr_ShortCodeName(uint16_t code, std::span<char> name, uint16_t* item) {
    uint16_t record;
    const uint16_t named =
        callMgr_FindShortCode(code, &record) ? paramDb_ReadField(storedNumber_name, record) : 0;
    if (item) *item = named;
    if (!name.empty()) name[0] = '\0';
    if (named == 0 || name.size() < 2) return false;
    if (hal_HasDisplay()) {
        dbList_NameOf(named, name);
    } else {
        baseLib_Snprintf(name.data(), name.size(), "%u", code);
    }
    return name[0] != '\0';
}

bool callMgr_ShortCodeText(uint16_t code, std::span<char> text) {
    uint16_t record;
    callMgr_FindShortCode(code, &record);
    return paramDb_ReadTextOrNone(storedNumber_number, record, text) != 0;
}

bool callMgr_FindNameKey(uint16_t number, std::span<char> name) {
    const uint16_t record =
        paramDb_FindUnsorted({{numberName_list, self.currentList}, {numberName_number, number}});
    const uint16_t item = paramDb_ReadOr(numberName_name, record);
    dbList_NameOf(item != 0 ? item : PARAM_NO_RECORD, name);
    return item != 0;
}

bool callMgr_ListDefaultShortCode(uint16_t* code) {
    const uint16_t system = paramDb_FindFirst({{system_number, self.currentList}});
    const uint16_t item = paramDb_ReadOr(system_firstStored, system);
    if (item == 0) return false;
    *code = paramDb_ReadOr(storedNumber_code, dbList_ValueOf(item));
    return true;
}

// --- Options

uint16_t callMgr_ListOptionMask() {
    constexpr ParamField bits[] = {listOptions_option0,
                                   listOptions_option1,
                                   listOptions_option2,
                                   listOptions_option3,
                                   listOptions_option4,
                                   listOptions_option5,
                                   listOptions_silentOwnCall,
                                   listOptions_silentOwnEmergency,
                                   listOptions_option8,
                                   listOptions_option9,
                                   listOptions_option10,
                                   listOptions_silentGroupCall,
                                   listOptions_silentGroupEmergency};
    uint16_t mask = 0;
    for (size_t i = 0; i < std::size(bits); i++) mask |= paramDb_ReadField(bits[i]) << i;
    return mask;
}

bool callMgr_ListOption0F() { return paramDb_ReadField(listOptions_optionNumbers); }
bool callMgr_ListOption10() { return paramDb_ReadField(listOptions_optionStored); }
bool callMgr_NameOption() { return paramDb_ReadField(directoryUse_names); }

// --- What is remembered

uint16_t callMgr_LoadItem119() {
    if (Be16 stored; persStore_ReadItem(PERS_ITEM_SHORT_CODE, &stored, sizeof stored))
        return stored;
    uint16_t code = 0;
    callMgr_ListDefaultShortCode(&code);
    return code;
}
void callMgr_SaveItem119(uint16_t code) { save(PERS_ITEM_SHORT_CODE, Be16{code}); }

uint8_t callMgr_LoadItem117() {
    uint8_t entry;
    persStore_ReadItem(PERS_ITEM_BROWSED_GROUP, &entry, sizeof entry);
    return entry;
}
void callMgr_SaveItem117(uint8_t entry) { save(PERS_ITEM_BROWSED_GROUP, entry); }
