#include "trunking/codewords/mptTemplates.h"

#include <algorithm>
#include <iterator>

#include "platform/BaseLibrary/bitRecord.h"
#include "platform/BaseLibrary/tables.h"
#include "platform/sysErr.h"

namespace {

using F = MptFields;
using Field = BitMember<F>;

constexpr Field PFIX{2, 8, &F::pfix};
constexpr Field IDENT1{9, 21, &F::ident1};
constexpr Field FUNC{28, 30, &F::func};
constexpr Field IDENT2{31, 43, &F::ident2};
constexpr Field CHAN{31, 40, &F::chan};
constexpr Field SYS{7, 21, &F::sys};
constexpr Field TX_PFIX{2, 8, &F::txPfix};
constexpr Field TX_IDENT1{9, 21, &F::txIdent1};
constexpr Field TX_IDENT2{31, 43, &F::txIdent2};
constexpr Field TX_DT{44, &F::txDt};
constexpr Field TX_EXT{46, &F::txExt};
constexpr Field TX_FLAG1{47, &F::txFlag1};
constexpr Field TX_FLAG2{48, &F::txFlag2};
constexpr Field TRANSFER{2, 11, &F::sithnChan};
constexpr Field DATA_FLAG{2, &F::dataFlag};

// clang-format off
constexpr Field ccsc[] = {{2, 16, &F::sys}};
constexpr Field gtc[] = {PFIX, IDENT1, {23, &F::dFlag}, {24, 33, &F::chan}, {34, 46, &F::ident2},
                         {47, 48, &F::n}};
constexpr Field head[] = {{2, 8, &F::headPfix}, IDENT1, {27, 28, &F::headLen},
                          {29, 35, &F::headPfix2}, {36, 48, &F::ident2}};
constexpr Field aloha[] = {PFIX, IDENT1, FUNC, {31, 34, &F::chan4}, {35, 37, &F::wt},
                           {40, 44, &F::m}, {45, 48, &F::n}};
constexpr Field ack[] = {PFIX, IDENT1, FUNC, IDENT2, {44, &F::qual}, {45, 48, &F::n}};
constexpr Field ahy[] = {PFIX, IDENT1, FUNC, IDENT2, {44, &F::dFlag}, {45, &F::ahyPoint},
                         {46, &F::ahyCheck}, {47, &F::ahyE}, {48, &F::ahyAd}};
constexpr Field ahoy[] = {PFIX, IDENT1, FUNC, IDENT2};
constexpr Field ahyq[] = {PFIX, IDENT1, FUNC, IDENT2, {44, 48, &F::status}};
constexpr Field ahyc[] = {PFIX, IDENT1, FUNC, IDENT2, {44, 45, &F::ahycDesc}, {46, 48, &F::slots}};
constexpr Field mark[] = {{2, 5, &F::chan4}, SYS};
constexpr Field maint[] = {PFIX, IDENT1, CHAN, {41, 43, &F::oper}, {45, &F::maintFlag},
                           {46, 48, &F::maintParam}};
constexpr Field clear[] = {{2, 11, &F::chan}, {12, 21, &F::cont}, {31, &F::maintFlag},
                           {32, 34, &F::maintParam}, {35, &F::revert}};
constexpr Field move[] = {PFIX, IDENT1, {31, 40, &F::cont}, {41, 45, &F::m}, {48, &F::revert}};
constexpr Field announce[] = {SYS, CHAN, {41, &F::revert}};
constexpr Field withdraw[] = {SYS, CHAN};
constexpr Field callPars[] = {SYS, {31, &F::callParA}, {32, 36, &F::callParB}, {37, &F::callParC},
                              {38, &F::callParD}, {41, 48, &F::callParE}};
constexpr Field regPars[] = {SYS, {35, 36, &F::regParA}, {37, &F::regParB}};
constexpr Field otherSite[] = {SYS, CHAN, {41, &F::revert}, {45, 48, &F::adjSite}};
constexpr Field sys16[] = {SYS, {31, 38, &F::bcastParam}, {42, &F::revert}};
constexpr Field sys24[] = {SYS, {31, 38, &F::sys24Code}, {39, 40, &F::sys24Flags},
                           {41, 48, &F::sys24Value}};
constexpr Field sithn[] = {TRANSFER, {12, 21, &F::sithnIdent}, {35, &F::sithnFlag},
                           {36, 41, &F::sithnSlot}, {42, 47, &F::sithnCount}, {48, &F::sithnLast}};
constexpr Field dackdn[] = {TRANSFER, {45, 48, &F::dackParam}};
constexpr Field sackdn[] = {TRANSFER, {30, 48, &F::sackBits}};

constexpr Field rqs[] = {TX_PFIX, TX_IDENT1, TX_IDENT2, TX_DT, {45, &F::txLevel}, TX_EXT, TX_FLAG1,
                         TX_FLAG2};
constexpr Field rqx[] = {TX_PFIX, TX_IDENT1, TX_IDENT2};
constexpr Field rqt[] = {TX_PFIX, TX_IDENT1, TX_IDENT2, {44, 45, &F::rqtMode}, {46, &F::rqtFlag},
                         TX_FLAG1, TX_FLAG2};
constexpr Field rqe[] = {TX_PFIX, TX_IDENT1, TX_IDENT2, TX_DT, TX_EXT, TX_FLAG1, TX_FLAG2};
constexpr Field rqr[] = {TX_PFIX, TX_IDENT1, {31, 45, &F::rqrInfo}};
constexpr Field rqq[] = {TX_PFIX, TX_IDENT1, TX_IDENT2, {44, 48, &F::txStatus}};
constexpr Field rqc[] = {TX_PFIX, TX_IDENT1, TX_IDENT2, {44, 45, &F::rqcMode}, TX_EXT, TX_FLAG1,
                         TX_FLAG2};
constexpr Field samisAddress[] = {{2, 8, &F::samisPfix}, {9, 21, &F::samisIdent}};
constexpr Field samisDigits[] = {{2, 21, &F::samisDigitsA}, {31, 48, &F::samisDigitsB}};
constexpr Field samisExtension[] = {{7, 8, &F::samisExt}, {9, 21, &F::samisIdent}};
constexpr Field samisSerial[] = {{2, 9, &F::serA}, {10, 13, &F::serB}, {14, 21, &F::serC},
                                 {28, 30, &F::slots}, {31, 48, &F::serD}};

constexpr Field flagged[] = {DATA_FLAG};
constexpr Field appPabx[] = {{12, &F::appNoDigits}, {34, 35, &F::samisExt}, {36, 48, &F::samisIdent}};
constexpr Field appAddress[] = {{28, &F::appFlag}, {29, 35, &F::appPfix}, {36, 48, &F::appIdent}};
constexpr Field appDigits[] = {DATA_FLAG, {3, 4, &F::appMore}};
constexpr Field appSender[] = {{29, 35, &F::headPfix2}, {36, 48, &F::appAhyIdent}};
constexpr Field appCaller[] = {{2, 4, &F::appAhyKind}, {29, 35, &F::headPfix2},
                               {36, 48, &F::appAhyIdent}};
// clang-format on

struct MptCodewordTemplate {
    std::span<const Field> fields;
    uint64_t F::*rest;  // takes all bits from restFrom on
    uint16_t restFrom;

    BitField restField() const {
        return {static_cast<uint16_t>(restFrom - 1),
                static_cast<uint16_t>(8 * MPT_INFO_SIZE + 1 - restFrom)};
    }
};
constexpr MptCodewordTemplate controlData{flagged, &F::dataBits, 3};
constexpr MptCodewordTemplate trafficData{{}, &F::dataBits, 2};

struct Message {
    MptMessageKind kind;
    MptCodewordTemplate layout;
};
constexpr Message messages[] = {
    {MPT_KIND_CCSC, {ccsc}},
    {MPT_KIND_GTC, {gtc}},
    {MPT_KIND_ALH, {aloha}},
    {MPT_KIND_ACK, {ack}},
    {MPT_KIND_AHY, {ahy}},
    {MPT_KIND_AHYI, {ahoy}},
    {MPT_KIND_AHYK, {ahoy}},
    {MPT_KIND_AHYL, {ahoy}},
    {MPT_KIND_AHYX, {ahoy}},
    {MPT_KIND_AHYQ, {ahyq}},
    {MPT_KIND_AHYC, {ahyc}},
    {MPT_KIND_MARK, {mark}},
    {MPT_KIND_MAINT, {maint}},
    {MPT_KIND_CLEAR, {clear}},
    {MPT_KIND_MOVE, {move}},
    {MPT_KIND_BCAST_ANN, {announce}},
    {MPT_KIND_BCAST_WITHD, {withdraw}},
    {MPT_KIND_BCAST_CALL_PARS, {callPars}},
    {MPT_KIND_BCAST_REG_PARS, {regPars}},
    {MPT_KIND_BCAST_ADJ_SITE, {otherSite}},
    {MPT_KIND_BCAST_VOTE_NOW, {otherSite}},
    {MPT_KIND_HEAD, {head}},
    {MPT_KIND_BCAST_SYS16, {sys16}},
    {MPT_KIND_BCAST_SYS24, {sys24}},
    {MPT_KIND_SITHN, {sithn}},
    {MPT_KIND_DATA_TC, trafficData},
    {MPT_KIND_DACKDN, {dackdn}},
    {MPT_KIND_SACKDN, {sackdn}},
    {MPT_KIND_AHYP, {ahoy}},
    {MPT_KIND_RQS, {rqs}},
    {MPT_KIND_RQX, {rqx}},
    {MPT_KIND_RQT, {rqt}},
    {MPT_KIND_RQE, {rqe}},
    {MPT_KIND_RQR, {rqr}},
    {MPT_KIND_RQQ, {rqq}},
    {MPT_KIND_RQC, {rqc}},
    {MPT_KIND_SAMIS_ADDR, {samisAddress}},
    {MPT_KIND_SAMIS_PSTN, {samisDigits}},
    {MPT_KIND_SAMIS_PABX, {samisDigits}},
    {MPT_KIND_SAMIS_PABX_EXT, {samisExtension}},
    {MPT_KIND_SAMIS_SERNO, {samisSerial}},
    {MPT_KIND_DATA_CC, controlData},
};
static_assert(table_IsSortedBy(&Message::kind, messages));

struct Appended {
    MptAppendedTemplate appended;
    MptCodewordTemplate layout;
};
constexpr Appended appendedCodewords[] = {
    {MPT_APP_NONE, {}},
    {MPT_APP_PABX, {appPabx, &F::appData, 13}},
    {MPT_APP_ADDR, {appAddress}},
    {MPT_APP_DIGITS, {appDigits, &F::appData, 5}},
    {MPT_APP_AHYQ, {appSender}},
    {MPT_APP_AHY, {appCaller}},
    {MPT_APP_EXTRA, {flagged}},
    {MPT_APP_CONTROL_DATA, controlData},
    {MPT_APP_TRAFFIC_DATA, trafficData},
};
static_assert(table_IsIndexedBy(&Appended::appended, appendedCodewords));

using I = MptIdentity;  // in 16 bits
constexpr BitMember<I> national[] = {{3, 9, &I::sysNet}, {10, 13, &I::sysArea}};
constexpr BitMember<I> regional[] = {{3, 4, &I::sysZone}, {5, 13, &I::sysArea}};
constexpr BitMember<I> everyIdentity[] = {{2, &I::sysForm}, {14, 16, &I::sysTail}};

const MptCodewordTemplate& templateOf(MptMessageKind message) {
    const auto found = std::ranges::find(messages, message, &Message::kind);
    if (found == std::end(messages)) sysErr_FatalStop(message);
    return found->layout;
}

void read(const MptCodewordTemplate& layout, const MptCodeword& codeword, MptFields* fields) {
    baseLib_BitRecordRead(layout.fields, codeword.info, fields);
    if (layout.rest) fields->*layout.rest = baseLib_BitFieldRead(layout.restField(), codeword.info);
}

}  // namespace

bool mpt_IsSpecialIdent(uint16_t ident) {
    constexpr uint16_t FIRST_GATEWAY = 8121, LAST_GATEWAY = 8135;  // prearranged telephone numbers
    return ident <= MPT_IDENT_PABX || (ident >= FIRST_GATEWAY && ident <= LAST_GATEWAY) ||
           ident == MPT_IDENT_INCLUDE || ident == MPT_IDENT_SHORT_DATA ||
           ident == MPT_IDENT_OTHER_PREFIX;
}

MptFields mpt_ReadMessage(MptMessageKind message, const MptCodeword& codeword) {
    MptFields fields{};
    read(templateOf(message), codeword, &fields);
    return fields;
}

void mpt_ReadAppended(MptAppendedTemplate appended, const MptCodeword& codeword,
                      MptFields* fields) {
    read(appendedCodewords[appended].layout, codeword, fields);
}

MptCodeword mpt_BuildCodeword(MptMessageKind message, const MptFields& fields) {
    const auto row = std::ranges::find_if(mpt_messageRows, [message](const MptMessageRow& r) {
        return r.kind == message && (r.flags & MPT_ROW_TX);
    });
    if (row == std::end(mpt_messageRows)) sysErr_FatalStop(message);
    const MptCodewordTemplate& layout = templateOf(message);
    MptCodeword codeword{};
    baseLib_BitFieldWrite({0, 8 * MPT_INFO_SIZE}, row->value, codeword.info);
    baseLib_BitRecordWrite(layout.fields, fields, codeword.info);
    if (layout.rest) baseLib_BitFieldWrite(layout.restField(), fields.*layout.rest, codeword.info);
    codeword.check = mpt_ComputeCheckWord(codeword.info);
    return codeword;
}

bool mpt_IsAddressCodeword(const MptCodeword& codeword) {
    return baseLib_BitFieldRead({0, 1}, codeword.info);
}

MptIdentity mpt_SplitIdentity(uint16_t sys) {
    const Be16 word = sys;
    MptIdentity identity{};
    baseLib_BitRecordRead(everyIdentity, word.bytes, &identity);
    baseLib_BitRecordRead(identity.sysForm ? regional : national, word.bytes, &identity);
    return identity;
}
