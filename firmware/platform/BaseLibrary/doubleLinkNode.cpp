#include "platform/BaseLibrary/doubleLinkNode.h"

#include "platform/sysErr.h"

namespace {

// The record names the place that called the list; the log says what was wrong.
[[noreturn]] void stop(const void* caller, const char* condition, const doubleLinkNode* node) {
    sysErr_LogText(condition);
    sysErr_FatalStopAt(caller, reinterpret_cast<uintptr_t>(node),
                       reinterpret_cast<uintptr_t>(condition));
}

void check(const void* caller, const doubleLinkNode* start) {
    const char* condition = doubleLinkNode_CheckList(start);
    if (condition != nullptr) stop(caller, condition, start);
}

// Between two neighbours.
void link(doubleLinkNode* prev, doubleLinkNode* node, doubleLinkNode* next) {
    node->prev = prev;
    node->next = next;
    next->prev = node;
    prev->next = node;
}

}  // namespace

[[gnu::noinline]] void doubleLinkNode_Init(doubleLinkNode* head) {
    *head = {head, head};
    check(__builtin_return_address(0), head);
}

[[gnu::noinline]] void doubleLinkNode_InsertAfter(doubleLinkNode* position, doubleLinkNode* node) {
    link(position, node, position->next);
    check(__builtin_return_address(0), position);
}

[[gnu::noinline]] void doubleLinkNode_InsertBefore(doubleLinkNode* position, doubleLinkNode* node) {
    link(position->prev, node, position);
    check(__builtin_return_address(0), position);
}

[[gnu::noinline]] void doubleLinkNode_Remove(doubleLinkNode* node) {
    const void* caller = __builtin_return_address(0);
    if (node->next == node) stop(caller, "node->next != node", node);
    if (node->prev == node) stop(caller, "node->prev != node", node);
    node->prev->next = node->next;
    node->next->prev = node->prev;
    check(caller, node->prev);
    check(caller, node->next);
    *node = {};
}

[[gnu::noinline]] bool doubleLinkNode_IsEmpty(const doubleLinkNode* head) {
    check(__builtin_return_address(0), head);
    return head->next == head;
}

size_t doubleLinkNode_Count(const doubleLinkNode* head) {
    size_t count = 0;
    for (const doubleLinkNode* node = head->next; node != head; node = node->next) {
        if (++count == DOUBLE_LINK_NODE_MAX_LIST) break;
    }
    return count;
}

const char* doubleLinkNode_CheckList(const doubleLinkNode* start) {
    const doubleLinkNode* previous = start;
    for (size_t count = 0; count != DOUBLE_LINK_NODE_MAX_LIST; count++) {
        const doubleLinkNode* current = previous->next;
        if (current->prev != previous) return "current->prev == previous";
        if (current == start) return nullptr;
        previous = current;
    }
    return "count != DOUBLE_LINK_NODE_MAX_LIST";
}
