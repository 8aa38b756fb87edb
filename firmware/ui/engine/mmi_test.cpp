#include "ui/engine/mmi.h"

#include <gtest/gtest.h>

#include <string>

#include "hal/board/spi.h"
#include "pers/interface/bluetoothMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "personality/pages.h"
#include "sim/sim.h"

namespace {

std::string heard;

void onKey(const TransmitKey& key) {
    heard += (key.pressed ? "key on " : "key off ") + std::to_string(key.source) + " ";
    EXPECT_EQ(key.senderHost, 2);
}
constexpr MsgRow messages[] = {
    on<PowerDownReady::ID, [] { heard += "ready "; }>,
    on<TransmitKey::ID, onKey>,
    on<BluetoothRequest::ID, [] { heard += "bluetooth "; }>,
    on<ChannelDialAnswer::ID, [] { heard += "dial "; }>,
    on<PERS_REQUEST_REFRESH, [] { heard += "refresh "; }>,
};

template <class M>
void tell(M message) {
    osMsg_Send(TASK_ID_UIMMI_ENGINE, message);
}
void talk(uint32_t released, uint8_t host = 0) {
    TalkRequest request{.released = released, .source = TALK_SOURCE_ACCESSORY};
    request.senderHost = host;
    tell(request);
}

}  // namespace

TEST(Mmi, AnswersWhatTheRadioWaitsFor) {
    spi_Init();
    sim_StartDatabases(pages_Default());
    sim_StartTask(TASK_ID_PERS, osMsg_Dispatch<messages>);
    sim_StartTask(TASK_ID_UIMMI_ENGINE);
    const struct {
        void (*tell)();
        std::string heard;
    } steps[] = {
        {[] { talk(0); }, ""},  // the radio isn't in operation yet
        {[] { tell(ModeNotice{.mode = MODE_STATUS_RESTRICTED}); }, ""},
        {[] { tell(ModeEntered{.status = MODE_READY}); }, ""},
        {[] { tell(ModeNotice{.mode = MODE_STATUS_CONVENTIONAL}); }, ""},
        {[] { tell(ModeEntered{.status = 2}); }, ""},
        {[] { tell(ModeEntered{.status = MODE_READY}); }, "refresh bluetooth "},
        {[] { tell(ModeEntered{.status = MODE_READY}); }, ""},
        {[] { talk(0); }, "key on 1 "},
        {[] { talk(1); }, "key off 1 "},
        {[] { talk(0, 2); }, ""},  // its own key comes back
        {[] { tell(ChannelDial{.zone = 1, .channel = 7}); }, "dial "},
        {[] { tell(RestartRequest{.reason = 1}); }, "ready "},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        heard.clear();
        step.tell();
        EXPECT_EQ(heard, step.heard);
    }
}
