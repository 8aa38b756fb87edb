// Settings that many modules read, each with its own rule.
#pragma once
#include <cstddef>
#include <cstdint>

bool dbGet_Find6a04(uint8_t system);  // is there a trunked system of this number?
uint8_t dbGet_CurrentSelection();
void dbGet_SetCurrentSelection(uint8_t system);

// The next channel is entered as a conventional one, whatever it is: for tests.
bool dbGet_FlagA();
void dbGet_SetFlagA(bool on);

// The radio is muted by its user: nothing is sent but emergency calls.
bool dbGet_FlagB();
void dbGet_SetFlagB(bool on);

void dbGet_Field0700Text(uint16_t entry, char* text, size_t size, uint32_t* number);
void dbGet_Field1021Text(uint16_t list, char* text, size_t size, uint32_t* number);
bool dbGet_Field1201(uint16_t list, uint16_t entry);        // is the entry on the list?
bool dbGet_Map05To15(uint16_t channel, uint16_t* profile);  // false: there is no such channel
uint8_t dbGet_Field6a05();  // the type of the trunked system in use; 3: there is none
