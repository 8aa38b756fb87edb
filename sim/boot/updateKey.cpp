#include "sim/boot/updateKey.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>

#include "mbedtls/base64.h"
#include "mbedtls/ecdsa.h"
#include "mbedtls/sha256.h"
#include "sim/board/stateFiles.h"

namespace {

using namespace std::string_literals;

// Every form of a key in DER has the first before its secret, and names the curve.
const char* const BEFORE_SECRET = "\x02\x01\x01\x04\x20";
const char* const CURVE = "\x06\x08\x2A\x86\x48\xCE\x3D\x03\x01\x07";

template <size_t Size>
std::string textOf(const std::array<uint8_t, Size>& bytes) {
    return {bytes.begin(), bytes.end()};
}
const uint8_t* bytesOf(const std::string& text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}

constinit struct { int (*chance)(unsigned char* out, size_t length); } self{};

int chance(void*, unsigned char* out, size_t length) {
    return self.chance ? self.chance(out, length) : getentropy(out, length);
}

void require(int result) {  // only a machine without memory or chance fails here
    if (result != 0) abort();
}

struct Curve : mbedtls_ecdsa_context {
    Curve() {
        mbedtls_ecdsa_init(this);
        require(mbedtls_ecp_group_load(&grp, MBEDTLS_ECP_DP_SECP256R1));
    }
    ~Curve() { mbedtls_ecdsa_free(this); }
    Curve(const Curve&) = delete;
    Curve& operator=(const Curve&) = delete;
};

// False: that number is no secret of this curve.
bool complete(UpdateKey* key) {
    Curve curve;
    require(mbedtls_mpi_read_binary(&curve.d, key->secret.data(), key->secret.size()));
    if (mbedtls_ecp_check_privkey(&curve.grp, &curve.d) != 0) return false;
    require(mbedtls_ecp_mul(&curve.grp, &curve.Q, &curve.d, &curve.grp.G, chance, nullptr));
    require(mbedtls_mpi_write_binary(&curve.Q.X, &key->point[0], 32));
    require(mbedtls_mpi_write_binary(&curve.Q.Y, &key->point[32], 32));
    return true;
}

std::string derOf(std::istream& file) {
    std::string letters;
    bool isInside = false;
    for (std::string line; std::getline(file, line);) {
        if (line.starts_with("-----")) {
            isInside =
                line.starts_with("-----BEGIN") && line.find("PRIVATE KEY") != std::string::npos;
        } else if (isInside) {
            letters += line + '\n';
        }
    }
    std::string der(letters.size(), '\0');
    size_t length;
    const int result = mbedtls_base64_decode(reinterpret_cast<uint8_t*>(der.data()), der.size(),
                                             &length, bytesOf(letters), letters.size());
    return result == 0 ? der.substr(0, length) : "";
}

std::string pemOf(const UpdateKey& key) {
    const std::string der = "\x30\x77"s + BEFORE_SECRET + textOf(key.secret) + "\xA0\x0A" + CURVE +
                            "\xA1\x44\x03\x42\x00\x04"s + textOf(key.point);
    std::string text = "-----BEGIN EC PRIVATE KEY-----\n";
    constexpr size_t BYTES_A_LINE = 48;
    for (size_t at = 0; at < der.size(); at += BYTES_A_LINE) {
        char line[65];
        size_t length;
        require(mbedtls_base64_encode(reinterpret_cast<uint8_t*>(line), sizeof line, &length,
                                      bytesOf(der) + at, std::min(BYTES_A_LINE, der.size() - at)));
        text += line + "\n"s;
    }
    return text + "-----END EC PRIVATE KEY-----\n";
}

}  // namespace

void updateKey_SetChance(int (*chance)(unsigned char* out, size_t length)) { self.chance = chance; }

UpdateKey updateKey_Make() {
    UpdateKey key;
    do {
        require(chance(nullptr, key.secret.data(), key.secret.size()));
    } while (!complete(&key));
    return key;
}

std::optional<UpdateKey> updateKey_Read(const std::string& path) {
    std::ifstream file(path);
    if (!file) {
        fprintf(stderr, "%s: %s\n", path.c_str(), strerror(errno));
        return {};
    }
    const std::string der = derOf(file);
    const size_t mark = der.find(BEFORE_SECRET);
    UpdateKey key;
    if (mark != std::string::npos && der.find(CURVE) != std::string::npos &&
        der.copy(reinterpret_cast<char*>(key.secret.data()), key.secret.size(),
                 mark + strlen(BEFORE_SECRET)) == key.secret.size() &&
        complete(&key)) {
        return key;
    }
    fprintf(stderr, "%s holds no private key of the curve P-256, in PEM and without a password\n",
            path.c_str());
    return {};
}

bool updateKey_Write(const std::string& path, const UpdateKey& key) {
    return stateFiles_Write(path, pemOf(key));
}

std::string updateKey_Sign(const UpdateKey& key, const std::string& bytes) {
    uint8_t digest[32];
    require(mbedtls_sha256_ret(bytesOf(bytes), bytes.size(), digest, 0));
    Curve curve;
    require(mbedtls_mpi_read_binary(&curve.d, key.secret.data(), key.secret.size()));
    uint8_t signature[MBEDTLS_ECDSA_MAX_LEN];
    size_t length;
    require(mbedtls_ecdsa_write_signature(&curve, MBEDTLS_MD_SHA256, digest, sizeof digest,
                                          signature, &length, chance, nullptr));
    return {signature, signature + length};
}
