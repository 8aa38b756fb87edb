// Memory in large pages, 2 MiB each, for what many processes read or one writes all over: the first
// access to any small page costs a tenth of what copying a large one does. Where the kernel has
// none, it is memory like any other.
#pragma once
#include <cstddef>
#include <cstdint>

constexpr size_t LARGE_PAGE = 2 << 20;

uint8_t* largePages_New(size_t size);
// Puts copies in the place of those that lie wholly within.
void largePages_Copy(uintptr_t begin, uintptr_t end, int protection);
// The program's code and variables, for the processes that are forked from now on.
void largePages_CopyProgram();
// In the process of a whole radio, which writes to most of its variables.
void largePages_CopyVariables();
// The notes of the address checks on what processes map from now on.
void largePages_UseForChecks();
