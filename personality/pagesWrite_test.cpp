#include "personality/pagesWrite.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

#include "personality/pagePlaces.h"

namespace {

// A page in a directory of its own.
struct Pages {
    std::string directory;

    explicit Pages(const std::string& text) {
        char name[] = "/tmp/pagesXXXXXX";
        if (mkdtemp(name)) directory = name;
        std::ofstream(directory + "/page") << text;
    }
    ~Pages() { std::filesystem::remove_all(directory); }

    Personality read(unsigned radio = 1) const {
        Complaints complaints;
        Personality personality = pages_Read(SCHEMA_PAGE, directory, complaints, radio);
        EXPECT_EQ(complaints, Complaints{});
        return personality;
    }
    std::string write(const Personality& personality, unsigned radio = 1) const {
        Complaints complaints;
        pages_Write(SCHEMA_PAGE, directory, personality, complaints, radio);
        EXPECT_EQ(complaints, Complaints{});
        std::ifstream file(directory + "/page");
        return {std::istreambuf_iterator<char>(file), {}};
    }
};

std::string changed(std::string text, const std::string& from, const std::string& to) {
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size()) {
        text.replace(at, from.size(), to);
    }
    return text;
}

// Columns may have moved.
std::string squeezed(std::string text) {
    const auto end =
        std::unique(text.begin(), text.end(), [](char a, char b) { return a == ' ' && b == ' '; });
    text.erase(end, text.end());
    return text;
}

void expectEqual(const Personality& a, const Personality& b) {
    for (const SchemaTable& table : a.schema->tables) {
        ASSERT_EQ(a.of(table).size(), b.of(table).size()) << table.name;
        for (size_t r = 0; r < a.of(table).size(); r++) {
            ASSERT_EQ(a.of(table)[r].fields, b.of(table)[r].fields) << table.name << " " << r;
        }
    }
}

constexpr char page[] = R"(# The channels of the yard.
listItem:  kind  ring
Local      zone  zones
Region     zone  zones

channel:   zone    number  receiveHz  profile  transmitHz   # all of them
Simplex    Local   1       440.1M     Analog   -            # everybody
Repeater   Local   2       440.2M     Analog   430.2M
"Fire 1"   Region  1       441M       Analog   -            power=2

scanList:  zone    number  members            regionSize
Scan       Local   9       Simplex,Repeater   5

powerUp
   channel  Simplex   # where the day begins

profile  Analog
   timeoutSeconds  30

band
   lowestHz   400M
   highestHz  470M

ports
   ownIdentity  {00002000+n}

toneString  Any
   codes  "123"

radio
   language  "ru"
)";

}  // namespace

TEST(PagesWrite, AChangeIsMadeWhereItBelongs) {
    const struct {
        const char* from;
        const char* to;
    } rows[] = {
        {"", ""},
        {"Simplex", "Direct"},
        {"Simplex", "\"Yard 1\""},
        {"Simplex", "Двор"},
        {"Simplex", "\"The \"\"yard\"\"\""},
        {"430.2M", "432.0125M"},
        {"441M       Analog   - ", "441M       Analog   439M"},
        {"power=2", "power=3"},
        {"30\n", "60\n"},
        {"\"Fire 1\"   Region  1", "\"Fire 1\"   Local   5"},
        {"Simplex,Repeater   5", "Repeater,Simplex   5"},
        {"Simplex,Repeater   5", "Simplex            5"},
        {"Analog   430.2M\n",
         "Analog   430.2M\nWorks      Local   3       448M       Analog   -\n"},
        {"\"Fire 1\"   Region  1       441M       Analog   -            power=2\n", ""},
        {"Local", "Yard "},
        {"\"123\"", "\"1-GVQX\""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.to);
        const std::string wanted = *row.from ? changed(page, row.from, row.to) : page;
        const Personality personality = Pages(wanted).read();
        const Pages pages(page);
        EXPECT_EQ(squeezed(pages.write(personality)), squeezed(wanted));
        expectEqual(pages.read(), personality);
    }
}

// In the radio, its neighbours stay where they were.
TEST(PagesWrite, AChannelThatItsUserHasTakenOutOfAListIsGoneFromItsLine) {
    const std::string three =
        changed(page, "Simplex,Repeater   5", "Simplex,Repeater,\"Fire 1\"  5");
    const Pages pages(three);
    Personality personality = pages.read();
    const auto set = [&](const char* name, const char* field, size_t record, uint32_t value) {
        const SchemaTable& table = *personality.schema->find(name);
        personality.of(table)[record].fields[*table.find(field)][0] = value;
    };
    for (const char* field : {"entry", "next", "previous"}) set("scanMember", field, 1, 0);
    set("scanMember", "previous", 2, 3);
    set("scanMember", "next", 3, 2);
    set("scanList", "firstMember", 0, 2);
    EXPECT_EQ(squeezed(pages.write(personality)),
              squeezed(changed(three, "Simplex,Repeater,", "Repeater,")));
}

// Whoever makes more radios like the one that was read gives each of them numbers of its own.
TEST(PagesWrite, WhatOneRadioHoldsServesItsWholeFleet) {
    constexpr unsigned READ = 7, OTHER = 9;
    const Pages pages(""), fleet(
                               "dmrProfile:  ownUnit\nTaxis  {2100+n}\n\n"
                               "selectiveCall  Taxis\n   ownAddress  {54320+n}\n");
    for (const auto& file : std::filesystem::directory_iterator(DEFAULT_PAGES)) {
        std::ostringstream text;
        text << std::ifstream(file.path()).rdbuf();
        const std::string name = "/" + file.path().filename().string();
        std::ofstream(pages.directory + name) << text.str();
        std::ofstream(fleet.directory + name)
            << changed(changed(text.str(), "000+n}", "100+n}"), "{12344+n}", "{54320+n}");
    }
    pages.write(fleet.read(READ), READ);
    expectEqual(pages.read(OTHER), fleet.read(OTHER));
}

// Whatever a radio may hold, a download of what was read from it changes nothing.
TEST(PagesWrite, AnythingCanBeSaid) {
    for (unsigned seed = 1; seed <= 8; seed++) {
        SCOPED_TRACE(seed);
        std::minstd_rand random(seed);
        const Pages pages(page);
        Personality personality = pages.read();
        for (unsigned changes = 1 + random() % 4; changes > 0; changes--) {
            const SchemaTable& table =
                personality.schema->tables[random() % personality.schema->tables.size()];
            std::vector<PersonalityRecord>& records = personality.of(table);
            const size_t f = random() % table.fields.size();
            const SchemaField& field = table.fields[f];
            const bool isChecked = !table.keys.empty() || !field.links.empty() || table.isHeader;
            if (field.name.empty() || records.empty() || isChecked) continue;
            Elements& value = records[random() % records.size()].fields[f];
            if (!value.empty()) value[random() % value.size()] = random() % 2;
        }
        const SchemaTable& list = *personality.schema->find("listItem");
        std::vector<PersonalityRecord>& items = personality.of(list);
        if (seed % 2) std::swap(items[3].fields, items[4].fields);
        const std::string text = pages.write(personality);
        EXPECT_NE(text.find("# The channels of the yard.\n"), std::string::npos);
        expectEqual(pages.read(), personality);
    }
}
