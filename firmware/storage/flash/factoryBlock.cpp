#include "storage/flash/factoryBlock.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>

#include "platform/BaseLibrary/checksum.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t PLACES[] = {256, 4096};
constexpr char BOARD_NAME_START = 'V';
constexpr uint64_t NO_UNIQUE_ID = ~uint64_t{0};

bool read(uint32_t offset, void* destination, uint32_t length) {
    return flash_Read(FLASH_FACTORY, 0, offset, length, destination);
}

bool isBlockAt(uint32_t offset) {
    char start[sizeof FactoryBlockHead::marker + 1];
    return read(offset, start, sizeof start) &&
           memcmp(start, FACTORY_BLOCK_MARKER, sizeof FactoryBlockHead::marker) == 0 &&
           start[sizeof FactoryBlockHead::marker] == BOARD_NAME_START;
}

void setId16(const FactoryRecord& record, uint64_t uniqueId) {
    uint32_t key[4];
    persStore_FactoryKey(uniqueId, key);
    uint32_t plain[2] = {record.enciphered[0], record.enciphered[1]};
    baseLib_TeaDecrypt(plain, key);
    const Be32 words[4] = {plain[0], plain[1], (plain[0] & 0xFFFF) << 16 | 0x5244,
                           (plain[1] & 0xFFFF) << 16 | 0x4256};
    uint8_t id[sizeof words];
    memcpy(id, words, sizeof id);
    flash_SetFactoryId16(id);
}

}  // namespace

uint32_t persStore_FactoryRecordOffset(uint32_t blockOffset, const char* boardName) {
    return (blockOffset + 18 + static_cast<uint32_t>(strlen(boardName))) & ~3u;
}

void persStore_FactoryKey(uint64_t uniqueId, uint32_t (&key)[4]) {
    key[0] = static_cast<uint32_t>(uniqueId >> 32);
    key[1] = static_cast<uint32_t>(uniqueId);
    key[2] = key[0] ^ 0x56524442;
    key[3] = key[1] ^ 0x464C5348;
}

void persStore_ReadFactoryIdentity() {
    const uint32_t* place = std::find_if(std::begin(PLACES), std::end(PLACES), isBlockAt);
    if (place == std::end(PLACES)) return;
    char name[sizeof FactoryBlockHead::boardName];
    if (!read(*place + offsetof(FactoryBlockHead, boardName), name, sizeof name) ||
        memchr(name, 0, sizeof name) == nullptr)
        return;
    flash_SetBoardName(name);

    const uint32_t start = persStore_FactoryRecordOffset(*place, name);
    FactoryRecord record;
    if (!read(start, &record.length, sizeof record.length)) return;
    const uint32_t length = std::min<uint32_t>(record.length * 2, sizeof record);
    if (!read(start, &record, length)) return;
    const auto holds = [length](size_t end) { return length >= end; };

    uint64_t uniqueId = flash_UniqueId();
    if (uniqueId == NO_UNIQUE_ID) {
        if (!holds(offsetof(FactoryRecord, value))) return;
        uniqueId = record.substituteId;
    }
    if (!holds(offsetof(FactoryRecord, unused2))) return;
    flash_SetFactoryValue(record.value);
    if (!holds(offsetof(FactoryRecord, id6))) return;
    setId16(record, uniqueId);
    if (!holds(offsetof(FactoryRecord, idText))) return;
    flash_SetFactoryId6(record.id6);
    if (!holds(sizeof record)) return;
    char text[sizeof record.idText + 1]{};
    memcpy(text, record.idText, sizeof record.idText);
    flash_SetFactoryIdText(text);
}
