// The keys that open the programming port: up to four, in RAM only.
#pragma once
#include <cstddef>
#include <cstdint>

enum CredentialKind : uint8_t {
    CREDENTIAL_KEY = 1,  // both of these lock the port
    CREDENTIAL_LOCK = 2,
};
constexpr size_t CREDENTIAL_LONGEST = 72;
constexpr size_t CREDENTIAL_KEY_SIZE = 16;

void cred_Init();
// In place of the one with the same id. False: there are four others.
[[nodiscard]] bool cred_Store(CredentialKind kind, uint32_t id, const void* data, size_t length);
bool cred_AnyAuthKind();
bool cred_FirstKey16(uint32_t* id);  // false: no key has that length
size_t cred_Read(uint32_t id, void* data);
