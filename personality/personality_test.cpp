#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "personality/image.h"
#include "personality/pages.h"
#include "storage/config/paramFields.h"

namespace {

using Elements = std::vector<uint32_t>;

std::string contentOf(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// The default radio with one text on one of its pages replaced by another.
struct EditedPages {
    std::string directory = "/tmp/pagesXXXXXX";
    Complaints complaints;
    Personality personality;

    EditedPages(const std::string& page, const std::string& from, const std::string& to) {
        if (!mkdtemp(directory.data())) return;
        std::filesystem::copy(PERSONALITY_DIRECTORY "/default", directory);
        std::string text = contentOf(directory + "/" + page);
        const size_t at = text.find(from);
        EXPECT_NE(at, std::string::npos) << from;
        if (at != std::string::npos) text.replace(at, from.size(), to);
        std::ofstream(directory + "/" + page) << text;
        personality = pages_Read(PERSONALITY_DIRECTORY "/schema", directory, complaints);
    }
    ~EditedPages() { std::filesystem::remove_all(directory); }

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
    for (const SchemaTable& table : radio.schema.tables) {
        ASSERT_EQ(radio.of(table).size(), copy.of(table).size()) << table.name;
        for (size_t r = 0; r < radio.of(table).size(); r++) {
            EXPECT_EQ(radio.of(table)[r].fields, copy.of(table)[r].fields) << table.name << r;
        }
    }
}

TEST(Personality, OneLineAddsAChannel) {
    const EditedPages edited("channels", "\nSelective  ",
                             "\nWorks  Local  5  448.0125M  -  Analog  receiveTone=D023 power=2"
                             "\nSelective2  Local  6  441.5M  -  Selective\n#");
    EXPECT_EQ(edited.complaints, Complaints{});
    EXPECT_EQ(edited.at(channel_receiveHz, 5), Elements{448'012'500});
    EXPECT_EQ(edited.at(channel_transmitHz, 5), Elements{448'012'500});
    EXPECT_EQ(edited.at(channel_receiveToneKind, 5), Elements{CHANNEL_RECEIVE_TONE_KIND_DCS_CODE});
    EXPECT_EQ(edited.at(channelEntry_number, 5), Elements{5});

    // The zone's ring: its channels, then its scan list.
    std::string names;
    const uint32_t first = edited.at(listItem_value, edited.at(channelEntry_zone, 5)[0])[0];
    uint32_t item = first;
    do {
        const Elements& name = edited.at(listItem_name, item);
        names += std::string(name.begin(), name.end()) + " ";
        const uint32_t next = edited.at(listItem_next, item)[0];
        EXPECT_EQ(edited.at(listItem_previous, next), Elements{item});
        item = next;
    } while (item != first);
    EXPECT_EQ(names, "Simplex Repeater CTCSS DCS Works Selective2 Scan ");
}

TEST(Personality, MistakesAreNamedWithTheWayOut) {
    const struct {
        const char* page;
        const char* from;
        const char* to;
        const char* complaint;
    } cases[] = {
        {"channels", "talkAround=", "talkaround=",
         "channels:11: channel has no field talkaround; did you mean talkAround?"},
        {"channels", "Simplex,Repeater,", "Simplex,Repeter,",
         "channels:29: no channelEntry is called Repeter; did you mean Repeater?"},
        {"channels", "bandwidth=wide", "bandwidth=wid",
         "channels:13: bandwidth is one of narrow, middle, wide, not wid; did you mean wide?"},
        {"channels", "talkAround=1", "power=70000",
         "channels:11: power has 16 bits, too few for 70000"},
        {"channels", "Local    2 ", "Local    4 ",
         "channels:12: CTCSS must stand further up: the radio searches channelEntry by zone, "
         "number"},
        {"channels", "\"Region C\"      R", "\"Region A\"      R",
         "channels:30: Region A can mean Region/Region A or Region/Region A: write which"},
        {"channels", "\npowerUp", "\npowerup",
         "channels:36: no table powerup; did you mean powerUp?"},
        {"radio", "\"Fleet radio\"", "\"The radio of the whole fleet, number one\"",
         "radio:5: radioName takes up to 31 letters, \"The radio of the whole fleet, number one\" "
         "has 40"},
        {"radio", "\"Fleet radio\"", "\"Fleet radio", "radio:5: a quote is missing"},
    };
    for (const auto& c : cases) {
        const EditedPages edited(c.page, c.from, c.to);
        EXPECT_EQ(edited.complaints.empty() ? "" : edited.complaints[0], c.complaint);
    }
}
