#include "api/coap/coapClient.h"

#include <gtest/gtest.h>

#include "api/coap/coapOptions.h"
#include "platform/osMsg.h"
#include "sim/sim.h"
#include "sim/testing/simClient.h"

namespace {

std::string told;  // to the handler

void onResponse(const ClientResponse& response, uintptr_t argument) {
    char text[32];
    snprintf(text, sizeof text, "%u: %u.%02u", static_cast<unsigned>(argument),
             coap_ClassOf(response.code), response.code & 0x1F);
    told += (told.empty() ? "" : ", ") + std::string(text);
    for (const std::string_view part : {response.locationPath, response.locationQuery}) {
        if (!part.empty()) told += " " + std::string(part);
    }
    if (!response.payload.empty()) told += " " + std::to_string(response.payload[0]);
}

ClientRequestSpec spec;
CoapToken token;

template <auto Method>
void request() {
    EXPECT_TRUE(Method(spec));
}
void observe() { EXPECT_TRUE(api_ClientObserve(spec, &token)); }

struct CoapClient : testing::Test {
    CoapClient() {
        sim_StartTask(TASK_ID_PERS, nullptr);
        spec = {.peer = server.peer,
                .path = "a/b?c=d",
                .timeoutSeconds = 20,
                .handler = onResponse,
                .argument = 5};
    }

    // A request of the radio, as the server hears it.
    template <auto Method>
    std::string sends() {
        osMsg_Call<request<Method>>(TASK_ID_PERS);
        return heard();
    }
    std::string observes() {
        osMsg_Call<observe>(TASK_ID_PERS);
        return heard();
    }
    std::string heard() {
        for (const Datagram& datagram : server.received) {
            CoapMessage message;
            EXPECT_EQ(coap_ParseMessage(datagram, &message), COAP_PARSE_SUCCESS);
            if (message.code != COAP_EMPTY) asked = message;
        }
        return server.heard();
    }

    // The server's answer to the last request; the id matters when it acknowledges as well.
    void answer(CoapType type, uint8_t value, CoapCode code = COAP_CONTENT) {
        const uint16_t id = type == COAP_ACK ? asked.id : ++lastId;
        CoapDatagram* datagram = coap_BeginMessage(type, code, id, asked.token);
        if (code == COAP_CREATED) coap_AddPath(datagram, COAP_LOCATION_PATH, "send/17");
        coap_AddPayload(datagram, {&value, 1});
        server.send(Datagram(datagram->bytes, datagram->bytes + datagram->size));
    }

    SimClient server;
    CoapMessage asked{};
    uint16_t lastId = 0;
};

}  // namespace

TEST_F(CoapClient, ARequestGetsItsResponseOnce) {
    const struct {
        SimClient::Manner server;
        CoapType type;  // of the response
        CoapCode code;
        std::string told;
        std::string heard;
    } cases[] = {
        {SimClient::IS_SILENT, COAP_ACK, COAP_CONTENT, "5: 2.05 7", ""},
        {SimClient::ACKNOWLEDGES, COAP_CON, COAP_CREATED, "5: 2.01 send/17 7", "ACK 0.00"},
        {SimClient::ACKNOWLEDGES, COAP_NON, COAP_NOT_FOUND, "5: 4.04 7", ""},
        {SimClient::IS_SILENT, COAP_CON, COAP_CONTENT, "5: 2.05 7", "ACK 0.00"},  // before its ACK
        {SimClient::IS_SILENT, COAP_ACK, static_cast<CoapCode>(0x40), "5: 5.09", ""},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        server.manner = row.server;
        EXPECT_EQ(sends<api_ClientPost>(), "CON 0.02");
        EXPECT_EQ(told, "");
        answer(row.type, 7, row.code);
        EXPECT_EQ(std::exchange(told, {}), row.told);
        EXPECT_EQ(heard(), row.heard);
        answer(COAP_CON, 8);
        sim_RunFor(60'000);
        EXPECT_EQ(told, "");
        EXPECT_EQ(heard(), "RST 0.00");
    }
}

TEST_F(CoapClient, TheFirstOfSeveralBlocksIsNoAnswer) {
    constexpr uint32_t FIRST_OF_MORE = 0x0E, THE_ONLY_ONE = 0x06;
    for (const uint32_t block : {FIRST_OF_MORE, THE_ONLY_ONE}) {
        sends<api_ClientGet>();
        CoapDatagram* datagram = coap_BeginMessage(COAP_NON, COAP_CONTENT, ++lastId, asked.token);
        coap_AddNumber(datagram, COAP_BLOCK2, block);
        server.send(Datagram(datagram->bytes, datagram->bytes + datagram->size));
        EXPECT_EQ(std::exchange(told, {}), block == THE_ONLY_ONE ? "5: 2.05" : "5: 5.09");
    }
}

TEST_F(CoapClient, ARequestFailsOnce) {
    const struct {
        SimClient::Manner server;
        uint32_t earliestMs;
        uint32_t latestMs;
        size_t sends;
    } cases[] = {
        {SimClient::IS_SILENT, 7'000, 10'600, 3},
        {SimClient::ACKNOWLEDGES, 20'000, 20'100, 1},  // and says nothing more
        {SimClient::RESETS, 0, 10, 1},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        server.manner = row.server;
        sends<api_ClientGet>();
        if (row.earliestMs > 0) {
            sim_RunFor(row.earliestMs - 100);
            EXPECT_EQ(told, "");
        }
        sim_RunFor(row.latestMs - row.earliestMs + 100);
        EXPECT_EQ(std::exchange(told, {}), "5: 5.09");
        EXPECT_EQ(server.received.size() + 1, row.sends);
        sim_RunFor(60'000);
        EXPECT_EQ(told, "");
        heard();
    }
}

TEST_F(CoapClient, NothingIsRepeatedBehindTheLastWordOnItsResource) {
    server.manner = SimClient::IS_SILENT;
    EXPECT_EQ(sends<api_ClientPost>() + ", " + sends<api_ClientPost>(), "CON 0.02, CON 0.02");
    sim_RunFor(1600);
    EXPECT_EQ(heard(), "CON 0.02, CON 0.02") << "each of these counts";
    EXPECT_EQ(sends<api_ClientPut>(), "CON 0.03");
    const CoapMessage put = asked;
    EXPECT_EQ(sends<api_ClientDelete>(), "CON 0.04");
    sim_RunFor(4600);
    EXPECT_EQ(heard(), "CON 0.04, CON 0.04");
    asked = put;
    answer(COAP_ACK, 7, COAP_CHANGED);
    EXPECT_EQ(told, "5: 2.04 7") << "its answer may be late";
}

TEST_F(CoapClient, AnObservationGoesOnUntilItIsCancelledOrSilent) {
    server.manner = SimClient::IS_SILENT;
    EXPECT_EQ(observes(), "CON 0.01");
    answer(COAP_ACK, 1);
    EXPECT_EQ(std::exchange(told, {}), "5: 2.05 1");
    for (uint8_t value = 2; value <= 4; value++) answer(COAP_CON, value);
    EXPECT_EQ(heard(), "ACK 0.00, ACK 0.00, ACK 0.00");
    EXPECT_EQ(told, "");
    sim_RunFor(1000);
    EXPECT_EQ(std::exchange(told, {}), "5: 2.05 4");

    spec.everyChange = true;
    observes();  // renewed: the same token
    for (uint8_t value = 5; value <= 6; value++) answer(COAP_NON, value);
    EXPECT_EQ(std::exchange(told, {}), "5: 2.05 5, 5: 2.05 6");

    api_ClientCancel(token);
    answer(COAP_CON, 7);
    EXPECT_EQ(heard(), "RST 0.00");

    observes();
    answer(COAP_ACK, 8);
    sim_RunFor(20'100);  // silence ends it without a word
    answer(COAP_CON, 9);
    EXPECT_EQ(told, "5: 2.05 8");
    EXPECT_EQ(heard(), "RST 0.00");
}

TEST(CoapUri, HasAnAddressInNumbers) {
    const struct {
        const char* text;
        bool valid;
        CoapPeer peer = {};
        const char* path = "";
    } cases[] = {
        {"coap://10.0.0.1/a/b?x=1", true, {0x0A000001, 5683}, "a/b?x=1"},
        {"COAPS://10.0.0.1:5684", true, {0x0A000001, 5684}},
        {"coap://10.0.0.1:/x", true, {0x0A000001, 5683}, "x"},
        {"/x/y", true, {}, "x/y"},
        {"coap://10.0.0.256/", false},
        {"coap://10.0.0/", false},
        {"coap://10.0.0.1x", false},
        {"coap://10.0.0.1:65536/", false},
        {"coap://gateway/x", false},
        {"coap:/10.0.0.1", false},
        {"http://10.0.0.1", false},
        {"", false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.text);
        CoapUriParts parts;
        EXPECT_EQ(api_ParseCoapUri(row.text, &parts), row.valid);
        EXPECT_EQ(parts.peer, row.peer);
        EXPECT_EQ(parts.path, row.path);
    }
}
