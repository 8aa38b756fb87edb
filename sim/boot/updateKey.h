// The key with which a radio's owner signs its updates: ECDSA on the curve P-256. The radio holds
// the public half; the private one is a file in PEM.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>

struct UpdateKey {
    std::array<uint8_t, 32> secret;
    std::array<uint8_t, 64> point;  // the public half: x, then y
};

constexpr char UPDATE_KEY_FILE[] = "/update.key";  // in the state directory

UpdateKey updateKey_Make();
// Nothing, and false: a line has said why.
std::optional<UpdateKey> updateKey_Read(const std::string& path);
[[nodiscard]] bool updateKey_Write(const std::string& path, const UpdateKey& key);

// Tests that must run the same again have their own source of random numbers for what is made and
// signed.
void updateKey_SetChance(int (*chance)(unsigned char* out, size_t length));

std::string updateKey_Sign(const UpdateKey& key, const std::string& bytes);  // with SHA-256, in DER
