// A preset: a channel, then a text or a call on it.
#pragma once
#include <cstdint>

void presetSeq_Reset();
