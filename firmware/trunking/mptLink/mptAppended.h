// What a request had no room for, sent when the site asks for it with AHYC: an address, digits or
// an extension (SAMIS), or short data (HEAD). In the MPT task.
#pragma once
#include "trunking/codewords/mptShortData.h"
#include "trunking/system/signallingOps.h"

constexpr uint8_t MPT_DIGITS_IN_SAMIS = 9;
constexpr uint8_t MPT_MOST_DIGITS = 31;

void mpt_SendSamisAddress(TrunkAddress address);
void mpt_SendSamisExtension(const TrunkAddressBlock& extension);
void mpt_SendSamisDigits(const TrunkAddressBlock& number);  // of the PSTN or a PABX
void mpt_SendDataTransfer(const MptBitString& bits, size_t segment, TrunkAddressParts called);
void mpt_SendSerialNumber(uint8_t transmitFlags);
