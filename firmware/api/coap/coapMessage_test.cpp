#include "api/coap/coapMessage.h"

#include <gtest/gtest.h>

#include <string>

#include "api/coap/coapOptions.h"

namespace {

std::string bytes(std::initializer_list<int> values, size_t more = 0) {
    std::string text(values.begin(), values.end());
    return text.append(more, 'x');
}
CoapBytes bytesOf(const std::string& text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// The options of a message: "11 audio, 15 a=1"
std::string optionsOf(const CoapMessage& message) {
    std::string text;
    for (const CoapOption& option : coap_Options(message)) {
        text += (text.empty() ? "" : ", ") + std::to_string(option.number) + " ";
        text += option.text();
    }
    return text;
}

CoapMessage parsed(const CoapDatagram* datagram) {
    CoapMessage message;
    EXPECT_EQ(coap_ParseMessage(*datagram, &message), COAP_PARSE_SUCCESS);
    return message;
}

}  // namespace

TEST(CoapMessage, DatagramsAreReadWithinTheirBounds) {
    const struct {
        std::string datagram;
        CoapParseResult result;
        std::string options = "";
        size_t payload = 0;
    } cases[] = {
        {bytes({0x40, 1, 0}), COAP_PARSE_DATAGRAM_TOO_SHORT},
        {bytes({0x80, 1, 0, 1}), COAP_PARSE_UNKOWN_COAP_VERSION},
        {bytes({0x00, 1, 0, 1}), COAP_PARSE_UNKOWN_COAP_VERSION},
        {bytes({0x49, 1, 0, 1}, 9), COAP_PARSE_MESSAGE_FORMAT_ERROR},
        {bytes({0x42, 1, 0, 1}), COAP_PARSE_SUCCESS},  // no token, whatever its length says
        {bytes({0x42, 1, 0, 1, 7}), COAP_PARSE_MESSAGE_FORMAT_ERROR},
        {bytes({0x40, 0x20, 0, 1}), COAP_PARSE_MESSAGE_FORMAT_ERROR},
        {bytes({0x40, 0xC0, 0, 1}), COAP_PARSE_MESSAGE_FORMAT_ERROR},
        {bytes({0x40, 1, 0, 1, 0xB1, 'a', 0x41, 'b'}), COAP_PARSE_SUCCESS, "11 a, 15 b"},
        {bytes({0x40, 1, 0, 1, 0xB2, 'a'}), COAP_PARSE_DATAGRAM_TOO_SHORT},
        {bytes({0x40, 1, 0, 1, 0xD1, 14, 'a'}), COAP_PARSE_SUCCESS, "27 a"},
        {bytes({0x40, 1, 0, 1, 0xD0}), COAP_PARSE_MESSAGE_FORMAT_ERROR},
        {bytes({0x40, 1, 0, 1, 0xE1, 1, 0, 'a'}), COAP_PARSE_SUCCESS, "525 a"},
        {bytes({0x40, 1, 0, 1, 0xE0, 1}), COAP_PARSE_MESSAGE_FORMAT_ERROR},
        {bytes({0x40, 1, 0, 1, 0x0D}), COAP_PARSE_MESSAGE_FORMAT_ERROR},
        {bytes({0x40, 1, 0, 1, 0xDD, 0, 0}, 13), COAP_PARSE_SUCCESS, "13 xxxxxxxxxxxxx"},
        {bytes({0x40, 1, 0, 1, 0xF0}), COAP_PARSE_MESSAGE_FORMAT_ERROR},
        {bytes({0x40, 1, 0, 1, 0x0F}), COAP_PARSE_MESSAGE_FORMAT_ERROR},
        {bytes({0x40, 1, 0, 1, 0x0E, 0x02, 0xFE}, 2000), COAP_PARSE_TOO_LONG_OPTION},
        {bytes({0x40, 1, 0, 1, 0x0E, 0x02, 0xFD}, 1034), COAP_PARSE_SUCCESS,
         "0 " + std::string(1034, 'x')},
        {bytes({0x40, 1, 0, 1, 0xFF}), COAP_PARSE_MESSAGE_FORMAT_ERROR},
        {bytes({0x40, 1, 0, 1, 0xFF}, 1), COAP_PARSE_SUCCESS, "", 1},
        {bytes({0x40, 1, 0, 1, 0xFF}, 1024), COAP_PARSE_SUCCESS, "", 1024},
        {bytes({0x40, 1, 0, 1, 0xFF}, 1025), COAP_PARSE_TOO_MUCH_PAYLOAD},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        CoapMessage message{};
        EXPECT_EQ(coap_ParseMessage(bytesOf(row.datagram), &message), row.result);
        if (row.result != COAP_PARSE_SUCCESS) continue;
        EXPECT_EQ(optionsOf(message), row.options);
        EXPECT_EQ(message.payload.size(), row.payload);
    }
}

TEST(CoapMessage, WhatIsWrittenIsOnTheWireAsTheStandardHasIt) {
    CoapDatagram* datagram = coap_BeginMessage(COAP_ACK, COAP_CONTENT, 0x1234, {1, {7}});
    coap_AddNumber(datagram, COAP_OBSERVE, 0x123456);
    coap_AddNumber(datagram, COAP_CONTENT_FORMAT, 42);
    coap_AddBlock(datagram, COAP_BLOCK2, {.number = 0, .more = true, .size = 1024});
    coap_AddOption(datagram, 300, bytesOf(std::string(270, 'x')));
    coap_AddPayload(datagram, bytesOf("\x08\x32"));
    const std::string head = bytes(
        {0x61, 0x45, 0x12, 0x34, 7, 0x63, 0x12, 0x34, 0x56, 0x61, 42, 0xB1, 0x0E, 0xEE, 0, 8, 0, 1},
        270);
    EXPECT_EQ(std::string(datagram->bytes, datagram->bytes + datagram->size),
              head + "\xFF\x08\x32");

    datagram = coap_BeginMessage(COAP_ACK, COAP_EMPTY, 0x1234, {1, {7}});
    EXPECT_EQ(datagram->size, 4);  // an empty message has no token
}

TEST(CoapMessage, TextsBecomePathsAndQueries) {
    const struct {
        const char* text;
        const char* options;
    } cases[] = {
        {"audio/v0/volume", "11 audio, 11 v0, 11 volume"},
        {"/a//b c/", "11 a, 11 b, 11 c"},
        {"io/v0?pin=AUX_GPI1&&x?y", "11 io, 11 v0, 15 pin=AUX_GPI1, 15 x?y"},
        {"", ""},
    };
    for (const auto& row : cases) {
        CoapDatagram* datagram = coap_BeginMessage(COAP_CON, COAP_GET, 1);
        coap_AddPath(datagram, COAP_URI_PATH, row.text);
        coap_AddQuery(datagram, COAP_URI_QUERY, row.text);
        EXPECT_EQ(optionsOf(parsed(datagram)), row.options);
    }

    CoapDatagram* datagram = coap_BeginMessage(COAP_CON, COAP_GET, 1);
    coap_AddPath(datagram, COAP_URI_PATH, "voice/v0/sessions/0a/talker");
    const CoapMessage request = parsed(datagram);
    const struct {
        const char* pattern;
        bool fits;
        const char* member = "";
    } patterns[] = {
        {"voice/v0/sessions/0a/talker", true}, {"voice/v0/sessions/*/talker", true, "0a"},
        {"voice/v0/sessions/*", false},        {"voice/v0/sessions/*/talker/x", false},
        {"voice/v0/sessions/0/talker", false}, {"", false},
    };
    for (const auto& row : patterns) {
        SCOPED_TRACE(row.pattern);
        std::string_view member;
        EXPECT_EQ(coap_FitsPattern(coap_PathOf(request), row.pattern, &member), row.fits);
        if (!row.fits) continue;
        EXPECT_EQ(member, row.member);
    }
}

TEST(CoapMessage, QueriesAreFoundByTheirKey) {
    CoapDatagram* datagram = coap_BeginMessage(COAP_CON, COAP_GET, 1);
    coap_AddQuery(datagram, COAP_URI_QUERY, "?pin=&pin=0012&index=3");
    const CoapMessage request = parsed(datagram);
    EXPECT_EQ(coap_GetUriQueryValue(request, "pin="), "0012");  // a key alone says nothing
    EXPECT_EQ(coap_GetUriQueryValue(request, "index="), "3");
    EXPECT_EQ(coap_GetUriQueryValue(request, "blocks="), "");
    EXPECT_EQ(coap_CountUriQuery(request), 3);
}
