// Where a setting stands. The headers settings/*.h name them all.
#pragma once
#include <cstdint>

// 0x00DDTTFF: database, table, field. A table's own name serves the operations on whole tables.
enum ParamField : uint32_t {};
