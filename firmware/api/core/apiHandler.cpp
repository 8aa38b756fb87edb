#include "api/core/apiHandler.h"

#include "api/coap/coapOptions.h"
#include "platform/BaseLibrary/numbers.h"

std::string_view api_QueryText(const ApiQuery& query, std::string_view key) {
    return coap_GetUriQueryValue(query.request, key);
}

bool api_QueryNumber(const ApiQuery& query, std::string_view key, uint32_t* number) {
    const std::string_view text = api_QueryText(query, key);
    return !text.empty() && baseLib_ParseDecimal(number, text.size(), text.data());
}

uint8_t api_QueryCount(const ApiQuery& query) { return coap_CountUriQuery(query.request); }

ApiResult api_EncodePayload(const pb_msgdesc_t* fields, const void* payload, std::string_view name,
                            ApiAnswer* answer) {
    PbBuffer buffer;
    const PbResult result = pbw_Encode(&buffer, payload, fields);
    if (result == PB_DONE) {
        answer->payload = buffer.data;
        answer->payloadSize = buffer.size;
        return API_DONE;
    }
    sysErr_Record(COAP_INTERNAL_ERROR, result);
    return api_Refuse(COAP_INTERNAL_ERROR, "pb_%.*s encoding error%s",
                      static_cast<int>(name.size()), name.data(),
                      result == PB_NO_SIZE ? " (sizing run)" : "");
}

ApiResult api_DecodePayload(const pb_msgdesc_t* fields, void* payload, std::string_view name,
                            const ApiQuery& query) {
    const ApiResource& resource = query.resource;
    if (query.request.payload.empty()) {
        const char* text = resource.emptyText ? resource.emptyText : "Empty payload";
        return api_Refuse(COAP_BAD_REQUEST, "%s", text);
    }
    if (pbw_Decode(payload, fields, query.request.payload)) return API_DONE;
    if (resource.malformedText) return api_Refuse(COAP_BAD_REQUEST, "%s", resource.malformedText);
    return api_Refuse(COAP_BAD_REQUEST, "pb_%.*s decoding error", static_cast<int>(name.size()),
                      name.data());
}
