// The server of over-the-air programming, for one radio. It reads and writes the datagrams with
// code of its own, so that it is the radio's witness. A result is a complaint, empty when all went
// well.
#pragma once
#include <functional>
#include <optional>

#include "otap/update/otapCommands.h"
#include "tools/update/updateFiles.h"

struct UpdateLink {
    std::function<void(const std::string& datagram)> send;
    std::function<std::optional<std::string>(unsigned ms)> receive;  // nothing: the time is up
    std::function<uint64_t()> nowMs;
    uint16_t blockSize = 1024;
    unsigned answerMs = 1000;      // after which it asks again
    unsigned patienceMs = 20'000;  // after which it gives up
};

struct UpdateServer {
    UpdateLink link;
    uint32_t entity;  // the radio's address; one that registers tells it
    uint8_t sequence = 0;
};

struct UpdateStatus {
    uint32_t active;  // both: manifests, or OTAP_NO_SUFI
    uint32_t last;    // that was answered about
    uint32_t result;
};
std::string server_Status(UpdateServer& server, UpdateStatus* status);
std::string server_Discovery(UpdateServer& server, std::string* bytes);

using UpdateProgress = std::function<void(size_t done, size_t all)>;  // blocks
std::string server_Send(UpdateServer& server, const UpdateFile& file,
                        const UpdateProgress& progress = {});
std::string server_Fetch(UpdateServer& server, UpdateFile* file);

// Both wait through the radio's restarts, for so long. waits hears once that it has been put off.
std::string server_Activate(UpdateServer& server, uint32_t manifest, OtapRequestType type,
                            unsigned patienceMs, const std::function<void()>& waits = {});
std::string server_RollBack(UpdateServer& server, uint32_t manifest, unsigned patienceMs);
std::string server_ResultInWords(uint32_t result, bool ofRollback);
