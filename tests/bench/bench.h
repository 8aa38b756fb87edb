// The figures of `./radio bench`. A row is measured in a process of its own, by a thread of the
// radio's kernel.
#pragma once
#include <chrono>
#include <cstddef>
#include <span>

enum Goal : unsigned char { AT_MOST, AT_LEAST };

struct Figure {
    const char* name;
    const char* unit;
    Goal direction;
    double goal;
    double (*measure)();
    double (*bare)();  // the same without the radio's part in it; null: says nothing
    const char* bareName;
};

// One list a subject; bench.cpp has them all.
extern const std::span<const Figure> airFigures;
extern const std::span<const Figure> apiFigures;
extern const std::span<const Figure> bluetoothFigures;
extern const std::span<const Figure> codesFigures;
extern const std::span<const Figure> consoleFigures;
extern const std::span<const Figure> controllerFigures;
extern const std::span<const Figure> dmrCallFigures;
extern const std::span<const Figure> dmrFigures;
extern const std::span<const Figure> dmrServiceFigures;
extern const std::span<const Figure> dspFigures;
extern const std::span<const Figure> huntingFigures;
extern const std::span<const Figure> kernelFigures;
extern const std::span<const Figure> lineFigures;
extern const std::span<const Figure> positionFigures;
extern const std::span<const Figure> listFigures;
extern const std::span<const Figure> networkFigures;
extern const std::span<const Figure> programFigures;
extern const std::span<const Figure> radioFigures;
extern const std::span<const Figure> rfFigures;
extern const std::span<const Figure> scanFigures;
extern const std::span<const Figure> emergencyFigures;
extern const std::span<const Figure> screenFigures;
extern const std::span<const Figure> storageFigures;
extern const std::span<const Figure> talkFigures;
extern const std::span<const Figure> terminalFigures;
extern const std::span<const Figure> updateFigures;

// A number that a radio's process gives to this one; NAN at first.
double& bench_SharedNumber();

using BenchClock = std::chrono::steady_clock;

template <class Function>
double bench_NsEach(size_t count, Function function) {
    const auto start = BenchClock::now();
    for (size_t i = 0; i < count; i++) function();
    const std::chrono::duration<double, std::nano> taken = BenchClock::now() - start;
    return taken.count() / static_cast<double>(count);
}
