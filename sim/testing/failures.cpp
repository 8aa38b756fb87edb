#include "sim/testing/failures.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstdlib>

namespace {

constinit struct { unsigned* count; } self{};

struct Counter : testing::EmptyTestEventListener {
    void OnTestPartResult(const testing::TestPartResult& result) override {
        if (result.failed()) ++*self.count;
    }
};

}  // namespace

void failures_StartCounting() {
    void* shared = mmap(nullptr, sizeof *self.count, PROT_READ | PROT_WRITE,
                        MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED) abort();
    self.count = static_cast<unsigned*>(shared);
    testing::UnitTest::GetInstance()->listeners().Append(new Counter);
}

unsigned failures_Count() { return *self.count; }
void failures_Forget() { *self.count = 0; }
