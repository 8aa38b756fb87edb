// A technician and a user take turns at one radio: he inserts, moves and removes channels, zones
// and groups on the pages, the user chooses and changes what he may. Whatever the radio remembers
// is still called as before, or is what a new radio has.
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <sstream>

#include "cp/scan/scanList.h"
#include "pers/channel/userChannel.h"
#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/scanMessages.h"
#include "personality/pagePlaces.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "settings/directory.h"
#include "settings/scanning.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/zones.h"
#include "sim/board/stateFiles.h"
#include "sim/testing/fleetMemory.h"
#include "sim/testing/newSettings.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/soak.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramEdit.h"
#include "storage/config/paramLinks.h"
#include "storage/config/persStore.h"

namespace {

using Chance = std::mt19937;

// --- The pages

struct Block {  // a table of a page: its first line, and a row for each record
    std::string head;
    std::vector<std::string> rows;
};

std::string firstWord(const std::string& line) {
    return line[0] == '"' ? line.substr(0, line.find('"', 1) + 1) : line.substr(0, line.find(' '));
}

// Channels are numbered anew in their zones, in the order in which they stand.
void number(Block& block) {
    std::map<std::string, unsigned> last;
    for (std::string& row : block.rows) {
        const std::string name = firstWord(row);
        std::istringstream rest(row.substr(name.size()));
        std::string zone, old, more;
        rest >> zone >> old;
        std::getline(rest, more);
        row = name + " " + zone + " " + std::to_string(++last[zone]) + more;
    }
}

void edit(Block& block, Chance& chance, unsigned round) {
    const bool isChannels = block.head.starts_with("channel:");
    const bool isOrdered =
        block.head.starts_with("trunkGroup:") || block.head.starts_with("trunkZone:");
    if (chance() % 2 && !isOrdered) std::ranges::shuffle(block.rows, chance);
    if (chance() % 2) {
        const size_t at = chance() % block.rows.size();
        const std::string model = block.rows[at];
        const std::string rest = model.substr(firstWord(model).size());
        block.rows.insert(block.rows.begin() + static_cast<long>(at),
                          "New" + std::to_string(round * 100 + chance() % 100) + rest);
    }
    if (chance() % 2 && block.rows.size() > 1)
        block.rows.erase(block.rows.begin() + static_cast<long>(chance() % block.rows.size()));
    if (isChannels) number(block);
}

bool mayEdit(const std::string& line) {
    for (const char* table :
         {"channel:", "trunkGroup:", "trunkZone:", "status:", "group:", "contact:"}) {
        if (line.starts_with(table)) return true;
    }
    return false;
}

std::string zoneOf(const std::string& row) {
    std::istringstream rest(row.substr(firstWord(row).size()));
    std::string zone;
    rest >> zone;
    return zone;
}

// Channels and scan lists stand in the order of their zones.
void moveZones(std::vector<Block>& blocks, Block& zones, Chance& chance) {
    std::ranges::shuffle(zones.rows, chance);
    const auto placeOf = [&](const std::string& row) {
        return std::ranges::find(zones.rows, zoneOf(row), firstWord) - zones.rows.begin();
    };
    std::vector<Block*> places;
    for (Block& block : blocks) {
        if (block.head.starts_with("channel:")) places.push_back(&block);
        if (block.head.starts_with("scanList:")) std::ranges::sort(block.rows, {}, placeOf);
    }
    std::vector<Block> sorted;
    for (const std::string& row : zones.rows) {
        for (const Block* block : places) {
            if (zoneOf(block->rows[0]) == firstWord(row)) sorted.push_back(*block);
        }
    }
    for (size_t i = 0; i < sorted.size(); i++) *places[i] = sorted[i];
}

void editPage(const std::filesystem::path& path, Chance& chance, unsigned round) {
    std::ifstream in(path);
    std::vector<Block> blocks(1);
    for (std::string line; std::getline(in, line);) {
        if (line.empty()) {
            blocks.emplace_back();
        } else if (blocks.back().head.empty() && line[0] != '#') {
            blocks.back().head += line;
        } else if (line[0] != '#') {
            blocks.back().rows.push_back(line);
        }
    }
    in.close();
    for (Block& block : blocks) {
        const bool isZones = block.head.starts_with("listItem:") && block.head.ends_with(" ring");
        if (isZones && chance() % 2) moveZones(blocks, block, chance);
        if (mayEdit(block.head) && chance() % 2) edit(block, chance, round);
    }
    std::ofstream out(path);
    for (const Block& block : blocks) {
        if (block.head.empty()) continue;
        out << block.head << "\n";
        for (const std::string& row : block.rows) out << row << "\n";
        out << "\n";
    }
}

struct Pages {
    std::filesystem::path directory =
        std::filesystem::temp_directory_path() / ("pages" + std::to_string(getpid()));
    Personality now;

    Pages() {
        std::filesystem::remove_all(directory);
        std::filesystem::copy(DEFAULT_PAGES, directory);
        now = pages_Default();
    }
    ~Pages() { std::filesystem::remove_all(directory); }

    // Pages that the tool refuses are tried otherwise.
    Personality change(Chance& chance, unsigned round) {
        const std::filesystem::path draft = directory.string() + "draft";
        for (int tries = 0; tries < 200; tries++) {
            std::filesystem::remove_all(draft);
            std::filesystem::copy(directory, draft);
            for (const char* page : {"channels", "trunking"}) {
                editPage(draft / page, chance, round);
            }
            Complaints complaints;
            Personality after = pages_Read(SCHEMA_PAGE, draft, complaints);
            personality_Check(after, complaints);
            if (!complaints.empty()) continue;
            std::filesystem::remove_all(directory);
            std::filesystem::rename(draft, directory);
            return after;
        }
        std::filesystem::remove_all(draft);
        return now;
    }
};

// --- What the radio remembers, by its names

std::string nameOf(ParamField link, uint32_t record) {
    char name[100] = "";
    if (record < paramDb_RecordCount(link))
        paramDb_ReadText(
            listItem_name,
            static_cast<uint16_t>(paramDb_ReadField(link, static_cast<uint16_t>(record))), name);
    return name;
}
std::string channelName(uint32_t entry) {
    return nameOf(channelEntry_zone, entry) + "/" + nameOf(channelEntry_name, entry);
}

std::string membersOf(uint16_t list) {
    std::string text;
    const uint16_t first = paramDb_ReadField(scanList_firstMember, list);
    uint16_t member = first;
    for (unsigned i = 0; i < 50; i++) {
        text += channelName(paramDb_ReadField(scanMember_entry, member)) + " ";
        member = paramDb_ReadField(scanMember_next, member);
        if (member == first) return text;
    }
    return text + "and no end";
}

// The same as the pages have it.
std::string membersOf(const Personality& pages, uint32_t list) {
    const auto read = [&](ParamField field, uint32_t record) {
        return pages.records.at(field | 0xFF)[record].fields[field & 0xFF];
    };
    const auto nameOf = [&](ParamField link, uint32_t record) {
        return personality_Text(read(listItem_name, read(link, record)[0]));
    };
    std::string text;
    const uint32_t first = read(scanList_firstMember, list)[0];
    uint32_t member = first;
    do {
        const uint32_t entry = read(scanMember_entry, member)[0];
        text += nameOf(channelEntry_zone, entry) + "/" + nameOf(channelEntry_name, entry) + " ";
        member = read(scanMember_next, member)[0];
    } while (member != first);
    return text;
}

// The first table whose values aren't those of the pages, apart from what belongs to the user.
std::string differsFrom(const Personality& pages) {
    for (const SchemaTable& table : pages.schema->tables) {
        const std::string& name = table.name;
        if (name.starts_with("user") || name.starts_with("scan")) continue;
        const std::vector<PersonalityRecord>& records = pages.of(table);
        if (paramDb_RecordCount(ParamField{table.id()}) != records.size()) return name;
        for (uint16_t record = 0; record < records.size(); record++) {
            for (size_t field = 0; field < table.fields.size(); field++) {
                const auto id = ParamField{table.id(field)};
                if (!paramDb_HasRecordField(nullptr, id, record)) continue;
                uint32_t found[256];
                const auto isSame = [bits = table.fields[field].shape.width](uint32_t a,
                                                                             uint32_t b) {
                    return ((a ^ b) & (~uint64_t{0} >> (64 - bits))) == 0;
                };
                const uint16_t count = paramDb_ReadArray(id, record, std::span<uint32_t>(found));
                if (!std::ranges::equal(records[record].fields[field], std::span(found, count),
                                        isSame)) {
                    return name + "." + table.fields[field].name + " " + std::to_string(record);
                }
            }
        }
    }
    return "";
}

constexpr size_t MOST = 10;
using Words = char[300];
struct Memory {
    Words home;
    Words channel;  // his own, also while he scans
    Words contacts[MOST];
    Words groups[MOST];
    Words lists[3];
};
void put(Words& words, const std::string& text) {
    snprintf(words, sizeof words, "%s", text.c_str());
}

uint16_t placeOfContact(uint16_t contact) {
    const uint32_t zone = paramDb_ReadField(userAddress_zone, contact),
                   number = paramDb_ReadField(userAddress_number, contact);
    return paramDb_FindFirst({{channelEntry_zone, zone}, {channelEntry_number, number}});
}

struct StoredEntry {
    uint8_t address[8], flags, kind;
    Be16 zone, group;
    uint8_t more[6];
};
static_assert(sizeof(StoredEntry) == 20);

void remember(Memory& memory) {
    memory = {};
    put(memory.home, simPanel_Text());
    const ChannelEntry own = pers_GetUserChannel();
    put(memory.channel, nameOf(channelEntry_name, own) + " / " + nameOf(channelEntry_zone, own));
    for (uint16_t i = 0; i < MOST; i++) {
        if (paramDb_ReadField(userAddress_kind, i) == ENTRY_ADDRESS_KIND_CHANNEL)
            put(memory.contacts[i],
                placeOfContact(i) == PARAM_NO_RECORD ? "" : channelName(placeOfContact(i)));
    }
    StoredEntry entries[32];
    if (persStore_ReadItem(PERS_ITEM_SELECTION_LIST_0, entries, sizeof entries)) {
        for (size_t i = 0; i < MOST; i++) {
            if (entries[i].group == 0) continue;
            put(memory.groups[i], nameOf(trunkZone_name, entries[i].zone) + "/" +
                                      nameOf(trunkGroup_name, entries[i].group));
        }
    }
    for (uint16_t i = 0; i < 3; i++) put(memory.lists[i], membersOf(i));
}

// --- The user

void useIt(Chance& chance) {
    const auto anyChannel = [&] {
        return ChannelEntry{
            static_cast<uint16_t>(1 + chance() % (paramDb_RecordCount(table_channelEntry) - 1u))};
    };
    for (unsigned uses = chance() % 5; uses > 0; uses--) {
        switch (chance() % 6) {
            case 0:
            case 1:
                pers_PostFor(REQUESTER_UI, ChannelRequest{.entry = anyChannel()});
                break;
            case 2:
                convScanList_PostEdit({static_cast<uint16_t>(chance() % 3), anyChannel(),
                                       SCAN_EDIT_TOGGLE, [](uint32_t) {}});
                break;
            case 3: {
                ParamDbEditSession* session;
                const auto contact = static_cast<uint16_t>(chance() % MOST);
                const uint16_t channel = anyChannel();
                ASSERT_TRUE(paramDb_BeginEdit(1, &session, true));
                const std::pair<ParamField, uint32_t> values[] = {
                    {userAddress_kind, ENTRY_ADDRESS_KIND_CHANNEL},
                    {userAddress_zone, paramDb_ReadField(channelEntry_zone, channel)},
                    {userAddress_number, paramDb_ReadField(channelEntry_number, channel)}};
                for (const auto& [field, value] : values) {
                    paramDb_WriteField(session, field, contact, 0, value);
                    ASSERT_EQ(paramDb_WaitEdit(session), 0u);
                }
                ASSERT_EQ(paramDb_CommitEdit(&session), 0u);
                break;
            }
            case 4: {
                StoredEntry entries[32]{};
                for (size_t i = 0; i < MOST; i++) {
                    entries[i].zone = static_cast<uint16_t>(
                        2 + chance() % (paramDb_RecordCount(table_trunkZone) - 2u));
                    entries[i].group = static_cast<uint16_t>(
                        1 + chance() % (paramDb_RecordCount(table_trunkGroup) - 1u));
                }
                persStore_SaveItem(PERS_ITEM_SELECTION_LIST_0, entries, sizeof entries);
                break;
            }
            case 5:
                simPanel_Press(chance() % 2 ? "up" : "down");
                break;
        }
        sim_RunFor(chance() % 3000);
    }
    if (chance() % 3 == 0) {  // as he leaves for a trunked system
        const Be16 kind = OPERATES_TRUNKED;
        const auto system = static_cast<uint8_t>(chance() % paramDb_RecordCount(table_system));
        persStore_SaveItem(PERS_ITEM_OPERATING_KIND, &kind, sizeof kind);
        persStore_SaveItem(PERS_ITEM_SELECTED_SYSTEM, &system, sizeof system);
    }
    sim_RunFor(5000);
}

}  // namespace

TEST(NewSettingsChance, WhatTheRadioRemembersIsStillCalledAsBefore) {
    constexpr unsigned ROUNDS = 4;
    const FleetMemory<Memory> shared(2);
    Memory* memories = shared.records;
    sim_PlaySeeds(2, [&](uint32_t seed) {
        Chance chance(seed);
        Pages pages;
        for (const StateFile chip : {STATE_NOR, STATE_RAM}) stateFiles_Clear(chip);
        sim_MakeRadio(pages.now);
        for (unsigned round = 0; round < ROUNDS; round++) {
            Memory& before = memories[0];
            Memory& after = memories[1];
            const uint32_t use = chance();
            ASSERT_EQ(sim_Boot(~0u,
                               [&] {
                                   sim_StartRadio();
                                   sim_RunFor(3000);
                                   sim_NewErrors();
                                   Chance its(use);
                                   useIt(its);
                               }),
                      SIM_FINISHED);
            ASSERT_EQ(sim_Boot(~0u,
                               [&] {
                                   sim_StartRadio();
                                   sim_RunFor(3000);
                                   remember(before);
                                   EXPECT_EQ(sim_NewErrors(), "");
                               }),
                      SIM_FINISHED);
            const Personality next = pages.change(chance, round);
            ASSERT_EQ(sim_Boot(~0u, [&] { sim_Program(pages.now, next); }), SIM_FINISHED);
            pages.now = next;
            ASSERT_EQ(sim_Boot(~0u,
                               [&] {
                                   sim_StartRadio();
                                   sim_RunFor(3000);
                                   remember(after);
                                   EXPECT_EQ(differsFrom(next), "");
                                   EXPECT_EQ(sim_NewErrors(), "");
                               }),
                      SIM_FINISHED);
            // A new record is a copy, so where one of the two has gone, the other may be it.
            const auto isSame = [](const char* was, const char* is) {
                return strcmp(was, is) == 0 || strstr(was, "New") || strstr(is, "New");
            };
            const std::string home = after.home;  // of a new radio, in one system or another
            EXPECT_TRUE(isSame(before.home, after.home) || home.starts_with(before.channel) ||
                        home.starts_with("Simplex / Local") || home.starts_with("Unit 200"))
                << before.home << " -> " << after.home;
            for (size_t i = 0; i < MOST; i++) {
                EXPECT_TRUE(isSame(before.contacts[i], after.contacts[i]) ||
                            after.contacts[i][0] == 0)
                    << before.contacts[i] << " -> " << after.contacts[i];
                EXPECT_TRUE(isSame(before.groups[i], after.groups[i]) || after.groups[i][0] == 0)
                    << before.groups[i] << " -> " << after.groups[i];
            }
            for (size_t i = 0; i < 3; i++) {
                EXPECT_TRUE(strcmp(before.lists[i], after.lists[i]) == 0 ||
                            after.lists[i] == membersOf(next, i))
                    << before.lists[i] << " -> " << after.lists[i];
            }
        }
    });
}
