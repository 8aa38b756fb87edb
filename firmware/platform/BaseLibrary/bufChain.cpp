#include "platform/BaseLibrary/bufChain.h"

#include <algorithm>
#include <cstring>

#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

uint16_t checkedLength(size_t length) {
    if (length > UINT16_MAX) sysErr_FatalStop(length, UINT16_MAX);
    return static_cast<uint16_t>(length);
}

// Calls copy(element, start in the element, start in the flat buffer, count) for each piece of the
// range; gives the length of the range that the chain has.
template <class Element, class Copy>
size_t forRange(Element* chain, size_t count, size_t offset, Copy copy) {
    size_t done = 0;
    for (Element* element = chain; element != nullptr && done < count; element = element->next) {
        if (offset >= element->length) {
            offset -= element->length;
            continue;
        }
        const size_t piece = std::min(count - done, element->length - offset);
        copy(element, offset, done, piece);
        done += piece;
        offset = 0;
    }
    return done;
}

}  // namespace

BufChainElement* baseLib_BufChainNewRef(const void* data, size_t length, BufKind kind) {
    BufChainElement* element = osHeap_New<BufChainElement>();
    element->data = static_cast<uint8_t*>(const_cast<void*>(data));
    element->totalLength = element->length = checkedLength(length);
    element->kind = kind;
    return element;
}

BufChainElement* baseLib_BufChainNewCopy(const void* source, size_t length) {
    void* data = osHeap_Calloc(1, checkedLength(length));
    if (length > 0) memcpy(data, source, length);
    return baseLib_BufChainNewRef(data, length, BUF_OWNED);
}

void baseLib_BufChainElementFree(BufChainElement* element) {
    if (element == nullptr) return;
    if (element->kind == BUF_OWNED) osHeap_Free(element->data);
    osHeap_Free(element);
}

void baseLib_BufChainFreeAll(BufChainElement* chain) {
    while (chain != nullptr) {
        BufChainElement* next = chain->next;
        baseLib_BufChainElementFree(chain);
        chain = next;
    }
}

BufChainElement* baseLib_BufChainConcat(BufChainElement* chain, BufChainElement* tail) {
    if (chain == nullptr || tail == nullptr) return chain;
    checkedLength(size_t{chain->totalLength} + tail->totalLength);
    BufChainElement* last = chain;
    for (BufChainElement* element = chain; element != nullptr; element = element->next) {
        element->totalLength += tail->totalLength;
        last = element;
    }
    last->next = tail;
    return chain;
}

BufChainElement* baseLib_BufChainTrimTail(BufChainElement* chain, size_t count) {
    const size_t total = baseLib_BufChainTotalLength(chain);
    if (count >= total) return chain;
    size_t keep = total - count;
    BufChainElement** place = &chain;
    while ((*place)->length < keep) {
        keep -= (*place)->length;
        (*place)->totalLength -= static_cast<uint16_t>(count);
        place = &(*place)->next;
    }
    BufChainElement* last = *place;
    if (last->length > keep) {
        *place = baseLib_BufChainNewCopy(last->data, keep);
        baseLib_BufChainFreeAll(last);
    } else {
        baseLib_BufChainFreeAll(last->next);
        last->next = nullptr;
        last->totalLength = last->length;
    }
    return chain;
}

size_t baseLib_BufChainCopyOut(const BufChainElement* chain, void* destination, size_t count,
                               size_t offset) {
    if (chain == nullptr) {
        sysErr_Record(398);
        return 0;
    }
    return forRange(chain, count, offset,
                    [=](const BufChainElement* element, size_t start, size_t done, size_t piece) {
                        memcpy(static_cast<uint8_t*>(destination) + done, element->data + start,
                               piece);
                    });
}

size_t baseLib_BufChainCopyIn(BufChainElement* chain, const void* source, size_t count,
                              size_t offset) {
    if (chain == nullptr) {
        sysErr_Record(480);
        return 0;
    }
    return forRange(chain, count, offset,
                    [=](BufChainElement* element, size_t start, size_t done, size_t piece) {
                        if (element->kind == BUF_READ_ONLY) sysErr_FatalStop(element->kind);
                        memcpy(element->data + start, static_cast<const uint8_t*>(source) + done,
                               piece);
                    });
}

size_t baseLib_BufChainTotalLength(const BufChainElement* chain) {
    if (chain != nullptr) return chain->totalLength;
    sysErr_Record(557);
    return 0;
}
