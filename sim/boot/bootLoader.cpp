#include "sim/boot/bootLoader.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osBoot.h"
#include "sim/board/stateFiles.h"
#include "sim/boot/images.h"

namespace {

constexpr uint32_t DSP_IMAGE = 0x360000;
constexpr uint32_t DSP_IMAGE_LENGTH = 256;
constexpr uint32_t DSP_IMAGE_ROOM = 0x50000;
constexpr uint32_t FIRMWARE_IMAGE = 0x580000;
constexpr size_t FIRMWARE_VERSION_AT = 10;

struct Copies {
    StateFile file;
    uint32_t running;
    uint32_t update;
    uint32_t size;
};
constexpr Copies dspCopies = {STATE_NOR, DSP_IMAGE, 0x3B0000, DSP_IMAGE_ROOM};
constexpr Copies firmwareCopies = {STATE_SPI, FIRMWARE_IMAGE, 0xAC0000, 0x540000};
constexpr Copies logicCopies = {STATE_SPI, 0x80000, 0x100000, 0x80000};

// Each copy ends with a word that tells how far its update is; it advances by clearing bits.
enum ImageLevel {
    IMAGE_NEW = 1,
    IMAGE_TO_START = 2,
    IMAGE_FIRST_START = 4,
    IMAGE_LAST_TRIAL = 6,
    IMAGE_CONFIRMED = 7,
    IMAGE_PREVIOUS = 8,
    IMAGE_WORTHLESS = 9,
};

// In the columns of the supervisor.
void say(const std::string& text) {
    printf("boot     %s\n", text.c_str());
    fflush(stdout);
}

template <class Word>
Word load(const uint8_t* place) {
    Word word;
    memcpy(&word, place, sizeof word);
    return word;
}

uint8_t* statusOf(const Copies& copies, uint32_t copy) {
    return stateFiles_Map(copies.file) + copy + copies.size - 4;
}

int levelOf(const Copies& copies, uint32_t copy) {
    const uint16_t status = load<Be16>(statusOf(copies, copy));
    for (int bit = 9; bit >= 0; bit--) {
        if (!(status & 1 << bit)) return bit + 1;
    }
    return 0;
}

void setLevel(const Copies& copies, uint32_t copy, int level) {
    uint8_t* place = statusOf(copies, copy);
    const Be16 status = static_cast<uint16_t>(load<Be16>(place) & ~(1 << (level - 1)));
    memcpy(place, &status, sizeof status);
}

void exchange(const Copies& copies) {
    uint8_t* const running = stateFiles_Map(copies.file) + copies.running;
    uint8_t* const update = stateFiles_Map(copies.file) + copies.update;
    const std::vector<uint8_t> former(running, running + copies.size);
    memcpy(running, update, copies.size);
    memcpy(update, former.data(), copies.size);
}

enum Exchange { EXCHANGE_NONE, EXCHANGE_BACK, EXCHANGE_NEW };

// A new image has three starts to confirm itself; else the previous one comes back.
Exchange nextExchange(const Copies& copies, bool mayStartNew) {
    const int running = levelOf(copies, copies.running);
    if (running >= IMAGE_FIRST_START && running < IMAGE_LAST_TRIAL) {
        setLevel(copies, copies.running, running + 1);
    } else if (running == IMAGE_LAST_TRIAL) {
        setLevel(copies, copies.running, IMAGE_WORTHLESS);
    }
    const int update = levelOf(copies, copies.update);
    if (levelOf(copies, copies.running) == IMAGE_WORTHLESS &&
        (update == IMAGE_CONFIRMED || update == IMAGE_PREVIOUS)) {
        return EXCHANGE_BACK;
    }
    return update == IMAGE_TO_START && mayStartNew ? EXCHANGE_NEW : EXCHANGE_NONE;
}

void exchangeImages() {
    // DSP and firmware go together, with one status.
    const Exchange programs = nextExchange(dspCopies, true);
    if (programs != EXCHANGE_NONE) {
        exchange(dspCopies);
        exchange(firmwareCopies);
        say(programs == EXCHANGE_NEW ? "new firmware" : "previous firmware");
    }
    if (programs == EXCHANGE_NEW) setLevel(dspCopies, dspCopies.running, IMAGE_FIRST_START);

    const bool programsWait = levelOf(dspCopies, dspCopies.running) == IMAGE_NEW ||
                              levelOf(dspCopies, dspCopies.update) == IMAGE_NEW;
    const Exchange logic = nextExchange(logicCopies, !programsWait);
    if (logic != EXCHANGE_NONE) {
        exchange(logicCopies);
        say(logic == EXCHANGE_NEW ? "new logic" : "previous logic");
    }
    if (logic == EXCHANGE_NEW) setLevel(logicCopies, logicCopies.running, IMAGE_FIRST_START);
}

void repair() {
    uint8_t* nor = stateFiles_Map(STATE_NOR);
    const uint32_t length = load<Be32>(nor + DSP_IMAGE + DSP_IMAGE_LENGTH);
    if (length == 0 || length % 4 != 0 ||
        length > DSP_IMAGE_ROOM - DSP_IMAGE_LENGTH - sizeof(Be32)) {
        say("the DSP's image is damaged, writing it anew");
        images_WriteDsp(nor);
    }
    const uint16_t control = load<Be16>(nor + KILLED_STATE_CONTROL);
    if ((control & 0x1620) != 0x1620 || (control & 0x01D5) != 0) {
        say("the control word of the killed state is damaged, writing it anew");
        images_ArmKilledState(nor);
    }
}

bool imageFails(const char* failing) {
    const auto* version = reinterpret_cast<const char*>(stateFiles_Map(STATE_SPI)) +
                          FIRMWARE_IMAGE + FIRMWARE_VERSION_AT;
    char text[34 + 1]{};
    strncpy(text, version, sizeof text - 1);
    if (!failing || !strstr(text, failing)) return false;
    say(std::string(text) + " does not start");
    return true;
}

// Whatever else a terminal sends is passed over. So is a frame of PPP, up to the pause behind it:
// a computer that calls the radio again has such characters in each.
char hearCommand(char (*listen)(unsigned ms)) {
    using Clock = std::chrono::steady_clock;
    constexpr uint8_t FIRST_OF_FRAMES = 0x7D;
    constexpr unsigned PAUSE_MS = 20;
    const auto end = Clock::now() + std::chrono::seconds(2);
    while (true) {
        const auto left =
            std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now()).count();
        const char heard = left > 0 ? listen(static_cast<unsigned>(left)) : '\0';
        if (!heard || strchr("!#$%&*@", heard)) return heard;
        if (static_cast<uint8_t>(heard) < FIRST_OF_FRAMES) continue;
        while (Clock::now() < end && listen(PAUSE_MS)) {
        }
    }
}

struct Arguments {
    char mode[4];
    char command;
};

// What the firmware said before it restarted: its mode, and a command or "L" to listen for one.
Arguments argumentsOfRestart(const BootStart& start) {
    const unsigned count = osTask_BootArgsCount();
    if (count < 4) return {"nE-", 0};
    Arguments arguments{"", 0};
    strncpy(arguments.mode, osTask_BootArgsText(1), sizeof arguments.mode - 1);
    const char* last = osTask_BootArgsText(count - 1);
    if (!strncmp(last, "C-", 2)) arguments.command = last[2];
    if (!strcmp(last, "L") && start.listen) arguments.command = hearCommand(start.listen);
    return arguments;
}

void writeArguments(const Arguments& arguments) {
    const char command[] = {arguments.command, 0};
    osTask_BootArgsInit("QxxxB");
    for (const char* text : {arguments.mode, command, "", "-A", "", "", "S"}) {
        osTask_BootArgsAdd(text);
    }
}

}  // namespace

bool bootLoader_Prepare(const BootStart& start) {
    constexpr unsigned MOST_STARTS = 5;  // a new image's trials and the one before it
    if (start.cause == BOOT_POWER_ON) {
        stateFiles_Clear(STATE_RAM);
        repair();
    }
    exchangeImages();
    bool crashed = start.cause == BOOT_CRASH;
    for (unsigned starts = 1; imageFails(start.failingImage); starts++) {
        if (starts == MOST_STARTS) return false;
        crashed = true;
        exchangeImages();
    }
    writeArguments(crashed                        ? Arguments{"nE-", 0}
                   : start.cause == BOOT_POWER_ON ? Arguments{"HE-", start.command}
                                                  : argumentsOfRestart(start));
    return true;
}
