#include "storage/config/persItems.h"

#include <array>

#include "platform/BaseLibrary/tables.h"

namespace {

template <uint8_t... Values>
constexpr uint8_t bytes[] = {Values...};

// Ten free entries of five 16-bit words.
constexpr auto noOverrides = [] {
    std::array<uint8_t, 100> entries{};
    for (size_t i = 0; i < entries.size(); i += 10) entries[i] = entries[i + 1] = 0xFF;
    return entries;
}();

constexpr auto& firstScheme = bytes<0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1>;

}  // namespace

constexpr PersItemDescriptor persItems_table[PERS_ITEM_COUNT] = {
    {PERS_ITEM_TEXT_MESSAGES, 0xDE, 5020, 0x0B},
    {PERS_ITEM_UNUSED_1, 0x113, 66, 0x08},
    {PERS_ITEM_LEARNED_CHANNELS, 0xE2, 13600, 0x02},
    {PERS_ITEM_UNUSED_3, 0x125, 4, 0x03},
    {PERS_ITEM_ACCESSORY_ROUTE, 0x2F, 1, 0x02},
    {PERS_ITEM_BLUETOOTH_STACK, 0x31, 1504, 0x09},
    {PERS_ITEM_BLUETOOTH_DEVICES, 0x10A, 392, 0x09},
    {PERS_ITEM_BLUETOOTH_MODE, 0x106, 2, 0x0B},
    {PERS_ITEM_BLUETOOTH_CONNECT_AT_START, 0xF2, 1, 0x0B},
    {PERS_ITEM_API_KEY, 0xDC, 16, 0x0B},
    {PERS_ITEM_STATUS_MESSAGE, 0xE5, 64, 0x0B},
    {PERS_ITEM_STATUS_MESSAGES, 0xE6, 644, 0x0B},
    {PERS_ITEM_STUN_KILL, 0x39, 8, 0x0E, bytes<0, 0, 0, 0, 0, 0, 0, 1>},
    {PERS_ITEM_VOICE_DETECTOR_LEVEL, 0x3A, 2, 0x02, bytes<0, 0x0C>},
    {PERS_ITEM_VOICE_DETECTOR_ON, 0x3B, 1, 0x02},
    {PERS_ITEM_SIGNALLING_OVERRIDES, 0x3C, 100, 0x02, noOverrides},
    {PERS_ITEM_HUNT_RECORD, 0x3D, 344, 0x02},
    {PERS_ITEM_DMR_KEYS_IN_USE, 0xEF, 68, 0x04},
    {PERS_ITEM_DMR_KEYS, 0x3F, 1200, 0x04},
    {PERS_ITEM_DMR_PRIVACY_ON, 0x40, 1, 0x00, bytes<1>},
    {PERS_ITEM_DMR_EMERGENCY_SEQUENCE, 0x41, 1, 0x02},
    {PERS_ITEM_UNUSED_21, 0x11D, 1, 0x0B},
    {PERS_ITEM_EVENT_RECORD_KINDS, 0x42, 4, 0x08, bytes<0, 0, 0, 3>},
    {PERS_ITEM_EVENT_RECORDS_ON, 0x43, 1, 0x08, bytes<1>},
    {PERS_ITEM_EVENT_RECORDS_SET, 0x44, 1, 0x0A, bytes<1>},
    {PERS_ITEM_POSITION_REPORTS, 0xF1, 320, 0x03},
    {PERS_ITEM_POSITION_OPTION, 0xDF, 1, 0x08},
    {PERS_ITEM_GNSS_AIDING, 0x122, 4816, 0x01},
    {PERS_ITEM_LAST_POSITION, 0x45, 16, 0x08,
     bytes<0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF>},
    {PERS_ITEM_DISPLAY_CONTRAST, 0x46, 1, 0x02},
    {PERS_ITEM_STACK_MARGINS, 0x10D, 4, 0x02, bytes<0x0A, 0, 6, 0>},
    {PERS_ITEM_DSP_LOAD_PEAKS, 0x47, 8, 0x02},
    {PERS_ITEM_IO_LINE_OUTPUTS, 0x103, 84, 0x03},
    {PERS_ITEM_GNSS_GENERATION, 0x120, 4, 0x03},
    {PERS_ITEM_VCO_GAIN, 0x48, 32, 0x02},
    {PERS_ITEM_VCO_REFERENCE, 0x49, 16, 0x02},
    {PERS_ITEM_UNUSED_36, 0x4C, 1, 0x0A},
    {PERS_ITEM_CANDIDATE_ZONES, 0x124, 48, 0x03},
    {PERS_ITEM_ALARM_PHASE, 0x10C, 4, 0x0B},
    {PERS_ITEM_OTAP_INITIALISED, 0xBB, 1, 0x0A},
    {PERS_ITEM_OTAP_REQUEST, 0x51, 12, 0x0B,
     bytes<0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 4>},
    {PERS_ITEM_OTAP_ANSWER, 0x52, 8, 0x0B, bytes<0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 1>},
    {PERS_ITEM_ZONE_LIST, 0xEC, 48, 0x02},
    {PERS_ITEM_SCRAMBLER, 0x58, 1, 0x02},
    {PERS_ITEM_REPORT_PENDING, 0x59, 1, 0x0A},
    {PERS_ITEM_TIME_ZONE, 0xB4, 2, 0x0A, bytes<0xFF, 0xFF>},
    {PERS_ITEM_REMOTE_MODE, 0x109, 1, 0x02, bytes<0x0E>},
    {PERS_ITEM_CALL_LEVEL, 0x5C, 1, 0x02, bytes<0x64>},
    {PERS_ITEM_CALL_LEVEL_CHANNEL, 0xE0, 2, 0x02, bytes<0xFF, 0xFF>},
    {PERS_ITEM_SCANNING, 0x5E, 1, 0x02},
    {PERS_ITEM_USER_CHANNEL, 0x5F, 2, 0x02, bytes<0xFF, 0xFF>},
    {PERS_ITEM_SCAN_LIST, 0x60, 2, 0x02},
    {PERS_ITEM_START_CHANNEL, 0x61, 2, 0x02},
    {PERS_ITEM_OPERATING_KIND, 0xEA, 2, 0x02, bytes<0, 1>},
    {PERS_ITEM_PRESETS, 0xC4, 64, 0x03},
    {PERS_ITEM_COMMAND_PORT_SET, 0x63, 1, 0x0B},
    {PERS_ITEM_COMMAND_PORT, 0x64, 4, 0x0B},
    {PERS_ITEM_START_MODE, 0x65, 2, 0x0B},
    {PERS_ITEM_POWERED_DOWN, 0x66, 1, 0x0A, bytes<1>},
    {PERS_ITEM_BEARERS, 0xF7, 480, 0x03},
    {PERS_ITEM_SCREEN_OPTION, 0x6B, 1, 0x0A},
    {PERS_ITEM_ALERT_OUTPUT, 0x6D, 1, 0x0A},
    {PERS_ITEM_SELECTED_SYSTEM, 0xE9, 1, 0x02},
    {PERS_ITEM_ALARM_REPORT, 0x6F, 8, 0x02},
    {PERS_ITEM_TRUNKED_ADDRESS_0, 0xD5, 56, 0x02, firstScheme},
    {PERS_ITEM_TRUNKED_ADDRESS_1, 0xD6, 56, 0x02, firstScheme},
    {PERS_ITEM_TRUNKED_ADDRESS_2, 0xD7, 56, 0x02, firstScheme},
    {PERS_ITEM_TRUNKED_ADDRESS_3, 0xD8, 56, 0x02, firstScheme},
    {PERS_ITEM_STATUS_SYSTEM, 0xFA, 1, 0x02, bytes<4>},
    {PERS_ITEM_UNUSED_69, 0xD1, 52, 0x03},
    {PERS_ITEM_UNUSED_70, 0xD2, 52, 0x03},
    {PERS_ITEM_UNUSED_71, 0xD3, 52, 0x03},
    {PERS_ITEM_UNUSED_72, 0xD4, 52, 0x03},
    {PERS_ITEM_SENT_NAME_0, 0x115, 33, 0x02},
    {PERS_ITEM_SENT_NAME_1, 0x116, 33, 0x02},
    {PERS_ITEM_SENT_NAME_2, 0x117, 33, 0x02},
    {PERS_ITEM_SENT_NAME_3, 0x118, 33, 0x02},
    {PERS_ITEM_UNUSED_77, 0xCD, 840, 0x03},
    {PERS_ITEM_UNUSED_78, 0xCE, 840, 0x03},
    {PERS_ITEM_UNUSED_79, 0xCF, 840, 0x03},
    {PERS_ITEM_UNUSED_80, 0xD0, 840, 0x03},
    {PERS_ITEM_UNUSED_81, 0xC9, 640, 0x03},
    {PERS_ITEM_UNUSED_82, 0xCA, 640, 0x03},
    {PERS_ITEM_UNUSED_83, 0xCB, 640, 0x03},
    {PERS_ITEM_UNUSED_84, 0xCC, 640, 0x03},
    {PERS_ITEM_GROUP_REPORT, 0xE1, 1, 0x02},
    {PERS_ITEM_GROUPS_ON, 0x86, 1, 0x02, bytes<1>},
    {PERS_ITEM_TRUNKING_KIND, 0x87, 4, 0x02, bytes<0, 0, 0, 2>},
    {PERS_ITEM_SERVICE_MODE, 0x88, 1, 0x02},
    {PERS_ITEM_UNUSED_89, 0xA6, 1, 0x0A},
    {PERS_ITEM_UNUSED_90, 0x8A, 1, 0x0A},
    {PERS_ITEM_UNUSED_91, 0x11B, 1, 0x0B, bytes<1>},
    {PERS_ITEM_UNUSED_92, 0x8B, 4, 0x0A, bytes<0, 0, 0, 2>},
    {PERS_ITEM_UNUSED_93, 0xFB, 4, 0x0A},
    {PERS_ITEM_UNUSED_94, 0x8E, 4, 0x0A},
    {PERS_ITEM_UNUSED_95, 0x8F, 1, 0x0A, bytes<1>},
    {PERS_ITEM_UNUSED_96, 0x90, 4, 0x0A},
    {PERS_ITEM_UNUSED_97, 0x91, 1, 0x02},
    {PERS_ITEM_UNUSED_98, 0x92, 1, 0x0A},
    {PERS_ITEM_UNUSED_99, 0x93, 1, 0x0A},
    {PERS_ITEM_UNUSED_100, 0x94, 1, 0x02, bytes<0x63>},
    {PERS_ITEM_UNUSED_101, 0x107, 1, 0x0B},
    {PERS_ITEM_UNUSED_102, 0x95, 4, 0x02},
    {PERS_ITEM_UNUSED_103, 0x108, 1, 0x0B},
    {PERS_ITEM_STORED_MESSAGE, 0x10E, 164, 0x0B},
    {PERS_ITEM_UNUSED_105, 0x96, 4, 0x02},
    {PERS_ITEM_UNUSED_106, 0x97, 1, 0x0A},
    {PERS_ITEM_ALARM_ON, 0x98, 1, 0x0A},
    {PERS_ITEM_RECEIVED_ITEMS, 0x119, 9308, 0x02},
    {PERS_ITEM_RECEIVED_TEXTS, 0xC7, 420, 0x02},
    {PERS_ITEM_RECEIVED_ITEMS_2, 0x11A, 9308, 0x02},
    {PERS_ITEM_RECEIVED_TEXTS_2, 0xC8, 420, 0x02},
    {PERS_ITEM_POSITION_MEMORY, 0xE4, 202, 0x02},
    {PERS_ITEM_SCREEN_LOOK, 0xF6, 8, 0x02},
    {PERS_ITEM_UNUSED_114, 0xA1, 4, 0x0A},
    {PERS_ITEM_UNUSED_115, 0xA2, 1, 0x0A},
    {PERS_ITEM_UNUSED_116, 0xA3, 876, 0x03},
    {PERS_ITEM_BACKLIGHT_MODE, 0xC0, 1, 0x02},
    {PERS_ITEM_UNUSED_118, 0xA4, 252, 0x03},
    {PERS_ITEM_UNUSED_119, 0xA5, 2, 0x02},
    {PERS_ITEM_SELECTED_STATUS, 0xA7, 6, 0x02},
    {PERS_ITEM_UNUSED_121, 0xA8, 1, 0x0A, bytes<0x50>},
};
static_assert(table_IsIndexedBy(&PersItemDescriptor::item, persItems_table));
static_assert([] {
    uint32_t bytes = 0;
    for (const PersItemDescriptor& row : persItems_table) bytes += row.size;
    return bytes == PERS_ITEM_BYTES;
}());
