// Named regions of RAM that keep their content over a restart. Their owner learns at start whether
// it did. Laid out once in the start chain.
#pragma once
#include <cstdint>

struct TestCommandBlock;
struct TestCommandResult;

struct ClientRegionClient {
    const char* name;  // at most 29 characters
    uint16_t format;   // another one than before: the region is zeroed
    uint32_t minimumSize;
    uint32_t weight;  // share of the spare room
};

void clientRegion_InitDefault(bool keep);
// Area: an address in the RAM that a restart keeps; size in units of 8 bytes.
void clientRegion_Setup(uint32_t area, uint32_t units, const ClientRegionClient* clients,
                        uint32_t count, bool keep);

void* clientRegion_Get(const char* name, uint32_t* size, bool* zeroed);
bool clientRegion_Exists(const char* name);

// At the next start.
void clientRegion_MarkAllForWipe();
void clientRegion_MarkForWipe(const char* name);

struct ClientRegionCursor {
    const char* name;
    uint32_t left;  // this one included
};
void clientRegion_First(ClientRegionCursor* cursor);
void clientRegion_Next(ClientRegionCursor* cursor);
bool clientRegion_AtEnd(const ClientRegionCursor* cursor);

// Console: invalidate, asciidump, hexdump.
void flash_ClientConsole(const TestCommandBlock& command, TestCommandResult& result);
