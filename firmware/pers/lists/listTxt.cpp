#include "pers/lists/listTxt.h"

#include "pers/core/persEvents.h"
#include "pers/directory/dirLookup.h"
#include "pers/lists/dbList.h"
#include "platform/BaseLibrary/numbers.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "storage/config/paramLinks.h"

namespace {

// The name of the list item that a record links to.
bool nameOf(ParamField link, uint16_t record, std::span<char> text) {
    dbList_NameOf(paramDb_ReadOr(link, record, PARAM_NO_RECORD), text);
    return record != PARAM_NO_RECORD;
}

void appendAddress(std::span<char> text, const char* address) {
    if (!paramDb_ReadOr(options_numberWithName, 0)) return;
    baseLib_StrlcatUtf8(text.data(), "\n", text.size());
    baseLib_StrlcatUtf8(text.data(), address, text.size());
}

}  // namespace

bool listTxt_UnitText(uint32_t unit, uint16_t profile, std::span<char> text, uint16_t* item) {
    if (item) *item = 0;
    const bool withTeam = paramDb_ReadOr(options_teamWithName, 0);
    if (dirLookup_NameForNumber(unit, profile, withTeam, text.data(), text.size())) {
        char digits[11];
        baseLib_U32ToDecimalString(unit, digits, sizeof digits);
        appendAddress(text, digits);
        return true;
    }
    const uint32_t list = paramDb_ReadOr(profile_contactList, profile);
    if (list == 0) return false;
    const uint16_t contact = paramDb_FindFirst({{contact_list, list}, {contact_unit, unit}});
    if (item) *item = paramDb_ReadOr(contact_item, contact);
    return nameOf(contact_item, contact, text);
}

bool listTxt_AddressText(const char* address, uint16_t profile, std::span<char> text) {
    if (!dirLookup_NameForDialText(address, profile, text)) return false;
    appendAddress(text, address);
    return true;
}

bool listTxt_TableCAText(uint32_t group, uint16_t groupList, std::span<char> text) {
    return nameOf(group_item, paramDb_FindFirst({{group_list, groupList}, {group_group, group}}),
                  text);
}

bool listTxt_TableD0Text(uint16_t status, uint16_t profile, std::span<char> text) {
    const uint32_t list = paramDb_ReadOr(profile_statusList, profile, UINT32_MAX);
    return nameOf(status_item, paramDb_FindFirst({{status_list, list}, {status_value, status}}),
                  text);
}

bool listTxt_EbText(uint16_t shortName, std::span<char> text) {
    return paramDb_ReadTextOrNone(shortName_text, shortName, text) > 0;
}

void listTxt_SendText(ChannelEntry channel, const char* address) {
    LinkCallRequest request{.channel = channel};
    baseLib_StrlcpyUtf8(request.text, address, sizeof request.text);
    if (request.text[0] != '\0') pers_Post(request);
}

void listTxt_SendEbText(ChannelEntry channel, uint16_t shortName) {
    char address[sizeof LinkCallRequest::text];
    listTxt_EbText(shortName, address);
    listTxt_SendText(channel, address);
}
