#include "cp/channel/presentChannel.h"

#include <gtest/gtest.h>

TEST(RadioSvc, AsksOneProviderAfterTheOther) {
    EXPECT_EQ(radioSvc_QueryProviderValue16(), ENTRY_NONE);
    radioSvc_SetDefaultValue16(1);
    EXPECT_EQ(radioSvc_QueryProviderValue16(), 1);
    radioSvc_SetGetterHook([]() -> ChannelEntry { return 2; });
    EXPECT_EQ(radioSvc_QueryProviderValue16(), 2);
    static bool has = true;
    radioSvc_SetQueryHook([](ChannelEntry* value) { return *value = 3, has; });
    EXPECT_EQ(radioSvc_QueryProviderValue16(), 3);
    has = false;
    EXPECT_EQ(radioSvc_QueryProviderValue16(), 2);
}
