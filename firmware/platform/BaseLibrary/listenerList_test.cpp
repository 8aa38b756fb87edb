#include "platform/BaseLibrary/listenerList.h"

#include <gtest/gtest.h>

#include <string>

namespace {

ListenerList<3, char> listeners;
std::string trace;

void hear(char sound) { trace += sound; }
void hearFirst(char) { trace += '1'; }
void hearOnce(char) {
    trace += 'o';
    listenerList_Remove(listeners, hearOnce);
}

}  // namespace

TEST(ListenerList, CallsEachListenerOnceByRank) {
    EXPECT_TRUE(listenerList_Add(listeners, hearOnce, 1));
    EXPECT_TRUE(listenerList_Add(listeners, hear, 1));
    EXPECT_TRUE(listenerList_Add(listeners, hearFirst));
    EXPECT_FALSE(listenerList_Add(listeners, hear));
    listenerList_Call(listeners, 'a');
    listenerList_Call(listeners, 'b');
    EXPECT_EQ(trace, "1oa1b");
    EXPECT_FALSE(listenerList_Remove(listeners, hearOnce));
}
