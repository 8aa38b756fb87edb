#include "cp/channel/presentChannel.h"

#include <gtest/gtest.h>

TEST(RadioSvc, AsksOneProviderAfterTheOther) {
    EXPECT_EQ(radioSvc_QueryProviderValue16(), PROVIDER_VALUE_NONE);
    radioSvc_SetDefaultValue16(1);
    EXPECT_EQ(radioSvc_QueryProviderValue16(), 1);
    radioSvc_SetGetterHook([]() -> uint16_t { return 2; });
    EXPECT_EQ(radioSvc_QueryProviderValue16(), 2);
    static bool has = true;
    radioSvc_SetQueryHook([](uint16_t* value) { return *value = 3, has; });
    EXPECT_EQ(radioSvc_QueryProviderValue16(), 3);
    has = false;
    EXPECT_EQ(radioSvc_QueryProviderValue16(), 2);
}
