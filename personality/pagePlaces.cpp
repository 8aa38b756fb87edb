#include "personality/pagePlaces.h"

const char SCHEMA_PAGE[] = PERSONALITY_DIRECTORY "/schema";
const char DEFAULT_PAGES[] = PERSONALITY_DIRECTORY "/default";
