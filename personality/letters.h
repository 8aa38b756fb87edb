// Letters of texts: UTF-8 on the pages, and a byte each in the radio, by the language of its
// display.
#pragma once
#include "personality/personality.h"

unsigned letters_CodePage(const Personality& personality);

// The characters of a text; nothing when that isn't UTF-8.
std::optional<Elements> letters_Of(const std::string& text);
std::string letters_Text(const Elements& bytes, unsigned codePage);

// Makes characters the radio's bytes. False: the code page lacks one.
[[nodiscard]] bool letters_Encode(Elements& characters, unsigned codePage);
void letters_EncodeAll(Personality& personality, Complaints& complaints);
