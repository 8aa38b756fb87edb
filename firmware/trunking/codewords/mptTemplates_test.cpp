#include "trunking/codewords/mptTemplates.h"

#include <gtest/gtest.h>

#include <array>
#include <bit>

namespace {

std::string hexOf(const MptCodeword& codeword) {
    char text[20];
    const auto words = std::bit_cast<std::array<Be16, 4>>(codeword);
    snprintf(text, sizeof text, "%04X %04X %04X %04X", +words[0], +words[1], +words[2], +words[3]);
    return text;
}

MptFields received(MptMessageKind expected, Be16 a, Be16 b, Be16 c) {
    const auto codeword = std::bit_cast<MptCodeword>(std::array{a, b, c, Be16{}});
    const MptMessageRow* row =
        mpt_ClassifyCodeword(codeword.info, {.onTrafficChannel = expected == MPT_KIND_CLEAR});
    EXPECT_TRUE(row && row->kind == expected) << hexOf(codeword);
    return mpt_ReadMessage(expected, codeword);
}

}  // namespace

// The words in both tests come from an independent program.
TEST(MptTemplates, BuildsWhatSitesExpect) {
    constexpr MptFields to201{
        .txPfix = 1, .txIdent1 = 201, .txIdent2 = 200, .txLevel = true, .txStatus = 5};
    const struct {
        MptMessageKind message;
        MptFields fields;
        const char* words;
    } cases[] = {
        {MPT_KIND_RQR, {.txPfix = 1, .txIdent1 = 200}, "8106 4454 0000 D517"},
        {MPT_KIND_RQS, to201, "8106 4C40 1908 BA54"},
        {MPT_KIND_RQX, to201, "8106 4C48 1900 B2E4"},
        {MPT_KIND_RQQ, to201, "8106 4C58 1905 B0F6"},
        {MPT_KIND_ACK, {.pfix = 1, .ident1 = 200, .ident2 = 201}, "8106 4420 1920 C20A"},
        {MPT_KIND_MAINT, {.pfix = 1, .ident1 = 200, .chan = 37}, "8106 4464 2500 B68F"},
        {MPT_KIND_MAINT, {.pfix = 1, .ident1 = 200, .chan = 37, .oper = 3}, "8106 4464 2560 7F57"},
    };
    for (const auto& next : cases) {
        EXPECT_EQ(hexOf(mpt_BuildCodeword(next.message, next.fields)), next.words);
    }
}

TEST(MptTemplates, ReadsWhatSitesSend) {
    using std::tuple;
    MptFields f = received(MPT_KIND_GTC, 0x8106, 0x4012, 0x8324);
    EXPECT_EQ(tuple(f.pfix, f.ident1, f.ident2, f.chan, f.dFlag), tuple(1, 200, 201, 37, false));
    f = received(MPT_KIND_ALH, 0x8106, 0x4411, 0x5141);
    EXPECT_EQ(tuple(f.ident1, f.func, f.chan4, f.wt, f.m, f.n), tuple(200, 4, 5, 2, 20, 1));
    f = received(MPT_KIND_ACK, 0x81FF, 0xCC2C, 0x1901);
    EXPECT_EQ(tuple(f.ident1, f.func, f.ident2), tuple(MPT_IDENT_REGISTRATION, MPT_ACKX, 200));
    f = received(MPT_KIND_MOVE, 0x8106, 0x446C, 0x15A0);
    EXPECT_EQ(tuple(f.ident1, f.cont, f.m), tuple(200, 21, 20));
    f = received(MPT_KIND_BCAST_ADJ_SITE, 0x9091, 0xA470, 0x0601);
    EXPECT_EQ(tuple(f.sys, f.chan, f.adjSite), tuple(0x1234, 6, 1));
    f = received(MPT_KIND_CLEAR, 0x84A0, 0x2C68, 0x0AAA);
    EXPECT_EQ(tuple(f.chan, f.cont), tuple(37, 5));

    const MptIdentity national =
        mpt_SplitIdentity(received(MPT_KIND_CCSC, 0x123C, 0xBBE6, 0xAAAA).sys);
    EXPECT_EQ(tuple(national.sysForm, national.sysNet, national.sysArea, national.sysTail),
              tuple(false, 36, 7, 4));
    const MptIdentity regional = mpt_SplitIdentity(0x6A0D);
    EXPECT_EQ(tuple(regional.sysForm, regional.sysZone, regional.sysArea, regional.sysTail),
              tuple(true, 2, 0x141, 5));
}

// A field that reached into the bits that tell the message would make another one of it.
TEST(MptTemplates, NoFieldChangesWhatAMessageIs) {
    constexpr MptCodeword ones{.info = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
    for (const MptMessageRow& row : mpt_messageRows) {
        const MptFields fields = mpt_ReadMessage(row.kind, ones);
        if (!(row.flags & MPT_ROW_TX)) continue;
        uint64_t bits = 0;
        for (const uint8_t byte : mpt_BuildCodeword(row.kind, fields).info) bits = bits << 8 | byte;
        const uint64_t telling = row.mask != 0 ? row.mask : 0x800007E00000;
        EXPECT_EQ(bits & telling, row.value & telling) << row.kind;
    }
}
