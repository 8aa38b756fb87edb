// A radio as it leaves the factory, with its owner's key, and the server of its updates at the
// other end of a link.
#pragma once
#include "personality/pages.h"
#include "tools/update/server.h"

const UpdateKey& simUpdates_Key();
void simUpdates_PutKey(Personality& pages);
Personality simUpdates_Pages();  // the default ones, with that key
void simUpdates_MakeRadio(const Personality& pages);

struct SimUpdate {
    std::vector<UpdateFile> files;  // the manifest first

    uint32_t manifest() const { return files[0].sufi; }
};
struct SimPayload {
    OtapFileFormat format;
    std::string bytes;
};
// Its files have the numbers behind the manifest's.
SimUpdate simUpdates_Make(uint32_t manifest, const std::vector<SimPayload>& payloads,
                          const std::string& forVersion = {});
SimPayload simUpdates_Settings(const Personality& before, const Personality& after);
SimPayload simUpdates_Firmware(const std::string& image);  // as a patch of the factory's

struct SimLinkManner {
    uint16_t mostBytes = 1500;
    uint32_t bitsPerSecond = 115'200;
    unsigned losesOneIn = 0;  // 0: none; it repeats as many
    uint32_t serverAddress = 0xC0000201;
};
// In a radio that has started; once for each start.
UpdateServer simUpdates_Connect(const SimLinkManner& manner = {});
void simUpdates_LoseLink(uint32_t forMs);
std::string simUpdates_Send(UpdateServer& server, const SimUpdate& update);  // a complaint
