#include "tests/bench/bench.h"

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "sim/sim.h"

namespace {

const std::span<const Figure>* const subjects[] = {
    &kernelFigures,    &radioFigures,      &consoleFigures,    &networkFigures,  &dspFigures,
    &airFigures,       &rfFigures,         &codesFigures,      &storageFigures,  &apiFigures,
    &programFigures,   &updateFigures,     &talkFigures,       &terminalFigures, &dmrFigures,
    &dmrCallFigures,   &dmrServiceFigures, &controllerFigures, &listFigures,     &scanFigures,
    &emergencyFigures, &lineFigures,       &screenFigures,     &huntingFigures,  &positionFigures,
    &bluetoothFigures,
};

constexpr unsigned RUNS = 5;  // the best one counts: the others were disturbed
constexpr auto LONGEST_FOR_RUNS = std::chrono::seconds(50);

using Measurement = double (*)();

constinit struct {
    Measurement measurement;
    double* result;  // shared with the process that measures
} self{};

void measure() {
    *self.result = self.measurement();
    _exit(EXIT_SUCCESS);
}

// NAN: it failed.
double runOnce(Measurement measurement) {
    *self.result = NAN;
    fflush(stdout);
    const pid_t process = fork();
    if (process == 0) {
        if (freopen("/dev/null", "w", stdout) == nullptr) _exit(EXIT_FAILURE);  // figures only
        self.measurement = measurement;
        sim_Begin(measure);
    }
    int status;
    if (process < 0 || waitpid(process, &status, 0) != process || status != 0) return NAN;
    return *self.result;
}

double best(Measurement measurement, Goal direction) {
    const auto end = BenchClock::now() + LONGEST_FOR_RUNS;
    double best = runOnce(measurement);
    for (unsigned run = 1; run < RUNS && BenchClock::now() < end; run++) {
        const double next = runOnce(measurement);
        if (next == best) break;  // it is no matter of time
        best = direction == AT_MOST ? std::fmin(best, next) : std::fmax(best, next);
    }
    return best;
}

bool show(const Figure& figure) {
    const double measured = best(figure.measure, figure.direction);
    const bool met =
        figure.direction == AT_MOST ? measured <= figure.goal : measured >= figure.goal;
    char goal[48];
    snprintf(goal, sizeof goal, "%s %.4g %s", figure.direction == AT_MOST ? "at most" : "at least",
             figure.goal, figure.unit);
    printf("%-52s %8.4g %-4s %-20s %s", figure.name, measured, figure.unit, goal,
           met ? "" : "missed");
    if (figure.bare != nullptr) {
        printf("%s%.4g %s", met ? "" : ", ", best(figure.bare, figure.direction), figure.unit);
        printf(" %s", figure.bareName);
    }
    printf("\n");
    return !std::isnan(measured);
}

}  // namespace

double& bench_SharedNumber() {
    void* memory =
        mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) abort();
    return *new (memory) double(NAN);
}

// Shows all figures, or those with a word in their name. It fails when one can't be measured; a
// missed goal is for people to judge.
int main(int count, char** arguments) {
    self.result = &bench_SharedNumber();
    bool all = true, any = false;
    for (const auto* subject : subjects) {
        for (const Figure& figure : *subject) {
            if (count > 1 && strstr(figure.name, arguments[1]) == nullptr) continue;
            any = true;
            all = show(figure) && all;
        }
    }
    if (!any) fprintf(stderr, "radio: no figure has '%s' in its name.\n", arguments[1]);
    return any && all ? EXIT_SUCCESS : EXIT_FAILURE;
}
