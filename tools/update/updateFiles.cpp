#include "tools/update/updateFiles.h"

#include <zlib.h>

#include <cstdio>
#include <cstdlib>
#include <optional>

#include "otap/update/otapManifest.h"
#include "otap/update/otapSignature.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/osVersion.h"
#include "sim/boot/images.h"

namespace {

constexpr char BOARD[] = "VRDB4";
constexpr uint32_t BOARD_REVISION = 1;
constexpr char FIRMWARE[] = "QRADIO001";
constexpr uint32_t FIRMWARE_ADDRESS = 0x580000, IMAGE_HEADER_SIZE = 256,
                   FACTORY_CONTENT_SIZE = 1024;
constexpr size_t VERSION_AT = 20, VERSION_LENGTH = 12;

std::string byte(size_t value) { return std::string(1, static_cast<char>(value)); }
std::string counted(const std::string& text) { return byte(text.size()) + text; }

std::optional<OtapVersionCheck> checkFor(const std::string& version) {
    unsigned major, minor, patch, build;
    char again[48];
    if (sscanf(version.c_str(), "%1u.%2u.%2u.%4u", &major, &minor, &patch, &build) != 4) return {};
    snprintf(again, sizeof again, "%u.%02u.%02u.%04u", major, minor, patch, build);
    if (version != again) return {};
    return OtapVersionCheck{static_cast<uint8_t>(major), static_cast<uint8_t>(minor),
                            static_cast<uint8_t>(patch), static_cast<uint16_t>(build),
                            UNIT_VARIANT_RADIO};
}

}  // namespace

bool UpdateFile::isManifest() const {
    constexpr size_t at = offsetof(OtapStoredHeader, format);
    return bytes.size() > at && bytes[at] == OTAP_FILE_MANIFEST;
}

UpdateFile updateFiles_Signed(uint32_t sufi, OtapFileFormat format, const std::string& payload,
                              const UpdateKey& key) {
    OtapStoredHeader header{.sufi = sufi,
                            .format = format,
                            .payloadLength = static_cast<uint32_t>(payload.size()),
                            .payloadCrc = baseLib_Crc32Update(payload.data(), payload.size(), 0)};
    const std::string signature = updateKey_Sign(
        key, updateFiles_BytesOf(header).substr(0, OTAP_SIGNED_HEADER_SIZE) + payload);
    const std::string items = byte(OTAP_ITEM_SIGNATURE) + counted(signature) + byte(0xFF);
    header.itemsLength = static_cast<uint16_t>(items.size());
    const std::string checked = updateFiles_BytesOf(header) + items;
    header.crc = baseLib_Crc16(checked.data(), checked.size());
    return {sufi, updateFiles_BytesOf(header) + items + payload};
}

std::string updateFiles_Manifest(const std::vector<UpdateFile>& files, const std::string& version) {
    const std::optional<OtapVersionCheck> software = checkFor(version);
    std::string payload = byte(0) + byte(software ? 2 : 1);
    payload +=
        byte(OTAP_CHECK_HARDWARE) + counted(BOARD) +
        updateFiles_BytesOf(OtapHardwareCheck{BOARD_REVISION, BOARD_REVISION, UNIT_VARIANT_RADIO});
    if (software)
        payload += byte(OTAP_CHECK_VERSION) + counted(FIRMWARE) + updateFiles_BytesOf(*software);
    payload += byte(files.size());
    for (const UpdateFile& file : files)
        payload += updateFiles_BytesOf(Be32{file.sufi}) + counted("");
    return payload;
}

bool updateFiles_IsVersion(const std::string& version) { return checkFor(version).has_value(); }

std::string updateFiles_Image(const std::string& version, std::string content) {
    content.resize(content.empty() ? FACTORY_CONTENT_SIZE : (content.size() + 3) / 4 * 4, '\xFF');
    std::string image = std::string(IMAGE_HEADER_SIZE, '\xFF') + content;
    images_Seal(reinterpret_cast<uint8_t*>(image.data()),
                {FIRMWARE_ADDRESS, 0, IMAGE_HEADER_SIZE, static_cast<uint32_t>(content.size())},
                (std::string(FIRMWARE) + "_" + version).c_str());
    return image;
}

std::string updateFiles_VersionOf(const std::string& image) {
    if (image.size() < IMAGE_HEADER_SIZE || image.find(FIRMWARE) != VERSION_AT - sizeof FIRMWARE)
        return {};
    const std::string version = image.substr(VERSION_AT, VERSION_LENGTH);
    return updateFiles_IsVersion(version) ? version : "";
}

std::string updateFiles_Installable(OtapImageKind kind, OtapRegion region,
                                    const std::string& data) {
    return updateFiles_BytesOf(OtapPayloadDescriptor{0, kind, region, 0}) + data;
}

std::string updateFiles_Packed(const std::string& bytes) {
    uLongf size = compressBound(bytes.size());
    std::string packed(size, '\0');
    if (compress2(reinterpret_cast<Bytef*>(packed.data()), &size,
                  reinterpret_cast<const Bytef*>(bytes.data()), bytes.size(),
                  Z_BEST_COMPRESSION) != Z_OK) {
        abort();
    }
    return packed.substr(0, size);
}

std::string updateFiles_PatchNumber(int64_t number) {
    const auto magnitude = static_cast<uint64_t>(std::abs(number));
    const uint32_t sign = number < 0 ? 1u << 31 : 0;
    return updateFiles_BytesOf(Le32{static_cast<uint32_t>(magnitude)}) +
           updateFiles_BytesOf(Le32{static_cast<uint32_t>(magnitude >> 32) | sign});
}

std::string updateFiles_Patch(const std::string& control, const std::string& diff,
                              const std::string& extra, size_t newSize) {
    const std::string first = updateFiles_Packed(control), second = updateFiles_Packed(diff);
    std::string patch = "BZDIFF40";
    for (const size_t number : {first.size(), second.size(), newSize}) {
        patch += updateFiles_PatchNumber(static_cast<int64_t>(number));
    }
    return patch + first + second + updateFiles_Packed(extra);
}
