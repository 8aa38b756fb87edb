// Every file of an update is signed by the radio's owner: ECDSA on the curve P-256 with SHA-256,
// over the header's first 14 bytes and the payload. The public key is a setting; without one no
// file is right. In FS_CLIENT.
#pragma once
#include "mbedtls/sha256.h"
#include "otap/update/otapFile.h"

constexpr uint8_t OTAP_ITEM_SIGNATURE = 0x53;  // in DER
constexpr size_t OTAP_SIGNED_HEADER_SIZE = offsetof(OtapStoredHeader, itemsLength);

struct OtapSignatureCheck {
    mbedtls_sha256_context digest;
    uint32_t position;  // in the file
    uint8_t length;     // 0: it has none
    uint8_t signature[72];
};

// The file stands at its payload.
void otap_BeginSignatureCheck(OtapSignatureCheck* check, FsFileRecord* file,
                              const OtapFileHeader& header);
void otap_SignatureStep(OtapSignatureCheck* check, FsFileRecord* file, uint32_t upTo);
[[nodiscard]] bool otap_IsSignatureRight(OtapSignatureCheck* check);
