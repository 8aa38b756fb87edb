// Sends a text (textMsg_), as a short message or as a datagram of DMR. In the task PERS.
#pragma once
#include <cstdint>

enum AddressUse : uint32_t { ADDRESS_OF_TEXT = 2, ADDRESS_OF_CALL = 8 };
// What goes to the address that a channel's profile names may leave on another channel. The address
// is the number, or without one the first eight characters of the text (null: none).
uint16_t textMsg_ResolveChannel(AddressUse use, uint32_t number, const char* text,
                                uint16_t channel);
