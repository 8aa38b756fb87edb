// Which units want their speaker on, and who listens to what is played.
#pragma once
#include <cstdint>

void cp_InitListeners();
