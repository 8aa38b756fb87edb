#include "service/handlers/cmdIdentity.h"

#include <iterator>

#include "hal/serial/serialChannels.h"
#include "platform/osTimer.h"
#include "platform/osVersion.h"
#include "service/testmode/commandTable.h"
#include "storage/config/paramEdit.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t SPEED_SETTLES_MS = 500;  // the technician changes his terminal's as well

constinit struct { SoftTimer* speedSettles; } self{};

void answerNumber(TestCommandResult& result, uint32_t number) {
    sidata_Init(result.values, sidata_FLAVOUR_INT_32S);
    sidata_AppendSigned(result.values, static_cast<int32_t>(number));
    result.status = TEST_STATUS_OK;
}

void answerText(TestCommandResult& result, const char* text) {
    sidata_SetText(result.values, text);
    result.status = TEST_STATUS_OK;
}

void onSpeedSettled() {
    osTimer_Delete(&self.speedSettles);
    cmdText_SendReplyToConsole(sidata_ReplyNew(SICCTM_CMD_ID_SWITCH_PORT_FUNCTION));
}

void awaitSpeed(uint32_t, SerialSpeed) {
    if (!self.speedSettles) self.speedSettles = osTimer_CreateFunction(onSpeedSettled);
    osTimer_Start(self.speedSettles, SPEED_SETTLES_MS);
}

}  // namespace

void cmdIdentity_PortSpeed(const TestCommandBlock& command, TestCommandResult& result) {
    constexpr SerialSpeed speeds[] = {SERIAL_SPEED_19200, SERIAL_SPEED_115200, SERIAL_SPEED_28800,
                                      SERIAL_SPEED_460800};
    const uint32_t channel = periph_FindOwnerChannels(SERIAL_OWNER_CONSOLE).first;
    if (channel == SERIAL_CHANNEL_NONE) {
        result.status = TEST_STATUS_REFUSED;
        return;
    }
    const auto speed = static_cast<size_t>(sidata_GetSigned(command.parameters, 0));
    periph_PostSetSpeed(channel, SERIAL_OWNER_CONSOLE, speeds[speed], awaitSpeed);
    result.status = TEST_STATUS_OK;
    result.final = false;
}

void cmdIdentity_FactoryNumber(const TestCommandBlock&, TestCommandResult& result) {
    answerNumber(result, flash_FactoryValue());
}
void cmdIdentity_ProgrammedNumber(const TestCommandBlock&, TestCommandResult& result) {
    answerNumber(result, paramDb_Db3Value());
}

void cmdIdentity_BuildDate(const TestCommandBlock&, TestCommandResult& result) {
    char date[9];
    answerText(result, flash_CopyFactoryId8(date) ? date : "No valid radio build date.");
}
void cmdIdentity_SoftwareVersion(const TestCommandBlock&, TestCommandResult& result) {
    answerText(result, baseLib_VersionString());
}
void cmdIdentity_RadioStandard(const TestCommandBlock&, TestCommandResult& result) {
    answerText(result, "DMR");
}

void cmdIdentity_OptionWord(const TestCommandBlock&, TestCommandResult& result) {
    sidata_Init(result.values, sidata_FLAVOUR_INT_32U);
    sidata_AppendUnsigned(result.values, 0);
    result.status = TEST_STATUS_OK;
}
void cmdIdentity_Unavailable(const TestCommandBlock&, TestCommandResult& result) {
    result.status = TEST_STATUS_REFUSED;
}
void cmdIdentity_BoardName(const TestCommandBlock&, TestCommandResult& result) {
    answerText(result, flash_BoardName());
}

// The bytes as the flash chip has them: the low one of each word comes first.
void cmdIdentity_UniqueId(const TestCommandBlock&, TestCommandResult& result) {
    sidata_Init(result.values, sidata_FLAVOUR_INT_8U);
    for (int shift = 48; shift >= 0; shift -= 16) {
        const auto word = static_cast<uint16_t>(flash_UniqueId() >> shift);
        sidata_AppendByteOrStop(result.values, static_cast<uint8_t>(word));
        sidata_AppendByteOrStop(result.values, static_cast<uint8_t>(word >> 8));
    }
    result.status = TEST_STATUS_OK;
}

void cmdIdentity_DeviceList(const TestCommandBlock& command, TestCommandResult& result) {
    TestCommandReply* list = sidata_ReplyNew(command.commandId);
    sidata_PrintfText(list->result.values, "Device Mac Type  Present\r%6u %3u %5s Y", 0u,
                      unsigned{UNIT_VARIANT_RADIO}, "Torso");
    list->result.final = false;
    cmdText_SendReplyToConsole(list);
    result.status = TEST_STATUS_OK;
}
