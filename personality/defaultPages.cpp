#include "personality/defaultPages.h"

#include <cstdio>
#include <cstdlib>

#include "personality/pagePlaces.h"
#include "personality/pages.h"

namespace {

constinit struct {
    std::vector<Personality> kept;  // of radio 1 and the following ones
} self{};

}  // namespace

void defaultPages_Keep(unsigned radios) {
    while (self.kept.size() < radios) {
        self.kept.push_back(pages_Default(static_cast<unsigned>(self.kept.size()) + 1));
    }
}

Personality pages_Default(unsigned radio) {
    if (radio - 1 < self.kept.size()) return self.kept[radio - 1];
    Complaints complaints;
    Personality personality = pages_Read(SCHEMA_PAGE, DEFAULT_PAGES, complaints, radio);
    if (complaints.empty()) return personality;
    fprintf(stderr, "%s\n", complaints[0].c_str());
    abort();
}
