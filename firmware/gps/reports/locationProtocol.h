// Answers to questions for the position, and a log of positions.
#pragma once
#include <cstdint>

void locLog_Start();
