// The factory: what the flash chips of a new radio hold before its first start.
#pragma once
#include <array>
#include <cstdint>
#include <vector>

using DatabaseImages = std::array<std::vector<uint8_t>, 4>;  // an empty one is left out

struct Personality;
// Ends the program, with a line that says why, where the settings don't fit.
DatabaseImages factory_MakeDatabases(const Personality& radio);

bool factory_IsNewChip();  // no factory has ever finished it
// False: the radio's storage failed.
[[nodiscard]] bool factory_Fill(uint32_t serial, const DatabaseImages& databases);

// Only the programs and the name, for chips that have their databases.
void factory_Finish(uint32_t serial);

enum FactoryDatabases {
    FACTORY_DATABASES_FIT,  // the radio can start normally
    FACTORY_DATABASES_MISSING,
    FACTORY_DATABASES_OF_OTHER_VERSION,  // than the radio's software
};
FactoryDatabases factory_FindDatabases();

// The radio's own part in it: its storage takes the databases. In the radio's kernel, where no task
// has started yet.
void factory_Store(const DatabaseImages& databases);
