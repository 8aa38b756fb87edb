// Circular lists of nodes that stand inside their owners' records. Each change checks the whole
// list, so a broken link stops the radio where it broke; lists are short, 99 elements at most.
#pragma once
#include <cstddef>

struct doubleLinkNode {  // a head or an element; both null: an element in no list
    doubleLinkNode* prev;
    doubleLinkNode* next;
};

constexpr size_t DOUBLE_LINK_NODE_MAX_LIST = 100;  // with the head

void doubleLinkNode_Init(doubleLinkNode* head);
void doubleLinkNode_InsertAfter(doubleLinkNode* position, doubleLinkNode* node);
void doubleLinkNode_InsertBefore(doubleLinkNode* position, doubleLinkNode* node);
void doubleLinkNode_Remove(doubleLinkNode* node);
bool doubleLinkNode_IsEmpty(const doubleLinkNode* head);
size_t doubleLinkNode_Count(const doubleLinkNode* head);
// Null: sound; else the condition that failed.
const char* doubleLinkNode_CheckList(const doubleLinkNode* start);
