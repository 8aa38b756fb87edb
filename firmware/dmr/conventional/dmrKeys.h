// The keys of DMR privacy and authentication (dmrConv_). They come with the settings, leave those
// before they are installed, and stay in the radio's store, from where nothing prints them.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

struct ParamDbEditSession;

// --- In the task of the programming port

// Takes new keys out of a database that is about to be installed, and notes them as a part of that
// change (jointChange.h). False: it must not be installed.
[[nodiscard]] bool dmrConv_ImportKeys(ParamDbEditSession* edit);
// The settings say which keys the radio holds.
void dmrConv_ReconcileKeyStatus();

// --- In the CP task

constexpr size_t DMR_LONGEST_KEY = 32;
struct DmrKeyName {
    uint16_t keyId;
    uint32_t algorithm;
    bool operator==(const DmrKeyName&) const = default;
};

void dmrConv_SelectKey(uint8_t place);  // the channel's
DmrKeyName dmrConv_CurrentKey();
bool dmrConv_CurrentKeyPresent();
bool dmrConv_KeyMatches(DmrKeyName name);
void dmrConv_CopyKey(DmrKeyName name, std::span<uint8_t, DMR_LONGEST_KEY> out);  // else zeros

enum DmrKeyErasure : uint8_t { DMR_ERASE_CURRENT, DMR_ERASE_ALL, DMR_ERASE_ON_KILL };
bool dmrConv_KeyTableCommand(DmrKeyErasure erasure);  // false: there are no settings

constexpr size_t DMR_AUTH_KEY_SIZE = 16;
[[nodiscard]] bool dmrConv_GetAuthKey(std::span<uint8_t, DMR_AUTH_KEY_SIZE> out, uint8_t system);
