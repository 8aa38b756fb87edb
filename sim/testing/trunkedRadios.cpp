#include "sim/testing/trunkedRadios.h"

#include <sys/mman.h>

#include <cstring>

#include "sim/board/stateFiles.h"

void sim_TrunkedRadioTwice(SimSystem system, const TrunkedPart& first,
                           const std::function<void()>& between, const TrunkedPart& second,
                           const PagesChange& change) {
    constexpr uint32_t ALL_SAVED_MS = 3000;
    const size_t size = stateFiles_Size(STATE_NOR);
    void* chip = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(chip, MAP_FAILED);

    const auto keepChip = [&](TrunkedRadio& radio) {
        first(radio);
        radio.listen(ALL_SAVED_MS);
        memcpy(chip, stateFiles_Map(STATE_NOR), size);
    };
    sim_TrunkedFleet(system, {keepChip}, change);
    between();
    const auto withChip = [&] {
        memcpy(stateFiles_Map(STATE_NOR), chip, size);
        sim_TrunkedRadio(system, second).run();
    };
    sim_Fleet({{.run = withChip}});
    munmap(chip, size);
}
