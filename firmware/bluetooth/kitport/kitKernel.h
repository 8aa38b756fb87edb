// The port of the Bluetooth kit (bt_Port) onto the radio's kernel: threads, locks, time, memory,
// its stored keys and the way to the controller.
#pragma once
#include "bluetooth/kitport/kit.h"
#include "platform/kernel.h"

// --- For the kit, in its threads

struct KitPool {
    uint32_t blockSize;
    uint32_t blocks;
};
extern const std::span<const KitPool> bt_KitPoolTable;
constexpr uint32_t KIT_MOST_STORED = 1500;

KernelMutex* bt_PortMutexCreate();
void bt_PortMutexDestroy(KernelMutex* mutex);
inline void bt_PortMutexLock(KernelMutex* mutex) { cyg_mutex_lock(mutex); }
inline void bt_PortMutexUnlock(KernelMutex* mutex) { cyg_mutex_unlock(mutex); }

KernelSemaphore* bt_PortSemaphoreCreate(uint32_t count);
KernelSemaphore* bt_PortSemaphoreCreateBinary(uint32_t count);
void bt_PortSemaphoreDestroy(KernelSemaphore* semaphore);
inline void kitAcquireSemaphore(KernelSemaphore* semaphore) { cyg_semaphore_wait(semaphore); }
inline void bt_PortSemaphoreRelease(KernelSemaphore* semaphore) { cyg_semaphore_post(semaphore); }
int bt_PortSemaphoreTimedWait(KernelSemaphore* semaphore, uint32_t ms);  // 0: taken; -1

struct KitThread;
KitThread* bt_PortThreadCreate(uintptr_t argument, const char* name, uint32_t stackSize);
void kitBspThreadInterfaceDestroy(KitThread* thread);
[[noreturn]] inline void bt_PortThreadExit() { cyg_thread_exit(); }
inline void bt_PortThreadYield() { cyg_thread_yield(); }
inline KernelThread* bt_PortThreadSelf() { return cyg_thread_self(); }
void bt_PortSleepMs(uint32_t ms);  // whole ticks, rounded down
uint32_t bt_PortTimeMs();
inline void bt_PortConsoleWrite(const char*) {}

// --- For the radio, in BLUETOOTH_MAIN

void bt_PortInstallRegionHooks();
void bt_PortInstallTransportHooks();
void bt_PersistInit();
int bt_PortStartStack(const KitParameters& parameters, KitCallback application,
                      void (*exception)(uint32_t a, uint32_t b), void (*initialiseController)(),
                      KitHandle* handle);
bool bt_PortFreeKitBlock(void* block);  // any task. False: it isn't the kit's
void bt_VendorCommand(uint16_t opcode, std::span<const uint8_t> parameters);
