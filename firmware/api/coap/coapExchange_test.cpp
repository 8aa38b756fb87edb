#include "api/coap/coapExchange.h"

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <random>

#include "api/coap/coapOptions.h"
#include "api/core/apiHandler.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "sim/sim.h"
#include "sim/testing/simClient.h"

namespace {

struct {
    unsigned runs;
    uint32_t waitMs;
    std::map<uint32_t, uint64_t> firstAsked;  // by request
    unsigned value;
} test;

ApiResult count(const ApiQuery&, ApiAnswer& answer) {
    snprintf(answer.location, sizeof answer.location, "runs/%u", ++test.runs);
    return API_DONE;
}

ApiResult work(const ApiQuery& query) {
    const uint64_t nowMs = osClock_Milliseconds();
    const uint64_t firstMs = test.firstAsked.emplace(query.number, nowMs).first->second;
    if (nowMs < firstMs + test.waitMs) return API_WAIT;
    test.runs++;
    return API_DONE;
}

ApiResult getValue(const ApiQuery&, api_Volume& out) {
    out = {.has_percent = true, .percent = test.value};
    return API_DONE;
}
ApiResult setValue(const ApiQuery&, const api_Volume& in) {
    test.value = in.percent;
    coap_ResourceChanged("value");
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = "count", .put = acts<count>, .post = acts<count>, .del = acts<count>},
    {.path = "work", .get = acts<work>, .post = acts<work>},
    {.path = "value", .observable = true, .get = answers<getValue>, .put = takes<setValue>},
};

struct CoapExchange : testing::Test {
    CoapExchange() {
        sim_StartTask(TASK_ID_BUSY_BEE);
        sim_StartTask(TASK_ID_PERS, nullptr);
        coap_AddResources(resources);
    }
    SimClient client;
};

constexpr uint16_t ID = 0x1234;

}  // namespace

TEST_F(CoapExchange, WhatIsNoProperRequestGetsItsAnswer) {
    const auto raw = [](CoapType type, CoapCode code, uint16_t option = 0) {
        CoapDatagram* datagram = coap_BeginMessage(type, code, ID, {1, {7}});
        coap_AddPath(datagram, COAP_URI_PATH, "value");
        if (option) coap_AddNumber(datagram, option, 1);
        return Datagram(datagram->bytes, datagram->bytes + datagram->size);
    };
    const struct {
        Datagram datagram;
        std::string answer;
    } cases[] = {
        {{0x40, 0, 0x12, 0x34}, "RST 0.00"},  // a ping
        {{0x50, 0, 0x12, 0x34}, "RST 0.00"},
        {{0x60, 0, 0x12, 0x34}, ""},
        {{0x70, 0, 0x12, 0x34}, ""},
        {raw(COAP_CON, COAP_CONTENT), "RST 0.00"},  // nobody has asked
        {raw(COAP_NON, COAP_CONTENT), "RST 0.00"},
        {raw(COAP_ACK, COAP_CONTENT), ""},
        {raw(COAP_ACK, COAP_GET), ""},
        {raw(COAP_RST, COAP_GET), ""},
        {raw(COAP_NON, COAP_GET), "NON 2.05 08 00"},
        {raw(COAP_CON, COAP_GET, 16), "ACK 2.05 08 00"},  // unknown, and may be ignored
        {raw(COAP_CON, COAP_GET, 17), "ACK 4.02"},
        {raw(COAP_NON, COAP_GET, 17), ""},
        {raw(COAP_CON, COAP_CONTENT, 17), "RST 0.00"},
        {raw(COAP_CON, static_cast<CoapCode>(5)),
         "ACK 4.05 Resource does not allow this request method, flags:0xa"},
        {sim_CoapDatagram({.path = "nothing"}), "ACK 4.04"},
        {sim_CoapDatagram({.type = COAP_NON, .path = "value/x"}), "NON 4.04"},
        {sim_CoapDatagram({}), "ACK 4.04"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        client.send(row.datagram);
        EXPECT_EQ(client.heard(), row.answer);
    }
}

TEST_F(CoapExchange, ARequestThatComesTwiceRunsOnce) {
    const SimRequest post = {.method = COAP_POST, .path = "count", .id = ID};
    for (int i = 0; i < 2; i++) {
        client.send(post);
        EXPECT_EQ(client.heard(), "ACK 2.01 runs/1");
    }
    SimClient other(40'001);  // has ids of its own
    other.send(post);
    EXPECT_EQ(other.heard(), "ACK 2.01 runs/2");

    client.send({.type = COAP_NON, .method = COAP_DELETE, .path = "count", .id = ID + 1});
    EXPECT_EQ(client.heard(), "NON 2.02 runs/3");
    client.send({.type = COAP_NON, .method = COAP_DELETE, .path = "count", .id = ID + 1});
    EXPECT_EQ(client.heard(), "");

    for (uint16_t i = 0; i < 70; i++) {  // many others don't make it forget
        client.send({.method = COAP_PUT, .path = "count", .id = static_cast<uint16_t>(5000 + i)});
    }
    client.heard();
    client.send(post);
    EXPECT_EQ(client.heard(), "ACK 2.01 runs/1");
    sim_RunFor(248'000);  // the id may be used again
    client.send(post);
    EXPECT_EQ(client.heard(), "ACK 2.01 runs/74");
}

TEST_F(CoapExchange, AClientThatHasRestartedMayCountItsRequestsFromTheSameIdOn) {
    const auto answerTo = [this](CoapCode method, std::string_view path) {
        client.send({.method = method, .path = path, .id = ID});
        return client.heard();
    };
    EXPECT_EQ(answerTo(COAP_PUT, "count"), "ACK 2.04 runs/1");
    EXPECT_EQ(answerTo(COAP_DELETE, "count"), "ACK 2.02 runs/2");
    test.waitMs = 5000;
    EXPECT_EQ(answerTo(COAP_POST, "work"), "ACK 0.00");
    EXPECT_EQ(answerTo(COAP_POST, "count"), "ACK 2.01 runs/3");
    EXPECT_EQ(answerTo(COAP_POST, "work"), "ACK 0.00");
    sim_RunFor(6000);
    EXPECT_EQ(test.runs, 4u);
}

TEST_F(CoapExchange, ALateAnswerArrivesThoughMessagesAreLost) {
    test.waitMs = 900;
    client.manner = SimClient::IS_SILENT;
    const SimRequest post = {.method = COAP_POST, .path = "work", .id = ID};
    client.send(post);
    EXPECT_EQ(client.heard(), "ACK 0.00");
    client.send(post);  // that was lost
    EXPECT_EQ(client.heard(), "ACK 0.00");
    sim_RunFor(1000);
    EXPECT_EQ(client.heard(), "CON 2.04");
    sim_RunFor(1600);
    EXPECT_EQ(client.heard(), "CON 2.04");
    sim_RunFor(3100);
    EXPECT_EQ(client.heard(), "CON 2.04");
    sim_RunFor(60'000);
    EXPECT_EQ(client.heard(), "");

    client.manner = SimClient::ACKNOWLEDGES;
    client.send(post);
    EXPECT_EQ(client.heard(), "ACK 0.00, CON 2.04");
    sim_RunFor(60'000);
    EXPECT_EQ(client.heard(), "");
    EXPECT_EQ(test.runs, 1u);
}

TEST_F(CoapExchange, AWaitEndsWithTheAnswerOrAfterHalfAMinute) {
    const struct {
        uint32_t waitMs;
        std::string answer;
        uint32_t afterMs;
    } cases[] = {
        {900, "2.04", 1000},
        {28'900, "2.04", 29'000},
        {1'000'000, "5.03 Timeout postponed:", 31'000},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.waitMs);
        test.waitMs = row.waitMs;
        const uint64_t startMs = osClock_Milliseconds();
        EXPECT_EQ(client.post("work").substr(0, row.answer.size()), row.answer);
        EXPECT_NEAR(osClock_Milliseconds() - startMs, row.afterMs, 1100);
    }
    EXPECT_EQ(test.runs, 2u);
}

TEST_F(CoapExchange, WhileManyWaitTheRadioStillTellsItsState) {
    test.waitMs = 10'000;
    std::vector<std::unique_ptr<SimClient>> clients;
    for (uint16_t c = 0; c < 4; c++) {
        clients.push_back(std::make_unique<SimClient>(50'000 + c));
        for (uint16_t i = 1; i <= 31; i++) {  // the last one is too much for one client
            clients[c]->send({.method = COAP_POST, .path = "work", .id = i});
        }
    }
    EXPECT_TRUE(clients[0]->heard().ends_with(", ACK 0.00, ACK 5.03"));
    EXPECT_EQ(client.put("value", "\x08\x05"), "5.03");  // might begin what nobody waits for
    EXPECT_EQ(client.get("value"), "2.05 08 00");
    EXPECT_EQ(client.get("work"), "5.03");
    sim_RunFor(11'000);
    EXPECT_EQ(test.runs, 100u);
    EXPECT_EQ(client.put("value", "\x08\x05"), "2.04");
}

// Valid headers over anything at all, for an hour.
TEST_F(CoapExchange, NothingThatIsSentStopsTheRadioOrStaysInItsMemory) {
    std::mt19937 random(1);
    const auto below = [&random](unsigned n) { return static_cast<unsigned>(random() % n); };
    const std::string_view paths[] = {"count", "work", "value", "value?x=1", "nothing"};
    SimClient other(40'001);
    test.waitMs = 2500;
    const uint32_t before = osHeap_statistics.bytes;
    for (unsigned i = 0; i < 36'000; i++) {
        SimClient& sender = below(2) ? client : other;
        sender.manner = static_cast<decltype(sender.manner)>(below(3));
        Datagram datagram = sim_CoapDatagram({
            .type = static_cast<CoapType>(below(4)),
            .method = static_cast<CoapCode>(below(8) ? below(6) : below(256)),
            .path = paths[below(std::size(paths))],
            .payload = below(2) ? "\x08\x07" : "",
            .observe = static_cast<int>(below(5)) - 2,
            .block = below(4) ? -1 : static_cast<int>(below(300)),
            .id = static_cast<uint16_t>(below(2000)),
            .token = static_cast<uint16_t>(1 + below(20)),
        });
        if (below(3) == 0) datagram.resize(1 + below(datagram.size()));
        for (unsigned change = below(4); change > 0; change--) {
            datagram[below(datagram.size())] = static_cast<uint8_t>(below(256));
        }
        sender.send(datagram);
        sender.received.clear();
        if (below(2)) sim_RunFor(below(400));
    }
    client.manner = other.manner = SimClient::RESETS;
    sim_RunFor(300'000);
    EXPECT_EQ(osHeap_statistics.bytes, before);
    client.received.clear();
    test.waitMs = 0;
    EXPECT_EQ(client.post("work"), "2.04");
}
