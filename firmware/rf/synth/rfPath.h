// Requests to the path that a signal takes, from any task.
#pragma once
#include <cstdint>

void rf_PostSelectAllSegments();  // any task
