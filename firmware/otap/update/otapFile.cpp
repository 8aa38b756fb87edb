#include "otap/update/otapFile.h"

#include <algorithm>
#include <cstring>

#include "otap/transfer/otapLog.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "storage/files/flashFs.h"

namespace {

enum Error : int { ERROR_ITEMS_LENGTH = 1, ERROR_OUTSIDE_FILE = 2, ERROR_CRC_PHASE = 3 };

constexpr uint8_t FORMAT_ID = 0;
constexpr uint8_t END_OF_ITEMS = 0xFF;
constexpr size_t ITEM_HEADER = 2;  // type and length
constexpr uint32_t CRC_STEP = 128;

uint32_t remainingOf(FsFileRecord* file) {
    const uint32_t size = flashFs_Size(file), position = flashFs_HandleValue(file);
    return size > position ? size - position : 0;
}

uint16_t crcOf(OtapStoredHeader header, const uint8_t* items, size_t itemsLength) {
    header.crc = 0;
    return baseLib_Crc16Update(items, itemsLength, baseLib_Crc16(&header, sizeof header));
}

// How much the items take with their end mark; 0: there is none.
size_t lengthOfItems(std::span<const uint8_t> items) {
    for (size_t at = 0; at < items.size(); at += ITEM_HEADER + items[at + 1]) {
        if (items[at] == END_OF_ITEMS) return at + 1;
        if (at + 1 == items.size()) break;
    }
    return 0;
}

// False: they have no end. The file's position is behind it.
bool readItems(FsFileRecord* file, uint16_t declared, OtapFileHeader* header) {
    const uint32_t start = flashFs_HandleValue(file);
    header->items = static_cast<uint8_t*>(osHeap_Alloc(declared));
    const size_t length =
        otap_ReadFile(file, header->items, declared) ? lengthOfItems({header->items, declared}) : 0;
    if (length == 0) {
        otap_Log(OTAP_LOG_ALL, "File Header: Couldn't find the terminator");
        return false;
    }
    flashFs_SetHandleValue(file, start + static_cast<uint32_t>(length));
    header->itemsLength = static_cast<uint16_t>(length == 1 ? 0 : length);
    return true;
}

bool readHeader(FsFileRecord* file, OtapFileHeader* header) {
    OtapStoredHeader stored;
    uint8_t* bytes = reinterpret_cast<uint8_t*>(&stored);
    if (remainingOf(file) == 0) {
        otap_Log(OTAP_LOG_ALL, "File Header: Empty file");
        return false;
    }
    if (!otap_ReadFile(file, bytes, 1) || stored.formatId != FORMAT_ID) {
        otap_Log(OTAP_LOG_ALL, "File Header: Format Id was wrong");
        return false;
    }
    if (!otap_ReadFile(file, bytes + 1, sizeof stored - 1)) {
        otap_Log(OTAP_LOG_ALL, "File Header: File wasn't deemed big enough");
        return false;
    }
    header->sufi = stored.sufi;
    header->format = stored.format;
    header->payloadLength = stored.payloadLength;
    header->payloadCrc = stored.payloadCrc;
    if (header->sufi == OTAP_NO_SUFI) {
        otap_Log(OTAP_LOG_ALL, "File Header: SUFI didn't check out, read %u", header->sufi);
        return false;
    }
    if (header->format > OTAP_FILE_FORMAT_3) {
        otap_Log(OTAP_LOG_ALL, "File Header: Format was wrong %u", unsigned{header->format});
        return false;
    }
    const uint16_t declared = stored.itemsLength;
    const uint32_t remaining = remainingOf(file);
    if (remaining < uint64_t{declared} + header->payloadLength) {
        otap_Log(OTAP_LOG_ALL, "File Header: Bad length %u < %u", remaining,
                 declared + header->payloadLength);
        return false;
    }
    if (declared != 0 && !readItems(file, declared, header)) return false;
    if (header->itemsLength != declared) {  // the CRC decides
        otap_Log(OTAP_LOG_ALL, "File Header: Header length was bad %u (%u)", unsigned{declared},
                 unsigned{header->itemsLength});
        sysErr_Record(ERROR_ITEMS_LENGTH, declared, header->itemsLength);
    }
    const uint16_t crc = crcOf(stored, header->items, header->itemsLength);
    if (crc == stored.crc) return true;
    otap_Log(OTAP_LOG_ALL, "File Header: CRC was bad %u (%u)", unsigned{stored.crc}, unsigned{crc});
    return false;
}

bool startCheck(FsFileRecord* file, OtapPayloadCrcState* state) {
    OtapFileHeader* header = otap_ParseFileHeader(file);
    if (!header) return false;
    const uint32_t position = flashFs_HandleValue(file);
    *state = {.phase = OTAP_CRC_RUNNING,
              .position = position,
              .end = position + header->payloadLength,
              .crc = 0,
              .expected = header->payloadCrc};
    otap_FreeFileHeader(header);
    return true;
}

}  // namespace

OtapFileHeader* otap_NewFileHeader() { return osHeap_New<OtapFileHeader>(); }
void otap_FreeFileHeader(OtapFileHeader* header) {
    if (header->items) osHeap_Free(header->items);
    osHeap_Free(header);
}

OtapFileHeader* otap_ParseFileHeader(FsFileRecord* file) {
    OtapFileHeader* header = otap_NewFileHeader();
    if (readHeader(file, header)) return header;
    otap_FreeFileHeader(header);
    return nullptr;
}

std::span<const uint8_t> otap_HeaderItem(const OtapFileHeader& header, uint8_t type) {
    for (size_t at = 0; at + 1 < header.itemsLength; at += ITEM_HEADER + header.items[at + 1]) {
        if (header.items[at] != type) continue;
        return {&header.items[at + ITEM_HEADER], header.items[at + 1]};
    }
    return {};
}

size_t otap_FileHeaderSize(const OtapFileHeader& header) {
    return sizeof(OtapStoredHeader) + header.itemsLength;
}

void otap_WriteFileHeader(const OtapFileHeader& header, std::span<uint8_t> out) {
    if (out.size() < otap_FileHeaderSize(header)) sysErr_FatalStop(out.size());
    OtapStoredHeader stored{.formatId = FORMAT_ID,
                            .sufi = header.sufi,
                            .format = header.format,
                            .payloadLength = header.payloadLength,
                            .payloadCrc = header.payloadCrc,
                            .itemsLength = header.itemsLength,
                            .crc = 0};
    stored.crc = crcOf(stored, header.items, header.itemsLength);
    memcpy(out.data(), &stored, sizeof stored);
    std::copy_n(header.items, header.itemsLength, &out[sizeof stored]);
}

bool otap_ReadFile(FsFileRecord* file, void* out, uint32_t length) {
    return flashFs_TryRead(file, FS_AT_POSITION, length, out);
}

uint32_t otap_FileCrc32(FsFileRecord* file, uint32_t offset, uint32_t length, uint32_t previous) {
    if (offset != FS_AT_POSITION) flashFs_SetHandleValue(file, offset);
    const uint32_t remaining = remainingOf(file);
    if (length > remaining) {
        sysErr_Record(ERROR_OUTSIDE_FILE, length, remaining);
        length = remaining;
    }
    while (length > 0) {
        uint8_t bytes[CRC_STEP];
        const uint32_t piece = std::min(length, CRC_STEP);
        flashFs_Read(file, FS_AT_POSITION, piece, bytes);
        previous = baseLib_Crc32Update(bytes, piece, previous);
        length -= piece;
    }
    return previous;
}

bool otap_PayloadCrcStep(FsFileRecord* file, OtapPayloadCrcState* state) {
    switch (state->phase) {
        case OTAP_CRC_NOT_STARTED:
            return startCheck(file, state);
        case OTAP_CRC_RUNNING: {
            const uint32_t piece = std::min(state->end - state->position, CRC_STEP);
            state->crc = otap_FileCrc32(file, state->position, piece, state->crc);
            state->position += piece;
            if (state->position == state->end) state->phase = OTAP_CRC_COMPLETE;
            return state->phase == OTAP_CRC_RUNNING;
        }
        case OTAP_CRC_COMPLETE:
            return false;
    }
    sysErr_Record(ERROR_CRC_PHASE, state->phase);
    return false;
}
