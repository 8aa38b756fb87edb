#include "api/core/apiPayload.h"

#include <pb_decode.h>
#include <pb_encode.h>

#include <algorithm>

#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"

PbResult pbw_Encode(PbBuffer* out, const void* payload, const pb_msgdesc_t* fields) {
    *out = {};
    size_t size;
    if (!pb_get_encoded_size(&size, fields, payload)) return PB_NO_SIZE;
    if (size == 0) return PB_DONE;
    *out = {static_cast<uint8_t*>(osHeap_Alloc(size)), size};
    pb_ostream_t stream = pb_ostream_from_buffer(out->data, size);
    if (pb_encode(&stream, fields, payload) && stream.bytes_written == size) return PB_DONE;
    pbw_FreeEncoded(out);
    return PB_NO_BYTES;
}

void pbw_FreeEncoded(PbBuffer* buffer) {
    osHeap_Free(buffer->data);
    *buffer = {};
}

bool pbw_Decode(void* payload, const pb_msgdesc_t* fields, std::span<const uint8_t> bytes) {
    pb_istream_t stream = pb_istream_from_buffer(bytes.data(), bytes.size());
    return pb_decode(&stream, fields, payload);
}

bool pbw_SetAddress(api_AddressInfo* out, const AddressRecord& address) {
    *out = {};
    const AddressKind kind = addr_KindOfScheme(address.scheme);
    out->has_kind = kind != ADDRESS_OTHER;
    out->kind = kind;
    pbw_SetText(&out->has_text, out->text, address.text);
    if (address.scheme == SCHEME_NONE) return true;
    out->uri_count = 1;
    return addr_ToUri(out->uri[0], ADDRESS_URI_SIZE, address);
}

bool pbw_GetAddress(const api_AddressInfo& in, AddressRecord* address) {
    *address = {};
    baseLib_StrlcpyUtf8(address->text, in.text, sizeof address->text);
    return std::all_of(in.uri, in.uri + in.uri_count,
                       [address](const char* uri) { return addr_FromUri(address, uri); });
}

AddressRecord pbw_GetCaller(const api_AddressInfo& in) {
    AddressRecord caller;
    if (!pbw_GetAddress(in, &caller) || caller.scheme == SCHEME_NONE) {
        static_cast<ApiAddress&>(caller) = {.scheme = SCHEME_PSTN, .dialled = {}};
    }
    return caller;
}

void api_TmToTimeInfo(const tm& time, api_Time* out) {
    *out = {.has_year = true,
            .year = time.tm_year + 1900,
            .has_month = true,
            .month = static_cast<uint32_t>(time.tm_mon + 1),
            .has_day = true,
            .day = static_cast<uint32_t>(time.tm_mday),
            .has_hour = true,
            .hour = static_cast<uint32_t>(time.tm_hour),
            .has_minute = true,
            .minute = static_cast<uint32_t>(time.tm_min),
            .has_second = true,
            .second = static_cast<uint32_t>(time.tm_sec)};
}

void api_PackedTimeToTimeInfo(const PackedTime& time, api_Time* out) {
    api_TmToTimeInfo({.tm_sec = time.second,
                      .tm_min = time.minute,
                      .tm_hour = time.hour,
                      .tm_mday = time.day,
                      .tm_mon = time.month - 1,
                      .tm_year = time.year + 100},
                     out);
}

bool api_LastPathNumber(std::string_view path, uint32_t* number) {
    while (path.ends_with('/')) path.remove_suffix(1);
    const std::string_view last = path.substr(path.rfind('/') + 1);
    *number = 0;
    return !last.empty() && baseLib_ParseDecimal(number, last.size(), last.data());
}
