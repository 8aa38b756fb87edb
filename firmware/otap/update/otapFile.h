// The header of every file that is transferred over the air: which file it is, what its payload is
// for, and the checks of both. In FS_CLIENT.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/BaseLibrary/bigEndian.h"

struct FsFileRecord;

constexpr uint32_t OTAP_NO_SUFI = 0xFFFFFFFF;

enum OtapFileFormat : uint8_t {
    OTAP_FILE_INSTALLABLE = 0,
    OTAP_FILE_DATABASE_PATCH = 1,
    OTAP_FILE_MANIFEST = 2,
    OTAP_FILE_FORMAT_3 = 3,
};

struct OtapFileHeader {
    uint32_t sufi;
    uint8_t format;  // OtapFileFormat
    uint32_t payloadLength;
    uint32_t payloadCrc;
    uint16_t itemsLength;
    uint8_t* items;  // as they stand in the file: type, length, value of each, and an end mark
};

struct OtapStoredHeader {  // as it stands in a file; the items follow, then the payload
    uint8_t formatId;      // 0
    Be32 sufi;
    uint8_t format;
    Be32 payloadLength;
    Be32 payloadCrc;
    Be16 itemsLength;
    Be16 crc;
};
static_assert(sizeof(OtapStoredHeader) == 18);

OtapFileHeader* otap_NewFileHeader();  // without items
void otap_FreeFileHeader(OtapFileHeader* header);

// From the file's position on, which is then the payload's first byte. Null: no good header; the
// log says why.
[[nodiscard]] OtapFileHeader* otap_ParseFileHeader(FsFileRecord* file);

// The first item of a type; empty when there is none, or nothing in it.
std::span<const uint8_t> otap_HeaderItem(const OtapFileHeader& header, uint8_t type);

size_t otap_FileHeaderSize(const OtapFileHeader& header);
void otap_WriteFileHeader(const OtapFileHeader& header, std::span<uint8_t> out);

// Reads from the file's position on. False: the file ends before; nothing is read then.
[[nodiscard]] bool otap_ReadFile(FsFileRecord* file, void* out, uint32_t length);
// From an offset, or FS_AT_POSITION, on; continues a previous CRC.
uint32_t otap_FileCrc32(FsFileRecord* file, uint32_t offset, uint32_t length, uint32_t previous);

enum OtapCrcPhase : uint32_t { OTAP_CRC_NOT_STARTED, OTAP_CRC_RUNNING, OTAP_CRC_COMPLETE };
struct OtapPayloadCrcState {  // zero at first
    OtapCrcPhase phase;
    uint32_t position;
    uint32_t end;
    uint32_t crc;
    uint32_t expected;
};
// A piece of the check; false: it is complete, or couldn't begin.
bool otap_PayloadCrcStep(FsFileRecord* file, OtapPayloadCrcState* state);
