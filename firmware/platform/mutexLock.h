// Holds a mutex to the end of a scope.
#pragma once
#include "platform/kernel.h"

struct MutexLock {
    explicit MutexLock(KernelMutex& held) : mutex(held) { cyg_mutex_lock(&mutex); }
    ~MutexLock() { cyg_mutex_unlock(&mutex); }
    MutexLock(const MutexLock&) = delete;
    MutexLock& operator=(const MutexLock&) = delete;

    KernelMutex& mutex;
};
