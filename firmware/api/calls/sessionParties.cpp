#include "api/calls/sessionParties.h"

#include <cstdio>

#include "platform/BaseLibrary/numbers.h"
#include "settings/profiles.h"

namespace {

constexpr uint32_t P25_EVERYBODY = 0xFFFF, P25_SYSTEM = 0xFFFFFD;
constexpr char P25_SYSTEM_NAME[] = "phone/system";

// Also the scheme of its URI. Null: it is no telephone call.
const char* telephoneOf(const CallRecord& call) {
    if (call.lineType == CALL_LINE_PABX) return "pabx";
    if (call.lineType == CALL_LINE_PSTN) return "pstn";
    return call.lineType == CALL_LINE_PHONE ? "phone" : nullptr;
}

bool isP25(const CallRecord& call) {
    return dbGet_ClassOfChannel(call.channel) == CHANNEL_CLASS_P25;
}

template <size_t Size>
void setDecimal(CountedText<Size>& text, uint32_t number) {
    text.length = baseLib_U32ToDecimalString(number, text.text, Size);
}

void completeNumber(PartyRecord& party) {
    if (party.address.length == 0 && party.number != 0) setDecimal(party.address, party.number);
}

NameRecord nameRecordOf(const PartyRecord& party) {
    NameRecord record{.name = party.name, .number = party.number};
    record.shortName.set(party.address.text);
    return record;
}

// Only channels with MDC1200 have one.
NameRecord api_VoiceOwnIdentityFromConfig(ChannelEntry channel) {
    NameRecord own{};
    if (dbGet_KindOfChannel(channel) != PROFILE_KIND_MDC_PROFILE) return own;
    own.number = dbGet_Mdc1200Unit(channel);
    auto& [length, text] = own.shortName;
    length = static_cast<uint8_t>(snprintf(text, sizeof text, "%04x", unsigned{own.number}));
    own.name.length =
        static_cast<uint8_t>(dbGet_Mdc1200GroupName(channel, own.name.text, sizeof own.name.text));
    return own;
}

// --- URIs

void setUri(api_AddressInfo* out, const char* scheme, const char* identity) {
    if (!*identity) return;
    snprintf(out->uri[0], sizeof out->uri[0], "%s%s%.64s", scheme, *scheme ? ":" : "", identity);
    out->uri_count = 1;
}

void setRadioUri(api_AddressInfo* out, ChannelEntry channel, const char* identity) {
    const ClassSchemes schemes = addr_SchemesOfClass(dbGet_ClassOfChannel(channel));
    if (out->kind == ADDRESS_UNIT) {
        setUri(out, addr_SchemeText(schemes.unit), identity);
    } else if (out->kind == ADDRESS_GROUP) {
        const bool isAnalog = schemes.unit == SCHEME_ANALOG_UNIT;
        setUri(out, isAnalog ? "analog-group" : addr_SchemeText(schemes.group), identity);
    } else if (addr_KindOfScheme(schemes.all) == ADDRESS_ALL) {
        setUri(out, "", addr_SchemeText(schemes.all));
    }
}

api_AddressInfo addressOf(AddressKind kind, const char* name) {
    api_AddressInfo address{.has_kind = true, .kind = kind};
    pbw_SetText(&address.has_text, address.text, name);
    return address;
}

AddressKind calledKindOf(const CallRecord& call) {
    if (call.flags & CALL_FLAG_ALL) return ADDRESS_ALL;
    return call.flags & CALL_FLAG_GROUP ? ADDRESS_GROUP : ADDRESS_UNIT;
}

}  // namespace

void api_VoiceCompleteParties(CallRecord* call) {
    PartyRecord& calling = call->calling;
    PartyRecord& called = call->called;
    const char* telephone = telephoneOf(*call);
    if (telephone && !call->incoming && called.address.length == 0) {
        called.address.set(called.longAddress.text);
    }
    completeNumber(called);
    completeNumber(calling);
    if (called.name.length == 0) {
        const bool toAll =
            call->flags & CALL_FLAG_ALL || (isP25(*call) && called.number == P25_EVERYBODY);
        called.name.set(toAll ? "all" : called.address.text);
    }
    if (isP25(*call) && calling.number == P25_SYSTEM) {
        calling.name.set(P25_SYSTEM_NAME);
    } else if (telephone && call->incoming) {
        calling.name.set(telephone);
    } else if (calling.name.length == 0) {
        calling.name.set(calling.address.text);
    }
}

NameRecord api_VoiceOwnParty(CallRecord* call) {
    if (call->incoming && api_VoiceIsToMany(*call)) {
        const bool isTold = call->own.shortName.length != 0;
        return isTold ? call->own : api_VoiceOwnIdentityFromConfig(call->channel);
    }
    PartyRecord& party = call->incoming ? call->called : call->calling;
    if (party.address.length != 0) return nameRecordOf(party);
    const NameRecord own = api_VoiceOwnIdentityFromConfig(call->channel);
    party.name = own.name;
    party.number = own.number;
    party.address.set(own.shortName.text);
    return own;
}

NameRecord api_VoiceRemoteParty(const CallRecord& call) {
    if (!api_VoiceIsToMany(call)) return nameRecordOf(call.incoming ? call.calling : call.called);
    const bool namesTalkers = call.channel == CHANNEL_OF_SYSTEM ||
                              dbGet_IsDmrChannel(call.channel) ||
                              dbGet_KindOfChannel(call.channel) == PROFILE_KIND_P25;
    return call.incoming && !namesTalkers ? nameRecordOf(call.calling) : NameRecord{};
}

NameRecord api_VoiceTalkerOf(const CallRecord& call, const NameRecord& told) {
    NameRecord talker = told;
    if (isP25(call) || (told.shortName.length == 0 && told.number != 0)) {
        setDecimal(talker.shortName, told.number);
    }
    if (isP25(call) && told.number == P25_SYSTEM) talker.name.set(P25_SYSTEM_NAME);
    return talker;
}

void api_VoiceDescribeParties(const CallRecord& call, api_SessionInfo* out) {
    const char* telephone = telephoneOf(call);
    out->has_calling = out->has_called = true;
    out->calling = addressOf(ADDRESS_UNIT, call.calling.name.text);
    if (!telephone || !call.incoming) {
        setRadioUri(&out->calling, call.channel, call.calling.address.text);
    }
    out->called = addressOf(calledKindOf(call), call.called.name.text);
    if (telephone && !call.incoming) {
        setUri(&out->called, telephone, call.called.longAddress.text);
    } else {
        setRadioUri(&out->called, call.channel, call.called.address.text);
    }
}

void api_VoiceDescribeTalker(const CallRecord& call, const NameRecord& talker, TalkerSide side,
                             bool withUri, api_AddressInfo* out) {
    const char* number = talker.shortName.text;
    *out = addressOf(ADDRESS_UNIT, talker.name.length != 0 ? talker.name.text : number);
    if (!withUri) return;
    const bool isOnTelephone = side == TALKER_REMOTE && telephoneOf(call) &&
                               dbGet_ClassOfChannel(call.channel) == CHANNEL_CLASS_DMR;
    if (isOnTelephone && !call.incoming) {
        setUri(out, "phone", number);
    } else if (isOnTelephone && !api_VoiceIsToMany(call)) {
        setUri(out, "", number);
    } else {
        setRadioUri(out, call.channel, number);
    }
}
