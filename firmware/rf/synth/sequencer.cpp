#include "rf/synth/sequencer.h"

#include <cstring>
#include <iterator>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/hw.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t BLOCK = 0x80000800;
constexpr uint8_t BANKS = 16;
constexpr uint8_t REGISTERS = 16;
constexpr uint8_t HANDLES = 7;

// Fields of an image that follow from the frequency.
constexpr RegisterField IMAGE_MODULATION_A{7, 16, 0};
constexpr RegisterField IMAGE_MODULATION_B{9, 16, 0};
constexpr RegisterField IMAGE_COMMON_FILTER{9, 4, 16};
constexpr RegisterField IMAGE_FILTER{9, 4, 20};
constexpr uint8_t IMAGE_REFERENCE = 10;

struct Slots {
    uint8_t table;  // register of bank 0 that names the banks of all slots
    ImageKind kind;
    RegisterField selected;
    uint8_t active;
    uint8_t inactive;
};

constinit struct {
    uint32_t shadow[BANKS][REGISTERS];
    uint32_t used;             // a bit for each bank
    uint8_t handles[HANDLES];  // their banks; 0: free
    Slots rx{.table = 0, .kind = IMAGE_RECEIVE, .selected = BB_RX_SLOT};
    Slots tx{.table = 1, .kind = IMAGE_TRANSMIT, .selected = BB_TX_SLOT};
} self{};

void write(uint8_t bank, uint8_t reg, uint32_t value) {
    self.shadow[bank][reg] = value;
    hw_Write32(BLOCK + sizeof(uint32_t) * (REGISTERS * bank + reg), value);
}

bool isUsed(uint8_t bank) { return bank < BANKS && (self.used >> bank & 1) != 0; }
bool isReachable(uint8_t bank, uint8_t reg) {
    return (bank == 0 || isUsed(bank)) && reg < REGISTERS;
}

RegisterField placeOf(const Slots& slots, uint8_t slot) {
    return {slots.table, 4, static_cast<uint8_t>(4 * slot)};
}

uint8_t bankOf(const Slots& slots, uint8_t slot) {
    const RegisterField place = placeOf(slots, slot);
    return static_cast<uint8_t>(rf_ExtractField(self.shadow[0][place.reg], place));
}

bool allocate(const Slots& slots, uint8_t slot) {
    if (bankOf(slots, slot) != 0) return false;
    const uint8_t bank = rf_SeqAllocBank();
    if (bank == NO_BANK) return false;
    const bool written = rf_SeqWriteBankField(0, placeOf(slots, slot), bank) &&
                         rf_SeqWriteBankField(bank, IMAGE_KIND, slots.kind) &&
                         rf_SeqWriteBankField(bank, IMAGE_STATE, IMAGE_IN_WORK);
    if (!written) sysErr_FatalStop(bank, slot);
    return true;
}

void release(const Slots& slots, uint8_t slot) {
    const uint8_t bank = bankOf(slots, slot);
    if (bank == 0) return;
    rf_SeqFreeBank(bank);
    if (!rf_SeqWriteBankField(0, placeOf(slots, slot), 0)) sysErr_FatalStop(bank, slot);
}

bool init(Slots& slots) {
    slots.active = 0;
    slots.inactive = 1;
    return allocate(slots, 0) && allocate(slots, 1);
}

// The sequencer looks at a bank only once it has been sent there, which is the last step.
bool apply(Slots& slots, const ParamImage& image) {
    const uint8_t bank = bankOf(slots, slots.inactive);
    if (!isUsed(bank)) return false;
    write(bank, IMAGE_STATE.reg,
          rf_InsertField(self.shadow[bank][IMAGE_STATE.reg], IMAGE_STATE, IMAGE_IN_WORK));
    for (uint8_t i = 0; i < REGISTERS; i++) write(bank, i, image.words[i]);
    write(bank, IMAGE_STATE.reg,
          rf_InsertField(image.words[IMAGE_STATE.reg], IMAGE_STATE, IMAGE_COMPLETE));
    const uint8_t former = slots.active;
    slots.active = slots.inactive;
    slots.inactive = former;
    rf_WriteBasebandRegMasked(slots.selected, slots.active);
    return true;
}

bool writeLive(const Slots& slots, ParamImage* image, RegisterField field, uint32_t value) {
    const uint8_t bank = bankOf(slots, slots.active);
    if (bank == 0) return false;
    rf_ImageWriteField(image, field, value);
    return rf_SeqWriteBankField(bank, field, value);
}

uint8_t& handleAt(uint8_t handle) {
    if (handle == 0 || handle > HANDLES) sysErr_FatalStop(handle, HANDLES);
    return self.handles[handle - 1];
}

void writeBytes(uint8_t bank, const SeqBytes& bytes) {
    static_assert(sizeof(SeqBytes) == REGISTERS * sizeof(Le32));
    for (uint8_t i = 0; i < REGISTERS; i++) {
        Le32 word;
        memcpy(&word, bytes + i * sizeof word, sizeof word);
        write(bank, i, word);
    }
}

void setPair(ParamImage* image, uint8_t word, uint16_t low, uint16_t high) {
    image->words[word] = static_cast<uint32_t>(high) << 16 | low;
}

void renderRegisters(const SynthRegisters& values, const ReferencePart& reference,
                     ParamImage* image) {
    const auto low = [](uint32_t word) { return static_cast<uint16_t>(word); };
    const auto high = [](uint32_t word) { return static_cast<uint16_t>(word >> 16); };
    setPair(image, 0, values.register114, values.register75);
    setPair(image, 1, values.register45, values.register44);
    setPair(image, 2, low(values.numerator), high(values.numerator));
    setPair(image, 3, low(values.denominator), high(values.denominator));
    setPair(image, 4, low(values.integer), values.register14);
    setPair(image, 5, reference.register12, values.register11);
    setPair(image, 6, reference.register10, reference.register9);
    setPair(image, 7, values.register37, values.register0);
}

void renderWords(const SynthWords& values, const ReferencePart& reference, uint16_t modulationA,
                 ParamImage* image) {
    constexpr uint8_t order[] = {3, 6, 5, 4, 2, 1, 0};
    for (uint8_t i = 0; i < std::size(order); i++) {
        rf_ImageWriteField(image, {i, 24, 0}, values.words[order[i]]);
    }
    rf_ImageWriteField(image, IMAGE_MODULATION_A, modulationA);
    image->words[IMAGE_REFERENCE] = reference.word;
}

}  // namespace

void rf_ImageWriteField(ParamImage* image, RegisterField field, uint32_t value) {
    uint32_t& word = image->words[field.reg];
    word = rf_InsertField(word, field, value);
}

void rf_BuildSynthImage(const SynthRecord& record, ParamImage* image) {
    const ModulationWords modulation = rf_TakeModulation(record);
    switch (record.kind) {
        case SYNTH_WORDS:
            renderWords(record.words, record.reference, modulation.a, image);
            break;
        case SYNTH_REGISTERS:
            renderRegisters(record.registers, record.reference, image);
            break;
        case SYNTH_UNKNOWN:
            sysErr_FatalStop(record.kind);
    }
    rf_ImageWriteField(image, IMAGE_FILTER, record.filter);
    rf_ImageWriteField(image, IMAGE_COMMON_FILTER, record.commonFilter);
    rf_ImageWriteField(image, IMAGE_MODULATION_B, modulation.b);
    rf_ImageWriteField(image, IMAGE_TRANSMITS, record.transmits);
    rf_ImageWriteField(image, IMAGE_HIGH_SIDE, record.highSide);
}

void rf_SeqReset() {
    self.used = 1;
    rf_SeqHandlesInit();
    for (uint8_t bank = 0; bank < BANKS; bank++) {
        for (uint8_t reg = 0; reg < REGISTERS; reg++) write(bank, reg, 0);
    }
}

void rf_SeqClearAllocation() { self.used = 0; }

uint8_t rf_SeqAllocBank() {
    for (uint8_t bank = 1; bank < BANKS; bank++) {
        if (isUsed(bank)) continue;
        self.used |= 1u << bank;
        return bank;
    }
    return NO_BANK;
}

void rf_SeqFreeBank(uint8_t bank) {
    if (bank != 0 && bank < BANKS) self.used &= ~(1u << bank);
}

bool rf_SeqWriteBankReg(uint8_t bank, uint8_t reg, uint32_t value) {
    if (bank == 0 || !isReachable(bank, reg)) return false;
    write(bank, reg, value);
    return true;
}

bool rf_SeqWriteBank0Reg(uint8_t reg, uint32_t value) {
    if (reg >= REGISTERS) return false;
    write(0, reg, value);
    return true;
}

bool rf_SeqReadBankField(uint8_t bank, RegisterField field, uint32_t* value) {
    *value = 0;
    if (!isReachable(bank, field.reg) || field.width + field.shift > 32) return false;
    *value = rf_ExtractField(self.shadow[bank][field.reg], field);
    return true;
}

bool rf_SeqWriteBankField(uint8_t bank, RegisterField field, uint32_t value) {
    if (!isReachable(bank, field.reg)) return false;
    write(bank, field.reg, rf_InsertField(self.shadow[bank][field.reg], field, value));
    return true;
}

void rf_SeqHandlesInit() { memset(self.handles, 0, sizeof self.handles); }

uint8_t rf_SeqHandleCreate(const SeqBytes& bytes) {
    for (uint8_t handle = 1; handle <= HANDLES; handle++) {
        uint8_t& entry = handleAt(handle);
        if (entry != 0) continue;
        const uint8_t bank = rf_SeqAllocBank();
        if (bank == NO_BANK) return 0;
        entry = bank;
        writeBytes(bank, bytes);
        return handle;
    }
    return 0;
}

bool rf_SeqHandleUpdate(uint8_t handle, const SeqBytes& bytes) {
    const uint8_t bank = handleAt(handle);
    if (bank == 0) return false;
    writeBytes(bank, bytes);
    return true;
}

uint8_t rf_SeqHandleBank(uint8_t handle) {
    const uint8_t bank = handleAt(handle);
    return bank == 0 ? NO_BANK : bank;
}

void rf_SeqHandleRelease(uint8_t handle) {
    uint8_t& entry = handleAt(handle);
    rf_SeqFreeBank(entry);
    entry = 0;
}

void rf_SeqHandlesReleaseAll() {
    for (uint8_t handle = 1; handle <= HANDLES; handle++) rf_SeqHandleRelease(handle);
}

bool rf_RxSlotsInit() { return init(self.rx); }
bool rf_TxSlotsInit() { return init(self.tx); }
bool rf_RxSlotAlloc(uint8_t slot) { return allocate(self.rx, slot); }
bool rf_TxSlotAlloc(uint8_t slot) { return allocate(self.tx, slot); }
void rf_RxSlotFree(uint8_t slot) { release(self.rx, slot); }
void rf_TxSlotFree(uint8_t slot) { release(self.tx, slot); }
bool rf_RxImageApply(const ParamImage& image) { return apply(self.rx, image); }
bool rf_TxImageApply(const ParamImage& image) { return apply(self.tx, image); }
bool rf_RxImageWriteLive(ParamImage* image, RegisterField field, uint32_t value) {
    return writeLive(self.rx, image, field, value);
}
bool rf_TxImageWriteLive(ParamImage* image, RegisterField field, uint32_t value) {
    return writeLive(self.tx, image, field, value);
}
