// A site in a scenario test. For as long as the object lives, the site is on the air of every
// sim_Fleet() and sim_TwoRadios(), anew from the run's beginning to the end of its last radio:
//
//     SimSite repeater("repeater");
//     sim_Fleet(...);    // a radio's part may call repeater.type("level -110")
//     EXPECT_TRUE(repeater.hasPrinted("< Voice_LC_Header 2001 to group 101"));
//
// A typed line that is wrong fails the test, as does a request that the site finds `late`.
#pragma once
#include <cstdint>
#include <string>

struct SimSiteDesk;

struct SimSite {
    explicit SimSite(const char* kind, unsigned number = 1);
    ~SimSite();
    SimSite(const SimSite&) = delete;

    // In a radio's part: the site has it within 20 ms. Before a run: from its beginning.
    void type(const std::string& line) const;

    // Of all runs so far. A radio's part sees what is older than 5 ms.
    std::string printed() const;
    bool hasPrinted(const std::string& text) const;
    size_t timesPrinted(const std::string& text) const;
    void skipPrinted();  // the part that calls this sees only what comes later

    template <typename Visit>
    void visitPrinted(Visit visit) const;

    SimSiteDesk* desk;
    uint32_t skipped = 0;  // lines
};
