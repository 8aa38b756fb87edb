#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "personality/image.h"
#include "personality/pagePlaces.h"
#include "personality/pages.h"
#include "settings/channels.h"
#include "settings/unit.h"
#include "settings/zones.h"

namespace {

constexpr char smallPage[] = R"(
listItem:  kind  ring
Local      zone  zones
Region     zone  zones

channel:   zone    number  receiveHz  profile
Simplex    Local   1       440.1M     Analog
Repeater   Local   2       440.2M     Analog   transmitHz=430.2M
"Fire 1"   Region  1       441M       Analog

scanList:  zone    number  members
Scan       Local   9       Simplex,Repeater

profile  Analog
   timeoutSeconds  30

band
   lowestHz   400M
   highestHz  470M
)";

// A radio with the page above, one text on it replaced by another.
struct SmallRadio {
    Complaints complaints;
    Personality personality;

    SmallRadio(const std::string& from, const std::string& to) {
        char directory[] = "/tmp/pagesXXXXXX";
        if (!mkdtemp(directory)) return;
        std::string text = smallPage;
        text.replace(text.find(from), from.size(), to);
        std::ofstream(std::string(directory) + "/page") << text;
        personality = pages_Read(SCHEMA_PAGE, directory, complaints);
        std::filesystem::remove_all(directory);
    }

    const Elements& at(ParamField field, size_t record) const {
        return personality.records.at(field | 0xFF)[record].fields[field & 0xFF];
    }
};

}  // namespace

TEST(Personality, ImageIsWhatRadiosRead) {
    Personality radio = pages_Default();
    const uint32_t values[] = {0x12345678, 0xA1, 0xA2, 0xA3, 0xA4};
    for (uint32_t i = 0; i < std::size(values); i++) radio.set(unit_serial + i, 0, 0, values[i]);

    const char expected[] =
        "5710000400040000ffffffffffffffffffffffffffffffff000f000000230000"
        "01050200000a0400040156781234a2a1a4a3ffff006000000048002000480028"
        "00480030004800380103030000120b80010103010000ffffffff010003020504"
        "070609080b0a0d0c0f0effff005000004108001004080038";
    Complaints complaints;
    std::string image;
    for (const uint8_t byte : image_Pack(radio, 3, complaints)) {
        char digits[3];
        snprintf(digits, sizeof digits, "%02x", byte);
        image += digits;
    }
    EXPECT_EQ(image, expected + std::string(2 * 512 - strlen(expected), 'f'));
}

TEST(Personality, ImagesGiveBackWhatThePagesSay) {
    const Personality radio = pages_Default(2);
    Personality copy = pages_Default();
    for (uint8_t database = 0; database < 4; database++) {
        Complaints complaints;
        std::vector<uint8_t> image = image_Pack(radio, database, complaints);
        EXPECT_EQ(complaints, Complaints{});
        EXPECT_TRUE(image_Unpack(image, database, copy));
        image[100] ^= 1;
        EXPECT_FALSE(image_Unpack(image, database, copy));
    }
    for (const SchemaTable& table : radio.schema->tables) {
        ASSERT_EQ(radio.of(table).size(), copy.of(table).size()) << table.name;
        for (size_t r = 0; r < radio.of(table).size(); r++) {
            EXPECT_EQ(radio.of(table)[r].fields, copy.of(table)[r].fields) << table.name << r;
        }
    }
}

TEST(Personality, OneLineAddsAChannel) {
    const SmallRadio radio("\"Fire 1\" ", R"(Works Local 3 448.0125M Analog receiveTone=D023
"Fire 1")");
    const SmallRadio toned("\nprofile", R"(
dcsCode:  code
D023      19

channel:  zone    number  receiveHz  receiveTone
Works     Region  2       448.0125M  D023

profile)");
    EXPECT_EQ(radio.complaints, Complaints{"page:9: no ctcssTone is called D023"});
    EXPECT_EQ(toned.complaints, Complaints{});
    EXPECT_EQ(toned.at(channel_receiveHz, 4), Elements{448'012'500});
    EXPECT_EQ(toned.at(channel_transmitHz, 4), Elements{448'012'500});
    EXPECT_EQ(toned.at(channel_receiveToneKind, 4), Elements{CHANNEL_RECEIVE_TONE_KIND_DCS_CODE});
    EXPECT_EQ(toned.at(channelEntry_number, 4), Elements{2});
}

TEST(Personality, ListsWalkTheChannelsOfAZoneInARing) {
    const SmallRadio radio("", "");
    EXPECT_EQ(radio.complaints, Complaints{});
    std::string names;
    const uint32_t zone = radio.at(channelEntry_zone, 1)[0];
    const uint32_t first = radio.at(listItem_value, zone)[0];
    uint32_t item = first;
    do {
        const Elements& name = radio.at(listItem_name, item);
        names += std::string(name.begin(), name.end()) + " ";
        const uint32_t next = radio.at(listItem_next, item)[0];
        EXPECT_EQ(radio.at(listItem_previous, next), Elements{item});
        item = next;
    } while (item != first);
    EXPECT_EQ(names, "Simplex Repeater Scan ");
}

TEST(Personality, MistakesAreNamedWithTheWayOut) {
    const struct {
        const char* from;
        const char* to;
        const char* complaint;
    } cases[] = {
        {"transmitHz", "transmitHZ",
         "page:8: channel has no field transmitHZ; did you mean transmitHz?"},
        {"Simplex,Repeater", "Simplex,Repeter",
         "page:12: no channelEntry is called Repeter; did you mean Repeater?"},
        {"transmitHz=430.2M", "bandwidth=wid",
         "page:8: bandwidth is one of narrow, middle, wide, not wid; did you mean wide?"},
        {"transmitHz=430.2M", "power=70000", "page:8: power has 16 bits, too few for 70000"},
        {"transmitHz=430.2M", "power=1 power=2", "page:8: power is given twice"},
        {"Simplex    Local   1", "Simplex    Local   3",
         "page:8: Repeater must stand further up: the radio searches channelEntry by zone, number"},
        {"\nband", "\nreportDistance: speed distance\nFast 100 500\nSlow 10 100\n\nband",
         "page:19: Slow must stand further up: the radio searches reportDistance by key, speed"},
        {"\nband", "\ntrunkBand: firstChannel lastChannel\nHigh 11 20\nLow 1 10\n\nband",
         "page:19: Low must stand further up: the radio searches trunkBand by system, "
         "firstChannel"},
        {"\"Fire 1\" ", "Simplex",
         "page:12: Simplex can mean Local/Simplex or Region/Simplex: write which"},
        {"Simplex    Local", "Simplex    Locl",
         "page:7: no listItem is called Locl; did you mean Local?"},
        {"441M", "999M",
         "page:9: receiveHz 999000000 lies outside lowestHz to highestHz of the table band"},
        {"Simplex,Repeater", "Simplex regionSize=99999999",
         "page:12: there is no room for 99999999 of scanMember"},
        {"profile  Analog", "profile  60000", "page:14: there is no record 60000"},
        {"transmitHz=430.2M", "5", "page:8: 5 stands in no column"},
        {"\nprofile", "\nprofil", "page:14: no table profil; did you mean profile?"},
        {"\nband", "band", "page:16: band begins a table: leave the line above it empty"},
        {"timeoutSeconds", "mdcMutes", "page:15: mdcMutes has 1 bits, too few for 30"},
        {"\nband", "\nioLine: line function\nTalk 28 18\n\nband",
         "page:18: line 28 has no free pin: inputs are the lines 23 to 27 and 33 to 35"},
        {"\nband", "\nioLine: line direction\nHorn 23 output\n\nband",
         "page:18: line 23 has no pin for an output: those are the lines 33 to 35"},
        {"\nband", "\nioLine: line function\nTalk 23 18\nUp 23 22\n\nband",
         "page:19: line 23 is named twice, first as Talk"},
        {"\nband", "\nioLine: line function\nTalk 23 64\n\nband",
         "page:18: line 23 has no function: there is no input function 64"},
        {"\nband", "\ntrunkBand: lastChannel\n- 10\n\nband",
         "page:18: signalling 0 stands in no row of trunkBandSignalling for this system"},
        {"\nband", "\nselection: kind\n- categoryA\n\nband",
         "page:18: category 0 isn't one of 1 to 8"},
        {"\nband", "\ntrunkBandSignalling: colourCode\n- 16\n\nband",
         "page:18: colourCode 16 isn't one of 0 to 15"},
        {"\"Fire 1\"", "\"Fire 1", "page:9: a quote is missing"},
        {"\"Fire 1\"", "Пожар",
         "page:9: name has letters that the radio's language lacks: Cyrillic ones need ru or bg, "
         "Polish ones pl"},
        {"Region     zone", "\"The region that lies beyond the hills\" zone",
         "page:4: name takes up to 32 letters, \"The region that lies beyond the hills\" has 37"},
    };
    for (const auto& c : cases) {
        const SmallRadio radio(c.from, c.to);
        EXPECT_EQ(radio.complaints.empty() ? "" : radio.complaints[0], c.complaint);
    }
}

TEST(Personality, AFileOfAnotherKindAmongThePagesIsNamedOnce) {
    char directory[] = "/tmp/pagesXXXXXX";
    ASSERT_NE(mkdtemp(directory), nullptr);
    const std::string folder = directory;
    std::ofstream(folder + "/page") << "\xEF\xBB\xBF" << smallPage;  // as some editors write it
    std::ofstream(folder + "/logo.png") << "\x89PNG\r\n" + std::string(4, '\0') + "\na \n\nb \n";
    std::ofstream(folder + "/README") << "The \"Yard's pages.\n\nSend them so:\n\n    ./radio\n";
    Complaints complaints;
    pages_Read(SCHEMA_PAGE, folder, complaints);
    std::filesystem::remove_all(folder);
    const std::string says = ": this is no page of settings, and can't lie among them";
    EXPECT_EQ(complaints, (Complaints{folder + "/README" + says, folder + "/logo.png" + says}));
}
