// How small an update is, and how long a radio is busy with one.
#include <sys/mman.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <random>

#include "platform/osClock.h"
#include "settings/zones.h"
#include "sim/sim.h"
#include "sim/testing/failures.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simUpdates.h"
#include "tests/bench/bench.h"
#include "tools/update/imagePatch.h"

namespace {

constexpr uint32_t MANIFEST = 0x100;

double bytesOf(const SimUpdate& update) {
    size_t bytes = 0;
    for (const UpdateFile& file : update.files) bytes += file.bytes.size();
    return static_cast<double>(bytes);
}

std::string noise(size_t size) {
    std::minstd_rand chance(static_cast<unsigned>(size));
    std::string bytes;
    while (bytes.size() < size) bytes += static_cast<char>(chance() >> 8);
    return bytes;
}

SimPayload newName() {
    Personality after = simUpdates_Pages();
    after.set(listItem_name, 5, 0, 'Z');
    return simUpdates_Settings(simUpdates_Pages(), after);
}

double renamedChannel() { return bytesOf(simUpdates_Make(MANIFEST, {newName()})); }

double insertedBytes() {
    const std::string before = noise(1 << 20);
    const std::string after = before.substr(0, 300'000) + noise(4096) + before.substr(300'000);
    const std::string path =
        std::filesystem::temp_directory_path() / ("radio-image-" + std::to_string(getpid()));
    std::ofstream(path + ".old") << updateFiles_Image("1.00.00.0000", before);
    std::ofstream(path + ".new") << updateFiles_Image("1.01.00.0000", after);
    const std::string patch = imagePatch_Make(path + ".old", path + ".new");
    for (const char* suffix : {".old", ".new"}) unlink((path + suffix).c_str());
    if (patch.empty()) return NAN;
    const std::string payload =
        updateFiles_Installable(OTAP_IMAGE_PATCH, OTAP_REGION_FIRMWARE, patch);
    return bytesOf(simUpdates_Make(MANIFEST, {{OTAP_FILE_INSTALLABLE, payload}}));
}

double wholeUpdate() {
    struct Shared {
        uint64_t msOfThisStart;
        bool isSent;
        bool isActive;
    };
    auto& shared = *static_cast<Shared*>(
        mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    const SimUpdate update = simUpdates_Make(
        MANIFEST, {newName(), simUpdates_Firmware(updateFiles_Image("1.01.00.0000", noise(2000)))});
    const auto serve = [&] {
        sim_StartRadio();
        UpdateServer server = simUpdates_Connect();
        server.link.nowMs = [&] { return shared.msOfThisStart = osClock_Milliseconds(); };
        shared.isSent = shared.isSent || simUpdates_Send(server, update).empty();
        shared.isActive = server_Activate(server, MANIFEST, OTAP_AT_ONCE, 120'000).empty();
    };
    failures_StartCounting();
    sim_Boot(~0u, [] { simUpdates_MakeRadio(simUpdates_Pages()); });
    uint64_t ms = 0;
    for (SimEnd end = SIM_RESTARTED; end == SIM_RESTARTED; ms += shared.msOfThisStart) {
        end = sim_Boot(~0u, serve);
    }
    return shared.isActive ? static_cast<double>(ms) / 1000 : NAN;
}

constexpr Figure figures[] = {
    {"update that renames a channel", "bytes", AT_MOST, 1000, renamedChannel},
    {"update with 4 KB more in an image of 1 MB", "bytes", AT_MOST, 10'000, insertedBytes},
    {"update of settings and an image, radio's time", "s", AT_MOST, 25, wholeUpdate},
};

}  // namespace

constinit const std::span<const Figure> updateFigures = figures;
