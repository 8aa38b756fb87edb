// The files of an update, as bytes: what their payloads hold, and the signed header before each.
#pragma once
#include <string>
#include <vector>

#include "otap/update/otapInstall.h"
#include "sim/boot/updateKey.h"

template <class Record>
std::string updateFiles_BytesOf(const Record& record) {
    return {reinterpret_cast<const char*>(&record), sizeof record};
}

struct UpdateFile {
    uint32_t sufi;
    std::string bytes;

    bool isManifest() const;
};
UpdateFile updateFiles_Signed(uint32_t sufi, OtapFileFormat format, const std::string& payload,
                              const UpdateKey& key);

// For this board. With a version, such as "1.00.00.0000", only for radios that run it.
std::string updateFiles_Manifest(const std::vector<UpdateFile>& files,
                                 const std::string& version = {});

// --- Images

bool updateFiles_IsVersion(const std::string& version);
// Of the firmware. Without content it is like the factory's.
std::string updateFiles_Image(const std::string& version, std::string content = {});
std::string updateFiles_VersionOf(const std::string& image);  // empty: it is none

std::string updateFiles_Installable(OtapImageKind kind, OtapRegion region, const std::string& data);
std::string updateFiles_Packed(const std::string& bytes);
std::string updateFiles_PatchNumber(int64_t number);
std::string updateFiles_Patch(const std::string& control, const std::string& diff,
                              const std::string& extra, size_t newSize);
