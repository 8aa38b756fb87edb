#include "hal/board/boardId.h"

#include <cstdlib>
#include <cstring>

#include "hal/board/spi.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/hw.h"
#include "platform/sysErr.h"
#include "storage/flash/flash.h"

namespace {

constexpr char FAMILY[] = "VRDB";
enum NamePlace : size_t { NAME_TYPE = 7, NAME_REVISION = 9, NAME_GROUP = 12 };
constexpr uint32_t LAST_REVISION = 2;
constexpr uint32_t BOARD_REGISTER = 0x800001D8;

struct Variant {
    uint32_t attributeCode;
    uint32_t lightSensor;
};
constexpr Variant variants[] = {{3, 2}, {3, 2}};

// By board id; this board's own answer, BOARD_ID_ANSWERED, names its level too.
constexpr const char* boardTypes[] = {"?", "L0", "H0", "H1", "L1", "L2", "L3"};

constexpr uint32_t NO_ATTRIBUTE = 4;
constexpr uint32_t hardwareVariants[] = {1, 2, 2, 1, 3};  // by attribute code, from 1
constexpr uint32_t referenceClocks[] = {1, 1, 2, 2, 3};

enum BoardTypeCheck : uint8_t { TYPE_UNCHECKED, TYPE_OTHER, TYPE_N };

constinit struct {
    BoardTypeCheck type;
    bool idRead;
    uint32_t id;
    bool hasDisplay = true;
    bool bit0;
    bool bit1;
} self{};

const char* boardName() {
    const char* name = flash_BoardName();
    if (name == nullptr || *name == 0) sysErr_FatalStop();
    return name;
}

uint32_t digitsAt(NamePlace place) {
    const char* name = boardName();
    return strlen(name) > place ? static_cast<uint32_t>(strtoul(name + place, nullptr, 10)) : 0;
}

uint32_t attribute(const uint32_t (&table)[5]) {
    const uint32_t code = variants[hal_VariantGroup()].attributeCode;
    return code >= 1 && code <= 5 ? table[code - 1] : NO_ATTRIBUTE;
}

// "M" and the two identification bits as a number, the first one the higher.
char boardLevel() { return static_cast<char>('0' + 2 * self.bit0 + self.bit1); }

}  // namespace

uint32_t hal_VariantGroup() {
    if (strlen(boardName()) <= NAME_GROUP) return 1;
    const uint32_t group = digitsAt(NAME_GROUP);
    if (group != 1 && group != 2) sysErr_FatalStop(group);
    return group - 1;
}

uint32_t hal_HardwareVariant() { return attribute(hardwareVariants); }
uint32_t hal_ReferenceClockKind() { return attribute(referenceClocks); }
uint32_t hal_LightSensorSetUp() { return variants[hal_VariantGroup()].lightSensor; }

uint32_t hal_BoardRevision() {
    const uint32_t revision = digitsAt(NAME_REVISION);
    if (revision > LAST_REVISION) sysErr_FatalStop(revision, LAST_REVISION);
    return revision;
}

bool hal_IsRevision1or2() { return hal_BoardRevision() != 0; }

uint32_t hal_FamilyCode() {
    const bool family = strncmp(boardName(), FAMILY, strlen(FAMILY)) == 0;
    return family && hal_IsRevision1or2() ? 2 : 0;
}

uint16_t hal_BoardTypeChars() {
    const char* name = boardName();
    if (strlen(name) <= NAME_TYPE) return 0;
    return static_cast<uint16_t>(name[NAME_TYPE] << 8 | name[NAME_TYPE + 1]);
}

bool hal_IsBoardTypeN() {
    if (self.type == TYPE_UNCHECKED) {
        self.type = hal_BoardTypeChars() >> 8 == 'N' ? TYPE_N : TYPE_OTHER;
    }
    return self.type == TYPE_N;
}

uint32_t hal_BoardIdRead() {
    if (self.idRead) return self.id;
    uint8_t answer = 0xCC;
    spi_Transfer(nullptr, &answer, sizeof answer, SPI_BOARD_ID);
    self.idRead = true;
    if (answer >> 4 == 0xC) {
        self.hasDisplay = (answer & 8) == 0;
        self.bit0 = answer & 1;
        self.bit1 = answer & 2;
        self.id = BOARD_ID_ANSWERED;
    }
    return self.id;
}

bool hal_HasDisplay() { return self.hasDisplay; }

uint32_t hal_UnitVariant() { return 1; }
uint32_t hal_LeastTransmitSenseMv() { return 250; }
uint32_t hal_HighestSilentLevel() { return 7; }

void hal_TestCmdC0(const TestCommandBlock& command, TestCommandResult& result) {
    result.status = TEST_STATUS_BAD_PARAMETER;
    sidata_Init(result.values, sidata_FLAVOUR_NONE);
    if (!sidata_HasFlavour(command.parameters, sidata_FLAVOUR_NONE)) return;
    const uint32_t id = hal_BoardIdRead();
    if (id == BOARD_ID_ANSWERED) {
        sidata_PrintfText(result.values, "M%c%04x", boardLevel(),
                          static_cast<unsigned>(hw_Read32(BOARD_REGISTER)));
    } else {
        sidata_SetText(result.values, boardTypes[id]);
    }
    result.status = TEST_STATUS_OK;
}

void hal_TestCmdB0(const TestCommandBlock& command, TestCommandResult& result) {
    const SidataContainer& values = command.parameters;
    const bool fits = sidata_HasFlavour(values, sidata_FLAVOUR_INT_32S) &&
                      sidata_SignedCount(values) == 1 && sidata_SignedInRange(values, 0, 0, 65'535);
    result.status = fits ? TEST_STATUS_OK : TEST_STATUS_BAD_PARAMETER;
}
