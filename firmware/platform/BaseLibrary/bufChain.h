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
BufKind baseLib_BufChainKindFromFlag(uint32_t flag);

// Reads a string of bytes from the front on.
struct BufReader {
    BufChainElement* chain;
    uint16_t readOffset;
    uint16_t size;
    uint16_t remaining;
};
BufReader* baseLib_BufReaderNew(const void* data, size_t length, uint32_t kindFlag);
void baseLib_BufReaderFree(BufReader* reader);
size_t baseLib_BufReaderRead(BufReader* reader, void* destination, size_t count);
size_t baseLib_BufReaderPeek(const BufReader* reader, void* destination, size_t count,
                             size_t offset);
size_t baseLib_BufReaderTotal(const BufReader* reader);
void baseLib_BufReaderTouch(const BufReader* reader, uint32_t flag, uint32_t value);  // only checks
