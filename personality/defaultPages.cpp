#include <cstdio>
#include <cstdlib>

#include "personality/pages.h"

Personality pages_Default(unsigned radio) {
    Complaints complaints;
    Personality personality = pages_Read(PERSONALITY_DIRECTORY "/schema",
                                         PERSONALITY_DIRECTORY "/default", complaints, radio);
    if (complaints.empty()) return personality;
    fprintf(stderr, "%s\n", complaints[0].c_str());
    abort();
}
