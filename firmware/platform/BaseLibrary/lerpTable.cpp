#include "platform/BaseLibrary/lerpTable.h"

#include <limits>

namespace {

// In single precision throughout, in this order: calibrated values are cut to integers.
template <class Value>
bool init(size_t count, const Value* x, const Value* y, LerpPoint<Value>* rows) {
    for (size_t i = 1; i < count; i++) {
        if (x[i] < x[i - 1]) return false;
    }
    for (size_t i = 0; i + 1 < count; i++) {
        const float width = static_cast<float>(x[i + 1]) - static_cast<float>(x[i]);
        const float height = static_cast<float>(y[i + 1]) - static_cast<float>(y[i]);
        const float slope = width > 0 ? height / width : 0;  // two points at one place: a step
        rows[i] = {x[i], y[i], slope, static_cast<float>(y[i]) - static_cast<float>(x[i]) * slope};
    }
    const bool endsWithStep = x[count - 1] == x[count - 2];
    rows[count - 1] = {x[count - 1], y[count - 1], rows[count - 2].slope,
                       endsWithStep ? static_cast<float>(y[count - 1]) : rows[count - 2].offset};
    return true;
}

template <class Value>
const LerpPoint<Value>* findSegment(Value x, size_t count, const LerpPoint<Value>* rows) {
    if (x <= rows[0].x) return &rows[0];
    if (x >= rows[count - 1].x) return &rows[count - 1];
    for (size_t i = 0; i + 1 < count; i++) {
        if (rows[i].x <= x && x <= rows[i + 1].x) return &rows[i];
    }
    return nullptr;
}

template <class Value>
Value evaluate(Value x, size_t count, const LerpPoint<Value>* rows) {
    const LerpPoint<Value>* segment = findSegment(x, count, rows);
    if (segment == nullptr) return 0;
    const float y = static_cast<float>(x) * segment->slope + segment->offset;
    using Limits = std::numeric_limits<Value>;
    if (y <= static_cast<float>(Limits::min())) return Limits::min();
    if (y >= static_cast<float>(Limits::max())) return Limits::max();
    return static_cast<Value>(y);
}

}  // namespace

bool baseLib_LerpTableInit(size_t count, const uint32_t* x, const uint32_t* y, LerpRow* rows) {
    return init(count, x, y, rows);
}
bool baseLib_LerpTableInitSigned(size_t count, const int32_t* x, const int32_t* y,
                                 LerpRowSigned* rows) {
    return init(count, x, y, rows);
}
uint32_t baseLib_LerpTableEval(uint32_t x, size_t count, const LerpRow* rows) {
    return evaluate(x, count, rows);
}
int32_t baseLib_LerpTableEvalSigned(int32_t x, size_t count, const LerpRowSigned* rows) {
    return evaluate(x, count, rows);
}

void baseLib_MovingAverageAdd(uint16_t* samples, MovingAverage* state) {
    samples[state->nextIndex] = state->newSample;
    if (state->nextIndex + 1 >= state->windowSize) state->full = true;
    if (state->full) {
        uint32_t sum = 0;
        for (unsigned i = 0; i < state->windowSize; i++) sum += samples[i];
        state->average = static_cast<uint16_t>(sum / state->windowSize);
    }
    state->nextIndex++;
    if (state->nextIndex >= state->windowSize) state->nextIndex = 0;
}
