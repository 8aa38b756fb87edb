// The pages that somebody who programs radios reads and edits: one line a record, links by name.
#pragma once
#include "personality/personality.h"

// Where the pages say it, for those who change them.
struct PageWord {
    size_t page;
    TextSpan span;
};
struct PageBlock {
    size_t page;
    uint32_t table;  // its id
    bool isRows;     // a line for each record, else a column
    std::vector<TextLine> lines;
    std::vector<std::optional<size_t>> records;  // of the lines or columns behind the first
};
struct PageField {
    uint32_t field;  // its id
    size_t record;
    auto operator<=>(const PageField&) const = default;
};
struct PagesSource {
    std::vector<std::string> paths;
    std::vector<PageBlock> blocks;
    std::map<PageField, PageWord> values;
    std::map<PageField, PageWord> members;  // lists of them, in the place of the field
};

// Reads `schema` and every page of the given directory. With a complaint the result is no use.
//
//   channel:    zone   number  receiveHz      a table: its name, then the columns
//   Simplex     Local  1       440.1M         a record, named by its first word
//   Repeater    Local  2       440.2M  power=2  fields without a column follow with their names
//   528         -      -       -              a number in place of a name: that very record
//
//   profile     Analog     Selective          or turned round: a column for each record,
//      signalling  -       Calls              `-` is the value of a new one
//
//   powerUp                                   a table of one record
//      channel  Simplex
//
// An empty line ends the table. A name that two records share is written with its ring: Local/Scan.
// The pages serve a whole fleet: in radio 3, {2000+n} is 2003.
Personality pages_Read(const std::string& schema, const std::string& directory,
                       Complaints& complaints, unsigned radio = 1, PagesSource* source = nullptr);

// The radio as it leaves the factory: the pages of this source tree. A test changes what it needs:
//   Personality radio = pages_Default();
//   radio.set(channel_power, 1, 0, 5);
Personality pages_Default(unsigned radio = 1);
