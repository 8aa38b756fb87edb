#include "dmr/control/dmrAuth.h"

#include <mbedtls/arc4.h>
#include <mbedtls/sha1.h>

#include <algorithm>
#include <string_view>

#include "dmr/control/dmrLink.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/formats/dmrCodes.h"
#include "dmr/formats/dmrCsbk.h"
#include "platform/sysErr.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr BitField first24Bits{0, 24};  // a challenge, a response

using Digest = std::array<Be32, 5>;

Digest sha1(const void* data, size_t size) {
    Digest digest{};
    const int failure = mbedtls_sha1_ret(static_cast<const unsigned char*>(data), size,
                                         reinterpret_cast<unsigned char*>(digest.data()));
    if (failure) sysErr_Record(159, static_cast<uintptr_t>(failure));
    return digest;
}

bool sha1_SelfTest() {
    struct Vector {
        std::string_view message;
        uint32_t digest[5];
    };
    constexpr Vector ofFips180[] = {
        {"abc", {0xA9993E36, 0x4706816A, 0xBA3E2571, 0x7850C26C, 0x9CD0D89D}},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
         {0x84983E44, 0x1C3BD26E, 0xBAAE4AA1, 0xF95129E5, 0xE54670F1}},
    };
    bool passed = true;
    for (const auto& [message, digest] : ofFips180) {
        const Digest computed = sha1(message.data(), message.size());
        if (std::equal(computed.begin(), computed.end(), digest)) continue;
        sysErr_Record(273, message.size());
        passed = false;
    }
    return passed;
}

void acknowledge(DmrReason reason, uint32_t value, DmrSigDone done) {
    const bool inCall = dmrCtl_CurrentSlotStatus() == DMR_ROLE_PAYLOAD;
    dmrSig_Acknowledge(inCall ? DMR_P_ACKU : DMR_C_ACKU, reason, value, done);
}

}  // namespace

DmrAuthKey dmrAuth_HashWithSalt(uint32_t systemValue) {
    struct {
        Be32 systemValue;
        char text[12];
    } input{systemValue, {}};
    static_assert(sizeof input == 16);
    std::string_view(dmrTrunkCfg_DerivationText()).copy(input.text, sizeof input.text);
    const Digest digest = sha1(&input, sizeof input);
    DmrAuthKey key;
    std::copy_n(reinterpret_cast<const uint8_t*>(digest.data()), key.size(), key.begin());
    return key;
}

uint32_t dmrAuth_ComputeResponse(uint32_t challenge, const DmrAuthKey& key) {
    constexpr size_t NUMBER_SIZE = 3, DISCARDED = 256;
    uint8_t cipherKey[NUMBER_SIZE + DMR_AUTH_KEY_SIZE]{};
    baseLib_BitFieldWrite(first24Bits, challenge, cipherKey);
    std::ranges::copy(key, &cipherKey[NUMBER_SIZE]);

    uint8_t stream[DISCARDED + NUMBER_SIZE]{};
    mbedtls_arc4_context cipher;
    mbedtls_arc4_init(&cipher);
    mbedtls_arc4_setup(&cipher, cipherKey, sizeof cipherKey);
    mbedtls_arc4_crypt(&cipher, sizeof stream, stream, stream);
    mbedtls_arc4_free(&cipher);
    return static_cast<uint32_t>(
        baseLib_BitFieldRead(first24Bits, std::span(stream).last(NUMBER_SIZE)));
}

uint32_t dmrAuth_DeriveKeyFromSystem(uint32_t challenge) {
    DmrAuthKey key;
    if (!dmrTrunkCfg_AuthRecord(key)) key = dmrAuth_HashWithSalt(hunt_GetDb3Value());
    return dmrAuth_ComputeResponse(challenge, key);
}

bool dmrAuth_CheckResponse(uint32_t challenge, uint32_t response) {
    return response == dmrAuth_DeriveKeyFromSystem(challenge);
}

void dmrAuth_SendResponse(uint32_t challenge, DmrSigDone done) {
    acknowledge(DMR_REASON_AUTHENTICATION, dmrAuth_DeriveKeyFromSystem(challenge), done);
}

void dmrAuth_OnAhoy(const DmrMsg& message) {
    const DmrAhoy& ahoy = dmrMsg_Fields<DmrAhoy>(message);
    if (message.destMatch == 0 || ahoy.serviceKind != DMR_SERVICE_REGISTRATION) return;
    if (ahoy.source == DMR_GATEWAY_SITE) {  // only asks whether the radio is there
        acknowledge(DMR_REASON_ACCEPTED, DMR_GATEWAY_SITE, dmrSig_IgnoreResult);
    } else if (ahoy.source <= DMR_HIGHEST_CHALLENGE) {
        dmrAuth_SendResponse(ahoy.source, dmrSig_IgnoreResult);
    }
}

bool dmrAuth_SelfTest() {
    constexpr DmrAuthKey key{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    return sha1_SelfTest() && dmrAuth_ComputeResponse(0x123456, key) == 0x0E6E43;
}
