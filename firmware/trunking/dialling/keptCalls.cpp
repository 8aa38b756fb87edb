#include "trunking/dialling/keptCalls.h"

#include <algorithm>

#include "platform/BaseLibrary/bigEndian.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint32_t HIGHEST_STATE = 7;

struct StoredParty {
    CountedText<99> name;
    Be32 numberKind, number;
    CountedText<33> address;
    CountedText<115> longAddress;
    uint8_t reserved[2];
};
struct StoredName {
    CountedText<99> name;
    Be32 number;
    CountedText<35> shortName;
};
struct StoredCall {
    Be32 unused, entryKind, state, style, callType, source, lineType;
    Be16 flags, reserved0;
    Be32 incoming;
    uint8_t holdsRequestLock, reserved1;
    Be16 setting;
    uint8_t option, answerNeeded, reserved2[2];
    Be32 addressScheme, addressValue;
    Be16 addressNumbers[3], reserved3;
    StoredParty calling, called;
    StoredName slot, own;
    Be16 channel, reserved4;
    Be32 bearer;
    uint8_t emergency, reserved5[3];
    Be32 callClass;
};
static_assert(sizeof(StoredCall) == 876);

struct StoredLastCall {
    Be32 status, textKind;
    Be16 flags, reserved0;
    Be32 address[4];
    CountedText<99> name;
    Be16 reserved1, numberLength;
    char number[115];
    uint8_t valid, reserved2[4];
};
static_assert(sizeof(StoredLastCall) == 252);

// Each of these copies in either direction.

void copyParty(auto& to, const auto& from) {
    to.name = from.name;
    to.numberKind = from.numberKind;
    to.number = from.number;
    to.address = from.address;
    to.longAddress = from.longAddress;
}

void copyName(auto& to, const auto& from) {
    to.name = from.name;
    to.number = from.number;
    to.shortName = from.shortName;
}

template <class To>
To copyCall(const auto& from) {
    To to{.entryKind = from.entryKind,
          .state = from.state,
          .style = from.style,
          .callType = from.callType,
          .source = from.source,
          .lineType = from.lineType,
          .flags = from.flags,
          .incoming = from.incoming,
          .holdsRequestLock = from.holdsRequestLock,
          .setting = from.setting,
          .option = from.option,
          .answerNeeded = from.answerNeeded,
          .addressScheme = from.addressScheme,
          .addressValue = from.addressValue,
          .channel = decltype(To::channel){uint16_t{from.channel}},
          .bearer = from.bearer,
          .emergency = from.emergency,
          .callClass = from.callClass};
    std::ranges::copy(from.addressNumbers, to.addressNumbers);
    copyParty(to.calling, from.calling);
    copyParty(to.called, from.called);
    copyName(to.slot, from.slot);
    copyName(to.own, from.own);
    return to;
}

template <class To>
To copyLastCall(const auto& from) {
    To to{.status = from.status,
          .textKind = from.textKind,
          .flags = from.flags,
          .name = from.name,
          .numberLength = from.numberLength,
          .valid = from.valid};
    std::ranges::copy(from.address, to.address);
    std::ranges::copy(from.number, to.number);
    return to;
}

bool agrees(size_t length, const char* text) { return (length == 0) == (text[0] == '\0'); }
template <size_t Size>
bool agrees(const CountedText<Size>& text) {
    return agrees(text.length, text.text);
}

template <class Stored>
void save(PersItem item, const Stored& stored) {
    persStore_SaveItem(item, &stored, sizeof stored);
}

}  // namespace

void callMgr_SaveItem116(const CallRecord& call) {
    save(PERS_ITEM_LAST_CALL, copyCall<StoredCall>(call));
}

CallRecord callMgr_LoadItem116() {
    StoredCall stored;
    persStore_ReadItem(PERS_ITEM_LAST_CALL, &stored, sizeof stored);
    if (stored.state <= HIGHEST_STATE && agrees(stored.calling.name) &&
        agrees(stored.called.longAddress)) {
        return copyCall<CallRecord>(stored);
    }
    callMgr_ResetItem116();
    return {};
}

void callMgr_SaveItem118(const LastCallRecord& call) {
    save(PERS_ITEM_LAST_DIALLED, copyLastCall<StoredLastCall>(call));
}

LastCallRecord callMgr_LoadItem118() {
    StoredLastCall stored;
    persStore_ReadItem(PERS_ITEM_LAST_DIALLED, &stored, sizeof stored);
    if (stored.textKind <= HIGHEST_STATE && agrees(stored.name) &&
        agrees(stored.numberLength, stored.number)) {
        return copyLastCall<LastCallRecord>(stored);
    }
    callMgr_ResetItem118();
    return {};
}
