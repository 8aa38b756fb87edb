#include "sim/board/switchOnDate.h"

#include <ctime>

namespace {

constinit struct { int64_t fixed; } self{};

}  // namespace

int64_t switchOnDate() { return self.fixed != 0 ? self.fixed : time(nullptr); }
void switchOnDate_Fix(int64_t date) { self.fixed = date; }
