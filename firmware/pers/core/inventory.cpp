#include "pers/core/inventory.h"

#include <algorithm>
#include <cstring>

#include "cp/audio/alertTones.h"
#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/directory/dirLookup.h"
#include "pers/interface/keyMessages.h"
#include "pers/talk/monitorLevel.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/textCodec.h"
#include "platform/sysErr.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramEdit.h"
#include "storage/flash/flash.h"

namespace {

// --- What the radio consists of

enum ItemNumber : uint32_t {
    ITEM_BOARD = 0,
    ITEM_BOOT_CODE = 1,
    ITEM_FPGA = 2,
    ITEM_FIRMWARE = 3,
    ITEM_UNIT_NUMBER = 4,
    ITEM_INFO_TEXT = 5,
    ITEM_SELECTION = 9,
    ITEM_RADIO_NAME = 11,
    ITEM_DSP = 12,
    ITEM_LAST = 13,
};
struct Item {
    ItemNumber number;
    bool onlyForOthers;  // the radio's own unit knows it
    const char* (*text)();
    ParamField setting;  // in place of the text
};
constexpr Item items[] = {
    {ITEM_BOARD, true, flash_BoardName},
    {ITEM_BOOT_CODE, true, [] { return "BC not available"; }},
    {ITEM_FPGA, true, [] { return "FPGA not available"; }},
    {ITEM_FIRMWARE, true, baseLib_VersionString},
    {ITEM_INFO_TEXT, false, nullptr, radio_infoText},
    {ITEM_RADIO_NAME, false, nullptr, radio_radioName},
    {ITEM_DSP, true, [] { return "DSP not available"; }},
};

void fill(InventoryText& answer, const Item& item) {
    answer.given = true;
    if (item.text) return answer.text.set(item.text());
    if (!paramDb_IsLoaded(1)) return;
    answer.text.length = static_cast<uint8_t>(paramDb_ReadText(item.setting, 0, answer.text.text));
}

// --- A text to send

// False: the request names nobody.
bool findAddress(const TextRequest& request, uint16_t profile, TextSendRequest& send) {
    const auto toNumber = [&](TextAddressKind kind, uint32_t number) {
        send.addressKind = kind;
        send.number = number;
        return true;
    };
    if (request.addressLength != 0) {
        char address[sizeof request.address + 1]{};
        memcpy(address, request.address, sizeof request.address);
        send.addressKind = TEXT_TO_TEXT;
        send.address.length =
            baseLib_StrlcpyUtf8(send.address.text, address, sizeof request.address);
        if (send.address.length != request.addressLength) sysErr_Record(877, request.addressLength);
        return true;
    }
    switch (request.target) {
        case TEXT_TARGET_ALL:
            return toNumber(TEXT_TO_ALL, 0);
        case TEXT_TARGET_OF_PROFILE: {
            const uint16_t kind = dbGet_Kind(profile);
            if (kind == PROFILE_KIND_DMR_PROFILE || kind == PROFILE_KIND_P25) {
                const uint32_t unit = paramDb_ReadField(profile_ownUnit, profile);
                // A desk shares its fleet's settings.
                const bool isOwn = unit == dbGet_OwnNumber(request.channel);
                return isOwn ? toNumber(TEXT_TO_ALL, 0) : toNumber(TEXT_TO_NUMBER, unit);
            }
            if (kind > PROFILE_KIND_OWN_DATA) return false;
            send.addressKind = TEXT_TO_TEXT;
            send.address.length =
                static_cast<uint8_t>(paramDb_ReadText(profile_ownText, profile, send.address.text));
            return true;
        }
        case TEXT_TARGET_UNIT:
        case TEXT_TARGET_NUMBER:
        case TEXT_TARGET_OTHER_NUMBER:
            return toNumber(TEXT_TO_NUMBER, request.number);
        case TEXT_TARGET_GROUP:
            return toNumber(TEXT_TO_GROUP, request.number);
        case TEXT_TARGET_NUMBER_OR_ALL:
            return toNumber(request.number == 0 ? TEXT_TO_ALL : TEXT_TO_NUMBER, request.number);
    }
    return false;
}

void refuse(const TextRequest& request, TextRefusal reason) {
    pers_PostFor(
        pers_RequesterOf(request),
        TextResult{.noticeKind = TEXT_WAS_TO_BE_SENT, .outcome = TEXT_REFUSED, .reason = reason});
}

bool isText(const TextRequest& request) {
    size_t characters;
    return request.textLength <= sizeof request.text &&
           baseLib_TextCharCount(&characters, TEXT_CODEC_UTF8,
                                 {request.text, request.textLength}) == TEXT_OK;
}

}  // namespace

void avail_OnInventoryQuery(const InventoryQuery& query) {
    InventoryAnswer answer{.item = query.item};
    const bool isOwn = query.senderUnit == baseLib_OwnUnitAddress();
    const Item* item = std::ranges::find(items, query.item, &Item::number);
    if (item != std::end(items)) {
        if (isOwn && item->onlyForOthers) return;
        fill(answer.first, *item);
    }
    if (isOwn && query.item > ITEM_LAST) return;
    uint16_t profile;
    if (query.item == ITEM_SELECTION && !pers_GetSelectedItem(&profile)) return;
    if (query.item == ITEM_UNIT_NUMBER) answer.number = paramDb_Db3Value();
    pers_PostFor(pers_RequesterOf(query), answer);
}

void avail_OnSendRequest(const TextRequest& request) {
    uint16_t profile;
    const bool hasChannel = sysman_GetModeHandlerIndex() != PERS_MODE_TRUNKED &&
                            dbGet_FindProfile(request.channel, &profile);
    if (!hasChannel) return refuse(request, TEXT_NO_CHANNEL);
    TextSendRequest send{.channel = request.channel, .subject = TEXT_BY_CHANNEL};
    if (!isText(request) || !findAddress(request, profile, send))
        return refuse(request, TEXT_NO_ADDRESS);
    send.text.length = request.textLength;
    memcpy(send.text.text, request.text, request.textLength);
    pers_PostFor(pers_RequesterOf(request), send);

    TextResult result{.noticeKind = TEXT_WAS_TO_BE_SENT, .outcome = TEXT_ACCEPTED};
    NameRecord& receiver = result.receiver;
    receiver.number = send.number;
    receiver.shortName.set(send.address.text);
    if (send.number != 0) {
        char digits[11];
        baseLib_U32ToDecimalString(send.number, digits, sizeof digits);
        receiver.shortName.set(digits);
    }
    const bool isUnit = send.addressKind == TEXT_TO_NUMBER && send.number != 0;
    if (!isUnit || !dirLookup_NameForNumber(send.number, profile, false, receiver.name.text,
                                            sizeof receiver.name.text)) {
        receiver.name.set(receiver.shortName.text);
    }
    receiver.name.length = static_cast<uint8_t>(strlen(receiver.name.text));
    pers_PostFor(pers_RequesterOf(request), result);
}

void avail_On1c6e(const AlertSettings& settings) {
    alertQ_ApplySettings(settings);
    pers_Post(
        TransmitKey{.keyKind = TRANSMIT_KEYS_ON_HOOK, .pressed = settings.onHook, .source = 3});
}
