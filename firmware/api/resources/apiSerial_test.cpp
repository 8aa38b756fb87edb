#include "api/resources/apiSerial.h"

#include <gtest/gtest.h>

#include "bluetooth/devices/btManager.h"
#include "hal/serial/serialChannels.h"
#include "personality/pages.h"
#include "sim/sim.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simClient.h"

TEST(ApiSerial, SetsPortsUpAndJoinsThemWithTheirSockets) {
    constexpr char REFUSED[] = "4.00 Decode serial port settings error";
    constexpr uint32_t AUX = 1;
    struct Step {
        api_SerialPortSettings settings;
        std::string answer;
        SerialSpeed speed;
        FlowControl flowControl;
    };
    const auto setting = [](uint32_t speed, uint32_t flowControl) {
        return api_SerialPortSettings{true, speed, true, flowControl};
    };
    api_SerialPortSettings characters = setting(0, 2), incomplete = setting(9600, 2),
                           unknown = setting(9600, 1);
    characters.has_xon = characters.has_xoff = incomplete.has_xon = unknown.has_f7 = true;
    characters.xon = 0x141;
    characters.xoff = 'B';
    const Step steps[] = {
        {setting(19'201, 1), "2.04", SERIAL_SPEED_28800, FLOW_CONTROL_NONE},
        {setting(38'401, 7), "2.04", SERIAL_SPEED_115200, FLOW_CONTROL_NONE},
        {characters, "2.04", SERIAL_SPEED_1200, FLOW_CONTROL_XON_XOFF},
        {setting(115'201, 1), REFUSED, SERIAL_SPEED_1200, FLOW_CONTROL_XON_XOFF},
        {setting(9600, 0), REFUSED, SERIAL_SPEED_1200, FLOW_CONTROL_XON_XOFF},
        {incomplete, REFUSED, SERIAL_SPEED_1200, FLOW_CONTROL_XON_XOFF},
        {unknown, REFUSED, SERIAL_SPEED_1200, FLOW_CONTROL_XON_XOFF},
    };
    ASSERT_EQ(sim_Boot(~0u, [] { sim_StartDatabases(pages_Default()); }), SIM_FINISHED);
    const SimEnd end = sim_Boot(~0u, [&] {
        sim_StartRadio();
        sim_RunFor(2000);
        SimClient client;
        EXPECT_FALSE(periph_ChannelBusy(AUX));
        for (const Step& step : steps) {
            SCOPED_TRACE(&step - steps);
            EXPECT_EQ(client.put("serial/v0?port=AUXILIARY", sim_Encoded(step.settings)),
                      step.answer);
            UartConfig config;
            dev_GetConfig(periph_ChannelDevice(AUX), &config);
            EXPECT_EQ(config.speed, step.speed);
            EXPECT_EQ(config.flowControl, step.flowControl);
        }
        EXPECT_NE(periph_BridgeContext(AUX), nullptr);
        const auto info = sim_Decoded<api_SerialPortInfo>(client.get("serial/v0?port=AUX"));
        EXPECT_EQ(info.speed, 1200u);
        EXPECT_EQ(info.flow_control, 2);
        EXPECT_EQ(info.xon, 'A');
        EXPECT_EQ(info.xoff, 'B');
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

TEST(ApiSerial, APortOfTheRadiosOwnIsRefusedFromItsStartOn) {
    sim_MakeRadio(pages_Default());
    const SimEnd end = sim_Boot(~0u, [] {
        sim_StartRadio();
        SimClient client;
        EXPECT_EQ(client.put("serial/v0?port=ACC",
                             sim_Encoded(api_SerialPortSettings{true, 9600, true, 1})),
                  "4.04 port not available");
        sim_RunFor(3000);
        EXPECT_TRUE(periph_ChannelOwner(SERIAL_OWNER_SERIAL_COMMANDS, 0));
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

TEST(ApiSerial, APortThatBluetoothTakesAtThatMomentIsRefused) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        static SimClient client;
        sim_RunFor(5000);
        osMsg_PostCall(TASK_ID_PERS, [] {
            osMsg_PostCall(TASK_ID_PERS, [] { osTask_SleepMs(100); });  // as it waits for the flash
            client.send({.method = COAP_PUT,
                         .path = "serial/v0?port=AUX",
                         .payload = sim_Encoded(api_SerialPortSettings{true, 9600, true, 1})});
            EXPECT_TRUE(btMgr_StartPeerSearch());
        });
        sim_RunFor(3000);
        EXPECT_EQ(client.heard(), "ACK 0.00, CON 5.03 Bluetooth has the port");
    }));
}
