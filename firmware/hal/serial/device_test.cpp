#include "hal/serial/device.h"

#include <gtest/gtest.h>

#include <string>

namespace {

struct TextDevice : DeviceObject {
    std::string text;
};

uint16_t writeText(DeviceObject* device, const void* data, uint32_t length) {
    static_cast<TextDevice*>(device)->text.append(static_cast<const char*>(data), length);
    return static_cast<uint16_t>(length);
}

void callAtOnce(DeviceObject* device, uint16_t, DeviceCallback callback) {
    callback(device->context);
}

constexpr DeviceOps ops{.write = writeText, .setTxCallback = callAtOnce};

uintptr_t calledWith;

}  // namespace

TEST(Device, ASimpleDriverNeedsFewOperations) {
    TextDevice device;
    dev_Init(&device, 7, &ops);
    UartConfig config{.speed = SERIAL_SPEED_460800};
    dev_SetConfig(&device, config);
    dev_GetConfig(&device, &config);
    EXPECT_EQ(config.speed, SERIAL_SPEED_19200);
    EXPECT_EQ(dev_Context(&device), 7u);
    EXPECT_EQ(dev_WriteBlocking(&device, "now", 3), 3);
    EXPECT_EQ(device.text, "now");
    dev_SetTxCallback(&device, DEVICE_WHEN_ALL_SENT,
                      [](uintptr_t context) { calledWith = context; });
    EXPECT_EQ(calledWith, 7u);
}

TEST(Device, MisuseStopsTheRadio) {
    TextDevice device;
    dev_Init(&device, 7, &ops);
    EXPECT_DEATH(dev_RxAvailable(&device), "");  // the driver has no such operation
    EXPECT_DEATH(dev_SetTxCallback(&device, 1201, [](uintptr_t) {}), "");
    device.tag = 0;
    EXPECT_DEATH(dev_Write(&device, "now", 3), "");
    EXPECT_DEATH(dev_Write(nullptr, "now", 3), "");
}
