#include "api/coap/coapResource.h"

#include <gtest/gtest.h>

#include <deque>
#include <map>
#include <memory>
#include <random>
#include <set>

#include "api/coap/coapOptions.h"
#include "api/core/apiHandler.h"
#include "platform/osClock.h"
#include "sim/sim.h"
#include "sim/testing/simClient.h"

namespace {

struct {
    uint32_t value;
    bool waits;
    bool hasItem = true;
    std::string text;
    unsigned posts;
} test;

ApiResult getValue(const ApiQuery&, api_Volume& out) {
    if (test.waits) return API_WAIT;
    out = {.has_percent = true, .percent = test.value};
    return API_DONE;
}
ApiResult getItem(const ApiQuery& query, api_Launcher& out) {
    pbw_SetText(&out.has_label, out.label, std::string(query.member).c_str());
    return API_DONE;
}
ApiResult getPart(const ApiQuery& query, api_Launcher& out) {
    const std::string part = "part " + std::string(api_QueryText(query, "part="));
    pbw_SetText(&out.has_label, out.label, part.c_str());
    return API_DONE;
}
ApiResult findItem(const ApiQuery&, ApiAnswer& answer) {
    strcpy(answer.location, "items/map?part=1");
    return API_DONE;
}
ApiResult getLong(const ApiQuery&, api_MessageList& out) {
    out.id_count = 500;
    for (unsigned i = 0; i < out.id_count; i++) out.id[i] = 1000 + test.value + i;
    return API_DONE;
}
ApiResult refuse(const ApiQuery&) { return api_Refuse(COAP_UNAVAILABLE, "%s", test.text.c_str()); }
ApiResult post(const ApiQuery&, ApiAnswer& answer) {
    snprintf(answer.location, sizeof answer.location, "posts/%u", ++test.posts);
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = "value", .observable = true, .get = answers<getValue>},
    {.path = "items", .get = acts<findItem>},
    {.path = "items/*",
     .observable = true,
     .get = answers<getItem>,
     .has = [](std::string_view member) { return member == "map" && test.hasItem; }},
    {.path = "items/*",
     .query = "part=",
     .get = answers<getPart>,
     .has = [](std::string_view member) { return member == "map"; }},
    {.path = "long", .observable = true, .get = answers<getLong>},
    {.path = "refuses", .get = acts<refuse>, .post = acts<post>},
};

void change(uint32_t value) {
    test.value = value;
    osMsg_Call<coap_ResourceChanged>(TASK_ID_PERS, std::string_view("value"), std::string_view());
}

struct CoapResource : testing::Test {
    CoapResource() {
        sim_StartTask(TASK_ID_BUSY_BEE);
        sim_StartTask(TASK_ID_PERS, nullptr);
        coap_AddResources(resources);
    }
    SimClient client;
};

}  // namespace

TEST_F(CoapResource, TheLastRowThatFitsAnswers) {
    const struct {
        const char* path;
        const char* answer;
    } cases[] = {
        {"items", "2.05 items/map?part=1"},
        {"items/map", "2.05 0a 03 6d 61 70"},
        {"items/map?other=1", "2.05 0a 03 6d 61 70"},
        {"items/map?part=1", "2.05 0a 06 70 61 72 74 20 31"},
        {"items/ma", "4.04"},
        {"items/map/x", "4.04"},
    };
    for (const auto& row : cases) EXPECT_EQ(client.get(row.path), row.answer) << row.path;
}

TEST_F(CoapResource, ARefusalTellsItsPlaceAndIsCutToSixtyFourLetters) {
    test.text = std::string(100, 'x');
    client.send({.path = "refuses", .id = 1});
    CoapMessage answer;
    ASSERT_EQ(coap_ParseMessage(client.received.at(0), &answer), COAP_PARSE_SUCCESS);
    char place[16];
    snprintf(place, sizeof place,
             "0x%x:", static_cast<unsigned>(reinterpret_cast<uintptr_t>(refuse)));
    EXPECT_EQ(std::string(answer.payload.begin(), answer.payload.end()),
              (place + test.text).substr(0, 64));
    EXPECT_FALSE(coap_HasOption(answer, COAP_CONTENT_FORMAT));
}

TEST_F(CoapResource, ObserversHearTheLatestState) {
    EXPECT_EQ(client.observe("value"), "2.05 08 00");
    change(1);
    EXPECT_EQ(client.heard(), "CON 2.05 08 01");

    client.manner = SimClient::IS_SILENT;  // an acknowledgement is lost
    for (uint32_t value = 2; value <= 4; value++) change(value);
    EXPECT_EQ(client.heard(), "CON 2.05 08 02");
    client.manner = SimClient::ACKNOWLEDGES;
    sim_RunFor(1600);
    EXPECT_EQ(client.heard(), "CON 2.05 08 04");
    sim_RunFor(15'100);
    EXPECT_EQ(client.heard(), "CON 2.05 08 04");  // four times a minute at least

    client.manner = SimClient::IS_SILENT;
    for (uint32_t value = 5; value <= 6; value++) change(value);
    const Datagram told = client.received.at(0);
    EXPECT_EQ(client.heard(), "CON 2.05 08 05");
    client.send({0x60, 0, told[2], told[3]});
    EXPECT_EQ(client.heard(), "CON 2.05 08 06");
    client.manner = SimClient::ACKNOWLEDGES;
    sim_RunFor(1600);
    client.heard();

    test.waits = true;
    change(5);
    EXPECT_EQ(client.heard(), "");
    test.waits = false;
    sim_RunFor(1000);
    EXPECT_EQ(client.heard(), "CON 2.05 08 05");
}

TEST_F(CoapResource, ANewerStateHasAHigherNumber) {
    client.send({.path = "value", .observe = 0, .id = 1});
    for (uint32_t value = 1; value <= 5; value++) change(value);  // in no time
    ASSERT_EQ(client.received.size(), 6u);
    Datagram last;
    for (const Datagram& datagram : client.received) {
        CoapMessage message;
        CoapBytes number;
        ASSERT_EQ(coap_ParseMessage(datagram, &message), COAP_PARSE_SUCCESS);
        ASSERT_TRUE(coap_FindOption(message, COAP_OBSERVE, &number));
        const Datagram next(number.begin(), number.end());
        EXPECT_LT(last, next);
        last = next;
    }
}

TEST_F(CoapResource, AnObservationEnds) {
    SimClient silent(40'001), resetting(40'002), leaving(40'003), left(40'004);
    EXPECT_EQ(silent.observe("value"), "2.05 08 00");
    EXPECT_EQ(resetting.observe("value"), "2.05 08 00");
    leaving.ask({.path = "value", .observe = 0, .token = 7});
    EXPECT_EQ(leaving.ask({.path = "value", .observe = 1, .token = 7}), "2.05 08 00");
    EXPECT_EQ(leaving.ask({.path = "value", .observe = 1, .token = 7}),
              "5.00 failed to handle observer:6");
    EXPECT_EQ(left.observe("items/map"), "2.05 0a 03 6d 61 70");

    silent.manner = SimClient::IS_SILENT;
    resetting.manner = SimClient::RESETS;
    test.hasItem = false;
    osMsg_Call<coap_ResourceChanged>(TASK_ID_PERS, std::string_view("items/*"),
                                     std::string_view("map"));
    for (uint32_t second = 0; second < 40; second++) {
        change(second);
        sim_RunFor(1000);
    }
    EXPECT_EQ(silent.received.size(), 3u);  // though there was more to tell
    EXPECT_EQ(resetting.heard(), "CON 2.05 08 00");
    EXPECT_EQ(leaving.heard(), "");
    EXPECT_EQ(left.heard(), "CON 4.04");
}

TEST_F(CoapResource, ObserversAreCounted) {
    for (uint16_t i = 1; i <= 30; i++) {
        EXPECT_EQ(client.ask({.path = "value", .observe = 0, .token = i}), "2.05 08 00");
    }
    EXPECT_EQ(client.observe("value"), "5.03 failed to handle observer:5");
    EXPECT_EQ(client.ask({.path = "value", .observe = 0, .token = 1}), "2.05 08 00");  // again
    EXPECT_EQ(client.ask({.path = "value", .observe = 2}), "4.02 failed to handle observer:10");
    EXPECT_EQ(client.observe("items"), "5.00 failed to handle observer:6");

    std::vector<std::unique_ptr<SimClient>> others;
    const std::string_view paths[] = {"value", "long", "items/map"};
    unsigned observers = 30;
    for (uint16_t i = 0; i < 330; i++) {
        others.push_back(std::make_unique<SimClient>(41'000 + i));
        observers += others[i]->observe(paths[i % 3]).starts_with("2.05");
    }
    EXPECT_EQ(observers, 300u);
    change(1);
    unsigned told = 0;
    for (const auto& other : others) told += other->heard() == "CON 2.05 08 01";
    EXPECT_EQ(told + client.received.size(), 100u);
}

TEST_F(CoapResource, ALongPayloadIsReadInBlocks) {
    const auto read = [this](int sizeCode, std::set<std::string>* tags) {
        std::string whole;
        for (bool more = true; more;) {
            const size_t size = size_t{16} << sizeCode;
            const int number = static_cast<int>(whole.size() / size);
            client.send({.path = "long", .block = number << 4 | sizeCode, .id = 1});
            CoapMessage answer;
            CoapBlock block;
            CoapBytes tag;
            EXPECT_EQ(coap_ParseMessage(client.received.at(0), &answer), COAP_PARSE_SUCCESS);
            EXPECT_EQ(coap_GetBlock(answer, COAP_BLOCK2, &block), BLOCK_FOUND);
            EXPECT_TRUE(coap_FindOption(answer, COAP_ETAG, &tag));
            tags->emplace(tag.begin(), tag.end());
            whole.append(answer.payload.begin(), answer.payload.end());
            more = block.more && !HasFailure();
            client.received.clear();
        }
        return whole;
    };
    PbBuffer expected;
    api_MessageList list{};
    (void)getLong({resources[0], {}, {}, 0}, list);
    ASSERT_TRUE(pbw_Encode(&expected, list));
    ASSERT_EQ(expected.size, 1500u);
    std::set<std::string> tags;
    for (int sizeCode = 0; sizeCode <= 6; sizeCode++) {
        EXPECT_EQ(read(sizeCode, &tags), std::string(expected.data, expected.data + expected.size));
    }
    EXPECT_EQ(tags.size(), 1u);
    test.value = 1;
    read(6, &tags);
    EXPECT_EQ(tags.size(), 2u);  // so a client knows that the blocks don't belong together

    EXPECT_EQ(client.get("long").substr(0, 23), "2.05 block 0 of 1024+ 0");
    EXPECT_EQ(client.ask({.path = "long", .block = 2 << 4 | 6}), "4.00");  // past the end
    EXPECT_EQ(client.ask({.path = "long", .block = 7}), "4.00");
    EXPECT_EQ(client.ask({.path = "value", .block = 2}), "2.05 block 0 of 64 08 01");
    EXPECT_EQ(client.ask({.path = "long", .observe = 0, .block = 0}).substr(0, 19),
              "2.05 block 0 of 16+");
    osMsg_Call<coap_ResourceChanged>(TASK_ID_PERS, std::string_view("long"), std::string_view());
    EXPECT_EQ(client.heard().substr(0, 23), "CON 2.05 block 0 of 16+");
}

TEST_F(CoapResource, ARequestInSeveralBlocksIsNotBegun) {
    CoapDatagram* datagram = coap_BeginMessage(COAP_CON, COAP_POST, 1);
    coap_AddPath(datagram, COAP_URI_PATH, "refuses");
    coap_AddBlock(datagram, COAP_BLOCK1, {.number = 0, .more = true, .size = 64});
    client.send(Datagram(datagram->bytes, datagram->bytes + datagram->size));
    EXPECT_EQ(client.heard(), "ACK 4.13");
    EXPECT_EQ(test.posts, 0u);
}

namespace {

// A client as the standard wants it, at the end of a link that loses, doubles and delays.
struct FarClient {
    struct Parcel {
        uint64_t dueMs;
        bool toRadio;
        Datagram datagram;
    };
    struct Question {
        Datagram datagram;
        uint64_t againMs;
        unsigned sends;
        std::string answer;
    };

    explicit FarClient(unsigned seed) : client(41'000), random(seed) {
        client.manner = SimClient::IS_SILENT;
    }

    void ship(bool toRadio, const Datagram& datagram) {
        for (unsigned copies = bad ? random() % 10 < 3 ? 0 : 1 + random() % 2 : 1; copies > 0;
             copies--) {
            const uint64_t delayMs = bad ? random() % 700 : 0;
            link.push_back({osClock_Milliseconds() + delayMs, toRadio, datagram});
        }
    }

    void ask(const SimRequest& request) {
        questions[request.id] = {sim_CoapDatagram(request), 0, 0, ""};
    }

    void onDatagram(const Datagram& datagram) {
        CoapMessage message;
        ASSERT_EQ(coap_ParseMessage(datagram, &message), COAP_PARSE_SUCCESS);
        if (message.type == COAP_CON) ship(true, {0x60, 0, datagram[2], datagram[3]});
        if (message.code == COAP_EMPTY) return;
        const uint16_t token = message.token.bytes[0] << 8 | message.token.bytes[1];
        std::string& answer = questions.at(token).answer;
        const std::string text = sim_CoapText(datagram).substr(4);
        CoapBytes order;
        if (!coap_FindOption(message, COAP_OBSERVE, &order)) {
            EXPECT_TRUE(answer.empty() || answer == text) << answer << " then " << text;
            answer = text;
            return;
        }
        uint32_t number = 0;
        for (const uint8_t byte : order) number = number << 8 | byte;
        heardMs = osClock_Milliseconds();
        if (((number - newest) & 0xFFFFFF) >= 0x800000) return;
        newest = number;
        value = text;
        answer = "observing";
    }

    void run(uint32_t ms) {
        const uint64_t endMs = osClock_Milliseconds() + ms;
        while (osClock_Milliseconds() < endMs) {
            const uint64_t nowMs = osClock_Milliseconds();
            for (Datagram& datagram : std::exchange(client.received, {})) ship(false, datagram);
            for (auto& [id, question] : questions) {
                if (!question.answer.empty() || question.sends > 4 || nowMs < question.againMs) {
                    continue;
                }
                question.againMs = nowMs + (2000 << question.sends++);
                ship(true, question.datagram);
            }
            for (Parcel& parcel : std::exchange(link, {})) {
                if (nowMs < parcel.dueMs) {
                    link.push_back(parcel);
                } else if (parcel.toRadio) {
                    client.send(parcel.datagram);
                } else {
                    onDatagram(parcel.datagram);
                }
            }
            sim_RunFor(20);
        }
    }

    SimClient client;
    std::mt19937 random;
    bool bad = true;
    std::deque<Parcel> link;
    std::map<uint16_t, Question> questions;
    uint32_t newest = 0;
    std::string value;
    uint64_t heardMs = 0;
};

}  // namespace

TEST_F(CoapResource, OverABadLinkNothingRunsTwiceAndObserversEndUpRight) {
    for (unsigned seed = 1; seed <= 30; seed++) {
        SCOPED_TRACE(seed);
        FarClient far(seed);
        uint16_t id = static_cast<uint16_t>(seed * 1000);
        const unsigned before = test.posts;
        unsigned asked = 0;
        for (int step = 0; step < 40; step++) {
            const bool silent = far.heardMs + 30'000 < osClock_Milliseconds();
            if (silent) far.ask({.path = "value", .observe = 0, .id = ++id});
            if (step % 3 == 0) {
                far.ask({.method = COAP_POST, .path = "refuses", .id = ++id});
                asked++;
            }
            change(seed + step);
            far.run(far.random() % 4000);
        }
        far.bad = false;
        far.run(31'000);
        if (far.heardMs + 30'000 < osClock_Milliseconds()) {
            far.ask({.path = "value", .observe = 0, .id = ++id});
            far.run(100);
        }
        char latest[16];
        snprintf(latest, sizeof latest, "2.05 08 %02x", test.value);
        EXPECT_EQ(far.value, latest);

        std::set<std::string> locations;
        unsigned answered = 0;
        for (const auto& [number, question] : far.questions) {
            if (!question.answer.starts_with("2.01")) continue;
            answered++;
            locations.insert(question.answer);
        }
        EXPECT_EQ(locations.size(), answered);
        EXPECT_GT(answered, asked / 2);
        EXPECT_LE(test.posts - before, asked);
        change(test.value);  // the radio forgets the client before the next one takes its port
        sim_RunFor(20'000);
    }
}
