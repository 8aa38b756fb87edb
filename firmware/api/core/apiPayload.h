// Payloads as bytes and back. Each message of api.proto is a plain struct, with a has_ flag for
// each field that may be absent: out = {.has_percent = true, .percent = 50}.
#pragma once
#include <api.pb.h>

#include <ctime>
#include <span>
#include <string_view>

#include "api/core/apiAddress.h"
#include "platform/BaseLibrary/textCodec.h"

struct PbBuffer {
    uint8_t* data;  // from osHeap_; null: empty
    size_t size;
};

enum PbResult : uint8_t { PB_DONE, PB_NO_SIZE, PB_NO_BYTES };
PbResult pbw_Encode(PbBuffer* out, const void* payload, const pb_msgdesc_t* fields);
void pbw_FreeEncoded(PbBuffer* buffer);
[[nodiscard]] bool pbw_Decode(void* payload, const pb_msgdesc_t* fields,
                              std::span<const uint8_t> bytes);

template <class Payload>
[[nodiscard]] bool pbw_Encode(PbBuffer* out, const Payload& payload) {
    return pbw_Encode(out, &payload, nanopb::MessageDescriptor<Payload>::fields()) == PB_DONE;
}
template <class Payload>
[[nodiscard]] bool pbw_Decode(Payload* payload, std::span<const uint8_t> bytes) {
    return pbw_Decode(payload, nanopb::MessageDescriptor<Payload>::fields(), bytes);
}

// "Volume" for api_Volume: its table of fields has no name.
template <class Payload>
constexpr std::string_view pbw_NameOf() {
    constexpr std::string_view function = __PRETTY_FUNCTION__, prefix = "api_";
    constexpr size_t start = function.rfind(prefix) + prefix.size();
    return function.substr(start, function.find_first_of(";]", start) - start);
}
static_assert(pbw_NameOf<api_Volume>() == "Volume");

// A text that may be absent: an empty one is. Too long a text is cut, never inside a character.
template <size_t Size>
void pbw_SetText(bool* has, char (&field)[Size], const char* text) {
    *has = baseLib_StrlcpyUtf8(field, text, Size) > 0;
}

[[nodiscard]] bool pbw_SetAddress(api_AddressInfo* out, const AddressRecord& address);
// False: an address that the radio doesn't know. Of several the last one counts.
[[nodiscard]] bool pbw_GetAddress(const api_AddressInfo& in, AddressRecord* address);
// Of somebody who calls or writes. If his number is withheld, or none that the radio can dial
// ("pstn:+441234"), he is at a telephone without one.
AddressRecord pbw_GetCaller(const api_AddressInfo& in);

void api_TmToTimeInfo(const tm& time, api_Time* out);

struct PackedTime {  // as positions and messages carry it
    uint8_t hour;
    uint8_t minute;
    uint8_t second;
    uint8_t year;  // since 2000
    uint8_t month;
    uint8_t day;
};
void api_PackedTimeToTimeInfo(const PackedTime& time, api_Time* out);

// The last part of a path ("messages/send/17"); false: it is no number.
[[nodiscard]] bool api_LastPathNumber(std::string_view path, uint32_t* number);
