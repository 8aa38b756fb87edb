#include "trunking/mptLink/mptAppended.h"

#include "trunking/mptLink/mptTransmit.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint8_t DIGITS_IN_CODEWORD = 11;

// Four bits each; where the number has ended, all ones.
uint64_t digitsOf(const TrunkAddressBlock& number, size_t first, size_t count) {
    uint64_t digits = 0;
    for (size_t i = first; i < first + count; i++) {
        digits = digits << 4 | (i < number.digitCount ? number.digit(i) : 0xF);
    }
    return digits;
}

uint8_t codewordsBehindSamis(const TrunkAddressBlock& number) {
    if (number.form != TRUNK_FORM_PSTN || number.digitCount <= MPT_DIGITS_IN_SAMIS) return 0;
    return (number.digitCount - MPT_DIGITS_IN_SAMIS - 1) / DIGITS_IN_CODEWORD + 1;
}

void mpt_QueueSamisDigits(const TrunkAddressBlock& number) {
    const uint32_t following = codewordsBehindSamis(number);
    mpt_QueueMessage(
        number.form == TRUNK_FORM_PSTN ? MPT_KIND_SAMIS_PSTN : MPT_KIND_SAMIS_PABX,
        {.samisDigitsA = static_cast<uint32_t>(digitsOf(number, 0, 5)),
         .samisDigitsB = following << 16 | static_cast<uint32_t>(digitsOf(number, 5, 4))});
}

void mpt_QueueDigitCodewords(const TrunkAddressBlock& number) {
    for (size_t n = 0; n < codewordsBehindSamis(number); n++) {
        const size_t first = MPT_DIGITS_IN_SAMIS + n * DIGITS_IN_CODEWORD;
        mpt_QueueMessage(MPT_KIND_DATA_CC,
                         {.dataBits = digitsOf(number, first, DIGITS_IN_CODEWORD)});
    }
}

}  // namespace

void mpt_SendSamisAddress(TrunkAddress address) {
    const TrunkAddressParts parts = trunkAddr_Split(address);
    mpt_SendMessage(MPT_TX_CONTROL, MPT_KIND_SAMIS_ADDR,
                    {.samisPfix = static_cast<uint8_t>(parts.prefix), .samisIdent = parts.ident});
}

void mpt_SendSamisExtension(const TrunkAddressBlock& extension) {
    mpt_SendMessage(MPT_TX_CONTROL, MPT_KIND_SAMIS_PABX_EXT,
                    {.samisExt = extension.exchange, .samisIdent = extension.extension});
}

void mpt_SendSamisDigits(const TrunkAddressBlock& number) {
    mpt_QueueSamisDigits(number);
    mpt_QueueDigitCodewords(number);
    mpt_TransmitQueued(MPT_TX_CONTROL);
}

void mpt_SendDataTransfer(const MptBitString& bits, size_t segment, TrunkAddressParts called) {
    const TrunkAddressParts own = trunkAddr_Split(hunt_GetOwnTrunkAddress());
    const MptSegment codewords = mpt_BuildSegment(bits, segment);
    mpt_QueueMessage(MPT_KIND_HEAD, {.ident1 = called.ident,
                                     .ident2 = own.ident,
                                     .headPfix = static_cast<uint8_t>(called.prefix),
                                     .headLen = static_cast<uint8_t>(codewords.size() - 1),
                                     .headPfix2 = static_cast<uint8_t>(own.prefix)});
    for (const MptCodeword& codeword : codewords) mpt_QueueCodeword(codeword);
    mpt_TransmitQueued(MPT_TX_CONTROL);
}

void mpt_SendSerialNumber(uint8_t transmitFlags) {
    const HuntSerialNumber serial = hunt_SerialNumber();
    const uint32_t number =
        (serial.numberHigh * 256u + serial.numberMiddle) * 256 + serial.numberLow;
    mpt_SendMessage(transmitFlags, MPT_KIND_SAMIS_SERNO,
                    {.serA = serial.a, .serB = serial.b, .serC = serial.c, .serD = number});
}
