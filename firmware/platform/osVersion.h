// Which firmware this is, the images stored beside it, and the radio's units with their versions.
#pragma once
#include <cstddef>
#include <cstdint>

void osVersion_ReadIdentification();
void baseLib_VersionSet(const char* prefix, const char* number);
const char* baseLib_VersionString();  // prefix, "_", number
const char* baseLib_VersionNumberText();
const char* baseLib_VersionPrefix();

enum VersionScheme : uint32_t { VERSION_DOTTED, VERSION_YEAR, VERSION_TEXT };
struct ParsedVersion {
    VersionScheme scheme;
    uint32_t major;
    uint32_t minor;
    uint32_t patch;
    uint32_t build;
};
bool baseLib_VersionParse(ParsedVersion* out);  // false: no build part

void osImage_ProbeBanks();
void osImage_ReadVersionTexts();
const char* osImage_VersionText();
const char* osImage_BootLoaderVersionText();
uint32_t osImage_BankStart(unsigned bank);
uint32_t osImage_BankSize();
uint8_t osImage_ActiveBank();
uint32_t osImage_FirmwareStart(
    bool ofUpdate);  // in the serial flash: the running copy, or the other

constexpr uint8_t UNIT_VARIANT_RADIO = 1;  // this unit's
uint8_t baseLib_HostUnitAddress();
uint8_t baseLib_OwnUnitAddress();
uint8_t baseLib_UnitAddressFromVariant(uint8_t variant);
uint8_t baseLib_VariantFromUnitAddress(uint8_t address);
bool baseLib_IsOwnUnitAddress(uint8_t address);

enum UnitReportKind : uint8_t { UNIT_REPORT_BOARD_NAME = 0, UNIT_REPORT_VERSION = 3 };
struct UnitReport {
    uint8_t address;
    UnitReportKind kind;
    char text[32];
};
void baseLib_UnitTableInit();
bool baseLib_UnitTableReady();
const char* baseLib_UnitVersion(uint8_t variant);  // null: no such unit
const char* baseLib_UnitBoardName(uint8_t variant);
void baseLib_UnitReport(const UnitReport& report);  // any task
