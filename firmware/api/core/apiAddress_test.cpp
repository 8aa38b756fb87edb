#include "api/core/apiAddress.h"

#include <gtest/gtest.h>

#include <string>

#include "api/core/apiEncoding.h"
#include "api/core/apiPayload.h"

TEST(ApiAddress, TextsBecomeAddressesAndTextsAgain) {
    const struct {
        std::string uri;
        AddressScheme scheme;  // none: refused
        std::string again;     // as it is written; empty: the same
    } cases[] = {
        {"dmr-unit:1234", SCHEME_DMR_UNIT},
        {"dmr-unit:0012", SCHEME_DMR_UNIT, "dmr-unit:12"},
        {"dmr-unit:4294967298", SCHEME_NONE},  // not unit 2
        {"dmr-unit:12a4", SCHEME_NONE},
        {"dmr-unit:", SCHEME_NONE},
        {"dmr-unit", SCHEME_NONE},
        {"DMR-UNIT:1", SCHEME_NONE},
        {"tetra:1", SCHEME_NONE},
        {"", SCHEME_NONE},
        {"mpt-all:5", SCHEME_MPT_ALL, "mpt-all"},
        {"dmr-all", SCHEME_DMR_ALL},
        {"dmr-all:idz", SCHEME_DMR_ALL},
        {"dmr-all:idl", SCHEME_DMR_ALL},
        {"dmr-all:abc", SCHEME_NONE},
        {"pstn:0123*5", SCHEME_PSTN},
        {"pstn:+441234", SCHEME_NONE},
        {"pstn:" + std::string(33, '1'), SCHEME_PSTN},
        {"pstn:" + std::string(34, '1'), SCHEME_NONE},
        {"dmr-unit:" + std::string(37, '0') + "7", SCHEME_DMR_UNIT, "dmr-unit:7"},  // 47 letters
        {"dmr-unit:" + std::string(38, '0') + "7", SCHEME_NONE},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.uri);
        ApiAddress address;
        ASSERT_EQ(addr_FromUri(&address, row.uri), row.scheme != SCHEME_NONE);
        if (row.scheme == SCHEME_NONE) continue;
        EXPECT_EQ(address.scheme, row.scheme);
        char text[ADDRESS_URI_SIZE];
        EXPECT_TRUE(addr_ToUri(text, sizeof text, address));
        EXPECT_EQ(text, row.again.empty() ? row.uri : row.again);
        EXPECT_FALSE(addr_ToUri(text, strlen(text), address));  // no room for the end mark
    }
}

TEST(ApiAddress, TravelsInPayloads) {
    AddressRecord address{};
    ASSERT_TRUE(addr_FromUri(&address, "dmr-group:7"));
    strcpy(address.text, "Works");
    api_AddressInfo info;
    ASSERT_TRUE(pbw_SetAddress(&info, address));
    EXPECT_EQ(info.kind, ADDRESS_GROUP);

    info.uri_count = 2;
    strcpy(info.uri[1], "dmr-unit:8");  // the last one counts
    ASSERT_TRUE(pbw_GetAddress(info, &address));
    EXPECT_EQ(address.scheme, SCHEME_DMR_UNIT);
    EXPECT_EQ(address.number, 8u);
    EXPECT_STREQ(address.text, "Works");
    strcpy(info.uri[0], "nobody");
    EXPECT_FALSE(pbw_GetAddress(info, &address));

    ASSERT_TRUE(pbw_SetAddress(&info, AddressRecord{}));
    PbBuffer nothing;
    ASSERT_TRUE(pbw_Encode(&nothing, info));
    EXPECT_EQ(nothing.size, 0u);
}

TEST(ApiEncoding, HasANameAndANumberForBearers) {
    TextEncoding encoding;
    EXPECT_TRUE(enc_IdFromName(&encoding, "UTF-16BE"));
    EXPECT_EQ(encoding, ENCODING_UTF16BE);
    for (const char* unknown : {"utf-8", "UTF16", ""}) {
        EXPECT_FALSE(enc_IdFromName(&encoding, unknown));
        EXPECT_EQ(encoding, ENCODING_NONE);
    }
    char name[11];
    for (uint32_t id = ENCODING_BCD; id <= ENCODING_UTF16BE; id++) {
        EXPECT_TRUE(enc_NameFromId(name, sizeof name, static_cast<TextEncoding>(id)));
        EXPECT_TRUE(enc_IdFromName(&encoding, name));
        EXPECT_EQ(encoding, id);
        EXPECT_EQ(enc_WireToId(enc_IdToWire(encoding)), encoding);
    }
    EXPECT_FALSE(enc_NameFromId(name, sizeof name, static_cast<TextEncoding>(9)));
    EXPECT_FALSE(enc_NameFromId(name, 5, ENCODING_WIN1252));
    EXPECT_EQ(enc_WireToId(0), ENCODING_UTF8);
    EXPECT_EQ(enc_WireToId(9), ENCODING_NONE);
}

TEST(ApiPayload, NumbersAreFoundInPaths) {
    const struct {
        const char* path;
        bool isNumber;
        uint32_t number;
    } cases[] = {
        {"messages/send/17", true, 17}, {"17", true, 17},         {"send/17/", true, 17},
        {"send/abc", false, 0},         {"send/1a", false, 0},    {"", false, 0},
        {"17/send", false, 0},          {"4294967296", false, 0},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.path);
        uint32_t number;
        EXPECT_EQ(api_LastPathNumber(row.path, &number), row.isNumber);
        if (row.isNumber) {
            EXPECT_EQ(number, row.number);
        }
    }
}
