// What the registry of bearers tells call control, through PERS.
#pragma once
#include "pers/interface/persMessage.h"

constexpr uint32_t BEARER_OWN = 0;  // the radio's trunked network; 1 to 3 are applications
constexpr uint32_t BEARER_PLACES = 4;
constexpr uint32_t BEARER_NONE = 4;
constexpr uint32_t BEARER_ANY = 6;  // the radio chooses
constexpr size_t BEARER_NAME_SIZE = 51;

constexpr bool bearer_IsOutside(uint32_t bearer) {
    return bearer != BEARER_OWN && bearer < BEARER_PLACES;
}

struct BearerRegistration : PersMessage {
    static constexpr uint16_t ID = 0x1439;
    uint32_t bearer;
    char name[BEARER_NAME_SIZE];
    bool registered;
};
static_assert(sizeof(BearerRegistration) == 68);
