#include "dmr/formats/dmrCallMsg.h"

#include <algorithm>

#include "dmr/formats/dmrUdt.h"
#include "platform/sysErr.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr size_t TYPE_SIZE = 1, ADDRESS_SIZE = 3, NAME_BEGINS = 5;
constexpr size_t LONGEST_NAME = 41;  // octets: what four blocks have room for

enum Code : uint8_t { CODE_SET = 4, CODE_LIST = 6, CODE_NAMED = 7 };

struct alignas(uint32_t) Type {  // GCC 12 warns of bit records that are smaller than a word
    bool flag;
    uint8_t code;
    bool lowFlag;
};
constexpr BitMember<Type> typeBits[] = {{1, &Type::flag}, {2, 4, &Type::code}, {8, &Type::lowFlag}};

constexpr BitField namedAddress{12, 24};
constexpr BitField wideName{36, 1};
constexpr BitField listedAddress(size_t index) {
    return {static_cast<uint16_t>((TYPE_SIZE + index * ADDRESS_SIZE) * 8), 24};
}

void encodeType(const GasRequest& request, Code code, TrunkDataBlock* block) {
    baseLib_BitRecordWrite(typeBits, Type{request.flag, code, request.lowFlag}, block->data);
    block->dataLength = TYPE_SIZE;
}

void encodeList(const GasRequest& request, Code code, TrunkDataBlock* block) {
    encodeType(request, code, block);
    for (size_t i = 0; i < std::min<size_t>(request.count, DMR_UDT_MOST_ADDRESSES); i++) {
        baseLib_BitFieldWrite(listedAddress(i), request.items[i].address.value, block->data);
        block->dataLength += ADDRESS_SIZE;
    }
}

bool encodeNamed(const GasRequest& request, TrunkDataBlock* block) {
    encodeType(request, CODE_NAMED, block);
    baseLib_BitFieldWrite(namedAddress, request.items[0].address.value, block->data);
    baseLib_BitFieldWrite(wideName, request.wideName, block->data);
    const size_t width = request.wideName ? 2 : 1;
    const auto endsAt = [&](size_t at) {
        return (request.name[at] | request.name[at + width - 1]) == 0;
    };
    size_t size = 0;
    while (!endsAt(size) && size + width <= LONGEST_NAME) size += width;
    std::copy_n(request.name, size, &block->data[NAME_BEGINS]);
    block->dataLength = static_cast<uint16_t>(NAME_BEGINS + size);
    if (!endsAt(size)) sysErr_Record(200, size);
    return endsAt(size);
}

GasItem itemAt(BitField place, const TrunkDataBlock& block, uint8_t tag) {
    return {
        {hunt_GetNumberingScheme(), static_cast<uint32_t>(baseLib_BitFieldRead(place, block.data))},
        tag};
}

bool decodeList(const TrunkDataBlock& block, GasKind kind, GasRequest* request) {
    const size_t count = block.dataLength / ADDRESS_SIZE;
    if (block.dataLength % ADDRESS_SIZE != TYPE_SIZE || count > GAS_MOST_GROUPS) return false;
    request->gasKind = kind;
    request->count = static_cast<uint8_t>(count);
    for (size_t i = 0; i < count; i++) {
        request->items[i] =
            itemAt(listedAddress(i), block, kind == GAS_SET_GROUPS ? GAS_NO_TAG : 0);
    }
    return true;
}

bool decodeNamed(const TrunkDataBlock& block, GasRequest* request) {
    if (block.dataLength < NAME_BEGINS) return false;
    request->gasKind = GAS_NAMED_GROUP;
    request->items[0] = itemAt(namedAddress, block, GAS_NO_TAG);
    request->wideName = baseLib_BitFieldRead(wideName, block.data);
    const size_t size = block.dataLength - NAME_BEGINS;
    if (size > LONGEST_NAME || (request->wideName && size % 2 != 0)) return false;
    std::copy_n(&block.data[NAME_BEGINS], size, request->name);
    return true;
}

}  // namespace

bool dmrCallMsg_Encode(const GasRequest& request, TrunkDataBlock* block) {
    *block = {.dataType = TRUNK_DATA_GROUP_LIST, .dataLastBits = 8};
    switch (request.gasKind) {
        case GAS_SET_GROUPS:
            encodeList(request, CODE_SET, block);
            return true;
        case GAS_ASKS_LIST:
            encodeType(request, CODE_LIST, block);
            return true;
        case GAS_GROUP_LIST:
            encodeList(request, CODE_LIST, block);
            return true;
        case GAS_NAMED_GROUP:
            return encodeNamed(request, block);
        case GAS_REGISTRATION_LIST:
        case GAS_INVALID:
            break;
    }
    sysErr_Record(96, request.gasKind);
    return false;
}

bool dmrCallMsg_Decode(const TrunkDataBlock& block, GasRequest* request) {
    Type type{};
    baseLib_BitRecordRead(typeBits, block.data, &type);
    *request = {.gasKind = GAS_INVALID, .flag = type.flag, .lowFlag = type.lowFlag};
    switch (type.code) {
        case CODE_SET:
            return decodeList(block, GAS_SET_GROUPS, request);
        case CODE_LIST:
            return decodeList(block, GAS_GROUP_LIST, request);
        case CODE_NAMED:
            return decodeNamed(block, request);
    }
    sysErr_Record(266, type.code);
    return false;
}
