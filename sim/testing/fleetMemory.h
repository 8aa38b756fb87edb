// What the radios of a fleet, each a process, and their test tell each other. Zero at first.
#pragma once
#include <sys/mman.h>

#include <cstddef>
#include <cstdlib>

template <class Record>
struct FleetMemory {
    explicit FleetMemory(size_t count = 1) : size(count * sizeof(Record)) {
        void* memory =
            mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        if (memory == MAP_FAILED) abort();
        records = static_cast<Record*>(memory);
    }
    ~FleetMemory() { munmap(records, size); }
    FleetMemory(const FleetMemory&) = delete;
    FleetMemory& operator=(const FleetMemory&) = delete;

    const size_t size;
    Record* records;
};
