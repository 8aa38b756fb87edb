#include "dmr/formats/dmrMsg.h"

#include <algorithm>

#include "dmr/formats/dmrCodes.h"
#include "dmr/formats/dmrCsbk.h"
#include "dmr/formats/dmrUdt.h"
#include "platform/BaseLibrary/bits.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t ALL_OF_SYSTEM = 0xFFFED4;
constexpr uint32_t FIRST_ALL_UNITS = 0xFFFFFD;
constexpr uint32_t FIRST_ALL_CONVENTIONAL = 0xFFFFF0;

constexpr uint8_t OLD_MOVE = 0x38;  // on systems of protocol level 0
constexpr uint8_t MOVE = 0x39;

constexpr uint32_t NEWEST_LEVEL = 5;

constinit struct {
    DmrAddressFilter filter;
    DmrIdentity identity;
    DmrGroupCheck isReceiveGroup;
    uint32_t level;
    uint32_t defaultLevel;
    bool unknownVersionRecorded;
} self{};

const std::span<const DmrMsgRow>* const tables[] = {&dmrCsbk_rows, &dmrUdt_rows};

constexpr BitField csbkOpcode{2, 6};
constexpr BitField udtOpcode{74, 6};

size_t bufferSize(DmrPduKind kind) {
    if (kind == DMR_PDU_MBC) return 2 * DMR_BLOCK_SIZE;
    if (kind == DMR_PDU_UDT) return DMR_MOST_BLOCKS * DMR_BLOCK_SIZE;
    return DMR_BLOCK_SIZE;
}

bool hasOpcode(const DmrMsgRow& row, std::span<const uint8_t> blocks) {
    if (row.pduKind == DMR_PDU_USBD) return true;
    const BitField place = row.pduKind == DMR_PDU_UDT ? udtOpcode : csbkOpcode;
    return baseLib_BitFieldRead(place, blocks) == row.opcode;
}

const DmrMsgRow* findForParse(std::span<const uint8_t> blocks, DmrPduKind kind, uint8_t classes) {
    const DmrFeatures features = dmrMsg_FeaturesOf(blocks[1]);
    for (const auto* table : tables) {
        for (const DmrMsgRow& row : *table) {
            if (row.codec.decode && row.pduKind == kind && (row.channelClasses & classes) &&
                (row.features == 0 || (row.features & features)) && hasOpcode(row, blocks) &&
                dmrMsg_CheckField(blocks, row.check)) {
                return &row;
            }
        }
    }
    return nullptr;
}

const DmrMsgRow* findByKind(DmrMsgKind kind) {
    for (const auto* table : tables) {
        for (const DmrMsgRow& row : *table) {
            if (row.kind == kind) return &row;
        }
    }
    return nullptr;
}

bool isMeant(uint32_t own, const DmrAddressQuery& query) {
    return ((own ^ query.address) & ((1u << query.significantBits) - 1)) == 0;
}

uint8_t matchGroup(const DmrAddressQuery& query, uint32_t* matched) {
    const HuntListedAddress* list = nullptr;
    const uint8_t count = hunt_GetAddressList(&list);
    for (const HuntListedAddress& group : std::span(list, count)) {
        if (!isMeant(group.address, query)) continue;
        *matched = group.address;
        return DMR_MATCH_GROUP;
    }
    return 0;
}

uint8_t matchUnit(const DmrAddressQuery& query, uint32_t* matched) {
    if (query.kind == DMR_ADDRESS_UNIT && query.isDestination) {
        hunt_SetOwnAddressValue(query.address);
    }
    const uint32_t own = hunt_GetOwnTrunkAddress().value;
    if (!isMeant(own, query)) return 0;
    *matched = own;
    return DMR_MATCH_UNIT;
}

}  // namespace

bool dmrMsg_Parse(std::span<const uint8_t> received, uint8_t channelClasses, DmrPduKind pduKind,
                  DmrMsg** out) {
    *out = nullptr;
    uint8_t blocks[DMR_MOST_BLOCKS * DMR_BLOCK_SIZE]{};
    std::copy_n(received.begin(), std::min(received.size(), sizeof blocks), blocks);
    const bool hasCsbkOpcode = pduKind == DMR_PDU_CSBK || pduKind == DMR_PDU_MBC;
    if (self.level == 0 && hasCsbkOpcode && baseLib_BitFieldRead(csbkOpcode, blocks) == OLD_MOVE) {
        baseLib_BitFieldWrite(csbkOpcode, MOVE, blocks);
    }
    const DmrMsgRow* row = findForParse(blocks, pduKind, channelClasses);
    if (!row) return false;
    DmrMsg* message = dmrMsg_New(row->kind, row->codec.fieldsSize);
    if (!row->codec.decode(std::span<const uint8_t>(blocks), message)) {
        dmrMsg_Free(message);
        return false;
    }
    *out = message;
    return true;
}

DmrMsg* dmrMsg_New(uint32_t kind, size_t fieldsSize) {
    DmrMsg* message = static_cast<DmrMsg*>(osHeap_Calloc(1, sizeof(DmrMsg) + fieldsSize));
    message->kind = kind;
    message->fields = message + 1;
    return message;
}
void dmrMsg_Free(DmrMsg* message) {
    if (message) osHeap_Free(message);
}

size_t dmrMsg_BuildFrom(DmrMsgKind kind, const void* fields, size_t fieldsSize, uint8_t** out) {
    *out = nullptr;
    const DmrMsgRow* row = findByKind(kind);
    if (!row || !row->codec.encode) {
        sysErr_Record(67, kind);
        return 0;
    }
    if (fieldsSize != row->codec.fieldsSize) sysErr_FatalStop(kind, fieldsSize);
    const size_t size = bufferSize(row->pduKind);
    uint8_t* blocks = static_cast<uint8_t*>(osHeap_Calloc(1, size));
    const size_t count = row->codec.encode(*row, fields, {blocks, size});
    if (count == 0) {
        osHeap_Free(blocks);
        return 0;
    }
    *out = blocks;
    return count;
}

// --- Whom an address means

void dmrMsg_SetAddressFilter(DmrAddressFilter filter) {
    if (!filter) sysErr_Record(47);
    self.filter = filter;
}
uint8_t dmrMsg_FilterAddress(const DmrAddressQuery& query, uint32_t* matched) {
    uint32_t ignored;
    return self.filter ? self.filter(query, matched ? matched : &ignored) : 0;
}

uint8_t dmrMsg_FilterTrunked(const DmrAddressQuery& query, uint32_t* matched) {
    const uint32_t address = query.address;
    *matched = 0;
    if (query.significantBits > 24 || address > DMR_ALL_UNITS) {
        sysErr_Record(88, query.significantBits, address);
        return 0;
    }
    const bool oldAllUnits = address == DMR_GATEWAY_OLD_GROUP && self.level <= 1;
    if (query.significantBits == 0 && !oldAllUnits) return DMR_MATCH_EVERY_RADIO;
    if (oldAllUnits || address == ALL_OF_SYSTEM || address >= FIRST_ALL_UNITS) {
        *matched = address;
        return DMR_MATCH_SPECIAL;
    }
    uint8_t match = 0;
    if (query.kind != DMR_ADDRESS_UNIT) match |= matchGroup(query, matched);
    if (query.kind != DMR_ADDRESS_GROUP) match |= matchUnit(query, matched);
    return match;
}

uint8_t dmrMsg_FilterConventional(const DmrAddressQuery& query, uint32_t* matched) {
    const DmrIdentity& own = self.identity;
    const uint32_t address = query.address;
    *matched = address;
    if (address >= FIRST_ALL_CONVENTIONAL && address <= DMR_ALL_UNITS) return DMR_MATCH_SPECIAL;
    uint8_t match = 0;
    if (query.kind != DMR_ADDRESS_GROUP) {
        if (address == own.ownAddress) {
            match |= DMR_MATCH_UNIT;
        } else if (address == own.secondAddress) {
            match |= DMR_MATCH_SECOND_UNIT;
        }
    }
    if (query.kind != DMR_ADDRESS_UNIT) {
        const bool listed = self.isReceiveGroup && self.isReceiveGroup(address, own.groups);
        if (listed || address == own.groupAddress) match |= DMR_MATCH_GROUP;
    }
    if (own.listensToAll) match |= DMR_MATCH_LISTENS_TO_ALL;
    if (match == 0) *matched = 0;
    return match;
}

void dmrMsg_SetConventionalIdentity(const DmrIdentity& identity, DmrGroupCheck isReceiveGroup) {
    self.identity = identity;
    self.isReceiveGroup = isReceiveGroup;
}
const DmrIdentity& dmrMsg_ConventionalIdentity() { return self.identity; }

// --- The protocol level

uint32_t dmrSys_ProtocolLevel() { return self.level; }
void dmrSys_SetDefaultProtocolLevel(uint32_t level) {
    self.level = self.defaultLevel = level;
    self.unknownVersionRecorded = false;
}
void dmrSys_SetProtocolLevelFromVersion(uint8_t version) {
    const bool known = version < NEWEST_LEVEL;
    if (!known && !self.unknownVersionRecorded) {
        sysErr_Record(81, version);
        self.unknownVersionRecorded = true;
    }
    self.level = known ? version + 1 : NEWEST_LEVEL;
    if (version == 0) self.level = self.defaultLevel;
}

// --- For the tables of the formats

DmrFeatures dmrMsg_FeaturesOf(uint8_t fid) {
    switch (fid) {
        case 0x00:
            return DMR_FID_00;
        case 0x58:
            return DMR_FID_58;
        case 0x10:
            return DMR_FID_10;
    }
    return DmrFeatures{};
}

bool dmrMsg_CheckField(std::span<const uint8_t> blocks, DmrBitCheck check) {
    if (check.width == 0) return true;
    const BitField place{static_cast<uint16_t>(check.first - 1), check.width};
    return baseLib_BitFieldRead(place, blocks) == check.value;
}
