// Where this source tree has the schema, and the pages of a new radio. Their paths are compiled
// into one file alone, so the compiler's cache serves every checkout with all others.
#pragma once

extern const char SCHEMA_PAGE[];
extern const char DEFAULT_PAGES[];  // a directory
