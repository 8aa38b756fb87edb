#include "service/progport/keyBlock.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/sysErr.h"
#include "service/progport/credentials.h"
#include "storage/flash/flash.h"

namespace {

constexpr int BLOCK_DAMAGED = 1911;

constexpr char SIGNATURE[] = "*/iBbbEl/*SC";
constexpr uint32_t TITLE_AT = sizeof SIGNATURE - 1;
constexpr uint32_t TEXT_WINDOW = 20;  // a text is read in parts of this size; the title has one

constexpr uint32_t PRODUCT_HEAD = 3;  // bytes before the text
constexpr uint32_t ENTRY_HEAD = 3;

enum KeyTag : uint8_t { KEY_ABSENT = 0, KEY_PRESENT = 16 };
struct KeyField {
    uint8_t tag;
    uint8_t unused[3];
    uint8_t key[CREDENTIAL_KEY_SIZE];
    Be32 id;
    uint8_t kind;
};
static_assert(sizeof(KeyField) == 25);

// Goes through the header from field to field. Once something doesn't fit, all further steps do
// nothing.
struct Walk {
    uint32_t at = TITLE_AT;
    bool damaged = false;

    template <class Value>
    Value read() {
        Value value{};
        damaged = damaged || !flash_Read(FLASH_KILLED_STATE, 0, at, sizeof value, &value);
        return value;
    }

    // Every text ends with a zero byte, every field on a multiple of 4.
    void skipText(uint32_t before) {
        at += before;
        while (!damaged) {
            struct Window {
                char letters[TEXT_WINDOW];
            };
            const Window window = read<Window>();
            const char* end = std::find(window.letters, std::end(window.letters), '\0');
            at += static_cast<uint32_t>(end - window.letters);
            if (end != std::end(window.letters)) break;
        }
        at = (at + 1 + 3) / 4 * 4;
    }
};

}  // namespace

void flashId_LoadKeyBlock() {
    char signature[sizeof SIGNATURE - 1];
    char title;
    if (!flash_Read(FLASH_KILLED_STATE, 0, 0, sizeof signature, signature) ||
        memcmp(signature, SIGNATURE, sizeof signature) != 0 ||
        !flash_Read(FLASH_KILLED_STATE, 0, TITLE_AT, sizeof title, &title) || title != 'T') {
        return;
    }
    Walk walk;
    walk.skipText(0);
    walk.damaged = walk.damaged || walk.at > TITLE_AT + TEXT_WINDOW;
    const uint32_t end = walk.read<Be32>();
    uint32_t endBlock, endOffset;
    if (!flash_AddressToBlock(FLASH_KILLED_STATE, end, &endBlock, &endOffset)) walk.damaged = true;
    walk.at += sizeof(Be32);
    walk.skipText(PRODUCT_HEAD);
    const auto entries = walk.read<uint8_t>();
    walk.at += 4;
    for (unsigned i = 0; i < entries && !walk.damaged; i++) walk.skipText(ENTRY_HEAD);

    if (!walk.damaged && walk.at + 4 >= endOffset) return;
    const auto field = walk.read<KeyField>();
    if (!walk.damaged && field.tag == KEY_ABSENT) return;
    if (walk.damaged || field.tag != KEY_PRESENT || field.kind != CREDENTIAL_KEY ||
        !cred_Store(CREDENTIAL_KEY, field.id, field.key, sizeof field.key)) {
        sysErr_Record(BLOCK_DAMAGED, walk.at);  // the radio works, its port is open
    }
}
