#include "platform/BaseLibrary/doubleLinkNode.h"

#include <gtest/gtest.h>

TEST(DoubleLinkNode, KeepsItsElementsInOrder) {
    doubleLinkNode head, a{}, b{}, c{};
    doubleLinkNode_Init(&head);
    EXPECT_TRUE(doubleLinkNode_IsEmpty(&head));
    doubleLinkNode_InsertBefore(&head, &c);
    doubleLinkNode_InsertAfter(&head, &a);
    doubleLinkNode_InsertAfter(&a, &b);
    EXPECT_EQ(doubleLinkNode_Count(&head), 3u);
    EXPECT_EQ(head.next, &a);
    EXPECT_EQ(a.next, &b);
    EXPECT_EQ(head.prev, &c);
    for (doubleLinkNode* node : {&b, &a, &c}) {
        doubleLinkNode_Remove(node);
        EXPECT_EQ(node->next, nullptr);
        EXPECT_EQ(node->prev, nullptr);
    }
    EXPECT_TRUE(doubleLinkNode_IsEmpty(&head));
}

TEST(DoubleLinkNode, HoldsAtMost99Elements) {
    static doubleLinkNode head, nodes[100];
    doubleLinkNode_Init(&head);
    for (int i = 0; i < 99; i++) doubleLinkNode_InsertBefore(&head, &nodes[i]);
    EXPECT_EQ(doubleLinkNode_CheckList(&nodes[50]), nullptr);
    EXPECT_DEATH(doubleLinkNode_InsertBefore(&head, &nodes[99]), "");
}

TEST(DoubleLinkNode, FindsABrokenLinkFromEveryNode) {
    doubleLinkNode nodes[4];
    doubleLinkNode_Init(&nodes[0]);
    for (int i = 1; i < 4; i++) doubleLinkNode_InsertBefore(&nodes[0], &nodes[i]);
    for (doubleLinkNode& broken : nodes) {
        doubleLinkNode* const right = std::exchange(broken.prev, &broken);
        for (doubleLinkNode& start : nodes) {
            EXPECT_STREQ(doubleLinkNode_CheckList(&start), "current->prev == previous");
        }
        broken.prev = right;
    }
    doubleLinkNode alone;
    doubleLinkNode_Init(&alone);
    EXPECT_DEATH(doubleLinkNode_Remove(&alone), "");
}
