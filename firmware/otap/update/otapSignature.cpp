#include "otap/update/otapSignature.h"

#include <algorithm>

#include "mbedtls/ecdsa.h"
#include "mbedtls/platform.h"
#include "platform/osHeap.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"
#include "storage/files/flashFs.h"

namespace {

struct PublicKey {
    uint8_t form = 4;  // both coordinates follow
    uint8_t point[64];
};

void release(void* block) {
    if (block) osHeap_Free(block);
}

bool verifies(const PublicKey& key, std::span<const uint8_t> digest,
              std::span<const uint8_t> signature) {
    mbedtls_platform_set_calloc_free(osHeap_Calloc, release);
    mbedtls_ecdsa_context context;
    mbedtls_ecdsa_init(&context);
    const bool isRight =
        mbedtls_ecp_group_load(&context.grp, MBEDTLS_ECP_DP_SECP256R1) == 0 &&
        mbedtls_ecp_point_read_binary(&context.grp, &context.Q, &key.form, sizeof key) == 0 &&
        mbedtls_ecp_check_pubkey(&context.grp, &context.Q) == 0 &&
        mbedtls_ecdsa_read_signature(&context, digest.data(), digest.size(), signature.data(),
                                     signature.size()) == 0;
    mbedtls_ecdsa_free(&context);
    return isRight;
}

void add(OtapSignatureCheck* check, FsFileRecord* file, uint32_t from, uint32_t to) {
    const uint32_t position = flashFs_HandleValue(file);
    for (uint32_t length; from < to; from += length) {
        uint8_t bytes[128];
        length = std::min<uint32_t>(to - from, sizeof bytes);
        flashFs_Read(file, from, length, bytes);
        if (mbedtls_sha256_update_ret(&check->digest, bytes, length) != 0) check->length = 0;
    }
    flashFs_SetHandleValue(file, position);
}

}  // namespace

void otap_BeginSignatureCheck(OtapSignatureCheck* check, FsFileRecord* file,
                              const OtapFileHeader& header) {
    *check = {.position = flashFs_HandleValue(file)};
    const std::span<const uint8_t> signature = otap_HeaderItem(header, OTAP_ITEM_SIGNATURE);
    mbedtls_sha256_init(&check->digest);
    if (mbedtls_sha256_starts_ret(&check->digest, 0) != 0) return;
    if (signature.size() > sizeof check->signature) return;
    std::ranges::copy(signature, check->signature);
    check->length = static_cast<uint8_t>(signature.size());
    add(check, file, 0, OTAP_SIGNED_HEADER_SIZE);
}

void otap_SignatureStep(OtapSignatureCheck* check, FsFileRecord* file, uint32_t upTo) {
    if (upTo <= check->position) return;
    add(check, file, check->position, upTo);
    check->position = upTo;
}

bool otap_IsSignatureRight(OtapSignatureCheck* check) {
    PublicKey key;
    uint8_t digest[32];
    return check->length != 0 && paramDb_IsLoaded(1) &&
           paramDb_FillArray(otap_publicKey, 0, key.point) &&
           mbedtls_sha256_finish_ret(&check->digest, digest) == 0 &&
           verifies(key, digest, {check->signature, check->length});
}
