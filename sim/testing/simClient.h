// Applications that use the radio's device API, with no network in between. A test starts PERS,
// makes a client, and adds the families that it asks: api_AddFamily(api_Audio).
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "api/coap/coapMessage.h"
#include "api/core/apiPayload.h"

using Datagram = std::vector<uint8_t>;

struct SimRequest {
    CoapType type = COAP_CON;
    CoapCode method = COAP_GET;
    std::string_view path;
    std::string_view payload;
    int observe = -1;    // no such option
    int block = -1;      // Block2, as it is encoded
    uint16_t id = 0;     // 0: a new one
    uint16_t token = 0;  // 0: the id
};

struct SimClient {
    explicit SimClient(uint16_t port = 40'000);
    ~SimClient();

    // What the radio answers: its code, then location, block and payload if there are any. A
    // payload is in hexadecimal, a refusal's text as it is: "2.05 08 32", "2.01 launchers/v0/map",
    // "4.00 Empty payload". A late answer is waited for; none at all is "".
    std::string ask(const SimRequest& request);
    std::string get(std::string_view path) { return ask({.path = path}); }
    std::string observe(std::string_view path) { return ask({.path = path, .observe = 0}); }
    std::string put(std::string_view path, std::string_view payload = {}) {
        return ask({.method = COAP_PUT, .path = path, .payload = payload});
    }
    std::string post(std::string_view path, std::string_view payload = {}) {
        return ask({.method = COAP_POST, .path = path, .payload = payload});
    }
    std::string del(std::string_view path) { return ask({.method = COAP_DELETE, .path = path}); }

    // All else that the radio has sent since the last call, with the types of the messages:
    // "CON 2.05 08 32, ACK 0.00".
    std::string heard();

    void send(const Datagram& datagram);
    void send(const SimRequest& request);

    CoapPeer peer;
    enum Manner { ACKNOWLEDGES, IS_SILENT, RESETS };
    Manner manner = ACKNOWLEDGES;  // to confirmable messages
    std::vector<Datagram> received;
    std::function<void(CoapBytes datagram)> serves;  // if there is one, it gets them all instead
};

Datagram sim_CoapDatagram(const SimRequest& request);
std::string sim_CoapText(CoapBytes datagram);  // as heard() has it

// Payloads as a client sends them, and those of its answers ("2.05 08 32"): nothing in them when
// the answer is another one.
template <class Payload>
std::string sim_Encoded(const Payload& payload) {
    PbBuffer buffer;
    if (!pbw_Encode(&buffer, payload)) return "malformed";
    std::string bytes(reinterpret_cast<const char*>(buffer.data), buffer.size);
    pbw_FreeEncoded(&buffer);
    return bytes;
}
std::vector<uint8_t> sim_ContentOf(const std::string& answer);
template <class Payload>
Payload sim_Decoded(const std::string& answer) {
    Payload payload{};
    return pbw_Decode(&payload, sim_ContentOf(answer)) ? payload : Payload{};
}
