#include "service/testmode/commandTable.h"

#include "bluetooth/devices/btTest.h"
#include "cp/channel/channelBusy.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/speaker/outputProfile.h"
#include "cp/speaker/rxUnmute.h"
#include "dmr/mac/dmrMacTest.h"
#include "gps/receiver/gpsConsole.h"
#include "hal/board/accel.h"
#include "hal/board/adc.h"
#include "hal/board/boardId.h"
#include "hal/board/boardPorts.h"
#include "hal/board/gpio.h"
#include "hal/board/sysTime.h"
#include "hal/controls/accessory.h"
#include "hal/controls/boardInputs.h"
#include "hal/controls/lcd.h"
#include "hal/dsp/ctcssDcs.h"
#include "hal/dsp/dspCommands.h"
#include "otap/update/otapConsole.h"
#include "pers/core/testEntry.h"
#include "rf/receiver/rxCurves.h"
#include "rf/receiver/rxLevel.h"
#include "rf/synth/baseband.h"
#include "service/handlers/cmdAudio.h"
#include "service/handlers/cmdCalibration.h"
#include "service/handlers/cmdChannel.h"
#include "service/handlers/cmdDsp.h"
#include "service/handlers/cmdIdentity.h"
#include "service/handlers/cmdKill.h"
#include "service/handlers/cmdLines.h"
#include "service/handlers/cmdLogs.h"
#include "service/handlers/cmdModem.h"
#include "service/handlers/cmdReceiver.h"
#include "service/handlers/cmdRegisters.h"
#include "service/handlers/cmdSynth.h"
#include "service/handlers/cmdTaps.h"
#include "service/handlers/cmdTones.h"
#include "service/handlers/cmdTransmitter.h"
#include "service/handlers/cmdVoice.h"
#include "service/testmode/testCommands.h"
#include "storage/files/fsConsole.h"
#include "storage/flash/clientRegion.h"
#include "trunking/system/huntTrace.h"

namespace {

constexpr TaskId PERS = TASK_ID_PERS;
constexpr TaskId CP = TASK_ID_CP;

constexpr TestCommand commands[] = {
    {10, SICCTM_CMD_ID_MPT_MODEM_TEST, CP, "- | num 0..1 + words 0..32 | num 2..6 + words 0..0",
     cmdModem_TestSet},
    {11, SICCTM_CMD_ID_SWITCH_PORT_FUNCTION, PERS, "[0..3]", cmdIdentity_PortSpeed},
    {15, SICCTM_CMD_ID_DSP_FUNCTIONS_STOP, CP, "-", cctm_Call<subSig_SuspendAll>},
    {16, SICCTM_CMD_ID_RESTART_DSP_FUNCTION, CP, "-", cmdTones_ResumeSubAudible},
    {17, SICCTM_CMD_ID_DSP_FUNCTION_A_RESULT, CP, "-", cmdTones_IsDecoded},
    {18, SICCTM_CMD_ID_SERVICE_MODE_ON, CP, "-", cctm_Call<accPath_Engage>},
    {19, SICCTM_CMD_ID_SERVICE_MODE_OFF, CP, "-", cctm_Call<accPath_Disengage>},
    {20, SICCTM_CMD_ID_ARBITRATION_MODE_1, CP, "-",
     cctm_Call<rxUnmute_SetOverride, UNMUTE_FORCED_MUTE>},
    {21, SICCTM_CMD_ID_ARBITRATION_MODE_2, CP, "-",
     cctm_Call<rxUnmute_SetOverride, UNMUTE_FORCED_OPEN>},
    {22, SICCTM_CMD_ID_AUDIO_REQUEST_SET, CP, "-",
     cctm_Call<radioSvc_RouteActivityIf, ROUTE_ADD, ROUTE_BY_TEST>},
    {23, SICCTM_CMD_ID_AUDIO_REQUEST_CLEAR, CP, "-",
     cctm_Call<radioSvc_RouteActivityIf, ROUTE_REMOVE, ROUTE_BY_TEST>},
    {24, SICCTM_CMD_ID_SERVICE_RELEASE_A, CP, "-", cmdAudio_Monitor},
    {25, SICCTM_CMD_ID_TX_KEYED_STATE, CP, "-", cctm_Show<bool, chanStat_IsBusy>},
    {26, SICCTM_CMD_ID_SERVICE_RELEASE_B, CP, "-", cmdAudio_Monitor},
    {30, SICCTM_CMD_ID_TX_INHIBIT_ON, CP, "-", cmdTransmitter_InhibitOn},
    {31, SICCTM_CMD_ID_TX_INHIBIT_OFF, CP, "-", cmdTransmitter_InhibitOff},
    {32, SICCTM_CMD_ID_CP_REQUEST_1805, CP, "-", cmdChannel_EndTransmissions},
    {33, SICCTM_CMD_ID_TEST_TRANSMIT, CP, "- | n | 2xn", cmdTransmitter_Transmit},
    {39, SICCTM_CMD_ID_NETWORK_TASK_CALL, CP, "f", cmdLines_NetworkCall},
    {40, SICCTM_CMD_ID_LOW_VOLTAGE_SHUTDOWN_OVERRIDE, CP, "- | f", cmdLines_LowSupply},
    {44, SICCTM_CMD_ID_REFERENCE_TRIM, CP, "- | [-32768..32767]", cmdLines_AdcOffset},
    {45, SICCTM_CMD_ID_REFERENCE_TRIM_ALT, CP, "- | [-1000..1000]", cmdLines_Unsupported},
    {46, SICCTM_CMD_ID_ADC_CHANNEL_2_AVERAGE, CP, "-", cmdLines_Supply},
    {47, SICCTM_CMD_ID_ADC_AVERAGE, CP, "- | n", cmdTransmitter_Temperature},
    {49, SICCTM_CMD_ID_DSP_PEAK_LOAD, CP, "- | [0..65535]", cmdDsp_Load},
    {50, SICCTM_CMD_ID_INPUT_REPORTS, CP, "[0..1]", inp_TestCommand},
    {52, SICCTM_CMD_ID_DISPLAY_PATTERN, CP, "[0..11]", hal_TestCmd1C},
    {63, SICCTM_CMD_ID_RX_STATUS_WORD, CP, "-", cctm_Show<int16_t, rf_GetRxLevelOffset>},
    {64, SICCTM_CMD_ID_RX_STATUS_WORD_2, CP, "-", cctm_Show<int16_t, rf_GetRxLevelOffset>},
    {70, SICCTM_CMD_ID_RX_MODE_FLAG_A, CP, "[0..2]", cmdReceiver_Switch},
    {72, SICCTM_CMD_ID_LOCK_DETECT_STATUS, CP, "-", cmdSynth_LockStatus},
    {73, SICCTM_CMD_ID_LOCK_DETECT_REPORT, CP, "f", cmdSynth_LockReports},
    {74, SICCTM_CMD_ID_AUDIO_PATH_SELECT, CP, "n | n n", cmdAudio_Output},
    {84, SICCTM_CMD_ID_CHANNEL_WORD_2, CP, "-", cmdChannel_Bandwidth},
    {85, SICCTM_CMD_ID_CHANNEL_WORD_1, CP, "-", cmdChannel_Bandwidth},
    {86, SICCTM_CMD_ID_CHANNEL_WORD_0, CP, "-", cmdChannel_Bandwidth},
    {87, SICCTM_CMD_ID_TX_TEST_MODE, CP, "- | [0..3]", cmdReceiver_SquelchMode},
    {88, SICCTM_CMD_ID_TX_POWER_SELECT, CP, "- | [0..2]", cmdReceiver_SquelchPreset},
    {93, SICCTM_CMD_ID_FACTORY_NUMBER, PERS, "-", cmdIdentity_FactoryNumber},
    {94, SICCTM_CMD_ID_PROGRAMMED_NUMBER, PERS, "-", cmdIdentity_ProgrammedNumber},
    {95, SICCTM_CMD_ID_BUILD_DATE, PERS, "-", cmdIdentity_BuildDate},
    {96, SICCTM_CMD_ID_SOFTWARE_VERSION, PERS, "-", cmdIdentity_SoftwareVersion},
    {101, SICCTM_CMD_ID_SET_FREQUENCY, CP, "2x[50000000..1000000000] [0..1] | [50..1000000000]",
     cmdChannel_Frequency},
    {110, SICCTM_CMD_ID_SERVICE_BYTE, CP, "[0..255]", cmdAudio_Volume},
    {111, SICCTM_CMD_ID_LEVEL_5, CP, "-", cmdLines_Knob},
    {114, SICCTM_CMD_ID_TX_CAL_VALUE_A, CP, "- | [0..1023]", cmdTransmitter_PowerValue},
    {115, SICCTM_CMD_ID_TX_CAL_VALUE_B, CP, "- | [0..255]", cmdTransmitter_PowerValue},
    {117, SICCTM_CMD_ID_FE_TUNE_SWEEP, CP,
     "[50000000..1000000000] 2xn | [50000000..1000000000] n | [50000000..1000000000]",
     cmdReceiver_Sweep},
    {118, SICCTM_CMD_ID_TX_DIRECT_LEVEL, CP, "- | [0..255]", cmdReceiver_SquelchNoise},
    {119, SICCTM_CMD_ID_TX_POWER_CAL_POINT, CP, "2x[-32768..32767]", cmdReceiver_SquelchLevel},
    {130, SICCTM_CMD_ID_RADIO_STANDARD, PERS, "-", cmdIdentity_RadioStandard},
    {131, SICCTM_CMD_ID_OPTION_WORD, PERS, "-", cmdIdentity_OptionWord},
    {132, SICCTM_CMD_ID_UNAVAILABLE_INFO, PERS, "-", cmdIdentity_Unavailable},
    {133, SICCTM_CMD_ID_BOARD_NAME, PERS, "-", cmdIdentity_BoardName},
    {134, SICCTM_CMD_ID_FACTORY_DERIVED_ID, PERS, "-", cmdIdentity_UniqueId},
    {137, SICCTM_CMD_ID_DSP_QUERY, CP, "-", cmdDsp_Query},
    {138, SICCTM_CMD_ID_AUDIO_MODE, CP, "[0..3]", cmdAudio_OutputMode},
    {150, SICCTM_CMD_ID_DSP_LINK_STATISTICS, CP, "- | [0..1]", cmdDsp_LinkStatistics},
    {151, SICCTM_CMD_ID_CALENDAR_TIME, CP, "line", sysTime_TestCommand},
    {203, SICCTM_CMD_ID_ERROR_LOG_CONTROL, PERS, "- | [0..2]", cmdLogs_ErrorLog},
    {204, SICCTM_CMD_ID_ERROR_TESTS, PERS, "- | n", cmdLogs_ErrorTests},
    {205, SICCTM_CMD_ID_ERASE_PERSISTENT_STORE, PERS, "-", cmdLogs_ResetStore},
    {206, SICCTM_CMD_ID_STACK_HEAP_USE, PERS, "-", cmdLogs_StackUse},
    {207, SICCTM_CMD_ID_STACK_HEAP_USE_RESET, PERS, "-", cmdLogs_ResetStackUse},
    {208, SICCTM_CMD_ID_RESERVED_208, PERS, "-"},
    {209, SICCTM_CMD_ID_RESERVED_209, PERS, "-"},
    {296, SICCTM_CMD_ID_RF_MEASUREMENT, CP, "- | [0..1023]", cmdTransmitter_LevelPulse},
    {297, SICCTM_CMD_ID_TCXO_CAL, CP, "n | 2xn", cmdCalibration_Crystal},
    {298, SICCTM_CMD_ID_TX_VCO_DEV_CAL, CP, "n", cmdCalibration_Deviation},
    {299, SICCTM_CMD_ID_CAL_UNSUPPORTED_299, CP, "n", cmdCalibration_Unsupported},
    {300, SICCTM_CMD_ID_TCXO_CAL_VERIFY, CP, "- | n | 2xn", cmdCalibration_VerifyCrystal},
    {301, SICCTM_CMD_ID_CAL_TABLE_A, CP, "[0..0] [0..255] | [1..1]",
     cmdCalibration_LineCoefficients},
    {302, SICCTM_CMD_ID_VCO_CAL, CP, "[0..0] [0..255] | [1..1]", cmdCalibration_Gains},
    {303, SICCTM_CMD_ID_CHANNEL_WORD, CP, "[1..5] | [1..2] n | [3..3] 2xn", cmdChannel_Bandwidth},
    {304, SICCTM_CMD_ID_TX_CAL_VALUE_C, CP, "- | [0..255]", cmdTransmitter_PowerValue},
    {305, SICCTM_CMD_ID_ADC_CHANNEL_3, CP, "-",
     cctm_Show<uint16_t, adc_ReadChannel, ADC_VCO_TUNE, ADC_INPUT_MV, true>},
    {306, SICCTM_CMD_ID_RESERVED_306, CP, "[0..65535]", cmdRegisters_Nothing},
    {308, SICCTM_CMD_ID_ACCESSORY_FUNCTIONS, CP, "{AUDIO-A} [0..2]", cmdAudio_ReceiveFilter},
    {309, SICCTM_CMD_ID_ACCESSORY_FUNCTIONS_2, CP, "{AUDIO-B} [0..1]", cmdAudio_TransmitFilter},
    {313, SICCTM_CMD_ID_CONVERTER_2_MEAN, CP, "[-32768..32767]", cmdReceiver_GainMean},
    {318, SICCTM_CMD_ID_RESERVED_318, CP, "-", cctm_Reject},
    {319, SICCTM_CMD_ID_RESERVED_319, CP, "-", cctm_Reject},
    {321, SICCTM_CMD_ID_AUDIO_ROUTE, CP, "[-32768..32767]", cmdAudio_Route},
    {322, SICCTM_CMD_ID_TAP_SELECTOR_C, CP,
     "- | {TAP} [1..65535] [1..32767] | {TAP} {STREAM} [1..65535] [1..32767]", cmdTaps_SelectorC},
    {323, SICCTM_CMD_ID_TAP_CHANNEL_A, CP, "{TAP} {STREAM} | {TAP} | -", cmdTaps_Channel},
    {324, SICCTM_CMD_ID_TAP_CHANNEL_B, CP, "{TAP} {STREAM} | {TAP} | -", cmdTaps_Channel},
    {325, SICCTM_CMD_ID_INDICATORS, CP, "[0..3]", hal_TestCmd5B},
    {326, SICCTM_CMD_ID_TX_POWER_LEVEL, CP, "n | -", cmdTransmitter_PowerRow},
    {327, SICCTM_CMD_ID_BACKLIGHT, CP, "[0..1]", hal_TestCmdFB},
    {328, SICCTM_CMD_ID_CURRENT_SENSE, CP, "-", cmdTransmitter_CurrentSense},
    {329, SICCTM_CMD_ID_ADC_CHANNEL_1, CP, "-", cmdTransmitter_Sense},
    {330, SICCTM_CMD_ID_TXRX_HARDWARE_TIMER, CP, "- | 2x[-32768..32767] | [-32768..32767]",
     cmdSynth_Timer},
    {331, SICCTM_CMD_ID_TX_CAL_VALUE_D, CP, "- | [0..255]", cmdTransmitter_PowerValue},
    {332, SICCTM_CMD_ID_TX_CAL_VALUE_E, CP, "- | [0..255]", cmdTransmitter_PowerValue},
    {333, SICCTM_CMD_ID_SYNTH_PARAMETER, CP, "{RT} [0..255] | {RT} [0..255] n", cmdSynth_Setting},
    {334, SICCTM_CMD_ID_SYNTH_PIN_2, CP, "f", cmdSynth_RfSwitch},
    {335, SICCTM_CMD_ID_SYNTH_REG0_STROBE, CP, "[0..1]", cmdSynth_Strobe},
    {336, SICCTM_CMD_ID_GPIO_PIN_1, CP, "-", cctm_Show<bool, gpio_PinRead, 1>},
    {337, SICCTM_CMD_ID_TX_CAL_VALUE_B2, CP, "- | [0..255]", cmdTransmitter_PowerValue},
    {338, SICCTM_CMD_ID_SYNTH_REGISTER, CP, "- | text c4 1..340", cmdSynth_Register},
    {340, SICCTM_CMD_ID_RX_CAL_CURVES_RESET, CP, "-", cctm_Call<rf_RebuildRxCurveB>},
    {341, SICCTM_CMD_ID_RX_PIN_FACTORS_CLEAR, CP, "-", cctm_Call<rf_ClearRxV2>},
    {342, SICCTM_CMD_ID_GNSS_START, CP, "- | n | 2xn", gpsConsole_Navigation},
    {343, SICCTM_CMD_ID_GNSS_FORWARDING, CP, "- | [0..2]", gpsConsole_Forwarding},
    {344, SICCTM_CMD_ID_GNSS_COMMAND, CP, "- | [0..999] | bytes 2..128", gpsConsole_Frames},
    {345, SICCTM_CMD_ID_GPS_REPORT, CP, "[0..3]", gpsConsole_Reports},
    {346, SICCTM_CMD_ID_PERIPH_LATCH_A_ON, CP, "-", cmdAudio_Hold},
    {347, SICCTM_CMD_ID_PERIPH_LATCH_A_OFF, CP, "-", cmdAudio_Hold},
    {348, SICCTM_CMD_ID_PERIPH_LATCH_B_ON, CP, "-", cmdAudio_Hold},
    {349, SICCTM_CMD_ID_PERIPH_LATCH_B_OFF, CP, "-", cmdAudio_Hold},
    {357, SICCTM_CMD_ID_CP_TEST_TIMER, CP, "[0..13]", cmdRegisters_Nothing},
    {360, SICCTM_CMD_ID_SIBT_TEST_TRANSMIT, CP, "-", cmdTones_SendBurst},
    {361, SICCTM_CMD_ID_SIBT_ENCODER_CONFIG, CP, "- | n | 2xn", cmdTones_BurstEncoder},
    {362, SICCTM_CMD_ID_SIBT_DECODER_CONFIG, CP, "- | n | 2xn | [5..5] 2xn", cmdTones_BurstDecoder},
    {366, SICCTM_CMD_ID_DSP_FUNCTION_B1, CP, "[0..0] | [1..1] n n n n", cmdTones_Encoder},
    {367, SICCTM_CMD_ID_DSP_FUNCTION_B2, CP, "[0..0] | [1..1] n n n n", cmdTones_Encoder},
    {368, SICCTM_CMD_ID_DSP_FUNCTION_A1, CP, "[0..0] | [1..1] n n n", cmdTones_Decoder},
    {369, SICCTM_CMD_ID_DSP_FUNCTION_A2, CP, "[0..0] | [1..1] n n n", cmdTones_Decoder},
    {370, SICCTM_CMD_ID_DSP_FUNCTION_A_REPORTING, CP, "f", cmdTones_DecoderReports},
    {371, SICCTM_CMD_ID_SYNTH_CORRECTION, CP, "- | n | 2xn", cmdSynth_Correction},
    {372, SICCTM_CMD_ID_SYNTH_REG13, CP, "- | [1..3] [0..32767]", cmdSynth_Modulation},
    {373, SICCTM_CMD_ID_TX_RAMP_COEFFICIENTS, CP, "bytes 64..64", cmdSynth_Ramp},
    {374, SICCTM_CMD_ID_CONTROL_LINE_POWER, PERS, "- | n | 2xn", cmdLines_Control},
    {375, SICCTM_CMD_ID_RX_FIELD24, CP, "[0..1]", cmdReceiver_Switch},
    {376, SICCTM_CMD_ID_FE_TUNE, CP, "- | [0..3000] | 2xn", cmdReceiver_Tuning},
    {377, SICCTM_CMD_ID_RX_CAL_INDEX, CP, "-", cctm_Show<int16_t, rx_GetLastLevel>},
    {378, SICCTM_CMD_ID_RX_LEVEL_MEAN, CP, "-", cmdReceiver_Level},
    {379, SICCTM_CMD_ID_CONVERTER_2, CP, "- | [0..3000]", cmdReceiver_GainLevel},
    {380, SICCTM_CMD_ID_DSP_VALUE_3_9, CP, "- | n", cmdDsp_Deviation},
    {381, SICCTM_CMD_ID_SERVICE_STATE_REPORT, CP, "f", cmdAudio_MuteReports},
    {382, SICCTM_CMD_ID_RX_FIELD15_CLEAR, CP, "-",
     cctm_Call<rf_WriteBasebandRegMasked, BB_RX_SWITCH_15, 0>},
    {386, SICCTM_CMD_ID_RX_MODE_FLAG_B, CP, "f", cmdReceiver_Switch},
    {387, SICCTM_CMD_ID_DSP129_MEAN, CP, "-", cmdReceiver_TestValueMean},
    {388, SICCTM_CMD_ID_RX_CAL_POINTS, CP, "8xn | 10xn", cmdReceiver_GainPoints},
    {390, SICCTM_CMD_ID_RX_FIELD28, CP, "f", cmdReceiver_Switch},
    {391, SICCTM_CMD_ID_DSP_READ_77, CP, "-", cctm_Show<int16_t, dsp_Cmd77>},
    {392, SICCTM_CMD_ID_DSP_VALUE_2_8, CP, "- | [0..65535]", cmdDsp_Deviation},
    {393, SICCTM_CMD_ID_BASEBAND_REG_WRITE, CP, "[0..256] [-32768..32767]", cmdRegisters_FpgaWrite},
    {394, SICCTM_CMD_ID_BASEBAND_READBACK_SELECT, CP, "[0..256]", cmdRegisters_FpgaSelect},
    {395, SICCTM_CMD_ID_BASEBAND_READBACK, CP, "-", cmdRegisters_FpgaRead},
    {396, SICCTM_CMD_ID_DIGITAL_IO_ASSIGN, CP,
     "[3..20] [0..0] [0..1] | [3..20] [1..1] [0..1] [0..255]", cmdLines_Assign},
    {397, SICCTM_CMD_ID_DIGITAL_IO_UNASSIGN, CP, "[3..20]", cmdLines_Unassign},
    {398, SICCTM_CMD_ID_DIGITAL_IO_INFORM, CP, "[3..20] f", cmdLines_Inform},
    {399, SICCTM_CMD_ID_DIGITAL_IO_ACCESS, CP, "[3..20] [0..0] | [3..20] [1..1] [0..1]",
     cmdLines_Access},
    {400, SICCTM_CMD_ID_SELECT_CHANNEL, CP, "[0..65535]", cmdChannel_Select},
    {402, SICCTM_CMD_ID_FE_AGC, CP, "- | n | 2xn", cmdReceiver_GainControl},
    {404, SICCTM_CMD_ID_ZONE, CP, "- | [0..65535]", cmdChannel_Zone},
    {405, SICCTM_CMD_ID_SCAN_VOTE_LIST, CP, "- | [0..65535]", cmdChannel_List},
    {406, SICCTM_CMD_ID_SYNTH_REG12, CP, "- | n | 2xn", cmdSynth_ReferenceWord},
    {407, SICCTM_CMD_ID_OVERRIDE_SYNTH_REF_OFFSET, CP, "- | n | text c4 1..1",
     cmdSynth_ReferenceOffset},
    {409, SICCTM_CMD_ID_GNSS_REPORTS, CP, "- | n", gpsConsole_Command409},
    {410, SICCTM_CMD_ID_DSP_INFO_TEXT, CP, "n", cmdDsp_Version},
    {411, SICCTM_CMD_ID_DSP_READ_123, CP, "-", cctm_Show<uint16_t, dsp_Cmd123>},
    {500, SICCTM_CMD_ID_FPGA_REG_READ, CP, "n | 2xn", cmdRegisters_WindowRead},
    {501, SICCTM_CMD_ID_FPGA_REG_WRITE, CP, "2xn | 3xn", cmdRegisters_WindowWrite},
    {502, SICCTM_CMD_ID_TONE_SEQUENCE, CP, "num 20..150, num 20..150, text 0..120",
     cmdTones_Sequence},
    {503, SICCTM_CMD_ID_RESTRICTED_MODE_REPORT, PERS, "-", cctm_ShowLastCall},
    {504, SICCTM_CMD_ID_SIGNAL_SEQUENCE, CP, "text c3 0..340", cmdTones_CallPattern},
    {506, SICCTM_CMD_ID_RESERVED_506, CP, "[0..65535]", hal_TestCmdB0},
    {507, SICCTM_CMD_ID_RX_FIELD11, CP, "- | [0..255]", cmdSynth_ReferenceValue},
    {508, SICCTM_CMD_ID_VCO_CAL_VALUES, CP, "-", cmdSynth_StoredGains},
    {510, SICCTM_CMD_ID_TONE_TIMES, CP, "[20..100] [20..150]", cmdTones_CallTimes},
    {513, SICCTM_CMD_ID_SETUP_ACTION, PERS, "[0..999]", cmdLines_Alert},
    {514, SICCTM_CMD_ID_HUNT_CHANNEL, CP, "- | [0..65535]", hunt_OnTraceFlagsCommand},
    {515, SICCTM_CMD_ID_UNSUPPORTED_515, PERS, "n [0..25000] [0..32767] [0..24000]",
     cmdVoice_Unsupported},
    {516, SICCTM_CMD_ID_VA_PLAYBACK, PERS, "- | n", cmdVoice_Play},
    {517, SICCTM_CMD_ID_VA_SLOT_PROGRAMMING, PERS, "- | {VASLOT} | {VASLOT} n | {VASLOT} 3xn",
     cmdVoice_SlotTest},
    {518, SICCTM_CMD_ID_LAST_OVER_RECORDING, PERS, "- | {RECORD}", cmdVoice_LastOver},
    {519, SICCTM_CMD_ID_STUN_KILL_STATUS, PERS, "-", cmdKill_Status},
    {520, SICCTM_CMD_ID_STUN_KILL, PERS, "{STUNKILL}", cmdKill_Change},
    {550, SICCTM_CMD_ID_RESERVED_550, CP, "[1..2]"},
    {551, SICCTM_CMD_ID_BOARD_TYPE, CP, "-", hal_TestCmdC0},
    {553, SICCTM_CMD_ID_BLUETOOTH, CP, "line", btTest_ConsoleCommand},
    {590, SICCTM_CMD_ID_FS_SPACE, PERS, "- | line", flashFs_SpaceCommand},
    {591, SICCTM_CMD_ID_FS_COMMAND, PERS, "- | line", flashFs_ConsoleCommand},
    {594, SICCTM_CMD_ID_OTAP, PERS, "line", otap_ConsoleCommand},
    {595, SICCTM_CMD_ID_SYSMAN_EVENT_LOGGING, PERS, "- | line", cmdLogs_EventRecords},
    {596, SICCTM_CMD_ID_FLASH_CLIENTS, PERS, "line", flash_ClientConsole},
    {600, SICCTM_CMD_ID_DEVICE_LIST, PERS, "-", cmdIdentity_DeviceList},
    {700, SICCTM_CMD_ID_DATA_PORT_MODE, CP, "- | [0..65535]", cmdChannel_Mode},
    {701, SICCTM_CMD_ID_DSP_DEBUG_COMMAND, CP, "- | [0..65535] | 2x[-32768..32767]", cmdDsp_Debug},
    {702, SICCTM_CMD_ID_DMR_LOG_MODE, CP, "- | [0..65535]", dmrTrace_LevelCommand},
    {703, SICCTM_CMD_ID_DMR_LOG_OPTION, CP, "- | [0..1] | [0..255] [0..1]", dmrTest_ValueCommand},
    {704, SICCTM_CMD_ID_MODEM_LOG_SELECT, CP, "[0..6]", cmdModem_ReceiveLog},
    {705, SICCTM_CMD_ID_DSP_READ_ONCE, CP, "f", cmdDsp_ReadOnce},
    {706, SICCTM_CMD_ID_DSP_DATA_LOG, CP, "[0..7]", cmdModem_DataLog},
    {707, SICCTM_CMD_ID_RESERVED_707, CP, "- | [0..8]"},
    {708, SICCTM_CMD_ID_RESERVED_708, CP, "[0..5]"},
    {709, SICCTM_CMD_ID_RESERVED_709, CP, "[1..2]"},
    {710, SICCTM_CMD_ID_MODEM_DATA_LOGGING, CP, "n", cmdModem_Log},
    {711, SICCTM_CMD_ID_MODEM_TIMER_SELECT, CP, "[0..9]", cmdModem_Timing},
    {712, SICCTM_CMD_ID_MODEM_LOG_FLAGS, CP, "[0..9]", cmdModem_LogFlags},
    {713, SICCTM_CMD_ID_DMR_RESERVED_713, CP, "- | n | 2xn | 3xn | 4xn | 5xn",
     dmrTest_PlaceholderCommand},
    {714, SICCTM_CMD_ID_RESERVED_714, CP, "- | [0..11]"},
    {715, SICCTM_CMD_ID_RESERVED_715, CP, "[0..6]"},
    {716, SICCTM_CMD_ID_MODEM_LOGGING_17, CP, "n", cmdModem_Log},
    {720, SICCTM_CMD_ID_RESERVED_720, CP, "-"},
    {721, SICCTM_CMD_ID_RESERVED_721, CP, "- | 2xn"},
    {722, SICCTM_CMD_ID_RESERVED_722, CP, "2xn"},
    {731, SICCTM_CMD_ID_RESERVED_731, CP, "- | [0..65535]"},
    {732, SICCTM_CMD_ID_RESERVED_732, CP, "- | [0..65535]"},
    {733, SICCTM_CMD_ID_RESERVED_733, CP, "- | [0..65535]"},
    {734, SICCTM_CMD_ID_RESERVED_734, CP, "- | [0..65535]"},
    {735, SICCTM_CMD_ID_RESERVED_735, CP, "- | [0..65535]"},
    {740, SICCTM_CMD_ID_RESERVED_740, CP, "text c4 1..340"},
    {741, SICCTM_CMD_ID_RESERVED_741, CP, "-"},
    {750, SICCTM_CMD_ID_RESERVED_750, CP, "- | [0..65535]"},
    {751, SICCTM_CMD_ID_RESERVED_751, CP, "- | 9xn"},
    {752, SICCTM_CMD_ID_RESERVED_752, CP, "- | 12xn | 10xn"},
    {753, SICCTM_CMD_ID_RESERVED_753, CP, "- | 11xn"},
    {755, SICCTM_CMD_ID_RESERVED_755, CP, "- | [0..65535]"},
    {760, SICCTM_CMD_ID_RESERVED_760, CP, "- | n | 2xn | 3xn"},
    {761, SICCTM_CMD_ID_RESERVED_761, CP,
     "- | [0..1] | 3x[0..1] | 4x[0..1] | 5x[0..1] | 5x[0..1] [0..15] [0..4095]"},
    {762, SICCTM_CMD_ID_RESERVED_762, CP, "- | [0..1] | [0..63] [0..1]"},
    {763, SICCTM_CMD_ID_RESERVED_763, CP, "- | [0..1] | [0..63] [0..1]"},
    {764, SICCTM_CMD_ID_RESERVED_764, CP, "[0..1]"},
    {802, SICCTM_CMD_ID_ACCELEROMETER, CP, "-", accel_TestCommand},
    {805, SICCTM_CMD_ID_ACCESSORY_INPUTS, CP, "n | 2xn", acc_TestCommand},
    {820, SICCTM_CMD_ID_RESERVED_820, CP, "- | [0..255]"},
    {856, SICCTM_CMD_ID_DISPLAY_COMMAND, CP, "2x[0..255]", hal_TestCmdF1},
    {901, SICCTM_CMD_ID_DMR_MAC_TEST, CP, "{MACTEST}", macTest_Command},
    {902, SICCTM_CMD_ID_RESERVED_HEX_TEXT, CP, "text c2 0..340", cctm_Reject},
    {903, SICCTM_CMD_ID_INSTRUMENTATION, CP, "line", cmdTaps_Instrumentation},
};
static_assert(table_IsSortedBy(&TestCommand::number, commands));

constexpr TestCommand unnumbered[] = {
    {0, SICCTM_CMD_ID_BACKLIGHT_IN_PERS, PERS, "", hal_TestCmdFB},
    {0, SICCTM_CMD_ID_DISPLAY_CONTRAST, PERS, "", hal_TestCmdFC},
    {0, SICCTM_CMD_ID_DISPLAY_PATTERN_IN_PERS, PERS, "", hal_TestCmd1C},
    {0, SICCTM_CMD_ID_DEVICE_LIST_2, PERS, "", cmdIdentity_DeviceList},
};

template <size_t Count, class Column>
const TestCommand* find(const TestCommand (&rows)[Count], Column TestCommand::*column,
                        uint32_t value) {
    for (const TestCommand& row : rows) {
        if (row.*column == value) return &row;
    }
    return nullptr;
}

}  // namespace

const TestCommand* cmdText_FindNumber(uint32_t number) {
    return find(commands, &TestCommand::number, number);
}

const TestCommand* cmdText_FindCommand(uint32_t id) {
    const TestCommand* command = find(commands, &TestCommand::id, id);
    return command ? command : find(unnumbered, &TestCommand::id, id);
}

uint32_t cmdText_FindConsoleNumber(uint32_t id) {
    const TestCommand* command = cmdText_FindCommand(id);
    return command ? command->number : 0;
}
