// A personality as one run of bytes, for other processes of the same program.
#pragma once
#include "personality/personality.h"

std::string packed_Write(const Personality& personality);
// Without a schema it takes that of the bytes.
Personality packed_Read(const char* bytes, std::shared_ptr<const Schema> schema);
