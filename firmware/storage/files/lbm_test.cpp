#include "storage/files/lbm.h"

#include <gtest/gtest.h>

#include <chrono>

#include "sim/powerCut.h"
#include "sim/sim.h"
#include "storage/flash/flash.h"

namespace {
void start() {
    flash_Init();
    sim_StartTask(TASK_ID_DATABASE, nullptr);
    lbm_Start([] {});
}
LbmVersion* newVersion(uint8_t file) {
    static LbmVersion* granted;
    static LbmRequest request;
    granted = nullptr;
    request = {.file = file, .callback = [](LbmRequest*, LbmStatus, LbmVersion* v) { granted = v; }};
    lbm_QueueRequest(&request);
    return granted;
}
void write(LbmVersion* v, uint32_t block, uint32_t tag) {
    lbm_WriteBlocks(v, block, [](LbmStatus s, LbmBlockBuffer* b, uintptr_t t) {
        ASSERT_EQ(s, 0);
        memset(lbm_BufferData(b), (int)t, 512);
        lbm_ReleaseWriter(&b);
    }, tag);
}
double now() { return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count(); }
}  // namespace

TEST(Lbm, Speed) {
    double t = now();
    start();
    printf("mount %f\n", now() - t); t = now();
    for (uint8_t f = 0; f < 8; f++) {
        auto* v = newVersion(f);
        for (uint32_t b = 0; b < lbm_BlockCount(f); b++) write(v, b, b);
        lbm_Commit(v, nullptr, 0);
        blockCache_Release(&v);
    }
    printf("fill %f\n", now() - t); t = now();
    for (int i = 0; i < 1000; i++) {
        auto* v = newVersion(6);
        write(v, i * 17 % 3177, i);
        lbm_Commit(v, nullptr, 0);
        blockCache_Release(&v);
    }
    printf("1000 commits %f\n", now() - t); t = now();
    for (int i = 0; i < 20; i++) sim_Boot(~0u, [] {});
    printf("20 boots %f\n", now() - t); t = now();
}
