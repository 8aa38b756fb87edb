// Curves given as points with straight lines between them, and the average of the last samples.
#pragma once
#include <cstddef>
#include <cstdint>

template <class Value>
struct LerpPoint {
    Value x;
    Value y;
    float slope;  // of the line to the next point
    float offset;
};
using LerpRow = LerpPoint<uint32_t>;
using LerpRowSigned = LerpPoint<int32_t>;

// At least two points; false: x falls somewhere. A curve goes on straight beyond its ends.
[[nodiscard]] bool baseLib_LerpTableInit(size_t count, const uint32_t* x, const uint32_t* y,
                                         LerpRow* rows);
[[nodiscard]] bool baseLib_LerpTableInitSigned(size_t count, const int32_t* x, const int32_t* y,
                                               LerpRowSigned* rows);
uint32_t baseLib_LerpTableEval(uint32_t x, size_t count, const LerpRow* rows);  // 0 if negative
int32_t baseLib_LerpTableEvalSigned(int32_t x, size_t count, const LerpRowSigned* rows);

struct MovingAverage {
    uint16_t newSample;  // set before each update
    uint16_t nextIndex;
    uint16_t windowSize;
    bool full;  // no average before the window has been filled once
    uint16_t average;
};
void baseLib_MovingAverageAdd(uint16_t* samples, MovingAverage* state);
