#include "hal/controls/motion.h"

#include <algorithm>

#include "cp/task/cpEvents.h"
#include "hal/board/accel.h"

namespace {

constexpr size_t SAMPLES = 8;
constexpr uint16_t PERIOD_MS = 50;
constexpr uint16_t ALARM_MS = 1000;

// Ranges of the last samples, 256 being one g.
constexpr int STILL = 4;
constexpr int MOVING = 45;
constexpr int MOVING_Z_WHEN_STILL = 115;
constexpr int TOO_RESTLESS_FOR_TILT = 50;

struct Axes {
    int16_t x;
    int16_t y;
    int16_t z;
};

constinit struct {
    bool enabled;
    MotionMode mode;
    uint16_t reportId;
    MotionState reported;
    uint16_t alarmMs;

    int16_t tippedBelow;
    int16_t uprightAbove;
    bool tipped;

    int zDivisor;
    Axes filtered;
    Axes history[SAMPLES];
    size_t next;
    size_t count;
} self{};

int16_t thresholdOf(uint8_t degrees, const AccelLimits& limits) {
    switch (degrees) {
        case 25:
            return limits.at25Degrees;
        case 30:
            return limits.at30Degrees;
        case 40:
            return limits.at40Degrees;
        case 45:
            return limits.at45Degrees;
        case 55:
            return limits.at55Degrees;
        case 60:
            return limits.at60Degrees;
        default:
            return 0;
    }
}

void report(MotionState state) {
    if (state == MOTION_ALIVE) self.alarmMs = 0;  // single still samples are no alarm
    if (state == self.reported) return;
    if (state == MOTION_MAN_DOWN) {
        self.alarmMs += PERIOD_MS;
        if (self.alarmMs < ALARM_MS) return;
        self.alarmMs = 0;
    }
    self.reported = state;
    MotionReport message{};
    message.state = state;
    static_cast<TaskMessageBody&>(message) = {sizeof message, self.reportId, MSG_KIND_INLINE};
    osMsg_Send(TASK_ID_PERS, &message);
}

struct Range {
    int low;
    int high;
    int width() const { return high - low; }
};

Range rangeOf(int16_t Axes::*axis) {
    Range range{self.history[0].*axis, self.history[0].*axis};
    for (size_t i = 1; i < self.count; i++) {
        range.low = std::min<int>(range.low, self.history[i].*axis);
        range.high = std::max<int>(range.high, self.history[i].*axis);
    }
    return range;
}

void checkMotion() {
    const int x = rangeOf(&Axes::x).width();
    const int y = rangeOf(&Axes::y).width();
    const bool still = x <= STILL && y <= STILL;
    self.zDivisor = still ? 5 : 2;
    const bool moves = x > MOVING || y > MOVING ||
                       rangeOf(&Axes::z).width() > (still ? MOVING_Z_WHEN_STILL : MOVING);
    report(moves ? MOTION_ALIVE : MOTION_MAN_DOWN);
}

void checkTilt() {  // a radio that stands has its x axis upright
    const Range x = rangeOf(&Axes::x);
    const int middle = (x.high + x.low) / 2;
    if (x.width() <= TOO_RESTLESS_FOR_TILT) {
        if (middle > self.uprightAbove) {
            self.tipped = false;
        } else if (middle < self.tippedBelow) {
            self.tipped = true;
        }
    }
    report(self.tipped ? MOTION_MAN_DOWN : MOTION_ALIVE);
}

void approach(int16_t& filtered, int16_t sample, int divisor) {
    filtered = static_cast<int16_t>(filtered - (filtered - sample) / divisor);
}

void keep(const int16_t (&xyz)[3]) {
    approach(self.filtered.x, xyz[0], 2);
    approach(self.filtered.y, xyz[1], 2);
    approach(self.filtered.z, xyz[2], self.zDivisor);
    self.history[self.next] = self.filtered;
    self.next = (self.next + 1) % SAMPLES;
    self.count = std::min(self.count + 1, SAMPLES);
}

}  // namespace

void tilt_Configure(const IoHiMotionConfig& message) {
    if (message.reportId == 0) sysErr_FatalStop();
    self.mode = message.mode;
    self.reportId = message.reportId;
    if (self.mode == MOTION_MODE_STILLNESS || self.mode == MOTION_MODE_TILT) {
        const AccelLimits& limits = accel_Init();
        self.tippedBelow = thresholdOf(message.angleA, limits);
        self.uprightAbove = thresholdOf(message.angleB, limits);
        self.zDivisor = 5;
        self.enabled = true;
    }
    self.next = self.count = 0;
    self.filtered = {};
    self.reported = MOTION_UNKNOWN;
    self.alarmMs = 0;
}

void tilt_Step() {
    int16_t xyz[3];
    uint32_t flags;
    if (!self.enabled || accel_Read(xyz, &flags) != ACCEL_OK) return;
    keep(xyz);
    if (self.mode == MOTION_MODE_STILLNESS) {
        checkMotion();
    } else if (self.mode == MOTION_MODE_TILT) {
        checkTilt();
    }
}
