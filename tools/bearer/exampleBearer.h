// A bearer with a network of one partner, unit 9001, who answers every call, grants every wish to
// talk, and sends each message back. It knows resources and payloads (firmware/api/api.proto), and
// nothing of how they travel: main.cpp serves them by CoAP, tests without a network.
#pragma once
#include <api.pb.h>
#include <pb_decode.h>
#include <pb_encode.h>

#include <functional>
#include <map>
#include <string>
#include <vector>

enum ExampleMethod { EXAMPLE_GET = 1, EXAMPLE_POST, EXAMPLE_PUT, EXAMPLE_DELETE };  // as in CoAP

struct ExampleAnswer {
    int code;  // 205 for 2.05
    std::string payload;
    std::string location;
};

struct ExampleBearer {
    std::string name = "example";
    std::function<void(const std::string& line)> print;
    std::function<void(const std::string& path)> changed;  // also when it has come or gone

    void start();
    // For POST bearer/v0; `base` is "coap://ADDRESS:PORT", as the radio reaches this program.
    std::string registration(const std::string& base) const;
    // What the radio says at identity/v0 and subscriptions/v0.
    void onIdentity(const std::string& payload);
    void onSubscriptions(const std::string& payload);

    ExampleAnswer serve(ExampleMethod method, const std::string& path, const std::string& payload);
    bool type(const std::string& line);  // false: no such line

    std::map<std::string, ExampleAnswer> resources;  // all that can be read, and observed
    std::string radio = "dmr-unit:0";
    bool isTaken = false;
    bool hasService = true;
    uint32_t networkType = 3;
    std::string partner;            // "pstn:+441234"; empty: unit 9001
    uint32_t partnerAnswers = 200;  // to a call; 486: he is busy
    bool delivers = true;           // texts to him; otherwise they stay on their way
    bool groupsTalkOn = false;      // without whoever has left their call
    uint32_t lastId = 0;
    uint32_t sessionId = 0;  // 0: no call
    api_SessionInfo session{};
    std::map<std::string, std::vector<uint32_t>> received;  // for the radio, by service
};

template <class Payload>
std::string example_Encode(const Payload& payload) {
    pb_byte_t bytes[1024];
    pb_ostream_t stream = pb_ostream_from_buffer(bytes, sizeof bytes);
    if (!pb_encode(&stream, nanopb::MessageDescriptor<Payload>::fields(), &payload)) return "";
    return {bytes, bytes + stream.bytes_written};
}

template <class Payload>
Payload example_Decode(const std::string& bytes, Payload payload = {}) {
    pb_istream_t stream =
        pb_istream_from_buffer(reinterpret_cast<const pb_byte_t*>(bytes.data()), bytes.size());
    return pb_decode(&stream, nanopb::MessageDescriptor<Payload>::fields(), &payload) ? payload
                                                                                      : Payload{};
}
