// Runs the tests of this program side by side, each in a process of its own. They are forked from
// this one, so what all of them need at their start is made ready once. Shared memory that is
// mapped before main() would belong to all of them: a test maps its own.
#pragma once

// Those with a match of the pattern in their name; a failed one has so many tries. The file keeps
// how long each took, for the order of the next run. Comes back in the process of each test, with
// nothing left to run but that one. The first process ends here.
void eachTest_Fork(unsigned tries, const char* durations, const char* pattern);
