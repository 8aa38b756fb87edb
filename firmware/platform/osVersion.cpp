#include "platform/osVersion.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "platform/BaseLibrary/numbers.h"
#include "platform/hw.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t CONTROL_PORT = 0x80000198;
constexpr uint32_t CONTROL_PORT_SECOND_BANK = 1 << 15;
constexpr uint32_t FIRMWARE_START[] = {0x580000, 0xAC0000};

constexpr char IDENTIFICATION_MARKER[] = "*/iBbbEl/*";
struct Identification {  // before the firmware's image
    char marker[10];
    char prefix[10];
    char number[24];
};
static_assert(sizeof(Identification) == 44);

constexpr uint32_t BANK_SIZE = 0x80000;
constexpr uint32_t bankStarts[] = {0, 0x80000, 0x100000};
constexpr uint32_t BANK_MARKER = BANK_SIZE - 0x101;
constexpr uint32_t BANK_VERSION = BANK_SIZE - 0xF6;
constexpr uint32_t BOOT_LOADER_VERSION = 0x100A;

struct ImageText {
    char text[64 + 1];
};

struct Unit {
    uint8_t variant;
    char boardName[32];
    char version[32];
};
constexpr uint8_t NO_VARIANT = 0xFF;

struct UnitAddress {
    uint8_t variant;
    uint8_t address;
};
constexpr UnitAddress unitAddresses[] = {{1, 8}, {2, 7}, {3, 9}, {4, 10}, {5, 11}};
constexpr UnitAddress OTHER_UNIT = {6, 12};

constinit struct {
    char prefix[32] = "Q";
    char version[32] = "QUnknown";
    uint8_t numberAt = 1;  // in the version's text
    uint8_t activeBank;
    ImageText image;
    ImageText bootLoader;
    Unit units[5];
    bool unitsReady;
} self{};

bool secondBankActive() { return (hw_Read32(CONTROL_PORT) & CONTROL_PORT_SECOND_BANK) != 0; }

void checkImageText(ImageText* image) {
    if (image->text[0] != 'Q') baseLib_Strlcpy(image->text, "Missing", sizeof image->text);
}

Unit* findUnit(uint8_t variant) {
    Unit* unit = std::find_if(std::begin(self.units), std::end(self.units),
                              [=](const Unit& u) { return u.variant == variant; });
    return unit == std::end(self.units) ? nullptr : unit;
}

void takeReport(UnitReport report) {
    Unit* unit = findUnit(baseLib_VariantFromUnitAddress(report.address));
    if (!unit || unit == self.units) return;
    char(&text)[32] = report.kind == UNIT_REPORT_VERSION ? unit->version : unit->boardName;
    if (!text[0]) baseLib_Strlcpy(text, report.text, sizeof text);
}

}  // namespace

void osVersion_ReadIdentification() {
    Identification block;
    flash_SerialFlashLockedRead(osImage_FirmwareStart(false), &block, sizeof block);
    if (memcmp(block.marker, IDENTIFICATION_MARKER, sizeof block.marker) != 0) return;
    if (!memchr(block.prefix, 0, sizeof block - sizeof block.marker)) return;
    block.prefix[sizeof block.prefix - 1] = 0;
    block.number[sizeof block.number - 1] = 0;
    baseLib_VersionSet(block.prefix, block.number);
}

void baseLib_VersionSet(const char* prefix, const char* number) {
    baseLib_Strlcpy(self.prefix, prefix, sizeof self.prefix);
    baseLib_Strlcpy(self.version, prefix, sizeof self.version);
    baseLib_Strlcat(self.version, "_", sizeof self.version);
    baseLib_Strlcat(self.version, number, sizeof self.version);
    self.numberAt = static_cast<uint8_t>(std::min(strlen(prefix) + 1, strlen(self.version)));
}
const char* baseLib_VersionString() { return self.version; }
const char* baseLib_VersionNumberText() { return self.version + self.numberAt; }
const char* baseLib_VersionPrefix() { return self.prefix; }

bool baseLib_VersionParse(ParsedVersion* out) {
    *out = {};
    // Gives the next field and moves on; an empty one counts 0.
    const char* text = baseLib_VersionNumberText();
    auto next = [&text] {
        text += strspn(text, ".");
        const char* field = text;
        text += strcspn(text, ".");
        return field;
    };
    auto value = [](const char* field) {
        return static_cast<uint32_t>(strtoul(field, nullptr, 10));
    };
    const char* first = next();
    if (first == text) return false;
    if (*first < '0' || *first > '9') {
        out->scheme = VERSION_TEXT;
    } else if (value(first) > 99) {
        out->scheme = VERSION_YEAR;
        out->major = value(first);
        out->patch = value(next());
    } else {
        out->scheme = VERSION_DOTTED;
        out->major = value(first);
        out->minor = value(next());
        out->patch = value(next());
    }
    text += strspn(text, ".");
    if (!*text) return false;
    out->build = value(text + (out->scheme == VERSION_TEXT && *text == '_'));
    return true;
}

void osImage_ProbeBanks() {
    constexpr uint32_t ASK_STATE = 0;
    constexpr uint32_t ASK_BANK = 0x24000000;
    self.activeBank = secondBankActive() ? 2 : 1;
    if (!hw_ImageBankQuery(ASK_STATE)) return;
    const uint32_t bank = hw_ImageBankQuery(ASK_BANK) >> 19;
    if (bank) self.activeBank = static_cast<uint8_t>(bank);
}

void osImage_ReadVersionTexts() {
    constexpr size_t length = sizeof(ImageText) - 1;
    uint8_t marker;
    self.image = {};
    flash_SerialFlashLockedRead(bankStarts[0] + BANK_MARKER, &marker, sizeof marker);
    if (marker == 1 || marker == 0xFF) {
        flash_SerialFlashLockedRead(bankStarts[0] + BANK_VERSION, self.image.text, length);
    }
    flash_ReadOrDie(FLASH_BOOT_LOADER, 0, BOOT_LOADER_VERSION, length, self.bootLoader.text);
    checkImageText(&self.image);
    checkImageText(&self.bootLoader);
}
const char* osImage_VersionText() { return self.image.text; }
const char* osImage_BootLoaderVersionText() { return self.bootLoader.text; }

uint32_t osImage_BankStart(unsigned bank) {
    if (bank >= std::size(bankStarts)) sysErr_FatalStop(bank, std::size(bankStarts));
    return bankStarts[bank];
}
uint32_t osImage_FirmwareStart(bool ofUpdate) {
    return FIRMWARE_START[secondBankActive() != ofUpdate];
}
uint32_t osImage_BankSize() { return BANK_SIZE; }
uint8_t osImage_ActiveBank() { return self.activeBank; }

uint8_t baseLib_HostUnitAddress() { return 0; }
uint8_t baseLib_OwnUnitAddress() { return baseLib_UnitAddressFromVariant(UNIT_VARIANT_RADIO); }
uint8_t baseLib_UnitAddressFromVariant(uint8_t variant) {
    for (const UnitAddress& unit : unitAddresses) {
        if (unit.variant == variant) return unit.address;
    }
    return OTHER_UNIT.address;
}
uint8_t baseLib_VariantFromUnitAddress(uint8_t address) {
    for (const UnitAddress& unit : unitAddresses) {
        if (unit.address == address) return unit.variant;
    }
    return OTHER_UNIT.variant;
}
bool baseLib_IsOwnUnitAddress(uint8_t address) { return address == baseLib_OwnUnitAddress(); }

void baseLib_UnitTableInit() {
    for (Unit& unit : self.units) unit = {NO_VARIANT, "", ""};
    self.units[0].variant = UNIT_VARIANT_RADIO;
    baseLib_Strlcpy(self.units[0].boardName, flash_BoardName(), sizeof self.units[0].boardName);
    baseLib_Strlcpy(self.units[0].version, self.version, sizeof self.units[0].version);
    self.unitsReady = true;
}
bool baseLib_UnitTableReady() { return self.unitsReady; }
const char* baseLib_UnitVersion(uint8_t variant) {
    const Unit* unit = findUnit(variant);
    return unit ? unit->version : nullptr;
}
const char* baseLib_UnitBoardName(uint8_t variant) {
    const Unit* unit = findUnit(variant);
    return unit ? unit->boardName : nullptr;
}
void baseLib_UnitReport(const UnitReport& report) { osMsg_Call<takeReport>(TASK_ID_PERS, report); }
