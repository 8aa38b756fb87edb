// What the stack needs of the program that it is part of. Beside these, the program has sys_now(),
// sys_timeout(), sys_untimeout(), sys_timeouts_init() (called by lwip_init(); may start the cyclic
// timers), sys_arch_protect() and sys_arch_unprotect().
#pragma once
#include <endian.h>
#include <errno.h>
#include <stdint.h>

struct pbuf;
struct netif;
struct ip4_addr;

#ifdef __cplusplus
extern "C" {
#endif

uint32_t lwip_Random(void);
__attribute__((noreturn)) void lwip_Failed(const char* condition);

// Sees each received IPv4 packet before its length and checksum are tested. Other than 0: the
// packet has been dealt with and belongs to the hook.
int lwip_InputHook(struct pbuf* packet, struct netif* input);
// The way of what the radio itself sends from that address. Null: the usual one.
struct netif* lwip_RouteHook(const struct ip4_addr* source, const struct ip4_addr* destination);

#ifdef __cplusplus
}
#endif

typedef int sys_prot_t;

#define sys_jiffies sys_now
#define LWIP_RAND() lwip_Random()
#define LWIP_PLATFORM_ASSERT(condition) lwip_Failed(condition)
