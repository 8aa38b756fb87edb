// How a family of resources is written: a handler for each method, a row for each resource.
//
//     ApiResult getVolume(const ApiQuery&, api_Volume& out) { ... return API_DONE; }
//     ApiResult setVolume(const ApiQuery&, const api_Volume& in) {
//         if (in.percent > 100) return api_Refuse(COAP_BAD_REQUEST, "pb_Volume not a ...");
//         ...
//     }
//     constexpr ApiResource resources[] = {
//         {.path = "audio/v0/volume", .observable = true,
//          .get = answers<getVolume>, .put = takes<setVolume>, .del = acts<releaseVolume>}};
//     constexpr MsgRow notices[] = {on<0x1D12, onVolumeChanged>};  // messages that PERS receives
//
//     constexpr ApiFamily api_Audio = {resources, notices, start};
//
// A handler of any kind may take an ApiAnswer& last, for a location or another code. It never
// blocks: what another task has to say first, it waits for with API_WAIT.
#pragma once
#include "api/coap/coapResource.h"
#include "api/core/apiPayload.h"
#include "pers/interface/persMessage.h"

struct ApiFamily {
    std::span<const ApiResource> resources;
    std::span<const MsgRow> notices;  // each is called by itself in PERS, with a copy
    void (*start)();                  // null: nothing to do
};

// What a request has behind the key in its query ("pin="); empty: nothing.
std::string_view api_QueryText(const ApiQuery& query, std::string_view key);
[[nodiscard]] bool api_QueryNumber(const ApiQuery& query, std::string_view key, uint32_t* number);
uint8_t api_QueryCount(const ApiQuery& query);

// PERS answers to the host that has asked.
enum ApiHost : uint8_t { API_HOST_CALLS = 1, API_HOST_MESSAGES = 6, API_HOST_TRUNKED_TEXTS = 9 };
inline Requester api_Requester(ApiHost host) { return {baseLib_OwnUnitAddress(), host}; }
inline bool api_IsFor(ApiHost host, const PersMessage& answer) {
    return answer.senderUnit == baseLib_OwnUnitAddress() && answer.senderHost == host;
}

// --- Under the rows

ApiResult api_EncodePayload(const pb_msgdesc_t* fields, const void* payload, std::string_view name,
                            ApiAnswer* answer);
ApiResult api_DecodePayload(const pb_msgdesc_t* fields, void* payload, std::string_view name,
                            const ApiQuery& query);

template <class Payload, class... Answer>
std::remove_const_t<Payload> api_PayloadOf(ApiResult (*)(const ApiQuery&, Payload&, Answer...));

// A refusal tells the client whose it is.
template <auto Handler>
ApiResult api_Sign(ApiResult result) {
    result.handler = reinterpret_cast<const void*>(Handler);
    return result;
}

template <auto Handler, class... Arguments>
ApiResult api_Run(ApiAnswer& answer, Arguments&... arguments) {
    if constexpr (std::is_invocable_v<decltype(Handler), Arguments&..., ApiAnswer&>) {
        return Handler(arguments..., answer);
    } else {
        return Handler(arguments...);
    }
}

// The handler fills a payload for the client.
template <auto Handler>
constexpr ApiHandler answers = [](const ApiQuery& query, ApiAnswer& answer) {
    using Payload = decltype(api_PayloadOf(+Handler));
    Payload payload{};
    ApiResult result = api_Run<Handler>(answer, query, payload);
    if (result.outcome == OUTCOME_DONE) {
        result = api_EncodePayload(nanopb::MessageDescriptor<Payload>::fields(), &payload,
                                   pbw_NameOf<Payload>(), &answer);
    }
    return api_Sign<Handler>(result);
};

// The handler gets the client's payload.
template <auto Handler>
constexpr ApiHandler takes = [](const ApiQuery& query, ApiAnswer& answer) {
    using Payload = decltype(api_PayloadOf(+Handler));
    Payload payload{};
    ApiResult result = api_DecodePayload(nanopb::MessageDescriptor<Payload>::fields(), &payload,
                                         pbw_NameOf<Payload>(), query);
    if (result.outcome == OUTCOME_DONE) {
        const Payload& in = payload;
        result = api_Run<Handler>(answer, query, in);
    }
    return api_Sign<Handler>(result);
};

// Neither.
template <auto Handler>
constexpr ApiHandler acts = [](const ApiQuery& query, ApiAnswer& answer) {
    return api_Sign<Handler>(api_Run<Handler>(answer, query));
};
