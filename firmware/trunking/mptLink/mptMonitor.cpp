#include "trunking/mptLink/mptMonitor.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "platform/BaseLibrary/bitRecord.h"
#include "platform/BaseLibrary/numbers.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/mptLink/mptModem.h"
#include "trunking/mptLink/mptPai.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/huntTrace.h"

namespace {

// What a message's name depends on.
struct Marks {
    bool isAddress;
    uint8_t sysdef;
    bool isGeneral;  // not a GTC
    uint8_t category;
    uint8_t type;
    uint8_t func;
    uint8_t oper;
    uint8_t qual;
    uint16_t lastWord;
};
constexpr BitMember<Marks> markBits[] = {
    {1, &Marks::isAddress},     {2, 6, &Marks::sysdef}, {22, &Marks::isGeneral},
    {23, 25, &Marks::category}, {26, 27, &Marks::type}, {28, 30, &Marks::func},
    {41, 43, &Marks::oper},     {44, 44, &Marks::qual}, {33, 48, &Marks::lastWord},
};
constexpr uint16_t CCSC_PREAMBLE = 0xAAAA;

enum Direction : uint8_t { RECEIVED = 1, SENT = 2, BOTH = RECEIVED | SENT };
constexpr uint8_t ANY = 255;

struct Name {
    const char* text;
    Direction direction;
    uint8_t category;
    uint8_t type;
    uint8_t func = ANY;
    uint8_t Marks::*detail = nullptr;
    uint8_t value = 0;  // of that detail
};
constexpr Name names[] = {
    {"ALH", RECEIVED, 0, 0, 0},
    {"ALHS", RECEIVED, 0, 0, 1},
    {"ALHD", RECEIVED, 0, 0, 2},
    {"ALHE", RECEIVED, 0, 0, 3},
    {"ALHR", RECEIVED, 0, 0, 4},
    {"ALHX", RECEIVED, 0, 0, 5},
    {"ALHF", RECEIVED, 0, 0, 6},
    {"ACK", BOTH, 0, 1, 0},
    {"ACKI ALERT", BOTH, 0, 1, 1, &Marks::qual, 0},
    {"ACKI INTERM.", BOTH, 0, 1, 1, &Marks::qual, 1},
    {"ACKQ SYS.BUSY", RECEIVED, 0, 1, 2, &Marks::qual, 0},
    {"ACKQ ENGAGED", RECEIVED, 0, 1, 2, &Marks::qual, 1},
    {"ACKX UNOB.", BOTH, 0, 1, 3, &Marks::qual, 0},
    {"ACKX SYS.BUSY", BOTH, 0, 1, 3, &Marks::qual, 1},
    {"ACKV NOT HOME", BOTH, 0, 1, 4, &Marks::qual, 0},
    {"ACKV ENGAGED", BOTH, 0, 1, 4, &Marks::qual, 1},
    {"ACKE", RECEIVED, 0, 1, 5},
    {"ACKT", RECEIVED, 0, 1, 6},
    {"ACKB", BOTH, 0, 1, 7},
    {"AHY", RECEIVED, 0, 2, 0},
    {"AHYI", RECEIVED, 0, 2, 1},
    {"AHYX", RECEIVED, 0, 2, 2},
    {"AHYK", RECEIVED, 0, 2, 3},
    {"AHYL", RECEIVED, 0, 2, 4},
    {"AHYP", RECEIVED, 0, 2, 5},
    {"AHYQ", RECEIVED, 0, 2, 6},
    {"AHYC", RECEIVED, 0, 2, 7},
    {"RQS", SENT, 0, 2, 0},
    {"RQX", SENT, 0, 2, 2},
    {"RQT", SENT, 0, 2, 3},
    {"RQE", SENT, 0, 2, 4},
    {"RQR", SENT, 0, 2, 5},
    {"RQQ", SENT, 0, 2, 6},
    {"RQC", SENT, 0, 2, 7},
    {"MARK", RECEIVED, 0, 3, 0},
    {"MAINT PON", SENT, 0, 3, 1, &Marks::oper, 0},
    {"MAINT POFF", SENT, 0, 3, 1, &Marks::oper, 1},
    {"MAINT PER.", SENT, 0, 3, 1, &Marks::oper, 2},
    {"MAINT DIS.", SENT, 0, 3, 1, &Marks::oper, 3},
    {"MAINT CLEAR", RECEIVED, 0, 3, 1, &Marks::oper, 6},
    {"MAINT DIS.TX", RECEIVED, 0, 3, 1, &Marks::oper, 7},
    {"CLEAR", RECEIVED, 0, 3, 2},
    {"MOVE", RECEIVED, 0, 3, 3},
    {"BCAST ANN CH.", RECEIVED, 0, 3, 4, &Marks::sysdef, 0},
    {"BCAST WITHD CH.", RECEIVED, 0, 3, 4, &Marks::sysdef, 1},
    {"BCAST CALL PARS", RECEIVED, 0, 3, 4, &Marks::sysdef, 2},
    {"BCAST REG PARS", RECEIVED, 0, 3, 4, &Marks::sysdef, 3},
    {"BCAST ADJ SITE", RECEIVED, 0, 3, 4, &Marks::sysdef, 4},
    {"BCAST VOTE NOW", RECEIVED, 0, 3, 4, &Marks::sysdef, 5},
    {"BCAST TS BURST", RECEIVED, 0, 3, 4, &Marks::sysdef, 10},
    {"SAMIS ADDR or SER No.", SENT, 1, 0, 0},
    {"SAMIS PSTN", SENT, 1, 0, 1},
    {"SAMIS PABX", SENT, 1, 0, 2},
    {"HEAD", BOTH, 1, 2},
    {"HEAD", BOTH, 1, 3},
    {"DACKDN", BOTH, 5, 0},
    {"SACKDN", BOTH, 5, 2},
    {"SITHN", BOTH, 5, 3},
};

Marks marksOf(const MptCodeword& codeword) {
    Marks marks{};
    baseLib_BitRecordRead(markBits, codeword.info, &marks);
    return marks;
}

// What a site repeats while nothing happens: CCSC, ALH and its broadcasts.
bool isIdle(const Marks& marks) {
    if (!marks.isAddress) return marks.lastWord == CCSC_PREAMBLE;
    const bool isAloha = marks.type == 0 && marks.func == 0;
    const bool isBroadcast = marks.type == 3 && marks.func == 4;
    return marks.isGeneral && marks.category == 0 && (isAloha || isBroadcast);
}

void search(uint16_t syncA, uint16_t syncB) {
    if (mptPai_IsActive()) {
        mptPai_SetSyncSearch(syncA, syncB);
    } else {
        mpt_SetModemSync(syncA, syncB);
    }
}

}  // namespace

void mpt_SetReceiveMode(MptReceiveMode mode) {
    switch (mode) {
        case MPT_RECEIVE_OFF:
            return mpt_StopModemSync();
        case MPT_RECEIVE_CONTROL:
            return search(mpt_GetSyncWord(), mpt_GetSyncWord());
        case MPT_RECEIVE_TRAFFIC:
            return search(mpt_GetSyncWordInverse(), mpt_GetSyncWordInverse());
        case MPT_RECEIVE_TRAFFIC_DATA:
            return search(mpt_GetSyncWordInverse(), mpt_GetDataSyncWord());
    }
}

void mpt_ReportSync(uint16_t word, int16_t level) {
    const MptRxFlag found = word == mpt_GetSyncWord() ? MPT_RX_SYNC : MPT_RX_SYNT;
    osMsg_Send(TASK_ID_MPT, MptRxEvent{.flags = found, .levels = {level}});
}

void mpt_ReportCodeword(MptCodeword codeword,
                        std::span<const int16_t, MPT_WORDS_PER_CODEWORD> levels) {
    const bool failed = mpt_CheckCodeword(&codeword) == MPT_CW_BAD;
    mpt_FormatCodewordMonitor(codeword, false, failed);
    MptRxEvent event{.flags = MPT_RX_CODEWORD};
    if (failed) event.flags |= MPT_RX_FAILED;
    std::ranges::copy(levels, event.levels);
    static_assert(sizeof event.codeword == sizeof codeword);
    memcpy(event.codeword, &codeword, sizeof codeword);
    osMsg_Send(TASK_ID_MPT, event);
}

const char* mpt_CodewordName(const MptCodeword& codeword, bool sent) {
    const Marks marks = marksOf(codeword);
    if (!marks.isAddress) return sent ? "DATA" : "DATA OR CCSC";
    if (!marks.isGeneral) return sent ? "" : "GTC";
    const auto name = std::ranges::find_if(names, [&](const Name& row) {
        return (row.direction & (sent ? SENT : RECEIVED)) && row.category == marks.category &&
               row.type == marks.type && (row.func == ANY || row.func == marks.func) &&
               (!row.detail || marks.*row.detail == row.value);
    });
    return name == std::end(names) ? "" : name->text;
}

void mpt_FormatCodewordMonitor(const MptCodeword& codeword, bool sent, bool checkFailed) {
    if (!hunt_IsTraceEnabled() || !hunt_IsTraceOption2On()) return;
    if (hunt_IsTraceOption3On() && isIdle(marksOf(codeword))) return;
    char line[HUNT_TRACE_LONGEST];
    char* end = hunt_WriteTraceTimestamp(line);
    const auto append = [&end](const char* text) { end = std::copy_n(text, strlen(text), end); };
    append(sent ? "T " : "R ");
    for (const uint8_t byte : std::bit_cast<std::array<uint8_t, sizeof codeword>>(codeword)) {
        *end++ = baseLib_HexDigit(byte / 16);
        *end++ = baseLib_HexDigit(byte % 16);
    }
    if (checkFailed) append(" c");
    if (const char* name = mpt_CodewordName(codeword, sent); *name) {
        append(" ");
        append(name);
    }
    end = hunt_AppendTraceLineEnd(end);
    hunt_SendStateTrace(line, static_cast<size_t>(end - line));
}
