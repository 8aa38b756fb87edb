// One string of bytes in several pieces: headers and trailers join a payload without a copy.
// A chain belongs to one task at a time and holds at most 65,535 bytes.
#pragma once
#include <cstddef>
#include <cstdint>

enum BufKind : uint32_t {
    BUF_OWNED,     // from osHeap_, freed with its element
    BUF_BORROWED,  // the caller's
    BUF_READ_ONLY,
};

struct BufChainElement {
    BufChainElement* next;
    uint8_t* data;
    uint16_t totalLength;  // from here to the chain's end
    uint16_t length;
    BufKind kind;
};

BufChainElement* baseLib_BufChainNewRef(const void* data, size_t length, BufKind kind);
BufChainElement* baseLib_BufChainNewCopy(const void* source, size_t length);
void baseLib_BufChainElementFree(BufChainElement* element);
void baseLib_BufChainFreeAll(BufChainElement* chain);
BufChainElement* baseLib_BufChainConcat(BufChainElement* chain, BufChainElement* tail);
// Cuts count bytes off the end; the chain's first element may be another one afterwards.
[[nodiscard]] BufChainElement* baseLib_BufChainTrimTail(BufChainElement* chain, size_t count);
// These give how many bytes they copied.
size_t baseLib_BufChainCopyOut(const BufChainElement* chain, void* destination, size_t count,
                               size_t offset);
size_t baseLib_BufChainCopyIn(BufChainElement* chain, const void* source, size_t count,
                              size_t offset);
size_t baseLib_BufChainTotalLength(const BufChainElement* chain);
